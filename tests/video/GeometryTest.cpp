/*
 * Tests the arithmetic behind picture conversion: cutting parts out of an image, counting the
 * bytes of a frame, placing one picture in another, and the filter tables and plane loops used for
 * scaling. Most tests compare results with tables of worked values. ComparePlanes instead runs the
 * loops chosen for a processor and the plain ones on the same noise, with the plain result as the
 * reference. The last test checks that the weights of a line filter add up and are centred on the
 * right source line.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

#include "tests/video/Processors.h"
#include "tests/video/TestPicture.h"
#include "video/Geometry.h"
#include "video/PlaneLoops.h"

namespace nolvaret {
namespace {

std::vector<int> Edges(const Z_RECT& rect) { return {rect.nLeft, rect.nTop, rect.nRight, rect.nBottom}; }

TEST(ImageView, PartsBeginAndEndWithWholePixelGroups) {
    // The left and top edges move up to the next whole group, the right and bottom edges down to
    // the last one. In v210, with groups of six pixels, 7 to 31 becomes 12 to 30. Formats with
    // chroma on every second row need even rows, and interlaced ones need twice the step so that
    // both fields keep whole groups: I420 in fields turns rows 1 to 15 into 4 to 12.
    struct {
        eZFCC format;
        eZInterlace interlace;
        Z_RECT asked;
        std::vector<int> got;
    } cases[] = {
        {eZFCC_UYVY, eZI_Progressive, {3, 1, 10, 9}, {4, 1, 10, 9}},
        {eZFCC_UYVY, eZI_Field1First, {3, 1, 10, 9}, {4, 2, 10, 8}},
        {eZFCC_v210, eZI_Progressive, {7, 0, 31, 9}, {12, 0, 30, 9}},
        {eZFCC_NV12, eZI_Progressive, {3, 1, 9, 9}, {4, 2, 8, 8}},
        {eZFCC_I420, eZI_Field1First, {0, 1, 9, 15}, {0, 4, 8, 12}},
        {eZFCC_RGB24, eZI_Progressive, {3, 1, 9, 9}, {3, 1, 9, 9}},
        {eZFCC_v210, eZI_Progressive, {-5, -5, 999, 999}, {0, 0, 64, 32}},    // the picture's own edge is one too
        {eZFCC_UYVY, eZI_Progressive, {60, 5, 10, 9}, {0, 0, 0, 0}},
        {eZFCC_UYVY, eZI_Progressive, {64, 0, 90, 9}, {0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        const TestPicture picture(c.format, 64, 32, c.interlace);
        EXPECT_EQ(Edges(ClipToPicture(picture.View(), c.asked)), c.got) << Name(c.format);
        // An empty part comes back as four zeros, so a right edge of 0 marks the cases in which
        // the view must be false.
        EXPECT_EQ(bool(RegionView(picture.View(), c.asked)), c.got[2] != 0);
    }
}

TEST(ImageView, PartsHaveTheRightColours) {
    for (eZFCC format : kAllFormats) {
        const TestPicture whole = SmoothPicture(format, 96, 64);
        // 12 and 36 are multiples of the six pixels of v210, and 8 and 24 are even, so the part is
        // not moved and its pixel 1, 1 is pixel 13, 9 of the whole.
        const ImageView part = RegionView(whole.View(), {12, 8, 36, 24});
        TestPicture copy(format, 24, 16);
        ASSERT_EQ(ConvertImage(part, copy.View()), S_OK);
        const Colour want = whole.At(13, 9), got = copy.At(1, 1);
        EXPECT_EQ(want.r, got.r) << Name(format);
        EXPECT_EQ(want.b, got.b) << Name(format);
    }
}

TEST(Geometry, BytesOfAFrame) {
    // The sign of the height does not count. A v210 row of 1920 pixels has 320 groups of 16 bytes,
    // so 5120 * 1080 = 5529600. The last case needs 14.4 billion bytes, more than 32 bits can
    // hold, and gives 0.
    struct {
        eZFCC format;
        int width, height;
        uint32_t bytes;
    } cases[] = {{eZFCC_UYVY, 720, 576, 829440},
                 {eZFCC_NV12, 1920, 1080, 3110400},
                 {eZFCC_v210, 1920, -1080, 5529600},
                 {eZFCC_ARGB32, 4, -3, 48},
                 {eZFCC_ARGB32, 60000, 60000, 0}};
    for (const auto& c : cases) {
        const Z_VID_PROPS props = Props(c.format, c.width, c.height);
        EXPECT_EQ(GetVideoFrameBytes(&props), c.bytes) << Name(c.format);
    }
    EXPECT_EQ(GetVideoFrameBytes(nullptr), 0u);
}

TEST(Geometry, ScaleRects) {
    // A 4:3 picture is 1440 columns wide at 1080 rows, so the letter-box leaves 240 on each side.
    // The default type cuts the same picture to 432 of its 576 rows, 72 to 504, and fills the
    // target. In the opposite case, wide into narrow, it cuts nothing and leaves bars of 72 rows.
    struct {
        // Small differences are not scaled away: 1080 rows sit in 1088 with 4 free above and
        // below. The 540 rows of a field are stretched to the full height by the default type but
        // centred, from 270, by eZST_NoScale. A shape of 1:30000 would be 0.036 columns wide at
        // 1080 rows and still gets 4.
        const char* what;
        Z_VID_PROPS source, target;
        eZScaleType type;
        std::vector<int> shown, where;
    } cases[] = {
        {"letter-box",
         Props(eZFCC_UYVY, 720, 576, eZI_Progressive, 4, 3),
         Props(eZFCC_UYVY, 1920, 1080, eZI_Progressive, 16, 9),
         eZST_LetterBox,
         {0, 0, 720, 576},
         {240, 0, 1680, 1080}},
        {"crop",
         Props(eZFCC_UYVY, 720, 576, eZI_Progressive, 4, 3),
         Props(eZFCC_UYVY, 1920, 1080, eZI_Progressive, 16, 9),
         eZST_Default,
         {0, 72, 720, 504},
         {0, 0, 1920, 1080}},
        {"wide into narrow",
         Props(eZFCC_UYVY, 1920, 1080, eZI_Progressive, 16, 9),
         Props(eZFCC_UYVY, 720, 576, eZI_Progressive, 4, 3),
         eZST_Default,
         {0, 0, 1920, 1080},
         {0, 72, 720, 504}},
        {"almost the same",
         Props(eZFCC_UYVY, 1920, 1080),
         Props(eZFCC_UYVY, 1920, 1088),
         eZST_Default,
         {0, 0, 1920, 1080},
         {0, 4, 1920, 1084}},
        {"one field",
         Props(eZFCC_UYVY, 1920, 540, eZI_Progressive, 16, 9),
         Props(eZFCC_UYVY, 1920, 1080, eZI_Progressive, 16, 9),
         eZST_NoScale,
         {0, 0, 1920, 540},
         {0, 270, 1920, 810}},
        {"one field, placed by itself",
         Props(eZFCC_UYVY, 1920, 540),
         Props(eZFCC_UYVY, 1920, 1080),
         eZST_Default,
         {0, 0, 1920, 540},
         {0, 0, 1920, 1080}},
        {"absurd shape",
         Props(eZFCC_UYVY, 100, 100, eZI_Progressive, 1, 30000),
         Props(eZFCC_UYVY, 1920, 1080, eZI_Progressive, 16, 9),
         eZST_LetterBox,
         {0, 0, 100, 100},
         {958, 0, 962, 1080}},
    };
    for (auto& c : cases) {
        // The type is read from the target's properties, so it must be set before the call, and
        // the loop variable cannot be const.
        c.target.eScaleType = c.type;
        const ScaleRects rects = CalcScaleRects(c.source, c.target);
        EXPECT_EQ(Edges(rects.source), c.shown) << c.what;
        EXPECT_EQ(Edges(rects.target), c.where) << c.what;
    }
}

// sampleBytes: 2 for words, which leave their highest bit free.
void ComparePlanes(const PlaneLoops& loops, const PlaneLoops& plainLoops, int sampleBytes, const char* processor) {
    // The fixed seed gives the same noise in each run, so a failure can be repeated.
    std::mt19937 random(1);
    auto noise = [&](size_t size) {
        std::vector<uint8_t> bytes(size * sampleBytes);
        // In little-endian words the odd bytes are the upper halves, and the mask 0x7F keeps each
        // word at 32767 or less.
        for (size_t i = 0; i < bytes.size(); ++i)
            bytes[i] = static_cast<uint8_t>(random() & (sampleBytes == 2 && i % 2 ? 0x7F : 0xFF));
        return bytes;
    };
    const bool inBytes = sampleBytes == 1;
    // The tables both shrink, from 40 rows to 17, 22 and 4, and enlarge, from 40 to 90. The noise
    // below has the 40 rows that they read.
    const FilterPtr filters[] = {GetFilter(Resampling::Cubic, {40}, {17}), GetFilter(Resampling::Lanczos, {40}, {90}),
                                 GetLineFilter({40, 22, -1, -1, 1.0, inBytes}),
                                 GetLineFilter({40, 90, -1, -1, 0.0, inBytes}),
                                 GetFilter(Resampling::Cubic, {40}, {4})};
    // Widths at and beside multiples of 16 reach both the full vector steps and the pixels left
    // over at the end of a row.
    for (int width : {1, 15, 16, 31, 33, 64, 129, 200}) {
        const std::vector<uint8_t> in = noise(size_t(width) * 40);
        for (const FilterPtr& filter : filters) {
            const int rows = static_cast<int>(filter->first.size());
            const int pitch = width * sampleBytes;
            std::vector<uint8_t> fast(size_t(rows) * pitch), plain = fast;
            loops.blend(*filter, 0, rows, {in.data(), pitch}, {fast.data(), pitch}, width);
            plainLoops.blend(*filter, 0, rows, {in.data(), pitch}, {plain.data(), pitch}, width);
            ASSERT_EQ(fast, plain) << width << ", " << processor;
        }
    }
    const std::vector<uint8_t> in = noise(48 * 32);
    std::vector<uint8_t> fast(in.size()), plain(in.size());
    // 48 by 32 samples become 32 by 48, so the output rows are 32 samples apart.
    loops.transpose({in.data(), 48 * sampleBytes}, {fast.data(), 32 * sampleBytes}, 48, 32);
    plainLoops.transpose({in.data(), 48 * sampleBytes}, {plain.data(), 32 * sampleBytes}, 48, 32);
    EXPECT_EQ(fast, plain) << processor;
}

TEST(PlaneLoops, FastEqualsPlain) {
    ForEachProcessor([](const char* processor) {
        ComparePlanes(ChoosePlanes().bytes, PlainPlanes().bytes, 1, processor);
        ComparePlanes(ChoosePlanes().words, PlainPlanes().words, 2, processor);
    });
}

TEST(LineFilter, TakesLinesOfItsOwnField) {
    for (int field : {0, 1}) {
        // From field to field, 1080 lines into 576 means 540 lines into 288.
        const FilterPtr table = GetLineFilter({1080, 576, field, field, 1.0});
        ASSERT_EQ(table->first.size(), 288u);
        ASSERT_EQ(table->taps, 5);
        for (int row = 0; row < 288; ++row) {
            int sum = 0;
            double centre = 0;
            for (int t = 0; t < 5; ++t) {
                const int weight = table->weights[row * 5 + t];
                sum += weight;
                centre += weight * ((table->first[row] + t) * 2 + field) / 255.0;
            }
            ASSERT_EQ(sum, 255);
            const double want = (2 * row + field + 0.5) * 1.875 - 0.5;
            ASSERT_NEAR(centre, want, row < 3 || row > 284 ? 2 : 0.4) << row;
        }
    }
    // Nothing to filter: each line is itself.
    const FilterPtr same = GetLineFilter({576, 576, -1, -1, 1.0});
    EXPECT_EQ(same->taps, 1);
    for (int row = 0; row < 576; ++row) ASSERT_EQ(same->first[row], row);
}

}    // namespace
}    // namespace nolvaret
