#include "playlist/ItemList.h"

#include <algorithm>

namespace nolvaret {

void ItemList::Replace(CAutoObj<CCoZItem>& slot, Item item) {
    ListHold hold(locks_, LockMode::Write, "ItemList");
    ReleaseLater(slot.Exchange(std::move(item)));
}

ItemList::Item ItemList::At(int32_t index) const { return index >= 0 && index < Count() ? items_[index] : Item(); }

int32_t ItemList::IndexOf(const Item& item) const {
    if (!item) return -1;
    int32_t index = -1;
    item->ItemPosGet(nullptr, &index);
    if (At(index) == item) return index;    // as of the last ListChanged
    auto found = std::find(items_.begin(), items_.end(), item);
    return found != items_.end() ? static_cast<int32_t>(found - items_.begin()) : -1;
}

ItemList::Item ItemList::FindListItem(IUnknown* object) const {
    if (!object) return nullptr;
    const bool isItem = static_cast<bool>(QueryFor<IZItem>(object));
    auto matches = [&](const Item& item) {
        return isItem ? IsSameObject(item->Identity(), object) : IsSameItem(item->Identity(), object);
    };
    auto found = std::find_if(items_.begin(), items_.end(), matches);
    return found != items_.end() ? *found : Item();
}

int32_t ItemList::IndexToPosition(int32_t index) const {
    return std::clamp(index >= 0 ? index : Count() + index + 1, 0, Count());
}

void ItemList::Insert(int32_t position, Item item) { items_.insert(items_.begin() + position, std::move(item)); }

void ItemList::Remove(int32_t index) {
    Leaves(items_[index]);
    items_.erase(items_.begin() + index);
}

// Its offset stays, for the frames of it that are still on their way.
void ItemList::Leaves(const Item& item) {
    item->SetPlace(item->ListOffset(), -1);
    ReleaseLater(item);
}

void ItemList::Move(int32_t from, int32_t to) {
    auto at = items_.begin();
    if (from < to)
        std::rotate(at + from, at + from + 1, at + to + 1);
    else
        std::rotate(at + to, at + from, at + from + 1);
}

void ItemList::Clear() {
    SetNext(nullptr);
    SetCurrent(nullptr);
    SetBackground(nullptr);
    for (const Item& item : items_) Leaves(item);
    items_.clear();
    duration_ = 0;
}

void ItemList::SetForward(bool forward) {
    forward_ = forward;
    for (const Item& item : items_) item->Record()->cue.MarkMoved();
}

ItemList::Item ItemList::FindNextPlayable(const Item& start, bool wrap) const {
    const int32_t count = Count();
    int32_t index = IndexOf(start);
    if (index < 0) return nullptr;
    for (int32_t seen = 0; seen < count; ++seen) {
        index += forward_ ? 1 : -1;
        if (index < 0 || index >= count) {
            if (!wrap) return nullptr;
            index = (index + count) % count;
        }
        if (!items_[index]->IsSkipped()) break;
    }
    return items_[index];
}

void ItemList::ItemMapUpdate(int32_t index, bool loop, Removal* removal) {
    const Item removed = items_[index], current = Current(), next = Next();
    Remove(index);
    if (removed == current || removed == removal->newCurrent) {
        removal->newCurrent = index < Count() ? items_[index] : loop ? At(Count() - 1) : Item();
        removal->ended = !removal->newCurrent;
        if (!removal->old) removal->old = removal->ended ? current : next;
        if (removal->ended) SetCurrent(nullptr);
        SetNext(nullptr);
        return;
    }
    if (!removal->old) removal->old = removed;
    if (removed != next) return;
    removal->newNext = FindNextPlayable(current, true);
    if (removal->newNext == current) removal->newNext = nullptr;
    SetNext(removal->newNext);
}

void ItemList::ListChanged(const Item& from, bool jumped) {
    bool reached = !from;
    int64_t offset = 0;
    int32_t index = 0;
    for (const Item& item : items_) {
        reached |= item == from;
        item->SetPlace(offset, index++);
        if (reached) item->UpdateRange();
        offset += item->GetItemPlayDuration();
    }
    duration_ = offset;
    jumped_ = jumped;
}

}    // namespace nolvaret
