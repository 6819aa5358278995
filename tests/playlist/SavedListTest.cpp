// A saved list as a target, and the media that it names.
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>

#include "platform/system/File.h"
#include "tests/playlist/ListTools.h"

using namespace nolvaret;
using testing::ElementsAre;

namespace {

namespace fs = std::filesystem;

// The number of paths found so far is also the next index, so the loop ends at the first index for
// which the list has no item.
std::vector<std::string> PathsOf(IZPlaylist* list) {
    std::vector<std::string> paths;
    BStr path;
    while (list->PlaylistGetByIndex(static_cast<int32_t>(paths.size()), nullptr, path.Put(), nullptr) == S_OK)
        paths.push_back(path.Utf8());
    return paths;
}

struct SavedList : testing::Test {
    SavedList() {
        // An earlier run that was broken off may have left files behind, and some tests count what
        // is in a folder.
        fs::remove_all(folder);
        fs::create_directories(folder / "here" / "media");
    }
    ~SavedList() override { fs::remove_all(folder); }
    // Static, with the list as a parameter, because tests save either of the two lists. A failure
    // is recorded but doesn't end the test; where saving is meant to fail, the tests call
    // PersistSaveToFile themselves.
    static void Save(TestList& list, const fs::path& file, const char16_t* params = nullptr) {
        EXPECT_EQ(list.playlist.As<IZPersist>()->PersistSaveToFile(nullptr, BStr(file.string()), params), S_OK);
    }

    // Takes the text of a document as well as the path of one. The result is returned unchecked,
    // since some documents have to be refused.
    HRESULT Load(const std::string& document) {
        return list.playlist.As<IZPersist>()->PersistLoad(nullptr, BStr(document), nullptr);
    }
    // Gives an empty pointer when there is no such item. A loop over a list of unknown length uses
    // that as its end.
    static ComPtr<IZItem> At(TestList& list, int index) {
        ComPtr<IZItem> item;
        list.playlist->PlaylistGetByIndex(index, nullptr, nullptr, item.Put());
        return item;
    }

    // The process id keeps test processes that run at the same time out of each other's folders.
    const fs::path folder = testing::TempDir() + "nolvaret-saved-" + std::to_string(getpid());
    TestList saved, list;
};

}    // namespace

// Both would need twice the memory; what is on air, and what may follow it, stays until the new one is there.
TEST_F(SavedList, TakesThePlaceOfALongListWhileItLoads) {
    list.Set("object::file.check_at_add", "false");
    for (int i = 0; i < 1200; ++i) list.Add("red");
    list.playlist->PlaylistPosSet(600, 0, 0);
    list.Start();
    // Adding the items left events too. From here on the record holds only what the load brings
    // about.
    list.record.Forget();
    EXPECT_EQ(Load("<playlist><file path='green'/><file path='blue'/></playlist>"), S_OK);
    std::vector<std::string> removals = list.record.Events();
    std::erase_if(removals, [](const std::string& event) { return !event.starts_with("playlist_remove"); });
    // Item 600 is on air. First the last 100 go, then the first 500, which leaves the old items
    // 500 to 1099 under the indices 0 to 599, with the one on air at 100. These go in one step,
    // when the new items are there.
    EXPECT_THAT(removals,
                ElementsAre("playlist_remove [1100..1199]", "playlist_remove [0..499]", "playlist_remove [0..599]"));
    EXPECT_THAT(PathsOf(list.playlist.Get()), ElementsAre("green", "blue"));
}

TEST_F(SavedList, AddsItsItemsInTheirOrder) {
    for (const char* colour : {"red", "green", "blue"}) saved.Add(colour, "out=1");
    Save(saved, folder / "a.zpl");
    Save(saved, folder / "b.xml", u"unicode=1");
    for (const char* file : {"a.zpl", "b.xml"}) {
        // Here a count of -1 means all the items, so each form of the document starts from the
        // same list.
        list.playlist->PlaylistRemoveByIndex(0, -1);
        list.Add("white");
        list.Add("black");
        // Goes in as the place to insert at and comes back as the place of the last item added:
        // three items from 1 on end at 3.
        int32_t index = 1;
        ComPtr<IZItem> last;
        const std::string path = (folder / file).string();
        ASSERT_EQ(list.playlist->PlaylistAdd(nullptr, BStr(path), nullptr, &index, last.Put()), S_OK) << file;
        EXPECT_THAT(PathsOf(list.playlist.Get()), ElementsAre("white", "red", "green", "blue", "black"));
        EXPECT_EQ(index, 3);
        BStr name;
        last->FileNameGet(name.Put());
        EXPECT_EQ(name.Utf8(), "blue");
        // The list as a whole takes the name of the document, though "white" and "black" didn't
        // come from it.
        list.file->FileNameGet(name.Put());
        EXPECT_EQ(name.Utf8(), path);
    }
    // A single element without a list around it is accepted as well, and so is a tag that is
    // written "File".
    EXPECT_EQ(list.playlist->PlaylistAdd(nullptr, u"<File path='yellow'/>"), S_OK);
    EXPECT_EQ(PathsOf(list.playlist.Get()).back(), "yellow");
    EXPECT_EQ(list.playlist->PlaylistAdd(nullptr, u"<>"), E_INVALIDARG);
}

