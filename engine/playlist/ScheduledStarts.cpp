#include "playlist/ScheduledStarts.h"

#include <algorithm>
#include <cstdlib>
#include <future>
#include <optional>

#include "foundation/DateTime.h"
#include "foundation/RefTime.h"
#include "playlist/ListRules.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {
namespace {

using Item = ItemList::Item;

constexpr std::chrono::milliseconds kStartAgain{40}, kHealthyDisk{200};
constexpr int64_t kNear = kDay / 2;

// Of two start times, one of which was the last to come. One may have a date and the other not. In an hour that comes
// twice the first one is meant, unless a client says otherwise.
bool MeanSameMoment(const ItemStartTime::Value& a, const ItemStartTime::Value& b, int64_t now) {
    if (a.isSecond.value_or(false) != b.isSecond.value_or(false)) return false;
    if (a.time == b.time) return true;
    const auto [ofDay, other] = std::minmax(a.time, b.time);
    const bool isOfDay = other < 2 * kDay;    // 24:30 is half past midnight
    return ofDay < 2 * kDay && (other - ofDay) % kDay == 0 && (isOfDay || std::abs(other - now) < kNear);
}

// The item itself, whatever the times inside it are.
bool HasTime(const Item& item, const ItemStartTime::Value& start, int64_t now, bool mayFollow = false) {
    const bool counts = item->Times().leads || (mayFollow && item->Times().follows);
    return counts && MeanSameMoment(item->StartTime().Get(), start, now);
}

// Only the list's own parts make entries.
Item EntryItem(IZItem* item) { return static_cast<CCoZItem*>(item); }

// A nested list with nothing to show, or only with commands, has none.
bool HasFilm(const Item& item) {
    const NestedList nested(item);
    if (!nested) return true;
    ListHold hold(nested->locks, LockMode::Read, "HasFilm");
    return !hold || std::ranges::any_of(nested->items.Items(), [](const Item& entry) {
        return !entry->IsCommand() && !entry->IsSkipped() && HasFilm(entry);
    });
}

// Keeps an item open. When this is destroyed, on any thread, the list closes the item unless it needs it by then.
class Preparation {
public:
    Preparation(PlaylistParts& list, const Item& item)
        : list_(list), owner_(QueryFor<IZLink_I>(list.owner.Identity())), item_(item), record_(item->Record()) {
        ++record_->startsSoon;
    }
    ~Preparation() {
        --record_->startsSoon;
        const Item standIn = started_.Get();
        started_ = {};
        const auto alive = ComPtr<IUnknown>::Attach(owner_->LinkedObject_I());
        for (const Item& item : {item_, standIn})
            if (alive) list_.closer.DeactivateLater(item);
    }

    void Open() {
        if (record_->opening.Get().turn != turn_) return;    // that has come by now
        bool isBreak;
        {
            ListHold hold(list_.locks, LockMode::Read, "PrepareTask");
            if (!hold) return;
            isBreak = list_.items.IndexOf(item_) < 0;
        }
        started_ = isBreak ? list_.starter.PrepareBreak(item_) : list_.starter.Prepare(item_);
    }

private:
    PlaylistParts& list_;
    const ComPtr<IZLink_I> owner_;
    const Item item_;
    const std::shared_ptr<ObjectRecord> record_;
    const uint64_t turn_ = record_->opening.Get().turn;
    StartedItem started_;
};

}    // namespace

StartTime ScheduledStarts::OfTask(const Item& task) {
    const ItemStartTime::Value start = task->StartTime().Get();
    return {.time = start.time, .rests = start.type != eZST_Specified, .isSecond = start.isSecond};
}

void ScheduledStarts::AddTask(const Item& task) {
    task->SetTargetDefault(true);
    list_.scheduler.SchedulerAddEntry(task.Get(), OfTask(task));
}

