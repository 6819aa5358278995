// Streams from a server that is not always what one hopes for.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <future>
#include <latch>
#include <map>
#include <optional>
#include <set>
#include <sstream>
#include <thread>
#include <utility>

#include "family/decoder/ArrivalClock.h"
#include "family/decoder/LivePace.h"
#include "family/decoder/LossFilter.h"
#include "family/decoder/Playback.h"
#include "family/decoder/RtpInput.h"
#include "family/decoder/SenderPace.h"
#include "family/decoder/Silence.h"
#include "family/decoder/SoundStream.h"
#include "foundation/FrameRuntime.h"
#include "packer/ReaderHost.h"
#include "proptree/PropertyTree.h"
#include "tests/decoder/Player.h"
#include "tests/decoder/StreamServer.h"
#include "tests/media/Clips.h"

namespace nolvaret {
namespace {

using namespace stream_server;

// The top bit of this code is set, which makes it a failure. The cast is needed because the
// literal is too large for a signed 32-bit number, and the comparison in ASilentServerIsGivenUp is
// with a signed HRESULT.
constexpr HRESULT kTimeout = HRESULT(0x800705B4);

// Played through, it gives 100 pictures numbered 0 to 99, which is 4 s at 25 a second. A key frame
// comes at least each 25 pictures, so a reader that has to begin anew inside it finds one within a
// second. Many tests count on these numbers: a position of 2 s is picture 50, and half of the
// bytes is about 2 s.
std::string Film() {
    return ReadWholeFile(MakeClip({.name = "stream.ts", .video = "-c:v libx264 -preset ultrafast -g 25 -b:v 2M"}));
}

// The view points into the memory of the frame and owns nothing, so it is good only while `taken`
// keeps its frame. Callers must set the receiver's keepsFrames before they play. They compare two
// views inside EXPECT_TRUE rather than EXPECT_EQ, since the latter would print whole pictures when
// they differ.
std::string_view PixelsOf(const Taken& taken) {
    int32_t size = 0;
    uint8_t* pixels = nullptr;
    taken.frame->FrameVideoGetBytes(&size, &pixels);
    return {reinterpret_cast<const char*>(pixels), static_cast<size_t>(size)};
}

// The frames are compared after the player and the server are gone, hence keepsFrames. The server
// is declared first so that it is destroyed last: the player hangs up before the thread of the
// server is joined. The server hangs up behind the content, and so the film has an end to play to.
std::vector<Taken> PlayWithPixels(const std::string& sent) {
    Server server(sent);
    Player player(server.Url());
    player.receiver->keepsFrames = true;
    return player.PlayToEnd();
}

// Each is a picture of the whole film, none comes before its time, and the last one comes too.
void ExpectOnlyWholePictures(const std::vector<Taken>& frames, const std::vector<Taken>& whole) {
    // `whole` must hold picture n at index n, because a number is used as an index into it below.
    // Callers make sure of that by asserting its size first.
    const int count = static_cast<int>(whole.size());
    // A fatal failure only leaves this function, not the test that calls it. That is why the
    // callers wrap it in ASSERT_NO_FATAL_FAILURE. The equal sizes also make the index `i` valid
    // for both lists.
    ASSERT_EQ(frames.size(), whole.size());
    for (int i = 0; i < count; ++i) {
        const int number = frames[i].number;
        // A number below `i` is a picture that is repeated in place of one that was left out: at i
        // = 50 the number 48 is fine, and 51 would have come too early. Negative numbers stand for
        // frames without a picture, and would index `whole` out of its range, so this has to be
        // fatal.
        ASSERT_TRUE(number >= 0 && number <= i) << i;
        EXPECT_TRUE(PixelsOf(frames[i]) == PixelsOf(whole[number])) << i;
    }
    EXPECT_EQ(frames.back().number, count - 1);
}

// Its sender hangs up, or marks the end.
TEST(Stream, PlaysAndConnectsAnewAfterItsEnd) {
    // The same film is sent in four ways: over bare TCP, over HTTP that ends by hanging up, over
    // HTTP in chunks, and with a header that offers ranges. None of the HTTP answers tells a
    // length, so each is to be taken for a stream without a duration.
    const std::string film = Film(), header = "HTTP/1.1 200 OK\r\n";
    std::ostringstream chunk;
    // The whole film is a single chunk. HTTP wants its size in hexadecimal, so a film of 1,000,000
    // bytes begins with "f4240", and the chunk of size 0 at the end marks the end of the body. The
    // manipulator stays in force for the stream, but no other number is written.
    chunk << "Transfer-Encoding: chunked\r\n\r\n" << std::hex << film.size() << "\r\n" << film << "\r\n0\r\n\r\n";
    struct {
        std::string scheme, sent;
    } cases[] = {{"tcp", film},
                 {"http", header + "\r\n" + film},
                 {"http", header + chunk.str()},
                 {"http", header + "Accept-Ranges: bytes\r\n\r\n" + film}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.scheme + c.sent.substr(0, 40));
        // With an Answer the server first reads a request up to its empty line. A client of bare
        // TCP sends none, and the server would wait for it in vain, so that case gets an empty
        // Answer and the content is sent as soon as somebody connects.
        Server server(c.sent, true, c.scheme == "http" ? [&](const std::string&) { return c.sent; } : Answer());
        Player player(server.Url(c.scheme));
        ASSERT_EQ(player.opened, S_OK);
        EXPECT_EQ(player.Get(u"info::network"), "true");
        EXPECT_LT(player.Duration(), 0);
        const std::vector<Taken> frames = player.PlayToEnd();
        ASSERT_EQ(frames.size(), 100);
        EXPECT_EQ(frames[99].number, 99);
        EXPECT_TRUE(frames[50].flags & eZFF_Net);
        EXPECT_EQ(frames[1].flags >> 24, 0);    // it can be made to wait, so it plays at its own speed

        // Forgetting the first round makes the 100 below count the second one only. Such a stream
        // can't be wound back, so a position after its end makes a second connection, and that
        // brings the film from its beginning: hence two callers.
        player.receiver->Forget();
        player.file->FilePosSet(0, 0);
        player.receiver->WaitForEnd();
        EXPECT_EQ(player.receiver->Frames().size(), 100);
        EXPECT_EQ(server.Callers(), 2);
        ComPtr<IZFrame> frame;
        // A single frame by its position can't be had from such a stream, and exactly this failure
        // is expected, not just any.
        EXPECT_EQ(player.file->FileFrameGet(0, 0, frame.Put()), HRESULT(0x80070032));
    }
}

TEST(Stream, OnlyAFileNamedAsAPlaylistOpensAddresses) {
    // It has no content, so whoever calls is hung up on. Both names therefore fail to open, and
    // the test tells them apart only by whether the server was called at all.
    Server server("");
    const std::string playlist =
        "<MPD type='static' profiles='urn:mpeg:dash:profile:isoff-on-demand:2011' mediaPresentationDuration='PT1S'>"
        "<Period><AdaptationSet mimeType='video/mp4'><Representation id='1' bandwidth='1' width='64' "
        "height='48'><BaseURL>" +
        server.Url("http") + "/film</BaseURL><SegmentBase/></Representation></AdaptationSet></Period></MPD>";
    // The order matters: the count of callers doesn't go down, so the name that must not lead to a
    // call has to come first. The capitals of the second name show that the ending is recognized
    // in either case.
    for (const auto& [name, isOpened] : {std::pair("film.mp4", false), {"film.MPD", true}}) {
        EXPECT_LT(Player(MakeFile(name, playlist)).opened, 0);
        EXPECT_EQ(server.Callers() > 0, isOpened) << name;
    }
}

// It hangs up in the middle, or just says no more.
TEST(Stream, AFileGoesOnWhereItsServerStopped) {
    // Noise can't be compressed well, so the encoder really uses its 4 Mbit/s. The film becomes
    // large enough that it has to be fetched in several goes when the server stops after a third
    // of it.
    const std::string film = ReadWholeFile(MakeClip(
        {.name = "large.ts", .video = "-c:v libx264 -preset ultrafast -g 25 -b:v 4M -vf noise=alls=20:allf=t"}));
    for (bool hangsUp : {true, false}) {
        // It is set by the test between the two rounds and read by the thread of the server, hence
        // atomic. The first round gets whole answers.
        std::atomic<bool> stops{false};
        // The answer begins at the byte that is asked for: "bytes=5000-" gives 5000, because stoul
        // stops at the dash, and a request without a range gives 0. The lengths promise all the
        // rest, while at most a third of the film is sent once `stops` is set. So the reader must
        // notice that something is missing and ask again from where it stands, at least three
        // times for the film.
        Server server("", hangsUp, [&](const std::string& request) {
            const size_t range = request.find("bytes=");
            const size_t from = range == request.npos ? 0 : std::stoul(request.substr(range + 6));
            const std::string last = std::to_string(film.size() - 1), size = std::to_string(film.size());
            return "HTTP/1.1 206 Partial Content\r\nContent-Length: " + std::to_string(film.size() - from) +
                   "\r\nContent-Range: bytes " + std::to_string(from) + "-" + last + "/" + size + "\r\n\r\n" +
                   film.substr(from, stops ? film.size() / 3 : film.npos);
        });
        // When the server doesn't hang up, nothing but this limit ends the wait for the missing
        // bytes. It is short, since each third of the film costs one such wait.
        Player player(server.Url("http"), "read_url.max_wait=1000");
        ASSERT_EQ(player.opened, S_OK);
        player.PlayToEnd();
        stops = true;
        player.receiver->Forget();
        player.file->FilePosSet(0, 0);
        player.receiver->WaitForEnd();
        const std::vector<Taken> frames = player.receiver->Frames();
        ASSERT_EQ(frames.size(), 100) << hangsUp;
        // Each number is checked, since a wrong place to go on from would show as a picture
        // missing or coming twice, even if their count happened to be right.
        for (int i = 0; i < 100; ++i) EXPECT_EQ(frames[i].number, i);
    }
}

TEST(Stream, FilmsThatTheListOfAServerNamesPlayToTheirEnd) {
    const std::string film = ReadWholeFile(MakeClip({.name = "named.mkv"}));
    // The names in the list are relative, so "film.mkv" is looked for beside "/list", as
    // "/film.mkv". The server tells the two by that path. The list names the film twice with 4 s
    // each, which makes 2 * 100 pictures.
    const std::string list = "ffconcat version 1.0\nfile film.mkv\nduration 4\nfile film.mkv\nduration 4\n";
    Server server("", true, [&](const std::string& request) {
        const std::string& body = request.find("/film.mkv") == request.npos ? list : film;
        return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
    });
    EXPECT_EQ(Player(server.Url("http") + "/list").PlayToEnd().size(), 200);
}

// Each server sends it from its beginning only. What comes at once isn't dropped to stay current.
TEST(Stream, AFileFromASimpleServerWaitsForItsReceiver) {
    const std::string video = "-c:v libx264 -preset ultrafast -g 25";
    const std::string ts = Film(), mkv = ReadWholeFile(MakeClip({.name = "simple.mkv", .video = video}));
    const std::string mp4 =
        ReadWholeFile(MakeClip({.name = "simple.mp4", .video = video, .more = "-movflags faststart"}));
    const std::string flv = ReadWholeFile(MakeClip({.name = "simple.flv", .video = video}));
    const std::string parts =
        ReadWholeFile(MakeClip({.name = "parts.mp4", .video = video, .more = "-movflags frag_keyframe+empty_moov"}));
    // Only the first case gets this header. For Matroska, MP4 and FLV the length comes from the
    // header of the film itself; a transport stream and fragments without an index have nothing of
    // the kind.
    const std::string size = "Content-Length: " + std::to_string(ts.size()) + "\r\n";
    struct {
        const char* name;
        std::string header, film;
        bool isFilm;    // its server or its header tells how long it is
    } cases[] = {{"sized ts", size, ts, true}, {"mkv", "", mkv, true},          {"mp4", "", mp4, true},
                 {"flv", "", flv, true},       {"fragments", "", parts, false}, {"ts", "", ts, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Whatever range is asked for, the answer has status 200 and begins with the first byte,
        // as from a server that knows no ranges.
        Server server("", true, [&](const std::string&) { return "HTTP/1.1 200 OK\r\n" + c.header + "\r\n" + c.film; });
        // The upper limit of 2 s is half of the film. If the reader took it for a live stream, it
        // would have to drop pictures while nobody takes them, and the count of 100 and the first
        // number below would show it.
        Player player(server.Url("http"), "network.buffer_min=0.1 network.buffer_max=2");
        ASSERT_EQ(player.opened, S_OK);
        // What has a known length counts as a file although it comes from a server, and the same
        // bytes without one count as a stream.
        EXPECT_EQ(player.Get(u"info::network"), c.isFilm ? "false" : "true");
        // It plays from here on, while the receiver takes frames only from PlayToEnd on. That gap
        // is the moment in which a live stream would be kept current.
        player.file->FilePlayStart();
        std::this_thread::sleep_for(std::chrono::milliseconds(200));    // it has time to leave out too much
        const std::vector<Taken> frames = player.PlayToEnd();
        EXPECT_NEAR(frames.size(), 100, 2);    // FFmpeg writes fragments with a gap behind the first picture
        EXPECT_EQ(frames.front().number, 0);
        // One call has to do for opening and playing. A second one would mean that the film was
        // fetched again from its beginning.
        EXPECT_EQ(server.Callers(), 1);
        if (!c.isFilm) continue;
        // Only films with a length can go to a position. Picture 50 is the one at 2 s, at 25 a
        // second, and the server can bring it only by sending the film from the start.
        player.receiver->Forget();
        player.file->FilePosSet(2, 0);
        EXPECT_EQ(player.receiver->WaitFor(1).number, 50);
    }
}

// It has waited too long for a receiver that paused, or is started anew. It sends the film from its beginning only.
TEST(Stream, AFileFromASimpleServerGoesOnWhenThatHangsUp) {
    // The noise keeps the films large, so that half of one can't have been read ahead completely
    // before the server hangs up. The pixel format is fixed to make the pictures of all clips
    // alike.
    const std::string noisy = "-c:v libx264 -preset ultrafast -pix_fmt yuv420p -g 25 -b:v 3M -vf noise=alls=20:allf=t";
    // A transport stream of more than a minute has many times that the new connection tells again.
    const Clip clips[] = {{.name = "hung.ts", .frames = 400, .rate = 5, .video = noisy},
                          {.name = "mute.ts", .video = noisy + " -bf 2", .soundSeconds = 0},
                          {.name = "hung.mkv", .video = noisy + " -bf 2"},
                          {.name = "mute.mkv", .video = noisy, .soundSeconds = 0},
                          {.name = "hung.mp4", .video = noisy + " -bf 2", .more = "-movflags faststart"},
                          {.name = "mute.mp4", .video = noisy, .soundSeconds = 0, .more = "-movflags faststart"}};
    for (const Clip& clip : clips) {
        const std::string film = ReadWholeFile(MakeClip(clip));
        // Plays the clip while the first connection brings only this share of it. A share of 1
        // gives the undisturbed film, which the other rounds are compared with.
        const auto play = [&](double share) {
            std::atomic<int> calls{0};
            Server server("", true, [&](const std::string&) {
                // The header promises the whole film in each case, so the first caller can tell
                // that it was cut short. With a share of 0.9, a film of 1,000,000 bytes ends after
                // 900,000. Later callers get all of it from the first byte, and the reader has to
                // skip what it already has.
                const size_t sent = calls++ == 0 ? size_t(share * double(film.size())) : film.size();
                return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(film.size()) + "\r\n\r\n" +
                       film.substr(0, sent);
            });
            Player player(server.Url("http"));
            player.receiver->keepsFrames = player.receiver->keepsSound = true;
            EXPECT_EQ(player.opened, S_OK);
            const std::vector<Taken> frames = player.PlayToEnd();
            // One call more than for the undisturbed film: the reader comes back once, and doesn't
            // need a third connection.
            EXPECT_EQ(calls, share < 1 ? 2 : 1);
            // The length must survive the new connection. The first clip has 400 pictures at 5 a
            // second, hence 80 s; the others have 100 at 25, hence 4 s.
            EXPECT_NEAR(player.Duration(), double(clip.frames) / clip.rate, 0.1);
            return std::pair(frames, player.receiver->sound);
        };
        const auto [whole, sound] = play(1);
        ASSERT_EQ(whole.size(), clip.frames) << clip.name;
        // With 0.5 the break lies in the middle of the film. With 0.9 most of it has to be read a
        // second time and passed over before anything new comes.
        for (double share : {0.5, 0.9}) {
            SCOPED_TRACE(clip.name + " " + std::to_string(share));
            const auto [frames, heard] = play(share);
            ASSERT_EQ(frames.size(), whole.size());
            for (size_t i = 0; i < frames.size(); ++i)
                ASSERT_TRUE(PixelsOf(frames[i]) == PixelsOf(whole[i])) << i << " " << frames[i].number;
            // The sound must be the same to the last sample. A gap, a repeated packet or a decoder
            // that was begun anew at the joint would make a difference.
            EXPECT_TRUE(heard == sound);
        }
    }
}

// Only then the film is over, and no shorter for it.
TEST(Stream, AFileFromASimpleServerEndsWhenThatStaysAway) {
    // FFmpeg keeps the first 5 MB of a transport stream.
    const std::string noisy = "-c:v libx264 -preset ultrafast -pix_fmt yuv420p -g 25 -qp 1 -vf noise=alls=40:allf=t";
    // The last case uses the same film as the first, but its server stays away for good. It shows
    // that the film then ends with what has come.
    for (const auto& [name, comesBack] : {std::pair("away.mkv", true), {"away.ts", true}, {"away.mkv", false}}) {
        SCOPED_TRACE(name);
        const std::string film = ReadWholeFile(MakeClip({.name = name, .video = noisy}));
        std::atomic<int> calls{0};
        Server server("", true, [&](const std::string&) {
            // Calls count from 0. Call 0 gets half of the film, 1 and 2 are refused, and from 3 on
            // the whole film is sent if `comesBack` is set. Otherwise each call after the first is
            // refused.
            const int call = calls++;
            if (call > 0 && !(comesBack && call > 2)) return std::string("HTTP/1.1 503 Starting\r\n\r\n");
            return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(film.size()) + "\r\n\r\n" +
                   film.substr(0, call == 0 ? film.size() / 2 : film.npos);
        });
        // A server that returns needs a patient reader, which outlasts the two refusals. One that
        // doesn't return would hold up the test for just as long, so that case gives up early.
        Player player(server.Url("http"), comesBack ? "read_url.max_wait=60000" : "read_url.max_wait=1000");
        ASSERT_EQ(player.opened, S_OK);
        const size_t played = player.PlayToEnd().size();
        // Half of the bytes is roughly half of the pictures, and noise of varying size makes the
        // exact number uncertain. So a film that broke off has only to show more than 20, and not
        // all 100.
        EXPECT_EQ(played == 100, comesBack) << played;
        EXPECT_GT(played, 20);
        EXPECT_EQ(player.packer.As<IZHosted_I>()->SignalGet_I(), comesBack ? StreamSignal::Good : StreamSignal::Gone);
        // The duration stays that of the whole film, even if only its first half could be played.
        EXPECT_NEAR(player.Duration(), 4, 0.1);
        if (!comesBack) continue;
        // A position waits for it too.
        calls = 1;
        player.receiver->Forget();
        player.file->FilePosSet(2, 0);
        const std::vector<Taken> frames = player.PlayToEnd();
        // From 2 s on there are pictures 50 to 99.
        ASSERT_EQ(frames.size(), 50);
        EXPECT_EQ(frames.front().number, 50);
        // The count was set back to 1 before the position was set. So requests 1 and 2 are refused
        // once more and number 3 gets the film, which leaves the counter at 4 or above.
        EXPECT_GT(calls, 3);
    }
}

// A transport stream has no header that would.
TEST(Stream, AFileFromASimpleServerTellsItsLengthOnceAllHasCome) {
    const std::string film = Film();
    const std::string header = "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(film.size()) + "\r\n\r\n";
    Server server("", true, [&](const std::string&) { return header + film; });
    // Nothing takes pictures in this test, so the whole film has to find room in the buffer. It
    // lasts 4 s, well below this limit. With a smaller one the reader might stop before the end,
    // and the loop below wouldn't finish.
    Player player(server.Url("http"), "file.buffer_max=10");
    ASSERT_EQ(player.opened, S_OK);
    while (player.Get(u"info::play_while_rec") == "true") std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_NEAR(player.Duration(), 4, 0.01);
}

// After so many seconds of the stream its last picture came, so many seconds after the answer of its server.
TEST(Stream, IsLiveUnlessItIsSentFasterThanItPlays) {
    // Arrival is computed from three numbers. The feed with its last seconds has brought 9 s of
    // stream after 4 s, since 5 of them came at once, and is live. The one that has just begun has
    // brought 6 s after 1 s, and can't be told from a film yet. A slow film at double speed needs
    // 9 s of stream, sent in 4.5 s, to be recognized.
    struct {
        const char* name;
        double atOnce, speed, until;
        bool isLive;
    } cases[] = {{"a camera", 0, 1, 1, true},
                 {"a film", 0, 20, 1, false},
                 {"a slow film", 0, 2, 9, false},
                 {"a feed with its last seconds", 5, 1, 9, true},
                 {"a feed that has just begun", 5, 1, 6, false}};
    for (const auto& c : cases) {
        // The stream begins at 7 s rather than at 0, which is also where the times that are added
        // below begin. A clock that took times for distances from 0 would judge wrongly.
        SenderPace pace(ToRefTime(7), 0, ToRefTime(2));
        int64_t now = 0;
        for (double time = 0; time <= c.until; time += 0.04) {
            // The first `atOnce` seconds of the stream arrive at moment 0, and the rest at `speed`
            // times its own pace. With 5 and 1, what is shown at 4 s arrives at 0, and what is
            // shown at 6 s arrives at 1 s.
            now = ToRefTime(std::max(0.0, time - c.atOnce) / c.speed);
            pace.Add(ToRefTime(7 + time), now);
        }
        EXPECT_EQ(pace.IsLive(now), c.isLive) << c.name;
        // From here on the sender is held up by the reader, so the passing time says nothing about
        // it any more. The verdict must stay as it was even at 100 s, when by the clock alone a
        // fast film would look like a slow feed.
        pace.HoldUp(now);
        EXPECT_EQ(pace.IsLive(ToRefTime(100)), c.isLive) << c.name;
    }
}

// Its packets come together, once a second. A film that is over could wait for its turn; a feed is called again.
TEST(Stream, IsLiveThoughItHangsUpSoon) {
    Server server(ReadWholeFile(MakeClip({.name = "short.ts", .frames = 50})));
    // The server reads these values only after it has accepted a caller, so they can be set as
    // long as no player has been made. With two pieces in 2 s it sleeps 1 s before each half, and
    // a film of 2 s takes as long as it plays.
    server.pieces = 2;
    server.seconds = 2;
    Player player(server.Url());
    ASSERT_EQ(player.opened, S_OK);
    const auto reader = player.packer.As<IZHosted_I>();
    while (reader->SignalGet_I() < StreamSignal::Whole) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // The loop above ends at either of the two states. HungUp instead of Whole says that the
    // stream was judged live and not a film that has come completely.
    EXPECT_EQ(reader->SignalGet_I(), StreamSignal::HungUp);
}

// A beep begins each second.
bool IsLoud(int16_t sample) { return std::abs(sample) > 3000; }

// Both answers are counted from the end of the sound. Its end is known, while its beginning may
// lie some way into the film if the first frames had no sound.
struct Heard {
    // Of a film of 4 s: in its first 1.8 s, and in its last 1.5 s. Frames have no sound before the first that comes.
    explicit Heard(const std::vector<int16_t>& sound) {
        // The sound is interleaved stereo at 48 kHz, so 1.5 s are 2 * 48000 * 1.5 = 144000
        // samples. If there is less sound than that, the minimum gives its beginning instead of a
        // place before it.
        const auto last = [&](double seconds) {
            return sound.end() - std::min(std::ssize(sound), static_cast<ptrdiff_t>(2 * 48000 * seconds));
        };
        // Everything but the last 2.2 s: in a full film of 4 s these are the first 1.8 s, with the
        // beeps of seconds 0 and 1.
        first = std::any_of(sound.begin(), last(2.2), IsLoud);
        later = std::any_of(last(1.5), sound.end(), IsLoud);
    }
    bool first, later;
};

// FFmpeg has to guess the codec of SMPTE 302M, and would wait for 5 MB.
TEST(Stream, OpensSoonWithTheSoundOfStudios) {
    const std::string film = ReadWholeFile(MakeClip({.name = "studio.ts", .sound = "-c:a s302m -strict -2"}));
    // This is what gives the test its meaning. The server stays connected without sending more, so
    // a reader that wanted 5 MB before it opens would not get them. A film above that size would
    // pass by accident.
    ASSERT_LT(film.size(), 5'000'000u);
    // It doesn't hang up, since an end of the stream would also make the reader stop looking for a
    // codec.
    Server server(film, false);
    Player player(server.Url());
    ASSERT_EQ(player.opened, S_OK);
    player.receiver->keepsSound = true;
    player.Start();
    EXPECT_EQ(player.receiver->WaitFor(50).number, 49);
    // Opening alone isn't enough: a wrong guess of the codec would leave the sound silent.
    EXPECT_TRUE(std::ranges::any_of(player.receiver->sound, IsLoud));
}

// A studio switches its sound on when the stream plays already; or its camera.
TEST(Stream, WhatBeginsLaterJoinsIn) {
    // The third case reads the same bytes from a file. Joining in must not depend on the bytes
    // coming from a server.
    for (const auto& [id, isFile] : {std::pair(kSound, false), {kPictures, false}, {kSound, true}}) {
        SCOPED_TRACE(testing::Message() << id << isFile);
        const std::string film = Without(id, Film(), 0, 0.5);    // until its third second
        Server server(film);
        // FFmpeg takes this option in microseconds. Half a second of analysis is over long before
        // the missing stream begins at about 2 s, so it has to be found while the film already
        // plays.
        Player player(isFile ? MakeFile("late.ts", film) : server.Url(), "::analyzeduration=500000");
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->keepsSound = true;
        const std::vector<Taken> frames = player.PlayToEnd();
        ASSERT_GT(frames.size(), 90u);
        const Taken& last = frames[frames.size() - 3];
        // The last frames are left out of it, as the end may be uneven. The third from the end
        // must show the picture that belongs to its place, which means that nothing was lost or
        // added when the other stream joined in.
        EXPECT_NEAR(last.number, frames.size() - 3, 2);
        // Without pictures the first frame has the number -2, and there is only sound to be had.
        // If it is the sound that is missing, the film begins with picture 0 as usual.
        EXPECT_EQ(frames[0].number, id == kPictures ? -2 : 0);
        const Heard heard(player.receiver->sound);
        // The beeps of the first two seconds are heard only if the sound was there from the start.
        // The later ones must be heard in each case.
        EXPECT_EQ(heard.first, id == kPictures);
        EXPECT_TRUE(heard.later);
    }
}

// Another one is on already, and mustn't be heard in its place.
TEST(Stream, ALanguageKeepsItsNumberWhileItIsSilent) {
    // The sound of the same clip is mapped twice, so there are two languages with equal beeps. The
    // first has the packet number kSound and the second the number behind it.
    const std::string languages = "-map 0:v -map 1:a -map 1:a -c:v libx264 -preset ultrafast -g 25 -b:v 2M";
    const std::string film = ReadWholeFile(MakeClip({.name = "languages.ts", .more = languages}));
    // Only the first language loses its packets, up to the middle of the film. The tables still
    // name both of them.
    Server server(Without(kSound, film, 0, 0.5));
    // If the reader numbered the languages in the order in which they are first heard, the second
    // would become track 0, and beeps would come too early there. Track 1 is heard throughout.
    for (const auto& [track, isOn] : {std::pair("0", false), {"1", true}}) {
        Player player(server.Url(), "::analyzeduration=500000 audio_track=" + std::string(track));
        ASSERT_EQ(player.opened, S_OK);
        EXPECT_EQ(player.Get(u"info::audio_tracks"), "2");
        player.receiver->keepsSound = true;
        player.PlayToEnd();
        const Heard heard(player.receiver->sound);
        EXPECT_EQ(heard.first, isOn) << track;
        EXPECT_TRUE(heard.later) << track;
    }
}

// A sender begins again with its sound elsewhere, or sends fewer languages than before. What it sent before that is
// heard too, also if all of it is in the buffer at once.
TEST(Stream, ItsSoundIsHeardWhereverItIsSent) {
    // Each film has 75 pictures, hence 3 s and three beeps. Stream 1 is the sound: by default it
    // is sent under 257, which is kSound, and this option moves it to 272.
    const std::string video = "-c:v libx264 -preset ultrafast -g 25 ", moves = "-streamid 1:272 ";
    const auto film = [&](const std::string& more) {
        return ReadWholeFile(MakeClip({.name = "moves.ts", .frames = 75, .video = video, .more = more}));
    };
    const std::string usual = film(""), two = film("-map 0:v -map 1:a -map 1:a");
    // Here the first language has moved to 272, and the second stays where it was but is silent. A
    // reader that looked for the old number, or took whatever still had a known one, would hear
    // nothing of this film. Following the first language gives 3 + 3 beeps.
    const std::string other = film("-map 0:v -map 1:a -map 1:a -streamid 1:272 -filter:a:1 volume=0");
    // The beeps are three for each film whose sound is found. Four films give 12. A film without
    // sound adds none, so that case gives 3. Where the second language is chosen and there is only
    // one, that one is heard in its place, which gives 6 again.
    const struct {
        const char *name, *track;
        std::string sent;
        int beeps;
    } cases[] = {{"to another stream and back", "0", usual + film(moves) + usual + film(moves), 12},
                 {"it had none", "0", film("-an") + usual, 3},
                 {"the first of two", "0", two + other, 6},
                 {"the second has gone", "1", two + usual, 6},
                 {"there was no second", "1", usual + usual, 6}};
    for (const auto& test : cases) {
        Server server(test.sent);
        // The longest case lasts 12 s, and this buffer takes all of it. So a change of streams far
        // ahead is known while the old sound is still to be played, and must not cut it off.
        Player player(server.Url(),
                      "network.buffer_max=20 ::analyzeduration=500000 audio_track=" + std::string(test.track));
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->keepsSound = true;
        player.PlayToEnd();
        const std::vector<int16_t>& sound = player.receiver->sound;
        constexpr int kPause = 48000;    // half a second
        // The quiet begins at the full pause, so that a beep at the very first sample counts.
        int beeps = 0, quiet = kPause;
        for (const int16_t sample : sound) {
            // A loud sample sets the quiet back to 0 and counts only if at least half a second of
            // quiet lay before it. Within a beep the samples between two peaks are few, so a beep
            // counts once however many loud samples it has.
            if (IsLoud(sample)) beeps += std::exchange(quiet, 0) >= kPause;
            ++quiet;
        }
        EXPECT_EQ(beeps, test.beeps) << test.name;
    }
}

// A sender begins again, with its clock a little or far behind.
TEST(Stream, ASenderThatBeginsAgainIsInSync) {
    // The offset moves all times of the clip, so that the second film can begin at any distance
    // from the end of the first.
    const auto film = [](const std::string& codec, int frames, double start) {
        return ReadWholeFile(MakeClip({.name = "again.ts",
                                       .frames = frames,
                                       .video = "-c:v libx264 -preset ultrafast -g 25",
                                       .sound = codec,
                                       .more = "-output_ts_offset " + std::to_string(start)}));
    };
    // Two codecs with packets of different lengths, and films that end on a whole second or not:
    // 50 pictures are 2 s, 53 are 2.12 s and 61 are 2.44 s. The joint between sound and pictures
    // falls differently in each.
    for (const std::string codec : {"-c:a mp2", "-c:a aac"})
        for (const int before : {50, 53, 61})
            for (const double back : {0.5, 0.52, 3.0}) {
                // The first film runs from 10 s to 10 + before / 25. For 50 pictures and 0.5 s
                // that is 12, and the second one begins at 11.5: a step back that is small enough
                // to be taken for packets out of order. With 3.0 it begins at 9, before the first
                // one did.
                Server server(film(codec, before, 10) + film(codec, 100, 10 + before / 25.0 - back));
                Player player(server.Url(), "network.buffer_min=0.1");
                player.receiver->keepsSound = true;
                const std::vector<Taken> frames = player.PlayToEnd();
                const std::vector<int16_t>& sound = player.receiver->sound;
                for (const Taken& frame : frames) {
                    // Only the last 3 s are measured, which belong to the second film. Of these
                    // only each 25th picture counts, since a beep begins with it. It also keeps
                    // the search from beginning before the start of the sound.
                    const bool isLast = frame.start > frames.back().end - 3 * kSecond;
                    if (!isLast || frame.number % 25 != 0) continue;
                    // The search begins 100 ms before the picture. There are 48 samples in a
                    // millisecond for each of two channels: a picture at 4000 ms gives 48 * 3900 *
                    // 2 = 374400. Steps of 2 stay on the same channel.
                    size_t i = size_t(48 * (frame.start / kMillisecond - 100)) * 2;
                    while (i < sound.size() && std::abs(sound[i]) < 2500) i += 2;
                    // The index is turned back into milliseconds. The beep may be off by a single
                    // one from the start of its picture.
                    EXPECT_NEAR(double(i / 2) / 48, double(frame.start / kMillisecond), 1)
                        << codec << " " << before << " frames, back " << back << " s: " << frame.number;
                }
            }
}

// As through a relay that keeps its callers: FLV over RTMP or HTTP.
TEST(Stream, AnEncoderMayBeginAgainWithOtherTimes) {
    // `first` numbers the pictures, so that those of the second film can be told from the first
    // ones: 0 to 49, then 100 to 149.
    const auto film = [](int first, const std::string& start) {
        return ReadWholeFile(MakeClip({.name = "encoder.flv",
                                       .frames = 50,
                                       .firstNumber = first,
                                       .video = "-c:v libx264 -preset ultrafast -g 25",
                                       .sampleRate = 44100,
                                       .more = "-output_ts_offset " + start}));
    };
    // An FLV file begins with a header of 9 bytes and a size of 4 bytes before its first tag. The
    // second film is sent without them, as a relay would go on with tags alone on a connection
    // that stays open.
    constexpr size_t kHeader = 13;
    // The first film begins at 20 s. The second clock lies once before it and once far ahead of
    // it, so neither direction of the jump may be played as a gap or be dropped.
    for (const char* start : {"0", "2000"}) {
        SCOPED_TRACE(start);
        Server server(film(0, "20") + film(100, start).substr(kHeader));
        Player player(server.Url(), "network.buffer_min=0.1");
        const std::vector<Taken> frames = player.PlayToEnd();
        ASSERT_NEAR(double(frames.size()), 100, 3);
        EXPECT_EQ(frames.back().number, 149);
        // Each frame must begin where the last one ended, also at the joint. The jump of the clock
        // is not to be seen in the output.
        for (size_t i = 1; i < frames.size(); ++i) EXPECT_NEAR(frames[i].start, frames[i - 1].end, kMillisecond) << i;
    }
}

// A camera has failed, and its microphone hasn't. The last picture stands, and pictures that come again are in sync.
TEST(Stream, ItsSoundGoesOnWithoutItsPictures) {
    // The pictures are gone from 0.3 of the film on, which is picture 75 of 250. They return at
    // 0.7, about picture 175, so the last one stands for some 100 pictures. With 2.0 they don't
    // return. In the third case they come back at 0.6, but without a key frame there is nothing
    // that could be decoded cleanly from there.
    const struct {
        double back;
        std::string keys;    // the distance between key frames; there is none behind the first of 250
        int least, most;     // pictures during which the last one stands
    } cases[] = {{0.7, "25", 75, 130}, {2.0, "25", 75, 240}, {0.6, "250", 150, 240}};
    for (const auto& [back, keys, least, most] : cases) {
        SCOPED_TRACE(std::to_string(back) + " " + keys);
        const std::string film = ReadWholeFile(MakeClip(
            {.name = "blind.ts", .frames = 250, .video = "-c:v libx264 -preset ultrafast -b:v 2M -g " + keys}));
        Server server(Without(kPictures, film, 0.3, back), false);
        // 10 s of film are sent in a second, but the server stays connected. So the end of the
        // stream can't help: the output must go on by the sound alone.
        server.seconds = 1;
        Player player(server.Url(), "network.buffer_min=0.1");
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->keepsSound = true;
        player.Start();
        player.receiver->WaitFor(240);
        // Closing comes before the results are read, so that the receiver gets nothing more while
        // they are looked at.
        player.packer->PackerClose_I();
        const std::vector<Taken> frames = player.receiver->Frames();
        int stood = 0;
        for (int i = 0; i < 240; ++i) {
            // The time goes on by exactly one picture each, whether the picture is new or the last
            // one is repeated.
            EXPECT_EQ(frames[i].start, i * kSecond / 25);
            // The decoder may give out the last one before the loss, 74, only when more come.
            EXPECT_TRUE(std::abs(frames[i].number - i) < 2 || frames[i].number == frames[i - 1].number ||
                        frames[i].number == 74)
                << i;
            // A frame counts as standing if its picture is at least two away from the one that
            // belongs there. That leaves room for one picture of delay without counting it.
            stood += std::abs(frames[i].number - i) >= 2;
        }
        EXPECT_GT(stood, least);
        EXPECT_LT(stood, most);
        const std::vector<int16_t>& sound = player.receiver->sound;
        // A beep begins each second, so its first tenth, 4800 samples of two channels, has to be
        // loud. This holds for the seconds without pictures too, and a sound out of step with the
        // frames would fail here.
        for (int second = 0; second < 9; ++second) {
            const auto begin = sound.begin() + second * 2 * 48000;
            EXPECT_TRUE(std::any_of(begin, begin + 2 * 4800, IsLoud)) << second;
        }
    }
}

// A webcam in the dark, or a shared screen that doesn't move. Its sound goes on, and each picture stands for a second.
TEST(Stream, ShowsEachPictureOfASlowFeed) {
    // Some of these clips have no more than one picture a second. The second codec line reorders
    // pictures, which makes a decoder hold them back for longer.
    const std::string h264 = "-c:v libx264 -preset ultrafast -pix_fmt yuv420p -g 25 ",
                      reordered = h264 + "-bf 2 -max_interleave_delta 0";
    const std::string hevc =
        "-c:v libx265 -preset ultrafast -pix_fmt yuv420p -g 25 -x265-params bframes=0:log-level=error";
    // It keeps the first 50 pictures and then only each 25th, so a film of 25 a second becomes one
    // picture a second after 2 s. With a variable rate the dropped ones leave a gap in the times
    // instead of being filled up. The commas are escaped since they would otherwise end the
    // filter.
    const std::string stands = "-vf 'select=lt(n\\,50)+not(mod(n\\,25))' -vsync vfr";
    const struct {
        Clip clip;
        double most;    // s from the time of a picture until it is shown. A transport stream gives it out two later
    } cases[] = {{{.name = "webcam.ts", .frames = 12, .rate = 1, .video = h264}, 3.5},
                 {{.name = "reordered.ts", .frames = 12, .rate = 1, .video = reordered}, 3.5},
                 {{.name = "hevc.mkv", .frames = 12, .rate = 1, .video = hevc}, 1.5},
                 {{.name = "mute.mkv", .frames = 24, .rate = 2, .video = h264, .soundSeconds = 0}, 1.5},
                 {{.name = "screen.ts", .frames = 300, .video = h264 + stands}, 3.5},
                 {{.name = "screen.mkv", .frames = 300, .video = hevc + " " + stands}, 1.5}};
    // The cases run at the same time, because each takes 3 s to send. The results are taken in the
    // order of the cases, and get() waits for each.
    std::vector<std::future<std::vector<Taken>>> played;
    for (const auto& test : cases)
        played.push_back(std::async(std::launch::async, [film = ReadWholeFile(MakeClip(test.clip))] {
            Server server(film);
            // All clips last 12 s, so they are sent four times as fast as they play. The server
            // hangs up behind them.
            server.seconds = 3;
            return Player(server.Url(), "network.buffer_min=0.1").PlayToEnd();
        }));
    for (size_t test = 0; test < std::size(cases); ++test) {
        const auto& [clip, most] = cases[test];
        SCOPED_TRACE(clip.name);
        const std::vector<Taken> frames = played[test].get();
        std::set<int> shown;
        for (size_t i = 0; i < frames.size(); ++i) {
            // The frames follow each other without a gap, and none is longer than a picture at 25
            // a second. A slow picture is therefore given out as many short frames, not as a
            // single long one.
            EXPECT_NEAR(frames[i].start, i > 0 ? frames[i - 1].end : 0, 1) << i;
            EXPECT_LE(frames[i].end - frames[i].start, kSecond / 25 + 1) << i;
            // Only the first frame of each picture is timed; its repeats are passed over.
            if (!shown.insert(frames[i].number).second) continue;
            // The middle and the tolerance together give a window from the picture's own time to
            // `most` seconds later, with 0.1 s to spare at both ends. With 3.5 a picture of 4 s
            // may appear between 3.9 and 7.6 s.
            EXPECT_NEAR(ToSeconds(frames[i].start), double(frames[i].number) / clip.rate + most / 2, most / 2 + 0.1);
        }
        // The picture at the beginning of each of the first eight seconds has to be seen. With one
        // a second these are 0 to 7, with two they are 0, 2 and so on, and of the screen they are
        // those that the filter keeps.
        for (int second = 0; second < 8; ++second) EXPECT_TRUE(shown.contains(second * clip.rate)) << second;
    }
}

// The threads of a decoder hold a picture each until more packets come, and the last one stands until the next.
TEST(Stream, ShowsWhatHasComeWhenItsSenderHangs) {
    const struct {
        const char* name;
        double sound;
        size_t most;    // a transport stream gives out its last two when others follow
    } cases[] = {{"hangs.mkv", -1, 49}, {"hangs.ts", -1, 46}, {"mute.mkv", 0, 50}};
    for (const char* codec : {"libx264 -tune zerolatency", "libx265 -x265-params bframes=0:log-level=error"})
        for (const auto& [name, sound, most] : cases) {
            SCOPED_TRACE(std::string(name) + " " + codec);
            const std::string video = "-preset ultrafast -pix_fmt yuv420p -g 25 -c:v " + std::string(codec);
            const Clip clip{.name = name, .frames = 50, .video = video, .soundSeconds = sound};
            Server server(ReadWholeFile(MakeClip(clip)), false);
            // The wait for data is made so long that the reader doesn't give up the connection
            // during the test. What is shown must come from the 50 pictures that were sent, not
            // from a second connection or an end of the stream.
            Player player(server.Url(), "network.buffer_min=0.1 read_url.max_wait=3600000");
            player.Start();
            // Frame number `most` must be picture most - 1, so each picture up to there was shown
            // once. If a decoder kept more of them back, the last one would be repeated, and the
            // number would be too low.
            EXPECT_EQ(player.receiver->WaitFor(most).number, most - 1);
        }
}

// Behind an encoder that takes long for it. Its stream plays already, or begins with pictures alone.
TEST(Stream, SoundThatComesLaterThanItsPicturesIsInSync) {
    const std::string video = "-c:v libx264 -preset ultrafast -g 25 -b:v 2M";
    const std::string film = ReadWholeFile(MakeClip({.name = "lag.ts", .frames = 300, .video = video}));
    // It has no sound at all and lasts 3.4 s. In the last two cases it plays first, and the film
    // with sound follows it as a new beginning.
    const std::string silent =
        ReadWholeFile(MakeClip({.name = "mute.ts", .frames = 85, .video = video, .more = "-an"}));
    // The film lasts 12 s, so a delay of 1.5 s is a share of 0.125 of its bytes.
    const auto later = [&](double seconds) { return Later(kSound, film, seconds / 12); };
    // A third of the packets, which is about 4 s. Dividing by 188 first and multiplying last keeps
    // the cut at the beginning of a packet: 9001 packets give 3000 whole ones.
    const size_t middle = film.size() / 188 / 3 * 188;
    const struct {
        const char* name;
        std::string sent;
    } cases[] = {
        {"1.5 s", later(1.5).substr(middle)},         {"3 s", later(3).substr(middle)},
        {"1.5 s from the beginning", later(1.5)},     {"4 s from the beginning", later(4)},
        {"a new beginning brings it", silent + film}, {"a new beginning brings it 1.5 s later", silent + later(1.5)}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        Server server(test.sent);
        server.seconds = 1;
        Player player(server.Url(), "network.buffer_min=0.1 ::analyzeduration=500000");
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->keepsSound = true;
        const std::vector<Taken> frames = player.PlayToEnd();
        const std::vector<int16_t>& sound = player.receiver->sound;
        ASSERT_GT(frames.size(), 170);
        // Until it has sound, a feed brings none.
        const double without = double(frames.back().end / kMillisecond) - double(sound.size() / 2) / 48;
        for (const Taken& frame : frames) {
            // Pictures from 200 on are 8 s and more into the film, where the late sound must have
            // settled in each case. Only those that begin a second have a beep to be compared
            // with.
            if (frame.number < 200 || frame.number % 25 != 0) continue;
            // The sound lacks its first `without` milliseconds, so the place in it lies that much
            // earlier than the time of the frame. The search begins 100 ms before it.
            size_t i = size_t(48 * (double(frame.start / kMillisecond) - without - 100)) * 2;
            while (i < sound.size() && std::abs(sound[i]) < 2500) i += 2;
            // The missing part is added again, and the beep has to be within a millisecond of its
            // picture, although it was sent seconds later.
            EXPECT_NEAR(double(i / 2) / 48 + without, double(frame.start / kMillisecond), 1) << frame.number;
        }
    }
}

// So late that its pictures can't wait for it: it is played as it comes.
TEST(Stream, SoundThatComesMuchLaterIsHeard) {
    const std::string film = ReadWholeFile(
        MakeClip({.name = "far.ts", .frames = 1000, .video = "-c:v libx264 -preset ultrafast -g 25 -b:v 2M"}));
    for (const double seconds : {6.0, 8.3, 12.3}) {
        SCOPED_TRACE(seconds);
        // The film lasts 40 s, so the share is seconds / 40. It is joined in the middle, on a
        // whole packet, which leaves 20 s.
        Server server(Later(kSound, film, seconds / 40).substr(film.size() / 188 / 2 * 188));
        server.seconds = 2;
        Player player(server.Url(), "network.buffer_min=0.1");
        player.receiver->keepsSound = true;
        player.PlayToEnd();
        const std::vector<int16_t>& sound = player.receiver->sound;
        // The first seconds are left out, since the sound may begin only then. The window is a
        // whole second rather than its first tenth: the beep is to be heard, but it needn't be in
        // step with the pictures.
        for (int second = 8; second < 18; ++second) {
            const auto begin = sound.begin() + second * 2 * 48000;
            EXPECT_TRUE(std::any_of(begin, begin + 2 * 48000, IsLoud)) << second;
        }
    }
}

// What a decoder makes of the pictures up to the next key frame is better not seen. The last one before it is repeated:
// it mustn't go out as a single long frame.
TEST(Stream, ShowsOnlyWholePicturesBehindALoss) {
    // A key frame comes each 50 pictures, so a loss may spoil up to two seconds of pictures that
    // refer to it.
    const std::string closed = "-c:v libx264 -preset ultrafast -g 50 -b:v 2M";
    // Behind the key frame come pictures that are shown before it, and refer to those before the loss.
    const std::string open = closed + " -x264-params open-gop=1:bframes=3";
    // The share is that of the whole film, cut from its first quarter on. With 0.05 about 10 of
    // 200 pictures are missing, less than the distance of two key frames, and with 0.25 about 50.
    const struct {
        std::string name, video;
        double share;
        bool isCounted = true;    // else the count of the lost packets, which has four bits, happens to go on
    } cases[] = {{"closed", closed, 0.05},
                 {"closed", closed, 0.25},
                 {"closed", closed, 0.25, false},
                 {"open", open, 0.25},
                 {"mpeg2", "-c:v mpeg2video -g 25 -bf 2 -b:v 2M", 0.25}};
    for (const auto& [name, video, share, isCounted] : cases) {
        SCOPED_TRACE(name + " " + std::to_string(share));
        const std::string film = ReadWholeFile(MakeClip({.name = name + ".ts", .frames = 200, .video = video}));
        const size_t packets = film.size() / 188;
        // These count packets, not bytes: of 4000, with a share of 0.25, numbers 1000 to 1999 are
        // cut out. The loops below then move both ends.
        size_t begin = packets / 4, end = begin + static_cast<size_t>(share * double(packets));
        const auto isPicture = [&](size_t packet) { return IdOf(film, 188 * packet) == kPictures; };
        // The low four bits of the fourth byte count the packets of a stream from 0 to 15 and over
        // again. The cut is moved back to lie right behind a packet of the pictures. If the loss
        // is to go unnoticed, its end moves on until the next count fits: behind 15 comes 0. The
        // counter then tells nothing, and the reader must find the loss otherwise.
        const auto count = [&](size_t packet) { return film[188 * packet + 3] & 15; };
        while (!isPicture(begin - 1)) --begin;
        while (!isCounted && !(isPicture(end) && count(end) == (count(begin - 1) + 1) % 16)) ++end;
        std::string rest = film;
        rest.erase(188 * begin, 188 * (end - begin));
        Server server(rest);
        Player player(server.Url());
        ASSERT_EQ(player.opened, S_OK);
        const std::vector<Taken> frames = player.PlayToEnd();
        for (size_t i = 1; i < frames.size(); ++i) {
            // The numbers may stand but not go back. With open groups, pictures that are shown
            // before the key frame come behind it, and would otherwise turn up late.
            EXPECT_GE(frames[i].number, frames[i - 1].number) << i;
            EXPECT_NEAR(double(frames[i].end - frames[i].start), kSecond / 25, 1) << i;
        }
        // The film has recovered by its end, whatever was lost in its middle.
        EXPECT_EQ(frames.back().number, 199);
    }
}

// A few packets are lost, and each picture of up to a second refers to what they brought.
TEST(Stream, ALostPacketIsNeverSeen) {
    // Noise makes each picture different from its neighbours. A damaged or a wrong picture
    // therefore can't pass for the right one when the pixels are compared.
    const std::string noisy = "-vf noise=alls=12:allf=t -pix_fmt yuv420p -b:v 2M -g 25 ";
    const std::pair<std::string, std::string> films[] = {
        {"keys", noisy + "-c:v libx264 -preset veryfast -bf 3"},
        {"renewed", noisy + "-c:v libx264 -preset veryfast -x264-params intra-refresh=1"},
        {"mpeg2", noisy + "-c:v mpeg2video -bf 2"}};
    // The reference comes from the same film without a loss, by the same way through server and
    // decoder.
    for (const auto& [name, video] : films) {
        const std::string film = ReadWholeFile(MakeClip({.name = name + ".ts", .frames = 150, .video = video}));
        const std::vector<Taken> whole = PlayWithPixels(film);
        ASSERT_EQ(whole.size(), 150u);
        for (const int percent : {30, 41, 52}) {
            SCOPED_TRACE(name + " " + std::to_string(percent));
            // A packet number at this percentage of the film. The loop below goes on to the next
            // packet of the pictures, as the loss of sound alone wouldn't test anything. Three
            // packets in a row are then cut out of a copy.
            size_t lost = film.size() / 188 * percent / 100;
            while (IdOf(film, 188 * lost) != kPictures) ++lost;
            ASSERT_NO_FATAL_FAILURE(
                ExpectOnlyWholePictures(PlayWithPixels(std::string(film).erase(188 * lost, 188 * 3)), whole));
        }
    }
}

// So many pictures are lost that H.264's count of them, up to 16, goes on behind the loss. The sound is sent all the
// time.
TEST(Stream, ALostSecondIsNeverSeen) {
    // Each second picture isn't counted, since no other refers to it.
    const std::string film = ReadWholeFile(
        MakeClip({.name = "counted.ts",
                  .frames = 150,
                  .video = "-vf noise=alls=12:allf=t -pix_fmt yuv420p -b:v 2M -c:v libx264 -preset veryfast -g 100 "
                           "-bf 1 -x264-params b-adapt=0:scenecut=0"}));
    const std::vector<Taken> whole = PlayWithPixels(film);
    ASSERT_EQ(whole.size(), 150u);
    constexpr size_t kPacket = 188;
    // A packet with the bit 0x40 in its second byte begins a new unit, and here each unit is one
    // picture. The list has to have them in the order in which they are sent, because the cut
    // below removes a run of them.
    std::vector<size_t> pictures;    // where each begins, in the order of decoding
    for (size_t at = 0; at < film.size(); at += kPacket)
        if (IdOf(film, at) == kPictures && film[at + 1] & 0x40) pictures.push_back(at);
    // It takes the index of a picture and gives the packet count, 0 to 15, of the packet that it
    // begins with.
    const auto count = [&](size_t picture) { return film[pictures[picture] + 3] & 15; };
    // 32 pictures are cut, of which each second one is counted: 16, just as many as the count of
    // H.264 runs to here, so that it seems unbroken. The start is moved in steps of 2, which stay
    // on the same kind of picture, until the packet counts at the two ends of the cut differ. That
    // difference is then the only trace of the loss.
    for (size_t first : {21, 31, 41}) {
        while (count(first) == count(first + 32)) first += 2;    // then nothing tells of the loss
        SCOPED_TRACE(first);
        std::string sent;
        for (size_t at = 0; at < film.size(); at += kPacket)
            if (IdOf(film, at) != kPictures || at < pictures[first] || at >= pictures[first + 32])
                sent.append(film, at, kPacket);
        // Only packets of the pictures inside the cut were left out. The sound and the tables were
        // sent without a break, so the time goes on, and the last whole picture has to stand in
        // for the missing ones.
        ASSERT_NO_FATAL_FAILURE(ExpectOnlyWholePictures(PlayWithPixels(sent), whole));
    }
}

// Nothing comes for a while, and the count of the pictures' packets, up to 16, goes on behind that. So does the number
// of the next picture, or it has none.
TEST(Stream, AnOutageThatTheCountMissesIsNeverSeen) {
    const std::string noisy = "-vf noise=alls=12:allf=t -pix_fmt yuv420p -b:v 1M ";
    const std::pair<std::string, std::string> films[] = {{"h264", noisy + "-c:v libx264 -preset veryfast -g 50"},
                                                         {"mpeg2", noisy + "-c:v mpeg2video -g 25"}};
    for (const auto& [name, video] : films) {
        const std::string film = ReadWholeFile(MakeClip({.name = name + ".ts", .frames = 200, .video = video}));
        const std::vector<Taken> whole = PlayWithPixels(film);
        ASSERT_EQ(whole.size(), 200u);
        const size_t packets = film.size() / 188;
        const auto isPicture = [&](size_t packet) { return IdOf(film, 188 * packet) == kPictures; };
        const auto count = [&](size_t packet) { return film[188 * packet + 3] & 15; };
        for (const int percent : {20, 26, 29, 50}) {
            SCOPED_TRACE(name + " " + std::to_string(percent));
            // A sixth of the film is about 33 of its 200 pictures. The loops below move the
            // beginning back to lie behind a packet of the pictures, and the end on to one whose
            // count follows, so that the joint looks whole to the count of packets.
            size_t begin = packets * percent / 100, end = begin + packets / 6;
            while (!isPicture(begin - 1)) --begin;
            while (!isPicture(end) || count(end) != (count(begin - 1) + 1) % 16) ++end;
            // All streams are cut here, tables and sound too, as nothing comes during an outage.
            // What gives it away is only that the times jump.
            const std::string sent = std::string(film).erase(188 * begin, 188 * (end - begin));
            ASSERT_NO_FATAL_FAILURE(ExpectOnlyWholePictures(PlayWithPixels(sent), whole));
        }
        // Its sender has only paused.
        std::set<int> shown;
        // The opposite case: nothing is lost, but from 0.45 of the film on all times are 2 s
        // later. Each of the 200 pictures must be shown, so a jump of the time alone isn't enough
        // to hold pictures back. The set counts a repeated picture once.
        for (const Taken& frame : PlayWithPixels(Ahead(2, {kPictures, kSound}, film, 0.45))) shown.insert(frame.number);
        EXPECT_EQ(shown.size(), 200u) << name;
    }
}

// Its sender plays one film after another, and each encoder counts its pictures in its own way.
TEST(Stream, AnotherFilmIsWholeFromItsStart) {
    // Two films of 100 pictures follow each other on one connection. The encoders keep 8 and 1
    // pictures for reference, so they also number their pictures differently.
    std::string sent;
    for (const char* references : {"8", "1"})
        sent += ReadWholeFile(MakeClip(
            {.name = "counts.ts",
             .video = "-c:v libx264 -preset veryfast -g 50 -b:v 2M -x264-params ref=" + std::string(references)}));
    Server server(sent);
    Player player(server.Url());
    int shown = 0, last = -1;
    // A frame counts only if its number differs from the one before, so repeats add nothing. The
    // change from 99 to 0 at the joint counts as well. A whole run gives 200.
    for (const Taken& frame : player.PlayToEnd()) shown += std::exchange(last, frame.number) != frame.number;
    EXPECT_GE(shown, 197);    // at the joint a few may be missing
}

// Its sender repeats a film that was cut from a longer one: the pictures behind its first key frame refer to others
// that are missing, and the numbers of its pictures don't go on from its end.
TEST(Stream, ARepeatedFilmIsWholeFromItsStart) {
    const std::string hevc = "-c:v libx265 -preset veryfast -x265-params log-level=error:keyint=50:open-gop=1:bframes=";
    const std::pair<std::string, std::string> films[] = {
        {"hevc", hevc + "4"},
        {"deep", hevc + "8:b-adapt=0"},
        {"avc", "-c:v libx264 -preset veryfast -g 50 -x264-params open-gop=1:bframes=3"},
        {"mpeg2", "-c:v mpeg2video -g 25 -bf 2 -b:v 2M"}};
    // Plays a film through a server and keeps the first of each run of equal numbers. The repeats
    // that fill gaps depend on the timing, while the pictures that are shown must not.
    const auto play = [](const std::string& film) {
        std::vector<Taken> shown = PlayWithPixels(ReadWholeFile(film));
        const auto again = std::ranges::unique(shown, {}, &Taken::number);
        shown.erase(again.begin(), again.end());
        return shown;
    };
    for (const auto& [name, video] : films) {
        for (const char* ending : {".ts", ".mkv"}) {
            SCOPED_TRACE(name + ending);
            const std::string film = MakeClip({.name = name + ".ts", .frames = 230, .video = video});
            // MakeFile gives the path and an empty file, which ffmpeg then writes over; hence the
            // option -y in the command.
            const std::string cut = MakeFile("cut.ts", ""), repeated = MakeFile("repeated" + std::string(ending), "");
            const std::string tool = "ffmpeg -y -v error -nostdin ";
            // The film is cut without encoding it again, so it has to begin at a key frame. The
            // pictures behind that one which refer to the group before it have lost their
            // references.
            ASSERT_EQ(std::system((tool + "-ss 2.1 -i " + film + " -t 5 -c copy " + cut).c_str()), 0);
            // Looping twice means playing three times, so the repeated film has three times as
            // many pictures as the cut one.
            ASSERT_EQ(std::system((tool + "-stream_loop 2 -i " + cut + " -c copy " + repeated).c_str()), 0);
            // The cut film played once is the measure. What is missing at its own beginning is
            // missing there too, so each repetition must look just the same.
            const std::vector<Taken> once = play(cut), frames = play(repeated);
            ASSERT_GT(once.size(), 70u);
            ASSERT_EQ(frames.size(), 3 * once.size());
            for (size_t i = 0; i < frames.size(); ++i) {
                // The place within the repetition: with 120 pictures, frame 250 is compared with
                // number 10. The size was asserted to be above 70, so there is no division by
                // zero.
                const Taken& same = once[i % once.size()];
                ASSERT_EQ(frames[i].number, same.number) << i;
                EXPECT_TRUE(PixelsOf(frames[i]) == PixelsOf(same)) << same.number;
            }
        }
    }
}

// Such a film has no key frames: who joins in the middle has an image that is renewed part by part.
TEST(Stream, BeginsWithAWholePicture) {
    const std::string video = "-c:v libx264 -preset veryfast -g 50 -x264-params intra-refresh=1 -b:v 2M -bf ";
    // What a frame has for a number as long as there is no picture in it, only sound or nothing at
    // all.
    constexpr int kNone = -2;
    for (const char* pictures : {"0", "2"}) {
        for (const double sound : {-1.0, 0.0}) {
            SCOPED_TRACE(std::string(pictures) + " " + std::to_string(sound));
            const std::string film = ReadWholeFile(
                MakeClip({.name = "joined.ts", .frames = 200, .video = video + pictures, .soundSeconds = sound}));
            // The second run joins the film at a third of its packets, in the middle of a picture
            // or between two of them. The cut is on a packet, as the reader would otherwise also
            // have to find its step first.
            const std::vector<Taken> whole = PlayWithPixels(film),
                                     frames = PlayWithPixels(film.substr(film.size() / 188 / 3 * 188));
            ASSERT_EQ(whole.size(), 200u);
            ASSERT_EQ(frames.back().number, 199);
            size_t i = 0;
            while (frames[i].number == kNone) ++i;
            // Two seconds at most without a picture. The image is renewed within 50 pictures, the
            // distance that -g sets.
            EXPECT_LT(i, 50u);
            for (; i < frames.size(); ++i) {
                // Once a picture has been shown, no empty frame may follow, and each picture must
                // equal that of the whole film. One that is only partly renewed would differ here.
                ASSERT_GE(frames[i].number, 0) << i;
                EXPECT_TRUE(PixelsOf(frames[i]) == PixelsOf(whole[frames[i].number])) << i;
            }
        }
    }
}

// Their packets are counted wrongly, or no picture is a key frame: then what comes is shown in the end.
TEST(Stream, NoFeedIsHeldBackForEver) {
    // The filter is asked directly, without a player. It needs only a stream with codec
    // parameters, which are freshly allocated and describe no codec.
    MediaStream stream;
    stream.codec.reset(avcodec_parameters_alloc());
    for (const bool hasKeys : {true, false}) {
        LossFilter filter;
        int leftOut = 0;
        for (int i = 0; i < 2000; ++i) {
            // It has no data and owns nothing, so there is nothing to release at the end of the
            // loop.
            AVPacket packet{};
            packet.pts = i;
            // With key frames, each packet is marked as damaged, as when the packets are counted
            // wrongly, and each 25th is a key frame. Without them, only packet 900 is marked.
            packet.flags =
                (hasKeys && i % 25 == 0 ? AV_PKT_FLAG_KEY : 0) | (hasKeys || i == 900 ? AV_PKT_FLAG_CORRUPT : 0);
            leftOut += filter.IsTorn(packet, i * kSecond / 25, stream);
        }
        // A feed whose packets are all marked may lose 50 of 2000 pictures, two groups of 25,
        // before the marks are disregarded. Without key frames there would be nothing to wait for,
        // so not a single one may be left out.
        EXPECT_LE(leftOut, hasKeys ? 50 : 0);
    }
}

// The tables name the sound, but its studio hasn't switched it on. What comes is enough to open the feed.
TEST(Stream, OpensBeforeItsSoundComes) {
    const std::string film = ReadWholeFile(MakeClip({.name = "mute.ts", .frames = 60}));
    // The range from 0 to 1 takes out all packets of the sound. The server stays connected, so
    // that an end of the stream doesn't settle the question of the missing sound.
    Server server(Without(kSound, film, 0, 1), false);
    // 60 pictures last 2.4 s, so the film is sent at its own pace.
    server.seconds = 2.4;
    Player player(server.Url(), "open_url.max_wait=20000 network.buffer_min=0.1");
    EXPECT_EQ(player.opened, S_OK);
}

// A webcam that sends a picture a second. It takes many of them to be sure of their rate.
TEST(Stream, OpensAfterAFewSlowPictures) {
    Server server(ReadWholeFile(MakeClip({.name = "webcam.flv", .frames = 15, .rate = 1, .sampleRate = 44100})), false);
    // 15 s of film come in 5 s, three pictures in a second. The limit for opening is 4 s, so the
    // reader has to decide before all of it has come. The server doesn't hang up behind it either.
    server.seconds = 5;
    Player player(server.Url(), "open_url.max_wait=4000 network.buffer_min=0.1");
    EXPECT_EQ(player.opened, S_OK);
}

// Web radio is joined in the middle of an MP3 frame. FFmpeg by itself would want 5 s of it.
TEST(Stream, OpensAfterASecondOfRadio) {
    // Neither a tag nor an information frame is written, so there is nothing at the front of the
    // sound that describes it.
    const std::string sound = ReadWholeFile(MakeClip({.name = "radio.mp3",
                                                      .frames = 0,
                                                      .soundSeconds = 3,
                                                      .sampleRate = 44100,
                                                      .sound = "-c:a libmp3lame -b:a 64k",
                                                      .more = "-write_xing 0 -id3v2_version 0"}));
    Server server("", false, [&](const std::string&) {
        // At 64 kbit/s a second has 8000 bytes, so this is 1.5 s, and nothing follows. The first
        // 100 bytes are left out because a frame has about 209 at this rate: the listener joins
        // inside the first one and has to find the next.
        return "HTTP/1.0 200 OK\r\nContent-Type: audio/mpeg\r\n\r\n" + sound.substr(100, 12000);
    });
    EXPECT_EQ(Player(server.Url("http"), "open_url.max_wait=4000 network.buffer_min=0.1").opened, S_OK);
}

// Its sender hangs before there is as much as the buffer should have.
TEST(Stream, ShowsWhatHasComeBeforeASilence) {
    Server server(ReadWholeFile(MakeClip({.name = "short.ts", .frames = 50})), false);
    // The clip has 50 pictures, hence 2 s, while the buffer is to have 3 before it plays. The
    // server then says nothing more, and the long wait for data keeps the reader from calling
    // again. Only noticing the silence can make the first picture appear.
    Player player(server.Url(), "network.buffer_min=3 read_url.max_wait=3600000");
    player.Start();
    EXPECT_EQ(player.receiver->WaitFor(1).number, 0);
}

TEST(Stream, ASilentServerIsGivenUp) {
    // It accepts the connection but sends nothing and doesn't hang up, so the reader has only its
    // own limit to end the wait.
    Server server("", false);
    Player player(server.Url(), "open_url.max_wait=300");
    EXPECT_EQ(player.opened, kTimeout);
}

TEST(Stream, ASilentServerDoesNotHoldAClose) {
    Server server("", false);
    // The packer is taken out of a player that is gone at the end of the statement. Its name is
    // set by hand below, so that the test can open it on a thread of its own.
    ComPtr<IZPacker_I> packer = Player("").packer;
    packer.As<IZFile>()->FileNameSet(BStr(server.Url()), u"open_url.max_wait=60000");
    HRESULT opened = S_OK;
    std::thread opener([&] { opened = packer->PackerOpen_I(nullptr); });
    // Without this the close might come before the open has begun to wait, and the test would
    // prove nothing. Once the server has been called, the reader waits for an answer that doesn't
    // come.
    server.WaitForCaller();
    packer->PackerClose_I();
    opener.join();
    // An abort and not a timeout: the close ended the wait, long before the limit for opening. The
    // result is written by the other thread and may be read only after the join.
    EXPECT_EQ(opened, E_ABORT);
}

TEST(Stream, WithoutDataItConnectsOnceMoreAndGoesOn) {
    Server server(Film(), false);
    // After the 4 s of the film the server is silent. The short limit makes the reader give up
    // that connection and call again.
    Player player(server.Url(), "read_url.max_wait=200 network.buffer_min=0.1");
    ASSERT_EQ(player.opened, S_OK);
    // Each connection brings the film; the test ends with the second.
    player.Start();
    const Taken last = player.receiver->WaitFor(150);
    EXPECT_GE(server.Callers(), 2);
    // The time runs on over the new connection. If it began from 0 again, frame 150 would lie at
    // about 2 s.
    EXPECT_GT(last.start, 4 * kSecond);
    const std::vector<Taken> frames = player.receiver->Frames();
    // No frame may begin before the last one has ended, apart from one unit of rounding. A gap is
    // allowed while nothing comes.
    for (size_t i = 1; i < 150; ++i) EXPECT_GE(frames[i].start, frames[i - 1].end - 1) << i;
}

// The last picture that came, which would end where the next one begins.
TEST(Stream, ShowsNothingOldOnceItIsConnectedAnew) {
    Server server(Film(), false);
    // It is set before anybody connects. Later callers get pictures from 300 on, so a number tells
    // which connection a picture came by.
    server.forLaterCallers = ReadWholeFile(MakeClip({.name = "again.ts", .firstNumber = 300}));
    Player player(server.Url(), "read_url.max_wait=1000 network.buffer_min=0.1");
    std::atomic<int> old{0};
    // The callback runs while the stream plays, so it can compare a picture with the number of
    // callers at that moment. A picture below 300 after the second call is an old one that was
    // held back.
    player.receiver->onFrame = [&](const Taken& frame) {
        if (frame.number < 300 && server.Callers() > 1) ++old;
        return S_OK;
    };
    player.Start();
    // The first connection has 100 pictures, so 150 frames can't be reached without the second
    // one.
    player.receiver->WaitFor(150);
    EXPECT_EQ(old, 0);
}

TEST(Stream, ASenderThatComesBackLateIsFound) {
    const std::string film = "HTTP/1.1 200 OK\r\n\r\n" + Film();
    std::atomic<int> calls{0};
    Server server("", false, [&](const std::string&) {
        // Counted from 1: the first call brings the film, the second and the third are refused,
        // and the fourth brings it again. The reader has to get over an answer that is an error as
        // well as over silence.
        const int call = ++calls;
        return call == 2 || call == 3 ? "HTTP/1.1 503 Service Unavailable\r\nContent-Length: 0\r\n\r\n" : film;
    });
    Player player(server.Url("http"), "read_url.max_wait=200 network.buffer_min=0.1");
    ASSERT_EQ(player.opened, S_OK);
    player.Start();
    player.receiver->WaitFor(150);
    // 150 frames need more than one film, so the reader has come back at least until the fourth
    // call.
    EXPECT_GE(calls, 4);
}

// Its last picture has stood meanwhile, and doesn't stand for the missing time once more.
TEST(Stream, IsNoLaterAfterASilence) {
    std::string film =
        ReadWholeFile(MakeClip({.name = "keys.ts", .video = "-c:v libx264 -preset ultrafast -g 5 -b:v 2M"}));
    // From 35 % of the packets on, 30 % are missing, which is 1.2 s of the 4. Each share is taken
    // in whole packets before it becomes bytes. A key frame comes each 5 pictures, so it goes on
    // soon behind the gap.
    film.erase(film.size() / 188 * 35 / 100 * 188, film.size() / 188 * 30 / 100 * 188);    // 30 pictures
    Server server(film);
    std::latch plays{1};
    // This runs on the thread of the server, which sends nothing until it returns. First it waits
    // until the player has shown its first frames, as a silence during the opening would be
    // another case. Then 2 s pass, more than the 1.2 s that are missing.
    server.atHalf = [&] {
        plays.wait();
        std::this_thread::sleep_for(std::chrono::seconds(2));    // longer than what is missing
    };
    Player player(server.Url(), "network.buffer_min=0.1 ::analyzeduration=500000");
    ASSERT_EQ(player.opened, S_OK);
    player.Start();
    // The player has to be under way before the silence may begin.
    player.receiver->WaitFor(20);
    plays.count_down();
    player.receiver->WaitForEnd();
    const std::vector<Taken> frames = player.receiver->Frames();
    int repeats = 0;
    for (size_t i = 1; i < frames.size(); ++i) {
        EXPECT_NEAR(double(frames[i].start), double(frames[i - 1].end), 1) << i;
        // A frame with the number of the one before it shows the last picture once more.
        repeats += frames[i].number == frames[i - 1].number;
    }
    // The 30 missing pictures must not appear as 30 repeats: the silence has already taken longer
    // than they would have.
    EXPECT_LT(repeats, 12);    // up to the next key frame there is only sound
}

// What comes first behind it is cut off, and can't be decoded.
TEST(Stream, GoesOnWithItsSoundAloneBehindASilence) {
    // It has no pictures. The constant rate makes each share of the bytes the same share of the
    // time, so that the cut below falls where it is meant to.
    std::string song = ReadWholeFile(
        MakeClip({.name = "song.ts", .frames = 0, .soundSeconds = 4, .sound = "-c:a mp2", .more = "-muxrate 600k"}));
    // One hundredth of the song in whole packets. The cut begins at 30 of them and is 40 long, so
    // it goes from about 1.2 s to 2.8 s.
    const size_t part = song.size() / 188 / 100 * 188;
    song.erase(30 * part, 40 * part);
    Server server(song);
    server.seconds = 3;    // a little late
    Player player(server.Url(), "network.buffer_min=0");
    ASSERT_EQ(player.opened, S_OK);
    // 2.4 s of sound are left, 1.2 before the gap and 1.2 behind it. An end above 2 s shows that
    // the part behind it was played too.
    EXPECT_GT(player.PlayToEnd().back().end, 2 * kSecond);
}

TEST(Stream, SlidesArentLeftOut) {
    Silence silence;
    for (int slide = 0; slide < 5; ++slide) {
        // Each slide stands for 50 frames of 40 ms, and only the first of them is new. None may be
        // taken for a frame that an earlier wait has already covered.
        for (int i = 0; i < 50; ++i) EXPECT_FALSE(silence.Covers(i > 0, kSecond / 25)) << slide << " " << i;
        // The pause of a second between two slides is counted as a wait of the output. Repeated
        // over five slides, these waits must not add up and swallow the next one.
        silence.Waited(kSecond);
    }
}

// Off air, or stopped while something else interrupts it, or behind the end of its range.
TEST(Stream, WhileNobodySeesItThePictureStaysCurrent) {
    // In each of these states nobody takes frames, but the feed goes on. The film has 100
    // pictures, and the server stays connected without sending more, so its newest pictures are
    // those around 99.
    enum { OffAir, Interrupted, BehindItsEnd };
    for (const auto state : {OffAir, Interrupted, BehindItsEnd}) {
        Server server(Film(), false);
        Player player(server.Url(), "network.buffer_min=0.5 read_url.max_wait=60000");
        // Picture 9 brings about the state. For the range that has ended, the receiver answers
        // that it needs no more; for the interruption, it stops the player from within. Off air,
        // the callback doesn't see picture 9, as the receiver starts only after the feed has moved
        // on.
        player.receiver->onFrame = [&](const Taken& frame) {
            if (frame.number != 9) return S_OK;
            if (state == BehindItsEnd) return OUTPUT_E_HANDLED;
            player.file->FilePlayStop(0);
            return S_OK;
        };
        while (std::stod(player.Get(u"info::buffer_video")) < 2) std::this_thread::yield();
        if (state == OffAir) {
            // It plays without being taken, while in the other branch it has been on air, and has
            // then stopped.
            player.file->FilePlayStart();
        } else {
            player.Start();
            player.receiver->WaitFor(10);
            // The first ten frames are dropped from the record, so that the wait for one frame
            // below means the next one that comes.
            player.receiver->Forget();
        }
        while (std::stod(player.Get(u"info::buffer_video")) > 0.6) std::this_thread::yield();
        player.Start();
        // The buffer has run down from 2 s and more to its minimum of 0.5, and what was left out
        // is the oldest. So the first picture to be seen lies among the last ones, not behind 9.
        EXPECT_GT(player.receiver->WaitFor(1).number, 60) << state;
    }
}

// It has sent nothing for a while, and little since then.
TEST(Stream, WhileNobodySeesItNothingIsKeptFromBeforeASilence) {
    const std::string video = "-c:v mpeg2video -g 5 -b:v 2M";
    // The first part lasts 1.6 s and the second 0.8 s. The times of the second begin at 3.6 s, so
    // a silence of 2 s lies between them. The numbers from 90 on mark what came behind it.
    const std::string film =
        ReadWholeFile(MakeClip({.name = "before.ts", .frames = 40, .video = video})) +
        ReadWholeFile(MakeClip(
            {.name = "behind.ts", .frames = 20, .firstNumber = 90, .video = video, .more = "-output_ts_offset 3.6"}));
    Server server(film, false);
    // The buffer is to keep 1 s, but only 0.8 s has come since the silence. Going by the amount
    // alone would leave a few pictures from before it, and these are what mustn't be seen.
    Player player(server.Url(), "network.buffer_min=1 read_url.max_wait=60000");
    while (std::stod(player.Get(u"info::buffer_video")) < 1.5) std::this_thread::yield();
    player.file->FilePlayStart();
    while (std::stod(player.Get(u"info::buffer_video")) > 0.45) std::this_thread::yield();    // it stands behind that
    player.Start();
    // The first frame must already be from behind the silence.
    EXPECT_GE(player.receiver->WaitFor(1).number, 90);
}

// The next one may be long in coming, and its sound goes on.
TEST(Stream, WhileNobodySeesItASlideStays) {
    // One picture each two seconds, so the 12 of them last 24 s. The distance between two of them
    // is larger than the whole minimum of the buffer, and keeping to that minimum must not drop
    // the only picture there is.
    Server server(ReadWholeFile(MakeClip({.name = "slides.ts", .frames = 12, .rate = 1, .rateDivisor = 2})), false);
    Player player(server.Url(), "network.buffer_min=0.5 read_url.max_wait=60000 ::analyzeduration=500000");
    player.file->FilePlayStart();
    std::this_thread::sleep_for(std::chrono::milliseconds(400));    // it has time to leave out too much
    player.Start();
    // To get 20 frames is all that is asked. If the slide had been left out, there would be
    // nothing to show until the next one.
    player.receiver->WaitFor(20);
}

// Though the rest of what was sent before is still there.
TEST(Stream, WhileNobodySeesItItConnectsAnew) {
    Server server(Film(), false);
    server.forLaterCallers = ReadWholeFile(MakeClip({.name = "again.ts", .firstNumber = 300}));
    // The film plays off air, and the server falls silent behind it. The short limit then has to
    // lead to a second call, although nobody takes the rest of the first film.
    Player player(server.Url(), "network.buffer_min=0.5 read_url.max_wait=300");
    player.file->FilePlayStart();
    while (server.Callers() < 2) std::this_thread::yield();
    player.Start();
    EXPECT_GE(player.receiver->WaitFor(2).number, 300);    // the last one before may stand until then
}

TEST(Stream, WhileNobodySeesItItStaysCurrentWithoutPicturesToo) {
    // The pictures end at 0.3 of the film, about 1.2 s, while the sound goes on to 4 s. The buffer
    // must be kept current by the sound alone then.
    Server server(Without(kPictures, Film(), 0.3, 1), false);
    Player player(server.Url(), "network.buffer_min=0.5 read_url.max_wait=60000");
    player.file->FilePlayStart();
    while (std::stod(player.Get(u"info::buffer_audio")) > 0.6) std::this_thread::yield();
    player.Start();
    // More than 2.5 s of the 4 have been left out. That is beyond the end of the pictures, so it
    // can't have been reached by counting them.
    EXPECT_GT(player.receiver->WaitFor(1).start, 5 * kSecond / 2);
}

// The frame itself is asked, so it must have been kept: tests that call this or WidthOf set
// keepsFrames. The properties begin as zeros.
int ChannelsOf(const Taken& taken) {
    Z_AV_PROPS props{};
    taken.frame->FrameAVPropsGet(&props);
    return props.audProps.nChannels;
}

int WidthOf(const Taken& taken) {
    Z_AV_PROPS props{};
    taken.frame->FrameAVPropsGet(&props);
    return props.vidProps.nWidth;
}

// Its pictures go on, and what is heard has no gap.
TEST(Stream, AnotherLanguageChangesOnlyItsSound) {
    // The codec stores the samples as they are, so sound can be compared exactly. A key frame
    // comes only each 75 pictures, and a change of the sound must not make the pictures wait for
    // one.
    const std::string film = ReadWholeFile(MakeClip({.name = "languages.ts",
                                                     .frames = 150,
                                                     .video = "-c:v libx264 -preset ultrafast -g 75",
                                                     .sound = "-c:a s302m -strict -2",
                                                     .more = "-map 0:v -map 1:a -map 1:a"}));
    std::vector<int16_t> whole;    // both are the same
    // The first entry chooses nothing and has to stay the first: its run gives the sound that the
    // others are compared with. The third changes its mind in two successive pictures, and the
    // last wants both languages at once.
    for (const auto& choices : std::vector<std::vector<const char16_t*>>{{}, {u"1"}, {u"1", u"0", u"1"}, {u"0,1"}}) {
        SCOPED_TRACE(choices.size());
        Server server(film);
        Player player(server.Url(), "network.buffer_max=1");
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->keepsSound = player.receiver->keepsFrames = true;
        player.receiver->onFrame = [&](const Taken& frame) {
            // The number is made unsigned, so pictures before 50 wrap round to huge values and
            // choose nothing. Picture 50 takes the first choice, 51 the second and 52 the third.
            const size_t choice = frame.number - 50;
            if (choice < choices.size()) player.props->PropsSet(u"audio_track", choices[choice]);
            return S_OK;
        };
        const std::vector<Taken> frames = player.PlayToEnd();
        ASSERT_EQ(frames.size(), 150u);
        for (int i = 0; i < 150; ++i) EXPECT_EQ(frames[i].number, i);
        // With both languages each frame has two stereo pairs, hence 4 channels. That sound is
        // laid out differently from the others, so it isn't compared with them.
        const bool areBoth = !choices.empty() && choices.back() == std::u16string_view(u"0,1");
        EXPECT_EQ(ChannelsOf(frames.back()), areBoth ? 4 : 2);
        if (choices.empty()) whole = player.receiver->sound;
        // The languages have the same content. Changing from one to the other must therefore leave
        // no trace at all, neither a gap nor a sample that comes twice.
        EXPECT_TRUE(areBoth || player.receiver->sound == whole);
    }
}

// Neither camera loses a picture, and the sound that they have in common has no gap.
TEST(Stream, AnotherCameraGoesOnWhereTheFirstOneWas) {
    // Both cameras show the same film, so the numbers go on over a change. Only the width tells
    // them apart: 320 for the first and 640 for the second.
    const std::string film = ReadWholeFile(MakeClip({.name = "cameras.ts",
                                                     .frames = 250,
                                                     .video = "-c:v libx264 -preset ultrafast -g 30 -s:v:1 640x384",
                                                     .sound = "-c:a s302m -strict -2",
                                                     .more = "-map 0:v -map 0:v -map 1:a"}));
    std::vector<int16_t> whole;
    // Without a choice comes first, as that run gives the sound for the comparison.
    for (const bool chooses : {false, true}) {
        Server server(film);
        Player player(server.Url(), "network.buffer_max=1");
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->keepsSound = player.receiver->keepsFrames = true;
        player.receiver->onFrame = [&](const Taken& frame) {
            if (chooses && frame.number == 50) player.props->PropsSet(u"video_track", u"1");
            if (chooses && frame.number == 150) player.props->PropsSet(u"video_track", u"0");
            return S_OK;
        };
        const std::vector<Taken> frames = player.PlayToEnd();
        ASSERT_EQ(frames.size(), 250u);
        for (int i = 0; i < 250; ++i) {
            EXPECT_EQ(frames[i].number, i);
            // The change waits for a key frame of the other camera, and these come each 30
            // pictures. So between 50 and 80, and between 150 and 180, either width is right.
            // Outside of these spans there is only one answer.
            if (i < 50 || (i > 80 && i < 150) || i > 180) {
                EXPECT_EQ(WidthOf(frames[i]), chooses && i > 80 && i < 150 ? 640 : 320) << i;
            }
        }
        if (!chooses) whole = player.receiver->sound;
        // Both cameras share one sound, which must be the same to the last sample whether there
        // was a change or not.
        EXPECT_TRUE(player.receiver->sound == whole);
    }
}

// Its pictures and its sound take over together, at a key frame that is still to come. Each program has its own clock.
TEST(Stream, AnotherProgramGoesOnWhereTheFirstOneWas) {
    // The first program has the streams 0 and 1, and the second 2 and 3. The two pairs differ in
    // what a test can measure: the width of the picture, and a constant shift of the sound,
    // upwards in the first and downwards in the second.
    const std::string film = ReadWholeFile(
        MakeClip({.name = "programs.ts",
                  .frames = 250,
                  .video = "-c:v libx264 -preset ultrafast -g 30 -s:v:1 640x384",
                  .sound = "-c:a s302m -strict -2 -sample_fmt s16 -filter:a:0 dcshift=0.3,asetnsamples=1024 "
                           "-filter:a:1 dcshift=-0.3,asetnsamples=1024",
                  .more = "-map 0:v -map 1:a -map 0:v -map 1:a -program program_num=1:st=0:st=1 "
                          "-program program_num=2:st=2:st=3"}));
    // The packet numbers follow the order of the streams, so those of the second program are two
    // higher. Ahead moves the clock of just the streams in such a list.
    const std::initializer_list<int> first = {kPictures, kSound}, second = {kPictures + 2, kSound + 2};
    const struct {
        const char* name;
        std::string sent;
        // Where a clock is set while it plays, from 0.55 of the film on, one picture more or less
        // is forgiven. In all other cases none may be missing.
        int lost = 0;    // pictures
        bool isFile = false;
    } cases[] = {{"one clock", film},
                 {"the second is 1 s ahead", Ahead(1, second, film)},
                 {"the second is 6 s ahead", Ahead(6, second, film)},
                 {"the first is 6 s ahead", Ahead(6, first, film)},
                 {"the first is hours ahead", Ahead(7200, first, film)},
                 {"the first is set while the second plays", Ahead(100, first, film, 0.55), 1},
                 {"the second is set while it plays", Ahead(100, second, film, 0.55), 1},
                 {"a recording, the second is 6 s ahead", Ahead(6, second, film), 0, true},
                 {"a recording, the first is hours ahead", Ahead(7200, first, film), 0, true}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        Server server(test.sent);
        Player player(test.isFile ? MakeFile("recorded.ts", test.sent) : server.Url(), "network.buffer_max=1");
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->keepsSound = player.receiver->keepsFrames = true;
        // Programs are chosen by their place, counted from 0. The choice falls while the stream
        // plays, with the limit of 1 s for the buffer, so most of the film is still to come.
        player.receiver->onFrame = [&](const Taken& frame) {
            if (frame.number == 50) player.props->PropsSet(u"ts_program", u"1");
            if (frame.number == 150) player.props->PropsSet(u"ts_program", u"0");
            return S_OK;
        };
        const std::vector<Taken> frames = player.PlayToEnd();
        ASSERT_NEAR(double(frames.size()), 250, test.lost);
        // A picture at 25 a second goes with 48000 / 25 = 1920 samples on each of two channels.
        // The check is fatal because the loop below reads the sound at these places.
        ASSERT_GE(player.receiver->sound.size(), 2 * (frames.size() - test.lost) * 1920);
        for (int i = 0; i < std::ssize(frames) - test.lost; ++i) {
            const bool isFirst = WidthOf(frames[i]) == 320;
            EXPECT_NEAR(frames[i].number, i, test.lost);
            // The spans are wider than for a second camera: up to 70 pictures behind each choice
            // may still belong to the old program.
            if (i < 50 || (i > 120 && i < 150) || i > 220) {
                EXPECT_EQ(isFirst, i < 50 || i > 220) << i;
            }
            // It reads the left sample in the middle of the picture: for picture 10 it is 2 *
            // (19200 + 960) = 40320. Above zero it is from the first program. It must agree with
            // the width for each picture, the doubtful spans included, so pictures and sound
            // change together.
            EXPECT_EQ(player.receiver->sound[2 * (i * 1920 + 960)] > 0, isFirst) << i;
        }
    }
}

// An operator changes his mind before the first picture of his choice has come.
TEST(Stream, GoesOnHoweverOftenItsCameraIsChosen) {
    const std::string film = ReadWholeFile(MakeClip(
        {.name = "cameras.ts", .video = "-c:v libx264 -preset ultrafast -g 10", .more = "-map 0:v -map 0:v -map 1:a"}));
    Server server(film);
    server.seconds = 2;    // it mustn't be over before the last choice is made
    // Two latches tie the threads together. The server reports the middle of the film with `plays`
    // and then stands still until `isChosen` is released, so that the stream can't run out during
    // the choices.
    std::latch plays{1}, isChosen{1};
    server.atHalf = [&] {
        plays.count_down();
        isChosen.wait();
    };
    Player player(server.Url(), "network.buffer_min=0.1 ::analyzeduration=500000");
    ASSERT_EQ(player.opened, S_OK);
    player.Start();
    plays.wait();
    // The choices change between the two cameras every 5 ms, faster than a key frame comes. The
    // twentieth is even, so it ends with the first camera.
    for (int i = 1; i <= 20; ++i) {
        player.props->PropsSet(u"video_track", i % 2 ? u"1" : u"0");
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    // The server goes on sending only now, and needs this to come to its end.
    isChosen.count_down();
    player.receiver->WaitForEnd();
    // The last picture is reached whichever camera was waited for in between.
    EXPECT_EQ(player.receiver->Frames().back().number, 99);
}

// A stream that isn't heard or seen at that moment changes its codec: one that is chosen later, or is switched on.
TEST(Stream, IsOpenedAnewForAStreamThatHasChanged) {
    // Pictures below 1000 come from the first film of 75, and those from 1000 on from the second
    // of 150. The distance makes it plain which of them is playing.
    const auto make = [](int first, const char* video, const std::string& more) {
        return ReadWholeFile(MakeClip({.name = "unseen.ts",
                                       .frames = first ? 150 : 75,
                                       .firstNumber = first,
                                       .video = video,
                                       .sound = "-c:a mp2",
                                       .more = more}));
    };
    const char *mpeg = "-c:v mpeg2video -g 10", *h264 = "-c:v libx264 -preset ultrafast -g 10";
    const std::string two = "-map 0:v -map 1:a -map 1:a ", usual = make(0, mpeg, two);
    // The change concerns a stream that isn't in use at the time: a second language, a sound whose
    // packets are missing so far, or pictures that are missing. In the last two the choice of
    // track 0 changes nothing, and the stream that comes has to be enough.
    const struct {
        const char* name;
        std::string before, next;
        const char16_t* track;
    } cases[] = {{"another language", usual, make(1000, mpeg, two + "-c:a:1 ac3"), u"1"},
                 {"sound", Without(kSound, usual, 0, 1), make(1000, mpeg, two + "-c:a:0 aac"), u"0"},
                 {"pictures", Without(kPictures, usual, 0, 1), make(1000, h264, two), u"0"}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        Server server(test.before + test.next, false);
        // The second connection gets only the new film, as if the sender had gone on meanwhile.
        server.forLaterCallers = test.next;
        Player player(server.Url(), "network.buffer_max=1 read_url.max_wait=60000 ::analyzeduration=500000");
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->keepsSound = true;
        player.receiver->onFrame = [&](const Taken& frame) {
            if (frame.number == 1010) player.props->PropsSet(u"audio_track", test.track);
            return S_OK;
        };
        player.Start();
        // The first film gives about 75 frames, so frame 190 lies well into the second one, and
        // behind picture 1010 with its choice.
        EXPECT_GT(player.receiver->WaitFor(190).number, 1000);
        player.packer->PackerClose_I();
        // Opened anew once, and no more than that.
        EXPECT_EQ(server.Callers(), 2);
        const std::vector<int16_t>& sound = player.receiver->sound;
        // The window is a little longer than a second, so the beginning of a beep lies in it
        // wherever it starts. The new codec has to be heard and not merely opened.
        EXPECT_TRUE(std::any_of(sound.end() - 2 * 50000, sound.end(), IsLoud));
    }
}

// Its studio has switched over to another encoder.
TEST(Stream, IsOpenedAnewWhenItsCodecChanges) {
    // The first film is mono and the second stereo, so the sound changes its form along with the
    // codec of the pictures.
    const auto make = [](int frames, int first, const char* codec) {
        return ReadWholeFile(MakeClip(
            {.name = "codec.ts", .frames = frames, .firstNumber = first, .video = codec, .channels = first ? 2 : 1}));
    };
    const std::string next = make(50, 1000, "-c:v mpeg2video -g 10");
    struct Case {
        const char* scheme;
        int before;    // pictures: a few are over while the stream is being opened
    };
    // With 5 pictures the change comes after 0.2 s, while the reader is still finding out what the
    // stream is.
    for (const auto& [scheme, before] : {Case{"tcp", 50}, Case{"http", 50}, Case{"tcp", 5}}) {
        SCOPED_TRACE(std::string(scheme) + " " + std::to_string(before));
        const std::string all = make(before, 0, "-c:v libx264 -preset ultrafast -g 25") + next;
        std::atomic<bool> wasCalled{false};
        // The server uses an Answer in place of its stored content, so the HTTP case has to tell
        // the first caller from later ones itself. The exchange gives false once, for the film
        // with the change, and true from then on.
        const auto answer = [&](const std::string&) {
            return "HTTP/1.1 200 OK\r\n\r\n" + (wasCalled.exchange(true) ? next : all);
        };
        Server server(all, false, scheme == std::string("http") ? Answer(answer) : nullptr);
        server.forLaterCallers = next;
        Player player(server.Url(scheme), "network.buffer_min=0.1 read_url.max_wait=60000");
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->keepsFrames = true;
        player.Start();
        // 40 of the 50 pictures behind the change, which leaves some room for any that are lost at
        // the joint.
        const size_t count = before + 40;
        const Taken last = player.receiver->WaitFor(count);
        EXPECT_GE(last.number, 1000);
        EXPECT_EQ(ChannelsOf(last), 2);
        EXPECT_EQ(server.Callers(), 2);
        const std::vector<Taken> frames = player.receiver->Frames();
        // The times must join exactly, over the change of codec and the new connection too.
        for (size_t i = 1; i < count; ++i) EXPECT_EQ(frames[i].start, frames[i - 1].end) << i;
    }
}

// A studio sends only its sound for a while, and says so in its tables. Its pictures come back as they were, from
// another encoder, in another stream or programme; or the sound alone has another codec.
TEST(Stream, ShowsThePicturesThatItsTablesNameAgain) {
    const std::string usual = "-c:v libx264 -preset ultrafast -g 25", aac = "-c:a aac", mp2 = "-c:a mp2";
    // 50 pictures, hence 2 s. The last argument places the streams or the programme elsewhere.
    const auto film = [&](int first, const std::string& video, const std::string& sound, const std::string& more = "") {
        return ReadWholeFile(MakeClip(
            {.name = "film.ts", .frames = 50, .firstNumber = first, .video = video, .sound = sound, .more = more}));
    };
    // 2 s of sound without any pictures. It stays under 257, where the sound of the films is, so
    // only the pictures disappear from the tables.
    const auto onlySound = [](const std::string& codec) {
        return ReadWholeFile(
            MakeClip({.name = "sound.ts", .frames = 0, .soundSeconds = 2, .sound = codec, .more = "-streamid 0:257"}));
    };
    struct Case {
        const char* name;
        std::string soundCodec, next;
        int callers;
    };
    // Another number for the programme, and another place for its table.
    const std::string other = "-mpegts_service_id 7 -mpegts_pmt_start_pid 0x1010 ";
    const std::string streams = "-streamid 0:272 -streamid 1:273";
    // A new connection is needed where the codec, the number of a stream or the sound has changed.
    // If the same streams return, or return under another programme, the one connection has to do.
    for (const Case& back : {Case{"the same", aac, film(1000, usual, aac), 1},
                             {"another codec", aac, film(1000, "-c:v mpeg2video -g 10", aac), 2},
                             {"another stream", aac, film(1000, usual, aac, "-streamid 0:272 -streamid 1:257"), 2},
                             {"another programme", aac, film(1000, usual, aac, other + streams), 2},
                             {"its streams there", aac, film(1000, usual, aac, other), 1},
                             {"and another codec", aac, film(1000, "-c:v mpeg2video -g 10", aac, other), 2},
                             {"other sound", mp2, film(1000, usual, mp2), 2}}) {
        SCOPED_TRACE(back.name);
        const std::string alone = onlySound(back.soundCodec);
        Server server(film(0, usual, aac) + alone + back.next, false);
        // The second caller gets what follows the change that made the reader call. If the sound
        // has another codec, that change is already at the beginning of the part without pictures,
        // so this part is sent again.
        server.forLaterCallers = back.soundCodec == aac ? back.next : alone + back.next;
        Player player(server.Url(), "network.buffer_min=0.1 read_url.max_wait=60000");
        ASSERT_EQ(player.opened, S_OK);
        player.Start();
        // 50 frames of the first film, 50 in which its last picture stands, and 20 of the next
        // one.
        EXPECT_GE(player.receiver->WaitFor(120).number, 1000);
        EXPECT_EQ(server.Callers(), back.callers);
        const std::vector<Taken> frames = player.receiver->Frames();
        for (size_t i = 1; i < 120; ++i) {
            EXPECT_EQ(frames[i].start, frames[i - 1].end) << i;
            // It allows a picture to be repeated but none to come back, so what stands during the
            // sound alone is the last picture and no older one.
            EXPECT_GE(frames[i].number, frames[i - 1].number) << i;    // the last one stands
        }
    }
}

// Of two encoders that send to one address for a while.
std::string Together(const std::string& one, const std::string& other) {
    // Each piece is seven whole packets of 188 bytes, as they travel in one datagram. The two
    // senders are thus mixed between packets and not inside of one.
    constexpr size_t kDatagram = 7 * 188;
    std::string sent;
    for (size_t at = 0, next = 0; at < one.size() || next < other.size();) {
        // The one that has sent the smaller share of its film is next, and on a tie it is `one`.
        // With 10 pieces of `one` and 5 of `other`, they come as one, other, one, one, other and
        // so on, and both end together. When `one` is used up, the rest is that of `other`.
        const bool isOther = at >= one.size() || double(next) / double(other.size()) < double(at) / double(one.size());
        size_t& from = isOther ? next : at;
        // The last piece may be shorter, since substr stops at the end. The position may then lie
        // beyond the size, which the conditions of the loop allow for.
        sent += (isOther ? other : one).substr(from, kDatagram);
        from += kDatagram;
    }
    return sent;
}

// It sends beside the one before it for a while, or that had another programme too.
TEST(Stream, ItsProgrammeMovesToAnotherEncoder) {
    const auto film = [](int first, const std::string& more) {
        return ReadWholeFile(MakeClip(
            {.name = "moves.ts", .firstNumber = first, .video = "-c:v libx264 -preset ultrafast -g 25", .more = more}));
    };
    const std::string usual = film(0, "");
    const std::string two = film(0,
                                 "-map 0:v -map 1:a -map 0:v -map 1:a -program program_num=1:st=0:st=1 "
                                 "-program program_num=2:st=2:st=3");
    const std::string next =
        film(1000, "-mpegts_service_id 7 -mpegts_pmt_start_pid 0x1010 -streamid 0:272 -streamid 1:273");
    // Half of the film in whole packets: 376 is twice 188, so 1001 packets give 500.
    const size_t half = usual.size() / 376 * 188, halfOfNext = next.size() / 376 * 188;
    // In the first case the second half of the old film and the first half of the new one are sent
    // at the same time. In the second, the old film has two programmes, and both vanish when the
    // new one begins.
    const struct {
        const char* name;
        std::string before, after;
    } cases[] = {{"both send", usual.substr(0, half) + Together(usual.substr(half), next.substr(0, halfOfNext)),
                  next.substr(halfOfNext)},
                 {"it had two", two, next}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        Server server(test.before + test.after, false);
        server.forLaterCallers = test.after;
        Player player(server.Url(), "network.buffer_min=0.1 read_url.max_wait=60000");
        ASSERT_EQ(player.opened, S_OK);
        player.Start();
        // It isn't known how many frames are repeated at the change, so one after the other is
        // looked at until the new encoder's pictures are there, which are numbered from 1000.
        for (size_t count = 1; player.receiver->WaitFor(count).number < 1000;) ++count;
        EXPECT_EQ(server.Callers(), 2);
    }
}

TEST(Stream, ACameraWithoutTimesIsAsFastAsItSends) {
    const std::string pictures = ReadWholeFile(
        MakeClip({.name = "camera.mpjpeg", .video = "-c:v mjpeg -q:v 3", .soundSeconds = 0, .more = "-f mpjpeg"}));
    Server server("", false, [&](const std::string&) {
        // The header names the boundary that FFmpeg's writer of this format puts between the
        // pictures. The pictures have no times, and so their arrival is all that the reader can go
        // by.
        return "HTTP/1.0 200 OK\r\nContent-Type: multipart/x-mixed-replace;boundary=ffmpeg\r\n\r\n" + pictures;
    });
    // 100 pictures in one second, instead of the 4 s that they would last at 25 a second.
    server.seconds = 1;
    Player player(server.Url("http") + "/camera");
    ASSERT_EQ(player.opened, S_OK);
    player.Start();
    // It sends a hundred in a second. On a busy machine some come later, and those before them are repeated.
    EXPECT_LT(player.receiver->WaitFor(90).end, 90 * kSecond / 35);
}

TEST(Stream, PicturesAreEvenHoweverTheyArrive) {
    for (const int64_t distance : {16, 33, 40, 500}) {
        ArrivalClock clock;
        int64_t last = 0, cameAt = 0;
        for (int i = 0; i < 200; ++i) {
            // Each picture comes late by 0 to 4 quarters of the distance, in the repeating order
            // 0, 2, 4, 1, 3. At 40 ms, number 1 comes at 40 + 20 = 60 ms and number 2 at 80 + 40 =
            // 120 ms. From number 150 on all are 5 s later, as behind a silence.
            cameAt = (i * distance + i * 7 % 5 * distance / 4) * kMillisecond + (i < 150 ? 0 : 5 * kSecond);
            const int64_t time = clock.Next(cameAt), step = time - std::exchange(last, time);
            // The clock has 50 pictures to learn the distance. Number 150 is left out because its
            // step contains the silence itself.
            if (i < 50 || i == 150) continue;
            // The arrivals are uneven by up to a whole distance, and the times that the clock
            // gives may be so by no more than a quarter.
            EXPECT_NEAR(step, distance * kMillisecond, distance * kMillisecond / 4) << i;
        }
        // The clock must also have followed the jump of 5 s, and not lag behind the arrivals for
        // good.
        EXPECT_NEAR(last, cameAt, distance * kMillisecond) << "behind a silence";
    }
}

// The output keeps its rate, so the stream gives way, a frame in a second.
TEST(Stream, KeepsItsBufferBetweenItsLimits) {
    using Step = LivePace::Step;
    // The same amount asks for different steps, depending on what was before. At 0.4 s a frame is
    // repeated if the buffer was at 0.2 just now, and not if it was at 0.6. Above, skipping begins
    // at 9.5, still goes on at 8 and ends at 7, and then 8 is fine again. Without this memory the
    // pace would flutter around a limit.
    constexpr struct {
        double held;    // seconds, of 1 to 10
        Step step;
    } cases[] = {{1, Step::Go},   {0.3, Step::Go}, {0.2, Step::Repeat}, {0.4, Step::Repeat},
                 {0.6, Step::Go}, {0.4, Step::Go}, {8, Step::Go},       {9.5, Step::Skip},
                 {8, Step::Skip}, {7, Step::Go},   {8, Step::Go}};
    LivePace pace;
    int64_t time = 0;
    for (const auto& test : cases) {
        // Each call is one picture of 40 ms later, so the clock of the pace runs on from case to
        // case.
        const auto next = [&] {
            time += 40 * kMillisecond;
            return pace.Next(time, ToRefTime(test.held), kSecond, 10 * kSecond);
        };
        EXPECT_EQ(next(), test.step) << test.held;
        // 25 pictures are one second. Only the first may be repeated or skipped, and the 24 others
        // have to go as they are.
        for (int i = 1; i < 25; ++i) EXPECT_EQ(next(), Step::Go) << test.held;
    }
}

// A tone whose sender can't be made to wait, and which is always far from the limits of its buffer.
struct ToneSource final : MediaSource {
    // 40 ms at 48 kHz, the length of one picture at 25 a second.
    static constexpr int kSamples = 1920;

    explicit ToneSource(int64_t held) : held(held) {}
    HRESULT Open() override { return S_OK; }
    // It waits until the test lets the next frame come, and then makes one with the running
    // number. The tone is computed from the absolute place of each sample, so successive frames
    // join without a step, and any step in the output comes from the playback. The source has no
    // end of its own.
    ReadStatus Next(const Steering&, ReadyFrame* next) override {
        while (!mayCome()) std::this_thread::yield();
        std::vector<int16_t> tone(kSamples);
        for (int i = 0; i < kSamples; ++i)
            tone[i] = static_cast<int16_t>(10000 * std::sin(2 * M_PI * 440 * (count * kSamples + i) / 48000));
        Z_AV_PROPS props{};
        props.audProps = {1, 48000, 16, 0};
        if (FAILED(FactoryCreateFrameFromMem(props, nullptr, kSamples, tone.data(), next->frame.Put())))
            return ReadStatus::End;
        // The number is attached before the count goes up in the next line, so it belongs to the
        // same frame as the time does.
        SideDataSet(next->frame.Get(), "number", count);
        next->start = count++ * 40 * kMillisecond;
        next->end = next->start + 40 * kMillisecond;
        return ReadStatus::Ok;
    }
    void WaitForBuffer(int64_t) override {}
    bool Close() override { return true; }
    void Stop() override {}
    void Interrupt(bool) override {}
    bool IsNetwork() override { return true; }
    MediaStatus Status() override {
        MediaStatus status;
        // These two values are what the playback steers by: the sender can't be held up, and the
        // buffer stands at `held` for the whole test, so the need to repeat or to skip doesn't
        // pass.
        status.isUnstoppable = 1;
        status.buffered = held;
        return status;
    }

    const int64_t held;
    int64_t count = 0;
    // It is called on the thread that reads, so the test has to set it before the playback is
    // opened.
    std::function<bool()> mayCome;    // the next frame
};

// Collects the samples of 60 accepted frames and the places where a break was announced, and then
// refuses the rest.
struct HeardOutput final : FrameOutput {
    HRESULT PutFrame(IZFFrame_I* frame) override {
        // Above the full count nothing is touched any more, so the test can read the results
        // without a lock once `done` is released. A refused frame isn't recorded either.
        if (frames == kFrames || !takes()) return E_ABORT;
        int32_t bytes = 0;
        uint8_t* samples = nullptr;
        frame->FrameAudioGetBytes(&bytes, &samples);
        const auto* values = reinterpret_cast<const int16_t*>(samples);
        sound.insert(sound.end(), values, values + bytes / 2);
        last = SideDataGet(frame, "number").value;
        Z_TIME time{};
        frame->FrameTimeGet(&time);
        // The index is that of the frame within the output and not its number in the source.
        if (time.eFFlags & eZFF_Break) breaks.push_back(frames);
        // It is reached once only, because the first line turns away all further frames.
        if (++frames == kFrames) done.count_down();
        return S_OK;
    }
    HRESULT PutEnd() override { return S_OK; }
    void PutFlush(bool) override {}
    void EndWaits() override {}
    void Recall() override {}

    static constexpr int kFrames = 60;
    std::function<bool()> takes;    // the next frame
    int frames = 0;
    int64_t last = 0;
    std::vector<int> breaks;
    std::vector<int16_t> sound;
    std::latch done{1};
};

TEST(Stream, AFrameTooManyOrTooFewIsNotHeard) {
    // 60 frames without any change would end with number 59. One frame in a second is changed,
    // which is three times in 2.4 s: repeating gives 59 - 3 = 56, and leaving out gives 59 + 3 =
    // 62. Where the first frame is refused and comes again, 57 is expected.
    const struct {
        const char* what;
        int64_t held;
        bool comesLate;    // each only when the one before it has gone
        bool isRefused;    // the first one, which then comes again
        int64_t last;
    } cases[] = {{"repeated", 0, false, false, 56},
                 {"repeated before others come", 0, true, false, 56},
                 {"repeated, but refused", 0, false, true, 57},
                 {"left out", 3600 * kSecond, false, false, 62}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        PropertyTree tree;
        const auto output = std::make_shared<HeardOutput>();
        auto source = std::make_unique<ToneSource>(test.held);
        // The reference is taken before the source is moved into the playback. The object itself
        // stays where it is, and lives as long as the playback does.
        ToneSource& tone = *source;
        const auto playback =
            std::make_shared<Playback>(std::move(source), std::make_shared<ReaderOptions>(tree), output, false);
        // It waits until three frames are ready, so that the playback can see what comes next when
        // it joins two of them. That makes the outcome independent of the speed of the machine. If
        // they are to come late, there is nothing to wait for.
        const auto awaitMore = [&test, player = playback.get()] {
            while (!test.comesLate && player->FramesWaiting() < 3) std::this_thread::yield();
        };
        // The source belongs to the playback, so it may hold only a bare pointer to it. A shared
        // one would keep both alive for ever. With `comesLate` a frame comes only when none is
        // waiting, so the playback has to repeat without knowing the next.
        tone.mayCome = [&test, player = playback.get()] { return !test.comesLate || player->FramesWaiting() == 0; };
        // The first call refuses its frame and asks the playback to play again, since a refusal
        // stops it. The exchange clears the flag, so all later frames are taken. The lambda is
        // mutable because the flag is its own copy.
        output->takes = [awaitMore, player = playback.get(), refuses = test.isRefused]() mutable {
            awaitMore();
            if (refuses) player->Play(true);
            return !std::exchange(refuses, false);
        };
        ASSERT_EQ(playback->Open(Playback::Deadline::max()), S_OK);
        // The frames have to be there before the output is connected, so that the very first
        // decision is made with a filled queue.
        awaitMore();
        playback->SetConnected(true);
        playback->Play(true);
        output->done.wait();
        playback->Close();
        playback->WaitClosed();
        EXPECT_EQ(output->last, test.last);
        // Only the first frame begins anew. A frame that is repeated or left out must not be
        // announced as a break.
        EXPECT_EQ(output->breaks, std::vector<int>{0});
        int largest = 0;
        for (size_t i = 1; i < output->sound.size(); ++i)
            largest = std::max(largest, std::abs(output->sound[i] - output->sound[i - 1]));
        // If a frame were simply put in or cut out, two samples of the tone might meet that are up
        // to 20000 apart. The small limit shows that they are blended.
        EXPECT_LT(largest, 700);    // the tone itself has steps of 576
    }
}

// A tone, of which the sixth packet doesn't follow the fifth.
struct TonePackets final : PacketSource {
    // 30 ms each, so the packets don't fall together with the frames of 40 ms that are read from
    // them. The joint lies at sample 5 * 1440 = 7200, inside the fourth frame.
    static constexpr int kSamples = 1440, kBefore = 5;

    // `gap` is counted in samples by which the later packets are moved. `added` is handed on with
    // each of them, and `misses` is how often nothing is there before the sixth.
    TonePackets(int gap, int added, int misses) : gap(gap), added(added), misses(misses) {
        MediaStream stream;
        stream.codec.reset(avcodec_parameters_alloc());
        stream.codec->codec_type = AVMEDIA_TYPE_AUDIO;
        stream.codec->codec_id = AV_CODEC_ID_PCM_S16LE;
        stream.codec->sample_rate = 48000;
        av_channel_layout_default(&stream.codec->ch_layout, 1);
        stream.timeBase = {1, 48000};
        stream.firstPacket = 0;
        info->streams.push_back(std::move(stream));
    }
    std::shared_ptr<const MediaInfo> Info() const override { return info; }
    bool IsInterrupted() const override { return false; }
    bool IsNetwork() const override { return true; }
    // The first five packets follow each other. From the sixth on the phase of the tone is
    // another, so the samples at the joint don't fit, whatever the times say. The data has to be
    // computed before `count` goes up with the time.
    ReadStatus Read(int, MediaPacket* next, int64_t) override {
        const bool isBehind = count >= kBefore;
        // The countdown runs only once the fifth packet has been given, as the second condition
        // isn't looked at before that.
        if (isBehind && misses-- > 0) return ReadStatus::Nothing;
        next->packet.reset(av_packet_alloc());
        AVPacket& packet = *next->packet;
        av_new_packet(&packet, 2 * kSamples);
        auto* const samples = reinterpret_cast<int16_t*>(packet.data);
        for (int i = 0; i < kSamples; ++i)
            samples[i] = static_cast<int16_t>(10000 * std::cos(0.05 * (count * kSamples + i) + (isBehind ? 1.7 : 0)));
        packet.pts = packet.dts = count++ * kSamples + (isBehind ? gap : 0);
        packet.duration = kSamples;
        next->time = FromStreamTime(packet.dts, {1, 48000});
        next->added = isBehind ? added : 0;
        return ReadStatus::Ok;
    }

    const int gap, added;
    int misses, count = 0;
    const std::shared_ptr<MediaInfo> info = std::make_shared<MediaInfo>();
};

TEST(Stream, SoundThatStopsAndGoesOnMakesNoClick) {
    // The joint has four forms: marked as a new beginning, a gap of 1000 samples or 21 ms, one of
    // 5000 or 104 ms, and packets with unbroken times that come three reads too late.
    const struct {
        const char* what;
        int gap, added, misses;
    } cases[] = {{"begins again", 0, 1, 0}, {"a short gap", 1000, 0, 0}, {"a gap", 5000, 0, 0}, {"late", 0, 0, 3}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        PropertyTree tree;
        const ReaderOptions options(tree);
        TonePackets packets(test.gap, test.added, test.misses);
        SoundStream stream(packets, 0, {1, 48000, 16, 0});
        ASSERT_EQ(stream.Open(options), S_OK);
        stream.SetOrigin(0);
        constexpr int kFrame = 1920;
        std::vector<int16_t> sound(12 * kFrame);
        // The order is that of a player: decode up to the end of the frame, copy it, and only then
        // drop what lies before the next one.
        for (int from = 0; from < std::ssize(sound); from += kFrame) {
            stream.DecodeTo(from + kFrame);
            stream.Copy(from, from + kFrame, reinterpret_cast<uint8_t*>(&sound[from]), 2);
            stream.DropBefore(from + kFrame);
        }
        int largest = 0;
        for (size_t i = 1; i < sound.size(); ++i) largest = std::max(largest, std::abs(sound[i] - sound[i - 1]));
        EXPECT_LT(largest, 700);    // the tone itself has steps of 500
        // The tone has an amplitude of 10000. The last frame must be back at full strength, as a
        // stream that stayed silent behind the joint would have no click either.
        EXPECT_GT(*std::max_element(sound.end() - kFrame, sound.end()), 9900);
    }
}

// As phones write them: five frames of AMR in each.
struct PhonePackets final : PacketSource {
    // It is described as AMR in mono at 8 kHz, and its times are counted in samples.
    PhonePackets() {
        MediaStream stream;
        stream.codec.reset(avcodec_parameters_alloc());
        stream.codec->codec_type = AVMEDIA_TYPE_AUDIO;
        stream.codec->codec_id = AV_CODEC_ID_AMR_NB;
        stream.codec->sample_rate = 8000;
        av_channel_layout_default(&stream.codec->ch_layout, 1);
        stream.timeBase = {1, 8000};
        stream.firstPacket = 0;
        info->streams.push_back(std::move(stream));
    }
    std::shared_ptr<const MediaInfo> Info() const override { return info; }
    bool IsInterrupted() const override { return false; }
    // A packet holds five frames of 32 bytes, and each stands for 160 samples, or 20 ms. The time
    // goes on by all five, 800 samples.
    ReadStatus Read(int, MediaPacket* next, int64_t) override {
        constexpr int kFrames = 5, kBytes = 32, kSamples = 160;
        next->packet.reset(av_packet_alloc());
        AVPacket& packet = *next->packet;
        av_new_packet(&packet, kFrames * kBytes);
        // The first byte of each frame is its header, which stands for the highest rate of AMR, 31
        // bytes of data behind it. The rest is an arbitrary pattern that changes from packet to
        // packet, so that there is something to hear.
        for (int i = 0; i < packet.size; ++i) packet.data[i] = i % kBytes ? uint8_t(i * 37 + count * 11) : 0x3C;
        packet.pts = packet.dts = count++ * kFrames * kSamples;
        packet.duration = kFrames * kSamples;
        next->time = FromStreamTime(packet.dts, {1, 8000});
        return ReadStatus::Ok;
    }

    int count = 0;
    const std::shared_ptr<MediaInfo> info = std::make_shared<MediaInfo>();
};

TEST(Stream, AllSoundOfAPhoneIsHeard) {
    PropertyTree tree;
    const ReaderOptions options(tree);
    PhonePackets packets;
    SoundStream stream(packets, 0, {1, 8000, 16, 0});
    ASSERT_EQ(stream.Open(options), S_OK);
    stream.SetOrigin(0);
    std::vector<int16_t> sound(8000);
    stream.DecodeTo(std::ssize(sound));
    stream.Copy(0, std::ssize(sound), reinterpret_cast<uint8_t*>(sound.data()), 2);
    // A second of sound is looked at in steps of one frame, behind a first tenth in which the
    // decoder may still be quiet. If only the first frame of each packet were decoded, four of
    // five steps would be silent.
    for (auto at = sound.begin() + 800; at != sound.end(); at += 160)
        EXPECT_GT(*std::max_element(at, at + 160), 0) << at - sound.begin();
}

TEST(Stream, DatagramsRunOnWhereTheSenderBeginsAgain) {
    const int port = FreePort();
    // The film is sent over and over, and its times jump back each time from 4 s to 0.
    DatagramSender sender(Film(), port, 1.0);    // four times as fast as it is shown
    // The film doesn't stop, so the opening has to be satisfied with a small amount of data.
    Player player("udp://127.0.0.1:" + std::to_string(port), "network.buffer_min=0.2 ::probesize=200000");
    ASSERT_EQ(player.opened, S_OK);
    player.Start();
    // At 100 pictures a round, these frames reach over at least one new beginning of the sender.
    player.receiver->WaitFor(250);
    const std::vector<Taken> frames = player.receiver->Frames();
    EXPECT_EQ(frames[1].flags >> 24, 0);    // the output keeps its own rate
    for (size_t i = 1; i < 250; ++i) {
        EXPECT_GE(frames[i].start, frames[i - 1].end - 1) << i;
        // At the joint the times go neither back nor on by a second or more, although the clock of
        // the sender jumps by four.
        EXPECT_LT(frames[i].start, frames[i - 1].end + kSecond) << i;
    }
}

// As for a URL: the sender can't be made to wait, nor sent to a position, and its silence is its end.
TEST(Stream, MayBeDescribedByAFile) {
    const std::string film = MakeClip({.name = "stream.ts", .video = "-c:v libx264 -preset ultrafast -g 25 -b:v 2M"});
    // It is made empty first. The loop below waits for the line end that finishes the description,
    // and must not find one that an earlier run has left.
    const std::string description = MakeFile("feed.sdp", "");
    // It is sent at its own speed and repeated once, which makes about 8 s. The description file
    // is written by this very command, so the player can't be opened before it runs.
    const std::string send = "ffmpeg -v error -nostdin -re -stream_loop 1 -i " + film + " -an -c copy -sdp_file " +
                             description + " -f rtp rtp://127.0.0.1:" + std::to_string(FreePort());
    std::thread sender([&] { std::system(send.c_str()); });
    while (!ReadWholeFile(description).ends_with("\n")) std::this_thread::yield();
    Player player(description, "network.buffer_min=0.1 read_url.max_wait=500");
    EXPECT_EQ(player.opened, S_OK);
    EXPECT_EQ(player.Get(u"info::network"), "true");
    // Now that it is open, a later attempt to connect shall fail soon. Otherwise the end, when the
    // sender has gone, would take as long as a first opening may.
    player.props->PropsSet(u"open_url.max_wait", u"200");
    player.Start();
    player.receiver->WaitFor(25);
    // A position has no effect on such a stream. The film goes on, and the 75 frames below come as
    // if nothing had been asked.
    player.file->FilePosSet(30, 0);
    player.receiver->WaitFor(75);
    player.receiver->WaitForEnd();
    sender.join();
}

// The next one counts its packets from a lower number.
TEST(Stream, AnRtpSenderMayBeginAnewAndSaysGoodbye) {
    const std::string port = std::to_string(FreePort());
    // At 4 s a round it is sent as fast as it plays. The last number is both the name of the
    // sender and the number of its first packet.
    std::optional<DatagramSender> sender(std::in_place, Film(), std::stoi(port), 4.0, 20000);
    Player player("rtp://127.0.0.1:" + port, "network.buffer_min=0.2 read_url.max_wait=20000");
    ASSERT_EQ(player.opened, S_OK);
    player.Start();
    player.receiver->WaitFor(25);
    // The first successor counts from below the number that was reached, which could look like
    // packets that are late. The second begins just under the limit of 16 bits, and its numbers
    // start over at 0 after six packets.
    for (const uint16_t number : {1000, 65530}) {
        // The old sender is destroyed, and its thread joined, before the new one begins, so the
        // two don't overlap.
        sender.emplace(Film(), std::stoi(port), 4.0, number);
        // 40 frames more than there are now: they must come from the new sender.
        player.receiver->WaitFor(player.receiver->Frames().size() + 40);
    }
    player.props->PropsSet(u"open_url.max_wait", u"200");
    // The farewell is sent when the thread of the sender ends, so the flag has to be set before
    // the sender is destroyed. The wait for data is long, and so the end has to come from the
    // farewell and not from the silence.
    sender->saysGoodbye = true;
    sender.reset();
    player.receiver->WaitForEnd();
}

TEST(Stream, RtpPacketsArePutInOrder) {
    // In the third case number 2 is waited for until packet 4 comes at 90 ms. Then 3 and 4 are
    // given out, and 2 is too late at 103 ms. In the fourth, 0 follows 65535, as the numbers have
    // 16 bits. A step far back, from 9000 to 400, is a new beginning and not a late packet.
    const struct {
        const char* what;
        std::vector<std::array<int, 3>> packets;    // sender, number, ms
        std::vector<int> taken;
    } cases[] = {
        {"one overtakes another", {{5, 1, 0}, {5, 3, 1}, {5, 2, 2}, {5, 4, 3}}, {1, 2, 3, 4}},
        {"one comes twice", {{5, 1, 0}, {5, 1, 1}, {5, 2, 2}}, {1, 2}},
        {"one is lost", {{5, 1, 0}, {5, 3, 1}, {5, 4, 90}, {5, 5, 102}, {5, 2, 103}}, {1, 3, 4, 5}},
        {"the numbers are used up", {{5, 65535, 0}, {5, 1, 1}, {5, 0, 2}}, {65535, 0, 1}},
        {"a new sender counts lower", {{5, 500, 0}, {6, 400, 1}, {6, 401, 2}}, {500, 400, 401}},
        {"the same one begins anew", {{5, 9000, 0}, {5, 400, 1}, {5, 401, 2}}, {9000, 400, 401}},
    };
    for (const auto& test : cases) {
        RtpOrder order;
        std::vector<int> taken;
        for (const auto& [sender, number, ms] : test.packets) {
            // The payload is the number itself in two bytes, which is read back when the packet is
            // taken: 500 is sent as 1 and 244, and 1 << 8 | 244 is 500. The clock is made from the
            // table, so no real time passes.
            order.Put(sender, number, {uint8_t(number >> 8), uint8_t(number)},
                      RtpOrder::Clock::time_point(std::chrono::milliseconds(ms)));
            while (const auto packet = order.Take()) taken.push_back(packet->front() << 8 | packet->back());
        }
        EXPECT_EQ(taken, test.taken) << test.what;
    }
}

TEST(Stream, EndsWhenItsSenderHasGone) {
    const int port = FreePort();
    std::optional<DatagramSender> sender(std::in_place, Film(), port, 1.0);
    Player player("udp://127.0.0.1:" + std::to_string(port), "network.buffer_min=0.2 ::probesize=200000");
    ASSERT_EQ(player.opened, S_OK);
    // The limits are lowered only now. They would have been too short for the opening itself.
    player.props->PropsSet(u"read_url.max_wait", u"200");
    player.props->PropsSet(u"open_url.max_wait", u"200");
    sender.reset();
    // What was in the buffer is still played before the end.
    EXPECT_FALSE(player.PlayToEnd().empty());
    EXPECT_EQ(player.file->FileInOutGet(nullptr, nullptr, nullptr), E_FAIL);    // that was no length
    player.props->PropsSet(u"audio_track", u"-1");                              // there is nothing left to choose from
    // Going back to the start means connecting again, and nobody sends any more. The attempt has
    // to fail, and be reported as a second end, instead of waiting for ever.
    player.file->FilePosSet(0, 0);
    player.receiver->WaitForEnd(2);
}

// What its decoder still held came when the sender was given up, and moved a picture that had long stood still.
TEST(Stream, MovesNoMoreOnceItsSenderIsSilent) {
    for (const bool isDatagram : {true, false}) {
        SCOPED_TRACE(isDatagram);
        const int port = FreePort();
        std::optional<DatagramSender> sender;
        std::optional<Server> server;
        if (isDatagram)
            sender.emplace(Film(), port, 4.0);
        else
            server.emplace(Film(), false).seconds = 4;
        Player player(isDatagram ? "udp://127.0.0.1:" + std::to_string(port) : server->Url(),
                      "network.buffer_min=0.2 ::probesize=200000 read_url.max_wait=2500 open_url.max_wait=10000");
        ASSERT_EQ(player.opened, S_OK);
        player.props->PropsSet(u"open_url.max_wait", u"200");
        // The connection that exists stays open but silent, and a new one can't be made. This
        // matches what happens when the sender of datagrams is destroyed.
        if (server) server->StopListening();
        std::atomic<bool> isLate{false};
        std::atomic<int> late{0};
        // Frames are counted only after the silence has lasted for a while. The flag is set by the
        // test and read in the callback, so both are atomic.
        player.receiver->onFrame = [&](const Taken&) {
            late += isLate;
            return S_OK;
        };
        player.Start();
        // The server stops by itself at the end of its film, so nearly all of its 100 pictures are
        // awaited. The sender of datagrams goes on until it is destroyed below.
        player.receiver->WaitFor(isDatagram ? 50 : 90);
        sender.reset();
        // Long enough for the buffer of 0.2 s to run dry, and shorter than the 2.5 s after which
        // the reader gives up. What is counted from here on was held back and came out when it
        // gave up.
        std::this_thread::sleep_for(std::chrono::milliseconds(1500));
        isLate = true;
        player.receiver->WaitForEnd();
        EXPECT_LE(late, 1);    // the end comes with the last one
    }
}

// Of a second each. What their paths begin with; a number follows.
std::string CutIntoSegments(const std::string& film, const std::string& name, const std::string& streams = "0") {
    // The files are made empty first, so that none from an earlier cut under this name can be
    // taken for a new one. Six of them are enough for the longest film here, 150 pictures.
    const std::string prefix = MakeFile(name, "");
    for (int i = 0; i < 6; ++i) MakeFile(name + std::to_string(i), "");
    // The film is copied and not encoded, so it can be cut only at key frames, and clips that go
    // in here need one each second. The tolerance is half a picture. `streams` is put into the
    // command as it is, so it may bring further options along.
    const std::string cut = "ffmpeg -y -v error -nostdin -i " + film + " -map " + streams +
                            " -c copy -f segment -segment_format mpegts "
                            "-segment_time 1 -segment_time_delta 0.02 " +
                            prefix + "%d";
    EXPECT_EQ(std::system(cut.c_str()), 0);
    return prefix;
}

// A master playlist: /v/ has the pictures, and /a/ their sound.
constexpr const char* kPicturesAndSound =
    "#EXTM3U\n#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",NAME=\"a\",DEFAULT=YES,URI=\"/a/list.m3u8\"\n"
    "#EXT-X-STREAM-INF:BANDWIDTH=1000000,AUDIO=\"a\"\n/v/list.m3u8\n";

// The server hangs up after each answer, and says so, as the reader would otherwise try to use the
// connection for its next request.
std::string Found(const std::string& body) {
    return "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

// An advert has times of its own. `film` tells which segments follow each other, and "|" where times begin anew.
// Capitals are those of another encoder, which reorders its pictures; other letters have other codecs.
TEST(Stream, SegmentsRunOnWhereTheirTimesBeginAnew) {
    const std::string film =
        MakeClip({.name = "joints.ts", .frames = 150, .video = "-c:v libx264 -preset ultrafast -g 25"});
    const std::string prefix = CutIntoSegments(film, "joints");
    const std::string other = MakeClip({.name = "reordered.ts",
                                        .frames = 150,
                                        .firstNumber = 1000,
                                        .video = "-c:v libx264 -preset ultrafast -g 25 -bf 2"});
    const std::string pictures = CutIntoSegments(film, "joints_v", "0:v"),
                      sound = CutIntoSegments(film, "joints_a", "0:a"),
                      otherPictures = CutIntoSegments(other, "reordered_v", "0:v"),
                      // ffmpeg moves pictures that are decoded before time 0
        otherSound = CutIntoSegments(other, "reordered_a", "0:a -output_ts_offset 0.08");
    const std::string codecs = CutIntoSegments(MakeClip({.name = "codecs.ts",
                                                         .frames = 150,
                                                         .firstNumber = 2000,
                                                         .video = "-c:v mpeg2video -g 25",
                                                         .sound = "-c:a ac3"}),
                                               "codecs");
    // A position of 1.4 s in "0|4 5" is picture 35 of the list: ten pictures into segment 4, which
    // is number 110. A search by the times inside the segments would go wrong, since these don't
    // grow with the list.
    const struct {
        const char* film;
        bool hasOwnSound;    // in a playlist of its own
        double position;     // none: it is live, and begins anew once it plays
    } cases[] = {{"0|4 5", false, 1.4},     {"0 1|0 1|0 1", false, 3.4},      {"0 1|0 1|0 1", true, 4.4},
                 {"2 3|1 2", true, 2.4},    {"A B|0 1 2 3 4 5|C", true, 4.4}, {"0 1 2|0 1|3", false, -1},
                 {"0 1|a b|2", false, 3.4}, {"a 0 1 b", false, 3.4}};
    for (const auto& test : cases) {
        SCOPED_TRACE(std::string(test.film) + (test.hasOwnSound ? " and sound" : ""));
        std::vector<int> numbers;
        std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:0\n", begun;
        // Each character is a segment of 25 pictures. "3" stands for numbers 75 to 99, "B" for
        // 1025 to 1049, and "a" for 2000 to 2024. The list that is served and the numbers that are
        // expected grow together.
        for (const char* at = test.film; *at; ++at) {
            // The list up to the first joint. It is what a live stream shows at first, so that its
            // times begin anew only once it plays.
            if (*at == '|' && begun.empty()) begun = list;
            if (*at == '|') list += "#EXT-X-DISCONTINUITY\n";
            if (!std::isalnum(*at)) continue;
            list += "#EXTINF:1,\n" + std::string(1, *at) + ".ts\n";
            const int first = *at < 'A'   ? (*at - '0') * 25
                              : *at < 'a' ? 1000 + (*at - 'A') * 25
                                          : 2000 + (*at - 'a') * 25;
            for (int i = 0; i < 25; ++i) numbers.push_back(first + i);
        }
        int asked = 0;
        Server server("", true, [&](const std::string& request) {
            if (request.find("master") != request.npos) return Found(kPicturesAndSound);
            if (request.find(".m3u8") != request.npos)
                return Found(test.position < 0 && ++asked == 1 ? begun : list + "#EXT-X-ENDLIST\n");
            const size_t name = std::min(request.size(), request.find(".ts")) - 1;
            // A playlist of pictures or sound alone asks under its own path. The first letter of
            // the path decides which of the cut films the segment comes from.
            const bool isOwn = request.starts_with("GET /v/") || request.starts_with("GET /a/");
            const bool hasPictures = request.starts_with("GET /v/");
            // The files are numbered from 0, so the letter is turned into a digit: "b" is file 1.
            if (std::islower(request[name])) return Found(ReadWholeFile(codecs + char(request[name] - 'a' + '0')));
            if (std::isupper(request[name]))
                return Found(
                    ReadWholeFile((hasPictures ? otherPictures : otherSound) + char(request[name] - 'A' + '0')));
            return Found(ReadWholeFile((isOwn ? hasPictures ? pictures : sound : prefix) + request[name]));
        });
        Player player(server.Url("http") + (test.hasOwnSound ? "/master.m3u8" : "/list.m3u8"), "::live_start_index=0");
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->keepsSound = true;
        const std::vector<Taken> frames = player.PlayToEnd();
        ASSERT_EQ(frames.size(), numbers.size());
        for (size_t i = 0; i < numbers.size(); ++i) EXPECT_EQ(frames[i].number, numbers[i]) << i;
        // Each second begins with a beep.
        const std::vector<int16_t>& heard = player.receiver->sound;
        // The length of a second is taken from the sound that was heard, so that a small
        // difference in the total doesn't add up over the segments.
        const size_t second = heard.size() * 25 / numbers.size();
        for (size_t from = 0; from + second <= heard.size(); from += second)
            EXPECT_TRUE(std::any_of(heard.begin() + from, heard.begin() + from + second / 4, IsLoud)) << from / second;

        if (test.position < 0) continue;
        // A new player goes to the position before it has played anything, so it knows the joints
        // only from the playlist.
        Player sought(server.Url("http") + (test.hasOwnSound ? "/master.m3u8" : "/list.m3u8"));
        sought.file->FilePosSet(test.position, 0);
        sought.Start();
        // The product may lie just below a whole number, hence the rounding: 1.4 * 25 has to be
        // 35.
        EXPECT_EQ(sought.receiver->WaitFor(1).number, numbers[std::lround(test.position * 25)]);
    }
}

// The same in fragments of MP4, which share the header "PREFIXh".
std::string CutIntoFragments(const std::string& film, const std::string& name, const std::string& streams = "0") {
    const std::string prefix = MakeFile(name, "");
    // The header and the five possible fragments are emptied first, for the same reason as in
    // CutIntoSegments.
    for (const char* part : {"h", "0", "1", "2", "3", "4"}) MakeFile(name + part, "");
    // The name of the header is given without its folder, while the segments get their full path.
    // The playlist that is written goes to the prefix itself and isn't used: the tests make their
    // own lists.
    const std::string cut = "ffmpeg -y -v error -nostdin -i " + film + " -map " + streams +
                            " -c copy -output_ts_offset 1 -f hls -hls_time 1 -hls_segment_type fmp4 "
                            "-hls_fmp4_init_filename " +
                            std::filesystem::path(prefix).filename().native() + "h -hls_segment_filename " + prefix +
                            "%d " + prefix;
    EXPECT_EQ(std::system(cut.c_str()), 0);
    return prefix;
}

// An advert comes from another encoder, with a header of its own: "b" has larger pictures, and twice as many.
TEST(Stream, FragmentsMayChangeTheirHeader) {
    // Both last 4 s. The second has 50 pictures a second in place of 25 and is larger, so neither
    // its decoder settings nor its rate can be carried over from the first.
    const std::string films[] = {
        MakeClip({.name = "encoder_a.mp4", .video = "-c:v libx264 -preset ultrafast -g 25 -bf 2"}),
        MakeClip({.name = "encoder_b.mp4",
                  .frames = 200,
                  .firstNumber = 1000,
                  .rate = 50,
                  .width = 640,
                  .height = 384,
                  .video = "-c:v libx264 -preset ultrafast -g 50"})};
    std::map<std::string, std::string> prefixes;    // by the first part of their paths
    for (const char* streams : {"0", "0:v", "0:a"})
        for (const int i : {0, 1}) {
            // The key is made of the last letter of the stream choice and that of the film: "0a"
            // is film a with all its streams, and "vb" the pictures of film b.
            const std::string name = std::string(streams).back() + std::string(1, char('a' + i));
            prefixes[name] = CutIntoFragments(films[i], "fragments_" + name, streams);
        }
    const struct {
        const char* film;
        bool hasOwnSound, isLive;
        double position;
    } cases[] = {{"a0 a1 a2 a3", false, false, 2.4},           {"a0 a1|b0 b1|a2", false, false, 3.4},
                 {"a2 a3|a0 a1", false, false, 2.4},           {"a0 a1|b0 b1|a0", true, false, 4.4},
                 {"a0 a1 a2|b0 b1|a3|a0 a1", false, true, -1}, {"a0 a1 a2|b0 b1|a3", true, true, -1}};
    for (const auto& test : cases) {
        SCOPED_TRACE(std::string(test.film) + (test.hasOwnSound ? " and sound" : "") + (test.isLive ? " live" : ""));
        std::vector<int> numbers;
        std::vector<double> starts;
        std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:0\n", begun;
        // Each segment is two characters, followed by a space or a bar, except at the end, where
        // the step is 2 and stops on the terminating zero.
        for (const char* at = test.film; *at; at += 2 + (at[2] != 0)) {
            const int isOther = *at == 'b', rate = isOther ? 50 : 25;
            if (at != test.film && at[-1] == '|') list += "#EXT-X-DISCONTINUITY\n";
            // A header is named at the beginning and behind each joint, as it holds for all
            // fragments up to the next one.
            if (at == test.film || at[-1] == '|') list += "#EXT-X-MAP:URI=\"" + std::string(1, *at) + "h.mp4\"\n";
            list += "#EXTINF:1,\n" + std::string(at, 2) + ".mp4\n";
            for (int i = 0; i < rate; ++i) {
                numbers.push_back(1000 * isOther + (at[1] - '0') * rate + i);
                // Each segment takes three characters of the text and lasts a second. In "a0 a1|b0
                // b1|a2" the segment "b1" is at 9, so it starts at 3 s, and its picture 10 of 50
                // at 3.2 s with number 1060.
                starts.push_back(double(at - test.film) / 3 + double(i) / rate);
            }
            // The first three segments are what a live list shows at first.
            if (at == test.film + 6) begun = list;
        }
        std::map<std::string, int> asked;
        Server server("", true, [&](const std::string& request) {
            if (request.empty()) return std::string();    // it has hung up already
            // The path behind "GET /", up to the next space. It looks like "v/b1.mp4": the first
            // letter and the third make the key, and the fourth is the number of the fragment or
            // the "h" of the header.
            const std::string path = request.substr(5, request.find(' ', 5) - 5);
            if (path == "master.m3u8") return Found(kPicturesAndSound);
            if (path.ends_with(".m3u8"))
                return Found(test.isLive && ++asked[path] == 1 ? begun : list + "#EXT-X-ENDLIST\n");
            const std::string& prefix = prefixes[path.substr(0, 1) + path[2]];
            return Found(ReadWholeFile(prefix + path[3]));
        });
        const std::string url = server.Url("http") + (test.hasOwnSound ? "/master.m3u8" : "/0/list.m3u8");
        Player player(url, "::live_start_index=0");
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->keepsSound = true;
        std::vector<Taken> frames = player.PlayToEnd();
        // Live, they may come twice until their new rate is known.
        if (test.isLive) frames.erase(std::ranges::unique(frames, {}, &Taken::number).begin(), frames.end());
        ASSERT_EQ(frames.size(), numbers.size());
        for (size_t i = 0; i < numbers.size(); ++i) EXPECT_EQ(frames[i].number, numbers[i]) << i;
        // Each second begins with a beep.
        const std::vector<int16_t>& heard = player.receiver->sound;
        const size_t second = 2 * 48000;
        // The sound is as long as the film. `starts.back()` is the beginning of the last picture,
        // which is one picture short of the end and within the tolerance.
        EXPECT_NEAR(double(heard.size()) / second, starts.back(), 0.1);
        for (size_t from = 0; from + second <= heard.size(); from += second)
            EXPECT_TRUE(std::any_of(heard.begin() + from, heard.begin() + from + second / 4, IsLoud)) << from / second;

        if (test.position < 0) continue;
        Player other(url);
        other.file->FilePosSet(test.position, 0);
        other.Start();
        // The last picture that begins at or before the position. The small addition makes up for
        // the rounding of sums such as 2 + 10 / 25, which might lie just above 2.4.
        const auto shown = std::ranges::upper_bound(starts, test.position + 0.001) - 1;
        EXPECT_EQ(other.receiver->WaitFor(1).number, numbers[shown - starts.begin()]);
    }
}

// Sound may begin before the pictures, and times don't fall on whole microseconds.
TEST(Stream, AFilmInSegmentsGoesBackToItsStart) {
    const std::string clip = MakeClip({.name = "segments.mkv", .sound = "-c:a mp2"});
    // Pictures and sound, pictures alone, and pictures that begin 0.2002 s behind the sound. In
    // the last one the first time in the file isn't that of a picture, and going to 0 must not
    // skip anything.
    const std::string sources[] = {"-i " + clip + " -map 0", "-i " + clip + " -map 0:v",
                                   "-itsoffset 0.2002 -i " + clip + " -i " + clip + " -map 0:v -map 1:a"};
    for (const std::string& source : sources) {
        SCOPED_TRACE(source);
        const std::string list = MakeFile("back.m3u8", "");
        for (int i = 0; i < 3; ++i) MakeFile("back" + std::to_string(i) + ".ts", "");
        const std::string cut =
            "ffmpeg -y -v error -nostdin " + source + " -c copy -f hls -hls_time 2 -hls_list_size 0 " + list;
        ASSERT_EQ(std::system(cut.c_str()), 0);
        Player player(list);
        player.receiver->keepsSound = true;
        // The first round from an untouched start is the measure for the second one after a
        // position, and for the way back.
        const std::vector<Taken> frames = player.PlayToEnd();
        const std::vector<int16_t> sound = player.receiver->sound;
        player.receiver->Forget();
        player.file->FilePosSet(0, 0);
        player.receiver->WaitForEnd();
        EXPECT_TRUE(std::ranges::equal(player.receiver->Frames(), frames, {}, &Taken::number, &Taken::number));
        // The sound is decoded again after the position, and tiny differences of rounding are
        // allowed.
        const auto isNear = [](int one, int other) { return std::abs(one - other) <= 2; };
        EXPECT_TRUE(std::ranges::equal(player.receiver->sound, sound, isNear));

        // It plays backwards from the end. Turned round, the pictures must be the same as
        // forwards, the first and the last included.
        Player backwards(list, {}, -1);
        backwards.file->FilePosSet(-1, 0);
        std::vector<Taken> turned = backwards.PlayToEnd();
        std::ranges::reverse(turned);
        EXPECT_TRUE(std::ranges::equal(turned, frames, {}, &Taken::number, &Taken::number));
    }
}

// Also where the playlist tells lengths that are a little wrong.
TEST(Stream, APositionInAFilmIsFoundInItsSegment) {
    const std::string film =
        MakeClip({.name = "rounded.ts", .frames = 150, .video = "-c:v libx264 -preset ultrafast -g 25"});
    const std::string prefix = CutIntoSegments(film, "rounded");
    // At 1.001 s each, segment 2 is said to begin at 2.002 s, and picture 62 is at 2.48 s. At 0.95
    // s the six add up to only 5.7 s, while picture 149 is at 5.96 s, behind the end that the list
    // tells. It has to be found all the same.
    const struct {
        const char* length;
        int picture, segment;
    } cases[] = {{"1.001", 62, 2}, {"0.95", 149, 4}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.length);
        std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n";
        for (int i = 0; i < 6; ++i) list += std::string("#EXTINF:") + test.length + ",\n" + std::to_string(i) + ".ts\n";
        std::atomic<int> first{0};    // of the segments that are asked for
        Server server("", true, [&](const std::string& request) {
            if (request.find(".m3u8") != request.npos) return Found(list + "#EXT-X-ENDLIST\n");
            if (request.empty()) return std::string();    // it has hung up already
            // The path is a digit and ".ts", and the lowest digit that was asked for is kept.
            first = std::min(first.load(), request[5] - '0');
            return Found(ReadWholeFile(prefix + request[5]));
        });
        Player player(server.Url("http") + "/list.m3u8");
        player.PlayToEnd();
        player.receiver->Forget();
        // Any request lowers it from here on. It is set after the film was played, as that has
        // fetched all of them.
        first = 9;
        player.file->FilePosSet(test.picture / 25.0, 0);
        EXPECT_EQ(player.receiver->WaitFor(1).number, test.picture);
        // The reader may begin a little before the right segment, but not fetch the film from its
        // start.
        EXPECT_GE(first, test.segment);
    }
}

TEST(Stream, FragmentsMayLieInOneFile) {
    // The second can't become a transport stream, and is read in a row.
    for (const char* sound : {"-c:a aac", "-c:a flac -strict -2"}) {
        SCOPED_TRACE(sound);
        // The sound decides which way the film is read: the comment above tells what differs for
        // the second codec.
        const std::string film = MakeClip({.name = "whole.mkv", .sound = sound});
        const std::string all = MakeFile("parts.mp4", ""), list = MakeFile("parts.m3u8", "");
        // With this flag all fragments go into one file, and the playlist gives the range of bytes
        // for each.
        const std::string cut = "ffmpeg -y -v error -nostdin -i " + film +
                                " -c copy -strict -2 -f hls -hls_time 1 -hls_segment_type fmp4 -hls_flags single_file "
                                "-hls_segment_filename " +
                                all + " " + list;
        ASSERT_EQ(std::system(cut.c_str()), 0);
        Player player(list);
        ASSERT_EQ(player.opened, S_OK);
        const std::vector<Taken> frames = player.PlayToEnd();
        ASSERT_EQ(frames.size(), 100);
        for (int i = 0; i < 100; ++i) EXPECT_EQ(frames[i].number, i);
        // Only the film that can become a transport stream is also asked for a position: 2.4 s is
        // picture 60.
        if (std::string_view(sound) != "-c:a aac") continue;
        Player other(list);
        other.file->FilePosSet(2.4, 0);
        other.Start();
        EXPECT_EQ(other.receiver->WaitFor(1).number, 60);
    }
}

// As ffmpeg cuts them, recorded and live.
TEST(Stream, SegmentsOfEachKindGiveTheWholeFilm) {
    const std::string film = MakeClip({.name = "kinds.mp4", .video = "-c:v libx264 -preset ultrafast -g 25 -bf 2"});
    // Pictures and sound are written to playlists of their own, which the master playlist ties
    // together as one group. The other line below makes two complete variants instead.
    const std::string apart =
        "-map 0:v -map 0:a -master_pl_name list.m3u8 -var_stream_map 'v:0,agroup:s a:0,agroup:s' ";
    const std::string variants =
        "-map 0:v -map 0:a -map 0:v -map 0:a -master_pl_name list.m3u8 -var_stream_map 'v:0,a:0 v:1,a:1' ";
    const struct {
        std::string options;
        const char* list;    // that ffmpeg writes
        bool isLive = false;
    } cases[] = {
        {"", "list.m3u8"},
        {"-hls_segment_type fmp4 ", "list.m3u8"},
        {"-hls_flags single_file ", "list.m3u8"},
        {apart, "part%v.m3u8"},
        {apart + "-hls_segment_type fmp4 ", "part%v.m3u8"},
        {variants, "part%v.m3u8"},
        {"-hls_list_size 4 -hls_flags delete_segments+temp_file ", "list.m3u8", true},
        {"-hls_list_size 4 -hls_flags delete_segments+temp_file -hls_segment_type fmp4 ", "list.m3u8", true},
    };
    // The original file, played directly, gives the numbers that each kind has to reproduce.
    const std::vector<Taken> whole = Player(film).PlayToEnd();
    std::vector<std::thread> players;
    int number = 0;
    for (const auto& test : cases) {
        const std::filesystem::path folder = MakeFile("kinds" + std::to_string(number++), "") + ".parts";
        // Each case gets a thread of its own, because the live ones take as long as the film. The
        // folder is copied into it, as that variable ends with each turn of the loop. The cases
        // outlive the threads, which are joined at the end.
        players.emplace_back([&, folder] {
            std::filesystem::create_directory(folder);
            // It is run inside the folder, so the playlists get plain names that the server can
            // find again. Only a live film is read at its own speed.
            const std::string cut = "cd " + folder.native() + " && ffmpeg -y -v error -nostdin " +
                                    (test.isLive ? "-re " : "") + "-i " + film + " -c copy -hls_time 1 " +
                                    (test.isLive ? "" : "-hls_list_size 0 ") + test.options + "-f hls " + test.list;
            std::thread encoder([&] { EXPECT_EQ(std::system(cut.c_str()), 0) << cut; });
            // A recorded film must be complete before it is played, while a live one is played
            // during the encoding.
            if (!test.isLive) encoder.join();
            while (!std::filesystem::exists(folder / "list.m3u8"))
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            Server server("", true, [&](const std::string& request) {
                // The path begins behind "GET /". A shorter request would make substr throw if it
                // were asked for place 5.
                const size_t from = std::min<size_t>(5, request.size());    // it may have hung up
                return Found(ReadWholeFile(folder / request.substr(from, request.find(' ', from) - from)));
            });
            // It gives whole files only.
            const bool isInOneFile = test.options.find("single_file") != std::string::npos;
            // The list of a single file asks for ranges of bytes, which this server doesn't know,
            // so this case is read from the disk.
            Player player(isInOneFile ? (folder / "list.m3u8").native() : server.Url("http") + "/list.m3u8",
                          "network.buffer_min=0.1");
            EXPECT_EQ(player.opened, S_OK) << test.options;
            player.receiver->keepsSound = true;
            const std::vector<Taken> frames = player.PlayToEnd();
            std::string numbers;
            for (const Taken& frame : frames) numbers += std::to_string(frame.number) + " ";
            EXPECT_TRUE(std::ranges::equal(frames, whole, {}, &Taken::number, &Taken::number))
                << test.options << numbers;
            EXPECT_NEAR(double(player.receiver->sound.size()) / (2 * 48000), 4, 0.1) << test.options;
            // The folder may be removed only when the encoder has ended, as it would otherwise
            // still write there. For a recorded film it was joined before.
            if (encoder.joinable()) encoder.join();
            std::filesystem::remove_all(folder);
        });
    }
    for (std::thread& player : players) player.join();
}

// One film tells how its segments are to be decrypted, and the other one leaves it to their numbers.
TEST(Stream, SegmentsMayBeEncrypted) {
    std::string joined = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:0\n";
    for (const int i : {0, 1}) {
        // A key has 16 bytes, and each film has its own, so a reader that kept the first would
        // fail at the joint.
        const std::string name = "secret" + std::to_string(i),
                          key = MakeFile(name + "_key.ts", std::string(16, char('a' + i)));
        const std::string clip = MakeClip({.name = name + "_clip.ts",
                                           .firstNumber = 1000 * i,
                                           .video = "-c:v libx264 -preset ultrafast -g 25 -bf 2"});
        // ffmpeg expects the name of the key as the playlist shall tell it, then the path where
        // the key is read, and then, if there is one, the start value. Without it the number of
        // the segment is used.
        const std::string told =
            MakeFile(name + ".txt", std::filesystem::path(key).filename().native() + "\n" + key + "\n" +
                                        (i == 0 ? "000102030405060708090a0b0c0d0e0f\n" : ""));
        const std::string list = MakeFile(name + ".m3u8", "");
        for (const int segment : {0, 1, 2, 3}) MakeFile(name + std::to_string(4 * i + segment) + ".ts", "");
        // The second film is numbered from 4 on. In the joined list its first segment is the
        // fifth, which also has the number 4, so the start value that follows from the number fits
        // on both sides.
        const std::string cut = "ffmpeg -y -v error -nostdin -i " + clip +
                                " -c copy -f hls -hls_time 1 -start_number " + std::to_string(4 * i) +
                                " -hls_list_size 0 -hls_key_info_file " + told + " " + list;
        ASSERT_EQ(std::system(cut.c_str()), 0);
        const std::string text = ReadWholeFile(list);
        // Taken from the first line about a key up to the end mark, so the head of each playlist
        // is left out and the joined one has a single head.
        const size_t from = text.find("#EXT-X-KEY"), to = text.find("#EXT-X-ENDLIST");
        joined += (i == 0 ? "" : "#EXT-X-DISCONTINUITY\n") + text.substr(from, to - from);
    }
    const std::string list = MakeFile("secrets.m3u8", joined + "#EXT-X-ENDLIST\n");
    Player player(list);
    ASSERT_EQ(player.opened, S_OK);
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 200);
    // The second film begins at frame 100 with number 1000, hence 900 + i.
    for (int i = 0; i < 200; ++i) EXPECT_EQ(frames[i].number, i < 100 ? i : 900 + i);
    Player other(list);
    other.file->FilePosSet(6.4, 0);
    other.Start();
    // The first film lasts 4 s, so 6.4 s is 2.4 s into the second one: picture 1000 + 60.
    EXPECT_EQ(other.receiver->WaitFor(1).number, 1060);
}

// A live playlist of segments of 1 s. Each takes longer than a read may, and once the server fails.
TEST(Stream, LiveSegmentsComeOnceEach) {
    const std::string film =
        MakeClip({.name = "live.ts", .frames = 150, .video = "-c:v libx264 -preset ultrafast -g 25"});
    const std::string prefix = CutIntoSegments(film, "segment");
    // The list names `segments` of them and grows by one with each request, up to `most`. At first
    // it stops at three and has no end mark, so the stream stays open without anything new.
    std::atomic<int> segments{2}, most{3};
    Server server("", true, [&](const std::string& request) {
        std::string body = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:0\n";
        if (request.find(".m3u8") == request.npos) {
            body = ReadWholeFile(prefix + request[5]);
        } else {
            // In the second run the requests see 3 and 4 segments, then an error when the count
            // becomes 5, then 6, and at 7 the six that exist with the end mark. The count has gone
            // up despite the error, so one list more has to be asked for.
            if (segments < most && ++segments == 5)
                return std::string("HTTP/1.1 503 Busy\r\nConnection: close\r\n\r\n");
            for (int i = 0; i < std::min<int>(segments, 6); ++i) body += "#EXTINF:1,\n" + std::to_string(i) + ".ts\n";
            if (segments > 6) body += "#EXT-X-ENDLIST\n";
        }
        return Found(body);
    });
    const std::string url = server.Url("http") + "/live.m3u8";
    const std::string options = "read_url.max_wait=100 ::live_start_index=0 ::http_persistent=0";
    {
        // The next one may be long in coming: off air, those that are there last as long as on air.
        Player unseen(url, options + " network.buffer_min=0.1");
        const auto buffered = [&] { return std::stod(unseen.Get(u"info::buffer_video")); };
        while (buffered() < 2.5) std::this_thread::yield();
        const auto begin = std::chrono::steady_clock::now();
        // From 2.5 s to 0.5 s the buffer has to run down at the speed of the film. If the pictures
        // were left out to stay current, it would take much less than 1.5 s.
        unseen.file->FilePlayStart();
        while (buffered() > 0.5) std::this_thread::yield();
        EXPECT_GT(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(1500));
    }
    // The first player is closed by now, so its requests can't move the count of the second run.
    segments = 2;
    most = 7;
    Player player(url, options);
    ASSERT_EQ(player.opened, S_OK);
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 150);
    for (int i = 0; i < 150; ++i) EXPECT_EQ(frames[i].number, i);
}

// What is buffered plays meanwhile.
TEST(Stream, ALivePlaylistMayBeMissingForAWhile) {
    const std::string prefix = CutIntoSegments(
        MakeClip({.name = "missing.ts", .frames = 150, .video = "-c:v libx264 -preset ultrafast -g 25"}), "missing");
    // An error, or a playlist that is empty although the answer is fine. Neither may be taken for
    // the end.
    for (const std::string& missing : {std::string("HTTP/1.1 503 Busy\r\nConnection: close\r\n\r\n"), Found("")}) {
        SCOPED_TRACE(missing);
        int asked = 0;
        Server server("", true, [&](const std::string& request) {
            if (request.find(".m3u8") == request.npos) return Found(ReadWholeFile(prefix + request[5]));
            // The first request gets four segments, the next six get nothing useful, and the
            // eighth gets all six with the end mark.
            if (++asked > 1 && asked < 8) return missing;
            std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:0\n";
            for (int i = 0; i < (asked > 1 ? 6 : 4); ++i) list += "#EXTINF:1,\n" + std::to_string(i) + ".ts\n";
            return Found(list + (asked > 1 ? "#EXT-X-ENDLIST\n" : ""));
        });
        Player player(server.Url("http") + "/live.m3u8", "::live_start_index=0");
        ASSERT_EQ(player.opened, S_OK);
        // It takes a frame each 40 ms, the pace at which the film plays. The 4 s that are there at
        // first thus last while the playlist is missing.
        player.receiver->onFrame = [](const Taken&) {
            std::this_thread::sleep_for(std::chrono::milliseconds(40));
            return S_OK;
        };
        const std::vector<Taken> frames = player.PlayToEnd();
        ASSERT_EQ(frames.size(), 150);
        for (int i = 0; i < 150; ++i) EXPECT_EQ(frames[i].number, i);
    }
}

// A server that fails for a moment is asked again, and so is one that hasn't answered. Nothing is left out.
TEST(Stream, SegmentsMayBeLongInComing) {
    const std::string prefix = CutIntoSegments(
        MakeClip({.name = "failing.ts", .frames = 150, .video = "-c:v libx264 -preset ultrafast -g 25"}), "failing");
    // The second answer breaks off in its first line. The third is empty, and then the server
    // keeps the connection open without a word, so the reader has to give up by itself.
    const std::string fails = "HTTP/1.1 503 Busy\r\nConnection: close\r\n\r\n", hangsUp = "HTTP", saysNothing;
    const struct {
        bool isLive;
        const char* asked;    // of which the second request, or a segment's first, isn't met
        std::string answer;
    } cases[] = {
        {false, "/3.ts", fails},      {false, "/3.ts", hangsUp},    {true, "/3.ts", fails},
        {true, "/3.ts", saysNothing}, {true, ".m3u8", saysNothing},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.asked + test.answer);
        int lists = 0, requests = 0;
        Server server("", true, [&](const std::string& request) {
            const bool isList = request.find(".m3u8") != request.npos;
            // For a segment the first request goes wrong, and for the playlist the second, as
            // without the first one the stream couldn't be opened at all. Requests for other
            // things aren't counted, and repeated ones are met.
            if (request.find(test.asked) != request.npos && ++requests == (isList ? 2 : 1)) return test.answer;
            if (!isList) return Found(ReadWholeFile(prefix + request[5]));
            // Only playlists that were really given out are counted here. A live one has four
            // segments at first and is complete from the second on.
            const bool isWhole = ++lists > 1 || !test.isLive;
            std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:0\n";
            for (int i = 0; i < (isWhole ? 6 : 4); ++i) list += "#EXTINF:1,\n" + std::to_string(i) + ".ts\n";
            return Found(list + (isWhole ? "#EXT-X-ENDLIST\n" : ""));
        });
        const auto begin = std::chrono::steady_clock::now();
        Player player(server.Url("http") + "/live.m3u8", "::live_start_index=0 read_url.max_wait=1000");
        ASSERT_EQ(player.opened, S_OK);
        const std::vector<Taken> frames = player.PlayToEnd();
        // The wait for an answer is 1 s, so one that fails to come must not cost much more than
        // that.
        EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(20));
        ASSERT_EQ(frames.size(), 150);
        for (int i = 0; i < 150; ++i) EXPECT_EQ(frames[i].number, i);
    }
}

