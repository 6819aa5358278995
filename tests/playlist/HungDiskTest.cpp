// A list whose clients name files on a disk that doesn't answer.
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <climits>
#include <cstdarg>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string_view>

#include "graph/CDecodeParser.h"
#include "platform/filters/GraphClasses.h"
#include "playlist/CgItems.h"
#include "playlist/DiskLook.h"
#include "tests/decoder/StreamServer.h"
#include "tests/graphreader/GraphTools.h"
#include "tests/playlist/Impatience.h"
#include "tests/playlist/PictureRuns.h"
#include "tests/playlist/ScheduleTools.h"
#include "tests/server/ServerTools.h"

using namespace nolvaret;

namespace {

// Calls block in wait(true) on these flags, so clearing one takes two steps: store false, then
// notify_all. Without the second a thread may sleep on. The flags belong to this process, and
// another one that opens a film doesn't see them change.
std::atomic<bool> hangs{false}, settingsHang{false};
std::atomic<bool> readsHang{false};    // and it opens files all the same
std::atomic<int> asked{0};             // for a file that hangs
std::atomic<int> errorsAfter{0};       // ms: so long reading one takes, and then fails; 0: it doesn't
std::atomic<off_t> lostFrom{0};        // of such a file can't be read from this byte on; 0: all can

// The match is on any part of the path, so /hung/photo.png hangs as well as a real clip named
// hung.mp4. The count goes up before the wait, and also while the disk answers, so a test that
// waits for it to rise has to set hangs first and read the count after that.
void WaitForDisk(std::string_view path) {
    if (path.find("hung") != path.npos) {
        ++asked;
        hangs.wait(true);
    }
    if (path.ends_with("/settings.ini")) settingsHang.wait(true);
}

// readlink writes no terminating zero; the zeroed buffer and the one byte held back supply it. The
// kernel gives the resolved path: a file opened through a link shows the name of its target, not
// that of the link. On failure the empty path matches no "hung".
std::string PathOf(int file) {
    char path[PATH_MAX] = "";
    return readlink(("/proc/self/fd/" + std::to_string(file)).c_str(), path, sizeof path - 1) > 0 ? path : "";
}

// Only the pointer is stored, so the text has to outlive its use; the tests set string literals.
// Whoever changes it puts "/failing/" back, since the tests that follow share it.
std::atomic<const char*> failing{"/failing/"};    // what has this in its path

// It sets errno itself, as the system would, so the callers just return -1.
bool Fails(std::string_view path) {
    if (path.find(failing) == path.npos) return false;
    errno = EIO;
    return true;
}

// A closed film that is another one when it opens again.
struct ExchangedFilm {
    // MakeFile is called for a path of its own; its empty content is replaced by the first call of
    // To. The destructor removes the link and leaves the target alone.
    explicit ExchangedFilm(const std::string& name = "exchanged.ts") : path(MakeFile(name, "")) {}
    ~ExchangedFilm() { std::filesystem::remove(path); }
    // Whoever has the old target open keeps reading it, because only the name changes. The new one
    // is found at the next opening, which is why the tests wait until a film is closed, or close
    // it, before that counts.
    void To(const std::string& target) const {
        std::filesystem::remove(path);
        std::filesystem::create_symlink(target, path);
    }
    const std::string path;
};

// What a step waits for one, as outside of tests.
struct HealthyDisk {
    ~HealthyDisk() { usualOpening = before; }
    // The exchange stores 400 ms and keeps the former value for the destructor. An object of this
    // type at the top of a test therefore covers all of its lists, which are declared later and
    // destroyed earlier.
    const std::chrono::milliseconds before = usualOpening.exchange(std::chrono::milliseconds(400));
};

}    // namespace

// The system's, for this whole program.
extern "C" __attribute__((visibility("default"))) int stat(const char* path, struct stat* about) noexcept {
    // These definitions take the place of the C library's functions, so they have to go to the
    // kernel by system call; calling the function of the same name would end up here again. The
    // wait comes before the error, as with a disk that is slow and then fails.
    WaitForDisk(path);
    if (Fails(path)) return -1;
    return static_cast<int>(syscall(SYS_newfstatat, AT_FDCWD, path, about, 0));
}
extern "C" __attribute__((visibility("default"))) int open(const char* path, int flags, ...) {
    WaitForDisk(path);
    if (Fails(path)) return -1;
    va_list more;
    va_start(more, flags);
    // The third argument exists only when a file may be created, and reading it otherwise is
    // undefined. O_TMPFILE consists of several bits, one of them shared with O_DIRECTORY, so the
    // whole mask is compared.
    const mode_t rights = (flags & O_CREAT) || (flags & O_TMPFILE) == O_TMPFILE ? va_arg(more, mode_t) : 0;
    va_end(more);
    return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags, rights));
}

extern "C" __attribute__((visibility("default"))) int fstat(int file, struct stat* about) noexcept {
    // The path is looked up only while the disk hangs, which spares other calls the readlink. So
    // asked doesn't count an fstat at other times. With AT_EMPTY_PATH the empty name means the
    // open file itself.
    if (hangs) WaitForDisk(PathOf(file));
    return static_cast<int>(syscall(SYS_newfstatat, file, "", about, AT_EMPTY_PATH));
}
extern "C" __attribute__((visibility("default"))) ssize_t pread(int file, void* to, size_t size, off_t from) {
    // Both values are taken before any wait, so a read goes by what held when it began, even if a
    // test resets them while it is blocked.
    const int late = errorsAfter;
    const off_t lost = lostFrom;
    const std::string path = PathOf(file);
    if (Fails(path)) return -1;
    WaitForDisk(path);
    if (path.find("hung") != path.npos) readsHang.wait(true);
    // A read across the border comes back short, and only the next one fails. With lost at 1000,
    // 200 bytes from 900 give 100 bytes; the read that follows from 1000 gets EIO.
    if (lost && from + static_cast<off_t>(size) > lost && path.find("hung") != path.npos) {
        if (from < lost) return syscall(SYS_pread64, file, to, lost - from, from);
        errno = EIO;
        return -1;
    }
    // The delay comes before the error. To a reader that measures only the time since the last
    // answer, such a disk would seem alive for ever.
    if (late && path.find("hung") != path.npos) {
        std::this_thread::sleep_for(std::chrono::milliseconds(late));
        errno = EIO;
        return -1;
    }
    return syscall(SYS_pread64, file, to, size, from);
}

// With the check the call asks the disk, gives up after 1100 ms and leaves the film out of the
// list. Without it the film is taken unseen. The list is saved while the disk still hangs, so
// saving mustn't ask for the file either.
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

// The disk opens the file and doesn't read it, and a filter graph reads in this process.
TEST(HungDisk, HoldsUpNoClientThatAddsAFilmOfAFilterGraph) {
    UseFilters();
    const std::string film = MakeClip({.name = "hung.mp4", .frames = 5});
    TestList list;
    // Only pread blocks here: stat and open go through, so the wait has to be limited behind the
    // opening too.
    readsHang = true;
    EXPECT_EQ(list.playlist->PlaylistAdd(nullptr, BStr(film), u"decode=dshow open_file.max_wait=500", nullptr, nullptr),
              Z_E_TIMEOUT);
    readsHang = false;
    readsHang.notify_all();
    // The reading thread was blocked when the call timed out, and its graph can go only now that
    // the disk answers. Waiting here keeps it out of the tests that follow.
    WaitUntilNoGraphIsLeft(film);
}

TEST(HungDisk, TellsNothingOfAFileWhoseNameMustDo) {
    TestList list;
    list.Add("red");    // which fills the table of types
    const XMLParse::XMLNodePtr title = XMLParse::CreateNode("title");
    std::vector<std::string> titles;
    // From here on a look at the disk in this thread would never come back, as the same thread
    // clears the flag further down. That the test ends at all shows that names alone decide:
    // logo.png by its ending, "Good evening" as text, and /hung/film, without an ending, as no
    // known type.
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

TEST(HungDisk, ThatFailsIsToldToWhoeverLoadsAList) {
    TestList list;
    // The path contains "/failing/", so the hooks answer with EIO at once. This is the code that
    // it has to arrive as; a general failure wouldn't tell the client that the disk is to blame.
    const HRESULT failed = HRESULT_FROM_WIN32(1117);
    EXPECT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, u"/failing/day.xml", nullptr), failed);
}

TEST(HungDisk, HoldsUpNoStartOnceItHasHeldUpThePositionBefore) {
    OnePass list;
    list.Set("object::file.check_at_add", "false");
    list.Add("red", "duration=0.2");
    const ComPtr<IZItem> hung = list.Add("/hung/photo.png", "open_file.max_wait=300");
    list.Add(MakeClip({.frames = 5}));
    hangs = true;
    // The call waits 300 ms for the photo, then passes over it, so the index is 2 and not the 1
    // that was asked for.
    EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
    EXPECT_EQ(list.Index(), 2);
    // An hour, so that a start that waited for the photo once more would be plain to see. Several
    // tests here use this limit in the same way.
    hung.As<IZProps>()->PropsSet(u"file::open_file.max_wait", u"3600000");
    EXPECT_EQ(list.Play(), "0-4");
    hangs = false;
    hangs.notify_all();
}

