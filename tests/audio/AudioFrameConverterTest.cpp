/*
 * Feeds constant or known sound to the converter and checks channels, sample rate, speed and error
 * codes. ConvertAudio is told both formats and writes to the caller's buffer, while
 * AudioConvertFrame converts to the format given to SetTarget and returns a pointer to the result.
 * In both, the byte count is read and then overwritten, so it has to be set again before a call
 * that relies on it.
 */
#include <gtest/gtest.h>

#include <vector>

#include "audio/AudioFrameConverter.h"

namespace nolvaret {
namespace {

// Negative bits stand for floating point: -32 goes with float samples.
constexpr Z_AUD_PROPS Format(int32_t channels, int32_t bits, int32_t rate = 48000) { return {channels, rate, bits, 0}; }

// Interleaved sound in which a channel keeps one value throughout, so a wrong mapping shows at
// whatever sample one looks.
std::vector<int16_t> Constants(const std::vector<int16_t>& channels, size_t samples) {
    std::vector<int16_t> sound;
    for (size_t i = 0; i < samples; ++i) sound.insert(sound.end(), channels.begin(), channels.end());
    return sound;
}

TEST(AudioFrameConverter, MapsChannels) {
    const struct {
        std::vector<int16_t> in, want;
        bool mixDown = true;
    } cases[] = {
        {{1, 2, 3, 4, 5, 6}, {1 + 3 + 4 + 5, 2 + 3 + 4 + 6}},
        {{1, 2, 3, 4, 5, 6, 7, 8}, {1 + 7, 2 + 8, 3, 4, 5 + 7, 6 + 8}},
        {{7}, {7, 7}},
        {{7}, {7, 7, 0, 0, 0, 0}},
        {{1, 2, 3}, {6}},
        {{1, 2, 3}, {1}, false},
    };
    for (const auto& c : cases) {
        AudioFrameConverter converter;
        const Z_AUD_PROPS from = Format(int32_t(c.in.size()), 16), to = Format(int32_t(c.want.size()), 16);
        const auto in = Constants(c.in, 100);
        // Ten samples more than the result needs, because the converter asks for some spare room
        // beyond the sound itself; RefusesWhatItCannotDo shows 16 bytes of it.
        std::vector<int16_t> out(110 * c.want.size());
        size_t bytes = out.size() * 2;
        ASSERT_EQ(converter.ConvertAudio(&from, &to, in.data(), in.size() * 2, out.data(), &bytes, 1, {}, c.mixDown),
                  S_OK);
        out.resize(bytes / 2);
        EXPECT_EQ(out, Constants(c.want, 100));
    }
}

TEST(AudioFrameConverter, ConvertsBlocksAsAStream) {
    AudioFrameConverter converter;
    converter.SetTarget(Format(2, -32));
    const Z_AUD_PROPS from = Format(2, 16, 44100);
    const auto in = Constants({16384, -16384}, 1764);
    for (int block = 0; block < 10; ++block) {
        size_t bytes = in.size() * 2;
        auto* out = static_cast<const float*>(converter.AudioConvertFrame(&from, in.data(), &bytes));
        ASSERT_TRUE(out);
        // 1764 samples at 44100 Hz are 40 ms, or 1920 at 48000 Hz. The first block is about 35
        // short, as resampling needs sound from the block that follows; later blocks have their
        // full length. A stereo float sample takes 8 bytes.
        EXPECT_NEAR(double(bytes) / 8, block == 0 ? 1885 : 1920, 1);
        // 16384 is 0.5 of full scale, and resampling leaves 98 % of it.
        EXPECT_NEAR(out[1000], 0.49, 1e-4);
        EXPECT_NEAR(out[1001], -0.49, 1e-4);
    }
}

TEST(AudioFrameConverter, ChangesTheSpeed) {
    AudioFrameConverter converter;
    const Z_AUD_PROPS mono = Format(1, 16);
    converter.SetTarget(mono);
    const std::vector<int16_t> in(1000, 5);
    size_t bytes = 2000;
    EXPECT_EQ(converter.AudioConvertFrame(&mono, in.data(), &bytes), in.data());    // nothing to do
    // The flag asks for a result outside the input even where nothing has to be converted.
    EXPECT_NE(converter.AudioConvertFrame(&mono, in.data(), &bytes, true), in.data());
    auto* out = static_cast<const int16_t*>(converter.AudioConvertFrame(&mono, in.data(), &bytes, false, 0.5));
    ASSERT_EQ(bytes, 4000u);
    EXPECT_EQ(out[0], 5);
    // At half speed without resampling a sample is followed by a zero: 1000 samples become 2000,
    // or 4000 bytes.
    EXPECT_EQ(out[1], 0);
    EXPECT_EQ(out[1998], 5);
    bytes = 2000;
    converter.AudioConvertFrame(&mono, in.data(), &bytes, false, 2);
    EXPECT_EQ(bytes, 1000u);
    bytes = 2000;
    ASSERT_TRUE(converter.AudioConvertFrame(&mono, in.data(), &bytes, false, 2, true));
    // The last flag switches to resampling, which holds 32 input samples back: (1000 - 32) / 2 =
    // 484 samples of 2 bytes.
    EXPECT_NEAR(double(bytes), 2 * (1000 - 32) / 2, 2);
    // About 484 / 1e-9 samples, some 4.8e11, would be needed, so there is no result.
    EXPECT_EQ(converter.AudioConvertFrame(&mono, in.data(), &bytes, false, 1e-9), nullptr);
}

TEST(AudioFrameConverter, RefusesWhatItCannotDo) {
    AudioFrameConverter converter;
    const Z_AUD_PROPS stereo = Format(2, 16), bytes8 = Format(2, 8), doubles = Format(2, -64);
    size_t room = 0;
    // Without an output buffer the call only reports the room it wants: 7680 bytes and 16 spare.
    EXPECT_EQ(converter.ConvertAudio(&stereo, &stereo, nullptr, 7680, nullptr, &room), S_OK);
    EXPECT_EQ(room, 7696u);
    std::vector<uint8_t> data(7696);
    EXPECT_EQ(converter.ConvertAudio(&stereo, &stereo, nullptr, 7680, data.data(), &room), E_POINTER);
    EXPECT_EQ(converter.ConvertAudio(&bytes8, &stereo, data.data(), 7680, data.data(), &room), AUDIO_E_FORMAT);
    EXPECT_EQ(converter.ConvertAudio(&stereo, &doubles, data.data(), 7680, data.data(), &room), AUDIO_E_FORMAT);
    EXPECT_EQ(converter.ConvertAudio(&stereo, &stereo, data.data(), 7680, data.data(), &room, 12), E_INVALIDARG);
    EXPECT_EQ(converter.ConvertAudio(&stereo, nullptr, data.data(), 7680, data.data(), &room), E_INVALIDARG);
    // One byte less than was asked for is already refused.
    room = 7695;
    EXPECT_EQ(converter.ConvertAudio(&stereo, &stereo, data.data(), 7680, data.data(), &room), E_OUTOFMEMORY);
}

}    // namespace
}    // namespace nolvaret
