// Whether the object of an item stands at its start, ready to go on air.
#pragma once
#include <functional>

#include "platform/system/Lock.h"

namespace nolvaret {

// Part of the object's record. Its next pass may be prepared on one thread while another one needs it at once: then
// only one of them sends it to its start, and neither does when it is on air already.
class ItemCue {
public:
    bool ToStart(const std::function<void()>& sendThere);    // false: it is on air, or was sent elsewhere
    // As a file is that has just been opened. It counts only if nothing has happened since the opening began: the item
    // may have been on air meanwhile.
    void MarkAtStart(uint64_t changesBefore = 0);
    uint64_t Changes();
    void MarkMoved();
    void MarkClosed();    // where it opens again isn't certain: a list may have been on its way to its start
    void MarkSeeked();    // it goes where it is to begin this time, which isn't its start
    void GoesOnAir();
    void LeavesAir();

private:
    enum Place { Anywhere, AtStart, Sought, OnAir };
    void MoveTo(Place place) REQUIRES(lock_);

    Lock lock_;    // also while the item is being sent to its start, which takes no time
    Place place_ GUARDED_BY(lock_) = Anywhere;
    uint64_t changes_ GUARDED_BY(lock_) = 0;
};

}    // namespace nolvaret
