// What options say about the ends of items and of the list, as they are now.
#pragma once
#include "playlist/ItemList.h"

namespace nolvaret {

// What an item asks for at its start or end: "true" is without end, a number so many seconds.
struct Halt {
    Halt(const ItemList::Item& item, std::string_view option);
    explicit operator bool() const { return endless || seconds > 0; }

    bool endless = false;
    double seconds = 0;
};

struct ListRules {
    explicit ListRules(PropertyTree& options);

    enum OnNext { None = -1, PauseOut, PauseIn, Stop } onNext;    // forced upon every item
    bool isDynamic;                                               // what has played leaves the list
    bool loops;
    double out;    // seconds of list time until which it loops in any case; 0: none
};

}    // namespace nolvaret
