// How pictures are interlaced. Films have stray pictures that say otherwise, so a change needs several in a row.
#pragma once
#include <nolvaret/Enums.h>

#include "family/FrameMarks.h"
#include "family/decoder/FFmpeg.h"

namespace nolvaret {

class InterlaceDetector {
public:
    eZInterlace Take(const AVFrame& picture) {
        const eZInterlace seen = !IsInterlaced(picture)     ? eZI_Progressive
                                 : IsTopFieldFirst(picture) ? eZI_Field1First
                                                            : eZI_Field2First;
        if (seen != candidate_) inRow_ = 0;
        candidate_ = seen;
        if (++inRow_ >= kToBelieve || known_ == eZI_Default) known_ = seen;
        return known_;
    }

private:
    static constexpr int kToBelieve = 5;
    eZInterlace known_ = eZI_Default, candidate_ = eZI_Default;
    int inRow_ = 0;
};

}    // namespace nolvaret
