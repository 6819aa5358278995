// Moves the playlist's output from one item to another.
#pragma once
#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

class Switcher {
public:
    explicit Switcher(PlaylistParts& list) : list_(list) {}

    // Either may be empty. With the list lock held for writing: the events between the two items' frames belong to the
    // switch, and the first frame of `to` waits until it is complete. A failure leaves nothing connected.
    // S_FALSE: somebody who heard of it has switched to something else, which stays on air.
    HRESULT SwitchWithTransition(const ItemList::Item& from, const ItemList::Item& to);

private:
    ItemList::Item Leave(ItemList::Item item);    // what was on air for it
    void PassFormats(const ItemList::Item& item);
    HRESULT Enter(const ItemList::Item& item);
    void FireSwitch(const ItemList::Item& item, std::string_view param);

    PlaylistParts& list_;
    uint64_t count_ = 0;    // of the switches begun
};

}    // namespace nolvaret
