// Breaks: their list, their documents, and that each plays once a pass and costs no picture.
#include <array>
#include <cmath>
#include <cstdio>
#include <future>
#include <map>
#include <thread>

#include "tests/decoder/StreamServer.h"
#include "tests/playlist/LateFeed.h"
#include "tests/playlist/PictureRuns.h"
#include "tests/server/ServerTools.h"

using namespace nolvaret;
using testing::ElementsAre;

namespace {

// Pictures from this one on, so that they tell which break it is. A slow machine is no hung disk, for which its item
// wouldn't wait.
ComPtr<IZItem> AddFilm(const ComPtr<IZItem>& owner, double time, int first, int count = 5) {
    ComPtr<IZItem> item;
    // The range includes its last picture, so 100 with the default count plays 100 to 104, which
    // is 0.2 s at 25 pictures a second.
    const BStr params(Pictures(first, first + count - 1) + " read_file.max_wait=3600000");
    EXPECT_EQ(owner.As<IZBreaks>()->BreaksAdd(time, nullptr, BStr(LongFilm()), params, item.Put()), S_OK);
    return item;
}

ComPtr<IZItem> AddCommand(const ComPtr<IZItem>& owner, double time, const std::string& name,
                          const std::string& param = {}, IUnknown* target = nullptr) {
    // The result may be ignored by the caller; the list of breaks keeps the command all the same.
    ComPtr<IZItem> item;
    EXPECT_EQ(owner.As<IZBreaks>()->BreaksCommandAdd(time, BStr(name), BStr(param), target, item.Put()), S_OK);
    return item;
}

// Where the breaks begin in the item's play time, in their order.
std::vector<double> PlayPositions(const ComPtr<IZItem>& owner) {
    std::vector<double> positions;
    ComPtr<IZItem> item;
    // Goes on until an index lies past the last break and the call fails. Items and names that
    // aren't wanted are passed as null.
    for (int32_t i = 0; owner.As<IZBreaks>()->BreaksGetByIndex(i, nullptr, nullptr, item.Put()) == S_OK; ++i) {
        double position = -1;
        int32_t index = -1;
        item->ItemPosGet(&position, &index);
        EXPECT_EQ(index, i);
        // Rounded to milliseconds, so the tests can compare sums of decimal fractions for
        // equality.
        positions.push_back(std::round(position * 1000) / 1000);
    }
    return positions;
}

eZState StateOf(const ComPtr<IZItem>& item) {
    // A failed call leaves this at the error state, so it can't be mistaken for closed or running.
    eZState state = eZS_Error;
    item->FileStateGet(&state, nullptr);
    return state;
}

// Gives the document of the whole playlist, breaks included, as UTF-8. The parameters choose its
// form, such as the short one.
std::string Save(TestList& list, const char16_t* params = nullptr) {
    BStr text;
    EXPECT_EQ(list.playlist.As<IZPersist>()->PersistSaveToString(nullptr, text.Put(), params), S_OK);
    return text.Utf8();
}

}    // namespace

// ---- The list of breaks ----

TEST(Breaks, TheirTimesCountInTheItemsRange) {
    // The film lasts 10 s. With in=2 and out=6 a relative time counts from the in point, a
    // negative one back from the out point, and both are held within the 4 s: -1 gives 3 and 15
    // gives 4. Times that aren't relative count in the file: 3 lies 1 s behind the in point, and
    // -5 is second 5 of the file, so 3.
    const struct {
        const char *range, *relative;
        double time, position;
    } cases[] = {
        {"in=2 out=6", "true", 0, 0},   {"in=2 out=6", "true", -1, 3}, {"in=2 out=6", "true", 15, 4},
        {"in=2 out=6", "true", -15, 0}, {"in=2 out=6", "false", 3, 1}, {"in=2 out=6", "false", -5, 3},
        {"out=-5", "true", -1, 4},      {"in=2", "true", 1e300, 8},
    };
    for (auto& c : cases) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), c.range);
        item.As<IZProps>()->PropsSet(u"relative-breaks", BStr(c.relative));
        AddCommand(item, c.time, "mute");
        EXPECT_THAT(PlayPositions(item), ElementsAre(testing::DoubleNear(c.position, 0.03)))
            << c.range << " " << c.time;
    }
}

TEST(Breaks, EveryChangeReachesTheList) {
    // The second item's offset is the length of the first with all its breaks, so it shows whether
    // a change inside has reached the outer list.
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), "out=4"), after = list.Add("red", "out=1");
    const ComPtr<IZBreaks> breaks = item.As<IZBreaks>();
    auto offsetAfter = [&] {
        double offset = -1;
        after->ItemPosGet(&offset, nullptr);
        return std::round(offset * 1000) / 1000;
    };
    // The film of 4 s gets 2 s at 1 and 1 s at 3. The later break begins at 3 + 2 = 5 in play
    // time, and the next item at 4 + 2 + 1 = 7.
    const ComPtr<IZItem> last = AddFilm(item, -1, 0, 25), first = AddFilm(item, 1, 0, 50);
    EXPECT_THAT(PlayPositions(item), ElementsAre(1, 5));
    EXPECT_EQ(offsetAfter(), 7);
    first->FileInOutSet(0, 0.4);
    EXPECT_EQ(offsetAfter(), 5.4);
    // The range is 6 s long now, so the break one second before its end moves to 5, plus the 0.4 s
    // of the break ahead of it.
    item->FileInOutSet(1, 7);
    EXPECT_THAT(PlayPositions(item), ElementsAre(1, 5.4));
    // Index -1 means the last break. Its new time puts it first, so the other one comes second and
    // begins at 1 + 1 = 2.
    EXPECT_EQ(breaks->BreaksTimeSet(-1, 0.5), S_OK);
    EXPECT_THAT(PlayPositions(item), ElementsAre(0.5, 2));
    EXPECT_EQ(breaks->BreaksRemove(last.Get()), S_OK);
    EXPECT_EQ(offsetAfter(), 6.4);
    // A removed break is closed, too.
    EXPECT_EQ(StateOf(last), eZS_Closed);

    ComPtr<IZItem> block, inner;    // one in a list that is a break
    // A break may be a list. What is added to it later, and a new range of a film inside it, have
    // to lengthen the outer item by 0.6 s and then by one second more.
    ASSERT_EQ(breaks->BreaksAdd(2, nullptr, nullptr, u"playlist", block.Put()), S_OK);
    block.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()), u"out=0.6", nullptr, inner.Put());
    EXPECT_EQ(offsetAfter(), 7);
    inner->FileInOutSet(0, 1.6);
    EXPECT_EQ(offsetAfter(), 8);

    std::string adverts = "<list>";    // of which only the first is needed at once
    // Six films of 10 s lengthen the item from 8 to 68 s, so the length of each is known although
    // only the first has to be ready.
    for (int i = 0; i < 6; ++i) adverts += "<file path='" + LongFilm() + "'/>";
    ASSERT_EQ(breaks->BreaksAdd(2, nullptr, BStr(adverts + "</list>"), nullptr, nullptr), S_OK);
    EXPECT_EQ(offsetAfter(), 68);
}

TEST(Breaks, AreFoundAndRemovedByIndex) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm());
    const ComPtr<IZBreaks> breaks = item.As<IZBreaks>();
    // Each wrong call has its own error: an empty list, a command without a name, a file that
    // can't be found.
    EXPECT_EQ(breaks->BreaksRemoveByIndex(0, 0), Z_E_EMPTY);
    EXPECT_EQ(breaks->BreaksCommandAdd(0, u"", nullptr, nullptr, nullptr), E_INVALIDARG);
    EXPECT_EQ(breaks->BreaksAdd(0, nullptr, u"/nowhere/a.mp4", nullptr, nullptr), Z_E_NO_ENTRY);
    // Eight commands at -10 to -3, named by their numbers, so the last one is "7" at -3.
    for (int i = 0; i < 8; ++i) AddCommand(item, i - 10, std::to_string(i));
    double time = 0;
    BStr name;
    EXPECT_EQ(breaks->BreaksGetByIndex(-1, &time, name.Put(), nullptr), S_OK);
    EXPECT_EQ(name.Utf8(), "7");
    EXPECT_EQ(time, -3);
    // An index too far below zero stops at the first break, while one past the end is an error.
    EXPECT_EQ(breaks->BreaksGetByIndex(-20, nullptr, name.Put(), nullptr), S_OK);
    EXPECT_EQ(name.Utf8(), "0");
    EXPECT_EQ(breaks->BreaksGetByIndex(8, nullptr, nullptr, nullptr), Z_E_INDEX);
    EXPECT_EQ(breaks->BreaksTimeSet(8, 1), Z_E_INDEX);
    EXPECT_EQ(breaks->BreaksRemove(item.Get()), Z_E_NO_ENTRY);
    // The second argument says how many neighbours go as well, and its sign in which direction;
    // counts that reach too far are cut. Here 5 to 7 go, then 3 down to 0, and "4" is left.
    EXPECT_EQ(breaks->BreaksRemoveByIndex(5, 10), S_OK);
    EXPECT_EQ(breaks->BreaksRemoveByIndex(3, -10), S_OK);
    EXPECT_EQ(breaks->BreaksGetByIndex(-1, nullptr, name.Put(), nullptr), S_OK);
    EXPECT_EQ(name.Utf8(), "4");
    EXPECT_EQ(breaks->BreaksRemoveByIndex(-1, 0), Z_E_INDEX);    // as clients know it
}

TEST(Breaks, ComeBackFromADocument) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 29));
    const ComPtr<IZItem> film = AddFilm(item, 0.2, 100);
    AddCommand(item, 0.2, "pause", "0.2");
    // Adds the item that is already a break a second time, so one item stands at two places. At
    // -0.4 of 1.2 s it comes behind picture 20.
    item.As<IZBreaks>()->BreaksAdd(-0.4, film.Get(), nullptr, nullptr, nullptr);
    AddCommand(item, 1, "gain", "gain=-3 track=0");
    const std::string saved = Save(list);

    // The full document and the short one must play alike: 1.2 s of film and twice 0.2 s of break
    // make 1.6 s.
    for (const std::string& document : {saved, Save(list, u"short_xml=true")}) {
        OnePass loaded;
        const ComPtr<IZBreaks> breaks = loaded.Add(document).As<IZBreaks>();
        EXPECT_NEAR(loaded.Duration(), 1.6, 1e-6);
        ComPtr<IZItem> one, other;
        breaks->BreaksGetByIndex(0, nullptr, nullptr, one.Put());
        breaks->BreaksGetByIndex(2, nullptr, nullptr, other.Put());
        // Only the full document tells that the first and the third break are one item. From the
        // short one, two items come back.
        EXPECT_EQ(IsSameItem(one.Get(), other.Get()), document == saved);
        // The pause of 0.2 s may show picture 6 repeatedly before the film goes on, so the pattern
        // allows for it as a run of its own.
        EXPECT_THAT(loaded.Play(), testing::MatchesRegex("0-5 100-104 6(-| 6-)20 100-104 21-29"));
        EXPECT_THAT(loaded.record.Events(),
                    testing::IsSupersetOf({"pause 0.2", "start pause-done", "gain gain='-3' track='0'"}));
        // The rest holds for the full form only: saved again after loading, the part with the
        // breaks must come out as the same text.
        if (document != saved) continue;
        loaded.Close();
        OnePass again;
        again.Add(document);
        auto breaksIn = [](const std::string& text) { return text.substr(text.find("<breaks")); };
        EXPECT_EQ(breaksIn(Save(again)), breaksIn(saved));
    }
}

TEST(Breaks, OneTakesNoneOfItsOwnNorDoesACommand) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9)), film = AddFilm(item, 0.2, 100);
    ComPtr<IZItem> command;
    list.playlist->PlaylistCommandAdd(u"mark", nullptr, nullptr, nullptr, command.Put());
    // Neither an item that is itself a break nor a command entry takes breaks, whether films or
    // commands.
    for (const auto& breaks : {film.As<IZBreaks>(), command.As<IZBreaks>()}) {
        EXPECT_EQ(breaks->BreaksAdd(0, nullptr, u"red", nullptr, nullptr), E_INVALIDARG);
        EXPECT_EQ(breaks->BreaksCommandAdd(0, u"mark", nullptr, nullptr, nullptr), E_INVALIDARG);
    }

    std::string document = Save(list);    // which may still hold one
    // Finds the end of the break's own file element: the last closing tag before the breaks end.
    // The insertion thus puts breaks inside a break, which the calls above refuse.
    const size_t inner = document.find("</breaks>", document.find("<breaks")), end = document.rfind("</file>", inner);
    document.insert(end, "<breaks><file path='red' break_pos='0' out='1'/></breaks>");
    OnePass loaded;
    loaded.Add(document);
    // Ten pictures and a break of five are 0.6 s, so the second that the inserted break would add
    // doesn't count.
    EXPECT_NEAR(loaded.Duration(), 0.6, 1e-6);
}

TEST(Breaks, OneWithAClockTimeTakesNoPlayTime) {
    for (const std::string attribute : {"break_time", "start_time"}) {    // a document by hand may have either
        SCOPED_TRACE(attribute);
        OnePass list;
        // The break has a clock time and no place in the film, so its 2 s don't lengthen the item.
        // The unknown element beside it is passed over and the count is 1.
        const ComPtr<IZItem> item =
            list.Add("<file path='" + LongFilm() + "' out='1'><breaks><file path='" + LongFilm() + "' out='2' " +
                     attribute + "='12:30:00'/><nonsense/></breaks></file>");
        int32_t count = 0;
        item.As<IZBreaks>()->BreaksGetCount(&count, nullptr);
        EXPECT_EQ(count, 1);
        EXPECT_NEAR(list.Duration(), 1, 1e-6);
        // Whichever attribute was read, the document is written with break_time and without a
        // position.
        EXPECT_THAT(Save(list), testing::AllOf(testing::HasSubstr("break_time='12:30:00'"),
                                               testing::Not(testing::HasSubstr("break_pos"))));
    }
}

