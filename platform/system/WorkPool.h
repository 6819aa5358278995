// Threads for work that may block: opening, closing, delayed steps.
#pragma once
#include <chrono>
#include <functional>
#include <future>

namespace nolvaret {

// Runs `work` on a thread of the elastic pool, which begins at once: a waiting thread takes it, or a new one is made.
void QueueWork(std::function<void()> work);

// The same for a caller that waits for the end, but not for ever: a disk that doesn't answer may keep the thread for
// good. So the work owns all that it touches.
std::future<void> StartWork(std::function<void()> work);

// Runs it after a while.
void QueueWorkAfter(std::chrono::nanoseconds delay, std::function<void()> work);

}    // namespace nolvaret
