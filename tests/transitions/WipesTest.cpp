/*
 * Checks wipes by drawing them between test pictures and measuring what comes out.
 * DXTransitionExecute mixes the outgoing picture into the incoming one, so each test reads its
 * result from the incoming picture and needs a fresh one for every call. Shapes are compared as
 * small text sketches, movements by lumas that give away their column, and progress by the mean
 * brightness. The last test needs no pictures and checks how the text of a type is told to be a
 * fade and what it fades through.
 */
#include <gtest/gtest.h>

#include "tests/video/TestPicture.h"
#include "transitions/DXTransitionState.h"
#include "transitions/TransitionType.h"

namespace nolvaret {
namespace {

constexpr uint32_t kWhite = 0xFFFFFFFF;

// From black to white, seen at 8 x 4 places: '.' is the old picture, '#' the new one, '+' a mix.
std::string Sketch(std::string_view type, double position) {
    // Each character stands for a square of 20 x 20 pixels, as 160 / 20 = 8 and 80 / 20 = 4.
    TestPicture outgoing(eZFCC_UYVY, 160, 80), incoming = outgoing;
    FillImage(outgoing.View(), kOpaqueBlack);
    FillImage(incoming.View(), kWhite);
    if (DXTransitionState().DXTransitionExecute(outgoing.View(), incoming.View(), position, type) != S_OK) return "cut";
    std::string sketch;
    // Starting at 9 reads near the middle of each square, away from the edges of a wipe: rows 9,
    // 29, 49 and 69, columns 9 to 149. Rows are separated by spaces, top row first.
    for (int y = 9; y < 80; y += 20) {
        if (!sketch.empty()) sketch += ' ';
        for (int x = 9; x < 160; x += 20)
            sketch += incoming.Luma(x, y) < 20 ? '.' : incoming.Luma(x, y) > 230 ? '#' : '+';
    }
    return sketch;
}

// The sketches follow from the position. Barn at 0.5 opens 80 of 160 columns from the middle,
// which are characters 2 to 5 counted from 0. Two blinds to the left at 0.25 have bands of 80
// columns with 20 new ones at the right of each, so characters 3 and 7. The types also vary in
// case, quotes, prefix and brackets, and a bracket within quotes must not end the list. The last
// five can't be drawn as asked and must be refused.
TEST(Wipes, HaveTheirShapes) {
    const struct {
        const char* type;
        double position;
        const char* sketch;
    } cases[] = {
        {"barn", 0.5, "..####.. ..####.. ..####.. ..####.."},
        {"Barn(Motion='IN')", 0.25, "#......# #......# #......# #......#"},
        {"DXImageTransform.Microsoft.Barn(orientation=horizontal)", 0.5, "........ ######## ######## ........"},
        {"dxname=blinds bands=2 force_update=1", 0.5, "######## ........ ######## ........"},
        {"blinds(bands=2 direction=left colour=')')", 0.25, "...#...# ...#...# ...#...# ...#...#"},
        {"inset", 0.5, "####.... ####.... ........ ........"},
        {"gradientwipe", 0.5, "###++... ###++... ###++... ###++..."},
        {"gradientwipe(motion=reverse)", 0.5, "...++### ...++### ...++### ...++###"},
        {"gradientwipe(gradientSize=0 wipeStyle=1 motion=reverse)", 0.25, "........ ........ ........ ########"},
        {"radialwipe", 0.25, "....#### ....#### ........ ........"},
        {"radialwipe", 0.75, "....#### ....#### ######## ########"},
        {"radialwipe(wipeStyle=wedge)", 0.5, "######## ######## ........ ........"},
        {"radialwipe(wipeStyle=radial)", 0.4, ".####### ..###### ...##### .....###"},
        {"slide(bands=2)", 0.25, "......## ......## ##...... ##......"},
        {"spiral(gridSizeX=8 gridSizeY=4)", 0.75, "######## #####..# #......# ########"},
        {"zigzag(gridSizeX=8 gridSizeY=4)", 0.375, "######## ....#### ........ ........"},
        {"stretch", 0.25, "...##... ...##... ...##... ...##..."},
        {"stretch(stretchStyle=push)", 0.25, "##...... ##...... ##...... ##......"},
        {"pixelate", 0.5, "++++++++ ++++++++ ++++++++ ++++++++"},
        {"strips", 0.5, ".####### ...##### .....### .......#"},
        {"strips(motion=rightup)", 0.5, "#....... ###..... #####... #######."},
        {"checkerboard", 0.5, "cut"},
        {"{C3BDF740-0B58-11D2-A484-00C04F8EFB69}", 0.5, "cut"},
        {"blinds(bands=0)", 0.5, "cut"},
        {"spiral(gridSizeX=2000000000)", 0.5, "cut"},
        {"barn(motion=sideways)", 0.5, "cut"},
    };
    for (const auto& c : cases) EXPECT_EQ(Sketch(c.type, c.position), c.sketch) << c.type;
}

TEST(Wipes, SomeMoveThePictures) {
    const struct {
        const char* type;
        double position;
        // The old lumas run from 20 to 119 and the new ones from 120 to 219, so one value tells
        // both picture and column. Slide at 0.25 has 55 at column 10: old column 35, moved left by
        // 25. With push, column 80 has 125: new column 5, as the new picture begins at 75.
        // Pixelate has one square from column 20 to 39, where the means are 49.5 and 149.5, and
        // half of each gives about 100.
        int x, luma;    // the old picture has 20 + its column there, the new one 120 + its column
    } cases[] = {
        {"slide", 0.25, 10, 55},
        {"slide", 0.25, 80, 200},
        {"slide(slideStyle=push)", 0.25, 80, 125},
        {"slide(slideStyle=swap)", 0.25, 80, 175},
        {"slide(slideStyle=swap)", 0.75, 10, 55},
        {"slide(slideStyle=swap)", 0.75, 30, 125},
        {"stretch(stretchStyle=hide)", 0.5, 20, 161},
        {"stretch(stretchStyle=hide)", 0.5, 70, 90},
        {"stretch(stretchStyle=push)", 0.5, 70, 61},
        {"pixelate(maxSquare=20)", 0.5, 21, 100},
        {"pixelate(maxSquare=20)", 0.5, 39, 100},
    };
    for (const auto& c : cases) {
        // With 100 columns a position of 0.25 is 25 columns. The loop below fills both rows, by
        // remainder and quotient of 100.
        TestPicture outgoing(Props(eZFCC_UYVY, 100, 2), 128), incoming = outgoing;
        for (int i = 0; i < 200; ++i) {
            outgoing.Luma(i % 100, i / 100) = static_cast<uint8_t>(20 + i % 100);
            incoming.Luma(i % 100, i / 100) = static_cast<uint8_t>(120 + i % 100);
        }
        DXTransitionState().DXTransitionExecute(outgoing.View(), incoming.View(), c.position, c.type);
        EXPECT_NEAR(incoming.Luma(c.x, 0), c.luma, 1) << c.type << ' ' << c.position << ' ' << c.x;
    }
}

// With more bands, cells and squares than pixels too.
TEST(Wipes, GoSteadilyFromOnePictureToTheOtherInAnyFormat) {
    const char* types[] = {"barn",       "blinds(bands=5)",
                           "inset",      "gradientwipe(gradientSize=1)",
                           "radialwipe", "slide(bands=1000 slideStyle=swap)",
                           "stretch",    "spiral(gridSizeX=1000 gridSizeY=3)",
                           "zigzag",     "pixelate(maxSquare=1000)",
                           "pixelate",   "randombars(orientation=vertical)",
                           "randombars", "strips"};
    for (const Z_VID_PROPS& format : {Props(eZFCC_RGB24, 51, 37), Props(eZFCC_v210, 50, 38, eZI_Field1First),
                                      Props(eZFCC_I420, 50, 42, eZI_Field2First)})
        for (const char* type : types) {
            // One state serves all positions of a type, as in a running transition, while the
            // sketches take a new one for each call.
            DXTransitionState state;
            TestPicture outgoing(format);
            FillImage(outgoing.View(), kOpaqueBlack);
            std::vector<double> brightness;
            // Positions outside 0 to 1 must act like the nearest end: all black at -0.2, all white
            // at 1.3.
            for (double position : {-0.2, 0.2, 0.5, 0.8, 1.3}) {
                TestPicture incoming(format);
                FillImage(incoming.View(), kWhite);
                ASSERT_EQ(state.DXTransitionExecute(outgoing.View(), incoming.View(), position, type), S_OK) << type;
                const std::vector<Colour> colours = incoming.Colours();
                double sum = 0;
                for (const Colour& colour : colours) sum += colour.g;
                brightness.push_back(sum / static_cast<double>(colours.size()));
            }
            EXPECT_EQ(brightness.front(), 0) << type;
            EXPECT_GE(brightness.back(), 254) << type;
            // With greater_equal this finds the first neighbours where the brightness doesn't
            // rise. Finding none proves that each position is strictly brighter than the one
            // before, so even a standstill fails.
            EXPECT_EQ(std::adjacent_find(brightness.begin(), brightness.end(), std::greater_equal()), brightness.end())
                << type << ' ' << Name(format.fccType);
        }
}

TEST(Wipes, KeepTenBits) {
    // Column x has the value 100 + x, up to 867. Steps of one are finer than eight bits can hold,
    // where four ten-bit values fall together.
    const TestPicture ramp = Ramp(eZFCC_v210, 768, 40, eZI_Progressive, 100);
    for (const char* type : {"barn", "gradientwipe", "gradientwipe(wipeStyle=1)", "pixelate(maxSquare=1)"}) {
        // Both sides are the same ramp, so any mix of them must give it back within 1, whatever
        // the shape. Pixelate needs squares of one pixel for this, as larger ones would average
        // neighbouring columns.
        const TestPicture mixed = ramp;
        ASSERT_EQ(DXTransitionState().DXTransitionExecute(ramp.View(), mixed.View(), 0.5, type), S_OK);
        for (int x = 0; x < 768; ++x) ASSERT_NEAR(TenBits(mixed, x, 20).Get(), 100 + x, 1) << type << ' ' << x;
    }
}

// The name counts in any case, but only at the start of the text. What stands in the brackets
// keeps its case and loses its quotes, brackets within quotes belong to it, and a missing last
// bracket is tolerated.
TEST(TransitionType, TellsFadesFromWipes) {
    const struct {
        const char* type;
        bool fades;
        std::optional<std::string> through;
    } cases[] = {
        {"", true, {}},
        {"FADE", true, {}},
        {"Fade('Black')", true, "Black"},
        {"fade(\"/a (1).png\")", true, "/a (1).png"},
        {"fade(red", true, "red"},
        {"fade()", true, ""},
        {"fade(overlap=0.5)", true, "overlap=0.5"},
        {"slide", false, {}},
        {"x fade(red)", false, {}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(IsCrossFade(c.type), c.fades) << c.type;
        EXPECT_EQ(ThroughPictureText(c.type), c.through) << c.type;
    }
}

}    // namespace
}    // namespace nolvaret
