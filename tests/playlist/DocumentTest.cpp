// A list that is saved and comes back.
#include <functional>
#include <future>
#include <sstream>

#include "tests/playlist/PictureRuns.h"

using namespace nolvaret;
using testing::HasSubstr;
using testing::Not;

namespace {

// A failed save is noted as a failure of the test, but the test goes on with whatever text there
// is.
std::string Save(TestList& list, const std::string& params = {}) {
    BStr xml;
    EXPECT_EQ(list.playlist.As<IZPersist>()->PersistSaveToString(nullptr, xml.Put(), BStr(params)), S_OK);
    return xml.Utf8();
}

// The result is handed back unchecked, so that callers can expect a failure too. Without "add=1"
// the document takes the place of the items that are there.
HRESULT Load(TestList& list, const std::string& document, const std::string& params = {}) {
    return list.playlist.As<IZPersist>()->PersistLoad(nullptr, BStr(document), BStr(params));
}

// Past the end the pointer stays null, and loops over a list may use that as their end.
ComPtr<IZItem> At(TestList& list, int index) {
    ComPtr<IZItem> item;
    list.playlist->PlaylistGetByIndex(index, nullptr, nullptr, item.Put());
    return item;
}

std::string PathOf(TestList& list, int index) {
    BStr path;
    list.playlist->PlaylistGetByIndex(index, nullptr, path.Put(), nullptr);
    return path.Utf8();
}

ComPtr<IZAudioTrack> TrackOf(IUnknown* object, int number) {
    ComPtr<IZAudioTrack> track;
    EXPECT_EQ(QueryFor<IZAudio>(object)->AudioTrackGetByIndex(number, nullptr, track.Put()), S_OK);
    return track;
}

// What its interfaces tell of an item, with the breaks and the items inside it.
std::string Describe(const ComPtr<IZItem>& item) {
    std::ostringstream text;
    BStr name, param;
    if (item->ItemCommandGet(name.Put(), param.Put(), nullptr) == S_OK) text << name.Utf8() << ' ' << param.Utf8();
    double in = 0, out = 0, rate = 0;
    item->FileInOutGet(&in, &out, nullptr);
    item->FileRateGet(&rate);
    text << ' ' << in << ' ' << out << ' ' << rate;
    ComPtr<IUnknown> inner;
    item->ItemInnerGet(inner.Put());
    // Each option is asked of the item and of the object inside it, because some are set on the
    // one and some on the other. A side without properties or without the option adds nothing.
    for (const char16_t* option : {u"pause_in", u"loop", u"dynamic", u"playlist.on_next", u"object::crop"})
        for (const auto& props : {item.As<IZProps>(), inner.As<IZProps>()})
            if (BStr value; props && props->PropsGet(option, value.Put()) == S_OK) text << ' ' << value.Utf8();
    ComPtr<IZAudioTrack> track;
    const auto audio = inner.As<IZAudio>();
    for (int number = 0; audio && audio->AudioTrackGetByIndex(number, nullptr, track.Put()) == S_OK; ++number) {
        eZAudioTrackMode mode{};
        // These start values are what gets printed when a getter fails, so a call that begins to
        // fail changes the text as well.
        int32_t target = -1, channels = 0, place = -1, mute = 0;
        double addGain = 0, gain = 0;
        track->TrackModeGet(&mode, &target, &addGain);
        track->TrackChannelsGet(nullptr, nullptr, &channels);
        track->TrackChannelOrderGet(0, 0, &place);
        // The gain and mute cases set channel -1. Reading channel 5 shows whether that reached
        // further than the first channels.
        track->TrackGainGet(5, &gain);
        track->TrackMuteGet(5, &mute);
        text << " track " << mode << ' ' << target << ' ' << addGain << ' ' << channels << ' ' << place << ' ' << gain
             << ' ' << mute;
    }
    ComPtr<IZItem> inside;
    double time = 0;
    const auto breaks = item.As<IZBreaks>();
    // An item in a break is described in the same way as its owner, so a rate set on it appears
    // between the braces.
    for (int i = 0; breaks->BreaksGetByIndex(i, &time, nullptr, inside.Put()) == S_OK; ++i)
        text << " at " << time << " {" << Describe(inside) << '}';
    const auto list = inner.As<IZPlaylist>();
    for (int i = 0; list && list->PlaylistGetByIndex(i, nullptr, nullptr, inside.Put()) == S_OK; ++i)
        text << " [" << Describe(inside) << ']';
    return text.str();
}

}    // namespace

