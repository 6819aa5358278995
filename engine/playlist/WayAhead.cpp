#include "playlist/WayAhead.h"

#include <algorithm>

#include "playlist/ListOptions.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

// Whatever its start time. Empty: the list ends.
WayAhead::Leg WayAhead::FindLeg(const Item& from, const Item& awaited) const {
    if (IsMovedPast(from, awaited)) return {.item = awaited, .isMoved = true};
    if (!from || IsOutBehind(from)) return {};    // none: the list was closed meanwhile
    if (const Item next = list_.items.FindNextPlayable(from, false)) return {.item = next};
    // Backwards the first pass is the last one of a list that ends at a time.
    const bool isTimed = list_.items.OutPoint() > 0;
    if (isTimed && list_.owner.PlaybackRate() < 0 && list_.items.LoopCount() == 0) return {};
    if (!list_.IsLoop() || (list_.items.Count() == 1 && from->IsEmptyPlaylistItem())) return {};
    const Item first = list_.items.FindNextPlayable(from, true);
    return PlaysNoMore(first) ? Leg() : Leg{.item = first, .isNewPass = true};
}

bool WayAhead::LiesBefore(const Item& item, const Item& other) const {
    return list_.items.IndexOf(item) < list_.items.IndexOf(other);
}

// The list waits behind this item for one that a client has moved past it since: that comes next all the same.
bool WayAhead::IsMovedPast(const Item& item, const Item& awaited) const {
    if (item != list_.items.Current() || item == awaited || list_.items.IndexOf(item) < 0) return false;
    return list_.items.IndexOf(awaited) >= 0 && list_.items.IsToPlay(awaited) &&
           LiesBefore(awaited, item) != list_.play.Now().awaited.liesBefore;
}

// It has played, also if a command holds its last picture, and so a dynamic list won't play it again.
bool WayAhead::PlaysNoMore(const Item& item) const {
    const Item current = list_.items.Current();
    return item && (item == current || item == WithoutCommand(current)) &&
           ReadOption(list_.owner.Tree(), list_options::kDynamic);
}

// The list's out point: no film that follows would show a picture. The commands there still belong to the pass.
bool WayAhead::IsOutBehind(const Item& item) const {
    const Item next = list_.items.FindNextPlayable(item, false);
    if (list_.owner.PlaybackRate() < 0 || (next && next->IsCommand())) return false;
    return list_.items.IsBehindOut(item->ListOffset() + item->ListDuration());
}

Item WayAhead::FindFollowing(const Item& item) const {
    const Leg leg = FindLeg(item, list_.play.FindAwaited());
    if (leg.isMoved) return leg.item;
    if (item && item->IsCommand() && list_.scheduler.WillRun(item.Get()))
        if (const std::optional<Item> goal = list_.position.GoalOf(item)) return *goal;
    const Item& next = leg.item;
    const Item unscheduled = next && WillBeSkipped(next) ? FindUnscheduled(next) : nullptr;
    return unscheduled ? unscheduled : next;
}

Item WayAhead::FindOnward(const Item& last, const Item& awaited) const {
    const Leg leg = FindLeg(last, awaited);
    const bool isThere = list_.items.IndexOf(awaited) >= 0 && list_.items.IsToPlay(awaited);
    const Item put = isThere && !leg.isMoved ? FindInFront(last, awaited, true) : Item();
    const Item next = put ? put : isThere ? awaited : leg.item;
    const Item unscheduled = next && FindWait(next).Now() == WaitRule::Skip ? FindUnscheduled(next) : Item();
    return unscheduled ? unscheduled : next;
}

Item WayAhead::FindCued(const Item& item) const {
    auto findNext = [this](const Item& from) {
        const Item following = FindFollowing(from);
        return following ? following : list_.position.FindBeginning();
    };
    const Item first = findNext(item);
    Item film = first;
    for (int32_t left = list_.items.Count(); film && film->IsCommand(); film = findNext(film))
        if (--left < 0) return first;
    return film;
}

// Which item is to be open behind the current one: the first that hasn't failed to open for this turn. With either lock
// of the list.
Item WayAhead::FindPrepared() const {
    const Item current = list_.items.Current(), next = list_.items.Next();
    const Item following = FindCued(current);
    if (following == current) return nullptr;
    Item item = following;
    for (int32_t left = list_.items.Count(); item && item != current && left > 0; --left) {
        const bool mayStay = item == next && HasTurn(list_.outlook.ReadinessOf(item));
        if (mayStay || list_.outlook.MayFollow(item)) return item;
        item = FindCued(item);
    }
    return next == current ? next : following;    // nothing else can be opened
}

bool WayAhead::HasFilmBehind(Item item, bool now) const {
    while (item && !IsOutBehind(item)) {
        item = list_.items.FindNextPlayable(item, false);
        if (item && (now ? CanPlayNow(item) : !item->IsCommand())) return true;
    }
    return false;
}

