/*
 * Decodes a picture stream and sends each picture downstream as a frame of plain pixels. SendAll()
 * moves decoded pictures from the reader into the timeline, which gives back spans with a start
 * and an end; SendPicture() converts one span and sends it. When the reader ends,
 * SendLastPicture() empties the timeline. Restart() sets both to one position, the reader in the
 * file's time and the timeline in media time.
 */
#include "family/filters/PictureDecoder.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "formats/FormatCompare.h"
#include "foundation/FrameRuntime.h"
#include "platform/filters/FrameSample.h"

namespace nolvaret {
namespace {

int32_t BytesOf(const Z_VID_PROPS& format) {
    // The height may be negative. The product is taken in 64 bits and capped, so a huge format
    // can't wrap around to a small size.
    return static_cast<int32_t>(std::min<int64_t>(int64_t{format.nRowBytes} * std::abs(format.nHeight), INT32_MAX));
}

}    // namespace

HRESULT PictureDecoder::Open() {
    timeline_.Open(&Stream().Stream());
    return reader_.Open(*Stream().options);
}

void PictureDecoder::Restart(const StreamPosition& position) {
    reader_.Restart(position.origin + position.start, false);
    timeline_.Restart(position.start, false);
    told_.reset();
}

HRESULT PictureDecoder::SendAll(int64_t reached) {
    for (;;) {
        // Finished spans go out before more is decoded. Any result but S_OK, S_FALSE included,
        // ends the loop and goes to the caller.
        for (Span span; timeline_.Next(&span);)
            if (HRESULT hr = SendPicture(span); hr != S_OK) return hr;
        DecodedPicture decoded;
        const ReadStatus status = reader_.Next(&decoded);
        // Without a new picture and before the end, what the timeline holds stays there for the
        // next call.
        if (status != ReadStatus::Ok) return status == ReadStatus::End ? SendLastPicture(reached) : S_OK;
        timeline_.Put(std::move(decoded), Position().origin);
    }
}

// It is repeated while sound goes on.
HRESULT PictureDecoder::SendLastPicture(int64_t reached) {
    if (!timeline_.Held()) return S_OK;
    timeline_.LetLastStand(0);
    // The last picture is stretched to reached only if that adds at least kShortestTail; otherwise
    // it keeps its own end.
    const int64_t ownEnd = timeline_.SpanEnd(), end = reached >= ownEnd + kShortestTail ? reached : ownEnd;
    timeline_.PassPieces(end);
    while (timeline_.SpanStart() < end) {
        Span span;
        timeline_.GivePiece(&span);
        if (HRESULT hr = SendPicture(span); hr != S_OK) return hr;
    }
    return S_OK;
}

HRESULT PictureDecoder::SendPicture(const Span& span) {
    const Z_VID_PROPS format = builder_.Describe(span);
    const int32_t size = BytesOf(format);
    if (size == 0) return S_OK;
    ComPtr<IZFFrame_I> frame;
    uint8_t* pixels = nullptr;
    if (HRESULT hr = CreatePlainFrame(size, frame.Put()); FAILED(hr)) return hr;
    if (HRESULT hr = frame->FrameVideoGetBytes(nullptr, &pixels); FAILED(hr)) return hr;
    if (FAILED(builder_.Convert(span, MakeImageView(format, pixels)))) return S_OK;    // broken: the next may be whole

    const auto sample = MakeObject<FrameSample>(frame.Get(), pixels, size);
    // told_ is set only after SetMediaType() has succeeded, so a failure leaves the format to be
    // told with a later picture.
    if (!told_ || !VideoPropsEqual(&*told_, &format)) {
        const CAMMediaType type = PictureType(format);
        if (HRESULT hr = sample->SetMediaType(&type); FAILED(hr)) return hr;
        told_ = format;
    }
    // A seek past the last picture shows that one, which the sink would drop as too early.
    if (span.end <= Position().start) MoveSegment(span.start);
    return Send(*sample, size, span.start, span.end);
}

}    // namespace nolvaret
