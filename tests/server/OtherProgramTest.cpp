// One program plays the list of another, cam/main.cpp, by its name.
#include <poll.h>
#include <sys/fsuid.h>
#include <sys/ptrace.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <sys/wait.h>

#include <atomic>
#include <deque>
#include <set>

#include "exchange/SenderLink.h"
#include "exchange/SenderList.h"
#include "exchange/SenderMessages.h"
#include "platform/link/ChildProcess.h"
#include "platform/link/Link.h"
#include "platform/link/UserFolder.h"
#include "tests/server/ServerTools.h"

namespace nolvaret {
namespace {

// Plays a film in a loop as the list "Cam", in real time.
struct OtherProgram {
    // Returns once the child has sent its byte, so a test can count on a program that has got that
    // far.
    explicit OtherProgram(const char* pace = "3", const std::string& film = MakeClip({})) {
        Descriptor ours, theirs;
        Link::MakePair(&ours, &theirs);
        EXPECT_EQ(process.Start(CAM, {"Cam", film, std::to_string(getpid()), pace}, theirs), S_OK);
        // Closes our copy of the child's end. If the child dies early, read then returns 0 and the
        // check fails, where an open copy would leave it blocked.
        theirs = Descriptor();
        char plays = 0;
        EXPECT_EQ(read(ours.Get(), &plays, 1), 1);
    }
    ~OtherProgram() { Kill(); }
    // Waits until the process has been reaped. The destructor comes here again after a test has
    // already killed the program, so a second call has to be harmless.
    void Kill() {
        process.Kill();
        WaitUntil([&] { return process.Reap(); });
    }
    ChildProcess process;
};

// On a busy machine it may miss the second that it has for an answer.
ComPtr<IUnknown> Find(PropertyTree& options, const char* name) {
    ComPtr<IUnknown> sender;
    WaitUntil([&] { return SenderList(options, nullptr).SendersGet(name, sender.Put()) == S_OK; });
    return sender;
}

// The name is read back after the start, because a name that is taken gets a number: "cam" may
// become "cam-001".
std::string StartedName(TestList& list, const char16_t* wanted) {
    list.object->ObjectNameSet(wanted);
    list.object->ObjectStart(nullptr);
    BStr name;
    list.object->ObjectNameGet(name.Put());
    return name.Utf8();
}

TEST(OtherProgram, ItsListPlaysHereUntilItIsKilledAndThenItsNameIsFree) {
    for (const char* how : {"", "rate_control=true"}) {    // pulled and pushed
        OtherProgram cam;
        const std::vector<pid_t> itsServers = Children(cam.process.Id());
        EXPECT_THAT(itsServers, testing::Not(testing::IsEmpty()));
        TestList own;
        // The other program is called "Cam", so names clash regardless of their case.
        EXPECT_EQ(StartedName(own, u"cam"), "cam-001");

        TestList list;
        std::atomic<int> withSound{0};
        list.Set("loop", "false");
        list.Watch([&](IZFrame* frame) {
            int32_t size = 0;
            uint8_t* sound = nullptr;
            frame->FrameAudioGetBytes(&size, &sound);
            // Counts frames with at least one byte of sound that isn't zero. A frame without sound
            // leaves an empty range, for which any_of is false.
            withSound += std::any_of(sound, sound + size, [](uint8_t byte) { return byte != 0; });
        });
        list.Add("nolvaret://cam", how);
        list.Add(MakeClip({.frames = 10}));
        list.Start();
        std::set<int> pictures;
        WaitUntil([&] {
            // Gathered over all rounds of the wait, since the record is read anew each time and
            // the same numbers come again.
            for (int number : Numbers(list.record)) pictures.insert(number);
            return withSound > 0 && pictures.size() > 10;    // more than the next item has
        });
        // The set is sorted, so its first number speaks for all: none of the frames was without a
        // picture number.
        EXPECT_GE(*pictures.begin(), 0) << how;

        // A stopped server can't notice by itself that its program dies. The list here must still
        // reach its end, and the server must still disappear.
        kill(itsServers.front(), SIGSTOP);
        cam.Kill();
        list.record.WaitUntil([](auto& entries) {
            return std::any_of(entries.begin(), entries.end(), [](auto& e) { return e.event.starts_with("EOL"); });
        });
        // A zombie counts as gone: its parent is dead, and when it is reaped is up to the process
        // that has inherited it.
        for (pid_t server : itsServers)
            WaitUntil([&] { return ProcessState(server) == 0 || ProcessState(server) == 'Z'; });
        TestList again;
        EXPECT_EQ(StartedName(again, u"CAM"), "CAM");
    }
    // The lists of both rounds are destroyed by now, so no picture of the other program may still
    // be mapped here.
    WaitUntil([] { return MappedPictures() == 0; });
}

// A thread may stay in the system until a disk answers. Here a tracer keeps them all.
TEST(OtherProgram, HasNoNameAnyMoreOnceItIsKilledThoughItHasntEnded) {
    OtherProgram cam;
    std::vector<pid_t> threads;
    // Each thread is seized with a stop at its exit, so after SIGKILL the process stays in the
    // system, neither running nor ended. The assertion below fails if tracing isn't permitted at
    // all.
    for (const auto& thread :
         std::filesystem::directory_iterator("/proc/" + std::to_string(cam.process.Id()) + "/task"))
        if (const pid_t id = std::stoi(thread.path().filename()); ptrace(PTRACE_SEIZE, id, 0, PTRACE_O_TRACEEXIT) == 0)
            threads.push_back(id);
    ASSERT_FALSE(threads.empty());
    kill(cam.process.Id(), SIGKILL);
    // Returns for each thread once it stands at its exit. __WALL is needed because threads are
    // waited for here, not just ordinary children.
    for (const pid_t thread : threads) waitpid(thread, nullptr, __WALL);
    {
        // The first list gets the plain name although the killed process still exists. The second
        // gets a number because the first now holds that name.
        TestList own, other;
        EXPECT_EQ(StartedName(own, u"cam"), "cam");
        EXPECT_EQ(StartedName(other, u"cam"), "cam-001");
    }
    // Lets the threads finish. Without this the destructor of cam would wait for ever to reap the
    // process.
    for (const pid_t thread : threads) ptrace(PTRACE_DETACH, thread, 0, 0);
}

// It keeps its pace. A list that kept its own would lag behind, and lose a picture where its next item shows the same.
TEST(OtherProgram, SetsThePaceAlsoWhereItPushes) {
    OtherProgram cam;
    PropertyTree options;
    Find(options, "cam");
    for (const char* how : {"", "rate_control=true"}) {
        SCOPED_TRACE(how);
        TestList list;
        list.Add("nolvaret://cam", how);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(5);
        // The last frame is looked at, since what came first may be from the time before the link
        // had settled.
        EXPECT_TRUE(list.record.Frames().back().flags & eZFF_Live);
    }
}

// How many of the last frames show different pictures.
size_t CountPictures(const Record& record, size_t ofLast) {
    // With fewer than ofLast frames the result is 0, so a short record is never taken for a
    // picture that stands still, which gives 1. The last five numbers 7 7 8 8 9 give 3.
    const std::vector<int> numbers = Numbers(record);
    if (numbers.size() < ofLast) return 0;
    return std::set<int>(numbers.end() - std::ptrdiff_t(ofLast), numbers.end()).size();
}

TEST(OtherProgram, GoesOnForOthersWhileAListPausesThatPlaysIt) {
    for (const char* how : {"", "rate_control=true"}) {
        SCOPED_TRACE(how);
        OtherProgram cam("0");
        PropertyTree options;
        Find(options, "cam");
        TestList paused, other;
        for (TestList* list : {&paused, &other}) {
            list->Add("nolvaret://cam", how);
            ASSERT_EQ(list->Start(), S_OK);
        }
        // At least four different pictures among the last five mean that a list is really moving,
        // while one repeat is forgiven.
        for (TestList* list : {&paused, &other}) WaitUntil([&] { return CountPictures(list->record, 5) > 3; });
        ASSERT_EQ(paused.file->FilePlayPause(0), S_OK);
        WaitUntil([&] { return CountPictures(paused.record, 5) == 1; });
        // Waits for 25 new frames first, so the ten that are compared next were all recorded
        // during the pause. All ten must differ: the paused list may not hold up the other one.
        other.record.WaitForFrames(other.record.Frames().size() + 25);
        WaitUntil([&] { return CountPictures(other.record, 10) == 10; });
        // Starting the paused list again lets it go on with moving pictures.
        EXPECT_EQ(paused.Start(), S_OK);
        WaitUntil([&] { return CountPictures(paused.record, 5) > 3; });
    }
}

// In a list that loops and can play nothing else meanwhile.
TEST(OtherProgram, ItsLastPictureStandsUntilItIsBack) {
    // Once the program is killed and started anew, once it is just stopped and continued. The list
    // must treat both alike.
    for (const bool isHeld : {false, true}) {
        SCOPED_TRACE(isHeld);
        auto cam = std::make_unique<OtherProgram>();
        PropertyTree options;
        Find(options, "cam");
        TestList list;
        list.Add("nolvaret://cam", "read_url.max_wait=200");
        EXPECT_EQ(list.Start(), S_OK);
        WaitUntil([&] { return CountPictures(list.record, 5) > 3; });
        // The casts give both branches the type void, since kill returns an int and Kill nothing.
        isHeld ? void(kill(cam->process.Id(), SIGSTOP)) : cam->Kill();
        WaitUntil([&] { return CountPictures(list.record, 75) == 1; });    // the other program is missed several times
        // The new program starts before the old object is destroyed. That works because Kill has
        // already reaped the old process and its name is free.
        isHeld ? void(kill(cam->process.Id(), SIGCONT)) : void(cam = std::make_unique<OtherProgram>());
        WaitUntil([&] { return CountPictures(list.record, 5) > 3; });
        // A list that loops would report EOL if it gave up the item and began another pass.
        for (const std::string& event : list.record.Events()) EXPECT_FALSE(event.starts_with("EOL")) << event;
    }
}

// How far it has come since: its film has so many pictures.
int CountSince(IUnknown* cam, int before, int length) {
    ComPtr<IZFrame> shown;
    WaitUntil([&] { return QueryFor<IZObject>(cam)->ObjectFrameGet(shown.Put(), nullptr) == S_OK; });
    // The film loops, so the number may have fallen: from 990 to 5 with a length of 1000 gives (5
    // - 990 + 1000) % 1000 = 15. Adding the length first keeps the remainder from being negative.
    return (NumberOf(shown.Get()) - before + length) % length;
}

TEST(OtherProgram, GoesNoFasterWhileAListThatPlaysItShowsAnotherFilm) {
    constexpr int kLength = 1000, kLate = 25;
    for (const std::string pace : {"2", "4"})
        for (const char* how : {"", "rate_control=true"}) {
            SCOPED_TRACE(pace + how);
            OtherProgram cam(pace.c_str(), MakeClip({.frames = kLength}));
            PropertyTree options;
            const ComPtr<IUnknown> sender = Find(options, "cam");
            TestList list;
            list.Set("rate_control", "1");
            // These pictures are numbered 2000 to 2099 and those of the other program 0 to 999, so
            // a number tells which film is on air.
            list.Add(MakeClip({.frames = 100, .firstNumber = 2000}));
            const auto item = list.Add("nolvaret://cam", how).As<IZObject>();
            ASSERT_EQ(list.Start(), S_OK);
            // The item must already be running behind the film on air, or its influence on the
            // other program's pace wouldn't be measured.
            WaitUntil([&, state = eZS_Error]() mutable {
                item->ObjectStateGet(&state);
                return state == eZS_Running;
            });
            const auto begin = std::chrono::steady_clock::now();
            const int before = CountSince(sender.Get(), 0, kLength);
            // 75 of the 100 frames, so the first film is still on air when the second count is
            // taken.
            list.record.WaitForFrames(75);
            const int shown = CountSince(sender.Get(), before, kLength);
            const std::chrono::duration<double> passed = std::chrono::steady_clock::now() - begin;
            // At pace "2" the other program may have moved by one picture at most. Otherwise 25 a
            // second are allowed and 25 more for delays: 3 seconds permit 100. The count wraps at
            // 1000, far above that.
            EXPECT_LE(shown, pace == "2" ? 1 : passed.count() * 25 + kLate);
            // Once its turn has come, the other program's film has to move again, whatever it did
            // before.
            list.record.WaitUntil([](auto& entries) { return entries.back().number < 2000; });
            WaitUntil([&] { return CountPictures(list.record, 5) > 3; });
        }
}

TEST(OtherProgram, LeavesNoFilmOnAirAsTheBackgroundWhenItHangsJustBeforeAStop) {
    OtherProgram cam;
    PropertyTree options;
    Find(options, "cam");
    TestList list;
    list.Set("rate_control", "1");
    list.playlist->PlaylistBackgroundSet(nullptr, u"nolvaret://cam", u"read_url.max_wait=1000", nullptr);
    list.Add(MakeClip({.frames = 100, .firstNumber = 2000}));
    ASSERT_EQ(list.Start(), S_OK);
    // The upper bound is excluded, so 2000 to 2100 means the list's own film and 0 to 2000 the
    // background.
    const auto awaitPicture = [&](int from, int to) {
        list.record.WaitUntil(
            [&](auto& entries) { return entries.back().number >= from && entries.back().number < to; });
    };
    awaitPicture(2000, 2100);
    kill(cam.process.Id(), SIGSTOP);
    list.record.WaitForFrames(list.record.Frames().size() + 10);    // what it has sent before is over
    EXPECT_EQ(list.file->FilePlayStop(0), S_OK);
    // A number of -1 without an event is a frame that shows neither film. The stop has to lead to
    // this while the program hangs, not to a picture left over from it.
    list.record.WaitUntil([](auto& entries) { return entries.back().event.empty() && entries.back().number == -1; });
    list.record.WaitForFrames(list.record.Frames().size() + 100);    // it is called again, and that takes long too
    kill(cam.process.Id(), SIGCONT);
    // Once it goes on, the background must come by itself, without another order to the list.
    awaitPicture(0, 2000);
    list.record.WaitForFrames(list.record.Frames().size() + 10);
    const std::vector<int> numbers = Numbers(list.record);
    // The background has to stay: a single frame without a number among the last ten would mean
    // that it was dropped again.
    EXPECT_THAT(std::vector(numbers.end() - 10, numbers.end()), testing::Each(testing::Ge(0)));
}

TEST(OtherProgram, IsWaitedForAtItsTurnWhenItIsNewAndHangs) {
    OtherProgram cam;
    PropertyTree options;
    Find(options, "cam");
    TestList list;
    list.Set("rate_control", "1");
    // The program is already stopped when it is added below. A check at that moment would meet it
    // hanging, and this test is about its turn.
    list.Set("object::file.check_at_add", "false");
    list.Add(MakeClip({.frames = 10}));
    ASSERT_EQ(list.Start(), S_OK);
    kill(cam.process.Id(), SIGSTOP);
    list.Add("nolvaret://cam", "read_url.max_wait=60000");
    list.Add(MakeClip({}));
    // Fifty equal pictures show that the list is waiting, for the film before it has just ten
    // different ones.
    WaitUntil([&] { return CountPictures(list.record, 50) == 1; });
    kill(cam.process.Id(), SIGCONT);
    WaitUntil([&] { return CountPictures(list.record, 5) > 3; });
    // Waiting for a program that hangs must not be recorded as a failed open.
    EXPECT_THAT(list.record.Events(), testing::Not(testing::Contains(testing::StartsWith("openfailed"))));
}

TEST(OtherProgram, HasNoTurnWhenItHasHungForLong) {
    for (const char* how : {"", " rate_control=true"}) {    // pulled and pushed
        OtherProgram cam;
        PropertyTree options;
        Find(options, "cam");
        TestList list;
        list.Set("rate_control", "1");
        list.Set("object::background", "");
        list.Set("loop", "false");
        list.Add(MakeClip({.frames = 100}));
        list.Add("nolvaret://cam", std::string("read_url.max_wait=2500") + how);
        list.Add(MakeClip({.frames = 10}));
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(25);
        // About 75 frames of the first film are still to come, which leaves the item's wait time
        // to run out before its turn.
        kill(cam.process.Id(), SIGSTOP);
        list.record.WaitForEvent("EOL");
        // The two films have 100 + 10 = 110 frames, and 50 more are allowed for the changes.
        // Waiting for the dead item at its turn would exceed that.
        EXPECT_LT(Numbers(list.record).size(), 110 + 50) << how;
    }
}

TEST(OtherProgram, HoldsUpNoPassOfAListOnceItHasHungForLong) {
    OtherProgram cam;
    PropertyTree options;
    Find(options, "cam");
    TestList offAir, onAir;    // where it is when it hangs
    for (TestList* list : {&offAir, &onAir}) {
        list->Set("rate_control", "1");
        // One list begins with the film and the other with the program. After the ten frames
        // below, each is still in its first item, so the stop hits the program off air in one and
        // on air in the other.
        if (list == &offAir) list->Add(MakeClip({.frames = 25, .firstNumber = 300}));
        list->Add("nolvaret://cam", "duration=2 read_url.max_wait=300 open_url.max_wait=1500");
        if (list == &onAir) list->Add(MakeClip({.frames = 25, .firstNumber = 300}));
        ASSERT_EQ(list->Start(), S_OK);
    }
    for (TestList* list : {&offAir, &onAir}) list->record.WaitForFrames(10);
    kill(cam.process.Id(), SIGSTOP);
    for (TestList* list : {&offAir, &onAir}) {
        // Picture 300 is the first of the film, so the number of times it was recorded tells the
        // passes. The result is the length of the record at that moment.
        auto awaitPass = [&](int pass) {
            list->record.WaitUntil(
                [&](auto& entries) { return std::ranges::count(entries, 300, &Record::Entry::number) >= pass; });
            return list->record.Frames().size();
        };
        const size_t before = awaitPass(3);
        // Passes 1 to 3 may still contain waits and aren't measured. The next eight have 25 frames
        // each, 200 in all, and may take 40 more.
        EXPECT_LT(awaitPass(11) - before, 8 * 25 + 40) << (list == &onAir);
    }
}

// As the workers of Python's multiprocessing are forked.
TEST(OtherProgram, EndsThoughAProcessLivesOnThatItHasForked) {
    Descriptor ours, theirs;
    ASSERT_TRUE(Link::MakePair(&ours, &theirs));
    auto own = std::make_unique<OwnDescriptor>(std::move(theirs));
    // The process number is read before the fork, because getpid in the child would give the
    // child's own.
    const pid_t self = getpid(), worker = fork();
    if (worker == 0) {
        if (DieWithParent(self)) pause();
        // Leaves without running destructors or exit handlers, which belong to the test process.
        _exit(0);
    }
    // The worker still holds a copy of this descriptor, so just closing ours would leave the
    // connection open. OwnDescriptor has to end it for the peer all the same.
    own.reset();
    pollfd end{ours.Get(), POLLIN, 0};
    EXPECT_EQ(poll(&end, 1, -1), 1);    // or it would wait for ever
    kill(worker, SIGKILL);
    waitpid(worker, nullptr, 0);
}

TEST(OtherProgram, ShowsFormatAndPictureTakesNoOrdersAndHangsNobodyWhenStopped) {
    OtherProgram cam;
    PropertyTree options;
    // Neither the case of the name nor a slash at its end matters.
    const ComPtr<IUnknown> sender = Find(options, "cAm/");
    std::string name;
    Z_VID_PROPS video{};
    WaitUntil([&] { return SenderList(options, nullptr).SendersGetByIndex(0, &name, &video, nullptr) == S_OK; });
    EXPECT_EQ(name, "Cam");
    EXPECT_EQ(video.nWidth, 320);
    ComPtr<IZFrame> frame;
    WaitUntil([&] { return sender.As<IZObject>()->ObjectFrameGet(frame.Put(), nullptr) == S_OK; });
    EXPECT_GE(NumberOf(frame.Get()), 0);
    // Pictures and state of a foreign list are readable, but the interfaces that would control it
    // aren't offered, and closing it is refused.
    EXPECT_FALSE(sender.As<IZFile>() || sender.As<IZPlaylist>());
    EXPECT_EQ(sender.As<IZObject>()->ObjectClose(), E_ACCESSDENIED);

    PropertyTree elsewhere;
    // With another prefix the program isn't found, although it is running.
    elsewhere.Set("external_access.prefix", "studio_");
    EXPECT_EQ(SenderList(elsewhere, nullptr).SendersGet("cam", nullptr), Z_E_NO_ENTRY);

    const auto source = sender.As<IZSource>();
    // The reader's place in the stream is kept between the calls of next, so each call goes on
    // from the one before.
    int64_t reader = 0;
    const auto next = [&](int64_t wait) { return source->SourceFrameGetEx(&reader, wait, frame.Put(), eFGT_Sync); };
    ASSERT_EQ(next(60 * kSecond), S_OK);
    kill(cam.process.Id(), SIGSTOP);
    // A stop takes effect a little later, and frames may still be waiting. The calls are repeated
    // until nothing comes any more and the system reports the process as stopped.
    WaitUntil([&] { return next(kMillisecond) == Z_E_TIMEOUT && ProcessState(cam.process.Id()) == 'T'; });
    EXPECT_EQ(SenderList(options, nullptr).SendersGetCount(nullptr), S_FALSE);
    kill(cam.process.Id(), SIGCONT);
    EXPECT_EQ(next(60 * kSecond), S_OK);
    cam.Kill();
    // A program that is stopped gives a timeout, one that is dead the end of the medium. Clients
    // can tell the two apart.
    WaitUntil([&] { return next(kMillisecond) == Z_E_END_OF_MEDIA; });
    // Whoever looks next clears away what it has left.
    WaitUntil([&] {
        SenderList(options, nullptr).SendersGetCount(nullptr);
        return std::filesystem::is_empty(getenv("NOLVARET_RUNNING"));
    });
}

TEST(OtherProgram, NothingIsSharedThroughAFolderThatOthersCanEnter) {
    OtherProgram cam;
    PropertyTree options;
    Find(options, "cam");
    const std::string folder = getenv("NOLVARET_RUNNING");
    EXPECT_EQ(std::filesystem::status(folder).permissions(), std::filesystem::perms::owner_all);
    // The group may now enter the folder. From then on the program isn't found through it, though
    // nothing else has changed.
    chmod(folder.c_str(), 0750);
    EXPECT_EQ(SenderList(options, nullptr).SendersGet("cam", nullptr), Z_E_NO_ENTRY);
    TestList own;
    // The plain name is free here although the other program uses it, since names in such a folder
    // aren't looked at.
    EXPECT_EQ(StartedName(own, u"cam"), "cam");
    // The name is found again, but now it is the list of this process.
    EXPECT_EQ(SenderList(options, nullptr).SendersGet("cam", nullptr), S_OK);
    // The folder is shared with the other tests, which need the strict mode back.
    chmod(folder.c_str(), 0700);
}

// The last picture is repeated when the next one is due. A busy machine may be late itself, but not each time.
TEST(OtherProgram, LeavesNoHoleWhenItHangs) {
    // The limit applies to the whole process, so the old value is kept and put back at the end for
    // the tests that follow.
    const std::chrono::milliseconds patient = RunningTransition::longestStall.exchange(kLongestStall);
    using Clock = std::chrono::steady_clock;
    for (const char* format : {"", "HD1080_25p"}) {
        OtherProgram cam;
        PropertyTree options;
        Find(options, "cam");
        std::atomic<std::chrono::nanoseconds> longest{};
        TestList list;
        list.Set("rate_control", "1");
        list.Set("active_frc", *format ? "1" : "0");
        Z_VID_PROPS video{};
        // The picture format is fixed for the second round alone; the first passes a null format.
        if (*format) video.eVideoFormat = eZVF_HD1080_25p;
        list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, *format ? &video : nullptr);
        // Measures the time between two frames. Its own variable last holds the moment of the
        // previous call, and exchange returns that while storing the new one.
        list.Watch([&, last = Clock::now()](IZFrame*) mutable {
            const Clock::time_point now = Clock::now();
            longest = std::max(longest.load(), now - std::exchange(last, now));
        });
        list.Add("nolvaret://cam");
        ASSERT_EQ(list.Start(), S_OK);
        const auto awaitFrames = [&](int count) { list.record.WaitForFrames(list.record.Frames().size() + count); };
        WaitUntil([&] {
            awaitFrames(10);
            // Forgets the gaps of the start and of earlier tries, so the largest gap is that of
            // the stop alone.
            longest = std::chrono::nanoseconds(0);
            kill(cam.process.Id(), SIGSTOP);
            awaitFrames(15);
            kill(cam.process.Id(), SIGCONT);
            // At 25 frames a second a frame takes 40 ms, so fewer than four may be lacking in a
            // row. A failed round is tried again.
            return longest.load() < std::chrono::milliseconds(150);
        });
    }
    RunningTransition::longestStall = patient;
}

// The system tells the peer of a socket who has called connect or listen. Here a child of that user does, which keeps
// our right to enter the folder. False when it can't become that user.
template <class Call>
bool CallAsUser(uid_t user, Call call) {
    const pid_t child = fork();
    if (child == 0) {
        // Read before the change, since geteuid would name the new user afterwards.
        const uid_t ours = geteuid();
        if (syscall(SYS_setresuid, -1, user, -1) != 0) _exit(2);
        // Changing the effective user also changes the one that counts for files, so that one is
        // set back for access to the folder.
        setfsuid(ours);
        _exit(call() == 0 ? 0 : 1);
    }
    int status = 0;
    waitpid(child, &status, 0);
    // The child ends with 0 if the call worked, 1 if it failed and 2 if it couldn't become that
    // user. Just the last makes this return false without an error, and the caller then skips the
    // test.
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) != 1);
    return WEXITSTATUS(status) == 0;
}

