// Titles come and go with their items.
#include <filesystem>
#include <fstream>

#include "tests/fileobject/CgRecorder.h"
#include "tests/playlist/ListTools.h"

using namespace nolvaret;

namespace {

// Each test gets a list with a recording generator as its plugin. The generator keeps its calls as
// text, and Take hands over those that have come since the last Take, so a test can cut the calls
// into stretches and compare each by itself.
struct TitledList : testing::Test, TestList {
    TitledList() { playlist.As<IZPlugins>()->PluginsAdd(engine->AsPlugin()); }

    // As a client does it: an attribute makes the element's node.
    static ComPtr<IZItem> Title(const ComPtr<IZItem>& item, const std::string& name, const std::string& text) {
        // Returning the item lets calls be nested to give one item several titles. An empty text
        // takes a title away again.
        item.As<IZProps>()->PropsSet(BStr("cg::" + name + "::cg-map"), u"true");
        item.As<IZProps>()->PropsSet(BStr("cg::" + name), BStr(text));
        return item;
    }

    // Everything up to this call.
    static Calls Await(const ComPtr<CgRecorder>& generator, const std::string& call) {
        // The calls come from other threads, so this looks again until the wanted one is there.
        // The last batch may hold later calls too, so the wanted call needn't be the last in the
        // result.
        Calls calls;
        for (; std::ranges::find(calls, call) == calls.end(); std::this_thread::yield())
            std::ranges::move(generator->Take(), std::back_inserter(calls));
        return calls;
    }

    // As a member with an initializer it exists before the constructor's body hands it to the
    // list.
    const ComPtr<CgRecorder> engine = CgRecorder::Make();
};

// With the usual patience.
struct HungTitles : TitledList {
    // The generator stays inside its first Set until a test opens the gate. The list then has to
    // go on without it once longestTurn is over.
    HungTitles() {
        engine->hangsAt = "Set";
        PluginList::longestTurn = kLongestTurn;
    }
    ~HungTitles() override { PluginList::longestTurn = patient; }

    // It is initialized before the constructor's body changes the static value, so it holds what
    // the destructor has to put back for later tests.
    const std::chrono::milliseconds patient = PluginList::longestTurn;
};

}    // namespace

TEST_F(TitledList, FollowStartsEndsAndTheNextItem) {
    Set("loop", "false");
    const ComPtr<IZItem> first = Title(Add(MakeClip({.frames = 50}), "in=0.4 out=1.4"), "Lower:Title", "Hello");
    // While this item plays, the title "name" of the next one is shown in the generator's item Up.
    first.As<IZProps>()->PropsSet(u"cg::next::name::cg-item", u"Up");
    playlist->PlaylistCommandAdd(u"cg", u"set=Clock text=noon");
    Title(Add("red", "out=0.2"), "name", "Film");
    Calls atFirstFrame;
    listener->onFrame = [&](const Record::Entry& frame) {
        // At 25 pictures a second, 0.4 seconds in is picture 10, the first one shown. What has
        // been called by then must have come before the picture went out; the rest is left for the
        // Take at the end.
        if (frame.number == 10) atFirstFrame = engine->Take();
    };
    ASSERT_EQ(Start(), S_OK);
    record.WaitForEvent("EOL");
    Close();
    // Text goes to "Lower:Title", but timing and hiding use the part before the colon, since they
    // concern the whole item.
    EXPECT_EQ(atFirstFrame, (Calls{"FileTime(0)", "Set(Up, text, Film, 0)", "Timing(Up, 1, null, 0, 0, 1, 0, 1)",
                                   "Set(Lower:Title, text, Hello, 0)", "Timing(Lower, 1, null, 0, 0, 0.9999, 0, 1)"}));
    EXPECT_EQ(engine->Take(),
              (Calls{"Hide(Up, 0, 0)", "Hide(Lower, 0, 0)", "Set(Clock, text, noon, 0)", "FileTime(0)",
                     "Set(name, text, Film, 0)", "Timing(name, 1, null, 0, 0, 0.2, 0, 1)", "Hide(name, 0, 0)"}));
}

