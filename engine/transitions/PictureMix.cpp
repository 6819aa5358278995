/*
 * Makes one mixed frame out of an incoming and an outgoing one. TransitionGetMixFormat settles the
 * common size, pixel format and fields. TransitionMixFrames then brings the outgoing picture into
 * that format, blends or wipes on a canvas, and gives the result the incoming frame's sound, time
 * and attachments. Conversions are kept between calls, in the caller's OutgoingPicture and in
 * throughFrameMix_, and are made again when they no longer fit the format.
 */
#include "transitions/PictureMix.h"

#include <cmath>
#include <cstdlib>
#include <utility>

#include "formats/FormatCompare.h"
#include "formats/FrameProps.h"
#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameRuntime.h"
#include "foundation/RefTime.h"
#include "transitions/TransitionType.h"
#include "video/Blend.h"
#include "video/FlipConvert.h"

namespace nolvaret {
namespace {

constexpr int32_t kNoPicture = 4;    // bytes; as many or fewer are none
constexpr double kSameAspect = 0.01, kSameRate = 0.01;
constexpr int kSecondField = 1, kWholePicture = 2;
constexpr double kFewPictures = 0.1, kOneRate = 0.005;    // by how much rates differ: as in FramePlanner
constexpr uint32_t kOpaqueMask = 0xFFFFFFFF;

ImageView ViewOf(IZFFrame_I* frame) {
    FrameContent content;
    return SUCCEEDED(content.Read(frame)) ? MakeImageView(content.props.vidProps, content.video) : ImageView();
}

bool HaveSameAspect(const Z_VID_PROPS& a, const Z_VID_PROPS& b) {
    return std::abs(GetVideoAspectRatio(&a) - GetVideoAspectRatio(&b)) <= kSameAspect;
}

// Row order and row size don't matter: every loop goes by each picture's own.
bool Fits(IZFFrame_I* frame, const MixFormat& format) {
    const Z_VID_PROPS picture = FrameAVPropsGet(frame).vidProps, &mix = format.video;
    // An open shape glides and IgnoreAR stretches, so there a different aspect is no reason to
    // convert. Size, pixel format and field order still are.
    const bool mayStretch =
        format.isShapeOpen || picture.eScaleType == eZST_IgnoreAR || mix.eScaleType == eZST_IgnoreAR;
    return VideoPropsEqual(&picture, &mix, kCompareSizeFormat) && GetFieldOrder(&picture) == GetFieldOrder(&mix) &&
           (mayStretch || HaveSameAspect(picture, mix));
}

// Without a scale type of the output, each side has its own.
eZScaleType ScaleTypeFor(const Z_VID_PROPS& picture, const MixFormat& format) {
    return format.video.eScaleType != eZST_Default ? format.video.eScaleType : picture.eScaleType;
}

// Also converts a picture that fits when `next` is given, since the second field then comes from
// another frame. Where the format isn't defined or FlipConvert gives nothing, the frame itself
// comes back, so the result may still be in a foreign format.
ComPtr<IZFFrame_I> Fit(IZFFrame_I* frame, IZFFrame_I* next, const MixFormat& format, int field,
                       bool isDrawnOn = false) {
    ComPtr<IZFFrame_I> fitted;
    Z_VID_PROPS target = format.video;
    target.eScaleType = ScaleTypeFor(FrameAVPropsGet(frame).vidProps, format);
    if (IsVideoPropsDefined(&target) && (next || !Fits(frame, format)))
        FlipConvert(frame, next, &target, field, {.scalingQuality = format.scalingQuality, .isDrawnOn = isDrawnOn},
                    fitted.Put());
    return fitted ? fitted : ComPtr<IZFFrame_I>(frame);
}

ComPtr<IZFFrame_I> FitOutgoing(const OutgoingPicture& outgoing, const MixFormat& format) {
    IZFFrame_I *frame = outgoing.frame.Get(), *next = outgoing.next.Get();
    const Z_VID_PROPS picture = FrameAVPropsGet(frame).vidProps;
    ComPtr<IZFFrame_I> woven;
    // A film with fields is woven into one frame first, which is then converted as a whole. If
    // weaving fails, or the film is progressive, Fit passes both frames to the converter instead.
    if (next && GetFieldOrder(&picture) != 0 &&
        SUCCEEDED(WeaveFrames(frame, next, nullptr, woven.Put(), outgoing.isLate, outgoing.isNextLate)))
        return FitToMixFormat(woven.Get(), format);
    return Fit(frame, next, format, outgoing.isLate ? kSecondField : kWholePicture);
}

// The frame's picture in the mix format, in memory that may be drawn on.
HRESULT MakeCanvas(IZFFrame_I* frame, const MixFormat& format, ComPtr<IZFFrame_I>* canvas) {
    if (Fits(frame, format)) return CloneFrame(frame, canvas->Put(), eZFC_Video);
    *canvas = Fit(frame, nullptr, format, kWholePicture, true);
    // Getting the same frame back means that it couldn't be converted. Drawing on it would change
    // the source, so the mix fails instead.
    return canvas->Get() != frame ? S_OK : VIDEO_E_NO_CONVERSION;
}

ComPtr<IZFFrame_I> MaskOf(IZFFrame_I* frame) {
    ComPtr<IUnknown> mask;
    if (auto objects = QueryFor<IZFSideData>(frame)) objects->ZFObjGet(u"mask", mask.Put(), true);
    return mask.As<IZFFrame_I>();
}

bool IsSameFrameData(IZFFrame_I* a, IZFFrame_I* b) {
    int64_t first = 0, second = 0;
    a->FrameVideoIdGet_I(&first);
    b->FrameVideoIdGet_I(&second);
    return first == second;
}

// A picture without a mask is opaque. Masks are shared between frames, so the mix is drawn on a clone.
ComPtr<IZFFrame_I> MixMasks(const ComPtr<IZFFrame_I>& incoming, const ComPtr<IZFFrame_I>& outgoing, double position) {
    if (!incoming && !outgoing) return nullptr;
    if (incoming && outgoing && IsSameFrameData(incoming.Get(), outgoing.Get())) return incoming;
    ComPtr<IZFFrame_I> mixed;
    if (FAILED(CloneFrame((incoming ? incoming : outgoing).Get(), mixed.Put(), eZFC_Full))) return nullptr;
    // The side without a mask is blended in as opaque, with its own share. At position 0.25 a lone
    // incoming mask gets 0.75 of opaque, a lone outgoing one 0.25.
    if (!incoming || !outgoing)
        FillImage(ViewOf(mixed.Get()), kOpaqueMask, incoming ? 1 - position : position);
    else if (auto canvas = mixed.As<IZFFrame>())
        canvas->ZFOverlay(outgoing.As<IZFFrame>().Get(), nullptr, 0, 0, 1 - position, nullptr, nullptr);
    return mixed;
}

// The incoming frame's record, for the picture of the canvas.
Z_AV_PROPS MixedRecord(Z_AV_PROPS record, const OutgoingPicture& outgoing, IZFFrame_I* canvas, const MixFormat& format,
                       double position) {
    const Z_AV_PROPS left = FrameAVPropsGet(outgoing.frame.Get());
    const Z_VID_PROPS incoming = record.vidProps, drawn = FrameAVPropsGet(canvas).vidProps;
    if (left.bLocked && HaveSameRate(left.vidProps, incoming)) record.bLocked = 1;
    Z_VID_PROPS& video = record.vidProps;
    video = format.video;
    video.eScaleType = ScaleTypeFor(incoming, format);
    video.eVideoFormat = eZVF_Custom;
    // Height and row size are those of the canvas as it lies in memory: a clone keeps its own row
    // order and row size, which Fits doesn't compare.
    video.nHeight = drawn.nHeight;
    video.nRowBytes = drawn.nRowBytes;
    if (format.isShapeOpen && !outgoing.StandsStill() && !HaveSameAspect(left.vidProps, incoming)) {
        // The shape moves in step with the blend: halfway between 4:3 and 16:9 it is 1.5556,
        // stored as 1556 to 1000. Next to an outgoing picture that stands still, the incoming
        // shape holds from the start.
        const double aspect = std::lerp(GetVideoAspectRatio(&left.vidProps), GetVideoAspectRatio(&incoming), position);
        video.nAspectX = static_cast<int16_t>(RoundToInt64(1000 * aspect));
        video.nAspectY = 1000;
        video.eScaleType = eZST_IgnoreAR;
    }
    return record;
}

// Of progressive pictures too, for a mix that would lose some of the outgoing side. A film of the mix's height moves by
// a row where its order changes: so the order is that of the output, else that of a film which keeps its height.
eZInterlace FindMixFields(const Z_VID_PROPS& incoming, const Z_VID_PROPS& outgoing, const Z_VID_PROPS& output) {
    const int ofIncoming = GetFieldOrder(&incoming), ofOutgoing = GetFieldOrder(&outgoing),
              ofOutput = GetFieldOrder(&output);
    // The output would make a progressive picture of half the mix's rows.
    if (IsVideoPropsDefined(&output) && ofOutput == 0 && HaveSameRate(output, incoming)) return eZI_Progressive;
    // A progressive incoming picture gets fields in two cases: the outgoing side has them at the
    // same rate and the output shows them, or an interlaced output meets an outgoing side with
    // twice the pictures, such as 50 progressive against 25.
    const bool hasFields = ofOutgoing != 0 && HaveSameRate(outgoing, incoming);
    const bool showsFields = ofOutput != 0 || !IsVideoPropsDefined(&output) || HasTwiceTheRate(output, incoming);
    const bool becomesFields = ofOutput != 0 && ofOutgoing == 0 && HasTwiceTheRate(outgoing, incoming);
    if (ofIncoming == 0 && !(hasFields && showsFields) && !becomesFields) return incoming.eInterlace;
    const bool keepsHeight = ofOutgoing != 0 && std::abs(outgoing.nHeight) == std::abs(output.nHeight);
    // Without an order from the output, a progressive incoming picture gets here only through
    // hasFields, so ofOutgoing isn't 0 where it is taken.
    const int order = ofOutput != 0 ? ofOutput : ofIncoming == 0 || keepsHeight ? ofOutgoing : ofIncoming;
    return order > 0 ? eZI_Field1First : eZI_Field2First;
}

}    // namespace

MixFormat TransitionGetMixFormat(const Z_VID_PROPS& incoming, const Z_VID_PROPS& outgoing, const Z_VID_PROPS& output) {
    MixFormat format{incoming, !IsVideoPropsDefined(&output)};
    Z_VID_PROPS& video = format.video;
    if (!format.isShapeOpen) video = output;
    NormalizeVideoProps(&video);    // the standard format also says where a film of fewer lines belongs
    // Rate, fields and row size are set last, over what the output and the normalising brought.
    // The row size has to follow the final width and pixel format.
    video.dblRate = incoming.dblRate;
    video.eInterlace = FindMixFields(incoming, outgoing, output);
    video.nRowBytes = GetFourCCRowBytes(video.fccType, video.nWidth);
    return format;
}

ComPtr<IZFFrame_I> FitToMixFormat(IZFFrame_I* frame, const MixFormat& format) {
    return Fit(frame, nullptr, format, kWholePicture);
}

bool HaveSameRate(const Z_VID_PROPS& a, const Z_VID_PROPS& b) { return std::abs(a.dblRate - b.dblRate) < kSameRate; }

bool HasMultipleOfRate(const Z_VID_PROPS& faster, const Z_VID_PROPS& slower) {
    // The tolerance grows with the multiple. 59.94 to 29.97 gives 2 and passes; 50 to 29.97 also
    // rounds to 2 but is far from 59.94. A rate below half of the slower one rounds to 0 and
    // fails.
    const double times = slower.dblRate > 0 ? std::round(faster.dblRate / slower.dblRate) : 0;
    return times >= 1 && std::abs(faster.dblRate - times * slower.dblRate) < times * kSameRate;
}

bool HasTwiceTheRate(const Z_VID_PROPS& faster, const Z_VID_PROPS& slower) {
    return slower.dblRate > 0 && std::abs(faster.dblRate - 2 * slower.dblRate) < 2 * kSameRate;
}

bool TakesFieldsByTime(const Z_VID_PROPS& outgoing, const Z_VID_PROPS& mix) {
    const bool hasFields = GetFieldOrder(&outgoing) != 0, mixHasFields = GetFieldOrder(&mix) != 0;
    if (!(hasFields || mixHasFields) || !(mix.dblRate > 0)) return false;
    // With fields on both sides, 24 against 25 is 0.04 off and stays whole, while 29.97 against 25
    // is 0.2 off and goes by time. With fields on one side only, 24 against 25 goes by time too,
    // but 29.97 against 30 doesn't.
    return std::abs(outgoing.dblRate / mix.dblRate - 1) > (hasFields && mixHasFields ? kFewPictures : kOneRate);
}

bool HasPicture(const FrameContent& frame) {
    return frame.videoBytes > kNoPicture && IsVideoPropsDefined(&frame.props.vidProps);
}

PictureMix::PictureMix(std::string_view type) : type_(type), through_(ThroughPicture::Find(type)) {}

HRESULT PictureMix::TransitionMixFrames(IZFFrame_I* incoming, OutgoingPicture* outgoing, double position,
                                        std::string_view type, const MixFormat& format, ComPtr<IZFFrame_I>* result) {
    FrameContent content;
    if (HRESULT hr = content.Read(incoming); FAILED(hr)) return hr;
    if (!outgoing->frame || !HasPicture(content)) return S_FALSE;
    // Fits sees only the format. Whoever changes the frame or the choice of fields in `outgoing`
    // has to clear `fitted`, or the old picture is mixed again.
    if (!outgoing->fitted || !Fits(outgoing->fitted.Get(), format)) outgoing->fitted = FitOutgoing(*outgoing, format);

    if (through_) throughFrame_ = std::exchange(through_, nullptr)->Frame();    // without one: a plain cross-fade
    if (type != type_) ChangeType(type, format);
    ComPtr<IZFFrame_I> mixed;
    if (HRESULT hr = MixPictures(incoming, outgoing->fitted.Get(), position, format, &mixed); FAILED(hr)) return hr;
    const Z_AV_PROPS record = MixedRecord(content.props, *outgoing, mixed.Get(), format, position);
    if (HRESULT hr = mixed->FrameAVPropsSet(&record); FAILED(hr)) return hr;
    if (HRESULT hr = mixed->FrameAudioSet_I(content.audioBytes, content.audio); FAILED(hr)) return hr;
    content.time.eFFlags |= FrameTimeGet(outgoing->frame.Get()).eFFlags & eZFF_Live;
    mixed->FrameTimeSet(&content.time);
    if (ComPtr<IZFFrame_I> mask = MixMasks(MaskOf(incoming), MaskOf(outgoing->frame.Get()), position))
        SideObjSet(mixed.Get(), "mask", mask.Get());
    CopyAttachments(incoming, mixed.Get());    // its own mask stays
    *result = std::move(mixed);
    return S_OK;
}

// The results of the blends and the wipe don't count: where they fail, the canvas goes out as it is.
HRESULT PictureMix::MixPictures(IZFFrame_I* incoming, IZFFrame_I* outgoing, double position, const MixFormat& format,
                                ComPtr<IZFFrame_I>* result) {
    // A fade through a third picture is two fades in a row. First that picture is the canvas and
    // the outgoing one fades off it, with weight 0.5 at position 0.25. Then the incoming picture
    // is the canvas and the third one fades off, with weight 0.5 at 0.75. Both halves show the
    // third picture alone at 0.5, so nothing jumps there.
    const bool fades = IsCrossFade(type_), fadesThrough = fades && throughFrame_, isFirstHalf = position < 0.5;
    // The second half uses the third picture only if it was fitted before, by the first half or by
    // ChangeType. Otherwise the incoming picture is shown alone.
    if (fadesThrough && (isFirstHalf || throughFrameMix_)) FitThroughPicture(format);

    IZFFrame_I* base = fadesThrough && isFirstHalf ? throughFrameMix_.Get() : incoming;
    if (HRESULT hr = MakeCanvas(base, format, result); FAILED(hr)) return hr;
    const ImageView canvas = ViewOf(result->Get());
    if (!fades)
        dxState_.DXTransitionExecute(ViewOf(outgoing), canvas, position, type_);
    else if (!fadesThrough)
        BlendVideoFrames(canvas, ViewOf(outgoing), 1 - position);
    else if (isFirstHalf)
        BlendVideoFrames(canvas, ViewOf(outgoing), 1 - 2 * position);
    else if (throughFrameMix_)
        BlendVideoFrames(canvas, ViewOf(throughFrameMix_.Get()), 2 - 2 * position);
    return S_OK;
}

void PictureMix::ChangeType(std::string_view type, const MixFormat& format) {
    const std::shared_ptr<ThroughPicture> through = ThroughPicture::Find(type);
    // While the new type's picture is awaited, type_ stays as it was, so the next mix finds the
    // types different and tries again.
    if (through && through->IsAwaited()) return;
    type_ = type;
    throughFrame_ = through ? through->Frame() : nullptr;
    // Left in place, the old type's picture would pass for the new one, as FitThroughPicture looks
    // only at its format.
    throughFrameMix_ = nullptr;
    if (throughFrame_) FitThroughPicture(format);    // also in the second half, which is under way
}

// Both callers make sure that throughFrame_ is set.
void PictureMix::FitThroughPicture(const MixFormat& format) {
    if (!throughFrameMix_ || !Fits(throughFrameMix_.Get(), format))
        throughFrameMix_ = FitToMixFormat(throughFrame_.Get(), format);
}

}    // namespace nolvaret
