// Whether the last converted picture can be shown again.
#pragma once
#include <nolvaret/Records.h>

#include <string>

#include "proptree/Node.h"

namespace nolvaret {

// What a conversion depends on, as of the last call. One for each conversion path, used by one thread at a time.
struct GeometryCache {
    bool hasFrame = false;
    int64_t pictureId = 0;    // instead of the frame, whose memory is soon needed again
    Z_VID_PROPS source{}, target{};
    std::string crop, mirror, rotate, scalingQuality;    // the options of those names
};

// True when the frame shows the same picture as before, and neither its format, the target's nor an option has changed.
// Records the new state. Without a target or options, these count as unchanged. An object that is no frame gives false.
bool ReadVideoGeometryOptions(GeometryCache* cache, IUnknown* frame, const Z_VID_PROPS* target,
                              const XMLParse::XMLNodePtr& options);

}    // namespace nolvaret
