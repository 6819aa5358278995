#include "playlist/LiveItemTime.h"

#include <algorithm>
#include <utility>

#include "foundation/FrameFlags.h"

namespace nolvaret {

void LiveItemTime::SetPosition(int64_t position) {
    Hold hold(lock_);
    pending_ = position;
}

bool LiveItemTime::GetItemInOut(Z_TIME* time, const Range& range) {
    const int64_t in = ToRefTime(range.in), out = ToRefTime(range.out);
    Hold hold(lock_);
    const bool isOfferedAgain = std::exchange(lastStart_, time->rtStartTime) == time->rtStartTime;
    int64_t wanted = std::exchange(pending_, kNoTime);
    if (wanted == kNoTime && !isOfferedAgain && StartsStretch(time->eFFlags)) offset_ = lastStop_ - time->rtStartTime;
    if (wanted == kNoTime && time->rtStartTime + offset_ < in) wanted = in;
    if (wanted != kNoTime) offset_ = std::max(wanted, in) - time->rtStartTime;
    isMoved_ = wanted != kNoTime || (isOfferedAgain && isMoved_);
    if (isMoved_) time->eFFlags = WithBreak(time->eFFlags);
    time->rtStartTime += offset_;
    time->rtEndTime += offset_;
    lastStop_ = time->rtEndTime;
    return time->rtStartTime >= (out > in ? out : ToRefTime(range.duration));
}

}    // namespace nolvaret
