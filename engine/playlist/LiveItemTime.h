// The time of a live source as the time of its item.
#pragma once
#include <nolvaret/Records.h>

#include "foundation/RefTime.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// A member of the item. A live source counts its frames from anywhere and can't be sent to a position: the next frame
// gets the time that was asked for instead. After a gap, such as a break, the times go on where they ended. Those of
// another list are in order, until one of its pictures stands.
class LiveItemTime {
public:
    void SetPosition(int64_t position);    // 100 ns; in force from the next frame on. Below 0: the in point
    bool IsSent() const;                   // the next frame gets a position
    void MarkGap();    // its list was off air, and its frames were dropped: the next one needn't begin a stretch

    struct Range {
        double in = 0, out = 0, duration = 0;    // seconds; without an out point the duration counts
    };
    // Moves the frame's times onto the item's line. True when the item ends before this frame. One that is offered
    // again gets the same times. stood: so long the picture before it was on air beyond its own time, 100 ns.
    bool GetItemInOut(Z_TIME* time, const Range& range, int64_t stood = 0);
    // The item is over while its last picture stands.
    bool IsOverAfter(int64_t stood, const Range& range) const;

private:
    mutable Lock lock_;
    int64_t pending_ GUARDED_BY(lock_) = 0;            // kNoTime: none
    int64_t lastStart_ GUARDED_BY(lock_) = kNoTime;    // of the last frame, as its source counts; none behind a gap
    Z_TIME last_ GUARDED_BY(lock_){};                  // what it was given
};

}    // namespace nolvaret
