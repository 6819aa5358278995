// Playing from one item to the next, up to the end of the list.
#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <functional>
#include <future>
#include <latch>
#include <map>
#include <thread>

#include "foundation/Timecode.h"
#include "tests/playlist/PictureRuns.h"

using namespace nolvaret;
using testing::AnyOf;
using testing::Contains;
using testing::ElementsAre;
using testing::IsSupersetOf;
using testing::Not;

namespace {

// The list's own time of a frame, carried as side data under a four-letter tag with the first
// letter in the lowest byte. Without the data, or if it hasn't the size of an int64_t, the result
// is -1. It is copied because the bytes need not be aligned for a 64-bit read.
int64_t ListTimeOf(IZFrame* frame) {
    int32_t size = 0;
    const uint8_t* data = nullptr;
    int64_t time = -1;
    if (SUCCEEDED(frame->FrameDataGet('P' | 'L' << 8 | 'R' << 16 | 'T' << 24, &size, &data)) && size == sizeof time)
        std::memcpy(&time, data, sizeof time);
    return time;
}

}    // namespace

TEST(PlaylistPlay, ShowsItsBackgroundUntilItIsStarted) {
    TestList list;
    // An empty list accepts the start but doesn't run: the call succeeds, the state stays stopped,
    // and frames of the background go on coming.
    EXPECT_EQ(list.Start(), S_OK);    // an empty list
    EXPECT_EQ(list.State(), eZS_Stopped);
    list.record.WaitForFrames(3);
    list.Add("red", "out=1");
    EXPECT_EQ(list.Start(), S_OK);
    EXPECT_EQ(list.State(), eZS_Running);
    list.record.WaitForEvent("EOF");
}

