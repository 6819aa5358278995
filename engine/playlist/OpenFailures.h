// Tells clients what couldn't be opened: "openfailed".
#pragma once
#include <atomic>
#include <string>

#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// The events fire when the locks are free.
class OpenFailures {
public:
    explicit OpenFailures(PlaylistParts& list) : list_(list) {}

    void ReportOpenFailure(const ItemList::Item& item, HRESULT why, std::string companion = {});
    // The companion files that it plays without. `isAnew`: also those that it may have lacked before.
    void ReportLack(const ItemList::Item& item, bool isAnew = false);
    bool HasPendingFailureEvents() const { return pending_ > 0; }
    void WaitForFailureEvents() const;    // with the locks free

private:
    PlaylistParts& list_;
    std::atomic<int> pending_{0};
};

}    // namespace nolvaret
