/*
 * Tests how FlipConvert mirrors, turns, crops and scales a frame's picture, changes its format and
 * weaves fields, with TransformFrameGeometry checked beside it. A test paints a TestPicture,
 * MakeFrame puts its bytes into a frame with sound and a time, and Show copies the resulting
 * picture back for comparison. Options turns XML attributes into the geometry to apply. The
 * fixture registers the frame factory before its tests ask for frames; the last test only reads
 * options and does without the fixture.
 */
#include <gtest/gtest.h>
#include <nolvaret/Ids.h>

#include "family/frames/FrameFactory.h"
#include "foundation/FrameRuntime.h"
#include "platform/com/ClassTable.h"
#include "proptree/PropertyTree.h"
#include "tests/video/TestPicture.h"
#include "video/FlipConvert.h"
#include "video/FrameContent.h"

namespace nolvaret {
namespace {

using FramePtr = ComPtr<IZFFrame_I>;

class FlipConvertTest : public testing::Test {
protected:
    // googletest calls this once for the whole suite, so the tests share one registration.
    static void SetUpTestSuite() { RegisterClasses({{CLSID_ZFFactory, CreateFrameFactory}}); }

    // The sound is 1920 samples of two channels and 16 bits, so 1920 * 2 * 2 = 7680 bytes, the
    // number that GeometryOptions expects to find in its results. Callers pass temporary pictures
    // and use the frame after these are gone, so the frame must hold the bytes itself.
    static FramePtr MakeFrame(const TestPicture& picture) {
        Z_AV_PROPS props{};
        props.vidProps = picture.props;
        props.audProps = {2, 48000, 16, 0};
        FramePtr frame;
        EXPECT_EQ(FactoryCreateFrameFromMem(props, picture.bytes.data(), 1920, nullptr, frame.Put()), S_OK);
        const Z_TIME time{1000, 401000, {}, eZFF_Live};
        frame->FrameTimeSet(&time);
        return frame;
    }

