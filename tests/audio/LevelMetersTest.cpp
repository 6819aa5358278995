/*
 * Checks level metering, gain and summing on sines and short arrays whose results can be worked
 * out by hand. Measuring is tested twice: against known decibels, and against the plain loops that
 * the fast ones must match. Gain and step are passed by reference: LandOnTarget first adjusts the
 * step to the block, then ApplyGain uses it and leaves the gain where the next block would start.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "audio/LevelMeters.h"

namespace nolvaret {
namespace {

// 1 kHz at 48 kHz, one second.
template <class Sample>
std::vector<Sample> Sine(double amplitude) {
    // One sample more than a second, so that a test can start at the second sample and still have
    // 48000.
    std::vector<Sample> samples(48001);
    for (size_t i = 0; i < samples.size(); ++i) {
        const double value = amplitude * std::sin(2 * std::numbers::pi * double(i % 48) / 48);
        // Integers are rounded, halves away from zero: a peak of 16383.5 becomes 16384. Floats
        // keep the value.
        samples[i] = std::is_same_v<Sample, float> ? Sample(value) : Sample(std::lround(value));
    }
    return samples;
}

TEST(LevelMeters, ReadTheLevelsOfASine) {
    const auto full = Sine<int16_t>(32767), half = Sine<int16_t>(16383.5);
    const auto floats = Sine<float>(1);
    // Halving the amplitude lowers rms and vu by 6.02 dB but vuPeak by 3.01 dB. The vuPeak
    // expected of a full sine also depends on the sample type, so the 16-bit and float rows can't
    // stand in for each other.
    const struct {
        const char* name;
        Levels levels;
        float rms, vu, vuPeak;
    } cases[] = {
        {"16 bits", MeasureLevels(full.data(), full.size()), 0.0f, -0.15f, -0.07f},
        {"16 bits, half", MeasureLevels(half.data(), half.size()), -6.02f, -6.17f, -3.08f},
        {"float", MeasureLevels(floats.data(), floats.size()), 0.0f, -0.15f, -3.08f},
    };
    for (const auto& c : cases) {
        EXPECT_NEAR(c.levels.rms, c.rms, 0.02) << c.name;
        EXPECT_NEAR(c.levels.vu, c.vu, 0.02) << c.name;
        EXPECT_NEAR(c.levels.vuPeak, c.vuPeak, 0.02) << c.name;
    }
}

TEST(LevelMeters, FastLoopsEqualPlainLoops) {
    const auto integers = Sine<int16_t>(20000);
    const auto floats = Sine<float>(0.3);
    // The counts cover an empty block, blocks of a few samples, both sides of 64 and long runs
    // with a remainder. Starting at element 1 moves the data off the alignment of the allocation.
    for (size_t count : {0u, 1u, 4u, 5u, 6u, 63u, 64u, 65u, 1602u, 48000u}) {
        const Levels pairs[][2] = {
            {MeasureLevels(&integers[1], count), MeasureLevelsPlain(&integers[1], count)},
            {MeasureLevels(&floats[1], count), MeasureLevelsPlain(&floats[1], count)},
        };
        for (const auto& [fast, plain] : pairs) {
            EXPECT_NEAR(fast.rms, plain.rms, 1e-4) << count;
            EXPECT_NEAR(fast.vu, plain.vu, 1e-4) << count;
            EXPECT_NEAR(fast.vuPeak, plain.vuPeak, 1e-4) << count;
        }
    }
}

TEST(LevelMeters, RampEndsExactlyOnItsTarget) {
    std::vector<float> samples(1601, 1.0f);
    double gain = 1, step = -1.0 / 1000;
    // A step of -1/1000 would reach 0 after 1000 of the 1601 samples. It is flattened to -1/1601,
    // so that the ramp fills the block and the gain arrives at 0 with its end.
    ASSERT_TRUE(LandOnTarget(gain, step, 0, samples.size()));
    ApplyGain(samples.data(), samples.size(), gain, step);
    EXPECT_FLOAT_EQ(samples[0], 1);
    EXPECT_FLOAT_EQ(samples[1], 1 - 1.0f / 1601);
    EXPECT_NEAR(gain, 0, 1e-12);

    double slow = 0.0001;
    // 1601 steps of 0.0001 reach about 0.16, short of the target 1, so the step must stay as it
    // is.
    EXPECT_FALSE(LandOnTarget(0, slow, 1, 1601));
    EXPECT_EQ(slow, 0.0001);
}

TEST(LevelMeters, GainOf16BitsSaturates) {
    // 2 * 20000 stops at 32767 instead of wrapping round. A gain of 500 acts as 128, since 100
    // becomes 12800, but the caller's variable still holds 500 afterwards. 500.5 ends as 500.
    const struct {
        double gain;
        int16_t in, want;
    } cases[] = {{0.5, 1001, 500}, {2, 20000, 32767}, {2, -20000, -32768}, {500, 100, 12800}, {1, 5, 5}};
    for (const auto& c : cases) {
        std::vector<int16_t> samples(33, c.in);
        double gain = c.gain;
        ApplyGain(samples.data(), samples.size(), gain);
        EXPECT_EQ(samples, std::vector<int16_t>(33, c.want)) << c.gain << " * " << c.in;
        EXPECT_EQ(gain, c.gain);
    }
}

TEST(LevelMeters, SumsOfIntegersSaturate) {
    const int16_t a[] = {30000, -30000, 1};
    int16_t b[] = {30000, -30000, 2};
    // The second array takes the sum: 60000 is held at 32767, while 1 + 2 passes unchanged.
    AddPlane16s(a, b, 3);
    EXPECT_EQ(std::vector<int16_t>(b, b + 3), (std::vector<int16_t>{32767, -32768, 3}));
    const int32_t c[] = {2000000000, -2000000000};
    int32_t d[] = {2000000000, -2000000000};
    AddPlane32s(c, d, 2);
    EXPECT_EQ(std::vector<int32_t>(d, d + 2), (std::vector<int32_t>{INT32_MAX, INT32_MIN}));
}

}    // namespace
}    // namespace nolvaret
