#include "readers/OpenTargets.h"

#include "foundation/Paths.h"
#include "foundation/TextTools.h"
#include "proptree/TargetText.h"

namespace nolvaret {

bool IsObjectUrl(std::string_view target, std::string* rest) {
    return SplitAndMatchKey(target, "nolvaret", nullptr, rest) || SplitAndMatchKey(target, "nr", nullptr, rest);
}

bool IsRemoteTarget(std::string_view target) {
    if (EqualNoCase(FindFileExtension(target), ".sdp")) return true;    // it only tells where the feed comes from
    return target.find("://") != target.npos && !target.starts_with("file:");
}

bool IsStreamUrl(std::string_view target) {
    std::string scheme;
    return SplitAndMatchKey(target, {}, &scheme) && (scheme == "rtmp" || scheme == "udp" || scheme == "rtsp");
}

}    // namespace nolvaret
