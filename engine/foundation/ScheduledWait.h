// Waiting for a time of day, on a clock that may be set at any moment.
#pragma once
#include <cstdint>
#include <optional>

#include "foundation/SimpleThread.h"

namespace nolvaret {

// Waits that long (100 ns) on the steady clock, but a second at most, so that the caller sees the wall clock again
// soon. A signal ends it early. False when the thread is to end.
bool WaitUntilDue(ThreadControl& thread, int64_t remaining);

// Notices when the wall clock is set, by comparing it with the steady one. For one thread at a time.
class ZTimeSpy {
public:
    // The clock jumped at some moment between two readings. It has certainly not shown the times from `from` to `to`;
    // when it went back there are none.
    struct Jump {
        int64_t from, to;
        int64_t byZone = 0;    // so much of it because summer time has begun, or ended: below 0
    };
    struct Reading {
        int64_t now;                 // GetLocalFileTime
        std::optional<Jump> jump;    // of more than 100 ms since the reading before
    };
    Reading Read();

private:
    int64_t last_ = kNoTime;
    int64_t steadyBefore_ = 0, steadyAfter_ = 0;    // around that reading: a thread may be held up in between
};

// Wakes the machine from sleep, and nothing else. Where the process may not do that, it does nothing.
class WakeAlarm {
public:
    WakeAlarm();
    ~WakeAlarm();
    WakeAlarm(const WakeAlarm&) = delete;
    WakeAlarm& operator=(const WakeAlarm&) = delete;

    void Set(int64_t fromNow);    // 100 ns; 0 or less: never

private:
    const int timer_;
};

}    // namespace nolvaret
