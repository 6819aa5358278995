// What options say about the ends of items and of the list, as they are now.
#pragma once
#include "playlist/ItemList.h"
#include "playlist/Timetable.h"
#include "proptree/Option.h"

namespace nolvaret {

// What an item asks for at its start or end: "true" is without end, a number so many seconds.
struct Halt {
    Halt(const ItemList::Item& item, const Undeclared<std::string>& option);
    explicit operator bool() const { return endless || seconds > 0; }

    bool endless = false;
    double seconds = 0;
};
// Of an item that begins now: a break at its very start comes on air in its place.
Halt HaltAtStart(const ItemList::Item& item, const Undeclared<std::string>& option);

// What a list that plays in order does when it reaches an item before that one's start time.
enum class WaitRule { PauseIn, PauseOut, Stop, Skip, Play };
// "schedule_waitstart" of the item, else of the list.
bool HasOwnWaitRule(const ItemList::Item& item);
WaitRule GetWaitRule(const ItemList::Item& item, PropertyTree& listOptions);
// What comes of the rule that long before the item's start, 0 when that has come or passed. An automatic item follows a
// moment early, and nothing else is shown for a moment before a set time.
WaitRule ApplyTime(WaitRule rule, int64_t untilStart, bool isAutomatic);

struct ListRules {
    explicit ListRules(PropertyTree& options);

    enum OnNext { None = -1, PauseOut, PauseIn, Stop } onNext;    // forced upon every item
    bool isDynamic;                                               // what has played leaves the list
};

}    // namespace nolvaret
