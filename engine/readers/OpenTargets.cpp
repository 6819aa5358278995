/*
 * Sorts targets by their text alone and opens nothing. Schemes are matched by SplitAndMatchKey, or
 * by looking for "://".
 */
#include "readers/OpenTargets.h"

#include "foundation/Paths.h"
#include "foundation/TextTools.h"
#include "proptree/TargetText.h"

namespace nolvaret {
namespace {

std::string_view PortOf(std::string_view url) {
    const size_t scheme = url.find("://");
    if (scheme == url.npos) return {};
    url = url.substr(scheme + 3);
    url = url.substr(0, url.find_first_of("/?"));
    const size_t colon = url.rfind(':');
    return colon == url.npos ? std::string_view() : url.substr(colon + 1);
}

}    // namespace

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

// Ports are compared as text, whatever the scheme or host. The test for empty keeps two different
// targets that name no port from matching.
bool SharePort(std::string_view a, std::string_view b) {
    return a == b || (!PortOf(a).empty() && PortOf(a) == PortOf(b));
}

}    // namespace nolvaret
