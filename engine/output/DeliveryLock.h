// A lock for threads that deliver frames. Its holder may stay in a client's callback or in a pause indefinitely, so a
// waiting thread polls, and asks every millisecond whether to give up.
#pragma once
#include <atomic>
#include <thread>
#include <utility>

#include "platform/system/Lock.h"
#include "platform/system/Thread.h"

namespace nolvaret {

class CAPABILITY("mutex") DeliveryLock {
public:
    // Holds the lock for a scope. Test it: it isn't held when giveUp() was true.
    class SCOPED_CAPABILITY Guard {
    public:
        template <class GiveUp>
        Guard(DeliveryLock& lock, GiveUp giveUp) ACQUIRE(lock) NO_THREAD_SAFETY_ANALYSIS
            : lock_(lock),
              held_(TryUntil([&] { return lock.lock_.try_lock(); }, giveUp)) {
            if (held_) lock_.holder_ = std::this_thread::get_id();
        }
        ~Guard() RELEASE() NO_THREAD_SAFETY_ANALYSIS { Release(); }
        Guard(const Guard&) = delete;
        Guard& operator=(const Guard&) = delete;

        void Release() RELEASE() NO_THREAD_SAFETY_ANALYSIS {    // before the scope ends
            if (!std::exchange(held_, false)) return;
            lock_.holder_ = std::thread::id();
            lock_.lock_.unlock();
        }
        explicit operator bool() const { return held_; }

    private:
        DeliveryLock& lock_;
        bool held_;
    };

    // True if the calling thread holds it.
    bool HeldHere() const { return holder_ == std::this_thread::get_id(); }

private:
    Lock lock_;
    std::atomic<std::thread::id> holder_{};
};

}    // namespace nolvaret
