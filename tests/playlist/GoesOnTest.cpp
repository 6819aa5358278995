// A list that plays goes on, whatever ends, and whoever closes or moves what is on air.
#include <filesystem>
#include <map>
#include <optional>
#include <thread>

#include "playlist/Stretch.h"
#include "readers/ReaderFile.h"
#include "tests/playlist/Impatience.h"
#include "tests/playlist/PictureRuns.h"
#include "tests/server/ServerTools.h"

using namespace nolvaret;

namespace {

// What stands between two stretches of film. A nested list plays the pictures 0 to 4.
struct Between {
    // Becomes the suffix of the generated test's name through the lambda at the instantiation
    // below, so googletest accepts only letters, digits and underscores here, and no two entries
    // may share a name.
    const char* name;
    // Runs after the nested film has been cut to five pictures and before the film 100 to 104 is
    // appended. Whatever it appends to the outer list therefore lies between the two stretches.
    std::function<void(OnePass&, IZPlaylist& nested)> add;
    // The runs that Play() has to return, in the order of showing. "0-4 101-104" means that
    // picture 100 was left out, and a run that goes backwards reads "4-0".
    std::string wanted;
};

// googletest finds this by the type of the parameter when it describes a test. Without it the
// struct, which has no output operator, would be dumped as raw bytes.
void PrintTo(const Between& between, std::ostream* out) { *out << between.name; }

// Appends the command behind the entries that the list has by now, as the fourth argument, a
// position, is null. A failure is noted but doesn't end the test, since EXPECT is used and not
// ASSERT.
void Command(IZPlaylist* list, const char16_t* name, const char16_t* param, IUnknown* target = nullptr) {
    EXPECT_EQ(list->PlaylistCommandAdd(name, param, target, nullptr, nullptr), S_OK);
}

// Into so many small pictures a second.
void Convert(OnePass& list, double rate) {
    // The films here have 25 pictures a second, so a rate of 50 makes two frames of each picture
    // and a rate of 25 leaves one. Tests that count frames rely on that ratio.
    list.Set("active_frc", "1");
    Z_VID_PROPS format{};
    format.nWidth = 64, format.nHeight = 48, format.dblRate = rate;
    list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
}

struct ListGoesOn : testing::TestWithParam<Between> {};

// In each entry the nested film gives five pictures, as 0.2 s at 25 a second are 0 to 4. A skip of
// 0.04 s is one picture, so one run of that command makes the last film begin at 101. Had it run
// twice, the film would begin at 102, and not at all would give 100.
const Between kBetween[] = {
    {"BreakAtTheEndOfANestedList",
     [](OnePass&, IZPlaylist& nested) {
         ComPtr<IZItem> last;
         nested.PlaylistGetByIndex(0, nullptr, nullptr, last.Put());
         // The film ends at 0.2 s, so the break stands exactly on its end. The break has to come
         // before the nested list is left, hence 50-54 ahead of 100-104.
         last.As<IZBreaks>()->BreaksAdd(0.2, nullptr, BStr(LongFilm()), BStr(Pictures(50, 54)), nullptr);
     },
     "0-4 50-54 100-104"},
    {"PauseAtTheEndOfANestedList", [](OnePass&, IZPlaylist& nested) { Command(&nested, u"pause-out", u"0.2"); },
     "0-4 100-104"},
    {"PauseBehindANestedList", [](OnePass& list, IZPlaylist&) { Command(list.playlist.Get(), u"pause_last", u"0.2"); },
     "0-4 100-104"},
    {"CommandForAnotherObject",
     [](OnePass& list, IZPlaylist&) {
         // Static, because the command keeps pointing at an item of this list and runs during
         // Play(), long after this lambda has returned. The seek concerns that other item, so 100
         // to 104 must come whole.
         static TestList other;
         Command(list.playlist.Get(), u"seek", u"0.2", other.Add(LongFilm()).Get());
     },
     "0-4 100-104"},
    // Each of these skips one picture, so it tells how often it has run.
    {"CommandsBehindStops",
     [](OnePass& list, IZPlaylist&) {
         // Gives stop, gain, stop, gain and then the skip. Each stop interrupts the list in the
         // middle of a row of commands, and a list that began the row anew after a stop would run
         // commands a second time.
         for (int i = 0; i < 2; ++i) {
             Command(list.playlist.Get(), u"stop", u"0.05");
             Command(list.playlist.Get(), u"gain", u"-6");
         }
         Command(list.playlist.Get(), u"skip", u"0.04");
     },
     "0-4 101-104"},
    {"CommandBehindWhatIsMissing",
     [](OnePass& list, IZPlaylist&) {
         list.Set("object::file.check_at_add", "false");
         list.Add("/nowhere.mp4");
         Command(list.playlist.Get(), u"skip", u"0.04");
     },
     "0-4 101-104"},
    {"CommandBehindAMissingOneAndAStop",
     [](OnePass& list, IZPlaylist&) {
         list.Set("object::file.check_at_add", "false");
         // A dynamic list drops the entries that it has played, so the positions of the waiting
         // commands shift while the list is still working through them.
         list.Set("dynamic", "true");
         list.Add("/nowhere.mp4");
         Command(list.playlist.Get(), u"stop", u"0.05");
         list.Add("/nowhere.mp4");
         Command(list.playlist.Get(), u"skip", u"0.04");
     },
     "0-4 101-104"},
};

}    // namespace

// One body for the whole table. The parameter "playlist" wraps the film in a nested list, where it
// is entry 0, and the range set on it makes the first stretch short. The order of the steps
// matters: the parameter adds its entries before the last film, which must end up behind them.
TEST_P(ListGoesOn, ToTheNextItemBehind) {
    OnePass list;
    const ComPtr<IZPlaylist> nested = list.Add(LongFilm(), "playlist").As<IZPlaylist>();
    ComPtr<IZItem> first;
    nested->PlaylistGetByIndex(0, nullptr, nullptr, first.Put());
    first->FileInOutSet(0, 0.2);
    GetParam().add(list, *nested.Get());
    list.Add(LongFilm(), Pictures(100, 104));
    EXPECT_EQ(list.Play(), GetParam().wanted);
}

// ValuesIn copies the table, and the lambda turns each entry's name into the test's name, so a
// failure reads for example Behind/ListGoesOn.ToTheNextItemBehind/CommandsBehindStops.
INSTANTIATE_TEST_SUITE_P(Behind, ListGoesOn, testing::ValuesIn(kBetween),
                         [](const auto& info) { return std::string(info.param.name); });

// The list is a film, two commands and a second film. It is stopped at picture 4, and then it is
// moved onto the commands in three ways without being started. The commands have to wait for the
// next start, and then each of them runs one time before 100 comes.
TEST(StoppedList, RunsTheCommandsThatItStandsOnWhenItStarts) {
    const struct {
        const char* name;
        std::function<void(OnePass&)> act;
    } cases[] = {
        {"a position", [](OnePass& list) { EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK); }},
        {"a removal", [](OnePass& list) { EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(0, 0), S_OK); }},
        {"a removal of a missing one",
         [](OnePass& list) {
             // Puts a path that doesn't exist right behind the film. Once the film is removed the
             // list stands on that entry at position 0, and the commands follow only behind it.
             int32_t index = 1;
             list.Set("object::file.check_at_add", "false");
             list.playlist->PlaylistAdd(nullptr, u"/nowhere.mp4", nullptr, &index, nullptr);
             EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(0, 0), S_OK);
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 49));
        Command(list.playlist.Get(), u"first", nullptr);
        Command(list.playlist.Get(), u"second", nullptr);
        list.Add(LongFilm(), Pictures(100, 104));
        AtPicture(list, 4, [&] { list.file->FilePlayStop(0); });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("stop 0.000");
        c.act(list);
        // Checked while the list is still stopped: moving onto a command must not run it yet.
        EXPECT_EQ(list.Count("first"), 0);
        EXPECT_TRUE(list.Play().ends_with(" 100-104")) << list.Runs();
        EXPECT_EQ(list.Count("first"), 1);
        EXPECT_EQ(list.Count("second"), 1);
        // The total is checked besides the two names, so that a repetition of either command, or
        // one more command event, shows up as well.
        EXPECT_EQ(list.Count("playlist-command"), 2);
    }
}

// Playing starts with the second film and halts behind its last picture, by a command or by the
// film's own pause_out. After a stop and a turn the list must go back through that film, 14 to 10,
// and then through the first, 4 to 0. The film 20 to 24 must not appear, though it was the next
// one before the turn.
TEST(StoppedList, GoesBackIntoTheFilmThatItHasLeftWhenItTurnsRound) {
    for (const bool byCommand : {false, true}) {
        SCOPED_TRACE(byCommand);
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 4));
        const auto film = list.Add(LongFilm(), Pictures(10, 14)).As<IZProps>();
        if (byCommand)
            Command(list.playlist.Get(), u"pause_last", u"0");
        else
            film->PropsSet(u"pause_out", u"true");
        list.Add(LongFilm(), Pictures(20, 24));
        EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("pause 0.000");
        list.file->FilePlayStop(0);
        // A pause without a duration lasts until somebody starts the list. It is taken away here
        // so that the way back isn't halted by the same property.
        film->PropsSet(u"pause_out", u"");
        EXPECT_EQ(list.file->FileRateSet(-1), S_OK);
        EXPECT_EQ(list.Play(), "10-14 14-10 4-0");
    }
}

// At its last picture the same command would follow, for ever.
TEST(RunningList, GoesOnBehindACommandThatSeeksBehindTheItemsEnd) {
    // Each film lasts 0.2 s. A seek to 9 lies behind the first one, so the list goes on to 10. A
    // seek to 0.12 is picture 3, so 3 and 4 come again and meet the command once more, without
    // end. Backwards the beginning is the far end of the film, so a seek to 0 lets it pass to 4-0.
    const struct {
        double rate;
        const char *position, *runs;
    } cases[] = {{1, "9", "0-4 10-14"}, {1, "0.12", "0-4 3-4 3"}, {-1, "0", "14-10 4-0"}};
    for (const auto& c : cases) {
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 4));
        Command(list.playlist.Get(), u"seek", BStr(c.position));
        list.Add(LongFilm(), Pictures(10, 14));
        // Backwards it has to begin at the end of the last entry. The position of 100 s lies far
        // beyond that film, which leads to its last picture, 14.
        EXPECT_EQ(list.playlist->PlaylistPosSet(c.rate > 0 ? 0 : -1, c.rate > 0 ? 0 : 100, 0), S_OK);
        // A rate that is set already is answered with S_FALSE, which is also a success, so the
        // cases with rate 1 can't compare with S_OK.
        EXPECT_GE(list.file->FileRateSet(c.rate), S_OK);
        EXPECT_EQ(list.Start(), S_OK);
        // The second case has no end, so no EOL can be awaited. Its wanted runs are 5 + 2 + 2 + 1
        // = 10 frames, and what comes after them is left open by starts_with.
        list.record.WaitForFrames(10);
        EXPECT_TRUE(list.Runs().starts_with(c.runs)) << list.Runs();
    }
}

// A stop command lies between the films. After it has stopped the list, one turn must lead back
// over it into the film before, and a second turn must cancel the first, so that 10 to 14 follow
// as if nothing had happened.
TEST(StoppedList, GoesBackOverTheEntryThatHasStoppedIt) {
    for (const int turns : {1, 2}) {
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 4));
        Command(list.playlist.Get(), u"stop", nullptr);
        list.Add(LongFilm(), Pictures(10, 14));
        ASSERT_EQ(list.Start(), S_OK);
        // The stop is told before the list has moved on to the entry behind the command. Turning
        // it in between would test another moment, so the loop below waits for index 2.
        list.record.WaitForEvent("stop 0.000");
        while (list.Index() != 2) std::this_thread::yield();
        for (int turn = 1; turn <= turns; ++turn) EXPECT_EQ(list.file->FileRateSet(turn % 2 ? -1 : 1), S_OK);
        EXPECT_EQ(list.Play(), turns == 1 ? "0-4 4-0" : "0-4 10-14");
    }
}

// Backwards the film plays first and the command at position 0 lies at the far end of the way. It
// has to run one time in all, not once at the start and again at the end.
TEST(StoppedList, BeginsBackwardsBehindTheCommandsAtItsTop) {
    OnePass list;
    Command(list.playlist.Get(), u"mark", nullptr);
    list.Add(LongFilm(), Pictures(0, 4));
    EXPECT_EQ(list.file->FileRateSet(-1), S_OK);
    EXPECT_EQ(list.Play(), "4-0");
    EXPECT_EQ(list.Count("mark"), 1);
}

// A list that has not played yet stands at its beginning, from where nothing lies further back.
// Turned round, it begins at its end instead. A range that starts at 0.2 s cuts off the first five
// pictures, so the way back ends at 5 and not at 0.
TEST(StoppedList, TurnedRoundAtItsBeginningItBeginsAtItsEnd) {
    for (const double in : {0.0, 0.2}) {
        OnePass list;
        for (int first : {0, 100}) list.Add(LongFilm(), Pictures(first, first + 9));
        EXPECT_EQ(list.file->FileInOutSet(in, 0), S_OK);
        EXPECT_EQ(list.file->FileRateSet(-1), S_OK);
        EXPECT_EQ(list.Play(), in > 0 ? "109-100 9-5" : "109-100 9-0");
    }
}

// Without the client's choice a list turned round would begin with 109. Here the start is given to
// the first item itself, so 9 to 0 come, and the list ends there because nothing lies before that
// item.
TEST(StoppedList, BeginsBackwardsWithTheItemThatAClientStarts) {
    OnePass list;
    const ComPtr<IZItem> first = list.Add(LongFilm(), Pictures(0, 9));
    list.Add(LongFilm(), Pictures(100, 109));
    EXPECT_EQ(list.file->FileRateSet(-1), S_OK);
    EXPECT_EQ(first->FilePlayStart(), S_OK);
    // Play() isn't used, since starting the item has already set the list going.
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.Runs(), "9-0");
}

// The pause meets the list while it is only beginning. The same pause must not be reported by the
// start and then again by the playing.
TEST(StoppedList, TellsOnceThatACommandAtItsTopPausesIt) {
    OnePass list;
    Command(list.playlist.Get(), u"pause", u"0.2");
    list.Add(LongFilm(), Pictures(0, 4));
    list.Play();
    EXPECT_EQ(list.Count("pause 0.200"), 1);
}

// Five pictures of a clip are followed by a nested film that pauses for 0.2 s on its first
// picture, which is 10. Frames 6 to 10 are that pause. At each of them in turn the outer list gets
// a pause of its own, and throughout that one the picture must stay 10.
TEST(RunningList, HoldsTheLastPictureOfANestedListsPause) {
    OnePass list;
    const ComPtr<IZPlaylist> nested = list.Add(MakeClip({.frames = 5}), "playlist").As<IZPlaylist>();
    ComPtr<IZItem> pausing;
    nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(10, 14)), nullptr, pausing.Put());
    pausing.As<IZProps>()->PropsSet(u"pause_in", u"0.2");
    for (int frame = 6; frame <= 10; ++frame) {    // of the pause
        SCOPED_TRACE(frame);
        // The same list serves all five passes, so the record is emptied before each. Otherwise
        // the events of an earlier pass would answer the wait for EOL.
        list.record.Forget();
        list.listener->onFrame = [&, left = frame](const Record::Entry&) mutable {
            // The pause is ordered from another thread, as a client would do it, but the handler
            // waits for the answer. So the order falls exactly on this frame, and no further frame
            // can come before it is given.
            if (--left == 0) std::async(std::launch::async, [&] { list.file->FilePlayPause(0.2); }).get();
        };
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        for (const Record::Entry& shown : list.FramesFrom("pause 0.200", "start pause-done"))
            EXPECT_EQ(shown.number, 10);
    }
}

