// Pixel formats and the sizes of rows and pictures. Sizes are computed in 64 bits: a width below 1, or a picture of
// more than 2^31 - 1 bytes, gives 0 or is refused.
#pragma once
#include <nolvaret/Records.h>

namespace nolvaret {

struct PixelFormatEntry {
    eZFCC code;
    uint8_t bits;          // per pixel
    uint8_t xSub, ySub;    // pixels to one chroma sample
    bool planar;
    bool isRgb;        // rows bottom-up unless the height is negative
    bool supported;    // accepted from clients, and produced
};

// The formats that a media type may name; these positions are what look-ups return.
inline constexpr int kMediaPixelFormats = 15;

// A picture in a media type or buffer.
struct VideoImageInfo {
    eZFCC code;
    int32_t width, height;    // the height with the sign that it has there
    int32_t stride;           // in pixels; 0: the width
};

// Row `index` of the table, below kMediaPixelFormats.
const PixelFormatEntry& PixelFormatAt(int index);
int FindPixelFormatRow(eZFCC code);    // -1: no media type names it

int GetFourCCBitCount(eZFCC code);     // 0 for an unknown format
bool IsSupportedFourCC(eZFCC code);    // as an output format
bool IsPlanarFourCC(eZFCC code);
bool IsRGBFourCC(eZFCC code);

// Bytes from one row to the next when a picture is packed; of the luma plane for planar formats. 0 for a format that we
// neither accept nor know as planar.
int32_t GetFourCCRowBytes(eZFCC code, int32_t width);

// The same for every row of the table.
uint32_t RowBytesForWidth(const PixelFormatEntry& entry, int32_t width);

// A height is negative where the rows lie in the other order.
constexpr int64_t LineCount(int32_t height) { return height < 0 ? -int64_t{height} : height; }

// Whole pictures, chroma included. The sign of a height doesn't matter.
int32_t GetImageBytes(const VideoImageInfo* image);
uint32_t PixelFormatImageSize(const PixelFormatEntry& entry, int32_t width, int32_t height);
HRESULT GetImageSizeBySubtype(eZFCC code, int32_t width, int32_t height, uint32_t* size);

// The format's row when such a picture can exist, else -1. A stride of 0 is the width.
int CheckPixelFormatSize(eZFCC code, int32_t width, int32_t height, int32_t stride);

}    // namespace nolvaret
