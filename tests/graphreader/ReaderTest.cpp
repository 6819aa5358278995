// The graph reader as its file object drives it, beside the media reader.
#include <gmock/gmock.h>

#include <list>
#include <random>

#include "graph/CZFileChain.h"
#include "packer/IZPackerImpl.h"
#include "platform/system/Waitable.h"
#include "proptree/PropertyTree.h"
#include "proptree/XmlReader.h"
#include "readers/DeliveryGate.h"
#include "readers/GraphChoice.h"
#include "readers/ReaderCreation.h"
#include "sink/SinkInterface.h"
#include "tests/decoder/Player.h"
#include "tests/decoder/StreamServer.h"
#include "tests/graphreader/GraphTools.h"

namespace nolvaret {
namespace {

XMLParse::XMLNodePtr Options(const std::string& text) {
    const XMLParse::XMLNodePtr options = XMLParse::CreateNode("file");
    ParseAttributes(options, text);
    return options;
}

ComPtr<IZPacker_I> NewReader() {
    UseFilters();
    ComPtr<IZPacker_I> reader;
    CreateDSReader(&reader);
    return reader;
}

// The public constructor hands a finished reader to the private one, so NewReader, and with it
// UseFilters, has run before GraphReaderParameters is called. As two arguments of one call to
// Player they would run in no fixed order.
struct GraphPlayer : Player {
    explicit GraphPlayer(const std::string& path, const std::string& options = {})
        : GraphPlayer(NewReader(), path, options) {}

private:
    GraphPlayer(ComPtr<IZPacker_I> reader, const std::string& path, const std::string& options)
        : Player(reader, path, GraphReaderParameters(Options(options), path)) {}
};

// Copies the bytes, so that two pictures compare by content with ==. The frame must still be held
// in taken, so SameFrames sets keepsFrames before it plays.
std::vector<uint8_t> PixelsOf(const Taken& taken) {
    int32_t size = 0;
    uint8_t* pixels = nullptr;
    taken.frame->FrameVideoGetBytes(&size, &pixels);
    return {pixels, pixels + size};
}

// PCM loses nothing in coding, so a test can compare single samples of this film with exact
// levels.
const Clip kPcmFilm{.name = "pcm.mov", .sound = "-c:a pcm_s16le"};

// ---- The same as the media reader ----

struct SameFrames : testing::TestWithParam<Clip> {};
// The list covers the edges as well as the formats: a.mxf has B-frames, so its pictures are stored
// in another order than they are shown, while in-order.mxf has none; silent.mp4 has no sound,
// a.wav no pictures, and ntsc.mov a frame time that is no whole number of milliseconds.
INSTANTIATE_TEST_SUITE_P(
    GraphReader, SameFrames,
    testing::Values(Clip{}, kPcmFilm, Clip{.name = "a.avi", .video = "-c:v mpeg4 -q:v 3", .sound = "-c:a mp2"},
                    Clip{.name = "a.mkv", .sound = "-c:a flac"},
                    Clip{.name = "a.mxf", .video = "-c:v mpeg2video -q:v 3 -bf 2", .sound = "-c:a pcm_s16le"},
                    Clip{.name = "in-order.mxf", .video = "-c:v mpeg2video -q:v 3", .sound = "-c:a pcm_s16le"},
                    Clip{.name = "a.wmv", .video = "-c:v wmv2 -q:v 3", .sound = "-c:a wmav2"},
                    Clip{.name = "a.ts", .sound = "-c:a mp2"}, Clip{.name = "silent.mp4", .soundSeconds = 0},
                    Clip{.name = "ntsc.mov",
                         .frames = 200,
                         .rate = 30000,
                         .rateDivisor = 1001,
                         .width = 64,
                         .height = 48,
                         .sound = "-c:a pcm_s16le"},
                    Clip{.name = "a.wav", .frames = 0, .soundSeconds = 4, .sound = "-c:a pcm_s16le"}));

// The two readers may end a frame a sample apart.
void ExpectSameSound(std::vector<int16_t> got, std::vector<int16_t> want) {
    // The sizes count single values, not samples: a difference of 2 is one sample of stereo sound.
    // Both vectors are then cut to the shorter length, which is why they come by value.
    EXPECT_NEAR(got.size(), want.size(), 2);
    got.resize(std::min(got.size(), want.size()));
    want.resize(got.size());
    // Compares the index of the first difference with the length, so a failure tells where the
    // sounds part instead of printing them.
    EXPECT_EQ(std::mismatch(got.begin(), got.end(), want.begin()).first - got.begin(), std::ssize(got));
}

TEST_P(SameFrames, FromTheStartAndFromAPosition) {
    const std::string path = MakeClip(GetParam());
    // At 25 frames a second, 2.85 s is 71.25 frames, a position inside a picture and not on its
    // start. Both readers must choose the same picture for it.
    for (double position : {0.0, 2.85}) {
        SCOPED_TRACE(position);
        Player media(path);
        GraphPlayer graph(path);
        ASSERT_EQ(graph.opened, S_OK);
        EXPECT_NEAR(graph.Duration(), media.Duration(), 0.001);
        // The cast gives both entries the type Player*; without it the braced list has two pointer
        // types and the loop doesn't compile.
        for (Player* player : {&media, static_cast<Player*>(&graph)}) {
            player->receiver->keepsFrames = player->receiver->keepsSound = true;
            player->file->FilePosSet(position, 0);
        }
        const std::vector<Taken> got = graph.PlayToEnd();
        const std::vector<Taken> want = media.PlayToEnd();
        // Two empty lists would be equal, so this comes first. The comparison of the numbers after
        // it also proves equal lengths, without which want[i] could run past its end.
        ASSERT_FALSE(got.empty());
        ASSERT_EQ(NumbersOf(got), NumbersOf(want));
        for (size_t i = 0; i < got.size(); ++i) {
            ASSERT_NEAR(got[i].start, want[i].start, 1) << i;
            // A break belongs to the first frame alone, also after a position, and the flag of the
            // last frame to the last alone.
            ASSERT_EQ(got[i].IsBreak(), i == 0) << i;
            ASSERT_EQ((got[i].flags & eZFF_Last) != 0, i + 1 == got.size()) << i;
            ASSERT_TRUE(PixelsOf(got[i]) == PixelsOf(want[i])) << i;
        }
        ExpectSameSound(graph.receiver->sound, media.receiver->sound);
        graph.packer->PackerClose_I();
        // Counted after the close: the end came once with the last frame, and closing must not
        // send another.
        EXPECT_EQ(graph.receiver->Ends(), 1);
    }
}

// Without an index that tells where the second recording begins, a seek goes by bytes.
TEST(BothReaders, FindTheStartAndTheGridOfFramesInAJoinedRecording) {
    // The fixed mux rate makes bytes proportional to time, and a key picture comes every 10
    // pictures. Joining the file to itself gives 200 pictures whose time stamps start over in the
    // middle.
    const std::string half = ReadWholeFile(MakeClip(
        {.name = "half.ts", .video = "-c:v mpeg2video -g 10 -q:v 2", .soundSeconds = 0, .more = "-muxrate 8M"}));
    const std::string path = MakeFile("joined.ts", half + half);
    Player media(path);
    GraphPlayer graph(path);
    for (Player* player : {&media, static_cast<Player*>(&graph)}) {
        SCOPED_TRACE(player == &media ? "media reader" : "graph");
        ASSERT_EQ(player->PlayToEnd().size(), 200u);
        // Picture 3 lies inside a group of ten, so decoding has to begin before it and drop what
        // comes earlier. Picture 50 is at 2 s, far enough in for a seek by bytes.
        for (int number : {0, 3, 50}) {
            player->receiver->Forget();
            player->file->FilePosSet(number * 0.04, 0);
            player->receiver->WaitForEnd();
            const Taken first = player->receiver->Frames().at(0);
            EXPECT_EQ(first.start, number * kSecond / 25);
            // Up to picture 24 the content must match too. For 50 just the time is checked, which
            // must lie on the grid: 50 * kSecond / 25 is 2 s.
            if (number < 25) {
                EXPECT_EQ(first.number, number);
            }
        }
    }
}

// ---- Networks ----

TEST(GraphReader, PlaysAFileWholeFromAWebServerThatCantSeek) {
    const std::string film =
        ReadWholeFile(MakeClip({.name = "a.wmv", .video = "-c:v wmv2 -q:v 3", .sound = "-c:a wmav2"}));
    // The answer carries neither a length nor a word about ranges, and each request gets the film
    // from its first byte.
    const stream_server::Server server("", true, [&](const std::string&) { return "HTTP/1.1 200 OK\r\n\r\n" + film; });
    GraphPlayer player(server.Url("http") + "/a.wmv");
    ASSERT_EQ(player.opened, S_OK);
    EXPECT_EQ(NumbersOf(player.PlayToEnd()), Sequence(0, 100));
    // One caller proves that opening and playing shared a single connection; a second request
    // would have begun the film again.
    EXPECT_EQ(server.Callers(), 1);
}

// It has ended before the graph starts, and the look at its streams has used up its first packets.
TEST(GraphReader, PlaysAShortStreamWhole) {
    const Clip clips[] = {
        {.name = "short.ts", .sound = "-c:a mp2"},
        {.name = "twice.ts", .sound = "-c:a mp2", .more = "-map 0:v -map 0:v -map 1:a"},
    };
    for (const Clip& clip : clips) {
        SCOPED_TRACE(clip.name);
        const stream_server::Server server(ReadWholeFile(MakeClip(clip)));
        Player media(server.Url());
        GraphPlayer graph(server.Url());
        ASSERT_EQ(graph.opened, S_OK);
        EXPECT_EQ(NumbersOf(graph.PlayToEnd()), Sequence(0, 100));
        media.PlayToEnd();
        ExpectSameSound(graph.receiver->sound, media.receiver->sound);
    }
}

// The chain of its type calls it, and then the manager.
TEST(GraphReader, GivesASilentServerUpInTheTimeThatTheItemAllows) {
    const stream_server::Server server("", false);
    const auto began = std::chrono::steady_clock::now();
    // The player is a temporary and is destroyed within this statement, so the time measured below
    // includes its closing.
    EXPECT_EQ(GraphPlayer(server.Url("http") + "/a.wmv", "open_url.max_wait=300").opened, Z_E_TIMEOUT);
    EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(10));    // the default
}

// The opening runs in a thread of its own because it blocks for as long as the server is silent. A
// Player would not do here, since it has already tried to open when its constructor returns.
TEST(GraphReader, ACloseEndsTheOpeningOfASilentServer) {
    for (const char* scheme : {"http", "tcp"}) {    // by the chain of its type, and by the manager's
        stream_server::Server server("", false);
        const std::string url = server.Url(scheme) + "/a.wmv";
        const ComPtr<IZPacker_I> reader = NewReader();
        reader.As<IZFile>()->FileNameSet(BStr(url),
                                         BStr(GraphReaderParameters(Options("open_url.max_wait=600000"), url)));
        HRESULT opened = S_OK;
        std::thread opener([&] { opened = reader->PackerOpen_I(nullptr); });
        // Makes sure that the opening has reached the network. Without this wait the close could
        // come before there is anything to end.
        server.WaitForCaller();
        reader->PackerClose_I();
        opener.join();
        // The item allows 600000 ms, ten minutes, so the opening can end this soon only through
        // the close. The single caller shows that no further attempt to connect followed the
        // abort.
        EXPECT_EQ(opened, E_ABORT) << scheme;
        EXPECT_EQ(server.Callers(), 1) << scheme;
    }
}

TEST(GraphReader, PlaysALiveStreamAndIgnoresPositions) {
    const stream_server::Server server(ReadWholeFile(MakeClip({.name = "live.ts",
                                                               .frames = 1500,
                                                               .width = 64,
                                                               .height = 48,
                                                               .video = "-c:v mpeg2video -g 25 -q:v 3",
                                                               .sound = "-c:a mp2"})));
    GraphPlayer player(server.Url());
    ASSERT_EQ(player.opened, S_OK);
    // The position is set from inside the delivery of picture 1400, and its result goes back as
    // the receiver's answer. The unbroken run from 0 to 1499 below proves that it moved nothing
    // and stopped nothing.
    player.receiver->onFrame = [&](const Taken& taken) {
        return taken.number == 1400 ? player.file->FilePosSet(0, 0) : S_OK;
    };
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(NumbersOf(frames), Sequence(0, 1500));
    // One picture lasts 1/25 s, which at 48000 Hz is 1920 samples.
    EXPECT_EQ(frames[10].samples, 1920);
}

// ---- Steering ----

TEST(GraphReader, KnowsItsStates) {
    const std::string path = MakeClip({});
    const ComPtr<IZPacker_I> reader = NewReader();
    const ComPtr<IZFile> file = reader.As<IZFile>();
    Z_VID_PROPS video{};
    Z_AUD_PROPS audio{};
    EXPECT_EQ(reader->PackerOpen_I(nullptr), VFW_E_WRONG_STATE);
    // The second round uses the same reader after a close, which must leave it ready for a new
    // name and a new opening.
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(file->FileNameSet(BStr(path), u"parameters='a=1'"), S_OK);
        EXPECT_EQ(file->FilePlayStart(), VFW_E_WRONG_STATE);
        EXPECT_EQ(reader->PackerFormatGet_I(&video, &audio), VFW_E_WRONG_STATE);

        const ComPtr<Receiver> receiver = MakeObject<Receiver>(), other = MakeObject<Receiver>();
        ASSERT_EQ(reader->PackerOpen_I(receiver.Get()), S_OK);
        // A second opening changes nothing: the frame awaited below still arrives at the first
        // receiver, not at this one.
        EXPECT_EQ(reader->PackerOpen_I(other.Get()), S_FALSE);
        EXPECT_EQ(file->FileNameSet(u"other.mp4", nullptr), VFW_E_WRONG_STATE);
        EXPECT_EQ(reader->PackerFormatGet_I(&video, &audio), S_OK);    // before it has started
        EXPECT_EQ(video.nWidth, 320);
        EXPECT_EQ(audio.nChannels, 2);
        EXPECT_EQ(ListRunning("FilterGraph").size(), 1u);
        EXPECT_EQ(file->FilePlayStop(0), S_FALSE);
        // A position before the start is accepted and counts as 0, as the number of the first
        // frame shows.
        EXPECT_EQ(file->FilePosSet(-3, 0), S_OK);
        EXPECT_EQ(file->FilePlayStart(), S_OK);
        EXPECT_EQ(file->FilePlayStart(), S_FALSE);
        EXPECT_EQ(receiver->WaitFor(1).number, 0);
        EXPECT_EQ(reader->PackerClose_I(), S_OK);
    }
    BStr value;
    // Read after the last close: the parameters given with the name outlive it.
    reader.As<IZProps>()->PropsGet(u"parameters::a", value.Put());
    EXPECT_EQ(value.Utf8(), "1");
}