TEST(PlaylistPlay, NoFrameIsLostBetweenItems) {
    TestList list;
    list.Set("object::background", "");    // whose frames may come first
    list.Set("loop", "false");
    const std::string clip = MakeClip({.frames = 50});
    list.Add(clip);
    // From 0.4 to 1.4 s at 25 pictures a second are the pictures 10 to 34, so 25 frames follow the
    // 50 of the first item.
    list.Add(clip, "in=0.4 out=1.4");
    std::vector<int64_t> times;
    list.Watch([&](IZFrame* frame) {
        if (list.State() > eZS_Stopped) times.push_back(ListTimeOf(frame));
    });
    list.record.Forget();
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    // The numbers in the story count the frames between two events. The last "switch from" has no
    // "switch to" behind it, because without a background nothing follows the second item on air.
    EXPECT_THAT(list.Story(), ElementsAre("switch from", "switch to", "start", "50", "EOF", "switch from", "switch to",
                                          "25", "EOF", "switch from", "EOL"));
    auto frames = list.record.Frames();
    for (int i = 0; i < 75; ++i) {
        // Frame 50 is picture 10 of the second item and frame 74 is picture 34. The break flag
        // marks the first frame of an item, here 0 and 50, and no other.
        EXPECT_EQ(frames[i].number, i < 50 ? i : i - 40) << i;
        EXPECT_EQ(frames[i].flags & eZFF_Break, i == 0 || i == 50) << i;
        // In units of 100 ns a picture lasts 400000. Frame 50 has 20000000, two seconds, although
        // its own film is at 0.4 s there.
        EXPECT_EQ(times[i], i * 400'000) << i;    // across the items too
    }
    EXPECT_EQ(list.State(), eZS_Stopped);
    while (list.Index() != 0) std::this_thread::yield();    // it goes back to its start
}

// It works on each frame, so that the list always waits for it, at the ends of items too.
TEST(PlaylistPlay, AReaderThatSetsThePaceGetsEveryFrame) {
    TestList list;
    list.Set("active_frc", "1");
    list.Set("rate_control", "4");
    // An hour, far longer than the test, so the list waits for the reader and doesn't go on
    // without it.
    list.Set("pull_mode.wait_till_get", "3600000");    // ms
    list.Set("object::background", "");                // whose frames may come first
    list.Set("loop", "false");
    Z_VID_PROPS format{};
    format.eVideoFormat = eZVF_HD1080_25p;
    list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
    const std::string clip = MakeClip({.frames = 50});
    for (int i = 0; i < 10; ++i) list.Add(clip, "out=0.2");

    const auto source = list.playlist.As<IZSource>();
    int64_t reader = 0;
    // Asked once before the start with a reader of 0 and no place for a frame. The call makes the
    // reader known to the list and fills in the value that the loop passes on, so the first
    // pictures aren't missed.
    source->SourceFrameGetEx(&reader, 0, nullptr, eFGT_Sync);
    ASSERT_EQ(list.Start(), S_OK);
    std::vector<int> numbers;
    for (bool hasEnded = false; !hasEnded;) {
        // The end is looked up before the frames are fetched. The other way round, frames that
        // come between the last vain attempt and the event would be left behind. So one more round
        // of fetching follows once the end is known.
        hasEnded = testing::Value(list.record.Events(), Contains("EOL"));    // then there may still be some
        for (ComPtr<IZFrame> frame; source->SourceFrameGetEx(&reader, kSecond / 10, frame.Put(), eFGT_Sync) == S_OK;) {
            numbers.push_back(NumberOf(frame.Get()));
            SideDataGet(frame.Get(), "__crc32_");
        }
    }
    // Ten items of 0.2 s have five pictures each. A lost or doubled one at a seam changes the
    // count or shifts the remainder.
    ASSERT_EQ(numbers.size(), 50u);
    for (int i = 0; i < 50; ++i) EXPECT_EQ(numbers[i], i % 5) << i;
}

// Not as the list opens, and at a switch only that there is no frame yet.
TEST(PlaylistPlay, AReaderHearsOfTheEndBehindTheLastFrame) {
    TestList list;
    list.Set("object::background", "");
    list.Set("loop", "false");
    const std::string clip = MakeClip({.frames = 50});
    for (int i = 0; i < 3; ++i) list.Add(clip, "out=0.2");
    const auto source = list.playlist.As<IZSource>();
    int64_t reader = 0;
    source->SourceFrameGetEx(&reader, 0, nullptr, 100 << 8);    // keeps them all
    for (int pass = 0; pass < 2; ++pass) {
        ASSERT_EQ(list.Start(), S_OK);
        std::vector<int> numbers;
        // A call that brings no frame, as at a switch, goes round again, and the end of the media
        // alone leaves the loop. Told too early, it would cut the numbers short.
        for (HRESULT hr = S_OK; hr != Z_E_END_OF_MEDIA;) {
            ComPtr<IZFrame> frame;
            hr = source->SourceFrameGetEx(&reader, kSecond, frame.Put(), eFGT_Normal);
            if (hr == S_OK) numbers.push_back(NumberOf(frame.Get()));
        }
        EXPECT_THAT(numbers, ElementsAre(0, 1, 2, 3, 4, 0, 1, 2, 3, 4, 0, 1, 2, 3, 4)) << pass;
        // Events of the first pass are still in the record, so the second pass has to wait for the
        // second "EOL".
        list.record.WaitForEvent("EOL", pass + 1);
        list.file->FilePlayStop(0);
    }
}

TEST(PlaylistPlay, StartedAtItsEndItBeginsAgain) {
    const std::string clip = MakeClip({.frames = 50});
    // In and out points of the whole list, where 0 as an out point sets no limit. The items give
    // 10 + 10 pictures. Up to 0.6 s there are 15 of them, and from 0.2 s on there are 15 too.
    for (auto [in, out] : {std::pair{0.0, 0.0}, {0.0, 0.6}, {0.2, 0.0}}) {
        TestList list;
        list.Set("object::background", "");
        list.Set("loop", "false");
        list.Add(clip, "out=0.4");
        list.Add(clip, "in=1 out=1.4");
        list.file->FileInOutSet(in, out);
        // The list is started from within its own end event, once: the flag keeps the second "EOL"
        // from starting a third pass.
        list.listener->onEvent = [&, done = false](const std::string& event) mutable {
            if (event == "EOL" && !std::exchange(done, true)) list.Start();
        };
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL", 2);
        const auto frames = list.record.Frames();
        // Both passes must be alike, so the length of one is half of what was recorded, and each
        // frame is compared with its counterpart in the first half.
        const size_t pass = frames.size() / 2;
        EXPECT_GE(pass, 15u);
        for (size_t i = 0; i < frames.size(); ++i) EXPECT_EQ(frames[i].number, frames[i % pass].number) << in << out;
        list.Close();
    }
}

TEST(PlaylistPlay, OneItemRepeatsWithoutAGap) {
    TestList list;
    list.Set("object::background", "");    // whose frames may come first
    list.Add(MakeClip({.frames = 50}), "in=1 out=1.8");
    ASSERT_EQ(list.Start(), S_OK);
    // From 1 to 1.8 s are 20 pictures, 25 to 44. Four ends therefore mean at least 80 frames, and
    // a repeat or a gap at a seam would shift the numbers behind it.
    list.record.WaitForEvent("EOF", 4);
    auto frames = list.record.Frames();
    ASSERT_GE(frames.size(), 80u);
    for (int i = 0; i < 80; ++i) EXPECT_EQ(frames[i].number, 25 + i % 20) << i;
}

// The item loops until its picture 2 has been seen twice, so it plays two times. The break lies at
// 5 s, far behind the 0.2 s of the film, and plays behind its last picture. That gives two groups
// of five frames in a round, and "start loop" must come behind the break.
TEST(PlaylistPlay, TellsThatAnItemBeginsAgain) {
    for (const char* kind : {"", "playlist"}) {
        for (const bool hasBreak : {false, true}) {
            OnePass list;
            const ComPtr<IZItem> item = list.Add(MakeClip({.frames = 5}), kind);
            item.As<IZProps>()->PropsSet(u"loop", u"true");
            if (hasBreak)
                item.As<IZBreaks>()->BreaksAdd(5, nullptr, BStr(LongFilm()), BStr(Pictures(100, 104)), nullptr);
            // Picture 2 belongs to the film alone, as the break shows 100 to 104. The loop is
            // switched off in the middle of the second round, early enough for the end that
            // follows.
            list.listener->onFrame = [&, shown = 0](const Record::Entry& frame) mutable {
                shown += frame.number == 2;
                if (shown == 2) item.As<IZProps>()->PropsSet(u"loop", u"false");
            };
            list.Play();
            std::string story;
            for (const std::string& part : list.Story())
                if (part == "5" || part == "start loop") story += part + ' ';
            EXPECT_EQ(story, hasBreak ? "5 5 start loop 5 5 " : "5 start loop 5 ") << kind;
        }
    }
}

TEST(PlaylistPlay, ManyShortItemsInALoop) {
    TestList list;
    // 0.03 s is less than one picture of 0.04 s. Such items must neither stall the loop nor stop
    // it.
    for (const char* colour : {"red", "green", "blue"}) list.Add(colour, "out=0.03");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOF", 300);
    EXPECT_EQ(list.State(), eZS_Running);
}

TEST(PlaylistPlay, PassesOverWhatCantBeOpened) {
    TestList list;
    list.Set("object::background", "");    // whose frames may come first
    // Otherwise the missing file would be looked at as it is added. Here it has to be found out
    // while the list plays.
    list.Set("object::file.check_at_add", "false");
    list.Set("loop", "false");
    const std::string clip = MakeClip({.frames = 50});
    list.Add(clip, "out=0.4");
    list.Add("/nowhere/missing.mp4");
    list.Add(clip, "in=1 out=1.4");
    list.record.Forget();
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    auto frames = list.record.Frames();
    // The last picture of the first item is followed directly by the first one of the third,
    // picture 25 at 1 s.
    EXPECT_EQ(frames[9].number, 9);
    EXPECT_EQ(frames[10].number, 25);
}

// A film may be copied to its place in the last moment.
TEST(PlaylistPlay, TriesOnceMoreAtItsTurnWhatCouldNotBeOpenedAheadOfIt) {
    // Made and removed again, which yields a full path where no file exists yet.
    const std::string clip = MakeClip({.frames = 50}), late = MakeFile("late.mp4", "");
    std::remove(late.c_str());
    OnePass list;
    list.Set("object::file.check_at_add", "false");
    list.Add(clip);
    list.Add(late);
    const ComPtr<IZItem> last = list.Add(clip, "out=0.4");
    // Five pictures before the end of the first item. The film must appear after the list has
    // given it up and before its turn, so the handler polls until the missing item is no longer
    // the one that is next, and then writes the file.
    AtPicture(list, 45, [&] {
        ComPtr<IZItem> next;    // the list has given up the film ahead of its turn
        while (next != last) SleepMillisecond(), list.playlist->PlaylistGetByIndex(-4, nullptr, nullptr, next.Put());
        MakeFile("late.mp4", ReadWholeFile(clip));
    });
    EXPECT_EQ(list.Play(), "0-49 0-49 0-9");
}

TEST(PlaylistPlay, GoesOnAtOnceBehindAnArchiveThatIsGone) {
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::file.check_at_add", "false");
    const std::string clip = MakeClip({.frames = 50});
    list.Add(clip);
    // A thousand files that don't exist, each of which fails by itself and is told by itself.
    for (int i = 0; i < 1000; ++i) list.Add("/nowhere/" + std::to_string(i) + ".mp4");
    list.Add(clip, "out=0.4");
    EXPECT_THAT(list.Play(), testing::EndsWith(" 0-9"));
    // 50 + 10 pictures play, so fewer than 50 frames may be repeats. At 25 a second that is less
    // than two seconds for passing over the thousand files.
    EXPECT_LT(list.record.Frames().size(), 110u);    // the last picture hasn't stood for two seconds
    EXPECT_EQ(list.Count("openfailed 0x80070002"), 1000);
}

// As a dialog for files does, or a daemon.
TEST(PlaylistPlay, FindsItsFilesWhenTheProgramHasLeftTheirFolder) {
    namespace fs = std::filesystem;
    const fs::path film = MakeClip({.frames = 50}), before = fs::current_path();
    const std::string name = film.filename();
    auto nameOf = [](const ComPtr<IZItem>& item) {
        BStr path;
        item->FileNameGet(path.Put());
        return path.Utf8();
    };
    TestList stopped;
    OnePass list;
    list.Set("object::file.check_at_add", "false");
    fs::current_path(film.parent_path());
    stopped.Set("object::background", name);
    // The bare name is used in several places: as path, caption file, background, sound and within
    // the text of a transition. Each must still lead to the film once the current folder is
    // another.
    const ComPtr<IZItem> first = list.Add(name, "out=0.4 force_cc_file=" + name);
    const ComPtr<IZItem> second = list.Add("red");
    second->FileNameSet(BStr(name), u"in=1 out=1.4");
    second.As<IZProps>()->PropsSet(u"file::external_audio", BStr(name));
    second.As<IZProps>()->PropsSet(u"transition_in::type", BStr("fade('" + name + "')"));
    // While the program is in the film's folder, the item gives back the name as it was set. After
    // the folder has changed, the same call gives the full path.
    EXPECT_EQ(nameOf(first), name);
    fs::current_path(before);
    EXPECT_EQ(nameOf(first), film);
    EXPECT_EQ(list.Play(), "0-9 25-34");
    EXPECT_EQ(list.Count("openfailed 0x80070002"), 0);
    BStr fade;
    second.As<IZProps>()->PropsGet(u"transition_in::type", fade.Put());
    EXPECT_EQ(fade.Utf8(), "fade('" + film.string() + "')");
    // This list is empty, so its start shows the background. Picture 5 can come from nowhere else
    // and proves that the background's file was found.
    stopped.Start();
    auto isFilm = [](const Record::Entry& frame) { return frame.number == 5; };
    while (std::ranges::none_of(stopped.record.Frames(), isFilm)) SleepMillisecond();
}

// The own sound or pictures never stand in for it.
TEST(PlaylistPlay, TellsWhichCompanionFileIsMissing) {
    const std::string clip = MakeClip({.frames = 50});
    for (const std::string option : {"external_audio", "right_eye_video", "force_cc_file", "img_stub"}) {
        SCOPED_TRACE(option);
        OnePass list;
        list.Add(clip, option + "=/nowhere/other out=0.4");
        // Without its extra sound or captions the film still shows its own pictures, 0 to 9.
        // Without the right eye or the stub image it must not pass as if it were whole. In both
        // cases the failure is told once.
        const bool hasOwnPicture = option == "external_audio" || option == "force_cc_file";
        EXPECT_EQ(list.Play() == "0-9", hasOwnPicture);
        EXPECT_EQ(list.Count("openfailed 0x80070002"), 1);
    }
}

TEST(PlaylistPlay, TellsWhichCompanionFileIsMissingAsItIsSetOnAir) {
    const std::string clip = MakeClip({.frames = 50});
    // Two ways to the same failure: the names with an underscore are set as properties of the film
    // on air, the others are ways in which a new file name takes effect.
    for (const std::string how :
         {"external_audio", "right_eye_video", "force_cc_file", "img_stub", "replace", "next", "break"}) {
        SCOPED_TRACE(how);
        OnePass list;
        const ComPtr<IZItem> film = list.Add(clip);
        AtPicture(list, 5, [&] {
            if (how.find('_') != how.npos)
                film.As<IZProps>()->PropsSet(BStr("file::" + how), u"/nowhere/other");
            else
                film->FileNameSet(BStr(clip), BStr("external_audio=/nowhere/other change_type=" + how));
        });
        list.Play();
        EXPECT_EQ(list.Count("openfailed 0x80070002"), 1);
    }
}

TEST(PlaylistPlay, TellsEachMissingFileOfWhatWasOpenBeforeItsStart) {
    const std::string clip = MakeClip({.frames = 50});
    OnePass list;
    list.Set("object::file.check_at_add", "false");
    list.Add(clip, "out=0.4");
    const ComPtr<IZItem> next = list.Add(clip, "external_audio=/nowhere/a img_stub=/nowhere/b out=0.4");
    // Waits until the second item is open, before the list starts. Its two missing files are thus
    // found early, and the news of them must not get lost before the start.
    for (eZState state = eZS_Closed; state <= eZS_Closed; SleepMillisecond())
        next.As<IZObject>()->ObjectStateGet(&state);
    list.Play();
    EXPECT_EQ(list.Count("openfailed 0x80070002"), 2);
}

// By the position, or by the start that follows if the list was closed until then. One that is open has looked ahead.
TEST(PlaylistPlay, TellsThatAStartCantBeginWhereAClientHasSentTheList) {
    // A list that is still closed tells of the missing film once, at its start. One that was
    // opened has looked ahead and told it already, and tells it again for the position: hence one
    // event or two.
    for (const bool isNew : {true, false}) {
        SCOPED_TRACE(isNew);
        OnePass list;
        list.Set("object::file.check_at_add", "false");
        list.Add(MakeClip({.frames = 50}));
        list.Add("/no/such.mp4");
        list.Add(MakeClip({.frames = 50}), "in=0.4");
        if (!isNew) {
            ASSERT_EQ(list.object->ObjectStart(nullptr), S_OK);
            list.record.WaitForEvent("openfailed 0x80070002");
        }
        EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
        ASSERT_EQ(list.Start(), S_OK);
        const int times = isNew ? 1 : 2;
        list.record.WaitForEvent("openfailed 0x80070002", times);
        // Five more frames give a surplus event the time to appear before the events are counted.
        list.record.WaitForFrames(5);
        EXPECT_EQ(list.Count("openfailed 0x80070002"), times);
    }
}

// The handler has another thread use the list, as one with a window does.
TEST(PlaylistPlay, TellsWhatCantBeOpenedWithItsLocksFree) {
    const std::string path = MakeFile("going.mp4", ReadWholeFile(MakeClip({.frames = 50})));
    TestList list;
    list.Set("loop", "false");
    list.Add("red", "out=0.2");
    list.Add("green", "out=0.2");
    const ComPtr<IZItem> going = list.Add(path);
    // The film could be opened as it was added and is gone before its turn.
    std::remove(path.c_str());
    // What the list does when all this is over may still be told.
    auto told = std::make_shared<std::atomic<int>>(0);
    // The handler may be called when the test's variables have gone. So it shares the counter, and
    // holds a link instead of the list, from which it gets nothing once the list no longer exists.
    list.listener->onEvent = [told, link = QueryFor<IZLink_I>(list.object.Get())](const std::string& event) {
        if (!event.starts_with("openfailed")) return;
        EXPECT_EQ(event, "openfailed 0x80070002");
        // The handler waits for another thread that calls the list. If the list held a lock while
        // it tells the event, that thread would wait for the lock and the handler for the thread,
        // for good.
        std::async(std::launch::async, [&] {
            auto playlist = ComPtr<IUnknown>::Attach(link->LinkedObject_I()).As<IZPlaylist>();
            if (!playlist) return;
            playlist->PlaylistReorder(0, 0);
            playlist->PlaylistPosGet(nullptr, nullptr, nullptr, nullptr);
        }).get();
        ++*told;
    };
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_GE(*told, 1);
    // Nothing that can be opened is at this position or behind it, so the call itself fails. By
    // then the handler must have been called once more, within the call.
    EXPECT_EQ(list.playlist->PlaylistPosSet(2, 0, 0), E_FAIL);    // on a client's own thread
    EXPECT_GE(*told, 2);
}

TEST(PlaylistPlay, BadFilesDontStopTheList) {
    const std::string clip = MakeClip({.frames = 50});
    const std::string stream = ReadWholeFile(MakeClip({.name = "whole.ts", .frames = 50}));
    std::string overwritten = stream;
    // Spoils 500 bytes at one, two, three and four fifths of the stream. The condition on the end
    // keeps the last stretch inside the string.
    for (size_t at = stream.size() / 5; at + 500 < stream.size(); at += stream.size() / 5)
        std::fill_n(overwritten.begin() + static_cast<ptrdiff_t>(at), 500, 'x');
    TestList list;
    list.Set("object::background", "");    // whose frames may come first
    list.Set("object::file.check_at_add", "false");
    list.Set("loop", "false");
    list.Add(clip);
    list.Add(MakeFile("empty.mp4", ""));
    list.Add(MakeFile("nonsense.mp4", std::string(50000, 'x')));
    list.Add(MakeFile("overwritten.ts", overwritten));
    // Half a stream, which ends in the middle of its data.
    list.Add(MakeFile("cut.ts", stream.substr(0, stream.size() / 2)));
    list.Add(clip);
    list.record.Forget();
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_THAT(list.record.Events(), Contains("openfailed 0x80070570"));
    std::vector<int> numbers;    // without the repeats while a file is tried
    for (const auto& frame : list.record.Frames())
        if ((frame.flags & eZFF_Pause) != eZFF_Pause) numbers.push_back(frame.number);
    // The first film must come whole and in order. Behind it, what the damaged streams yield is
    // left open, but each of the 50 numbers must appear again, as the last film supplies them.
    for (int i = 0; i < 50; ++i) {
        EXPECT_EQ(numbers[i], i);
        EXPECT_EQ(std::count(numbers.begin() + 50, numbers.end(), i) >= 1, true) << i;
    }
}

// What a file waits for before it opens.
std::function<void()> beforeOpening;

// Puts a step before the opening of files. The constructor registers a maker for the decoder that
// first calls beforeOpening, on the thread that opens, and then creates the real object. A test
// sets the function to count openings or hold them up. While it is empty, files open as usual.
class SlowFile : public testing::Test {
protected:
    SlowFile() {
        RegisterClasses({{CLSID_ZDecoderReader, [](IUnknown* outer, const GUID& id, void** object) {
                              if (beforeOpening) beforeOpening();
                              return CreateObject<ZDecoderReader>(outer, id, object);
                          }}});
    }
    ~SlowFile() override {
        // Cleared before the usual maker is registered again, so that nothing of this test is
        // called for files of the next one.
        beforeOpening = nullptr;
        RegisterClasses({{CLSID_ZDecoderReader, CreateObject<ZDecoderReader>}});
    }
};
class SlowFiles : public SlowFile, public testing::WithParamInterface<int> {};
// The third file opens only when so many frames were seen: in the middle of the second one, and behind its end.
INSTANTIATE_TEST_SUITE_P(PlaylistPlay, SlowFiles, testing::Values(80, 100));

TEST_P(SlowFiles, NeitherHoldUpTheListNorLoseFrames) {
    const std::string clip = MakeClip({.frames = 50});
    TestList list;
    list.Set("loop", "false");
    list.Set("object::background", "");
    for (int i = 0; i < 3; ++i) list.Add(clip);
    list.record.Forget();
    // Set when the items have been added, so their adding isn't held up. The function holds a
    // record of its own, because an opening may still run when the list has gone.
    beforeOpening = [record = list.record] { record.WaitForFrames(GetParam()); };
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    const auto frames = list.record.Frames();
    // Exactly 150, with no repeat of a last picture. For 100 the third film opens when the second
    // has been shown to its end, and the list has to wait there without filling the gap.
    ASSERT_EQ(frames.size(), 150);
    for (int i = 0; i < 150; ++i) EXPECT_EQ(frames[i].number, i % 50);
}

// They are tried from time to time, and here that takes until the list's end.
TEST_F(SlowFile, ThatHasFailedAheadOfItsTurnIsPassedOverThere) {
    const std::string clip = MakeClip({.frames = 50});
    OnePass list;
    list.Set("object::file.check_at_add", "false");
    list.Add(clip);
    // Three files of nonsense in a row, which the list has to try and give up while the first film
    // plays.
    for (const char* name : {"a.mp4", "b.mp4", "c.mp4"}) list.Add(MakeFile(name, std::string(50000, 'x')));
    const ComPtr<IZItem> last = list.Add(clip);
    static std::atomic<bool> takesLong;    // an opening may outlive its list
    // A static keeps its value between runs of the test, so it is set anew.
    takesLong = false;
    beforeOpening = [record = list.record] {
        if (takesLong) record.WaitForEvent("EOL");
    };
    // At picture 40 the handler first waits until the last film is the next one and is open. From
    // then on an opening lasts until the end of the list. If the list waited for a new attempt at
    // one of the three, its end would never come.
    AtPicture(list, 40, [&] {
        ComPtr<IZItem> next;
        while (next != last) SleepMillisecond(), list.playlist->PlaylistGetByIndex(-4, nullptr, nullptr, next.Put());
        for (eZState state = eZS_Closed; state <= eZS_Stopped; SleepMillisecond()) last->FileStateGet(&state, nullptr);
        takesLong = true;
    });
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    // One for each of the three: a vain attempt later on must not be told again.
    EXPECT_THAT(list.record.Events(), Contains("openfailed 0x80070570").Times(3));
}

// At its turn too, unless it has been repaired just before: then the last picture stands for it.
TEST_F(SlowFile, ThatIsDamagedIsReadAgainAtItsTurnOnlyIfItHasChanged) {
    const std::string clip = MakeClip({.frames = 25});
    for (const bool isRepaired : {false, true}) {
        OnePass list;
        list.Set("object::file.check_at_add", "false");
        list.Add(clip);
        const std::string damaged = MakeFile("damaged.mp4", std::string(50000, 'x'));
        list.Add(damaged);
        const ComPtr<IZItem> last = list.Add(clip, "out=0.4");
        static std::atomic<bool> isTurn;
        static std::atomic<int> openings;
        isTurn = false;
        openings = 0;
        // Adds 0 before the turn and 1 after it, so the attempts ahead of the turn don't count.
        beforeOpening = [] { openings += isTurn; };
        AtPicture(list, 20, [&] {
            ComPtr<IZItem> next;
            while (next != last)
                SleepMillisecond(), list.playlist->PlaylistGetByIndex(-4, nullptr, nullptr, next.Put());
            if (isRepaired)
                std::filesystem::copy_file(clip, damaged, std::filesystem::copy_options::overwrite_existing);
            // Set last, when the early attempts are over and the repaired file is complete. What
            // opens after this does so because of the item's turn.
            isTurn = true;
        });
        // The repaired file plays as a second "0-24". The damaged one leaves no trace, and then
        // nothing may have been opened at its turn.
        EXPECT_EQ(list.Play(), isRepaired ? "0-24 0-24 0-9" : "0-24 0-9");
        EXPECT_EQ(openings > 0, isRepaired);
    }
}

// The client that wants the slow one waits, the others don't.
TEST_F(SlowFile, HoldsUpNoOtherClient) {
    const std::string clip = MakeClip({.frames = 50});
    const std::pair<const char*, std::function<HRESULT(TestList&)>> calls[] = {
        {"stop", [](TestList& list) { return list.file->FilePlayStop(0); }},
        {"position", [](TestList& list) { return list.playlist->PlaylistPosSet(0, 0.2, 0); }},
        {"pause", [](TestList& list) { return list.file->FilePlayPause(0); }},
        {"timed pause",
         [](TestList& list) {
             const HRESULT hr = list.file->FilePlayPause(0.1);
             list.record.WaitForEvent("start pause-done");
             return hr;
         }},
        {"remove", [](TestList& list) { return list.playlist->PlaylistRemoveByIndex(1, 0); }},
        {"close", [](TestList& list) { return list.object->ObjectClose(); }},
    };
    // Open lets files open freely. Closed waits for one to come, which turns the gate to Used and
    // stays there until the test opens it again.
    enum Gate { Open, Closed, Used };
    static std::atomic<Gate> gate{Open};    // an opening may outlive its list
    beforeOpening = [] {
        // The first opening that finds the gate closed takes it and wakes the test. With the gate
        // open the exchange fails and the wait returns at once. A further opening that finds it
        // used waits as well.
        Gate closed = Closed;
        if (gate.compare_exchange_strong(closed, Used)) gate.notify_all();
        gate.wait(Used);
    };
    for (const bool isAtEnd : {false, true})    // the list itself waits there, and shows its last picture
        for (auto& [name, call] : calls) {
            SCOPED_TRACE(testing::Message() << name << (isAtEnd ? " at an end" : " while a client waits"));
            TestList list;
            list.Set("rate_control", "1");
            // The second film isn't opened ahead, so it must be opened at its turn or for the
            // client who asks for it, where the gate catches it.
            list.Set("object::playlist.init_next", "0");
            list.Add(clip, "out=0.4");
            list.Add(clip);
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForFrames(3);
            gate = Closed;
            std::future<HRESULT> client;
            if (!isAtEnd)
                client = std::async(std::launch::async, [&] { return list.playlist->PlaylistPosSet(1, 0, 0); });
            // Returns when the gate is no longer closed, that is when an opening is held.
            gate.wait(Closed);
            // Three more frames prove that the output goes on while the opening is held.
            const size_t shown = list.record.Frames().size();
            list.record.WaitForFrames(shown + 3);
            // Made while the gate is still shut. If the call waited for the slow file, it would
            // not come back, because the gate opens in the line behind it.
            EXPECT_EQ(call(list), S_OK);
            gate = Open;
            gate.notify_all();
            if (client.valid()) client.get();
        }
}

TEST_F(SlowFile, ThatAnEndedListRewindsToHoldsUpNoOtherClient) {
    const std::string clip = MakeClip({.frames = 50});
    TestList list;
    list.Set("loop", "false");
    list.Set("object::playlist.init_next", "0");
    const auto first = list.Add(clip).As<IZObject>();
    list.Add(clip, "out=0.4");
    // The list begins at its second item and the first one is closed. At the end the list goes
    // back to the first, which it then has to open.
    ASSERT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
    ASSERT_EQ(first->ObjectClose(), S_OK);
    std::latch opens{1}, mayOpen{1};
    std::atomic<bool> plays{false};
    beforeOpening = [&] {
        // Lets pass what opens before the first frame. Taking the flag back as it is read means
        // that one opening is held and later ones aren't.
        if (!plays.exchange(false)) return;
        opens.count_down();
        mayOpen.wait();
    };
    list.listener->onFrame = [&, done = false](const Record::Entry&) mutable {
        if (!std::exchange(done, true)) plays = true;
    };
    ASSERT_EQ(list.Start(), S_OK);
    opens.wait();
    // The rewinding list is in the middle of an opening here. The call must succeed before the
    // latch is counted down, or the test would hang.
    EXPECT_EQ(list.playlist->PlaylistReorder(0, 1), S_OK);
    mayOpen.count_down();
}

// The list opens it at its turn, and a client that goes there meanwhile waits for the same opening.
TEST_F(SlowFile, OpensOnceForAllWhoWait) {
    const std::string clip = MakeClip({.frames = 50});
    TestList list;
    list.Set("rate_control", "1");
    list.Set("object::playlist.init_next", "0");
    list.Add(clip, "out=0.2");
    list.Add(clip);
    std::latch opens{1}, isAsked{1};
    std::atomic<bool> plays{false};
    std::atomic<int> openings{0};    // while it plays
    beforeOpening = [&] {
        // Counts the openings from the moment the list plays and holds the first. A second one
        // isn't held but raises the count, which the last line of the test would show.
        if (!plays || ++openings != 1) return;
        opens.count_down();
        isAsked.wait();
    };
    ASSERT_EQ(list.Start(), S_OK);
    plays = true;
    // The first item lasts 0.2 s. Then the list opens the second one by itself, and the client's
    // position comes while that is under way.
    opens.wait();
    auto client = std::async(std::launch::async, [&] { return list.playlist->PlaylistPosSet(1, 0, 0); });
    // Five more frames give the client's call the time to reach the opening before it is released.
    list.record.WaitForFrames(list.record.Frames().size() + 5);    // the last picture stands
    isAsked.count_down();
    EXPECT_EQ(client.get(), S_OK);
    EXPECT_EQ(openings, 1);
}

// These news close the film, which opens again behind them.
TEST_F(SlowFile, APositionOutOfNewsHoldsUpNoOtherClient) {
    const std::string clip = MakeClip({.frames = 50}), news = MakeClip({.name = "news.mkv", .frames = 50});
    TestList list;
    list.Set("loop", "false");
    list.Set("rate_control", "1");
    const auto film = list.Add(clip).As<IZFile>();
    ASSERT_EQ(list.file->FilePlayPause(0), S_OK);    // so that nothing ends meanwhile
    list.record.WaitForFrames(3);
    ASSERT_EQ(film->FileNameSet(BStr(news), u"change_type=break force_close=true"), S_OK);
    std::latch opens{1}, mayOpen{1};
    // The flag is shared because std::function needs something it can copy, and an atomic can't be
    // copied. It picks out the first opening, that of the film behind the news.
    beforeOpening = [&, isFirst = std::make_shared<std::atomic<bool>>(true)] {
        if (!isFirst->exchange(false)) return;
        opens.count_down();
        mayOpen.wait();
    };
    std::future<HRESULT> client =
        std::async(std::launch::async, [&] { return list.playlist->PlaylistPosSet(0, 1, 0); });
    opens.wait();
    // The client's position is still held in the opening. The start has to go through
    // nevertheless, as the latch is released behind it.
    EXPECT_EQ(list.Start(), S_OK);
    mayOpen.count_down();
    EXPECT_EQ(client.get(), S_OK);
}

TEST_F(SlowFile, TheLastPictureStaysUntilABreakIsOpen) {
    const std::string clip = MakeClip({.frames = 50});
    OnePass list;
    list.Set("rate_control", "1");
    const ComPtr<IZItem> item = list.Add(clip);
    // The break lies at 0.4 s, picture 10, and shows the pictures 25 to 29.
    ASSERT_EQ(item.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(clip), u"in=1 out=1.2", nullptr), S_OK);
    beforeOpening = [record = list.record, film = item.As<IZObject>()] {
        eZState state = eZS_Closed;
        film->ObjectStateGet(&state);
        if (state <= eZS_Closed) return;    // it is the film that opens
        // The break opens when picture 10 has been recorded five times. That can happen only if
        // the list holds it while it waits.
        record.WaitUntil([](const std::vector<Record::Entry>& entries) {
            return std::ranges::count(entries, 10, &Record::Entry::number) >= 5;
        });
    };
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    std::vector<int> numbers, expected;
    for (const auto& frame : list.record.Frames())
        if ((frame.flags & eZFF_Pause) != eZFF_Pause) numbers.push_back(frame.number);
    // Picture 10 is the one that stands, so the film is expected to go on with 11 behind the
    // break. The held repeats carry the pause flag and were left out above.
    for (auto [first, last] : {std::pair(0, 10), {25, 29}, {11, 49}})
        for (int i = first; i <= last; ++i) expected.push_back(i);
    EXPECT_EQ(numbers, expected);
}

