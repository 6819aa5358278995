/*
 * Runs capture from fake sound devices into video frames, once through the options of
 * ZExtAudioImpl and once directly through ZAudioInserter. An option set on the tree picks a
 * device, its sound arrives in its own time, and mixing yields a frame with the device's channels
 * added. Because the sound comes when it likes, the tests repeat a step until it is heard instead
 * of sleeping. At the lower level Start opens a device, Take fetches a number of samples from it,
 * and Stop ends it; the result code tells why a Take brought nothing.
 */
#include <gmock/gmock.h>

#include <thread>

#include "audio/CaptureStatistics.h"
#include "audio/InsertedAudio.h"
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

// Asked during a wait whether to give up; this one lets the wait run to its limit.
const std::function<bool()> kNever = [] { return false; };

struct ExternalAudio : testing::Test {
    ExternalAudio() {
        devices.AddMicrophone("mic", {3000, -3000}, 30 * 48000);
        devices.AddMicrophone("line", {70, 80}, 30 * 48000);
        Set("external_audio.enabled", "true");
    }
    void Set(const std::string& name, const std::string& value) {
        // The value has to be in the tree before the call below, which passes on only the name of
        // the option.
        SetNodeAttribute(tree.GetPropsNode("object"), name, value);
        external.OnPropsSet("object::" + name, true);
    }
    ComPtr<IZFFrame_I> Mix(ComPtr<IZFFrame_I> frame) {
        // The mixer may put another frame in place of this pointer. That is our own copy, so the
        // caller keeps the frame that went in.
        external.MixInsertedAudio(&frame, kNever);
        return frame;
    }
    // The first frame is silent, and on a busy machine others may be.
    ComPtr<IZFFrame_I> MixUntil(int value, const ComPtr<IZFFrame_I>& frame) {
        // There is no time limit: a value that doesn't come keeps the test here until it is
        // stopped from outside.
        for (;; std::this_thread::yield())
            if (ComPtr<IZFFrame_I> mixed = Mix(frame); testing::Value(ChannelsOf(mixed), Contains(value))) return mixed;
    }

    // Declared first, so the devices outlive the tree and the object that captures from them.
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
    // Places outside 0 to 31 are struck from the list before it is used, so "-1, 1, 32" puts 3000
    // at 1 and leaves no place for -3000. If none is left, the sound goes behind the frame's own.
    for (const auto& c : cases) {
        Set("external_audio.insert_to_channels", c.positions);
        const ComPtr<IZFFrame_I> in = CountingFrame(c.own), out = MixUntil(3000, in);
        EXPECT_EQ(ChannelsOf(out), c.channels) << c.own << ": " << c.positions;
        // The split has a bit for the last of the frame's own channels by count, and one for the
        // last of the sum: 2 own and 6 in the end give bits 1 and 5, or 0x22.
        EXPECT_EQ(PropsOfFrame(out).audProps.nTrackSplitBits, c.split) << c.own << ": " << c.positions;
        EXPECT_EQ(SoundOf<int16_t>(out).size(), c.channels.size() * kFrameSamples);
        EXPECT_EQ(PropsOfFrame(in).audProps.nChannels, c.own);    // it may come again
    }
    Set("external_audio.insert_to_channels", "");
    // 32 channels are the most: the microphone is heard, but the frame doesn't grow.
    EXPECT_EQ(ChannelsOf(MixUntil(3000, CountingFrame(32))).size(), 32u);
    EXPECT_EQ(tree.Get("object::stat::wasapi.format", ""), "48000 Hz, 2 Ch, 16-bit");
    EXPECT_EQ(tree.Get("object::stat::wasapi.use_period_msec", 0), 10);
    // The default differs from the wanted value, so a statistic that wasn't written fails too.
    EXPECT_EQ(tree.Get("object::stat::wasapi.discontinuity", -1), 0);
}

TEST_F(ExternalAudio, TakesTheFormatOfTheFrame) {
    Set("external_audio", "mic");
    const ComPtr<IZFFrame_I> silence = FrameOfSound({1, 44100, -32, 0}, nullptr);
    // The last sample of the last channel is the latest to be filled; once it isn't silent, the
    // sound has reached the end of the frame.
    std::vector<float> sound = SoundOf<float>(Mix(silence));
    while (sound.back() == 0) sound = SoundOf<float>(Mix(silence));
    ASSERT_EQ(sound.size(), 3u * kFrameSamples);
    // The tolerance leaves room for the 2 % that resampling from 48000 to 44100 Hz takes: 0.0916
    // becomes about 0.0897.
    EXPECT_NEAR(sound.back(), -3000.0 / 32768, 0.003);
}