TEST(GraphReader, ShowsEachPositionExactlyWithItsSound) {
    GraphPlayer player(MakeClip(kPcmFilm));
    player.receiver->keepsSound = true;
    player.receiver->onFrame = [](const Taken&) { return OUTPUT_E_HANDLED; };    // one frame, then it rests
    player.Start();
    player.receiver->WaitFor(1);
    // The fixed seed gives the same positions in each run, so a failure can be repeated.
    std::mt19937 random(7);
    for (int round = 0; round < 60; ++round) {
        // Every third round takes the start of a second: rounds 0, 3, 6 and 9 give 0, 75, 50 and
        // 25. Round 1 takes the last picture, and the others take any of the 100.
        const int number = round % 3 == 0 ? round % 4 * 25 : round == 1 ? 99 : static_cast<int>(random() % 100);
        // Has to come before the new position, or WaitFor(1) could return the frame of the round
        // before.
        player.receiver->Forget();
        // Adds 0 to 0.03 s, less than the 0.04 s of a picture, so the same picture is still the
        // right one. For 99 the position is 1000 s, far past the end, which must show the last
        // picture.
        player.file->FilePosSet(number == 99 ? 1000 : number * 0.04 + 0.01 * (round % 4), 0);
        const Taken shown = player.receiver->WaitFor(1);
        ASSERT_EQ(shown.number, number);
        EXPECT_TRUE(shown.IsBreak());
        ASSERT_EQ(shown.samples, 1920);
        // A beep starts with each second, so its first level shows at pictures 0, 25, 50 and 75,
        // and silence elsewhere. Round 3 asks for 3.03 s and still expects the first sample of
        // picture 75: the sound starts with the picture, not at the position.
        EXPECT_EQ(player.receiver->sound[0], number % 25 == 0 ? BeepLevel(0) : 0) << number;
        EXPECT_EQ(player.receiver->Ends(), 0);
    }
}

