// What a file object remembers of its targets and of what it shows, without threads or media.
#include <gmock/gmock.h>

#include "fileobject/FilmOptions.h"
#include "fileobject/PlayRangeEnd.h"
#include "fileobject/Programme.h"

using namespace nolvaret;
using testing::ElementsAre;

namespace {

// Each call creates fresh nodes, so the file node tells two targets apart even if their names
// agree.
WaitingTarget Target(const std::string& name) {
    return {.path = "/" + name, .file = XMLParse::CreateNode("file"), .settings = XMLParse::CreateNode("file")};
}

// Works on a copy and returns it with the place where it was left, so the caller's target stays
// uninterrupted.
WaitingTarget Interrupted(WaitingTarget target, ShownStretch shown = {.reached = ShownStretch::Comes}) {
    target.interruptedAt = WaitingTarget::Place{.position = 1, .shown = shown};
    return target;
}

}    // namespace

// News come in front of the film, what is queued behind it.
TEST(Programme, SaysWhatPlaysNext) {
    // While the film plays, later replaces first in the queue. Then news interrupts the film and
    // more interrupts news. Going back, the one interrupted last comes first: news, film, and then
    // what was queued.
    const WaitingTarget film = Target("film"), news = Target("news"), more = Target("more"), later = Target("later");
    Programme programme;
    programme.Take(film);
    programme.Queue(Target("first"));
    programme.Queue(later);    // a film has one that follows it
    programme.Interrupt(Interrupted(film));
    programme.Take(news);
    programme.Interrupt(Interrupted(news));
    programme.Take(more);

    std::vector<std::string> played;
    for (std::optional<WaitingTarget> next = programme.Next(); next; next = programme.Next()) {
        EXPECT_EQ(programme.Name(FilmTarget::Next), next->path);
        EXPECT_EQ(programme.Name(FilmTarget::Own), "/film");
        // Both interrupted targets come before the queued one, so this is true for news and film
        // and false once later is next. The nodes are compared, not the paths.
        EXPECT_EQ(programme.IsInterrupted(), next->file != later.file);
        // Taking a target removes it from what waits; without this Next would give the same one
        // again and the loop would not end.
        programme.Take(*next);
        played.push_back(programme.Present().path);
    }
    EXPECT_THAT(played, ElementsAre("/news", "/film", "/later"));
    EXPECT_EQ(programme.Name(FilmTarget::Own), "/later");
}

// It comes back into the row as soon as it plays.
TEST(Programme, WhatCouldntBeOpenedIsTriedUntilItPlays) {
    const WaitingTarget film = Target("film"), other = Target("other");
    Programme programme;
    programme.Lose({.target = film, .why = Z_E_NO_ENTRY, .isFilm = true});
    programme.Take(other);
    // The lost film is still the one to come back to while the other target plays. Once it is
    // taken itself, it is neither lost nor waited for.
    EXPECT_EQ(programme.OwnOrLost()->path, "/film");
    EXPECT_TRUE(programme.FindLost(film));
    programme.Take(film);
    EXPECT_FALSE(programme.FindLost(film));
    EXPECT_FALSE(programme.OwnOrLost());
}

TEST(Programme, OpensWhatIsNextOnceAtATime) {
    Programme programme;
    // Offers a new opening and returns it if it was accepted, or null if an earlier one still
    // holds the place. The result of Open is dereferenced unchecked, so something must be queued
    // before this is called.
    const auto open = [&](const std::shared_ptr<TargetOpening>& failed = {}) {
        const auto fresh = std::make_shared<TargetOpening>();
        return programme.Open(fresh, failed)->opening == fresh ? fresh : nullptr;
    };
    EXPECT_FALSE(programme.Open(std::make_shared<TargetOpening>(), {}));
    programme.Queue(Target("next"));
    const auto first = open();
    ASSERT_TRUE(first);
    EXPECT_EQ(first->Result(), Z_E_TIMEOUT);
    EXPECT_FALSE(open());
    // Being done with a timeout doesn't free the place by itself. The caller has to name the
    // opening that failed, and that works once: by the second call another opening has taken its
    // place.
    first->result = Z_E_TIMEOUT;
    first->isDone = true;
    EXPECT_FALSE(open());    // its disk hasn't answered
    EXPECT_TRUE(open(first));
    EXPECT_FALSE(open(first));
}

