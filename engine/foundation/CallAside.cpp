#include "foundation/CallAside.h"

#include <unistd.h>

#include <condition_variable>
#include <memory>
#include <utility>

#include "platform/system/Lock.h"
#include "platform/system/WorkPool.h"

namespace nolvaret {
namespace {

class Outcome {
public:
    enum class State { Working, NeedsCaller, Over };

    State Wait(std::chrono::milliseconds longest) {
        const auto until = std::chrono::steady_clock::now() + longest;
        Hold hold(lock_);
        while (state_ == State::Working)
            if (changed_.wait_until(hold, until) == std::cv_status::timeout) break;
        return state_;
    }
    void Set(State next) {
        Hold hold(lock_);
        state_ = next;
        changed_.notify_all();
    }

private:
    Lock lock_;    // a leaf
    std::condition_variable_any changed_;
    State state_ GUARDED_BY(lock_) = State::Working;
};

thread_local std::shared_ptr<const LockWatch> here;    // of what the calling thread does

}    // namespace

LockWatch::LockWatch(std::function<void()> waitsInVain)
    : waitsInVain_(std::move(waitsInVain)), caller_(gettid()), callersOwn_(here) {}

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
    return outcome->Wait(longest) == Outcome::State::Over;
}

void NeedsLockOf(pid_t holder) {
    if (here) here->NeedsLockOf(holder);
}

}    // namespace nolvaret