// Whichever list they have joined, wherever that was saved, and wherever its folder is moved.
TEST_F(TitledList, FindTheirPicturesBesideTheirDocument) {
    const std::filesystem::path folder = MakeFile("titles", "") + ".d", moved = folder.string() + "-moved";
    Calls expected;
    std::string documents[2];
    // Both documents name their picture "logo.png", without a folder. If the second were looked up
    // beside the first, or beside the saved list, the paths expected here would differ.
    for (int i : {0, 1}) {
        const std::filesystem::path own = folder / std::to_string(i);
        std::filesystem::create_directories(own);
        std::ofstream(own / "logo.png") << "a picture";
        documents[i] = own / "day.xml";
        std::ofstream(documents[i])
            << "<m_config><file path='red' out='0.2'><zitem_props><cg><logo>logo.png</logo></cg>"
               "</zitem_props></file></m_config>";
        expected.push_back("Set(logo, img::path, " + (moved / std::to_string(i) / "logo.png").string() + ", 0)");
    }
    TestList other;
    const auto both = other.playlist.As<IZPersist>();
    ASSERT_EQ(both->PersistLoad(nullptr, BStr(documents[0]), nullptr), S_OK);
    // This adds to the list instead of replacing it, so one list holds items whose names are
    // relative to two different folders.
    ASSERT_EQ(both->PersistLoad(nullptr, BStr(documents[1]), u"add=true"), S_OK);
    const std::string logo = folder / "1" / "logo.png", project = folder / "day.cg";
    Title(other.Add("red", "out=0.2"), "logo", logo);
    other.playlist->PlaylistCommandAdd(u"cg", BStr("set=logo param='" + logo + "' load='" + project + "'"));
    // The item added by hand uses the full path of the second document's picture, so the same call
    // is expected twice in a row.
    expected.push_back(expected.back());
    expected.push_back("Set(logo, null, " + (moved / "1" / "logo.png").string() + ", 0)");
    // The list is saved with relative paths and the folder then gets another name. The old full
    // paths lead nowhere after that, so a title that kept one would fail the comparison.
    ASSERT_EQ(both->PersistSaveToFile(nullptr, BStr((folder / "both.xml").string()), u"relative_path=true"), S_OK);
    // A folder left by an earlier run would make the rename fail.
    std::filesystem::remove_all(moved);
    std::filesystem::rename(folder, moved);
    // It is loaded into the fixture's own list, as that is the one with the recorder.
    ASSERT_EQ(playlist.As<IZPersist>()->PersistLoad(nullptr, BStr((moved / "both.xml").string()), nullptr), S_OK);
    Set("loop", "false");
    ASSERT_EQ(Start(), S_OK);
    record.WaitForEvent("EOL");
    Close();
    Calls calls = engine->Take();
    // The comma ends the path, so the other arguments of the call don't matter.
    const std::string loads = "Load(" + (moved / "day.cg").string() + ",";
    EXPECT_EQ(std::ranges::count_if(calls, [&](const std::string& call) { return call.starts_with(loads); }), 1);
    std::erase_if(calls, [](const std::string& call) { return !call.starts_with("Set("); });
    EXPECT_EQ(calls, expected);
    std::filesystem::remove_all(moved);
}

// Never an advert, and behind the last film before the list's out point nothing.
TEST_F(TitledList, AnnounceTheFilmThatFollows) {
    Set("loop", "false");
    auto announces = [](const ComPtr<IZItem>& item, const char* name) {
        item.As<IZProps>()->PropsSet(BStr("cg::next::title::cg-item"), BStr(name));
    };
    const ComPtr<IZItem> film = Title(Add("red", "out=0.4"), "title", "A");
    announces(film, "behind A");
    // One advert interrupts film A in its middle, the other comes at its very end. The first
    // announces A, which goes on behind it, and the second announces B.
    for (const auto& [time, name] : {std::pair(0.2, "behind the advert"), std::pair(0.4, "behind the last advert")}) {
        ComPtr<IZItem> advert;
        film.As<IZBreaks>()->BreaksAdd(time, nullptr, u"green", u"out=0.2", advert.Put());
        announces(Title(advert, "title", "Advert"), name);
    }
    // A command between two films must not count as the next film.
    playlist->PlaylistCommandAdd(u"mark", nullptr);
    announces(Title(Add("blue", "out=0.2"), "title", "B"), "behind B");
    Title(Add("white", "out=0.2"), "title", "C");
    // A lasts 0.4 seconds, the two adverts 0.4 together and B 0.2, so the list ends just where C
    // would begin, and B has nothing to announce.
    file->FileInOutSet(0, 1);
    ASSERT_EQ(Start(), S_OK);
    record.WaitForEvent("EOL");
    Calls announced = engine->Take();
    std::erase_if(announced, [](const std::string& call) { return !call.starts_with("Set(behind"); });
    EXPECT_EQ(announced, (Calls{"Set(behind A, text, B, 0)", "Set(behind the advert, text, A, 0)",
                                "Set(behind A, text, B, 0)", "Set(behind the last advert, text, B, 0)"}));
}

