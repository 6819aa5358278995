// Whole films through the reader: every picture once, at its time, with its sound.
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <set>

#include "tests/decoder/Player.h"
#include "tests/media/Clips.h"

namespace nolvaret {
namespace {

TEST(Playback, EveryPictureOnceWithItsSound) {
    Player player(MakeClip({.rate = 30000, .rateDivisor = 1001}));
    ASSERT_EQ(player.opened, S_OK);
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 100);
    for (int i = 0; i < 100; ++i) {
        EXPECT_EQ(frames[i].number, i);
        EXPECT_NEAR(frames[i].start, i * 1001 * kSecond / 30000.0, 1);
        EXPECT_EQ(frames[i].end, i < 99 ? frames[i + 1].start : frames[i].end);
        // A picture lasts 48000 * 1001 / 30000 = 1601.6 samples, so the counts go in rounds of
        // five: twice 1601 and three times 1602 make 8008, which is five pictures exactly.
        EXPECT_EQ(frames[i].samples, i % 5 == 0 || i % 5 == 2 ? 1601 : 1602) << i;
        EXPECT_EQ(frames[i].IsBreak(), i == 0);
        EXPECT_EQ(!!(frames[i].flags & eZFF_Last), i == 99);
    }
    EXPECT_EQ(player.receiver->Ends(), 1);
}

const char* const kMpeg2 = "-c:v mpeg2video -g 12 -bf 2 -b:v 4M -maxrate 4M -bufsize 1M -flags +ildct+ilme -top 1";
// What an entry leaves out keeps the default of Clip; both tests of Formats run with each entry.
const Clip kFormats[] = {
    {.name = "long-gop.mp4", .video = "-c:v libx264 -preset ultrafast -g 250 -bf 3 -pix_fmt yuv420p"},
    {.name = "open-gop.ts", .video = "-c:v libx264 -preset ultrafast -x264-params open-gop=1:keyint=24:bframes=3"},
    {.name = "interlaced.ts", .video = kMpeg2, .sound = "-c:a mp2"},
    {.name = "50p.mkv", .rate = 50},
    {.name = "opus.mkv", .video = "-c:v libx264 -preset ultrafast -bf 0 -pix_fmt yuv420p", .sound = "-c:a libopus"},
    {.name = "film.mkv", .rate = 24000, .rateDivisor = 1001, .sampleRate = 44100, .sound = "-c:a flac"},
    {.name = "prores.mov", .video = "-c:v prores_ks", .sound = "-c:a pcm_s24le"},
    {.name = "dnxhr.mxf",
     .width = 1280,
     .height = 720,
     .video = "-c:v dnxhd -profile:v dnxhr_lb",
     .sound = "-c:a pcm_s16le"},
    {.name = "reordered.mxf",
     .video = "-c:v libx264 -preset ultrafast -g 50 -bf 3 -pix_fmt yuv420p",
     .sound = "-c:a pcm_s16le"},
    {.name = "unfinished.mkv", .more = "-live 1"},
    {.name = "later.mkv", .more = "-output_ts_offset 5"},
    {.name = "later.mp4", .more = "-output_ts_offset 5"},
    {.name = "xvid.avi", .video = "-c:v mpeg4 -g 100 -q:v 2", .sound = "-c:a pcm_s16le"},
    {.name = "reordered.avi", .video = "-c:v mpeg4 -g 50 -bf 2 -q:v 2", .sound = "-c:a pcm_s16le"},
    // Its encoder was behind by one picture, and soon by another one.
    {.name = "behind.avi",
     .video = "-c:v mpeg4 -g 50 -bf 2 -q:v 2 -bsf:v 'setts=ts=TS+gt(N\\,0)+gt(N\\,2)'",
     .sound = "-c:a pcm_s16le"},
    {.name = "h264.avi",
     .video = "-c:v libx264 -preset ultrafast -g 50 -bf 3 -pix_fmt yuv420p",
     .sound = "-c:a pcm_s16le"},
    {.name = "hevc.mp4", .video = "-c:v libx265 -preset ultrafast -x265-params log-level=error:keyint=60"},
    {.name = "program.mpg", .video = kMpeg2, .sound = "-c:a ac3"},
    {.name = "few-times.mpg", .frames = 200, .video = "-c:v mpeg2video -g 15 -bf 2 -q:v 31", .sound = "-c:a mp2"},
    {.name = "raw.h264", .video = "-c:v libx264 -preset ultrafast -g 25 -bf 2 -pix_fmt yuv420p", .soundSeconds = 0},
    {.name = "raw.m2v", .video = kMpeg2, .soundSeconds = 0},
    {.name = "raw.mjpeg", .width = 1280, .height = 720, .video = "-vf setsar=1 -c:v mjpeg -q:v 2", .soundSeconds = 0},
};

class Formats : public testing::TestWithParam<Clip> {};
// GoogleTest takes letters, digits and underscores in these names and wants each name once, so
// films must still differ when their dots and hyphens are replaced, as later_mkv and later_mp4 do.
INSTANTIATE_TEST_SUITE_P(All, Formats, testing::ValuesIn(kFormats), [](auto& info) {
    std::string name = info.param.name;
    for (char& c : name) c = isalnum(c) ? c : '_';
    return name;
});

TEST_P(Formats, PlaysWholeWithSoundInPlace) {
    const Clip& clip = GetParam();
    Player player(MakeClip(clip));
    ASSERT_EQ(player.opened, S_OK);
    player.receiver->keepsSound = true;
    // The length is read here before playing and once more after it. The first may be off by 0.01
    // s, while the second has to fit the pictures that came to 0.0001 s.
    const double duration = double(kSecond) * clip.rateDivisor / clip.rate, told = player.Duration();
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), clip.frames);
    EXPECT_NEAR(told, clip.frames * duration / kSecond, 0.01);    // Matroska counts milliseconds
    EXPECT_NEAR(player.Duration(), clip.frames * duration / kSecond, 0.0001);
    for (int i = 0; i < clip.frames; ++i) {
        ASSERT_EQ(frames[i].number, i);
        ASSERT_NEAR(frames[i].start, i * duration, 2) << i;
    }
    const std::vector<int16_t>& sound = player.receiver->sound;
    for (int second = 1; second < clip.frames * duration / kSecond - 0.1 && !sound.empty(); ++second) {
        // Looks for the first loud sample from 0.3 s before each full second; it has to lie within
        // 3 ms of that second. Samples are interleaved in pairs, hence the factor 2: at 48000 Hz
        // the search for second 1 begins near pair 33600, index 67200. Without sound the loop
        // doesn't run.
        size_t i = size_t((second - 0.3) * clip.sampleRate) * 2;
        while (i < sound.size() && std::abs(sound[i]) < 2500) i += 2;
        EXPECT_NEAR(double(i / 2) / clip.sampleRate, second, 0.003);
    }
}

