// Servers that die or hang while their films play.
#include <dlfcn.h>
#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <latch>
#include <numeric>
#include <set>
#include <thread>

#include "fileobject/CCoZFile.h"
#include "fileobject/LostReader.h"
#include "fileobject/ReopenPlaces.h"
#include "formats/VideoFormats.h"
#include "tests/decoder/StreamServer.h"
#include "tests/server/ServerTools.h"

// How many of the next thread starts in this process are to fail. A test sets it and the function
// below counts it down.
static std::atomic<int> threadsRefused{0};
// Stands in for the library's function in the whole process, as the program's own exported symbol
// is found first; RTLD_NEXT leads on to the library's one. EAGAIN is the error for too few
// resources, on which std::thread throws.
extern "C" __attribute__((visibility("default"))) int pthread_create(pthread_t* thread, const pthread_attr_t* how,
                                                                     void* (*run)(void*), void* argument) noexcept {
    static const auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    // Two threads may both see 1. The first takes 1 and is refused; the second takes 0 and starts
    // as usual, leaving -1. The first comparison keeps later starts from counting further down.
    return threadsRefused > 0 && threadsRefused-- > 0 ? EAGAIN : create(thread, how, run, argument);
}

namespace nolvaret {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using Names = std::vector<std::string>;

// The pictures in their order, each once however often it came in a row.
std::vector<int> Shown(const Record& record) {
    std::vector<int> numbers = Numbers(record);
    // Drops repeats that stand side by side: 5 5 6 5 becomes 5 6 5, so a jump back stays visible.
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    return numbers;
}

// Both ends are included, and it counts down where `to` is lower: Count(99, 0) gives 100 numbers.
std::vector<int> Count(int from, int to) {
    std::vector<int> numbers(size_t(std::abs(to - from) + 1));
    for (size_t i = 0; i < numbers.size(); ++i) numbers[i] = from + int(i) * (to < from ? -1 : 1);
    return numbers;
}

// Cuts off the 10 characters of the prefix: "watch-dog update" becomes "update".
Names WatchDogEvents(const Record& record) {
    Names events;
    for (const std::string& event : record.Events())
        if (event.starts_with("watch-dog ")) events.push_back(event.substr(10));
    return events;
}

// Calls `act` from inside the delivery of that picture, the first time that it comes.
void At(TestFile& player, int number, std::function<void()> act) {
    // The handler set before is kept and called after `act`, and its result is returned, so
    // several calls of At add up. Assigning onFrame afterwards would drop them, so a test with a
    // handler of its own sets that first.
    player.owner->onFrame = [number, act, before = player.owner->onFrame, isDue = true](auto& frame) mutable {
        if (frame.number == number && std::exchange(isDue, false)) act();
        return before ? before(frame) : S_OK;
    };
}

// Whoever holds this lock holds up the repair of the object, by which a test chooses the moment
// for it. The cast needs an object that is a CCoZFile.
CRWSynchroLiteRW& ObjectLockOf(TestFile& player) { return static_cast<CCoZFile*>(player.object.Get())->ObjectLock(); }

void PointTo(const std::string& link, const std::string& target) {
    // create_symlink fails on a name that exists, such as the empty file that MakeFile has left
    // there.
    std::filesystem::remove(link);
    std::filesystem::create_symlink(target, link);
}

TEST(ReopenPlaces, JumpFurtherWhileTheDecoderDiesAtOnePlace) {
    ReopenPlaces places;
    // The first death gives the same place again, further ones near it jumps of 1, 2, 4 and 8
    // seconds: 8, 9, 11, 15, 23. After that there is no place left. 3.5 is half a second past the
    // place 3 and counts as the same trouble; 8 is 1.52 s past 6.48 and starts afresh. Backwards
    // the jumps go down: 23, 21, 19.
    const struct {
        double position, direction;
        std::optional<double> want;
    } steps[] = {{3, 1, 3},   {3.5, 1, 4.5}, {4.48, 1, 6.48}, {8, 1, 8},    {8, 1, 9},    {9, 1, 11},  {11, 1, 15},
                 {15, 1, 23}, {23, 1, {}},   {23, -1, 23},    {22, -1, 21}, {21, -1, 19}, {50, -1, 50}};
    for (auto& step : steps) EXPECT_EQ(places.After(step.position, step.direction), step.want) << step.position;

    // Half a second of playing doesn't clear the place, so the next death at 50 jumps to 51.
    // Playing on to 53 clears it, so 51 is given back as it is.
    places.Plays(50.5);
    EXPECT_EQ(places.After(50, 1), 51);
    places.Plays(53);    // a place that it has got over may come again in its next pass
    EXPECT_EQ(places.After(51, 1), 51);

    // While an item waits, nine deaths leave its place alone and the tenth moves it by a second.
    for (int i = 0; i < 9; ++i) EXPECT_EQ(places.AfterWaiting(100, 1), 100) << i;
    EXPECT_EQ(places.AfterWaiting(100, 1), 101);    // or a waiting item would cost a server at every check
}

TEST(LostReader, GoesOnUnlessSomethingElseCanPlayOrThePictureOfAPauseWouldChange) {
    using enum LostReader::Remedy;
    // Each case sets the flags that matter and leaves the others at their defaults. In a pause
    // (`stands`) a reader that opens goes on if the same picture returns, but a feed waits for the
    // end of the pause even then. A list takes over when it has others (canBeLeft), when the item
    // isn't on yet (awaitsTurn), or when the disk is late; an unreadable disk is enough by itself.
    const struct {
        const char* what;
        LostReader reader;
        LostReader::Remedy remedy;
    } cases[] = {
        {"opens again", {.isOpen = true, .isShownAgain = true}, GoOn},
        {"further on", {.isOpen = true}, GoOn},
        {"ends before that", {.isOpen = true, .isBehindEnd = true}, End},
        {"doesn't open, alone", {}, ShowRed},
        {"the same in a list", {.isInList = true}, ShowRed},
        {"which has others", {.isInList = true, .canBeLeft = true}, LeaveToList},
        {"before its turn", {.isInList = true, .awaitsTurn = true}, LeaveToList},
        {"disk is late, alone", {.isLate = true}, ShowRed},
        {"the same in a list", {.isLate = true, .isInList = true}, LeaveToList},
        {"disk gives errors", {.isUnreadable = true}, LeaveToList},
        {"kills each server", {.isOpen = true, .hasPlace = false}, ShowRed},
        {"the same with others", {.isOpen = true, .hasPlace = false, .isInList = true, .canBeLeft = true}, LeaveToList},
        {"in a pause", {.isOpen = true, .isShownAgain = true, .stands = true}, GoOn},
        {"further on in one", {.isOpen = true, .stands = true}, AwaitEndOfPause},
        {"a feed in one", {.isOpen = true, .isStream = true, .isShownAgain = true, .stands = true}, AwaitEndOfPause},
        {"doesn't open in one", {.stands = true}, TryAgain},
    };
    for (const auto& [what, reader, remedy] : cases) EXPECT_EQ(reader.Find(), remedy) << what;
}

TEST(WatchDog, TheFilmGoesOnBehindItsLastPictureAfterACrashAndAfterAHang) {
    const std::string film = MakeClip({});
    // With SIGCHLD ignored the kernel removes dead children by itself and leaves no exit status to
    // fetch, so deaths must be noticed without one. It is restored at the end because it holds for
    // the whole process.
    const auto before = std::signal(SIGCHLD, SIG_IGN);
    for (double rate : {1.0, -1.0}) {
        TestFile player;
        player.Load(film);
        player.file->FileRateSet(rate);
        player.file->FilePosSet(-1, 0);
        pid_t killed = 0, stopped = 0;
        At(player, rate > 0 ? 10 : 95, [&] { killed = KillServer(player.object.Get()); });
        if (rate > 0)
            At(player, 70, [&] {
                // Lowered just before the hang, so that nothing slow before it is taken for one.
                // The handler below raises it again at the second failure.
                player.Set("object::watch_dog.lock_maxtime", "2000");
                stopped = SignalServer(player.object.Get(), SIGSTOP);
            });
        player.listener->onEvent = [&, failures = 0](const std::string& event) mutable {
            if (event == "watch-dog error-access" && ++failures == 2)    // its successor may be slow
                player.Set("object::watch_dog.lock_maxtime", "60000");
        };
        player.Play();
        player.record.WaitForEvent("EOF stop");
        player.record.WaitForEvent("watch-dog update", rate > 0 ? 2 : 1);
        // Numbers and not Shown: no picture may be missing, repeated or out of order.
        EXPECT_EQ(Numbers(player.record), rate > 0 ? Count(0, 99) : Count(99, 0));
        EXPECT_EQ(WatchDogEvents(player.record), (rate > 0 ? Names{"error-access", "update", "error-access", "update"}
                                                           : Names{"error-access", "update"}));
        EXPECT_THAT(ServerOf(player.object.Get()), testing::Not(testing::AnyOf(0, killed, stopped)));
        // A stopped process can't end by itself, so it must have been killed. In the backward
        // round `stopped` is still 0, and as there is no /proc/0 this returns at once.
        WaitUntil([&] { return ProcessState(stopped) == 0; });
    }
    std::signal(SIGCHLD, before);
}

TEST(WatchDog, MendsAPausedFilmWhichStaysPausedAndTakesPositionsMeanwhile) {
    TestFile player(TestFile::Client);
    player.Set("active_frc", "0");
    player.Load(MakeClip({}), "in=1");
    player.file->FilePlayPause(0);
    player.record.WaitForFrames(1);
    const pid_t killed = KillServer(player.object.Get());
    player.record.WaitForEvent("watch-dog update");
    WaitUntil([&] { return ServerOf(player.object.Get()) != 0; });
    EXPECT_NE(ServerOf(player.object.Get()), killed);

    {
        // The lock holds the repair back until the new position is in, so the film has to come
        // back at 3 s, picture 75, and not at its old place.
        LockGuard notMendedYet(ObjectLockOf(player), "test");
        KillServer(player.object.Get());
        EXPECT_EQ(player.file->FilePosSet(3, 0), S_OK);
    }
    player.record.WaitUntil([](auto& entries) { return entries.back().number == 75; });
    EXPECT_EQ(player.State(), eZS_Paused);
    EXPECT_THAT(Shown(player.record), ElementsAre(25, 75));
    player.file->FilePlayStart();
    player.record.WaitForEvent("EOF stop");
    // Picture 25 from the pause, then 75 to 99.
    EXPECT_EQ(Shown(player.record).size(), 26);
}

// News that it gets then still come before its film.
TEST(WatchDog, TheNextItemIsMendedBeforeItsTurn) {
    for (const bool hasNews : {false, true}) {
        TestList list;
        list.Set("loop", "false");
        list.Add(MakeClip({}));
        ComPtr<IZItem> second = list.Add(MakeClip({.frames = 50}), "in=0.4");
        Record heard;
        second.As<IZObject>()->ObjectCallbackSet(ComPtr<Listener>::Attach(new Listener(heard)).Get(), 0);
        std::latch isMended{1};
        list.listener->onFrame = [&](const Record::Entry& frame) {
            // Keeps the first film from ending before the second is mended. The second has no
            // picture 60, so it isn't held.
            if (frame.number == 60) isMended.wait();
        };
        list.Start();
        WaitUntil([&] { return ServerOf(list.object.Get(), "object::zserver_pid.next") != 0; });
        ComPtr<IZFrame> first;
        // Makes sure that the item is open and has given a picture before its server is killed.
        second.As<IZObject>()->ObjectFrameGet(first.Put(), u"max_wait=60000");
        KillServer(list.object.Get(), "object::zserver_pid.next");
        heard.WaitForEvent("watch-dog update");
        WaitUntil([&] { return ServerOf(second.Get()) != 0; });
        if (hasNews) {
            EXPECT_EQ(second.As<IZFile>()->FileNameSet(BStr(MakeClip({})), u"change_type=break in=3.6"), S_OK);
        }
        isMended.count_down();
        list.record.WaitUntil([](auto& entries) {
            return std::any_of(entries.begin(), entries.end(),
                               [](auto& entry) { return entry.event.starts_with("EOL"); });
        });
        // The whole first film, the news from 3.6 s (90 to 99) if there is any, then the item from
        // 0.4 s (10 to 49).
        std::vector<int> want = Count(0, 99), shown = Numbers(list.record);
        for (int number : hasNews ? Count(90, 99) : std::vector<int>()) want.push_back(number);
        for (int number : Count(10, 49)) want.push_back(number);
        // Frames behind the end don't count. If too few came, zeros fill up the rest and the
        // comparison fails.
        shown.resize(want.size());
        EXPECT_THAT(shown, ElementsAreArray(want));
        EXPECT_THAT(WatchDogEvents(list.record), testing::IsEmpty());
    }
}

TEST(WatchDog, AFilmThatWaitsForItsTurnLosesNothingToRepeatedDeaths) {
    TestFile player;
    player.Load(MakeClip({}));
    player.file->FilePlayStart();
    pid_t killed = 0;
    for (int death = 0; death < 3; ++death) {
        WaitUntil([&] {
            // Waits for a server other than the one just killed and for two frames in the buffer,
            // so each dies after it has decoded something. The player is connected after the last
            // death, and the film must still begin at 0.
            const pid_t server = ServerOf(player.object.Get());
            return server != 0 && server != killed && std::atoi(player.Get("file::buffer.frames").c_str()) >= 2;
        });
        killed = KillServer(player.object.Get());
    }
    WaitUntil([&] { return testing::Value(ServerOf(player.object.Get()), testing::Not(testing::AnyOf(0, killed))); });
    player.Connect();
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(Numbers(player.record), Count(0, 99));
}

// One after the other, as each begins with that opening. `beforeLast` may end it.
void KillServersIn(EndlessOpening& opening, size_t count, const std::function<void()>& beforeLast) {
    // The pipe holds each server until it is killed here. With a count of 4, three deaths lead
    // back to the pipe; before the fourth kill `beforeLast` can point the link at the film, which
    // the fifth then opens. After the kill that might come too late.
    for (std::set<pid_t> killed; killed.size() < count;) {
        pid_t server = 0;
        WaitUntil([&] { return (server = opening.Server()) != 0 && killed.insert(server).second; });
        if (killed.size() == count) beforeLast();
        kill(server, SIGKILL);
    }
}

TEST(WatchDog, ServersThatDieInTheReopeningCostNoPicture) {
    EndlessOpening pipe;
    const std::string film = MakeClip({}), link = MakeFile("link.mp4", "");
    PointTo(link, film);
    TestFile player;
    player.Load(link, "open_file.max_wait=60000");
    At(player, 10, [&] {
        // The link is changed before the kill, or the new server might still open the film. The
        // descriptor of a held server leads to the pipe itself and not to the link, which is how
        // EndlessOpening finds it.
        PointTo(link, pipe.path);
        KillServer(player.object.Get());
    });
    player.Play();
    KillServersIn(pipe, 4, [&] { PointTo(link, film); });
    player.record.WaitForEvent("EOF stop");
    player.record.WaitForEvent("watch-dog update");
    EXPECT_EQ(Numbers(player.record), Count(0, 99));
    // Four more servers died in the opening, yet it is told as one failure and one repair.
    EXPECT_THAT(WatchDogEvents(player.record), ElementsAre("error-access", "update"));
}

TEST(WatchDog, ServersThatDieInTheOpeningOfWhatWaitsCostNothing) {
    EndlessOpening pipe;
    const std::string film = MakeClip({}), link = MakeFile("waits.mp4", "");
    PointTo(link, film);
    TestFile player;
    player.Load(link, "open_file.max_wait=60000");
    At(player, 30, [&] { player.Load(MakeClip({.frames = 50}), "in=1.4 change_type=break"); });
    // The news from 1.4 s is pictures 35 to 49, so 40 comes first in it, while the film waits
    // behind picture 30 with its server under `loop`.
    At(player, 40, [&] {
        PointTo(link, pipe.path);
        KillServer(player.object.Get(), "object::zserver_pid.loop");
    });
    player.Play();
    KillServersIn(pipe, 3, [&] { PointTo(link, film); });
    player.record.WaitForEvent("EOF stop");
    std::vector<int> want = Count(0, 30);
    for (const auto& part : {Count(35, 49), Count(31, 99)}) want.insert(want.end(), part.begin(), part.end());
    EXPECT_EQ(Numbers(player.record), want);
}

TEST(WatchDog, LeavesThePictureOfAPauseAloneThatItCantShowAgain) {
    const std::string film = MakeFile("held.mp4", ReadWholeFile(MakeClip({.frames = 250})));
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "held.ts", .frames = 250})), false);
    // A second connection gets pictures from 300 on, so the feed can't show its paused picture
    // again, and the 320 awaited below can't come from the first connection.
    sender.forLaterCallers = ReadWholeFile(MakeClip({.name = "later.ts", .frames = 250, .firstNumber = 300}));
    for (const bool isFeed : {false, true}) {
        TestFile player(TestFile::Client);
        player.Set("active_frc", "0");
        player.Load(isFeed ? sender.Url() : film);
        player.file->FilePlayPause(0);
        player.record.WaitForFrames(1);
        // Moved away before the kill, so that the new server finds no film. It comes back after 25
        // more frames of the pause, which must all show the same picture.
        if (!isFeed) std::filesystem::rename(film, film + ".away");
        const pid_t killed = KillServer(player.object.Get());
        player.record.WaitForEvent("watch-dog update");
        if (isFeed) WaitUntil([&] { return sender.Callers() >= 2; });
        player.record.WaitForFrames(player.record.Frames().size() + 25);
        if (!isFeed) std::filesystem::rename(film + ".away", film);
        EXPECT_EQ(Shown(player.record).size(), 1) << isFeed;
        player.file->FilePlayStart();
        player.record.WaitUntil([&](auto& entries) {
            return std::ranges::any_of(entries, [&](auto& entry) { return entry.number >= (isFeed ? 320 : 20); });
        });
        EXPECT_THAT(ServerOf(player.object.Get()), testing::Not(testing::AnyOf(0, killed)));
    }
}