TEST(Breaks, ACommandDoesntKeepWhatHoldsIt) {
    auto list = std::make_unique<TestList>();
    ComPtr<IZItem> nested = list->Add("", "playlist"), inner;
    nested.As<IZPlaylist>()->PlaylistAdd(nullptr, u"red", nullptr, nullptr, inner.Put());
    // The command sits inside the list that it is aimed at. If it held a counted reference to its
    // target, the two would keep each other alive.
    const ComPtr<IZItem> command = AddCommand(inner, 1, "stop", "", list->object.Get());
    ComPtr<IUnknown> told;
    command->ItemCommandGet(nullptr, nullptr, told.Put());
    EXPECT_TRUE(IsSameObject(told.Get(), list->object.Get()));
    // This reference would keep the list alive as well, and the loop at the end would not finish.
    told = nullptr;
    // The link gives the object only while it lives. Once everything is released it has to yield
    // null, which ends the wait below.
    const ComPtr<IZLink_I> link = QueryFor<IZLink_I>(list->object.Get());
    list->object = nullptr;    // so that nothing closes it
    list.reset();
    while (ComPtr<IUnknown>::Attach(link->LinkedObject_I())) std::this_thread::yield();
}

// ---- Playing ----

TEST(BreaksPlay, ABreakInterruptsItsItem) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm());
    // The film has 250 pictures and the break 50. A break at 5 s lies at the start of picture 125
    // and comes behind that picture.
    const ComPtr<IZItem> film = AddFilm(item, 5, 0, 50);
    EXPECT_NEAR(list.Duration(), 12, 0.03);
    std::vector<double> times;
    list.listener->onFrame = [&](const Record::Entry&) {
        // Notes the list's play time at each frame, so the index into the vector is the number of
        // the frame shown.
        list.playlist->PlaylistPosGet(nullptr, nullptr, nullptr, &times.emplace_back());
        // Looks in twice: at the 100th frame, which is the film's, and at the 150th, which is in
        // the break.
        if (times.size() != 100 && times.size() != 150) return;
        const bool isInBreak = times.size() == 150;
        EXPECT_EQ(list.State(), isInBreak ? eZS_Break : eZS_Running);
        ComPtr<IZItem> found;
        double offset = 0;
        // Index -1 gives what is on air and -2 what comes next. In front of the break that is the
        // item and then the film of the break, and within it the other way round. A break has no
        // offset of its own in the list and reports -1.
        list.playlist->PlaylistGetByIndex(isInBreak ? -1 : -2, &offset, nullptr, found.Put());
        EXPECT_EQ(found, film);
        EXPECT_EQ(offset, -1);
        list.playlist->PlaylistGetByIndex(isInBreak ? -2 : -1, nullptr, nullptr, found.Put());
        EXPECT_EQ(found, item);
        if (!isInBreak) return;
        // By item, a break on air can't be removed. By index it can, and it still plays to its
        // end, as the 50 pictures below show.
        EXPECT_EQ(item.As<IZBreaks>()->BreaksRemove(film.Get()), Z_E_BUSY);
        EXPECT_EQ(item.As<IZBreaks>()->BreaksRemoveByIndex(0, 0), S_OK);    // and passes over it
    };
    list.record.Forget();
    EXPECT_EQ(list.Play(), "0-125 0-49 126-249");
    EXPECT_THAT(list.Story(),
                ElementsAre("switch from", "switch to", "start", "126", "break-start 5.0", "switch to", "50", "EOF",
                            "break-done", "switch from", "switch to", "124", "EOF", "switch from", "EOL"));
    // The time stands at 5.0 for picture 125 and again for the first picture of the break. Behind
    // it the film's time is 2 s more: frame 176 shows picture 126, 5.04 + 2 = 7.04.
    for (auto [frame, time] : {std::pair{125, 5.0}, {126, 5.0}, {175, 6.96}, {176, 7.04}, {299, 11.96}})
        EXPECT_NEAR(times[frame], time, 1e-4) << frame;
    list.Close();    // until then the break may be prepared for the next pass
    while (StateOf(film) != eZS_Closed) std::this_thread::yield();
}

TEST(BreaksPlay, TheNextItemFollowsOneAtTheEnd) {
    // Ten pictures make 0.4 s. The first time lies inside the film, 0.36 is the start of its last
    // picture, and 5.0 lies past its end, so behind the last two nothing of the film is left.
    for (const double time : {0.1, 0.36, 5.0})
        for (const int firstRate : {1, -1}) {    // or turned round in it
            OnePass list;
            const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
            AddFilm(item, time, 100);
            const ComPtr<IZItem> next = list.Add(LongFilm(), Pictures(200, 201));
            list.file->FileRateSet(firstRate);
            ComPtr<IZItem> found;
            AtPicture(list, 102, [&] {
                // With a first rate of -1 the break is entered backwards and turned here. What
                // comes next must be the same as if the list had run forwards from the start.
                list.file->FileRateSet(1);
                list.playlist->PlaylistGetByIndex(-2, nullptr, nullptr, found.Put());
            });
            list.Play();
            // Asked within the break, index -2 must name the film if more of it is to come, and
            // otherwise the item behind it.
            EXPECT_EQ(found, time < 0.3 ? item : next) << time << " " << firstRate;
        }
}

TEST(BreaksPlay, AtItsStartTheItemFollowsThatWasReadyToPlayBackwards) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 9));
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(20, 29));
    list.Add(LongFilm(), Pictures(40, 49));
    const ComPtr<IZItem> film = AddFilm(item, 0, 100);
    // Starts in the third item at 0.2 s, which is picture 45.
    ASSERT_EQ(list.playlist->PlaylistPosSet(2, 0.2, 0), S_OK);
    ComPtr<IZItem> found;
    list.listener->onFrame = [&, isDone = false](const Record::Entry& frame) mutable {
        if (frame.number == 102) list.playlist->PlaylistGetByIndex(-2, nullptr, nullptr, found.Put());
        // Picture 45 may come again, so the change of direction is made once.
        if (frame.number != 45 || std::exchange(isDone, true)) return;
        // Turns backwards until the middle item has been opened for that, then moves to the first
        // item and turns forwards until the break is open. The middle item has thus been prepared
        // at the wrong end, and must still be the one that follows its break.
        std::async(std::launch::async, [&] {
            list.file->FileRateSet(-1);
            while (StateOf(item) <= eZS_Closed) SleepMillisecond();
            list.playlist->PlaylistPosSet(0, 0.2, 0);
            list.file->FileRateSet(1);
            while (StateOf(film) <= eZS_Closed) SleepMillisecond();
        }).get();
    };
    list.Play();
    EXPECT_EQ(found, item);
}

namespace {

// One layout of breaks on the pictures 10 to 29, and what a single pass of that item shows.
struct BreakTimes {
    std::vector<double> times;    // of films from 100, 110, ... on; with 1000 added, of a command
    const char* runs;
};
// Picture 20 lasts from 0.4 to 0.44 in the item's time, so breaks at 0.4 and 0.42 all come behind
// it in the order of their times, and equal times keep the order in which they were added. A break
// at 0 comes before the first picture. Times past the end come behind the last one.
const BreakTimes kBreakTimes[] = {
    {{0}, "100-104 10-29"},
    {{0, 0}, "100-104 110-114 10-29"},
    {{0.02}, "10 100-104 11-29"},
    {{0, 0.02}, "100-104 10 110-114 11-29"},
    {{0.4, 0.4, 0.42}, "10-20 100-104 110-114 120-124 21-29"},
    {{0.4, 0.48}, "10-20 100-104 21-22 110-114 23-29"},
    {{0.4, 0.4, 0.44}, "10-20 100-104 110-114 21 120-124 22-29"},
    {{0.78}, "10-29 100-104"},
    {{5, 5}, "10-29 100-104 110-114"},
    {{1000, 0, 1000}, "110-114 10-29"},
    {{0.4, 1000.4, 0.4}, "10-20 100-104 120-124 21-29"},
    {{1005, 5, 1005}, "10-29 110-114"},
};

class BreaksAt : public testing::TestWithParam<size_t> {};
// Each layout becomes a test of its own, named by its index.
INSTANTIATE_TEST_SUITE_P(BreaksPlay, BreaksAt, testing::Range<size_t>(0, std::size(kBreakTimes)));

}    // namespace

// Plays two passes of the list and expects the same pictures in both, so a break may be neither
// lost nor repeated where one pass meets the next.
TEST_P(BreaksAt, EachPlaysOnceAPassWhereverItLies) {
    const BreakTimes& c = kBreakTimes[GetParam()];
    // It follows itself, the item that it was next to, or one that was closed.
    for (const int items : {1, 2, 3}) {
        SCOPED_TRACE(std::string(c.runs) + " of " + std::to_string(items));
        OnePass list;
        list.Set("loop", "true");
        list.Set("active_frc", items == 2 ? "1" : "0");
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(10, 29));
        int commands = 0;
        // The number goes up by 10 for commands as well, so a film's pictures tell its place in
        // the list of times: {1000, 0, 1000} shows 110 to 114.
        for (int first = 100; double time : c.times) {
            time < 1000 ? AddFilm(item, time, first) : AddCommand(item, time - 1000, "mute", "true");
            commands += time >= 1000;
            first += 10;
        }
        std::string pass = c.runs;
        for (int i = 1; i < items; ++i) {
            list.Add(LongFilm(), Pictures(200, 201));
            pass += " 200-201";
        }
        int ends = 0;
        // A break ends with an EOF and then a break-done, an item with an EOF alone. The
        // difference therefore counts the items that have ended.
        list.listener->onEvent = [&](const std::string& event) { ends += (event == "EOF") - (event == "break-done"); };
        list.listener->onFrame = [&](const Record::Entry&) {
            // Once all items have ended the second pass is on, and taking back the loop lets it be
            // the last one.
            if (ends == items) list.Set("loop", "false");
        };
        EXPECT_EQ(list.Play(), pass + " " + pass);
        // Commands show no picture, so their events are counted: each has to run once in each of
        // the two passes.
        EXPECT_EQ(list.Count("mute true"), 2 * commands);
        list.Close();
    }
}

TEST(BreaksPlay, EachPlaysInEveryPassOfAFilmThatRepeats) {
    // Here the item repeats and not the list. At rate -1 the break past the end comes first, and
    // the one at 0 last, each with its own pictures falling.
    struct {
        std::vector<double> times;
        double rate;
        const char* pass;
    } cases[] = {{{0, 5}, 1, "100-104 0-9 110-114"},
                 {{5}, 1, "0-9 100-104"},
                 {{0}, 1, "100-104 0-9"},
                 {{0, 5}, -1, "114-110 9-0 104-100"}};
    for (const auto& [times, rate, pass] : cases) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9) + " loop=true");
        for (int first = 100; double time : times) AddFilm(item, time, std::exchange(first, first + 10));
        AddCommand(item, 5, "mute", "true");
        list.file->FileRateSet(rate);
        list.listener->onFrame = [&, shown = 0](const Record::Entry& frame) mutable {
            // Picture 5 comes once in a pass. At its second showing the repeat is taken back,
            // which makes two passes.
            shown += frame.number == 5;
            if (shown == 2) item.As<IZProps>()->PropsSet(u"loop", u"false");
        };
        EXPECT_EQ(list.Play(), pass + std::string(" ") + pass);
        EXPECT_EQ(list.Count("mute true"), 2);
    }
}

TEST(BreaksPlay, EachPlaysInEveryPassOfANestedListThatRepeats) {
    // The item is a nested list of ten pictures and five more, with an out point in some cases.
    // With 0.48 s it is cut after twelve pictures, 0 to 9 and 20 to 21, and a break past the end
    // comes there.
    struct {
        std::vector<double> times;
        double rate, out;
        const char* pass;
    } cases[] = {{{0, 5}, 1, 0, "100-104 0-9 20-24 110-114"},
                 {{5}, 1, 0, "0-9 20-24 100-104"},
                 {{0, 0.2}, 1, 0, "100-104 0-5 110-114 6-9 20-24"},
                 {{5}, 1, 0.48, "0-9 20-21 100-104"},
                 {{5}, 1, 0.2, "0-4 100-104"},
                 {{0, 5}, -1, 0, "114-110 24-20 9-0 104-100"},
                 {{0}, -1, 0, "24-20 9-0 104-100"}};
    for (const auto& [times, rate, out, pass] : cases) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add("", "playlist");
        for (int first : {0, 20})
            item.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()),
                                               BStr(Pictures(first, first ? first + 4 : first + 9)));
        item->FileInOutSet(0, out);
        item.As<IZProps>()->PropsSet(u"loop", u"true");
        // An item behind shows that the list goes on after the last pass. Backwards it would play
        // first, so there is none.
        if (rate > 0) list.Add(LongFilm(), Pictures(50, 54));
        for (int first = 100; double time : times) AddFilm(item, time, std::exchange(first, first + 10));
        list.file->FileRateSet(rate);
        list.listener->onFrame = [&, shown = 0](const Record::Entry& frame) mutable {
            // Picture 4 comes once in each pass, so the repeat is taken back in the third one.
            shown += frame.number == 4;
            if (shown == 3) item.As<IZProps>()->PropsSet(u"loop", u"false");
        };
        const std::string twice = pass + std::string(" ") + pass + " ";
        EXPECT_EQ(list.Play(), twice + pass + (rate > 0 ? " 50-54" : "")) << times.size() << " " << rate << " " << out;
    }
}

