// Whether an item stands at its start, ready to go on air.
#pragma once
#include <functional>

#include "platform/system/Lock.h"

namespace nolvaret {

// A member of the item. Its next pass may be prepared on one thread while another one needs it at once: then only one
// of them sends it to its start, and nobody does when it is on air already.
class ItemCue {
public:
    void ToStart(const std::function<void()>& sendThere);
    void IsAtStart();    // as a file is that has just been opened
    void HasMoved();
    void GoesOnAir();
    void LeavesAir();

private:
    enum Place { Anywhere, AtStart, OnAir };
    Lock lock_;    // also while the item is being sent to its start, which takes no time
    Place place_ GUARDED_BY(lock_) = Anywhere;
};

}    // namespace nolvaret
