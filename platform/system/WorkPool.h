// Threads for work that may block: opening, closing, delayed steps.
#pragma once
#include <chrono>
#include <functional>

namespace nolvaret {

// Runs `work` on a thread of the elastic pool, which begins at once: a waiting thread takes it, or a new one is made.
void QueueWork(std::function<void()> work);

// The same after a while.
void QueueWorkAfter(std::chrono::nanoseconds delay, std::function<void()> work);

}    // namespace nolvaret
