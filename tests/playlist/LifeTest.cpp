// Playlists come and go, at any moment and from any call, and leave nothing behind.
#include <dirent.h>
#include <dlfcn.h>
#include <pthread.h>

#include <array>
#include <memory>
#include <random>
#include <thread>

#include "tests/framework/Gate.h"
#include "tests/playlist/ListTools.h"
#include "tests/playlist/PictureRuns.h"

using namespace nolvaret;

namespace {

// While this is set, the pthread_create below refuses each new thread in the whole process. It is
// atomic because threads of the list read it while a test or a callback changes it. A test that
// sets it has to clear it again, since the tests after it share it.
std::atomic<bool> lacksThreads{false};

// Linux lists one directory for each thread of the process here, so the main thread and two others
// give 3. The entries "." and ".." are skipped by their first character.
int CountThreads() {
    int count = 0;
    DIR* tasks = opendir("/proc/self/task");
    while (dirent* entry = readdir(tasks)) count += entry->d_name[0] != '.';
    closedir(tasks);
    return count;
}

// Waits until the object has gone: the table of running objects keeps no reference, and neither does this.
class Watched {
public:
    // The object must still be alive here, so a test makes its Watched before it lets go of its
    // own references.
    explicit Watched(IUnknown* object) : link_(QueryFor<IZLink_I>(object)) {}
    // Attach takes over the reference that the link hands out, and the temporary gives it back at
    // the end of the line. The check therefore holds the object for a moment but doesn't keep it.
    bool IsAlive() const { return static_cast<bool>(ComPtr<IUnknown>::Attach(link_->LinkedObject_I())); }
    // There is no time limit: an object that something still holds shows as a test that doesn't
    // end, not as a failed expectation.
    void WaitForEnd() const {
        while (IsAlive()) std::this_thread::yield();
    }

private:
    ComPtr<IZLink_I> link_;
};

}    // namespace

// The system's, for this whole program.
extern "C" __attribute__((visibility("default"))) int pthread_create(pthread_t* thread, const pthread_attr_t* how,
                                                                     void* (*run)(void*), void* argument) noexcept {
    // RTLD_NEXT finds the next definition after this one in the search order, because a plain call
    // by name would come back here. The static is set up once, even if several threads get here
    // first together.
    static const auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    // EAGAIN is what the system itself reports when it has no resources for another thread, so
    // callers take their usual path for that failure.
    return lacksThreads ? EAGAIN : create(thread, how, run, argument);
}

TEST(PlaylistLife, ShowsItsBackgroundOnceThereAreThreadsForIt) {
    TestList list;
    StartWork([] {}).get();    // its thread begins to open the background
    lacksThreads = true;
    // The result is kept and checked only after the flag is cleared: a failing ASSERT leaves the
    // test at once, and would leave the flag set for the tests that follow.
    const HRESULT started = list.object->ObjectStart(nullptr);
    lacksThreads = false;
    ASSERT_EQ(started, S_OK);
    // Nothing starts the list a second time, so this frame has to come from the start that found
    // no threads.
    list.record.WaitForFrames(1);
}

TEST(PlaylistLife, TwoCommandsThatBecomeEachOthersTargetAtOnceHoldEachOtherInNoRing) {
    TestList list;
    for (int round = 0; round < 1000; ++round) {
        std::array<ComPtr<IZItem>, 2> commands;
        for (auto& command : commands)
            list.playlist->PlaylistCommandAdd(u"stop", nullptr, nullptr, nullptr, command.Put());
        const std::array watched{Watched(commands[0].Get()), Watched(commands[1].Get())};
        std::atomic<int> ready{0};
        // Both threads count themselves in and spin until the other has come: the first makes it 1
        // and waits, the second makes it 2 and both go on. So the two calls below overlap as
        // closely as possible, and many rounds give the race its chance.
        const auto aim = [&](int from) {
            for (++ready; ready < 2;) std::this_thread::yield();
            // Command 0 aims at command 1 and the reverse. If both kept a counted reference to
            // their target, neither count could ever fall to zero.
            commands[from]->ItemCommandSet(u"stop", nullptr, commands[1 - from].Get());
        };
        std::thread other(aim, 0);
        aim(1);
        other.join();
        list.playlist->PlaylistRemoveByIndex(0, 1);
        // This drops the test's own references, which would otherwise keep both alive and make the
        // waits below endless.
        commands = {};
        for (const Watched& each : watched) each.WaitForEnd();
    }
}

