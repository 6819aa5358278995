/*
 * Works out from format records how large a picture is in memory, what shape its pixels have, and
 * how it is fitted into a picture of another size. A scale type is chosen first; it then decides
 * whether the source is cropped, the target gets bars, or both are centred unscaled. Rectangles
 * count rows from the top, so the sign of the height is dropped. Nothing here touches pixels or
 * keeps state.
 */
#include "video/Geometry.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"

namespace nolvaret {
namespace {

int32_t CountLines(const Z_VID_PROPS& props) { return std::abs(props.nHeight); }

// A film transfer or a computer's picture that almost fits is shown without scaling.
bool AlmostFits(const Z_VID_PROPS& source, const Z_VID_PROPS& target) {
    // 2048 columns fit 1920, as 128 is within the tenth of 192, provided that the pixels have the
    // same shape.
    return source.nWidth >= 1100 && target.nWidth >= 1280 &&
           std::abs(source.nWidth - target.nWidth) <= 0.1 * target.nWidth &&
           std::abs(GetPixelAspect(&source) - GetPixelAspect(&target)) < 0.01;
}

// Takes the middle part of an extent, with even edges; at least two columns or rows.
void Shrink(double share, int32_t* first, int32_t* end) {
    const int32_t size = *end;
    // Rounds an odd edge up: a share of 0.75 of 1920 gives 240 to 1680, and 135 would become 136.
    // The clamp below keeps the middle from vanishing when the share is tiny.
    const int32_t edge = (static_cast<int32_t>(std::lround(size * (1 - share) / 2)) + 1) & ~1;
    *first = std::clamp(edge, 0, std::max(0, (size / 2 - 1) & ~1));
    *end = size - *first;
}

// `shape` is how much wider the picture is than the place that it gets.
void ShrinkToShape(double shape, Z_RECT* rect) {
    // Below 1 the columns shrink, else the rows. 4:3 in 16:9 gives 0.75 and bars at the sides; the
    // reverse gives 1.33, so the rows shrink to 1 / 1.33.
    if (shape < 1)
        Shrink(shape, &rect->nLeft, &rect->nRight);
    else
        Shrink(1 / shape, &rect->nTop, &rect->nBottom);
}

// `end` comes in as the full size and `first` is only written. For 1920 common columns, 2048
// become 64 to 1984.
void Centre(int32_t common, int32_t* first, int32_t* end) {
    *first = ((*end - common) / 2 + 1) & ~1;
    *end -= *first;
}

}    // namespace

uint32_t GetVideoFrameBytes(const Z_VID_PROPS* props, bool compact) {
    if (!props) return 0;
    Z_VID_PROPS full = *props;
    // Done on the copy, so the caller's record keeps its zeros.
    if (full.nWidth == 0 || full.nHeight == 0) NormalizeVideoProps(&full);
    const bool isCompact = compact || full.nRowBytes == 0;
    const int64_t rowBytes =
        isCompact ? GetFourCCRowBytes(full.fccType, full.nWidth) : std::abs(int64_t{full.nRowBytes});
    int64_t size = rowBytes * std::abs(int64_t{full.nHeight});
    // `size` is the luma alone so far; 12 bits per pixel add half of it again for chroma. The
    // limit is tested first because the product of a huge size could overflow even 64 bits.
    if (size <= INT32_MAX && IsPlanarFourCC(full.fccType)) size = size * GetFourCCBitCount(full.fccType) / 8;
    return size > INT32_MAX ? 0 : static_cast<uint32_t>(size);
}

Z_VID_PROPS ArgbFormat(int32_t width, int32_t height) {
    Z_VID_PROPS format{};
    format.fccType = eZFCC_ARGB32;
    format.nWidth = width;
    format.nHeight = -height;
    format.eInterlace = eZI_Progressive;
    return format;
}

bool IsBottomUpRgb(const Z_VID_PROPS& props) {
    return IsRGBFourCC(props.fccType) && props.fccType != eZFCC_RGB8 && props.nHeight > 0 && props.nRowBytes >= 0;
}

double GetPixelAspect(const Z_VID_PROPS* props) {
    // Picture shape divided by the shape of the pixel grid: 16:9 in 720 x 576 gives 1.78 * 576 /
    // 720 = 1.42.
    return props && props->nWidth > 0 ? GetVideoAspectRatio(props) * CountLines(*props) / props->nWidth : 1.0;
}

eZScaleType ChooseScaleType(const Z_VID_PROPS& source, const Z_VID_PROPS& target, bool mayStay) {
    if (source.eScaleType != eZST_Default) return source.eScaleType;
    if (target.eScaleType != eZST_Default) return target.eScaleType;
    if (mayStay && AlmostFits(source, target)) return eZST_NoScale;
    // A narrower source is cropped to fill the width unless it has over 60 lines more than the
    // target: for 480 lines, 540 are still cropped, while 576 get bars.
    const bool isNarrower = GetVideoAspectRatio(&source) < GetVideoAspectRatio(&target);
    return isNarrower && CountLines(source) <= CountLines(target) + 60 ? eZST_Crop : eZST_LetterBox;
}

ScaleRects CalcScaleRects(const Z_VID_PROPS& source, const Z_VID_PROPS& target) {
    ScaleRects rects{{0, 0, source.nWidth, CountLines(source)}, {0, 0, target.nWidth, CountLines(target)}};
    const bool isGiven = source.eScaleType != eZST_Default || target.eScaleType != eZST_Default;
    const eZScaleType type = ChooseScaleType(source, target);

    if (type == eZST_LetterBox || type == eZST_Crop) {
        const double sourceShape = GetVideoAspectRatio(&source), targetShape = GetVideoAspectRatio(&target);
        // Without a known shape the division below would be meaningless, so both pictures are used
        // whole.
        if (sourceShape <= 0 || targetShape <= 0) return rects;
        if (type == eZST_LetterBox)
            ShrinkToShape(sourceShape / targetShape, &rects.target);
        else
            ShrinkToShape(targetShape / sourceShape, &rects.source);
    } else if (type == eZST_NoScale) {
        const int32_t width = std::min(source.nWidth, target.nWidth);
        Centre(width, &rects.source.nLeft, &rects.source.nRight);
        Centre(width, &rects.target.nLeft, &rects.target.nRight);
        // One field of the picture fills the whole height.
        if (!isGiven && CountLines(source) == CountLines(target) / 2) return rects;
        // The smaller height is shown in full and the larger one loses or leaves free the same
        // amount above and below.
        const int32_t height = std::min(CountLines(source), CountLines(target));
        Centre(height, &rects.source.nTop, &rects.source.nBottom);
        Centre(height, &rects.target.nTop, &rects.target.nBottom);
    }
    // A scale type not handled above leaves both rectangles whole, which stretches the picture.
    return rects;
}

int ChooseScalingQuality(int quality, const Z_VID_PROPS& source, const Z_VID_PROPS& target) {
    if (quality >= 1) return quality;
    if (GetFieldOrder(&source) != 0) {
        if (GetFieldOrder(&target) != 0) return 18;
        // 25 to 50 frames a second is a factor of 2 and passes; 25 to 30 doesn't and is decided by
        // the line counts below.
        if (target.dblRate >= 1.7 * source.dblRate) return 16;
    }
    // Exactly half the lines still gives 4: 1080 to 540 does, 1080 to 486 gives 8.
    return CountLines(source) > 2.0 * CountLines(target) ? 8 : 4;
}

}    // namespace nolvaret