TEST(PlaylistDocument, BringsBackWhatWasSetOnAnItem) {
    const std::string film = MakeClip({.frames = 50});
    // The new item is returned so that a case can change it further: a break that came back with
    // its film but not its rate of 2 would be noticed.
    auto addBreak = [&](IZItem* item) {
        ComPtr<IZItem> added;
        EXPECT_EQ(QueryFor<IZBreaks>(item)->BreaksAdd(0.4, nullptr, BStr(film), nullptr, added.Put()), S_OK);
        return added;
    };
    // Setting the option on the inner object, not on the item, checks that the state of the nested
    // list itself is saved.
    auto setInside = [](IZItem* item, const char16_t* option, const char16_t* value) {
        ComPtr<IUnknown> inner;
        item->ItemInnerGet(inner.Put());
        inner.As<IZProps>()->PropsSet(option, value);
    };
    // Each case makes one change to a fresh item. It must be one that Describe prints, or the test
    // can't see whether it came back.
    const struct {
        const char* name;
        bool ofNestedList;
        std::function<void(IZItem*)> set;
    } cases[] = {
        {"rate", false, [](IZItem* item) { item->FileRateSet(-0.5); }},
        {"halt", false, [](IZItem* item) { QueryFor<IZProps>(item)->PropsSet(u"pause_in", u"2"); }},
        {"crop", false, [](IZItem* item) { QueryFor<IZProps>(item)->PropsSet(u"object::crop", u"10,0,10,0"); }},
        {"track in another", false, [](IZItem* item) { TrackOf(item, 0)->TrackModeSet(eZAT_Enabled_AddTo, 2, -3.5); }},
        {"channels", false, [](IZItem* item) { TrackOf(item, 0)->TrackChannelsSet(4); }},
        {"order", false,
         [](IZItem* item) {
             // The order comes second, since place 2 needs three channels to exist.
             TrackOf(item, 0)->TrackChannelsSet(3);
             TrackOf(item, 0)->TrackChannelOrderSet(0, 0, 2);
         }},
        {"gain", false, [](IZItem* item) { TrackOf(item, 0)->TrackGainSet(-1, -6, 0); }},
        {"mute", false, [](IZItem* item) { TrackOf(item, 0)->TrackMuteSet(-1, true, 0); }},
        {"break", false, [&](IZItem* item) { addBreak(item)->FileRateSet(2); }},
        {"nested list", true, [&](IZItem* item) { QueryFor<IZPlaylist>(item)->PlaylistAdd(nullptr, u"red"); }},
        {"its rate", true, [](IZItem* item) { item->FileRateSet(0.5); }},
        {"its loop", true, [](IZItem* item) { QueryFor<IZProps>(item)->PropsSet(u"loop", u"true"); }},
        {"its rule", true, [&](IZItem* item) { setInside(item, u"playlist.on_next", u"pause_in"); }},
        {"its items leave", true, [&](IZItem* item) { setInside(item, u"dynamic", u"true"); }},
    };
    for (const auto& c : cases) {
        TestList saved, list;
        // The nested list is given as text with one item of a second, so that it isn't empty when
        // its rate or its rules change.
        const std::string target = c.ofNestedList ? "<l><file path='green' out='1'/></l>" : film;
        const ComPtr<IZItem> item = saved.Add(target, c.ofNestedList ? "playlist" : "");
        const std::string before = Describe(item);
        c.set(item.Get());
        const std::string wanted = Describe(item);
        // Without this check a setter that does nothing would pass, as an unchanged item easily
        // comes back unchanged.
        EXPECT_NE(wanted, before) << c.name;
        ASSERT_EQ(Load(list, Save(saved)), S_OK);
        EXPECT_EQ(Describe(At(list, 0)), wanted) << c.name;
        // Copying an item within the program has to keep the same things as saving and loading it,
        // so both are held against one description.
        ComPtr<IZItem> copy;
        ASSERT_EQ(list.playlist->PlaylistAdd(item.Get(), nullptr, u"copy", nullptr, copy.Put()), S_OK);
        EXPECT_EQ(Describe(copy), wanted) << c.name;
    }
}

// Neither the background in the document nor what it says of its list.
TEST(PlaylistDocument, GivesOnlyItsItemsToAListThatKeepsItsOwn) {
    // Apart from its two items the document brings a scale type, audio tracks, a background and a
    // schedule, and for each of these the list below has its own.
    const char* const document =
        "<m_config scale_type='letter-box'><audio channels='2'><track input_channels='0, 1'/></audio>"
        "<background><file path='red'/></background><file path='green' duration='1'/>"
        "<playlist loop='true'><file path='blue' duration='1'/></playlist>"
        "<schedule><command start_time='22:00:00'>x</command></schedule></m_config>";
    // The same text goes in by two ways, as a document loaded with "add=1" and as an item that is
    // added. They differ in one thing, the schedule.
    for (const bool loads : {true, false}) {
        TestList list;
        list.playlist->PlaylistBackgroundSet(nullptr, u"blue", nullptr, nullptr);
        list.Set("object::scale_type", "crop");
        list.Set("object::cs.path", "/no/record");
        list.playlist.As<IZAudio>()->AudioTracksSetCount(1);
        TrackOf(list.playlist.Get(), 0)->TrackMuteSet(0, true, 0);
        const auto scheduler = list.playlist.As<IZScheduler>();
        const Z_DATETIME time{0, 0, 0, 23, 0, 0, 0};
        EXPECT_EQ(scheduler->SchedulerCommandAdd(&time, u"y", nullptr, nullptr, nullptr), S_OK);

        EXPECT_EQ(loads ? Load(list, document, "add=1") : list.playlist->PlaylistAdd(nullptr, BStr(document)), S_OK);
        BStr background, loops;
        list.playlist->PlaylistBackgroundGet(background.Put(), nullptr);
        EXPECT_EQ(background.Utf8(), "blue");
        EXPECT_EQ(list.Get("object::scale_type"), "crop");
        EXPECT_EQ(list.Get("object::cs.path"), "/no/record");
        int32_t mute = 0, tasks = 0;
        TrackOf(list.playlist.Get(), 0)->TrackMuteGet(0, &mute);
        // The document describes its own audio track, so a mute that is still on shows that the
        // list's track wasn't replaced.
        EXPECT_TRUE(mute);
        scheduler->SchedulerGetCount(&tasks);
        // Loading joins the task of the document to the one added above, which makes 2. Adding it
        // as an item leaves the list with its 1.
        EXPECT_EQ(tasks, loads ? 2 : 1);
        // The file green is at 0 and the nested list at 1, as the list had no items before.
        ASSERT_TRUE(At(list, 1));
        At(list, 1).As<IZProps>()->PropsGet(u"loop", loops.Put());
        EXPECT_EQ(loops.Utf8(), "true");    // a nested list comes whole
    }
}