TEST(GraphReader, ServesTheLastOfABurstOfPositions) {
    GraphPlayer player(MakeClip({}));
    Event blocked, mayReturn;
    // Holds the delivery inside picture 0 while the test sets its thirty positions, so that they
    // pile up instead of being served one by one.
    player.receiver->onFrame = [&](const Taken& taken) {
        if (taken.number != 0) return S_OK;
        blocked.Set();
        mayReturn.Wait(kForever);
        return E_ABORT;
    };
    player.Start();
    blocked.Wait(kForever);
    for (int number = 31; number <= 60; ++number) player.file->FilePosSet(number * 0.04, 0);
    mayReturn.Set();
    player.receiver->WaitForEnd();
    EXPECT_EQ(NumbersOf(player.receiver->Frames()), Sequence(60, 40));
    // Thirty positions may cause two flushes at most: those overtaken by a later one are dropped,
    // not worked off.
    EXPECT_LE(player.receiver->Flushes(), 2);
}

TEST(GraphReader, ActsOnTheReceiversAnswers) {
    GraphPlayer player(MakeClip({}));
    std::vector<int> offered;
    Event rests;
    // Each answer has its own effect. A failure at 10 loses that picture and play goes on, as it
    // does after 20. The stop at 30 rests after the picture is taken, so 31 is next. At 40 the
    // picture is refused and offered again after the next start. At 50 and 99 it is taken and the
    // reader rests.
    player.receiver->onFrame = [&](const Taken& taken) {
        const bool isAgain = !offered.empty() && offered.back() == taken.number;
        offered.push_back(taken.number);
        if (taken.number == 10) return E_FAIL;    // lost
        if (taken.number == 20) return PLAYLIST_S_IN_TRANSITION;
        if (taken.number == 30) player.file->FilePlayStop(0);
        if (taken.number == 30 || taken.number == 50 || taken.number == 99 || (taken.number == 40 && !isAgain))
            rests.Set();
        if (taken.number == 40 && !isAgain) return PACKER_E_NOT_CURRENT;
        return taken.number == 50 || taken.number == 99 ? OUTPUT_E_HANDLED : S_OK;
    };
    player.Start();
    // Each pass waits for one rest, checks that nothing followed it and starts the reader again.
    // Picture 40 is in the list once, because its second offer is answered with S_OK and play runs
    // on to 50.
    for (int last : {30, 40, 50, 99}) {
        rests.Wait(kForever);
        std::this_thread::sleep_for(std::chrono::milliseconds(30));    // for frames that must not come
        ASSERT_EQ(offered.back(), last);
        player.file->FilePlayStart();
    }
    player.packer->PackerClose_I();
    std::vector<int> want = Sequence(0, 100);
    // The run is 0 to 99 with 40 twice in a row, 101 offers in all.
    want.insert(want.begin() + 40, 40);
    EXPECT_EQ(offered, want);
    EXPECT_EQ(player.receiver->Ends(), 0);    // the last frame's answer has dealt with it
}

