// A text that names films which play as one ("ffconcat").
#pragma once
#include <string>

#include "family/decoder/FFmpeg.h"

namespace nolvaret {

// The list with what FFmpeg doesn't find out: the length of each film, without which it can't seek, and in which units
// its times count, if not in those of the first one. Films that are missing or can't be opened are left out, since it
// ends there. `path` is the list's own.
std::string CompleteList(const std::string& list, const std::string& path, const AVIOInterruptCB& cancelled);

inline constexpr int64_t kLeastOfFilm = 100 * kMillisecond;    // less isn't missed at its end

// A list in which a film ends early, and the next one begins then. No text: there is none.
struct ShorterList {
    std::string text;
    int64_t next = kNoTime;    // when that begins, 100 ns from the list's start
};

// A complete list without the rest of the film that was read up to that time, and without so many behind it.
ShorterList LeaveOutRest(const std::string& list, int64_t time, size_t more);

// A complete list without the time between these, if the film there has ended before its length.
ShorterList CloseGap(const std::string& list, int64_t from, int64_t to);

// Whether a file is such a list.
bool JoinsFilms(AVIOContext& file);

// The times of a packet in the units of the list. `base` are these.
void ConvertTimes(AVPacket& packet, AVRational base);

}    // namespace nolvaret
