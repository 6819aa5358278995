// The background that the list's options name. Its disk may fail or not answer, and no client or step waits for it.
#pragma once
#include <memory>

#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// Opened on the pool. If that takes long or fails when the list starts, bars stand in for it and it is tried again.
class OwnBackground {
public:
    explicit OwnBackground(PlaylistParts& list);

    void Open();          // begins, if the list has none yet
    void WaitAWhile();    // for that; call it before the step that puts it into its place
    void PutInPlace();
    // If it is open by now, and no fade leads into it. Also behind that step, which its opening may have overtaken.
    void ReplaceStandIn();

    bool IsStandIn(const ItemList::Item& background) const { return background && standIn_.Get() == background; }
    bool IsAwaited() const;
    void TryAgain();    // from time to time, while it is awaited

private:
    struct Opening;
    std::string Name() const;
    void Begin();

    PlaylistParts& list_;
    const std::shared_ptr<Opening> opening_;    // the opening thread's too, which outlives a list that is released
    CAutoObj<CCoZItem> standIn_;
};

}    // namespace nolvaret
