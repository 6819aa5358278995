// A receiver that keeps all that a sink tells it.
#pragma once
#include <nolvaret/Text.h>

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "packer/PackerInterfaces.h"
#include "platform/com/Object.h"

namespace nolvaret {

struct SinkFrame {
    std::string channel;
    ComPtr<IZFFrame_I> frame;
    Z_TIME time{};
    Z_AV_PROPS props{};
    std::vector<uint8_t> sound;
    uint8_t* pixels = nullptr;
    int32_t pixelBytes = 0;

    SinkFrame(std::string channel, IZFFrame_I* object) : channel(std::move(channel)), frame(object) {
        uint8_t* samples = nullptr;
        int32_t size = 0;
        object->FrameAllGet_I(&time, &props, &size, &samples, &pixelBytes, &pixels);
        sound.assign(samples, samples + size);
    }
    bool IsBreak() const { return time.eFFlags & eZFF_Break; }
};

class SinkReceiver final : public ComObject<SinkReceiver, IZReceiver_I> {
public:
    using Exposes = Interfaces<IZReceiver_I>;

    // For each frame with media, before it is kept and with no lock held. Gives the answer.
    std::function<HRESULT(const SinkFrame&)> onFrame;

    HRESULT ReceiverPutFrame_I(const char16_t* channel, IUnknown*, IZFFrame_I* object) override {
        const SinkFrame frame(ToUtf8(channel), object);
        if (!frame.pixels && frame.sound.empty()) return Note("format " + frame.channel);
        const HRESULT hr = onFrame ? onFrame(frame) : S_OK;
        std::lock_guard hold(lock_);
        if (SUCCEEDED(hr)) frames_.push_back(frame);
        changed_.notify_all();
        return hr;
    }
    // Without a sender it is the sink that stops or lets go.
    HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown* sender, uint32_t) override {
        return Note((sender ? "end " : "stop ") + ToUtf8(channel));
    }
    HRESULT ReceiverPutFlush_I(const char16_t* channel, IUnknown*, uint32_t begin) override {
        return Note((begin ? "flush " : "flushed ") + ToUtf8(channel));
    }

    // Waits until that many have come on the channel, or it has ended, and gives all of them.
    std::vector<SinkFrame> Frames(const std::string& channel = "Video", size_t atLeast = 0) {
        std::unique_lock hold(lock_);
        const auto isOn = [&](const SinkFrame& frame) { return frame.channel == channel; };
        changed_.wait(hold, [&] {
            return size_t(std::count_if(frames_.begin(), frames_.end(), isOn)) >= atLeast || Has("end " + channel);
        });
        std::vector<SinkFrame> found;
        std::copy_if(frames_.begin(), frames_.end(), std::back_inserter(found), isOn);
        return found;
    }
    // All but frames with media, such as "flush Video".
    std::vector<std::string> Notes() {
        std::lock_guard hold(lock_);
        return notes_;
    }
    void WaitFor(const std::string& note) {
        std::unique_lock hold(lock_);
        changed_.wait(hold, [&] { return Has(note); });
    }
    void Forget() {
        std::lock_guard hold(lock_);
        frames_.clear();
        notes_.clear();
    }

private:
    bool Has(const std::string& note) const { return std::count(notes_.begin(), notes_.end(), note) > 0; }
    HRESULT Note(std::string note) {
        std::lock_guard hold(lock_);
        notes_.push_back(std::move(note));
        changed_.notify_all();
        return S_OK;
    }

    std::mutex lock_;
    std::condition_variable changed_;
    std::vector<SinkFrame> frames_;
    std::vector<std::string> notes_;
};

}    // namespace nolvaret
