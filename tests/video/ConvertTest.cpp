/*
 * Checks conversion, scaling, weaving and filling of pictures down to single samples. A test
 * paints a TestPicture, hands its View() and that of a target to the operation, and compares the
 * target's bytes, luma or decoded colours with values worked out independently. ConvertByPeer does
 * the same job with libswscale on a second picture, and Difference reduces the two buffers to
 * their largest deviation. The limits carry meaning: equality where samples must survive
 * untouched, a few steps where rounding, filters or shared chroma come in.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "tests/video/TestPicture.h"
#include "video/PixelPaths.h"
extern "C" {
#include <libswscale/swscale.h>
}

namespace nolvaret {
namespace {

// Odd sizes, bottom-up rows and interlacing included. Chroma is shared by pixels, so smooth colours move a little.
TEST(ConvertImage, EveryFormatIntoEveryOther) {
    struct {
        // 97 x 51 ends in a half-used chroma pair both ways, and 34 interlaced rows are eight
        // groups of four with two rows over.
        int width, height;
        eZInterlace interlace;
    } sizes[] = {{64, 48, eZI_Progressive}, {97, 51, eZI_Progressive}, {130, 34, eZI_Field1First}};
    for (const auto& size : sizes)
        for (eZFCC from : kAllFormats)
            for (eZFCC to : kAllFormats) {
                const TestPicture source = SmoothPicture(from, size.width, size.height, size.interlace);
                TestPicture target(to, size.width, size.height, size.interlace);
                ASSERT_EQ(ConvertImage(source.View(), target.View()), S_OK) << Name(from) << " to " << Name(to);
                // Between two formats with UYVY's bytes the bytes may stay while the matrix that
                // reads them changes, so colours may move further: 40 instead of 16. A format
                // converted into itself keeps the tight limit.
                const bool isLabel = from != to && SameBytes(from, eZFCC_UYVY) && SameBytes(to, eZFCC_UYVY);
                EXPECT_LE(Difference(source.Colours(), target.Colours()), isLabel ? 40 : 16)
                    << Name(from) << " to " << Name(to) << ", " << size.width << " x " << size.height;
            }
}

// Writes into target through its View(), whose pointers are writable although the picture is const
// here. The caller must name AVPixelFormats with the same byte layout as the two pictures; only
// the sizes come from the views.
void ConvertByPeer(const TestPicture& source, AVPixelFormat from, const TestPicture& target, AVPixelFormat to) {
    const ImageView in = source.View(), out = target.View();
    SwsContext* scaler = sws_getContext(in.width, in.height, from, out.width, out.height, to,
                                        SWS_BICUBIC | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT, nullptr, nullptr, nullptr);
    const uint8_t* inData[4] = {};
    uint8_t* outData[4] = {};
    int inPitch[4] = {}, outPitch[4] = {};
    for (int i = 0; i < 3; ++i) {
        inData[i] = in.planes[i].data;
        inPitch[i] = static_cast<int>(in.planes[i].pitch);
        outData[i] = out.planes[i].data;
        outPitch[i] = static_cast<int>(out.planes[i].pitch);
    }
    sws_scale(scaler, inData, inPitch, 0, in.height, outData, outPitch);
    sws_freeContext(scaler);
}

// Bytes become int before the subtraction, so 3 - 250 is -247 and counts as 247 instead of
// wrapping. The loop follows a, so b must be at least as long.
int Difference(const std::vector<uint8_t>& a, const std::vector<uint8_t>& b) {
    int largest = 0;
    for (size_t i = 0; i < a.size(); ++i) largest = std::max(largest, std::abs(a[i] - b[i]));
    return largest;
}

TEST(ConvertImage, AgreesWithAnotherConverter) {
    struct {
        // The same bytes have different names: eZFCC_ARGB32 is paired with BGRA and eZFCC_RGB24
        // with BGR24, as FFmpeg names them in memory order.
        eZFCC from, to;
        AVPixelFormat peerFrom, peerTo;
    } cases[] = {{eZFCC_UYVY, eZFCC_ARGB32, AV_PIX_FMT_UYVY422, AV_PIX_FMT_BGRA},
                 {eZFCC_ARGB32, eZFCC_UYVY, AV_PIX_FMT_BGRA, AV_PIX_FMT_UYVY422},
                 {eZFCC_UYVY, eZFCC_I420, AV_PIX_FMT_UYVY422, AV_PIX_FMT_YUV420P},
                 {eZFCC_I420, eZFCC_UYVY, AV_PIX_FMT_YUV420P, AV_PIX_FMT_UYVY422},
                 {eZFCC_NV12, eZFCC_UYVY, AV_PIX_FMT_NV12, AV_PIX_FMT_UYVY422},
                 {eZFCC_NV12, eZFCC_RGB24, AV_PIX_FMT_NV12, AV_PIX_FMT_BGR24}};
    for (const auto& c : cases) {
        auto height = [](eZFCC format) { return IsRGBFourCC(format) ? -240 : 240; };
        const TestPicture source = SmoothPicture(c.from, 320, height(c.from));
        // peer is copied before the conversion, so bytes that neither converter writes are equal
        // from the start.
        TestPicture ours(c.to, 320, height(c.to)), peer = ours;
        ASSERT_EQ(ConvertImage(source.View(), ours.View()), S_OK);
        ConvertByPeer(source, c.peerFrom, peer, c.peerTo);
        EXPECT_LE(Difference(ours.bytes, peer.bytes), 4) << Name(c.from) << " to " << Name(c.to);
    }
}

// Fine detail too: the same filter, the same places.
TEST(ScaleImage, AgreesWithAnotherScaler) {
    TestPicture source(eZFCC_RGB8, 320, -240);
    // The sine gets finer to the right: its phase grows by 0.008 * x per pixel, about 2.5 radians
    // at the edge, close to the finest detail pixels can hold. Values stay between 8 and 248, so
    // the cast can't wrap.
    for (int y = 0; y < 240; ++y)
        for (int x = 0; x < 320; ++x)
            source.bytes[y * 320 + x] =
                static_cast<uint8_t>(128 + 60 * std::sin(x * x * 0.004) + 60 * std::cos(y * x * 0.003));
    for (int width : {200, 320, 500, 1000}) {
        TestPicture ours(eZFCC_RGB8, width, -180), peer = ours;
        ASSERT_EQ(ScaleImage(source.View(), ours.View()), S_OK);
        ConvertByPeer(source, AV_PIX_FMT_GRAY8, peer, AV_PIX_FMT_GRAY8);
        EXPECT_LE(Difference(ours.bytes, peer.bytes), 3) << width;
    }
}

TEST(ConvertImage, LumaStaysExact) {
    const TestPicture source = SmoothPicture(eZFCC_I420, 1280, 8);
    TestPicture uyvy(eZFCC_UYVY, 1280, 8), v210(eZFCC_v210, 1280, 8);
    ASSERT_EQ(ConvertImage(source.View(), uyvy.View()), S_OK);
    ASSERT_EQ(ConvertImage(source.View(), v210.View()), S_OK);
    // v210 rows come in blocks of 48 pixels and 128 bytes: 1280 pixels need 27 blocks, and 27 *
    // 128 = 3456.
    ASSERT_EQ(v210.View().planes[0].pitch, 3456);
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 1280; ++x) {
            const uint8_t luma = source.bytes[y * 1280 + x];
            ASSERT_EQ(uyvy.Luma(x, y), luma);
            // Samples run Cb Y Cr Y, so luma x is sample 2x + 1. For x = 2 that is sample 5: word
            // 1, shifted by 20. The eight-bit value reappears times 4, 235 as 940.
            const int sample = 2 * x + 1;    // three to a word
            uint32_t word;
            std::memcpy(&word, &v210.bytes[y * 3456 + sample / 3 * 4], 4);
            ASSERT_EQ(word >> (sample % 3 * 10) & 0x3FF, luma << 2);
        }
}

// One field red, the other blue: neither may get colour from the other.
TEST(ConvertImage, FieldsKeepTheirChroma) {
    for (eZFCC planar : {eZFCC_I420, eZFCC_YV12, eZFCC_NV12}) {
        TestPicture source(eZFCC_UYVY, 64, 32, eZI_Field1First), between(planar, 64, 32, eZI_Field1First),
            back(eZFCC_UYVY, 64, 32, eZI_Field1First);
        // The lowest byte of a fill colour is red. Both fields are flat, so averaging chroma
        // within a field changes nothing and the bytes can come back exactly; mixing rows of both
        // fields would show.
        FillImage(FieldView(source.View(), 0), 0x000000FF);
        FillImage(FieldView(source.View(), 1), 0x00FF0000);
        ASSERT_EQ(ConvertImage(source.View(), between.View()), S_OK);
        ASSERT_EQ(ConvertImage(between.View(), back.View()), S_OK);
        EXPECT_EQ(back.bytes, source.bytes) << Name(planar);
    }
}

// In 4:2:0 a row of chroma lies between two rows of the picture, in each field too. A colour that rises by the same
// from row to row shows it.
TEST(ConvertImage, ChromaOfFieldsKeepsItsPlace) {
    const auto colourAt = [](double row) { return 30 + 4 * row; };
    for (eZFCC planar : {eZFCC_I420, eZFCC_NV12})
        for (int width : {64, 96}) {
            TestPicture source(eZFCC_UYVY, 64, 48, eZI_Field1First), between(planar, width, 48, eZI_Field1First),
                back = source;
            for (int y = 0; y < 48; ++y)
                for (int x = 0; x < 64; x += 2) (&source.Luma(x, y))[-1] = static_cast<uint8_t>(colourAt(y));
            // The unary plus turns the lambda into a function pointer, so both branches have one
            // type. ScaleImage can't stand there itself, as it also takes a resampling method.
            const auto change = width == 64 ? ConvertImage : +[](const ImageView& from, const ImageView& to) {
                return ScaleImage(from, to);
            };
            ASSERT_EQ(change(source.View(), between.View()), S_OK);
            ASSERT_EQ(change(between.View(), back.View()), S_OK);
            const ImagePlane chroma = between.View().planes[1];
            // Chroma row y belongs to field y % 2 and lies a quarter or three quarters of the way
            // between two rows of that field: row 4 at 8.5, between 8 and 10, row 5 at 10.5,
            // between 9 and 11. Byte 20 is Cb in I420 and in the pairs of NV12 alike. Rows near
            // the edges are left out, as they lack neighbours.
            for (int y = 4; y < 20; ++y)
                EXPECT_NEAR(chroma.data[chroma.pitch * y + 20], colourAt(2 * y + 0.5), 1) << Name(planar) << ", " << y;
            for (int y = 8; y < 40; ++y)
                EXPECT_NEAR((&back.Luma(20, y))[-1], colourAt(y), 1) << Name(planar) << ", " << y;
        }
}

// Fields share chroma in fours; what is left repeats the last whole rows.
TEST(ConvertImage, LastRowsOfAnNtscPicture) {
    // 486 rows are 121 groups of four and two rows over. Rows 484 and 485 repeat row 483, the last
    // of a whole group; chroma row 242 repeats row 240, the last whole one of its own field.
    const TestPicture source = SmoothPicture(eZFCC_UYVY, 64, 486, eZI_Field1First);
    TestPicture target(eZFCC_I420, 64, 486, eZI_Field1First);
    ASSERT_EQ(ConvertImage(source.View(), target.View()), S_OK);
    const ImageView view = target.View();
    auto same = [](const ImagePlane& plane, int a, int b) {
        return std::memcmp(plane.data + plane.pitch * a, plane.data + plane.pitch * b, plane.rowBytes) == 0;
    };
    EXPECT_TRUE(same(view.planes[0], 484, 483));
    EXPECT_TRUE(same(view.planes[0], 485, 483));
    EXPECT_TRUE(same(view.planes[1], 242, 240));
    // Without a picture that changes from row to row the checks above would prove nothing.
    EXPECT_FALSE(same(view.planes[0], 482, 480));
}

// Packed and planar: each row shows what was to be seen at its time.
TEST(ConvertImage, OppositeFieldOrderMovesByOneRow) {
    for (eZFCC to : {eZFCC_UYVY, eZFCC_YUY2, eZFCC_I420}) {
        TestPicture source = SmoothPicture(eZFCC_UYVY, 32, 40, eZI_Field1First);
        TestPicture up(to, 32, 40, eZI_Field2First), plain(eZFCC_UYVY, 32, 40, eZI_Progressive);
        ASSERT_EQ(ConvertImage(source.View(), up.View()), S_OK);
        // Relabelled as progressive, the rows are read back as they lie, so the shift made by the
        // first conversion stays visible.
        up.props.eInterlace = eZI_Progressive;
        ASSERT_EQ(ConvertImage(up.View(), plain.View()), S_OK);
        // Row 0 shows source row 1, and row 38 shows row 39. Row 39 would need a source row 40, so
        // it repeats the one above.
        for (int y = 0; y < 39; ++y) EXPECT_EQ(plain.Luma(9, y), source.Luma(9, y + 1)) << Name(to) << ", row " << y;
        EXPECT_EQ(plain.Luma(9, 39), plain.Luma(9, 38));
    }
}

TEST(ScaleImage, OppositeFieldOrderMovesByOneRowWhereTheHeightStays) {
    for (eZInterlace from : {eZI_Field1First, eZI_Field2First}) {
        const eZInterlace to = from == eZI_Field1First ? eZI_Field2First : eZI_Field1First;
        const TestPicture source = SmoothPicture(eZFCC_UYVY, 32, 40, from);
        TestPicture same(eZFCC_UYVY, 32, 40, to), wider(eZFCC_UYVY, 48, 40, to);
        ASSERT_EQ(ConvertImage(source.View(), same.View()), S_OK);
        // Nearest blends nothing, and column 0 of 48 still falls on column 0 of 32, so the result
        // can be compared exactly with that of ConvertImage.
        ASSERT_EQ(ScaleImage(source.View(), wider.View(), Resampling::Nearest), S_OK);
        for (int y = 0; y < 40; ++y) EXPECT_EQ(wider.Luma(0, y), same.Luma(0, y)) << from << ", row " << y;
    }
}

TEST(ConvertImage, WritesOnlyTheCommonPart) {
    const TestPicture source = SmoothPicture(eZFCC_YUY2, 40, 20);
    TestPicture target(eZFCC_ARGB32, 60, -30);
    const TestPicture before = target;
    ASSERT_EQ(ConvertImage(source.View(), target.View()), S_OK);
    for (int y = 0; y < 30; ++y)
        for (int x = 0; x < 60; ++x) {
            const size_t at = 4 * (size_t(y) * 60 + x);
            const bool isSame = std::memcmp(&target.bytes[at], &before.bytes[at], 4) == 0;
            // This works both ways: pixel (39, 19) must have changed, (40, 19) must not. It needs
            // initial bytes that differ from the converted colours.
            ASSERT_EQ(isSame, x >= 40 || y >= 20) << x << ", " << y;
        }
}

TEST(ConvertImage, RefusesWhatItCantDo) {
    const TestPicture uyvy = SmoothPicture(eZFCC_UYVY, 32, 16), v210 = SmoothPicture(eZFCC_v210, 32, 16);
    TestPicture grey(eZFCC_RGB8, 32, -16), other(eZFCC_RGB8, 32, -16);
    // The 32 x 16 grey bytes become 32 x 8 pixels of two bytes, so the changed record still
    // describes the 512 bytes held.
    other.props.fccType = kFccRGB565;
    other.props.nHeight = -8;
    EXPECT_EQ(ConvertImage(uyvy.View(), grey.View()), S_OK);
    EXPECT_EQ(ConvertImage(v210.View(), grey.View()), VIDEO_E_NO_GREY);
    EXPECT_EQ(ConvertImage(grey.View(), uyvy.View()), VIDEO_E_NO_CONVERSION);
    EXPECT_EQ(ConvertImage(uyvy.View(), other.View()), VIDEO_E_NO_CONVERSION);
    EXPECT_EQ(ConvertImage(uyvy.View(), ImageView{}), E_INVALIDARG);
}

TEST(WeaveImages, EachPictureGivesItsOwnField) {
    TestPicture white(eZFCC_UYVY, 16, 8), black(eZFCC_UYVY, 16, 8);
    FillImage(white.View(), 0xFFFFFFFF);
    FillImage(black.View(), 0);
    struct {
        eZInterlace order;
        int height;
        // What the even rows show. The first picture goes to the field shown first; with
        // eZI_Field2First that is the odd rows, so black lands on row 0.
        uint8_t top;
    } cases[] = {{eZI_Field1First, 8, 255}, {eZI_Field2First, 8, 0}, {eZI_Field1First, -8, 255}};
    for (const auto& c : cases) {
        TestPicture woven(eZFCC_ARGB32, 16, c.height, c.order);
        ASSERT_EQ(WeaveImages(white.View(), black.View(), woven.View()), S_OK);
        const ImagePlane plane = woven.View().planes[0];
        for (int y = 0; y < 8; ++y) EXPECT_EQ(plane.data[plane.pitch * y], y % 2 ? 255 - c.top : c.top) << y;
    }
}

// Two fields of one kind: the rows between them are interpolated, so nothing moves.
TEST(WeaveImages, AnyFieldKeepsItsPlace) {
    for (eZInterlace order : {eZI_Field1First, eZI_Field2First})
        for (const auto& [first, second] : {std::pair(0, 0), {0, 1}, {1, 0}, {1, 1}}) {
            TestPicture source(eZFCC_UYVY, 16, 100, order), woven = source;
            // With fields 0 and 0, row 5 has no source of its own and must come from rows 4 and 6:
            // (28 + 32) / 2 = 30, which is 20 + 2 * 5.
            for (int y = 0; y < 100; ++y)
                for (int x = 0; x < 16; ++x) source.Luma(x, y) = static_cast<uint8_t>(20 + 2 * y);
            ASSERT_EQ(WeaveImages(source.View(), source.View(), woven.View(), first, second), S_OK);
            for (int y = 3; y < 97; ++y) EXPECT_NEAR(woven.Luma(5, y), 20 + 2 * y, 1) << first << second << ", " << y;
        }
}

TEST(FillImage, KnowsEveryFormat) {
    for (eZFCC format : kAllFormats) {
        TestPicture picture(format, 34, 6);
        ASSERT_EQ(FillImage(picture.View(), 0xFF2040E0), S_OK) << Name(format);
        for (const Colour& c : picture.Colours()) {
            ASSERT_NEAR(c.r, 0xE0, 3) << Name(format);
            ASSERT_NEAR(c.g, 0x40, 3) << Name(format);
            ASSERT_NEAR(c.b, 0x20, 3) << Name(format);
        }
    }
    TestPicture uyvy(eZFCC_UYVY, 2, 1), rgb(eZFCC_RGB32, 1, 1);
    FillImage(uyvy.View(), 0x000000FF);
    FillImage(rgb.View(), 0xFF0000FF);
    // Full red although the alpha byte was 0: Cb 90, Y 82, Cr 240, the BT.601 values.
    EXPECT_EQ(uyvy.bytes, (std::vector<uint8_t>{0x5A, 0x52, 0xF0, 0x52}));
    EXPECT_EQ(rgb.bytes, (std::vector<uint8_t>{0, 0, 255, 255}));
    FillImage(uyvy.View(), 0);
    EXPECT_EQ(uyvy.bytes, (std::vector<uint8_t>{0x80, 0x10, 0x80, 0x10}));

    // S_FALSE reports an opacity too small to draw. The next fill shows that nothing was written:
    // from luma 16, half of white gives (16 + 235) / 2 = 125, but from 17 it would give 126.
    EXPECT_EQ(FillImage(uyvy.View(), 0xFFFFFFFF, 0.005), S_FALSE);
    EXPECT_EQ(FillImage(uyvy.View(), 0xFFFFFFFF, 0.5), S_OK);    // half of each, on every byte
    EXPECT_EQ(uyvy.bytes, (std::vector<uint8_t>{128, 125, 128, 125}));
}

// Wherever a grey comes from: a colour, or a picture of 8 or 10 bits.
TEST(FillImage, GreyIsTheSameAsInAPicture) {
    for (int height : {576, 1080})    // BT.601, BT.709
        for (int grey = 0; grey < 256; ++grey) {
            TestPicture rgb(eZFCC_RGB32, 12, height), deepRgb(eZFCC_r210, 12, height);
            TestPicture uyvy(eZFCC_UYVY, 12, height), v210(eZFCC_v210, 12, height);
            const double luma = 16 + grey * 219 / 255.0;
            const uint32_t colour = 0xFF000000 | static_cast<uint32_t>(grey) * 0x010101;
            FillImage(uyvy.View(), colour);
            ASSERT_EQ(uyvy.Luma(0, 0), std::lround(luma)) << grey;
            for (TestPicture* picture : {&rgb, &deepRgb}) FillImage(picture->View(), colour);
            ConvertImage(rgb.View(), uyvy.View());
            ASSERT_EQ(uyvy.Luma(0, 0), std::lround(luma)) << grey;
            ConvertImage(deepRgb.View(), v210.View());
            // The limit admits just the nearest ten-bit code. Grey 1 has luma 16.86, times 4 is
            // 67.44, so 67; a detour through eight bits would give 17 * 4 = 68 and fail.
            ASSERT_NEAR(TenBits(v210, 0, 0).Get(), 4 * luma, 0.51) << grey;
        }
}

}    // namespace
}    // namespace nolvaret