// Also that of a nested list, and when the list is started there once more.
TEST(ListEnd, FollowsACommandThatSkipsOverIt) {
    // Behind the first film lie two more of 0.2 s each, so a skip of 0.4 s leads exactly to the
    // end, and a skip of 9 s leads far beyond it. Either way neither 10 nor 20 may appear. A
    // nested list hands over to 30-34 in that case, and a list by itself ends.
    for (const bool isNested : {false, true})
        for (const bool isBreak : {false, true}) {
            SCOPED_TRACE(testing::Message() << (isNested ? "nested" : "by itself") << (isBreak ? ", in a film" : ""));
            OnePass list;
            // The list stays at its end instead of going back to its beginning. That is what lets
            // the second start below meet the end once more and add no picture to the runs.
            list.Set("object::playlist.eol_rewind", "false");
            const auto entries = isNested ? list.Add("", "playlist").As<IZPlaylist>() : list.playlist;
            ComPtr<IZItem> film;
            entries->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(0, 4)), nullptr, film.Put());
            // The break command lies at 0.12 s, which is where picture 3 begins. That picture is
            // still shown before the skip works, hence "0-3" in this variant and "0-4" in the
            // other.
            if (isBreak)
                film.As<IZBreaks>()->BreaksCommandAdd(0.12, u"skip", u"9", nullptr, nullptr);
            else
                Command(entries.Get(), u"skip", u"0.4");
            for (int first : {10, 20})
                entries->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(first, first + 4)));
            if (isNested) list.Add(LongFilm(), Pictures(30, 34));
            const std::string runs = std::string(isBreak ? "0-3" : "0-4") + (isNested ? " 30-34" : "");
            EXPECT_EQ(list.Play(), runs);
            if (isNested) continue;
            EXPECT_EQ(list.Start(), S_OK);
            list.record.WaitForEvent("EOL", 2);
            EXPECT_EQ(list.Runs(), runs);
        }
}

// The skip leads 0.2 s beyond the last film. In a loop this must not be carried over into the next
// round, which begins at picture 0 and not at its sixth. The eleven frames awaited are two whole
// rounds and the first picture of a third.
TEST(ListEnd, OfALoopGoesRoundBehindSuchACommand) {
    OnePass list;
    list.Set("loop", "true");
    list.Add(LongFilm(), Pictures(0, 4));
    Command(list.playlist.Get(), u"skip", u"0.2");
    EXPECT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(11);
    EXPECT_TRUE(list.Runs().starts_with("0-4 0-4 0")) << list.Runs();
}

// The last entry is a long pause. Stopped in it and started again, the list has nothing left and
// tells its end. The start after that must play it from the top, and meet the pause a second time.
TEST(ListEnd, IsReachedAgainFromTheLastCommand) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 4));
    Command(list.playlist.Get(), u"pause-out", u"100");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("pause 100.000");
    list.file->FilePlayStop(0);
    EXPECT_EQ(list.Start(), S_OK);
    // Read without waiting: the end has to be told by the time that the start above returns.
    EXPECT_EQ(list.Count("EOL"), 1);
    EXPECT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("pause 100.000", 2);    // the stop has ended the first one
    EXPECT_TRUE(list.Runs().ends_with("0-4")) << list.Runs();
}

// Backwards the film plays 4 to 0, and the command behind it sends the list to time 0, where going
// backwards nothing is left to show. The loop must go on with the film all the same, and not hang
// at that position.
TEST(RunningList, PassesACommandThatMovesItToWhereNothingPlays) {
    OnePass list;
    list.Set("loop", "true");
    list.Add(LongFilm(), Pictures(0, 4));
    Command(list.playlist.Get(), u"seek_list", u"0");
    EXPECT_EQ(list.file->FileRateSet(-1), S_OK);
    EXPECT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(11);
    EXPECT_TRUE(list.Runs().starts_with("4-0 4-0 4")) << list.Runs();
}

// The command "loop" with 2 repeats the two items that were played last. Forwards these are 0-4
// and 10-14, backwards 34-30 and 24-20. Two rounds of ten pictures and one more make the 21 frames
// awaited.
TEST(RunningList, PlaysTheLastItemsAgain) {
    for (const double rate : {1, -1})
        for (const bool stops : {false, true}) {
            SCOPED_TRACE(testing::Message() << "rate " << rate << (stops ? " behind a stop" : ""));
            OnePass list;
            IZPlaylist* entries = list.playlist.Get();
            for (int first : {0, 10}) list.Add(LongFilm(), Pictures(first, first + 4));
            // An item that is skipped lies on either side of the command. It must not count as one
            // of the two, or only one visible film would be repeated.
            list.Add(LongFilm()).As<IZProps>()->PropsSet(u"skip", u"true");
            if (stops) Command(entries, u"stop", u"0.05");
            Command(entries, u"loop", u"2");
            if (stops) Command(entries, u"stop", u"0.05");
            list.Add(LongFilm()).As<IZProps>()->PropsSet(u"skip", u"true");
            for (int first : {20, 30}) list.Add(LongFilm(), Pictures(first, first + 4));
            // Forwards the list begins at its first entry. Backwards it is sent far behind the end
            // of the last one, so that it meets the command from the other side.
            EXPECT_EQ(entries->PlaylistPosSet(rate > 0 ? 0 : -1, rate > 0 ? 0 : 100, 0), S_OK);
            list.file->FileRateSet(rate);
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForFrames(21);
            EXPECT_TRUE(list.Runs().starts_with(rate > 0 ? "0-4 10-14 0-4 10-14 0" : "34-30 24-20 34-30 24-20 34"))
                << list.Runs();
        }
}

// Whatever commands stand around it.
TEST(DynamicList, PlaysEachFilmOnce) {
    // The empty name stands for a list without commands. The others are one that passes at once,
    // one that holds the last picture and one that stops the list, since each leaves an entry
    // behind in its own way.
    for (const char16_t* command : {u"", u"gain", u"pause_last", u"stop"}) {
        SCOPED_TRACE(BStr(command).Utf8());
        OnePass list;
        list.Set("dynamic", "true");
        // A dynamic list that also loops could play its films for ever if an entry were kept. The
        // entries go as they are played, so the loop finds nothing and the list ends.
        list.Set("loop", "true");
        for (int first : {0, 10}) {
            list.Add(LongFilm(), Pictures(first, first + 4));
            if (*command) Command(list.playlist.Get(), command, u"0.05");
        }
        EXPECT_EQ(list.Play(), "0-4 10-14");
        // Begins with an impossible value, so a call that writes nothing can't pass for an empty
        // list.
        int32_t count = -1;
        list.playlist->PlaylistGetCount(&count, nullptr);
        EXPECT_EQ(count, 0);
    }
}

// A pause_last without a duration holds picture 4 while the film is already behind the list.
// Whether the list is started straight from the pause or after a stop, the film that gave the
// picture must be closed and must leave the dynamic list.
TEST(RunningList, ClosesAFilmWhoseLastPictureACommandHasHeld) {
    for (const bool stops : {false, true}) {
        SCOPED_TRACE(stops);
        OnePass list;
        list.Set("dynamic", "true");
        const auto film = list.Add(LongFilm(), Pictures(0, 4)).As<IZObject>();
        Command(list.playlist.Get(), u"pause_last", u"0");
        for (int first : {10, 20}) list.Add(LongFilm(), Pictures(first, first + 4));
        // Stays on air for so long that the list doesn't end while the loops below still look at
        // the film's state and at the count.
        list.Add("red", "out=600");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("pause 0.000");
        if (stops) list.file->FilePlayStop(0);
        ASSERT_EQ(list.Start(), S_OK);
        for (eZState state = eZS_Running; state > eZS_Closed;) film->ObjectStateGet(&state);
        // Five entries were added: three films, the command and the red picture. The wait is over
        // when one is left, the red picture that is on air. A film that stayed in the list would
        // keep the test here.
        for (int32_t count = 5; count > 1;)
            list.playlist->PlaylistGetCount(&count, nullptr);    // it leaves the list too
    }
}

// The rest of the film comes, and then the next one.
TEST(RunningList, BringsBackWhatAnotherClientClosesOrStops) {
    // The film is closed, or the object inside its item is stopped, at picture 20 by somebody who
    // doesn't ask the list. Which pictures come around that moment isn't fixed, so only the ending
    // is compared: the film reaches 49 and the next one follows whole.
    for (const bool closes : {true, false}) {
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 49));
        list.Add(LongFilm(), Pictures(100, 104));
        AtPicture(list, 20, [&] {
            if (closes)
                std::thread([film] { film.As<IZObject>()->ObjectClose(); }).detach();
            else
                std::thread([film] {
                    ComPtr<IUnknown> inner;
                    // The stop goes to the object inside the item and not to the item, so it
                    // doesn't pass through the list's own way of stopping.
                    film->ItemInnerGet(inner.Put());
                    inner.As<IZObject>()->ObjectCommandExecute(u"stop", u"", nullptr, nullptr);
                }).detach();
        });
        const std::string runs = list.Play();
        EXPECT_TRUE(runs.ends_with("49 100-104")) << runs;
    }
}

TEST(RunningList, BringsBackANestedListWhereItWasClosed) {
    std::vector<int> wanted;
    // The break at 0.8 s falls on picture 20, as 0.8 times 25 is 20. That picture is shown, then
    // come the twenty of the break, and the film goes on with 21. Wherever the list is closed,
    // this order must stay the same.
    for (const auto& [first, last] : {std::pair(0, 20), {100, 119}, {21, 49}, {60, 79}, {200, 204}})
        for (int number = first; number <= last; ++number) wanted.push_back(number);
    for (const int place : {5, 105, 45, 65}) {    // before a break, in it, behind it, and in the next film
        OnePass list;
        list.Set("rate_control", "1");
        ComPtr<IUnknown> inner;
        list.Add({}, "playlist")->ItemInnerGet(inner.Put());
        const auto nested = inner.As<IZPlaylist>();
        ComPtr<IZItem> film;
        nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(0, 49)), nullptr, film.Put());
        film.As<IZBreaks>()->BreaksAdd(0.8, nullptr, BStr(LongFilm()), BStr(Pictures(100, 119)), nullptr);
        nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(60, 79)), nullptr, nullptr);
        list.Add(LongFilm(), Pictures(200, 204));
        // Lives outside the handler on purpose. The future of std::async waits in its destructor,
        // so one that was local to the handler would hold up the frame until the closing is done.
        std::future<HRESULT> closed;
        AtPicture(list, place, [&] {
            closed = std::async(std::launch::async, [&] { return inner.As<IZObject>()->ObjectClose(); });
        });
        list.Play();
        EXPECT_EQ(closed.get(), S_OK);
        std::vector<int> numbers;    // the picture on air may have come again
        // Drops a picture only if it equals the one just before it. A picture that came back
        // later, or one that was left out, still makes the comparison fail.
        for (const Record::Entry& frame : list.record.Frames())
            if (numbers.empty() || numbers.back() != frame.number) numbers.push_back(frame.number);
        EXPECT_EQ(numbers, wanted) << list.Runs();
    }
}

TEST(RunningList, PlaysWhatIsSetInThePauseBehindAnItem) {
    // The first word becomes the change_type. The ending "command" chooses what makes the pause,
    // an entry behind the film or the film's own property.
    for (const std::string how : {"next", "normal", "break", "next, command", "normal, command", "break, command"}) {
        SCOPED_TRACE(how);
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
        if (how.ends_with("command"))
            Command(list.playlist.Get(), u"pause_last", u"0");
        else
            film.As<IZProps>()->PropsSet(u"pause_out", u"true");
        list.Add(LongFilm(), Pictures(100, 104));
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("pause 0.000");
        // Takes the part before the comma: "next, command" gives "next". Without a comma, find
        // returns npos and substr takes the whole word.
        const std::string parameters = "change_type=" + how.substr(0, how.find(',')) + " " + Pictures(50, 54);
        ComPtr<IZItem> onAir;
        ASSERT_EQ(list.playlist->PlaylistGetByIndex(-1, nullptr, nullptr, onAir.Put()), S_OK);
        EXPECT_EQ(onAir->FileNameSet(BStr(LongFilm()), BStr(parameters)), S_OK);
        // The pause has no end of its own. Left in place it could halt the list again behind the
        // new pictures, and Play() would then wait for an EOL that doesn't come.
        film.As<IZProps>()->PropsSet(u"pause_out", u"");
        const std::string runs = list.Play();
        // The blank behind 54 belongs to the search: it shows that the run ended there and that
        // another one followed.
        EXPECT_NE(runs.find("54 "), runs.npos) << runs;
        EXPECT_TRUE(runs.ends_with("100-104")) << runs;
    }
}

// The list has ended and stays at its end, and only then its film is given a break. The next start
// must play the break alone. The film itself is over, so its five pictures must not come again.
TEST(RunningList, BeginsWithTheNewsThatCameBehindItsEnd) {
    OnePass list;
    list.Set("object::playlist.eol_rewind", "false");
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
    list.Play();
    // Empties the record, so the runs compared below are those of the second pass alone.
    list.record.Forget();
    EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr("change_type=break " + Pictures(100, 104))), S_OK);
    EXPECT_EQ(list.Play(), "100-104");
}

// Twenty pictures of the film and five of the break make 25 different ones. A picture may be shown
// again here, but none may be lost between the two, whichever pace the list works at.
TEST(RunningList, LosesNoPictureToWhatInterruptsAFilm) {
    for (const char* pace : {"0", "1", "2"}) {
        OnePass list;
        list.Set("active_frc", pace);
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 19));
        AtPicture(list, 5, [&] {
            const std::string news = "change_type=break " + Pictures(100, 104);
            EXPECT_EQ(film.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
        });
        list.Play();
        std::vector<int> numbers;    // without repeats
        for (const Record::Entry& frame : list.record.Frames())
            if (frame.number >= 0 && std::ranges::find(numbers, frame.number) == numbers.end())
                numbers.push_back(frame.number);
        EXPECT_EQ(numbers.size(), 25u) << pace;
    }
}

// Each picture is two frames. The first one of 6 waits to be sent when the news come.
TEST(RunningList, ShowsAPictureToItsEndBeforeNews) {
    OnePass list;
    Convert(list, 50);
    const ComPtr<IZFile> film = list.Add(LongFilm(), Pictures(0, 19)).As<IZFile>();
    list.listener->onFrame = [&, shown = 0](const Record::Entry& frame) mutable {
        // The counter advances on frames of picture 5 alone, because the first condition ends the
        // test for others. The order therefore comes with the second of its two frames, when
        // picture 6 is already next.
        if (frame.number != 5 || ++shown != 2) return;
        const std::string news = "change_type=break " + Pictures(100, 104);
        std::async(std::launch::async, [&] { return film->FileNameSet(BStr(LongFilm()), BStr(news)); }).get();
    };
    list.Play();
    std::map<int, int> frames;
    for (const Record::Entry& frame : list.record.Frames()) ++frames[frame.number];
    // Twenty and five pictures. A frame without a number would add a key of its own and make this
    // 26, so it also shows that no gap was filled with something else.
    EXPECT_EQ(frames.size(), 25u);
    for (const auto& [picture, count] : frames) EXPECT_EQ(count, 2) << picture;
}

// The item converts its frames, and the list takes them from there.
TEST(RunningList, LosesNoPictureToNewsInAnItemWithItsOwnRate) {
    // At 0.5 each of the 40 + 10 pictures is shown, so 50 are expected. At 2.0 one of two is left
    // out, in the news as in the film, which leaves 20 + 5 = 25.
    for (const double rate : {0.5, 2.0}) {
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 39));
        film.As<IZProps>()->PropsSet(u"object::internal.convert_frame", u"true");
        ASSERT_EQ(film.As<IZFile>()->FileRateSet(rate), S_OK);
        AtPicture(list, 20, [&] {
            const std::string news = "change_type=break " + Pictures(200, 209);
            EXPECT_EQ(film.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
        });
        list.Play();
        std::set<int> shown;
        for (const Record::Entry& frame : list.record.Frames()) shown.insert(frame.number);
        shown.erase(-1);
        EXPECT_EQ(shown.size(), rate > 1 ? 25u : 50u) << list.Runs();
    }
}

