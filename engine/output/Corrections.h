// What the client knows better than a film, such as the order of its fields, counts for the filters too. What they make
// of it stays, so these frames are corrected only once.
#pragma once
#include <cstring>

#include "formats/FormatSlots.h"
#include "foundation/DataTag.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameInterfaces.h"

namespace nolvaret {

inline constexpr uint32_t kCorrectedTag = DataTag("CORR");    // the object whose corrections a frame has

inline void MarkCorrected(IZFFrame_I* frame, IUnknown* object) {
    frame->FrameDataSet(kCorrectedTag, sizeof object, &object);
}
// What is left for the object to correct.
inline FormatSlots::Frame ToCorrect(IZFFrame_I* frame, IUnknown* object) {
    int32_t size = 0;
    const uint8_t* data = nullptr;
    if (SUCCEEDED(frame->FrameDataGet(kCorrectedTag, &size, &data)) && data && size == sizeof object &&
        std::memcmp(data, &object, sizeof object) == 0)
        return FormatSlots::Frame::Corrected;
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    return time.eFFlags & eZFF_Reverse ? FormatSlots::Frame::Backwards : FormatSlots::Frame::Forwards;
}

}    // namespace nolvaret
