// Small films that tell what is wrong with them: every picture carries its number, and every second begins with a beep.
#pragma once
#include <nolvaret/Frames.h>

#include <ostream>
#include <string>

namespace nolvaret {

struct Clip {
    std::string name = "clip.mp4";     // its ending decides the container
    int frames = 100;                  // 0: no pictures
    int firstNumber = 0;               // in the first picture
    int rate = 25, rateDivisor = 1;    // pictures per second: 30000 / 1001
    int width = 320, height = 192;
    std::string video = "-c:v libx264 -preset ultrafast -g 50 -bf 2 -pix_fmt yuv420p";
    double soundSeconds = -1;    // as long as the pictures; 0: no sound
    int sampleRate = 48000, channels = 2;
    std::string sound = "-c:a aac";
    std::string more = "";    // other arguments for the tool, before the name
};

// What test reports call a film.
inline void PrintTo(const Clip& clip, std::ostream* out) { *out << clip.name; }

// The path of the film. It is made when it isn't there yet; films stay, because each test runs in a process of its own.
std::string MakeClip(const Clip& clip);
// A file with that content, such as a damaged copy of a film. It goes when the test's process ends.
std::string MakeFile(const std::string& name, const std::string& content);
std::string ReadWholeFile(const std::string& path);

// The number in a picture; -1 when it can't be read, -2 without a picture.
int NumberOf(IZFrame* frame);

// The loudness that a beep has in each channel, for 16 bits.
constexpr int BeepLevel(int channel) { return 6000 + 1500 * channel; }

}    // namespace nolvaret
