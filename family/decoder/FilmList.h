// A text that names films which play as one ("ffconcat").
#pragma once
#include <string>

#include "family/decoder/FFmpeg.h"

namespace nolvaret {

// The list with the length of each film, also where it told none: without them all, FFmpeg can't seek in it. `path` is
// the list's own.
std::string AddDurations(const std::string& list, const std::string& path, const AVIOInterruptCB& cancelled);

}    // namespace nolvaret
