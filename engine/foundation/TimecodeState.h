// Where an object's timecodes begin: from its source, given by a client, or not at all.
#pragma once
#include <cstdint>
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

    // An empty text takes the start away again.
    void SetStart(std::string_view text, bool fromUser, double fps, DropFrame drop = DropFrame::FromTimecode);

    // Seconds from the start, inside the frame; the default for a missing or invalid timecode, and without a rate.
    double TimecodeToSeconds(const Z_TIMECODE* timecode, double fps, double otherwise) const;
    Z_TIMECODE TimeToTimecode(double seconds, double fps) const;

    // Writes the timecode of an outgoing frame.
    void StampFrame(Z_TIME& time, double fps);

    Mode GetMode() const { return mode_; }

private:
    int32_t startFrame_ = 0;
    Mode mode_ = Mode::None;
    bool dropFrame_ = false;
};

}    // namespace nolvaret
