// Finds where a stream goes on with another film, though its times run on: a sender repeats it, or plays the next one.
#pragma once
#include "family/decoder/PacketHead.h"

namespace nolvaret {

// H.264, HEVC and MPEG-2 number their pictures in the order in which they are shown. In others no joint is found.
class JointFinder {
public:
    explicit JointFinder(const AVCodecParameters& codec);    // which must stay

    // For each packet, as they are decoded. True: a key frame that doesn't follow the pictures before it. A decoder
    // would take these for the ones that its film refers to, unless it begins anew.
    bool IsJointAt(const AVPacket& packet);

private:
    struct Place {
        int64_t time = AV_NOPTS_VALUE;    // when it is shown, in the stream's time
        int64_t number = 0;
    };
    bool Follows(const Place& next) const;

    const AVCodecParameters& codec_;
    ParserPtr parser_;
    CodecPtr read_;    // what the parser knows of the stream
    GroupCount groups_;
    Place first_, last_;
    double step_ = 0;    // from number to number
    int doubt_ = 0;      // pictures, or groups of them, that have to follow each other before a joint is believed
};

}    // namespace nolvaret
