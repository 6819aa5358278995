/*
 * Decides for each frame whether its sound goes on or has to be faded in or out. Take is called
 * once per frame, in order, with the kind of what is heard, and its answer depends on the kinds
 * before.
 */
#include <gtest/gtest.h>

#include <vector>

#include "output/HeardSource.h"

namespace nolvaret {
namespace {

using enum HeardSource::Kind;
using enum HeardSource::Step;

TEST(HeardSource, FadesWhereItMeetsSilence) {
    // StandsIn counts by what it stands for: behind a Film the sound goes on, behind a Feed it
    // fades out. None changes nothing, so Feed, None, StandsIn still fades out at the third.
    const struct {
        const char* what;
        std::vector<HeardSource::Kind> frames;
        std::vector<HeardSource::Step> steps;
    } cases[] = {
        {"a pause", {Film, Muted, Muted, Film, Film}, {GoesOn, FadesOut, GoesOn, FadesIn, GoesOn}},
        {"a pause from the start", {Muted, Film}, {GoesOn, GoesOn}},
        {"a disk that hangs", {Film, StandsIn, Film}, {GoesOn, GoesOn, GoesOn}},
        {"a disk that hangs in a pause",
         {Film, StandsIn, Muted, StandsIn, Film},
         {GoesOn, GoesOn, FadesOut, GoesOn, FadesIn}},
        {"a film's end", {Film, FilmEnd, Muted, Film}, {GoesOn, GoesOn, GoesOn, GoesOn}},
        {"a last frame behind a pause", {Film, Muted, FilmEnd}, {GoesOn, FadesOut, FadesIn}},
        {"a feed that has run dry", {Feed, StandsIn, StandsIn, Feed}, {GoesOn, FadesOut, GoesOn, FadesIn}},
        {"a film behind a feed", {Feed, StandsIn, Film, StandsIn}, {GoesOn, FadesOut, GoesOn, GoesOn}},
        {"a feed behind a film", {Film, Muted, Feed, StandsIn}, {GoesOn, FadesOut, FadesIn, FadesOut}},
        {"pictures without sound", {Feed, None, StandsIn, None, Feed}, {GoesOn, GoesOn, FadesOut, GoesOn, GoesOn}},
    };
    for (const auto& test : cases) {
        // A new one per case, since it remembers. At the start nothing has been heard, so even
        // Muted, Film needs no fade.
        HeardSource heard;
        std::vector<HeardSource::Step> steps;
        for (const HeardSource::Kind kind : test.frames) steps.push_back(heard.Take(kind));
        EXPECT_EQ(steps, test.steps) << test.what;
    }
}

}    // namespace
}    // namespace nolvaret