TEST(GraphReader, LosesNoPictureToStopsAndStarts) {
    GraphPlayer player(MakeClip({.name = "long.mp4", .frames = 1500, .width = 64, .height = 48, .soundSeconds = 60}));
    player.Start();
    // The stops fall at arbitrary moments, also while a picture is on its way. Each of the 1500
    // must still arrive once and in order, neither dropped by a stop nor repeated by a start.
    while (player.receiver->Ends() == 0) {
        player.file->FilePlayStop(0);
        player.file->FilePlayStart();
        std::this_thread::yield();
    }
    EXPECT_EQ(NumbersOf(player.receiver->Frames()), Sequence(0, 1500));
}

// ---- Channels ----

TEST(GraphReader, GivesEveryPictureWhateverTheSoundDoes) {
    const std::string path =
        MakeClip({.name = "brief.mp4", .frames = 1500, .width = 64, .height = 48, .soundSeconds = 1});
    for (const char* options : {"", "audio.disabled=1"}) {
        GraphPlayer player(path, options);
        const std::vector<Taken> frames = player.PlayToEnd();
        EXPECT_EQ(NumbersOf(frames), Sequence(0, 1500)) << options;
        // An empty option string has '\0' as its first character, so that case expects 1920: the
        // last picture still has its full share of samples, 59 s after the sound ended. With the
        // sound disabled there are none.
        EXPECT_EQ(frames.back().samples, *options ? 0 : 1920);
        player.receiver->Forget();
        player.file->FilePosSet(59, 0);
        player.receiver->WaitForEnd();
        // 59 s is picture 59 * 25 = 1475, which leaves 25 of the 1500. The sound ended long before
        // this position and must not hold the pictures back.
        EXPECT_EQ(NumbersOf(player.receiver->Frames()), Sequence(1475, 25)) << options;
    }
}

