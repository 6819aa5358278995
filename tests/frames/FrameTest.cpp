// Records, times, clones and what frames share.
#include <atomic>
#include <numeric>
#include <thread>

#include "tests/frames/FrameTools.h"

namespace nolvaret::test {
namespace {

// Checks what a frame promises to those who share it: when two frames have the same picture
// identity, what each kind of clone takes along, which records a frame accepts, and how long its
// memory lasts. A test makes a frame with MakeFrame, Paint or the factory, changes it, and looks
// at it again through clones, PropsOf or ZFAllGet. The tests with threads and with raw addresses
// depend on their order of calls, since they drop or replace one owner while another still uses
// the picture.
constexpr uint32_t kC608 = 0x38303643;

TEST(Frame, HasAnIdentityForWhatItShows) {
    FramePtr frame = Paint(16, 8, [](int x, int y) { return 0xFF000000 + uint32_t(x * 10 + y); }, eZI_Field1First);
    const int64_t id = IdOf(frame);
    EXPECT_NE(id, 0);
    EXPECT_EQ(IdOf(Clone(frame, eZFC_Reference)), id);
    EXPECT_EQ(IdOf(Clone(Clone(frame, eZFC_VideoRef), eZFC_Reference)), id);
    // A clone of the properties alone has no picture, and 0 stands for that.
    EXPECT_EQ(IdOf(Clone(frame, eZFC_Props)), 0);

    const Z_RECT part{2, 2, 8, 6};
    // Each of these has a picture of its own: a copy, either field, a part, another format.
    // Sharing the identity would let one pass for another.
    std::vector<int64_t> others{IdOf(Clone(frame, eZFC_Full)), IdOf(Cut(frame, 1)), IdOf(Cut(frame, 2)),
                                IdOf(Cut(frame, -1, &part)), IdOf(Clone(frame, eZFC_Reference, eZFCC_UYVY))};
    uint8_t* pixels;
    frame->FrameVideoGetBytes(nullptr, &pixels);
    // The picture is let go before one of the same size is made, so the allocator may give out the
    // same memory again. An identity taken from the address would then come back.
    frame.Reset();
    FramePtr next = Paint(16, 8, [](int, int) { return 0xFF000000; });
    uint8_t* nextPixels;
    next->FrameVideoGetBytes(nullptr, &nextPixels);
    others.push_back(IdOf(next));
    others.push_back(id);
    // Equal values become neighbours, which is what std::unique needs to find a repeated identity
    // anywhere in the list.
    std::sort(others.begin(), others.end());
    EXPECT_EQ(std::unique(others.begin(), others.end()), others.end());
}

TEST(Frame, CutAgainHasTheSameIdentity) {
    FramePtr frame = Paint(16, 8, [](int, int) { return 0xFF123456; });
    const Z_RECT part{2, 2, 8, 6};
    // Two cuts made separately agree because they show the same part of the same picture.
    EXPECT_EQ(IdOf(Cut(frame, -1, &part)), IdOf(Cut(frame, -1, &part)));
    // Without a field or rectangle the cut is the whole picture, so it keeps the identity.
    EXPECT_EQ(IdOf(Cut(frame, -1)), IdOf(frame));
}

TEST(Frame, CloneTakesWhatItsKindSays) {
    Z_AV_PROPS props = Props(eZFCC_UYVY, 16, 8);
    props.audProps = Sound(2);
    // 10 samples of 2 channels with 2 bytes each are the 40 bytes of sound expected below. UYVY
    // has 2 bytes per pixel, so the picture is 16 * 2 * 8 = 256 bytes.
    FramePtr frame = MakeFrame(props, nullptr, 10);
    const Z_TIME time{100, 200, {1, 2, 3, 4, eZTCF_Rate_25, 0}, eZFF_Live};
    frame->FrameTimeSet(&time);
    frame->FrameDataSet(kC608, 4, "\x80\x80\x20\x20");
    auto sideData = frame.As<IZFSideData>();
    sideData->ZFStrSet(u"SCTE-35", u"cue");
    sideData->ZFObjSet(u"mask", Paint(2, 2, [](int, int) { return ~0u; }).Get());

    // The table covers what depends on the kind. Times, properties and the data stored under kC608
    // are checked without a condition, as they go along with every kind listed, even eZFC_Props.
    struct {
        uint32_t kind;
        bool picture, sound, text, object;
    } cases[] = {{eZFC_Props, false, false, false, false},
                 {eZFC_VideoRef, true, false, false, false},
                 {eZFC_VideoRef_Audio, true, true, false, false},
                 {0x302, true, false, true, true},
                 {eZFC_Full, true, true, true, true},
                 {eZFC_Reference, true, true, true, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kind);
        FramePtr clone = Clone(frame, c.kind);
        ZF_FRAME_INFO info;
        clone.As<IZFFrame>()->ZFAllGet(&info);
        EXPECT_EQ(info.cbVideo, c.picture ? 16 * 2 * 8 : 0);
        EXPECT_EQ(info.lpVideo != 0, c.picture);
        EXPECT_EQ(info.cbAudio, c.sound ? 40 : 0);
        EXPECT_EQ(info.nAudioSamples, c.sound ? 10 : 0);
        EXPECT_EQ(info.nStringsCount, c.text);
        EXPECT_EQ(info.nObjectsCount, c.object);
        EXPECT_EQ(info.time.rtEndTime, 200);
        EXPECT_EQ(info.avProps.vidProps.nWidth, 16);
        int32_t size = 0;
        const uint8_t* captions = nullptr;
        EXPECT_EQ(clone->FrameDataGet(kC608, &size, &captions), S_OK);
        EXPECT_EQ(size, 4);
        EXPECT_EQ(captions[2], 0x20);
    }
}

TEST(Frame, RecordKeepsWhatDescribesTheBytes) {
    ComPtr<IZFFrame> plain;
    // 320 bytes for 8 rows leave room for 40 a row, where 16 pixels of UYVY need 32.
    ASSERT_EQ(Factory()->ZFFrameCreatePlain(40 * 8, plain.Put()), S_OK);
    FramePtr frame = plain.As<IZFFrame_I>();
    Z_AV_PROPS props = Props(eZFCC_UYVY, 16, 8);
    props.vidProps.nRowBytes = 40;    // the first record says how the rows lie
    ASSERT_EQ(frame->FrameAVPropsSet(&props), S_OK);

    // The bytes already lie in rows of 40, so a later record can't say 32. It is accepted, but
    // this field stays as it was.
    props.vidProps.nRowBytes = 32;
    props.vidProps.fccType = eZFCC_HDYC;    // the same bytes
    props.vidProps.dblRate = 50;
    EXPECT_EQ(frame->FrameAVPropsSet(&props), S_OK);
    EXPECT_EQ(PropsOf(frame).vidProps.nRowBytes, 40);
    EXPECT_EQ(PropsOf(frame).vidProps.fccType, eZFCC_HDYC);
    EXPECT_EQ(PropsOf(frame).vidProps.dblRate, 50);
    // YUY2 orders its bytes differently and would make the same memory show something else. The
    // call succeeds and the format stays.
    props.vidProps.fccType = eZFCC_YUY2;
    EXPECT_EQ(frame->FrameAVPropsSet(&props), S_OK);
    EXPECT_EQ(PropsOf(frame).vidProps.fccType, eZFCC_HDYC);

    // At 40 bytes a row, 16 rows need 640 bytes of the 320. A width of 24 needs 48 bytes, more
    // than a row has. The last two sizes would overflow 32 bit arithmetic, and INT32_MIN has no
    // positive counterpart.
    struct {
        int width, height;
    } tooLarge[] = {{16, 16}, {24, 8}, {-16, 8}, {1 << 30, 1 << 30}, {16, INT32_MIN}};
    for (auto [width, height] : tooLarge) {
        props.vidProps.nWidth = width;
        props.vidProps.nHeight = height;
        // A rate unlike the stored 50 shows whether a refused record was applied in part.
        props.vidProps.dblRate = 60;
        EXPECT_EQ(frame->FrameAVPropsSet(&props), E_INVALIDARG) << width << " x " << height;
    }
    EXPECT_EQ(PropsOf(frame).vidProps.nHeight, 8);
    EXPECT_EQ(PropsOf(frame).vidProps.dblRate, 50);
}

TEST(Frame, RecordWithoutAFormatChangesOnlyWhatItNames) {
    Z_AV_PROPS props = Props(eZFCC_UYVY, 16, 8);
    props.audProps = Sound(2);
    props.vidProps.nAspectX = 4;
    props.vidProps.nAspectY = 3;
    FramePtr frame = MakeFrame(props, nullptr, 10);
    // With everything at zero, the record names no format, so its zeros mean "leave as it is" and
    // not a width of 0 or no sound.
    Z_AV_PROPS change{};
    change.vidProps.eScaleType = eZST_Crop;
    EXPECT_EQ(frame.As<IZFFrame>()->ZFAVPropsSet(&change, nullptr), S_OK);
    const Z_AV_PROPS now = PropsOf(frame);
    EXPECT_EQ(now.vidProps.eScaleType, eZST_Crop);
    EXPECT_EQ(now.vidProps.nAspectX, 4);
    EXPECT_EQ(now.vidProps.nWidth, 16);
    EXPECT_EQ(now.audProps.nChannels, 2);
}

TEST(Frame, ThereIsNoNegativeWidth) {
    // A negative height has a meaning, rows from the top down; a negative width has none and is
    // refused when the frame is made.
    const Z_AV_PROPS props = Props(eZFCC_UYVY, -16, 8);
    ComPtr<IZFFrame> frame;
    EXPECT_EQ(Factory()->ZFFrameCreateFromMem(&props, nullptr, 0, nullptr, frame.Put(), nullptr), E_INVALIDARG);
}

TEST(Frame, PictureWithoutBytesKeepsItsRecord) {
    Z_AV_PROPS props = Props(eZFCC_HDYC, 1920, 1080);
    ComPtr<IZFFrame> frame;
    // With no bytes to contradict it, the frame takes any size as a mere description: 1920 x 1080
    // is kept while size and address of the picture stay 0.
    ASSERT_EQ(Factory()->ZFFrameCreatePlain(0, frame.Put()), S_OK);
    EXPECT_EQ(frame->ZFAVPropsSet(&props, nullptr), S_OK);
    ZF_FRAME_INFO info;
    frame->ZFAllGet(&info);
    EXPECT_EQ(info.avProps.vidProps.nWidth, 1920);
    EXPECT_EQ(info.cbVideo, 0);
    EXPECT_EQ(info.lpVideo, 0);
}

// Mixed up pictures or a write into shared memory would show here, and under the thread sanitizer.
TEST(Frame, ReadersKeepTheirPictureWhileOthersComeAndGo) {
    auto fill = [](uint32_t colour) { return Paint(64, 64, [&](int, int) { return colour; }); };
    FramePtr frame = fill(0xFF101010);
    std::atomic<bool> wrong{false};
    // The clone is captured by value, so the thread holds its own reference and doesn't touch
    // `frame`, which is reset meanwhile.
    std::thread reader([&, clone = Clone(frame, eZFC_Reference)] {
        for (int round = 0; round < 200; ++round)
            for (const auto& row : Seen(clone))
                for (uint32_t pixel : row) wrong = wrong | (pixel != 0xFF101010);
    });
    frame.Reset();
    // Pictures of the same size come and go at once, so memory released too early would soon be
    // painted over while the reader looks at it.
    for (uint32_t i = 0; i < 500; ++i) fill(0xFF000000 + i * 77);
    reader.join();
    EXPECT_FALSE(wrong);
}

TEST(Frame, CallsAreAtomic) {
    Z_AV_PROPS props = Props(eZFCC_UYVY, 16, 8);
    props.audProps = Sound(2);
    FramePtr frame = MakeFrame(props, nullptr, 10);
    std::atomic<bool> stop{false};
    std::thread writer([&] {
        for (int64_t i = 0; !stop; ++i) {
            // Start and end are the same number. A clone taken halfway through a change would show
            // two different ones.
            const Z_TIME time{i, i, {}, 0};
            frame->FrameTimeSet(&time);
            frame->FrameDataSet(kC608, 8, &i);
            frame->FrameAudioSet_I(40, nullptr);
        }
    });
    for (int round = 0; round < 2000; ++round) {
        Z_TIME time;
        Clone(frame, eZFC_Reference)->FrameTimeGet(&time);
        ASSERT_EQ(time.rtStartTime, time.rtEndTime);
    }
    // The writer loops until it sees this, so a join before it would not return.
    stop = true;
    writer.join();
}

TEST(Frame, AddressesLastAsLongAsTheFrame) {
    Z_AV_PROPS props = Props(eZFCC_UYVY, 16, 8);
    props.audProps = Sound(1);
    const int16_t samples[] = {1, 2, 3, 4};
    FramePtr frame = MakeFrame(props, nullptr, 4, samples);
    frame->FrameDataSet(kC608, 4, "abcd");
    uint8_t *sound, *picture;
    const uint8_t* captions;
    frame->FrameAllGet_I(nullptr, nullptr, nullptr, &sound, nullptr, &picture);
    frame->FrameDataGet(kC608, nullptr, &captions);
    // From here the picture, sound and data have a second owner, and the changes below must not
    // touch what it shares.
    FramePtr clone = Clone(frame, eZFC_Reference);
    frame->FrameAudioSet_I(8, nullptr);
    frame->FrameDataSet(kC608, 4, "efgh");
    frame.As<IZFFrame>()->ZFPrint(u"I", 4, nullptr, 0, u"bg-color=white");    // shared, so it gets new memory
    // The last other owner of the old memory goes. The addresses taken above must still hold,
    // because the frame they were asked from is alive.
    clone.Reset();
    EXPECT_EQ(reinterpret_cast<int16_t*>(sound)[3], 4);
    // Byte 1 of UYVY is the first luma, and 16 is black in limited range: the old picture, not the
    // one with the white background.
    EXPECT_EQ(picture[1], 16);
    EXPECT_EQ(captions[0], 'a');
}

}    // namespace
}    // namespace nolvaret::test