// An automatic entry belongs to the run of the list that began with its leader, the item that it counts from. While
// that goes on the list comes to it in its order, perhaps late: a cut would cost the rest of what plays, and the
// entries between them. Once the list has gone elsewhere, it does nothing. So the clock starts it only where the list
// waits for it or was stopped in that run, and where nothing else has come since its leader didn't.
bool ScheduledStarts::LeaveToList(const Item& item) const {
    if (item->StartTime().Get().type != eZST_Auto) return false;
    ApiHold api(list_.locks, "LeaveToList");    // between two steps it is clear whether the list goes on
    if (!api || list_.play.HasAwaited(item) || NestedList::IsAwaitedToBegin(list_)) return false;
    const Item leader = list_.items.LeaderOf(item);
    const std::optional<ScheduleEntry> start = list_.scheduler.Find(leader.Get());
    const bool hasCome = start && start->runCount > 0;    // else the list still comes to it in its turn
    const bool isInRun = list_.items.LeaderOf(list_.items.Current()) == leader && !NestedList::IsLeft(list_);
    if (hasCome && !isInRun ? list_.play.HasStayedSince(leader) : !GoesOn()) return false;
    if (item->IsCommand()) list_.scheduler.LeaveRun(item.Get());
    return true;
}

// This list, or one around it.
bool ScheduledStarts::GoesOn() const {
    if (list_.IsPlaying() || list_.owner.Output().HasTimedStop_I() || list_.history.IsHalted()) return true;
    const NestedList outer = NestedList::Around(list_);
    return outer && outer->scheduledStarts.GoesOn();
}

// The first one from there on with that start time, which may be inside a nested list.
Item ScheduledStarts::FindOfTime(const ItemStartTime::Value& start, int32_t from, bool mayFollow) const {
    ListHold hold(list_.locks, LockMode::Read, "FindOfTime");
    if (!hold || from < 0 || from >= list_.items.Count()) return nullptr;
    const std::vector<Item>& items = list_.items.Items();
    const auto found = std::find_if(items.begin() + from, items.end(),
                                    [&](const Item& item) { return IsOfTime(item, start, mayFollow); });
    return found != items.end() ? *found : nullptr;
}

bool ScheduledStarts::IsOfTime(const Item& item, const ItemStartTime::Value& start, bool mayFollow) const {
    if (!item || item->IsCommand() || !list_.items.IsToPlay(item)) return false;
    if (HasTime(item, start, list_.scheduler.Time(), mayFollow)) return HasFilm(item);
    const NestedList nested(item);
    return nested && nested->scheduledStarts.FindOfTime(start, 0, mayFollow);
}

Item ScheduledStarts::FindNextOfTime(const ItemStartTime::Value& start, int64_t moment, bool wrap, bool ahead) {
    ListHold hold(list_.locks, LockMode::Read, "FindNextOfTime");
    if (!hold) return nullptr;
    const Place place = ahead ? FindPlace(moment) : PlaceAt(moment);
    Item item = list_.items.At(place.index);
    if (!item) return FindOfTime(start, 0);    // it has gone since
    const NestedList nested(place.hasBegun && !HasTime(item, start, list_.scheduler.Time()) ? item : Item());
    const bool comesInside =
        nested && nested->scheduledStarts.FindNextOfTime(start, moment, nested->next.Repeats(), ahead);
    if (place.hasBegun && !comesInside) item = list_.items.FindNextPlayable(item, wrap);
    for (int32_t left = list_.items.Count(); item && left > 0; --left) {
        if (IsOfTime(item, start)) return item;
        item = list_.items.FindNextPlayable(item, wrap);
    }
    return nullptr;
}

bool ScheduledStarts::HasStartBetween(int64_t moment, int64_t until) const {
    ListHold hold(list_.locks, LockMode::Read, "HasStartBetween");
    if (!hold) return false;
    return std::ranges::any_of(list_.items.Items(), [&](const Item& item) {
        if (item->IsCommand() || !list_.items.IsToPlay(item)) return false;
        const int64_t start = item->Times().leads ? list_.scheduler.StartMoment(item.Get()) : kNoTime;
        const NestedList nested(item);
        return (start > moment && start <= until) || (nested && nested->scheduledStarts.HasStartBetween(moment, until));
    });
}

// The others of that time ask when the first one may already play.
ScheduledStarts::Place ScheduledStarts::PlaceAt(int64_t moment) {
    const Place now = FindPlace(moment);
    Hold hold(lock_);
    if (std::exchange(placeThen_.moment, moment) != moment) placeThen_ = now;
    return placeThen_;
}

// An item that has begun ahead of its time begins again then.
ScheduledStarts::Place ScheduledStarts::FindPlace(int64_t moment) const {
    if (const int32_t awaited = list_.items.IndexOf(list_.play.FindAwaited()); awaited >= 0) return {moment, awaited};
    const bool plays = list_.IsPlaying() && !list_.WaitsForItsTurn();
    const Item item = plays ? list_.items.Current() : list_.play.FindFirst();
    const int32_t index = list_.items.IndexOf(item);
    if (index < 0) return {moment};
    return {moment, index, (plays || item->PlayPosition() > 0) && !item->StartTime().HasBegunAheadOf(moment)};
}

