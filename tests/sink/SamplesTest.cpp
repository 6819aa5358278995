// From samples to frames: their times, pixels and sound.
#include "family/decoder/ZPacketDecoder.h"
#include "platform/filters/FrameSample.h"
#include "sink/MediaTimeEstimator.h"
#include "tests/media/Clips.h"
#include "tests/sink/SinkTools.h"

namespace nolvaret {
namespace {

using namespace testing;

// Feeds media samples from a source pin into the sink and checks the frames that reach the
// receiver: their start and end, their pixels and their sound bytes. The sink tests connect pins,
// run, send, and then read back what the receiver kept; the estimator of media times is tested by
// itself. Times are in units of 100 ns. They are compared as texts such as "0-300000 break", so
// that one matcher covers the number of frames, their order, their times and their break marks.
std::vector<std::string> TimesOf(const std::vector<SinkFrame>& frames) {
    std::vector<std::string> times;
    for (const SinkFrame& frame : frames)
        times.push_back(std::to_string(frame.time.rtStartTime) + "-" + std::to_string(frame.time.rtEndTime) +
                        (frame.IsBreak() ? " break" : ""));
    return times;
}

TEST_F(SinkTest, TimesCountFromTheSegmentAndItsFirstFrameIsABreak) {
    SourcePin& video = Connect(VideoType());
    control->Run();
    // From here the start of the segment is added to each time: a sample at 200'000 leaves at
    // 10'000'000 + 200'000 = 10'200'000.
    video.DeliverNewSegment({kSecond, kEndOfTime});
    EXPECT_EQ(video.Send(Picture(), -900'000, -500'000), S_OK);    // too early, which doesn't use up the break
    video.Send(Picture(), 200'000, 600'000);
    video.Send(Picture(), 600'000, 1'000'000);
    video.DeliverNewSegment({0, kEndOfTime});
    video.Send(Picture(), -300'000, -100'000);
    receiver->onFrame = [](const SinkFrame&) { return PACKER_E_NOT_NOW; };    // nor does one that isn't taken
    EXPECT_EQ(video.Send(Picture(), -100'000, 300'000), PACKER_E_NOT_NOW);
    receiver->onFrame = nullptr;
    // What lies before the segment is cut off, so -100'000 to 300'000 leaves as 0-300000. It is
    // still the break, as the refused try before it didn't count.
    video.Send(Picture(), -100'000, 300'000);
    // A sample without length gets an end one unit after its start.
    video.Send(Picture(), 300'000, 300'000);
    // Options are read while the graph runs: the very next sample loses its times and leaves as
    // 0-0.
    Set("video.ignore-time", "true");
    video.Send(Picture(), 700'000, 900'000);
    EXPECT_THAT(TimesOf(receiver->Frames()),
                ElementsAre("10200000-10600000 break", "10600000-11000000", "0-300000 break", "300000-300001", "0-0"));
}

TEST_F(SinkTest, CorrectedSoundTimesFollowTheCountOfEachPin) {
    Set("audio.correct-time", "true");
    SourcePin &first = Connect(AudioType()), &second = Connect(AudioType());
    control->Run();
    // 480 samples at 48 kHz last 100'000 units, so the frame ends at 1'100'000 although the sample
    // stops where it starts.
    for (SourcePin* pin : {&first, &second}) pin->Send(Sound(480), 1'000'000, 1'000'000);
    EXPECT_EQ(first.Send({}, 0, 1), S_FALSE);
    // The stamps 77 and 99 are passed over: 960 samples add 200'000 to the 1'100'000 reached
    // before. The empty sample, which went to the first pin alone, leaves its count as it was.
    for (SourcePin* pin : {&first, &second}) pin->Send(Sound(960), 77, 99);
    for (const char* channel : {"Audio 1", "Audio 2"})
        EXPECT_THAT(TimesOf(receiver->Frames(channel)), ElementsAre("1000000-1100000 break", "1100000-1300000"));
}

class StoppedClock final : public ComObject<StoppedClock, IReferenceClock> {
public:
    using Exposes = Interfaces<IReferenceClock>;
    HRESULT GetTime(int64_t* time) override {
        *time = now;
        return S_OK;
    }
    // Moves only when a test sets it, so that the expected times are exact.
    int64_t now = 0;
};

TEST_F(SinkTest, LivePicturesArePutOnTheTimeOfTheSound) {
    Set("live_input", "true");
    Set("video.correct-time", "true");
    Set("audio.max-duration", "20");
    SourcePin &video = Connect(VideoType()), &audio = Connect(AudioType());
    const auto clock = MakeObject<StoppedClock>();
    sink->SetSyncSource(clock.Get());
    // The sink is run directly and with a start of 0, so that its stream time is just what this
    // clock reads.
    sink->Run(0);
    // No sound has come yet that could give the picture a time, so it is turned away.
    EXPECT_EQ(video.Send(Picture(), 0, 400'000), S_FALSE);
    audio.Send(Sound(480), 5 * kSecond, 5 * kSecond + 100'000);
    clock->now = 200'000;
    video.Send(Picture(), 0, 400'000);
    clock->now = 600'000;
    video.Send(Picture(), 400'000, 800'000);
    sink->Stop();
    // The sound ended at 50'100'000 while the clock read 0; the first picture comes at 200'000 and
    // ends at 50'300'000. The second starts exactly there, so the two leave no gap.
    EXPECT_THAT(TimesOf(receiver->Frames()), ElementsAre("49750000-50300000 break", "50300000-50690000"));
    EXPECT_TRUE(receiver->Frames().at(0).time.eFFlags & eZFF_Live);
}

TEST(MediaTimeEstimator, FollowsASlopeOnceItHasSeenEnoughOfIt) {
    MediaTimeEstimator estimator(100);
    // Without points a time is its own prediction.
    EXPECT_EQ(estimator.Predict(7), 7);
    for (int i = 0; i < 5; ++i) estimator.AddPoint(0, 500);    // no time has passed: no slope
    for (int i = 1; i <= 7; ++i) estimator.AddPoint(i * 1000, 500 + i * 1001);
    // Still only the offset of 500 is used; the slope of 1.001 would give 1'001'500.
    EXPECT_EQ(estimator.Predict(1'000'000), 1'000'500);
    // A time before the last one, 7000, is refused.
    EXPECT_EQ(estimator.AddPoint(6999, 9000), -1);
    // The answer is the count of points, 5 + 7 + 1, so the refused one was not kept.
    EXPECT_EQ(estimator.AddPoint(8000, 500 + 8008), 13);
    EXPECT_EQ(estimator.Predict(1'000'000), 1'001'500);
}

TEST_F(SinkTest, AFrameHoldsOneWholePictureWhateverItsSampleHas) {
    SourcePin& video = Connect(VideoType());
    control->Run();
    const auto send = [&](const Bytes& bytes, int32_t length) {
        const auto sample = MakeObject<TestSample>(bytes, 0, 1);
        // Set apart from the size of the buffer, so that a sample can claim less than it holds, or
        // nothing.
        sample->SetActualDataLength(length);
        video.Deliver(sample.Get());
        const SinkFrame frame = receiver->Frames().back();
        return Bytes(frame.pixels, frame.pixels + frame.pixelBytes);
    };
    Bytes half = Picture(9);
    // The missing part is filled with black: in UYVY the even bytes are chroma, neutral at 128,
    // and the odd ones luma, black at 16.
    for (size_t i = 128; i < half.size(); ++i) half[i] = i % 2 ? 16 : 128;
    EXPECT_EQ(send(Bytes(999, 9), 999), Picture(9));
    // A length of 0 stands for the whole buffer, here and in the last case, where the buffer is
    // only half a picture.
    EXPECT_EQ(send(Picture(9), 0), Picture(9));
    EXPECT_EQ(send(Picture(9), 128), half);
    EXPECT_EQ(send(Bytes(128, 9), 0), half);
}

TEST_F(SinkTest, APictureThatFillsTheFrameOfItsSampleIsNotCopied) {
    SourcePin& video = Connect(VideoType());
    control->Run();
    const auto whole = static_cast<int32_t>(Picture().size());
    // Only the first size can be passed on as it is. The half and the double one must arrive in
    // another buffer of 256 bytes.
    for (int32_t size : {whole, whole / 2, whole * 2}) {
        ComPtr<IZFFrame_I> holder;
        uint8_t* pixels = nullptr;
        ASSERT_EQ(CreatePlainFrame(size, holder.Put()), S_OK);
        holder->FrameVideoGetBytes(nullptr, &pixels);
        std::fill_n(pixels, size, 9);
        video.Deliver(MakeObject<FrameSample>(holder.Get(), pixels, size).Get());
        const SinkFrame frame = receiver->Frames().back();
        // The holder still owns its pixels here, so a copy can't have got the same address by
        // chance.
        EXPECT_EQ(frame.pixels == pixels, size == whole) << size;
        EXPECT_EQ(frame.pixelBytes, whole);
        EXPECT_EQ(frame.pixels[0], 9);
    }
}

TEST_F(SinkTest, ATypeOnASampleHoldsFromThenOnAndRgb32BecomesOpaqueInPaddedRows) {
    SourcePin& video = Connect(VideoType());
    control->Run();
    const auto send = [&](const CAMMediaType& type) {
        const auto sample = MakeObject<TestSample>(Bytes(32 * 4 * 8), 0, 200'000);
        sample->SetMediaType(&type);
        return video.Deliver(sample.Get());
    };
    // A refused type gives no frame, which is why only three are counted below.
    EXPECT_EQ(send(VideoType(eZFCC_I420)), VFW_E_INVALIDMEDIATYPE);
    send(VideoType(eZFCC_ARGB32, 16, 8, 0, 32));
    send(VideoType(eZFCC_RGB32, 16, 8, 0, 32));
    // This one carries no type and is still read as RGB32, the type of the sample before.
    video.Send(Bytes(32 * 4 * 8), 0, 200'000);
    const std::vector<SinkFrame> frames = receiver->Frames();
    ASSERT_EQ(frames.size(), 3u);
    // Last row, last visible pixel, fourth byte: 7 * 128 + 60 + 3 = 959. Rows are 32 pixels apart
    // though only 16 are shown.
    const int lastAlpha = 7 * 32 * 4 + 15 * 4 + 3;
    EXPECT_EQ(frames[0].pixels[lastAlpha], 0);
    EXPECT_EQ(frames[2].pixels[lastAlpha], 255);
    EXPECT_EQ(frames[2].props.vidProps.nRowBytes, 32 * 4);
    // The rate comes from the length of the sample: 10'000'000 / 200'000 = 50.
    EXPECT_EQ(frames[2].props.vidProps.dblRate, 50);    // the type tells none
}

TEST_F(SinkTest, EightBitSoundLeavesWithSixteen) {
    const WAVEFORMATEX wave{WAVE_FORMAT_PCM, 2, 8000, 16000, 2, 8, 0};
    SourcePin& audio =
        Connect(CAMMediaType(MEDIATYPE_Audio, MEDIASUBTYPE_PCM, FORMAT_WaveFormatEx, sizeof wave, &wave));
    const CAMMediaType wider = AudioType(2, 8000);
    // The free pin is asked here. While 8-bit sound is connected it turns down 16 bits, even with
    // the same channels and rate. S_FALSE passes SUCCEEDED, so compare it by value.
    EXPECT_EQ(InputFor(wider)->QueryAccept(&wider), S_FALSE);
    Set("audio.correct-time", "false");
    control->Run();
    audio.Send({128, 255, 0, 129, 7}, 0, 0);    // its length gives it an end

    const SinkFrame frame = receiver->Frames("Audio 1").at(0);
    EXPECT_THAT(frame.props.audProps, FieldsAre(2, 8000, 16, _));
    // Each byte loses its bias of 128 and moves to the high half: 255 becomes 0x7F00, 0 becomes
    // 0x8000, stored low byte first. The fifth byte is no whole stereo sample and is dropped.
    EXPECT_THAT(frame.sound, ElementsAre(0, 0, 0, 0x7F, 0, 0x80, 0, 1));
    EXPECT_EQ(frame.time.rtEndTime, 2 * kSecond / 8000);
}

TEST_F(SinkTest, DelayedSoundComesLaterInWholeSamplesAndGoesAtTheNextStart) {
    Set("audio.delay", "0.015");
    SourcePin& audio = Connect(AudioType());
    control->Run();
    // The delay is 720 samples, and each send brings 480 and three odd bytes, which are dropped.
    for (uint8_t value : {1, 2, 3}) audio.Send(Bytes(480 * 4 + 3, value), 0, 1);
    control->Stop();
    control->Run();
    // After the new start silence comes first again; the rest of the 2s and all the 3s that were
    // held back are gone.
    audio.Send(Sound(480, 4), 0, 1);
    Set("audio.delay", "0");
    audio.Send(Bytes(7, 5), 0, 1);

    const auto halves = [](uint8_t first, uint8_t second) {
        Bytes both = Sound(480, second);
        std::fill_n(both.begin(), 240 * 4, first);
        return both;
    };
    std::vector<Bytes> sound;
    for (const SinkFrame& frame : receiver->Frames("Audio 1")) sound.push_back(frame.sound);
    // The 720 silent samples fill the first frame and half of the second, so every later frame is
    // made of two halves. With the delay at 0, the 7 bytes give one sample of 4.
    EXPECT_THAT(sound, ElementsAre(halves(0, 0), halves(0, 1), halves(1, 2), halves(0, 0), Sound(1, 5)));
}

TEST_F(SinkTest, MjpegIsTakenOnRequestWhileThereIsADecoderForIt) {
    const CAMMediaType type = VideoType(eZFCC(0x47504A4D), 320, 192);
    Set("accept.mjpg", "true");
    // The option alone isn't enough: no class is registered yet that could decode it.
    EXPECT_EQ(InputFor(type)->QueryAccept(&type), S_FALSE);
    RegisterClasses({{CLSID_ZPacketDecoder, CreateObject<ZPacketDecoder>}});
    SourcePin& video = Connect(type);
    control->Run();

    const std::string jpeg = ReadWholeFile(MakeClip(
        {.name = "white.mjpeg", .frames = 1, .video = "-vf lutyuv=y=235 -pix_fmt yuvj422p", .soundSeconds = 0}));
    EXPECT_EQ(video.Send(Bytes(jpeg.begin(), jpeg.end()), 400'000, 800'000), S_OK);
    // A picture cut short is no error to the source, but it gives no frame.
    EXPECT_EQ(video.Send(Bytes(jpeg.begin(), jpeg.begin() + 100), 800'000, 1'200'000), S_OK);
    const std::vector<SinkFrame> frames = receiver->Frames();
    ASSERT_THAT(TimesOf(frames), ElementsAre("400000-800000"));
    EXPECT_EQ(frames[0].props.vidProps.fccType, eZFCC_UYVY);
    // In UYVY the second byte is the luma of the first pixel.
    EXPECT_EQ(frames[0].pixels[1], 235);
    EXPECT_EQ(frames[0].time.tcFrame.eTCFlags, eZTCF_Invalid);
    ComPtr<IUnknown> packet;
    Z_PACKET_INFO info{};
    // The frame also carries the JPEG it was decoded from, byte for byte.
    ASSERT_EQ(frames[0].frame.As<IZFSideData>()->ZFObjGet(u"video.encoded_packet", packet.Put(), false), S_OK);
    packet.As<IZFPacket>()->PacketInfoGet(&info);
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(info.lpPacketData), info.cbPacketData), jpeg);
}

}    // namespace
}    // namespace nolvaret
