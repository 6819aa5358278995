// Films of two seconds for lists: with long groups of pictures, interlaced, and without sound.
#pragma once
#include <array>
#include <string>

#include "tests/media/Clips.h"

namespace nolvaret {

constexpr int kFrames = 50;

inline const std::array<std::string, 3>& ShortFilms() {
    static const std::array<std::string, 3> films = {
        MakeClip({.frames = kFrames}),
        MakeClip(
            {.name = "ip.ts", .frames = kFrames, .video = "-c:v mpeg2video -g 12 -bf 2 -b:v 4M", .sound = "-c:a mp2"}),
        MakeClip({.name = "silent.mov", .frames = kFrames, .video = "-c:v prores_ks", .soundSeconds = 0}),
    };
    return films;
}

}    // namespace nolvaret
