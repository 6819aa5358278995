// Which entry a list goes to, forwards and backwards, when some are to be skipped or are taken out.
#include <filesystem>
#include <regex>

#include "tests/playlist/PictureRuns.h"

using namespace nolvaret;

namespace {

// Four films of ten pictures, in the order in which they play: those from 0, 20, 40 and 60 on, or the other way round.
struct Films : OnePass {
    // Backwards the items are turned round, so that items[0] is the film that plays first in
    // either direction: 0-9 forwards, 60-69 backwards. A case can then name a film by its turn.
    // The rate is set before the position, and -1 puts the list at its end, from where all four
    // films lie ahead of play backwards.
    explicit Films(bool forward) : forward(forward) {
        for (int first : {0, 20, 40, 60}) items.push_back(Add(LongFilm(), Pictures(first, first + 9)));
        if (forward) return;
        std::ranges::reverse(items);
        EXPECT_EQ(file->FileRateSet(-1), S_OK);
        EXPECT_EQ(file->FilePosSet(-1, 0), S_OK);
    }
    void Skip(int film, bool skips = true) { items[film].As<IZProps>()->PropsSet(u"skip", skips ? u"true" : u"false"); }
    // The new path leads nowhere, so the film can't be opened when its turn comes.
    void Lose(int film) { items[film]->FileNameSet(u"/nowhere.mp4", u"force_close=true"); }
    // Turns a place in the order of play into an index of the list: backwards, film 2 is index 3 -
    // 2 = 1. Ten pictures at 25 a second last 0.4 s, so 0.4 is the end of an item, which is where
    // it begins backwards.
    HRESULT GoTo(int film) { return playlist->PlaylistPosSet(forward ? film : 3 - film, forward ? 0 : 0.4, 0); }

