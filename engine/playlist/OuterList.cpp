#include "playlist/OuterList.h"

#include "playlist/PlaylistParts.h"
#include "playlist/Rings.h"

namespace nolvaret {

HRESULT OuterList::Join(IZContainer_I* container) {
    static Lock oneByOne;             // two lists may be put into each other at the same time
    ComPtr<IZContainer_I> present;    // perhaps the last reference, which goes with the locks free
    Hold alone(oneByOne);
    if (IsInside(container, list_.owner.Identity())) return E_INVALIDARG;
    Hold hold(lock_);
    present = container_.Get();
    if (present && !IsSameObject(present.Get(), container)) return PLAYLIST_E_OTHER_CONTAINER;
    ++holdingItems_;
    if (present) return S_FALSE;
    container_.Set(container);
    return S_OK;
}

HRESULT OuterList::Leave(IZContainer_I* heir) {
    Hold hold(lock_);
    if (--holdingItems_ > 0) return S_FALSE;
    container_.Set(heir);
    holdingItems_ = heir ? 1 : 0;
    return S_OK;
}

void OuterList::Call(std::function<void(IZContainer_I&)> call) {
    list_.locks.WhenFree([this, call = std::move(call)] {
        if (const ComPtr<IZContainer_I> container = Get()) call(*container.Get());
    });
}

// A command of this list moves only this one, which the outer list may just be starting.
void OuterList::Move(std::function<void(IZContainer_I&)> call) {
    if (!list_.next.RunsCommand()) Call(std::move(call));
}

void OuterList::TellChange() {
    Call([this](IZContainer_I& container) {
        IUnknown* const list = list_.owner.Identity();
        container.ItemChanged_I(list);
        if (const std::shared_ptr<ObjectRecord> record = ObjectRecord::Find(list))
            for (const ComPtr<IUnknown>& item : record->Items()) CCoZItem::Of(item.Get())->FollowLength();
    });
}

}    // namespace nolvaret
