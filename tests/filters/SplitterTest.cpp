// Splitter, decoders and sink in a graph made by hand, against what the media reader gives for the same file.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <latch>
#include <thread>

#include "family/filters/MediaFilters.h"
#include "formats/AudioProps.h"
#include "formats/FormatText.h"
#include "formats/MediaTypes.h"
#include "foundation/FrameRuntime.h"
#include "platform/com/ClassTable.h"
#include "platform/filters/GraphClasses.h"
#include "platform/filters/GraphInterfaces.h"
#include "platform/filters/Topology.h"
#include "sink/SinkFilter.h"
#include "tests/decoder/Player.h"
#include "tests/media/Clips.h"
#include "tests/sink/SinkReceiver.h"

namespace nolvaret {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Not;

// A graph of splitter and sink whose frames end in a receiver the test can ask. The constructor
// loads and connects, a test may then seek, and PlayToEnd runs it. After a failed load there are
// no pins, names and channels stay empty, and loaded holds the reason.
struct HandGraph {
    // Connects those of the splitter's pins whose names contain one of the texts.
    explicit HandGraph(const std::string& path, const std::vector<std::string>& wanted = {"Video", "Audio"}) {
        RegisterGraphClasses();
        RegisterMediaFilters();
        graph = CreateClass<IGraphBuilder>(CLSID_FilterGraph);
        splitter = CreateClass<IBaseFilter>(CLSID_ZSplitter);
        CreateSinkFilter(sink.Put(), XMLParse::CreateNode("reader"));
        sink.As<IZSinkDS>()->ReceiverSet(receiver.Get(), nullptr, false);
        graph->AddFilter(splitter.Get(), u"Splitter");
        graph->AddFilter(sink.Get(), u"Sink");
        loaded = splitter.As<IFileSourceFilter>()->Load(BStr(path), nullptr);
        for (const ComPtr<IPin>& pin : PinsOf(splitter.Get())) {
            // Recorded before the choice below, so that names also lists the pins left
            // unconnected.
            const std::string name = names.emplace_back(NameOf(pin.Get()));
            if (std::none_of(wanted.begin(), wanted.end(), [&](auto& part) { return name.find(part) != name.npos; }))
                continue;
            // Read anew for each connection, because the sink's last pin is the free one for
            // sound: three audio tracks end up on Audio 1, 2 and 3. The list also holds the
            // reference that keeps the raw pointer input valid.
            const PinList inputs = PinsOf(sink.Get());
            IPin* input = (name.starts_with("Video") ? inputs.front() : inputs.back()).Get();
            EXPECT_EQ(graph->Connect(pin.Get(), input), S_OK) << name;
            channels.push_back(NameOf(input));
        }
    }
    // Stops the graph while its filters and the receiver are still there, since members are
    // released after this body.
    ~HandGraph() { Control()->Stop(); }

    ComPtr<IMediaControl> Control() { return graph.As<IMediaControl>(); }
    HRESULT Seek(double seconds) {
        int64_t time = ToRefTime(seconds);
        return sink.As<IMediaSeeking>()->SetPositions(&time, AM_SEEKING_AbsolutePositioning, nullptr, 0);
    }
    void PlayToEnd() {
        ASSERT_EQ(Control()->Run(), S_OK);
        // One end is awaited for each connected channel, so a channel that never ends would hold
        // the test here.
        for (const std::string& channel : channels) receiver->WaitFor("end " + channel);
    }

