// Sound through a chain. Rate, width and number of samples stay; the channels may change. The picture is shared.
#pragma once
#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

#include "family/effects/EffectGraph.h"
#include "family/effects/FilterStream.h"
#include "platform/system/Lock.h"

namespace nolvaret {

class SampleStream final : public FilterStream {
public:
    HRESULT Filter(const std::string& chain, IZFFrame_I* frame, Frames* results) override;
    void GoOnBehind(FilterStream& before) override;

private:
    // The last second that went in. A new chain hears that first, or a compressor would let the first sound behind each
    // switch pass too loud. Any thread may call.
    class Heard {
    public:
        void Add(const AVFrame& frame);
        std::vector<FilterFramePtr> Get(const AVFrame& like) const;    // none if that has another format

    private:
        mutable Lock lock_;
        std::deque<FilterFramePtr> frames_ GUARDED_BY(lock_);
    };

    HRESULT RunGraph(const FrameContent& input, int samples, bool isNew);
    HRESULT Hear(const AVFrame& next);

    EffectGraph graph_;
    const std::shared_ptr<Heard> heard_ = std::make_shared<Heard>();
    std::shared_ptr<const Heard> before_;    // by the stream before this one, until this has heard something itself
    int64_t count_ = 0;                      // of the samples put in, which is their time

    // What the last frame gave
    Z_AUD_PROPS format_{};
    std::vector<uint8_t> sound_;
};

}    // namespace nolvaret
