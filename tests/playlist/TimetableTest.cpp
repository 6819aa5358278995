// Which entries come due, and when, as the clock runs and jumps.
#include <gtest/gtest.h>

#include "foundation/DateTime.h"
#include "playlist/CCoZItem.h"
#include "playlist/Timetable.h"

using namespace nolvaret;

namespace {

int64_t At(const std::string& text) { return DateTimeToFileTime(*ParseDateTimeText(text)); }

struct TimetableTest : testing::Test {
    IZItem* Add(const std::string& time) {
        items.push_back(MakeObject<CCoZItem>(nullptr, nullptr));
        table.Add(items.back().Get(), true, *ParseDateTimeText(time), now);
        return items.back().Get();
    }
    void JumpTo(const std::string& time) { table.FollowJump({std::exchange(now, At(time)), At(time)}); }
    std::string Coming() {
        std::string text;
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
    EXPECT_EQ(DateTimeToFileTime({0, 0, 0, 12, 30, 15, 250}), 450'152'500'000);
}

TEST_F(TimetableTest, RunsDatesOnceAndTimesOfDayDaily) {
    IZItem *daily = Add("13:00:00"), *dated = Add("2024/02/28 13:00:00");
    Add("11:00:00");
    Add("2024/02/28 11:00:00");
    EXPECT_EQ(Coming(), "[2024/02/28 13:00:00][2024/02/28 13:00:00][2024/02/29 11:00:00]");
    const int64_t due = table.Find(daily)->due;
    EXPECT_EQ(table.TakeFirst(due).Get(), daily);

    // An edit of the list tells of the same time again, at the moment when it is overdue.
    table.Add(dated, true, *ParseDateTimeText("2024/02/28 13:00:00"), due + kSecond);
    EXPECT_EQ(table.TakeFirst(due + kSecond).Get(), dated);
    EXPECT_EQ(table.Find(daily)->due, due + 864'000'000'000);
    EXPECT_EQ(Coming(), "[2024/02/29 11:00:00][2024/02/29 13:00:00]");
    EXPECT_EQ(table.Find(dated)->runCount, 1);
    EXPECT_EQ(FormatSystemTime(table.Find(dated)->lastRun), "2024/02/28 13:00:01");
}

TEST_F(TimetableTest, FollowsAClockThatIsSet) {
    for (const char* time : {"12:30:00", "2024/02/28 12:30:00", "14:00:00", "2024/02/28 15:00:00"}) Add(time);
    for (int i = 0; i < 2; ++i) table.TakeFirst(now = At("2024/02/28 12:30:01"));

    JumpTo("2024/02/28 12:00:00");    // what has run doesn't run again
    EXPECT_EQ(Coming(), "[2024/02/28 14:00:00][2024/02/28 15:00:00][2024/02/29 12:30:00]");
    JumpTo("2024/02/28 16:00:00");
    EXPECT_EQ(Coming(), "[2024/02/29 12:30:00][2024/02/29 14:00:00]");
    JumpTo("2023/01/01 13:00:00");
    EXPECT_EQ(Coming(), "[2023/01/1 14:00:00][2023/01/2 12:30:00][2024/02/28 15:00:00]");

    now = At("2023/01/01 14:00:01");    // overdue before the jump
    JumpTo("2023/01/01 18:00:00");
    EXPECT_EQ(Coming(), "[2023/01/1 14:00:00][2023/01/2 12:30:00][2024/02/28 15:00:00]");
}
