// An HLS stream is read in stretches (SegmentList.h), each of which FFmpeg opens as a film of its own. Its packets get
// the streams and the times of the first one.
#pragma once
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <vector>

extern "C" {
#include <libavcodec/bsf.h>
}

#include "family/decoder/MediaInfo.h"

namespace nolvaret {

// How their times run on. All are in 100 ns.
struct StretchTimes {
    std::map<int, int64_t> offsets;    // that are added, by the stretches' numbers, where they are exact
    std::optional<int64_t> end;        // of the pictures that were read last

    // Of a stretch whose own times begin there. A playlist only tells about when that is: `expected`.
    int64_t OffsetOf(int stretch, int64_t first, int64_t expected);
};

// On the reading thread.
class SegmentFilm {
public:
    // `first`: the film whose streams are known; of those only the ones of `program` go on, if there is any.
    SegmentFilm(AVFormatContext& film, const AVFormatContext& first, const AVProgram* program, int number,
                bool hasFragments);

    int64_t Begin(StretchTimes& times, int64_t expected);    // tells when that is
    int Read(AVPacket* packet, StretchTimes& times);         // as av_read_frame
    // To the last key frame before the time, or at it. False: it isn't there.
    bool GoTo(int streamIndex, int64_t time);

    bool HasSameStreams() const { return hasSameStreams_; }
    // Where it has other codecs they tell these. Null: it is the first one.
    const std::shared_ptr<const MediaInfo>& Streams() const { return streams_; }

private:
    struct Line {
        int like = -1;            // the first film's stream; below 0: it has none, and this one is left out
        AVRational base{1, 1};    // in which that counts its times
        std::unique_ptr<AVBSFContext, FreeWith<av_bsf_free>> filter;    // of pictures that lie in MP4 otherwise
        bool hasHeader = false;                                         // which the decoder doesn't know yet
    };

    struct Waiting {
        PacketPtr packet;
        int64_t time;
    };

    int ReadNext(AVPacket* packet, StretchTimes& times);
    bool AwaitsStream() const;

    AVFormatContext& film_;
    const bool hasFragments_;
    const int number_, main_;    // the stream whose packets tell how far it was read
    const int64_t length_;
    std::vector<Line> lines_;
    // A fragment may have all its sound behind its pictures, which live would count as lost then.
    std::deque<Waiting> waiting_;
    bool hasSameStreams_ = true;
    std::shared_ptr<const MediaInfo> streams_;
    int64_t offset_ = 0, begin_ = 0;
};

}    // namespace nolvaret
