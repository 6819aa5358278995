// What is heard after a seek: the very samples that a straight play has there.
#include <gtest/gtest.h>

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
    };
    for (const Clip& film : films) {
        SCOPED_TRACE(film.name);
        Player player(MakeClip(film));
        ASSERT_EQ(player.opened, S_OK);
        player.receiver->keepsSound = true;
        player.PlayToEnd();
        const std::vector<int16_t> straight = std::exchange(player.receiver->sound, {});
        for (double position : {0.0, 0.04, 1.0, 3.12}) {
            Player fresh(MakeClip(film));    // as an item with an in point
            for (Player* each : {&player, &fresh}) {
                each->receiver->Forget();
                each->receiver->sound.clear();
                each->receiver->keepsSound = true;
                each->file->FilePosSet(position, 0);
                each->Start();
                each->receiver->WaitForEnd();
                const std::vector<int16_t>& sound = each->receiver->sound;
                const size_t from = std::lround(position * film.sampleRate);
                ASSERT_EQ(sound.size() + from, straight.size()) << position;
                int worst = 0;
                for (size_t i = 0; i < sound.size(); ++i)
                    worst = std::max(worst, std::abs(sound[i] - straight[from + i]));
                EXPECT_LT(worst, 100) << "from " << position;
            }
        }
    }
}

}    // namespace
}    // namespace nolvaret