TEST(BreaksPlay, AStopInOneAtTheEndOfWhatRepeatsLeavesItsNextPass) {
    for (const char* kind : {"", "playlist"}) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(MakeClip({.frames = 10}), kind);
        item.As<IZProps>()->PropsSet(u"loop", u"true");
        list.Add(LongFilm(), Pictures(50, 54));
        AddFilm(item, 5, 100);
        // Stops the list while the last break of the first pass is on air, when the item's own
        // pictures are all shown.
        AtPicture(list, 102, [&] { EXPECT_EQ(list.file->FilePlayStop(0), S_OK); });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("stop 0.000");
        // Set only after the stop, so that picture 5 of the first pass can't end the repeat. After
        // the new start the break is finished, and one more whole pass has to follow.
        list.listener->onFrame = [&](const Record::Entry& frame) {
            if (frame.number == 5) item.As<IZProps>()->PropsSet(u"loop", u"false");
        };
        EXPECT_EQ(list.Play(), "0-9 100-104 0-9 100-104 50-54") << kind;
    }
}

TEST(BreaksPlay, AStepOutOfThePauseBehindOneTellsNoEndTwice) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 4));
    // With this option the item pauses at its end, and that lies behind the break which comes
    // there.
    item.As<IZProps>()->PropsSet(u"pause_out", u"true");
    AddFilm(item, 5, 100);
    list.Add(LongFilm(), Pictures(20, 24));
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("pause 0.000");
    // Waits for two more frames, so the pause is really holding before the call below steps out of
    // it.
    list.record.WaitForFrames(list.record.Frames().size() + 2);
    ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
    while (list.Index() == 0) std::this_thread::yield();
    list.Play();
    // One EOF each for the item, its break and the next item. A step that told an end again would
    // make four.
    EXPECT_EQ(list.Count("EOF"), 3);
    EXPECT_EQ(list.Count("break-done"), 1);
}

TEST(BreaksPlay, ThoseAtTheStartAreAnnouncedAsTheListComesToThem) {
    OnePass list;
    // Two like items, each with a command and a film at its start.
    for (int i = 0; i < 2; ++i) {
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 1));
        AddCommand(item, 0, "mark");
        AddFilm(item, 0, 100);
    }
    list.Play();
    std::vector<std::string> events = list.record.Events();
    // Keeps the events of breaks and those of commands.
    std::erase_if(events, [](auto& event) { return !event.starts_with("break") && !event.ends_with("command"); });
    // For the first item the start of the command and of the film are told as those of breaks. For
    // the second one the command is told as the list's own and no start is told for the film, but
    // its end is.
    EXPECT_THAT(events, ElementsAre("break-command 0.000", "break-start 0.000", "break-done", "playlist-command",
                                    "break-done"));
}

TEST(BreaksPlay, TheListsOutPointCountsThem) {
    struct {
        double time, out;
        const char* runs;
        int starts;
    } cases[] = {{0.2, 0.3, "0-5 100-102", 1}, {0.2, 0.5, "0-5 100-104 6-7", 1}, {0.8, 0.8, "0-19", 0}};
    for (const auto& c : cases) {
        OnePass list;
        AddFilm(list.Add(LongFilm(), Pictures(0, 19)), c.time, 100);
        list.file->FileInOutSet(0, c.out);
        EXPECT_EQ(list.Play(), c.runs);
        EXPECT_EQ(
            std::ranges::count_if(list.record.Events(), [](auto& event) { return event.starts_with("break-start"); }),
            c.starts);
    }
}

TEST(BreaksPlay, KeepEverySample) {
    // At 30000/1001 pictures a second the samples don't divide evenly among the pictures, so a
    // break in the middle could easily lose or repeat some.
    const std::string film =
        MakeClip({.name = "pcm.mov", .frames = 60, .rate = 30000, .rateDivisor = 1001, .sound = "-c:a pcm_s16le"});
    auto soundOf = [&](bool withBreaks) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(film);
        for (double time : {0.03, 1.02})    // in its beeps
            if (withBreaks) AddFilm(item, time, 100);
        std::string sound;
        list.Watch([&](IZFrame* frame) {
            int32_t size = 0;
            uint8_t* samples = nullptr;
            frame->FrameAudioGetBytes(&size, &samples);
            // The film has only 60 pictures, so numbers from 100 on belong to the breaks, and
            // their sound is left out.
            if (NumberOf(frame) < 100) sound.append(reinterpret_cast<char*>(samples), size);
        });
        list.Play();
        list.Close();
        return sound;
    };
    const std::string whole = soundOf(false);
    // Makes sure that there is sound to compare at all, since two empty strings would be equal.
    EXPECT_GT(whole.size(), 300'000u);
    // EXPECT_EQ would print hundreds of thousands of bytes on failure.
    EXPECT_TRUE(soundOf(true) == whole);
}

TEST(BreaksPlay, MayBeListsAndLieInLists) {
    OnePass list;
    const ComPtr<IZItem> nested = list.Add("", "playlist");
    ComPtr<IZItem> inner, block;
    // The nested list has 0.4 s of film, 0.2 s of break in it, and 0.4 s more, so 1.0 s. Its own
    // breaks count in that time: 0.8 lies 0.2 s into the second film, which is behind picture 25.
    nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(0, 9)), nullptr, inner.Put());
    nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(20, 29)));
    AddFilm(inner, 0.2, 100);
    ASSERT_EQ(nested.As<IZBreaks>()->BreaksAdd(0.8, nullptr, nullptr, u"playlist", block.Put()), S_OK);
    for (int first : {110, 120})
        block.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(first, first + 4)));
    // The same block comes a second time within the last picture, 29. Both showings count for the
    // length: 1.0 + 0.4 + 0.4 and two more pictures give 1.88.
    nested.As<IZBreaks>()->BreaksAdd(0.98, block.Get(), nullptr, nullptr, nullptr);
    list.Add(LongFilm(), Pictures(200, 201));
    EXPECT_NEAR(list.Duration(), 1.88, 1e-6);
    EXPECT_EQ(list.Play(), "0-5 100-104 6-9 20-25 110-114 120-124 26-29 110-114 120-124 200-201");
}

namespace {

// While the picture is on air the list is told to go to a time within an item. The runs are all
// that is shown, from the start on.
struct Jump {
    int picture, item;
    double time;
    const char* runs;
};
const Jump kJumps[] = {
    {201, 1, 0.08, "200-201 102-104 0-10 110-114 11-19 120-124"},    // from another item
    {201, 1, 0.68, "200-201 112-114 11-19 120-124"},
    {201, 1, 1.0, "200-201 15-19 120-124"},
    {201, 1, 1.28, "200-201 122-124"},
    {3, 1, 0.68, "200-202 100-104 0-3 112-114 11-19 120-124"},    // from the item itself
    {3, 1, 1.28, "200-202 100-104 0-3 122-124"},
    {13, 1, 0.52, "200-202 100-104 0-10 110-114 11-13 8-10 110-114 11-19 120-124"},
    {13, 1, 0, "200-202 100-104 0-10 110-114 11-13 100-104 0-10 110-114 11-19 120-124"},
    {111, 1, 0.72, "200-202 100-104 0-10 110-111 113-114 11-19 120-124"},    // from a break
    {111, 1, 1.0, "200-202 100-104 0-10 110-111 15-19 120-124"},
    {111, 1, 0.08, "200-202 100-104 0-10 110-111 102-104 0-10 110-114 11-19 120-124"},
    {102, 1, 0, "200-202 100-102 100-104 0-10 110-114 11-19 120-124"},
    {122, 1, 1.08, "200-202 100-104 0-10 110-114 11-19 120-122 17-19 120-124"},
    {111, 0, 0.04, "200-202 100-104 0-10 110-111 201-202 100-104 0-10 110-114 11-19 120-124"},
};

class BreaksAndJumps : public testing::TestWithParam<size_t> {};
INSTANTIATE_TEST_SUITE_P(BreaksPlay, BreaksAndJumps, testing::Range<size_t>(0, std::size(kJumps)));

}    // namespace

TEST_P(BreaksAndJumps, PositionsLeadIntoThemAndOutOfThem) {
    const Jump& c = kJumps[GetParam()];
    // The same move is made on the running list and on one stopped just before. Both must show the
    // same pictures.
    for (const bool stops : {false, true}) {
        OnePass list;
        list.Add(LongFilm(), Pictures(200, 202));
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
        for (int first = 100; double time : {0.0, 0.4, 5.0}) AddFilm(item, time, std::exchange(first, first + 10));
        AtPicture(list, c.picture, [&] {
            if (stops) list.file->FilePlayStop(0);
            EXPECT_EQ(list.playlist->PlaylistPosSet(c.item, c.time, 0), S_OK);
            // The position must be told right away, before a frame from the new place has been
            // shown.
            double time = -1;
            list.playlist->PlaylistPosGet(nullptr, nullptr, &time, nullptr);
            EXPECT_NEAR(time, c.time, 1e-4);
            if (stops) list.Start();
        });
        EXPECT_EQ(list.Play(), c.runs) << stops;
    }
}

TEST(BreaksPlay, AListThatTurnsRoundInOneTellsWhereItIs) {
    OnePass list;
    AddFilm(list.Add(LongFilm(), Pictures(0, 19)), 0.4, 100);
    AtPicture(list, 103, [&] {
        double before = -1, after = -1;
        EXPECT_EQ(list.file->FilePosGet(&before), S_OK);
        // Turning within a break mustn't move the place: the break runs back from the picture on
        // air, and the film then goes back from the one behind which the break had come.
        EXPECT_EQ(list.file->FileRateSet(-1), S_OK);
        EXPECT_EQ(list.file->FilePosGet(&after), S_OK);
        EXPECT_NEAR(after, before, 1e-6);
    });
    EXPECT_EQ(list.Play(), "0-10 100-103 102-100 10-0");
}

TEST(BreaksPlay, NewsThatWaitBehindOneStayWhenTheListTurnsRound) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
    AddFilm(item, 0.4, 100, 10);
    std::map<int, std::function<void()>> acts;    // while this picture is shown
    acts[105] = [&] {
        // This kind of change interrupts the item with other pictures and then returns to it.
        // Since a break is on air, it has to wait until that is over.
        const std::string news = "change_type=break " + Pictures(200, 204);
        EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
        EXPECT_EQ(list.file->FileRateSet(-1), S_OK);
        // Added only now, because picture 103 has already been shown once on the way forwards and
        // would have triggered it too early.
        acts[103] = [&] { EXPECT_EQ(list.file->FileRateSet(1), S_OK); };
    };
    list.listener->onFrame = [&](const Record::Entry& frame) {
        // Taking the entry out of the map makes each act happen once, though its picture may come
        // again. It runs on another thread while the frame is held here.
        if (const auto due = acts.extract(frame.number)) std::async(std::launch::async, due.mapped()).get();
    };
    // The break turns back at 105 and forwards again at 103, and plays to its end. Only then come
    // the waiting pictures 200 to 204, and the film after them.
    EXPECT_EQ(list.Play(), "0-10 100-105 104-103 104-109 200-204 11-19");
}

TEST(BreaksPlay, TheListStaysWhereItIsWhenTheFilmGetsAnotherTarget) {
    // Whatever way the new target is to take over, setting it during a break must leave the
    // position that the list tells unchanged.
    for (const std::string type : {"next", "break", "replace"}) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
        AddFilm(item, 0.4, 100);
        AtPicture(list, 102, [&] {
            double before = -1, after = -1;
            EXPECT_EQ(list.file->FilePosGet(&before), S_OK);
            EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr("change_type=" + type)), S_OK);
            EXPECT_EQ(list.file->FilePosGet(&after), S_OK);
            EXPECT_NEAR(after, before, 1e-6) << type;
        });
        list.Play();
    }
}

TEST(BreaksPlay, KeepTheirPlacesWhileNewsInterruptTheItem) {
    // Without the seek the news come at once, and both breaks still follow at their pictures. With
    // it the news are dropped: 0.52 lies 0.12 s into the break at 0.4, which is picture 103.
    for (const bool seeks : {false, true}) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 49));
        AddFilm(item, 0.4, 100);
        AddFilm(item, 1.6, 110);
        AtPicture(list, 5, [&] {
            const std::string news = "change_type=break " + Pictures(200, 204);
            EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
            // Without a seek this compares S_OK with itself.
            EXPECT_EQ(seeks ? list.playlist->PlaylistPosSet(0, 0.52, 0) : S_OK, S_OK);
        });
        EXPECT_EQ(list.Play(),
                  seeks ? "0-5 103-104 11-40 110-114 41-49" : "0-5 200-204 6-10 100-104 11-40 110-114 41-49");
    }
}

// While the frame before them is still shown.
TEST(BreaksPlay, ComeRightBehindNewsThatComeAsTheyAreDue) {
    // The breaks are due right behind the picture at which the news arrive, so both want the same
    // place. The news go first and the breaks follow in their order. At 0.44 they belong to
    // picture 11, which therefore comes between. Backwards everything is mirrored.
    struct {
        double rate, time;
        int during;    // this picture
        const char* runs;
    } cases[] = {{1, 0.4, 10, "0-10 200-204 100-104 110-114 11-19"},
                 {1, 0.02, 0, "0 200-204 100-104 110-114 1-19"},
                 {1, 0.44, 10, "0-10 200-204 11 100-104 110-114 12-19"},
                 {-1, 0.4, 11, "19-11 204-200 114-110 104-100 10-0"}};
    for (const auto& c : cases) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
        for (int first : {100, 110}) AddFilm(item, c.time, first);
        AtPicture(list, c.during, [&] {
            const std::string news = "change_type=break " + Pictures(200, 204);
            EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
        });
        list.file->FileRateSet(c.rate);
        EXPECT_EQ(list.Play(), c.runs);
    }
}

