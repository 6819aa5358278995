/*
 * Feeds RebaseFrameTime with source times that jump, break, pause or are absent, and checks that
 * the returned times form one line. The state passed in carries that line from call to call, so
 * the calls of a test build on each other and can't be reordered. Besides the times, the flags and
 * the reason show whether a step was taken as a break.
 */
#include <gtest/gtest.h>

#include "exchange/FrameTimeline.h"

namespace nolvaret {
namespace {

constexpr uint32_t kLost = eZFF_SkippedFrame;

// One stream after the other; each step goes on from the one before.
TEST(RebaseFrameTime, GivesOneLineWithoutGaps) {
    // After "first" the source is 5'000'000 ahead, so "jump" would land at 4'000'000 instead of
    // 800'000 and is pulled back. "within tolerance" keeps its gap of 50'000. Without a usable
    // time or end, a frame lasts 400'000. Tolerance 0 turns the check off: the last step is
    // 1'000'000 late and stays so.
    struct {
        const char* what;
        int64_t start, end;
        uint32_t flags;
        int64_t tolerance;
        int64_t wantStart, wantEnd;
        uint32_t wantFlags;
        RebaseReason reason;
    } steps[] = {
        {"first", 5'000'000, 5'400'000, 0, 100'000, 0, 400'000, eZFF_Break, RebaseReason::First},
        {"next", 5'400'000, 5'800'000, 0, 100'000, 400'000, 800'000, 0, RebaseReason::None},
        {"jump", 9'000'000, 9'400'000, 0, 100'000, 800'000, 1'200'000, kLost, RebaseReason::Jump},
        {"within tolerance", 9'450'000, 9'850'000, 0, 100'000, 1'250'000, 1'650'000, 0, RebaseReason::None},
        {"source breaks", 100, 400'100, eZFF_Break, 100'000, 1'650'000, 2'050'000, kLost, RebaseReason::Break},
        {"last", 400'100, 800'100, eZFF_Last, 100'000, 2'050'000, 2'450'000, eZFF_Last, RebaseReason::Last},
        {"no time", 0, 0, 0, 100'000, 2'450'000, 2'850'000, 0, RebaseReason::None},
        {"no end", 1'200'100, 1'200'600, 0, 100'000, 2'850'000, 3'250'000, 0, RebaseReason::None},
        {"paused", 1'600'100, 2'000'100, eZFF_Pause, 100'000, 3'250'000, 3'650'000, eZFF_Pause | kLost,
         RebaseReason::Break},
        {"jump without tolerance", 3'000'100, 3'400'100, eZFF_AddedFrame, 0, 4'650'000, 5'050'000, eZFF_AddedFrame,
         RebaseReason::None},
    };
    RebaseState state;
    for (const auto& step : steps) {
        const Z_TIME time{step.start, step.end, {}, step.flags};
        RebaseReason reason{};
        const Z_TIME got = RebaseFrameTime(state, nullptr, time, step.tolerance, &reason);
        EXPECT_EQ(got.rtStartTime, step.wantStart) << step.what;
        EXPECT_EQ(got.rtEndTime, step.wantEnd) << step.what;
        EXPECT_EQ(got.eFFlags, step.wantFlags) << step.what;
        EXPECT_EQ(reason, step.reason) << step.what;
    }
}

// Without a time, or paused, the first frame still begins a line.
TEST(RebaseFrameTime, FirstFrameBeginsALine) {
    // The line begins at the preset value, not at 0.
    RebaseState state{.next = 1'000'000};
    Z_TIME got = RebaseFrameTime(state, nullptr, {}, 0);
    EXPECT_EQ(got.rtStartTime, 1'000'000);
    EXPECT_EQ(got.rtEndTime, 1'400'000);
    EXPECT_EQ(got.eFFlags, eZFF_Break);
    // A frame without a time gives no offset to the source, so the next one still counts as the
    // first and gets the break flag, in place of its pause.
    EXPECT_EQ(state.offset, kNoTime);
    got = RebaseFrameTime(state, nullptr, {500, 400'500, {}, eZFF_Pause}, 0);
    EXPECT_EQ(got.rtStartTime, 1'400'000);
    EXPECT_EQ(got.eFFlags, eZFF_Break);
}

}    // namespace
}    // namespace nolvaret
