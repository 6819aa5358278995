// Whether an object's frames run, are paused, or are held back after a flush.
#pragma once
#include <cstdint>
#include <optional>

#include "output/RunState.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Any thread may call, and none waits.
class PauseState {
public:
    // eRS_Running lifts a pause; eRS_Paused begins one, or asks for one more picture in it; eRS_WaitBreak holds frames
    // back until a Break frame, and steps wait with them. Other values do nothing. seconds: how long to pause, 0
    // without end.
    void Set(double seconds, eRunState wanted);
    // A pause begins, or takes the place of the present one: the same picture stands on.
    void PauseOn(double seconds);

    // A client goes elsewhere: the steps that it asked for until now were meant for where it was.
    void ForgetSteps();
    // It turns the direction: the steps that haven't been shown yet, also one that has been taken just now, would go
    // the other way. So they are forgotten here, and the film is sent to where they lead.
    struct Ahead {
        int steps = 0;
        std::optional<int64_t> from;    // see StandAt; none since a flush, or before the pause has shown a picture
    };
    Ahead Turn();

    eRunState Get() const;
    bool IsPaused() const {    // and holds the frames that come
        const eRunState state = Get();
        return state == eRS_Paused || state == eRS_Step;
    }
    bool HasSteps() const;          // asked for, and not yet shown
    bool HasShownSteps() const;     // the picture to which they lead stands, or the pause is over
    bool AwaitsPicture() const;     // it has begun behind the one on air, and holds none yet
    double GetRemaining() const;    // seconds; 0: no end, or no pause

    // ---- For the thread that delivers ----
    // A seek recalls its frame before it returns. So what is asked for behind the seek isn't that frame's, though the
    // flush may come later.

    void BreakFrameCame();    // frames aren't held back any more
    // Returns the state, and turns eRS_Step back into eRS_Paused behind the last step. turns: the direction in which it
    // was asked for, see Turns.
    eRunState TakeStep(uint64_t* turns);
    void StandAt(std::optional<int64_t> place);    // from which the next step leads on, 100 ns in the object's time

    bool EndsWith(int64_t duration) const;    // a timed pause: this picture is its last one
    // A picture of this length was shown. True when a timed pause is over with it: Finish then ends the pause, unless
    // a client has asked for something else since.
    bool CountDown(int64_t duration);
    bool IsOver() const;    // until then
    bool Finish();
    uint64_t StepsTaken() const;    // so far
    uint64_t Turns() const;

private:
    // From its beginning to its end, whatever is flushed meanwhile.
    struct Pause {
        std::optional<int64_t> remaining;    // 100 ns; 0: its time is over. None: it has no end
        int steps = 0;                       // asked for and not yet taken
        int leaving = 0;                     // taken, while the next picture isn't there
        bool holdsPicture = false;
        std::optional<int64_t> place;    // see StandAt

        void LeavePlace() {
            place.reset();
            leaving = 0;
        }
    };
    Pause& Begin(double seconds) REQUIRES(lock_);    // or goes on with the one that there is
    eRunState State() const REQUIRES(lock_);
    bool HasEnded() const REQUIRES(lock_) { return pause_ && pause_->remaining == 0; }

    mutable Lock lock_;
    std::optional<Pause> pause_ GUARDED_BY(lock_);
    bool awaitsBreak_ GUARDED_BY(lock_) = false;                                 // since a flush
    uint64_t stepsTaken_ GUARDED_BY(lock_) = 0, turns_ GUARDED_BY(lock_) = 0;    // in all pauses
};

}    // namespace nolvaret
