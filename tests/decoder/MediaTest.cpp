// Everything that isn't a plain film: sound, stills, odd tracks, broken and growing files.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <set>
#include <thread>

#include "family/decoder/DecoderThreads.h"
#include "family/decoder/FileInput.h"
#include "family/decoder/PictureTimeline.h"
#include "family/decoder/ReaderOptions.h"
#include "family/decoder/Steps.h"
#include "foundation/Timecode.h"
#include "packer/ReaderHost.h"
#include "platform/system/LocalTime.h"
#include "platform/system/ParallelFor.h"
#include "proptree/PropertyTree.h"
#include "tests/decoder/Player.h"
#include "tests/media/Clips.h"

extern "C" {
#include <libavutil/crc.h>
}

namespace {
std::atomic<bool> hangs{false};        // the disk with the files that are called "hung"
std::atomic<int64_t> wrongBytes{0};    // so many come next, of whatever is read
std::atomic<bool> areZeros{false};     // these, or random
std::atomic<int> listErrors{0};        // so many come next, of the films that a list names
std::atomic<int> lostFilm{-1};         // of these: the one with that number can't be read any more
std::atomic<int64_t> badSector{-1};    // of the files that are called "sector": this byte and those behind it
std::atomic<int64_t> badBytes{4096};
std::atomic<int> errorTime{0}, errorsOfSector{0};    // each takes so long (ms), and there were so many
std::atomic<int> stateTime{0}, statesAsked{0};       // of open files: the same
}    // namespace

// The system's, for this whole program.
extern "C" __attribute__((visibility("default"))) ssize_t pread(int file, void* bytes, size_t size, off_t at) {
    std::error_code error;
    const std::string link = "/proc/self/fd/" + std::to_string(file);
    const std::string path = hangs || badSector >= 0 ? std::filesystem::read_symlink(link, error) : "";
    if (path.find("hung") != path.npos) hangs.wait(true);
    const ssize_t got = syscall(SYS_pread64, file, bytes, size, at);
    if (path.find("sector") != path.npos && at < badSector + badBytes && at + got > badSector) {
        std::this_thread::sleep_for(std::chrono::milliseconds(errorTime));
        ++errorsOfSector;
        errno = EIO;
        return -1;
    }
    if (got > 0 && wrongBytes > 0) {
        wrongBytes -= got;
        std::generate_n(static_cast<char*>(bytes), got, [] { return static_cast<char>(areZeros ? 0 : std::rand()); });
    }
    return got;
}
extern "C" __attribute__((visibility("default"))) int fstat(int file, struct stat* about) noexcept {
    ++statesAsked;
    std::this_thread::sleep_for(std::chrono::milliseconds(stateTime));
    return static_cast<int>(syscall(SYS_newfstatat, file, "", about, AT_EMPTY_PATH));
}
// As FFmpeg reads the files that it opens itself.
extern "C" __attribute__((visibility("default"))) ssize_t read(int file, void* bytes, size_t size) {
    std::error_code error;
    const std::string link = "/proc/self/fd/" + std::to_string(file);
    const std::string path = listErrors > 0 || lostFilm >= 0 ? std::filesystem::read_symlink(link, error) : "";
    const bool isLost = lostFilm >= 0 && path.find("listed" + std::to_string(lostFilm)) != path.npos;
    if (isLost || (listErrors > 0 && path.find("listed") != path.npos)) {
        if (!isLost) --listErrors;
        errno = EIO;
        return -1;
    }
    return syscall(SYS_read, file, bytes, size);
}

namespace nolvaret {
namespace {

Z_AV_PROPS FormatOf(Player& player) {
    Z_AV_PROPS props{};
    player.packer->PackerFormatGet_I(&props.vidProps, &props.audProps);
    return props;
}

// Whether the second begins with a beep, in samples from the start of what was played.
bool BeepsAt(const std::vector<int16_t>& sound, int channels, int sampleRate, double second, int channel = 0) {
    auto loud = [&](double time) {
        int most = 0;
        for (int i = 0; i < sampleRate / 100; ++i) {
            const size_t at = (size_t(time * sampleRate) + i) * channels + channel;
            if (at < sound.size()) most = std::max(most, std::abs(sound[at]));
        }
        return most > BeepLevel(channel) / 2;
    };
    return loud(second + 0.002) && !loud(second - 0.015) && !loud(second + 0.04);
}

TEST(Media, NeighbouringMonoTracksAreOne) {
    const std::string film =
        MakeClip({.name = "mono.mxf",
                  .video = "-c:v mpeg2video -pix_fmt yuv422p -b:v 8M",
                  .channels = 8,
                  .sound = "-c:a pcm_s24le -ar 48000 -filter_complex "
                           "[1:a]channelsplit=channel_layout=7.1[a][b][c][d][e][f][g][h] -map 0:v -map [a] -map [b] "
                           "-map [c] -map [d] -map [e] -map [f] -map [g] -map [h]"});
    Player player(film);
    ASSERT_EQ(player.opened, S_OK);
    const Z_AUD_PROPS sound = FormatOf(player).audProps;
    EXPECT_EQ(player.Get(u"info::audio_tracks"), "1");
    EXPECT_EQ(sound.nChannels, 8);
    EXPECT_EQ(sound.nBitsPerSample, 24);
    EXPECT_EQ(sound.nTrackSplitBits, 0);
    player.receiver->keepsFrames = true;
    player.Start();
    const Taken first = player.receiver->WaitFor(1);
    int32_t size = 0;
    uint8_t* samples = nullptr;
    first.frame->FrameAudioGetBytes(&size, &samples);
    ASSERT_EQ(size, 1920 * 8 * 3);
    for (int c = 0; c < 8; ++c) EXPECT_EQ(int16_t(samples[3 * c + 1] | samples[3 * c + 2] << 8), BeepLevel(c));
}

TEST(Media, ChosenTracksLieSideBySide) {
    const std::string film = MakeClip({.name = "tracks.mkv",
                                       .channels = 3,
                                       .sound = "-c:a pcm_s16le -filter_complex "
                                                "'[1:a]asplit[x][y];[x]pan=stereo|c0=c0|c1=c1[a];[y]pan=mono|c0=c2[b]' "
                                                "-map 0:v -map [a] -map [b]"});
    struct {
        const char* tracks;
        int channels, splitBits;
        std::vector<int> levels;
    } cases[] = {{"0", 2, 0, {0, 1}}, {"1", 1, 0, {2}}, {"0,1", 3, 6, {0, 1, 2}}, {"-1", 0, 0, {}}, {"7", 1, 0, {2}}};
    for (auto& c : cases) {
        Player player(film, std::string("audio_track='") + c.tracks + "'");
        player.receiver->keepsSound = true;
        const Z_AUD_PROPS format = FormatOf(player).audProps;
        EXPECT_EQ(format.nChannels, c.channels);
        EXPECT_EQ(format.nTrackSplitBits, c.splitBits);
        EXPECT_EQ(player.PlayToEnd().size(), 100);
        for (int channel = 0; channel < c.channels; ++channel)
            EXPECT_EQ(player.receiver->sound[channel], BeepLevel(c.levels[channel])) << c.tracks;
    }
}

// As where a programme in 5.1 follows adverts in stereo.
TEST(Media, ItsSoundIsFoldedInFullWhereItGetsMoreChannels) {
    const auto film = [](int channels, const std::string& codec) {
        const std::string name = codec + std::to_string(channels) + ".ts";
        return ReadWholeFile(
            MakeClip({.name = name, .frames = 50, .channels = channels, .sound = "-strict -2 -c:a " + codec}));
    };
    const struct {
        const char* codec;
        int first, then;
        std::vector<int> loudest;
        int tolerance;
    } cases[] = {
        {"s302m", 2, 4, {6000 + 9000 + 10500, 7500 + 9000 + 10500}, 0},
        {"s302m", 2, 6, {INT16_MAX, INT16_MAX}, 0},    // clipped
        {"s302m", 4, 2, {6000, 7500, 0, 0}, 0},
        {"mp2", 2, 1, {7400, 7400}, 600},    // whose corners overshoot
        {"mp2", 1, 2, {8300}, 600},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.first) + c.codec + std::to_string(c.then));
        Player player(MakeFile("joined.ts", film(c.first, c.codec) + film(c.then, c.codec)));
        player.receiver->keepsSound = true;
        player.PlayToEnd();
        const std::vector<int16_t>& sound = player.receiver->sound;
        std::vector<int> loudest(c.first);
        for (size_t i = sound.size() / 8 * 5 / c.first * c.first; i < sound.size(); ++i)
            loudest[i % c.first] = std::max<int>(loudest[i % c.first], sound[i]);
        for (int channel = 0; channel < c.first; ++channel)
            EXPECT_NEAR(loudest[channel], c.loudest[channel], c.tolerance) << channel;
    }
}

TEST(Media, AnotherTrackIsHeardAtOnce) {
    const std::string film = MakeClip({.name = "languages.mkv",
                                       .channels = 2,
                                       .sound = "-c:a pcm_s16le -filter_complex "
                                                "'[1:a]asplit[x][y];[x]pan=mono|c0=c0[a];[y]pan=mono|c0=c1[b]' "
                                                "-metadata:s:a:0 language=eng -metadata:s:a:1 language=deu "
                                                "-map 0:v -map [a] -map [b]"});
    Player player(film);
    player.receiver->keepsSound = true;
    player.receiver->onFrame = [&](const Taken& frame) {
        if (frame.number == 40) player.props->PropsSet(u"audio_track", u"1");
        return S_OK;
    };
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 100);
    for (int i = 0; i < 100; ++i) EXPECT_EQ(frames[i].number, i);
    EXPECT_EQ(player.receiver->sound[48000 + 10], BeepLevel(0));
    EXPECT_EQ(player.receiver->sound[2 * 48000 + 10], BeepLevel(1));
}

TEST(Media, TracksMayBeTurnedOffWhileTheyPlay) {
    Player song(MakeClip({.name = "off.wav", .frames = 0, .soundSeconds = 4, .sound = "-c:a pcm_s16le"}));
    song.receiver->keepsSound = true;
    song.receiver->onFrame = [&](const Taken& frame) {
        if (frame.start == kSecond) song.props->PropsSet(u"audio_track", u"-1");
        if (frame.start == 2 * kSecond) song.props->PropsSet(u"audio_track", u"0");
        return S_OK;
    };
    EXPECT_EQ(song.PlayToEnd().size(), 100);
    const std::vector<int16_t>& sound = song.receiver->sound;
    for (int second : {0, 1, 3}) EXPECT_TRUE(BeepsAt(sound, 2, 48000, second)) << second;
    EXPECT_FALSE(BeepsAt(sound, 2, 48000, 2));

    Player longer(MakeClip({.frames = 50, .soundSeconds = 4}));    // than its pictures
    longer.receiver->onFrame = [&](const Taken& frame) {
        if (frame.number == 10) longer.props->PropsSet(u"audio_track", u"-1");
        return S_OK;
    };
    EXPECT_NEAR(longer.PlayToEnd().size(), 100, 1);

    // Without anything to show it is over, until there is something again.
    Player film(MakeClip({.soundSeconds = 0}));
    film.receiver->onFrame = [&](const Taken& frame) {
        if (frame.number == 10) film.props->PropsSet(u"video_track", u"-1");
        return S_OK;
    };
    film.PlayToEnd();
    film.file->FilePosSet(1, 0);
    film.receiver->WaitForEnd(2);
    EXPECT_EQ(film.receiver->Frames().size(), 11);
    film.props->PropsSet(u"video_track", u"0");
    film.file->FilePosSet(2, 0);
    EXPECT_EQ(film.receiver->WaitFor(12).number, 50);
}

