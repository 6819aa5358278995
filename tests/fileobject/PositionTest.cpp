/*
 * Loads clips and generated pictures into a file object and checks where it stands, which frames
 * come out and what its range, rate, timecode and grab calls answer. Many tests share one long
 * clip of 25 frames a second, so a position in seconds times 25 is the number of the picture
 * expected there. A test loads a target, starts or plays it, and reads the player's record, which
 * fills while the film runs. Frames and events therefore have to be waited for before they are
 * checked.
 */
#include <gmock/gmock.h>

#include <fstream>
#include <latch>
#include <thread>

#include "tests/fileobject/FileTools.h"

using namespace nolvaret;

namespace {

// Made at the first call and kept, so that later tests of the same run share the file. Its
// pictures are numbered 0 to 749.
const std::string& LongClip() {
    static const std::string path = MakeClip({.name = "long.mp4", .frames = 750});    // 30 s
    return path;
}

std::string TimecodeText(const Z_TIMECODE& timecode) { return FormatTimecode(timecode); }

}    // namespace

TEST(FilePosition, StaysBetweenInAndOut) {
    TestFile player;
    ASSERT_EQ(player.Load(LongClip(), "in=10 out=20"), S_OK);
    ASSERT_EQ(player.object->ObjectStart(nullptr), S_OK);
    // A position outside the range is drawn to its nearer end, and one inside stays. A negative
    // one means the place where play begins, as the last case shows: in reverse it gives the
    // out-point 20, although the in-point is nearer.
    const struct {
        double rate, asked, reached;
    } cases[] = {{1, 5, 10}, {1, 25, 20}, {1, -1, 10}, {1, 15, 15}, {-1, -1, 20}};
    for (const auto& [rate, asked, reached] : cases) {
        player.file->FileRateSet(rate);
        EXPECT_EQ(player.file->FilePosSet(asked, 0), S_OK);
        EXPECT_EQ(player.Position(), reached) << asked << " at rate " << rate;
    }
}

TEST(FilePosition, MovesWhenThePointsExcludeIt) {
    TestFile player;
    ASSERT_EQ(player.Load(LongClip()), S_OK);
    ASSERT_EQ(player.object->ObjectStart(nullptr), S_OK);
    player.file->FilePosSet(12, 0);
    EXPECT_EQ(player.file->FileInOutSet(15, 0), S_OK);
    EXPECT_EQ(player.Position(), 15);
    EXPECT_EQ(player.file->FileInOutSet(0, 5), S_OK);
    // The out-point itself no longer belongs to the range. The position goes 3 ms in front of it,
    // still within the last picture, which lasts from 4.96 to 5 s.
    EXPECT_NEAR(player.Position(), 4.997, 1e-9);
    double in = -1, out = -1, duration = -1;
    EXPECT_EQ(player.file->FileInOutGet(&in, &out, &duration), S_OK);
    EXPECT_EQ(in, 0);
    EXPECT_EQ(out, 5);
    EXPECT_NEAR(duration, 30, 0.05);
}

// With the in-point at 20 an out-point at 10 leaves no range, so it counts as not given and
// reverse play begins at the end of the film. It runs down to the in-point, and 20 * 25 makes 500
// the last picture.
TEST(FilePosition, AnOutPointBeforeTheInPointIsNone) {
    TestFile player;
    ASSERT_EQ(player.Load(LongClip(), "in=20 out=10"), S_OK);
    player.file->FileRateSet(-1);
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForFrames(1);
    player.file->FilePosSet(-1, 0);    // where play begins
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(player.record.Frames().back().number, 500);
}

// It was read before the turn, and comes behind it.
TEST(FilePosition, TheLastPictureOfTheOtherDirectionEndsNothing) {
    // The film runs in reverse both times. The picture put in by hand is marked as the last one,
    // first without and then with the reverse flag, and may end the play just when its direction
    // agrees.
    for (const bool isReverse : {false, true}) {
        TestFile player;
        ASSERT_EQ(player.Load(LongClip()), S_OK);
        player.file->FileRateSet(-1);
        ASSERT_EQ(player.Play(), S_OK);
        player.record.WaitForFrames(1);
        ComPtr<IZFrame> picture;
        ASSERT_EQ(player.file->FileFrameGet(29, 0, picture.Put()), S_OK);
        const auto last = picture.As<IZFFrame_I>();
        Z_TIME time{};
        last->FrameTimeGet(&time);
        time.eFFlags = eZFF_Last;
        if (isReverse) time.eFFlags |= eZFF_Reverse;
        last->FrameTimeSet(&time);
        // The same pointer is named as current source and as sender, so that the frame counts as
        // one of the reader in use.
        IUnknown* const reader = player.owner.Get();
        player.object.As<IZPacker_I>()->PackerCurrentSourceSet_I(0, nullptr, reader, nullptr);
        player.object.As<IZReceiver_I>()->ReceiverPutFrame_I(u"", reader, last.Get());
        EXPECT_EQ(player.Phase() == ePP_Ended, isReverse);
    }
}

