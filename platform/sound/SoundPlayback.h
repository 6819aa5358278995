// Plays 16-bit stereo on one sound device.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "platform/sound/SoundDevices.h"

namespace nolvaret {

class Pcm;

// One thread at a time; Interrupt from any.
class SoundPlayback {
public:
    // Z_E_NO_ENTRY for a name that isn't listed, SOUND_E_NOT_READY for a device that doesn't open.
    static HRESULT Open(std::string_view name, std::chrono::milliseconds buffer,
                        std::unique_ptr<SoundPlayback>& playback);
    ~SoundPlayback();

    enum class WhenFull { Wait, Drop };

    // Queues pairs of left and right. The device starts when it is half full, so that a late write finds a reserve.
    // S_OK: all is queued on a device with a clock, so a caller that waits runs at the device's pace.
    // S_FALSE: the device has no clock, lacks this rate, was full or is stuck. What didn't fit is dropped.
    // E_ABORT: interrupted. SOUND_E_NOT_READY: the device has gone.
    HRESULT Write(std::span<const int16_t> pairs, int rate, WhenFull whenFull);

    // How long it takes until a sample that is written now is heard.
    std::chrono::nanoseconds Delay();
    // No more is coming for now: starts the device on what it has.
    void PlayOut();
    // Drops what is queued, and ends an interruption.
    void Flush();
    // Ends a Write that waits, and every wait until the next Flush.
    void Interrupt();

private:
    SoundPlayback(std::unique_ptr<Pcm> pcm, std::chrono::milliseconds buffer);
    HRESULT SetRate(int rate);

    const std::unique_ptr<Pcm> pcm_;
    const std::chrono::milliseconds buffer_;
    int rate_ = 0;            // the last one asked for
    bool hasRate_ = false;    // the device took it
    bool stuck_ = false;      // a wait ran out: no more waits until the device has room again
};

}    // namespace nolvaret
