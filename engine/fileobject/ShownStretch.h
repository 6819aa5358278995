// What a file object shows from one start, seek, turn or change of target to the next, and how far that has come.
#pragma once
#include <algorithm>
#include <cstdint>

#include "platform/system/Lock.h"

namespace nolvaret {

struct ShownStretch {
    enum Reached {
        Begins,         // none of its frames has come
        Comes,          //
        LastGoesOut,    // its last frame is on its way,
        LastShown,      // and is out
        LastStands,     // until the target comes that a client is just setting
        Ended,          // at an out point; its receiver knows, or is just being told
        MediaEnded,     // the same, and nothing lies behind that
    };
    uint64_t number = 0;
    Reached reached = Begins;
    bool onlyEnds = false;     // its film goes on, or takes over, behind its last frame
    bool endsAgain = false;    // and its receiver knew that end
    bool isLost = false;       // it ends early, since its disk gives nothing more
    bool isTurning = false;    // its reader doesn't know yet that it has turned round

    bool IsShown() const { return reached >= LastShown; }    // all of it
    bool HasEnded() const { return reached >= Ended; }
};

// The present one. Any thread may ask and begin another, of which nothing that was said about the one before holds.
class PresentStretch {
public:
    ShownStretch Get() const {
        Hold hold(lock_);
        return now_;
    }
    uint64_t Number() const { return Get().number; }

    uint64_t Begin(ShownStretch next = {}) {
        Hold hold(lock_);
        next.number = now_.number + 1;
        now_ = next;
        return next.number;
    }
    void HasTurned(uint64_t stretch) {
        Hold hold(lock_);
        if (now_.number == stretch) now_.isTurning = false;
    }
    void HasMore() {    // behind the last frame that is on its way: its range is longer now
        Hold hold(lock_);
        if (now_.reached == ShownStretch::LastGoesOut) now_.reached = ShownStretch::Comes;
    }
    void Set(bool ShownStretch::* what, bool value) {
        Hold hold(lock_);
        now_.*what = value;
    }

    // ---- On the delivering thread, of the stretch to which its frame or end belongs. If another one has begun since,
    // they change nothing ----
    void Arrives() {
        Hold hold(lock_);
        arrived_ = now_.number - (now_.isTurning ? 1 : 0);
        Raise(ShownStretch::Comes);
    }
    uint64_t Arrived() const {
        Hold hold(lock_);
        return arrived_;
    }
    bool Reaches(ShownStretch::Reached reached) {    // false: it is over
        Hold hold(lock_);
        return Raise(reached);
    }
    void LastIsOut() {    // unless more follows by now
        Hold hold(lock_);
        if (now_.reached == ShownStretch::LastGoesOut) Raise(ShownStretch::LastShown);
    }
    void TakesBack() {    // an end that nobody has taken, or a wait for what hasn't come
        Hold hold(lock_);
        if (IsPresent()) now_.reached = std::min(now_.reached, ShownStretch::LastShown);
    }
    void GoesOn() {    // with a frame inside the range
        Hold hold(lock_);
        if (!IsPresent()) return;
        now_.reached = ShownStretch::Comes;
        now_.onlyEnds = now_.endsAgain = false;
    }

private:
    bool IsPresent() const REQUIRES(lock_) { return arrived_ == now_.number; }
    bool Raise(ShownStretch::Reached reached) REQUIRES(lock_) {
        if (IsPresent()) now_.reached = std::max(now_.reached, reached);
        return IsPresent();
    }

    mutable Lock lock_;
    ShownStretch now_ GUARDED_BY(lock_){.number = 1};
    uint64_t arrived_ GUARDED_BY(lock_) = 0;    // to which the latest frame or end belongs
};

}    // namespace nolvaret
