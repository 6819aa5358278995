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
        Clock::time_point since{};             // the first try for its next turn; no time: there was none
        Clock::time_point began{}, ended{};    // the last one
        HRESULT result = Z_E_TIMEOUT;

        bool WasTried() const { return since != Clock::time_point(); }
        bool IsOver(Clock::duration ago) const { return !isUnderWay && Clock::now() - ended >= ago; }
        // Not long ago: it isn't tried again at once. What has timed out lies on a disk that doesn't answer.
        bool HasFailed() const {
            const Clock::duration counts = std::chrono::seconds(result == Z_E_TIMEOUT ? 15 : 1);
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
    bool Begin() {
        Hold hold(lock_);
        if (std::exchange(state_.isUnderWay, true)) return false;
        state_.began = Clock::now();
        if (!state_.WasTried()) state_.since = state_.began;
        return true;
    }
    void End(HRESULT result) {
        Hold hold(lock_);
        state_.isUnderWay = false;
        state_.ended = Clock::now();
        state_.result = result;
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