// As one that a client has added: its target only tells what the command is about.
TEST(PlaylistDocument, HasTheListRunItsTasks) {
    TestList list;
    const char* const task = "<command start_time='22:00:00' command_target='film'>pause</command>";
    ASSERT_EQ(Load(list, "<playlist><schedule>" + std::string(task) + "</schedule></playlist>"), S_OK);
    ComPtr<IZItem> loaded;
    ASSERT_EQ(list.playlist.As<IZScheduler>()->SchedulerGetByIndex(0, nullptr, nullptr, loaded.Put()), S_OK);
    // The target names nothing that exists. For an item of the list that would give Z_E_NO_ENTRY,
    // but a task must get past it. What the command then answers isn't fixed here.
    EXPECT_NE(loaded->ItemCommandExecute(nullptr), Z_E_NO_ENTRY);
}

TEST(PlaylistDocument, GivesItsBackgroundToAListThatWasGivenNone) {
    TestList list;
    // The first round finds no background and takes red. The second finds red there and must leave
    // it, though its document says green.
    for (const std::string colour : {"red", "green"}) {
        const BStr document("<list><background><file path='" + colour + "'/></background><file path='blue'/></list>");
        EXPECT_EQ(list.playlist->PlaylistAdd(nullptr, document), S_OK);
        BStr background;
        list.playlist->PlaylistBackgroundGet(background.Put(), nullptr);
        EXPECT_EQ(background.Utf8(), "red");
    }
}

TEST(PlaylistDocument, BringsBackItemsAndBackground) {
    TestList saved;
    saved.playlist->PlaylistBackgroundSet(nullptr, u"blue", nullptr, nullptr);
    // The marks are given as text when the film is added and the pause as an option afterwards, so
    // both ways of setting something go through the document.
    saved.Add(MakeClip({.frames = 50}), "in=0.4 out=1.2").As<IZProps>()->PropsSet(u"pause_in", u"2");
    saved.playlist->PlaylistCommandAdd(u"skip", u"time=3 x='a b'");
    saved.playlist->PlaylistCommandAdd(u"pause", u"2.5");
    saved.Add("green", "out=3");
    const std::string document = Save(saved);

    TestList list;
    // This item must be gone after the plain load: the count of 4 is the film, two commands and
    // green.
    list.Add("red");
    EXPECT_EQ(Load(list, document), S_OK);
    int32_t count = 0;
    list.playlist->PlaylistGetCount(&count, nullptr);
    EXPECT_EQ(count, 4);
    EXPECT_EQ(PathOf(list, 0), MakeClip({.frames = 50}));
    double in = 0, out = 0;
    At(list, 0)->FileInOutGet(&in, &out, nullptr);
    EXPECT_DOUBLE_EQ(in, 0.4);
    EXPECT_DOUBLE_EQ(out, 1.2);
    BStr text;
    At(list, 0).As<IZProps>()->PropsGet(u"pause_in", text.Put());
    EXPECT_EQ(text.Utf8(), "2");
    // Named parameters come back in quotes, so time=3 is now time='3', while a lone value such as
    // 2.5 stays bare.
    for (auto& [index, want] : {std::pair{1, "time='3' x='a b'"}, {2, "2.5"}}) {
        EXPECT_EQ(At(list, index)->ItemCommandGet(nullptr, text.Put(), nullptr), S_OK);
        EXPECT_THAT(text.Utf8(), HasSubstr(want));
    }
    list.playlist->PlaylistBackgroundGet(text.Put(), nullptr);
    EXPECT_EQ(text.Utf8(), "blue");

    // With "add=1" the four items join the four that are there, which makes 8.
    EXPECT_EQ(Load(list, document, "add=1"), S_OK);
    list.playlist->PlaylistGetCount(&count, nullptr);
    EXPECT_EQ(count, 8);
    // Index 1 is the skip command. It is taken out before the start, so that it doesn't come right
    // behind the first film.
    list.playlist->PlaylistRemoveByIndex(1, 1);
    ASSERT_EQ(list.Start(), S_OK);
    // Waiting for a frame proves that the loaded items can be played, not just counted.
    list.record.WaitForFrames(1);
}

