// Two features that meet, each of which works alone. What went wrong between them once has a row here.
#include "tests/playlist/PictureRuns.h"
#include "tests/playlist/ScheduleTools.h"

using namespace nolvaret;

namespace {

// Three films, of the pictures 0-19, 40-49 and 60-64.
struct ThreeFilms : OnePass {
    // The picture numbers of the films don't overlap, so a run in the result tells which film it
    // came from. The rows below use the films by index: 0 has twenty pictures, 1 has ten and 2 has
    // five.
    ThreeFilms() {
        for (auto [first, last] : {std::pair(0, 19), {40, 49}, {60, 64}})
            films.push_back(Add(LongFilm(), Pictures(first, last)));
    }
    // Pictures 100-104 cut into the film at once, and the film then goes on where it was left.
    void Interrupt(int film) {
        const std::string params = "change_type=break " + Pictures(100, 104);
        EXPECT_EQ(films[film]->FileNameSet(BStr(LongFilm()), BStr(params)), S_OK);
    }
    // The time is in seconds within the film, at 25 pictures a second: 0.1 lies between picture 2
    // at 0.08 and picture 3 at 0.12. The item of the break is returned so that a fade can be set
    // on it.
    ComPtr<IZItem> Break(int film, double time) {
        ComPtr<IZItem> item;
        const BStr awaited(Pictures(200, 209) + " read_file.max_wait=3600000");    // else the film goes on meanwhile
        EXPECT_EQ(films[film].As<IZBreaks>()->BreaksAdd(time, nullptr, BStr(LongFilm()), awaited, item.Put()), S_OK);
        return item;
    }
    // The fade belongs to the item that comes in. At 25 pictures a second the usual 0.2 s cover
    // five pictures.
    static void Fade(const ComPtr<IZItem>& item, const char16_t* time = u"0.2") {
        item.As<IZProps>()->PropsSet(u"transition_in::type", u"fade");
        item.As<IZProps>()->PropsSet(u"transition_in::time", time);
    }

