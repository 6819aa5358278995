/*
 * Puts sound into a ZAudioBuffer2 in one format, takes it out in another and checks samples,
 * lengths and marks. The buffer has a format that is set beforehand or taken from the first sound,
 * keeps one plane per channel, and converts interleaved sound on its way in and again when it is
 * read. Constant channels make the results countable by hand. Reading leaves the sound in place,
 * so a test that goes on with new sound has to remove the old first.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <vector>

#include "audio/ZAudioBuffer2.h"

namespace nolvaret {
namespace {

constexpr Z_AUD_PROPS Format(int32_t channels, int32_t bits, int32_t rate = 48000) { return {channels, rate, bits, 0}; }

// Interleaved 16-bit sound whose channels hold constants.
std::vector<int16_t> Constants(const std::vector<int16_t>& channels, size_t samples) {
    std::vector<int16_t> sound;
    for (size_t i = 0; i < samples; ++i) sound.insert(sound.end(), channels.begin(), channels.end());
    return sound;
}

// The size is given in bytes, so the values can also pose as another width: 300 of them are 600
// bytes, or 200 samples of 24-bit mono.
HRESULT Put(ZAudioBuffer2& buffer, const Z_AUD_PROPS& format, const std::vector<int16_t>& sound, bool mixDown = true) {
    return buffer.PutInterleaved(&format, sound.data(), int64_t(sound.size() * 2), false, mixDown);
}

std::vector<int16_t> Read(ZAudioBuffer2& buffer, const Z_AUD_PROPS& format, int32_t count = -1) {
    // The -1 shows which samples ReadSamples left unwritten, since missing sound comes as 0.
    std::vector<int16_t> sound(size_t(count < 0 ? buffer.GetLengthSamples() : count) * size_t(format.nChannels), -1);
    buffer.ReadSamples(&format, sound.data(), count);
    return sound;
}

TEST(ZAudioBuffer2, FoldsOrDropsSurplusChannels) {
    const auto six = Constants({1000, 2000, 3000, 4000, 5000, 6000}, 480);
    const Z_AUD_PROPS stereo = Format(2, 16);
    for (bool mixDown : {true, false}) {
        ZAudioBuffer2 buffer;
        buffer.SetFormat(&stereo);
        ASSERT_EQ(Put(buffer, Format(6, 16), six, mixDown), S_OK);
        // The third and fourth channels go to both sides: 1000 + 3000 + 4000 + 5000 = 13000 and
        // 2000 + 3000 + 4000 + 6000 = 15000.
        EXPECT_EQ(Read(buffer, stereo), mixDown ? Constants({13000, 15000}, 480) : Constants({1000, 2000}, 480));
    }
    ZAudioBuffer2 buffer;    // takes the first format, and folds on the way out
    Put(buffer, Format(6, 16), six);
    EXPECT_EQ(buffer.Format().nChannels, 6);
    std::vector<int16_t> out(960);
    EXPECT_EQ(buffer.ReadSamples(&stereo, out.data(), -1, 0, 6), 480);
    EXPECT_EQ(out, Constants({13000, 15000}, 480));
}

// At another sample rate some of it is held back, which must not run into what follows.
TEST(ZAudioBuffer2, AStreamEndsWholeAndAlone) {
    const Z_AUD_PROPS wanted = Format(1, 16);
    ZAudioBuffer2 buffer;
    buffer.SetFormat(&wanted);
    Put(buffer, Format(1, 16, 44100), Constants({10000}, 4410));
    // 4410 samples at 44.1 kHz make 4800 at 48 kHz, but more than ten are held back until the
    // stream ends.
    EXPECT_LT(buffer.GetLengthSamples(), 4790);
    buffer.EndStream();
    EXPECT_NEAR(buffer.GetLengthSamples(), 4800, 1);
    buffer.EndStream();
    EXPECT_NEAR(buffer.GetLengthSamples(), 4800, 1);
    buffer.Remove(-1);
    Put(buffer, Format(1, 16, 44100), Constants({0}, 4410));
    // Were the tail of the first stream still held back, its 10000 would show among the zeros.
    EXPECT_EQ(Read(buffer, wanted), Constants({0}, size_t(buffer.GetLengthSamples())));
}

TEST(ZAudioBuffer2, MissingSoundIsSilence) {
    ZAudioBuffer2 buffer;
    const Z_AUD_PROPS stereo = Format(2, 16), mono = Format(1, 16);
    ASSERT_EQ(buffer.PutInterleaved(&stereo, nullptr, 4 * 100, false, false), S_OK);
    ASSERT_EQ(Put(buffer, mono, Constants({7}, 100)), S_OK);
    std::vector<int16_t> want = Constants({0, 0}, 100), tail = Constants({7, 0}, 100), rest = Constants({0, 0}, 50);
    want.insert(want.end(), tail.begin(), tail.end());
    want.insert(want.end(), rest.begin(), rest.end());
    // Mono went to the first channel and left the second silent. The 50 samples asked for beyond
    // the 200 held are written as 0.
    EXPECT_EQ(Read(buffer, stereo, 250), want);

    // Planes: 1500 samples of 2000, each plane 4000 bytes.
    buffer.Reset(false);
    Put(buffer, stereo, Constants({1, 2}, 1500));
    std::vector<int16_t> planes(4000, -1);
    // Without a format the buffer's own is used, and the last argument, the bytes from one plane
    // to the next, makes it write planes.
    EXPECT_EQ(buffer.ReadSamples(nullptr, planes.data(), 2000, 0, 0, 4000), 1500);
    for (size_t i = 0; i < planes.size(); ++i) ASSERT_EQ(planes[i], i % 2000 < 1500 ? 1 + int(i / 2000) : 0) << i;

    buffer.Remove(-1);
    EXPECT_EQ(Read(buffer, stereo, 10), Constants({-1, -1}, 10));    // nothing held, nothing written
}

TEST(ZAudioBuffer2, ConvertsWhatItHolds) {
    ZAudioBuffer2 buffer;
    const auto sound = Constants({16384, -8192}, 4800);
    Put(buffer, Format(2, 16), sound);
    Z_AUD_PROPS wanted = Format(2, -32);
    EXPECT_EQ(buffer.SetFormat(&wanted), 4800);
    EXPECT_EQ(buffer.Channels().Plane<float>(0)[0], 0.5f);
    wanted = Format(2, 24);    // the same planes: nothing to convert
    buffer.SetFormat(&wanted);
    EXPECT_EQ(buffer.Format().nBitsPerSample, -32);
    wanted = Format(3, 16, 96000);
    EXPECT_NEAR(double(buffer.SetFormat(&wanted)), 9600, 1);
    const auto converted = Read(buffer, wanted);
    // Resampling takes 2 percent off the level. Sample 4800 lies in the middle, away from what
    // happens at the edges.
    EXPECT_NEAR(converted[3 * 4800], 16384 * 0.98, 2);
    EXPECT_EQ(converted[3 * 4800 + 2], 0);
    wanted = {0, 0, 8, 0};
    EXPECT_EQ(buffer.SetFormat(&wanted), E_INVALIDARG);
    EXPECT_EQ(buffer.Format().nBitsPerSample, 16);

    // A channel count of -1 switches the buffer off: what it held is dropped and later sound is
    // refused.
    wanted = Format(-1, 0, 0);
    EXPECT_EQ(buffer.SetFormat(&wanted), 0);
    EXPECT_EQ(Put(buffer, Format(2, 16), sound), AUDIO_E_DISABLED);
}

TEST(ZAudioBuffer2, FloatsBecomeExactIntegers) {
    ZAudioBuffer2 buffer;
    const Z_AUD_PROPS out = Format(1, 16), in = Format(1, -32);
    buffer.SetFormat(&out);
    const std::vector<float> half(100, 0.5f);
    ASSERT_EQ(buffer.PutInterleaved(&in, half.data(), 400, false, true), S_OK);
    EXPECT_EQ(Read(buffer, out), Constants({16384}, 100));
}

TEST(ZAudioBuffer2, PlanesMustHaveItsWidth) {
    ZAudioBuffer2 buffer;
    const Z_AUD_PROPS floats = Format(2, -32), integers = Format(2, 16), mono = Format(1, -32);
    const float left[] = {0.5f, 0.25f}, right[] = {-0.5f, -0.25f};
    const void* planes[] = {left, right};
    ASSERT_EQ(buffer.PutPlanar(&floats, planes, 8, true, true), S_OK);
    // The buffer holds floats by now, and planes of another width are refused rather than
    // converted.
    EXPECT_EQ(buffer.PutPlanar(&integers, planes, 8, true, true), E_NOTIMPL);
    ASSERT_EQ(buffer.PutPlanar(&mono, planes, 8, true, true), S_OK);
    EXPECT_EQ(buffer.GetLengthSamples(), 4);
    EXPECT_EQ(buffer.Channels().Plane<float>(1)[1], -0.25f);
    EXPECT_EQ(buffer.Channels().Plane<float>(0)[2], 0.5f);
    EXPECT_EQ(buffer.Channels().Plane<float>(1)[2], 0.0f);
}

// 44.1 kHz at 25 frames per second into 48 kHz.
TEST(ZAudioBuffer2, ResamplesAStreamOfFrames) {
    ZAudioBuffer2 buffer;
    const Z_AUD_PROPS out = Format(1, 16), in = Format(1, 16, 44100);
    buffer.SetFormat(&out);
    std::vector<int16_t> heard;
    // The phase runs on across the frames, so a jump in the output would come from the buffer and
    // not from the input.
    int64_t place = 0;
    for (int frame = 0; frame < 50; ++frame) {
        std::vector<int16_t> sound(1764);
        for (auto& sample : sound)
            sample = int16_t(std::lround(10000 * std::sin(2 * std::numbers::pi * 441 * double(place++) / 44100)));
        ASSERT_EQ(Put(buffer, in, sound), S_OK);
        const int32_t got = buffer.GetLengthSamples();
        // 1764 samples become 1920; the first frame lacks about 35, which stay held back from then
        // on.
        EXPECT_NEAR(got, frame == 0 ? 1885 : 1920, 1);
        const auto part = Read(buffer, out);
        heard.insert(heard.end(), part.begin(), part.end());
        EXPECT_EQ(buffer.Remove(got), got);
    }
    const auto [low, high] = std::minmax_element(heard.begin(), heard.end());
    EXPECT_NEAR(*high, 9800, 20);
    EXPECT_NEAR(*low, -9800, 20);
    // About 566 from one sample to the next, with 9800 being 10000 less 2 percent. A seam between
    // two frames would click with a larger step.
    const double steepest = 9800 * 2 * std::numbers::pi * 441 / 48000;
    for (size_t i = 65; i < heard.size(); ++i) ASSERT_LE(std::abs(heard[i] - heard[i - 1]), steepest + 2) << i;
}

TEST(ZAudioBuffer2, MarksMoveWithTheSound) {
    ZAudioBufferTime buffer;
    buffer.startTime = 1000;
    EXPECT_EQ(buffer.GetFirstMark(), -1);
    Put(buffer, Format(1, 24), std::vector<int16_t>(300));    // 200 samples
    EXPECT_EQ(buffer.SetBreakMark(true), 200);
    int32_t left = 0;
    EXPECT_EQ(buffer.Remove(150, &left), 150);
    EXPECT_EQ(left, 50);
    EXPECT_EQ(buffer.GetFirstMark(), 50);
    // Times count units of 100 ns: 150 samples are 31250 of them, so the start moves from 1000 to
    // 32250.
    EXPECT_DOUBLE_EQ(*buffer.startTime, 1000 + 150 * 1e7 / 48000);
    buffer.Remove(50);
    EXPECT_EQ(buffer.GetFirstMark(), 0);
    Put(buffer, Format(1, 24), std::vector<int16_t>(300));
    // A mark at 0 still stands before the next sample; taking that sample away passes the mark and
    // drops it.
    buffer.Remove(1);
    EXPECT_EQ(buffer.GetFirstMark(), -1);
}

}    // namespace
}    // namespace nolvaret
