/*
 * Waits for one or several things, with events built on a condition variable and system objects on
 * descriptors. WaitAny first looks at each thing under its lock and takes the first that is set;
 * only when none is does it collect descriptors and sleep in ppoll, then it looks again. Waking up
 * is thus just a hint, and IsSet decides.
 */
#include "platform/system/Waitable.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <optional>
#include <system_error>
#include <vector>

namespace nolvaret {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::nanoseconds;

// How often we look when the system has no descriptor left to wait with.
constexpr nanoseconds kLookAgain = std::chrono::milliseconds(1);

// Fixes the end once, so that repeated sleeps don't lengthen the wait.
class Deadline {
public:
    explicit Deadline(uint32_t timeoutMs) {
        if (timeoutMs != kForever) end_ = Clock::now() + std::chrono::milliseconds(timeoutMs);
    }
    // Empty: for ever.
    std::optional<nanoseconds> Left() const {
        if (!end_) return std::nullopt;
        return std::max<nanoseconds>(nanoseconds::zero(), *end_ - Clock::now());
    }

private:
    std::optional<Clock::time_point> end_;
};

// Sleeps until one of the descriptors is readable; false when no time is left.
bool Sleep(std::vector<pollfd>& descriptors, const Deadline& deadline) {
    std::optional<nanoseconds> left = deadline.Left();
    if (left && *left == nanoseconds::zero()) return false;
    // ppoll ignores a negative descriptor, so a change there would go unnoticed. With 5000 ms
    // left, or no limit, the sleep is then cut to 1 ms.
    bool blind = std::any_of(descriptors.begin(), descriptors.end(), [](const pollfd& one) { return one.fd < 0; });
    if (blind) left = std::min(left.value_or(kLookAgain), kLookAgain);
    timespec time{};
    if (left) time = {left->count() / 1'000'000'000, left->count() % 1'000'000'000};
    ppoll(descriptors.data(), descriptors.size(), left ? &time : nullptr, nullptr);
    return true;
}

}    // namespace

int WaitAny(std::span<Waitable* const> things, uint32_t timeoutMs) {
    Deadline deadline(timeoutMs);
    std::vector<pollfd> descriptors;
    for (;;) {
        for (size_t i = 0; i < things.size(); ++i) {
            // Looking and taking under one hold keeps two threads from both taking an Auto event.
            Hold hold(things[i]->lock_);
            if (!things[i]->IsSet()) continue;
            things[i]->Take();
            return static_cast<int>(i);
        }
        if (descriptors.empty())
            for (Waitable* thing : things) {
                Hold hold(thing->lock_);
                descriptors.push_back({thing->Descriptor(), POLLIN, 0});
            }
        if (!Sleep(descriptors, deadline)) return -1;
    }
}

Event::~Event() {
    if (descriptor_ >= 0) close(descriptor_);
}

void Event::Set() {
    Hold hold(lock_);
    // Keeps the eventfd's count at 0 or 1, so that the single read in Clear empties it.
    if (set_) return;
    set_ = true;
    if (descriptor_ >= 0) eventfd_write(descriptor_, 1);
    if (kind_ == Manual)
        wake_.notify_all();
    else
        wake_.notify_one();
}

void Event::Reset() {
    Hold hold(lock_);
    Clear();
}

bool Event::Wait(uint32_t timeoutMs) {
    Deadline deadline(timeoutMs);
    Hold hold(lock_);
    // Another thread may have taken the event before this one got the lock back.
    while (!set_) {
        std::optional<nanoseconds> left = deadline.Left();
        if (!left)
            wake_.wait(hold);
        else if (*left == nanoseconds::zero())
            return false;
        else
            wake_.wait_for(hold, *left);
    }
    Take();
    return true;
}

void Event::Take() {
    if (kind_ == Auto) Clear();
}

void Event::Clear() {
    eventfd_t count;
    if (set_ && descriptor_ >= 0) eventfd_read(descriptor_, &count);
    set_ = false;
}

int Event::Descriptor() {
    // Starts at 1 if the event was set after WaitAny looked, so that the sleep ends at once.
    if (descriptor_ < 0) descriptor_ = eventfd(set_ ? 1 : 0, EFD_CLOEXEC | EFD_NONBLOCK);
    return descriptor_;
}

SystemWaitable::SystemWaitable(int descriptor) : descriptor_(descriptor) {
    // errno still comes from the call that made the descriptor, in the derived class's
    // initializer.
    if (descriptor < 0) throw std::system_error(errno, std::system_category());
}

SystemWaitable::~SystemWaitable() { close(descriptor_); }

bool SystemWaitable::IsSet() {
    // A time-out of 0 asks without waiting.
    pollfd one{descriptor_, POLLIN, 0};
    return poll(&one, 1, 0) > 0;
}

Timer::Timer() : SystemWaitable(timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK)) {}

void Timer::Start(nanoseconds after) {
    const int64_t wait = std::max<int64_t>(after.count(), 1);    // 0 would stop it
    // The empty first part means no repetition. 1.5 s becomes 1 s and 500,000,000 ns.
    const itimerspec times{{}, {wait / 1'000'000'000, wait % 1'000'000'000}};
    timerfd_settime(descriptor_, 0, &times, nullptr);
}

// Reading the count of expirations makes the descriptor unreadable until the next one.
void Timer::Take() {
    uint64_t times;
    (void)!read(descriptor_, &times, sizeof times);
}

// It has no Take of its own, so it stays set for every later wait.
ProcessEnd::ProcessEnd(pid_t process) : SystemWaitable(static_cast<int>(syscall(SYS_pidfd_open, process, 0))) {}

}    // namespace nolvaret
