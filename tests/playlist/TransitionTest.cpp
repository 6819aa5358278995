// Transitions as a client sees and hears them. The films are plain grey, with one constant sample value.
#include <atomic>
#include <cmath>
#include <latch>
#include <numbers>
#include <thread>

#include "tests/decoder/StreamServer.h"
#include "tests/playlist/ScheduleTools.h"

namespace nolvaret {
namespace {

using testing::ElementsAre;

// Makes a 4:3 film of uniform luma whose mono sound repeats one sample value. FFV1 and 16-bit PCM
// are lossless, so the tests can compare pictures and samples with exact numbers. The sample is
// divided by 32768 because the aeval filter works on values from -1 to 1; a sample of 8000 comes
// back from the 16-bit track as 8000.
std::string Grey(int luma, int sample, int frames, int rate = 25, int width = 64, int sampleRate = 48000) {
    return MakeClip({.name = "grey.mkv",
                     .frames = frames,
                     .rate = rate,
                     .width = width,
                     .height = width * 3 / 4,
                     .video = "-vf lutyuv=y=" + std::to_string(luma) + " -c:v ffv1",
                     .sampleRate = sampleRate,
                     .channels = 1,
                     .sound = "-af aeval=" + std::to_string(sample) + "/32768 -c:a pcm_s16le"});
}

// What a test needs of a shown frame, copied out by Keep so that it outlives the frame itself.
struct Shown {
    // The first pixel of the top row, and the pixel halfway along that row. A wipe that opens from
    // the middle reaches the second one long before the first.
    int edge, middle;    // luma
    // Samples of the channels interleaved, so a frame of 1/25 second at 48000 Hz has 1920 of them
    // for mono and 3840 for stereo.
    std::vector<int16_t> sound;
    int below;    // luma of the second row
};

// A list without background that plays once, and keeps what it shows.
struct MixingList : TestList {
    MixingList() {
        // Without a loop, a rewind at the end or a background, the last kept frame belongs to the
        // last item, and tests may count frames from the end. Tests that need a loop or a
        // background set it again.
        Set("loop", "false");
        Set("object::playlist.eol_rewind", "false");
        Set("object::background", "");
        Watch([this](IZFrame* frame) { Keep(frame); });
        // The number of frames kept so far is the index of the next one, so an entry points at the
        // first frame behind its switch. The same lock as in Keep makes the count and the frames
        // agree.
        listener->onEvent = [this](const std::string& event) {
            std::lock_guard hold(lock);
            if (event == "switch to") entries.push_back(shown.size());
        };
    }
    // The callbacks capture this object and use members that are destroyed before the base class
    // is, so the list has to be closed while they still exist.
    ~MixingList() { Close(); }

    // The format that the list converts its films to. Tests name just the fields that matter to
    // them, and an empty initializer gives 64x48 progressive pictures at 25 a second.
    struct Output {
        double rate = 25;
        int32_t sampleRate = 0;    // 0: as the films have it
        eZInterlace interlace = eZI_Progressive;
        bool isWide = false;
        int32_t width = 64;
    };
    // Fixes the output's picture format, and its sound format if a sample rate is given. Call it
    // before the start. A test that leaves it out lets the films decide the format.
    void SetOutput(const Output& output) {
        // The height follows from the width and the shape: a width of 64 gives 48 rows at 4:3 and
        // 36 at 16:9, and 1280 gives 720 when wide. UYVY has two bytes per pixel with the luma in
        // the odd ones, which Keep relies on.
        const Z_VID_PROPS video{.eVideoFormat = eZVF_Custom,
                                .fccType = eZFCC_UYVY,
                                .nWidth = output.width,
                                .nHeight = output.width * (output.isWide ? 9 : 12) / 16,
                                .nRowBytes = 0,
                                .eInterlace = output.interlace,
                                .nAspectX = int16_t(output.isWide ? 16 : 4),
                                .nAspectY = int16_t(output.isWide ? 9 : 3),
                                .dblRate = output.rate,
                                .eScaleType = eZST_Default,
                                .e3DFormat = eZ3D_None};
        // One channel with 16 bits, as Keep reads the samples as int16_t and most tests compare
        // them as mono.
        const Z_AUD_PROPS audio{1, output.sampleRate, 16, 0};
        playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &video);
        if (output.sampleRate > 0) playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &audio);
    }

    // Runs for the frames that the list hands out, reduces each to a Shown, then lets the test
    // react to it from inside that frame. What a test does in onShown therefore happens at a known
    // picture and not at some moment in time.
    void Keep(IZFrame* frame) {
        Z_AV_PROPS format{};
        int32_t bytes = 0;
        uint8_t *video = nullptr, *audio = nullptr;
        // The pointers belong to the frame, so whatever the tests look at later is copied below
        // while the frame is here.
        frame->FrameAVPropsGet(&format);
        frame->FrameVideoGetBytes(nullptr, &video);
        frame->FrameAudioGetBytes(&bytes, &audio);
        const auto* samples = reinterpret_cast<const int16_t*>(audio);
        // Carried out of the locked block, because the frame's index is needed after the lock is
        // released.
        size_t number;
        {
            std::lock_guard hold(lock);
            const Z_VID_PROPS& picture = format.vidProps;
            // Pixel x of a row has its luma in byte 2 * x + 1. Byte 1 is thus the first pixel, and
            // byte nWidth + 1 the one at half the width: for 64 pixels, byte 65 is pixel 32. A row
            // length of 0 stands for packed rows of two bytes per pixel.
            shown.push_back({video[1],
                             video[picture.nWidth + 1],
                             {samples, samples + bytes / 2},
                             video[(picture.nRowBytes ? picture.nRowBytes : 2 * picture.nWidth) + 1]});
            number = shown.size() - 1;
        }
        // Called without the lock, since the tests' handlers call From and Switches, which take it
        // themselves; std::mutex can't be locked twice by one thread.
        if (isUnderWay && onShown) onShown(number);
        // Behind onShown, so that a handler which sets startsNext gets its start within the same
        // frame. The exchange clears the flag, and one request makes one start.
        if (startsNext.exchange(false)) Start();
    }

    // Sets options below one node of an item: the node "transition_in" with the key "time" becomes
    // "transition_in::time".
    static void Describe(const ComPtr<IZItem>& item, const std::string& node,
                         std::initializer_list<std::pair<std::string, std::string>> keys) {
        for (auto& [key, value] : keys) item.As<IZProps>()->PropsSet(BStr(node + "::" + key), BStr(value));
    }
    // Adds an item that is faded into for 0.8 seconds, which is 20 frames at 25 a second. Between
    // lumas of 200 and 100 that makes a step of 5 per frame, and for a sound of 8000 a step of
    // 400. Most expected numbers below follow from this.
    ComPtr<IZItem> AddFading(const std::string& path, const std::string& params = {},
                             const std::string& type = "fade") {
        ComPtr<IZItem> item = Add(path, params);
        Describe(item, "transition_in", {{"type", type}, {"time", "0.8"}});
        return item;
    }
    // Keeps the item in the member of that name, so that a test can still reach the background
    // while it is on air. A second call replaces it.
    void SetBackground(const std::string& path) {
        playlist->PlaylistBackgroundSet(nullptr, BStr(path), u"", background.Put());
    }

    // Inside one of its frames: else a frame of it that is on its way would come after the switch.
    void StartFromBackground(std::string_view lastEvent = "EOL") {
        // Set before the object starts, as the frames of the background count for onShown here.
        isUnderWay = true;
        // Brings the background on air without starting the list. The start itself is left to
        // Keep, in the next frame it gets.
        object->ObjectStart();
        startsNext = true;
        // Waits for the event that ends the test's run, such as the end of the list or a stop at a
        // position.
        record.WaitForEvent(lastEvent);
    }
    // Hides the base class's method in order to set the flag first: the first frame may be handled
    // before the call returns.
    HRESULT Start() {
        isUnderWay = true;
        return TestList::Start();
    }
    // A failed ASSERT leaves just this method and not the test that called it, but it spares the
    // wait for an end that would not come.
    void PlayToEnd() {
        ASSERT_EQ(Start(), S_OK);
        record.WaitForEvent("EOL");
    }
    // Also the index that the next switch will get. From(n) is valid for n from 0 up to this count
    // less one.
    size_t Switches() {
        std::lock_guard hold(lock);
        return entries.size();
    }
    // From the n-th switch on, counted from 0; from the last one, counted from -1.
    std::vector<Shown> From(int n) {
        // Copies the frames under the lock, so a result doesn't grow while the list plays on; two
        // calls in a row may differ. It runs to the newest frame and not to the next switch.
        std::lock_guard hold(lock);
        // With three switches, -1 becomes index 2, the last one. An index beyond the switches so
        // far makes at() throw, so a handler has to check Switches() before it asks for a later
        // one.
        return {shown.begin() + static_cast<ptrdiff_t>(entries.at(n < 0 ? entries.size() + n : n)), shown.end()};
    }
    // In the frames 0, 5, 10, 15 and 20 after that switch, as soon as they have been shown.
    std::vector<int> Lumas(int n) {
        while (From(n).size() <= 20) record.WaitForFrames(record.Frames().size() + 1);
        // One copy for the five values, taken once there are more than 20 frames, so index 20
        // exists. With a negative n the switch must be the final one meant, since a further switch
        // in between would shift the count.
        const std::vector<Shown> frames = From(n);
        // Spaced by a quarter of a 20-frame fade: the shares of the new side are 0, 1/4, 1/2, 3/4
        // and 1.
        return {frames[0].edge, frames[5].edge, frames[10].edge, frames[15].edge, frames[20].edge};
    }

    // Gets the frame's index in shown. It runs in the thread that delivers the frame and holds
    // that frame up until it returns.
    std::function<void(size_t)> onShown;    // set before the start
    ComPtr<IZItem> background;
    std::atomic<bool> isUnderWay{false};    // a background shows frames before a test has set onShown
    // A request for Keep to start the list from within the next frame it handles, or within the
    // current one if onShown sets it.
    std::atomic<bool> startsNext{false};
    // Guards shown and entries, which the list's callbacks fill while the test's thread reads
    // them.
    std::mutex lock;
    // Grows over the whole life of the list, across stops and new starts, so that indices in it
    // stay valid.
    std::vector<Shown> shown;
    std::vector<size_t> entries;    // the first frame after each switch
};

// The largest jump between neighbouring samples, also across the border of two frames: a click. A
// fade of 8000 to silence in 0.8 seconds at 48000 Hz moves by about 0.2 per sample, so even a
// limit of 8 is generous. It is meant for mono, as interleaved channels would be compared with
// each other.
int LargestStep(const std::vector<Shown>& frames) {
    // Needs a first frame with sound; at() throws otherwise.
    int largest = 0, last = frames.at(0).sound.at(0);
    for (const Shown& frame : frames)
        for (int sample : frame.sound) largest = std::max(largest, std::abs(sample - std::exchange(last, sample)));
    return largest;
}

// What Lumas returns for a 20-frame fade from 200 to 100, for one from 100 to 200, and for a cut
// to 100, where the new picture is there from the first frame on.
const std::vector<int> kDown{200, 175, 150, 125, 100}, kUp{100, 125, 150, 175, 200}, kCut(5, 100);

TEST(Transition, TheOldItemPlaysOnPastItsOutPoint) {
    // Where the end lies that the transition has to play past: the item's own out point, that of
    // the last film in a nested list, or that of the nested list while its film would go on and
    // loop.
    enum Where { InTheList, LastOfANestedList, LoopingWhereANestedListEnds };
    for (const Where where : {InTheList, LastOfANestedList, LoopingWhereANestedListEnds}) {
        SCOPED_TRACE(where);
        MixingList list;
        ComPtr<IZItem> first = list.Add(Grey(200, 8000, 50), where == InTheList ? "out=0.4" : "playlist");
        // In the looping case the film's own end at 0.6 lies behind the nested list's end at 0.4,
        // so the outer one is reached first.
        const double end = where == LoopingWhereANestedListEnds ? 0.6 : 0.4;
        if (where != InTheList) {
            // With the "playlist" parameter the item is a nested list around the film. From here
            // on, first means the film inside, whose out point is checked at the end.
            const ComPtr<IZItem> nested = first;
            nested.As<IZPlaylist>()->PlaylistGetByIndex(0, nullptr, nullptr, first.Put());
            first->FileInOutSet(0, end);
            if (where == LoopingWhereANestedListEnds) first.As<IZProps>()->PropsSet(u"loop", u"true");
            nested.As<IZFile>()->FileInOutSet(0, 0.4);
        }
        list.AddFading(Grey(100, 0, 30));
        list.PlayToEnd();
        // The old item counts 10 frames up to 0.4 seconds although its film is heard longer, and
        // the new one its 30.
        EXPECT_THAT(list.Story(), testing::IsSupersetOf({"10", "30"}));
        EXPECT_EQ(list.Lumas(-1), kDown);
        const std::vector<Shown> frames = list.From(-1);
        // Frame 10 starts halfway through the 20 frames, at 8000 / 2, and ends one step later at
        // 8000 * 9 / 20 = 3600. Both ends are checked, as a gain that is constant within a frame
        // would pass at one of them.
        EXPECT_NEAR(frames[10].sound.front(), 4000, 8);
        EXPECT_NEAR(frames[10].sound.back(), 3600, 8);
        EXPECT_NEAR(frames[19].sound.back(), 0, 8);
        // From the old item on, so that the border between it and the fade counts too.
        EXPECT_LE(LargestStep(list.From(-2)), 8);

        double out = 0, duration = 0;    // the item has a new object, and is what it was
        first->FileInOutGet(nullptr, &out, &duration);
        EXPECT_EQ(out, end);
        EXPECT_NEAR(duration, 2, 0.01);
    }
}

TEST(Transition, IntoAnItemWhoseTimeTheListHasWaitedFor) {
    TestClock clock;
    MixingList list;
    // Makes the list pause at the end of the old item until the next one's start time.
    list.Set("object::schedule_waitstart", "pause-out");
    list.Add(Grey(200, 8000, 50), "out=0.4");
    const Z_DATETIME time{0, 0, 0, 13, 0, 0, 0};
    ASSERT_EQ(list.AddFading(Grey(100, 0, 30))->ItemStartTimeSet(&time, eZST_Specified), S_OK);
    ASSERT_EQ(list.Start(), S_OK);
    while (list.State() != eZS_Paused) std::this_thread::yield();
    // Moved past the start time once the list has paused, so the fade has to begin out of a
    // standing old item.
    TestClock::Set(Today("13:00:01"));
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.Lumas(-1), kDown);
}

// The old film has 10 frames up to its out point and then 0 or 10 more, fewer than the 20 that the
// fade needs. Its last picture has to fill in for the rest, which the unchanged lumas show.
TEST(Transition, TheLastPictureOfTheMediaStandsStill) {
    for (int framesLeft : {0, 10}) {
        MixingList list;
        list.Add(Grey(200, 8000, 10 + framesLeft), "out=0.4");
        list.AddFading(Grey(100, 0, 30));
        list.PlayToEnd();
        EXPECT_EQ(list.Lumas(-1), kDown) << framesLeft;
        const std::vector<Shown> frames = list.From(-1);
        EXPECT_EQ(frames[0].sound[0], 8000);
        // The sound may not break off where the media ends: 8000 going to silence within 240
        // samples is a step of about 33, below the limit.
        EXPECT_LE(LargestStep(frames), 40) << "its sound fades out";
        const std::vector<int16_t>& sound = frames[framesLeft].sound;
        // A frame has 1920 samples. In the one where the film has run out, the first 240, or 5
        // milliseconds, belong to the short fade, and the other 1680 are silent.
        EXPECT_EQ(std::vector(sound.begin() + 240, sound.end()), std::vector<int16_t>(1680, 0));
    }
}

// The sound of the new film starts 0.4 seconds, or 10 frames, into the transition and then takes
// its own 0.8 seconds. It is complete at frame 30, while the pictures are done at frame 20.
TEST(Transition, AFadeInMayBeLateAndOutlastTheRest) {
    MixingList list;
    const ComPtr<IZItem> muted = list.Add(Grey(200, 3000, 50), "out=0.2");
    // With the old film muted, what is heard is the new one's ramp alone.
    muted.As<IZProps>()->PropsSet(u"", u"audio=0");
    list.Describe(list.AddFading(Grey(100, 8000, 35)), "transition_in", {{"audio_delay_to", "0.4"}});
    list.PlayToEnd();
    const std::vector<Shown> frames = list.From(-1);
    // Frame 9 is the last one before the delayed sound sets in. Frame 20 then lies at half of the
    // ramp from 10 to 30, hence 4000.
    EXPECT_EQ(frames[9].sound, std::vector<int16_t>(1920, 0));
    EXPECT_NEAR(frames[20].sound.front(), 4000, 8);
    EXPECT_EQ(frames[30].sound, std::vector<int16_t>(1920, 8000));
    EXPECT_LE(LargestStep(frames), 8);
}

TEST(Transition, EachTypeHasItsPicturesAndTheSoundAlwaysFades) {
    // A still with luma 16 and no sound, so that it can be compared with the named colour black.
    const std::string black = MakeClip(
        {.name = "black.png", .frames = 1, .video = "-vf lutyuv=y=16:u=128:v=128 -c:v png", .soundSeconds = 0});
    // Through black the old side is gone by half time: 200, (200 + 16) / 2 = 108, 16, then (16 +
    // 100) / 2 = 58 and 100. The barn type opens from the middle, where the new film is seen by
    // frame 10 while the edge still shows the old one. An unknown type is a cut of the pictures.
    const struct {
        std::string type;
        std::vector<int> edge;
        int middle;    // in frame 10
    } cases[] = {
        {"fade('black')", {200, 108, 16, 58, 100}, 16},
        {"fade('" + black + "')", {200, 108, 16, 58, 100}, 16},
        {"fade(overlap=1)", kDown, 150},
        {"barn", {200, 200, 200, 200, 100}, 100},
        {"no such wipe", kCut, 100},
    };
    for (const auto& c : cases) {
        MixingList list;
        list.Add(Grey(200, 8000, 50), "out=0.2");
        list.AddFading(Grey(100, 0, 30), "", c.type);
        list.PlayToEnd();
        EXPECT_EQ(list.Lumas(-1), c.edge) << c.type;
        EXPECT_EQ(list.From(-1)[10].middle, c.middle) << c.type;
        // The sound is halfway at frame 10 in these cases, whatever the pictures do, even behind a
        // cut.
        EXPECT_NEAR(list.From(-1)[10].sound.front(), 4000, 8) << c.type;
    }
}