TEST_F(TitledList, FollowPositionsStopsAndRemovals) {
    Set("object::CG.File-Time", "false");
    const ComPtr<IZItem> item = Title(Add("red", "in=10 out=70"), "a", "x");
    item.As<IZProps>()->PropsSet(u"cg::a::cg-time-in", u"0");
    // Such a group of calls begins with a Hide of its own, even when the title wasn't shown
    // before.
    auto shownFor = [](const std::string& seconds) {
        return Calls{"Hide(a, 0, 0)", "Set(a, text, x, 0)", "Timing(a, 1, null, 0, 0, " + seconds + ", 0, 1)"};
    };
    auto take = [&] {
        Calls calls = engine->Take();
        std::erase(calls, "Show(a, 1, 0, 0)");    // comes when a pause lasts
        return calls;
    };
    object->ObjectStart();
    // Moving the position of a list that isn't playing reaches no title yet.
    playlist->PlaylistPosSet(0, 20, 0);
    EXPECT_EQ(take(), Calls());
    file->FilePlayPause(0);
    // The item runs from 10 to 70, so it lasts 60 seconds, and at position 20 there are 40 left
    // for the title.
    EXPECT_EQ(take(), shownFor("40"));
    playlist->PlaylistPosSet(0, 45, 0);
    Calls want = shownFor("15");
    // A jump while the title is shown first takes it off and then sets it anew, which makes two
    // Hides in a row.
    want.insert(want.begin(), "Hide(a, 0, 0)");
    EXPECT_EQ(take(), want);
    file->FilePlayStop(0);
    EXPECT_EQ(take(), Calls{"Hide(a, 0, 0)"});
    file->FilePlayPause(0);
    // Thrown away, so that the removal below is compared by itself.
    take();
    playlist->PlaylistRemove(item.Get());
    EXPECT_EQ(take(), Calls{"Hide(a, 0, 0)"});
}

// They go before the first picture of the news, and are back before the next one of the film.
TEST_F(TitledList, AreCoveredByNews) {
    Set("loop", "false");
    Set("object::CG.File-Time", "false");
    const std::string film = MakeClip({.frames = 50});
    const ComPtr<IZItem> item = Title(Add(film, "out=0.8"), "a", "x");
    std::vector<std::pair<int, Calls>> changes;    // before this picture
    listener->onFrame = [&](const Record::Entry& frame) {
        if (frame.number < 0) return;    // the background behind the end
        // Calls are noted with the picture that follows them, which shows on which side of a cut
        // they came.
        if (Calls calls = engine->Take(); !calls.empty()) changes.emplace_back(frame.number, calls);
        if (frame.number != 5) return;
        auto interrupt = [&] { item->FileNameSet(BStr(film), u"change_type=break in=1.6 out=1.8"); };
        // The change is made on another thread, as by a client, and get holds back picture 5 until
        // it is done. The very next picture is then the first of the news.
        std::async(std::launch::async, interrupt).get();
    };
    ASSERT_EQ(Start(), S_OK);
    record.WaitForEvent("EOL");
    ASSERT_EQ(changes.size(), 3u);
    EXPECT_EQ(changes[0].first, 0);
    // The news starts at 1.6 seconds, which is picture 40. The film goes on with picture 6, right
    // behind the last one shown.
    EXPECT_EQ(changes[1], std::pair(40, Calls{"Hide(a, 0, 0)"}));
    EXPECT_EQ(changes[2].first, 6);
    EXPECT_THAT(changes[2].second, testing::Contains("Set(a, text, x, 0)"));
}

