// Items and commands that start at their time of day, on a clock that the test sets.
#include <algorithm>
#include <array>
#include <atomic>
#include <filesystem>
#include <future>
#include <latch>
#include <map>
#include <random>

#include "foundation/Clock.h"
#include "foundation/DateTime.h"
#include "tests/decoder/StreamServer.h"
#include "tests/playlist/LateFeed.h"
#include "tests/playlist/ScheduleTools.h"

using namespace nolvaret;
using testing::Contains;
using testing::Not;

namespace {

// The process does, while both clocks go on.
void StandStill(int64_t time) {
    // Both clocks move by the same amount from where each of them stands, which looks to the code
    // under test like time that has really gone by. A change of the local time alone would look
    // like a clock that somebody has set. The amount is in the units of the local file time, as in
    // 80 * kSecond.
    ProcessClock().SetTime(ProcessClock().GetTime() + time);
    TestClock::Set(GetLocalFileTime() + time);
}

// The fixture is itself a ScheduledList, so a test body can call Add, StartAt, Task, SetClock and
// the like directly on its own list. Tests that go through several cases build a fresh list for
// each one instead, so that neither the entries nor the record of pictures and events leaks from
// one case into the next.
struct Schedule : testing::Test, ScheduledList {
    // "auto 12:00:00"
    std::string StartOf(const ComPtr<IZItem>& item) {
        // Both values are initialised because the result of the call isn't looked at. A specified
        // start gets no prefix, so a bare "13:00:00" in an expectation means a fixed time, while
        // "auto " and "off " mark a time that has been worked out from other items.
        Z_DATETIME start{};
        eZStartType type = eZST_Off;
        item->ItemTimesGet(&start, nullptr, &type);
        return (type == eZST_Off ? "off " : type == eZST_Auto ? "auto " : "") + FormatSystemTime(start);
    }
    // Asks for the first, second, third coming entry and so on until the scheduler answers
    // something other than S_OK, and joins them as "[time name]". The flag is handed on as it is:
    // with false, the items of the list are left out, which is why a list with two timed items but
    // no task gives an empty text.
    std::string Coming(bool all = true) {
        std::string text;
        Z_DATETIME time;
        BStr name;
        for (int i = 0; scheduler->SchedulerGetNext(all, i, &time, name.Put(), nullptr) == S_OK; ++i)
            text += "[" + FormatSystemTime(time) + " " + name.Utf8() + "]";
        return text;
    }
    int RunsOf(const ComPtr<IZItem>& item) {
        // The start value -1 stands for a count that the scheduler didn't fill in, so that an item
        // it doesn't know can't be mistaken for one that has had no run yet, which gives 0.
        int32_t count = -1;
        scheduler->SchedulerStatGet(item.Get(), nullptr, &count);
        return count;
    }
};

}    // namespace

// Automatic times are counted from the nearest specified one in both directions. With green at
// 13:00:00 and 20 seconds long, red of 10 seconds in front of it gets 12:59:50, and blue behind it
// 13:00:20 with its end five seconds later. Each edit of a length, an order or a time has to show
// in the next answer.
TEST_F(Schedule, GivesEveryItemItsStartTime) {
    const ComPtr<IZItem> first = Add("red", "out=10"), fixed = Add("green", "out=20"), last = Add("blue", "out=5");
    // A null time with a type changes the type alone. Here that makes the start automatic without
    // giving any time to begin with.
    first->ItemStartTimeSet(nullptr, eZST_Auto);
    EXPECT_EQ(StartOf(first), "auto 00:00:00");    // it rests: there is nothing to count from
    EXPECT_EQ(StartAt(fixed, "13:00:00"), S_OK);
    last->ItemStartTimeSet(nullptr, eZST_Auto);
    EXPECT_EQ(StartOf(first), "auto 12:59:50");
    EXPECT_EQ(StartOf(last), "auto 13:00:20");
    Z_DATETIME stop{};
    last->ItemTimesGet(nullptr, &stop, nullptr);
    EXPECT_EQ(FormatSystemTime(stop), "13:00:25");
    // Red has an automatic time as well, 12:59:50, but it isn't named: that one is counted
    // backwards from an item behind it, and nothing in front of red leads up to it. Only green and
    // what follows green are due.
    EXPECT_EQ(Coming(), "[13:00:00 green][13:00:20 blue]");
    EXPECT_EQ(Coming(false), "");

    // White goes in at index 2, between green and blue, and has no start of its own. Its three
    // seconds count all the same: 13:00:00 plus the 30 of green plus 3 is 13:00:33 for blue. The
    // new 15 seconds of red move its backward time to 12:59:45.
    const ComPtr<IZItem> between = Add("white", "out=3", 2);
    fixed->FileInOutSet(0, 30);
    first->FileInOutSet(0, 15);
    EXPECT_EQ(StartOf(first), "auto 12:59:45");
    EXPECT_EQ(Coming(), "[13:00:00 green][13:00:33 blue]");
    // White moves one place down and so behind blue. Its three seconds no longer lie between green
    // and blue, and blue comes at 13:00:30.
    playlist->PlaylistReorder(2, 1);
    EXPECT_EQ(Coming(), "[13:00:00 green][13:00:30 blue]");

    // Commands are all "the same item", but each has its own time.
    ComPtr<IZItem> commands[2];
    playlist->PlaylistCommandAdd(u"one", nullptr, nullptr, nullptr, commands[0].Put());
    playlist->PlaylistCommandAdd(u"two", nullptr, nullptr, nullptr, commands[1].Put());
    StartAt(commands[1], "14:00:00");
    // With green gone, the one specified time left is that of the second command at 14:00:00.
    // Between the start of blue and that command lie 5 seconds of blue and 3 of white, and none
    // for the commands, which makes 13:59:52.
    playlist->PlaylistRemove(fixed.Get());
    EXPECT_EQ(StartOf(last), "auto 13:59:52");
    EXPECT_EQ(Coming(), "[14:00:00 two]");
    commands[1]->ItemStartTimeSet(nullptr, eZST_Off);
    EXPECT_EQ(Coming(), "");

    // Closing the list takes its items with it, and with them the start at 15:00:00. A task
    // belongs to the scheduler and not to the list, so it is still named afterwards.
    StartAt(between, "15:00:00");
    Task("16:00:00", "stays");
    Close();
    EXPECT_EQ(Coming(), "[16:00:00 stays]");
}

// Four items of ten seconds follow each other automatically from red at 13:00:00. A time of its
// own on green cuts the chain: at 13:00:04 green takes the air from red, so blue, which would have
// come at 13:00:10, has no start to name, and white counts anew from green.
TEST_F(Schedule, NamesNoAutomaticStartThatAnotherItemComesBefore) {
    for (const char* color : {"red", "blue", "green", "white"})
        Add(color, "out=10")->ItemStartTimeSet(nullptr, eZST_Auto);
    ComPtr<IZItem> red, green, command;
    playlist->PlaylistGetByIndex(0, nullptr, nullptr, red.Put());
    playlist->PlaylistGetByIndex(2, nullptr, nullptr, green.Put());
    playlist->PlaylistCommandAdd(u"gain", u"0", nullptr, nullptr, command.Put());
    StartAt(red, "13:00:00");
    // A command with a time doesn't take the film off air, so the times of blue, green and white
    // stay at 10, 20 and 30 seconds. Were it treated like a film, the chain would have to break
    // off here as it does below for green.
    StartAt(command, "13:00:02");    // which leaves red on air
    EXPECT_EQ(Coming(), "[13:00:00 red][13:00:02 gain][13:00:10 blue][13:00:20 green][13:00:30 white]");
    StartAt(green, "13:00:04");
    EXPECT_EQ(Coming(), "[13:00:00 red][13:00:02 gain][13:00:04 green][13:00:14 white]");
}

// A break with a time of day can come only while its film does. The next entry is therefore the
// advert at 13:00:00 while the film plays, and the later film at 14:00:00 as soon as the first one
// is over, whether a client has stopped the list or the film has run to its end.
TEST_F(Schedule, NamesNoBreakOfAFilmThatIsOver) {
    for (const char* wait : {"stop", "pause-out"}) {
        ScheduledList list;
        list.Set("object::schedule_waitstart", wait);
        const ComPtr<IZItem> film = list.Add("red", "out=600");
        list.StartAt(list.Add("blue", "out=600"), "14:00:00");
        ComPtr<IZItem> advert;
        film.As<IZBreaks>()->BreaksAdd(0, nullptr, u"white", u"out=10", advert.Put());
        list.StartAt(advert, "13:00:00");
        // Asks for the first coming entry by name alone. It is asked again after each change of
        // state, since the answer depends on what is on air and not on the clock, which isn't
        // touched in this test.
        const auto next = [&] {
            BStr name;
            list.scheduler->SchedulerGetNext(true, 0, nullptr, name.Put(), nullptr);
            return name.Utf8();
        };
        ASSERT_EQ(list.Start(), S_OK);
        EXPECT_EQ(next(), "white") << wait;
        list.file->FilePlayStop(0);
        EXPECT_EQ(next(), "blue") << wait;
        ASSERT_EQ(list.Start(), S_OK);
        EXPECT_EQ(next(), "white") << wait;
        // An out point of a thousandth of a second lies behind the place where the film already
        // is, so the film ends at once. The list then waits for the next timed item, stopped or
        // paused as the rule says, and that state shows that the end has been dealt with.
        film->FileInOutSet(0, 0.001);
        list.WaitForState(std::string(wait) == "stop" ? eZS_Stopped : eZS_Paused);
        EXPECT_EQ(next(), "blue") << wait;
    }
}

// A list of several days.
TEST_F(Schedule, NamesTheOneOfSeveralItemsWithOneTimeThatStarts) {
    Set("rate_control", "1");
    for (const char* color : {"red", "blue", "green"}) Add(color, "out=60");
    for (const int index : {0, 2}) {
        ComPtr<IZItem> item;
        playlist->PlaylistGetByIndex(index, nullptr, nullptr, item.Put());
        StartAt(item, "13:00:00");
    }
    EXPECT_EQ(Coming(), "[13:00:00 red][13:00:00 green]");
    ASSERT_EQ(playlist->PlaylistPosSet(1, 0, 0), S_OK);
    ASSERT_EQ(Start(), S_OK);
    EXPECT_EQ(Coming(), "[13:00:00 green][13:00:00 red]");
    // The loop ends as soon as the list leaves index 1, whichever way it goes. The check behind it
    // then tells whether it went forward to green at 2 or round to red at 0.
    SetClock("13:00:00");
    while (Index() == 1) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_EQ(Index(), 2);
}

// Its length stays that of the film.
TEST_F(Schedule, AnAutomaticStartCountsTheTimeThatAFilmTakesAtItsOwnRate) {
    const auto convert = [](const ComPtr<IZItem>& item, const char16_t* value) {
        item.As<IZProps>()->PropsSet(u"object::internal.convert_frame", value);
    };
    for (const bool isNested : {false, true}) {
        SCOPED_TRACE(isNested ? "in a nested list" : "in the list");
        ScheduledList list;
        ComPtr<IZItem> film, item;
        // In the nested case item is the entry of the outer list and film the clip inside it. The
        // start time goes on the first and the rate on the second, so the change has to travel
        // outwards before the follower's time can be right. In the flat case both names mean the
        // same item.
        if (isNested) {
            item = list.Add("", "playlist");
            item.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(MakeClip({.frames = 250})), nullptr, nullptr, film.Put());
        } else {
            item = film = list.Add(MakeClip({.frames = 250}));
        }
        const ComPtr<IZItem> next = list.Add("blue", "out=2");
        list.StartAt(item, "13:00:00");
        next->ItemStartTimeSet(nullptr, eZST_Auto);
        const auto startsAt = [&](const std::string& time) {
            Z_DATETIME start{}, stop{};
            // The outer list hears of it later.
            for (int left = 2000; left > 0 && FormatSystemTime(start) != time; --left) {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                next->ItemTimesGet(&start, nullptr, nullptr);
            }
            item->ItemTimesGet(nullptr, &stop, nullptr);
            return FormatSystemTime(start) + " " + FormatSystemTime(stop);
        };
        EXPECT_EQ(film.As<IZFile>()->FileRateSet(2), S_OK);
        EXPECT_EQ(startsAt("13:00:10"), "13:00:10 13:00:10");    // it plays at normal speed
        convert(film, u"true");
        EXPECT_EQ(startsAt("13:00:05"), "13:00:05 13:00:05");
        EXPECT_EQ(film.As<IZFile>()->FileRateSet(-0.5), S_OK);
        EXPECT_EQ(startsAt("13:00:20"), "13:00:20 13:00:20");
        // The length of the list is still 10 seconds for the film plus 2 for blue, although the
        // film now takes 20 seconds of the day. Length and time on air are kept apart.
        double length = 0;
        list.playlist->PlaylistGetCount(nullptr, &length);
        EXPECT_EQ(length, 12);
    }
}

// Red ends at 13:00:10, then the nested list plays green for 10 seconds and white for 20. White
// has a start of its own, which can cut green short or leave a gap behind it, and blue behind the
// nested list has to count that: 13:00:15 plus 20 gives 13:00:35.
TEST_F(Schedule, AnAutomaticStartBehindANestedListCountsTheStartTimesInside) {
    const ComPtr<IZItem> first = Add("red", "out=10"), nested = Add("", "playlist"), next = Add("blue", "out=5");
    ComPtr<IZItem> cut, timed;
    nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr("green"), u"out=10", nullptr, cut.Put());
    nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr("white"), u"out=20", nullptr, timed.Put());
    StartAt(first, "13:00:00");
    next->ItemStartTimeSet(nullptr, eZST_Auto);
    Task("13:00:37", "task");
    const struct {
        const char *time, *want;
    } cases[] = {{"13:00:15", "[13:00:00 red][13:00:35 blue][13:00:37 task]"},
                 {"2024/05/17 13:00:16", "[13:00:00 red][13:00:36 blue][13:00:37 task]"},
                 {"12:59:00", "[13:00:00 red][13:00:37 task][13:00:40 blue]"},     // has passed by then
                 {"13:00:30", "[13:00:00 red][13:00:37 task][13:00:50 blue]"}};    // the nested list waits for it
    // The task at 13:00:37 stays where it is while blue moves from one side of it to the other, so
    // the text checks the order of the answer as well as the times.
    for (const auto& c : cases) {
        StartAt(timed, c.time);
        for (int left = 2000; left > 0 && Coming() != c.want; --left)    // the outer list hears of it later
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_EQ(Coming(), c.want) << c.time;
    }
}

// The only start time before it is inside.
TEST_F(Schedule, AnAutomaticEntryBehindANestedListIsAwaitedFromTheStartTimeInside) {
    for (const bool isCommand : {false, true}) {
        SCOPED_TRACE(isCommand ? "a command" : "a film");
        ScheduledList list;
        list.Set("loop", "false");
        const ComPtr<IZPlaylist> outer = list.playlist;
        list.AddPictures(0, 5);
        // The helper functions add to whatever list.playlist points to. It is turned to the nested
        // list for two films and back to the outer one below, before the entry and the last film
        // are added.
        list.playlist = list.Add("", "playlist").As<IZPlaylist>();
        list.AddPictures(10, 15);
        list.StartAt(list.AddPictures(100, 200), "13:00:00");
        list.playlist = outer;
        ComPtr<IZItem> entry;
        if (isCommand) list.playlist->PlaylistCommandAdd(u"gain", u"-6", nullptr, nullptr, entry.Put());
        const ComPtr<IZItem> film = list.AddPictures(20, 25);
        (isCommand ? entry : film)->ItemStartTimeSet(nullptr, eZST_Auto);
        list.SetClock("12:59:59");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(100);
        // The clock is held at half a second past the start while the pictures run on. The film
        // thus ends before the time that its follower has, which forces a wait that would hardly
        // show if both kept the same pace.
        list.FreezeClock("13:00:00.500");
        list.WaitForState(eZS_Stopped);
        EXPECT_EQ(list.Pictures(), "0-4 10-14 100-199");
        EXPECT_THAT(list.record.Events(), Not(Contains("gain -6")));
        list.SetClock("13:00:04");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-4 10-14 100-199 20-24");
        // The command is due together with what comes next and has to run once. Without the
        // command case the count must be 0, which also catches a leftover from an earlier list.
        EXPECT_EQ(std::ranges::count(list.record.Events(), "gain -6"), isCommand ? 1 : 0);
    }
}

// Each case is loaded as a document, and the start and end of the three outer items are read back.
// An entry of the outer list takes its times from what stands inside the nested one, forwards from
// red or backwards from a time that comes later.
TEST_F(Schedule, ANestedListTellsTheStartTimesInside) {
    const std::string timed = "<file path='white' out='20' start_time='13:00:30'/>";
    const std::string green = "<file path='green' out='10'/>";
    const std::string skipped =
        "<file path='white' out='20' start_time='13:00:30'><zitem_props skip='true'/></file>" + green;
    const struct {
        const char* first;
        std::string nested;
        const char *last, *want;
    } cases[] = {{"", timed, "", "13:00:20 13:00:30 | 13:00:30 13:00:50 | 13:00:50 13:00:55"},
                 {"", green + timed, "", "13:00:10 13:00:20 | 13:00:20 13:00:50 | 13:00:50 13:00:55"},
                 {"", timed, "14:00:00", "13:00:20 13:00:30 | 13:00:30 13:00:50 | 14:00:00 14:00:05"},
                 {"", skipped, "14:00:00", "13:59:40 13:59:50 | 13:59:50 14:00:00 | 14:00:00 14:00:05"},
                 // The list waits for the nested one, or that one inside.
                 {"13:00:00", timed, "", "13:00:00 13:00:10 | 13:00:30 13:00:50 | 13:00:50 13:00:55"},
                 {"13:00:00", green + timed, "", "13:00:00 13:00:10 | 13:00:10 13:00:50 | 13:00:50 13:00:55"}};
    for (const auto& c : cases) {
        const std::string document = std::string("<list><file path='red' out='10' start_time='") + c.first +
                                     "'/><playlist>" + c.nested + "</playlist><file path='blue' out='5' start_time='" +
                                     c.last + "'/></list>";
        ASSERT_EQ(playlist.As<IZPersist>()->PersistLoad(nullptr, BStr(document), nullptr), S_OK);
        std::string told;
        for (int i = 0; i < 3; ++i) {
            ComPtr<IZItem> item;
            playlist->PlaylistGetByIndex(i, nullptr, nullptr, item.Put());
            Z_DATETIME start{}, stop{};
            item->ItemTimesGet(&start, &stop, nullptr);
            told += (i > 0 ? " | " : "") + FormatSystemTime(start) + " " + FormatSystemTime(stop);
        }
        EXPECT_EQ(told, c.want) << document;
    }
}

// Passing a null time leaves the stored one alone. Whatever type the item is given in between,
// going back to a specified start brings the old time again, with its date where it had one.
TEST_F(Schedule, AnItemKeepsItsTimeWhileThatIsSwitchedOff) {
    Add("red", "out=10");
    const ComPtr<IZItem> item = Add("green", "out=20");
    for (const char* time : {"13:00:00", "2024/05/17 14:00:00"}) {
        StartAt(item, time);
        for (const eZStartType type : {eZST_Off, eZST_Auto, eZST_Specified}) {
            item->ItemStartTimeSet(nullptr, type);
            EXPECT_EQ(item->ItemStartTimeSet(nullptr, eZST_Specified), S_OK);
            EXPECT_EQ(StartOf(item), time) << type;
        }
    }
}

// Tasks are looked up by index and by time, and removed by item and by index. Red is an item of
// the list with a start time: it appears in the search by time and among what is coming, but it
// isn't one of the tasks that the count gives.
TEST_F(Schedule, ListsAndRemovesTasks) {
    EXPECT_EQ(scheduler->SchedulerRemoveByIndex(0, 0), Z_E_EMPTY);
    const ComPtr<IZItem> past = Task("2024/05/17 09:00:00", "past");
    // Looks for the first entry at or behind a moment. The end of the schedule is told apart from
    // any other failure, so that an unexpected error code doesn't pass as "end".
    auto firstFrom = [&](const char* text) {
        const Z_DATETIME time = *ParseDateTimeText(text);
        BStr command;
        const HRESULT hr = scheduler->SchedulerGetByTime(&time, nullptr, command.Put(), nullptr);
        return hr == S_OK ? command.Utf8() : hr == PLAYLIST_E_END ? "end" : "failed";
    };
    EXPECT_EQ(firstFrom("2024/05/17 10:00:00"), "end");
    StartAt(Add("red"), "23:00:00");
    for (const char* hour : {"18", "13", "14", "15", "16", "17", "11"}) Task(hour + std::string(":00:00"), hour);
    auto at = [&](int32_t index) {
        BStr command;
        const HRESULT hr = scheduler->SchedulerGetByIndex(index, nullptr, command.Put(), nullptr);
        return hr == S_OK ? command.Utf8() : hr == E_UNEXPECTED ? "none" : hr == E_INVALIDARG ? "invalid" : "end";
    };
    // Indices from 0 count the tasks, and negative ones count what is still to come: -1 is the
    // next one at 13:00:00, and -7 the task at 11:00:00, which comes last because that hour has
    // passed for today. The dated task of the morning doesn't come again, so -8 finds nothing.
    for (auto& [index, want] : {std::pair{0, "past"},
                                {7, "11"},
                                {8, "none"},
                                {9, "none"},
                                {10, "invalid"},
                                {-1, "13"},
                                {-7, "11"},
                                {-8, "end"}})
        EXPECT_EQ(at(index), want) << index;
    // A millisecond behind the last task of the day the search finds red at 23:00:00. The task of
    // 11:00:00 is found on the next day, but a second later there is nothing more: each daily task
    // is counted with its next time and not with all later days.
    for (auto& [time, want] : {std::pair{"18:00:00.001", "red"},
                               {"2024/05/17 08:00:00", "past"},
                               {"2024/05/18 10:59:59", "11"},
                               {"2024/05/18 11:00:01", "end"}})
        EXPECT_EQ(firstFrom(time), want) << time;

    // The same call has to be made twice for this task: the first one answers S_FALSE, the second
    // S_OK, and after that the scheduler no longer knows the task, as the statistics show.
    EXPECT_EQ(scheduler->SchedulerRemove(past.Get()), S_FALSE);
    EXPECT_EQ(scheduler->SchedulerRemove(past.Get()), S_OK);
    EXPECT_EQ(scheduler->SchedulerStatGet(past.Get(), nullptr, nullptr), Z_E_NO_ENTRY);
    EXPECT_EQ(scheduler->SchedulerRemoveByIndex(7, INT32_MAX), S_FALSE);
    EXPECT_EQ(scheduler->SchedulerRemoveByIndex(-1, 0), S_OK);
    EXPECT_EQ(scheduler->SchedulerRemoveByIndex(3, -10), S_OK);
    EXPECT_EQ(Coming(), "[17:00:00 17][18:00:00 18][23:00:00 red]");
    int32_t count = 0;
    scheduler->SchedulerGetCount(&count);
    // The two are those of 17:00:00 and 18:00:00. Red is named by the line above as well, but it
    // belongs to the list.
    EXPECT_EQ(count, 2);
}

// A task is an item like those of the list, so its start can be moved or switched off through the
// same calls. In the end it gets a time one second ahead of a clock that already runs, which it
// has to notice without being added anew.
TEST_F(Schedule, ATaskFollowsTheTimeThatAClientGivesIt) {
    const ComPtr<IZItem> task = Task("18:00:00", "task");
    Task("17:00:00", "other");
    EXPECT_EQ(StartAt(task, "13:00:00"), S_OK);
    EXPECT_EQ(Coming(), "[13:00:00 task][17:00:00 other]");
    EXPECT_EQ(task->ItemStartTimeSet(nullptr, eZST_Off), S_OK);
    EXPECT_EQ(Coming(), "[17:00:00 other]");
    SetClock("13:00:00");
    EXPECT_EQ(StartAt(task, "13:00:01"), S_OK);
    record.WaitForEvent("task");
    EXPECT_EQ(RunsOf(task), 1);
}

// Tasks of one time run in the order in which they were added, and none before its time. The clock
// runs up to 13:00:00 from a tenth of a second before. The last task, 50 milliseconds later, is
// the marker that the others have had their chance.
TEST_F(Schedule, RunsTasksInTheirOrderAndNeverEarly) {
    std::atomic<int64_t> ranAt = 0;
    // The handler stores the local time at which the first task is heard. The value is atomic
    // because the handler needn't run on the thread that reads it below.
    listener->onEvent = [&](const std::string& event) {
        if (event == "first 1") ranAt = clock();
    };
    const ComPtr<IZItem> daily = Task("13:00:00", "first", "1"), removed = Task("13:00:00", "removed");
    const ComPtr<IZItem> dated = Task("2024/05/17 13:00:00", "second"), missed = Task("2024/05/17 12:30:00", "missed");
    Task("13:00:00.050", "last");
    // With the clock held a tenth of a second before the time, the removal surely comes before the
    // task is due, and yet late enough for the scheduler to have it close at hand. Then the clock
    // runs on from the same moment.
    FreezeClock("12:59:59.900");
    scheduler->SchedulerRemove(removed.Get());    // in its last second
    SetClock("12:59:59.900");
    record.WaitForEvent("last");
    EXPECT_EQ(record.Events(), (std::vector<std::string>{"first 1", "second", "last"}));
    EXPECT_GE(ranAt, Today("13:00:00"));
    EXPECT_EQ(RunsOf(daily), 1);
    EXPECT_EQ(RunsOf(dated), 1);
    // The clock has been moved across 12:30:00, so that moment was jumped over and not lived
    // through. The dated task of that time counts no run.
    EXPECT_EQ(RunsOf(missed), 0);

    // On the next day the task without a date runs again, while the dated one has had its single
    // moment. The wait asks for the second "last", since the one of the first day is still in the
    // record.
    SetClock("2024/05/18 12:59:59.950");
    record.WaitForEvent("last", 2);
    Z_DATETIME lastRun{};
    scheduler->SchedulerStatGet(daily.Get(), &lastRun, nullptr);
    EXPECT_EQ(lastRun.nDay, 18);
    EXPECT_EQ(RunsOf(daily), 2);
    EXPECT_EQ(RunsOf(dated), 1);
}

// Both tasks name the other list as their target. The first runs on the list that has the schedule
// all the same, and the second reaches the other one because of its target='0'. Each record holds
// just what its own list has heard.
TEST_F(Schedule, RunsATaskOnTheListUnlessItSaysOtherwise) {
    TestList other;
    Task("13:00:00", "here", {}, other.playlist.Get());
    Task("13:00:00", "there", "target=0", other.playlist.Get());
    SetClock("13:00:00");
    other.record.WaitForEvent("there target='0'");
    EXPECT_EQ(record.Events(), std::vector<std::string>{"here"});
}

// A list may be released from outside or from within an event that one of its own tasks has
// caused. In both cases everything that it had must go, its scheduler included, and the task that
// is a millisecond later must not run any more.
TEST_F(Schedule, EndsWithItsList) {
    for (bool fromTask : {false, true}) {
        const int before = ModuleLock::Count();
        auto list = std::make_unique<ScheduledList>();
        // The record and, further down, the listener are held apart from the list. The handler
        // destroys the list while it runs, so what it stands on and what is read afterwards
        // mustn't go with it.
        const Record heard = list->record;
        std::promise<void> gone;
        list->listener->onEvent = [&](const std::string& event) {
            if (event != "release") return;
            list.reset();
            gone.set_value();
        };
        if (fromTask) list->Task("13:00:00", "release");
        list->Task("13:00:00.001", "late", {}, list->playlist.Get());    // it doesn't keep its own list alive
        const ComPtr<Listener> keep = list->listener;
        if (fromTask) {
            // The clock is set directly and not through the list. As soon as it reaches the time,
            // the handler may release the list on another thread, and a call into that object
            // would then run on something that is gone. The promise tells when it has happened.
            TestClock::Set(Today("13:00:00"));
            gone.get_future().wait();
        } else {
            // Half a second before the time the scheduler is close to the task at 13:00:00.001.
            // The list is let go at just that point, with the wait for the task already near.
            list->FreezeClock("12:59:59.500");
            list.reset();
        }
        while (ModuleLock::Count() > before) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_THAT(heard.Events(), Not(Contains("late")));
    }
}

// A dated start and a daily one can mean the same moment. Then the place in the list decides: blue
// stands before green and is named first, and once green is moved in front of it the two change
// places. Red with its later time stays last.
TEST_F(Schedule, NamesItemsOfOneTimeInTheListsOrder) {
    const ComPtr<IZItem> first = Add("red", "out=10"), second = Add("blue", "out=10"), third = Add("green", "out=10");
    StartAt(third, "13:00:00");
    StartAt(second, "2024/05/17 13:00:00");
    StartAt(first, "13:30:00");
    EXPECT_EQ(Coming(), "[2024/05/17 13:00:00 blue][13:00:00 green][13:30:00 red]");
    playlist->PlaylistReorder(2, -1);
    EXPECT_EQ(Coming(), "[13:00:00 green][2024/05/17 13:00:00 blue][13:30:00 red]");
}

