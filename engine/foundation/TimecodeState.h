// Counts the timecodes of a file, an item or a list: from which frame, at which rate, and whether numbers are dropped.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "foundation/Timecode.h"

namespace nolvaret {

// Not for several threads at once.
class TimecodeState {
public:
    enum class Mode {
        None,    // takes the first timecode that comes with the source as the start
        Source,
        User,    // replaces those of the source
    };

    // Frames per second; 0: unknown as yet. A start that was set before counts at this rate too.
    void SetRate(double fps);
    bool KnowsRate() const { return fps_ > 0; }

    // The timecode of time 0. An empty text takes it away again.
    void SetStart(std::string_view text, bool fromUser, DropFrame drop = DropFrame::FromTimecode);

    // When that frame begins, in seconds from the start; the default for a missing or invalid timecode, and without a
    // rate.
    double TimecodeToSeconds(const Z_TIMECODE* timecode, double otherwise) const;
    Z_TIMECODE TimeToTimecode(double seconds) const;

    // Writes the timecode of an outgoing frame. isRelayed: another object's, whose film may have changed.
    void StampFrame(Z_TIME& time, bool isRelayed = false);

    Mode GetMode() const { return mode_; }

private:
    void CountStart();

    double fps_ = 0;
    std::string start_;    // as it was set; empty: taken from a frame
    DropFrame drop_ = DropFrame::FromTimecode;
    int32_t startFrame_ = 0;
    Mode mode_ = Mode::None;
    bool dropFrame_ = false;
};

}    // namespace nolvaret