// The film on air plays on until the nested list can begin with another one.
TEST(HungDisk, HoldsUpNoListThatIsSentToANestedOneThatBeginsWithIt) {
    const HealthyDisk healthy;
    for (const int depth : {1, 2}) {
        SCOPED_TRACE(depth);
        OnePass list;
        list.Set("rate_control", "1");
        list.Add(MakeClip({.frames = 250, .firstNumber = 100}));
        list.Add("red");
        // The loop goes one level further in each time, so at the end nested is the innermost
        // list. That one begins with the hung photo, and the list on air is sent to the outermost
        // of the new ones.
        ComPtr<IZPlaylist> nested = list.playlist;
        for (int level = 0; level < depth; ++level) {
            ComPtr<IZItem> inner;
            ASSERT_EQ(nested->PlaylistAdd(nullptr, u"", u"playlist", nullptr, inner.Put()), S_OK);
            nested = inner.As<IZPlaylist>();
        }
        nested.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false");
        const char16_t* params = u"duration=1 open_file.max_wait=2000";
        ASSERT_EQ(nested->PlaylistAdd(nullptr, u"/hung/photo.png", params), S_OK);
        ASSERT_EQ(nested->PlaylistAdd(nullptr, BStr(MakeClip({.frames = 5})), u""), S_OK);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(5);
        hangs = true;
        EXPECT_EQ(list.playlist->PlaylistPosSet(2, 0, 0), S_OK);
        // The end has to come while the disk still hangs; the flag is cleared only behind it. The
        // photo is given up after 2 s, and the film on air, with 250 pictures, lasts 10 s and can
        // bridge that.
        list.record.WaitForEvent("EOL");
        hangs = false;
        hangs.notify_all();
        EXPECT_TRUE(list.Runs().ends_with(" 0-4")) << list.Runs();
        // A frame counts as paused only with all bits of eZFF_Pause set. Fewer than ten such
        // frames mean that the film ran on during the wait of up to two seconds, which alone would
        // be 50 frames.
        EXPECT_LT(std::ranges::count_if(list.record.Frames(),
                                        [](auto& frame) { return (frame.flags & eZFF_Pause) == eZFF_Pause; }),
                  10);
    }
}

// Each step to it has begun another try, and the last one is still under way.
TEST(HungDisk, HoldsUpNoStartAtAFilmThatIsBeingTriedAgain) {
    const HealthyDisk healthy;
    OnePass list;
    list.Set("object::file.check_at_add", "false");
    hangs = true;
    const ComPtr<IZItem> hung = list.Add("/hung/photo.png", "duration=0.2 open_file.max_wait=300");
    list.Add(MakeClip({.frames = 5}));
    EXPECT_EQ(list.playlist->PlaylistPosSet(0, 0.1, 0), S_OK);
    // The try begun by the first call had 300 ms, the one begun by the second has an hour. Play
    // has to pass over the film although that second try won't end by itself.
    hung.As<IZProps>()->PropsSet(u"file::open_file.max_wait", u"3600000");
    EXPECT_EQ(list.playlist->PlaylistPosSet(0, 0.1, 0), S_OK);
    EXPECT_EQ(list.Play(), "0-4");
    hangs = false;
    hangs.notify_all();
}

// It has timed out ahead of its turn, and the next regular look is still to come.
TEST(HungDisk, LosesNothingOnceItIsBack) {
    const std::string picture =
        MakeClip({.name = "hung.png", .frames = 1, .firstNumber = 100, .video = "-c:v png", .soundSeconds = 0});
    constexpr struct {
        int lastPicture;    // before its turn
        bool isSent;
    } kCases[] = {{60, false}, {30, false}, {249, true}};
    // The disk is back at picture 25, which leaves 35 pictures or just 5 until the film's turn. In
    // the third case the film on air is long, and a client sends the list to the picture instead.
    for (const auto& [lastPicture, isSent] : kCases) {
        SCOPED_TRACE(lastPicture);
        OnePass list;
        list.Set("rate_control", "1");
        list.Set("object::file.check_at_add", "false");
        list.Add(LongFilm(), Pictures(0, lastPicture));
        hangs = true;
        // The limit of 700 ms is over before picture 25, which comes after a second. At 25
        // pictures a second, 0.04 s is exactly one, so the picture shows up once in the run.
        list.Add(picture, "duration=0.04 open_file.max_wait=700");
        const ComPtr<IZItem> last = list.Add(LongFilm(), Pictures(20, 24));
        AtPicture(list, 25, [&] {
            ComPtr<IZItem> next;    // it stands in
            while (next != last)
                SleepMillisecond(), list.playlist->PlaylistGetByIndex(-4, nullptr, nullptr, next.Put());
            hangs = false;
            hangs.notify_all();
        });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(27);
        EXPECT_EQ(isSent ? list.playlist->PlaylistPosSet(1, 0, 0) : S_OK, S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Runs(), testing::EndsWith(" 100 20-24"));
    }
}

// They come as soon as they are open.
TEST(HungDisk, UnderNewsCostsNeitherThemNorThoseThatAnotherClientSends) {
    const Impatience impatience;
    const std::string late =
        MakeClip({.name = "hung.png", .frames = 1, .firstNumber = 200, .video = "-c:v png", .soundSeconds = 0});
    OnePass list;
    list.Set("rate_control", "1");
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 99));
    std::future<HRESULT> first;
    AtPicture(list, 5, [&] {
        hangs = true;
        // Read after hangs is set: a rise from here on means that a call is blocked. With the two
        // lines swapped, a look that still got its answer could count, and the second news might
        // overtake nothing.
        const int before = asked;
        first = std::async(std::launch::async, [&] {
            return film->FileNameSet(BStr(late), u"change_type=break duration=0.2 open_file.max_wait=3600000");
        });
        while (asked == before) std::this_thread::yield();
        EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr("change_type=break " + Pictures(100, 104))), S_OK);
    });
    ASSERT_EQ(list.Start(), S_OK);
    // The second news have to be through to their last picture while the first are still blocked;
    // only then does the disk answer.
    list.record.WaitUntil(
        [](auto& entries) { return std::ranges::any_of(entries, [](auto& entry) { return entry.number == 104; }); });
    hangs = false;
    hangs.notify_all();
    EXPECT_EQ(first.get(), S_OK);
    list.record.WaitForEvent("EOL");
    // The second news cut in behind picture 5, the film goes on, the late picture cuts in as soon
    // as it is open, and the film then still plays to its end at 99.
    EXPECT_THAT(list.Runs(), testing::MatchesRegex("0-5 100-104 .*( 200)+ [0-9]+-99"));
}

// The film is closed already.
TEST(HungDisk, WithTheStubOfNewsCostsNeitherThemNorTheFilm) {
    OnePass list;
    list.Set("rate_control", "1");
    const ComPtr<IZItem> film = list.Add(MakeClip({.frames = 250}), Pictures(0, 49));
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(5);
    hangs = true;
    // force_close has the film closed while the news play, and the stub lies on the hung disk. The
    // call has to return S_OK without it, and the film has to open again afterwards and reach
    // picture 49.
    const std::string news = "change_type=break force_close=true img_stub=/hung/stub.png " + Pictures(200, 204);
    EXPECT_EQ(film->FileNameSet(BStr(MakeClip({.frames = 250})), BStr(news)), S_OK);
    hangs = false;
    hangs.notify_all();
    list.record.WaitForEvent("EOL");
    EXPECT_THAT(list.Runs(), testing::EndsWith("-49"));
}

// Nobody answers on port 9.
TEST(HungDisk, HoldsUpNoRemovalThatLeavesAFeedInFrontOfIt) {
    const EndlessOpening film;
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::file.check_at_add", "false");
    list.Add("red", "duration=60");
    list.Add("green", "duration=60");
    list.Add("tcp://127.0.0.1:9");
    list.Add(film.path, "open_file.max_wait=3600000");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
    // With green gone, the feed follows red and the endless film follows the feed. The call must
    // return although neither can be opened, the film within an hour at the earliest.
    EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(1, 0), S_OK);
}

TEST(HungDisk, KeepsAFilmBehindACommandTheNextOne) {
    const EndlessOpening late;
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::file.check_at_add", "false");
    list.Add("red", "duration=0.2");
    list.Add("green", "duration=60");
    list.playlist->PlaylistCommandAdd(u"mute", u"0");
    const ComPtr<IZItem> film = list.Add(late.path, "open_file.max_wait=3600000");
    list.Add("blue", "duration=60");
    int others = 0;
    list.listener->onFrame = [&](const Record::Entry&) {
        ComPtr<IZItem> next;
        list.playlist->PlaylistGetByIndex(-2, nullptr, nullptr, next.Put());
        // This counts frames of green, at index 1, during which something else than the late film
        // is named as next. A list that passed it over early would name blue, and the count
        // wouldn't stay at 0.
        others += next != film && list.Index() == 1;
    };
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(30);
    // The list is closed before the count is read, since the frame handler writes to it without a
    // lock.
    list.Close();
    EXPECT_EQ(others, 0);
}

TEST(HungDisk, KeepsNoListWaitingForAFilmThatIsRemoved) {
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::file.check_at_add", "false");
    list.Add("red", "duration=0.2");
    list.Add("/hung/photo.png", "open_file.max_wait=3600000");
    list.Add("blue", "duration=0.2");
    hangs = true;
    ASSERT_EQ(list.Start(), S_OK);
    // Red has five frames, so with ten the list is already waiting for the photo. The removal has
    // to wake it, as the limit of an hour won't.
    list.record.WaitForFrames(10);    // the last picture of the first item stands
    EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(1, 0), S_OK);
    list.record.WaitForEvent("EOL");
    hangs = false;
    hangs.notify_all();
}

TEST(HungDisk, CostsItsTimeOnceForAllFilmsThatLieThere) {
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::file.check_at_add", "false");
    list.Add("red", "duration=0.2");
    hangs = true;
    // Only this first film has a limit that ends soon. The other two would take an hour each, so
    // the list gets to the clip only if the time lost on the first counts for them too. Each is
    // still told as failed, hence three events.
    list.Add("/hung/0.png", "open_file.max_wait=1500");
    for (const char* other : {"/hung/1.png", "/hung/2.png"})
        list.Add(other, "open_file.max_wait=3600000 read_file.max_wait=100");
    list.Add(MakeClip({.frames = 5}));
    EXPECT_THAT(list.Play(), testing::EndsWith("0-4"));
    hangs = false;
    hangs.notify_all();
    EXPECT_EQ(list.Count("openfailed 0x800705B4"), 3);
}