TEST(PlaylistDocument, MayLackItsEndWhereAClientAddsItAsAText) {
    TestList list;
    // Neither file element is closed, so by nesting alone blue would lie inside red. It has to
    // become the next item all the same.
    EXPECT_EQ(list.playlist->PlaylistAdd(nullptr, u"<list><file path='red'><file path='blue'>"), S_OK);
    EXPECT_EQ(PathOf(list, 0), "red");
    EXPECT_EQ(PathOf(list, 1), "blue");
}

TEST(PlaylistDocument, MayBeShort) {
    TestList list;
    list.Add("red", "out=3");
    // The long form is checked first, to show that what the short one lacks is normally there.
    EXPECT_THAT(Save(list), HasSubstr("zitem_props"));
    const std::string text = Save(list, "short_xml=1");
    // The match runs from the opening bracket to the closing one, so a further attribute, another
    // order or another way of writing the numbers breaks it.
    EXPECT_THAT(text, HasSubstr("<file path='red' out='3.0' in='0.0'/>"));
    EXPECT_THAT(text, Not(HasSubstr("ref_id")));

    const char* const range = "tc_in='10:00:01:00' tc_out='10:00:02:00'";    // of a film that isn't there yet
    ASSERT_EQ(Load(list, std::string("<list><file path='/coming.mov' ") + range + "/></list>"), S_OK);
    // There is no film to measure the timecodes against, so they have to be saved just as they
    // came.
    EXPECT_THAT(Save(list, "short_xml=1"), HasSubstr(range));
}

TEST(PlaylistDocument, KeepsWhatACommandIsGiven) {
    // A param that stands alone is the bare value. Beside another parameter it is written out with
    // its name, as in time='0.4' param='x'. The attribute skip belongs to the item and doesn't
    // count, and blanks around the name are dropped.
    const struct {
        const char *element, *name, *param;
    } cases[] = {
        {"<command param='0.4'>pause</command>", "pause", "0.4"},
        {"<command>\n    mute\n  </command>", "mute", ""},
        {"<command param=''>mute</command>", "mute", ""},
        {"<command param='0.4' skip='false'>pause</command>", "pause", "0.4"},
        {"<command time='0.4' param='x'>pause</command>", "pause", "time='0.4' param='x'"},
    };
    for (const auto& c : cases) {
        TestList list, again;
        ASSERT_EQ(Load(list, std::string("<list>") + c.element + "</list>"), S_OK);
        // The same check runs after loading, after options were set on the item, and after the
        // list has been saved and loaded again.
        auto expect = [&](TestList& in) {
            BStr name, param;
            EXPECT_EQ(At(in, 0)->ItemCommandGet(name.Put(), param.Put(), nullptr), S_OK);
            EXPECT_EQ(name.Utf8(), c.name) << c.element;
            EXPECT_EQ(param.Utf8(), c.param) << c.element;
        };
        expect(list);
        const ComPtr<IZProps> props = At(list, 0).As<IZProps>();
        // Going to true and back leaves skip set to its usual value, which must not slip into the
        // parameters of the command.
        for (const char16_t* value : {u"true", u"false"}) props->PropsSet(u"skip", value);
        // This option isn't a parameter either, but it does have to survive the saving, as the end
        // of the loop checks.
        props->PropsSet(u"schedule_waitstart", u"play");
        expect(list);
        ASSERT_EQ(Load(again, Save(list)), S_OK);
        expect(again);
        BStr rule;
        EXPECT_EQ(At(again, 0).As<IZProps>()->PropsGet(u"schedule_waitstart", rule.Put()), S_OK);
        EXPECT_EQ(rule.Utf8(), "play");
    }
}

