// Lets a stream that has fallen silent go on as late as it was before.
#pragma once
#include <cstdint>

namespace nolvaret {

// While nothing comes its last picture stands. The stream's own clock runs on meanwhile, and fills the same time with
// that picture once more: what has stood already is left out there. All times are in 100 ns.
class Silence {
public:
    // The receiver had to wait for the next frame.
    void Waited(int64_t time) {
        const bool isNew = stood_ == 0;
        if (isNew && (time < kShortest || moved_ < kMoves)) return;
        stood_ += time;
        if (isNew) moved_ = 0;
    }
    // Before each frame. True: it is left out.
    bool Covers(bool isFiller, int64_t duration) {
        if (isFiller && stood_ >= duration) {
            stood_ -= duration;
            moved_ = 0;
            return true;
        }
        moved_ = isFiller ? 0 : moved_ + duration;
        if (isFiller || moved_ > kLongestLead) stood_ = 0;
        return false;
    }

private:
    // A stream that always has so few pictures, as one of slides, isn't silent in between.
    static constexpr int64_t kShortest = 2'000'000, kMoves = 5'000'000;
    // The fillers come behind the few frames that were still being decoded.
    static constexpr int64_t kLongestLead = 10'000'000;

    int64_t stood_ = 0;    // and not yet left out
    int64_t moved_ = 0;    // frames without a filler between them, up to the last one or since the silence
};

}    // namespace nolvaret