// The old film has just enough left: played too fast it would fall silent early, too slowly its sound would have gaps.
TEST(Transition, KeepsFilmsOfDifferentFormatsInStep) {
    // Different rates on both sides and in the output, which has 25 frames a second.
    const struct {
        int oldRate, newRate;
        const char* pacing;
    } cases[] = {{50, 25, "0"}, {25, 50, "0"}, {30, 50, "1"}, {30, 30, "0"}, {25, 25, "1"}};
    for (const auto& c : cases) {
        MixingList list;
        list.Set("active_frc", c.pacing);
        list.SetOutput({.sampleRate = 48000});
        // 1.3 seconds of film: 0.4 up to the out point, 0.8 for the fade and a small rest. For 50
        // pictures a second that is 65 frames. The widths of 128 and 96 differ from the output's
        // 64, so both sides have to be scaled too.
        list.Add(Grey(200, 8000, c.oldRate * 13 / 10, c.oldRate, 128), "out=0.4");
        // 1.2 seconds, for instance 60 pictures at 50 a second, which the list shows in 30 frames.
        list.AddFading(Grey(100, 4000, c.newRate * 12 / 10, c.newRate, 96));
        list.PlayToEnd();
        EXPECT_EQ(list.Lumas(-1), kDown) << c.oldRate << " to " << c.newRate;
        // 0.4 seconds of the old film and 1.2 of the new one, at 25 frames a second: 10 + 30. A
        // side that ran at the wrong pace would change the total.
        EXPECT_EQ(list.From(-2).size(), 40u) << c.oldRate << " to " << c.newRate;
        std::vector<Shown> frames = list.From(-2);
        frames.erase(frames.begin(), frames.begin() + 2);    // the output's sound may begin a little late
        // From 8000 to 4000 in 0.8 seconds is about 0.1 per sample, so 12 leaves room for a
        // resampler and none for a gap.
        EXPECT_LE(LargestStep(frames), 12) << c.oldRate << " to " << c.newRate;
    }
}

// Two seconds of a film.
std::string Patterned(int rate, const std::string& luma, const std::string& codec) {
    // The luma is an ffmpeg expression of the row Y and the picture number N. It stands in quotes
    // because its commas would otherwise separate filters. MPEG-2 is lossy, hence the tolerances
    // in the tests that use this film. Further codec options are appended as they are and must
    // begin with a space.
    return MakeClip({.name = "fields.mov",
                     .frames = rate * 2,
                     .rate = rate,
                     .width = 64,
                     .height = 48,
                     .video = "-vf \"geq=lum='" + luma + "':cb=128:cr=128\" -c:v mpeg2video -b:v 20M" + codec,
                     .channels = 1,
                     .sound = "-c:a pcm_s16le"});
}

// The old film is bright in its first fields and dark in the others, or in every other picture.
TEST(Transition, LosesNoFieldsBetweenInterlacedAndProgressiveFilms) {
    // The first film is coded with fields: even rows, the top field, have luma 200 and odd rows
    // 100. The second has 50 whole pictures a second, by turns 200 and 100. In an output with 25
    // frames of two fields both give a bright first field and a dark second one.
    const std::string interlaced = Patterned(25, "if(mod(Y,2),100,200)", " -flags +ildct+ilme -top 1"),
                      fast = Patterned(50, "if(mod(N,2),100,200)", "");
    const struct {
        // A reference to one of the two films above, which live as long as the table.
        const std::string& from;
        int rate;    // of the new film
        const char* type;
    } cases[] = {{interlaced, 25, "fade"}, {interlaced, 50, "fade"}, {fast, 25, "fade"}, {interlaced, 25, "barn"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << &c - cases);
        MixingList list;
        list.SetOutput({.interlace = eZI_Field1First});
        list.Add(c.from, "out=0.4");
        list.AddFading(Grey(100, 0, 2 * c.rate, c.rate), "", c.type);
        list.PlayToEnd();
        // Frame 10 is the middle of the fade.
        const Shown half = list.From(-1)[10];
        // The bright row is mixed with 100 to (200 + 100) / 2 = 150. A barn wipe hasn't reached
        // the edge by then, and the row is still 200. If fields were lost or blended, both rows
        // would move towards the same value.
        EXPECT_NEAR(half.edge, c.type == std::string("fade") ? 150 : 200, 4);
        // The dark row is 100 in both films and must stay so. A blend of the two fields would lift
        // it.
        EXPECT_NEAR(half.below, 100, 4);
    }
}

// The output is wider than the old film and cuts off its bright top, whatever comes next.
TEST(Transition, TheOldFilmKeepsItsShape) {
    // The five topmost of 48 rows are bright. Scaled to fill a 64x36 output, the film loses (48 -
    // 36) / 2 = 6 rows at the top, so none of them may be seen.
    const std::string film = Patterned(25, "if(lt(Y,5),200,100)", "");
    // The next film has a scale type of its own or another shape. If that were applied to the old
    // side as well, the bright rows or black bars would show up at its edge.
    const struct {
        std::string next, params;
        const char* type = "fade";
    } cases[] = {{"red", "duration=1"},
                 {film, "scale_type=letter-box"},
                 {film, "scale_type=ignore-ar"},
                 {film, "scale_type=letter-box", "slide"}};
    for (const auto& c : cases) {
        MixingList list;
        list.SetOutput({.isWide = true});
        list.Add(film, "out=0.4");
        list.AddFading(c.next, c.params, c.type);
        list.PlayToEnd();
        // The old film alone, as a measure for the next check.
        EXPECT_NEAR(list.From(-2)[5].edge, 100, 4);
        // In the first frame of the transition just the old film is seen, and it must have the
        // same cut as before.
        EXPECT_NEAR(list.From(-1)[0].edge, 100, 4) << c.next << " " << c.params;
    }
}

// Both films are green, get brighter from one corner to the other, and mean other samples than the output. Each has a
// scale type of its own, which holds where the list has none.
TEST(Transition, TheListCutsAndTurnsBothSidesOfAFadeAsItDoesItsPictures) {
    // The luma rises by 1/2 per column and by 2 per row, so a picture that is shifted, scaled or
    // turned in another way has other lumas at the places that Keep looks at. The aspect is set to
    // the size in pixels, which makes the pixels square.
    const auto makeFilm = [](int width, int height) {
        return MakeClip({.name = "green.mkv",
                         .frames = 50,
                         .width = width,
                         .height = height,
                         .video = "-vf format=yuv444p,geq=lum='60+X/2+2*Y':cb=80:cr=70 -aspect " +
                                  std::to_string(width) + ":" + std::to_string(height) + " -c:v ffv1"});
    };
    const std::string narrow = makeFilm(64, 48), wide = makeFilm(128, 72);
    // Options for the list as a whole. The two cases without a scale type let those of the films
    // count.
    const std::vector<std::pair<const char*, const char*>> cases[] = {
        {{"scale_type", "letter-box"}}, {{"scale_type", "ignore-ar"}},
        {{"crop", "0,12,0,0"}},         {{"crop", "16,0,16,0"}, {"scale_type", "letter-box"}},
        {{"rotate", "left"}},           {{"rotate", "right"}, {"scale_type", "crop"}, {"crop", "0,0,0,8"}}};
    for (const auto& options : cases) {
        for (bool widens : {false, true}) {
            SCOPED_TRACE(testing::Message() << &options - cases << (widens ? ", widens" : ""));
            MixingList list;
            // 1280x720, a much larger picture than either film has.
            list.SetOutput({.isWide = true, .width = 1280});
            // These are set on the list's object and have to hold for the old and the new side of
            // the mix.
            for (auto [option, value] : options) list.Set(std::string("object::") + option, value);
            list.Describe(list.Add(widens ? narrow : wide, "out=0.4"), "file", {{"scale_type", "no-scale"}});
            list.Describe(list.AddFading(widens ? wide : narrow), "file", {{"scale_type", "ignore-ar"}});
            list.PlayToEnd();
            // Both films are still, so one frame of each, well before and well after the fade,
            // tells how the list shows it without a mix.
            const Shown before = list.From(-2)[5], after = list.From(-1).back();
            for (int i = 0; i < 20; ++i) {
                const Shown frame = list.From(-1).at(i);
                // Frame i must be the blend of those two pictures with a share of i / 20 for the
                // new one. Any other crop, turn, scaling or colour conversion inside the mix would
                // show as a jump at its beginning or end.
                EXPECT_NEAR(frame.edge, std::lerp(before.edge, after.edge, i / 20.0), 4) << i;
                EXPECT_NEAR(frame.middle, std::lerp(before.middle, after.middle, i / 20.0), 4) << i;
            }
        }
    }
}

// It has bright and dark rows, and fades into itself.
TEST(Transition, AFilmThatIsEnlargedStaysAsSharpAsItIs) {
    // Rows of 200 and 100 in turn, in a film half as wide and high as the output. Mixed after a
    // softer enlargement than usual, neighbouring rows would come closer to each other.
    const std::string film = Patterned(25, "if(mod(Y,2),100,200)", "");
    for (const char* quality : {"auto", "1"}) {
        MixingList list;
        list.SetOutput({.width = 128});
        list.Set("object::scaling_quality", quality);
        list.Add(film, "out=0.4");
        list.AddFading(film);
        list.PlayToEnd();
        // The difference of the first two rows measures the sharpness.
        const auto contrast = [](const Shown& frame) { return frame.edge - frame.below; };
        const int alone = contrast(list.From(-2)[5]);
        // The 20 frames of the fade and five behind it. As the film is the same on both sides, its
        // contrast must not change at any of them.
        for (int i = 0; i < 25; ++i) EXPECT_NEAR(contrast(list.From(-1).at(i)), alone, 3) << quality << ", " << i;
    }
}

// One film has bright and dark rows, the other one bright fields and dark ones. The output has no fields.
TEST(Transition, KeepsAllRowsAndFieldsInAProgressiveOutput) {
    // The same pattern as that of the other film, but coded as fields. In a progressive output
    // each field becomes a whole picture of one luma, while the other film keeps its two kinds of
    // rows.
    const std::string fields = Patterned(25, "if(mod(Y,2),100,200)", " -flags +ildct+ilme -top 1");
    const struct {
        int output, rate;    // rate: of the film with the rows
        bool isOld;          // it is, and the other one new
    } cases[] = {{25, 25, true}, {25, 25, false}, {50, 25, true}, {50, 25, false}, {50, 50, true}, {50, 50, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.output << ", " << c.rate << (c.isOld ? ", old" : ", new"));
        MixingList list;
        list.SetOutput({.rate = double(c.output)});
        const std::string rows = Patterned(c.rate, "if(mod(Y,2),100,200)", "");
        list.Add(c.isOld ? rows : fields, "out=0.4");
        list.AddFading(c.isOld ? fields : rows);
        list.PlayToEnd();
        const std::vector<Shown> frames = list.From(-1);
        // The frames in 0.8 seconds: 20 or 40.
        const int mixed = c.output * 4 / 5;
        for (int i = 0; i < mixed; ++i) {
            // Percentages of the fade. The film with the rows contributes a contrast of 100 and
            // the one with the fields none, so the contrast expected equals the share of the rows.
            const int ofNew = 100 * i / mixed, ofRows = c.isOld ? 100 - ofNew : ofNew;
            const Shown& frame = frames.at(i);
            EXPECT_NEAR(frame.edge - frame.below, ofRows, 8) << i;
            // At 25 frames a second the first, bright field stands for the picture. At 50 the
            // second one has a frame of its own, so odd frames are dark.
            const int field = c.output == 50 && i % 2 ? 100 : 200;
            // The rows have a mean of 150. Halfway at 25 frames a second that gives (150 * 50 +
            // 200 * 50) / 100 = 175.
            EXPECT_NEAR((frame.edge + frame.below) / 2, (150 * ofRows + field * (100 - ofRows)) / 100, 8) << i;
        }
    }
}

// In the old film every other picture is dark, or each second field.
TEST(Transition, ShowsEveryPictureOfAFilmWithTheRateOfTheOutput) {
    // The old film changes with each output frame, be it by whole pictures or, in the cases with
    // fields, by its two fields at 25 pictures a second.
    const struct {
        int output, rate;    // rate: of the new film; 0: it has only sound
        bool hasFields = false;
    } cases[] = {{50, 25}, {50, 30},       {25, 30},       {25, 24},      {50, 24},
                 {50, 0},  {50, 25, true}, {50, 30, true}, {50, 24, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.output << ", " << c.rate << (c.hasFields ? ", fields" : ""));
        MixingList list;
        list.SetOutput({.rate = double(c.output)});
        list.Add(c.hasFields ? Patterned(25, "if(mod(Y,2),100,200)", " -flags +ildct+ilme -top 1")
                             : Patterned(c.output, "if(mod(N,2),100,200)", ""),
                 "out=0.4");
        list.AddFading(
            c.rate > 0
                ? Grey(100, 500, 2 * c.rate, c.rate)
                : MakeClip(
                      {.name = "radio.wav", .frames = 0, .soundSeconds = 2, .channels = 1, .sound = "-c:a pcm_s16le"}));
        list.PlayToEnd();
        const std::vector<Shown> frames = list.From(-1);
        // The new film or sound lasts two seconds.
        ASSERT_THAT(frames, testing::SizeIs(2 * c.output));
        const int mixed = c.output * 4 / 5;
        for (int i = 0; i < mixed - 1; ++i) {
            // Neighbouring frames of the old film differ by 100, scaled with its remaining share:
            // for 50 frames a second the fade has 40, and at frame 20 the difference is 50. A
            // picture that was repeated or dropped would make it nearly 0. The share falls by at
            // most 5 between two frames, which the tolerance covers.
            EXPECT_NEAR(std::abs(frames[i].edge - frames[i + 1].edge), 100 - 100 * i / mixed, 8) << i;
            // The sound is dealt out evenly, 960 or 1920 samples per frame.
            EXPECT_THAT(frames[i].sound, testing::SizeIs(48000 / c.output)) << i;
        }
    }
}

// Each of its pictures is mixed in two parts. Only its sound can be heard.
TEST(Transition, ABreakLosesNoPartOfTheNewFilm) {
    MixingList list;
    // Twice the rate of the new film, so that one of its pictures fills two frames.
    list.SetOutput({.rate = 50});
    list.Add(Grey(100, 0, 100, 50), "out=0.4");
    const ComPtr<IZItem> film = list.AddFading(Grey(100, 8000, 50));
    // The break comes 0.2 seconds into the film, while that is still fading in. The long wait
    // makes the list stand until the break's film has opened.
    film.As<IZBreaks>()->BreaksAdd(0.2, nullptr, BStr(Grey(200, 0, 5)), u"read_file.max_wait=3600000", nullptr);
    list.PlayToEnd();
    // Old film and break are silent, so positive samples come from the new film. Its two seconds
    // at 48000 Hz must be heard in full and once: 96000. One lost frame would cost 960, and the
    // tolerance of 100 leaves room for the first samples of the fade, which round to zero.
    int64_t heard = 0;
    for (const Shown& frame : list.From(0))
        heard += std::ranges::count_if(frame.sound, [](int16_t it) { return it > 0; });
    EXPECT_NEAR(heard, 2 * 48000, 100);
}

// It gets brighter with each field, and is seen nearly alone.
TEST(Transition, AnInterlacedFilmGoesStraightOnWhateverTheRateOfTheNewOne) {
    // The top field of picture N has luma 40 + 6 * N and the bottom field 3 more, so the luma
    // rises by 3 from field to field.
    const std::string fields = " -flags +ildct+ilme -top 1", film = Patterned(25, "40+6*N+3*mod(Y,2)", fields);
    const struct {
        int rate;    // of the new film
        bool hasFields;
        MixingList::Output output;
    } cases[] = {{30, true, {.interlace = eZI_Field1First}},
                 {30, true, {.rate = 30, .interlace = eZI_Field1First}},
                 {60, false, {.rate = 60}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << &c - cases);
        MixingList list;
        list.SetOutput(c.output);
        list.Add(film, "out=0.4");
        // In a fade of 99 seconds the new film has a share below one percent during the 16 frames
        // looked at, yet its rate takes part in the mix.
        list.Describe(list.Add(Patterned(c.rate, "100", c.hasFields ? fields : "")), "transition_in", {{"time", "99"}});
        list.PlayToEnd();
        const std::vector<Shown> frames = list.From(-1);
        int last = frames.at(0).edge;
        for (int i = 0; i < 16; ++i) {
            // The fields in the order of their time: first the top row, then the one below. A
            // progressive output has one moment per frame, and the same row is taken twice.
            for (const int luma : {frames.at(i).edge, c.hasFields ? frames.at(i).below : frames.at(i).edge}) {
                // A field may be repeated, as 50 a second fill 60, but time may not go back; 1 is
                // for coding noise.
                EXPECT_GE(luma, last - 1) << i;
                // A single step is 3, and a lost field would make 6.
                EXPECT_LE(luma, last + 4) << i;
                last = luma;
            }
        }
    }
}

// It gets brighter with each picture. Of 24 a second one is shown twice, and none is lost.
TEST(Transition, TheNewFilmGoesOnInStepBehindIt) {
    MixingList list;
    list.SetOutput({});
    list.Add(Grey(100, 0, 50), "out=0.4");
    // Luma rises by 3 with each picture, and the fade takes one second, or 25 frames.
    list.Describe(list.Add(Patterned(24, "40+3*N", "")), "transition_in", {{"time", "1"}});
    list.PlayToEnd();
    const std::vector<Shown> frames = list.From(-1);
    // 48 pictures at 24 a second last two seconds, which are 50 frames.
    ASSERT_THAT(frames, testing::SizeIs(50));
    // Behind the fade the new film is alone. A step of 3 is the next picture and 0 a repeated one,
    // while 6 would be a lost one.
    for (size_t i = 25; i < frames.size(); ++i) EXPECT_LE(frames[i].edge - frames[i - 1].edge, 4) << i;
}

// A film's or a list's formats. Pictures per second are rate / divisor, so 30000 / 1001 is about
// 29.97.
struct Rates {
    int rate, divisor, sampleRate;
};
// Except for the last one these differ in the sample rate alone.
constexpr Rates k48{25, 1, 48000}, k44{25, 1, 44100}, k96{25, 1, 96000}, k8{25, 1, 8000}, kNtsc{30000, 1001, 48000};