// With the parameter "playlist" it becomes one item, which names its media in the same way.
TEST_F(SavedList, FindsItsMediaWhereverItIs) {
    const fs::path here = folder / "here", there = folder / "there", clip = here / "media" / "clip \u00E9.mp4";
    fs::copy_file(MakeClip({.frames = 50}), clip);
    const ComPtr<IZItem> film = saved.Add(fs::relative(clip).string());    // of the present folder
    const char* const companions[] = {"file::external_audio", "file::right_eye_video", "file::force_cc_file",
                                      "file::img_stub"};
    // Maps each option to the value expected for a given path. The transitions hold their path
    // inside a call; "fade('red')" names a colour and has to come back as it is, not turned into a
    // path.
    auto nameCompanions = [&](const std::string& path) {
        std::map<std::string, std::string> named{{"transition_in::type", "fade('" + path + "')"},
                                                 {"transition_out::type", "fade('red')"}};
        for (const char* option : companions) named[option] = path;
        return named;
    };
    for (auto& [option, path] : nameCompanions(fs::relative(clip).string()))
        film.As<IZProps>()->PropsSet(BStr(option), BStr(path));
    Save(saved, here / "inner.zpl");
    saved.Add((here / "inner.zpl").string(), "playlist");
    Save(saved, here / "list.zpl", u"relative_path=1");
    Save(saved, here / "short.zpl", u"relative_path=1 short_xml=1");
    // After this the old absolute paths lead nowhere. Only places relative to the documents can
    // still find the media.
    fs::rename(here, there);

    const std::string moved = (there / "media" / "clip \u00E9.mp4").string();
    for (const char* file : {"list.zpl", "short.zpl"}) {
        // The path of the document itself is relative to the current folder here, yet its media
        // have to come out with absolute paths.
        const std::string path = fs::relative(there / file).string();
        ASSERT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, BStr(path), nullptr), S_OK);
        ComPtr<IZItem> nested;
        ASSERT_EQ(list.playlist->PlaylistGetByIndex(1, nullptr, nullptr, nested.Put()), S_OK) << file;
        EXPECT_EQ(PathsOf(list.playlist.Get())[0], moved);
        EXPECT_THAT(PathsOf(nested.As<IZPlaylist>().Get()), ElementsAre(moved)) << file;
        BStr name;
        nested->FileNameGet(name.Put());
        EXPECT_EQ(name.Utf8(), (there / "inner.zpl").string());
    }

    std::string options;
    // The offset 6 skips "file::", since an attribute of the element has the bare name:
    // "file::img_stub" becomes "img_stub".
    for (const char* option : companions) options += std::string(option + 6) + "='media/clip \u00E9.mp4' ";
    ReplaceFile(there / "written.xml", "<l><file path='red' " + options +
                                           "><zitem_props><transition_in type=\"fade('media/clip \u00E9.mp4')\"/>"
                                           "<transition_out type=\"fade('red')\"/></zitem_props></file></l>");
    // A document that was saved and one written by hand, with the companions as attributes, have
    // to give the same values.
    for (const char* file : {"list.zpl", "written.xml"}) {
        ASSERT_EQ(Load((there / file).string()), S_OK);
        for (auto& [option, path] : nameCompanions(moved)) {
            BStr loaded;
            At(list, 0).As<IZProps>()->PropsGet(BStr(option), loaded.Put());
            EXPECT_EQ(loaded.Utf8(), path) << file << ' ' << option;
        }
    }
}

