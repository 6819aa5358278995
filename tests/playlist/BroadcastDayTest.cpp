// Breaks, hard starts, titles and commands together, out of documents.
#include "foundation/TextTools.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"
#include "tests/fileobject/CgRecorder.h"
#include "tests/playlist/ScheduleTools.h"

using namespace nolvaret;

namespace {

// What was measured at the moment of the save: a reader's buffer levels and bit rates, and the formats of a list's last
// frame.
void RemoveReadings(const XMLParse::XMLNodePtr& node, bool isList) {
    if (node->IsNamed("info"))
        node->RemoveAttributes({"buffer_video", "buffer_audio", "kbps_avg", "kbps_avg_video", "kbps_avg_audio"});
    // A list's last formats depend on whether it has played, so they go from lists alone; the same
    // nodes under a single file stay and are compared.
    if (isList) node->RemoveNodes({"video", "audio"});
    // The root that Save() passes in counts as a list by its flag, and further down the name
    // "playlist" decides, at whatever depth the lists are nested.
    for (const XMLParse::XMLNodePtr& child : node->GetChildren()) RemoveReadings(child, child->IsNamed("playlist"));
}

// A scheduled list with a recording title engine plugged in. The engine is a member, so it exists
// before the constructor's body hands it to the list.
struct Station : ScheduledList {
    Station() {
        Set("loop", "false");
        playlist.As<IZPlugins>()->PluginsAdd(engine->AsPlugin());
    }
    // CLIP stands for a film of two seconds.
    void Load(const std::string& document) {
        // The closing quote is part of the search, so the name is replaced where it ends an
        // attribute's value, and the quote is put back behind the path.
        const std::string text = StrReplace(document, "CLIP'", MakeClip({.frames = 50}) + "'");
        EXPECT_EQ(playlist.As<IZPersist>()->PersistLoad(nullptr, BStr(text), nullptr), S_OK);
    }
    std::string Save() {
        BStr xml;
        EXPECT_EQ(playlist.As<IZPersist>()->PersistSaveToString(nullptr, xml.Put(), nullptr), S_OK);
        // The saved text is parsed, rid of its readings and written again, so that two saves can
        // be compared as plain strings, before and after playing.
        const XMLParse::XMLNodePtr document = XMLParse::CreateNode("document");
        ParseText(document, xml.Utf8());
        RemoveReadings(document, true);
        return SaveToString(document);
    }
    double Duration() {
        double seconds = 0;
        playlist->PlaylistGetCount(nullptr, &seconds);
        return seconds;
    }

    const ComPtr<CgRecorder> engine = CgRecorder::Make();
};

// Gives an item a title element and an explicit start of 0, which ties its time to the item's
// start: back from a break at 0.2 s, a title of a 0.4 s film is told the 0.2 s that are left and
// not a fresh 0.4 s.
ComPtr<IZItem> Title(const ComPtr<IZItem>& item, const std::string& name, const std::string& text) {
    item.As<IZProps>()->PropsSet(BStr("cg::" + name + "::cg-time-in"), u"0");
    item.As<IZProps>()->PropsSet(BStr("cg::" + name), BStr(text));
    return item;
}

// Top level by index: 0 film, 1 title command, 2 news at 13:00, 3 nested list, 4 late film at
// 22:00. Commands take an index like items do. A clip runs at 25 pictures a second, so times and
// picture numbers convert by 25.
std::string PlanDay() {
    Station planner;
    const BStr clip(MakeClip({.frames = 50}));
    planner.playlist->PlaylistBackgroundSet(nullptr, u"blue", nullptr, nullptr);
    const ComPtr<IZItem> film = Title(planner.AddPictures(0, 10), "name", "Film");
    ComPtr<IZItem> spot;
    // Pictures 40-44 of the clip, from 1.6 s to 1.8 s. The command below sits at the same position
    // of the film.
    film.As<IZBreaks>()->BreaksAdd(0.2, nullptr, clip, u"in=1.6 out=1.8", spot.Put());
    Title(spot, "ad", "Buy");
    film.As<IZBreaks>()->BreaksCommandAdd(0.2, u"mark", u"2.5", nullptr, nullptr);
    planner.playlist->PlaylistCommandAdd(u"cg", u"set=clock text=one");

    const ComPtr<IZItem> news = Title(planner.AddPictures(15, 20), "name", "News");
    planner.StartAt(news, "2024/05/17 13:00:00");
    // Pictures 25-29 and then 35-36, as a list within the list.
    const ComPtr<IZItem> series = planner.Add("<file path='" + clip.Utf8() + "' in='1' out='1.2'/>", "playlist");
    series.As<IZPlaylist>()->PlaylistAdd(nullptr, clip, u"in=1.4 out=1.48");
    ComPtr<IZItem> first;    // is saved with what is known of it, and need not be open before its turn
    series.As<IZPlaylist>()->PlaylistGetByIndex(0, nullptr, nullptr, first.Put());
    EXPECT_GE(first.As<IZObject>()->ObjectStart(), S_OK);
    const ComPtr<IZItem> late = planner.AddPictures(45, 50);
    planner.StartAt(late, "22:00:00");
    // A break at 0 goes ahead of the item's first picture, here with pictures 0-2.
    late.As<IZBreaks>()->BreaksAdd(0, nullptr, clip, u"out=0.12", nullptr);
    return planner.Save();
}

}    // namespace

