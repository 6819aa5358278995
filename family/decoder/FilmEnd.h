// The length of films whose headers don't tell it, or only up to one of the last pictures.
#pragma once
#include <string_view>

#include "family/decoder/FileInput.h"
#include "family/decoder/MediaInfo.h"

namespace nolvaret {

// The byte at which the pictures of a whole film end, by the first kHeaderBytes of its file. A recorder tells it last:
// until then it's the end of time. 0: it is never told there, as only Matroska and MXF do.
int64_t ToldEnd(std::string_view header);
inline constexpr int kHeaderBytes = 256;

bool IsProgramStream(const AVFormatContext& film);

// A film that is open was opened once more: its times are to be told in the same units.
void KeepUnits(const AVFormatContext& film, AVFormatContext* again);

// When the last packet of a stream has been shown or heard.
struct StreamEnd {
    int64_t wait = kNoTime;    // of its first packet, from when that is decoded until it is shown
    int64_t end = kNoTime;     // 100 ns

    // `isCounted`: only when it is decoded is right for each packet, as in a program stream.
    void Add(const AVPacket& packet, const MediaStream& stream, bool isCounted);
};

bool LacksLength(const AVFormatContext& film, const MediaInfo& info);

// Completes the durations in `info`, which was read from `film`. `file` is the same one, opened once more for this.
void FindLength(const AVFormatContext& film, FileInput& file, MediaInfo* info);

}    // namespace nolvaret