TEST(RunningList, KeepsTheBreaksAndTheEndInAnItemWithItsOwnRate) {
    // The break and the end lie at 1 s of the film, where picture 25 begins. At the end 24 is the
    // last for both rates. At the break the picture that begins there is still shown: 25 at half
    // speed, but 26 at double speed, where only the even ones appear.
    for (const double rate : {0.5, 2.0})
        for (const bool isEnd : {false, true}) {
            SCOPED_TRACE(testing::Message() << rate << (isEnd ? ", end" : ", break"));
            OnePass list;
            const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 39));
            film.As<IZProps>()->PropsSet(u"object::internal.convert_frame", u"true");
            ASSERT_EQ(film.As<IZFile>()->FileRateSet(rate), S_OK);
            if (isEnd)
                list.file->FileInOutSet(0, 1);
            else
                film.As<IZBreaks>()->BreaksAdd(1, nullptr, BStr(LongFilm()), BStr(Pictures(200, 204)), nullptr);
            list.Play();
            int last = -1;
            for (const Record::Entry& frame : list.record.Frames()) {
                // What comes behind the break is of no interest here, so the search for the
                // highest picture ends with the first one of the break.
                if (frame.number >= 200) break;
                last = std::max(last, frame.number);
            }
            const int atBreak = rate > 1 ? 26 : 25;    // the one that begins then, or the next that is shown
            EXPECT_EQ(last, isEnd ? 24 : atBreak) << list.Runs();
        }
}

// It shows each picture several times, and none of them on both sides.
TEST(RunningList, ABreakPartsNoPictureOfAnItemWithItsOwnRate) {
    // These rates show a picture two or more times, and not the same number of times throughout.
    // So the break can fall between two showings of one picture, which is the case looked for.
    for (const double rate : {0.3, 0.5, 0.7}) {
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 39));
        film.As<IZProps>()->PropsSet(u"object::internal.convert_frame", u"true");
        ASSERT_EQ(film.As<IZFile>()->FileRateSet(rate), S_OK);
        film.As<IZBreaks>()->BreaksAdd(1, nullptr, BStr(LongFilm()), BStr(Pictures(200, 204)), nullptr);
        list.Play();
        const std::vector<Record::Entry> frames = list.record.Frames();
        const auto news = std::ranges::find(frames, 200, &Record::Entry::number);
        // Needed before std::prev below, which may not step back from the first element, and the
        // picture before the break has to exist.
        ASSERT_TRUE(news != frames.begin() && news != frames.end()) << list.Runs();
        const int last = std::prev(news)->number;
        EXPECT_EQ(std::count_if(news, frames.end(), [&](auto& frame) { return frame.number == last; }), 0)
            << list.Runs();
    }
}

TEST(RunningList, AnItemWithItsOwnRateFadesIntoItsBreakOnce) {
    // Both rates with and without pacing, and one rate where only every third picture appears. The
    // fade makes film and break overlap, so each could be opened or shown a second time at the
    // seam.
    for (const auto& [rate, pace] : {std::pair(0.5, "1"), {2.0, "1"}, {0.5, "0"}, {2.0, "0"}, {3.0, "0"}}) {
        SCOPED_TRACE(testing::Message() << rate << " with pace " << pace);
        OnePass list;
        list.Set("rate_control", pace);
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 49));
        film.As<IZProps>()->PropsSet(u"object::internal.convert_frame", u"true");
        film.As<IZProps>()->PropsSet(u"transition_out::time", u"0.2");
        ASSERT_EQ(film.As<IZFile>()->FileRateSet(rate), S_OK);
        film.As<IZBreaks>()->BreaksAdd(1, nullptr, BStr(LongFilm()), BStr(Pictures(200, 219)), nullptr);
        list.Play();
        const std::vector<Record::Entry> frames = list.record.Frames();
        // The last picture of the break may come one time only. A second one would mean that the
        // break was played or faded into again.
        EXPECT_EQ(std::ranges::count(frames, 219, &Record::Entry::number), 1);
        const auto last = std::ranges::find(frames, 219, &Record::Entry::number);
        const auto next =
            std::find_if(last, frames.end(), [](auto& frame) { return frame.number >= 0 && frame.number < 50; });
        ASSERT_NE(next, frames.end());
        // The break lies at 1 s, so the film goes on near 25. The limits allow 24 to 30, because a
        // fast film leaves out pictures and may take up only with 27, for example.
        EXPECT_NEAR(next->number, 27, 3);
    }
}

TEST(RunningList, LosesNoPictureToNewsThatInterruptNews) {
    // Seven breaks interrupt one another, each at the third picture of the one before. They have
    // to be unwound in reverse: the last one plays whole, 160 to 164, then each interrupted one
    // gives its last two pictures, and at the end the film goes on with 6.
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 19));
    // While this picture is shown. The first two don't stay open until their turn.
    std::map<int, int> news{{5, 100}, {102, 110}, {112, 120}, {122, 130}, {132, 140}, {142, 150}, {152, 160}};
    list.listener->onFrame = [&](const Record::Entry& frame) {
        // Takes the order out of the map, so a picture that is shown again can't give it twice.
        // For a picture without an order the node is empty.
        const auto due = news.extract(frame.number);
        if (!due) return;
        std::async(std::launch::async, [&] {
            const int first = due.mapped();
            const std::string parameters = "change_type=break " + Pictures(first, first + 4);
            EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(parameters)), S_OK);
            double position = -1;
            film->FilePosGet(&position);
            // The item must report the position in the news as soon as the call returns. For those
            // that begin with 110 this is 110 / 25 = 4.4 s.
            EXPECT_EQ(position, first / 25.0);
        }).get();
    };
    EXPECT_EQ(list.Play(),
              "0-5 100-102 110-112 120-122 130-132 140-142 150-152 160-164 "
              "153-154 143-144 133-134 123-124 113-114 103-104 6-19");
}

TEST(RunningList, BeginsANestedListWithItsNewsInBothDirections) {
    // The list starts with the second entry and turns at picture 25. The break is ordered for the
    // nested list before it, either after the turn or before it. Backwards it must come ahead of
    // the nested film in both cases, and from its own end: 104 to 100 and then 9 to 0.
    for (const bool turnsFirst : {true, false}) {
        SCOPED_TRACE(turnsFirst);
        OnePass list;
        const ComPtr<IZItem> item = list.Add({}, "playlist");
        ComPtr<IUnknown> nested;
        item->ItemInnerGet(nested.Put());
        nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(0, 9)), nullptr, nullptr);
        list.Add(LongFilm(), Pictures(20, 29));
        EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
        AtPicture(list, 25, [&] {
            if (turnsFirst) list.file->FileRateSet(-1);
            const std::string news = "change_type=break " + Pictures(100, 104);
            EXPECT_EQ(item->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
            // In the variant that has turned already this sets the same rate again, which must
            // change nothing.
            list.file->FileRateSet(-1);
        });
        EXPECT_EQ(list.Play(), "20-25 24-20 104-100 9-0");
    }
}

TEST(RunningList, LeavesNewsThatCameBeforeTheirFilmForAPositionInThat) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 19));
    const std::string news = "change_type=break " + Pictures(100, 149);
    EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
    // The position 0.4 s belongs to the film and not to the news on air, so it leads to picture
    // 10. The rest of the news, 111 to 149, is dropped.
    AtPicture(list, 110, [&] { EXPECT_EQ(list.playlist->PlaylistPosSet(0, 0.4, 0), S_OK); });
    EXPECT_EQ(list.Play(), "100-110 10-19");
}

// A position would need to know whether its first picture was shown.
TEST(RunningList, GoesOnInTheFilmWithItsNextPictureWhenAClientEndsTheNews) {
    // The lowest bit of the variant chooses where the news is ordered, the next one whether the
    // client acts in a pause: 3 is both. News ordered at picture 2 of the item before comes ahead
    // of the whole film, while news ordered at 50 leaves that picture behind it, so the film must
    // go on with 51.
    for (const int variant : {0, 1, 2, 3}) {
        const bool isBeforeFilm = variant & 1, pauses = variant & 2;
        SCOPED_TRACE(std::string(isBeforeFilm ? "before the film" : "in the film") + (pauses ? ", in a pause" : ""));
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 4));
        const ComPtr<IZFile> film = list.Add(LongFilm(), Pictures(50, 59)).As<IZFile>();
        std::map<int, std::function<void()>> acts;    // while this picture is shown
        acts[isBeforeFilm ? 2 : 50] = [&] {
            const std::string news = "change_type=break " + Pictures(100, 149);
            EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
        };
        acts[102] = [&] {
            if (pauses) list.file->FilePlayPause(0);
            // Sets the range of what the item plays at this moment, which is the news. Its end of
            // 0.001 s is long past, so the news is over with picture 102. The range doesn't touch
            // the film, which still runs to 59.
            EXPECT_EQ(film->FileInOutSet(0, 0.001), S_OK);
            if (pauses) list.file->FilePlayStart();
        };
        list.listener->onFrame = [&](const Record::Entry& frame) {
            if (const auto due = acts.extract(frame.number)) std::async(std::launch::async, due.mapped()).get();
        };
        EXPECT_EQ(list.Play(), isBeforeFilm ? "0-4 100-102 50-59" : "0-4 50 100-102 51-59");
    }
}

// Each ends by a client's range, and the next ones take over before that picture is over.
TEST(RunningList, GoesStraightBackToTheFilmFromNewsThatFollowedEndedOnes) {
    for (const char* option : {"", " loop=true"}) {
        SCOPED_TRACE(option);
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 9));
        // Receives the events of the item itself, apart from those of the list that are kept in
        // the list's own record.
        const Record told;
        const auto listener = ComPtr<Listener>::Attach(new Listener(told));
        film.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
        auto end = [&] {
            // News that loop would begin again at their end, so the loop is taken away before the
            // range is cut.
            film.As<IZProps>()->PropsSet(u"loop", u"false");
            EXPECT_EQ(film->FileInOutSet(0, 0.001), S_OK);
        };
        std::map<int, std::function<void()>> acts{{142, end}};    // while this picture is shown
        // The values are copied into the lambda, since these variables are gone when the picture
        // is shown. At picture 2 there is no earlier news to end, hence isFirst.
        for (const auto& [picture, first] : {std::pair(2, 100), {102, 120}, {122, 140}})
            acts[picture] = [&, first = first, isFirst = picture == 2] {
                if (!isFirst) end();
                const std::string news = "change_type=break " + Pictures(first, first + 9) + option;
                EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
            };
        list.listener->onFrame = [&](const Record::Entry& frame) {
            if (const auto due = acts.extract(frame.number)) std::async(std::launch::async, due.mapped()).get();
        };
        EXPECT_EQ(list.Play(), "0-2 100-102 120-122 140-142 3-9");
        // The item's events may arrive after the list has told its end, so the list of them is
        // read only when the item has stopped.
        told.WaitForEvent("EOF stop");
        std::vector<std::string> events = told.Events();
        std::erase_if(events, [](const std::string& event) { return !event.ends_with(" break"); });
        // Three breaks have ended, but the item goes back to its film a single time. A return
        // between two of the breaks would add another "start break".
        EXPECT_THAT(events, testing::ElementsAre("EOF break", "EOF break", "EOF break", "start break"));
    }
}

// They belong to the turn that is over.
TEST(RunningList, LeavesNewsBehindThatCameBeforeTheirFilm) {
    // The news is ordered for the second item and left at picture 202 by a jump to the third. In
    // the next round the item must play its film without it. The break that the client fixed to
    // the film's start, 100 to 104, does belong to each round and comes again.
    for (const auto& [orderedAt, stops] : {std::pair(5, false), {5, true}, {102, false}}) {
        SCOPED_TRACE(orderedAt);    // in the item before, or in a break at the film's start
        OnePass list;
        list.Set("loop", "true");
        list.Add(LongFilm(), Pictures(0, 9));
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(20, 24));
        if (orderedAt > 100)
            film.As<IZBreaks>()->BreaksAdd(0, nullptr, BStr(LongFilm()), BStr(Pictures(100, 104)), nullptr);
        list.Add(LongFilm(), Pictures(40, 44));
        std::map<int, std::function<void()>> acts;
        acts[orderedAt] = [&] {
            const std::string news = "change_type=break " + Pictures(200, 249);
            EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
        };
        acts[202] = [&, stops = stops] {
            // A position that is set while the list is stopped must leave the news behind just as
            // one that is set while it runs.
            if (stops) list.file->FilePlayStop(0);
            EXPECT_EQ(list.playlist->PlaylistPosSet(2, 0, 0), S_OK);
            if (stops) list.Start();
        };
        list.listener->onFrame = [&](const Record::Entry& frame) {
            if (const auto due = acts.extract(frame.number)) std::async(std::launch::async, due.mapped()).get();
        };
        ASSERT_EQ(list.Start(), S_OK);
        // Picture 24 belongs to the item's second turn, because the jump at 202 skipped its film
        // in the first round. Its coming shows that both rounds can be compared.
        list.record.WaitUntil(
            [](const auto& entries) { return std::ranges::count(entries, 24, &Record::Entry::number); });
        const std::string advert = orderedAt > 100 ? " 100-104" : "";
        EXPECT_THAT(list.Runs(), testing::StartsWith("0-9" + advert + " 200-202 40-44 0-9" + advert + " 20-24"));
        // The list loops on, and its handler refers to the map of acts, which is declared later
        // and therefore destroyed earlier than the list. So the list has to be closed first.
        list.Close();
    }
}

// With force_close the film is closed for the news and opened again behind it. It must find its
// place exactly: a picture before the news that came again behind it would be counted twice. The
// order comes from the test's own thread, so the picture at which it falls isn't fixed.
TEST(RunningList, RepeatsNoPictureBehindNewsThatCloseTheFilm) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 99));
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(5);
    const std::string news = "change_type=break force_close=true " + Pictures(200, 204);
    ASSERT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
    list.record.WaitForEvent("EOL");
    std::map<int, int> shown;
    for (const Record::Entry& frame : list.record.Frames()) ++shown[frame.number];
    for (const auto& [number, times] : shown) EXPECT_TRUE(number < 0 || times == 1) << list.Runs();
}

TEST(RunningList, GoesOnInTheFilmThatReplacesAClosedOne) {
    // Its pictures carry the same numbers as those of the long film, so a change in the middle
    // that neither loses nor repeats one leaves an unbroken run "0-49".
    const std::string other = MakeClip({.frames = 240});
    for (const bool isNews : {false, true}) {
        OnePass list;
        list.Set("rate_control", "1");
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 49));
        list.Add(LongFilm(), Pictures(60, 64));
        if (isNews)
            AtPicture(list, 9, [&] {
                const std::string news = "change_type=break " + Pictures(100, 149);
                EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
            });
        ASSERT_EQ(list.Start(), S_OK);
        // With news these are 0 to 9 and 100 to 114. So the film is replaced while it isn't on air
        // itself, and the new one has to take up with picture 10.
        list.record.WaitForFrames(25);
        // The new target brings no range of its own. The run still ends at 49, so the range that
        // the item was given stays in force.
        EXPECT_EQ(film->FileNameSet(BStr(other), u"change_type=replace force_close=true"), S_OK);
        BStr path;
        film->FileNameGet(path.Put());
        EXPECT_EQ(path.Utf8(), other);
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Runs(), isNews ? "0-9 100-149 10-49 60-64" : "0-49 60-64");
    }
}

TEST(RunningList, RepeatsNoPictureBehindNewsThatCloseTheFilmAndCantBeOpened) {
    for (const char* pace : {"0", "1"}) {
        OnePass list;
        list.Set("active_frc", pace);
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 49));
        // The order asks for the film to be closed, but the news can't be opened. The film must go
        // on as if nothing had been ordered, without going back to a picture that was shown.
        AtPicture(list, 20,
                  [&] { EXPECT_NE(film->FileNameSet(u"/nowhere.mp4", u"change_type=break force_close=true"), S_OK); });
        EXPECT_EQ(list.Play(), "0-49") << pace;
    }
}