// So are a copy, and what a list begins with.
TEST_F(SlowFile, ABreakIsOpenWhenItHasBeenAdded) {
    TestList other;
    // The pictures 200 to 204 occur in the break and not yet in the film when it is added, so 204
    // shows that the break was on air.
    const ComPtr<IZItem> pattern = other.Add(LongFilm(), Pictures(200, 204));
    BStr saved;
    ASSERT_EQ(other.playlist.As<IZPersist>()->PersistSaveToString(nullptr, saved.Put(), nullptr), S_OK);
    const struct {
        IUnknown* object;
        const char16_t *path, *params;
    } cases[] = {
        {nullptr, saved, u"playlist"}, {other.playlist.Get(), nullptr, u"copy"}, {pattern.Get(), nullptr, u"copy"}};
    for (auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        beforeOpening = nullptr;
        OnePass list;
        list.Set("rate_control", "1");
        const ComPtr<IZItem> film = list.Add(LongFilm());
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(5);
        const auto isOpen = std::make_shared<std::atomic<bool>>(false);
        auto has = [](int number) {
            return [number](auto& entries) { return std::ranges::count(entries, number, &Record::Entry::number) > 0; };
        };
        // The opening ends only when the film has reached picture 40. The list must therefore play
        // on while the break is being added, and the call must not return before the flag is set.
        beforeOpening = [record = list.record, isOpen, has] {
            record.WaitUntil(has(40));
            *isOpen = true;
        };
        EXPECT_EQ(film.As<IZBreaks>()->BreaksAdd(1, c.object, c.path, c.params, nullptr), S_OK);
        EXPECT_TRUE(*isOpen);
        // The break lies at 1 s, picture 25, which the film has passed by now. It must come all
        // the same.
        list.record.WaitUntil(has(204));
        EXPECT_EQ(std::ranges::count(list.record.Frames(), 25, &Record::Entry::number), 1);    // the film played on
    }
}

