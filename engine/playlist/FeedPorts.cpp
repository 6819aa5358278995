/*
 * Settles which item may hold the port of a datagram feed when several need the same target.
 * TakePort ranks the entries of the list and their breaks by how near they are to their turn, and
 * LeavePort closes those that must give way and notes Z_E_BUSY in their opening. AwaitsPort later
 * reads that note. The entries are copied under the read lock, and the closing comes after it is
 * released.
 */
#include "playlist/FeedPorts.h"

#include <nolvaret/Text.h>

#include <algorithm>

#include "packer/IZPackerImpl.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"
#include "readers/OpenTargets.h"

namespace nolvaret {

using Item = ItemList::Item;

bool FeedPorts::TakePort(IUnknown* object, std::string_view target) {
    if (ListLocks::IsInAnyStep()) return false;
    Item item;
    std::vector<Item> others;
    {
        ListHold hold(list_.locks, LockMode::Read, "TakePort");
        if (!hold) return false;
        item = list_.items.FindListItem(object);
        others = list_.items.Items();
    }
    if (!item) return false;
    const Item due = list_.standBy.Due(), current = WithoutCommand(list_.items.Current());
    const std::vector<Item> coming = list_.outlook.FindComing();
    // Only a strictly lower rank gives way, so equals leave each other alone. The item that is due
    // (4) takes the port even from the current one (3), while the first of the coming ones (1) can
    // take it only from those with 0.
    auto rankOf = [&](const Item& other) {
        if (other == due) return 4;
        if (other == current) return 3;
        if (other->Record()->startsSoon > 0) return 2;
        return !coming.empty() && other == coming.front() ? 1 : 0;
    };
    bool hasLeft = false;
    for (const Item& other : others) {
        if (rankOf(other) < rankOf(item)) hasLeft |= LeavePort(other, target, item == due);
        for (const BreakList::Entry& entry : other->Breaks().Entries()) {
            const bool isOver = entry.wasPassed && !entry.isAwaited;    // until the next pass of its item
            // A break of the item itself must leave only while it is on air. One in another entry
            // ranks as its owner does, or 0 once it is over.
            const bool isLater =
                other == item ? list_.switcher.IsOnAir(entry.item) : (isOver ? 0 : rankOf(other)) < rankOf(item);
            if (isLater) hasLeft |= LeavePort(entry.item, target, item == due);
        }
    }
    if (hasLeft) item->Record()->opening.BeginAnew();
    return hasLeft;
}

bool FeedPorts::HasPort(const Item& item, std::string_view target) {
    if (const NestedList nested(item); nested) {    // one that has ended with a feed may begin otherwise
        ListHold hold(nested->locks, LockMode::Read, "HasPort");
        return hold &&
               std::ranges::any_of(nested->items.Items(), [&](const Item& inside) { return HasPort(inside, target); });
    }
    // An opening under way counts as having the port, even while the phase still says closed.
    return !item->IsCommand() && SharePort(ToUtf8(item->Path()), target) &&
           (item->Phase() > ePP_Closed || item->Record()->opening.Get().isUnderWay);
}

// It is called again until its turn, as if its sender had hung up. The last picture of what is on air, or fades out,
// stands.
bool FeedPorts::LeavePort(const Item& item, std::string_view target, bool alsoOnAir) {
    const bool isOnAir = list_.switcher.IsOnAir(item) || list_.switcher.FadesOut(item);
    if ((isOnAir && !alsoOnAir) || list_.starter.PlaysElsewhere(item) || !HasPort(item, target)) return false;
    // In a nested list that isn't on air only the source gives way, by that list's own rules. One
    // on air is closed as a whole.
    if (const NestedList nested(item); nested && !isOnAir) {
        const Item source = nested.Source();
        return source && nested->ports.LeavePort(source, target, alsoOnAir);
    }
    item->Record()->opening.Note(Z_E_BUSY);    // first: it isn't called again at once
    const ClosingScope closing({item->InnerObject()});
    item->RestItem();
    return true;
}

bool FeedPorts::AwaitsPort(const Item& item) const {
    const Item feed = NestedList::SourceOf(item), playing = list_.GetPlayingItem();
    return feed->Record()->opening.Get().result == Z_E_BUSY && playing && playing != item &&
           HasPort(playing, ToUtf8(feed->Path()));
}

}    // namespace nolvaret