// The cut has to work from each state in which the list may be, closed included, and the item
// itself isn't open before. Its in point of 1.2 seconds is picture 30 of the clip, so the first
// picture behind the cut tells that it began at the right place.
TEST_F(Schedule, CutsToAnItemAtItsTime) {
    for (const std::string state : {"closed", "stopped", "paused", "running"}) {
        ScheduledList list;
        list.Set("rate_control", "1");
        list.Set("loop", "false");    // so that it stays on its last item
        list.Set("object::playlist.eol_rewind", "false");
        std::atomic<int64_t> shownAt = 0;
        list.listener->onFrame = [&](const Record::Entry& frame) {
            // Only the first picture 30 sets the time, since a repeated one would move it. The
            // value is read further down to show that the picture didn't come before 13:00:00.
            if (frame.number == 30 && !shownAt) shownAt = list.clock();
        };
        list.Add("red");
        list.Add("green");
        list.StartAt(list.Add(MakeClip({.frames = 50}), "in=1.2"), "13:00:00");    // closed until then
        if (state == "stopped") list.object->ObjectStart();
        if (state == "paused") list.file->FilePlayPause(0);
        if (state == "running") list.Start();
        // The clock runs from 0.4 seconds before the time, which leaves room to open the clip
        // ahead of it.
        list.SetClock("12:59:59.600");
        list.WaitForPicture(32);
        EXPECT_THAT(list.Pictures(), testing::StartsWith("30-")) << state;
        EXPECT_GE(shownAt, Today("13:00:00")) << state;
        EXPECT_EQ(list.Index(), 2);
        // The time that the handler writes to is declared behind the list and so is destroyed
        // before it. Closing the list here ends the playback while that variable is still there.
        list.Close();
    }
}

// The first film has nine pictures, 10 to 18, and the other two have five each. They are to follow
// whole and in the order of the list, however their equal times are written and whichever was set
// first. An automatic third one counts as part of that row.
TEST_F(Schedule, ItemsOfOneTimeFollowEachOtherInTheListsOrder) {
    const struct {
        std::array<const char*, 3> times;
        bool isSetBackwards;
        const char* pictures;
    } cases[] = {{{"13:00:00", "13:00:00", "13:00:00"}, false, "10-18 20-24 30-34"},
                 {{"13:00:00", "13:00:00", "13:00:00"}, true, "10-18 20-24 30-34"},
                 {{"13:00:00", "13:00:00", "auto"}, false, "10-18 20-24 30-34"},
                 {{"2024/05/17 13:00:00", "13:00:00", "2024/05/17 13:00:00"}, false, "10-18 20-24 30-34"},
                 {{"2024/05/16 13:00:00", "2024/05/17 13:00:00", "13:00:00"}, false, "20-24 30-34"},
                 {{"2024/05/18 13:00:00", "13:00:00", "2024/05/17 13:00:00"}, true, "20-24 30-34"},
                 {{"13:00:00", "37:00:00", "13:00:00"}, false, "10-18 20-24 30-34"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.times[0] << (c.isSetBackwards ? " set last" : ""));
        ScheduledList list;
        list.Set("rate_control", "1");
        list.Set("loop", "false");
        list.Add("red");
        const std::array items{list.AddPictures(10, 19), list.AddPictures(20, 25), list.AddPictures(30, 35)};
        for (size_t i = 0; i < items.size(); ++i) {
            // The times are set from the last item to the first when asked for: with three items,
            // i of 0, 1 and 2 gives the indices 2, 1 and 0. The order of the calls must leave no
            // trace in the order of the films.
            const size_t index = c.isSetBackwards ? items.size() - 1 - i : i;
            if (c.times[index] == std::string("auto"))
                items[index]->ItemStartTimeSet(nullptr, eZST_Auto);
            else
                list.StartAt(items[index], c.times[index]);
        }
        ASSERT_EQ(list.Start(), S_OK);
        list.SetClock("12:59:59.600");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), c.pictures);
    }
}

// The news of two days, with an advert and a programme behind each; perhaps each day is a list.
TEST_F(Schedule, OfTheItemsThatHaveATimeOfDayTheNextOnePlaysEachDay) {
    for (const bool isNested : {false, true}) {
        SCOPED_TRACE(isNested);
        ScheduledList list;
        list.Set("rate_control", "1");
        list.Add("red");
        const ComPtr<IZPlaylist> outer = list.playlist;
        std::map<int, ComPtr<IZObject>> items;
        for (const int news : {10, 20}) {
            if (isNested) {
                // First back to the outer list and then into a new nested one. Without the first
                // step the second day's list would be put inside that of the first day.
                list.playlist = outer;
                list.playlist = list.Add("", "playlist").As<IZPlaylist>();
            }
            const ComPtr<IZItem> item = list.AddPictures(news, news + 5);
            items[news] = item.As<IZObject>();
            list.StartAt(item, "13:00:00");
            list.AddPictures(news + 5, news + 10)->ItemStartTimeSet(nullptr, eZST_Auto);
            list.Add("red");
        }
        list.playlist = outer;
        ASSERT_EQ(list.Start(), S_OK);
        for (const std::string day : {"17", "18", "19"}) {
            const int news = day == "18" ? 20 : 10;
            const std::string before = "2024/05/" + day + " 12:59:59.900";
            list.record.Forget();
            list.FreezeClock(before);    // news that open later than they last would lose their turn to the advert
            // Waits with the clock at rest until the news of that day are open, meaning a state
            // above closed. They are only five pictures long, so opening them in the last tenth of
            // a second could take longer than they last.
            for (eZState state = eZS_Closed; state <= eZS_Closed; std::this_thread::yield())
                items[news]->ObjectStateGet(&state);
            list.SetClock(before);
            // Looks from the end of the record for the last numbered picture. The day is over when
            // that one ends in 9, as 19 and 29 do, and more than ten entries without a number have
            // come since. Waiting for the number alone could stop before a wrong film cuts in.
            list.record.WaitUntil([](const std::vector<Record::Entry>& entries) {    // it may stand for a while
                const auto last = std::find_if(entries.rbegin(), entries.rend(), [](auto& e) { return e.number >= 0; });
                return last != entries.rend() && last->number % 10 == 9 && last - entries.rbegin() > 10;
            });
            EXPECT_EQ(list.Pictures(), std::to_string(news) + "-" + std::to_string(news + 9)) << day;
        }
    }
}

// Each day is a list with its date, in which a film has the same time of day.
TEST_F(Schedule, AFilmPlaysOnTheDayOfTheNestedListThatHasIt) {
    ScheduledPass list;
    const ComPtr<IZPlaylist> outer = list.playlist;
    const std::pair<std::string, int> days[] = {{"2024/05/17", 10}, {"2024/05/18", 30}};
    for (const auto& [date, film] : days) {
        const ComPtr<IZItem> nested = list.Add("", "playlist");
        list.StartAt(nested, date + " 13:00:00");
        list.playlist = nested.As<IZPlaylist>();
        list.AddPictures(100, 200);
        list.StartAt(list.AddPictures(film, film + 5), "13:00:00.600");
        list.AddPictures(20, 25);
        list.playlist = outer;
    }
    for (const auto& [date, film] : days) {
        list.record.Forget();
        // The clock is held a tenth of a second behind the start of the day's list, so that its
        // long film is surely on air before the inner time comes. Then it runs from 0.1 seconds
        // before that time. The list is started once, and the second day has to cut in by itself.
        list.FreezeClock(date + " 13:00:00.100");
        if (film == 10) list.Start();
        list.WaitForPicture(102);
        list.SetClock(date + " 13:00:00.500");
        list.WaitForPicture(24);
        const std::string own = film == 10 ? "10-14" : "30-34";
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex("100-1[0-9]+ " + own + " 20-24")) << date;
    }
}

// Each day is one item, and still on air, or stopped in the evening, when the next one begins.
TEST_F(Schedule, DaysThatStandOneBehindTheOtherBeginAtTheirTime) {
    const struct {
        bool isNested, isStopped;
    } cases[] = {{false, false}, {false, true}, {true, false}, {true, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << (c.isNested ? "nested " : "") << (c.isStopped ? "stopped" : ""));
        ScheduledList list;
        list.Set("rate_control", "1");
        // The clock starts a second behind the time, so the first item counts as the one of today
        // and the next change is due a day later.
        list.SetClock("13:00:01");
        for (const char16_t* colour : {u"red", u"green", u"blue"}) {
            const auto day = c.isNested ? list.Add("", "playlist").As<IZPlaylist>() : list.playlist;
            ComPtr<IZItem> item;
            day->PlaylistAdd(nullptr, colour, u"duration=90000", nullptr, item.Put());
            list.StartAt(item, "13:00:00");
        }
        ASSERT_EQ(list.Start(), S_OK);
        int index = 0;
        for (const std::string day : {"18", "19", "20"}) {
            // Waits until the item on air has played a tenth of a second. Only then is the clock
            // moved, or the list stopped, so that each change starts from an item that has really
            // begun.
            for (double time = 0; time < 0.1; std::this_thread::sleep_for(std::chrono::milliseconds(1)))
                list.playlist->PlaylistPosGet(nullptr, nullptr, &time, nullptr);
            if (c.isStopped) list.file->FilePlayStop(0);
            list.SetClock("2024/05/" + day + " 12:59:59.900");
            while (list.Index() == index) std::this_thread::sleep_for(std::chrono::milliseconds(1));
            index = (index + 1) % 3;
            EXPECT_EQ(list.Index(), index) << day;
        }
    }
}

// The list is started on the first of three films with one time, long before that time, and then
// waits for the second. When the moment comes the second and third are to play. The first has the
// same time but has had its turn and must not be fetched back.
TEST_F(Schedule, TheItemThatItWaitsForPlaysAtItsTimeThoughTheOneBeforeHasTheSame) {
    for (const bool isNested : {false, true}) {
        SCOPED_TRACE(isNested);
        ScheduledPass list;
        const ComPtr<IZPlaylist> outer = list.playlist;
        for (const int first : {10, 20, 30}) {
            if (isNested) list.playlist = outer, list.playlist = list.Add("", "playlist").As<IZPlaylist>();
            list.StartAt(list.AddPictures(first, first + 5), "13:00:00");
        }
        list.playlist = outer;
        ASSERT_EQ(list.Start(), S_OK);
        // The end of the first film is what has to come before the clock moves. With the clock set
        // sooner, the list would still be in that film, and the start would be a cut and not the
        // end of a wait.
        list.record.WaitForEvent("EOF");
        list.SetClock("12:59:59.500");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "10-14 20-24 30-34");
    }
}

// One of the two films stands directly in the list and the other in a nested one, so two
// schedulers are concerned with the same moment. The pictures 10 to 14 and 20 to 24 have to follow
// in the order of the list, and a missing first film must leave the second its turn.
TEST_F(Schedule, ItemsOfOneTimeFollowEachOtherThoughOneIsInANestedList) {
    for (const bool isNestedFirst : {false, true})
        for (const bool isFirstMissing : {false, true}) {
            SCOPED_TRACE(testing::Message() << isNestedFirst << isFirstMissing);
            ScheduledList list;
            list.Set("rate_control", "1");
            list.Set("loop", "false");
            list.Add("red");
            for (const bool isNested : {isNestedFirst, !isNestedFirst}) {
                const bool isFirst = isNested == isNestedFirst;
                const std::string film = isFirst && isFirstMissing ? "/nothere.mkv" : MakeClip({.frames = 50});
                const char16_t* range = isFirst ? u"in=0.4 out=0.6" : u"in=0.8 out=1";
                // The name means the list that takes the film: the outer one, or a nested one that
                // is made here. Checking files when they are added is switched off there, as
                // otherwise the missing film couldn't get in.
                ComPtr<IZPlaylist> outer = list.playlist;
                if (isNested) outer = list.Add("", "playlist").As<IZPlaylist>();
                outer.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false");
                ComPtr<IZItem> item;
                ASSERT_EQ(outer->PlaylistAdd(nullptr, BStr(film), range, nullptr, item.Put()), S_OK);
                list.StartAt(item, "13:00:00");
            }
            ASSERT_EQ(list.Start(), S_OK);
            list.SetClock("12:59:59.600");
            list.record.WaitForEvent("EOL");
            EXPECT_EQ(list.Pictures(), isFirstMissing ? "20-24" : "10-14 20-24");
        }
}

// Three commands start automatically behind a film that began at 11:59:30. Each edit of its length
// moves them: 90 seconds would put them at 12:01:00, which has passed, while 600 seconds make it
// 12:09:30, one second ahead of the clock. The last edit has to count.
TEST_F(Schedule, RunsAnAutomaticStartAtTheTimeOfTheLastEdit) {
    SetClock("12:09:29");
    const ComPtr<IZItem> film = Add("red", "out=60");
    StartAt(film, "2024/05/17 11:59:30");
    for (const char* name : {"one", "two", "three"}) {
        ComPtr<IZItem> command;
        playlist->PlaylistCommandAdd(BStr(name), nullptr, nullptr, nullptr, command.Put());
        command->ItemStartTimeSet(nullptr, eZST_Auto);
    }
    film->FileInOutSet(0, 90);
    film->FileInOutSet(0, 600);
    // What the commands may have done for the earlier lengths, whose times lay in the past, is
    // dropped here. Only the run that follows the last edit is checked.
    record.Forget();
    record.WaitForEvent("three");
    EXPECT_GE(clock(), Today("12:09:30"));
    EXPECT_EQ(record.Events(), (std::vector<std::string>{"one", "two", "three"}));
}

// The timed item is the second entry of a nested list whose first one is a whole clip. The cut
// must take both lists along, the outer one to index 2 and the nested one to its second film,
// which begins with picture 30.
TEST_F(Schedule, CutsToAnItemOfANestedList) {
    Set("rate_control", "1");
    Set("loop", "false");    // so that it stays on its last item
    Set("object::playlist.eol_rewind", "false");
    Add("red");
    Add("green");
    const ComPtr<IZPlaylist> nested = Add(MakeClip({.frames = 50}), "playlist").As<IZPlaylist>();
    ComPtr<IZItem> item;
    nested->PlaylistAdd(nullptr, BStr(MakeClip({.frames = 50})), u"in=1.2", nullptr, item.Put());
    ASSERT_EQ(Start(), S_OK);
    StartAt(item, "13:00:00");
    SetClock("12:59:59.800");
    WaitForPicture(32);
    EXPECT_THAT(Pictures(), testing::StartsWith("30-"));
    EXPECT_EQ(Index(), 2);
}

// Here the time comes while the list is in the middle of a step. The scheduler has already counted
// the start, but the cut has to wait for the step to end. By then the item is skipped or has
// another time, so the cut must be looked at again and dropped.
TEST_F(Schedule, WhatIsMovedOrSkippedAsItsTimeComesCutsNothing) {
    for (const bool isSkipped : {false, true}) {
        SCOPED_TRACE(isSkipped);
        ScheduledList list;
        list.Set("rate_control", "1");
        list.AddPictures(0, 50);
        const ComPtr<IZItem> item = list.AddPictures(100, 150);
        list.StartAt(item, "13:00:00");
        list.listener->onEvent = [&, isDone = false](const std::string& event) mutable {
            if (event != "switch to" || std::exchange(isDone, true)) return;    // in a step: the scheduler waits
            list.SetClock("13:00:00");
            // Spins until the scheduler counts a run of the item. That is the proof that the start
            // has been set off and now hangs on this very step, which goes on only when the
            // handler returns.
            for (int32_t runs = 0; runs == 0; list.scheduler->SchedulerStatGet(item.Get(), nullptr, &runs))
                std::this_thread::yield();
            if (isSkipped)
                item.As<IZProps>()->PropsSet(u"skip", u"true");
            else
                list.StartAt(item, "14:00:00");
        };
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(49);
        EXPECT_THAT(list.Pictures(), testing::StartsWith("0-49"));    // it may begin again by now
    }
}

// The film inside the nested list is due, and as it begins its handler has the list around it
// skipped. The outer list must then leave the air to its first film, whose 50 pictures have to
// come without a break.
TEST_F(Schedule, AListThatIsSkippedAsAFilmInItBeginsCutsNothing) {
    Set("rate_control", "1");
    AddPictures(0, 50);
    const ComPtr<IZItem> outer = Add("", "playlist");
    AddPictures(200, 250);
    ComPtr<IUnknown> nested;
    ComPtr<IZItem> item;
    ASSERT_EQ(outer->ItemInnerGet(nested.Put()), S_OK);
    nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(MakeClip({.frames = 250})), u"in=4", nullptr, item.Put());
    StartAt(item, "13:00:00");
    std::promise<void> begun;
    const auto handler = ComPtr<Listener>::Attach(new Listener(Record()));
    handler->onEvent = [&, isDone = false](const std::string& event) mutable {
        if (event != "start" || std::exchange(isDone, true)) return;
        outer.As<IZProps>()->PropsSet(u"skip", u"true");
        begun.set_value();
    };
    // The handler has to be called within the event and not later, since the skip must be in force
    // before the nested list goes on with its start.
    nested.As<IZProps>()->PropsSet(u"object::on_event.sync", u"true");
    nested.As<IZObject>()->ObjectCallbackSet(handler.Get(), 0);
    ASSERT_EQ(Start(), S_OK);
    WaitForPicture(5);
    SetClock("12:59:59.900");
    begun.get_future().wait();
    WaitForPicture(49);
    EXPECT_THAT(Pictures(), testing::StartsWith("0-49"));
    // The handler refers to variables of this function. It is taken off the nested list before
    // they go out of scope, since the list lives on in the fixture.
    nested.As<IZObject>()->ObjectCallbackSet(nullptr, 0);
}

// The outer nested list is skipped, so neither a film in it nor one in a list inside it may move
// the main list from index 0 when its time comes.
TEST_F(Schedule, NoStartTimeCountsInsideAListThatIsPassedOver) {
    Set("rate_control", "1");
    Add("red");
    const ComPtr<IZItem> outer = Add("green", "playlist");
    ComPtr<IZItem> inner;
    ASSERT_EQ(outer.As<IZPlaylist>()->PlaylistAdd(nullptr, u"blue", u"playlist", nullptr, inner.Put()), S_OK);
    ASSERT_EQ(outer.As<IZProps>()->PropsSet(u"skip", u"true"), S_OK);
    ASSERT_EQ(Start(), S_OK);
    for (const ComPtr<IZItem>& holder : {outer, inner}) {
        SetClock("12:00:00");
        ComPtr<IUnknown> nested;
        ComPtr<IZItem> item, behind;
        ASSERT_EQ(holder->ItemInnerGet(nested.Put()), S_OK);
        nested.As<IZPlaylist>()->PlaylistAdd(nullptr, u"white", nullptr, nullptr, item.Put());
        StartAt(item, "13:00:00");
        // A command with the same time is put into the same scheduler behind the film's start.
        // Once that has run, the film's time has been dealt with too, so the index can be checked
        // without guessing how long to wait.
        const Z_DATETIME time = *ParseDateTimeText("13:00:00");
        const ComPtr<IZScheduler> timer = nested.As<IZScheduler>();
        timer->SchedulerCommandAdd(&time, u"behind", nullptr, nullptr, behind.Put());
        SetClock("12:59:59.900");
        for (int32_t runs = 0; runs == 0; timer->SchedulerStatGet(behind.Get(), nullptr, &runs))
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_EQ(Index(), 0);
    }
}

// Goes through the rules for what a list does in front of an item whose time hasn't come: stop,
// pause on the last picture, pause on the first picture of the item, skip it, or play it. The rule
// may come from the list, the item or a nested list, and nothing about case or an unknown word may
// upset it.
TEST_F(Schedule, WaitsForAnItemAsItsRuleSays) {
    // The order matters: what stands before Nested lies in the outer list, and the depth of
    // nesting below is worked out with that comparison.
    enum Place { Alone, BehindCommand, Nested, NestedTwice, NestedBehindCommand, NestedWithRule };
    const struct {
        std::string listRule, itemRule;
        bool hasBackground;
        Place place;
        eZState waits;    // running: it doesn't
        std::string before;
    } cases[] = {
        {"stop", "", true, Alone, eZS_Stopped, "0-4"},
        {"stop", "", false, Alone, eZS_Paused, "0-4"},
        {"stop", "pause-out", true, Alone, eZS_Paused, "0-4"},
        {"PAUSE-IN", "", true, Alone, eZS_Paused, "0-4 10"},
        {"stop", "SKIP", true, Alone, eZS_Running, "0-4 30-34"},
        {"play", "", true, Alone, eZS_Running, "0-4 10-14 30-34"},
        {"stop", "other", true, Alone, eZS_Running, "0-4 10-14 30-34"},
        {"stop", "", true, BehindCommand, eZS_Stopped, "0-4"},
        {"pause-out", "", true, BehindCommand, eZS_Paused, "0-4"},
        {"PAUSE-IN", "", true, BehindCommand, eZS_Paused, "0-4 10"},
        {"skip", "", true, BehindCommand, eZS_Running, "0-4 30-34"},
        {"play", "", true, Nested, eZS_Stopped, "0-4"},    // by the nested list's own rule
        {"play", "", false, NestedTwice, eZS_Paused, "0-4"},
        {"play", "pause-out", true, NestedBehindCommand, eZS_Paused, "0-4"},
        {"play", "pause-in", true, NestedTwice, eZS_Paused, "0-4 10"},
        {"play", "skip", true, Nested, eZS_Running, "0-4 30-34"},
        {"play", "pause-out", true, NestedWithRule, eZS_Paused, "0-4"},
        {"play", "skip", true, NestedWithRule, eZS_Running, "0-4 30-34"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.listRule << "/" << c.itemRule << ", place " << c.place);
        ScheduledPass list;
        list.Set("object::schedule_waitstart", c.listRule);
        list.Set("object::background", c.hasBackground ? "blue" : "");
        list.AddPictures(0, 5);
        const ComPtr<IZPlaylist> outer = list.playlist;
        ComPtr<IZItem> nested;
        // Goes down one level for each round: none for the first two places, two for NestedTwice
        // and one for the others. In the end list.playlist and nested both mean the innermost
        // list, into which the film is put.
        for (int depth = c.place < Nested ? 0 : c.place == NestedTwice ? 2 : 1; depth > 0; --depth) {
            list.playlist->PlaylistAdd(nullptr, u"", u"playlist", nullptr, nested.Put());
            list.playlist = nested.As<IZPlaylist>();
        }
        const bool isBehindCommand = c.place == BehindCommand || c.place == NestedBehindCommand;
        // The command is aimed at the outer list, so that it is heard in that list's record even
        // when it stands in a nested one.
        if (isBehindCommand) list.playlist->PlaylistCommandAdd(u"nothing", nullptr, outer.Get());
        const ComPtr<IZItem> item = list.AddPictures(10, 15);
        list.playlist = outer;
        // For NestedWithRule the rule is set on the entry that holds the nested list, while the
        // time stays on the film inside it. The rule has to reach inwards for the wait to follow
        // it.
        const ComPtr<IZItem> ruled = c.place == NestedWithRule ? nested : item;
        ruled.As<IZProps>()->PropsSet(u"schedule_waitstart", BStr(c.itemRule));
        list.StartAt(item, "13:00:00");
        list.AddPictures(30, 35);
        ASSERT_EQ(list.Start(), S_OK);
        if (c.waits == eZS_Running) {
            list.record.WaitForEvent("EOL");
            EXPECT_EQ(list.Pictures(), c.before);
            continue;
        }
        list.WaitForState(c.waits);
        // Four more pictures must arrive while the text of shown numbers stays as it was. The
        // output hasn't dried up, then, and the list shows the background or repeats a picture.
        list.record.WaitForFrames(list.record.Frames().size() + 4);    // the output goes on
        EXPECT_EQ(list.Pictures(), c.before);
        EXPECT_EQ(list.State(), c.waits);
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-4 10-14 30-34");
        // Three ends for three films: an awaited one that was counted once when it paused on its
        // first picture and again when it played would make a fourth. The command in front of it
        // has run once by the same measure.
        EXPECT_EQ(std::ranges::count(list.record.Events(), "EOF"), 3);
        EXPECT_EQ(std::ranges::count(list.record.Events(), "nothing"), isBehindCommand);
    }
}

// Under the skip rule the list won't go to the second film, so the third must be opened ahead and
// named as the next one, while the first still plays. Preparing the second one would leave a gap
// at the change.
TEST_F(Schedule, OpensAndNamesTheItemThatItWillSkipTo) {
    Set("rate_control", "1");
    Set("object::schedule_waitstart", "skip");
    AddPictures(0, 50);
    StartAt(AddPictures(10, 15), "13:00:00");
    const ComPtr<IZItem> third = AddPictures(30, 35);
    ASSERT_EQ(Start(), S_OK);
    eZState state = eZS_Closed;
    // The loop also ends when the list leaves the first item. The check of the index behind it
    // then fails if the third film was opened only in its turn.
    while (state <= eZS_Closed && Index() == 0) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        third->FileStateGet(&state, nullptr);
    }
    EXPECT_EQ(Index(), 0);    // it opens before its turn
    int32_t next = -1;
    playlist->PlaylistPosGet(nullptr, &next, nullptr, nullptr);
    EXPECT_EQ(next, 2);
    for (const int32_t index : {-2, -4}) {
        ComPtr<IZItem> named;
        playlist->PlaylistGetByIndex(index, nullptr, nullptr, named.Put());
        EXPECT_EQ(named.Get(), third.Get()) << index;
    }
}

// Two breaks compete to be the next thing that plays: one by the clock and one at a place in the
// film. Which is named depends on which comes first, seen from picture 3 with the clock standing
// at 12:00:00.
TEST_F(Schedule, NamesABreakWithAStartTimeThatComesNext) {
    struct {
        const char* time;
        double placed;    // another break: seconds
        bool isNamed;
    } cases[] = {{"12:00:01", 1.6, true}, {"12:00:01", 0.4, false}, {"12:00:04", 1.6, false}, {"11:00:00", 1.6, false}};
    for (auto& c : cases) {
        SCOPED_TRACE(std::string(c.time) + " or " + std::to_string(c.placed));
        ScheduledList list;
        list.FreezeClock("12:00:00");
        const ComPtr<IZBreaks> breaks = list.AddPictures(0, 50).As<IZBreaks>();
        ComPtr<IZItem> timed, placed, next;
        ASSERT_EQ(breaks->BreaksAdd(0, nullptr, u"red", u"duration=0.2", timed.Put()), S_OK);
        ASSERT_EQ(breaks->BreaksAdd(c.placed, nullptr, u"blue", u"duration=0.2", placed.Put()), S_OK);
        list.StartAt(timed, c.time);
        // The question is asked at picture 3, so that the distance to the placed break is known:
        // 0.12 seconds have been played by then.
        AtPicture(list, 3, [&] { list.playlist->PlaylistGetByIndex(-2, nullptr, nullptr, next.Put()); });
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(4);
        EXPECT_EQ(next, c.isNamed ? timed : placed);
    }
}

// Three adverts share both place and time. The next one to play has to be the one that was added
// first.
TEST_F(Schedule, NamesTheFirstOfTheBreaksThatHaveOneTime) {
    const ComPtr<IZItem> film = Add("red", "out=100");
    ComPtr<IZItem> adverts[3], next;
    for (ComPtr<IZItem>& advert : adverts) {
        ASSERT_EQ(film.As<IZBreaks>()->BreaksAdd(0, nullptr, u"blue", u"duration=0.2", advert.Put()), S_OK);
        StartAt(advert, "12:01:00");
    }
    ASSERT_EQ(Start(), S_OK);
    playlist->PlaylistGetByIndex(-2, nullptr, nullptr, next.Put());
    EXPECT_EQ(next, adverts[0]);
}

// While the list pauses on the first picture of the awaited film, a client steps on to 11 and 12.
// At its time the film has to begin at 10 again and not behind the picture that was looked at.
TEST_F(Schedule, AnItemThatIsSteppedThroughBeforeItsTimeBeginsAnewThen) {
    Set("loop", "false");
    Set("object::schedule_waitstart", "pause-in");
    AddPictures(0, 5);
    StartAt(AddPictures(10, 15), "13:00:00");
    ASSERT_EQ(Start(), S_OK);
    for (const int next : {10, 11, 12}) {
        // No call is needed for picture 10, on which the list stops by its own rule. Each further
        // pause moves on by one picture.
        if (next > 10) file->FilePlayPause(0);
        WaitForPicture(next);
    }
    SetClock("13:00:00");
    record.WaitForEvent("EOL");
    EXPECT_TRUE(Pictures().ends_with("-12 10-14")) << Pictures();
}

