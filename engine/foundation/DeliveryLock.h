// A lock for threads that deliver frames. Its holder may stay in a client's callback or in a pause indefinitely, so a
// waiting thread polls, and asks every millisecond whether to give up.
#pragma once
#include <sys/types.h>

#include <chrono>
#include <optional>
#include <thread>

#include "platform/system/Lock.h"
#include "platform/system/Thread.h"

namespace nolvaret {

class CAPABILITY("mutex") DeliveryLock {
public:
    class ClientsTurn;

    // Holds the lock for a scope. Test it: it isn't held when giveUp() was true.
    class SCOPED_CAPABILITY Guard {
    public:
        template <class GiveUp>
        Guard(DeliveryLock& lock, GiveUp giveUp) ACQUIRE(lock) NO_THREAD_SAFETY_ANALYSIS : lock_(lock) {
            TryUntil([this] { return Take(); }, giveUp);
        }
        ~Guard() RELEASE() NO_THREAD_SAFETY_ANALYSIS { Release(); }
        Guard(const Guard&) = delete;
        Guard& operator=(const Guard&) = delete;

        void Release() RELEASE();    // before the scope ends
        explicit operator bool() const { return held_; }

    private:
        friend ClientsTurn;
        bool Take();

        static thread_local Guard* innermost;    // of those that hold

        DeliveryLock& lock_;
        bool held_ = false;
        Guard* outer_ = nullptr;
    };

    // In its scope the calling thread is in a client's code, which may not return. See Renew.
    class ClientsTurn {
    public:
        ClientsTurn();
        ~ClientsTurn();
        ClientsTurn(const ClientsTurn&) = delete;
        ClientsTurn& operator=(const ClientsTurn&) = delete;

        static bool IsHere() { return innermost != nullptr; }    // the calling thread
        // For any thread: whether that one has been in its present turn for more than a second.
        static bool LastsLong(pid_t thread);

    private:
        struct Turns;
        static Turns& All();
        const Guard* End() const { return outer_ ? outer_->first_ : nullptr; }    // that one is in a turn already
        void TakeBack(Guard* guard) const;

        static thread_local const ClientsTurn* innermost;

        Guard* const first_;
        const ClientsTurn* const outer_;
        const pid_t thread_;
        const std::chrono::steady_clock::time_point since_ = std::chrono::steady_clock::now();
        ClientsTurn* before_;    // of any thread
    };

    // The object is opened anew. From now on a client that keeps a frame from before for more than a second loses the
    // lock to the next thread that wants it. When he returns, his thread waits until it has it again.
    void Renew();

    bool HeldHere() const;    // by the calling thread

private:
    using Clock = std::chrono::steady_clock;

    bool Take(bool comesBack);
    void Leave();
    void Lend();
    bool Keep();    // behind Lend; false: another thread has taken it over
    void TakeBack();

    mutable Lock state_;    // a leaf, held for a moment
    std::thread::id holder_ GUARDED_BY(state_);
    std::optional<Clock::time_point> lentSince_ GUARDED_BY(state_);    // the holder is in a client's code
    bool isOld_ GUARDED_BY(state_) = false;                            // it has held the lock since before Renew
    int returning_ GUARDED_BY(state_) = 0;                             // threads that wait in TakeBack
};

}    // namespace nolvaret
