/*
 * Drives the reader of picture files, plain colours and colour bars through its COM interfaces and
 * checks the frames that reach a receiver. The fixture writes options to a property tree, creates
 * the reader on it, gives it a target and formats, and opens it; frames flow once a receiver is
 * connected. They are put from another thread than the test's, so the tests synchronise by waiting
 * on the receiver or on promises. These waits have no time limit: a frame that doesn't come shows
 * as a hang, not as a failed check. Expected times are in units of 100 ns, so a frame at 25 per
 * second lasts 400'000.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <numbers>
#include <thread>

#include "audio/SampleRows.h"
#include "proptree/PropertyTree.h"
#include "proptree/XmlReader.h"
#include "readers/ImageTarget.h"
#include "readers/ReaderCreation.h"
#include "tests/readers/ReaderTools.h"

namespace nolvaret {
namespace {

// A reader as a file object uses it.
struct ImageReader {
    // Options, target and formats are all handed over before PackerOpen_I, so opening already
    // knows them. Its result is kept and not checked here, because some tests open targets that
    // must be refused.
    explicit ImageReader(const std::string& target, const char* options = "", const Z_AV_PROPS* wanted = nullptr) {
        ParseAttributes(owner.GetPropsNode("file"), options);
        EXPECT_EQ(CreateImageReader(owner.GetPropsNode(), &packer), S_OK);
        file = packer.As<IZFile>();
        file->FileNameSet(ToUtf16(target).c_str());
        if (wanted) {
            packer.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &wanted->vidProps);
            packer.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &wanted->audProps);
        }
        opened = packer->PackerOpen_I(nullptr);
    }
    ~ImageReader() { packer->PackerClose_I(); }

    void Connect() { packer->PackerReceiverSet_I(receiver.Get(), 0); }
    // The frame is returned by value and holds its own reference, so it may outlive the reader, as
    // it does where a test calls this on a temporary.
    Taken First() {
        Connect();
        return receiver->WaitFor(1)[0];
    }

    // Declared first and so destroyed last: the reader was created on a node of this tree, and the
    // pointers to the reader go before it does.
    PropertyTree owner;
    ComPtr<IZPacker_I> packer;
    ComPtr<IZFile> file;
    ComPtr<FrameReceiver> receiver = MakeObject<FrameReceiver>();
    HRESULT opened;
};

// With 0 channels the audio properties stay zeroed and only the video format is asked for.
Z_AV_PROPS Wanted(eZVideoFormat format, int32_t channels = 2) {
    Z_AV_PROPS wanted{};
    wanted.vidProps.eVideoFormat = format;
    if (channels) wanted.audProps = {channels, 48000, 16, 0};
    return wanted;
}

// An extension counts in either case, but only in the last part of a path, and a star rules the
// name out. A drawn name must have no slash. The beginning "colorbars" is enough for one:
// colorbars9 is Drawn although no such pattern exists, and ColoursArePixels shows what comes of
// it.
TEST(ImageTarget, KnowsItsKinds) {
    struct {
        const char* target;
        ImageKind want;
    } cases[] = {
        {"/a/b.PNG", ImageKind::PictureFile}, {"b.tga", ImageKind::PictureFile}, {"c:\\x.Jpeg", ImageKind::PictureFile},
        {"/a/b*.png", ImageKind::None},       {"/a/b.mp4", ImageKind::None},     {"/a.png/b", ImageKind::None},
        {"ColorBars-PAL", ImageKind::Drawn},  {"colorbars9", ImageKind::Drawn},  {"Red", ImageKind::Drawn},
        {"#F80", ImageKind::Drawn},           {"no colour", ImageKind::None},    {"", ImageKind::None},
        {"/a/colorbars-hd", ImageKind::None}, {"colorbars/a", ImageKind::None},
    };
    for (auto& c : cases) EXPECT_EQ(IsImageFileName(c.target), c.want) << c.target;
}

TEST(ImageReader, DrawsBarsAndColours) {
    // A negative height means that rows run from the top, as Taken::Pixel expects; here it goes
    // with the RGB kinds, while the UYVY and HDYC bars have a positive one.
    struct {
        const char* target;
        eZFCC pixels;
        int32_t width, height;
        double rate;
        eZInterlace interlace;
        int16_t aspectX, aspectY;
    } cases[] = {
        {"COLORBARS-pal", eZFCC_UYVY, 720, 576, 25, eZI_Field1First, 4, 3},
        {"colorbars-ntsc", eZFCC_UYVY, 720, 486, 30000 / 1001.0, eZI_Field2First, 4, 3},
        {"colorbars-100", eZFCC_ARGB32, 720, -576, 30000 / 1001.0, eZI_Progressive, 4, 3},
        {"colorbars-hd1080", eZFCC_HDYC, 1920, 1080, 30000 / 1001.0, eZI_Field1First, 16, 9},
        {"red", eZFCC_RGB32, 720, -486, 30000 / 1001.0, eZI_Field2First, 4, 3},
        {"colorbars9", eZFCC_ARGB32, 720, -486, 30000 / 1001.0, eZI_Field2First, 4, 3},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.target);
        ImageReader reader(c.target);
        ASSERT_EQ(reader.opened, S_OK);
        const Z_VID_PROPS video = reader.First().props.vidProps;
        EXPECT_EQ(video.fccType, c.pixels);
        EXPECT_EQ(video.nWidth, c.width);
        EXPECT_EQ(video.nHeight, c.height);
        EXPECT_DOUBLE_EQ(video.dblRate, c.rate);
        EXPECT_EQ(video.eInterlace, c.interlace);
        EXPECT_EQ(video.nAspectX, c.aspectX);
        EXPECT_EQ(video.nAspectY, c.aspectY);
    }
}

// Pixels are compared as 32-bit numbers with alpha in the highest byte.
TEST(ImageReader, ColoursArePixels) {
    ImageReader red("red"), orange("#F80"), half("#80FF0000"), bars("colorbars-100"), nothing("colorbars9");
    EXPECT_EQ(red.First().Pixel(719, 485), 0xFFFF0000);    // ARGB in a number
    // A short colour doubles each digit: F80 becomes FF8800, and without a given alpha it is
    // opaque.
    EXPECT_EQ(orange.First().Pixel(0, 0), 0xFFFF8800);
    // Colours are multiplied by their alpha: red 0xFF at alpha 0x80 is stored as 0x80.
    EXPECT_EQ(half.First().Pixel(300, 200), 0x80800000);
    // The unknown pattern still gives frames, wholly transparent ones.
    EXPECT_EQ(nothing.First().Pixel(300, 200), 0u);
    const Taken frame = bars.First();
    const uint32_t want[] = {0xFFFFFFFF, 0xFFFFFF00, 0xFF00FFFF, 0xFF00FF00,
                             0xFFFF00FF, 0xFFFF0000, 0xFF0000FF, 0xFF000000};
    // Eight bars share 720 pixels, so each is 90 wide. Looking at the first and the last pixel of
    // each, in the top and in the bottom row, finds an edge that is off by a single pixel.
    for (int i = 0; i < 8; ++i) {
        EXPECT_EQ(frame.Pixel(90 * i, 0), want[i]) << i;
        EXPECT_EQ(frame.Pixel(90 * i + 89, 575), want[i]) << i;
    }
}

TEST(ImageReader, ShowsPictureFilesAsTheyAre) {
    TestFolder folder;
    // Spreads the coordinates over the channels, so that shifted or swapped pixels show. At x =
    // 300, y = 5 red is 300 & 255 = 0x2C, green 0x05 and blue 300 >> 8 = 1, which gives 0x2C0501.
    auto colour = [](int x, int y) { return uint32_t(x & 0xFF) << 16 | uint32_t(y & 0xFF) << 8 | uint32_t(x >> 8); };
    // WritePicture writes the same kind of data whatever the name, so the reader has to go by the
    // content and not by the extension.
    ImageReader reader(folder.WritePicture("not a jpeg.jpg", 1920, 1080, colour));
    ASSERT_EQ(reader.opened, S_OK);
    const Taken frame = reader.First();
    EXPECT_EQ(frame.props.vidProps.fccType, eZFCC_ARGB32);
    EXPECT_EQ(frame.props.vidProps.nHeight, -1080);
    EXPECT_EQ(frame.props.vidProps.nAspectX * 100 + frame.props.vidProps.nAspectY, 1609);
    // Counts the wrong pixels and checks once, as a check for each of the two million could flood
    // the output.
    int wrong = 0;
    for (int y = 0; y < 1080; ++y)
        for (int x = 0; x < 1920; ++x) wrong += frame.Pixel(x, y) != (0xFF000000 | colour(x, y));
    EXPECT_EQ(wrong, 0);

    // A file that is missing and one that holds no picture fail alike, and both already at
    // opening.
    EXPECT_EQ(ImageReader("/no/such/file.png").opened, FILE_E_BAD_IMAGE);
    EXPECT_EQ(ImageReader(folder.Write("text.png", "no picture")).opened, FILE_E_BAD_IMAGE);
    EXPECT_EQ(ImageReader("").opened, FILE_E_WRONG_STATE);
}

TEST(ImageReader, FitsPicturesWhenAsked) {
    TestFolder folder;
    const std::string square = folder.WritePicture("a.tga", 100, 100, [](int, int) { return 0xFFFFFF; });
    Z_AV_PROPS wanted = Wanted(eZVF_HD720_50p, 0);
    wanted.vidProps.fccType = eZFCC_RGB32;
    // Without img.scale the picture keeps its own size and takes only the rate from the wanted
    // format.
    const Taken plain = ImageReader(square, "", &wanted).First();
    EXPECT_EQ(plain.props.vidProps.nWidth, 100);
    EXPECT_DOUBLE_EQ(plain.props.vidProps.dblRate, 50);

    // Boxed into 1280x720, the square becomes 720x720 with (1280 - 720) / 2 = 280 black pixels on
    // either side. So x = 10 lies in the bar and x = 640 in the picture. The mask leaves the
    // fourth byte out of the comparison.
    const Taken boxed = ImageReader(square, "img.scale='LETTER-box'", &wanted).First();
    EXPECT_EQ(boxed.props.vidProps.nWidth, 1280);
    EXPECT_EQ(boxed.Pixel(10, 360) & 0xFFFFFF, 0u);
    EXPECT_EQ(boxed.Pixel(640, 360) & 0xFFFFFF, 0xFFFFFFu);

    // The format may also come from the options, with no call to FormatVideoSet.
    const Taken sized = ImageReader("white", "video_format='PAL'").First();
    EXPECT_EQ(sized.props.vidProps.nHeight, 576);
}

// Two seconds at 25 frames are 50 frames and 2 * 48000 = 96000 samples. Only the first frame is a
// break and only the last is marked as last, and the timecode counts frames from 0 to 24 in each
// second.
TEST(ImageReader, PlaysItsDurationOnce) {
    const Z_AV_PROPS wanted = Wanted(eZVF_HD1080_25p);
    ImageReader reader("red", "duration=2", &wanted);
    reader.file->FilePosSet(0);
    reader.file->FilePlayStart();
    reader.Connect();
    std::vector<Taken> frames = reader.receiver->WaitForLast();
    ASSERT_EQ(frames.size(), 50u);
    int samples = 0;
    for (int i = 0; i < 50; ++i) {
        const Taken& frame = frames[size_t(i)];
        EXPECT_EQ(frame.time.rtStartTime, i * 400'000);
        EXPECT_EQ(frame.time.rtEndTime, (i + 1) * 400'000);
        EXPECT_EQ(frame.IsBreak(), i == 0);
        EXPECT_EQ(frame.IsLast(), i == 49);
        EXPECT_EQ(frame.time.tcFrame.nFrames, i % 25);
        samples += frame.Samples();
    }
    EXPECT_EQ(samples, 96000);

    // Nothing came behind the last one: what comes next is what is asked for next.
    reader.file->FilePosSet(1);
    // The first 50 frames were not forgotten, so the 51st is the first one after the new position.
    frames = reader.receiver->WaitFor(51);
    EXPECT_EQ(frames[50].Start(), 1.0);
    EXPECT_TRUE(frames[50].IsBreak());
}

// The reader of the object's next target looks at the same root.
TEST(ImageReader, AnotherDurationIsForThisPictureOnly) {
    ImageReader reader("red", "duration=60");
    reader.owner.Set("file::duration", 2);
    EXPECT_EQ(reader.packer.As<IZProps>()->PropsSet(u"duration", u"2"), S_OK);
    double duration = 0;
    reader.file->FileInOutGet(nullptr, nullptr, &duration);
    EXPECT_EQ(duration, 2);
    // The name without a path would be found at the root if PropsSet had written there; "none" is
    // the default that Get returns for a missing value.
    EXPECT_EQ(reader.owner.Get("duration", "none"), "none");
}

// Frames 0 to 24 run forward to 0.96. The receiver turns the rate round while the last frame is
// being put, and the next is its neighbour at 0.92, not the same one again. Frame 48 is back at 0,
// where it turns once more, so frame 49 is at 0.04.
TEST(ImageReader, TurnsRoundOnItsLastFrame) {
    const Z_AV_PROPS wanted = Wanted(eZVF_HD1080_25p);
    ImageReader reader("red", "duration=1", &wanted);
    reader.receiver->OnFrame([&](const Taken& frame, IUnknown*) {
        if (frame.IsLast()) reader.file->FileRateSet(frame.time.eFFlags & eZFF_Reverse ? 1 : -1);
        return S_OK;
    });
    reader.Connect();
    const std::vector<Taken> frames = reader.receiver->WaitFor(60);
    EXPECT_TRUE(frames[30].time.eFFlags & eZFF_Reverse);
    EXPECT_FALSE(frames[59].time.eFFlags & eZFF_Reverse);
    EXPECT_DOUBLE_EQ(frames[25].Start(), 0.92);
    EXPECT_DOUBLE_EQ(frames[49].Start(), 0.04);
}

// The reader runs past both its duration of 1 and the out point of 3, and it is the receiver that
// stops it by its answer. From 0.5 in steps of 0.04, frame 62 is at 0.5 + 62 * 0.04 = 2.98; the
// next, at 3.02, is the one refused.
TEST(ImageReader, AnOutPointIsTheReceiversAffair) {
    const Z_AV_PROPS wanted = Wanted(eZVF_HD1080_25p);
    ImageReader reader("red", "duration=1 in=0.5 out=3", &wanted);
    reader.receiver->OnFrame([](const Taken& frame, IUnknown*) { return frame.Start() < 3 ? S_OK : OUTPUT_E_HANDLED; });
    reader.file->FilePosSet(0.5);
    reader.Connect();
    std::vector<Taken> frames = reader.receiver->WaitFor(63);
    EXPECT_DOUBLE_EQ(frames[0].Start(), 0.5);
    EXPECT_DOUBLE_EQ(frames[62].Start(), 2.98);
    EXPECT_FALSE(frames[62].IsLast());
    // The range was left; a start goes on from there.
    reader.receiver->OnFrame(nullptr);
    // The refused frame is not lost: playing resumes with 3.02.
    reader.file->FilePlayStart();
    EXPECT_DOUBLE_EQ(reader.receiver->WaitFor(64)[63].Start(), 3.02);
}

TEST(ImageReader, SoundHasNoDriftAndATone) {
    for (const int bits : {24, 32, -32}) {
        Z_AV_PROPS wanted = Wanted(eZVF_HD1080_2997p);
        wanted.audProps.nBitsPerSample = bits;
        ImageReader exact("red", "img.tone=1000 duration=10", &wanted);
        const Taken first = exact.First();
        // A frame at 30000/1001 per second has 48000 * 1001 / 30000 = 1601.6 samples, and the
        // first one gets the whole part.
        ASSERT_EQ(first.Samples(), 1601);
        const size_t count = size_t(first.Samples()) * first.props.audProps.nChannels;
        std::vector<float> samples(count);
        ConvertRow(InterleavedType(first.props.audProps), first.audio, SampleType::Float, samples.data(), count,
                   FullScale::PowerOfTwo);
        // count / 1601 is the number of channels, so the inner division turns an interleaved index
        // into a sample index, and all channels must carry the same tone.
        for (size_t s = 0; s < count; ++s)
            ASSERT_NEAR(samples[s], 0.1 * std::sin(2 * std::numbers::pi * 1000 * int(s / (count / 1601)) / 48000),
                        1e-6);
    }

    ImageReader reader("red", "img.tone=1000 duration=10");
    reader.Connect();
    const std::vector<Taken> frames = reader.receiver->WaitFor(30);
    int n = 0;
    for (size_t i = 0; i < 30; ++i) {
        const Taken& frame = frames[i];
        // The end of each frame is rounded down from the exact sum: 1601, 3203, 4804, 6406, 8008.
        // The differences are 1601, 1602, 1601, 1602, 1602, and five frames make exactly 8008
        // samples, so no error builds up.
        EXPECT_EQ(frame.Samples(), i % 5 == 0 || i % 5 == 2 ? 1601 : 1602) << i;
        EXPECT_EQ(frame.props.audProps.nChannels, 8);
        const uint8_t* mark = nullptr;
        int32_t size = 0;
        // Frames with a tone carry its frequency as four bytes of data under this key.
        frame.frame->FrameDataGet(0x54474D49, &size, &mark);
        ASSERT_EQ(size, 4);
        EXPECT_EQ(*reinterpret_cast<const int32_t*>(mark), 1000);
        auto* samples = reinterpret_cast<const int16_t*>(frame.audio);
        // n runs on across the frames, so a tone that began anew with a frame would be noticed.
        // The peak 3276.7 is a tenth of 32767.
        for (int s = 0; s < frame.Samples(); ++s, ++n) {
            const double want = 3276.7 * std::sin(2 * std::numbers::pi * 1000 * n / 48000);
            ASSERT_NEAR(samples[8 * s], want, 1.1) << n;    // rounded down
            ASSERT_EQ(samples[8 * s], samples[8 * s + 7]);
        }
    }
}

// At double rate the position moves 0.08 with each frame: 0, 0.08 and so on to 0.96, which makes
// 13 frames. The last would end at 1.04 and is cut to the duration.
TEST(ImageReader, RateMovesThePosition) {
    const Z_AV_PROPS wanted = Wanted(eZVF_HD1080_25p);
    ImageReader reader("red", "duration=1", &wanted);
    reader.file->FileRateSet(2);
    reader.file->FilePosSet(0);
    reader.Connect();
    std::vector<Taken> frames = reader.receiver->WaitForLast();
    ASSERT_EQ(frames.size(), 13u);
    EXPECT_DOUBLE_EQ(frames[12].Start(), 0.96);
    EXPECT_EQ(frames[12].time.rtEndTime, kSecond);    // not beyond the end
    EXPECT_EQ(frames[1].time.rtStartTime, frames[0].time.rtEndTime);

    reader.receiver->Forget();
    reader.receiver->OnFrame(
        [](const Taken& frame, IUnknown*) { return frame.IsBreak() || frame.Start() < 0.97 ? S_OK : S_FALSE; });
    reader.file->FileRateSet(-1);
    reader.file->FilePosSet(-1);    // backwards: from the end
    frames = reader.receiver->WaitForLast();
    // Counted from the back, because frames from before the new position may have come first. The
    // final 25 run from 0.96 down to 0.
    EXPECT_EQ(frames[frames.size() - 1].Start(), 0.0);
    EXPECT_EQ(frames[frames.size() - 25].Start(), 0.96);
    EXPECT_TRUE(frames[frames.size() - 25].time.eFFlags & eZFF_Reverse);
}

TEST(ImageReader, APositionOvertakesTheFrameThatWaits) {
    const Z_AV_PROPS wanted = Wanted(eZVF_HD1080_25p);
    ImageReader reader("red", "", &wanted);
    std::promise<void> blocked;
    // The first frame is held inside the put until a flush comes and is then answered with
    // E_ABORT, so the receiver doesn't keep it. Only FilePosSet can bring that flush here.
    reader.receiver->OnFrame([&, first = true](const Taken&, IUnknown*) mutable {
        if (!std::exchange(first, false)) return S_OK;
        blocked.set_value();
        return reader.receiver->BlockUntilFlush();
    });
    reader.Connect();
    // Makes sure that the reader is inside the put before the position changes.
    blocked.get_future().wait();
    reader.file->FilePosSet(7);
    const std::vector<Taken> frames = reader.receiver->WaitFor(2);
    EXPECT_EQ(frames[0].Start(), 7.0);
    EXPECT_TRUE(frames[0].IsBreak());
    EXPECT_EQ(frames[1].Start(), 7.04);
    EXPECT_FALSE(frames[1].IsBreak());
}

// Converting a picture costs, and every switch of a playlist sets the formats again. It must not ask a disk, which may
// not answer.
TEST(ImageReader, ANewFormatMakesANewPicture) {
    const Z_AV_PROPS first = Wanted(eZVF_PAL), second = Wanted(eZVF_HD720_50p);
    TestFolder folder;
    const std::string file = folder.WritePicture("a.tga", 100, 100, [](int, int) { return 0xFFFFFF; });
    for (const std::string& target : {file, std::string("white")}) {
        ImageReader reader(target, "img.scale='crop'", &first);
        // From here on a new format has to be made from what was read at opening. In the second
        // round there is no file left to remove, which is no error.
        std::filesystem::remove(file);
        auto format = reader.packer.As<IZFormat>();
        // Returns the width and the video id of the next frame to arrive. An equal id after
        // setting equal formats shows that the picture was not made again.
        auto picture = [&] {
            reader.receiver->Forget();
            const Taken frame = reader.receiver->WaitFor(1)[0];
            int64_t id = 0;
            frame.frame->FrameVideoIdGet_I(&id);
            return std::pair(frame.props.vidProps.nWidth, id);
        };
        reader.Connect();
        const auto before = picture();
        format->FormatVideoSet(eZFT_Convert, &first.vidProps);
        format->FormatAudioSet(eZFT_Convert, &first.audProps);
        EXPECT_EQ(picture(), before);
        format->FormatVideoSet(eZFT_Convert, &second.vidProps);
        while (picture().first != 1280) {    // one in the old format may be on its way
        }
    }
}

TEST(ImageReader, ItsTimecodeBeginsAnewAtMidnight) {
    const Z_AV_PROPS wanted = Wanted(eZVF_HD1080_25p);
    ImageReader reader("red", "duration=90000", &wanted);
    ComPtr<IZFrame> frame;
    // 24 * 3600 + 2 = 86402 seconds lies within the duration of 90000, while the timecode has
    // wrapped to 0 hours and 2 seconds.
    ASSERT_EQ(reader.file->FileFrameGet(24 * 3600 + 2, 0, frame.Put()), S_OK);
    Z_TIME time;
    frame->FrameTimeGet(&time);
    EXPECT_EQ(time.tcFrame.nHours, 0);
    EXPECT_EQ(time.tcFrame.nSeconds, 2);
}

// Needs no receiver. The grabbed frame carries the break flag and no other, and once the reader is
// closed the same call fails.
TEST(ImageReader, GrabsAPictureAnywhere) {
    const Z_AV_PROPS wanted = Wanted(eZVF_HD1080_25p);
    ImageReader reader("red", "", &wanted);
    ComPtr<IZFrame> frame;
    ASSERT_EQ(reader.file->FileFrameGet(12.5, 0, frame.Put()), S_OK);
    Z_TIME time;
    Z_AV_PROPS props;
    frame->FrameTimeGet(&time);
    frame->FrameAVPropsGet(&props);
    EXPECT_EQ(time.rtStartTime, 125'000'000);
    EXPECT_EQ(time.rtEndTime, 125'400'000);
    EXPECT_EQ(time.tcFrame.nSeconds, 12);
    EXPECT_EQ(time.eFFlags, uint32_t{eZFF_Break});
    EXPECT_EQ(props.vidProps.fccType, eZFCC_ARGB32);
    reader.packer->PackerClose_I();
    EXPECT_EQ(reader.file->FileFrameGet(0, 0, frame.Put()), E_UNEXPECTED);
}

// At the end of a file its object switches readers from inside the put, and may let go of this one.
TEST(ImageReader, MayBeClosedAndReleasedFromInsideThePut) {
    for (int round = 0; round < 20; ++round) {
        PropertyTree owner;
        ComPtr<IZPacker_I> reader;
        ASSERT_EQ(CreateImageReader(owner.GetPropsNode(), &reader), S_OK);
        reader.As<IZFile>()->FileNameSet(u"red");
        ASSERT_EQ(reader->PackerOpen_I(nullptr), S_OK);
        auto receiver = MakeObject<FrameReceiver>();
        std::promise<void> connected, released;
        receiver->OnFrame([&](const Taken&, IUnknown*) {
            // Waits until PackerReceiverSet_I has returned on the test's thread, which still uses
            // `reader` for that call. A promise gives out its future only once, so a second frame
            // would throw here.
            connected.get_future().wait();
            reader->PackerReceiverSet_I(nullptr, 1);
            reader.As<IZFile>()->FilePosSet(0);
            reader->PackerClose_I();
            // Drops the test's only reference while the reader is still inside its put, so the
            // reader must stay alive by itself until the put returns.
            reader = nullptr;
            // Comes last, as the test may then end the round and destroy what this function refers
            // to.
            released.set_value();
            return OUTPUT_E_HANDLED;
        });
        reader->PackerReceiverSet_I(receiver.Get(), 0);
        connected.set_value();
        released.get_future().wait();
    }
}

TEST(ImageReader, TakesCallsFromAllSides) {
    const Z_AV_PROPS formats[] = {Wanted(eZVF_PAL), Wanted(eZVF_HD720_50p)};
    ImageReader reader("colorbars", "img.tone=440");
    std::atomic<bool> stop{false};
    auto format = reader.packer.As<IZFormat>();
    // The thread gets its own copy of `call`, as the parameter is gone when this returns; `stop`
    // is shared and has to outlive the threads.
    auto repeat = [&](auto call) {
        return std::thread([&stop, call] {
            for (int i = 0; !stop; ++i) call(i);
        });
    };
    std::thread threads[] = {
        repeat([&](int i) { reader.file->FilePosSet(i % 100); }),
        repeat([&](int i) { reader.file->FileRateSet(i % 2 ? 1 : -1); }),
        repeat([&](int i) { format->FormatVideoSet(eZFT_Convert, &formats[i % 2].vidProps); }),
        repeat([&](int i) { reader.packer->PackerReceiverSet_I(i % 2 ? reader.receiver.Get() : nullptr, 0); }),
        repeat([&](int) {
            ComPtr<IZFrame> frame;
            reader.file->FileFrameGet(1, 0, frame.Put());
        }),
    };
    reader.receiver->WaitFor(200);
    stop = true;
    // A thread that is destroyed without being joined ends the program.
    for (std::thread& thread : threads) thread.join();
    // Whatever happened, it still plays.
    reader.receiver->Forget();
    // The threads may have left any rate, position or receiver behind, so all of them are set
    // again before three new frames are awaited.
    reader.file->FileRateSet(1);
    reader.packer->PackerReceiverSet_I(nullptr, 0);
    reader.Connect();
    reader.file->FilePosSet(5);
    reader.receiver->WaitFor(3);
}

}    // namespace
}    // namespace nolvaret
