/*
 * Checks how much sound a video frame gets from a buffer, and what fills the frame when the buffer
 * holds too little. Plan settles the share for the frame's duration and Take then copies it out,
 * while the feeder keeps a running count so that fractions of a sample don't add up. Marks in the
 * buffer part the sound before a break from the sound behind it, and only a frame planned as a
 * break goes past one.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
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
    // One frame at 25 frames per second, or of that length.
    std::vector<int16_t> Next(bool isBreak = false, int32_t lead = 0, double duration = 400000) {
        // Plan comes first, since its share gives the size of the block that Take fills. 400000
        // units of 100 ns are 40 ms, or 1920 samples of 2 bytes.
        share_ = feeder_.Plan(buffer_, duration, isBreak, lead);
        std::vector<int16_t> block(size_t(share_.bytes / 2));
        AudioFeeder::Take(buffer_, share_, reinterpret_cast<uint8_t*>(block.data()));
        return block;
    }

    AudioFeeder feeder_;
    ZAudioBuffer2 buffer_;
    AudioShare share_;
};

TEST_F(AudioFeederTest, FillsAFrameWithItsOwnEnd) {
    std::vector<int16_t> sound(1900);
    std::iota(sound.begin(), sound.end(), int16_t(1));
    buffer_.PutInterleaved(&kMono, sound.data(), 3800, false, false);
    auto block = Next();
    ASSERT_EQ(block.size(), 1920u);
    EXPECT_FALSE(share_.notEnough);
    EXPECT_EQ(block[1899], 1900);
    EXPECT_EQ(block[1900], 1900);
    // The 20 missing samples are the end played backwards: 1900 comes twice, and the last one is
    // 1900 - 19.
    EXPECT_EQ(block[1919], 1881);

    buffer_.PutInterleaved(&kMono, sound.data(), 20, false, false);
    block = Next();    // 10 samples, to and fro
    EXPECT_TRUE(share_.notEnough);
    EXPECT_EQ(std::vector(block.begin() + 8, block.begin() + 22),
              (std::vector<int16_t>{9, 10, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 1, 2}));
    EXPECT_EQ(Next(), std::vector<int16_t>(1920, 0));
}

TEST_F(AudioFeederTest, TakesNothingFromBehindABreak) {
    Put(buffer_, 500, 1);
    buffer_.SetBreakMark(true);
    Put(buffer_, 5000, 2);
    EXPECT_EQ(Next(), std::vector<int16_t>(1920, 1));
    EXPECT_TRUE(share_.notEnough);
    EXPECT_EQ(Next(), std::vector<int16_t>(1920, 0));    // nothing is left in front of the mark
    EXPECT_EQ(Next(true), std::vector<int16_t>(1920, 2));
    EXPECT_EQ(Next(), std::vector<int16_t>(1920, 2));
    EXPECT_EQ(buffer_.GetLengthSamples(), 5000 - 2 * 1920);
}

// The sound before it is dropped, but for what bridges the time until the new one comes.
TEST_F(AudioFeederTest, ABreakBeginsWithItsSound) {
    Put(buffer_, 5000, 1);
    buffer_.SetBreakMark(true);
    Put(buffer_, 1920, 2);
    EXPECT_EQ(Next(true), std::vector<int16_t>(1920, 2));
    EXPECT_EQ(buffer_.GetLengthSamples(), 0);

    for (int32_t left : {100, 10}) {
        Put(buffer_, size_t(left), 1);
        buffer_.SetBreakMark(true);
        Put(buffer_, 1886, 2);
        // A lead of 34 lets 34 old samples through, or the 10 that are there. 34 + 1886 fill the
        // frame exactly; with 10 the new sound has to cover 1910 samples, 24 more than were put
        // in.
        const auto block = Next(true, 34);
        EXPECT_EQ(std::ranges::count(block, 1), std::min(left, 34));
        EXPECT_EQ(std::ranges::count(block, 2), 1920 - std::min(left, 34));
        EXPECT_EQ(buffer_.GetLengthSamples(), 0);
    }
}

// 29.97 frames per second, in films of 7 frames, some of which don't go out.
TEST_F(AudioFeederTest, CountsFromTheFirstFrameToTheLast) {
    const double frame = 1e7 * 1001 / 30000;
    int64_t sum = 0;
    for (int i = 0; i < 100'000; ++i) {
        if (i % 7 == 0) buffer_.SetBreakMark(true);
        Put(buffer_, 1602, 1);
        sum += int64_t(Next(i % 7 == 0, 1, frame).size());
        // A frame is worth 1601.6 samples, so the single lengths vary, but the sum must stay
        // within about one sample even after 100,000 frames.
        ASSERT_NEAR(double(sum), (i + 1) * 1601.6, 1.01);
        if (i % 100 != 3) continue;
        feeder_.Count(kMono, frame);
        // Takes back the frame just counted, so that the next one is planned as if it hadn't been
        // there.
        feeder_.PutBack();
    }
}

TEST(AudioLimits, IgnoreWhatMakesNoSense) {
    const AudioLimits usual(200000, 1300000), noMaximum(200000, 200000), negative(-5, 0);
    // Both limits are exclusive: the minimum itself isn't enough yet, and at the maximum itself
    // there is no room left.
    EXPECT_FALSE(usual.IsEnough(200000));
    EXPECT_TRUE(usual.IsEnough(200001));
    EXPECT_TRUE(usual.HasRoom(-1));
    EXPECT_FALSE(usual.HasRoom(1300000));
    // A maximum that isn't above the minimum counts as none and reads as 0.
    EXPECT_EQ(noMaximum.Maximum(), 0);
    EXPECT_TRUE(noMaximum.HasRoom(INT64_MAX));
    EXPECT_EQ(negative.Minimum(), 0);
}

}    // namespace
}    // namespace nolvaret
