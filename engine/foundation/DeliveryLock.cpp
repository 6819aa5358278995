/*
 * Lets threads take a lock by polling, and lets them take it from a holder that stays in a
 * client's code after a renewal. Each thread chains the guards that hold, and a turn in a client's
 * code lends their locks. When the turn ends, the thread keeps each lock or, if another thread has
 * taken it, waits to get it back. A list of all threads' turns tells how long one has lasted.
 */
#include "foundation/DeliveryLock.h"

#include <unistd.h>

#include <utility>

namespace nolvaret {
namespace {

constexpr std::chrono::seconds kLongestTurn{1};

}    // namespace

// ---- Guard ----

thread_local DeliveryLock::Guard* DeliveryLock::Guard::innermost = nullptr;

bool DeliveryLock::Guard::Take() {
    held_ = lock_.Take(false);
    // Only a guard that holds joins the chain, because a turn lends the lock of each guard it
    // finds there.
    if (held_) outer_ = std::exchange(innermost, this);
    return held_;
}

void DeliveryLock::Guard::Release() NO_THREAD_SAFETY_ANALYSIS {
    // The destructor may follow an early release, so a second call does nothing. The chain is the
    // thread's own, so the thread that took the lock must release it, in whatever order.
    if (!std::exchange(held_, false)) return;
    Guard** link = &innermost;
    while (*link != this) link = &(*link)->outer_;
    *link = outer_;
    lock_.Leave();
}

// ---- ClientsTurn ----

thread_local const DeliveryLock::ClientsTurn* DeliveryLock::ClientsTurn::innermost = nullptr;

struct DeliveryLock::ClientsTurn::Turns {
    Lock lock;    // a leaf
    ClientsTurn* latest GUARDED_BY(lock) = nullptr;
};

DeliveryLock::ClientsTurn::Turns& DeliveryLock::ClientsTurn::All() {
    static Turns& turns = *new Turns;    // clients may still be called when the process's own objects end
    return turns;
}

DeliveryLock::ClientsTurn::ClientsTurn()
    : first_(Guard::innermost), outer_(std::exchange(innermost, this)), thread_(gettid()) {
    {
        Turns& turns = All();
        Hold hold(turns.lock);
        before_ = std::exchange(turns.latest, this);
    }
    // A turn within another lends just the guards taken since the outer one began; the rest are
    // lent already.
    for (Guard* guard = first_; guard != End(); guard = guard->outer_) guard->lock_.Lend();
}

DeliveryLock::ClientsTurn::~ClientsTurn() {
    {
        Turns& turns = All();
        Hold hold(turns.lock);
        ClientsTurn** link = &turns.latest;
        while (*link != this) link = &(*link)->before_;
        *link = before_;
    }
    // This can wait long, so the turn has left the list first and the wait doesn't count as time
    // in the client's code.
    TakeBack(first_);
    innermost = outer_;
}

bool DeliveryLock::ClientsTurn::LastsLong(pid_t thread) {
    Turns& turns = All();
    Hold hold(turns.lock);
    // The latest turn comes first, so of nested turns the inner one counts. Its destructor needs
    // this lock too, so it can't vanish while it is read.
    const ClientsTurn* turn = turns.latest;
    while (turn && turn->thread_ != thread) turn = turn->before_;
    return turn && std::chrono::steady_clock::now() - turn->since_ > kLongestTurn;
}

// The outermost first, in the order of the locks.
void DeliveryLock::ClientsTurn::TakeBack(Guard* guard) const {
    if (guard == End()) return;
    TakeBack(guard->outer_);
    // If the outer of two locks is lost, the inner one is given up before the wait. At the inner
    // one's own step Keep then fails, and it is taken again in order.
    if (guard->lock_.Keep()) return;
    // Who has it now may wait for those inside it.
    for (Guard* inner = first_; inner != guard; inner = inner->outer_) inner->lock_.Leave();
    guard->lock_.TakeBack();
}

// ---- The lock ----

void DeliveryLock::Renew() {
    Hold hold(state_);
    // If nobody holds it, there is no old holder to take it from.
    isOld_ = holder_ != std::thread::id();
}

bool DeliveryLock::HeldHere() const {
    Hold hold(state_);
    return holder_ == std::this_thread::get_id();
}

// Who comes back goes first: the others take it again at once after each frame.
bool DeliveryLock::Take(bool comesBack) {
    const auto now = Clock::now();
    Hold hold(state_);
    const bool isKept = isOld_ && lentSince_ && now - *lentSince_ > kLongestTurn;
    // The holder is refused as well: a thread can't take the lock twice.
    if ((holder_ != std::thread::id() && !isKept) || (returning_ > 0 && !comesBack)) return false;
    holder_ = std::this_thread::get_id();
    isOld_ = false;
    lentSince_.reset();
    return true;
}

void DeliveryLock::Leave() {
    Hold hold(state_);
    // Another thread may have taken the lock over, and a late Leave must not free it for that one.
    if (holder_ == std::this_thread::get_id()) holder_ = {};
}

void DeliveryLock::Lend() {
    Hold hold(state_);
    if (holder_ == std::this_thread::get_id()) lentSince_ = Clock::now();
}

bool DeliveryLock::Keep() {
    Hold hold(state_);
    if (holder_ != std::this_thread::get_id()) return false;
    lentSince_.reset();
    return true;
}

void DeliveryLock::TakeBack() {
    {
        Hold hold(state_);
        ++returning_;
    }
    // The wait runs without state_, which the present holder needs in order to leave. The count
    // was raised first, so newcomers are refused until this thread has the lock.
    TryUntil([this] { return Take(true); }, [] { return false; });
    Hold hold(state_);
    --returning_;
}

}    // namespace nolvaret