// The second picture stream begins at picture 20. The second sound is mono at 32 kHz and ends after 1.5 s; the third
// has 24 bits.
std::string MakeFilmWithTracks() {
    return MakeClip({.name = "tracks.mov",
                     .sound = "-c:a pcm_s16le",
                     .more = "-filter_complex '[0:v]trim=start_frame=20,setpts=PTS-STARTPTS,fps=25[v];"
                             "[1:a]atrim=end=1.5,pan=mono|c0=c1,aresample=32000[a]' "
                             "-map 0:v -map '[v]' -map 1:a -map '[a]' -map 1:a -c:a:2 pcm_s24le"});
}

TEST(GraphReader, ChoosesAndJoinsTracks) {
    const std::string path = MakeFilmWithTracks();
    // The film has two picture streams, and a number past them, such as 5, chooses the last. For
    // the sound, -1 joins all tracks into one frame: 2 + 1 + 2 = 5 channels.
    GraphPlayer one(path, "video-track=5"), all(path, "audio-track=-1");
    EXPECT_EQ(one.Get(u"video-tracks"), "2");
    EXPECT_EQ(one.Get(u"audio-tracks"), "3");
    Z_AUD_PROPS audio{};
    one.packer->PackerFormatGet_I(nullptr, &audio);
    EXPECT_EQ(audio.nChannels, 2);
    // Pictures 20 to 99 are 80 frames, but the sound lasts for 100, so 99 fills the other twenty.
    std::vector<int> second = Sequence(20, 80);
    second.resize(100, 99);    // the last picture stays while the sound goes on
    EXPECT_EQ(NumbersOf(one.PlayToEnd()), second);

    all.packer->PackerFormatGet_I(nullptr, &audio);
    ASSERT_EQ(audio.nChannels, 5);
    EXPECT_EQ(audio.nTrackSplitBits, 0x14);
    all.receiver->keepsSound = true;
    EXPECT_EQ(NumbersOf(all.PlayToEnd()), Sequence(0, 100));
    ASSERT_EQ(all.receiver->sound.size(), 4 * 48000 * 5u);
    for (size_t second = 0; second < 4; ++second) {
        // The channels are interleaved, so the index is the sample times 5 plus the channel.
        // Channels 0 and 1 are the first track, 2 the mono one, 3 and 4 the third.
        const int16_t* beep = &all.receiver->sound[(second * 48000 + 60) * 5];    // the middle of a half wave
        EXPECT_EQ(beep[0], BeepLevel(0)) << second;
        // The mono track was made from the right channel and ends at 1.5 s, so it has the beeps of
        // seconds 0 and 1 alone. It has been resampled to 32 kHz and back, hence the tolerance;
        // the PCM tracks beside it must match exactly.
        EXPECT_NEAR(beep[2], second < 2 ? BeepLevel(1) : 0, 600) << second;
        EXPECT_EQ(beep[4], BeepLevel(1)) << second;
    }
}

