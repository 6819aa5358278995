// A picture in memory, as the pixel loops see it. A view owns nothing and is copied freely; views of one field or of a
// part share the same pixels.
#pragma once
#include <nolvaret/Records.h>

#include <cstddef>
#include <cstdint>

#include "video/YuvMatrix.h"

namespace nolvaret {

struct ImagePlane {
    uint8_t* data = nullptr;    // the topmost row, whatever the order in memory
    ptrdiff_t pitch = 0;        // bytes to the row below; negative when the rows lie bottom-up
    int32_t rowBytes = 0;       // what one row shows, without padding
    int32_t height = 0;
};

struct ImageView {
    eZFCC format = eZFCC_Default;
    int32_t width = 0, height = 0;
    int fieldOrder = 0;               // 1: the even rows are shown first, -1: the odd ones, 0: progressive
    int field = -1;                   // 0 or 1: these are the even or the odd rows of a picture of twice the height
    YuvMatrix matrix = kMatrix601;    // of YUV samples
    ImagePlane planes[3];    // Y, Cb, Cr, in this order for every format; NV12: Y, then Cb and Cr in turns; packed: one

    explicit operator bool() const { return height > 0; }
};

inline bool IsPlanar(const ImageView& image) { return image.planes[1].data; }

// The picture that a format record describes, at this address: the first byte in memory, also when rows lie bottom-up.
// Empty without an address, or when the record describes no picture that we can address. Who only reads may pass
// constant memory.
ImageView MakeImageView(const Z_VID_PROPS& props, const void* pixels);

// The even rows (0) or the odd rows (1), each plane by its own rows.
ImageView FieldView(const ImageView& image, int field);

// What Region really takes: the part of the rectangle that lies in the picture, its edges moved inwards to whole pixel
// groups (2 columns in 4:2:2, 6 in v210, 2 x 2 in 4:2:0), in interlaced pictures also to rows that begin a frame.
Z_RECT ClipToPicture(const ImageView& image, const Z_RECT& rect);

// Empty when nothing of the rectangle lies in the picture.
ImageView RegionView(const ImageView& image, const Z_RECT& rect);

}    // namespace nolvaret
