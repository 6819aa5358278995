// Closes the items that the list needs no more.
#pragma once
#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// Any thread may call. What an item shares its object with counts too.
class ItemCloser {
public:
    explicit ItemCloser(PlaylistParts& list) : list_(list) {}

    // When the locks are free: looks whether the list needs the item, or a break, and closes it if not. hasLeft: it
    // isn't in the list any more, and isn't kept open for that.
    void Deactivate(const ItemList::Item& item, bool hasLeft = false);
    void DeactivateLater(const ItemList::Item& item);    // on another thread
    // That look comes in some seconds. Whoever opens an item ahead of its turn leaves it behind, and so does one who
    // turns away from what a client may want back at once.
    void KeepOpen(const ItemList::Item& item);
    // The same for what doesn't come next now: it is cued anew by its turn.
    void Postpone(const ItemList::Item& item);

    // In any case, and at once. Waits for the threads that deliver its frames. full: for good; what a client holds up
    // is closed on another thread.
    void CloseItem(const ItemList::Item& item, bool full = false);
    void RestItem(const ItemList::Item& item, bool pluginsLeave);    // until its next turn

    bool IsNeeded(const ItemList::Item& item) const;
    bool Comes(const ItemList::Item& item) const;    // in the list's order, or plays; else only somebody waits for it
    // The item, or one that shares its object, plays, comes next or stands in. It takes no lock of the list.
    bool KeepsReady(const ItemList::Item& item) const;
    // The option "playlist.init_next" above 1 keeps every item open.
    bool KeepsItemsOpen();

private:
    bool IsWaitingFeed(const ItemList::Item& item) const;
    bool IsHeldUp(const ItemList::Item& item);
    void CloseUnneeded(const ItemList::Item& item, bool hasLeft);

    PlaylistParts& list_;
};

}    // namespace nolvaret
