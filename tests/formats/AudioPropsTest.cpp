/*
 * Checks the arithmetic and rules for sound formats: which records count as valid, when two match,
 * how open fields are filled from a fallback, and how bytes, samples and time convert into one
 * another. Times are in units of 100 ns, and a channel count of -1 stands for disabled sound.
 */
#include <gtest/gtest.h>

#include "formats/AudioProps.h"

namespace nolvaret {
namespace {

TEST(AudioProps, WhatIsValid) {
    struct {
        Z_AUD_PROPS props;
        // In these rows the loose answer follows the sample rate alone: {0, 48000, 0, 0} passes,
        // while {-1, 0, 0, 0} passes only the plain check.
        bool check, strict, loose;
    } cases[] = {
        {{2, 48000, 16, 0}, true, true, true},    {{32, 801, -32, 0}, true, true, true},
        {{33, 48000, 16, 0}, false, false, true}, {{2, 800, 16, 0}, false, false, true},
        {{2, 48000, 8, 0}, false, false, true},   {{-1, 0, 0, 0}, true, false, false},
        {{-1, 48000, 0, 0}, true, false, true},   {{0, 48000, 0, 0}, false, false, true},
        {{0, 0, 0, 0}, false, false, false},
    };
    for (auto& c : cases) {
        EXPECT_EQ(AudioPropsCheckFormat(&c.props), c.check) << c.props.nChannels << ", " << c.props.nBitsPerSample;
        EXPECT_EQ(AudioPropsIsValid(&c.props, true), c.strict) << c.props.nChannels << ", " << c.props.nBitsPerSample;
        EXPECT_EQ(AudioPropsIsValid(&c.props, false), c.loose) << c.props.nChannels << ", " << c.props.nBitsPerSample;
    }
}

TEST(AudioProps, MatchesAndResolves) {
    Z_AUD_PROPS stereo{2, 48000, 16, 0}, split{2, 48000, 16, 3}, zero{}, noSound{-1, 0, 0, 0};
    EXPECT_TRUE(AudioPropsMatch(&stereo, &split));
    EXPECT_FALSE(AudioPropsMatch(nullptr, &zero));
    EXPECT_TRUE(AudioPropsMatch(nullptr, nullptr));

    // Only the split bits are set, so the rest comes from the fallback and the 5 survives. A
    // disabled request isn't filled, and a disabled fallback gives 0 channels, not -1.
    Z_AUD_PROPS request{0, 0, 0, 5};
    Z_AUD_PROPS result = AudioPropsResolve(&request, &stereo);
    EXPECT_TRUE(AudioPropsMatch(&result, &stereo));
    EXPECT_EQ(result.nTrackSplitBits, 5);
    EXPECT_EQ(AudioPropsResolve(&noSound, &stereo).nSamplesPerSec, 0);
    EXPECT_EQ(AudioPropsResolve(&request, &noSound).nChannels, 0);
    EXPECT_EQ(AudioPropsResolve(nullptr, &stereo).nChannels, 2);
}

TEST(AudioProps, BytesSamplesAndTime) {
    Z_AUD_PROPS stereo{2, 48000, 16, 0}, surround{6, 48000, 24, 0}, wide{1, 48000, 20, 0}, noSound{-1, 48000, 16, 0};
    EXPECT_EQ(AudioBlockAlign(&surround), 18);
    // 20 bits take up three whole bytes.
    EXPECT_EQ(AudioBlockAlign(&wide), 3);
    // 400000 units are 40 ms: 48000 * 0.04 = 1920 samples, at 4 bytes each 7680 bytes.
    EXPECT_EQ(AudioPropsTimeToSamples(&stereo, 400000), 1920);
    EXPECT_EQ(AudioPropsTimeToBytes(&stereo, 400000), 7680);
    EXPECT_EQ(AudioPropsBytesToTime(&stereo, 7680), 400000);
    // -7 / 4 is cut towards zero; rounding down would give -2.
    EXPECT_EQ(AudioPropsBytesToSamples(&stereo, -7), -1);
    EXPECT_EQ(AudioPropsSamplesToBytes(&stereo, int64_t{1} << 40), int64_t{1} << 42);
    EXPECT_EQ(AudioPropsSamplesToTime(&stereo, 1920), 400000);
    EXPECT_EQ(AudioPropsTimeToBytes(&noSound, 400000), 0);

    // One frame at 29.97 takes 1601.6 samples.
    EXPECT_EQ(AudioPropsTimeToSamples(&stereo, 333667), 1602);
    EXPECT_EQ(AudioTimeToSamplesExact(333667, &stereo, false), 1601);
    EXPECT_EQ(AudioTimeToSamplesExact(333667, &stereo, true), 1602);
    EXPECT_EQ(AudioSamplesToTimeExact(1601, &stereo, false), 333541);
    EXPECT_EQ(AudioSamplesToTimeExact(1601, &stereo, true), 333542);
    EXPECT_EQ(AudioTimeToSamplesExact(333667, nullptr, true), 0);

    Z_AUD_PROPS thousand{1, 1000, 16, 0};
    EXPECT_EQ(AudioPropsTimeToSamples(&thousand, -15000), -2);    // 1.5 samples, away from zero
}

TEST(AudioProps, Text) {
    // Split bits print in binary as an unsigned number, so INT32_MIN is a 1 and 31 zeros. Negative
    // bits per sample print as "f", and an invalid record gives empty text.
    struct {
        Z_AUD_PROPS props;
        const char* want;
    } cases[] = {{{2, 48000, 16, 0}, "2,48000,16i:0"},
                 {{6, 48000, -32, 3}, "6,48000,32f:11"},
                 {{1, 8000, 24, INT32_MIN}, "1,8000,24i:10000000000000000000000000000000"},
                 {{-1, 0, 0, 0}, "disabled"},
                 {{2, 48000, 8, 0}, ""}};
    for (auto& c : cases) EXPECT_EQ(AudioPropsToText(&c.props), c.want);
}

}    // namespace
}    // namespace nolvaret
