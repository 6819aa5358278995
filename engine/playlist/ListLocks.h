// The locks of a playlist.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Results.h>

#include <atomic>
#include <functional>
#include <optional>
#include <vector>

#include "foundation/CallAside.h"
#include "foundation/LockGivenUp.h"
#include "foundation/RWSynchro.h"
#include "framework/StoredOptions.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// API lock > list lock > use of an item (ItemUse.h) > the locks of what the item plays, those of a nested list too.
//
// The API lock makes the list do one step at a time: a call that changes the state, the entries, the current item or
// what is on air holds it from its first read to its last event. The list lock guards the entries and the slots for
// threads outside a step, and is held only while they are read or changed. So a step reads them without it.
//
// A thread that delivers frames may be in a client's call while another thread closes the item that they come from, and
// waits for that delivery with one of these locks held. So such a thread doesn't wait without end: it only tries, every
// millisecond, and gives up with Z_E_LOCK_GIVEN_UP once its own delivery is waited for (IsDeliveryClosedOn). That is
// why holds are tested before use; only the list lock inside a step always comes.
//
// A command or handler of one list may call another list, against the order too. A thread whose wait for an API lock
// would complete a deadlock gives up.
class ListLocks {
public:
    explicit ListLocks(CRWSynchroLiteRW& list) : list_(list) {}    // the object lock of the playlist

    // Runs the work when this thread has neither lock: at once, or at the end of the hold that it is in. For closing
    // and preparing items, and for every call up to a container, whose locks come before ours.
    void WhenFree(std::function<void()> work);
    // Defers a Release that may be the last one: a destructor may wait for threads that need these locks.
    void ReleaseLater(ComPtr<IUnknown> object) {
        if (object) WhenFree([object = std::move(object)] {});
    }

    // From here to the end of the step the frames of items wait: the first one after a switch comes behind the step's
    // events, and finds the pause or the stop that its item asks for.
    void HoldFrames() { holdsFrames_ = true; }
    bool HoldsFrames() const { return holdsFrames_; }
    bool IsInStep() const;          // the calling thread has the API lock
    bool IsKeptByClient() const;    // a handler doesn't return from the step under way
    bool IsStepUnderWay() const;    // on any thread, and it will end
    // For a thread that sends pictures: no other thread's step is under way, or it ends before the next one is late.
    bool AreFreeInTime() const;
    // It has that of any list, such as the one around this. Then it waits for no other thread: that may need the lock.
    static bool IsInAnyStep();

    // For a close that got no lock: the next step begins with it.
    void LeaveToNextStep(std::function<HRESULT()> close);

private:
    using Works = std::vector<std::function<void()>>;

    friend class ListHold;
    friend class ApiHold;
    class Waiter;
    bool WritesHere() const;
    void CloseIfLeft();

    CRWSynchroLiteRW& list_;
    CRWSynchroLiteRW api_;
    std::atomic<bool> holdsFrames_{false};
    Works afterList_, afterApi_;    // each is changed with its lock held for writing

    Lock leftLock_;    // a leaf
    std::function<HRESULT()> left_ GUARDED_BY(leftLock_);
};

enum class LockMode { Read, Write };

// The list lock for a scope. A thread that writes may take it again; a reader never asks to write.
class SCOPED_CAPABILITY ListHold {
public:
    ListHold(ListLocks& locks, LockMode mode, const char* label) ACQUIRE(locks.list_);
    // For a delivering thread: it tries every millisecond until `giveUp` returns true.
    template <class GiveUp>
    ListHold(ListLocks& locks, LockMode mode, const char* label, GiveUp giveUp) ACQUIRE(locks.list_)
        : ListHold(locks, mode) {
        TryUntil([&] { return Take(label, false); }, giveUp);
    }
    ~ListHold() RELEASE();
    ListHold(const ListHold&) = delete;
    ListHold& operator=(const ListHold&) = delete;

    explicit operator bool() const { return held_; }

private:
    ListHold(ListLocks& locks, LockMode mode);
    bool Take(const char* label, bool wait);

    ListLocks& locks_;
    const LockMode mode_;
    const bool isOutermost_;
    bool held_ = false;
};

// One step of the list. Commands and synchronous handlers take it again on the same thread. Never asked for with the
// list lock held, unless inside a step.
class SCOPED_CAPABILITY ApiHold {
public:
    // A client's call gives up when a handler has kept the step under way for five seconds, and one that `closes` after
    // a second.
    ApiHold(ListLocks& locks, const char* label, bool closes = false) ACQUIRE(locks.api_) EXCLUDES(locks.list_);
    ~ApiHold() RELEASE();
    ApiHold(const ApiHold&) = delete;
    ApiHold& operator=(const ApiHold&) = delete;

    explicit operator bool() const { return step_.has_value(); }

private:
    ListLocks& locks_;
    const bool isOutermost_, closes_;
    struct Step {
        KeptOptions kept;
        StepScope scope;
    };
    std::optional<Step> step_;    // none: the lock wasn't to be had
};

}    // namespace nolvaret
