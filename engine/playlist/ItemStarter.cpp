#include "playlist/ItemStarter.h"

#include <nolvaret/Text.h>

#include <algorithm>

#include "exchange/Relay.h"
#include "packer/IZPackerImpl.h"
#include "platform/system/ComCall.h"
#include "platform/system/WorkPool.h"
#include "playlist/ListOptions.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"
#include "playlist/Rings.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {

using Item = ItemList::Item;

namespace {

constexpr int kStartTries = 4;
constexpr std::chrono::seconds kLongestFill{3};    // of a stream's buffer, before its first picture
constexpr std::chrono::seconds kLastLook{2};       // before its turn, at a film whose disk hasn't answered
constexpr std::chrono::seconds kCallsAgain{1};     // what is due, behind a call that has just ended

// As the object counts them.
uint64_t StretchOf(const Item& item) {
    uint64_t stretch = 0;
    if (const auto object = item->InnerObject().As<IZPlayPhase_I>()) object->PlayPhaseGet_I(nullptr, &stretch);
    return stretch;
}

// Of a nested list: another seek would try once more to open what it has just passed over. A closed one has forgotten
// the break in which its in point lies.
bool StandsAtStart(const Item& item) {
    if (item->Phase() == ePP_Closed && item->Range().in > 0) return false;
    double position = 0;
    const auto file = item->InnerObject().As<IZFile>();
    return file && SUCCEEDED(file->FilePosGet(&position)) && ToRefTime(position) <= item->Range().in;
}

// When no try to open it says so.
HRESULT WhyMissing(const Item& item, HRESULT tried) {
    return FAILED(tried) ? tried : Outlook::SilenceOf(item) == kEndOfTime ? Z_E_NO_ENTRY : Z_E_TIMEOUT;
}

// Besides what follows the current item: what the list begins with, what goes on behind its break or when the list
// around this one comes back, the background, whose sender may have gone before the list's start, and the breaks that
// come soon.
std::vector<Item> FindWaiting(PlaylistParts& list) {
    std::vector<Item> waiting;
    if (const Item first = list.IsPlaying() ? list.play.Missed() : list.play.FindFirst()) waiting.push_back(first);
    const Item current = WithoutCommand(list.items.Current()), background = list.items.Background();
    if (list.outlook.WaitsOffAir(current)) waiting.push_back(current);
    if (list.IsPlaying() && background && Outlook::IsRemote(background)) waiting.push_back(background);
    for (const Item& owner : {list.items.Current(), list.items.Next()})
        for (const BreakList::Entry& entry : owner ? owner->Breaks().Entries() : std::vector<BreakList::Entry>())
            if (entry.item != owner->GetActiveItem() && list.breaks.IsPrepared(entry.item))
                waiting.push_back(entry.item);
    return waiting;
}

// A film that couldn't be opened, or was closed again. Where its disk hasn't answered the last try begins just before
// its turn, so that it holds up nothing.
bool IsToBeTried(PlaylistParts& list, const Item& film) {
    const ItemOpening::State tries = film->Record()->opening.Get();
    auto isTurnNear = [&, current = WithoutCommand(list.items.Current())] {
        return current && !film->IsBreak() && current->LeftOnAir() < kLastLook.count() * kSecond;
    };
    const bool isLast = tries.HasTimedOut() && tries.MayCallAgain() && isTurnNear();
    return (tries.IsWorthALook() || isLast) && IsClosed(list.outlook.ReadinessOf(film));
}

// It was there, or has been called before, also if it has been passed over since.
bool IsToBeCalled(PlaylistParts& list, const Item& feed) {
    const ItemOpening::State tries = feed->Record()->opening.Get();
    const ePlayPhase phase = feed->Phase();
    const bool isKnown = phase == ePP_Opening || phase == ePP_Ended || tries.WasTried() || tries.EndedInVain();
    return isKnown && tries.MayCallAgain() && !Outlook::LooksForSender(feed) && !list.outlook.CanPlay(feed);
}

}    // namespace

StartedItem::StartedItem(const Item& item) {
    while (item && !item_) {
        record_ = item->Record();
        if (!record_->use.Begin(IsDeliveringThread(item->InnerObject().Get()))) return;
        if (record_ == item->Record())
            item_ = item;
        else
            record_->use.End();    // it has got another object meanwhile
    }
}