// Three reasons for which an item isn't played: it is skipped, or it lies behind the out point of
// its list or of a nested one. Its time then neither appears in the schedule nor cuts what is on
// air.
TEST_F(Schedule, WhatIsNotToPlayCutsNothingAtItsTime) {
    for (const std::string why : {"skipped", "behind the out point", "behind that of a nested list"}) {
        SCOPED_TRACE(why);
        ScheduledList list;
        list.Set("loop", "false");
        list.AddPictures(0, 20);
        ComPtr<IZItem> item;
        const bool isNested = why == "behind that of a nested list";
        if (isNested) {
            const ComPtr<IZItem> nested = list.Add(MakeClip({.frames = 50}), "playlist");
            nested.As<IZPlaylist>()->PlaylistAdd(nullptr, u"red", nullptr, nullptr, item.Put());
            ASSERT_EQ(nested.As<IZFile>()->FileInOutSet(0, 0.2), S_OK);
        } else {
            item = list.AddPictures(30, 35);
        }
        if (why == "skipped") item.As<IZProps>()->PropsSet(u"skip", u"true");
        // The out point of 0.8 seconds is where the first film of 20 pictures ends, so the second
        // lies just outside. In the nested case 0.2 seconds leave five pictures, which is why 0-4
        // follows there.
        if (why == "behind the out point") list.file->FileInOutSet(0, 0.8);
        list.StartAt(item, "13:00:00");
        EXPECT_EQ(list.scheduler->SchedulerGetNext(true, 0, nullptr, nullptr, nullptr), PLAYLIST_E_END);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(5);
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), isNested ? "0-19 0-4" : "0-19");
    }
}

// A nested list with a start time can turn out to have nothing to show: no entry, a skipped film,
// a command, or another empty list. Going there would cut the film on air for nothing, so the
// first 20 pictures have to come whole.
TEST_F(Schedule, ANestedListWithoutAFilmCutsNothingAtItsTime) {
    for (const std::string entries : {"", "<file path='red'><zitem_props skip='true'/></file>",
                                      "<command>nothing</command>", "<playlist></playlist>"}) {
        SCOPED_TRACE(entries);
        ScheduledPass list;
        list.AddPictures(0, 20);
        const ComPtr<IZItem> nested = list.Add("", "playlist");
        ASSERT_EQ(nested.As<IZPersist>()->PersistLoad(nullptr, BStr("<list>" + entries + "</list>"), nullptr), S_OK);
        list.StartAt(nested, "13:00:00");
        list.AddPictures(30, 35);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(5);
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-19 30-34");
    }
}

// A moment that has gone by is no reason to wait, whether it lies on the day before or five
// minutes back. The daily time of 11:55:00 in particular mustn't be read as that of tomorrow,
// which would hold the list for nearly a day.
TEST_F(Schedule, PlaysAnItemWhoseTimeHasPassed) {
    for (const std::string time : {"2024/05/16 13:00:00", "11:55:00"}) {
        ScheduledList list;
        list.Set("loop", "false");
        list.Set("object::schedule_waitstart", "stop");
        list.AddPictures(0, 5);
        list.StartAt(list.AddPictures(10, 15), time);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-4 10-14") << time;
    }
}

// The clock is set two hours beyond the time that the list waits for. However late that is, the
// item has to start, as the wait would otherwise go on to the next day.
TEST_F(Schedule, StartsAnItemWhenTheClockIsSetPastItsTime) {
    Set("loop", "false");
    Set("object::schedule_waitstart", "pause-out");
    AddPictures(0, 5);
    StartAt(AddPictures(10, 15), "13:00:00");
    ASSERT_EQ(Start(), S_OK);
    WaitForState(eZS_Paused);
    SetClock("15:00:00");
    record.WaitForEvent("EOL");
    EXPECT_EQ(Pictures(), "0-4 10-14");
}

// It counts from a programme that has been cut short: one that the clock has started, or one from before the list.
TEST_F(Schedule, StartsAnAutomaticItemWhenTheClockIsSetPastItsTime) {
    for (const bool hasRun : {false, true}) {
        SCOPED_TRACE(hasRun);
        ScheduledPass list;
        list.Set("object::schedule_waitstart", "stop");
        const ComPtr<IZItem> programme = list.Add("red", "out=1200");
        list.AddPictures(0, 5);
        list.AddPictures(10, 15)->ItemStartTimeSet(nullptr, eZST_Auto);
        list.StartAt(programme, hasRun ? "12:00:01" : "2024/05/17 11:50:00");
        if (hasRun) {
            list.SetClock("12:00:01");
            list.WaitForState(eZS_Running);
        }
        // Sending the list to the next film cuts the programme short. Its planned end still counts
        // for the automatic start, so the list gets to the awaited film well before that is due.
        ASSERT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(eZS_Stopped);
        list.SetClock("12:30:00");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-4 10-14");
    }
}

// Films 0-4, 10-14 and 20-24, of which the second is awaited.
struct ListThatWaits : ScheduledList {
    // The films stand in the order in which they play, and the start time goes on the middle one.
    // The list isn't started here, so a test can add entries or a handler first.
    explicit ListThatWaits(const std::string& rule) {
        Set("loop", "false");
        Set("object::schedule_waitstart", rule);
        AddPictures(0, 5);
        awaited = AddPictures(10, 15);
        StartAt(awaited, "13:00:00");
        next = AddPictures(20, 25);
    }
    // Does one of the things that can end a wait, picked by its name. Other names do nothing, so a
    // caller can have a way of its own, such as loading another document. 11:59:00 counts as a
    // time that has passed.
    void End(const std::string& how) {
        if (how == "removed") playlist->PlaylistRemove(awaited.Get());
        if (how == "skipped") awaited.As<IZProps>()->PropsSet(u"skip", u"true");
        if (how == "without a time") awaited->ItemStartTimeSet(nullptr, eZST_Off);
        if (how == "automatic") awaited->ItemStartTimeSet(nullptr, eZST_Auto);
        if (how == "too late") StartAt(awaited, "11:59:00");
    }
    ComPtr<IZItem> awaited, next;
};

// The film pauses on picture 10 when a client gives it new marks. 0.24 seconds is picture 6 and
// 0.6 seconds ends it behind 14, so at its time it begins at 6 and not at the picture that was
// shown.
TEST_F(Schedule, AnItemThatWaitsWithItsFirstPictureBeginsAtItsNewMark) {
    ListThatWaits list("pause-in");
    ASSERT_EQ(list.Start(), S_OK);
    list.WaitForPicture(10);
    list.WaitForState(eZS_Paused);
    EXPECT_EQ(list.awaited->FileInOutSet(0.24, 0.6), S_OK);
    list.SetClock("13:00:00");
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.Pictures(), "0-4 10 6-14 20-24");
}

// When the awaited item is removed, skipped or loses its time, nothing is left to wait for and the
// list has to go on by itself. It plays that item if it is still to be played, and otherwise the
// one behind it.
TEST_F(Schedule, GoesOnWhenTheTimeThatItWaitsForIsTakenAway) {
    for (const std::string rule : {"pause-in", "pause-out", "stop"})
        for (const std::string how : {"removed", "skipped", "without a time"})
            for (const eZStartType follows : {eZST_Off, eZST_Auto}) {
                SCOPED_TRACE(rule + ", " + how + (follows == eZST_Auto ? ", the next one is automatic" : ""));
                ListThatWaits list(rule);
                // An automatic follower counts from the awaited film. Once that has no time, the
                // follower has none either and mustn't hold the list for another wait.
                list.next->ItemStartTimeSet(nullptr, follows);
                ASSERT_EQ(list.Start(), S_OK);
                list.WaitForState(rule == "stop" ? eZS_Stopped : eZS_Paused);
                list.End(how);
                list.record.WaitForEvent("EOL");
                const bool plays = how == "without a time";
                EXPECT_TRUE(list.Pictures().ends_with(plays ? "10-14 20-24" : "20-24")) << list.Pictures();
                EXPECT_EQ(std::ranges::count(list.record.Events(), "EOF"), plays ? 3 : 2);    // no picture comes again
            }
}

// Here the awaited film is the last one that plays, so taking it away leaves the list at its end.
// It has to say so and stay there, and not begin again from the top.
TEST_F(Schedule, EndsWhenTheLastItemForWhichItWaitsIsTakenAway) {
    for (const std::string rule : {"pause-in", "pause-out", "stop", "skip"})
        for (const std::string how : {"removed", "skipped", "replaced by a document"})
            for (const bool hasCommand : {false, true}) {
                if (hasCommand && rule == "skip") continue;    // the list goes on to that
                SCOPED_TRACE(rule + ", " + how + (hasCommand ? ", a command follows" : ""));
                ListThatWaits list(rule);
                list.playlist->PlaylistRemove(list.next.Get());
                if (hasCommand) list.playlist->PlaylistCommandAdd(u"pause", u"0.1", nullptr, nullptr, nullptr);
                ASSERT_EQ(list.Start(), S_OK);
                // Under the skip rule there is nothing behind the awaited film to go to, so the
                // list stops and waits as it does under the stop rule.
                list.WaitForState(rule.starts_with("pause") ? eZS_Paused : eZS_Stopped);
                list.End(how);
                if (how.starts_with("replaced"))
                    list.playlist.As<IZPersist>()->PersistLoad(nullptr, u"<list><file path='red'/></list>", nullptr);
                list.record.WaitForEvent("EOL");
                std::this_thread::sleep_for(std::chrono::milliseconds(300));    // nothing tells that it stays stopped
                EXPECT_EQ(std::ranges::count(list.record.Events(), "start"), 1);
                // A removal may bring one more end than the other two ways, which is tolerated. A
                // second start is not, and that is counted above.
                EXPECT_LE(std::ranges::count(list.record.Events(), "EOL"), how == "removed" ? 2 : 1);
            }
}

// A client pauses a list that is already waiting. From then on the client holds it, so the end of
// the wait must not set it going; an explicit start has to do so later.
TEST_F(Schedule, StaysPausedWhenTheTimeThatItWaitsForIsTakenAway) {
    for (const std::string rule : {"pause-in", "pause-out", "stop"}) {
        SCOPED_TRACE(rule);
        ListThatWaits list(rule);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(rule == "stop" ? eZS_Stopped : eZS_Paused);
        EXPECT_EQ(list.file->FilePlayPause(0), S_OK);
        list.End("removed");
        std::this_thread::sleep_for(std::chrono::milliseconds(300));    // nothing tells that it stays
        EXPECT_FALSE(list.Pictures().ends_with("24")) << list.Pictures();
        EXPECT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_TRUE(list.Pictures().ends_with("20-24")) << list.Pictures();
    }
}

// A stop by a client arrives just as the list finishes a step and is about to wait. The stop has
// to win: when the awaited film is then removed, the list mustn't take that as leave to go on.
TEST_F(Schedule, StaysStoppedByAClientWhoCallsWhileItBeginsToWait) {
    for (const std::string rule : {"pause-in", "pause-out", "stop"}) {
        SCOPED_TRACE(rule);
        ListThatWaits list(rule);
        int32_t index = 1;
        list.playlist->PlaylistCommandAdd(u"mute", u"false", nullptr, &index, nullptr);
        std::thread client;
        // The event comes from within a step of the list, in which the client's call can't be
        // carried out. The call is made on a thread of its own, because the handler would
        // otherwise wait for a step that waits for the handler.
        list.listener->onEvent = [&](const std::string& event) {
            if (event != "playlist-command") return;
            client = std::thread([&] { list.file->FilePlayStop(0); });
            std::this_thread::sleep_for(std::chrono::milliseconds(100));    // it waits for this step
        };
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("stop 0.000");
        // The thread uses the list and has to be over before either goes out of scope. It is
        // joined once the stop has been heard.
        client.join();
        list.End("removed");
        std::this_thread::sleep_for(std::chrono::milliseconds(300));    // nothing tells that it stays stopped
        EXPECT_EQ(std::ranges::count(list.record.Events(), "start"), 1);
    }
}

// The wait is ended from within the event of the pause that begins it. The list has to look again
// after the handler returns, or it would pause for a time that no longer exists.
TEST_F(Schedule, GoesOnWhenAHandlerOfThePauseEndsTheWait) {
    for (const std::string rule : {"pause-in", "pause-out"})
        for (const std::string how : {"removed", "skipped", "without a time", "automatic", "too late"}) {
            SCOPED_TRACE(rule + ", " + how);
            ListThatWaits list(rule);
            list.listener->onEvent = [&, once = false](const std::string& event) mutable {
                // Taking the time away may bring further pauses with the same text, so the flag
                // lets the handler act on the first one alone.
                if (event == "pause 0.000" && !std::exchange(once, true)) list.End(how);
            };
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForEvent("EOL");
            const bool plays = how != "removed" && how != "skipped";
            EXPECT_TRUE(list.Pictures().ends_with(plays ? "10-14 20-24" : "20-24")) << list.Pictures();
        }
}

// The marks of the whole list are moved while it waits. With an out point of 0.2 seconds it ends
// behind picture 4. An in point of 0.4 seconds leaves out two films of 0.2 seconds each and so
// leads to the third.
TEST_F(Schedule, GoesOnWhenItsMarksLeaveOutWhatItWaitsFor) {
    for (const std::string rule : {"pause-in", "pause-out", "stop"})
        for (const bool isOut : {false, true}) {
            SCOPED_TRACE(rule + (isOut ? ", out point" : ", in point"));
            ListThatWaits list(rule);
            ASSERT_EQ(list.Start(), S_OK);
            list.WaitForState(rule == "stop" ? eZS_Stopped : eZS_Paused);
            ASSERT_EQ(isOut ? list.file->FileInOutSet(0, 0.2) : list.file->FileInOutSet(0.4, 0), S_OK);
            list.record.WaitForEvent("EOL");
            EXPECT_TRUE(list.Pictures().ends_with(isOut ? "4" : " 20-24")) << list.Pictures();
        }
}

// The list waits for a film inside a nested one, and the change is made in there. The outer list
// has to learn that the reason for its wait has gone, and then play what is left: the second inner
// film, or the one behind an emptied list.
TEST_F(Schedule, GoesOnWhenANestedListThatItWaitsForChanges) {
    const struct {
        const char* name;
        std::function<void(IZPlaylist*)> change;
        const char* plays;
    } cases[] = {
        {"its first item is skipped",
         [](IZPlaylist* nested) {
             ComPtr<IZItem> first;
             nested->PlaylistGetByIndex(0, nullptr, nullptr, first.Put());
             first.As<IZProps>()->PropsSet(u"skip", u"true");
         },
         " 30-34 20-24"},
        {"it is emptied", [](IZPlaylist* nested) { nested->PlaylistRemoveByIndex(0, -1); }, " 20-24"},
        {"its marks leave out its first item",
         [](IZPlaylist* nested) { QueryFor<IZFile>(nested)->FileInOutSet(0.2, 0); }, " 30-34 20-24"},
    };
    for (const auto& c : cases)
        for (const std::string rule : {"pause-in", "pause-out", "stop"})
            for (const eZStartType follows : {eZST_Off, eZST_Auto}) {
                SCOPED_TRACE(rule + ", " + c.name + (follows == eZST_Auto ? ", the next one is automatic" : ""));
                ScheduledList list;
                list.Set("loop", "false");
                list.Set("object::schedule_waitstart", rule);
                list.AddPictures(0, 5);
                const ComPtr<IZPlaylist> nested = list.Add("", "playlist").As<IZPlaylist>();
                nested.As<IZProps>()->PropsSet(u"object::schedule_waitstart", BStr(rule));
                const std::string film = MakeClip({.frames = 50});
                ComPtr<IZItem> first, second;
                nested->PlaylistAdd(nullptr, BStr(film), u"in=0.4 out=0.6", nullptr, first.Put());
                nested->PlaylistAdd(nullptr, BStr(film), u"in=1.2 out=1.4", nullptr, second.Put());
                list.StartAt(first, "13:00:00");
                second->ItemStartTimeSet(nullptr, follows);
                list.AddPictures(20, 25);
                ASSERT_EQ(list.Start(), S_OK);
                list.WaitForState(rule == "stop" ? eZS_Stopped : eZS_Paused);
                if (rule == "pause-in") list.WaitForPicture(10);
                c.change(nested.Get());
                // There the second one still counts from the first.
                if (follows == eZST_Auto && std::string(c.name).starts_with("its marks")) list.SetClock("13:00:00.100");
                list.record.WaitForEvent("EOL");
                EXPECT_TRUE(list.Pictures().ends_with(c.plays)) << list.Pictures();
                // The first picture may have been shown in the pause, but the film may not have
                // played on from there, so no range can begin with 10.
                EXPECT_THAT(list.Pictures(), Not(testing::HasSubstr("10-")));
            }
}

// The two lists take their steps on different threads, so many try it at once.
TEST_F(Schedule, AFilmThatIsSkippedWhileTwoListsWaitForItDoesntPlay) {
    std::vector<std::unique_ptr<ScheduledPass>> lists(12);
    std::vector<ComPtr<IZItem>> skipped;
    for (auto& list : lists) {
        list = std::make_unique<ScheduledPass>();
        list->Set("object::schedule_waitstart", "pause-in");
        list->AddPictures(0, 5);
        // The exchange turns list->playlist to the new nested list and keeps the former one in
        // outer. The two films go inside, and then the list is turned back.
        const ComPtr<IZPlaylist> outer = std::exchange(list->playlist, list->Add("", "playlist").As<IZPlaylist>());
        list->playlist.As<IZProps>()->PropsSet(u"object::schedule_waitstart", u"pause-in");
        skipped.push_back(list->AddPictures(10, 15));
        list->AddPictures(20, 25);
        list->playlist = outer;
        list->StartAt(skipped.back(), "13:00:00");
        ASSERT_EQ(list->Start(), S_OK);
    }
    for (auto& list : lists) list->WaitForPicture(10);
    // The threads are joined when this vector is destroyed. It is declared behind the lists and
    // items that they use, so it goes first.
    std::vector<std::jthread> clients;
    for (const ComPtr<IZItem>& item : skipped)
        clients.emplace_back([&item] { item.As<IZProps>()->PropsSet(u"skip", u"true"); });
    for (auto& list : lists) {
        list->record.WaitForEvent("EOL");
        EXPECT_EQ(list->Pictures(), "0-4 10 20-24");
    }
}

// Until the time in its last document; or at once, if that has none.
TEST_F(Schedule, WaitsForANestedListThatIsLoadedAnew) {
    const struct {
        const char* name;
        std::function<void(IZPlaylist*, const BStr&)> load;
    } ways[] = {
        {"PersistLoad",
         [](IZPlaylist* nested, const BStr& document) {
             QueryFor<IZPersist>(nested)->PersistLoad(nullptr, document, nullptr);
         }},
        {"FileNameSet",
         [](IZPlaylist* nested, const BStr& document) { QueryFor<IZFile>(nested)->FileNameSet(document, nullptr); }},
        {"in front of its removal",
         [](IZPlaylist* nested, const BStr& document) {
             // The new document is added behind the old entry, and only then is the old one
             // removed. For a moment the list has two films with the same time, and it isn't empty
             // at any point.
             QueryFor<IZPersist>(nested)->PersistLoad(nullptr, document, u"add=true");
             nested->PlaylistRemoveByIndex(0, 0);
         }},
    };
    for (const auto& way : ways)
        for (const std::string rule : {"pause-in", "pause-out", "stop"})
            for (const bool hasTime : {true, false}) {
                SCOPED_TRACE(rule + ", " + way.name + (hasTime ? "" : ", at last without a time"));
                const std::string film = "<m_config><file path='" + MakeClip({.frames = 50}) + "' in='0.4' out='0.6'";
                const BStr timed(film + " start_time='13:00:00'/></m_config>"), free(film + "/></m_config>");
                ScheduledPass list;
                list.Set("object::schedule_waitstart", rule);
                list.AddPictures(0, 5);
                const ComPtr<IZPlaylist> nested = list.Add("", "playlist").As<IZPlaylist>();
                nested.As<IZProps>()->PropsSet(u"object::schedule_waitstart", BStr(rule));
                nested.As<IZPersist>()->PersistLoad(nullptr, timed, nullptr);
                list.AddPictures(20, 25);
                ASSERT_EQ(list.Start(), S_OK);
                list.WaitForState(rule == "stop" ? eZS_Stopped : eZS_Paused);
                for (int i = 0; i < 10; ++i) way.load(nested.Get(), timed);
                list.record.WaitForFrames(list.record.Frames().size() + 10);
                // Ten loads and ten more pictures later nothing has been shown but the first film
                // and, under pause-in, the first picture of the awaited one.
                EXPECT_THAT(list.Pictures(), testing::MatchesRegex("0-4( 10)?"));
                if (hasTime)
                    list.SetClock("13:00:00");
                else
                    way.load(nested.Get(), free);
                list.record.WaitForEvent("EOL");
                EXPECT_EQ(list.Pictures(), "0-4 10-14 20-24");
            }
}

// The handler of the pause sends the list to the third film and starts it, all from within the
// event. The pause that was being set up must not come over this afterwards: the awaited film is
// left out and the third plays through.
TEST_F(Schedule, AHandlerOfThePauseSendsTheListElsewhere) {
    for (const std::string rule : {"pause-in", "pause-out"}) {
        SCOPED_TRACE(rule);
        ListThatWaits list(rule);
        list.listener->onEvent = [&](const std::string& event) {
            if (event != "pause 0.000") return;
            EXPECT_EQ(list.playlist->PlaylistPosSet(2, 0, 0), S_OK);
            EXPECT_EQ(list.Start(), S_OK);
        };
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-4 20-24");
    }
}

// The awaited film starts automatically 0.2 seconds behind one of 13:00:00. An item put between
// them brings a new time to count from, 11:59:00 plus 0.2 seconds. That has passed, so the wait is
// over without any change of the clock.
TEST_F(Schedule, GoesOnWhenTheAutomaticTimeThatItWaitsForHasPassedWithANewItem) {
    Set("loop", "false");
    Set("object::schedule_waitstart", "stop");
    StartAt(AddPictures(0, 5), "13:00:00");
    AddPictures(10, 15)->ItemStartTimeSet(nullptr, eZST_Auto);
    ASSERT_EQ(Start(), S_OK);
    WaitForState(eZS_Stopped);
    int32_t index = 1;
    const char16_t* document = u"<list><file path='red' out='0.2' start_time='11:59:00'/></list>";
    ASSERT_EQ(playlist->PlaylistAdd(nullptr, document, nullptr, &index, nullptr), S_OK);
    record.WaitForEvent("EOL");
    EXPECT_EQ(Pictures(), "0-4 10-14");
}

// A film that turns out to be missing when its time comes must cost the one on air nothing.
// Pictures 0 to 39 come without a gap although the time strikes at picture 20, and then the list
// goes on in its order.
TEST_F(Schedule, WhatIsMissingAtItsTimeCostsNothingThatPlays) {
    for (const bool isLast : {false, true}) {
        SCOPED_TRACE(isLast ? "round the list" : "in front of another one");
        ScheduledList list;
        list.Set("object::file.check_at_add", "false");
        list.Set("loop", isLast ? "true" : "false");
        list.Set("rate_control", "1");
        list.AddPictures(0, 40);
        list.StartAt(list.Add("/nothere.mkv"), "13:00:00");
        if (!isLast) list.AddPictures(45, 50);
        AtPicture(list, 20, [&] { list.SetClock("13:00:00"); });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("openfailed 0x80070002");
        // With the missing film as the last one, the list runs round and has no end to wait for,
        // so the last picture of its first film has to do.
        isLast ? list.WaitForPicture(39) : list.record.WaitForEvent("EOL");
        list.Close();
        EXPECT_THAT(list.Pictures(), testing::StartsWith(isLast ? "0-39" : "0-39 45-49"));
    }
}

// The list opens the film ahead of its time, finds it missing, and says so. When the time itself
// comes it must not complain again. The task a second later marks the point at which that would
// have happened.
TEST_F(Schedule, WhatIsMissingAheadOfItsTimeIsToldOnce) {
    Set("object::file.check_at_add", "false");
    for (int i = 0; i < 2; ++i) Add("red", "out=100");
    StartAt(Add("/nothere.mkv"), "13:00:00");
    Task("13:00:01", "mute", "true");
    Set("rate_control", "1");
    ASSERT_EQ(Start(), S_OK);
    // The clock stands half a second before the time, in reach of the attempt to open the film but
    // not of its start. The message must come while it stands.
    FreezeClock("12:59:59.500");
    record.WaitForEvent("openfailed 0x80070002");
    SetClock("13:00:00");
    record.WaitForEvent("mute true");
    EXPECT_EQ(std::ranges::count(record.Events(), "openfailed 0x80070002"), 1);
}

// When a film is missing at its time, that time isn't lost: the next item that has it, or that
// follows automatically, cuts in. The count begins with isBehindFilm, so there are two missing
// films in a row, or one with another film behind it.
TEST_F(Schedule, WhatIsMissingLeavesItsTimeToTheNextOneThatHasIt) {
    const struct {
        const char* name;
        bool isAutomatic, isBehindFilm;
    } cases[] = {{"specified", false, false}, {"automatic", true, false}, {"automatic, a film later", true, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ScheduledPass list;
        list.Set("object::file.check_at_add", "false");
        list.AddPictures(0, 250);    // a busy machine may need long to open what cuts it off
        for (int i = c.isBehindFilm; i < 2; ++i) list.StartAt(list.Add("/nothere.mkv"), "13:00:00");
        if (c.isBehindFilm) list.AddPictures(100, 105);
        const ComPtr<IZItem> next = list.AddPictures(5, 10);
        c.isAutomatic ? next->ItemStartTimeSet(nullptr, eZST_Auto) : list.StartAt(next, "13:00:00");
        AtPicture(list, 20, [&] { list.SetClock("12:59:59.500"); });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        // The clock is set at picture 20 to half a second before the time, about 12 pictures. A
        // cut before picture 30 would be too early, and one from 240 on could be the plain end of
        // the film, so the pattern allows 30 to 239.
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex("0-([3-9]|1[0-9]|2[0-3])[0-9] 5-9"));
    }
}

// The first item has a timed pause at its end, behind which the list has to wait for the next. The
// end of the pause must not end the wait, and the item must not end a second time.
TEST_F(Schedule, WaitsBehindTheTimedPauseOfAnItemThatEndsOnce) {
    Set("loop", "false");
    Set("object::schedule_waitstart", "pause-out");
    AddPictures(0, 5).As<IZProps>()->PropsSet(u"pause_out", u"0.1");
    const ComPtr<IZItem> awaited = AddPictures(10, 15);
    StartAt(awaited, "13:00:00");
    ASSERT_EQ(Start(), S_OK);
    record.WaitForEvent("start pause-done");
    // Ten more pictures show that the list still stands after the pause is over. Then the time is
    // taken away, which lets it go on without the clock.
    record.WaitForFrames(record.Frames().size() + 10);
    awaited->ItemStartTimeSet(nullptr, eZST_Off);
    record.WaitForEvent("EOL");
    EXPECT_EQ(Pictures(), "0-4 10-14");
    EXPECT_EQ(std::ranges::count(record.Events(), "EOF"), 2);
}

// The awaited film has a halt of its own, one picture long, at the place where the list pauses to
// wait. When that halt runs out the wait has to go on until the clock ends it.
TEST_F(Schedule, AHaltOfTheItemThatItPausesOnDoesNotEndTheWait) {
    Set("loop", "false");
    Set("object::schedule_waitstart", "pause-in");
    AddPictures(0, 5);
    const ComPtr<IZItem> awaited = AddPictures(10, 15);
    awaited.As<IZProps>()->PropsSet(u"pause_in", u"0.04");
    StartAt(awaited, "13:00:00");
    ASSERT_EQ(Start(), S_OK);
    WaitForPicture(10);
    record.WaitForFrames(record.Frames().size() + 10);
    EXPECT_EQ(Pictures(), "0-4 10");
    SetClock("13:00:00");
    record.WaitForEvent("EOL");
    EXPECT_EQ(Pictures(), "0-4 10-14");
}

// The item has an endless halt at its beginning. At its start time it has to go on air and play
// through all the same, whichever way the list has waited.
TEST_F(Schedule, NoHaltKeepsAnItemOffAirAtItsTime) {
    for (const char* rule : {"stop", "pause-out", "pause-in"}) {
        SCOPED_TRACE(rule);
        ScheduledList list;
        list.Set("loop", "false");
        list.Set("object::schedule_waitstart", rule);
        list.AddPictures(0, 5);
        const ComPtr<IZItem> awaited = list.AddPictures(10, 15);
        awaited.As<IZProps>()->PropsSet(u"pause_in", u"true");
        list.StartAt(awaited, "13:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(std::string(rule) == "stop" ? eZS_Stopped : eZS_Paused);
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-4 10-14");
    }
}

// Also when a client ends its wait; and no picture from before that comes.
TEST_F(Schedule, AStreamThatWaitsRunsOnUntilItsTime) {
    for (const bool byClient : {true, false}) {
        SCOPED_TRACE(byClient ? "by a client" : "by the clock");
        std::atomic<bool> isHalfSent = false;
        stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 250, .firstNumber = 300})));
        sender.seconds = 10;
        // The sender calls this when half of the signal has gone out. The flag is set before the
        // waiting thread is woken, and the wait below returns at once if that has already
        // happened.
        sender.atHalf = [&] {
            isHalfSent = true;
            isHalfSent.notify_one();
        };
        ScheduledPass list;
        list.Set("object::background", "");
        list.Set("object::schedule_waitstart", "pause-in");
        list.AddPictures(0, 5);
        list.StartAt(list.Add(sender.Url(), "duration=0.4"), "13:00:00");
        list.AddPictures(10, 15);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(eZS_Paused);
        isHalfSent.wait(false);
        byClient ? void(list.Start()) : list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        // Half of 250 pictures is 125, so about picture 425 is being sent when the wait ends. The
        // pattern leaves room for what is still buffered but excludes 300 to 349.
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex("0-4 (3[5-9]|4)[0-9]+-[0-9]+ 10-14"));
    }
}

