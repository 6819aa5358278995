// ScaleImage with a choice of how lines are blended.
#pragma once
#include "video/Scaler.h"

namespace nolvaret {

HRESULT ScaleImage(const ImageView& source, const ImageView& target, Resampling how, Lines lines);

}    // namespace nolvaret