TEST_F(SavedList, TellsAFilmFromWhatIsDrawn) {
    // Both names stand for drawn pictures when they are given alone. Here there are also films
    // with exactly these names, without an extension, right beside the document, where a relative
    // path could shrink to the same word.
    for (const std::string name : {"red", "colorbars"}) {
        const std::string film = (folder / "here" / name).string();
        fs::copy_file(MakeClip({.frames = 25}), film);
        saved.Add(film);
        saved.Add(name);
    }
    Save(saved, folder / "here" / "list.zpl", u"relative_path=1");
    ASSERT_EQ(Load((folder / "here" / "list.zpl").string()), S_OK);
    // The empty last part gives the folder a slash at its end, so that a name can be appended
    // directly.
    const std::string here = (folder / "here" / "").string();
    EXPECT_THAT(PathsOf(list.playlist.Get()), ElementsAre(here + "red", "red", here + "colorbars", "colorbars"));
}

// Two films of one name from different folders, saved twice.
TEST_F(SavedList, TakesItsMediaAlong) {
    const fs::path a = folder / "a" / "clip.mp4", b = folder / "b" / "clip.mp4", here = folder / "here";
    for (const fs::path& clip : {a, b}) {
        fs::create_directories(clip.parent_path());
        // The lengths differ, 2 seconds and 1, so that it can be seen below which copy belongs to
        // which item.
        fs::copy_file(MakeClip({.frames = clip == a ? 50 : 25}), clip);
        saved.Add(clip.string());
    }
    // The second time, the copies of the first are already there. They have to be used again:
    // neither "clip (3).mp4" nor any other copy may appear.
    for (int pass = 0; pass < 2; ++pass) Save(saved, here / "list.zpl", u"export_playlist=1");
    // Without the originals, only the copies can give the lengths that are checked below.
    fs::remove_all(folder / "a");
    fs::remove_all(folder / "b");

    ASSERT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, BStr((here / "list.zpl").string()), nullptr), S_OK);
    EXPECT_THAT(PathsOf(list.playlist.Get()),
                ElementsAre((here / "clip.mp4").string(), (here / "clip (2).mp4").string()));
    double first = 0, both = 0;
    int32_t index = 0;
    ASSERT_EQ(list.playlist->PlaylistGetByIndex(1, &first, nullptr, nullptr), S_OK);
    ASSERT_EQ(list.playlist->PlaylistGetCount(&index, &both), S_OK);
    // The second item starts after the 2 seconds of the first, and both last 3. Had the copies
    // been mixed up, it would start at 1.
    EXPECT_NEAR(first, 2, 0.01);
    EXPECT_NEAR(both, 3, 0.01);
    // The document, the two copies and that folder.
    EXPECT_EQ(std::distance(fs::directory_iterator(here), {}), 4);    // with the folder "media"
}

// Names are bytes here, texts UTF-16, and neither has to be clean Unicode.
TEST_F(SavedList, BringsBackNamesAndTextsAsTheyWere) {
    std::vector<std::string> paths;
    // The first name has a lone byte E9, which isn't valid UTF-8, the second the same letter in
    // proper UTF-8. The third holds half of a surrogate pair as three bytes, and the last has the
    // characters that mean something in XML, and a line break.
    for (const char* name : {"caf\xE9.mp4", "caf\u00E9 \u6587.mp4", "half \xED\xA0\xBD.mp4", "it's <\"&amp;\n=.mp4"}) {
        paths.push_back((folder / name).string());
        fs::copy_file(MakeClip({.frames = 50}), paths.back());
        saved.Add(paths.back());
    }
    // Halves of surrogate pairs that have no partner, which a strict conversion to UTF-8 and back
    // would refuse or replace.
    const std::u16string text = u"\xD83D x\xDE00 \xDCE9";
    for (const char16_t* name : {u"title", u"my title", u"a::::x", u"a::::b::y", u"br::x", u"\xD83D::z"})
        EXPECT_EQ(At(saved, 0).As<IZProps>()->PropsSet(name, text.c_str()), S_OK);
    saved.playlist->PlaylistCommandAdd(text.c_str(), text.c_str());
    BStr wanted;
    // The loaded texts are compared with what the saved list itself gives back, so that only a
    // loss on the way through the document counts.
    At(saved, 0).As<IZProps>()->PropsGet(u"title", wanted.Put());

    for (const char16_t* params : {u"", u"xml_header=1", u"unicode=1"}) {
        Save(saved, folder / "list.xml", params);
        ASSERT_EQ(Load((folder / "list.xml").string()), S_OK);
        // Drops the text that the previous round appended. In the list, the command shows that
        // text as its name, behind the four films.
        paths.resize(4);
        paths.push_back(ToUtf8(text));
        EXPECT_EQ(PathsOf(list.playlist.Get()), paths);
        for (const char16_t* name : {u"title", u"my title", u"a::::x", u"a::::b::y", u"br::x", u"\xD83D::z"}) {
            BStr value;
            EXPECT_EQ(At(list, 0).As<IZProps>()->PropsGet(name, value.Put()), S_OK) << ToUtf8(name);
            EXPECT_EQ(value.View(), wanted.View()) << ToUtf8(name);
        }
        BStr param;
        At(list, 4)->ItemCommandGet(nullptr, param.Put(), nullptr);
        EXPECT_EQ(param.View(), wanted.View());
    }
}