TEST(WatchDog, AFilmComesBackThatCouldNotBeOpenedForAMoment) {
    const std::string film = MakeFile("away.mp4", ReadWholeFile(MakeClip({.frames = 250})));
    TestFile player;
    player.Load(film);
    // Set before At, which keeps it and calls it. The 10 ms a picture stretch the film to 2.5 s at
    // least, which leaves time for the file to come back.
    player.owner->onFrame = [](auto&) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return S_OK;
    };
    At(player, 10, [&] {
        std::filesystem::rename(film, film + ".away");
        KillServer(player.object.Get());
    });
    player.Play();
    player.record.WaitForEvent("watch-dog update-failed");
    std::filesystem::rename(film + ".away", film);
    player.record.WaitForEvent("EOF stop");
    const std::vector<int> numbers = Numbers(player.record);
    ASSERT_EQ(numbers.size(), 250);
    // The length stays 250, whatever was shown in the gap. Picture 10 was in delivery when the
    // server died, and by 200 the film must be back.
    for (int i : {10, 200, 249}) EXPECT_EQ(numbers[i], i);
}

TEST(WatchDog, AFilmGoesOnThatLostItsServerWhileThreadsWereShort) {
    for (const int refusals : {1, 12}) {    // 12: neither the film nor red can be opened for seconds
        TestFile player;
        player.Load(MakeClip({.frames = 250}));
        player.owner->onFrame = [](auto&) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            return S_OK;
        };
        At(player, 10, [&] {
            KillServer(player.object.Get());
            // Set once the server is dead, so that the refusals fall in the time of the repair.
            threadsRefused = refusals;
        });
        player.Play();
        player.record.WaitForEvent("EOF stop");
        // Every refusal has been used. The count may end below 0 where two threads met at it.
        EXPECT_LE(threadsRefused, 0);
        const std::vector<int> numbers = Numbers(player.record);
        ASSERT_EQ(numbers.size(), 250) << refusals;
        // After one refusal the film must be back by picture 30, after twelve by 200.
        for (int i : {10, refusals > 1 ? 200 : 30, 249}) EXPECT_EQ(numbers[i], i) << refusals;
    }
}

