// Preloaded into the tests and their servers, this holds threads up as a busy machine would: now and then, around a
// lock or at a thread's start. That brings out races which plain runs hardly ever meet.
#include <dlfcn.h>
#include <pthread.h>

#include <cerrno>
#include <chrono>
#include <cstdint>
#include <random>
#include <thread>

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::microseconds kLongestDelay{250'000};
constexpr uint32_t kDelayOctaves = 7, kLockOctaves = 10;    // short delays and early locks are the likelier ones
constexpr int kRunsPerDelay = 2;                            // a thread runs so many times as long as it was held up

class ThreadJitter {
public:
    // The lock is picked by count: by time it would always be the first one after a wait.
    void AtLock() {
        if (locksToGo_ > 0) {
            if (--locksToGo_ == 0) Delay();
        } else if (Clock::now() >= runsUntil_) {
            const uint32_t most = 1U << Below(kLockOctaves);
            locksToGo_ = 1 + Below(most);
        }
    }
    void OnceIn(uint32_t times) {
        if (Below(times) == 0) Delay();
    }

private:
    uint32_t Below(uint32_t limit) { return std::uniform_int_distribution<uint32_t>(0, limit - 1)(random_); }
    void Delay() {
        const int error = errno;
        const uint32_t most = static_cast<uint32_t>(kLongestDelay.count()) >> Below(kDelayOctaves);
        const std::chrono::microseconds delay(Below(most));
        std::this_thread::sleep_for(delay);
        runsUntil_ = Clock::now() + kRunsPerDelay * delay;
        errno = error;
    }

    std::minstd_rand random_{static_cast<uint32_t>(Clock::now().time_since_epoch().count())};
    Clock::time_point runsUntil_;
    uint32_t locksToGo_ = 0;
};

thread_local ThreadJitter jitter;

template <class Function>
Function* Original(const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

struct ThreadStart {
    void* (*run)(void*);
    void* argument;
};

void* StartLate(void* given) {
    const ThreadStart start = *static_cast<ThreadStart*>(given);
    delete static_cast<ThreadStart*>(given);
    jitter.OnceIn(3);
    return start.run(start.argument);
}

}    // namespace

#pragma GCC visibility push(default)

int pthread_mutex_lock(pthread_mutex_t* mutex) noexcept {
    static const auto lock = Original<int(pthread_mutex_t*)>("pthread_mutex_lock");
    jitter.AtLock();
    return lock(mutex);
}

int pthread_mutex_unlock(pthread_mutex_t* mutex) noexcept {
    static const auto unlock = Original<int(pthread_mutex_t*)>("pthread_mutex_unlock");
    const int result = unlock(mutex);
    jitter.AtLock();
    return result;
}

int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*run)(void*), void* argument) noexcept {
    static const auto create =
        Original<int(pthread_t*, const pthread_attr_t*, void* (*)(void*), void*)>("pthread_create");
    auto* start = new ThreadStart{run, argument};
    const int result = create(thread, attributes, StartLate, start);
    if (result != 0) delete start;
    jitter.OnceIn(8);
    return result;
}

#pragma GCC visibility pop