// To the frame: above 45 frames per second timecodes count pairs.
TEST_F(SavedList, BringsBackRangesInTimecodes) {
    for (int rate : {25, 50, 60}) {
        // At 50 and 60 a frame number stands for two pictures, and the flag tells which of them is
        // meant. A document that kept only the number would be off by one picture.
        const Z_TIMECODE in{0, 0, 0, 7, rate > 45 ? eZTCF_Progressive_Odd_Frame : 0u, 0},
            out{0, 0, 1, 3, in.eTCFlags, 0};
        saved.playlist->PlaylistRemoveByIndex(0, -1);
        saved.Add(MakeClip({.frames = 2 * rate, .rate = rate}));
        ASSERT_EQ(At(saved, 0)->FileInOutSetTC(&in, &out), S_OK);
        double wanted[2], read[2];
        At(saved, 0)->FileInOutGet(&wanted[0], &wanted[1], nullptr);
        for (const char16_t* params : {u"", u"short_xml=1"}) {
            Save(saved, folder / "list.xml", params);
            ASSERT_EQ(Load((folder / "list.xml").string()), S_OK);
            At(list, 0)->FileInOutGet(&read[0], &read[1], nullptr);
            // One picture lasts at least 1/60 of a second, about 0.017, so this tolerance doesn't
            // let a neighbouring one pass.
            EXPECT_NEAR(read[0], wanted[0], 1e-5) << rate << ToUtf8(params);
            EXPECT_NEAR(read[1], wanted[1], 1e-5) << rate << ToUtf8(params);
        }
    }
}

// Only its timecodes tell where the range lies in a film that is delivered, or replaced, behind that.
TEST_F(SavedList, KeepsTimecodesForTheFilmThatComes) {
    // The timecode of the film starts at 10:00:00:00, so the range is 1 to 2 + 10/25 = 2.4
    // seconds. An option that has nothing to do with the range leaves both ends, while one that
    // sets an end in seconds replaces that end and leaves the other to its timecode.
    const struct {
        const char *option, *value;
        double in, out;
    } later[] = {{"loop", "false", 1, 2.4}, {"file::in", "0.4", 0.4, 2.4}, {"file::out", "2", 1, 2}};
    // The film doesn't exist yet when it is added.
    saved.Set("object::file.check_at_add", "false");
    for (const auto& [option, value, in, out] : later) {
        SCOPED_TRACE(option);
        saved.playlist->PlaylistRemoveByIndex(0, -1);
        saved.Add((folder / "film.mov").string(), "tc_in=10:00:01:00 tc_out=10:00:02:10");
        At(saved, 0).As<IZProps>()->PropsSet(BStr(option), BStr(value));
        Save(saved, folder / "list.xml");
        // Under a name that nobody has looked for in vain.
        const std::string delivered = value + std::string(".mov");
        std::string document = ReadWholeFile(folder / "list.xml");
        // 8 is the length of "film.mov".
        document.replace(document.find("film.mov"), 8, delivered);
        std::ofstream(folder / "list.xml") << document;
        fs::copy_file(MakeClip({.name = "timecode.mov", .more = "-timecode 10:00:00:00"}), folder / delivered);
        ASSERT_EQ(Load((folder / "list.xml").string()), S_OK);
        // S_FALSE is a success code too and greater than S_OK, hence "at least".
        ASSERT_GE(At(list, 0).As<IZObject>()->ObjectStart(nullptr), S_OK);    // the list may have opened it already
        double read[2];
        At(list, 0)->FileInOutGet(&read[0], &read[1], nullptr);
        EXPECT_DOUBLE_EQ(read[0], in);
        EXPECT_DOUBLE_EQ(read[1], out);
    }
}

// Only its file tells how long the advert is, and nobody has opened that yet.
TEST_F(SavedList, CountsTheAdvertsBeforeAPlaceInAFilm) {
    const std::string film = MakeClip({.frames = 100}), advert = MakeClip({.frames = 25});
    list.Set("object::file.check_at_add", "false");
    ASSERT_EQ(Load("<playlist><file path='" + film + "' out='4'><breaks><file path='" + advert +
                   "' break_pos='0.4'/></breaks></file></playlist>"),
              S_OK);
    // The place is counted in what goes on air. Of these 3 seconds the advert at 0.4 takes 1, so
    // the film itself is at 2.
    ASSERT_EQ(list.playlist->PlaylistPosSet(0, 3, 0), S_OK);
    double position = 0;
    At(list, 0)->FilePosGet(&position);
    EXPECT_NEAR(position, 2, 0.05);
}