    const bool forward;
    std::vector<ComPtr<IZItem>> items;
};

// Every change is tried on a fresh list in both directions, so act has to name films by their turn
// and not by their index. Both expressions must match the whole text of the runs, not a part of
// it.
struct Change {
    const char* name;
    bool loops;
    std::function<void(Films&)> act;    // in a pause on the fifth picture
    const char *forward, *backward;     // what plays, as a regular expression
};

// GoogleTest finds this function by the type of its argument, so it has to stay in the namespace
// of Change. Without it a failure would show the parameter as raw bytes.
void PrintTo(const Change& change, std::ostream* out) { *out << change.name; }

struct ListGoesTo : testing::TestWithParam<Change> {};

// With film 1 skipped, 20-29 is left out forwards but 40-49 backwards, because the turn decides
// which film that is. The names end up in the names of the tests, so they must be unique and
// consist of letters, digits or underscores.
const Change kChanges[] = {
    {"WhatFollowsASkippedOne", false, [](Films& films) { films.Skip(1); }, "0-9 40-49 60-69", "69-60 29-20 9-0"},
    {"OneThatIsNoLongerSkipped", false,
     [](Films& films) {
         films.Skip(1);
         films.Skip(1, false);
     },
     "0-9 20-29 40-49 60-69", "69-60 49-40 29-20 9-0"},
    {"WhatFollowsThoseThatAreTakenOut", false,
     [](Films& films) {
         // Film 1 is skipped and the film on air is taken out, so neither the rest of the one nor
         // any of the other may follow: forwards the pictures go from 4 straight to 40.
         films.Skip(1);
         EXPECT_EQ(films.playlist->PlaylistRemove(films.items[0].Get()), S_OK);
     },
     "0-4 40-49 60-69", "69-65 29-20 9-0"},
    {"TheNextOneFromASkippedPlace", false,
     [](Films& films) {
         // Going to a skipped film succeeds and leads to the one behind it, film 3. The film on
         // air is left at once, hence 0-4 and not 0-9.
         films.Skip(2);
         EXPECT_EQ(films.GoTo(2), S_OK);
     },
     "0-4 60-69", "69-65 9-0"},
    {"TheFirstOneFromASkippedEndOfALoop", true,
     [](Films& films) {
         // The place asked for is the last of the loop. The search goes round its end, passes film
         // 0, which is skipped too, and stops at film 1.
         films.Skip(3);
         films.Skip(0);
         EXPECT_EQ(films.GoTo(3), S_OK);
         // Ends the loop once the jump is made, so that the run comes to an end behind film 2.
         films.Set("loop", "false");
     },
     "0-4 20-29 40-49", "69-65 49-40 29-20"},
    {"NothingElseWhenNothingPlaysThere", false,
     [](Films& films) {
         // No film from the place on may play and the list doesn't loop. The call reports that,
         // and the film on air goes on to picture 9 as if nothing had been asked.
         films.Skip(2);
         films.Skip(3);
         EXPECT_EQ(films.GoTo(2), PLAYLIST_E_NO_NEXT);
     },
     "0-9 20-29", "69-60 49-40"},
    {"NothingElseWhenNothingOpensThere", false,
     [](Films& films) {
         // As with skipped films, but here the attempt to open them is what fails, which gives
         // another error code. The list must still be where it was.
         films.Lose(2);
         films.Lose(3);
         EXPECT_EQ(films.GoTo(2), E_FAIL);
     },
     "0-9 20-29", "69-60 49-40"},
    {"TheStartOfTheNextOneWhenThePlaceDoesNotOpen", false,
     [](Films& films) {
         // The place is in the middle of film 2, 0.2 s or five pictures in. That offset belongs to
         // the film that doesn't open: its successor begins with 60 and not with 65.
         films.Lose(2);
         EXPECT_EQ(films.playlist->PlaylistPosSet(films.forward ? 2 : 1, 0.2, 0), S_OK);
     },
     "0-4 60-69", "69-65 9-0"},
    {"TheFirstOneOfALoopWhenNothingOpensThere", true,
     [](Films& films) {
         // Behind the last film the loop leads to film 0, which is on air itself. It begins anew,
         // so its first five pictures are seen twice: 0-4, then 0-9.
         films.Lose(3);
         EXPECT_EQ(films.GoTo(3), S_OK);
         films.Set("loop", "false");
     },
     "0-4 0-9 20-29 40-49", "69-65 69-60 49-40 29-20"},
    {"ItsEndWhenAllAreSkipped", true,
     [](Films& films) {
         // The loop stays on here. The film on air may finish, and then the list has to end by
         // itself instead of searching round and round.
         for (int film = 0; film < 4; ++film) films.Skip(film);
     },
     "0-9", "69-60"},
};

}    // namespace

TEST_P(ListGoesTo, It) {
    for (const bool forward : {true, false}) {
        SCOPED_TRACE(forward ? "forwards" : "backwards");
        Films films(forward);
        films.Set("loop", GetParam().loops ? "true" : "false");
        // The fifth picture is 4 forwards and 65 backwards, counted down from 69. Pausing there
        // leaves the list time to carry out the change before it needs the next picture.
        AtPicture(films, forward ? 4 : 65, [&] { films.file->FilePlayPause(0); });
        ASSERT_EQ(films.Start(), S_OK);
        // The request to pause takes effect with a later frame. The change must meet a list that
        // already stands, so this waits for a frame that carries the whole pause flag.
        films.record.WaitUntil([](auto& entries) { return (entries.back().flags & eZFF_Pause) == eZFF_Pause; });
        GetParam().act(films);
        // The picture to which the list goes in the pause may go out there, and then a start shows it once more.
        const std::string runs = std::regex_replace(films.Play(), std::regex(R"(\b(\d+) (?=\1\b))"), "");
        // The replacement drops a lone number that is followed by a run with the same beginning:
        // "0-4 40 40-49" becomes "0-4 40-49". The word boundary behind the back reference keeps "4
        // 40" as it is.
        EXPECT_THAT(runs, testing::MatchesRegex(forward ? GetParam().forward : GetParam().backward));
    }
}

