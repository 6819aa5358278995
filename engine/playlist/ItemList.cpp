/*
 * Keeps the entries of a playlist in order and works out where they lie, both in list time and on
 * the clock. Items and their EntryTimes stand in two parallel vectors. An edit changes both and
 * then needs ListChanged, which renews offsets, start times and duration and hands moved entries
 * to the scheduler; until then the stored times are old. The current and the kept entry decide
 * which skipped entry still counts and which start time stays fixed while the list plays.
 */
#include "playlist/ItemList.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "fileobject/PlayRangeEnd.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"
#include "playlist/Scheduler.h"

namespace nolvaret {
namespace {

// List time at which position 0 of the item's film would lie, even if its in point cuts that off.
// An item at 100 s with an in point of 10 s gives 90 s. A nested list adds its own shift, so that
// a move inside it counts outside too.
int64_t OriginOf(const ItemList::Item& item) {
    if (!item) return 0;
    const NestedList nested(item);
    return item->ListOffset() - item->Range().in + (nested ? nested->items.Shift() : 0);
}

}    // namespace

void ItemList::Replace(CAutoObj<CCoZItem>& slot, Item item) {
    ListHold hold(locks_, LockMode::Write, "ItemList");
    ReleaseLater(slot.Exchange(std::move(item)));
}

void ItemList::SetCurrent(Item item) {
    ListHold hold(locks_, LockMode::Write, "SetCurrent");
    const Item left = Current();
    isOver_ = false;
    Replace(current_, item);
    if (left == item) return;
    // Before the recounts: ListChanged ends in CountShift, which would else take the step between
    // two entries for a shift. From an origin of 0 s to one of 60 s that would add 60 s to shift_.
    origin_ = OriginOf(item);
    if (kept_ || plays_) kept_ = item.Get();
    RecountSkipped(left);
    RecountSkipped(item);
    if (item && IndexOf(item) < IndexOf(left)) CountPassed();
}

ItemList::Item ItemList::At(int32_t index) const { return index >= 0 && index < Count() ? items_[index] : Item(); }

// Tries the index that the item itself remembers, and searches the list just when another item
// lies there. Gives -1 for an empty item and for one that isn't in the list.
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

// Gives a place to insert at. Negative indices count from behind: with 5 entries, -1 gives 5,
// behind the last, and -2 gives 4. The rest is clamped, so 8 gives 5 and -9 gives 0.
int32_t ItemList::IndexToPosition(int32_t index) const {
    return std::clamp(index >= 0 ? index : Count() + index + 1, 0, Count());
}

void ItemList::Insert(int32_t position, Item item) {
    // Both or none, when memory runs out.
    if (items_.size() == items_.capacity()) items_.reserve(2 * items_.size() + 1);
    item->SetOffsetAndIndex(0, position);
    // The one insert that may still allocate. If it throws, items_ is unchanged; after it, items_
    // has the room it needs. The address must be taken before the next line moves the item away.
    times_.insert(times_.begin() + position, &item->Times());
    items_.insert(items_.begin() + position, std::move(item));
}

void ItemList::Remove(int32_t index) {
    // The entry behind takes over start time and leader of the kept one, so that the times from
    // there on don't jump when the running entry is removed. Behind the last entry there is none,
    // and kept_ becomes empty.
    if (items_[index].Get() == kept_) {
        const ItemStartTime& start = times_[index]->start;
        kept_ = At(index + 1).Get();
        if (kept_) times_[index + 1]->start.Follow(start.Followed(), start.ItsLeader());
    }
    MarkRemoved(items_[index]);
    times_.erase(times_.begin() + index);
    items_.erase(items_.begin() + index);
}

// Its offset stays, for the frames of it that are still on their way.
void ItemList::MarkRemoved(const Item& item) {
    item->SetOffsetAndIndex(item->ListOffset(), -1);
    // Cleared along with the scheduler's entry, so that an item inserted again is sent there as a
    // new follower.
    item->Times().follows = item->Times().leadsInside = false;
    scheduler_.SchedulerRemoveEntry(item.Get());
    ReleaseLater(item);
}

void ItemList::Move(int32_t from, int32_t to) {
    // One lambda for both vectors keeps them in step. `to` is the index the entry has afterwards:
    // of A B C D E, 1 to 3 gives A C D B E, and 3 to 1 gives A D B C E.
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
    // First, while the items still stand in the list: SetCurrent looks up the old entry and may
    // recount it.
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
    const Item current = Current();
    for (const Item& item : items_) {
        if (item == current)
            item->Record()->cue.MarkStale();    // a client may have chosen where it begins
        else
            item->Record()->cue.MarkMoved();
        for (const BreakList::Entry& entry : item->Breaks().Entries()) entry.item->Record()->cue.MarkStale();
    }
}

// Begins behind `start`, but with `wrap` may come round to it: forward in 3 entries, a start at 1
// tries 2, 0 and 1.
ItemList::Item ItemList::FindNextPlayable(const Item& start, bool wrap) const {
    const int32_t index = IndexOf(start);
    return index >= 0 ? FindPlayable(forward_ ? index + 1 : index - 1, wrap) : Item();
}

ItemList::Item ItemList::FindPlayableFrom(const Item& start, bool wrap) const {
    const int32_t index = IndexOf(start);
    return index >= 0 ? FindPlayable(index, wrap) : Item();
}

ItemList::Item ItemList::FindPlayable(int32_t index, bool wrap) const {
    const int32_t first = FirstOfPass(), last = Count() - 1;
    // Takes Count() steps at most, so that with `wrap` the search also ends in a list of nothing
    // but skipped entries.
    for (int32_t left = Count(); left > 0; --left) {
        if (forward_ ? index > last : index < first) {
            if (!wrap) return nullptr;
            index = forward_ ? first : last;
        }
        if (!items_[index]->IsSkipped()) return items_[index];
        index += forward_ ? 1 : -1;
    }
    return nullptr;
}

// Goes from `index` against the direction of play, nearest first. Taken before entries are
// removed, it lets FindPlayableBehind find the place again: if 3 and 2 of 3, 2, 1, 0 are gone, it
// goes on behind 1.
std::vector<ItemList::Item> ItemList::EntriesUpTo(int32_t index) const {
    std::vector<Item> entries;
    for (; const Item entry = At(index); index += forward_ ? -1 : 1) entries.push_back(entry);
    return entries;
}

ItemList::Item ItemList::FindPlayableBehind(const std::vector<Item>& entries, bool wrap) const {
    const auto left = std::ranges::find_if(entries, [this](const Item& entry) { return IndexOf(entry) >= 0; });
    return left != entries.end() ? FindNextPlayable(*left, wrap) : FindPlayable(forward_ ? 0 : Count() - 1, wrap);
}

ItemList::Item ItemList::LastOfPass() const { return At(forward_ ? Count() - 1 : FirstOfPass()); }

bool ItemList::LiesAhead(const Item& item) const {
    const int32_t current = IndexOf(Current()), index = IndexOf(item);
    return current < 0 || (forward_ ? index > current : index < current);
}

// The entry in which the list's in point lies.
int32_t ItemList::FirstOfPass() const {
    // An entry that ends exactly at the in point is left out: with entries of 10 s and an in point
    // of 10 s the result is 1. An in point at or behind the list's end gives 0.
    const int64_t in = InPoint();
    int32_t index = 0;
    while (in > 0 && index < Count() && times_[index]->offset + DurationAt(index) <= in) ++index;
    return index < Count() ? index : 0;
}

double ItemList::OutPoint() const {
    // The result 0 stands for no out point. A negative one counts from the list's end: -10 in a
    // list of 100 s puts 90 into EndForPictures. One that isn't behind the in point counts as
    // none.
    const double in = in_.Get(), out = out_.Get();
    if (out < 0) return duration_ > 0 ? EndForPictures(in, ToSeconds(duration_) + out) : 0;
    return out > in ? EndForPictures(in, out) : 0;
}

int64_t ItemList::TimeBeforeOut(const Item& item) const {
    const int64_t duration = item->GetItemPlayDuration();
    // With the out point at 90 s, no LoopTime and an item of 30 s at 80 s, 10 s remain. Without an
    // out point, or when the item starts at or behind it, the full duration counts.
    const int64_t out = ToRefTime(OutPoint()) - LoopTime() - item->ListOffset();
    return out > 0 ? std::min(out, duration) : duration;
}

// May run several times with the same `removal`: `old` keeps the first value it gets, and a
// newCurrent that is itself removed is sought again. Making newCurrent the current entry is left
// to the caller, unless the list has ended.
void ItemList::ItemMapUpdate(int32_t index, bool loop, Removal* removal) {
    const Item removed = items_[index], current = Current(), next = Next();
    Remove(index);
    if (removed == current || removed == removal->newCurrent) {
        // After the erase the entry that came behind has this very index; backwards the next one
        // lies at index - 1.
        removal->newCurrent = FindPlayable(forward_ ? index : index - 1, loop);
        removal->ended = !removal->newCurrent;
        if (!removal->old) removal->old = removal->ended ? current : next;
        if (removal->ended) SetCurrent(nullptr);
        SetNext(nullptr);
        return;
    }
    if (!removal->old) removal->old = removed;
    if (removed != next) return;
    // Wraps whatever `loop` says. Coming round to the current entry means there is no other, so
    // next stays empty.
    removal->newNext = FindNextPlayable(current, true);
    if (removal->newNext == current) removal->newNext = nullptr;
    SetNext(removal->newNext);
}

bool ItemList::IsBehindOut(int64_t time) const {
    const double out = OutPoint();
    return out > 0 && ToSeconds(time + LoopTime()) + kMargin >= out;
}

bool ItemList::IsToPlay(const Item& item) const {
    if (item->IsSkipped()) return false;
    const int64_t in = duration_ - PassLength(), begin = item->ListOffset();
    return item->IsCommand() || !(IsBehindOut(begin) || (in > 0 && begin + item->ListDuration() <= in));
}

// True when `nested` stands in the list, but nowhere that it would be played. The test with any_of
// is needed because none_of alone would also be true for an object that isn't in the list.
bool ItemList::PassesOver(IUnknown* nested, bool isCommand) const {
    const auto holds = [&](const Item& item) { return IsSameItem(item->Identity(), nested); };
    const auto plays = [&](const Item& item) {
        return holds(item) && !item->Times().isSkipped && (isCommand || !IsBehindOut(item->ListOffset()));
    };
    return std::ranges::any_of(items_, holds) && std::ranges::none_of(items_, plays);
}

// ---- Times ----

void ItemList::ListChanged(const Item& from, bool jumped) {
    const int32_t first = std::max(IndexOf(from), 0);
    bool led = false, leads = false;
    if (from) {
        EntryTimes& times = from->Times();
        from->UpdateRange();
        times.isSkipped = !Counts(from);
        leads = !times.isSkipped && times.start.Get().type == eZST_Specified;
        // `led` is what held before the change. Followers have to be sent anew both when an entry
        // begins to lead and when it ceases to.
        led = times.leads.exchange(leads);
        Reschedule(from, led);    // first: others may follow it
    }
    // The items before the first start time take theirs from it.
    const bool isSpecified = from && from->Times().AsLeader().time != kNoTime;
    // A change at or before the first start time moves the entries before it too, so the pass must
    // begin at 0, where firstSpecified_ is also found anew. With that at entry 4, a change at 2
    // reaches back and one at 6 doesn't.
    const bool reachesBack = firstSpecified_ >= first && (firstSpecified_ != kNone || isSpecified);
    // What a command before it leaves out lies anywhere behind that, up to the next start time.
    const auto counts = [](const EntryTimes* times) { return times->leads || times->goalMs != 0; };
    // The nearest entry before the change that leads or has a goal decides. How far a command
    // takes the list on isn't stored with the entries, so behind one the pass begins at 0; a
    // leader in between makes that needless.
    const auto last = std::find_if(std::make_reverse_iterator(times_.begin() + first), times_.rend(), counts);
    const bool hasGoals = last != times_.rend() && !(*last)->leads;
    UpdateTimesFrom(reachesBack || hasGoals ? 0 : first, from, !from || led || leads);
    if (jumped) MarkJump();
    CountShift();
}

// Adds up how far changes have moved the current entry. A film of 5 s inserted before it takes its
// origin from 60 s to 65 s, and shift_ grows by 5 s.
void ItemList::CountShift() {
    const int64_t origin = OriginOf(Current());
    shift_ += origin - std::exchange(origin_, origin);
}

// A skipped entry keeps its time while it is the one that plays. Otherwise skipping it then would
// pull all entries behind it forward at once.
bool ItemList::Counts(const Item& item) const {
    return !item->IsSkipped() || (plays_ && !isOver_ && item == Current());
}

void ItemList::RecountSkipped(const Item& item) {
    if (!item || item->Times().isSkipped == !Counts(item)) return;
    ListHold hold(locks_, LockMode::Write, "RecountSkipped");
    if (hold && IndexOf(item) >= 0) ListChanged(item, true);
}

void ItemList::SetPlaying(bool plays) {
    if (plays && !kept_) kept_ = Current().Get();
    if (plays_.exchange(plays) != plays) RecountSkipped(Current());
}

void ItemList::EndCurrent() {
    isOver_ = true;
    RecountSkipped(Current());
}

void ItemList::EndPass() {
    kept_ = nullptr;
    CountPassed();
}

// The list comes again to what has changed behind it.
void ItemList::CountPassed() {
    ListHold hold(locks_, LockMode::Write, "CountPassed");
    if (!hold || firstSpecified_ == kNone) return;
    // Hides the kept entry for this one pass over the times. HasComeTo would else hold its start
    // time, and changes before it wouldn't reach the entries behind. It is put back because the
    // list still stands there.
    const CCoZItem* kept = kept_.exchange(nullptr);
    ListChanged(nullptr, false);
    kept_ = kept;
}

int64_t ItemList::DurationAt(int32_t index) const {
    const EntryTimes& times = *times_[index];
    if (times.isSkipped) return 0;
    return times.isRecording ? items_[index]->GetItemPlayDuration() : times.playDuration.load();
}

int64_t ItemList::TimeOnAirAt(int32_t index) const {
    const EntryTimes& times = *times_[index];
    if (times.isSkipped) return 0;
    return times.isRecording ? items_[index]->TimeOnAir() : times.timeOnAir.load();
}

// Of the entry that lies there, from `begin` to `end` at most. A command that takes the list on moves `begin`.
int64_t ItemList::PartOnAir(int32_t index, int64_t offset, int64_t end, int64_t* begin) const {
    const EntryTimes& times = *times_[index];
    if (times.isMissing) return 0;
    // A goal applies just when the command lies in the stretch still to be played, so one that an
    // earlier goal leaves out moves nothing.
    if (offset >= *begin && offset < end && !times.isSkipped && !times.leads)
        *begin = std::max(*begin, times.GoalFrom(offset));
    const int64_t duration = DurationAt(index), time = TimeOnAirAt(index);
    const int64_t part = std::min(offset + duration, end) - std::max(offset, *begin);
    if (part <= 0) return 0;
    // A part takes its share: 20 s of a film of 60 s that takes 90 s on air give 30 s. The
    // duration isn't 0 here, since `part` would be 0 then too. The product is a double because two
    // int64 times multiplied could overflow.
    return part == duration ? time : std::llround(static_cast<double>(time) * part / duration);
}

int64_t ItemList::TimeOnAir(int64_t begin, int64_t length, int32_t firstIndex) const {
    ListHold hold(locks_, LockMode::Read, "TimeOnAir");
    const int64_t end = begin + length;
    // Starts from the plain length and swaps the part of each entry for its time on air: 100 s
    // that hold a film of 60 s taking 90 s give 130 s. `from` moves with the commands while
    // `begin` stays, so what they leave out is taken off.
    int64_t time = length, from = begin;
    for (int32_t index = firstIndex; hold && index < Count(); ++index) {
        const int64_t offset = times_[index]->offset;
        const int64_t part = std::min(offset + DurationAt(index), end) - std::max(offset, begin);
        time += PartOnAir(index, offset, end, &from) - std::max<int64_t>(part, 0);
    }
    return time;
}

int64_t ItemList::StartTime(int64_t begin, int64_t end, bool* beginsTimed) const {
    ListHold hold(locks_, LockMode::Read, "StartTime");
    for (int32_t index = 0; hold && index < Count(); ++index) {
        const EntryTimes& times = *times_[index];
        const int64_t offset = times.offset, start = times.AsLeader().time;
        const bool isInside = offset == begin || (offset < end && offset + DurationAt(index) > begin);
        if (start == kNoTime || items_[index]->IsCommand() || !isInside) continue;
        // Reckons back from the start time found: 20:00 with 10 minutes on air before it gives
        // 19:50.
        const int64_t before = offset > begin ? TimeOnAir(begin, offset - begin) : 0;
        *beginsTimed = before == 0 && (times.leads || times.beginsTimed);
        return start - before;
    }
    return kNoTime;
}

int64_t ItemList::EndTime(int64_t begin, int64_t end) const {
    ListHold hold(locks_, LockMode::Read, "EndTime");
    // From behind, so that the last entry with a known time decides. One that ends at 20:00 with 5
    // minutes on air behind it gives 20:05. A leader serves by its start time, with its own time
    // on air added.
    for (int32_t index = hold ? Count() - 1 : -1; index >= 0; --index) {
        const EntryTimes& times = *times_[index];
        const int64_t offset = times.offset, behind = offset + DurationAt(index);
        if (times.isSkipped || items_[index]->IsCommand() || offset >= end || behind <= begin) continue;
        if (times.endsAt != kNoTime) return times.endsAt + TimeOnAir(behind, end - behind, index + 1);
        const int64_t from = std::max(offset, begin);
        if (times.leads) return times.start.Get().time + TimeOnAir(from, end - from, index);
    }
    return kNoTime;
}

// From the start of this entry to its end.
void ItemList::PassEntry(int32_t index, int64_t* time, int64_t* waits, int64_t* begin) const {
    int64_t length = PartOnAir(index, times_[index]->offset, INT64_MAX, begin);
    if (HasComeTo(index)) length -= items_[index]->Breaks().PassedOver();
    // TimeFrom may give more than the length; the surplus is waiting. A length of 60 s that lasts
    // 75 s adds 75 s to `time` and 15 s to `waits`.
    const int64_t left = times_[index]->TimeFrom(*time, length);
    *waits += std::max<int64_t>(left - length, 0);
    *time += left;
}

bool ItemList::IsCounted(const Item& item) const {
    ListHold hold(locks_, LockMode::Read, "IsCounted");
    const int32_t index = hold ? IndexOf(item) : -1;
    if (index < 0) return true;
    const int64_t end = index + 1 < Count() ? times_[index + 1]->offset.load() : Duration();
    // Holds if the offsets were set with the entry's present length. A recording that has grown
    // since the last ListChanged fails this.
    return end == times_[index]->offset + DurationAt(index);
}

// Notes the first entry with a specified time, and gives that at which the list must start for it; else 0.
int64_t ItemList::FindListStart() {
    // firstSpecified_ is itself the loop counter and so ends on the entry found. With 10 minutes
    // on air before a start at 20:00 the list must start at 19:50.
    int64_t before = 0, offset = 0, begin = InPoint();
    for (firstSpecified_ = 0; firstSpecified_ < Count(); ++firstSpecified_) {
        const int64_t start = times_[firstSpecified_]->AsLeader().time;
        if (start != kNoTime) return start - before;
        before += PartOnAir(firstSpecified_, offset, INT64_MAX, &begin);
        offset += DurationAt(firstSpecified_);
    }
    firstSpecified_ = kNone;
    return 0;
}

// The last entry before this one that leads; -1 when there is none.
int32_t ItemList::LeaderBefore(int32_t index) const {
    while (--index >= 0 && !times_[index]->leads && index != firstSpecified_) {
    }
    return index;
}

ItemList::Item ItemList::LeaderOf(const Item& item) const { return At(LeaderBefore(IndexOf(item) + 1)); }

// A film that isn't there takes no time.
bool ItemList::HasLength(int32_t index) const {
    const Item& item = items_[index];
    return times_[index]->isSkipped || DurationAt(index) > 0 || item->IsCommand() ||
           item->Record()->opening.Get().EndedInVain();
}

// Stops at the first entry that lies behind `time` or whose length isn't known yet. The second
// case gives false, because the offsets behind such an entry may still move.
bool ItemList::KnowsTo(int64_t time) const {
    int32_t index = 0;
    while (index < Count() && times_[index]->offset <= time && HasLength(index)) ++index;
    return index == Count() || times_[index]->offset > time;
}

// Of an automatic start. Behind a film that hasn't been open yet there is none: the list comes to it in its order.
bool ItemList::IsTimeKnown(int32_t index) const {
    while (--index >= 0 && HasLength(index)) {
        if (times_[index]->leads || index == firstSpecified_) return true;
    }
    return false;
}

// In this pass. Not while it is ahead of the start time from which the entry counts, since it comes there again then.
bool ItemList::HasComeTo(int32_t index) const {
    return index >= firstSpecified_ && items_[index].Get() == kept_ &&
           WithDate(times_[index]->start.OnClock(0)) < scheduler_.Time() + kMoment;
}

// Each item starts when the one before it ends, unless it has a time of its own. With thousands of items this loop is
// what an edit costs: it takes no lock, and touches only the EntryTimes.
void ItemList::UpdateTimesFrom(int32_t first, const Item& changed, bool hasNewLeaders) {
    // The entry before `first` must already have right values: its offset, time and waits are
    // taken over, and PassEntry leads to its end. With `first` 0 FindListStart runs instead and
    // renews firstSpecified_, on which the lines below depend.
    const Item before = At(first - 1);
    int64_t offset = before ? before->ListOffset() + before->ListDuration() : 0;
    int64_t time = before ? before->StartTime().Followed() : FindListStart();
    int64_t waits = before ? before->Times().waits.load() : 0;
    // Behind what the in point or a command leaves out. Without a start time the items are given their places.
    int64_t begin = firstSpecified_ != kNone ? InPoint() : 0;
    if (before) PassEntry(first - 1, &time, &waits, &begin);
    ItemStartTime::Leader leaderTime = before                     ? before->StartTime().ItsLeader()
                                       : firstSpecified_ != kNone ? times_[firstSpecified_]->AsLeader()
                                                                  : ItemStartTime::Leader{};
    int32_t leader = -1;
    bool isKnown = first > firstSpecified_ && IsTimeKnown(first);    // else nothing follows there
    std::vector<Scheduler::Follower> followers;
    // Entries behind one leader go to the scheduler in a single call. They are gathered just while
    // isKnown holds, so a batch that isn't empty has a leader, which is looked up when it is
    // needed.
    const auto moveFollowers = [&] {
        if (followers.empty()) return;
        if (leader < 0) leader = LeaderBefore(first);
        const int64_t leaderStart = times_[leader]->AsLeader().time;
        if (times_[leader]->leadsInside)
            scheduler_.SchedulerAddEntry(items_[leader].Get(), {.kind = StartTime::Inside, .time = leaderStart});
        scheduler_.MoveEntries(items_[leader].Get(), leaderStart, followers);
        followers.clear();
    };
    for (int32_t index = first; index < Count(); ++index) {
        CCoZItem* item = items_[index].Get();
        EntryTimes& times = *times_[index];
        times.SetOffsetAndIndex(offset, index);
        const ItemStartTime::Value start = times.start.Get();
        if (times.leads) {
            // The batch belongs to the leader before, so it goes out before `leader` changes.
            moveFollowers();
            leader = index;
            leaderTime = times.start.AsLeader();
            time = start.time;
            waits = 0;
            begin = InPoint();
            isKnown = true;
        } else if (HasComeTo(index) && times.start.ItsLeader() == leaderTime) {
            time = times.start.Followed();    // whatever changes behind the list takes no time before the next pass
        }
        times.waits = waits;
        const bool hasMoved = times.start.Follow(time, leaderTime) != time;
        const bool follows = start.type == eZST_Auto && !times.isSkipped && isKnown;
        const bool followed = times.follows;
        if (follows != followed) times.follows = follows;
        if (follows && (hasMoved || !followed || hasNewLeaders || item == changed.Get()))
            followers.push_back({item, time, waits});
        else if (followed && !follows && start.type == eZST_Auto)
            scheduler_.SchedulerRemoveEntry(item);
        const bool leadsInside = index == firstSpecified_ && !times.leads;
        if (leadsInside || times.leadsInside) {
            // When the entry ceases to lead inside, its place in the scheduler goes, unless it now
            // stands for a start time of its own or for a follower.
            if (!leadsInside && start.type != eZST_Specified && !follows) scheduler_.SchedulerRemoveEntry(item);
            hasNewLeaders = hasNewLeaders || leadsInside != times.leadsInside || item == changed.Get();
            times.leadsInside = leadsInside;
            if (leadsInside) leader = index;
            isKnown = isKnown || leadsInside;
        }
        offset += DurationAt(index);
        PassEntry(index, &time, &waits, &begin);
        // Behind an entry of unknown length nothing follows until the next leader.
        isKnown = isKnown && HasLength(index);
    }
    duration_ = offset;
    // The loop sends a batch when a new leader comes, so the last one is still waiting here.
    moveFollowers();
}

// Under the list lock, so that changes reach the scheduler in their order.
void ItemList::Reschedule(const Item& item, bool led) {
    // An automatic start isn't added here but by UpdateTimesFrom; here its old entry is taken out
    // if the item led until now or is skipped. While leadsInside holds, that entry stays, as it
    // stands for the start time inside.
    const ItemStartTime::Value start = item->StartTime().Get();
    const EntryTimes& times = item->Times();
    if (start.type == eZST_Specified)    // also while it is skipped: what has run doesn't run again
        scheduler_.SchedulerAddEntry(item.Get(), {.kind = StartTime::Item,
                                                  .time = start.time,
                                                  .isCommand = item->IsCommand(),
                                                  .rests = !times.leads,
                                                  .isSecond = start.isSecond});
    else if (!times.leadsInside && (led || times.isSkipped || start.type == eZST_Off))
        scheduler_.SchedulerRemoveEntry(item.Get());
}

}    // namespace nolvaret