TEST_F(SlowFile, SeveralOfAListOpenAtOnceThatIsAddedAsABreak) {
    std::string adverts = "<list>";
    for (int i = 0; i < 8; ++i) adverts += "<file path='" + LongFilm() + "'/>";
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm());
    struct Openings {
        std::atomic<int> now{0}, most{0};
    };
    const auto openings = std::make_shared<Openings>();
    // Each opening stays until three have been seen at once, or for two seconds. If the files
    // opened one after the other, each would run out of time alone and the highest number would
    // stay 1.
    beforeOpening = [openings] {    // the first one may be alone, for its turn
        const auto latest = std::chrono::steady_clock::now() + std::chrono::seconds(2);
        const int now = ++openings->now;
        if (now > openings->most) openings->most = now;
        while (openings->most < 3 && std::chrono::steady_clock::now() < latest) SleepMillisecond();
        --openings->now;
    };
    EXPECT_EQ(film.As<IZBreaks>()->BreaksAdd(1, nullptr, BStr(adverts + "</list>"), nullptr, nullptr), S_OK);
    EXPECT_GE(openings->most, 3);
    // Eight adverts of 10 s and the film's own 10 s: the lengths are known once the call has
    // returned.
    EXPECT_EQ(list.Duration(), 90);
}

// What can't come any more isn't kept for the item's next turn.
TEST_F(SlowFile, ABreakThatOpensBehindItsFilmIsRefused) {
    const std::string clip = MakeClip({.frames = 50});
    for (const std::string how : {"goes on", "pauses", "ends and rewinds", "stops"}) {
        SCOPED_TRACE(how);
        TestList list;
        list.Set("loop", "false");
        const ComPtr<IZItem> item = list.Add(clip);
        // With an item behind it the film is left by a step to the next one. Alone in the list it
        // is followed by the end and the way back to the start.
        if (how != "ends and rewinds") list.Add("red", "duration=0.2");
        if (how == "pauses") item.As<IZProps>()->PropsSet(u"pause_out", u"true");
        list.listener->onFrame = [&, last = -1](const Record::Entry& frame) mutable {
            // In the pause picture 10 is repeated. Without this check each repeat would ask for
            // another pause, which in a pause means a step to the next picture.
            if (std::exchange(last, frame.number) == frame.number) return;
            if (frame.number == 10) list.file->FilePlayPause(0);
            if (frame.number == 40 && how == "stops") list.file->FilePlayStop(0);
        };
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("pause 0.000");
        // Runs while the break is being added. It lets the paused film go on and returns when that
        // has left the point for the break behind: paused at its end, stopped at picture 40, or
        // with the list over.
        beforeOpening = [&, record = list.record] {
            list.Start();
            if (how == "pauses")
                record.WaitForEvent("pause 0.000", 2);
            else
                record.WaitForEvent(how == "stops" ? "stop 0.000" : "EOL");
            // After "EOL" the list still has to go back. The loop reads the position until it is
            // 0, and is passed over for the other cases.
            for (double place = 1; how == "ends and rewinds" && place > 0;) list.file->FilePosGet(&place);
        };
        // The call fails and the count is 0, so the break isn't left in the item, where it would
        // play at the next turn.
        EXPECT_EQ(item.As<IZBreaks>()->BreaksAdd(1, nullptr, BStr(clip), nullptr, nullptr), E_ABORT);
        int32_t count = -1;
        item.As<IZBreaks>()->BreaksGetCount(&count, nullptr);
        EXPECT_EQ(count, 0);
        beforeOpening = nullptr;
    }
}

// Another client closes it, so it opens again only when the time is over.
TEST_F(SlowFile, APauseOrAStopLastsUntilTheNextOneIsOpen) {
    const std::string clip = MakeClip({.frames = 50});
    for (const std::string halt : {"pause", "stop"}) {
        SCOPED_TRACE(halt);
        beforeOpening = nullptr;
        TestList list;
        list.Set("loop", "false");
        list.Set("rate_control", "1");
        list.Set("object::background", "blue");
        // Gives "pause_out" or "stop_out", for 0.4 s, which are ten frames.
        list.Add(clip, "out=0.2").As<IZProps>()->PropsSet(BStr(halt + "_out"), u"0.4");
        const auto next = list.Add(clip, "in=1 out=1.2").As<IZObject>();
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent(halt + " 0.400");
        const size_t shown = list.record.Frames().size();
        // The next film opens after 25 more frames, a second, when the 0.4 s are long over. The
        // halt has to last longer without being told a second time.
        beforeOpening = [record = list.record, shown] { record.WaitForFrames(shown + 25); };
        ASSERT_EQ(next->ObjectClose(), S_OK);
        list.record.WaitForEvent("EOL");
        std::vector<int> numbers;
        for (const auto& frame : list.record.Frames())
            if (frame.number >= 0 && (frame.flags & eZFF_Pause) != eZFF_Pause) numbers.push_back(frame.number);
        // Neither the blue background, which has no number, nor repeats in the pause are counted,
        // so the films must join without a loss.
        EXPECT_THAT(numbers, testing::ElementsAre(0, 1, 2, 3, 4, 25, 26, 27, 28, 29));
        EXPECT_THAT(list.record.Events(), Contains("start " + halt + "-done").Times(1));
        EXPECT_THAT(list.record.Events(), testing::Not(Contains(testing::StartsWith("openfailed"))));
    }
}

