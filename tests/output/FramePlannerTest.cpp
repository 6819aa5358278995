/*
 * Plans which output frames each input of a stream turns into, and from which of its pictures they
 * are made, without touching a real picture. Put hands one input's time to the planner, together
 * with the formats and the speed set at that moment, and writes the plan as a short text; PutRow
 * does this for a row of inputs. The planner remembers its place on the output's time line, so
 * inputs must come in order. A new case starts with Reset or with a break.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <map>

#include "output/FramePlanner.h"
#include "tests/output/ConvertTools.h"

namespace nolvaret::convert {
namespace {

using testing::ElementsAre;

// The inputs of one stream in a row, and what becomes of them: "0-40 whole" in milliseconds, "kept" or "-".
class FramePlannerTest : public testing::Test {
protected:
    std::string Put(int64_t start, int64_t length, uint32_t flags = 0) {
        // Milliseconds become units of 100 ns here and are divided back below. That division cuts
        // off, so frames of 33.3 ms read "0-33", "33-66", "66-100".
        const Z_TIME time{start * 10000, (start + length) * 10000, {}, flags};
        // Moves the planner on, so it must be called once per input.
        const FramePlanner::Plan plan = planner.ScheduleOutputFrames(time, input, output, rate);
        std::string text;
        for (const FramePlanner::Job& job : plan.jobs) {
            // Indexed by the value of job.picture, so the order has to match that of the
            // enumeration.
            constexpr const char* kNames[] = {"first", "second", "whole", "joined"};
            // "joined 1+0" means that the second field of the kept input is used, but not that of
            // the new one. When neither is used the numbers are left out.
            text += (text.empty() ? "" : ", ") + std::to_string(job.time.rtStartTime / 10000) + "-" +
                    std::to_string(job.time.rtEndTime / 10000) + " " + kNames[int(job.picture)] +
                    (job.ofKeptSecond || job.ofInputSecond
                         ? " " + std::to_string(job.ofKeptSecond) + "+" + std::to_string(job.ofInputSecond)
                         : "") +
                    (job.time.eFFlags & eZFF_Break ? " break" : "") + (job.time.eFFlags & eZFF_Last ? " last" : "");
        }
        // An input may give frames and be kept as well, for a frame that it shares with the next
        // one. "-" means that it gives nothing and is not kept.
        if (plan.keepsInput) text += text.empty() ? "kept" : ", kept";
        return text.empty() ? "-" : text;
    }
    // The first one is a break.
    std::vector<std::string> PutRow(int count, int64_t start, int64_t length, int64_t step = 0) {
        std::vector<std::string> texts;
        // Without a step, inputs follow each other without a gap. A negative step goes back
        // through the film.
        for (int i = 0; i < count; ++i)
            texts.push_back(Put(start + i * (step ? step : length), length, i == 0 ? 1u : 0u));
        return texts;
    }

    FramePlanner planner;
    Z_VID_PROPS input = Video(25), output = Video(25);
    double rate = 1;
};

TEST_F(FramePlannerTest, PutsEachRateOntoAnother) {
    // An example: from 25 to interlaced 30, the frame 66-100 has fields whose middles lie at 75
    // and 92 ms. The second input covers 40-80 and the third 80-120, so one field comes from
    // either: the second is kept and the third gives "joined". If the input is interlaced too, 75
    // lies in the second field of the kept one, hence "1+0".
    struct {
        Z_VID_PROPS input, output;
        double rate;
        std::vector<std::string> want;
    } cases[] = {
        {Video(25), Video(25), 1, {"0-40 whole break", "40-80 whole", "80-120 whole"}},
        {Video(25), Video(50), 1, {"0-20 whole break, 20-40 whole", "40-60 whole, 60-80 whole"}},
        {Video(50), Video(25), 1, {"0-40 whole break", "-", "40-80 whole", "-"}},
        {Video(50), Video(25, eZI_Field1First), 1, {"kept", "0-40 joined break", "kept", "40-80 joined"}},
        {Video(25),
         Video(30, eZI_Field1First),
         1,
         {"0-33 whole break", "33-66 whole, kept", "66-100 joined, kept", "100-133 joined, 133-166 whole",
          "166-200 whole"}},
        {Video(25, eZI_Field1First), Video(50), 1, {"0-20 first break, 20-40 second", "40-60 first, 60-80 second"}},
        {Video(25, eZI_Field1First), Video(25), 1, {"0-40 whole break", "40-80 whole"}},
        {Video(25, eZI_Field1First), Video(25, eZI_Field1First), 0.5, {"0-40 first break, 40-80 second"}},
        {Video(25, eZI_Field1First),
         Video(30, eZI_Field1First),
         1,
         {"0-33 whole break", "33-66 first, kept", "66-100 joined 1+0, kept", "100-133 joined 1+0, 133-166 second",
          "166-200 whole"}},
        {Video(30, eZI_Field1First),
         Video(25, eZI_Field1First),
         1,
         {"0-40 whole break", "kept", "40-80 joined, kept", "80-120 joined 1+0, kept", "120-160 joined 1+0",
          "160-200 whole"}},
        {Video(24, eZI_Field1First), Video(25, eZI_Field1First), 1, {"0-40 whole break", "40-80 whole"}},
        {Video(25, eZI_Field1First),
         Video(25, eZI_Field1First),
         2,
         {"kept", "0-40 joined break", "kept", "40-80 joined"}},
        {Video(50), Video(25, eZI_Field1First), 2, {"kept", "-", "0-40 joined break", "-"}},
        {Video(50), Video(25, eZI_Field1First), -1, {"kept", "0-40 joined break", "kept", "40-80 joined"}},
        {Video(25), Video(25), 2, {"0-40 whole break", "-", "40-80 whole", "-"}},
        {Video(25), Video(25), 0.5, {"0-40 whole break, 40-80 whole", "80-120 whole, 120-160 whole"}},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.input.dblRate) + " to " + std::to_string(c.output.dblRate) + " at " +
                     std::to_string(c.rate));
        planner.Reset();
        input = c.input, output = c.output, rate = c.rate;
        // The lengths are rounded to milliseconds, 33 for a rate of 30 and 42 for 24, and the
        // results must not drift from that.
        EXPECT_EQ(PutRow(int(c.want.size()), 0, std::llround(1000 / input.dblRate)), c.want);
    }
}

TEST_F(FramePlannerTest, BeginsAtTheFrameInWhichABreakLies) {
    // 1010 lies in the output frame that begins at 1000, so the row begins there and goes on
    // without the 10 ms.
    EXPECT_THAT(PutRow(2, 1010, 40), ElementsAre("1000-1040 whole break", "1040-1080 whole"));
    output = Video(50);
    EXPECT_THAT(PutRow(1, 1079, 40), ElementsAre("1080-1100 whole break, 1100-1120 whole"));    // 1 ms is nothing
    // 2 ms are too many to round up to 1080. The row goes back to 1040, a multiple of the input's
    // 40 ms, and not to 1060, though output frames last 20 ms.
    EXPECT_THAT(PutRow(1, 1078, 40), ElementsAre("1040-1060 whole break, 1060-1080 whole"));
    EXPECT_EQ(Put(500, 40), "1080-1100 whole, 1100-1120 whole");    // only a break may jump
}

// What is missing between two inputs is filled, once the lengths of frames are ours.
TEST_F(FramePlannerTest, FillsGapsBetweenInputs) {
    output = Video(50);
    PutRow(2, 0, 40);
    // The row ended at 80, and this input ends at 220. The 140 ms between them are seven frames of
    // 20 ms, and the new picture fills them all.
    EXPECT_EQ(Put(180, 40),
              "80-100 whole, 100-120 whole, 120-140 whole, 140-160 whole, 160-180 whole, 180-200 whole, 200-220 whole");
}

// Times step by half a picture, as at a splice or when a feed's clocks are compared, and are rounded to milliseconds.
TEST_F(FramePlannerTest, PicturesAtTheOutputsRateStayWholeWhereverTheyLie) {
    for (double fps : {25.0, 30000 / 1001.0})
        for (eZInterlace interlace : {eZI_Progressive, eZI_Field1First})
            for (double step : {0.5, -0.5})
                for (uint32_t flags : {0u, uint32_t(eZFF_Live)}) {
                    SCOPED_TRACE(testing::Message() << fps << " fps, " << interlace << ", " << step << ", " << flags);
                    planner.Reset();
                    input = Video(fps), output = Video(fps, interlace);
                    // From picture 10 on the times are shifted by half a picture. At 25 fps it
                    // begins at 420 or 380 instead of 400, so picture 9 lasts 60 or 20 ms.
                    const auto begin = [&](int i) { return std::llround((i + (i < 10 ? 0 : step)) * 1000 / fps); };
                    for (int i = 0; i < 100; ++i) {
                        const std::string frame = Put(begin(i), begin(i + 1) - begin(i), flags | (i == 0));
                        // The ending rules out joined, kept and dropped pictures. The missing
                        // comma rules out a second frame.
                        ASSERT_THAT(frame, testing::EndsWith(i == 0 ? " whole break" : " whole")) << i;
                        ASSERT_EQ(frame.find(','), frame.npos) << i << ": " << frame;
                    }
                }
}

// On a DVD: two fields of one picture, three of the next. Containers tell the rate of either.
TEST_F(FramePlannerTest, ATelecinedFilmIsShownByFields) {
    output = Video(30000 / 1001.0, eZI_Field1First);
    std::vector<std::string> shown[2];
    for (const bool tellsFilm : {true, false}) {
        planner.Reset();
        input = Video(tellsFilm ? 24000 / 1001.0 : 30000 / 1001.0);
        // i * 5 / 2 is a whole number of fields: 0, 2, 5, 7, 10. The integer division makes the
        // pattern of two and three, and a field lasts 1001 / 60 ms.
        const auto begin = [](int i) { return std::llround((i * 5 / 2) * 1001 / 60.0); };
        for (int i = 0; i < 100; ++i) shown[tellsFilm].push_back(Put(begin(i), begin(i + 1) - begin(i), i == 0));
    }
    const auto joined = [](const std::string& text) { return text.find("joined") != text.npos; };
    // Four pictures A to D give the fields AA BBB CC DDD, which pair up as AA, BB, BC, CD, DD. Two
    // of those five frames are joined, so 100 pictures give 50.
    EXPECT_EQ(std::ranges::count_if(shown[true], joined), 50);
    for (int i = 4; i < 100; ++i) EXPECT_EQ(shown[false][i], shown[true][i]) << i;    // by then it's plain
}

// As on a DVD, or from a camera that tells when each picture was taken.
TEST_F(FramePlannerTest, UnevenTimesLosePicturesOrRepeatThemButNotBoth) {
    constexpr double kFilm = 24000 / 1001.0;
    const auto telecined = [](int i) { return i * 5 / 2 * 1001 / 60.0; };
    // Up to 5 ms off in either direction, but repeatable. The first picture is exact, so that the
    // row begins at 0.
    const auto jittering = [](double fps) {
        return [fps](int i) { return i * 1000 / fps + (i == 0 ? 0 : 5 * std::sin(i * i * 1.7)); };
    };
    struct {
        const char* name;
        double tells, fps, rate;
        std::function<double(int)> begin;    // ms
    } cases[] = {
        {"telecined", kFilm, kFilm, 1, telecined},  {"as television", 30000 / 1001.0, kFilm, 1, telecined},
        {"backwards", kFilm, kFilm, -1, telecined}, {"slower", 24, 24, 1, jittering(24)},
        {"faster", 26.5, 26.5, 1, jittering(26.5)},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.name);
        planner.Reset();
        input = Video(c.tells), rate = c.rate;
        int lost = 0, repeated = 0;
        for (int i = 0; i < 1000; ++i) {
            // Backwards the numbers fall from 1000 to 1, while each picture keeps its own begin
            // and end.
            const int number = rate < 0 ? 1000 - i : i;
            const int64_t begin = std::llround(c.begin(number)), end = std::llround(c.begin(number + 1));
            const std::string frames = Put(begin, end - begin, (i == 0) | (rate < 0 ? uint32_t(eZFF_Reverse) : 0));
            lost += frames == "-";
            repeated += frames.find(',') != frames.npos;
        }
        // For film this is 1000 * (25 / 23.976 - 1), about 43 pictures shown twice and none lost.
        // At 26.5 fps it is about -57, so 57 are lost and none repeated.
        const double more = 1000 * (25 / c.fps - 1);    // frames than pictures
        EXPECT_NEAR(lost, std::max(0.0, -more), 1);
        EXPECT_NEAR(repeated, std::max(0.0, more), 1);
    }
}

// The film may end between two frames.
TEST_F(FramePlannerTest, NoPictureIsLostBehindATelecinedFilm) {
    output = Video(25, eZI_Field1First);
    for (int64_t i = 0, begin = 0; i < 20; ++i) {
        // Ten pictures of 40 and 60 ms in turn last 500 ms, which is 12.5 output frames. The even
        // pictures behind them thus begin in the middle of a frame. "kept" is good enough here, as
        // such a picture is still to be shown.
        const int64_t length = i < 10 && i % 2 == 1 ? 60 : 40;
        EXPECT_NE(Put(begin, length, i == 0), "-") << i;
        begin += length;
    }
}

TEST_F(FramePlannerTest, ThirtyPicturesLoseAWholeOneNowAndThenInNtsc) {
    input = Video(30), output = Video(30000 / 1001.0, eZI_Field1First);
    std::map<std::string, int> shown;
    for (int i = 0; i < 3000; ++i) {
        const std::string frame = Put(i * 100 / 3, 33, i == 0);
        // Takes the text behind the times. For "-" there is no space, find gives npos, and adding
        // 1 wraps to 0, so the whole text is the key.
        ++shown[frame.substr(frame.find(' ') + 1)];
    }
    // 3000 pictures at 30 last 100 seconds, into which 2997 frames of 29.97 fit. Three are lost
    // whole, and none is joined from two pictures.
    EXPECT_THAT(shown, ElementsAre(std::pair("-", 3), std::pair("whole", 2996), std::pair("whole break", 1)));
}

TEST_F(FramePlannerTest, BackwardsPlayRunsForwards) {
    rate = -1;
    // The inputs begin at 2000, 1960 and 1920, but the output goes on upwards from the break.
    EXPECT_THAT(PutRow(3, 2000, 40, -40), ElementsAre("2000-2040 whole break", "2040-2080 whole", "2080-2120 whole"));
}

// A film whose key frames alone are shown.
TEST_F(FramePlannerTest, BackwardsEachPictureLastsAsLongAsItself) {
    rate = -4;
    // Called directly, with times in units of 100 ns: 10.0 to 10.4 seconds first, then 9.0 to
    // 10.0. At four times the speed, the second takes 250 ms or 6.25 frames; with the half frame
    // that the first leaves over, that makes 7.
    planner.ScheduleOutputFrames({100'000'000, 104'000'000, {}, 1 | eZFF_Reverse}, input, output, rate);
    EXPECT_EQ(
        planner.ScheduleOutputFrames({90'000'000, 100'000'000, {}, eZFF_Reverse}, input, output, rate).jobs.size(), 7u);
}

// A pause repeats one input; each repeat is as long as an output frame, and gives exactly one.
TEST_F(FramePlannerTest, EachRepeatInAPauseIsOneFrame) {
    for (const auto& [from, to] : {std::pair(25, 50), std::pair(50, 25), std::pair(25, 25)})
        for (uint32_t flags : {uint32_t(eZFF_Pause), eZFF_Pause | uint32_t(eZFF_Last)}) {
            SCOPED_TRACE(std::to_string(from) + " to " + std::to_string(to) + (flags & eZFF_Last ? ", last" : ""));
            planner.Reset();
            input = Video(from), output = Video(to);
            PutRow(4, 0, 1000 / from);
            for (int i = 0; i < 5; ++i) {
                // The start stays at the end of the row, 160 ms for 25 fps or 80 for 50, and the
                // length is that of an output frame. The planner must neither drop the repeat
                // because time stands still nor double it because of the rates.
                const std::string frame = Put(4000 / from, 1000 / to, flags);
                EXPECT_NE(frame, "-");
                EXPECT_EQ(frame.find(','), frame.npos) << frame;
            }
        }
}

TEST_F(FramePlannerTest, OnlyTheLastFrameIsMarkedLast) {
    output = Video(50);
    PutRow(1, 0, 40);
    // Marking 40-60 as well would end the stream one frame too early.
    EXPECT_EQ(Put(40, 40, eZFF_Last), "40-60 whole, 60-80 whole last");
}

TEST_F(FramePlannerTest, UnusableTimesGetTheUsualLength) {
    EXPECT_EQ(Put(0, 0, eZFF_Break), "0-40 whole break");
    // Neither 0 nor 1 ms can be the length of a picture, so it is taken from the rate: 40 ms at
    // 25. Without a rate, some frame still has to come.
    EXPECT_EQ(Put(40, 1), "40-80 whole");
    input.dblRate = 0;
    EXPECT_NE(Put(80, 0), "-");
}

}    // namespace
}    // namespace nolvaret::convert