StartedItem ItemStarter::Prepare(Item item) {
    const std::shared_ptr<ObjectRecord> first = item->Record();
    const uint64_t turn = first->opening.Get().turn;
    GoneFilms gone(list_);
    for (int32_t left = list_.outlook.CountItems(); item && left > 0; --left) {
        if (!gone.Pass(item) && item->Record() != first) list_.disks.PassSilentDisk(item);
        if (StartedItem started = PrepareOne(item)) return started;
        if (first->opening.Get().turn != turn) return {};    // the list has moved on
        ListHold hold(list_.locks, LockMode::Read, "Prepare");
        if (!hold) return {};
        item = list_.next.FindCued(item);
        if (item && item == list_.items.Current() && list_.items.Count() > 1) return StartAgain(item);
    }
    return {};
}

StartedItem ItemStarter::StartAgain(const Item& current) {
    eZState state = eZS_Closed;
    current->ObjectStateGet(&state);
    return state <= eZS_Closed || current->Phase() == ePP_Failed ? StartedItem() : StartedItem(current);
}

bool ItemStarter::IsThere(const Item& item) {
    const bool hasLostSender = Outlook::SilenceOf(NestedList::SourceOf(item)) > kLongestFill.count() * kSecond;
    if (hasLostSender) {
        list_.failures.ReportOpenFailure(item, Z_E_NO_ENTRY);
        return false;
    }
    return list_.outlook.ReadinessOf(item) < Readiness::Closed || StartOne(item, From::Start, 0, When::Now);
}

// Empty: another one is to play in its place.
StartedItem ItemStarter::StartOne(const Item& item, From from, double position, When when) {
    if (item == list_.items.Background()) return {};
    if (item->IsCommand()) return StartedItem(item);
    const bool isFree = LeaveToOthers(item), isInUse = !isFree || IsUsedByCurrent(item, from, when);
    const Readiness readiness = isInUse ? Readiness::Ready : list_.outlook.ReadinessOf(item);
    ItemOpening& opening = item->Record()->opening;
    const ItemOpening::State before = opening.Get();
    const bool isReported = opening.Restart();
    HRESULT hr = isFree ? S_OK : Z_E_BUSY;
    if (isFree && readiness == Readiness::Failed) hr = WhyMissing(item, before.result);
    if (isFree && readiness == Readiness::Missing) hr = WhyMissing(item, before.isUnderWay ? S_OK : before.result);
    if (StartedItem started = StartFree(item, from, position, when, &hr)) return started;
    if (list_.owner.Output().IsStopping()) return {};    // it is being closed with the list, or not started yet
    if (!isReported) list_.failures.ReportOpenFailure(item, hr);
    if (!list_.IsPlaying()) opening.MarkReported(before.turn + 1);    // for its start
    return {};
}

StartedItem ItemStarter::PrepareOne(const Item& item) {
    if (item == list_.items.Background() || list_.switcher.FadesOut(item)) return {};    // a start would end that
    const bool isInUse = !LeaveToOthers(item) || IsUsedByCurrent(item, From::Start, When::Ahead);
    const Readiness readiness = isInUse ? Readiness::Ready : list_.outlook.ReadinessOf(item);
    if (readiness == Readiness::Missing) {
        OpenOnPool(item);
        return {};
    }
    ItemOpening& opening = item->Record()->opening;
    const ItemOpening::State before = opening.Get();
    const bool isKnown = readiness == Readiness::Failed && (before.isUnderWay || before.HasJustFailed());
    HRESULT hr = isKnown ? WhyMissing(item, before.result) : S_OK;
    if (StartedItem started = StartFree(item, From::Start, 0, When::Ahead, &hr)) return started;
    if (!list_.owner.Output().IsStopping() && opening.MarkReported(before.turn))
        list_.failures.ReportOpenFailure(item, hr);
    return {};
}

