// The length of films whose headers don't tell it, or only up to one of the last pictures.
#pragma once
#include "family/decoder/FileInput.h"
#include "family/decoder/MediaInfo.h"

namespace nolvaret {

bool LacksLength(const AVFormatContext& film, const MediaInfo& info);

// Completes the durations in `info`, which was read from `film`. `file` is the same one, opened once more for this.
void FindLength(const AVFormatContext& film, FileInput& file, MediaInfo* info);

}    // namespace nolvaret
