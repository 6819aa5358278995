/*
 * Keeps the whole lock in one atomic word, so that a free lock is taken with a single exchange and
 * no mutex. A caller that fails sleeps in a bed, one of 64 shared by all locks, and tries again
 * after each wake-up. The unlock that frees the word wakes the sleepers if the waiting mark was
 * set. Holds that a writer nests, reads included, are counted in depth_ and not in the word.
 */
#include "foundation/RWSynchro.h"

#include <unistd.h>

#include <functional>

#include "foundation/CallAside.h"

namespace nolvaret {
namespace {

pid_t ThisThread() {
    thread_local const pid_t id = gettid();
    return id;
}

}    // namespace

bool CRWSynchroLiteRW::TryRead() {
    uint32_t state = state_.load(std::memory_order_relaxed);
    while (!(state & kWriting))
        if (state_.compare_exchange_weak(state, state + kReader, std::memory_order_acquire, std::memory_order_relaxed))
            return true;
    return false;
}

bool CRWSynchroLiteRW::TryWrite() {
    uint32_t state = state_.load(std::memory_order_relaxed);
    // Only 0 and 2 pass: 2 is the waiting mark with no holder, while 6 is the mark and a reader.
    // The mark survives the exchange, so the writer's unlock still wakes the sleepers.
    while (state <= kWaiting && !(state & kWriting))
        if (state_.compare_exchange_weak(state, state | kWriting, std::memory_order_acquire, std::memory_order_relaxed))
            return true;
    return false;
}

CRWSynchroLiteRW::Bed& CRWSynchroLiteRW::Place() const {
    static Bed* const all = new Bed[64];    // outlives the last lock
    return all[std::hash<const void*>()(this) / sizeof *this % 64];
}

// Sleeps between attempts. The unlocking thread takes the bed's lock before it wakes the sleepers, so the mark can't be
// missed by one that is about to sleep.
template <class Try>
void CRWSynchroLiteRW::WaitUntil(Try attempt) {
    Bed& bed = Place();
    std::unique_lock hold(bed.lock);
    while (true) {
        // Set again before each attempt, because Release clears the mark for all sleepers and
        // those who lose the race need another wake-up.
        state_.fetch_or(kWaiting, std::memory_order_relaxed);
        if (attempt()) return;
        bed.freed.wait(hold);
    }
}

// After a hold has ended; `before` is the state until then.
void CRWSynchroLiteRW::Release(uint32_t before) {
    if (!(before & kWaiting)) return;
    Bed& bed = Place();
    std::lock_guard hold(bed.lock);
    state_.fetch_and(~kWaiting, std::memory_order_relaxed);
    // All, since the bed may hold readers, writers and sleepers of other locks.
    bed.freed.notify_all();
}

bool CRWSynchroLiteRW::LockRead(bool wait) {
    if (TryRead()) return true;
    // No other thread stores this thread's id, so the comparison can't be wrong even while writers
    // change.
    if (GetOwnerThreadId() == ThisThread()) {
        ++depth_;
        return true;
    }
    NeedsLockOf(GetOwnerThreadId());
    if (wait) WaitUntil([this] { return TryRead(); });
    return wait;
}

void CRWSynchroLiteRW::UnlockRead() {
    if (state_.load(std::memory_order_relaxed) & kWriting) {
        UnlockWrite();    // a read within this thread's own write
        return;
    }
    uint32_t before = state_.fetch_sub(kReader, std::memory_order_release);
    // Only the last reader wakes anyone: 6 / 4 is 1, but 10 / 4 is 2 and one reader remains.
    if (before / kReader == 1) Release(before);
}

bool CRWSynchroLiteRW::LockWrite(bool wait, const char* label) {
    if (GetOwnerThreadId() != ThisThread()) {
        if (!TryWrite()) {
            NeedsLockOf(GetOwnerThreadId());
            if (!wait) return false;
            WaitUntil([this] { return TryWrite(); });
        }
        writer_.store(ThisThread(), std::memory_order_relaxed);
    }
    ++depth_;
    label_.store(label, std::memory_order_relaxed);
    return true;
}

void CRWSynchroLiteRW::UnlockWrite() {
    if (--depth_ > 0) return;
    // Before kWriting is cleared; afterwards it could wipe out the id of the next writer.
    writer_.store(0, std::memory_order_relaxed);
    Release(state_.fetch_and(~kWriting, std::memory_order_release));
}

}    // namespace nolvaret
