/*
 * Checks how long ZRateTimer::WaitTime holds its caller for a frame and at which rate. The tests
 * feed it frame times and compare the steady clock, mostly with lower bounds, since a busy machine
 * can only make a wait longer. The timer keeps its place between calls, so each test, or each
 * round, has a timer of its own.
 */
#include <gtest/gtest.h>

#include <future>

#include "exchange/ZRateTimer.h"

namespace nolvaret {
namespace {

TEST(ZRateTimer, FollowsTheSendersBuffer) {
    ZRateTimer timer;
    struct {
        uint32_t field;
        // 80 lies 16 above 64: 16 / 62 is 0.258, less 0.1 and halved 0.079, so the rate is 1.079.
        // For 96 the same sum gives 1.208, which is held at 1.2. 60 is too near to change
        // anything, and 0 gives 1.0 whatever came before.
        double rate;
    } cases[] = {{96, 1.2}, {0, 1.0}, {80, 1.0 + (16 / 62.0 - 0.1) / 2}, {20, 0.95}, {60, 1.0}, {0, 1.0}};
    for (auto& test : cases) {
        Z_TIME time{0, 1, {}, test.field << 24};
        EXPECT_EQ(timer.WaitTime(nullptr, &time, 0, 0), S_OK);
        EXPECT_DOUBLE_EQ(timer.GetRate(), test.rate) << test.field;
    }
    EXPECT_EQ(timer.WaitTime(nullptr, nullptr), E_INVALIDARG);
}

TEST(ZRateTimer, KeepsTheRateThatItHasBeforeTheFirstFrame) {
    ZRateTimer timer;
    timer.SetRate(10);
    const auto begin = std::chrono::steady_clock::now();
    for (int64_t start = 0; start < 2 * kSecond; start += kSecond / 10) {
        const Z_TIME time{start, start + kSecond / 10, {}, 0};
        timer.WaitTime(nullptr, &time);
    }
    // Two seconds of frames take about 0.2 s at rate 10. Were the rate put back to 1 at the first
    // frame, they would take two.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(1));
}

// Wherever the times stand, a frame after a reset lasts as long as it says.
TEST(ZRateTimer, BeginsAnewAfterAReset) {
    for (int64_t start : {int64_t(0), int64_t(0x80000000) - kSecond / 2, 1000 * kSecond}) {
        ZRateTimer timer;
        const Z_TIME time{start, start + kSecond / 20, {}, 0};
        const auto begin = std::chrono::steady_clock::now();
        timer.WaitTime(nullptr, &time);
        timer.Reset();
        timer.WaitTime(nullptr, &time);
        // Two waits of 50 ms. Without the reset the second frame would end at a time already
        // reached and add nothing.
        EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(100)) << start;
    }
}

// As in films from phones, where the next picture may come much later.
TEST(ZRateTimer, LetsEachFrameLastAsLongAsItSays) {
    ZRateTimer timer;
    const auto begin = std::chrono::steady_clock::now();
    Z_TIME time{};
    for (int length : {10, 100, 10, 50}) {    // ms
        // Each frame starts where the last one ended, so the ends are 10, 110, 120 and 170 ms.
        time.rtStartTime = std::exchange(time.rtEndTime, time.rtEndTime + length * kMillisecond);
        timer.WaitTime(nullptr, &time);
        EXPECT_GE(std::chrono::steady_clock::now() - begin, ToDuration(time.rtEndTime)) << length;
    }
}

// A frame an hour long: only a wake-up ends its wait.
TEST(ZRateTimer, WaitsAreEnded) {
    std::function<void(ZRateTimer&)> ends[] = {[](ZRateTimer& timer) { timer.Reset(); },
                                               [](ZRateTimer& timer) { timer.Stop(); }};
    for (auto& end : ends) {
        // Declared before the future, so it outlives the thread that waits on it.
        ZRateTimer timer;
        auto wait = std::async(std::launch::async, [&] {
            Z_TIME time{0, 3600 * kSecond, {}, 0};
            return timer.WaitTime(nullptr, &time);
        });
        while (wait.wait_for(std::chrono::milliseconds(0)) != std::future_status::ready) end(timer);
        // The end is called again and again, since the first call may come before the wait has
        // begun. A wait cut short still counts as a success.
        EXPECT_EQ(wait.get(), S_OK);
    }
}

}    // namespace
}    // namespace nolvaret
