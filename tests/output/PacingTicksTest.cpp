#include <gtest/gtest.h>

#include "output/PacingTicks.h"

namespace nolvaret {
namespace {

TEST(PacingTicks, LateWakeUpsHardlyAddUp) {
    PacingTicks ticks;
    int64_t now = 1000000;
    for (int i = 1; i <= 1000; ++i) {
        const int64_t due = ticks.Next(now, 400000);
        now = due + i % 7 * 500;    // as late as a busy machine wakes us: 1,500,000 in all
    }
    EXPECT_NEAR(double(now), 1000000 + 1000 * 400000.0, 40000);
    EXPECT_EQ(ticks.Next(now, 200000), now + 200000);    // another rate begins here
}

}    // namespace
}    // namespace nolvaret