// Plays a list whose first film hangs at picture 20 and can't be opened again, as its link then
// leads to a pipe without data. The item must report the failure and the list go on with the
// second film, even where `repeats` has set the item's own loop.
static void ExpectLeft(bool repeats) {
    EndlessOpening pipe;
    const std::string link = MakeFile("hangs.mp4", "");
    PointTo(link, MakeClip({}));
    TestList list;
    list.Set("loop", "false");
    list.Set("object::background", "");    // whose frames may come behind the end
    ComPtr<IZItem> hangs = list.Add(link, "open_file.max_wait=600000 read_file.max_wait=100");
    hangs.As<IZProps>()->PropsSet(u"loop", repeats ? u"true" : u"false");
    list.Add(MakeClip({.frames = 50}), "in=0.4");
    Record heard;
    const auto listener = ComPtr<Listener>::Attach(new Listener(heard));
    hangs.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
    auto setHangLimit = [&](const char16_t* limit) {
        hangs.As<IZProps>()->PropsSet(u"object::watch_dog.lock_maxtime", limit);
    };
    listener->onEvent = [&](const std::string& event) {
        // Raised at the first report, so that the long wait at the pipe isn't taken for one more
        // hang.
        if (event == "watch-dog error-access") setHangLimit(u"600000");
    };
    AtPicture(list, 20, [&] {
        PointTo(link, pipe.path);
        setHangLimit(u"300");
        SignalServer(hangs.Get(), SIGSTOP);
    });
    list.Start();
    heard.WaitForEvent("watch-dog update-failed");
    list.record.WaitForEvent("EOL");
    const std::vector<int> shown = Shown(list.record);
    // The first number below its predecessor begins the second film. Red (-1) or a repeat from 0
    // would end the rise earlier and fail the comparison with 10 to 49.
    const auto next = std::is_sorted_until(shown.begin(), shown.end());
    EXPECT_GE(next - shown.begin(), 20);
    EXPECT_EQ(std::vector(next, shown.end()), Count(10, 49));
}

