// Finds the pictures of a feed that can't be whole, since packets were lost on the way.
#pragma once
#include <optional>

#include "family/decoder/MediaInfo.h"
#include "family/decoder/PacketHead.h"
#include "family/decoder/StreamTables.h"

namespace nolvaret {

// For one stream; one thread at a time.
class LossFilter {
public:
    // For each packet, as they are decoded. `time`: when this one is.
    bool IsTorn(const AVPacket& packet, int64_t time, const MediaStream& stream);
    void BeginAnew();    // the packets before the next one aren't decoded
    // Before that, for each packet of a transport stream with its own time: the count of a stream's packets, up to 16,
    // goes on behind some losses. Then the times make a step, and other streams have lost packets beside it. Returns
    // the byte of the last picture before the step, which may be cut off; below 0: there is no new loss.
    int64_t FindLoss(const AVPacket& packet, int64_t told, const MediaStream& stream, const StreamTables& feed);

private:
    bool IsCutOff(const AVPacket& packet, int64_t time, const MediaStream& stream);

    struct Step {
        int64_t from = -1, to = -1;    // the bytes at which the pictures beside it begin
        int pictures = 0;              // since then
    };

    int64_t told_ = kNoTime, length_ = 0, byte_ = -1;    // of the last picture
    Step step_;                                          // the last one, unless it's known to be a loss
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