TEST(Media, PositionsByBytesComeClose) {
    for (const char* name : {"bytes.ts", "bytes.mkv"}) {    // the second one is sought by time all the same
        SCOPED_TRACE(name);
        Player player(MakeClip({.name = name,
                                .frames = 500,
                                .video = "-c:v libx264 -preset ultrafast -g 10 -b:v 2M",
                                .more = name == std::string("bytes.ts") ? "-muxrate 3M" : ""}),
                      "bytes_seek=true");
        player.file->FilePosSet(10, 0);
        player.Start();
        const Taken first = player.receiver->WaitFor(1);
        EXPECT_NEAR(first.start, 10 * kSecond, kSecond / 25);
        EXPECT_NEAR(first.number, 250, 30);
    }
}

TEST(Media, SoundMayComeFromAnotherFile) {
    const std::string other = MakeClip(
        {.name = "other.wav", .frames = 0, .soundSeconds = 2.5, .sampleRate = 44100, .sound = "-c:a pcm_s16le"});
    Player player(MakeClip({}), "external_audio='" + other + "' external_audio_offset=0.5");
    ASSERT_EQ(player.opened, S_OK);
    player.receiver->keepsSound = true;
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 100);
    EXPECT_EQ(frames[0].samples, 1764);
    EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, 44100, 0.5));
    EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, 44100, 2.5));
    EXPECT_FALSE(BeepsAt(player.receiver->sound, 2, 44100, 3.5));

    player.receiver->Forget();
    player.file->FilePosSet(1.48, 0);
    EXPECT_EQ(player.receiver->WaitFor(1).number, 37);
    player.receiver->WaitForEnd();
    EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, 44100, 1.02));
}

TEST(Media, SoundThatIsMissingAtTheOpeningJoinsIn) {
    const std::string sound = ReadWholeFile(MakeClip(
        {.name = "sound.wav", .frames = 0, .soundSeconds = 8, .sampleRate = 44100, .sound = "-c:a pcm_s16le"}));
    const std::string path = MakeFile("late.wav", "");
    std::remove(path.c_str());
    Player player(MakeClip({.frames = 200}), "external_audio='" + path + "' external_audio_offset=0.5");
    ASSERT_EQ(player.opened, S_OK);
    player.receiver->keepsSound = true;
    player.receiver->onFrame = [&](const Taken& frame) {
        if (frame.number == 30) MakeFile("late.wav", sound);
        if (frame.number > 30 && player.packer.As<IZHosted_I>()->CompanionCheck_I("external_audio") != S_OK)
            std::this_thread::sleep_for(std::chrono::milliseconds(20));    // it is tried from time to time
        return S_OK;
    };
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 200);
    const int rate = frames[0].samples * 25;
    EXPECT_EQ(frames[199].samples, frames[0].samples);
    for (double silent : {0.0, 0.5, 1.0, 7.0}) EXPECT_FALSE(BeepsAt(player.receiver->sound, 2, rate, silent)) << silent;
    EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, rate, 7.5));
}

TEST(Media, BothEyesStandSideBySide) {
    const std::string eye = MakeClip({.name = "eye.mkv", .soundSeconds = 0});
    Player player(MakeClip({}), "right_eye_video='" + eye + "'");
    ASSERT_EQ(player.opened, S_OK);
    EXPECT_EQ(FormatOf(player).vidProps.nWidth, 640);
    EXPECT_EQ(FormatOf(player).vidProps.e3DFormat, eZ3D_FullSideBySide);
    player.receiver->keepsFrames = true;
    player.file->FilePosSet(1.5, 0);
    player.Start();
    const ComPtr<IZFFrame_I> frame = player.receiver->WaitFor(20).frame;    // picture 56
    for (int32_t left : {0, 320}) {
        const Z_RECT half{left, 0, left + 320, 192};
        ComPtr<IZFrame> cut;
        ASSERT_EQ(frame->FrameCut(cut.Put(), -1, &half), S_OK);
        EXPECT_EQ(NumberOf(cut.Get()), 56) << left;
    }
}

TEST(Media, ADiskThatHangsWithTheRightEyeHoldsUpNoPicture) {
    if (Player::beforeOpening) GTEST_SKIP() << "a server reads it";
    const std::string eye = MakeClip(
        {.name = "hung.mkv", .firstNumber = 100, .video = "-c:v rawvideo -pix_fmt yuv420p", .soundSeconds = 0});
    Player player(MakeClip({}), "file.buffer_max=0.2 right_eye_video='" + eye + "'");
    ASSERT_EQ(player.opened, S_OK);
    player.receiver->keepsFrames = true;
    hangs = true;
    const std::vector<Taken> frames = player.PlayToEnd();
    hangs = false;
    hangs.notify_all();
    ASSERT_EQ(frames.size(), 100u);
    const Z_RECT half{320, 0, 640, 192};
    ComPtr<IZFrame> right;
    ASSERT_EQ(frames.back().frame->FrameCut(right.Put(), -1, &half), S_OK);
    EXPECT_EQ(NumberOf(right.Get()), 99);    // both see the same
}

// It gives the first picture, but not in time the next one, without which the decoder keeps the first.
TEST(Media, ARightEyeWhoseDiskIsSlowJoinsIn) {
    if (Player::beforeOpening) GTEST_SKIP() << "a server reads it";
    const std::string eye = MakeClip({.name = "eye-sector.mov",
                                      .frames = 10,
                                      .width = 1280,
                                      .height = 768,
                                      .video = "-c:v mpeg4 -qscale:v 1 -bf 2 -vf noise=alls=60:allf=t",
                                      .soundSeconds = 0,
                                      .more = "-movflags +faststart"});
    const auto size = static_cast<int64_t>(std::filesystem::file_size(eye));
    badBytes = size / 2;
    errorTime = 700;
    badSector = size * 3 / 20;    // in the second picture
    Player player(MakeClip({}), "right_eye_video='" + eye + "'");
    badSector = -1;
    const auto lacksEye = [&] { return player.packer.As<IZHosted_I>()->CompanionCheck_I("right_eye_video") != S_OK; };
    EXPECT_TRUE(lacksEye());
    player.receiver->onFrame = [&](const Taken&) {
        if (lacksEye()) std::this_thread::sleep_for(std::chrono::milliseconds(20));    // it is tried from time to time
        return S_OK;
    };
    EXPECT_EQ(player.PlayToEnd().size(), 100u);
    EXPECT_FALSE(lacksEye());
}

TEST(Media, ARecordingFromItsMiddleStartsAtZero) {
    const std::string whole = ReadWholeFile(MakeClip({.name = "whole.ts",
                                                      .frames = 200,
                                                      .video = "-c:v libx264 -preset ultrafast -g 25 -b:v 2M",
                                                      .more = "-muxrate 3M"}));
    Player player(MakeFile("middle.ts", whole.substr(whole.size() / 3 + 77)));
    ASSERT_EQ(player.opened, S_OK);
    player.receiver->keepsSound = true;
    const std::vector<Taken> frames = player.PlayToEnd();
    const int first = frames[0].number;
    EXPECT_EQ(first % 25, 0);
    EXPECT_EQ(frames[0].start, 0);
    EXPECT_EQ(frames.size(), 200 - first);
    EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, 48000, 3 - first / 25.0 + 1));
}

TEST(Media, ASongComesInFramesAndShowsItsCoverOnlyToAGrab) {
    const std::string cover =
        MakeClip({.name = "cover.png", .frames = 1, .video = "-pix_fmt rgb24", .soundSeconds = 0});
    const std::string song =
        MakeClip({.name = "song.mp3",
                  .frames = 0,
                  .soundSeconds = 3.5,
                  .sampleRate = 44100,
                  .sound = "-i " + cover + " -map 0:a -map 1:v -c:v copy -c:a libmp3lame -id3v2_version 3"});
    Player player(song);
    ASSERT_EQ(player.opened, S_OK);
    EXPECT_EQ(player.Get(u"info::video_tracks"), "1");
    EXPECT_EQ(FormatOf(player).vidProps.nWidth, 0);
    EXPECT_EQ(FormatOf(player).audProps.nSamplesPerSec, 44100);
    player.receiver->keepsSound = true;
    const std::vector<Taken> frames = player.PlayToEnd();
    EXPECT_NEAR(frames.size(), 88, 1);
    EXPECT_EQ(frames[5].number, -2);
    EXPECT_EQ(frames[5].samples, 1764);
    EXPECT_EQ(frames[5].end - frames[5].start, 400000);
    EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, 44100, 2));
    ComPtr<IZFrame> grabbed;
    ASSERT_EQ(player.file->FileFrameGet(1, 0, grabbed.Put()), S_OK);
    EXPECT_EQ(NumberOf(grabbed.Get()), 0);
}

TEST(Media, PicturesWithoutSoundHaveNone) {
    Player player(MakeClip({.soundSeconds = 0}));
    EXPECT_EQ(FormatOf(player).audProps.nChannels, 0);
    EXPECT_EQ(player.PlayToEnd()[50].samples, 0);
}

TEST(Media, TheLastPictureStaysWhileThereIsSound) {
    Player player(MakeClip({.frames = 1, .soundSeconds = 4}));
    ASSERT_EQ(player.opened, S_OK);
    EXPECT_NEAR(player.Duration(), 4, 0.05);
    player.receiver->keepsSound = player.receiver->keepsFrames = true;
    const std::vector<Taken> frames = player.PlayToEnd();
    EXPECT_NEAR(frames.size(), 100, 1);
    int64_t previous = 0, id = 0;
    frames[70].frame->FrameVideoIdGet_I(&previous);
    frames[71].frame->FrameVideoIdGet_I(&id);
    EXPECT_EQ(id, previous);
    EXPECT_EQ(frames[71].start, 71 * 400000);
    EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, 48000, 3));

    player.receiver->Forget();
    player.file->FilePosSet(3.01, 0);
    const Taken there = player.receiver->WaitFor(1);
    EXPECT_EQ(there.start, 75 * 400000);
    EXPECT_EQ(there.number, 0);
}

TEST(Media, SoundBeforeALateFirstPictureIsHeard) {
    Player player(
        MakeClip({.name = "late.mp4",
                  .video = "-c:v libx264 -preset ultrafast -g 50 -pix_fmt yuv420p -vf setpts=PTS+0.72/TB,fps=25 "
                           "-fps_mode passthrough"}));
    player.receiver->keepsSound = true;
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 118u);
    EXPECT_EQ(frames[18].number, 0);    // it stands from the beginning
    EXPECT_EQ(frames[19].number, 1);
    EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, 48000, 1));

    player.receiver->Forget();
    player.file->FilePosSet(0.2, 0);
    const Taken there = player.receiver->WaitFor(1);
    EXPECT_EQ(there.start, 5 * 400000);
    EXPECT_EQ(there.number, 0);
}

TEST(Media, ASinglePictureLastsAsLongAsItIsTold) {
    const std::string picture =
        MakeClip({.name = "still.png", .frames = 1, .video = "-pix_fmt rgb24", .soundSeconds = 0});
    // The second name is no pattern for those of others.
    for (const std::string& path : {picture, MakeFile("still%d.png", ReadWholeFile(picture))}) {
        Player player(path, "img.default_duration=2");
        ASSERT_EQ(player.opened, S_OK);
        EXPECT_EQ(player.Duration(), 2);
        EXPECT_EQ(player.PlayToEnd().size(), 50);
    }
    EXPECT_EQ(Player(picture, "img.default_duration=2 duration=1").PlayToEnd().size(), 25);
}