// Further on in the list they open only ahead of their turn.
TEST(RunningList, PlaysWhatWaitsBehindAFilmOrNewsThatCantBeOpenedByThen) {
    const EndlessOpening hung;
    const std::string film = "change_type=next " + Pictures(100, 109);
    const struct {
        // The item's first target with its parameters, and then what is ordered for it before the
        // start. In each case one of the two can't be opened, by a path that doesn't exist, a
        // refused connection or a server that doesn't go on, and the other has to play.
        std::string own, params, other, change;
    } kCases[] = {
        {LongFilm(), Pictures(100, 109), "/nowhere.mp4", "change_type=break in=1"},
        {LongFilm(), Pictures(100, 109), "tcp://127.0.0.1:9", "change_type=break in=1"},
        {"/nowhere.mp4", "in=1", LongFilm(), film},
        {hung.path, "open_file.max_wait=2000", LongFilm(), film},
        {hung.path, "open_file.max_wait=2000", LongFilm(), "change_type=next_no_cache " + Pictures(100, 109)},
    };
    for (const auto& [own, params, other, change] : kCases) {
        SCOPED_TRACE(own + " " + other);
        OnePass list;
        list.Set("object::file.check_at_add", "false");
        for (int first : {0, 5, 10}) list.Add(LongFilm(), Pictures(first, first + 4));
        const ComPtr<IZItem> item = list.Add(own, params);
        ASSERT_EQ(item->FileNameSet(BStr(other), BStr(change)), S_OK);
        // What can't be opened must leave no trace between the last film before it and the
        // pictures of the other target.
        EXPECT_THAT(list.Play(), testing::EndsWith("-14 100-109"));
        // One failure may be told, and not another one for each attempt.
        EXPECT_THAT(list.record.Events(), testing::Contains(testing::StartsWith("openfailed")).Times(1));
        BStr path;
        EXPECT_EQ(item->FileNameGet(path.Put()), S_OK);
        EXPECT_EQ(path.Utf8(), LongFilm());
    }
}

// While the item waits for its turn, also if it is closed once more by then.
TEST(RunningList, PlaysAFilmOrNewsThatComeAfterWhatWaitsBehindThemWasOpened) {
    // Fifty pictures that begin with number 500, so they can't be mistaken for those of the long
    // film. The range from 1 to 1.2 s used below gives 500 + 25 = 525 to 529.
    const std::string content = ReadWholeFile(MakeClip({.name = "spot.mp4", .frames = 50, .firstNumber = 500}));
    for (const bool isNews : {true, false}) {
        for (const bool isClosed : {false, true}) {
            SCOPED_TRACE(testing::Message() << isNews << isClosed);
            const std::string path = MakeFile("late.mp4", content), late = "in=1 out=1.2 ";
            // The file is written to learn its path and removed at once. The list meets a path
            // that doesn't exist, until the same content is written there again further down.
            std::filesystem::remove(path);
            OnePass list;
            list.Set("rate_control", "1");
            list.Set("object::file.check_at_add", "false");
            for (int last : {4, 249}) list.Add(LongFilm(), Pictures(0, last));
            const ComPtr<IZItem> film = isNews ? list.Add(LongFilm(), Pictures(100, 109)) : list.Add(path, late);
            ASSERT_EQ(isNews ? film->FileNameSet(BStr(path), BStr(late + "change_type=break"))
                             : film->FileNameSet(BStr(LongFilm()), BStr("change_type=next " + Pictures(100, 109))),
                      S_OK);
            // Asks the item which target it would play now. Its answer changes when an opening has
            // failed and what waits behind takes over, and changes back when the file can be
            // opened after all. The loops of this test watch just that.
            const auto plays = [&] {
                BStr target;
                EXPECT_EQ(film->FileNameGet(target.Put()), S_OK);
                return target.Utf8();
            };
            ASSERT_EQ(list.Start(), S_OK);
            while (plays() == path) std::this_thread::sleep_for(std::chrono::milliseconds(1));
            BStr saved;
            EXPECT_EQ(list.playlist.As<IZPersist>()->PersistSaveToString(nullptr, saved.Put(), nullptr), S_OK);
            // News that couldn't be opened are no longer part of the saved list. A film of the
            // item's own is still saved, though what waits behind it has been opened meanwhile.
            EXPECT_EQ(saved.Utf8().find("late.mp4") == std::string::npos, isNews);
            if (isClosed) {
                // Inserted at position 2, ahead of the item, which is then no longer the next one
                // and is closed. With that the item forgets its failed opening and names the late
                // file again.
                list.Add(LongFilm(), Pictures(50, 54), 2);
                while (plays() != path) std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
            MakeFile("late.mp4", content);
            while (plays() != path) std::this_thread::sleep_for(std::chrono::milliseconds(1));
            // Saves the waiting time. The first film takes 0.2 s, so 10 s lie 9.8 s into the
            // second, at picture 245, five before its end.
            list.file->FilePosSet(10, 0);
            list.record.WaitForEvent("EOL");
            const std::string runs = list.Runs();
            EXPECT_THAT(runs, testing::EndsWith(isClosed ? "-249 50-54 525-529 100-109" : "-249 525-529 100-109"));
        }
    }
}

// They may be over before the fade is.
TEST(RunningList, GoesOnInTheNewsThatFadedOutWhenItStopped) {
    // At the stop 206 to 214 are left of the shorter news, nine pictures, while the fade of 0.6 s
    // takes fifteen. The longer news outlasts the fade. Both must go on with 206 after the start,
    // so what the fade has shown of them doesn't count as played.
    for (const int last : {214, 239}) {
        OnePass list;
        // The background gives the list something to fade into, and it keeps frames coming while
        // the list is stopped, which the wait for thirty more frames depends on.
        ASSERT_EQ(list.playlist->PlaylistBackgroundSet(nullptr, u"red", nullptr, nullptr), S_OK);
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(50, 69));
        film.As<IZProps>()->PropsSet(u"transition_out::time", u"0.6");
        std::map<int, std::function<void()>> acts;    // while this picture is shown
        acts[55] = [&] {
            const std::string news = "change_type=break " + Pictures(200, last);
            EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
        };
        acts[205] = [&] { EXPECT_EQ(list.file->FilePlayStop(0), S_OK); };
        list.listener->onFrame = [&](const Record::Entry& frame) {
            if (const auto due = acts.extract(frame.number)) std::async(std::launch::async, due.mapped()).get();
        };
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("stop 0.000");
        // Thirty frames are twice the fade, so the fade is over before the list is started again.
        list.record.WaitForFrames(list.record.Frames().size() + 30);
        const std::string runs = list.Play(), wanted = " 206-" + std::to_string(last) + " 56-69";
        EXPECT_TRUE(runs.ends_with(wanted)) << runs;
    }
}

TEST(RunningList, ShowsNewsWholeThatComeWhileTheirFilmFadesIntoABreak) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 49));
    film.As<IZProps>()->PropsSet(u"transition_out::time", u"0.6");
    film.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(LongFilm()), BStr(Pictures(100, 129)), nullptr);
    // The film shows eleven frames, 0 to 10, before the break at 0.4 s, and the fade of 0.6 s
    // takes fifteen. The sixteenth frame lies within it. The news must not cut the running break
    // short: the break comes to 129, then the news play whole, and the film goes on with 11.
    list.listener->onFrame = [&, shown = 0](const Record::Entry&) mutable {
        if (++shown != 16) return;
        std::async(std::launch::async, [&] {
            const std::string news = "change_type=break " + Pictures(200, 204);
            EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
        }).get();
    };
    const std::string runs = list.Play();
    EXPECT_TRUE(runs.ends_with("-129 200-204 11-49")) << runs;
}

TEST(RunningList, ShowsAFilmsLastPictureOnceThoughNewsInterruptThat) {
    for (const char* pace : {"0", "1"}) {
        OnePass list;
        list.Set("active_frc", pace);
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 9));
        list.Add(LongFilm(), Pictures(20, 24));
        // Picture 9 is on air when the news are ordered, and nothing of the film is left behind
        // them. Its end must be told without showing 9 a second time. The red picture has no
        // number and leaves no run.
        AtPicture(list, 9, [&] { EXPECT_EQ(film->FileNameSet(u"red", u"change_type=break duration=0.12"), S_OK); });
        EXPECT_EQ(list.Play(), "0-9 20-24") << pace;
    }
}

TEST(RunningList, ShowsAFilmsLastPictureOnceThoughItsRangeIsMadeLongerThen) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
    list.Add(LongFilm(), Pictures(100, 104));
    // The range is changed from within the first report of the film's end, from 0.2 to 0.6 s. The
    // film then has 15 pictures, and goes on with 5. The later, real end must not change the range
    // again, so the flag is used up by the first.
    list.listener->onEvent = [&, isFirst = true](const std::string& event) mutable {
        if (event == "EOF" && std::exchange(isFirst, false)) film->FileInOutSet(0, 0.6);
    };
    EXPECT_EQ(list.Play(), "0-14 100-104");
}

TEST(RunningList, EndsAFilmWhoseNewsAPositionBehindItsLastPictureEnds) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 9));
    list.Add(LongFilm(), Pictures(20, 24));
    std::map<int, std::function<void()>> acts;    // while this picture is shown
    acts[9] = [&] {
        const std::string news = "change_type=break " + Pictures(200, 249);
        EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
    };
    // 0.4 s is exactly the end of the film's ten pictures. The position ends the news, but there
    // is nothing left to show behind it, so the list passes on to 20 without repeating 9.
    acts[205] = [&] { EXPECT_EQ(list.playlist->PlaylistPosSet(0, 0.4, 0), S_OK); };
    list.listener->onFrame = [&](const Record::Entry& frame) {
        if (const auto due = acts.extract(frame.number)) std::async(std::launch::async, due.mapped()).get();
    };
    EXPECT_EQ(list.Play(), "0-9 200-205 20-24");
}

// The picture that it has just then goes on to the list from a plug-in of that, and not from one of the item.
TEST(RunningList, LosesNoPictureToAPlugInThatChangesTheFilm) {
    // A plug-in is called in the middle of handling a frame, and changes the film at the sixth
    // one. That frame is already taken from the old film, so it could be lost or come twice,
    // depending on whether the plug-in belongs to the item or to the list.
    for (const std::string how : {"change_type=replace", "change_type=break force_close=true in=8 out=8.2"})
        for (const bool isOfItem : {false, true}) {
            SCOPED_TRACE(how + (isOfItem ? ", item" : ", list"));
            OnePass list;
            const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 19));
            const auto watcher = MakeObject<FrameWatcher>([&, count = 0](IUnknown*) mutable {
                if (++count != 6) return;
                EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(how)), S_OK);
            });
            const auto plugins = isOfItem ? film.As<IZPlugins>() : list.playlist.As<IZPlugins>();
            ASSERT_EQ(plugins->PluginsAdd(watcher.Get(), 0), S_OK);
            list.Play();
            std::map<int, int> shown;
            for (const Record::Entry& frame : list.record.Frames())
                if (frame.number >= 0 && frame.number < 20 && (frame.flags & eZFF_Pause) != eZFF_Pause)
                    ++shown[frame.number];
            EXPECT_EQ(shown.size(), 20u) << list.Runs();
            for (const auto& [number, times] : shown) EXPECT_EQ(times, 1) << number;
        }
}

// The second ones wait for the opening of the first, which lasts until the film has left the air.
TEST(RunningList, RefusesNewsThatCameTooLateForTheirFilm) {
    // Held in an optional so that the server can be ended in the middle of the test, which is what
    // lets the first opening fail.
    std::optional<EndlessOpening> hung(std::in_place);
    OnePass list;
    list.Set("loop", "true");
    const ComPtr<IZItem> film = list.Add(LongFilm(), "read_file.max_wait=3000 " + Pictures(0, 24));
    list.Add(LongFilm(), Pictures(50, 74));
    std::future<HRESULT> first, second;
    AtPicture(list, 5, [&] {
        // std::async copies this lambda and its arguments, so the calls may outlast the handler.
        // The item is held by reference, and lives to the end of the test.
        auto interrupt = [&film](const std::string& news, const std::string& parameters) {
            return film->FileNameSet(BStr(news), BStr("change_type=break " + parameters));
        };
        first = std::async(std::launch::async, interrupt, hung->path, "open_file.max_wait=3600000");
        while (!hung->Server()) std::this_thread::yield();
        // Started only when the server has been reached, so the first order is surely being opened
        // and the second has to queue behind it.
        second = std::async(std::launch::async, interrupt, LongFilm(), Pictures(100, 104));
    });
    ASSERT_EQ(list.Start(), S_OK);
    // Picture 50 belongs to the next item, so by now the film is off the air and its news have
    // missed their time.
    list.record.WaitUntil([](const std::vector<Record::Entry>& entries) {
        return std::ranges::find(entries, 50, &Record::Entry::number) != entries.end();
    });
    hung.reset();
    EXPECT_TRUE(FAILED(first.get()));
    // These news could be opened well enough, but their turn has passed while they waited. They
    // are refused and must not be kept for the film's next round, hence the search for 100 below.
    EXPECT_EQ(second.get(), E_ABORT);
    list.Set("loop", "false");
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.Runs().find("100"), std::string::npos) << list.Runs();
}

TEST(RunningList, GoesToAnotherItemThoughATargetStillOpens) {
    // A break has no meaning once the film has left the air, and is given up. With "normal" and
    // "replace" the target is kept for the item's next turn, though it has not opened. With "next"
    // the order is accepted, but the item keeps naming its present film.
    const struct {
        const char* type;
        HRESULT answer;
        bool isSet;    // for the item's next turn
    } cases[] = {{"break", E_ABORT, false}, {"normal", S_OK, true}, {"replace", S_OK, true}, {"next", S_OK, false}};
    for (const auto& c : cases) {
        EndlessOpening hung;
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 24));
        for (int first : {50, 60, 70}) list.Add(LongFilm(), Pictures(first, first + 4));    // so the film is closed
        std::future<HRESULT> set;
        AtPicture(list, 5, [&] {
            set = std::async(std::launch::async, [&] {
                const std::string parameters = std::string("open_file.max_wait=3600000 change_type=") + c.type;
                return film->FileNameSet(BStr(hung.path), BStr(parameters));
            });
            while (!hung.Server()) std::this_thread::yield();
            // Given while the opening still hangs. The jump must not wait for that, and 50 has to
            // follow directly on 5.
            EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
        });
        EXPECT_EQ(list.Play(), "0-5 50-54 60-64 70-74") << c.type;
        EXPECT_EQ(set.get(), c.answer) << c.type;
        BStr path;
        film->FileNameGet(path.Put());
        EXPECT_EQ(path.Utf8(), c.isSet ? hung.path : LongFilm()) << c.type;
    }
}

TEST(RunningList, WaitsForNoNewsThatDontOpen) {
    const std::string film = Pictures(100, 104);
    // Three things can happen while the news hang: nothing, a position at 0.8 s, which is picture
    // 20, or other news that do open. The list must go its way in each, and the hanging order ends
    // with E_ABORT and not with its own long limit.
    const struct {
        const char* runs;
        std::function<void(OnePass&, IZFile&)> then;
    } cases[] = {{"0-24 50-54", [](OnePass&, IZFile&) {}},
                 {"0-5 20-24 50-54", [](OnePass& list, IZFile&) { list.playlist->PlaylistPosSet(0, 0.8, 0); }},
                 {"0-5 100-104 6-24 50-54", [&](OnePass&, IZFile& item) {
                      EXPECT_EQ(item.FileNameSet(BStr(LongFilm()), BStr("change_type=break " + film)), S_OK);
                  }}};
    const Impatience impatience;
    for (const auto& c : cases) {
        EndlessOpening hung;
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 24));
        list.Add(LongFilm(), Pictures(50, 54));
        std::future<HRESULT> set;
        AtPicture(list, 5, [&] {
            set = std::async(std::launch::async, [&] {
                return item->FileNameSet(BStr(hung.path), u"open_file.max_wait=3600000 change_type=break");
            });
            while (!hung.Server()) std::this_thread::yield();
            c.then(list, *item.Get());
        });
        // In the first case the film ends while the news are still opening. They have lost their
        // chance then, and 50 follows.
        EXPECT_EQ(list.Play(), c.runs);
        EXPECT_EQ(set.get(), E_ABORT) << c.runs;
    }
}

