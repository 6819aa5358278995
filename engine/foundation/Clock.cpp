/*
 * Measures time with the kernel's monotonic counter in steps of 100 ns. A clock subtracts its
 * start from the counter and, where a rate counts, stretches what has passed since an anchor;
 * setting the time or the rate moves that anchor. While the rate is 0, reading takes no lock. The
 * sleeps and waits restart a clock at 0 to report how long they took.
 */
#include "foundation/Clock.h"

#include <sys/prctl.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <vector>

namespace nolvaret {
namespace {

int64_t ReadCounter() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * kSecond + now.tv_nsec / 100;
}

}    // namespace

ZClock::ZClock() : start_(ReadCounter()) {}

int64_t ZClock::ReadTicks() {
    int64_t now = ReadCounter();
    int64_t last = last_.load(std::memory_order_relaxed);
    // Concurrent readers get different values: with 500 given out already, a counter at 500 yields
    // 501. A failed exchange reloads last; after success it still holds the old value, so the
    // return computes the number just stored.
    while (!last_.compare_exchange_weak(last, std::max(now, last + 1), std::memory_order_relaxed)) {
    }
    return std::max(now, last + 1) - start_.load(std::memory_order_relaxed);
}

int64_t ZClock::ApplyRate(int64_t ticks, double rate) const {
    if (rate <= 0 || !rated_) return ticks;
    return RoundToInt64(static_cast<double>(ticks - anchor_) * rate) + offset_;
}

int64_t ZClock::GetTime(int64_t* raw) {
    int64_t ticks = ReadTicks();
    if (raw) *raw = ticks;
    if (GetRate() == 0) return ticks;
    Hold hold(lock_);
    return ApplyRate(ticks, GetRate());
}

void ZClock::SetTime(int64_t time) {
    Hold hold(lock_);
    start_.store(ReadCounter() - time, std::memory_order_relaxed);
    anchor_ = offset_ = time;
    // At 0 an earlier rate is kept but doesn't count, and SetRate with that same rate makes it
    // count again.
    rated_ = time != 0;
}

void ZClock::SetRate(double rate) {
    Hold hold(lock_);
    if (rate == GetRate() && rated_) return;
    int64_t ticks = ReadTicks();
    // Needs the old rate and anchor, so it comes before both change. From anchor 0 at rate 2, tick
    // 100 reads 200; at rate 0.5, tick 120 then reads 210.
    offset_ = ApplyRate(ticks, GetRate());
    anchor_ = ticks;
    rated_ = true;
    rate_.store(rate, std::memory_order_relaxed);
}

ZClock& ProcessClock() {
    static ZClock& clock = *new ZClock;    // threads may read it while the process ends
    return clock;
}

// The slack is 1 ns, because 0 would restore the thread's default.
void UsePreciseWaits() { prctl(PR_SET_TIMERSLACK, 1); }

HRESULT ClockTimer::SleepPrecise(int64_t time, int64_t* slept) {
    if (slept) *slept = -1;
    if (time <= 0) return S_FALSE;
    clock.SetTime(0);
    UsePreciseWaits();
    timespec until;
    clock_gettime(CLOCK_MONOTONIC, &until);
    int64_t nanoseconds = until.tv_nsec + ToDuration(time).count();
    until.tv_sec += nanoseconds / 1'000'000'000;
    until.tv_nsec = nanoseconds % 1'000'000'000;
    // The deadline is absolute, so a signal that interrupts the sleep doesn't lengthen it.
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &until, nullptr) == EINTR) {
    }
    if (slept) *slept = clock.GetTime();
    return S_OK;
}

int ClockTimer::WaitObjectsPrecise(std::span<Waitable* const> things, int64_t time, int64_t* waited) {
    clock.SetTime(0);
    int index;
    if (time > 0) {
        UsePreciseWaits();
        if (!timer_) timer_.emplace();
        timer_->Start(ToDuration(time));
        std::vector<Waitable*> all(things.begin(), things.end());
        all.push_back(&*timer_);
        index = WaitAny(all, kForever);
        // The timer stands last, so its index equals the number of things. With no things this is
        // a plain sleep.
        if (index == static_cast<int>(things.size())) index = -1;
    } else {
        index = WaitAny(things, time < 0 ? kForever : 0);
    }
    if (waited) *waited = clock.GetTime();
    return index;
}

}    // namespace nolvaret