TEST(Media, GrabsTheExactPicture) {
    Player player(MakeClip({}));
    for (auto [seconds, number] : {std::pair{1.0, 25}, {0.0, 0}, {2.019, 50}, {1000.0, 99}, {3.96, 99}}) {
        ComPtr<IZFrame> frame;
        ASSERT_EQ(player.file->FileFrameGet(seconds, 0, frame.Put()), S_OK);
        EXPECT_EQ(NumberOf(frame.Get()), number) << seconds;
    }
}

TEST(Media, CarriesItsTimecode) {
    Player player(
        MakeClip({.name = "timecode.mov", .rate = 30000, .rateDivisor = 1001, .more = "-timecode '10:00:59;20'"}));
    EXPECT_EQ(player.Get(u"info::start_timecode"), "10:00:59;20");
    player.receiver->keepsFrames = true;
    const std::vector<Taken> frames = player.PlayToEnd();
    Z_TIME time{};
    frames[10].frame->FrameTimeGet(&time);    // the first two numbers of a minute are dropped
    EXPECT_EQ(time.tcFrame.nMinutes, 1);
    EXPECT_EQ(time.tcFrame.nSeconds, 0);
    EXPECT_EQ(time.tcFrame.nFrames, 2);
    EXPECT_TRUE(time.tcFrame.eTCFlags & eZTCF_SrcTC);

    Player plain(MakeClip({}));
    plain.receiver->keepsFrames = true;
    plain.PlayToEnd()[0].frame->FrameTimeGet(&time);
    EXPECT_TRUE(time.tcFrame.eTCFlags & eZTCF_Invalid);
}

// Files number each of 50 pictures a second, or pairs of them; we tell pairs.
TEST(Media, CountsTimecodesInPairsAboveThirtyPicturesASecond) {
    const auto film = [](const char* name, int rate, int divisor, const std::string& first) {
        return MakeClip({.name = name, .rate = rate, .rateDivisor = divisor, .more = "-timecode '" + first + "'"});
    };
    std::string inPairs = ReadWholeFile(film("tc50.mov", 50, 1, "02:00:00:40"));
    // How its track is described: 24 bytes on, how long a number lasts, then how many a second has.
    const size_t track = inPairs.rfind("tmcd");
    ASSERT_NE(track, inPairs.npos);
    ASSERT_EQ(inPairs.at(track + 28), 50);
    inPairs[track + 26] = char(2 * inPairs[track + 26]), inPairs[track + 28] = 25;
    const struct {
        std::string path, start, tenth;
    } cases[] = {
        {film("tc50.mov", 50, 1, "02:00:00:40"), "02:00:00:20", "02:00:01:00"},
        {film("tc51.mkv", 50, 1, "02:00:00:41"), "02:00:00:20.1", "02:00:01:00.1"},
        {film("tc60.mov", 60000, 1001, "01:00:59;50"), "01:00:59;25", "01:01:00;02"},
        {MakeFile("pairs.mov", inPairs), "04:00:01:15", "04:00:01:20"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path);
        Player player(c.path);
        EXPECT_EQ(player.Get(u"info::start_timecode"), c.start);
        player.receiver->keepsFrames = true;
        Z_TIME time{};
        player.PlayToEnd().at(10).frame->FrameTimeGet(&time);
        EXPECT_EQ(FormatPoint(time.tcFrame), c.tenth);
    }
}

TEST(Media, TakesTheTimecodeOfMpegHeadersOnRequest) {
    const std::string film =
        MakeClip({.name = "headers.ts", .frames = 40, .video = "-c:v mpeg2video -g 10 -gop_timecode 10:00:59:00"});
    for (bool isAsked : {false, true}) {
        Player player(film, isAsked ? "force_mpeg_tc=true" : "");
        player.receiver->keepsFrames = true;
        Z_TIME time{};
        player.PlayToEnd().at(33).frame->FrameTimeGet(&time);
        EXPECT_EQ((time.tcFrame.eTCFlags & eZTCF_Invalid) == 0, isAsked);
        if (!isAsked) continue;
        EXPECT_EQ(FormatTimecode(time.tcFrame), "10:01:00:08");
        EXPECT_EQ(player.Get(u"info::start_timecode"), "10:00:59:00");
    }
}

TEST(Media, FollowsARateThatChangesOnTheWay) {
    const auto part = [](int rate) {
        return ReadWholeFile(
            MakeClip({.name = "part.ts", .frames = 50, .rate = rate, .video = "-c:v mpeg2video", .soundSeconds = 0}));
    };
    Player player(MakeFile("rates.ts", part(25) + part(50)));
    player.receiver->keepsFrames = true;
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 100);
    for (const auto& [index, rate] : {std::pair{40, 25}, {90, 50}}) {
        Z_AV_PROPS props{};
        frames[index].frame->FrameAVPropsGet(&props);
        EXPECT_EQ(props.vidProps.dblRate, rate);
        EXPECT_EQ(frames[index].end - frames[index].start, kSecond / rate);
    }
}

TEST(Media, TheFormatTellsWhatIsShown) {
    struct {
        Clip clip;
        eZVideoFormat format;
        eZFCC pixels;
        eZInterlace interlace;
        double rate;
        int aspectX, aspectY;
    } cases[] = {
        {{.name = "pal.mov", .width = 720, .height = 576, .video = "-c:v dvvideo -pix_fmt yuv420p -aspect 16:9"},
         eZVF_PAL_16x9,
         eZFCC_UYVY,
         eZI_Field2First,
         25,
         16,
         9},
        {{.name = "hd.ts",
          .width = 1920,
          .height = 1080,
          .video = "-c:v mpeg2video -b:v 20M -flags +ildct+ilme -top 1"},
         eZVF_HD1080_50i,
         eZFCC_HDYC,
         eZI_Field1First,
         25,
         16,
         9},
        {{.name = "fields.ts",
          .width = 1920,
          .height = 1080,
          .video = "-c:v libx264 -preset ultrafast -flags +ilme+ildct -vf setfield=tff"},
         eZVF_HD1080_50i,
         eZFCC_HDYC,
         eZI_Field1First,
         25,
         16,
         9},
        {{.name = "alpha.mov", .width = 320, .height = 192, .video = "-c:v qtrle -pix_fmt argb"},
         eZVF_Custom,
         eZFCC_ARGB32,
         eZI_Progressive,
         25,
         5,
         3},
    };
    for (auto& c : cases) {
        c.clip.frames = 30;
        Player player(MakeClip(c.clip));
        ASSERT_EQ(player.opened, S_OK) << c.clip.name;
        const Z_VID_PROPS format = FormatOf(player).vidProps;
        EXPECT_EQ(format.fccType, c.pixels) << c.clip.name;
        EXPECT_EQ(format.eInterlace, c.interlace) << c.clip.name;
        EXPECT_EQ(format.eVideoFormat, c.format) << c.clip.name;
        EXPECT_EQ(format.dblRate, c.rate) << c.clip.name;
        EXPECT_EQ(format.nAspectX * c.aspectY, format.nAspectY * c.aspectX) << c.clip.name;
        const std::vector<Taken> frames = player.PlayToEnd();
        ASSERT_EQ(frames.size(), 30) << c.clip.name;
        EXPECT_EQ(frames[29].number, 29) << c.clip.name;
    }
}

TEST(Media, JoinedRecordingsRunOn) {
    const char* video = "-c:v libx264 -preset ultrafast";
    const std::string joined =
        ReadWholeFile(MakeClip({.name = "small.ts", .video = video})) +
        ReadWholeFile(MakeClip({.name = "large.ts", .width = 640, .height = 384, .video = video}));
    Player player(MakeFile("joined.ts", joined));
    player.receiver->keepsFrames = player.receiver->keepsSound = true;
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 200);
    for (int i = 1; i < 200; ++i) {
        EXPECT_EQ(frames[i].number, i % 100);
        EXPECT_NEAR(frames[i].start, i * 400000, 100000);
        EXPECT_EQ(frames[i].start, frames[i - 1].end);
    }
    Z_AV_PROPS props{};
    frames[99].frame->FrameAVPropsGet(&props);
    EXPECT_EQ(props.vidProps.nWidth, 320);
    frames[100].frame->FrameAVPropsGet(&props);
    EXPECT_EQ(props.vidProps.nWidth, 640);
    EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, 48000, 6));

    player.receiver->Forget();
    player.file->FileRateSet(-1);
    player.receiver->WaitForEnd();
    const std::vector<Taken> back = player.receiver->Frames();
    ASSERT_EQ(back.size(), 199);
    for (int i = 0; i < 199; ++i) EXPECT_EQ(back[i].number, (198 - i) % 100);

    Player unread(MakeFile("joined.ts", joined), {}, -1);
    unread.file->FilePosSet(-1, 0);
    const std::vector<Taken> all = unread.PlayToEnd();
    ASSERT_EQ(all.size(), 200);
    for (int i = 0; i < 200; ++i) {
        EXPECT_EQ(all[i].number, (199 - i) % 100);
        EXPECT_EQ(all[i].start, frames[199 - i].start);
    }
}

// Each film's clock begins anew, so most times come twice.
TEST(Media, APositionInAJoinedRecordingLiesInItsOwnFilm) {
    const Clip clips[] = {{.name = "part.ts", .frames = 150},
                          {.name = "part.mpg", .frames = 150, .video = "-c:v mpeg2video -g 12 -bf 2 -b:v 4M"},
                          {.name = "part.vob", .frames = 150, .video = "-c:v mpeg2video -g 15 -bf 2 -q:v 31"}};
    for (Clip clip : clips) {
        SCOPED_TRACE(clip.name);
        clip.sound = "-c:a ac3";
        std::string joined;
        for (clip.firstNumber = 0; clip.firstNumber < 450; clip.firstNumber += 150)
            joined += ReadWholeFile(MakeClip(clip));
        const std::string film = MakeFile("joined-" + clip.name, joined);
        EXPECT_NEAR(Player(film).Duration(), 18, 0.05);
        for (int number : {200, 149, 20, 305, 440, 151}) {
            Player player(film);
            player.file->FilePosSet((number + 0.8) / 25, 0);
            player.Start();
            EXPECT_EQ(player.receiver->WaitFor(1).number, number);
        }
        Player backwards(film, {}, -1);
        backwards.file->FilePosSet(-1, 0);
        const std::vector<Taken> frames = backwards.PlayToEnd();
        ASSERT_EQ(frames.size(), 450);
        for (int i = 0; i < 450; ++i) EXPECT_EQ(frames[i].number, 449 - i);
    }
}

// The clock of the others goes on behind it. The search at the opening passes over the shortest.
TEST(Media, APartOfARecordingHasAClockOfItsOwn) {
    const auto part = [](int first, int end, int clock) {
        const double from = clock >= 0 ? clock : first > 0 ? first / 25.0 + 0.08 : 0;    // ffmpeg moves the first one
        const std::string more = "-muxrate 2M -output_ts_offset " + std::to_string(from);
        if (first == end) return std::string();
        return ReadWholeFile(MakeClip({.name = "clock.ts", .frames = end - first, .firstNumber = first, .more = more}));
    };
    struct {
        int from, to, clock;
    } cases[] = {{450, 550, 0}, {450, 550, 5000}, {560, 585, 0}, {0, 200, 5000}, {800, 1000, 5000}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.from) + " " + std::to_string(c.clock));
        const std::string film =
            MakeFile("clock.ts", part(0, c.from, -1) + part(c.from, c.to, c.clock) + part(c.to, 1000, -1));
        EXPECT_NEAR(Player(film).Duration(), 40, 0.05);
        for (int number : {c.from - 1, c.from + 5, c.to - 2, c.to + 5, 900}) {
            if (number < 0 || number >= 1000) continue;
            Player player(film);
            player.file->FilePosSet((number + 0.8) / 25, 0);
            player.Start();
            EXPECT_EQ(player.receiver->WaitFor(1).number, number);
        }
    }
}