TEST_F(SavedList, StaysOnAirWhenADocumentHoldsNone) {
    saved.Add("red");
    Save(saved, folder / "whole.xml");
    std::string whole;
    ReadFile(folder / "whole.xml", whole);
    // Cuts into the closing tag of the root: all items are complete, but the document isn't.
    ReplaceFile(folder / "cut.zpl", whole.substr(0, whole.size() - 4));
    ReplaceFile(folder / "page.zpl", "<!doctype html><html><body><p>Not found</p></body></html>");
    TestList empty;
    for (const char* name : {"empty.zpl", "empty.xml"}) Save(empty, folder / name);

    // The single second of "blue" repeats, so the list is still running when the last of the
    // documents has been tried.
    list.Set("loop", "true");
    list.Add("blue", "duration=1");
    ASSERT_EQ(list.Start(), S_OK);
    // A loop over a braced list needs elements of one type, so the literals are turned into
    // strings explicitly.
    for (const std::string& document :
         {(folder / "cut.zpl").string(), whole.substr(0, whole.size() - 4), (folder / "page.zpl").string(),
          std::string("<broken"), std::string("<m_config>"), std::string("<m_config><file path='red'/><file path='blu"),
          std::string("<html><body/></html>"), std::string("<l><command/></l>"),
          std::string("<m_config><file path='red'/></m_config><file path='red'/></m_config>"),
          std::string("<file path='red'/><m_config><file path='red'/></m_config>"),
          std::string("<m_config><m_config><file path='red'/></m_config></m_config>"),
          std::string("<playlist xmlns='urn:other'><track/></playlist>"),
          std::string("<vellplayout><files><item>END-LIST</item></files></vellplayout>")}) {
        // Loading, adding and setting the name all take a document. Each has to refuse it before
        // anything in the list changes, or "blue" would be gone.
        EXPECT_TRUE(FAILED(Load(document))) << document;
        EXPECT_TRUE(FAILED(list.playlist->PlaylistAdd(nullptr, BStr(document)))) << document;
        EXPECT_TRUE(FAILED(list.file->FileNameSet(BStr(document), nullptr))) << document;
        EXPECT_EQ(PathsOf(list.playlist.Get()), std::vector<std::string>{"blue"}) << document;
        EXPECT_EQ(list.State(), eZS_Running) << document;
    }
    // These documents are whole but hold no items. Adding one fails with a code of its own, as
    // there is nothing to add, while loading one succeeds and leaves the list empty.
    for (const char* name : {"empty.zpl", "empty.xml"})
        EXPECT_EQ(list.playlist->PlaylistAdd(nullptr, BStr((folder / name).string())), PLAYLIST_E_NOTHING_IN_IT);
    EXPECT_EQ(Load((folder / "empty.zpl").string()), S_OK);
    EXPECT_TRUE(PathsOf(list.playlist.Get()).empty());
}

// Random bytes change: what isn't hit comes back, in its order.
TEST_F(SavedList, LosesOnlyWhatIsDamaged) {
    for (int i = 0; i < 40; ++i) {
        // Each item carries its number as a property, which tells later which items have come
        // through and in what order.
        saved.Add("red", "in=1 out=" + std::to_string(2 + i))
            .As<IZProps>()
            ->PropsSet(u"number", BStr(std::to_string(i)));
        if (i % 10 == 3) saved.playlist->PlaylistCommandAdd(u"skip", u"time=3 x='a b'");
    }
    Save(saved, folder / "day.xml");
    std::string day;
    ReadFile(folder / "day.xml", day);
    // Only bytes from the first item up to the last closing tag are changed, so the root element
    // stays whole and each load has to succeed.
    const size_t first = day.find("<file "), last = day.rfind("</file>");
    // A fixed seed gives the same damage in every run, so a failing round can be repeated.
    std::mt19937 random(5);
    for (int round = 0; round < 60; ++round) {
        std::string damaged = day;
        for (int i = 0; i < 2; ++i) damaged[first + random() % (last - first)] = static_cast<char>(random());
        std::ofstream(folder / "day.xml", std::ios::binary) << damaged;
        ASSERT_EQ(Load((folder / "day.xml").string()), S_OK) << round;
        int found = 0, before = -1;
        for (int at = 0; At(list, at); ++at) {
            BStr value;
            // The four commands have no number, nor does an item whose number was hit.
            if (At(list, at).As<IZProps>()->PropsGet(u"number", value.Put()) != S_OK) continue;
            const int number = std::atoi(value.Utf8().c_str());
            // Counts an item only if its number is above the one before: of 0, 1, 3 all three
            // count, of 0, 2, 1 only two.
            found += number > before;
            before = number;
        }
        // Two bytes were changed, and this allows them to cost four of the 40 items.
        EXPECT_GE(found, 36) << round;
    }
}