TEST(PlaylistLife, ShowsItsLastPictureUntilThereAreThreadsForWhatFollows) {
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::init_next", "0");    // it opens at its turn
    for (const int first : {300, 400}) {
        const ComPtr<IZItem> film = list.Add(MakeClip({.frames = 25, .firstNumber = first}));
        film.As<IZProps>()->PropsSet(u"object::external_process", u"false");    // threads are short in this one
        film.As<IZObject>()->ObjectClose();
    }
    // The first film has 25 pictures, so its end falls between the 20th frame, where threads run
    // out, and the 50th, where they come back. Until then the list can only repeat picture 324.
    // The count lives in the lambda and goes on from call to call.
    list.listener->onFrame = [shown = 0](const Record::Entry&) mutable {
        if (++shown == 20) lacksThreads = true;
        if (shown == 50) lacksThreads = false;
    };
    EXPECT_EQ(list.Play(), "300-324 400-424");
    // Should fewer than 50 frames have come, the callback hasn't cleared it.
    lacksThreads = false;
}

TEST(PlaylistLife, EndsWithItsLastReference) {
    // These two outlive the list on purpose: a client that still holds an item or its inner object
    // must not keep the list alive.
    ComPtr<IZItem> item;
    ComPtr<IUnknown> inner;
    auto list = std::make_unique<TestList>();
    item = list->Add("red");
    item->ItemInnerGet(inner.Put());
    ComPtr<IZItem> command;
    // The list now holds a command whose target is the list itself. A counted reference there
    // would be a ring that keeps it from ending.
    list->playlist->PlaylistCommandAdd(u"stop", nullptr, list->object.Get(), nullptr, command.Put());
    ComPtr<IUnknown> target;
    EXPECT_EQ(command->ItemCommandGet(nullptr, nullptr, target.Put()), S_OK);
    EXPECT_TRUE(IsSameObject(target.Get(), list->object.Get()));
    // The target came with a reference of its own, which would hold the list as well.
    target = nullptr;
    ASSERT_EQ(list->Start(), S_OK);
    list->record.WaitForFrames(10);
    Watched watched(list->object.Get());
    // All four point to the same list, so the last reference goes with the last of these lines,
    // while the list is playing.
    list->props = nullptr;
    list->file = nullptr;
    list->object = nullptr;
    list->playlist = nullptr;
    watched.WaitForEnd();
    // The item is still usable without its list, but may close a little later than the list goes,
    // hence the polling. The state begins as running so that the loop asks at least once.
    for (eZState state = eZS_Running; state != eZS_Closed; std::this_thread::yield())
        EXPECT_EQ(item->FileStateGet(&state, nullptr), S_OK);
    EXPECT_EQ(item->FilePlayPause(0), S_OK);    // no list any more that would mind
    item.As<IZObject>()->ObjectClose();
}

TEST(PlaylistLife, ClosesFromInsideItsOwnCalls) {
    enum class From { Frame, Switch, EndOfFile, Release };
    for (From from : {From::Frame, From::Switch, From::EndOfFile, From::Release}) {
        for (const char* frc : {"0", "1"}) {
            SCOPED_TRACE(std::to_string(static_cast<int>(from)) + frc);
            TestList list;
            list.Set("active_frc", frc);
            list.Add("red", "out=0.4");
            list.Add("green", "out=0.4");
            struct Moment {
                std::atomic<bool> armed = false, closed = false;
            };
            auto moment = std::make_shared<Moment>();    // the list may tell something when all this is over
            auto close = [&list, moment, from] {
                // Until the start has returned nothing may happen, since the release below clears
                // the very pointer that the start is called through. Once closed, a late call
                // returns here before it touches the list, which may be gone by then.
                if (!moment->armed || moment->closed) return;
                if (from == From::Release) {
                    list.props = nullptr;
                    list.file = nullptr;
                    list.playlist = nullptr;
                    list.object = nullptr;
                } else {
                    EXPECT_EQ(list.object->ObjectClose(), S_OK);
                }
                // This comes last because the test's thread waits for it and then writes to the
                // same pointers.
                moment->closed = true;
            };
            Watched watched(list.object.Get());
            list.listener->onFrame = [close, from](const Record::Entry&) {
                if (from == From::Frame || from == From::Release) close();
            };
            list.listener->onEvent = [close, from](const std::string& event) {
                // For Frame and Release the event is compared with "never", as those two act from
                // the frame callback instead.
                if (event == (from == From::Switch ? "switch to" : from == From::EndOfFile ? "EOF" : "never")) close();
            };
            ASSERT_EQ(list.Start(), S_OK);
            moment->armed = true;
            while (!moment->closed) std::this_thread::yield();
            // After Release these are null already. In the other cases the list is closed but
            // still referenced, and goes here.
            list.props = nullptr;
            list.file = nullptr;
            list.playlist = nullptr;
            list.object = nullptr;
            watched.WaitForEnd();
        }
    }
}

