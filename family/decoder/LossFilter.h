// Leaves out the pictures of a feed that can't be whole, where more than a few were lost on the way.
#pragma once
#include <optional>
#include <vector>

#include "family/decoder/MediaInfo.h"
#include "family/decoder/PacketHead.h"

namespace nolvaret {

// For one stream; one thread at a time.
class LossFilter {
public:
    struct Whole {
        PacketPtr packet;
        bool isAfterLoss = false;    // the key frame with which the stream goes on
    };
    // Gives what can be decoded by now, in order. `time`: when the packet is decoded.
    std::vector<Whole> Pass(PacketPtr packet, int64_t time, const MediaStream& stream);

private:
    bool IsInRow(const AVPacket& packet, const MediaStream& stream);

    int64_t last_ = kNoTime;
    bool wasMarked_ = false;
    PacketPtr doubtful_;    // behind a marked one: perhaps only its beginning came
    bool awaitsKey_ = false;
    int leftOut_ = 0;
    std::optional<PictureNumber> number_;    // of the last picture
};

}    // namespace nolvaret
