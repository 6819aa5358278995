/*
 * Keeps data, objects and texts in one list, where kind and name together identify an item. Stored
 * items are shared by reference count and keep their content, so a clone copies pointers and a
 * setter builds a new item that Replace swaps in under the lock. Getters scan the list in its
 * order. An item whose bytes were lent out is marked, and moves to `lent_` when it is replaced or
 * removed, so that the address stays good.
 */
#include "family/frames/Attachments.h"

#include <algorithm>

namespace nolvaret {
namespace {

void Assign(std::u16string* out, std::u16string_view text) {
    if (out) *out = text;
}

}    // namespace

Attachments::Data Attachments::Item::Lend() const {
    // With size 0 the number itself is the value, so there is no address to lend and no reason to
    // keep the item later.
    if (data.size == 0) return data;
    // Relaxed is enough, as the lending store sets and reads the mark under its own lock. It is
    // atomic because clones share the item under other locks; a mark made through one of them only
    // makes this store keep the item longer.
    lent.store(true, std::memory_order_relaxed);
    return {data.size, reinterpret_cast<int64_t>(bytes.data())};
}

// Not const yet: the setter fills the item before Replace takes it as a const one.
std::shared_ptr<Attachments::Item> Attachments::MakeItem(Kind kind, std::u16string_view name) {
    return std::allocate_shared<Item>(PoolAllocator<Item>(), kind, name);
}

Attachments::ItemRef Attachments::Find(const Items& items, Kind kind, std::u16string_view name) {
    for (const ItemRef& item : items)
        if (item->kind == kind && item->name == name) return item;
    return nullptr;
}

template <class Wanted>
Attachments::ItemRef Attachments::FindAt(const Items& items, int index, Wanted wanted) {
    int before = 0;
    for (const ItemRef& item : items)
        if (wanted(*item) && before++ == index) return item;
    return nullptr;
}

// An empty item removes the name.
HRESULT Attachments::Replace(Kind kind, std::u16string_view name, ItemRef item) {
    ItemRef old;    // goes after the lock: the last Release of an object may do anything
    Hold hold(lock_);
    auto at = std::find_if(items_.begin(), items_.end(),
                           [&](const ItemRef& i) { return i->kind == kind && i->name == name; });
    if (at == items_.end()) {
        if (!item) return S_FALSE;
        items_.push_back(std::move(item));
        return S_OK;
    }
    // Must come before the item leaves the list, or the last reference could go and free bytes
    // that a caller still reads.
    if ((*at)->lent.load(std::memory_order_relaxed)) lent_.push_back(*at);
    old = std::move(*at);
    // A new value takes the old one's place, so indexes stay as they are. A removal moves later
    // items down by one.
    if (item)
        *at = std::move(item);
    else
        items_.erase(at);
    return S_OK;
}

HRESULT Attachments::DataSet(std::u16string_view name, Data data) {
    // Size -1 removes, 0 stores the number in `value`, and 5 copies five bytes from that address,
    // which then can't be null.
    if (data.size < -1 || (data.size > 0 && !data.value)) return E_INVALIDARG;
    if (data.size < 0) return Replace(kData, name, nullptr);
    auto item = MakeItem(kData, name);
    item->data = data;
    if (data.size > 0) {
        auto* bytes = reinterpret_cast<const uint8_t*>(data.value);
        item->bytes.assign(bytes, bytes + data.size);
    }
    return Replace(kData, name, std::move(item));
}

HRESULT Attachments::DataGet(std::u16string_view name, Data* data) const {
    Hold hold(lock_);    // until the item is marked: a new value must keep the old bytes
    ItemRef item = Find(items_, kData, name);
    *data = item ? item->Lend() : Data();
    return item ? S_OK : Z_E_NOT_FOUND;
}

// The index counts data items only and shifts when one is removed, so a walk by index may skip or
// repeat items while other threads write.
HRESULT Attachments::DataGetAt(int index, std::u16string* name, Data* data) const {
    Hold hold(lock_);
    ItemRef item = FindAt(items_, index, [](const Item& i) { return i.kind == kData; });
    *data = item ? item->Lend() : Data();
    if (item) Assign(name, item->name);
    return item ? S_OK : Z_E_NOT_FOUND;
}

HRESULT Attachments::TagGetAt(int index, std::u16string* name, Data* data) const {
    Hold hold(lock_);
    // A tag that holds just a number is passed over and takes up no index.
    ItemRef item = FindAt(items_, index, [](const Item& i) { return i.IsTag() && i.data.size > 0; });
    *data = item ? item->Lend() : Data();
    if (item) Assign(name, item->name);
    return item ? S_OK : Z_E_NOT_FOUND;
}

HRESULT Attachments::ObjectSet(std::u16string_view name, IUnknown* object) {
    if (!object) return Replace(kObject, name, nullptr);
    auto item = MakeItem(kObject, name);
    item->object = object;
    return Replace(kObject, name, std::move(item));
}

HRESULT Attachments::ObjectGet(std::u16string_view name, ComPtr<IUnknown>* object) const {
    // Keeps the object alive past the lock. Writing to `*object` may release what the caller had
    // there, and that must not run under the lock.
    ItemRef item;
    {
        Hold hold(lock_);
        item = Find(items_, kObject, name);
    }
    *object = item ? item->object : nullptr;
    return item ? S_OK : Z_E_NOT_FOUND;
}

HRESULT Attachments::ObjectGetAt(int index, std::u16string* name, ComPtr<IUnknown>* object) const {
    ItemRef item;
    {
        Hold hold(lock_);
        item = FindAt(items_, index, [](const Item& i) { return i.kind == kObject; });
    }
    *object = item ? item->object : nullptr;
    if (item) Assign(name, item->name);
    return item ? S_OK : Z_E_NOT_FOUND;
}

HRESULT Attachments::TextSet(std::u16string_view name, const char16_t* text) {
    // Only null removes; an empty text is stored as an item.
    if (!text) return Replace(kText, name, nullptr);
    auto item = MakeItem(kText, name);
    item->text = text;
    return Replace(kText, name, std::move(item));
}

HRESULT Attachments::TextGet(std::u16string_view name, std::u16string* text) const {
    Hold hold(lock_);
    ItemRef item = Find(items_, kText, name);
    // When the name is absent `text` stays as it was, whereas the data and object getters clear
    // their result.
    if (item) Assign(text, item->text);
    return item ? S_OK : Z_E_NOT_FOUND;
}

HRESULT Attachments::TextGetAt(int index, std::u16string* name, std::u16string* text) const {
    Hold hold(lock_);
    ItemRef item = FindAt(items_, index, [](const Item& i) { return i.kind == kText; });
    if (!item) return Z_E_NOT_FOUND;
    Assign(name, item->name);
    Assign(text, item->text);
    return S_OK;
}

void Attachments::TakeFrom(const Attachments& from, bool textsAndData, bool objects) {
    // Filled under the other store's lock and moved in under this one's. The two are never held
    // together, so stores that take from each other can't deadlock.
    Items taken;
    {
        Hold hold(from.lock_);
        if (from.items_.empty()) return;
        taken.reserve(from.items_.size() + 2);    // a clone often gets tags of its own
        // Data named with four characters comes even when both switches are off; with five it
        // depends on `textsAndData`.
        for (const ItemRef& item : from.items_)
            if (item->IsTag() || (item->kind == kObject ? objects : textsAndData)) taken.push_back(item);
    }
    Hold hold(lock_);
    items_ = std::move(taken);
}

void Attachments::TakeMissing(const Attachments& from, bool onlyTags) {
    if (&from == this) return;
    Items offered;
    {
        Hold hold(from.lock_);
        offered = from.items_;
    }
    Hold hold(lock_);
    // The kind counts too: a text here doesn't keep out data of the same name.
    for (ItemRef& item : offered)
        if ((item->IsTag() || !onlyTags) && !Find(items_, item->kind, item->name)) items_.push_back(std::move(item));
}

void Attachments::RemoveAll() {
    // Declared before the lock, so the items, and objects whose last reference they hold, go after
    // it is released.
    Items old;
    Hold hold(lock_);
    for (const ItemRef& item : items_)
        if (item->lent.load(std::memory_order_relaxed)) lent_.push_back(item);
    old.swap(items_);
}

Attachments::Counts Attachments::Count() const {
    Hold hold(lock_);
    Counts counts{};
    // Tags count as data, with or without bytes, so this isn't the range for TagGetAt.
    for (const ItemRef& item : items_)
        ++(item->kind == kData ? counts.data : item->kind == kObject ? counts.objects : counts.texts);
    return counts;
}

}    // namespace nolvaret
