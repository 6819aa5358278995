// Calls of a client's code by a thread that may hold locks.
#pragma once
#include <sys/types.h>

#include <chrono>
#include <functional>
#include <memory>

namespace nolvaret {

// Has a thread of the pool do `work`, which owns all that it touches, and waits for its end: not beyond the limit, and
// no longer once the work needs a lock that this thread holds. False: it goes on alone.
bool CallAside(std::function<void()> work, std::chrono::milliseconds longest);

// In its scope the calling thread does a step for which other threads wait. All that it calls aside has a second
// together.
class StepScope {
public:
    StepScope();
    ~StepScope();
    StepScope(const StepScope&) = delete;
    StepScope& operator=(const StepScope&) = delete;

    static bool IsHere();
    // Behind a step, with its locks free: waits for what has needed one of them, for the rest of that second.
    static void AwaitRest();
};

// Made by a thread that is about to wait for what another one does. `waitsInVain` is called, on that one, when it needs
// a lock that the first thread holds.
class LockWatch {
public:
    explicit LockWatch(std::function<void()> waitsInVain);
    void NeedsLockOf(pid_t holder) const;

    // In its scope the calling thread does that work. Without a watch nobody waits.
    class Work {
    public:
        explicit Work(std::shared_ptr<const LockWatch> watch);
        ~Work();
        Work(const Work&) = delete;
        Work& operator=(const Work&) = delete;

    private:
        const std::shared_ptr<const LockWatch> outer_;
    };

private:
    const std::function<void()> waitsInVain_;
    const pid_t caller_;
    const std::weak_ptr<const LockWatch> callersOwn_;    // who waits for the caller, as long as he does
};

// From the locks: the calling thread needs one that `holder` has.
void NeedsLockOf(pid_t holder);

}    // namespace nolvaret