TEST(BroadcastDay, LoadsPlaysAndSavesAsItWas) {
    const std::string day = PlanDay();
    Station station;
    station.Load(day);
    EXPECT_EQ(station.Save(), day);
    // Film 0.4 with its break 0.2, news 0.2, the nested list 0.2 + 0.08, and the late film 0.2
    // with its break 0.12. The waits for hard starts are not counted.
    EXPECT_NEAR(station.Duration(), 0.6 + 0.2 + 0.28 + 0.32, 0.001);

    ASSERT_EQ(station.Start(), S_OK);
    station.WaitForState(eZS_Stopped);
    // The picture that begins at the break's position is still shown: 0.2 s is picture 5, so the
    // break follows 0-5 and the film goes on with 6. The list then stops and waits for 13:00.
    EXPECT_EQ(station.Pictures(), "0-5 40-44 6-9");
    station.SetClock("13:00:00");
    // Picture 36 is the last before the 22:00 start. Without this wait, the next one could be met
    // by the stop that the list is just leaving.
    station.WaitForPicture(36);
    station.WaitForState(eZS_Stopped);
    station.SetClock("22:00:00");
    station.record.WaitForEvent("EOL");
    EXPECT_EQ(station.Pictures(), "0-5 40-44 6-9 15-19 25-29 35-36 0-2 45-49");
    EXPECT_THAT(station.record.Events(), testing::Contains("mark 2.5").Times(1));
    // The film is told its title twice, for 0.4 s at its start and for the remaining 0.2 s after
    // the break. The clock's command comes between film and news, as it does in the list.
    EXPECT_EQ(
        station.engine->Take(),
        (Calls{"FileTime(0)", "Set(name, text, Film, 0)", "Timing(name, 1, null, 0, 0, 0.4, 0, 1)", "Hide(name, 0, 0)",
               "FileTime(0)", "Set(ad, text, Buy, 0)", "Timing(ad, 1, null, 0, 0, 0.2, 0, 1)", "Hide(ad, 0, 0)",
               "FileTime(0.2)", "Hide(name, 0, 0)", "Set(name, text, Film, 0)",
               "Timing(name, 1, null, 0, 0, 0.2, 0, 1)", "Hide(name, 0, 0)", "Set(clock, text, one, 0)", "FileTime(0)",
               "Set(name, text, News, 0)", "Timing(name, 1, null, 0, 0, 0.2, 0, 1)", "Hide(name, 0, 0)"}));
    // Playing must leave no trace in the document beyond the readings that Save() removes.
    EXPECT_EQ(station.Save(), day);
}

TEST(BroadcastDay, ComesBackFromAShortFile) {
    const std::string path = MakeFile("day.zpl", "");
    Station saved, station;
    saved.Load(PlanDay());
    ComPtr<IZItem> nested, inner;
    // Index 3 is the nested list, since the title command before it has an index of its own.
    saved.playlist->PlaylistGetByIndex(3, nullptr, nullptr, nested.Put());
    nested.As<IZPlaylist>()->PlaylistGetByIndex(1, nullptr, nullptr, inner.Put());
    // The day has a single digit, and the text must come back exactly as it was given.
    saved.StartAt(inner, "2020/01/2 03:04:05");
    inner.As<IZBreaks>()->BreaksCommandAdd(0.04, u"pause", u"2.5", nullptr, nullptr);
    const ComPtr<IZPersist> persist = saved.playlist.As<IZPersist>();
    ASSERT_EQ(persist->PersistSaveToFile(nullptr, BStr(path), u"short_xml=1"), S_OK);

    // The file goes in as an item of an empty list, not through PersistLoad, so the parts are
    // looked for in the text instead of comparing whole documents.
    ASSERT_EQ(station.playlist->PlaylistAdd(nullptr, BStr(path)), S_OK);
    BStr again;
    station.playlist.As<IZPersist>()->PersistSaveToString(nullptr, again.Put(), u"short_xml=1");
    for (const char* part :
         {"start_time='2024/05/17 13:00:00'", "start_time='22:00:00'", "start_time='2020/01/2 03:04:05'",
          "<command param='2.5' break_pos='0.04'>pause<", "out='1.8' in='1.6' break_pos='0.2'"})
        EXPECT_THAT(again.Utf8(), testing::HasSubstr(part));
}

