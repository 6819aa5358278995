#include "foundation/CallAside.h"

#include <unistd.h>

#include <condition_variable>
#include <memory>
#include <utility>

#include "platform/system/Lock.h"
#include "platform/system/WorkPool.h"

namespace nolvaret {
namespace {

class Aside {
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
    void NeedsLockOf(pid_t holder) {
        if (holder == caller_) Set(State::NeedsCaller);
        if (callersOwn_) callersOwn_->NeedsLockOf(holder);    // who waits for the caller
    }

    static thread_local std::shared_ptr<Aside> here;    // what the calling thread does

private:
    const pid_t caller_ = gettid();
    const std::shared_ptr<Aside> callersOwn_ = here;
    Lock lock_;    // a leaf
    std::condition_variable_any changed_;
    State state_ GUARDED_BY(lock_) = State::Working;
};

thread_local std::shared_ptr<Aside> Aside::here;

}    // namespace

bool CallAside(std::function<void()> work, std::chrono::milliseconds longest) {
    const auto aside = std::make_shared<Aside>();
    QueueWork([aside, work = std::move(work)]() mutable {
        Aside::here = aside;
        std::exchange(work, nullptr)();    // its references go before anybody hears of its end
        Aside::here = nullptr;
        aside->Set(Aside::State::Over);
    });
    return aside->Wait(longest) == Aside::State::Over;
}

void NeedsLockOf(pid_t holder) {
    if (Aside::here) Aside::here->NeedsLockOf(holder);
}

}    // namespace nolvaret
