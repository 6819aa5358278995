// The pace of a sender: its own clock, or a receiver that takes frames at its rate.
#pragma once
#include <chrono>

#include "exchange/ZRateTimer.h"
#include "foundation/TimeStats.h"
#include "proptree/Option.h"

namespace nolvaret {

// One thread delivers and waits here, any may change what it waits for.
class RateControl {
public:
    explicit RateControl(PropertyTree& tree);

    // The option "rate_control". Even modes above 2 never wait here: with 4 the readers set the pace,
    // and while none does it is 5.
    enum Mode : int32_t { Off = 0, ForceClock = 1, Direct = 2, Clock = 3, kWaitForReaders = 4 };
    int32_t GetMode() const;
    static bool SetsPace(int32_t mode) { return mode != Off && mode != kWaitForReaders; }
    static bool SetsPace(const PropertyTree& options);    // else nobody misses a frame that comes late

    static constexpr std::chrono::milliseconds kLook{100};    // a wait asks so often whether the mode has changed

    // Waits for the frame's time. In mode Direct there has to be a receiver that could set the pace, on air or off, or
    // an object that pulls the frames to play them: until then it waits for one, or for another mode, and E_ABORT when
    // a flush or a stop ends that.
    HRESULT RateControlWait(IUnknown* frame, int32_t mode);
    // Nothing has gone out for a while: the next frame is on time, and not to be caught up with.
    void Restart() { timer_.Reset(); }
    // The frame isn't paced here; `why` is shown.
    void Skip(std::string_view why);
    void ShowPacing(std::string_view how);    // the statistic "rate_control"

    // Of those that would set the pace. Off air one doesn't, but a frame has to come for it to say so, or no longer.
    enum class Receiver : uint8_t { None, OffAir, OnAir };
    void SetReceiver(Receiver receiver);
    bool IsPacedByReceiver();
    bool IsReceiverOffAir();
    bool HasReceiver();    // on air or off
    void SetPulled(bool isPulled);

    // A flush or the end of the stream; it lasts until a Break frame.
    void Flush();
    // Ends the flush when the frame is a Break. False: it lasts.
    bool Admit(bool isBreak);

    void Stop();    // no more waits until Start
    void Start();
    void Wake();    // a wait with a recalled frame gives up, and so does one under another mode

private:
    bool AwaitReceiver();
    bool IsPlayed() const REQUIRES(lock_) { return receiver_ != Receiver::None || isPulled_; }
    void WaitForClock(IUnknown* frame, int32_t mode);

    PropertyTree& tree_;
    Bound<int32_t> mode_;
    Bound<double> speedUp_;

    Lock lock_;
    std::condition_variable_any changed_;
    Receiver receiver_ GUARDED_BY(lock_) = Receiver::None;
    bool isPulled_ GUARDED_BY(lock_) = false;
    bool flushed_ GUARDED_BY(lock_) = false;
    bool stopped_ GUARDED_BY(lock_) = false;

    ZRateTimer timer_;
    ZAverageTime waits_;
};

}    // namespace nolvaret
