// Threads with a way to end: a run flag, a wake-up and a stop that waits.
//
//   class Opener {
//   public:
//       ~Opener() { thread_.Stop(); }      // first, while everything is still there
//       void Post(Target target);          // queue_.push_back(target), then thread_.Signal()
//
//   private:
//       void Run(ThreadControl& thread) {
//           while (thread.Wait())
//               while (auto target = Take()) Open(*target);
//       }
//       CSimpleThread<Opener> thread_;     // started with thread_.Start("opener", this, &Opener::Run)
//   };
#pragma once
#include <nolvaret/Results.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <typeinfo>

#include "foundation/RefTime.h"
#include "platform/system/Lock.h"
#include "platform/system/Waitable.h"

namespace nolvaret {

// What a thread and its owner hold together. It outlives the owner: after a call that may have ended the owner, a body
// touches only this until Runs() has said true.
class ThreadControl {
public:
    bool Runs() const { return run_.load(); }    // false: return from the body now

    // Sleeps until a signal comes, the time has passed or the thread is to end, and returns Runs(). A signal that
    // came before counts, once.
    bool Wait(uint32_t milliseconds = kForever);
    // Sleeps through signals, which the next Wait finds; only a stop ends it early. In 100 ns.
    bool Sleep(int64_t time);

    // For a body that waits for other things too: WaitAny({&thread.WakeEvent(), &timer}, kForever).
    Event& WakeEvent() { return wake_; }

private:
    friend class WorkerThread;
    void AskToEnd();
    void MarkEnded();
    bool HasEnded() const;
    bool WaitForEnd(uint32_t milliseconds);

    Event wake_;
    std::atomic<bool> run_{true};
    mutable Lock lock_;
    std::condition_variable_any changed_;    // run_ was cleared, or ended_ set
    bool ended_ GUARDED_BY(lock_) = false;
};

inline constexpr uint32_t kReadingEnds = 1000;    // ms; a disk that hangs doesn't hold up a close for longer

// One thread at a time, which can be started again.
class WorkerThread {
public:
    using Body = std::function<void(ThreadControl&)>;

    explicit WorkerThread(const std::type_info& owner) : owner_(owner) {}
    // Asks a thread that still runs to end and waits for it, or lets it go when it is the caller.
    ~WorkerThread();
    WorkerThread(const WorkerThread&) = delete;
    WorkerThread& operator=(const WorkerThread&) = delete;

    // Stops the thread before it, then runs the body on a new one. The name shows in gdb and top: 15 characters.
    HRESULT Start(const char* name, Body body);

    // Asks the thread to end and waits: S_OK when it has ended, S_FALSE when there was none, Z_E_OWN_THREAD at once
    // when it is the caller. After the time Z_E_TIMEOUT: the thread is let go, and another may be started. So only a
    // body that owns all it touches, because it may sit in a client's call, is stopped with a time.
    HRESULT Stop(uint32_t milliseconds = kForever);

    // Wakes the body. False when no thread runs.
    bool Signal();

    enum class State { None, Runs, Ending };
    State GetState();

private:
    static void Run(const std::string& name, Body& body, ThreadControl& control);
    bool OnOwnThread();
    HRESULT StopCurrent(uint32_t milliseconds) REQUIRES(control_);
    std::thread Forget() REQUIRES(state_);

    const std::type_info& owner_;
    Lock control_;    // Start and Stop, also while they wait > state_
    Lock state_;
    std::shared_ptr<ThreadControl> current_ GUARDED_BY(state_);    // also when its thread has ended by itself
    std::thread thread_ GUARDED_BY(state_);
};

// A thread of the class `Owner`.
template <class Owner>
class CSimpleThread : public WorkerThread {
public:
    CSimpleThread() : WorkerThread(typeid(Owner)) {}

    using WorkerThread::Start;
    HRESULT Start(const char* name, Owner* owner, void (Owner::*body)(ThreadControl&)) {
        return Start(name, [owner, body](ThreadControl& thread) { (owner->*body)(thread); });
    }
};

}    // namespace nolvaret
