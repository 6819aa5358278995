// How long the last picture of an item has stood on air because its source sends nothing.
#pragma once
#include <chrono>
#include <utility>

#include "foundation/RefTime.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// The delivering thread and the one that looks after the list use it. Times are in 100 ns.
class StoodTime {
public:
    void Restart() {    // a frame has gone out
        Hold hold(lock_);
        stood_ = 0;
        last_ = Clock::now();
    }
    // The time since the last call counts, or not: the list pauses. Returns all that counts.
    int64_t Count(bool counts) {
        Hold hold(lock_);
        const Clock::time_point now = Clock::now(), last = std::exchange(last_, now);
        if (counts) stood_ += std::chrono::nanoseconds(now - last).count() / 100;
        return stood_;
    }

private:
    using Clock = std::chrono::steady_clock;

    Lock lock_;
    Clock::time_point last_ GUARDED_BY(lock_) = Clock::now();
    int64_t stood_ GUARDED_BY(lock_) = 0;
};

}    // namespace nolvaret
