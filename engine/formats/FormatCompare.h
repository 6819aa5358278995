// Whether two formats are the same, and how one completes or corrects another. Called for every frame.
#pragma once
#include <nolvaret/Records.h>

namespace nolvaret {

enum VideoCompare : int {
    kCompareAll = 0,
    kCompareSize = 1,
    kCompareSizeFormat = 2,    // and the pixel format
    kCompareLayout = 3,        // and the row bytes
};

constexpr bool HasAspect(const Z_VID_PROPS& props) { return props.nAspectX != 0 && props.nAspectY != 0; }

// Both are brought into their normal form first, so a custom record equals the standard format that it describes.
bool VideoPropsEqual(const Z_VID_PROPS* a, const Z_VID_PROPS* b, int mode = kCompareAll);

// 1: equal, -1: only the video differs, -2: only the audio, -3: both.
int AVPropsCompare(const Z_AV_PROPS* a, const Z_AV_PROPS* b, int mode = kCompareAll);

// `a`, with what it leaves open taken from `b`.
Z_VID_PROPS MergeVideoProps(const Z_VID_PROPS* a, const Z_VID_PROPS* b);

enum VideoChange : int {
    kInterlaceChanged = 1,
    kAspectChanged = 2,
    kScaleTypeChanged = 4,
    kRateChanged = 8,
    kPixelFormatChanged = 16,
};

eZInterlace InverseInterlace(eZInterlace interlace);    // the fields in the other order

// Corrects a source's format by what the client knows better. Returns VideoChange bits, -1 without a target.
int ApplyVideoOverride(Z_VID_PROPS* target, const Z_VID_PROPS* correction);

}    // namespace nolvaret