TEST(GraphReader, ChoosesAProgramOfATransportStream) {
    const std::string path = MakeClip({.name = "programs.ts",
                                       .sound = "-c:a mp2",
                                       .more = "-filter_complex '[0:v]trim=start_frame=20,setpts=PTS-STARTPTS[v]' "
                                               "-map 0:v -map 1:a -map '[v]' -map 1:a -ac:a:1 1 "
                                               "-program program_num=1:st=0:st=1 -program program_num=2:st=2:st=3"});
    const struct {
        const char* options;
        int firstPicture, channels;
    } cases[] = {{"", 0, 2}, {"program='Pr 2'", 20, 1}, {"video-pid=258", 20, 1}};
    // The muxer numbers its streams from 256, so 258 is the third, the picture of program 2.
    // Choosing that picture must bring the mono sound of its program along, just as choosing the
    // program by name does.
    for (const auto& c : cases) {
        GraphPlayer player(path, c.options);
        Z_AUD_PROPS audio{};
        player.packer->PackerFormatGet_I(nullptr, &audio);
        EXPECT_EQ(audio.nChannels, c.channels) << c.options;
        EXPECT_EQ(player.PlayToEnd().front().number, c.firstPicture) << c.options;
        EXPECT_THAT(player.Get(u"pmt"), testing::StartsWith("Video PID 256 (Pr 1)|Video PID 258 (Pr 2)|Audio"));
    }
}

// A sink has one picture pin, leaves no room beside its pictures and marks no frame as a network's. So these two ways
// of the packer get their files through a receiver that renames the channels and changes the frames.
class Relay final : public ComObject<Relay, IZReceiver_I> {
public:
    using Exposes = Interfaces<IZReceiver_I>;
    using Change = std::function<void(Z_TIME&, Z_AV_PROPS&)>;
    Relay(IZReceiver_I* packer, std::u16string prefix, Change change)
        : packer_(packer), prefix_(std::move(prefix)), change_(std::move(change)) {}

    // Changes the frame in place and passes on the same object, so the packer sees the new times
    // and properties with the old pixels.
    HRESULT ReceiverPutFrame_I(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) override {
        Z_TIME time{};
        Z_AV_PROPS props{};
        frame->FrameAllGet_I(&time, &props, nullptr, nullptr, nullptr, nullptr);
        change_(time, props);
        frame->FrameTimeSet(&time);
        frame->FrameAVPropsSet(&props);
        return packer_->ReceiverPutFrame_I((prefix_ + channel).c_str(), sender, frame);
    }
    HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown* sender, uint32_t flags) override {
        return packer_->ReceiverPutEOS_I((prefix_ + channel).c_str(), sender, flags);
    }
    // Flushes end here and don't reach the packer; these tests play straight through and set no
    // positions.
    HRESULT ReceiverPutFlush_I(const char16_t*, IUnknown*, uint32_t) override { return S_OK; }

