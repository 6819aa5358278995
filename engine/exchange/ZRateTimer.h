// Waits behind each frame until its time is over.
#pragma once
#include <nolvaret/Frames.h>

#include <atomic>
#include <condition_variable>

#include "exchange/FrameTimeline.h"
#include "foundation/Clock.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Maps the times of frames onto a continuous line and waits on a clock of its own, whose speed can be trimmed. A jump
// in the frames' times, or a clock more than a second away, starts the line anew. One thread waits; any may reset.
class ZRateTimer {
public:
    // Returns when the next frame is due, after `maxWait` (negative: no limit), or when the wait is ended.
    // `lead`: how much earlier frames come after the clock was set anew.
    HRESULT WaitFrame(IUnknown* frame, int64_t lead = 0, int64_t maxWait = -1);
    HRESULT WaitTime(const Z_AV_PROPS* format, const Z_TIME* time, int64_t lead = 0, int64_t maxWait = -1);

    void Reset();    // ends the wait that is under way; the next frame is on time and sets the clock
    void Stop();     // no more waits until Start
    void Start();

    // 2.0: frames come twice as fast. One that tells how full its sender's buffer is has a rate of its own.
    void SetRate(double rate) { rate_ = rate; }
    double GetRate() const { return clock_.GetRate(); }

private:
    int64_t TimeUntil(const Z_TIME& output, int64_t lead) REQUIRES(lock_);

    ZClock clock_;    // on the line
    std::atomic<double> rate_{1};
    Lock lock_;
    std::condition_variable_any wake_;
    uint64_t wakes_ GUARDED_BY(lock_) = 0;
    bool isSet_ GUARDED_BY(lock_) = false;    // the clock, by a frame
    bool stopped_ GUARDED_BY(lock_) = false;
    RebaseState line_;    // the waiting thread's own
};

}    // namespace nolvaret
