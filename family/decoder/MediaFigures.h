// What a client may ask of the media that it plays, in numbers.
#pragma once
#include <cstdint>

namespace nolvaret {

// What is known of the opened media at one moment. Plain numbers, since they cross to another process as they are.
struct MediaFigures {
    int64_t duration = 0;    // 100 ns, 0 when unknown; grows with the file
    int64_t bitRate = 0;     // bits per second, as the file tells
    // Packets ahead of the decoder, 100 ns: of the stream that makes the time line, and the most of each kind
    int64_t buffered = 0, bufferedVideo = 0, bufferedAudio = 0, bufferedData = 0, bufferedSubtitles = 0;
    int64_t videoRate = 0, audioRate = 0, dataRate = 0;    // bytes per second
    int64_t videoTracks = 0, audioTracks = 0, subtitleTracks = 0, programs = 0;
    int64_t isNetwork = 0;        // it can't be positioned
    int64_t isUnstoppable = 0;    // its sender can't be made to wait
    int64_t grows = 0;
    int64_t isRewritten = 0;       // the file has another content than the one that was opened
    int64_t signal = 0;            // a StreamSignal
    int64_t bringsSegments = 0;    // a live stream, and each of them comes at once
    int64_t newestSegment = 0, newestSince = 0, hasStopped = 0;    // of such a stream: see LiveEdge.h
    int64_t hasJustBegun = 0;    // its sender has answered the opening, which takes a little longer
    // Why a companion file isn't there, as 32 bits; 0: it is
    int64_t lacksSound = 0, lacksEye = 0, lacksCaptions = 0;

    bool operator==(const MediaFigures&) const = default;
};

}    // namespace nolvaret