// Unless it is known by now why it can't be.
StartedItem ItemStarter::StartFree(const Item& item, From from, double position, When when, HRESULT* why) {
    StartedItem started(SUCCEEDED(*why) ? item : nullptr);
    if (SUCCEEDED(*why) && !started) *why = Z_E_BUSY;    // a handler asks for it that the item's own close has called
    if (started && !IsUsedByCurrent(item, from, when)) *why = TryStart(item, from, position, when);
    if (FAILED(*why)) return {};
    list_.failures.ReportLack(item);
    return started;
}

void ItemStarter::PassOver(const Item& item) {
    ItemOpening& opening = item->Record()->opening;
    const ItemOpening::State state = opening.Get();
    if (opening.MarkReported(state.turn)) list_.failures.ReportOpenFailure(item, WhyMissing(item, state.result));
    opening.Restart();
}

// In another list, which has it on air.
bool ItemStarter::PlaysElsewhere(const Item& item) const {
    const ComPtr<IUnknown> receiver = item->ItemPackerReceiverGet();
    return receiver && !IsSameObject(receiver.Get(), list_.owner.Identity());
}

bool ItemStarter::LeaveToOthers(const Item& item) const {
    auto isTaken = [&] { return PlaysElsewhere(item); };
    const bool isOnAir = list_.IsPlaying() && item == list_.GetPlayingItem();    // else the place is the other list's
    if (!isTaken() || SUCCEEDED(item->PlayCopy(isOnAir, isTaken))) return true;
    const ComPtr<IUnknown> other = item->ItemPackerReceiverGet();    // one around us or inside takes turns with us
    return !other || HoldsObject(other.Get(), list_.owner.Identity()) ||
           HoldsObject(list_.owner.Identity(), other.Get());
}

// Whether the item's object plays for the current item, or waits for it where a stop has left it.
bool ItemStarter::IsUsedByCurrent(const Item& item, From from, When when) const {
    if (from == From::WhereItIs || item->IsCommand() || item->IsEmptyPlaylistItem()) return false;
    const Item current = list_.items.Current();
    if (when != When::Ahead) return list_.IsPlaying() && IsCurrentItem(current, item->Identity());
    return IsCurrentItem(current, item->Identity()) || (current && IsSameItem(current->Identity(), item->Identity())) ||
           PlaysElsewhere(item);
}

StartedItem ItemStarter::StartBreak(const Item& item, double position) {
    if (!LeaveToOthers(item)) return {};
    const bool isInUse = IsUsedByCurrent(item, From::Start, When::Now);
    if (!isInUse && list_.outlook.ReadinessOf(item) >= Readiness::Failed) {
        item->Record()->opening.Restart();
        return {};
    }
    if (list_.outlook.IsHung(item)) return {};
    StartedItem started(item);
    if (started && isInUse) {    // the switch seeks an object that it shares with the leaving item
        if (item == list_.GetPlayingItem()) item->ItemFilePosSet(position + ToSeconds(item->Range().in));
    } else if (started && FAILED(TryStart(item, position > 0 ? From::Position : From::Start, position))) {
        return {};
    }
    // It was missing, and a look for it takes long: the list would stand still for that.
    const ItemOpening::State tries = item->Record()->opening.Get();
    if (tries.isUnderWay && tries.EndedInVain()) {
        list_.closer.KeepOpen(item);
        return {};
    }
    if (started) list_.failures.ReportLack(item);
    return started;
}

StartedItem ItemStarter::PrepareBreak(const Item& item) {
    if (!LeaveToOthers(item)) return {};
    // Another place plays the same object, and is perhaps just being faded out.
    auto again = list_.UnlessGone([this, item] {
        if (list_.closer.IsNeeded(item)) PrepareBreak(item);
    });
    if (list_.owner.Output().Transition().AfterTransitionFrom(item->InnerObject().Get(), std::move(again))) return {};
    if (IsUsedByCurrent(item, From::Start, When::Ahead)) return {};
    if (list_.outlook.ReadinessOf(item) == Readiness::Missing) {
        OpenOnPool(item);
        return {};
    }
    StartedItem started(item);
    if (!started || FAILED(TryStart(item, From::Start, 0, When::Ahead))) return {};
    list_.failures.ReportLack(item);
    return started;
}

void ItemStarter::KeepStarted(const Item& item) {
    if (PlaysElsewhere(item) && LeaveToOthers(item)) TryStart(item, From::WhereItIs, 0);
}