// Clients go back from news early to the place that the list tells.
TEST(BreaksPlay, GoOnWhereNewsHaveInterruptedThem) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19)), advert = AddFilm(item, 0.4, 100, 10);
    std::map<int, std::function<void()>> acts;    // while this picture is shown
    // Here the film of the break itself is interrupted by news, and not the item around it.
    acts[104] = [&] {
        const std::string news = "change_type=break " + Pictures(200, 249);
        EXPECT_EQ(advert.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
    };
    acts[220] = [&] {
        int32_t index = -1;
        double time = -1;
        EXPECT_EQ(list.playlist->PlaylistPosGet(&index, nullptr, &time, nullptr), S_OK);
        // During the news the list tells the place at which the break was left, its fifth picture,
        // number 104.
        EXPECT_NEAR(time, 0.4 + 4 / 25.0, 0.001);
        // Going to just that place ends the news early, and the break goes on there instead of
        // beginning again.
        EXPECT_EQ(list.playlist->PlaylistPosSet(index, time, 0), S_OK);
    };
    list.listener->onFrame = [&](const Record::Entry& frame) {
        if (const auto due = acts.extract(frame.number)) std::async(std::launch::async, due.mapped()).get();
    };
    EXPECT_EQ(list.Play(), "0-10 100-104 200-220 104-109 11-19");
}

TEST(BreaksPlay, ThoseAtTheStartComeBehindNewsThatInterruptTheItemBeforeIt) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
    AddFilm(item, 0, 100);
    const std::string news = "change_type=break " + Pictures(200, 204);
    // Given before the start. The news come ahead of the break, although that is due before the
    // item's first picture.
    EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
    EXPECT_EQ(list.Play(), "200-204 100-104 0-9");
}

TEST(BreaksPlay, ThoseAtTheStartDontWaitForAFeedThatHasHungUpUnderNews) {
    const std::string signal = ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300}));
    std::atomic<bool> isBack{false};
    stream_server::Server sender("", true, [&, calls = 0](const std::string&) mutable {
        // The first call gets the signal. Each later one is held until the flag is set, so the
        // feed stays away after it has hung up.
        if (calls++ > 0) isBack.wait(false);
        return "HTTP/1.1 200 OK\r\n\r\n" + signal;
    });
    sender.seconds = 2;
    OnePass list;
    const ComPtr<IZItem> item = list.Add(sender.Url("http"), "duration=0.4 read_url.max_wait=20000");
    // The break and the news come from a file and don't depend on the feed.
    AddFilm(item, 0, 100);
    const std::string news = "change_type=break " + Pictures(200, 204);
    EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
    auto goOn = [&] {
        // The flag is set before the notification; a thread that wakes up checks the value again.
        isBack = true;
        isBack.notify_all();
    };
    list.listener->onFrame = [&](const Record::Entry& frame) {
        if (frame.number == 104) goOn();
    };
    // Playing starts only when the feed is gone, so the item behind the break can't be ready.
    sender.hasHungUp.wait(false);
    // The last picture of the break brings the feed back. If the break waited for the feed,
    // neither would come.
    EXPECT_THAT(list.Play(), testing::MatchesRegex("200-204 100-104 .*3[0-9]+-3[0-9]+"));
    // Releases the server even if picture 104 was never shown, since a call may still be held
    // there.
    goOn();
}

// The film itself doesn't come on air for that.
TEST(BreaksPlay, APositionInOneLeavesTheFilmsNextTurnWhole) {
    OnePass list;
    list.Add(LongFilm(), Pictures(200, 209));
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
    AddFilm(item, 0.4, 100);
    list.Add(LongFilm(), Pictures(220, 224));
    std::map<int, std::function<void()>> acts;    // while this picture is shown
    // The film has 0.4 s and its break lies at the end, so 0.48 leads to the third picture of the
    // break, 102, past the whole film.
    acts[205] = [&] { EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0.48, 0), S_OK); };
    // The second visit has to show the film from its first picture to its last and then the break
    // in full, as if the first visit had not been.
    acts[222] = [&] { EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK); };
    list.listener->onFrame = [&](const Record::Entry& frame) {
        if (const auto due = acts.extract(frame.number)) std::async(std::launch::async, due.mapped()).get();
    };
    EXPECT_EQ(list.Play(), "200-205 102-104 220-222 0-9 100-104 220-224");
}

// It is off air there, as one that waits for its turn.
TEST(BreaksPlay, LeaveAFilmBehindItsFirstPictureThoughNewsComeInThem) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
    // The break comes within picture 0. The film waits behind its very first picture, which
    // mustn't be taken for a film that hasn't begun.
    AddFilm(item, 0.02, 100);
    AtPicture(list, 102, [&] {
        const std::string news = "change_type=break " + Pictures(200, 204);
        EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
    });
    // The news follow the break, and the film goes on with picture 1 and doesn't show picture 0
    // again.
    EXPECT_EQ(list.Play(), "0 100-104 200-204 1-9");
}

TEST(BreaksPlay, NameTheirFilmAtBothEndsThoughNewsForItComeInThem) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
    AddFilm(item, 0.2, 100);
    // The news have another path than the film, and they are waiting when the end of the break is
    // told.
    AtPicture(list, 102, [&] { EXPECT_EQ(item->FileNameSet(u"red", u"change_type=break duration=0.2"), S_OK); });
    list.Play();
    std::map<std::string, std::string> paths;
    // Keeps the path that goes with each event of the break. Both the start and the end must name
    // the film that the break lies in.
    for (const Record::Entry& entry : list.record.Entries())
        if (entry.event.starts_with("break-")) paths[entry.event] = entry.path;
    EXPECT_THAT(paths, ElementsAre(std::pair("break-done", LongFilm()), std::pair("break-start 0.2", LongFilm())));
}

TEST(BreaksPlay, GoOnWithNewsThatComeInThePauseBehindThem) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9)), advert = AddFilm(item, 0.4, 100);
    item.As<IZProps>()->PropsSet(u"pause_out", u"true");
    list.Add(LongFilm(), Pictures(20, 24));
    ASSERT_EQ(list.Start(), S_OK);
    // The pause at the item's end comes behind its last break, so it is the film of that break
    // which is on air and gets the news.
    list.record.WaitForEvent("pause 0.000");
    const std::string news = "change_type=break " + Pictures(200, 204);
    EXPECT_EQ(advert->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
    list.record.WaitUntil([](const auto& entries) { return entries.back().number == 200; });    // the pause holds it
    // The first picture of the news is shown and held in the pause. After the start it comes again
    // with the others, hence the single 200 in front of 200-204.
    EXPECT_EQ(list.Play(), "0-9 100-104 200 200-204 20-24");
}

TEST(BreaksPlay, BelongToTheFilmInWhichTheyWerePlaced) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
    AddFilm(item, 0.4, 100);
    AtPicture(list, 2, [&] {
        // Queues another film in the same item. The break at 0.4 belongs to the one on air, and
        // must not come a second time within the next.
        const std::string next = "change_type=next " + Pictures(50, 69);
        EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(next)), S_OK);
    });
    EXPECT_EQ(list.Play(), "0-10 100-104 11-19 50-69");
}

TEST(BreaksPlay, ThoseAtAFilmsEndComeBeforeWhatElseItsItemWasGiven) {
    struct {
        const char* type;
        int during;    // this picture
    } cases[] = {{"next", 5}, {"next", 102}, {"break", 102}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type + std::string(" at ") + std::to_string(c.during));
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
        // Both breaks lie at the end of the range of 0.8 s. What the item is given then has to
        // wait for both, whether it comes early in the film or while the first break plays, and
        // whether it is queued or interrupts.
        AddFilm(item, 0.8, 100);
        AddFilm(item, 0.8, 110);
        list.Add(LongFilm(), Pictures(200, 204));
        AtPicture(list, c.during, [&] {
            const std::string parameters = std::string("change_type=") + c.type + " " + Pictures(50, 59);
            EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(parameters)), S_OK);
        });
        EXPECT_EQ(list.Play(), "0-19 100-104 110-114 50-59 200-204");
    }
}

TEST(BreaksPlay, TheFilmGoesOnBehindOneAtItsEndIfItHasGotMoreToShow) {
    for (const bool isOther : {true, false}) {
        for (const bool isSought : {true, false}) {    // a position leads into the break
            OnePass list;
            // The break lies at the item's end, so normally the next item would follow it. Each
            // change gives the item more to show: another film, or a range that ends at 1.2
            // instead of 0.8.
            const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
            AddFilm(item, 0.8, 100);
            list.Add(LongFilm(), Pictures(200, 204));
            auto change = [&] {
                const ComPtr<IZFile> film = item.As<IZFile>();
                EXPECT_EQ(
                    isOther ? film->FileNameSet(BStr(LongFilm()), BStr(Pictures(50, 59))) : film->FileInOutSet(0, 1.2),
                    S_OK);
            };
            AtPicture(list, isSought ? 5 : 102, [&] {
                // Play time 0.9 is 0.1 s into the break, its third picture. The film is then
                // skipped over and has to know its place all the same.
                EXPECT_EQ(isSought ? list.file->FilePosSet(0.9, 0) : S_OK, S_OK);
                change();
            });
            const std::string before = isSought ? "0-5 102-104" : "0-19 100-104";
            // With the longer range the film goes on at picture 20, right behind the old end, and
            // a new film starts from its beginning.
            EXPECT_EQ(list.Play(), before + (isOther ? " 50-59 200-204" : " 20-29 200-204"));
        }
    }
}

// The fade into the break has shown all that the media has.
TEST(BreaksPlay, SoDoesAFilmThatHasFadedOutMeanwhile) {
    OnePass list;
    // The clip has 30 pictures and the range 20. A fade of 0.6 s takes 15 pictures, more than the
    // ten that lie behind the end of the range.
    const ComPtr<IZItem> item = list.Add(MakeClip({.frames = 30}), Pictures(0, 19));
    AddFilm(item, 0.8, 100, 30).As<IZProps>()->PropsSet(u"transition_in::time", u"0.6");
    // The new end lies at picture 25, so 20 to 24 have to be shown behind the break although the
    // fade has already read past them.
    AtPicture(list, 125, [&] { EXPECT_EQ(item.As<IZFile>()->FileInOutSet(0, 1), S_OK); });
    EXPECT_THAT(list.Play(), testing::MatchesRegex("0-.*-129 20-24"));
}

TEST(BreaksPlay, OneThatIsMovedAheadComesAgainUnlessItPlays) {
    struct {
        int during;    // this picture
        double time;
        // Moved while it plays, the break doesn't come again at its new time. Moved after it has
        // played, from 0.2 to 0.6 at picture 10, it lies ahead once more and comes behind picture
        // 15.
        const char* runs;
    } cases[] = {
        {102, 0.4, "0-5 100-104 6-19"}, {102, 5, "0-5 100-104 6-19"}, {10, 0.6, "0-5 100-104 6-15 100-104 16-19"}};
    for (const auto& c : cases) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
        AddFilm(item, 0.2, 100);
        AtPicture(list, c.during, [&] { EXPECT_EQ(item.As<IZBreaks>()->BreaksTimeSet(0, c.time), S_OK); });
        EXPECT_EQ(list.Play(), c.runs);
    }
}

TEST(BreaksPlay, OneThatFailsAtAFilmsEndDoesntCostTheQueuedFilm) {
    const std::string path = MakeFile("going.mp4", ReadWholeFile(LongFilm()));
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
    EXPECT_EQ(item.As<IZBreaks>()->BreaksAdd(0.8, nullptr, BStr(path), nullptr, nullptr), S_OK);
    // The file was there when the break was added, so its length is known, but at its turn the
    // opening fails.
    std::remove(path.c_str());
    AtPicture(list, 5, [&] {
        const std::string next = "change_type=next " + Pictures(50, 59);
        // The queued film has to follow the first directly, as though the failed break had been
        // shown.
        EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(next)), S_OK);
    });
    EXPECT_EQ(list.Play(), "0-19 50-59");
}

// The place is that of the film's last picture, and the break is over: also while newer news interrupt those.
TEST(BreaksPlay, APositionBehindOneEndsNewsThatCameInIt) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
    AddFilm(item, 0.4, 100);
    std::map<int, std::function<void()>> acts;    // while this picture is shown
    // The news arrive within the break and follow it, so the film still waits behind picture 10.
    acts[102] = [&] {
        const std::string news = "change_type=break " + Pictures(200, 249);
        EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
    };
    auto place = [&] {
        double time = -1;
        EXPECT_EQ(list.playlist->PlaylistPosGet(nullptr, nullptr, &time, nullptr), S_OK);
        // Film time 0.4 and the 0.2 s of the finished break give 0.6. This must hold during the
        // first news and also during those that interrupt them.
        EXPECT_NEAR(time, 15 / 25.0, 0.001);
        return time;
    };
    acts[210] = [&] {
        place();
        const std::string newer = "change_type=break " + Pictures(150, 189);
        EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(newer)), S_OK);
    };
    // One picture further than the place that was told is picture 11. Going there drops both news,
    // of which the older one was waiting to go on.
    acts[160] = [&] { EXPECT_EQ(list.playlist->PlaylistPosSet(0, place() + 1 / 25.0, 0), S_OK); };
    list.listener->onFrame = [&](const Record::Entry& frame) {
        if (const auto due = acts.extract(frame.number)) std::async(std::launch::async, due.mapped()).get();
    };
    EXPECT_EQ(list.Play(), "0-10 100-104 200-210 150-160 11-19");
}

// The converter may already wait with the next one.
TEST(BreaksPlay, NewsLeaveAFilmAtItsLastPictureOnAir) {
    // The list converts the film's 25 pictures a second to each of these rates, and the news come
    // at several points in the pattern of repeated or dropped frames.
    for (double rate : {24.0, 25.0, 30.0})
        for (int at = 7; at < 13; ++at) {
            SCOPED_TRACE(testing::Message() << rate << ' ' << at);
            OnePass list;
            list.Set("active_frc", "1");
            Z_VID_PROPS format{};
            format.nWidth = 64, format.nHeight = 48, format.dblRate = rate;
            list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
            const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 29));
            int last = -1, next = -1;
            double place = -1;
            bool hasNews = false;
            list.listener->onFrame = [&](const Record::Entry& frame) {
                const bool isFilm = frame.number < 100;
                // Follows the film's latest picture until the place has been asked for; from then
                // on the first film picture is the one that continues.
                if (isFilm && place < 0) last = frame.number;
                if (isFilm && place >= 0 && next < 0) next = frame.number;
                if (isFilm && frame.number >= at && !std::exchange(hasNews, true))
                    std::async(std::launch::async, [&] {
                        const std::string news = "change_type=break " + Pictures(200, 249);
                        EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
                    }).get();
                // A few pictures into the news, asks for the place and goes one picture further.
                if (frame.number >= 205 && place < 0)
                    std::async(std::launch::async, [&] {
                        EXPECT_EQ(list.playlist->PlaylistPosGet(nullptr, nullptr, &place, nullptr), S_OK);
                        EXPECT_EQ(list.playlist->PlaylistPosSet(0, place + 1 / 25.0, 0), S_OK);
                    }).get();
            };
            list.Play();
            // The place must be that of the picture last seen on air, not of one that was already
            // converted and waiting. The film then goes on with the very next one.
            EXPECT_NEAR(place, last / 25.0, 0.001);
            EXPECT_EQ(next, last + 1);
        }
}

