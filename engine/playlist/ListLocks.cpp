#include "playlist/ListLocks.h"

#include <unistd.h>

#include <chrono>
#include <map>

#include "foundation/DeliveryLock.h"
#include "packer/IZPackerImpl.h"
#include "platform/system/CallToTheEnd.h"
#include "platform/system/ComCall.h"
#include "platform/system/Lock.h"

namespace nolvaret {
namespace {

// Of a client's handler, before the others go on without it.
constexpr std::chrono::seconds kLongestForClose{1}, kLongestForCall{5};
constexpr std::chrono::milliseconds kLongestForPicture{20};

// Steps of our own have to come in any case.
bool IsClientsCall() { return !IsOwnThread() || DeliveryLock::ClientsTurn::IsHere(); }

// In destructors, so what one of them throws ends here, and the others still run.
void RunAll(std::vector<std::function<void()>>& works) {
    for (auto& work : works)
        ComCall([&] {
            work();
            return S_OK;
        });
}

}    // namespace

// A thread that waits for the API lock of a list. All of them stand in one table, in which a deadlock shows.
class ListLocks::Waiter {
public:
    explicit Waiter(const ListLocks& wanted) {
        Table& table = All();
        Hold hold(table.lock);
        wouldDeadlock_ = AnyOwner(table, wanted, [](pid_t owner) { return owner == gettid(); });
        if (!wouldDeadlock_) table.wanted[gettid()] = &wanted;
    }
    ~Waiter() {
        Table& table = All();
        Hold hold(table.lock);
        table.wanted.erase(gettid());
    }
    Waiter(const Waiter&) = delete;
    Waiter& operator=(const Waiter&) = delete;

    bool WouldDeadlock() const { return wouldDeadlock_; }
    // A client doesn't return from the step that has the lock, or from one that this waits for.
    static bool IsKeptByClient(const ListLocks& wanted) {
        Table& table = All();
        Hold hold(table.lock);
        return AnyOwner(table, wanted, DeliveryLock::ClientsTurn::LastsLong);
    }

private:
    struct Table {
        Lock lock;
        std::map<pid_t, const ListLocks*> wanted GUARDED_BY(lock);
    };
    static Table& All() {
        static Table& table = *new Table;    // lists may end after the process's own objects
        return table;
    }
    // Whether it is true for the thread that has the lock, or for one that this waits for.
    template <class Is>
    static bool AnyOwner(const Table& table, const ListLocks& wanted, Is is) REQUIRES(table.lock) {
        const ListLocks* locks = &wanted;
        for (size_t seen = 0; locks && seen <= table.wanted.size(); ++seen) {
            const pid_t owner = locks->api_.GetOwnerThreadId();
            if (is(owner)) return true;
            const auto next = table.wanted.find(owner);
            locks = next != table.wanted.end() ? next->second : nullptr;
        }
        return false;
    }

    bool wouldDeadlock_ = false;
};

bool ListLocks::WritesHere() const { return list_.GetOwnerThreadId() == gettid(); }

bool ListLocks::IsInStep() const { return api_.GetOwnerThreadId() == gettid(); }

bool ListLocks::IsKeptByClient() const { return Waiter::IsKeptByClient(*this); }

bool ListLocks::IsStepUnderWay() const { return api_.GetOwnerThreadId() != 0 && !IsKeptByClient(); }

bool ListLocks::AreFreeInTime() const {
    const auto latest = std::chrono::steady_clock::now() + kLongestForPicture;
    return TryUntil([&] { return api_.GetOwnerThreadId() == 0 || IsInStep(); },
                    [&] { return IsDeliveryAwaited() || std::chrono::steady_clock::now() > latest; });
}

bool ListLocks::IsInAnyStep() { return StepScope::IsHere(); }

void ListLocks::WhenFree(std::function<void()> work) {
    if (IsInStep())
        afterApi_.push_back(std::move(work));
    else if (WritesHere())
        afterList_.push_back(std::move(work));
    else
        work();
}

void ListLocks::LeaveToNextStep(std::function<HRESULT()> close) {
    Hold hold(leftLock_);
    left_.swap(close);
}

void ListLocks::CloseIfLeft() {
    std::function<HRESULT()> close;
    {
        Hold hold(leftLock_);
        close.swap(left_);
    }
    if (close) CallToTheEnd(close);    // the client has been told that it is closed
}

ListHold::ListHold(ListLocks& locks, LockMode mode)
    : locks_(locks), mode_(mode), isOutermost_(mode == LockMode::Write && !locks.WritesHere()) {}

ListHold::ListHold(ListLocks& locks, LockMode mode, const char* label) : ListHold(locks, mode) {
    if (!IsDeliveringThread() || locks.IsInStep())
        Take(label, true);
    else
        TryUntil([&] { return Take(label, false); }, IsDeliveryClosedOn);
}

ListHold::~ListHold() {
    if (!held_) return;
    ListLocks::Works afterwards;
    if (isOutermost_) std::swap(afterwards, locks_.afterList_);
    if (mode_ == LockMode::Write)
        locks_.list_.UnlockWrite();
    else
        locks_.list_.UnlockRead();
    RunAll(afterwards);
}

bool ListHold::Take(const char* label, bool wait) {
    held_ = mode_ == LockMode::Write ? locks_.list_.LockWrite(wait, label) : locks_.list_.LockRead(wait);
    return held_;
}

ApiHold::ApiHold(ListLocks& locks, const char* label, bool closes)
    : locks_(locks), isOutermost_(!locks.IsInStep()), closes_(closes) {
    auto take = [&] { return locks.api_.LockWrite(false, label); };
    bool isHeld = take();
    if (!isHeld) {
        const ListLocks::Waiter waiter(locks);
        if (waiter.WouldDeadlock()) return;
        const bool givesUp = closes || IsClientsCall();
        const auto longest = closes ? kLongestForClose : kLongestForCall;
        const auto isKept = [&, latest = std::chrono::steady_clock::now() + longest] {
            return givesUp && std::chrono::steady_clock::now() > latest && ListLocks::Waiter::IsKeptByClient(locks);
        };
        if (givesUp || IsDeliveringThread())
            isHeld = TryUntil(take, [&] { return IsDeliveryClosedOn() || isKept(); });
        else
            isHeld = locks.api_.LockWrite(true, label);
    }
    if (!isHeld) return;
    step_.emplace();
    if (isOutermost_) locks.CloseIfLeft();
}

ApiHold::~ApiHold() {
    if (!step_) return;
    ListLocks::Works afterwards;
    if (isOutermost_) {
        std::swap(afterwards, locks_.afterApi_);
        locks_.holdsFrames_ = false;
    }
    locks_.api_.UnlockWrite();
    step_.reset();
    // The client may let go what its handlers need.
    if (closes_ && !StepScope::IsHere()) StepScope::AwaitRest();
    RunAll(afterwards);
}

}    // namespace nolvaret
