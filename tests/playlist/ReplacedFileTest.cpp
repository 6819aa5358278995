// A file that another program replaces while it waits, open, for its turn.
#include <filesystem>
#include <fstream>

#include "tests/playlist/PictureRuns.h"
#include "tests/playlist/ScheduleTools.h"

using namespace nolvaret;

namespace {

// As a copy that gets its name when it is whole.
void PutFile(const std::string& path, const std::string& content) {
    // The stream is a temporary, so it is flushed and closed at the end of this statement, before
    // the rename. The rename then swaps the file under that name in one step: whoever holds the
    // old one open goes on reading the old content.
    std::ofstream(path + ".new", std::ios::binary) << content;
    std::filesystem::rename(path + ".new", path);
}

// Two seconds of pictures from 0 on. The new one has three, from 100 on.
struct News {
    // Written in place, the file stays the same one and is truncated first, so a reader that has
    // it open meets the new bytes at its next read. PutFile leaves such a reader with the old
    // content and puts another file under the name.
    void Replace() const {
        if (isInPlace)
            std::ofstream(path, std::ios::binary) << renewed;
        else
            PutFile(path, renewed);
    }

    bool isInPlace = false;    // the same file gets the new content
    // So large that no old one would seem to have grown to that length.
    const std::string renewed =
        ReadWholeFile(MakeClip({.name = "renewed.ts", .frames = 75, .firstNumber = 100, .more = "-muxrate 8M"}));
    const std::string path = MakeFile("news.ts", ReadWholeFile(MakeClip({.name = "news.ts", .frames = 50})));
};

// What the item's own film is known to last, also while another one interrupts that.
double LengthOf(const ComPtr<IZItem>& item) {
    BStr saved;
    item.As<IZPersist>()->PersistSaveToString(nullptr, saved.Put(), nullptr);
    // The space before the name keeps attributes that merely end in "duration" from matching.
    const std::string text = saved.Utf8(), name = " duration='";
    const size_t at = text.find(name);
    // Without the attribute the answer is 0, which the waiting loops take as "not new yet".
    // Otherwise atof begins right behind the opening quote and stops at the closing one.
    return at == text.npos ? 0 : std::atof(text.c_str() + at + name.size());
}

// Asks every 10 ms until the length is within 0.1 of 3 seconds, which is what 75 frames at 25 a
// second last. The old 2 seconds and the 0 for no answer both keep it waiting, so it fits only
// items whose new film lasts 3 seconds.
void WaitUntilItIsNew(const ComPtr<IZItem>& item) {
    while (std::abs(LengthOf(item) - 3) > 0.1) std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

struct PlayedList : OnePass {
    PlayedList() { Set("rate_control", "1"); }
    void WaitForPicture(int number) {
        // Only the latest entry is compared, so this waits for a picture as it goes on air and
        // isn't satisfied by one from earlier in the record.
        record.WaitUntil([number](auto& entries) { return entries.back().number == number; });
    }
    // The news are replaced while the list plays. Once `waiting` has the new ones, that place leads close to its turn.
    void PlayWithNewNews(const ComPtr<IZItem>& waiting, double place) {
        // ASSERT_EQ needs a function that returns void and leaves only this one: after a failed
        // start the expectations of the test still run.
        ASSERT_EQ(Start(), S_OK);
        WaitForPicture(5);
        news.Replace();
        // Without this wait the jump could bring the turn of the waiting item while it still has
        // the old film.
        WaitUntilItIsNew(waiting);
        file->FilePosSet(place, 0);
        record.WaitForEvent("EOL");
    }
    News news;
};

// What plays along with a film. Its pictures have numbers from 1000 on, and its sound is as loud; the new one's 2000.
struct Companion {
    explicit Companion(const Clip& kind) : kind(kind) {}
    std::string Make(int level) const {
        Clip clip = kind;
        clip.firstNumber = level;
        // The filter gives each sample the same value, level / 32768, which as 16-bit PCM is the
        // level itself: 1000 / 32768 is stored as 1000. One sample is therefore enough to tell the
        // old sound from the new.
        clip.sound = "-af 'aeval=" + std::to_string(level) + "/32768:c=same' -c:a pcm_s16le";
        return ReadWholeFile(MakeClip(clip));
    }
    void Replace() const { PutFile(path, Make(2000)); }
    // Begins with a space, so that it can be appended to other parameters as it is.
    std::string As(const std::string& option) const { return " " + option + "='" + path + "'"; }

    // Has to stay before path: members are initialised in the order of their declaration, and the
    // initialiser of path calls Make, which reads kind.
    const Clip kind;
    const std::string path = MakeFile(kind.name, Make(1000));
};

// Which of them have been new on air.
struct Renewed : PlayedList {
    Renewed() {
        Set("loop", "true");
        // The flags only ever go from false to true, so one frame with the new content is enough,
        // and a test can look at them at any later time.
        Watch([this](IZFrame* frame) {
            stub = stub || NumberOf(frame) == 2000;
            const Z_RECT half{320, 0, 640, 192};
            ComPtr<IZFrame> right;
            if (SUCCEEDED(QueryFor<IZFFrame_I>(frame)->FrameCut(right.Put(), -1, &half)))
                eye = eye || NumberOf(right.Get()) > 2000;
            int32_t bytes = 0;
            uint8_t* samples = nullptr;
            frame->FrameAudioGetBytes(&bytes, &samples);
            // A frame without audio counts as sample 0, which is neither 1000 nor 2000 and so sets
            // lacksSound below.
            const int sample = bytes > 0 ? reinterpret_cast<int16_t*>(samples)[0] : 0;
            sound = sound || sample == 2000;
            lacksSound = lacksSound || (sample != 1000 && sample != 2000);
        });
    }
    // The callback writes to the flags of this object, and they are destroyed before the base
    // class is. The list is closed here, while they still exist.
    ~Renewed() { Close(); }
    std::atomic<bool> stub{false}, eye{false}, sound{false}, lacksSound{false};
};

}    // namespace

TEST(ReplacedFile, IsTheNextItem) {
    for (const bool isInPlace : {false, true}) {
        PlayedList list;
        list.news.isInPlace = isInPlace;
        list.Add(LongFilm());
        const ComPtr<IZItem> next = list.Add(list.news.path);
        list.PlayWithNewNews(next, 9.8);
        // The jump to 9.8 seconds leads to picture 9.8 * 25 = 245, so the last five pictures of
        // the long film come first and then all 75 of the new one, with none of the old.
        EXPECT_THAT(list.Runs(), testing::EndsWith("245-249 100-174")) << isInPlace;
        // The list counts the new length as well: 10 + 3 seconds, where the old film would give
        // 12.
        EXPECT_NEAR(list.Duration(), 13, 0.01) << isInPlace;
    }
}

TEST(ReplacedFile, IsTheNextPassOfWhatRepeats) {
    PlayedList list, listOfLoop;
    list.Set("loop", "true");
    list.Add(list.news.path);
    // Repeats the item, while the other list repeats itself. Both play the file of the first list,
    // so a single Replace reaches them both.
    listOfLoop.Add(list.news.path, "loop=true");
    for (PlayedList* each : {&list, &listOfLoop}) {
        ASSERT_EQ(each->Start(), S_OK);
        each->WaitForPicture(5);
    }
    list.news.Replace();
    for (PlayedList* each : {&list, &listOfLoop}) {
        // Picture 110 occurs once in each pass of the new film. Its second time shows that one
        // pass has gone by in full and the next has begun, which the run "100-174 100-" then
        // confirms.
        each->record.WaitUntil(
            [](auto& entries) { return std::ranges::count(entries, 110, &Record::Entry::number) >= 2; });
        EXPECT_THAT(each->Runs(), testing::HasSubstr("-49 100-174 100-"));
    }
}

TEST(ReplacedFile, IsABreak) {
    PlayedList list;
    ComPtr<IZItem> spot;
    list.Add(LongFilm()).As<IZBreaks>()->BreaksAdd(8, nullptr, BStr(list.news.path), nullptr, spot.Put());
    // The break is at 8 seconds, picture 200, and the jump to 7.8 leads to picture 195. The film
    // shows 200, gives way to the new spot and goes on with 201.
    list.PlayWithNewNews(spot, 7.8);
    EXPECT_THAT(list.Runs(), testing::EndsWith("-200 100-174 201-249"));
}

TEST(ReplacedFile, BelongsToAFilm) {
    const Companion stub({.name = "stub.png", .frames = 1, .video = "-c:v png", .soundSeconds = 0});
    // The sound lasts 4 seconds and the range of the film only 75 pictures, 3 seconds, so the
    // sound can't run out before the pass ends.
    const Companion eye({.name = "eye.mkv", .soundSeconds = 0}),
        sound({.name = "sound.wav", .frames = 0, .soundSeconds = 4});
    Renewed two, one;    // of two items each is open as the next one all the time
    two.Add(LongFilm(), Pictures(0, 74) + stub.As("img_stub"));
    two.Add(LongFilm(), Pictures(0, 74) + eye.As("right_eye_video") + sound.As("external_audio"));
    one.Add(LongFilm(), "loop=true " + Pictures(0, 74) + stub.As("img_stub") + sound.As("external_audio"));
    for (Renewed* list : {&two, &one}) {
        ASSERT_EQ(list->Start(), S_OK);
        list->record.WaitForFrames(10);
    }
    for (const Companion* each : {&stub, &eye, &sound}) each->Replace();
    // The waits are the test: they end when every companion that the list uses has been new on
    // air. The second list has no film for the right eye, so that flag isn't asked for there.
    two.record.WaitUntil([&](auto&) { return two.stub && two.eye && two.sound; });
    one.record.WaitUntil([&](auto&) { return one.stub && one.sound; });
}

TEST(ReplacedFile, IsNotTakenWhereTheFilmWouldLoseItsSound) {
    const Companion sound({.name = "sound.wav", .frames = 0, .soundSeconds = 4});
    const std::string film = Pictures(0, 74) + sound.As("external_audio");
    Renewed two, one;    // as above
    for (int i = 0; i < 2; ++i) two.Add(LongFilm(), film);
    one.Add(LongFilm(), "loop=true " + film);
    for (Renewed* list : {&two, &one}) {
        ASSERT_EQ(list->Start(), S_OK);
        list->record.WaitForFrames(10);
    }
    PutFile(sound.path, "damaged");
    // 90 frames are more than the 75 of one pass, so at least one change to a next pass happens
    // while the damaged file is in place.
    for (Renewed* list : {&two, &one}) list->record.WaitForFrames(90);
    sound.Replace();
    for (Renewed* list : {&two, &one}) {
        list->record.WaitUntil([&](auto&) { return list->sound.load(); });
        // Not one frame was silent or had other samples, neither while the file was damaged nor at
        // the change to the new sound.
        EXPECT_FALSE(list->lacksSound);
    }
}

TEST(ReplacedFile, IsNothingToTheFilmThatFollowed) {
    PlayedList list;
    const ComPtr<IZItem> item = list.Add(list.news.path);
    list.Add(LongFilm(), Pictures(200, 204));
    ASSERT_EQ(list.Start(), S_OK);
    list.WaitForPicture(5);
    // The old news plays to its end, then the item goes on with the long film from 1 second to 5
    // before its end: pictures 25 to 124 of 250. From here on the item no longer names the file
    // that is replaced.
    EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), u"change_type=next in=1 out=-5"), S_OK);
    list.news.Replace();
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.Runs(), "0-49 25-124 200-204");
}

