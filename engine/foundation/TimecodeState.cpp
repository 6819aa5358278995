/*
 * Converts between seconds and timecodes through frame numbers counted from startFrame_. That
 * start comes from a text, which CountStart reads at the current rate, or from a source timecode
 * that StampFrame meets while the mode is None. The text is kept, so rate and start may be set in
 * either order. The mode decides whether a frame keeps its timecode or gets a computed one.
 */
#include "foundation/TimecodeState.h"

#include <algorithm>

#include "foundation/RefTime.h"

namespace nolvaret {

void TimecodeState::SetRate(double fps) {
    fps = ExactRate(fps);    // 29.97 would be a frame behind after some hours
    if (fps == fps_) return;
    fps_ = fps;
    CountStart();
}

void TimecodeState::SetStart(std::string_view text, bool fromUser, DropFrame drop) {
    start_ = text;
    drop_ = drop;
    startFrame_ = 0;
    dropFrame_ = false;
    mode_ = text.empty() ? Mode::None : fromUser ? Mode::User : Mode::Source;
    CountStart();
}

void TimecodeState::CountStart() {
    // Without a text the start frame stays as it is: 0 after SetStart, or the number StampFrame
    // took from a frame.
    if (start_.empty()) return;
    const Z_TIMECODE start = ParseTimeText(start_, fps_, drop_);
    startFrame_ = TimecodeToFrames(start, fps_);
    dropFrame_ = drop_ == DropFrame::FromTimecode ? start.eTCFlags & eZTCF_DropFrame : drop_ == DropFrame::Yes;
}

double TimecodeState::TimecodeToSeconds(const Z_TIMECODE* timecode, double otherwise) const {
    if (!timecode || !IsValidTimecode(*timecode) || fps_ <= 0) return otherwise;
    // The film has one frame of that number, however the client writes it.
    const DropFrame drop = mode_ == Mode::None ? DropFrame::FromTimecode : dropFrame_ ? DropFrame::Yes : DropFrame::No;
    auto framesOf = [&](const Z_TIMECODE& code) { return int64_t{TimecodeToFrames(code, fps_, drop)}; };
    const uint32_t flags = timecode->eTCFlags;
    const int64_t day = framesOf({24, 0, 0, 0, flags, 0}) - framesOf({0, 0, 0, 0, flags, 0});
    int64_t frames = framesOf(*timecode) - startFrame_;
    // At 25 fps a day has 2160000 frames. From a start of 23:00:00:00, 01:00:00:00 gives 90000 -
    // 2070000 = -1980000 and so counts as the next day: 180000 frames, 7200 s. Codes up to half a
    // day early give 0.
    if (frames < -day / 2) frames += day;    // behind midnight
    return static_cast<double>(std::max<int64_t>(frames, 0)) / fps_;
}

Z_TIMECODE TimecodeState::TimeToTimecode(double seconds) const {
    Z_TIMECODE timecode{};
    timecode.eTCFlags = eZTCF_Invalid;
    if (fps_ <= 0) return timecode;
    timecode = FpsTimeToTimecode(FrameNumberAt(seconds, fps_) + startFrame_, fps_, dropFrame_);
    if (mode_ != Mode::None) timecode.nHours %= 24;    // else it is the time since the start
    if (mode_ == Mode::Source) timecode.eTCFlags |= eZTCF_SrcTC;
    if (mode_ == Mode::User) timecode.eTCFlags |= eZTCF_UserTC;
    return timecode;
}

void TimecodeState::StampFrame(Z_TIME& time, bool isRelayed) {
    // Forgets only a start learned from a source, so that the frame at hand can supply a new one
    // below.
    if (isRelayed && mode_ == Mode::Source) SetStart({}, false);
    const double seconds = ToSeconds(time.rtStartTime);
    const bool fromSource = time.tcFrame.eTCFlags & eZTCF_SrcTC;
    if (mode_ == Mode::User || (mode_ == Mode::Source && !fromSource)) {
        time.tcFrame = TimeToTimecode(seconds);
    } else if (mode_ == Mode::None && fromSource && fps_ > 0) {
        // From now on our own timecodes continue those of the source.
        const int64_t start = TimecodeToFrames(time.tcFrame, fps_) - FrameNumberAt(seconds, fps_);
        // The timecode is smaller than the frame's own position. The mode stays None, so a later
        // frame may still supply the start.
        if (start < 0) return;
        startFrame_ = static_cast<int32_t>(start);
        dropFrame_ = time.tcFrame.eTCFlags & eZTCF_DropFrame;
        mode_ = Mode::Source;
    }
}

}    // namespace nolvaret
