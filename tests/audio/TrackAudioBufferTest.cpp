/*
 * Fills a TrackAudioBuffer with frames of constant channels and checks what picking, reordering,
 * folding, mixing and gain ramps leave behind. Take builds 100 interleaved samples and copies the
 * wanted channels in, Values reads the last sample of each plane back. As the channels are
 * constant, that one sample stands for the frame, except under a ramp, where it tells how far the
 * gain has come.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "audio/TrackAudioBuffer.h"

namespace nolvaret {
namespace {

constexpr size_t kSamples = 100;

// Channel c of the frame holds values[c].
template <class Sample>
HRESULT Take(TrackAudioBuffer& buffer, int32_t bits, const std::vector<Sample>& values,
             const std::vector<int>& channels) {
    std::vector<Sample> frame;
    for (size_t i = 0; i < kSamples; ++i) frame.insert(frame.end(), values.begin(), values.end());
    const Z_AUD_PROPS format{int32_t(values.size()), 48000, bits, 0};
    return buffer.TrackSamplesCopy(format, frame.data(), int64_t(frame.size() * sizeof(Sample)), channels);
}

template <class Sample>
std::vector<Sample> Values(TrackAudioBuffer& buffer) {
    std::vector<Sample> values;
    for (int c = 0; c < buffer.Format().nChannels; ++c)
        values.push_back(reinterpret_cast<Sample*>(buffer.GetChannelPtr(c))[kSamples - 1]);
    return values;
}

using Integers = std::vector<int16_t>;

TEST(TrackAudioBuffer, TakesItsChannels) {
    TrackAudioBuffer buffer;
    ASSERT_EQ(Take<int16_t>(buffer, 16, {1, 2, 3, 4}, {2, 2, 0, 7}), S_OK);
    EXPECT_EQ(Values<int16_t>(buffer), (Integers{3, 3, 1, 0}));    // the frame has no channel 7
    // order[i] names the old channel that moves to place i: place 0 gets old channel 2, which
    // holds 1.
    const int order[] = {2, 0, 1, 3};
    buffer.ReorderChannels(order);
    EXPECT_EQ(Values<int16_t>(buffer), (Integers{1, 3, 3, 0}));

    // 32-bit integers keep every bit.
    ASSERT_EQ(Take<int32_t>(buffer, 32, {0x12345679, -1}, {1, 0}), S_OK);
    // 0x12345679 needs 29 bits, and a detour through float, which has 24, would change it.
    EXPECT_EQ(Values<int32_t>(buffer), (std::vector<int32_t>{-1, 0x12345679}));

    EXPECT_EQ(Take<int16_t>(buffer, 8, {1, 2}, {0}), E_INVALIDARG);
    EXPECT_TRUE(buffer.IsEmpty());
    EXPECT_EQ(buffer.GetChannelPtr(0), nullptr);
}

TEST(TrackAudioBuffer, ChangesItsChannelCount) {
    TrackAudioBuffer buffer;
    Take<int16_t>(buffer, 16, {7}, {0});
    buffer.SetChannelCount(6, true);
    EXPECT_EQ(Values<int16_t>(buffer), (Integers{7, 7, 0, 0, 0, 0}));
    Take<int16_t>(buffer, 16, {30000, -30000, 3000, 0, 0, -30000}, {0, 1, 2, 3, 4, 5});
    // The left side sums to 33000 and the right one falls far below -32768, so both must clip;
    // wrapping would turn the sign.
    buffer.SetChannelCount(2, true);
    EXPECT_EQ(Values<int16_t>(buffer), (Integers{32767, -32768}));
    // Without folding the second channel is dropped; a sum would give -1 here.
    buffer.SetChannelCount(1, false);
    EXPECT_EQ(Values<int16_t>(buffer), (Integers{32767}));
}

TEST(TrackAudioBuffer, MixesWithAGain) {
    const struct {
        double gain;
        int16_t want;
    } cases[] = {{1, 1110}, {0.5, 610}, {2, 2110}, {100, 32767}};
    for (const auto& c : cases) {
        TrackAudioBuffer track, other;
        Take<int16_t>(track, 16, {110, 5}, {0, 1});
        Take<int16_t>(other, 16, {1000}, {0});
        EXPECT_EQ(track.MixFrom(other, c.gain), int32_t(kSamples));
        // 110 + 1000 * gain, clipped at 32767; the channel that the other buffer lacks keeps its
        // 5.
        EXPECT_EQ(Values<int16_t>(track), (Integers{c.want, 5})) << c.gain;
        EXPECT_EQ(Values<int16_t>(other), Integers{1000});
    }
    TrackAudioBuffer track, other;
    Take<int32_t>(track, 32, {100}, {0});
    Take<int32_t>(other, 32, {1 << 30}, {0});
    track.MixFrom(other, 0.25);
    // Floats near 2^28 lie 32 apart, so mixing in float would turn the 100 into 96.
    EXPECT_EQ(Values<int32_t>(track), std::vector<int32_t>{100 + (1 << 28)});
}

TEST(TrackAudioBuffer, RampsLandOnTheirTarget) {
    for (int32_t bits : {-32, 32}) {
        TrackAudioBuffer buffer;
        TrackGains gains;
        gains.target[1] = 0.1;
        gains.step[1] = -0.9 / 250;    // two and a half frames
        // After 200 samples the gain is 0.28. By its step the last 0.18 would take 50 samples
        // more, but it is spread over the whole third frame, whose last sample is then at 0.1 +
        // 0.18 / 100.
        const float want[] = {1 - 0.9f * 99 / 250, 1 - 0.9f * 199 / 250, 0.1f + 0.9f * 50 / 250 / 100, 0.1f};
        for (float last : want) {
            if (bits < 0)
                Take<float>(buffer, bits, {0.5f, 0.5f}, {0, 1});
            else
                Take<int32_t>(buffer, bits, {1 << 30, 1 << 30}, {0, 1});
            Z_AUDIO_TRACK_LOUDNESS input{}, output{};
            buffer.TrackMetersProcess(&gains, &input, &output);
            const double value = bits < 0 ? Values<float>(buffer)[1] : Values<int32_t>(buffer)[1] / 2147483648.0;
            EXPECT_NEAR(value, 0.5 * last, 1e-6);
            EXPECT_EQ(output.nValidChannels, 2);
            EXPECT_EQ(input.arrRMS[0], output.arrRMS[0]);
            EXPECT_LT(output.arrRMS[1], input.arrRMS[1]);
            EXPECT_NEAR(input.arrRMS[1], 20 * std::log10(0.5) + 10 * std::log10(2), 0.001);
        }
        // Compared exactly, since a sum of many small steps would hardly land on 0.1 itself.
        EXPECT_EQ(gains.current[1], 0.1);
        EXPECT_EQ(gains.step[1], 0);
    }
}

TEST(TrackAudioBuffer, SilentOutputStillMeasuresItsInput) {
    TrackAudioBuffer buffer;
    Take<int16_t>(buffer, 16, {32767}, {0});
    Z_AUDIO_TRACK_LOUDNESS input{}, output{};
    // The last argument silences the output although there are no gains; -100 is the reading for
    // silence.
    buffer.TrackMetersProcess(nullptr, &input, &output, true);
    EXPECT_NEAR(input.arrRMS[0], 3.01, 0.01);
    EXPECT_EQ(output.arrRMS[0], -100);
    EXPECT_EQ(output.arrVUPeaks[0], -100);
}

}    // namespace
}    // namespace nolvaret