TEST(HungDisk, CostsNothingOnceItHasBeenSilentAheadOfTheTurn) {
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::file.check_at_add", "false");
    list.Add("red", "duration=3");
    hangs = true;
    for (int i = 0; i < 3; ++i)
        list.Add("/hung/" + std::to_string(i) + ".png", "open_file.max_wait=8000 read_file.max_wait=300");
    const ComPtr<IZItem> last = list.Add(MakeClip({.frames = 5}));
    // At frame 60 of red's 75 the handler holds the output until the last clip is open. So the
    // disk's silence falls before the films' turn, however slow the machine is.
    list.listener->onFrame = [&, shown = 0](const Record::Entry&) mutable {
        if (++shown != 60) return;
        while (CCoZItem::Of(last.Get())->Phase() != ePP_Running) std::this_thread::yield();
    };
    EXPECT_THAT(list.Play(), testing::EndsWith("0-4"));
    hangs = false;
    hangs.notify_all();
    // Red has 75 frames and the clip 5, together 80, so a limit of 130 leaves less than 50 for a
    // picture that stands, which is two seconds.
    EXPECT_LT(list.record.Frames().size(), 130u);    // the last picture hasn't stood for two seconds
    EXPECT_EQ(list.Count("openfailed 0x800705B4"), 3);
}

// Its film is lost only where another one can play.
TEST(HungDisk, ThatOpensFilmsAndDoesNotReadThemIsPassedOverAsSoon) {
    const std::string film = MakeClip({.name = "hung.mp4", .frames = 5, .firstNumber = 300});
    for (const bool hasOther : {true, false}) {
        OnePass list;
        list.Set("rate_control", "1");
        list.Set("object::file.check_at_add", "false");
        list.Add(LongFilm(), Pictures(0, 24));
        // Red keeps the hung film from being next, so it isn't read before the flag is set. Taking
        // red out then makes that film the next one, at a moment when it can be opened but not
        // read.
        list.Add("red");    // the next one opens at once: this, until the disk hangs
        const ComPtr<IZItem> hung = list.Add(film, "open_file.max_wait=20000 read_file.max_wait=1500");
        hung.As<IZProps>()->PropsSet(u"object::external_process", u"false");    // the disk hangs in this one
        if (hasOther) list.Add(MakeClip({.frames = 5, .firstNumber = 600}));
        readsHang = true;
        EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(1, 0), S_OK);
        ASSERT_EQ(list.Start(), S_OK);
        if (hasOther)
            list.record.WaitForEvent("EOL");
        else
            list.record.WaitForFrames(25 + 75);
        readsHang = false;
        readsHang.notify_all();
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Runs(), hasOther ? "0-24 600-604" : "0-24 300-304");
        EXPECT_EQ(list.Count("openfailed 0x800705B4"), hasOther);
        // The last picture hasn't stood for three seconds.
        EXPECT_EQ(list.record.Frames().size() < 100, hasOther);
    }
}

// The next one is open by then, and has some pictures. With all of them it plays.
TEST(HungDisk, UnderAFilmOnAirCostsOnlyWhatLiesThere) {
    const std::string film = MakeClip({.name = "hung.mp4", .frames = 100});
    const std::string next = MakeClip({.name = "hung_next.mp4", .frames = 100, .firstNumber = 300});
    const std::string good = MakeClip({.frames = 5, .firstNumber = 600});
    const struct {
        const char* name;
        std::string last;
        const char *buffer, *runs;
        // A default, so that only the last case has to name its decoder.
        const char* decoder = "ffmpeg";
    } kCases[] = {{"another one can play", good, "0.4", "0-[0-9]+ 600-604"},
                  {"the next one has been read", good, "20", "0-[0-9]+ 300-399 600-604"},
                  {"nothing else can play", "", "0.4", "0-99 300-399"},
                  {"filter graphs read them", good, "0.4", "0-[0-9]+ 600-604", "dshow"}};
    UseFilters();
    for (const auto& [name, last, buffer, runs, decoder] : kCases) {
        SCOPED_TRACE(name);
        OnePass list;
        list.Set("rate_control", "1");
        list.Set("object::file.check_at_add", "false");
        // The film on air has 0.4 s read ahead in each case. The next one has either as little or
        // up to 20 s, and as 100 pictures last 4 s, it is then complete and plays without the
        // disk.
        for (const auto& [path, ahead] : {std::pair(film, "0.4"), std::pair(next, buffer)}) {
            const auto item =
                list.Add(path, std::string("read_file.max_wait=500 file.buffer_max=") + ahead + " decode=" + decoder);
            item.As<IZProps>()->PropsSet(u"object::external_process", u"false");    // the disk hangs in this one
        }
        if (!last.empty()) list.Add(last);
        AtPicture(list, 25, [] { hangs = true; });
        ASSERT_EQ(list.Start(), S_OK);
        if (last.empty())
            list.record.WaitForFrames(25 + 75);
        else
            list.record.WaitForEvent("EOL");
        hangs = false;
        hangs.notify_all();
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Runs(), testing::MatchesRegex(runs));
    }
}

// The first one is open before the disk hangs, and too large to be read ahead. The other one hangs in its opening.
TEST(HungDisk, UnderTwoFilmsInARowCostsNoMoreThanUnderOne) {
    const std::string film = MakeClip({.name = "hung.avi", .frames = 100, .video = "-c:v rawvideo"});
    const std::string next = MakeClip({.name = "hung_next.mp4", .frames = 100, .firstNumber = 300});
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::file.check_at_add", "false");
    list.Add(LongFilm(), Pictures(200, 224));
    std::vector<ComPtr<IZItem>> hung;
    for (const std::string& path : {film, next}) {
        hung.push_back(list.Add(path, "open_file.max_wait=8000 read_file.max_wait=500 file.buffer_max=0.4"));
        hung.back().As<IZProps>()->PropsSet(u"object::external_process", u"false");    // the disk hangs in this one
    }
    list.Add(MakeClip({.frames = 5, .firstNumber = 600}));
    AtPicture(list, 215, [&] {
        // The handler holds picture 215 until the first film is open, and only then does the disk
        // hang. So the first fails while it is read and the second while it is opened.
        WaitUntil([&] { return CCoZItem::Of(hung[0].Get())->Phase() == ePP_Running; });
        hangs = true;
    });
    const std::string runs = list.Play();
    hangs = false;
    hangs.notify_all();
    EXPECT_THAT(runs, testing::MatchesRegex("200-224 0-[0-9]+ 600-604"));
    // An opening may take 8 s, which is 200 frames. Fewer than 175 in all show that the second
    // film wasn't given that time after the first had already shown the disk to be silent.
    EXPECT_LT(list.record.Frames().size(), 175u);    // the last picture hasn't stood for the time of an opening
}

TEST(HungDisk, CostsNothingAtABreakThatIsOpen) {
    OnePass list;
    list.Set("rate_control", "1");
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 124));
    const std::string inBreak = MakeClip({.name = "hung.mp4", .frames = 100, .firstNumber = 300});
    // A break at 4 s comes at picture 100, long after the disk has begun to hang at 25. The film
    // is expected without a gap or a repeat, so the break is passed over.
    ASSERT_EQ(film.As<IZBreaks>()->BreaksAdd(4, nullptr, BStr(inBreak), u"read_file.max_wait=300", nullptr), S_OK);
    AtPicture(list, 25, [] { hangs = true; });
    const std::string runs = list.Play();
    hangs = false;
    hangs.notify_all();
    EXPECT_EQ(runs, "0-124");
}

// Each error comes just before the time is over that a film may be without data.
TEST(HungDisk, ThatAnswersWithLateErrorsHasNoMoreTimeThanASilentOne) {
    const std::string film = MakeClip({.name = "hung.mkv", .frames = 100, .sound = "-c:a pcm_s32le"});
    for (const bool hasNext : {true, false}) {
        OnePass list;
        list.Set("rate_control", "1");
        list.Set("object::file.check_at_add", "false");
        const ComPtr<IZItem> item = list.Add(film, "read_file.max_wait=1100 file.buffer_max=0.4");
        item.As<IZProps>()->PropsSet(u"object::external_process", u"false");    // the disk fails in this one
        item.As<IZObject>()->ObjectClose();                                     // a server may have opened it by now
        if (hasNext) list.Add(MakeClip({.frames = 5, .firstNumber = 600}));
        // An error after 1000 ms always comes within the limit of 1100. If an error counted as a
        // sign of life, the limit would start anew each time and never run out.
        AtPicture(list, 25, [] { errorsAfter = 1000; });
        const std::string runs = list.Play();
        errorsAfter = 0;
        // The errors begin at picture 25 and little is read ahead, so the film has to be left
        // between pictures 30 and 89. A later one would mean that the errors had gained it time.
        EXPECT_THAT(runs, testing::MatchesRegex(hasNext ? "0-[3-8][0-9] 600-604" : "0-[3-8][0-9]"));
        EXPECT_LT(list.record.Frames().size(), 130u) << runs;    // the last picture hasn't stood for three seconds
    }
}

// The disk gives all else.
TEST(HungDisk, AFilmIsLeftSoonWhoseRestCannotBeRead) {
    for (const char* name : {"hung.ts", "hung.mkv"}) {
        SCOPED_TRACE(name);
        // The lower bound on the bit rate keeps the size in step with the time, so that half of
        // the bytes is about half of the pictures. Short groups of five lose few pictures at the
        // border.
        const std::string film = MakeClip(
            {.name = name, .frames = 250, .video = "-c:v mpeg2video -g 5 -b:v 8M -minrate 8M", .sound = "-c:a mp2"});
        OnePass list;
        list.Set("rate_control", "1");
        list.Set("object::file.check_at_add", "false");
        const ComPtr<IZItem> item = list.Add(film, "read_file.max_wait=6000");
        item.As<IZProps>()->PropsSet(u"object::external_process", u"false");    // the disk fails in this one
        item.As<IZObject>()->ObjectClose();                                     // a server may have opened it by now
        list.Add(MakeClip({.frames = 5, .firstNumber = 600}));
        lostFrom = static_cast<off_t>(std::filesystem::file_size(film) / 2);
        const std::string runs = list.Play();
        lostFrom = 0;
        // Half of 250 pictures is 125, so the film ends somewhere from 110 to 129. With the clip
        // that makes about 135 frames; waiting out the 6 s for reading would add 150 and exceed
        // the 200.
        EXPECT_THAT(runs, testing::MatchesRegex("0-1[12][0-9].* 600-604"));
        EXPECT_LT(list.record.Frames().size(), 200u) << runs;
    }
}

