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
        if (stood_ == 0 && time < kShortest) return;
        stood_ += time;
        since_ = 0;
    }
    // Before each frame. True: it is left out.
    bool Covers(bool isFiller, int64_t duration) {
        if (stood_ == 0) return false;
        if (isFiller && stood_ >= duration) {
            stood_ -= duration;
            return true;
        }
        // The fillers come behind the few frames that were still being decoded.
        since_ += duration;
        if (since_ > kLongestLead) stood_ = 0;
        return false;
    }

private:
    static constexpr int64_t kShortest = 2'000'000, kLongestLead = 10'000'000;

    int64_t stood_ = 0;    // and not yet left out
    int64_t since_ = 0;    // frames that were sent since then
};

}    // namespace nolvaret