TEST(WatchDog, AListLeavesAFilmWhoseDiskDoesntAnswer) { ExpectLeft(false); }
TEST(WatchDog, AListLeavesSuchAFilmThatWasToRepeat) { ExpectLeft(true); }

// At once, or as soon as there is another one: red stands in for it until then.
TEST(WatchDog, AListLeavesAFilmThatHasGone) {
    const std::string film = MakeFile("leaves.mp4", ""), next = MakeClip({.frames = 50, .firstNumber = 300});
    for (const bool isAdded : {false, true}) {
        std::filesystem::copy_file(MakeClip({.frames = 250}), film, std::filesystem::copy_options::overwrite_existing);
        TestList list;
        list.Set("loop", "false");
        list.Set("rate_control", "1");
        const ComPtr<IZItem> gone = list.Add(film);
        if (!isAdded) list.Add(next);
        Record heard;
        const auto listener = ComPtr<Listener>::Attach(new Listener(heard));
        gone.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
        AtPicture(list, 20, [&] {
            std::filesystem::remove(film);
            KillServer(gone.Get());
        });
        list.Start();
        heard.WaitForEvent("watch-dog update-failed");
        if (isAdded) list.Add(next);
        list.record.WaitForEvent("EOL");
        const std::vector<int> shown = Shown(list.record);
        ASSERT_THAT(shown, testing::IsSupersetOf(Count(300, 349))) << isAdded;
        // Just before 300 stands red (-1) if the next film was added after the failure, and a
        // picture of the lost film if it was there already. The ASSERT above makes sure that 300
        // is found.
        EXPECT_EQ(std::ranges::find(shown, 300)[-1] == -1, isAdded) << testing::PrintToString(shown);    // red
        // The lost film alone has 250 pictures, so this shows that its full length wasn't waited
        // for.
        EXPECT_LT(list.record.Frames().size(), 200) << isAdded;
    }
}