void ItemStarter::Restart(const Item& item, double position) {
    TryStart(item, position > 0 ? From::Position : From::Start, position);    // it has been running until now
}

HRESULT ItemStarter::TryStart(const Item& item, From from, double position, When when) {
    const std::shared_ptr<ObjectRecord> record = item->Record();
    const bool isNoted = when == When::Ahead && IsClosed(list_.outlook.ReadinessOf(item)) && record->opening.Begin();
    if (isNoted) list_.disks.StampFilm(item);
    item->ReadThroughPictures();
    HRESULT hr = Z_E_PEER_FAILED;
    // A server may die for reasons of its own, and another thread rewind the nested list that it prepares too. Neither
    // should cost the item.
    auto isByChance = [&] {
        return hr == Z_E_PEER_FAILED || (hr == E_ABORT && item->IsPlaylistItem() && !list_.owner.Output().IsStopping());
    };
    // Here the pool opens what a step will start.
    const bool isTurn = when == When::Now && list_.IsPlaying() && list_.locks.IsInStep();
    for (int tries = 0; isByChance() && tries < kStartTries; ++tries) hr = StartObject(item, from, position, isTurn);
    if (isNoted)
        record->opening.End(hr);
    else if (when == When::Ahead)
        record->opening.Note(hr);
    if (SUCCEEDED(hr) && item->Times().isMissing) list_.lengths.CountAsMissing(item, false);
    return hr;
}

HRESULT ItemStarter::StartObject(const Item& item, From from, double position, bool isTurn) {
    if (item->IsEmptyPlaylistItem()) return E_FAIL;
    if (from != From::WhereItIs) {
        const double place = from == From::Position ? position + ToSeconds(item->Range().in) : -1;
        if (list_.switcher.SendBehindFade(item, place)) return S_OK;
        list_.owner.Output().Transition().TransitionFree(item->InnerObject().Get());
    }
    const uint64_t changes = item->Record()->cue.Changes();    // first: the list may turn round at any time
    item->FollowRate(list_.Rate());
    // Any other item begins at its turn, wherever another one has left their object.
    if (from == From::WhereItIs && item == list_.items.Current()) item->TakeBack();
    // What another object sends runs on while the item waits for its turn.
    const bool isAnew = from == From::Start && item->PlaysOtherObject();
    if (isAnew || from == From::Position) {
        const double place = position + ToSeconds(item->Range().in);
        const bool isThere = item->Record()->sentAhead == StretchOf(item) && SUCCEEDED(item->WaitsAt(place));
        if (isThere) item->Record()->cue.MarkSeeked();
        const HRESULT hr = isThere ? S_OK : item->ItemFilePosSet(place);
        const bool hasNothingThere = item->IsPlaylistItem() && (hr == E_FAIL || hr == PLAYLIST_E_NO_NEXT);
        if (hasNothingThere) return hr;
    }

    eZState before = eZS_Closed;
    item->FileStateGet(&before, nullptr);
    const Z_AV_PROPS wanted = list_.owner.Output().Formats().GetSlot(eZFT_Convert);
    item->FormatVideoSet(eZFT_Convert, &wanted.vidProps);
    item->FormatAudioSet(eZFT_Convert, &wanted.audProps);
    if (item->IsPlaylistItem()) return StartList(item, from, isTurn, changes);

    const int64_t duration = item->GetItemPlayDuration();
    const HRESULT hr = item->ItemFilePlayStart();
    if (FAILED(hr)) {
        if (from == From::Position) item->ForgetPosition();
        return hr;
    }
    if (item->GetItemPlayDuration() != duration) list_.lengths.TakeNewDuration(item);
    item->FollowRate(list_.Rate());    // whether it is a live stream is known only now

    // What was opened just now stands at its in point.
    const bool isFresh = hr == S_OK && before <= eZS_Closed && item->RateIn(list_.Rate()) > 0;
    if (isFresh && from != From::Position) item->Record()->cue.MarkAtStart(changes);
    if (from == From::Start) item->CueToStart(list_.Rate(), list_.items.TimeBeforeOut(item));
    return S_OK;
}

