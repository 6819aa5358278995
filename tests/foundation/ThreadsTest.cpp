/*
 * Runs worker threads, a part that is made on first request and a wait with a due time through the
 * cases where threads race, fail or outlast their owner. Test bodies run on a CSimpleThread and
 * report back through latches, promises and atomics, so the checks rest on events and not on
 * sleeping. A body gets a ThreadControl, whose Wait and Runs tell it when to finish. Stop then
 * collects the thread, and its HRESULT tells whether there was one to collect.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <future>
#include <latch>

#include "foundation/DateTime.h"
#include "foundation/OnDemand.h"
#include "foundation/ScheduledWait.h"
#include "foundation/SimpleThread.h"

namespace nolvaret {
namespace {

// woken is declared before thread and so is destroyed after it, which keeps the counter valid for
// Run while the thread object still exists.
struct Owner {
    // Each Wait that returns true counts as one wake-up, and false ends the loop and with it the
    // body.
    void Run(ThreadControl& thread) {
        while (thread.Wait()) ++woken, woken.notify_all();
    }
    std::atomic<int> woken{0};
    CSimpleThread<Owner> thread;
};

using State = WorkerThread::State;

TEST(LazyPart, IsTheSameOneForAllThreads) {
    struct Part {
        explicit Part(std::atomic<int>& alive) : alive(alive) { ++alive; }
        ~Part() { --alive; }
        std::atomic<int>& alive;
    };
    std::atomic<int> alive{0};
    for (int round = 0; round < 200; ++round) {
        LazyPart<Part> part;
        ASSERT_FALSE(part.Made());
        // Holds both callers back until each has arrived, so that they reach Get together. The
        // race is short, hence the 200 rounds.
        std::latch begin{2};
        auto ask = [&] {
            begin.arrive_and_wait();
            return &part.Get(alive);
        };
        auto other = std::async(std::launch::async, ask);
        Part* const mine = ask();
        ASSERT_EQ(other.get(), mine);
        // A losing thread that built a Part of its own would raise this to 2.
        ASSERT_EQ(alive, 1);
    }
    EXPECT_EQ(alive, 0);
}

TEST(CSimpleThread, GoesOnAfterAnException) {
    Owner owner;
    std::atomic<int> runs{0};
    std::latch again{1};
    // The first run throws and the thread calls the body again. The second run stays in Wait, so
    // that Stop still finds a thread and returns S_OK.
    owner.thread.Start("test", [&](ThreadControl& thread) {
        if (++runs == 1) throw std::bad_alloc();
        again.count_down();
        thread.Wait();
    });
    again.wait();
    EXPECT_EQ(owner.thread.Stop(), S_OK);
    EXPECT_EQ(runs, 2);
}

TEST(CSimpleThread, WakesAndStops) {
    Owner owner;
    EXPECT_EQ(owner.thread.Stop(), S_FALSE);
    EXPECT_FALSE(owner.thread.Signal());
    EXPECT_EQ(owner.thread.Start("test", nullptr), E_INVALIDARG);
    for (int i = 0; i < 2; ++i) {    // the second start stops the first thread
        // Read before the signal: the wait below returns once the value differs from this one,
        // even if the thread has already counted.
        int before = owner.woken;
        EXPECT_EQ(owner.thread.Start("test", &owner, &Owner::Run), S_OK);
        EXPECT_EQ(owner.thread.GetState(), State::Runs);
        EXPECT_TRUE(owner.thread.Signal());
        owner.woken.wait(before);
    }
    EXPECT_EQ(owner.thread.Stop(), S_OK);
    EXPECT_EQ(owner.thread.GetState(), State::None);
    EXPECT_EQ(owner.woken, 2);
}

TEST(CSimpleThread, CollectsAThreadThatEndedByItself) {
    CSimpleThread<Owner> thread;
    thread.Start("test", [](ThreadControl&) {});
    while (thread.GetState() != State::None) std::this_thread::yield();
    EXPECT_EQ(thread.Stop(), S_FALSE);
    thread.Start("test", [](ThreadControl&) { throw 1; });    // must not end the process
    while (thread.GetState() != State::None) std::this_thread::yield();
}

TEST(CSimpleThread, DoesNotWaitForItself) {
    CSimpleThread<Owner> thread;
    std::promise<HRESULT> stopped, started;
    thread.Start("test", [&](ThreadControl& control) {
        // The call cannot wait for its own thread and says so, yet the request to stop is kept:
        // Runs is false right after it.
        stopped.set_value(thread.Stop());
        EXPECT_FALSE(control.Runs());
        started.set_value(thread.Start("again", [](ThreadControl&) {}));
    });
    EXPECT_EQ(stopped.get_future().get(), Z_E_OWN_THREAD);
    EXPECT_EQ(started.get_future().get(), Z_E_OWN_THREAD);
    // The promises are destroyed before the thread object, so the body must be done with them by
    // here.
    thread.Stop();
}

// A client's callback may release the last reference to the object whose thread it runs on.
TEST(CSimpleThread, OutlivesAnOwnerThatEndsOnIt) {
    std::promise<bool> seen;
    auto owner = std::make_unique<Owner>();
    Owner* raw = owner.get();
    // Keeps the body from destroying the owner while Start is still at work on it.
    std::latch handedOver{1};
    raw->thread.Start("test", [&](ThreadControl& control) {
        handedOver.wait();
        // Destroys the thread object from inside its own body. The control must remain usable
        // afterwards and report that the thread is to end.
        owner.reset();
        seen.set_value(control.Runs());
    });
    handedOver.count_down();
    EXPECT_FALSE(seen.get_future().get());
}

TEST(CSimpleThread, LetsGoOfAThreadThatDoesNotReturn) {
    auto returns = std::make_shared<std::latch>(1);    // owned by the body too: it goes on without us
    auto ended = std::make_shared<std::promise<bool>>();
    std::future<bool> runs = ended->get_future();
    {
        CSimpleThread<Owner> thread;
        std::latch inside{1};
        thread.Start("test", [returns, ended, entered = &inside](ThreadControl& control) {
            entered->count_down();
            returns->wait();
            ended->set_value(control.Runs());
        });
        inside.wait();
        // The body is stuck in its latch, so the wait runs out. The object gives the thread up and
        // can start another while the old one still lives.
        EXPECT_EQ(thread.Stop(1), Z_E_TIMEOUT);
        EXPECT_EQ(thread.GetState(), State::None);
        EXPECT_EQ(thread.Start("next", [](ThreadControl& control) { control.Wait(); }), S_OK);
        EXPECT_EQ(thread.Stop(), S_OK);
    }
    returns->count_down();
    EXPECT_FALSE(runs.get());
}

TEST(CSimpleThread, LeavesNoThreads) {
    // Linux lists one entry here for each thread of the process.
    auto count = [] {
        auto tasks = std::filesystem::directory_iterator("/proc/self/task");
        return std::distance(begin(tasks), end(tasks));
    };
    auto before = count();
    for (int i = 0; i < 1000; ++i) {
        Owner owner;
        owner.thread.Start("test", &owner, &Owner::Run);
        if (i % 2) owner.thread.Signal();
        owner.thread.Stop();
    }
    EXPECT_LT(count(), before + 10);    // the system lists a thread a little longer than it runs
}

TEST(WaitUntilDue, EndsAtItsTimeOrWithASignalOrTheThread) {
    CSimpleThread<Owner> thread;
    std::promise<int64_t> late;
    thread.Start("test", [&](ThreadControl& control) {
        // Left pending on purpose, so that the first wait below ends by a signal and not by its
        // time.
        thread.Signal();
        EXPECT_TRUE(WaitUntilDue(control, kSecond));    // takes the signal, which would end the next wait early
        // 5.5 ms in units of 100 ns. The due time is taken before the wait begins, so a negative
        // lateness would mean that the wait ended early.
        const int64_t time = 5 * kMillisecond + 5000, due = GetLocalFileTime() + time;
        EXPECT_TRUE(WaitUntilDue(control, time));
        late.set_value(GetLocalFileTime() - due);
        // An hour is far longer than the test may take: only Stop ends this loop.
        while (WaitUntilDue(control, 3600 * kSecond)) {
        }
    });
    EXPECT_GE(late.get_future().get(), 0);
    thread.Stop();
}

}    // namespace
}    // namespace nolvaret
