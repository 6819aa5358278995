// The sound of a preview: the first two channels of each frame, on a sound device.
#pragma once
#include <nolvaret/Results.h>

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "audio/ZAudioBuffer2.h"
#include "platform/sound/SoundPlayback.h"
#include "platform/system/Lock.h"
#include "video/FrameContent.h"

namespace nolvaret {

// Any thread may call; Open and Close come one at a time.
class PreviewSound {
public:
    static constexpr int kChannels = 2;

    // Closes the device before it. Fails as SoundPlayback::Open does.
    HRESULT Open(std::string_view device, std::chrono::milliseconds buffer);
    void Close();
    bool IsOn() const { return isOn_; }    // false again once the device has gone

    // How long it takes until the sound of the next frame is heard.
    std::chrono::nanoseconds Delay();
    // True when the device's clock has set the pace, which needs `mayWait`.
    bool Play(const FrameContent& frame, bool mayWait);
    void PlayOut();    // no more frames are coming for now
    void Drop();       // what isn't heard yet; ends a Play that waits

    void SetVolume(int channel, double decibels) { volumes_[channel] = decibels; }
    double GetVolume(int channel) const { return volumes_[channel]; }

private:
    std::shared_ptr<SoundPlayback> Device();
    std::shared_ptr<SoundPlayback> Replace(std::shared_ptr<SoundPlayback> device);
    void TakeSamples(const FrameContent& frame, size_t samples) REQUIRES(useLock_);
    void FitRate(int rate) REQUIRES(useLock_);

    std::array<std::atomic<double>, kChannels> volumes_{};
    std::atomic<bool> isOn_{false};

    Lock useLock_;    // held for each use of the device but its interruption, waits included > deviceLock_
    std::vector<int16_t> planes_ GUARDED_BY(useLock_), pairs_ GUARDED_BY(useLock_);
    int rate_ GUARDED_BY(useLock_) = 0;            // at which the device plays
    ZAudioBuffer2 fitted_ GUARDED_BY(useLock_);    // pairs on their way to that rate

    Lock deviceLock_;
    std::shared_ptr<SoundPlayback> device_ GUARDED_BY(deviceLock_);
};

}    // namespace nolvaret
