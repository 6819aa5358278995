/*
 * Keeps a film's found length on the "file" node with the path and the length first told, which
 * together decide whether a later opening gets it.
 */
#include "fileobject/TrueDuration.h"

namespace nolvaret {
namespace {

constexpr std::string_view kObject = "true_duration", kDuration = "duration";

struct Ended {
    std::string path;
    double told = 0, value = 0;
    bool operator==(const Ended&) const = default;
};

}    // namespace

void KeepTrueDuration(PropertyTree& tree, const std::string& path, double now) {
    const XMLParse::XMLNodePtr file = tree.GetPropsNode("file");
    const double told = GetNodeAttribute(file, kDuration, 0.0);
    if (now <= 0 || now == told) return;
    const Ended before = file->GetObjectVal<Ended>(kObject);
    const bool isKnown = before.path == path && before.value == told;
    // Told 0, found 90, then 95: the node says 90 by then, so the first 0 is kept for openings to
    // match.
    file->SetObjectVal(kObject, Ended{path, isKnown ? before.told : told, now});
    SetNodeAttribute(file, kDuration, now);
}

double TrueDuration(PropertyTree& tree, const std::string& path, double told) {
    const Ended ended = tree.GetPropsNode("file")->GetObjectVal<Ended>(kObject);
    // Another length told at the same path counts as another film.
    return ended.path == path && ended.told == told ? ended.value : told;
}

}    // namespace nolvaret