// Film 3 can't be opened and film 2 is removed while it plays, so no film is left in the direction
// of play. The list has to reach its end from there, although the item it was on is no longer part
// of it.
TEST(PlaylistNext, EndsWhenNothingOpensBehindWhatIsTakenOut) {
    for (const bool forward : {true, false}) {
        Films films(forward);
        films.Lose(3);
        EXPECT_EQ(films.GoTo(2), S_OK);
        // These are the fifth pictures of film 2: 40 + 4 forwards and 29 - 4 backwards. Pictures
        // that are already on their way may still go out, so the expected runs leave open where
        // they stop.
        AtPicture(films, forward ? 44 : 25,
                  [&] { EXPECT_EQ(films.playlist->PlaylistRemove(films.items[2].Get()), S_OK); });
        EXPECT_THAT(films.Play(), testing::MatchesRegex(forward ? "40-4[4-9]" : "29-2[0-5]"));
    }
}

TEST(PlaylistNext, PassesOverANestedListAtAPlaceWhereNothingOpens) {
    // The film fills the first second of the nested list and the lost one the two behind it, so
    // 1.5 lies half a second into the lost one.
    const std::string film = "<file path='" + LongFilm() + "' out='1'/>", lost = "<file path='/nowhere.mp4' out='2'/>";
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 9));
    list.Add("<list>" + film + lost + "</list>", "playlist");
    list.Add(LongFilm(), Pictures(40, 49));
    // The call succeeds though nothing opens at that place. The nested list is passed over as a
    // whole: its first film would open, but it lies before the place and must not be shown
    // instead.
    AtPicture(list, 4, [&] { EXPECT_EQ(list.playlist->PlaylistPosSet(1, 1.5, 0), S_OK); });
    EXPECT_THAT(list.Play(), testing::MatchesRegex("0-[4-9] 40-49"));
}

// And not only being opened, which may fail.
static void WaitUntilOpen(const ComPtr<IZItem>& item) {
    // Getting a frame without waiting proves that the item has one ready. The loop has no limit of
    // its own, so callers must make sure that the item can be opened.
    ComPtr<IZFrame> frame;
    while (FAILED(item.As<IZObject>()->ObjectFrameGet(frame.Put(), u"max_wait=0"))) SleepMillisecond();
}

// The failed seek aims 0.2 s into the second item, which would be picture 25. When the file
// arrives later, that place must be forgotten and the item has to begin with 20.
TEST(PlaylistNext, BeginsAtItsStartAfterAPlaceInItThatCouldNotBeOpened) {
    const std::string copied = MakeFile("copied.mp4", "");
    for (const bool inItem : {true, false})
        for (const bool isPlaying : {true, false}) {
            SCOPED_TRACE((inItem ? "item, " : "list, ") + std::string(isPlaying ? "playing" : "stopped"));
            // Each case has to start without the file, which the case before it has left behind.
            std::filesystem::remove(copied);
            OnePass list;
            list.Set("object::file.check_at_add", "false");
            list.Add(LongFilm(), Pictures(0, 9));
            const ComPtr<IZItem> item = list.Add(copied, Pictures(20, 29));
            auto seek = [&] {
                // Both calls mean the same place: 0.2 s in the item is 0.4 + 0.2 = 0.6 s in the
                // list. They must fail, since otherwise there would be no failed place to forget.
                EXPECT_TRUE(FAILED(inItem ? list.playlist->PlaylistPosSet(1, 0.2, 0) : list.file->FilePosSet(0.6, 0)));
            };
            if (!isPlaying) seek();
            AtPicture(list, 4, [&] {
                if (isPlaying) seek();
                std::filesystem::copy_file(LongFilm(), copied);
                // The first film is held at its fifth picture until the second is open. Otherwise
                // its turn could come before the copied file is noticed.
                WaitUntilOpen(item);
            });
            EXPECT_EQ(list.Play(), "0-9 20-29");
        }
    std::filesystem::remove(copied);
}

