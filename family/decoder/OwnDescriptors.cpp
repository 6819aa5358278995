/*
 * Judges a target by its text alone, without asking the file system.
 */
#include "family/decoder/OwnDescriptors.h"

#include <filesystem>
#include <string>

#include "foundation/TextTools.h"

namespace nolvaret {

bool NamesOwnDescriptor(std::string_view target) {
    if (StartsWithNoCase(target, "pipe://") || StartsWithNoCase(target, "fd://")) return true;
    std::string_view afterScheme;
    if (StartsWithNoCase(target, "file://", &afterScheme)) target = afterScheme;
    // Detours are folded first, so that "/dev/./fd/3" is recognised as "/dev/fd/3". Symbolic links
    // aren't followed.
    const std::string path = std::filesystem::path(target).lexically_normal();
    for (std::string_view folder : {"/dev/fd/", "/proc/self/", "/proc/thread-self/"})
        if (path.starts_with(folder)) return true;
    return path == "/dev/stdin";
}

}    // namespace nolvaret
