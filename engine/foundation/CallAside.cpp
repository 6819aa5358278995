/*
 * Runs work on a pool thread while the caller sleeps on an Outcome, until the work is over, the
 * time is up or the work needs a lock that the caller holds. Each thread's `here` is the watch of
 * the work it does, and a lock request climbs from there through the callers' watches. Within a
 * StepScope, calls share one time allowance, and work that broke off for a lock is remembered
 * until AwaitRest, when the locks are free.
 */
#include "foundation/CallAside.h"

#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <memory>
#include <utility>
#include <vector>

#include "platform/system/Lock.h"
#include "platform/system/WorkPool.h"

namespace nolvaret {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds kLongestInStep{1};

class Outcome {
public:
    enum class State { Working, NeedsCaller, Over };

    // Until the state is another one.
    State Wait(State state, Clock::time_point until) {
        Hold hold(lock_);
        while (state_ == state)
            if (changed_.wait_until(hold, until) == std::cv_status::timeout) break;
        return state_;
    }
    void Set(State next) {
        Hold hold(lock_);
        // Over is final: a late request for a lock can't reopen the outcome.
        if (state_ == State::Over) return;
        state_ = next;
        changed_.notify_all();
    }

private:
    Lock lock_;    // a leaf
    std::condition_variable_any changed_;
    State state_ GUARDED_BY(lock_) = State::Working;
};

thread_local std::shared_ptr<const LockWatch> here;    // of what the calling thread does

// Of the calling thread.
struct Step {
    int depth = 0;
    Clock::duration left{};                          // that it may still wait
    std::vector<std::shared_ptr<Outcome>> rest{};    // has needed a lock of it
};
thread_local Step step;

}    // namespace

LockWatch::LockWatch(std::function<void()> waitsInVain)
    : waitsInVain_(std::move(waitsInVain)), caller_(gettid()), callersOwn_(here) {}

// Climbs the whole chain. If A calls B aside and B calls C, a lock of A that C needs doesn't match
// C's watch, whose caller is B, but does match B's, so A wakes.
void LockWatch::NeedsLockOf(pid_t holder) const {
    if (holder == caller_) waitsInVain_();
    if (const auto outer = callersOwn_.lock()) outer->NeedsLockOf(holder);
}

LockWatch::Work::Work(std::shared_ptr<const LockWatch> watch) : outer_(std::exchange(here, std::move(watch))) {}

LockWatch::Work::~Work() { here = outer_; }

bool CallAside(std::function<void()> work, std::chrono::milliseconds longest) {
    const auto outcome = std::make_shared<Outcome>();
    const auto watch = std::make_shared<const LockWatch>([outcome] { outcome->Set(Outcome::State::NeedsCaller); });
    QueueWork([outcome, watch, work = std::move(work)]() mutable {
        {
            const LockWatch::Work scope(watch);
            std::exchange(work, nullptr)();    // its references go before anybody hears of its end
        }
        outcome->Set(Outcome::State::Over);
    });
    const auto begin = Clock::now();
    // With 300 ms left in the step, a limit of 500 ms becomes 300. Once nothing is left, the work
    // is still queued but hardly waited for.
    const Clock::duration most = step.depth > 0 ? std::min<Clock::duration>(longest, step.left) : longest;
    const Outcome::State state = outcome->Wait(Outcome::State::Working, begin + most);
    if (step.depth > 0) {
        step.left -= Clock::now() - begin;
        if (state == Outcome::State::NeedsCaller) step.rest.push_back(outcome);
    }
    return state == Outcome::State::Over;
}

StepScope::StepScope() {
    // Only the outermost scope starts a new second; it also drops outcomes that nobody awaited.
    if (step.depth++ == 0) step = {.depth = 1, .left = kLongestInStep};
}

StepScope::~StepScope() { --step.depth; }

bool StepScope::IsHere() { return step.depth > 0; }

void StepScope::AwaitRest() {
    const auto until = Clock::now() + step.left;
    for (const auto& outcome : std::exchange(step.rest, {})) outcome->Wait(Outcome::State::NeedsCaller, until);
}

void NeedsLockOf(pid_t holder) {
    if (here) here->NeedsLockOf(holder);
}

}    // namespace nolvaret
