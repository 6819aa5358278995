// Threads for work that may block: opening, closing, delayed steps.
#pragma once
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <optional>

namespace nolvaret {

// Runs `work` on a thread of the elastic pool, which begins at once: a waiting thread takes it, or a new one is made.
void QueueWork(std::function<void()> work);

// The same for a caller that waits for the end, but not for ever: a disk that doesn't answer may keep the thread for
// good. So the work owns all that it touches.
std::future<void> StartWork(std::function<void()> work);

// What `look` finds out on a disk that may not answer: nothing after the limit.
template <class Look>
auto LookWithin(std::chrono::milliseconds limit, Look look) -> std::optional<decltype(look())> {
    const auto found = std::make_shared<std::optional<decltype(look())>>();
    const std::future<void> end = StartWork([found, look] { *found = look(); });
    if (end.wait_for(limit) != std::future_status::ready) return std::nullopt;
    return std::move(*found);
}

// Runs it after a while.
void QueueWorkAfter(std::chrono::nanoseconds delay, std::function<void()> work);

}    // namespace nolvaret