// It begins at its turn, with the entries that it has by then. Until that it is only open.
HRESULT ItemStarter::StartList(const Item& item, From from, bool isTurn, uint64_t changes) {
    const NestedList nested(item);
    if (!nested) return E_NOINTERFACE;
    const bool plays = nested->IsPlaying();
    // One that a client has started waits at its start, and may pause there. One that was left in the middle begins
    // anew.
    if (plays && item->Record()->cue.IsAtStart()) return S_OK;
    if (from == From::WhereItIs && (plays || list_.play.HasEndedOffAir(item))) return GoOn(item);
    const int64_t duration = item->GetItemPlayDuration();
    if (from == From::Start) {
        const bool isForward = item->RateIn(list_.Rate()) > 0;
        if (!isForward && !ListLocks::IsInAnyStep()) {
            nested->position.LearnEnd();
            item->UpdateRange();    // that list tells us only when its locks are free
        }
        if (!plays && isForward && StandsAtStart(item)) item->Record()->cue.MarkAtStart(changes);
        item->CueToStart(list_.Rate(), list_.items.TimeBeforeOut(item));
        if (nested->IsPlaying()) return S_OK;    // a client has sent it where it is
    }
    const History::Moment begin = History::Now();
    HRESULT hr = [&] {
        if (!isTurn) return item->OpenList();
        const Entry entry(*this, item);
        return item->ItemFilePlayStart();
    }();
    // Its handlers may have turned this list round.
    if (isTurn) item->FollowRate(list_.Rate());
    const bool mayWait = !ListLocks::IsInAnyStep();    // as in OpenFor
    if (SUCCEEDED(hr) && (isTurn ? item->Phase() != ePP_Running : mayWait && !nested->standBy.OpenFirst()))
        hr = nested->history.Has(History::Stopped, begin) ? E_ABORT : E_FAIL;    // then nothing in it can play
    if (FAILED(hr) && from == From::Position) item->ForgetPosition();
    if (SUCCEEDED(hr) && item->GetItemPlayDuration() != duration) list_.lengths.TakeNewDuration(item);
    return hr;
}

HRESULT ItemStarter::GoOn(const Item& item) {
    const NestedList nested(item);
    if (!nested || !(nested->IsPlaying() || list_.play.HasEndedOffAir(item))) return item->ItemFilePlayStart();
    nested->play.GoOnWithOuter(false, list_.play.KeepsWaitInside());
    return S_OK;
}

// ---- Ahead of its turn ----

void ItemStarter::InitCur(const Item& item) {
    if (!item || item->IsCommand()) return;
    if (Outlook::IsRemote(item) || list_.outlook.ReadinessOf(item) >= Readiness::Closed) return OpenOnPool(item);
    const Item current = list_.items.Current();
    const StartedItem started = StartOne(item, From::Start);
    const bool hasMoved = list_.items.Current() != current;    // in a handler, which may have taken the item out
    if (started && !hasMoved) list_.items.SetCurrent(item);
}

// A client doesn't wait for what isn't open.
void ItemStarter::InitNext(const Item& item) {
    if (!item) return;
    list_.locks.WhenFree([this, item] {
        if (list_.outlook.ReadinessOf(item) >= Readiness::Closed)
            list_.Later({}, [this, item] { PrepareNext(item); });
        else
            PrepareNext(item);
    });
}

// Outside any step: the list may move on meanwhile.
void ItemStarter::PrepareNext(const Item& item) {
    if (!list_.closer.Comes(item) && !list_.closer.KeepsItemsOpen()) return list_.closer.Deactivate(item);
    if (list_.items.Current() == item) return;
    // Another item plays the same object, and is just being faded out.
    auto again = list_.UnlessGone([this, item] { PrepareNext(item); });
    if (list_.owner.Output().Transition().AfterTransitionFrom(item->InnerObject().Get(), std::move(again))) return;
    StartedItem started;
    if (list_.outlook.PreparesNext()) {
        started = Prepare(item);
        if (!started) return;
    }
    Item next = started.Get();
    const std::vector<Item> candidates = next == item ? std::vector<Item>() : list_.outlook.FindCandidates(item);
    // It may still come; until then there is another one.
    if (const auto remote = std::ranges::find_if(candidates, Outlook::IsRemote); remote != candidates.end())
        next = *remote;
    if (next != item && !item->IsLiveItem()) {
        ListHold hold(list_.locks, LockMode::Write, "InitNext");
        if (hold && list_.items.Next() == item) list_.items.SetNext(next);
    }
    const Item last = started ? started.Get() : item;
    started = {};
    list_.closer.Deactivate(last);
    list_.breaks.Prepare();
}

