// Where a film goes on when it turns round, is paused, or has a picture refused.
#include <gtest/gtest.h>

#include "family/decoder/FilmPlace.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {
namespace {

using Answer = ReceiverAnswer;
using Outcome = FilmPlace::Outcome;

constexpr int64_t kPicture = kSecond / 25;

struct Film {
    explicit Film(eZInterlace fields = eZI_Progressive) {
        Z_VID_PROPS format{};
        format.eInterlace = fields;
        place.Open(format);
        place.GoTo(place.TargetAt(0, 0));
    }
    static ReadyFrame Picture(int number) { return {{}, number * kPicture, (number + 1) * kPicture}; }
    void Show(int number) {
        place.Put(Picture(number));
        EXPECT_EQ(place.TakeBack(Picture(number), place.Stretch(), Answer::Taken).outcome, Outcome::Counts);
    }

    PropertyTree tree;
    FilmPlace place{std::make_shared<ReaderOptions>(tree)};
};

// Which picture comes next there.
int NextAt(const SeekTarget& target) {
    const int number = static_cast<int>(target.time / kPicture);
    return target.isNeighbour && target.isReverse ? number - 1 : number;
}
int NextAt(const std::optional<SeekTarget>& target) { return target ? NextAt(*target) : -1; }

TEST(FilmPlace, TurnsRoundBehindThePictureThatWasShown) {
    struct {
        eZInterlace fields;
        double rate, back;
        int next, nextBack;    // behind picture 5, and once it has turned twice
    } cases[] = {{eZI_Progressive, -1, 1, 4, 6},
                 {eZI_Field1First, -1, 1, 5, 6},    // with its fields the other way round
                 {eZI_Field1First, 8, 1, 6, 6},     // key frames come from there on
                 {eZI_Progressive, -8, -1, 4, 4}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rate);
        Film film(c.fields);
        EXPECT_FALSE(film.place.SetRate(1.5));
        film.Show(4);
        film.Show(5);
        EXPECT_TRUE(film.place.SetRate(c.rate));
        EXPECT_EQ(NextAt(film.place.Turn()), c.next);
        EXPECT_TRUE(film.place.SetRate(c.back));
        EXPECT_EQ(NextAt(film.place.Turn()), c.nextBack);
    }
}

TEST(FilmPlace, WhatBecomesOfAPictureThatIsOutWhenTheFilmTurnsRound) {
    struct {
        const char* name;
        Answer answer;
        bool isPaused, looksDifferent;
        Outcome outcome;
        int next;    // where the film turns round again; -1: it has done so
    } cases[] = {{"it was shown", Answer::Taken, false, false, Outcome::HasBeenSeen, -1},
                 {"it wasn't", Answer::NotTaken, false, false, Outcome::IsStale, 3},
                 {"a pause refuses it", Answer::NotTaken, true, false, Outcome::IsStale, 3},
                 {"it comes with a new title", Answer::NotTaken, true, true, Outcome::ComesAgain, -1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Film film;
        film.Show(4);
        const uint64_t stretch = film.place.Stretch();
        film.place.Put(Film::Picture(5));
        if (c.isPaused) film.place.Hold();
        if (c.looksDifferent) film.place.Show();
        film.place.SetRate(-1);
        EXPECT_EQ(NextAt(film.place.TurnAhead()), 4);
        EXPECT_EQ(film.place.TakeBack(Film::Picture(5), stretch, c.answer).outcome, c.outcome);
        EXPECT_EQ(film.place.MustTurn(), c.next >= 0);
        EXPECT_EQ(c.next < 0 ? -1 : NextAt(film.place.Turn()), c.next);
    }
}

// At high speed a key frame may stand for long, while the picture of that time is another one.
TEST(FilmPlace, APauseAtHighSpeedFindsTheExactPictureAndAStepTheNextOne) {
    Film film;
    film.place.SetRate(8);
    film.place.Turn();
    film.Show(0);
    film.place.Put(Film::Picture(25));
    EXPECT_FALSE(film.place.AwaitsExact());
    EXPECT_EQ(NextAt(film.place.FindExact()), 25);
    EXPECT_TRUE(film.place.AwaitsExact());
    EXPECT_EQ(NextAt(film.place.FindExact()), -1);    // once

    EXPECT_EQ(NextAt(film.place.Step(false)), 25);    // behind a moment of it
    EXPECT_FALSE(film.place.ReadsKeysOnly());
    EXPECT_FALSE(film.place.AwaitsExact());
    film.place.TakeBack(Film::Picture(25), film.place.Stretch(), Answer::Taken);
    film.Show(26);
    EXPECT_TRUE(film.place.ReadsKeysOnly() && film.place.MustTurn());    // the pause is over
}

}    // namespace
}    // namespace nolvaret
