// The tries to open an object ahead of its turn, with the locks of its list free.
#pragma once
#include <nolvaret/Results.h>

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

#include "platform/system/File.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Part of the object's record. Any thread may call.
class ItemOpening {
public:
    using Clock = std::chrono::steady_clock;

    struct State {
        bool isUnderWay = false;
        bool isLackReported = false;    // that it is open without a companion file
        bool wasThere = false;          // before these tries: its sender has hung up since
        // The first try for its next turn, or behind one that has opened it; no time: there was none.
        Clock::time_point since{};
        Clock::time_point began{}, ended{};    // the last one; no time: it was for another target
        HRESULT result = Z_E_TIMEOUT;
        uint64_t turn = 1;           // the next one
        uint64_t failedFor = 0;      // the turn for which it couldn't be opened, and no later try has opened it
        uint64_t reportedFor = 0;    // and for which a client knows that
        std::optional<FileStamp> damaged{};    // the film whose content couldn't be played

        bool WasTried() const { return since != Clock::time_point(); }
        bool IsOver(Clock::duration ago) const { return !isUnderWay && Clock::now() - ended >= ago; }
        // Ahead of its turn, at which it is passed over then. The list goes on looking whether it is there by now; a
        // result that is older than that says nothing.
        bool HasFailed() const { return failedFor == turn && (isUnderWay || KillsServers() || !IsOver(2 * Rest())); }
        // A client's call doesn't try it again at once. What has timed out lies on a disk that doesn't answer.
        bool HasJustFailed() const {
            return WasTried() && (HasJustHung() || (EndedInVain() && !isUnderWay && !IsOver(std::chrono::seconds(1))));
        }
        // Whether or not it has had its turn since, or is being tried again.
        bool HasJustHung() const {
            const Clock::time_point now = isUnderWay ? began : Clock::now();
            return HasTimedOut() && now - ended < std::chrono::seconds(15);
        }
        // The last try was refused at once, and had begun before this time. The film may have come by then, its disk be
        // back, or the machine have memory and threads again.
        bool HasMissed(Clock::time_point time) const {
            const bool isAtOnce =
                result == Z_E_NO_ENTRY || result == E_OUTOFMEMORY || ended - began < std::chrono::milliseconds(200);
            return WasTried() && !isUnderWay && EndedInVain() && !KillsServers() && isAtOnce && began < time;
        }
        // Its disk didn't answer, and may be back since this time.
        bool HasHungBefore(Clock::time_point time) const { return HasTimedOut() && !isUnderWay && ended < time; }
        // What a network or another object sends.
        bool MayCallAgain() const { return IsOver(std::chrono::milliseconds(500)); }
        // A film that couldn't be opened, or was closed again.
        bool IsWorthALook() const {
            if (!EndedInVain()) return WasTried() && MayCallAgain();
            return !KillsServers() && IsOver(Rest());    // also if it was a client who asked for it out of its turn
        }
        // Its disk or sender has kept it waiting for so long, or can't be reached.
        bool IsLate(Clock::duration wait) const {
            return EndedInVain() || (isUnderWay && Clock::now() - since >= wait);
        }
        // Or it has timed out before. What was refused is only looked at once more.
        bool HasHungFor(Clock::duration limit) const {
            return isUnderWay && (HasTimedOut() || Clock::now() - std::max(since, began) >= limit);
        }
        // One that is known to have stopped has had its time before.
        bool WasThereWithin(Clock::duration limit) const {
            return wasThere && result != Z_E_END_OF_MEDIA && Clock::now() - since < limit;
        }
        bool HasTimedOut() const { return result == Z_E_TIMEOUT && EndedInVain(); }
        bool EndedInVain() const { return ended != Clock::time_point() && FAILED(result) && result != E_ABORT; }

