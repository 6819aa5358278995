#include "playlist/NextItem.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <utility>

#include "exchange/SenderEnd.h"
#include "fileobject/PlayRangeEnd.h"
#include "playlist/ListOptions.h"
#include "playlist/ListRules.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

// Where an item begins, and the break that plays first there.
struct NextItem::Begin {
    BreakList::PlayPoint point;
    Item first;

    double InMedia(const Item& item, Where where) const {
        return where.Start() < 0 || point.isStart ? -1 : ToSeconds(item->Range().in + point.inItem);
    }
};

// From an item that has ended until the next one is on air.
class NextItem::Passage {
public:
    Passage(NextItem& next, const Item& ended, const Item& coming) : next_(next) {
        next_.comingItem_ = coming;
        next_.endedItem_ = ended;
    }
    ~Passage() { next_.endedItem_ = next_.comingItem_ = nullptr; }

    Passage(const Passage&) = delete;
    Passage& operator=(const Passage&) = delete;

private:
    NextItem& next_;
};

class NextItem::CommandScope {
public:
    CommandScope(Command& now, Command next) : now_(now), outer_(std::exchange(now, std::move(next))) {}
    ~CommandScope() { now_ = outer_; }

    CommandScope(const CommandScope&) = delete;
    CommandScope& operator=(const CommandScope&) = delete;

private:
    Command& now_;
    const Command outer_;
};

// ---- The end of an item ----

void NextItem::FireEndOfFile(IUnknown* source) {
    BStr name;
    if (auto file = QueryFor<IZFile>(source))
        file->FileNameGet(name.Put());
    else if (auto object = QueryFor<IZObject>(source))
        object->ObjectNameGet(name.Put());
    list_.owner.FireListEvent(name.Utf8(), "EOF", {}, source);
}

HRESULT NextItem::TakeEnd(IUnknown* source, bool endList, const Stretch& played) {
    if (!list_.PlaylistContainsItem(source)) return Z_E_INDEX;
    const Item owner = list_.items.Current(), ended = list_.GetPlayingOrBackground();
    if (!ended) return Z_E_INDEX;
    if (list_.play.Awaits(owner) && owner->IsPlaylistItem()) return ReenterAwaited(owner);
    // Some films tell only now how long they are.
    const int64_t duration = ended->GetItemPlayDuration();
    ended->UpdateRange();
    if (ended->GetItemPlayDuration() != duration)
        QueryFor<IZContainer_I>(list_.owner.Identity())->ItemChanged_I(ended->Identity());
    if (!endList && ended == owner && list_.breaks.StartBreaksAtEnd(source, played)) return S_OK;
    const bool wasTold = list_.play.StandsAtEnd();    // a step out of the pause there comes to it once more
    if (!wasTold) FireEndOfFile(source);
    if (!wasTold && owner && ended == owner->Breaks().GetPlayingBreak())
        list_.owner.FireListEvent(owner->FilmPath(), "break-done", {}, ended->Identity());

    ApiHold api(list_.locks, "TakeEnd");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    if (played.IsOver()) return E_ABORT;
    list_.conductor.Confirm();
    // A handler has removed the item, and the list pauses there for the command behind it.
    if (!wasTold && !list_.HasLeft(source) && list_.play.StandsAtEnd()) return S_FALSE;
    const HRESULT hr = PlaylistNext(source, endList);
    if (hr != PLAYLIST_E_END) return hr;
    list_.play.ListEnded();
    return S_OK;
}

HRESULT NextItem::ReenterAwaited(const Item& item) {
    if (!list_.locks.IsInStep())    // the picture stands on meanwhile
        list_.standBy.OpenAgain(item, [&] { return !list_.play.Awaits(item); });
    ApiHold api(list_.locks, "ReenterAwaited");
    const NestedList nested(item);
    ApiHold inside(nested->locks, "ReenterAwaited");    // in the middle of a step it may be empty
    if (!api || !inside) return Z_E_LOCK_GIVEN_UP;
    const bool hasEnded = item == list_.items.Current() && !nested->IsPlaying();
    if (!hasEnded || !list_.play.Awaits(item) || item->IsEmptyPlaylistItem()) return S_FALSE;    // see EndVainWait
    const HRESULT hr = NextItemCore(item, {.inTurn = true});
    if (FindWait(item).left <= 0) list_.play.EndVainWait();    // its time has come in this step
    return hr;
}