TEST(FilePosition, ANegativeInPointIsTheBeginning) {
    // The range is given by options of a first load, by options of a replacing load, by a call and
    // by a document. In the third way the comma drops the result of the load, and that of
    // FileInOutSet is checked.
    const std::function<HRESULT(TestFile&)> ways[] = {
        [](TestFile& player) { return player.Load(LongClip(), "in=-1 out=1"); },
        [](TestFile& player) { return player.Load(LongClip(), "change_type=replace in=-1 out=1"); },
        [](TestFile& player) { return player.Load(LongClip()), player.file->FileInOutSet(-1, 1); },
        [](TestFile& player) {
            const std::string document = "<file path='" + LongClip() + "' in='-1' out='1'/>";
            return player.object.As<IZPersist>()->PersistLoad(nullptr, BStr(document), nullptr);
        }};
    for (const auto& give : ways) {
        TestFile player;
        EXPECT_EQ(give(player), S_OK);
        double in = -1, out = -1;
        player.file->FileInOutGet(&in, &out, nullptr);
        EXPECT_EQ(in, 0);
        EXPECT_EQ(out, 1);
    }
}

// Picture 8 lasts from 0.32 to 0.36 s, and the range of 8 ms lies wholly inside it: 0.339 * 25 is
// 8.475 and 0.347 * 25 is 8.675. No picture begins within the range, yet it must not come out
// empty.
TEST(FilePosition, ARangeWithinOneFrameShowsIt) {
    for (double rate : {1, -1}) {
        TestFile player;
        ASSERT_EQ(player.Load(LongClip(), "in=0.339 out=0.347 loop=true"), S_OK);
        player.file->FileRateSet(rate);
        ASSERT_EQ(player.Play(), S_OK);
        player.record.WaitForFrames(3);
        for (const Record::Entry& frame : player.record.Frames()) EXPECT_EQ(frame.number, 8) << rate;
    }
}

TEST(FilePosition, AFilmCutWithinAPictureShowsThatOnce) {
    for (const double rate : {1, -1}) {
        std::vector<int> shown;
        // The cut at 0.41 s falls into picture 10, which lasts from 0.40 to 0.44 s.
        for (const char* part : {"in=0.2 out=0.41", "in=0.41 out=0.6"}) {
            TestFile player;
            ASSERT_EQ(player.Load(LongClip(), part), S_OK);
            player.file->FileRateSet(rate);
            ASSERT_EQ(player.Play(), S_OK);
            player.record.WaitForEvent("EOF stop");
            for (const Record::Entry& frame : player.record.Frames()) shown.push_back(frame.number);
        }
        // Reverse play gives the numbers downwards. Sorting keeps duplicates, so a picture 10
        // shown by both parts would still be noticed. Picture 15 begins at the out-point 0.6 and
        // is left out.
        std::ranges::sort(shown);
        EXPECT_THAT(shown, testing::ElementsAre(5, 6, 7, 8, 9, 10, 11, 12, 13, 14)) << rate;
    }
}

TEST(FilePosition, WaitsForAReaderThatIsntOpen) {
    TestFile player;
    ASSERT_EQ(player.Load(LongClip()), S_OK);
    // S_FALSE says that the position is kept for later. Play then begins with it, at picture 4 *
    // 25 = 100.
    EXPECT_EQ(player.file->FilePosSet(4, 0), S_FALSE);
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForFrames(1);
    EXPECT_EQ(player.record.Frames()[0].number, 100);
}

TEST(FilePosition, SeeksWhilePlaying) {
    TestFile player;
    ASSERT_EQ(player.Load(LongClip()), S_OK);
    // The lambda is mutable because it keeps done itself, which lets the seek happen once. The
    // seek is made while picture 20 is being delivered, so that picture still counts.
    player.owner->onFrame = [&, done = false](const Record::Entry& frame) mutable {
        if (frame.number == 20 && !std::exchange(done, true)) player.file->FilePosSet(28, 0);
        return S_OK;
    };
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    const auto frames = player.record.Frames();
    // Pictures 0 to 20 are 21, and those from 28 s on, 700 to 749, are 50. The exact count would
    // show a picture read ahead before the seek and delivered after it.
    ASSERT_EQ(frames.size(), 21u + 50);
    EXPECT_EQ(frames[21].number, 700);
    EXPECT_TRUE(frames[21].flags & eZFF_Break);
}