// One whose target isn't there does nothing: on its own list it might end the programme.
TEST(PlaylistDocument, FindsTheTargetsOfItsCommands) {
    TestList other, notStarted, lists[3];    // the first is saved to the second, and that to the third
    other.object->ObjectNameSet(u"Studio B");
    notStarted.object->ObjectNameSet(u"Studio C");
    // One of the two named lists is started and the other isn't. Commands must find both.
    other.object->ObjectStart(nullptr);
    const ComPtr<IZItem> film = lists[0].Add(MakeClip({.frames = 50}));
    // This list has no name and isn't started. Its command is the one that later has no target and
    // answers Z_E_NO_ENTRY.
    const auto closed = MakeObject<CCoZPlaylist>();
    // One break aims at the film that owns it and the next, on another item, at the same film, so
    // a target may be the owner or a neighbour.
    film.As<IZBreaks>()->BreaksCommandAdd(1, u"gain", u"-6", film.Get(), nullptr);
    lists[0].Add("red").As<IZBreaks>()->BreaksCommandAdd(1, u"gain", u"-6", film.Get(), nullptr);
    // The film and red take places 0 and 1, so these five commands stand at 2 to 6 in the order
    // given here.
    for (IUnknown* target :
         {film.As<IUnknown>().Get(), other.playlist.As<IUnknown>().Get(), notStarted.playlist.As<IUnknown>().Get(),
          closed->Identity(), lists[0].playlist.As<IUnknown>().Get()})
        lists[0].playlist->PlaylistCommandAdd(u"gain", u"-6", target);
    // The second round saves what the first has loaded. A target that wasn't found must still
    // count as missing then, and not turn into a command without a target, which would run on its
    // own list.
    for (int i : {1, 2}) {
        TestList& list = lists[i];
        ASSERT_EQ(Load(list, Save(lists[i - 1])), S_OK);
        ComPtr<IZItem> inBreak[2];
        for (int item : {0, 1})
            At(list, item).As<IZBreaks>()->BreaksGetByIndex(0, nullptr, nullptr, inBreak[item].Put());
        // Places 5 and 6 both show a null target, and the result tells them apart: the lost one
        // fails, while the one for its own list runs.
        const struct {
            ComPtr<IZItem> command;
            ComPtr<IUnknown> target;
            HRESULT result;
        } cases[] = {{inBreak[0], At(list, 0).As<IUnknown>(), S_OK},
                     {inBreak[1], At(list, 0).As<IUnknown>(), S_OK},
                     {At(list, 2), At(list, 0).As<IUnknown>(), S_OK},
                     {At(list, 3), other.playlist.As<IUnknown>(), S_OK},
                     {At(list, 4), notStarted.playlist.As<IUnknown>(), S_OK},
                     {At(list, 5), nullptr, Z_E_NO_ENTRY},
                     {At(list, 6), nullptr, S_OK}};
        for (const auto& c : cases) {
            ComPtr<IUnknown> target;
            BStr param;
            EXPECT_EQ(c.command->ItemCommandGet(nullptr, param.Put(), target.Put()), S_OK);
            EXPECT_EQ(param.Utf8(), "-6");
            // Both sides are pointers to IUnknown, which COM keeps the same for one object, so
            // comparing them compares the objects.
            EXPECT_EQ(target, c.target) << &c - cases;
            EXPECT_EQ(c.command->ItemCommandExecute(nullptr), c.result) << &c - cases;
        }
    }
}

// Lists inside each other, with commands for the items of all of them. One for its own list needs no target.
TEST(PlaylistDocument, FindsTheTargetsOfItsCommandsInOtherLists) {
    using Lists = std::vector<ComPtr<IZPlaylist>>;
    auto itemOf = [](const ComPtr<IZPlaylist>& list, int index) {
        ComPtr<IZItem> item;
        EXPECT_EQ(list->PlaylistGetByIndex(index, nullptr, nullptr, item.Put()), S_OK);
        return item;
    };
    auto listsOf = [&](TestList& list) {
        Lists lists{list.playlist};
        // In the outer two lists item 1 is the next list inside, so going down through it twice
        // gives three lists, outermost first.
        while (lists.size() < 3) {
            ComPtr<IUnknown> inner;
            itemOf(lists.back(), 1)->ItemInnerGet(inner.Put());
            lists.push_back(inner.As<IZPlaylist>());
        }
        return lists;
    };
    // The order is from the inside out: green, the innermost list, blue, the middle list, red.
    auto targetsOf = [&](const Lists& lists) {
        return std::vector{itemOf(lists[2], 0), itemOf(lists[1], 1), itemOf(lists[1], 0), itemOf(lists[0], 1),
                           itemOf(lists[0], 0)};
    };
    TestList saved, loaded;
    ASSERT_EQ(Load(saved,
                   "<list><file path='red'/><playlist><file path='blue'/><playlist><file path='green'/>"
                   "</playlist></playlist></list>"),
              S_OK);
    // Each list gets five commands, one for each target, so references run inwards, outwards and
    // within a list. They go to the end, which leaves places 0 and 1 as they were.
    for (const Lists lists = listsOf(saved); const ComPtr<IZPlaylist>& list : lists)
        for (const ComPtr<IZItem>& target : targetsOf(lists)) list->PlaylistCommandAdd(u"gain", u"-6", target.Get());
    ASSERT_EQ(Load(loaded, Save(saved)), S_OK);
    const Lists lists = listsOf(loaded);
    const std::vector<ComPtr<IZItem>> targets = targetsOf(lists);
    for (size_t list = 0; list < 3; ++list)
        for (size_t i = 0; i < targets.size(); ++i) {
            ComPtr<IUnknown> target, inner;
            // The commands begin behind the items of the document: at 2 in the outer two lists and
            // at 1 in the innermost, which holds just green.
            itemOf(lists[list], static_cast<int>(i) + (list < 2 ? 2 : 1))
                ->ItemCommandGet(nullptr, nullptr, target.Put());
            targets[i]->ItemInnerGet(inner.Put());
            // An item that plays this very list stands for the list itself, and its command comes
            // back with no target. For the middle list, 1, that is target 3.
            const bool isOwn = inner == lists[list].As<IUnknown>();
            EXPECT_EQ(target, isOwn ? nullptr : targets[i].As<IUnknown>()) << list << " to " << i;
        }
}