// The last picture has stood for them before: the film that they would have interrupted next ends at once.
TEST(RunningList, WaitsOnceForNewsThatDontOpen) {
    const Impatience impatience;
    const EndlessOpening hung;
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 24) + " read_file.max_wait=3600000");
    list.Add(LongFilm(), Pictures(50, 54));
    std::future<HRESULT> set;
    const std::string news = "change_type=break " + Pictures(100, 104);
    auto interrupt = [&](const std::string& path, const std::string& params) {
        return std::async(std::launch::async, [=] { return item->FileNameSet(BStr(path), BStr(params)); });
    };
    // News at picture 5 are themselves interrupted at 102 by some that hang. The first condition
    // passes over frames that repeat a picture, so that no order is given twice while 102 is held.
    list.listener->onFrame = [&, last = -1](const Record::Entry& frame) mutable {
        if (std::exchange(last, frame.number) == frame.number) return;
        if (frame.number == 5) interrupt(LongFilm(), news).get();
        if (frame.number == 102) set = interrupt(hung.path, "open_file.max_wait=3600000 change_type=break");
        while (frame.number == 102 && !hung.Server()) std::this_thread::yield();
        // Raised before the film ends at 24. If the list waited there a second time for the same
        // news, it would now wait for so long that the test would plainly not end.
        if (frame.number == 20) usualOpening = std::chrono::hours(1);
    };
    EXPECT_EQ(list.Play(), "0-5 100-104 6-24 50-54");
    EXPECT_EQ(set.get(), E_ABORT);
}

// A reader whose disk doesn't answer before this list shows picture 50. Its closing waits for that too.
class HungReader final : public ComObject<HungReader, IZPackerImpl, ReaderFile> {
public:
    using Exposes = Interfaces<IZPacker_I, IZFile>;
    // Takes a copy of the record for its wait, so it needs no pointer to the test's list.
    explicit HungReader(Record list) : list_(std::move(list)) {}
    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return tree_; }

    // Reports first that the opening has begun, so the test can go on, and then blocks in the same
    // wait as the closing. It fails in the end, once picture 50 has been shown.
    HRESULT PackerOpen_I(IUnknown*) override {
        opens = true;
        return PackerClose_I();
    }
    // Returns only when the list has reached the next film. A list that waited for this reader
    // before going on would therefore wait for itself and never show picture 50.
    HRESULT PackerClose_I() override {
        list_.WaitUntil([](auto& entries) { return std::ranges::count(entries, 50, &Record::Entry::number) > 0; });
        return E_ABORT;
    }
    HRESULT FilePosSet(double, double) override { return E_NOTIMPL; }
    HRESULT FileInOutGet(double*, double*, double*) override { return E_NOTIMPL; }
    HRESULT FileFrameGet(double, double, IZFrame**) override { return E_NOTIMPL; }

    // Static, because the reader is created by the class factory and the test has no pointer to
    // it. Atomic, because it is set on the opening thread while another one spins on it.
    static inline std::atomic<bool> opens{false};

private:
    Record list_;
    PropertyTree tree_;
};

TEST(RunningList, GoesOnBeforeTheDiskOfLateNewsAnswers) {
    const Impatience impatience;
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 24)), next = list.Add(LongFilm(), Pictures(50, 54));
    std::future<HRESULT> set;
    AtPicture(list, 5, [&] {
        // The next film has to have its reader already. If it were opened while the replacement
        // below is registered, it would get the hanging reader itself.
        for (eZState state = eZS_Closed; state != eZS_Running;) next.As<IZObject>()->ObjectStateGet(&state);
        // The factory lambda captures nothing, so it can reach the record only through static
        // storage.
        static std::optional<Record> record;
        record = list.record;
        RegisterClasses({{CLSID_ZDecoderReader, [](IUnknown*, const GUID& id, void** object) {
                              return MakeObject<HungReader>(*record)->QueryInterface(id, object);
                          }}});
        set = std::async(std::launch::async,
                         [&] { return film->FileNameSet(BStr(LongFilm()), BStr("change_type=break")); });
        while (!HungReader::opens) std::this_thread::yield();
        // Puts the usual reader back as soon as the hanging one has been created, so that just
        // this one opening is affected.
        RegisterClasses({{CLSID_ZDecoderReader, CreateObject<ZDecoderReader>}});
    });
    EXPECT_EQ(list.Play(), "0-24 50-54");
    EXPECT_EQ(set.get(), E_ABORT);
}

// Its turn comes behind a break at the end of the film before it.
TEST(RunningList, WaitsForNoQueuedFilmThatDoesntOpen) {
    // The film of ten pictures ends at 0.4 s, where the break lies, so the queued film's turn
    // comes behind 54. It doesn't open within its small read limit, and the list passes on to 20.
    // Ordering it succeeds at once, as a queued film is opened later.
    const Impatience impatience;
    const EndlessOpening hung;
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 9));
    film.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(LongFilm()), BStr(Pictures(50, 54)), nullptr);
    list.Add(LongFilm(), Pictures(20, 24));
    const char16_t* const how = u"change_type=next_no_cache read_file.max_wait=300 open_file.max_wait=3600000";
    AtPicture(list, 5, [&] { EXPECT_EQ(film->FileNameSet(BStr(hung.path), how), S_OK); });
    EXPECT_EQ(list.Play(), "0-9 50-54 20-24");
}

// The queued film is tried again behind them, and its turn passes if it still doesn't open.
TEST(RunningList, ShowsNewsThoughAQueuedFilmStillOpens) {
    const Impatience impatience;
    EndlessOpening hung;
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 24));
    list.Add(LongFilm(), Pictures(50, 54));
    std::future<HRESULT> queued;
    // A queued film hangs in its opening when news arrive. They must not stand in line behind it:
    // the film's order is answered with S_OK and stays queued, and the news follow directly on
    // picture 5.
    AtPicture(list, 5, [&] {
        queued = std::async(std::launch::async, [&] {
            const char16_t* const patience = u"read_file.max_wait=3000 open_file.max_wait=3600000 change_type=next";
            return item->FileNameSet(BStr(hung.path), patience);
        });
        while (!hung.Server()) std::this_thread::yield();
        const std::string news = "change_type=break " + Pictures(100, 104);
        EXPECT_EQ(item->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
        EXPECT_EQ(queued.get(), S_OK);
    });
    EXPECT_EQ(list.Play(), "0-5 100-104 6-24 50-54");
}

// It goes on behind the last picture, which doesn't stand for it.
TEST(RunningList, ReplacesAFilmThatEndsJustThen) {
    OnePass list;
    list.Set("rate_control", "1");
    const ComPtr<IZItem> film = list.Add(MakeClip({.name = "replaced.mov", .frames = 50}));
    list.Add(LongFilm(), Pictures(200, 204));
    std::future<HRESULT> set;
    // The order is given three pictures before the old clip ends at 49 and isn't waited for, so
    // the opening runs against that end. The new range to 2.4 s is 60 pictures. The list must go
    // on from 49 to 50 and not pass to the next item.
    AtPicture(list, 47, [&] {
        set = std::async(std::launch::async, [&] {
            return film.As<IZFile>()->FileNameSet(BStr(LongFilm()), u"change_type=replace out=2.4");
        });
    });
    EXPECT_EQ(list.Play(), "0-59 200-204");
    EXPECT_EQ(set.get(), S_OK);
}

TEST(RunningList, ShowsNothingOfAFilmThatIsOverWhereItTakesOver) {
    // The new clip has ten pictures, so it is over before the place where it takes over, at 20 or
    // later. None of its pictures may come, and the next item follows. How far the old film still
    // gets isn't fixed, so 20 to 39 are accepted.
    for (const char* range : {"", "out=2"}) {
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), range);
        list.Add(LongFilm(), Pictures(200, 204));
        AtPicture(list, 20,
                  [&] { EXPECT_EQ(film->FileNameSet(BStr(MakeClip({.frames = 10})), u"change_type=replace"), S_OK); });
        EXPECT_THAT(list.Play(), testing::MatchesRegex("0-[23][0-9] 200-204"));
    }
}

TEST(RunningList, KeepsWhatItHasWhenANewTargetFails) {
    // Once for each way to change a target, with the list stopped and while it plays. The item on
    // air, the one that waits and the list itself are tried, and neither the pictures nor the
    // names that they report may change.
    for (const char16_t* how : {u"", u"change_type=replace", u"change_type=break"})
        for (const bool plays : {false, true}) {
            OnePass list;
            const ComPtr<IZItem> items[] = {list.Add(LongFilm(), Pictures(0, 19)),
                                            list.Add(LongFilm(), Pictures(100, 104))};
            auto lose = [&] {
                // One path doesn't exist. The other does, but holds no film, so it fails later in
                // the opening.
                for (const std::string target : {"/nowhere.mp4", "/etc/passwd"}) {
                    for (const auto& item : items) EXPECT_TRUE(FAILED(item->FileNameSet(BStr(target), how)));
                    EXPECT_TRUE(FAILED(list.file->FileNameSet(BStr(target), how)));
                }
            };
            if (plays)
                AtPicture(list, 5, lose);
            else
                lose();
            EXPECT_EQ(list.Play(), "0-19 100-104") << plays;
            for (const auto& item : items) {
                BStr path;
                item->FileNameGet(path.Put());
                EXPECT_EQ(path.Utf8(), LongFilm());
            }
        }
}

TEST(RunningList, KeepsATargetThatStillOpensForAnItemThatItClosesBeforeItsTurn) {
    // The film waits as the next item, already open, when its new target hangs and the list is
    // sent elsewhere. It wasn't on air, so here even a break is accepted and kept. With "next" the
    // item goes on naming its present film, with the others the new target.
    for (const std::string type : {"break", "normal", "replace", "next"}) {
        EndlessOpening hung;
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
        for (int first : {50, 60, 70}) list.Add(LongFilm(), Pictures(first, first + 4));
        ASSERT_EQ(list.playlist->PlaylistPosSet(3, 0, 0), S_OK);    // round the end the film is the next one
        std::future<HRESULT> set;
        AtPicture(list, 70, [&] {
            while (CCoZItem::Of(film.Get())->Phase() != ePP_Running) std::this_thread::yield();
            set = std::async(std::launch::async, [&] {
                const std::string parameters = "open_file.max_wait=3600000 change_type=" + type;
                return film->FileNameSet(BStr(hung.path), BStr(parameters));
            });
            while (!hung.Server()) std::this_thread::yield();
            EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
        });
        EXPECT_EQ(list.Play(), "70 50-54 60-64 70-74") << type;
        EXPECT_EQ(set.get(), S_OK) << type;
        BStr path;
        film->FileNameGet(path.Put());
        EXPECT_EQ(path.Utf8(), type == "next" ? LongFilm() : hung.path);
    }
}

TEST(RunningList, PlaysWhatHasLeftTheAirFromItsStartWhenThatEndsEarlierNow) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 9));
    list.Add(LongFilm(), Pictures(20, 29));
    list.Add(LongFilm(), Pictures(40, 44));
    AtPicture(list, 25, [&] {
        // Moves the film two places back, from 0 to 2, so it has another turn behind 44. Its new
        // range of 0.2 s ends before the place where it was left, at 9, so it has to begin at 0
        // and not be taken as over.
        EXPECT_EQ(list.playlist->PlaylistReorder(0, 2), S_OK);
        EXPECT_EQ(film->FileInOutSet(0, 0.2), S_OK);
    });
    EXPECT_EQ(list.Play(), "0-9 20-29 40-44 0-4");
}

TEST(RunningList, PlaysNewsForTheNextItemBeforeItsFilmBackwardsToo) {
    // In a loop of two entries the first one is next in both directions. In one variant the list
    // runs backwards from the start, in the other it turns at picture 15 with the news already
    // ordered. Both must give the later news first, then the earlier, then the film, each from its
    // end.
    for (const bool turns : {false, true}) {    // behind them
        OnePass list;
        list.Set("loop", "true");
        const ComPtr<IZItem> next = list.Add(LongFilm(), Pictures(0, 4));
        list.Add(LongFilm(), Pictures(10, 19));
        list.file->FileRateSet(turns ? 1 : -1);
        // A moment inside the entry, not on its edge: 0.39 s lies in picture 19, the last one, and
        // 0.01 s in picture 10, the first.
        ASSERT_EQ(list.playlist->PlaylistPosSet(1, turns ? 0.01 : 0.39, 0), S_OK);
        AtPicture(list, 15, [&] {
            for (eZState state = eZS_Closed; state != eZS_Running;) next.As<IZObject>()->ObjectStateGet(&state);
            for (const int first : {100, 110}) {
                const std::string news = "change_type=break " + Pictures(first, first + 4);
                EXPECT_EQ(next->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
            }
            // S_FALSE says that the list already ran at this rate, as it does in the variant that
            // is backwards from the start.
            EXPECT_EQ(list.file->FileRateSet(-1), turns ? S_OK : S_FALSE);
        });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitUntil(
            [](const auto& entries) { return std::ranges::count(entries, 0, &Record::Entry::number); });
        EXPECT_THAT(list.Runs(), testing::HasSubstr("-10 114-110 104-100 4-0"));
        list.Close();
    }
}

// A handler makes that moment long enough: of a command in the film, or behind it. News that were ordered before the
// end open only then: they don't ask the list any more.
TEST(RunningList, PlaysNewsThatComeAsItsOnlyFilmRepeats) {
    for (const bool isInFilm : {true, false})
        for (const bool wereOrdered : {true, false}) {
            SCOPED_TRACE(testing::Message() << isInFilm << wereOrdered);
            OnePass list;
            list.Set("loop", "true");
            const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
            if (isInFilm)
                film.As<IZBreaks>()->BreaksCommandAdd(0, u"mark", nullptr, nullptr, nullptr);
            else
                Command(list.playlist.Get(), u"mark", nullptr);
            ComPtr<IUnknown> inner;
            film->ItemInnerGet(inner.Put());
            // The object inside the item gets the order in one variant, the item in the other. So
            // the news reach the list by different ways, and both must lead to the same result.
            const ComPtr<IZFile> given = wereOrdered ? inner.As<IZFile>() : film.As<IZFile>();
            list.listener->onEvent = [&, isFirst = true](const std::string& event) mutable {
                // Only the first command event gives the order. The mark is met again in the
                // second round and would otherwise bring the news once more.
                if (event != "playlist-command" || !std::exchange(isFirst, false)) return;
                const std::string news = "change_type=break " + Pictures(100, 104);
                EXPECT_EQ(given->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
            };
            list.listener->onFrame = [&, shown = 0](const Record::Entry& frame) mutable {
                // Ends the loop in the film's second round, so that the list comes to an end and
                // the runs can be compared whole.
                if (frame.number == 2 && ++shown == 2) list.Set("loop", "false");
            };
            EXPECT_EQ(list.Play(), "0-4 100-104 0-4");
            EXPECT_EQ(list.Count("EOF"), 2);
        }
}

TEST(RunningList, PlaysNewsForANestedListBeforeIt) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 9));
    const ComPtr<IZItem> next = list.Add(LongFilm(), "playlist");
    AtPicture(list, 5, [&] {
        // Starts the nested list ahead of its turn, so the news find it open and at its beginning.
        // They come before its film, which then plays from 0 to its last picture, 249.
        next.As<IZObject>()->ObjectStart(nullptr);
        const std::string news = "change_type=break " + Pictures(100, 104);
        EXPECT_EQ(next->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
    });
    EXPECT_EQ(list.Play(), "0-9 100-104 0-249");
}

