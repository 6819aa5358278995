/*
 * Sleeps towards a time of day in short steps, detects jumps of the wall clock and arms a timer
 * that can wake the machine. The steady clock is the measure for how far the wall clock should
 * have moved.
 */
#include "foundation/ScheduledWait.h"

#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>

#include "foundation/Clock.h"
#include "foundation/DateTime.h"
#include "platform/system/LocalTime.h"

namespace nolvaret {
namespace {

constexpr int64_t kDriftLimit = 100 * kMillisecond;

// How far the local time has moved against UTC in the last `elapsed` 100 ns.
int64_t ZoneChange(int64_t elapsed) {
    const auto now = std::chrono::floor<std::chrono::seconds>(WallNow());
    const auto before = now - std::chrono::seconds(elapsed / kSecond + 2);    // with the parts of a second
    return (AheadOfUtc(now) - AheadOfUtc(before)).count() * kSecond;
}

}    // namespace

bool WaitUntilDue(ThreadControl& thread, int64_t remaining) {
    const int64_t time = std::clamp<int64_t>(remaining, 0, kSecond);
    // Rounded up, so that a rest of 1 unit waits 1 ms instead of spinning with 0.
    return thread.Wait(static_cast<uint32_t>((time + kMillisecond - 1) / kMillisecond));
}

ZTimeSpy::Reading ZTimeSpy::Read() {
    const int64_t before = ProcessClock().GetTime();
    Reading reading{GetLocalFileTime(), {}};
    const int64_t after = ProcessClock().GetTime();
    if (last_ != kNoTime) {
        // The wall clock was read somewhere between the two steady readings, so the true elapsed
        // time lies between `least` and `most`. If 12:00:00 is followed by 13:00:01 with `most` at
        // 1 s, the times from 12:00:00 to 13:00:00 were skipped.
        const int64_t shown = reading.now - last_, least = before - steadyAfter_, most = after - steadyBefore_;
        if (shown < least - kDriftLimit || shown > most + kDriftLimit)
            reading.jump = {last_, reading.now - most, ZoneChange(most)};
    }
    last_ = reading.now;
    steadyBefore_ = before;
    steadyAfter_ = after;
    return reading;
}

WakeAlarm::WakeAlarm() : timer_(timerfd_create(CLOCK_REALTIME_ALARM, TFD_CLOEXEC | TFD_NONBLOCK)) {}

WakeAlarm::~WakeAlarm() {
    if (timer_ >= 0) close(timer_);
}

void WakeAlarm::Set(int64_t fromNow) {
    itimerspec alarm{};
    // 15'000'000 becomes 1 s and 500'000'000 ns, counted from now. Left at zero, the value disarms
    // the timer.
    if (fromNow > 0) alarm.it_value = {fromNow / kSecond, fromNow % kSecond * 100};
    if (timer_ >= 0) timerfd_settime(timer_, 0, &alarm, nullptr);
}

}    // namespace nolvaret