// The announcement isn't due yet.
TEST_F(TitledList, AnnounceCorrectedTitles) {
    Set("rate_control", "1");
    const ComPtr<IZItem> film = Title(Add("red", "out=60"), "logo", "x");
    film.As<IZProps>()->PropsSet(u"cg::next::title::cg-item", u"Up");
    // A negative time counts from the end of the film: the announcement is due at 58 seconds. Its
    // text is sent long before, so a correction has to be sent as well.
    film.As<IZProps>()->PropsSet(u"cg::next::title::cg-time-in", u"-2");
    const ComPtr<IZItem> next = Title(Add("green", "out=1"), "title", "Twelfe");
    ASSERT_EQ(Start(), S_OK);
    Await(engine, "Set(Up, text, Twelfe, 0)");
    Title(next, "title", "Twelve");
    // The correction concerns the announcement alone, so the film's own logo must not be set again
    // and flicker.
    EXPECT_THAT(Await(engine, "Set(Up, text, Twelve, 0)"), testing::Not(testing::Contains("Set(logo, text, x, 0)")));
    Title(next, "title", "");
    Await(engine, "Hide(Up, 0, 0)");
}

TEST_F(TitledList, FollowEditsPausesAndAnotherGenerator) {
    const ComPtr<IZItem> film = Title(Add("red", "out=60"), "a", "x");
    film.As<IZProps>()->PropsSet(u"cg::next::name::cg-item", u"Up");
    Title(Add("green", "out=1"), "name", "B");
    Title(Add("blue", "out=1"), "name", "C");
    file->FilePlayPause(0);
    Await(engine, "Show(a, 1, 0, 0)");    // it stays as long as the picture
    // Index 1 is removed twice, since the blue item moves up when the green one goes. After that
    // no item with a title "name" is left, and the announcement is hidden.
    playlist->PlaylistRemoveByIndex(1, 0);
    Await(engine, "Set(Up, text, C, 0)");
    playlist->PlaylistRemoveByIndex(1, 0);
    Await(engine, "Hide(Up, 0, 0)");
    const ComPtr<CgRecorder> other = CgRecorder::Make();
    playlist.As<IZPlugins>()->PluginsRemove(engine->AsPlugin());
    playlist.As<IZPlugins>()->PluginsAdd(other->AsPlugin());
    // A generator that joins in the middle of a film is told what is on air, without waiting for
    // the next item.
    Await(other, "Set(a, text, x, 0)");
}

// The item stays on air, and so does a title that is to stay.
TEST_F(TitledList, BeginAnewWithEachPassAndFilm) {
    Set("loop", "false");
    const std::string film = MakeClip({.frames = 25});
    const ComPtr<IZItem> item = Title(Title(Title(Add(film), "timed", "x"), "whole", "x"), "last", "x");
    item.As<IZProps>()->PropsSet(u"cg::timed::cg-time-in", u"0.4");
    // The film lasts a second, so -0.4 means 0.6 seconds after its beginning. That is the 600, in
    // milliseconds, in the Show expected below.
    item.As<IZProps>()->PropsSet(u"cg::last::cg-time-in", u"-0.4");
    item.As<IZProps>()->PropsSet(u"loop", u"true");
    // The recorder reports this title as being on screen.
    engine->onScreen = {"whole"};
    int begins = 0;    // before a first picture
    Calls all;
    listener->onFrame = [&](const Record::Entry& frame) {
        const Calls calls = engine->Take();
        // A pass counts if the timed title was set before its picture 0.
        if (frame.number == 0 && std::ranges::count(calls, "Set(timed, text, x, 0)") > 0) ++begins;
        all.insert(all.end(), calls.begin(), calls.end());
        if (frame.number != 15) return;
        // The first pass repeats by itself. In the second the same film is set again, which starts
        // it anew; in the third the loop is switched off, so the list can end after three
        // beginnings.
        if (begins == 2) std::async(std::launch::async, [&] { item->FileNameSet(BStr(film), nullptr); }).get();
        if (begins == 3) item.As<IZProps>()->PropsSet(u"loop", u"false");
    };
    ASSERT_EQ(Start(), S_OK);
    record.WaitForEvent("EOL");
    Close();
    EXPECT_EQ(begins, 3);
    // The title without times of its own is set once and stays through all of them.
    EXPECT_EQ(std::ranges::count(all, "Set(whole, text, x, 0)"), 1);
    EXPECT_EQ(std::ranges::count(all, "Show(last, 1, 600, 0)"), 3);
}

