#include "playlist/ItemList.h"

#include <algorithm>

#include "playlist/Scheduler.h"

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
    const ComPtr<IZItem> wanted = QueryFor<IZItem>(object);
    auto matches = [&](const Item& item) {
        return wanted ? item.Get() == wanted.Get() : IsSameItem(item->Identity(), object);
    };
    int32_t index = -1;
    if (wanted) wanted->ItemPosGet(nullptr, &index);
    if (const Item item = At(index); item && matches(item)) return item;
    auto found = std::find_if(items_.begin(), items_.end(), matches);
    return found != items_.end() ? *found : Item();
}

int32_t ItemList::IndexToPosition(int32_t index) const {
    return std::clamp(index >= 0 ? index : Count() + index + 1, 0, Count());
}

void ItemList::Insert(int32_t position, Item item) {
    item->SetOffsetAndIndex(0, position);
    times_.insert(times_.begin() + position, &item->Times());
    items_.insert(items_.begin() + position, std::move(item));
}

void ItemList::Remove(int32_t index) {
    MarkRemoved(items_[index]);
    times_.erase(times_.begin() + index);
    items_.erase(items_.begin() + index);
}

// Its offset stays, for the frames of it that are still on their way.
void ItemList::MarkRemoved(const Item& item) {
    item->SetOffsetAndIndex(item->ListOffset(), -1);
    scheduler_.SchedulerRemoveEntry(item.Get());
    ReleaseLater(item);
}

void ItemList::Move(int32_t from, int32_t to) {
    auto move = [from, to](auto at) {
        if (from < to)
            std::rotate(at + from, at + from + 1, at + to + 1);
        else
            std::rotate(at + to, at + from, at + from + 1);
    };
    move(items_.begin());
    move(times_.begin());
}

void ItemList::Clear() {
    SetNext(nullptr);
    SetCurrent(nullptr);
    SetBackground(nullptr);
    for (const Item& item : items_) MarkRemoved(item);
    times_.clear();
    items_.clear();
    duration_ = 0;
    firstSpecified_ = kNone;
}

void ItemList::SetForward(bool forward) {
    forward_ = forward;
    for (const Item& item : items_) item->Record()->cue.MarkMoved();
}

ItemList::Item ItemList::FindNextPlayable(const Item& start, bool wrap) const {
    const int32_t index = IndexOf(start);
    return index >= 0 ? FindPlayable(forward_ ? index + 1 : index - 1, wrap) : Item();
}

ItemList::Item ItemList::FindPlayable(int32_t index, bool wrap) const {
    const int32_t count = Count();
    Item found;
    for (int32_t seen = 0; seen < count; ++seen) {
        if (index < 0 || index >= count) {
            if (!wrap) return nullptr;
            index = (index + count) % count;
        }
        found = items_[index];
        if (!found->IsSkipped()) break;
        index += forward_ ? 1 : -1;
    }
    return found;
}

void ItemList::ItemMapUpdate(int32_t index, bool loop, Removal* removal) {
    const Item removed = items_[index], current = Current(), next = Next();
    Remove(index);
    if (removed == current || removed == removal->newCurrent) {
        removal->newCurrent = FindPlayable(forward_ ? index : index - 1, loop);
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

// ---- Times ----

void ItemList::ListChanged(const Item& from, bool jumped) {
    const int32_t first = std::max(IndexOf(from), 0);
    if (from) from->UpdateRange();
    if (from) from->Times().isSkipped = from->IsSkipped() && from != Current();    // which plays to its end
    // The items before the first specified start take their times from it.
    const bool isSpecified = from && from->StartTime().Get().type == eZST_Specified;
    const bool reachesBack = firstSpecified_ >= first && (firstSpecified_ != kNone || isSpecified);
    if (from) Reschedule(from);    // first: others may follow it
    UpdateTimesFrom(reachesBack ? 0 : first, from);
    if (jumped) MarkJump();
}

int64_t ItemList::DurationAt(int32_t index) const {
    const EntryTimes& times = *times_[index];
    if (times.isSkipped) return 0;
    return times.isRecording ? items_[index]->GetItemPlayDuration() : times.playDuration.load();
}

// Notes the first entry that has a time of its own, and gives the time at which the list must start for it; else 0.
int64_t ItemList::FindListStart() {
    int64_t offset = 0;
    for (firstSpecified_ = 0; firstSpecified_ < Count(); ++firstSpecified_) {
        const ItemStartTime::Value start = times_[firstSpecified_]->start.Get();
        if (start.type == eZST_Specified) return start.time - offset;
        offset += DurationAt(firstSpecified_);
    }
    firstSpecified_ = kNone;
    return 0;
}

// The last entry before this one that has a time of its own; -1 when there is none.
int32_t ItemList::LeaderBefore(int32_t index) const {
    while (--index >= 0 && times_[index]->start.Get().type != eZST_Specified) {
    }
    return index;
}

// Each item starts when the one before it ends, unless it has a time of its own. With thousands of items this loop is
// what an edit costs: it takes no lock, and touches only the EntryTimes.
void ItemList::UpdateTimesFrom(int32_t first, const Item& changed) {
    const Item before = At(first - 1);
    int64_t offset = before ? before->ListOffset() + before->ListDuration() : 0;
    int64_t listStart = before ? before->StartTime().Get().time - before->ListOffset() : FindListStart();
    const bool hasNewLeaders = !changed || changed->StartTime().Get().type == eZST_Specified;
    int32_t leader = -1;
    std::vector<Scheduler::Follower> followers;
    const auto moveFollowers = [&] {
        if (followers.empty()) return;
        if (leader < 0) leader = LeaderBefore(first);
        scheduler_.MoveEntries(items_[leader].Get(), times_[leader]->start.Get().time, followers);
        followers.clear();
    };
    for (int32_t index = first; index < Count(); ++index) {
        CCoZItem* item = items_[index].Get();
        EntryTimes& times = *times_[index];
        times.SetOffsetAndIndex(offset, index);
        const bool isAfterSpecified = index > firstSpecified_;
        const ItemStartTime::Value was = times.start.Follow(listStart + offset, isAfterSpecified);
        if (was.type == eZST_Specified) {
            moveFollowers();
            leader = index;
            listStart = was.time - offset;
        }
        const int64_t time = listStart + offset;
        if (was.type == eZST_Auto && !isAfterSpecified) scheduler_.SchedulerRemoveEntry(item);
        if (was.type == eZST_Auto && isAfterSpecified && (hasNewLeaders || item == changed.Get() || was.time != time))
            followers.push_back({item, time});
        offset += DurationAt(index);
    }
    duration_ = offset;
    moveFollowers();
}

// Under the list lock, so that changes reach the scheduler in their order.
void ItemList::Reschedule(const Item& item) {
    const ItemStartTime::Value start = item->StartTime().Get();
    if (start.type == eZST_Specified)
        scheduler_.SchedulerAddEntry(item.Get(), {StartTime::Item, start.time});
    else if (start.type == eZST_Off)
        scheduler_.SchedulerRemoveEntry(item.Get());
}

}    // namespace nolvaret