// An item that another one stands in for is opened as soon as it can play, and not only at its turn.
TEST(PlaylistNext, IsOpenBeforeItsTurnOnceItCanPlay) {
    const std::string copied = MakeFile("copied.mp4", "");
    // A start time so far ahead doesn't come while the test runs, so just the change in a case can
    // make the item ready.
    const Z_DATETIME oneDay{2200, 1, 1, 0, 0, 0, 0};
    const std::string film = LongFilm(), pictures = Pictures(20, 29);
    auto rename = [&](OnePass&, const ComPtr<IZItem>& item) { item->FileNameSet(BStr(film), BStr(pictures)); };
    struct {
        const char* name;
        std::string target;
        std::function<void(OnePass&, const ComPtr<IZItem>&)> act;
        bool waits = false;    // for its start time
    } cases[] = {
        {"a missing film gets another name", "/nowhere.mp4", rename},
        {"a sender that isn't there becomes a film", "nolvaret://nowhere", rename},
        {"the film comes", copied, [&](auto&...) { std::filesystem::copy_file(film, copied); }},
        {"it has no start time", film, [](auto&, auto& item) { item->ItemStartTimeSet(nullptr, eZST_Off); }, true},
        {"none is awaited", film, [](auto& list, auto&) { list.Set("object::schedule_waitstart", "play"); }, true},
    };
    for (auto& [name, target, act, waits] : cases) {
        SCOPED_TRACE(name);
        std::filesystem::remove(copied);
        OnePass list;
        list.Set("object::file.check_at_add", "false");
        list.Set("object::schedule_waitstart", "skip");
        list.Add(film, Pictures(0, 9));
        const ComPtr<IZItem> item = list.Add(target, pictures), standIn = list.Add(film, Pictures(40, 49));
        if (waits) item->ItemStartTimeSet(&oneDay, eZST_Specified);
        AtPicture(list, 4, [&] {
            ComPtr<IZItem> next;
            auto isStandIn = [&] {
                list.playlist->PlaylistGetByIndex(-4, nullptr, nullptr, next.Put());
                return next == standIn;
            };
            while (!target.starts_with("nolvaret:") && !isStandIn()) SleepMillisecond();
            act(list, item);
            // This wait runs while the first film is still on its fifth picture. An item that was
            // opened at its turn and no sooner would hold it up for good.
            WaitUntilOpen(item);
        });
        EXPECT_EQ(list.Play(), "0-9 20-29 40-49");
    }
    std::filesystem::remove(copied);
}

