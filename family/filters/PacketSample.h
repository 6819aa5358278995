// A packet on its way from the splitter to a decoder.
#pragma once
#include "family/decoder/PacketSource.h"
#include "platform/com/Object.h"
#include "platform/filters/MediaSample.h"

namespace nolvaret {

// Where a seek has led, in 100 ns.
struct StreamPosition {
    int64_t start = 0;        // media time of the segment
    int64_t soundFrom = 0;    // media time of its first sound: the first picture may start before the segment
    int64_t origin = 0;       // media time 0 in the file's time
};

struct StreamPacket {
    MediaPacket media;    // without a packet it only tells the time
    StreamPosition position;
    // Media time up to which the stream has told all. Sound that hasn't come by then is silence; the last picture stays
    // until then.
    int64_t reached = kNoTime;
};

}    // namespace nolvaret

Z_INTERFACE(IZPacketSample_I, "A3F1C6D0-52B7-4E19-8D4A-7C90E5B21F11")
struct IZPacketSample_I : IUnknown {
    virtual const nolvaret::StreamPacket& Packet_I() const = 0;
};

namespace nolvaret {

// Its bytes are those of FFmpeg's packet, so it needs no allocator.
class PacketSample final : public ComObject<PacketSample, CMediaSample, IZPacketSample_I> {
public:
    using Exposes = Interfaces<IMediaSample, IMediaSample2, IZPacketSample_I>;

    PacketSample(StreamPacket packet, AVRational timeBase);
    const StreamPacket& Packet_I() const override { return packet_; }

private:
    const StreamPacket packet_;
};

}    // namespace nolvaret
