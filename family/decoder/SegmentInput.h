// Reads the tables of an HLS stream along with FFmpeg, which opens its segments by itself.
#pragma once
#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "family/decoder/FFmpeg.h"
#include "family/decoder/Reading.h"
#include "family/decoder/SegmentTimes.h"
#include "family/decoder/StreamTables.h"
#include "family/decoder/TransportSegment.h"

namespace nolvaret {

class SegmentInput {
public:
    // For a stream that isn't open yet, and has to be closed first. It ends FFmpeg's waits, and learns how far a live
    // stream has got.
    SegmentInput(AVFormatContext& feed, Reading& reading);
    SegmentInput(const SegmentInput&) = delete;
    SegmentInput& operator=(const SegmentInput&) = delete;

    // On the steady clock, also of a stream without segments; nothing where FFmpeg makes its connection otherwise.
    std::optional<std::chrono::steady_clock::time_point> AnsweredAt() const { return answeredAt_; }
    // Whether a stream has another codec than in the first segment, in all that FFmpeg has read.
    bool HasOtherCodec();
    // A playlist has said that nothing follows.
    bool HasEnded();
    // Its encoder has begun anew: FFmpeg would wait until that has counted up to the old numbers.
    bool HasBegunAnew();
    // Its pictures have a playlist without new segments. The sound, which has its own, mustn't go on without them.
    bool HasStalled();
    SegmentTimes& Times() { return times_; }
    // Before FFmpeg reads it. False: it's something else, and is as it was.
    bool TakePlaylist(AVIOContext& bytes, const std::string& url);

private:
    struct Connection {
        SegmentInput* input;
        AVIOContext* bytes;
        StreamTables* tables;
        int64_t readTo;
        std::string address;
        std::string playlist = {};    // as far as it has come; empty for a segment
    };

    struct Part {
        std::string name;
        int64_t offset = 0, size = INT64_MAX;    // in its file; else it's the whole
        bool isHttp = false;
    };

    static int Open(AVFormatContext* feed, AVIOContext** place, const char* url, int flags, AVDictionary** options);
    int OpenSegment(AVFormatContext* feed, AVIOContext** place, const char* url, int flags, const AVDictionary* options,
                    const Part& part);
    static int Close(AVFormatContext* feed, AVIOContext* connection);
    static int EndsWait(void* self);
    static unsigned long BeforeRefill(unsigned long connection, const uint8_t* bytes, unsigned size);
    void ReadNew();
    void ReadNew(Connection& connection);
    void Take(const SegmentList& list);
    Part PartOf(std::string_view url, const AVDictionary* options) const;
    void Prepare(const AVFormatContext& feed);
    void ConvertFragments(const AVFormatContext& feed, AVIOContext** place, Part& part);

    int (*const open_)(AVFormatContext*, AVIOContext**, const char*, int, AVDictionary**);
    int (*const close_)(AVFormatContext*, AVIOContext*);
    Reading& reading_;
    // A server that says nothing for so long is asked anew, and one that fails as long.
    const std::chrono::milliseconds longestWait_;
    SegmentTimes times_;
    std::map<AVIOContext**, StreamTables> tables_;    // of each playlist, by the place where it keeps its connection
    std::map<AVIOContext**, TransportSegment::Header> headers_;    // the last one of each
    std::map<AVIOContext*, Connection> connections_;
    std::map<std::string, int64_t> behind_;    // a number that each playlist has left behind, by its address
    std::optional<std::chrono::steady_clock::time_point> answeredAt_;
    int64_t isPicky_ = 0;    // about their names
    bool hasEnded_ = false, hasBegunAnew_ = false, hasSegments_ = false;
};

}    // namespace nolvaret