// It is back once the last picture has stood for a second, or else after the list's end.
TEST(HungDisk, ThatAnswersNothingButErrorsIsAwaitedWhereNothingElseCanPlay) {
    // MakeFile serves to get a free path, at which a folder then takes the place of the file.
    const std::filesystem::path folder = MakeFile("share", "");
    std::filesystem::remove(folder);
    std::filesystem::create_directory(folder);
    const auto share = [&](const char* name, int number) {
        // Hard links, because the path of an open file is looked up through /proc. A symbolic link
        // would show the clip's own path there, without the folder, and the pattern "-share"
        // wouldn't match its reads.
        std::filesystem::create_hard_link(MakeClip({.frames = 5, .firstNumber = number}), folder / name);
        return (folder / name).string();
    };
    const std::string first = share("first.mp4", 300), second = share("second.mp4", 400);
    const std::string other = MakeClip({.frames = 5, .firstNumber = 600});
    const struct {
        const char *name, *fails;
        bool isNested;
        std::string last, runs;
    } kCases[] = {{"the disk is out", "-share", false, "", "0-24 300-304 400-404"},
                  {"one film is bad", "second.mp4", false, "", "0-24 300-304"},
                  {"another film can play", "-share", false, other, "0-24 600-604"},
                  {"in a nested list", "-share", true, "", "0-24 300-304 400-404"},
                  {"another film can play behind that", "-share", true, other, "0-24 600-604"}};
    for (const auto& [name, fails, isNested, last, runs] : kCases) {
        SCOPED_TRACE(name);
        OnePass list;
        list.Set("rate_control", "1");
        ComPtr<IZItem> nested;
        if (isNested) list.playlist->PlaylistAdd(nullptr, u"", u"playlist", nullptr, nested.Put());
        const ComPtr<IZPlaylist> films = isNested ? nested.As<IZPlaylist>() : list.playlist;
        films.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false");
        films->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(0, 24)), nullptr, nullptr);
        // The pattern is set between the film on air, which keeps working, and those on the share.
        // They find the disk out from their first opening.
        failing = fails;    // before any of them is opened ahead of its turn
        for (const std::string& path : {first, second}) {
            ComPtr<IZItem> film;
            ASSERT_EQ(films->PlaylistAdd(nullptr, BStr(path), u"", nullptr, film.Put()), S_OK);
            film.As<IZProps>()->PropsSet(u"object::external_process", u"false");    // the disk fails in this one
            film.As<IZObject>()->ObjectClose();    // a server may have opened it by now
        }
        if (!last.empty()) list.Add(last);
        list.listener->onFrame = [shown = 0, comesBack = last.empty()](const Record::Entry&) mutable {
            // The film has 25 frames, so at the 50th its last picture has stood for a second. With
            // one bad film the list has ended by then, after 0-24 and 300-304. Where another film
            // can play the disk stays out.
            if (++shown == 50 && comesBack) failing = "/failing/";
        };
        EXPECT_EQ(list.Play(), runs);
        // Where another film could play, the handler hasn't put the pattern back, and the next
        // case would begin with the share already out.
        failing = "/failing/";
    }
    std::filesystem::remove_all(folder);
}

// What stands on it is left for no other film there, nor as soon as it is back.
TEST(HungDisk, ThatAnswersNothingButErrorsIsTakenForOneThatHangs) {
    const std::string film = MakeFile("film-of-a-share.mp4", "film");
    const auto begin = DiskLook::Clock::now();
    DiskLook disk;
    // The looks build on each other, as one DiskLook takes them all. When just the film's own path
    // fails, the disk isn't out; when "/" makes every path fail, it is. The last look finds it
    // back, which it can only do after the third.
    const struct {
        const char* fails;
        bool isOut, hasComeBack;
    } kLooks[] = {
        {"/failing/", false, false}, {"film-of-a-share", false, false}, {"/", true, false}, {"/failing/", false, true}};
    for (const auto& [fails, isOut, hasComeBack] : kLooks) {
        SCOPED_TRACE(fails);
        failing = fails;
        disk.Ask(film);
        disk.Await(std::chrono::seconds(10));
        EXPECT_EQ(disk.IsOut(film), isOut);
        EXPECT_EQ(disk.HasComeBackSince(begin), hasComeBack);
    }
}

// As the list around a nested one sends it to its start before its next turn.
TEST(HungDisk, AListThatGoesBackToItGetsToItsStartWhateverIsRemovedMeanwhile) {
    const ExchangedFilm film("hung_first.mp4");
    // Only the link has "hung" in its name. What is opened through it shows the clip's path, so
    // looks at the name hang and reads of the open clip don't.
    film.To(MakeClip({.frames = 50}));
    for (const int32_t removed : {0, 2}) {
        for (const double position : {-1.0, 0.0}) {
            SCOPED_TRACE(testing::Message() << removed << " at " << position);
            TestList list;
            list.Add(film.path);
            for (const char* colour : {"red", "green", "blue"}) list.Add(colour, "duration=1");
            ASSERT_EQ(list.playlist->PlaylistPosSet(2, 0.4, 0), S_OK);
            hangs = true;
            const int before = asked;
            auto rewind = std::async(std::launch::async, [&] { return list.file->FilePosSet(position, 0); });
            while (asked == before) std::this_thread::yield();
            // Index 0 is the film that the other thread waits for, index 2 is green, on air at
            // that moment. The list must end up at its start in both cases, whatever item that is
            // by then.
            EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(removed, 0), S_OK);
            // With the film gone there is nothing left to wait for, so the call has to return
            // while the disk still hangs. Clearing the flag first would hide it if it didn't.
            if (removed == 0) rewind.wait();    // for that film no more
            hangs = false;
            hangs.notify_all();
            EXPECT_EQ(rewind.get(), S_OK);
            EXPECT_EQ(list.Index(), 0);
        }
    }
}

TEST(HungDisk, CostsNoFeedThatComesBehindIt) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300})));
    // The name hides the pattern of the hooks inside this loop: these are just the paths of the
    // item in front of the feed, one that hangs and one that doesn't exist.
    for (const char* failing : {"/hung/photo.png", "/no/such.mp4"}) {
        OnePass list;
        list.Set("object::file.check_at_add", "false");
        list.Add("red", "duration=0.2");
        list.Add("green", "duration=0.2");
        list.Add(failing, "open_file.max_wait=1500");
        list.Add(sender.Url(), "duration=0.4");
        list.Add("blue", "duration=0.2");
        hangs = true;
        list.Play();
        hangs = false;
        hangs.notify_all();
        const auto frames = list.record.Frames();
        // 0.4 s are ten pictures. A feed that was started too early, and ran while the list still
        // waited for the item in front of it, would come out short.
        EXPECT_EQ(std::ranges::count_if(frames, [](auto& frame) { return frame.number >= 300; }), 10) << failing;
    }
}

// The settings, and the picture that the fade was to lead through.
TEST(HungDisk, HoldsUpNoFade) {
    const std::string clip = MakeClip({.frames = 50});
    for (const char* type : {"fade", "fade('/hung/black.png')"}) {
        OnePass list;
        list.Add(clip, "out=1");
        const auto fading = list.Add(clip).As<IZProps>();
        fading->PropsSet(u"transition_in::time", u"0.4");
        fading->PropsSet(u"transition_in::type", BStr(type));
        // A static member, so it holds for each list in the program. It is cut to 1 ms here and
        // set to 120 s again below, or later fades would wait no longer than this one.
        ThroughPicture::longestWait = std::chrono::milliseconds(1);
        hangs = true;
        // The settings hang from the first frame on and not earlier, so that the list itself can
        // still start.
        list.Watch([](IZFrame*) { settingsHang = true; });
        list.Play();
        hangs = settingsHang = false;
        hangs.notify_all();
        settingsHang.notify_all();
        ThroughPicture::longestWait = std::chrono::seconds(120);
        // The first clip ends at 1 s with 25 frames, the second has 50. Exactly 75 mean that the
        // fade neither cost a picture nor made one stand.
        EXPECT_EQ(list.record.Frames().size(), 75u) << type;
    }
}

// They were on their way before the film had ended.
TEST(HungDisk, BringsNewsInThePauseBehindTheirFilm) {
    const Impatience impatience;
    const ExchangedFilm news("hung_news.mp4");
    news.To(LongFilm());
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 9));
    // A pause without a time: the list is told to halt behind picture 9 until somebody starts it.
    // The news were asked for at picture 5 and have to survive that end.
    film.As<IZProps>()->PropsSet(u"pause_out", u"true");
    list.Add(LongFilm(), Pictures(20, 24));
    std::future<HRESULT> set;
    AtPicture(list, 5, [&] {
        hangs = true;
        const int before = asked;
        set = std::async(std::launch::async, [&] {
            const std::string how = "open_file.max_wait=3600000 change_type=break " + Pictures(100, 104);
            return film->FileNameSet(BStr(news.path), BStr(how));
        });
        while (asked == before) std::this_thread::yield();
    });
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("pause 0.000");
    // Released only in the pause, so the news are ready after their film has ended. They are to
    // come before 20-24 when the list is started again.
    hangs = false;
    hangs.notify_all();
    EXPECT_EQ(set.get(), S_OK);
    EXPECT_THAT(list.Play(), testing::EndsWith("100-104 20-24"));
}

