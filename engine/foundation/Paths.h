// File names and URLs as texts. "/" and "\" both separate folders, "/" is written.
#pragma once
#include <string>
#include <string_view>

namespace nolvaret {

// What follows the last separator, or a drive's colon.
std::string_view GetFileNamePart(std::string_view path);
// With its point: ".mp4". Empty when there is none; a point that begins the name starts no extension.
std::string_view FindFileExtension(std::string_view path);

// URLs, and paths that begin with "/". Paths with a drive or server count too, though nothing opens them here.
bool IsAbsolutePathOrUrl(std::string_view path);

// The path as the file `base` means it: "../clip.mp4" in /media/lists/a.zpl is /media/clip.mp4. An absolute path, one
// that climbs above the base, and any path without an absolute base come back as they are.
std::string MakeAbsolutePathText(std::string_view base, std::string_view path);
// The other way: how the file `base` names the path, so that both may move together. A path that has no folder in
// common with an absolute base stays as it is. Case counts.
std::string MakeRelativePathText(std::string_view base, std::string_view path);

}    // namespace nolvaret
