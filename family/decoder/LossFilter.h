// Finds the pictures of a feed that can't be whole, since packets were lost on the way.
#pragma once
#include <optional>

#include "family/decoder/MediaInfo.h"
#include "family/decoder/PacketHead.h"

namespace nolvaret {

// For one stream; one thread at a time.
class LossFilter {
public:
    // For each packet, as they are decoded. `time`: when this one is.
    bool IsTorn(const AVPacket& packet, int64_t time, const MediaStream& stream);
    void BeginAnew();    // the packets before the next one aren't decoded

private:
    bool IsCutOff(const AVPacket& packet, int64_t time, const MediaStream& stream);

    int64_t last_ = kNoTime;
    bool wasMarked_ = false, wasCutOff_ = false;    // the last picture
    PictureCount count_;
    std::optional<PictureNumber> number_;    // of the last picture

    // What refers to a torn picture is torn too.
    bool isWhole_ = true;
    Renewal renewal_;                // until it is
    int64_t wholeFrom_ = kNoTime;    // in the stream's time; what is shown before it may still refer to torn ones

    int sinceKey_ = 0;    // pictures
    int tornMore_ = 0;    // than whole ones
    int cutOffInRow_ = 0;
    bool isBelieved_ = true;
};

}    // namespace nolvaret
