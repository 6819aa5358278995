// How fast the list plays, and in which direction.
#pragma once
#include <atomic>
#include <optional>

#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

class ListSpeed {
public:
    explicit ListSpeed(PlaylistParts& list) : list_(list) {}

    double Rate() const { return rate_; }
    // Steps of their own. S_FALSE: it plays like that already.
    HRESULT Set(double rate);
    HRESULT FollowItem(IUnknown* item, double rate);    // a client has changed that of the item

private:
    bool TimesTellSteps() const;
    std::optional<double> TurnSteps();
    void PassTo(const ItemList::Item& item);
    void PrepareOtherWay(const ItemList::Item& current);

    PlaylistParts& list_;
    std::atomic<double> rate_{1.0};
};

}    // namespace nolvaret