HRESULT NextItem::PlaylistNext(IUnknown* source, bool endList) {
    ApiHold api(list_.locks, "PlaylistNext");
    if (!api || list_.HasLeft(source)) return Z_E_INDEX;
    const Item owner = list_.items.Current();
    const Stretch played(ActiveForm(owner));
    if (owner->Breaks().IsOver()) list_.locks.HoldFrames();    // if it repeats, the breaks at its start come first
    if (owner->IsInBreak() && !endList) {
        if (list_.breaks.EndBreak()) return S_OK;
        if (!list_.play.StandsAtEnd()) FireEndOfFile(owner->InnerObject().Get());    // that was a break at its end
        if (list_.items.Current() != owner || !owner->Breaks().IsOver()) return Z_E_INDEX;    // a handler has moved on
    } else if (!endList && owner->GoesOnBehindItsEnd()) {    // none of the breaks there could play
        list_.play.ForgetPendingNext();
        return S_OK;
    }
    // What had shown its last picture before a stop has none for a pause to hold. A live source has its next one.
    const bool hasPicture = list_.owner.Output().HasPictureOf(source) || owner->NeedsItemTime();
    // A client has paused the list on that picture.
    if (hasPicture && !list_.play.StandsAtEnd() && list_.owner.Output().PauseAwaitsPicture()) {
        list_.play.PauseAtEnd(list_.owner.Output().GetPauseRemaining());
        return S_FALSE;
    }
    if (list_.owner.ListState() == eZS_Running) {
        const Item current = list_.items.Current();
        const Halt pause = Halts(current, nullptr, list_.owner.Tree()).pauseOut;
        const bool hasPaused = (ActiveForm(current)->Film().endsAgain && list_.play.HasStoodBehind(current)) ||
                               (current->IsInBreak() && list_.play.HasStayedBehind(current));
        if (pause && hasPicture && !hasPaused) {
            list_.play.PauseAtEnd(pause.seconds);
            list_.history.Note(History::Halted);
            return S_FALSE;
        }
    }
    // What follows may take a while to start, and news that came in that time would be left with the item.
    if (const Item left = list_.items.Current(); list_.outlook.BehindCommands(FindFollowing(left)) != left) {
        left->EndNews();
        if (played.IsOver()) return E_ABORT;
    }
    list_.play.ForgetPendingNext();    // a step has led over the end of the pause there
    const Item awaited = list_.play.FindAwaited();
    list_.play.AwaitStart(nullptr);    // unless it still has to wait
    return MoveOn(endList, awaited);
}

bool NextItem::GoOnBehindFade(bool starts) {
    ApiHold api(list_.locks, "GoOnBehindFade");
    const Item current = api && list_.owner.ListState() == eZS_Stopped ? list_.items.Current() : Item();
    const Item left = ActiveForm(current);
    if (!left || !left->HasFadedOut()) return false;
    const ComPtr<IUnknown> film = left->InnerObject();
    if (HasBreaksForStart(film.Get())) {
        if (!starts || list_.breaks.StartBreaksAtEnd(film.Get(), {})) return true;
    } else if (left->IsPlaylistItem() || (starts && !FindFollowing(current))) {
        return false;    // a nested list has told its end already, and the last film ends once more
    }
    return SUCCEEDED(PlaylistNext(film.Get(), false));
}

bool NextItem::HasBreaksForStart(IUnknown* ended) const {
    const Item current = list_.items.Current();
    return current && !current->IsInBreak() && !list_.HasLeft(ended) &&
           current->Breaks().HasBreakAtEnd(list_.owner.PlaybackRate() > 0);
}

HRESULT NextItem::MoveOn(bool endList, const Item& awaited, bool isStarted) {
    return MoveOnFrom(list_.items.Current(), endList, awaited, isStarted);
}

bool NextItem::FollowBehindLast(History::Moment since) {
    if (!list_.history.Has(History::LedOut, since) || MovesInVain()) return false;
    movedAt_ = {movedAt_.back(), list_.owner.Output().Pictures()};
    if (MoveOnFrom(list_.items.LastOfPass(), false) == PLAYLIST_E_END) list_.play.ListEnded();
    return true;
}

HRESULT NextItem::MoveOnFrom(const Item& last, bool endList, const Item& awaited, bool isStarted) {
    const Item left = WithoutCommand(list_.items.Current());
    list_.titles.Leave();    // first: a command that follows may show titles of its own
    list_.items.EndCurrent();
    const Leg leg = endList ? Leg() : FindLeg(last, awaited);
    const bool isForward = list_.owner.PlaybackRate() > 0;
    const bool isAtOut = endList || (!leg.item && IsOutBehind(last));
    if (Repeats() && (isAtOut || (leg.isNewPass && list_.items.OutPoint() <= 0))) {
        if (NestedList::HasBreakAtEnd(list_)) return EndList();    // then the list around this one starts it again
        if (isAtOut && isForward) {
            list_.items.SetLoopCount(-1);    // the pass that follows is the first one again
            return MoveOnFrom(list_.items.LastOfPass(), false);
        }
    }
    const Item next = leg.item;
    if (!next) return EndList();

    if (list_.items.OutPoint() > 0 && leg.isNewPass)
        list_.items.SetLoopCount(list_.items.LoopCount() + (isForward ? 1 : -1));
    Where where{.inTurn = true, .mayStop = true, .startedFor = isStarted ? awaited : Item()};
    if (const int64_t in = leg.isNewPass ? list_.position.FirstInRange() - next->ListOffset() : 0; in > 0 && isForward)
        where.seconds = ToSeconds(in);
    // The list around this one has something to play until its time.
    const bool isLeftOut = NestedList::Around(list_) && FindWait(next).Now() == WaitRule::Skip;
    if (isLeftOut && !FindUnscheduled(next)) return EndList();
    const HRESULT hr = ScheduleWaitStart(next, where);
    if (hr == PLAYLIST_S_WAITS) {
        if (!leg.isMoved) list_.play.AwaitBefore(LiesBefore(list_.play.FindAwaited(), list_.items.Current()));
        return list_.IsPlaying() ? S_FALSE : S_OK;    // a pause keeps the last picture
    }
    if (FAILED(hr) && list_.outlook.AwaitsSender(next)) return S_FALSE;    // the conductor waits for that
    if (FAILED(hr)) return EndList();
    if (!list_.play.Awaits(list_.items.Current()))    // a short halt would end that wait
        PauseOrStopBehind(left);
    else if (list_.IsPlaying())    // else the background shows, and what has ended may fade into it
        list_.play.StandOnFirstPicture();
    if (hr != S_FALSE) list_.PrepareRepeat();
    return hr;
}

