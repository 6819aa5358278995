/*
 * Checks that two bytes survive being encoded as a video line, read back from its UYVY or luma
 * form and packed to v210 and back, and that black or short lines report no data.
 */
#include <gtest/gtest.h>

#include <vector>

#include "video/Line21Codec.h"

namespace nolvaret {
namespace {

// The -1 keeps a line without data apart from one that carries 0x0000.
int Both(const Line21Bytes& bytes) { return bytes.found ? bytes.first << 8 | bytes.second : -1; }

TEST(Line21, BytesComeBackFromEveryKindOfLine) {
    Line21Codec codec;
    for (int both : {0x942C, 0xFFFF, 0x0000, 0x8001, 0x55AA}) {
        const Line21Codec::Line& line = codec.Line21Encode(uint8_t(both >> 8), uint8_t(both));
        EXPECT_EQ(Both(Line21Decode(line)), both);

        // 720 pixels make 120 groups of six in v210, at 16 bytes each.
        std::vector<uint8_t> luma, v210(120 * 16), unpacked(kLine21LineBytes);
        for (int x = 0; x < kLine21Pixels; ++x) luma.push_back(line[2 * x + 1]);
        EXPECT_EQ(Both(Line21DecodeLuma(luma)), both);
        Line21PackV210(line.data(), v210.data(), kLine21Pixels);
        Line21UnpackV210(v210.data(), unpacked.data(), kLine21Pixels);
        EXPECT_EQ(unpacked, std::vector<uint8_t>(line.begin(), line.end()));
    }
}

TEST(Line21, TheDataEndsAtSample710) {
    Line21Codec codec;
    const Line21Codec::Line& line = codec.Line21Encode(0x94, 0xAC);
    EXPECT_EQ(line[2 * 710 + 1], 36);
    EXPECT_EQ(line[2 * 711 + 1], 16);
    codec.Line21BuildTemplate(1000);
    EXPECT_EQ(Both(Line21Decode(codec.Line21Encode(0x94, 0xAC))), 0x94AC);
}

TEST(Line21, NothingIsFoundInABlackOrShortLine) {
    const Line21Bytes black = Line21DecodeLuma(std::vector<uint8_t>(kLine21Pixels, 16));
    EXPECT_FALSE(black.found);
    // The result is 255 only if both bytes are 0xFF.
    EXPECT_EQ(black.first & black.second, 255);
    Line21Codec codec;
    // 1438 bytes are 719 pixels, one less than a whole line.
    EXPECT_FALSE(Line21Decode(std::span(codec.Line21Encode(1, 2)).first(1438)).found);
}

}    // namespace
}    // namespace nolvaret
