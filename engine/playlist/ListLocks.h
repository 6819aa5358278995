// The locks of a playlist.
#pragma once
#include <nolvaret/ComPtr.h>

#include <atomic>
#include <functional>
#include <vector>

#include "foundation/RWSynchro.h"

namespace nolvaret {

// API lock > list lock > use of an item (ItemUse.h) > the locks of what the item plays.
//
// A thread that delivers frames may be in a client's call while another thread closes the item that they come from, and
// waits for that delivery with one of these locks held. So such a thread doesn't wait without end: while something is
// being closed it only tries, every millisecond, and gives up. That is why both holds are tested before use.
class ListLocks {
public:
    explicit ListLocks(CRWSynchroLiteRW& list) : list_(list) {}    // the object lock of the playlist

    // Around every wait for threads that deliver.
    class Closing {
    public:
        explicit Closing(ListLocks& locks) : locks_(locks) { ++locks_.closing_; }
        ~Closing() { --locks_.closing_; }
        Closing(const Closing&) = delete;
        Closing& operator=(const Closing&) = delete;

    private:
        ListLocks& locks_;
    };

    // With the list lock held for writing: what may lose its last reference here, and end by waiting for its threads,
    // does so when the lock is free.
    void ReleaseLater(ComPtr<IUnknown> object) {
        if (object) released_.push_back(std::move(object));
    }
    // Does it when this thread has neither lock: at once, or at the end of the hold that it is in.
    void WhenFree(std::function<void()> work);

private:
    using Works = std::vector<std::function<void()>>;

    friend class ListHold;
    friend class ApiHold;
    bool MayBeWaitedFor() const;
    bool WritesHere() const;
    bool HasApiHere() const;

    CRWSynchroLiteRW& list_;
    CRWSynchroLiteRW api_;
    std::atomic<int> closing_{0};
    std::vector<ComPtr<IUnknown>> released_;
    Works afterList_, afterApi_;    // each is changed with its lock held for writing
};

// The list lock for a scope. Whoever holds it for writing may take it again; a reader never asks to write.
class ListHold {
public:
    ListHold(ListLocks& locks, LockMode mode, const char* label);
    // For the steps of a delivery, which know better when the lock is of no use any more.
    template <class GiveUp>
    ListHold(ListLocks& locks, LockMode mode, const char* label, GiveUp giveUp) : ListHold(locks, mode) {
        while (!Take(label, false) && !giveUp()) SleepMillisecond();
    }
    ~ListHold();
    ListHold(const ListHold&) = delete;
    ListHold& operator=(const ListHold&) = delete;

    explicit operator bool() const { return held_; }

    static void SleepMillisecond();

private:
    ListHold(ListLocks& locks, LockMode mode);
    bool Take(const char* label, bool wait);

    ListLocks& locks_;
    const LockMode mode_;
    const bool isOutermost_;
    bool held_ = false;
};

// One call at a time of those that change what plays. Its thread may take it again, and whoever writes to the list
// doesn't need it.
class ApiHold {
public:
    ApiHold(ListLocks& locks, const char* label);
    ~ApiHold();
    ApiHold(const ApiHold&) = delete;
    ApiHold& operator=(const ApiHold&) = delete;

    explicit operator bool() const { return held_ || !needed_; }

private:
    ListLocks& locks_;
    const bool needed_, isOutermost_;
    bool held_ = false;
};

}    // namespace nolvaret