    ComPtr<SinkReceiver> receiver = MakeObject<SinkReceiver>();
    ComPtr<IGraphBuilder> graph;
    ComPtr<IBaseFilter> splitter, sink;
    HRESULT loaded;
    std::vector<std::string> names, channels;    // of all the splitter's pins; of the sink's connected ones
};

// One line of text for each picture: its times, break flag, format and a hash of its pixels. Two
// runs are equal if their lines are, and a difference can be read in the test's output. Frames
// that carry sound alone are passed over.
std::vector<std::string> PicturesIn(const std::vector<SinkFrame>& frames) {
    std::vector<std::string> pictures;
    for (const SinkFrame& frame : frames) {
        if (!frame.pixels) continue;
        const std::string_view bytes(reinterpret_cast<const char*>(frame.pixels), frame.pixelBytes);
        pictures.push_back(FormatRefTime(frame.time.rtStartTime) + " to " + FormatRefTime(frame.time.rtEndTime) +
                           (frame.IsBreak() ? " break " : " ") + VideoPropsText(&frame.props.vidProps) + " " +
                           std::to_string(std::hash<std::string_view>()(bytes)));
    }
    return pictures;
}

// The samples from a time on, which must follow each other without a gap.
std::vector<uint8_t> SoundIn(const std::vector<SinkFrame>& frames, int64_t from) {
    std::vector<uint8_t> sound;
    if (frames.empty()) return sound;
    int64_t end = frames[0].time.rtStartTime;
    for (const SinkFrame& frame : frames) {
        // The exchange returns where the previous frame ended and stores the end of this one; for
        // the first frame both sides are its own start.
        EXPECT_EQ(std::exchange(end, frame.time.rtEndTime), frame.time.rtStartTime);
        sound.insert(sound.end(), frame.sound.begin(), frame.sound.end());
    }
    const Z_AUD_PROPS& format = frames[0].props.audProps;
    // The number of samples between the first frame and the time asked for. A sample at 48 kHz
    // lasts 208.33 units of 100 ns, so the second one is stamped 208, which is 0.998 samples,
    // while 209 is 1.003. The added unit keeps such a time from falling to the sample before.
    const int64_t before = AudioTimeToSamplesExact(from + 1, &format, false) -
                           AudioTimeToSamplesExact(frames[0].time.rtStartTime + 1, &format, false);
    EXPECT_GE(before, 0) << "the sound begins after its picture";
    // The clamp keeps the erase within the vector when the sound begins too late or ends before
    // the time asked for.
    sound.erase(sound.begin(), sound.begin() + std::clamp<int64_t>(before * AudioBlockAlign(&format), 0, sound.size()));
    return sound;
}

// Plays the file twice from the same position, through the media reader and through the graph, and
// expects the same length, pictures and sound. The media reader's result is the measure for the
// splitter.
void ExpectSameAsMediaReader(const std::string& path, double position) {
    SCOPED_TRACE("from " + std::to_string(position));
    Player player(path);
    const double length = player.Duration();
    // Has to be set before the play, because the frames themselves are compared after it.
    player.receiver->keepsFrames = true;
    if (position > 0) player.file->FilePosSet(position, 0);
    std::vector<SinkFrame> wanted;
    for (const Taken& taken : player.PlayToEnd()) wanted.emplace_back("", taken.frame.Get());

    HandGraph graph(path);
    int64_t duration = 0;
    graph.sink.As<IMediaSeeking>()->GetDuration(&duration);
    EXPECT_NEAR(ToSeconds(duration), length, 1e-6);
    graph.Seek(position);
    graph.PlayToEnd();
    EXPECT_EQ(PicturesIn(graph.receiver->Frames()), PicturesIn(wanted));

    // The last picture cuts the sound off, or fills it up.
    const int64_t from = wanted.at(0).time.rtStartTime;
    const std::vector<uint8_t> wantedSound = SoundIn(wanted, from);
    std::vector<uint8_t> sound = SoundIn(graph.receiver->Frames("Audio 1"), from);
    // Brings both to one length, with zeros where the splitter gave less. The comparison below
    // needs it, because it reads as many bytes from wantedSound as sound has.
    sound.resize(wantedSound.size());
    // The offset of the first difference equals the size if there is none; otherwise the failure
    // names the byte where the two part.
    EXPECT_EQ(std::mismatch(sound.begin(), sound.end(), wantedSound.begin()).first - sound.begin(), sound.size());
}

class EveryKind : public testing::TestWithParam<Clip> {};

// The clips differ in what can upset times and lengths: reordered pictures, a rate of 30000/1001
// where a picture has about 1471.5 samples, fields, pictures without sound and sound without
// pictures. In two of them the sound is much longer or shorter than the film, 4 s against 0.8 and
// 1.5 s against 8.
const Clip kKinds[] = {
    {.name = "b-frames.mp4"},
    {.name = "no-b-frames.mp4", .video = "-c:v libx264 -preset ultrafast -g 50 -bf 0 -pix_fmt yuv420p"},
    {.name = "opus.mkv",
     .video = "-c:v libx264 -preset ultrafast -g 50 -bf 0 -pix_fmt yuv420p",
     .sound = "-c:a libopus"},
    {.name = "ntsc.mkv", .rate = 30000, .rateDivisor = 1001, .sampleRate = 44100, .sound = "-c:a flac"},
    {.name = "pcm.avi", .video = "-c:v mpeg4 -g 25 -q:v 3", .sound = "-c:a pcm_s16le"},
    {.name = "fields.mxf",
     .video = "-c:v mpeg2video -bf 2 -q:v 3 -flags +ildct+ilme -top 1",
     .sound = "-c:a pcm_s24le"},
    {.name = "film.wmv", .video = "-c:v wmv2 -q:v 3", .sound = "-c:a wmav2"},
    {.name = "broadcast.ts", .video = "-c:v mpeg2video -bf 2 -q:v 3", .sound = "-c:a mp2"},
    {.name = "alpha.mov", .video = "-c:v qtrle -pix_fmt argb", .soundSeconds = 0},
    {.name = "slow.mov", .frames = 8, .rate = 2, .video = "-c:v mjpeg", .sound = "-c:a pcm_s16le"},
    {.name = "long-sound.mkv", .frames = 20, .soundSeconds = 4, .sound = "-c:a pcm_s16le"},
    {.name = "short-sound.mov", .frames = 200, .soundSeconds = 1.5, .sound = "-c:a pcm_s16le"},
    {.name = "song.wav", .frames = 0, .soundSeconds = 4.01, .sound = "-c:a pcm_s16le"},
    {.name = "8-bit.wav", .frames = 0, .soundSeconds = 4, .sound = "-c:a pcm_u8"},
    {.name = "song.mp3", .frames = 0, .soundSeconds = 4, .sound = "-c:a libmp3lame"},
};
INSTANTIATE_TEST_SUITE_P(Splitter, EveryKind, testing::ValuesIn(kKinds));

TEST_P(EveryKind, GivesThePicturesAndSamplesOfTheMediaReader) {
    const std::string path = MakeClip(GetParam());
    // At 25 frames a second 1.019 lies within picture 25 and 2.9995 just before picture 75 begins.
    // 1000 is far behind the end of each clip.
    for (double position : {0.0, 1.019, 2.9995, 1000.0}) ExpectSameAsMediaReader(path, position);
}

TEST(Splitter, ShowsAStillAsLongAsTheMediaReader) {
    const std::string path = MakeClip({.name = "still.png", .frames = 1, .video = "-c:v png", .soundSeconds = 0});
    ExpectSameAsMediaReader(path, 3599.5);    // of an hour
}

TEST(Splitter, AChangeOfSizeComesWithItsFirstPicture) {
    const Clip small{.name = "small.ts", .frames = 25, .video = "-c:v mpeg2video -q:v 3", .soundSeconds = 0};
    Clip large = small;
    large.width = 960;
    large.height = 576;
    // Transport streams can be joined by putting their bytes together. The size is part of the
    // text for each picture, so a change that came one picture early or late would show.
    ExpectSameAsMediaReader(MakeFile("joined.ts", ReadWholeFile(MakeClip(small)) + ReadWholeFile(MakeClip(large))), 0);
}

TEST(Splitter, AllSoundLeavesAtTheRateAndWidthOfTheFirstTrack) {
    // The three sound tracks differ in rate, sample width or channels. Of the two video tracks the
    // second is connected, to the sink's one video channel.
    HandGraph graph(MakeClip({.name = "tracks.mov",
                              .frames = 50,
                              .more = "-map 0:v -map 0:v -map 1:a -map 1:a -map 1:a -c:a:0 pcm_s24le -c:a:1 pcm_s16le "
                                      "-ar:a:1 44100 -ac:a:1 1 -ar:a:2 32000"}),
                    {"Video 2", "Audio"});
    EXPECT_THAT(graph.names, ElementsAre("Video 1", "Video 2", "Audio 1", "Audio 2", "Audio 3"));
    const PinList pins = PinsOf(graph.splitter.Get());
    EXPECT_EQ(TypesOf(pins[0].Get()).at(0).subtype, SubtypeFromCode(0x34363248));    // "H264"
    EXPECT_EQ(CheckAudioMediaType(&TypesOf(pins[3].Get()).at(0), WAVE_FORMAT_PCM), S_OK);
    EXPECT_NE(CheckAudioMediaType(&TypesOf(pins[4].Get()).at(0), WAVE_FORMAT_PCM), S_OK);
    graph.PlayToEnd();
    EXPECT_EQ(graph.receiver->Frames().size(), 50u);
    // The first track sets 48000 Hz and 24 bits. The second, 44100 Hz and 16 bits in the file, is
    // converted to that but stays mono.
    for (const auto& [channel, format] : {std::pair{"Audio 1", "2,48000,24i:0"}, std::pair{"Audio 2", "1,48000,24i:0"},
                                          std::pair{"Audio 3", "2,48000,24i:0"}}) {
        const std::vector<SinkFrame> frames = graph.receiver->Frames(channel);
        EXPECT_EQ(AudioPropsToText(&frames.at(0).props.audProps), format);
        EXPECT_NEAR(ToSeconds(frames.back().time.rtEndTime), 2, 0.05) << channel;
    }
}

TEST(Splitter, EachProgramOfATransportStreamBeginsAtItsOwnZero) {
    // The pictures of program 7 are stamped one second later than those of program 3. Its first
    // picture must still come at 0 and be number 0, so the shift isn't mistaken for a gap at the
    // beginning.
    HandGraph graph(MakeClip({.name = "programs.ts",
                              .frames = 50,
                              .video = "-c:v mpeg2video -q:v 3",
                              .sound = "-c:a mp2",
                              .more = "-map 0:v -map 1:a -map 0:v -filter:v:1 setpts=PTS+1/TB -vsync passthrough "
                                      "-program program_num=3:st=0:st=1 -program program_num=7:st=2"}),
                    {"Pr 7"});
    EXPECT_THAT(graph.names, ElementsAre("Video PID 256 (Pr 3)", "Video PID 258 (Pr 7)", "Audio PID 257 (Pr 3)"));
    graph.PlayToEnd();
    const std::vector<SinkFrame> frames = graph.receiver->Frames();
    ASSERT_EQ(frames.size(), 50u);
    EXPECT_EQ(frames[0].time.rtStartTime, 0);
    EXPECT_EQ(NumberOf(frames[0].frame.Get()), 0);
}

// The packer downstream waits for the sound of each picture, and this receiver does the same.
TEST(Splitter, PicturesDontWaitInVainForSoundThatEndedOrIsBroken) {
    // The pictures last 10 s and the sound 1 s. In the second clip the sound has its full length,
    // but its packets are damaged.
    const Clip shortSound{.name = "early.mkv", .frames = 250, .soundSeconds = 1, .sound = "-c:a pcm_s16le"};
    const Clip brokenSound{.name = "noise.mkv", .frames = 250, .sound = "-c:a flac -bsf:a noise=amount=2"};
    for (const Clip& clip : {shortSound, brokenSound}) {
        HandGraph graph(MakeClip(clip));
        graph.receiver->onFrame = [&](const SinkFrame& frame) {
            // Sound is counted in blocks of 40 ms, the length of a picture: the first picture
            // waits for 1 block and the last, which ends at 10 s, for 250. The wait holds up the
            // delivery of that picture, so sound must be able to arrive in the meantime, and its
            // end must release the wait.
            const auto blocks = static_cast<size_t>(frame.time.rtEndTime / (40 * kMillisecond));
            if (frame.pixels) graph.receiver->Frames("Audio 1", blocks);
            return S_OK;
        };
        graph.PlayToEnd();
        EXPECT_EQ(graph.receiver->Frames().size(), 250u) << clip.name;
    }
}

TEST(Splitter, DisabledSoundRestsWithoutAnEnd) {
    HandGraph graph(MakeClip({}));
    PropsSetAny(graph.sink.Get(), "audio.disabled", "true");
    graph.Control()->Run();
    // PlayToEnd won't do here, because it would also wait for the end of the sound channel, which
    // doesn't come.
    graph.receiver->WaitFor("end Video");
    EXPECT_EQ(graph.receiver->Frames().size(), 100u);
    EXPECT_THAT(graph.receiver->Notes(), ElementsAre("format Video", "end Video"));
}

TEST(Splitter, EachSeekInAPauseShowsItsPictureAndTheStreamThenGoesOn) {
    HandGraph graph(MakeClip({}));
    ASSERT_EQ(graph.Control()->Pause(), S_OK);
    graph.receiver->Frames("Video", 1);
    size_t count = 1;
    // The numbers go forwards and backwards, and from 50 to 49, so a picture can't be reached just
    // by reading on. Each seek must bring exactly one picture, marked as a break.
    for (int number : {73, 2, 99, 50, 49, 90}) {
        ASSERT_EQ(graph.Seek(number / 25.0), S_OK);
        const std::vector<SinkFrame> frames = graph.receiver->Frames("Video", ++count);
        EXPECT_EQ(frames.size(), count);
        EXPECT_EQ(NumberOf(frames.back().frame.Get()), number);
        EXPECT_TRUE(frames.back().IsBreak());
    }
    EXPECT_THAT(graph.receiver->Notes(), Not(Contains("end Video")));
    graph.PlayToEnd();
    // The last seek has shown picture 90 already, so running on adds 91 to 99, which are 9.
    EXPECT_EQ(graph.receiver->Frames().size(), count + 9);
}

TEST(Splitter, IsPositionedAndAskedThroughTheManager) {
    HandGraph graph(MakeClip({}));
    const ComPtr<IMediaSeeking> seeking = graph.graph.As<IMediaSeeking>();
    // The clip has 100 pictures and ends at 4 s. From 3 s on there are 25 left, which is what the
    // play at the end of this test must give.
    int64_t time = 3 * kSecond, current = 0, stop = 0, converted = 0;
    ASSERT_EQ(seeking->SetPositions(&time, AM_SEEKING_AbsolutePositioning, nullptr, 0), S_OK);
    EXPECT_EQ(seeking->GetPositions(&current, &stop), S_OK);
    EXPECT_EQ(current, time);
    EXPECT_EQ(stop, 4 * kSecond);

    uint32_t asked = AM_SEEKING_CanSeekAbsolute | 0x100;
    // S_FALSE says that a part of what was asked is supported, and the call leaves just that part
    // in asked.
    EXPECT_EQ(seeking->CheckCapabilities(&asked), S_FALSE);
    EXPECT_EQ(asked, AM_SEEKING_CanSeekAbsolute);
    GUID format{};
    EXPECT_EQ(seeking->QueryPreferredFormat(&format), S_OK);
    EXPECT_EQ(seeking->SetTimeFormat(&format), S_OK);
    EXPECT_EQ(seeking->SetTimeFormat(&CLSID_ZSplitter), E_INVALIDARG);
    // A null source format stands for the one in use. As that is also the target, the time must
    // come back unchanged.
    EXPECT_EQ(seeking->ConvertTimeFormat(&converted, &format, time, nullptr), S_OK);
    EXPECT_EQ(converted, time);
    EXPECT_EQ(seeking->SetRate(2), E_INVALIDARG);

    graph.PlayToEnd();
    const std::vector<std::string> pictures = PicturesIn(graph.receiver->Frames());
    ASSERT_EQ(pictures.size(), 25u);
    EXPECT_THAT(pictures[0], testing::StartsWith(FormatRefTime(time) + " to"));
}

TEST(Splitter, PlaysAgainAfterItsEndAndAfterAStop) {
    HandGraph graph(MakeClip({}));
    graph.PlayToEnd();
    // Drops the frames of the first run, so that the count below is that of the second one. This
    // seek comes while the graph still runs after its end, the next one after a stop.
    graph.receiver->Forget();
    graph.Seek(3);
    graph.PlayToEnd();
    EXPECT_EQ(graph.receiver->Frames().size(), 25u);
    graph.Control()->Stop();
    graph.receiver->Forget();
    graph.Seek(2);
    graph.PlayToEnd();
    EXPECT_EQ(graph.receiver->Frames().size(), 50u);
}

// Looks through the descriptors of this process under /proc, so the path must be written as the
// link gives it. A descriptor may be closed by another thread between listing and reading; with
// the error code this gives an empty path instead of an exception.
bool IsOpen(const std::string& path) {
    std::error_code gone;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd"))
        if (std::filesystem::read_symlink(entry, gone) == path) return true;
    return false;
}

TEST(Splitter, AStopInsideTheReceiverEndsASeekThatWaitsForItAndLeavesNoFileOpen) {
    const std::string path = MakeClip({});
    {
        HandGraph graph(path);
        EXPECT_TRUE(IsOpen(path));
        std::latch inside(1), stopped(1);
        // Sound passes at once, and the first picture does the rest. A seek from inside its
        // delivery is refused. Then the main thread seeks, the flush shows that this has begun,
        // and the stop comes from the delivering thread, which that seek is waiting for.
        graph.receiver->onFrame = [&](const SinkFrame& frame) {
            if (!frame.pixels) return S_OK;
            EXPECT_EQ(graph.Seek(2), VFW_E_WRONG_STATE);
            inside.count_down();
            graph.receiver->WaitFor("flush Video");
            graph.Control()->Stop();
            stopped.count_down();
            return S_OK;
        };
        graph.Control()->Run();
        inside.wait();
        // This call must return although the graph is stopped under it; otherwise the test hangs
        // here.
        graph.Seek(1);
        stopped.wait();
        EXPECT_THAT(graph.receiver->Notes(), Not(Contains("end Video")));
    }
    while (IsOpen(path)) std::this_thread::yield();    // the thread that stopped ends by itself
}

TEST(Splitter, AStopGivesUpOnAThreadThatStaysInTheReceiver) {
    const std::string path = MakeClip({});
    std::latch inside(1), released(1);
    // Declared outside the block like the latches, since the held thread still uses them after the
    // graph is gone.
    ComPtr<SinkReceiver> receiver;
    {
        HandGraph graph(path, {"Video"});
        receiver = graph.receiver;
        // Keeps the delivering thread inside the receiver until the graph has been destroyed. The
        // destructor stops the graph at the end of the block and released is counted down after
        // that, so a stop that waited for this thread without limit would never return.
        receiver->onFrame = [&](const SinkFrame&) {
            inside.count_down();
            released.wait();
            return S_OK;
        };
        graph.Control()->Run();
        inside.wait();
    }
    released.count_down();
    while (IsOpen(path)) std::this_thread::yield();
    // The thread has let go of the file by now, and after its release it delivered nothing more.
    EXPECT_EQ(receiver->Frames().size(), 1u);
}

TEST(Splitter, DamagedAndCutFilesPlayAsFarAsTheMediaReaderPlaysThem) {
    const std::string whole = ReadWholeFile(
        MakeClip({.name = "whole.ts", .frames = 200, .video = "-c:v mpeg2video -q:v 2", .sound = "-c:a mp2"}));
    std::string damaged = whole;
    // Overwrites 1000 bytes in steps of 30'000, from 50'000 on, and leaves the length as it was.
    // The condition keeps the last piece within the file.
    for (size_t at = 50'000; at + 1000 < damaged.size(); at += 30'000) damaged.replace(at, 1000, 1000, char(at / 1000));
    // With faststart the index stands at the front, so half of the file can still be opened and
    // played up to the cut.
    const std::string movie = ReadWholeFile(MakeClip({.name = "front.mp4", .more = "-movflags faststart"}));
    for (const std::string& path :
         {MakeFile("damaged.ts", damaged), MakeFile("cut.ts", whole.substr(0, whole.size() / 2)),
          MakeFile("cut.mp4", movie.substr(0, movie.size() / 2))}) {
        HandGraph graph(path);
        graph.PlayToEnd();
        EXPECT_EQ(graph.receiver->Frames().size(), Player(path).PlayToEnd().size()) << path;
    }
}

TEST(Splitter, WhatCantBePlayedFailsToLoadAsItFailsToOpen) {
    // Here the index is at the end of the file, so the half kept below has none and can't be
    // opened, unlike the cut film of the test before.
    const std::string movie = ReadWholeFile(MakeClip({}));
    for (const std::string& path :
         {MakeFile("empty.mp4", ""), MakeFile("notes.txt", "no film\n"), std::string("/no/such.mp4"),
          MakeFile("no-index.mp4", movie.substr(0, movie.size() / 2))}) {
        HandGraph graph(path);
        EXPECT_TRUE(FAILED(graph.loaded)) << path;
        // The splitter must give the same error code as the media reader, not just some failure,
        // and it must show no pins.
        EXPECT_EQ(graph.loaded, Player(path).opened) << path;
        EXPECT_THAT(graph.names, ElementsAre());
    }
}

}    // namespace
}    // namespace nolvaret
