/*
 * Sends numbered frames straight into a file object, without a reader, and checks what the output
 * stage makes of them. Results are read in three places: the record of frames, callbacks that see
 * a frame on its way out and may change it, and the statistics that the object writes into its
 * property tree. Some tests link a second object behind the first to see what is handed on. The
 * statistics add up from frame to frame, so the order of the frames and their breaks matters.
 */
#include <gtest/gtest.h>
#include <nolvaret/ClientObjects.h>

#include <cmath>
#include <numbers>

#include "formats/AudioProps.h"
#include "foundation/Timecode.h"
#include "tests/output/TestPlayers.h"
#include "video/FrameContent.h"

namespace nolvaret {
namespace {

class Output : public testing::Test {
protected:
    void SetUp() override { file->Open(); }
    HRESULT Put(int number, uint32_t flags = 0) {
        return file->ReceiverPutFrame_I(nullptr, nullptr, StreamFrame(number, flags).Get());
    }
    std::string Stat(const std::string& name) { return file->tree.Get("stat::" + name, std::string_view()); }
    // NAN stands for a missing value and fails every comparison used here, so a statistic that is
    // not written cannot pass as 0.
    double Number(const std::string& name) { return file->tree.Get("stat::" + name, double{NAN}); }

    ComPtr<TestFile> file = MakeObject<TestFile>();
    Record record = file->record;
};

TEST_F(Output, FramesThatNobodyGetsStillTakeTheirTime) {
    file->tree.Set("rate_control", 3);
    file->tree.Set("output.enabled", false);
    ZClock clock;
    for (int i = 0; i < 4; ++i) EXPECT_EQ(Put(i), S_FALSE);
    // The first frame goes at once and the other three wait for their turn. S_FALSE says that
    // nobody got them, but they are recorded and paced like any other.
    EXPECT_GE(clock.GetTime(), 3 * kFrame);
    EXPECT_EQ(record.Frames().size(), 4);
}

TEST_F(Output, FeedsTheObjectThatPlaysIt) {
    ComPtr<TestFile> owner = MakeObject<TestFile>();
    owner->Open();
    // Both calls are needed before a frame reaches the owner. The file still records the frame
    // itself, so one Put shows up in both records.
    file->SetInternalReceiver(1);
    file->PackerReceiverSet_I(owner->Identity(), 0);
    EXPECT_EQ(Put(1), S_OK);
    EXPECT_EQ(owner->record.Frames().size(), 1);
    EXPECT_EQ(record.Frames().size(), 1);
}

// What comes behind it waits as long as a frame says that it lasts.
TEST_F(Output, NoClientMakesAFrameLastForHours) {
    ComPtr<TestFile> owner = MakeObject<TestFile>();
    owner->Open();
    file->SetInternalReceiver(1);
    file->PackerReceiverSet_I(owner->Identity(), 0);
    // own is the length that the frame comes with, set what the callback makes of it, wanted what
    // the owner sees. An hour falls back to the frame's own length and half a second is accepted.
    // Five seconds stay, as the frame had them already.
    struct {
        int64_t own, set, wanted;
    } const cases[] = {
        {kFrame, 3600 * kSecond, kFrame}, {kFrame, kSecond / 2, kSecond / 2}, {5 * kSecond, 5 * kSecond, 5 * kSecond}};
    for (auto& c : cases) {
        auto setLength = [](IZFFrame_I* frame, int64_t length) {
            Z_TIME time{};
            frame->FrameTimeGet(&time);
            time.rtEndTime = time.rtStartTime + length;
            frame->FrameTimeSet(&time);
        };
        // Runs in the file before the frame is passed on, so the owner's callback sees the length
        // after any correction. Both refer to locals of this pass and are replaced in the next.
        file->onFrame = [&](IZFFrame_I* frame) { setLength(frame, c.set); };
        Z_TIME time{};
        owner->onFrame = [&](IZFFrame_I* frame) { frame->FrameTimeGet(&time); };
        const ComPtr<IZFFrame_I> frame = StreamFrame(1);
        setLength(frame.Get(), c.own);
        file->ReceiverPutFrame_I(nullptr, nullptr, frame.Get());
        EXPECT_EQ(time.rtEndTime - time.rtStartTime, c.wanted);
    }
}

TEST_F(Output, CropsAndMirrorsForTheObjectThatPlaysIt) {
    ComPtr<TestFile> owner = MakeObject<TestFile>();
    owner->Open();
    file->SetInternalReceiver(1);
    file->PackerReceiverSet_I(owner->Identity(), 0);
    // 16 columns go on either side: 64 - 2 * 16 = 32. An empty text gives the full width back with
    // the next frame.
    file->tree.Set("object::crop", "16 0");
    Z_AV_PROPS props{};
    owner->onFrame = [&](IZFFrame_I* frame) { frame->FrameAVPropsGet(&props); };
    Put(1);
    EXPECT_EQ(props.vidProps.nWidth, 32);
    file->tree.Set("object::crop", "");
    Put(2);
    EXPECT_EQ(props.vidProps.nWidth, 64);
}

TEST_F(Output, KeepsItsSizeWhateverAPluginGives) {
    struct Slate final : Plugin {
        Slate() : Plugin(Frames) {}
        // Puts a picture of 32x16 without sound in the place of the frame it is given.
        HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown*, IUnknown** newFrame) override {
            Z_AV_PROPS props{};
            props.vidProps = {eZVF_Custom, eZFCC_RGB32, 32,   16,           0,        eZI_Progressive,
                              4,           3,           25.0, eZST_Default, eZ3D_None};
            ComPtr<IZFFrame_I> slate;
            FactoryCreateFrameFromMem(props, nullptr, 0, nullptr, slate.Put());
            // Detach gives the reference to the caller. The comma makes S_OK the result.
            return *newFrame = ComPtr<IUnknown>(slate).Detach(), S_OK;
        }
    };
    Z_AV_PROPS shown{};
    file->onFrame = [&](IZFFrame_I* frame) { frame->FrameAVPropsGet(&shown); };
    file->PluginsAdd(MakeObject<Slate>().Get(), 0);
    Put(0);
    // No format has been set yet, so the plugin's size goes out as it is. Once one is fixed, the
    // same picture must come out at 64x32 in UYVY, and with two channels although it has no sound
    // of its own.
    EXPECT_EQ(shown.vidProps.nWidth, 32) << "no size is fixed";
    Z_VID_PROPS fixed{eZVF_Custom, eZFCC_UYVY, 64, 32, 0, eZI_Progressive, 4, 3, 25.0, eZST_Default, eZ3D_None};
    ASSERT_EQ(file->FormatVideoSet(eZFT_Convert, &fixed), S_OK);
    Put(1);
    EXPECT_EQ(shown.vidProps.nWidth, 64);
    EXPECT_EQ(shown.vidProps.nHeight, 32);
    EXPECT_EQ(shown.vidProps.fccType, eZFCC_UYVY);
    EXPECT_EQ(shown.audProps.nChannels, 2);
}

// Each frame gets a tone of 44.1 kHz, which goes on from frame to frame.
TEST_F(Output, KeepsItsSoundWhateverAPluginGives) {
    constexpr double kTone = 2 * std::numbers::pi * 1000;
    struct Tone final : Plugin {
        // true returns a new frame with the tone, false puts the tone into the frame it was given.
        // Either way the sound must reach the same conversion.
        explicit Tone(bool makesFrames) : Plugin(Frames), makesFrames(makesFrames) {}
        HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown* frame, IUnknown** newFrame) override {
            Z_AV_PROPS props{};
            QueryFor<IZFrame>(frame)->FrameAVPropsGet(&props);
            props.audProps = {1, 44100, 16, 0};
            // 44100 / 25 = 1764 samples of one channel, 2 bytes each. Counting next on from frame
            // to frame keeps the tone free of jumps at the source, so one that is heard comes from
            // the conversion.
            std::vector<int16_t> sound(1764);
            for (int16_t& sample : sound) sample = static_cast<int16_t>(8000 * std::sin(kTone * next++ / 44100));
            if (!makesFrames) return QueryFor<IZFFrame>(frame)->ZFAudioSet(&props.audProps, 2 * 1764, sound.data());
            ComPtr<IZFFrame_I> made;
            FactoryCreateFrameFromMem(props, nullptr, 1764, sound.data(), made.Put());
            return *newFrame = ComPtr<IUnknown>(made).Detach(), S_OK;
        }
        const bool makesFrames;
        int next = 0;
    };
    const Z_AUD_PROPS fixed{2, 48000, 16, 0};
    ASSERT_EQ(file->FormatAudioSet(eZFT_Convert, &fixed), S_OK);
    std::vector<int16_t> heard;
    file->onFrame = [&](IZFFrame_I* frame) {
        FrameContent content;
        content.Read(frame);
        EXPECT_TRUE(AudioPropsMatch(&content.props.audProps, &fixed));
        EXPECT_EQ(content.audioBytes, 1920 * 4);
        const auto* samples = reinterpret_cast<const int16_t*>(content.audio);
        // Takes the first of two channels; 4 bytes hold one sample of both.
        for (int i = 0; i < content.audioBytes / 4; ++i) heard.push_back(samples[2 * i]);
    };
    for (bool makesFrames : {true, false}) {
        heard.clear();
        const auto tone = MakeObject<Tone>(makesFrames);
        file->PluginsAdd(tone.Get(), 0);
        for (int i = 0; i < 50; ++i) Put(i);
        file->PluginsRemove(tone.Get());
        double worst = 0;    // of a steady tone, each sample follows from the two before it
        // For a sine, the neighbours of a sample add up to 2 * cos(step) times that sample.
        // Rounding leaves a few units, while a gap or a jump between frames gives far more than 10
        // at a height of 8000. The first 1920 samples are left out, as the conversion starts
        // there.
        for (size_t i = 1920; i + 1 < heard.size(); ++i)
            worst = std::max(worst, std::abs(heard[i + 1] + heard[i - 1] - 2 * std::cos(kTone / 48000) * heard[i]));
        EXPECT_LT(worst, 10);
        Put(50);
        // The first sample of the last frame. Frame 50 carries the value 51, so nothing of the
        // tone may hang over.
        EXPECT_EQ(heard[heard.size() - 1920], 51) << "the film's own sound is back";
    }
}