    private:
        bool KillsServers() const { return result == Z_E_PEER_FAILED; }    // and would do so again
        Clock::duration Rest() const {    // a damaged film may take long, and keeps the machine busy
            const Clock::duration took = (result == Z_E_TIMEOUT ? 1 : 5) * (ended - began);
            return std::max<Clock::duration>(took, std::chrono::seconds(2));
        }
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
        state_.isLackReported = false;
        film_.reset();
        if (state_.WasTried() && state_.EndedInVain()) return true;
        const bool hasEnded = state_.WasTried() && state_.ended != Clock::time_point();
        state_.wasThere = hasEnded && SUCCEEDED(state_.result);
        state_.since = state_.began;
        return true;
    }
    // The try under way has only now got what another item had kept from it.
    void BeginAnew() {
        Hold hold(lock_);
        if (!state_.isUnderWay) return;
        state_.since = state_.began = Clock::now();
        state_.ended = Clock::time_point();
        state_.failedFor = state_.reportedFor = 0;
    }
    // Behind Begin: what is to be opened.
    void SetFilm(const std::optional<FileStamp>& film) {
        Hold hold(lock_);
        film_ = film;
    }
    void End(HRESULT result) {
        Hold hold(lock_);
        state_.isUnderWay = false;
        state_.ended = state_.began == Clock::time_point() ? state_.began : Clock::now();
        SetResult(result);
    }
    // What came of a start of an object that was open already.
    void Note(HRESULT result) {
        Hold hold(lock_);
        if (state_.isUnderWay) return;
        state_.began = state_.ended = Clock::now();
        if (!state_.WasTried()) state_.since = state_.began;
        SetResult(result);
    }
    // False: a client knows already that it can't be opened for this turn, or that turn is over.
    bool MarkReported(uint64_t turn) {
        Hold hold(lock_);
        return turn == state_.turn && std::exchange(state_.reportedFor, turn) != turn;
    }
    // The same for what it lacks since it was opened.
    bool MarkLackReported() {
        Hold hold(lock_);
        return !std::exchange(state_.isLackReported, true);
    }
    // Nobody waits for it any longer: it is passed over at this turn, unless it opens until then. `why`: if that is
    // known before the try under way ends.
    void GiveUp(std::optional<HRESULT> why = {}) {
        Hold hold(lock_);
        if (!state_.isUnderWay) return;
        state_.failedFor = state_.turn;
        state_.result = why.value_or(state_.result);
    }
    // It has another target: what came of the one before says nothing, and it may be tried again at once.
    void Forget() {
        Hold hold(lock_);
        state_.began = state_.ended = Clock::time_point();
        state_.failedFor = state_.reportedFor = 0;
    }
    // It has had its turn. True: a client knew already that it can't be opened for that.
    bool Restart() {
        Hold hold(lock_);
        const uint64_t turn = state_.turn++;
        state_.since = state_.isUnderWay ? Clock::now() : Clock::time_point();
        if (state_.isUnderWay && state_.HasJustHung()) state_.failedFor = state_.turn;    // nor does that wait for it
        return state_.reportedFor == turn;
    }
    // It is wanted now. Out of its turn, a client hears once more that it can't be opened.
    void Ask(bool isTurn) {
        Hold hold(lock_);
        state_.failedFor = state_.HasJustFailed() && !state_.HasMissed(Clock::now()) ? state_.turn : 0;
        if (!isTurn) state_.reportedFor = 0;
    }
    // It has another try, whatever came of the last one.
    void Retry() {
        Hold hold(lock_);
        state_.failedFor = 0;
    }

private:
    void SetResult(HRESULT result) REQUIRES(lock_) {
        state_.result = result;
        if (SUCCEEDED(result)) state_.reportedFor = 0;
        if (result != E_ABORT) state_.damaged = result == FILE_E_BAD_IMAGE ? film_ : std::nullopt;
        if (result != E_ABORT && state_.ended != Clock::time_point())
            state_.failedFor = FAILED(result) ? state_.turn : 0;
    }

    Lock lock_;
    State state_ GUARDED_BY(lock_);
    std::optional<FileStamp> film_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
