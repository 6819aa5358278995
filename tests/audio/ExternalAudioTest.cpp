#include <gmock/gmock.h>

#include <thread>

#include "audio/ZAudioInserter.h"
#include "audio/ZExtAudioImpl.h"
#include "proptree/Schema.h"
#include "tests/audio/SoundTools.h"
#include "tests/sound_devices/FakeSoundDevices.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;

const std::function<bool()> kNever = [] { return false; };

struct ExternalAudio : testing::Test {
    ExternalAudio() {
        devices.AddMicrophone("mic", {3000, -3000}, 30 * 48000);
        devices.AddMicrophone("line", {70, 80}, 30 * 48000);
        Set("external_audio.enabled", "true");
    }
    void Set(const std::string& name, const std::string& value) {
        SetNodeAttribute(tree.GetPropsNode("object"), name, value);
        external.OnPropsSet("object::" + name, true);
    }
    ComPtr<IZFFrame_I> Mix(ComPtr<IZFFrame_I> frame) {
        external.MixInsertedAudio(&frame, kNever);
        return frame;
    }
    // The first frame is silent, and on a busy machine others may be.
    ComPtr<IZFFrame_I> MixUntil(int value, const ComPtr<IZFFrame_I>& frame) {
        for (;; std::this_thread::yield())
            if (ComPtr<IZFFrame_I> mixed = Mix(frame); testing::Value(ChannelsOf(mixed), Contains(value))) return mixed;
    }

    FakeSoundDevices devices;
    PropertyTree tree;
    ZExtAudioImpl external{tree};
};

TEST_F(ExternalAudio, GoesWhereTheOptionSays) {
    Set("external_audio", "mic");
    const struct {
        int own;
        const char* positions;
        std::vector<int> channels;
        int32_t split;
    } cases[] = {
        {2, "", {1, 2, 3000, -3000}, 0xA},
        {2, "0,1", {3000, -3000, 1, 2}, 0xA},
        {2, "1,0", {-3000, 3000, 1, 2}, 0xA},
        {2, "4, 5", {1, 2, 0, 0, 3000, -3000}, 0x22},
        {2, "-1, 1, 32", {1, 3000, 2}, 6},
        {2, "-1, 2000000000", {1, 2, 3000, -3000}, 0xA},
        {15, "", {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 3000, -3000, 15}, 0x14000},
        {0, "", {3000, -3000}, 2},
        {0, "1,2", {0, 3000, -3000}, 4},
    };
    for (const auto& c : cases) {
        Set("external_audio.insert_to_channels", c.positions);
        const ComPtr<IZFFrame_I> in = CountingFrame(c.own), out = MixUntil(3000, in);
        EXPECT_EQ(ChannelsOf(out), c.channels) << c.own << ": " << c.positions;
        EXPECT_EQ(PropsOfFrame(out).audProps.nTrackSplitBits, c.split) << c.own << ": " << c.positions;
        EXPECT_EQ(SoundOf<int16_t>(out).size(), c.channels.size() * kFrameSamples);
        EXPECT_EQ(PropsOfFrame(in).audProps.nChannels, c.own);    // it may come again
    }
    Set("external_audio.insert_to_channels", "");
    EXPECT_EQ(ChannelsOf(MixUntil(3000, CountingFrame(32))).size(), 32u);
    EXPECT_EQ(tree.Get("object::stat::wasapi.format", ""), "48000 Hz, 2 Ch, 16-bit");
    EXPECT_EQ(tree.Get("object::stat::wasapi.use_period_msec", 0), 10);
    EXPECT_EQ(tree.Get("object::stat::wasapi.discontinuity", -1), 0);
}

TEST_F(ExternalAudio, TakesTheFormatOfTheFrame) {
    Set("external_audio", "mic");
    const ComPtr<IZFFrame_I> silence = FrameOfSound({1, 44100, -32, 0}, nullptr);
    std::vector<float> sound = SoundOf<float>(Mix(silence));
    while (sound.back() == 0) sound = SoundOf<float>(Mix(silence));
    ASSERT_EQ(sound.size(), 3u * kFrameSamples);
    EXPECT_NEAR(sound.back(), -3000.0 / 32768, 0.003);
}

TEST_F(ExternalAudio, FollowsItsOptions) {
    EXPECT_EQ(GetAttributeInfoText(tree.GetPropsNode("object"), "external_audio", eZIT_Values),
              "mic|line|PC Sounds (Loopback)");
    const ComPtr<IZFFrame_I> frame = CountingFrame(1);
    for (const char* none : {"/music/mic.wav", "nowhere", "-1", "file:FILE='|true'"}) {
        Set("external_audio", none);
        EXPECT_EQ(Mix(frame), frame) << none;
    }
    Set("external_audio.31", "1");
    EXPECT_THAT(ChannelsOf(MixUntil(70, frame)), ElementsAre(1, 70, 80));
    Set("external_audio", "mic");
    EXPECT_THAT(ChannelsOf(MixUntil(3000, frame)), ElementsAre(1, 3000, -3000, testing::_, testing::_));
    Set("external_audio.31", "");
    EXPECT_THAT(ChannelsOf(MixUntil(3000, frame)), ElementsAre(1, 3000, -3000));
    Set("external_audio.enabled", "false");
    EXPECT_EQ(Mix(frame), frame);
}

struct Inserter : testing::Test {
    // More than a second never comes.
    HRESULT WaitForTooMuch(const std::function<bool()>& giveUp = kNever, std::chrono::microseconds maxWait = 1h) {
        HRESULT hr = S_FALSE;
        while (hr == S_FALSE) hr = inserter.Take({{2, 48000, 16, 0}, 48001, {}, false, maxWait, giveUp});
        return hr;
    }

    FakeSoundDevices devices;
    ZAudioInserter inserter;
};

TEST_F(Inserter, NoWaitOutlastsItsDevice) {
    const std::function<void(const std::string&)> ends[] = {
        [&](auto& card) { devices.Hang(card); },
        [&](auto& card) { devices.Unplug(card); },
        [&](auto&) { inserter.Stop(); },
    };
    int count = 0;
    for (const auto& end : ends) {
        const std::string card = "card" + std::to_string(count++);
        devices.AddCard(card);
        ASSERT_EQ(inserter.Start(card, nullptr, nullptr), S_OK);
        std::thread other(end, card);
        EXPECT_EQ(WaitForTooMuch(), Z_E_EMPTY) << card;
        other.join();
    }
}

TEST_F(Inserter, AnswersWhyNothingCame) {
    EXPECT_EQ(inserter.Start("", nullptr, nullptr), E_INVALIDARG);
    EXPECT_EQ(inserter.Start("nowhere", nullptr, nullptr), Z_E_NO_ENTRY);
    EXPECT_TRUE(FAILED(inserter.Start("default", nullptr, nullptr)));
    EXPECT_EQ(WaitForTooMuch(), Z_E_EMPTY);

    devices.AddMicrophone("default", {1, 2}, 48000);
    ASSERT_EQ(inserter.Start("default", nullptr, nullptr), S_OK);
    EXPECT_EQ(inserter.Start("", nullptr, nullptr), S_OK);
    EXPECT_EQ(WaitForTooMuch([] { return true; }), E_ABORT);
    EXPECT_EQ(WaitForTooMuch(kNever, 1ms), Z_E_TIMEOUT);
}

}    // namespace
}    // namespace nolvaret