// A command with a time is waited for like a film, and then run once. It may stand behind another
// command, a timed stop or a missing film, and be the last entry. Neither the wait nor the turn of
// the list behind it may run it a second time.
TEST_F(Schedule, RunsACommandOnceAtItsTimeAndGoesOn) {
    const struct {
        std::string rule;
        bool isBehindCommand, isLast, isBehindStop = false, isBehindMissing = false;
    } cases[] = {{"pause-in", false, false},
                 {"pause-out", true, false},
                 {"stop", false, false},
                 {"stop", true, false},
                 {"stop", false, true},
                 {"pause-out", false, true},
                 {"stop", true, false, true},
                 {"stop", false, false, true},
                 {"stop", false, false, false, true},
                 {"stop", true, true, true},
                 {"pause-out", false, false, false, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rule + (c.isBehindCommand ? " behind another one" : "") + (c.isLast ? " at the end" : "") +
                     (c.isBehindStop ? " after a stop" : "") + (c.isBehindMissing ? " after a missing film" : ""));
        ScheduledList list;
        list.Set("loop", "false");
        list.Set("object::schedule_waitstart", c.rule);
        list.AddPictures(0, 5);
        if (c.isBehindStop) list.playlist->PlaylistCommandAdd(u"stop", u"0.05");
        if (c.isBehindMissing) {
            list.Set("object::file.check_at_add", "false");
            list.Add("/nowhere.mp4");
        }
        if (c.isBehindCommand) list.playlist->PlaylistCommandAdd(u"nothing", nullptr);
        list.AddGain("13:00:00");
        if (!c.isLast) list.AddPictures(10, 15);
        ASSERT_EQ(list.Start(), S_OK);
        // A timed stop gives the stopped state as well. Waiting first for the command behind it
        // makes sure that the state checked next is that of the wait for the start time.
        if (c.isBehindStop && c.isBehindCommand) list.record.WaitForEvent("nothing");
        list.WaitForState(c.rule == "stop" ? eZS_Stopped : eZS_Paused);
        EXPECT_THAT(list.record.Events(), Not(Contains("gain -6")));
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), c.isLast ? "0-4" : "0-4 10-14");
        EXPECT_THAT(list.record.Events(), Contains("gain -6").Times(1));
    }
}

// The clock runs it while the film before it plays; then the list comes to it twice.
TEST_F(Schedule, WaitsForAnItemBehindACommandThatHadItsOwnTime) {
    for (const std::string rule : {"stop", "skip", "pause-out"}) {
        SCOPED_TRACE(rule);
        ScheduledPass list;
        list.Set("object::schedule_waitstart", rule);
        const eZState waits = rule == "pause-out" ? eZS_Paused : eZS_Stopped;
        list.AddPictures(0, 5);
        list.AddGain("13:00:00");
        list.StartAt(list.AddPictures(10, 15), "14:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(waits);
        list.SetClock("13:00:00");
        list.record.WaitForEvent("gain -6");
        // Ten further pictures behind the command give the list the time to do something wrong
        // before state and pictures are checked.
        list.record.WaitForFrames(list.record.Frames().size() + 10);
        EXPECT_EQ(list.State(), waits);
        EXPECT_EQ(list.Pictures(), "0-4");
        list.SetClock("14:00:00");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-4 10-14");
    }
}

// A stop of 0.2 seconds stands between the first film and an item for which the list has to wait.
// When the stop is over its end mustn't be taken for a start. The state that follows differs with
// the rule and with a command in between.
TEST_F(Schedule, ATimedStopEndsNoWaitForAStartTime) {
    const struct {
        std::string rule;
        bool hasCommand;    // behind the stop: then the background goes on
        eZState waits;
    } cases[] = {{"stop", false, eZS_Stopped},
                 {"stop", true, eZS_Stopped},
                 {"pause-out", false, eZS_Paused},
                 {"pause-out", true, eZS_Stopped}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rule + (c.hasCommand ? " behind a command" : ""));
        ScheduledPass list;
        list.Set("object::schedule_waitstart", c.rule);
        list.AddPictures(0, 5);
        list.playlist->PlaylistCommandAdd(u"stop", u"0.2");
        if (c.hasCommand) list.playlist->PlaylistCommandAdd(u"nothing", nullptr);
        list.StartAt(list.AddPictures(10, 15), "13:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("stop 0.200");
        if (c.hasCommand) list.record.WaitForEvent("nothing");
        // Fifteen pictures are 0.6 seconds at 25 a second, longer than the stop, so it has surely
        // run out.
        list.record.WaitForFrames(list.record.Frames().size() + 15);
        list.WaitForState(c.waits);
        EXPECT_EQ(list.Pictures(), "0-4");
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-4 10-14");
    }
}

// Also behind a command that has the time.
TEST_F(Schedule, ATimedPauseOrStopThatTheListHasWaitedForEnds) {
    for (const std::string command : {"pause", "pause_last", "stop"})
        for (const bool isBehind : {false, true}) {
            SCOPED_TRACE(command + (isBehind ? " behind another one" : ""));
            ScheduledPass list;
            list.Set("object::schedule_waitstart", "pause-out");
            list.AddPictures(0, 5);
            ComPtr<IZItem> awaited;
            // Of the two commands the first one added is the awaited one. When the plain command
            // is in front, the timed pause behind it gets no time.
            if (isBehind) list.playlist->PlaylistCommandAdd(u"nothing", nullptr, nullptr, nullptr, awaited.Put());
            list.playlist->PlaylistCommandAdd(BStr(command), u"0.2", nullptr, nullptr,
                                              isBehind ? nullptr : awaited.Put());
            list.StartAt(awaited, "13:00:00");
            list.AddPictures(10, 15);
            ASSERT_EQ(list.Start(), S_OK);
            list.WaitForState(eZS_Paused);
            list.SetClock("13:00:00");
            list.record.WaitForEvent("EOL");
            EXPECT_EQ(list.Pictures(), "0-4 10-14");
            EXPECT_THAT(list.record.Events(), Contains(command == "stop" ? "stop 0.200" : "pause 0.200").Times(1));
        }
}

// The nested list begins with a pause or stop of 0.4 seconds, and only then comes its film. When
// it starts by the clock that halt has to be kept, whether the list was waiting for it or was cut
// off from another film.
TEST_F(Schedule, ANestedListKeepsThePauseThatItBeginsWithAtItsStartTime) {
    for (const std::string command : {"pause", "stop"})
        for (const bool waits : {true, false}) {
            SCOPED_TRACE(command + (waits ? ", awaited" : ", cuts in"));
            ScheduledPass list;
            list.Set("object::schedule_waitstart", "pause-out");
            list.AddPictures(20, waits ? 25 : 250);    // whose pictures aren't followed by 10
            const ComPtr<IZItem> nested = list.Add("", "playlist");
            nested.As<IZPlaylist>()->PlaylistCommandAdd(BStr(command), u"0.4", nullptr, nullptr, nullptr);
            nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(MakeClip({.frames = 50})), u"in=0.4 out=0.6", nullptr,
                                                 nullptr);
            list.StartAt(nested, "13:00:00");
            ASSERT_EQ(list.Start(), S_OK);
            waits ? list.WaitForState(eZS_Paused) : list.WaitForPicture(23);
            list.SetClock("13:00:00");
            list.record.WaitForEvent("EOL");
            EXPECT_THAT(list.Pictures(), testing::EndsWith(" 10-14"));
            // 0.4 seconds are ten pictures, during which picture 10 stands. More than five of them
            // tell a halt from a film that ran straight on.
            EXPECT_GT(std::ranges::count(list.record.Frames(), 10, &Record::Entry::number), 5);    // it stood
        }
}

// While the list waits, a client calls for a pause or stop of 0.1 seconds. When that time is over
// the list has to fall back into its wait instead of playing the awaited film early.
TEST_F(Schedule, ATimedPauseOrStopInAWaitDoesNotEndIt) {
    for (const std::string rule : {"pause-in", "pause-out", "stop"})
        for (const std::string how : {"pause", "stop"}) {
            SCOPED_TRACE(how + " in " + rule);
            ScheduledPass list;
            list.Set("object::schedule_waitstart", rule);
            const eZState waits = rule == "stop" ? eZS_Stopped : eZS_Paused;
            list.AddPictures(0, 5);
            list.StartAt(list.AddPictures(10, 20), "13:00:00");
            ASSERT_EQ(list.Start(), S_OK);
            list.WaitForState(waits);
            if (rule == "pause-in") list.WaitForPicture(10);
            // The call has its own end after 0.1 seconds. The 15 pictures that follow last longer
            // than that, so the state is checked well behind it.
            how == "pause" ? list.file->FilePlayPause(0.1) : list.file->FilePlayStop(0.1);
            list.record.WaitForFrames(list.record.Frames().size() + 15);
            list.WaitForState(waits);
            EXPECT_THAT(list.Pictures(), testing::MatchesRegex("0-4( 10| 10-11)?"));
            list.SetClock("13:00:00");
            list.record.WaitForEvent("EOL");
            EXPECT_EQ(list.Pictures(), "0-4 10-19");
        }
}

// Behind a timed stop, and while the list around it is only cued.
TEST_F(Schedule, ANestedListWaitsOnUntilAClientStartsTheListAroundIt) {
    const std::string clip = MakeClip({.frames = 50});
    for (const int depth : {1, 2})
        for (const bool isCued : {false, true}) {
            SCOPED_TRACE(testing::Message() << (isCued ? "cued, " : "stopped for a time, ") << depth << " deep");
            ScheduledPass list;
            list.AddPictures(0, 5);
            auto films = list.Add("", "playlist").As<IZPlaylist>();
            ComPtr<IZItem> inner, awaited;
            if (depth == 2) {
                films->PlaylistAdd(nullptr, u"", u"playlist", nullptr, inner.Put());
                films = inner.As<IZPlaylist>();
            }
            films->PlaylistAdd(nullptr, BStr(clip), u"in=0.4 out=0.6");
            films->PlaylistAdd(nullptr, BStr(clip), u"in=0.8 out=1", nullptr, awaited.Put());
            awaited.As<IZProps>()->PropsSet(u"schedule_waitstart", u"pause-in");
            list.StartAt(awaited, "13:00:00");
            list.AddPictures(30, 35);
            ASSERT_EQ(list.Start(), S_OK);
            list.WaitForPicture(20);
            list.file->FilePlayStop(isCued ? 0 : 0.2);
            if (isCued) list.file->FilePlayPause(0);
            list.record.WaitForFrames(list.record.Frames().size() + 20);
            // The second film shows its first picture once and no more, although 20 further
            // pictures have been put out since.
            EXPECT_EQ(list.Pictures(), "0-4 10-14 20");
            list.SetClock("13:00:00");
            list.record.WaitForEvent("EOL");
            EXPECT_EQ(list.Pictures(), "0-4 10-14 20-24 30-34");
        }
}

// The first item ends with a stop of one second, during which the list is edited. When the stop is
// over the list looks at what comes next now: if that has a time, it must be waited for. Only a
// position set by the client is followed at once.
TEST_F(Schedule, WhatComesNextSinceAnEditInATimedStopWaitsForItsTime) {
    using Edit = std::function<void(ScheduledList&, const ComPtr<IZItem>&)>;
    const struct {
        const char* name;
        Edit edit;
        std::string pictures;
    } edits[] = {
        {"removed", [](auto& list, auto&) { list.playlist->PlaylistRemoveByIndex(1, 0); }, "40-44"},
        {"skipped", [](auto&, auto& item) { item.template As<IZProps>()->PropsSet(u"skip", u"true"); }, "40-44"},
        {"with a time", [](auto&, auto& item) { StartAt(item, "13:00:00"); }, "10-29 40-44"},
        // That is no turn of the list.
        {"sent there", [](auto& list, auto&) { list.playlist->PlaylistPosSet(2, 0, 0); }, ""},
    };
    for (const auto& c : edits)
        for (const std::string rule : {"stop", "pause-in"}) {
            SCOPED_TRACE(c.name + (", " + rule));
            ScheduledPass list;
            list.Set("object::schedule_waitstart", rule);
            list.AddPictures(0, 5).As<IZProps>()->PropsSet(u"stop_out", u"1");
            const ComPtr<IZItem> item = list.AddPictures(10, 30);
            const ComPtr<IZItem> last = list.AddPictures(40, 45);
            // The last film gets the time whenever it is the one that comes next: behind a removed
            // or skipped item, or when the client goes there. In the remaining case the edit gives
            // the time to the middle film.
            const bool isSent = c.pictures.empty(), isLast = c.pictures == "40-44" || isSent;
            if (isLast) list.StartAt(last, "13:00:00");
            ASSERT_EQ(list.Start(), S_OK);
            list.WaitForState(eZS_Stopped);
            c.edit(list, item);
            if (isSent) {
                list.record.WaitForEvent("EOL");
                EXPECT_EQ(list.Pictures(), "0-4 40-44");
                continue;
            }
            // Forty pictures are 1.6 seconds, so the stop of one second is over, and the list has
            // begun its wait for the clock.
            list.record.WaitForFrames(list.record.Frames().size() + 40);
            EXPECT_THAT(list.Pictures(), testing::MatchesRegex("0-4( [14]0)?"));
            list.SetClock("13:00:00");
            list.record.WaitForEvent("EOL");
            EXPECT_EQ(list.Pictures(), "0-4 " + c.pictures);
        }
}

// The clock runs it while the film before it plays, and then a client skips it for a moment.
TEST_F(Schedule, PassesACommandThatHasRun) {
    Set("rate_control", "1");
    AddPictures(0, 10);
    const ComPtr<IZItem> command = AddGain("13:00:00");
    AddPictures(20, 22);
    AtPicture(*this, 3, [&] {
        SetClock("13:00:00");
        record.WaitForEvent("gain -6");
        for (const char16_t* skips : {u"true", u"false"}) command.As<IZProps>()->PropsSet(u"skip", skips);
    });
    ASSERT_EQ(Start(), S_OK);
    // Picture 21 for the second time means that the list has gone round and passed the command
    // twice.
    record.WaitUntil([](auto& entries) { return std::ranges::count(entries, 21, &Record::Entry::number) > 1; });
    EXPECT_THAT(record.Events(), Contains("gain -6").Times(1));
    EXPECT_EQ(RunsOf(command), 1);
}

// As when that ends by itself.
TEST_F(Schedule, ACommandRunsOnceAtItsTimeThoughTheItemBeforeItIsRemoved) {
    for (const std::string rule : {"pause-in", "pause-out", "stop", "skip", "none"})
        for (const bool hasRun : {false, true}) {
            SCOPED_TRACE(rule + (hasRun ? ", behind its time" : ", before its time"));
            ScheduledPass list;
            list.Set("object::schedule_waitstart", rule);
            list.AddPictures(0, 200);
            list.AddGain("13:00:00");
            list.AddPictures(220, 225);
            ASSERT_EQ(list.Start(), S_OK);
            list.WaitForPicture(3);
            if (hasRun) {
                list.SetClock("13:00:00");
                list.record.WaitForEvent("gain -6");
            }
            ASSERT_EQ(list.playlist->PlaylistRemoveByIndex(0, 0), S_OK);
            // Asked right after the removal: the command has run if its time had come, and has not
            // been dragged forward if it hadn't.
            EXPECT_THAT(list.record.Events(), Contains("gain -6").Times(hasRun ? 1 : 0));
            if (!hasRun) list.SetClock("13:00:00");
            list.record.WaitForEvent("gain -6");    // a clock that is set is seen a moment later
            list.record.WaitForEvent("EOL");
            EXPECT_THAT(list.Pictures(), testing::EndsWith(" 220-224"));
            EXPECT_THAT(list.record.Events(), Contains("gain -6").Times(1));
        }
}

// It stands on the film behind the command by then.
TEST_F(Schedule, WaitsForTheCommandThoughItIsEditedAsThatIsDue) {
    for (const std::string rule : {"pause-in", "pause-out"}) {
        SCOPED_TRACE(rule);
        ScheduledPass list;
        list.Set("object::schedule_waitstart", rule);
        list.AddPictures(0, 200);
        list.AddGain("13:00:00");
        list.AddPictures(220, 225);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(3);
        ASSERT_EQ(list.playlist->PlaylistRemoveByIndex(0, 0), S_OK);
        list.WaitForPicture(220);
        list.SetClock("13:00:00");
        list.playlist->PlaylistCommandAdd(u"gain", u"0", nullptr, nullptr, nullptr);
        list.record.WaitForEvent("gain -6");
        list.record.WaitForEvent("EOL");
        // Between the removal and the command no picture beyond 220 may come. Those numbered lower
        // are the last of the removed film or the background.
        EXPECT_THAT(list.FramesFrom("playlist_remove [0..0]", "gain -6"),
                    testing::Each(testing::Field(&Record::Entry::number, testing::Le(220))));
        EXPECT_THAT(list.record.Events(), Contains("gain -6").Times(1));
    }
}

// A follower has a time only as long as something in front of it gives one. Each case takes that
// away and brings it back: the leader moves behind, loses its time or is skipped, or the follower
// itself is skipped.
TEST_F(Schedule, AnAutomaticStartRestsWithoutASpecifiedOne) {
    const ComPtr<IZItem> leader = Add("red", "out=10"), follower = Add("blue", "out=5");
    follower->ItemStartTimeSet(nullptr, eZST_Auto);
    StartAt(leader, "13:00:00");
    const std::string both = "[13:00:00 red][13:00:10 blue]";
    auto skip = [](const ComPtr<IZItem>& item, bool skips) {
        item.As<IZProps>()->PropsSet(u"skip", skips ? u"true" : u"false");
    };
    const struct {
        const char* name;
        std::function<void()> change, back;
        std::string meanwhile;
    } cases[] = {
        {"moved", [&] { playlist->PlaylistReorder(0, 1); }, [&] { playlist->PlaylistReorder(1, -1); },
         "[13:00:00 red]"},
        {"without a time", [&] { leader->ItemStartTimeSet(nullptr, eZST_Off); }, [&] { StartAt(leader, "13:00:00"); },
         ""},
        {"skipped", [&] { skip(leader, true); }, [&] { skip(leader, false); }, ""},
        {"itself skipped", [&] { skip(follower, true); }, [&] { follower.As<IZProps>()->PropsRemove(u"skip"); },
         "[13:00:00 red]"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Coming(), both) << c.name;
        c.change();
        EXPECT_EQ(Coming(), c.meanwhile) << c.name;
        // The type stays automatic while no time can be counted. The time comes back by itself
        // once the leader has one again, without a further call on the follower.
        EXPECT_THAT(StartOf(follower), testing::StartsWith("auto"));
        c.back();
    }
    EXPECT_EQ(Coming(), both);
}

// No rule is set here, so the list follows its default, which is to stop. The background is shown,
// not the film, and when the film is skipped no picture of it may have been seen.
TEST_F(Schedule, GoesOnWhenTheItemThatItWaitsForIsSkipped) {
    Set("loop", "false");
    AddPictures(0, 5);
    const ComPtr<IZItem> awaited = AddPictures(10, 15);
    StartAt(awaited, "13:00:00");
    AddPictures(20, 25);
    ASSERT_EQ(Start(), S_OK);
    WaitForState(eZS_Stopped);
    awaited.As<IZProps>()->PropsSet(u"skip", u"true");
    record.WaitForEvent("EOL");
    EXPECT_TRUE(Pictures().ends_with(" 20-24")) << Pictures();
    EXPECT_THAT(Pictures(), Not(testing::HasSubstr("10")));
}

// The list already shows picture 10 of the awaited film when a client gives that item a file that
// doesn't exist. When the time comes there is nothing to play, and the list has to go on to the
// third film.
TEST_F(Schedule, GoesOnWhenTheItemThatItPausesOnIsMissingByThen) {
    Set("loop", "false");
    Set("object::schedule_waitstart", "pause-in");
    AddPictures(0, 5);
    const ComPtr<IZItem> awaited = AddPictures(10, 15);
    StartAt(awaited, "13:00:00");
    AddPictures(20, 25);
    ASSERT_EQ(Start(), S_OK);
    WaitForPicture(10);
    EXPECT_EQ(awaited->FileNameSet(u"/nowhere.mp4", u"force_close=true"), Z_E_NO_ENTRY);
    SetClock("13:00:00");
    record.WaitForEvent("EOL");
    EXPECT_EQ(Pictures(), "0-4 10 20-24");
}

// The last item is missing at its time. That has to count as the end of the list, reported once,
// and not as a turn that leads back to the beginning.
TEST_F(Schedule, DoesNotBeginAgainWhenTheLastItemIsMissingAtItsTime) {
    for (const std::string rule : {"pause-out", "stop", "play"}) {
        SCOPED_TRACE(rule);
        ScheduledPass list;
        list.Set("object::file.check_at_add", "false");
        list.Set("object::schedule_waitstart", rule);
        list.AddPictures(0, 5);
        list.AddPictures(10, 40);
        list.StartAt(list.Add("/nowhere.mp4"), "13:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        // Under the play rule the list doesn't wait, so the film before is still on air when the
        // time comes. It has to be played to its end first.
        if (rule == "play")    // the film before it still does
            list.WaitForPicture(15);
        else
            list.WaitForState(rule == "stop" ? eZS_Stopped : eZS_Paused);
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-4 10-39");
        EXPECT_THAT(list.record.Events(), Contains("EOL").Times(1));
    }
}

// The next one has a later time, so the list waits for that.
TEST_F(Schedule, NothingPlaysInPlaceOfWhatIsMissingBeforeItsOwnTime) {
    const struct {
        std::string rule;
        bool isStarted;
        int stopAt;    // a picture; 0: never
        std::string pictures;
    } cases[] = {{"stop", true, 0, "0-29 40-44"},
                 {"pause-out", true, 0, "0-29 40-44"},
                 {"stop", true, 10, "0-1. 40-44"},
                 {"stop", false, 0, "40-44"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.rule << ", started " << c.isStarted << ", stopped at " << c.stopAt);
        ScheduledPass list;
        list.Set("object::file.check_at_add", "false");
        list.Set("object::schedule_waitstart", c.rule);
        list.AddPictures(0, 30);
        list.StartAt(list.Add("/nowhere.mp4"), "13:00:00");
        list.StartAt(list.AddPictures(40, 45), "14:00:00");
        // The task 0.2 seconds behind the missing film shows that its time has been dealt with.
        // Only then is the clock moved on to 14:00:00.
        list.Task("13:00:00.200", "later");
        if (c.isStarted) list.Start();
        if (c.stopAt) {
            list.WaitForPicture(c.stopAt);
            list.file->FilePlayStop(0);
        } else if (c.isStarted) {
            list.WaitForState(c.rule == "stop" ? eZS_Stopped : eZS_Paused);
        }
        list.SetClock("12:59:59.900");
        list.record.WaitForEvent("later");
        list.SetClock("14:00:00");
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex(c.pictures));
    }
}

// The list goes there as it would in its turn.
TEST_F(Schedule, ANestedListWaitsFromItsOwnTimeForThatOfWhatItBeginsWith) {
    const struct {
        std::string rule;
        eZState waits;    // running: it doesn't
        std::string pictures;
    } cases[] = {{"stop", eZS_Stopped, ""},
                 {"pause-out", eZS_Paused, ""},
                 {"pause-in", eZS_Paused, " 10"},
                 {"skip", eZS_Running, " 20-24"},
                 {"none", eZS_Running, " 10-14 20-24"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rule);
        ScheduledPass list;
        list.AddPictures(100, 250);
        list.AddPictures(40, 45);    // is passed over
        const ComPtr<IZPlaylist> outer = list.playlist;
        const ComPtr<IZItem> nested = list.Add("", "playlist");
        list.playlist = nested.As<IZPlaylist>();
        const ComPtr<IZItem> first = list.AddPictures(10, 15);
        list.playlist = outer;
        list.AddPictures(20, 25);
        first.As<IZProps>()->PropsSet(u"schedule_waitstart", BStr(c.rule));
        list.StartAt(first, "14:00:00");
        list.StartAt(nested, "13:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(105);
        list.SetClock("12:59:59.900");
        if (c.waits == eZS_Running) {
            list.record.WaitForEvent("EOL");
        } else {
            list.WaitForState(c.waits);
            // A start by a client normally lets an awaited item play. Here it is called on the
            // list while it waits for the inner film, and the state and the pictures checked below
            // have to stay as they are.
            if (c.rule != "pause-in") list.file->FilePlayStart();    // which ends no such wait
            list.record.WaitForFrames(list.record.Frames().size() + 10);
        }
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex("100-1[0-9]+" + c.pictures));
        if (c.waits == eZS_Running) continue;
        EXPECT_EQ(list.State(), c.waits);
        list.SetClock("13:59:59.900");
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex("100-1[0-9]+ 10-14 20-24"));
    }
}

// The nested list begins with a film that is missing. Whatever times that one and its follower
// have, the outer list has to wait for 13:00:00 and then go on, with the follower if there is one
// and otherwise behind the nested list.
TEST_F(Schedule, ANestedListThatBeginsWithAMissingFilmWaitsForTheSameTime) {
    const struct {
        bool hasBackground;
        std::vector<std::string> times;    // of the missing film, and of the one behind it
        int depth;
        std::string pictures;
    } cases[] = {{true, {"13:00:00", ""}, 1, "0-4 10-14 20-24 30-34"},
                 {false, {"13:00:00", ""}, 2, "0-4 10-14 20-24 30-34"},
                 {true, {"", "13:00:00"}, 1, "0-4 10-14 20-24 30-34"},
                 {false, {"", "13:00:00"}, 2, "0-4 10-14 20-24 30-34"},
                 {true, {"12:30:00", "13:00:00"}, 1, "0-4 10-14 20-24 30-34"},
                 {true, {"13:00:00"}, 1, "0-4 30-34"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << testing::PrintToString(c.times) << ", depth " << c.depth);
        ScheduledPass list;
        list.Set("object::background", c.hasBackground ? "blue" : "");
        list.AddPictures(0, 5);
        const ComPtr<IZPlaylist> outer = list.playlist;
        for (int depth = c.depth; depth > 0; --depth) list.playlist = list.Add("", "playlist").As<IZPlaylist>();
        list.playlist.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false");
        // A second record listens inside the nested list, since the message about the missing film
        // comes from there. The listener gets a copy, and both see the same entries.
        Record inside;
        const auto listener = ComPtr<Listener>::Attach(new Listener(inside));
        list.playlist.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
        std::vector<ComPtr<IZItem>> items{list.Add("/nowhere.mp4")};
        if (c.times.size() > 1) {
            items.push_back(list.AddPictures(10, 15));
            list.AddPictures(20, 25);
        }
        list.playlist = outer;
        for (size_t i = 0; i < items.size(); ++i)
            if (!c.times[i].empty()) list.StartAt(items[i], c.times[i]);
        list.AddPictures(30, 35);
        ASSERT_EQ(list.Start(), S_OK);
        const eZState waits = c.hasBackground ? eZS_Stopped : eZS_Paused;
        list.WaitForState(waits);
        // In this case the missing film is due half an hour before its follower. The clock is
        // moved to that time first, and the message shows that the failure has been noticed. The
        // outer list still has to wait for the second one.
        if (c.times[0] == "12:30:00") {
            list.SetClock("12:29:59.900");
            inside.WaitForEvent("openfailed 0x80070002");
        }
        list.record.WaitForFrames(list.record.Frames().size() + 10);
        EXPECT_EQ(list.State(), waits);
        EXPECT_EQ(list.Pictures(), "0-4");
        list.SetClock("12:59:59.900");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), c.pictures);
        const std::vector<std::string> events = inside.Events();
        const auto end = std::ranges::find(events, "EOF");
        if (!c.times[0].empty()) {
            // Up to the end of the first inner film the failure must have been told once. Later
            // passes or a closing list may tell it again, so the count stops there.
            EXPECT_EQ(std::count(events.begin(), end, "openfailed 0x80070002"), 1) << testing::PrintToString(events);
        }
    }
}

