/*
 * Tests the functions that convert one row of pixels from one format to another. The table kCases
 * names each function with the shape of its input and output planes; CompareRows builds Row
 * buffers from these shapes and requires the functions chosen for a processor to give the same
 * bytes as PlainRows. The matrix change works in place and has a comparison of its own. Since
 * equality alone would not show an error that both versions share, the remaining tests check
 * FastRows against known colours, greys and exact bytes.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>
#include <utility>
#include <vector>

#include "tests/video/Processors.h"
#include "video/PixelRows.h"

namespace nolvaret {
namespace {

struct Plane {
    int pixels, bytes;    // a group of so many pixels takes so many bytes
    // Set for samples of two bytes, whose highest bit must stay clear in the noise.
    bool hasWords = false;
    // Rounds up to whole groups: 7 pixels of kV210 need (7 + 5) / 6 = 2 groups, or 32 bytes.
    int Bytes(int width) const { return (width + pixels - 1) / pixels * bytes; }
};
constexpr Plane k422{2, 4}, kV210{6, 16}, kFour{1, 4}, kThree{1, 3}, kTwo{1, 2}, kOne{1, 1}, kHalf{2, 1},
    kHalfPairs{2, 2}, kWord{1, 2, true}, kHalfWord{2, 2, true};

struct Case {
    const char* name;
    // Points to a member of RowFunctions that is itself a function pointer, so the same entry can
    // be called on the chosen set and on the plain one.
    RowFn RowFunctions::* function;
    std::vector<Plane> in, out;
};
// A row function is compared with its plain version only if it has an entry here, and the planes
// must be listed in the order in which the function takes them.
const Case kCases[] = {
    {"swapBytes", &RowFunctions::swapBytes, {k422}, {k422}},
    {"yvyuToUyvy", &RowFunctions::yvyuToUyvy, {k422}, {k422}},
    {"uyvyToYvyu", &RowFunctions::uyvyToYvyu, {k422}, {k422}},
    {"planesToUyvy", &RowFunctions::planesToUyvy, {kOne, kHalf, kHalf}, {k422}},
    {"uyvyToPlanes", &RowFunctions::uyvyToPlanes, {k422}, {kOne, kHalf, kHalf}},
    {"nv12ToUyvy", &RowFunctions::nv12ToUyvy, {kOne, kHalfPairs}, {k422}},
    {"uyvyToNv12", &RowFunctions::uyvyToNv12, {k422}, {kOne, kHalfPairs}},
    {"splitPairs", &RowFunctions::splitPairs, {kTwo}, {kOne, kOne}},
    {"mergePairs", &RowFunctions::mergePairs, {kOne, kOne}, {kTwo}},
    {"v210ToUyvy", &RowFunctions::v210ToUyvy, {kV210}, {k422}},
    {"uyvyToV210", &RowFunctions::uyvyToV210, {k422}, {kV210}},
    {"r210ToBgra", &RowFunctions::r210ToBgra, {kFour}, {kFour}},
    {"bgraToR210", &RowFunctions::bgraToR210, {kFour}, {kFour}},
    {"v210ToWords", &RowFunctions::v210ToWords, {kV210}, {kWord, kHalfWord, kHalfWord}},
    {"wordsToV210", &RowFunctions::wordsToV210, {kWord, kHalfWord, kHalfWord}, {kV210}},
    {"r210ToWords", &RowFunctions::r210ToWords, {kFour}, {kWord, kWord, kWord}},
    {"wordsToR210", &RowFunctions::wordsToR210, {kWord, kWord, kWord}, {kFour}},
    {"yuvToRgbWords601", &RowFunctions::yuvToRgbWords601, {kWord, kHalfWord, kHalfWord}, {kWord, kWord, kWord}},
    {"rgbToYuvWords601", &RowFunctions::rgbToYuvWords601, {kWord, kWord, kWord}, {kWord, kHalfWord, kHalfWord}},
    {"yuvToRgbWords709", &RowFunctions::yuvToRgbWords709, {kWord, kHalfWord, kHalfWord}, {kWord, kWord, kWord}},
    {"rgbToYuvWords709", &RowFunctions::rgbToYuvWords709, {kWord, kWord, kWord}, {kWord, kHalfWord, kHalfWord}},
    {"uyvyToBgra601", &RowFunctions::uyvyToBgra601, {k422}, {kFour}},
    {"bgraToUyvy601", &RowFunctions::bgraToUyvy601, {kFour}, {k422}},
    {"uyvyToBgra709", &RowFunctions::uyvyToBgra709, {k422}, {kFour}},
    {"bgraToUyvy709", &RowFunctions::bgraToUyvy709, {kFour}, {k422}},
    {"bgr24ToBgra", &RowFunctions::bgr24ToBgra, {kThree}, {kFour}},
    {"bgraToBgr24", &RowFunctions::bgraToBgr24, {kFour}, {kThree}},
    {"setOpaque", &RowFunctions::setOpaque, {kFour}, {kFour}},
    {"bgraToPlanes", &RowFunctions::bgraToPlanes, {kFour}, {kOne, kOne, kOne, kOne}},
    {"planesToBgra", &RowFunctions::planesToBgra, {kOne, kOne, kOne, kOne}, {kFour}},
    {"uyvyToGrey", &RowFunctions::uyvyToGrey, {k422}, {kOne}},
    {"bgraToGrey", &RowFunctions::bgraToGrey, {kFour}, {kOne}},
    {"alphaToGrey", &RowFunctions::alphaToGrey, {kFour}, {kOne}},
};

// Blocks of exactly the bytes that a row takes, so that a sanitizer sees every step beyond it.
struct Row {
    std::vector<std::vector<uint8_t>> planes;
    // The blocks start as zeros, so the fast and the plain output begin alike and bytes that
    // neither function writes compare equal.
    Row(const std::vector<Plane>& shape, int width) {
        for (const Plane& plane : shape) planes.emplace_back(plane.Bytes(width));
    }
    void FillWithNoise(const std::vector<Plane>& shape, std::mt19937& random) {
        for (size_t p = 0; p < planes.size(); ++p)
            for (size_t i = 0; i < planes[p].size(); ++i)
                planes[p][i] = static_cast<uint8_t>(random() & (shape[p].hasWords && i % 2 ? 0x7F : 0xFF));
    }
    // The pointers lead into this row's own blocks and are good only while the row lives.
    RowPointers Pointers() {
        RowPointers pointers;
        for (size_t i = 0; i < planes.size(); ++i) pointers.planes[i] = planes[i].data();
        return pointers;
    }
};

void CompareRows(const RowFunctions& rows, const char* processor) {
    std::mt19937 random(1);
    for (const Case& c : kCases)
        for (int width : {1, 2, 3, 5, 6, 7, 15, 16, 17, 31, 32, 33, 63, 64, 65, 95, 127, 128, 130, 191, 720, 1921}) {
            // The widths include parts of a group, such as 1, 5 and 7, and the neighbours of 16,
            // 32, 64 and 128, where a vector loop hands over to the code for the rest. Both
            // functions read the same input, so the first must leave it unchanged.
            Row in(c.in, width), fast(c.out, width), plain(c.out, width);
            in.FillWithNoise(c.in, random);
            (rows.*c.function)(in.Pointers(), fast.Pointers(), width);
            (PlainRows().*c.function)(in.Pointers(), plain.Pointers(), width);
            ASSERT_EQ(fast.planes, plain.planes) << c.name << ", " << width << " pixels, " << processor;
        }
}

TEST(PixelRows, FastRowEqualsPlainRow) {
    ForEachProcessor([](const char* processor) { CompareRows(ChooseRows(), processor); });
}

TEST(PixelRows, FastMatrixChangeEqualsThePlainOne) {
    ForEachProcessor([](const char* processor) {
        std::mt19937 random(1);
        for (const YuvMatrix& from : {kMatrix601, kMatrix709, kMatrix2020})
            for (const YuvMatrix& to : {kMatrix601, kMatrix709})
                for (int width : {1, 2, 7, 8, 31, 32, 33, 65, 1921}) {
                    std::vector<uint8_t> fast(k422.Bytes(width));
                    // About a third of the bytes are 0 or 255, so that many results run out of
                    // range and the limiting is compared as well.
                    for (uint8_t& byte : fast)
                        byte = static_cast<uint8_t>(random() % 3 ? random() : random() % 2 * 255);
                    // The copy has to be taken before the change, which overwrites its input.
                    std::vector<uint8_t> plain = fast;
                    ChooseRows().changeMatrix(fast.data(), width, MakeMatrixChange(from, to));
                    PlainRows().changeMatrix(plain.data(), width, MakeMatrixChange(from, to));
                    ASSERT_EQ(fast, plain) << width << " pixels, " << processor;
                }
    });
}

// Serves functions with one plane on each side. The input is taken by value because RowPointers
// needs memory that may be written to.
std::vector<uint8_t> Convert(RowFn function, std::vector<uint8_t> in, int outBytes, int width) {
    std::vector<uint8_t> out(outBytes);
    function({{in.data()}}, {{out.data()}}, width);
    return out;
}
using Bytes = std::vector<uint8_t>;

TEST(PixelRows, KnownColours) {
    const RowFunctions& rows = FastRows();
    struct {
        const char* name;
        Bytes bgra, uyvy601, uyvy709;
    } cases[] = {
        {"black", {0, 0, 0, 255}, {128, 16, 128, 16}, {128, 16, 128, 16}},
        {"white", {255, 255, 255, 255}, {128, 235, 128, 235}, {128, 235, 128, 235}},
        {"red", {0, 0, 255, 255}, {90, 82, 240, 82}, {102, 62, 239, 62}},
        {"green", {0, 255, 0, 255}, {54, 144, 34, 144}, {41, 172, 26, 172}},
        {"blue", {255, 0, 0, 255}, {240, 41, 110, 41}, {239, 31, 118, 31}},
    };
    for (const auto& c : cases) {
        // UYVY shares its chroma between two pixels, so the colour is doubled to make one full
        // group.
        Bytes pair = c.bgra;
        pair.insert(pair.end(), c.bgra.begin(), c.bgra.end());
        struct {
            RowFn there, back;
            Bytes uyvy;
        } ways[] = {{rows.bgraToUyvy601, rows.uyvyToBgra601, c.uyvy601},
                    {rows.bgraToUyvy709, rows.uyvyToBgra709, c.uyvy709}};
        for (const auto& way : ways) {
            // The way back starts from the bytes in the table, not from those just computed, so an
            // error in one direction does not spoil the check of the other.
            const Bytes uyvy = Convert(way.there, pair, 4, 2), back = Convert(way.back, way.uyvy, 8, 2);
            for (int i = 0; i < 4; ++i) EXPECT_NEAR(uyvy[i], way.uyvy[i], 1) << c.name << ", byte " << i;
            // The way back has a wider tolerance because its factors are above 1 and enlarge the
            // rounding of luma and chroma.
            for (int i = 0; i < 8; ++i) EXPECT_NEAR(back[i], pair[i], 3) << c.name << ", byte " << i;
        }
    }
}

// Each grey gives the nearest luma and has no tint, and so it does on its way back.
TEST(PixelRows, GreyIsExact) {
    const RowFunctions& rows = FastRows();
    for (auto [toYuv, toRgb] :
         {std::pair(rows.bgraToUyvy601, rows.uyvyToBgra601), std::pair(rows.bgraToUyvy709, rows.uyvyToBgra709)})
        for (int width : {2, 4, 66})    // less than a vector, and more
            for (int grey = 0; grey < 256; ++grey) {
                const auto luma = static_cast<uint8_t>(std::lround(16 + grey * 219 / 255.0));
                // This starts from the rounded luma, since 256 greys share 220 luma values and
                // cannot all return: grey 4 gives luma 19, and that gives grey 3.
                const auto back = static_cast<uint8_t>(std::lround((luma - 16) * 255 / 219.0));
                // The alpha bytes hold the grey as well, while 255 is expected in the end, which
                // shows that alpha is set on the way back and not carried along.
                const Bytes uyvy = Convert(toYuv, Bytes(4 * width, static_cast<uint8_t>(grey)), 2 * width, width);
                const Bytes bgra = Convert(toRgb, uyvy, 4 * width, width);
                for (int i = 0; i < 2 * width; ++i) ASSERT_EQ(uyvy[i], i % 2 ? luma : 128) << grey << ", byte " << i;
                for (int i = 0; i < 4 * width; ++i)
                    ASSERT_EQ(bgra[i], i % 4 < 3 ? back : 255) << grey << ", byte " << i;
            }
}

// Values that clients and stored material rely on.
TEST(PixelRows, ExactValues) {
    const RowFunctions& rows = FastRows();
    EXPECT_EQ(Convert(rows.uyvyToBgra709, {128, 16, 128, 16}, 8, 2), (Bytes{0, 0, 0, 255, 0, 0, 0, 255}));
    // The bytes come in as Y, V, Y, U, so the U of 40 moves to the front and the others follow in
    // their order.
    EXPECT_EQ(Convert(rows.yvyuToUyvy, {10, 20, 30, 40}, 4, 2), (Bytes{40, 10, 20, 30}));
    EXPECT_EQ(Convert(rows.alphaToGrey, {1, 2, 3, 200}, 1, 1), (Bytes{200}));
    // Luma 16 to 235 is spread over 0 to 255: 128 gives 112 * 255 / 219 = 130.4, so 130. The luma
    // of 4 lies below black and is held at 0.
    EXPECT_EQ(Convert(rows.uyvyToGrey, {128, 16, 128, 128, 128, 235, 128, 4}, 4, 4), (Bytes{0, 130, 255, 0}));

    // Eight bits become ten by a shift of two, so 0x80 turns into 0x200. Three such samples at
    // bits 0, 10 and 20 make the word 0x20080200.
    const Bytes group = Convert(rows.uyvyToV210, Bytes(12, 0x80), 16, 6);
    for (int word = 0; word < 4; ++word) {
        uint32_t value;
        // Copying the bytes avoids reading them through a pointer of another type.
        std::memcpy(&value, &group[4 * word], 4);
        EXPECT_EQ(value, 0x20080200u);
    }
    // Two pixels in a group of six: the other four are 0.
    EXPECT_EQ(Convert(rows.uyvyToV210, {1, 2, 3, 4}, 16, 2),
              (Bytes{4, 32, 192, 0, 16, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
}

}    // namespace
}    // namespace nolvaret