TEST(BroadcastDay, KeepsNoFilmOpenInNestedListsThatComeLater) {
    Station station;
    const std::string film = "<file path='" + MakeClip({.frames = 50}) + "' in='1' out='1.2'/>";
    for (int i = 0; i < 2; ++i) station.AddPictures(0, 10);
    std::vector<ComPtr<IZItem>> films(10);
    for (ComPtr<IZItem>& first : films)
        station.Add(film, "playlist").As<IZPlaylist>()->PlaylistGetByIndex(0, nullptr, nullptr, first.Put());
    // There is no expectation here: the test passes by reaching its end, once all ten films are
    // closed. The state starts as running so that each film is asked at least once.
    for (const ComPtr<IZItem>& first : films)
        for (eZState state = eZS_Running; state > eZS_Closed; first.As<IZFile>()->FileStateGet(&state, nullptr))
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// It tells no durations: they are known only when the files are open.
TEST(BroadcastDay, ComesFromAPlayoutDocument) {
    Station station;
    // The words in the item elements steer the list: CUE-OUT becomes a pause command, END-LIST
    // ends what plays by itself, and "ads" heads the files that breaks refer to as a sublist. The
    // film in "ads" has a break that names "ads" again, which must not nest without end.
    station.Load(
        "<vellplayout><files>"
        "<file path='CLIP' out='0.08'/><file path='CLIP' in='0.4' out='0.48'/>"
        "<file path='CLIP' in='1.6'><user-props><name>Film</name></user-props>"
        "<breaks><cg time='0.08' set='clock' text='one'/><break time='-0.2' sublist='ads'/></breaks></file>"
        "<item>CUE-OUT 0.1</item><file path='CLIP' in='0.8' out='0.88'/><item>END-LIST</item>"
        "<item>ads</item><file path='CLIP' in='1.2' out='1.32'><breaks><break sublist='ads'/></breaks></file>"
        "</files></vellplayout>");
    station.Set("rate_control", "1");
    ASSERT_EQ(station.Start(), S_OK);
    station.record.WaitForEvent("EOL");
    // The break at -0.2 counts from the film's end: the film runs from 1.6 to 2.0 s, so it falls
    // at 1.8 s, picture 45. The sublist's 30-32 appear once, and not again after END-LIST.
    EXPECT_EQ(station.Pictures(), "0-1 10-11 40-45 30-32 46-49 20-21");
    EXPECT_THAT(station.record.Events(), testing::Contains("pause 0.100"));
    EXPECT_THAT(station.engine->Take(),
                testing::IsSupersetOf({"Set(name, text, Film, 0)", "Set(clock, text, one, 0)"}));
    double offset = 0;
    station.playlist->PlaylistGetByIndex(4, &offset, nullptr, nullptr);
    // The film counts 0.52: 0.4 of its own and 0.12 of its break.
    EXPECT_NEAR(offset, 0.08 + 0.08 + 0.52, 0.001);
    EXPECT_NEAR(station.Duration(), offset + 0.08, 0.001);
}

TEST(BroadcastDay, CutsOutOfABreakAtAHardStart) {
    Station station;
    station.Set("rate_control", "1");
    const ComPtr<IZItem> film = station.AddPictures(0, 10);
    ComPtr<IZItem> spot;
    // No length is given for the break, so it is the hard start that ends it.
    film.As<IZBreaks>()->BreaksAdd(0.08, nullptr, u"red", nullptr, spot.Put());
    Title(spot, "ad", "Buy");
    station.StartAt(station.AddPictures(20, 25), "13:00:00");
    ASSERT_EQ(station.Start(), S_OK);
    station.WaitForState(eZS_Break);
    // Empties the record, so that what follows holds just the calls made from the cut on.
    station.engine->Take();
    station.SetClock("13:00:00");
    station.record.WaitForEvent("EOL");
    // The rest of the film, pictures 3-9, is dropped along with the break, and the break's title
    // is taken down once.
    EXPECT_EQ(station.Pictures(), "0-2 20-24");
    EXPECT_EQ(station.engine->Take(), Calls{"Hide(ad, 0, 0)"});
}
