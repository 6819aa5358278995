// The countdown of a playlist's timed stop. It counts the durations of the background's frames, as far as they come.
#pragma once
#include <nolvaret/Records.h>

#include <chrono>
#include <optional>

#include "foundation/RefTime.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Clients set it, the delivering thread counts.
class TimedStop {
public:
    void Set(double seconds);    // 0: none
    double Remaining();
    // For a list that plays by the clock: what its background sends late, or not at all, doesn't make the stop longer.
    void FollowClock();
    bool IsSet();    // also when its time is over, until the list runs again
    // True with the frame that ends it. At that rate it is shown.
    bool Count(const Z_TIME& frame, double rate);
    bool IsOver();    // until the list runs again
    bool End();       // false: there was none any more

private:
    using Clock = std::chrono::steady_clock;

    struct Stop {
        int64_t remaining;              // 0 or less: its time is over
        Clock::time_point end;          // by the clock
        int64_t countedTo = kNoTime;    // in the frames' time
    };
    bool Lasts() const REQUIRES(lock_) { return stop_ && stop_->remaining > 0; }

    Lock lock_;
    std::optional<Stop> stop_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