// The operator's start leads on to what came meanwhile.
TEST(BreaksPlay, WhatAFilmGetsInThePauseAtItsEndComesBehindThat) {
    // Everything is added while the list stands in the pause at the item's end. A new break there
    // comes first, then a queued film, then the next item.
    struct {
        bool hasBreak;    // at the end
        bool getsBreak, getsFilm;
        const char* runs;
    } cases[] = {{false, true, false, "0-9 110-114 200-201"},
                 {true, true, false, "0-9 100-104 110-114 200-201"},
                 {true, false, true, "0-9 100-104 50-59 200-201"},
                 {false, true, true, "0-9 110-114 50-59 200-201"}};
    for (const auto& [hasBreak, getsBreak, getsFilm, runs] : cases) {
        SCOPED_TRACE(runs);
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
        const auto options = item.As<IZProps>();
        options->PropsSet(u"pause_out", u"true");
        if (hasBreak) AddFilm(item, 5, 100);
        list.Add(LongFilm(), Pictures(200, 201));
        ASSERT_EQ(list.Start(), S_OK);
        // The pause comes behind the break at the end, if the item has one, so that has already
        // been shown.
        list.record.WaitForEvent("pause 0.000");
        if (getsBreak) AddFilm(item, 5, 110);    // behind which the list doesn't pause again
        // Otherwise the queued film would pause at its own end, too, and the count below would be
        // 2.
        if (getsFilm) options->PropsSet(u"pause_out", u"false");
        if (getsFilm) item->FileNameSet(BStr(LongFilm()), BStr("change_type=next " + Pictures(50, 59)));
        EXPECT_EQ(list.Play(), runs);
        EXPECT_EQ(list.Count("pause 0.000"), 1);
    }
}

// Or it would take the news for the film.
TEST(BreaksPlay, ACommandBehindOneComesBehindNewsThatCameInIt) {
    for (const char* command : {"skip", "seek"}) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 29));
        AddFilm(item, 0.4, 100);
        // Both commands lead to picture 20: one skips 0.4 s from film time 0.4, and the other goes
        // to 0.8. If the command ran before the news, it would move within them or lose them.
        AddCommand(item, 0.4, command, command == std::string("skip") ? "0.4" : "0.8");
        AtPicture(list, 102, [&] {
            const std::string news = "change_type=break " + Pictures(200, 204);
            EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
        });
        EXPECT_EQ(list.Play(), "0-10 100-104 200-204 20-29") << command;
    }
}

TEST(BreaksPlay, AFilmThatIsOpenedAnewMeanwhileGoesOnWithItsNextPicture) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(10, 29));
    AddFilm(film, 0.4, 100);
    // Changing this option during the break makes the film open again. It must not begin anew
    // behind the break, nor repeat picture 20.
    AtPicture(list, 102, [&] { film.As<IZProps>()->PropsSet(u"file::external_audio_offset", u"0"); });
    EXPECT_EQ(list.Play(), "10-20 100-104 21-29");
}

TEST(BreaksPlay, SoDoesAFilmThatAClientClosesMeanwhile) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(10, 29));
    AddFilm(film, 0.4, 100);
    ComPtr<IUnknown> inner;
    // The object inside the item, which a client can reach and close while the item waits behind
    // its break.
    film->ItemInnerGet(inner.Put());
    AtPicture(list, 102, [&] { inner.As<IZObject>()->ObjectClose(); });
    EXPECT_EQ(list.Play(), "10-20 100-104 21-29");
}

// What it has been filled with meanwhile plays from its start, with the breaks there.
TEST(BreaksPlay, SoDoesANestedListThatAClientChangesMeanwhile) {
    // A closed list goes on where it was. One that was stopped has given up its rest, so the next
    // item follows. One with new contents starts from the beginning, and its break at 0.4, which
    // lies past the new end at 0.2, comes there again.
    struct {
        std::function<void(IZPlaylist*)> change;
        const char* runs;
    } cases[] = {{[](IZPlaylist* nested) { QueryFor<IZObject>(nested)->ObjectClose(); }, "0-10 100-104 11-29 50-54"},
                 {[](IZPlaylist* nested) { QueryFor<IZFile>(nested)->FilePlayStop(0); }, "0-10 100-104 50-54"},
                 {[](IZPlaylist* nested) {
                      nested->PlaylistRemoveByIndex(0, -1);
                      nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(30, 34)));
                  },
                  "0-10 100-104 30-34 100-104 50-54"}};
    for (const auto& [change, runs] : cases) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(MakeClip({.frames = 30}), "playlist");
        list.Add(LongFilm(), Pictures(50, 54));
        AddFilm(item, 0.4, 100);
        ComPtr<IUnknown> inner;
        item->ItemInnerGet(inner.Put());
        AtPicture(list, 102, [&] { change(inner.As<IZPlaylist>().Get()); });
        EXPECT_EQ(list.Play(), runs);
    }
}

// The places of a nested list's films move in its time, and that is no seek.
TEST(BreaksPlay, EachPlaysOnceThoughANestedListChangesInFrontOfWhatPlays) {
    // The nested list plays 0 to 9, 20 to 44 and 50 to 54. Taking out the first film, or skipping
    // it, moves all later places by 0.4 s, so a break that has been shown may seem to lie ahead
    // again, yet it mustn't repeat. A break at 0.64 lies 0.24 s into the second film, behind
    // picture 26.
    const struct {
        double time;
        int during;    // this picture; 0: before the start
        std::function<void(IZPlaylist*)> change;
        const char* runs;
    } cases[] = {
        {0.16, 21, [](IZPlaylist* nested) { nested->PlaylistRemoveByIndex(0, 0); }, "0-4 100-104 5-9 20-44 50-54"},
        {0.64, 102, [](IZPlaylist* nested) { nested->PlaylistRemoveByIndex(0, 0); }, "0-9 20-26 100-104 27-44 50-54"},
        {0.16, 21,
         [](IZPlaylist* nested) {
             ComPtr<IZItem> played;
             nested->PlaylistGetByIndex(0, nullptr, nullptr, played.Put());
             played.As<IZProps>()->PropsSet(u"skip", u"true");
         },
         "0-4 100-104 5-9 20-44 50-54"},
        {0.64, 35,
         [](IZPlaylist* nested) {
             ComPtr<IZItem> film;
             nested->PlaylistGetByIndex(1, nullptr, nullptr, film.Put());
             film.As<IZFile>()->FileInOutSet(1.2, 1.8);
         },
         "0-9 20-26 100-104 27-44 50-54"},
        {0.16, 0, [](IZPlaylist* nested) { QueryFor<IZProps>(nested)->PropsSet(u"dynamic", u"true"); },
         "0-4 100-104 5-9 20-44 50-54"},
        // It was still to come, and lies behind what plays now.
        {1, 25,
         [](IZPlaylist* nested) {
             // Adds 2 s of film and moves them to the front while picture 25 plays. The break at 1
             // s now falls into what lies behind, so it comes at once. How many pictures pass
             // until then isn't fixed, and the pattern leaves room.
             const std::string range = Pictures(150, 199);
             nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(range), nullptr, nullptr);
             nested->PlaylistReorder(3, -3);
         },
         "0-9 20-2[5-7] 100-104 2[6-8]-44 50-54"},
    };
    for (const auto& c : cases) {
        // The index of the case, from the distance between its address and the array's start.
        SCOPED_TRACE(&c - cases);
        OnePass list;
        const ComPtr<IZItem> item = list.Add({}, "playlist");
        ComPtr<IUnknown> inner;
        item->ItemInnerGet(inner.Put());
        const auto nested = inner.As<IZPlaylist>();
        for (const std::string& range : {Pictures(0, 9), Pictures(20, 44), Pictures(50, 54)})
            nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(range), nullptr, nullptr);
        AddFilm(item, c.time, 100);
        // With 0 the change is made before the list starts, otherwise while the given picture is
        // on air.
        if (c.during > 0)
            AtPicture(list, c.during, [&] { c.change(nested.Get()); });
        else
            c.change(nested.Get());
        EXPECT_THAT(list.Play(), testing::MatchesRegex(c.runs));
    }
}

// The item comes back as it was when it began to fade out.
TEST(BreaksPlay, WhatHappensInTheFadeIntoOneHoldsBehindIt) {
    // Sends news that interrupt the item, during the fade that leads from it into its break.
    const auto tellNews = [](const ComPtr<IZItem>& item) {
        item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr("change_type=break " + Pictures(200, 229)));
    };
    // Puts the item's end before the break, so nothing of it is left to come back to.
    const auto endBefore = [](const ComPtr<IZItem>& item) { item.As<IZFile>()->FileInOutSet(0, 0.2); };
    struct {
        const char* kind;
        std::function<void(const ComPtr<IZItem>&)> act;
        const char* runs;    // behind the break
    } cases[] = {{"", tellNews, "200-229 11-29 50-54"},
                 {"playlist", tellNews, "200-229 11-29 50-54"},
                 {"", endBefore, "50-54"},
                 {"playlist", endBefore, "50-54"}};
    for (const auto& [kind, act, runs] : cases) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(MakeClip({.frames = 30}), kind);
        list.Add(LongFilm(), Pictures(50, 54));
        AddFilm(item, 0.4, 100, 30).As<IZProps>()->PropsSet(u"transition_in::time", u"0.6");
        // The break comes behind the eleventh picture, so the fourteenth frame lies in the fade of
        // 15. The numbers of mixed pictures aren't checked, only what follows the break.
        list.listener->onFrame = [&, left = 14](const Record::Entry&) mutable {
            if (--left == 0) std::async(std::launch::async, [&] { act(item); }).get();
        };
        EXPECT_THAT(list.Play(), testing::EndsWith(std::string("-129 ") + runs)) << kind;
    }
}

// Though it waits with its next picture; also where only the film inside a list ends there, or a list inside that.
TEST(BreaksPlay, AnItemDoesntComeBackThatEndsBeforeThemByNow) {
    // How many lists lie around the film, and which level gets the new end: 0 is the item with the
    // break, and higher numbers lie further inside.
    for (const auto& [depth, marked] : {std::pair{0, 0}, {1, 0}, {1, 1}, {2, 0}, {2, 1}, {2, 2}}) {
        OnePass list;
        const std::string film = MakeClip({.frames = 30});
        ComPtr<IZItem> levels[3]{list.Add(depth ? "" : film, depth ? "playlist" : "")};
        // Each level is added to the one above it. The last one is the film, and those before it
        // are empty lists.
        for (int i = 1; i <= depth; ++i)
            levels[i - 1].As<IZPlaylist>()->PlaylistAdd(nullptr, i < depth ? nullptr : BStr(film).Get(),
                                                        i < depth ? u"playlist" : u"", nullptr, levels[i].Put());
        list.Add(LongFilm(), Pictures(50, 54));
        AddFilm(levels[0], 0.4, 100);
        // The film waits at picture 11 while its break plays. An end at 0.2 lies before that on
        // any level, so the next item must follow.
        AtPicture(list, 102, [&, marked = marked] { EXPECT_EQ(levels[marked]->FileInOutSet(0, 0.2), S_OK); });
        EXPECT_EQ(list.Play(), "0-10 100-104 50-54") << depth << " " << marked;
    }
}

TEST(BreaksPlay, ShowNothingMoreWhenAClientEndsThemInAPause) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 29));
    const ComPtr<IZItem> advert = AddFilm(item, 0.4, 100);
    AtPicture(list, 102, [&] {
        list.file->FilePlayPause(0);
        // Shortens the break to less than one picture while the list is paused in it. After the
        // start no further picture of it may come, and the film goes on with 11.
        EXPECT_EQ(advert.As<IZFile>()->FileInOutSet(0, 0.001), S_OK);
        list.Start();
    });
    EXPECT_EQ(list.Play(), "0-10 100-102 11-29");
}

TEST(BreaksPlay, DontComeAgainBehindANewInPoint) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 29));
    AddFilm(item, 0.4, 100);
    // Times count from the in point, so the new one at 0.4 moves the break to film time 0.8, ahead
    // of picture 13. It has been shown and must not return there.
    AtPicture(list, 13, [&] { EXPECT_EQ(item.As<IZFile>()->FileInOutSet(0.4, 1.2), S_OK); });
    EXPECT_EQ(list.Play(), "0-10 100-104 11-29");
}

TEST(BreaksPlay, OnesThatARangeHasMovedBehindTheItemComeWhenItMovesThemBack) {
    // The break lies behind picture 20. The first change moves it to picture 10, which has already
    // passed at 13, and the second one moves it back. It has to play once at its old place, not
    // immediately.
    const struct {
        double time;
        int first;
        double in, out;    // between two changes
        const char* runs;
    } cases[] = {{-0.4, 0, 0, 0.8, "0-20 100-104 21-29"}, {0.4, 10, 0, 1.2, "10-20 100-104 21-29"}};
    for (const auto& c : cases) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(c.first, 29));
        AddFilm(item, c.time, 100);
        AtPicture(list, 13, [&] {
            EXPECT_EQ(item.As<IZFile>()->FileInOutSet(c.in, c.out), S_OK);
            EXPECT_EQ(item.As<IZFile>()->FileInOutSet(c.first / 25.0, 1.2), S_OK);
        });
        EXPECT_EQ(list.Play(), c.runs);
    }
}