    // The frame's picture, in memory of its own.
    static TestPicture Show(IZFFrame_I* frame) {
        FrameContent content;
        EXPECT_EQ(content.Read(frame), S_OK);
        Z_VID_PROPS props = content.props.vidProps;
        // The frame's row length is dropped, which leaves the layout of the copy to TestPicture,
        // whatever padding the frame has.
        props.nRowBytes = 0;
        TestPicture copy(props);
        EXPECT_EQ(ConvertImage(MakeImageView(content.props.vidProps, content.video), copy.View()), S_OK);
        return copy;
    }
    // Within the fixture's tests this name hides nolvaret::Quarters, which reads the four colours
    // back from a picture. That one has to be called with its namespace.
    static TestPicture Quarters(int32_t width, int32_t height, eZInterlace interlace = eZI_Progressive) {
        TestPicture picture(eZFCC_UYVY, width, height, interlace);
        PaintQuarters(picture.View());
        return picture;
    }
};

PictureOptions Options(const char* xml) {
    PropertyTree tree;
    EXPECT_EQ(tree.ParseText(xml), S_OK);
    // The tree ends with this function, so the options must not point into its text.
    return ReadPictureOptions(tree.GetPropsNode());
}

TEST_F(FlipConvertTest, FindsWhatWasPrepared) {
    const FramePtr photo = MakeFrame(Quarters(1440, 1152));
    const Z_VID_PROPS target = Quarters(720, 576).props;
    // Only the options vary between calls. The video id tells whether FlipConvert returned the
    // prepared picture or another one.
    auto fit = [&](const char* options) {
        FramePtr fitted;
        int64_t id = 0;
        EXPECT_EQ(FlipConvert(photo.Get(), nullptr, &target, -1, Options(options), fitted.Put()), S_OK);
        fitted->FrameVideoIdGet_I(&id);
        return id;
    };
    int64_t id = 0;
    {
        const PreparedPicture prepared(photo.Get(), target);
        prepared.Result()->FrameVideoIdGet_I(&id);
        EXPECT_EQ(fit("<p scaling_quality='auto'/>"), id);
        // A different quality or an added crop asks for another picture, so the prepared one must
        // not be used although the photo and the target match.
        EXPECT_NE(fit("<p scaling_quality='2'/>"), id);
        EXPECT_NE(fit("<p scaling_quality='auto' crop='10%'/>"), id);
    }
    // The prepared picture ended with the block, so the request that found it before now gets a
    // picture with another id.
    EXPECT_NE(fit("<p scaling_quality='auto'/>"), id);
}

TEST_F(FlipConvertTest, GeometryOptions) {
    const TestPicture source = Quarters(720, 576);
    // The letters in seen stand for the top left, top right, bottom left and bottom right quarter.
    // A turn to the right brings the bottom left quarter to the top left, so RGBW becomes BRWG.
    struct {
        // Four crop values are left, top, right and bottom, two are the sides and then top and
        // bottom, and one counts for every edge. '16:8' leaves 720 - 2 * 16 = 688 by 576 - 2 * 8 =
        // 560, and '15.8' gives the same as 16. With '10%' the height loses 116 rows, as 2 * 57.6
        // does not come out whole. Values out of range, as in '-20, 9999', leave the picture
        // whole.
        const char* options;
        int width, height;
        const char* seen;
    } cases[] = {
        {"<p/>", 720, 576, "RGBW"},
        {"<p mirror='HORZ'/>", 720, 576, "GRWB"},
        {"<p mirror='vert'/>", 720, 576, "BWRG"},
        {"<p mirror='nonsense' rotate='up'/>", 720, 576, "RGBW"},
        {"<p rotate='right'/>", 576, 720, "BRWG"},
        {"<p rotate='left'/>", 576, 720, "GWRB"},
        {"<p mirror='horz' rotate='right'/>", 576, 720, "WGBR"},    // mirrored before it is turned
        {"<p crop='0,0,50%,0'/>", 360, 576, "RRBB"},
        {"<p crop='10%'/>", 576, 460, "RGBW"},
        {"<p crop='16:8'/>", 688, 560, "RGBW"},
        {"<p crop=' 16'/>", 688, 544, "RGBW"},
        {"<p crop='15.8'/>", 688, 544, "RGBW"},
        {"<p crop='0'/>", 720, 576, "RGBW"},
        {"<p crop='-20, 9999'/>", 720, 576, "RGBW"},
    };
    for (const auto& c : cases) {
        const FramePtr frame = MakeFrame(source);
        FramePtr flipped, transformed;
        // Without a target the size follows from the source and the options alone, so both
        // functions must give the same picture.
        ASSERT_EQ(FlipConvert(frame.Get(), nullptr, nullptr, 2, Options(c.options), flipped.Put()), S_OK);
        ASSERT_EQ(TransformFrameGeometry(frame.Get(), nullptr, Options(c.options), transformed.Put()), S_OK);
        for (IZFFrame_I* result : {flipped.Get(), transformed.Get()}) {
            const TestPicture shown = Show(result);
            EXPECT_EQ(shown.props.nWidth, c.width) << c.options;
            EXPECT_EQ(shown.props.nHeight, c.height) << c.options;
            EXPECT_EQ(nolvaret::Quarters(shown), c.seen) << c.options;
            int32_t audioBytes = 0;
            result->FrameAudioGetBytes(&audioBytes, nullptr);
            EXPECT_EQ(audioBytes, 7680) << c.options;
        }
        // The source frame has to keep its picture, so neither function may work in the source's
        // own memory.
        EXPECT_EQ(Show(frame.Get()).bytes, source.bytes) << c.options;
    }
}

TEST_F(FlipConvertTest, CropFillsTheOutput) {
    TestPicture source(Props(eZFCC_UYVY, 1920, 1080, eZI_Progressive, 16, 9));
    FillImage(source.View(), 0);
    // The black border left around the white is 192 columns and 108 rows wide, just the 10% that
    // the crop takes off. Black in the output would therefore come from beyond the crop.
    FillImage(RegionView(source.View(), {192, 108, 1728, 972}), 0xFFFFFFFF);
    FramePtr result;
    ASSERT_EQ(FlipConvert(MakeFrame(source).Get(), nullptr, &source.props, 2, Options("<p crop='10%'/>"), result.Put()),
              S_OK);
    TestPicture shown = Show(result.Get());
    ASSERT_EQ(shown.props.nWidth, 1920);
    // The corners and edges matter most, because a filter that reaches past the crop would mix in
    // black there and pull the luma below 235.
    for (int x : {0, 960, 1919})
        for (int y : {0, 540, 1079}) EXPECT_NEAR(shown.Luma(x, y), 235, 1) << x << ", " << y;
}

TEST_F(FlipConvertTest, TargetFormatTimeAndSide) {
    const TestPicture source = Quarters(720, 576, eZI_Field1First);
    struct {
        Z_VID_PROPS target;
        int field;
        const char *options, *seen;
    } cases[] = {
        {Props(eZFCC_UYVY, 1920, 1080, eZI_Field1First), 2, "<p/>", "RGBW"},
        {Props(eZFCC_ARGB32, 1280, -720), 1, "<p/>", "RGBW"},
        {Props(eZFCC_ARGB32, 1280, 720), 2, "<p mirror='horz'/>", "GRWB"},
        {Props(eZFCC_RGB32, 720, 576, eZI_Field1First), 2, "<p/>", "RGBW"},
        {Props(eZFCC_v210, 720, 576, eZI_Field1First), 2, "<p mirror='vert'/>", "BWRG"},
        {Props(eZFCC_NV12, 640, 480), 0, "<p rotate='right'/>", "BRWG"},
    };
    for (const auto& c : cases) {
        FramePtr result;
        ASSERT_EQ(FlipConvert(MakeFrame(source).Get(), nullptr, &c.target, c.field, Options(c.options), result.Put()),
                  S_OK);
        FrameContent content;
        ASSERT_EQ(content.Read(result.Get()), S_OK);
        EXPECT_EQ(content.props.vidProps.fccType, c.target.fccType);
        EXPECT_EQ(content.props.vidProps.nWidth, c.target.nWidth);
        // The sign counts too: a target of -720 rows must give a frame of -720, while the quarters
        // below still read the right way up.
        EXPECT_EQ(content.props.vidProps.nHeight, c.target.nHeight) << Name(c.target.fccType);
        EXPECT_EQ(content.time.rtStartTime, 1000);
        EXPECT_EQ(nolvaret::Quarters(Show(result.Get())), c.seen) << Name(c.target.fccType) << c.options;
    }
}

// The first field is white, the second one black.
TEST_F(FlipConvertTest, TurnedFieldsStayInOrder) {
    TestPicture source(eZFCC_UYVY, 64, 64, eZI_Field1First);
    // Turning makes columns out of rows, so the fields have to be turned one by one. A turn of the
    // whole frame would leave white and black columns side by side in both fields.
    FillImage(FieldView(source.View(), 0), 0xFFFFFFFF);
    FillImage(FieldView(source.View(), 1), 0);
    // With field 2 the order in time is kept, not the rows: white comes first, so it goes to the
    // even rows for eZI_Field1First and to the odd rows for eZI_Field2First. A progressive target
    // has room for one moment and gets the first field. Fields 0 and 1 pick one field outright,
    // which fills all rows with white or with black.
    struct {
        eZInterlace target;
        int field;
        int evenRows, oddRows;
    } cases[] = {
        {eZI_Field1First, 2, 235, 16},  {eZI_Field2First, 2, 16, 235}, {eZI_Progressive, 2, 235, 235},
        {eZI_Progressive, 0, 235, 235}, {eZI_Progressive, 1, 16, 16},
    };
    for (const auto& c : cases) {
        const Z_VID_PROPS target = Props(eZFCC_UYVY, 64, 64, c.target);
        FramePtr result;
        ASSERT_EQ(FlipConvert(MakeFrame(source).Get(), nullptr, &target, c.field, Options("<p rotate='left'/>"),
                              result.Put()),
                  S_OK);
        TestPicture shown = Show(result.Get());
        EXPECT_EQ(shown.props.eInterlace, c.target);
        EXPECT_NEAR(shown.Luma(30, 30), c.evenRows, 1) << c.target << " " << c.field;
        EXPECT_NEAR(shown.Luma(30, 31), c.oddRows, 1) << c.target << " " << c.field;
    }
}

TEST_F(FlipConvertTest, TwoFramesBecomeFields) {
    TestPicture white(eZFCC_UYVY, 64, 32);
    FillImage(white.View(), 0xFFFFFFFF);
    // The odd rows come first in time here, so they take the first frame, white, and the even rows
    // take the second.
    const Z_VID_PROPS target = Props(eZFCC_UYVY, 64, 32, eZI_Field2First);
    // With 128 the second frame is 128 by 64 and must be scaled down to the target before it is
    // woven with the first.
    for (int width : {64, 128}) {
        TestPicture black(eZFCC_UYVY, width, width / 2);
        FillImage(black.View(), 0);
        FramePtr result;
        ASSERT_EQ(FlipConvert(MakeFrame(white).Get(), MakeFrame(black).Get(), &target, 2, {}, result.Put()), S_OK);
        TestPicture woven = Show(result.Get());
        for (int y = 0; y < 32; ++y) EXPECT_EQ(woven.Luma(9, y), y % 2 ? 235 : 16) << width << ", " << y;
    }
}

TEST_F(FlipConvertTest, APictureHasTheSameRowsAloneAndAsTwoFields) {
    const struct {
        const char* name;
        eZFCC format;
        int32_t width, height;
        const char* options;
    } cases[] = {
        {"larger", eZFCC_UYVY, 1280, 720, ""},
        {"larger, fast", eZFCC_UYVY, 1280, 720, "scaling_quality='1'"},
        {"larger, soft", eZFCC_UYVY, 1280, 720, "scaling_quality='18'"},
        {"cropped and mirrored", eZFCC_UYVY, 1280, 720, "crop='10%' mirror='vert'"},
        {"smaller", eZFCC_UYVY, 2560, 1440, ""},
        {"a little wider", eZFCC_UYVY, 2048, 1080, ""},
        {"chroma of half the rows", eZFCC_YV12, 1920, 1080, ""},
    };
    for (const auto& c : cases)
        for (eZInterlace order : {eZI_Field1First, eZI_Field2First}) {
            SCOPED_TRACE(c.name);
            TestPicture film(c.format, c.width, c.height);
            FillImage(film.View(), 0xFF204060);
            // A flat area would look the same after different filters; narrow lines do not. As 51
            // is odd, the two lines start on rows of different parity, for example 360 and 411 in
            // a picture of 720 rows.
            for (int top : {c.height / 2, c.height / 2 + 51})    // thin lines, as of a title
                FillImage(RegionView(film.View(), {200, top, 1000, top + 2}), 0xFFFFFFFF);
            const FramePtr frame = MakeFrame(film);
            const Z_VID_PROPS target = Props(eZFCC_UYVY, 1920, 1080, order);
            const PictureOptions options = Options(("<p " + std::string(c.options) + "/>").c_str());
            FramePtr alone, woven;
            ASSERT_EQ(FlipConvert(frame.Get(), nullptr, &target, -1, options, alone.Put()), S_OK);
            // The same frame for both fields is still one picture, so weaving must give the same
            // bytes as the single call, in either field order.
            ASSERT_EQ(FlipConvert(frame.Get(), frame.Get(), &target, -1, options, woven.Put()), S_OK);
            EXPECT_TRUE(Show(alone.Get()).bytes == Show(woven.Get()).bytes) << order;
        }
}

TEST_F(FlipConvertTest, KnowsFieldsOfLargerPictures) {
    const FramePtr frame = MakeFrame(Quarters(64, 32, eZI_Field1First));
    EXPECT_EQ(FrameVideoRefState(frame.Get()), VideoRef::None);
    for (int field : {1, 2}) {
        ComPtr<IZFrame> cut;
        ASSERT_EQ(frame->FrameCut(cut.Put(), field, nullptr), S_OK);
        // Starting from -1 shows that the offset 0 of the first field was really written.
        int32_t offset = -1;
        EXPECT_EQ(FrameVideoRefState(cut.Get(), &offset), VideoRef(field));
        // A row of 64 UYVY pixels has 128 bytes, so the first field starts at 0 and the second one
        // row later, at 128.
        EXPECT_EQ(offset, (field - 1) * 128);
    }
}

TEST(PictureOptions, UnknownWordsCountAsNone) {
    PropertyTree tree;
    tree.ParseText("<p mirror='' rotate='sideways' crop='8' scaling_quality='auto'/>");
    const PictureOptions options = ReadPictureOptions(tree.GetPropsNode());
    EXPECT_FALSE(options.mirror);
    EXPECT_FALSE(options.rotate);
    EXPECT_EQ(options.crop, "8");
    // 'auto' reads as 0, while a missing attribute gives 2, so leaving the attribute out is not
    // the same request as 'auto'.
    EXPECT_EQ(options.scalingQuality, 0);
    EXPECT_EQ(ReadPictureOptions({}).scalingQuality, 2);
}

}    // namespace
}    // namespace nolvaret