// Its frame is on the way and would wait there without end: in a pause, for a reader, or for a receiver.
TEST(PlaylistLife, EndsWithItsLastReferenceAlsoWhileItStandsStill) {
    for (const char* rate : {"0", "4", "2"}) {
        for (const char* frc : {"0", "1"}) {
            SCOPED_TRACE(std::string("rate_control=") + rate + " active_frc=" + frc);
            TestList list;
            list.Set("active_frc", frc);
            list.Set("rate_control", rate);
            list.Set("object::background", "");
            list.Add("red");
            ASSERT_EQ(list.Start(), S_OK);
            if (rate[0] == '0') {
                list.record.WaitForFrames(3);
                ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
            }
            // With "2" the test waits for the list to stand still, not for a recorded frame. With
            // "0" three frames are there already, so one is no further wait.
            rate[0] == '2' ? list.WaitUntilItAwaitsReceiver() : list.record.WaitForFrames(1);
            Watched watched(list.object.Get());
            list.props = nullptr;
            list.file = nullptr;
            list.playlist = nullptr;
            list.object = nullptr;
            watched.WaitForEnd();
        }
    }
}

// A list that loops would wait for it without end.
TEST(PlaylistLife, EndsWithItsLastReferenceAlsoWhileItAwaitsItsOnlySender) {
    TestList sender, list;
    sender.Add("red");
    ASSERT_EQ(sender.Start(), S_OK);
    BStr name;
    sender.object->ObjectNameGet(name.Put());
    list.Set("rate_control", "1");
    // The long duration keeps the item from being over by itself, so that the list is still
    // waiting for this sender when it goes.
    list.Add("nolvaret://" + name.Utf8(), "duration=3600");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(3);
    sender.Close();
    // Counted after the sender's close, so the 25 frames waited for next show that the list runs
    // on without it.
    const size_t shown = list.record.Frames().size();
    list.record.WaitForFrames(shown + 25);    // its last picture, again and again
    const Watched watched(list.object.Get());
    list.props = nullptr;
    list.file = nullptr;
    list.object = nullptr;
    list.playlist = nullptr;
    watched.WaitForEnd();
}

// A client has kept it from a list, and started it: its frame waits for another list to play it.
TEST(PlaylistLife, AFilmEndsWithItsLastReferenceToo) {
    ComPtr<IUnknown> film;
    {
        TestList list;
        list.Add("red")->ItemInnerGet(film.Put());
    }
    ASSERT_EQ(film.As<IZFile>()->FilePlayStart(), S_OK);
    // Each round's frame pointer ends with the loop, so the test itself keeps no frame when it
    // gives up the film.
    for (ComPtr<IZFrame> waiting; !waiting; std::this_thread::yield())
        film.As<IZObject>()->ObjectFrameGet(waiting.Put(), nullptr);
    const Watched watched(film.Get());
    film = nullptr;
    watched.WaitForEnd();
}

