// Which entries come due, and when, as the clock runs and jumps.
#include <gtest/gtest.h>

#include "foundation/DateTime.h"
#include "playlist/CCoZItem.h"
#include "playlist/ListRules.h"
#include "playlist/Timetable.h"
#include "tests/playlist/ScheduleTools.h"

using namespace nolvaret;

namespace {

// The text has to be one that parses, because the result is dereferenced at once. With a date it
// gives a moment; a bare "13:00:00" gives the time since midnight. Both count in units of 100
// nanoseconds.
int64_t At(const std::string& text) { return DateTimeToFileTime(*ParseDateTimeText(text)); }

constexpr int64_t kMinute = 60 * kSecond;

// The member now is the clock of these tests. They move it by hand and pass it to the table, so a
// test can let time run (now += ...) or make the clock leap (JumpTo), and the table has to tell
// the two apart.
struct TimetableTest : testing::Test {
    TimetableTest() {
        setenv("TZ", "UTC", 1);    // its times have nothing to do with the clock here
        // Without this call the C library may go on using the zone it read before TZ was changed.
        tzset();
    }
    ~TimetableTest() override {
        unsetenv("TZ");
        tzset();
    }
    // The vector keeps a reference to the item, so the plain pointer returned here stays good
    // until items is cleared. An item's index is the number of items made before it, which gives
    // the entries of a list their order.
    IZItem* AddEntry(const StartTime& start) {
        const ComPtr<CCoZItem> item = MakeObject<CCoZItem>(nullptr, nullptr);
        item->SetOffsetAndIndex(0, static_cast<int32_t>(items.size()));
        items.push_back(item);
        table.Add(item.Get(), start, now);
        return item.Get();
    }
    IZItem* Add(const std::string& time, StartTime::Kind kind = StartTime::Task) { return AddEntry({kind, At(time)}); }
    // The leader must already be in the table, since the result of Find is dereferenced. A leader
    // at 13:00 and a distance of 30 minutes give a start time of 13:30, and the distance is handed
    // over as well.
    IZItem* Follow(IZItem* leader, int64_t behind) {
        return AddEntry({StartTime::Follower, table.Find(leader)->start.time + behind, leader, behind});
    }
    void JumpTo(const std::string& time, int64_t byZone = 0, int64_t ago = 0) {
        // The exchange moves now to the new time and passes on the old one. The second argument,
        // the moment at which the table hears of the jump, is worked out from the text: function
        // arguments are evaluated in no fixed order, so now might still hold the old time there.
        table.FollowJump({std::exchange(now, At(time)), At(time), byZone}, At(time) + ago);
    }
    std::string Coming() {
        std::string text;
        // Coming gives null behind the last entry, which ends the loop.
        for (int i = 0; const ScheduleEntry* entry = table.Coming(i); ++i)
            text += "[" + FormatSystemTime(FileTimeToDateTime(entry->due)) + "]";
        return text;
    }

    int64_t now = At("2024/02/28 12:00:00");
    Timetable table;
    std::vector<ComPtr<IZItem>> items;
};

}    // namespace

