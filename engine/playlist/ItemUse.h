// Keeps one thread from closing an item as unneeded at the moment when another begins to use it.
#pragma once
#include <condition_variable>
#include <cstdint>
#include <thread>

#include "platform/system/Lock.h"

namespace nolvaret {

// Part of the record of the item's object.
class ItemUse {
public:
    // From before an item is started until it is the current or next item. Waits while the item is being closed.
    // `hasFrame`: this thread delivers for the item. A closing that has only been planned may wait for that, so it is
    // called off; and one that doesn't end in a second has begun to wait for it. False then, and on the thread that
    // closes the item.
    bool Begin(bool hasFrame);
    void End();

    // A closing is planned, begins when the item's frames are back, and ends in any case. The plan is 0 while the item
    // is in use.
    uint64_t PlanClose();
    bool BeginClose(uint64_t plan);    // false: it was called off
    void EndClose(uint64_t plan);
    bool IsClosing();    // by another thread, also if that is only planned

private:
    Lock lock_;
    std::condition_variable_any closed_;
    int users_ GUARDED_BY(lock_) = 0;
    uint64_t plan_ GUARDED_BY(lock_) = 0;         // of closing it
    std::thread::id closer_ GUARDED_BY(lock_);    // none: it is only planned
};

}    // namespace nolvaret