TEST(FilePosition, CountsInTimecodes) {
    TestFile player;
    ASSERT_EQ(player.Load(LongClip(), "start_timecode=10:00:00:00"), S_OK);
    ASSERT_EQ(player.object->ObjectStart(nullptr), S_OK);
    player.file->FilePosSet(4, 0);
    Z_TIMECODE timecode{};
    ASSERT_EQ(player.file->FilePosGetTC(&timecode), S_OK);
    EXPECT_EQ(TimecodeText(timecode), "10:00:04:00");

    // 8 s and 5 frames make picture 8 * 25 + 5 = 205, and 205 / 25 is the position 8.2 expected
    // below.
    timecode = ParseTimeText("10:00:08:05", 25);
    ComPtr<IZFrame> frame;
    player.Set("object::watch_dog.frameget_maxtime", "60000");
    ASSERT_EQ(player.file->FileFrameGetByTC(&timecode, frame.Put()), S_OK);
    EXPECT_EQ(NumberOf(frame.Get()), 205);
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    EXPECT_EQ(TimecodeText(time.tcFrame), "10:00:08:05");
    EXPECT_EQ(player.file->FilePosSetTC(&timecode), S_OK);
    EXPECT_DOUBLE_EQ(player.Position(), 8.2);

    // The out-point lies 6 s and 10 frames after the start timecode, which is 6 + 10 / 25 = 6.4 s.
    const Z_TIMECODE in = ParseTimeText("10:00:05:00", 25), out = ParseTimeText("10:00:06:10", 25);
    player.file->FileInOutSetTC(&in, &out);
    double inSeconds = 0, outSeconds = 0;
    player.file->FileInOutGet(&inSeconds, &outSeconds, nullptr);
    EXPECT_EQ(inSeconds, 5);
    EXPECT_EQ(outSeconds, 6.4);

    BStr saved;
    player.object.As<IZPersist>()->PersistSaveToString(nullptr, saved.Put(), nullptr);
    EXPECT_THAT(saved.Utf8(), testing::HasSubstr("tc_in='10:00:05:00'"));
}

TEST(FilePosition, StartsAtTheFilmsTimecodeUnlessAClientGivesOne) {
    TestFile player;
    player.Load(MakeClip({.name = "timecode.mov", .more = "-timecode 10:00:00:00"}));
    ASSERT_EQ(player.object->ObjectStart(nullptr), S_OK);
    for (auto [given, want] : {std::pair("01:00:00:00", "01:00:00:00"), std::pair("", "10:00:00:00")}) {
        player.Set("file::start_timecode", given);
        // The position is still at the beginning, so its timecode is the start timecode in force.
        Z_TIMECODE timecode{};
        player.file->FilePosGetTC(&timecode);
        EXPECT_EQ(TimecodeText(timecode), want);
        EXPECT_EQ(player.Get("file::start_timecode"), want);
    }
}

TEST(FilePosition, TheLengthOfAFileThatIsBeingRecordedFollowsIt) {
    const std::string film = ReadWholeFile(MakeClip({.name = "clip.ts"}));
    size_t written = film.size() / 2;
    const std::string path = MakeFile("growing.ts", film.substr(0, written));
    // Opened to append, since a plain output stream would empty the half that is already there.
    std::ofstream file(path, std::ios::binary | std::ios::app);
    const auto pause = [] { std::this_thread::sleep_for(std::chrono::milliseconds(10)); };
    TestFile player;
    player.Load(path, "read_file.max_wait=60000");
    {
        // Appends a byte about every 10 ms and flushes it, so that the file grows on disk while it
        // is being opened. The thread is stopped and joined at the end of this block; after that
        // the main thread can use file and written without a lock.
        const std::jthread recorder([&](std::stop_token stop) {
            for (; !stop.stop_requested(); pause()) file << film[written++] << std::flush;
        });
        while (player.Get("file::info::play_while_rec") != "true") {    // again when the recorder was held up
            player.object->ObjectClose();
            ASSERT_EQ(player.object->ObjectStart(nullptr), S_OK);
        }
    }
    EXPECT_LT(std::stod(player.Get("file::duration")), 3);
    file << film.substr(written) << std::flush;
    player.Play();
    // The wait ends when one call both returns S_FALSE and reports at least 3.9 s; either alone
    // isn't enough.
    double duration = 0;
    while (player.file->FileInOutGet(nullptr, nullptr, &duration) != S_FALSE || duration < 3.9) pause();
    EXPECT_NEAR(std::stod(player.Get("file::duration")), 4, 0.1);
}

