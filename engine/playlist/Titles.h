// Has the titles of what is on air come and go with it. CgItems.h tells what an item can ask for.
#pragma once
#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// Inside a step. Without a character generator among the list's plug-ins it does nothing.
class Titles {
public:
    explicit Titles(PlaylistParts& list) : list_(list) {}

    // Before the first frame of the item or break from this position, in 100 ns of its media. Takes the titles of the
    // item before off, and shows none while the list is stopped.
    void Enter(const ItemList::Item& item, int64_t position);
    void Leave();

private:
    void CgItemsUpdate(const ItemList::Item& item, bool isEntering, int64_t position);
    ItemList::Item Upcoming() const;

    PlaylistParts& list_;
    ItemList::Item shown_;
    XMLParse::XMLNodePtr announced_;    // the titles of the item after it: what it took from there goes off with it
};

}    // namespace nolvaret
