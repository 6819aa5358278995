// A text that names films which play as one ("ffconcat").
#pragma once
#include <string>

#include "family/decoder/FFmpeg.h"

namespace nolvaret {

// The list with what FFmpeg doesn't find out: the length of each film, without which it can't seek, and in which units
// its times count, if not in those of the first one. `path` is the list's own.
std::string CompleteList(const std::string& list, const std::string& path, const AVIOInterruptCB& cancelled);

// The times of a packet in the units of the list. `base` are these.
void ConvertTimes(AVPacket& packet, AVRational base);

}    // namespace nolvaret
