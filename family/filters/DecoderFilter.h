// A decoder in a graph: one input for the splitter's packets, one output, no thread.
#pragma once
#include <memory>

#include "family/filters/MediaFilters.h"
#include "family/filters/StreamDecoder.h"
#include "platform/filters/SeekingForwarder.h"

namespace nolvaret {

// Flushes, segments and ends go on downstream, an end after draining; seeking goes upstream.
class DecoderFilter : public BaseFilter {
protected:
    // Protected, so that outside code can't delete a filter through this class; the objects are of
    // the final DecoderFilterOf below.
    ~DecoderFilter() = default;
    // Pure virtual, so it must not be called while this base is still being constructed. Here it
    // serves ClassId and Input::Accepts.
    virtual AVMediaType StreamKind() const = 0;

private:
    // The pins are members of the filter and can't outlive it, so a plain reference is enough to
    // reach the decoder and each other.
    class Input final : public PinObject<Input, InputPin> {
    public:
        using Exposes = Interfaces<IPin, IMemInputPin>;
        explicit Input(DecoderFilter& filter) : PinObject(filter, "In"), filter_(filter) {}

    private:
        bool Accepts(const AM_MEDIA_TYPE& type) override;
        HRESULT OnSample(IMediaSample* sample) override;
        HRESULT OnEndOfStream() override;
        HRESULT OnNewSegment(const Segment& segment) override;
        // Flushing doesn't touch the decoder, which is told of a break through OnNewSegment.
        HRESULT OnBeginFlush() override { return filter_.output_.DeliverBeginFlush(); }
        HRESULT OnEndFlush() override { return filter_.output_.DeliverEndFlush(); }

        DecoderFilter& filter_;
    };

    class Output final : public PinObject<Output, OutputPin, SeekingForwarder> {
    public:
        using Exposes = Interfaces<IPin, IMediaSeeking>;
        explicit Output(DecoderFilter& filter) : PinObject(filter, "Out"), filter_(filter) {}

    private:
        std::vector<CAMMediaType> OfferedTypes() override;
        // Looked up at each call and not stored, so a reconnected input is followed.
        ComPtr<IMediaSeeking> SeekingTarget() override { return filter_.input_.Peer().As<IMediaSeeking>(); }

        DecoderFilter& filter_;
    };

    GUID ClassId() const override {
        // Any kind other than video counts as audio; the two aliases below use no third one.
        return StreamKind() == AVMEDIA_TYPE_VIDEO ? CLSID_ZVideoDecoder : CLSID_ZAudioDecoder;
    }
    IPin* PinAt(size_t index) override;
    HRESULT OnStateChanged(FILTER_STATE from, FILTER_STATE to) override;
    std::shared_ptr<StreamDecoder> Decoder() const;

    Input input_{*this};
    // Declared before decoder_, which is created with this pin and so is destroyed before it.
    Output output_{*this};
    mutable Lock lock_;
    // Empty at other times; OnSample and OnEndOfStream then answer VFW_E_WRONG_STATE.
    std::shared_ptr<StreamDecoder> decoder_ GUARDED_BY(lock_);    // while the graph runs and the output is in use
};

template <AVMediaType Kind>
class DecoderFilterOf final : public ComObject<DecoderFilterOf<Kind>, DecoderFilter> {
public:
    using Exposes = Interfaces<IBaseFilter, IMediaFilter, IPersist>;

private:
    AVMediaType StreamKind() const override { return Kind; }
};

using VideoDecoderFilter = DecoderFilterOf<AVMEDIA_TYPE_VIDEO>;
using AudioDecoderFilter = DecoderFilterOf<AVMEDIA_TYPE_AUDIO>;

}    // namespace nolvaret