// FFmpeg may keep the last picture that comes under the old ones.
TEST(Media, ARecordingGoesOnUnderOtherPacketIds) {
    Clip clip{.name = "ids.ts", .frames = 150};
    std::string joined = ReadWholeFile(MakeClip(clip));
    clip.firstNumber = 150;
    clip.more = "-output_ts_offset 6.08 -mpegts_start_pid 512";
    const std::string film = MakeFile("joined-ids.ts", joined += ReadWholeFile(MakeClip(clip)));
    std::vector<int> numbers;
    for (const Taken& frame : Player(film).PlayToEnd())
        if (frame.number != 149 && (numbers.empty() || frame.number != numbers.back())) numbers.push_back(frame.number);
    ASSERT_EQ(numbers.size(), 299);
    for (int i = 0; i < 299; ++i) EXPECT_EQ(numbers[i], i < 149 ? i : i + 1);
    Player player(film);
    player.file->FilePosSet(8.02, 0);
    player.Start();
    EXPECT_EQ(player.receiver->WaitFor(1).number, 200);
}

// A channel gets another encoder, and later has its old one again.
TEST(Media, ARecordingGoesOnWithOtherCodecsAndComesBack) {
    const char *mpeg = "-c:v mpeg2video -g 12 -bf 2 -b:v 4M", *h264 = "-c:v libx264 -preset ultrafast -g 25 -bf 2";
    struct {
        const char *name, *video, *between, *sound, *more;
    } cases[] = {{"other-codecs.ts", mpeg, h264, "-c:a ac3", ""},
                 {"other-ids.ts", h264, h264, "-c:a mp2", "-mpegts_start_pid 512"},
                 {"other-all.ts", h264, mpeg, "-c:a aac", "-mpegts_start_pid 512"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::string joined;
        for (const int first : {0, 100, 200}) {
            const bool isBetween = first == 100;
            joined += ReadWholeFile(MakeClip({.name = std::to_string(first) + c.name,
                                              .firstNumber = first,
                                              .video = isBetween ? c.between : c.video,
                                              .sound = isBetween ? c.sound : "-c:a mp2",
                                              .more = isBetween ? c.more : ""}));
        }
        const std::string film = MakeFile(c.name, joined);
        Player player(film);
        EXPECT_NEAR(player.Duration(), 12, 0.05);
        player.receiver->keepsSound = true;
        const std::vector<Taken> frames = player.PlayToEnd();
        EXPECT_EQ(frames.size(), 300);
        for (size_t i = 0; i < frames.size(); ++i) EXPECT_EQ(frames[i].number, i);
        EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, 48000, 11));
        for (int number : {150, 20, 250, 101, 199, 200}) {
            player.receiver->Forget();
            player.file->FilePosSet((number + 0.5) / 25, 0);
            size_t count = 1;
            while (!player.receiver->WaitFor(count).IsBreak()) ++count;    // one more may come from before
            EXPECT_EQ(player.receiver->WaitFor(count).number, number);
        }
    }
}

// The search at the opening passes over a part that is so short beside the others.
TEST(Media, AShortPartOfARecordingHasOtherCodecs) {
    const auto film = [](int first, int end, const char* video, const char* sound, const char* rate) {
        const double start = first > 0 ? first / 25.0 + 0.04 : 0;    // ffmpeg moves the first one by a picture
        const std::string more = std::string(rate) + " -output_ts_offset " + std::to_string(start);
        return ReadWholeFile(MakeClip({.name = std::to_string(first) + "short.ts",
                                       .frames = end - first,
                                       .firstNumber = first,
                                       .video = video,
                                       .sound = sound,
                                       .more = more}));
    };
    const char* mpeg = "-c:v mpeg2video -g 12 -bf 2 -b:v 4M";
    const char* h264 = "-c:v libx264 -preset ultrafast -g 25 -bf 2 -x264opts b-pyramid=none";
    const std::string path = MakeFile("short.ts", film(0, 208, mpeg, "-c:a mp2", "-muxrate 8M") +
                                                      film(208, 233, h264, "-c:a ac3", "-muxrate 1M") +
                                                      film(233, 425, mpeg, "-c:a mp2", "-muxrate 8M"));
    Player player(path);
    player.receiver->keepsSound = true;
    std::string numbers, all;
    for (const Taken& frame : player.PlayToEnd()) numbers += std::to_string(frame.number) + " ";
    for (int i = 0; i < 425; ++i) all += std::to_string(i) + " ";
    EXPECT_EQ(numbers, all);
    for (double second : {8.32, 16.32}) EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, 48000, second)) << second;
    for (int number : {150, 220, 300}) {
        Player sought(path);
        sought.file->FilePosSet((number + 0.5) / 25, 0);
        sought.Start();
        EXPECT_EQ(sought.receiver->WaitFor(1).number, number);
    }
}

// FFmpeg learns how long each one lasts only when it comes to the next.
TEST(Media, FilmsThatAListNamesPlayAsOne) {
    const auto film = [](const char* name, int first, const char* more = "") {
        const char* video = "-c:v mpeg4 -g 10 -q:v 2";
        const Clip clip{
            .name = name, .frames = 25, .firstNumber = first, .video = video, .soundSeconds = 0, .more = more};
        return "file " + std::filesystem::path(MakeClip(clip)).filename().string() + "\n";
    };
    const std::string first = film("one.mkv", 0), second = film("two.mkv", 25);
    struct {
        const char* name;
        std::string films;
        int from = 0, to = 49;
    } cases[] = {{"no length", first + second},
                 {"one length", first + "duration 1\n" + second},
                 {"from a mark on", first + "inpoint 0.4\n" + second, 10},
                 {"up to a mark", first + second + "outpoint 0.8\n", 0, 44},
                 {"streams", film("one.ts", 0) + film("two.ts", 25)},
                 {"raw films", film("one.m4v", 0) + film("two.m4v", 25)},
                 {"films in units of 1/12800 s", film("one.mp4", 0) + film("two.mp4", 25)},
                 {"another unit in each", film("one.mp4", 0) + film("units.mov", 25, "-video_track_timescale 90000")}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Player player(MakeFile("films.ffconcat", "ffconcat version 1.0\n" + c.films));
        ASSERT_EQ(player.opened, S_OK);
        EXPECT_EQ(player.Get(u"info::network"), "false");
        std::vector<int> want(c.to + 1 - c.from), numbers;
        std::iota(want.begin(), want.end(), c.from);
        EXPECT_NEAR(player.Duration(), double(want.size()) / 25, 0.01);
        for (const Taken& taken : player.PlayToEnd()) numbers.push_back(taken.number);
        EXPECT_EQ(numbers, want);
        for (int number : {30, 13, 36}) {
            player.receiver->Forget();
            player.file->FilePosSet(double(number - c.from) / 25, 0);
            size_t count = 1;
            while (!player.receiver->WaitFor(count).IsBreak()) ++count;    // one more may come from before
            EXPECT_EQ(player.receiver->WaitFor(count).number, number);
        }
    }
    const std::string inner = MakeFile("inner.ffconcat", "ffconcat version 1.0\n" + first);
    const std::string outer = "ffconcat version 1.0\nfile " + std::filesystem::path(inner).filename().string() + "\n";
    Player nested(MakeFile("outer.ffconcat", outer + second));
    EXPECT_EQ(nested.Get(u"info::network"), "false");
    EXPECT_EQ(nested.PlayToEnd().size(), 50);
}

// What is just being read then isn't where it has to be, and yet nothing is missing before it.
TEST(Media, PositionsInAListCostNothingOfItsFilms) {
    std::string list = "ffconcat version 1.0\n";
    for (int i = 0; i < 4; ++i) {
        const std::string name = "row" + std::to_string(i) + ".mkv";
        const std::string film = MakeClip({.name = name, .frames = 50, .firstNumber = 50 * i});
        list += "file " + std::filesystem::path(film).filename().string() + "\n";
    }
    Player player(MakeFile("positions.ffconcat", list));
    for (int i = 0; i < 200; ++i) {
        player.file->FilePosSet(i % 2 ? 0.5 : 6.5, 0);
        std::this_thread::sleep_for(std::chrono::milliseconds(i % 7));
    }
    player.file->FilePosSet(0, 0);
    std::vector<Taken> frames = player.PlayToEnd();
    const auto start = std::find_if(frames.rbegin(), frames.rend(), [](const Taken& it) { return it.IsBreak(); });
    frames.erase(frames.begin(), start.base() - 1);    // one more may come from before
    ASSERT_EQ(frames.size(), 200);
    for (int i = 0; i < 200; ++i) EXPECT_EQ(frames[i].number, i);
}

