// Decoded pictures of every kind in the formats of frames.
#include <gtest/gtest.h>

#include <cstring>

#include "family/FrameMarks.h"
#include "family/decoder/PictureConverter.h"
#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"

extern "C" {
#include <libavutil/imgutils.h>
}

namespace nolvaret {
namespace {

struct Colour {
    int y, cb, cr;    // video range, 8 bits
};
// Red, blue and green in the BT.601 matrix; the matrix test further down gives other numbers for
// the same red at 720 rows.
constexpr Colour kRed{82, 90, 240}, kBlue{41, 240, 110}, kGreen{144, 54, 34};

// Format and size have to be set before av_frame_get_buffer, which lays out the planes from them.
// Alignment 0 lets FFmpeg choose the padding, so rows can be longer than their samples and are
// found by linesize alone.
PicturePtr MakeDecoded(AVPixelFormat format, int width, int height) {
    PicturePtr picture(av_frame_alloc(), [](AVFrame* frame) { av_frame_free(&frame); });
    picture->format = format;
    picture->width = width;
    picture->height = height;
    EXPECT_EQ(av_frame_get_buffer(picture.get(), 0), 0);
    return picture;
}

// Fills the start of one row with a value given in 8 bits, whatever the depth of the plane. Deeper
// samples take two bytes and the value is shifted up: 90 becomes 360 at 10 bits and 1440 at 12.
// Row and samples count in the plane's own size, so callers scale them down for subsampled colour.
void FillPlane(AVFrame& picture, int plane, int row, int samples, int value, int bits) {
    uint8_t* data = picture.data[plane] + picture.linesize[plane] * row;
    for (int i = 0; i < samples; ++i) {
        const auto wide = static_cast<uint16_t>(value << (bits - 8));
        if (bits > 8)
            std::memcpy(data + 2 * i, &wide, 2);
        else
            data[i] = static_cast<uint8_t>(value);
    }
}

// Lets the converter describe the target, converts into a buffer of that size and hands the pixels
// back; format tells the caller how to read them. The buffer starts as 0xEE, so a byte that was
// not written shows as 238 and not as a plausible zero.
std::vector<uint8_t> Convert(const AVFrame& picture, eZFCC wanted, Z_VID_PROPS* format) {
    *format = PictureConverter::Describe(picture, wanted);
    format->nRowBytes = GetFourCCRowBytes(format->fccType, format->nWidth);
    const VideoImageInfo image{format->fccType, format->nWidth, format->nHeight, 0};
    std::vector<uint8_t> pixels(GetImageBytes(&image) + 64, 0xEE);
    PictureConverter converter;
    EXPECT_EQ(converter.Convert(picture, MakeImageView(*format, pixels.data())), S_OK);
    return pixels;
}

// Each field of an interlaced picture has its own colour: no row may take the other's.
TEST(PictureConverter, KeepsTheColoursOfFieldsApart) {
    for (auto [pixels, bits] : {std::pair{AV_PIX_FMT_YUV420P, 8}, {AV_PIX_FMT_YUV420P10, 10}}) {
        PicturePtr picture = MakeDecoded(pixels, 64, 32);
        MarkFields(*picture, true, false);
        for (int row = 0; row < 32; ++row) FillPlane(*picture, 0, row, 64, row % 2 ? kBlue.y : kRed.y, bits);
        // At 4:2:0 the colour planes have 16 rows for 32 rows of the picture, and they alternate
        // between the fields as well: colour row 3 is blue and belongs to the odd rows of the
        // picture.
        for (int row = 0; row < 16; ++row) {
            FillPlane(*picture, 1, row, 32, row % 2 ? kBlue.cb : kRed.cb, bits);
            FillPlane(*picture, 2, row, 32, row % 2 ? kBlue.cr : kRed.cr, bits);
        }
        Z_VID_PROPS format;
        const std::vector<uint8_t> uyvy = Convert(*picture, eZFCC_Default, &format);
        EXPECT_EQ(format.fccType, eZFCC_UYVY);
        for (int row = 0; row < 32; ++row) {
            const Colour& colour = row % 2 ? kBlue : kRed;
            // UYVY keeps two pixels in four bytes, as Cb, Y, Cr, Y. Offset 40 is a multiple of
            // four and so starts at a Cb, that of pixel 20.
            const uint8_t* pixel = uyvy.data() + row * format.nRowBytes + 40;
            EXPECT_EQ(pixel[0], colour.cb) << row;
            EXPECT_EQ(pixel[1], colour.y) << row;
            EXPECT_EQ(pixel[2], colour.cr) << row;
        }
    }
}

// A row of their colour lies between two rows of the frame, as in a progressive picture.
TEST(PictureConverter, KeepsTheColoursOfFieldsInTheirPlace) {
    for (auto [pixels, bits] : {std::pair{AV_PIX_FMT_YUV420P, 8}, {AV_PIX_FMT_YUV420P10, 10}})
        for (eZFCC wanted : {eZFCC_Default, eZFCC_v210}) {
            PicturePtr picture = MakeDecoded(pixels, 64, 48);
            MarkFields(*picture, true, false);
            for (int row = 0; row < 48; ++row) FillPlane(*picture, 0, row, 64, 100, bits);
            for (int plane : {1, 2})
                for (int row = 0; row < 24; ++row) FillPlane(*picture, plane, row, 32, 30 + 8 * row, bits);
            Z_VID_PROPS format;
            const std::vector<uint8_t> out = Convert(*picture, wanted, &format);
            for (int row = 4; row < 44; ++row) {
                uint32_t word;
                // Byte 16 starts with a Cb in both formats: that of pixel 8 in UYVY, and in v210
                // that of the second group of six pixels, in the lowest ten bits.
                std::memcpy(&word, &out[size_t(row) * format.nRowBytes + 16], 4);
                const double cb = wanted == eZFCC_v210 ? (word & 1023) / 4.0 : word & 255;
                // Colour row c lies at height 2c + 0.5 of the picture, so picture row r reads from
                // colour row (r - 0.5) / 2. Row 10 gives 4.75 and the value 30 + 8 * 4.75 = 68.
                // Taking the nearest colour row of the same field would miss this by more than the
                // tolerance.
                EXPECT_NEAR(cb, 30 + 8 * (row - 0.5) / 2, 0.75) << bits << " bits, row " << row;
            }
        }
}

TEST(PictureConverter, EveryLayoutGivesTheSameColour) {
    struct {
        AVPixelFormat format;
        // How many columns and rows of the picture share one colour sample: 2 and 2 at 4:2:0, 4
        // and 1 at 4:1:1.
        int bits, chromaWidth, chromaHeight;
        bool fullRange;
    } cases[] = {
        {AV_PIX_FMT_YUV420P, 8, 2, 2, false},    {AV_PIX_FMT_YUV422P, 8, 2, 1, false},
        {AV_PIX_FMT_YUV444P, 8, 1, 1, false},    {AV_PIX_FMT_YUV411P, 8, 4, 1, false},
        {AV_PIX_FMT_YUV422P10, 10, 2, 1, false}, {AV_PIX_FMT_YUV444P12, 12, 1, 1, false},
        {AV_PIX_FMT_YUVJ420P, 8, 2, 2, true},    {AV_PIX_FMT_YUV422P10, 10, 2, 1, true},
    };
    for (auto& c : cases) {
        // Sizes around the blocks of the loops, and odd ones, which lose their last column or row.
        for (auto [width, height] : {std::pair{64, 34}, {131, 33}, {1920, 1080}}) {
            PicturePtr picture = MakeDecoded(c.format, width, height);
            picture->color_range = c.fullRange ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
            // Stretches colour to full range around its middle, 128: 54 gives -74 * 255 / 224 +
            // 128 = 44, and 34 gives 21. Luma is stretched from 16 instead, so that 144 becomes
            // 149. The converter has to come back to kGreen within 1.
            auto full = [&](int value, int range) { return (value - 128) * 255 / range + 128; };
            const Colour in =
                c.fullRange ? Colour{(kGreen.y - 16) * 255 / 219, full(kGreen.cb, 224), full(kGreen.cr, 224)} : kGreen;
            for (int row = 0; row < height; ++row) FillPlane(*picture, 0, row, width, in.y, c.bits);
            // A block that is only partly covered still has its colour sample, so the counts are
            // rounded up: 33 rows at two per sample need 17, and 131 columns at four per sample
            // need 33.
            for (int row = 0; row < (height + c.chromaHeight - 1) / c.chromaHeight; ++row) {
                const int samples = (width + c.chromaWidth - 1) / c.chromaWidth;
                FillPlane(*picture, 1, row, samples, in.cb, c.bits);
                FillPlane(*picture, 2, row, samples, in.cr, c.bits);
            }
            Z_VID_PROPS format;
            const std::vector<uint8_t> uyvy = Convert(*picture, eZFCC_Default, &format);
            EXPECT_EQ(format.nWidth, width & ~1);
            EXPECT_EQ(format.nHeight, height & ~1);
            EXPECT_EQ(format.fccType, height > 625 ? eZFCC_HDYC : eZFCC_UYVY);
            int wrong = 0;
            for (int i = 0; i < format.nRowBytes * format.nHeight; i += 4)
                wrong += std::abs(uyvy[i] - kGreen.cb) > 1 || std::abs(uyvy[i + 1] - kGreen.y) > 1 ||
                         std::abs(uyvy[i + 2] - kGreen.cr) > 1 || std::abs(uyvy[i + 3] - kGreen.y) > 1;
            EXPECT_EQ(wrong, 0) << av_get_pix_fmt_name(c.format) << " " << width;

            const std::vector<uint8_t> v210 = Convert(*picture, eZFCC_v210, &format);
            // The first word of the second group of six pixels holds Cb, Y and Cr from the lowest
            // bits up. The green is 216, 576 and 136 in 10 bits; the tolerance of 4 is one step of
            // 8 bits.
            uint32_t word = 0;
            std::memcpy(&word, v210.data() + format.nRowBytes * 20 + 16, 4);
            EXPECT_NEAR(word & 1023, kGreen.cb * 4, 4) << av_get_pix_fmt_name(c.format);
            EXPECT_NEAR(word >> 10 & 1023, kGreen.y * 4, 4);
            EXPECT_NEAR(word >> 20 & 1023, kGreen.cr * 4, 4);
        }
    }
}

// Grey without a range counts as full range, so 255 becomes 235 and 0 becomes 16, while YUV420P
// without one counts as video range and keeps its 235. Grey that is tagged as video range keeps
// its value too.
TEST(PictureConverter, GreyUsesAllValuesUnlessItSaysOtherwise) {
    const struct {
        AVPixelFormat format;
        int bits;
        AVColorRange range;
        int value, want;
    } cases[] = {{AV_PIX_FMT_GRAY8, 8, AVCOL_RANGE_UNSPECIFIED, 255, 235},
                 {AV_PIX_FMT_GRAY10, 10, AVCOL_RANGE_UNSPECIFIED, 0, 16},
                 {AV_PIX_FMT_GRAY8, 8, AVCOL_RANGE_MPEG, 235, 235},
                 {AV_PIX_FMT_YUV420P, 8, AVCOL_RANGE_UNSPECIFIED, 235, 235}};
    for (const auto& c : cases) {
        PicturePtr picture = MakeDecoded(c.format, 64, 32);
        picture->color_range = c.range;
        for (int row = 0; row < 32; ++row) FillPlane(*picture, 0, row, 64, c.value, c.bits);
        Z_VID_PROPS format;
        EXPECT_NEAR(Convert(*picture, eZFCC_Default, &format)[1], c.want, 1) << av_get_pix_fmt_name(c.format);
    }
}

// The number of rows decides the matrix that comes out, BT.601 at 540 and BT.709 at 720; the tag
// tells what comes in. Without a tag the input counts as being in the matrix of its size already,
// so the numbers stay. At 720 rows, 82, 90, 240 tagged BT470BG becomes 63, 102, 240.
TEST(PictureConverter, GivesTheMatrixOfTheFrameWhateverTheFileHas) {
    constexpr Colour kRed709{63, 102, 240}, kRed2020{74, 97, 240};
    struct {
        int rows;
        AVColorSpace tag;
        Colour in, out;
    } cases[] = {
        {540, AVCOL_SPC_BT709, kRed709, kRed},          {540, AVCOL_SPC_UNSPECIFIED, kRed, kRed},
        {720, AVCOL_SPC_BT470BG, kRed, kRed709},        {720, AVCOL_SPC_UNSPECIFIED, kRed709, kRed709},
        {720, AVCOL_SPC_BT2020_NCL, kRed2020, kRed709},
    };
    for (auto& c : cases)
        for (AVPixelFormat layout : {AV_PIX_FMT_YUV420P, AV_PIX_FMT_YUV444P, AV_PIX_FMT_YUVA444P}) {
            PicturePtr picture = MakeDecoded(layout, 64, c.rows);
            picture->colorspace = c.tag;
            const int samples[] = {c.in.y, c.in.cb, c.in.cr, 255};
            // The loop ends at the first plane that a layout lacks; only YUVA444P has the fourth,
            // which is made opaque.
            for (int i = 0; i < 4 && picture->data[i]; ++i) {
                const int rows = i > 0 && layout == AV_PIX_FMT_YUV420P ? c.rows / 2 : c.rows;
                std::memset(picture->data[i], samples[i], size_t(picture->linesize[i]) * rows);
            }
            SCOPED_TRACE(testing::Message() << c.rows << " rows, tag " << c.tag << ", layout " << layout);
            Z_VID_PROPS format;
            const std::vector<uint8_t> rgb = Convert(*picture, eZFCC_RGB32, &format);
            // Red is 0, 0, 255 in the byte order blue, green, red. The three distances together
            // may reach 5.
            EXPECT_LE(rgb[40] + rgb[41] + 255 - rgb[42], 5);
            if (layout == AV_PIX_FMT_YUVA444P) continue;
            const std::vector<uint8_t> uyvy = Convert(*picture, eZFCC_Default, &format);
            EXPECT_NEAR(uyvy[40], c.out.cb, 1);
            EXPECT_NEAR(uyvy[41], c.out.y, 1);
            EXPECT_NEAR(uyvy[42], c.out.cr, 1);
        }
}

// Also where the colours have to change on the way.
TEST(PictureConverter, KeepsTenBits) {
    // The columns hold the luma values 100 to 867, one step apart, inside the 10-bit video range
    // of 64 to 940. A passage through 8 bits would merge four neighbours, and some would then miss
    // their value by more than 1.
    constexpr int kWidth = 768, kRows = 720, kFirst = 100;
    for (AVColorSpace tag : {AVCOL_SPC_BT709, AVCOL_SPC_BT2020_NCL})
        for (eZFCC wanted : {eZFCC_v210, eZFCC_r210}) {
            PicturePtr picture = MakeDecoded(AV_PIX_FMT_YUV420P10, kWidth, kRows);
            picture->colorspace = tag;
            for (int row = 0; row < kRows; ++row) {
                auto* luma = reinterpret_cast<uint16_t*>(picture->data[0] + ptrdiff_t{picture->linesize[0]} * row);
                for (int x = 0; x < kWidth; ++x) luma[x] = static_cast<uint16_t>(kFirst + x);
            }
            // 128 becomes 512, the middle, so the picture is grey and a change of matrix leaves
            // its luma alone.
            for (int plane : {1, 2})
                for (int row = 0; row < kRows / 2; ++row) FillPlane(*picture, plane, row, kWidth / 2, 128, 10);
            Z_VID_PROPS format;
            const std::vector<uint8_t> pixels = Convert(*picture, wanted, &format);
            for (int x = 0; x < kWidth; ++x) {
                const bool isYuv = wanted == eZFCC_v210;
                uint32_t word;
                // In v210 the luma of pixel x is sample 2x + 1, with three samples of ten bits to
                // a word: x = 4 is sample 9, which is word 3 at byte 12 with shift 0. In r210 each
                // pixel has a word of its own.
                std::memcpy(&word, &pixels[isYuv ? (2 * x + 1) / 3 * 4 : 4 * x], 4);
                const int value = word >> (isYuv ? (2 * x + 1) % 3 * 10 : 12) & 1023;
                // White is 1020 in r210 here, four times 255, as luma 940 would give 876 * 255 /
                // 219. For x = 0 the result is 36 * 255 / 219, about 42.
                ASSERT_NEAR(value, isYuv ? kFirst + x : (kFirst + x - 64) * 255.0 / 219, 1) << tag << ", " << x;
            }
        }
}

TEST(PictureConverter, KeepsTenBitsOfRgb) {
    constexpr int kWidth = 1020, kRows = 40;
    for (auto [pixels, bits] : {std::pair{AV_PIX_FMT_GBRP10, 10}, {AV_PIX_FMT_GBRP16, 16}})
        for (eZFCC wanted : {eZFCC_v210, eZFCC_r210}) {
            const PicturePtr picture = MakeDecoded(pixels, kWidth, kRows);
            for (int plane = 0; plane < 3; ++plane)
                for (int row = 0; row < kRows; ++row) {
                    uint8_t* grey = picture->data[plane] + ptrdiff_t{picture->linesize[plane]} * row;
                    // All three planes get the same ramp, so the picture is grey and their order
                    // doesn't matter. At 10 bits column x holds x itself; at 16 bits the ramp is
                    // spread over the whole range, and x = 1000 holds 64061.
                    for (int x = 0; x < kWidth; ++x)
                        reinterpret_cast<uint16_t*>(grey)[x] = uint16_t(x * ((1 << bits) - 1) / 1023);
                }
            Z_VID_PROPS format;
            const std::vector<uint8_t> out = Convert(*picture, wanted, &format);
            const bool isYuv = wanted == eZFCC_v210;
            for (int row : {0, kRows - 1})
                for (int x = 0; x < kWidth; ++x) {
                    uint32_t word;
                    std::memcpy(&word, &out[size_t(format.nRowBytes) * row + (isYuv ? (2 * x + 1) / 3 * 4 : 4 * x)], 4);
                    const int value = word >> (isYuv ? (2 * x + 1) % 3 * 10 : 22) & 1023;
                    ASSERT_NEAR(value, isYuv ? 64 + x * 876 / 1023.0 : x * 1020 / 1023.0, 1) << bits << ", " << x;
                }
        }
}

TEST(PictureConverter, TransparencyStaysPremultiplied) {
    PicturePtr picture = MakeDecoded(AV_PIX_FMT_RGBA, 70, 40);
    for (int row = 0; row < 40; ++row)
        for (int x = 0; x < 70; ++x) {
            // The colour isn't multiplied yet: red 200 and green 100 at alpha 128. The output has
            // it times 128 / 255, which gives 100 and 50, with the bytes in the order blue, green,
            // red, alpha.
            const uint8_t pixel[] = {200, 100, 0, 128};
            std::memcpy(picture->data[0] + row * picture->linesize[0] + 4 * x, pixel, 4);
        }
    Z_VID_PROPS format;
    const std::vector<uint8_t> pixels = Convert(*picture, eZFCC_Default, &format);
    EXPECT_EQ(format.fccType, eZFCC_ARGB32);
    EXPECT_EQ(format.nHeight, -40);
    const uint8_t* last = pixels.data() + format.nRowBytes * 39 + 4 * 69;
    EXPECT_NEAR(last[0], 0, 1);
    EXPECT_NEAR(last[1], 50, 1);
    EXPECT_NEAR(last[2], 100, 1);
    EXPECT_EQ(last[3], 128);
}

}    // namespace
}    // namespace nolvaret