TEST(ReplacedFile, GoesOnWhereTheOldOneWasLeft) {
    const std::string spot = MakeClip({.name = "spot.mp4", .frames = 250, .firstNumber = 500});
    for (const bool stops : {false, true}) {
        PlayedList list;
        const ComPtr<IZItem> item = list.Add(list.news.path);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(20);
        if (stops)
            EXPECT_EQ(list.file->FilePlayStop(0), S_OK);
        else
            EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(spot), u"change_type=break"), S_OK);
        // The spot has numbers from 500 on and the new film from 100 on, so what is below 100 is
        // of the old one. The highest of these is where it was left.
        int last = 0;
        for (const Record::Entry& frame : list.record.Frames())
            if (frame.number < 100) last = std::max(last, frame.number);
        list.news.Replace();
        WaitUntilItIsNew(item);
        // The jump goes to second 7 of the spot, which lasts 10, and so leaves the item 3 more
        // seconds to get ready.
        stops ? list.Start() : item.As<IZFile>()->FilePosSet(7, 0);    // the new one may still lack its first picture
        list.record.WaitForEvent("EOL");
        // The same place has a number higher by 100 in the new film. If the old one was left after
        // 22, the new one begins with 123.
        EXPECT_THAT(list.Runs(), testing::EndsWith(" " + std::to_string(last + 101) + "-174"));
    }
}

