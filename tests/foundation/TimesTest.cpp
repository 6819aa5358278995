/*
 * Checks the conversions between 100 ns times, frame numbers, timecodes, dates and their texts.
 * Most tests walk a table of inputs and expected results, and many convert there and back, so that
 * an error in either direction shows. TimecodeState adds a rate and a start to the plain
 * functions: the tests set both first and then stamp frames or ask for times. The tests that
 * change the TZ variable put it back, because the time zone belongs to the whole process.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "foundation/DateTime.h"
#include "foundation/RefTime.h"
#include "foundation/TimecodeState.h"
#include "platform/system/LocalTime.h"

namespace nolvaret {
namespace {

// Kept as exact quotients, since the decimal 29.97 is already one part in a million too low.
constexpr double k2997 = 30000 / 1001.0, k5994 = 60000 / 1001.0;

TEST(RefTime, ConvertsAndFormats) {
    EXPECT_EQ(TimeBaseToRefTime(90'000, 1, 90'000), kSecond);
    EXPECT_EQ(TimeBaseToRefTime(kNoTime, 1, 90'000), kNoTime);
    // A denominator of zero leaves the value as it is instead of dividing.
    EXPECT_EQ(TimeBaseToRefTime(5, 1, 0), 5);
    // Both inputs are far beyond int64_t. Their limits must leave room to add two such times
    // without wrapping round to a negative one.
    EXPECT_GT(ToRefTime(1e300) + ToRefTime(HUGE_VAL), ToRefTime(1e300));
    EXPECT_EQ(Gcd64(1920, 1080), 120);
    // The result is 1 even for two zeros, so a caller can divide by it.
    EXPECT_EQ(Gcd64(0, 0), 1);
    // INT64_MIN has no positive counterpart in 64 bits, so simply changing its sign would
    // overflow.
    EXPECT_EQ(Gcd64(INT64_MIN, -1), 1);

    // Three decimals give the milliseconds, and what remains in 100 ns units follows an apostrophe
    // only if it is not zero: 15,000,001 is 1 s, 500 ms and 1 unit, hence 1.500'0001.
    struct {
        int64_t time;
        const char* want;
    } cases[] = {{15'000'000, "1.500"}, {15'000'001, "1.500'0001"}, {-5'000'000, "-0.500"},
                 {kNoTime, "-"},        {kEndOfTime, "*"},          {12'345'678'901'234'567, "1234567890.123'4567"}};
    for (auto& c : cases) EXPECT_EQ(FormatRefTime(c.time), c.want);
}

TEST(Timecode, CountsFrames) {
    // Drop-frame counting skips two names at each minute except every tenth: frame 1800 is ;02,
    // while 17,982 (18,000 less 9 times 2) is 00:10:00;00. In the rows above 30 fps two frames
    // share a number: 101 at 50 fps belongs to pair 50, so it reads 00:00:02:00, and the way back
    // must still give 101 and not 100. At 12.5 fps the first second has 13 frames and the next 12,
    // so frame 24 is 1:11 and 25 is 2:00.
    struct {
        int frame;
        double fps;
        bool drop;
        const char* text;
        uint32_t flags;
    } cases[] = {
        {1799, k2997, true, "00:00:59;29", 0x41},      {1800, k2997, true, "00:01:00;02", 0x41},
        {17981, k2997, true, "00:09:59;29", 0x41},     {17982, k2997, true, "00:10:00;00", 0x41},
        {3601, k5994, true, "00:01:00;02", 0x241},     {101, 50, false, "00:00:02:00", 0x220},
        {100, 30, true, "00:00:03:10", 0x40},    // nothing to drop at a whole rate
        {90'000 * 30, 25, false, "30:00:00:00", 0x20}, {164, 15, false, "00:00:10:14", 0},
        {25, 12.5, false, "00:00:02:00", 0},           {24, 12.5, false, "00:00:01:11", 0},
        {199, 100, false, "00:00:01:49", 0x200},       {241, 120, false, "00:00:02:00", 0x200},
    };
    for (auto& c : cases) {
        Z_TIMECODE timecode = FpsTimeToTimecode(c.frame, c.fps, c.drop);
        EXPECT_EQ(FormatTimecode(timecode), c.text);
        EXPECT_EQ(timecode.eTCFlags, c.flags) << c.text;
        EXPECT_EQ(TimecodeToFrames(timecode, c.fps), c.frame) << c.text;
        // With one of these bits set the timecode carries its own rate, so it converts back
        // without being told one.
        if (c.flags & 0x70) {
            EXPECT_EQ(TimecodeToFrames(timecode, 0), c.frame) << c.text;
        }
    }
}

TEST(Timecode, DropFrameNamesEveryFrameOfTwoHoursOnce) {
    // Twelve blocks of ten minutes with 17,982 frames each. If two frames had the same name, one
    // of them could not come back as itself.
    for (int frame = 0; frame < 2 * 6 * 17982; ++frame)
        ASSERT_EQ(TimecodeToFrames(FpsTimeToTimecode(frame, k2997, true), k2997), frame);
}

TEST(Timecode, MatchesTheClock) {
    // Ten minutes of names are 17,982 frames of 1001/30000 s, which is 599.9994 s on the clock.
    EXPECT_EQ(TimecodeToTime(ParseTimeText("00:10:00;00", k2997), k2997), 5'999'994'000);
    EXPECT_EQ(TimecodeToTime(ParseTimeText("00:00:01:00", 25), 25), kSecond);
    // The names ;00 and ;01 do not exist in this minute. They are taken as the first frame that
    // does, number 1800.
    for (const char* leftOut : {"00:01:00;00", "00:01:00;01", "00:01:00;02"})    // the frame that follows
        EXPECT_EQ(TimecodeToFrames(ParseTimeText(leftOut, k2997), k2997), 1800) << leftOut;
    // A frame at 29.97 lasts about 333,667 units. A time slightly short of it must still give
    // frame 1 and not be cut down to 0.
    EXPECT_EQ(FormatTimecode(TimeToTimecode(333'667 - 10'000, 0, false)), "00:00:00:01");    // 1 ms before it
    // A negative time becomes an invalid timecode, which in turn converts back to -1.
    EXPECT_EQ(TimeToTimecode(-1, 0, false).eTCFlags, eZTCF_Invalid);
    EXPECT_EQ(TimecodeToTime(TimeToTimecode(-1, 0, false), 25), -1);
    // The sum of these fields does not fit into 32 bits, so the result stops at the largest value
    // instead of wrapping.
    Z_TIMECODE huge{INT32_MAX, INT32_MAX, INT32_MAX, INT32_MAX, 0, 0};
    EXPECT_EQ(TimecodeToFrames(huge, 1e9), INT32_MAX);
    EXPECT_GE(FpsTimeToTimecode(INT64_MAX, k2997, true).nHours, 0);
}

TEST(Timecode, ReadsTexts) {
    // Separators may be missing, and digits then fill the fields from the right: 100 is one second
    // and no frames. Too many frames carry over, so 75 at 25 fps become 3 s. Without a rate the
    // flags hold no rate bits, just whether the count is drop-frame.
    struct {
        const char* text;
        double fps;
        const char* want;
        uint32_t flags;
    } cases[] = {
        {"01:08:00:00", 25, "01:08:00:00", 0x20},
        {"01080000", 25, "01:08:00:00", 0x20},
        {"10:20:30;15", k2997, "10:20:30;15", 0x41},
        {"00:00:00:75", 25, "00:00:03:00", 0x20},
        {"1.1", 50, "00:00:00:01", 0x220},
        {"1h30m", 25, "01:30:00:00", 0x20},
        {"90s", 25, "00:01:30:00", 0x20},
        {"00:01:00:00", 0, "00:01:00:00", 0},
        {"00:01:00;02", 0, "00:01:00;02", 1},
        {"100", 0, "00:00:01;00", 1},
    };
    for (auto& c : cases) {
        Z_TIMECODE timecode = ParseTimeText(c.text, c.fps);
        EXPECT_EQ(FormatTimecode(timecode), c.want) << c.text;
        EXPECT_EQ(timecode.eTCFlags, c.flags) << c.text;
    }
    EXPECT_FALSE(IsValidTimecode(ParseTimeText("", 25)));
    EXPECT_EQ(FormatTimecode(ParseTimeText("00:00:00;05", k2997), true), "00:00:00;05.1");
}

TEST(Timecode, GivesInPointsInSeconds) {
    EXPECT_EQ(TimecodeTextToSeconds("00:00:10:00", 0), 10);
    // A plain number is no timecode. The empty result keeps it apart from a valid zero, so the
    // caller can read it in another way.
    EXPECT_EQ(TimecodeTextToSeconds("12.5", 0), std::nullopt);
}

TEST(Timecode, FindsTheFrameOfATime) {
    EXPECT_EQ(FrameNumberAt(4, 25), 100);
    // 3.991 s times 25 is 99.775, which cutting off would turn into 99.
    EXPECT_EQ(FrameNumberAt(3.991, 25), 100);    // times are rounded on their way
    // Real frames are counted here and not pairs, so half a second at 120 fps is 60.
    EXPECT_EQ(FrameNumberAt(0.5, 120), 60);
    EXPECT_EQ(FrameNumberAt(0.5, 100), 50);
}

TEST(TimecodeState, CountsAsItsFilmDoes) {
    TimecodeState state;
    state.SetRate(k2997);
    state.SetStart("10:00:00;00", false);
    // The state's own rate decides, whatever rate the flags name: second 1 is 30 frames of
    // 1001/30000 s, or 1.001 s. The -1 would come back if the timecode could not be placed.
    for (uint32_t flags : {uint32_t{eZTCF_Rate_30_DF}, uint32_t{eZTCF_Rate_30}, 0u}) {
        const Z_TIMECODE second{10, 0, 1, 0, flags, 0};
        EXPECT_NEAR(state.TimecodeToSeconds(&second, -1), 1.001, 1e-6) << flags;
    }
}

TEST(TimecodeState, CountsEachFrameOfADayAtARoundedRate) {
    TimecodeState state;
    // Taken literally, this rate would lag the real one by about 2.6 frames at the end of the day.
    // The state has to recognise the exact rate behind it.
    state.SetRate(29.97);
    state.SetStart("00:00:00;00", true);
    // A day of drop-frame names: 144 blocks of 17,982 frames.
    for (int frame = 0; frame < 2'589'408; ++frame) {
        const Z_TIMECODE timecode = state.TimeToTimecode(frame / k2997);
        ASSERT_EQ(TimecodeToFrames(timecode, k2997), frame) << FormatTimecode(timecode);
    }
}

TEST(TimecodeState, BeginsAnewAtMidnight) {
    for (double rate : {24.0, 25.0, k2997, 50.0, 2 * k2997})
        for (int frame : {0, 1, 2, 3}) {
            TimecodeState state;
            state.SetRate(rate);
            state.SetStart("23:59:59:00", false);
            // The length of one timecode second, which is 1 s at 24 fps but 1.001 s at 29.97.
            // After it the count passes from 23:59:59 to zero.
            const double second = std::lround(rate) / rate;
            const Z_TIMECODE behind = state.TimeToTimecode(second + frame / rate);
            EXPECT_EQ(FormatPoint(behind), FormatPoint(FpsTimeToTimecode(frame, rate, false))) << rate;
            // The timecode is now smaller than the start. It must be read as the next day, not as
            // nearly a day before the start.
            EXPECT_NEAR(state.TimecodeToSeconds(&behind, -1), second + frame / rate, 1e-6) << rate;
        }
}

TEST(TimecodeState, ContinuesTheSourceOrTheClient) {
    // Each frame brings the timecode 10:00:00:00, and the flags decide whether it counts as one
    // from the source.
    auto frameAt = [](double seconds, uint32_t flags) {
        Z_TIME time{};
        time.rtStartTime = ToRefTime(seconds);
        time.tcFrame = {10, 0, 0, 0, flags, 0};
        return time;
    };
    TimecodeState state;
    state.SetRate(25);
    Z_TIME first = frameAt(2, eZTCF_SrcTC_Rate_25), later = frameAt(3, 0);
    state.StampFrame(first);
    // This frame has no flags, so its own timecode is replaced: it lies 1 s after the last one
    // from the source and continues that count.
    state.StampFrame(later);
    EXPECT_EQ(FormatTimecode(first.tcFrame), "10:00:00:00");
    EXPECT_EQ(FormatTimecode(later.tcFrame), "10:00:01:00");
    EXPECT_EQ(state.TimecodeToSeconds(&later.tcFrame, -1), 3);

    // A start set by the client goes before the source's timecode and belongs to time zero, so the
    // frame at 2 s reads 01:00:02:00.
    state.SetStart("01:00:00:00", true);
    state.StampFrame(first);
    EXPECT_EQ(FormatTimecode(first.tcFrame), "01:00:02:00");
    EXPECT_EQ(first.tcFrame.eTCFlags, uint32_t{eZTCF_UserTC_Rate_25});

    state.SetStart("", true);
    EXPECT_EQ(state.GetMode(), TimecodeState::Mode::None);
    EXPECT_EQ(state.TimecodeToSeconds(nullptr, 7), 7);
}

TEST(DateTime, ReadsTimesOfDayAndDates) {
    // A lone number means minutes, and hours past a day wrap, so 25:00:00 is 01:00:00. Years may
    // come first or last.
    struct {
        const char *text, *want;
    } cases[] = {
        {"10:20:30", "10:20:30"},
        {"10:20:30.5", "10:20:30.500"},
        {"20:30", "20:30:00"},
        {"45", "00:45:00"},
        {"1h30m", "01:30:00"},
        {"1m30s", "00:01:30"},
        {"30m", "00:30:00"},
        {"5s", "00:00:05"},
        {"25:00:00", "01:00:00"},
        {"2024-05-17 10:20:30.250", "2024-05-17 10:20:30.250"},
        {"17/05/2024 08:00", "2024-05-17 08:00:00"},
        {"17.05.2024 08:00:00 ", "2024-05-17 08:00:00"},
        {"2024-05-17", "2024-05-17 00:00:00"},
        {"17.05.2024", "2024-05-17 00:00:00"},
        {"", "00:00:00"},
    };
    for (auto& c : cases) EXPECT_EQ(FormatTimeValueText(ParseTimeValueText(c.text)), c.want) << c.text;
    EXPECT_EQ(FormatTimeValueText(ParseTimeValueText("2024-05-17 08:00", true)), "08:00:00");
}

TEST(DateTime, ReadsBackStartTimesOfPlaylists) {
    // Unlike the parser above, this one reads digits after the dot as a count of milliseconds, so
    // .5 is 5 ms, and it cuts longer ones to three. Hours may run past 24 but not reach 48. A
    // frame number at the end is accepted and left out, and days are written without a leading
    // zero.
    struct {
        const char *text, *want;
    } cases[] = {
        {"2024/05/17 10:20:30.250", "2024/05/17 10:20:30.250"},
        {"2024-05-7 10:20", "2024/05/7 10:20:00"},
        {"10:20:30.5", "10:20:30.005"},
        {"2024/05/07", "2024/05/7 00:00:00"},
        {"2027-07-01T20:15:00", "2027/07/1 20:15:00"},
        {"2027-07-01T20:15:00.123456", "2027/07/1 20:15:00.123"},
        {"01.07.2027 20:15", "2027/07/1 20:15:00"},
        {"25:30:00", "25:30:00"},
        {"20:15:00:12", "20:15:00"},
        {"2027/07/01 20:15:00;12", "2027/07/1 20:15:00"},
    };
    for (auto& c : cases) {
        const std::optional<Z_DATETIME> time = ParseDateTimeText(c.text);
        ASSERT_TRUE(time) << c.text;
        EXPECT_EQ(FormatSystemTime(*time), c.want);
    }
    // Each text is refused as a whole, with no part of it used: trailing words, minute 60, a 29
    // February in a year without one.
    for (const char* text :
         {"", "rubbish", "13:00 or so", "12:60", "48:00:00", "2027/02/29 12:00", "2027/13/01 12:00", "07/01 12:00",
          "2027-07-01T", "2027-07-01T20:15:00+02:00Z", "20:15+", "20:15+2:75", "-1:00", "20.15"})
        EXPECT_FALSE(ParseDateTimeText(text)) << text;
}

TEST(DateTime, ReadsTimesOfOtherZones) {
    // One hour ahead of UTC in winter and two in summer, so the test does not depend on the time
    // zone of the machine. tzset makes the C library take the new value.
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    // The offset is removed and the local one added: 20:15 at -0530 is 01:45 UTC on the next day,
    // and 03:45 in local summer time.
    const struct {
        const char *text, *want;
    } cases[] = {{"2031-05-17T20:15:00Z", "2031/05/17 22:15:00"},
                 {"2031-01-17T23:15:00.250z", "2031/01/18 00:15:00.250"},
                 {"2031-05-17T20:15:00+02:00", "2031/05/17 20:15:00"},
                 {"2031/05/17 20:15:00:12-0530", "2031/05/18 03:45:00"},
                 {"9999-01-01T12:00:00+01", "9999/01/1 12:00:00"}};
    for (auto& c : cases) {
        const std::optional<Z_DATETIME> time = ParseDateTimeText(c.text);
        EXPECT_EQ(time ? FormatSystemTime(*time) : "none", c.want) << c.text;
    }
    unsetenv("TZ");
    tzset();
}

// In a time zone that counts leap seconds; a system without it shows UTC.
TEST(Times, AreThoseThatTheSystemShows) {
    setenv("TZ", "right/UTC", 1);
    tzset();
    // A multiple of 60, so the seconds shown are 0 unless the zone counts leap seconds. The offset
    // must then contain them too.
    const std::time_t moment = 1'800'000'000;
    std::tm shown{};
    localtime_r(&moment, &shown);
    const std::chrono::seconds ahead = AheadOfUtc(std::chrono::sys_seconds(std::chrono::seconds(moment)));
    unsetenv("TZ");
    tzset();
    EXPECT_EQ((moment + ahead.count()) % 60, shown.tm_sec);
}

TEST(DateTime, ConvertsFileTimes) {
    EXPECT_EQ(FormatSystemTime(FileTimeToDateTime(15'000'000)), "00:00:01.500");    // a time of day
    // Counted from 1601 in units of 100 ns and shown without a shift to the local zone.
    EXPECT_EQ(FormatSystemTime(FileTimeToDateTime(133'604'148'302'500'000)), "2024/05/17 10:20:30.250");
}

}    // namespace
}    // namespace nolvaret
