// What options say about the ends of items and of the list, as they are now.
#pragma once
#include "playlist/ItemList.h"
#include "proptree/Option.h"

namespace nolvaret {

// What an item asks for at its start or end: "true" is without end, a number so many seconds.
struct Halt {
    Halt(const ItemList::Item& item, const Undeclared<std::string>& option);
    explicit operator bool() const { return endless || seconds > 0; }

    bool endless = false;
    double seconds = 0;
};

// What a list that plays in order does when it reaches an item before that one's start time.
enum class WaitRule { PauseIn, PauseOut, Stop, Skip, Play };
// "schedule_waitstart" of the item, else of the list. Play for an item that has no start time.
WaitRule GetWaitRule(const ItemList::Item& item, PropertyTree& listOptions);

struct ListRules {
    explicit ListRules(PropertyTree& options);

    enum OnNext { None = -1, PauseOut, PauseIn, Stop } onNext;    // forced upon every item
    bool isDynamic;                                               // what has played leaves the list
    bool loops;
    double out;    // seconds of list time until which it loops in any case; 0: none
};

}    // namespace nolvaret