// The list of packets of the old one would lead to other places in the new one.
TEST(ReplacedFile, GoesOnOnAirWhereTheOldOneIsOverwritten) {
    Clip film{.name = "old.mp4", .frames = 150, .more = "-movflags +faststart"};
    film.video += " -b:v 6M -maxrate 6M -bufsize 2M -x264-params nal-hrd=cbr:filler=1";    // isn't read at once
    const std::string path = MakeFile("show.mp4", ReadWholeFile(MakeClip(film)));
    const std::string old = ReadWholeFile(path);
    film.firstNumber = 200;
    // The longer film still has pictures behind the place where the old one is overwritten; the
    // one of 5 frames ends before it, as picture 10 has been on air by then.
    for (const int frames : {175, 5}) {
        film.name = "renewed" + std::to_string(frames) + ".mp4";
        film.frames = frames;
        const std::string renewed = ReadWholeFile(MakeClip(film));
        // Each round overwrites the file, so the next needs the old content back before its list
        // opens it.
        PutFile(path, old);
        PlayedList list;
        list.Add(path);
        list.Add(LongFilm(), Pictures(0, 4));
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(10);
        std::ofstream(path, std::ios::binary) << renewed;
        list.record.WaitForEvent("EOL");
        int last = 0;
        for (const Record::Entry& frame : list.record.Frames())
            if (frame.number < 200) last = std::max(last, frame.number);
        // With 149, its last picture, the old film would have been played in full, and the round
        // would show nothing.
        EXPECT_LT(last, 149);
        const std::string rest = frames == 5 ? "" : " " + std::to_string(last + 201) + "-374";    // it's over by then
        EXPECT_EQ(list.Runs(), "0-" + std::to_string(last) + rest + " 0-4");
    }
}

