#include "playlist/ListLocks.h"

#include <unistd.h>

#include <chrono>
#include <thread>

#include "packer/IZPackerImpl.h"

namespace nolvaret {

bool ListLocks::MayBeWaitedFor() const { return closing_ > 0 && IsDeliveringThread(); }

bool ListLocks::WritesHere() const { return list_.GetOwnerThreadId() == gettid(); }

ListHold::ListHold(ListLocks& locks, LockMode mode)
    : locks_(locks), mode_(mode), isOutermost_(mode == LockMode::Write && !locks.WritesHere()) {}

ListHold::ListHold(ListLocks& locks, LockMode mode, const char* label) : ListHold(locks, mode) {
    if (!IsDeliveringThread())
        Take(label, true);
    else
        while (!Take(label, false) && !locks_.MayBeWaitedFor()) SleepMillisecond();
}

ListHold::~ListHold() {
    if (!held_) return;
    std::vector<ComPtr<IUnknown>> released;    // ends with the lock free
    if (isOutermost_) std::swap(released, locks_.released_);
    if (mode_ == LockMode::Write)
        locks_.list_.UnlockWrite();
    else
        locks_.list_.UnlockRead();
}

bool ListHold::Take(const char* label, bool wait) {
    return held_ = mode_ == LockMode::Write ? locks_.list_.LockWrite(wait, label) : locks_.list_.LockRead(wait);
}

void ListHold::SleepMillisecond() { std::this_thread::sleep_for(std::chrono::milliseconds(1)); }

ApiHold::ApiHold(ListLocks& locks, const char* label) : locks_(locks), needed_(!locks.WritesHere()) {
    if (!needed_) return;
    if (!IsDeliveringThread())
        held_ = locks_.api_.LockWrite(true, label);
    else
        while (!(held_ = locks_.api_.LockWrite(false, label)) && !locks_.MayBeWaitedFor()) ListHold::SleepMillisecond();
}

ApiHold::~ApiHold() {
    if (held_) locks_.api_.UnlockWrite();
}

}    // namespace nolvaret
