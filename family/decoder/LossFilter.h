// Leaves out the pictures of a feed that can't be whole, where more than a few were lost on the way.
#pragma once
#include <vector>

#include "family/decoder/FFmpeg.h"

namespace nolvaret {

// For one stream; one thread at a time.
class LossFilter {
public:
    struct Whole {
        PacketPtr packet;
        bool isAfterLoss = false;    // the key frame with which the stream goes on
    };
    // Gives what can be decoded by now, in order. `picture`: how long one stands, 100 ns.
    std::vector<Whole> Pass(PacketPtr packet, int64_t time, int64_t picture);

private:
    int64_t last_ = kNoTime;
    bool wasMarked_ = false;
    PacketPtr doubtful_;    // behind a marked one: perhaps only its beginning came
    bool awaitsKey_ = false;
    int leftOut_ = 0;
};

}    // namespace nolvaret
