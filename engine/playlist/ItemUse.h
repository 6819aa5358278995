// Keeps one thread from closing an item as unneeded at the moment when another begins to use it.
#pragma once
#include <condition_variable>

#include "platform/system/Lock.h"

namespace nolvaret {

// Part of the record of the item's object.
class ItemUse {
public:
    // From before an item is started until it is the current or next item. Waits while the item is being closed, unless
    // the closing waits for this thread: then false.
    bool Begin(bool closeWaitsForUs);
    void End();

    // Around such a closing. False while the item is in use.
    bool BeginClose();
    void EndClose();

private:
    Lock lock_;
    std::condition_variable_any closed_;
    int users_ GUARDED_BY(lock_) = 0;
    bool closing_ GUARDED_BY(lock_) = false;
};

}    // namespace nolvaret
