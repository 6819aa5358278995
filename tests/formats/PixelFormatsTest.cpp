/*
 * Checks the arithmetic on pixel formats: bytes in a row, bytes in an image, and whether a size
 * suits a format. Most tests look a code up by FourCC, and some go through its table row instead.
 * Impossible input must end in 0, -1 or an error code and never in a wrapped size.
 */
#include <gtest/gtest.h>

#include "formats/PixelFormats.h"

namespace nolvaret {
namespace {

// Rows are rounded up to what the format needs. v210 packs 48 pixels into 128 bytes, so 1280
// pixels take 27 groups, or 3456 bytes. UYVY stores pixels in pairs, so 721 becomes 722 * 2 =
// 1444. For planar formats the result is the luma row alone.
TEST(PixelFormats, RowBytes) {
    struct {
        eZFCC code;
        int32_t width, want;
    } cases[] = {{eZFCC_v210, 1920, 5120},   {eZFCC_v210, 1280, 3456}, {eZFCC_r210, 1920, 7680},
                 {eZFCC_UYVY, 721, 1444},    {eZFCC_RGB24, 1, 4},      {eZFCC_NV12, 1920, 1920},
                 {eZFCC_I420, 13, 13},       {kFccRGB565, 1920, 0},    {eZFCC_Default, 1920, 0},
                 {eZFCC_ARGB32, 1920, 7680}, {eZFCC_UYVY, -720, 0},    {eZFCC_ARGB32, 0x40000001, 0}};
    for (auto& c : cases) EXPECT_EQ(GetFourCCRowBytes(c.code, c.width), c.want) << c.code << ", " << c.width;
    // The table row answers even for a code that yields 0 above: 13 * 2 = 26, rounded up to 28.
    EXPECT_EQ(RowBytesForWidth(PixelFormatAt(FindPixelFormatRow(kFccRGB565)), 13), 28u);
}

TEST(PixelFormats, ImageSizes) {
    struct {
        eZFCC code;
        int32_t width, height;
        uint32_t want;
    } cases[] = {{eZFCC_NV12, 1920, 1080, 3110400},
                 {eZFCC_v210, 1920, 1080, 5529600},
                 {eZFCC_UYVY, 721, 576, 1444 * 576},
                 {eZFCC_RGB32, 1920, -1080, 8294400}};
    uint32_t size;
    for (auto& c : cases) {
        EXPECT_EQ(GetImageSizeBySubtype(c.code, c.width, c.height, &size), S_OK);
        EXPECT_EQ(size, c.want) << c.code;
    }
    EXPECT_EQ(GetImageSizeBySubtype(eZFCC_RGB8, 720, 576, &size), E_INVALIDARG);
    EXPECT_EQ(GetImageSizeBySubtype(eZFCC_UYVY, 720, 576, nullptr), E_POINTER);

    // The last field is the stride in pixels, and 0 means no padding. Padded to 768, UYVY takes
    // 768 * 2 * 576 = 884736 bytes.
    VideoImageInfo i420{eZFCC_I420, 1920, -1080, 0}, padded{eZFCC_UYVY, 720, 576, 768};
    EXPECT_EQ(GetImageBytes(&i420), 3110400);
    EXPECT_EQ(GetImageBytes(&padded), 884736);
    EXPECT_EQ(GetImageBytes(nullptr), 0);
}

// A size that wraps to a small number would make a buffer that the picture runs past.
TEST(PixelFormats, RefusesImpossibleSizes) {
    // In 32 bits, a UYVY picture of 0x40000002 by 2 would need 2^32 + 8 bytes and wrap to 8.
    // INT32_MIN has no positive counterpart.
    struct {
        int32_t width, height;
    } cases[] = {{-720, 576}, {0x10000, 0x10000}, {INT32_MAX - 1, INT32_MIN}, {0x40000002, 2}};
    for (auto& c : cases)
        for (eZFCC code : {eZFCC_UYVY, eZFCC_I420, eZFCC_v210, eZFCC_ARGB32}) {
            // Starts at 1 so that the 0 expected below must have been written by the call.
            uint32_t size = 1;
            VideoImageInfo image{code, c.width, c.height, 0};
            EXPECT_EQ(GetImageSizeBySubtype(code, c.width, c.height, &size), E_INVALIDARG);
            EXPECT_EQ(size, 0u);
            EXPECT_EQ(GetImageBytes(&image), 0);
            EXPECT_EQ(PixelFormatImageSize(PixelFormatAt(FindPixelFormatRow(code)), c.width, c.height), 0u);
            EXPECT_EQ(CheckPixelFormatSize(code, c.width, c.height, 0), -1);
        }
}

TEST(PixelFormats, ChecksSizesAgainstTheFormat) {
    struct {
        eZFCC code;
        int32_t width, height, stride;
        // The table row on success, otherwise -1. A stride must be 0 or at least the width, and
        // must suit the pixel pairs: 768 passes, 769 does not.
        int want;
    } cases[] = {{eZFCC_UYVY, 720, 576, 0, 1},     {eZFCC_UYVY, 721, 576, 0, -1},  {eZFCC_I420, 720, 575, 0, -1},
                 {eZFCC_UYVY, 720, 576, 700, -1},  {eZFCC_UYVY, 720, 576, 768, 1}, {eZFCC_UYVY, 720, 576, 769, -1},
                 {eZFCC_NV12, 1920, -1080, 0, 14}, {eZFCC_UYVY, 720, 0, 0, -1},    {eZFCC_RGB8, 720, 576, 0, -1}};
    for (auto& c : cases)
        EXPECT_EQ(CheckPixelFormatSize(c.code, c.width, c.height, c.stride), c.want) << c.code << ", " << c.width;
}

TEST(PixelFormats, Kinds) {
    struct {
        eZFCC code;
        // Nominal bits a pixel, not a basis for row sizes: v210 counts 20, yet its rows take 128
        // bytes for 48 pixels.
        int bits;
        bool supported, planar, rgb;
    } cases[] = {{eZFCC_I420, 12, false, true, false},   {eZFCC_NV12, 12, true, true, false},
                 {eZFCC_r210, 32, true, false, true},    {kFccRGB555, 16, false, false, true},
                 {eZFCC_RGB8, 8, true, false, true},     {kFccYVU9, 9, false, false, false},
                 {kFccY444, 24, false, true, false},     {eZFCC_v210, 20, true, false, false},
                 {eZFCC_Default, 0, false, false, false}};
    for (auto& c : cases) {
        EXPECT_EQ(GetFourCCBitCount(c.code), c.bits) << c.code;
        EXPECT_EQ(IsSupportedFourCC(c.code), c.supported) << c.code;
        EXPECT_EQ(IsPlanarFourCC(c.code), c.planar) << c.code;
        EXPECT_EQ(IsRGBFourCC(c.code), c.rgb) << c.code;
    }
}

}    // namespace
}    // namespace nolvaret