// A client starts the awaited film before its time. When the time comes, the film is on air or has
// been played, and must not be begun again. The cases differ in how it is started and in what the
// client did before.
TEST_F(Schedule, AnItemThatAClientStartsOutOfItsWaitPlaysOnce) {
    const struct {
        std::string rule;
        bool byItem, isStopped, isPaused = false;    // behind that start, and before it
        bool isSought = false;                       // before it too
        bool isNested = false;
    } cases[] = {{"pause-in", false, false},
                 {"pause-in", true, false},
                 {"pause-out", true, false},
                 {"stop", true, false},
                 {"skip", true, false},
                 {"pause-in", false, true},
                 {"stop", true, true},
                 {"pause-in", false, false, true},
                 {"pause-out", true, false, true},
                 {"pause-in", false, false, false, true},
                 {"pause-out", false, false, false, true},
                 {"stop", false, false, false, true},
                 {"skip", false, false, false, true},
                 {"pause-in", false, false, false, false, true},
                 {"stop", true, false, false, false, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rule + (c.byItem ? " by the item" : "") + (c.isStopped ? ", stopped" : "") +
                     (c.isPaused ? ", paused before" : "") + (c.isSought ? ", sent there before" : "") +
                     (c.isNested ? ", nested" : ""));
        ScheduledList list;
        list.Set("loop", "false");
        list.Set("object::playlist.eol_rewind", "false");
        list.Set("object::schedule_waitstart", c.rule);
        list.Set("rate_control", "1");
        list.AddPictures(0, 5);
        ComPtr<IZItem> item, first;
        // The nested list is made with the clip as its first entry, which is fetched and cut to
        // 0.4 up to 2 seconds: pictures 10 to 49, the same as the flat film.
        if (c.isNested) {
            item = list.Add(MakeClip({.frames = 50}), "playlist");
            item.As<IZPlaylist>()->PlaylistGetByIndex(0, nullptr, nullptr, first.Put());
            first->FileInOutSet(0.4, 2);
            first.As<IZProps>()->PropsSet(u"schedule_waitstart", BStr(c.rule));
        } else {
            item = first = list.AddPictures(10, 50);
        }
        list.StartAt(first, "13:00:00");
        list.Task("13:00:00.040", "later");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(c.rule.starts_with("pause") ? eZS_Paused : eZS_Stopped);
        if (c.isPaused) list.file->FilePlayPause(0);
        if (c.isSought) list.playlist->PlaylistPosSet(1, 0, 0);
        EXPECT_EQ(c.byItem ? item->FilePlayStart() : list.Start(), S_OK);
        list.WaitForPicture(12);
        if (c.isStopped) list.file->FilePlayStop(0);
        list.SetClock("12:59:59.900");
        // The task is due 0.04 seconds behind the film, so it is heard when a second start would
        // have been set off. The film has 40 pictures and is still on air at that time.
        list.record.WaitForEvent("later");
        list.record.WaitForEvent("EOL");
        // If the client has stopped the film, it isn't on air at its time, and the start counts
        // again: it plays from 10 to 49 a second time. Otherwise it runs through once.
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex(c.isStopped ? "0-4 10-[1-4]. 10-49" : "0-4 10-49"));
    }
}

// It has closed by then, and what happens to the list around it counts as in a flat one.
TEST_F(Schedule, AFilmThatAClientStartsOutOfTheWaitOfANestedListPlaysOnce) {
    const std::string clip = MakeClip({.frames = 50});
    for (const bool isStopped : {false, true}) {
        SCOPED_TRACE(isStopped ? "stopped behind it" : "played on");
        ScheduledPass list;
        list.AddPictures(0, 5);
        const auto films = list.Add("", "playlist").As<IZPlaylist>();
        ComPtr<IZItem> awaited;
        films->PlaylistAdd(nullptr, BStr(clip), u"in=0.4 out=0.6");
        films->PlaylistAdd(nullptr, BStr(clip), u"in=0.8 out=1", nullptr, awaited.Put());
        awaited.As<IZProps>()->PropsSet(u"schedule_waitstart", u"pause-in");
        list.StartAt(awaited, "13:00:00");
        list.Task("13:00:00.040", "later");
        list.AddPictures(60, 110);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(20);
        ASSERT_EQ(list.Start(), S_OK);
        // Fifteen pictures of the film behind the nested list have been shown by then, which gives
        // that list time to close.
        list.WaitForPicture(75);    // the nested list is closed by now
        if (isStopped) list.file->FilePlayStop(0);
        list.SetClock("12:59:59.900");
        list.record.WaitForEvent("later");
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex(isStopped ? "0-4 10-14 20-24 60-[78]. 20-24 60-109"
                                                                     : "0-4 10-14 20-24 60-109"));
    }
}

// Both timed films are started by a client before their times, one after the other. At 13:00:00
// the second is on air, and the first one's time must not fetch it back.
TEST_F(Schedule, SeveralItemsThatAClientStartsOutOfTheirWaitsPlayOnce) {
    for (const std::string rule : {"pause-in", "pause-out", "stop"}) {
        SCOPED_TRACE(rule);
        ScheduledPass list;
        list.Set("object::schedule_waitstart", rule);
        list.AddPictures(0, 5);
        const ComPtr<IZItem> first = list.AddPictures(10, 15), second = list.AddPictures(60, 110);
        list.StartAt(first, "13:00:00");
        list.StartAt(second, "14:00:00");
        list.Task("13:00:00.040", "later");
        ASSERT_EQ(list.Start(), S_OK);
        for (const auto& item : {first, second}) {
            // The list waits once in front of each film. The state is awaited in each round, as a
            // call before it would still hit the film that is playing.
            list.WaitForState(rule == "stop" ? eZS_Stopped : eZS_Paused);
            EXPECT_EQ(item->FilePlayStart(), S_OK);
            list.WaitForPicture(item == first ? 12 : 62);
        }
        list.SetClock("12:59:59.900");
        list.record.WaitForEvent("later");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-4 10-14 60-109");
    }
}

// Its time is taken away until that moment has passed; the next day it comes again.
TEST_F(Schedule, AStartByAClientUsesUpOneTimeOnly) {
    using Change = std::function<void(const ComPtr<IZItem>&)>;
    const struct {
        const char* name;
        Change change, back;
    } cases[] = {{"skipped", [](auto& item) { item.template As<IZProps>()->PropsSet(u"skip", u"true"); },
                  [](auto& item) { item.template As<IZProps>()->PropsRemove(u"skip"); }},
                 {"without a time", [](auto& item) { item->ItemStartTimeSet(nullptr, eZST_Off); },
                  [](auto& item) { StartAt(item, "13:00:00"); }}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ScheduledList list;
        list.Set("loop", "false");
        list.Set("object::playlist.eol_rewind", "false");
        list.AddPictures(0, 5);
        const ComPtr<IZItem> item = list.AddPictures(10, 15);
        list.StartAt(item, "13:00:00");
        list.Task("13:00:00.040", "later");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(eZS_Stopped);
        // The change is made while the film plays that the client has started, so the note that
        // this time is used up already exists and has to outlive the change.
        AtPicture(list, 12, [&] { c.change(item); });
        ASSERT_EQ(item->FilePlayStart(), S_OK);
        list.record.WaitForEvent("EOL");
        list.SetClock("13:00:00");
        list.record.WaitForEvent("later");
        c.back(item);
        list.SetClock("2024/05/18 12:59:59.900");
        // Picture 14 for the second time means that the film has played to its end again on the
        // next day.
        list.record.WaitUntil(
            [](auto& entries) { return std::ranges::count(entries, 14, &Record::Entry::number) > 1; });
        EXPECT_EQ(list.Pictures(), "0-4 10-14 10-14");
    }
}

// The second film of the nested list is due 0.4 seconds before the list itself. It may cut in at
// its time, but at 13:00:00.400 the list has to begin as asked, with its first film, and go on to
// the second.
TEST_F(Schedule, ANestedListThatItWaitsForKeepsItsTimeThoughOneInItIsDueBefore) {
    Set("loop", "false");
    Set("rate_control", "1");
    Set("object::schedule_waitstart", "stop");
    AddPictures(0, 5);
    const std::string film = MakeClip({.frames = 50});
    const ComPtr<IZItem> nested = Add("", "playlist");
    ComPtr<IZItem> second;
    nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(film), u"in=0.4 out=0.8");
    nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(film), u"in=1.2 out=2", nullptr, second.Put());
    StartAt(nested, "13:00:00.400");
    StartAt(second, "13:00:00");
    ASSERT_EQ(Start(), S_OK);
    WaitForState(eZS_Stopped);
    SetClock("12:59:59.500");
    record.WaitForEvent("EOL");
    // Pictures 30 and following in front may appear or not, since the inner film's time comes
    // while the outer list waits. What counts is that 10 to 19 and then the whole of 30 to 49 are
    // shown.
    EXPECT_THAT(Pictures(), testing::MatchesRegex("0-4 (30(-..)? )?10-19 30-49"));
}

// Two films share one time and a client starts the first by hand. That uses up the first one's
// start but not the second's: the list waits again in front of it, and at the time the second one
// plays without the first.
TEST_F(Schedule, TheSecondItemOfATimePlaysThoughAClientHasStartedTheFirst) {
    Set("loop", "false");
    Set("rate_control", "1");
    Set("object::schedule_waitstart", "stop");
    AddPictures(0, 5);
    const ComPtr<IZItem> first = AddPictures(10, 15);
    for (const ComPtr<IZItem>& item : {first, AddPictures(20, 25)}) StartAt(item, "13:00:00");
    ASSERT_EQ(Start(), S_OK);
    WaitForState(eZS_Stopped);
    ASSERT_EQ(first->FilePlayStart(), S_OK);
    WaitForPicture(14);
    WaitForState(eZS_Stopped);
    SetClock("12:59:59.500");
    record.WaitForEvent("EOL");
    EXPECT_EQ(Pictures(), "0-4 10-14 20-24");
}

// While the list waits for a film of 14:00:00, the item that it has just played is started again,
// by a client or by a new start time. It plays once, and then the list has to take up the same
// wait again.
TEST_F(Schedule, WhatItWaitsBehindPlaysOnceMoreWhenItIsStarted) {
    const struct {
        std::string rule;
        bool isNested, byClock;
    } cases[] = {{"stop", false, false}, {"stop", true, false}, {"stop", true, true}, {"pause-out", true, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rule + (c.isNested ? ", nested" : "") + (c.byClock ? ", by the clock" : ""));
        ScheduledPass list;
        list.Set("object::schedule_waitstart", c.rule);
        ComPtr<IZItem> item;
        if (c.isNested)
            list.Add("", "playlist")
                .As<IZPlaylist>()
                ->PlaylistAdd(nullptr, BStr(MakeClip({.frames = 5})), nullptr, nullptr, item.Put());
        else
            item = list.AddPictures(0, 5);
        list.StartAt(list.AddPictures(10, 15), "14:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        const eZState waits = c.rule == "stop" ? eZS_Stopped : eZS_Paused;
        list.WaitForState(waits);
        if (c.byClock) {
            list.StartAt(item, "13:00:00");
            list.SetClock("12:59:59.500");
        } else {
            ASSERT_EQ(item->FilePlayStart(), S_OK);
        }
        // The second end of a film is that of the repeated item. Waiting for the state alone could
        // catch the first wait, which hasn't ended yet.
        list.record.WaitForEvent("EOF", 2);
        list.WaitForState(waits);
        list.SetClock("14:00:00");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-4 0-4 10-14");
    }
}

// News are given to the awaited item while the list waits. They are shown in front of it, and then
// the item plays from its beginning. This has to hold with a command before it, without a
// background, while paused and when the direction turns.
TEST_F(Schedule, NewsForTheItemThatItWaitsForPlayBeforeIt) {
    const struct {
        std::string rule, command;    // before it; "timed": the list waits for that
        bool hasBackground;
        eZState waits;
        bool isPaused = false;    // by a client until then
        int turns = 0;            // of the direction
    } cases[] = {
        {"stop", "", true, eZS_Stopped},
        {"stop", "at once", true, eZS_Stopped},
        {"stop", "", false, eZS_Paused},
        {"pause-in", "", true, eZS_Paused},
        {"pause-in", "timed", true, eZS_Paused},
        {"pause-out", "", true, eZS_Paused},
        {"pause-in", "", true, eZS_Paused, true},
        {"pause-in", "", true, eZS_Paused, false, 1},
        {"pause-in", "", true, eZS_Paused, false, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rule + " " + c.command + (c.hasBackground ? "" : " without a background"));
        ScheduledList list;
        list.Set("loop", "false");
        list.Set("object::schedule_waitstart", c.rule);
        if (!c.hasBackground) list.Set("object::background", "");
        list.AddPictures(0, 5);
        ComPtr<IZItem> command;
        if (!c.command.empty()) list.playlist->PlaylistCommandAdd(u"gain", u"-6", nullptr, nullptr, command.Put());
        const ComPtr<IZItem> awaited = list.AddPictures(10, 15);
        list.StartAt(c.command == "timed" ? command : awaited, "13:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(c.waits);
        ComPtr<IZItem> plays;
        double offset = 0;
        // Index -1 names the item that plays when the wait ends, here the awaited film, and its
        // place in the list: 0.2 seconds, the length of the first film.
        ASSERT_EQ(list.playlist->PlaylistGetByIndex(-1, &offset, nullptr, plays.Put()), S_OK);
        ASSERT_EQ(plays.Get(), awaited.Get());
        EXPECT_EQ(offset, 0.2);
        ASSERT_EQ(plays->FileNameSet(BStr(MakeClip({.frames = 50})), u"change_type=break in=0.8 out=1"), S_OK);
        if (c.isPaused) list.file->FilePlayPause(0);
        for (int turn = 1; turn <= c.turns; ++turn) {
            // The first turn comes at picture 20 as the news begin, and the second at 24, which
            // the reversed news show first. Odd turns go backwards and even ones forwards again.
            list.WaitForPicture(turn == 1 ? 20 : 24);
            list.file->FileRateSet(turn % 2 ? -1 : 1);
        }
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        // Picked by the number of turns. After one turn the news, the film and the one before it
        // run backwards from their last picture. After two, the news begin anew in the forward
        // direction and the film follows.
        const char* const wanted[] = {" 20-24 1[01]-14", " 20 24 23 22 21 20 14 13 12 11 10 4 3 2 1 0",
                                      " 20 24 20-24 10-14"};
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex("0-4( 10)?" + std::string(wanted[c.turns])));
    }
}

// Of two items the one that has ended stays open, as the next one again.
TEST_F(Schedule, NewsForTheItemBeforeItsWaitPlayBeforeItsNextTurn) {
    for (const std::string last : {"", "40-44 "}) {
        SCOPED_TRACE(last);
        ScheduledList list;
        list.Set("loop", "true");
        list.Set("object::schedule_waitstart", "stop");
        const ComPtr<IZItem> first = list.AddPictures(0, 5);
        list.StartAt(list.AddPictures(10, 15), "13:00:00");
        if (!last.empty()) list.AddPictures(40, 45);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(eZS_Stopped);
        // Two lots of news are given in a row: 0.8 seconds is picture 20, and 1.2 seconds picture
        // 30. The one that was given last plays first, and the item itself comes behind both.
        for (const char16_t* news : {u"change_type=break in=0.8 out=1", u"change_type=break in=1.2 out=1.4"})
            EXPECT_EQ(first->FileNameSet(BStr(MakeClip({.frames = 50})), news), S_OK);
        list.SetClock("13:00:00");
        list.record.WaitUntil(
            [](const auto& entries) { return std::ranges::count(entries, 4, &Record::Entry::number) > 1; });
        EXPECT_THAT(list.Pictures(), testing::StartsWith("0-4 10-14 " + last + "30-34 20-24 0-4"));
    }
}

// The item before the wait gets something more to show: news, a next film, or a break at a place
// behind its end. A start by the client plays that first and then falls back into the wait, since
// the time hasn't come.
TEST_F(Schedule, AStartPlaysFirstWhatTheItemBeforeTheWaitHasGot) {
    const std::string film = MakeClip({.frames = 50});
    const std::pair<const char*, std::function<void(const ComPtr<IZItem>&)>> gifts[] = {
        {"news", [&](auto& item) { item->FileNameSet(BStr(film), u"change_type=break in=0.8 out=1"); }},
        {"next", [&](auto& item) { item->FileNameSet(BStr(film), u"change_type=next in=0.8 out=1"); }},
        {"a break",
         [&](auto& item) {
             // The place of 9 seconds lies far behind the item's 0.2, so the break belongs to its
             // end, which the list has already reached.
             item.template As<IZBreaks>()->BreaksAdd(9, nullptr, BStr(film), u"in=0.8 out=1", nullptr);
         }},
    };
    for (const auto& [name, give] : gifts) {
        SCOPED_TRACE(name);
        ScheduledPass list;
        list.Set("object::schedule_waitstart", "stop");
        const ComPtr<IZItem> first = list.AddPictures(0, 5);
        list.StartAt(list.AddPictures(10, 15), "13:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(eZS_Stopped);
        give(first);
        EXPECT_EQ(list.Start(), S_OK);
        list.WaitForState(eZS_Stopped);
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-4 20-24 10-14");
    }
}

// As on air. Without a start it plays at its time all the same.
TEST_F(Schedule, APositionInTheItemThatItWaitsForOrTheirRangeEndsItsNews) {
    // News are given to the awaited item, and then a client sets a position in it or shortens
    // their range to next to nothing. Either ends the news, and at its time the film plays to
    // picture 14.
    const std::pair<const char*, bool> cases[] = {{"stop", false}, {"pause-in", false}, {"pause-out", false},
                                                  {"stop", true},  {"pause-in", true},  {"pause-out", true}};
    for (const auto& [rule, byRange] : cases) {
        SCOPED_TRACE(testing::Message() << rule << (byRange ? " by their range" : ""));
        ScheduledList list;
        list.Set("loop", "false");
        list.Set("object::schedule_waitstart", rule);
        list.AddPictures(0, 5);
        const ComPtr<IZItem> awaited = list.AddPictures(10, 15);
        list.StartAt(awaited, "13:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(std::string(rule) == "stop" ? eZS_Stopped : eZS_Paused);
        const std::string news = MakeClip({.frames = 50});
        EXPECT_EQ(list.file->FileNameSet(BStr(news), u"change_type=break in=0.8 out=1"), S_OK);
        EXPECT_EQ(byRange ? awaited->FileInOutSet(0, 0.001) : list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        const std::string next = byRange ? "1[01]" : "10";    // the next one, or that position
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex("0-4( 10)?( 20)? " + next + "-14"));
    }
}

// The films start at 13:00:00, 0.4 seconds later and 1.4 seconds later, each by counting the ones
// before. As each time comes just when the list gets there, it must not restart an item that is
// already playing.
TEST_F(Schedule, AnAutomaticItemFollowsAndPlaysOnce) {
    for (bool isSkipped : {false, true}) {
        ScheduledList list;
        list.Set("loop", "false");
        list.Set("object::playlist.eol_rewind", "false");
        list.Set("object::schedule_waitstart", "stop");
        list.Set("rate_control", "1");
        list.StartAt(list.AddPictures(0, 10), "13:00:00");
        list.AddPictures(20, 45)->ItemStartTimeSet(nullptr, eZST_Auto);
        list.AddPictures(46, 50)->ItemStartTimeSet(nullptr, eZST_Auto);
        list.Task("13:00:04", "later");
        list.SetClock("12:59:59.000");
        list.WaitForPicture(23);
        // The client goes to the third film before its time. When that time comes at 1.4 seconds
        // behind the hour, the film has had its start and must not begin anew.
        if (isSkipped) list.playlist->PlaylistPosSet(2, 0, 0);
        list.record.WaitForEvent("EOL");
        // This task lies well behind the last automatic time, so a wrong restart would be in the
        // record by then.
        list.record.WaitForEvent("later");
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex(isSkipped ? "0-9 20-[23]. 46-49" : "0-9 20-44 46-49"));
    }
}

// A halt of 0.6 seconds puts the list behind its automatic times. When those come the films before
// are still on air, and none of them may be cut short: an automatic item follows the one before it
// and doesn't interrupt it.
TEST_F(Schedule, AnAutomaticItemCutsNothingOfAListThatIsLate) {
    const struct {
        const char *option, *value, *command;
    } cases[] = {{"", "", "gain"}, {"stop_out", "0.6", ""}, {"pause_in", "0.6", ""}, {"", "", "pause"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.option << c.command);
        ScheduledPass list;
        list.StartAt(list.AddPictures(0, 10), "13:00:00");
        const ComPtr<IZItem> second = list.AddPictures(11, 20);
        if (*c.option) second.As<IZProps>()->PropsSet(BStr(c.option), BStr(c.value));
        if (*c.command) list.playlist->PlaylistCommandAdd(BStr(c.command), u"0.6");
        // The third and fourth films are added within this list of three, and so behind the
        // command that may stand behind the second. All three are automatic.
        for (const ComPtr<IZItem>& item : {second, list.AddPictures(21, 30), list.AddPictures(31, 40)})
            item->ItemStartTimeSet(nullptr, eZST_Auto);
        list.SetClock("12:59:59.500");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-9 11-19 21-29 31-39");
        EXPECT_EQ(std::ranges::count(list.record.Events(), c.command + std::string(" 0.6")), *c.command ? 1 : 0);
    }
}

// It has gone from there to film 0-49: at that one's time, or since a client sent it.
TEST_F(Schedule, AnAutomaticEntryCutsNothingOnceTheListHasLeftWhatItFollows) {
    const struct {
        const char* name;
        int levels;
        bool byClient, isCommand;
    } cases[] = {{"at a time", 0, false, false},
                 {"in front of a command", 0, false, true},
                 {"by a client", 0, true, false},
                 {"out of a nested list", 1, false, false},
                 {"out of a nested list by a client", 1, true, false},
                 {"out of two lists", 2, false, false}};
    std::vector<std::unique_ptr<ScheduledList>> lists;
    for (const auto& c : cases) {
        // The lists are kept until the end and run side by side, which lets all the cases share
        // the few seconds that the films take.
        ScheduledList& list = *lists.emplace_back(std::make_unique<ScheduledList>());
        list.Set("rate_control", "1");
        const ComPtr<IZPlaylist> outer = list.playlist;
        for (int level = 0; level < c.levels; ++level) list.playlist = list.Add("", "playlist").As<IZPlaylist>();
        list.StartAt(list.AddPictures(100, 150), "13:00:00");
        ComPtr<IZItem> follower;
        if (c.isCommand)
            list.playlist->PlaylistCommandAdd(u"stop", nullptr, nullptr, nullptr, follower.Put());
        else
            follower = list.AddPictures(200, 210);
        follower->ItemStartTimeSet(nullptr, eZST_Auto);
        list.playlist = outer;
        const ComPtr<IZItem> film = list.AddPictures(0, 50);
        // Moves the film from the end to the front, two places up. Otherwise it would stand behind
        // the follower, which in a flat list comes first. Behind a nested list it can stay where
        // it is.
        if (c.levels == 0) list.playlist->PlaylistReorder(2, -2);    // else the list has passed the follower
        if (!c.byClient) list.StartAt(film, "13:00:01");
    }
    // One call is enough for all lists, as the clock that the tests set is shared. Setting it for
    // each list in turn would move it back again for the ones before.
    lists.front()->SetClock("12:59:59.500");
    for (size_t i = 0; i < lists.size(); ++i) {
        if (!cases[i].byClient) continue;
        lists[i]->WaitForPicture(110);
        EXPECT_EQ(lists[i]->playlist->PlaylistPosSet(cases[i].levels == 0 ? 0 : 1, 0, 0), S_OK);
    }
    for (size_t i = 0; i < lists.size(); ++i) {
        SCOPED_TRACE(cases[i].name);
        lists[i]->record.WaitUntil([](const std::vector<Record::Entry>& entries) {
            return std::ranges::any_of(
                entries, [](const auto& entry) { return entry.number == 49 || entry.event.starts_with("stop"); });
        });
        EXPECT_THAT(lists[i]->Pictures(), testing::MatchesRegex("100-1[0-9]+ (200-209 )?0-49.*"));
    }
}

// A command has no turn of its own, and a film may be missing.
TEST_F(Schedule, AnAutomaticItemComesAtItsTimeThoughTheListHasStayedWhereItWas) {
    for (const bool isMissing : {false, true}) {
        SCOPED_TRACE(isMissing ? "a missing film" : "a command");
        ScheduledPass list;
        list.AddPictures(100, 200);
        if (isMissing) {
            const std::string film = MakeClip({.name = "missing.mkv", .frames = 10});
            list.Add("red", "out=4");    // so that the film isn't open yet
            list.StartAt(list.Add(film, "out=0.4"), "13:00:00");
            // The file existed when it was added, so its length of 0.4 seconds is known. It is
            // removed before the list starts, and the four seconds of red in between keep it from
            // being opened before that.
            std::filesystem::remove(film);
        } else {
            list.AddGain("13:00:00");
        }
        list.AddPictures(0, 10)->ItemStartTimeSet(nullptr, eZST_Auto);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(102);
        list.SetClock("12:59:59.500");
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex("100-1[0-8][0-9] 0-9"));
    }
}

// An endless stop stands behind the first film. The automatic times of the next two come while the
// list stands, and they must not break that stop; a start by a client then plays both.
TEST_F(Schedule, AnEndlessStopBetweenItemsHoldsTheAutomaticOnesBehindIt) {
    for (const bool byCommand : {false, true}) {
        SCOPED_TRACE(byCommand ? "a command" : "stop_out");
        ScheduledPass list;
        const ComPtr<IZItem> first = list.AddPictures(0, 10);
        list.StartAt(first, "13:00:00");
        if (byCommand)
            list.playlist->PlaylistCommandAdd(u"stop", nullptr);
        else
            first.As<IZProps>()->PropsSet(u"stop_out", u"true");
        list.AddPictures(11, 20)->ItemStartTimeSet(nullptr, eZST_Auto);
        list.AddPictures(21, 30)->ItemStartTimeSet(nullptr, eZST_Auto);
        list.Task("13:00:03", "later");
        list.SetClock("12:59:59.500");
        list.record.WaitForEvent("later");
        EXPECT_EQ(list.Pictures(), "0-9");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-9 11-19 21-29");
    }
}

// The list is a second late because of the pause. The automatic command has its time before the
// list gets to it, but it belongs to its place and has to run behind film 11-19, once.
TEST_F(Schedule, AnAutomaticCommandRunsWhenALateListComesToIt) {
    Set("loop", "false");
    Set("rate_control", "1");
    std::string before;
    // Keeps what has been shown at the moment the command is heard. The final text wouldn't tell
    // whether the command ran before or behind the second film.
    listener->onEvent = [&](const std::string& event) {
        if (event == "gain -6") before = Pictures();
    };
    StartAt(AddPictures(0, 10), "13:00:00");
    playlist->PlaylistCommandAdd(u"pause", u"1");
    AddPictures(11, 20);
    ComPtr<IZItem> command;
    playlist->PlaylistCommandAdd(u"gain", u"-6", nullptr, nullptr, command.Put());
    command->ItemStartTimeSet(nullptr, eZST_Auto);
    AddPictures(21, 30);
    SetClock("12:59:59.500");
    record.WaitForEvent("EOL");
    EXPECT_THAT(before, testing::StartsWith("0-9 11-19"));
    EXPECT_THAT(record.Events(), Contains("gain -6").Times(1));
}

// The clock jumps from before 12:40:00 to 13:10:00, across two films and a command. Of the films
// the last one that should be on air starts, and the command that was due behind it runs once.
TEST_F(Schedule, AClockSetForwardsStartsTheLastItemAndTheCommandBehindIt) {
    Set("loop", "false");
    Add("red");
    StartAt(AddPictures(0, 5), "12:40:00");
    StartAt(AddPictures(10, 15), "13:00:00");
    AddGain("13:05:00");
    ASSERT_EQ(Start(), S_OK);
    SetClock("13:10:00");
    record.WaitForEvent("EOL");
    EXPECT_EQ(Pictures(), "10-14");
    EXPECT_THAT(record.Events(), Contains("gain -6").Times(1));
}

// After 80 seconds of standing still it is 13:01:20. The task of 13:00:10 is 70 seconds late and
// isn't run, and that of 13:01:10 is 10 seconds late and is. Of the two films that were missed the
// later one starts.
TEST_F(Schedule, AProcessThatStoodStillRunsNoTaskMoreThanAMinuteLateAndStartsTheLastItem) {
    Set("loop", "false");
    SetClock("13:00:00");
    Add("red");
    StartAt(AddPictures(0, 5), "13:00:10");
    StartAt(AddPictures(10, 15), "13:00:20");
    Task("13:00:10", "missed");
    Task("13:01:10", "late");
    ASSERT_EQ(Start(), S_OK);
    StandStill(80 * kSecond);
    record.WaitForEvent("EOL");
    EXPECT_EQ(Pictures(), "10-14");
    EXPECT_THAT(record.Events(), Contains("late").Times(1));
    EXPECT_THAT(record.Events(), Not(Contains("missed")));
}

// A gap of 40 seconds leaves everything less than a minute late, so tasks and commands are all
// made up for. Films can't be: of those at 13:00:20 and 13:00:30 and the advert at 13:00:05, only
// the last film is shown.
TEST_F(Schedule, AProcessThatStoodStillForLessThanAMinuteStartsOnlyTheLastItemAndRunsAllCommands) {
    for (const char* inside : {"no item", "the first item", "the last item"}) {
        SCOPED_TRACE(std::string(inside) + " is in a nested list");
        ScheduledPass list;
        list.SetClock("13:00:00");
        const ComPtr<IZItem> film = list.Add("red");
        ComPtr<IZItem> advert;
        film.As<IZBreaks>()->BreaksAdd(0, nullptr, BStr(MakeClip({.frames = 250})), u"in=8 out=8.2", advert.Put());
        list.StartAt(advert, "13:00:05");
        const ComPtr<IZPlaylist> outer = list.playlist;
        for (const std::string place : {"the first item", "the last item"}) {
            const bool isLast = place == "the last item";
            // The place is compared with the case's name. "no item" matches neither, and so both
            // films stay in the outer list.
            if (place == inside) list.playlist = list.Add("", "playlist").As<IZPlaylist>();
            list.StartAt(list.AddPictures(isLast ? 100 : 0, isLast ? 110 : 10), isLast ? "13:00:30" : "13:00:20");
            list.playlist = outer;
            list.AddGain(isLast ? "13:00:31" : "13:00:21");
        }
        for (const char* time : {"13:00:10", "13:00:30"}) list.Task(time, "task");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(3);
        StandStill(40 * kSecond);
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "100-109");
        EXPECT_THAT(list.record.Events(), Contains("task").Times(2));
        // Both gains have run, the one between the two films included, although the film before it
        // was passed over.
        EXPECT_THAT(list.record.Events(), Contains("gain -6").Times(2));
    }
}