TEST_F(SlowFile, WhatComesBehindAnEndPlaysWhileTheNextOneOpens) {
    for (const bool isBreak : {false, true}) {
        SCOPED_TRACE(isBreak);
        beforeOpening = nullptr;
        OnePass list;
        list.Set("rate_control", "1");
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 9)), next = list.Add(LongFilm(), Pictures(40, 49));
        AtPicture(list, 5, [&] {
            // Set at picture 5, just before the next film is closed. The first opening is
            // therefore that film's, and it lasts until picture 24 has been shown. The break or
            // the queued film opens second and isn't held.
            beforeOpening = [record = list.record, isNext = std::make_shared<std::atomic<bool>>(true)] {
                if (!isNext->exchange(false)) return;
                record.WaitUntil([](auto& entries) { return entries.back().number == 24; });
            };
            next.As<IZObject>()->ObjectClose();
        });
        ASSERT_EQ(list.Start(), S_OK);
        // More than three times the last picture: the film is over and the list waits for the next
        // one.
        list.record.WaitUntil([](auto& entries) {
            return std::ranges::count(entries, 9, &Record::Entry::number) > 3;    // it stands
        });
        const BStr path(LongFilm()), pictures(Pictures(20, 24)), queued("change_type=next " + Pictures(20, 24));
        // Both are placed at the end of the film on air, one as a break at 0.4 s, the other as
        // what follows it. Either has to play before the film that still opens, whose opening
        // waits for just that.
        EXPECT_EQ(isBreak ? film.As<IZBreaks>()->BreaksAdd(0.4, nullptr, path, pictures, nullptr)
                          : film->FileNameSet(path, queued),
                  S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Runs(), "0-9 20-24 40-49");
    }
}

TEST_F(SlowFile, StepsInAPauseLeadIntoOneThatStillOpens) {
    OnePass list;
    list.Set("rate_control", "1");
    list.Add(LongFilm(), Pictures(0, 9));
    const ComPtr<IZItem> next = list.Add(LongFilm(), Pictures(40, 49));
    auto opens = std::make_shared<std::atomic<bool>>(false);
    AtPicture(list, 8, [&] {
        beforeOpening = [opens] {
            while (!*opens) SleepMillisecond();
        };
        next.As<IZObject>()->ObjectClose();
        list.file->FilePlayPause(0);
    });
    ASSERT_EQ(list.Start(), S_OK);
    // Picture 9 is the last of its film, so three steps from there lead to 40, 41 and 42. They are
    // asked for while the next film can't open yet, and must be kept until it can.
    for (int step = 0; step < 3; ++step) {    // over the end, and then while it opens
        const size_t before = list.record.Entries().size();
        // Waits for more than five new entries that still end in picture 9, so that a step isn't
        // sent before the one ahead of it has been taken in.
        list.record.WaitUntil([&](auto& entries) { return entries.back().number == 9 && entries.size() > before + 5; });
        list.file->FilePlayPause(0);
    }
    *opens = true;
    list.record.WaitUntil([](auto& entries) { return entries.back().number == 42; });
    EXPECT_EQ(list.State(), eZS_Paused);
}

// Its end was told already, and the next film not yet open.
TEST_F(SlowFile, AFilmThatIsTurnedRoundAtItsEndPlaysOn) {
    // Forwards the list stands on picture 9, is turned and plays 8 to 0. Then it goes on to the
    // film before, 29 to 20. If the item alone is turned, the list keeps its direction and 40 to
    // 49 follow.
    struct {
        double rate;
        bool isOwn;    // of the item, which the list doesn't follow
        const char* runs;
    } cases[] = {
        {1, false, "0-9 8-0 29-20"},
        {-1, false, "9-0 1-9 40-49"},
        {1, true, "0-9 8-0 40-49"},
        {-1, true, "9-0 1-9 40-49"},
    };
    for (const auto& [rate, isOwn, runs] : cases) {
        SCOPED_TRACE(runs);
        beforeOpening = nullptr;
        OnePass list;
        list.Set("rate_control", "1");
        std::vector<ComPtr<IZItem>> films;
        for (int first : {20, 0, 40}) films.push_back(list.Add(LongFilm(), Pictures(first, first + 9)));
        const ComPtr<IZFile> turning = isOwn ? films[1].As<IZFile>() : list.file;
        turning->FileRateSet(rate);
        // The film in the middle, from its beginning or, backwards, from its end at 0.4 s.
        list.playlist->PlaylistPosSet(1, rate > 0 ? 0 : 0.4, 0);
        const int last = rate > 0 ? 9 : 0;
        auto turned = std::make_shared<std::atomic<bool>>(false);
        AtPicture(list, 5, [&] {
            beforeOpening = [turned] {
                while (!*turned) SleepMillisecond();
            };
            // Closes the film that the list would go to next: the third one forwards, the first
            // one backwards. In the cases with a rate of the item's own the list runs forwards, so
            // it is the third again.
            films[rate > 0 || isOwn ? 2 : 0].As<IZObject>()->ObjectClose();
        });
        ASSERT_EQ(list.Start(), S_OK);
        // The last picture in the present direction stands, as the film behind it is held in its
        // opening. Now the direction changes.
        list.record.WaitUntil([&](auto& entries) {
            return std::ranges::count(entries, last, &Record::Entry::number) > 3;    // it stands
        });
        turning->FileRateSet(-rate);
        *turned = true;
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Runs(), runs);
    }
}

TEST(PlaylistPlay, CommandsStopAndMoveTheList) {
    TestList list;
    list.Set("rate_control", "1");
    list.playlist->PlaylistCommandAdd(u"stop");
    list.Add("red", "out=600");
    // The command comes first, so this start succeeds and leaves the list stopped. The next one
    // goes on behind the command, to item 1.
    EXPECT_EQ(list.Start(), S_OK);
    EXPECT_EQ(list.State(), eZS_Stopped);
    EXPECT_EQ(list.Start(), S_OK);
    EXPECT_EQ(list.State(), eZS_Running);
    EXPECT_EQ(list.Index(), 1);
    // Near the end of the ten minutes, so that it is over after 0.2 s and the looping list comes
    // to the command again.
    EXPECT_EQ(list.playlist->PlaylistPosSet(1, 599.8, 0), S_OK);
    list.record.WaitForEvent("EOF");
    list.record.WaitForEvent("playlist-command");    // the list has come round to it
    while (list.State() != eZS_Stopped) std::this_thread::yield();
}

// "own" is the first item's own "start", the others come as the background goes on air.
TEST(PlaylistPlay, AHandlerOfTheFirstStartMayChangeTheList) {
    const std::string clip = MakeClip({.frames = 50});
    const auto close = [](TestList& list) { EXPECT_EQ(list.object->ObjectClose(), S_OK); };
    // Empties the list and begins again with the pictures from 1.2 s on, whose first is 30.
    const auto startAnew = [&](TestList& list) {
        close(list);
        list.Add(clip, "in=1.2 out=1.4");
        EXPECT_EQ(list.Start(), S_OK);
    };
    // After the change the number must come on air: 10 if the first item is removed, 20 after a
    // position in the third, 30 after a new beginning. A number of -1 stands for a list that stays
    // closed.
    const struct {
        std::function<void(TestList&)> change;
        int number;    // that comes on air
    } cases[] = {
        {close, -1},
        {startAnew, 30},
        {[](TestList& list) { list.playlist->PlaylistRemoveByIndex(0, 0); }, 10},
        {[](TestList& list) { list.playlist->PlaylistPosSet(2, 0, 0); }, 20},
    };
    for (const std::string event : {"own", "switch from", "switch to"})
        for (const auto& c : cases) {
            SCOPED_TRACE(event + " " + std::to_string(c.number));
            TestList list;
            // Changes the list once, at the chosen event. The flag is shared by the copies of this
            // function, as both listeners hold one.
            const auto change = [&, done = std::make_shared<bool>()](const std::string& heard) {
                if (*done || heard != event) return;    // what was removed may tell its end when all this has gone
                *done = true;
                c.change(list);
            };
            const ComPtr<IZItem> first = list.Add(clip, "out=0.2");
            for (const char* part : {"in=0.4 out=0.6", "in=0.8 out=1"}) list.Add(clip, part);
            first.As<IZProps>()->PropsSet(u"object::on_event.sync", u"true");
            // A second listener with a record of its own, so that the item's events don't mix with
            // the list's. It passes its "start" on as "own" and the rest as an empty text, which
            // matches no case.
            const auto own = ComPtr<Listener>::Attach(new Listener(Record()));
            own->onEvent = [change](const std::string& heard) { change(heard.starts_with("start") ? "own" : ""); };
            first.As<IZObject>()->ObjectCallbackSet(own.Get(), 0);
            list.listener->onEvent = change;
            ASSERT_EQ(list.Start(), S_OK);
            // Closed from within its own start, the list must be closed when the start returns. It
            // has to be usable again, so it is filled and started once more.
            if (c.number < 0) {
                EXPECT_EQ(list.State(), eZS_Closed);
                startAnew(list);
            }
            const int number = c.number < 0 ? 30 : c.number;
            list.record.WaitUntil(
                [&](const std::vector<Record::Entry>& entries) { return entries.back().number == number; });
            list.Close();
        }
}

TEST(PlaylistPlay, AHandlerOfASwitchMayChangeTheList) {
    const std::string clip = MakeClip({.frames = 50});
    // The first item shows five pictures, so frame 5 is the first behind the switch. Without its
    // successor the third item follows, at 20. Stopped and started in the handler, the list goes
    // on with the second, at 10.
    const struct {
        std::function<void(TestList&)> change;
        int number;    // the first one after the switch
    } cases[] = {
        {[](TestList& list) { list.playlist->PlaylistRemoveByIndex(0, 0); }, 10},    // has played
        {[](TestList& list) { list.playlist->PlaylistRemoveByIndex(1, 0); }, 20},    // was to come on air
        {[](TestList& list) { list.playlist->PlaylistPosSet(3, 0, 0); }, 30},
        {[](TestList& list) { list.file->FilePlayStop(0), list.Start(); }, 10},
    };
    for (const char* event : {"switch from", "switch to"})
        for (const auto& c : cases) {
            TestList list;
            list.Set("object::background", "");
            for (const char* part : {"out=0.2", "in=0.4 out=0.6", "in=0.8 out=1", "in=1.2 out=1.4"})
                list.Add(clip, part);
            // The same events come at the start of the list too. They count from the first "EOF"
            // on, and once.
            list.listener->onEvent = [&, ended = false, done = false](const std::string& heard) mutable {
                ended |= heard == "EOF";
                if (ended && heard == event && !std::exchange(done, true)) c.change(list);
            };
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForFrames(6);
            EXPECT_EQ(list.record.Frames()[5].number, c.number) << event;
            list.Close();
        }
}

