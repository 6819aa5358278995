/*
 * Plays sines into a loudness meter and compares its readings with known levels or with those of
 * another meter. Play cuts the sound into pieces that don't line up with the meter's windows. The
 * meter carries its state from one piece, and one Play, to the next, which is how the tests build
 * up loud, quiet and changing stretches.
 */
#include <gtest/gtest.h>

#include <cfenv>
#include <cmath>
#include <limits>
#include <numbers>
#include <vector>

#include "audio/ZEbur128.h"

namespace nolvaret {
namespace {

// A sine in all channels, in frames of 1601 samples.
void Play(ZEbur128& meter, double seconds, double peakDb, size_t channels = 2, double frequency = 1000,
          int32_t rate = 48000) {
    const double amplitude = std::pow(10, peakDb / 20);
    const auto count = size_t(std::lround(seconds * rate));
    for (size_t done = 0; done < count;) {
        const size_t part = std::min<size_t>(count - done, 1601);
        std::vector<float> sound;
        for (size_t i = 0; i < part; ++i, ++done)
            sound.insert(sound.end(), channels,
                         float(amplitude * std::sin(2 * std::numbers::pi * frequency * double(done) / rate)));
        ASSERT_EQ(meter.Process(sound.data(), channels, part, rate), S_OK);
    }
}

TEST(ZEbur128, ReadsTheLevelOfATone) {
    // A sine's power is 3.01 dB below its peak, and a second equal channel adds as much again: one
    // channel at 0 reads -3.01, two at -23 read -23. Four seconds are enough to fill the 3 s
    // window of shortTerm.
    const struct {
        size_t channels;
        double peak, want;
    } cases[] = {{2, -23, -23}, {1, 0, -3.01}, {2, -40, -40}};
    for (const auto& c : cases) {
        ZEbur128 meter;
        Play(meter, 4, c.peak, c.channels);
        EXPECT_NEAR(meter.Results().momentary, c.want, 0.05);
        EXPECT_NEAR(meter.Results().shortTerm, c.want, 0.05);
        EXPECT_NEAR(meter.Results().integrated, c.want, 0.05);
        EXPECT_NEAR(meter.Results().range, 0, 0.02);
        EXPECT_NEAR(meter.Results().peaks[0], c.peak, 0.01);
        // A channel that got no sound has no peak at all.
        EXPECT_EQ(meter.Results().peaks[2], -std::numeric_limits<float>::infinity());
    }
}

// 4 dB more for the treble, and less for the bass.
TEST(ZEbur128, ReadsTheSameAtEachSampleRate) {
    for (const double frequency : {60, 1000, 3000, 8000}) {
        ZEbur128 reference;
        Play(reference, 4, -23, 2, frequency);
        for (const int32_t rate : {22050, 32000, 44100, 96000, 192000}) {
            ZEbur128 meter;
            Play(meter, 4, -23, 2, frequency, rate);
            EXPECT_NEAR(meter.Results().shortTerm, reference.Results().shortTerm, 0.1) << frequency << " at " << rate;
        }
    }
}

// Denormal numbers are slow; the processor flags each one that a calculation gives.
TEST(ZEbur128, ComesToRestInSilence) {
    ZEbur128 meter;
    Play(meter, 0.1, -20);
    const std::vector<float> silence(2 * 1920);
    for (int frame = 0; frame < 150; ++frame) {
        // The filters have 125 frames to run down; only the last 25 are held to raising no flag.
        if (frame == 125) std::feclearexcept(FE_UNDERFLOW);
        meter.Process(silence.data(), 2, 1920);
    }
    EXPECT_FALSE(std::fetestexcept(FE_UNDERFLOW));
}

// The gates of EBU Tech 3341 and 3342: quiet parts don't count, or pull the range.
TEST(ZEbur128, Gates) {
    ZEbur128 meter;
    Play(meter, 10, -36);
    Play(meter, 60, -23);
    Play(meter, 10, -36);
    // Without a gate the quiet 20 s would pull this to about -24.2. They lie more than 10 dB below
    // that, so they drop out.
    EXPECT_NEAR(meter.Results().integrated, -23, 0.1);

    ZEbur128 range;
    Play(range, 20, -20);
    Play(range, 20, -30);
    EXPECT_NEAR(range.Results().range, 10, 0.2);
}

TEST(ZEbur128, StartsSlowly) {
    ZEbur128 meter;
    Play(meter, 0.05, -20);
    EXPECT_EQ(meter.Results().momentary, 0);
    Play(meter, 0.3, -20);
    // After 0.35 s the 0.4 s window isn't full yet. The number is what -0.691 + 10 * log10(1e-12)
    // gives.
    EXPECT_NEAR(meter.Results().momentary, -120.691, 0.001);
    EXPECT_EQ(meter.Results().integrated, -70);
    Play(meter, 0.1, -20);
    EXPECT_NEAR(meter.Results().momentary, -20, 0.3);
    EXPECT_NEAR(meter.Results().shortTerm, -120.691, 0.001);

    const float sample = 0;
    // There is just one float here, so 33 channels have to be refused before any sound is read.
    EXPECT_EQ(meter.Process(&sample, 33, 1), E_INVALIDARG);
    EXPECT_EQ(meter.Process(nullptr, 2, 1), E_INVALIDARG);
}

TEST(ZEbur128, GoesOnWithOtherChannels) {
    ZEbur128 meter;
    Play(meter, 4, -23);
    Play(meter, 1, -23, 6);
    // Six equal channels have three times the power of two, and 10 * log10(3) adds 4.77 dB to -23.
    EXPECT_NEAR(meter.Results().momentary, -18.23, 0.05);
    EXPECT_LT(meter.Results().shortTerm, -100);    // its window isn't full again yet
    Play(meter, 3, -23, 6);
    Play(meter, 4, -23);
    EXPECT_NEAR(meter.Results().shortTerm, -23, 0.05);
}

}    // namespace
}    // namespace nolvaret