TEST(StartTimes, AreMomentsOrTimesOfDay) {
    const int64_t now = At("2023/12/31 12:00:00");
    // At noon, 12:00 still means today, while a time one millisecond earlier means tomorrow. A day
    // without year and month belongs to the current month, even if it is past. Fields that are too
    // large carry over: 30 February 2024 is 1 March, and hour 25 makes it 01:00 on the 2nd. A year
    // out of range ends at 9999.
    const struct {
        Z_DATETIME time;
        const char* want;
    } cases[] = {
        {{0, 0, 0, 12, 0, 0, 0}, "2023/12/31 12:00:00"},       {{0, 0, 0, 11, 59, 59, 999}, "2024/01/1 11:59:59.999"},
        {{0, 0, 5, 8, 0, 0, 0}, "2023/12/5 08:00:00"},         {{2024, 2, 30, 25, 0, 0, 0}, "2024/03/2 01:00:00"},
        {{INT32_MAX, 1, 1, 0, 0, 0, 0}, "9999/01/1 00:00:00"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(FormatSystemTime(FileTimeToDateTime(ScheduleTimeToFileTime(c.time, now))), c.want);
    // Without a date the value is the time since midnight: 12:30:15.250 is 45015.25 seconds, times
    // ten million.
    EXPECT_EQ(DateTimeToFileTime({0, 0, 0, 12, 30, 15, 250}), 450'152'500'000);
}

TEST(StartTimes, DecideWhetherTheRuleCounts) {
    using enum WaitRule;
    // 1000 units are a tenth of a millisecond. With so little left, Stop gives way to Play in an
    // automatic start, and Stop and Skip become PauseOut in one by hand. With a whole minute left
    // both rules stand, and PauseIn and Play come back unchanged.
    const struct {
        WaitRule rule;
        int64_t untilStart;
        bool isAutomatic;
        WaitRule want;
    } cases[] = {
        {Stop, 0, false, Play},          {Stop, kMinute, true, Stop},   {Skip, kMinute, false, Skip},
        {Stop, 1000, true, Play},        {Stop, 1000, false, PauseOut}, {Skip, 1000, false, PauseOut},
        {PauseIn, 1000, false, PauseIn}, {Play, kMinute, false, Play},
    };
    for (const auto& c : cases) EXPECT_EQ(ApplyTime(c.rule, c.untilStart, c.isAutomatic), c.want);
}

TEST_F(TimetableTest, RunsDatesOnceAndTimesOfDayDaily) {
    IZItem *daily = Add("13:00:00"), *dated = Add("2024/02/28 13:00:00");
    // This time of day has passed at noon and so moves to tomorrow, while the date below has
    // passed for good and is not listed.
    Add("11:00:00");
    Add("2024/02/28 11:00:00");
    EXPECT_EQ(Coming(), "[2024/02/28 13:00:00][2024/02/28 13:00:00][2024/02/29 11:00:00]");
    // Both entries are due at this moment, and the one added first is taken first.
    const int64_t due = table.Find(daily)->due;
    EXPECT_EQ(table.TakeFirst(due).Get(), daily);

    // An edit of the list tells of the same time again, at the moment when it is overdue.
    table.Add(dated, {StartTime::Task, At("2024/02/28 13:00:00")}, due + kSecond);
    EXPECT_EQ(table.TakeFirst(due + kSecond).Get(), dated);
    // A day later, in units of 100 nanoseconds. It is counted from the time that was due and not
    // from the moment of the run.
    EXPECT_EQ(table.Find(daily)->due, due + 864'000'000'000);
    EXPECT_EQ(Coming(), "[2024/02/29 11:00:00][2024/02/29 13:00:00]");
    // An entry with a date leaves the coming ones once it has run, but Find still knows it. Its
    // last run is the moment it was taken, a second after it was due.
    EXPECT_EQ(table.Find(dated)->runCount, 1);
    EXPECT_EQ(FormatSystemTime(table.Find(dated)->lastRun), "2024/02/28 13:00:01");
}

TEST_F(TimetableTest, FollowsAClockThatIsSet) {
    for (const char* time : {"12:30:00", "2024/02/28 12:30:00", "14:00:00", "2024/02/28 15:00:00"}) Add(time);
    // Both 12:30 entries run, one second late.
    for (int i = 0; i < 2; ++i) table.TakeFirst(now = At("2024/02/28 12:30:01"));

    JumpTo("2024/02/28 12:29:30");    // what has run doesn't run again
    EXPECT_EQ(Coming(), "[2024/02/28 14:00:00][2024/02/28 15:00:00][2024/02/29 12:30:00]");
    JumpTo("2024/02/28 11:29:30", -60 * kMinute);    // nor when summer time ends
    EXPECT_EQ(Coming(), "[2024/02/28 14:00:00][2024/02/28 15:00:00][2024/02/29 12:30:00]");
    JumpTo("2024/02/28 11:00:00");    // but it had run by a clock that was wrong
    EXPECT_EQ(Coming(), "[2024/02/28 12:30:00][2024/02/28 12:30:00][2024/02/28 14:00:00][2024/02/28 15:00:00]");
    // Tasks that a leap of five hours passes over are not made up for: the daily ones wait for
    // tomorrow and the dated ones drop out.
    JumpTo("2024/02/28 16:00:00");
    EXPECT_EQ(Coming(), "[2024/02/29 12:30:00][2024/02/29 14:00:00]");
    const std::string everything = "[2023/01/1 14:00:00][2023/01/2 12:30:00][2024/02/28 12:30:00][2024/02/28 15:00:00]";
    JumpTo("2023/01/01 13:00:00");
    EXPECT_EQ(Coming(), everything);

    // The 14:00 entry was due a second before the leap, so it keeps its turn. Had the leap itself
    // passed over it, it would have moved on a day, as above.
    now = At("2023/01/01 14:00:01");    // overdue before the jump
    JumpTo("2023/01/01 18:00:00");
    EXPECT_EQ(Coming(), everything);
}

// The list came to them in its order, or started with them.
TEST_F(TimetableTest, ASmallStepBackRepeatsNothingThatCameLate) {
    for (const char* time : {"12:00:00", "2024/02/28 12:00:00"}) {
        SCOPED_TRACE(time);
        table = {};
        items.clear();
        now = At("2024/02/28 12:00:01");
        // Everything at 12:00 is added a second late, as by a list that is loaded just after the
        // hour. The film, the command and the break have each to be remembered as done, although
        // their paths through the table differ: PassTo, TakeRun and a plain Add.
        IZItem* film = Add(time, StartTime::Item);
        IZItem* command = AddEntry({.kind = StartTime::Item, .time = At(time), .isCommand = true});
        IZItem* follower = Follow(film, 4 * kSecond);
        table.PassTo(film, now);
        Add(time, StartTime::Break);    // in the film
        EXPECT_TRUE(table.TakeRun(command, now));
        now = At("2024/02/28 12:00:03");
        JumpTo("2024/02/28 11:59:53");
        // The follower is due at 12:00:04 and the clock showed 12:00:03, so a second is left.
        // Setting the clock back ten seconds must not make that eleven.
        EXPECT_EQ(table.UntilStart(follower, now), kSecond);
        EXPECT_EQ(table.ComingUntil(now + kMinute), std::vector{ComPtr(follower)});
        JumpTo("2024/02/28 11:58:00");    // it was wrong
        // By a clock that was wrong by minutes nothing counts as done, so all four entries come
        // again.
        EXPECT_EQ(table.ComingUntil(At("2024/02/28 12:00:00") + kMillisecond).size(), items.size());
    }
}

// Also when its entry has come too late for the first one. A date that is given then means the second.
TEST_F(TimetableTest, ATimeOfDayIsOnceInTheHourThatComesTwice) {
    now = At("2024/02/28 12:40:00");
    for (const StartTime::Kind kind : {StartTime::Task, StartTime::Item})
        for (const char* time : {"12:30:00", "13:30:00"}) Add(time, kind);
    // At 12:40 this date has already passed. The hour that comes again gives it a due time after
    // all, while the daily 12:30 entries stay with tomorrow.
    Add("2024/02/28 12:35:00");
    now = At("2024/02/28 13:00:00");
    JumpTo("2024/02/28 12:00:00", -60 * kMinute);
    EXPECT_EQ(Coming(),
              "[2024/02/28 12:35:00][2024/02/28 13:30:00][2024/02/28 13:30:00]"
              "[2024/02/29 12:30:00][2024/02/29 12:30:00]");
}

TEST_F(TimetableTest, AClockSetForwardsStartsWhatItPassesOver) {
    for (const char* time : {"2024/02/28 13:00:00", "13:30:00", "13:30:00", "18:00:00"}) Add(time, StartTime::Item);
    for (const char* time : {"2024/02/28 13:58:00", "13:59:30"}) Add(time);
    JumpTo("2024/02/28 14:00:00");
    // Of the items passed over, those with the latest time start at once: both 13:30 entries are
    // due at 14:00, the new time, and the one of 13:00 is left out. A task isn't moved: the one
    // half a minute past keeps its due time, and the one two minutes past is dropped.
    EXPECT_EQ(Coming(), "[2024/02/28 13:59:30][2024/02/28 14:00:00][2024/02/28 14:00:00][2024/02/28 18:00:00]");
    // The entry keeps the time it was given, though it is due at another.
    EXPECT_EQ(FormatSystemTime(table.Coming(1)->time), "13:30:00");
    for (int i = 0; i < 3; ++i) table.TakeFirst(now);
    EXPECT_EQ(Coming(), "[2024/02/28 18:00:00][2024/02/29 13:30:00][2024/02/29 13:30:00][2024/02/29 13:59:30]");
    JumpTo("2024/03/05 20:00:00");    // a machine that began with a wrong date
    // Days were passed over, and 18:00 is the last item time before 20:00.
    EXPECT_EQ(FormatSystemTime(table.Coming()->time), "18:00:00");
    EXPECT_EQ(table.Coming()->due, now);
}

// Summer time begins while nobody looks, and the film of that very moment comes due too.
TEST_F(TimetableTest, AFilmThatBeginsWithSummerTimeLeavesOutTheHourBefore) {
    for (const char* time : {"13:00:00", "13:30:00", "14:00:00", "14:30:00"}) Add(time, StartTime::Item);
    now = At("2024/02/28 12:59:59");
    // The table hears of the step two seconds late, at 14:00:01, when the film of 14:00 is already
    // overdue. It must start that film, and must not treat 13:00 and 13:30 as passed over, as it
    // would after a clock set by hand.
    JumpTo("2024/02/28 13:59:59", 60 * kMinute, 2 * kSecond);
    EXPECT_EQ(Coming(), "[2024/02/28 14:00:00][2024/02/28 14:30:00][2024/02/29 13:00:00][2024/02/29 13:30:00]");
}

TEST_F(TimetableTest, FollowersCountTheTimeThatPasses) {
    for (const char* time : {"13:00:00", "2024/02/28 13:00:00"}) {
        now = At("2024/02/28 12:00:00");
        table = {};
        IZItem* leader = Add(time, StartTime::Item);
        IZItem *first = Follow(leader, 30 * kMinute), *second = Follow(leader, 90 * kMinute);
        JumpTo("2024/02/28 12:30:00");
        // Before its leader has begun, a follower goes by the clock: from 12:30 to 13:30 is an
        // hour.
        EXPECT_EQ(table.UntilStart(first, now), 60 * kMinute);    // the programme hasn't begun
        now = At("2024/02/28 13:00:00");
        EXPECT_EQ(table.TakeFirst(now).Get(), leader);

        now += 10 * kMinute;
        JumpTo("2024/02/28 14:10:00", 60 * kMinute);    // summer time begins
        // Ten of the 30 minutes have passed since the leader began, whatever the clock shows.
        EXPECT_EQ(table.UntilStart(first, now), 20 * kMinute);
        now += 20 * kMinute;
        EXPECT_EQ(table.TakeFirst(now).Get(), first);
        JumpTo("2024/02/28 13:30:00", -60 * kMinute);    // and ends
        EXPECT_EQ(table.UntilStart(first, now), 0);
        // Half an hour of the programme has really passed, so 60 of the 90 minutes are left, and
        // the follower that has run has nothing left to wait for.
        EXPECT_EQ(table.UntilStart(second, now), 60 * kMinute);

        // An edit of the list makes the programme before it shorter.
        table.Add(second, {StartTime::Follower, At(time) + 40 * kMinute, leader, 40 * kMinute}, now);
        // The new distance counts from the same beginning: 40 minutes less the 30 that have
        // passed. Later 50 have passed, more than the 35 then given, and the result stops at zero.
        EXPECT_EQ(table.UntilStart(second, now), 10 * kMinute);
        now += 20 * kMinute;
        table.Add(second, {StartTime::Follower, At(time) + 35 * kMinute, leader, 35 * kMinute}, now);
        EXPECT_EQ(table.UntilStart(second, now), 0);
    }
}

// The clock went an hour forwards, or back, at 13:00 of that day.
TEST_F(TimetableTest, FollowersKeepTheirDistanceInAListThatIsMadeBehindSummerTime) {
    // J137 is 17 May. In the first zone 13:00 becomes 14:00, so 30 minutes from 12:30 lead up to
    // the change and ten more to 14:10. A leader at 13:20, a time that doesn't exist that day,
    // counts from 14:00. In the last zone 13:00 becomes 12:00: 80 minutes from 11:40 to the change
    // and 130 after it make 210.
    const struct {
        const char *zone, *leader, *begins;
        int64_t behind;
    } cases[] = {{"WIN0SUM,J137/13,J300", "12:30:00", "14:10:00", 40 * kMinute},
                 {"WIN0SUM,J137/13,J300", "2024/05/17 12:30:00", "2024/05/17 14:10:00", 40 * kMinute},
                 {"WIN0SUM,J137/13,J300", "13:20:00", "14:10:00", 10 * kMinute},    // that hour is left out
                 {"WIN0SUM,J1,J137/13", "11:40:00", "14:10:00", 210 * kMinute}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.leader << " in " << c.zone);
        setenv("TZ", c.zone, 1);
        tzset();
        const TestClock clock;
        // TZ has to be set before this, since Today needs the zone of the case.
        TestClock::Set(now = Today("14:00:00"), false);
        table = {};
        EXPECT_EQ(table.UntilStart(Follow(Add(c.leader, StartTime::Item), c.behind), now), 10 * kMinute);
        EXPECT_EQ(FormatSystemTime(FileTimeToDateTime(ClockTimeAfter(At(c.leader), c.behind))), c.begins);
    }
}

TEST_F(TimetableTest, FollowersHaveOneTurnInEachProgramme) {
    IZItem* leader = Add("13:00:00", StartTime::Item);
    IZItem *first = Follow(leader, 10 * kMinute), *second = Follow(leader, 20 * kMinute);
    Follow(leader, 24 * 60 * kMinute + kSecond);    // the programme begins again before
    EXPECT_EQ(Coming(), "[2024/02/28 13:00:00][2024/02/28 13:10:00][2024/02/28 13:20:00]");
    table.TakeFirst(now = At("2024/02/28 13:00:00"));
    table.PassTo(leader, now);
    now += kMinute;
    table.PassTo(second, now);    // skipped to, before its time
    // Passing to the second follower uses up the turn of the first too, because it stands before
    // it. Both come again with tomorrow's programme.
    EXPECT_EQ(Coming(), "[2024/02/29 13:00:00][2024/02/29 13:10:00][2024/02/29 13:20:00]");
    EXPECT_EQ(table.UntilStart(first, now), 0);
    table.TakeFirst(now = At("2024/02/29 13:00:00"));
    EXPECT_EQ(table.TakeFirst(now = At("2024/02/29 13:10:00")).Get(), first);
}

// Its time comes a moment before the programme in front of it ends.
TEST_F(TimetableTest, AFollowerThatIsDueDoesNotWaitForTheNextProgramme) {
    for (const char* time : {"13:00:00", "2024/02/28 13:00:00"}) {
        now = At("2024/02/28 12:59:00");
        table = {};
        IZItem* leader = Add(time, StartTime::Item);
        IZItem* follower = Follow(leader, 10 * kSecond);
        table.TakeFirst(now = At("2024/02/28 13:00:00"));
        table.PassTo(leader, now);
        // The clock goes back 90 seconds, but the follower still needs just its ten seconds from
        // the leader's start.
        JumpTo("2024/02/28 12:58:30");
        now += 10 * kSecond;
        EXPECT_EQ(table.TakeFirst(now).Get(), follower);
        EXPECT_EQ(table.UntilStart(follower, now), 0);
        table.PassTo(follower, now);
        // Once it has had its turn it belongs to the programme at 13:00, which is ahead again:
        // from 12:58:40 to 13:00:10 is 90 seconds.
        EXPECT_EQ(table.UntilStart(follower, now), 90 * kSecond);
    }
}

TEST_F(TimetableTest, ReadsATimeOfDayAsPeopleDo) {
    // Which day a time of day means is not a matter of the shorter way alone. At 00:02, 23:58 has
    // just passed, and at 22:00, 06:00 is tomorrow's. But at 03:00, 20:00 waits 17 hours, though
    // it was 7 hours ago. A date is simply compared.
    const struct {
        const char *time, *now;
        bool waits;
    } cases[] = {
        {"20:00:00", "2024/02/28 19:59:59", true},
        {"20:00:00", "2024/02/28 20:05:00", false},
        {"23:58:00", "2024/02/29 00:02:00", false},
        {"06:00:00", "2024/02/28 15:00:00", false},
        {"06:00:00", "2024/02/28 22:00:00", true},
        {"20:00:00", "2024/02/28 03:00:00", true},
        {"2024/02/27 20:00:00", "2024/02/28 15:00:00", false},
        {"2024/02/29 20:00:00", "2024/02/28 21:00:00", true},
    };
    for (const auto& c : cases) {
        // Set before Add is called, because AddEntry passes now to the table.
        now = At(c.now);
        EXPECT_EQ(table.UntilStart(Add(c.time, StartTime::Item), now) > 0, c.waits) << c.time << " at " << c.now;
    }
}
