// Closed captions on their way from the decoder's pictures onto frames.
#pragma once
#include <nolvaret/Frames.h>

#include <cstdint>
#include <string_view>
#include <vector>

#include "family/decoder/FFmpeg.h"
#include "foundation/CaptionPairs.h"

namespace nolvaret {

class Captions {
public:
    // What came with a picture: three bytes each, whether they count and their kind, then two of the caption.
    void Take(const uint8_t* triplets, size_t bytes);
    void TakeFrom(const AVFrame& picture);
    // Gives the frame its share, for the fields that it has room for.
    enum Fields : uint8_t { First = 1, Second = 2, Both = 3 };
    void Attach(IZFrame& frame, Fields fields = Both);
    void Reset() { waiting_[0] = waiting_[1] = {}; }

    std::string_view Type() const { return has708_ ? "708" : has608_ ? "608" : ""; }

private:
    CaptionPairs waiting_[2];         // films in 24 frames per second bring more than one at a time
    std::vector<uint8_t> digital_;    // all of the last picture's, when some are of the newer kind
    bool hasAny_ = false;             // the last picture brought some, maybe empty ones
    bool has608_ = false, has708_ = false;
};

}    // namespace nolvaret
