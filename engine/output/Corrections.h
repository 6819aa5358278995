// What the client knows better than a film, such as the order of its fields, counts for the filters too. What they make
// of it stays, so these frames are corrected only once.
#pragma once
#include <cstring>

#include "formats/FormatSlots.h"
#include "foundation/DataTag.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameInterfaces.h"

namespace nolvaret {

// For what an object does to a frame only once.
inline void MarkDoneBy(IUnknown* object, uint32_t tag, IZFFrame_I* frame) {
    frame->FrameDataSet(tag, sizeof object, &object);
}
inline bool IsDoneBy(IUnknown* object, uint32_t tag, IZFFrame_I* frame) {
    int32_t size = 0;
    const uint8_t* data = nullptr;
    return SUCCEEDED(frame->FrameDataGet(tag, &size, &data)) && data && size == sizeof object &&
           std::memcmp(data, &object, sizeof object) == 0;
}

inline constexpr uint32_t kCorrectedTag = DataTag("CORR");

inline void MarkCorrected(IZFFrame_I* frame, IUnknown* object) { MarkDoneBy(object, kCorrectedTag, frame); }
// What is left for the object to correct.
inline FormatSlots::Frame ToCorrect(IZFFrame_I* frame, IUnknown* object) {
    if (IsDoneBy(object, kCorrectedTag, frame)) return FormatSlots::Frame::Corrected;
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    return time.eFFlags & eZFF_Reverse ? FormatSlots::Frame::Backwards : FormatSlots::Frame::Forwards;
}

}    // namespace nolvaret
