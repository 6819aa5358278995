#include "exchange/RateControl.h"

#include <limits>

#include "packer/IZPackerImpl.h"
#include "proptree/OptionAccess.h"

namespace nolvaret {
namespace {

constexpr double kUntouched = std::numeric_limits<double>::infinity();

constexpr Undeclared<int32_t> kMode{"rate_control", RateControl::Clock};
constexpr Undeclared<double> kSpeedUp{"object::speed_up", kUntouched};

}    // namespace

bool RateControl::SetsPace(const PropertyTree& options) {
    const int32_t mode = ReadOption(options, kMode);
    return mode != Off && mode != kWaitForReaders;
}

void RateControl::Bind(PropertyTree& tree) {
    tree_ = &tree;
    mode_.Bind(tree, kMode);
    speedUp_.Bind(tree, kSpeedUp);
}

HRESULT RateControl::RateControlWait(IUnknown* frame, int32_t mode) {
    if (mode == Off) {
        Skip("off");
    } else if (IsPacedByReceiver() && mode != ForceClock) {
        Skip("direct_out");
    } else if (mode == Direct) {
        timer_.Reset();
        {
            Hold hold(lock_);
            while (!paced_ && !flushed_ && !stopped_ && !IsDeliveryRecalled()) changed_.wait(hold);
            if (!paced_) return E_ABORT;
        }
        ShowPacing("direct_wait");
    } else {
        bool forced = IsPacedByReceiver();
        WaitForClock(frame, mode);
        ShowPacing(forced ? "clock_force" : "clock");
    }
    return S_OK;
}

void RateControl::WaitForClock(IUnknown* frame, int32_t mode) {
    if (mode % 2 == 0) return;
    if (double rate = speedUp_.Get(); rate != kUntouched) timer_.SetRate(rate);
    waits_.ReadLapTime();
    timer_.WaitFrame(frame);
    waits_.TimeStatsAddInterval();
    XMLParse::XMLNodePtr stat = tree_->GetStatisticsNode("stat");
    SetNodeAttribute(stat, "rate_correct", timer_.GetRate());
    SetNodeAttribute(stat, "rate_wait", FormatTimingStats(waits_, true));
}

void RateControl::Skip(std::string_view why) {
    timer_.Reset();
    ShowPacing(why);
}

void RateControl::ShowPacing(std::string_view how) {
    SetNodeAttribute(tree_->GetStatisticsNode("stat"), "rate_control", how);
}

void RateControl::SetPacedByReceiver(bool paced) {
    Hold hold(lock_);
    paced_ = paced;
    changed_.notify_all();
}

bool RateControl::IsPacedByReceiver() {
    Hold hold(lock_);
    return paced_;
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
    if (isBreak) flushed_ = false;
    return !flushed_;
}

void RateControl::Stop() {
    {
        Hold hold(lock_);
        stopped_ = true;
        changed_.notify_all();
    }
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
}

}    // namespace nolvaret