// It counts its segments and its times from the beginning again.
TEST(Stream, ALiveStreamGoesOnWhenItsEncoderBeginsAnew) {
    const auto cut = [](const char* name, int first) {
        return CutIntoSegments(MakeClip({.name = "anew.ts",
                                         .frames = 150,
                                         .firstNumber = first,
                                         .video = "-c:v libx264 -preset ultrafast -g 25"}),
                               name);
    };
    const std::string before = cut("before", 0), after = cut("after", 1000);
    // From 70 the numbers go back to 0, which shows a new beginning. From 0 they are the same
    // again, and only the shorter list and its names tell it.
    for (const std::string first : {"70", "0"}) {
        SCOPED_TRACE(first);
        int asked = 0;
        Server server("", true, [&](const std::string& request) {
            // The path is a letter and a digit: "a3.ts" is the fourth segment of the new film and
            // "b3.ts" of the old one.
            if (request.find(".m3u8") == request.npos)
                return Found(ReadWholeFile((request[5] == 'a' ? after : before) + request[6]));
            // The first two requests see the old film, with five segments and then six. From the
            // third on the new one is there, with one segment, then two, and all six at the
            // eighth, where the end mark comes too.
            const bool isAnew = ++asked > 2;
            std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:" + (isAnew ? "0" : first);
            for (int i = 0; i < std::min(isAnew ? asked - 2 : 4 + asked, 6); ++i)
                list += "\n#EXTINF:1,\n" + std::string(isAnew ? "a" : "b") + std::to_string(i) + ".ts";
            return Found(list + (asked > 7 ? "\n#EXT-X-ENDLIST\n" : "\n"));
        });
        Player player(server.Url("http") + "/live.m3u8", "::live_start_index=0");
        ASSERT_EQ(player.opened, S_OK);
        const std::vector<Taken> frames = player.PlayToEnd();
        ASSERT_EQ(frames.size(), 300);
        // Behind the 150 pictures of the old film come those from 1000 on, hence 850 + i.
        for (int i = 0; i < 300; ++i) EXPECT_EQ(frames[i].number, i < 150 ? i : 850 + i);
    }
}