// It is on an item that waits for its turn. The list closes and opens that as it likes, and its client knows nothing of
// it.
TEST(PlaylistNext, KeepsItsLogoWhateverComesFirst) {
    // Notes the number of each picture that reaches the plugin, and a goodbye when it is told that
    // it has no host any more. The pictures show whether it worked throughout, the goodbye whether
    // it noticed being closed.
    struct Logo final : Plugin {
        Logo() : Plugin(FramesAndEvents) {}
        HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown* frame, IUnknown**) override {
            pictures.push_back(NumberOf(QueryFor<IZFrame>(frame).Get()));
            return S_OK;
        }
        HRESULT OnEvent(std::string_view, std::string_view event, std::string_view, IUnknown* host) override {
            if (event == "_on_host_changed_" && !host) record.Add({"goodbye"});
            return S_OK;
        }
        std::vector<int> pictures;
        Record record;
    };
    const std::string copied = MakeFile("copied.mp4", "");
    using Act = std::function<void(OnePass&, const ComPtr<IZItem>&)>;
    // Index 1 is the place of the item with the logo, which moves one further by this.
    const Act addFirst = [](OnePass& list, auto&) { list.Add(LongFilm(), Pictures(100, 104), 1); };
    const struct {
        const char* name;
        Act act;    // while the item before it is on air
    } cases[] = {
        {"an advert", addFirst},
        {"an advert that is taken away",
         [&](OnePass& list, auto& item) {
             addFirst(list, item);
             EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(1, 0), S_OK);
         }},
        {"the item behind it", [](OnePass& list, auto&) { EXPECT_EQ(list.playlist->PlaylistReorder(1, 1), S_OK); }},
        {"the same, as it is skipped for a while",
         [](OnePass&, auto& item) {
             // For a moment the item isn't the next one, and the list may close it. Then it is
             // wanted again.
             for (const char16_t* skips : {u"true", u"false"}) item.template As<IZProps>()->PropsSet(u"skip", skips);
         }},
        {"the same, as its film is missing for a while",
         [&](OnePass&, auto& item) {
             std::filesystem::copy_file(LongFilm(), copied);
             WaitUntilOpen(item);
         }},
    };
    enum class On { Film, List, FilmInList };
    for (const auto& [name, act] : cases)
        for (const On on : {On::Film, On::List, On::FilmInList}) {
            SCOPED_TRACE(name + std::string(", logo on ") + std::to_string(static_cast<int>(on)));
            const bool isMissing = std::string_view(name).ends_with("missing for a while");
            if (isMissing && on != On::Film) continue;
            std::filesystem::remove(copied);
            OnePass list;
            list.Set("object::file.check_at_add", "false");
            list.Add(LongFilm(), Pictures(0, 9));
            const std::string film = isMissing ? copied : LongFilm();
            const std::string pictures = Pictures(50, 54);
            // The logo sits on a plain film, on a nested list or on the film inside one. In the
            // last case the item that is moved is not the one that carries it.
            const ComPtr<IZItem> item = on == On::Film ? list.Add(film, pictures) : list.Add("", "playlist");
            ComPtr<IZItem> inner = item;
            if (on != On::Film)
                item.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(film), BStr(pictures), nullptr, inner.Put());
            list.Add(LongFilm(), Pictures(80, 84));
            const auto logo = MakeObject<Logo>();
            ASSERT_EQ((on == On::List ? item : inner).As<IZPlugins>()->PluginsAdd(logo.Get()), S_OK);
            AtPicture(list, 4, [&] {
                // The logo's item must be open before something else comes first, or there would
                // be nothing for the list to close. A missing film can't open yet, so its case
                // waits after the copy.
                if (!isMissing) WaitUntilOpen(inner);
                act(list, item);
            });
            list.Play();
            // All five pictures, once each and in order: none was lost or sent twice by opening
            // the item again.
            EXPECT_THAT(logo->pictures, testing::ElementsAre(50, 51, 52, 53, 54));
            EXPECT_THAT(logo->record.Events(), testing::IsEmpty());
            EXPECT_EQ(list.playlist->PlaylistRemove(item.Get()), S_OK);
            // Only the removal by the client may cause a goodbye, and it causes exactly one. The
            // wait is needed because it may arrive after the call has returned.
            logo->record.WaitForEvent("goodbye");
            EXPECT_EQ(logo->record.Events().size(), 1u);
        }
    std::filesystem::remove(copied);
}

// Clients and titles are told what will play.
TEST(PlaylistNext, IsAnotherOneOnceItsFilmIsGone) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 9));
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(20, 29)), behind = list.Add(LongFilm(), Pictures(40, 49));
    AtPicture(list, 4, [&] {
        item->FileNameSet(u"/nowhere.mp4", u"force_close=true");
        ComPtr<IZItem> next;
        // Slot -2 is the item that comes next. The loss is noticed some time after the call, so it
        // is asked until the film behind takes that place.
        auto look = [&] { return list.playlist->PlaylistGetByIndex(-2, nullptr, nullptr, next.Put()); };
        while (look() == S_OK && next != behind) SleepMillisecond();
        EXPECT_EQ(list.file->FileInOutSet(0, 0), S_OK);    // which doesn't bring it back
        EXPECT_EQ(look(), S_OK);
        EXPECT_EQ(next, behind);
    });
    EXPECT_EQ(list.Play(), "0-9 40-49");
}

