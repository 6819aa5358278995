// Stopwatches and precise sleeps, in engine time. The counter steps by 100 ns, so its ticks are time units.
#pragma once
#include <nolvaret/Results.h>

#include <atomic>
#include <cstdint>
#include <optional>
#include <span>

#include "foundation/RefTime.h"
#include "platform/system/Lock.h"
#include "platform/system/Waitable.h"

namespace nolvaret {

// Runs from its making or last SetTime on. Any thread may read it; one owner sets it.
class ZClock {
public:
    ZClock();

    // The time at the clock's rate; `raw` gets it without. Never the same twice.
    int64_t GetTime(int64_t* raw = nullptr);
    // Goes on from here. From 0 it runs without a rate until the next SetRate, to measure plain intervals.
    void SetTime(int64_t time);

    // Goes on from where the clock stands, faster or slower: 1.2 is a fifth faster. 0: no rate.
    void SetRate(double rate);
    double GetRate() const { return rate_.load(std::memory_order_relaxed); }

private:
    int64_t ReadTicks();
    int64_t ApplyRate(int64_t ticks, double rate) const REQUIRES(lock_);

    std::atomic<int64_t> start_;      // the counter when the clock without rate read 0
    std::atomic<int64_t> last_{0};    // the last counter value given out
    std::atomic<double> rate_{0};
    mutable Lock lock_;
    bool rated_ GUARDED_BY(lock_) = false;    // whether the rate counts
    int64_t anchor_ GUARDED_BY(lock_) = 0;    // where it began
    int64_t offset_ GUARDED_BY(lock_) = 0;    // what the clock read there
};

// The clock of the whole process, running since its first use.
ZClock& ProcessClock();

// Makes the calling thread's timed waits end within some 30 µs instead of 80. For threads that pace frames.
void UsePreciseWaits();

// A clock that sleeps. For one thread at a time.
class ClockTimer {
public:
    // S_FALSE when there is nothing to sleep, with -1 in `slept`.
    HRESULT SleepPrecise(int64_t time, int64_t* slept = nullptr);

    // WaitAny to 100 ns: the index of the thing that was set, or -1 once the time has passed. 0 only looks, a negative
    // time waits without limit. What a class keeps itself is waited for with a condition variable instead.
    int WaitObjectsPrecise(std::span<Waitable* const> things, int64_t time, int64_t* waited = nullptr);

    ZClock clock;    // starts at 0 with each sleep

private:
    std::optional<Timer> timer_;    // made when it is first needed
};

}    // namespace nolvaret
