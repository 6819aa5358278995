/*
 * Checks the blending of one picture into another, from single rows up to whole pictures. The row
 * loops chosen for a processor must agree byte for byte with the plain ones, which makes the plain
 * ones the reference. BlendVideoFrames is then tested for its weights, its refusals and its
 * handling of formats, sizes and row order. The target is always both input and output, so tests
 * that need its old content keep a copy.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "tests/video/Processors.h"
#include "tests/video/TestPicture.h"
#include "video/Blend.h"

namespace nolvaret {
namespace {

TEST(Blend, FastRowsEqualPlainRows) {
    // The default seed is the same in each run, so a failure can be repeated.
    std::minstd_rand random;
    auto noise = [&](int bytes) {
        std::vector<uint8_t> row(bytes);
        // About one byte in eight is 255, so that the highest value, where sums could overflow,
        // occurs often.
        for (uint8_t& byte : row) byte = random() % 8 ? static_cast<uint8_t>(random() >> 8) : 255;
        return row;
    };
    ForEachProcessor([&](const char* processor) {
        // The lengths lie just below, at and above 64 bytes, and 3844 = 60 * 64 + 4 leaves a rest
        // after many blocks. Shares count in 128ths, so 0 and 128 are the two ends.
        for (auto loop : {&BlendLoops::mix, &BlendLoops::mixV210, &BlendLoops::mixR210})
            for (int bytes : {4, 60, 64, 68, 3844})
                for (int share : {0, 1, 37, 64, 127, 128}) {
                    const std::vector<uint8_t> source = noise(bytes);
                    std::vector<uint8_t> fast = noise(bytes), plain = fast;
                    (ChooseBlendLoops().*loop)(source.data(), share, fast.data(), bytes);
                    (PlainBlendLoops().*loop)(source.data(), share, plain.data(), bytes);
                    ASSERT_EQ(fast, plain) << processor << ' ' << bytes << ' ' << share;
                }
    });
}

// The weight is the source's part: 100 + (200 - 100) * 0.75 = 175, and 201 at a half gives 150.5,
// so 151. Weights beyond 0 and 1 act like the ends. Refused pairs leave the target at 100.
TEST(Blend, WeighsBytesOfOneMeaning) {
    const struct {
        eZFCC source, target;
        uint8_t sourceByte;    // the target's are 100
        double weight;
        HRESULT result;
        int mixed;
    } cases[] = {
        {eZFCC_UYVY, eZFCC_HDYC, 200, 0.75, S_OK, 175},
        {eZFCC_YUY2, eZFCC_YUY2, 201, 0.5, S_OK, 151},    // halves go up
        {eZFCC_RGB24, eZFCC_RGB24, 200, 1.3, S_OK, 200},
        {eZFCC_RGB32, eZFCC_RGB32, 200, -0.2, S_OK, 100},
        {eZFCC_ARGB32, eZFCC_ARGB32, 255, 0.5, S_OK, 178},
        {eZFCC_ARGB32, eZFCC_RGB32, 0, 0.5, S_OK, 50},    // transparent
        {eZFCC_UYVY, eZFCC_YUY2, 200, 0.5, FORMAT_E_NOT_ACCEPTED, 100},
        {eZFCC_YV12, eZFCC_I420, 200, 0.5, S_OK, 150},
        {eZFCC_NV12, eZFCC_I420, 200, 0.5, FORMAT_E_NOT_ACCEPTED, 100},
    };
    for (const auto& c : cases) {
        // The sizes differ, and only the shared 48 x 10 is mixed: the last byte of row 9 changes,
        // row 10 doesn't.
        TestPicture source(Props(c.source, 96, 10), c.sourceByte), target(Props(c.target, 48, 20), 100);
        const std::vector<uint8_t> before = source.bytes;
        EXPECT_EQ(BlendVideoFrames(target.View(), source.View(), c.weight), c.result) << Name(c.source);
        const ImagePlane plane = target.View().planes[0];
        EXPECT_EQ(plane.data[plane.pitch * 9 + plane.rowBytes - 1], c.mixed) << Name(c.source);
        EXPECT_EQ(plane.data[plane.pitch * 10], 100) << Name(c.source);
        EXPECT_EQ(source.bytes, before);
    }
}

TEST(Blend, WhatBothPicturesShowStandsStill) {
    for (int share = 0; share <= 128; ++share) {
        // The 256 bytes hold each value once, so rounding is checked for every value at every
        // share.
        std::vector<uint8_t> row(256);
        std::iota(row.begin(), row.end(), uint8_t{0});
        const std::vector<uint8_t> before = row;
        ChooseBlendLoops().mix(before.data(), share, row.data(), 256);
        ASSERT_EQ(row, before) << share;
    }
}

TEST(Blend, MixesEveryFormat) {
    for (eZFCC format : kAllFormats) {
        const TestPicture source = SmoothPicture(format, 96, 32);
        TestPicture target(format, 96, 32);
        FillImage(target.View(), kOpaqueBlack);
        ASSERT_EQ(BlendVideoFrames(target.View(), source.View(), 0.5), S_OK) << Name(format);
        std::vector<Colour> half = source.Colours();
        for (Colour& colour : half) colour = {colour.r / 2, colour.g / 2, colour.b / 2};
        // The allowance of 3 leaves room for rounding and for converting the colours.
        EXPECT_LE(Difference(target.Colours(), half), 3) << Name(format);
    }
}

TEST(Blend, GoesByEachPicturesRowOrder) {
    // The negative height gives the target the opposite row order. At weight 1 it becomes the
    // source entirely, and rows paired by memory order would turn the quarters upside down.
    TestPicture bottomUp(eZFCC_RGB32, 32, 16), topDown(eZFCC_RGB32, 32, -16);
    PaintQuarters(bottomUp.View());
    BlendVideoFrames(topDown.View(), bottomUp.View(), 1);
    EXPECT_EQ(Quarters(topDown), "RGBW");
}

}    // namespace
}    // namespace nolvaret
