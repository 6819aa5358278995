// Only one item at a time can have the port of a datagram feed.
#pragma once
#include <string_view>

#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// Who is on air sooner gets it.
class FeedPorts {
public:
    explicit FeedPorts(PlaylistParts& list) : list_(list) {}

    // `object`, an item or what plays in one, needs that of `target`: an item that comes later waits without it. So
    // does what is on air, once the turn of this one has come. True: it had it.
    bool TakePort(IUnknown* object, std::string_view target);
    bool AwaitsPort(const ItemList::Item& item) const;    // which what is on air has until then

private:
    static bool HasPort(const ItemList::Item& item, std::string_view target);
    bool LeavePort(const ItemList::Item& item, std::string_view target, bool alsoOnAir);

    PlaylistParts& list_;
};

}    // namespace nolvaret