// Of 40 pictures.
std::string Sounding(const Rates& film, const std::string& sample) {
    // The sound is an expression of the time t or the sample number n, in the range from -1 to 1.
    // At 25 pictures a second the 40 last 1.6 seconds, at 29.97 about 1.33.
    return MakeClip({.name = "tone.mkv",
                     .frames = 40,
                     .rate = film.rate,
                     .rateDivisor = film.divisor,
                     .width = 64,
                     .height = 48,
                     .video = "-c:v ffv1",
                     .sampleRate = film.sampleRate,
                     .channels = 1,
                     .sound = "-af 'aeval=" + sample + "' -c:a pcm_s16le"});
}

// The peak is 0.4 * 32768, or about 13107, so that a tone that has reached 12000 in a test is at
// nearly its full level.
std::string Tone(int hertz) { return "0.4*sin(2*PI*t*" + std::to_string(hertz) + ")"; }

// Neighbouring samples of a sine with the peak A differ by at most 2 * A * sin(pi * hertz /
// sampleRate). With A = 0.4 * 32768, 1000 Hz and 48000 samples a second that is about 1714; a
// larger step is a click.
int LargestStepOf(double hertz, int sampleRate) {    // of that tone
    return int(0.8 * 32768 * std::sin(std::numbers::pi * hertz / sampleRate));
}

// The output has one format, and the films have others: the old one's tone goes on into the fade, and through it.
TEST(Transition, AToneFadesWithoutAClick) {
    const struct {
        Rates from, to, list;
        // By default the out point falls on the end of a frame of a 25-frame list: 0.4 * 25 = 10.
        // An end of 0.52 in a list of 29.97 is 15.6 frames.
        const char* range = "out=0.4";
        int tone = 1000;
        double speed = 1;
    } cases[] = {{k48, k44, k48},
                 {k44, k44, k48},
                 {k44, k48, k48},
                 {k96, k48, k48},
                 {k96, k44, k48},
                 {k48, kNtsc, kNtsc, "out=0.52"},    // and these end between two frames of the list
                 {k44, k48, kNtsc, "out=0.52"},
                 {kNtsc, k48, k48, "out=0.467"},
                 {k8, k48, k48, "out=0.4", 3000},
                 {k48, k8, k48, "out=0.4", 6000},    // higher than the new film's sound can be
                 {k48, k48, k48, "out=0.56", 1000, 1.04},
                 {k48, k44, k48, "out=0.4", 1000, 0.5},
                 {k44, k48, k48, "out=0.44", 1000, 1.5}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << &c - cases);
        MixingList list;
        list.SetOutput({.rate = double(c.list.rate) / c.list.divisor, .sampleRate = c.list.sampleRate});
        list.Add(Sounding(c.from, Tone(c.tone)), c.range);
        list.AddFading(Sounding(c.to, "0"));
        // The list's speed raises the pitch along with it, hence the product in the check below.
        list.file->FileRateSet(c.speed);
        list.PlayToEnd();
        std::vector<Shown> frames = list.From(-2);
        ASSERT_GT(frames.size(), 30u);
        frames.erase(frames.begin(), frames.begin() + 2);
        // The margin of a tenth allows for what the resamplers add.
        EXPECT_LE(LargestStep(frames), 1.1 * LargestStepOf(c.tone * c.speed, c.list.sampleRate));
        // The first frame of the fade still has the tone at nearly its full peak of 13107. Without
        // this check, silence would pass as a sound without clicks.
        EXPECT_GT(std::ranges::max(list.From(-1)[0].sound), 12000);
    }
}

// Behind its first milliseconds, in which it fades in: a faster film's sound changes its sample rate.
TEST(Transition, AToneComesBackWholeFromAMutedPauseAtTwiceTheSpeed) {
    MixingList list;
    list.SetOutput({.sampleRate = 48000});
    // The pause is filled with silence, so its frames can be told from those with the tone.
    list.Set("object::pause.mute_audio", "true");
    list.Add(Sounding(k48, Tone(1000)));
    list.onShown = [&](size_t number) {
        // A pause of 0.2 seconds, begun from within the sixth frame.
        if (number == 5) list.file->FilePlayPause(0.2);
    };
    list.file->FileRateSet(2);
    list.PlayToEnd();
    const std::vector<Shown> frames = list.From(0);
    // One frame of 1/25 second in full, so the zero crossings of the tone don't count as silence.
    const auto isSilent = [](const Shown& frame) { return std::ranges::count(frame.sound, 0) == 1920; };
    // The first silent frame, and the first one behind it that has sound again.
    const auto paused = std::ranges::find_if(frames, isSilent), back = std::find_if_not(paused, frames.end(), isSilent);
    ASSERT_TRUE(back != frames.end());
    ASSERT_EQ(back->sound.size(), 1920u);
    // The first 480 samples, 10 milliseconds, are left to the fade-in. Behind them, the 1000 Hz
    // tone at double speed has a period of 24 samples, so a piece of 96 holds four of them and
    // must reach the full peak.
    for (auto part = back->sound.begin() + 480; part < back->sound.end(); part += 96)
        EXPECT_GT(*std::max_element(part, part + 96), 12000) << part - back->sound.begin();
}

// However the film is left, between two frames of the list. Its level and its phase stay, too.
TEST(Transition, AToneGoesStraightOnIntoTheFade) {
    // The order matters: from kJump on, a client ends the film, and the cases before that end by
    // themselves.
    enum Way { kOutPoint, kNestedList, kBreak, kJump, kStop };
    constexpr Rates k50{50, 1, 48000};
    const struct {
        Way way;
        Rates film, list;
        double out;
    } cases[] = {{kOutPoint, k50, k48, 0.3},   {kOutPoint, kNtsc, k48, 0.3}, {kOutPoint, k48, kNtsc, 0.32},
                 {kNestedList, k50, k48, 0.3}, {kBreak, k50, k48, 0.28},     {kJump, kNtsc, k48, 0},
                 {kStop, kNtsc, k48, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << &c - cases);
        MixingList list;
        list.SetOutput({.rate = double(c.list.rate) / c.list.divisor, .sampleRate = 48000});
        // Without these options a jump and the switch to the background are cuts.
        for (const char* option : {"setpos_transition", "background_transition"}) list.Set(option, "true");
        if (c.way == kStop) list.SetBackground(Grey(16, 0, 250));
        // At 530 Hz a frame of 1/25 second holds 21.2 periods, so a repeated or missing frame
        // breaks the phase. At 1000 Hz it would hold exactly 40 and hide that.
        const std::string tone = Sounding(c.film, Tone(530)), silence = Sounding(k48, "0");
        const ComPtr<IZItem> film = list.Add(tone, c.way == kNestedList ? "playlist" : "");
        ComPtr<IZItem> inner, next;
        if (c.way == kNestedList) {
            film.As<IZProps>()->PropsSet(u"loop", u"false");
            film.As<IZPlaylist>()->PlaylistGetByIndex(0, nullptr, nullptr, inner.Put());
        }
        if (c.way == kBreak)
            film.As<IZBreaks>()->BreaksAdd(c.out, nullptr, BStr(silence), u"read_file.max_wait=3600000", next.Put());
        else
            (inner ? inner : film)->FileInOutSet(0, c.out);
        // In the case of the break, next is already the break's item.
        if (!next) next = list.Add(silence);
        // Film and successor get one half each of what a transition may look up: the way out of
        // the one, the way into the other. It takes 0.2 seconds, five frames.
        for (const auto& item : {film, next})
            list.Describe(item, item == film ? "transition_out" : "transition_in", {{"time", "0.2"}});
        // The index of the switch that begins the fade. With a background there is one switch more
        // before it.
        const int fade = c.way == kStop ? 2 : 1;
        // Acts once, in the eighth frame of the film. The conditions stand in this order on
        // purpose: From throws if the switch hasn't come yet, and the flag may be used up just
        // when the others hold.
        list.onShown = [&, once = c.way >= kJump](size_t) mutable {
            if (list.Switches() < size_t(fade) || list.From(fade - 1).size() != 8 || !std::exchange(once, false))
                return;
            c.way == kJump ? list.playlist->PlaylistPosSet(1, 0, 0) : list.file->FilePlayStop(0);
        };
        // Four frames of the fade are enough, and the list needn't end.
        ASSERT_EQ(list.Start(), S_OK);
        while (list.Switches() <= size_t(fade) || list.From(fade).size() < 4) std::this_thread::yield();
        std::vector<int> sound;
        for (const Shown& frame : list.From(fade - 1))
            sound.insert(sound.end(), frame.sound.begin(), frame.sound.end());
        // Each sample of a tone follows from the two before it.
        const double turn = 2 * std::cos(2 * std::numbers::pi * 530 / 48000);
        double largest = 0;
        // Leaves out the first 2000 samples, where the film's sound begins.
        for (size_t i = 2002; i < sound.size(); ++i)
            largest = std::max(largest, std::abs(sound[i] - turn * sound[i - 1] + sound[i - 2]));
        EXPECT_LT(largest, 25);    // the fade itself takes 15
    }
}

// A picture of the film is still on its way, and keeps its sound.
TEST(Transition, BeginsWithThePictureOnAirWhereAClientLeavesAFilmOfAnotherRate) {
    enum Way { kJump, kRemoval, kStop };
    for (const int rate : {24, 30, 60}) {
        for (const Way way : {kJump, kRemoval, kStop}) {
            SCOPED_TRACE(testing::Message() << rate << " " << way);
            MixingList list;
            // The list runs at 25 frames a second, which none of the films has.
            list.SetOutput({.sampleRate = 48000});
            for (const char* option : {"setpos_transition", "background_transition"}) list.Set(option, "true");
            // Next film and background are as loud as the old film. In a fade the two add up to
            // the same 8000, so a missing or doubled piece of either shows as another level.
            const std::string next = Grey(200, 8000, 200, 50);
            if (way == kStop) list.SetBackground(next);
            // Ten seconds, so the film doesn't end by itself before the client acts.
            const ComPtr<IZItem> film = list.Add(Grey(100, 8000, 10 * rate, rate));
            list.AddFading(next);
            list.Describe(film, "transition_out", {{"time", "0.8"}});
            // The index of the switch to the film, with a background shown before it or not.
            const int first = way == kStop ? 1 : 0;
            ASSERT_EQ(list.Start(), S_OK);
            while (list.Switches() <= size_t(first) || list.From(first).size() < 8) std::this_thread::yield();
            // These calls come from the test's thread, at any point between two frames.
            if (way == kJump) list.playlist->PlaylistPosSet(1, 0, 0);
            if (way == kRemoval) list.playlist->PlaylistRemoveByIndex(0, 0);
            if (way == kStop) list.file->FilePlayStop(0);
            while (list.Switches() <= size_t(first) + 1 || list.From(first + 1).size() < 25) std::this_thread::yield();
            int luma = 100;
            for (const Shown& frame : list.From(first)) {
                // The fade moves by 100 / 20 = 5 per frame. A jump back or ahead in the mix would
                // exceed 8.
                EXPECT_LE(std::abs(frame.edge - std::exchange(luma, frame.edge)), 8);
                EXPECT_THAT(frame.sound, testing::SizeIs(1920));
                EXPECT_THAT(frame.sound, testing::Each(testing::AllOf(testing::Ge(7990), testing::Le(8010))));
            }
        }
    }
}

TEST(Transition, HearsNothingOfAnEarlierFilm) {
    MixingList list;
    list.SetOutput({.sampleRate = 48000});
    // 0.5 seconds are 12.5 frames of the list, so sound of the first film is left over at the cut.
    // It must not turn up in the fade from the second film to the third.
    list.Add(Sounding(kNtsc, "0.4"), "out=0.5");
    list.Add(Grey(100, 0, 10));
    list.AddFading(Grey(200, 0, 50));
    list.PlayToEnd();
    // Covers the second film and the fade behind it, both silent by themselves.
    for (const Shown& frame : list.From(-2)) EXPECT_THAT(frame.sound, testing::Each(0));
}

// The last picture stands before the fade: the next film isn't due, or the feed is lost, also inside a nested list.
TEST(Transition, WhatHasGoneSilentStaysSilent) {
    // The first two cases are files whose sound ends with the media or at an out point. The others
    // are a feed that runs dry.
    const struct {
        bool isFeed, isNested;
        const char* params;
    } cases[] = {{false, false, ""},
                 {false, false, "out=0.4"},
                 // A feed that says no more before the list starts is left out.
                 {true, false, "read_url.max_wait=1500"},
                 {true, true, "read_url.max_wait=1500"}};
    const std::string film = Grey(100, 8000, 15);
    // A transport stream of one second with luma 100 and a constant sound, given to the server
    // below as bytes.
    const std::string signal = ReadWholeFile(MakeClip({.name = "signal.ts",
                                                       .frames = 25,
                                                       .width = 64,
                                                       .height = 48,
                                                       .video = "-vf lutyuv=y=100 -c:v mpeg2video -q:v 1",
                                                       .sound = "-af aeval=0.25:c=same -c:a mp2"}));
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.isFeed << c.isNested << c.params);
        stream_server::Server sender(signal, false);
        const TestClock clock;
        MixingList list;
        list.Set("rate_control", "1");
        list.SetOutput({.sampleRate = 48000});
        // The films go either into the list itself or into a nested one.
        const ComPtr<IZPlaylist> around = c.isNested ? list.Add("", "playlist").As<IZPlaylist>() : list.playlist;
        around->PlaylistAdd(nullptr, BStr(c.isFeed ? sender.Url() : film), BStr(c.params));
        ComPtr<IZItem> next;
        around->PlaylistAdd(nullptr, BStr(Grey(200, 0, 12)), u"", nullptr, next.Put());
        list.Describe(next, "transition_in", {{"time", "0.4"}});
        // The next film is due at 13:00, so the old one's last picture stands until the clock says
        // so.
        const Z_DATETIME time{0, 0, 0, 13, 0, 0, 0};
        if (!c.isFeed) next->ItemStartTimeSet(&time, eZST_Specified);
        const auto isSilent = [](const Shown& frame) { return std::ranges::count(frame.sound, 0) == 1920; };
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(1);
        sender.StopListening();
        if (!c.isFeed) {
            while (list.State() != eZS_Paused || !isSilent(list.From(0).back())) std::this_thread::yield();
            clock.Set(Today("13:00:00"));
        }
        list.record.WaitForEvent("EOL");
        const auto sound = std::ranges::find_if_not(list.shown, isSilent);    // a feed may begin without
        // One that runs dry may pause for a picture.
        const auto silence =
            std::search_n(sound, list.shown.end(), 3, true, [&](auto& f, bool) { return isSilent(f); });
        // Three silent frames in a row must exist behind the first audible one; from there on
        // nothing may be heard again.
        ASSERT_NE(silence, list.shown.end());
        // The silence begins while the old picture, with luma 100, is still alone.
        EXPECT_NEAR(silence->edge, 100, 2);
        EXPECT_TRUE(std::all_of(silence, list.shown.end(), isSilent));
        // The fade takes 0.4 seconds, or ten frames. Its first shows the old luma, and the other
        // nine lie between 110 and 190. Another count would mean that it was cut short or
        // stretched.
        EXPECT_EQ(std::ranges::count_if(list.shown, [](auto& f) { return f.edge > 102 && f.edge < 198; }), 9);
    }
}

// The mix has a pace of its own then, but the output's rate.
TEST(Transition, KeepsTheOutputsRateFromAndToAnotherList) {
    for (const int rate : {24, 60}) {
        for (const bool isOld : {true, false}) {
            SCOPED_TRACE(testing::Message() << rate << " " << isOld);
            TestList other;
            MixingList list;
            other.Set("rate_control", "3");
            // The name by which the relay's address below finds this list; the two must match.
            other.object->ObjectNameSet(u"studio that fades");
            // The source runs at the list's own 25 frames if it is the old side, and at the other
            // rate if it is the new one. Local film and relay thus swap the rates.
            other.Add(Grey(100, 0, 400, isOld ? 25 : rate));
            ASSERT_EQ(other.Start(), S_OK);
            list.SetOutput({.sampleRate = 48000});
            const std::string film = Grey(200, 0, 100, isOld ? rate : 25), relay = "nr://studio that fades";
            list.Add(isOld ? relay : film, isOld ? "duration=0.4" : "out=0.4");
            list.AddFading(isOld ? film : relay, isOld ? "out=1" : "duration=1");
            list.PlayToEnd();
            const std::vector<Shown> frames = list.From(-2);
            // 0.4 seconds and one second at 25 frames a second are 35. A relay is live, so one
            // frame more or less is allowed.
            EXPECT_NEAR(frames.size(), 35, 1);
            for (const Shown& frame : frames) EXPECT_THAT(frame.sound, testing::SizeIs(1920));
        }
    }
}

// It is in the new film, whose sample rate the list changes by itself from there on.
TEST(Transition, AToneGoesOnBehindTheFadeWithoutAClick) {
    for (const double speed : {1.0, 1.04}) {
        MixingList list;
        list.SetOutput({.sampleRate = 44100});
        list.Add(Sounding(k48, "0"), "out=0.4");
        list.AddFading(Sounding(k48, Tone(1000)));
        list.file->FileRateSet(speed);
        list.PlayToEnd();
        const std::vector<Shown> frames = list.From(-1);
        ASSERT_GT(frames.size(), 30u);
        // The 20 frames of the fade and the ten behind it: the point where the mix ends and the
        // list takes over the film's sound itself lies inside.
        EXPECT_LE(LargestStep({frames.begin(), frames.begin() + 30}), 1.1 * LargestStepOf(1000 * speed, 44100))
            << speed;
        // Frame 29 is behind the fade, where the tone must have its full peak.
        EXPECT_GT(std::ranges::max(frames[29].sound), 12000) << speed;
    }
}

// It clicks half a second after its beginning, wherever the fade begins.
TEST(Transition, TheOldFilmsSoundGoesOnWhereItWas) {
    const struct {
        Rates film, list;
        const char* range;    // ends before, behind and with a frame of the list
    } cases[] = {{k48, kNtsc, "out=0.28"},
                 {kNtsc, k48, "out=0.33"},
                 {kNtsc, k48, "out=0.467"},
                 {k48, k48, "out=0.4"},
                 {k44, kNtsc, "out=0.28"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << &c - cases);
        MixingList list;
        list.SetOutput({.rate = double(c.list.rate) / c.list.divisor, .sampleRate = 48000});
        // The expression is 1 for the one sample whose number is half the sample rate, and 0 for
        // the rest: a click at exactly half a second. The old film is already fading out by then.
        list.Add(Sounding(c.film, "not(n-" + std::to_string(c.film.sampleRate / 2) + ")"), c.range);
        list.AddFading(Sounding(c.list, "0"));
        list.PlayToEnd();
        std::vector<int> sound;
        for (const Shown& frame : list.From(0))
            for (int sample : frame.sound) sound.push_back(std::abs(sample));
        // Half a second in the list's 48000 Hz is sample 24000, counted from the first frame.
        // Sound that was lost or repeated at the out point would move the click.
        EXPECT_NEAR(std::ranges::max_element(sound) - sound.begin(), 24000, 40);    // another sample rate costs 39
    }
}

