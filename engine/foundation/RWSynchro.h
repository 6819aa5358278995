// The lock of an object that many threads call: several readers or one writer.
#pragma once
#include <sys/types.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace nolvaret {

// The writer may take the lock again, for reading too. A reader gets in while a writer waits, so a thread that reads
// may read again; but it must never ask to write. Reading costs one atomic step while there is no writer.
class CRWSynchroLiteRW {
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

    // The label of the present or the last writer.
    const char* LastWriter() const { return label_.load(std::memory_order_relaxed); }
    // 0: no writer.
    pid_t GetOwnerThreadId() const { return writer_.load(std::memory_order_relaxed); }

private:
    bool TryRead();
    bool TryWrite();
    template <class Try>
    void WaitUntil(Try attempt);
    void Release(uint32_t before);

    // One for the writer, one while a thread sleeps, and the readers above them.
    static constexpr uint32_t kWriting = 1, kWaiting = 2, kReader = 4;
    std::atomic<uint32_t> state_{0};
    std::atomic<pid_t> writer_{0};
    int depth_ = 0;    // how often the writer holds it
    std::atomic<const char*> label_{nullptr};
    std::mutex sleep_;
    std::condition_variable freed_;
};

enum class LockMode { Read, Write };

// Holds a lock for a scope. A null lock is held as nothing.
class LockGuard {
public:
    LockGuard(CRWSynchroLiteRW& lock, LockMode mode, const char* label = nullptr) : LockGuard(&lock, mode, label) {}
    LockGuard(CRWSynchroLiteRW* lock, LockMode mode, const char* label = nullptr);
    // For a thread that must not wait for the lock, such as one that delivers a frame: tries every millisecond until
    // giveUp() is true. Test the guard before use.
    template <class GiveUp>
    LockGuard(CRWSynchroLiteRW& lock, LockMode mode, const char* label, GiveUp giveUp);
    ~LockGuard();
    LockGuard(const LockGuard&) = delete;
    LockGuard& operator=(const LockGuard&) = delete;

    explicit operator bool() const { return lock_ != nullptr; }

private:
    static void SleepMillisecond();

    CRWSynchroLiteRW* lock_;
    LockMode mode_;
};

template <class GiveUp>
LockGuard::LockGuard(CRWSynchroLiteRW& lock, LockMode mode, const char* label, GiveUp giveUp)
    : lock_(nullptr), mode_(mode) {
    for (;; SleepMillisecond()) {
        if (mode == LockMode::Write ? lock.LockWrite(false, label) : lock.LockRead(false)) {
            lock_ = &lock;
            return;
        }
        if (giveUp()) return;
    }
}

}    // namespace nolvaret
