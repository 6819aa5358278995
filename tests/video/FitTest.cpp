/*
 * Checks where picture content lands when one picture is fitted, scaled, turned or mirrored into
 * another, and that colours and ten-bit precision survive. FitPicture and RotatePicture take a
 * Z_VID_PROPS record with raw bytes for each side, so a test sets shape, scale type, field order
 * or 3D format in the record before the call; ScaleImage, RotateImage and MirrorImage work on
 * views. Most expectations come from plain geometry: bars, crops, or the centre of a stripe.
 * AsUyvy brings results in other formats to 8-bit UYVY for reading, so those tests also depend on
 * ConvertImage.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <tuple>

#include "tests/video/TestPicture.h"

namespace nolvaret {
namespace {

constexpr eZFCC kUyvy = eZFCC_UYVY;

// Reads pictures of any format as 8-bit brightness and colour.
TestPicture AsUyvy(const TestPicture& picture) {
    // The field order is kept, because ConvertImage moves rows by one between opposite orders and
    // would falsify the reading. YUV gets a positive height, whatever sign the source has.
    TestPicture uyvy(kUyvy, picture.props.nWidth, std::abs(picture.props.nHeight), picture.props.eInterlace);
    // EXPECT and not ASSERT: the latter returns without a value, which a function with a result
    // doesn't allow.
    EXPECT_EQ(ConvertImage(picture.View(), uyvy.View()), S_OK);
    return uyvy;
}

TEST(FitPicture, LetterBoxAndCrop) {
    for (eZFCC format : {eZFCC_UYVY, eZFCC_YVYU, eZFCC_NV12, eZFCC_I420, eZFCC_v210, eZFCC_RGB32}) {
        // At a height of 1080 a 4:3 picture is 1440 wide, which leaves (1920 - 1440) / 2 = 240
        // columns on each side: white runs from 240 to 1679.
        TestPicture white(Props(format, 720, 576, eZI_Progressive, 4, 3));
        FillImage(white.View(), 0xFFFFFFFF);
        TestPicture target(Props(format, 1920, 1080, eZI_Progressive, 16, 9));
        target.props.eScaleType = eZST_LetterBox;
        ASSERT_EQ(FitPicture(white.props, white.bytes.data(), target.props, target.bytes.data()), S_OK);
        TestPicture seen = AsUyvy(target);
        for (int y : {0, 1, 540, 1079})
            for (int x : {0, 239, 240, 960, 1679, 1680, 1919}) {
                const int want = x >= 240 && x < 1680 ? 235 : 16;
                // A group of six pixels at the edge of v210 belongs to one side.
                ASSERT_NEAR(seen.Luma(x, y), want, 1) << x << ", " << y << " of " << Name(format);
            }
        EXPECT_NEAR(seen.bytes[0], 128, 1);

        target.props.eScaleType = eZST_Default;    // fills the screen
        ASSERT_EQ(FitPicture(white.props, white.bytes.data(), target.props, target.bytes.data()), S_OK);
        seen = AsUyvy(target);
        for (int x : {0, 1919}) EXPECT_NEAR(seen.Luma(x, 500), 235, 1);
    }
}

TEST(FitPicture, DefaultCropsTheTopAndBottom) {
    TestPicture source(Props(kUyvy, 720, 576, eZI_Progressive, 4, 3));
    FillImage(source.View(), 0);
    // Filling 16:9 with a 4:3 picture shows three quarters of its height: 432 of 576 rows, from 72
    // up to 504. The black outside must not bleed into the outermost target rows, so the filter
    // may not reach beyond the crop.
    FillImage(RegionView(source.View(), {0, 72, 720, 504}), 0xFFFFFFFF);    // what is to be seen
    TestPicture target(Props(kUyvy, 1920, 1080, eZI_Progressive, 16, 9));
    ASSERT_EQ(FitPicture(source.props, source.bytes.data(), target.props, target.bytes.data()), S_OK);
    for (int y : {0, 540, 1079}) EXPECT_NEAR(target.Luma(960, y), 235, 1) << y;
}

// Each field is scaled by itself; a progressive target shows the first one, or the one asked for.
TEST(FitPicture, FieldsStayApart) {
    for (eZInterlace order : {eZI_Field1First, eZI_Field2First}) {
        TestPicture source(Props(kUyvy, 1920, 1080, order, 16, 9));
        FillImage(FieldView(source.View(), 0), 0xFFFFFFFF);    // the even rows
        FillImage(FieldView(source.View(), 1), 0);
        const bool evenFirst = order == eZI_Field1First;
        for (int quality : {0, 4, 8, 13}) {
            TestPicture fields(Props(kUyvy, 720, 576, order, 16, 9));
            ASSERT_EQ(FitPicture(source.props, source.bytes.data(), fields.props, fields.bytes.data(), {-1, quality}),
                      S_OK);
            // Source and target have the same order, so white stays on the even rows. A filter
            // that reached across the fields would leave greys between 16 and 235.
            for (int y = 0; y < 576; ++y) ASSERT_NEAR(fields.Luma(360, y), y % 2 ? 16 : 235, 1) << y << ", " << quality;

            TestPicture frame(Props(kUyvy, 1280, 720, eZI_Progressive, 16, 9));
            for (int field : {-1, 0, 1}) {
                ASSERT_EQ(
                    FitPicture(source.props, source.bytes.data(), frame.props, frame.bytes.data(), {field, quality}),
                    S_OK);
                // Fields are counted by time: 0 is the one shown first, and -1 gives the same
                // here. With eZI_Field1First field 1 is the black odd rows; with the other order
                // it is the white even ones.
                const int want = (field == 1) == evenFirst ? 16 : 235;
                for (int y : {0, 1, 2, 360, 719}) ASSERT_NEAR(frame.Luma(640, y), want, 1) << field << ", " << quality;
            }
        }
    }
}

// The lines of a field lie between those of the other one, in the source and in the target.
TEST(FitPicture, NothingMovesUpOrDownInAnyField) {
    constexpr eZInterlace kEven = eZI_Field1First, kOdd = eZI_Field2First, kWhole = eZI_Progressive;
    struct {
        int height;
        eZInterlace interlace;
        int toHeight;
        eZInterlace toInterlace;
    } cases[] = {{1080, kEven, 576, kEven},  {576, kEven, 1080, kEven}, {1080, kEven, 486, kOdd},
                 {480, kOdd, 1080, kEven},   {576, kEven, 480, kOdd},   {1080, kEven, 720, kWhole},
                 {576, kEven, 720, kWhole},  {480, kOdd, 480, kWhole},  {720, kWhole, 1080, kEven},
                 {1080, kWhole, 576, kEven}, {1080, kEven, 270, kEven}};
    for (const auto& c : cases)
        for (int quality : {0, 2, 4, 8, 14, 16})
            for (int only : {-1, 0, 1}) {
                // A single field is asked for only where an interlaced source becomes a
                // progressive target.
                if (only >= 0 && (c.interlace == kWhole || c.toInterlace != kWhole)) continue;
                double sums[2] = {}, places[2] = {};
                // Steps of 1.25 rows put the stripe at four different fractions of a row, so
                // errors of sampling average out.
                for (int step = 0; step < 8; ++step) {
                    const double middle = c.height * 0.5 + step * 1.25;    // of a soft bright stripe
                    TestPicture source(kUyvy, 16, c.height, c.interlace), target(kUyvy, 16, c.toHeight, c.toInterlace);
                    target.props.eScaleType = eZST_IgnoreAR;
                    FillImage(source.View(), 0);
                    for (int y = 0; y < c.height; ++y) {
                        // A row's place is its centre, hence 0.5, in the source as in the target.
                        // The stripe is as wide as a fortieth of the height and so scales with the
                        // picture.
                        const double away = (y + 0.5 - middle) / (c.height / 40.0);
                        for (int x = 0; x < 16; ++x)
                            source.Luma(x, y) = static_cast<uint8_t>(std::lround(16 + 219 * std::exp(-away * away)));
                    }
                    ASSERT_EQ(FitPicture(source.props, source.bytes.data(), target.props, target.bytes.data(),
                                         {only, quality}),
                              S_OK);
                    const double want = middle * c.toHeight / c.height;
                    for (int y = 0; y < c.toHeight; ++y) {
                        const double away = (y + 0.5 - want) / (c.toHeight / 40.0);
                        if (c.toHeight > c.height) {    // repeated lines would be steps
                            ASSERT_NEAR(target.Luma(8, y), 16 + 219 * std::exp(-away * away), 3)
                                << c.height << " to " << c.toHeight << ", quality " << quality << ", row " << y;
                        }
                        // Taking off 40 removes the background of 16 and the faint tails;
                        // otherwise hundreds of dark rows would pull at the centre of gravity.
                        const int light = std::max(target.Luma(8, y) - 40, 0);
                        sums[y % 2] += light;
                        places[y % 2] += light * (y + 0.5 - want);
                    }
                }
                // Even and odd rows each have their own centre of gravity, measured in target rows
                // from where the stripe belongs. A field placed half a row wrong would be far
                // beyond 0.06. Rows without any light give 0 / 0, a NaN, which fails too.
                for (int rows : {0, 1})
                    EXPECT_NEAR(places[rows] / sums[rows], 0, 0.06)
                        << c.height << " to " << c.toHeight << ", " << c.toInterlace << ", quality " << quality
                        << ", field " << only << ", rows " << rows;
            }
}

TEST(FitPicture, NtscPicturesOfDifferentHeightAreAlignedBelow) {
    TestPicture source(Props(kUyvy, 720, 480)), target(Props(kUyvy, 720, 486));
    source.props.eVideoFormat = target.props.eVideoFormat = eZVF_NTSC;
    FillImage(source.View(), 0xFFFFFFFF);
    ASSERT_EQ(FitPicture(source.props, source.bytes.data(), target.props, target.bytes.data()), S_OK);
    // The 480 rows land on rows 6 to 485. Six is even, so each row also stays in its field.
    for (int y : {0, 5, 6, 485}) EXPECT_EQ(target.Luma(100, y), y < 6 ? 16 : 235) << y;

    FillImage(RegionView(target.View(), {0, 0, 720, 6}), 0xFF0000FF);
    ASSERT_EQ(FitPicture(target.props, target.bytes.data(), source.props, source.bytes.data()), S_OK);
    for (int y : {0, 479}) EXPECT_EQ(source.Luma(100, y), 235) << y;

    // Into the other field order no row is lost.
    source.props.eInterlace = eZI_Field1First;
    // The six spare rows are now split, five above and one below. The odd offset puts each source
    // row into the other field, and the last one, 479, still fits on row 484.
    target.props.eInterlace = eZI_Field2First;
    // The values run from 20 to 219, within a byte and clear of the 16 of black rows.
    for (int y = 0; y < 480; ++y) source.Luma(100, y) = static_cast<uint8_t>(20 + y % 200);
    ASSERT_EQ(FitPicture(source.props, source.bytes.data(), target.props, target.bytes.data()), S_OK);
    for (int y = 0; y < 486; ++y) ASSERT_EQ(target.Luma(100, y), y < 5 || y == 485 ? 16 : 20 + (y - 5) % 200) << y;
}

TEST(FitPicture, BothEyesGetAFlatPicture) {
    TestPicture source(Props(kUyvy, 1920, 1080, eZI_Progressive, 16, 9)), target = source;
    FillImage(source.View(), 0);
    FillImage(RegionView(source.View(), {0, 0, 960, 1080}), 0xFFFFFFFF);
    // Each eye gets the whole flat picture squeezed to 960 columns, so its white left half covers
    // columns 0 to 479 of either half. The samples keep ten columns away from the edges, where the
    // filter blends.
    target.props.e3DFormat = eZ3D_SideBySide;
    ASSERT_EQ(FitPicture(source.props, source.bytes.data(), target.props, target.bytes.data()), S_OK);
    for (int x : {10, 470, 490, 950, 970, 1430, 1450, 1910})
        EXPECT_NEAR(target.Luma(x, 500), x % 960 < 480 ? 235 : 16, 1) << x;
}

// Halves that don't meet, shapes narrower than a pixel group, fields with one row of chroma between them.
TEST(FitPicture, LeavesNoOldPixels) {
    // 65 columns can't be halved evenly, which leaves one between the eyes. A shape of 1 to 30000
    // would be 108 / 30000 of a pixel wide in the narrow target. The low source has two rows, one
    // for each field, and a single chroma row.
    Z_VID_PROPS both = Props(eZFCC_ARGB32, 65, 33), narrow = Props(eZFCC_v210, 192, 108);
    both.e3DFormat = eZ3D_SideBySide;
    narrow.eScaleType = eZST_LetterBox;
    struct {
        const char* what;
        Z_VID_PROPS source, target;
        int field;
    } cases[] = {{"two eyes", Props(kUyvy, 64, 32), both, -1},
                 {"narrow", Props(kUyvy, 64, 32, eZI_Progressive, 1, 30000), narrow, -1},
                 {"low", Props(eZFCC_I420, 32, 2, eZI_Field1First), Props(kUyvy, 64, 32), 1}};
    for (const auto& c : cases) {
        // Only the bytes of this picture are used; FitPicture learns the interlacing from
        // c.source.
        const TestPicture source = SmoothPicture(c.source.fccType, c.source.nWidth, c.source.nHeight);
        std::vector<uint8_t> seen[2];
        // The same call runs over a target of zeros and one of 0xFF, so a pixel that FitPicture
        // leaves alone differs between the two. Reading through AsUyvy keeps unused bits and
        // padding out of the comparison.
        for (int old : {0, 1}) {
            TestPicture target(c.target, old ? 0xFF : 0);
            ASSERT_EQ(FitPicture(c.source, source.bytes.data(), c.target, target.bytes.data(), {c.field}), S_OK)
                << c.what;
            seen[old] = AsUyvy(target).bytes;
        }
        EXPECT_EQ(seen[0], seen[1]) << c.what;
    }
}

TEST(FitPicture, RefusesImpossibleRecords) {
    TestPicture good = SmoothPicture(kUyvy, 64, 32);
    const std::vector<uint8_t> before = good.bytes;
    // 60000 x 60000 pixels exceed a signed 32-bit count, and INT32_MIN has no positive counterpart
    // in 32 bits, so taking its absolute value would overflow.
    Z_VID_PROPS bad[] = {Props(kUyvy, -64, 32), Props(kUyvy, 64, 0), Props(kUyvy, 60000, 60000),
                         Props(kUyvy, 64, INT32_MIN)};
    for (const Z_VID_PROPS& props : bad) {
        EXPECT_EQ(FitPicture(props, good.bytes.data(), good.props, good.bytes.data()), E_INVALIDARG);
        EXPECT_EQ(FitPicture(good.props, good.bytes.data(), props, good.bytes.data()), E_INVALIDARG);
    }
    Z_VID_PROPS narrow = good.props;
    narrow.nRowBytes = 100;    // less than a row
    EXPECT_EQ(FitPicture(narrow, good.bytes.data(), good.props, good.bytes.data()), E_INVALIDARG);
    EXPECT_EQ(FitPicture(good.props, nullptr, good.props, good.bytes.data()), E_POINTER);
    EXPECT_EQ(FitPicture(Props(kFccY444, 64, 32), good.bytes.data(), good.props, good.bytes.data()),
              VIDEO_E_NO_CONVERSION);
    // good served as source or target in each call above, so this shows that a refusal comes
    // before anything is written.
    EXPECT_EQ(good.bytes, before);
}

// A ramp stays the same ramp: nothing moves, at the edges neither.
TEST(ScaleImage, KeepsPlacesInEveryFormat) {
    struct {
        int width, height;
        eZInterlace interlace;
    } sizes[] = {{81, 47, eZI_Progressive}, {200, 130, eZI_Progressive}, {90, 62, eZI_Field1First}};
    for (eZFCC from : kAllFormats)
        for (eZFCC to : kAllFormats)
            for (const auto& size : sizes) {
                const TestPicture source = SmoothPicture(from, 160, 100, size.interlace);
                // The smooth pattern is drawn afresh at the target's size, so a shift or a wrong
                // edge in the scaled picture shows as a difference in colour.
                const TestPicture want = SmoothPicture(to, size.width, size.height, size.interlace);
                TestPicture got(to, size.width, size.height, size.interlace);
                ASSERT_EQ(ScaleImage(source.View(), got.View()), S_OK);
                ASSERT_LE(Difference(want.Colours(), got.Colours()), 12) << Name(from) << " to " << Name(to);
            }
}

// Also where the fields have different numbers of chroma rows.
TEST(ScaleImage, ColourStaysBesideItsBrightness) {
    TestPicture source(kUyvy, 16, 74, eZI_Field1First), target(eZFCC_I420, 16, 54, eZI_Field1First);
    // A row of 16 pixels has 32 bytes, so i / 32 is the row. Luma and chroma share one value per
    // row, 40 to 186, and must therefore still agree after scaling. The 27 chroma rows of the
    // target are 14 for one field and 13 for the other.
    for (size_t i = 0; i < source.bytes.size(); ++i) source.bytes[i] = static_cast<uint8_t>(40 + 2 * (i / 32));
    ASSERT_EQ(ScaleImage(source.View(), target.View()), S_OK);
    const ImagePlane &luma = target.View().planes[0], &chroma = target.View().planes[1];
    for (int row = 0; row < 26; ++row) {
        // Chroma row 2 belongs to luma rows 4 and 6, row 3 to rows 5 and 7. Row 26 would need luma
        // row 54, below the picture, so the loop stops before it.
        const int beside = row / 2 * 4 + row % 2;    // and the next one of the same field
        const int want = (luma.data[beside * luma.pitch] + luma.data[(beside + 2) * luma.pitch]) / 2;
        EXPECT_NEAR(chroma.data[row * chroma.pitch], want, 2) << row;
    }
}

TEST(ScaleImage, EveryMethodKeepsFlatAreas) {
    TestPicture source(eZFCC_ARGB32, 200, -120);
    FillImage(source.View(), 0x80406080);
    // A flat picture comes back unchanged only if the weights for each pixel add up to one, at the
    // edges too. Width 2 gathers 100 source columns into each pixel, while 450 enlarges. The alpha
    // of 0x80 is checked like the colours.
    for (Resampling how : {Resampling::Nearest, Resampling::Linear, Resampling::Cubic, Resampling::SoftCubic,
                           Resampling::CatmullRom, Resampling::SharpCubic, Resampling::Average, Resampling::Lanczos})
        for (int width : {2, 7, 33, 199, 201, 450}) {
            TestPicture target(eZFCC_ARGB32, width, -width);
            ASSERT_EQ(ScaleImage(source.View(), target.View(), how), S_OK);
            for (size_t i = 0; i < target.bytes.size(); ++i)
                ASSERT_NEAR(target.bytes[i], source.bytes[i % 4], 1) << int(how) << ", " << width;
        }
}

// A missing row is found between its neighbours, where the field lies in the picture.
TEST(ScaleImage, AFieldBecomesAWholePicture) {
    TestPicture source(kUyvy, 32, 100), target(kUyvy, 32, 100);
    for (int y = 0; y < 100; ++y)
        for (int x = 0; x < 32; ++x) source.Luma(x, y) = static_cast<uint8_t>(20 + 2 * y);
    for (int field : {0, 1}) {
        // Row k of the view is picture row 2k + field. For field 1, row 4 is missing and lies
        // between rows 3 and 5: (26 + 30) / 2 = 28, as in the source.
        ASSERT_EQ(ScaleImage(FieldView(source.View(), field), target.View()), S_OK);
        for (int y = 3; y < 97; ++y) ASSERT_NEAR(target.Luma(5, y), 20 + 2 * y, 1) << field << ", " << y;
    }
}

// ---- Ten bits ----

TEST(FitPicture, TenBitsStayTenBits) {
    constexpr eZInterlace kWhole = eZI_Progressive, kFields = eZI_Field1First;
    struct {
        const char* what;
        eZFCC from;
        int width, height;
        eZInterlace interlace;
        eZFCC to;
        int toWidth, toHeight;
        eZInterlace toInterlace;
        FitOptions options = {};
    } cases[] = {
        {"larger", eZFCC_v210, 768, 432, kWhole, eZFCC_v210, 1152, 648, kWhole},
        {"smaller", eZFCC_v210, 768, 432, kWhole, eZFCC_v210, 480, 270, kWhole},
        {"much smaller", eZFCC_v210, 768, 432, kWhole, eZFCC_v210, 192, 108, kWhole},
        {"SD to HD, with other colours", eZFCC_v210, 768, 432, kWhole, eZFCC_v210, 1536, 864, kWhole},
        {"fields", eZFCC_v210, 768, 432, kFields, eZFCC_v210, 1152, 648, kFields},
        {"smaller fields", eZFCC_v210, 768, 432, kFields, eZFCC_v210, 480, 272, kFields},
        {"deinterlaced", eZFCC_v210, 768, 432, kFields, eZFCC_v210, 768, 432, kWhole},
        {"the second field", eZFCC_v210, 768, 432, kFields, eZFCC_v210, 768, 432, kWhole, {1}},
        {"RGB", eZFCC_r210, 768, 432, kWhole, eZFCC_r210, 1152, 648, kWhole},
        {"YUV to RGB", eZFCC_v210, 768, 432, kWhole, eZFCC_r210, 768, 432, kWhole},
        {"larger, YUV to RGB", eZFCC_v210, 768, 432, kWhole, eZFCC_r210, 1152, 648, kWhole},
        {"RGB to YUV", eZFCC_r210, 768, 432, kWhole, eZFCC_v210, 768, 432, kWhole},
        {"smaller, RGB to YUV", eZFCC_r210, 768, 432, kWhole, eZFCC_v210, 480, 270, kWhole},
    };
    constexpr int kFirst = 100;
    for (const auto& c : cases) {
        const TestPicture source = Ramp(c.from, c.width, c.height, c.interlace, kFirst);
        const TestPicture target(Props(c.to, c.toWidth, c.toHeight, c.toInterlace, 16, 9));
        ASSERT_EQ(FitPicture(source.props, source.bytes.data(), target.props, const_cast<uint8_t*>(target.bytes.data()),
                             c.options),
                  S_OK);
        for (int y : {0, 1, c.toHeight / 2, c.toHeight - 1})
            for (int x = 12; x < c.toWidth - 12; ++x) {
                // The ramp rises by one code per pixel, and pixel centres are matched: from 768 to
                // 1152 columns, x = 12 gives 100 + 12.5 * 2 / 3 - 0.5 = 107.8. Twelve columns at
                // each side are left out, where the filter runs out of neighbours.
                double want = kFirst + (x + 0.5) * c.width / c.toWidth - 0.5;
                // Ten-bit luma from 64 to 940 becomes 0 to 1020 in RGB; the next line is the
                // reverse.
                if (c.from == eZFCC_v210 && c.to == eZFCC_r210) want = (want - 64) * 255 / 219;
                if (c.from == eZFCC_r210 && c.to == eZFCC_v210) want = want * 219 / 255 + 64;
                // A path through eight bits would hit just one code in four and be up to 2 off, so
                // a limit of 1 finds it.
                ASSERT_NEAR(TenBits(target, x, y).Get(), want, 1) << c.what << ", at " << x << ", " << y;
            }
    }
}

TEST(RotateImage, TurnsThePictureAsItIsSeen) {
    for (eZFCC format :
         {eZFCC_UYVY, eZFCC_HDYC, eZFCC_YVYU, eZFCC_I420, eZFCC_NV12, eZFCC_RGB24, eZFCC_RGB32, eZFCC_v210, eZFCC_r210})
        for (eZInterlace interlace : {eZI_Progressive, eZI_Field1First}) {
            TestPicture source(format, 96, 64, interlace), right(format, 64, 96, interlace), left = right;
            PaintQuarters(source.View());
            // The painting is checked first. The letters stand for top left, top right, bottom
            // left and bottom right; a clockwise turn brings the lower left blue to the top left,
            // hence BRWG below.
            ASSERT_EQ(Quarters(source), "RGBW");
            ASSERT_EQ(RotateImage(source.View(), right.View(), false), S_OK);
            ASSERT_EQ(RotateImage(source.View(), left.View(), true), S_OK);
            EXPECT_EQ(Quarters(right), "BRWG") << Name(format) << ", " << interlace;
            EXPECT_EQ(Quarters(left), "GWRB") << Name(format) << ", " << interlace;
        }
}

TEST(RotateImage, FourTurnsGiveThePictureBack) {
    for (eZFCC format : {eZFCC_UYVY, eZFCC_RGB32}) {
        const TestPicture source = SmoothPicture(format, 130, 74);
        TestPicture upright(format, 130, 74), turned(format, 74, 130);
        ASSERT_EQ(RotateImage(source.View(), turned.View(), false), S_OK);
        ASSERT_EQ(RotateImage(turned.View(), upright.View(), false), S_OK);
        ASSERT_EQ(RotateImage(upright.View(), turned.View(), true), S_OK);
        ASSERT_EQ(RotateImage(turned.View(), upright.View(), true), S_OK);
        // UYVY shares chroma between two neighbours in a row, which a turn makes neighbours in a
        // column, so chroma can't come back exactly. There only the odd bytes are compared, in
        // RGB32 all of them.
        const size_t step = format == eZFCC_UYVY ? 2 : 1;    // the brightness
        for (size_t i = step - 1; i < source.bytes.size(); i += step) ASSERT_EQ(upright.bytes[i], source.bytes[i]) << i;
    }
}

TEST(RotateImage, KeepsTenBits) {
    for (eZFCC format : {eZFCC_v210, eZFCC_r210}) {
        const TestPicture source = Ramp(format, 130, 74, eZI_Progressive, 101), turned(format, 74, 130);
        ASSERT_EQ(RotateImage(source.View(), turned.View(), false), S_OK);
        // Turned clockwise, source column y becomes row y, so a whole row holds 101 + y. A turn
        // just moves luma, hence equality and no tolerance.
        for (int y = 0; y < 130; ++y)
            for (int x : {0, 1, 73}) ASSERT_EQ(TenBits(turned, x, y).Get(), 101 + y) << x << ", " << y;
    }
}

TEST(RotatePicture, KeepsItsColoursBetweenHdAndSd) {
    constexpr uint32_t kRed = 0xFF3C28C8;    // 200, 40, 60
    for (auto [fromFormat, fromHeight, toFormat, toHeight] :
         {std::tuple(eZFCC_HDYC, 720, eZFCC_UYVY, 576), {eZFCC_UYVY, 576, eZFCC_HDYC, 720}}) {
        TestPicture source(fromFormat, 960, fromHeight), target(toFormat, 640, toHeight);
        FillImage(source.View(), kRed);
        // The two sides may use different matrices, so the colour has to be converted along with
        // turning and scaling. It is read at the centre, away from any bars.
        ASSERT_EQ(RotatePicture(source.props, source.bytes.data(), target.props, target.bytes.data(), true), S_OK);
        const Colour seen = target.At(320, toHeight / 2);
        EXPECT_NEAR(seen.r, 200, 4) << toHeight;
        EXPECT_NEAR(seen.g, 40, 4) << toHeight;
        EXPECT_NEAR(seen.b, 60, 4) << toHeight;
    }
}

TEST(RotatePicture, LetterBoxesIntoAnotherShape) {
    TestPicture source(Props(kUyvy, 1920, 1080, eZI_Progressive, 16, 9)), target = source;
    FillImage(source.View(), 0xFFFFFFFF);
    ASSERT_EQ(RotatePicture(source.props, source.bytes.data(), target.props, target.bytes.data(), false), S_OK);
    // Turned, 16:9 becomes 9:16, which is 1080 * 9 / 16 = 607.5 wide: from 656.25 to 1263.75. The
    // bars appear without a scale type being set, whereas FitPicture crops in that case.
    for (int x : {0, 650, 960, 1270, 1919}) EXPECT_EQ(target.Luma(x, 540), x > 656 && x < 1264 ? 235 : 16) << x;
}

TEST(MirrorImage, EveryFormatByItsOwnPixels) {
    struct {
        Mirror how;
        const char* seen;
    } cases[] = {{Mirror::LeftRight, "GRWB"}, {Mirror::UpsideDown, "BWRG"}, {Mirror::Both, "WBGR"}};
    for (eZFCC format : kAllFormats)
        for (const auto& c : cases) {
            TestPicture picture(format, 48, 16);
            PaintQuarters(picture.View());
            ASSERT_EQ(MirrorImage(picture.View(), c.how), S_OK);
            EXPECT_EQ(Quarters(picture), c.seen) << Name(format);
        }
    // 50 pixels are eight v210 groups of six and two over, so turning whole groups round would
    // misplace them. The check between the two calls rules out a mirror that does nothing.
    TestPicture twice = SmoothPicture(eZFCC_v210, 50, 16);    // keeps all ten bits
    const std::vector<uint8_t> before = twice.bytes;
    MirrorImage(twice.View(), Mirror::LeftRight);
    EXPECT_NE(twice.bytes, before);
    MirrorImage(twice.View(), Mirror::LeftRight);
    EXPECT_EQ(twice.bytes, before);
}

// The first field is still shown first.
TEST(MirrorImage, UpsideDownKeepsTheFieldOrder) {
    TestPicture picture(kUyvy, 16, 12, eZI_Field1First);
    FillImage(FieldView(picture.View(), 0), 0xFFFFFFFF);
    FillImage(FieldView(picture.View(), 1), 0);
    ASSERT_EQ(MirrorImage(picture.View(), Mirror::UpsideDown), S_OK);
    // A plain flip would bring row 11, from the black field, to the top and so swap the fields in
    // time. Each row must come from one of its own field instead. Row 11 is left unchecked.
    for (int y = 0; y < 11; ++y) EXPECT_EQ(picture.Luma(3, y), y % 2 ? 16 : 235) << y;
}

// From SD to HD and back, which may be another matrix in a format of the same name.
TEST(Fit, ColoursStayOnEveryRoad) {
    const struct {
        int fromLines, toLines;
        eZScaleType scale;
    } roads[] = {
        {56, 108, eZST_NoScale}, {576, 720, eZST_IgnoreAR}, {576, 720, eZST_NoScale}, {720, 576, eZST_IgnoreAR}};
    const Colour colours[] = {{200, 40, 60}, {20, 40, 230}, {128, 128, 128}};
    size_t turn = 0;
    for (eZFCC from : kAllFormats)
        for (eZFCC to : kAllFormats)
            for (const auto& road : roads) {
                // turn advances together with the four roads, and four and three have no common
                // factor, so any twelve steps in a row bring each colour onto each road.
                const Colour c = colours[turn++ % std::size(colours)];
                TestPicture source(from, 48, road.fromLines, eZI_Field1First),
                    target(to, 96, road.toLines, eZI_Field1First);
                target.props.eScaleType = road.scale;
                FillImage(source.View(), 0xFF000000 | c.b << 16 | c.g << 8 | c.r);
                ASSERT_EQ(FitPicture(source.props, source.bytes.data(), target.props, target.bytes.data()), S_OK);
                // Column 48 is the middle of 96 and lies inside the picture even where
                // eZST_NoScale leaves a border round its 48 columns.
                EXPECT_LE(Difference({target.At(48, road.toLines / 2)}, {c}), 5)
                    << Name(from) << " to " << Name(to) << " " << road.fromLines << " " << road.scale << " " << c.g;
            }
}

TEST(Fit, AtTheSameSizeUyvyAndHdycHaveTheSameBytes) {
    const TestPicture source = SmoothPicture(eZFCC_UYVY, 64, 36);
    TestPicture target(eZFCC_HDYC, 64, 36);
    // With a change of size the colours are kept and the bytes may change; at the same size it is
    // the other way round, and HDYC is just another label.
    ASSERT_EQ(FitPicture(source.props, source.bytes.data(), target.props, target.bytes.data()), S_OK);
    EXPECT_EQ(target.bytes, source.bytes);
}

}    // namespace
}    // namespace nolvaret
