/*
 * Checks events, timers and the end of a process as things that one call can wait for together,
 * and the local clock. The wait returns the index of what was ready, or -1 when the time runs out
 * first, and waiting successfully uses up an automatic event.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <ctime>
#include <thread>

#include "platform/system/LocalTime.h"
#include "platform/system/Waitable.h"

namespace nolvaret {
namespace {

TEST(Waitable, TheLowestIndexWinsAndIsTaken) {
    // The first two are automatic and reset by the wait that takes them. The third is manual and
    // is found again and again until Reset.
    Event first, second, third(Event::Manual);
    Waitable* things[] = {&first, &second, &third};
    EXPECT_EQ(WaitAny(things, 0), -1);
    EXPECT_EQ(WaitAny(things, 1), -1);    // now they have descriptors
    // Set in reverse order, so the order of the results can only come from the places in the
    // array.
    third.Set();
    second.Set();
    first.Set();
    EXPECT_EQ(WaitAny(things, kForever), 0);
    EXPECT_EQ(WaitAny(things, kForever), 1);
    EXPECT_EQ(WaitAny(things, kForever), 2);
    EXPECT_EQ(WaitAny(things, kForever), 2);
    third.Reset();
    EXPECT_EQ(WaitAny(things, 0), -1);
}

// Each round wakes exactly one of the waiting threads, however they wait.
TEST(Waitable, AnAutomaticEventWakesOneThread) {
    // After each Set the main thread waits for "taken", so no two rounds overlap. If one event
    // woke two threads, the count would exceed 300.
    Event event, stop(Event::Manual), taken;
    std::atomic<int> count = 0;
    auto several = [&] {
        Waitable* things[] = {&stop, &event};
        while (WaitAny(things, kForever) == 1) ++count, taken.Set();
    };
    std::thread first(several), second(several), third([&] {
        while (event.Wait(kForever), !stop.Wait(0)) ++count, taken.Set();
    });
    for (int i = 0; i < 300; ++i) {
        event.Set();
        taken.Wait(kForever);
    }
    stop.Set();
    first.join();
    second.join();
    // The third thread waits for the event alone and looks at "stop" only afterwards, so it takes
    // one more event to end it. The other two must be gone by then, or they could compete for it.
    event.Set();
    third.join();
    EXPECT_EQ(count, 300);
}

TEST(Waitable, TimersAndProcessesEnd) {
    Timer once, again;
    // This timer stays far from due while the other one ends three times, each time giving one
    // wake and then none.
    once.Start(std::chrono::hours(1));
    Waitable* timers[] = {&once, &again};
    for (int i = 0; i < 3; ++i) {
        again.Start(std::chrono::microseconds(100));
        EXPECT_EQ(WaitAny(timers, kForever), 1);
        EXPECT_EQ(WaitAny(timers, 0), -1);
    }
    // Starting again with no time replaces the hour, and the timer is due at once.
    once.Start({});
    EXPECT_EQ(WaitAny(timers, kForever), 0);

    int gate[2];
    ASSERT_EQ(pipe(gate), 0);
    pid_t child = fork();
    if (child == 0) {
        char byte;
        // The child's read returns only when no writing end is left open, so it must close its own
        // copy. The parent closes the last one later and thereby decides when the child ends.
        close(gate[1]);
        _exit(static_cast<int>(read(gate[0], &byte, 1)));
    }
    close(gate[0]);
    ProcessEnd process(child);
    Waitable* one[] = {&process};
    EXPECT_EQ(WaitAny(one, 0), -1);
    close(gate[1]);
    EXPECT_EQ(WaitAny(one, kForever), 0);
    // The wait above told only that the process has ended; this collects it.
    waitpid(child, nullptr, 0);
}

TEST(LocalTime, FollowsTheTimeZone) {
    // In this notation the sign counts westwards, so -5:30 is a zone five and a half hours ahead
    // of UTC.
    setenv("TZ", "TST-5:30", 1);
    tzset();
    using namespace std::chrono;
    // The local time less its offset must lie between two readings of the system clock.
    auto before = system_clock::now().time_since_epoch();
    auto local = LocalNow().time_since_epoch() - hours(5) - minutes(30);
    EXPECT_GE(local, before);
    EXPECT_LE(local, system_clock::now().time_since_epoch());
}

}    // namespace
}    // namespace nolvaret
