// The tries to open an object ahead of its turn, with the locks of its list free.
#pragma once
#include <nolvaret/Results.h>

#include <chrono>
#include <utility>

#include "platform/system/Lock.h"

namespace nolvaret {

// Part of the object's record. Any thread may call.
class ItemOpening {
public:
    using Clock = std::chrono::steady_clock;

    struct State {
        bool isUnderWay = false;
        bool isLook = false;    // the last one only looks whether the film is there by now
        // The first try for its next turn, or behind one that has opened it; no time: there was none.
        Clock::time_point since{};
        Clock::time_point began{}, ended{};    // the last one; no time: it was for another target
        HRESULT result = Z_E_TIMEOUT;

        bool WasTried() const { return since != Clock::time_point(); }
        bool IsOver(Clock::duration ago) const { return !isUnderWay && Clock::now() - ended >= ago; }
        // Not long ago: it isn't tried again at once. What has timed out lies on a disk that doesn't answer.
        bool HasFailed() const {
            const Clock::duration counts = std::chrono::seconds(result == Z_E_TIMEOUT ? 15 : isLook ? 0 : 1);
            return WasTried() && !isUnderWay && !IsOver(counts) && EndedInVain();
        }
        // Its disk or sender has kept it waiting for so long, or can't be reached.
        bool IsLate(Clock::duration wait) const {
            return EndedInVain() || (isUnderWay && Clock::now() - since >= wait);
        }
        bool EndedInVain() const { return ended != Clock::time_point() && FAILED(result) && result != E_ABORT; }
    };
    State Get() {
        Hold hold(lock_);
        return state_;
    }

    // False: another thread opens it now.
    bool Begin(bool isLook = false) {
        Hold hold(lock_);
        if (std::exchange(state_.isUnderWay, true)) return false;
        state_.isLook = isLook;
        state_.began = Clock::now();
        if (!state_.WasTried() || !state_.EndedInVain()) state_.since = state_.began;
        return true;
    }
    void End(HRESULT result) {
        Hold hold(lock_);
        state_.isUnderWay = false;
        state_.ended = state_.began == Clock::time_point() ? state_.began : Clock::now();
        state_.result = result;
    }
    // What came of a start of an object that was open already.
    void Note(HRESULT result) {
        Hold hold(lock_);
        if (state_.isUnderWay) return;
        state_.isLook = false;
        state_.began = state_.ended = Clock::now();
        if (!state_.WasTried()) state_.since = state_.began;
        state_.result = result;
    }
    // It has another target: what came of the one before says nothing, and it may be tried again at once.
    void Forget() {
        Hold hold(lock_);
        state_.began = state_.ended = Clock::time_point();
    }
    // It has had its turn.
    void Restart() {
        Hold hold(lock_);
        state_.since = state_.isUnderWay ? Clock::now() : Clock::time_point();
    }

private:
    Lock lock_;
    State state_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