// Its server still has the last playlist and the segments. Another call would begin with the same old ones.
TEST(Stream, ALiveStreamWhoseEncoderHasDiedIsOpenedOnceItBringsMore) {
    const std::string prefix = CutIntoSegments(
        MakeClip({.name = "dead.ts", .frames = 150, .video = "-c:v libx264 -preset ultrafast -g 25"}), "dead");
    // The number of the first segment in the list. As long as it stands, the playlist names the
    // same five segments, like that of an encoder that has died. Raising it stands for segments
    // that are new.
    std::atomic<int> first{70};
    Server server("", true, [&](const std::string& request) {
        if (request.find(".m3u8") == request.npos)
            return Found(request.size() > 5 ? ReadWholeFile(prefix + request[5]) : "");    // it may have hung up
        // Under this path the same segments claim to last 100 s each, and then an unchanged list
        // is nothing unusual.
        const char* length = request.find("long") == request.npos ? "1" : "100";
        std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:" + std::to_string(first) + "\n";
        for (int i = 0; i < 5; ++i) list += std::string("#EXTINF:") + length + ",\n" + std::to_string(i) + ".ts\n";
        return Found(list);
    });
    const std::string url = server.Url("http") + "/live.m3u8";
    const auto open = [](const std::string& called) { return Player(called).opened; };
    {
        Player player(url);
        ASSERT_EQ(player.opened, S_OK);
        const auto reader = player.packer.As<IZHosted_I>();
        // It waits until the reader has given the stream up, or has it again. Signals below HungUp
        // mean that it is there.
        const auto await = [&](bool isThere) {
            while ((reader->SignalGet_I() < StreamSignal::HungUp) != isThere)
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
        };
        await(false);
        // The stream could be fetched, but all that its list names has been played already.
        // Opening says so instead of showing the old pictures once more.
        EXPECT_EQ(open(url), Z_E_END_OF_MEDIA);    // also beside the connection that has seen it
        first += 3;                                // which goes on by itself
        await(true);
        await(false);
    }
    EXPECT_EQ(open(url), Z_E_END_OF_MEDIA);
    EXPECT_EQ(open(url + "?"), S_OK);    // nothing is known of this one
    // Whoever asks for the first segment explicitly wants what is there, old or not.
    EXPECT_EQ(Player(url, "::live_start_index=0").opened, S_OK);
    // One new segment is enough to make it a living stream again.
    ++first;
    EXPECT_EQ(open(url), S_OK);
    // A number below those that were seen must not count as old.
    first = 0;    // it has begun anew
    EXPECT_EQ(open(url), S_OK);

    // The next segment may be long in coming.
    const std::string slow = server.Url("http") + "/long.m3u8";
    // Opened three times with the same list: the first call mustn't make the later ones take the
    // stream for dead.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(open(slow), S_OK);
}

