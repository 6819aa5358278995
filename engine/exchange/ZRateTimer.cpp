/*
 * Holds the calling thread back until a frame's time is over. WaitTime maps the frame onto the
 * continuous line, sets the clock's speed and sleeps for as long as TimeUntil tells. Reset and
 * Stop change their state under the same lock and wake the sleeper, which then returns S_OK as
 * after a full wait.
 */
#include "exchange/ZRateTimer.h"

#include <nolvaret/ComPtr.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace nolvaret {
namespace {

constexpr int64_t kJump = 10 * kMillisecond;

// Bits 24 to 30 of a frame's flags may tell how full the sender's buffer is: a full one is emptied faster.
// No level: 0.
double RateForLevel(uint32_t flags) {
    int field = static_cast<int>(flags >> 24 & 0x7F);
    if (field == 0) return 0;
    // 64 is the middle and gives 0, 1 gives -1 and 126 gives 1. A field of 95 gives 0.5, where the
    // slope below reaches 1.2, so the rate doesn't jump there.
    double level = (field - 64) / (field < 64 ? 63.0 : 62.0);
    if (level > 0.5) return 1.2;
    if (level > 0.1) return 1.0 + (level - 0.1) / 2;
    return level < -0.5 ? 0.95 : 1.0;
}

}    // namespace

HRESULT ZRateTimer::WaitFrame(IUnknown* object, int64_t lead, int64_t maxWait) {
    ComPtr<IZFrame> frame = QueryFor<IZFrame>(object);
    if (!frame) return E_POINTER;
    Z_AV_PROPS format;
    Z_TIME time;
    frame->FrameAVPropsGet(&format);
    frame->FrameTimeGet(&time);
    return WaitTime(&format, &time, lead, maxWait);
}

HRESULT ZRateTimer::WaitTime(const Z_AV_PROPS* format, const Z_TIME* time, int64_t lead, int64_t maxWait) {
    if (!time) return E_INVALIDARG;
    Z_TIME output = RebaseFrameTime(line_, format ? &format->vidProps : nullptr, *time, kJump);
    // A level in the frame goes before the rate from SetRate, which holds only for frames without
    // one.
    const double level = RateForLevel(time->eFFlags), rate = level ? level : rate_.load();
    clock_.SetRate(rate);    // also after a start at 0, which takes it away

    Hold hold(lock_);
    int64_t wait = TimeUntil(output, lead);
    if (maxWait >= 0) wait = std::min(wait, maxWait);
    if (wait < 1) return S_OK;
    UsePreciseWaits();
    auto due = std::chrono::steady_clock::now() + ToDuration(wait);
    // Reset counts up instead of setting a flag, so nobody has to clear it, and a wake-up without
    // cause goes back to waiting.
    uint64_t wakes = wakes_;
    while (!stopped_ && wakes == wakes_ && wake_.wait_until(hold, due) != std::cv_status::timeout) {
    }
    return S_OK;
}

int64_t ZRateTimer::TimeUntil(const Z_TIME& output, int64_t lead) {
    const int64_t length = output.rtEndTime - output.rtStartTime;
    int64_t wait = output.rtEndTime - clock_.GetTime();
    // A wait should be about one frame long. If it is more than a second off, or no frame has set
    // the clock yet, the clock is set by this frame, which then waits for just its own length.
    if (!std::exchange(isSet_, true) || std::abs(wait - length) > kSecond) {
        clock_.SetTime(output.rtStartTime - lead);
        wait = length;
    }
    double rate = clock_.GetRate();
    // From time on the line to real time: 40 ms at rate 2.0 are waited for in 20 ms. At rate 0 the
    // wait stays undivided.
    return rate > 0 ? RoundToInt64(static_cast<double>(wait) / rate) : wait;
}

void ZRateTimer::Reset() {
    Hold hold(lock_);
    isSet_ = false;
    ++wakes_;
    wake_.notify_all();
}

void ZRateTimer::Stop() {
    Hold hold(lock_);
    stopped_ = true;
    wake_.notify_all();
}

// Leaves the clock as it is; if it is too far off by then, TimeUntil sets it at the next frame.
void ZRateTimer::Start() {
    Hold hold(lock_);
    stopped_ = false;
}

}    // namespace nolvaret