// Each document counts its objects from 1.
TEST(PlaylistDocument, MayBePutTogetherFromSeveral) {
    // The number 1 stands for red, for blue and for the lists around them, so going by the number
    // alone would give the wrong object.
    const std::string red = "<file ref_id='1' path='red'/>", blue = "<file ref_id='1' path='blue'/>";
    const std::string both = "<playlist ref_id='1'>" + red + blue + "</playlist>";
    TestList list;
    ASSERT_EQ(Load(list, "<list>" + red + both + "<playlist ref_id='1'>" + blue + "</playlist>" + red + "</list>"),
              S_OK);
    std::string found;
    for (int i = 0; const ComPtr<IZItem> item = At(list, i); ++i) {
        ComPtr<IUnknown> inner;
        item->ItemInnerGet(inner.Put());
        int32_t count = 0;
        // The count stays 0 for a file, which is then told by its path. A list is told by its
        // number of items.
        if (const auto nested = inner.As<IZPlaylist>()) nested->PlaylistGetCount(&count, nullptr);
        found += count ? std::to_string(count) + " " : PathOf(list, i) + " ";
    }
    EXPECT_EQ(found, "red 2 1 red ");
}

// Which object each item plays, counted from 0, with {its breaks} and [the items inside it].
std::string ObjectsOf(const ComPtr<IZPlaylist>& list, std::vector<ComPtr<IUnknown>>* known) {
    // The vector is handed on through the nested lists, so an object keeps its number wherever it
    // turns up again.
    std::string text;
    ComPtr<IZItem> item, inBreak;
    auto add = [&](const ComPtr<IZItem>& next) {
        ComPtr<IUnknown> object;
        next->ItemInnerGet(object.Put());
        const auto found = std::ranges::find(*known, object);
        text += std::to_string(found - known->begin());
        // The number is written first, because push_back makes the iterator useless. The object is
        // noted before its own items are, so a list has a lower number than what is new inside it.
        if (found == known->end()) known->push_back(object);
        if (const auto nested = object.As<IZPlaylist>()) text += '[' + ObjectsOf(nested, known) + ']';
    };
    for (int i = 0; list->PlaylistGetByIndex(i, nullptr, nullptr, item.Put()) == S_OK; ++i) {
        if (i > 0) text += ' ';
        add(item);
        for (int k = 0; item.As<IZBreaks>()->BreaksGetByIndex(k, nullptr, nullptr, inBreak.Put()) == S_OK; ++k) {
            text += '{';
            add(inBreak);
            text += '}';
        }
    }
    return text;
}

TEST(PlaylistDocument, BringsBackWhatSeveralPlacesShare) {
    TestList saved, loaded;
    // The list ends up as red, blue, act and adverts. The act then gets the two films and the
    // adverts once more, and both films have the adverts as a break.
    const ComPtr<IZItem> films[] = {saved.Add("red"), saved.Add("blue")}, act = saved.Add("", "playlist");
    const ComPtr<IZItem> adverts = saved.Add("", "playlist");
    ASSERT_EQ(adverts.As<IZPlaylist>()->PlaylistAdd(nullptr, u"green"), S_OK);
    for (const ComPtr<IZItem>& film : films)
        ASSERT_EQ(film.As<IZBreaks>()->BreaksAdd(1, adverts.Get(), nullptr, nullptr, nullptr), S_OK);
    for (const ComPtr<IZItem>& item : {films[0], films[1], adverts})
        ASSERT_EQ(act.As<IZPlaylist>()->PlaylistAdd(item.Get(), nullptr), S_OK);

    std::vector<ComPtr<IUnknown>> objects;
    const std::string text = Save(saved);
    for (const char* params : {"", "add=1"}) ASSERT_EQ(Load(loaded, text, params), S_OK);    // each time its own
    // Red is 0, with the adverts 1 and their green 2 in its break; blue is 3 and the act 4. The
    // act and the last place repeat numbers instead of bringing new ones. The second load begins
    // at 5, so it shares nothing with the first.
    EXPECT_EQ(ObjectsOf(loaded.playlist, &objects),
              "0{1[2]} 3{1[2]} 4[0 3 1[2]] 1[2] 5{6[7]} 8{6[7]} 9[5 8 6[7]] 6[7]");

    // Put together from documents that each count for themselves.
    const std::string breaks = "<breaks><playlist ref_id='2'><file ref_id='3' path='green'/></playlist></breaks>";
    auto actOf = [](const std::string& items) { return "<playlist ref_id='9'>" + items + "</playlist>"; };
    // When a number comes back for something different, what follows it counts as new too: the two
    // breaks read alike, yet become 1[2] and 4[5]. In the second case the path is the same, but
    // the marks differ, and so there are two objects.
    const struct {
        std::string items, objects;
    } cases[] = {
        {"<file ref_id='1' path='red'>" + breaks + "</file><file ref_id='1' path='blue'>" + breaks + "</file>",
         "0{1[2]} 3{4[5]}"},
        {"<file ref_id='1' path='red' out='5'/>" + actOf("<file ref_id='1' path='red' in='5'/>"), "0 1[2]"},
        {actOf("<live ref_id='1'><device video='A'/></live>") + actOf("<live ref_id='1'><device video='B'/></live>"),
         "0[] 1[]"}};    // no live source can be made here
    for (const auto& c : cases) {
        ASSERT_EQ(Load(loaded, "<list>" + c.items + "</list>"), S_OK);
        // The numbers start from 0 again for each case, as the expected texts do.
        objects.clear();
        EXPECT_EQ(ObjectsOf(loaded.playlist, &objects), c.objects);
    }
}

