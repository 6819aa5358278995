// When output frames are due at a steady rate.
#pragma once
#include <algorithm>
#include <deque>

#include "foundation/RefTime.h"

namespace nolvaret {

// Each tick counts from the oldest of the last hundred, not from the one before it, so late wake-ups hardly add up. One
// thread.
class PacingTicks {
public:
    // The time at which the next frame is due. A change of duration restarts the count.
    int64_t Next(int64_t now, int64_t duration) {
        if (duration != duration_) Reset();
        duration_ = duration;
        ticks_.push_back(now);
        if (ticks_.size() > kHistory) ticks_.pop_front();
        return ticks_.front() + duration * static_cast<int64_t>(ticks_.size());
    }
    void Reset() { ticks_.clear(); }

private:
    static constexpr size_t kHistory = 100;
    std::deque<int64_t> ticks_;
    int64_t duration_ = 0;
};

}    // namespace nolvaret