// A client that shows "now" and "next" asks at each "switch".
TEST(PlaylistNext, IsToldWithTheSwitch) {
    struct {
        const char* name;
        std::function<void(OnePass&)> prepare, act;    // act: at the fifth picture of the first film
        const char* told;                              // with each switch: now and next
    } cases[] = {
        {"in turn", {}, {}, "AB BC CD DA"},
        {"a position", {}, [](OnePass& list) { list.playlist->PlaylistPosSet(2, 0, 0); }, "AB CD DA"},
        {"the film on air is taken out",
         {},
         [](OnePass& list) { list.playlist->PlaylistRemoveByIndex(0, 0); },
         "AB BC CD DB"},
        {"played films are taken out", [](OnePass& list) { list.Set("dynamic", "true"); }, {}, "AB BC CD DD"},
        {"behind a command",
         [](OnePass& list) { list.playlist->PlaylistCommandAdd(u"mute", u"0", nullptr, nullptr); },
         {},
         "AB BC CD DA"},
        {"in front of a command",
         [](OnePass& list) {
             // Puts the command between B and C. It must not turn up as the next item: B is still
             // followed by C.
             int32_t index = 2;
             list.playlist->PlaylistCommandAdd(u"mute", u"0", nullptr, &index);
         },
         {},
         "AB BC CD DA"},
    };
    for (auto& [name, prepare, act, told] : cases) {
        SCOPED_TRACE(name);
        OnePass list;
        std::vector<ComPtr<IZItem>> films;
        for (int first : {0, 20, 40, 60}) films.push_back(list.Add(LongFilm(), Pictures(first, first + 9)));
        if (prepare) prepare(list);
        // Anything that isn't one of the four films, such as a command or no item at all, gives a
        // question mark and so makes the comparison fail.
        auto letter = [&](int slot) {
            ComPtr<IZItem> item;
            list.playlist->PlaylistGetByIndex(slot, nullptr, nullptr, item.Put());
            const auto found = std::ranges::find(films, item);
            return found == films.end() ? '?' : static_cast<char>('A' + (found - films.begin()));
        };
        std::string seen;
        // Both slots are read inside the event, because the list must already know them when it
        // tells its client of the switch.
        list.listener->onEvent = [&](const std::string& event) {
            if (event != "switch to") return;
            if (!seen.empty()) seen += ' ';
            seen += {letter(-1), letter(-2)};
        };
        if (act) AtPicture(list, 4, [&] { act(list); });
        list.Play();
        EXPECT_EQ(seen, told);
    }
}

// And is open by then, though another film lies behind the command.
TEST(PlaylistNext, IsWhereACommandLeads) {
    // The command stands behind two films of 0.4 s, at 0.8 s. Skipping -0.8 leads to 0 and film 0,
    // skipping 0.4 to 1.2 and film 3, and skipping 9 past the end to film 0. A loop over more
    // items than there are begins at film 0 too, and gain leads nowhere, so film 2 follows.
    const Z_DATETIME oneDay{2200, 1, 1, 0, 0, 0, 0};
    const struct {
        const char *command, *param;
        size_t film;
        bool isTimed = false;    // then the list passes it over
    } cases[] = {{"loop", "2", 0},       {"loop", "9", 0},      {"loop", "1", 1},
                 {"loop", "2", 2, true}, {"seek_list", "0", 0}, {"skip", "-0.8", 0},
                 {"skip", "0.4", 3},     {"skip", "9", 0},      {"gain", "-6", 2}};
    for (const auto& [name, param, film, isTimed] : cases) {
        SCOPED_TRACE(std::string(name) + " " + param + (isTimed ? ", at its time" : ""));
        OnePass list;
        std::vector<ComPtr<IZItem>> films;
        for (int first : {0, 20, 40, 60}) films.push_back(list.Add(LongFilm(), Pictures(first, first + 9)));
        int32_t index = 2;
        ComPtr<IZItem> command, next;
        list.playlist->PlaylistCommandAdd(BStr(name), BStr(param), nullptr, &index, command.Put());
        if (isTimed) command->ItemStartTimeSet(&oneDay, eZST_Specified);
        AtPicture(list, 24, [&] {
            list.playlist->PlaylistGetByIndex(-2, nullptr, nullptr, next.Put());
            // Waits for the right film alone. If another one is named, the comparison at the end
            // reports it instead of this wait running on.
            if (next == films[film]) WaitUntilOpen(next);
            // Taken out before its turn, so that the list plays straight through and looking ahead
            // is seen to have changed nothing.
            list.playlist->PlaylistRemove(command.Get());
        });
        EXPECT_EQ(list.Play(), "0-9 20-29 40-49 60-69");
        EXPECT_EQ(next, films[film]);
    }
}

