#include <gtest/gtest.h>

#include <vector>

#include "output/PacingTicks.h"

namespace nolvaret {
namespace {

constexpr int64_t kLength = 400000;

TEST(PacingTicks, LateWakeUpsDontAddUp) {
    PacingTicks ticks;
    int64_t now = 1000000;
    for (int i = 1; i <= 1000; ++i) {
        const int64_t due = ticks.Next(now, kLength, false);
        ticks.Arrived(due - 1000);
        now = due + i % 7 * 500;    // as late as a busy machine wakes us: 1,500,000 in all
    }
    EXPECT_NEAR(double(now), 1000000 + 1000 * double(kLength), 4000);
    EXPECT_EQ(ticks.Next(now, 200000, false), now + 200000);    // another rate begins here
}

// For an hour, whichever clock is the faster one, and also when the source or what takes the frames was held up.
TEST(PacingTicks, StayCloseBehindTheSource) {
    constexpr int kFrames = 90000, kHeldUp = 1000, kAgain = 2000;
    for (const double sourceRate : {0.9998, 1.0, 1.0002}) {
        for (const int64_t holdUp : {int64_t{0}, 3 * kLength, 200 * kLength}) {
            for (const bool isOfSource : {false, true}) {
                SCOPED_TRACE(testing::Message() << sourceRate << " " << holdUp << " " << isOfSource);
                PacingTicks ticks;
                int64_t now = 0, before = 0, lost = 0;
                for (int i = 0; i < kFrames; ++i) {
                    int64_t comes = int64_t((double(i) + double(lost)) * kLength / sourceRate) + i % 7 * 2000;
                    if (isOfSource && i == kHeldUp) comes += holdUp;
                    for (; comes + 3 * kLength < now; comes += kLength) ++lost;    // the queue is full
                    const bool isReady = comes <= now;
                    const int64_t due = ticks.Next(now, kLength, isReady);
                    if (!isReady) ticks.Arrived(comes);
                    now = std::max({now, comes, due}) + i % 5 * 500;
                    if (!isOfSource && i == kHeldUp) now += holdUp;
                    if (i < kAgain + kHeldUp) {
                        before = now;
                        continue;
                    }
                    ASSERT_LT(now - comes, kLength * 5 / 4) << i;
                    ASSERT_NEAR(double(now - before), double(kLength), kLength / 20.) << i;    // evenly
                    before = now;
                }
            }
        }
    }
}

}    // namespace
}    // namespace nolvaret
