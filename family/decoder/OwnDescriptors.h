// Targets that only this process can open.
#pragma once
#include <string_view>

namespace nolvaret {

// "/dev/stdin", what lies below "/dev/fd" or "/proc/self", and FFmpeg's own names for descriptors.
bool NamesOwnDescriptor(std::string_view target);

}    // namespace nolvaret
