// Closed captions on their way from the decoder's pictures onto frames.
#pragma once
#include <nolvaret/Frames.h>

#include <cstdint>
#include <deque>
#include <string_view>
#include <utility>
#include <vector>

#include "family/decoder/FFmpeg.h"

namespace nolvaret {

class Captions {
public:
    // What came with a picture: three bytes each, whether they count and their kind, then two of the caption.
    void Take(const uint8_t* triplets, size_t bytes);
    void TakeFrom(const AVFrame& picture);
    // Gives the frame its share.
    void Attach(IZFrame& frame);
    void Reset() { waiting_[0].clear(), waiting_[1].clear(); }

    std::string_view Type() const { return has708_ ? "708" : has608_ ? "608" : ""; }

private:
    using Pair = std::pair<uint8_t, uint8_t>;

    // A frame has room for one pair of each field; films in 24 frames per second bring more at a time.
    std::deque<Pair> waiting_[2];
    std::vector<uint8_t> digital_;    // all of the last picture's, when some are of the newer kind
    bool hasAny_ = false;             // the last picture brought some, maybe empty ones
    bool has608_ = false, has708_ = false;
};

}    // namespace nolvaret