TEST(BreaksPlay, ThoseBehindANewEndComeThere) {
    // Breaks that now lie past the item's new end come there one after the other. In the first
    // case the end has moved to 0.4 while picture 15 is on air, so they follow immediately. In the
    // last case the list runs backwards, and the new in point at picture 20 is the end that has
    // been passed.
    const struct {
        int during;    // this picture
        double rate, in, out;
        std::array<double, 3> times;
        const char* runs;
    } cases[] = {{15, 1, 0, 0.4, {0.2, 0.8, 1}, "0-5 100-104 6-15 110-114 120-124 200-201"},
                 {102, 1, 0, 0.1, {0.2, 0.8, 1}, "0-5 100-104 110-114 120-124 200-201"},
                 {102, 1, 0, 0.1, {-1, 0.8, 1}, "0-5 100-104 110-114 120-124 200-201"},
                 {15, -1, 0.8, 1.2, {-1, -0.8, 1}, "29-26 124-120 25-15 114-110 104-100"}};
    for (const auto& c : cases) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 29));
        for (int first = 100; double time : c.times) AddFilm(item, time, std::exchange(first, first + 10));
        if (c.rate > 0) list.Add(LongFilm(), Pictures(200, 201));
        list.file->FileRateSet(c.rate);
        AtPicture(list, c.during, [&] { EXPECT_EQ(item.As<IZFile>()->FileInOutSet(c.in, c.out), S_OK); });
        EXPECT_EQ(list.Play(), c.runs) << c.during << " " << c.rate;
    }
}

TEST(BreaksPlay, OnesThatANewEndMovesBehindTheItemComeLate) {
    OnePass cut;
    // The header still tells the full 4 s, so a break at -1 belongs at 3 s. The second half is
    // zeros, and the pictures end before that time.
    std::string film = ReadWholeFile(MakeClip({.name = "whole.mkv"}));    // 4 s, as its header goes on to say
    std::fill(film.begin() + std::ssize(film) / 2, film.end(), '\0');     // a copy that never got so far
    // The break is reached only by the film's early end, and has to come there instead of being
    // lost.
    AddFilm(cut.Add(MakeFile("cut.mkv", film)), -1, 100);
    cut.Add(LongFilm(), Pictures(200, 201));
    EXPECT_THAT(cut.Play(), testing::MatchesRegex("0-.* 100-104 200-201"));

    OnePass changed;
    const ComPtr<IZItem> item = changed.Add(LongFilm(), Pictures(0, 29));
    AddFilm(item, -0.4, 100);
    // The range shrinks from 1.2 to 0.8 s, so -0.4 moves from picture 20 to picture 10. At picture
    // 13 that has passed without the break being shown, and it comes right away.
    AtPicture(changed, 13, [&] { EXPECT_EQ(item.As<IZFile>()->FileInOutSet(0, 0.8), S_OK); });
    EXPECT_EQ(changed.Play(), "0-13 100-104 14-19");
}

TEST(BreaksPlay, ASeekInOneMovesIt) {
    // A seek counts in the time of what is on air. In a film that is the file's own time, so 101 /
    // 25 means picture 101, while in a list with the same pictures it is 0.04.
    for (const bool isList : {false, true}) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
        if (isList) {
            ComPtr<IZItem> block;
            ASSERT_EQ(item.As<IZBreaks>()->BreaksAdd(0.4, nullptr, nullptr, u"playlist", block.Put()), S_OK);
            block.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(100, 104)));
        } else {
            AddFilm(item, 0.4, 100);
        }
        AtPicture(list, 103, [&] {
            const BStr time(std::to_string(isList ? 0.04 : 101 / 25.0));
            // The command reports that it has moved the list, which must stay within the break and
            // not seek in the film around it.
            EXPECT_EQ(list.object->ObjectCommandExecute(u"seek", time, nullptr, nullptr), PLAYLIST_E_MOVED);
        });
        EXPECT_EQ(list.Play(), "0-10 100-103 101-104 11-19") << isList;
    }
}

TEST(BreaksPlay, ACommandThatSkipsCountsFromItsOwnPlace) {
    // A skip counts from the place where the command lies. In the break at 0.2, 0.08 leads to
    // 0.28, which is picture 7. At the end of the first film, 0.4 jumps over the whole second
    // film, and 0.48 leads two pictures into the third. Beyond the end of the list nothing more is
    // shown.
    const struct {
        double time;    // below 0: as an entry behind the first film
        const char *skip, *runs;
    } cases[] = {{-1, "0.4", "0-9 100-109"},
                 {-1, "0.8", "0-9"},
                 {-1, "0", "0-9 50-59 100-109"},
                 {5, "0.4", "0-9 100-109"},
                 {5, "0.48", "0-9 102-109"},
                 {0.2, "0.08", "0-5 7-9 50-59 100-109"},
                 {0, "0.08", "2-9 50-59 100-109"},
                 {0, "9", ""},
                 {0.2, "9", "0-5"},
                 {5, "9", "0-9"}};
    for (const auto& c : cases) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
        if (c.time < 0)
            list.playlist->PlaylistCommandAdd(u"skip", BStr(c.skip));
        else
            AddCommand(item, c.time, "skip", c.skip);
        for (int first : {50, 100}) list.Add(LongFilm(), Pictures(first, first + 9));
        EXPECT_EQ(list.Play(), c.runs) << c.time << " " << c.skip;
    }
}

TEST(BreaksPlay, ACommandThatLeadsAheadDoesntCatchAListThatIsRewound) {
    // Each command lies between two places and leads forwards. A list running backwards would be
    // thrown ahead, come back and meet it again without end, so it has to pass over the command.
    const struct {
        double time;    // below 0: as an entry behind the first film
        const char *name, *param;
    } cases[] = {{-1, "skip", "0.2"}, {-1, "seek_list", "0.6"}, {0.2, "skip", "0.08"}, {0.2, "seek_list", "0.32"}};
    for (const auto& c : cases) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
        if (c.time < 0)
            list.playlist->PlaylistCommandAdd(BStr(c.name), BStr(c.param));
        else
            AddCommand(item, c.time, c.name, c.param);
        list.Add(LongFilm(), Pictures(50, 59));
        list.file->FileRateSet(-1);
        // A negative position counts from the end, from where the list plays back to its start.
        list.file->FilePosSet(-1, 0);    // to the end
        EXPECT_EQ(list.Play(), "59-50 9-0") << c.time << " " << c.name;
    }
}

TEST(BreaksPlay, DontComeAgainWhenTheInPointMovesMeanwhile) {
    // The new in point, 0.6, is picture 15. Whether the item hasn't begun or waits at picture 11,
    // it goes on with 15. The break's time is relative to that point and moves along, yet it isn't
    // shown again.
    for (auto [place, runs] : {std::pair{0.0, "100-104 15-29"}, {0.4, "0-10 100-104 15-29"}}) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 29));
        AddFilm(item, place, 100);
        AtPicture(list, 102, [&] { EXPECT_EQ(item.As<IZFile>()->FileInOutSet(0.6, 1.2), S_OK); });
        EXPECT_EQ(list.Play(), runs);
    }
}

TEST(BreaksPlay, AnInPointThatIsTakenBackMeanwhileLeavesTheItemWhereItWaits) {
    // In the first case the item hasn't begun, so it starts at the final in point, picture 5. In
    // the second it waits with picture 21, and the passing in point at picture 25 mustn't have
    // pushed it ahead.
    for (auto [place, in, runs] : {std::tuple{0.0, 0.2, "100-104 5-29"}, {0.4, 0.2, "10-20 100-104 21-29"}}) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(10, 29));
        AddFilm(item, place, 100);
        AtPicture(list, 102, [&, in = in] {
            EXPECT_EQ(item.As<IZFile>()->FileInOutSet(1, 1.2), S_OK);
            EXPECT_EQ(item.As<IZFile>()->FileInOutSet(in, 1.2), S_OK);
        });
        EXPECT_EQ(list.Play(), runs);
    }
}

TEST(BreaksPlay, APositionInOneTakesTheItemThatWaitsIntoItsNewRange) {
    // Unlike a mere change of range, a position inside the break also places the item behind it.
    // The break at 0.4 then lies 0.4 s behind the new in point of 0.6, at picture 25, so the film
    // goes on with 26. For a break at 0 it begins with the new first picture.
    for (auto [place, in, runs] :
         {std::tuple{0.0, 0.0, "100-102 101-104 0-29"}, {0.4, 0.6, "10-20 100-102 101-104 26-29"}}) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(10, 29));
        AddFilm(item, place, 100);
        AtPicture(list, 102, [&, in = in, place = place] {
            EXPECT_EQ(item.As<IZFile>()->FileInOutSet(in, 1.2), S_OK);
            EXPECT_EQ(list.playlist->PlaylistPosSet(0, place + 0.04, 0), S_OK);
        });
        EXPECT_EQ(list.Play(), runs);
    }
}

TEST(BreaksPlay, APositionInOneThatCameLateLeavesTheItemWhereItWaits) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 49));
    AddFilm(item, -0.4, 100);
    std::map<int, std::function<void()>> acts;                                       // while this picture is shown
    // At -0.4 of 2 s the break was due at 1.6. The new end at 1.4 moves it to 1.0, which has
    // passed at picture 33, so it comes late.
    acts[33] = [&] { EXPECT_EQ(item.As<IZFile>()->FileInOutSet(0, 1.4), S_OK); };    // its time is 1 by now
    // In play time the break takes 1.0 to 1.2, so 1.12 is picture 103, and the 1.08 set next is
    // 102. The film must stay at 34 throughout and not fall back to the break's new place at
    // picture 25.
    acts[101] = [&] { EXPECT_EQ(list.playlist->PlaylistPosSet(0, 1.12, 0), S_OK); };
    acts[103] = [&] { EXPECT_EQ(list.playlist->PlaylistPosSet(0, 1.08, 0), S_OK); };
    list.listener->onFrame = [&](const Record::Entry& frame) {
        if (const auto due = acts.extract(frame.number)) std::async(std::launch::async, due.mapped()).get();
    };
    EXPECT_EQ(list.Play(), "0-33 100-101 103-102 103-104 34");
}

TEST(BreaksPlay, ThoseOfADocumentReplaceTheOneOnAir) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
    AddFilm(item, 0.4, 100);
    AtPicture(list, 102, [&] {
        BStr saved;
        EXPECT_EQ(item.As<IZPersist>()->PersistSaveToString(nullptr, saved.Put(), nullptr), S_OK);
        // Loads the item's own document while its break is on air. The break that plays is
        // finished, then the film begins again with the break from the document, and the count
        // below shows that the old one hasn't stayed beside it.
        EXPECT_EQ(item.As<IZPersist>()->PersistLoad(nullptr, saved.Get(), nullptr), S_OK);
    });
    EXPECT_EQ(list.Play(), "0-10 100-104 0-10 100-104 11-19");    // the film begins anew
    int32_t count = 0;
    item.As<IZBreaks>()->BreaksGetCount(&count, nullptr);
    EXPECT_EQ(count, 1);
}

TEST(BreaksPlay, AnItemsDocumentFromBeforeTheyCameRemovesThem) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
    BStr saved;
    EXPECT_EQ(item.As<IZPersist>()->PersistSaveToString(nullptr, saved.Put(), nullptr), S_OK);
    AddFilm(item, 0.4, 100);
    // The document was saved before the break was added, so loading it must take the break away
    // and not merely add what the document holds.
    EXPECT_EQ(item.As<IZPersist>()->PersistLoad(nullptr, saved.Get(), nullptr), S_OK);
    EXPECT_EQ(list.Play(), "0-19");
}

TEST(BreaksPlay, CountBackFromTheEndOfAFilmThatIsShorterThanItsRange) {
    OnePass list;
    // The range asks for more than the 10 s of film, so it really ends at 10. Counting back 0.2 s
    // gives 9.8, which is picture 245.
    AddFilm(list.Add(LongFilm(), "in=9.6 out=20"), -0.2, 100);
    EXPECT_EQ(list.Play(), "240-245 100-104 246-249");
}

TEST(BreaksPlay, AStartGoesOnInTheBreakThatWasStopped) {
    OnePass list;
    AddFilm(list.Add(LongFilm(), Pictures(0, 19)), 0.4, 100);
    list.listener->onFrame = [&](const Record::Entry& frame) {
        // The condition on the count keeps the list from stopping again if picture 102 is shown
        // once more after the start.
        if (frame.number == 102 && list.Count("stop 0.000") == 0) list.file->FilePlayStop(0);
    };
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("stop 0.000");
    EXPECT_EQ(list.State(), eZS_Stopped);
    EXPECT_EQ(list.Play(), "0-10 100-104 11-19");
    // The start continues the break with the pictures that were left. It is not told a second
    // time.
    EXPECT_EQ(list.Count("break-start 0.4"), 1);
}

TEST(BreaksPlay, AStopBreakStopsOnce) {
    const struct {
        double time;
        const char *before, *runs;
    } cases[] = {{0, "", "100-104 10-29 200-201"},
                 {0.4, "10-20", "10-20 100-104 21-29 200-201"},
                 {5, "10-29", "10-29 100-104 200-201"}};
    for (auto& c : cases) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(10, 29));
        list.Add(LongFilm(), Pictures(200, 201));
        AddCommand(item, c.time, "stop");
        // Has the same time as the stop and was added after it, so it has to wait for the next
        // start.
        AddFilm(item, c.time, 100);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("stop 0.000");
        // What was shown up to the stop: nothing for a stop at 0, since that comes before the
        // first picture.
        EXPECT_EQ(list.Runs(), c.before);
        // The new start mustn't run into the same stop again. It goes on with the film of the
        // break.
        EXPECT_EQ(list.Play(), c.runs);
        EXPECT_EQ(list.Count("stop 0.000"), 1);
    }
}

