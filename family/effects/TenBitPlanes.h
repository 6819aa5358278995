// Pictures of ten bits as FFmpeg's filters take them, in planes of AV_PIX_FMT_YUV422P10, and back in "v210".
#pragma once
#include "family/effects/EffectGraph.h"
#include "video/ImageView.h"

namespace nolvaret {

FilterFramePtr MakeTenBitPlanes(const ImageView& v210);    // of the same samples, in memory of its own
void PackTenBitPlanes(const AVFrame& planes, const ImageView& v210);

}    // namespace nolvaret