TEST_P(Formats, ShowsExactlyThePictureOfAPosition) {
    const Clip& clip = GetParam();
    Player player(MakeClip(clip));
    ASSERT_EQ(player.opened, S_OK);
    player.Start();
    player.receiver->WaitFor(1);    // marked as a break too
    // A fixed seed gives the same positions in each run.
    std::mt19937 random(7);
    const double duration = double(clip.rateDivisor) / clip.rate;
    for (int i = 0; i < 40; ++i) {
        const int number = static_cast<int>(random() % clip.frames);
        // Half a millisecond early, exactly at the start, and 80 percent into the picture all have
        // to show the same one: for number 10 at 25 a second these are 0.3995, 0.4 and 0.432.
        const double inFrame = i % 3 == 0 ? -0.0005 : i % 3 == 1 ? 0.0 : 0.8 * duration;
        // Has to come before the seek, or it could drop frames of the new position.
        player.receiver->Forget();
        // The frame that is shown next comes from here.
        std::vector<Taken> frames;
        player.file->FilePosSet(number * duration + inFrame, i % 2);
        for (size_t count = 1;; ++count) {
            const Taken taken = player.receiver->WaitFor(count);
            // Frames from before the seek may still arrive; the first one marked as a break is the
            // first of the new position.
            if (!taken.IsBreak()) continue;
            ASSERT_EQ(taken.number, number) << "position " << number * duration + inFrame;
            if (number < clip.frames - 1) {
                ASSERT_EQ(player.receiver->WaitFor(count + 1).number, number + 1);
            }
            break;
        }
    }
}

// Copies the bytes of a frame into a string, so that pictures compare with ==. The tests wrap that
// in EXPECT_TRUE, which doesn't print all the pixels when they differ.
std::string PixelsOf(IUnknown* frame) {
    int32_t size = 0;
    uint8_t* pixels = nullptr;
    QueryFor<IZFFrame_I>(frame)->FrameVideoGetBytes(&size, &pixels);
    return {pixels, pixels + size};
}

