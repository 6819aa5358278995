// Where a transport or program stream or a FLAC was joined of several, each with a clock of its own.
#pragma once
#include <functional>
#include <optional>
#include <vector>

#include "family/decoder/FileInput.h"
#include "family/decoder/MediaInfo.h"

namespace nolvaret {

bool MayHaveParts(const AVFormatContext& film);

// A transport stream may go on with other codecs or packet ids. The bytes at which they begin, from that of the film
// on.
std::vector<int64_t> FindReels(const AVFormatContext& film, FileInput& file);

// One that is met on the way, in which that byte lies. The part before it begins at `before`, its pictures are over at
// `end` (100 ns; no time: that isn't known), and its times are so much too early. None if the same streams go on, or
// the clock doesn't: the parts behind it would have to move. `info`: of the film.
std::optional<FilmPart> ReadReel(const AVFormatContext& film, FileInput& file, int64_t byte, int64_t before,
                                 const MediaInfo& info, int main, int64_t end, int64_t offset);

// None for a film in one piece. Else `info`, which was read from `film`, gets the length of all parts together. `file`
// is the same one, opened once more for this.
std::vector<FilmPart> FindParts(const AVFormatContext& film, FileInput& file, const std::vector<int64_t>& reels,
                                MediaInfo* info);

// A search for a time ends just before it, at that byte, or where a recording has paused. But it may also come upon a
// short part with a clock of its own, which wasn't found: then the time lies before that, where the film's clock fits.
// Gives the byte at which to begin. `film`: its size and length; `timeFrom`: of what comes first from a byte on.
int64_t PassShortPart(int64_t byte, int64_t time, const FilmPart& film,
                      const std::function<int64_t(int64_t byte)>& timeFrom);

}    // namespace nolvaret
