// Reads the tables of an HLS stream along with FFmpeg, which opens its segments by itself.
#pragma once
#include <map>

#include "family/decoder/FFmpeg.h"
#include "family/decoder/StreamTables.h"

namespace nolvaret {

class SegmentInput {
public:
    // For a stream that isn't open yet, and has to be closed first.
    explicit SegmentInput(AVFormatContext& feed);
    SegmentInput(const SegmentInput&) = delete;
    SegmentInput& operator=(const SegmentInput&) = delete;

    // Whether a stream has another codec than in the first segment, in all that FFmpeg has read.
    bool HasOtherCodec();

private:
    static int Open(AVFormatContext* feed, AVIOContext** place, const char* url, int flags, AVDictionary** options);
    static int Close(AVFormatContext* feed, AVIOContext* connection);
    static unsigned long ReadBytes(unsigned long tables, const uint8_t* bytes, unsigned size);

    int (*const open_)(AVFormatContext*, AVIOContext**, const char*, int, AVDictionary**);
    int (*const close_)(AVFormatContext*, AVIOContext*);
    std::map<AVIOContext**, StreamTables> tables_;    // of each playlist, by the place where it keeps its connection
    std::map<AVIOContext*, StreamTables*> connections_;
};

}    // namespace nolvaret