TEST_F(ExternalAudio, FollowsItsOptions) {
    EXPECT_EQ(GetAttributeInfoText(tree.GetPropsNode("object"), "external_audio", eZIT_Values),
              "mic|line|PC Sounds (Loopback)");
    const ComPtr<IZFFrame_I> frame = CountingFrame(1);
    for (const char* none : {"/music/mic.wav", "nowhere", "-1", "file:FILE='|true'"}) {
        Set("external_audio", none);
        // With no device to hear, the very same frame comes back, not a copy.
        EXPECT_EQ(Mix(frame), frame) << none;
    }
    // A number picks from the list of devices, counted from 0, so 1 is "line". This option adds a
    // second source beside "external_audio".
    Set("external_audio.31", "1");
    EXPECT_THAT(ChannelsOf(MixUntil(70, frame)), ElementsAre(1, 70, 80));
    Set("external_audio", "mic");
    // Only the microphone has been waited for; the second device may still be silent, so its two
    // channels are left open.
    EXPECT_THAT(ChannelsOf(MixUntil(3000, frame)), ElementsAre(1, 3000, -3000, testing::_, testing::_));
    Set("external_audio.31", "");
    EXPECT_THAT(ChannelsOf(MixUntil(3000, frame)), ElementsAre(1, 3000, -3000));
    Set("external_audio.enabled", "false");
    EXPECT_EQ(Mix(frame), frame);
}

TEST_F(ExternalAudio, ADeviceIsHeardAgainWhenItIsBack) {
    devices.AddCard("card");
    Set("external_audio", "card");
    const ComPtr<IZFFrame_I> frame = CountingFrame(1);
    MixUntil(1000, frame);
    devices.Unplug("card");
    while (ChannelsOf(Mix(frame)).back() == 1000) std::this_thread::yield();
    // The option isn't set again: the device has to be found by itself under its old name.
    devices.PlugIn("card");
    MixUntil(1000, frame);
}

TEST_F(ExternalAudio, OnlyAMasterHoldsTheFrameUp) {
    Set("external_audio", "mic");
    const struct {
        const char* master;
        bool isLocked, waits;
    } cases[] = {{"-1", false, true}, {"-1", true, false}, {"0", false, false}, {"1", true, true}};
    const ComPtr<IZFFrame_I> tooLong = FrameOfSound({1, 1000, 16, 0}, nullptr);    // more than the second that is kept
    Mix(tooLong);
    // 1 waits and 0 doesn't, whatever the frame says; -1 waits unless the frame is locked.
    for (const auto& c : cases) {
        Set("external_audio.master", c.master);
        Z_AV_PROPS props = PropsOfFrame(tooLong);
        props.bLocked = c.isLocked;
        tooLong->FrameAVPropsSet(&props);
        ComPtr<IZFFrame_I> frame = tooLong;
        int asked = 0;    // every 10 ms of the wait
        const auto start = std::chrono::steady_clock::now();
        // The callback never gives up, it only counts. Where no wait is expected the count is
        // checked and not the time, which a busy machine would stretch.
        external.MixInsertedAudio(&frame, [&] { return ++asked < 0; });
        if (c.waits)
            EXPECT_GE(std::chrono::steady_clock::now() - start, 300ms) << c.master;
        else
            EXPECT_LE(asked, 2) << c.master;
        // Even without sound the device's two channels are there, so the layout stays the same.
        EXPECT_THAT(ChannelsOf(frame), ElementsAre(0, 0, 0));
    }
}