HRESULT NextItem::EndList() {
    if (list_.owner.ListState() <= eZS_Closed) return Z_E_INDEX;    // by a handler
    const Item current = list_.items.Current(), last = WithoutCommand(current);
    EndSender(list_.owner.Output());    // before the background, which isn't for those who play us by name
    if (list_.IsPlaying()) {
        if (last) last->MarkLeft(false);    // a start comes to its end again
        const Item background = list_.play.StartBackground(nullptr);
        list_.play.MarkEnded();
        list_.items.EndPass();
        list_.owner.SetListState(eZS_Stopped);
        list_.switcher.SwitchWithTransition(current, background, SwitchMode::Onward);
        if (list_.IsPlaying()) return S_OK;    // a handler has started the list again
    }
    if (ReadOption(list_.owner.Tree(), list_options::kDynamic)) {
        if (const Item next = list_.items.Next(); next == current || next == last) list_.items.SetNext(nullptr);
        list_.items.SetCurrent(nullptr);
        for (const Item& played : {current, last}) {
            RemovePlayed(played);
            list_.closer.DeactivateLater(played);
        }
    }
    list_.breaks.Prepare();
    list_.PrepareRepeat();
    return PLAYLIST_E_END;
}

void NextItem::PauseOrStopBehind(const Item& left) {
    const Item current = list_.items.Current();
    // A command's pause on the last picture comes first.
    if (!current || !list_.IsPlaying() || list_.play.StandsAtEnd()) return;
    const Halts halts(left, current, list_.owner.Tree());
    const Halt& stop = halts.stop;
    // Behind a stop the next start pauses there.
    const bool pauses = !TakesOffAir(stop) && halts.pauseIn, isPaused = list_.owner.ListState() == eZS_Paused;
    if (pauses) list_.play.PauseAtStart(halts.pauseIn.seconds);
    if (stop) list_.play.Stop(stop.seconds, !stop.endless);
    if ((pauses || stop) && !(isPaused && list_.IsPlaying())) list_.history.Note(History::Halted);
}

bool NextItem::StopsBeforeTurn(const Item& item, Where where) const {
    if (!where.mayStop || list_.play.Awaits(item)) return false;
    return TakesOffAir(Halts(WithoutCommand(list_.items.Current()), item, list_.owner.Tree()).stop);
}

// ---- An item with a start time ----

HRESULT NextItem::ScheduleWaitStart(Item target, Where where) {
    if (!target) return E_INVALIDARG;
    // Not on an item that was removed.
    const bool mayStay = list_.items.IndexOf(WithoutCommand(list_.items.Current())) >= 0;
    target = ApplyWaitRule(target, mayStay, where);
    if (!target) {
        // It comes next all the same.
        list_.play.AwaitBefore(!LiesBefore(list_.play.FindAwaited(), list_.items.Current()));
        return PLAYLIST_S_WAITS;
    }
    return NextItemCore(target, where);
}

void NextItem::PassOverEarly() {
    ApiHold api(list_.locks, "PassOverEarly");
    const Item first = api ? list_.items.Current() : Item();
    if (!first) return;
    if (const NestedList nested(first); nested) nested->next.PassOverEarly();
    if (FindWait(first).Now() != WaitRule::Skip) return;
    if (const Item unscheduled = FindUnscheduled(first)) list_.position.PlaylistPosSet_I(unscheduled->Identity(), 0);
}