    std::vector<ComPtr<IZItem>> films;
    TestClock clock;
};

// Each row gets a new ThreeFilms, so nothing that one row does can reach another.
struct Pair {
    const char* name;
    std::function<void(ThreeFilms&)> prepare, act;    // the second while picture 5 is shown
    const char* wanted;                               // as a regular expression
};

// GoogleTest finds this by its name and prints the row's name with a failure. Without it the bytes
// of the struct would be printed.
void PrintTo(const Pair& pair, std::ostream* out) { *out << pair.name; }

struct Features : testing::TestWithParam<Pair> {};

// Fills the place of a step that has nothing to do, because calling an empty std::function throws.
void Nothing(ThreeFilms&) {}

// Behind picture 2. The fade outlasts the break.
void FadeIntoBreak(ThreeFilms& list) { list.Fade(list.Break(0, 0.1), u"0.8"); }

// The wanted text lists runs of pictures in the order shown. "0-5 100-104 6-19" is a film cut into
// behind picture 5 that goes on with 6. In the last row a seek to 0.2 s lands in a break at the
// film's start, five pictures in, so the run begins with 205.
const Pair kPairs[] = {
    {"InterruptionAndDocument", Nothing,
     [](ThreeFilms& list) {
         list.Interrupt(0);
         BStr document;
         EXPECT_EQ(list.playlist.As<IZPersist>()->PersistSaveToString(nullptr, document.Put(), nullptr), S_OK);
         // The copy plays the three films whole: the interruption under way doesn't get into the
         // saved document, while the list that was saved still shows it.
         OnePass copy;
         EXPECT_EQ(copy.playlist.As<IZPersist>()->PersistLoad(nullptr, document, nullptr), S_OK);
         EXPECT_EQ(copy.Play(), "0-19 40-49 60-64");
     },
     "0-5 100-104 6-19 40-49 60-64"},
    {"InterruptionAndRemoval", Nothing,
     [](ThreeFilms& list) {
         list.Interrupt(0);
         EXPECT_EQ(list.playlist->PlaylistRemove(list.films[1].Get()), S_OK);
     },
     "0-5 100-104 6-19 60-64"},
    {"SkipAndStartTime",
     [](ThreeFilms& list) {
         // A film that is skipped must not start by its time either. Were the time obeyed, film 0
         // would be cut off when the clock is set, instead of playing on to 19.
         ScheduledList::StartAt(list.films[1], "13:00:00");
         list.films[1].As<IZProps>()->PropsSet(u"skip", u"true");
     },
     [](ThreeFilms& list) { list.clock.Set(Today("13:00:00")); }, "0-19 60-64"},
    {"FadeAndBreak", [](ThreeFilms& list) { list.Fade(list.Break(0, 0.4)); }, Nothing,
     "0-.* 20.-209 .*-19 40-49 60-64"},
    // The film under the fade turns round at once, or behind a picture that it has already sent.
    {"FadeIntoBreakAndDirection", FadeIntoBreak,
     [](ThreeFilms& list) {
         // Makes sure that the break has really begun before the film under it is turned round.
         // Otherwise the row would test a plain change of direction.
         EXPECT_EQ(list.Count("break-start 0.1"), 1);
         EXPECT_EQ(list.file->FileRateSet(-1), S_OK);
     },
     "0-(.* 2|5 4)-0"},
    {"FadeIntoBreakAndDirectionTwice", FadeIntoBreak,
     [](ThreeFilms& list) {
         // The two turns cancel out, so the film has to go on with picture 3 behind the break, as
         // if it had never been turned.
         for (double rate : {-1, 1}) EXPECT_EQ(list.file->FileRateSet(rate), S_OK);
     },
     "0-.* 3-19 40-49 60-64"},
    {"FadeIntoBreakAndReplacement", FadeIntoBreak,
     [](ThreeFilms& list) {
         // The replacement has the same pictures as the film it replaces, so the place behind the
         // break shows that the position was kept.
         const BStr params("change_type=replace " + Pictures(0, 19));
         EXPECT_EQ(list.films[0]->FileNameSet(BStr(LongFilm()), params), S_OK);
     },
     "0-.* 3-19 40-49 60-64"},
    {"FadeIntoBreakAtTheEndThatMoves",
     [](ThreeFilms& list) {
         // An end at 0.12 s leaves three pictures, with the break at 0.1 s just before that end.
         // While the break runs, the end moves out to 0.8 s, which is twenty pictures, and the
         // film has to go on with 3-19 instead of counting as finished.
         EXPECT_EQ(list.films[0]->FileInOutSet(0, 0.12), S_OK);
         FadeIntoBreak(list);
     },
     [](ThreeFilms& list) { EXPECT_EQ(list.films[0]->FileInOutSet(0, 0.8), S_OK); }, "0-.* 3-19 40-49 60-64"},
    {"RateAndDirection", Nothing,
     [](ThreeFilms& list) {
         // The second rate replaces the first: after picture 5 the film runs back through 4 to 0
         // one by one, without skipping.
         EXPECT_EQ(list.file->FileRateSet(2), S_OK);
         EXPECT_EQ(list.file->FileRateSet(-1), S_OK);
     },
     "0-5 4-0"},
    {"SeekAndBreak", [](ThreeFilms& list) { list.Break(1, 0); },
     [](ThreeFilms& list) { EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0.2, 0), S_OK); }, "0-5 205-209 40-49 60-64"},
};

}    // namespace

// Prepare runs before anything plays, and act is handed over before Play, which returns the runs
// shown. The expression has to match the whole text, so a stray picture at either end fails too.
TEST_P(Features, GoTogether) {
    ThreeFilms list;
    GetParam().prepare(list);
    AtPicture(list, 5, [&] { GetParam().act(list); });
    EXPECT_THAT(list.Play(), testing::MatchesRegex(GetParam().wanted));
}

// The name becomes part of the test's name, so each row needs its own, made of letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(Playlist, Features, testing::ValuesIn(kPairs),
                         [](const auto& info) { return std::string(info.param.name); });
