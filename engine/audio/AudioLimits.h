// How much sound a queue should hold.
#pragma once
#include <algorithm>
#include <cstdint>

namespace nolvaret {

// In 100 ns.
class AudioLimits {
public:
    AudioLimits() = default;
    // A maximum that isn't above the minimum counts as none: 500 and 300 give 500 and 0.
    AudioLimits(int64_t minimum, int64_t maximum)
        : minimum_(std::max<int64_t>(minimum, 0)), maximum_(maximum > minimum_ ? maximum : 0) {}

    int64_t Minimum() const { return minimum_; }
    int64_t Maximum() const { return maximum_; }    // 0: none

    bool IsEnough(int64_t buffered) const { return buffered > minimum_; }
    bool HasRoom(int64_t buffered) const { return maximum_ == 0 || buffered < maximum_; }

private:
    // The order matters: the constructor reads minimum_ to set maximum_, so it has to be declared
    // first.
    int64_t minimum_ = 0, maximum_ = 0;
};

}    // namespace nolvaret
