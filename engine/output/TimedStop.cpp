/*
 * Keeps one optional countdown under a lock. An empty stop_ means none was set, a positive
 * remaining that it lasts, and anything else that its time is over. Count and End take it from
 * lasting to over, while only Set replaces or clears it.
 */
#include "output/TimedStop.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace nolvaret {

constexpr int64_t kMostApart = 200 * kMillisecond;    // the buffer makes up for less

void TimedStop::Set(double seconds) {
    Hold hold(lock_);
    stop_.reset();
    if (const int64_t length = ToRefTime(seconds); length > 0)
        stop_ = Stop{.remaining = length, .end = Clock::now() + ToDuration(length)};
}

double TimedStop::Remaining() {
    Hold hold(lock_);
    return Lasts() ? ToSeconds(stop_->remaining) : 0;
}

void TimedStop::FollowClock() {
    Hold hold(lock_);
    if (!Lasts()) return;
    // With 10 s remaining and 9.9 s left by the clock nothing changes; with 9.5 s left, remaining
    // becomes 9.5 s.
    const int64_t left = std::chrono::nanoseconds(stop_->end - Clock::now()).count() / 100;
    // Only a frame ends the stop, or the thread that watches it.
    if (std::abs(stop_->remaining - left) > kMostApart) stop_->remaining = std::max<int64_t>(left, 1);
}

bool TimedStop::IsSet() {
    Hold hold(lock_);
    return stop_.has_value();
}

bool TimedStop::Count(const Z_TIME& frame, double rate) {
    Hold hold(lock_);
    if (!Lasts()) return false;
    auto& [remaining, end, countedTo] = *stop_;
    if (countedTo == kNoTime || (frame.eFFlags & eZFF_Break)) countedTo = frame.rtStartTime;
    // Measured from the previous frame's end, so a gap counts and a repeated frame adds nothing.
    // At rate 2, 40 ms take off 20 ms.
    const int64_t passed = std::max<int64_t>(frame.rtEndTime - countedTo, 0);
    remaining -= std::llround(static_cast<double>(passed) / std::abs(rate));
    countedTo = frame.rtEndTime;
    return remaining <= 0;
}

bool TimedStop::IsOver() {
    Hold hold(lock_);
    return stop_ && !Lasts();
}

bool TimedStop::End() {
    Hold hold(lock_);
    return Lasts() && std::exchange(stop_->remaining, 0) > 0;
}

}    // namespace nolvaret