TEST(BreaksPlay, ACommandMayMoveTheList) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 29));
    AddFilm(item, 0.2, 100);
    // Time 0.8 is picture 20. The seek leaves out the break behind it at the same time, and the
    // one at 0.6 that it jumps over.
    AddCommand(item, 0.2, "seek", "0.8");
    AddFilm(item, 0.2, 110);
    AddFilm(item, 0.6, 120);
    // Aimed at the item itself, and lies past the place sought, so it still runs once.
    AddCommand(item, 1, "mute", "true", item.Get());
    EXPECT_EQ(list.Play(), "0-5 100-104 20-29");
    EXPECT_EQ(list.Count("break-command 1.0"), 1);
    EXPECT_EQ(list.Count("break-command error-execute"), 0);
}

TEST(BreaksPlay, OneThatFailsIsToldAndPassedOver) {
    const std::string path = MakeFile("going.mp4", ReadWholeFile(LongFilm()));
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
    // All of these were added while the file existed, and fail when their turn comes. Places at
    // the start, in the middle, beside a working break and at the end are covered.
    for (double time : {0.0, 0.2, 0.4, 5.0})
        item.As<IZBreaks>()->BreaksAdd(time, nullptr, BStr(path), nullptr, nullptr);
    std::remove(path.c_str());
    AddFilm(item, 0.4, 100);
    // Commands can't be carried out on an entry that is a command itself, so the break aimed at it
    // fails, too.
    ComPtr<IZItem> deaf;    // a target that takes no commands
    list.playlist->PlaylistCommandAdd(u"mute", nullptr, nullptr, nullptr, deaf.Put());
    AddCommand(item, 0.6, "pause", "", deaf.Get());
    // Neither the failed films nor the failed command cost a picture of the item or of the break
    // that works.
    EXPECT_EQ(list.Play(), "0-10 100-104 11-19");
    EXPECT_EQ(list.Count("break-start error-start"), 4);
    EXPECT_EQ(list.Count("break-command error-execute"), 1);
}

// Its film is looked for again and again, and is there when half of the item is over.
TEST(BreaksPlay, OneThatIsMissingAtItsTimeHasLostItsTurn) {
    const std::string path = MakeFile("late.mp4", ReadWholeFile(LongFilm()));
    OnePass list;
    list.Set("rate_control", "1");
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 99));
    // Due behind picture 30. The file is removed at once and comes back while picture 50 is on
    // air, so it is too late for this pass.
    EXPECT_EQ(item.As<IZBreaks>()->BreaksAdd(1.2, nullptr, BStr(path), nullptr, nullptr), S_OK);
    std::remove(path.c_str());
    AtPicture(list, 50, [] { MakeFile("late.mp4", ReadWholeFile(LongFilm())); });
    EXPECT_EQ(list.Play(), "0-99");
    // Counts the pictures before the failure is told. It must be at least 31, as the break's turn
    // comes only then, and below 50, so that the failure isn't held back until the file returns.
    int shown = 0;
    for (const Record::Entry& entry : list.record.Entries()) {
        if (entry.event == "break-start error-start") break;
        shown += entry.event.empty();
    }
    EXPECT_THAT(shown, testing::AllOf(testing::Ge(31), testing::Lt(50)));
}

// Its sender takes the call and says nothing, or its disk doesn't answer.
TEST(BreaksPlay, OneThatHangsCostsOnlyItself) {
    const stream_server::Server sender("", false);
    const EndlessOpening film;
    // One target takes the connection and stays silent, the other is a file whose opening doesn't
    // end. The break that hangs lies at the start, before, beside or behind the working ones.
    const struct {
        std::string target;
        double time;
        const char* runs;
    } cases[] = {{sender.Url(), 0, "0-10 100-104 11-19 110-114"},
                 {sender.Url(), 0.2, "0-10 100-104 11-19 110-114"},
                 {sender.Url(), 0.4, "0-10 100-104 11-19 110-114"},
                 {sender.Url(), 5, "0-10 100-104 11-19 110-114"},
                 {"file://" + film.path, 0.2, "0-10 100-104 11-19 110-114"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.target + " at " + std::to_string(c.time));
        OnePass list;
        // Without this the target would be tried already when the break is added, and that would
        // wait.
        list.Set("object::file.check_at_add", "false");
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
        const std::string patient =
            "open_url.max_wait=3600000 open_file.max_wait=3600000 read_url.max_wait=3000 read_file.max_wait=3000";
        // Two that hang in a row at the same time. Both must be given up and told, while the film
        // and the two working breaks are shown in full.
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(item.As<IZBreaks>()->BreaksAdd(c.time, nullptr, BStr(c.target), BStr(patient), nullptr), S_OK);
        AddFilm(item, 0.4, 100);
        AddFilm(item, 5, 110);
        EXPECT_EQ(list.Play(), c.runs);
        EXPECT_EQ(list.Count("break-start error-start"), 2);
    }
}

// The item plays on until then, and so do its other breaks. The feed comes behind one of these, or at its time.
TEST(BreaksPlay, AFeedThatComesLateIsShown) {
    for (const bool isBehind : {true, false}) {
        LateFeed late;
        OnePass list;
        list.Set("object::file.check_at_add", "false");
        list.Set("rate_control", "1");
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 99));
        ComPtr<IZItem> feed;
        item.As<IZBreaks>()->BreaksAdd(0.16, nullptr, BStr(late.sender.Url("http")), u"duration=0.2", feed.Put());
        AddFilm(item, 0.2, 100);
        // Asks for a frame without waiting, and so only tells whether the feed has delivered one
        // by now.
        auto isThere = [&] {
            ComPtr<IZFrame> frame;
            return SUCCEEDED(feed.As<IZObject>()->ObjectFrameGet(frame.Put(), u"max_wait=0"));
        };
        list.listener->onFrame = [&](const Record::Entry& frame) {
            // Lets the feed go at the chosen picture, once. If it is to come at its own time, this
            // holds the frame until the feed has a picture, so it is ready when picture 5 is over.
            if (frame.number != (isBehind ? 104 : 5) || late.isWanted.try_wait()) return;
            late.isWanted.count_down();
            while (!isBehind && !isThere()) std::this_thread::yield();
        };
        // When it arrives in time the feed comes behind picture 5, ahead of the break at 0.2. When
        // it is late it comes somewhere behind that break, and the film's run around it can't be
        // predicted.
        const std::string together = "0-5 3[0-9]+-3[0-9]+ 100-104 6-99";
        EXPECT_THAT(list.Play(), testing::MatchesRegex(isBehind ? "0-5 100-104 .*3[0-9]+-3[0-9]+ .*-99" : together));
        EXPECT_EQ(list.Count("break-start error-start"), 0);
    }
}

TEST(BreaksPlay, AHaltAtTheItemsStartComesWithItsFirstBreak) {
    // Behind a pause the picture that stood comes as a new one.
    for (const auto& [halt, runs] :
         {std::pair<std::string, std::string>{"pause", "200-201 100 100-104 0-9"}, {"stop", "200-201 100-104 0-9"}}) {
        OnePass list;
        list.Add(LongFilm(), Pictures(200, 201));
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
        AddFilm(item, 0, 100);
        // The halt belongs to the item, but its first break is what is shown first, so the halt
        // comes with that. It must not come again when the film itself begins.
        item.As<IZProps>()->PropsSet(BStr(halt + "_in"), u"0.2");
        EXPECT_EQ(list.Play(), runs);
        EXPECT_EQ(list.Count(halt + " 0.200"), 1);
    }
}

TEST(BreaksPlay, TheirOwnPauseAtTheItemsStartComesBehindAStopToo) {
    for (const bool stops : {false, true}) {
        OnePass list;
        // The stop needs an item in front of it here, so that it lies between two items and not at
        // the start of the list.
        if (stops) list.Add(LongFilm(), Pictures(200, 201));
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
        if (stops) item.As<IZProps>()->PropsSet(u"stop_in", u"0.2");
        AddFilm(item, 0, 100).As<IZProps>()->PropsSet(u"pause_in", u"0.2");
        // The pause holds the first picture of the break, which then comes again as a new one,
        // hence the single 100.
        EXPECT_THAT(list.Play(), testing::EndsWith("100 100-104 0-9")) << stops;
        EXPECT_EQ(list.Count("pause 0.200"), 1);
    }
}

TEST(BreaksPlay, APauseAtTheItemsEndComesBehindItsLastBreak) {
    // The pause may come from a command entry behind the item or from the item's own option.
    // Either way the break past the end has to be over first.
    for (const bool byCommand : {false, true}) {
        SCOPED_TRACE(byCommand ? "command" : "option");
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
        AddFilm(item, 5, 100);
        if (byCommand)
            list.playlist->PlaylistCommandAdd(u"pause_last", u"0.2");
        else
            item.As<IZProps>()->PropsSet(u"pause_out", u"0.2");
        list.Add(LongFilm(), Pictures(200, 201));
        EXPECT_THAT(list.Play(), testing::MatchesRegex("0-9 100-104( 104)* 200-201"));
        EXPECT_EQ(list.Count("break-done"), 1);
        const auto held = list.FramesFrom("pause 0.200", "start pause-done");
        // A pause of 0.2 s takes five frames, and each must repeat the last picture of the break,
        // not the last one of the film.
        EXPECT_THAT(held,
                    testing::AllOf(testing::SizeIs(5), testing::Each(testing::Field(&Record::Entry::number, 104))));
    }
}

TEST(BreaksPlay, APauseAtTheItemsEndComesBehindNewsInItsLastBreak) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
    AddFilm(item, 5, 100);
    item.As<IZProps>()->PropsSet(u"pause_out", u"0.2");
    list.Add(LongFilm(), Pictures(200, 201));
    AtPicture(list, 102, [&] {
        // News given to the item during its last break still belong to the item, so the pause at
        // its end waits for them and then holds their last picture, 154.
        const std::string news = "change_type=break " + Pictures(150, 154);
        EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
    });
    EXPECT_THAT(list.Play(), testing::MatchesRegex("0-9 100-104 150-154( 154)* 200-201"));
    EXPECT_EQ(list.Count("pause 0.200"), 1);
}

TEST(BreaksPlay, BackwardsTheyPlayInTheOppositeOrder) {
    // Picture 20 begins at 0.4, so backwards both breaks there come before it, the later added one
    // first. With a single picture in the film all breaks but the one at 0 come before that
    // picture.
    for (auto [last, runs] :
         {std::pair{29, "134-130 29-21 124-120 114-110 20-10 104-100"}, {10, "134-130 124-120 114-110 10 104-100"}}) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(10, last));
        for (int first = 100; double time : {0.0, 0.4, 0.4, 5.0}) AddFilm(item, time, std::exchange(first, first + 10));
        list.file->FileRateSet(-1);
        EXPECT_EQ(list.Play(), runs);
    }
}

TEST(BreaksPlay, APositionAtTheEndOfOneLeadsBehindIt) {
    // The first break takes 0.4 to 0.6 of the play time, so 0.6 is just behind it, and the second
    // one in the same picture follows. The second ends at 0.82, from where the film goes on with
    // 11. The third lies at 0.68 + 0.4 and ends at 1.28, so the next is picture 18.
    for (auto [time, runs] : {std::pair{0.6, "0-3 110-114 11-17 120-124 18-19"},
                              {0.82, "0-3 11-17 120-124 18-19"},
                              {0.84, "0-3 11-17 120-124 18-19"},
                              {1.28, "0-3 18-19"}}) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
        for (int first = 100; double at : {0.4, 0.42, 0.68}) AddFilm(item, at, std::exchange(first, first + 10));
        AddCommand(item, 0.4, "mute", "false");
        AtPicture(list, 3, [&] { EXPECT_EQ(list.playlist->PlaylistPosSet(0, time, 0), S_OK); });
        EXPECT_EQ(list.Play(), runs) << time;
    }
}

TEST(BreaksPlay, BackwardsAPositionBehindTheFirstOneIsTheFilmsFirstPicture) {
    // The break takes the first 0.2 s of the item. Backwards the position 0.2 is the film's first
    // picture, 20, and 0.24 is 21. The break then follows, and isn't entered directly from the
    // position.
    for (auto [time, runs] : {std::pair{0.2, "49-45 20 104-100 9-0"}, {0.24, "49-45 21-20 104-100 9-0"}}) {
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 9));
        AddFilm(list.Add(LongFilm(), Pictures(20, 29)), 0, 100);
        list.Add(LongFilm(), Pictures(40, 49));
        list.file->FileRateSet(-1);
        AtPicture(list, 45, [&] { EXPECT_EQ(list.playlist->PlaylistPosSet(1, time, 0), S_OK); });
        EXPECT_EQ(list.Play(), runs) << time;
    }
}

TEST(BreaksPlay, TurnedRoundInABreakTheItemGoesOnWhereItWas) {
    const struct {
        std::vector<double> times;
        int firstRate;
        std::string breaks, film;    // the film's pictures behind them, and behind news that have come in the first one
    } kTurns[] = {
        {{0.4}, 1, "10-20 100-102 101-100", " 20-10"},
        {{0.4}, -1, "29-21 104-102 103-104", " 21-29"},
        {{5}, 1, "10-29 100-102 101-100", " 29-10"},
        {{5}, -1, "104-102 103-104", ""},
        {{0.76}, 1, "10-29 100-102 101-100", " 29-10"},
        {{0.76}, -1, "104-102 103-104", ""},
        {{0.76, 5}, -1, "114-110 104-102 103-104 110-114", ""},
        {{0}, 1, "100-102 101-100", ""},
        {{0}, -1, "29-10 104-102 103-104", " 10-29"},
    };
    // Each turn happens at picture 102, once alone and once with news that wait for the end of the
    // break.
    for (const auto& c : kTurns)
        for (const bool hasNews : {false, true}) {
            OnePass list;
            const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(10, 29));
            for (int first = 100; double time : c.times) AddFilm(item, time, std::exchange(first, first + 10));
            list.file->FileRateSet(c.firstRate);
            AtPicture(list, 102, [&] {
                const BStr news("change_type=break " + Pictures(200, 204));
                if (hasNews) {
                    EXPECT_EQ(item.As<IZFile>()->FileNameSet(BStr(LongFilm()), news), S_OK);
                }
                // The opposite of the first direction. The break goes back from its own picture,
                // and the film continues with the one last shown before it. If the film had
                // nothing on that side, it is over, or it is played back whole.
                list.file->FileRateSet(-c.firstRate);
            });
            // The news play in the direction that the list has by then, between the break and the
            // film.
            const std::string news = !hasNews ? "" : c.firstRate > 0 ? " 204-200" : " 200-204";
            EXPECT_EQ(list.Play(), c.breaks + news + c.film) << c.times.front() << " " << c.firstRate;
        }
}