TEST_F(Output, TellsOfTheFramesAndPacketsThatTravelWithAFrame) {
    char16_t codec[] = u"mjpeg";
    Z_STREAM_INFO stream{};
    stream.eMediaType = eZFMT_Video;
    stream.bsCodecNameOrTag = codec;
    Z_PACKET_INFO data{};
    data.cbPacketData = 6;
    data.lpPacketData = reinterpret_cast<int64_t>("packet");
    ComPtr<IZFPacket> packet;
    ASSERT_EQ(FactoryAllocPacket(stream, data, packet.Put()), S_OK);
    for (int i = 0; i < 2; ++i) {
        // Both frames carry the same packet of 6 bytes, and it counts with either: 2 packets and
        // 12 bytes. The second picture is described under its own name, in the same words as the
        // main one.
        const ComPtr<IZFFrame_I> frame = StreamFrame(i);
        SideObjSet(frame.Get(), "video.encoded_packet", packet.Get());
        SideObjSet(frame.Get(), "second", StreamFrame(9).Get());
        file->ReceiverPutFrame_I(nullptr, nullptr, frame.Get());
    }
    EXPECT_EQ(Stat("second.video"), Stat("video"));
    EXPECT_EQ(Number("packets.video"), 2);
    EXPECT_EQ(Number("packets.bytes_video"), 12);
    EXPECT_EQ(Stat("packets.tag_video"), "mjpeg");
}