// The tone is in the second film, which the third one follows before it is fully there.
TEST(Transition, AToneComesAndGoesWithoutAClickInTwoTransitionsAtOnce) {
    MixingList list;
    const Z_AUD_PROPS audio{1, 48000, 16, 0};
    list.playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &audio);
    list.Add(Sounding(k48, "0"), "out=0.4");
    // The out point comes after 10 of the 20 frames of the fade-in, so the tone is at half its
    // level when the third film starts to come in.
    list.AddFading(Sounding(k44, Tone(1100)), "out=0.4");
    list.Describe(list.Add(Sounding(k48, "0")), "transition_in", {{"time", "1.2"}});
    list.PlayToEnd();
    // No margin is needed here, since the tone doesn't reach its full level.
    EXPECT_LE(LargestStep(list.From(0)), LargestStepOf(1100, 48000));
    // Ten frames into the last fade, the tone has come in fully and lost a third to the 30-frame
    // fade: about 8700 at its peak.
    EXPECT_GT(std::ranges::max(list.From(-1)[10].sound), 6000);
}

// A constant level for each channel. The values are separated by bars, and there must be as many
// as channels.
std::string Steady(const char* sound, int channels) {
    return MakeClip({.name = "levels.mkv",
                     .frames = 40,
                     .width = 64,
                     .height = 48,
                     .channels = channels,
                     .sound = std::string("-af 'aeval=") + sound + "' -c:a pcm_s16le"});
}

// As loud as without a transition: in a stereo list a mono film is on the left, unless its track has two channels.
TEST(Transition, EachSoundKeepsItsLevel) {
    const std::string mono = Steady("6000/32768", 1), stereo = Steady("8000/32768|4000/32768", 2),
                      centre = Steady("0|0|6000/32768|0|0|0", 6),
                      eight = Steady("1000/32768|3000/32768|0|0|0|0|0|0", 8);
    // The values are the means of what the two films give alone. Without a format a mono 6000 goes
    // to both channels: (8000 + 6000) / 2 and (4000 + 6000) / 2. In mono, stereo adds up to 12000,
    // hence 9000. In a plain stereo output the mono film is absent on the right, which leaves 4000
    // / 2 = 2000. A centre channel counts on both sides.
    const struct {
        const std::string &from, &to;
        int output, perTrack;        // channels; 0: any
        std::vector<int> halfway;    // in each
    } cases[] = {
        {stereo, mono, 0, 0, {7000, 5000}}, {mono, stereo, 0, 0, {7000, 5000}},  {stereo, mono, 1, 0, {9000}},
        {mono, stereo, 1, 0, {9000}},       {stereo, mono, 2, 0, {7000, 2000}},  {mono, stereo, 2, 0, {7000, 2000}},
        {stereo, mono, 2, 2, {7000, 5000}}, {mono, stereo, 2, 2, {7000, 5000}},  {stereo, mono, 0, 1, {9000}},
        {mono, stereo, 0, 1, {9000}},       {centre, eight, 2, 0, {3500, 4500}}, {eight, centre, 2, 0, {3500, 4500}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << (&c.from == &mono ? "from mono, " : "to mono, ") << c.output << ", "
                                        << c.perTrack);
        MixingList list;
        const Z_AUD_PROPS audio{c.output, 48000, 16, 0};
        // The zeros in the table leave that setting alone.
        if (c.output) list.playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &audio);
        if (c.perTrack) list.playlist.As<IZAudio>()->AudioChannelsPerTrackSet(c.perTrack);
        list.Add(c.from, "out=0.4");
        list.AddFading(c.to);
        list.PlayToEnd();
        const std::vector<int16_t> sound = list.From(-1)[10].sound;
        // One value per channel, so the size of the frame also tells the number of channels.
        ASSERT_EQ(sound.size(), 1920 * c.halfway.size());
        for (size_t i = 0; i < c.halfway.size(); ++i) EXPECT_NEAR(sound[i], c.halfway[i], 8) << i;
    }
}