// Pauses or stops the list as the item's rule says. Returns the item to go to; with `mayStay` perhaps none.
Item NextItem::ApplyWaitRule(const Item& item, bool mayStay, const Where& where) {
    // A command may have stopped the list for a time: then it is about to by itself.
    const bool isTimedStop = !list_.IsPlaying() && list_.owner.Output().TimedStopGet_I() > 0;
    const bool staysStopped = !list_.IsPlaying() && mayStay &&
                              (isTimedStop || (where.starts && list_.play.StandsBehind(list_.items.Current())));
    const Wait wait = FindWait(item);
    WaitRule rule = list_.IsPlaying() || staysStopped ? wait.Now() : WaitRule::Play;
    if (rule == WaitRule::Play) return item;
    // A stream that stood on its first picture would go on with old ones. Off air it runs on.
    const bool runsOn = rule == WaitRule::PauseIn && Outlook::IsRemote(item);
    if (runsOn && where.startedFor == item) return item;
    if (rule == WaitRule::Skip) {
        if (Item unscheduled = FindUnscheduled(item)) return unscheduled;
        rule = WaitRule::Stop;
        // The background covers an item's first picture. A command would be passed over.
        mayStay = mayStay && (!list_.items.Background() || item->IsCommand());
    }
    const bool hasPicture = rule == WaitRule::PauseIn && !item->IsCommand() && !runsOn;
    const bool stays = staysStopped || (mayStay && !hasPicture);
    // A start has passed only commands, as behind a timed stop: there is no picture of an item that could stand.
    const Item held = mayStay || rule == WaitRule::PauseIn ? Item() : WithoutCommand(list_.items.Current());
    const bool isSilent = ShowsOther(wait.rule);
    const auto hasMoved = list_.breaks.WatchMoves();
    list_.play.AwaitStart(item);    // first: a handler of the pause may end that wait
    if (staysStopped || (rule == WaitRule::Stop && list_.items.Background()) || (held && held->IsCommand()))
        list_.play.StopAtEnd();
    else if (stays)
        list_.play.PauseAtEnd(0, isSilent);
    else if (hasPicture)
        list_.play.Pause(0);
    else
        list_.play.PauseBefore(item, isSilent);
    if (stays || hasMoved()) return nullptr;
    list_.play.ForgetEnd();
    return item;
}

void NextItem::ReviewNext() {
    if (!list_.outlook.PreparesNext()) return;
    {
        ListHold hold(list_.locks, LockMode::Read, "ReviewNext");
        if (!hold || FindPrepared() == list_.items.Next()) return;
    }
    ApiHold api(list_.locks, "ReviewNext");
    if (api && list_.IsPlaying()) SettleNext(nullptr);
}

// ---- To another item ----

HRESULT NextItem::NextItemCore(Item target, Where where) {
    const HRESULT hr = GoTo(target, where);
    if (hr != PLAYLIST_S_OTHER_FIRST) return hr;
    const Item first = FindInFront(WithoutCommand(list_.items.Current()), nullptr);
    return NextItemCore(first ? first : target, where.AtStart());
}

HRESULT NextItem::GoTo(Item target, Where where) {
    if (!target) return E_POINTER;
    if (IsCurrentAlready(target)) return GoOnWithCurrent(target, where);
    const History::Moment begin = History::Now();
    const Passage passage(*this, where.inTurn ? WithoutCommand(list_.items.Current()) : Item(), target);
    Turn turn;
    if (HRESULT hr = TakeTurns(std::move(target), where, &turn); hr != S_OK || !turn.item) return hr;
    const StartedItem& started = turn.item;
    const BreakList::PlayPoint& point = turn.point;
    const bool goesOn = where.starts && !list_.history.Has(History::Ordered, begin);    // a start follows in this step
    const bool pauses = !goesOn && NestedList::IsPaused(list_);
    if (const NestedList nested(started.Get()); nested && nested->IsPlaying() && where.inTurn)
        nested->next.PassOverEarly();

    const std::vector<Item> entries = list_.items.EntriesUpTo(list_.items.IndexOf(started.Get()));
    const BreakPlayer::Arrival arrival = list_.breaks.Arrive(started.Get(), point);
    const bool isRemoved = !entries.empty() && list_.items.IndexOf(started.Get()) < 0;
    if (arrival.hasMoved || isRemoved) {
        list_.closer.DeactivateLater(started.Get());
        return arrival.hasMoved ? S_FALSE : GoBehindRemoved(entries, where);
    }
    const Item previous = WithoutCommand(list_.items.Current());    // the film is to be closed
    const Item prepared = list_.items.Next();
    const HRESULT hr = MakeCurrent(started.Get(), where, {point, arrival.first.Get()});
    if (FAILED(hr) || hr == PLAYLIST_S_OTHER_FIRST) return hr;
    if (pauses) list_.play.StandOnFirstPicture();    // and not on one of the transition to it
    if (hr == S_OK)
        SettleNext(previous, prepared);
    else
        for (const Item& item : {previous, prepared}) list_.closer.DeactivateLater(item);
    return S_OK;
}

// A handler has removed the last of these entries as its turn came: what follows has that now.
HRESULT NextItem::GoBehindRemoved(const std::vector<Item>& entries, Where where) {
    const Item after = list_.items.FindPlayableBehind(entries, list_.IsLoop());
    if (!after || (where.inTurn && PlaysNoMore(after))) return PLAYLIST_E_NO_NEXT;
    return NextItemCore(after, where.AtStart());
}