TEST(OtherProgram, APeerOfAnotherUserIsRefusedAtBothEnds) {
    TestList list;
    StartedName(list, u"own");
    const std::string folder = getenv("NOLVARET_RUNNING");
    sockaddr_un gate{AF_UNIX, {}};
    (UserFolder::EntryOf("own") + ".socket").copy(gate.sun_path, sizeof gate.sun_path);

    for (const uid_t user : {geteuid(), geteuid() + 1}) {
        const bool isSameUser = user == geteuid();
        // The socket is made here and connected in the child. Both share it after the fork, so the
        // parent can go on with the connection.
        Descriptor caller(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        const auto connectToGate = [&] {
            // The address holds just the entry's name, so the child enters the folder first. Its
            // change of directory doesn't affect this process.
            return chdir(folder.c_str()) || connect(caller.Get(), reinterpret_cast<sockaddr*>(&gate), sizeof gate);
        };
        if (!CallAsUser(user, connectToGate)) GTEST_SKIP() << "this process may not change its user";
        Link reader(std::move(caller));
        Message greeting;
        EXPECT_EQ(reader.Receive(&greeting, std::chrono::hours(1)),
                  isSameUser ? Link::Received::Message : Link::Received::Ended);

        std::unique_ptr<NameClaim> claim;
        ASSERT_EQ(UserFolder(UserFolder::kLeave).Claim("sender", &claim), S_OK);
        const Descriptor listener = claim->Listen();
        // Now the roles are swapped: the listening end belongs to the other user. The connection
        // itself succeeds either way, and SenderLink has to turn it down.
        ASSERT_TRUE(CallAsUser(user, [&] { return listen(listener.Get(), 8); }));
        ASSERT_TRUE(UserFolder(UserFolder::kLeave).Connect("sender"));
        EXPECT_EQ(SenderLink::Connect("sender") != nullptr, isSameUser);
    }
}

Descriptor ConnectToOwn() { return UserFolder(UserFolder::kLeave).Connect(UserFolder::EntryOf("own")); }

bool HasEnded(Link& link) {
    Message message;
    // Greetings are skipped and any other message means that the link is alive. The long wait
    // keeps a slow machine from deciding the result.
    while (link.Receive(&message, std::chrono::hours(1)) == Link::Received::Message)
        if (!IsGreeting(message)) return false;
    return true;
}

TEST(OtherProgram, ASenderEndsALinkThatBringsNonsenseAndClosesWithOneThatSaysNothing) {
    TestList list;
    StartedName(list, u"own");
    Link stranger(ConnectToOwn()), mad(ConnectToOwn()), large(ConnectToOwn()), silent(ConnectToOwn());
    // A request without a greeting before it is enough to be cut off.
    stranger.Send(Message(1));
    EXPECT_TRUE(HasEnded(stranger));
    mad.Send(MakeGreeting());
    // After a proper greeting, an unknown kind of message ends the link as well.
    mad.Send(Message(77));
    EXPECT_TRUE(HasEnded(mad));
    Message request(1);
    // 2 << 20 is 2097152 characters, two megabytes in a single request.
    request.PutText(std::string(2 << 20, ' '));
    large.Send(MakeGreeting());
    large.Send(std::move(request));
    EXPECT_TRUE(HasEnded(large));
    silent.Send(MakeGreeting());
    // The silent link has greeted and asks for nothing. Closing must not wait for it, but end it.
    list.Close();
    EXPECT_TRUE(HasEnded(silent));
    EXPECT_FALSE(ConnectToOwn());
}

TEST(OtherProgram, IdleLinksMakeRoomForNewOnes) {
    TestList list;
    StartedName(list, u"own");
    std::deque<Link> idle;
    while (idle.size() < 300) idle.emplace_back(ConnectToOwn());
    Link last(ConnectToOwn());
    last.Send(MakeGreeting());
    last.Send(Message(uint32_t(SenderMessage::Describe)));
    EXPECT_FALSE(HasEnded(last));
    // The new link got an answer, and the oldest idle one had to go for it.
    EXPECT_TRUE(HasEnded(idle.front()));
}

// The order of the fields belongs to the message: the count of returned pictures, the time to
// wait, then the flag.
Message AskForFrame() {
    Message request(uint32_t(SenderMessage::NextFrame));
    request.Put(uint32_t{0});    // returned pictures
    request.Put(kSecond);
    request.PutFlag(false);
    return request;
}

TEST(OtherProgram, NewLinksLeaveTheOneThatTakesFrames) {
    TestList list;
    list.Add(MakeClip({}));
    StartedName(list, u"own");
    list.Start();
    Link onAir(ConnectToOwn());
    onAir.Send(MakeGreeting());
    const auto takesFrame = [&] {
        onAir.Send(AskForFrame());
        Message answer;
        while (onAir.Receive(&answer, std::chrono::hours(1)) == Link::Received::Message)
            if (answer.Is(SenderMessage::NextFrame)) return true;
        return false;
    };
    // The link has to take a frame before the others come, for that is what sets it apart from an
    // idle one.
    EXPECT_TRUE(takesFrame());
    std::deque<Link> others;
    while (others.size() < 300) others.emplace_back(ConnectToOwn());
    EXPECT_TRUE(HasEnded(others.front()));
    // It is older than all 300 others, yet it must still be served after the first of them has
    // been dropped.
    EXPECT_TRUE(takesFrame());
}

TEST(OtherProgram, AReaderThatKeepsEveryPictureGetsNoMoreAndThenLosesItsLink) {
    TestList list;
    list.Add(MakeClip({.name = "large.mp4", .frames = 10, .width = 3840, .height = 2160}));
    StartedName(list, u"own");
    list.Start();
    Link reader(ConnectToOwn());
    reader.Send(MakeGreeting());
    int frames = 0;
    // The sender's greeting starts the exchange, and every answer is followed by the next request.
    // The loop ends with the link itself.
    for (Message answer; reader.Receive(&answer, std::chrono::hours(1)) == Link::Received::Message;) {
        if (answer.Is(SenderMessage::NextFrame) && answer.Take<HRESULT>() == S_OK) ++frames;
        ASSERT_LT(frames, 100);
        // Each request reports no returned pictures, so to the sender all those given so far are
        // still in use.
        reader.Send(AskForFrame());
    }
    EXPECT_GT(frames, 20);
}

TEST(OtherProgram, GetsTheLastPicturesOfAListThatIsClosedAtItsEnd) {
    TestList list;
    list.Set("loop", "false");
    list.Set("rate_control", "1");
    list.Add(MakeClip({.frames = 20}));
    StartedName(list, u"own");
    Link reader(ConnectToOwn());
    reader.Send(MakeGreeting());
    auto ask = [&] {
        Message answer;
        reader.Send(AskForFrame());
        while (reader.Receive(&answer, std::chrono::hours(1)) == Link::Received::Message)
            if (!IsGreeting(answer)) return answer.Take<HRESULT>();
        return E_ABORT;    // it has hung up
    };
    list.Start();
    // Answers other than S_OK aren't counted, so this waits until five frames have really come.
    for (int frames = 0; frames < 5;) frames += ask() == S_OK;
    list.record.WaitForEvent("EOL");
    PropertyTree options;
    // Closing runs beside the test because frames are still fetched while it is going on. The last
    // requests begin once the list can no longer be found here.
    const std::future<void> closed = std::async(std::launch::async, [&] { list.Close(); });
    while (SenderList(options, nullptr).FindHere("own")) std::this_thread::yield();
    int last = 0;
    HRESULT hr = S_OK;
    while ((hr = ask()) == S_OK) ++last;
    EXPECT_EQ(hr, Z_E_END_OF_MEDIA);
    EXPECT_EQ(last, 3);    // as many as are queued for it
}

TEST(OtherProgram, GivesFramesToSeveralListsOfAClientThatKeepsMany) {
    OtherProgram cam("3", MakeClip({.name = "large.mp4", .frames = 10, .width = 3840, .height = 2160}));
    PropertyTree options;
    const ComPtr<IUnknown> senders[] = {Find(options, "cam"), Find(options, "cam"), Find(options, "cam")};
    // Each of the three has a place of its own in the stream, as separate lists of one client
    // would.
    int64_t readers[3] = {};
    // Holding the frames keeps their pictures from going back to the sender. It must still serve
    // all three until 60 are held, about 720 MB.
    std::deque<ComPtr<IZFrame>> kept;
    while (kept.size() < 60) {    // 12 MB each
        for (int i = 0; i < 3; ++i) {
            ComPtr<IZFrame> frame;
            const HRESULT hr =
                senders[i].As<IZSource>()->SourceFrameGetEx(&readers[i], 60 * kSecond, frame.Put(), eFGT_Normal);
            if (hr == E_ABORT) continue;    // the film begins anew
            ASSERT_EQ(hr, S_OK) << kept.size();
            kept.push_back(std::move(frame));
        }
    }
}

}    // namespace
}    // namespace nolvaret