void ItemStarter::InitNextLater(const Item& item) {
    const PropertyTree& options = list_.owner.Tree();
    const int32_t atRoot = ReadOption(options, list_options::kInitNextDelay);
    const int32_t delay = GetNodeAttribute(options.FindPropsNode("object"), list_options::kInitNextDelay.path, atRoot);
    list_.Later(std::chrono::milliseconds(delay), [this, item] { InitNext(item); });
}

bool ItemStarter::SendAhead(const Item& item, From from, double position) {
    const bool isFilm =
        !item->IsCommand() && !item->IsPlaylistItem() && !item->IsLiveItem() && !Outlook::IsRemote(item);
    if (!isFilm || !list_.IsPlaying() || IsUsedByCurrent(item, from, When::Ahead)) return false;
    if (from != From::Position) return true;
    StartedItem started(item);
    if (!started || list_.switcher.FadesOut(item) || FAILED(TryStart(item, from, position))) return false;
    item->Record()->sentAhead = StretchOf(item);
    item->Record()->cue.MarkMoved();    // another one may come instead
    return true;
}

void ItemStarter::OpenOnPool(const Item& item, Request request, From from, double position) {
    const std::shared_ptr<ObjectRecord> record = item->Record();
    const Readiness readiness = list_.outlook.ReadinessOf(item);
    const bool isLook = !request && !Outlook::IsRemote(item);
    if (readiness < Readiness::Closed || (readiness == Readiness::Failed && !isLook)) return;
    if (!record->opening.Begin()) return;
    // Ends also when the list has gone and nothing is opened.
    const std::shared_ptr<HRESULT> result(new HRESULT(E_ABORT), [record](HRESULT* ended) {
        record->opening.End(*ended);
        delete ended;
    });
    list_.Later({},
                [this, item, request, from, position, result] { *result = OpenNow(item, request, from, position); });
}

HRESULT ItemStarter::OpenNow(const Item& item, Request request, From from, double position) {
    if (request != list_.standBy.Request() && !list_.closer.IsNeeded(item)) return E_ABORT;    // the list has moved on
    StartedItem started(item);
    if (!started) return E_ABORT;
    if (list_.outlook.IsOpen(item)) return S_OK;
    const NestedList nested(item);
    const bool waits = list_.outlook.WaitsOffAir(item);
    if (nested && waits) {    // it calls its sender itself
        const auto turn = ItemOpening::Clock::now();
        while (!list_.outlook.IsOpen(item) && list_.outlook.WaitsOffAir(item) &&
               list_.outlook.MayStillCome(item, Wanted::AtTurn, turn))
            SleepMillisecond();
        return list_.outlook.IsOpen(item) ? S_OK : Z_E_TIMEOUT;
    }
    // It has just ended, and is the next item too: started here, it would be on air before the step to that.
    if (const Item first = nested && IsUsedByCurrent(item, from, When::Now) ? nested.Source() : Item()) {
        auto isOver = [&] { return list_.owner.Output().IsStopping(); };
        return nested->standBy.OpenAgain(first, isOver) ? S_OK : E_FAIL;
    }
    // A step may just be leaving it, since it was found closed: what only looks ahead doesn't take it from its fade.
    const bool isLeft = item != list_.GetPlayingOrBackground() && list_.switcher.IsOnAir(item);
    if (!request && (isLeft || list_.switcher.FadesOut(item))) return E_ABORT;
    // What comes from a network has ended, or has lost its sender while it stood. What was only stopped goes on.
    eZState state = eZS_Closed;
    if (Outlook::IsRemote(item)) item->ObjectStateGet(&state);
    if (state > eZS_Stopped || (state == eZS_Stopped && item->Phase() == ePP_Opening)) {
        // A client's target is just coming there, or has come since: a close would end it. The next look tries again.
        if (item->Film().isChanging || list_.outlook.IsOpen(item)) return E_ABORT;
        item->RestItem();
    }
    // A seek of what has ended on air would say that it plays on, and end the wait for its sender.
    const bool isMissed = item->PlaysOtherObject() && list_.IsPlaying() && item == list_.GetPlayingItem();
    if (from == From::Start && (waits || isMissed)) from = From::WhereItIs;
    list_.disks.StampFilm(item);
    HRESULT hr = TryStart(item, from, position);
    // What comes later may be called again before this has its port.
    while (hr == Z_E_BUSY && item->TakePort(ToUtf8(item->Path()))) hr = TryStart(item, from, position);
    // The step that wants it there seeks it again. Another one may come instead.
    if (from == From::Position) item->Record()->cue.MarkMoved();
    started = {};
    if (request != list_.standBy.Request()) list_.closer.Deactivate(item);
    return hr;
}

