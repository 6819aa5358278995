// A lock for threads that deliver frames. Its holder may sit in a client's call or in a pause, so a thread that wants
// it looks every millisecond whether its own frame still counts.
#pragma once
#include <chrono>
#include <thread>

#include "platform/system/Lock.h"

namespace nolvaret {

class CAPABILITY("mutex") DeliveryLock {
public:
    // Holds the lock for a scope. Test it: it isn't held when giveUp() was true.
    class SCOPED_CAPABILITY Guard {
    public:
        template <class GiveUp>
        Guard(DeliveryLock& lock, GiveUp giveUp) ACQUIRE(lock) NO_THREAD_SAFETY_ANALYSIS : lock_(lock.lock_) {
            while (!(held_ = lock_.try_lock()) && !giveUp()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        ~Guard() RELEASE() NO_THREAD_SAFETY_ANALYSIS {
            if (held_) lock_.unlock();
        }
        Guard(const Guard&) = delete;
        Guard& operator=(const Guard&) = delete;

        explicit operator bool() const { return held_; }

    private:
        Lock& lock_;
        bool held_ = false;
    };

private:
    Lock lock_;
};

}    // namespace nolvaret