TEST_F(SavedList, TakesNothingAlongButMedia) {
    const fs::path secret = folder / "secret.txt", media = folder / "from" / "film.mp4", here = folder / "here";
    ReplaceFile(secret, "not for others\n");
    fs::create_directories(media.parent_path());
    fs::copy_file(MakeClip({.frames = 25}), media);
    // The text file is named twice, as a film and as the source of a nested list that has an item
    // of its own. That item is a real film and has to be copied all the same.
    const std::string document = "<l><file path='" + secret.string() + "'/><playlist path='" + secret.string() +
                                 "'><file path='" + media.string() + "'/></playlist></l>";
    ASSERT_EQ(saved.playlist.As<IZPersist>()->PersistLoad(nullptr, BStr(document), nullptr), S_OK);
    for (const char16_t* params : {u"export_playlist=1", u"export_playlist=1 short_xml=1"}) {
        Save(saved, here / "list.zpl", params);
        EXPECT_TRUE(fs::exists(here / "film.mp4"));
        EXPECT_FALSE(fs::exists(here / "secret.txt"));
    }
}

TEST_F(SavedList, PlaysAsOneItem) {
    list.Set("loop", "false");
    list.Set("object::background", "");
    const char16_t* silent =
        u"<l><file path='red' out='0.2'/><file path='green' out='0.2'/>"
        "<file path='blue' out='0.2'/><file path='white' out='0.2'/></l>";
    ASSERT_EQ(list.playlist->PlaylistAdd(nullptr, silent, u"playlist"), S_OK);
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    // 0.2 seconds come to six frames at 30 a second. The four items together make 24 between the
    // switch to the nested list and its end, with no frame lost or added from one item to the
    // next.
    EXPECT_EQ(list.FramesBetween("switch to", "EOF"), 4 * 6) << testing::PrintToString(list.Story());
}

TEST_F(SavedList, AsksItsItemsForTheirProcess) {
    EXPECT_EQ(list.Get("object::zserver_pid"), "(none)");
    list.Add("red");
    list.Add("green");
    // Upper and lower case make no difference in the name, and the forms with ".loop" and ".next"
    // are answered too.
    for (const char* name : {"object::zserver_pid", "Object::ZServer_PID.loop", "object::zserver_pid.next"})
        EXPECT_EQ(list.Get(name), "0") << name;
}

TEST_F(SavedList, TakesTheItemsOfANestedListFromTheFileThatItNames) {
    const std::string adverts = (folder / "here" / "adverts.zpl").string(), nowhere = (folder / "nowhere.zpl").string();
    const std::string film = (folder / "here" / "media" / "film.mkv").string();
    // The path is relative to the folder of this document, not of the one that names it: day.zpl
    // lies one folder higher. The film itself is never created, as only its path is compared.
    ReplaceFile(adverts, "<m_config><file path='media/film.mkv'/><command>mark</command></m_config>");
    // This list names itself. Loading has to stop at that instead of opening it again and again.
    ReplaceFile(folder / "ring.zpl", "<m_config><playlist path='ring.zpl'/></m_config>");
    // Puts the element behind "red" in a new document, loads that and gives the paths inside the
    // nested list at index 1.
    auto itemsOf = [&](const std::string& element) {
        ReplaceFile(folder / "day.zpl", "<m_config><file path='red'/>" + element + "</m_config>");
        EXPECT_EQ(Load((folder / "day.zpl").string()), S_OK);
        return PathsOf(At(list, 1).As<IZPlaylist>().Get());
    };
    // The element has properties but no items, so the items come from the file that it names.
    EXPECT_THAT(itemsOf("<playlist path='here/adverts.zpl' loop='true'><zitem_props pause_in='1'/></playlist>"),
                ElementsAre(film, "mark"));
    EXPECT_EQ(PathsOf(list.playlist.Get())[1], adverts);
    EXPECT_THAT(itemsOf("<playlist path='nowhere.zpl'/>"), ElementsAre(nowhere));    // "openfailed" tells of it
    EXPECT_THAT(itemsOf("<playlist path='ring.zpl'/>"), ElementsAre((folder / "ring.zpl").string()));

    // One that a client has emptied stays so.
    itemsOf("<playlist path='here/adverts.zpl'/>");
    // More than the two items that are there; the count may go beyond the end.
    At(list, 1).As<IZPlaylist>()->PlaylistRemoveByIndex(0, 9);
    for (const char16_t* form : {u"", u"short_xml=true"}) {
        Save(list, folder / "emptied.zpl", form);
        ASSERT_EQ(Load((folder / "emptied.zpl").string()), S_OK);
        // The file with the adverts still exists and would fill the list again, so the document
        // has to tell an emptied list from one whose items were never written into it.
        EXPECT_THAT(PathsOf(At(list, 1).As<IZPlaylist>().Get()), ElementsAre());
    }
}