// A film that lacks the track that the list plays is heard whole.
TEST(Transition, FadesWhatIsHeardOfEachFilmWhereTheListPlaysOneTrack) {
    // A film and how its channels are divided into tracks: "2, 2" makes two stereo tracks of four
    // channels.
    struct Film {
        std::string path;
        const char16_t* split;
    };
    const std::string six = Steady("100/32768|200/32768|300/32768|400/32768|2000/32768|6000/32768", 6);
    const Film one{Steady("8000/32768|4000/32768", 2), u"2"},
        two{Steady("100/32768|200/32768|2000/32768|6000/32768", 4), u"2, 2"}, three{six, u"2, 2, 2"}, whole{six, u"6"};
    // Tracks count from 0. Track 1 of the film called two has 2000 and 6000, and the film called
    // one has no such track and gives its 8000 and 4000, so both channels are halfway at 5000.
    const struct {
        const Film &from, &to;
        // A gain in dB for the track just named: 12 dB make 2000 into about 7962 and 6000 into
        // 23886. Halfway with 8000 and 4000 that gives 7981 and 13943, so the gain mustn't touch
        // the film without that track.
        const char16_t *track, *gain;
        bool isNested;    // the fade
        std::vector<int> halfway;
    } cases[] = {{two, one, u"1", u"0", false, {5000, 5000}},
                 {one, two, u"1", u"0", false, {5000, 5000}},
                 {one, three, u"2", u"0", false, {5000, 5000}},
                 {two, whole, u"1", u"0", false, {1050, 3100, 150, 200, 1000, 3000}},
                 {two, one, u"1", u"-20", false, {4100, 2300}},
                 {two, one, u"1", u"12", false, {7981, 13943}},
                 {two, one, u"1", u"0", true, {5000, 5000}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        MixingList list;
        list.object->ObjectCommandExecute(u"audio-track", c.track, nullptr, nullptr);
        // No ramp, so that the gain is complete from the first sample on.
        const std::u16string gain = std::u16string(u"ramp=0 track=") + c.track + u" gain=" + c.gain;
        list.object->ObjectCommandExecute(u"gain", gain.c_str(), nullptr, nullptr);
        const auto films = c.isNested ? list.Add("", "playlist").As<IZPlaylist>() : list.playlist;
        for (const Film* film : {&c.from, &c.to}) {
            ComPtr<IZItem> item;
            // The order of the loop is that of the list: the old film with its out point first,
            // then the one that fades in.
            films->PlaylistAdd(nullptr, BStr(film->path), film == &c.from ? u"out=0.4" : u"", nullptr, item.Put());
            ASSERT_EQ(item.As<IZAudio>()->AudioSplitStringSet(film->split), S_OK);
            if (film == &c.to) list.Describe(item, "transition_in", {{"type", "fade"}, {"time", "0.8"}});
        }
        list.PlayToEnd();
        // Counted from the first frame: 10 up to the out point and 10 into the fade, its middle.
        // That works for a fade inside a nested list too.
        const std::vector<int16_t> sound = list.From(0)[20].sound;
        ASSERT_EQ(sound.size(), 1920 * c.halfway.size());
        for (size_t i = 0; i < c.halfway.size(); ++i) EXPECT_NEAR(sound[i], c.halfway[i], 20) << i;
    }
}

// Muted sound stays muted, and that of the other film is whole, as at a cut.
TEST(Transition, WhatIsSetForATrackHoldsForThatOfEachFilm) {
    struct Film {
        std::string path;
        const char16_t* split;
    };
    const Film pair{Steady("1000/32768|2000/32768", 2), u"1, 1"}, stereo{Steady("4000/32768|6000/32768", 2), u"2"},
        six{Steady("100/32768|200/32768|300/32768|400/32768|500/32768|600/32768", 6), u"6"},
        eight{Steady("2000/32768|4000/32768|6000/32768|8000/32768|0|0|0|0", 8), u"2, 6"};
    // Muting track 1 silences the second channel of the pair and nothing of the stereo film, which
    // has just a track 0: (1000 + 4000) / 2 and 6000 / 2. With track 0 disabled the pair keeps
    // 2000 and the stereo film nothing, so the mix is mono with 1000. Of the film with eight
    // channels, track 0 with 2000 and 4000 is left.
    const struct {
        const Film &from, &to;
        const char16_t *command, *param;
        std::vector<int> halfway;
    } cases[] = {{pair, stereo, u"mute", u"mute=true track=1", {2500, 3000}},
                 {stereo, pair, u"mute", u"mute=true track=1", {2500, 3000}},
                 {pair, stereo, u"gain", u"gain=-20 track=1", {2500, 3100}},
                 {stereo, pair, u"gain", u"gain=-20 track=1", {2500, 3100}},
                 {pair, stereo, u"audio-track", u"track=0 mode=disabled", {1000}},
                 {eight, six, u"mute", u"mute=true track=1", {1050, 2100, 150, 200, 250, 300, 0, 0}},
                 {six, eight, u"mute", u"mute=true track=1", {1050, 2100, 150, 200, 250, 300, 0, 0}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        MixingList list;
        list.object->ObjectCommandExecute(c.command, c.param, nullptr, nullptr);
        ASSERT_EQ(list.Add(c.from.path, "out=0.4").As<IZAudio>()->AudioSplitStringSet(c.from.split), S_OK);
        ASSERT_EQ(list.AddFading(c.to.path).As<IZAudio>()->AudioSplitStringSet(c.to.split), S_OK);
        list.PlayToEnd();
        const std::vector<int16_t> sound = list.From(-1)[10].sound;
        ASSERT_EQ(sound.size(), 1920 * c.halfway.size());
        for (size_t i = 0; i < c.halfway.size(); ++i) EXPECT_NEAR(sound[i], c.halfway[i], 20) << i;
    }
}

TEST(Transition, ATrackOfTheOldFilmIsMutedWithoutAClick) {
    MixingList list;
    // Frame 13 is the fourth of the fade, which starts at frame 10.
    list.onShown = [&](size_t number) {
        if (number == 13) list.object->ObjectCommandExecute(u"mute", u"mute=true track=1", nullptr, nullptr);
    };
    const ComPtr<IZItem> old = list.Add(Steady("0|9000/32768", 2), "out=0.4");
    ASSERT_EQ(old.As<IZAudio>()->AudioSplitStringSet(u"1, 1"), S_OK);
    list.AddFading(Steady("0|0", 2));
    list.PlayToEnd();
    const std::vector<Shown> frames = list.From(0);
    int last = 9000;
    for (size_t frame = 0; frame < 30; ++frame)
        for (size_t i = 1; i < frames[frame].sound.size(); i += 2) {
            ASSERT_NEAR(frames[frame].sound[i], last, 40) << frame;    // gains go in steps of 1/256
            last = frames[frame].sound[i];
        }
    // 9000 * (1 - 3 / 20) = 7650 is what the fade alone leaves at the start of that frame, so the
    // mute hasn't acted in it yet.
    EXPECT_GT(frames[13].sound[1], 7000);
    // Ten frames into the fade the old film would still have 4500 if it weren't muted.
    EXPECT_EQ(frames[20].sound[1], 0);
}

TEST(Transition, ASideMayLackSoundOrPicture) {
    // One file has no sound at all, and the other one below no picture.
    const std::string silent = MakeClip({.name = "silent.mkv",
                                         .frames = 30,
                                         .width = 64,
                                         .height = 48,
                                         .video = "-vf lutyuv=y=100 -c:v ffv1",
                                         .soundSeconds = 0});
    const std::string radio = MakeClip(
        {.name = "radio.wav", .frames = 0, .soundSeconds = 1.2, .channels = 1, .sound = "-af aeval=0 -c:a pcm_s16le"});
    for (const std::string& next : {silent, radio}) {
        MixingList list;
        // Gives the list a picture format of its own, so it needn't take one from the film that
        // has no picture.
        list.SetOutput({});
        list.Add(Grey(200, 8000, 50), "out=0.2");
        list.AddFading(next);
        list.PlayToEnd();
        const std::vector<Shown> frames = list.From(-1);
        ASSERT_GT(frames.size(), 20u) << next;
        // A side without a picture counts as black: (200 + 16) / 2 = 108.
        EXPECT_NEAR(frames[10].edge, next == silent ? 150 : 108, 10) << next;
        ASSERT_FALSE(frames[10].sound.empty()) << next;
        // The old film's 8000 halves as usual, against a side that is silent or has no sound. The
        // tolerance is one frame's step of 400.
        EXPECT_NEAR(frames[10].sound.front(), 4000, 400) << next;
    }
}

TEST(Transition, TheNewFilmComesOutOfBlackBehindSoundThatHasEnded) {
    const std::string radio = MakeClip(
        {.name = "radio.wav", .frames = 0, .soundSeconds = 0.8, .channels = 1, .sound = "-af aeval=0 -c:a pcm_s16le"});
    // The sound ends by itself, or has something left behind its out point.
    for (const char* range : {"", "out=0.4"}) {
        MixingList list;
        list.SetOutput({});
        list.Add(radio, range);
        list.AddFading(Grey(200, 0, 50));
        list.PlayToEnd();
        const std::vector<Shown> frames = list.From(-1);
        ASSERT_GT(frames.size(), 30u) << range;
        // Half of the way from black, with luma 16, to 200.
        EXPECT_NEAR(frames[10].edge, 108, 10) << range;
        EXPECT_EQ(frames[30].edge, 200) << range;
    }
}

// The transition would take minutes, and its first picture is the old one.
TEST(Transition, AJumpShowsItsPictureAtOnceWhileTheListStandsStill) {
    MixingList list;
    list.Set("setpos_transition", "true");
    list.Add(Grey(200, 0, 50));
    list.AddFading(Grey(100, 0, 50));
    list.Start();
    list.record.WaitForFrames(5);
    // Speed 0 keeps the list running without moving on, so a transition would not get ahead by
    // itself.
    ASSERT_EQ(list.file->FileRateSet(0), S_OK);
    ASSERT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
    // The old film has luma 200. The new picture has to be there in full, without any mix.
    EXPECT_EQ(list.Lumas(-1).back(), 100);
}

// And not from where the film goes on behind it.
TEST(Transition, AJumpIntoTheFilmsOwnBreakFadesFromThePictureOnAir) {
    for (const std::string kind : {"", "playlist"}) {
        SCOPED_TRACE(kind);
        MixingList list;
        list.Set("setpos_transition", "true");
        list.Set("rate_control", "1");
        // Luma 50 for the first second and 200 behind it, so the place in the film can be read
        // from the picture.
        const ComPtr<IZItem> film = list.Add(Patterned(25, "if(lt(N,25),50,200)", ""), kind);    // dark, then bright
        if (!kind.empty()) film.As<IZProps>()->PropsSet(u"loop", u"false");
        list.Describe(film, "transition_out", {{"time", "0.4"}});
        // The break lies in the bright part of the film, while the jump comes from the dark part.
        film.As<IZBreaks>()->BreaksAdd(1.6, nullptr, BStr(Grey(100, 0, 25)), u"read_file.max_wait=3600000", nullptr);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(5);
        // -1 means the current item. The position 1.8 lies behind the break's place at 1.6, so the
        // jump ends in the break.
        ASSERT_EQ(list.playlist->PlaylistPosSet(-1, 1.8, 0), S_OK);
        list.record.WaitForEvent("EOL");
        const std::vector<Shown> frames = list.From(1);
        ASSERT_GT(frames.size(), 20u);
        // The fade has to begin with the dark picture on air. A luma near 200 would be the film at
        // 1.6 seconds, where it goes on after the break.
        EXPECT_NEAR(frames[0].edge, 50, 8);
        // The transition of 0.4 seconds is over after 10 frames, and the break with luma 100 is
        // alone.
        EXPECT_NEAR(frames[12].edge, 100, 8);
        EXPECT_NEAR(frames.back().edge, 200, 8);
    }
}

TEST(Transition, ASwitchNamesTheNewsThatFadeOut) {
    // Stands between the list and its usual listener, and collects the paths that a switch says it
    // comes from.
    struct Names final : ClientObject<IZCallback> {
        explicit Names(MixingList& list) : list(list) {}
        HRESULT OnEvent(int64_t data, const char16_t* path, const char16_t* event, const char16_t* param,
                        IUnknown* object) override {
            if (ToUtf8(event) == "switch" && ToUtf8(param) == "from") left.push_back(ToUtf8(path));
            // Passed on, since MixingList counts its switches in that listener.
            return list.listener->OnEvent(data, path, event, param, object);
        }
        HRESULT OnFrame(int64_t, const char16_t*, IUnknown*) override { return S_OK; }
        MixingList& list;
        std::vector<std::string> left;
    };
    MixingList list;
    list.Set("setpos_transition", "true");
    const std::string film = Grey(60, 0, 50), news = Grey(200, 0, 50);
    // The news are put in front of the film as a break, so at frame 10 they are on air and not the
    // film whose item it is.
    list.Add(film)->FileNameSet(BStr(news), u"change_type=break");
    list.AddFading(Grey(100, 0, 50));
    const auto heard = ComPtr<Names>::Attach(new Names(list));
    list.object->ObjectCallbackSet(heard.Get(), 0);
    list.onShown = [&](size_t number) {
        if (number == 10) list.playlist->PlaylistPosSet(1, 0, 0);
    };
    list.PlayToEnd();
    // The path must be that of the news; the film hasn't been left, as it wasn't seen.
    EXPECT_THAT(heard->left, testing::Contains(news));
    EXPECT_THAT(heard->left, testing::Not(testing::Contains(film)));
}

TEST(Transition, ItemsThatTakeTurnsFadeEveryTime) {
    MixingList list;
    list.Set("loop", "true");
    list.AddFading(Grey(200, 0, 50), "out=1");
    // The second item also describes a way out, a barn of one second. The lumas below show that
    // the way in of the next item is taken instead.
    list.Describe(list.AddFading(Grey(100, 0, 75), "in=1 out=2"), "transition_out", {{"type", "barn"}, {"time", "1"}});
    list.Start();
    list.record.WaitForEvent("switch to", 6);
    list.Close();
    // Six switches are recorded, so the last complete turn is that between entries 4 and 5. Odd
    // ones lead from 200 to 100.
    for (int n = 1; n < 5; ++n) {
        EXPECT_EQ(list.Lumas(n), n % 2 ? kDown : kUp) << n;
        // Both ranges are one second long, and fading past the out point must not change how long
        // an item's turn is.
        EXPECT_EQ(list.entries[n + 1] - list.entries[n], 25u);
    }
}

TEST(Transition, AnItemKeepsItsOptionsAndCallbacks) {
    MixingList list;
    list.Set("loop", "true");
    const ComPtr<IZItem> item = list.Add(Grey(200, 100, 50), "out=0.2");
    list.AddFading(Grey(100, 0, 30));
    // A gain of 20 dB makes the film's 100 ten times as large, so the options can be heard as
    // 1000.
    list.Describe(item, "audio::compressor", {{"enabled", "true"}, {"gain_db", "20"}});
    list.Describe(item, "object", {{"on_frame.sync", "true"}});
    const Record heard;
    const auto listener = ComPtr<Listener>::Attach(new Listener(heard));
    listener->takesFrames = true;
    item.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
    const ComPtr<IZObject> firstObject = ResolveInnerObject(item.Get());
    list.Start();
    list.record.WaitForEvent("switch to", 6);
    // The old object has left with the fade, and the item has got another one for its next turn.
    // That one must have the same options and callbacks, which the checks below look for.
    EXPECT_NE(ResolveInnerObject(item.Get()), firstObject);
    list.Close();
    // The item's turns, each five frames long. The fifth is the last before the next fade and
    // behind a cut, so it has the full level.
    for (int n : {0, 2, 4}) EXPECT_EQ(list.From(n)[4].sound.back(), 1000) << n;
    // A frame that starts at 0 is the beginning of a turn, and the client's callback must have got
    // it in three turns at least.
    EXPECT_GE(std::ranges::count(heard.Frames(), 0.0, &Record::Entry::start), 3);
}

// Each of the item's controls reaches the film that fades out, and counts for the item's next turn.
TEST(Transition, WhatFadesOutCanBeSilenced) {
    ComPtr<IZAudioTrack> track;
    // The same silence by different handles: the item's object, a track taken before the start,
    // its mode, and a property. A gain of -200 dB leaves nothing of a 16-bit sample.
    const std::pair<const char*, std::function<HRESULT(const ComPtr<IZItem>&)>> ways[] = {
        {"command",
         [](auto& item) {
             return item.template As<IZObject>()->ObjectCommandExecute(u"mute", u"true", nullptr, nullptr);
         }},
        {"handle", [&](auto&) { return track->TrackGainSet(-1, -200, 0); }},
        {"mode", [&](auto&) { return track->TrackModeSet(eZAT_Disabled, 0, 0); }},
        {"option", [](auto& item) { return item.template As<IZProps>()->PropsSet(u"object::audio_gain", u"-200"); }},
    };
    for (const auto& [name, silence] : ways) {
        SCOPED_TRACE(name);
        MixingList list;
        list.Set("loop", "true");
        const ComPtr<IZItem> item = list.Add(Grey(200, 8000, 50), "out=0.2");
        list.Describe(list.Add(Grey(100, 0, 50)), "transition_in", {{"time", "1.6"}});
        item.As<IZAudio>()->AudioTracksSetCount(1);
        ASSERT_EQ(item.As<IZAudio>()->AudioTrackGetByIndex(0, nullptr, track.Put()), S_OK);
        HRESULT result = E_FAIL;
        list.onShown = [&](size_t number) {
            // The item has five frames, so frame 10 is the sixth of the 40-frame fade.
            if (number == 10) result = silence(item);
        };
        list.Start();
        list.record.WaitForEvent("switch to", 4);
        list.Close();
        EXPECT_EQ(result, S_OK);
        // That same frame still sounds: 8000 * (1 - 6 / 40) = 6800 at its end.
        EXPECT_GT(list.From(1)[5].sound.back(), 5000);
        // The other item lasts 50 frames, so the frames from 50 on already belong to the item's
        // next turn, which must be silent as well.
        for (size_t i = 20; i < 55; ++i) EXPECT_THAT(list.From(1)[i].sound, testing::Each(0)) << i;
    }
}

// The old film is still as loud as it was when the list comes to the command.
TEST(Transition, ACommandAtItsStartActsWithoutAClick) {
    // Places where a mute command may stand right behind the old film: between two items, at the
    // start of a film, and before the background.
    const std::pair<const char*, void (*)(MixingList&)> ways[] = {
        {"an entry",
         [](MixingList& list) {
             list.playlist->PlaylistCommandAdd(u"mute", u"true");
             list.Add(Grey(100, 8000, 50));
         }},
        {"a break",
         [](MixingList& list) {
             const auto breaks = list.Add(Grey(100, 8000, 50)).As<IZBreaks>();
             breaks->BreaksCommandAdd(0, u"mute", u"true", nullptr, nullptr);
         }},
        {"into the background", [](MixingList& list) { list.playlist->PlaylistCommandAdd(u"mute", u"true"); }},
    };
    for (const auto& [name, add] : ways) {
        SCOPED_TRACE(name);
        MixingList list;
        list.SetBackground(Grey(100, 8000, 250));
        // Old film, next film and background are equally loud. The fade alone would keep the sum
        // at 8000, so a drop comes from the command.
        list.Describe(list.Add(Grey(200, 8000, 50), "out=0.4"), "transition_out", {{"time", "0.8"}});
        add(list);
        list.StartFromBackground();
        // Switch 0 leads to the background, 1 to the film and 2 into the fade.
        EXPECT_EQ(list.Lumas(2), kDown);
        const std::vector<Shown> frames = list.From(1);
        EXPECT_EQ(frames[0].sound.front(), 8000);
        // Ten frames behind the command it is silent, although the old film would still have half
        // its level.
        EXPECT_THAT(frames[20].sound, testing::Each(0));
        // Falling silent has to be a ramp; a mute at once would be a step of 8000.
        EXPECT_LT(LargestStep(frames), 100);
    }
}

TEST(Transition, AClientsOwnObjectStaysInItsItem) {
    TestFile own;
    own.Load(Grey(200, 0, 50), "out=0.2");
    MixingList list;
    list.Set("loop", "true");
    ComPtr<IZItem> item;
    // The item gets the client's object itself. A transition elsewhere may take the object out of
    // its item, but this one has to stay.
    ASSERT_EQ(list.playlist->PlaylistAdd(own.object.Get(), nullptr, u"external_object=true", nullptr, item.Put()),
              S_OK);
    list.AddFading(Grey(100, 0, 30));
    list.Start();
    list.record.WaitForEvent("switch to", 5);
    EXPECT_EQ(ResolveInnerObject(item.Get()), own.object);
    list.Close();
    for (int n : {1, 3}) {
        // Five frames are 0.2 seconds, the range with which the client loaded its file.
        EXPECT_EQ(list.entries[n] - list.entries[n - 1], 5u) << n;
        EXPECT_EQ(list.Lumas(n), kDown) << n;
    }
    // Closing the list must not close an object that belongs to the client.
    EXPECT_GT(own.State(), eZS_Closed);
}

TEST(Transition, AnItemMayEndBeforeItsTransitionDoes) {
    for (const char* params : {"", "out=0.2"}) {
        MixingList list;
        list.Add("white", "duration=2 out=0.2");
        // Five frames in both cases, by the end of the media or by an out point, while the fade
        // into the item needs 20.
        list.AddFading(Grey(200, 0, *params ? 50 : 5), params);
        list.AddFading(Grey(100, 0, 30));
        list.PlayToEnd();
        // Five frames of the second item and 30 of the third, though two transitions overlap.
        EXPECT_EQ(list.From(-2).size(), 35u);
        // Halfway, 100 is mixed with something that is at least 200, so about 150 is the least. If
        // the second item's picture were missing, the mix would be darker.
        EXPECT_GT(list.From(-1)[10].edge, 145);
        EXPECT_EQ(list.From(-1)[20].edge, 100);
    }
}

// The last item is as dark as the first: a jump to the one between would be seen.
TEST(Transition, ThatFollowsAnotherBeginsWithWhatIsOnAir) {
    using Act = void (*)(MixingList&);
    const struct {
        const char* name;
        int between;    // frames of the second item
        Act act;        // in the middle of its transition
    } cases[] = {
        {"a short item", 5, [](MixingList&) {}},
        {"a second jump", 50, [](MixingList& l) { l.playlist->PlaylistPosSet(2, 0, 0); }},
        {"an item is removed", 50, [](MixingList& l) { l.playlist->PlaylistRemoveByIndex(1, 0); }},
    };
    for (const auto& c : cases) {
        // With the first item at 60 and the second at 200, the fade is at 60 + 140 * 5 / 20 = 95
        // when the act comes in frame 10.
        MixingList list;
        list.Set("setpos_transition", "true");
        list.Add(Grey(60, 8000, 75), "out=0.2");
        list.AddFading(Grey(200, 0, c.between));
        list.AddFading(Grey(60, 0, 30));
        list.onShown = [&](size_t number) {
            if (number == 10) c.act(list);
        };
        list.PlayToEnd();
        const std::vector<Shown> frames = list.From(0);
        int largest = 0, brightest = 0;
        for (size_t i = 1; i < frames.size(); ++i) {
            largest = std::max(largest, std::abs(frames[i].edge - frames[i - 1].edge));
            brightest = std::max(brightest, frames[i].edge);
        }
        // The steeper fade moves by 140 / 20 = 7 per frame. A new transition that began with the
        // second item's own picture would jump by far more.
        EXPECT_LE(largest, 9) << c.name;
        // Proves that the second item did come in part of the way.
        EXPECT_GE(brightest, 75) << c.name;
        EXPECT_EQ(frames.back().edge, 60) << c.name;
        EXPECT_LE(LargestStep(frames), 24) << c.name;
    }
}

// The item between has shown nothing yet.
TEST(Transition, LeadsToWhereAHandlerOfTheSwitchSendsTheList) {
    using Act = void (*)(MixingList&);
    for (const Act act : {Act([](MixingList& l) { l.playlist->PlaylistPosSet(2, 0, 0); }),
                          Act([](MixingList& l) { l.playlist->PlaylistRemoveByIndex(1, 0); })}) {
        MixingList list;
        list.Set("setpos_transition", "true");
        list.Add(Grey(200, 0, 75), "out=0.2");
        // The item between is nearly black, so that any share of it in the picture would be
        // noticed.
        for (int luma : {20, 100}) list.AddFading(Grey(luma, 0, 50));
        // The old handler is copied before it is replaced and has to run first: it records the
        // switch that the condition below counts. The condition holds for the second switch alone,
        // so the act doesn't call itself again.
        list.listener->onEvent = [&, keep = list.listener->onEvent](const std::string& event) {
            keep(event);
            if (event == "switch to" && list.Switches() == 2) act(list);
        };
        ASSERT_EQ(list.Start(), S_OK);
        while (list.Switches() < 3) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // The third switch fades from 200 straight to 100, without a trace of the 20.
        EXPECT_EQ(list.Lumas(2), kDown);
    }
}

// The first film flickers, and is the only one with sound.
TEST(Transition, SeveralAtOnceLetTheOldestFilmPlayOn) {
    MixingList list;
    list.Set("setpos_transition", "true");
    // Luma 60 and 180 by turns. The other films are 60 and still, so the flicker shows how much of
    // the first is left and that it still moves.
    list.Add(MakeClip({.name = "flicker.mkv",
                       .frames = 75,
                       .width = 64,
                       .height = 48,
                       .video = R"(-vf "geq=lum='60+120*mod(N,2)':cb=128:cr=128" -c:v ffv1)",
                       .channels = 1,
                       .sound = "-af aeval=8000/32768 -c:a pcm_s16le"}));
    for (int i = 0; i < 4; ++i) list.AddFading(Grey(60, 0, 50));
    list.onShown = [&](size_t number) {
        // Jumps in frames 10, 14, 18 and 22 to the items 1 to 4: (10 - 6) / 4 = 1. They are four
        // frames apart, while each fade takes 20.
        if (number >= 10 && number <= 22 && number % 4 == 2) list.playlist->PlaylistPosSet(int(number - 6) / 4, 0, 0);
    };
    list.PlayToEnd();
    ASSERT_EQ(list.entries.size(), 5u);
    for (size_t i = list.entries[1]; i < list.entries[4] + 10; ++i) {
        double share = 1;
        // Each transition lets through what its old side still has, so the shares multiply. With
        // switches at 11 and 15, frame 16 ends at (1 - 6 / 20) * (1 - 2 / 20) = 0.63, a sound of
        // 5040. The 1 is added because the last sample of the frame is compared.
        for (int n = 1; n <= 4; ++n) share *= 1 - std::clamp((double(i) + 1 - double(list.entries[n])) / 20, 0.0, 1.0);
        EXPECT_NEAR(list.shown[i].sound.back(), 8000 * share, 200) << i;
        // The flicker is 120 at full share; half of that is enough to show that the film goes on
        // and doesn't stand still.
        EXPECT_GE(std::abs(list.shown[i].edge - list.shown[i - 1].edge), 60 * share - 2) << i;
    }
}

// While it fades out there, it isn't got ready for the other item.
TEST(Transition, AnObjectThatTwoItemsShareBeginsAnewAfterAJump) {
    MixingList list;
    list.Set("setpos_transition", "true");
    list.Set("rate_control", "1");
    const ComPtr<IZItem> first = list.Add(Grey(60, 0, 60));
    list.AddFading(Grey(200, 0, 60));
    ComPtr<IUnknown> shared;
    // The object inside the first item, which is then added a second time as the last one.
    first->ItemInnerGet(shared.Put());
    ComPtr<IZItem> last;
    int32_t index = -1;
    ASSERT_EQ(list.playlist->PlaylistAdd(shared.Get(), u"", u"", &index, last.Put()), S_OK);
    list.onShown = [&](size_t number) {
        // At frame 20 the object is a third of the way through its film and begins to fade out. At
        // frame 50 it is needed from its first picture on.
        if (number == 20) list.playlist->PlaylistPosSet(1, 0, 0);
        if (number == 50) list.playlist->PlaylistPosSet(2, 0, 0);
    };
    list.PlayToEnd();
    // Its 60 pictures are shown from the start. An object that went on from where it had faded out
    // would give fewer.
    EXPECT_EQ(list.From(-1).size(), 60);
}

// The same for an advert in two breaks of a film. The second one may be due before that fade is over.
TEST(Transition, AnAdvertThatTwoBreaksShareFadesOutWithItsSound) {
    // With the second break at 1.2 the first fade is over before it. At 0.6 it comes after ten
    // frames, in the middle of that fade, and needs the same advert again.
    const struct {
        const char* params;
        double second;
    } cases[] = {{"read_file.max_wait=3600000", 1.2}, {"playlist read_file.max_wait=3600000", 0.6}};
    for (const auto& [params, second] : cases) {
        SCOPED_TRACE(params);
        MixingList list;
        list.onShown = [](size_t) { std::this_thread::sleep_for(std::chrono::milliseconds(20)); };
        const auto breaks = list.AddFading(Grey(100, 0, 35)).As<IZBreaks>();
        ComPtr<IZItem> advert;
        ASSERT_EQ(breaks->BreaksAdd(0.2, nullptr, BStr(Grey(200, 8000, 50)), BStr(params), advert.Put()), S_OK);
        advert->FileInOutSet(0, 0.4);
        // Passing the item that the first call returned puts the same advert into both breaks.
        ASSERT_EQ(breaks->BreaksAdd(second, advert.Get(), nullptr, nullptr, nullptr), S_OK);
        list.PlayToEnd();
        // Film, advert, film, advert and film.
        ASSERT_EQ(list.Switches(), 5u);
        const std::vector<Shown> frames = list.From(2);
        // How long the film is seen between the breaks. The comparison ends with the fade or with
        // the second break, whichever comes first.
        const int shown = static_cast<int>(list.entries[3] - list.entries[2]);
        for (int i = 0; i < std::min(shown, 20); ++i) {
            // The advert fades out from 200 to the film's 100, and its sound from 8000 to silence,
            // undisturbed by being prepared for its second turn.
            EXPECT_NEAR(frames[i].edge, 200 - 5 * i, 1) << i;
            EXPECT_NEAR(frames[i].sound.front(), 8000 - 400 * i, 8) << i;
        }
        // 0.4 seconds, so in the second break the advert is shown from its start again.
        EXPECT_EQ(list.entries[4] - list.entries[3], 10u);
    }
}

TEST(Transition, FromTheBackgroundAndBackAtAStopAtTheEndAndWithoutTheFilm) {
    enum Way { kStop, kEnd, kRemoval };
    for (const Way way : {kStop, kEnd, kRemoval}) {
        MixingList list;
        list.SetBackground(Grey(100, 0, 250));
        list.Describe(list.AddFading(Grey(200, 0, 100), "out=2"), "transition_out", {{"time", "0.8"}});
        list.onShown = [&, once = way != kEnd, isNew = false](size_t) mutable {
            const size_t since = list.State() == eZS_Running ? list.From(-1).size() : 0;
            // In the sixth frame or so of the fade-in the background on its way out is replaced by
            // one with the same luma. The fade must go on with the old one and end up in the new
            // one.
            if (since == 5 && !std::exchange(isNew, true)) list.SetBackground(Grey(100, 0, 250));    // as it fades out
            // By 22 frames the fade-in of 20 is over. The flag keeps the act to one time, and the
            // case of the natural end starts with it cleared.
            if (since == 22 && std::exchange(once, false))
                way == kStop ? list.file->FilePlayStop(0) : list.playlist->PlaylistRemoveByIndex(0, 0);
        };
        list.StartFromBackground(way == kStop ? "stop 0.000" : "EOL");
        while (list.Switches() < 3) std::this_thread::yield();
        // Counted from the end: the fade into the film, then the one back to the background.
        EXPECT_EQ(list.Lumas(-2), kUp) << way;
        EXPECT_EQ(list.Lumas(-1), kDown) << way;
    }
}

TEST(Transition, TheBackgroundAndPositionsHaveTheirOptions) {
    for (const bool mixes : {false, true}) {
        MixingList list;
        // The items describe their fades in both cases; these two options decide whether a jump
        // and the background make use of them.
        list.Set("background_transition", mixes ? "true" : "false");
        list.Set("setpos_transition", mixes ? "true" : "false");
        list.SetBackground(Grey(100, 0, 250));
        list.AddFading(Grey(200, 0, 100));
        list.AddFading(Grey(100, 0, 75));
        list.onShown = [&, once = true](size_t) mutable {
            if (list.State() == eZS_Running && list.From(-1).size() == 22 && std::exchange(once, false))
                list.playlist->PlaylistPosSet(1, 1.0, 0);
        };
        list.StartFromBackground();
        // Without the option the film is there from the first frame behind the background, so the
        // five values are 200. The jump to the item with luma 100 is then a cut, too.
        EXPECT_EQ(list.Lumas(-3), mixes ? kUp : std::vector<int>(5, 200));
        EXPECT_EQ(list.Lumas(-2), mixes ? kDown : kCut);
    }
}

TEST(Transition, LeadsIntoANestedListAndOutOfIt) {
    MixingList list;
    list.Add(Grey(200, 0, 50), "out=0.2");
    // The nested list must not loop, else the list would not come to the third item.
    list.AddFading(Grey(100, 0, 30), "playlist").As<IZProps>()->PropsSet(u"loop", u"false");
    list.AddFading(Grey(200, 0, 50));
    list.PlayToEnd();
    // The fade into the nested list goes down to 100, and the one out of it back up to 200.
    EXPECT_EQ(list.Lumas(-2), kDown);
    EXPECT_EQ(list.Lumas(-1), kUp);
}

// Whose sample rate differs from that of its first film, which ends with the fade into the list.
TEST(Transition, ANestedListGoesOnBehindTheFadeWithAnotherFilm) {
    MixingList list;
    list.SetOutput({.sampleRate = 48000});
    const std::string film = Sounding(k48, "0.25");
    list.Add(film, "out=0.2");
    const ComPtr<IZItem> nested = list.Add("", "playlist");
    const auto inner = nested.As<IZPlaylist>();
    ComPtr<IZItem> next;
    nested.As<IZProps>()->PropsSet(u"loop", u"false");
    // At 44100 Hz and 29.97 pictures a second, while film and output have 48000 and 25. It plays
    // for one second, which is as long as the fade into the nested list.
    inner->PlaylistAdd(nullptr, BStr(Sounding({30000, 1001, 44100}, "0.25")), u"out=1", nullptr, nullptr);
    inner->PlaylistAdd(nullptr, BStr(film), u"", nullptr, next.Put());
    list.Describe(nested, "transition_in", {{"time", "1"}});
    list.Describe(next, "transition_in", {{"time", "0.2"}});
    list.PlayToEnd();
    // The films have the constant level 8192, so a zero is a gap, for instance where the first
    // inner film hands over to the next.
    int silent = 0;
    for (const Shown& frame : list.From(-1)) silent += int(std::ranges::count(frame.sound, 0));
    EXPECT_LT(silent, 10);
}

// At the out point of its last film, also if that has few more pictures or none, and at its own out point.
TEST(Transition, AFadeInsideANestedListGoesOnBehindTheEndOfThatList) {
    struct {
        int pictures;
        // Pictures of the second film and the nested list's out point, where 0 stands for none.
        double out;
    } cases[] = {{75, 0}, {8, 0}, {5, 0}, {75, 0.4}};
    for (const auto& [pictures, out] : cases) {
        SCOPED_TRACE(pictures);
        MixingList list;
        const ComPtr<IZItem> item = list.Add(Grey(60, 8000, 75), "playlist");
        ComPtr<IZItem> first, second;
        item.As<IZPlaylist>()->PlaylistGetByIndex(0, nullptr, nullptr, first.Put());
        first->FileInOutSet(0, 0.2);
        item.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(Grey(200, 0, pictures)), u"out=0.2", nullptr, second.Put());
        list.Describe(second, "transition_in", {{"time", "0.8"}});
        // Takes the film's own out point away, so that the nested list's is what ends it.
        if (out > 0) second->FileInOutSet(0, 0);
        item.As<IZFile>()->FileInOutSet(0, out);
        list.AddFading(Grey(60, 0, 30));
        list.PlayToEnd();
        const std::vector<Shown> frames = list.From(0);
        // Five frames of each inner film and 30 of the last item.
        ASSERT_THAT(frames, testing::SizeIs(40));
        // Five frames into the inner fade: 8000 * (1 - 5 / 20) = 6000.
        EXPECT_NEAR(frames[9].sound.back(), 6000, 8);
        // The inner fade goes on inside the outer one: 15 of its 20 frames leave 2000, and half of
        // that is left after 10 frames of the outer fade.
        EXPECT_NEAR(frames[19].sound.back(), 1000, 8);
        EXPECT_LE(LargestStep(frames), 24);
    }
}

TEST(Transition, NewsThatInterruptAFilmThatFadesInBringTheirOwnSound) {
    for (const bool isNested : {false, true})
        for (const int last : {0, 5}) {
            SCOPED_TRACE(testing::Message() << (isNested ? "nested, " : "") << last);
            MixingList list;
            list.Add(Grey(200, 8000, 50), "out=0.4");
            const ComPtr<IZItem> item = list.AddFading(Grey(200, 8000, 50), isNested ? "playlist" : "");
            ComPtr<IZItem> film = item;
            if (isNested) item.As<IZPlaylist>()->PlaylistGetByIndex(0, nullptr, nullptr, film.Put());
            // Puts news into the film that is fading in. They are dark and silent, while film and
            // old item are both bright and loud.
            const auto interrupt = [&] { return film->FileNameSet(BStr(Grey(100, 0, 15)), u"change_type=break"); };
            list.onShown = [&](size_t number) {
                if (number != size_t(10 + last)) return;
                // The call is made in another thread, and the frame waits for its return, so the
                // news are there in a definite frame of the fade.
                EXPECT_EQ(std::async(std::launch::async, interrupt).get(), S_OK);
            };
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForFrames(25);
            const std::vector<Shown> frames = list.From(-1);
            for (int i = last + 1; i < 15; ++i) {
                // The news take the film's place in the running fade: luma and sound follow the
                // 20-frame line from its start, as if they had been faded into from the beginning.
                // The first frames, before the interruption, aren't checked.
                EXPECT_NEAR(frames[i].edge, 200 - 5 * i, 1) << i;
                EXPECT_NEAR(frames[i].sound.front(), 8000 - 400 * i, 8) << i;
            }
        }
}

// What is on air when a client leaves or removes it plays to its end, and then its last picture stands.
TEST(Transition, NothingElseComesInANestedListThatIsLeftInItsMiddle) {
    const std::string film = Grey(200, 8000, 50), other = Grey(16, 0, 50);
    for (const std::string_view follows : {"a film", "a film in a list inside", "a film behind the list inside",
                                           "a break", "the film behind its news", "the list's out point"}) {
        SCOPED_TRACE(follows);
        MixingList list;
        list.Set("setpos_transition", "true");
        const ComPtr<IZItem> item = list.Add("", "playlist");
        auto nested = item.As<IZPlaylist>();
        const auto add = [&](const std::string& path, const char16_t* params) {
            ComPtr<IZItem> added;
            EXPECT_EQ(nested->PlaylistAdd(nullptr, BStr(path), params, nullptr, added.Put()), S_OK);
            return added;
        };
        // Applies to two of the cases. The variable nested moves to the inner list, so the adds
        // below go there; the film behind that list must therefore be added first.
        if (follows.ends_with("inside")) {
            const ComPtr<IZItem> inside = add("", u"playlist");
            inside.As<IZProps>()->PropsSet(u"loop", u"false");
            if (follows == "a film behind the list inside") add(other, u"");
            nested = inside.As<IZPlaylist>();
        }
        // In these cases the film itself has no out point, so it has more sound for the fade.
        const bool playsOn = follows == "a break" || follows == "the list's out point";
        if (follows == "the film behind its news")
            add(other, u"")->FileNameSet(BStr(film), u"change_type=break out=0.6");
        else
            add(film, playsOn ? u"" : u"out=0.6");
        if (follows == "a break") {
            ComPtr<IZItem> first;
            nested->PlaylistGetByIndex(0, nullptr, nullptr, first.Put());
            first.As<IZBreaks>()->BreaksAdd(0.6, nullptr, BStr(other), nullptr, nullptr);
        }
        // Something dark that would follow the film in the nested list. It must not come into the
        // picture once the list has been left.
        if (follows != "a film behind the list inside") add(other, u"");
        if (follows == "the list's out point") item.As<IZFile>()->FileInOutSet(0, 0.6);
        list.AddFading(Grey(100, 0, 50));
        list.onShown = [&](size_t number) {
            if (number != 10) return;
            // Removing the item is the other way to leave it; the remaining cases jump.
            if (follows == "a break")
                list.playlist->PlaylistRemoveByIndex(0, 0);
            else
                list.playlist->PlaylistPosSet(1, 0, 0);
        };
        list.PlayToEnd();
        EXPECT_EQ(list.Lumas(-1), kDown);
        // A film with sound left has 8000 * (1 - 15 / 20) = 2000. One with an out point at 0.6
        // seconds, or 15 frames, was left at frame 10 and has been silent for some time.
        EXPECT_NEAR(list.From(-1)[15].sound.front(), playsOn ? 2000 : 0, 8);
    }
}

// Though its film has ended in the fade into the break: what follows it comes when the list is back.
TEST(Transition, ANestedListGoesOnBehindABreakAsItWasBeforeTheFade) {
    // Film in the item's list or one level deeper, and ending at its out point or with its media.
    // Both ends lie at 0.6 seconds, within the fade that begins at 0.4.
    for (const auto& [isInside, pictures] : {std::pair{false, 50}, {false, 15}, {true, 50}, {true, 15}}) {
        SCOPED_TRACE(testing::Message() << isInside << " " << pictures);
        MixingList list;
        const ComPtr<IZItem> item = list.Add("", "playlist");
        item.As<IZProps>()->PropsSet(u"loop", u"false");
        ComPtr<IZItem> inside, pause;
        if (isInside) {
            item.As<IZPlaylist>()->PlaylistAdd(nullptr, u"", u"playlist", nullptr, inside.Put());
            inside.As<IZProps>()->PropsSet(u"loop", u"false");
        }
        const auto nested = (isInside ? inside : item).As<IZPlaylist>();
        nested->PlaylistAdd(nullptr, BStr(Grey(200, 0, pictures)), u"out=0.6");
        nested->PlaylistCommandAdd(u"mark", nullptr, list.playlist.Get());
        nested->PlaylistAdd(nullptr, BStr(Grey(50, 0, 10)));
        item.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(Grey(100, 0, 30)), u"read_file.max_wait=3600000",
                                       pause.Put());
        list.Describe(pause, "transition_in", {{"time", "0.8"}});
        list.PlayToEnd();
        EXPECT_EQ(list.Lumas(1), kDown);
        std::vector<int> behind;
        for (const Shown& frame : list.From(2)) behind.push_back(frame.edge);
        // Eleven of the film's 15 frames were shown before the break, so four are left. They come
        // although the same film had played on to its end during the fade.
        std::vector<int> expected(4, 200);
        // Then the ten frames of the film behind it, which makes 14.
        expected.resize(14, 50);
        EXPECT_EQ(behind, expected);
        std::vector<std::string> order = list.record.Events();
        std::erase_if(order, [](const std::string& event) { return event != "switch to" && event != "mark"; });
        // The command between the two films runs once, after the return from the break and not
        // while the nested list fades out.
        EXPECT_THAT(order, ElementsAre("switch to", "switch to", "switch to", "mark"));
    }
}

