/*
 * Drives a ServerKeeper with real servers, small shell scripts and a system that refuses it
 * threads, processes or descriptors, and judges it from outside: by process ids, by this process's
 * children and by the use count of the keeper's pointer. Replacements for pthread_create and
 * posix_spawn refuse as many calls as two global counters say and pass the rest on. A lease goes
 * back when its pointer is reset or goes out of scope, and the keeper's work may go on in the
 * background after that, so several tests wait for it to finish.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <nolvaret/Ids.h>
#include <pthread.h>
#include <spawn.h>
#include <sys/ptrace.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>

#include "platform/com/Registration.h"
#include "readers/ServerKeeper.h"
#include "readers/ServerLaunch.h"
#include "tests/media/Clips.h"
#include "tests/server/Processes.h"

static std::atomic<int> threadsRefused{0}, processesRefused{0};
extern "C" __attribute__((visibility("default"))) int pthread_create(pthread_t* thread, const pthread_attr_t* how,
                                                                     void* (*run)(void*), void* argument) noexcept {
    // RTLD_NEXT finds the library's own function behind this one; a call by name would come back
    // here for ever.
    static const auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    // The first check leaves an idle counter at zero. The decrement then hands out the refusals:
    // with 1 left and two threads past the check, one gets EAGAIN and the other its thread.
    return threadsRefused > 0 && threadsRefused-- > 0 ? EAGAIN : create(thread, how, run, argument);
}
extern "C" __attribute__((visibility("default"))) int posix_spawn(pid_t* id, const char* path,
                                                                  const posix_spawn_file_actions_t* files,
                                                                  const posix_spawnattr_t* how, char* const arguments[],
                                                                  char* const environment[]) noexcept {
    static const auto spawn = reinterpret_cast<decltype(&posix_spawn)>(dlsym(RTLD_NEXT, "posix_spawn"));
    // posix_spawn reports a failure by its result and not by errno, so a refusal looks just like
    // the system's own.
    return processesRefused > 0 && processesRefused-- > 0 ? EAGAIN
                                                          : spawn(id, path, files, how, arguments, environment);
}

namespace nolvaret {
namespace {

using namespace std::chrono_literals;

std::shared_ptr<ServerKeeper> KeeperOf(const std::string& program) {
    return std::make_shared<ServerKeeper>(
        program, std::vector<std::string>{ToText(CLSID_ZDecoderReader), std::to_string(getpid())});
}

TEST(ServerKeeper, LendsAFitServerFiftyTimesAndLeavesNoneBehind) {
    auto keeper = KeeperOf(GetServerExePath());
    ServerLease server;
    std::thread([&] { server = keeper->Lend(60s, false); }).join();    // it outlives the thread that asked
    ASSERT_TRUE(server);
    const pid_t first = server->process.Id();
    WaitUntil([] { return Children().size() == 2; });    // and a spare
    // The lease above was the first, so leases 2 to 50 must bring the same process and lease 51
    // another one.
    for (int opening = 2; opening <= 51; ++opening) {
        server->isFitForMore = true;
        server.reset();
        server = keeper->Lend(60s, false);
        ASSERT_EQ(server->process.Id() == first, opening <= 50) << opening;
    }
    const pid_t second = server->process.Id();
    server->isFitForMore = true;
    server.reset();
    // With true the keeper hands out another process, although the second one has just come back
    // fit.
    server = keeper->Lend(60s, true);
    EXPECT_NE(server->process.Id(), second);

    kill(server->process.Id(), SIGSTOP);    // deaf to the request to end
    server.reset();
    // A use count of 1 means that only the test's pointer is left and nothing in the background
    // still holds the keeper.
    WaitUntil([&] { return Children().empty() && keeper.use_count() == 1; });
}

// Linux reports the end of a traced process to its tracer first, and the parent can't reap it
// until the tracer has waited for it or gone. This debugger never waits, so the dead server stays
// until the debugger exits.
TEST(ServerKeeper, ReapsAServerThatDiedUnderADebugger) {
    auto keeper = KeeperOf(GetServerExePath());
    ServerLease server = keeper->Lend(60s, false);
    ASSERT_TRUE(server);
    WaitUntil([] { return Children().size() == 2; });
    const pid_t traced = server->process.Id();
    Descriptor ours, theirs;
    ASSERT_TRUE(Link::MakePair(&ours, &theirs));
    char isAttached = 0;
    const pid_t debugger = fork();
    ASSERT_GE(debugger, 0);
    if (debugger == 0) {
        isAttached = ptrace(PTRACE_SEIZE, traced, nullptr, nullptr) == 0;
        // The byte has to travel by socket, since fork shares no ordinary memory. After that recv
        // holds the debugger, and with it the trace, until the parent's shutdown.
        if (write(theirs.Get(), &isAttached, 1) == 1) recv(theirs.Get(), &isAttached, 1, 0);
        _exit(EXIT_SUCCESS);
    }
    EXPECT_EQ(read(ours.Get(), &isAttached, 1), 1);
    server->process.Kill();
    server.reset();
    WaitUntil([] { return Children().size() <= 2; });    // the spare has gone, so the keeper has seen the other's end
    // Closing this end wouldn't wake the debugger, which has a copy of it from the fork; shutdown
    // acts on the socket itself.
    shutdown(ours.Get(), SHUT_RDWR);
    waitpid(debugger, nullptr, 0);
    WaitUntil([&] { return keeper.use_count() == 1; });
    EXPECT_TRUE(Children().empty());
    // Skipping comes last, so that the processes are cleared away and the other checks made even
    // where tracing is forbidden.
    if (!isAttached) GTEST_SKIP() << "this user may not trace processes";
}

TEST(ServerKeeper, TriesAgainWhereTheSystemHasNoThreadOrProcessForAMoment) {
    threadsRefused = 1;
    processesRefused = 2;
    EXPECT_TRUE(KeeperOf(GetServerExePath())->Lend(60s, false));
    // Zero shows that every refusal was met, and leaves none over for later tests.
    EXPECT_EQ(threadsRefused + processesRefused, 0);
}

TEST(ServerKeeper, StartsServersAgainAsSoonAsTheSystemHasDescriptors) {
    auto keeper = KeeperOf(GetServerExePath());
    const ServerLease first = keeper->Lend(60s, false);
    WaitUntil([] { return Children().size() == 2; });    // and a spare
    rlimit usual{};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
    // Only the soft limit falls. Open descriptors stay usable, new ones can't be had, and an
    // unprivileged process may raise the limit again because the hard one is kept.
    const rlimit full{0, usual.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &full), 0);
    const ServerLease spare = keeper->Lend(60s, false);
    // The spare ran before the limit fell and could still be lent; this lease needs a new process
    // and gets none.
    ServerLease next = keeper->Lend(60s, false);
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
    EXPECT_TRUE(spare);
    EXPECT_FALSE(next);
    const auto latest = std::chrono::steady_clock::now() + 5s;    // half the rest after a failure
    while (!next && std::chrono::steady_clock::now() < latest) next = keeper->Lend(60s, false);
    EXPECT_TRUE(next);
}

TEST(ServerKeeper, GivesUpOnAProgramThatNeverGetsReadyAndThenAnswersAtOnce) {
    const struct {
        const char* name;
        std::string script;
        std::chrono::milliseconds wait;
        int launches;
    } cases[] = {
        {"ends", "exit 0", 60s, 8},
        {"other-build", "printf '\\4\\0\\0\\0\\0\\0\\0\\0\\0\\0\\0\\0\\0\\0\\0\\0' >&3; exec sleep 60", 60s, 8},
        {"stopped", "kill -STOP $$", 60s, 8},
        {"silent", "exec sleep 60", 1s, 1}};
    for (const auto& c : cases) {
        const std::string log = MakeFile(std::string(c.name) + ".log", "");
        // Each launch appends one newline to the log, so its size in bytes is the number of
        // launches.
        const std::string program = MakeFile(c.name, "#!/bin/sh\necho >>" + log + "\n" + c.script + "\n");
        chmod(program.c_str(), 0700);
        auto keeper = KeeperOf(program);
        EXPECT_FALSE(keeper->Lend(c.wait, false)) << c.name;
        // With an hour to wait, a keeper that began all over again would show up as a hang.
        EXPECT_FALSE(keeper->Lend(1h, false)) << c.name;
        WaitUntil([&] { return keeper.use_count() == 1; });
        EXPECT_EQ(ReadWholeFile(log).size(), c.launches) << c.name;
    }
    EXPECT_FALSE(KeeperOf("/no/such/ZServer")->Lend(1h, false));
    WaitUntil([] { return Children().empty(); });
}

}    // namespace
}    // namespace nolvaret
