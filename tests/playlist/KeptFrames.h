// A list that plays once and keeps its frames whole, for tests that look at their pictures, sound and formats.
#pragma once
#include <algorithm>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "tests/playlist/ListTools.h"
#include "video/FrameContent.h"

namespace nolvaret {

struct KeptFrame : FrameContent {
    explicit KeptFrame(IUnknown* shown) {
        CloneFrame(shown, frame.Put(), eZFC_Reference);
        Read(frame.Get());
    }
    int Number() const { return NumberOf(frame.Get()); }
    std::vector<int16_t> Samples() const {    // of 16-bit sound, interleaved
        const auto* first = reinterpret_cast<const int16_t*>(audio);
        return {first, first + audioBytes / 2};
    }

    ComPtr<IZFFrame_I> frame;
};

// Every sample is 8000.
inline std::string MakeSteadyClip(int frames) {
    return MakeClip({.name = "steady.mov", .frames = frames, .sound = "-af aeval=8000/32768:c=same -c:a pcm_s16le"});
}

class KeepingList : public TestList {
public:
    KeepingList() {
        Set("loop", "false");
        Set("object::background", "");
        Set("object::playlist.eol_rewind", "false");
        Watch([kept = kept_](IZFrame* frame) {
            std::lock_guard hold(kept->lock);
            if (kept->onFrame) kept->onFrame(kept->frames.size());
            kept->frames.emplace_back(frame);
        });
    }

    // Called with each frame's index, before the list goes on. Set before the start.
    void OnFrame(std::function<void(size_t)> call) { kept_->onFrame = std::move(call); }

    std::vector<KeptFrame> PlayToEnd() {
        EXPECT_EQ(Start(), S_OK);
        return WaitForEnd();
    }
    std::vector<KeptFrame> WaitForEnd() {
        record.WaitUntil([](const std::vector<Record::Entry>& entries) {
            return std::any_of(entries.begin(), entries.end(),
                               [](auto& entry) { return entry.event.starts_with("EOL"); });
        });
        return Frames();
    }
    std::vector<KeptFrame> Frames() {
        std::lock_guard hold(kept_->lock);
        return kept_->frames;
    }

private:
    struct Kept {
        std::mutex lock;
        std::vector<KeptFrame> frames;
        std::function<void(size_t)> onFrame;
    };
    const std::shared_ptr<Kept> kept_ = std::make_shared<Kept>();
};

}    // namespace nolvaret
