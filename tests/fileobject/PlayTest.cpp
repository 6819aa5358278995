/*
 * Plays short generated clips through a film object's COM-style interfaces and checks what comes
 * out. The frames carry numbers, so the list of numbers in a record shows a gap, a repeat or a
 * wrong order, while the recorded events tell how one target gave way to another. A typical test
 * loads a target, plays it, waits for an event or a count of frames and then compares the record.
 * Tests that act in mid-play do so from the onFrame and onEvent callbacks, or from a second thread
 * while a silent pipe holds up a target that is opening. The change_type option decides whether a
 * new target follows the running one, takes its place or interrupts it for a while.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <future>
#include <map>
#include <regex>

#include "fileobject/OwnFilm.h"
#include "tests/decoder/StreamServer.h"
#include "tests/fileobject/FileTools.h"

using namespace nolvaret;
using testing::ElementsAre;

namespace {

std::vector<int> Numbers(const Record& record) {
    std::vector<int> numbers;
    for (const auto& frame : record.Frames()) numbers.push_back(frame.number);
    return numbers;
}

// Both ends are included: Range(0, 49) holds 50 numbers, as many as ShortClip has frames. With
// last below first the list is empty.
std::vector<int> Range(int first, int last) {
    std::vector<int> numbers;
    for (int number = first; number <= last; ++number) numbers.push_back(number);
    return numbers;
}

// Joins two lists instead of adding their members: Range(0, 1) + Range(0, 1) is 0, 1, 0, 1. The
// left list is taken by value, so the caller's own stays as it was.
std::vector<int> operator+(std::vector<int> a, const std::vector<int>& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// The clip is made at the first call and kept for the rest of the process, so tests may compare a
// reported path with ShortClip(). Its 50 frames run at 25 a second, which is why 0.4 in the
// options means number 10.
const std::string& ShortClip() {
    static const std::string path = MakeClip({.name = "short.mp4", .frames = 50});
    return path;
}
const std::string& OtherClip() {    // its numbers begin anew, so tests tell the two by their order
    static const std::string path = MakeClip({.name = "other.mp4", .frames = 30});
    return path;
}

// A file whose disk doesn't answer.
struct DeadFile {
    // MakeFile leaves an ordinary file at the path, and mkfifo refuses a name that is taken, so
    // that file goes first. Someone who opens the pipe for reading then blocks until a writer
    // comes.
    DeadFile() {
        unlink(path.c_str());
        EXPECT_EQ(mkfifo(path.c_str(), 0600), 0);
    }
    // Closing the writer gives a reader that still waits for data the end of the file. Tests
    // declare this object after their player, so it is destroyed first and the pipe is let go
    // before the player is taken down.
    ~DeadFile() {
        close(writer);
        unlink(path.c_str());    // or the next one would wait for a reader
    }
    // A non-blocking open for writing fails on a pipe as long as nobody has it open for reading,
    // so success proves that the player has got to the file. The writer then stays open and sends
    // nothing: the reader finds neither data nor an end. The loop has no limit, so call this only
    // when something is sure to open the path.
    void WaitUntilItIsRead() {
        while ((writer = open(path.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC)) < 0) std::this_thread::yield();
    }

    const std::string path = MakeFile("dead.mp4", "");
    int writer = -1;
};

}    // namespace

TEST(FilePlay, PlaysAFileToItsEnd) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip()), S_OK);
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(Numbers(player.record), Range(0, 49));
    // The first frame of a run carries the break flag, and so does the first one of a new pass, as
    // LoopsWithoutAGap checks.
    EXPECT_TRUE(player.record.Frames()[0].flags & eZFF_Break);
    EXPECT_THAT(player.record.Events(), ElementsAre("start", "end", "EOF stop"));
    // Reaching the end doesn't stop the object by itself; that takes eof_stop, as in
    // EndsStoppedWhenAskedTo.
    EXPECT_EQ(player.State(), eZS_Running);
}

TEST(FilePlay, StopsAtTheOutPoint) {
    // The out point itself is no longer shown. At 25 frames a second 0.4 is number 10 and 1.2 is
    // number 30, so 29 is the last. A negative out counts from the end: 2 - 0.4 = 1.6 seconds is
    // number 40, so 39 is the last. In a timecode the final field counts frames: 00:00:01:00 is
    // number 25, so 24 is the last.
    const struct {
        const char* points;
        int first, last;
    } cases[] = {{"in=0.4 out=1.2", 10, 29}, {"out=-0.4", 0, 39}, {"in=00:00:00:10 out=00:00:01:00", 10, 24}};
    for (const auto& [points, first, last] : cases) {
        TestFile player;
        ASSERT_EQ(player.Load(ShortClip(), points), S_OK);
        ASSERT_EQ(player.Play(), S_OK);
        player.record.WaitForEvent("EOF stop");
        EXPECT_EQ(Numbers(player.record), Range(first, last)) << points;
        EXPECT_TRUE(player.record.Frames().back().flags & eZFF_Last) << points;
    }
}

TEST(FilePlay, LoopsWithoutAGap) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip(), "loop=true in=0.4 out=1.2"), S_OK);
    ASSERT_EQ(player.Play(), S_OK);
    // The range has 20 frames, so 60 make three passes. More may arrive before the stop takes
    // hold, hence the cut to 60 before the comparison.
    player.record.WaitForFrames(61);
    player.file->FilePlayStop(0);
    std::vector<int> numbers = Numbers(player.record);
    numbers.resize(60);
    EXPECT_EQ(numbers, Range(10, 29) + Range(10, 29) + Range(10, 29));
    // Index 20 is the first frame of the second pass, after the indexes 0 to 19 of the first.
    EXPECT_TRUE(player.record.Frames()[20].flags & eZFF_Break);
}

TEST(FilePlay, GoesOnWithTheNextTarget) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip()), S_OK);
    player.owner->onFrame = [&, done = false](const Record::Entry& frame) mutable {
        // The second clip has a number 5 too. Without done it would queue itself again there, and
        // the test would never see its end.
        if (frame.number == 5 && !std::exchange(done, true)) player.Load(OtherClip(), "change_type=NEXT");
        return S_OK;
    };
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(Numbers(player.record), Range(0, 49) + Range(0, 29));
    EXPECT_THAT(player.record.Events(), ElementsAre("start", "EOF next", "start next", "end", "EOF stop"));
    BStr path;
    player.file->FileNameGet(path.Put());
    // The name follows the target that plays: once the next one has taken over, the first clip is
    // no longer reported.
    EXPECT_EQ(path.Utf8(), OtherClip());
}

// Both ways of queueing must leave the running film as it was. With out=0.2 it has 0.2 * 25 = 5
// frames, 0 to 4; it then ends or, when it loops, begins its next pass, and its name stays the
// same.
TEST(FilePlay, EndsAsUsualWhenTheNextTargetFails) {
    for (std::string how : {"next", "next_no_cache"})
        for (bool loops : {false, true}) {
            SCOPED_TRACE(how + (loops ? " loops" : ""));
            TestFile test;
            ASSERT_EQ(test.Load(ShortClip(), loops ? "out=0.2 loop=true" : "out=0.2"), S_OK);
            ASSERT_EQ(test.file->FilePlayStart(), S_OK);
            // With next the target is opened during the call, so Load reports the missing file.
            // With next_no_cache it is opened at its turn, so Load accepts it and the failure
            // shows up only later, as a missing "start next".
            EXPECT_EQ(FAILED(test.Load("/no/such.mp4", "change_type=" + how)), how == "next");
            test.Connect();
            test.record.WaitForEvent(loops ? "start loop" : "EOF stop");
            if (loops) test.record.WaitForFrames(10);
            // A loop goes on while the record is read, so the list is cut to two passes of five.
            std::vector<int> numbers = Numbers(test.record);
            if (loops) numbers.resize(10);
            EXPECT_EQ(numbers, loops ? Range(0, 4) + Range(0, 4) : Range(0, 4));
            EXPECT_THAT(test.record.Events(), testing::Not(testing::Contains("start next")));
            BStr path;
            test.file->FileNameGet(path.Put());
            EXPECT_EQ(path.Utf8(), ShortClip());
        }
}

// The file has two sound tracks, 0 and 1, made by mapping the same sound twice. Once it has been
// opened, its tracks and length stay known after the close: track 1 is accepted, while 5 doesn't
// exist and leaves the choice at 1.
TEST(FilePlay, KeepsATrackThatWasChosenWhileItWasClosed) {
    TestFile test;
    ASSERT_EQ(test.Load(MakeClip({.name = "two.mkv", .frames = 10, .more = "-map 0:v -map 1:a -map 1:a"})), S_OK);
    ASSERT_EQ(test.object->ObjectStart(nullptr), S_OK);
    const std::string duration = test.Get("file::duration");
    test.object->ObjectClose();
    test.Set("file::audio_track", "1");
    EXPECT_EQ(test.Get("file::audio_track"), "1");
    EXPECT_EQ(test.Get("file::duration"), duration);
    test.Set("file::audio_track", "5");
    EXPECT_EQ(test.Get("file::audio_track"), "1");
}

// Nobody writes to this pipe, so a player that tried to read it as a picture would hang for as
// long as the very large max_wait lets it. The start has to refuse it by its kind of file instead.
TEST(FilePlay, APipeIsNoPicture) {
    const std::string path = MakeFile("pipe.png", "");
    ASSERT_EQ(unlink(path.c_str()), 0);
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
    TestFile test;
    test.Load(path, "open_file.max_wait=600000");
    EXPECT_EQ(test.object->ObjectStart(nullptr), FILE_E_BAD_IMAGE);
}

TEST(FilePlay, InverseInterlaceSwapsTheFields) {
    TestFile test;
    ASSERT_EQ(test.Load("colorbars-pal", "interlace=inverse"), S_OK);
    std::vector<eZInterlace> orders;
    int refusals = 3;    // a frame that is offered again isn't turned again
    // The first three calls refuse their frame, so the first four entries in orders come from one
    // picture and the fifth from the one after it. Swapping the fields anew at each offer would
    // make the entries alternate.
    test.owner->onFrame = [&](const Record::Entry&) {
        ComPtr<IZFrame> frame;
        Z_AV_PROPS props{};
        if (SUCCEEDED(test.object->ObjectFrameGet(frame.Put(), nullptr))) frame->FrameAVPropsGet(&props);
        if (orders.size() < 5) orders.push_back(props.vidProps.eInterlace);
        return refusals-- > 0 ? PACKER_E_NOT_NOW : S_OK;
    };
    ASSERT_EQ(test.Play(), S_OK);
    test.record.WaitForFrames(5);
    // Closes before the check, since the callback adds to orders while frames are still being
    // delivered.
    test.object->ObjectClose();
    EXPECT_THAT(orders, testing::Each(eZI_Field2First));
}

TEST(FilePlay, ComesBackFromABreak) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip()), S_OK);
    player.owner->onFrame = [&, done = false](const Record::Entry& frame) mutable {
        // The number 20 can come up again, in the other clip and when the film resumes a little
        // early, so done keeps the interruption to a single one.
        if (frame.number == 20 && !std::exchange(done, true)) player.Load(OtherClip(), "change_type=break");
        return S_OK;
    };
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    EXPECT_THAT(player.record.Events(), ElementsAre("start", "EOF break", "start break", "end", "EOF stop"));

    const std::vector<int> numbers = Numbers(player.record);
    ASSERT_GE(numbers.size(), 21u + 30);
    // The film shows 21 frames, 0 to 20, before the 30 of the other clip, so index 51 is the first
    // after its return. Where exactly it resumes may differ by two frames, but it must still run
    // to 49.
    EXPECT_EQ(std::vector(numbers.begin(), numbers.begin() + 21 + 30), Range(0, 20) + Range(0, 29));
    EXPECT_NEAR(numbers[21 + 30], 21, 2);
    EXPECT_EQ(numbers.back(), 49);
}

TEST(FilePlay, WhatWasSaidAboutAFilmHoldsForNoOther) {
    using Look = std::tuple<int, int, int>;    // the number, the sound's channels, the aspect
    struct Looks {
        std::vector<Look> film, other;
        std::string documents[2];    // their options of the film: before the other one, and while it plays
    };
    // Plays the film with the given options and, at its tenth frame, loads the other clip in the
    // given way; an empty one plays the film alone, for reference. The look of each frame is
    // sorted by the name the player reports at that moment. Each list passes the size of ten once,
    // so each document is taken once.
    auto play = [](const std::string& params, const std::string& how) {
        Looks looks;
        TestFile player;
        EXPECT_EQ(player.Load(ShortClip(), params), S_OK);
        player.owner->onFrame = [&](const Record::Entry& frame) {
            BStr path, document;
            player.file->FileNameGet(path.Put());
            const bool isFilm = path.Utf8() == ShortClip();
            (isFilm ? looks.film : looks.other).emplace_back(frame.number, frame.channels, frame.aspect);
            if ((isFilm ? looks.film : looks.other).size() != 10) return S_OK;
            player.object.As<IZPersist>()->PersistSaveToString(nullptr, document.Put(), nullptr);
            // Only the first line of the saved document is kept for the comparison.
            looks.documents[isFilm ? 0 : 1] = document.Utf8().substr(0, document.Utf8().find('\n'));
            if (isFilm && !how.empty()) {
                EXPECT_EQ(player.Load(OtherClip(), "change_type=" + how), S_OK);
            }
            return S_OK;
        };
        EXPECT_EQ(player.Play(), S_OK);
        player.record.WaitForEvent("EOF stop");
        // The callback writes to looks by reference, so the player is closed before they are
        // returned.
        player.object->ObjectClose();
        return looks;
    };
    // The stub is a single picture without sound and the outside sound has one channel. Either
    // would show in the looks of the other clip, which has two channels, if the film's options
    // were carried over to it.
    const std::string picture = MakeClip({.name = "stub.png", .frames = 1, .video = "-c:v png", .soundSeconds = 0});
    const std::string sound = MakeClip({.name = "mono.mp4", .frames = 50, .channels = 1});
    // The reference is the other clip after a film without options. Whatever options the film is
    // given below, the other clip must look the same, frame by frame.
    const std::vector<Look> other = play("", "next").other;
    ASSERT_EQ(other.size(), 30u);
    EXPECT_EQ(std::get<1>(other[9]), 2);
    for (const std::string& params :
         {std::string("audio_track=-1"), std::string("video_track=-1"), std::string("aspect_ratio=4:3"),
          "external_audio='" + sound + "'", "img_stub='" + picture + "'"}) {
        // How the film ends when nothing interrupts it. After a break it has to look like this
        // again, which shows that its options came back with it.
        const Look last = play(params, "").film.back();
        for (const char* how : {"break", "next", "next_no_cache"}) {
            SCOPED_TRACE(params + " " + how);
            const Looks looks = play(params, how);
            EXPECT_EQ(looks.other, other);
            EXPECT_EQ(looks.film.back(), last);
            // During a break the film is merely waiting, so what is saved is still the film's
            // options. With next the film is over, and the document may change.
            if (std::string(how) == "break") {
                EXPECT_EQ(looks.documents[1], looks.documents[0]);
            }
        }
    }
}

TEST(FilePlay, WhatIsSetDuringAnInterruptionIsNotForTheFilm) {
    const std::string news = MakeClip({.name = "mono.mp4", .frames = 50, .channels = 1});
    ComPtr<IZAudioTrack> track;    // a client keeps it
    // The info tags are cut out, so that two documents differ only in what was set.
    auto document = [](TestFile& player) {
        BStr text;
        player.object.As<IZPersist>()->PersistSaveToString(nullptr, text.Put(), nullptr);
        return std::regex_replace(text.Utf8(), std::regex("<info [^>]*>"), "");
    };
    // The first entry does nothing: it shows that the break alone leaves the document unchanged.
    // The others change the sound, the tracks, the aspect, the range or the timecode, either
    // through the player or through a track object that was fetched from the film.
    const std::function<void(TestFile&)> calls[] = {
        [](TestFile&) {},
        [&](TestFile&) { EXPECT_EQ(track->TrackMuteSet(-1, true, 0), S_OK); },
        [&](TestFile&) { EXPECT_EQ(track->TrackModeSet(eZAT_Disabled, -1, 0), S_OK); },
        [](TestFile& player) { player.Set("file::audio_track", "-1"); },
        [](TestFile& player) { player.Set("file::video_track", "-1"); },
        [](TestFile& player) { player.Set("file::aspect_ratio", "4:3"); },
        [](TestFile& player) { player.Set("file::out", "0.8"); },
        [](TestFile& player) { player.Set("file::start_timecode", "10:00:00:00"); }};
    for (const auto& call : calls) {
        SCOPED_TRACE(&call - calls);
        TestFile player;
        ASSERT_EQ(player.Load(ShortClip()), S_OK);
        std::string before, during;
        player.owner->onFrame = [&, count = 0](const Record::Entry&) mutable {
            // The gain is set before the document is taken, so it belongs to the film and must be
            // found again during the break and after it. The track is fetched before the break as
            // well, so it is the film's and not one of the news.
            if (++count == 10) {
                EXPECT_EQ(player.object.As<IZAudio>()->AudioTrackGetByIndex(0, nullptr, track.Put()), S_OK);
                EXPECT_EQ(track->TrackGainSet(1, -3, 0), S_OK);
                before = document(player);
                EXPECT_EQ(player.Load(news, "change_type=break"), S_OK);
            }
            // Frames 11 to 60 belong to the news, which have 50, so the twentieth is well inside
            // them.
            if (count == 20) {
                call(player);
                during = document(player);
            }
            return S_OK;
        };
        ASSERT_EQ(player.Play(), S_OK);
        player.record.WaitForEvent("EOF stop");
        EXPECT_EQ(during, before);
        EXPECT_EQ(document(player), before);
        const Record::Entry last = player.record.Frames().back();
        // A setting that had reached the film would show here: out=0.8 would end it at 19, and the
        // one-channel sound or another aspect would change the other two values.
        EXPECT_EQ(std::tuple(last.number, last.channels, last.aspect), std::tuple(49, 2, 5));
        EXPECT_EQ(track->TrackModeSet(eZAT_Enabled, -1, 0), S_OK);    // is still the film's
    }
}

// The stream's numbers begin at 300 and those of the clip that interrupts it end at 29, so a
// number tells where a frame came from. out=1 leaves 25 frames, and the interruption must not be
// counted against them.
TEST(FilePlay, AStreamPlaysItsWholeRange) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "range.ts", .frames = 200, .firstNumber = 300})));
    for (const bool loops : {false, true}) {
        TestFile player(TestFile::Client);
        ASSERT_EQ(player.Load(sender.Url(), "out=1"), S_OK);
        player.Set("loop", loops ? "true" : "false");
        player.listener->onFrame = [&, shown = 0](const Record::Entry&) mutable {
            auto interrupt = [&] { EXPECT_EQ(player.Load(OtherClip(), "change_type=break"), S_OK); };
            // Load runs on another thread, yet the callback waits for it. The call thus comes from
            // outside the delivery, but still falls exactly on the tenth frame.
            if (++shown == 10) std::async(std::launch::async, interrupt).get();
        };
        ASSERT_EQ(player.file->FilePlayStart(), S_OK);
        const std::string end = loops ? "EOF loop" : "EOF stop";
        player.record.WaitForEvent(end);
        const auto entries = player.record.Entries();
        const auto over = std::ranges::find(entries, end, &Record::Entry::event);    // the next pass may have begun
        EXPECT_NEAR(std::count_if(entries.begin(), over, [](auto& entry) { return entry.number >= 300; }), 25, 1);
        // With a loop, 20 more frames have to come, so the stream didn't get stuck after its first
        // pass.
        if (loops) player.record.WaitForFrames(player.record.Frames().size() + 20);
    }
}

TEST(FilePlay, AFilmWaitsWhateverHappensToWhatInterruptsIt) {
    // What may happen to the news: a target that fails to follow them, one that fails to replace
    // them, a setting, and further news on top. None of it may cost the film its rest.
    const std::function<void(TestFile&)> calls[] = {
        [](TestFile& player) { EXPECT_TRUE(FAILED(player.Load("/no/such.mp4", "change_type=next"))); },
        [](TestFile& player) { EXPECT_TRUE(FAILED(player.Load("/no/such.mp4"))); },
        [](TestFile& player) { player.Set("file::audio_track", "0"); },
        [](TestFile& player) { player.Load(ShortClip(), "change_type=break out=0.2"); }};
    for (const auto& call : calls) {
        TestFile player;
        ASSERT_EQ(player.Load(ShortClip()), S_OK);
        player.owner->onFrame = [&, count = 0](const Record::Entry&) mutable {
            // The film shows 21 frames first, and the 31st overall is the tenth of the news, so
            // each call hits the news while they play.
            if (++count == 21) player.Load(OtherClip(), "change_type=break");
            if (count == 31) call(player);
            return S_OK;
        };
        ASSERT_EQ(player.Play(), S_OK);
        player.record.WaitForEvent("EOF stop");
        EXPECT_THAT(player.record.Events(), testing::Contains("start break"));
        EXPECT_EQ(player.record.Frames().back().number, 49);
    }
}

// The last news come before those that they interrupt have a picture.
TEST(FilePlay, WhatIsInterruptedStaysOpenBehindAllThatComesBeforeIt) {
    TestFile player;
    // The test deletes its file, so it works on a copy; ShortClip is shared with other tests.
    const std::string path = MakeFile("gone.mp4", ReadWholeFile(ShortClip()));
    ASSERT_EQ(player.Load(path), S_OK);
    player.owner->onFrame = [&, count = 0](const Record::Entry&) mutable {
        ++count;
        // The film and four interruptions all play the same file, so each of the 50 numbers must
        // come up five times. The two loads at 30 follow each other within one callback. The file
        // is deleted at 35, while four of the five are waiting, so they can only go on with what
        // they already hold open.
        for (const int due : {10, 20, 30, 30})
            if (count == due) player.Load(path, "change_type=break");
        if (count == 35) std::remove(path.c_str());
        return S_OK;
    };
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    std::map<int, int> shown;
    for (const int number : Numbers(player.record)) ++shown[number];
    EXPECT_EQ(shown.size(), 50u);
    for (const auto& [number, times] : shown) EXPECT_EQ(times, 5) << number;
}

// "EOF break" and "start break" mark the return to the film, not the interruption. The first news
// play once, as frames 11 to 40, although the film loops. The second begin after frame 60 and loop
// at 90 and 120; their loop is switched off at 140, so they end at 150. That gives two pairs of
// loop events between the two returns.
TEST(FilePlay, WhatInterruptsAFilmRepeatsOnlyWhenItIsToldTo) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip(), "loop=true"), S_OK);
    player.owner->onFrame = [&, count = 0](const Record::Entry&) mutable {
        ++count;
        if (count == 10) player.Load(OtherClip(), "change_type=break");
        if (count == 60) player.Load(OtherClip(), "change_type=break loop=true");
        if (count == 140) player.Set("loop", "false");
        return S_OK;
    };
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("start break", 2);
    EXPECT_THAT(player.record.Events(), ElementsAre("start", "EOF break", "start break", "EOF loop", "start loop",
                                                    "EOF loop", "start loop", "EOF break", "start break"));
}

// A position ends both at once.
TEST(FilePlay, AFilmRepeatsAsBeforeWhateverTheNewsOnItsNewsWereTold) {
    for (const std::string repeats : {"true", "false"}) {
        for (const bool isStopped : {false, true}) {
            SCOPED_TRACE(repeats + (isStopped ? " stopped" : ""));
            TestFile player;
            ASSERT_EQ(player.Load(ShortClip(), "loop=" + repeats), S_OK);
            ASSERT_EQ(player.Play(), S_OK);
            player.record.WaitForEvent("start");
            EXPECT_EQ(player.Load(OtherClip(), "change_type=break"), S_OK);
            // The second news get the opposite of the film's own setting, so a value that leaked
            // from them would be seen at the end.
            EXPECT_EQ(
                player.Load(OtherClip(), "change_type=break loop=" + std::string(repeats == "true" ? "false" : "true")),
                S_OK);
            if (isStopped) player.file->FilePlayStop(0);
            // Ends the news and goes back to the film. The loop option read after it must be the
            // film's, whether the player runs or was stopped before.
            EXPECT_EQ(player.object.As<IZOwnFilm_I>()->FilmResume_I(false), S_OK);
            EXPECT_EQ(player.Get("loop"), repeats);
        }
    }
}

// The news are loaded by a relative path and loop, so they end only when FilmResume_I ends them.
// The event about that end must carry the path just as the client wrote it, not a form that was
// resolved on the way.
TEST(FilePlay, NewsThatAListEndsAreNamedAsTheirClientDid) {
    const std::string news = std::filesystem::relative(OtherClip());
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip(), "loop=true"), S_OK);
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForFrames(10);
    EXPECT_EQ(player.Load(news, "change_type=break loop=true"), S_OK);
    EXPECT_EQ(player.object.As<IZOwnFilm_I>()->FilmResume_I(false), S_OK);
    const std::vector<Record::Entry> told = player.record.Entries();
    const auto end = std::ranges::find(told, "EOF break", &Record::Entry::event);
    ASSERT_NE(end, told.end());
    EXPECT_EQ(end->path, news);
}

// While another thread closes what interrupted the film before.
TEST(FilePlay, AFrameCallbackMayInterruptAgainAtOnce) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip()), S_OK);
    int failures = 0;
    player.owner->onFrame = [&, last = -1](const Record::Entry& frame) mutable {
        // True once for each film number from 1 to 48. exchange returns the highest number so far
        // and stores the new one, so a number that comes again doesn't count. out=0.04 leaves the
        // news one frame, 0.04 * 25 = 1, whose number 0 is ruled out at the start.
        const bool isBack =
            frame.number > 0 && frame.number < 49 && frame.number > std::exchange(last, std::max(last, frame.number));
        if (isBack) failures += player.Load(OtherClip(), "change_type=break out=0.04") != S_OK;
        return S_OK;
    };
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(failures, 0);
    // 50 frames of the film and one for each of its 48 interruptions.
    EXPECT_EQ(Numbers(player.record).size(), 50u + 48);
}

TEST(FilePlay, WhatATargetOpensForHoldsNothingUp) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip()), S_OK);
    player.Set("file::read_file.max_wait", "100");    // nor does its end wait for longer
    player.owner->onFrame = [&, done = false](const Record::Entry&) mutable {
        if (!std::exchange(done, true)) player.Load(OtherClip(), "change_type=break loop=true");
        return S_OK;
    };
    ASSERT_EQ(player.Play(), S_OK);
    // The news now repeat and wouldn't end by themselves, so only FilmResume_I can bring the film
    // back.
    player.record.WaitForEvent("EOF loop");
    DeadFile dead;
    auto opened = std::async(std::launch::async,
                             [&] { return player.Load(dead.path, "change_type=break open_file.max_wait=600000"); });
    // From here on the second thread is known to hang inside Load, so the calls below really run
    // beside an unfinished opening.
    dead.WaitUntilItIsRead();
    EXPECT_EQ(player.object.As<IZOwnFilm_I>()->FilmResume_I(false), S_OK);    // as a position of its list does
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(player.record.Frames().back().number, 49);
    player.object->ObjectClose();
    // Closing the object breaks off the opening. Load returns E_ABORT long before its own wait is
    // over.
    EXPECT_EQ(opened.get(), E_ABORT);
}

TEST(FilePlay, AStopWaitsForNoTargetThatFollows) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip(), "out=0.2"), S_OK);
    ASSERT_EQ(player.file->FilePlayStart(), S_OK);
    DeadFile dead;
    // Queued with next_no_cache, the pipe is opened only when the film's five frames are nearly or
    // fully over. The stop then has to return although that opening hangs.
    ASSERT_EQ(player.Load(dead.path, "change_type=next_no_cache open_file.max_wait=600000"), S_OK);
    player.Connect();
    dead.WaitUntilItIsRead();
    EXPECT_EQ(player.file->FilePlayStop(0), S_OK);
}

TEST(FilePlay, WhatDoesntOpenAtItsTurnIsLeftOut) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip(), "out=0.2"), S_OK);
    // No writer ever comes here, so the opening itself stays blocked. The film must still report
    // its end after number 4 instead of waiting for the target's long open limit.
    DeadFile dead;
    ASSERT_EQ(player.Play(), S_OK);
    player.Load(dead.path, "change_type=next_no_cache open_file.max_wait=600000 read_file.max_wait=100");
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(player.record.Frames().back().number, 4);
}

// It is open, and its file may have gone since.
TEST(FilePlay, WhatIsQueuedBehindAStoppedFilmLeavesThatAlone) {
    const std::string film = ShortClip() + ".copy.mp4";
    std::filesystem::copy_file(ShortClip(), film, std::filesystem::copy_options::overwrite_existing);
    TestFile player;
    ASSERT_EQ(player.Load(film), S_OK);
    // Opens the film without playing it. After the file is deleted it can't be opened a second
    // time, so queueing another target must not make the player close and reopen it.
    ASSERT_EQ(player.object->ObjectStart(nullptr), S_OK);
    std::filesystem::remove(film);
    EXPECT_EQ(player.Load(OtherClip(), "change_type=next"), S_OK);
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(Numbers(player.record), Range(0, 49) + Range(0, 29));
}

TEST(FilePlay, KeepsWhatIsSetWhileATargetOpens) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip(), "loop=true"), S_OK);
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForFrames(5);
    DeadFile dead;
    auto opened = std::async(std::launch::async,
                             [&] { return player.Load(dead.path, "change_type=replace open_file.max_wait=1000"); });
    // Makes sure that Load is in the middle of opening. What is set now goes to the old target,
    // and it has to survive when the new one times out.
    dead.WaitUntilItIsRead();
    player.file->FileInOutSet(0.4, 1);
    player.Set("file::img.scale", "crop");
    EXPECT_EQ(opened.get(), Z_E_TIMEOUT);
    double in = 0, out = 0;
    player.file->FileInOutGet(&in, &out, nullptr);
    EXPECT_EQ(in, 0.4);
    EXPECT_EQ(out, 1);
    EXPECT_EQ(player.Get("file::img.scale"), "crop");
}

// The length of a film comes from its file and can't be set, and a refused attempt leaves it
// alone. A generated still has no length of its own: cutting it from 60 to 0.2 while it runs must
// bring its end forward, which the last wait relies on.
TEST(FilePlay, OnlyAFilmKnowsItsLength) {
    TestFile film, still;
    ASSERT_EQ(film.Load(ShortClip()), S_OK);
    ASSERT_EQ(film.Play(), S_OK);
    const std::string length = film.Get("file::duration");
    EXPECT_EQ(film.props->PropsSet(u"file::duration", u"1"), E_INVALIDARG);
    EXPECT_EQ(film.Get("file::duration"), length);
    ASSERT_EQ(still.Load("red", "duration=60"), S_OK);
    ASSERT_EQ(still.Play(), S_OK);
    EXPECT_EQ(still.props->PropsSet(u"file::duration", u"0.2"), S_OK);
    still.record.WaitForEvent("EOF stop");
}

// A picture may be out for as long as another thread takes for that.
TEST(FilePlay, ReplacesTheTargetAtItsPosition) {
    // The new target goes on where the old one was: numbers 0 to 20 come from the first clip and
    // 21 to 29 from the second, which together look like Range(0, 29). A restart would show a
    // second 0, and a missed change would run on to 49.
    for (const bool isInside : {true, false}) {
        TestFile player;
        ASSERT_EQ(player.Load(ShortClip()), S_OK);
        auto replace = [&] { EXPECT_EQ(player.Load(OtherClip(), "change_type=replace"), S_OK); };
        player.owner->onFrame = [&, done = false](const Record::Entry& frame) mutable {
            if (frame.number != 20 || std::exchange(done, true)) return S_OK;
            // Either the callback loads the target itself, or another thread does while the
            // callback waits for it. In the second case the frame is still being delivered when
            // the call arrives, so a Load that waited for that delivery would never return.
            isInside ? replace() : std::async(std::launch::async, replace).get();
            return S_OK;
        };
        ASSERT_EQ(player.Play(), S_OK);
        player.record.WaitForEvent("EOF stop");
        EXPECT_EQ(Numbers(player.record), Range(0, 29)) << isInside;
    }
}

// Its pictures go on one by one, whoever asks: the receiver of one of them, or a client while they run.
TEST(FilePlay, ChangesItsTrackBetweenTwoPictures) {
    // The second sound track is reduced to one channel, so the channel count of a frame tells
    // which track it was played with.
    const std::string film =
        MakeClip({.name = "two.mkv", .frames = 50, .more = "-map 0:v -map 1:a -map 1:a -ac:a:1 1"});
    for (const bool isInside : {true, false}) {
        TestFile player;
        ASSERT_EQ(player.Load(film, "loop=true"), S_OK);
        // When the client makes the change, done is true from the start and the callback does
        // nothing.
        player.owner->onFrame = [&, done = !isInside](const Record::Entry& frame) mutable {
            if (frame.number == 20 && !std::exchange(done, true)) player.Set("file::audio_track", "1");
            return S_OK;
        };
        ASSERT_EQ(player.Play(), S_OK);
        player.record.WaitForFrames(10);
        if (!isInside) player.Set("file::audio_track", "1");
        player.record.WaitUntil([](auto& entries) { return entries.back().channels == 1; });
        player.object->ObjectClose();
        const std::vector<int> numbers = Numbers(player.record);
        // The film loops, so index 50 must be number 0 again. A picture that was skipped or
        // repeated at the change of track would shift all that follow.
        for (size_t i = 0; i < numbers.size(); ++i) ASSERT_EQ(numbers[i], i % 50) << isInside;
    }
}

// Each pass is over before the other track can be ready for it.
TEST(TimedFilePlay, ChangesItsTrackInAShortLoop) {
    TestFile player;
    const std::string film = MakeClip({.name = "two.mkv", .frames = 2, .more = "-map 0:v -map 1:a -map 1:a -ac:a:1 1"});
    ASSERT_EQ(player.Load(film, "loop=true"), S_OK);
    ASSERT_EQ(player.Play(), S_OK);
    for (int i = 1; i <= 10; ++i) {
        player.Set("file::audio_track", i % 2 ? "1" : "0");
        // An odd i chooses track 1 with one channel, an even i track 0 with two: 2 - 1 % 2 = 1 and
        // 2 - 2 % 2 = 2. Waiting for each change before the next one makes sure that none of the
        // ten is passed over.
        player.record.WaitUntil([&](auto& entries) { return entries.back().channels == 2 - i % 2; });
    }
    player.object->ObjectClose();
    const std::vector<int> numbers = Numbers(player.record);
    for (size_t i = 0; i < numbers.size(); ++i) ASSERT_EQ(numbers[i], i % 2) << i;
}

// Its rounded time isn't behind the film.
TEST(FilePlay, ChangesItsTrackBeforeItsLastPicture) {
    // With these rates the frame times aren't round: number 49 begins at 49 * 1001 / 60000 =
    // 0.81748... seconds. The change at 48 leaves just that one picture, and it would be lost if
    // the new track were looked for behind it.
    for (const int rate : {25000, 60000}) {
        TestFile player;
        ASSERT_EQ(player.Load(MakeClip({.name = "two.mkv",
                                        .frames = 50,
                                        .rate = rate,
                                        .rateDivisor = 1001,
                                        .more = "-map 0:v -map 1:a -map 1:a -ac:a:1 1"})),
                  S_OK);
        player.owner->onFrame = [&](const Record::Entry& frame) {
            if (frame.number == 48) player.Set("file::audio_track", "1");
            return S_OK;
        };
        ASSERT_EQ(player.Play(), S_OK);
        player.record.WaitForEvent("EOF stop");
        EXPECT_EQ(Numbers(player.record), Range(0, 49)) << rate;
    }
}

TEST(FilePlay, PausesStepsAndGoesOn) {
    TestFile player(TestFile::Client);
    player.Set("active_frc", "0");
    ASSERT_EQ(player.Load(ShortClip()), S_OK);
    player.listener->onFrame = [&, done = false](const Record::Entry& frame) mutable {
        if (frame.number == 9 && !std::exchange(done, true)) {
            // The pause takes hold within the call: state and remaining time are already right
            // when the callback asks for them.
            EXPECT_EQ(player.file->FilePlayPause(0.1), S_FALSE);
            double remaining = 0;
            eZState state;
            player.file->FileStateGet(&state, &remaining);
            EXPECT_EQ(state, eZS_Paused);
            EXPECT_EQ(remaining, 0.1);
        }
    };
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    // Three tens, not a 3 and a 10. The pause lasts 0.1 * 25 = 2.5 frames, which makes three
    // repeats of the picture that is due, number 10. It then comes once more as the film goes on.
    const std::vector<int> repeats(3, 10);
    EXPECT_EQ(Numbers(player.record), Range(0, 9) + repeats + Range(10, 49));
    EXPECT_EQ(player.State(), eZS_Running);
    EXPECT_THAT(player.record.Events(), ElementsAre("start", "start pause-done", "EOF stop"));
}

TEST(FilePlay, StopsAndStartsAgain) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip(), "loop=true"), S_OK);
    EXPECT_EQ(player.State(), eZS_Closed);
    ASSERT_EQ(player.Play(), S_OK);
    // A second Play on a running film is no error, but S_FALSE says that nothing was started.
    EXPECT_EQ(player.Play(), S_FALSE);
    player.record.WaitForFrames(10);
    player.file->FilePlayStop(0);
    EXPECT_EQ(player.State(), eZS_Stopped);
    // Without this the wait for ten frames would be met at once by those of the first run.
    player.record.Forget();
    EXPECT_EQ(player.Play(), S_OK);
    player.record.WaitForFrames(10);
    player.object->ObjectClose();
    EXPECT_EQ(player.State(), eZS_Closed);
    EXPECT_THAT(player.record.Events(), testing::Contains("stop 0.000"));
}

TEST(FilePlay, EndsStoppedWhenAskedTo) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip(), "eof_stop=true in=1"), S_OK);
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(player.State(), eZS_Stopped);
    player.record.Forget();
    // A position of -1 goes back to the in point. in=1 is number 25, so the second run shows 25 to
    // 49 again.
    player.file->FilePosSet(-1, 0);
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(Numbers(player.record), Range(25, 49));
}

TEST(FilePlay, TellsWhyItCannotStart) {
    TestFile player;
    EXPECT_EQ(player.object->ObjectStart(nullptr), FILE_E_WRONG_STATE);
    EXPECT_EQ(player.State(), eZS_Error);
    // On an object that isn't open Load only takes the target, so the missing file comes to light
    // at the start. Compare PlaysOnWhenTheNewTargetFails, where a running film makes Load itself
    // report it.
    EXPECT_EQ(player.Load("/nowhere/clip.mp4"), S_OK);
    EXPECT_EQ(player.file->FilePlayStart(), Z_E_NO_ENTRY);
    EXPECT_EQ(player.State(), eZS_Error);
    // A new target also gets the object out of its error state; it needs no close in between.
    EXPECT_EQ(player.Load(ShortClip()), S_OK);
    EXPECT_EQ(player.file->FilePlayStart(), S_OK);
    EXPECT_EQ(player.State(), eZS_Running);
}

TEST(FilePlay, BeginsAgainFromItsOtherReader) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip()), S_OK);
    player.Set("_fast_rewind_", "true");
    player.listener->onEvent = [&, done = false](const std::string& event) mutable {
        // Goes back to the beginning from within the end event, once only, or the film would go
        // round for ever. The second "EOF stop" then ends the test.
        if (event == "EOF stop" && !std::exchange(done, true)) player.file->FilePosSet(-1, 0);
    };
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop", 2);
    EXPECT_EQ(Numbers(player.record), Range(0, 49) + Range(0, 49));
}

TEST(FilePlay, LoopsAFileThatHasGone) {
    TestFile player;
    const std::string path = MakeFile("gone.mp4", ReadWholeFile(ShortClip()));
    ASSERT_EQ(player.Load(path), S_OK);
    // Starting opens the file before it is deleted. The second pass must come from what is already
    // open, since the path no longer leads anywhere.
    ASSERT_EQ(player.object->ObjectStart(nullptr), S_OK);
    std::remove(path.c_str());
    player.Set("loop", "true");
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForFrames(100);
    player.file->FilePlayStop(0);
    std::vector<int> numbers = Numbers(player.record);
    numbers.resize(100);
    EXPECT_THAT(numbers, testing::ElementsAreArray(Range(0, 49) + Range(0, 49)));
}

TEST(FilePlay, PlaysOnWhenTheNewTargetFails) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip()), S_OK);
    player.owner->onFrame = [&](const Record::Entry& frame) {
        // On frames other than 5 the variable simply gets the expected code, so the check below
        // holds for them without a branch of its own.
        const HRESULT missing = frame.number == 5 ? player.Load("/nowhere/clip.mp4") : Z_E_NO_ENTRY;
        EXPECT_EQ(missing, Z_E_NO_ENTRY);
        const HRESULT none = frame.number == 6 ? player.Load("") : S_OK;
        EXPECT_EQ(none, S_OK);
        return S_OK;
    };
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(Numbers(player.record), Range(0, 49));
}

TEST(FilePlay, KeepsItsTargetWhenTheNewOneFailsBeforeTheStart) {
    for (const std::string how : {"normal", "replace", "break"}) {
        TestFile player;
        // out=0.4 belongs to the first target and leaves it numbers 0 to 9. If the failed Load had
        // dropped the options along with the attempt, the film would run to 49.
        ASSERT_EQ(player.Load(ShortClip(), "out=0.4"), S_OK);
        ASSERT_EQ(player.object->ObjectStart(nullptr), S_OK);
        EXPECT_EQ(player.Load("/nowhere/clip.mp4", "change_type=" + how), Z_E_NO_ENTRY);
        BStr path;
        player.file->FileNameGet(path.Put());
        EXPECT_EQ(path.Utf8(), ShortClip());
        ASSERT_EQ(player.Play(), S_OK);
        player.record.WaitForEvent("EOF stop");
        EXPECT_EQ(Numbers(player.record), Range(0, 9)) << how;
    }
}

// The reader's thread is about to change over to the next pass, while its reader is being closed.
TEST(FilePlay, AnEndGivesWayToANewTarget) {
    TestFile player;
    ASSERT_EQ(player.Load(ShortClip(), "loop=true"), S_OK);
    // Holds the thread that reports the end of a pass until the player names the new target, which
    // happens only through the Load further down. Stop and Load must therefore get through without
    // waiting for this callback, or both sides would wait for each other.
    player.listener->onEvent = [&](const std::string& event) {
        BStr path;
        while (event == "EOF loop" && path.Utf8() != "red") player.file->FileNameGet(path.Put());
    };
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF loop");
    EXPECT_EQ(player.file->FilePlayStop(0), S_OK);
    EXPECT_EQ(player.Load("red"), S_OK);
    EXPECT_EQ(player.State(), eZS_Stopped);
}

TEST(FilePlay, KeepsFramesInItsBuffer) {
    TestFile player;
    player.Set("object::experimental.buffers", "5");
    ASSERT_EQ(player.Load(ShortClip(), "loop=true"), S_OK);
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForFrames(100);
    player.object->ObjectClose();
    std::vector<int> numbers = Numbers(player.record);
    // 100 frames are two full passes; what came in before the close is cut off.
    numbers.resize(100);
    EXPECT_THAT(numbers, testing::ElementsAreArray(Range(0, 49) + Range(0, 49)));
}

TEST(FilePlay, ShowsAPictureInPlaceOfItsOwn) {
    TestFile player;
    const std::string picture = MakeClip({.name = "stub.png", .frames = 1, .video = "-c:v png", .soundSeconds = 0});
    ASSERT_EQ(player.Load(ShortClip(), "img_stub='" + picture + "'"), S_OK);
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    // The stub has a single frame, number 0, and it stands in for each of the film's 50 pictures.
    // The film still sets the length.
    EXPECT_EQ(Numbers(player.record), std::vector<int>(50, 0));
}

TEST(FilePlay, ChoosesATrackThatIsThere) {
    TestFile player;
    ASSERT_EQ(player.Load(MakeClip({.name = "silent.mp4", .frames = 25, .soundSeconds = 0})), S_OK);
    ASSERT_EQ(player.object->ObjectStart(nullptr), S_OK);
    // Without any sound track the choice ends up empty, while for video it falls back to 0, the
    // one track there is.
    player.Set("file::audio_track", "5");
    EXPECT_EQ(player.Get("file::audio_track"), "");
    player.Set("file::video_track", "5");
    EXPECT_EQ(player.Get("file::video_track"), "0");
}
