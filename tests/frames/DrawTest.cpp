// Overlays and text.
#include "family/frames/Font.h"
#include "tests/frames/FrameTools.h"

namespace nolvaret::test {
namespace {

constexpr eZFCC kDrawable[] = {eZFCC_UYVY, eZFCC_HDYC, eZFCC_YUY2, eZFCC_YVYU,  eZFCC_v210,  eZFCC_r210,
                               eZFCC_NV12, eZFCC_I420, eZFCC_YV12, eZFCC_RGB24, eZFCC_RGB32, eZFCC_ARGB32};

// Gives Paint a function that ignores the position, for a picture of one colour.
auto Plain(uint32_t colour) {
    return [=](int, int) { return colour; };
}

TEST(Draw, PrintLeavesOtherFramesAlone) {
    FramePtr frame = MakeFrame(Props(eZFCC_UYVY, 320, 180));
    // The clone shares the picture, so printing must first give the frame a copy of its own.
    FramePtr clone = Clone(frame, eZFC_Reference);
    const auto before = Seen(clone);
    EXPECT_EQ(frame.As<IZFFrame>()->ZFPrint(u"10:00:00:00", 2, nullptr, eZFTF_TopLeft, nullptr), S_OK);
    EXPECT_NE(IdOf(frame), IdOf(clone));
    EXPECT_EQ(Seen(clone), before);
    EXPECT_NE(Seen(frame), before);

    uint8_t *pixels, *after;    // nobody else sees it now: it stays in its place
    frame->FrameVideoGetBytes(nullptr, &pixels);
    const int64_t id = IdOf(frame);
    frame.As<IZFFrame>()->ZFPrint(u"x", 2, nullptr, eZFTF_TopLeft, nullptr);
    frame->FrameVideoGetBytes(nullptr, &after);
    EXPECT_EQ(pixels, after);
    // The picture changed although its address did not, so whoever compares ids still has to
    // notice.
    EXPECT_NE(IdOf(frame), id);
}

TEST(Draw, PrintCountsInTwentiethsOfTheHeight) {
    for (eZFCC format : kDrawable) {
        SCOPED_TRACE(testing::Message() << std::hex << format);
        FramePtr frame = Clone(Paint(160, 80, Plain(0xFF808080)), eZFC_Full, format);
        // One unit is 80 / 20 = 4 pixels in both directions, so the box covers columns 8 to 47 and
        // rows 12 to 31.
        const ZF_RECT box{2, 3, 10, 5, eZFRT_Fixed20};    // 8, 12, 40 and 20 pixels
        EXPECT_EQ(frame.As<IZFFrame>()->ZFPrint(u" ", 1, &box, eZFTF_TopLeft, u"bg-color=red"), S_OK);
        const auto rows = Seen(frame);
        auto isRed = [&](int x, int y) { return Difference(rows[size_t(y)][size_t(x)], 0xFFFF0000) < 6; };
        auto isGrey = [&](int x, int y) { return Difference(rows[size_t(y)][size_t(x)], 0xFF808080) < 4; };
        // These points lie a pixel or more inside the corners, the grey ones below two or more
        // outside. The tolerances allow for the conversion to each format and for shared chroma.
        EXPECT_TRUE(isRed(9, 13) && isRed(46, 13) && isRed(9, 30) && isRed(46, 30));
        EXPECT_TRUE(isGrey(5, 20) && isGrey(50, 20) && isGrey(20, 9) && isGrey(20, 34));
    }
}

TEST(Draw, FontKnowsLatinLetters) {
    // The box that the font draws for a character it lacks. This letter serves as the sample.
    const size_t box = CharacterStrokes(u'Ж')[0].size();
    int boxes = 0;
    for (char16_t character = u' ' + 1; character < 0x180; ++character) {
        const auto strokes = CharacterStrokes(character);
        ASSERT_FALSE(strokes.empty()) << int(character);
        // Counts as the box only if there is a single stroke with as many points, whose third
        // point is the corner at 10, 16. A real letter might share one of these traits.
        boxes += strokes.size() == 1 && strokes[0].size() == box && strokes[0][2].y == 16 && strokes[0][2].x == 10;
    }
    EXPECT_LT(boxes, 80);    // control characters and a few rare signs
    EXPECT_EQ(CharacterStrokes(u'é').size(), CharacterStrokes(u'e').size() + 1);
    EXPECT_EQ(CharacterStrokes(u'ï').size(), CharacterStrokes(u'i').size() + 1);    // two dots for one
}

TEST(Draw, OverlayIsBlended) {
    FramePtr white = Paint(40, 24, Plain(0xFFFFFFFF));
    // Lets the left half of the overlay through and hides the right half.
    FramePtr mask = Paint(40, 24, [](int x, int) { return x < 20 ? 0xFFFFFFFF : 0xFF000000; });
    for (eZFCC format : kDrawable)
        for (eZInterlace interlace : {eZI_Progressive, eZI_Field1First}) {
            SCOPED_TRACE(testing::Message() << std::hex << format << " " << interlace);
            FramePtr frame = Clone(Paint(96, 48, Plain(0xFF000000), interlace), eZFC_Full, format);
            // At 13, 7 the visible half covers columns 13 to 32 and rows 7 to 30. White at half
            // strength over black gives 0x80 there.
            EXPECT_EQ(frame.As<IZFFrame>()->ZFOverlay(white.As<IZFFrame>().Get(), mask.As<IZFFrame>().Get(), 13, 7, 0.5,
                                                      nullptr, nullptr),
                      S_OK);
            const auto rows = Seen(frame);
            EXPECT_LE(Difference(rows[10][24], 0xFF808080), 4);
            EXPECT_LE(Difference(rows[28][15], 0xFF808080), 4);
            // Column 36 is column 23 of the overlay, in the black half of the mask. The next two
            // points lie below and to the left of the overlay.
            EXPECT_LE(Difference(rows[10][36], 0xFF000000), 3);    // outside the mask
            EXPECT_LE(Difference(rows[34][20], 0xFF000000), 3);
            EXPECT_LE(Difference(rows[10][9], 0xFF000000), 3);
        }
}

TEST(Draw, OverlayKeepsItsColoursOnLargePictures) {
    // Small and HD pictures customarily use different YUV matrices. If the logo were converted by
    // the rule for its own size, its colour would shift on the 720-row picture.
    FramePtr logo = Paint(40, 24, Plain(0xFFC8283C));
    for (eZFCC format : kDrawable) {
        FramePtr frame = Clone(Paint(1280, 720, Plain(0xFF000000)), eZFC_Full, format);
        EXPECT_EQ(frame.As<IZFFrame>()->ZFOverlay(logo.As<IZFFrame>().Get(), nullptr, 0, 0, 1, nullptr, nullptr), S_OK);
        EXPECT_LE(Difference(Seen(frame)[10][20], 0xFFC8283C), 5) << std::hex << format;
    }
}

TEST(Draw, OverlayMayLieOutside) {
    FramePtr white = Paint(40, 24, Plain(0xFFFFFFFF));
    // Two positions cross corners, one crosses the left edge near the bottom and two miss the
    // picture altogether. The odd size of the picture adds incomplete chroma pairs at the border.
    for (auto [x, y] : {std::pair(-30, -20), {90, 40}, {-30, 40}, {500, 500}, {-500, 0}}) {
        FramePtr frame = Clone(Paint(97, 47, Plain(0xFF000000)), eZFC_Full, eZFCC_UYVY);
        EXPECT_TRUE(
            SUCCEEDED(frame.As<IZFFrame>()->ZFOverlay(white.As<IZFFrame>().Get(), nullptr, x, y, 1, nullptr, nullptr)));
        const auto rows = Seen(frame);
        for (int row = 0; row < 47; ++row)
            for (int column = 0; column < 97; column += 5) {
                // At x = -30 columns 0 to 8 must be white, columns 9 to 11 are skipped as the
                // edge, and the rest must stay black.
                const bool covered = column >= x + 1 && column < x + 39 && row >= y && row < y + 24;
                const bool edge = column >= x - 1 && column <= x + 41 && row >= y && row < y + 24 && !covered;
                if (edge) continue;    // a pixel there shares its chroma
                EXPECT_LE(Difference(rows[size_t(row)][size_t(column)], covered ? 0xFFFFFFFF : 0xFF000000), 3);
            }
    }
    EXPECT_EQ(white.As<IZFFrame>()->ZFOverlay(nullptr, nullptr, 0, 0, 1, nullptr, nullptr), E_INVALIDARG);
}

}    // namespace
}    // namespace nolvaret::test