// It may never give that back. If it does, its thread is still on the way that the new frames take.
TEST(PlaylistLife, PlaysAnewWhileAClientKeepsAFrameFromBeforeItsClose) {
    for (const char* frc : {"0", "1"}) {
        SCOPED_TRACE(frc);
        const auto gate = std::make_shared<Gate>();
        TestList list;
        list.Set("active_frc", frc);
        list.Add("red");
        // The fifth frame's callback stays in the gate, and its frame with it, until the gate
        // opens. The count then moves past 5, so the frames of the second start go through.
        list.Watch([gate, frames = 0](IZFrame*) mutable {
            if (++frames == 5) gate->Pass();
        });
        ASSERT_EQ(list.Start(), S_OK);
        gate->WaitInside();
        list.Close();
        const size_t before = list.record.Frames().size();
        list.Add("green");
        ASSERT_EQ(list.Start(), S_OK);
        // These have to arrive while the old frame is still held. The further 45 after the gate
        // opens show that its return disturbs nothing.
        list.record.WaitForFrames(before + 5);
        gate->Open();
        list.record.WaitForFrames(before + 50);
    }
}

// That one passed a pause, since it belonged to a transition that runs on over it.
TEST(PlaylistLife, PausesWhileAClientKeepsAFrameFromBeforeItsClose) {
    const auto gate = std::make_shared<Gate>();
    TestList list;
    list.Add(MakeClip({}), "out=0.2");
    const ComPtr<IZProps> next = list.Add(MakeClip({}), "out=0.2").As<IZProps>();
    next->PropsSet(u"transition_in::time", u"2");
    next->PropsSet(u"pause_out", u"true");
    list.Watch([gate, frames = 0](IZFrame*) mutable {
        if (++frames == 20) gate->Pass();
    });
    ASSERT_EQ(list.Start(), S_OK);
    gate->WaitInside();
    list.Close();
    list.Add(MakeClip({}));
    const size_t before = list.record.Frames().size();
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(before + 5);
    list.file->FilePlayPause(0);
    // The comparison with the whole mask asks for all bits of the flag, where a plain test would
    // accept one of several.
    list.record.WaitUntil([](auto& entries) { return (entries.back().flags & eZFF_Pause) == eZFF_Pause; });
    // Opened only after the pause has shown, so the pause can't have depended on the old frame's
    // return.
    gate->Open();
}

TEST(PlaylistLife, GoesOnOnceAClientGivesBackAFrameOfAnItemThatPlaysAnewMeanwhile) {
    const auto gate = std::make_shared<Gate>();
    TestList list;
    list.Set("loop", "true");
    for (const char* colour : {"red", "green", "blue"}) list.Add(colour);
    list.Watch([gate, frames = 0](IZFrame*) mutable {
        if (++frames == 5) gate->Pass();
    });
    ASSERT_EQ(list.Start(), S_OK);
    gate->WaitInside();
    // Away to the second item and back to the first, which thus begins again while the client
    // still holds a frame from before the jumps.
    list.playlist->PlaylistPosSet(1, 0, 0);
    list.playlist->PlaylistPosSet(0, 0, 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(1500));    // its new thread has the item's locks by then
    gate->Open();
    list.record.WaitForFrames(list.record.Frames().size() + 20);
}

TEST(PlaylistLife, RoundsLeaveNoThreads) {
    int threads = 0;
    for (int round = 0; round < 300; ++round) {
        TestList list;
        list.Add(round % 2 ? "red" : "colorbars-pal");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(10);
        list.Close();
        // Measured after a hundred rounds, when what is created once and kept is already there.
        // One thread left behind per round would add 199 by the end, far beyond the margin of 3.
        if (round == 100) threads = CountThreads();
    }
    // Those of the pool come and go: under load it has more for a while.
    for (int tries = 0; tries < 600 && CountThreads() > threads + 3; ++tries)
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_LE(CountThreads(), threads + 3);
}

// Each film and advert is looked at once to learn its length.
TEST(PlaylistLife, ADayWithAdvertsNeedsNoCrowdOfThreads) {
    TestList list;
    std::string day = "<playlist>";
    for (int i = 0; i < 6; ++i)
        day += "<file path='" + MakeClip({.frames = 50}) + "' out='2'><breaks><file path='" + MakeClip({.frames = 25}) +
               "' out='1' break_pos='1'/></breaks></file>";
    ASSERT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, BStr(day + "</playlist>"), nullptr), S_OK);
    int threads = 0;
    // The list is loaded but not started. Fifty looks, 20 ms apart, cover about the first second
    // after the load, and the highest count is what matters.
    for (int looks = 0; looks < 50; ++looks) {
        threads = std::max(threads, CountThreads());
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    EXPECT_LT(threads, 100);
}