// Its last picture stands for that long, but not for ever.
TEST(HungDisk, LosesNoFilmThatReplacesAnotherAtItsEnd) {
    const Impatience impatience;
    const std::string late =
        MakeClip({.name = "hung.png", .frames = 1, .firstNumber = 200, .video = "-c:v png", .soundSeconds = 0});
    const struct {
        const char *type, *longest;
        HRESULT answer;
        const char* runs;
    } kCases[] = {{"normal", "3600000", S_OK, "0-24.*( 200)+ 50-54"},
                  {"next", "3600000", S_OK, "0-24.*( 200)+ 50-54"},
                  {"normal", "1", E_ABORT, "0-24.* 50-54"}};
    for (const auto& [type, longest, answer, runs] : kCases) {
        SCOPED_TRACE(std::string(type) + longest);
        OnePass list;
        list.Set("rate_control", "1");
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 24) + " read_file.max_wait=" + longest);
        list.Add(LongFilm(), Pictures(50, 54));
        std::future<HRESULT> set;
        AtPicture(list, 20, [&] {
            hangs = true;
            const int before = asked;
            const std::string how = std::string("duration=0.2 open_file.max_wait=3600000 change_type=") + type;
            // It captures copies, as the thread outlives this handler and with it the local text
            // how.
            set = std::async(std::launch::async, [=] { return film->FileNameSet(BStr(late), BStr(how)); });
            while (asked == before) std::this_thread::yield();
        });
        ASSERT_EQ(list.Start(), S_OK);
        // Where the change is to succeed, picture 24 must have been seen more than 20 times, which
        // is over 0.8 s of standing, before the disk returns. Where it is to fail, picture 54 of
        // the next item must have come.
        list.record.WaitUntil([wanted = answer == S_OK ? 24 : 54](auto& entries) {
            return std::ranges::count(entries, wanted, &Record::Entry::number) > (wanted == 24 ? 20 : 0);
        });
        hangs = false;
        hangs.notify_all();
        EXPECT_EQ(set.get(), answer);
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Runs(), testing::MatchesRegex(runs));
    }
}

TEST(HungDisk, WithTheSettingsHoldsUpNoOtherTarget) {
    const std::string clip = MakeClip({.frames = 50});
    for (const char* change : {"change_type=next", "change_type=break"}) {
        TestList list;
        list.Set("rate_control", "1");
        const ComPtr<IZItem> item = list.Add(clip);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(list.record.Frames().size() + 1);
        settingsHang = true;
        EXPECT_EQ(item->FileNameSet(BStr(clip), BStr(change)), S_OK);
        // The 60 frames have to come while the settings hang, more than the 50 that the clip has,
        // so the new target must really be playing.
        list.record.WaitForFrames(list.record.Frames().size() + 60);
        settingsHang = false;
        settingsHang.notify_all();
    }
}

TEST(HungDisk, WithTheSettingsHoldsUpNoNewItem) {
    TestList list;
    for (int i = 0; i < 2; ++i) list.Add("blue");    // stores the defaults, and reads them
    settingsHang = true;
    // Neither call may read the settings: this thread is the one that clears the flag, so it would
    // block for good.
    list.Add("red");
    list.Add("green");
    settingsHang = false;
    settingsHang.notify_all();
    EXPECT_EQ(list.Start(), S_OK);
}

TEST(HungDisk, WithTheSettingsLeavesTheFirstListTheDefaults) {
    // The line is appended to the file that the environment names, which therefore has to be set
    // for this test. It teaches the program the ending .late, which the last check looks up.
    std::ofstream(std::getenv("NOLVARET_SETTINGS"), std::ios::app)
        << "[Software\\Brimlecore\\Nolvaret\\ZFile\\Decode]\nMXF = \".mxf, .late\"\n";
    RegisterGraphClasses();    // what has no class here is looked up in the settings
    constexpr const char* kStored = "file::open_file.max_wait";    // OwnSettings.cpp
    settingsHang = true;
    EXPECT_EQ(TestList().Start(), S_OK);
    // 10000 is what a file gets while the settings can't be read, 120000 what it gets once they
    // could. The loop makes a new TestFile each time, since one that exists isn't expected to
    // change.
    EXPECT_EQ(TestFile().Get(kStored), "10000");
    settingsHang = false;
    settingsHang.notify_all();
    while (TestFile().Get(kStored) != "120000") SleepMillisecond();    // what is made once it could be read has it
    const TestFile next;    // the one before may have looked for the types a moment too early
    EXPECT_TRUE(CDecodeParser::Get().ParseOpenTarget("a.late"));
}

// By an option, or by a document.
void NameBackground(TestList& list, const std::string& path, bool inDocument) {
    if (!inDocument) return list.Set("object::background", path);
    const std::string document = "<l><background><file path='" + path + "'/></background></l>";
    EXPECT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, BStr(document), nullptr), S_OK);
}

TEST(HungDisk, WithTheBackgroundHoldsUpNoList) {
    const std::pair<const char*, bool> cases[] = {
        {"/hung/logo.png", false}, {"/no/such.png", false}, {"/hung/logo.png", true}, {"/no/such.png", true}};
    for (const auto& [background, inDocument] : cases) {
        OnePass list;
        hangs = true;
        NameBackground(list, background, inDocument);
        list.Add(MakeClip({.frames = 5}));
        EXPECT_EQ(list.Play(), "0-4") << background;
        // These frames come behind the end of the list, where the background is due. That they
        // come at all is the point, as neither the hung nor the missing picture can supply them.
        list.record.WaitForFrames(list.record.Frames().size() + 5);    // bars stand in for it
        hangs = false;
        hangs.notify_all();
    }
}

TEST(HungDisk, TheBackgroundComesAsSoonAsItCanBeOpened) {
    const std::string logo = MakeClip({.name = "background.mp4", .firstNumber = 100}), path = MakeFile("late.mp4", "");
    for (const bool inDocument : {false, true}) {
        // Removed in each round, as the first one leaves the file behind. The background is thus
        // missing when the list starts, and appears only after its end.
        std::filesystem::remove(path);
        OnePass list;
        list.Set("rate_control", "1");
        NameBackground(list, path, inDocument);
        list.Add(MakeClip({.frames = 5}));
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        BStr saved;
        EXPECT_EQ(list.playlist.As<IZPersist>()->PersistSaveToString(nullptr, saved.Put(), nullptr), S_OK);
        EXPECT_EQ(saved.Utf8().find("colorbars"), std::string::npos);    // which only stand in for it
        // A background from a document belongs to the list and is saved with it, though it can't
        // be opened yet; one set as an option isn't part of what is saved.
        EXPECT_EQ(saved.Utf8().find(path) != std::string::npos, inDocument);
        auto switches = [&] { return std::ranges::count(list.record.Events(), "switch to"); };
        // Taken before the file exists. Nobody tells the list about the file, so a further switch
        // shows that it looked again by itself.
        const auto before = switches();
        MakeFile("late.mp4", ReadWholeFile(logo));
        WaitUntil([&] { return switches() > before; });
        list.record.WaitForFrames(list.record.Frames().size() + 5);
        EXPECT_GE(list.record.Frames().back().number, 100);
    }
}

TEST(HungDisk, TheBackgroundComesBehindAFadeIntoItsStandIn) {
    const std::string picture = MakeClip({.name = "hung.png", .frames = 1, .video = "-c:v png", .soundSeconds = 0});
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::background", picture);
    list.Add(MakeClip({.frames = 5})).As<IZProps>()->PropsSet(u"transition_out::time", u"0.8");
    hangs = true;
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    hangs = false;
    hangs.notify_all();
    WaitUntil([&] { return list.Count("switch to") == 4; });
    // Entries with an empty event are frames. The count begins anew at EOL, and each switch
    // overwrites untilSwitch, so in the end it holds the frames between the end of the list and
    // the last switch.
    int frames = 0, untilSwitch = 0;
    for (const Record::Entry& entry : list.record.Entries()) {
        if (entry.event == "EOL") frames = 0;
        if (entry.event == "switch to") untilSwitch = frames;
        frames += entry.event.empty();
    }
    // The fade takes 0.8 s, which is 20 frames, with one allowed for rounding. Fewer would mean
    // that the picture had cut off the fade into the bars.
    EXPECT_GE(untilSwitch, 19);
}

TEST(HungDisk, TheBackgroundComesThatWasOpenedWhileItsListWasClosed) {
    const std::string film = MakeClip({.name = "hung.mp4", .firstNumber = 100});
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::background", film);
    const auto object = list.playlist.As<IZObject>();
    hangs = true;
    EXPECT_EQ(object->ObjectStart(nullptr), S_OK);
    // The background is still being opened when the list closes. The disk then answers with the
    // list closed, and the next start has to find and show it.
    EXPECT_EQ(object->ObjectClose(), S_OK);
    hangs = false;
    hangs.notify_all();
    EXPECT_EQ(object->ObjectStart(nullptr), S_OK);
    list.record.WaitUntil([](auto& entries) { return entries.back().number >= 100; });
}

TEST(HungDisk, ABackgroundThatIsLostOffAirLeavesItsPlaceToBars) {
    const EndlessOpening hung;
    const ExchangedFilm film;
    film.To(MakeClip({.name = "background.mp4", .firstNumber = 100}));
    TestList list;
    list.Set("rate_control", "1");
    ComPtr<IZItem> background;
    ASSERT_EQ(list.playlist->PlaylistBackgroundSet(nullptr, BStr(film.path), nullptr, background.Put()), S_OK);
    list.Add(MakeClip({.frames = 5}), "loop=true");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(list.record.Frames().size() + 5);
    // The order counts: the path leads to the endless opening before the server is killed, so the
    // attempt to get the background back runs into it. The loop below waits for that attempt
    // before the list is stopped.
    film.To(hung.path);
    KillServer(background.Get());
    while (!hung.Server()) std::this_thread::yield();
    EXPECT_EQ(list.file->FilePlayStop(0), S_OK);
    list.record.WaitForFrames(list.record.Frames().size() + 5);
    // The bars carry no picture number, which reads as -1, while the background would show 100 or
    // more.
    EXPECT_EQ(list.record.Frames().back().number, -1);
}