void NextItem::StandOnClosed(const Item& item) {
    const Item previous = list_.items.Current(), prepared = list_.items.Next();
    const BreakList::PlayPoint point = list_.breaks.FindPlayPoint(item, -1);
    list_.breaks.MoveTo(item, point);
    SwitchTo(item, {}, {point, nullptr});
    if (item != previous) SettleNext(previous, prepared);
}

bool NextItem::IsCurrentAlready(const Item& target) const {
    const Item current = list_.items.Current();
    if (!current || target->IsEmptyPlaylistItem()) return false;
    return target == current || (list_.IsPlaying() && current->GetActiveItem() == target);
}

HRESULT NextItem::GoOnWithCurrent(const Item& target, Where where) {
    if (target->IsCommand()) return S_OK;                    // the pause there goes on
    const bool returns = list_.items.Current() != target;    // from a command that stood for it
    if (!where.seconds && !where.inTurn && !returns) return S_OK;
    const BreakList::PlayPoint point = list_.breaks.FindPlayPoint(target, where.Start());
    const std::vector<Item> entries = list_.items.EntriesUpTo(list_.items.IndexOf(target));
    const BreakPlayer::Arrival arrival = list_.breaks.Arrive(target, point);
    if (arrival.hasMoved) return S_FALSE;
    if (!entries.empty() && list_.items.IndexOf(target) < 0) return GoBehindRemoved(entries, where);

    const Begin begin{point, arrival.first.Get()};
    const auto hasMoved = list_.breaks.WatchMoves();
    HRESULT hr = list_.starter.LeaveToOthers(target) ? S_OK : Z_E_BUSY;
    const double place = begin.InMedia(target, where);
    HRESULT sought = hr;
    if (SUCCEEDED(hr) && !list_.switcher.SendBehindFade(target, place))
        sought = where.inTurn ? target->BeginNextPass(place) : target->ItemFilePosSet(place);
    // A nested list is started on another thread, so this tells whether anything in it can play.
    if (where.inTurn && target->IsPlaylistItem()) hr = sought;
    const bool startsLater = target->IsPlaylistItem() && StopsBeforeTurn(target, where);
    if (SUCCEEDED(hr) && list_.IsPlaying() && !startsLater) hr = target->ItemFilePlayStart(target->IsPlaylistItem());
    if (FAILED(hr) && hr != Z_E_LOCK_GIVEN_UP && where.inTurn) {    // or the loop would go round without a picture
        list_.failures.ReportOpenFailure(target, hr);
        return hr;
    }
    if (hasMoved()) return S_FALSE;    // as it began
    hr = SwitchTo(target, where, begin);
    return hr == S_FALSE ? S_OK : hr;
}

// Sets the current item and what follows it first: a "switch" handler may ask for them, or call back into the list.
// S_FALSE: it switched again. PLAYLIST_S_OTHER_FIRST: it has put another item in front of this one.
HRESULT NextItem::SwitchTo(const Item& item, Where where, const Begin& begin) {
    const Item previous = list_.items.Current(), left = WithoutCommand(previous), prepared = list_.items.Next();
    Item leaving = ActiveForm(previous);
    const Item over = left != item ? left : leaving != left ? leaving : Item();
    if (over && (list_.IsPlaying() || over->HasBegunNews())) over->MarkLeft();
    // Perhaps only its break was on air, and a position in the film was for this turn.
    if (left && left != item && left->Record() != item->Record()) left->Record()->cue.MarkMoved();
    if (left == item && where.inTurn) item->Breaks().MarkLeft();    // news can come in its next pass
    const bool isRemoved = PlaysNoMore(left);                       // behind this switch
    list_.locks.HoldFrames();    // already here: an object that both items share stays current
    {
        ListHold hold(list_.locks, LockMode::Write, "NextItemCore");
        if (previous) previous->SetActive(nullptr);
        if (left && left != item) left->Breaks().EndPass();
        list_.items.SetCurrent(item);
        item->SetActive(begin.first);
        if (left != item) {
            Item following = FindCued(item);
            if (isRemoved && following == left) following = FindCued(left);
            list_.items.SetNext(following == item ? nullptr : following);
        }
    }
    list_.locks.WhenFree([this] { list_.breaks.Prepare(); });    // the next item is chosen by then
    if (!list_.IsPlaying()) return S_OK;
    if (!list_.play.StandsBefore(item->Identity())) list_.play.StandOn(nullptr);    // nor behind this item's last turn

    if (leaving == item && item->IsInBreak()) leaving = nullptr;    // as in any switch into a break
    const SwitchMode mode = where.Start() < 0 ? SwitchMode::Onward : SwitchMode::Position;
    const int64_t position = item->IsInBreak() ? begin.point.inBreak : begin.point.inItem;
    bool hasOther = false;
    std::function<bool()> leadsElsewhere;
    if (where.inTurn && where.Start() < 0 && !FindInFront(left, item))
        leadsElsewhere = [&] { return hasOther = FindInFront(left, item) != nullptr; };
    const HRESULT hr = list_.switcher.SwitchWithTransition(leaving, item, mode, ToSeconds(position), leadsElsewhere);
    if (FAILED(hr) || hasOther) {
        item->SetActive(nullptr);
        list_.items.SetCurrent(previous);
        list_.items.SetNext(prepared);
    }
    return hasOther ? PLAYLIST_S_OTHER_FIRST : hr;
}

