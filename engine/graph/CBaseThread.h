// A thread that only waits for events and tells its owner of each.
#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "foundation/SimpleThread.h"

namespace nolvaret {

// Any thread may call, the handler too. The destructor waits for the thread, or lets it go when it is the caller: the
// handler then has to own what it touches, the events included.
class CBaseThread {
public:
    // With the index of an event that is set, and once with kLoopEnded. An exception ends the loop.
    using Handler = std::function<void(uint32_t index)>;
    static constexpr uint32_t kLoopEnded = 0xFFFFFFFF;

    // S_FALSE while a thread is held: from its start until it has ended and was asked to.
    HRESULT StartOnce(const char* name, Handler handler, std::vector<Waitable*> events);

    // S_OK when it has ended or there was none. S_FALSE after the time, from the thread itself and during another stop:
    // it ends when the handler returns.
    HRESULT StopOnce(uint32_t timeoutMs);

private:
    struct Run {
        Event ended{Event::Manual};
        std::atomic<std::thread::id> thread{};
        std::atomic<bool> askedToEnd = false;
    };
    static void ThreadLoop(ThreadControl& control, const Handler& handler, std::vector<Waitable*> events);
    HRESULT Stop(uint32_t timeoutMs);

    std::atomic<bool> stopping_ = false;
    Lock lock_;    // never held while a handler is waited for
    std::shared_ptr<Run> run_ GUARDED_BY(lock_);
    CSimpleThread<CBaseThread> thread_;
};

}    // namespace nolvaret
