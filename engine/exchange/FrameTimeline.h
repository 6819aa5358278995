// Puts the times of frames, which jump at loops, seeks and between files, onto one line without gaps.
#pragma once
#include <nolvaret/Records.h>

#include "foundation/RefTime.h"

namespace nolvaret {

// One for each stream, used by the thread that delivers it.
struct RebaseState {
    int64_t offset = kNoTime;    // from source to output time; none: the next frame begins a line
    double next = 0;             // where the next frame is expected

    bool operator==(const RebaseState&) const = default;
};

enum class RebaseReason { None, First, Break, Last, Jump };    // why the offset was taken anew

// The frame's time on the line. Its flags then say what happened there: eZFF_Break only begins a line, a jump or a
// Break of the source inside it reads eZFF_SkippedFrame. A tolerance of 0 follows every jump.
Z_TIME RebaseFrameTime(RebaseState& state, const Z_VID_PROPS* props, const Z_TIME& time, int64_t tolerance,
                       RebaseReason* reason = nullptr);

}    // namespace nolvaret
