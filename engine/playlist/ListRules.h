// What options say about the ends of items and of the list, as they are now.
#pragma once
#include "playlist/ItemList.h"
#include "playlist/Timetable.h"
#include "proptree/Option.h"

namespace nolvaret {

// What an item asks for at its start or end: "true" is without end, a number so many seconds.
struct Halt {
    Halt() = default;
    Halt(const ItemList::Item& item, const Undeclared<std::string>& option);
    explicit operator bool() const { return endless || seconds > 0; }

    bool endless = false;
    double seconds = 0;
};
// What comes between two items, in this order: they ask for it, or the list does that with every item. Either may be
// empty.
struct Halts {
    Halts(const ItemList::Item& left, const ItemList::Item& next, PropertyTree& listOptions);

    Halt pauseOut, stop, pauseIn;
};

// What a list that plays in order does when it reaches an item before that one's start time.
enum class WaitRule { PauseIn, PauseOut, Stop, Skip, Play };
// "schedule_waitstart" of the item, else of the list.
bool HasOwnWaitRule(const ItemList::Item& item);
WaitRule GetWaitRule(const ItemList::Item& item, PropertyTree& listOptions);
// The background, or another item.
inline bool ShowsOther(WaitRule rule) { return rule == WaitRule::Stop || rule == WaitRule::Skip; }

// What comes of the rule that long before the item's start, 0 when that has come or passed. An automatic item follows a
// moment early, and nothing else is shown for a moment before a set time.
WaitRule ApplyTime(WaitRule rule, int64_t untilStart, bool isAutomatic);

// How a list comes to an item.
struct Wait {
    WaitRule rule = WaitRule::Play;
    int64_t left = 0;    // until the item's start, 100 ns
    bool isAutomatic = false;

    WaitRule Now() const { return ApplyTime(rule, left, isAutomatic); }
};

}    // namespace nolvaret