// Too large to be read ahead: its last picture stands until the next start.
TEST(HungDisk, ABackgroundThatIsSilentLeavesItsPlaceToBarsAtTheNextStop) {
    const std::string film =
        MakeClip({.name = "hung.avi", .frames = 100, .firstNumber = 100, .video = "-c:v rawvideo"});
    TestList list;
    list.Set("rate_control", "1");
    ComPtr<IZItem> background;
    const char16_t* params = u"read_file.max_wait=300 file.buffer_max=0.4";
    ASSERT_EQ(list.playlist->PlaylistBackgroundSet(nullptr, BStr(film), params, background.Put()), S_OK);
    background.As<IZProps>()->PropsSet(u"object::external_process", u"false");    // the disk hangs in this one
    // The option holds for the next opening, so the background is closed once to be opened again
    // in this process, where the hooks work.
    EXPECT_EQ(background.As<IZObject>()->ObjectClose(), S_OK);
    list.Add(MakeClip({.frames = 5}), "loop=true");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(list.record.Frames().size() + 5);
    hangs = true;
    EXPECT_EQ(list.file->FilePlayStop(0), S_OK);
    // With 0.4 s read ahead and 300 ms of patience the background soon counts as lost. It stays on
    // air with its last picture all the same, and only the stop after the next start brings the
    // bars.
    WaitUntil([&] { return CCoZItem::Of(background.Get())->Supply() == FilmSupply::Lost; });
    EXPECT_GE(list.record.Frames().back().number, 100);
    EXPECT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(list.record.Frames().size() + 5);
    EXPECT_EQ(list.file->FilePlayStop(0), S_OK);
    list.record.WaitForFrames(list.record.Frames().size() + 5);
    EXPECT_EQ(list.record.Frames().back().number, -1);
    hangs = false;
    hangs.notify_all();
}

// The last picture from before stands meanwhile.
TEST(HungDisk, LeavesTheListAtItsNewPosition) {
    for (const auto& [pauses, format] : {std::pair(false, eZVF_Custom), {true, eZVF_Custom}, {false, eZVF_PAL}}) {
        OnePass list;
        list.Set("rate_control", "1");
        Z_VID_PROPS wanted{};
        wanted.eVideoFormat = format;
        if (format != eZVF_Custom) list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &wanted);
        list.Add(LongFilm());
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(5);
        if (pauses) list.file->FilePlayPause(0);
        // Stopping the server's process stands in for a disk that doesn't answer: it exists but
        // sends no pictures. It has to be continued at the end of the round, or it would stay
        // frozen.
        SignalServer(list.object.Get(), SIGSTOP);
        EXPECT_EQ(list.file->FilePosSet(8, 0), S_OK);
        list.record.WaitForFrames(list.record.Frames().size() + 20);
        double position = 0;
        EXPECT_EQ(list.file->FilePosGet(&position), S_OK);
        // The position is the new one as soon as the call has returned, although no picture of it
        // has come and the old one still stands. Otherwise a client would read back where the list
        // used to be.
        EXPECT_EQ(position, 8) << pauses << format;
        SignalServer(list.object.Get(), SIGCONT);
    }
}

// The step in which the command runs would open it with the list's locks held.
TEST(HungDisk, HoldsUpNoListThatACommandTakesBackToIt) {
    const std::string film = MakeClip({.frames = 100});
    const ExchangedFilm first;
    for (const auto& [command, param] : {std::pair(u"loop", u"2"), std::pair(u"seek_list", u"0")}) {
        const EndlessOpening hung;
        first.To(film);
        OnePass list;
        list.Set("rate_control", "1");
        list.Add(first.path, Pictures(0, 4));
        list.Add(film, Pictures(50, 54));
        ASSERT_EQ(list.playlist->PlaylistCommandAdd(command, param), S_OK);
        list.Add("red");    // open in its place
        // The name is exchanged while the second film plays, when the first is closed. Both
        // commands lead back to it, so its next opening is the endless one.
        AtPicture(list, 52, [&] { first.To(hung.path); });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitUntil([](auto& entries) { return entries.back().number == 54; });
        // The list is expected to go on giving frames, each with the last picture 54, while the
        // film opens elsewhere. A step that opened it under the locks would give none, and this
        // wait wouldn't end.
        list.record.WaitForFrames(list.record.Frames().size() + 20);
        EXPECT_EQ(list.record.Frames().back().number, 54);
    }
}

TEST(HungDisk, HoldsUpNoListThatHasWaitedForSuchACommand) {
    const std::string film = MakeClip({.frames = 100});
    const ExchangedFilm first;
    const struct {
        const char* name;
        void (*end)(ScheduledList&, IZItem&);
    } kEnds[] = {
        {"by the clock", [](ScheduledList& list, IZItem&) { list.SetClock("13:00:00"); }},
        {"by a client who takes its time away",
         [](auto&, IZItem& command) { command.ItemStartTimeSet(nullptr, eZST_Off); }},
        {"by a client who starts it", [](auto&, IZItem& command) { command.FilePlayStart(); }},
    };
    for (const bool stops : {false, true})
        for (const auto& [name, end] : kEnds) {
            SCOPED_TRACE(std::string(name) + (stops ? ", over the background" : ""));
            const EndlessOpening hung;
            first.To(film);
            ScheduledList list;
            list.Set("rate_control", "1");
            list.Set("object::schedule_waitstart", stops ? "stop" : "pause-out");
            ASSERT_EQ(list.playlist->PlaylistBackgroundSet(nullptr, u"red", nullptr, nullptr), S_OK);
            const ComPtr<IZItem> opened = list.Add(first.path, "out=0.2");
            list.Add(film, "in=2 out=2.2");
            ComPtr<IZItem> command;
            ASSERT_EQ(list.playlist->PlaylistCommandAdd(u"loop", u"2", nullptr, nullptr, command.Put()), S_OK);
            list.StartAt(command, "13:00:00");
            list.Add("blue");
            ASSERT_EQ(list.Start(), S_OK);
            list.WaitForState(stops ? eZS_Stopped : eZS_Paused);
            WaitUntil([&] {
                // It starts as running, so that a query that fails doesn't pass for closed. Only a
                // closed film has to be opened again by the command, and only then may the link be
                // exchanged.
                eZState state = eZS_Running;
                return SUCCEEDED(opened->FileStateGet(&state, nullptr)) && state == eZS_Closed;
            });
            first.To(hung.path);
            // Ending the wait may itself take long, so it runs in a thread. That one is joined at
            // the end of the round, before the list goes, and the stop below is what lets it
            // finish.
            std::jthread client([&] { end(list, *command.Get()); });
            WaitUntil([&] { return hung.Server() > 0; });
            list.record.WaitForFrames(list.record.Frames().size() + 20);
            double time = 0;
            // The position is asked for while the film opens. If the step held the list's locks,
            // this call would be stuck behind it, and so would the stop.
            EXPECT_EQ(list.playlist->PlaylistPosGet(nullptr, nullptr, nullptr, &time), S_OK);
            const auto stopped = std::chrono::steady_clock::now();
            list.file->FilePlayStop(0);    // ends the wait
            EXPECT_LT(std::chrono::steady_clock::now() - stopped, std::chrono::seconds(5));
        }
}

// It is passed over, or removed while it opens.
TEST(HungDisk, CostsNoListTheCommandThatLeadsToItAtItsTime) {
    const std::string picture =
        MakeClip({.name = "hung.png", .frames = 1, .firstNumber = 200, .video = "-c:v png", .soundSeconds = 0});
    for (const bool isRemoved : {false, true}) {
        SCOPED_TRACE(isRemoved);
        ScheduledPass list;
        list.Set("object::schedule_waitstart", "pause-out");
        // Two ways out of the wait: a limit of 300 ms that passes over the picture, or an hour
        // that only its removal can end.
        const std::string limits = isRemoved ? "3600000" : "300";
        const ComPtr<IZItem> film =
            list.Add(picture, "duration=0.2 open_file.max_wait=3600000 read_file.max_wait=" + limits);
        list.AddPictures(0, 5);
        ComPtr<IZItem> command;
        ASSERT_EQ(list.playlist->PlaylistCommandAdd(u"seek_list", u"0", nullptr, nullptr, command.Put()), S_OK);
        list.StartAt(command, "13:00:00");
        list.AddPictures(20, 25);
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForState(eZS_Paused);
        // The command has to find the picture closed. Were it still open from its first turn, the
        // list could show it without asking the disk, and nothing would hang.
        WaitUntil([&] { return CCoZItem::Of(film.Get())->Phase() == ePP_Closed; });
        hangs = true;
        asked = 0;
        list.SetClock("13:00:00");
        WaitUntil([] { return asked > 0; });
        if (isRemoved) {
            EXPECT_EQ(list.playlist->PlaylistRemove(film.Get()), S_OK);
        }
        list.record.WaitForEvent("EOL");
        hangs = false;
        hangs.notify_all();
        // The command takes the list back to index 0. The picture there is lost, so 0-4 follows at
        // once a second time, and then 20-24: the command, having had its time, doesn't send the
        // list back again.
        EXPECT_EQ(list.Pictures(), "200 0-4 0-4 20-24");
    }
}