private:
    const ComPtr<IZReceiver_I> packer_;
    const std::u16string prefix_;
    const Change change_;
};

class JoiningPacker final : public ComObject<JoiningPacker, IZPackerImpl> {
public:
    using Exposes = Interfaces<IZPacker_I, IZReceiver_I>;
    JoiningPacker() { InitPacker(false); }
    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return tree; }

    // Open to the tests, which set the packer's options here before the first file runs.
    PropertyTree tree;
};

struct RelayedFiles : testing::Test {
    RelayedFiles() {
        UseFilters();
        receiver->keepsFrames = true;
        packer->PackerCourierSet_I(gate);    // as in a reader, or a picture would wait only 100 ms for its sound
        packer->PackerOpen_I(receiver.Get());
        gate->SetConnected(true);
        gate->Play(true);
    }
    // The body runs while the members still stand. They then go in reverse order of declaration:
    // the chains first, whose threads call the relays and may wait for mayGoOn, then the event,
    // the receiver, the packer and the gate. Keep chains last in the list.
    ~RelayedFiles() override {
        gate->Close();
        packer->PackerClose_I();
    }

    // Returns when the packer has the formats.
    void Play(const std::string& path, const std::string& options, std::u16string prefix, Relay::Change change) {
        // The list leaves a chain where it is when another is added, which matters because the
        // first graph is already running then. The options are parsed, completed for this path as
        // text, and parsed again.
        CZFileChain& chain = chains.emplace_back(Options(GraphReaderParameters(Options(options), path)));
        ASSERT_EQ(chain.Build(path, std::make_shared<CThreadEventReceiver>()), S_OK);
        const auto relay = MakeObject<Relay>(packer.Get(), std::move(prefix), std::move(change));
        chain.Sink().As<IZSinkDS>()->ReceiverSet(relay.Get(), nullptr, false);
        chain.Control().GraphSetState(State_Running);
    }

    const std::shared_ptr<DeliveryGate> gate = std::make_shared<DeliveryGate>(false);
    const ComPtr<JoiningPacker> packer = MakeObject<JoiningPacker>();
    const ComPtr<Receiver> receiver = MakeObject<Receiver>();
    Event mayGoOn{Event::Manual};
    std::list<CZFileChain> chains;
};

TEST_F(RelayedFiles, ASecondEyeGoesBesideTheFirst) {
    // Of each picture only the left half is used, which shows the number's upper byte: 0 in the first, 1 in the second.
    const std::string path = MakeClip({.name = "eyes.mov",
                                       .frames = 276,    // 20 for the second eye: an encoder may cut off its last ones
                                       .width = 64,
                                       .height = 48,
                                       .sound = "-c:a pcm_s16le",
                                       .more = "-filter_complex '[0:v]trim=start_frame=256,setpts=PTS-STARTPTS[v]' "
                                               "-map 0:v -map '[v]' -map 1:a -t 1"});
    // Halving the width leaves the rows in memory as long as they were, so 32 of 64 columns become
    // free for the other eye. Frames with an end time above 0 wait here, while those that bring
    // just a format pass, so no picture flows before both files are connected.
    const auto halve = [this](Z_TIME& time, Z_AV_PROPS& props) {
        props.vidProps.nWidth /= 2;
        if (time.rtEndTime > 0) mayGoOn.Wait(kForever);
    };
    Play(path, "", u"Left ", halve);
    // Tracks count from 0, so this is the second picture stream. Its sound is off, since the first
    // file already brings it.
    Play(path, "video-track=1 audio.disabled=1", u"Right ", halve);
    // The event is manual and stays set, so it frees both files and all their later frames.
    mayGoOn.Set();
    receiver->WaitForEnd();
    const std::vector<Taken> frames = receiver->Frames();
    ASSERT_EQ(frames.size(), 25u);
    // The left half comes from a picture below 256 and gives the byte 0, the right half from one
    // of 256 to 275 and gives 1; read together they are 0x0001. Ten are checked because the second
    // eye has at most 20 pictures.
    for (size_t i = 0; i < 10; ++i) EXPECT_EQ(frames[i].number, 0x0001) << i;
    Z_AV_PROPS props{};
    frames[0].frame->FrameAVPropsGet(&props);
    EXPECT_EQ(props.vidProps.e3DFormat, eZ3D_SideBySide);
}

