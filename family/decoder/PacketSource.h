// Where the decoder of a stream gets its packets: from the demuxer, or one by one from a filter upstream.
#pragma once
#include <memory>

#include "family/decoder/MediaInfo.h"

namespace nolvaret {

// So much before its start a frame counts as reached: clients round times.
inline constexpr int64_t kEarly = kMillisecond;

struct MediaPacket {
    PacketPtr packet;          // its times run on where those of the file jump
    int64_t time = kNoTime;    // when it is decoded, 100 ns
    int64_t gap = 0;           // so much before it, a key frame, was dropped, because the buffer was full
    int64_t added = 0;         // to its times; another value than before: it begins another stream
    bool isTorn = false;       // of a picture that can't be whole
    // Of a film that has other codecs in some of its parts: the streams of this one.
    std::shared_ptr<const MediaInfo> streams = {};
};

inline bool HasOtherCodec(const MediaPacket& packet, int streamIndex, const MediaInfo& before) {
    return packet.streams &&
           packet.streams->streams[streamIndex].codec->codec_id != before.streams[streamIndex].codec->codec_id;
}

class PacketSource {
public:
    virtual std::shared_ptr<const MediaInfo> Info() const = 0;
    // The next packet of a stream. Nothing: there is none for the time up to `until`, or none yet.
    virtual ReadStatus Read(int streamIndex, MediaPacket* packet, int64_t until = kNoTime) = 0;
    virtual bool IsNetwork() const { return false; }    // it can't be positioned
    // A feed sends no packet of that stream just now. It waits for one for a moment.
    virtual bool IsSilent(int) { return false; }
    // A feed has said nothing for long, and its decoders waited: what they still hold would come too late.
    virtual bool IsOverdue() const { return false; }
    virtual bool IsInterrupted() const = 0;

protected:
    ~PacketSource() = default;
};

}    // namespace nolvaret
