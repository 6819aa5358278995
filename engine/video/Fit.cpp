/*
 * Brings a picture into another format and size, or turns it by a quarter. FitPicture turns
 * records and addresses into pictures, settles quality and scale type on the whole ones, then cuts
 * blanking, aligns NTSC lines and lets Place convert or scale one 3D half after the other. The
 * scale type travels in the source's record, which the cuts copy along. Black has to be written
 * before the picture, since it covers the whole target. RotatePicture works apart from this and
 * calculates its rectangles as if the source were turned already.
 */
#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"
#include "video/Geometry.h"
#include "video/Scaler.h"

namespace nolvaret {
namespace {

constexpr int k3DHalves = eZ3D_SideBySide | eZ3D_TopAndBottom;

// A picture with the record that says how it is to be shown.
struct Picture {
    Z_VID_PROPS props;
    ImageView view;

    // The size comes from the view and not from the rectangle, because whole pixel groups may need
    // another one. The height keeps its sign, so a bottom-up picture stays recorded as such.
    Picture Part(const Z_RECT& rect) const {
        Picture part{props, RegionView(view, rect)};
        part.props.nWidth = part.view.width;
        part.props.nHeight = props.nHeight < 0 ? -part.view.height : part.view.height;
        return part;
    }
};

std::optional<Picture> MakePicture(Z_VID_PROPS props, const void* pixels) {
    if (props.nWidth == 0 || props.nHeight == 0 || props.fccType == eZFCC_Default) NormalizeVideoProps(&props, true);
    if (!IsVideoPropsDefined(&props)) return std::nullopt;
    return Picture{props, MakeImageView(props, pixels)};
}

struct Method {
    Resampling how;
    Lines lines;
};

// Levels from 10 on ask for softer lines.
Method MethodOf(int quality, const ImageView& source, const ImageView& target) {
    // 13 gives level 3 and soft lines, so it starts as Linear and Soft; 3 starts as Linear and
    // Sharp. Levels outside 1 to 8 are replaced after the cast.
    const bool isSoft = quality >= 10;
    const int level = isSoft ? quality - 10 : quality;
    Method method{static_cast<Resampling>(level), isSoft ? Lines::Soft : Lines::Sharp};
    if (level < 1) method.how = Resampling::Nearest;
    if (level == 3) method.how = Resampling::Linear;
    if (level > 8) method.how = Resampling::Lanczos;
    const bool shrinksFields = source.height > target.height && source.fieldOrder != 0 && target.fieldOrder != 0;
    if (shrinksFields && method.how > Resampling::Cubic) method.lines = Lines::Soft;
    // Planar pictures take sharp lines whatever was asked. This has to come before the next test,
    // which replaces the methods between Cubic and Average by Cubic when the lines are sharp.
    if (IsPlanarFourCC(source.format) || IsPlanarFourCC(target.format)) method.lines = Lines::Sharp;
    const bool isSpecial = method.how > Resampling::Cubic && method.how < Resampling::Average;
    if (method.lines == Lines::Sharp && isSpecial) method.how = Resampling::Cubic;
    return method;
}

bool IsNtsc(const Z_VID_PROPS& props) {
    return props.eVideoFormat >= eZVF_NTSC && props.eVideoFormat <= eZVF_NTSC_16x9;
}

// Without the lines of blanking that a picture may carry above those of its standard format.
Picture WithoutBlanking(const Picture& picture) {
    // With a standard of 486 lines, a picture of 512 keeps rows 26 to 511. A standard height of 0
    // cuts nothing.
    const int32_t standard = GetVideoFormatSize(picture.props.eVideoFormat).height;
    if (standard == 0 || standard >= picture.view.height) return picture;
    return picture.Part({0, picture.view.height - standard, picture.view.width, picture.view.height});
}

// NTSC has 486 lines or 480: the lowest ones belong together.
void AlignNtsc(Picture* source, Picture* target) {
    const int32_t room = target->view.height;
    int32_t common = std::min(source->view.height, target->view.height);
    // From 486 lines into 480 the source loses rows 0 to 5. It comes a second time because the cut
    // may leave the target shorter than asked, and then the source has to follow.
    for (Picture* picture : {source, target, source}) {
        const int32_t height = picture->view.height;
        if (height > common) *picture = picture->Part({0, height - common, picture->view.width, height});
        common = std::min(common, picture->view.height);
    }
    // A negative product means opposite field orders. If the target wasn't cut, there is no spare
    // row above its window to move into.
    if (room == common || source->view.fieldOrder * target->view.fieldOrder >= 0) return;
    // A row higher the fields have the order of the source, so that no row of it is lost.
    target->view.fieldOrder = source->view.fieldOrder;
    for (ImagePlane& plane : target->view.planes)
        if (plane.data) plane.data -= plane.pitch;
}

// One eye's half of a 3D picture; any other picture is the same for both.
Picture EyeOf(const Picture& picture, int eye) {
    const bool isBeside = picture.props.e3DFormat & eZ3D_SideBySide,
               isBelow = picture.props.e3DFormat & eZ3D_TopAndBottom;
    if (!isBeside && !isBelow) return picture;
    const int32_t width = picture.view.width / (isBeside ? 2 : 1), height = picture.view.height / (isBelow ? 2 : 1);
    const int32_t left = isBeside ? eye * width : 0, top = isBelow ? eye * height : 0;
    Picture half = picture.Part({left, top, left + width, top + height});
    half.props.eVideoFormat = eZVF_Custom;
    half.props.e3DFormat = eZ3D_None;
    return half;
}

// The way between UYVY and HDYC keeps the samples.
bool DifferInMatrix(const ImageView& a, const ImageView& b) {
    return SameBytes(a.format, eZFCC_UYVY) && SameBytes(b.format, eZFCC_UYVY) && a.matrix != b.matrix;
}

bool HasSameSize(const ImageView& a, const ImageView& b) { return a.width == b.width && a.height == b.height; }

// A rectangle of an extreme shape may hold no whole pixel group; then those around it.
ImageView PartOf(const ImageView& image, const Z_RECT& rect) {
    constexpr int32_t kMore = 5;
    if (ImageView part = RegionView(image, rect)) return part;
    return RegionView(image, {rect.nLeft - kMore, rect.nTop - kMore, rect.nRight + kMore, rect.nBottom + kMore});
}

HRESULT Place(const Picture& source, const Picture& target, const FitOptions& options, int quality) {
    const ScaleRects rects = CalcScaleRects(source.props, target.props);
    ImageView from = PartOf(source.view, rects.source);
    const ImageView to = PartOf(target.view, rects.target);
    if (!from || !to) return E_INVALIDARG;
    if (!HasSameSize(to, target.view))
        if (HRESULT hr = FillImage(target.view, kOpaqueBlack); FAILED(hr)) return hr;

    const bool oneField = (options.field == 0 || options.field == 1) && from.fieldOrder != 0;
    // At equal size a plain conversion would put both fields into a progressive picture, so this
    // case goes to ScaleLines.
    const bool losesField = from.fieldOrder != 0 && to.fieldOrder == 0;
    if (HasSameSize(from, to) && !oneField && !losesField) {
        const HRESULT hr = ConvertImage(from, to);
        // Whole pictures of one size never differ here, as FitPicture gave the source the target's
        // matrix. What remains are pictures that agree after a cut, such as 486 lines and 480.
        // ConvertImage has to write the samples first, since the matrix is changed in the target.
        if (FAILED(hr) || !DifferInMatrix(from, to)) return hr;
        return ChangeImageMatrix(to, from.matrix, to.matrix);
    }
    const Method method = MethodOf(quality, from, to);
    // The options count fields by time, FieldView by place: if the second field comes first, field
    // 0 is FieldView's 1. The method is chosen before this, from the whole source.
    if (oneField) from = FieldView(from, from.fieldOrder > 0 ? options.field : 1 - options.field);
    return ScaleLines(from, to, method.how, method.lines);
}

}    // namespace

HRESULT FitPicture(const Z_VID_PROPS& source, const void* sourcePixels, const Z_VID_PROPS& target, void* targetPixels,
                   const FitOptions& options) {
    if (!sourcePixels || !targetPixels) return E_POINTER;
    std::optional<Picture> from = MakePicture(source, sourcePixels), to = MakePicture(target, targetPixels);
    if (!from || !to) return E_INVALIDARG;
    if (!from->view || !to->view) {
        const bool isKnown =
            FamilyOf(source.fccType) != PixelFamily::None && FamilyOf(target.fccType) != PixelFamily::None;
        return isKnown ? E_INVALIDARG : VIDEO_E_NO_CONVERSION;
    }
    if (HRESULT hr = CheckConversion(from->view.format, to->view.format); FAILED(hr)) return hr;
    if (HasSameSize(from->view, to->view) && DifferInMatrix(from->view, to->view)) from->view.matrix = to->view.matrix;

    int quality = ChooseScalingQuality(options.quality, from->props, to->props);
    const bool oneField =
        options.field == 0 || options.field == 1 || (from->view.fieldOrder != 0 && to->view.fieldOrder == 0);
    const bool sameFields = (from->view.fieldOrder != 0) == (to->view.fieldOrder != 0);
    const bool is3D = (from->props.e3DFormat | to->props.e3DFormat) & k3DHalves;
    const eZScaleType type =
        ChooseScaleType(from->props, to->props, !options.isPart && !oneField && sameFields && !is3D);
    from->props.eScaleType = type;
    // Ten more asks MethodOf for soft lines: 3 becomes 13, still Linear. Without the limit 13
    // would become 23, and level 13 means Lanczos.
    if (oneField && type == eZST_NoScale && quality < 10) quality += 10;

    // The target before the cuts: black has to reach its blanking lines and what lies between the
    // halves, too.
    const ImageView whole = to->view;
    *from = WithoutBlanking(*from);
    *to = WithoutBlanking(*to);
    if (IsNtsc(from->props) && IsNtsc(to->props)) AlignNtsc(&*from, &*to);
    // The target decides: a plain one gets eye 0 alone, the left or upper half of a 3D source. A
    // 3D target gets a plain source in both halves.
    const int eyes = to->props.e3DFormat & k3DHalves ? 2 : 1;
    // Two halves of whole pixel groups may leave something between them.
    if (eyes == 2 || !HasSameSize(whole, to->view))
        if (HRESULT hr = FillImage(whole, kOpaqueBlack); FAILED(hr)) return hr;

    for (int eye = 0; eye < eyes; ++eye)
        if (HRESULT hr = Place(EyeOf(*from, eye), EyeOf(*to, eye), options, quality); FAILED(hr)) return hr;
    return S_OK;
}

HRESULT RotatePicture(const Z_VID_PROPS& source, const void* sourcePixels, const Z_VID_PROPS& target,
                      void* targetPixels, bool left) {
    if (!sourcePixels || !targetPixels) return E_POINTER;
    ImageView from = MakeImageView(source, sourcePixels);
    const ImageView to = MakeImageView(target, targetPixels);
    if (!from || !to || !SameBytes(from.format, to.format)) return E_INVALIDARG;
    from.format = to.format;

    Z_VID_PROPS turned = source, place = target;
    // A source of 1920 by 1080 counts as 1080 by 1920 here, and its aspect is exchanged to match.
    turned.nWidth = from.height;
    turned.nHeight = from.width;
    std::swap(turned.nAspectX, turned.nAspectY);
    if (turned.eScaleType == eZST_Default && place.eScaleType == eZST_Default) place.eScaleType = eZST_LetterBox;
    const ScaleRects rects = CalcScaleRects(turned, place);
    // Back to the source as it lies in memory: rows 100 to 1820 of the turned picture are columns
    // 100 to 1820 here.
    const Z_RECT shown{rects.source.nTop, rects.source.nLeft, rects.source.nBottom, rects.source.nRight};
    const ImageView part = PartOf(from, shown), window = PartOf(to, rects.target);
    if (!part || !window) return E_INVALIDARG;
    // Asked before the fill, so that a format that can't be turned leaves the target untouched.
    if (!CanRotate(from.format)) return E_NOTIMPL;
    if (!HasSameSize(window, to))
        if (HRESULT hr = FillImage(to, kOpaqueBlack); FAILED(hr)) return hr;
    return RotateImage(part, window, left);
}

}    // namespace nolvaret
