#include "readers/OpenTargets.h"

#include "proptree/TargetText.h"

namespace nolvaret {

bool IsObjectUrl(std::string_view target, std::string* rest) {
    return SplitAndMatchKey(target, "nolvaret", nullptr, rest) || SplitAndMatchKey(target, "nr", nullptr, rest);
}

bool IsStreamUrl(std::string_view target) {
    std::string scheme;
    return SplitAndMatchKey(target, {}, &scheme) && (scheme == "rtmp" || scheme == "udp" || scheme == "rtsp");
}

XMLParse::XMLNodePtr FindTargetOptions(const XMLParse::XMLNodePtr& root, std::string_view target) {
    XMLParse::XMLNodePtr file = GetNode(root, "file");
    if (!file) return file;
    XMLParse::XMLNodePtr next = file->PropsNodeGetOrCreate("next", false);
    return next && GetNodeAttribute(next, "path", "") == target ? next : file;
}

}    // namespace nolvaret