TEST_F(RelayedFiles, TheSoundOfANetworkDrivesItsFrames) {
    packer->tree.Set("network.audio_master", true);
    Play(MakeClip({.name = "second.mov", .frames = 25, .sound = "-c:a pcm_s16le"}), "", u"",
         [this](Z_TIME& time, Z_AV_PROPS& props) {
             time.eFFlags |= eZFF_Net;
             // A picture that starts after 0 is at least the second, so the first has already gone
             // through to the packer. Until then the sound, which comes in frames without a width,
             // is held in the line below.
             if (props.vidProps.nWidth > 0 && time.rtStartTime > 0) mayGoOn.Set();    // the packer has a picture
             if (props.vidProps.nWidth == 0 && time.rtEndTime > 0) mayGoOn.Wait(kForever);
         });
    EXPECT_EQ(receiver->WaitFor(25).end, kSecond);
    for (const Taken& taken : receiver->Frames()) {
        EXPECT_GE(taken.number, 0);
        EXPECT_EQ(taken.samples, 1920);
    }
}

// ---- Bad input and bad manners ----

TEST(GraphReader, FailsOrEndsOnBadFiles) {
    const std::string stream = ReadWholeFile(MakeClip({.name = "a.ts", .sound = "-c:a mp2"}));
    std::string damaged = stream;
    // Spares the first 20000 bytes, so the streams can still be recognised. A gap of 400 bytes
    // covers at least one whole transport packet of 188 bytes wherever it falls.
    for (size_t at = 20'000; at + 400 < damaged.size(); at += 9'000) damaged.replace(at, 400, 400, '\x55');
    EXPECT_EQ(GraphPlayer("/missing.mp4").opened, Z_E_NO_ENTRY);
    for (const char* name : {"empty.mp4", "empty.wmv", "empty.mkv"})
        EXPECT_TRUE(FAILED(GraphPlayer(MakeFile(name, "")).opened)) << name;
    EXPECT_TRUE(FAILED(GraphPlayer(MakeFile("cut.mp4", ReadWholeFile(MakeClip({})).substr(0, 3000))).opened));

    for (const std::string& path :
         {MakeFile("half.ts", stream.substr(0, stream.size() / 2)), MakeFile("bad.ts", damaged)}) {
        GraphPlayer player(path);
        ASSERT_EQ(player.opened, S_OK) << path;
        const size_t frames = player.PlayToEnd().size();
        // How many pictures survive the damage depends on the decoder, so the media reader's count
        // is the measure, with ten pictures of leeway.
        EXPECT_NEAR(frames, Player(path).PlayToEnd().size(), 10) << path;
    }
    // Also covers the openings that failed: they too must leave no graph running.
    EXPECT_THAT(ListRunning("FilterGraph"), testing::IsEmpty());
}

TEST(GraphReader, ClosesInsideAFrameWhileAPositionIsServed) {
    const std::string path = MakeClip({});
    for (int round = 0; round < 10; ++round) {
        GraphPlayer player(path);
        // Shared, because setting closed wakes the test, which may leave the round and drop its
        // own pointers while the callback is still on its way out.
        const auto flushed = std::make_shared<Event>(), closed = std::make_shared<Event>();
        player.receiver->onFlush = [flushed] { flushed->Set(); };
        // Takes plain pointers to the reader: counted ones, kept in the receiver's own callback,
        // would hold the reader alive.
        player.receiver->onFrame = [flushed, closed, file = player.file.Get(),
                                    packer = player.packer.Get()](const Taken&) {
            file->FilePosSet(2, 0);
            // The flush has to come from another thread while this one is still inside the frame.
            // The close then meets a position that is half served.
            flushed->Wait(kForever);
            packer->PackerClose_I();
            closed->Set();
            return S_OK;
        };
        player.Start();
        closed->Wait(kForever);
    }
    // Waits instead of checking at once, since a close from inside a frame can't wait for the very
    // thread that it runs in.
    WaitUntilNoGraphIsLeft(path);
}

TEST(GraphReader, EndsWithItsLastReferenceWhileItsThreadsWait) {
    const std::string path = MakeClip({});
    GraphPlayer player(path);
    player.receiver->onFrame = [](const Taken&) { return OUTPUT_E_HANDLED; };
    player.Start();
    player.receiver->WaitFor(1);
    // There is no close here on purpose: the three pointers are the test's references to the
    // reader, and giving up the last must end threads that rest after a handled frame.
    player.packer.Reset();
    player.file.Reset();
    player.props.Reset();
    WaitUntilNoGraphIsLeft(path);
}

}    // namespace
}    // namespace nolvaret