TEST(PlaylistNext, IsTheSameItemWhileAFilmIsQueuedInIt) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
    list.Add(LongFilm(), Pictures(20, 29));
    ComPtr<IZItem> next;
    AtPicture(list, 4, [&] {
        EXPECT_EQ(item->FileNameSet(BStr(LongFilm()), BStr("change_type=next " + Pictures(40, 49))), S_OK);
        // The queued film belongs to the item on air, so the next item is that same one and not
        // the film 20-29 behind it.
        EXPECT_EQ(list.playlist->PlaylistGetByIndex(-2, nullptr, nullptr, next.Put()), S_OK);
    });
    EXPECT_EQ(list.Play(), "0-9 40-49 20-29");
    EXPECT_EQ(next, item);
}

TEST(PlaylistNext, QueuedInAnItemTakesThePlaceOfWhatWasQueuedBefore) {
    for (const bool isNested : {false, true}) {
        SCOPED_TRACE(isNested ? "nested list" : "film");
        OnePass list;
        ComPtr<IZItem> item;
        if (isNested) {
            list.playlist->PlaylistAdd(nullptr, u"", u"playlist", nullptr, item.Put());
            item.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(0, 9)), nullptr, nullptr);
        } else {
            item = list.Add(LongFilm(), Pictures(0, 9));
        }
        list.Add(LongFilm(), Pictures(20, 29));
        AtPicture(list, 4, [&] {
            // Four films are queued in a row, and the last replaces the others. That 60 was queued
            // before and then replaced by 80 must not keep it from being taken again.
            for (const int film : {40, 60, 80, 60})
                item->FileNameSet(BStr(LongFilm()), BStr("change_type=next " + Pictures(film, film + 9)));
        });
        EXPECT_EQ(list.Play(), "0-9 60-69 20-29");
    }
}

// A break puts red on air at once and the film comes next, to be resumed. With "next" it is the
// other way round. While the item's own break is on, red has to wait too, and the place at 0.1 s
// stays the film's in all three cases.
TEST(PlaylistNext, HasThePathOfTheTargetThatComes) {
    const std::string film = LongFilm();
    const struct {
        const char* change;
        int during;                       // picture 102 is one of its break
        std::vector<std::string> told;    // on air, next, and at a time in the film
    } cases[] = {
        {"break", 4, {"red", film, film}}, {"next", 4, {film, "red", film}}, {"break", 102, {film, "red", film}}};
    for (const auto& [change, during, told] : cases) {
        SCOPED_TRACE(testing::Message() << change << " at " << during);
        OnePass list;
        const ComPtr<IZItem> item = list.Add(film, Pictures(0, 9));
        // At 0.32 s the break comes at picture 8 of the film. Its pictures are from the same file,
        // so the path on air is the film's there as well.
        if (during > 9) item.As<IZBreaks>()->BreaksAdd(0.32, nullptr, BStr(film), BStr(Pictures(100, 104)), nullptr);
        list.Add("green", "duration=0.2");
        BStr onAir, next, inFilm;
        AtPicture(list, during, [&] {
            EXPECT_EQ(item->FileNameSet(u"red", BStr(std::string("duration=0.2 change_type=") + change)), S_OK);
            list.playlist->PlaylistGetByIndex(-1, nullptr, onAir.Put(), nullptr);
            list.playlist->PlaylistGetByIndex(-2, nullptr, next.Put(), nullptr);
            list.playlist->PlaylistGetByOffset(0.1, nullptr, nullptr, inFilm.Put(), nullptr);
        });
        list.Play();
        EXPECT_EQ(told, (std::vector{onAir.Utf8(), next.Utf8(), inFilm.Utf8()}));
    }
}

INSTANTIATE_TEST_SUITE_P(Next, ListGoesTo, testing::ValuesIn(kChanges),
                         [](const auto& info) { return std::string(info.param.name); });
