/*
 * Compares, completes and corrects video formats. Comparisons work on normalised copies, so the
 * caller's records stay as they are. MergeVideoProps fills the gaps of one record from another,
 * while ApplyVideoOverride writes into its target and reports as bits which fields it was told to
 * set. Changing interlace or rate also turns the target into a custom format, since a standard one
 * implies both.
 */
#include "formats/FormatCompare.h"

#include <cmath>

#include "formats/AudioProps.h"
#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"

namespace nolvaret {
namespace {

constexpr double kHighRate = 35.0;    // frames per second; above, there are no fields

// An aspect ratio that is unset, or that is to be ignored, is compatible with any other.
bool AspectsConflict(const Z_VID_PROPS& a, const Z_VID_PROPS& b) {
    return HasAspect(a) && HasAspect(b) && a.eScaleType != eZST_IgnoreAR && b.eScaleType != eZST_IgnoreAR &&
           (a.nAspectX != b.nAspectX || a.nAspectY != b.nAspectY);
}

// Both normalised.
bool SameFormat(const Z_VID_PROPS& a, const Z_VID_PROPS& b) {
    if (a.fccType != b.fccType || a.nWidth != b.nWidth || a.nHeight != b.nHeight || a.eInterlace != b.eInterlace ||
        AspectsConflict(a, b))
        return false;
    // The same standard format settles the matter: a differing scale type, rate or 3D format isn't
    // noticed from here on. Callers that care for the scale type must compare it themselves.
    if (a.eVideoFormat != eZVF_Custom && a.eVideoFormat == b.eVideoFormat) return true;
    // The tolerance lets 23.976 equal 23.98, but keeps 29.97 and 30 apart.
    return std::abs(a.dblRate - b.dblRate) < 0.01 && a.e3DFormat == b.e3DFormat && a.eScaleType == b.eScaleType;
}

bool Is32BitRgb(eZFCC code) { return code == eZFCC_RGB32 || code == eZFCC_ARGB32; }

int OverrideInterlace(Z_VID_PROPS* target, eZInterlace wanted) {
    // Neither value asks for a field order, so a correction can't make a source progressive here.
    if (wanted == eZI_Default || wanted == eZI_Progressive) return 0;
    // Inverse and one-field requests apply at any rate. Only an explicit field order is ignored
    // from 35 frames per second up.
    if (wanted == eZI_Inverse)
        wanted = InverseInterlace(target->eInterlace);
    else if (wanted == eZI_OneField)
        wanted = eZI_Field1First;
    else if (target->dblRate >= kHighRate)
        return 0;
    target->eInterlace = wanted;
    target->eVideoFormat = eZVF_Custom;    // the record no longer matches it
    return kInterlaceChanged;
}

}    // namespace

eZInterlace InverseInterlace(eZInterlace interlace) {
    return interlace == eZI_Field1First ? eZI_Field2First : interlace == eZI_Field2First ? eZI_Field1First : interlace;
}

bool VideoPropsEqual(const Z_VID_PROPS* a, const Z_VID_PROPS* b, int mode) {
    if (!a || !b) return a == b;
    Z_VID_PROPS x = *a, y = *b;
    NormalizeVideoProps(&x);
    NormalizeVideoProps(&y);
    if (mode == kCompareAll) return SameFormat(x, y);
    // The modes are ordered: each higher one adds a test to those below it, and the size is
    // compared in every case.
    if (mode >= kCompareSizeFormat && x.fccType != y.fccType) return false;
    if (mode >= kCompareLayout && x.nRowBytes != y.nRowBytes) return false;
    // Pictures that differ only in the sign of their height have the same size. The 64-bit
    // negation can't overflow for the lowest int32_t.
    return x.nWidth == y.nWidth && (x.nHeight == y.nHeight || x.nHeight == -static_cast<int64_t>(y.nHeight));
}

int AVPropsCompare(const Z_AV_PROPS* a, const Z_AV_PROPS* b, int mode) {
    // Neither record may be null here.
    bool video = VideoPropsEqual(&a->vidProps, &b->vidProps, mode);
    bool audio = AudioPropsMatch(&a->audProps, &b->audProps);
    return video && audio ? 1 : audio ? -1 : video ? -2 : -3;
}

Z_VID_PROPS MergeVideoProps(const Z_VID_PROPS* a, const Z_VID_PROPS* b) {
    if (!a) return b ? *b : Z_VID_PROPS{};
    Z_VID_PROPS result = *a;
    if (result.eVideoFormat == eZVF_Disabled || !b) return result;

    if (result.fccType == eZFCC_Default) result.fccType = b->fccType;
    if (result.eScaleType == eZST_Default) result.eScaleType = b->eScaleType;
    if (result.eInterlace == eZI_Default) result.eInterlace = b->eInterlace;
    // Width and height are taken as a pair: if either is open, both come from `b`.
    if (result.nWidth == 0 || result.nHeight == 0) {
        result.nWidth = b->nWidth;
        // An RGB request without a positive height, completed from a format that isn't RGB, gets a
        // negative one: 1080 becomes -1080.
        bool topDown = IsRGBFourCC(a->fccType) && !IsRGBFourCC(b->fccType) && a->nHeight <= 0;
        result.nHeight = topDown && b->nHeight > 0 ? -b->nHeight : b->nHeight;
        result.nRowBytes = GetFourCCRowBytes(result.fccType, result.nWidth);
    }
    if (!HasAspect(result)) {
        result.nAspectX = b->nAspectX;
        result.nAspectY = b->nAspectY;
    }
    if (result.dblRate <= 0) result.dblRate = b->dblRate;
    // Reached with no pixel format only if `b` left it open too. The size then chooses: 576 lines
    // give UYVY, 1080 give HDYC.
    if (result.fccType == eZFCC_Default && result.nWidth > 0 && result.nHeight != 0)
        result.fccType = result.nHeight > -720 && result.nHeight < 720 ? eZFCC_UYVY : eZFCC_HDYC;
    if (result.nRowBytes == 0) result.nRowBytes = GetFourCCRowBytes(result.fccType, result.nWidth);
    if (!IsRGBFourCC(result.fccType)) result.nWidth &= ~1;
    return result;
}

int ApplyVideoOverride(Z_VID_PROPS* target, const Z_VID_PROPS* correction) {
    if (!target) return -1;
    if (!correction) return 0;
    // The bits say what the correction asked for, and are set even where the target already had
    // that value.
    int changed = OverrideInterlace(target, correction->eInterlace);
    if (HasAspect(*correction)) {
        target->nAspectX = correction->nAspectX;
        target->nAspectY = correction->nAspectY;
        changed |= kAspectChanged;
    }
    if (correction->eScaleType != eZST_Default) {
        target->eScaleType = correction->eScaleType;
        changed |= kScaleTypeChanged;
    }
    if (correction->dblRate != 0) {
        target->dblRate = correction->dblRate;
        target->eVideoFormat = eZVF_Custom;
        changed |= kRateChanged;
    }
    // Only the two 32-bit RGB names can be exchanged. Any other pixel format in the correction is
    // ignored.
    if (Is32BitRgb(correction->fccType) && Is32BitRgb(target->fccType)) {
        target->fccType = correction->fccType;
        changed |= kPixelFormatChanged;
    }
    return changed;
}

}    // namespace nolvaret