HRESULT NextItem::StartHere(bool inTurn, Start* start) {
    for (int32_t left = list_.items.Count(); left > 0; --left) {
        if (list_.items.IndexOf(list_.items.Current()) < 0) return PLAYLIST_E_NOT_IN_LIST;
        const History::Moment begin = History::Now();
        Turn turn;
        const HRESULT hr = TakeTurns(list_.items.Current(), {.inTurn = inTurn, .begins = true}, &turn);
        std::ranges::copy(turn.missing, std::back_inserter(start->missing));
        if (turn.item) StandAt(turn.item.Get());
        start->item = std::move(turn.item);
        if (FAILED(hr) && !start->missing.empty()) StandAt(start->missing.front());    // commands have had their turn
        if (hr != S_OK || start->item) return hr;
        if (!list_.history.Has(History::Moved, begin)) return S_FALSE;
    }
    return PLAYLIST_E_NO_NEXT;
}

void NextItem::StandAt(const Item& item) {
    const Item left = list_.items.Current();
    if (left == item) return;
    list_.items.SetCurrent(item);
    if (left && left->IsCommand()) RemoveRun(left, false);
}

// Starts the target, or else the first item behind it that can be started. Commands on the way are executed; a stopped
// list stands on the first of them until it starts. Nothing is started when one of them has moved the list.
// PLAYLIST_S_WAITS: for a start time.
HRESULT NextItem::TakeTurns(Item target, Where where, Turn* turn) {
    const History::Moment begin = History::Now();
    const bool comesNext = list_.items.FindNextPlayable(list_.items.Current(), true) == target;
    bool isInTurn = where.inTurn || where.begins;                   // else the target was asked for
    for (int32_t left = list_.items.Count(); left > 0; --left) {    // commands alone would go round for ever
        const bool runs = list_.IsPlaying() || (where.starts && !list_.history.Has(History::Ordered, begin));
        Item after;
        comingItem_ = target;
        if (target->IsCommand() && runs) {
            if (where.begins) StandAt(target);    // there is no picture on which it could stand
            if (const auto result = TakeCommand(target, where, isInTurn, &after)) return *result;
        } else {
            if (isInTurn && target->IsPlaylistItem())
                list_.locks.HoldFrames();    // a handler of its start may seek or turn what ends
            const History::Moment started = History::Now();
            const Item before = list_.items.Current(), behind = FindFollowing(target);
            const bool hasStarted = StartTurn(target, turn->missing.empty() ? where : where.AtStart(), turn);
            // A nested list begins here, and its handlers may have moved this one or taken it out.
            if (list_.history.Has(History::Moved, started) || list_.items.Current() != before) {
                turn->item = {};
                list_.closer.DeactivateLater(target);
                return S_OK;
            }
            const bool isInList = list_.items.IndexOf(target) >= 0;
            if (hasStarted && isInList) {
                const bool isOffAir =
                    !list_.IsPlaying() || (where.begins && list_.owner.Output().GetInternalReceiver() > 0);
                if (!turn->missing.empty() && isOffAir)
                    list_.play.MarkMissed(turn->missing.front(), std::max(where.Start(), 0.0));
                return S_OK;
            }
            turn->missing.push_back(target);
            after = isInList                           ? FindFollowing(target)
                    : list_.items.IndexOf(behind) >= 0 ? behind
                                                       : FindFollowing(before);
        }
        if (!after || after == target) break;
        if (!where.begins || where.inTurn || !list_.IsPlaying()) {    // else a client wants it now
            const bool hasPicture = where.begins ? !list_.IsPlaying() : comesNext || after->IsCommand();
            after = ApplyWaitRule(after, hasPicture && list_.items.IndexOf(list_.items.Current()) >= 0, where);
            if (!after) return PLAYLIST_S_WAITS;
        }
        target = after;
        isInTurn = true;
    }
    return turn->missing.empty() ? PLAYLIST_E_NO_NEXT : E_FAIL;
}

bool NextItem::StartTurn(const Item& item, Where where, Turn* turn) {
    using From = ItemStarter::From;
    using When = ItemStarter::When;
    const Item current = list_.items.Current();
    if (where.begins) {    // behind commands at its start
        turn->item = list_.starter.StartOne(item, item == current ? From::WhereItIs : From::Start);
        return static_cast<bool>(turn->item);
    }
    // The item that a stopped list leaves starts from its beginning the next time, also when it was seeked.
    if (current && !list_.IsPlaying()) {
        const bool opensThere = current->Phase() == ePP_Closed && current->Record()->cue.IsSeeked();
        opensThere ? current->ForgetPosition() : current->Record()->cue.MarkMoved();
    }
    const When when = StopsBeforeTurn(item, where) ? When::BehindStop : When::Now;
    turn->point = list_.breaks.FindPlayPoint(item, where.Start() > 0 ? where.Start() : -1);
    const int64_t place = turn->point.inItem;
    // Backwards the in point is where it ends.
    const bool isAtStart = turn->point.isStart || (place <= 0 && item->RateIn(list_.Rate()) > 0);
    const bool isAgain = !turn->missing.empty() && item == current;
    turn->item = isAgain
                     ? list_.starter.StartAgain(item)
                     : list_.starter.StartOne(item, isAtStart ? From::Start : From::Position, ToSeconds(place), when);
    return turn->item && !item->IsEmptyPlaylistItem();
}