TEST_F(Output, CountsGapsInTimecodesButNotMidnight) {
    // The timecodes must follow each other by one frame. 23:59:59:23 before midnight leaves out
    // frame 24, and a timecode that comes twice is a gap too; 24:00:00:00 is the same as
    // 00:00:00:00.
    struct {
        const char *before, *after;
        double rate;
        int gaps;
    } cases[] = {
        {"12:59:59:24", "13:00:00:00", 25, 0},    {"23:59:59:24", "00:00:00:00", 25, 0},
        {"23:59:59;29", "00:00:00;00", 29.97, 0}, {"23:59:59;29.1", "00:00:00;00", 59.94, 0},
        {"23:59:59:24", "24:00:00:00", 25, 0},    {"23:59:59:23", "00:00:00:00", 25, 1},
        {"23:59:59:24", "00:00:00:01", 25, 1},    {"12:00:00:00", "12:00:00:00", 25, 1},
    };
    Z_TIMECODE timecode{};
    // Stamps the frame on its way out with whatever timecode holds at that moment, so it has to be
    // set before each Put.
    file->onFrame = [&](IZFFrame_I* frame) {
        Z_TIME time{};
        frame->FrameTimeGet(&time);
        time.tcFrame = timecode;
        frame->FrameTimeSet(&time);
    };
    for (auto& c : cases) {
        timecode = ParseTimeText(c.before, c.rate);
        // A break, so that the step from the last case is not counted. The number is read behind
        // it, since it adds up over the cases.
        Put(0, eZFF_Break);
        const double before = Number("tc_breaks");
        timecode = ParseTimeText(c.after, c.rate);
        Put(1);
        EXPECT_EQ(Number("tc_breaks") - before, c.gaps) << c.before << " " << c.after;
    }
}