// Its playlists name no new segment for so long that the stream is opened anew.
TEST(Stream, PicturesAndSoundOfTheirOwnGoOnTogetherBehindAStall) {
    const std::string film =
        MakeClip({.name = "stall.ts", .frames = 150, .video = "-c:v libx264 -preset ultrafast -g 25"});
    const std::string pictures = CutIntoSegments(film, "stall_v", "0:v"),
                      sound = CutIntoSegments(film, "stall_a", "0:a");
    // It counts the requests for both playlists together. Up to the tenth they name three
    // segments, so the stream stalls after 3 s. Then there are six, and from the twenty-first on
    // also the end mark.
    int asked = 0;
    Server server("", true, [&](const std::string& request) {
        if (request.find("master") != request.npos) return Found(kPicturesAndSound);
        // The path is "/v/3.ts" or "/a/3.ts", so the digit is at place 7.
        if (request.find(".m3u8") == request.npos)
            return Found(ReadWholeFile((request.starts_with("GET /v/") ? pictures : sound) + request[7]));
        ++asked;
        std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:0\n";
        for (int i = 0; i < (asked > 10 ? 6 : 3); ++i) list += "#EXTINF:1,\n" + std::to_string(i) + ".ts\n";
        return Found(list + (asked > 20 ? "#EXT-X-ENDLIST\n" : ""));
    });
    Player player(server.Url("http") + "/master.m3u8", "::live_start_index=0");
    ASSERT_EQ(player.opened, S_OK);
    player.receiver->keepsSound = true;
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 150);
    for (int i = 0; i < 150; ++i) EXPECT_EQ(frames[i].number, i);
    // Each second begins with a beep.
    const std::vector<int16_t>& heard = player.receiver->sound;
    const size_t second = 2 * 48000;
    // Six seconds of sound for 150 pictures: neither of the two went on without the other, and
    // nothing was fetched twice.
    EXPECT_NEAR(double(heard.size()) / second, 6, 0.1);
    for (size_t from = 0; from + second <= heard.size(); from += second)
        EXPECT_TRUE(std::any_of(heard.begin() + from, heard.begin() + from + second / 4, IsLoud)) << from / second;
}

