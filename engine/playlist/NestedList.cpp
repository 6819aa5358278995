/*
 * Tells a list how it stands to the lists around it, and those what is inside a nested one. Two
 * ways lead outwards: Around follows the container, while ReceiverOf and PlayedIn follow the
 * output to the list that receives the pictures; the two can differ. Most questions go outwards by
 * recursion until there is no outer list or one level settles the answer. An object without a list
 * tests false, and must be tested before its list is used.
 */
#include "playlist/NestedList.h"

#include <algorithm>
#include <vector>

#include "playlist/CCoZPlaylist.h"

namespace nolvaret {

using Item = ItemList::Item;

NestedList::NestedList(const Item& item)
    : NestedList(item ? item->InnerObject().As<IZContainerItem_I>() : ComPtr<IZContainerItem_I>()) {}

// The reference in owner_ belongs with the bare pointer in list_, which points into that object.
NestedList::NestedList(const ComPtr<IZContainerItem_I>& list) : owner_(list) {
    if (list) list_ = &static_cast<CCoZPlaylist*>(list.Get())->List();    // no other class has that interface
}

NestedList NestedList::Around(PlaylistParts& list) { return NestedList(list.outer.Get().As<IZContainerItem_I>()); }

// Needs a list. While that plays, this is what is on air, or what follows if that is a command;
// otherwise what it would start with.
Item NestedList::Source() const {
    return list_->IsPlaying() ? list_->outlook.BehindCommands(list_->GetPlayingItem()) : list_->play.FindFirst();
}

bool NestedList::IsOpen() const {
    if (list_->owner.ListState() <= eZS_Closed) return false;
    if (list_->IsPlaying() && !list_->WaitsForItsTurn()) return true;    // it looks after that itself
    const Item source = Source();
    // A list with nothing to play has nothing to wait for, so it counts as open.
    if (!source) return true;
    // A remote source that is still opening makes the list count as not open, whatever the
    // readiness of its items says.
    const bool hasLostSignal = source->Phase() == ePP_Opening && Outlook::IsRemote(source);
    if (!list_->IsPlaying()) return !hasLostSignal && list_->outlook.HasOpenFirst();
    return !hasLostSignal && list_->outlook.ReadinessOf(source) < Readiness::Closed;
}

bool NestedList::Waits() const {
    // Only a list that plays passes on the wait of a list nested in its current item, and so on
    // inwards.
    const NestedList inner(list_->items.Current());
    return list_->play.Waits() || (inner && list_->IsPlaying() && inner.Waits());
}

bool NestedList::IsAwaited(PlaylistParts& list) {
    const std::shared_ptr<ObjectRecord> record = ObjectRecord::Find(list.owner.Identity());
    if (!record || record->startsSoon == 0) return false;
    // Stays closed if the container can't be asked, so that a failure means not awaited.
    eZState state = eZS_Closed;
    const auto outer = list.outer.Get().As<IZObject>();
    return outer && SUCCEEDED(outer->ObjectStateGet(&state)) && state > eZS_Stopped;
}

bool NestedList::HasOther(PlaylistParts& list) {
    const NestedList outer = PlayedIn(list);
    return outer && (outer->outlook.HasOther(outer->GetPlayingItem()) || HasOther(*outer.list_));
}

bool NestedList::IsPaused(PlaylistParts& list) {
    // Begins with the list itself and climbs container by container, also through those that
    // aren't lists, until one has no container.
    for (ComPtr<IZContainer_I> above = QueryFor<IZContainer_I>(list.owner.Identity()), outer; above;
         above = std::move(outer)) {
        const NestedList around(above.As<IZContainerItem_I>());    // or an item that plays the list as its break
        if (around && around->owner.ListState() == eZS_Paused) return true;
        above->ContainerGet_I(outer.Put());
    }
    return false;
}

// Asks only about the lists around this one: its own state doesn't count, and an outermost list is
// never still.
bool NestedList::IsStill(PlaylistParts& list) {
    const NestedList outer = Around(list);
    return outer && (outer->owner.ListState() <= eZS_Stopped || IsAwaitedToBegin(list) || IsStill(*outer.list_));
}

bool NestedList::IsHeldByOuter(PlaylistParts& list) {
    const NestedList outer = Around(list);
    return outer && IsPaused(*outer.list_);
}

// It is enough that one list on the way out awaits the one inside it: if A holds B and B holds C,
// C also counts when A awaits B.
bool NestedList::IsAwaitedToBegin(PlaylistParts& list) {
    const NestedList outer = Around(list);
    const Item awaited = outer ? outer->play.FindAwaited() : Item();
    if (awaited && IsSameItem(awaited->Identity(), list.owner.Identity())) return true;
    return outer && IsAwaitedToBegin(*outer.list_);
}

bool NestedList::IsAwaited(CCoZItem& film) {
    ComPtr<IZContainer_I> container;
    film.ContainerGet_I(container.Put());
    const NestedList list(container.As<IZContainerItem_I>());
    return list && (list->play.IsInTurn(&film) || IsAwaitedToBegin(*list.list_));
}

bool NestedList::IsSkipped(PlaylistParts& list, bool isCommand) {
    const NestedList outer = Around(list);
    if (!outer) return false;
    PlaylistParts& around = *outer.list_;
    {
        // The hold ends with this block, before the next list outwards is asked, so the recursion
        // doesn't pile up the locks of several lists. Without the lock the answer is no.
        ListHold hold(around.locks, LockMode::Read, "IsSkipped");
        if (!hold) return false;
        if (around.items.PassesOver(list.owner.Identity(), isCommand)) return true;
    }
    return IsSkipped(around, isCommand);
}

bool NestedList::IsBehindOther(PlaylistParts& list, const ItemStartTime::Value& start, int64_t moment) {
    const NestedList outer = Around(list);
    if (!outer) return false;
    // The list must come first at every level: one other item with that start in front of it, in
    // any list around, is enough for true. A level without such a start doesn't matter.
    const Item first = outer->scheduledStarts.FindNextOfTime(start, moment);
    const bool isFirst = !first || IsSameItem(first->Identity(), list.owner.Identity());
    return !isFirst || IsBehindOther(*outer.list_, start, moment);
}

bool NestedList::HasLaterStart(PlaylistParts& list, int64_t moment, int64_t now) {
    const NestedList outer = Around(list);
    // Only the timetable of the outermost list is asked; those in between are passed over.
    return outer ? HasLaterStart(*outer.list_, moment, now) : list.scheduledStarts.HasStartBetween(moment, now);
}

bool NestedList::IsOnAir(PlaylistParts& list) {
    const NestedList outer = Around(list);
    const Item playing = outer && outer->IsPlaying() ? outer->GetPlayingItem() : Item();
    return playing && IsSameItem(playing->Identity(), list.owner.Identity());
}

bool NestedList::IsLeft(PlaylistParts& list) {
    const NestedList outer = Around(list);
    if (!outer) return false;
    const Item current = WithoutCommand(outer->items.Current());
    const bool isThere = current && IsSameItem(current->Identity(), list.owner.Identity());
    // True as soon as one level has moved on: the outer list has another current item, has ended,
    // or has itself been left.
    return !isThere || outer->history.HasEnded() || IsLeft(*outer.list_);
}

bool NestedList::MayGoOn(PlaylistParts& list) {
    const NestedList outer = Around(list);
    return outer && outer->play.StandsOn(list.owner.Identity());
}

NestedList NestedList::ReceiverOf(PlaylistParts& list) {
    ComPtr<IUnknown> receiver;
    list.owner.Output().PackerReceiverGet_I(nullptr, receiver.Put());
    return NestedList(receiver.As<IZContainerItem_I>());
}

NestedList NestedList::PlayedIn(PlaylistParts& list) {
    NestedList outer = ReceiverOf(list);
    const Item playing = outer && outer->IsPlaying() ? outer->GetPlayingItem() : Item();
    // Receiving the pictures isn't enough: the receiver must be playing this very list, else the
    // result is made to test false.
    if (!playing || !IsSameItem(playing->Identity(), list.owner.Identity())) outer.list_ = nullptr;
    return outer;
}

bool NestedList::HasEndedOnAir(PlaylistParts& list) {
    // A list that plays, or will go on by itself, hasn't ended. Otherwise it must be on air in its
    // receiver, or be the current item of a list around it that has ended in the same way.
    if (list.IsPlaying() || list.play.WillGoOn()) return false;
    if (PlayedIn(list)) return true;
    const NestedList outer = Around(list);
    const Item last = outer ? WithoutCommand(outer->items.Current()) : Item();
    return last && IsSameItem(last->Identity(), list.owner.Identity()) && HasEndedOnAir(*outer.list_);
}

Item NestedList::FindFilmBehind(PlaylistParts& list) { return FirstFilm(FindBehind(list)); }

Item NestedList::FirstFilm(Item film) {
    while (film && film->IsPlaylistItem()) {
        const NestedList nested(film);
        // A nested list that is on air already will come round again, so its beginning counts;
        // another one is asked for what it would play now.
        const bool repeats = static_cast<bool>(PlayedIn(*nested.list_));
        film = repeats ? nested->outlook.BehindCommands(nested->position.FindBeginning()) : nested.Source();
    }
    return film && film->IsCommand() ? Item() : film;
}

Item NestedList::FindBehind(PlaylistParts& list) {
    // Around is asked only if the list isn't on air in its receiver. If the list around doesn't
    // play either, the question goes on outwards; if it plays something else, nothing follows
    // here.
    const NestedList outer = PlayedIn(list), around = outer ? NestedList(ComPtr<IZContainerItem_I>()) : Around(list);
    if (around && !around->IsPlaying()) return FindBehind(*around.list_);
    const Item owner = outer ? outer->items.Current() : Item(), cued = owner ? outer->breaks.GetCuedItem() : Item();
    if (!cued) return nullptr;
    // A break that is cued comes before whatever follows the owner.
    if (cued->IsBreak() && !cued->IsCommand()) return cued;
    if (owner->IsInBreak() || list.next.Repeats()) return owner;    // it goes on for news, even if it was over
    Item following;
    {
        ListHold hold(outer->locks, LockMode::Read, "FindBehind");
        if (!hold) return nullptr;
        // The read lock covers only this search; what follows works on the item it has returned.
        following = outer->next.FindFollowing(owner);
    }
    // At the end of the outer list the film comes from further out, as what follows that list
    // follows this one too.
    if (!following) return FindBehind(*outer.list_);
    const Item film = outer->outlook.BehindCommands(following);
    // An item before its start time isn't what comes next, and neither is a film behind a command
    // if one of the two is early.
    return film && !outer->next.IsEarly(following) && !outer->next.IsEarly(film) ? film : nullptr;
}

bool NestedList::HasBreakAtEnd(PlaylistParts& list) {
    ComPtr<IUnknown> receiver;
    list.owner.Output().PackerReceiverGet_I(nullptr, receiver.Put());
    const auto outer = receiver.As<IZFilmPlayer_I>();
    if (!outer || outer->FilmEnds_I(list.owner.Identity(), true) == S_OK) return static_cast<bool>(outer);
    // Put off until the locks are free, because the call leads into the outer player. The lambda
    // holds a reference to that, but the list only by its address.
    list.locks.WhenFree([&list, outer] { outer->FilmLoops_I(list.owner.Identity()); });
    return false;
}

bool NestedList::FadesOut(PlaylistParts& list) {
    const NestedList outer = ReceiverOf(list);    // a client may have removed this one from it
    if (!outer) return false;
    const TransitionSlot& slot = outer->owner.Output().Transition();
    // A fade of any list further out takes this one with it, so the search doesn't end at the
    // first receiver.
    return slot.TransitionHasItem(list.owner.Identity()) != TransitionSlot::Outgoing::None || FadesOut(*outer.list_);
}

bool NestedList::Rests(PlaylistParts& list) { return list.WaitsForItsTurn() || FadesOut(list); }

void NestedList::StandInFade(PlaylistParts& list) {
    const NestedList outer = ReceiverOf(list);
    // Goes outwards only while the result isn't S_FALSE.
    if (outer && outer->owner.Output().FreezeForTransition(list.owner.Identity()) != S_FALSE) StandInFade(*outer.list_);
}

// Marks the list's record as sought for the life of this object. In a step, without a record, or
// if the mark is there already, record_ stays empty and the destructor leaves the mark alone.
NestedList::OwnPlace::OwnPlace(PlaylistParts& list) {
    if (list.locks.IsInStep()) return;    // which began with one
    const std::shared_ptr<ObjectRecord> record = ObjectRecord::Find(list.owner.Identity());
    if (!record || record->cue.IsSeeked()) return;
    record->cue.MarkSeeked();
    record_ = record;
}

NestedList::OwnPlace::~OwnPlace() {
    if (record_) record_->cue.MarkMoved();
}

Item NestedList::SourceOf(Item item) {
    for (Item source; item; item = source) {
        const NestedList nested(item);
        // A nested list without a source ends the descent and is returned itself, so the result is
        // empty only if the item was.
        if (!nested || !(source = nested.Source())) break;
    }
    return item;
}

}    // namespace nolvaret