TEST(BreaksPlay, BackwardsOneComesBeforeTheFrameThatItLiesIn) {
    // Picture 29 lasts from 0.76 to 0.8 in the item's time, so both 0.78 and 0.76 come before it
    // when the list runs backwards, and 0.74 belongs to picture 28.
    for (auto [time, runs] : {std::pair{0.78, "104-100 29-10"},
                              {0.76, "104-100 29-10"},
                              {0.74, "29 104-100 28-10"},
                              {0.02, "29-11 104-100 10"}}) {
        OnePass list;
        AddFilm(list.Add(LongFilm(), Pictures(10, 29)), time, 100);
        list.file->FileRateSet(-1);
        EXPECT_EQ(list.Play(), runs) << time;
    }
}

TEST(BreaksPlay, BackwardsOneThatIsAddedJustBeforeItsTurnHasThat) {
    for (auto [place, runs] : {std::pair{5.5, "29-10"},
                               {4.5, "29-15 104-100 14-10"},
                               {3.5, "29-14 104-100 13-10"},
                               {2.5, "29-13 104-100 12-10"}}) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(10, 29));
        list.file->FileRateSet(-1);
        // Places are given in pictures from the start, so 5.5 lies in picture 15, which is on air:
        // that turn has passed. 4.5 lies in picture 14, the next one, and must be taken although
        // it may already be prepared.
        AtPicture(list, 15, [&] { AddFilm(item, place / 25, 100); });
        EXPECT_EQ(list.Play(), runs) << place;
    }
}

// Documents round times to six digits.
TEST(BreaksPlay, OneThatRoundingPutsJustBeforeAPictureBelongsToThat) {
    using Act = std::function<void(TestList&, const ComPtr<IZItem>&)>;
    // Makes an act that only sets the rate.
    auto turn = [](double rate) { return [rate](TestList& list, const auto&) { list.file->FileRateSet(rate); }; };
    // A time of 0.4 less a few millionths would lie in picture 9 if taken exactly, but belongs to
    // picture 10. Each case must give the same result with and without that deviation, whether the
    // place is asked for, the list turns on either side of it, or a seek goes to the picture.
    const struct {
        const char* what;
        double firstRate;
        int picture;    // while it is shown
        Act act;
        const char* runs;
    } cases[] = {
        {"place", 1, 10,
         [](TestList& list, const auto&) {
             double place = -1;
             EXPECT_EQ(list.playlist->PlaylistPosGet(nullptr, nullptr, &place, nullptr), S_OK);
             EXPECT_NEAR(place, 0.4, 1e-4);
         },
         "0-10 100-104 11-19"},
        {"turn on it", 1, 10, turn(-1), "0-10 9-0"},
        {"turn behind it", -1, 9, turn(1), "19-11 104-100 10-9 10 100-104 11-19"},
        {"seek in the film", 1, 3,
         [](TestList&, const ComPtr<IZItem>& item) {
             ComPtr<IUnknown> film;
             ASSERT_EQ(item->ItemInnerGet(film.Put()), S_OK);
             film.As<IZFile>()->FilePosSet(0.4, 0);
         },
         "0-3 10 100-104 11-19"},
    };
    for (const auto& c : cases)
        for (const double early : {0.0, 1e-6, 5e-5}) {
            SCOPED_TRACE(std::string(c.what) + ", " + std::to_string(early));
            OnePass list;
            const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
            AddFilm(item, 0.4 - early, 100);
            list.file->FileRateSet(c.firstRate);
            AtPicture(list, c.picture, [&] { c.act(list, item); });
            EXPECT_EQ(list.Play(), c.runs);
            list.Close();
        }
}

TEST(BreaksPlay, APositionAtACommandRunsItThoughItsTimeIsRounded) {
    // The position deviates slightly to either side of the command's time. It must count as lying
    // right at it: the command runs once, and the film goes on with picture 10.
    for (const double late : {0.0, 1e-6, 5e-5, -5e-5}) {
        OnePass list;
        AddCommand(list.Add(LongFilm(), Pictures(0, 19)), 0.4, "mute", "true");
        AtPicture(list, 3, [&] { EXPECT_EQ(list.playlist->PlaylistPosSet(0, 0.4 + late, 0), S_OK); });
        EXPECT_EQ(list.Play(), "0-3 10-19") << late;
        EXPECT_EQ(list.Count("mute true"), 1) << late;
        list.Close();
    }
}

TEST(BreaksPlay, OneBetweenTwoFramesOfANestedListComesBehindTheSecond) {
    // A picture's length is no round decimal here, so times written with six digits are slightly
    // off and the errors add up over several breaks.
    constexpr double kFrame = 1001 / 30000.0;
    const std::string film = MakeClip({.name = "30.mov", .frames = 250, .rate = 30000, .rateDivisor = 1001});
    auto pictures = [](int first, int last) {
        // The out point is the start of the picture behind the last one.
        return BStr("in=" + std::to_string(first * kFrame) + " out=" + std::to_string((last + 1) * kFrame));
    };
    for (const bool areInTheList : {false, true}) {
        OnePass list;
        const ComPtr<IZItem> nested = list.Add("", "playlist");
        ComPtr<IZItem> inner;
        nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(film), pictures(0, 19), nullptr, inner.Put());
        for (int first : {100, 110})    // one time, which their lengths shift by less than a frame
            (areInTheList ? inner : nested)
                .As<IZBreaks>()
                ->BreaksAdd(5 * kFrame, nullptr, BStr(film), pictures(first, first + 4), nullptr);
        // If the first two breaks lie in the inner film, their ten pictures count in the nested
        // list's time, and the same place is 20 pictures from its start instead of 10.
        const double time = (areInTheList ? 20 : 10) * kFrame;
        nested.As<IZBreaks>()->BreaksAdd(time, nullptr, BStr(film), pictures(200, 204), nullptr);
        EXPECT_EQ(list.Play(), "0-5 100-104 110-114 6-10 200-204 11-19") << areInTheList;
    }
}

namespace {

// What a client does from within an event of the break, and what is shown in all.
struct Reaction {
    const char* event;
    std::function<void(OnePass&, IZBreaks*)> act;
    const char* runs;
    bool comesAgain = false;    // the list prepares the break for its next pass
};
// The first acts come when the break has been announced but not yet shown, so removing it, moving
// away or removing its item means that it isn't seen. Where the list is closed no end is told by
// itself, so the act records one for the wait in Play.
const Reaction kReactions[] = {
    {"break-start 0.2", [](OnePass&, IZBreaks* breaks) { breaks->BreaksRemoveByIndex(0, 0); }, "0-9 200-201"},
    {"break-start 0.2", [](OnePass& list, IZBreaks*) { list.playlist->PlaylistPosSet(1, 0, 0); }, "0-5 200-201", true},
    {"break-start 0.2", [](OnePass& list, IZBreaks*) { list.playlist->PlaylistRemoveByIndex(0, 0); }, "0-5 200-201"},
    {"break-done", [](OnePass& list, IZBreaks*) { list.playlist->PlaylistRemoveByIndex(0, 0); }, "0-5 100-104 200-201"},
    {"break-done", [](OnePass& list, IZBreaks*) { list.playlist->PlaylistRemoveByIndex(0, -1); }, "0-5 100-104"},
    {"break-start 0.2",
     [](OnePass&, IZBreaks* item) {
         const std::string news = "change_type=break " + Pictures(50, 54);
         EXPECT_EQ(QueryFor<IZFile>(item)->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
     },
     "0-5 100-104 50-54 6-9 200-201", true},
    {"break-start 0.2", [](OnePass& list, IZBreaks*) { list.Close(), list.record.Add({"EOL"}); }, "0-5"},
    {"break-done", [](OnePass& list, IZBreaks*) { list.Close(), list.record.Add({"EOL"}); }, "0-5 100-104"},
};

class BreakEvents : public testing::TestWithParam<size_t> {};
INSTANTIATE_TEST_SUITE_P(BreaksPlay, BreakEvents, testing::Range<size_t>(0, std::size(kReactions)));

}    // namespace

TEST_P(BreakEvents, TheListMayChangeInTheirEvents) {
    const Reaction& c = kReactions[GetParam()];
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9)), film = AddFilm(item, 0.2, 100);
    list.Add(LongFilm(), Pictures(200, 201));
    // The act that closes the list records its end before it returns, so Play may be over while
    // the handler still runs. The wait below keeps the local variables alive until it is done.
    std::promise<void> isDone;
    list.listener->onEvent = [&](const std::string& event) {
        if (event != c.event) return;
        c.act(list, item.As<IZBreaks>().Get());
        isDone.set_value();
    };
    EXPECT_EQ(list.Play(), c.runs) << c.event;
    isDone.get_future().wait();
    // Where the break is prepared for another pass it stays open until the list closes. In the
    // other cases it has to be closed without that.
    if (c.comesAgain) list.Close();
    while (StateOf(film) != eZS_Closed) std::this_thread::yield();
}

TEST(BreaksPlay, WithTransitionsEachStillPlaysInEveryPass) {
    OnePass list;
    list.Set("loop", "true");
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 39));
    // Breaks of ten pictures begin at 100, 120, 140 and 160. Each fades in and out over 0.12 s, or
    // three pictures, so neighbours overlap even where two breaks have the same time.
    for (int first = 100; double time : {0.0, 0.6, 0.6, 5.0}) {
        const ComPtr<IZProps> props = AddFilm(item, time, std::exchange(first, first + 20), 10).As<IZProps>();
        for (const std::string side : {"transition_in", "transition_out"}) {
            props->PropsSet(BStr(side + "::type"), u"fade");
            props->PropsSet(BStr(side + "::time"), u"0.12");
        }
    }
    ASSERT_EQ(list.Start(), S_OK);
    // Four breaks in a pass, so the eighth end means that two passes are complete.
    list.record.WaitForEvent("break-done", 8);
    list.Close();
    // In mixed frames the number can't be relied on, so only these six pictures tell that a
    // stretch has been shown.
    std::vector<int> seen;    // one picture from the unmixed middle of each stretch
    for (const Record::Entry& frame : list.record.Frames())
        if (std::ranges::count(std::array{107, 9, 127, 147, 33, 167}, frame.number)) seen.push_back(frame.number);
    // Two passes with six stretches each. If one were lost, the rest would move up and the
    // comparison would fail.
    seen.resize(12);    // the third pass may have begun before the close
    EXPECT_THAT(seen, ElementsAre(107, 9, 127, 147, 33, 167, 107, 9, 127, 147, 33, 167));
}

TEST(BreaksPlay, TheNextOneIsOpenBeforeItsTurn) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm()), next = list.Add(LongFilm());
    const ComPtr<IZItem> later = AddFilm(item, 8, 100), ofNext = AddFilm(next, 0, 100);
    // The list stands at its beginning, so nothing but preparation opens the break at 8 s and the
    // one at the start of the next item.
    ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
    while (StateOf(later) != eZS_Running || StateOf(ofNext) != eZS_Running) std::this_thread::yield();
    // A break that is added before the prepared one takes its place. It is opened, and the later
    // one is closed again.
    const ComPtr<IZItem> sooner = AddFilm(item, 4, 110);
    while (StateOf(sooner) != eZS_Running || StateOf(later) != eZS_Closed) std::this_thread::yield();
    list.Close();
    // Closing the list has to close what was prepared, too, although it was never on air.
    for (const ComPtr<IZItem>& film : {sooner, ofNext})
        while (StateOf(film) != eZS_Closed) std::this_thread::yield();
}

TEST(BreaksPlay, ThoseThatComeSoonAreOpenToo) {
    OnePass list;
    const ComPtr<IZItem> first = list.Add(LongFilm(), Pictures(0, 9));
    list.Add(LongFilm(), Pictures(0, 9));
    const ComPtr<IZItem> third = list.Add(LongFilm(), Pictures(0, 9));
    // Two breaks at one time in the first item, and one at the start of the third. The films
    // between them last only 0.4 s, so all three have to be open together.
    const std::array coming{AddFilm(first, 0.2, 100), AddFilm(first, 0.2, 110), AddFilm(third, 0, 120)};
    ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
    for (const ComPtr<IZItem>& film : coming)
        while (StateOf(film) != eZS_Running) std::this_thread::yield();
}

// Its disk doesn't answer.
TEST(BreaksPlay, DontWaitForTheItemBehindTheirs) {
    // Opening this file doesn't end, so the second item is not going to be ready.
    const EndlessOpening film;
    OnePass list;
    list.Set("object::file.check_at_add", "false");
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 19));
    AddFilm(item, 0.2, 100);
    AddFilm(item, 5, 110);
    list.Add(film.path, "open_file.max_wait=3600000");
    ASSERT_EQ(list.Start(), S_OK);
    // Twenty pictures of film and two breaks of five make 30 frames. They must all come, including
    // the break at the very end, right before the item that hangs.
    list.record.WaitForFrames(30);
    EXPECT_THAT(list.Runs(), testing::StartsWith("0-5 100-104 6-19 110-114"));
    list.Close();
}