// A stretch moves on with the frames that arrive for it, and news about frames of an earlier
// stretch must leave it where it is.
TEST(ShownStretch, HoldsWhatIsSaidAboutItsOwnFrames) {
    PresentStretch shown;
    shown.Begin({.onlyEnds = true});
    shown.Arrives();
    EXPECT_TRUE(shown.Reaches(ShownStretch::LastGoesOut));
    shown.HasMore();    // its range has become longer,
    // The last frame was on its way out when more was added, so its going out no longer counts as
    // the end and the state is back at Comes.
    shown.LastIsOut();
    EXPECT_EQ(shown.Get().reached, ShownStretch::Comes);
    shown.GoesOn();
    EXPECT_FALSE(shown.Get().onlyEnds);
    EXPECT_TRUE(shown.Reaches(ShownStretch::MediaEnded));
    shown.TakesBack();
    EXPECT_FALSE(shown.Get().HasEnded());
    EXPECT_TRUE(shown.Get().IsShown());

    shown.Begin();    // a seek, while that frame is still being dealt with
    // No frame of the new stretch has arrived yet, so an end reported now belongs to the old one
    // and is refused.
    EXPECT_FALSE(shown.Reaches(ShownStretch::Ended));
    EXPECT_EQ(shown.Get().reached, ShownStretch::Begins);

    // Begin returns a number for this turn. Until HasTurned is called with it, arriving frames are
    // taken for those of the old direction and change nothing.
    const uint64_t turn = shown.Begin({.isTurning = true});
    shown.Arrives();    // in the old direction
    EXPECT_EQ(shown.Get().reached, ShownStretch::Begins);
    shown.HasTurned(turn);
    shown.Arrives();
    EXPECT_EQ(shown.Get().reached, ShownStretch::Comes);
}

TEST(FilmRange, HasTwoEndsAndTwoDirections) {
    // The in-point is 2 in all cases. An out-point of 0 is none, and a negative one counts back
    // from the duration: -1 gives 10 - 1 = 9. -9 would give 1, in front of the in-point, and is
    // held just behind it. Without a duration there is nothing to count back from.
    const struct {
        double out, duration, end;
        bool hasOut;
    } cases[] = {
        {5, 10, 5, true}, {0, 10, 10, false}, {-1, 10, 9, true}, {-9, 10, 2 + kMargin, true}, {-1, 0, 0, false}};
    for (const auto& c : cases) {
        const FilmRange range = FilmRange::Of(2, c.out, c.duration);
        SCOPED_TRACE(c.out);
        EXPECT_DOUBLE_EQ(range.End(), c.end);
        EXPECT_EQ(range.Beginning(1), 2);
        EXPECT_EQ(range.Beginning(-1), range.End());
        EXPECT_TRUE(range.IsBehind(1, -1));
        EXPECT_FALSE(range.IsBehind(1, 1));
        // Without an out-point even 100 isn't behind a film of 10 s, so the duration alone doesn't
        // cut the play off.
        EXPECT_EQ(range.IsBehind(100, 1), c.hasOut);
    }
}

TEST(FilmOptions, HoldForTheTargetForItsFilmOrForAll) {
    const struct {
        const char* option;
        bool next, replacement;    // who takes it over
    } cases[] = {{"buffer.max", true, true},
                 {"in", false, true},
                 {"duration", false, false},
                 {"audio_track", false, true},
                 {"::probesize", false, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.option);
        // The first heir is another film that comes next, the second a replacement of the same
        // film. An option like the in-point belongs to the film and goes to the second alone; the
        // duration needs an heir that has a length, as the last check shows.
        EXPECT_EQ((Heir{.isOtherFilm = true, .replaces = false, .hasLength = false}.Keeps(c.option)), c.next);
        EXPECT_EQ((Heir{.isOtherFilm = false, .replaces = true, .hasLength = false}.Keeps(c.option)), c.replacement);
    }
    EXPECT_TRUE((Heir{.isOtherFilm = false, .replaces = true, .hasLength = true}.Keeps("duration")));
}
