// Calls of a client's code by a thread that may hold locks.
#pragma once
#include <sys/types.h>

#include <chrono>
#include <functional>

namespace nolvaret {

// Has a thread of the pool do `work`, which owns all that it touches, and waits for its end: not beyond the limit, and
// no longer once the work needs a lock that this thread holds. False: it goes on alone.
bool CallAside(std::function<void()> work, std::chrono::milliseconds longest);

// From the locks: the calling thread needs one that `holder` has.
void NeedsLockOf(pid_t holder);

}    // namespace nolvaret