// Such films have no key frames: their pictures are renewed part by part.
TEST(Playback, APictureIsWholeBehindAPositionAndInFastPlay) {
    const std::string video = "-c:v libx264 -preset ultrafast -pix_fmt yuv420p -g 25 -x264-params intra-refresh=1 -bf ";
    for (const Clip& clip :
         {Clip{.name = "refresh.mp4", .video = video + "0"}, {.name = "refresh.ts", .video = video + "2"}}) {
        Player inARow(MakeClip(clip)), player(MakeClip(clip));
        inARow.receiver->keepsFrames = true;
        const std::vector<Taken> frames = inARow.PlayToEnd();
        ASSERT_EQ(frames.size(), 100);
        // The jumps go both ways, and most of them land inside a round of 25 pictures, where
        // decoding has to begin earlier for the picture to be whole.
        for (int number : {99, 30, 47, 60, 26, 75, 52}) {
            ComPtr<IZFrame> frame;
            ASSERT_EQ(player.file->FileFrameGet(number / 25.0, 0, frame.Put()), S_OK);
            EXPECT_TRUE(PixelsOf(frame.Get()) == PixelsOf(frames[number].frame.Get())) << clip.name << " " << number;
        }
        for (double rate : {8, -8}) {
            Player fast(MakeClip(clip), {}, rate);
            fast.receiver->keepsFrames = true;
            fast.file->FilePosSet(rate < 0 ? -1 : 0, 0);
            std::set<int> numbers;
            for (const Taken& taken : fast.PlayToEnd()) {
                // The number is an index into the straight play below, so a negative one has to
                // end the test here.
                ASSERT_GE(taken.number, 0) << clip.name << " " << rate;
                numbers.insert(taken.number);
                EXPECT_TRUE(PixelsOf(taken.frame.Get()) == PixelsOf(frames[taken.number].frame.Get()))
                    << clip.name << " " << rate << " " << taken.number;
            }
            // Fast play may leave pictures out, but one picture standing all the time is not
            // enough.
            EXPECT_GE(numbers.size(), 2) << clip.name << " " << rate;
        }
    }
}

// A decoder takes zeros for parts of a picture, and finds nothing wrong or conceals them.
TEST(Playback, OfAPictureWithAHoleNothingIsShown) {
    const char* h264 = "-c:v libx264 -preset veryfast -sc_threshold 0 -slices 4";
    const char* hevc = "-c:v libx265 -preset ultrafast -x265-params log-level=error:keyint=50:scenecut=0";
    const std::pair<const char*, const char*> films[] = {
        {"hole.mp4", h264}, {"hole.mkv", h264}, {"hole.avi", h264},
        {"hevc.mp4", hevc}, {"hevc.mkv", hevc}, {"mpeg2.mkv", "-c:v mpeg2video -sc_threshold 1000000000"}};
    for (const auto& [name, codec] : films) {
        SCOPED_TRACE(name);
        // At 8 Mbit/s and 25 pictures a second a picture takes about 40 KB, so 4096 zeros are a
        // small part of one. A fifth of the way in lies before the key picture at 50.
        const std::string video = std::string("-vf noise=alls=40:allf=t -g 50 -b:v 8M ") + codec;
        const std::string film = MakeClip({.name = name, .video = video, .soundSeconds = 0});
        std::string damaged = ReadWholeFile(film);
        // Overwrites in place: the size stays the same, so positions noted elsewhere in the file
        // still hold.
        damaged.replace(damaged.size() / 5, 4096, 4096, 0);
        Player player(film), onBadDisk(MakeFile(name, damaged));
        player.receiver->keepsFrames = onBadDisk.receiver->keepsFrames = true;
        const std::vector<Taken> whole = player.PlayToEnd(), frames = onBadDisk.PlayToEnd();
        ASSERT_EQ(frames.back().end, whole.back().end);
        int last = 0;
        for (const Taken& frame : frames) {
            // The number of the picture that belongs at this time. The millisecond is added
            // because rounded start times can lie a little early: 1.999 s still gives 50.
            const int number = frame.number, at = static_cast<int>((frame.start + kMillisecond) / (kSecond / 25));
            // Up to the key picture at 50 an earlier picture may stand in for damaged ones, but
            // never a later one; from 50 on each time has its own picture again.
            ASSERT_TRUE(at < 50 ? number >= 0 && number <= at : number == at) << at << " " << number;
            EXPECT_TRUE(PixelsOf(frame.frame.Get()) == PixelsOf(whole[number].frame.Get())) << at;
            if (at < 50) last = number;
        }
        // An older picture must still stand at 49, which shows that the hole was noticed and that
        // what depends on it was held back.
        EXPECT_LT(last, 49);
    }
}

// Films of this kind have zeros behind their headers, in each picture.
TEST(Playback, FillerIsNoHole) {
    const char* video = "-pix_fmt yuv422p10le -c:v libx264 -avcintra-class 100";
    Player player(
        MakeClip({.name = "padded.mkv", .frames = 10, .rate = 50, .width = 1280, .height = 720, .video = video}));
    const std::vector<Taken> frames = player.PlayToEnd();
    // Zeros taken for a hole would cost pictures; here all ten have to come, with number 9 as the
    // last.
    ASSERT_EQ(frames.size(), 10);
    EXPECT_EQ(frames.back().number, 9);
}

}    // namespace
}    // namespace nolvaret
