// Decoded pictures in the formats that frames carry.
#pragma once
#include <nolvaret/Records.h>
#include <nolvaret/Results.h>

#include <vector>

#include "family/decoder/FFmpeg.h"
#include "video/ImageView.h"

namespace nolvaret {

// On the decoding thread; large pictures are split over the cores.
class PictureConverter {
public:
    // Pixel format and size that a picture comes out with: what fades and overlays work on, unless another is wanted.
    static Z_VID_PROPS Describe(const AVFrame& picture, eZFCC wanted);

    // Writes all of a picture of that size and pixel format, in video range. UYVY and HDYC get their own matrix,
    // whatever the picture is tagged with.
    HRESULT Convert(const AVFrame& picture, ImageView target);

private:
    HRESULT ConvertNatural(const AVFrame& picture, const ImageView& target);
    HRESULT ConvertLayout(const AVFrame& picture, const ImageView& target);
    HRESULT ScaleFormat(const AVFrame& picture, const ImageView& target);

    std::vector<uint8_t> between_;    // a picture on its way to a format of the other family
    // For formats that only libswscale knows: one for each stripe
    std::vector<ScalerPtr> scalers_;
    int scaledFormat_ = -1, scaledWidth_ = 0, scaledRows_ = 0, scaledRange_ = 0, scaledMatrix_ = 0;
    eZFCC scaledTo_ = eZFCC_Default;
};

}    // namespace nolvaret
