/*
 * Changes a list that may be playing: adds, removes and moves entries, sets the background and
 * closes the list. A change is a step under ApiHold, with ListHold around the work on the entries;
 * opening, closing and events mostly come behind that. Adding runs through InsertItem and then
 * SettleItem, while a replacement puts entries in with ReplaceAll and settles them one by one with
 * SettleReplacing. The calls that remove entries meet in RemoveRange, whose helpers pass on a
 * Removed that says whether the list plays on or ends. Moments in the history tell InsertItem that
 * a newer replacement has come.
 */
#include "playlist/ListEditor.h"

#include <nolvaret/Text.h>

#include <algorithm>
#include <vector>

#include "exchange/SenderEnd.h"
#include "fileobject/ChangeType.h"
#include "fileobject/SavedPaths.h"
#include "foundation/PlaybackRate.h"
#include "foundation/TextTools.h"
#include "framework/UsageRecords.h"
#include "platform/system/CallToTheEnd.h"
#include "playlist/ListOptions.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"
#include "playlist/Rings.h"
#include "proptree/XmlReader.h"

namespace nolvaret {

using Item = ItemList::Item;

namespace {

// With this parameter a saved list becomes one item, else its items come into this list.
bool IsNestedList(const char16_t* params) {
    XMLParse::XMLNodePtr node = XMLParse::CreateNode("param");
    XMLParse::ParseAttributes(node, ToUtf8(params), {.bareNames = true});
    // The name alone counts; its value isn't looked at.
    return XMLParse::NodeAttributeExists(node, "playlist");
}

}    // namespace

// What is left to do when entries have left the list.
struct ListEditor::Removed {
    // In the order in which they left. There is at least one: the event and the end of the list
    // use the first.
    std::vector<Item> items;
    ItemList::Removal slots;
    bool restarts = false;    // a command that stood for one of them is the current item
    // Nothing is left to follow, so PlayWithout ends the list instead of going on.
    bool stops = false;
    bool startsAnew = false;    // behind that: a handler has filled the list again and started it
    bool isReplaced = false;    // others take their place at once
};

// ---- Adding ----

HRESULT ListEditor::FileNameSet(const ItemOrder& order) {
    const ChangeType change = ReadChangeType(order.params);
    const Item first = list_.play.FindOnAir();
    if (first && change == ChangeType::Break) {
        PlaylistOutput& output = list_.owner.Output();
        const bool isNested = output.GetInternalReceiver() > 0,
                   isOnAir = output.PackerReceiverGet_I(nullptr, nullptr) == S_OK;
        // The list isn't playing any more, but its output is on air and hasn't ended there. A
        // nested list then refuses the break with E_ABORT; elsewhere the item on air takes it.
        const bool fadesOut = !list_.IsPlaying() && isOnAir && !NestedList::HasEndedOnAir(list_);
        return fadesOut && isNested ? E_ABORT : first->FileNameSet(order.path, order.params);
    }
    // With nothing on air there is nothing to break into or to queue behind, so the order replaces
    // the list, whatever the type of change.
    return first && IsQueued(change) ? QueueBehind(order) : PlaylistAdd(order, nullptr, nullptr, true);
}

// In a nested list it takes the place of the last one that was queued so, if that is still to come.
HRESULT ListEditor::QueueBehind(const ItemOrder& order) {
    Item queued, before;
    // The new one goes in first, so that the list isn't without a follower while the old one
    // leaves.
    const HRESULT hr = PlaylistAdd(order, nullptr, &queued);
    if (FAILED(hr) || !queued || !NestedList::Around(list_)) return hr;
    {
        ListHold hold(list_.locks, LockMode::Read, "QueueBehind");
        // One exchange stores the new number and yields the one queued before, so two callers
        // can't both get the same old one.
        const int32_t last = queued_.exchange(queued->Record()->Number());
        // Entries up to the current one have had their turn and stay. Numbers are compared, since
        // positions may have changed since the last call.
        for (int32_t index = list_.items.IndexOf(list_.items.Current()) + 1; index < list_.items.Count(); ++index)
            if (list_.items.At(index)->Record()->Number() == last) before = list_.items.At(index);
    }
    // Outside of the read lock, since the removal needs the write lock.
    if (before) PlaylistRemove(before.Get());
    return hr;
}

HRESULT ListEditor::PlaylistAdd(const ItemOrder& order, int32_t* index, Item* item, bool replaces) {
    ReportAdded("addfile", order);
    const bool probes = ReadOption(list_.owner.Tree(), list_options::kCheckAtAdd, "object");
    const Opening opening = probes ? Opening::Open : Opening::Closed;
    ItemOrder entry = order;
    if (!IsNestedList(order.params) && !ResolveInnerObject(order.object)) {
        PlaylistText text;
        const HRESULT hr = ReadPlaylistText(order, opening, &text);
        if (hr == S_OK) return list_.document.AddItemsOf(text, index, item, replaces);
        // A look that failed counts only when additions are checked. Else the target goes in as
        // media, without an answer from its disk.
        if (FAILED(hr) && probes) return hr;
        // Spares a second look: ReadPlaylistText returns at once for such an order.
        entry.isMedia = true;
    }
    // Refuses an entry through which the list would come to play itself. The object lives until
    // the method returns, and so past the insertion.
    const Addition addition(ObjectToShare(entry, opening), list_.owner.Identity());
    if (addition.ClosesRing()) return E_INVALIDARG;
    Item made;
    HRESULT hr = CreateItemObject(entry, opening, list_.owner.Identity(), &made);
    if (FAILED(hr)) return hr;
    made->UpdateRange(PlayRange::Scope::NewItem);
    // It stands where a pass begins in the direction in which it has played so far; a new one at its in point.
    const bool wasBackwards = PlaysBackwards(made->InnerObject().Get()), isBackwards = list_.owner.PlaybackRate() < 0;
    // A list that runs backwards only marks the cue. A change from backwards to forwards marks it
    // and moves it to the start, and with both forwards it is left alone.
    if (wasBackwards || isBackwards) made->Record()->cue.MarkMoved();
    if (wasBackwards && !isBackwards) made->CueToStart(list_.Rate(), INT64_MAX);    // as the first item it begins there
    History::Moment replaced = 0;
    // The item is made by now, so an order that fails above leaves the old entries in place.
    if (hr = replaces ? ReplaceAll({made}, &replaced) : S_OK; FAILED(hr)) return hr;
    // After ReplaceAll the item is in the list already, and PlaylistAdd_I would insert it again.
    // S_FALSE, when a client has removed it meanwhile, counts as success here.
    if (hr = replaces ? SettleReplacing(made, index) : PlaylistAdd_I(made, index); FAILED(hr)) return hr;
    if (probes && made->IsPlaylistItem()) list_.lengths.LearnLater(made);
    if (item) *item = std::move(made);
    return S_OK;
}

HRESULT ListEditor::PlaylistCommandAdd(const char16_t* command, const char16_t* param, IUnknown* target, int32_t* index,
                                       Item* item) {
    if (!command || !*command) return E_INVALIDARG;
    ReportAnalyticsEvent("addcmd", ToUtf8(command), "Feature");
    // A command has no inner object. It is set before the insertion, so one that is refused
    // doesn't show up in the list.
    Item made = MakeObject<CCoZItem>(nullptr, list_.owner.Identity());
    if (HRESULT hr = made->ItemCommandSet(command, param, target); FAILED(hr)) return hr;
    if (HRESULT hr = PlaylistAdd_I(made, index); FAILED(hr)) return hr;
    if (item) *item = std::move(made);
    return S_OK;
}

// The index of a new item, and what its insertion leaves to do.
struct ListEditor::Inserted {
    int32_t index;
    // The moment that ReplaceAll noted for the items of one document; 0: the item belongs to no
    // replacement.
    History::Moment replaced = 0;
    eZState state = eZS_Closed;
    // Keeps InsertEntry from inserting again when it is called once more with the same values.
    bool isThere = false;
    bool isNextAndClosed = false;
    Item unneeded{};    // was the next item
};

HRESULT ListEditor::PlaylistAdd_I(const Item& item, int32_t* index, History::Moment replaced) {
    Inserted inserted{index ? *index : -1, replaced};
    // Two steps: the first changes the entries under the locks, the second opens, closes and tells
    // after they are given back. The caller gets the index even if the second fails.
    const HRESULT hr = CallToTheEnd([&] { return InsertItem(item, &inserted); });
    if (FAILED(hr)) return hr;
    if (index) *index = inserted.index;
    return CallToTheEnd([&] { return SettleItem(item, inserted); });
}

HRESULT ListEditor::SettleItem(const Item& item, const Inserted& inserted) {
    if (!list_.play.EndedBehind() && !item->IsCommand()) PrepareFirst(item);
    list_.play.ReviewBeginning();
    // With KeepsItemsOpen an item is opened wherever it stands, else only when it has become the
    // next one.
    if (inserted.isNextAndClosed || list_.closer.KeepsItemsOpen()) list_.starter.InitNext(item);
    // The new item may have come in open without being needed yet, and so may the one that it
    // pushed out of the next place. The latter is null when there was none.
    for (const Item& unneeded : {item, inserted.unneeded}) list_.closer.Deactivate(unneeded);
    list_.breaks.Prepare();
    list_.play.EndVainWait();    // an automatic item may follow this one now
    UpdateCountStatistic();
    // The index is that of the insertion, even if another call has moved the entry since.
    list_.owner.FireListEvent(list_.document.Name(), "playlist_add", std::to_string(inserted.index), item->Identity());
    list_.outer.TellChange();
    return S_OK;
}

HRESULT ListEditor::InsertItem(const Item& item, Inserted* inserted) {
    item->FileStateGet(&inserted->state, nullptr);
    ApiHold api(list_.locks, "PlaylistAdd_I");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    // When a newer replacement has been noted since this item's moment, the rest of the older
    // document must not mix with the new entries. 0 skips the check.
    if (inserted->replaced && list_.history.Has(History::Replaced, inserted->replaced)) return E_ABORT;
    ListHold hold(list_.locks, LockMode::Write, "PlaylistAdd_I");
    InsertEntry(item, inserted);
    TakeSlot(item, inserted);
    return S_OK;
}

void ListEditor::InsertEntry(const Item& item, Inserted* inserted) {
    if (!inserted->isThere) {
        // A negative index becomes the real position here, which the caller gets back.
        inserted->index = list_.items.IndexToPosition(inserted->index);
        list_.items.Insert(inserted->index, item);
        inserted->isThere = true;
        list_.play.LeaveCommandBehind(inserted->index);
    }
    // False when the item came in last: with 5 entries before and index 5, 6 < 6 fails, as no
    // entry behind it has a new index.
    list_.items.ListChanged(item, inserted->index + 1 < list_.items.Count());
}

// As the current or the next item, if it is one of them now.
void ListEditor::TakeSlot(const Item& item, Inserted* inserted) {
    if (item->IsCommand()) return;
    const Item current = list_.play.EndedBehind();
    // An item that is open already becomes the beginning here. A closed one is left to
    // PrepareFirst.
    if (!current && inserted->state > eZS_Closed) BeginWith(item);
    const Item next = list_.items.Next();
    const bool nothingFollows = !next || next == current;    // what is there can't be opened, or is a command
    // It becomes the next one when the order of play comes to it behind the current item, or when
    // nothing else follows and it is one to play.
    if (!current || (list_.next.FindCued(current) != item && !(nothingFollows && list_.items.IsToPlay(item)))) return;
    inserted->unneeded = next;
    // An opening alone brings no frames of another object.
    inserted->isNextAndClosed = inserted->state <= (item->PlaysOtherObject() ? eZS_Stopped : eZS_Closed);
    list_.items.SetNext(item);
}

HRESULT ListEditor::ReplaceAll(const std::vector<Item>& items, History::Moment* replaced) {
    // Held over removal and insertion, so that calls of other threads don't come in while the list
    // is empty.
    ApiHold api(list_.locks, "ReplaceAll");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    *replaced = list_.history.Note(History::Replaced);
    const int32_t last = list_.items.Count() - 1;
    if (last >= 0) RemoveRange({0, last}, "[0.." + std::to_string(last) + "]", true);
    // These go in without being settled. PutIntoList counts down from the same kMany with
    // SettleReplacing and inserts the rest itself, so the two limits have to agree.
    const size_t count = std::min<size_t>(items.size(), kMany);
    for (size_t i = 0; i < count; ++i) {
        // -1 puts each one at the end, which keeps the order of `items`.
        Inserted inserted{-1};
        CallToTheEnd([&] {
            ListHold hold(list_.locks, LockMode::Write, "ReplaceAll");
            InsertEntry(items[i], &inserted);
            return S_OK;
        });
    }
    return S_OK;
}

// The second half of an insertion by ReplaceAll: the entry is there, but hasn't yet had its chance
// to become the current or the next one.
HRESULT ListEditor::SettleReplacing(const Item& item, int32_t* index) {
    Inserted inserted{-1};
    item->FileStateGet(&inserted.state, nullptr);
    const HRESULT hr = CallToTheEnd([&] {
        ApiHold api(list_.locks, "SettleReplacing");
        if (!api) return Z_E_LOCK_GIVEN_UP;
        // Looked up now, since other calls may have moved it after ReplaceAll.
        inserted.index = list_.items.IndexOf(item);
        if (inserted.index < 0) return S_FALSE;    // a client has removed it already
        ListHold hold(list_.locks, LockMode::Write, "SettleReplacing");
        TakeSlot(item, &inserted);
        return S_OK;
    });
    // With S_FALSE, too, `index` stays as it was and nothing is opened or told.
    if (hr != S_OK) return hr;
    if (index) *index = inserted.index;
    return CallToTheEnd([&] { return SettleItem(item, inserted); });
}

void ListEditor::PrepareFirst(const Item& item) {
    const bool isLate = list_.outlook.ReadinessOf(item) >= Readiness::Closed;
    // The start is made before the lock is taken. `started` lives until the method ends, and so
    // past BeginWith.
    const StartedItem started = isLate ? StartedItem() : list_.starter.StartOne(item, ItemStarter::From::WhereItIs);
    ApiHold api(list_.locks, "PlaylistAdd_I");
    // Meanwhile a client may have removed the item, or another may have become the beginning; then
    // this one doesn't.
    if (api && list_.items.IndexOf(item) >= 0 && !list_.play.EndedBehind()) BeginWith(item);
    if (isLate) list_.starter.InitCur(item);
}

// A command before the first item is what the list begins with.
void ListEditor::BeginWith(const Item& item) {
    const Item first = list_.items.At(0);
    // With a command at 0 and a film at 1, the command becomes current and the film next. Without
    // a command the next item isn't touched.
    list_.items.SetCurrent(first && first->IsCommand() ? first : item);
    if (list_.items.Current() != item) list_.items.SetNext(item);
    list_.play.MarkBeginning();
}

void ListEditor::UpdateCountStatistic() {
    ListHold hold(list_.locks, LockMode::Read, "UpdateCountStatistic");
    if (hold) list_.owner.Tree().Set("stat::playlist.items", list_.items.Count());
}

// ---- Removing ----

// Before the step that removes the current item: other clients' calls go on while what follows it opens.
void ListEditor::OpenBehind(const std::function<Range()>& findRemoved) {
    Item next;
    {
        ListHold hold(list_.locks, LockMode::Read, "OpenBehind");
        if (!hold) return;
        // Found under the lock here, and by the caller again in its own step, as positions may
        // change between the two.
        const Range removed = findRemoved();
        auto leaves = [&](const Item& item) {
            const int32_t index = list_.items.IndexOf(item);
            return index >= 0 && index >= removed.first && index <= removed.last;
        };
        next = list_.items.Current();
        const Item held = WithoutCommand(next);
        // When the current item is a command and the item that it holds stays, that one goes on,
        // and nothing has to be opened.
        const bool holdsOn = list_.items.IndexOf(held) >= 0 && !leaves(held);    // also without its command
        if (!leaves(next) || holdsOn) return;
        // With 2 and 3 removed from 0 to 4 and 2 current, this goes by way of 3 to 4. Count bounds
        // the steps, since a looped list could go round without end.
        for (int32_t left = list_.items.Count(); left > 0 && leaves(next); --left)
            next = list_.items.FindNextPlayable(next, list_.IsLoop());
        if (leaves(next)) return;
    }
    if (next) list_.standBy.OpenForList(next);
}

HRESULT ListEditor::PlaylistRemove(IZItem* item) {
    auto findIndex = [&] { return list_.items.IndexOf(list_.items.FindListItem(item)); };
    OpenBehind([&] { return Range{findIndex(), findIndex()}; });
    ApiHold api(list_.locks, "PlaylistRemove");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    if (list_.items.Count() == 0) return Z_E_EMPTY;
    // Found anew: while OpenBehind worked without this lock, the entry may have moved or gone.
    const int32_t index = findIndex();
    if (index < 0) return Z_E_NO_ENTRY;
    // The event gets the number of entries that remain: "4" when there were five.
    RemoveRange({index, index}, std::to_string(list_.items.Count() - 1));
    return S_OK;
}

ListEditor::Range ListEditor::FindRange(int32_t index, int32_t extraCount) const {
    // A negative index counts from the end: of 5 entries, -1 is 4. The 64 bits keep extreme
    // arguments from overflowing the sums below.
    const int64_t count = list_.items.Count(), start = index >= 0 ? index : count + index;
    if (index == 0 && extraCount < 0) return {0, list_.items.Count() - 1};
    // A negative extraCount reaches towards the front: of 5 entries, 3 with -2 gives 1..3, and 3
    // with 5 gives 3..4. An index behind the end comes to the last entry.
    const int64_t last = std::min<int64_t>(start + std::max(extraCount, 0), count - 1);
    // std::clamp needs an upper bound that isn't below the lower one, hence the max. A negative
    // `last` stays in the result: -7 of 5 gives 0..-2, by which PlaylistRemoveByIndex knows that
    // there is nothing to remove.
    const int64_t first = std::clamp<int64_t>(start + std::min(extraCount, 0), 0, std::max<int64_t>(last, 0));
    return {static_cast<int32_t>(first), static_cast<int32_t>(last)};
}

HRESULT ListEditor::PlaylistRemoveByIndex(int32_t index, int32_t extraCount) {
    OpenBehind([&] { return FindRange(index, extraCount); });
    ApiHold api(list_.locks, "PlaylistRemoveByIndex");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    const bool all = index == 0 && extraCount < 0;
    if (list_.items.Count() == 0) return all ? S_FALSE : Z_E_EMPTY;
    const Range removed = FindRange(index, extraCount);
    if (removed.last < 0) return S_FALSE;
    RemoveRange(removed, "[" + std::to_string(removed.first) + ".." + std::to_string(removed.last) + "]");
    return S_OK;
}

void ListEditor::RemoveDistant() {
    for (;;) {    // as many stay from the current one on
        ApiHold api(list_.locks, "RemoveDistant");
        if (!api) return;
        // Read anew in each round, as the lock is given back in between and other calls may change
        // the list.
        const int32_t count = list_.items.Count(), current = std::max(list_.items.IndexOf(list_.items.Current()), 0);
        const Item next = list_.items.Next();
        const bool goesRound = next && list_.items.IndexOf(next) < current;
        // At most kMany from the end, and none within kMany of the current one. If kMany were 100,
        // with 350 entries and 20 current, the rounds would take 250..349, 150..249 and 120..149.
        Range distant{std::max(count - kMany, current + kMany), count - 1};
        // Once the back is done, the front goes in blocks, unless the next item lies there because
        // the list goes round.
        if (distant.first > distant.last && current >= kMany && !goesRound) distant = {0, kMany - 1};
        if (distant.first > distant.last) return;
        RemoveRange(distant, "[" + std::to_string(distant.first) + ".." + std::to_string(distant.last) + "]", true);
    }
}

// Needs the caller's ApiHold and a range of at least one entry that lies within the list.
void ListEditor::RemoveRange(const Range& range, std::string_view eventParam, bool isReplaced) {
    Removed removed;
    removed.isReplaced = isReplaced;
    removed.items.reserve(
        static_cast<size_t>(range.last - range.first + 1));    // the rest needs no memory to begin with
    const Item current = list_.items.Current();
    {
        ListHold hold(list_.locks, LockMode::Write, "PlaylistRemove");
        // Those behind move up, so the same index is removed each time: for 2..4, three times 2.
        for (int32_t i = range.first; i <= range.last; ++i) Remove(range.first, &removed);
        list_.items.ListChanged(nullptr, true);
    }
    // The write lock is given back by now, so a handler can change the list. The removed items are
    // closed last, when the list has gone on or ended.
    TellRemoved(&removed, eventParam);
    PlayWithout(&removed, current);
    CloseRemoved(removed);
}

// A handler may remove what was to play next, too, or send the list elsewhere.
void ListEditor::TellRemoved(Removed* removed, std::string_view eventParam) {
    Item& next = removed->slots.newCurrent;
    // The neighbour that the list passes before `next`: one below it when playing forwards, one
    // above it backwards.
    const int32_t before = list_.items.IndexOf(next) + (list_.owner.PlaybackRate() < 0 ? 1 : -1);
    // Remembered before the event: should a handler remove `next`, its successor is sought behind
    // these.
    const std::vector<Item> entries = next ? list_.items.EntriesUpTo(before) : std::vector<Item>();
    const auto hasMoved = list_.breaks.WatchMoves();
    const History::Moment begin = History::Now();
    list_.owner.FireListEvent(list_.document.Name(), "playlist_remove", eventParam, removed->items[0]->Identity());
    removed->startsAnew = removed->stops && list_.IsPlaying() && list_.history.Has(History::Ordered, begin);
    if (!next) return;
    // The list has been sent elsewhere meanwhile, and that goes before the choice made here.
    if (hasMoved()) {
        next = nullptr;
    } else if (list_.items.IndexOf(next) < 0) {
        next = list_.items.FindPlayableBehind(entries, list_.IsLoop());
        if (!next) EndWithout(removed);
    }
}

// Turns a removal after which the list was to go on into its end, when the successor is gone or
// can't be started.
void ListEditor::EndWithout(Removed* removed) {
    list_.items.SetCurrent(nullptr);
    list_.play.Lose(removed->items[0], list_.items.LastOfPass(), true);
    removed->stops = true;
}

void ListEditor::Remove(int32_t index, Removed* removed) {
    // Both are read while the entry is still there, since ItemMapUpdate takes it out.
    const Item item = list_.items.At(index), before = list_.items.Before(index);
    removed->items.push_back(item);
    list_.play.LeaveCommand(item);
    list_.items.ItemMapUpdate(index, list_.IsLoop(), &removed->slots);
    list_.play.Lose(item, before, removed->slots.ended);
    removed->stops = removed->slots.ended;

    const Item current = list_.items.Current();
    // Goes on only for a current command whose held item has just left. Alone in the list, it has
    // nothing to continue with.
    if (!current || current == item || WithoutCommand(current) != item) return;
    if (list_.items.Count() <= 1)
        removed->stops = true;
    else
        removed->restarts = true;
}

void ListEditor::PlayWithout(Removed* removed, const Item& wasCurrent) {
    const Item next = removed->slots.newCurrent;
    if (next) list_.play.ForgetPendingNext();    // it has come already
    const bool moves = next && !removed->stops && !list_.next.IsLeaving(wasCurrent);
    // A start that fails sets `stops` in EndWithout, so the list is then ended below instead of
    // preparing a next item.
    if (moves && FAILED(list_.next.ScheduleWaitStart(next, {.seconds = -1, .inTurn = true}))) EndWithout(removed);
    // A command has lost the item that it paused, and so the pause is over.
    if (removed->restarts && !removed->stops && !list_.play.Awaits(next)) list_.play.SetPlayState_I(-1);
    if (!removed->stops) {
        list_.starter.InitNext(removed->slots.newNext);
        list_.PrepareRepeat();
        return;
    }
    list_.play.AwaitStart(nullptr);            // or the list would go on, with its first item
    list_.owner.Output().TimedStopSet_I(0);    // it belongs to what has ended
    // This and HasEnded are asked before the end is noted, or they would already see this one.
    const bool hasPlayed = list_.history.HasPlayed();
    const bool isToldTwice = !removed->isReplaced && !list_.history.HasEnded();    // clients count on both
    list_.history.Note(History::Ended);
    const bool hasLeft = wasCurrent && (!list_.items.Current() || removed->startsAnew);
    if (hasLeft) list_.play.PassEndUp();
    if (list_.IsPlaying()) EndSender(list_.owner.Output());    // as at any end of the list
    const Item background = list_.items.Background();
    const bool hasStopped = background && list_.switcher.IsOnAir(background);    // then nothing changes there
    if (!hasStopped) list_.play.PlaylistStop(hasLeft && list_.IsPlaying() ? wasCurrent : Item());
    // Behind the stop: a handler may start what comes next.
    if (isToldTwice || hasPlayed) list_.FireEvent("EOL");
    // A handler of the first event may have started the list, and then the end that the second
    // would tell of is over.
    if (isToldTwice && !list_.IsPlaying()) list_.FireEvent("EOL");
    // The stop above may also have ended what a handler of the removal had started, so it is set
    // playing again.
    if (removed->startsAnew && !list_.IsPlaying()) list_.play.SetPlayState_I(-1);
}

void ListEditor::CloseRemoved(const Removed& removed) {
    for (const Item& item : removed.items) {
        // Its frame may be waiting for the object that plays this list, and the closing for that frame.
        if (!IsCurrentItem(list_.items.Current(), ActiveForm(item)->Identity())) list_.switcher.Drop(item);
        list_.closer.Deactivate(item, true);
    }
    list_.closer.Deactivate(removed.slots.old);
    list_.breaks.Prepare();
    list_.play.EndVainWait();
    UpdateCountStatistic();
    list_.outer.TellChange();
}

// ---- Order and background ----

HRESULT ListEditor::PlaylistReorder(int32_t index, int32_t move) {
    ApiHold api(list_.locks, "PlaylistReorder");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    Item replaced, next;
    {
        ListHold hold(list_.locks, LockMode::Write, "PlaylistReorder");
        const int64_t last = list_.items.Count() - 1;
        if (last < 0) return S_FALSE;
        // Both positions are brought into the list: of 5 entries, -1 is 4, and 4 moved by -10
        // comes to 0.
        const auto from = static_cast<int32_t>(std::clamp<int64_t>(index < 0 ? last + 1 + index : index, 0, last));
        const auto to = static_cast<int32_t>(std::clamp<int64_t>(int64_t{from} + move, 0, last));
        if (from == to) return S_FALSE;

        list_.play.LeaveCommand(list_.items.At(from));
        Item current = list_.items.Current();
        const int32_t currentIndex = list_.items.IndexOf(current);
        list_.items.Move(from, to);
        list_.play.LeaveCommandBehind(to);
        list_.items.ListChanged(nullptr, list_.items.IndexOf(current) != currentIndex);
        current = list_.items.Current();
        next = list_.next.FindCued(current);
        // Where the current item would follow itself, the next place stays empty.
        if (next == current) next = nullptr;
        replaced = list_.items.Next();
        list_.items.SetNext(next);
    }
    // Outside of the write lock, and only when the move has changed what follows.
    if (next != replaced) {
        list_.starter.InitNext(next);
        list_.closer.Deactivate(replaced);
    }
    list_.play.ReviewBeginning();
    list_.play.EndVainWait();    // of an automatic item that has lost the one before it
    list_.outer.TellChange();
    return S_OK;
}

HRESULT ListEditor::PlaylistBackgroundSet(const ItemOrder& order) {
    const std::string path = ToUtf8(order.path);
    if (path.empty() && !order.object) return SetBackground(nullptr, {});
    IUnknown* const list = list_.owner.Identity();
    const Addition addition(ObjectToShare(order, Opening::Playing), list);
    if (addition.ClosesRing() || IsNameOf(list, order.path, order.params)) return E_INVALIDARG;
    Item item;
    if (HRESULT hr = CreateItemObject(order, Opening::Playing, nullptr, &item); FAILED(hr)) return hr;
    // An order by object may have no path, so the option gets the item's.
    return SetBackground(item, path.empty() ? ToUtf8(item->Path()) : path);
}

HRESULT ListEditor::SetBackground(const Item& item, const std::string& path) {
    // Before the lock is taken, so that other calls don't wait for the reading.
    if (item) item->ReadThroughPictures();
    ApiHold api(list_.locks, "PlaylistBackgroundSet");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    const Item old = list_.items.Background();
    // A stopped list shows its background, so the change is seen at once; in another state it is
    // only stored.
    const bool isShown = list_.owner.ListState() == eZS_Stopped;
    list_.items.SetBackground(item);
    if (isShown) list_.switcher.SwitchWithTransition(old, item, SwitchMode::Onward);
    if (isShown) list_.conductor.Watch();
    WriteOption(list_.owner.Tree(), list_options::kBackground, WholePath(path), "object");
    list_.locks.WhenFree([this, old, isDark = !item && isShown] {
        // A film that has just started may still fade in from it.
        auto close = list_.UnlessGone([this, old] { list_.closer.CloseItem(old); });
        TransitionSlot& slot = list_.owner.Output().Transition();
        // When AfterTransitionFrom returns true, it has taken over `close` for the end of the
        // transition; otherwise the old one is closed here.
        if (!old || !slot.AfterTransitionFrom(old->InnerObject().Get(), close)) close();
        if (isDark) list_.owner.Output().StopOutputThread();
    });
    return S_OK;
}

// ---- Closing ----

void ListEditor::PlaylistClose(bool keepItems, bool pluginsLeave) {
    ApiHold api(list_.locks, "PlaylistClose");
    if (!api) return;    // another thread closes it, and waits for this one
    const Item current = list_.items.Current(), background = list_.items.Background();
    const bool showsBackground = list_.owner.ListState() == eZS_Stopped;
    // What leaves with a transition: the current item while playing, the background while stopped,
    // and in another state nothing.
    const Item onAir = list_.IsPlaying() ? current : showsBackground ? background : Item();
    // The copy holds the items until they are closed below, also when Clear has emptied the list.
    // The background and a current item that is no longer among the entries are added, as they
    // need closing too.
    std::vector<Item> items = list_.items.Items();
    items.push_back(background);
    if (list_.items.IndexOf(current) < 0) items.push_back(current);
    list_.play.ForgetPendingNext();
    if (list_.owner.ListState() > eZS_Closed) list_.owner.SetListState(eZS_Closed);    // nothing moves it on now
    list_.play.AwaitStart(nullptr);
    if (!keepItems) list_.history.Note(History::Left);
    list_.switcher.SwitchWithTransition(onAir, nullptr, SwitchMode::Onward);
    for (const Item& silent : {background, current})
        if (silent && silent != onAir) list_.switcher.Drop(silent);
    if (!keepItems) {
        ListHold hold(list_.locks, LockMode::Write, "PlaylistClose");
        list_.items.Clear();
    }
    list_.breaks.Prepare();
    // Inside the step: the next start must find them closed.
    for (const Item& item : items) {
        // The background or the current item may be null in this list, hence the check.
        if (item && pluginsLeave) EndLateOpenings(item->Identity());    // of its new breaks
        keepItems ? list_.closer.RestItem(item, pluginsLeave) : list_.closer.CloseItem(item, true);
    }
    list_.owner.Output().PackerCurrentSourceSet_I(0, nullptr, nullptr, nullptr);
    if (!keepItems) UpdateCountStatistic();
}

}    // namespace nolvaret
