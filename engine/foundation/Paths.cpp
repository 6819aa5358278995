/*
 * Works on the text of paths alone and never asks the file system. Both conversions first need an
 * absolute base, then count separators: one turns "../" steps into folders cut off the base, the
 * other turns the base's remaining folders into "../" steps. Whatever can't be converted comes
 * back unchanged.
 */
#include "foundation/Paths.h"

#include <algorithm>

namespace nolvaret {
namespace {

constexpr auto npos = std::string_view::npos;

bool IsSeparator(char c) { return c == '/' || c == '\\'; }
bool IsLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

bool IsUrl(std::string_view text) {
    size_t colon = text.find(':');
    // Only the first colon counts, so "C:/a" is no URL.
    return colon != npos && text.substr(colon + 1, 2) == "//";
}

// Where the folders of a path begin: behind a URL's host.
size_t FoldersStart(std::string_view path) {
    if (!IsUrl(path)) return 0;
    return std::min(path.find('/', path.find(':') + 3), path.size());
}

// Takes one "../" off the front.
bool TakeStepUp(std::string_view& path) {
    // A ".." at the very end, with no separator behind it, is taken as a name.
    if (path.size() < 3 || !path.starts_with("..") || !IsSeparator(path[2])) return false;
    path.remove_prefix(3);
    return true;
}

}    // namespace

std::string_view GetFileNamePart(std::string_view path) {
    size_t separator = path.find_last_of("/\\");
    if (separator != npos) return path.substr(separator + 1);
    // From 1 on, since a drive needs a letter before its colon: "C:clip.mp4" gives "clip.mp4".
    size_t colon = path.find(':', 1);
    return colon == npos ? path : path.substr(colon + 1);
}

std::string_view FindFileExtension(std::string_view path) {
    // Separators are searched too, so a point in a folder's name isn't taken: "a.b/c" stops at the
    // slash and has no extension.
    size_t point = path.find_last_of("./\\:");
    if (point == npos || point == 0 || path[point] != '.' || IsSeparator(path[point - 1])) return {};
    return path.substr(point);
}

bool IsAbsolutePathOrUrl(std::string_view path) {
    if (path.starts_with('/') || IsUrl(path)) return true;
    if (path.size() < 4) return false;
    bool drive = IsLetter(path[0]) && path[1] == ':' && IsSeparator(path[2]);
    bool name = IsLetter(path[2]) || (path[2] >= '0' && path[2] <= '9') || path[2] == '.';
    return drive || (path.starts_with("\\\\") && name);
}

std::string MakeAbsolutePathText(std::string_view base, std::string_view path) {
    std::string_view rest = path;
    if (IsAbsolutePathOrUrl(path) || !IsAbsolutePathOrUrl(base)) return std::string(path);
    // A single leading backslash doesn't make a path absolute, so it is dropped here.
    rest.remove_prefix(std::min(rest.find_first_not_of("/\\"), rest.size()));
    int stepsUp = 0;
    while (TakeStepUp(rest)) ++stepsUp;
    if (rest.empty()) return std::string(path);

    size_t start = FoldersStart(base);
    for (size_t end = base.size(); end > start; --end) {
        if (!IsSeparator(base[end - 1])) continue;
        // The first separator from the end closes the base's own folder. With one step up,
        // "/media/lists/a.zpl" passes the slash behind "lists" and is cut behind "/media/".
        if (stepsUp-- == 0) return std::string(base.substr(0, end)).append(rest);
    }
    return std::string(path);
}

std::string MakeRelativePathText(std::string_view base, std::string_view path) {
    if (!IsAbsolutePathOrUrl(base)) return std::string(path);
    auto same = std::mismatch(base.begin(), base.end(), path.begin(), path.end()).first - base.begin();
    // Back to the last whole folder in common: "/media/list1" and "/media/list2" share more
    // letters, but only "/media/".
    size_t folder = base.substr(0, static_cast<size_t>(same)).find_last_of("/\\");
    // At least 1, so that sharing only the root "/" isn't enough. For a URL the slash behind the
    // host is.
    if (folder == npos || folder < std::max<size_t>(FoldersStart(base), 1)) return std::string(path);
    std::string_view rest = path.substr(folder + 1);
    if (rest.empty()) return std::string(path);
    std::string relative;
    // One step for each folder left in the base: "/media/lists/a.zpl" leaves "lists/a.zpl", thus
    // one "../".
    for (char c : base.substr(folder + 1))
        if (IsSeparator(c)) relative += "../";
    return relative.append(rest);
}

}    // namespace nolvaret