// The item there can't play: the next one of that time does, also inside this list or around it. Without a lock.
void ScheduledStarts::LeaveTimeToNext(const ItemStartTime::Value& start, int32_t index) {
    if (const Item next = FindOfTime(start, index + 1, true)) {
        const NestedList nested(next);
        const ItemStartTime::Value its = next->StartTime().Get();
        const bool isItself = HasTime(next, start, list_.scheduler.Time(), true);
        if (isItself && next->Times().leads)
            Play({next, {.kind = StartTime::Item, .time = its.time, .isSecond = its.isSecond}});
        else if (isItself)
            Play({next, {.kind = StartTime::Follower, .time = its.time}});
        else if (nested)
            nested->scheduledStarts.LeaveTimeToNext(start, -1);
    } else if (const NestedList outer = NestedList::Around(list_)) {
        int32_t place = -1;
        {
            ListHold hold(outer->locks, LockMode::Read, "LeaveTimeToNext");
            if (!hold) return;
            place = outer->items.IndexOf(outer->items.FindListItem(list_.owner.Identity()));
        }
        if (place >= 0) outer->scheduledStarts.LeaveTimeToNext(start, place);
    }
}

// It is no part of what plays, in this list or one around it.
bool ScheduledStarts::IsLeftOut(const Item& item) const {
    return !list_.items.IsToPlay(item) || !HasFilm(item) || NestedList::IsSkipped(list_, item->IsCommand());
}

bool ScheduledStarts::WillPlay(const ScheduleEntry& entry) const {
    if (entry.start.kind == StartTime::Break)    // of the item on air, unless that is over
        return list_.IsPlaying() && (!list_.play.Waits() || list_.play.Awaits(list_.items.Current()));
    const bool isEntry = entry.start.kind == StartTime::Item || entry.start.kind == StartTime::Follower;
    return !isEntry || !IsLeftOut(EntryItem(entry.item.Get()));
}

IUnknown* ScheduledStarts::Identity() { return list_.owner.Identity(); }

std::vector<BreakList::Entry> ScheduledStarts::FindBreaksOfItsTime(const Item& item) const {
    const ItemStartTime::Value start = item->StartTime().Get();
    const int64_t now = list_.scheduler.Time();
    std::vector<BreakList::Entry> breaks = item->Breaks().Entries();
    std::erase_if(breaks, [&](const BreakList::Entry& entry) {
        return !entry.hasClockTime || !MeanSameMoment(entry.item->StartTime().Get(), start, now);
    });
    return breaks;
}

// The schedule has them only while the item is on air, and would miss those that come with it.
void ScheduledStarts::MakeBreaksDue(const Item& item) {
    for (const BreakList::Entry& due : FindBreaksOfItsTime(item))
        if (list_.scheduler.TakeRun(due.item.Get())) item->Breaks().MakeDue(due.item);
}

void ScheduledStarts::TakeStart(const Item& item) {
    if (!item->Times().leads || !list_.scheduler.IsDue(item.Get())) return;
    list_.scheduler.TakeRun(item.Get());
    MakeBreaksDue(item);
}

std::shared_ptr<void> ScheduledStarts::PrepareTask(IZItem* entry) {
    const Item item = EntryItem(entry);
    if (item->IsCommand() || item->Times().leadsInside) return nullptr;
    const bool forward = list_.owner.PlaybackRate() > 0;
    const Item first = item->Breaks().FindNextBreak(forward, BreakList::Search::AtStart);
    auto preparations = std::make_shared<std::vector<std::shared_ptr<Preparation>>>();
    std::vector<Item> coming{item, first};
    for (const BreakList::Entry& entry : FindBreaksOfItsTime(item)) coming.push_back(entry.item);
    for (const Item& needed : coming) {
        if (!needed || needed->IsCommand()) continue;
        preparations->push_back(std::make_shared<Preparation>(list_, needed));
        list_.Later({}, [preparation = preparations->back()] { preparation->Open(); });
    }
    return preparations;
}