TEST(Media, AFilmOfAListThatIsMissingCostsOnlyItself) {
    const auto copy = [](const std::string& name, int first) {
        const Clip clip{.name = name, .frames = 50, .firstNumber = first, .soundSeconds = 0};
        return MakeFile("part" + name, ReadWholeFile(MakeClip(clip)));
    };
    const struct {
        const char* name;
        int lost;
        bool isOnAir, isThere;    // so it is damaged
    } cases[] = {{"before", 1, false, false},
                 {"the first one", 0, false, false},
                 {"damaged", 1, false, true},
                 {"on air", 1, true, false},
                 {"damaged on air", 1, true, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::string films[] = {copy("one.mov", 0), copy("two.mov", 50), copy("three.mov", 100)};
        std::string list = "ffconcat version 1.0\n";
        for (const std::string& film : films) list += "file " + std::filesystem::path(film).filename().string() + "\n";
        const auto lose = [&] {
            std::filesystem::remove(films[c.lost]);
            if (c.isThere) std::ofstream(films[c.lost]) << "damaged";
        };
        if (!c.isOnAir) lose();
        Player player(MakeFile("parts.ffconcat", list), "file.buffer_max=0.2");
        ASSERT_EQ(player.opened, S_OK);
        EXPECT_NEAR(player.Duration(), c.isOnAir ? 6 : 4, 0.01);
        player.receiver->onFrame = [&](const Taken& frame) {
            if (c.isOnAir && frame.number == 10) lose();
            return S_OK;
        };
        std::vector<int> want, numbers;
        for (int i = 0; i < 150; ++i)
            if (i / 50 != c.lost) want.push_back(i);
        for (const Taken& taken : player.PlayToEnd()) numbers.push_back(taken.number);
        EXPECT_EQ(numbers, want);
    }
}

// A sender was cut off, and began again: its first pictures overlap the last ones before them.
TEST(Media, WhatFollowsACutIsInSync) {
    const std::string mpeg2 = "-c:v mpeg2video -g 15 -bf 2", h264 = "-c:v libx264 -preset ultrafast -g 25 -bf ";
    for (const auto& [before, after] : {std::pair(mpeg2, mpeg2), {h264 + "3", h264 + "0"}}) {
        const auto make = [](const std::string& video) {
            return ReadWholeFile(MakeClip({.name = "cut.ts", .video = video, .sound = "-c:a mp2"}));
        };
        const std::string film = make(before), cut = film.substr(0, film.size() * 2 / 5 / 188 * 188);
        Player player(MakeFile("cuts.ts", cut + cut + cut + make(after)));
        player.receiver->keepsSound = true;
        const std::vector<Taken> frames = player.PlayToEnd();
        const std::vector<int16_t>& sound = player.receiver->sound;
        for (const Taken& frame : frames) {
            if (frame.number % 25 != 0 || frame.start < frames.back().end - 7 * kSecond / 2) continue;
            size_t i = size_t(48000 * (double(frame.start) / kSecond - 0.3)) * 2;
            while (i < sound.size() && std::abs(sound[i]) < 2500) i += 2;
            EXPECT_NEAR(double(i / 2) / 48000, double(frame.start) / kSecond, 0.025) << after << frame.number;
        }
    }
}

// FFmpeg leaves out some tenths of a second at the joint.
TEST(Media, JoinedFlacPlaysAllItsParts) {
    const std::string film =
        ReadWholeFile(MakeClip({.name = "part.flac", .frames = 0, .soundSeconds = 12, .sound = ""}));
    Player player(MakeFile("joined.flac", film + film));
    EXPECT_NEAR(player.Duration(), 24, 0.5);
    const std::vector<Taken> frames = player.PlayToEnd();
    EXPECT_NEAR(ToSeconds(frames.back().end), 24, 0.5);
    player.receiver->Forget();
    player.file->FilePosSet(18, 0);
    EXPECT_NEAR(ToSeconds(player.PlayToEnd().back().end), 24, 0.5);
}

// A tone has no holes or clicks behind a joint where its sample rate changes.
TEST(Media, JoinedSoundMayHaveAnotherRate) {
    for (const bool hasPictures : {true, false})
        for (const int first : {48000, 44100}) {
            const std::string name = hasPictures ? "rate.ts" : "rate.aac";
            SCOPED_TRACE(name + std::to_string(first));
            const auto make = [&](int rate) {
                return ReadWholeFile(MakeClip({.name = name,
                                               .frames = hasPictures ? 75 : 0,
                                               .soundSeconds = 3,
                                               .sampleRate = rate,
                                               .sound = "-af \"aeval='0.3*sin(2764*t)':c=same\" -c:a aac -b:a 64k"}));
            };
            const std::string usual = make(first);
            Player player(MakeFile(name, usual + make(48000 + 44100 - first) + usual));
            player.receiver->keepsSound = true;
            player.PlayToEnd();
            const std::vector<int16_t>& sound = player.receiver->sound;
            EXPECT_NEAR(double(sound.size()) / 2 / first, 9, 0.2);
            int clicks = 0;
            for (size_t i = 4, last = 0; i < sound.size(); i += 2) {
                if (std::abs(sound[i] - 2 * sound[i - 2] + sound[i - 4]) < 500) continue;
                clicks += i - last > size_t(first) / 10;
                last = i;
            }
            EXPECT_LE(clicks, 4);    // at the joints, the beginning and the end
        }
}

// As from an encoder whose sound card has a clock of its own.
TEST(Media, SoundThatRunsTooSlowlyOrTooFastHasNoClicks) {
    for (const char* name : {"drift.ts", "drift.mkv"})
        for (const char* pace : {"1.002", "0.998"}) {
            SCOPED_TRACE(name + std::string(" ") + pace);
            const std::string tone = "-af \"aeval='0.3*sin(2764*t)':c=same,asetpts=PTS*" + std::string(pace) + "\" ";
            Player player(MakeClip({.name = name, .frames = 30 * 25, .sound = tone + "-c:a aac"}));
            player.receiver->keepsSound = true;
            player.PlayToEnd();
            const std::vector<int16_t>& sound = player.receiver->sound;
            int steepest = 0;
            for (size_t i = 48000; i + 2 * 48000 < sound.size(); i += 2)
                steepest = std::max(steepest, std::abs(sound[i] - 2 * sound[i - 2] + sound[i - 4]));
            EXPECT_LT(steepest, 60);
        }
}

TEST(Media, BrokenFilesPlayToTheirEnd) {
    std::string film = ReadWholeFile(MakeClip({.name = "long.ts",
                                               .frames = 500,
                                               .video = "-c:v libx264 -preset ultrafast -g 25 -b:v 4M",
                                               .more = "-muxrate 5M"}));
    Player half(MakeFile("half.ts", film.substr(0, film.size() / 2)));
    EXPECT_NEAR(half.PlayToEnd().size(), 250, 15);

    for (size_t at = 50'000; at + 1000 < film.size(); at += 100'000)
        for (size_t i = 0; i < 1000; ++i) film[at + i] = static_cast<char>(i * 7 + at / 1000);
    Player damaged(MakeFile("damaged.ts", film));
    ASSERT_EQ(damaged.opened, S_OK);
    const std::vector<Taken> frames = damaged.PlayToEnd();
    EXPECT_NEAR(frames.back().end, 20 * kSecond, kSecond / 10);
    EXPECT_GT(frames.size(), 450);
    int right = 0;
    for (const Taken& frame : frames) right += std::abs(frame.start - frame.number * 400000ll) <= 100;
    EXPECT_GT(right, 450);
}

// FFmpeg would show it, and all that refers to it. A picture that is torn has no number.
TEST(Media, TheLastWholePictureStandsForWhatIsTorn) {
    for (const std::string name : {"torn.ts", "torn.mkv", "torn.mp4"}) {
        SCOPED_TRACE(name);
        const char* video = "-vf noise=alls=40:allf=t -c:v libx264 -preset ultrafast -g 50 -bf 0 -b:v 8M";
        std::string film = ReadWholeFile(MakeClip({.name = name, .video = video, .soundSeconds = 0}));
        const size_t packet = 188, from = film.size() * 3 / 10 / packet * packet;
        if (name == "torn.ts")
            film.erase(from, 16 * packet);    // which are counted up to 16
        else
            film.replace(from, 4096, 4096, 0);    // a bad place of a disk
        const std::vector<Taken> frames = Player(MakeFile(name, film)).PlayToEnd();
        int whole = -1;
        for (const Taken& frame : frames) {
            const auto number = static_cast<int>((frame.start + kMillisecond) / (kSecond / 25));
            if (frame.number == number) whole = number;
            EXPECT_EQ(frame.number, whole) << number;
            EXPECT_TRUE(whole == number || (number > 10 && number < 50)) << number;
        }
        EXPECT_EQ(whole, 99);
        EXPECT_NE(frames[45].number, 45);
    }
}

// The studios keep some lines above each picture.
TEST(Media, LinesAboveAPictureAreCutOff) {
    for (const char* lines : {"576", "480"}) {
        const std::string video = "-vf scale=720:" + std::string(lines) +
                                  ",pad=720:ih+32:0:32:white,setdar=4/3 -pix_fmt yuv422p -c:v mpeg2video -g 1 -b:v 30M";
        Player player(MakeClip({.name = std::string(lines) + ".mxf", .frames = 10, .video = video, .soundSeconds = 0}));
        const Z_VID_PROPS format = FormatOf(player).vidProps;
        EXPECT_EQ(std::to_string(format.nHeight), lines);
        EXPECT_EQ(format.nAspectX * 3, format.nAspectY * 4);
        player.receiver->keepsFrames = true;
        for (const Taken& frame : player.PlayToEnd()) {
            int32_t size = 0;
            uint8_t* pixels = nullptr;
            frame.frame->FrameVideoGetBytes(&size, &pixels);
            EXPECT_LT(pixels[1], 60);    // the first line: all bits but the last ones are 0
        }
    }
}

// As from a network folder in trouble.
TEST(Media, WrongDataForAMomentCostNothingOfTheFilm) {
    if (Player::beforeOpening) GTEST_SKIP() << "a server reads it";
    const Clip films[] = {{.name = "wrong.ts", .frames = 500, .sound = "-c:a mp2", .more = "-muxrate 2M"},
                          {.name = "wrong.mkv", .frames = 500, .sound = "-c:a pcm_s16le"}};
    for (const Clip& clip : films)
        for (const bool zeros : {true, false}) {
            SCOPED_TRACE(clip.name + (zeros ? " zeros" : " random"));
            const std::string film = MakeClip(clip);
            areZeros = zeros;
            Player player(film, "read_file.max_wait=20000");
            player.receiver->onFrame = [&](const Taken& frame) {
                if (frame.number == 25) wrongBytes = 2 * int64_t(std::filesystem::file_size(film));
                if (wrongBytes > 0) std::this_thread::sleep_for(std::chrono::milliseconds(40));    // as on air
                return S_OK;
            };
            const std::vector<Taken> frames = player.PlayToEnd();
            EXPECT_LE(wrongBytes.exchange(0), 0);
            EXPECT_NEAR(frames.size(), 500, 5);
            EXPECT_EQ(frames.back().number, 499);
        }
}

// Each search in such a file may find other times than the one before.
TEST(Media, BrokenFilesKeepTheirOrderBackwards) {
    const std::string stream = ReadWholeFile(MakeClip({.name = "back.ts", .video = "-c:v mpeg2video -g 15 -bf 2"}));
    const std::string film = ReadWholeFile(
        MakeClip({.name = "back.mxf", .video = "-c:v mpeg2video -g 12 -bf 2", .sound = "-c:a pcm_s16le"}));
    for (const std::string& path : {MakeFile("joined.ts", stream.substr(0, stream.size() * 5 / 12) + stream),
                                    MakeFile("headless.mxf", film.substr(film.size() * 3 / 4))}) {
        Player player(path, {}, -1);
        ASSERT_EQ(player.opened, S_OK);
        player.file->FilePosSet(-1, 0);
        const std::vector<Taken> frames = player.PlayToEnd();
        for (size_t i = 1; i < frames.size(); ++i) EXPECT_LE(frames[i].end, frames[i - 1].start) << path;
        EXPECT_EQ(frames.back().start, 0) << path;
    }
}

TEST(Media, AFilmMayComeThroughAPipe) {
    const std::string film = ReadWholeFile(MakeClip({.name = "piped.ts"}));
    const std::string pipe = MakeFile("pipe.ts", "");
    std::filesystem::remove(pipe);
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    std::thread writer([&] { std::ofstream(pipe, std::ios::binary) << film; });
    Player player(pipe);
    EXPECT_EQ(player.opened, S_OK);
    EXPECT_EQ(player.PlayToEnd().size(), 100);
    writer.join();
}

TEST(Media, WhatIsNoMediaFails) {
    const std::string text = "This is a shopping list:\nbread\nbutter\n";
    EXPECT_TRUE(FAILED(Player(MakeFile("empty.mp4", "")).opened));
    EXPECT_TRUE(FAILED(Player(MakeFile("notes.txt", text)).opened));
    EXPECT_TRUE(FAILED(Player(std::filesystem::temp_directory_path()).opened));
    // Without "://" it is a file, however it looks.
    const std::string odd = std::filesystem::temp_directory_path() / "take:5.wav";
    std::ofstream(odd, std::ios::binary) << ReadWholeFile(
        MakeClip({.name = "take.wav", .frames = 0, .soundSeconds = 1, .sound = "-c:a pcm_s16le"}));
    EXPECT_EQ(Player(odd).opened, S_OK);
}

TEST(Media, AGrowingFileIsOverWhenNothingMoreComes) {
    const std::string film = ReadWholeFile(MakeClip({.name = "growing.ts",
                                                     .frames = 200,
                                                     .video = "-c:v libx264 -preset ultrafast -g 25 -b:v 2M",
                                                     .more = "-muxrate 3M"}));
    const std::string path = MakeFile("growing.ts", film.substr(0, film.size() / 2));
    std::atomic<size_t> piece{188};    // little until the opening is over, however long that takes
    std::thread writer([&] {
        std::ofstream file(path, std::ios::binary | std::ios::app);
        for (size_t at = film.size() / 2, size; at < film.size(); at += size) {
            size = piece;
            file << film.substr(at, size) << std::flush;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    });
    Player player(path, "read_file.max_wait=700");
    ASSERT_EQ(player.opened, S_OK);
    const double before = player.Duration();
    SetWallClock([] { return WallTime(std::chrono::system_clock::now()) + std::chrono::hours(1); });
    piece = 20000;
    const std::vector<Taken> frames = player.PlayToEnd();
    writer.join();
    SetWallClock(nullptr);
    ASSERT_EQ(frames.size(), 200);
    EXPECT_TRUE(frames[199].flags & eZFF_Last);
    EXPECT_LT(before, 7.9);
    EXPECT_NEAR(player.Duration(), 8, 0.1);
}

// Its recorder writes a fragment, or a cluster, every few seconds.
TEST(Media, WhatIsRecordedInPiecesGoesOnWhenTheNextOneComes) {
    const struct {
        const char *name, *more;
    } films[] = {
        {"pieces.mp4", "-movflags frag_keyframe+empty_moov"},
        {"pieces.mov", "-movflags frag_keyframe+empty_moov"},
        {"pieces.mkv", ""},
    };
    for (const auto& [name, more] : films) {
        SCOPED_TRACE(name);
        const std::string film = ReadWholeFile(MakeClip({.name = name, .frames = 300, .more = more}));
        const std::string path = MakeFile(name, film.substr(0, film.size() / 2));
        std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now() - std::chrono::seconds(3));
        Player player(path, "read_file.max_wait=700");
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->onFrame = [&](const Taken& frame) {
            if (frame.number != 110) return S_OK;
            std::this_thread::sleep_for(std::chrono::milliseconds(500));    // it has read ahead to the end then
            std::ofstream(path, std::ios::binary | std::ios::app) << film.substr(film.size() / 2);
            return S_OK;
        };
        EXPECT_EQ(player.PlayToEnd().size(), 300);
        player.receiver->Forget();
        player.file->FilePosSet(10, 0);
        EXPECT_EQ(player.PlayToEnd().front().number, 250);
    }
}

// Its header tells where it ends, once its copy or its recording is complete.
TEST(Media, AFilmThatHasJustBecomeWholeEndsOnTime) {
    for (const std::string name : {"whole.mkv", "whole.mxf"}) {
        SCOPED_TRACE(name);
        const std::string film = ReadWholeFile(
            MakeClip({.name = name, .video = "-c:v mpeg2video -g 12 -b:v 2M", .sound = "-c:a pcm_s16le"}));
        const std::string path = MakeFile(name, film.substr(0, film.size() / 2));
        Player player(path, "read_file.max_wait=3600000");
        ASSERT_EQ(player.opened, S_OK);
        std::ofstream(path, std::ios::binary | std::ios::app) << film.substr(film.size() / 2);
        EXPECT_EQ(player.PlayToEnd().size(), 100);
    }
}

// As when it was copied and the disk was full.
TEST(Media, AFilmThatIsCutOffIsAsLongAsWhatIsThere) {
    const char* asRecorded = "-metadata:s:v DURATION=00:00:08.000000000 -f matroska - >";    // its header tells 8 s
    // Of these the last one is torn, and alone in its cluster.
    const char* largePictures =
        "-c:v mjpeg -bf 0 -pix_fmt yuvj420p -q:v 2 -s 1280x768 -c:a pcm_s16le -af asetnsamples=4096 -f matroska - >";
    for (const auto& [name, more] : {std::pair("cut.mkv", ""),
                                     {"cut.mp4", "-movflags +faststart"},
                                     {"recorded.mkv", asRecorded},
                                     {"killed.mkv", largePictures}}) {
        SCOPED_TRACE(name);
        const std::string film = ReadWholeFile(MakeClip({.name = name, .frames = 200, .more = more}));
        Player player(MakeFile(name, film.substr(0, film.size() * 6 / 10)));
        ASSERT_EQ(player.opened, S_OK);
        const double told = player.Duration();
        const double played = double(player.PlayToEnd().size()) / 25;
        EXPECT_NEAR(told, played, 0.1);
        EXPECT_LT(played, 7);
    }
}

// What this process has open of the file can be read no more, or again. `isThere`: it can be opened anew.
void SetReadable(const std::string& path, bool isReadable, bool isThere) {
    const std::string away = path + ".away";
    std::rename(away.c_str(), path.c_str());
    std::vector<int> files;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code gone;
        if (std::filesystem::read_symlink(entry.path(), gone) == path)
            files.push_back(std::stoi(entry.path().filename()));
    }
    const int other = open(path.c_str(), (isReadable ? O_RDONLY : O_WRONLY) | O_CLOEXEC);
    for (int file : files) dup3(other, file, O_CLOEXEC);
    close(other);
    if (!isThere) std::rename(path.c_str(), away.c_str());
}
void SetReadable(const std::string& path, bool isReadable) { SetReadable(path, isReadable, isReadable); }

