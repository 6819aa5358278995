// Where a transport or program stream was joined of several, each with a clock of its own.
#pragma once
#include <vector>

#include "family/decoder/FileInput.h"
#include "family/decoder/MediaInfo.h"

namespace nolvaret {

bool MayHaveParts(const AVFormatContext& film);

// The end of a transport stream, which FFmpeg has read by now, may have other streams than its beginning, of the same
// kinds. With this option each of them goes on where the one before it was. Where all are sent side by side it changes
// nothing.
bool GoesOnInOtherStreams(const AVFormatContext& film);
inline constexpr char kMergesStreams[] = "merge_pmt_versions";

// None for a film in one piece. Else `info`, which was read from `film`, gets the length of all parts together. `file`
// is the same one, opened once more for this.
std::vector<FilmPart> FindParts(const AVFormatContext& film, FileInput& file, MediaInfo* info);

}    // namespace nolvaret