// They come before its start.
TEST(RunningList, PlaysNoNewsForAFilmInWhoseMiddleItIsSent) {
    for (const bool plays : {false, true}) {
        for (const bool byItem : {false, true}) {
            OnePass list;
            list.Add(LongFilm(), Pictures(0, 9));
            const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(20, 39));
            auto send = [&] {
                const std::string news = "change_type=break " + Pictures(100, 104);
                EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
                // The two calls lead to the same picture by different counts. The item counts from
                // the beginning of its file, so 1.2 s is picture 30. The list counts from the
                // start of the entry's range, which begins with 20, so there 0.4 s are needed.
                EXPECT_EQ(byItem ? film->FilePosSet(1.2, 0) : list.playlist->PlaylistPosSet(1, 0.4, 0), S_OK);
            };
            plays ? AtPicture(list, 5, send) : send();
            // Up to two pictures more may still come behind 5, as they can be on their way when
            // the position is set. The news, 100 to 104, may not appear in any of the variants.
            EXPECT_THAT(list.Play(), testing::MatchesRegex(plays ? "0-[567] 30-39" : "30-39"));
        }
    }
}

// Marks that are set then are the film's own.
TEST(RunningList, PlaysNoNewsOnceItIsSentToTheBeginningWhereItStands) {
    // Four ways to go to the place where the list stands already. None of them changes the
    // position, so it would be easy to treat them as nothing to do. They still have to drop the
    // news that wait before the film.
    const struct {
        const char* name;
        std::function<HRESULT(TestList&, IZItem&)> send;
    } cases[] = {
        {"an entry", [](TestList& list, IZItem&) { return list.playlist->PlaylistPosSet(0, 0, 0); }},
        {"the list's time", [](TestList& list, IZItem&) { return list.file->FilePosSet(0, 0); }},
        {"the list's start", [](TestList& list, IZItem&) { return list.file->FilePosSet(-1, 0); }},
        {"the film's time", [](TestList&, IZItem& film) { return film.FilePosSet(0, 0); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 19));
        EXPECT_EQ(list.playlist->PlaylistPosSet(0, 0, 0), S_OK);
        EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr("change_type=break " + Pictures(100, 104))), S_OK);
        EXPECT_EQ(c.send(list, *film.Get()), S_OK);
        // Would cut the news if these were still what the item plays. As they are gone, the range
        // is the film's: 0.2 to 0.4 s are pictures 5 to 9.
        EXPECT_EQ(film->FileInOutSet(0.2, 0.4), S_OK);
        EXPECT_EQ(list.Play(), "5-9");
    }
}

// The film goes on from the picture that they have interrupted.
TEST(RunningList, PlaysNewsFromTheirStartIfItTurnsRoundAtOnce) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 39));
    ASSERT_EQ(list.file->FileRateSet(-1), S_OK);
    // News are ordered while the list runs backwards, and it turns before they have begun. They
    // must play from 100 and not from their end. The film then goes forwards again from 20 or 21,
    // depending on how far the picture on air had got.
    AtPicture(list, 20, [&] {
        const std::string news = "change_type=break " + Pictures(100, 104);
        EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
        EXPECT_EQ(list.file->FileRateSet(1), S_OK);
    });
    EXPECT_THAT(list.Play(), testing::MatchesRegex("39-20 100-104 2[01]-39"));
}

// The picture behind the one that is shown waits to be sent when the news come. Only 25 has a beep.
TEST(RunningList, AFilmThatSilentNewsInterruptKeepsItsLastSound) {
    OnePass list;
    Convert(list, 25);
    const std::string news = MakeClip({.name = "silent.mp4", .frames = 10, .soundSeconds = 0});
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(20, 39));
    bool isHeard = false;
    // Looks at the sound of each frame. The samples have 16 bits, so the number of bytes is
    // halved, and a frame without sound gives an empty range and leaves the flag as it was. The
    // beep of picture 25 has to be heard though the news follow directly on it.
    list.Watch([&](IZFrame* frame) {
        int32_t size = 0;
        uint8_t* sound = nullptr;
        frame->FrameAudioGetBytes(&size, &sound);
        const auto samples = reinterpret_cast<const int16_t*>(sound);
        isHeard |= std::any_of(samples, samples + size / 2, [](int16_t sample) { return sample > 1000; });
    });
    AtPicture(list, 24, [&] { EXPECT_EQ(film->FileNameSet(BStr(news), u"change_type=break"), S_OK); });
    EXPECT_EQ(list.Play(), "20-25 0-9 26-39");
    EXPECT_TRUE(isHeard);
}

TEST(RunningList, PausesOnceBehindAnItemWhateverInterruptsThat) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
    film.As<IZProps>()->PropsSet(u"pause_out", u"true");
    list.Add(LongFilm(), Pictures(100, 104));
    // The film's pause is interrupted by news, and behind these the film is at its end a second
    // time. The pause has been held already, so the list goes on to 100 instead of halting again,
    // which the count of one confirms.
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("pause 0.000");
    const std::string parameters = "change_type=break " + Pictures(50, 54);
    EXPECT_EQ(film.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(parameters)), S_OK);
    EXPECT_TRUE(list.Play().ends_with("100-104"));
    EXPECT_EQ(list.Count("pause 0.000"), 1);
}

// Its end is told again without a picture, by what had shown its last one before.
TEST(RunningList, LosesNothingBehindAPauseAtAnEndThatIsToldAgain) {
    for (const bool stops : {true, false}) {
        SCOPED_TRACE(stops ? "stop" : "news");
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 9));
        film.As<IZProps>()->PropsSet(u"pause_out", u"0.2");
        list.Add(LongFilm(), Pictures(20, 24));
        // At the last picture the list is either stopped and started at once, or given news. Both
        // make the film tell its end once more, this time without a picture. The pause behind it
        // then has none to hold, and must not swallow the item that follows.
        AtPicture(list, 9, [&] {
            if (stops) return void((list.file->FilePlayStop(0), list.file->FilePlayStart()));
            EXPECT_EQ(film->FileNameSet(u"red", u"change_type=break duration=0.12"), S_OK);
        });
        EXPECT_TRUE(list.Play().ends_with(" 20-24")) << list.Runs();
    }
}

TEST(RunningList, StepsFromAPauseAtAnEndIntoTheNextItem) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 4)).As<IZProps>()->PropsSet(u"pause_out", u"true");
    list.Add(LongFilm(), Pictures(20, 24));
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("pause 0.000");
    // In a pause, FilePlayPause(0) moves on by one picture. The film has none left, so the first
    // step must lead into the next item, and the following steps go on there one by one.
    for (const int next : {20, 21, 22}) {
        EXPECT_EQ(list.file->FilePlayPause(0), S_OK);
        list.record.WaitUntil([next](const auto& entries) { return entries.back().number == next; });
    }
}

TEST(RunningList, GoesOnWithWhatAStepOutOfAPauseAtAnEndHasLedTo) {
    struct {
        const char* name;
        HRESULT (*follow)(const ComPtr<IZItem>& film);
    } cases[] = {
        {"a break",
         [](auto& film) {
             // The film lasts 0.2 s, so a break at 9 s counts as lying at its end. The word
             // template is needed because the type of film is deduced here, and the compiler could
             // not tell otherwise that As takes a type.
             return film.template As<IZBreaks>()->BreaksAdd(9, nullptr, BStr(LongFilm()), BStr(Pictures(50, 54)),
                                                            nullptr);
         }},
        {"a queued film",
         [](auto& film) { return film->FileNameSet(BStr(LongFilm()), BStr("change_type=next " + Pictures(50, 54))); }},
    };
    for (const bool stops : {false, true})
        for (auto& c : cases) {
            SCOPED_TRACE(std::string(c.name) + (stops ? ", behind a stop" : ""));
            OnePass list;
            const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
            film.As<IZProps>()->PropsSet(u"pause_out", u"true");
            list.Add(LongFilm(), Pictures(20, 24));
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForEvent("pause 0.000");
            film.As<IZProps>()->PropsSet(u"pause_out", u"");
            ASSERT_EQ(c.follow(film), S_OK);
            // The step finds something that was added after the pause had begun, and shows its
            // first picture, 50. Playing must then go on inside the break or the queued film up to
            // 54, also after a stop, before the next item has its turn.
            list.file->FilePlayPause(0);
            list.record.WaitUntil([](auto& entries) { return entries.back().number == 50; });
            if (stops) list.file->FilePlayStop(0);
            const std::string runs = list.Play();
            EXPECT_TRUE(runs.ends_with("-54 20-24")) << runs;
        }
}

TEST(RunningList, BeginsWhereACommandInFrontOfItsFirstFilmLeads) {
    // The first command moves within an item, the second within the list. In front of the first
    // film both mean 0.2 s from its start, which is picture 5. The move belongs to the beginning,
    // so one start is told and not two.
    for (const char16_t* command : {u"seek", u"seek_list"}) {
        SCOPED_TRACE(BStr(command).Utf8());
        OnePass list;
        Command(list.playlist.Get(), command, u"0.2");
        list.Add(LongFilm(), Pictures(0, 9));
        EXPECT_EQ(list.Play(), "5-9");
        EXPECT_EQ(list.Count("start"), 1);
    }
}

TEST(RunningList, ShowsThePictureOnceAtWhichItWasStoppedBeforeNews) {
    // The first picture and one in the middle. The stop leaves it shown, and behind the news the
    // film must go on with the following one: 1 or 4.
    for (const int last : {0, 3}) {
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 9));
        AtPicture(list, last, [&] { list.file->FilePlayStop(0); });
        ASSERT_EQ(list.Start(), S_OK);
        while (list.State() != eZS_Stopped) std::this_thread::yield();
        EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr("change_type=break " + Pictures(50, 54))), S_OK);
        EXPECT_EQ(list.Play(), last > 0 ? "0-3 50-54 4-9" : "0 50-54 1-9");
    }
}

TEST(List, KeepsItsItemsWhenNewsComeAfterItsEnd) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 4));
    list.Add(LongFilm(), Pictures(20, 24));
    list.Play();
    // The list itself gets the orders after it has ended. Two films were added, and three entries
    // must be there in the end, so what comes new doesn't take the place of the old ones.
    for (const char16_t* news : {u"change_type=break duration=0.12", u"change_type=next duration=0.12"})
        EXPECT_EQ(list.file->FileNameSet(u"red", news), S_OK);
    int32_t count = 0;
    list.playlist->PlaylistGetCount(&count, nullptr);
    EXPECT_EQ(count, 3);
}

TEST(RunningList, EndsATimedPauseOfWhatAnotherClientCloses) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 49));
    // The film is closed while the list holds its picture for 0.3 s. The pause still has to run
    // out by itself, and the film must be brought back behind it.
    AtPicture(list, 20, [&] {
        list.file->FilePlayPause(0.3);
        std::thread([film] { film.As<IZObject>()->ObjectClose(); }).detach();
    });
    const std::string runs = list.Play();
    EXPECT_TRUE(runs.ends_with("-49")) << runs;
}

// A list that is being opened takes an object that plays elsewhere.
TEST(RunningList, BringsBackAnObjectThatTheNextListPlaysToo) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 49));
    const ComPtr<IZPlaylist> nested = list.Add(LongFilm(), "playlist").As<IZPlaylist>();
    // Removes everything from entry 0 on, so that the nested list has no film of its own. What it
    // gets next is the very object that the outer list has on air.
    nested->PlaylistRemoveByIndex(0, -1);
    nested->PlaylistAdd(film.Get(), nullptr);
    const std::string runs = list.Play();
    EXPECT_TRUE(runs.ends_with("-49")) << runs;
}

TEST(NextList, LetsAnItemBeClosedWhoseFrameWaitsInIt) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 49));
    const ComPtr<IZPlaylist> nested = list.Add(LongFilm(), "playlist").As<IZPlaylist>();
    ComPtr<IZItem> waiting;
    nested->PlaylistGetByIndex(0, nullptr, nullptr, waiting.Put());
    // The nested list is prepared ahead of its turn, and the sleep gives it time for that. Its
    // film then holds a frame that nobody takes yet. Closing the film must still come back, and
    // not wait for that frame to be used.
    AtPicture(list, 40, [&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        EXPECT_EQ(waiting.As<IZObject>()->ObjectClose(), S_OK);
    });
    EXPECT_TRUE(list.Play().starts_with("0-49"));
}

// The list around it would start it again, and so on.
TEST(NextList, MovesOnlyItselfWithACommand) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 4));
    const ComPtr<IZPlaylist> nested = list.Add(LongFilm(), "playlist").As<IZPlaylist>();
    nested->PlaylistRemoveByIndex(0, -1);
    ComPtr<IZItem> missing;
    int32_t first = 0;
    nested->PlaylistAdd(nullptr, u"/nowhere.mp4", nullptr, nullptr, missing.Put());
    // Inserted at position 0, in front of the entry that it points at. That entry can't be played,
    // so the seek leads to nothing. The nested list has to end there, and the outer one goes on to
    // 100.
    EXPECT_EQ(nested->PlaylistCommandAdd(u"seek", u"0", missing.Get(), &first), S_OK);
    list.Add(LongFilm(), Pictures(100, 104));
    EXPECT_EQ(list.Play(), "0-4 100-104");
}

// Also when the stop comes while its last picture stands, before the end is told.
TEST(RunningList, EndsWhatWasStoppedAtAnyPicture) {
    // A still picture and a film of five frames each, stopped at each of them. The delay of 5 ms
    // is short against the 40 ms of a frame, so with the fifth the stop falls while the last
    // picture stands and the end isn't told yet.
    for (const bool isStill : {true, false})
        for (int stopped = 1; stopped <= 5; ++stopped) {
            SCOPED_TRACE(testing::Message() << (isStill ? "still, picture " : "film, picture ") << stopped);
            OnePass list;
            list.Set("rate_control", "1");
            if (isStill)
                list.Add("red", "duration=0.2");
            else
                list.Add(LongFilm(), Pictures(0, 4));
            list.Add(LongFilm(), Pictures(100, 104));
            list.listener->onFrame = [&, seen = 0](const Record::Entry&) mutable {
                if (++seen == stopped)
                    std::thread([&] {
                        std::this_thread::sleep_for(std::chrono::milliseconds(5));
                        list.file->FilePlayStop(0);
                        list.file->FilePlayStart();
                    }).detach();
            };
            EXPECT_TRUE(list.Play().ends_with("100-104")) << list.Runs();
        }
}

TEST(RunningList, ForgetsATimedStopThatAStartHasEnded) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 49));
    AtPicture(list, 20, [&] {
        // The start cancels the stop before its 5 s are over. Its remaining time has to go too, or
        // the list would report a stop that is no longer pending.
        list.file->FilePlayStop(5);
        list.file->FilePlayStart();
    });
    list.Play();
    double remaining = -1;
    list.file->FileStateGet(nullptr, &remaining);
    EXPECT_EQ(remaining, 0);
}

TEST(RunningList, PlaysAnItemOnceThatIsItsBackgroundToo) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
    list.Add(LongFilm(), Pictures(100, 104));
    EXPECT_EQ(list.playlist->PlaylistBackgroundSet(film.Get(), nullptr, nullptr, nullptr), S_OK);
    // The film is looked for at the beginning alone, since as the background it may repeat behind
    // the list's end.
    const std::string runs = list.Play();    // behind the end it may have begun as the background
    EXPECT_TRUE(runs.starts_with("0-4 100-104")) << runs;
}

