// A list whose clients name files on a disk that doesn't answer.
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <string_view>

#include "graph/CDecodeParser.h"
#include "playlist/CgItems.h"
#include "tests/playlist/ListTools.h"

using namespace nolvaret;

namespace {

std::atomic<bool> hangs{false};

}    // namespace

// The system's, for this whole program.
extern "C" __attribute__((visibility("default"))) int stat(const char* path, struct stat* about) noexcept {
    if (std::string_view(path).starts_with("/hung/")) hangs.wait(true);
    return static_cast<int>(syscall(SYS_newfstatat, AT_FDCWD, path, about, 0));
}

TEST(HungDisk, HoldsUpNoClientForLongerThanAFilmMayOpen) {
    for (const bool checks : {true, false}) {
        TestList list;
        list.Set("object::file.check_at_add", checks ? "true" : "false");
        hangs = true;
        const HRESULT added = list.playlist->PlaylistAdd(nullptr, u"/hung/film.mp4", u"open_file.max_wait=1100");
        BStr saved;
        EXPECT_EQ(list.playlist.As<IZPersist>()->PersistSaveToString(nullptr, saved.Put(), nullptr), S_OK);
        hangs = false;
        hangs.notify_all();
        EXPECT_EQ(added, checks ? Z_E_TIMEOUT : S_OK);
        EXPECT_EQ(saved.Utf8().find("/hung/film.mp4") == std::string::npos, checks);
    }
}

TEST(HungDisk, TellsNothingOfAFileWhoseNameMustDo) {
    TestList list;
    list.Add("red");    // which fills the table of types
    const XMLParse::XMLNodePtr title = XMLParse::CreateNode("title");
    std::vector<std::string> titles;
    hangs = true;
    const XMLParse::XMLNodePtr type = CDecodeParser::Get().ParseOpenTarget("/hung/film");
    for (const char* text : {"logo.png", "Good evening"}) {
        title->SetValue(text);
        titles.push_back(DetectCgItemType(title, "/hung/list.zpl").type);
    }
    hangs = false;
    hangs.notify_all();
    EXPECT_FALSE(type);
    EXPECT_THAT(titles, testing::ElementsAre("img::path", "text"));
}
