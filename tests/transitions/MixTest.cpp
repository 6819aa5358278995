// The timing of a transition, and the mix of two frames. tests/playlist has whole transitions.
#include <gmock/gmock.h>

#include <array>
#include <cmath>
#include <cstring>

#include "formats/FrameProps.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameRuntime.h"
#include "foundation/RefTime.h"
#include "proptree/XmlReader.h"
#include "tests/video/TestPicture.h"
#include "transitions/PictureMix.h"
#include "transitions/TransitionDescription.h"
#include "video/FlipConvert.h"

namespace nolvaret {
namespace {

// The item gets a child with that name, made on demand, which carries the attributes in their text
// form.
XMLParse::XMLNodePtr ItemWith(std::string_view node, std::string_view attributes) {
    XMLParse::XMLNodePtr item = XMLParse::CreateNode("item");
    XMLParse::ParseAttributes(GetNode(item, node, true), attributes);
    return item;
}

TEST(TransitionDescription, TheFirstThatHasATimeIsChosen) {
    // The flag decides only when both sides have a time. An empty time, 0 and -1 don't count as
    // one, and neither does a delay alone, but audio_time_to does: in the fourth case it beats an
    // outgoing side that was to come first.
    const struct {
        const char *out, *in;
        bool outgoingFirst;
        const char* chosen;
    } cases[] = {
        {"type=out time=1", "type=in time=1", false, "in"},
        {"type=out time=1", "type=in time=1", true, "out"},
        {"type=out time=1", "type=in time=''", false, "out"},
        {"type=out time=-1", "type=in audio_time_to=1", true, "in"},
        {"type=out audio_delay=1", "type=in time=0", false, "none"},
    };
    for (const auto& c : cases) {
        const auto chosen = TransitionDescription::TransitionChooseDescription(
            ItemWith("transition_out", c.out), ItemWith("transition_in", c.in), c.outgoingFirst);
        EXPECT_EQ(chosen ? chosen->Type() : "none", c.chosen) << c.out << ", " << c.in;
    }
}

TEST(TransitionDescription, TimesPictureAndBothFades) {
    // With audio_delay=-0.5 the sound leads and the clock starts with it: at 0.75 the fades stand
    // at 0.75, the picture at 0.75 - 0.5 = 0.25. With audio_delay_to=0.5 only the fade-in is late:
    // at 1.25 it stands at 0.75, the others at their end. Times of 0 or -1 make a jump instead of
    // a ramp; audio_time=-1 with a delay of 2 stays at 0 until then and so keeps the transition
    // going after the picture is done.
    const struct {
        const char* keys;
        double at;
        std::vector<double> positions;    // picture, fade-out, fade-in; none: over
    } cases[] = {
        {"time=1", 0, {0, 0, 0}},
        {"time=1", 1, {1, 1, 1}},
        {"time=1", 1.04, {}},
        {"time=2 audio_time=0.5 audio_time_to=1", 0.25, {0.125, 0.5, 0.25}},
        {"time=1 audio_delay_to=0.5", 1.25, {1, 1, 0.75}},
        {"time=1 audio_delay=-0.5", 0.75, {0.25, 0.75, 0.75}},
        {"time=1 audio_time=0", 0, {0, 1, 1}},
        {"time=1 audio_time=-1 audio_delay=2", 1.5, {1, 0, 0}},
        {"time=1 audio_time=-1 audio_delay=2", 2.04, {}},
        {"time=-1 audio_time=1", 0.5, {1, 0.5, 0.5}},
        {"audio_time_to=1", 0, {}},
    };
    for (const auto& c : cases) {
        // The outgoing side is empty, so the keys alone decide; value() throws if they aren't
        // chosen.
        const auto description =
            TransitionDescription::TransitionChooseDescription({}, ItemWith("transition_in", c.keys), false);
        std::vector<double> positions;
        // Asks for a frame of 40 ms. One that begins exactly at the end still gets positions of 1;
        // the next has none.
        if (const auto at = description.value().PositionsAt(ToRefTime(c.at), ToRefTime(c.at + 0.04)))
            positions = {at->video, at->fadeOut.atStart, at->fadeIn.atStart};
        // Compared exactly, which works because the expected positions are binary fractions such
        // as 0.125.
        EXPECT_EQ(positions, c.positions) << c.keys << " at " << c.at;
    }
}

// Every byte has that value.
ComPtr<IZFFrame_I> Plain(uint8_t value, const Z_VID_PROPS& format = Props(eZFCC_UYVY, 64, 36, eZI_Progressive, 16, 9)) {
    Z_AV_PROPS props{};
    props.vidProps = format;
    ComPtr<IZFFrame_I> frame;
    FactoryCreateFrameFromMem(props, TestPicture(format, value).bytes.data(), 0, nullptr, frame.Put());
    return frame;
}

// In UYVY the luma of pixel x is byte 2 * x + 1, here in the first row. Without a picture the
// result is -1, which matches no expected value.
int Luma(IUnknown* frame, int x = 0) {
    uint8_t* video = nullptr;
    FrameAVPropsGet(frame, nullptr, &video);
    return video ? video[2 * x + 1] : -1;
}

ComPtr<IUnknown> MaskOf(const ComPtr<IZFFrame_I>& frame) {
    ComPtr<IUnknown> mask;
    frame.As<IZFSideData>()->ZFObjGet(u"mask", mask.Put(), false);
    return mask;
}

// Holds both pictures and one PictureMix, so that several calls of At go through the same mix and
// whatever it keeps. With luma 200 going out and 100 coming in, a plain fade gives 200 - 100 *
// position.
struct Mixing {
    explicit Mixing(std::string text = "fade") : type(std::move(text)) {}

