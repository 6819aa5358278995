/*
 * The tests here check the clock, the precise waits and the statistics built on time values. Since
 * real time differs from run to run, the clock tests compare a rated time with the raw time taken
 * in the same call, and expect bounds rather than fixed values. The statistics tests feed made-up
 * values instead, so their results can be exact.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <thread>
#include <vector>

#include "foundation/Clock.h"
#include "foundation/TimeStats.h"

namespace nolvaret {
namespace {

// Reads the clock until its time without rate has moved on by a millisecond, and gives both.
std::pair<int64_t, int64_t> Read(ZClock& clock) {
    int64_t start, raw;
    clock.GetTime(&start);
    while (true) {
        int64_t time = clock.GetTime(&raw);
        if (raw - start >= kMillisecond) return {time, raw};
    }
}

TEST(ZClock, ChangesItsRateWithoutAJump) {
    ZClock clock;
    clock.SetTime(5 * kSecond);
    clock.SetRate(1.2);
    auto [time1, raw1] = Read(clock);
    auto [time2, raw2] = Read(clock);
    EXPECT_NEAR(time2 - time1, 1.2 * (raw2 - raw1), 2);
    EXPECT_GT(time1, raw1);    // by a fifth of the time since the change, whenever that was
    // The rate was set after the time, so 1.2 for the whole span since 5 seconds is the most that
    // can have been gained.
    EXPECT_LE(time1, 5 * kSecond + 1.2 * (raw1 - 5 * kSecond) + 1);

    clock.SetRate(0.5);
    auto [time3, raw3] = Read(clock);
    // Between the second reading and the change the clock still ran at 1.2, then at 0.5, so the
    // advance lies between the two rates.
    EXPECT_GE(time3 - time2, 0.5 * (raw3 - raw2) - 2);
    EXPECT_LT(time3 - time2, 1.2 * (raw3 - raw2));

    clock.SetTime(0);    // plain intervals, until the rate is set again
    auto [time4, raw4] = Read(clock);
    EXPECT_EQ(time4, raw4);
    clock.SetRate(0.5);
    auto [time5, raw5] = Read(clock);
    EXPECT_LT(time5, raw5);
}

TEST(ZClock, NeverGivesATimeTwice) {
    ZClock clock;
    // Declared after the clock, so the threads are joined before the clock goes away.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int64_t last = -1, round = 0; round < 20'000; ++round) {
                int64_t now = clock.GetTime();
                // The comparison is strict: two calls in one thread must differ even if the system
                // clock hasn't moved between them.
                ASSERT_GT(now, last);
                last = now;
            }
        });
}

TEST(ClockTimer, TellsHowLongItSlept) {
    ClockTimer timer;
    int64_t slept = 0;
    EXPECT_EQ(timer.SleepPrecise(0, &slept), S_FALSE);
    EXPECT_EQ(slept, -1);
    EXPECT_EQ(timer.SleepPrecise(kMillisecond, &slept), S_OK);
    EXPECT_GE(slept, kMillisecond);
}

TEST(ClockTimer, WaitsForThingsOrTheTime) {
    ClockTimer timer;
    Event first, second;
    Waitable* things[] = {&first, &second};
    int64_t waited = 0;
    EXPECT_EQ(timer.WaitObjectsPrecise(things, 0), -1);
    EXPECT_EQ(timer.WaitObjectsPrecise(things, kMillisecond, &waited), -1);
    EXPECT_GE(waited, kMillisecond);
    second.Set();
    // The second event is already set, so its index comes back at once and the hour is never
    // waited for.
    EXPECT_EQ(timer.WaitObjectsPrecise(things, 3600 * kSecond), 1);
    first.Set();
    EXPECT_EQ(timer.WaitObjectsPrecise(things, -1), 0);
}

TEST(ZAverageCalc, LeavesOutTheNewestValue) {
    ZAverageCalc window(30);
    EXPECT_EQ(window.GetRange().count, 0);
    EXPECT_EQ(window.ComputeStats().count, -1);
    // The result counts the earlier values in the window: 0 for the first, 30 from the 31st on.
    for (int i = 1; i <= 60; ++i) EXPECT_EQ(window.Add(i), std::min(30, i - 1));
    ZAverageCalc::Range range = window.GetRange();
    // The range includes the newest value, so a depth of 30 holds 31 values, here 30 to 60.
    EXPECT_EQ(range.count, 31);
    EXPECT_EQ(range.first, 30);
    EXPECT_EQ(range.last, 60);
    window.Add(61);    // the window slides
    range = window.GetRange();
    EXPECT_EQ(range.first, 31);
    EXPECT_EQ(range.last, 61);
    ZAverageCalc::Stats stats = window.ComputeStats();
    EXPECT_EQ(stats.minimum, 31);
    EXPECT_EQ(stats.maximum, 60);
    EXPECT_EQ(stats.mean, 45.5);
    // The squared distances of 31 to 60 from 45.5 add up to 2247.5. Divided by 29, one less than
    // the count, that is 77.5.
    EXPECT_NEAR(stats.deviation, std::sqrt(77.5), 1e-9);
    window.SetQueueDepth(30);
    EXPECT_EQ(window.GetRange().count, 31);
    window.SetQueueDepth(0);
    EXPECT_EQ(window.GetRange().count, 0);
}

TEST(FormatTimingStats, WritesMilliseconds) {
    ZAverageTime window;
    EXPECT_EQ(FormatTimingStats(window, false), "Avg:0.000 Min:0.000 Max:0.000 Jitter:0.000");
    // 400'000 units of 100 ns are 40 ms, which makes 25 per second.
    for (int i = 0; i < 30; ++i) window.Add(400'000);
    EXPECT_EQ(FormatTimingStats(window, true), "Avg:40.000 (25.000 fps) Min:40.000 Max:40.000 Jitter:0.000 (msec)");
    EXPECT_EQ(TimeStatsGetRate(window, true), 25);

    ZAverageCalc stamps;
    for (int i = 0; i < 26; ++i) stamps.Add(i * kSecond);
    EXPECT_EQ(TimeStatsGetRate(stamps, false), 1);
}

TEST(ZRateCalculator, MeasuresSamplesPerSecond) {
    ZRateCalculator increments(512, ZRateCalculator::Mode::Increments, 8),
        totals(512, ZRateCalculator::Mode::Totals, 8);
    for (int i = 0; i < 10; ++i) {
        double want = i ? 48000 : 0;
        // 1920 samples in 40 ms are 48000 per second. The first call has no earlier time to
        // measure from, so it gives 0.
        EXPECT_EQ(increments.Add(1920, i * 400'000).rate, want);
        EXPECT_EQ(totals.Add(i * 1920, i * 400'000).rate, want);
    }
    EXPECT_EQ(totals.Add(5, 10 * 400'000).rate, 0);    // a smaller total starts again
}

}    // namespace
}    // namespace nolvaret
