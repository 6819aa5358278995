/*
 * Wraps a stream packet as a media sample that points at the packet's own bytes and is timed from
 * the start of the segment.
 */
#include "family/filters/PacketSample.h"

#include <algorithm>
#include <utility>

namespace nolvaret {

PacketSample::PacketSample(StreamPacket packet, AVRational timeBase) : packet_(std::move(packet)) {
    const StreamPosition& position = packet_.position;
    // Without bytes the sample has no length in time: start and stop both come from reached.
    int64_t time = packet_.reached, duration = 0;
    if (const AVPacket* bytes = packet_.media.packet.get()) {
        Reset(bytes->data, bytes->size);
        SetActualDataLength(bytes->size);
        SetSyncPoint(bytes->flags & AV_PKT_FLAG_KEY);
        const int64_t shown = FromStreamTime(bytes->pts, timeBase);
        // With an origin of 5 s and a segment start of 10 s, a pts of 17 s goes out as 2 s.
        time = (shown == kNoTime ? packet_.media.time : shown) - position.origin;
        duration = std::max<int64_t>(0, FromStreamTime(bytes->duration, timeBase));
    }
    const int64_t start = time - position.start, stop = start + duration;
    SetTime(&start, &stop);
}

}    // namespace nolvaret