// Its playlist still names what has played before.
TEST(Stream, ALiveStreamThatWasHeldUpIsOpenedWhereItGoesOn) {
    const std::string prefix = CutIntoSegments(
        MakeClip({.name = "held.ts", .frames = 150, .video = "-c:v libx264 -preset ultrafast -g 25"}), "held");
    // The list names this many segments and has no end mark. It grows only when the test raises
    // the count.
    std::atomic<int> count{4};
    Server server("", true, [&](const std::string& request) {
        if (request.find(".m3u8") == request.npos)
            return Found(request.size() > 5 ? ReadWholeFile(prefix + request[5]) : "");    // it may have hung up
        std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:0\n";
        for (int i = 0; i < count; ++i) list += "#EXTINF:1,\n" + std::to_string(i) + ".ts\n";
        return Found(list);
    });
    const auto firstPicture = [&](Player& player) {
        player.Start();
        return player.receiver->WaitFor(1).number;
    };
    {
        Player player(server.Url("http") + "/live.m3u8");
        // FFmpeg joins a live playlist at the third segment from its end. Of four that is number
        // 1, which begins with picture 25.
        EXPECT_EQ(firstPicture(player), 25);
        const auto reader = player.packer.As<IZHosted_I>();
        while (reader->SignalGet_I() < StreamSignal::HungUp) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // A fifth segment appears while no player is there.
    ++count;
    Player player(server.Url("http") + "/live.m3u8");
    // By the rule above it would begin with segment 2, at picture 50, which was played before. It
    // must begin with number 4, the only one that is new.
    EXPECT_EQ(firstPicture(player), 100);
}

// An advert comes from another encoder. The stream may be opened just before, or while its list names both.
TEST(Stream, LiveSegmentsMayChangeTheirCodecs) {
    const auto cut = [](const char* name, int first, const char* video, const char* sound) {
        return CutIntoSegments(
            MakeClip({.name = "codecs.ts", .frames = 150, .firstNumber = first, .video = video, .sound = sound}), name);
    };
    const char *h264 = "-c:v libx264 -preset ultrafast -g 25", *mpeg = "-c:v mpeg2video -g 25";
    const std::string usual = cut("usual", 0, h264, "-c:a aac");
    // With 5 segments at the opening the list names only the usual ones, and the advert appears
    // while it plays. With 7 the list already has the first segment of the advert, so the reader
    // sees two kinds of streams at once. One case changes the sound and the other the pictures.
    const struct {
        const char *video, *sound;
        int atOpening;    // segments, of which the first six are the usual ones
    } cases[] = {{h264, "-c:a ac3", 5}, {mpeg, "-c:a aac", 7}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.sound);
        const std::string advert = cut("advert", 1000, test.video, test.sound);
        const auto calledAt = std::chrono::steady_clock::now();
        Server server("", true, [&](const std::string& request) {
            std::string body = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n";
            if (request.find(".m3u8") == request.npos) {
                // The number is read from the path, as it may have two digits here. 0 to 5 are the
                // usual film, and 6 to 11 the advert, whose files are again numbered from 0. A
                // request that is too short gives 0 and does no harm.
                const int number = std::atoi(request.c_str() + std::min<size_t>(5, request.size()));
                body = ReadWholeFile((number < 6 ? usual : advert) + std::to_string(number % 6));
            } else {
                // One segment more for each second since the test began, up to twelve. The list
                // keeps its beginning, so its numbers start from 0.
                const auto passed = (std::chrono::steady_clock::now() - calledAt) / std::chrono::seconds(1);
                for (int i = 0; i < std::min<int>(test.atOpening + passed, 12); ++i)
                    body += (i == 6 ? "#EXT-X-DISCONTINUITY\n" : "") + ("#EXTINF:1,\n" + std::to_string(i) + ".ts\n");
            }
            return Found(body);
        });
        Player player(server.Url("http") + "/live.m3u8");
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->keepsSound = true;
        player.Start();
        // Picture 1100 is the beginning of the fifth second of the advert. Some frames may be
        // missing at the change, so their count isn't fixed.
        for (size_t count = 1; player.receiver->WaitFor(count).number < 1100;) ++count;
        player.packer->PackerClose_I();
        const std::vector<Taken> frames = player.receiver->Frames();
        EXPECT_LT(frames.front().number, 150);
        // Nothing is repeated and nothing comes back, over the change and the new opening.
        for (size_t i = 1; i < frames.size(); ++i) EXPECT_GT(frames[i].number, frames[i - 1].number);
        const std::vector<int16_t>& sound = player.receiver->sound;
        EXPECT_TRUE(std::any_of(sound.end() - 2 * 50000, sound.end(), IsLoud));
    }
}