TEST(ReplacedFile, IsOverWhereTheOldOneWasLeftBehindItsEnd) {
    PlayedList list;
    PutFile(list.news.path, ReadWholeFile(LongFilm()));
    const ComPtr<IZItem> item = list.Add(list.news.path);
    ASSERT_EQ(list.Start(), S_OK);
    // Picture 90 is at 3.6 seconds, behind the 3 that the new film lasts.
    list.WaitForPicture(90);
    EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), u"change_type=break in=4"), S_OK);
    list.news.Replace();
    WaitUntilItIsNew(item);
    // Five pictures of the interrupting film are left from here, 245 to 249. The new film has
    // nothing at 3.6 seconds, so these are the last of the list.
    item.As<IZFile>()->FilePosSet(9.8, 0);
    list.record.WaitForEvent("EOL");
    EXPECT_THAT(list.Runs(), testing::EndsWith(" 245-249"));
}

// The list waits there for a start time. What is longer now shows that at its next turn.
TEST(ReplacedFile, IsOverWhereTheOldOneHasEnded) {
    const News news;
    ScheduledPass list;
    const ComPtr<IZItem> item = list.Add(news.path);
    list.StartAt(list.AddPictures(10, 15), "13:00:00");
    ASSERT_EQ(list.Start(), S_OK);
    list.WaitForState(eZS_Stopped);
    news.Replace();
    WaitUntilItIsNew(item);
    // The item has been played to its end. The greater length alone doesn't make it go on: the
    // list stays stopped, and FilePlayStart has to give it another turn.
    ASSERT_EQ(list.Start(), S_OK);
    EXPECT_EQ(list.State(), eZS_Stopped);
    ASSERT_EQ(item->FilePlayStart(), S_OK);
    // The state is "stopped" already before this turn, so waiting for that alone could return too
    // early. The last new picture has to come first.
    list.WaitForPicture(174);
    list.WaitForState(eZS_Stopped);
    list.SetClock("13:00:00");
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.Pictures(), "0-49 100-174 10-14");
}