    ComPtr<IZFFrame_I> At(double position, const Z_VID_PROPS& output = {}) {
        // An output that is left empty lets the two pictures alone settle the format.
        const MixFormat format = TransitionGetMixFormat(FrameAVPropsGet(incoming.Get()).vidProps,
                                                        FrameAVPropsGet(outgoing.frame.Get()).vidProps, output);
        ComPtr<IZFFrame_I> mixed;
        EXPECT_EQ(mix.TransitionMixFrames(incoming.Get(), &outgoing, position, type, format, &mixed), S_OK);
        return mixed;
    }

    // Must stand before the mix, which is built from it. At passes it again with each call, so a
    // test may change it in between.
    std::string type;
    PictureMix mix{type};
    OutgoingPicture outgoing{Plain(200), nullptr};
    ComPtr<IZFFrame_I> incoming = Plain(100);
};

TEST(PictureMix, NeverDrawsOnTheFramesThatItGets) {
    Mixing mixing;
    // Both labels have the same layout of bytes, so a conversion between them needs no copy. That
    // is where drawing on a source would be easiest to miss.
    for (eZFCC output : {eZFCC_UYVY, eZFCC_HDYC}) {    // the second is only another label
        EXPECT_EQ(Luma(mixing.At(0.5, Props(output, 64, 36, eZI_Progressive, 16, 9)).Get()), 150);
        EXPECT_EQ(Luma(mixing.outgoing.frame.Get()), 200);
        EXPECT_EQ(Luma(mixing.incoming.Get()), 100);
    }
}

// Colours and alpha run straight from the one picture to the other.
TEST(PictureMix, TransparentPicturesFadeEvenly) {
    using Pixel = std::array<uint8_t, 4>;    // premultiplied: blue, green, red, alpha
    // Half red has 127 in red and in alpha, as premultiplied colours can't exceed their alpha.
    constexpr Pixel kClear{}, kWhite{255, 255, 255, 255}, kHalfRed{0, 0, 127, 127}, kBlue{255, 0, 0, 255};
    const auto plain = [](const Pixel& pixel) {
        const ComPtr<IZFFrame_I> frame = Plain(0, Props(eZFCC_ARGB32, 64, -36, eZI_Progressive, 16, 9));
        uint8_t* video = nullptr;
        frame->FrameVideoGetBytes(nullptr, &video);
        for (int i = 0; i < 64 * 36; ++i) std::memcpy(video + 4 * i, pixel.data(), 4);
        return frame;
    };
    // Half red to itself must stay as it is. Laying one picture at half strength over the other
    // would give an alpha of 0.25 + 0.25 * 0.75 = 0.44 instead of 0.5 in the middle.
    const std::pair<Pixel, Pixel> cases[] = {
        {kClear, kWhite}, {kWhite, kClear}, {kHalfRed, kHalfRed}, {kHalfRed, kBlue}};
    for (const auto& [outgoing, incoming] : cases)
        for (double position : {0.0, 0.25, 0.5, 0.75, 1.0}) {
            Mixing mixing;
            mixing.outgoing.frame = plain(outgoing);
            mixing.incoming = plain(incoming);
            const ComPtr<IZFFrame_I> mixed = mixing.At(position);
            uint8_t* video = nullptr;
            ASSERT_EQ(FrameAVPropsGet(mixed.Get(), nullptr, &video).vidProps.fccType, eZFCC_ARGB32);
            // Half red to blue at 0.25: alpha 127 + 0.25 * 128 = 159, red 127 * 0.75 = 95.25. The
            // tolerance of 0.5 leaves room only for rounding to the nearest value.
            for (int i = 0; i < 4; ++i)
                EXPECT_NEAR(video[i], std::lerp(outgoing[i], incoming[i], position), 0.5)
                    << "byte " << i << " at " << position << ", from alpha " << int{outgoing[3]};
        }
}

TEST(PictureMix, AStillIsMixedInTheFormatOfTheOutput) {
    Mixing mixing;
    mixing.incoming = Plain(255, Props(eZFCC_ARGB32, 64, -36, eZI_Progressive, 16, 9));
    const ComPtr<IZFFrame_I> mixed = mixing.At(0.5, Props(eZFCC_UYVY, 64, 36, eZI_Progressive, 16, 9));
    EXPECT_EQ(FrameAVPropsGet(mixed.Get()).vidProps.fccType, eZFCC_UYVY);
    // White is 255 in ARGB but 235 as luma in video range, so the middle is 217.5.
    EXPECT_NEAR(Luma(mixed.Get()), (200 + 235) / 2, 1);
}

TEST(PictureMix, APhotoThatWasScaledAheadOfItsTurnFadesIn) {
    Mixing mixing;
    mixing.incoming = Plain(255, Props(eZFCC_ARGB32, 640, -360, eZI_Progressive, 16, 9));
    const Z_VID_PROPS output = Props(eZFCC_UYVY, 64, 36, eZI_Progressive, 16, 9);
    // Prepared before the first mix and alive through the loop, but not handed to the mix. The
    // fade has to come out as for any white picture: at 0.25, 200 + 35 * 0.25 = 208.75.
    const PreparedPicture photo(mixing.incoming.Get(), output);
    for (const double position : {0.25, 0.5, 0.75})
        EXPECT_NEAR(Luma(mixing.At(position, output).Get()), std::lerp(200, 235, position), 1) << position;
}

TEST(PictureMix, TheThroughPictureFollowsAChangeOfFormat) {
    Mixing mixing("fade('black')");
    // The first half goes from 200 to black at 16, the second from black to 100. At 0.25 that is
    // (200 + 16) / 2 = 108, at 0.75 (16 + 100) / 2 = 58.
    EXPECT_EQ(Luma(mixing.At(0.25).Get()), 108);
    // Pixel 639 ends a row of the new width and lies outside the 64 pixels of the call before, so
    // a black picture kept in the old size would show here.
    EXPECT_NEAR(Luma(mixing.At(0.75, Props(eZFCC_UYVY, 640, 360, eZI_Progressive, 16, 9)).Get(), 639), 58, 1);
    // A new mix whose first frame falls in the second half is expected to show the incoming
    // picture as it is, not the 33 that a way up from black would give. An unknown colour leaves a
    // plain fade.
    EXPECT_EQ(Luma(Mixing("fade('black')").At(0.6).Get()), 100);
    EXPECT_EQ(Luma(Mixing("fade('no such colour')").At(0.5).Get()), 150);
}

TEST(PictureMix, AnotherTypeCountsAtOnce) {
    Mixing mixing;
    // One mix runs through all steps, so a through colour kept from the step before would give a
    // wrong value. White at 0.5 is the pure colour, 235; an unknown type shows the incoming
    // picture at once.
    const struct {
        const char* type;
        double position;
        int luma;
    } steps[] = {{"fade", 0.25, 175},         {"fade('black')", 0.25, 108}, {"fade('white')", 0.5, 235},
                 {"fade('black')", 0.75, 58}, {"fade", 0.75, 125},          {"fade('black')", 0.75, 58},
                 {"no such wipe", 0.75, 100}};
    for (const auto& step : steps) {
        mixing.type = step.type;
        EXPECT_EQ(Luma(mixing.At(step.position).Get()), step.luma) << &step - steps;
    }
}

TEST(PictureMix, AnotherAspectIsFittedOrGlides) {
    Mixing mixing;
    mixing.outgoing.frame = Plain(200, Props(eZFCC_UYVY, 64, 36, eZI_Progressive, 4, 3));
    // No output is given, so the aspect glides: halfway between 4:3 = 1.333 and 16:9 = 1.778 lies
    // 1.556, written as 1556:1000.
    const Z_VID_PROPS open = FrameAVPropsGet(mixing.At(0.5).Get()).vidProps;
    EXPECT_EQ(open.nAspectX, 1556);
    EXPECT_EQ(open.nAspectY, 1000);

    Z_VID_PROPS output = FrameAVPropsGet(mixing.incoming.Get()).vidProps;
    output.eScaleType = eZST_LetterBox;
    // Letterboxed into 64 x 36 at 16:9, a 4:3 picture is 48 pixels wide and leaves 8 black ones on
    // each side. So column 0 is black and column 32 is picture.
    const ComPtr<IZFFrame_I> fitted = mixing.At(0, output);
    EXPECT_EQ(Luma(fitted.Get(), 0), 16);
    EXPECT_EQ(Luma(fitted.Get(), 32), 200);
}

// A film that comes or goes must not jump where the fade begins or ends.
TEST(PictureMix, AFilmStandsWhereItStandsAlone) {
    const auto film = [](int height, eZInterlace fields, double rate = 25) {
        Z_VID_PROPS video = Props(eZFCC_UYVY, 720, height, fields, 16, 9);
        video.dblRate = rate;
        NormalizeVideoProps(&video);
        return video;
    };
    // Fields, height and rate differ between the cases, because a shift by a line or a field could
    // come from any of these conversions.
    const Z_VID_PROPS pal = film(576, eZI_Field2First), tall = film(1080, eZI_Field1First),
                      ntsc = film(480, eZI_Field2First, 30000 / 1001.0);
    const struct {
        Z_VID_PROPS outgoing, incoming, output;
    } cases[] = {{pal, pal, tall},
                 {film(576, eZI_Progressive), pal, tall},
                 {tall, tall, film(486, eZI_Field2First)},
                 {tall, pal, film(1080, eZI_Progressive, 50)},
                 {pal, tall, film(1080, eZI_Progressive, 50)},
                 {ntsc, ntsc, MakeVideoProps(eZVF_NTSC_16x9, eZFCC_UYVY)}};
    for (const auto& c : cases)
        for (int position : {0, 1}) {
            Mixing mixing;
            // At position 0 the outgoing film alone must show, at 1 the incoming one. The other is
            // plain black, and the film's first value doesn't matter, as its rows are painted
            // below.
            mixing.outgoing.frame = Plain(position ? 16 : 0, c.outgoing);
            mixing.incoming = Plain(position ? 0 : 16, c.incoming);
            const ComPtr<IZFFrame_I> film = position ? mixing.incoming : mixing.outgoing.frame;
            const Z_VID_PROPS video = FrameAVPropsGet(film.Get()).vidProps;
            uint8_t* pixels = nullptr;
            film->FrameVideoGetBytes(nullptr, &pixels);
            // Each row has one value, 128 plus or minus up to 90, in waves of about 63 rows. Where
            // the wave is steep, neighbouring rows differ by 9, so even a shift of half a row
            // exceeds the tolerance of 2.
            for (int y = 0; y < video.nHeight; ++y)
                std::memset(pixels + size_t(y) * video.nRowBytes, 128 + std::lround(90 * std::sin(y * 0.1)),
                            video.nRowBytes);
            ComPtr<IZFFrame_I> alone, mixed;
            // The yardstick is the film converted straight to the output; the mixed frame goes
            // through the same conversion after the mix, in case it isn't in that format yet.
            ASSERT_EQ(FlipConvert(film.Get(), nullptr, &c.output, -1, {}, alone.Put()), S_OK);
            ASSERT_EQ(FlipConvert(mixing.At(position, c.output).Get(), nullptr, &c.output, -1, {}, mixed.Put()), S_OK);
            uint8_t *want = nullptr, *got = nullptr;
            alone->FrameVideoGetBytes(nullptr, &want);
            mixed->FrameVideoGetBytes(nullptr, &got);
            // Byte 721 is the luma of pixel 360. The outer 8 rows at top and bottom are left out
            // of the comparison.
            for (int y = 8; y < c.output.nHeight - 8; ++y)
                ASSERT_NEAR(got[size_t(y) * c.output.nRowBytes + 721], want[size_t(y) * c.output.nRowBytes + 721], 2)
                    << c.outgoing.nHeight << " to " << c.incoming.nHeight << " in " << c.output.nHeight << ", at "
                    << position << ", row " << y;
        }
}

TEST(PictureMix, MasksAreMixedOnAClone) {
    // A picture without a mask counts as fully visible, 235: mixed halfway with 16 that gives
    // 125.5.
    const struct {
        int outgoing, incoming;    // -1: no mask
        double position;
        int mixed;
    } cases[] = {{-1, 16, 0, 235}, {-1, 16, 1, 16}, {16, -1, 0.5, 125}, {200, 100, 0.5, 150}};
    for (const auto& c : cases) {
        Mixing mixing;
        // Sets the luma of the first two pixels only, which is enough as Luma reads the first. For
        // -1 no mask is attached at all.
        auto attach = [](const ComPtr<IZFFrame_I>& frame, int luma) {
            if (luma < 0) return;
            const ComPtr<IZFFrame_I> mask = Plain(128);
            uint8_t* video = nullptr;
            mask->FrameVideoGetBytes(nullptr, &video);
            video[1] = video[3] = static_cast<uint8_t>(luma);
            SideObjSet(frame.Get(), "mask", mask.Get());
        };
        attach(mixing.outgoing.frame, c.outgoing);
        attach(mixing.incoming, c.incoming);
        SideDataSet(mixing.incoming.Get(), "C608", 7);
        // The second round catches a mix drawn on a source's mask: with 200 and 100 the first
        // result is 150, and if that had replaced the 200, the second would be 125.
        for (int time = 0; time < 2; ++time) {
            const ComPtr<IZFFrame_I> mixed = mixing.At(c.position);
            EXPECT_NEAR(Luma(MaskOf(mixed).Get()), c.mixed, 2) << c.outgoing << ' ' << c.incoming;
            EXPECT_EQ(SideDataGet(mixed.Get(), "C608").value, 7);
        }
    }
}

}    // namespace
}    // namespace nolvaret
