// Cuts, fields and conversions: the right pixels at the right place.
#include "formats/VideoFormats.h"
#include "tests/frames/FrameTools.h"

namespace nolvaret::test {
namespace {

// Paints pictures whose colours tell the place, sends them through clones, cuts, new records and
// conversions, and compares each place with the colour that belongs there. ExpectSeen is the usual
// end of that path: it reads a frame through Seen, as rows from the top whatever the format, and
// allows a tolerance for rounding and shared chroma. The formats listed here are the ones that a
// picture must survive, packed and planar, with 8 and 10 bits.
constexpr eZFCC kFormats[] = {eZFCC_UYVY, eZFCC_HDYC, eZFCC_YUY2, eZFCC_YVYU,  eZFCC_v210,  eZFCC_r210,
                              eZFCC_NV12, eZFCC_I420, eZFCC_YV12, eZFCC_RGB24, eZFCC_RGB32, eZFCC_ARGB32};

// Smooth in both directions, so that shared chroma hardly shows; every place has its own colour.
uint32_t Gradient(int x, int y) {
    // The parts must stay within a byte. At 48 x 32, the largest picture used, red ends at 228,
    // green at 45 and blue at 216. Beyond 54 columns or 41 rows they would run over into each
    // other.
    return 0xFF000000 | uint32_t(40 + 4 * x) << 16 | uint32_t(200 - 5 * y) << 8 | uint32_t(60 + 2 * (x + y));
}

void ExpectSeen(const FramePtr& frame, int width, int height, const std::function<uint32_t(int x, int y)>& colour,
                int tolerance) {
    const auto rows = Seen(frame);
    // ASSERT leaves this function before a row that isn't there is read. The calling test still
    // goes on.
    ASSERT_EQ(rows.size(), size_t(height));
    ASSERT_EQ(rows[0].size(), size_t(width));
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            ASSERT_LE(Difference(rows[size_t(y)][size_t(x)], colour(x, y)), tolerance) << x << ", " << y;
}

TEST(Picture, SurvivesEveryPixelFormat) {
    for (auto [width, height] : {std::pair(48, 32), {37, 23}, {2, 2}, {1, 1}}) {
        FramePtr frame = Paint(width, height, Gradient);
        for (eZFCC format : kFormats) {
            SCOPED_TRACE(testing::Message() << std::hex << format << std::dec << " " << width << " x " << height);
            ComPtr<IZFrame> clone;
            // A refusal is accepted just for odd sizes, where the shared chroma of a format
            // doesn't come out even; it has to leave no clone behind.
            if (FAILED(frame->FrameClone(clone.Put(), eZFC_Reference, format))) {
                EXPECT_EQ(clone.Get(), nullptr);
                EXPECT_TRUE(width % 2 || height % 2);    // whole groups can always be converted
                continue;
            }
            EXPECT_EQ(PropsOf(clone.As<IZFFrame_I>()).vidProps.fccType, format);
            // Chroma shared by neighbours is an average of slightly different colours, hence the
            // wide tolerance of 11.
            ExpectSeen(clone.As<IZFFrame_I>(), width, height, Gradient, 11);
        }
    }
}

TEST(Picture, ChangesOnlyItsNameWhereTheBytesAreTheSame) {
    struct {
        eZFCC from, to;
        bool shared;
    } cases[] = {{eZFCC_UYVY, eZFCC_HDYC, true},
                 {eZFCC_HDYC, eZFCC_UYVY, true},
                 {eZFCC_RGB32, eZFCC_ARGB32, true},
                 {eZFCC_ARGB32, eZFCC_RGB32, false},
                 {eZFCC_UYVY, eZFCC_YUY2, false}};
    for (const auto& c : cases) {
        FramePtr frame = MakeFrame(Props(c.from, 16, 8));
        FramePtr clone = Clone(frame, eZFC_Reference, c.to);
        EXPECT_EQ(PropsOf(clone).vidProps.fccType, c.to);
        // The same identity means that no bytes were copied or converted. RGB32 may simply be
        // renamed ARGB32, but not the reverse, because the alpha has to be worked into the colours
        // first.
        EXPECT_EQ(IdOf(clone) == IdOf(frame), c.shared) << c.from << " " << c.to;
    }
    // What was transparent is black without alpha.
    FramePtr clear = Clone(Paint(2, 2, [](int, int) { return 0u; }), eZFC_Reference, eZFCC_RGB32);
    EXPECT_EQ(Seen(clear)[0][0], 0xFF000000);
}

TEST(Picture, RowsLieAsAskedFor) {
    FramePtr topDown = Paint(8, 8, Gradient);
    // The flag asks for rows from the bottom up, which the record shows as a positive height. The
    // picture seen stays the same to the last bit.
    FramePtr bottomUp = Clone(topDown, eZFC_Reference | eZFC_BottomTop_ARGB);
    EXPECT_EQ(PropsOf(topDown).vidProps.nHeight, -8);
    EXPECT_EQ(PropsOf(bottomUp).vidProps.nHeight, 8);
    ExpectSeen(bottomUp, 8, 8, Gradient, 0);
    EXPECT_EQ(PropsOf(Clone(bottomUp, eZFC_Full)).vidProps.nHeight, 8);    // not converted: as it was
    FramePtr yuv = Clone(topDown, eZFC_Reference, eZFCC_UYVY);
    EXPECT_EQ(PropsOf(yuv).vidProps.nHeight, 8);
    // YUV has a positive height though it comes from a picture stored from the top down, so the
    // sign says nothing here. Conversion to RGB gives top-down rows unless the flag asks
    // otherwise.
    EXPECT_EQ(PropsOf(Clone(yuv, eZFC_Full, eZFCC_RGB24)).vidProps.nHeight, -8);
    EXPECT_EQ(PropsOf(Clone(yuv, eZFC_Full | eZFC_BottomTop_ARGB, eZFCC_RGB24)).vidProps.nHeight, 8);
}

TEST(Picture, RecordDoesNotTurnItOver) {
    FramePtr frame = Paint(8, 8, Gradient);
    Z_AV_PROPS props = PropsOf(frame);
    // Just the sign changes, which read literally would turn the rows over. The call succeeds and
    // the picture still stands upright.
    props.vidProps.nHeight = 8;
    EXPECT_EQ(frame->FrameAVPropsSet(&props), S_OK);
    ExpectSeen(frame, 8, 8, Gradient, 0);
}

TEST(Picture, CutShowsThePartThatWasAskedFor) {
    // Edges move inwards to whole groups of pixels. UYVY shares chroma between 2 columns, so 3 to
    // 11 becomes 4 to 10; v210 packs 6, so 7 becomes 12 and 31 becomes 30. Interlaced pictures
    // start and end on even rows, 5 to 11 becoming 6 to 10, which keeps the fields in order. Parts
    // outside the picture are clipped first.
    struct {
        eZFCC format;
        eZInterlace interlace;
        Z_RECT asked, shown;
    } cases[] = {
        {eZFCC_ARGB32, eZI_Progressive, {3, 5, 10, 11}, {3, 5, 10, 11}},
        {eZFCC_ARGB32, eZI_Progressive, {-5, -5, 10, 100}, {0, 0, 10, 32}},
        {eZFCC_Default, eZI_Progressive, {3, 5, 10, 11}, {3, 5, 10, 11}},    // bottom-up
        {eZFCC_Default, eZI_Field1First, {3, 5, 10, 11}, {3, 6, 10, 10}},
        {eZFCC_UYVY, eZI_Progressive, {3, 5, 11, 11}, {4, 5, 10, 11}},
        {eZFCC_UYVY, eZI_Field1First, {3, 5, 11, 11}, {4, 6, 10, 10}},
        {eZFCC_v210, eZI_Progressive, {7, 5, 48, 11}, {12, 5, 48, 11}},
        {eZFCC_v210, eZI_Progressive, {6, 5, 31, 11}, {6, 5, 30, 11}},
        {eZFCC_I420, eZI_Progressive, {3, 5, 11, 11}, {4, 6, 10, 10}},
        {eZFCC_NV12, eZI_Progressive, {3, 5, 48, 32}, {4, 6, 48, 32}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.format);
        // The default format is zero and here stands for RGB with the rows from the bottom up,
        // where a cut has to count from the other end.
        const uint32_t kind = c.format ? eZFC_Reference : eZFC_Reference | eZFC_BottomTop_ARGB;
        FramePtr frame = Clone(Paint(48, 32, Gradient, c.interlace), kind, c.format);
        frame->FrameAudioSet_I(100, nullptr);
        FramePtr cut = Cut(frame, -1, &c.asked);
        ASSERT_TRUE(cut);
        ExpectSeen(
            cut, c.shown.nRight - c.shown.nLeft, c.shown.nBottom - c.shown.nTop,
            [&](int x, int y) { return Gradient(x + c.shown.nLeft, y + c.shown.nTop); }, 9);
        int32_t size;
        cut->FrameAudioGetBytes(&size, nullptr);
        EXPECT_EQ(size, 100);
        // The cut may point into the larger picture, with its long rows; the full clone has memory
        // of its own and must show the same.
        ExpectSeen(
            Clone(cut, eZFC_Full), c.shown.nRight - c.shown.nLeft, c.shown.nBottom - c.shown.nTop,
            [&](int x, int y) { return Gradient(x + c.shown.nLeft, y + c.shown.nTop); }, 9);
    }
    FramePtr frame = Paint(48, 32, Gradient);
    // Beyond the right edge, without width, and with its corners swapped: nothing is left of
    // these, and they are refused instead of being put right.
    for (Z_RECT nothing : {Z_RECT{48, 0, 60, 10}, Z_RECT{10, 10, 10, 20}, Z_RECT{20, 20, 10, 10}}) {
        ComPtr<IZFrame> cut;
        EXPECT_EQ(frame->FrameCut(cut.Put(), -1, &nothing), E_INVALIDARG);
        EXPECT_EQ(cut.Get(), nullptr);
    }
}

// By its size alone a band counts as SD.
TEST(Picture, APartOfAnHdPictureKeepsItsColours) {
    const uint32_t colour = 0xFFC8283C;
    const FramePtr whole = Paint(1280, 720, [=](int, int) { return colour; }, eZI_Field1First);
    // A band of 384 rows, a block of 96 x 96 and a single field would all pass for SD and get the
    // other colour matrix. The edges are multiples of 6, so v210 moves none of the columns at 96
    // and 192.
    for (eZFCC format : kFormats)
        for (const auto& [field, part] :
             {std::pair(-1, Z_RECT{0, 96, 1280, 480}), {-1, Z_RECT{96, 96, 192, 192}}, {1, Z_RECT{0, 0, 1280, 720}}}) {
            const FramePtr cut = Cut(Clone(whole, eZFC_Full, format), field, &part);
            for (const FramePtr& shown : {cut, Clone(cut, eZFC_Full)})
                EXPECT_LE(Difference(Seen(shown)[20][20], colour), 5)
                    << std::hex << format << std::dec << ", " << part.nRight << ", field " << field;
        }
}

TEST(Picture, CutKeepsTheShapeOfItsPixels) {
    Z_AV_PROPS props = Props(eZFCC_UYVY, 720, 576, eZI_Field1First);
    props.vidProps.nAspectX = 16;
    props.vidProps.nAspectY = 9;
    FramePtr frame = MakeFrame(props);
    Z_VID_PROPS field = PropsOf(Cut(frame, 1)).vidProps;
    EXPECT_EQ(field.nHeight, 288);
    // Twice the 1440 bytes of a UYVY row: the field stays in place within the frame and skips the
    // rows of the other one.
    EXPECT_EQ(field.nRowBytes, 2880);
    EXPECT_EQ(field.eInterlace, eZI_Progressive);
    EXPECT_EQ(field.eVideoFormat, eZVF_Custom);
    // Half the rows cover the same screen, so the shape stays 16:9, while half the width below
    // makes it 8:9.
    EXPECT_NEAR(GetVideoAspectRatio(&field), 16.0 / 9, 1e-3);
    const Z_RECT half{0, 0, 360, 576};
    Z_VID_PROPS part = PropsOf(Cut(frame, -1, &half)).vidProps;
    EXPECT_NEAR(GetVideoAspectRatio(&part), 8.0 / 9, 1e-3);
}

TEST(Picture, FieldOneIsTheOneShownFirst) {
    auto stripes = [](int, int y) { return y % 2 ? 0xFFC0C0C0 : 0xFF404040; };
    for (eZInterlace interlace : {eZI_Field1First, eZI_Field2First})
        for (eZFCC format : {eZFCC_UYVY, eZFCC_v210, eZFCC_I420, eZFCC_ARGB32, eZFCC_Default}) {
            SCOPED_TRACE(testing::Message() << interlace << " " << std::hex << format);
            // The last one lies bottom-up.
            FramePtr frame = Clone(Paint(48, 16, stripes, interlace),
                                   format ? eZFC_Reference : eZFC_Reference | eZFC_BottomTop_ARGB, format);
            frame->FrameDataSet(0x38303643, 4, "abcd");
            // Field 1 is the first in time, not the upper one. Even rows are dark and odd ones
            // light, so with eZI_Field2First field 1 has to be light: (1 == 2) != true gives an
            // odd row.
            const bool oddFirst = interlace == eZI_Field2First;
            for (int field : {1, 2}) {
                FramePtr cut = Cut(frame, field);
                ExpectSeen(cut, 48, 8, [&](int, int) { return stripes(0, (field == 2) != oddFirst); }, 3);
                EXPECT_EQ(cut->FrameDataGet(0x38303643, nullptr, nullptr), S_OK);
            }
        }
}

TEST(Picture, DeinterlacingLeavesOneField) {
    auto stripes = [](int, int y) { return y % 2 ? 0xFFC0C0C0 : 0xFF404040; };
    FramePtr frame = Clone(Paint(48, 16, stripes, eZI_Field1First), eZFC_Full, eZFCC_UYVY);
    // Shares the picture before it is changed, to show that deinterlacing one frame leaves the
    // other's stripes alone.
    FramePtr other = Clone(frame, eZFC_Reference);
    const Z_AV_PROPS old = PropsOf(frame);
    Z_AV_PROPS first{};
    first.vidProps.eInterlace = eZI_DeinterlaceF1;
    EXPECT_EQ(frame.As<IZFFrame>()->ZFAVPropsSet(&first, nullptr), S_OK);
    // The mode is carried out on the picture and not stored, so the record still names the field
    // order. Writing the old record back doesn't undo it either.
    EXPECT_EQ(PropsOf(frame).vidProps.eInterlace, eZI_Field1First);
    EXPECT_EQ(frame->FrameAVPropsSet(&old), S_OK);
    EXPECT_EQ(PropsOf(frame).vidProps.nHeight, 16);
    ExpectSeen(frame, 48, 16, [](int, int) { return 0xFF404040; }, 3);
    ExpectSeen(other, 48, 16, stripes, 3);

    first = old;
    // The same by a full record and the other call. Field 2 holds the odd rows here, so the light
    // ones fill the picture.
    first.vidProps.eInterlace = eZI_DeinterlaceF2;
    EXPECT_EQ(other->FrameAVPropsSet(&first), S_OK);
    ExpectSeen(other, 48, 16, [](int, int) { return 0xFFC0C0C0; }, 3);
}

TEST(Picture, IsFittedIntoAnotherFormat) {
    FramePtr frame = Paint(64, 32, [](int, int) { return 0xFFFFFFFF; });
    frame->FrameAudioSet_I(10, nullptr);
    frame.As<IZFSideData>()->ZFStrSet(u"text", u"kept");
    Z_AV_PROPS target = Props(eZFCC_UYVY, 64, 64);
    // 64 x 32 in 64 x 64 leaves 32 rows over, 16 above and 16 below. Row 2 lies in the upper bar
    // and must be black; row 32 is in the picture and stays white.
    target.vidProps.eScaleType = eZST_LetterBox;
    ComPtr<IZFFrame> converted;
    ASSERT_EQ(frame.As<IZFFrame>()->ZFConvert(converted.Put(), &target), S_OK);
    const auto rows = Seen(converted.As<IZFFrame_I>());
    ASSERT_EQ(rows.size(), 64u);
    EXPECT_LE(Difference(rows[2][32], 0xFF000000), 3);
    EXPECT_LE(Difference(rows[32][32], 0xFFFFFFFF), 3);
    ZF_FRAME_INFO info;
    converted->ZFAllGet(&info);
    EXPECT_EQ(info.cbAudio, 10);
    EXPECT_EQ(info.nStringsCount, 1);
    EXPECT_EQ(info.avProps.vidProps.fccType, eZFCC_UYVY);

    ComPtr<IZFFrame> again;
    ASSERT_EQ(converted->ZFConvert(again.Put(), &target), S_OK);
    // A frame that already matches the target is handed on with the same picture, without another
    // conversion.
    EXPECT_EQ(IdOf(again.As<IZFFrame_I>()), IdOf(converted.As<IZFFrame_I>()));    // fits already
}

}    // namespace
}    // namespace nolvaret::test