struct Inserter : testing::Test {
    // More than a second never comes.
    HRESULT WaitForTooMuch(const std::function<bool()>& giveUp = kNever, std::chrono::microseconds maxWait = 1h) {
        // S_FALSE means that the sound isn't flowing yet, so the request is repeated; another
        // result ends the loop.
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
    // The end comes from another thread, before or during the wait, and either way Take must
    // return long before its hour is up. A card that hangs or is unplugged is of no more use, so
    // each round has its own.
    for (const auto& end : ends) {
        const std::string card = "card" + std::to_string(count++);
        devices.AddCard(card);
        ASSERT_EQ(inserter.Start(card, nullptr, nullptr), S_OK);
        std::thread other(end, card);
        EXPECT_EQ(WaitForTooMuch(), Z_E_EMPTY) << card;
        other.join();
    }
}

// Sound comes in whole packets that count from 0 to 9599, so the first sample tells how much of the newest packet was
// kept, however many have come.
TEST_F(Inserter, DropsItsBacklog) {
    std::vector<int16_t> packet(2 * 9600);
    // Both channels of a sample carry its number within the packet.
    for (size_t i = 0; i < packet.size(); ++i) packet[i] = int16_t(i / 2);
    devices.AddMicrophone("mic", packet, 150);
    const XMLParse::XMLNodePtr options = XMLParse::CreateNode("object");
    SetNodeAttribute(options, "ext_audio.wasapi_period_msec", 200);
    SetNodeAttribute(options, "ext_audio.wasapi_buffer_msec", 800);
    const struct {
        int32_t samples;
        bool isBreak;
        int first;
    } cases[] = {{1920, true, 9600 - 2880}, {1920, false, 9600 - 1923}, {16001, false, 0}};
    // For 1920 samples a break keeps 2880 of the newest packet, 960 in reserve, and other frames
    // only 3 more than they need. 16001 samples don't fit into one packet, and begin with the
    // first sample of one.
    for (const auto& c : cases) {
        ASSERT_EQ(inserter.Start("mic", nullptr, options), S_OK);
        std::vector<int16_t> sound(size_t(c.samples), -1);
        uint8_t* const planes[] = {reinterpret_cast<uint8_t*>(sound.data())};
        const ZAudioInserter::Request request{{2, 48000, 16, 0}, c.samples, planes, c.isBreak, 1h, kNever};
        // The first request only gets the capture going, the second brings the sound.
        ASSERT_EQ(inserter.Take(request), S_FALSE);
        ASSERT_EQ(inserter.Take(request), S_OK);
        EXPECT_EQ(sound.front(), c.first) << c.samples << " " << c.isBreak;
        inserter.Stop();
    }
    // The statistics are written to the same node that the options are read from.
    EXPECT_EQ(GetNodeAttribute(options, "stat::wasapi.use_period_msec", 0), 200);
    EXPECT_EQ(GetNodeAttribute(options, "stat::wasapi.buffer_msec", 0), 800);
}

TEST_F(Inserter, CanReplaceChannels) {
    devices.AddMicrophone("mic", {3000, -3000}, 30 * 48000);
    ASSERT_EQ(inserter.Start("mic", nullptr, nullptr), S_OK);
    const struct {
        std::vector<int> positions, channels;
    } cases[] = {{{2, 0}, {-3000, 2, 3000}},
                 {{1, 4}, {1, 3000, 3, 0, -3000}},
                 {{20, 1}, {1, -3000, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
                 {{-1}, {1, 2, 3, 3000, -3000}}};
    ZAudioCalc clock;
    InsertAudio(inserter, CountingFrame(3).As<IZFFrame>().Get(), {}, clock,
                kNever);    // the first only sets the format
    // Here the sound replaces channels and doesn't push them aside: {2, 0} puts 3000 over the
    // third and -3000 over the first. A place behind the end lengthens the frame with silent
    // channels, to 16 at most, so what should go to 20 is lost; with -1 both channels are
    // appended.
    for (const auto& c : cases) {
        ComPtr<IZFFrame_I> frame;
        HRESULT hr = Z_E_TIMEOUT;
        while (hr == Z_E_TIMEOUT) {
            // A new frame for each try, since InsertAudio writes into the one it is given.
            frame = CountingFrame(3);
            hr = InsertAudio(inserter, frame.As<IZFFrame>().Get(), {c.positions, 1, false}, clock, kNever);
        }
        EXPECT_EQ(hr, S_OK);
        EXPECT_EQ(ChannelsOf(frame), c.channels);
    }
}

TEST(CaptureStatistics, TellLostSamplesFromAClockThatDrifts) {
    const XMLParse::XMLNodePtr options = XMLParse::CreateNode("object");
    PacketStatistics statistics({2, 48000, 16, 0});
    const auto start = std::chrono::steady_clock::now();
    statistics.Add({{}, 480, 1000, start, false}, options);
    // The position went on by 960 samples, or 20 ms, in 21 ms of time, which makes 1 ms. Only 480
    // samples, or 10 ms, were delivered, which makes 11 ms.
    statistics.Add({{}, 480, 1960, start + 21ms, true}, options);    // one packet is lost, and the clock 1 ms off
    EXPECT_NEAR(GetNodeAttribute(options, "stat::wasapi.ac_ap_sync", 0.0), 1, 1e-6);
    EXPECT_NEAR(GetNodeAttribute(options, "stat::wasapi.ac_at_sync", 0.0), 11, 1e-6);
    EXPECT_EQ(GetNodeAttribute(options, "stat::wasapi.discontinuity", 0), 1);
}

TEST_F(Inserter, AnswersWhyNothingCame) {
    EXPECT_EQ(inserter.Start("", nullptr, nullptr), E_INVALIDARG);
    EXPECT_EQ(inserter.Start("nowhere", nullptr, nullptr), Z_E_NO_ENTRY);
    EXPECT_TRUE(FAILED(inserter.Start("default", nullptr, nullptr)));
    // Since no device could be started, this returns at once and doesn't wait for the hour.
    EXPECT_EQ(WaitForTooMuch(), Z_E_EMPTY);

    devices.AddMicrophone("default", {1, 2}, 48000);
    ASSERT_EQ(inserter.Start("default", nullptr, nullptr), S_OK);
    EXPECT_EQ(inserter.Start("", nullptr, nullptr), S_OK);
    // Giving up and running out of time have codes of their own, apart from that of a device that
    // is gone.
    EXPECT_EQ(WaitForTooMuch([] { return true; }), E_ABORT);
    EXPECT_EQ(WaitForTooMuch(kNever, 1ms), Z_E_TIMEOUT);
}

}    // namespace
}    // namespace nolvaret