// What follows the film on air has a good disk. The client's call gets its film all the same.
TEST(HungDisk, UnderAFilmThatAClientSendsTheListToHoldsUpNoOther) {
    const HealthyDisk healthy;
    const std::string picture =
        MakeClip({.name = "hung.png", .frames = 1, .firstNumber = 200, .video = "-c:v png", .soundSeconds = 0});
    const auto toPosition = [](OnePass& list, IZItem&) { return list.playlist->PlaylistPosSet(2, 0, 0); };
    const struct {
        std::string end;    // of the film on air
        // Three calls that a client can send the list with: a position in the list, the item's own
        // start, and a position in the item. The first is also tried with a timed halt behind the
        // film on air.
        std::function<HRESULT(OnePass&, IZItem&)> send;
    } kCases[] = {{"", toPosition},
                  {"pause_out", toPosition},
                  {"stop_out", toPosition},
                  {"", [](OnePass&, IZItem& hung) { return hung.FilePlayStart(); }},
                  {"", [](OnePass&, IZItem& hung) { return hung.FilePosSet(0, 0); }}};
    for (const auto& [end, send] : kCases) {
        SCOPED_TRACE(&send - &kCases[0].send);
        OnePass list;
        list.Set("rate_control", "1");
        list.Set("object::file.check_at_add", "false");
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 24));
        if (!end.empty()) film.As<IZProps>()->PropsSet(BStr(end), u"0.2");
        const ComPtr<IZItem> next = list.Add(LongFilm(), Pictures(100, 199));
        const ComPtr<IZItem> hung = list.Add(picture, "duration=0.04 open_file.max_wait=8000");
        auto phase = [](const ComPtr<IZItem>& item) { return CCoZItem::Of(item.Get())->Phase(); };
        std::future<HRESULT> sent;
        list.listener->onFrame = [&](const Record::Entry& frame) {
            if (frame.number != 5 || sent.valid()) return;
            // While the next one takes long to open, so does this one, which is closed again then.
            while (phase(next) != ePP_Running || phase(hung) != ePP_Closed) std::this_thread::yield();
            hangs = true;
            const int before = asked;
            sent = std::async(std::launch::async, [&] { return send(list, *hung.Get()); });
            while (asked == before) std::this_thread::yield();
        };
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitUntil([](auto& entries) {
            return std::ranges::any_of(entries, [](auto& entry) { return entry.number == 110; });
        });
        hangs = false;
        hangs.notify_all();
        EXPECT_EQ(sent.get(), S_OK);
        list.record.WaitForEvent("EOL");
        // The film on air ends and the next one plays until the disk is back, at picture 110 or
        // later. It is then left at once for 200, before its own end at 199.
        EXPECT_THAT(list.Runs(), testing::MatchesRegex("0-24 100-1[1-8][0-9]( 200)+"));
    }
}

// The pause or stop behind what has ended meanwhile isn't meant for it.
TEST(HungDisk, UnderAFilmThatAClientSendsTheListToLetsNoHaltOnTheWayHoldThatUp) {
    const HealthyDisk healthy;
    const std::string picture =
        MakeClip({.name = "hung.png", .frames = 1, .firstNumber = 200, .video = "-c:v png", .soundSeconds = 0});
    for (const std::string halt : {"pause", "stop"}) {
        SCOPED_TRACE(halt);
        OnePass list;
        list.Set("rate_control", "1");
        list.Set("object::file.check_at_add", "false");
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 24));
        // Nine seconds, so the halt would still be on when the disk answers. The event "start
        // pause-done" or "start stop-done" would show that the list had waited for its end.
        film.As<IZProps>()->PropsSet(BStr(halt + "_out"), u"9");
        list.Add(LongFilm(), Pictures(100, 124));
        list.Add(picture, "duration=0.2 open_file.max_wait=8000");
        std::future<HRESULT> sent;
        list.listener->onFrame = [&](const Record::Entry& frame) {
            if (frame.number != 5 || sent.valid()) return;
            sent = std::async(std::launch::async, [&] { return list.playlist->PlaylistPosSet(2, 0, 0); });
        };
        hangs = true;    // it may be opened ahead, to stand in for a film that takes long
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent(halt + " 9.000");
        hangs = false;
        hangs.notify_all();
        EXPECT_EQ(sent.get(), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Runs(), testing::MatchesRegex("0-24 .*200( 200)+"));
        EXPECT_THAT(list.record.Events(), testing::Not(testing::Contains("start " + halt + "-done")));
    }
}

// Also when what is on air ends meanwhile, and that film would be next.
TEST(HungDisk, HoldsBackAFilmWhoseBreakHasTheSameTime) {
    const std::string clip = MakeClip({.frames = 250});
    // After picture 2 the disk hangs for 25 frames or more. A film up to 14 ends within that time,
    // one up to 90 is still on air, and in both cases the advert has to come before 100-104.
    for (const int last : {14, 90}) {
        SCOPED_TRACE(last);
        const ExchangedFilm advert("hung.ts");
        advert.To(clip);
        ScheduledPass list;
        list.Add(clip, Pictures(0, last));
        const ComPtr<IZItem> film = list.Add(clip, Pictures(100, 104));
        list.StartAt(film, "13:00:00");
        ComPtr<IZItem> item;
        film.As<IZBreaks>()->BreaksAdd(0, nullptr, BStr(advert.path), BStr(Pictures(200, 204)), item.Put());
        list.StartAt(item, "13:00:00");
        list.Set("object::schedule_waitstart", "pause-out");
        hangs = true;
        // Set to zero after hangs, so the look that the test waits for is one that is blocked.
        asked = 0;
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(2);
        list.SetClock("13:00:00");
        WaitUntil([] { return asked > 0; });
        list.record.WaitForFrames(list.record.Frames().size() + 25);
        hangs = false;
        hangs.notify_all();
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Pictures(), testing::MatchesRegex("0-[0-9]+ 200-204 100-104"));
    }
}

TEST(HungDisk, HoldsUpNoListThatIsSentToItsEndToPlayBackwards) {
    const EndlessOpening hung;
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::file.check_at_add", "false");
    list.Set("object::reverse.init_next", "false");
    list.Add("red", "duration=60");
    list.Add("green", "duration=60");
    list.Add("blue", "duration=60");
    list.Add(hung.path, "open_file.max_wait=3600000");
    ASSERT_EQ(list.Start(), S_OK);
    ASSERT_EQ(list.playlist->PlaylistPosSet(1, 30, 0), S_OK);
    list.file->FileRateSet(-1);
    // Going to the end means the last item, which never opens. The call waits in its own thread,
    // and the position set below has to release it, or the join at the end of the test would take
    // an hour.
    std::jthread client([&] { list.file->FilePosSet(-1, 0); });
    WaitUntil([&] { return hung.Server() > 0; });
    EXPECT_EQ(list.playlist->PlaylistPosSet(1, 10, 0), S_OK);    // ends the wait
}

// Each way leads a step to a film that no wait before it has opened. What can play is on air again as soon as a client
// asks for it.
TEST(HungDisk, HoldsUpNoClientWhenAStepFindsItClosed) {
    // It holds only references, to what the loop below owns. The object itself is gone when lead
    // returns, so the picture handler that runs later takes a copy of it rather than a reference.
    struct Case {
        OnePass& list;
        const std::string& film;
        const ExchangedFilm& late;
        const EndlessOpening& hung;
    };
    static constexpr const char* kPatient = "out=0.2 open_file.max_wait=3600000 read_file.max_wait=3600000";
    const struct {
        const char* name;
        void (*lead)(const Case&);
    } kWays[] = {
        {"a break command at an item's end",
         [](const Case& c) {
             c.list.Add(c.late.path, "in=2 out=2.2 open_file.max_wait=3600000");
             const ComPtr<IZItem> last = c.list.Add(c.film, Pictures(0, 4));
             c.list.Add("blue");    // open in its place
             EXPECT_EQ(last.As<IZBreaks>()->BreaksCommandAdd(0.2, u"seek_list", u"0", nullptr, nullptr), S_OK);
             AtPicture(c.list, 2, [c] { c.late.To(c.hung.path); });
             EXPECT_EQ(c.list.Start(), S_OK);
         }},
        {"a synchronous handler",
         [](const Case& c) {
             c.list.Add(c.film, Pictures(0, 4));
             c.list.Add(c.film, Pictures(50, 99));
             c.list.Add(c.hung.path, kPatient);
             // The position is set from within the handler, so the list is in the middle of a step
             // when it learns that the closed film is wanted.
             c.list.listener->onEvent = [list = c.list.playlist.Get(), count = 0](const std::string& event) mutable {
                 if (event == "switch to" && ++count == 2) list->PlaylistPosSet(2, 0, 0);
             };
             EXPECT_EQ(c.list.Start(), S_OK);
         }},
        {"a background that a client has closed",
         [](const Case& c) {
             ComPtr<IZItem> background;
             c.list.playlist->PlaylistBackgroundSet(nullptr, BStr(c.late.path), BStr(kPatient), background.Put());
             c.list.Add(c.film, "loop=true");
             EXPECT_EQ(c.list.Start(), S_OK);
             c.list.record.WaitForFrames(5);
             c.late.To(c.hung.path);
             EXPECT_EQ(background.As<IZObject>()->ObjectClose(), S_OK);
             EXPECT_EQ(c.list.file->FilePlayStop(0), S_OK);
         }},
        {"a nested list that turns round at its end",
         [](const Case& c) {
             const auto nested = c.list.Add(c.late.path, "playlist").As<IZPlaylist>();
             ComPtr<IZItem> film;
             EXPECT_EQ(nested->PlaylistGetByIndex(0, nullptr, nullptr, film.Put()), S_OK);
             hangs = true;
             c.list.Add("/hung/photo.png", kPatient);
             EXPECT_EQ(c.list.Start(), S_OK);
             // The film has 100 frames, so with 120 its last picture already stands, because the
             // photo behind it hangs. Closed and exchanged now, the film is out of reach when the
             // list turns back to it.
             c.list.record.WaitForFrames(120);
             c.late.To(c.hung.path);
             EXPECT_EQ(film.As<IZObject>()->ObjectClose(), S_OK);
             EXPECT_EQ(c.list.file->FileRateSet(-1), S_OK);
         }},
    };
    const std::string film = MakeClip({.frames = 100});
    const HealthyDisk disk;
    for (const auto& [name, lead] : kWays) {
        SCOPED_TRACE(name);
        const EndlessOpening hung;
        const ExchangedFilm late;
        late.To(film);
        OnePass list;
        list.Set("rate_control", "1");
        list.Set("object::file.check_at_add", "false");
        std::jthread client([&] { lead({list, film, late, hung}); });
        WaitUntil([&] { return hung.Server() > 0; });
        // The client's call may still be under way, and adding an item has to return all the same.
        // The check below makes sure that it didn't just wait for the opening to end.
        const ComPtr<IZItem> other = list.Add("red", "duration=60");
        EXPECT_GT(hung.Server(), 0);    // the disk hasn't answered yet
        client.join();
        // The ways add different numbers of items, so the place of red, which was added last, is
        // worked out from the count.
        int32_t count = 0;
        list.playlist->PlaylistGetCount(&count, nullptr);
        EXPECT_EQ(list.playlist->PlaylistPosSet(count - 1, 0, 0), S_OK);
        EXPECT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(list.record.Frames().size() + 20);
        EXPECT_EQ(list.Index(), count - 1);
        hangs = false;
        hangs.notify_all();
    }
}