TEST(Media, AReadErrorThatPassesCostsNothingAndOneThatStaysIsTold) {
    if (Player::beforeOpening) GTEST_SKIP() << "a server has the file open";
    const std::string film = MakeClip({.name = "errors.ts",
                                       .frames = 200,
                                       .video = "-c:v libx264 -preset ultrafast -g 25 -b:v 2M",
                                       .more = "-muxrate 3M"});
    for (bool passes : {true, false}) {
        Player player(film, std::string("file.buffer_max=0.1 read_file.max_wait=") + (passes ? "600000" : "100"));
        std::thread disk;
        player.receiver->onFrame = [&](const Taken& frame) {
            if (frame.number != 20 || disk.joinable()) return S_OK;
            SetReadable(film, false);
            disk = std::thread([&] {
                // Decoding waits for it when it is read again and again, and no frame comes.
                auto isMissed = [&] {
                    const size_t frames = player.receiver->Frames().size();
                    for (const uint64_t steps = Steps::Count(); Steps::Count() < steps + 20;) std::this_thread::yield();
                    return player.receiver->Frames().size() == frames;
                };
                while (passes && !isMissed()) continue;
                if (passes) SetReadable(film, true);
            });
            return S_OK;
        };
        const size_t played = player.PlayToEnd().size();
        disk.join();
        const StreamSignal signal = player.packer.As<IZHosted_I>()->SignalGet_I();
        EXPECT_EQ(signal, passes ? StreamSignal::Whole : StreamSignal::Gone);
        EXPECT_EQ(played == 200, passes) << played;
        EXPECT_NEAR(player.Duration(), 8, 0.1) << played;
        if (passes) continue;
        // A later start finds the disk well again, and nothing of the film is lost.
        SetReadable(film, true);
        player.file->FilePlayStop(0);
        player.file->FilePlayStart();
        player.receiver->WaitForEnd(2);
        const std::vector<Taken> all = player.receiver->Frames();
        for (size_t i = 0; i < all.size(); ++i) EXPECT_EQ(all[i].number, i);
        EXPECT_EQ(all.size(), 200u);
    }
}

TEST(Media, AReadErrorThatPassesCostsNothingOfFilmsInAList) {
    if (Player::beforeOpening) GTEST_SKIP() << "a server reads them";
    for (const std::string type : {"ts", "mov"}) {
        SCOPED_TRACE(type);
        std::string list = "ffconcat version 1.0\n";
        for (int first : {0, 100}) {
            const Clip film{.name = "listed" + std::to_string(first) + "." + type,
                            .firstNumber = first,
                            .video = "-c:v mpeg2video -g 12 -bf 2 -b:v 4M",
                            .sound = type == "ts" ? "-c:a mp2" : "-c:a pcm_s16le"};
            list += "file " + std::filesystem::path(MakeClip(film)).filename().string() + "\n";
        }
        std::vector<int16_t> sound[2];
        for (const bool fails : {false, true}) {
            Player player(MakeFile("errors.ffconcat", list), "file.buffer_max=1 read_file.max_wait=600000");
            player.receiver->keepsSound = true;
            player.receiver->onFrame = [&](const Taken& frame) {
                if (fails && frame.number < 160 && frame.number % 20 == 10) listErrors = 5;
                if (fails) std::this_thread::sleep_for(std::chrono::milliseconds(10));
                return S_OK;
            };
            const std::vector<Taken> frames = player.PlayToEnd();
            ASSERT_EQ(frames.size(), 200);
            for (int i = 0; i < 200; ++i) EXPECT_EQ(frames[i].number, i);
            sound[fails] = player.receiver->sound;
        }
        EXPECT_TRUE(sound[0] == sound[1]);
        EXPECT_EQ(listErrors.exchange(0), 0);
    }
}

