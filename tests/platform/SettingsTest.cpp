/*
 * Checks a settings store kept in a text file, and the file reading and replacing beneath it,
 * against a real folder on disk. Each test gets a fresh folder named after the process, writes
 * through a store or replaces the file as an outsider would, then compares the store's answers
 * with the bytes on disk. Many tests open a second store on the same path, so that what they read
 * must have come from the file. The fsync defined here stands in for the C library's and reports
 * to a hook that one test sets and must clear again.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <functional>

#include "platform/system/File.h"
#include "platform/system/ParallelFor.h"
#include "platform/system/Settings.h"

// While this is empty, fsync below only passes the call on. Whoever sets it to a lambda over local
// variables must empty it before they go out of scope.
static std::function<void(bool isFolder)> onSync;

// Has the C library's name and signature, so calls from this program land here. The hook runs
// before the flush, and so sees the folder as it is at that moment. The flush goes through
// syscall, since a call of fsync would come back to this function.
int fsync(int file) {
    struct stat about{};
    if (onSync && fstat(file, &about) == 0) onSync(S_ISDIR(about.st_mode));
    return static_cast<int>(syscall(SYS_fsync, file));
}

namespace nolvaret {
namespace {

constexpr std::string_view kKey = "Software\\Brimlecore\\Nolvaret\\ZFile";

// The folder lives as long as one test. Its constructor makes only the outer folder; the one
// around the settings file is left for the store to create.
class SettingsTest : public testing::Test {
protected:
    SettingsTest() { std::filesystem::create_directories(folder_); }
    ~SettingsTest() override { std::filesystem::remove_all(folder_); }

    // Uses EXPECT and not ASSERT, because a failed ASSERT returns without a value and so needs a
    // function that returns void.
    std::string Text() const {
        std::string text;
        EXPECT_EQ(ReadFile(path_, text), S_OK);
        return text;
    }
    // As an editor or another process does it.
    void SetText(std::string_view text) { ASSERT_EQ(ReplaceFile(path_, text), S_OK); }

    // The process id keeps runs at the same time apart. This member must stay ahead of path_,
    // which is built from it.
    const std::filesystem::path folder_ = testing::TempDir() + "nolvaret-settings-" + std::to_string(getpid());
    // The inner folder doesn't exist at first. A test that replaces the file before any store has
    // written to it has to create that folder itself.
    const std::string path_ = folder_ / "made on demand" / "settings.ini";
};

TEST_F(SettingsTest, KeepsEveryValueAndWritesOnlyWhatDiffers) {
    // Covers an unnamed value, both widths of the number 7, empty text, and a name with characters
    // that mean something in the file's syntax. The last text is given with its length, 12,
    // because it holds a zero byte in the middle.
    const SettingsKey values = {{"", "unnamed"},
                                {"small", 7u},
                                {"wide", uint64_t{7}},
                                {"preview.type", ""},
                                {"odd = name]", std::string("a\\b\"c\nd\r\0e \xFF", 12)}};
    Settings settings(path_);
    // No file exists yet, and reading gives an empty key instead of an error.
    EXPECT_TRUE(settings.Read(kKey)->empty());
    ASSERT_EQ(settings.Write(kKey, values), S_OK);
    // Other capitals name the same key.
    EXPECT_EQ(*settings.Read("SOFTWARE\\brimlecore\\Nolvaret\\ZFile"), values);
    // A new store has nothing in memory, so this compares what reached the disk.
    EXPECT_EQ(*Settings(path_).Read(kKey), values);

    // A file that was replaced would show another inode, and one written in place another change
    // time. Both stay equal, since the values written are the ones already there, with "SMALL"
    // naming the same value as "small".
    struct stat before, after;
    stat(path_.c_str(), &before);
    EXPECT_EQ(settings.Write(kKey, {{"SMALL", 7u}, {"preview.type", ""}}), S_OK);
    stat(path_.c_str(), &after);
    EXPECT_EQ(before.st_ino, after.st_ino);
    EXPECT_EQ(before.st_ctim.tv_nsec, after.st_ctim.tv_nsec);
}

TEST_F(SettingsTest, AWriteLeavesTheRestAsSomebodyWroteIt) {
    Settings settings(path_);
    ASSERT_EQ(settings.Write("Other", {{"x", 1u}}), S_OK);
    // Replaces the file behind the store's back, with comments, uneven spacing, a key below A, and
    // a key Ab that shares only its first letter.
    SetText("# by hand\n[A]\n  one=1\n\n; note\n[A\\B]\ntwo = 2\n[Ab]\nthree = \"3\"\n");
    EXPECT_EQ(std::get<uint32_t>(settings.Read("a")->at("one")), 1u);    // seen at once
    // Only the line of the value that changes is written anew, so "  one=1" becomes "one = 10".
    // The new value goes behind the key's last line and before the blank one.
    ASSERT_EQ(settings.Write("A", {{"one", 10u}, {"new", "text"}}), S_OK);
    ASSERT_EQ(settings.Write("C", {{"four", 4u}}), S_OK);
    EXPECT_EQ(
        Text(),
        "# by hand\n[A]\none = 10\nnew = \"text\"\n\n; note\n[A\\B]\ntwo = 2\n[Ab]\nthree = \"3\"\n\n[C]\nfour = 4\n");
    // Removing A takes A\B with it, and the note between them. Ab stays, so the match has to end
    // at a backslash and not merely at the same letters.
    ASSERT_EQ(settings.Remove("a"), S_OK);
    EXPECT_EQ(Text(), "# by hand\n[Ab]\nthree = \"3\"\n\n[C]\nfour = 4\n");
}

TEST_F(SettingsTest, ABadLineCostsOnlyItself) {
    const struct {
        std::string line;
        // Empty for a line that can't be read. The checks below derive from that whether a message
        // is expected. Numbers that don't fit 32 bits unsigned come back as their text:
        // 99999999999 exceeds 4294967295.
        SettingsKey want;    // beside what stands around it
    } cases[] = {
        {"x = -1", {{"x", "-1"}}},
        {"x = 2.50", {{"x", "2.50"}}},
        {"x = 99999999999", {{"x", "99999999999"}}},
        {"x = 5 # note", {{"x", 5u}}},
        {"x = \"a # b\"; note", {{"x", "a # b"}}},
        {"x = word", {}},
        {"x = 1.2.3", {}},
        {"x = 0xFFFFFFFFFFFFFFFFF", {}},
        {"x = \"cut", {}},
        {"x = \"\\q\"", {}},
        {"x = 1 2", {}},
        {"x", {}},
        {"<html>", {}},
        {"[A", {}},
    };
    // SetText doesn't make this folder, and no store has written yet.
    std::filesystem::create_directory(folder_ / "made on demand");
    for (const auto& c : cases) {
        const bool isKey = c.line[0] == '[';
        // The last line has no line end, so a write that adds a value behind it must supply one
        // first.
        const std::string rest = isKey ? "" : "last = 9";    // without an end
        // The file begins with a UTF-8 byte order mark and a commented key line. The line under
        // test is the third and ends in CR LF, while the others end in LF.
        SetText("\xEF\xBB\xBF[A]  # mine\nfirst = 1\n" + c.line + "\r\n" + rest);
        Settings settings(path_);
        SettingsKey want = c.want;
        want["first"] = 1u;
        if (!isKey) want["last"] = 9u;
        testing::internal::CaptureStderr();
        EXPECT_EQ(*settings.Read("A"), want) << c.line;
        ASSERT_EQ(settings.Write("A", {{"first", 2u}, {"new", 3u}}), S_OK);
        want["first"] = 2u, want["new"] = 3u;
        EXPECT_EQ(*settings.Read("A"), want) << c.line;
        const std::string message = testing::internal::GetCapturedStderr();
        // The comparison with a bool means exactly one message for a bad line and none for a good
        // one, although the file is read before and after the write.
        EXPECT_EQ(std::count(message.begin(), message.end(), '\n'), c.want.empty()) << message;
        EXPECT_EQ(message.find("line 3") != message.npos, c.want.empty()) << message;
        // The write has kept the line under test byte for byte, with its CR.
        EXPECT_NE(Text().find('\n' + c.line + "\r\n"), std::string::npos) << Text();
    }
    SetText("[A]\nx = 1  # why\n");
    Settings settings(path_);
    ASSERT_EQ(settings.Write("A", {{"x", 2u}}), S_OK);
    EXPECT_EQ(Text(), "[A]\nx = 2  # why\n");

    // The unreadable x stays in the file beside the x that is written. Once it is mended the key
    // holds two of them, and the mended one counts.
    SetText("[A]\nx = five\n");
    ASSERT_EQ(settings.Write("A", {{"x", 1u}, {"y", 1u}}), S_OK);
    SetText(Text().replace(Text().find("five"), 4, "5"));    // mended by the user
    EXPECT_EQ(std::get<uint32_t>(settings.Read("A")->at("x")), 5u);
}

TEST_F(SettingsTest, AFileOfAnotherKindIsLeftAlone) {
    Settings settings(path_);
    ASSERT_EQ(settings.Write(kKey, {{"x", 1u}}), S_OK);
    // A value outside any key, markup, and binary data: none of them begins with a key. Reading
    // gives an empty key, while writing and removing are refused.
    for (std::string text : {"x = 1\n", "<html>\n", "\x89PNG\r\n\x1A\n"}) {
        SetText(text);
        testing::internal::CaptureStderr();
        EXPECT_TRUE(settings.Read("A")->empty()) << text;
        EXPECT_EQ(settings.Write("A", {{"y", 2u}}), E_ACCESSDENIED) << text;
        EXPECT_EQ(settings.Remove("A"), E_ACCESSDENIED) << text;
        std::string message = testing::internal::GetCapturedStderr();
        // Three calls on the same unreadable file yield one message between them, and it names the
        // file.
        EXPECT_EQ(std::count(message.begin(), message.end(), '\n'), 1) << message;
        EXPECT_NE(message.find(path_), message.npos) << message;
        EXPECT_EQ(Text(), text);
    }
    SetText("[A]\nx = 1\n");
    EXPECT_EQ(settings.Read("A")->size(), 1u);    // mended
}

// Several stores on one file stand for several processes.
TEST_F(SettingsTest, NothingIsLostWhenManyWriteAtOnce) {
    // Each part opens its own store, and the result of its write is the part's result, so one
    // failed write makes the whole call fail. If two writers read the same old text, one value
    // would be lost and the count below would fall short of 24.
    EXPECT_EQ(ParallelFor(24,
                          [&](int part) {
                              return Settings(path_).Write(
                                  kKey, {{"value" + std::to_string(part), static_cast<uint32_t>(part)}});
                          }),
              S_OK);
    EXPECT_EQ(Settings(path_).Read(kKey)->size(), 24u);
}

TEST_F(SettingsTest, AFileThatAnotherProcessKeepsLockedIsStillRead) {
    ASSERT_EQ(Settings(path_).Write(kKey, {{"a", 1u}}), S_OK);
    // A lock by flock belongs to the open file and not to the process, so this descriptor shuts
    // out the store though both are in one process.
    const int other = open(path_.c_str(), O_RDONLY | O_CLOEXEC);
    ASSERT_EQ(flock(other, LOCK_EX), 0);
    Settings settings(path_);
    EXPECT_EQ(settings.Write(kKey, {{"a", 2u}}), Z_E_BUSY);
    // Reading goes on under the foreign lock and gives the value from before the refused write.
    EXPECT_EQ(settings.Read(kKey)->at("a"), SettingsValue(1u));
    // Closing the only descriptor of that open file gives up its lock.
    close(other);
    EXPECT_EQ(settings.Write(kKey, {{"a", 2u}}), S_OK);
}

TEST_F(SettingsTest, OnlyTheUsersOwnHandIsTrusted) {
    // Without a mask the rights found below are the ones that the store itself asks for: 0600 for
    // the file and 0700 for its folder.
    const mode_t before = umask(0);
    ASSERT_EQ(Settings(path_).Write(kKey, {{"a", 1u}}), S_OK);
    umask(before);
    EXPECT_EQ(std::filesystem::status(path_).permissions(), std::filesystem::perms(0600));
    EXPECT_EQ(std::filesystem::status(folder_ / "made on demand").permissions(), std::filesystem::perms(0700));
    // Writable by the group, then by everybody else. Such a file reads as empty and isn't written
    // to.
    for (const mode_t rights : {0620, 0602}) {
        chmod(path_.c_str(), rights);
        EXPECT_TRUE(Settings(path_).Read(kKey)->empty());
        EXPECT_EQ(Settings(path_).Write(kKey, {{"a", 2u}}), E_ACCESSDENIED);
    }
    if (geteuid() != 0) return;    // the rest takes another user
    // A link that belongs to another user and points to a file that doesn't exist. Writing must
    // not follow it, or the target would appear.
    const std::string link = folder_ / "link", target = folder_ / "target";
    std::filesystem::create_symlink(target, link);
    ASSERT_EQ(lchown(link.c_str(), 65534, 65534), 0);
    EXPECT_EQ(Settings(link).Write(kKey, {{"a", 1u}}), E_ACCESSDENIED);
    EXPECT_FALSE(std::filesystem::exists(target));
}

TEST_F(SettingsTest, ANewFileAndItsNameOutliveAPowerCut) {
    const std::string path = folder_ / "file";
    ASSERT_EQ(ReplaceFile(path, "old"), S_OK);
    std::vector<std::string> steps;
    // Records at each flush what the name yields just then. The new content has to reach the disk
    // while the name still means the old file, and the folder only after the name has changed.
    onSync = [&](bool isFolder) {
        std::string present;
        ReadFile(path, present);
        steps.push_back((isFolder ? "folder with the " : "file beside the ") + present);
    };
    EXPECT_EQ(ReplaceFile(path, "new"), S_OK);
    // The lambda refers to local variables of this test.
    onSync = nullptr;
    EXPECT_EQ(steps, (std::vector<std::string>{"file beside the old", "folder with the new"}));
}

TEST_F(SettingsTest, AReplacedFileKeepsItsRightsAndItsLink) {
    // A name of 255 bytes is the longest that Linux file systems usually allow, so a temporary
    // name made by adding to it would fail.
    std::string file = folder_ / "file", link = folder_ / std::string(255, 'n');
    // The target is relative and doesn't exist yet; the first replacement creates it through the
    // link.
    std::filesystem::create_symlink("file", link);
    ASSERT_EQ(ReplaceFile(link, "one"), S_OK);    // which is made there
    chmod(file.c_str(), 0640);
    ASSERT_EQ(ReplaceFile(link, "two"), S_OK);
    std::string text;
    EXPECT_EQ(ReadFile(file, text), S_OK);
    EXPECT_EQ(text, "two");
    struct stat rights;
    stat(file.c_str(), &rights);
    EXPECT_EQ(rights.st_mode & 07777, 0640u);
    EXPECT_EQ(ReplaceFile(folder_ / "none" / "file", "x"), Z_E_NO_ENTRY);
    std::string pipe = folder_ / "pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_EQ(ReplaceFile(pipe, "x"), E_INVALIDARG);
    // The file, the link and the pipe, so neither success nor failure has left a temporary file.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_), {}), 3);    // nothing left over
}

TEST_F(SettingsTest, AProcessThatIsKilledWhileItWritesLeavesTheOldFileAndNoOther) {
    // Tries whether this file system supports files without a name, on which leaving nothing
    // behind depends here.
    const int nameless = open(folder_.c_str(), O_WRONLY | O_TMPFILE, 0600);
    if (nameless < 0) GTEST_SKIP() << "files without a name aren't known here";
    close(nameless);
    const std::string file = folder_ / "file";
    ASSERT_EQ(ReplaceFile(file, "old"), S_OK);
    const pid_t child = fork();
    if (child == 0) {
        const rlimit none{0, 0}, few{1000, 1000};
        setrlimit(RLIMIT_CORE, &none);
        // The child writes 5000 bytes with a limit of 1000, so SIGXFSZ ends it in the middle of
        // the write. The core limit of 0 keeps a dump from adding a file.
        setrlimit(RLIMIT_FSIZE, &few);    // whose signal ends it
        ReplaceFile(file, std::string(5000, 'x'));
        // Reached only if the signal didn't come. It leaves without the exit handlers that the
        // child has inherited from the test program.
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status));
    std::string text;
    EXPECT_EQ(ReadFile(file, text), S_OK);
    EXPECT_EQ(text, "old");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_), {}), 1);
}

TEST_F(SettingsTest, AFileIsReadAsFarAsAsked) {
    std::string file = folder_ / "file", text = "old";
    ASSERT_EQ(ReplaceFile(file, "0123456789"), S_OK);
    // The old content of the string is replaced, not added to. A limit beyond the end, such as 11
    // for ten bytes, is no error.
    EXPECT_EQ(ReadFile(file, text, 4), S_OK);
    EXPECT_EQ(text, "0123");
    EXPECT_EQ(ReadFile(file, text, 11), S_OK);
    EXPECT_EQ(text, "0123456789");
    // Grows the file to 5 GiB without data. Reading it whole is refused, while a limited read
    // still works.
    std::filesystem::resize_file(file, uint64_t{5} << 30);    // takes no room
    EXPECT_EQ(ReadFile(file, text), E_OUTOFMEMORY);
    EXPECT_EQ(ReadFile(file, text, 4), S_OK);
    EXPECT_EQ(text, "0123");
}

// In a new process, since the place is looked up once.
TEST_F(SettingsTest, TheUsersOwnLieInTheConfigurationFolder) {
    // This style starts the test program again for each exit check, and the child runs this test
    // up to that statement. Changes to the environment above a check therefore hold in its child
    // too.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto landsIn = [this](const char* variable, const char* file) {
        unsetenv("NOLVARET_SETTINGS");
        setenv(variable, folder_.c_str(), 1);
        const bool isThere = Settings::OfUser().Write(kKey, {{"a", "b"}}) == S_OK && exists(folder_ / file);
        // The child leaves by std::exit, which doesn't destroy the fixture, so its folder is
        // removed here.
        std::filesystem::remove_all(folder_);
        return isThere;
    };
    unsetenv("XDG_CONFIG_HOME");
    // The exit code is 0 when the file landed where it was expected, since the result is negated.
    EXPECT_EXIT(std::exit(!landsIn("HOME", ".config/nolvaret/settings.ini")), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(std::exit(!landsIn("XDG_CONFIG_HOME", "nolvaret/settings.ini")), testing::ExitedWithCode(0), "");
    if (geteuid() != 0) return;    // the rest takes another user
    const std::string others = testing::TempDir() + "nolvaret-others-" + std::to_string(getpid());
    std::filesystem::create_directories(others);
    ASSERT_EQ(chown(others.c_str(), 65534, 65534), 0);
    // The variable now names a folder of another user, and the settings must go to the one under
    // HOME instead.
    setenv("XDG_CONFIG_HOME", others.c_str(), 1);
    EXPECT_EXIT(std::exit(!landsIn("HOME", ".config/nolvaret/settings.ini")), testing::ExitedWithCode(0), "");
    std::filesystem::remove_all(others);
}

}    // namespace
}    // namespace nolvaret
