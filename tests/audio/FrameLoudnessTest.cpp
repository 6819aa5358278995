/*
 * Runs FrameLoudness against a fake frame that holds a tone of known level and logs orders instead
 * of carrying them out. Settings go in through a PropertyTree, which the meter must read again
 * after it was built. Orders for channels and gain come back as text in the frame's calls,
 * measured levels in its props by way of ZFAVPropsSet. Levels build up inside the meter from call
 * to call, so a long run goes into one meter before a level is read.
 */
#include <gtest/gtest.h>
#include <nolvaret/Text.h>

#include <cmath>
#include <numbers>

#include "audio/FrameLoudness.h"
#include "platform/com/Object.h"

namespace nolvaret {
namespace {

// A frame with 40 ms of sound, which notes what is asked of it.
class SoundFrame final : public ComObject<SoundFrame, IZFFrame> {
public:
    using Exposes = Interfaces<IZFFrame>;

    // 3840 values are 1920 stereo samples. The integer division i / 2 gives left and right the
    // same value, and the wave repeats after 48 samples, so it is 1 kHz with a peak of a tenth of
    // full scale, -20 dB. A frame holds 40 whole periods and can be repeated without a seam.
    SoundFrame() : sound(3840) {
        for (size_t i = 0; i < sound.size(); ++i)
            sound[i] = int16_t(32767 * 0.1 * std::sin(2 * std::numbers::pi * double(i / 2) / 48));
        props.audProps = {2, 48000, 16, 0};
    }

    HRESULT ZFAVPropsGet(Z_AV_PROPS* out, int32_t* samples) override {
        *out = props;
        if (samples) *samples = 1920;
        return S_OK;
    }
    HRESULT ZFAVPropsSet(const Z_AV_PROPS* in, const char16_t* channelMap) override {
        // Either argument may be null: a map alone leaves the props as they are, and props alone
        // log nothing.
        if (in) props = *in;
        if (channelMap) calls += "map " + ToUtf8(channelMap) + ";";
        return S_OK;
    }
    HRESULT ZFAudioGetBytes(int32_t* size, uint8_t** audio) override {
        *size = int32_t(sound.size() * 2);
        *audio = reinterpret_cast<uint8_t*>(sound.data());
        return S_OK;
    }
    HRESULT ZFAudioGain(const char16_t* channels, double startDb, double) override {
        // The level is cut to whole decibels. An empty channel list leaves two spaces in the log,
        // as in "gain  -6;".
        calls += "gain " + ToUtf8(channels) + " " + std::to_string(int(startDb)) + ";";
        return S_OK;
    }

    // The rest fail with E_NOTIMPL, so what the tests expect has to come about through the four
    // methods above.
    HRESULT ZFAllGet(ZF_FRAME_INFO*) override { return E_NOTIMPL; }
    HRESULT ZFTimeGet(Z_TIME*) override { return E_NOTIMPL; }
    HRESULT ZFTimeSet(const Z_TIME*) override { return E_NOTIMPL; }
    HRESULT ZFVideoGetBytes(int32_t*, uint8_t**) override { return E_NOTIMPL; }
    HRESULT ZFAudioSet(const Z_AUD_PROPS*, int32_t, const void*) override { return E_NOTIMPL; }
    HRESULT ZFAudioAlloc(const Z_AUD_PROPS*, int32_t) override { return E_NOTIMPL; }
    HRESULT ZFAudioChannelGetBytes(int32_t, int32_t*, uint8_t**) override { return E_NOTIMPL; }
    HRESULT ZFAudioChannelsUpdate() override { return E_NOTIMPL; }
    HRESULT ZFDataGet(uint32_t, int32_t*, int64_t*) override { return E_NOTIMPL; }
    HRESULT ZFDataSet(uint32_t, int32_t, int64_t) override { return E_NOTIMPL; }
    HRESULT ZFClone(IZFFrame**, uint32_t, eZFCC) override { return E_NOTIMPL; }
    HRESULT ZFConvert(IZFFrame**, const Z_AV_PROPS*) override { return E_NOTIMPL; }
    HRESULT ZFOverlay(IZFFrame*, IZFFrame*, double, double, double, const char16_t*, const char16_t*) override {
        return E_NOTIMPL;
    }
    HRESULT ZFPrint(const char16_t*, double, const ZF_RECT*, uint32_t, const char16_t*) override { return E_NOTIMPL; }
    HRESULT ZFGetProcessID(uint32_t*) override { return E_NOTIMPL; }

    std::vector<int16_t> sound;
    Z_AV_PROPS props{};
    std::string calls;
};

TEST(FrameLoudness, AppliesChannelsAndGains) {
    const struct {
        const char *channels, *gain, *want;
        int changes;
    } cases[] = {
        {"", "", "", 0},
        {"1, 0", "", "map 1, 0;", 1},
        {"", "-6", "gain  -6;", 2},
        {"0", "0; -6", "map 0;gain 0 0;gain 1 -6;", 3},
    };
    PropertyTree tree;
    FrameLoudness loudness(tree);
    for (const auto& c : cases) {
        tree.Set("object::audio_channels", c.channels);
        tree.Set("object::audio_gain", c.gain);
        auto frame = MakeObject<SoundFrame>();
        // The result is no count of calls: a map adds 1 and gains together add 2, so a single gain
        // gives 2 and a map with two gains gives 3.
        EXPECT_EQ(loudness.UpdateR128Meter(frame.Get(), true), c.changes);
        EXPECT_EQ(frame->calls, c.want);
    }
    EXPECT_EQ(loudness.UpdateR128Meter(nullptr, true), -1);
}

TEST(FrameLoudness, MeasuresWhenItIsSwitchedOn) {
    PropertyTree tree;
    FrameLoudness loudness(tree);
    auto play = [&](bool measure) {
        auto frame = MakeObject<SoundFrame>();
        // 100 frames of 40 ms are 4 seconds, longer than the 3 seconds of the short-term loudness
        // window.
        for (int i = 0; i < 100; ++i) loudness.UpdateR128Meter(frame.Get(), measure);
        return frame->props.ancData;
    };
    // Measuring needs both the argument and the property. With one of them missing, the new
    // frame's zeroed props must still read 0.
    EXPECT_EQ(play(true).audOutput.arrEBUMode_I[0], 0);
    tree.Set("object::audio.r128_enable", true);
    EXPECT_EQ(play(false).audOutput.arrEBUMode_I[0], 0);
    const Z_ANC_DATA levels = play(true);
    // By the loudness standard, a 1 kHz sine in both channels reads the same as its peak level, so
    // loudness and true peak are both expected at -20.
    EXPECT_NEAR(levels.audOutput.arrEBUMode_I[0], -20, 0.05);
    EXPECT_NEAR(levels.audOriginal.arrEBUMode_S[0], -20, 0.05);
    EXPECT_NEAR(levels.audOutput.arrPeaks_TPL[1], -20, 0.01);
}

}    // namespace
}    // namespace nolvaret
