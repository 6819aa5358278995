// The background that the list's options or its document name. Its disk may fail or not answer, and no client or step
// waits for it.
#pragma once
#include <chrono>
#include <memory>

#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

inline constexpr std::chrono::milliseconds kBackgroundOpens{500};    // a list waits no longer for that

// Opened on the pool. If that takes long or fails when the list starts, bars stand in for it and it is tried again.
class OwnBackground {
public:
    explicit OwnBackground(PlaylistParts& list);

    void Open();          // begins, if the list has none yet
    void WaitAWhile();    // for that; call it before the step that puts it into its place
    void PutInPlace();
    // If it is open by now, and no fade leads into it. Also behind that step, which its opening may have overtaken.
    void ReplaceStandIn();

    // That of a document, which couldn't be opened at once, takes the place of the present one when it is open.
    void Await(const ItemList::Item& item);
    bool IsGiven() const;             // by a client or a document: else the list has the bars that any new one has
    ItemList::Item ToSave() const;    // empty: there is none, or the options name it

    bool IsStandIn(const ItemList::Item& background) const { return background && standIn_.Get() == background; }
    bool IsAwaited() const;
    bool LacksBars() const;    // nor is there a background: for want of threads or memory
    void TryAgain();           // from time to time, while it is awaited or there are no bars

private:
    struct Opening;
    std::string Name() const;
    void Begin();
    void StandInFor(const std::string& path, const ItemList::Item& item);
    void Replace(const ItemList::Item& item, const std::string& path);

    PlaylistParts& list_;
    const std::shared_ptr<Opening> opening_;     // the opening thread's too, which outlives a list that is released
    CAutoObj<CCoZItem> standIn_, ofDocument_;    // the second is empty when the options name what is awaited
};

}    // namespace nolvaret
