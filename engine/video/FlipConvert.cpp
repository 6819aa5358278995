/*
 * Carries a frame through cropping, turning, weaving, conversion and mirroring, in this order.
 * Prepare does the first three; ConvertInto then either gives a clone the target's record or
 * scales through FitPicture. A PictureStep goes along with a flag that tells whether its pixels
 * may be changed in place, and the mirror at the end relies on it. Pictures fitted ahead enter
 * themselves in a locked list, which FitInto searches before it scales a whole picture.
 */
#include "video/FlipConvert.h"

#include <cstdlib>
#include <vector>

#include "formats/FormatCompare.h"
#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameRuntime.h"
#include "platform/system/Lock.h"
#include "video/FrameContent.h"
#include "video/Geometry.h"

namespace nolvaret {
namespace {

// A frame on its way. Its pixels may be changed in place when no other frame shares them.
struct PictureStep {
    ComPtr<IZFFrame_I> frame;
    bool isOwn = false;
};

// Sides that a mirror exchanges after a quarter turn, when it was asked for before it.
Mirror AfterTurn(Mirror how) {
    // Prepare turns first and the mirror comes last. After the turn, the source's left and right
    // lie above and below, so the exchanged mirror gives the same picture as mirroring before the
    // turn.
    return how == Mirror::LeftRight ? Mirror::UpsideDown : how == Mirror::UpsideDown ? Mirror::LeftRight : how;
}

bool HaveSameFormat(IZFFrame_I* a, IZFFrame_I* b) {
    Z_AV_PROPS first{}, second{};
    return SUCCEEDED(a->FrameAVPropsGet(&first)) && SUCCEEDED(b->FrameAVPropsGet(&second)) &&
           VideoPropsEqual(&first.vidProps, &second.vidProps);
}

bool HasFields(IZFFrame_I* frame) {
    Z_AV_PROPS props{};
    return SUCCEEDED(frame->FrameAVPropsGet(&props)) && GetFieldOrder(&props.vidProps) != 0;
}

// Whether only the name of the pixel format or the frame rate has to change, or the pixels one by one.
bool HasTargetGeometry(Z_VID_PROPS source, const Z_VID_PROPS& target) {
    source.fccType = target.fccType;
    source.dblRate = target.dblRate;
    source.nRowBytes = 0;
    // The sign is the target's, so the direction of the rows makes no difference: -1080 against
    // 1080 is compared as 1080.
    source.nHeight = target.nHeight < 0 ? -std::abs(source.nHeight) : std::abs(source.nHeight);
    return VideoPropsEqual(&source, &target);
}

HRESULT CloneInto(const Z_VID_PROPS& target, bool copy, PictureStep* step) {
    uint32_t kind = copy ? eZFC_Full : eZFC_VideoRef_Audio;
    if (IsBottomUpRgb(target)) kind |= eZFC_BottomTop_ARGB;
    ComPtr<IZFFrame_I> clone;
    if (HRESULT hr = CloneFrame(step->frame.Get(), clone.Put(), kind, target.fccType); FAILED(hr)) return hr;
    Z_AV_PROPS props{};
    if (HRESULT hr = clone->FrameAVPropsGet(&props); FAILED(hr)) return hr;
    // The row length describes how the clone's pixels lie in memory. It has to outlast the
    // target's record, whose own value may be another.
    const int32_t rowBytes = props.vidProps.nRowBytes;
    props.vidProps = target;
    props.vidProps.nRowBytes = rowBytes;
    if (HRESULT hr = clone->FrameAVPropsSet(&props); FAILED(hr)) return hr;
    *step = {clone, copy};
    return S_OK;
}

struct PreparedPictures {
    Lock lock;
    std::vector<const PreparedPicture*> all GUARDED_BY(lock);
};
PreparedPictures& Prepared() {
    // The list is never destroyed, so a PreparedPicture that ends while the process shuts down
    // still finds the lock.
    static auto& pictures = *new PreparedPictures;
    return pictures;
}

// With the source's time and loudness. Null: nobody has prepared it.
ComPtr<IZFFrame_I> FindPrepared(IZFFrame_I* frame, const FrameContent& source, const Z_VID_PROPS& target, int quality) {
    ComPtr<IZFFrame_I> result, found;
    int64_t id = 0;
    frame->FrameVideoIdGet_I(&id);
    {
        PreparedPictures& prepared = Prepared();
        // Held for the search alone. The result takes a reference of its own, so the frame
        // outlives the lock even if its PreparedPicture is destroyed right after.
        Hold hold(prepared.lock);
        for (const PreparedPicture* picture : prepared.all)
            if (picture->Suits(source, id, target, quality)) result = picture->Result();
    }
    Z_AV_PROPS props{};
    // A clone that shares the pixels takes the time and loudness, since the prepared frame itself
    // may serve several requests.
    if (!result || FAILED(CloneFrame(result.Get(), found.Put(), eZFC_VideoRef))) return nullptr;
    if (FAILED(found->FrameAVPropsGet(&props))) return nullptr;
    props.ancData = source.props.ancData;
    found->FrameAVPropsSet(&props);
    found->FrameTimeSet(&source.time);
    return found;
}

HRESULT FitInto(const Z_VID_PROPS& target, int field, int quality, PictureStep* step) {
    FrameContent source;
    if (HRESULT hr = source.Read(step->frame.Get()); FAILED(hr)) return hr;
    // Prepared pictures are fitted whole, with field -1, so they can't answer a request for a
    // single field.
    if (field != 0 && field != 1)
        if (ComPtr<IZFFrame_I> found = FindPrepared(step->frame.Get(), source, target, quality)) {
            *step = {found, false};
            return S_OK;
        }
    Z_AV_PROPS props{};
    props.vidProps = target;
    props.vidProps.nRowBytes = GetFourCCRowBytes(target.fccType, target.nWidth);
    props.ancData = source.props.ancData;
    ComPtr<IZFFrame_I> fitted;
    uint8_t* pixels = nullptr;
    if (HRESULT hr = MakePictureFrame(source.time, props, &fitted, &pixels); FAILED(hr)) return hr;
    const bool isPart = FrameVideoRefState(step->frame.Get()) != VideoRef::None;
    HRESULT hr = FitPicture(source.props.vidProps, source.video, props.vidProps, pixels, {field, quality, isPart});
    if (FAILED(hr)) return hr;
    *step = {fitted, true};
    return S_OK;
}

HRESULT ConvertInto(Z_VID_PROPS target, int field, const PictureOptions& options, PictureStep* step) {
    if (target.fccType == eZFCC_Default || target.nWidth == 0 || target.nHeight == 0)
        NormalizeVideoProps(&target, true);
    Z_AV_PROPS props{};
    if (HRESULT hr = step->frame->FrameAVPropsGet(&props); FAILED(hr)) return hr;
    // A single field has to be scaled even if the formats agree. The clone gets pixels of its own
    // when a mirror or a drawing will change them later.
    if (field != 0 && field != 1 && HasTargetGeometry(props.vidProps, target))
        return CloneInto(target, options.mirror || options.isDrawnOn, step);
    return FitInto(target, field, options.scalingQuality, step);
}

// Crop and turn, then both frames become one.
HRESULT Prepare(IZFFrame_I* source, IZFFrame_I* second, const Z_VID_PROPS* target, PictureOptions* options,
                PictureStep* step) {
    ComPtr<IZFFrame_I> frames[] = {source, second};
    for (ComPtr<IZFFrame_I>& frame : frames) {
        if (!frame) continue;
        frame = CropFrame(frame.Get(), options->crop);
        ComPtr<IZFFrame_I> turned;
        // A turn that fails isn't an error: the frame goes on as it was cropped.
        if (!options->rotate || FAILED(RotateFrame(*options->rotate, frame.Get(), target, true, turned.Put())))
            continue;
        frame = turned;
        step->isOwn = true;
    }
    if (options->mirror && step->isOwn) options->mirror = AfterTurn(*options->mirror);
    step->frame = frames[0];
    if (!second) return S_OK;
    // Not alike: as where a transition ends between two fields.
    const bool areAlike = HaveSameFormat(frames[0].Get(), frames[1].Get());
    if (!target && !areAlike) return S_OK;
    // A progressive picture is converted whole, so that its rows look the same in each frame that shows it.
    if (target && !(areAlike && HasFields(frames[0].Get()))) {
        for (ComPtr<IZFFrame_I>& frame : frames) {
            Z_VID_PROPS whole = *target;
            // Marked as progressive, the target takes the picture without splitting its rows into
            // fields. Two interlaced frames of one format skip this loop; they are woven first and
            // scaled afterwards as one picture.
            if (HasFields(frame.Get())) whole.eInterlace = eZI_Progressive;
            PictureStep fitted{frame};
            if (HRESULT hr = ConvertInto(whole, -1, *options, &fitted); FAILED(hr)) return hr;
            frame = fitted.frame;
        }
    }
    step->isOwn = true;
    return WeaveFrames(frames[0].Get(), frames[1].Get(), target, step->frame.Put());
}

}    // namespace

HRESULT FlipConvert(IZFFrame_I* source, IZFFrame_I* second, const Z_VID_PROPS* target, int field,
                    const PictureOptions& wanted, IZFFrame_I** result) try {
    if (!source || !result) return E_POINTER;
    *result = nullptr;
    // This value has no positive counterpart, so taking its absolute value as a height would
    // overflow.
    if (target && target->nHeight == INT32_MIN) return E_INVALIDARG;
    PictureOptions options = wanted;
    PictureStep step;
    if (HRESULT hr = Prepare(source, second, target, &options, &step); FAILED(hr)) return hr;
    if (target)
        if (HRESULT hr = ConvertInto(*target, field, options, &step); FAILED(hr)) return hr;
    if (options.mirror && step.isOwn)
        MirrorFrameInPlace(step.frame.Get(), *options.mirror);
    else if (options.mirror)
        step.frame = MirrorFrame(step.frame.Get(), *options.mirror);
    // A source or prepared frame that came through without a mirror still shares its pixels.
    // Whoever draws on the result would change them for the others, so it is copied here.
    if (options.isDrawnOn && !step.isOwn && !options.mirror) return CloneFrame(step.frame.Get(), result, eZFC_Video);
    *result = step.frame.Detach();
    return S_OK;
} catch (...) {
    return VIDEO_E_EXCEPTION;
}

PreparedPicture::PreparedPicture(IZFFrame_I* source, const Z_VID_PROPS& target) : target_(target) {
    FrameContent content;
    if (FAILED(content.Read(source)) || FAILED(source->FrameVideoIdGet_I(&id_))) return;
    source_ = content.props.vidProps;
    if (FAILED(FlipConvert(source, nullptr, &target, -1, {.scalingQuality = 0}, fitted_.Put()))) return;
    // The lock is taken after the fitting, because FindPrepared needs it on the way and other
    // threads would wait through the scaling. Entered last, the picture is found with its members
    // complete; after a failure it isn't entered.
    PreparedPictures& prepared = Prepared();
    Hold hold(prepared.lock);
    prepared.all.push_back(this);
}

PreparedPicture::~PreparedPicture() {
    PreparedPictures& prepared = Prepared();
    // Waits until no search is looking at this object. If it was never entered, nothing is erased.
    Hold hold(prepared.lock);
    std::erase(prepared.all, this);
}

bool PreparedPicture::Suits(const FrameContent& source, int64_t id, const Z_VID_PROPS& target, int quality) const {
    const Z_VID_PROPS& video = source.props.vidProps;
    // Quality is compared by what it comes to for these two formats, so a request for the very
    // quality that 0 chooses matches as well.
    return id == id_ && ChooseScalingQuality(quality, video, target) == ChooseScalingQuality(0, video, target) &&
           VideoPropsEqual(&target, &target_) && VideoPropsEqual(&video, &source_, kCompareSizeFormat) &&
           video.eScaleType == source_.eScaleType && video.nAspectX == source_.nAspectX &&
           video.nAspectY == source_.nAspectY;
}

}    // namespace nolvaret