TEST(Transition, ANestedListThatFadesIntoItsBreakRunsNoCommandsMeanwhile) {
    MixingList list;
    const ComPtr<IZItem> item = list.Add(Grey(200, 0, 15), "playlist");
    const ComPtr<IZPlaylist> nested = item.As<IZPlaylist>();
    // Stands behind a film of 0.6 seconds, which runs out during the fade that begins at 0.4.
    nested->PlaylistCommandAdd(u"mark", nullptr, list.playlist.Get());
    nested->PlaylistAdd(nullptr, BStr(Grey(200, 0, 30)));
    ComPtr<IZItem> pause;
    item.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(Grey(100, 0, 30)), nullptr, pause.Put());
    list.Describe(pause, "transition_in", {{"time", "0.8"}});
    list.PlayToEnd();
    EXPECT_EQ(list.Lumas(1), kDown);
    EXPECT_THAT(list.record.Events(), testing::Contains("mark").Times(1));
}

// The background has a size and a rate of its own, and its pictures go on while a client's call switches.
TEST(Transition, StartsAndStopsThatOverlapBeginWithWhatIsOnAir) {
    MixingList list;
    list.Set("rate_control", "1");
    list.SetBackground("black");
    list.Describe(list.AddFading(Grey(200, 0, 250)), "transition_out", {{"time", "0.8"}});
    // How many frames to let pass after each call. Ten are half of a fade, so the next call comes
    // in its middle; 22 let it end.
    for (int frames : {22, 10, 10, 10, 10, 22}) {
        // The calls take turns: what plays is stopped, and what stands is started.
        const bool plays = list.State() == eZS_Running;
        ASSERT_EQ(plays ? list.file->FilePlayStop(0) : list.Start(), S_OK);
        while (list.From(-1).size() < size_t(frames)) list.record.WaitForFrames(list.record.Frames().size() + 1);
    }
    list.Close();
    std::vector<int> lumas;
    for (const Shown& frame : list.From(1)) lumas.push_back(frame.edge);
    // From black to 200 in 20 frames is a step of about 9. The limit allows frames that went by
    // during a call, but no jump to one of the sides.
    for (size_t i = 1; i < lumas.size(); ++i)
        ASSERT_LE(std::abs(lumas[i] - lumas[i - 1]), 30) << i << " of " << testing::PrintToString(lumas);
}

// In the fade from the background, from one item to the next, and to the background.
TEST(Transition, AStopOrStartThatIsTakenBackAtOnceLeavesTheFadeAsItWas) {
    for (const int where : {1, 2, 3}) {
        SCOPED_TRACE(where);
        MixingList list;
        list.SetBackground(Grey(100, 0, 250));
        for (int luma : {200, 100})
            list.Describe(list.AddFading(Grey(luma, 0, 100), "out=1.2"), "transition_out", {{"time", "0.8"}});
        // One helper for both directions, so that the pair of calls can be made in either order.
        const auto act = [&](bool stops) { stops ? list.file->FilePlayStop(0) : list.Start(); };
        // In the third case the list is first stopped in the middle of an item, to get a fade to
        // the background at all.
        list.onShown = [&, stops = where == 3, once = true](size_t) mutable {
            const size_t since = list.From(-1).size();
            if (list.Switches() == 2 && since == 25 && std::exchange(stops, false)) {
                act(true);
            } else if (list.Switches() == (where == 1 ? 2u : 3u) && since == 6 && std::exchange(once, false)) {
                // Two calls in the same frame that cancel each other: stop and start while the
                // list plays, start and stop while it fades to the background.
                act(where != 3);
                act(where == 3);
            }
        };
        list.StartFromBackground(where == 3 ? "stop 0.000" : "EOL");
        while (list.Switches() < 5) std::this_thread::yield();
        list.Lumas(-1);
        const std::vector<Shown> frames = list.From(0);
        // The fades move by 5 per frame. Had the pair begun a new one from either side, the luma
        // would jump.
        for (size_t i = 1; i < frames.size(); ++i) EXPECT_LE(std::abs(frames[i].edge - frames[i - 1].edge), 6) << i;
    }
}

// After a stop, and behind breaks that are shorter than their fades. Where those sound too, the sum stays the same.
TEST(Transition, AFilmThatComesBackWhileItFadesOutGoesOnAsLoudAsItWas) {
    const struct {
        // The number of breaks, their sound, and the lowest level that may be heard. With silent
        // breaks the film falls to half by the tenth frame and then rises again, hence 4000;
        // breaks with the same 8000 fill the gap.
        int breaks, sound, least;
    } cases[] = {{0, 0, 4000}, {1, 0, 4000}, {1, 8000, 8000}, {2, 8000, 8000}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.breaks) + " of " + std::to_string(c.sound));
        const bool stops = c.breaks == 0;
        MixingList list;
        list.SetBackground(Grey(100, 0, 250));
        const ComPtr<IZItem> film = list.AddFading(Grey(200, 8000, 100));
        list.Describe(film, "transition_out", {{"time", "0.8"}});
        const BStr awaited(u"out=0.4 read_file.max_wait=3600000");    // else the item goes on while they open slowly
        for (int i = 0; i < c.breaks; ++i) {
            ComPtr<IZItem> pause;
            film.As<IZBreaks>()->BreaksAdd(1, nullptr, BStr(Grey(50, c.sound, 40)), awaited, pause.Put());
            list.Describe(pause, "transition_in", {{"time", "0.8"}});
        }
        list.onShown = [&, stopped = !stops, back = !stops](size_t) mutable {
            const size_t since = list.From(-1).size();
            // Stops after the fade-in and starts again ten frames into the fade-out. With breaks
            // both flags begin as done, and the breaks themselves do the leaving and coming back.
            if (list.State() == eZS_Running && since == 25 && !std::exchange(stopped, true))
                list.file->FilePlayStop(0);
            else if (list.State() == eZS_Stopped && stopped && since == 10 && !std::exchange(back, true))
                list.startsNext = true;
        };
        list.StartFromBackground();
        // The index of the film's first turn. Behind it come the breaks or the stop, its return,
        // and the background at the end.
        std::vector<Shown> frames = list.From(stops ? -4 : -3 - c.breaks);
        frames.resize(60);
        // The 20 frames of the film's fade-in and one more, in which the sound is still rising.
        frames.erase(frames.begin(), frames.begin() + 21);    // its own fade-in
        int least = 8000, most = 0;
        for (const Shown& frame : frames)
            for (int sample : frame.sound) {
                least = std::min<int>(least, sample);
                most = std::max<int>(most, sample);
            }
        EXPECT_NEAR(least, c.least, 500);
        EXPECT_NEAR(most, 8000, 100);
        // A film that came back from silence, or at once at full level, would step by thousands.
        EXPECT_LE(LargestStep(frames), 60);
    }
}

// It ends as it fades out into a break, or before the item between its two turns; also while it still fades in.
TEST(Transition, AFilmThatHasEndedComesBackOutOfSilence) {
    enum Way { kBreak, kAgain, kAgainBelowAnother };
    for (const Way way : {kBreak, kAgain, kAgainBelowAnother}) {
        MixingList list;
        // In the third case the film is still fading in over another item when it ends.
        if (way == kAgainBelowAnother) list.Add(Grey(50, 0, 100), "out=0.4");
        const ComPtr<IZItem> film = list.AddFading(Grey(200, 8000, 15));
        ComPtr<IZItem> between, again;
        if (way == kBreak) {
            film.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(Grey(100, 0, 40)), u"out=0.4 read_file.max_wait=3600000",
                                           between.Put());
            list.Describe(between, "transition_in", {{"time", "0.8"}});
        } else {
            list.AddFading(Grey(100, 0, 40), "out=0.4");
            // The same item a second time, behind the one between.
            ASSERT_EQ(list.playlist->PlaylistAdd(film.Get(), nullptr, nullptr, nullptr, again.Put()), S_OK);
            list.Describe(again, "transition_in", {{"time", "0.8"}});
        }
        list.PlayToEnd();
        const std::vector<Shown> frames = list.From(-1);
        ASSERT_GE(frames.size(), 4u) << way;
        // A film that has run out has no sound left to go on with, so its return is an ordinary
        // fade from zero: frame i ends at 8000 * (i + 1) / 20. Four frames are what remains of the
        // 15 behind the break.
        for (int i = 0; i < 4; ++i) EXPECT_NEAR(frames[i].sound.back(), 400 * (i + 1), 8) << way << ' ' << i;
    }
}

