#include "output/TimedStop.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace nolvaret {

constexpr int64_t kMostApart = 200 * kMillisecond;    // the buffer makes up for less

void TimedStop::Set(double seconds) {
    Hold hold(lock_);
    remaining_ = length_ = ToRefTime(seconds);
    begin_ = Clock::now();
    isSet_ = remaining_ > 0;
    countedTo_ = kNoTime;
}

double TimedStop::Remaining() {
    Hold hold(lock_);
    return ToSeconds(std::max<int64_t>(remaining_, 0));
}

void TimedStop::FollowClock() {
    Hold hold(lock_);
    if (remaining_ <= 0) return;
    const int64_t left = length_ - std::chrono::nanoseconds(Clock::now() - begin_).count() / 100;
    // Only a frame ends the stop, or the thread that watches it.
    if (std::abs(remaining_ - left) > kMostApart) remaining_ = std::max<int64_t>(left, 1);
}

bool TimedStop::IsSet() {
    Hold hold(lock_);
    return isSet_;
}

bool TimedStop::Count(const Z_TIME& frame, double rate) {
    Hold hold(lock_);
    if (remaining_ <= 0) return false;
    if (countedTo_ == kNoTime || (frame.eFFlags & eZFF_Break)) countedTo_ = frame.rtStartTime;
    remaining_ -=
        std::llround(static_cast<double>(std::max<int64_t>(frame.rtEndTime - countedTo_, 0)) / std::abs(rate));
    countedTo_ = frame.rtEndTime;
    return remaining_ <= 0;
}

bool TimedStop::IsOver() {
    Hold hold(lock_);
    return isSet_ && remaining_ <= 0;
}

bool TimedStop::End() {
    Hold hold(lock_);
    return std::exchange(remaining_, 0) > 0;
}

}    // namespace nolvaret
