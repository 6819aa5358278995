#include "foundation/TimecodeState.h"

#include <algorithm>
#include <cmath>

#include "foundation/RefTime.h"

namespace nolvaret {

void TimecodeState::SetStart(std::string_view text, bool fromUser, double fps, DropFrame drop) {
    *this = {};
    if (text.empty()) return;
    mode_ = fromUser ? Mode::User : Mode::Source;
    Z_TIMECODE start = ParseTimeText(text, fps, drop);
    startFrame_ = TimecodeToFrames(start, 0);
    dropFrame_ = drop == DropFrame::FromTimecode ? start.eTCFlags & eZTCF_DropFrame : drop == DropFrame::Yes;
}

double TimecodeState::TimecodeToSeconds(const Z_TIMECODE* timecode, double fps, double otherwise) const {
    if (!timecode || !IsValidTimecode(*timecode) || fps <= 0) return otherwise;
    int64_t frames = std::max<int64_t>(int64_t{TimecodeToFrames(*timecode, fps)} - startFrame_, 0);
    bool fractional = fps - std::floor(fps) > 0.001;
    return static_cast<double>(frames) / fps + (fractional ? 0.003 : 0);
}

Z_TIMECODE TimecodeState::TimeToTimecode(double seconds, double fps) const {
    Z_TIMECODE timecode{};
    timecode.eTCFlags = eZTCF_Invalid;
    if (fps <= 0) return timecode;
    timecode = FpsTimeToTimecode(FrameNumberAt(seconds, fps) + startFrame_, fps, dropFrame_);
    if (mode_ == Mode::Source) timecode.eTCFlags |= eZTCF_SrcTC;
    if (mode_ == Mode::User) timecode.eTCFlags |= eZTCF_UserTC;
    return timecode;
}

void TimecodeState::StampFrame(Z_TIME& time, double fps) {
    double seconds = ToSeconds(time.rtStartTime);
    bool fromSource = time.tcFrame.eTCFlags & eZTCF_SrcTC;
    if (mode_ == Mode::User || (mode_ == Mode::Source && !fromSource)) {
        time.tcFrame = TimeToTimecode(seconds, fps);
    } else if (mode_ == Mode::None && fromSource && fps > 0) {
        // From now on our own timecodes continue those of the source.
        int64_t start = TimecodeToFrames(time.tcFrame, 0) - FrameNumberAt(seconds, fps);
        if (start < 0) return;
        startFrame_ = static_cast<int32_t>(start);
        dropFrame_ = time.tcFrame.eTCFlags & eZTCF_DropFrame;
        mode_ = Mode::Source;
    }
}

}    // namespace nolvaret
