// The lock of an object that many threads call: several readers or one writer.
#pragma once
#include <sys/types.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>

#include "platform/system/Lock.h"
#include "platform/system/Thread.h"

namespace nolvaret {

// The writer may take the lock again, for reading too. A reader gets in while a writer waits, so a thread that reads
// may read again; but it must never ask to write. Reading costs one atomic step while there is no writer.
class CAPABILITY("mutex") CRWSynchroLiteRW {
public:
    CRWSynchroLiteRW() = default;
    CRWSynchroLiteRW(const CRWSynchroLiteRW&) = delete;
    CRWSynchroLiteRW& operator=(const CRWSynchroLiteRW&) = delete;

    // True when held; without `wait`, false when the lock is busy. The label names the operation, to show in a
    // debugger why an object is busy; the text must stay valid for good.
    bool LockRead(bool wait = true);
    bool LockWrite(bool wait = true, const char* label = nullptr);
    void UnlockRead();
    void UnlockWrite();

    // 0: no writer.
    pid_t GetOwnerThreadId() const { return writer_.load(std::memory_order_relaxed); }

private:
    bool TryRead();
    bool TryWrite();
    template <class Try>
    void WaitUntil(Try attempt);
    void Release(uint32_t before);

    // Where threads sleep until a lock is free. A few for all locks, since each object has several of those.
    struct Bed {
        std::mutex lock;
        std::condition_variable freed;
    };
    Bed& Place() const;

    // One for the writer, one while a thread sleeps, and the readers above them.
    static constexpr uint32_t kWriting = 1, kWaiting = 2, kReader = 4;
    std::atomic<uint32_t> state_{0};
    std::atomic<pid_t> writer_{0};
    int depth_ = 0;    // how often the writer holds it
    std::atomic<const char*> label_{nullptr};
};

// Holds the lock for writing for a scope.
class SCOPED_CAPABILITY LockGuard {
public:
    explicit LockGuard(CRWSynchroLiteRW& lock, const char* label = nullptr) ACQUIRE(lock)
        : lock_(lock), held_(lock.LockWrite(true, label)) {}
    // For a thread that must not wait for the lock, such as one that delivers a frame: tries every millisecond until
    // giveUp() is true. Test the guard before use.
    template <class GiveUp>
    LockGuard(CRWSynchroLiteRW& lock, const char* label, GiveUp giveUp) ACQUIRE(lock)
        : lock_(lock), held_(TryUntil([&] { return lock.LockWrite(false, label); }, giveUp)) {}
    ~LockGuard() RELEASE() {
        if (held_) lock_.UnlockWrite();
    }
    LockGuard(const LockGuard&) = delete;
    LockGuard& operator=(const LockGuard&) = delete;

    explicit operator bool() const { return held_; }

private:
    CRWSynchroLiteRW& lock_;
    const bool held_;
};

// The same for reading.
class SCOPED_CAPABILITY ReadGuard {
public:
    explicit ReadGuard(CRWSynchroLiteRW& lock) ACQUIRE_SHARED(lock) : lock_(lock) { lock.LockRead(); }
    ~ReadGuard() RELEASE() { lock_.UnlockRead(); }
    ReadGuard(const ReadGuard&) = delete;
    ReadGuard& operator=(const ReadGuard&) = delete;

private:
    CRWSynchroLiteRW& lock_;
};

}    // namespace nolvaret