// The last one stays, whole.
TEST(PlaylistDocument, DoesNotMixWithAnotherThatIsLoadedMeanwhile) {
    auto document = [](const std::string& color) {
        std::string items;
        for (int i = 0; i < 20; ++i) items += "<file path='" + color + "'/>";
        return "<list>" + items + "</list>";
    };
    for (int pass = 0; pass < 10; ++pass) {
        TestList list;
        // Which of the two loads comes last is left open, so the checks below accept either
        // colour.
        const std::future<HRESULT> other = std::async(std::launch::async, [&] { return Load(list, document("blue")); });
        const HRESULT own = Load(list, document("red"));
        // The list may be counted only when both loads are through, or the other could still be
        // changing it.
        other.wait();
        // A load that is overtaken may end with E_ABORT.
        EXPECT_TRUE(own == S_OK || own == E_ABORT) << own;
        int32_t count = 0;
        list.playlist->PlaylistGetCount(&count, nullptr);
        // Twenty is one document. Both together would give 40, and a broken-off one fewer.
        EXPECT_EQ(count, 20);
        for (int i = 1; i < count; ++i) EXPECT_EQ(PathOf(list, i), PathOf(list, 0)) << i;
    }
}

TEST(PlaylistDocument, BringsBackHowItsFilmsAreFitted) {
    TestList saved, loaded;
    saved.Add("red");
    // It is set on the list and not on its item, so it has to travel with the document as a whole.
    saved.Set("object::scale_type", "letter-box");
    ASSERT_EQ(Load(loaded, Save(saved)), S_OK);
    Z_VID_PROPS video{};
    loaded.playlist.As<IZFormat>()->FormatVideoGet(eZFT_Override, &video, nullptr, nullptr);
    EXPECT_EQ(video.eScaleType, eZST_LetterBox);
}

// Of the films there, of their breaks and of those in a nested list.
TEST(PlaylistDocument, NeedNotTellLengths) {
    const std::string film = "<file path='" + MakeClip({.frames = 50}) + "'/>";
    // The owner lasts 4 seconds in the list, 2 of its own and 2 of its break.
    const std::string owner = "<file path='" + MakeClip({.frames = 50}) + "'><breaks>" + film + "</breaks></file>";
    TestList list;
    ASSERT_EQ(Load(list, "<list><playlist>" + film + film + "</playlist>" + owner + film + "</list>"), S_OK);
    // The nested list fills 0 to 4, the film with the break 4 to 8 and the last film 8 to 10. So 9
    // is 1 second into item 2, and 7 is 3 seconds into item 1. If a length were missing, the later
    // places would move.
    const struct {
        double offset, time;
        int index;
    } cases[] = {{9, 1, 2}, {7, 3, 1}, {3, 3, 0}};
    for (const auto& c : cases) {
        int32_t index = -1;
        double time = 0;
        EXPECT_EQ(list.file->FilePosSet(c.offset, 0), S_OK);
        EXPECT_EQ(list.playlist->PlaylistPosGet(&index, nullptr, &time, nullptr), S_OK);
        EXPECT_EQ(index, c.index) << c.offset;
        EXPECT_NEAR(time, c.time, 0.001) << c.offset;
    }
}

// Most of them are closed again as soon as they are added, and a moment later their lengths are known.
TEST(PlaylistDocument, NeedNotTellLengthsOfListsThatComeLater) {
    const std::string block = "<list><file path='" + MakeClip({.frames = 50}) + "'/></list>";
    TestList list;
    // Eight lists with 2 seconds each make the 16 that are waited for.
    for (int i = 0; i < 8; ++i) list.Add(block, "playlist");
    double duration = 0;
    // The lengths come in while the list is already in use, so the test asks again every 10
    // milliseconds, for about 30 seconds at the least before it gives up.
    for (int tries = 0; tries < 3000 && duration < 16; ++tries) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        list.playlist->PlaylistGetCount(nullptr, &duration);
    }
    EXPECT_NEAR(duration, 16, 0.001);
}

