// What holds the list while it plays inside an item: the list of that item, or the item in whose break it is.
#pragma once
#include <functional>

#include "platform/system/Lock.h"
#include "playlist/ContainerLink.h"

namespace nolvaret {

class PlaylistParts;

// Any thread may call.
class OuterList {
public:
    explicit OuterList(PlaylistParts& list) : list_(list) {}

    ComPtr<IZContainer_I> Get() const { return container_.Get(); }    // empty: the list plays by itself

    // See IZContainerItem_I. S_FALSE: another item there plays it already.
    HRESULT Join(IZContainer_I* container);
    HRESULT Leave(IZContainer_I* heir);

    // When the locks of this list are free: those of the other one come first.
    void Call(std::function<void(IZContainer_I&)> call);
    void Move(std::function<void(IZContainer_I&)> call);    // it goes where a client has sent this list
    void TellChange();                                      // of this list's length, its start times or its entries

private:
    PlaylistParts& list_;
    ContainerLink container_;
    Lock lock_;                                 // for changes of that
    int holdingItems_ GUARDED_BY(lock_) = 0;    // its items that play this list
};

}    // namespace nolvaret
