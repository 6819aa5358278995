#include "playlist/ListLocks.h"

#include <unistd.h>

#include <chrono>
#include <thread>

#include "packer/IZPackerImpl.h"

namespace nolvaret {

bool ListLocks::MayBeWaitedFor() const { return closing_ > 0 && IsDeliveringThread(); }

bool ListLocks::WritesHere() const { return list_.GetOwnerThreadId() == gettid(); }

bool ListLocks::IsInStep() const { return api_.GetOwnerThreadId() == gettid(); }

void ListLocks::WhenFree(std::function<void()> work) {
    if (IsInStep())
        afterApi_.push_back(std::move(work));
    else if (WritesHere())
        afterList_.push_back(std::move(work));
    else
        work();
}

ListHold::ListHold(ListLocks& locks, LockMode mode)
    : locks_(locks), mode_(mode), isOutermost_(mode == LockMode::Write && !locks.WritesHere()) {}

ListHold::ListHold(ListLocks& locks, LockMode mode, const char* label) : ListHold(locks, mode) {
    if (!IsDeliveringThread() || locks.IsInStep())
        Take(label, true);
    else
        while (!Take(label, false) && !locks_.MayBeWaitedFor()) SleepMillisecond();
}

ListHold::~ListHold() {
    if (!held_) return;
    ListLocks::Works afterwards;
    if (isOutermost_) std::swap(afterwards, locks_.afterList_);
    if (mode_ == LockMode::Write)
        locks_.list_.UnlockWrite();
    else
        locks_.list_.UnlockRead();
    for (auto& work : afterwards) work();
}

bool ListHold::Take(const char* label, bool wait) {
    return held_ = mode_ == LockMode::Write ? locks_.list_.LockWrite(wait, label) : locks_.list_.LockRead(wait);
}

void ListHold::SleepMillisecond() { std::this_thread::sleep_for(std::chrono::milliseconds(1)); }

ApiHold::ApiHold(ListLocks& locks, const char* label) : locks_(locks), isOutermost_(!locks.IsInStep()) {
    if (IsDeliveringThread())
        Try(label, [&] { return locks.MayBeWaitedFor(); });
    else
        held_ = locks_.api_.LockWrite(true, label);
}

ApiHold::ApiHold(ListLocks& locks, const char* label, const std::function<bool()>& giveUp)
    : locks_(locks), isOutermost_(!locks.IsInStep()) {
    Try(label, giveUp);
}

void ApiHold::Try(const char* label, const std::function<bool()>& giveUp) {
    while (!(held_ = locks_.api_.LockWrite(false, label)) && !giveUp()) ListHold::SleepMillisecond();
}

ApiHold::~ApiHold() {
    if (!held_) return;
    ListLocks::Works afterwards;
    if (isOutermost_) {
        std::swap(afterwards, locks_.afterApi_);
        locks_.holdsFrames_ = false;
    }
    locks_.api_.UnlockWrite();
    for (auto& work : afterwards) work();
}

}    // namespace nolvaret