TEST_F(SavedList, BringsItsTracksToANewList) {
    auto firstTrack = [](IUnknown* object) {
        ComPtr<IZAudioTrack> track;
        QueryFor<IZAudio>(object)->AudioTrackGetByIndex(0, nullptr, track.Put());
        return track;
    };
    saved.Add("red");
    saved.Set("object::scale_type", "letter-box");
    saved.playlist.As<IZAudio>()->AudioSplitStringSet(u"2, 6");
    // Disabled is not what the track starts with, so the mode can only come from the document.
    ASSERT_EQ(firstTrack(saved.playlist.Get())->TrackModeSet(eZAT_Disabled, -1, 0), S_OK);
    const std::string path = (folder / "own.zpl").string();
    Save(saved, path);

    ASSERT_EQ(Load("<l><playlist path='" + path + "'/></l>"), S_OK);
    // The same document reaches the list in two ways, as an element with a path at index 0 and by
    // Add at index 1. The loop expects the same from both.
    list.Add(path, "playlist");
    for (int i = 0; i < 2; ++i) {
        const ComPtr<IZItem> nested = At(list, i);
        BStr scaleType;
        // Starts with the other value, so that a call that fills in nothing isn't taken for
        // success.
        eZAudioTrackMode mode = eZAT_Enabled;
        nested.As<IZProps>()->PropsGet(u"object::scale_type", scaleType.Put());
        const ComPtr<IZAudioTrack> track = firstTrack(nested.Get());
        ASSERT_TRUE(track) << i;
        track->TrackModeGet(&mode, nullptr, nullptr);
        EXPECT_EQ(mode, eZAT_Disabled) << i;
        EXPECT_EQ(scaleType.Utf8(), "letter-box") << i;
    }
}

TEST_F(SavedList, KeepsWhatWasSetOnANestedList) {
    const ComPtr<IZItem> nested = saved.Add("<l><file path='red' out='0.2'/></l>", "playlist");
    const std::pair<const char*, const char*> options[] = {{"object::audio_gain", "-20"},
                                                           {"object::crop", "10,0,10,0"},
                                                           {"object::mirror", "horz"},
                                                           {"loop", "true"},
                                                           {"in", "0.05"},
                                                           {"out", "0.15"}};
    // These are set on the nested list, not on the film inside it, and have to come back on the
    // same level.
    for (auto& [name, value] : options) nested.As<IZProps>()->PropsSet(BStr(name), BStr(value));
    Save(saved, folder / "list.zpl");
    ASSERT_EQ(Load((folder / "list.zpl").string()), S_OK);
    for (auto& [name, value] : options) {
        BStr loaded;
        EXPECT_EQ(At(list, 0).As<IZProps>()->PropsGet(BStr(name), loaded.Put()), S_OK) << name;
        EXPECT_EQ(loaded.Utf8(), value) << name;
    }
    EXPECT_EQ(PathsOf(At(list, 0).As<IZPlaylist>().Get()).size(), 1u);
}

TEST_F(SavedList, KeepsTheRangeOfANestedListUntilItIsTakenAway) {
    saved.Add("<l><file path='red' out='2'/></l>", "playlist");
    const fs::path document = folder / "list.zpl";
    // The list loads its own document, so the second round begins with the range of the first.
    // Setting 0 and 0 has to remove that for good and not let it return from the document.
    for (const auto& range : {std::pair(0.5, 1.5), std::pair(0.0, 0.0)}) {
        At(saved, 0).As<IZFile>()->FileInOutSet(range.first, range.second);
        Save(saved, document);
        EXPECT_EQ(saved.playlist.As<IZPersist>()->PersistLoad(nullptr, BStr(document.string()), nullptr), S_OK);
        // No valid range has these values, so an unanswered call can't pass. The values used are
        // exact in binary and can be compared without a tolerance.
        std::pair loaded(-1.0, -1.0);
        At(saved, 0).As<IZFile>()->FileInOutGet(&loaded.first, &loaded.second, nullptr);
        EXPECT_EQ(loaded, range);
    }
}

