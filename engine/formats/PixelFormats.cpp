/*
 * Keeps one table of pixel formats and computes from it how many bytes rows and whole pictures
 * take. The public functions look up a row, by Find in the whole table or by FindPixelFormatRow in
 * the part that media types may name, and pass it to the helpers RowBytes and ImageSize. These
 * work in 64 bits, and Limited turns a result that is too large into 0 on the way out.
 */
#include "formats/PixelFormats.h"

#include <cstdlib>
#include <iterator>

namespace nolvaret {
namespace {

// clang-format off
constexpr PixelFormatEntry kPixelFormats[] = {
//   code          bits  chroma  planar  RGB    supported
    {eZFCC_YUY2,   16,   2, 1,   false,  false, true},
    {eZFCC_UYVY,   16,   2, 1,   false,  false, true},
    {eZFCC_YV12,   12,   2, 2,   true,   false, false},
    {eZFCC_YVYU,   16,   2, 1,   false,  false, true},
    {eZFCC_I420,   12,   2, 2,   true,   false, false},
    {kFccIYU2,     24,   1, 1,   false,  false, false},
    {eZFCC_RGB32,  32,   1, 1,   false,  true,  true},
    {eZFCC_ARGB32, 32,   1, 1,   false,  true,  true},
    {eZFCC_RGB24,  24,   1, 1,   false,  true,  true},
    {kFccRGB565,   16,   1, 1,   false,  true,  false},
    {kFccRGB555,   16,   1, 1,   false,  true,  false},
    {eZFCC_HDYC,   16,   2, 1,   false,  false, true},
    {eZFCC_v210,   20,   2, 1,   false,  false, true},
    {eZFCC_r210,   32,   1, 1,   false,  true,  true},
    {eZFCC_NV12,   12,   2, 2,   true,   false, true},
    // Known, but never in a media type:
    {eZFCC_RGB8,    8,   1, 1,   false,  true,  true},
    {kFccY422,     16,   2, 1,   true,   false, false},
    {kFccY444,     24,   1, 1,   true,   false, false},
    {kFccYVU9,      9,   4, 4,   false,  false, false},
};
// clang-format on
static_assert(kPixelFormats[kMediaPixelFormats - 1].code == eZFCC_NV12);

constexpr int64_t kLargestSize = INT32_MAX;

// Searches the whole table, also the rows behind kMediaPixelFormats that FindPixelFormatRow leaves
// out.
const PixelFormatEntry* Find(eZFCC code) {
    for (const PixelFormatEntry& entry : kPixelFormats)
        if (entry.code == code) return &entry;
    return nullptr;
}

int64_t AlignTo4(int64_t bytes) { return (bytes + 3) & ~int64_t{3}; }

// v210 packs 48 pixels into 128 bytes and r210 64 into 256, with a started group counted in full:
// 1280 pixels of v210 are 27 groups, 3456 bytes. Other rows are padded to 4 bytes, so 5 pixels of
// RGB24 take 16.
int64_t PackedRowBytes(const PixelFormatEntry& entry, int64_t width) {
    if (width < 1) return 0;
    if (entry.code == eZFCC_v210) return (width + 47) / 48 * 128;
    if (entry.code == eZFCC_r210) return (width + 63) / 64 * 256;
    return AlignTo4(width * entry.bits / 8);
}

// A planar row is the luma plane's, a byte per pixel and without padding.
int64_t RowBytes(const PixelFormatEntry& entry, int64_t width) {
    return entry.planar ? (width < 1 ? 0 : width) : PackedRowBytes(entry, width);
}

// For planar formats two chroma planes follow the luma: 720 x 480 in I420 is 345600 + 2 * 360 *
// 240 = 518400. INT64_MAX stands for too large; Limited and CheckPixelFormatSize both test for it.
int64_t ImageSize(const PixelFormatEntry& entry, int32_t width, int32_t height) {
    if (width < 1) return 0;
    if (width * LineCount(height) > kLargestSize) return INT64_MAX;    // no format has less than a byte per pixel
    int64_t size = RowBytes(entry, width) * LineCount(height);
    return entry.planar ? size + (width / entry.xSub) * (LineCount(height) / entry.ySub) * 2 : size;
}

// 0 for what no buffer can hold.
template <class Size>
Size Limited(int64_t size) {
    return size > kLargestSize ? 0 : static_cast<Size>(size);
}

}    // namespace

const PixelFormatEntry& PixelFormatAt(int index) { return kPixelFormats[index]; }

// RGB8 gives -1 here although Find knows it, since its row lies behind the first
// kMediaPixelFormats.
int FindPixelFormatRow(eZFCC code) {
    for (int row = 0; row < kMediaPixelFormats; ++row)
        if (kPixelFormats[row].code == code) return row;
    return -1;
}

int GetFourCCBitCount(eZFCC code) {
    const PixelFormatEntry* entry = Find(code);
    return entry ? entry->bits : 0;
}

bool IsSupportedFourCC(eZFCC code) {
    const PixelFormatEntry* entry = Find(code);
    return entry && entry->supported;
}

bool IsPlanarFourCC(eZFCC code) {
    const PixelFormatEntry* entry = Find(code);
    return entry && entry->planar;
}

bool IsRGBFourCC(eZFCC code) {
    const PixelFormatEntry* entry = Find(code);
    return entry && entry->isRgb;
}

// YV12 isn't supported but planar, so it has a result; RGB565 is neither and gives 0.
int32_t GetFourCCRowBytes(eZFCC code, int32_t width) {
    const PixelFormatEntry* entry = Find(code);
    return entry && (entry->planar || entry->supported) ? Limited<int32_t>(RowBytes(*entry, width)) : 0;
}

uint32_t RowBytesForWidth(const PixelFormatEntry& entry, int32_t width) {
    return Limited<uint32_t>(RowBytes(entry, width));
}

// Planar sizes come from the bits per pixel, not from the single planes as in ImageSize. With odd
// sizes the two differ: 3 x 3 in I420 is 13 bytes here and 11 there.
int32_t GetImageBytes(const VideoImageInfo* image) {
    const PixelFormatEntry* entry = image ? Find(image->code) : nullptr;
    if (!entry) return 0;
    int64_t width = image->stride != 0 ? image->stride : image->width;
    if (width < 1) return 0;
    int64_t lines = LineCount(image->height);
    // Tested before the multiplication by the bits, which then can't overflow 64 bits.
    if (width * lines > kLargestSize) return 0;
    if (entry->planar) return Limited<int32_t>(width * lines * entry->bits / 8);
    return Limited<int32_t>(PackedRowBytes(*entry, width) * lines);
}

uint32_t PixelFormatImageSize(const PixelFormatEntry& entry, int32_t width, int32_t height) {
    return Limited<uint32_t>(ImageSize(entry, width, height));
}

HRESULT GetImageSizeBySubtype(eZFCC code, int32_t width, int32_t height, uint32_t* size) {
    if (!size) return E_POINTER;
    *size = 0;
    int row = FindPixelFormatRow(code);
    if (row < 0 || width < 1) return E_INVALIDARG;
    *size = PixelFormatImageSize(kPixelFormats[row], width, height);
    // A height of 0 is no error: the size is 0 and the result S_OK.
    return *size == 0 && height != 0 ? E_INVALIDARG : S_OK;    // too large
}

int CheckPixelFormatSize(eZFCC code, int32_t width, int32_t height, int32_t stride) {
    int row = FindPixelFormatRow(code);
    if (row < 0 || width < 1 || height == 0 || (stride != 0 && stride < width)) return -1;
    const PixelFormatEntry& entry = kPixelFormats[row];
    // Chroma samples can't be split: 721 pixels of UYVY or 481 lines of NV12 are refused. A
    // negative height works too, as only a remainder of 0 passes.
    if (width % entry.xSub || stride % entry.xSub || height % entry.ySub) return -1;
    return ImageSize(entry, stride != 0 ? stride : width, height) > kLargestSize ? -1 : row;
}

}    // namespace nolvaret