TEST(WatchDog, ConnectsToAStreamAnew) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "clip.ts"})));
    TestFile player;
    // With less, the new reader may drop its oldest frames to stay current, between its start and its connection.
    player.Load(sender.Url(), "network.buffer_min=60");
    At(player, 10, [&] { KillServer(player.object.Get()); });
    player.Play();
    player.record.WaitForEvent("EOF stop");
    const std::vector<int> shown = Shown(player.record);
    // The sender begins its clip again for the new caller, so behind the first fall the whole clip
    // must follow.
    EXPECT_EQ(std::vector(std::is_sorted_until(shown.begin(), shown.end()), shown.end()), Count(0, 99));
    EXPECT_EQ(sender.Callers(), 2);
}

TEST(WatchDog, TellsOfALostSignalBeforeTheEnd) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts"})), false);
    TestFile player;
    player.Load(sender.Url(), "network.buffer_min=0.1 read_url.max_wait=2000");
    ASSERT_EQ(player.object->ObjectStart(nullptr), S_OK);
    // Set after the first opening, which it would bind as well. It keeps the attempt to connect
    // again short, now that the sender no longer listens.
    player.Set("file::open_url.max_wait", "400");
    sender.StopListening();
    player.Play();
    player.record.WaitForEvent("EOF stop");
    // There is no error-access here, as no server was killed or stopped.
    EXPECT_THAT(WatchDogEvents(player.record), ElementsAre("update", "update-failed"));
    EXPECT_EQ(player.record.Events().back(), "EOF stop");
}

