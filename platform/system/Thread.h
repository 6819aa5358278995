// What every thread of ours does first, and how it waits for what sends no signal.
#pragma once
#include <chrono>
#include <thread>

namespace nolvaret {

// The calling thread's name in gdb and top: 15 characters are shown.
void NameThread(const char* name);
bool IsOwnThread();    // the calling thread has such a name, so no client made it

inline void SleepMillisecond() { std::this_thread::sleep_for(std::chrono::milliseconds(1)); }

// Tries every millisecond. False when it gave up.
template <class Attempt, class GiveUp>
bool TryUntil(Attempt&& attempt, GiveUp&& giveUp) {
    for (; !attempt(); SleepMillisecond())
        if (giveUp()) return false;
    return true;
}

}    // namespace nolvaret
