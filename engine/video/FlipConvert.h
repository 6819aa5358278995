// The way of a frame into a requested format.
#pragma once
#include "video/FrameGeometry.h"

namespace nolvaret {

// Crops, turns and mirrors as the options say, and fits the picture into the target. A second frame of the same format
// becomes the other field of the first. Field 0 or 1: only what is shown first or second; else the whole picture.
// Without a target the format stays. The result has the source's time and loudness, and its sound only when the picture
// didn't have to be scaled. Any thread may call; the source frames are not changed.
HRESULT FlipConvert(IZFFrame_I* source, IZFFrame_I* second, const Z_VID_PROPS* target, int field,
                    const PictureOptions& options, IZFFrame_I** result);

}    // namespace nolvaret