TEST(WatchDog, AFilmThatHasGoneIsRedUntilItsEnd) {
    const std::string film = MakeFile("goes.mp4", ReadWholeFile(MakeClip({.rate = 50})));
    TestFile player;
    player.Load(film, "out=1.5");
    At(player, 20, [&] {
        std::filesystem::remove(film);
        KillServer(player.object.Get());
    });
    player.Play();
    player.record.WaitForEvent("EOF stop");
    player.record.WaitForEvent("watch-dog update-failed");
    EXPECT_THAT(WatchDogEvents(player.record), ElementsAre("error-access", "update", "update-failed"));
    // 1.5 s at 50 a second are 75 pictures, and the last begins at 74 / 50 = 1.48 s.
    EXPECT_NEAR(player.record.Frames().size(), 75, 1);
    EXPECT_NEAR(player.record.Frames().back().start, 1.48, 0.001);

    ComPtr<IZFrame> last;
    ASSERT_EQ(player.object->ObjectFrameGet(last.Put(), nullptr), S_OK);
    Z_AV_PROPS props{};
    uint8_t* pixels = nullptr;
    last->FrameAVPropsGet(&props);
    last->FrameVideoGetBytes(nullptr, &pixels);
    // Red has the size and rate of the film that it stands for. The height is compared without its
    // sign.
    EXPECT_EQ(std::tuple(props.vidProps.nWidth, std::abs(props.vidProps.nHeight), props.vidProps.dblRate),
              std::tuple(320, 192, 50.0));
    EXPECT_TRUE(pixels[2] > 240 && pixels[1] < 15 && pixels[0] < 15);
    BStr path;
    double duration = 0;
    player.file->FileNameGet(path.Put());
    player.file->FileInOutGet(nullptr, nullptr, &duration);
    EXPECT_EQ(path.Utf8(), film);
    EXPECT_NEAR(duration, 2, 0.001);
}