TEST_F(TitledList, StandWithThePictureOfAPause) {
    const ComPtr<IZItem> film = Title(Add("red", "out=0.4"), "a", "x");
    // The list then pauses on the film's last picture instead of going on.
    film.As<IZProps>()->PropsSet(u"pause_out", u"true");
    engine->onScreen = {"a"};
    ASSERT_EQ(Start(), S_OK);
    record.WaitForEvent("pause 0.000");
    EXPECT_EQ(engine->Take().back(), "Show(a, 1, 0, 0)");
}

// The list runs, and its film stands: here since a client keeps the frame.
TEST_F(TitledList, StandWithTheirFilm) {
    Set("rate_control", "1");
    Set("loop", "false");
    Title(Add(MakeClip({.frames = 50})), "a", "x");
    engine->onScreen = {"a"};
    listener->onFrame = [&](const Record::Entry& frame) {
        // The callback keeps the frame until the Show has come, so the Show must not depend on the
        // thread that is held here. Await also takes the first Timing out of the record, and the
        // one awaited below can only come from the film going on.
        if (frame.number == 5) Await(engine, "Show(a, 1, 0, 0)");
    };
    ASSERT_EQ(Start(), S_OK);
    record.WaitForFrames(7);
    while (!std::ranges::any_of(engine->Take(), [](const std::string& call) { return call.starts_with("Timing(a,"); }))
        std::this_thread::yield();
}

TEST_F(TitledList, StandWhileAListAroundTheirsPauses) {
    TestList outer;
    Title(Add("red", "out=60"), "a", "x");
    engine->onScreen = {"a"};
    // The generator belongs to the inner list, while the pause is asked of the outer one and has
    // to be passed down.
    ASSERT_EQ(outer.playlist->PlaylistAdd(playlist.Get(), nullptr, nullptr, nullptr, nullptr), S_OK);
    ASSERT_EQ(outer.Start(), S_OK);
    outer.record.WaitForFrames(2);
    outer.file->FilePlayPause(0);
    Await(engine, "Show(a, 1, 0, 0)");
    outer.Close();
}

TEST_F(TitledList, GoWhenTheListIsClosed) {
    Title(Add("red", "out=60"), "a", "x");
    ASSERT_EQ(Start(), S_OK);
    record.WaitForFrames(2);
    Close();
    EXPECT_EQ(engine->Take().back(), "Hide(a, 0, 0)");
}

TEST_F(TitledList, GoThoughTheyWereEmptiedMeanwhile) {
    const ComPtr<IZItem> item = Title(Add("red", "out=3600"), "a", "x");
    ASSERT_EQ(Start(), S_OK);
    record.WaitForFrames(2);
    // The item has no text for this title any more, so the Hide must follow from what was put on
    // air and not from what the item says now.
    Title(item, "a", "");
    Close();
    EXPECT_EQ(engine->Take().back(), "Hide(a, 0, 0)");
}

TEST_F(TitledList, AreSetLikeOptions) {
    Set("loop", "false");
    Set("object::CG.File-Time", "false");
    const ComPtr<IZProps> one = Add("red", "out=0.2").As<IZProps>(), all = Add("red", "out=0.2").As<IZProps>();
    EXPECT_EQ(one->PropsSet(u"cg::title", u"Hello"), S_OK);
    EXPECT_EQ(all->PropsSet(u"cg", u"<cg><a>x</a></cg>"), S_OK);
    // Setting the whole node replaces it: of the two texts given this way only the second is left.
    EXPECT_EQ(all->PropsSet(u"cg", u"<cg><b>y</b></cg>"), S_OK);
    ASSERT_EQ(Start(), S_OK);
    record.WaitForEvent("EOL");
    Close();
    const Calls calls = engine->Take();
    EXPECT_THAT(calls, testing::IsSupersetOf({"Set(title, text, Hello, 0)", "Set(b, text, y, 0)"}));
    EXPECT_THAT(calls, testing::Not(testing::Contains("Set(a, text, x, 0)")));
}

