// Where a transport or program stream was joined of several, each with a clock of its own.
#pragma once
#include <vector>

#include "family/decoder/FileInput.h"
#include "family/decoder/MediaInfo.h"

namespace nolvaret {

bool MayHaveParts(const AVFormatContext& film);

// A transport stream may go on with other codecs or packet ids. The bytes at which they begin, from that of the film
// on.
std::vector<int64_t> FindReels(const AVFormatContext& film, FileInput& file);

// None for a film in one piece. Else `info`, which was read from `film`, gets the length of all parts together. `file`
// is the same one, opened once more for this.
std::vector<FilmPart> FindParts(const AVFormatContext& film, FileInput& file, const std::vector<int64_t>& reels,
                                MediaInfo* info);

}    // namespace nolvaret