// What a client logs of it is what was on air.
TEST(PlaylistPlay, TellsOnlyOfWhatLeavesTheAir) {
    for (const std::string background : {"", "blue"}) {
        SCOPED_TRACE(background);
        TestList list;
        list.Set("object::background", background);
        list.Set("loop", "false");
        // Clears the record, makes the call and returns what was told during it. An event that
        // came after the call's return would be missed, so the events have to be told within the
        // call.
        auto eventsOf = [&](HRESULT (*call)(TestList&)) {
            list.record.Forget();
            EXPECT_EQ(call(list), S_OK);
            return list.record.Events();
        };
        auto stop = [](TestList& it) { return it.file->FilePlayStop(0); };
        auto remove = [](TestList& it) { return it.playlist->PlaylistRemoveByIndex(0, 0); };
        auto close = [](TestList& it) { return it.object->ObjectClose(); };
        const bool hasBackground = !background.empty();
        for (const bool ends : {false, true}) {
            list.Add("red", ends ? "duration=0.2" : "");
            ASSERT_EQ(list.Start(), S_OK);
            if (ends)
                list.record.WaitForEvent("EOL");
            else
                EXPECT_EQ(eventsOf(stop).size(), hasBackground ? 3u : 2u);    // "switch" from and to, "stop"
            // The list has been stopped or has ended already, so no item leaves the air and there
            // is no "switch".
            EXPECT_THAT(eventsOf(stop), ElementsAre("stop 0.000"));
            EXPECT_THAT(eventsOf(remove), testing::Each(testing::Not(testing::StartsWith("switch"))));
            // The list isn't running, so what leaves the air on closing is the background, if
            // there is one.
            EXPECT_EQ(eventsOf(close).size(), hasBackground ? 1u : 0u);    // "switch" from it
        }
        list.Add("red");
        ASSERT_EQ(list.Start(), S_OK);
        // Here an item is on air, and the one event is for it, with a background as without.
        EXPECT_THAT(eventsOf(close), ElementsAre("switch from"));
    }
}

TEST(PlaylistPlay, StopsWithoutABackgroundThatHasGone) {
    const std::string path = MakeFile("background.mp4", ReadWholeFile(MakeClip({.frames = 50})));
    TestList list;
    ComPtr<IZItem> background;
    ASSERT_EQ(list.playlist->PlaylistBackgroundSet(nullptr, BStr(path), nullptr, background.Put()), S_OK);
    list.Add("red");
    ASSERT_EQ(list.Start(), S_OK);
    // The background is closed and its file deleted while the item plays, so the stop finds
    // nothing to show. It must still stop, and must not tell of a switch to the background.
    background.As<IZObject>()->ObjectClose();
    std::remove(path.c_str());
    list.record.Forget();
    EXPECT_EQ(list.file->FilePlayStop(0), S_OK);
    EXPECT_THAT(list.record.Events(), ElementsAre("switch from", "stop 0.000"));    // the item has left the air
    EXPECT_EQ(list.State(), eZS_Stopped);
    list.Close();
    // The list keeps its background that can't be opened, which must not hinder its opening
    // either.
    EXPECT_EQ(list.object->ObjectStart(), S_OK);
}

TEST(PlaylistPlay, TimedStopEndsByItself) {
    // The length of the stop goes by real time, whatever the rate: two seconds are 50 frames of
    // the background at half speed and backwards as well.
    for (const double rate : {1.0, 0.5, -2.0}) {
        SCOPED_TRACE(rate);
        TestList list;
        list.playlist->PlaylistBackgroundSet(nullptr, u"colorbars-pal", nullptr, nullptr);
        list.Add(MakeClip({.frames = 250}));
        list.file->FileRateSet(rate);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(5);
        list.file->FilePlayStop(2.0);
        list.record.WaitForEvent("start stop-done");
        // It comes behind the 50th. Last frames of the item, which have numbers, may still have been on their way.
        EXPECT_THAT(std::ranges::count(list.FramesFrom("switch to", "start stop-done"), -1, &Record::Entry::number),
                    AnyOf(50, 51));
        list.record.WaitForEvent("start");
    }
}

// By the clock: what its background doesn't show isn't added at its end.
TEST(PlaylistPlay, ATimedStopIsNoLongerForABackgroundThatComesLate) {
    TestList list;
    list.Set("object::background", "");
    list.Set("rate_control", "1");
    list.Add(MakeClip({.frames = 250}));
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(5);
    list.file->FilePlayStop(2);
    // Of the two seconds 0.3 are left when the background comes, which is about eight frames. If
    // the stop were counted in frames of the background it would last for 50 more, so the limit of
    // 25 tells the two apart.
    std::this_thread::sleep_for(std::chrono::milliseconds(1700));
    list.playlist->PlaylistBackgroundSet(nullptr, u"red", nullptr, nullptr);
    list.record.WaitForEvent("start stop-done");
    EXPECT_LT(list.FramesBetween("stop 2.000", "start stop-done"), 25);
}

// As a start out of the pause does.
TEST(PlaylistPlay, AStartPlaysWhatTheItemGetsWhileTheListIsStoppedBehindIt) {
    // At the end of its item the list is paused and then stopped. The next start plays what is new
    // in that item, here a break at 9 s that comes behind its last picture, and then goes on to
    // 40.
    const struct {
        const char* name;
        std::function<void(const ComPtr<IZItem>&)> edit;
        const char* runs;
    } cases[] = {{"nothing", [](const ComPtr<IZItem>&) {}, "0-4 40-44"},
                 {"a break",
                  [](const ComPtr<IZItem>& item) {
                      item.As<IZBreaks>()->BreaksAdd(9, nullptr, BStr(LongFilm()), BStr(Pictures(100, 104)), nullptr);
                  },
                  "0-4 100-104 40-44"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 4));
        list.Add(LongFilm(), Pictures(40, 44));
        item.As<IZProps>()->PropsSet(u"pause_out", u"true");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("pause 0.000");
        list.file->FilePlayStop(0);
        item.As<IZProps>()->PropsSet(u"pause_out", u"");    // else it pauses at its new end
        c.edit(item);
        EXPECT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Runs(), c.runs);
    }
}

TEST(PlaylistPlay, PausesForSoLong) {
    TestList list;
    list.Set("object::background", "");
    list.Add(MakeClip({.frames = 100}));
    list.Add("red");
    // 100 pictures play and one of them is held for two seconds, 50 frames. It is therefore
    // counted 1 + 50 = 51 times and the other 99 once.
    AtPicture(list, 5, [&] { list.file->FilePlayPause(2.0); });
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("start pause-done");
    list.record.WaitForEvent("EOF");
    std::map<int, int> shown;    // how often each picture
    for (auto& frame : list.FramesFrom("start", "EOF")) ++shown[frame.number];
    EXPECT_EQ(std::count_if(shown.begin(), shown.end(), [](auto& picture) { return picture.second == 1; }), 99);
    EXPECT_EQ(std::count_if(shown.begin(), shown.end(), [](auto& picture) { return picture.second == 51; }), 1);
    EXPECT_EQ(list.State(), eZS_Running);
}

TEST(PlaylistPlay, ItemsPauseAndStopTheList) {
    TestList list;
    list.Set("object::background", "");    // whose frames may come first
    const std::string clip = MakeClip({.frames = 50});
    ComPtr<IZItem> first = list.Add(clip, "out=0.4"), second = list.Add(clip, "in=1");
    first.As<IZProps>()->PropsSet(u"pause_out", u"true");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("pause 0.000");
    list.record.WaitForFrames(20);
    auto frames = list.record.Frames();
    // The first item has ten pictures, so frame 19 is the tenth repeat of picture 9. The list
    // stays at index 0, as the pause belongs to the end of that item.
    EXPECT_EQ(frames[19].number, 9);    // the last picture stays
    EXPECT_EQ(list.State(), eZS_Paused);
    EXPECT_EQ(list.Index(), 0);

    second.As<IZProps>()->PropsSet(u"stop_in", u"true");
    // Ends the pause. The list goes on to the second item, which stops it before it plays, so the
    // index is 1 in the stopped state.
    list.Start();
    list.record.WaitForEvent("stop 0.000");
    EXPECT_EQ(list.Index(), 1);
    EXPECT_EQ(list.State(), eZS_Stopped);
}

// With the converter's thread, as by default.
TEST(PlaylistPlay, ThePictureOfAPauseGoesWithItsItem) {
    const std::string clip = MakeClip({.frames = 50});
    for (const char* pause : {"true", "0.2"}) {
        for (bool isLast : {false, true}) {
            SCOPED_TRACE(std::string(pause) + (isLast ? " at the end" : ""));
            TestList list;
            list.Set("active_frc", "1");
            list.Set("loop", "false");
            list.playlist->PlaylistBackgroundSet(nullptr, u"colorbars-pal", nullptr, nullptr);
            ComPtr<IZItem> item = list.Add(clip, "out=0.2");
            if (!isLast) list.Add(clip, "in=1 out=1.2");
            item.As<IZProps>()->PropsSet(u"pause_out", BStr(pause));
            list.record.Forget();
            ASSERT_EQ(list.Start(), S_OK);
            // A pause of "true" has no end of its own and the client has to start the list again.
            // One of 0.2 s ends by itself.
            const bool clientEndsIt = pause == std::string("true");
            if (clientEndsIt) {
                list.record.WaitForEvent("pause 0.000");
                EXPECT_EQ(list.Start(), S_OK);
            }
            list.record.WaitForEvent("EOL");
            list.record.WaitForFrames(list.record.Frames().size() + 1);
            EXPECT_EQ(list.State(), eZS_Stopped);
            if (clientEndsIt) continue;    // at a moment when the converter may have one more repeat

            const auto entries = list.record.Entries();
            // Looks for the pause, then the switch behind it, then the first entry without an
            // event, which is a frame. It must be the next item's first picture, 25, or the
            // background's, without a number. Picture 4 there would be a repeat that has outlived
            // its item.
            auto isPause = [](auto& entry) { return entry.event.starts_with("pause"); };
            auto at = std::find_if(entries.begin(), entries.end(), isPause);
            at = std::find_if(at, entries.end(), [](auto& entry) { return entry.event == "switch to"; });
            at = std::find_if(at, entries.end(), [](auto& entry) { return entry.event.empty(); });
            ASSERT_NE(at, entries.end());
            EXPECT_EQ(at->number, isLast ? -1 : 25);
        }
    }
}

// A pause asked for in a pause is a step to the next picture.
TEST(PlaylistPlay, APauseEndsWithWhatItHolds) {
    const std::string clip = MakeClip({.frames = 50});
    const std::pair<const char*, std::function<void(TestList&)>> ends[] = {
        {"replaced", [&](TestList& list) { list.file->FileNameSet(BStr(clip)); }},
        {"removed", [](TestList& list) { list.playlist->PlaylistRemoveByIndex(0, 0); }},
        {"closed", [](TestList& list) { list.Close(); }},
    };
    for (const auto& [name, end] : ends) {
        SCOPED_TRACE(name);
        TestList list;
        list.Set("object::background", "");
        list.Add(clip);
        ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
        list.record.WaitForFrames(1);
        // Takes away what the pause holds. If the list still counted as paused, the pause asked
        // for below would be a step and would show picture 1 in place of 0.
        end(list);
        int32_t count = 0;
        list.playlist->PlaylistGetCount(&count, nullptr);
        // Removing and closing leave the list empty, and the pause below needs a film.
        if (count == 0) list.Add(clip);
        list.record.Forget();
        ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
        list.record.WaitForFrames(5);
        EXPECT_EQ(list.record.Frames()[4].number, 0);
    }
}

