/*
 * Turns one compressed MJPEG packet into one finished frame, with a codec that opens at the first
 * packet and stays open for the next ones. PacketDecode checks the codec name and puts the times
 * into a Span, Decode adds the picture, and the builder makes the frame. One lock covers codec and
 * builder, so concurrent calls decode one after another.
 */
#include "family/decoder/ZPacketDecoder.h"

#include <nolvaret/BStr.h>

#include "family/decoder/MediaResults.h"
#include "foundation/TextTools.h"

namespace nolvaret {
namespace {

CodecPtr OpenMjpegDecoder() {
    const AVCodec* decoder = avcodec_find_decoder(AV_CODEC_ID_MJPEG);
    CodecPtr codec(decoder ? avcodec_alloc_context3(decoder) : nullptr);
    return codec && avcodec_open2(codec.get(), decoder, nullptr) == 0 ? std::move(codec) : nullptr;
}

}    // namespace

HRESULT ZPacketDecoder::Decode(const Z_PACKET_INFO& packet, PicturePtr* picture) {
    if (!codec_) codec_ = OpenMjpegDecoder();
    if (!codec_) return MEDIA_E_NOT_PLAYABLE;
    // FFmpeg takes a packet without data for the end of the stream and would refuse the ones after
    // it, so an empty one stops here.
    if (packet.cbPacketData <= 0 || !packet.lpPacketData) return S_FALSE;
    PacketPtr lent(av_packet_alloc());
    *picture = MakePicture();
    if (!lent || !*picture) return E_OUTOFMEMORY;
    lent->data = reinterpret_cast<uint8_t*>(packet.lpPacketData);    // the codec takes a padded copy
    lent->size = packet.cbPacketData;
    if (avcodec_send_packet(codec_.get(), lent.get()) < 0) return S_FALSE;
    // MJPEG pictures don't depend on each other, so this one comes out without another packet
    // being sent.
    return avcodec_receive_frame(codec_.get(), picture->get()) == 0 ? S_OK : S_FALSE;
}

HRESULT ZPacketDecoder::PacketDecode(IZFPacket* packet, int32_t, int32_t, IZFFrame** frame, const char16_t*) {
    if (!frame) return E_POINTER;
    *frame = nullptr;
    if (!packet) return E_INVALIDARG;
    return ComCall([&] {
        Z_STREAM_INFO stream{};
        Z_PACKET_INFO data{};
        if (HRESULT hr = packet->PacketStreamInfoGet(&stream); FAILED(hr)) return hr;
        const std::string codec = ToUtf8(stream.bsCodecNameOrTag);
        SysFreeString(stream.bsCodecNameOrTag);
        if (FoldCase(codec) != "mjpeg") return E_INVALIDARG;
        if (HRESULT hr = packet->PacketInfoGet(&data); FAILED(hr)) return hr;

        Span span;
        span.start = data.rtPresentationTime;
        span.end = span.start + data.rtDuration;
        // 29.97 goes to ToStandardRate as 2997/100. Without a rate the span keeps its default.
        if (stream.dblRate > 0) span.rate = ToStandardRate(av_d2q(stream.dblRate, 100'000));
        Hold hold(lock_);
        // Not FAILED: S_FALSE must end here too, since there is no picture to build from.
        if (HRESULT hr = Decode(data, &span.picture); hr != S_OK) return hr;
        ComPtr<IZFFrame_I> made;
        if (HRESULT hr = builder_.Build(span, {}, {}, 0, &made); FAILED(hr)) return hr;
        return made->QueryInterface(IID_IZFFrame, reinterpret_cast<void**>(frame));
    });
}

HRESULT ZPacketDecoder::DecoderClose() {
    Hold hold(lock_);
    codec_.reset();
    return S_OK;
}

}    // namespace nolvaret