// A programme may begin long after the item before it.
void ItemStarter::OpenNextAgain() {
    std::vector<Item> coming = list_.outlook.FindComing();
    // A sender has hung up since the next item was prepared: what stands in for it isn't open yet.
    const bool mayStandIn = coming.size() > 1 && list_.outlook.PreparesNext() && list_.outlook.CanPlay(coming.back());
    if (mayStandIn && list_.outlook.ReadinessOf(coming.back()) == Readiness::Closed) OpenOnPool(coming.back());
    std::ranges::copy(FindWaiting(list_), std::back_inserter(coming));
    if (!coming.empty()) list_.disks.AskDisks(coming.front());
    for (const Item& feed : list_.outlook.FindSoon())
        if (feed->Record()->opening.Get().MayCallAgain()) OpenOnPool(feed);
    GoneFilms gone(list_);
    for (const Item& item : coming) {
        if (const NestedList nested(item); nested && !nested->IsPlaying()) nested->starter.OpenNextAgain();
        if (list_.switcher.FadesOut(item)) continue;
        if (item->IsBreak()) FilmDisks::AskDisk(item);
        const bool isPassed = item != coming.front() && list_.disks.PassSilentDisk(item);
        if (Outlook::IsRemote(item) ? IsToBeCalled(list_, item)
                                    : !isPassed && IsToBeTried(list_, item) && !gone.Pass(item))
            OpenOnPool(item);
    }
}

bool ItemStarter::OpenBackgroundAgain(const Item& background) {
    const bool isMissing = list_.outlook.ReadinessOf(background) == Readiness::Missing;
    if (isMissing && background->Record()->opening.Get().MayCallAgain())
        OpenOnPool(background, list_.standBy.Request());
    return !isMissing;
}

bool ItemStarter::IsOnItsWay(const Item& item, ItemOpening::Clock::time_point turn) {
    if (!Outlook::IsRemote(item)) {
        const bool hasOwnTime = item->IsBreak() && item->HasClockTime();
        if (hasOwnTime) OpenOnPool(item, list_.standBy.Request());
        return hasOwnTime ? Outlook::IsOpening(item) : item->IsBreak() && list_.outlook.IsHung(item);
    }
    if (list_.ports.AwaitsPort(item)) return false;
    const ItemOpening::State before = item->Record()->opening.Get();
    const auto now = ItemOpening::Clock::now();
    if (list_.outlook.ReadinessOf(item) != Readiness::Missing) {
        const Item source = NestedList::SourceOf(item);    // a nested list may start it only at its turn
        const bool isFilling = source->Phase() == ePP_Running && Outlook::SilenceOf(source) != kEndOfTime &&
                               (Outlook::IsSilent(source) || !Outlook::HasFrame(source));
        return isFilling && now < Awaited{.isFilling = true, .tries = before}.HopedUntil(Wanted::AsBreak, turn);
    }
    const bool isTurnsFirst = before.began < turn && (!before.EndedInVain() || before.HasMissed(now));
    if (isTurnsFirst || before.IsOver(kCallsAgain) || before.result == E_ABORT) OpenOnPool(item);
    return list_.outlook.MayStillCome(item, Wanted::AtStart, turn);    // whatever the try under way comes to
}

}    // namespace nolvaret