TEST(PlaylistPlay, APauseAtAnEndMayBeLiftedAtOnce) {
    TestList list;
    list.Set("loop", "false");
    list.Add("red", "out=0.2").As<IZProps>()->PropsSet(u"pause_out", u"true");
    list.Add("green", "out=0.2");
    // The start comes from within the event of the pause. If it were lost the list would stay
    // paused and the "EOL" would not come, and if it led back to the item's end the pause would be
    // told twice.
    list.listener->onEvent = [&](const std::string& event) {
        if (event.starts_with("pause")) list.Start();
    };
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_THAT(list.record.Events(), Contains("pause 0.000").Times(1));
    list.Close();
}

TEST(PlaylistPlay, MayBeStoppedAtTheEndOfAnItem) {
    TestList list;
    list.Add("red", "out=0.2").As<IZProps>()->PropsSet(u"pause_out", u"true");
    list.Add("green", "out=0.2");
    // At its end the item would pause the list, but the stop in the handler of "EOF" comes first.
    // The list then stands at the next item, and the pause isn't told.
    list.listener->onEvent = [&](const std::string& event) {
        if (event == "EOF") list.file->FilePlayStop(0);
    };
    ASSERT_EQ(list.Start(), S_OK);
    while (list.Index() != 1) std::this_thread::yield();    // where the next start begins
    EXPECT_EQ(list.State(), eZS_Stopped);
    EXPECT_THAT(list.record.Events(), Not(Contains("pause 0.000")));
    list.Close();
}

TEST(PlaylistPlay, CountsItsOwnTimecode) {
    TestList list;
    list.Set("object::playlist.override_timecode", "true");
    list.Set("object::playlist.start_timecode", "10:00:00:00");
    list.Add(MakeClip({.frames = 60}));
    std::vector<Z_TIMECODE> codes;
    list.Watch([&](IZFrame* frame) {
        Z_TIME time{};
        frame->FrameTimeGet(&time);
        if (list.State() > eZS_Stopped) codes.push_back(time.tcFrame);
    });
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOF");
    list.Close();
    // Picture 50 at 25 a second is two seconds behind the start of 10:00:00:00. The flag marks the
    // code as set and not read from the film.
    EXPECT_EQ(FormatTimecode(codes[50]), "10:00:02:00");
    EXPECT_TRUE(codes[50].eTCFlags & eZTCF_UserTC);
}

TEST(PlaylistPlay, PlaysBackwards) {
    TestList list;
    list.Set("loop", "false");
    list.Set("object::background", "");
    const std::string clip = MakeClip({.frames = 50});
    list.Add(clip, "in=0.4 out=0.8");
    list.Add(clip, "in=1.2 out=1.6");
    list.Add("red");
    // S_FALSE is a success code as well, so the value itself is compared and not only whether the
    // call succeeded.
    EXPECT_EQ(list.file->FileRateSet(1.005), S_FALSE);
    EXPECT_EQ(list.file->FileRateSet(-1), S_OK);
    // The second item lasts 0.4 s, so this is its out point, and the first picture backwards is
    // 39. The red item behind it isn't touched.
    EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0.4, 0), S_OK);
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    std::vector<int> numbers;
    for (auto& frame : list.record.Frames()) numbers.push_back(frame.number);
    EXPECT_THAT(numbers, ElementsAre(39, 38, 37, 36, 35, 34, 33, 32, 31, 30, 19, 18, 17, 16, 15, 14, 13, 12, 11, 10));
}

TEST(PlaylistPlay, SentToAnItemBackwardsItBeginsAtThatOnesEndAlsoIfThatPlays) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 9));
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(100, 109));
    list.file->FileRateSet(-1);
    EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
    // Each act is taken out of the map as its picture comes, so it runs once even if the picture
    // is seen again. Position 0 in an item, backwards, means its last picture: from 105 the film
    // begins anew at 109.
    std::map<int, std::function<void()>> acts{
        {105, [&] { EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK); }},
        {5, [&] { EXPECT_EQ(film->FilePosSet(4, 0), S_OK); }},    // its time is one picture in both directions
    };
    list.listener->onFrame = [&](const Record::Entry& frame) {
        // Another thread makes the call and the handler waits for it, so the call takes effect
        // before the next picture is delivered. It would not return if the list held a lock while
        // it calls the handler.
        if (const auto act = acts.extract(frame.number)) std::async(std::launch::async, act.mapped()).get();
    };
    // At picture 5 the second film is set to 4 s of its own time, which is picture 100, its in
    // point. Backwards that is the last one it has left, so it shows that one and the list goes on
    // with 9.
    EXPECT_EQ(list.Play(), "109-105 109-100 9-5 100 9-0");
}

TEST(PlaylistPlay, BackwardsItBeginsAgainAtItsEnd) {
    TestList list;
    list.Set("loop", "false");
    list.Set("object::background", "");
    const std::string clip = MakeClip({.frames = 50});
    list.Add(clip, "in=0.4 out=0.6");
    list.Add(clip, "in=1.2 out=1.4");
    list.file->FileRateSet(-1);
    list.playlist->PlaylistPosSet(1, 0.2, 0);
    // Starts the list again from its first end. Two items of five pictures make ten in a pass, and
    // the second pass must equal the first, beginning at the far end.
    list.listener->onEvent = [&, done = false](const std::string& event) mutable {
        if (event == "EOL" && !std::exchange(done, true)) list.Start();
    };
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL", 2);
    const auto frames = list.record.Frames();
    ASSERT_EQ(frames.size(), 20u);
    for (size_t i = 0; i < 10; ++i) EXPECT_EQ(frames[i].number, frames[i + 10].number);
}

TEST(PlaylistPlay, TurnedRoundBehindItsEndItBeginsAtTheOtherOne) {
    const std::string clip = MakeClip({.frames = 50});
    // The first pass runs in the direction opposite to rate and the second along it.
    for (double rate : {1, -1}) {
        TestList list;
        list.Set("loop", "false");
        list.Set("object::background", "");
        list.Add(clip, "in=0.4 out=0.52");
        list.Add(clip, "in=1.2 out=1.32");
        list.file->FileRateSet(-rate);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        // After the end the list goes to where its next pass in the old direction would begin: to
        // the far end, 0.24 s, if it ran backwards, or to 0. The turn must come after that, so the
        // position is read until it is there.
        for (double place = -1; rate > 0 ? place < 0.2 : place != 0;) list.file->FilePosGet(&place);    // has rewound
        list.file->FileRateSet(rate);
        list.record.Forget();
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        std::vector<int> numbers;
        for (auto& frame : list.record.Frames()) numbers.push_back(frame.number);
        // Turns the backward pass round, so both directions are compared with one list of
        // pictures.
        if (rate < 0) std::ranges::reverse(numbers);
        EXPECT_THAT(numbers, ElementsAre(10, 11, 12, 30, 31, 32)) << rate;
    }
}

TEST(PlaylistPlay, TurnsRoundOnTheLastPictureOfAnItem) {
    for (const char* converts : {"0", "1"}) {
        TestList list;
        list.Set("active_frc", converts);
        list.Set("object::background", "");
        const std::string clip = MakeClip({.frames = 50});
        list.Add(clip, "in=0.04 out=0.2");
        list.Add(clip, "in=1");
        std::vector<int> numbers;
        // Keeps each picture once in a row. The fourth is 4, at the out point, where the film is
        // turned backwards. The seventh is 1, at the in point, where it is turned forwards again
        // and runs on into the next item at 25.
        list.listener->onFrame = [&](const Record::Entry& frame) {
            if (!numbers.empty() && numbers.back() == frame.number) return;
            numbers.push_back(frame.number);
            const size_t shown = numbers.size();    // at its out point, then at its in point
            if (shown == 4 || shown == 7)
                std::async(std::launch::async, [&] { list.file->FileRateSet(shown == 4 ? -1 : 1); }).get();
        };
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitUntil(
            [](auto& entries) { return std::ranges::count(entries, 26, &Record::Entry::number) > 0; });
        // The handler writes into the numbers, so the list is closed before they are cut. Picture
        // 26 was waited for, hence there are more than the eleven that are compared.
        list.Close();
        numbers.resize(11);
        EXPECT_THAT(numbers, ElementsAre(1, 2, 3, 4, 3, 2, 1, 2, 3, 4, 25)) << converts;
    }
}

TEST(PlaylistPlay, TurnedRoundAndStoppedInAPauseItLosesNoPicture) {
    TestList list;
    list.Set("object::background", "");
    list.Add(MakeClip({.frames = 50}), "in=0.4");
    AtPicture(list, 15, [&] { list.file->FilePlayPause(0); });
    ASSERT_EQ(list.Start(), S_OK);
    int held = -1;
    // The picture that is held is known when the last two frames have the same number.
    list.record.WaitUntil([&](auto& entries) {
        held = entries.back().number;
        return held >= 0 && entries[entries.size() - 2].number == held;
    });
    list.file->FileRateSet(-1);
    list.file->FilePlayStop(0);
    list.record.Forget();
    ASSERT_EQ(list.Start(), S_OK);
    int next = held;
    // Looks for the first frame that differs from the held one. It must be the picture before it:
    // the turn is made in the pause and then the list is stopped, and neither may cost a picture.
    list.record.WaitUntil([&](auto& entries) {
        for (auto& entry : entries)
            if (next == held && entry.event.empty()) next = entry.number;
        return next != held;
    });
    EXPECT_EQ(next, held - 1);
}

TEST(PlaylistPlay, WhatIsAddedWhileItPlaysBackwardsBeginsAtItsOutPoint) {
    const std::string clip = MakeClip({.frames = 50});
    for (const char* opensAtOnce : {"true", "false"}) {
        TestList list;
        list.Set("object::background", "");
        list.Set("object::file.check_at_add", opensAtOnce);
        list.file->FileRateSet(-1);
        list.Add(clip, "out=0.2");
        list.Add(clip, "in=0.4 out=0.6");
        // Backwards, position 0 of an item is its end, so the first item plays from 4 to 0. The
        // looping list then goes round to the second, which must begin at 14.
        list.playlist->PlaylistPosSet(0, 0, 0);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOF", 2);
        std::vector<int> numbers;    // of the second one, the first time
        int ends = 0;
        for (auto& entry : list.record.Entries()) {
            ends += entry.event == "EOF";
            // Between the first and the second "EOF" are the frames of the second item.
            if (ends == 1 && entry.event.empty()) numbers.push_back(entry.number);
        }
        EXPECT_THAT(numbers, ElementsAre(14, 13, 12, 11, 10)) << opensAtOnce;
    }
}

