// The sink in its graph: options, pins and their types, states, the receiver, seeking.
#include <thread>

#include "platform/system/Settings.h"
#include "tests/sink/SinkTools.h"

namespace nolvaret {
namespace {

using namespace testing;

// Keeps the order in which the filter lists its pins, which the tests compare too.
std::vector<std::string> PinNames(IBaseFilter* filter) {
    std::vector<std::string> names;
    for (const ComPtr<IPin>& pin : PinsOf(filter)) names.push_back(NameOf(pin.Get()));
    return names;
}

TEST_F(SinkTest, ItsOwnTreeHasDefaultsAndStoredSettingsAndAReadersTreeHasNeither) {
    constexpr std::string_view kKey = "Software\\Brimlecore\\Nolvaret\\ZTransportDS\\ZSink";
    // The setting is there only while the two filters are created, so a value seen later was read
    // at creation. Removing it right away also keeps it from other tests.
    Settings::OfUser().Write(kKey, {{"audio.delay", std::string("0.25")}});
    ComPtr<IBaseFilter> own, lent;
    CreateSinkFilter(own.Put());
    CreateSinkFilter(lent.Put(), options);
    Settings::OfUser().Remove(kKey);
    // The text starts empty and stays so for a property that isn't there, which is what the lent
    // tree must show.
    const auto get = [](const ComPtr<IBaseFilter>& filter, const char* name) {
        std::string value;
        PropsGetAny(filter.Get(), name, &value);
        return value;
    };
    for (const auto& [name, value] : {std::pair{"audio.delay", "0.25"}, std::pair{"audio.correct-time", "true"},
                                      std::pair{"audio.max-duration", "auto"}, std::pair{"live_input", "auto"},
                                      std::pair{"default_name", "ZSink"}}) {
        EXPECT_EQ(get(own, name), value);
        EXPECT_EQ(get(lent, name), "") << name;
    }
    own->Run(0);
    // Starting settles "auto". This filter was put in no graph, so no file reader speaks against
    // live input.
    EXPECT_EQ(get(own, "live_input"), "true");
    own->Stop();
}

TEST_F(SinkTest, AGraphThatReadsAFileIsNotLive) {
    Set("live_input", "Auto");
    // The reader has no file and no connection; its presence in the graph is enough. The capital
    // in "Auto" shows that case doesn't matter.
    graph->AddFilter(CreateClass<IBaseFilter>(CLSID_AsyncReader).Get(), u"File");
    control->Run();
    EXPECT_EQ(Get("live_input"), "false");
}

TEST_F(SinkTest, ThereIsAFreePinForSoundUpToSixteen) {
    EXPECT_THAT(PinNames(sink.Get()), ElementsAre("Video", "Audio 1"));
    SourcePin &first = Connect(AudioType()), &second = Connect(AudioType(6));
    EXPECT_THAT(PinNames(sink.Get()), ElementsAre("Video", "Audio 1", "Audio 2", "Audio 3"));
    // Both ends must be disconnected, the sink's first, because its pin is found through the
    // source's.
    const auto disconnect = [&](SourcePin& pin) {
        graph->Disconnect(pin.Peer().Get());
        graph->Disconnect(&pin);
        return PinNames(sink.Get()).size();
    };
    // Emptying the second pin leaves the list at four names. Only when the first is empty as well
    // does it shrink by one.
    EXPECT_EQ(disconnect(second), 4u);
    EXPECT_EQ(disconnect(first), 3u);
    for (int i = 0; i < 15; ++i) Connect(AudioType());
    EXPECT_EQ(PinNames(sink.Get()).back(), "Audio 16");
    // The last pin is taken, yet no seventeenth follows it.
    EXPECT_TRUE(PeerOf(PinsOf(sink.Get()).back().Get()));
}

TEST_F(SinkTest, TakesPackedPicturesAndIntegerSoundLikeTheFirstTrack) {
    // This first track sets the rate and sample width that the sound types below are measured
    // against. The number of channels may differ.
    Connect(AudioType());
    CAMMediaType cut = AudioType(), old = AudioType();
    // 15 bytes cut into the sample width, the last field needed. 16 bytes lack only cbSize, which
    // plain PCM can do without.
    cut.cbFormat = 15;
    old.cbFormat = 16;
    // Claims 16 bits and gets a PCM subtype below, so only the inner format tells that these are
    // floats.
    WAVEFORMATEXTENSIBLE floats{{WAVE_FORMAT_EXTENSIBLE, 2, 48000, 192000, 4, 16, 22}, 16, 3, MEDIASUBTYPE_IEEE_FLOAT};
    // Two channels of 16 bits need 4 bytes a block. The 8 given here mean filling, though the
    // other fields fit.
    const WAVEFORMATEX padded{WAVE_FORMAT_PCM, 2, 48000, 384000, 8, 16, 0};
    const auto sound = [](const auto& block) {
        return CAMMediaType(MEDIATYPE_Audio, MEDIASUBTYPE_PCM, FORMAT_WaveFormatEx, sizeof block, &block);
    };
    const struct {
        const char* what;
        CAMMediaType type;
        bool isTaken;
    } cases[] = {
        {"UYVY", VideoType(), true},
        {"v210", VideoType(eZFCC_v210, 48), true},
        {"RGB24", VideoType(eZFCC_RGB24), true},
        {"I420", VideoType(eZFCC_I420), false},
        {"NV12", VideoType(eZFCC_NV12), false},
        {"RGB565", VideoType(kFccRGB565), false},
        {"MJPEG", VideoType(eZFCC(0x47504A4D)), false},
        {"other channels", AudioType(1), true},
        {"block without its last field", old, true},
        {"block cut short", cut, false},
        {"other rate", AudioType(2, 44100), false},
        {"other width", AudioType(2, 48000, 24), false},
        {"floats", sound(floats), false},
        {"filling between samples", sound(padded), false},
    };
    // The pin is looked up anew for each type, since pictures and sound go to different ones.
    // Anything but S_OK counts as a refusal, S_FALSE too.
    for (const auto& c : cases) EXPECT_EQ(InputFor(c.type)->QueryAccept(&c.type) == S_OK, c.isTaken) << c.what;

    // Narrows the formats to the one named, in either case, so YUY2 is turned down.
    Set("input-fcc", "uyvy");
    const CAMMediaType uyvy = VideoType(), yuy2 = VideoType(eZFCC_YUY2);
    EXPECT_EQ(InputFor(uyvy)->QueryAccept(&uyvy), S_OK);
    EXPECT_EQ(InputFor(yuy2)->QueryAccept(&yuy2), S_FALSE);
}

TEST_F(SinkTest, SoundOfASourceThatCantSeekComesInManySmallBuffers) {
    ComPtr<IMemAllocator> allocator;
    ALLOCATOR_PROPERTIES agreed{};
    ASSERT_EQ(Connect(AudioType()).AgreeAllocator({1, 65536, 1, 0}, allocator), S_OK);
    allocator->GetProperties(&agreed);
    // 3840 bytes are 960 stereo samples of 16 bits, or 20 ms at 48 kHz, so 32 buffers hold 640 ms
    // instead of the one large block asked for. Pictures keep the source's request.
    EXPECT_THAT(agreed, FieldsAre(32, 3840, 1, 0));
    ASSERT_EQ(Connect(VideoType()).AgreeAllocator({1, 65536, 1, 0}, allocator), S_OK);
    allocator->GetProperties(&agreed);
    EXPECT_THAT(agreed, FieldsAre(1, 65536, 1, 0));
}

TEST_F(SinkTest, TheReceiverHearsFormatsEndsAndItsReplacement) {
    SourcePin &video = Connect(VideoType()), &audio = Connect(AudioType());
    EXPECT_EQ(video.Send(Picture(), 0, 1), VFW_E_WRONG_STATE);
    control->Run();
    video.DeliverEndOfStream();
    int32_t code = 0;
    intptr_t first, second;
    // A timeout of 0 means that the event must be there by now. The end of the pictures suffices,
    // although the sound has sent none.
    EXPECT_EQ(graph.As<IMediaEventEx>()->GetEvent(&code, &first, &second, 0), S_OK);
    EXPECT_EQ(code, EC_COMPLETE);
    control->Stop();
    // The free pin, Audio 2, is told of the stop as well.
    EXPECT_THAT(receiver->Notes(), ElementsAre("format Video", "format Audio 1", "end Video", "stop Video",
                                               "stop Audio 1", "stop Audio 2"));
    receiver->Forget();
    // Setting the same receiver again is no change, so it hears nothing.
    sink.As<IZSinkDS>()->ReceiverSet(receiver.Get(), nullptr, false);
    EXPECT_THAT(receiver->Notes(), IsEmpty());
    sink.As<IZSinkDS>()->ReceiverSet(nullptr, nullptr, true);
    control->Run();
    // With no receiver the sink still accepts sound: 480 samples are 10 ms, or 100'000 units.
    EXPECT_EQ(audio.Send(Sound(480), 0, 100'000), S_OK);
    // These two notes without a pin name are its farewell. The later run and the sample don't
    // reach it.
    EXPECT_THAT(receiver->Notes(), ElementsAre("flushed ", "stop "));
}

TEST_F(SinkTest, InPauseOnePictureComesAndOneMoreAfterAFlush) {
    SourcePin& video = Connect(VideoType());
    control->Pause();
    // In pause a sent picture holds its sender, so this needs a thread of its own. The flush below
    // lets it go, still with S_OK.
    std::thread first([&] { EXPECT_EQ(video.Send(Picture(1), 0, 400'000), S_OK); });
    receiver->Frames("Video", 1);
    video.DeliverBeginFlush();
    first.join();
    // Between the begin and the end of a flush pictures are turned away, so 2 is missing from the
    // values below.
    EXPECT_EQ(video.Send(Picture(2), 400'000, 800'000), S_FALSE);
    video.DeliverEndFlush();
    video.DeliverNewSegment({kSecond, kEndOfTime});

    // The flush allows one more picture in pause. This thread then stays in Send until the graph
    // runs, so it can be joined only after Run.
    std::thread second([&] {
        for (int i = 0; i < 3; ++i) video.Send(Picture(3 + i), i * 400'000, (i + 1) * 400'000);
        video.DeliverEndOfStream();
    });
    EXPECT_EQ(receiver->Frames("Video", 2).size(), 2u);
    control->Run();
    second.join();
    std::vector<int> values;
    for (const SinkFrame& frame : receiver->Frames()) values.push_back(frame.pixels[0]);
    EXPECT_THAT(values, ElementsAre(1, 3, 4, 5));
    EXPECT_FALSE(receiver->Frames().back().IsBreak());
    EXPECT_THAT(receiver->Notes(), ElementsAre("format Video", "flush Video", "flushed Video", "end Video"));
}

TEST_F(SinkTest, QuestionsGoToThePicturesElseToTheFirstSound) {
    const ComPtr<IMediaSeeking> seeking = sink.As<IMediaSeeking>();
    int64_t time = 0;
    // With nothing connected only the sink itself can answer: media time is its format, and a
    // change of position has no pin to go to.
    EXPECT_EQ(seeking->ConvertTimeFormat(&time, nullptr, 5, nullptr), E_NOTIMPL);
    EXPECT_EQ(seeking->IsUsingTimeFormat(&TIME_FORMAT_MEDIA_TIME), S_OK);
    EXPECT_EQ(seeking->SetPositions(&time, 1, nullptr, 0), VFW_E_NOT_CONNECTED);

    SourcePin& audio = Connect(AudioType());
    audio.seeks = true;
    // The odd result S_FALSE and the 7 must both come through unchanged.
    EXPECT_CALL(audio, ConvertTimeFormat(_, nullptr, 5, nullptr)).WillOnce(DoAll(SetArgPointee<0>(7), Return(S_FALSE)));
    EXPECT_EQ(seeking->ConvertTimeFormat(&time, nullptr, 5, nullptr), S_FALSE);
    EXPECT_EQ(time, 7);
    Connect(VideoType());    // which can't seek
    // The picture pin now gets the questions, and its refusal stands. The sound isn't asked again,
    // although it could answer.
    EXPECT_EQ(seeking->ConvertTimeFormat(&time, nullptr, 5, nullptr), E_NOTIMPL);
    EXPECT_EQ(seeking->SetPositions(&time, 1, nullptr, 0), E_NOTIMPL);
}

TEST_F(SinkTest, ChangesGoToEveryPin) {
    SourcePin &video = Connect(VideoType()), &audio = Connect(AudioType());
    video.seeks = audio.seeks = true;
    const ComPtr<IMediaSeeking> seeking = sink.As<IMediaSeeking>();
    // The expectations must be met in the order written: a rate goes to the sound first, a
    // position to the pictures first.
    InSequence inOrder;
    EXPECT_CALL(audio, SetRate(2.0)).WillOnce(Return(S_OK));
    EXPECT_CALL(video, SetRate(2.0)).WillOnce(Return(E_INVALIDARG));
    EXPECT_EQ(seeking->SetRate(2.0), E_INVALIDARG);

    int64_t time = 100;
    EXPECT_CALL(video, SetPositions(Pointee(100), 1, nullptr, 0)).WillOnce(DoAll(SetArgPointee<0>(80), Return(S_OK)));
    // The sound is given the original 100, not the 80 that the pictures answered. The caller sees
    // the pictures' result but the time written last, 90.
    EXPECT_CALL(audio, SetPositions(Pointee(100), 1, nullptr, 0)).WillOnce(DoAll(SetArgPointee<0>(90), Return(E_FAIL)));
    EXPECT_EQ(seeking->SetPositions(&time, 1, nullptr, 0), S_OK);
    EXPECT_EQ(time, 90);

    Set("seek-audio", "false");    // then only where the pictures refuse
    // The first call succeeds and leaves the sound alone. The second fails, so the sound is asked
    // and its E_ABORT becomes the result.
    EXPECT_CALL(video, SetPositions).WillOnce(Return(S_OK)).WillOnce(Return(E_FAIL));
    EXPECT_CALL(audio, SetPositions).WillOnce(Return(E_ABORT));
    EXPECT_EQ(seeking->SetPositions(&time, 1, nullptr, 0), S_OK);
    EXPECT_EQ(seeking->SetPositions(&time, 1, nullptr, 0), E_ABORT);
}

}    // namespace
}    // namespace nolvaret