// Each list has its own scheduler, so either may be the first to see it.
TEST_F(Schedule, AClockSetForwardsStartsTheLastItemThoughOneIsInANestedList) {
    for (int round = 0; round < 4; ++round) {
        const bool isLastInside = round % 2 != 0;
        SCOPED_TRACE(isLastInside ? "the last one is inside" : "the first one is inside");
        ScheduledPass list;
        list.Add("red");
        const ComPtr<IZPlaylist> outer = list.playlist;
        for (const bool isLast : {false, true}) {
            if (isLast == isLastInside) list.playlist = list.Add("", "playlist").As<IZPlaylist>();
            list.StartAt(list.AddPictures(isLast ? 100 : 0, isLast ? 110 : 10), isLast ? "13:00:00" : "12:40:00");
            list.playlist = outer;
        }
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(3);
        list.SetClock("13:10:00");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "100-109");
    }
}

// Before the scheduler has seen that.
TEST_F(Schedule, AnItemBeginsOnceThoughTheListComesToItAsTheClockIsSet) {
    for (const std::string place : {"in the list", "in a nested list", "once more"}) {
        SCOPED_TRACE(place);
        const bool repeats = place == "once more";
        ScheduledPass list;
        list.FreezeClock("12:59:59.500");
        list.Set("loop", repeats ? "true" : "false");
        if (!repeats) list.AddPictures(0, 5);
        const ComPtr<IZPlaylist> outer = list.playlist;
        if (place == "in a nested list") list.playlist = list.Add("", "playlist").As<IZPlaylist>();
        const ComPtr<IZItem> film = list.AddPictures(100, 115);
        list.playlist = outer;
        ComPtr<IZItem> advert;
        film.As<IZBreaks>()->BreaksAdd(0, nullptr, BStr(MakeClip({.frames = 250})), u"in=8 out=8.2", advert.Put());
        for (const ComPtr<IZItem>& item : {advert, film}) list.StartAt(item, "13:00:00");
        // Fetching a picture without waiting fails as long as the advert isn't open. The clock
        // stands half a second before the time, and the loop ends when the scheduler has opened it
        // ahead.
        ComPtr<IZFrame> frame;    // the schedule opens it
        while (FAILED(advert.As<IZObject>()->ObjectFrameGet(frame.Put(), u"max_wait=0"))) std::this_thread::yield();

        list.listener->onEvent = [&, isSet = false](const std::string& event) mutable {
            // The end of a film is the moment before the turn, and the clock is set there, once.
            // When the film is to be repeated, the end of the advert switches the loop off so that
            // the list can finish.
            if (event == "EOF" && !std::exchange(isSet, true)) list.SetClock("13:00:01");
            if (event == "break-done") list.Set("loop", "false");
        };
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), repeats ? "100-114 200-204 100-114" : "0-4 200-204 100-114");
    }
}

// The list doesn't loop, and nothing stands behind the awaited film. Skipping it would mean going
// back to the first one, so it stops with the awaited film at index 1 and plays that at its time.
TEST_F(Schedule, DoesNotSkipBackInAListThatEnds) {
    Set("loop", "false");
    Set("object::schedule_waitstart", "skip");
    AddPictures(0, 5);
    StartAt(AddPictures(10, 15), "13:00:00");
    ASSERT_EQ(Start(), S_OK);
    WaitForState(eZS_Stopped);
    EXPECT_EQ(Index(), 1);
    SetClock("13:00:00");
    record.WaitForEvent("EOL");
    EXPECT_EQ(Pictures(), "0-4 10-14");
}

TEST_F(Schedule, PlaysABreakAtItsTimeOfDay) {
    Set("loop", "false");
    Set("rate_control", "1");
    const std::string clip = MakeClip({.frames = 250});
    const std::string film = "<list><file path='" + clip + "' out='9'><breaks><file path='" + clip +
                             "' in='9.6' out='9.8' break_time='13:00:00'/><command break_time='13:00:00'>mark</command>"
                             "</breaks></file></list>";
    ASSERT_EQ(playlist->PlaylistAdd(nullptr, BStr(film)), S_OK);
    ASSERT_EQ(Start(), S_OK);
    WaitForPicture(5);
    SetClock("13:00:00");
    record.WaitForEvent("mark");
    record.WaitForEvent("break-done");
    // Waits for a picture of the film itself, below 240, behind the break. Before that there would
    // be no number for the text to go on with.
    record.WaitUntil([](auto& entries) { return entries.back().event.empty() && entries.back().number < 240; });
    int last = 0, next = 0;
    ASSERT_EQ(std::sscanf(Pictures().c_str(), "0-%d 240-244 %d-", &last, &next), 2) << Pictures();
    EXPECT_EQ(next, last + 1);
    EXPECT_THAT(record.Events(), testing::Contains("mark").Times(1));
}

// The film and two of its breaks have the same time, and one break is a second earlier. When the
// film starts its breaks of that time come first. The earlier one isn't shown, as its moment fell
// when the film wasn't on air.
TEST_F(Schedule, PlaysTheBreaksThatHaveTheTimeOfTheirFilm) {
    for (const std::string before : {"a film", "a wait", "nothing"}) {
        SCOPED_TRACE(before);
        ScheduledPass list;
        const std::string clip = MakeClip({.frames = 250});
        list.AddPictures(0, before == "a film" ? 90 : 5);
        const ComPtr<IZItem> film = list.Add(clip, "in=4 out=4.2");
        list.StartAt(film, "13:00:00");
        ComPtr<IZItem> mark;
        film.As<IZBreaks>()->BreaksCommandAdd(0, u"mark", nullptr, nullptr, mark.Put());
        list.StartAt(mark, "13:00:00");
        for (const auto& [range, time] : {std::pair{u"in=8 out=8.2", "13:00:00"}, {u"in=9 out=9.2", "12:59:59"}}) {
            ComPtr<IZItem> advert;
            film.As<IZBreaks>()->BreaksAdd(0, nullptr, BStr(clip), range, advert.Put());
            list.StartAt(advert, time);
        }
        // Three ways to come to the start: another film of 3.6 seconds is cut off, the list
        // already waits, or it wasn't started at all and the clock does it.
        if (before != "nothing") list.Start();
        if (before == "a wait") list.WaitForState(eZS_Stopped);
        if (before == "a film") list.WaitForPicture(5);
        list.SetClock("12:59:58.900");
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Pictures(), testing::EndsWith("200-204 100-104"));
        EXPECT_THAT(list.record.Events(), Contains("mark").Times(1));
    }
}

// The commands stand at the very start of a film and act on it, not on the film before: a seek to
// 4.2 seconds leads to picture 105, and a pause of 0.4 seconds stands on picture 100. Four ways of
// getting to the film have to agree.
TEST_F(Schedule, RunsTheCommandsAtAFilmsVeryStartOnThatFilm) {
    const struct {
        const char* name;
        std::function<void(ScheduledList&, const ComPtr<IZItem>& film)> begin;
    } kWays[] = {
        {"by the clock",
         [](auto& list, auto& film) {
             list.StartAt(film, "13:00:00");
             list.SetClock("13:00:00");
         }},
        {"in its turn", [](auto& list, auto&) { list.playlist->PlaylistPosSet(0, 3.4, 0); }},
        {"a client goes there", [](auto& list, auto&) { list.playlist->PlaylistPosSet(1, 0, 0); }},
        {"a client starts it", [](auto&, auto& film) { film->FilePlayStart(); }},
    };
    for (const auto& [name, begin] : kWays)
        for (const std::string command : {"seek", "pause"}) {
            SCOPED_TRACE(command + ", " + name);
            ScheduledPass list;
            list.AddPictures(0, 90);
            const ComPtr<IZItem> film = list.AddPictures(100, 110);
            film.As<IZBreaks>()->BreaksCommandAdd(0, BStr(command), command == "seek" ? u"4.2" : u"0.4", nullptr,
                                                  nullptr);
            ASSERT_EQ(list.Start(), S_OK);
            list.WaitForPicture(5);
            begin(list, film);
            list.record.WaitForEvent("EOL");
            EXPECT_THAT(list.Pictures(), testing::EndsWith(command == "seek" ? " 105-109" : " 100-109"));
            const auto frames = list.record.Frames();
            const auto first = std::ranges::count(frames, 100, &Record::Entry::number);
            // A pause repeats picture 100 for about ten pictures; a seek leaves it at once. More
            // than five of them must therefore come with the pause and with nothing else.
            EXPECT_EQ(first > 5, command == "pause");
        }
}

// Though their time comes together, and while an advert or news play or the list pauses.
TEST_F(Schedule, PlaysAllBreaksOfATimeWhole) {
    const std::string clip = MakeClip({.frames = 250});
    for (const std::string_view meanwhile : {"", "advert", "news", "pause"}) {
        SCOPED_TRACE(meanwhile);
        const bool pauses = meanwhile == "pause", hasAdvert = meanwhile == "advert", hasNews = meanwhile == "news";
        ScheduledPass list;
        const ComPtr<IZItem> film = list.Add(clip, "out=3");
        auto addBreak = [&](double time, const char16_t* range) {
            ComPtr<IZItem> item;
            film.As<IZBreaks>()->BreaksAdd(time, nullptr, BStr(clip), range, item.Put());
            return item;
        };
        for (const char16_t* range : {u"in=8 out=8.2", u"in=8.4 out=8.6"}) list.StartAt(addBreak(0, range), "13:00:00");
        if (hasAdvert) addBreak(0.4, u"in=4 out=5");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(5);
        if (hasNews) film->FileNameSet(BStr(clip), u"change_type=break in=4 out=5");
        if (hasAdvert || hasNews) list.WaitForPicture(102);
        if (pauses) list.file->FilePlayPause(0);
        // The task has the breaks' time. Once it has been heard the moment has been seen, so the
        // paused list can be started again without the breaks being due only later.
        list.Task("13:00:00", "mark");
        list.SetClock("13:00:00");
        list.record.WaitForEvent("mark");
        if (pauses) list.Start();
        list.record.WaitForEvent("EOL");
        // One that opens late on a slow machine comes after some more of the film.
        for (const std::string part : {" 200-204 ", " 210-214 ", hasAdvert || hasNews ? " 100-124 " : " "})
            EXPECT_THAT(list.Pictures(), testing::HasSubstr(part));
    }
}

// A film that starts later than they do takes the air from theirs.
TEST_F(Schedule, PlaysTheLastOfTheBreaksThatTheClockPassesOver) {
    const std::string clip = MakeClip({.frames = 250});
    for (const bool isFilmLater : {false, true}) {
        SCOPED_TRACE(isFilmLater);
        ScheduledPass list;
        const ComPtr<IZBreaks> breaks = list.AddPictures(0, 90).As<IZBreaks>();
        const ComPtr<IZItem> next = list.AddPictures(150, 155);
        const auto addBreaks = [&](const char* time, const char16_t* range, const char16_t* command) {
            ComPtr<IZItem> advert, mark;
            breaks->BreaksAdd(0, nullptr, BStr(clip), range, advert.Put());
            breaks->BreaksCommandAdd(0, command, nullptr, nullptr, mark.Put());
            for (const ComPtr<IZItem>& item : {advert, mark}) list.StartAt(item, time);
        };
        addBreaks("12:30:00", u"in=4 out=4.2", u"first");
        addBreaks("12:50:00", u"in=8 out=8.2", u"last");
        if (isFilmLater) list.StartAt(next, "12:55:00");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(5);
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Pictures(),
                    testing::MatchesRegex(isFilmLater ? "0-[0-9]+ 150-154" : "0-[0-9]+ 200-204 [0-9]+-89 150-154"));
        EXPECT_THAT(list.record.Events(), Not(Contains("first")));
        EXPECT_THAT(list.record.Events(), Contains("last").Times(isFilmLater ? 0 : 1));
    }
}

namespace {

// A film of ten seconds with a break by the clock at 13:00:00, the pictures 200 to 204.
struct ListWithTimedBreak : ScheduledList {
    ListWithTimedBreak() {
        Set("loop", "false");
        Set("rate_control", "1");
        film.As<IZBreaks>()->BreaksAdd(0, nullptr, BStr(clip), u"in=8 out=8.2", advert.Put());
        StartAt(advert, "13:00:00");
        EXPECT_EQ(Start(), S_OK);
    }
    // Turns round until the break can give a picture without waiting. The scheduler opens it when
    // its time is near, so the clock has to be close to 13:00:00 before this is called.
    void WaitUntilItIsOpen() {
        ComPtr<IZFrame> frame;
        while (FAILED(advert.As<IZObject>()->ObjectFrameGet(frame.Put(), u"max_wait=0"))) std::this_thread::yield();
    }

    // The order of these members counts: the clip is made first, then added as the film, and the
    // advert stays empty until the constructor's body fills it.
    const std::string clip = MakeClip({.frames = 250});
    const ComPtr<IZItem> film = Add(clip, "out=4");
    ComPtr<IZItem> advert;
};

}    // namespace

// The break falls due while news play. It has to follow them directly, without a picture of the
// film between. If it is moved to another time while it waits for that, it must be dropped,
// although it was due already.
TEST_F(Schedule, NoPictureComesBetweenNewsAndABreakOfATimeInThem) {
    for (const bool hasMoved : {false, true}) {    // to another time, behind the one at which it was due
        ListWithTimedBreak list;
        list.WaitForPicture(5);
        list.film->FileNameSet(BStr(list.clip), u"change_type=break in=4 out=6");
        list.WaitForPicture(102);
        // The clock rests a second before the time until the break is open. Without that, a slow
        // opening could let film pictures in between and hide what is checked here.
        list.FreezeClock("12:59:59");
        list.WaitUntilItIsOpen();
        list.Task("13:00:00", "mark");
        list.SetClock("13:00:00");
        list.record.WaitForEvent("mark");
        if (hasMoved) list.StartAt(list.advert, "14:00:00");
        list.record.WaitForEvent("EOL");
        const std::string shown = list.Pictures();
        int last = 0, next = 0;
        // Pictures 100 to 149 are the news and 200 to 204 the break. Both numbers around them are
        // read from the text so that the film can be checked to go on without a gap.
        const char* const wanted = hasMoved ? "0-%d 100-149 %d-99" : "0-%d 100-149 200-204 %d-99";
        ASSERT_EQ(std::sscanf(shown.c_str(), wanted, &last, &next), 2) << shown;
        EXPECT_EQ(next, last + 1);
    }
}

// The break is opened while the list runs backwards, which may place it at its end. Then the list
// turns forwards again. At its time the break still has to show 200 to 204 and not begin with its
// last picture.
TEST_F(Schedule, ABreakBeginsAtItsStartThoughTheListHasTurnedRoundSinceItIsOpen) {
    ListWithTimedBreak list;
    list.WaitForPicture(25);
    list.file->FileRateSet(-1);
    list.FreezeClock("12:59:59");
    list.WaitUntilItIsOpen();
    list.file->FileRateSet(1);
    list.FreezeClock("13:00:00");
    list.record.WaitForEvent("EOL");
    EXPECT_THAT(list.Pictures(), testing::HasSubstr(" 200-204 "));
}

TEST_F(Schedule, ABreakAtItsTimeOfDayLeavesTheListWhereItIs) {
    for (const bool isNested : {false, true}) {
        ScheduledPass list;
        const std::string clip = MakeClip({.frames = 250});
        ComPtr<IZItem> film = list.Add(isNested ? "" : clip, isNested ? "playlist" : "out=4"), advert;
        // The name film is used for both: it first means the nested list, on which the clip is
        // added, and then takes the clip. The break below thus hangs on the inner film.
        if (isNested) film.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(clip), u"out=4", nullptr, film.Put());
        film.As<IZBreaks>()->BreaksAdd(0, nullptr, BStr(clip), u"in=8 out=9", advert.Put());
        list.StartAt(advert, "13:00:00");
        list.file->FileInOutSet(0, 1.2);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(8);
        list.SetClock("13:00:00");
        list.WaitForPicture(210);
        double time = 0;
        list.playlist->PlaylistPosGet(nullptr, nullptr, &time, nullptr);
        list.record.WaitForEvent("EOL");
        int last = 0, next = 0;
        ASSERT_EQ(std::sscanf(list.Pictures().c_str(), "0-%d 200-224 %d-29", &last, &next), 2) << list.Pictures();
        EXPECT_EQ(next, last + 1);
        EXPECT_NEAR(time, last / 25.0, 0.001);
    }
}

// It is off air with the list around it.
TEST_F(Schedule, ABreakInsideANestedListWaitsWhileTheOuterOneDoesNotPlay) {
    for (const std::string_view meanwhile : {"pause", "stop", "advert"}) {
        SCOPED_TRACE(meanwhile);
        ScheduledPass list;
        const std::string clip = MakeClip({.frames = 250});
        const ComPtr<IZItem> nested = list.Add("", "playlist");
        ComPtr<IZItem> film, advert;
        nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(clip), u"out=2", nullptr, film.Put());
        film.As<IZBreaks>()->BreaksAdd(0, nullptr, BStr(clip), u"in=8 out=8.2", advert.Put());
        list.StartAt(advert, "13:00:00");
        if (meanwhile == "advert") nested.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(clip), u"in=4 out=5", nullptr);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(meanwhile == "advert" ? 105 : 5);
        if (meanwhile == "pause") list.file->FilePlayPause(0);
        if (meanwhile == "stop") list.file->FilePlayStop(0);
        list.Task("13:00:00", "mark");
        list.SetClock("13:00:00");
        list.record.WaitForEvent("mark");
        if (meanwhile != "advert") {
            // A pause or stop is watched for 0.2 seconds behind the time, in which no picture of
            // the break may appear. The advert ends by itself, so it needs neither this nor the
            // start.
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
            EXPECT_THAT(list.Pictures(), testing::Not(testing::HasSubstr("200")));
            list.Start();
        }
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Pictures(), testing::AllOf(testing::HasSubstr(" 200-204 "), testing::EndsWith("-49")));
    }
}

// A long break, pictures 100 to 199, covers the nested list when a film inside it has its start.
// That start must not wait behind the break: the film cuts in before picture 190.
TEST_F(Schedule, AFilmInANestedListStartsThoughABreakOfItsItemPlays) {
    const std::string clip = MakeClip({.frames = 250});
    for (const bool isDeep : {false, true}) {
        SCOPED_TRACE(isDeep);
        ScheduledPass list;
        const ComPtr<IZItem> item = list.Add("", "playlist");
        item.As<IZBreaks>()->BreaksAdd(0.2, nullptr, BStr(clip), u"in=4 out=8", nullptr);
        auto films = item.As<IZPlaylist>();
        if (isDeep) {
            ComPtr<IZItem> inside;
            films->PlaylistAdd(nullptr, u"", u"playlist", nullptr, inside.Put());
            films = inside.As<IZPlaylist>();
        }
        ComPtr<IZItem> film;
        films->PlaylistAdd(nullptr, BStr(clip), u"out=1");
        films->PlaylistAdd(nullptr, BStr(clip), u"in=8 out=8.4", nullptr, film.Put());
        list.StartAt(film, "13:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(110);
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        int last = 0;
        ASSERT_EQ(std::sscanf(list.Pictures().c_str(), "0-%*d 100-%d 200-209", &last), 1) << list.Pictures();
        EXPECT_LT(last, 190);
    }
}

// The feed that such a list begins with isn't to be shown.
TEST_F(Schedule, AFilmInANestedListStartsThoughAFeedBeforeItIsSilent) {
    const std::string clip = MakeClip({.frames = 250});
    for (const bool isDeep : {false, true}) {
        SCOPED_TRACE(isDeep);
        ScheduledPass list;
        list.Add(clip);
        SilentBlock block(list, isDeep, nolvaret::Pictures(200, 209));
        list.StartAt(block.film, "13:00:00");
        list.SetClock("12:59:58");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        int last = 0, first = 0;
        EXPECT_EQ(std::sscanf(list.Pictures().c_str(), "0-%d %d-109 200-209", &last, &first), 2) << list.Pictures();
        EXPECT_LT(last, 249);
        EXPECT_EQ(first, 100);
    }
}

// Three ways for an inner film to be left out: one at the end waits under the skip rule, one at
// the start of a list inside does, or one is skipped while it is stopped. Each time the list has
// to go on with what is left and never stand still.
TEST_F(Schedule, ANestedListLeavesOutWhatIsToBeSkipped) {
    const std::string clip = MakeClip({.frames = 50});
    enum { WaitsAtEnd, WaitsAtStartInside, SkippedInAStop };
    for (const auto& [which, pictures] : {std::pair(WaitsAtEnd, "30-34 0-4 20-24"),
                                          {WaitsAtStartInside, "30-34 10-14 20-24"},
                                          {SkippedInAStop, "30-34 0-2 10-14 20-24"}}) {
        SCOPED_TRACE(which);
        ScheduledList list;
        list.Set("loop", "false");
        list.AddPictures(30, 35);
        const ComPtr<IZItem> item = list.Add("", "playlist");
        auto films = item.As<IZPlaylist>();
        ComPtr<IZItem> inside, first, second;
        if (which == WaitsAtStartInside) {
            films->PlaylistAdd(nullptr, u"", u"playlist", nullptr, inside.Put());
            films = inside.As<IZPlaylist>();
        }
        films->PlaylistAdd(nullptr, BStr(clip), u"out=0.2", nullptr, first.Put());
        films->PlaylistAdd(nullptr, BStr(clip), u"in=0.4 out=0.6", nullptr, second.Put());
        list.AddPictures(20, 25);
        const ComPtr<IZItem>& waiting = which == WaitsAtEnd ? second : first;
        if (which != SkippedInAStop) {
            list.StartAt(waiting, "20:00:00");
            waiting.As<IZProps>()->PropsSet(u"schedule_waitstart", u"skip");
        }
        list.listener->onFrame = [&, which = which](const Record::Entry& frame) {
            // The list is stopped from another thread, and this one waits until that is done, so
            // that picture 2 is the last before the stop. The state is asked first because picture
            // 2 can come again while the list stands.
            if (which == SkippedInAStop && frame.number == 2 && list.State() == eZS_Running)
                std::async(std::launch::async, [&] { list.file->FilePlayStop(0); }).get();
        };
        ASSERT_EQ(list.Start(), S_OK);
        if (which == SkippedInAStop) {
            list.WaitForState(eZS_Stopped);
            first.As<IZProps>()->PropsSet(u"skip", u"true");
            ASSERT_EQ(list.Start(), S_OK);
        }
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), pictures);
    }
}

// One in front of the chain that comes as an item of that does, and the one that a chain begins with, though late.
TEST_F(Schedule, AnAutomaticTimeCostsNoItemWithATimeOfItsOwn) {
    for (const bool isLate : {false, true}) {
        SCOPED_TRACE(isLate);
        ScheduledPass list;
        list.AddPictures(150, 200);
        const ComPtr<IZItem> own = list.AddPictures(100, isLate ? 150 : 110),
                             leader = isLate ? own : list.AddPictures(0, 25), follower = list.AddPictures(200, 210);
        follower->ItemStartTimeSet(nullptr, eZST_Auto);
        if (!isLate) {
            list.StartAt(own, "13:00:01");
            list.StartAt(leader, "13:00:00");
        }
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(152);
        list.SetClock("13:00:00");
        // The film gets a start one second in the past, so it comes in its turn behind the one on
        // air. Its follower's time, two seconds later, arrives long before it has finished.
        if (isLate) list.StartAt(own, "12:59:59");
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Pictures(), testing::HasSubstr(isLate ? "150-199 100-149 200-209" : " 100-109 "));
    }
}

// A command in the chain skips most of the film behind it, and the follower has to count what
// remains: 1 second, 0.4 for pictures 150 to 159, and 0.4 for 40 to 49 make 13:00:01.800.
TEST_F(Schedule, AnAutomaticItemFollowsAtOnceBehindWhatACommandHasSkipped) {
    for (const bool isNested : {false, true})
        for (const auto& [name, param, time] :
             {std::tuple(u"skip", u"time", u"1.6"), {u"seek_list", u"pos", isNested ? u"2" : u"3"}}) {
            SCOPED_TRACE(testing::Message() << BStr(name).Utf8() << (isNested ? " in a nested list" : ""));
            ScheduledPass list;
            list.SetClock("13:00:00");
            list.StartAt(list.AddPictures(100, 125), "13:00:00");
            const ComPtr<IZPlaylist> outer = list.playlist;
            if (isNested) list.playlist = list.Add("", "playlist").As<IZPlaylist>();
            list.AddPictures(150, 160);
            ComPtr<IZItem> command;
            list.playlist->PlaylistCommandAdd(name, u"9", nullptr, nullptr, command.Put());
            list.AddPictures(0, 50);
            list.playlist = outer;
            const ComPtr<IZItem> next = list.AddPictures(200, 210);
            next->ItemStartTimeSet(nullptr, eZST_Auto);
            // The parameter that decides where the command leads is set after the follower has got
            // its automatic start. The change has to reach its time, through the nested list too.
            command.As<IZProps>()->PropsSet(param, time);
            for (int left = 2000; left > 0 && StartOf(next) != "auto 13:00:01.800"; --left)    // it hears of it later
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            EXPECT_EQ(StartOf(next), "auto 13:00:01.800");
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForEvent("EOL");
            EXPECT_EQ(list.Pictures(), "100-124 150-159 40-49 200-209");
            // Fewer than 20 pictures without a number mean that the list hardly stood. Counting
            // the skipped part as well would have held the follower back for 1.6 seconds, about 40
            // pictures.
            EXPECT_LT(std::ranges::count(list.record.Frames(), -1, &Record::Entry::number), 20);    // of the background
        }
}

// The in point takes off the beginning of the list, so the automatic times have to shrink with it.
// At 1.6 seconds ten pictures of the first film are left, 0.4 seconds. At 2.4 seconds the first is
// gone and the second begins with picture 110.
TEST_F(Schedule, AnAutomaticItemFollowsAtOnceBehindWhatTheInPointHasLeftOut) {
    const struct {
        double in;
        bool isNested;
        const char *times, *pictures, *listStart;
    } cases[] = {{1.6, false, "auto 13:00:00.400 auto 13:00:01.400", "40-49 100-124 200-209", "off 14:00:01.600"},
                 {1.6, true, "auto 13:00:00.400 auto 13:00:01.400", "40-49 100-124 200-209", "off 14:00:01.600"},
                 {2.4, false, "auto 13:00:00 auto 13:00:00.600", "110-124 200-209", "off 14:00:02.400"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.in << (c.isNested ? " of a nested list" : ""));
        ScheduledPass list;
        const ComPtr<IZPlaylist> outer = list.playlist;
        const ComPtr<IZItem> nested = c.isNested ? list.Add("", "playlist") : nullptr;
        if (nested) list.playlist = nested.As<IZPlaylist>();
        const ComPtr<IZItem> first = list.AddPictures(0, 50), second = list.AddPictures(100, 125);
        list.playlist = outer;
        const ComPtr<IZItem> third = list.AddPictures(200, 210);
        list.StartAt(first, "13:00:00");
        for (const ComPtr<IZItem>& item : {second, third}) item->ItemStartTimeSet(nullptr, eZST_Auto);
        ASSERT_EQ((nested ? nested.As<IZFile>() : list.file)->FileInOutSet(c.in, 0), S_OK);
        EXPECT_EQ(StartOf(second) + " " + StartOf(third), c.times);
        list.SetClock("12:59:59.500");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), c.pictures);
        EXPECT_LT(std::ranges::count(list.record.Frames(), -1, &Record::Entry::number), 5);    // of the background

        // Now the times are counted backwards from the third film at 14:00:03. In front of it lie
        // 0.4 and 1 seconds, so the list begins at 14:00:01.600, or at 14:00:02.400 when only 0.6
        // seconds of the second are left.
        first->ItemStartTimeSet(nullptr, eZST_Off);
        list.StartAt(third, "14:00:03");
        EXPECT_EQ(StartOf(nested ? nested : first), c.listStart);
    }
}