TEST_F(TitledList, SurviveAGeneratorThatThrows) {
    Set("loop", "false");
    Title(Add("red", "out=0.2"), "a", "x");
    // FileTime and Hide both come before Set when an item starts, so an exception that ended the
    // whole group would keep the title away. The second pass waits for the second EOL.
    for (int pass = 1; const char* call : {"FileTime", "Hide"}) {
        engine->throwsAt = call;
        ASSERT_EQ(Start(), S_OK);
        record.WaitForEvent("EOL", pass++);
        EXPECT_THAT(engine->Take(), testing::Contains("Set(a, text, x, 0)")) << call;
    }
}

// It comes from the step that waits for the title, and would have to wait for that step.
TEST_F(TitledList, HoldUpNoStepWithACallOfTheList) {
    // This is the limit against which Start is measured below. If the step and the call waited for
    // each other, just the end of the turn would free them, after 20 seconds.
    PluginList::longestTurn = std::chrono::seconds(20);
    engine->onCall = [&](const std::string& call) {
        if (call == "Set") file->FilePlayPause(0);
    };
    Title(Add("red", "out=3600"), "a", "x");
    const auto begin = std::chrono::steady_clock::now();
    ASSERT_EQ(Start(), S_OK);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, PluginList::longestTurn.load());
    // The request made from inside Set is not lost either: the pause still comes.
    record.WaitForEvent("pause 0.000");
    Close();
    PluginList::longestTurn = std::chrono::seconds(120);
}

TEST_F(TitledList, StayOffWhenAnOperatorHasHiddenThem) {
    Title(Title(Add("red", "out=3600"), "hidden", "x"), "shown", "y");
    // The recorder reports the other title as off, as if someone had hidden it at the generator. A
    // pause shows again what is on screen and has to leave that one alone.
    engine->onScreen = {"shown"};
    ASSERT_EQ(Start(), S_OK);
    record.WaitForFrames(2);
    engine->Take();
    file->FilePlayPause(0);
    EXPECT_THAT(Await(engine, "Show(shown, 1, 0, 0)"), testing::Not(testing::Contains("Show(hidden, 1, 0, 0)")));
}

// When it answers again it is told what is on air by now, and what outlasts its item.
TEST_F(HungTitles, HoldUpNothing) {
    Title(Add("red", "out=0.2"), "a", "x");
    const ComPtr<IZItem> passed = Title(Title(Add("green", "out=0.2"), "b", "x"), "logo", "x");
    passed.As<IZProps>()->PropsSet(u"cg::logo::cg-hide", u"false");
    playlist->PlaylistCommandAdd(u"cg", u"set=Clock text=noon");
    Title(Add("blue", "out=3600"), "c", "x");
    ASSERT_EQ(Start(), S_OK);
    while (Index() != 3) std::this_thread::yield();
    engine->gate.Open();
    const Calls calls = Await(engine, "Set(c, text, x, 0)");
    // The title a is taken off late. The logo outlasts its item because of cg-hide, and the Clock
    // came from a command, so both are made up for. The title b came and went meanwhile and is
    // never sent.
    EXPECT_THAT(calls, testing::IsSupersetOf({"Hide(a, 0, 0)", "Set(logo, text, x, 0)", "Set(Clock, text, noon, 0)"}));
    EXPECT_THAT(calls, testing::Not(testing::Contains("Set(b, text, x, 0)")));
}

TEST_F(HungTitles, HoldUpNoRemovalAndNoClose) {
    Title(Add("red", "out=3600"), "a", "x");
    ASSERT_EQ(Start(), S_OK);
    const ComPtr<CgRecorder> next = CgRecorder::Make();
    next->hangsAt = "Set";
    // Waits until the call really hangs, or the removal might come before it and prove nothing.
    engine->gate.WaitInside();
    playlist.As<IZPlugins>()->PluginsRemove(engine->AsPlugin());
    playlist.As<IZPlugins>()->PluginsAdd(next->AsPlugin());
    next->gate.WaitInside();
    Close();
    // Both gates are opened at the end, so that the calls still hanging in the recorders can
    // return.
    for (const ComPtr<CgRecorder>& generator : {engine, next}) generator->gate.Open();
}