HRESULT ScheduledStarts::SchedulerPosSet_I(IZItem* entry, const StartTime& due) {
    const Item item = EntryItem(entry);
    const StartTime::Kind kind = due.kind;
    const Start start{item, due};
    if (kind == StartTime::Inside || start.HasMoved()) return S_OK;
    const bool isEntry = kind == StartTime::Item || kind == StartTime::Follower;
    if (isEntry && (IsLeftOut(item) || list_.play.TakeBegun(item))) {
        list_.play.EndVainWait();    // for it, or for the next one of its time
        return S_OK;
    }
    if (kind == StartTime::Follower) {
        // A client's time comes first, and a film that is missing then leaves it to the next one.
        const Item first = FindOfTime(item->StartTime().Get(), 0);
        const bool isBehind = first && list_.items.IndexOf(first) < list_.items.IndexOf(item);
        if (LeaveToList(item) || (isBehind && !(item->IsCommand() && list_.next.IsMissing(first)))) return S_OK;
    }
    if (kind != StartTime::Break && item->IsCommand()) {
        if (!list_.play.Awaits(item)) {
            const HRESULT hr = item->ItemCommandExecute(Identity());
            if (NestedList::IsAwaitedToBegin(list_)) list_.outer.TellChange();    // which may go on now
            return hr;
        }
        // A list that waits for it executes it as it goes on there, once what it leads to is open.
        list_.scheduler.LeaveRun(item.Get());
    }
    // What it begins with is later: the list waits there, unless it does so already.
    if (isEntry && item->IsPlaylistItem() && list_.next.IsEarly(item)) {
        const bool isThere = item == list_.items.Current() || list_.play.HasAwaited(item);
        if (kind == StartTime::Follower || isThere || !list_.IsPlaying()) return S_OK;
    }
    const bool isFilm = (kind == StartTime::Item || kind == StartTime::Break) && !item->IsCommand();
    if (isFilm && IsPassedOver(item, kind)) {
        list_.scheduler.LeaveTurn(item.Get());
        return S_OK;
    }
    return Play(start);
}

// When several times have come since the schedule was looked at, as while the process stood still, the last one counts.
// Of the items that share it one starts, and the others follow in order.
bool ScheduledStarts::IsPassedOver(const Item& item, StartTime::Kind kind) {
    const std::optional<ScheduleEntry> run = list_.scheduler.Find(item.Get());
    const int64_t moment = run ? run->last : kNoTime;
    if (run && NestedList::HasLaterStart(list_, moment, run->ranAt)) return true;
    if (kind == StartTime::Break) return false;
    const ItemStartTime::Value time = item->StartTime().Get();
    const Item first = FindNextOfTime(time, moment);
    return (first && first != item) || NestedList::IsBehindOther(list_, time, moment);
}

// An automatic time moves with others.
bool ScheduledStarts::Start::HasMoved() const {
    const ItemStartTime::Value now = item->StartTime().Get();
    if (due.kind == StartTime::Follower) return now.type != eZST_Auto;
    return now.type != eZST_Specified || now.time != due.time || now.isSecond != due.isSecond;
}

HRESULT ScheduledStarts::Play(Start start) {
    const Item item = start.item;
    const StartTime::Kind kind = start.due.kind;
    if (list_.starter.IsOnItsWay(item, start.turn)) {
        if (!start.request && kind != StartTime::Break) start.request = list_.standBy.EndWaits();
        const auto preparation = std::make_shared<Preparation>(list_, item);
        list_.Later(kStartAgain, [this, preparation, start] {
            if (!start.request || list_.standBy.IsLatest(start.request)) Play(start);
        });
        return S_OK;
    }
    const bool isClosed = item->IsCommand()
                              ? list_.outlook.MustOpen(item)    // what it leads to
                              : IsClosed(list_.outlook.ReadinessOf(item)) || list_.ports.AwaitsPort(item) ||
                                    list_.outlook.MustOpenFirstBreak(item, true);
    return kind != StartTime::Break && isClosed ? OpenAndPlay(start) : PlayOpen(start);
}

// On the pool, so that a slow disk holds up no other entry. On a healthy one what is due together keeps its order.
HRESULT ScheduledStarts::OpenAndPlay(const Start& start) {
    const auto played = std::make_shared<std::promise<void>>();
    list_.Later({}, [this, start, played] {
        const StandBy::Move move(list_.standBy);    // what is on air may end meanwhile
        if (SUCCEEDED(list_.position.OpenTarget(start.item->Identity(), -1, 0, ListPosition::Reason::Time)))
            PlayOpen(start);
        played->set_value();
    });
    played->get_future().wait_for(kHealthyDisk);
    return S_OK;
}