TEST_F(Output, CountsWhatWentOut) {
    for (int i = 0; i < 10; ++i) Put(i, i == 0 ? eZFF_Break : 0U);
    // The jump from 9 to 100 is announced by a break, so it counts as one and not as a time break.
    // The step from 110 to 112 is not announced and is the single time break. 10 + 10 + 2 frames
    // make 22, the dup included.
    for (int i = 100; i < 110; ++i) Put(i, i == 100 ? eZFF_Break : 0U);
    EXPECT_NEAR(Number("av_sync"), 0, 1);
    Put(110, eZFF_Dup);
    Put(112);
    EXPECT_EQ(Number("video_frames"), 22);
    EXPECT_EQ(Number("audio_samples"), 22 * 1920);
    EXPECT_EQ(Number("breaks"), 2);
    EXPECT_EQ(Number("dups"), 1);
    EXPECT_EQ(Number("time_breaks"), 1);
    EXPECT_EQ(Stat("live"), "false");
    EXPECT_EQ(Stat("video"), "64(128)x32(UYVY)@25.000p (4:3)");
    // Nothing holds the frames back here, so they run through faster than they would play.
    EXPECT_GT(Number("fps_avg"), 25);
    EXPECT_EQ(Number("reset_counter"), 1);

    // Takes effect with the next frame, which is then counted as the first. The frame behind it
    // does not reset again.
    file->tree.Set("stat::reset", true);
    Put(113);
    EXPECT_EQ(Number("video_frames"), 1);
    EXPECT_EQ(Number("breaks"), 0);
    EXPECT_EQ(Number("reset_counter"), 2);
    Put(114);
    EXPECT_EQ(Number("reset_counter"), 2);

    file->tree.Set("object::statistics.extended", "");
    Put(115);
    // Frame 115 would have made it 3: with an empty name nothing is written under "stat" any more.
    // Another name moves the numbers there.
    EXPECT_EQ(Number("video_frames"), 2);
    file->tree.Set("object::statistics.extended", "mine");
    Put(116);
    EXPECT_GT(file->tree.Get("mine::video_frames", 0), 0);
}

TEST_F(Output, CountsNoDelayForAPause) {
    Put(0, eZFF_Break);
    // Three stills at one time, followed by that same frame with sound. If the stills counted as
    // time passed, picture and sound would seem to have drifted apart.
    for (int i = 0; i < 3; ++i) Put(1000, eZFF_Pause);
    for (int i = 1000; i < 1003; ++i) Put(i);    // the picture that stood comes again, with its sound
    EXPECT_NEAR(Number("av_sync"), 0, 1);
    EXPECT_NEAR(Number("vt_sync"), 0, 1000 * 40 / 2);
}

TEST_F(Output, CountsGapsInTheSound) {
    auto put = [this](int number, int silentFrom, int silentTo) {
        ComPtr<IZFFrame_I> frame = StreamFrame(number);
        uint8_t* audio = nullptr;
        frame->FrameAudioGetBytes(nullptr, &audio);
        // 4 bytes are one sample of both channels. The samples of frame n are n + 1 and so not
        // zero, which means that silence is found just where it is put.
        std::fill(audio + silentFrom * 4, audio + silentTo * 4, uint8_t{0});
        file->ReceiverPutFrame_I(nullptr, nullptr, frame.Get());
    };
    struct {
        // breaks is the sum so far. Three silent samples are too few and four are enough. A
        // silence that runs across the ends of frames counts once, which is why the third, fourth
        // and fifth rows from the end all say 2 at most.
        int silentFrom, silentTo, breaks;
    } const cases[] = {
        {0, 0, 0},          // sound
        {100, 103, 0},      // too short
        {100, 104, 1},      // a gap
        {1000, 1920, 2},    // falls silent
        {0, 1920, 2},       // silence goes on
        {0, 10, 2},         // and ends
        {500, 600, 3},
    };
    int number = 0;
    for (auto& c : cases) {
        put(number++, c.silentFrom, c.silentTo);
        EXPECT_EQ(Number("audio_breaks"), c.breaks) << number;
    }
}

TEST_F(Output, LeavesFramesWithoutStampOutOfTheDelay) {
    for (int i = 0; i < 8; ++i) {
        ComPtr<IZFFrame_I> frame = StreamFrame(i);
        // Half of the frames carry no stamp. If those were counted as having no delay, the
        // smallest delay would be 0.
        if (i % 2) SideDataSet(frame.Get(), "crtm", 1'000'000);
        file->ReceiverPutFrame_I(nullptr, nullptr, frame.Get());
    }
    EXPECT_GT(Number("delay_min"), 0);
}

}    // namespace
}    // namespace nolvaret
