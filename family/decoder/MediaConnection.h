// A target that FFmpeg has opened, with all that this reads through.
#pragma once
#include <nolvaret/Results.h>

#include <memory>
#include <string>

#include "family/decoder/FeedInput.h"
#include "family/decoder/FileInput.h"
#include "family/decoder/Reading.h"
#include "family/decoder/RtpInput.h"
#include "family/decoder/SegmentFilm.h"
#include "family/decoder/SegmentInput.h"

namespace nolvaret {

// Else a file of this machine, which may still lead to streams.
bool IsRemote(const std::string& target);
bool NamesStreams(const std::string& target);

// On the reading thread.
struct MediaConnection {
    std::unique_ptr<FileInput> file;    // these before what reads from them
    std::unique_ptr<RtpInput> rtp;
    std::unique_ptr<FeedInput> feed;
    std::unique_ptr<SegmentInput> segments;
    MediaFilePtr media, next;                // all streams are those of `media`. Of HLS, `next` may be read by now
    std::unique_ptr<SegmentFilm> stretch;    // of HLS
    StretchTimes times;
    int64_t origin = 0;    // of its playlists' times

    // `before`: of the same HLS stream, which goes on where that was lost, or at the stretch that it couldn't read. A
    // file that is there already is read from its beginning again.
    HRESULT Open(Reading& reading, const MediaConnection* before = nullptr, bool isLost = false);
    // What is in it, and how fast it comes.
    HRESULT FindStreams(Reading& reading, std::shared_ptr<MediaInfo>* info, SenderPace* pace);
    int Read(AVPacket* packet) { return stretch ? stretch->Read(packet, times) : av_read_frame(media.get(), packet); }

    // ---- Of HLS. `main`: the stream whose variant is read from there on ----
    void BeginStretches();
    // From the segment at that time on, or from its beginning. False: it can't be opened now.
    bool OpenStretch(Reading& reading, int number, int main, int64_t time = 0);
    bool GoTo(Reading& reading, int main, int64_t time);    // to its last key frame before that, or at it

    // What SegmentInput has learned stays.
    void Close();
};

// For FFmpeg, with the client's own.
AVDictionary* MakeOptions(const Reading& reading);

}    // namespace nolvaret