// Its list names the last four segments.
TEST(Stream, EachPictureOfALiveDashStreamComesOnce) {
    const std::string film =
        MakeClip({.name = "dash.mp4", .frames = 200, .video = "-c:v libx264 -preset ultrafast -g 25"});
    const std::filesystem::path folder = MakeFile("dash", "") + ".parts";
    std::filesystem::create_directory(folder);
    std::thread encoder([&] {
        // It is encoded at its own speed, and the list has a window of the four newest segments.
        // The names are made of the stream and the number, so "0-4" is the fourth segment of the
        // pictures. The test waits for it before it begins.
        std::system(("ffmpeg -y -v error -nostdin -re -i " + film + " -c copy -f dash -seg_duration 1 -window_size 4 " +
                     "-media_seg_name '$RepresentationID$-$Number$' " + (folder / "list.mpd").native())
                        .c_str());
    });
    while (!std::filesystem::exists(folder / "0-4")) std::this_thread::yield();
    Server server("", true, [&](const std::string& request) {
        const size_t from = std::min<size_t>(5, request.size());    // it may have hung up
        const std::string body = ReadWholeFile(folder / request.substr(from, request.find(' ', from) - from));
        // An encoder removes old segments, and a missing file is read as empty. The server has to
        // answer that with an error, as an empty segment would be taken for a valid one.
        return (body.empty() ? "HTTP/1.1 404 Gone" : "HTTP/1.1 200 OK") +
               ("\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
    });
    Player player(server.Url("http") + "/list.mpd", "network.buffer_min=0.1");
    EXPECT_EQ(player.opened, S_OK);
    player.Start();
    player.receiver->WaitFor(125);
    const std::vector<Taken> frames = player.receiver->Frames();
    // A segment that was read twice after a new list would make the numbers go back. A picture
    // that stands for a moment is allowed.
    for (size_t i = 1; i < frames.size(); ++i) EXPECT_GE(frames[i].number, frames[i - 1].number) << i;
    EXPECT_GT(frames.back().number, 110);
    // The encoder still writes into the folder, so it has to end before the folder is removed.
    encoder.join();
    std::filesystem::remove_all(folder);
}

TEST(Stream, OnlyTheVariantThatPlaysIsFetched) {
    std::string prefixes[2];
    for (int variant : {0, 1})
        prefixes[variant] = CutIntoSegments(MakeClip({.name = "variant" + std::to_string(variant) + ".ts",
                                                      .frames = 150,
                                                      .firstNumber = 1000 * variant,
                                                      .video = "-c:v libx264 -preset ultrafast -g 25"}),
                                            "variant" + std::to_string(variant) + "_");
    const auto calledAt = std::chrono::steady_clock::now();
    // One counter for the segments of each variant. Playlists aren't counted, since the reader may
    // look at them without fetching any film.
    std::atomic<int> fetched[2]{};
    // A new segment comes each second. Its path is "/VARIANT/NUMBER.ts".
    Server server("", true, [&](const std::string& request) {
        const int variant = request.starts_with("GET /1/");
        std::string body = "#EXTM3U\n";
        if (request.find("master") != request.npos) {
            for (int i : {0, 1}) body += "#EXT-X-STREAM-INF:BANDWIDTH=1000000\n/" + std::to_string(i) + "/live.m3u8\n";
        } else if (request.find(".m3u8") != request.npos) {
            // Two segments at the start and one more each second, up to six. Both variants grow in
            // step, so that one can take over from the other.
            const int there = 2 + int((std::chrono::steady_clock::now() - calledAt) / std::chrono::seconds(1));
            body += "#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:0\n";
            for (int i = 0; i < std::min(there, 6); ++i) body += "#EXTINF:1,\n" + std::to_string(i) + ".ts\n";
        } else if (request.size() > 7) {    // it may have hung up already
            // The path is "/1/3.ts", with the variant at place 5 of the request and the number at
            // place 7.
            body = ReadWholeFile(prefixes[variant] + request[7]);
            ++fetched[variant];
        }
        return Found(body);
    });
    Player player(server.Url("http") + "/master.m3u8", "::live_start_index=0 ::http_persistent=0");
    ASSERT_EQ(player.opened, S_OK);
    // Opening may have to look into both variants to find their streams. Only what is fetched
    // after that counts.
    const int atOpening = fetched[1];
    player.Start();
    // Frame 120 with number 119 means that the first variant has played without a loss up to
    // there.
    EXPECT_EQ(player.receiver->WaitFor(120).number, 119);
    // 4.8 s later not one more segment of the other variant may have been fetched.
    EXPECT_EQ(fetched[1], atOpening);
    // The choice proves that the second variant was left alone but not forgotten: its pictures,
    // from 1000 on, still come when they are asked for.
    player.props->PropsSet(u"ts_program", u"1");
    for (size_t count = 121; player.receiver->WaitFor(count).number < 1000;) ++count;
}

// A pause of the player must not fill the memory, and what comes after it is new.
TEST(Stream, AFullBufferOfDatagramsLosesWholeGroupsOfPictures) {
    const int port = FreePort();
    // The whole film comes in half a second, over and over, and a sender of datagrams can't be
    // held up. So the buffer of 1 s is soon full.
    DatagramSender sender(Film(), port, 0.5);
    Player player("udp://127.0.0.1:" + std::to_string(port),
                  "network.buffer_min=0.2 network.buffer_max=1 ::probesize=200000");
    ASSERT_EQ(player.opened, S_OK);
    std::atomic<bool> seen{false};
    // The receiver is slow until the first gap is reported, and lets everything through
    // afterwards. The flag marks the first frame behind pictures that were left out. It has to be
    // a key frame, a multiple of 25, as anything else would refer to pictures that are gone.
    player.receiver->onFrame = [&](const Taken& frame) {
        std::this_thread::sleep_for(std::chrono::milliseconds(seen ? 0 : 20));    // half as fast as they come
        if (!(frame.flags & eZFF_SkippedFrame)) return S_OK;
        EXPECT_EQ(frame.number % 25, 0);
        seen = true;
        return S_OK;
    };
    player.Start();
    while (!seen) std::this_thread::yield();
    // The buffer keeps near its limit of 1 s, although far more than that has been sent by now.
    EXPECT_LT(std::stod(player.Get(u"info::buffer_video")), 1.5);
}

}    // namespace
}    // namespace nolvaret
