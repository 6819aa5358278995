// Starts the server processes in which media is decoded, lends them to readers, and sees that none is left behind.
#pragma once
#include <chrono>
#include <condition_variable>
#include <functional>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "packer/ReaderHost.h"

namespace nolvaret {

// Any thread may call. A start costs far more than the opening of a small file, so a server that was closed in good
// order serves the next reader, and one stands ready while any is lent. The others end after two idle seconds.
// Starts take turns, one for every four cores.
//
// One thread starts them all and lives until the last has been reaped: the system kills a server when the thread that
// started it ends. Make it with make_shared; that thread and the leases own it too.
class ServerKeeper : public std::enable_shared_from_this<ServerKeeper> {
public:
    ServerKeeper(std::string program, std::vector<std::string> arguments);

    // Null when no server got ready: eight starts failed, or one took longer than `timeout`. For the next ten seconds
    // none is tried, and the answer comes at once. Null also soon after `givesUp` says yes, and when the system has
    // lacked threads, descriptors or memory for half a second: that is no failure, and the next call tries again.
    ServerLease Lend(
        std::chrono::milliseconds timeout, bool unused, const std::function<bool()>& givesUp = [] { return false; });

private:
    using Clock = std::chrono::steady_clock;
    enum class State { Starting, Idle, Lent, Ending, Killed };
    struct Entry {
        std::shared_ptr<ServerProcess> server;
        State state = State::Starting;
        Clock::time_point since = Clock::now();
    };
    using Entries = std::list<Entry>;

    Entry* FindIdle(bool unused) REQUIRES(lock_);
    ServerLease MakeLease(const std::shared_ptr<ServerProcess>& server);
    void TakeBack(ServerProcess& server);
    void Wake() REQUIRES(lock_);

    // The keeper's thread
    void Run();
    void Round() REQUIRES(lock_);
    void Look(Entry& entry, const Entry* spare) REQUIRES(lock_);
    void LookForGreeting(Entry& entry) REQUIRES(lock_);
    bool NeedsAnother() REQUIRES(lock_);
    HRESULT StartServerProcess(std::shared_ptr<ServerProcess>* server);
    void StopServerProcess(Entry& entry) REQUIRES(lock_);
    void NoteFailure(bool endsRound) REQUIRES(lock_);
    void Sleep() REQUIRES(lock_);
    const Entry* Spare() REQUIRES(lock_);
    size_t Count(State state) REQUIRES(lock_);

    const std::string program_;
    const std::vector<std::string> arguments_;

    Lock lock_;
    std::condition_variable_any changed_;    // a server is idle, or a round has failed
    Entries entries_ GUARDED_BY(lock_);
    Descriptor wake_ GUARDED_BY(lock_);    // an eventfd, while the thread runs
    size_t waiting_ GUARDED_BY(lock_) = 0, waitingForUnused_ GUARDED_BY(lock_) = 0;
    int failures_ GUARDED_BY(lock_) = 0;          // in a row
    bool isLacking_ GUARDED_BY(lock_) = false;    // the last start was refused for lack of threads or the like
    Clock::time_point noStartsUntil_ GUARDED_BY(lock_){}, lastReady_ GUARDED_BY(lock_){};
};

}    // namespace nolvaret
