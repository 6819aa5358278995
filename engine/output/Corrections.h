// What the client knows better than a film, such as the order of its fields, counts for the filters too. What they make
// of it stays, so these frames are corrected only once.
#pragma once
#include <cstring>

#include "foundation/DataTag.h"
#include "foundation/FrameInterfaces.h"

namespace nolvaret {

inline constexpr uint32_t kCorrectedTag = DataTag("CORR");    // the object whose corrections a frame has

inline void MarkCorrected(IZFFrame_I* frame, IUnknown* object) {
    frame->FrameDataSet(kCorrectedTag, sizeof object, &object);
}
inline bool IsCorrected(IZFFrame_I* frame, IUnknown* object) {
    int32_t size = 0;
    const uint8_t* data = nullptr;
    return SUCCEEDED(frame->FrameDataGet(kCorrectedTag, &size, &data)) && data && size == sizeof object &&
           std::memcmp(data, &object, sizeof object) == 0;
}

}    // namespace nolvaret
