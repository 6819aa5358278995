/*
 * Makes frames whose pictures are cropped, mirrored, turned or woven from two fields, and tells
 * which field of a larger picture a frame refers to. Cropping and mirroring give back the source
 * frame when the new one can't be made, so their callers go on without a check. Turning and
 * weaving return an error instead and set the result as their last step. They build a new record
 * first, since the size of the new frame follows from it.
 */
#include "video/FrameGeometry.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameRuntime.h"
#include "foundation/TextLists.h"
#include "video/FrameContent.h"
#include "video/Geometry.h"
#include "video/PixelPaths.h"

namespace nolvaret {
namespace {

// What a picture becomes when its sides change places. Fields stay as they are: a later scaling or deinterlacing
// needs to know which one is which.
Z_VID_PROPS TurnedProps(const Z_VID_PROPS& source, const Z_VID_PROPS* target) {
    Z_VID_PROPS turned = source;
    const int order = GetFieldOrder(&source);
    const eZInterlace fields = order > 0 ? eZI_Field1First : order < 0 ? eZI_Field2First : eZI_Progressive;
    if (IsVideoPropsDefined(target)) {
        turned = *target;
        // What has the target's size already gets no other matrix later.
        if (!SameBytes(turned.fccType, source.fccType)) turned.fccType = source.fccType;
        if (turned.nWidth == 0 || turned.nHeight == 0) NormalizeVideoProps(&turned, true);
        // An interlaced source keeps its field order against the target's, and the record becomes
        // custom because it no longer fits the standard format. A progressive source takes over
        // what the target says.
        if (order != 0 && order != GetFieldOrder(&turned)) {
            turned.eInterlace = fields;
            turned.eVideoFormat = eZVF_Custom;
        }
    } else {
        turned.eInterlace = fields;
        turned.eVideoFormat = eZVF_Custom;
        // Without a target 1920 by 1080 becomes 1080 by 1920, and an aspect of 16:9 becomes 9:16.
        turned.nWidth = std::abs(source.nHeight);
        turned.nHeight = source.nWidth;
        std::swap(turned.nAspectX, turned.nAspectY);
    }
    turned.nHeight = std::abs(turned.nHeight);
    turned.nRowBytes = GetFourCCRowBytes(turned.fccType, turned.nWidth);
    return turned;
}

// In pixels. Whole numbers may have anything between them, as in "16:8"; percentages and fractions are a list of words.
std::optional<std::array<double, 4>> ParseCrop(std::string_view text, const Extent& extent) {
    if (text.find_first_of("%.") != text.npos) return ParseEdgeListScaled(text, &extent);
    const std::optional<std::array<int, 4>> whole = ParseEdgeList(text);
    if (!whole) return std::nullopt;
    std::array<double, 4> edges;
    std::copy(whole->begin(), whole->end(), edges.begin());
    return edges;
}

}    // namespace

ComPtr<IZFFrame_I> CropFrame(IZFFrame_I* frame, const std::string& crop) {
    ComPtr<IZFFrame_I> same(frame);
    if (crop.empty()) return same;
    Z_AV_PROPS props{};
    if (FAILED(frame->FrameAVPropsGet(&props))) return same;
    const Z_VID_PROPS& video = props.vidProps;
    const int32_t width = video.nWidth, height = std::abs(video.nHeight);
    const auto edges = ParseCrop(crop, {static_cast<double>(width), static_cast<double>(height)});
    if (!edges || *edges == std::array<double, 4>{}) return same;

    auto pixels = [](double edge, int32_t size) {
        // Limited before it is rounded, so that a huge number can't overflow: for a width of 1920,
        // 12.6 becomes 13, -4 becomes 0 and 5000 becomes 1920.
        return static_cast<int32_t>(std::lround(std::clamp(edge, 0.0, double(size))));
    };
    // The last two edges are measured from the right and from the bottom: 8 and 16 off a width of
    // 1920 leave columns 8 to 1903. Margins that meet or cross leave the frame uncropped.
    const Z_RECT rect{pixels((*edges)[0], width), pixels((*edges)[1], height), width - pixels((*edges)[2], width),
                      height - pixels((*edges)[3], height)};
    if (rect.nLeft >= rect.nRight || rect.nTop >= rect.nBottom) return same;
    ComPtr<IZFrame> cut;
    if (FAILED(frame->FrameCut(cut.Put(), -1, &rect))) return same;
    ComPtr<IZFFrame_I> cropped = cut.As<IZFFrame_I>();
    return cropped ? cropped : same;
}

ComPtr<IZFFrame_I> MirrorFrame(IZFFrame_I* frame, Mirror how) {
    ComPtr<IZFFrame_I> clone;
    // If the clone fails, the caller gets the source itself, not mirrored and with shared pixels.
    if (FAILED(CloneFrame(frame, clone.Put(), eZFC_Full))) return frame;
    MirrorFrameInPlace(clone.Get(), how);    // planar pictures stay as they are
    return clone;
}

HRESULT MirrorFrameInPlace(IZFFrame_I* frame, Mirror how) {
    FrameContent content;
    // Writes into the frame's own pixels, so frames that share them change as well. Callers need a
    // full clone or a frame they have just made.
    if (HRESULT hr = content.Read(frame); FAILED(hr)) return hr;
    return MirrorImage(MakeImageView(content.props.vidProps, content.video), how);
}

HRESULT TransformFrameGeometry(IUnknown* frame, const Z_VID_PROPS* target, const PictureOptions& options,
                               IZFFrame_I** result) {
    if (!result) return E_POINTER;
    *result = nullptr;
    ComPtr<IZFFrame_I> current = QueryFor<IZFFrame_I>(frame);
    if (!current) return E_NOINTERFACE;
    current = CropFrame(current.Get(), options.crop);
    // The mirror comes before the turn here, so it is used as asked, without the exchange of sides
    // that FlipConvert needs.
    if (options.mirror) current = MirrorFrame(current.Get(), *options.mirror);
    if (options.rotate) {
        ComPtr<IZFFrame_I> turned;
        if (SUCCEEDED(RotateFrame(*options.rotate, current.Get(), target, true, turned.Put()))) current = turned;
    }
    *result = current.Detach();
    return S_OK;
}

HRESULT RotateFrame(QuarterTurn turn, IZFFrame_I* frame, const Z_VID_PROPS* target, bool withAudio,
                    IZFFrame_I** result) {
    if (!frame || !result) return E_INVALIDARG;
    FrameContent source;
    if (HRESULT hr = source.Read(frame); FAILED(hr)) return hr;
    if (!IsVideoPropsDefined(&source.props.vidProps)) return VIDEO_E_FORMAT;
    if (!source.video) return E_UNEXPECTED;
    if (!CanRotate(source.props.vidProps.fccType)) return E_NOTIMPL;

    // Without sound the record starts empty, so the source's loudness is left out as well.
    Z_AV_PROPS props = withAudio ? source.props : Z_AV_PROPS{};
    props.vidProps = TurnedProps(source.props.vidProps, target);
    ComPtr<IZFFrame_I> turned;
    uint8_t* pixels = nullptr;
    if (HRESULT hr = MakePictureFrame(source.time, props, &turned, &pixels); FAILED(hr)) return hr;
    if (withAudio && source.audioBytes > 0)
        if (HRESULT hr = turned->FrameAudioSet_I(source.audioBytes, source.audio); FAILED(hr)) return hr;
    HRESULT hr = RotatePicture(source.props.vidProps, source.video, props.vidProps, pixels, turn == QuarterTurn::Left);
    if (FAILED(hr)) return hr;
    *result = turned.Detach();
    return S_OK;
}

HRESULT WeaveFrames(IZFFrame_I* first, IZFFrame_I* second, const Z_VID_PROPS* target, IZFFrame_I** result, int ofFirst,
                    int ofSecond) {
    FrameContent a, b;
    if (HRESULT hr = a.Read(first); FAILED(hr)) return hr;
    if (HRESULT hr = b.Read(second); FAILED(hr)) return hr;

    Z_AV_PROPS props = a.props;
    // The woven picture has the format of the first frame; the target gives it just the order of
    // the fields.
    if (target) props.vidProps.eInterlace = target->eInterlace;
    // The first frame may refer to a single field, with rows twice as far apart. The new frame has
    // its rows close together, so the length is calculated again.
    props.vidProps.nRowBytes = GetFourCCRowBytes(props.vidProps.fccType, props.vidProps.nWidth);
    ComPtr<IZFFrame_I> woven;
    uint8_t* pixels = nullptr;
    if (HRESULT hr = MakePictureFrame(a.time, props, &woven, &pixels); FAILED(hr)) return hr;

    HRESULT hr = WeaveImages(MakeImageView(a.props.vidProps, a.video), MakeImageView(b.props.vidProps, b.video),
                             MakeImageView(props.vidProps, pixels), ofFirst, ofSecond);
    if (FAILED(hr)) return hr;
    *result = woven.Detach();
    return S_OK;
}

VideoRef FrameVideoRefState(IUnknown* frame, int32_t* offset) {
    const ComPtr<IZFFrame> known = QueryFor<IZFFrame>(frame);
    ZF_FRAME_INFO info{};
    if (!known || FAILED(known->ZFAllGet(&info))) return VideoRef::None;
    // The value is used as the address where the whole picture begins; a frame without it counts
    // as no reference.
    const SideData whole = SideDataGet(frame, "__vptr_");
    if (!whole) return VideoRef::None;

    const Z_VID_PROPS& video = info.avProps.vidProps;
    const int64_t distance = info.lpVideo - whole.value;
    // Set even if the answer turns out to be None, but left alone by the returns above.
    if (offset) *offset = static_cast<int32_t>(distance);
    // Rows of one field lie two picture rows apart. If a row takes 3840 bytes, the step is 7680; a
    // distance of 0 is then the first field and 3840 the second.
    if (video.nRowBytes != 2 * GetFourCCRowBytes(video.fccType, video.nWidth)) return VideoRef::None;
    return distance == 0                     ? VideoRef::FirstField
           : distance == video.nRowBytes / 2 ? VideoRef::SecondField
                                             : VideoRef::None;
}

}    // namespace nolvaret
