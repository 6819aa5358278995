// What every thread of ours does first, and how it waits for what sends no signal.
#pragma once
#include <chrono>
#include <thread>

namespace nolvaret {

// `name`: in gdb and top, where 15 characters are shown. A client's thread may have made this one, and let errors of
// its floating-point arithmetic trap: here they don't.
void BeginThread(const char* name);
bool IsOwnThread();    // the calling thread has begun so, and isn't a client's

inline void SleepMillisecond() { std::this_thread::sleep_for(std::chrono::milliseconds(1)); }

// Tries every millisecond. False when it gave up.
template <class Attempt, class GiveUp>
bool TryUntil(Attempt&& attempt, GiveUp&& giveUp) {
    for (; !attempt(); SleepMillisecond())
        if (giveUp()) return false;
    return true;
}

}    // namespace nolvaret
