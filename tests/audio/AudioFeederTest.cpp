#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "audio/AudioFeeder.h"
#include "audio/AudioLimits.h"

namespace nolvaret {
namespace {

constexpr Z_AUD_PROPS kMono{1, 48000, 16, 0};

void Put(ZAudioBuffer2& buffer, size_t samples, int16_t value) {
    const std::vector<int16_t> sound(samples, value);
    ASSERT_EQ(buffer.PutInterleaved(&kMono, sound.data(), int64_t(samples * 2), false, false), S_OK);
}

class AudioFeederTest : public testing::Test {
protected:
    // One frame at 25 frames per second, which follows the last one.
    std::vector<int16_t> Next(uint32_t flags = 0) {
        share_ = feeder_.Plan(buffer_, {time_, time_ + 400000, {}, flags});
        time_ += 400000;
        std::vector<int16_t> block(size_t(share_.bytes / 2));
        AudioFeeder::Take(buffer_, share_, reinterpret_cast<uint8_t*>(block.data()));
        return block;
    }

    AudioFeeder feeder_;
    ZAudioBuffer2 buffer_;
    AudioShare share_;
    int64_t time_ = 0;
};

TEST_F(AudioFeederTest, MakesUpForASmallShortage) {
    Put(buffer_, 1900, 1);
    EXPECT_EQ(Next().size(), 1900u);
    EXPECT_FALSE(share_.notEnough);
    Put(buffer_, 4000, 2);
    EXPECT_NEAR(double(Next().size()), 1940, 1);
}

TEST_F(AudioFeederTest, PutsTooLittleSoundAtTheEnd) {
    Put(buffer_, 1000, 1);
    const auto block = Next();
    ASSERT_EQ(block.size(), 1920u);
    EXPECT_TRUE(share_.notEnough);
    EXPECT_EQ(block[919], 0);
    EXPECT_EQ(block[920], 1);
    Put(buffer_, 4000, 2);
    EXPECT_EQ(Next().size(), 1920u);
}

TEST_F(AudioFeederTest, TakesNothingFromBehindABreak) {
    Put(buffer_, 500, 1);
    buffer_.SetBreakMark(true);
    Put(buffer_, 5000, 2);
    auto block = Next();
    ASSERT_EQ(block.size(), 1920u);
    EXPECT_TRUE(share_.notEnough);
    EXPECT_EQ(block[499], 1);
    EXPECT_EQ(block[500], 0);
    block = Next(eZFF_Dup);    // nothing is left in front of the mark
    EXPECT_EQ(block, std::vector<int16_t>(1920, 0));
    block = Next(eZFF_Break);
    EXPECT_EQ(block, std::vector<int16_t>(1920, 2));
    EXPECT_EQ(Next(), std::vector<int16_t>(1920, 2));
    EXPECT_EQ(buffer_.GetLengthSamples(), 5000 - 2 * 1920);
}

TEST_F(AudioFeederTest, ABreakDropsTheSoundBeforeIt) {
    Put(buffer_, 5000, 1);
    buffer_.SetBreakMark(true);
    Put(buffer_, 1920, 2);
    EXPECT_EQ(Next(eZFF_Break), std::vector<int16_t>(1920, 2));
    EXPECT_EQ(buffer_.GetLengthSamples(), 0);

    buffer_.SetBreakMark(true);
    Put(buffer_, 1000, 3);
    const auto block = Next(eZFF_Break);    // the next frame goes on with this sound
    EXPECT_EQ(block.front(), 0);
    EXPECT_EQ(block.back(), 3);
}

// 25 frames per second in, 29.97 out, 1000 frames.
TEST_F(AudioFeederTest, StaysWithTheClock) {
    int64_t sum = 0, start = 0, fed = 0;
    for (int frame = 1; frame <= 1000; ++frame) {
        const int64_t end = int64_t(frame * 1e7 * 1001 / 30000 + 0.5);
        for (; fed <= end; fed += 400000) Put(buffer_, 1920, 1);
        const AudioShare share = feeder_.Plan(buffer_, {start, end, {}, 0});
        AudioFeeder::Take(buffer_, share, std::vector<uint8_t>(size_t(share.bytes)).data());
        EXPECT_FALSE(share.notEnough);
        EXPECT_TRUE(share.samples == 1601 || share.samples == 1602);
        sum += share.samples;
        start = end;
    }
    EXPECT_NEAR(double(sum), 1601600, 1);
}

TEST(AudioLimits, IgnoreWhatMakesNoSense) {
    const AudioLimits usual(200000, 1300000), noMaximum(200000, 200000), negative(-5, 0);
    EXPECT_FALSE(usual.IsEnough(200000));
    EXPECT_TRUE(usual.IsEnough(200001));
    EXPECT_TRUE(usual.HasRoom(-1));
    EXPECT_FALSE(usual.HasRoom(1300000));
    EXPECT_EQ(noMaximum.Maximum(), 0);
    EXPECT_TRUE(noMaximum.HasRoom(INT64_MAX));
    EXPECT_EQ(negative.Minimum(), 0);
}

}    // namespace
}    // namespace nolvaret
