/*
 * Connects two pins to a StreamDecoder that exists from the start of the graph until its stop.
 * OnStateChanged creates and removes it; the input pin hands it packets, segments and the end of
 * the stream, and the output pin offers the type derived from the input's connection. Calls work
 * on a shared pointer of their own from Decoder, so a stop on another thread can't destroy the
 * decoder under them.
 */
#include "family/filters/DecoderFilter.h"

#include <utility>

#include "family/decoder/VideoReader.h"

namespace nolvaret {

IPin* DecoderFilter::PinAt(size_t index) {
    if (index == 0) return &input_;
    return index == 1 ? &output_ : nullptr;
}

std::shared_ptr<StreamDecoder> DecoderFilter::Decoder() const {
    Hold hold(lock_);
    return decoder_;
}

HRESULT DecoderFilter::OnStateChanged(FILTER_STATE from, FILTER_STATE to) {
    // Between pause and run the decoder stays as it is.
    if (from != State_Stopped && to != State_Stopped) return S_OK;
    const CAMMediaType type = input_.ConnectionType();
    const StreamDescription* stream = DescriptionIn(type);
    std::shared_ptr<StreamDecoder> other;
    if (from == State_Stopped && stream && output_.IsActive())
        if (HRESULT hr = StreamDecoder::Create(*stream, output_, &other); FAILED(hr)) return hr;
    {
        Hold hold(lock_);
        std::swap(decoder_, other);
    }
    // After the swap this is the old decoder, if there was one. It is stopped outside the lock, so
    // threads that ask for the decoder don't wait for that.
    if (other) other->Stop();
    return S_OK;
}

// A stream that can't be decoded is refused now, while the builder can still go on without it.
bool DecoderFilter::Input::Accepts(const AM_MEDIA_TYPE& type) {
    const StreamDescription* stream = DescriptionIn(type);
    // The kind is compared first, which spares opening a decoder for a stream of the other kind.
    return stream && stream->Stream().codec->codec_type == filter_.StreamKind() &&
           OpenDecoder(stream->Stream(), *stream->options);
}

HRESULT DecoderFilter::Input::OnNewSegment(const Segment& segment) {
    if (const std::shared_ptr<StreamDecoder> decoder = filter_.Decoder()) decoder->NewSegment();
    return filter_.output_.DeliverNewSegment(segment);
}

HRESULT DecoderFilter::Input::OnSample(IMediaSample* sample) {
    const ComPtr<IZPacketSample_I> packet = QueryFor<IZPacketSample_I>(sample);
    if (!packet) return VFW_E_INVALIDMEDIATYPE;
    const std::shared_ptr<StreamDecoder> decoder = filter_.Decoder();
    return decoder ? decoder->Put(packet->Packet_I()) : VFW_E_WRONG_STATE;
}

HRESULT DecoderFilter::Input::OnEndOfStream() {
    const std::shared_ptr<StreamDecoder> decoder = filter_.Decoder();
    if (!decoder) return VFW_E_WRONG_STATE;
    const HRESULT hr = decoder->Drain();
    // When draining was cut short, no end goes downstream; otherwise it does, whatever else Drain
    // returned.
    return IsCutShort(hr) ? hr : filter_.output_.DeliverEndOfStream();
}

std::vector<CAMMediaType> DecoderFilter::Output::OfferedTypes() {
    const CAMMediaType type = filter_.input_.ConnectionType();
    const StreamDescription* stream = DescriptionIn(type);
    // Without a stream on the input there is nothing to offer, so the input has to be connected
    // first.
    if (!stream) return {};
    return {DecodedType(*stream)};
}

}    // namespace nolvaret
