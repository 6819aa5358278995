/*
 * Turns file names into the form that a document stores, and back. Going in, a path is made whole
 * with the present folder, then relative to the document; coming out, it is resolved against the
 * document's own path. The prefix "./" marks a name that would otherwise pass for a colour or
 * plain text, so both directions must agree on it.
 */
#include "fileobject/SavedPaths.h"

#include <algorithm>
#include <filesystem>

#include "foundation/Paths.h"
#include "packer/TargetOptions.h"
#include "readers/ImageTarget.h"

namespace nolvaret {
namespace {

constexpr std::string_view kHere = "./";

}    // namespace

std::string WholePath(const std::string& path) {
    if (path.empty() || path.starts_with('<') || IsAbsolutePathOrUrl(path) || IsImageFileName(path) == ImageKind::Drawn)
        return path;
    std::error_code error;
    const std::filesystem::path folder = std::filesystem::current_path(error);
    if (error) return path;
    const std::filesystem::path whole = MakeAbsolutePathText((folder / "").native(), path);
    // Folding "a/../b" into "b" would name another file if "a" is a link, so such a path keeps its
    // steps.
    const bool hasLink =
        std::ranges::find(whole, "..") != whole.end();    // perhaps: only the disk knows where that leads
    return hasLink ? whole : whole.lexically_normal();
}

std::string RelativePathForDocument(const std::string& document, const std::string& path) {
    const std::string relative = MakeRelativePathText(document, path);
    const bool wouldBeDrawn = relative != path && IsImageFileName(relative) == ImageKind::Drawn;
    return wouldBeDrawn ? std::string(kHere) + relative : relative;
}

std::string PathForDocument(const std::string& document, const std::string& path) {
    return RelativePathForDocument(document, WholePath(path));
}

std::string PathFromDocument(const std::string& document, const std::string& path) {
    // This comes before the prefix is cut off: "red" stays a colour, while "./red" becomes the
    // file "red" beside the document.
    if (IsImageFileName(path) == ImageKind::Drawn) return path;
    return MakeAbsolutePathText(document, path.starts_with(kHere) ? path.substr(kHere.size()) : path);
}

std::string TextForDocument(const std::string& document, const std::string& text) {
    if (!IsAbsolutePathOrUrl(text) || FindFileExtension(text).empty()) return text;
    const std::string relative = MakeRelativePathText(document, text);
    return relative == text ? text : std::string(kHere) + relative;
}

std::string TextFromDocument(const std::string& document, const std::string& text) {
    const bool namesFile = text.starts_with(kHere) && !FindFileExtension(text).empty();
    // A document without a whole path gives nothing to resolve against, so "./logo.png" then stays
    // as it is.
    return namesFile && IsAbsolutePathOrUrl(document) ? PathFromDocument(document, text) : text;
}

void ChangeCompanionPaths(const XMLParse::XMLNodePtr& film, const std::string& document, PathChange change) {
    for (std::string_view name : target_options::kCompanionFiles)
        if (std::string path; film->GetAttribute(name, &path)) film->SetAttributeT(name, change(document, path));
}

}    // namespace nolvaret
