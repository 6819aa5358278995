/*
 * Makes one output frame from a span: its picture or pair of eyes, its sound, captions, timecode
 * and times. Build directs the work. It lets MakePicture create the frame, where Describe settles
 * the format before Convert fills in the pixels, then adds the rest. What is remembered of the
 * last picture links one call to the next, so spans have to come in playing order.
 */
#include "family/decoder/FrameBuilder.h"

#include <cmath>
#include <cstdlib>

#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameRuntime.h"

namespace nolvaret {
namespace {

// What the whole picture looks like on a display. SD pictures are a little wider than what is shown of them, so their
// pixels are told in two ways, or not at all.
void SetAspect(const AVFrame& picture, AVRational pixel, Z_VID_PROPS* format) {
    if (picture.sample_aspect_ratio.num > 0) pixel = picture.sample_aspect_ratio;
    const bool isSd = picture.width >= 702 && picture.width <= 720 && IsSDVideo(format);
    // With no pixel shape told, an SD picture is taken as 4:3: 720x576 gives 2304:2160, and 720 *
    // 2304 to 576 * 2160 is 4:3 again.
    if (pixel.num <= 0 || pixel.den <= 0)
        pixel = isSd ? AVRational{4 * picture.height, 3 * picture.width} : AVRational{1, 1};
    AVRational display{};
    // The limit keeps both numbers within the 16 bits they are cast to below.
    av_reduce(&display.num, &display.den, int64_t{picture.width} * pixel.num, int64_t{picture.height} * pixel.den,
              INT16_MAX);
    // Pixels of 12:11 make 720x576 come out as 1.364, about 2.3% above 4:3, so it is told as 4:3.
    for (AVRational usual : {AVRational{4, 3}, AVRational{16, 9}})
        if (isSd && std::abs(av_q2d(display) / av_q2d(usual) - 1) < 0.03) display = usual;
    format->nAspectX = static_cast<int16_t>(display.num);
    format->nAspectY = static_cast<int16_t>(display.den);
}

// A second eye of another size is of another film.
bool HasBothEyes(const Span& span) {
    return span.rightEye && span.rightEye->width == span.picture->width &&
           span.rightEye->height == span.picture->height;
}

// Which captions of a file a picture has room for: television sends a pair for each of its two fields in 25 or 30
// frames a second, where a film may have twice as many pictures.
Captions::Fields FieldsAt(int64_t time, double rate) {
    if (rate < 40) return Captions::Both;
    // Rounded, since times in 100 ns units fall a little short: at 59.94 the second picture begins
    // at 0.99999 of a period and must still count as 1, which gets the second field.
    return std::llround(ToSeconds(time) * rate) % 2 == 0 ? Captions::First : Captions::Second;
}

}    // namespace

Z_VID_PROPS FrameBuilder::Describe(const Span& span) {
    Z_VID_PROPS format = PictureConverter::Describe(*span.picture, wanted_);
    format.nRowBytes = GetFourCCRowBytes(format.fccType, format.nWidth);
    format.eInterlace = interlace_.Take(*span.picture);
    format.dblRate = av_q2d(span.rate);
    // Comes before the width is doubled for two eyes, so the aspect is that of a single eye.
    SetAspect(*span.picture, span.pixelAspect, &format);
    if (HasBothEyes(span)) {
        format.nWidth *= 2;
        format.nRowBytes = GetFourCCRowBytes(format.fccType, format.nWidth);
        format.e3DFormat = eZ3D_FullSideBySide;
    }
    format.eVideoFormat = DetectVideoFormat(&format, true);
    return format;
}

HRESULT FrameBuilder::Convert(const Span& span, const ImageView& target) {
    if (!HasBothEyes(span)) return converter_.Convert(*span.picture, target);
    const int32_t middle = target.width / 2;
    const HRESULT hr = converter_.Convert(*span.picture, RegionView(target, {0, 0, middle, target.height}));
    if (FAILED(hr)) return hr;
    return converter_.Convert(*span.rightEye, RegionView(target, {middle, 0, target.width, target.height}));
}

// A picture is converted when it first comes and again when it repeats; only then is a clone kept,
// from which further repeats are made. One that comes once costs no clone.
HRESULT FrameBuilder::MakePicture(const Span& span, Z_AV_PROPS* props, ComPtr<IZFFrame_I>* frame) {
    const bool isRepeated = span.picture == last_.lock();
    if (isRepeated && repeated_) {
        props->vidProps = repeatedFormat_;
        return CloneFrame(repeated_.Get(), frame->Put(), eZFC_VideoRef);
    }
    // Dropped before `last_` changes: otherwise a repeat of the new picture would get the old
    // one's image.
    repeated_.Reset();
    last_ = span.picture;
    props->vidProps = Describe(span);
    const Z_VID_PROPS& format = props->vidProps;
    const VideoImageInfo image{format.fccType, format.nWidth, format.nHeight, 0};
    const int32_t size = GetImageBytes(&image);
    if (size <= 0) return E_OUTOFMEMORY;
    if (HRESULT hr = CreatePlainFrame(size, frame->Put()); FAILED(hr)) return hr;
    if (HRESULT hr = (*frame)->FrameAVPropsSet(props); FAILED(hr)) return hr;
    uint8_t* pixels = nullptr;
    int32_t room = 0;
    (*frame)->FrameVideoGetBytes(&room, &pixels);
    if (HRESULT hr = Convert(span, MakeImageView(format, pixels)); FAILED(hr)) return hr;
    if (!isRepeated) return S_OK;
    repeatedFormat_ = format;
    return CloneFrame(frame->Get(), repeated_.Put(), eZFC_VideoRef);
}

HRESULT FrameBuilder::Build(const Span& span, const Z_AUD_PROPS& format, const std::vector<uint8_t>& sound,
                            uint32_t flags, ComPtr<IZFFrame_I>* frame) {
    Z_AV_PROPS props{};
    // Must be asked before MakePicture, which makes this picture the last one.
    const bool isRepeated = span.picture == last_.lock();
    // Without a picture the frame has no room for video and carries just sound and times.
    const HRESULT hr = span.picture ? MakePicture(span, &props, frame) : CreatePlainFrame(0, frame->Put());
    if (FAILED(hr)) return hr;
    props.audProps = format;
    if (HRESULT set = (*frame)->FrameAVPropsSet(&props); FAILED(set)) return set;
    if (HRESULT set = (*frame)->FrameAudioSet_I(int32_t(sound.size()), sound.data()); FAILED(set)) return set;

    const double rate = av_q2d(span.rate);
    if (span.picture) {
        timecode.TakeFrom(*span.picture, span.start, rate, takesMpegTimecode);
        // A repeated picture would hand in its captions twice.
        if (hasOwnCaptions && !isRepeated) captions.TakeFrom(*span.picture);
        captions.Attach(**frame, hasOwnCaptions ? Captions::Both : FieldsAt(span.start, rate));
    }
    const Z_TIME time{span.start, span.end, timecode.At(span.start, rate), flags};
    return (*frame)->FrameTimeSet(&time);
}

}    // namespace nolvaret