TEST(RunningList, PlaysAnItemOnceThatIsMadeOfABackground) {
    // The item was created as a background, which repeats, in this list or in another. Added as an
    // entry, as it is or as a copy, it must play one time and let the next one follow.
    for (const char16_t* params : {u"", u"copy"})
        for (const bool isOwn : {true, false}) {
            TestList other;
            OnePass list;
            ComPtr<IZItem> film;
            (isOwn ? list.playlist : other.playlist)
                ->PlaylistBackgroundSet(nullptr, BStr(LongFilm()), BStr(Pictures(0, 4)), film.Put());
            if (isOwn) list.playlist->PlaylistBackgroundSet(nullptr, nullptr, nullptr, nullptr);
            ASSERT_EQ(list.playlist->PlaylistAdd(film.Get(), nullptr, params), S_OK);
            list.Add(LongFilm(), Pictures(100, 104));
            EXPECT_EQ(list.Play(), "0-4 100-104") << ToUtf8(params) << ", " << isOwn;
        }
}

TEST(RunningList, PlaysAFilmWholeThatAnotherListHasRewoundBackwards) {
    for (const bool isFirst : {true, false}) {
        TestList other;
        other.Set("loop", "false");
        const ComPtr<IZItem> film = other.Add(LongFilm(), Pictures(0, 4));
        other.file->FileRateSet(-1);
        other.Start();
        other.record.WaitForEvent("EOL");
        // Behind its end the other list puts the film back to where it begins when played
        // backwards, which is near 0.2 s. A position of 0.1 s or more shows that this has been
        // done. From there a list that plays forwards must still begin with picture 0.
        for (double position = 0; position < 0.1; film.As<IZFile>()->FilePosGet(&position))
            std::this_thread::sleep_for(std::chrono::milliseconds(1));

        OnePass list;
        if (!isFirst) list.Add(LongFilm(), Pictures(100, 104));
        ASSERT_EQ(list.playlist->PlaylistAdd(film.Get(), nullptr), S_OK);
        EXPECT_EQ(list.Play(), isFirst ? "0-4" : "100-104 0-4");
    }
}

TEST(RunningList, EndsAPauseOnACommandThatItIsSentToAgain) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 4));
    Command(list.playlist.Get(), u"pause_last", u"0.2");
    list.Add(LongFilm(), Pictures(100, 104));
    list.listener->onFrame = [&](const Record::Entry& frame) {
        // Sends the list to the command on which it is pausing, for each held frame that it stands
        // there. If that began the pause anew it would not end, so it has to count as the end of
        // the pause.
        if ((frame.flags & eZFF_Pause) == eZFF_Pause && list.Index() == 1)
            std::async(std::launch::async, [&] { list.playlist->PlaylistPosSet(1, 0, 0); }).get();
    };
    EXPECT_EQ(list.Play(), "0-4 100-104");
}

// A command that pauses the item itself, not the list.
TEST(RunningList, GoesOnWithoutAnItemThatPausesOnACommand) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
    Command(list.playlist.Get(), u"pause_last", u"100", film.Get());
    list.Add(LongFilm(), Pictures(100, 104));
    EXPECT_EQ(list.Start(), S_OK);
    // The long pause is the film's own, as the command points at it, so no pause of the list can
    // be awaited. The flag on the latest frame shows that it stands.
    list.record.WaitUntil([](auto& entries) { return (entries.back().flags & eZFF_Pause) == eZFF_Pause; });
    EXPECT_EQ(list.playlist->PlaylistRemove(film.Get()), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_THAT(list.Runs(), testing::EndsWith("100-104"));
}

TEST(RunningList, GoesOnWithoutAnItemInTheHaltAtItsEnd) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
    film.As<IZProps>()->PropsSet(u"pause_out", u"0.5");
    list.Add(LongFilm(), Pictures(50, 54));
    list.Add(LongFilm(), Pictures(100, 104));
    EXPECT_EQ(list.Start(), S_OK);
    list.record.WaitUntil([](auto& entries) { return (entries.back().flags & eZFF_Pause) == eZFF_Pause; });
    // Removed in the middle of a halt of 0.5 s. The list has lost the item that it stood on, and
    // has to go on with the one that moved up, 50 to 54, without skipping it.
    EXPECT_EQ(list.playlist->PlaylistRemove(film.Get()), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_TRUE(list.Runs().ends_with("50-54 100-104")) << list.Runs();
}

// By a command, which is its second entry.
struct PausedBehindItsFirst : OnePass {
    // Returns when the list stands in the pause: picture 4 is held, the command at position 1 has
    // been run, and 50-54 and 100-104 wait at 2 and 3. The pause is so long that the tests have to
    // end it themselves.
    PausedBehindItsFirst() {
        Add(LongFilm(), Pictures(0, 4));
        Command(playlist.Get(), u"pause_last", u"100");
        Add(LongFilm(), Pictures(50, 54));
        Add(LongFilm(), Pictures(100, 104));
        EXPECT_EQ(Start(), S_OK);
        record.WaitForEvent("pause 100.000");
    }
};

TEST(RunningList, GoesOnWithoutAnItemAndTheCommandThatPausesIt) {
    for (const int32_t first : {0, 1}) {    // or only the command
        PausedBehindItsFirst list;
        // The second argument is the number of further entries to remove: (0, 1) takes the film
        // and the command behind it, (1, 0) the command alone.
        EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(first, 1 - first), S_OK);
        EXPECT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_TRUE(list.Runs().ends_with("50-54 100-104")) << list.Runs();
    }
}

// The position is passed by value, so the list may write to this copy without touching the
// caller's. The result is returned, so the table below can check it like those of its other
// changes.
static HRESULT AddAt(IZPlaylist& list, int32_t index, const std::string& pictures) {
    return list.PlaylistAdd(nullptr, BStr(LongFilm()), BStr(pictures), &index, nullptr);
}

// The item before it is still on air, so the list goes on behind that.
TEST(RunningList, GoesOnBehindThePausedItemWhenTheEntriesThereChange) {
    // The list counts as standing behind the first film and not on a number. An entry that is put
    // before the command comes first, and then the command lies ahead again and pauses a second
    // time. With the last film moved by -1 it lies behind the command, so the pause isn't
    // repeated.
    struct {
        const char* name;
        std::function<HRESULT(IZPlaylist&)> act;
        const char* runs;
        bool pausesAgain;    // where the command lies now
    } const cases[] = {
        {"the command moves", [](auto& list) { return list.PlaylistReorder(1, 2); }, "0-4 50-54 100-104", true},
        {"it goes", [](auto& list) { return list.PlaylistRemoveByIndex(1, 0); }, "0-4 50-54 100-104", false},
        {"a film is added before it", [](auto& list) { return AddAt(list, 1, Pictures(20, 24)); },
         "0-4 20-24 50-54 100-104", true},
        {"a film moves before it", [](auto& list) { return list.PlaylistReorder(3, -2); }, "0-4 100-104 50-54", true},
        {"a film moves behind it", [](auto& list) { return list.PlaylistReorder(3, -1); }, "0-4 100-104 50-54", false},
    };
    for (const bool isStopped : {false, true})
        for (const auto& [name, act, runs, pausesAgain] : cases) {
            SCOPED_TRACE(name + std::string(isStopped ? ", stopped" : ""));
            PausedBehindItsFirst list;
            EXPECT_EQ(isStopped ? list.file->FilePlayStop(0) : S_OK, S_OK);
            EXPECT_EQ(act(*list.playlist.Get()), S_OK);
            // A change of the entries alone must not set a paused list going, so picture 4 is
            // still there three frames later.
            if (!isStopped) {
                list.record.WaitForFrames(list.record.Frames().size() + 3);
                EXPECT_EQ(list.record.Frames().back().number, 4);
            }
            EXPECT_EQ(list.Start(), S_OK);
            // The command is met at its new place, and its pause of 100 s would outlast the test.
            // It is ended by one more start.
            if (pausesAgain) {
                list.record.WaitForEvent("pause 100.000", 2);
                EXPECT_EQ(list.Start(), S_OK);
            }
            list.record.WaitForEvent("EOL");
            EXPECT_EQ(list.Runs(), runs);
        }
}

TEST(RunningList, GoesOnBehindThePauseInWhichItWasStopped) {
    for (const std::string how : {"pause_out", "pause_last"}) {
        for (const double seconds : {0.0, 0.1}) {
            SCOPED_TRACE(how + " " + std::to_string(seconds));
            OnePass list;
            const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
            if (how == "pause_out")
                film.As<IZProps>()->PropsSet(u"pause_out", u"true");
            else
                Command(list.playlist.Get(), u"pause_last", nullptr);
            list.Add(LongFilm(), Pictures(100, 104));
            EXPECT_EQ(list.Start(), S_OK);
            list.record.WaitForEvent("pause 0.000");
            EXPECT_EQ(list.file->FilePlayStop(seconds), S_OK);
            // A stop of 0.1 s ends by itself and must lead on to 100 without help. A stop of 0 has
            // no end, so there the list is started by hand.
            EXPECT_EQ(seconds > 0 ? S_OK : list.Start(), S_OK);
            list.record.WaitForEvent("EOL");
            EXPECT_THAT(list.Runs(), testing::EndsWith("100-104"));
        }
    }
}

namespace {

// Adds an empty nested list behind the others and turns off the check of paths for what is put
// into it. Used in a chain, with each result as the next argument, it builds lists within lists.
ComPtr<IZPlaylist> AddNested(IZPlaylist* list) {
    ComPtr<IZItem> item;
    EXPECT_EQ(list->PlaylistAdd(nullptr, u"", u"playlist", nullptr, item.Put()), S_OK);
    EXPECT_EQ(item.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false"), S_OK);
    return item.As<IZPlaylist>();
}

ComPtr<IZProps> AddPictures(IZPlaylist* list, int first, int last) {
    ComPtr<IZItem> item;
    EXPECT_EQ(list->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(first, last)), nullptr, item.Put()), S_OK);
    return item.As<IZProps>();
}

// Looks at the latest frame only, so it returns while the picture is being held. The number alone
// wouldn't do, as the picture also comes once before the pause begins.
void WaitForPauseAt(TestList& list, int picture) {
    list.record.WaitUntil([&](auto& entries) {
        return entries.back().number == picture && (entries.back().flags & eZFF_Pause) == eZFF_Pause;
    });
}

}    // namespace

// A nested list that has nothing behind its pause ends with it.
TEST(RunningList, GoesOnBehindThePauseOfANestedList) {
    for (const std::string how : {"pause_out", "pause_last", "break"})
        for (const int depth : {1, 2})
            for (const bool stops : {false, true}) {
                SCOPED_TRACE(how + " in " + std::to_string(depth) + (stops ? ", stopped" : ""));
                OnePass list;
                ComPtr<IZPlaylist> nested = list.playlist;
                for (int i = 0; i < depth; ++i) nested = AddNested(nested.Get());
                const ComPtr<IZProps> last = AddPictures(nested.Get(), 0, 4);
                // The position of 5 s lies behind the end of the film, so the break is its last
                // part. The pause_out then holds the last picture of the break, 54, and not 4.
                if (how == "break")
                    last.As<IZBreaks>()->BreaksAdd(5, nullptr, BStr(LongFilm()), BStr(Pictures(50, 54)), nullptr);
                if (how == "pause_last")
                    Command(nested.Get(), u"pause_last", nullptr);
                else
                    last->PropsSet(u"pause_out", u"true");
                list.Add(LongFilm(), Pictures(100, 104));
                EXPECT_EQ(list.Start(), S_OK);
                WaitForPauseAt(list, how == "break" ? 54 : 4);
                if (stops) list.file->FilePlayStop(0);
                list.record.Forget();
                EXPECT_EQ(list.Start(), S_OK);
                list.record.WaitForEvent("EOL");
                // The outer list has two entries, so two ends are told, however many lists lie
                // inside each other.
                EXPECT_EQ(list.Count("EOF"), 2);
                const std::string runs = list.Runs();
                // After a stop the held picture isn't shown again, so the runs are exact. Out of a
                // running pause it may have come once more since the record was emptied.
                EXPECT_TRUE(stops ? runs == "100-104" : runs.ends_with("100-104")) << runs;
            }
}

TEST(RunningList, PausesWhereANestedListBegins) {
    const std::vector<const char16_t*> both{u"pause_in", u"stop_in"};
    // Each halt lasts 0.4 s, which is ten frames of picture 0. When both are set they follow one
    // another, so twenty are needed. The halt has to work as well one and two lists deep, and for
    // the first entry of the list as for a later one.
    for (const auto& halts : {std::vector{both[0]}, std::vector{both[1]}, both})
        for (const int depth : {1, 2})
            for (const bool isFirst : {true, false}) {
                SCOPED_TRACE(ToUtf8(halts[0]) + (halts == both ? " and stop_in, " : ", ") + std::to_string(depth) +
                             (isFirst ? ", first" : ", second"));
                OnePass list;
                if (!isFirst) list.Add(LongFilm(), Pictures(100, 104));
                ComPtr<IZPlaylist> nested = list.playlist;
                for (int i = 0; i < depth; ++i) nested = AddNested(nested.Get());
                const ComPtr<IZProps> film = AddPictures(nested.Get(), 0, 4);
                for (const char16_t* halt : halts) film->PropsSet(halt, u"0.4");
                list.Play();
                const auto frames = list.record.Frames();
                EXPECT_GE(std::ranges::count(frames, 0, &Record::Entry::number), halts == both ? 20 : 10);
            }
}

TEST(RunningList, PausesOnTheFirstPictureOfALateItemUnlessItsDiskDoesntAnswer) {
    for (const bool answers : {true, false}) {
        OnePass list;
        list.Set("rate_control", "1");
        list.Add(LongFilm(), Pictures(0, 4));
        // Limits how long the list waits for a picture of the late item: practically without end,
        // or not at all.
        const std::string limit = answers ? " read_file.max_wait=3600000" : " read_file.max_wait=0";
        const ComPtr<IZItem> late = list.Add(LongFilm(), Pictures(100, 104) + limit);
        late.As<IZProps>()->PropsSet(u"pause_in", u"0.2");
        auto count = [](const auto& frames, int number) {
            return std::ranges::count_if(frames, [&](auto& frame) { return frame.number == number; });
        };
        // Keeps back the first frame of the late item. In one variant until picture 4 has stood
        // for more than 15 frames, three times the pause, which then must still be held on picture
        // 100 for its five frames. In the other until the pause is over, so it has to pass without
        // that picture.
        auto holdUp = [&](IZFrame*) {
            if (!answers) return list.record.WaitForEvent("start pause-done");
            list.record.WaitUntil([&](auto& entries) { return count(entries, 4) > 15; });    // longer than the pause
        };
        late.As<IZPlugins>()->PluginsAdd(ComPtr<IZPlugin>::Attach(new FrameWatcher(holdUp)).Get());
        list.Play();
        EXPECT_EQ(count(list.record.Frames(), 100) >= 5, answers);
    }
}

TEST(RunningList, BeginsANestedListAnewThatItLeftInItsPause) {
    OnePass list;
    list.Set("loop", "true");
    list.Add(LongFilm(), Pictures(100, 104));
    const ComPtr<IZPlaylist> nested = AddNested(list.playlist.Get());
    AddPictures(nested.Get(), 0, 4)->PropsSet(u"pause_out", u"true");
    AddPictures(nested.Get(), 10, 14);
    EXPECT_EQ(list.Start(), S_OK);
    WaitForPauseAt(list, 4);
    EXPECT_EQ(list.playlist->PlaylistPosSet(0, 0, 0), S_OK);
    // Without this the picture that was held before the jump would satisfy the next wait at once.
    // Left in its pause, the nested list must begin again with 0 on its next turn, not with 10.
    list.record.Forget();
    WaitForPauseAt(list, 4);
    EXPECT_EQ(list.Runs(), "100-104 0-4");
}