// After a stop under which another film still fades out, and in a loop of short items.
TEST(Transition, WhatComesBackIsHeardOnceAndLeavesOthersTheirSound) {
    for (const bool stops : {true, false}) {
        MixingList list;
        list.Set("loop", "true");
        list.SetBackground(Grey(100, 0, 250));
        const ComPtr<IZItem> first = list.Add(Grey(200, 8000, 100), stops ? "out=1" : "playlist");
        if (!stops) first.As<IZFile>()->FileInOutSet(0, 1);
        const ComPtr<IZItem> others[] = {list.Add(Grey(100, 0, 100), stops ? "" : "out=0.4"),
                                         list.Add(Grey(50, 0, 100), "out=0.4")};
        // Two seconds are longer than the items are on air here, so several fades overlap.
        for (const ComPtr<IZItem>& item : {first, others[0], others[1]})
            for (const char* fade : {"transition_in", "transition_out"}) list.Describe(item, fade, {{"time", "2"}});
        list.onShown = [&, stopped = !stops, back = !stops](size_t) mutable {
            const size_t since = list.From(-1).size();
            // The third switch is that to the second item, with the first film still fading out
            // below it.
            if (list.State() == eZS_Running && list.Switches() == 3 && since == 8 && !std::exchange(stopped, true))
                list.file->FilePlayStop(0);
            else if (list.State() == eZS_Stopped && stopped && since == 5 && !std::exchange(back, true))
                list.startsNext = true;
        };
        list.StartFromBackground("switch to");
        while (list.Switches() < 5) std::this_thread::yield();
        while (list.From(4).size() < 10) std::this_thread::yield();
        list.Close();
        const std::vector<Shown> frames = list.From(2);
        for (size_t i = 1; i < frames.size(); ++i)
            for (const int sample : frames[i].sound)
                ASSERT_NEAR(sample, frames[i - 1].sound.back(), 2000) << stops << ' ' << i;
    }
}

TEST(Transition, AnItemFadesToTheBackgroundByEveryRuleThatStopsTheList) {
    // Each rule ends the first item by stopping the list before the second one has been shown.
    const struct {
        const char* lastEvent;
        void (*set)(MixingList&, IZProps* first, IZProps* second);
    } rules[] = {
        {"stop 0.000", [](MixingList&, IZProps* first, IZProps*) { first->PropsSet(u"stop_out", u"true"); }},
        {"stop 5.000", [](MixingList&, IZProps*, IZProps* second) { second->PropsSet(u"stop_in", u"5"); }},
        {"stop 0.000", [](MixingList& list, IZProps*, IZProps*) { list.Set("playlist.on_next", "stop"); }},
        {"EOF",
         [](MixingList& list, IZProps*, IZProps* second) {
             list.Set("object::schedule_waitstart", "skip");
             const Z_DATETIME time{0, 0, 0, 13, 0, 0, 0};
             QueryFor<IZItem>(second)->ItemStartTimeSet(&time, eZST_Specified);
         }},
    };
    TestClock clock;
    for (const auto& rule : rules)
        for (const bool nextFades : {false, true}) {    // which hasn't been seen yet
            SCOPED_TRACE(std::to_string(&rule - rules) + (nextFades ? ", the next one" : ""));
            MixingList list;
            list.SetBackground(Grey(100, 0, 250));
            const ComPtr<IZItem> first = list.Add(Grey(200, 0, 50), "out=0.4"), second = list.Add(Grey(50, 0, 50));
            list.Describe(nextFades ? second : first, "transition_out", {{"time", "0.8"}});
            rule.set(list, first.As<IZProps>().Get(), second.As<IZProps>().Get());
            list.StartFromBackground(rule.lastEvent);
            list.record.WaitForEvent("switch to", 3);
            // The fade out belongs to the item that was on air. One described for the second item,
            // which hasn't been seen, must not be used, and the background comes with a cut.
            EXPECT_EQ(list.Lumas(-1), nextFades ? kCut : kDown);
            // The list stands at the second item, where the next start would go on.
            EXPECT_EQ(list.Index(), 1);
        }
}

// The film that is left has two pictures for each frame of the list, and ends between them. The fade takes so long that
// it is seen and heard alone: pictures and samples carry their numbers.
TEST(Transition, TheOldFilmStaysInTimeBehindAnOutPointBetweenTwoFrames) {
    // Luma 16 + 4 * N for picture N, and samples whose value is their own number.
    const std::string film = MakeClip({.name = "counted.mkv",
                                       .frames = 50,
                                       .rate = 50,
                                       .width = 64,
                                       .height = 48,
                                       .video = "-vf geq=lum=16+4*N:cb=128:cr=128 -c:v ffv1",
                                       .channels = 1,
                                       .sound = "-af aeval=n/32768 -c:a pcm_s16le"});
    MixingList list;
    list.SetOutput({.sampleRate = 48000});
    // 0.22 seconds are 5.5 frames of the list, and 11 pictures of the film.
    list.Add(film, "out=0.22");
    list.Describe(list.Add(Grey(16, 0, 50)), "transition_in", {{"time", "100000"}});
    list.PlayToEnd();
    const std::vector<Shown> frames = list.From(0);
    ASSERT_GE(frames.size(), 16u);
    for (int i = 0; i < 16; ++i) {
        // Two pictures per frame make a step of 8, also over the out point.
        EXPECT_NEAR(frames[i].edge, 16 + 8 * i, 2) << i;
        // Frame i begins with sample 1920 * i. Sixteen frames hold 30720 samples, which a 16-bit
        // value can still count.
        EXPECT_NEAR(frames[i].sound.at(400), 1920 * i + 400, 40) << i;
    }
}

// Each picture is brighter than the one before it by 4, and the next item is hardly seen yet.
TEST(Transition, LosesNoPictureWhereAnOutPointIsSetBehindThePlaceOnAir) {
    for (const bool hasBreak : {false, true}) {
        MixingList list;
        list.SetOutput({.sampleRate = 48000});
        const ComPtr<IZItem> film = list.Add(Patterned(25, "16+4*N", "")), next = list.Add(Grey(16, 0, 50));
        ComPtr<IZItem> pause;
        if (hasBreak)
            film.As<IZBreaks>()->BreaksAdd(1.2, nullptr, BStr(Grey(16, 0, 50)), u"read_file.max_wait=3600000",
                                           pause.Put());
        // So long a fade that the film is seen practically alone.
        list.Describe(hasBreak ? pause : next, "transition_in", {{"time", "100000"}});
        list.onShown = [&](size_t number) {
            // At frame 10 the film is already 0.4 seconds in, past the new out point at 0.2, and
            // is left at once.
            if (number == 10) film->FileInOutSet(0, 0.2);
        };
        ASSERT_EQ(list.Start(), S_OK);
        while (list.Switches() < 2 || list.From(1).size() < 5) std::this_thread::yield();
        const std::vector<Shown> frames = list.From(0);
        // The luma must rise on from where the film is, without going back to the out point or
        // skipping a picture.
        for (int i = 0; i < 16; ++i) EXPECT_NEAR(frames.at(i).edge, 16 + 4 * i, 2) << i;
    }
}

// Each picture is brighter than the one before it by 4.
TEST(Transition, AFeedLosesNoPictureWhereItsTimeIsOver) {
    stream_server::Server sender(
        ReadWholeFile(MakeClip({.name = "feed.ts",
                                .frames = 50,
                                .width = 64,
                                .height = 48,
                                .video = "-vf geq=lum=16+4*N:cb=128:cr=128 -c:v mpeg2video -q:v 1"})),
        false);
    MixingList list;
    // The duration is over after ten frames, and the feed goes on inside the fade.
    list.Add(sender.Url(), "duration=0.4");
    list.Describe(list.Add(Grey(16, 0, 10)), "transition_in", {{"time", "20"}});
    list.PlayToEnd();
    const std::vector<Shown> frames = list.From(0);
    ASSERT_GE(frames.size(), 18u);
    // A repeated picture would give 0 and a lost one 8.
    for (size_t i = 1; i < 18; ++i) EXPECT_NEAR(frames[i].edge - frames[i - 1].edge, 4, 2) << i;
}

// The same, with fades of 20 seconds that hardly change it.
TEST(Transition, LosesNoPictureWhereAStopOrTheListEnds) {
    const std::string rising = MakeClip({.name = "rising.mkv",
                                         .frames = 60,
                                         .width = 64,
                                         .height = 48,
                                         .video = "-vf geq=lum=16+4*N:cb=128:cr=128 -c:v ffv1"});
    enum Way { kStop, kListEnd, kNestedListEnd };
    for (const Way way : {kStop, kListEnd, kNestedListEnd}) {
        MixingList list;
        list.SetBackground(way == kStop ? rising : Grey(16, 0, 250));
        // Indexed by the enumeration above, so the order of the two must agree.
        const char* params[] = {"out=0.4", "out=0.4", "playlist"};
        const ComPtr<IZItem> first = list.Add(way == kStop ? Grey(16, 0, 5) : rising, params[way]);
        const ComPtr<IZItem> next = list.Add(Grey(16, 0, 50));
        for (const char* fade : {"transition_in", "transition_out"}) list.Describe(next, fade, {{"time", "20"}});
        if (way == kStop)
            next.As<IZProps>()->PropsSet(u"stop_in", u"0.4");
        else if (way == kListEnd)
            list.Set("out", "0.8");
        else
            first.As<IZFile>()->FileInOutSet(0, 0.4);
        list.StartFromBackground();
        // The switch from which the rising film is seen: as the background after the stop, or as
        // the first item.
        const int from = way == kStop ? 2 : 1;
        while (list.From(from).size() < 30) list.record.WaitForFrames(list.record.Frames().size() + 1);
        const std::vector<Shown> frames = list.From(from);
        // Thirty frames reach well beyond 0.4 seconds, where the film is left, so the passage into
        // the fade is included.
        for (size_t i = 1; i < 30; ++i) EXPECT_NEAR(frames[i].edge - frames[i - 1].edge, 4, 2) << way << ' ' << i;
    }
}

TEST(Transition, APauseAtTheStartOfAnItemShowsItsPicture) {
    const char* const rules[] = {"schedule_waitstart=pause-in", "pause_in=true", "pause_in=60", "a command"};
    for (const char* rule : rules) {
        TestClock clock;
        MixingList list;
        list.Add(Grey(200, 8000, 50), "out=0.4");
        // Behind the old film and before the new one, so the pause begins with the new item.
        if (rule == rules[3]) list.playlist->PlaylistCommandAdd(u"pause", u"60");
        const ComPtr<IZItem> next = list.AddFading(Grey(100, 0, 30));
        // The command case has no property to set. Comparing pointers is enough, since rule is a
        // copy of an element of the array.
        if (rule != rules[3]) next.As<IZProps>()->PropsSet(u"", BStr(rule));
        const Z_DATETIME time{0, 0, 0, 13, 0, 0, 0};
        if (rule == rules[0]) next->ItemStartTimeSet(&time, eZST_Specified);
        ASSERT_EQ(list.Start(), S_OK);
        while (list.Switches() < 2) std::this_thread::yield();
        while (list.From(-1).size() < 5) list.record.WaitForFrames(list.record.Frames().size() + 1);
        EXPECT_EQ(list.State(), eZS_Paused) << rule;
        // A pause in the first frame of the fade would show the old film with luma 200. Instead
        // the new picture must stand there in full.
        for (const Shown& frame : list.From(-1)) EXPECT_EQ(frame.edge, 100) << rule;
    }
}

TEST(Transition, WhatTakesOverInAPauseShowsItsPicture) {
    using Act = void (*)(IZPlaylist&);
    for (const Act act : {Act([](IZPlaylist& list) { list.PlaylistRemoveByIndex(0, 0); }),
                          Act([](IZPlaylist& list) { list.PlaylistPosSet(1, 0, 0); })})
        for (const auto& [isNested, isInBreak] :
             {std::pair(false, false), std::pair(false, true), std::pair(true, false), std::pair(true, true)}) {
            MixingList list;
            // The list whose items are changed: this one or the one nested in it.
            ComPtr<IUnknown> inner = list.playlist;
            if (isNested) list.Add({}, "playlist")->ItemInnerGet(inner.Put());
            const ComPtr<IZPlaylist> changed = inner.As<IZPlaylist>();
            changed.As<IZProps>()->PropsSet(u"setpos_transition", u"true");
            ComPtr<IZItem> film, next;
            changed->PlaylistAdd(nullptr, BStr(Grey(200, 8000, 50)), u"", nullptr, film.Put());
            changed->PlaylistAdd(nullptr, BStr(Grey(100, 0, 30)), u"", nullptr, next.Put());
            list.Describe(next, "transition_in", {{"time", "0.8"}});
            // What is on air when the pause comes: the film or its break, told apart by their
            // lumas.
            const int luma = isInBreak ? 40 : 200;
            if (isInBreak) film.As<IZBreaks>()->BreaksAdd(0.2, nullptr, BStr(Grey(luma, 8000, 50)), u"", nullptr);
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForFrames(3);
            auto last = [&] {
                std::lock_guard hold(list.lock);
                return list.shown.back();
            };
            while (last().edge != luma) std::this_thread::yield();
            list.file->FilePlayPause(0);
            act(*changed.Get());
            while (last().edge == luma) std::this_thread::yield();
            // The first frame that differs must already be the next item's whole picture. A fade
            // that started would stand still in the pause and show a mixed luma.
            EXPECT_EQ(last().edge, 100);
            EXPECT_THAT(last().sound, testing::Each(0));
        }
}

// The item plays on while it fades out, yet nothing of it is lost.
TEST(Transition, IntoBreaksFromOneToTheNextAndBack) {
    MixingList list;
    list.Set("loop", "true");
    const ComPtr<IZItem> owner = list.AddFading(Grey(200, 8000, 75), "", "barn");
    ComPtr<IZItem> first, second;
    // Both breaks stand at 0.4 and so follow each other, each for one second.
    const BStr awaited(u"out=1 read_file.max_wait=3600000");    // else the item goes on while they open slowly
    owner.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(Grey(100, 0, 50)), awaited, first.Put());
    owner.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(Grey(40, 0, 25)), awaited, second.Put());
    list.Describe(first, "transition_in", {{"time", "0.8"}});
    for (const auto& item : {first, second}) list.Describe(item, "transition_out", {{"time", "0.8"}});
    list.Start();
    list.record.WaitForEvent("switch to", 10);
    list.Close();
    // A pass has four switches: owner, first break, second break, and back to the owner. The
    // second pass proves that the loop finds everything as before.
    for (int pass : {0, 4}) {
        EXPECT_EQ(list.Lumas(pass + 1), kDown) << pass;
        EXPECT_NEAR(list.From(pass + 1)[10].sound.front(), 4000, 8);
        // From 100 to 40 by 3 per frame, then from 40 back to 200 by 8.
        EXPECT_THAT(list.Lumas(pass + 2), ElementsAre(100, 85, 70, 55, 40));
        EXPECT_THAT(list.Lumas(pass + 3), ElementsAre(40, 80, 120, 160, 200));
        const auto length = [&](int n) { return list.entries[n + 1] - list.entries[n]; };
        EXPECT_EQ(length(pass), 11u);
        // Eleven of the owner's 75 pictures come before the breaks and the other 64 behind them,
        // although the owner also played during the first fade.
        EXPECT_EQ(length(pass + 3), 75u - 11);
    }
}

TEST(Transition, AnItemMayEndWhileItFadesIntoItsBreak) {
    for (const bool atOutPoint : {true, false}) {
        MixingList list;
        // Fifteen frames, by an out point or by the end of the media. The fade into the break
        // begins at 0.4 seconds and would need ten more than the item has left.
        const ComPtr<IZItem> owner = list.Add(Grey(200, 0, atOutPoint ? 50 : 15), atOutPoint ? "out=0.6" : "");
        ComPtr<IZItem> pause;
        owner.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(Grey(100, 0, 30)), nullptr, pause.Put());
        list.Describe(pause, "transition_in", {{"time", "0.8"}});
        list.Add(Grey(50, 0, 5));
        list.PlayToEnd();
        EXPECT_EQ(list.Lumas(1), kDown) << atOutPoint;
        EXPECT_EQ(list.From(-2).size(), 4u + 5) << "what follows the break in the item, and the next one";
        // The return shows what was left of the item, before the next one with luma 50.
        EXPECT_EQ(list.From(-2).front().edge, 200);
        EXPECT_EQ(list.From(-1).back().edge, 50);
    }
}

