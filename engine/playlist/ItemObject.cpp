#include "playlist/ItemObject.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "playlist/CCoZItem.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

ComPtr<IZLink_I> ItemObject::Link() const { return QueryFor<IZLink_I>(item_.Identity()); }

std::shared_ptr<ObjectRecord> ItemObject::Record() const {
    Hold hold(recordLock_);
    return record_;
}

void ItemObject::Begin(const ComPtr<IUnknown>& object) {
    inner_.object = object;
    std::shared_ptr<ObjectRecord> record = ObjectRecord::Join(object.Get(), Link().Get());
    {
        Hold hold(recordLock_);
        record_ = std::move(record);
    }
    Bind();
}

// True when no other item plays the old one.
bool ItemObject::Exchange(ComPtr<IUnknown>* object) {
    Unbind();
    const ComPtr<IZLink_I> self = Link();
    std::shared_ptr<ObjectRecord> record = ObjectRecord::Join(object->Get(), self.Get());
    {
        Hold hold(recordLock_);
        std::swap(record, record_);
        *object = inner_.object.Exchange(std::move(*object));
    }
    return record->Leave(self.Get());
}

ComPtr<IUnknown> ItemObject::Replace(const ComPtr<IUnknown>& object) {
    ComPtr<IUnknown> other = object;
    if (other == Get()) return other;
    Exchange(&other);
    Bind();
    return other;
}

bool ItemObject::Leave() {
    ComPtr<IUnknown> none;
    const bool isLast = Exchange(&none);
    LeaveOriginal();
    return isLast;
}

// ---- A list inside the item plays into the list around it until the item leaves that one ----

void ItemObject::Bind() {
    auto inner = Get().As<IZContainerItem_I>();
    ComPtr<IZContainer_I> list = container_.Get();
    if (inner && list && !inner_.isBound.exchange(true)) inner_.isBound = SUCCEEDED(inner->ContainerSet_I(list.Get()));
}

void ItemObject::Unbind() {
    if (inner_.isBound.exchange(false)) GiveUp(Get());
}

// Another list may have it on air, and the item there takes it over.
void ItemObject::GiveUp(const ComPtr<IUnknown>& nested) const {
    const auto list = nested.As<IZContainerItem_I>();
    const std::shared_ptr<ObjectRecord> record = ObjectRecord::Find(nested.Get());
    for (const ComPtr<IUnknown>& holder : record ? record->Holders() : std::vector<ComPtr<IUnknown>>()) {
        const ComPtr<CCoZItem> heir = CCoZItem::Of(holder.Get());
        ItemObject& theirs = heir->object_;
        const ComPtr<IZContainer_I> container = theirs.container_.Get();
        std::atomic<bool>& isBound = theirs.Get() == nested ? theirs.inner_.isBound : theirs.original_.isBound;
        if (&theirs == this || !container || isBound.exchange(true)) continue;
        if (list->ContainerLeave_I(container.Get()) != S_OK) isBound = false;
        return;
    }
    list->ContainerLeave_I(nullptr);
}

bool ItemObject::IsInOtherList() const {
    const ComPtr<IUnknown> own = item_.FindList();
    return std::ranges::any_of(Record()->Holders(), [&](const ComPtr<IUnknown>& holder) {
        const ComPtr<IUnknown> list = CCoZItem::Of(holder.Get())->FindList();
        return list && !IsSameObject(list.Get(), own.Get());
    });
}

ComPtr<CCoZItem> ItemObject::FindHeir() const {
    const std::vector<ComPtr<IUnknown>> items = Record()->Items();
    if (items.size() < 2 || Outlook::IsRemote(CCoZItem::Of(item_.Identity()))) return nullptr;
    const ComPtr<IUnknown> own = item_.FindList();
    for (const ComPtr<IUnknown>& other : items) {
        ComPtr<CCoZItem> item = CCoZItem::Of(other.Get());
        const ComPtr<IUnknown> list = item->FindList();
        const NestedList around(list.As<IZContainerItem_I>());
        if (around && !IsSameObject(list.Get(), own.Get()) && around->closer.KeepsReady(item)) return item;
    }
    return nullptr;
}

// ---- While a copy plays ----

void ItemObject::KeepOriginal() {
    const ComPtr<IUnknown> original = Get();
    if (original_.object.Get()) return;    // that is a copy itself
    ObjectRecord::Join(original.Get(), Link().Get(), ObjectRecord::Role::Owner);
    original_.object = original;
    original_.isBound = inner_.isBound.exchange(false);    // so it isn't given up
}

void ItemObject::TakeOriginalBack() {
    if (const ComPtr<IUnknown> original = original_.object.Get()) Replace(original);
    LeaveOriginal();
}

void ItemObject::LeaveOriginal() {
    const ComPtr<IUnknown> original = original_.object.Detach();
    if (!original) return;
    if (original_.isBound.exchange(false)) GiveUp(original);
    const std::shared_ptr<ObjectRecord> record = ObjectRecord::Find(original.Get());
    if (record) record->Leave(Link().Get(), ObjectRecord::Role::Owner);
}

}    // namespace nolvaret
