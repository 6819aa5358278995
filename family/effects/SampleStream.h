// Sound through a chain. Rate, width and number of samples stay; the channels may change. The picture is shared.
#pragma once
#include <cstdint>

#include "family/effects/EffectGraph.h"
#include "family/effects/FilterStream.h"

namespace nolvaret {

class SampleStream final : public FilterStream {
public:
    HRESULT Filter(const std::string& chain, IZFFrame_I* frame, Frames* results) override;

private:
    HRESULT RunGraph(const FrameContent& input, int samples);

    EffectGraph graph_;
    int64_t count_ = 0;    // of the samples put in, which is their time

    // What the last frame gave
    Z_AUD_PROPS format_{};
    std::vector<uint8_t> sound_;
};

}    // namespace nolvaret