TEST(ListStart, FailsWhenNothingInItsNestedListCanPlay) {
    OnePass list;
    list.Set("loop", "true");
    const ComPtr<IZPlaylist> nested = AddNested(list.playlist.Get());
    for (const char16_t* film : {u"/nowhere/a.mp4", u"/nowhere/b.mp4"}) nested->PlaylistAdd(nullptr, film);
    // The list loops, and its one entry is a nested list in which both films can't be opened. The
    // start has to fail instead of going round and round, and leave the list stopped.
    EXPECT_EQ(list.Start(), E_FAIL);
    EXPECT_EQ(list.State(), eZS_Stopped);
}

TEST(RunningList, TellsOfEachPauseAndStopBetweenTwoItems) {
    // The first item halts for 0.1 s at its end, the next one for 0.2 s at its start. The two lie
    // directly behind one another, but each has to be told with its own beginning and its own end.
    const struct {
        const char *option, *events;
    } cases[] = {{"pause_out", "pause 0.100, start pause-done, pause 0.200, start pause-done, "},
                 {"pause_last", "pause 0.100, start pause-done, pause 0.200, start pause-done, "},
                 {"stop_out", "stop 0.100, start stop-done, pause 0.200, start pause-done, "}};
    for (const auto& [option, expected] : cases) {
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
        if (option == std::string("pause_last"))
            Command(list.playlist.Get(), u"pause_last", u"0.1");
        else
            film.As<IZProps>()->PropsSet(BStr(option), u"0.1");
        list.Add(LongFilm(), Pictures(100, 104)).As<IZProps>()->PropsSet(u"pause_in", u"0.2");
        list.Play();
        std::string events;
        for (const std::string& event : list.record.Events())
            if (event.starts_with("pause ") || event.starts_with("stop ") || event.ends_with("-done"))
                events += event + ", ";
        EXPECT_EQ(events, expected) << option;
    }
}

TEST(RunningList, KeepsAPauseThatATimedStopInterrupts) {
    // A pause without an end meets a stop of 0.2 s at the same seam between two films, made by
    // commands, by options of either film, or in a nested list. When the stop is over the pause
    // must still hold, on picture 100, or on 4 where pause_last keeps the old one.
    const struct {
        std::vector<std::pair<const char16_t*, const char16_t*>> commands;
        const char *option, *before;
        bool isNested = false;
        int stands = 100;
    } cases[] = {{{{u"pause", u""}}, "stop_out", ""},
                 {{{u"pause", u""}}, "", "stop_in"},
                 {{{u"pause", u""}, {u"stop", u"0.2"}}, "", ""},
                 {{{u"pause_last", u""}}, "stop_out", "", false, 4},
                 {{{u"pause", u""}}, "stop_out", "", true},
                 {{{u"pause", u""}, {u"stop", u"0.2"}}, "", "", true},
                 {{}, "stop_out", "pause_in", true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << &c - cases);
        OnePass list;
        ComPtr<IUnknown> inner = list.playlist;
        if (c.isNested) list.Add({}, "playlist")->ItemInnerGet(inner.Put());
        const ComPtr<IZPlaylist> halted = inner.As<IZPlaylist>();
        const ComPtr<IZProps> first = AddPictures(halted.Get(), 0, 4);
        for (const auto& [name, value] : c.commands) halted->PlaylistCommandAdd(name, value);
        const ComPtr<IZProps> second = AddPictures(halted.Get(), 100, 104);
        if (*c.option) first->PropsSet(BStr(c.option), u"0.2");
        if (*c.before) second->PropsSet(BStr(c.before), c.before == std::string("pause_in") ? u"true" : u"0.2");
        ASSERT_EQ(list.Start(), S_OK);
        // More than 15 frames are 0.6 s, three times the stop, so the pause has outlasted it. The
        // second condition ends the wait if the list has run on to 104, so that the comparison
        // below fails and the test doesn't hang.
        auto hasStood = [&](const std::vector<Record::Entry>& entries) {
            return std::ranges::count(entries, c.stands, &Record::Entry::number) > 15 ||
                   std::ranges::count(entries, 104, &Record::Entry::number) > 0;
        };
        list.record.WaitUntil(hasStood);
        EXPECT_EQ(list.Runs(), c.stands == 4 ? "0-4" : "0-4 100");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Runs(), testing::EndsWith("100-104"));
    }
}

TEST(RunningList, GoesRoundBehindThePauseInWhichItWasStopped) {
    OnePass list;
    list.Set("loop", "true");
    list.Add(LongFilm(), Pictures(0, 4)).As<IZProps>()->PropsSet(u"pause_out", u"true");
    EXPECT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("pause 0.000");
    // The film is alone in a loop, so what lies behind its pause is the film itself. The start has
    // to lead to picture 0 and through the film to a second pause, and not straight back into the
    // first one.
    EXPECT_EQ(list.file->FilePlayStop(0), S_OK);
    EXPECT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("pause 0.000", 2);
    EXPECT_EQ(list.Runs(), "0-4 0-4");
}

TEST(RunningList, EndsATimedStopWithoutABackground) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 49));
    // Without a background there is nothing to show during the stop. Its time has to run all the
    // same, and its end must be told once.
    AtPicture(list, 20, [&] { list.file->FilePlayStop(0.1); });
    const std::string runs = list.Play();
    EXPECT_TRUE(runs.ends_with("-49")) << runs;
    EXPECT_EQ(list.Count("start stop-done"), 1);
}

TEST(RunningList, EndsATimedStopWhoseBackgroundIsTakenAway) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 49));
    list.playlist->PlaylistBackgroundSet(nullptr, u"red", nullptr, nullptr);
    list.Set("rate_control", "1");
    AtPicture(list, 20, [&] {
        list.file->FilePlayStop(0.2);
        // The background is removed while the stop shows it. The stop must not depend on its
        // frames for counting the 0.2 s.
        list.playlist->PlaylistBackgroundSet(nullptr, nullptr, nullptr, nullptr);
    });
    const std::string runs = list.Play();
    EXPECT_TRUE(runs.ends_with("-49")) << runs;
}

// One that comes a moment too late would repeat the programme.
TEST(RunningList, ATimedStopStartsNoListThatHasEndedOrNeverPlayed) {
    for (const bool hasPlayed : {true, false}) {
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 4));
        // ObjectStart makes the list ready without playing it, while Start plays it. In both cases
        // nothing is interrupted when the stop comes, so there must be no time after which the
        // list would start.
        EXPECT_EQ(hasPlayed ? list.Start() : list.object->ObjectStart(), S_OK);
        if (hasPlayed) list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.file->FilePlayStop(60), S_OK);
        double remaining = -1;
        EXPECT_EQ(list.file->FileStateGet(nullptr, &remaining), S_OK);
        EXPECT_EQ(remaining, 0) << hasPlayed;
    }
}

TEST(RunningList, WhatComesInPlaceOfAStoppedListDoesNotStartByItself) {
    const std::string film = LongFilm();
    // Either a new target replaces the content, or all entries are removed. Both happen within a
    // stop of 60 s, which must be forgotten together with what it had interrupted.
    const std::function<void(TestList&)> edits[] = {
        [&](TestList& list) { EXPECT_EQ(list.file->FileNameSet(BStr(film)), S_OK); },
        [&](TestList& list) { EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(0, -1), S_OK); },
    };
    for (const auto& edit : edits) {
        OnePass list;
        list.Add(film);
        ASSERT_EQ(list.Start(), S_OK);
        EXPECT_EQ(list.file->FilePlayStop(60), S_OK);
        edit(list);
        double remaining = -1;
        eZState state = eZS_Running;
        EXPECT_EQ(list.file->FileStateGet(&state, &remaining), S_OK);
        EXPECT_EQ(state, eZS_Stopped);
        EXPECT_EQ(remaining, 0);
    }
}

// The stop would start it again, and so on.
TEST(ListEnd, EndsATimedStopBehindTheLastItem) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 4));
    Command(list.playlist.Get(), u"stop", u"0.05");
    list.Play();
    // Four times as long as the stop. If its end started the list again, pictures 0 to 4 or a
    // second EOL would have come by now.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_EQ(list.Runs(), "0-4");
    EXPECT_EQ(list.Count("EOL"), 1);
}

// A seek is counted behind it, and a short rest of the film may have ended by then.
TEST(RunningList, TakesTheEndThatAPositionHasLedTo) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 9));
    Stretch before;
    std::vector<bool> isOver;
    AtPicture(list, 2, [&] {
        before = Stretch(CCoZItem::Of(film.Get()));
        // 0.32 s is picture 8, so only 8 and 9 are left of the film. The stretch noted before the
        // seek is asked twice: right behind the seek it has to be over, and at the one end that is
        // told it must not be, so that this end is still accepted.
        list.file->FilePosSet(0.32, 0);
        isOver.push_back(before.IsOver());
    });
    list.listener->onEvent = [&](const std::string& event) {
        if (event.starts_with("EOF")) isOver.push_back(before.IsOver());
    };
    EXPECT_EQ(list.Play(), "0-2 8-9");
    EXPECT_EQ(isOver, (std::vector{true, false}));
}

TEST(RunningList, TurnsAnItemRoundBeforeItsTurn) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 4));
    const ComPtr<IZItem> turned = list.Add(LongFilm(), Pictures(10, 14));
    list.Add(LongFilm(), Pictures(20, 24));
    // Only the item is turned, not the list, and before it has begun. It must start at its own
    // end, 14, and the list goes on forwards behind it.
    EXPECT_EQ(turned->FileRateSet(-1), S_OK);
    EXPECT_EQ(list.Play(), "0-4 14-10 20-24");
}

TEST(RunningList, StartsWhatHasPausedByItself) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 9));
    const ComPtr<IZPlaylist> nested = list.Add("red", "playlist duration=0.2").As<IZPlaylist>();
    nested->PlaylistRemoveByIndex(0, 0);
    nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(20, 24)));
    nested->PlaylistCommandAdd(u"pause-out", nullptr, nullptr, nullptr, nullptr);
    nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(30, 34)));
    // The pause is given to the film and not to the list. It takes hold a little later, which is
    // why the wait below accepts a picture from 6 on. The second pause comes from a command in the
    // nested list, at 24. Starting the outer list has to end both.
    AtPicture(list, 5, [&] { film.As<IZObject>()->ObjectCommandExecute(u"pause", nullptr, nullptr, nullptr); });
    EXPECT_EQ(list.Start(), S_OK);
    for (int paused : {6, 24}) {
        list.record.WaitUntil([&](auto& entries) {
            return entries.back().number >= paused && (entries.back().flags & eZFF_Pause) == eZFF_Pause;
        });
        EXPECT_EQ(list.Start(), S_OK);
    }
    list.record.WaitForEvent("EOL");
    EXPECT_TRUE(list.Runs().ends_with("9 20-24 30-34")) << list.Runs();
}

TEST(RunningList, KeepsAnObjectThatAnotherListLetsGo) {
    for (const bool closes : {true, false}) {
        TestList other;
        OnePass list;
        const ComPtr<IZItem> film = other.Add(LongFilm(), Pictures(0, 49));
        // The same object becomes an entry of two lists, and only this one plays it. When the
        // other closes or removes its entry, the film must not be closed under the list that has
        // it on air.
        ASSERT_EQ(list.playlist->PlaylistAdd(film.Get(), nullptr), S_OK);
        AtPicture(list, 20, [&] {
            if (closes)
                other.Close();
            else
                other.playlist->PlaylistRemove(film.Get());
        });
        EXPECT_EQ(list.Play(), "0-49");
    }
}

TEST(RunningList, PassesAnItemThatIsItsBackgroundToo) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
    list.Add(LongFilm(), Pictures(20, 24));
    ASSERT_EQ(list.playlist->PlaylistBackgroundSet(film.Get(), u"film", nullptr, nullptr), S_OK);
    list.object->ObjectStart();
    // Twelve frames are two turns of the five pictures and more, so the film is surely running as
    // the background when the list starts.
    list.record.WaitForFrames(12);    // it repeats
    EXPECT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    // The blank in front shows that another run came before. The film has to begin anew with 0 as
    // an entry, and not go on from where the background was.
    EXPECT_THAT(list.Runs(), testing::HasSubstr(" 0-4 20-24"));
}

TEST(RunningList, EndsALoopInWhichNothingCanPlayAnyMore) {
    // The film that plays is replaced by one that can't be opened, alone in the loop or beside
    // another of that kind. The list must notice that a whole round brings nothing, and stop.
    // Given a film again, it has to play as before.
    for (const int others : {0, 1}) {
        OnePass list;
        list.Set("loop", "true");
        list.Set("object::file.check_at_add", "false");
        const ComPtr<IZFile> film = list.Add(LongFilm(), Pictures(0, 49)).As<IZFile>();
        for (int i = 0; i < others; ++i) list.Add("/nowhere/other.mp4");
        AtPicture(list, 20, [film] {
            std::thread([film] { film->FileNameSet(u"/nowhere/missing.mp4", u"force_close=true"); }).detach();
        });
        list.Play();
        EXPECT_EQ(list.State(), eZS_Stopped);
        // The code is the HRESULT of the system error for a file that isn't found.
        EXPECT_GE(list.Count("openfailed 0x80070002"), 1);

        EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(Pictures(100, 104))), S_OK);
        EXPECT_EQ(list.Start(), S_OK);
        list.record.WaitUntil([](auto& entries) { return entries.back().number == 104; });
    }
}

TEST(RunningList, PlaysAnObjectThatAnotherListHasOnAir) {
    // A film or a nested list belongs to two lists, and the second gets it before the first has
    // begun to play it, or after.
    for (const auto& [isNested, isOnAirFirst] : {std::pair(false, false), {false, true}, {true, false}, {true, true}}) {
        SCOPED_TRACE(isNested ? "a nested list" : "a film");
        OnePass first, second;
        for (OnePass* list : {&first, &second}) list->Set("rate_control", "1");
        const ComPtr<IZItem> shared =
            isNested ? first.Add(LongFilm(), "playlist") : first.Add(LongFilm(), Pictures(0, 49));
        if (isNested) {
            ComPtr<IZItem> film;
            shared.As<IZPlaylist>()->PlaylistGetByIndex(0, nullptr, nullptr, film.Put());
            // Cuts the film in the nested list to 2 s, fifty pictures, so both variants are
            // expected to give 0-49.
            film->FileInOutSet(0, 2);
        }
        second.Add(LongFilm(), Pictures(100, 104));
        auto add = [&] { ASSERT_EQ(second.playlist->PlaylistAdd(shared.Get(), nullptr), S_OK); };
        if (!isOnAirFirst) add();
        ASSERT_EQ(first.Start(), S_OK);
        first.record.WaitForFrames(10);
        // The first list stands in the middle of the object while the second plays it from 0 to
        // 49. Started again, the first must go on from its own place, so its runs show one
        // unbroken stretch.
        first.file->FilePlayPause(0);    // so it keeps the object for as long as this takes
        if (isOnAirFirst) add();
        second.Add(LongFilm(), Pictures(200, 204));
        EXPECT_EQ(second.Play(), "100-104 0-49 200-204");
        ASSERT_EQ(first.Start(), S_OK);
        first.record.WaitForEvent("EOL");
        EXPECT_EQ(first.Runs(), "0-49");
    }
}

TEST(RunningList, PlaysAListThatIsOnAirByItselfAsThatIsSet) {
    OnePass first, second;
    first.Add(LongFilm(), Pictures(0, 19));
    first.Add(LongFilm(), Pictures(100, 119));
    // The films last 0.8 s each in the time of the list. The range from 0.4 to 1.2 s takes the
    // second half of one, 10 to 19, and the first ten pictures of the other, 100 to 109. As an
    // entry of the second list it keeps this range but plays once, though it loops by itself.
    first.file->FileInOutSet(0.4, 1.2);
    first.Set("loop", "true");
    ASSERT_EQ(first.Start(), S_OK);
    first.record.WaitForFrames(3);
    ASSERT_EQ(second.playlist->PlaylistAdd(first.playlist.Get(), nullptr), S_OK);
    EXPECT_EQ(second.Play(), "10-19 100-109");
}