TEST(PlaylistDocument, OfAListMakesNoListOfAFilm) {
    TestList list;
    const auto block = list.Add("<m_config><file path='red'/></m_config>", "playlist"), film = list.Add("green");
    BStr saved;
    ASSERT_EQ(block.As<IZPersist>()->PersistSaveToString(nullptr, saved.Put(), nullptr), S_OK);
    // The item of a film refuses the text, and the next line loads the same text into the item it
    // came from, so the refusal is due to the film and not to the document.
    EXPECT_EQ(film.As<IZPersist>()->PersistLoad(nullptr, saved, nullptr), E_INVALIDARG);
    EXPECT_EQ(block.As<IZPersist>()->PersistLoad(nullptr, saved, nullptr), S_OK);
}

// Its films tell no lengths, and aren't open yet.
TEST(PlaylistDocument, BeginsAtItsInPoint) {
    // The second film counts from 100, so that the runs of frame numbers tell which film was seen.
    const std::string film = MakeClip({.frames = 50}), other = MakeClip({.frames = 50, .firstNumber = 100});
    const std::string films = "<file path='" + film + "'/><file path='" + other + "'/>";
    for (const bool isNested : {false, true}) {
        SCOPED_TRACE(isNested ? "as a nested list" : "by itself");
        OnePass list;
        const std::string text =
            isNested ? "<list><file path='" + film + "' out='0.2'/><playlist in='1'>" + films + "</playlist></list>"
                     : "<list>" + films + "</list>";
        ASSERT_EQ(Load(list, text), S_OK);
        // By itself the list gets its in point from this call, and as a nested list from the
        // document. The 0 for the out point leaves the end where it is.
        if (!isNested) list.file->FileInOutSet(1, 0);
        // One second is 25 frames, so the first film inside begins at 25. In the nested case the
        // frames 0 to 4 come from the short film before it.
        EXPECT_EQ(list.Play(), isNested ? "0-4 25-49 100-149" : "25-49 100-149");
    }
}

// Its films are opened only when its turn comes near.
TEST(PlaylistDocument, NestedListsBeginAtTheirEndBackwards) {
    const std::string film = MakeClip({.frames = 50}), other = MakeClip({.frames = 50, .firstNumber = 100});
    const std::string first = "<file path='" + film + "' out='0.2'/>", last = "<file path='" + other + "'/>";
    // Inside, the short film takes 0.2 seconds. With an out point of 1 there are 0.8 left for the
    // long one, which is 20 frames: 119 down to 100.
    for (const auto& [marks, runs] :
         {std::pair("", "49-0 149-100 4-0 4-0 4-0"), {"out='1'", "49-0 119-100 4-0 4-0 4-0"}}) {
        SCOPED_TRACE(marks);
        OnePass list;
        const std::string nested = "<playlist " + std::string(marks) + ">" + first + last + "</playlist>";
        // The nested list lies between a long film and two short ones, so backwards it is reached
        // from its end, and the runs show that play also leaves it properly at its start.
        ASSERT_EQ(Load(list, "<list>" + first + first + nested + "<file path='" + film + "'/></list>"), S_OK);
        list.file->FileRateSet(-1);
        list.file->FilePosSet(-1, 0);
        EXPECT_EQ(list.Play(), runs);
    }
}

// So it ends behind its first film, though that is shorter than what is left out at the end.
TEST(PlaylistDocument, AnOutPointBelowZeroCountsBackFromItsEnd) {
    const std::string film = MakeClip({.frames = 50}), other = MakeClip({.frames = 50, .firstNumber = 100});
    const std::string films = "<file path='" + film + "' out='0.4'/><file path='" + other + "'/>";
    // The films last 0.4 and 2 seconds, so -1.2 puts the end at 1.2. From 0.2 on that leaves
    // frames 5 to 9 of the first and 0.8 seconds, 100 to 119, of the second.
    const struct {
        const char* what;
        bool isNested;
        double rate;
        const char* runs;
    } cases[] = {{"by itself", false, 1, "5-9 100-119"},
                 {"by itself, backwards", false, -1, "119-100 9-5"},
                 {"as a nested list", true, 1, "0-4 0-9 100-119 0-49"},
                 {"as a nested list, backwards", true, -1, "49-0 119-100 9-0 4-0"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        OnePass list;
        // Nothing opens the nested list before its turn comes near.
        const std::string first = "<file path='" + film + "' out='0.2'/>";
        // Frames 0 to 4 of the second short film run straight on into 5 to 9 of the nested list,
        // as both show the same clip. That is why the runs have 0-9, and 9-0 backwards.
        const std::string nested =
            first + first + "<playlist in='0.2' out='-1.2'>" + films + "</playlist><file path='" + film + "'/>";
        ASSERT_EQ(Load(list, "<list>" + (c.isNested ? nested : films) + "</list>"), S_OK);
        // The marks are the same as in the nested playlist element, so both ways of giving them
        // have to lead to the same frames.
        if (!c.isNested) list.file->FileInOutSet(0.2, -1.2);
        list.file->FileRateSet(c.rate);
        // Position -1 is where play begins for the rate in force: at the in point forwards and at
        // the out point backwards, as the expected runs show. So the rate is set first.
        list.file->FilePosSet(-1, 0);
        EXPECT_EQ(list.Play(), c.runs);
    }
}