// The new one has a leader that is a second longer. Breaks that are still to come follow it.
TEST(ReplacedFile, GoesOnAtTheSameTimecodeWhereItsRangeIsGivenSo) {
    const std::string spot = MakeClip({.name = "spot.mp4", .frames = 250, .firstNumber = 500});
    const std::string renewed = ReadWholeFile(
        MakeClip({.name = "renewed.mov", .frames = 125, .firstNumber = 100, .more = "-timecode 09:59:59:00"}));
    const std::string old = ReadWholeFile(MakeClip({.name = "old.mov", .more = "-timecode 10:00:00:00"}));
    for (const std::string_view interruption : {"break", "news", "stop"}) {
        SCOPED_TRACE(interruption);
        PlayedList list;
        const std::string path = MakeFile("show.mov", old);
        // In the old film this is picture 25 up to, but not including, 75. The new one begins a
        // second earlier, so 10:00:01:00 is its frame 50, picture 150, and the range ends with
        // 199.
        const ComPtr<IZItem> item = list.Add(path, "tc_in=10:00:01:00 tc_out=10:00:03:00");
        const auto breaks = item.As<IZBreaks>();
        ComPtr<IZItem> advert;
        if (interruption == "break") breaks->BreaksAdd(0.4, nullptr, BStr(spot), nullptr, advert.Put());
        breaks->BreaksAdd(1.6, nullptr, BStr(spot), u"in=8 out=8.2", nullptr);
        ASSERT_EQ(list.Start(), S_OK);
        // The first break is 0.4 seconds into the range: 25 + 10 = 35, the picture waited for
        // here.
        list.WaitForPicture(35);
        if (interruption == "news") item.As<IZFile>()->FileNameSet(BStr(spot), u"change_type=break");
        if (interruption == "stop") list.file->FilePlayStop(0);
        if (interruption != "stop") list.WaitForPicture(505);
        int last = 0;
        for (const Record::Entry& frame : list.record.Frames())
            if (frame.number < 100) last = std::max(last, frame.number);
        PutFile(path, renewed);
        while (LengthOf(item) < 4.9) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        // More than 0.1 seconds of the advert have been on air, so the new range ends it at once.
        if (interruption == "break") advert->FileInOutSet(0, 0.1);
        if (interruption == "news") item.As<IZFile>()->FilePosSet(9, 0);
        if (interruption == "stop") list.Start();
        list.record.WaitForEvent("EOL");
        // An old number n has its timecode at n + 125 in the new film, so the first new picture is
        // last + 126. The second break follows 1.6 seconds into the range, after 150 + 40 = 190,
        // with five pictures from 500 + 8 * 25 = 700 on.
        EXPECT_THAT(list.Runs(), testing::EndsWith(" " + std::to_string(last + 126) + "-190 700-704 191-199"));
    }
}

TEST(ReplacedFile, IsNotTakenBeforeItIsWhole) {
    PlayedList list;
    list.Set("loop", "true");
    list.Add(LongFilm());
    const ComPtr<IZItem> next = list.Add(list.news.path);
    ASSERT_EQ(list.Start(), S_OK);
    list.WaitForPicture(5);
    const std::string& whole = list.news.renewed;
    size_t written = whole.size() / 2;
    PutFile(list.news.path, whole.substr(0, written));
    std::ofstream writer(list.news.path, std::ios::binary | std::ios::app);
    // Adds one transport stream packet at a time for about 3 seconds. As long as the file keeps
    // growing, the item has to show the 2 seconds of the old film.
    for (int i = 0; i < 15; ++i, written += 188) {
        writer.write(whole.data() + written, 188).flush();
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        EXPECT_NEAR(LengthOf(next), 2, 0.1);
    }
    // The stream remains open after this, so the item can't depend on the writer closing the file.
    writer.write(whole.data() + written, whole.size() - written).flush();
    WaitUntilItIsNew(next);
}

// The clock of a file server is ahead, or the one here was set back: then it is the same film all the same.
TEST(ReplacedFile, IsNoneThatWasWrittenByAnotherClock) {
    // Stands before the list, so that the other clock is in force when the films are opened and
    // until the list is gone.
    const TestClock yearsBehind;
    PlayedList list;
    for (int first : {0, 60, 150}) list.Add(LongFilm(), Pictures(first, first + 49));
    list.playlist->PlaylistPosSet(2, 0, 0);
    AtPicture(list, 170, [&] { list.playlist->PlaylistPosSet(0, 0, 0); });
    ASSERT_EQ(list.Start(), S_OK);
    list.WaitForPicture(74);
    list.file->FilePlayStop(0.7);
    list.record.WaitForEvent("EOL");
    // The third film was left at picture 170. At its next turn it has to play as one run from its
    // first picture, 150.
    EXPECT_THAT(list.Runs(), testing::EndsWith(" 150-199"));
}