TEST(WatchDog, LeavesBehindAPlaceThatKillsEveryServer) {
    // A jump of a second gets over the pictures 25 to 49, and the film reaches 99. From 78 on each
    // place up to the end is deadly, so the film ends early, but without red and without a failed
    // update.
    const struct {
        int from, to;    // deadly pictures
        bool goesOn;
    } cases[] = {{25, 49, true}, {78, 99, false}};
    for (const auto& c : cases) {
        TestFile player;
        player.Load(MakeClip({}));
        player.owner->onFrame = [&](const Record::Entry& frame) {
            const bool isDeadly = frame.number >= c.from && frame.number <= c.to;
            // KillServer waits until there is a server, which would hold up this delivery while
            // there is none. Pictures from the buffer can still arrive then.
            if (isDeadly && ServerOf(player.object.Get()) != 0) KillServer(player.object.Get());
            return S_OK;
        };
        player.Play();
        player.record.WaitForEvent("EOF stop");
        const std::vector<int> shown = Shown(player.record);
        EXPECT_TRUE(std::is_sorted(shown.begin(), shown.end()));
        EXPECT_EQ(shown.back() == 99, c.goesOn) << shown.back();
        EXPECT_GE(shown.front(), 0);
        EXPECT_LT(shown.size(), 100);
        EXPECT_THAT(WatchDogEvents(player.record), testing::Not(testing::Contains("update-failed")));
    }
}

// Its servers die at one place in two passes, which says nothing against that.
TEST(WatchDog, AFilmLosesNothingToADeathThatComesAgainInItsNextPass) {
    TestFile player;
    player.Load(MakeClip({}));
    int deaths = 0;
    player.owner->onFrame = [&](const Record::Entry& frame) {
        // Picture 30 kills once in each pass. At 80 the first pass is sent back to 1 s, picture
        // 25; by the second 80 `deaths` is 2, so that isn't repeated. Hence 25 to 79 must come
        // twice.
        if (frame.number == 30 && ++deaths <= 2) KillServer(player.object.Get());
        if (frame.number == 70 && deaths == 1) std::this_thread::sleep_for(std::chrono::seconds(1));    // it looks
        if (frame.number == 80 && deaths == 1) player.file->FilePosSet(1, 0);
        return S_OK;
    };
    player.Play();
    player.record.WaitForEvent("EOF stop");
    const std::vector<int> shown = Numbers(player.record);
    for (int number : Count(25, 79)) EXPECT_EQ(std::ranges::count(shown, number), 2) << number;
}

TEST(WatchDog, QueuedAndInterruptedTargetsKeepTheirPlaces) {
    const std::string film = MakeClip({}), other = MakeClip({.frames = 50});
    for (const char* change : {"next", "break"}) {
        TestFile player;
        player.Load(film, "out=3");
        std::latch isHeld{1}, isChanged{1};
        At(player, 30, [&] { isHeld.count_down(), isChanged.wait(); });
        // After `next` picture 40 belongs to the film, after `break` to the other one, which has
        // 35 to 49. Both the one that plays and the one that waits lose their servers.
        At(player, 40, [&] {    // of whichever plays then
            KillServer(player.object.Get());
            KillServer(player.object.Get(), "object::zserver_pid.loop");
        });
        player.Play();
        isHeld.wait();
        player.file->FilePlayPause(0);
        isChanged.count_down();
        const bool isBreak = change == std::string("break");
        ASSERT_EQ(player.Load(other, std::string("in=1.4 change_type=") + change), S_OK);
        player.file->FilePlayStart();
        player.record.WaitForEvent("EOF stop");

        const std::vector<int> shown = Shown(player.record);
        const auto back = std::is_sorted_until(shown.begin(), shown.end());
        ASSERT_NE(back, shown.end()) << change;
        // With `next` the order is 0 to 74, then 35 to 49; with `break` 0 to 30, 35 to 49, then
        // the film again up to 74. The first fall is thus the change to what had waited. The
        // return from a break may be one picture off.
        EXPECT_EQ(back[-1], isBreak ? 49 : 74) << change;
        EXPECT_NEAR(*back, isBreak ? 31 : 35, isBreak ? 1 : 0) << change;
        EXPECT_EQ(std::vector(back, shown.end()), Count(*back, isBreak ? 74 : 49)) << change;
    }
}

