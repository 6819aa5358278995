// Closes the items that the list needs no more.
#pragma once
#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// Any thread may call. What an item shares its object with counts too.
class ItemCloser {
public:
    explicit ItemCloser(PlaylistParts& list) : list_(list) {}

    // When the locks are free: closes the item, unless its object is needed. hasLeft: it isn't in the list any more,
    // and isn't kept open for that.
    void PlaylistItemDeactivate(const ItemList::Item& item, bool hasLeft = false);
    void BreakItemDeactivate(const ItemList::Item& item, bool hasLeft = false);    // no option keeps a break open
    void DeactivateLater(const ItemList::Item& item);                              // on another thread
    void Deactivate(const ItemList::Item& item, bool hasLeft);                     // at once, with the locks free
    void CloseUnneeded(const ItemList::Item& item, bool hasLeft) { CloseUnneeded(item, hasLeft, false); }
    // What the list no longer leads to since it has turned round. It stays open for some seconds: the list may turn
    // back at once, and a stream takes a second to open.
    void DeactivateBehindTurn(const ItemList::Item& item);
    void KeepOpenAWhile(const ItemList::Item& item);    // what a wait has opened, for the step behind it

    // In any case, and at once. Waits for the threads that deliver its frames. full: for good; what a client holds up
    // is closed on another thread.
    void CloseItem(const ItemList::Item& item, bool full = false);
    void RestItem(const ItemList::Item& item, bool pluginsLeave);    // until its next turn

    bool IsNeeded(const ItemList::Item& item) const;
    // The item, or one that shares its object, plays, comes next or stands in. It takes no lock of the list.
    bool KeepsReady(const ItemList::Item& item) const;
    // The option "playlist.init_next" above 1 keeps every item open.
    bool KeepsItemsOpen();

private:
    bool IsWaitingFeed(const ItemList::Item& item) const;
    bool IsHeldUp(const ItemList::Item& item);
    void CloseUnneeded(const ItemList::Item& item, bool hasLeft, bool isLate);

    PlaylistParts& list_;
};

}    // namespace nolvaret