HRESULT ScheduledStarts::PlayOpen(const Start& start) {
    const Item item = start.item;
    const StartTime::Kind kind = start.due.kind;
    if (kind != StartTime::Break && IsLeftOut(item)) return S_OK;    // since it was due
    std::optional<NestedList::OwnPlace> place;
    if (kind != StartTime::Break && !item->IsCommand()) place.emplace(list_);
    ApiHold api(list_.locks, "SchedulerPosSet_I");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    // Also while this waited for the step before it.
    if (start.HasMoved() || (kind != StartTime::Break && !list_.items.IsToPlay(item))) return S_OK;
    if (kind == StartTime::Break) return list_.breaks.PlayByClock(item);
    if (list_.items.IndexOf(item) < 0) return Z_E_INDEX;
    if (list_.play.TakeBegun(item)) return S_OK;    // by a start that came first
    if (item->IsCommand()) {                        // the list may have gone on since, with it or without it
        if (!list_.scheduler.TakeRun(item.Get())) return S_OK;
        return list_.play.Awaits(item) ? list_.play.GoOnWithCommand(item) : item->ItemCommandExecute(Identity());
    }
    // Another item in its place would cost what plays, and all between them. Off air it may have a later time.
    const bool isOnAir = list_.IsPlaying() || NestedList::Around(list_);
    const bool mustBeThere = isOnAir || list_.next.IsEarly(list_.outlook.FindStandIn(item));
    if (mustBeThere && !list_.play.HasAwaited(item) && !list_.starter.IsThere(item)) {
        const int32_t index = list_.items.IndexOf(item);
        if (NestedList::IsAwaitedToBegin(list_) && item == list_.play.FindFirst()) {
            ItemOpening& opening = item->Record()->opening;
            opening.MarkReported(opening.Get().turn);    // or the start that follows tells it again
            list_.outer.TellChange();                    // the list around this one goes on with what follows here
            return S_OK;
        }
        if (kind != StartTime::Break)
            list_.Later({}, [this, item, time = item->StartTime().Get(), index] {
                list_.lengths.CountAsMissing(item);    // first: an automatic start behind it may have no time before
                LeaveTimeToNext(time, index);
            });
        return E_FAIL;
    }
    list_.standBy.EndWaits();    // one that is still late has lost its time
    if (item->IsPlaylistItem() && list_.IsPlaying() && list_.next.IsEarly(item)) {
        const HRESULT hr = list_.next.ScheduleWaitStart(item, {.inTurn = true});
        if (hr == PLAYLIST_S_WAITS) list_.next.SettleNext(nullptr);    // or it would be opened at that time
        return hr;
    }
    // With its transition and with news for it, if its turn came before its time.
    const int64_t in = list_.items.Duration() - list_.items.PassLength() - item->ListOffset();
    const bool isBefore = in > 0 && list_.owner.PlaybackRate() > 0;
    const double begin = list_.play.IsInTurn(item) ? -1 : isBefore ? ToSeconds(in) : 0;
    if (!list_.IsPlaying() || item != list_.items.Current()) MakeBreaksDue(item);
    const History::Moment before = History::Now();
    const HRESULT hr = list_.position.PlaylistPosSet_I(item->Identity(), begin, ListPosition::Reason::Time);
    const Item current = list_.items.Current();    // another one when the item can't be opened
    if (current != item) item->Breaks().EndPass();
    if (FAILED(hr) && current != item) return list_.play.Awaits(item) ? list_.play.EndWait() : hr;
    if (current != item && list_.play.FindAwaited()) return S_OK;    // that one has a later time
    // A list that waits on the item must go on all the same.
    if (!current) return PLAYLIST_E_NO_CURRENT;
    place->Keep();
    if (!list_.history.Has(History::Ordered, before))
        return QueryFor<IZContainer_I>(Identity())->ItemPlay_I(current->Identity(), true);
    // A command at its very start has paused or stopped this list: only those around it start.
    list_.locks.WhenFree([this] {
        if (const NestedList outer = NestedList::Around(list_))
            QueryFor<IZContainer_I>(outer->owner.Identity())->ItemPlay_I(Identity(), true);
    });
    return S_OK;
}

}    // namespace nolvaret
