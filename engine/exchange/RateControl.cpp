/*
 * Decides for each frame whether it waits for the sender's clock, for a receiver to appear, or not
 * at all. The delivering thread sits in RateControlWait, while other threads change the receiver,
 * flush or stop state under the lock and wake it through the condition. The timer is reset
 * whenever a frame isn't paced by it, so that a later return to the clock begins afresh.
 */
#include "exchange/RateControl.h"

#include <limits>

#include "packer/IZPackerImpl.h"
#include "proptree/OptionAccess.h"

namespace nolvaret {
namespace {

// Marks a speed that nobody has set; the timer then keeps the rate it has.
constexpr double kUntouched = std::numeric_limits<double>::infinity();

constexpr Undeclared<int32_t> kMode{"rate_control", RateControl::Clock};
constexpr Undeclared<double> kSpeedUp{"object::speed_up", kUntouched};

}    // namespace

bool RateControl::SetsPace(const PropertyTree& options) { return SetsPace(ReadOption(options, kMode)); }

int32_t RateControl::GetMode() const {
    const int32_t mode = mode_.Get();
    // Modes 0 to 7 are taken as they are; 8 or -1, for example, gives Clock.
    return mode >= Off && mode < 2 * kWaitForReaders ? mode : Clock;
}

RateControl::RateControl(PropertyTree& tree) : tree_(tree) {
    mode_.Bind(tree, kMode);
    speedUp_.Bind(tree, kSpeedUp);
}

HRESULT RateControl::RateControlWait(IUnknown* frame, int32_t mode) {
    if (mode == Direct && !AwaitReceiver()) return E_ABORT;
    if (mode == Off && !IsReceiverOffAir()) {
        Skip("off");
    } else if (IsPacedByReceiver() && mode != ForceClock) {
        Skip("direct_out");
    } else {
        bool forced = IsPacedByReceiver();
        // Off, ForceClock and Direct run by the plain clock once they get here, and so does mode 4
        // with a receiver off air. Mode 4 without any receiver stays even, and WaitForClock only
        // resets the timer.
        const bool isForReceiver = mode <= Direct || ((mode & kWaitForReaders) && HasReceiver());
        WaitForClock(frame, isForReceiver ? Clock : mode);
        ShowPacing(forced ? "clock_force" : "clock");
    }
    // It may have gone off air meanwhile: then this frame is for its next turn.
    return mode == Direct && !AwaitReceiver() ? E_ABORT : S_OK;
}

bool RateControl::AwaitReceiver() {
    Hold hold(lock_);
    if (IsPlayed()) return true;
    // The timer and the statistics are touched with the lock free; the loop below checks
    // everything again.
    hold.unlock();
    timer_.Reset();
    ShowPacing("direct_wait");
    hold.lock();
    auto isOver = [&]() REQUIRES(lock_) { return flushed_ || stopped_ || IsDeliveryRecalled(); };
    while (!IsPlayed() && GetMode() == Direct && !isOver()) changed_.wait_for(hold, kLook);
    // Also true when only the mode has changed: the frame then goes on without a receiver.
    return !isOver();
}

void RateControl::WaitForClock(IUnknown* frame, int32_t mode) {
    if (mode % 2 == 0) return timer_.Reset();
    if (double rate = speedUp_.Get(); rate != kUntouched) timer_.SetRate(rate);
    waits_.ReadLapTime();
    timer_.WaitFrame(frame);
    waits_.TimeStatsAddInterval();
    XMLParse::XMLNodePtr stat = tree_.GetStatisticsNode("stat");
    SetNodeAttribute(stat, "rate_correct", timer_.GetRate());
    SetNodeAttribute(stat, "rate_wait", FormatTimingStats(waits_, true));
}

void RateControl::Skip(std::string_view why) {
    timer_.Reset();
    ShowPacing(why);
}

void RateControl::ShowPacing(std::string_view how) {
    SetNodeAttribute(tree_.GetStatisticsNode("stat"), "rate_control", how);
}

void RateControl::SetReceiver(Receiver receiver) {
    Hold hold(lock_);
    receiver_ = receiver;
    changed_.notify_all();
}

void RateControl::SetPulled(bool isPulled) {
    Hold hold(lock_);
    isPulled_ = isPulled;
    changed_.notify_all();
}

bool RateControl::IsPacedByReceiver() {
    Hold hold(lock_);
    return receiver_ == Receiver::OnAir;
}

bool RateControl::IsReceiverOffAir() {
    Hold hold(lock_);
    return receiver_ == Receiver::OffAir;
}

bool RateControl::HasReceiver() {
    Hold hold(lock_);
    return receiver_ != Receiver::None;
}

// Ends the wait for a receiver, but none for the clock: a flush comes with every new item of a list, whose first frame
// must not go out before the time of the last one is over.
void RateControl::Flush() {
    Hold hold(lock_);
    flushed_ = true;
    changed_.notify_all();
}

bool RateControl::Admit(bool isBreak) {
    Hold hold(lock_);
    // After a flush, frames without a Break are refused; the first Break is admitted, and so is
    // all that follows it.
    if (isBreak) flushed_ = false;
    return !flushed_;
}

void RateControl::Stop() {
    {
        Hold hold(lock_);
        stopped_ = true;
        changed_.notify_all();
    }
    // The flag comes first and the timer second, so both kinds of wait end. A flush outlasts Stop
    // and Start.
    timer_.Stop();
}

void RateControl::Wake() {
    Hold hold(lock_);
    changed_.notify_all();
}

void RateControl::Start() {
    {
        Hold hold(lock_);
        stopped_ = false;
    }
    timer_.Start();
    Restart();
}

}    // namespace nolvaret