// Nothing of it is lost. If it can't be opened after all, the list goes on behind it.
TEST(HungDisk, WhatAStepFindsClosedPlaysAsSoonAsItOpens) {
    const HealthyDisk disk;
    const std::string picture =
        MakeClip({.name = "hung.png", .frames = 1, .firstNumber = 100, .video = "-c:v png", .soundSeconds = 0});
    const std::pair<std::string, const char*> cases[] = {{picture, "0-4 100 100 100 100 100 100 20-24"},
                                                         {"/hung/photo.png", "0-4 20-24"}};
    for (const auto& [path, runs] : cases) {
        OnePass list;
        list.Set("rate_control", "1");
        list.Set("object::file.check_at_add", "false");
        list.Add(MakeClip({.frames = 5}));
        list.Add("blue", "duration=60");
        list.Add(path, "duration=0.2 open_file.max_wait=3600000");
        list.Add(MakeClip({.frames = 5, .firstNumber = 20}));
        list.listener->onEvent = [&, switches = 0](const std::string& event) mutable {
            if (event == "switch to" && ++switches == 2) list.playlist->PlaylistPosSet(2, 0, 0);
        };
        hangs = true;
        ASSERT_EQ(list.Start(), S_OK);
        // The disk stays silent for 40 frames, so the step has long found the item closed. What
        // follows must begin with its first picture, not with where it would be by now.
        list.record.WaitForFrames(40);
        hangs = false;
        hangs.notify_all();
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Runs(), runs);
        const auto events = list.record.Events();
        const auto failures =
            std::ranges::count_if(events, [](auto& event) { return event.starts_with("openfailed"); });
        // The picture exists and opens as soon as the disk answers. The photo's path doesn't, so
        // its opening fails at that moment, is told once, and the list goes on to 20-24.
        EXPECT_EQ(failures, path != picture);
    }
}

TEST(HungDisk, WhatOpensLateCutsNothingOnceItsTimeHasMovedOrItIsSkipped) {
    const std::string film = MakeClip({.name = "hung.mp4", .firstNumber = 100});
    for (const bool isSkipped : {false, true}) {
        SCOPED_TRACE(isSkipped);
        ScheduledList list;
        list.Set("rate_control", "1");
        list.Set("object::file.check_at_add", "false");
        list.AddPictures(0, 50);
        list.Add("red");
        const ComPtr<IZItem> late = list.Add(film, "open_file.max_wait=3600000");
        list.StartAt(late, "13:00:00");
        ASSERT_EQ(list.Start(), S_OK);
        list.WaitForPicture(2);
        hangs = true;
        list.SetClock("13:00:00");
        // The scheduler counts a run when it has acted on the start time. Only then is the film on
        // its way, and skipping it or moving its time has to call that back.
        WaitUntil([&] {
            int32_t runs = 0;
            return SUCCEEDED(list.scheduler->SchedulerStatGet(late.Get(), nullptr, &runs)) && runs > 0;
        });
        if (isSkipped)
            late.As<IZProps>()->PropsSet(u"skip", u"true");
        else
            list.StartAt(late, "14:00:00");
        hangs = false;
        hangs.notify_all();
        list.WaitForPicture(49);
        // The film opens when its start is no longer wanted. One that still cut in would end the
        // run before 49 or add pictures from 100 on.
        EXPECT_EQ(list.Pictures(), "0-49");
    }
}

// Its last picture stands until the next item opens. With a break there that one stands, and comes again.
TEST(HungDisk, LetsANestedListTurnRoundBeforeIt) {
    const std::string clip = MakeClip({.frames = 10}), other = MakeClip({.frames = 3, .firstNumber = 20});
    for (const bool hasBreak : {false, true}) {
        SCOPED_TRACE(hasBreak);
        OnePass list;
        list.Set("rate_control", "1");
        list.Set("object::file.check_at_add", "false");
        const ComPtr<IZPlaylist> nested = list.Add(clip, "playlist").As<IZPlaylist>();
        ComPtr<IZItem> film;
        ASSERT_EQ(nested->PlaylistGetByIndex(0, nullptr, nullptr, film.Put()), S_OK);
        if (hasBreak) {
            // 0.4 s is ten pictures, exactly the length of the clip, so the break lies at its end
            // and its last picture, 22, is the one that stands.
            ASSERT_EQ(film.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(other), nullptr, nullptr), S_OK);
        }
        list.Add("/hung/photo.png", "open_file.max_wait=3600000");
        hangs = true;
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(20);
        EXPECT_EQ(list.file->FileRateSet(-1), S_OK);
        list.record.WaitForEvent("EOL");
        hangs = false;
        hangs.notify_all();
        const std::string runs = list.Runs();
        // Picture 9 is on air already when the list turns round, so the way back begins with 8.
        // With the break 22 comes again, followed by 21 and 20, and then by the whole clip from 9.
        EXPECT_TRUE(runs.ends_with(hasBreak ? " 22-20 9-0" : " 8-0")) << runs;
    }
}

TEST(HungDisk, AFilmThatOpensLateAtItsTimeHoldsUpNoOther) {
    ScheduledList list;
    list.Set("loop", "false");
    list.Set("object::file.check_at_add", "false");
    list.Set("rate_control", "1");
    for (int i = 0; i < 2; ++i) list.Add("red", "out=100");
    list.StartAt(list.Add("/hung/film.mp4", "open_file.max_wait=60000"), "13:00:00");
    list.StartAt(list.AddPictures(10, 30), "13:00:01");
    list.Task("13:00:01", "task");
    ASSERT_EQ(list.Start(), S_OK);
    hangs = true;
    // Half a second before the hung film's time and one and a half before that of the next, so
    // both times pass on the running clock. The first film may take a minute to open, and neither
    // the second nor the task may wait for it.
    list.SetClock("12:59:59.500");
    list.record.WaitForEvent("task");
    list.WaitForPicture(20);
    hangs = false;
    hangs.notify_all();
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.Pictures(), "10-29");
    // An event with its name would mean that the list had gone to the hung film, or reported on
    // it, although the later one had taken its place.
    EXPECT_THAT(list.record.Events(), testing::Not(testing::Contains(testing::HasSubstr("film.mp4"))));
}

// It is being tried again as its time comes: while another film plays, or while the list waits for that time.
TEST(HungDisk, HoldsUpNoListAtTheStartTimeOfAFilmThatHasTimedOut) {
    for (const bool waits : {false, true}) {
        SCOPED_TRACE(waits);
        ScheduledPass list;
        list.Set("object::file.check_at_add", "false");
        list.AddPictures(0, 125);
        hangs = true;
        const ComPtr<IZItem> film =
            list.Add("/hung/photo.png", "duration=0.2 open_file.max_wait=300 read_file.max_wait=3000");
        list.StartAt(film, "13:00:00");
        list.AddPictures(200, 205);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("openfailed 0x800705B4");
        // The first tries fail after 300 ms. From here on a try may last an hour, so one is sure
        // to be under way when the start time comes.
        film.As<IZProps>()->PropsSet(u"file::open_file.max_wait", u"3600000");
        list.WaitForPicture(100);    // the last try begins two seconds before the end
        if (waits) {
            // The frozen clock keeps the time just short of 13:00, so the film on air ends first
            // and the list pauses to wait. In the other round the time comes while it still plays.
            list.FreezeClock("12:59:59.700");
            list.WaitForState(eZS_Paused);
        }
        list.SetClock("13:00:00");
        list.record.WaitForEvent("EOL");
        hangs = false;
        hangs.notify_all();
        EXPECT_EQ(list.Pictures(), "0-124 200-204");
    }
}

// Which is ahead of its turn, and still opens the film.
TEST(HungDisk, WithTheFilmOfTheNextItemHoldsUpNoOtherTargetForThat) {
    const std::string other = MakeClip({.frames = 5, .firstNumber = 100});    // which may take longer than the film
    for (const char* params : {"", "change_type=break"}) {
        SCOPED_TRACE(params);
        OnePass list;
        list.Set("object::file.check_at_add", "false");
        list.Set("rate_control", "1");
        list.Add(MakeClip({.frames = 50}));
        hangs = true;
        const ComPtr<IZItem> next = list.Add("/hung/photo.png", "duration=0.2 open_file.max_wait=3600000");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(25);
        // At frame 25 of 50 the item is next and its opening is blocked. The new target has to
        // replace that opening without waiting for it, with the plain change as well as with a
        // break.
        EXPECT_EQ(next.As<IZFile>()->FileNameSet(BStr(other), BStr(params)), S_OK);
        list.record.WaitUntil([](auto& entries) { return entries.back().number == 104; });
        hangs = false;
        hangs.notify_all();
        EXPECT_EQ(list.Runs(), "0-49 100-104");
    }
}