// A result: the list doesn't go on to what follows the command.
std::optional<HRESULT> NextItem::TakeCommand(const Item& command, Where where, bool isInTurn, Item* after) {
    list_.locks.HoldFrames();    // one that seeks what ends here would show it once more
    const History::Moment begin = History::Now();
    // A fade out of this list only shows it: the command comes when the list goes on, if it does.
    const bool isDue = !isInTurn || (where.inTurn ? !NestedList::FadesOut(list_) && TakeTurn(command)
                                                  : list_.scheduler.TakeRun(command.Get()));
    const int64_t place = command->ListOffset() + list_.items.LoopTime();
    const std::vector<Item> entries = list_.items.EntriesUpTo(list_.items.IndexOf(command));
    const Item left = WithoutCommand(list_.items.Current());
    const bool comesNext = where.inTurn && !FindInFront(left, command);
    const uint64_t pictures = list_.owner.Output().Pictures();
    const HRESULT result = !isDue || MovesInVain() ? S_OK : ExecuteCommand(command, place);
    const Item held = WithoutCommand(list_.items.Current());
    const bool isBehindLast = list_.history.Has(History::LedOut, begin);
    const Item put = comesNext && !isBehindLast ? FindInFront(left, command) : Item();    // by a handler
    // An item that a client takes off air shows no picture any more, and one that has ended its last one.
    const bool isThere = list_.items.IndexOf(command) >= 0, hasEnded = held && held->Phase() == ePP_Ended;
    if (result == PLAYLIST_S_STAY && !where.begins && (list_.items.IndexOf(held) >= 0 || (isThere && hasEnded))) {
        command->SetActive(held);
        list_.items.SetCurrent(command);
        list_.play.StandOn(held);
        if (put || !isThere) list_.play.LeaveCommand(command);
        return S_FALSE;
    }
    *after = put ? put : FindBehind(command, entries, isBehindLast);
    if (where.inTurn && IsOutBehind(put ? left : command)) *after = nullptr;
    RemoveRun(command, isDue);
    // Not by the result: the command may have moved another object.
    if (!list_.history.Has(History::Moved, begin)) return {};
    movedAt_ = {movedAt_.back(), pictures};
    return S_OK;
}

// What follows the command that has just run: it may have led over the list's end, and a handler may have taken it out
// of these entries.
Item NextItem::FindBehind(const Item& command, const std::vector<Item>& entries, bool isBehindLast) const {
    Item after = isBehindLast ? list_.items.FindNextPlayable(list_.items.LastOfPass(), list_.IsLoop())
                              : list_.items.FindPlayableBehind(entries, list_.IsLoop());
    // The next pass may begin with it.
    if (isBehindLast && after == command) after = list_.items.FindNextPlayable(command, list_.IsLoop());
    return PlaysNoMore(after) ? nullptr : after;
}

void NextItem::RemoveRun(const Item& command, bool hasRun) {
    const bool isOver = hasRun || list_.scheduler.UntilStart(command.Get()) == 0;
    if (isOver && command != list_.items.Current() && ReadOption(list_.owner.Tree(), list_options::kDynamic))
        RemovePlayed(command);
}

HRESULT NextItem::GoOnBehindWait(const Item& awaited) {
    const Item next = FindOnward(list_.play.EndedBehind(), awaited);
    if (!next) return EndList();
    if (const Wait wait = FindWait(next); wait.Now() != WaitRule::Play) {
        const bool pauses = wait.rule == WaitRule::PauseIn || wait.rule == WaitRule::PauseOut;
        if (pauses) return PLAYLIST_S_STAY;    // since a moment ago
        list_.play.AwaitStart(next);
        return PLAYLIST_S_WAITS;
    }
    const HRESULT hr = NextItemCore(next, {.inTurn = true, .starts = true});
    return FAILED(hr) ? EndList() : hr;
}

void NextItem::ReturnFromCommand() {
    const Item command = list_.items.Current(), held = WithoutCommand(command);
    ListHold hold(list_.locks, LockMode::Write, "ReturnFromCommand");
    command->SetActive(nullptr);
    list_.items.SetCurrent(held);
}

HRESULT NextItem::GoOnWithCommand(const Item& command) {
    const HRESULT hr = NextItemCore(command, {.starts = true});
    return FAILED(hr) ? EndList() : hr;
}

bool NextItem::TakeTurn(const Item& command) {
    if (HasHadTurn(command) || !list_.scheduler.TakeRun(command.Get())) return false;
    command->Times().turnAt = History::Now();
    return true;
}