TEST(PlaylistLife, ClosesAtAnyMoment) {
    // The fixed seed gives the same delays in each run, here from 0 to just under 20 ms, so the
    // closes are spread over the opening and the first frames.
    std::mt19937 random(5);
    for (int round = 0; round < 100; ++round) {
        TestList list;
        list.Set("active_frc", round % 2 ? "1" : "0");
        for (const char* colour : {"red", "green", "blue"}) list.Add(colour, "out=0.03");
        ASSERT_EQ(list.Start(), S_OK);
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 20'000));
        list.Close();
        EXPECT_EQ(list.State(), eZS_Closed);
    }
}

TEST(PlaylistLife, PlaysOnWheneverItWasStopped) {
    const std::string clip = MakeClip({.frames = 50});
    std::mt19937 random(5);
    for (int round = 0; round < 30; ++round) {
        TestList list;
        list.Set("active_frc", round % 2 ? "1" : "0");
        list.Set("object::background", "");
        list.Add(clip, "out=0.2");
        list.Add(clip, "in=0.4 out=0.6");
        ASSERT_EQ(list.Start(), S_OK);
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 6'000));
        list.file->FilePlayStop(0);
        // Taken after the stop, so that the ten frames waited for are on top of what the first
        // start brought.
        const size_t before = list.record.Frames().size();
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(before + 10);
    }
}

TEST(PlaylistLife, PlaysOnFromAPause) {
    const std::string clip = MakeClip({.frames = 50});
    for (const char* frc : {"0", "1"}) {
        TestList list;
        list.Set("active_frc", frc);
        list.Set("object::background", "");
        list.Add(clip, "out=0.2");
        list.Add(clip, "in=0.4 out=0.6");
        // The pause comes first, without a start before it, and frames are still expected from it.
        ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
        list.record.WaitForFrames(3);
        list.file->FilePlayStop(0);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOF", 2);
    }
}

TEST(PlaylistLife, ManyClientsAtOnce) {
    TestList list;
    for (int i = 0; i < 4; ++i) list.Add("red", "out=0.1");
    std::atomic<int> calls = 0;
    list.listener->onFrame = [&](const Record::Entry&) {    // also from inside a delivery
        // Every seventh frame jumps: call 7 to item 3, call 14 to item 2, call 21 to item 1, call
        // 28 to item 0, as long as no other delivery counts in between.
        if (++calls % 7 == 0) list.playlist->PlaylistPosSet(calls % 4, 0, 0);
        list.playlist->PlaylistGetCount(nullptr, nullptr);
    };
    ASSERT_EQ(list.Start(), S_OK);
    auto client = [&](int seed) {
        std::mt19937 random(seed);
        for (int i = 0; i < 200; ++i) {
            // Values 6 and 7 both fall to the default, so a start is twice as likely as each other
            // call and the list keeps coming back from stops and pauses. Results are ignored, as
            // an index up to 4 may point past the items that are left.
            switch (random() % 8) {
                case 0:
                    list.playlist->PlaylistAdd(nullptr, u"green", u"out=0.1");
                    break;
                case 1:
                    list.playlist->PlaylistRemoveByIndex(random() % 5, 0);
                    break;
                case 2:
                    list.playlist->PlaylistPosSet(random() % 5, 0, 0);
                    break;
                case 3:
                    list.playlist->PlaylistReorder(random() % 5, 1);
                    break;
                case 4:
                    list.file->FilePlayStop(0);
                    break;
                case 5:
                    list.file->FilePlayPause(0);
                    break;
                default:
                    list.file->FilePlayStart();
            }
        }
    };
    std::vector<std::jthread> clients;
    for (int i = 0; i < 3; ++i) clients.emplace_back(client, i);
    // Destroying a jthread joins it, so all clients are done before the close, and before the list
    // and the lambda they refer to go away.
    clients.clear();
    list.Close();
}