TEST(PlaylistPlay, ShowsEachPositionInAPause) {
    TestList list;
    list.Set("object::background", "");
    const std::string clip = MakeClip({.frames = 50});
    list.Add(clip);
    list.Add(clip, "in=1.2 out=1.6");
    ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
    // Times in the whole list, and the picture each must show. 2.2 s is 0.2 s into the second
    // item, whose first picture is 30, so it is 35.
    for (auto& [time, number] : {std::pair{0.4, 10}, {1.0, 25}, {2.2, 35}, {0.2, 5}}) {
        EXPECT_EQ(list.playlist->PlaylistPosSet(-1, time, 0), S_OK);
        // The list stays paused, so the new picture has to appear without a start.
        list.record.WaitUntil([&, wanted = number](auto& entries) { return entries.back().number == wanted; });
    }
    EXPECT_EQ(list.State(), eZS_Paused);
}

// The list waits for a reader, or for a receiver that keeps the pace.
TEST(PlaylistPlay, ItemsComeAndGoWhileTheOutputStandsStill) {
    for (const char* mode : {"2", "4"}) {
        for (const char* converts : {"0", "1"}) {
            TestList list;
            list.Set("rate_control", mode);
            list.Set("active_frc", converts);
            Z_VID_PROPS format{};
            format.eVideoFormat = eZVF_HD720_50p;
            list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
            list.Add("red");
            list.Add("green");
            ASSERT_EQ(list.Start(), S_OK);
            // The output has to stand still before the items go. In one mode the list waits for a
            // receiver, in the other one frame is out and the next isn't fetched.
            mode[0] == '2' ? list.WaitUntilItAwaitsReceiver() : list.record.WaitForFrames(1);
            // The item on air, then the one that took its place. The calls must return although no
            // frame can leave.
            EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(0, 0), S_OK);
            EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(0, 0), S_OK);
            EXPECT_EQ(list.playlist->PlaylistBackgroundSet(nullptr, u"blue", nullptr, nullptr), S_OK);
        }
    }
}

TEST(PlaylistPlay, AnotherPaceEndsTheWaitForAReceiver) {
    for (const char* mode : {"2", "4"}) {
        TestList list;
        list.Set("rate_control", mode);
        list.Add("red");
        ASSERT_EQ(list.Start(), S_OK);
        mode[0] == '2' ? list.WaitUntilItAwaitsReceiver() : list.record.WaitForFrames(1);
        // The list is in the middle of its wait here. It must notice the new mode at once, or the
        // five more frames would not come.
        list.Set("rate_control", "3");
        list.record.WaitForFrames(list.record.Frames().size() + 5);
    }
}

// It converts its frames at another speed only.
TEST(PlaylistPlay, AnItemBackAtNormalSpeedLosesNoPicture) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 49));
    item.As<IZProps>()->PropsSet(u"object::internal.convert_frame", u"true");
    ASSERT_EQ(item.As<IZFile>()->FileRateSet(1.25), S_OK);
    AtPicture(list, 20, [&] { EXPECT_EQ(item.As<IZFile>()->FileRateSet(1), S_OK); });
    list.Play();
    std::vector<int> numbers;
    for (const Record::Entry& frame : list.record.Frames())
        if (frame.number >= 20) numbers.push_back(frame.number);
    // At a speed of 1.25 five pictures go into four frames, so a step of 2 is usual. A step of 3
    // means that a picture was lost as the speed changed.
    for (size_t i = 1; i < numbers.size(); ++i) EXPECT_LE(numbers[i] - numbers[i - 1], 2) << numbers[i];
}

TEST(PlaylistPlay, APositionComesBeforeAnEnd) {
    for (const char* converts : {"0", "1"}) {
        TestList list;
        list.Set("active_frc", converts);
        list.Set("object::background", "");
        Z_VID_PROPS format{};
        format.eVideoFormat = eZVF_HD1080_25p;
        list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
        const std::string clip = MakeClip({.frames = 50});
        list.Add(clip);
        list.Add(clip, "in=1");
        bool sent = false;
        list.listener->onFrame = [&](const Record::Entry& frame) {
            // Picture 49 is the last one of the first item, so the position arrives when the next
            // item is due. It must win: frame 50 is picture 20, at 0.8 s, and not picture 25 of
            // the second item.
            if (frame.number != 49 || std::exchange(sent, true)) return;
            std::async(std::launch::async, [&] { list.playlist->PlaylistPosSet(0, 0.8, 0); }).get();
        };
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(51);
        EXPECT_EQ(list.record.Frames()[50].number, 20) << converts;
    }
}

TEST(PlaylistPlay, AReleasedItemClosesItsObject) {
    TestList list;
    ComPtr<IZItem> item = list.Add("red");
    ComPtr<IUnknown> inner;
    item->ItemInnerGet(inner.Put());
    list.playlist->PlaylistRemove(item.Get());
    // Out of the list, the object still works as long as the item is held.
    EXPECT_EQ(inner.As<IZFile>()->FilePlayStart(), S_OK);
    item.Reset();
    // The state is read until it is closed, as the closing may still be under way when the item's
    // last reference has gone.
    for (eZState state = eZS_Running; state > eZS_Closed;) inner.As<IZObject>()->ObjectStateGet(&state);
}

TEST(PlaylistPlay, WhatHasPlayedLeavesADynamicList) {
    TestList list;
    list.Set("dynamic", "true");
    for (const char* colour : {"red", "green", "blue"}) list.Add(colour, "out=0.1");
    ASSERT_EQ(list.Start(), S_OK);
    // The list isn't told to end its loop. It ends because each item leaves it after its turn,
    // until there is nothing to come round to.
    list.record.WaitForEvent("EOL");
    int32_t count = -1;
    list.playlist->PlaylistGetCount(&count, nullptr);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(list.State(), eZS_Stopped);
}

TEST(PlaylistPlay, APositionBeforeTheStartTakesNothingFromADynamicList) {
    TestList list;
    list.Set("dynamic", "true");
    for (const char* colour : {"red", "green", "blue"}) list.Add(colour, "out=1");
    // The two items that the position passes over haven't been on air, so they stay.
    EXPECT_EQ(list.playlist->PlaylistPosSet(2, 0, 0), S_OK);
    int32_t count = 0;
    list.playlist->PlaylistGetCount(&count, nullptr);
    EXPECT_EQ(count, 3);
}

TEST(PlaylistPlay, TellsWhenNothingCanBePlayed) {
    TestList list;
    list.Set("object::file.check_at_add", "false");
    list.playlist->PlaylistCommandAdd(u"mute", u"1");
    list.playlist->PlaylistCommandAdd(u"mute", u"0");    // would go round for ever
    // Two commands and nothing to show: the start must give up after a round and fail. The same
    // holds with one, two or three files that can't be opened.
    EXPECT_EQ(list.Start(), E_FAIL);
    for (int missing = 1; missing <= 3; ++missing) {
        list.Add("/nowhere/missing.mp4");
        EXPECT_EQ(list.Start(), E_FAIL) << missing;
        EXPECT_EQ(list.State(), eZS_Stopped);
    }
}

// Its first start has nothing left to play; the next one begins the list anew.
TEST(PlaylistPlay, AListWhoseLastItemIsLostUnderItHasEnded) {
    TestList list;
    list.Set("loop", "false");
    list.Add("red", "out=0.2");
    const ComPtr<IZItem> last = list.Add("green", "out=0.2");
    ASSERT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
    // The list stands at this item when its new file fails to open, and the old one is closed by
    // then. The start finds nothing behind it to play, so it leads to "EOL" and not to an error.
    EXPECT_NE(last->FileNameSet(u"/nowhere/missing.mp4", u"force_close=true"), S_OK);
    EXPECT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.State(), eZS_Stopped);
    EXPECT_EQ(list.Start(), S_OK);
    EXPECT_EQ(list.State(), eZS_Running);
}

TEST(PlaylistPlay, ACommandHoldsTheLastPicture) {
    TestList list;
    list.Set("object::background", "");
    const std::string clip = MakeClip({.frames = 50});
    list.Add(clip, "out=0.4");
    list.playlist->PlaylistCommandAdd(u"pause_last");
    list.Add(clip, "in=1 out=1.4");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(15);
    // Ten pictures and then the repeats: frame 14 is still picture 9. The index is 1, as the list
    // stands at the command and no longer at the film.
    EXPECT_EQ(list.record.Frames()[14].number, 9);
    EXPECT_EQ(list.State(), eZS_Paused);
    EXPECT_EQ(list.Index(), 1);
    EXPECT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOF", 2);
    // The second film has run to its end by now. The loop cuts the record back to its first
    // picture, 25, and the frame before that must still be the held picture 9.
    auto frames = list.record.Frames();
    while (frames.back().number != 25) frames.pop_back();
    EXPECT_EQ(frames[frames.size() - 2].number, 9);
}

TEST(PlaylistPlay, AnItemThatWasHeldBeginsAgain) {
    TestList list;
    list.Set("object::background", "");
    list.Add(MakeClip({.frames = 50}), "out=0.4");
    list.playlist->PlaylistCommandAdd(u"pause_last");
    list.playlist->PlaylistCommandAdd(u"mute", u"0");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("pause 0.000");
    list.record.Forget();
    // Behind the held command is one that shows nothing, so the list comes round to the film it
    // still holds at picture 9. That must begin anew, as picture 5 can't come from there
    // otherwise.
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitUntil([](auto& entries) {
        return std::any_of(entries.begin(), entries.end(), [](auto& entry) { return entry.number == 5; });
    });
}

// The header says 90 s in place of 2.
TEST(PlaylistPlay, AFilmsTrueLengthMovesWhatFollowsIt) {
    std::string film = ReadWholeFile(MakeClip({.name = "length.mkv", .frames = 50}));
    const size_t duration = film.find("\x44\x89\x88");
    ASSERT_NE(duration, film.npos);
    // The eight bytes behind the three-byte mark are a floating-point number with the highest byte
    // first. The value is in milliseconds, and its bytes are turned round from the order of the
    // machine.
    const uint64_t milliseconds = __builtin_bswap64(std::bit_cast<uint64_t>(90'000.0));
    std::memcpy(film.data() + duration + 3, &milliseconds, sizeof milliseconds);
    const std::string path = MakeFile("wrong length.mkv", film);

    TestList list;
    list.Set("loop", "false");
    list.Add(path);
    list.Add("red", "out=1");
    // The offset of the second item in the list, which is the length that the list takes the film
    // to have.
    auto secondStarts = [&] {
        double offset = 0;
        list.playlist->PlaylistGetByIndex(1, &offset, nullptr, nullptr);
        return offset;
    };
    EXPECT_NEAR(secondStarts(), 90, 0.1);
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    // As the film has been played, its end is known to be at 50 pictures, two seconds, and the red
    // item moves up from 90.
    EXPECT_NEAR(secondStarts(), 2, 0.1);
    ASSERT_EQ(list.Start(), S_OK);    // opened again, it says 90 again
    list.record.WaitForEvent("EOL", 2);
    EXPECT_NEAR(secondStarts(), 2, 0.1);
}