TEST(Media, AFilmOfAListThatIsLostOnAirCostsOnlyItsRest) {
    if (Player::beforeOpening) GTEST_SKIP() << "a server reads them";
    const struct {
        const char* name;
        int lost;
        bool isCutShort;    // else its disk fails
        const char* types[3];
    } cases[] = {{"its disk fails", 1, false, {"ts", "ts", "ts"}},
                 {"the first one, whose units the list has", 0, false, {"mp4", "mov", "mkv"}},
                 {"cut short", 1, true, {"mkv", "mkv", "mkv"}},
                 {"cut short, and its index is whole", 0, true, {"mov", "mov", "mov"}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::string list = "ffconcat version 1.0\n", films[3];
        for (int i = 0; i < 3; ++i) {
            const std::string name = "listed" + std::to_string(i) + "." + c.types[i];
            const char* video = "-c:v mpeg2video -g 12 -bf 2 -b:v 4M";
            const char* units = c.types[i] == std::string_view("mov") ? "-video_track_timescale 90000" : "";
            const Clip film{.name = name, .firstNumber = 100 * i, .video = video, .more = units};
            films[i] = MakeFile(name, ReadWholeFile(MakeClip(film)));
            list += "file " + std::filesystem::path(films[i]).filename().string() + "\n";
        }
        Player player(MakeFile("lost.ffconcat", list), "file.buffer_max=0.2 read_file.max_wait=100");
        player.receiver->onFrame = [&](const Taken& frame) {
            if (frame.number != 100 * c.lost + 10) return S_OK;
            if (c.isCutShort)
                std::filesystem::resize_file(films[c.lost], std::filesystem::file_size(films[c.lost]) / 2);
            else
                lostFilm = c.lost;
            return S_OK;
        };
        std::vector<int> want, others;
        for (int i = 0; i < 300; ++i)
            if (i / 100 != c.lost) want.push_back(i);
        const std::vector<Taken> frames = player.PlayToEnd();
        for (const Taken& taken : frames)
            if (taken.number >= 0 && taken.number / 100 != c.lost) others.push_back(taken.number);
        EXPECT_LT(frames.size(), 280);    // else its last picture stood for the rest of its time
        lostFilm = -1;
        EXPECT_EQ(others, want);
    }
}

TEST(Media, AFilmGoesOnWithoutTheSoundOfADiskThatDoesNotAnswer) {
    const std::string film = MakeClip({.frames = 200});
    const std::string pipe = MakeFile("dead.wav", "");
    unlink(pipe.c_str());
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_EQ(Player(film, "external_audio='" + pipe + "' read_file.max_wait=100").PlayToEnd().size(), 200u);
    close(open(pipe.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC));    // ends the opening that was left behind
    unlink(pipe.c_str());

    if (Player::beforeOpening) GTEST_SKIP() << "a server has the sound open";
    const std::string sound = MakeClip(
        {.name = "failing.wav", .frames = 0, .soundSeconds = 8, .sampleRate = 48000, .sound = "-c:a pcm_s16le"});
    Player player(film, "external_audio='" + sound + "' read_file.max_wait=600000");
    player.receiver->onFrame = [&](const Taken& frame) {
        if (frame.number == 5) SetReadable(sound, false);
        return S_OK;
    };
    EXPECT_EQ(player.PlayToEnd().size(), 200u);
    SetReadable(sound, true);
}

TEST(Media, ADiskThatIsSlowToTellTheStateOfAFilmHoldsUpNoRead) {
    const std::string path = MakeFile("state.ts", std::string(4 << 20, 'a'));
    FileInput file;
    const auto never = [] { return false; };
    ASSERT_EQ(file.Open(path, never, never), S_OK);
    file.WatchContent();
    std::string read(64 << 10, 0);
    const auto readAll = [&] {
        for (int64_t byte = 0; byte < 4 << 20; byte += std::ssize(read))
            EXPECT_EQ(file.ReadAt(byte, read.data(), static_cast<int>(read.size())), std::ssize(read));
    };
    stateTime = 100;
    statesAsked = 0;
    readAll();
    EXPECT_LT(statesAsked, 16);    // of 64 reads
    EXPECT_FALSE(file.IsOverwritten());
    std::ofstream(path) << std::string(4 << 20, 'b');
    while (!file.IsOverwritten()) readAll();
    stateTime = 0;
}

// On a disk that is well otherwise.
TEST(Media, ASectorThatCannotBeReadCostsNoMoreThanWhatLiesThere) {
    if (Player::beforeOpening) GTEST_SKIP() << "a server reads the film";
    const auto picturesFrom = [](double time, const std::string& film) {
        Player player(film);
        EXPECT_EQ(player.opened, S_OK);
        player.file->FilePosSet(time, 0);
        std::set<int> numbers;
        for (const Taken& frame : player.PlayToEnd()) numbers.insert(frame.number);
        return numbers.size();
    };
    for (const char* name : {"sector.ts", "sector.mkv", "sector.mov"}) {
        SCOPED_TRACE(name);
        const std::string film = MakeClip(
            {.name = name, .frames = 200, .video = "-c:v mpeg2video -g 5 -b:v 8M -minrate 8M", .sound = "-c:a mp2"});
        const auto size = static_cast<int64_t>(std::filesystem::file_size(film));
        badSector = size / 2 / 4096 * 4096;
        EXPECT_GE(picturesFrom(0, film), 185u);
        EXPECT_GE(picturesFrom(4.2, film), 85u);
        badSector = size / 4096 * 4096;    // the last one, where a MOV has its index
        if (name == std::string_view("sector.mov")) continue;
        EXPECT_GE(picturesFrom(0, film), 190u);
    }

    const std::string sound = MakeClip(
        {.name = "sector.wav", .frames = 0, .soundSeconds = 8, .sampleRate = 48000, .sound = "-c:a pcm_s16le"});
    badSector = 4 * 48000 * 4 / 4096 * 4096;
    Player player(MakeClip({.frames = 200}), "external_audio='" + sound + "'");
    player.receiver->keepsSound = true;
    player.receiver->onFrame = [](const Taken& frame) {
        if (frame.number < 150) std::this_thread::sleep_for(std::chrono::milliseconds(20));    // nearly as on air
        return S_OK;
    };
    EXPECT_EQ(player.PlayToEnd().size(), 200u);
    EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, 48000, 7));
}

// Each may take a second, in which the last picture stands.
TEST(Media, APartThatCannotBeReadCostsFewErrors) {
    if (Player::beforeOpening) GTEST_SKIP() << "a server reads the film";
    const std::pair<const char*, const char*> films[] = {{"sector.ts", ""}, {"sector.mkv", "-cluster_time_limit 500"}};
    for (const auto& [name, more] : films) {
        for (const int64_t bytes : {4096, 64 << 10}) {
            SCOPED_TRACE(testing::Message() << name << ", " << bytes);
            const std::string film = MakeClip({.name = name,
                                               .frames = 200,
                                               .video = "-c:v mpeg2video -g 5 -b:v 8M -minrate 8M",
                                               .sound = "-c:a mp2",
                                               .more = more});
            badSector = -1;
            Player player(film);
            ASSERT_EQ(player.opened, S_OK);
            badBytes = bytes;
            badSector = static_cast<int64_t>(std::filesystem::file_size(film)) * 5 / 8 / 4096 * 4096 + 1000;
            errorTime = 200;
            errorsOfSector = 0;
            std::set<int> numbers;
            for (const Taken& frame : player.PlayToEnd()) numbers.insert(frame.number);
            EXPECT_TRUE(numbers.contains(199));    // it goes on behind that part
            EXPECT_LE(errorsOfSector, 6);
        }
    }
    badSector = -1;
    badBytes = 4096;
    errorTime = 0;
}

TEST(Media, AFilmAndItsSoundGoOnWhenTheirDiskIsMountedAnew) {
    if (Player::beforeOpening) GTEST_SKIP() << "a server has the files open";
    const std::string film = MakeClip({.name = "share.mkv", .frames = 200, .video = "-c:v rawvideo -pix_fmt yuv420p"});
    const std::string sound =
        MakeClip({.name = "share.wav", .frames = 0, .soundSeconds = 8, .sound = "-c:a pcm_s16le"});
    Player player(film, "file.buffer_max=0.1 read_file.max_wait=10000 external_audio='" + sound + "'");
    player.receiver->keepsSound = true;
    player.receiver->onFrame = [&](const Taken& frame) {
        if (frame.number == 20)
            for (const std::string& path : {film, sound}) SetReadable(path, false, true);
        return S_OK;
    };
    EXPECT_EQ(player.PlayToEnd().size(), 200u);
    EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, 48000, 7));
}

TEST(Media, AFilmThatIsDatedInTheFutureEnds) {
    for (const char* name : {"future.mkv", "future.ts"}) {
        const std::string film = MakeClip({.name = name, .frames = 10});
        std::filesystem::last_write_time(film, std::filesystem::file_time_type::clock::now() + std::chrono::hours(24));
        EXPECT_EQ(Player(film).PlayToEnd().size(), 10) << name;
    }
}

TEST(Media, LongPicturesComeInFramesOfOrdinaryLength) {
    const std::string film = MakeClip({.name = "slides.mov",
                                       .frames = 2,
                                       .rate = 1,
                                       .rateDivisor = 12,
                                       .video = "-c:v mjpeg -q:v 2",
                                       .soundSeconds = 1,
                                       .sound = "-c:a pcm_s16le"});
    const std::vector<Taken> frames = Player(film).PlayToEnd();
    ASSERT_EQ(frames.size(), 600);
    for (int i = 0; i < 600; ++i) {
        EXPECT_EQ(frames[i].number, i / 300);
        EXPECT_EQ(frames[i].samples, 1920);
    }
    for (const Taken& frame : Player(film, "", 8.0).PlayToEnd()) EXPECT_LE(frame.end - frame.start, 10 * kSecond);
}

// An AVI tells only when they are decoded, and nothing of those that come out behind the last packet. In an MP4
// the first ones are decoded long before the film begins.
TEST(Media, ASlideShowShowsEachPictureForAsLongAsTheOthers) {
    for (const char* name : {"slides.avi", "slides.mp4"}) {
        SCOPED_TRACE(name);
        Player player(MakeClip({.name = name,
                                .frames = 8,
                                .rate = 1,
                                .rateDivisor = 12,
                                .video = "-c:v libx264 -preset ultrafast -bf 2",
                                .soundSeconds = 0}));
        EXPECT_NEAR(player.Duration(), 96, 0.001);
        const std::vector<Taken> frames = player.PlayToEnd();
        ASSERT_EQ(frames.size(), 8 * 300);
        for (int i = 0; i < 8 * 300; ++i) EXPECT_EQ(frames[i].number, i / 300);
    }
}

TEST(Media, AFilmWhosePicturesCannotBeDecodedPlaysItsSound) {
    Player player(MakeClip({.name = "noise.mp4", .more = "-bsf:v noise=amount=1"}));
    ASSERT_EQ(player.opened, S_OK);
    player.props->PropsSet(u"audio_track", u"0");    // opens its streams anew
    player.file->FilePosSet(1.5, 0);
    player.receiver->keepsSound = true;
    EXPECT_NEAR(player.PlayToEnd().size(), 63, 1);
    for (int second : {2, 3}) EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, 48000, second - 1.48)) << second;
}

// Some encoders write them between the others, and FFmpeg counts time for them.
TEST(Media, PacketsWithoutDataTakeNoTimeInAnOgg) {
    const std::string song = ReadWholeFile(MakeClip(
        {.name = "empty.ogg", .frames = 0, .soundSeconds = 4, .sound = "-c:a libvorbis -page_duration 500000"}));
    constexpr size_t kChecksum = 22, kCount = 26, kSizes = 27;
    std::string made;
    for (size_t at = 0, next = 0, number = 0; at < song.size(); at = next, ++number) {
        const size_t data = at + kSizes + static_cast<uint8_t>(song[at + kCount]);
        next = data;
        std::string page = song.substr(at, kSizes);
        for (const char size : song.substr(at + kSizes, data - at - kSizes)) {
            next += static_cast<uint8_t>(size);
            page += size;
            if (number > 1 && size != '\xFF') page.append(3, 0);    // behind the headers
        }
        page[kCount] = static_cast<char>(page.size() - kSizes);
        page += song.substr(data, next - data);
        page.replace(kChecksum, 4, 4, 0);
        const uint32_t sum = __builtin_bswap32(
            av_crc(av_crc_get_table(AV_CRC_32_IEEE), 0, reinterpret_cast<const uint8_t*>(page.data()), page.size()));
        made += page.replace(kChecksum, 4, reinterpret_cast<const char*>(&sum), 4);
    }
    Player player(MakeFile("empty.ogg", made));
    ASSERT_EQ(player.opened, S_OK);
    player.receiver->keepsSound = true;
    player.PlayToEnd();
    for (int second : {1, 2, 3}) EXPECT_TRUE(BeepsAt(player.receiver->sound, 2, 48000, second)) << second;
}

// FFmpeg finds none in such a film.
TEST(Media, AFilmWithoutKeyFramesPlaysFromItsFirstPicture) {
    for (const int count : {50, 320}) {
        const std::string film = MakeClip({.name = "keyless.swf",
                                           .frames = count,
                                           .video = "-c:v flv -g 25 -q:v 5",
                                           .sampleRate = 44100,
                                           .sound = "-c:a libmp3lame"});
        const std::vector<Taken> frames = Player(film).PlayToEnd();
        ASSERT_EQ(frames.size(), count);
        for (int i = 0; i < count; ++i) EXPECT_EQ(frames[i].number, i);
        Player sought(film);
        sought.file->FilePosSet(1.5, 0);
        sought.Start();
        EXPECT_EQ(sought.receiver->WaitFor(1).number, 37);
    }
}

