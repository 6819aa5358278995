// Pictures through a chain. UYVY, HDYC, ARGB32 and v210 stay; r210 becomes v210, and other formats UYVY. Size, aspect
// and interlacing are the chain's. Of two pictures for one each gets half of the sound; more are dropped.
#pragma once
#include "family/effects/EffectGraph.h"
#include "family/effects/FilterStream.h"
#include "video/YuvMatrix.h"

namespace nolvaret {

class PictureStream final : public FilterStream {
public:
    HRESULT Filter(const std::string& chain, IZFFrame_I* frame, Frames* results) override;

private:
    HRESULT RunGraph(IZFFrame_I* frame, const FrameContent& content);

    EffectGraph graph_;
    int64_t count_ = 0;    // of the pictures put in, which is their time
    bool swapsFields_ = false;
    YuvMatrix matrix_{};    // of the samples that come out
    Frames pictures_;       // what the last frame gave
};

}    // namespace nolvaret