// Commands have moved the list to where nothing plays, and would do so for ever.
bool NextItem::MovesInVain() const { return movedAt_.front() == list_.owner.Output().Pictures(); }

HRESULT NextItem::ExecuteCommand(const Item& command, int64_t place) {
    const auto hasMoved = list_.breaks.WatchMoves();
    const bool isPassedOver = command_.behind && command_.runs;    // the list has come here by that one
    const CommandScope scope(command_, {.behind = list_.items.Current(), .runs = command_.runs});
    BStr name;
    command->ItemCommandGet(name.Put(), nullptr, nullptr);
    list_.owner.FireListEvent(name.Utf8(), "playlist-command", {}, command->Identity());
    return hasMoved() || isPassedOver ? S_OK : Run(command, place);
}

std::optional<Item> NextItem::FindComingBehind(const Item& item) const {
    if (!item || endedItem_.Get() != item) return std::nullopt;
    const Item film = list_.outlook.BehindCommands(comingItem_.Get());
    return film && !IsEarly(film) ? NestedList::FirstFilm(film) : Item();
}

bool NextItem::IsLeaving(const Item& item) const {
    return item && item == command_.behind && !list_.history.Has(History::Moved, command_.begin);
}

HRESULT NextItem::Run(const Item& command, std::optional<int64_t> place) {
    if (place && list_.position.CatchesRewind(command, ToSeconds(*place))) return S_OK;
    const eZState before = list_.owner.ListState();
    // Backwards a place on the border of two items belongs to the first one.
    if (place && list_.owner.PlaybackRate() < 0) *place -= ToRefTime(kMargin);
    const HRESULT hr = [&] {
        const CommandScope scope(command_, {.behind = command_.behind, .place = place, .runs = true});
        return command->ItemCommandExecute(list_.owner.Identity());
    }();
    if (const eZState now = list_.owner.ListState(); before > eZS_Stopped && now != before && now != eZS_Running)
        list_.history.Note(History::Halted);
    return hr;
}

bool NextItem::RunsCommand() const { return list_.locks.IsInStep() && command_.runs; }

std::optional<int64_t> NextItem::CommandPlace() const {
    return RunsCommand() && !list_.history.Has(History::Moved, command_.begin) ? command_.place : std::nullopt;
}

void NextItem::RemovePlayed(const Item& item) {
    const int32_t index = list_.items.IndexOf(item);
    if (index < 0) return;
    ListHold hold(list_.locks, LockMode::Write, "RemovePlayed");
    list_.play.Lose(item, list_.items.Before(index), !list_.items.Current());
    list_.items.Remove(index);
    list_.items.ListChanged(nullptr, false);
}

HRESULT NextItem::MakeCurrent(const Item& item, Where where, const Begin& begin) {
    const Item previous = list_.items.Current(), held = WithoutCommand(previous);
    // No other one could be started, or a command has held its last picture.
    if (held == item && where.inTurn)
        item->BeginNextPass(begin.InMedia(item, where));
    else if (held == item && !item->InterruptedAt())
        item->ItemFilePosSet(begin.InMedia(item, where), false);
    if (item == previous) {
        if (item->IsPlaylistItem()) item->ItemFilePlayStart(true);
        return begin.first || item->IsInBreak() ? SwitchTo(item, where, begin) : S_OK;
    }
    const HRESULT hr = SwitchTo(item, where, begin);
    if (hr == PLAYLIST_S_OTHER_FIRST) return hr;
    // Else a client has only chosen where the stopped list begins.
    const bool hasPlayed = previous && (list_.IsPlaying() || where.inTurn || list_.play.StandsBehind(previous));
    if (SUCCEEDED(hr) && hasPlayed && ReadOption(list_.owner.Tree(), list_options::kDynamic))
        for (const Item& played : {previous, held})
            if (played != item) RemovePlayed(played);
    return hr;
}

void NextItem::SettleNext(const Item& previous) { SettleNext(previous, list_.items.Next()); }

void NextItem::SettleNext(const Item& previous, const Item& prepared) {
    const Item current = list_.items.Current(), following = FindPrepared();
    list_.items.SetNext(following);
    for (const Item& item : {previous, prepared})
        if (item != current && item != following) list_.closer.DeactivateLater(item);
    if (!following || following == prepared) return;
    // Two items that take turns: the one that has just ended is still open, unless a transition has taken its object.
    eZState state = eZS_Closed;
    if (following == previous) following->ObjectStateGet(&state);
    const bool isFree = !list_.switcher.FadesOut(following);
    const bool goesBack = isFree && state > eZS_Closed && !following->NeedsItemTime();    // a feed only goes on
    auto isReady = [&] { return goesBack && list_.outlook.ReadinessOf(following) == Readiness::Ready; };
    if (isReady()) following->CueToStart(list_.Rate(), list_.items.TimeBeforeOut(following));
    if (!isReady()) list_.starter.InitNextLater(following);    // also where news end, and its film isn't open
}

}    // namespace nolvaret
