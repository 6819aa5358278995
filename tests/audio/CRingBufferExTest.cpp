/*
 * Writes numbered stereo samples at given times into a ring of half a second and checks which of
 * them come back. Times are in units of 100 ns and place a block on the ring's time line, where
 * small deviations are absorbed, larger ones leave a gap or an overlap, and a block far ahead
 * starts afresh. Reading doesn't use up what it returns; SkipBytes, SkipTo, AdvanceTo or a read
 * for a later time moves the start.
 */
#include <gtest/gtest.h>

#include <vector>

#include "audio/CRingBufferEx.h"

namespace nolvaret {
namespace {

constexpr int64_t kMs = 10000;

// Half a second of 48 kHz stereo. Sample n of the left channel is n, of the right one -n.
class CRingBufferExTest : public testing::Test {
protected:
    CRingBufferExTest() {
        ring_.SetFormat({2, 48000, 16, 0});
        ring_.Allocate(24000 * 4);
    }

    bool Write(int64_t time, int samples) {
        std::vector<int16_t> sound;
        // The numbers run on over several writes, so a sample's value tells when it was written.
        for (int i = 0; i < samples; ++i, ++next_) sound.push_back(next_), sound.push_back(int16_t(-next_));
        return ring_.WriteAt(time, sound.data(), sound.size() * 2);
    }

    std::vector<int16_t> Left(std::optional<int64_t> time, size_t samples) {
        // A sample that the ring doesn't fill stays -1 in both channels, and the comparison below
        // then fails.
        std::vector<int16_t> left(samples, -1), right(samples, -1);
        void* planes[] = {left.data(), right.data()};
        ring_.ReadPlanar(time, planes, samples);
        for (size_t i = 0; i < samples; ++i) EXPECT_EQ(right[i], -left[i]);
        return left;
    }

    CRingBufferEx ring_;
    int16_t next_ = 1;
};

TEST_F(CRingBufferExTest, AbsorbsJitterAndKeepsGaps) {
    const struct {
        const char* name;
        int64_t time;
        size_t held;
    } cases[] = {
        {"5 ms late", 15 * kMs, 480 + 480}, {"6 ms late", 16 * kMs, 480 + 288 + 480},
        {"5 ms early", 5 * kMs, 480 + 480}, {"10 ms early", 0, 480},
        {"7 ms early", 3 * kMs, 480 + 144}, {"1 s late", 1010 * kMs, 480},
    };
    // 48 samples are 1 ms, and the second block is due at 10 ms. Up to 5 ms off it is simply
    // appended. At 16 ms a gap of 288 samples is kept, and at 3 ms it begins at sample 144, so the
    // ring ends at 144 + 480.
    for (const auto& c : cases) {
        ring_.Reset(false);
        Write(0, 480);
        EXPECT_TRUE(Write(c.time, 480));
        EXPECT_EQ(ring_.GetBytesFrom({}), c.held * 4) << c.name;
    }
    EXPECT_EQ(ring_.GetEndTime(), 1020 * kMs);
    // One sample more than the ring can hold is refused.
    EXPECT_FALSE(Write(0, 24001));
}

TEST_F(CRingBufferExTest, ReadsWhatBelongsToATime) {
    Write(100 * kMs, 480);
    std::vector<int16_t> early = Left(100 * kMs - 62500, 400);    // 300 samples before
    EXPECT_EQ(early[0], 0);
    EXPECT_EQ(early[300], 1);
    EXPECT_EQ(early[399], 100);

    const std::vector<int16_t> late = Left(106 * kMs, 400);    // drops 288 samples; the rest isn't there yet
    // 106 ms lies 6 ms, or 288 samples, into the block, which leaves 480 - 288 = 192 samples and
    // then silence.
    EXPECT_EQ(late[0], 289);
    EXPECT_EQ(late[191], 480);
    EXPECT_EQ(late[192], 0);
    EXPECT_EQ(late[399], 0);

    std::vector<int16_t> interleaved(20, -1);
    ring_.ReadAt({}, interleaved.data(), 40);
    EXPECT_EQ(interleaved[1], -289);
    ring_.SkipBytes(17 * 4);
    // The read before moved nothing, so 17 skipped samples lead from 289 to 306.
    EXPECT_EQ(Left({}, 1)[0], 306);
}

TEST_F(CRingBufferExTest, WrapsAround) {
    int64_t time = 0;
    int16_t expected = 1;
    // Five blocks fill the ring, so 100 of them go round it 20 times.
    for (int round = 0; round < 100; ++round, time += 100 * kMs) {
        next_ = expected;
        ASSERT_TRUE(Write(time, 4800));
        const std::vector<int16_t> left = Left(time, 4800);
        ASSERT_EQ(left.front(), expected);
        ASSERT_EQ(left.back(), expected + 4799);
        ring_.SkipBytes(4800 * 4);
        // Another first number for the next block, so that a block left from an earlier lap can't
        // pass for the new one; it also keeps the numbers within 16 bits.
        expected = int16_t(1 + round * 7);
    }
}

TEST_F(CRingBufferExTest, SkipsAndAdvances) {
    EXPECT_FALSE(ring_.AdvanceTo(0));
    Write(0, 4800);
    // 3334 units are 16 samples, too few to skip; 3542 are 17, which are dropped.
    EXPECT_FALSE(ring_.SkipTo(3334));
    EXPECT_TRUE(ring_.SkipTo(3542));
    EXPECT_EQ(ring_.GetBytesFrom({}), (4800u - 17) * 4);
    EXPECT_EQ(ring_.GetFreeBytesAt({}), (24000u - 4800 + 17) * 4);
    // Writing at 200 ms would also take up the 100 ms gap behind the present end.
    EXPECT_EQ(ring_.GetFreeBytesAt(200 * kMs), (24000u - 9600 + 17) * 4);
    EXPECT_EQ(ring_.GetBytesFrom(200 * kMs), 0u);
    EXPECT_TRUE(ring_.AdvanceTo(1100 * kMs));
    EXPECT_TRUE(ring_.IsEmpty());
    EXPECT_EQ(ring_.GetEndTime(), 1100 * kMs);
}

// What was overwritten isn't offered any more.
TEST_F(CRingBufferExTest, LosesTheOldest) {
    Write(0, 24000);
    Write(500 * kMs, 1000);
    EXPECT_EQ(ring_.GetBytesFrom({}), 24000u * 4);
    EXPECT_EQ(Left({}, 1)[0], 1001);
}

}    // namespace
}    // namespace nolvaret