// Each picture is brighter than the one before it by 4, and all fade into black. The film stays in its item.
TEST(Transition, EveryFadeOutGoesOnPastTheOutPoint) {
    // The order matters: up to kStartTime the film fades to the background, and from kBreak on
    // into a break.
    enum Way { kStop, kCommand, kStartTime, kBreak, kBreakAtEnd };
    enum What { kFilm, kNestedList, kFilmThatGetsNews };
    // Goes through the 15 pairs of the two enumerations, three for each way.
    for (int n = 0; n < 3 * (kBreakAtEnd + 1); ++n) {
        const auto way = static_cast<Way>(n / 3);
        const auto what = static_cast<What>(n % 3);
        SCOPED_TRACE(testing::Message() << way << " of " << what);
        TestClock clock;
        MixingList list;
        if (way < kBreak) list.SetBackground(Grey(16, 0, 250));
        const ComPtr<IZItem> film = list.Add(MakeClip({.name = "brighter.mkv",
                                                       .frames = 50,
                                                       .width = 64,
                                                       .height = 48,
                                                       .video = "-vf geq=lum=16+4*N:cb=128:cr=128 -c:v ffv1",
                                                       .channels = 1,
                                                       .sound = "-af aeval=8000/32768 -c:a pcm_s16le"}),
                                             what == kNestedList ? "playlist" : "out=0.6");
        if (what == kNestedList) {
            ComPtr<IZItem> inner;
            film.As<IZPlaylist>()->PlaylistGetByIndex(0, nullptr, nullptr, inner.Put());
            inner->FileInOutSet(0, 0.6);
            film.As<IZProps>()->PropsSet(u"loop", u"false");
        }
        list.Describe(film, "transition_out", {{"time", "0.8"}});
        ComPtr<IZItem> other;
        if (way == kCommand) list.playlist->PlaylistCommandAdd(u"stop", u"60", nullptr, nullptr, other.Put());
        // The break comes at 0.5 seconds, before the end of the film, or exactly at its end at
        // 0.6.
        if (way >= kBreak)
            film.As<IZBreaks>()->BreaksAdd(way == kBreak ? 0.5 : 0.6, nullptr, BStr(Grey(16, 0, 30)), nullptr,
                                           other.Put());
        const ComPtr<IZItem> next = list.Add(Grey(50, 0, 5));
        const Z_DATETIME time{0, 0, 0, 13, 0, 0, 0};
        if (way == kStartTime) next->ItemStartTimeSet(&time, eZST_Specified);
        const int fade = way < kBreak ? 2 : 1;    // the start leaves the background
        std::future<HRESULT> news;
        list.onShown = [&, once = way == kStop](size_t) mutable {
            if (list.State() == eZS_Running && list.From(-1).size() == 10 && std::exchange(once, false))
                list.file->FilePlayStop(0);
            if (what != kFilmThatGetsNews || list.Switches() <= size_t(fade) || list.From(fade).size() < 5) return;
            // The film gets its news while it fades out, in another thread, so that the frames go
            // on. The fade must not change its picture for them.
            if (!news.valid())
                news = std::async(std::launch::async, [film, path = Grey(100, 0, 5)] {
                    return film->FileNameSet(BStr(path), u"change_type=break");
                });
            if (list.From(fade).size() < 20) news.wait_for(std::chrono::milliseconds(30));    // so they open meanwhile
        };
        ASSERT_EQ(list.Start(), S_OK);
        while (list.Switches() <= size_t(fade) || list.From(fade).size() < 20) std::this_thread::yield();
        const std::vector<Shown> frames = list.From(fade);
        const int first = frames[0].edge - 16;
        // Four times the number of pictures shown before the fade: 10 up to the stop, 13 up to the
        // break at 0.5 seconds and 15 up to the out point.
        EXPECT_NEAR(first, way == kStop ? 40 : way == kBreak ? 52 : 60, 4);
        for (int i = 0; i < 20; ++i) {
            // The film goes on getting brighter while its share shrinks. With a first value of 60,
            // frame 10 is 16 + (60 + 40) * 10 / 20 = 66; a picture that stood still would give 46.
            EXPECT_NEAR(frames[i].edge, 16 + (first + 4 * i) * (20 - i) / 20, 2) << i;
            EXPECT_NEAR(frames[i].sound.front(), 8000 * (20 - i) / 20, 8) << i;
        }
    }
}

// The same film, each picture brighter by 2. The next start begins at the new position.
TEST(Transition, APositionIsNotSeenWhereTheStoppedFilmStillFadesOut) {
    using Act = void (*)(MixingList&, IZFile* film);
    // Several ways to move the stopped film to 2.4 seconds: a position, a detour over another
    // item, and in points of the list and of the item.
    const Act acts[] = {
        [](MixingList& list, IZFile*) { list.playlist->PlaylistPosSet(0, 2.4, 0); },
        [](MixingList& list, IZFile*) {
            for (int item : {1, 0}) list.playlist->PlaylistPosSet(item, item ? 0 : 2.4, 0);
        },
        [](MixingList& list, IZFile*) { list.file->FileInOutSet(2.4, 0); },
        [](MixingList&, IZFile* film) { film->FileInOutSet(2.4, 0); },
    };
    for (const Act& act : acts) {
        SCOPED_TRACE(&act - acts);
        MixingList list;
        list.SetBackground(Grey(16, 0, 250));
        const ComPtr<IZItem> film = list.Add(MakeClip({.name = "slowly.mkv",
                                                       .frames = 100,
                                                       .width = 64,
                                                       .height = 48,
                                                       .video = "-vf geq=lum=16+2*N:cb=128:cr=128 -c:v ffv1"}));
        list.Describe(film, "transition_out", {{"time", "0.8"}});
        list.Add(Grey(50, 0, 5));
        list.onShown = [&, stopped = false, moved = false](size_t) mutable {
            const size_t since = list.From(-1).size();
            if (list.State() == eZS_Running && since == 10 && !std::exchange(stopped, true))
                list.file->FilePlayStop(0);
            else if (list.State() == eZS_Stopped && stopped && since == 5 && !std::exchange(moved, true))
                act(list, film.As<IZFile>().Get());
        };
        list.StartFromBackground("stop 0.000");
        list.Lumas(-1);
        const std::vector<Shown> frames = list.From(-1);
        const int first = frames[0].edge - 16;
        EXPECT_NEAR(first, 20, 2);
        // The pictures must go on from where the film was stopped, picture 10, and not jump to
        // picture 60.
        for (int i = 0; i < 20; ++i) EXPECT_NEAR(frames[i].edge, 16 + (first + 2 * i) * (20 - i) / 20, 2) << i;
        list.StartFromBackground();
        // The new position counts from the next start on: 2.4 seconds are picture 60, with luma 16
        // + 2 * 60 = 136.
        EXPECT_EQ(list.From(-3).front().edge, 16 + 2 * 60);
    }
}

TEST(Transition, AnItemThatEndsAfterAStopMovesTheListOn) {
    for (const bool isNested : {false, true}) {
        MixingList list;
        list.SetBackground(Grey(100, 0, 250));
        const ComPtr<IZItem> item =
            isNested ? list.Add(Grey(200, 0, 15), "playlist") : list.Add(Grey(200, 0, 50), "out=0.6");
        if (isNested) item.As<IZProps>()->PropsSet(u"loop", u"false");
        list.Describe(item, "transition_out", {{"time", "0.8"}});
        list.Add(Grey(50, 0, 5));
        list.listener->onFrame = [&, once = true](const Record::Entry&) mutable {
            if (list.State() == eZS_Running && list.From(-1).size() == 10 && std::exchange(once, false))
                list.file->FilePlayStop(0);
        };
        list.StartFromBackground("stop 0.000");
        EXPECT_EQ(list.Lumas(-1), kDown);
        while (list.Index() != 1) std::this_thread::yield();
        list.StartFromBackground();
        EXPECT_EQ(list.From(-2).front().edge, 50);
    }
}

// Whether the next start comes in that fade or behind it. What the film hadn't shown by then plays first.
TEST(Transition, AFilmThatHasFadedOutPastItsEndDoesntComeAgain) {
    enum More { kNothing, kBreak, kQueuedFilm };
    // What is added to the film, and the luma with which the next start must begin. Film,
    // addition, next item and background have 200, 150, 50 and 100.
    const struct {
        const char* params;
        int frames;
        More more;
        int first;    // luma behind the start
    } cases[] = {{"out=0.6", 50, kNothing, 50},
                 {"", 15, kNothing, 50},
                 {"out=0.6", 50, kBreak, 150},
                 {"playlist", 15, kBreak, 150},
                 {"out=0.6", 50, kQueuedFilm, 200}};    // behind the picture at which its film was left
    for (const auto& c : cases)
        for (const size_t startsAt : {10, 25}) {
            SCOPED_TRACE(testing::Message() << &c - cases << " at " << startsAt);
            MixingList list;
            list.SetBackground(Grey(100, 0, 250));
            const ComPtr<IZItem> film = list.Add(Grey(200, 0, c.frames), c.params);
            film.As<IZProps>()->PropsSet(u"loop", u"false");
            list.Describe(film, "transition_out", {{"time", "0.8"}});
            const std::string more = Grey(150, 0, 5);
            // At 0.5 seconds, which hasn't been reached after ten frames. The break counts as not
            // shown and has to come first.
            if (c.more == kBreak) film.As<IZBreaks>()->BreaksAdd(0.5, nullptr, BStr(more), nullptr, nullptr);
            list.Add(Grey(50, 0, 5));
            std::atomic<size_t> start{0};
            list.onShown = [&, queues = c.more == kQueuedFilm, stops = true](size_t) mutable {
                const size_t since = list.From(-1).size();
                if (list.State() == eZS_Running && since == 5 && std::exchange(queues, false)) {
                    const auto queue = [&] { return film->FileNameSet(BStr(more), u"change_type=next"); };
                    EXPECT_EQ(std::async(std::launch::async, queue).get(), S_OK);
                } else if (list.State() == eZS_Running && since == 10 && std::exchange(stops, false)) {
                    list.file->FilePlayStop(0);
                } else if (list.State() == eZS_Stopped && !stops && since == startsAt && start == 0) {
                    // The number of switches so far is the index of the one that the start will
                    // bring. Stored before the start is asked for, it also ends this branch.
                    start = list.Switches();
                    list.startsNext = true;
                }
            };
            list.StartFromBackground();
            const std::vector<Shown> frames = list.From(static_cast<int>(start));
            EXPECT_EQ(frames.front().edge, c.first);
            const auto isMore = [](const Shown& frame) { return frame.edge == 150; };
            // Neither lost nor invented: the added film is seen if there is one.
            EXPECT_EQ(std::ranges::any_of(frames, isMore), c.more != kNothing);
        }
}

TEST(Transition, APauseHoldsBothSides) {
    for (const bool atEnd : {true, false}) {
        MixingList list;
        // 26 pictures, and the fade needs those from 5 to 24. A film that ran on during the pause
        // would be out of sound long before the end.
        const ComPtr<IZItem> first = list.Add(Grey(200, 8000, 26), "out=0.2");
        if (atEnd) first.As<IZProps>()->PropsSet(u"pause_out", u"true");
        list.AddFading(Grey(100, 0, 30));
        list.onShown = [&](size_t number) {
            if (number == 10 && !atEnd) list.file->FilePlayPause(0);
        };
        list.Start();
        list.record.WaitForFrames(60);
        // A second start goes on from the pause.
        list.PlayToEnd();
        std::vector<Shown> frames = list.From(-1);
        // Removes the repeats that the pause has made, as neighbours with the same luma become
        // one.
        frames.erase(std::unique(frames.begin(), frames.end(), [](auto& a, auto& b) { return a.edge == b.edge; }),
                     frames.end());
        // Twenty different steps of the fade and the new film alone behind them. A side that had
        // moved in the pause would change the count.
        ASSERT_EQ(frames.size(), 21u) << atEnd;
        // 8000 * (1 - 18 / 20) = 800: the old film's sound is still there near the end.
        EXPECT_NEAR(frames[18].sound.front(), 800, 8) << atEnd;
    }
}

TEST(Transition, ASpeedSetInAPauseMovesNeitherSide) {
    MixingList list;
    list.Add(Grey(200, 8000, 50), "out=0.4");
    list.AddFading(Grey(100, 0, 50));
    list.onShown = [&](size_t number) {
        // Frame 20 lies ten frames into the fade, so a movement of either side would change the
        // luma.
        if (number == 20) list.file->FilePlayPause(0);
    };
    ASSERT_EQ(list.Start(), S_OK);
    while (list.State() != eZS_Paused) std::this_thread::yield();
    const auto look = [&] {
        // Eight more frames, so that what a change of speed does has time to be seen.
        list.record.WaitForFrames(list.record.Frames().size() + 8);
        return list.From(0).back().edge;
    };
    const int held = look();
    // Faster, slower and backwards, with the normal speed in between.
    for (const double rate : {2.0, 1.0, 0.5, 1.0, -1.0, 1.0}) {
        list.file->FileRateSet(rate);
        EXPECT_EQ(look(), held) << rate;
    }
}

// Though that comes before the transition into the item is over.
TEST(Transition, APauseBehindAnItemHoldsItsWholePicture) {
    const char* const rules[] = {"pause_out=true", "schedule_waitstart=pause-out", "playlist"};
    for (const char* rule : rules) {
        SCOPED_TRACE(rule);
        TestClock clock;
        MixingList list;
        list.Add(Grey(200, 8000, 50), "out=0.2");
        const bool isNested = rule == rules[2];
        // The item lasts five frames in each case, so the pause at its end comes after a quarter
        // of the fade. The fade must run on under the pause up to the whole picture.
        const ComPtr<IZItem> item = list.AddFading(Grey(100, 0, isNested ? 5 : 50), isNested ? rule : "out=0.2");
        const ComPtr<IZItem> next = list.Add(Grey(50, 0, 5));
        const Z_DATETIME time{0, 0, 0, 13, 0, 0, 0};
        // Waiting for a start time concerns the next item, while the other rules belong to the
        // item itself.
        if (rule == rules[1]) next->ItemStartTimeSet(&time, eZST_Specified);
        (rule == rules[1] ? next : item).As<IZProps>()->PropsSet(u"", BStr(isNested ? rules[0] : rule));
        ASSERT_EQ(list.Start(), S_OK);
        while (list.Switches() < 2) std::this_thread::yield();
        EXPECT_EQ(list.Lumas(-1), kDown);
        while (list.From(-1).size() < 40) list.record.WaitForFrames(list.record.Frames().size() + 1);
        EXPECT_EQ(list.State(), eZS_Paused);
        const std::vector<Shown> frames = list.From(-1);
        // From frame 20 on the fade is over, and the picture has to stand at exactly 100.
        for (size_t i = 20; i < 40; ++i) EXPECT_EQ(frames[i].edge, 100) << i;
        EXPECT_NEAR(frames[10].sound.front(), 4000, 8);
        EXPECT_LE(LargestStep(frames), 8);
    }
}

TEST(Transition, WhatIsQueuedInAnItemThatFadesOutPlaysInItsNextTurn) {
    MixingList list;
    list.Set("setpos_transition", "true");
    const ComPtr<IZItem> item = list.Add(Grey(60, 0, 50));
    list.AddFading(Grey(100, 0, 50));
    list.onShown = [&](size_t number) {
        // Queued behind the film on air. The item is left five frames later, so the queued film
        // waits for the return in frame 40.
        if (number == 5) item->FileNameSet(BStr(Grey(200, 0, 10)), u"change_type=next");
        // The comparison serves as the index: item 1 at frame 10 and item 0 at frame 40.
        if (number == 10 || number == 40) list.playlist->PlaylistPosSet(number == 10, 0, 0);
    };
    list.PlayToEnd();
    EXPECT_EQ(std::ranges::count(list.From(0), 200, &Shown::edge), 10 + 1) << "and the next fade begins with it";
}

// From the frame's own thread and from a client's, also while that frame is paused.
TEST(Transition, EndsEarlyWhenTheListIsDisturbed) {
    using Act = void (*)(MixingList&);
    const Act acts[] = {
        [](MixingList& l) { l.playlist->PlaylistPosSet(1, 0.5, 0); },
        [](MixingList& l) { l.playlist->PlaylistPosSet(0, 0, 0); },
        [](MixingList& l) { l.playlist->PlaylistRemoveByIndex(0, 0); },
        [](MixingList& l) { l.playlist->PlaylistRemoveByIndex(1, 0); },
        [](MixingList& l) { l.file->FilePlayStop(0); },
        [](MixingList& l) { l.Close(); },
    };
    for (const Act& act : acts)
        for (const bool fromFrame : {true, false}) {
            SCOPED_TRACE(testing::Message() << &act - acts << (fromFrame ? " from a frame" : " in a pause"));
            MixingList list;
            list.Add(Grey(200, 8000, 50), "out=0.2");
            list.AddFading(Grey(100, 0, 30));
            list.Add(Grey(50, 0, 5));
            // Tells the test's thread that frame 10 has been handled, whether by the act or by the
            // pause.
            std::latch reached{1};
            list.onShown = [&](size_t number) {
                if (number != 10) return;
                // In the second case the frame just pauses the list, and the act follows from the
                // test's thread.
                fromFrame ? act(list) : void(list.file->FilePlayPause(0));
                reached.count_down();
            };
            list.Start();
            reached.wait();
            if (!fromFrame) act(list);
            // A closed list can't be played on; that case ends with having come this far.
            if (list.State() == eZS_Closed) continue;
            list.Start();
            list.record.WaitForEvent("EOL");
            // Whatever the act did, the list must still reach its last item.
            EXPECT_EQ(list.From(0).back().edge, 50);
        }
}

TEST(Transition, AnOldItemThatStallsStandsOnItsLastPictureInSilence) {
    // A static setting shared with the other tests, so the old value is kept and put back below,
    // before the checks that may leave the test.
    const std::chrono::milliseconds patient = RunningTransition::longestStall.exchange(kLongestStall);
    const auto released = std::make_shared<std::latch>(1);    // the old object may outlive the test
    const auto stall = [released](IZFrame* frame) {
        // Blocks the old film's thread from 0.5 seconds on, seven or eight frames into the fade
        // that starts at 0.2.
        if (Describe(frame).start > 0.5) released->wait();
    };
    MixingList list;
    const ComPtr<IZItem> first = list.Add(Grey(200, 8000, 50), "out=0.2");
    first.As<IZPlugins>()->PluginsAdd(ComPtr<IZPlugin>::Attach(new FrameWatcher(stall)).Get());
    list.AddFading(Grey(100, 0, 30));
    list.PlayToEnd();
    // Lets the blocked thread go on, so that the old object can come to its end.
    released->count_down();
    RunningTransition::longestStall = patient;
    // The pictures can't tell a standing film from a moving one here; they show that the fade
    // itself kept its pace.
    EXPECT_EQ(list.Lumas(-1), kDown);
    const std::vector<Shown> frames = list.From(-1);
    ASSERT_EQ(frames.size(), 30u);
    // Before the stall the old film is heard as usual: 8000 * (1 - 5 / 20).
    EXPECT_NEAR(frames[5].sound.front(), 6000, 8);
    // Its sound doesn't go on once the pictures stop coming, though a quarter of its level would
    // be left.
    EXPECT_EQ(frames[15].sound.back(), 0);
}

// Its object stays where it is, so the transition can't take it.
TEST(Transition, AClientMayCloseTheBackgroundThatFadesOut) {
    MixingList list;
    list.SetBackground(Grey(200, 0, 250));
    list.AddFading(Grey(100, 0, 30));
    list.onShown = [&](size_t) {
        // Six frames into the fade from the background, from within a frame.
        if (list.State() == eZS_Running && list.From(-1).size() == 6) list.background.As<IZObject>()->ObjectClose();
    };
    list.StartFromBackground();
    // The fade is as usual up to frame 5. With its old side gone it ends early, and from frame 10
    // on the new film is seen alone.
    EXPECT_THAT(list.Lumas(-2), ElementsAre(200, 175, 100, 100, 100));
}

}    // namespace
}    // namespace nolvaret
