/*
 * Maps the times that a live source counts onto the item's line, frame by frame. Each frame is
 * placed by what the last one was given, or at the position set before, which the first frame uses
 * up. One lock guards both.
 */
#include "playlist/LiveItemTime.h"

#include <algorithm>
#include <utility>

#include "foundation/FrameFlags.h"

namespace nolvaret {
namespace {

int64_t EndOf(const LiveItemTime::Range& range) { return ToRefTime(range.out > range.in ? range.out : range.duration); }

}    // namespace

void LiveItemTime::SetPosition(int64_t position) {
    Hold hold(lock_);
    pending_ = position;
}

bool LiveItemTime::IsSent() const {
    Hold hold(lock_);
    return pending_ != kNoTime;
}

void LiveItemTime::MarkGap() {
    Hold hold(lock_);
    lastStart_ = kNoTime;
}

bool LiveItemTime::IsOverAfter(int64_t stood, const Range& range) const {
    Hold hold(lock_);
    return pending_ == kNoTime && last_.rtEndTime + stood >= EndOf(range);
}

bool LiveItemTime::GetItemInOut(Z_TIME* time, const Range& range, int64_t stood) {
    const int64_t in = ToRefTime(range.in), length = time->rtEndTime - time->rtStartTime;
    Hold hold(lock_);
    const int64_t source = time->rtStartTime, wanted = std::exchange(pending_, kNoTime);
    const bool isOfferedAgain = source == lastStart_;
    const bool goesOn = lastStart_ == kNoTime || (!isOfferedAgain && StartsStretch(time->eFFlags));
    // Behind a gap or at a new stretch the frame joins the last end. Otherwise the source's
    // distance counts: if source time 500 s was given 10 s, 500.04 s gets 10.04 s.
    int64_t start = (goesOn ? last_.rtEndTime : last_.rtStartTime + source - lastStart_) + stood;
    const bool isSent = wanted != kNoTime || start < in;
    if (isSent) start = std::max(wanted, in);
    // A position is used up by the first offer, so a repeated frame takes its break flag from what
    // it was given then.
    const bool hadBreak = isOfferedAgain && StartsStretch(last_.eFFlags) && !LeavesTimeline(time->eFFlags);
    if (isSent || stood > 0 || hadBreak) time->eFFlags = WithBreak(time->eFFlags);
    time->rtStartTime = start;
    time->rtEndTime = start + length;
    lastStart_ = source;
    last_ = *time;
    return start >= EndOf(range);
}

}    // namespace nolvaret