// FFmpeg guesses it from the bit rate of the beginning, or not at all.
TEST(Media, SoundWhoseHeaderTellsNoLengthHasItsOwn) {
    const auto make = [](const char* name, const char* sound, double seconds = 6, int channels = 2) {
        return MakeClip({.name = name, .frames = 0, .soundSeconds = seconds, .channels = channels, .sound = sound});
    };
    EXPECT_NEAR(Player(make("length.aac", "-c:a aac")).Duration(), 6.037, 0.001);
    EXPECT_NEAR(Player(make("length.latm", "-c:a aac")).Duration(), 6.037, 0.001);
    const std::string whole = ReadWholeFile(make("whole.flac", "-c:a flac"));
    Player headless(MakeFile("headless.flac", whole.substr(whole.find("\xFF\xF8", 42))));
    EXPECT_NEAR(headless.Duration(), 6, 0.001);
    EXPECT_EQ(headless.PlayToEnd().back().end, 6 * kSecond);

    // As through a pipe. Its second half takes next to no room.
    const char* noise =
        "-f lavfi -i anoisesrc=d=45:a=0.9:r=48000 -filter_complex "
        "'[1]pan=7.1|c0=c0|c1=c0|c2=c0|c3=c0|c4=c0|c5=c0|c6=c0|c7=c0[n];[n][0]concat=v=0:a=1' "
        "-c:a flac -compression_level 0";
    std::string film = ReadWholeFile(make("length.flac", noise, 45, 8));
    film[21] &= 0xF0;
    film.replace(22, 4, 4, 0);
    EXPECT_NEAR(Player(MakeFile("length.flac", film)).Duration(), 90, 0.001);
}

TEST(Media, ImpossibleTimesDoNotMakeAFileLonger) {
    // One picture is to be shown after an hour, in a file that says how long it is.
    std::string film = ReadWholeFile(MakeClip({.name = "times.mov", .frames = 40, .soundSeconds = 0}));
    const size_t offsets = film.rfind("ctts");
    ASSERT_NE(offsets, film.npos);
    film[offsets + 12 + 8 * 5 + 4] = 0x03;
    EXPECT_LT(Player(MakeFile("times.mov", film)).PlayToEnd().back().end, 3 * kSecond);

    // Again and again, the sound's clock is 3 s behind for some packets.
    const std::string stream = MakeClip(
        {.name = "behind.ts", .frames = 200, .sound = "-c:a mp2", .more = "-pes_payload_size 0 -output_ts_offset 10"});
    std::string bytes = ReadWholeFile(stream);
    int packets = 0;
    for (size_t at = 0; (at = bytes.find(std::string("\0\0\1\xC0", 4), at + 1)) != bytes.npos;)
        if (++packets % 40 >= 30) bytes[at + 11] = static_cast<char>(bytes[at + 11] - 16);
    ASSERT_GT(packets, 200);
    EXPECT_LT(Player(MakeFile("behind.ts", bytes)).PlayToEnd().back().end, 9 * kSecond);
}

// After some seeks a decoder with more threads takes over, at the next picture where that changes nothing.
TEST(Media, AFilmWhosePicturesShouldStandForHoursIsMended) {
    std::string film =
        ReadWholeFile(MakeClip({.name = "xvid.avi", .video = "-c:v mpeg4 -g 50 -q:v 2", .sound = "-c:a pcm_s16le"}));
    const uint32_t unit[] = {10080, 1};    // seconds for each picture
    film.replace(film.find("vids") + 20, sizeof unit, reinterpret_cast<const char*>(unit), sizeof unit);
    Player player(MakeFile("hours.avi", film));
    ASSERT_EQ(player.opened, S_OK);
    EXPECT_NEAR(player.Duration(), 4, 0.001);
    player.file->FilePosSet(2.2, 0);
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 45);
    EXPECT_EQ(frames[0].number, 55);
    EXPECT_EQ(frames[44].end, 4 * kSecond);
}

TEST(Media, PicturesStayTheSameWhenTheDecoderIsExchanged) {
    const std::string x264 = "-c:v libx264 -preset veryfast -pix_fmt yuv420p -g 12 -bf 2";
    const Clip clips[] = {{.name = "closed.mp4", .video = x264},
                          {.name = "closed.ts", .video = x264},
                          {.name = "open.mp4", .video = x264 + " -x264-params open-gop=1"},
                          {.name = "intra.mov", .video = "-c:v prores"}};
    for (const Clip& clip : clips) {
        Player player(MakeClip(clip));
        player.Start();
        player.receiver->WaitForEnd();
        for (int first : {70, 5, 40, 30, 17}) {
            player.receiver->Forget();
            player.file->FilePosSet(first / 25.0, 0);
            player.receiver->WaitForEnd();
            const std::vector<Taken> frames = player.receiver->Frames();
            ASSERT_EQ(frames.size(), 100 - first) << clip.name;
            for (int i = first; i < 100; ++i) ASSERT_EQ(frames[i - first].number, i) << clip.name;
        }
    }
}

// The film is slow and dear to decode, so the reader is soon ahead of the clock and waits for its decoder.
TEST(Media, NoPictureIsLostOrDoubledWhenANewDecoderGoesBack) {
    const std::string film = MakeClip({.name = "one-group.mp4",
                                       .video = "-c:v libx264 -preset veryfast -pix_fmt yuv420p -g 250 -bf 3 -crf 10 "
                                                "-sc_threshold 0 -vf noise=alls=20:allf=t,setpts=10*PTS -r 2.5"});
    for (int first : {0, 9}) {
        Player player(film);
        player.file->FilePosSet(first / 2.5, 0);
        const std::vector<Taken> frames = player.PlayToEnd();
        ASSERT_GE(frames.size(), 100 - first);
        for (int i = first; i < 100; ++i) ASSERT_EQ(frames[i - first].number, i);
    }
}

// A feed that is switched over may begin with what overlaps its last picture.
TEST(PictureTimeline, KeepsUpWithFasterPicturesBehindAnOverlap) {
    for (const int rate : {25, 30, 50, 100}) {
        MediaStream stream;
        stream.rate = {25, 1};
        stream.timeBase = {1, 90000};
        PictureTimeline timeline;
        timeline.Open(&stream, true);
        Span span;
        for (int i = 0; i < 100; ++i) {
            const int64_t time = i < 20 ? i * kSecond / 25 : 19 * kSecond / 25 + (i - 20) * kSecond / rate;
            timeline.Put({MakePicture(), time}, 0);
            while (timeline.Next(&span)) {
            }
        }
        EXPECT_EQ(span.rate.num, rate);
        EXPECT_NEAR(double(span.end - span.start), double(kSecond) / rate, 1);
        EXPECT_LE(span.end, 19 * kSecond / 25 + 79 * kSecond / rate + kSecond / 25) << "later than the sound";
    }
}

// Its pictures stand for two and three fields in turn. In pieces they would look like one of television.
TEST(PictureTimeline, KeepsThePicturesOfATelecinedFeedWhole) {
    MediaStream stream;
    stream.rate = {30000, 1001};
    stream.timeBase = {1, 90000};
    PictureTimeline timeline;
    timeline.Open(&stream, true);
    int spans = 0;
    for (int i = 0; i <= 100; ++i) {
        timeline.Put({MakePicture(), FromStreamTime((i * 5 / 2) * 3003 / 2, stream.timeBase)}, 0);
        for (Span span; timeline.Next(&span);) ++spans;
    }
    EXPECT_EQ(spans, 100);
}

// By chance some of its pictures follow each other as in a film of another rate.
TEST(PictureTimeline, KeepsTheRateOfAFilmWithUnevenTimes) {
    MediaStream stream;
    stream.rate = {30, 1};
    stream.timeBase = {1, 90000};
    PictureTimeline timeline;
    timeline.Open(&stream);
    constexpr int64_t kSteps[] = {335, 345, 350, 352, 356, 333, 333, 331, 322, 317, 315, 311};    // 0.1 ms
    int64_t time = 0;
    for (int i = 0; i < 120; ++i) {
        timeline.Put({MakePicture(), time}, 0);
        time += kSteps[i % std::size(kSteps)] * 1000;
        for (Span span; timeline.Next(&span);) ASSERT_EQ(av_q2d(span.rate), 30) << i;
    }
}

// An opening that hangs is left behind, and may go on when its reader is long gone.
TEST(ReaderOptions, OutliveTheirTree) {
    auto tree = std::make_unique<PropertyTree>();
    ReaderOptions options(*tree);
    options.Replace("::threads=3");
    tree.reset();
    EXPECT_EQ(options.FFmpegOptions(), (ReaderOptions::Pairs{{"threads", "3"}}));
    EXPECT_FALSE(options.ToList().own.empty());
}

TEST(DecoderThreads, GrowOnlyWhenTheReaderWaitsAndOnlyAtACleanStart) {
    using namespace std::chrono_literals;
    if (ParallelThreads() <= 2) GTEST_SKIP() << "there are no more cores";
    MediaStream stream;
    stream.rate = {25, 1};
    stream.codec.reset(avcodec_parameters_alloc());
    stream.codec->codec_id = AV_CODEC_ID_H264;
    stream.codec->width = 1920;
    stream.codec->height = 1080;
    std::optional<DecoderThreads> threads(std::in_place, stream);
    using enum DecoderThreads::Growth;
    auto growsAt = [&](std::initializer_list<uint8_t> unitTypes) {
        std::vector<uint8_t> bytes;
        for (uint8_t type : unitTypes) bytes.insert(bytes.end(), {0, 0, 1, type, 0xFF});
        const PacketPtr packet(av_packet_alloc());
        packet->data = bytes.data();
        packet->size = static_cast<int>(bytes.size());
        packet->pts = 0;
        packet->flags = AV_PKT_FLAG_KEY;
        return threads->GrowsAt(*packet);
    };
    DecoderThreads::Clock::time_point now;
    auto show = [&](int pictures, std::chrono::milliseconds each, std::chrono::milliseconds waited) {
        for (int i = 0; i < pictures; ++i) {
            threads->NoteWait(waited);
            threads->NotePicture(now += each);
        }
    };
    show(25, 70ms, 65ms);    // a crowded start,
    show(25, 10ms, 10ms);    // which is made up for
    EXPECT_EQ(growsAt({7, 8, 5}), None);
    show(30, 40ms, 10ms);
    EXPECT_EQ(growsAt({7, 8, 5}), None);
    EXPECT_EQ(threads->Chosen().count, 2);
    show(30, 10ms, 9ms);                       // faster than the clock
    EXPECT_EQ(growsAt({7, 8, 6, 1}), None);    // pictures behind it may refer to those before
    EXPECT_EQ(growsAt({5}), None);             // its parameters came in an earlier packet
    EXPECT_EQ(growsAt({9, 7, 8, 5}), AtThisPacket);
    EXPECT_GT(threads->Chosen().count, 2);
    EXPECT_EQ(growsAt({7, 8, 5}), None);

    threads.emplace(stream);    // a machine that stays too slow
    show(130, 50ms, 45ms);
    EXPECT_EQ(growsAt({7, 8, 5}), AtThisPacket);

    for (int packets : {20, 40}) {    // within the first group of pictures, while that is short to decode again
        threads.emplace(stream);
        for (int i = 0; i < packets; ++i) growsAt({uint8_t(i == 0 ? 5 : 1)});
        show(20, 10ms, 9ms);
        EXPECT_EQ(threads->MayGoBack(), packets == 20);
        EXPECT_EQ(growsAt({1}), packets == 20 ? AtFirstPacket : None);
    }
}

}    // namespace
}    // namespace nolvaret
