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
    isBehindGap_ = true;
}

bool LiveItemTime::IsOverAfter(int64_t stood, const Range& range) const {
    Hold hold(lock_);
    return pending_ == kNoTime && lastStop_ + stood >= EndOf(range);
}

bool LiveItemTime::GetItemInOut(Z_TIME* time, const Range& range, int64_t stood) {
    const int64_t in = ToRefTime(range.in);
    Hold hold(lock_);
    const bool isOfferedAgain = std::exchange(lastStart_, time->rtStartTime) == time->rtStartTime;
    int64_t wanted = std::exchange(pending_, kNoTime);
    const bool goesOn = std::exchange(isBehindGap_, false) || (!isOfferedAgain && StartsStretch(time->eFFlags));
    if (wanted == kNoTime && goesOn) offset_ = lastStop_ - time->rtStartTime;
    offset_ += stood;
    if (wanted == kNoTime && time->rtStartTime + offset_ < in) wanted = in;
    if (wanted != kNoTime) offset_ = std::max(wanted, in) - time->rtStartTime;
    isMoved_ = wanted != kNoTime || stood > 0 || (isOfferedAgain && isMoved_);
    if (isMoved_) time->eFFlags = WithBreak(time->eFFlags);
    time->rtStartTime += offset_;
    time->rtEndTime += offset_;
    lastStop_ = time->rtEndTime;
    return time->rtStartTime >= EndOf(range);
}

}    // namespace nolvaret
