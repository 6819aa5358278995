// Sizes, shapes and parts of pictures, from their format records alone.
#pragma once
#include <nolvaret/Records.h>

namespace nolvaret {

// Bytes of a picture with its chroma; `compact` ignores the record's row bytes. 0 for no picture, and above 2 GB.
uint32_t GetVideoFrameBytes(const Z_VID_PROPS* props, bool compact = false);

// Progressive ARGB32 with top-down rows.
Z_VID_PROPS ArgbFormat(int32_t width, int32_t height);

// The first row in memory is the lowest one of the picture.
bool IsBottomUpRgb(const Z_VID_PROPS& props);

double GetPixelAspect(const Z_VID_PROPS* props);    // 1.0 without a picture

// The source's scale type, else the target's, else the one that suits both. `mayStay`: a picture that almost fits may
// be shown without scaling.
eZScaleType ChooseScaleType(const Z_VID_PROPS& source, const Z_VID_PROPS& target, bool mayStay = true);

struct ScaleRects {
    Z_RECT source;    // what is shown
    Z_RECT target;    // where
};
ScaleRects CalcScaleRects(const Z_VID_PROPS& source, const Z_VID_PROPS& target);

// The level that "scaling_quality" asks for, or the automatic one when it is below 1.
int ChooseScalingQuality(int quality, const Z_VID_PROPS& source, const Z_VID_PROPS& target);

}    // namespace nolvaret
