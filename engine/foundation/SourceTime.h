// Where the picture of a converted frame lies in its film.
#pragma once
#include <cstring>
#include <optional>

#include "foundation/DataTag.h"
#include "foundation/FrameInterfaces.h"

namespace nolvaret {

// None: the frame's own time says it.
inline std::optional<Z_TIME> SourceTimeOf(IZFFrame_I* frame) {
    int32_t size = 0;
    const uint8_t* data = nullptr;
    if (FAILED(frame->FrameDataGet(kSourceTimeTag, &size, &data)) || size != sizeof(Z_TIME) || !data)
        return std::nullopt;
    Z_TIME source;
    std::memcpy(&source, data, sizeof source);
    return source;
}

}    // namespace nolvaret
