#include "readers/OpenTargets.h"

#include "proptree/TargetText.h"

namespace nolvaret {

bool IsObjectUrl(std::string_view target, std::string* rest) {
    return SplitAndMatchKey(target, "nolvaret", nullptr, rest) || SplitAndMatchKey(target, "nr", nullptr, rest);
}

bool IsRemoteTarget(std::string_view target) {
    return target.find("://") != target.npos && !target.starts_with("file:");
}

bool IsStreamUrl(std::string_view target) {
    std::string scheme;
    return SplitAndMatchKey(target, {}, &scheme) && (scheme == "rtmp" || scheme == "udp" || scheme == "rtsp");
}

}    // namespace nolvaret
