// A mutex that the compiler checks: `GUARDED_BY(lock_)` on a member makes clang++ -Wthread-safety report every access
// without the lock. The marks cost nothing and mean nothing to g++.
#pragma once
#include <mutex>

#ifdef __clang__
#define NOLVARET_MARK(mark) __attribute__((mark))
#else
#define NOLVARET_MARK(mark)
#endif
#define CAPABILITY(name) NOLVARET_MARK(capability(name))
#define SCOPED_CAPABILITY NOLVARET_MARK(scoped_lockable)
#define GUARDED_BY(lock) NOLVARET_MARK(guarded_by(lock))
#define REQUIRES(...) NOLVARET_MARK(requires_capability(__VA_ARGS__))
#define ACQUIRE(...) NOLVARET_MARK(acquire_capability(__VA_ARGS__))
#define ACQUIRE_SHARED(...) NOLVARET_MARK(acquire_shared_capability(__VA_ARGS__))
#define RELEASE(...) NOLVARET_MARK(release_capability(__VA_ARGS__))
#define TRY_ACQUIRE(...) NOLVARET_MARK(try_acquire_capability(__VA_ARGS__))
#define EXCLUDES(...) NOLVARET_MARK(locks_excluded(__VA_ARGS__))
#define NO_THREAD_SAFETY_ANALYSIS NOLVARET_MARK(no_thread_safety_analysis)

namespace nolvaret {

class CAPABILITY("mutex") Lock {
public:
    void lock() ACQUIRE() { mutex_.lock(); }
    void unlock() RELEASE() { mutex_.unlock(); }
    bool try_lock() TRY_ACQUIRE(true) { return mutex_.try_lock(); }

private:
    std::mutex mutex_;
};

// Holds a Lock for a scope; waits on a condition_variable_any take it directly:
//   while (queue_.empty()) wake_.wait(hold);
class SCOPED_CAPABILITY Hold {
public:
    explicit Hold(Lock& lock) ACQUIRE(lock) : lock_(lock) { lock_.lock(); }
    ~Hold() RELEASE() {
        if (held_) lock_.unlock();
    }
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;

    void lock() ACQUIRE() {
        lock_.lock();
        held_ = true;
    }
    void unlock() RELEASE() {
        held_ = false;
        lock_.unlock();
    }

private:
    Lock& lock_;
    bool held_ = true;
};

}    // namespace nolvaret
