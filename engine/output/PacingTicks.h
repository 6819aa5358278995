// When output frames are due at a steady rate.
#pragma once
#include <algorithm>
#include <optional>

#include "foundation/RefTime.h"

namespace nolvaret {

// Each tick counts from the one before it, and not from when that frame went out, so late wake-ups don't add up. What a
// hold-up of more than a frame has cost isn't made up for: those frames would go out all at once. The source may have
// another clock, or frames left from a hold-up: if they aren't taken a little faster then, its queue gets full and
// loses some. One thread.
class PacingTicks {
public:
    // The time at which the next frame is due. `isReady`: it is there already. A change of duration restarts the count.
    int64_t Next(int64_t now, int64_t duration, bool isReady) {
        if (duration != duration_) Reset();
        duration_ = duration;
        readyInARow_ = isReady ? readyInARow_ + 1 : 0;
        const int64_t step = readyInARow_ < kMany ? duration : duration - duration / kMany;
        due_ = std::max(due_.value_or(now) + step, now);
        return *due_;
    }
    // It is there only now. What follows a late one counts from that.
    void Arrived(int64_t now) {
        if (due_) due_ = std::max(*due_, now);
    }
    void Reset() { due_.reset(); }

private:
    static constexpr int kMany = 100;
    std::optional<int64_t> due_;
    int64_t duration_ = 0;
    int readyInARow_ = 0;
};

}    // namespace nolvaret
