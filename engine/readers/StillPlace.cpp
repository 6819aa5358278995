#include "readers/StillPlace.h"

#include <algorithm>
#include <cmath>

#include "foundation/FrameFlags.h"
#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

constexpr double kMargin = 3 * kMillisecond;    // an end so little ahead counts as reached, as for an out point

}    // namespace

void StillPlace::Open() {
    position_ = 0;
    breakAt_ = rest_.WakeUp();
}

void StillPlace::SetRate(double rate) {
    rate_ = rate;
    breakAt_ = rest_.WakeUp();
}

void StillPlace::GoTo(double seconds, const StillRange& range) {
    if (seconds >= 0) position_ = static_cast<double>(ToRefTime(seconds));
    if (rate_ < 0) {    // no frame begins at the end
        const double last = std::max(0.0, range.End() * kSecond - range.frame);
        position_ = seconds >= 0 ? std::min(position_, last) : last;
    }
    soughtAt_ = breakAt_ = rest_.WakeUp();
}

// One frame reaches to the start of the next, however fast we go, but not beyond the end. So each becomes one frame of
// the output.
StillPlace::Frame StillPlace::Take(const StillRange& range, std::optional<double> shownRate) {
    rest_.End();
    Frame frame{.length = range.frame, .moment = rest_.Moment()};
    const double speed = shownRate.value_or(std::abs(rate_)), end = range.End() * kSecond;
    if (speed != 0) frame.length *= speed;
    if (rate_ > 0 && speed > 1) frame.length = std::clamp(end - position_, range.frame, frame.length);
    Z_TIME& time = frame.time;
    time.rtStartTime = RoundToInt64(position_);
    time.rtEndTime = RoundToInt64(position_ + frame.length);
    if (breakAt_ > shownAt_) time.eFFlags |= eZFF_Break;
    if (rate_ < 0) {
        time.eFFlags |= eZFF_Reverse;
        frame.next = position_ - frame.length;
        frame.isLast = frame.next < -kMargin;
    } else {
        frame.next = rate_ == 0 ? position_ : position_ + frame.length;
        frame.isLast = !range.HasOut() && frame.next + kMargin >= end;
    }
    if (frame.isLast) time.eFFlags |= eZFF_Last;
    return frame;
}

StillPlace::Next StillPlace::GoBack(const Frame& frame, int64_t distance, bool wasShown, const StillRange& range) {
    if (!IsCurrent(frame)) return Next::Frame;
    const double held = position_ - static_cast<double>(distance);
    return GoOnAt(wasShown ? held : held + position_ - frame.next, range);
}

std::optional<StillPlace::Next> StillPlace::TakeBack(const Frame& frame, ReceiverAnswer answer) {
    if (answer == ReceiverAnswer::NotTaken) return IsCurrent(frame) ? Next::SameFrame : Next::Frame;
    if (answer != ReceiverAnswer::HandledEnd) return std::nullopt;
    if (!IsCurrent(frame)) return Next::Frame;
    // The range was left, or the end seen to.
    rest_.Begin(frame.isLast && !HasTurned(frame) ? rest_.Moment() : frame.moment);
    return Next::Rest;
}

StillPlace::Next StillPlace::Show(const Frame& frame, ReceiverAnswer answer, const StillRange& range) {
    shownAt_ = frame.moment;
    if (!IsCurrent(frame)) return Next::Frame;
    if (HasTurned(frame)) return GoOnAt(2 * position_ - frame.next, range);
    position_ = std::max(0.0, frame.next);
    if (frame.isLast) {
        rest_.Begin(rest_.Moment());
        return Next::Rest;
    }
    // A receiver that failed may fail again at once.
    return answer == ReceiverAnswer::Lost ? Next::FrameLater : Next::Frame;
}

StillPlace::Next StillPlace::OfferEndAgain() {
    rest_.End();
    return Next::SameFrame;
}

// Behind a turn, which may have come on the first or the last frame.
StillPlace::Next StillPlace::GoOnAt(double position, const StillRange& range) {
    position_ = std::max(0.0, position);
    const bool isBehind = !range.HasOut() && position + kMargin >= range.duration * kSecond;
    if (rate_ < 0 ? position >= -kMargin : !isBehind) return Next::Frame;
    rest_.Begin(rest_.Moment());
    return Next::End;
}

}    // namespace nolvaret
