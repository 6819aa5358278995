/*
 * Moves frame times from a source's clock onto an output line that runs on across loops and seeks.
 * RebaseFrameTime picks a duration and lets Advance find the span and update the caller's state,
 * then turns the reason for a new offset into output flags.
 */
#include "exchange/FrameTimeline.h"

#include <cmath>

#include "formats/FrameDuration.h"
#include "foundation/FrameFlags.h"

namespace nolvaret {
namespace {

constexpr double kNoRateDuration = 40 * kMillisecond;
constexpr int64_t kNoDuration = 1000;    // an end this close to the start says nothing

struct Span {
    int64_t start, end;
};

Span Advance(RebaseState& state, double duration, const Z_TIME& time, int64_t tolerance, RebaseReason* reason) {
    if (time.rtStartTime == 0 && time.rtEndTime == 0 && time.eFFlags == 0) {    // no time of its own
        // next stays a fraction and is rounded anew for each frame, so errors don't add up and
        // each end meets the next start.
        Span span{RoundToInt64(state.next), RoundToInt64(state.next + duration)};
        state.next += duration;
        return span;
    }
    bool isBreak = time.eFFlags & eZFF_Break, isLast = time.eFFlags & eZFF_Last, isFirst = state.offset == kNoTime;
    bool jumps = !isBreak && !isFirst && tolerance > 0 &&
                 std::abs(static_cast<double>(time.rtStartTime) + static_cast<double>(state.offset) - state.next) >
                     static_cast<double>(tolerance);
    if (isFirst || isBreak || isLast || jumps) {
        *reason = isFirst   ? RebaseReason::First
                  : isBreak ? RebaseReason::Break
                  : isLast  ? RebaseReason::Last
                            : RebaseReason::Jump;
        // With next at 200 ms, an offset of 0 and a tolerance of 100 ms, a source back at 0 is 200
        // ms off: the offset becomes 200 ms and the frame starts there. One at 205 ms keeps its
        // offset and the small gap.
        state.offset = static_cast<int64_t>(state.next - static_cast<double>(time.rtStartTime));
    }
    Span span;
    span.start = time.rtStartTime + state.offset;
    span.end = time.rtEndTime > time.rtStartTime + kNoDuration ? time.rtEndTime + state.offset
                                                               : span.start + RoundToInt64(duration);
    state.next = static_cast<double>(span.end);
    return span;
}

}    // namespace

Z_TIME RebaseFrameTime(RebaseState& state, const Z_VID_PROPS* props, const Z_TIME& time, int64_t tolerance,
                       RebaseReason* reason) {
    double duration = props ? FrameDurationFromRate(props->dblRate, 0) : 0;
    // Written this way, the test catches NaN as well.
    if (!(duration > 0)) duration = kNoRateDuration;

    Z_TIME output = time;
    // Advance sets the offset, so whether a line begins has to be read before it.
    output.eFFlags = state.offset == kNoTime ? WithBreak(time.eFFlags) : time.eFFlags & ~eZFF_Break;

    RebaseReason why = RebaseReason::None;
    Span span = Advance(state, duration, time, tolerance, &why);
    output.rtStartTime = span.start;
    output.rtEndTime = span.end;

    // Set after the Break was cleared, so that a repeat still reads as a pause.
    if (IsPauseRepeat(time.eFFlags)) output.eFFlags |= eZFF_Pause;
    if (why == RebaseReason::First)
        output.eFFlags = WithBreak(output.eFFlags);
    else if (time.eFFlags & eZFF_AddedFrame)
        output.eFFlags |= eZFF_AddedFrame;
    else if ((time.eFFlags & eZFF_SkippedFrame) || why == RebaseReason::Break || why == RebaseReason::Jump)
        output.eFFlags |= eZFF_SkippedFrame;
    if (reason) *reason = why;
    return output;
}

}    // namespace nolvaret