// As on a stick that takes no large file.
TEST_F(SavedList, TellsWhenAFilmCannotBeTakenAlong) {
    saved.Add(MakeClip({.frames = 50}));
    const fs::path there = folder / "there";
    fs::create_directories(there);
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    // Only the soft limit is lowered. A process without privileges can't raise its hard limit
    // again.
    const rlimit small{1000, before.rlim_max};
    // By default this signal ends the process when a write goes beyond the limit. Ignored, it lets
    // the write fail with an error, which the save can then report.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const HRESULT result = saved.playlist.As<IZPersist>()->PersistSaveToFile(nullptr, BStr((there / "a.zpl").string()),
                                                                             u"export_playlist=1");
    // Put back before anything is checked, as the limit holds for each file of this process, also
    // for one that takes the test output.
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
    EXPECT_LT(result, 0);
    // Neither a part of the film nor a document that names it is left behind.
    EXPECT_TRUE(fs::is_empty(there));
}

TEST_F(SavedList, TakesTheOthersAlongWhenAFilmIsMissing) {
    const std::string gone = (folder / "gone.mp4").string(), film = (folder / "film.mp4").string();
    for (const std::string& path : {gone, film}) fs::copy_file(MakeClip({.frames = 25}), path);
    saved.Add("red");
    saved.playlist->PlaylistCommandAdd(u"pause", u"1");
    Save(saved, folder / "here" / "list.zpl", u"export_playlist=1");    // neither has a file

    saved.Add("<l><file path='" + gone + "'/></l>", "playlist");
    saved.Add(film);
    // Goes only after it was added, so the list still names it when it is saved.
    fs::remove(gone);
    const std::string document = (folder / "here" / "list.zpl").string();
    // The missing film is reported, yet the document is written and the other film copied, which
    // the load below shows.
    EXPECT_EQ(saved.playlist.As<IZPersist>()->PersistSaveToFile(nullptr, BStr(document), u"export_playlist=1"),
              Z_E_NO_ENTRY);
    ASSERT_EQ(Load(document), S_OK);
    EXPECT_EQ(PathsOf(list.playlist.Get()).back(), (folder / "here" / "film.mp4").string());
    // "red" and the command are at 0 and 1, so the nested list is at 2. A film that couldn't be
    // copied keeps the path it had.
    EXPECT_THAT(PathsOf(At(list, 2).As<IZPlaylist>().Get()), ElementsAre(gone));
}

TEST_F(SavedList, KeepsTitlesAsTheyAreWritten) {
    // The prefix "Lower" is declared nowhere, so a parser that insists on namespaces would refuse
    // the element or drop its prefix.
    saved.Add("red").As<IZProps>()->PropsSet(u"cg", u"<cg><Lower:Title cg-time-in='1'>Hello</Lower:Title></cg>");
    Save(saved, folder / "list.zpl");
    ASSERT_EQ(Load((folder / "list.zpl").string()), S_OK);
    BStr again, title;
    list.playlist.As<IZPersist>()->PersistSaveToString(nullptr, again.Put(), nullptr);
    EXPECT_THAT(again.Utf8(), testing::HasSubstr(">Hello</Lower:Title>"));

    // "Name" is never closed. Its text still has to be found, and the item behind the damaged one
    // must not be lost.
    ReplaceFile(folder / "damaged.xml",
                "<l><file path='red'><zitem_props><cg><Name>Ann</cg></zitem_props></file><file path='blue'/></l>");
    ASSERT_EQ(Load((folder / "damaged.xml").string()), S_OK);
    At(list, 0).As<IZProps>()->PropsGet(u"cg::Name", title.Put());
    EXPECT_EQ(title.Utf8(), "Ann");
    EXPECT_EQ(PathsOf(list.playlist.Get()).size(), 2u);
}

TEST_F(SavedList, PassesOverPointsThatAreNoTimes) {
    // "nan" is no number and 1e400 is beyond the range of a double. Both ends count as not given,
    // and the duration alone makes the length 2.
    ASSERT_EQ(Load("<l><file path='red' in='nan' out='1e400' duration='2'/></l>"), S_OK);
    double length = 0;
    list.playlist->PlaylistGetCount(nullptr, &length);
    EXPECT_DOUBLE_EQ(length, 2);
}