Item WayAhead::FindInFront(const Item& from, const Item& to, bool withFilm) const {
    Item entry = from, command;
    for (int32_t left = list_.items.Count(); left > 0; --left) {
        entry = entry ? list_.items.FindNextPlayable(entry, list_.IsLoop()) : list_.items.FindPlayableBehind({}, false);
        if (!entry || entry == to || entry == from) break;
        if (entry->IsCommand() && !command && !HasHadTurn(entry)) command = entry;
        if ((command && !withFilm) || CanPlayNow(entry)) return command ? command : entry;
    }
    return nullptr;
}

// Where a client has started the list behind it, and an item comes before it then, it has its turn again.
bool WayAhead::HasHadTurn(const Item& command) const {
    const History::Moment turn = command->Times().turnAt, started = list_.history.Last(History::Started);
    const bool comesAgain = started > turn && list_.history.Has(History::Moved, started);
    return turn > list_.history.Last(History::Began) && !comesAgain;
}

bool WayAhead::CanPlayNow(const Item& item) const {
    return !item->IsCommand() && !item->IsEmptyPlaylistItem() && !IsEarly(item) && !IsMissing(item);
}

bool WayAhead::IsMissing(const Item& item) const {
    return list_.outlook.ReadinessOf(item) != Readiness::Ready && item->Record()->opening.Get().EndedInVain();
}

bool WayAhead::PlaysOn() const {
    const Item current = list_.items.Current();
    if (!current || !BreakPlayer::EndsWithWhatPlays(current)) return true;
    Item next;
    {
        ListHold hold(list_.locks, LockMode::Read, "PlaysOn");
        if (!hold) return true;
        next = FindFollowing(current);
    }
    if (!next) {
        const NestedList outer = NestedList::Around(list_);
        return outer && outer->next.PlaysOn();
    }
    const Halts halts(WithoutCommand(current), next, list_.owner.Tree());
    return !halts.pauseOut.endless && !halts.stop.endless && !halts.pauseIn.endless && !IsEarly(next);
}

// A nested list has "loop" only if a client wants it to repeat, as a film does. Others end at their out point.
bool WayAhead::Repeats() const {
    return list_.owner.Output().GetInternalReceiver() > 0 && ReadOption(list_.owner.Tree(), list_options::kLoop);
}

// A nested list pauses in place of a timed stop.
bool WayAhead::TakesOffAir(const Halt& stop) const {
    return stop.endless || (stop && list_.owner.Output().GetInternalReceiver() <= 0);
}

// A nested list can show nothing before its first item's time, so the list around it waits for that too: as its own
// item says, or else as is the rule inside.
Wait WayAhead::FindWait(const Item& item) const {
    const Wait own{GetWaitRule(item, list_.owner.Tree()), list_.scheduler.UntilStart(item.Get()),
                   item->StartTime().Get().type == eZST_Auto};
    const NestedList nested(item);
    if (!nested || own.left > 0) return own;
    const Wait inside = nested->next.FindWaitInside();
    return {HasOwnWaitRule(item) ? own.rule : inside.rule, inside.left, inside.isAutomatic};
}

// Of this nested list, up to the first item that plays in its next turn: not one that couldn't be opened ahead of it.
Wait WayAhead::FindWaitInside() const {
    Wait wait{WaitRule::Play, 0, false};
    ListHold hold(list_.locks, LockMode::Read, "FindWaitInside");
    const bool beginsAnew = list_.play.HasEnded();
    Item first = !hold ? Item() : beginsAnew ? list_.position.FindBeginning() : list_.position.FindFirst();
    for (int32_t left = list_.items.Count(); first && left > 0; --left) {
        wait = FindWait(first);
        if (wait.Now() == WaitRule::Skip && FindUnscheduled(first)) wait.left = 0;
        if (wait.left > 0 || !(first->IsCommand() || IsMissing(first))) break;
        first = list_.items.FindNextPlayable(first, false);
    }
    return wait;
}

bool WayAhead::IsEarly(const Item& item) const { return FindWait(item).Now() != WaitRule::Play; }

Item WayAhead::FindUnscheduled(Item item) const {
    for (int32_t seen = 1; item && seen < list_.items.Count(); ++seen) {
        item = FindLeg(item).item;
        if (item && FindWait(item).left <= 0 && !IsMissing(item)) return item;
    }
    return nullptr;
}

// At its turn, which comes when the current item has ended.
bool WayAhead::WillBeSkipped(const Item& item) const {
    const eZStartType type = item->StartTime().Get().type;
    if (type == eZST_Off || GetWaitRule(item, list_.owner.Tree()) != WaitRule::Skip) return false;
    const Item current = list_.items.Current();
    const int64_t left = current ? current->LeftOnAir() : 0;
    const int64_t wait = list_.scheduler.UntilStart(item.Get()) - std::max<int64_t>(left, 0);
    return ApplyTime(WaitRule::Skip, wait, type == eZST_Auto) == WaitRule::Skip;
}

}    // namespace nolvaret