// None of that plays before the next pass, so only there it takes time.
TEST_F(Schedule, AnAutomaticItemFollowsAtOnceWhateverChangesBehindTheListsPlace) {
    struct Programme : ScheduledPass {
        ComPtr<IZItem> first = AddPictures(0, 10), second, third;
    };
    // The new film goes in at index 1, directly behind the first one or the first inner film. At
    // the time of the change the list has passed that place.
    static constexpr auto insert = [](const ComPtr<IZPlaylist>& list) {
        int32_t index = 1;
        list->PlaylistAdd(nullptr, u"red", u"out=4", &index, nullptr);
    };
    static constexpr auto addAdvert = [](const ComPtr<IZItem>& item) {
        item.As<IZBreaks>()->BreaksAdd(0.04, nullptr, u"red", u"out=4", nullptr);
    };
    const struct {
        const char* name;
        void (*change)(Programme&);
        // These are the values for most cases. The longer film adds 1.6 seconds instead of 4 to
        // the next pass, and where the film on air is removed the third one counts from the first
        // alone.
        const char *time = "13:00:02.800", *nextPass = "13:00:06.800";
        bool isNested = false;
    } cases[] = {{"a new film", [](Programme& list) { insert(list.playlist); }},
                 {"a film that is moved", [](Programme& list) { list.playlist->PlaylistReorder(3, -2); }},
                 {"a longer film", [](Programme& list) { list.first.As<IZFile>()->FileInOutSet(0, 2); }, "13:00:02.800",
                  "13:00:04.400"},
                 {"an advert", [](Programme& list) { addAdvert(list.first); }},
                 {"an advert in the film on air", [](Programme& list) { addAdvert(list.second); }},
                 {"a film in a nested list", [](Programme& list) { insert(list.second.As<IZPlaylist>()); },
                  "13:00:02.800", "13:00:06.800", true},
                 {"a new film, and the one on air is removed",
                  [](Programme& list) {
                      insert(list.playlist);
                      // The insertion has to come first, while the film on air still marks the
                      // list's place. Then that film goes, and the new one behind that place must
                      // not be taken for its replacement.
                      list.playlist->PlaylistRemove(list.second.Get());
                  },
                  "13:00:00.400", "13:00:04.400"}};
    std::vector<std::unique_ptr<Programme>> lists;
    for (const auto& c : cases) {
        Programme& list = *lists.emplace_back(std::make_unique<Programme>());
        const ComPtr<IZPlaylist> outer = list.playlist;
        if (c.isNested) {
            list.second = list.Add("", "playlist");
            list.playlist = list.second.As<IZPlaylist>();
            list.AddPictures(20, 30);
        }
        const ComPtr<IZItem> film = list.AddPictures(100, c.isNested ? 150 : 160);
        if (!c.isNested) list.second = film;
        list.playlist = outer;
        list.third = list.AddPictures(200, 210);
        list.Add("red", "out=4");
        list.StartAt(list.first, "13:00:00");
        for (const ComPtr<IZItem>& item : {list.second, list.third}) item->ItemStartTimeSet(nullptr, eZST_Auto);
    }
    const auto awaitStart = [&](const ComPtr<IZItem>& item, const std::string& time) {
        for (int left = 2000; left > 0 && StartOf(item) != time; --left)    // the outer list hears of it later
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_EQ(StartOf(item), time);
    };
    // Sets the shared clock once for all the lists, which then start together by the time of their
    // first film.
    lists.front()->SetClock("12:59:59.500");
    for (size_t i = 0; i < lists.size(); ++i) {
        SCOPED_TRACE(cases[i].name);
        lists[i]->WaitForPicture(105);
        cases[i].change(*lists[i]);
        awaitStart(lists[i]->third, "auto " + std::string(cases[i].time));
    }
    for (size_t i = 0; i < lists.size(); ++i) {
        SCOPED_TRACE(cases[i].name);
        Programme& list = *lists[i];
        list.WaitForPicture(209);
        const std::vector<Record::Entry> frames = list.record.Frames();
        const auto last = std::ranges::find(frames, 200, &Record::Entry::number);
        const auto first = std::ranges::find(frames, 100, &Record::Entry::number);
        // Between the first picture 100 and the first picture 200 fewer than 20 without a number
        // may come. A follower that waited for the four added seconds would leave about a hundred.
        EXPECT_LT(std::count_if(first, last, [](const auto& frame) { return frame.number < 0; }), 20);
        // Going back to the start begins the next pass. What was passed over before now lies ahead
        // again, and the third film's time has to grow accordingly.
        EXPECT_EQ(list.playlist->PlaylistPosSet(0, 0, 0), S_OK);
        awaitStart(list.third, "auto " + std::string(cases[i].nextPass));
    }
}

// The file exists when it is added, so its four seconds are counted at first: 0.4 plus 1 plus 4
// makes 13:00:05.400. It is missing when its turn comes, and the follower must move up to
// 13:00:01.400 instead of waiting for it.
TEST_F(Schedule, AnAutomaticItemFollowsAtOnceBehindWhatIsMissing) {
    for (const bool isAdvert : {false, true}) {
        SCOPED_TRACE(isAdvert ? "an advert" : "a film");
        ScheduledPass list;
        list.StartAt(list.AddPictures(0, 10), "13:00:00");
        const ComPtr<IZItem> second = list.AddPictures(100, 125);
        const std::string film = MakeClip({.name = "missing.mkv", .frames = 100});
        if (isAdvert)
            EXPECT_EQ(second.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(film), nullptr, nullptr), S_OK);
        else
            list.Add(film);
        const ComPtr<IZItem> last = list.AddPictures(200, 210);
        for (const ComPtr<IZItem>& item : {second, last}) item->ItemStartTimeSet(nullptr, eZST_Auto);
        EXPECT_EQ(StartOf(last), "auto 13:00:05.400");
        std::filesystem::remove(film);
        list.SetClock("12:59:59.500");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-9 100-124 200-209");
        EXPECT_LT(std::ranges::count(list.record.Frames(), -1, &Record::Entry::number), 40);    // of the background
        EXPECT_EQ(StartOf(last), "auto 13:00:01.400");
    }
}

// The whole nested list is skipped, before or while it waits for its last film. The wait belongs
// to that list and must end with it: the outer list goes on to its third entry without any change
// of the clock.
TEST_F(Schedule, NobodyWaitsInsideAListThatIsToBeSkipped) {
    for (const std::string rule : {"pause-in", "pause-out", "stop"})
        for (const bool waits : {false, true}) {
            SCOPED_TRACE(rule + (waits ? ", skipped in its wait" : ", skipped before"));
            ScheduledPass list;
            list.AddPictures(0, 5);
            const ComPtr<IZItem> nested = list.Add("", "playlist");
            nested.As<IZProps>()->PropsSet(u"object::schedule_waitstart", BStr(rule));
            const ComPtr<IZPlaylist> outer = std::exchange(list.playlist, nested.As<IZPlaylist>());
            list.AddPictures(5, 15);
            list.StartAt(list.AddPictures(30, 35), "13:00:00");
            list.playlist = outer;
            list.AddPictures(40, 45);
            ASSERT_EQ(list.Start(), S_OK);
            list.WaitForPicture(waits ? 14 : 6);
            if (waits) list.record.WaitForFrames(list.record.Frames().size() + 10);
            nested.As<IZProps>()->PropsSet(u"skip", u"true");
            list.record.WaitForEvent("EOL");
            EXPECT_THAT(list.Pictures(), testing::MatchesRegex("0-14( 30)? 40-44"));
        }
}

// The list runs backwards out of the third film into the end of the second, picture 124, and then
// turns round. The place at which the film waits is thus its end, but at its time it has to begin
// with picture 100.
TEST_F(Schedule, AnItemBeginsAtItsStartThoughTheListCameToItBackwards) {
    ScheduledPass list;
    list.AddPictures(0, 25);
    const ComPtr<IZItem> awaited = list.AddPictures(100, 125);
    list.AddPictures(200, 225);
    list.StartAt(awaited, "13:00:00");
    awaited.As<IZProps>()->PropsSet(u"schedule_waitstart", u"pause-in");
    ASSERT_EQ(list.playlist->PlaylistPosSet(2, 0.2, 0), S_OK);
    ASSERT_EQ(list.Start(), S_OK);
    list.WaitForPicture(206);
    list.file->FileRateSet(-1);
    list.WaitForPicture(124);
    list.file->FileRateSet(1);
    list.SetClock("13:00:00");
    list.record.WaitForEvent("EOL");
    EXPECT_THAT(list.Pictures(), testing::EndsWith(" 100-124 200-224"));
}

// While the list pauses on the awaited film a client stops it. The picture already shown must not
// count as played: at the time the film begins with 10 again, and news that it was given come in
// front of it even if they had begun.
TEST_F(Schedule, AnItemThatItPausesOnPlaysWholeThoughTheListIsStoppedBeforeItsTime) {
    enum Shown { Item, ItemWithNews, News };
    for (const Shown shown : {Item, ItemWithNews, News}) {
        SCOPED_TRACE(shown);
        const bool hasNews = shown != Item;
        ScheduledPass list;
        list.Set("object::schedule_waitstart", "pause-in");
        list.AddPictures(0, 5);
        const ComPtr<IZItem> awaited = list.AddPictures(10, 20);
        list.StartAt(awaited, "13:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(10);
        if (hasNews) awaited->FileNameSet(BStr(MakeClip({.frames = 50})), u"change_type=break in=0.8 out=1");
        if (shown == News) list.WaitForPicture(20);
        list.file->FilePlayStop(0);
        // The first picture and the news have been shown once before this. Forgetting them leaves
        // only what is played behind the stop.
        list.record.Forget();
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex(hasNews ? "20-24 1[01]-19" : "10-19"));
    }
}

// The list is turned backwards in its wait. At the time the awaited film still plays, now from its
// last picture 104 to 100, and then the list goes back through the film before it.
TEST_F(Schedule, AnItemPlaysWholeThoughTheListTurnsRoundWhileItWaitsForIt) {
    for (const std::string rule : {"pause-in", "pause-out", "stop"}) {
        SCOPED_TRACE(rule);
        ScheduledPass list;
        list.Set("object::schedule_waitstart", rule);
        list.AddPictures(0, 3);
        list.StartAt(list.AddPictures(100, 105), "13:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(rule == "stop" ? eZS_Stopped : eZS_Paused);
        list.file->FileRateSet(-1);
        list.SetClock("12:59:59.600");
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Pictures(), testing::EndsWith(" 104 103 102 101 100 2 1 0"));
    }
}

// The wait is inside a nested list, but the direction is changed on the outer one. The inner film
// must take up that direction and start from the matching end, also if the outer list has been
// turned twice and runs forwards again.
TEST_F(Schedule, AnItemOfANestedListPlaysWholeThoughTheListAroundItTurnsRoundInItsWait) {
    for (const std::string rule : {"stop", "pause-out", "pause-in"}) {
        for (const bool isBack : {false, true}) {    // by then
            SCOPED_TRACE(rule + (isBack ? ", back again" : ""));
            ScheduledPass list;
            list.AddPictures(0, 3);
            const ComPtr<IZItem> nested = list.Add("", "playlist");
            nested.As<IZProps>()->PropsSet(u"object::schedule_waitstart", BStr(rule));
            ComPtr<IZItem> film;
            nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(MakeClip({.frames = 250})), u"in=4 out=4.2", nullptr,
                                                 film.Put());
            list.StartAt(film, "13:00:00");
            ASSERT_EQ(list.Start(), S_OK);
            list.WaitForState(rule == "stop" ? eZS_Stopped : eZS_Paused);
            list.file->FileRateSet(-1);
            if (isBack) list.file->FileRateSet(1);
            list.SetClock("12:59:59.600");
            list.record.WaitForEvent("EOL");
            EXPECT_THAT(list.Pictures(), testing::EndsWith(isBack ? " 100-104" : " 104 103 102 101 100 2 1 0"));
        }
    }
}

// A client sends the waiting list 0.4 seconds into the nested one, which would be picture 110.
// When the time of the inner film comes, it counts as a start and begins with picture 100.
TEST_F(Schedule, ANestedListBeginsAtItsStartWhereverAClientHasSentIt) {
    ScheduledPass list;
    list.AddPictures(0, 5);
    const ComPtr<IZItem> nested = list.Add("", "playlist");
    ComPtr<IZItem> film;
    nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(MakeClip({.frames = 250})), u"in=4 out=5", nullptr, film.Put());
    list.StartAt(film, "13:00:00");
    ASSERT_EQ(list.Start(), S_OK);
    list.WaitForState(eZS_Stopped);
    EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0.4, 0), S_OK);
    list.SetClock("13:00:00");
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.Pictures(), "0-4 100-124");
}

// A live feed has a start time as a break, as an item or inside a nested list. It can't be opened
// like a file and begins anew with each connection, so the pictures are checked only for their
// kind: numbers below 100 follow the film, and behind a break the film returns.
TEST_F(Schedule, AFeedPlaysAtItsTime) {
    for (const std::string_view place : {"break", "item", "nested list"}) {
        SCOPED_TRACE(place);
        const bool isBreak = place == "break";
        stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50})), false);
        ScheduledPass list;
        const ComPtr<IZItem> film = list.Add(MakeClip({.frames = 250}), "in=4 out=8");
        ComPtr<IZItem> feed;
        if (isBreak) {
            film.As<IZBreaks>()->BreaksAdd(0, nullptr, BStr(sender.Url()), u"duration=1", feed.Put());
        } else {
            list.Add(MakeClip({.frames = 250}), "in=8 out=8.2");
            feed = place == "item" ? list.Add(sender.Url(), "duration=1") : list.Add("", "playlist");
            if (place != "item") feed.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(sender.Url()), u"duration=1");
        }
        ASSERT_EQ(list.StartAt(feed, "13:00:00"), S_OK);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(110);
        list.SetClock("12:59:59");
        list.record.WaitForEvent("EOL");
        // The sender's two seconds begin anew whenever it is connected to.
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex("100-1..( [0-9][0-9]?(-[0-9][0-9]?)?)+" +
                                                           std::string(isBreak ? " 1..-199" : "")));
    }
}

// The awaited entry refers to another list by name, which has been closed or no longer moves when
// its time comes. The film on air must not suffer: its pictures 50 to 199 all come, and then the
// list goes on behind the failed entry.
TEST_F(Schedule, AListByNameThatHasGoneOrHangsCutsNothingOff) {
    for (const bool hangs : {false, true}) {
        SCOPED_TRACE(hangs);
        // The latches are declared before the studio list, whose handler uses them, so they are
        // destroyed after it.
        std::latch hasHung{1}, isOver{1};
        TestList studio;
        studio.object->ObjectNameSet(hangs ? u"studio that hangs" : u"studio that goes");
        studio.Set("rate_control", "1");
        studio.Add("blue");
        studio.listener->onFrame = [&, shown = 0](const Record::Entry&) mutable {
            // Counts the pictures of the other list and acts at the fiftieth. In the hanging case
            // the handler then doesn't return, which holds that list in place until the end of the
            // round.
            if (++shown != 50) return;
            hasHung.count_down();
            if (hangs) isOver.wait();
        };
        ScheduledPass list;
        list.Set("object::background", "");
        ASSERT_EQ(studio.Start(), S_OK);
        list.Add(MakeClip({.frames = 250}), "in=2 out=8");
        const ComPtr<IZItem> feed =
            list.Add(hangs ? "nr://studio that hangs" : "nr://studio that goes", "duration=1 read_url.max_wait=300");
        list.AddPictures(0, 5);
        ASSERT_EQ(list.StartAt(feed, "13:00:00"), S_OK);
        ASSERT_EQ(list.Start(), S_OK);
        hasHung.wait();
        if (!hangs) studio.Close();
        list.SetClock("12:59:59.500");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "50-199 0-4");
        // Lets the handler go, if it waits, before the studio list is destroyed. Otherwise that
        // list could be asked to end while it is still held inside its own handler.
        isOver.count_down();
    }
}

// The sender closes the connection after two seconds while the list waits for the feed's time. The
// list has to call again each time so that the feed is there when it is due, and without telling a
// failure.
TEST_F(Schedule, CallsAFeedAgainThatHangsUpWhileTheListWaits) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50})));
    sender.seconds = 2;
    Set("loop", "false");
    Set("rate_control", "1");
    Set("object::background", "blue");
    AddPictures(0, 5);
    const ComPtr<IZItem> feed = Add(sender.Url(), "duration=0.4");
    ASSERT_EQ(StartAt(feed, "13:00:00"), S_OK);
    ASSERT_EQ(Start(), S_OK);
    WaitForState(eZS_Stopped);
    // Two more callers than at the beginning of the wait mean that at least one connection ended
    // and was replaced while the list was standing.
    for (const int before = sender.Callers(); sender.Callers() < before + 2;) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    SetClock("12:59:59");
    record.WaitForEvent("EOL");
    EXPECT_THAT(record.Events(), Not(Contains(testing::StartsWith("openfailed"))));
}

// Its sender refuses all calls ahead of its time, and the first one behind it.
TEST_F(Schedule, AFeedComesThatIsThereShortlyBehindItsTime) {
    const std::string signal = ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300}));
    std::atomic<bool> isDue = false;
    stream_server::Server sender("", true, [&, refusals = 0](const std::string&) mutable {
        // The refusals are counted only once the feed is due, since the second condition isn't
        // looked at before. The first call from then on is still refused, and the next one gets
        // the signal.
        return isDue && ++refusals > 1 ? "HTTP/1.0 200 OK\r\n\r\n" + signal : "HTTP/1.0 404 Not Found\r\n\r\n";
    });
    Set("loop", "false");
    Set("rate_control", "1");
    Set("object::file.check_at_add", "false");
    Add("blue", "duration=60");
    ASSERT_EQ(StartAt(Add(sender.Url("http"), "duration=0.4"), "13:00:00"), S_OK);
    ASSERT_EQ(Start(), S_OK);
    sender.WaitForCaller();
    SetClock("13:00:00");
    isDue = true;
    record.WaitForEvent("EOL");
    EXPECT_THAT(Pictures(), testing::StartsWith("3"));
    // The first item would last 60 seconds, 1500 pictures. Fewer than 1400 in all show that the
    // feed came in before it had ended.
    EXPECT_LT(record.Frames().size(), 1400);    // it has cut the first item off
}

// Its sender answers long after its time, and its buffer fills from then on.
TEST_F(Schedule, AFilmRunsUpToTheFirstPictureOfALateFeed) {
    const std::string signal = ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 100, .firstNumber = 300}));
    std::latch isBack{1};
    stream_server::Server sender("", true, [&](const std::string&) {
        isBack.wait();
        return "HTTP/1.0 200 OK\r\n\r\n" + signal;
    });
    sender.seconds = 4;
    Set("loop", "false");
    Set("rate_control", "1");
    Set("object::file.check_at_add", "false");
    Add(MakeClip({.frames = 300}));
    StartAt(Add(sender.Url("http"), "duration=0.4 read_url.max_wait=3600000 open_url.max_wait=3600000"), "12:00:01");
    ASSERT_EQ(Start(), S_OK);
    // The feed was due one second in, and by picture 110 more than four have gone. The film is
    // still on air at that point, which is itself part of what is checked.
    WaitForPicture(110);
    isBack.count_down();
    record.WaitForEvent("EOL");
    const std::vector<Record::Entry> frames = record.Frames();
    const auto feed = std::ranges::find_if(frames, [](const auto& frame) { return frame.number >= 300; });
    ASSERT_NE(feed, frames.end());
    const int last = std::prev(feed)->number;
    // Counts how often the last film picture was put out. Up to five are allowed for the change; a
    // film that stopped while the buffer filled would show many more.
    EXPECT_LE(std::count_if(frames.begin(), feed, [&](const auto& frame) { return frame.number == last; }), 5);
}

// Under the skip rule both films have times, so behind the first there is nothing that may play,
// and the list stops in front of the second. Then a film on air is removed under pause-out, which
// leaves no picture to stay on, and the list pauses at index 1.
TEST_F(Schedule, WaitsWhenThereIsNothingToSkipToOrToStayOn) {
    Set("object::schedule_waitstart", "skip");
    const ComPtr<IZItem> first = AddPictures(0, 5), second = AddPictures(10, 15);
    StartAt(first, "14:00:00");
    StartAt(second, "13:00:00");
    ASSERT_EQ(Start(), S_OK);
    WaitForState(eZS_Stopped);
    EXPECT_EQ(Index(), 1);
    EXPECT_EQ(Pictures(), "0-4");

    Set("object::schedule_waitstart", "pause-out");
    const ComPtr<IZItem> endless = Add("red", "", 1);
    ASSERT_EQ(endless->FilePlayStart(), S_OK);
    ASSERT_EQ(playlist->PlaylistRemove(endless.Get()), S_OK);
    EXPECT_EQ(State(), eZS_Paused);
    EXPECT_EQ(Index(), 1);

    file->FilePlayStop(0);
    ASSERT_EQ(playlist->PlaylistRemove(second.Get()), S_OK);    // no rule starts a stopped list
    EXPECT_EQ(State(), eZS_Stopped);
}

// The list stands because each film has a time. As soon as one comes that has none, it has to be
// played at once, whether it is new or an old one freed from its time. A missing one changes
// nothing, and the wait goes on to 13:00:00.
TEST_F(Schedule, PlaysWhatComesWhileThereIsNothingToSkipTo) {
    for (const std::string background : {"blue", ""})
        for (const std::string how : {"added", "added while a command is awaited", "added behind a removal",
                                      "freed from its time", "added, but missing"}) {
            SCOPED_TRACE(how + (background.empty() ? ", without a background" : ""));
            ScheduledPass list;
            list.Set("object::schedule_waitstart", "skip");
            list.Set("object::background", background);
            list.Set("object::file.check_at_add", "false");
            const bool isRemoved = how == "added behind a removal", isMissing = how == "added, but missing";
            const ComPtr<IZItem> first = list.AddPictures(0, isRemoved ? 50 : 5);
            if (how == "added while a command is awaited")
                list.AddGain("13:00:00");
            else
                list.StartAt(list.AddPictures(10, 15), "13:00:00");
            const ComPtr<IZItem> last = list.AddPictures(20, 25);
            list.StartAt(last, "14:00:00");
            ASSERT_EQ(list.Start(), S_OK);
            if (isRemoved) list.playlist->PlaylistRemove(first.Get());
            list.WaitForState(background.empty() ? eZS_Paused : eZS_Stopped);
            if (how == "freed from its time")
                last->ItemStartTimeSet(nullptr, eZST_Off);
            else if (isMissing)
                list.Add("/nothere.mkv");
            else
                list.AddPictures(20, 25);
            if (isMissing) {
                list.record.WaitForEvent("openfailed 0x80070002");
                list.SetClock("13:00:00");
            }
            list.WaitForPicture(isMissing ? 14 : 24);
            // With a removal the list leaves a film of 50 pictures at an unknown place, so the
            // text isn't compared for that case. The wait for picture 24 above has to be enough
            // there.
            EXPECT_TRUE(list.Pictures().ends_with(isMissing ? " 10-14" : " 20-24") || isRemoved) << list.Pictures();
            EXPECT_THAT(list.record.Events(), Not(Contains("gain -6")));
        }
}

// Without a background the list must stand on some picture while it waits with nothing to skip to.
// It has to be the last one of the film that has played, and not the first of the one that is
// still to come.
TEST_F(Schedule, ShowsNothingBeforeItsTimeWhenThereIsNothingToSkipTo) {
    Set("loop", "false");
    Set("rate_control", "1");
    Set("object::schedule_waitstart", "skip");
    Set("object::background", "");
    AddPictures(0, 5);
    StartAt(AddPictures(10, 15), "13:00:00");
    ASSERT_EQ(Start(), S_OK);
    WaitForState(eZS_Paused);
    record.WaitForFrames(record.Frames().size() + 4);
    EXPECT_EQ(Pictures(), "0-4");
    SetClock("13:00:00");
    record.WaitForEvent("EOL");
    EXPECT_EQ(Pictures(), "0-4 10-14");
}

// A dynamic list drops what has been played. A stop between two items, by a command or by a wait,
// must not make it forget the first one: at the end the count has to be 0.
TEST_F(Schedule, WhatHasPlayedBeforeAStopLeavesADynamicList) {
    for (const bool isStartedByCommand : {false, true}) {
        SCOPED_TRACE(isStartedByCommand ? "a command" : "a start time");
        ScheduledList list;
        list.Set("dynamic", "true");
        list.Set("object::schedule_waitstart", "stop");
        list.Set("rate_control", "1");
        list.AddPictures(0, 5);
        if (isStartedByCommand) list.playlist->PlaylistCommandAdd(u"stop", u"0.2");
        const ComPtr<IZItem> second = list.AddPictures(10, 15);
        if (!isStartedByCommand) list.StartAt(second, "13:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        if (!isStartedByCommand) {
            list.WaitForState(eZS_Stopped);
            list.SetClock("13:00:00");
        }
        list.record.WaitForEvent("EOL");    // the list loops, and yet it is over
        EXPECT_EQ(list.Pictures(), "0-4 10-14");
        int32_t count = -1;
        list.playlist->PlaylistGetCount(&count, nullptr);
        EXPECT_EQ(count, 0);
    }
}

// Start times and tasks arrive with a document and replace the earlier schedule. The automatic
// film is counted to a quarter of a second, and the second command gets the time of the first. A
// task without a name is left out.
TEST_F(Schedule, ComesWithADocument) {
    Task("20:00:00", "replaced");
    const char16_t* document =
        u"<list><file path='red' out='10' start_time='2024/05/17 13:00:00.250'/><file path='blue' start_time='AUTO'/>"
        u"<command param='2.5' start_time='14:00:00'>pause</command><command a='1' start_time='auto'>other</command>"
        u"<schedule><command start_time='12:30:00' param='7'>task</command><command/>"
        u"<file path='green' start_time='15:00:00'/></schedule></list>";
    ASSERT_EQ(playlist.As<IZPersist>()->PersistLoad(nullptr, document, nullptr), S_OK);
    EXPECT_EQ(Coming(),
              "[12:30:00 task][2024/05/17 13:00:00.250 red][2024/05/17 13:00:10.250 blue][14:00:00 pause]"
              "[14:00:00 other][15:00:00 green]");
    BStr saved;
    playlist.As<IZPersist>()->PersistSaveToString(nullptr, saved.Put(), u"short_xml=1");
    for (const char* part : {"start_time='2024/05/17 13:00:00.250'/>", "start_time='auto'/>",
                             "<command param='2.5' start_time='14:00:00'>pause<"})
        EXPECT_THAT(saved.Utf8(), testing::HasSubstr(part));
    // The tasks of the schedule aren't part of what is saved for the list, while the start times
    // of its items are.
    EXPECT_THAT(saved.Utf8(), Not(testing::HasSubstr("<schedule")));

    ComPtr<IZItem> pattern, copy;
    playlist->PlaylistGetByIndex(0, nullptr, nullptr, pattern.Put());
    // A copy of an item doesn't take the start type along. Otherwise the copy would be due at the
    // same moment as its pattern.
    ASSERT_EQ(playlist->PlaylistAdd(pattern.Get(), nullptr, u"copy", nullptr, copy.Put()), S_OK);
    EXPECT_THAT(StartOf(copy), testing::StartsWith("off"));

    SetClock("12:30:00");
    record.WaitForEvent("task 7");
    SetClock("14:00:00");
    record.WaitForEvent("other a='1'");
}

// In another process, which shows the background until then.
TEST_F(Schedule, ASavedListWaitsOnOnceItIsOpen) {
    for (const std::string rule : {"stop", "skip"}) {
        SCOPED_TRACE(rule);
        BStr document;
        int32_t index = -1;
        double time = -1;
        {
            ScheduledPass list;
            list.Set("object::schedule_waitstart", rule);
            list.AddPictures(0, 5);
            list.StartAt(list.AddPictures(10, 15), "13:00:00");
            ASSERT_EQ(list.Start(), S_OK);
            list.WaitForState(eZS_Stopped);
            ASSERT_EQ(list.playlist.As<IZPersist>()->PersistSaveToString(nullptr, document.Put(), nullptr), S_OK);
            ASSERT_EQ(list.playlist->PlaylistPosGet(&index, nullptr, &time, nullptr), S_OK);
        }
        ScheduledPass list;
        list.Set("object::schedule_waitstart", rule);
        ASSERT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, document, nullptr), S_OK);
        ASSERT_EQ(list.playlist->PlaylistPosSet(index, time, 0), S_OK);
        ASSERT_EQ(list.playlist.As<IZObject>()->ObjectStart(nullptr), S_OK);
        list.record.WaitForFrames(10);
        EXPECT_EQ(list.Pictures(), "");
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "10-14");
    }
}