TEST(WatchDog, AnInterruptedFilmGoesOnBehindItsLastPicture) {
    const std::string film = MakeClip({}), news = MakeClip({.frames = 50});
    TestFile player;
    player.Load(film);
    At(player, 30, [&] { player.Load(news, "in=1.4 change_type=break"); });
    At(player, 40, [&] { KillServer(player.object.Get(), "object::zserver_pid.loop"); });
    player.Play();
    player.record.WaitForEvent("EOF stop");
    // Up to the interruption at 30, the news from 1.4 s, then the film from 31 on, with nothing
    // lost or repeated.
    std::vector<int> want = Count(0, 30);
    for (const auto& part : {Count(35, 49), Count(31, 99)}) want.insert(want.end(), part.begin(), part.end());
    EXPECT_EQ(Numbers(player.record), want);
}

TEST(WatchDog, WhatWaitsBehindATargetIsMendedBeforeItsTurn) {
    const std::string film = MakeClip({}), other = MakeClip({.frames = 50});
    for (const char* change : {"next", "break"}) {
        TestFile player;
        player.Load(film);
        At(player, 30, [&] { player.Load(other, std::string("in=1.4 change_type=") + change); });
        At(player, 40, [&] {
            const pid_t killed = KillServer(player.object.Get(), "object::zserver_pid.loop");
            // Holds picture 40 in its delivery until the waiting one has a new server, so the
            // repair comes before its turn.
            WaitUntil([&] {
                const pid_t server = ServerOf(player.object.Get(), "object::zserver_pid.loop");
                return server != 0 && server != killed;
            });
        });
        player.Play();
        player.record.WaitForEvent("EOF stop");
        const bool isBreak = change == std::string("break");
        std::vector<int> want = Count(0, isBreak ? 30 : 99);
        for (int number : Count(35, 49)) want.push_back(number);
        for (int number : isBreak ? Count(31, 99) : std::vector<int>()) want.push_back(number);
        EXPECT_EQ(Numbers(player.record), want) << change;
    }
}

// Before its first start, or where a stop has left it: the buffer's rest would stand on air until the next server is
// there.
TEST(WatchDog, AFilmWhoseServerDiesWhileItStandsIsOpenedAnewByItsStart) {
    for (const bool hasPlayed : {false, true}) {
        TestFile player;
        player.Load(MakeClip({}));
        ASSERT_EQ(player.object->ObjectStart(nullptr), S_OK);
        if (hasPlayed) {
            // The stop takes the film back to 0, as its event tells, so both rounds must then play
            // it from the beginning.
            At(player, 30, [&] { player.file->FilePlayStop(0); });
            player.Play();
            player.record.WaitForEvent("stop 0.000");
        }
        KillServer(player.object.Get());
        // Shows that the death has been noticed. Started before that, the film might still play
        // from the dead server's buffer.
        WaitUntil([&] { return player.Phase() == ePP_Opening; });
        player.Play();
        player.record.WaitForEvent("EOF stop");
        EXPECT_EQ(Shown(player.record), Count(0, 99));
        EXPECT_THAT(WatchDogEvents(player.record), testing::IsEmpty());
    }
}

TEST(WatchDog, WithoutItTheFilmEndsWhereItsServerDied) {
    TestFile player;
    // 0 turns the checks off. Pictures already in the buffer may still come out after the kill at
    // 10, so the test sets a bound of 20 and no exact count.
    player.Set("object::watch_dog.check_time", "0");
    player.Load(MakeClip({}));
    At(player, 10, [&] { KillServer(player.object.Get()); });
    player.Play();
    player.record.WaitForEvent("EOF stop");
    EXPECT_LT(player.record.Frames().size(), 20);
    EXPECT_THAT(WatchDogEvents(player.record), testing::IsEmpty());
}

TEST(WatchDog, StopsTheServerOfAnObjectWhoseLockStaysTaken) {
    TestFile player;
    player.Load(MakeClip({}));
    ASSERT_EQ(player.object->ObjectStart(nullptr), S_OK);
    player.Set("file::open_file.max_wait", "100");
    player.Set("object::watch_dog.lock_maxtime", "200");
    const pid_t server = ServerOf(player.object.Get());
    {
        // The test itself plays the thread that hangs: it holds the lock beyond the 200 ms
        // allowed, until that is reported.
        LockGuard stuck(ObjectLockOf(player), "test");
        player.record.WaitForEvent("watch-dog object-locked");
    }
    WaitUntil([&] { return ProcessState(server) == 0; });
    // Long limits again, so that the opening with a new server isn't cut short on a slow machine.
    player.Set("file::open_file.max_wait", "120000");
    player.Set("object::watch_dog.lock_maxtime", "120000");
    player.Play();
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(Shown(player.record).back(), 99);
}

}    // namespace
}    // namespace nolvaret
