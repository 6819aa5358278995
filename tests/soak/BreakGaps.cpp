// How evenly frames leave while a long-GOP 1080p film goes into breaks and back, in real time. break_gaps [PASSES]
#include <chrono>
#include <cstdio>

#include "tests/playlist/PictureRuns.h"

using namespace nolvaret;

// Plays frames 0 to 99 of a film in a loop, with breaks that show frames 120 to 144 of the same
// film, and measures the wall-clock time between frames. The listener keeps the longest gap at a
// switch and elsewhere, apart. The exit code is 1 if a gap at a switch is over two frames, 80 ms.
int main(int argc, char** argv) {
    constexpr double kFrame = 40;    // ms
    const int passes = argc > 1 ? std::atoi(argv[1]) : 3;
    const std::string film = MakeClip({.name = "hd.mp4",
                                       .frames = 150,
                                       .width = 1920,
                                       .height = 1080,
                                       .video = "-c:v libx264 -preset veryfast -g 150 -bf 3 -pix_fmt yuv420p"});
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("active_frc", "1");
    list.Set("loop", "true");
    const ComPtr<IZBreaks> breaks = list.Add(film, Pictures(0, 99)).As<IZBreaks>();
    for (double time : {0.0, 1.5, 1.5, 3.0, 4.0})
        breaks->BreaksAdd(time, nullptr, BStr(film), BStr(Pictures(120, 144)), nullptr);

    double longest[2] = {};    // within a stretch, and at a switch
    auto last = std::chrono::steady_clock::now();
    list.listener->onFrame = [&, seen = 0, before = -1](const Record::Entry& frame) mutable {
        const auto now = std::chrono::steady_clock::now();
        const double gap = std::chrono::duration<double, std::milli>(now - std::exchange(last, now)).count();
        // A number that doesn't follow the last is a switch: 120 after 99 counts as one, 121 after
        // 120 doesn't.
        double& kind = longest[frame.number != std::exchange(before, frame.number) + 1];
        // The first ten frames are left out, as playback is still starting.
        if (++seen > 10) kind = std::max(kind, gap);
    };
    list.Start();
    list.record.WaitForEvent("break-done", 5 * passes);
    list.Close();
    std::printf("%s\nthe latest frame: %.1f ms late at a switch, %.1f ms elsewhere\n", list.Runs().c_str(),
                longest[1] - kFrame, longest[0] - kFrame);
    return longest[1] > 2 * kFrame;
}