// Invalid times are refused by the calls: 2027 is no leap year, an hour has no minute 60, and -1
// is no hour. In a document the films stay in the list without a start, but a break or a task with
// such a time isn't added at all.
TEST_F(Schedule, RefusesWhatIsNoTime) {
    const ComPtr<IZItem> item = Add("red");
    StartAt(item, "13:00:00");
    for (const Z_DATETIME& time :
         {Z_DATETIME{2027, 2, 29, 0, 0, 0, 0}, {0, 0, 0, 12, 60, 0, 0}, {0, 0, 0, -1, 0, 0, 0}}) {
        EXPECT_EQ(item->ItemStartTimeSet(&time, eZST_Specified), E_INVALIDARG);
        EXPECT_EQ(scheduler->SchedulerCommandAdd(&time, u"never", nullptr, nullptr, nullptr), E_INVALIDARG);
    }
    const char16_t* document =
        u"<list><file path='blue' start_time='rubbish'><breaks><command break_time='rubbish'>never</command></breaks>"
        u"</file><file path='green' start_time='17.05.2024 14:00:00'/><file path='white' "
        u"start_time='2024-05-17T15:00'/>"
        u"<schedule><command start_time='rubbish'>never</command></schedule></list>";
    // The document is taken, and S_FALSE instead of S_OK tells that part of it wasn't understood.
    // Two further ways to write a date are accepted, as the times of green and white show.
    ASSERT_EQ(playlist->PlaylistAdd(nullptr, document), S_FALSE);    // so the client hears of it
    EXPECT_EQ(Coming(), "[13:00:00 red][2024/05/17 14:00:00 green][2024/05/17 15:00:00 white]");
    ComPtr<IZItem> film;
    ASSERT_EQ(playlist->PlaylistGetByIndex(1, nullptr, nullptr, film.Put()), S_OK);
    EXPECT_THAT(StartOf(film), testing::StartsWith("off"));
    int32_t breaks = -1;
    film.As<IZBreaks>()->BreaksGetCount(&breaks, nullptr);
    EXPECT_EQ(breaks, 0);
}

// Starting a waiting list before the time must not play the awaited film. The list has to come
// back to the same waiting state each time, under either rule.
TEST_F(Schedule, WaitsAgainWhenAClientStartsTheListTooEarly) {
    Set("rate_control", "1");
    AddPictures(0, 2);
    StartAt(AddPictures(10, 15), "13:00:00");
    for (const auto& [rule, waits] : {std::pair{"stop", eZS_Stopped}, {"pause-out", eZS_Paused}}) {
        Set("object::schedule_waitstart", rule);
        for (int i = 0; i < 2; ++i) {
            ASSERT_EQ(Start(), S_OK);
            WaitForState(waits);
        }
    }
    EXPECT_THAT(Pictures(), Not(testing::HasSubstr("10")));
}

// The only item of the list has been waited for and then started too early, by a client or because
// a timed stop ended. The early start must not use up its time: at 13:00:00 picture 0 has to come
// again.
TEST_F(Schedule, AListOfOneItemPlaysItAtItsTimeThoughItWasStartedTooEarly) {
    for (const bool byStop : {false, true}) {
        SCOPED_TRACE(byStop ? "behind a timed stop" : "by a client");
        ScheduledList list;
        list.Set("rate_control", "1");
        list.Set("object::schedule_waitstart", "pause-out");
        list.StartAt(list.AddPictures(0, 5), "13:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(eZS_Paused);
        ASSERT_EQ(byStop ? list.file->FilePlayStop(0.1) : list.Start(), S_OK);
        list.WaitForState(eZS_Paused);
        // Picture 0 may have been shown already. Without forgetting it the wait below would end at
        // once.
        list.record.Forget();
        list.SetClock("13:00:00");
        list.WaitForPicture(0);
    }
}

// The list pauses on picture 4, is stopped, which may show the background, and is started again.
// It has to return to that last picture and neither begin the film anew nor go on.
TEST_F(Schedule, ShowsTheLastPictureAgainWhenItIsStoppedAndStartedOnIt) {
    Set("rate_control", "1");
    Set("object::schedule_waitstart", "pause-out");
    AddPictures(0, 5);
    StartAt(AddPictures(10, 15), "13:00:00");
    ASSERT_EQ(Start(), S_OK);
    WaitForState(eZS_Paused);
    ASSERT_EQ(playlist.As<IZFile>()->FilePlayStop(0), S_OK);
    const size_t before = record.Frames().size();
    ASSERT_EQ(Start(), S_OK);
    WaitForState(eZS_Paused);
    record.WaitForFrames(before + 10);
    EXPECT_EQ(record.Frames().back().number, 4);
    EXPECT_EQ(Pictures(), "0-4");
}

// But not the one that had its turn before the wait.
TEST_F(Schedule, ExecutesACommandThatIsPutInFrontOfTheItemThatItWaitsForWithAFilm) {
    for (const std::string rule : {"stop", "pause-out", "skip"}) {
        SCOPED_TRACE(rule);
        ScheduledList list;
        list.Set("rate_control", "1");
        list.Set("object::schedule_waitstart", rule);
        list.Set("loop", "false");
        list.AddPictures(0, 5);
        list.playlist->PlaylistCommandAdd(u"mute", u"0", nullptr, nullptr);
        list.StartAt(list.AddPictures(10, 15), "13:00:00");
        const eZState waits = rule == "pause-out" ? eZS_Paused : eZS_Stopped;
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(waits);
        list.Add(MakeClip({.frames = 50}), "in=1.2 out=1.4", 2);
        int32_t index = 2;
        ASSERT_EQ(list.playlist->PlaylistCommandAdd(u"gain", u"0", nullptr, &index), S_OK);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(34);
        std::vector<std::string> story;
        // Builds a short story out of the record: the name of each command as it is run, and a
        // mark for the last picture of the new film. That gives their order across events and
        // pictures.
        for (const Record::Entry& entry : list.record.Entries()) {
            if (entry.event.starts_with("playlist-command")) story.push_back(entry.path);
            if (entry.number == 34) story.push_back("34");
        }
        story.erase(std::ranges::unique(story).begin(), story.end());    // in a pause it comes again
        EXPECT_THAT(story, testing::ElementsAre("mute", "gain", "34"));
    }
}

// A film put in front of the awaited one plays when the client starts the list, and then the wait
// goes on. Until such a start the list stands, and what it names for the time itself is still the
// awaited film.
TEST_F(Schedule, PlaysWhatIsPutInFrontOfTheItemThatItWaitsFor) {
    for (const std::string rule : {"stop", "pause-out", "skip"})
        for (const bool isRemoved : {false, true}) {
            SCOPED_TRACE(rule + (isRemoved ? ", the item before it removed" : ""));
            ScheduledList list;
            list.Set("rate_control", "1");
            list.Set("object::schedule_waitstart", rule);
            if (rule == "skip") list.Set("loop", "false");    // or it plays the first one again
            list.AddPictures(0, 5);
            const ComPtr<IZItem> awaited = list.AddPictures(10, 15);
            list.StartAt(awaited, "13:00:00");
            const eZState waits = rule == "pause-out" ? eZS_Paused : eZS_Stopped;
            // The place in front of the awaited film: 1 while the first film is there, and 0 once
            // it has been removed.
            const int32_t place = isRemoved ? 0 : 1;
            for (int i = 0; i < 2; ++i) {    // the second time too early
                if (i > 0 && isRemoved) list.playlist->PlaylistRemoveByIndex(0, 0);
                ASSERT_EQ(list.Start(), S_OK);
                list.WaitForState(waits);
            }
            if (rule == "skip") {    // which would play it at once behind that item
                list.Add(MakeClip({.frames = 50}), "in=1.2 out=1.4", place);
            } else {
                list.AddPictures(30, 35);
                // The film was added at the end, one place behind the awaited one. Moving it up by
                // one puts it in front, so this also checks an item that gets there by a move and
                // not by an insertion.
                ASSERT_EQ(list.playlist->PlaylistReorder(place + 1, -1), S_OK);
            }
            EXPECT_EQ(list.State(), waits);
            ComPtr<IZItem> plays;    // when the time has come
            ASSERT_EQ(list.playlist->PlaylistGetByIndex(-1, nullptr, nullptr, plays.Put()), S_OK);
            EXPECT_EQ(plays.Get(), awaited.Get());
            ASSERT_EQ(list.Start(), S_OK);
            list.WaitForPicture(34);
            list.WaitForState(waits);
            EXPECT_EQ(list.Pictures(), "0-4 30-34");
            list.SetClock("13:00:00");
            list.WaitForPicture(14);
            EXPECT_THAT(list.Pictures(), testing::StartsWith("0-4 30-34 10-14"));
        }
}

// The awaited film is moved in front of the one that has just played. The wait must stay with it:
// neither an early start nor a stop that runs out may go on from the old place. Once freed, it
// plays, followed by what now stands behind it.
TEST_F(Schedule, WhatItWaitsForComesNextThoughItIsMovedPastTheItemBeforeIt) {
    for (const std::string rule : {"stop", "pause-out"})
        for (const std::string loop : {"false", "true"}) {
            SCOPED_TRACE(rule + ", loop " + loop);
            ScheduledList list;
            list.Set("loop", loop);
            list.Set("rate_control", "1");
            list.Set("object::schedule_waitstart", rule);
            list.AddPictures(0, 5);
            list.AddPictures(20, 25);
            const ComPtr<IZItem> awaited = list.AddPictures(10, 15);
            list.StartAt(awaited, "13:00:00");
            list.AddPictures(30, 35);
            const eZState waits = rule == "stop" ? eZS_Stopped : eZS_Paused;
            ASSERT_EQ(list.Start(), S_OK);
            list.WaitForState(waits);
            ASSERT_EQ(list.playlist->PlaylistReorder(2, -1), S_OK);
            ASSERT_EQ(list.Start(), S_OK);    // too early
            ASSERT_EQ(list.file->FilePlayStop(0.1), S_OK);
            list.record.WaitForFrames(list.record.Frames().size() + 15);
            list.WaitForState(waits);
            awaited->ItemStartTimeSet(nullptr, eZST_Off);
            list.WaitForPicture(34);
            EXPECT_THAT(list.Pictures(), testing::StartsWith("0-4 20-24 10-14 20-24 30-34"));
        }
}

// The first command has run before the list waits for the second. Starting the list again before
// the time leads back to the wait, and must not run the first command on its way there.
TEST_F(Schedule, RunsACommandBeforeThatOneOnceThoughTheListIsStartedTooEarly) {
    Set("object::schedule_waitstart", "pause-out");
    AddPictures(0, 2);
    playlist->PlaylistCommandAdd(u"gain", u"-3");
    AddGain("13:00:00");
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(Start(), S_OK);
        WaitForState(eZS_Paused);
    }
    record.WaitForFrames(record.Frames().size() + 5);
    EXPECT_THAT(record.Events(), Contains("gain -3").Times(1));
}

// The list stands on the last picture of a film that is then removed. That picture has to stay,
// and the awaited film, which is now the first in the list, must not show itself before its time.
TEST_F(Schedule, StandsOnOnePictureWhenTheItemBeforeItIsRemoved) {
    Set("loop", "false");
    Set("rate_control", "1");
    Set("object::schedule_waitstart", "pause-out");
    AddPictures(0, 5);
    StartAt(AddPictures(10, 15), "13:00:00");
    ASSERT_EQ(Start(), S_OK);
    WaitForState(eZS_Paused);
    ASSERT_EQ(playlist->PlaylistRemoveByIndex(0, 0), S_OK);
    record.WaitForFrames(record.Frames().size() + 10);
    EXPECT_EQ(Pictures(), "0-4");
    SetClock("13:00:00");
    record.WaitForEvent("EOL");
    EXPECT_EQ(Pictures(), "0-4 10-14");
}

// After the removal the awaited film is kept from view. When a client leaves it and comes back to
// it with an explicit position, that no longer applies: picture 10 is shown, and at the time the
// film plays.
TEST_F(Schedule, AHiddenItemShowsOnceAClientComesBackToIt) {
    Set("loop", "false");
    Set("rate_control", "1");
    Set("object::schedule_waitstart", "pause-out");
    AddPictures(0, 5);
    StartAt(AddPictures(10, 15), "13:00:00");
    AddPictures(20, 25);
    ASSERT_EQ(Start(), S_OK);
    WaitForState(eZS_Paused);
    ASSERT_EQ(playlist->PlaylistRemoveByIndex(0, 0), S_OK);
    ASSERT_EQ(playlist->PlaylistPosSet(1, 0, 0), S_OK);
    WaitForPicture(20);
    ASSERT_EQ(playlist->PlaylistPosSet(0, 0, 0), S_OK);
    WaitForPicture(10);
    SetClock("13:00:00");
    record.WaitForEvent("EOL");
    EXPECT_EQ(Pictures(), "0-4 20 10-14 20-24");
}

// The film on air is removed and the next one isn't due. Without a background the last picture has
// to stay, and no picture of the next film may appear. The sound depends on the rule: it goes on
// under pause-out and is silent under stop.
TEST_F(Schedule, AnItemStaysHiddenUntilItsTimeWhenTheOneOnAirIsRemoved) {
    // The filter gives each sample the value 100 out of 32768. In the 16-bit sound of the output
    // that is a plain 100, which tells sound from silence by a single sample.
    const std::string film = MakeClip(
        {.name = "steady.mov", .frames = 250, .channels = 2, .sound = "-af 'aeval=100/32768:c=same' -c:a pcm_s16le"});
    for (const bool isNested : {false, true})
        for (const std::string rule : {"stop", "pause-out"}) {
            SCOPED_TRACE(rule + (isNested ? ", in a nested list" : ""));
            ScheduledPass list;
            std::atomic<int> heard = 0;
            list.Watch([&](IZFrame* frame) {
                int32_t bytes = 0;
                uint8_t* sound = nullptr;
                frame->FrameAudioGetBytes(&bytes, &sound);
                // Reads the first 16-bit sample of the picture's sound, if there are at least two
                // bytes, and takes a picture without sound for silence.
                heard = bytes >= 2 ? *reinterpret_cast<int16_t*>(sound) : 0;
            });
            list.Set("object::background", "");
            const ComPtr<IZPlaylist> edited = isNested ? list.Add("", "playlist").As<IZPlaylist>() : list.playlist;
            edited.As<IZProps>()->PropsSet(u"object::schedule_waitstart", BStr(rule));
            ComPtr<IZItem> next;
            edited->PlaylistAdd(nullptr, BStr(film), u"in=4");
            edited->PlaylistAdd(nullptr, BStr(film), u"in=0.4 out=0.6", nullptr, next.Put());
            list.StartAt(next, "13:00:00");
            ASSERT_EQ(list.Start(), S_OK);
            list.WaitForPicture(105);
            ASSERT_EQ(edited->PlaylistRemoveByIndex(0, 0), S_OK);
            list.record.WaitForFrames(list.record.Frames().size() + 10);
            EXPECT_THAT(list.Pictures(), testing::MatchesRegex("100-[0-9]+"));
            EXPECT_EQ(heard, rule == "stop" ? 0 : 100);
            list.SetClock("13:00:00");
            list.record.WaitForEvent("EOL");
            EXPECT_THAT(list.Pictures(), testing::MatchesRegex("100-[0-9]+ 10-14"));
        }
}

// The length of a missing film isn't known, so nothing behind it can count its time, and the
// automatic items stay out of the schedule. Once it is removed and the next film gets a time, the
// one behind that has a time again, a second later.
TEST_F(Schedule, AnAutomaticStartHasNoTimeBehindAFilmOfUnknownLength) {
    Set("object::file.check_at_add", "false");
    StartAt(Add("/nothere.mkv"), "13:00:00");
    const ComPtr<IZItem> film = Add("red", "out=1");
    for (const ComPtr<IZItem>& item : {film, Add("green", "out=1")}) item->ItemStartTimeSet(nullptr, eZST_Auto);
    EXPECT_EQ(Coming(), "[13:00:00 /nothere.mkv]");
    EXPECT_EQ(playlist->PlaylistRemoveByIndex(0, 0), S_OK);
    StartAt(film, "14:00:00");
    EXPECT_EQ(Coming(), "[14:00:00 red][14:00:01 green]");
}

// Under the stop rule a standing picture takes the place of the background, and the sound has to
// end with the film. Under pause-out the picture belongs to the paused film, whose level of 100
// goes on.
TEST_F(Schedule, IsSilentWhileAPictureStandsForTheBackground) {
    const std::string film = MakeClip(
        {.name = "steady.mov", .frames = 10, .channels = 2, .sound = "-af 'aeval=100/32768:c=same' -c:a pcm_s16le"});
    for (const auto& [rule, want] : {std::pair{"stop", 0}, {"pause-out", 100}}) {
        SCOPED_TRACE(rule);
        ScheduledList list;
        std::mutex lock;
        std::vector<int> heard;
        list.Watch([&](IZFrame* frame) {
            int32_t bytes = 0;
            uint8_t* sound = nullptr;
            frame->FrameAudioGetBytes(&bytes, &sound);
            std::lock_guard hold(lock);
            if (bytes >= 2) heard.push_back(*reinterpret_cast<int16_t*>(sound));
        });
        list.Set("object::background", "");
        list.Set("object::schedule_waitstart", rule);
        list.FreezeClock("12:59:59.500");
        list.Add(film);
        list.StartAt(list.Add("red"), "13:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(15);
        {
            std::lock_guard hold(lock);
            // Ten pictures of the film with the level 100 come first, and the rest, however many
            // have arrived by now, are filled up with what the rule asks for.
            std::vector<int> wanted(10, 100);
            wanted.resize(heard.size(), want);
            EXPECT_EQ(heard, wanted);
        }
        ASSERT_EQ(list.playlist->PlaylistPosSet(0, 0.2, 0), S_OK);    // a client looks at another picture
        list.record.WaitForFrames(list.record.Frames().size() + 5);
        // After closing, no more pictures come in, so the last value can be read without the lock.
        // It is that of the picture the client went to, which has its sound again under either
        // rule.
        list.Close();
        EXPECT_EQ(heard.back(), 100);
    }
}

// On day 137 of the year, the 17th of May, the zone goes from 13:00 straight to 14:00. The tasks
// at 13:05 and 13:55 have no such moment on that day, but they must not be lost: both run at the
// change, in the order of their times.
TEST(ScheduleInSummerTime, RunsTheTasksOfTheHourThatIsLeftOut) {
    setenv("TZ", "WIN0SUM,J137/13,J300", 1);    // it begins at 13:00 of that day
    tzset();
    {
        ScheduledList list;
        list.Task("13:05:00", "first");
        list.Task("13:55:00", "second");
        list.FreezeClock("12:59:59.900");
        list.SetClock("14:00:00");
        list.record.WaitForEvent("second");
        EXPECT_EQ(list.record.Events(), (std::vector<std::string>{"first", "second"}));
    }
    unsetenv("TZ");
    tzset();
}

// The tasks and the item all fall into the hour that the day doesn't have. They are still named in
// a fixed order: the tasks by their time, and then the film.
TEST(ScheduleInSummerTime, NamesTheTasksOfTheHourThatIsLeftOutInTheirOrder) {
    setenv("TZ", "WIN0SUM,J137/13,J300", 1);    // it begins at 13:00 of that day
    tzset();
    {
        ScheduledList list;
        list.StartAt(list.Add("red"), "13:00:00");
        list.Task("13:00:00", "first");
        list.Task("13:30:00", "second");
        std::string names;
        BStr name;
        for (int i = 0; list.scheduler->SchedulerGetNext(true, i, nullptr, name.Put(), nullptr) == S_OK; ++i)
            names += name.Utf8() + " ";
        EXPECT_EQ(names, "first second red ");
    }
    unsetenv("TZ");
    tzset();
}

// Between two and three o'clock of that night, for the first time and again.
TEST(ScheduleInSummerTime, TellsWhenItemsOfTheHourThatComesTwiceEnd) {
    using namespace std::chrono;
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    {
        ScheduledList list;
        const ComPtr<IZItem> first = list.Add("red", "out=600"), second = list.Add("blue", "out=60");
        second->ItemStartTimeSet(nullptr, eZST_Auto);
        // Ten minutes past midnight UTC is 02:10 in summer time, and seventy minutes past is 02:10
        // again in winter time. The same text for the start thus means the coming 02:55, one hour
        // or the other.
        for (const auto& [now, want] :
             {std::pair<WallTime (*)(), const char*>([] { return WallTime(sys_days(2031y / October / 26) + 10min); },
                                                     "2031/10/26 02:05:00"),
              {[] { return WallTime(sys_days(2031y / October / 26) + 70min); }, "2031/10/26 03:05:00"}}) {
            SetWallClock(now);
            EXPECT_EQ(list.StartAt(first, "2031/10/26 02:55:00"), S_OK);
            Z_DATETIME end{}, start{}, planned{};
            first->ItemTimesGet(nullptr, &end, nullptr);
            second->ItemTimesGet(&start, nullptr, nullptr);
            list.scheduler->SchedulerGetNext(true, 1, &planned, nullptr, nullptr);
            // The end of the first film, the start of the automatic second and the time in the
            // schedule are the same moment, and have to be told alike.
            for (const Z_DATETIME& time : {end, start, planned}) EXPECT_EQ(FormatSystemTime(time), want);
        }
    }
    unsetenv("TZ");
    tzset();
}

// Ten minutes behind the first film, which begins five minutes before the clock changes.
TEST(ScheduleInSummerTime, NamesItemsInTheOrderInWhichTheyCome) {
    using namespace std::chrono;
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    {
        ScheduledList list;
        const ComPtr<IZItem> first = list.Add("red", "out=600"), second = list.Add("blue", "out=60");
        ComPtr<IZItem> third;    // which leaves the second one on air
        list.playlist->PlaylistCommandAdd(u"green", nullptr, nullptr, nullptr, third.Put());
        second->ItemStartTimeSet(nullptr, eZST_Auto);
        const struct {
            WallTime (*now)();
            std::string leader, own, want;
        } cases[] = {{[] { return WallTime(sys_days(2031y / March / 30) + 30min); }, "2031/03/30 01:55:00",
                      "2031/03/30 03:02:00", "red green blue "},
                     {[] { return WallTime(sys_days(2031y / October / 26) + 10min); }, "2031/10/26 02:55:00",
                      "2031/10/26 03:02:00", "red blue green "}};
        for (const auto& c : cases) {
            SetWallClock(c.now);
            EXPECT_EQ(list.StartAt(first, c.leader), S_OK);
            EXPECT_EQ(list.StartAt(third, c.own), S_OK);
            std::string names;
            BStr name;
            for (int i = 0; list.scheduler->SchedulerGetNext(true, i, nullptr, name.Put(), nullptr) == S_OK; ++i)
                names += name.Utf8() + " ";
            EXPECT_EQ(names, c.want) << c.leader;
        }
    }
    unsetenv("TZ");
    tzset();
}

// It was on air in the first one.
TEST(ScheduleInSummerTime, AListThatBeginsInTheSecondHourAwaitsNothingOfTheFirst) {
    using namespace std::chrono;
    // The function given to the wall clock can't capture anything, so the moment from which it
    // counts has to be static.
    static steady_clock::time_point begin;
    begin = steady_clock::now();
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    {
        ScheduledPass list;
        SetWallClock([] { return WallTime(sys_days(2031y / October / 26) + 70min) + (steady_clock::now() - begin); });
        list.AddPictures(0, 5);
        list.StartAt(list.AddPictures(10, 15), "02:55:00");
        list.AddPictures(20, 25)->ItemStartTimeSet(nullptr, eZST_Auto);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-4 10-14 20-24");
    }
    unsetenv("TZ");
    tzset();
}

// Two films at 02:30, the second one an hour later. The list has them before, or between the two, from a saved
// document.
TEST(ScheduleInSummerTime, AZoneTellsWhichTimeOfTheHourThatComesTwiceIsMeant) {
    using namespace std::chrono;
    static std::atomic<minutes> shown;
    static std::atomic<steady_clock::time_point> since;
    const auto showUtc = [](minutes time) {
        shown = time;
        since = steady_clock::now();
    };
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    // Begun at 20 minutes past, both films are still to come. Begun at 40, the first has passed,
    // and only the second plays.
    for (const minutes begin : {20min, 40min}) {
        SCOPED_TRACE(testing::Message() << begin.count() << " minutes past midnight UTC");
        ScheduledPass list;
        showUtc(begin);
        SetWallClock([] {
            // The clock runs on from the moment at which the time was last shown, with the steady
            // clock for the part since then. The lambda can't capture, hence the static variables.
            return WallTime(sys_days(2031y / October / 26)) + shown.load() + (steady_clock::now() - since.load());
        });
        const std::string film = "<file path='" + MakeClip({.frames = 50}) + "' ";
        const BStr document("<list><file path='red'/>" + film +
                            "in='0.4' out='0.6' start_time='2031-10-26T00:30:00Z'/>" + "<file path='red'/>" + film +
                            "in='0.8' out='1' start_time='2031-10-26T01:30:00Z'/></list>");
        ASSERT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, document, nullptr), S_OK);
        BStr saved;
        list.playlist.As<IZPersist>()->PersistSaveToString(nullptr, saved.Put(), nullptr);
        ASSERT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, saved, nullptr), S_OK);
        std::atomic<minutes> second{0min};
        list.listener->onFrame = [&](const Record::Entry& frame) {
            if (frame.number == 20) second = shown.load();
        };
        ASSERT_EQ(list.Start(), S_OK);
        for (const minutes time : {30min, 60min, 90min}) {
            // A time before the beginning would set the clock back, so it is left out. For the
            // others the clock is moved forward, and 20 more pictures give a start that comes too
            // early a chance to show.
            if (time < begin) continue;
            showUtc(time);
            if (time == 30min) list.WaitForPicture(14);
            list.record.WaitForFrames(list.record.Frames().size() + 20);    // the scheduler has looked
        }
        list.record.WaitForEvent("EOL");
        // Picture 20 belongs to the second film. It must have come at 01:30 UTC, and not at 00:30,
        // where the local clock showed the same 02:30, nor at the hour between.
        EXPECT_EQ(second.load(), 90min);
        EXPECT_EQ(list.Pictures(), begin < 30min ? "10-14 20-24" : "20-24");
    }
    unsetenv("TZ");
    tzset();
}

// The list would come first to the one whose time is an hour later.
TEST(ScheduleInSummerTime, AFilmOfTheSecondHourLeavesTheFirstToOthers) {
    using namespace std::chrono;
    static steady_clock::time_point begin;
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    for (const char* first : {"02:30:00", "2031-10-26T02:30:00"}) {
        ScheduledPass list;
        begin = steady_clock::now();
        // 1798 seconds past midnight UTC is 02:29:58 in summer time, two seconds before the first
        // of the two moments.
        SetWallClock([] { return WallTime(sys_days(2031y / October / 26) + 1798s) + (steady_clock::now() - begin); });
        const std::string film = "<file path='" + MakeClip({.frames = 50}) + "' ";
        const BStr document("<list><file path='red'/>" + film + "out='0.2' start_time='2031-10-26T01:30:00Z'/>" + film +
                            "in='0.4' out='0.6' start_time='" + first + "'/></list>");
        ASSERT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, document, nullptr), S_OK);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(14);
        EXPECT_EQ(list.Pictures(), "10-14");
    }
    unsetenv("TZ");
    tzset();
}

// On the real clock.
TEST(ScheduleUnderEdits, GoesOnAndLetsTheListEnd) {
    const int before = ModuleLock::Count();
    std::mt19937 chance(7);
    auto soon = [&] { return FileTimeToDateTime(GetLocalFileTime() + chance() % 30 * kMillisecond); };
    for (int round = 0; round < 3; ++round) {
        TestList list;
        list.Set("rate_control", "1");
        const ComPtr<IZScheduler> scheduler = list.playlist.As<IZScheduler>();
        for (int step = 0; step < 30; ++step) {
            const Z_DATETIME time = soon();
            // One in four items is a nested list. In a list that is still too short, the random
            // place may lie behind its end, and the later removal may find nothing there, so
            // failed calls are part of the mix and aren't checked.
            const ComPtr<IZItem> item = list.Add("red", step % 4 ? "out=0.1" : "playlist", chance() % 4);
            item->ItemStartTimeSet(&time, step % 3 ? eZST_Specified : eZST_Auto);
            scheduler->SchedulerCommandAdd(&time, step % 2 ? u"stop" : u"start", nullptr, nullptr, nullptr);
            if (step > 3) list.playlist->PlaylistRemoveByIndex(chance() % 4, 0);
            // The list is closed once in the middle, with starts pending, and the remaining steps
            // go on filling it.
            if (step == 20) list.Close();
        }
        // A thread that is held up may add a time that has passed, so it tries again.
        for (bool hasRun = false; !hasRun; std::this_thread::sleep_for(std::chrono::milliseconds(10))) {
            const Z_DATETIME time = soon();
            // Each try is a new task a few milliseconds ahead. One that has been heard proves that
            // the scheduler's thread is alive, and the earlier tries that came too late do no
            // harm.
            scheduler->SchedulerCommandAdd(&time, u"alive", nullptr, nullptr, nullptr);
            hasRun = std::ranges::count(list.record.Events(), "alive") > 0;
        }
    }
    while (ModuleLock::Count() > before) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}
