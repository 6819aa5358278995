/*
 * Plays blocks of a 1 kHz sine through the compressor, the amplifier and the processors that
 * follow a PropertyTree, and compares the crests that come out with worked-out levels. The effects
 * change the samples in place and keep their gain from one block to the next, so a test plays many
 * blocks and judges a late one. What a block comes out as depends on what the same object has
 * played before it, so the order of the calls matters.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "audio/AudioEffects.h"
#include "audio/AudioProcessors.h"

namespace nolvaret {
namespace {

constexpr Z_AUD_PROPS Mono(int32_t bits) { return {1, 48000, bits, 0}; }

template <class Sample>
std::vector<Sample> Sine(double amplitude, size_t samples = 4800) {
    std::vector<Sample> sound(samples);
    // A period is 48 samples, so the crests lie at 12, 60, 108 and so on; 4800 samples hold 100 of
    // them, the last at 4800 - 36.
    for (size_t i = 0; i < samples; ++i) sound[i] = Sample(amplitude * std::sin(2 * std::numbers::pi * double(i) / 48));
    return sound;
}

template <class Sample>
double PeakOf(const std::vector<Sample>& sound) {
    return *std::max_element(sound.begin(), sound.end());
}

TEST(CCompressor, SettlesOnItsCurve) {
    const struct {
        double inDb, ratio, gainDb, wantDb;
    } cases[] = {
        {0, 2, 0, -6}, {0, 4, 0, -9}, {-6, 2, 3, -6}, {-20, 2, 0, -20}, {0, 0, 0, -6}};    // no ratio: the old one
    // Above -12 dB the excess is divided by the ratio, and the gain is added at the end: -6 dB
    // with ratio 2 and 3 dB of gain gives -12 + 6 / 2 + 3 = -6. The -20 dB case lies below that
    // and passes unchanged.
    for (const auto& c : cases) {
        const double peak = std::pow(10, c.inDb / 20), want = std::pow(10, c.wantDb / 20);
        CCompressor floats, integers, wide;
        std::vector<float> a;
        std::vector<int16_t> b;
        std::vector<int32_t> d;
        for (auto* compressor : {&floats, &integers, &wide}) compressor->Set({.ratio = c.ratio, .gainDb = c.gainDb});
        // Two seconds let the gain settle. The blocks are made anew in each round, so the peaks
        // below are those of the last one.
        for (int block = 0; block < 20; ++block) {
            a = Sine<float>(peak), b = Sine<int16_t>(peak * 32767), d = Sine<int32_t>(peak * 2147483647);
            floats.Process(Mono(24), a.data(), a.size());
            integers.Process(Mono(16), b.data(), b.size());
            wide.Process(Mono(32), d.data(), d.size());
        }
        EXPECT_NEAR(PeakOf(a), want, want * 0.02) << c.inDb;
        EXPECT_NEAR(PeakOf(b) / 32768, want, want * 0.02) << c.inDb;
        EXPECT_NEAR(PeakOf(d) / 2147483648, want, want * 0.02) << c.inDb;
    }
}

TEST(CDynamicAmplify, RisesSlowlyAndDropsAtOnce) {
    CDynamicAmplify amplifier;
    amplifier.Set({.releaseMs = 100});
    std::vector<int16_t> sound;
    auto play = [&](double peak) {
        sound = Sine<int16_t>(peak);
        amplifier.Process(Mono(16), sound.data(), sound.size());
        return PeakOf(sound);
    };
    EXPECT_EQ(play(1000), 1000);    // holds for 100 ms
    EXPECT_EQ(play(1000), 1000);
    EXPECT_NEAR(play(1000), 1100, 10);    // then 0.1 in 100 ms
    for (int i = 0; i < 200; ++i) play(1000);
    EXPECT_NEAR(play(1000), 10000, 20);    // as far as the most
    // The gain falls within this block from 10 to 32767 / 30000 = 1.092, and the quiet block at
    // the end still shows it as 1092.
    EXPECT_LE(play(30000), 32767);
    EXPECT_NEAR(play(30000), 32767, 2);
    EXPECT_NEAR(play(1000), 1092, 2);    // holds again
}

// A crest of the sine is one sample, so more of them at full scale are clipped.
TEST(CDynamicAmplify, NeverClips) {
    for (size_t loudFrom : {0, 10, 3000}) {
        CDynamicAmplify amplifier;
        amplifier.Set({.attack = 7000, .releaseMs = 1});
        auto play = [&](std::vector<int16_t> sound) {
            amplifier.Process(Mono(16), sound.data(), sound.size());
            EXPECT_LE(std::count(sound.begin(), sound.end(), 32767), 100) << loudFrom;
            return sound;
        };
        for (int i = 0; i < 20; ++i) play(Sine<int16_t>(1000));
        std::vector<int16_t> sound = Sine<int16_t>(1000);
        const std::vector<int16_t> loud = Sine<int16_t>(20000);
        std::copy(loud.begin() + long(loudFrom), loud.end(), sound.begin() + long(loudFrom));
        const std::vector<int16_t> out = play(sound);
        EXPECT_NEAR(out[4800 - 36], 32767, 2);
        if (loudFrom == 3000) {    // from 10 to 1.6 in 5 ms
            EXPECT_NEAR(out[3000 - 252], 10000, 20);
            // Of the 240 samples before the loud part 132 have passed here, and a straight fall
            // gives 10 - 8.36 * 132 / 240 = 5.4.
            EXPECT_NEAR(out[3000 - 108], 5470, 100);
        }
        for (int i = 0; i < 50; ++i) play(loud);
    }
}

TEST(AudioProcessors, FollowTheirOptions) {
    PropertyTree tree;
    AudioProcessors processors(tree);
    EXPECT_EQ(tree.Get("audio::compressor::threshold_db", 0.0), -12);
    EXPECT_EQ(tree.Get("audio::dyn_amplify::max_amplification", 0), 10000);
    auto play = [&] {
        std::vector<float> sound;
        for (int block = 0; block < 20; ++block) {
            sound = Sine<float>(1);
            void* planes[] = {sound.data()};
            processors.AudioProcessorsRun(Mono(-32), planes, sound.size());
        }
        return PeakOf(sound);
    };
    // Nothing has been switched on yet, so the samples must come back exactly.
    EXPECT_EQ(play(), 1);
    tree.Set("audio::compressor::enabled", true);
    EXPECT_NEAR(play(), 0.5, 0.01);
    // 6.0206 dB is a factor of 2, which makes up for the 6 dB that the compressor takes away. The
    // new value must be heard without building the processors again.
    tree.Set("audio::compressor::gain_db", 6.0206);
    EXPECT_NEAR(play(), 1, 0.01);
}

TEST(AudioProcessors, ASilentChannelLeavesItsNeighbourAlone) {
    PropertyTree tree;
    AudioProcessors processors(tree);
    tree.Set("audio::compressor::enabled", true);
    std::vector<int16_t> left, right;
    for (int frame = 0; frame < 50; ++frame) {
        // 1920 samples are 40 whole periods, so the wave runs on smoothly from frame to frame. If
        // the silent channel shared the gain of the loud one, it could rise in between, and the
        // two crests below would differ.
        left = Sine<int16_t>(32767, 1920), right.assign(1920, 0);
        void* planes[] = {left.data(), right.data()};
        processors.AudioProcessorsRun({2, 48000, 16, 0}, planes, 1920);
    }
    EXPECT_NEAR(20 * std::log10(left[12] / 32767.0), -6, 0.1);    // the first and the last crest of a frame
    EXPECT_NEAR(left[12], left[1920 - 36], 2);
    EXPECT_EQ(right, std::vector<int16_t>(1920, 0));
}

}    // namespace
}    // namespace nolvaret
