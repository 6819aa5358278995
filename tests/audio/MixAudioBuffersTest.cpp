/*
 * Mixes small stereo buffers of constant values and reads single samples back as 16 bits. Make
 * fills a buffer in the wanted format, MixAudioBuffers adds the source into the destination, and
 * At converts a copy for the comparison. The second test carries its buffers on from step to step,
 * so its later numbers rest on the mixes before them.
 */
#include <gtest/gtest.h>

#include <vector>

#include "audio/MixAudioBuffers.h"

namespace nolvaret {
namespace {

// A negative bit count stands for float samples.
constexpr Z_AUD_PROPS kStereo{2, 48000, 16, 0}, kFloats{2, 48000, -32, 0};

// Left and right hold these values.
ZAudioBuffer2 Make(int16_t left, int16_t right, size_t samples, const Z_AUD_PROPS& format = kStereo) {
    ZAudioBuffer2 buffer;
    // The format is set before the sound goes in, so 16-bit input ends up as floats in a kFloats
    // buffer.
    buffer.SetFormat(&format);
    std::vector<int16_t> sound;
    for (size_t i = 0; i < samples; ++i) sound.push_back(left), sound.push_back(right);
    buffer.PutInterleaved(&kStereo, sound.data(), int64_t(sound.size() * 2), false, false);
    return buffer;
}

std::vector<int16_t> At(ZAudioBuffer2& buffer, size_t sample) {
    // Reads the whole buffer and picks one pair, so sample must be below the buffer's length.
    std::vector<int16_t> sound(size_t(buffer.GetLengthSamples()) * 2);
    buffer.ReadSamples(&kStereo, sound.data());
    return {sound[2 * sample], sound[2 * sample + 1]};
}

using Pair = std::vector<int16_t>;

TEST(MixAudioBuffers, AddsWithGains) {
    // The plain sum of 20000 and 30000 is held at 32767. In the cross-fade the source has fallen
    // to 1 - 99 * 0.01 = 0.01 at sample 99 and the destination carries the other 0.99: 10 + 1980 =
    // 1990 on the left.
    const struct {
        const char* name;
        MixGain source, destination;
        Pair first, last;    // of 100 samples; the source holds 1000 and 20000, the destination 2000 and 30000
    } cases[] = {
        {"plain sum", {1, 0}, {1, 0}, {3000, 32767}, {3000, 32767}},
        {"half and half", {0.5, 0}, {0.5, 0}, {1500, 25000}, {1500, 25000}},
        {"a fade-in outlasts the fade-out", {0, 0.01}, {0.5, 0}, {1000, 15000}, {1000, 15000}},
        {"cross-fade", {1, -0.01}, {0, -1}, {1000, 20000}, {1990, 29900}},
    };
    for (const auto& c : cases) {
        ZAudioBuffer2 source = Make(1000, 20000, 120), destination = Make(2000, 30000, 100);
        // The source has 120 samples, but the shorter destination sets the count to 100.
        EXPECT_EQ(MixAudioBuffers(destination, &source, 0, c.source, c.destination), 100) << c.name;
        EXPECT_NEAR(At(destination, 0)[0], c.first[0], 2) << c.name;
        EXPECT_NEAR(At(destination, 0)[1], c.first[1], 20) << c.name;
        EXPECT_NEAR(At(destination, 99)[0], c.last[0], 2) << c.name;
        EXPECT_NEAR(At(destination, 99)[1], c.last[1], 20) << c.name;
        // The source must come out unchanged, whatever gain it was mixed with.
        EXPECT_EQ(At(source, 0), (Pair{1000, 20000})) << c.name;
    }
}

TEST(MixAudioBuffers, BringsBothTogether) {
    ZAudioBuffer2 floats = Make(1000, -1000, 100, kFloats), sixteen = Make(1, 2, 100);
    // The third argument limits the number of samples, and 0 means no limit. Samples 0 to 49 are
    // mixed and sample 50 stays as it was.
    EXPECT_EQ(MixAudioBuffers(sixteen, &floats, 50, {}, {}), 50);
    EXPECT_EQ(At(sixteen, 49), (Pair{1002, -998}));    // floats are half a step higher
    EXPECT_EQ(At(sixteen, 50), (Pair{1, 2}));
    EXPECT_EQ(floats.Format().nBitsPerSample, -32);
    // Channel 1 of the source goes into channel 0 of the destination: 1 - 1000 = -999, and the
    // right side keeps its 2.
    EXPECT_EQ(MixAudioBuffers(sixteen, &floats, 0, {}, {}, "1", "0"), 100);
    EXPECT_EQ(At(sixteen, 50), (Pair{-999, 2}));

    ZAudioBuffer2 mono = Make(1000, 0, 10), both = Make(100, 100, 10);
    // The source is stereo too, but its channel 0 is named for both outputs: 100 + 0.5 * 1000 =
    // 600.
    MixAudioBuffers(both, &mono, 0, {0.5}, {}, "0, 0");    // one channel into both
    EXPECT_EQ(At(both, 9), (Pair{600, 600}));

    ZAudioBuffer2 fresh;
    // A destination without a format becomes a buffer of the mixed length. Its first left value is
    // 2, because the two mixes above left 1002 - 1000 there.
    EXPECT_EQ(MixAudioBuffers(fresh, &sixteen, 60, {}, {}), 60);
    EXPECT_EQ(fresh.GetLengthSamples(), 60);
    EXPECT_EQ(At(fresh, 0), (Pair{2, -998}));

    constexpr Z_AUD_PROPS kOther{2, 44100, 16, 0};
    ZAudioBuffer2 other;
    other.Prepare(&kOther, 100);
    // Different sample rates are refused with -1 rather than resampled.
    EXPECT_EQ(MixAudioBuffers(other, &sixteen, 0, {}, {}), -1);
    EXPECT_EQ(MixAudioBuffers(other, nullptr, 0, {}, {}), E_INVALIDARG);
}

}    // namespace
}    // namespace nolvaret
