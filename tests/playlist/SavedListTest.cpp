// A saved list as a target, and the media that it names.
#include <filesystem>

#include "tests/playlist/ListTools.h"

using namespace nolvaret;
using testing::ElementsAre;

namespace {

namespace fs = std::filesystem;

std::vector<std::string> PathsOf(IZPlaylist* list) {
    std::vector<std::string> paths;
    BStr path;
    while (list->PlaylistGetByIndex(static_cast<int32_t>(paths.size()), nullptr, path.Put(), nullptr) == S_OK)
        paths.push_back(path.Utf8());
    return paths;
}

struct SavedList : testing::Test {
    SavedList() {
        fs::remove_all(folder);
        fs::create_directories(folder / "here" / "media");
    }
    ~SavedList() override { fs::remove_all(folder); }
    static void Save(TestList& list, const fs::path& file, const char16_t* params = nullptr) {
        EXPECT_EQ(list.playlist.As<IZPersist>()->PersistSaveToFile(nullptr, BStr(file.string()), params), S_OK);
    }

    const fs::path folder = testing::TempDir() + "nolvaret-saved-" + std::to_string(getpid());
    TestList saved, list;
};

}    // namespace

TEST_F(SavedList, AddsItsItemsInTheirOrder) {
    for (const char* colour : {"red", "green", "blue"}) saved.Add(colour, "out=1");
    Save(saved, folder / "a.zpl");
    Save(saved, folder / "b.xml", u"unicode=1");
    for (const char* file : {"a.zpl", "b.xml"}) {
        list.playlist->PlaylistRemoveByIndex(0, -1);
        list.Add("white");
        list.Add("black");
        int32_t index = 1;
        ComPtr<IZItem> last;
        const std::string path = (folder / file).string();
        ASSERT_EQ(list.playlist->PlaylistAdd(nullptr, BStr(path), nullptr, &index, last.Put()), S_OK) << file;
        EXPECT_THAT(PathsOf(list.playlist.Get()), ElementsAre("white", "red", "green", "blue", "black"));
        EXPECT_EQ(index, 3);
        BStr name;
        last->FileNameGet(name.Put());
        EXPECT_EQ(name.Utf8(), "blue");
        list.file->FileNameGet(name.Put());
        EXPECT_EQ(name.Utf8(), path);
    }
    EXPECT_EQ(list.playlist->PlaylistAdd(nullptr, u"<File path='yellow'/>"), S_OK);
    EXPECT_EQ(PathsOf(list.playlist.Get()).back(), "yellow");
    EXPECT_EQ(list.playlist->PlaylistAdd(nullptr, u"<>"), E_INVALIDARG);
}

// With the parameter "playlist" it becomes one item, which names its media in the same way.
TEST_F(SavedList, FindsItsMediaWhereverItIs) {
    const fs::path here = folder / "here", there = folder / "there", clip = here / "media" / "clip \u00E9.mp4";
    fs::copy_file(MakeClip({.frames = 50}), clip);
    saved.Add(fs::relative(clip).string());    // of the present folder
    Save(saved, here / "inner.zpl");
    saved.Add((here / "inner.zpl").string(), "playlist");
    Save(saved, here / "list.zpl", u"relative_path=1");
    Save(saved, here / "short.zpl", u"relative_path=1 short_xml=1");
    fs::rename(here, there);

    const std::string moved = (there / "media" / "clip \u00E9.mp4").string();
    for (const char* file : {"list.zpl", "short.zpl"}) {
        const std::string path = fs::relative(there / file).string();
        ASSERT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, BStr(path), nullptr), S_OK);
        ComPtr<IZItem> nested;
        ASSERT_EQ(list.playlist->PlaylistGetByIndex(1, nullptr, nullptr, nested.Put()), S_OK) << file;
        EXPECT_EQ(PathsOf(list.playlist.Get())[0], moved);
        EXPECT_THAT(PathsOf(nested.As<IZPlaylist>().Get()), ElementsAre(moved)) << file;
    }
}

// Two films of one name from different folders, saved twice.
TEST_F(SavedList, TakesItsMediaAlong) {
    const fs::path a = folder / "a" / "clip.mp4", b = folder / "b" / "clip.mp4", here = folder / "here";
    for (const fs::path& clip : {a, b}) {
        fs::create_directories(clip.parent_path());
        fs::copy_file(MakeClip({.frames = clip == a ? 50 : 25}), clip);
        saved.Add(clip.string());
    }
    for (int pass = 0; pass < 2; ++pass) Save(saved, here / "list.zpl", u"export_playlist=1");
    fs::remove_all(folder / "a");
    fs::remove_all(folder / "b");

    ASSERT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, BStr((here / "list.zpl").string()), nullptr), S_OK);
    EXPECT_THAT(PathsOf(list.playlist.Get()),
                ElementsAre((here / "clip.mp4").string(), (here / "clip (2).mp4").string()));
    double first = 0, both = 0;
    int32_t index = 0;
    ASSERT_EQ(list.playlist->PlaylistGetByIndex(1, &first, nullptr, nullptr), S_OK);
    ASSERT_EQ(list.playlist->PlaylistGetCount(&index, &both), S_OK);
    EXPECT_NEAR(first, 2, 0.01);
    EXPECT_NEAR(both, 3, 0.01);
    EXPECT_EQ(std::distance(fs::directory_iterator(here), {}), 4);    // with the folder "media"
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
    EXPECT_EQ(list.FramesBetween("switch to", "EOF"), 4 * 6) << testing::PrintToString(list.Story());
}

TEST_F(SavedList, AsksItsItemsForTheirProcess) {
    EXPECT_EQ(list.Get("object::zserver_pid"), "(none)");
    list.Add("red");
    list.Add("green");
    for (const char* name : {"object::zserver_pid", "Object::ZServer_PID.loop", "object::zserver_pid.next"})
        EXPECT_EQ(list.Get(name), "0") << name;
}
