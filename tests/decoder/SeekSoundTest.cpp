// What is heard after a seek: the very samples that a straight play has there.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "tests/decoder/Player.h"
#include "tests/media/Clips.h"

namespace nolvaret {
namespace {

// Two rising tones that never repeat, so that a shift by one sample shows. Without B-frames the sound's run-in lies
// before the first picture.
Clip Film(const char* name, const std::string& sound, int sampleRate = 48000, const std::string& more = "") {
    const std::string tones = "-af \"aeval=0.3*sin(2*PI*t*(300+40*t))+0.2*sin(2*PI*t*(900+70*t)):c=same\" ";
    return {.name = name,
            .video = "-c:v libx264 -preset ultrafast -g 50 -bf 0 -pix_fmt yuv420p",
            .sampleRate = sampleRate,
            .channels = 1,
            .sound = tones + sound,
            .more = more};
}

Clip SoundOnly(const char* name, const std::string& sound, int sampleRate = 48000) {
    Clip clip = Film(name, sound, sampleRate);
    // Without pictures the sound needs a length of its own; 4 s leave something to hear behind the
    // latest position, 3.12.
    clip.frames = 0;
    clip.soundSeconds = 4;
    return clip;
}

TEST(Seek, IsFollowedByTheSamplesOfAStraightPlay) {
    const Clip films[] = {
        Film("aac.mp4", "-c:a aac"),
        Film("aac.flv", "-c:a aac", 44100),
        Film("aac.mkv", "-c:a aac"),
        Film("opus.mkv", "-c:a libopus"),
        Film("mp3.mkv", "-c:a libmp3lame", 44100),
        Film("late-pictures.mkv", "-c:a flac", 48000, "-vf setpts=PTS+0.072/TB -vsync passthrough"),
        Film("film.wmv", "-c:a wmav2", 44100, "-c:v wmv2"),
        Film("film.ts", "-c:a mp2", 44100),
        Film("reordered.nut", "-c:a mp2", 48000, "-bf 2"),
        SoundOnly("ima.wav", "-c:a adpcm_ima_wav"),
        SoundOnly("ms.wav", "-c:a adpcm_ms", 44100),
        SoundOnly("g722.wav", "-c:a g722", 16000),
    };
    for (const Clip& film : films) {
        SCOPED_TRACE(film.name);
        Player player(MakeClip(film));
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->keepsSound = true;
        player.PlayToEnd();
        // Takes the reference out and leaves the receiver's own sound empty for the next play.
        const std::vector<int16_t> straight = std::exchange(player.receiver->sound, {});
        for (double position : {0.0, 0.04, 1.0, 3.12}) {
            Player fresh(MakeClip(film));    // as an item with an in point
            for (Player* each : {&player, &fresh}) {
                // The end of the play before is still counted, and without Forget WaitForEnd would
                // return at once.
                each->receiver->Forget();
                each->receiver->sound.clear();
                each->receiver->keepsSound = true;
                each->file->FilePosSet(position, 0);
                each->Start();
                each->receiver->WaitForEnd();
                const std::vector<int16_t>& sound = each->receiver->sound;
                // There is one channel, so a sample is an index: 3.12 s at 44100 Hz is 137592.
                // Rounding matters, because the product of doubles can fall just short of a whole
                // number.
                const size_t from = std::lround(position * film.sampleRate);
                // What came after the seek and what lies before it must make up the whole, to the
                // sample.
                ASSERT_EQ(sound.size() + from, straight.size()) << position;
                // Lossy sound may differ a little after a new start, but a shift by one sample
                // moves these tones by more than 200 of 32767 where they are steep.
                int worst = 0;
                for (size_t i = 0; i < sound.size(); ++i)
                    worst = std::max(worst, std::abs(sound[i] - straight[from + i]));
                EXPECT_LT(worst, 200) << "from " << position;
            }
        }
    }
}

// Its index comes last. A recording doesn't tell its length either, a copy does.
TEST(Seek, FindsItsPlaceInAnMxfFilmThatIsNotYetWhole) {
    // 30 Mbit/s at 25 pictures a second are 1200000 bits for each, which is also the size of the
    // rate buffer: the pictures get one constant size, as D-10 wants it.
    const std::string imx =
        "-s 720x576 -pix_fmt yuv422p -c:v mpeg2video -g 1 -flags +ildct+low_delay -dc 10 -intra_vlc 1 "
        "-non_linear_quant 1 -ps 1 -qmin 1 -qmax 3 -minrate 30M -maxrate 30M -b:v 30M -bufsize 1200000 "
        "-rc_init_occupancy 1200000 "
        "-rc_max_vbv_use 1 -rc_min_vbv_use 1";
    struct {
        const char* name;
        // A lone hyphen sends the film through a pipe, so the muxer can't return to the header to
        // write the length. The entry without it is written as a plain file and cut afterwards
        // like the others.
        std::string video, more;
    } films[] = {
        {"recording.mxf", "-c:v mpeg2video -g 12 -bf 2", "-f mxf - >"},
        {"copy.mxf", "-c:v mpeg2video -g 12 -bf 2", ""},
        {"imx.mxf", imx, "-f mxf_d10 - >"},
        {"h264.mxf", "-c:v libx264 -preset ultrafast -g 25 -bf 2 -pix_fmt yuv420p", "-f mxf - >"},
    };
    for (const auto& [name, video, more] : films) {
        SCOPED_TRACE(name);
        Clip clip = Film(name, "-c:a pcm_s16le", 48000, more);
        clip.video = video;
        clip.channels = 2;
        const std::string film = ReadWholeFile(MakeClip(clip));
        // The cut at 80 percent takes away the index at the end and leaves about 3.2 s of 4, which
        // is what Duration has to tell.
        Player player(MakeFile(name, film.substr(0, film.size() * 8 / 10)));
        ASSERT_EQ(player.opened, S_OK);
        EXPECT_NEAR(player.Duration(), 3.2, 0.2);
        player.receiver->keepsSound = true;
        // 75 pictures are 3 s, a little less than what is left, so the exact place of the cut
        // doesn't matter.
        const size_t most = 75;
        ASSERT_GE(player.PlayToEnd().size(), most);
        const std::vector<int16_t> straight = std::exchange(player.receiver->sound, {});
        for (int from : {60, 30, 0, 31}) {
            player.receiver->Forget();
            player.receiver->sound.clear();
            player.file->FilePosSet(from * 0.04, 0);
            const std::vector<Taken> frames = player.PlayToEnd();
            ASSERT_GE(frames.size(), most - from);
            for (size_t i = 0; i < most - from; ++i) EXPECT_EQ(frames[i].number, from + int(i));
            const std::vector<int16_t>& sound = player.receiver->sound;
            // 3840 values are the sound of one picture: 48000 / 25 = 1920 samples in two channels.
            // From picture 60 on, 15 * 3840 = 57600 must come, and as PCM they have to match
            // exactly.
            ASSERT_GE(sound.size(), (most - from) * 3840);
            EXPECT_TRUE(std::equal(sound.begin(), sound.begin() + (most - from) * 3840, straight.begin() + from * 3840))
                << from;
        }
    }
}

}    // namespace
}    // namespace nolvaret
