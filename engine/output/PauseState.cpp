#include "output/PauseState.h"

#include <algorithm>
#include <utility>

#include "foundation/RefTime.h"
#include "packer/IZPackerImpl.h"

namespace nolvaret {

namespace {

// The state that follows each state, in the order of eRunState.
constexpr eRunState kAfterRun[] = {eRS_Running, eRS_Running, eRS_Running, eRS_WaitBreak, eRS_WaitBreak};
constexpr eRunState kAfterPause[] = {eRS_Paused, eRS_Step, eRS_Step, eRS_PausedWaitBreak, eRS_PausedWaitBreak};
constexpr eRunState kAfterFlush[] = {eRS_WaitBreak, eRS_PausedWaitBreak, eRS_PausedWaitBreak, eRS_PausedWaitBreak,
                                     eRS_WaitBreak};

}    // namespace

void PauseState::Set(double seconds, eRunState wanted) {
    Hold hold(lock_);
    if (wanted == eRS_WaitBreak) state_ = kAfterFlush[state_];
    if (wanted != eRS_Paused) LeavePlace();
    if (wanted != eRS_Running && wanted != eRS_Paused) return;
    if (wanted == eRS_Running) holdsPicture_ = false;
    const bool isPaused = state_ != eRS_Running && state_ != eRS_WaitBreak;
    steps_ = wanted == eRS_Paused && isPaused ? steps_ + 1 : 0;
    state_ = wanted == eRS_Running ? kAfterRun[state_] : kAfterPause[state_];
    remaining_ = wanted == eRS_Running ? 0 : ToRefTime(seconds);
    finishing_ = false;
}

void PauseState::PauseOn(double seconds) {
    Hold hold(lock_);
    if (state_ != eRS_Paused && state_ != eRS_Step) state_ = kAfterPause[state_];
    remaining_ = ToRefTime(seconds);
    finishing_ = false;
}

void PauseState::ForgetSteps() {
    Hold hold(lock_);
    steps_ = leaving_ = 0;
    if (state_ == eRS_Step) state_ = eRS_Paused;
}

PauseState::Ahead PauseState::Turn() {
    Hold hold(lock_);
    ++turns_;
    const Ahead ahead{std::exchange(steps_, 0) + leaving_, place_};
    LeavePlace();
    if (state_ == eRS_Step) state_ = eRS_Paused;
    return ahead;
}

void PauseState::StandAt(std::optional<int64_t> place) {
    Hold hold(lock_);
    if ((state_ != eRS_Paused && state_ != eRS_Step) || IsDeliveryRecalled()) return;    // lifted or flushed meanwhile
    holdsPicture_ = true;
    place_ = place;
    leaving_ = 0;
}

void PauseState::LeavePlace() {
    place_.reset();
    leaving_ = 0;
}

eRunState PauseState::Get() const {
    Hold hold(lock_);
    return state_;
}

bool PauseState::AwaitsPicture() const {
    Hold hold(lock_);
    return state_ != eRS_Running && state_ != eRS_WaitBreak && !holdsPicture_;
}

double PauseState::GetRemaining() const {
    Hold hold(lock_);
    return ToSeconds(remaining_);
}

void PauseState::BreakFrameCame() {
    Hold hold(lock_);
    if (state_ == eRS_WaitBreak) state_ = eRS_Running;
    if (state_ == eRS_PausedWaitBreak) state_ = steps_ > 0 ? eRS_Step : eRS_Paused;
}

eRunState PauseState::TakeStep(uint64_t* turns) {
    Hold hold(lock_);
    *turns = turns_;
    const eRunState before = state_;
    if (state_ != eRS_Step) return before;
    if (IsDeliveryRecalled()) return eRS_Paused;
    ++stepsTaken_;
    ++leaving_;
    if (--steps_ <= 0) state_ = eRS_Paused;
    return before;
}

uint64_t PauseState::StepsTaken() const {
    Hold hold(lock_);
    return stepsTaken_;
}

uint64_t PauseState::Turns() const {
    Hold hold(lock_);
    return turns_;
}

bool PauseState::EndsWith(int64_t duration) const {
    Hold hold(lock_);
    return remaining_ > 0 && remaining_ <= duration;
}

bool PauseState::CountDown(int64_t duration) {
    Hold hold(lock_);
    if (remaining_ <= 0) return false;
    remaining_ -= std::min(duration, remaining_);
    return finishing_ = remaining_ == 0;
}

bool PauseState::IsOver() const {
    Hold hold(lock_);
    return finishing_;
}

bool PauseState::Finish() {
    Hold hold(lock_);
    if (!finishing_) return false;
    finishing_ = false;
    state_ = kAfterRun[state_];
    steps_ = 0;
    holdsPicture_ = false;
    LeavePlace();
    return true;
}

}    // namespace nolvaret
