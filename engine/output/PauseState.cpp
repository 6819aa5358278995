/*
 * Keeps one optional pause and a wait for a Break frame behind one lock, and derives the run state
 * from them instead of storing it. Set adds steps, TakeStep marks one as leaving, and StandAt
 * clears that mark once the next picture stands. CountDown uses up a timed pause, which stays
 * until Finish or Set removes it.
 */
#include "output/PauseState.h"

#include <algorithm>
#include <utility>

#include "foundation/RefTime.h"
#include "packer/IZPackerImpl.h"

namespace nolvaret {

eRunState PauseState::State() const {
    if (awaitsBreak_) return pause_ ? eRS_PausedWaitBreak : eRS_WaitBreak;
    return !pause_ ? eRS_Running : pause_->steps > 0 ? eRS_Step : eRS_Paused;
}

PauseState::Pause& PauseState::Begin(double seconds) {
    if (!pause_) pause_ = Pause();
    const int64_t length = ToRefTime(seconds);
    // A stored 0 would count as a pause that is already over, so no length means no value.
    pause_->remaining = length > 0 ? std::optional(length) : std::nullopt;
    return *pause_;
}

void PauseState::Set(double seconds, eRunState wanted) {
    Hold hold(lock_);
    if (wanted == eRS_Running) {
        pause_.reset();
    } else if (wanted == eRS_Paused) {
        // Read before Begin creates the pause: the first call adds no step, a second one adds 1.
        const bool isStep = pause_.has_value();
        Begin(seconds).steps += isStep;
    } else if (wanted == eRS_WaitBreak) {
        awaitsBreak_ = true;
        if (pause_) pause_->LeavePlace();
    }
}

void PauseState::PauseOn(double seconds) {
    Hold hold(lock_);
    Begin(seconds);
}

void PauseState::ForgetSteps() {
    Hold hold(lock_);
    if (pause_) pause_->steps = pause_->leaving = 0;
}

PauseState::Ahead PauseState::Turn() {
    Hold hold(lock_);
    // Counts without a pause too, so that HoldFrame can tell a step taken before the turn.
    ++turns_;
    if (!pause_) return {};
    // With 2 steps waiting and 1 leaving, this gives 3 and the old place.
    const Ahead ahead{std::exchange(pause_->steps, 0) + pause_->leaving, pause_->place};
    pause_->LeavePlace();
    return ahead;
}

void PauseState::StandAt(std::optional<int64_t> place) {
    Hold hold(lock_);
    if (!pause_ || awaitsBreak_ || IsDeliveryRecalled()) return;    // lifted or flushed meanwhile
    pause_->holdsPicture = true;
    pause_->place = place;
    pause_->leaving = 0;
}

eRunState PauseState::Get() const {
    Hold hold(lock_);
    return State();
}

bool PauseState::HasSteps() const {
    Hold hold(lock_);
    return pause_ && pause_->steps + pause_->leaving > 0;
}

bool PauseState::HasShownSteps() const {
    Hold hold(lock_);
    // After a turn both counts are 0 but the place is empty, so this stays false until StandAt
    // gives one.
    return !pause_ || (pause_->steps + pause_->leaving == 0 && pause_->place);
}

bool PauseState::AwaitsPicture() const {
    Hold hold(lock_);
    return pause_ && !pause_->holdsPicture;
}

double PauseState::GetRemaining() const {
    Hold hold(lock_);
    return pause_ ? ToSeconds(pause_->remaining.value_or(0)) : 0;
}

void PauseState::BreakFrameCame() {
    Hold hold(lock_);
    awaitsBreak_ = false;
}

eRunState PauseState::TakeStep(uint64_t* turns) {
    Hold hold(lock_);
    *turns = turns_;
    const eRunState before = State();
    if (before != eRS_Step) return before;
    if (IsDeliveryRecalled()) return eRS_Paused;
    ++stepsTaken_;
    // The sum stays the same, so HasSteps holds until the next picture stands.
    ++pause_->leaving;
    --pause_->steps;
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
    return pause_ && pause_->remaining > 0 && pause_->remaining <= duration;
}

bool PauseState::CountDown(int64_t duration) {
    Hold hold(lock_);
    if (!pause_ || !pause_->remaining || HasEnded()) return false;
    *pause_->remaining -= std::min(duration, *pause_->remaining);
    return HasEnded();
}

bool PauseState::IsOver() const {
    Hold hold(lock_);
    return HasEnded();
}

bool PauseState::Finish() {
    Hold hold(lock_);
    if (!HasEnded()) return false;
    pause_.reset();
    return true;
}

}    // namespace nolvaret