TEST(FileRate, PausesAndTurns) {
    TestFile player;
    ASSERT_EQ(player.Load(LongClip(), "in=1"), S_OK);
    // Holds picture 200 in its callback until the direction has changed. Counted from the
    // in-point, picture 25, it is the 176th, so the wait for 60 frames is met before.
    std::latch hasTurned{1};    // or the film might be over first
    player.owner->onFrame = [&](const Record::Entry& frame) {
        if (frame.number == 200) hasTurned.wait();
        return S_OK;
    };
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForFrames(60);
    double rate = 0;
    // A rate this close to the present one isn't taken over: the rate read below is still exactly
    // 1. A rate of 0 pauses without replacing it either.
    EXPECT_EQ(player.file->FileRateSet(1.0005), S_FALSE);
    EXPECT_EQ(player.file->FileRateSet(1e300), E_INVALIDARG);
    EXPECT_EQ(player.file->FileRateSet(0), S_OK);
    player.file->FileRateGet(&rate);
    EXPECT_EQ(rate, 1);
    EXPECT_EQ(player.State(), eZS_Paused);
    EXPECT_EQ(player.file->FileRateSet(1), S_OK);
    EXPECT_EQ(player.State(), eZS_Running);

    EXPECT_EQ(player.file->FileRateSet(-1), S_OK);
    hasTurned.count_down();
    player.record.WaitForEvent("EOF stop");
    const auto frames = player.record.Frames();
    // In reverse the in-point at 1 s is where the film ends, at picture 25.
    EXPECT_EQ(frames.back().number, 25);
    EXPECT_TRUE(frames.back().flags & eZFF_Last);
    EXPECT_EQ(player.Get("object::playback_rate"), "-1.0");
}

TEST(FileGrab, GivesPicturesBesideThePlaying) {
    TestFile player;
    player.Set("object::watch_dog.frameget_maxtime", "60000");
    ASSERT_EQ(player.Load(LongClip()), S_OK);
    for (double position : {4.0, 12.0}) {
        ComPtr<IZFrame> frame;
        ASSERT_EQ(player.file->FileFrameGet(position, 1, frame.Put()), S_OK);
        EXPECT_EQ(NumberOf(frame.Get()), position * 25);
    }
    EXPECT_EQ(player.State(), eZS_Closed);

    ComPtr<IZFrame> frame;
    // Loading succeeds without the file, and the grab reports the failure. A second grab gives the
    // same code, and the next target doesn't inherit it.
    ASSERT_EQ(player.Load("/nowhere/clip.mp4"), S_OK);
    const HRESULT hr = player.file->FileFrameGet(0, 0, frame.Put());
    EXPECT_LT(hr, 0);
    EXPECT_EQ(player.file->FileFrameGet(0, 0, frame.Put()), hr);
    ASSERT_EQ(player.Load("blue"), S_OK);
    EXPECT_EQ(player.file->FileFrameGet(0, 0, frame.Put()), S_OK);
}

TEST(FileGrab, OfBarsLeavesThePlayingAlone) {
    TestFile player;
    ASSERT_EQ(player.Load("colorbars-pal", "out=1"), S_OK);
    ComPtr<IZFrame> grabbed;
    player.owner->onFrame = [&](const Record::Entry& frame) {
        return frame.start == 0.2 ? player.file->FileFrameGet(12.5, 0, grabbed.Put()) : S_OK;
    };
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(player.record.Frames().size(), 25);
    ASSERT_TRUE(grabbed);
    Z_TIME time{};
    Z_AV_PROPS props{};
    grabbed->FrameTimeGet(&time);
    grabbed->FrameAVPropsGet(&props);
    // Times count in units of 100 ns: 12.5 s is 125'000'000, and a picture of 40 ms adds 400'000.
    // The grab isn't bound by the out-point at 1 s.
    EXPECT_EQ(std::tuple(time.rtStartTime, time.rtEndTime, time.eFFlags, props.vidProps.fccType),
              std::tuple(125'000'000, 125'400'000, eZFF_Break, eZFCC_ARGB32));
}

TEST(FileGrab, TakesPicturesThatOnlyTheDecoderKnows) {
    TestFile player;
    player.Set("object::watch_dog.frameget_maxtime", "60000");
    // The name says TIFF, but the content is a binary PGM of 4 by 2 grey pixels, one byte each.
    // The width must come from decoding it.
    ASSERT_EQ(player.Load(MakeFile("grey.tif", "P5\n4 2\n255\n" + std::string(8, 'x'))), S_OK);
    ComPtr<IZFrame> frame;
    ASSERT_EQ(player.file->FileFrameGet(0, 0, frame.Put()), S_OK);
    Z_AV_PROPS props{};
    frame->FrameAVPropsGet(&props);
    EXPECT_EQ(props.vidProps.nWidth, 4);
}
