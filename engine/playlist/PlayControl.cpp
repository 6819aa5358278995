#include "playlist/PlayControl.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "foundation/ValueText.h"
#include "framework/HeardEvent.h"
#include "packer/IZPackerImpl.h"
#include "playlist/ListOptions.h"
#include "playlist/ListRules.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {
namespace {

using Item = ItemList::Item;

constexpr std::chrono::seconds kBackgroundDelay{1};
constexpr std::chrono::milliseconds kRewindDelay{50};    // "EOL" is out by then
constexpr std::chrono::milliseconds kStepAgain{10};
constexpr int64_t kOnePicture = kSecond / 20;
constexpr double kInPicture = 0.001;                          // seconds: at 0 a list begins, also backwards
constexpr double kLongestTimer = 1e8, kLongestFrame = 0.1;    // seconds

// A client may have paused the object on air by itself; a nested list does that too, or one inside it.
void EndItsPause(const Item& playing, bool atTime, bool keepsWait) {
    eZState state = eZS_Closed;
    if (const NestedList nested(playing); nested)
        nested->play.GoOnWithOuter(atTime, keepsWait);
    else if (SUCCEEDED(playing->ObjectStateGet(&state)) && state == eZS_Paused)
        playing->ItemFilePlayStart();
}

// Since it has ended so, a client has moved the item's marks, queued another target or added a break there.
bool GetsMoreAtEnd(PlaylistParts& list, const Stretch& ended, const Item& item) {
    return ended.IsOver() || ActiveForm(item)->HasWaitingTarget() || list.breaks.GetsMoreAtEnd(item);
}

}    // namespace

// ---- As clients ask for it ----

HRESULT PlayControl::Start() {
    list_.history.Note(History::Started);
    return SetPlayState_I(-1);
}

HRESULT PlayControl::SetPlayState_I(double pauseSeconds, Cause cause) {
    const History::Moment begin = History::Now();
    const bool mayWait = !ListLocks::IsInAnyStep();
    const std::optional<HRESULT> hr = TryPlayState(pauseSeconds, cause, begin, mayWait);
    return hr ? *hr : TryPlayState(pauseSeconds, cause, begin, false).value_or(E_FAIL);
}

std::optional<HRESULT> PlayControl::TryPlayState(double pauseSeconds, Cause cause, History::Moment begin,
                                                 bool mayWait) {
    const auto isOvertaken = [this, begin] { return list_.history.Has(History::Stopped, begin); };
    SuspendWait();
    const Item first = mayWait && !list_.IsPlaying() ? FindFirst() : Item();
    const bool isOpenFeed = first && Outlook::IsRemote(first) && list_.outlook.ReadinessOf(first) == Readiness::Ready;
    if (!list_.IsPlaying())
        OpenFirst();
    else if (pauseSeconds < 0)
        list_.conductor.EndSilence();
    ApiHold api(list_.locks, "SetPlayState_I");
    if (isOvertaken()) return S_OK;
    if (!api) {    // the step under way may be waiting for this thread
        list_.Later({}, [this, pauseSeconds, cause, isOvertaken] {
            ApiHold later(list_.locks, "SetPlayState_I");
            if (!isOvertaken() && list_.owner.ListState() > eZS_Closed) SetPlayState_I(pauseSeconds, cause);
        });
        return S_OK;
    }
    SuspendWait();    // one that the step before this has begun
    list_.history.Note(History::Ordered);
    if (list_.IsPlaying()) {
        ChangePlaying(pauseSeconds, cause);
        return S_OK;
    }
    const Item awaited = pauseSeconds < 0 ? TakeAwaited() : FindAwaited();
    if (list_.history.HasEnded()) list_.history.Note(History::Left);    // it starts anew
    if (list_.owner.ListState() <= eZS_Closed) {
        const HRESULT hr = QueryFor<IZObject>(list_.owner.Identity())->ObjectStart();
        if (FAILED(hr) && hr != E_ABORT) return hr;
        if (isOvertaken() || list_.IsPlaying()) return S_OK;    // a handler has closed, stopped or started the list
    }
    if (isOpenFeed && list_.outlook.ReadinessOf(first) == Readiness::Missing) {
        Change([&](Standing& now) { now.awaited.item = awaited; });
        return {};
    }

    list_.owner.Output().TimedStopSet_I(0);
    if (const std::optional<HRESULT> result = GoToStart(pauseSeconds, awaited)) return result;
    return StartStopped(pauseSeconds, cause, awaited);
}

// From where the list stands to what it starts with. A result: nothing starts now.
std::optional<HRESULT> PlayControl::GoToStart(double pauseSeconds, const Item& awaited) {
    list_.next.GoOnBehindFade(true);
    RewindAfterEnd();
    ReturnToMissed();
    // What the item has got at its end comes first, unless the time of what follows has come.
    const Item left = list_.items.Current();
    const bool isDue = awaited && (awaited == left || !list_.next.IsEarly(awaited));
    const Standing before = Now();
    const bool isBehind = before.place == Place::Behind && before.shown.played.IsOf(left);
    if (!isDue && isBehind && GetsMoreAtEnd(list_, before.shown.played, left)) {
        Change([&](Standing& now) {
            now.place = Place::Inside;
            now.shown.played = {};
            now.awaited.item = awaited;
        });
        left->ReturnToEnd();
    }
    if (StandsOnAwaited(awaited)) {
        const HRESULT hr = GoBeforeAwaited(awaited);
        if (hr == PLAYLIST_S_WAITS && pauseSeconds == 0) SuspendWait();
        if (FAILED(hr) || hr == PLAYLIST_S_WAITS) return FAILED(hr) ? hr : S_OK;
    }
    if (!WaitsBehindCurrent()) return std::nullopt;
    const History::Moment begin = History::Now();
    const HRESULT hr = list_.next.GoOnBehindWait(awaited);
    const bool isOrdered = list_.history.Has(History::Ordered, begin);    // by an entry `pause` on the way
    if (hr == PLAYLIST_S_WAITS && pauseSeconds == 0) SuspendWait();       // only that time starts the list now
    if (hr == PLAYLIST_S_WAITS) return S_OK;
    if (hr == PLAYLIST_E_END && !(isOrdered && list_.history.HasEnded())) ListEnded();
    if (FAILED(hr) || isOrdered) return hr == PLAYLIST_E_END ? S_OK : hr;
    const bool stays = hr == PLAYLIST_S_STAY;    // the last picture comes again first
    Change([&](Standing& now) {
        now.place = stays ? Place::Ended : Place::Inside;
        if (stays) now.awaited.item = awaited;
    });
    return std::nullopt;
}

HRESULT PlayControl::StartStopped(double pauseSeconds, Cause cause, const Item& awaited) {
    if (const Item first = HasNeverPlayed() ? list_.position.FindFirst() : Item();
        first && first != list_.items.Current()) {
        list_.items.SetCurrent(first);
        list_.starter.InitCur(first);
    }
    // An object sends its end of stream once. A seek to its last picture makes it end again, so that the list moves on;
    // news that have come since do so too.
    const bool standsAtEnd = Now().place == Place::Ended;
    ForgetEnd();
    if (const Item last = list_.items.Current(); last && !last->IsInterrupted() && (standsAtEnd || StandsBehind(last)))
        last->ItemFilePosSet(ToSeconds(last->Position()) + (last->IsPlaylistItem() ? kInPicture : 0));
    const HRESULT hr = [&] {
        const struct Scope {
            std::atomic<Starting>& starting;
            ~Scope() { starting = Starting::No; }
        } scope{starting_};
        starting_ = cause == Cause::StopOver || pauseSeconds >= 0 ? Starting::KeepsWaits : Starting::Plainly;
        return PlaylistStart(pauseSeconds, cause);
    }();
    if (SUCCEEDED(hr)) {
        if (pauseSeconds < 0 && !standsAtEnd) MarkBegun(awaited);
        return S_OK;
    }
    if (hr != PLAYLIST_E_NO_CURRENT) list_.owner.Output().ProgrammeSetOver_I(true);    // also if it has never played
    const bool isEmpty = std::ranges::all_of(list_.items.Items(), [](const Item& item) { return item->IsCommand(); });
    if (isEmpty) list_.owner.Output().TimedStopSet_I(0);    // else its command would stop the list for ever
    PlaylistStop();
    if (hr == PLAYLIST_E_END) {
        if (isEmpty) return E_FAIL;
        ListEnded();
        return S_OK;
    }
    return hr == PLAYLIST_E_NO_CURRENT ? S_OK : hr;    // clients start an empty list to see its background
}

void PlayControl::GoOnWithOuter(bool atTime, bool keepsWait) {
    if (list_.IsPlaying()) list_.conductor.EndSilence();
    ApiHold api(list_.locks, "GoOnWithOuter");
    if (!api) return list_.Later({}, [this, atTime, keepsWait] { GoOnWithOuter(atTime, keepsWait); });
    if (!list_.IsPlaying()) return;           // it has ended at this moment
    if (atTime && PauseLeft() > 0) return;    // it begins with that
    if (keepsWait && FindAwaited()) return;
    SuspendWait();
    list_.history.Note(History::Ordered);
    ChangePlaying(-1, atTime ? Cause::StartTime : Cause::Client, keepsWait);
}

HRESULT PlayControl::SendSince(History::Moment call, const std::function<HRESULT()>& send) {
    ApiHold api(list_.locks, "SendSince");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    const bool isHalted = list_.history.IsHalted() && list_.history.Has(History::Halted, call);
    const HRESULT hr = send();
    return SUCCEEDED(hr) && isHalted ? SetPlayState_I(-1) : hr;
}

// It plays on behind a stop until this list starts again.
bool PlayControl::HasEndedOffAir(const Item& item) const {
    const NestedList nested(item);
    const History::Moment came = list_.history.Last(History::Moved);    // to this item
    return nested && nested->owner.ListState() == eZS_Stopped && nested->play.Now().place != Place::Inside &&
           nested->history.HasEnded() && nested->history.Has(History::Ended, came) &&
           list_.history.Has(History::Stopped, came);
}

// Before the start of a closed list. If that takes long the background comes on air meanwhile.
void PlayControl::OpenFirst() {
    const auto opening = std::make_shared<const History::Moment>(History::Now());
    list_.Later(kBackgroundDelay, [this, begun = std::weak_ptr(opening)] {
        const auto begin = begun.lock();
        const bool isOver = !begin || list_.history.Has(History::Stopped, *begin);
        if (!isOver && list_.owner.ListState() == eZS_Closed) QueryFor<IZObject>(list_.owner.Identity())->ObjectStart();
    });
    list_.background.Open();
    list_.position.LearnLengthsToMarks();
    list_.standBy.OpenTarget(FindNextStart(), -1);
    list_.background.WaitAWhile();
}

Item PlayControl::FindFirst() const { return list_.outlook.BehindCommands(FindNextStart()); }

Item PlayControl::FindNextStart() const {
    ListHold hold(list_.locks, LockMode::Read, "FindNextStart");
    if (!hold) return nullptr;
    if (!ListLocks::IsInAnyStep()) {    // which would wait for what may never open
        if (WillRewind()) return list_.position.FindBeginning();
        const Item missed = Missed();
        const bool isHung = missed && !Outlook::IsRemote(missed) && missed->Record()->opening.Get().HasJustHung();
        if (list_.items.IndexOf(missed) >= 0 && !isHung) return missed;
    }
    const Item awaited = FindAwaited();
    if (WaitsBehindCurrent()) return list_.next.FindOnward(EndedBehind(), awaited);
    const Item put = StandsOnAwaited(awaited) ? FindPutBefore(awaited) : Item();
    return put ? put : list_.position.FindFirst();
}

Item PlayControl::FindOnAir() const {
    if (const Item entering = list_.starter.Entering()) return entering;
    // A start of the stopped list would begin with what has been put in front of the awaited film.
    const bool waits = list_.IsPlaying() ? Now().place == Place::Behind : Waits();
    if (const Item awaited = waits ? FindAwaitedFilm() : Item()) return ActiveForm(awaited);
    if (!list_.IsPlaying()) return ActiveForm(FindFirst());
    const Item playing = list_.GetPlayingItem();    // a command, if the list begins with that
    return playing && playing->IsCommand() ? ActiveForm(list_.outlook.BehindCommands(playing)) : playing;
}

// So does a list that has ended without a rewind, once it has got another film.
bool PlayControl::WaitsBehindCurrent() const {
    const Item current = list_.items.Current();
    const Standing now = Now();
    if (now.place != Place::Ended)
        return now.place == Place::Behind && !list_.IsPlaying() && now.shown.played.IsOf(current);
    if (EndedBehind() != current) return true;
    if (!current) return false;
    // A transition to the background has taken its object, and left a closed one.
    const ePlayPhase phase = current->Phase();
    const bool hasEnded = phase == ePP_Ended || (phase == ePP_Closed && !current->Record()->cue.IsSeeked());
    return hasEnded && !current->HasWaitingTarget() && list_.next.HasFilmBehind(current, false);
}

// Under the background, as where "skip" has found nothing to play, or under the last picture of an item that was
// removed: that is no place that a client has chosen.
bool PlayControl::StandsOnAwaited(const Item& awaited) const {
    if (!awaited || awaited != list_.items.Current() || Now().awaited.isSought || !list_.next.IsEarly(awaited))
        return false;
    if (list_.IsPlaying()) return StandsBefore(awaited->Identity());
    return list_.items.Background() && !WaitsBehindCurrent() &&
           (ShowsOther(list_.next.FindWait(awaited).rule) || StandsBehindRemoved());
}

// To what has been put there. PLAYLIST_S_WAITS: there is nothing, and the list waits on.
HRESULT PlayControl::GoBeforeAwaited(const Item& awaited) {
    AwaitStart(awaited);    // unless the list leaves it now
    const Item first = FindPutBefore(awaited);
    return first ? list_.position.PlaylistPosSet_I(first->Identity(), 0) : PLAYLIST_S_WAITS;
}

// A film has come in front of this item since the one before it ended. What plays first then.
Item PlayControl::FindPutBefore(const Item& awaited) const {
    const Standing now = Now();
    const std::vector<Item> before = list_.items.EntriesUpTo(list_.items.IndexOf(awaited));
    const auto ended = std::ranges::find_if(before, [&](const Item& item) {
        return item != awaited && now.shown.played.IsOf(item);    // they may share an object
    });
    if (ended != before.end()) return list_.next.FindInFront(*ended, awaited, true);
    return StandsBehindRemoved() ? list_.next.FindInFront(now.passed, awaited, true) : Item();
}

bool PlayControl::StandsBehindRemoved() const {
    const Stretch played = Now().shown.played;
    return played != Stretch() &&
           std::ranges::none_of(list_.items.Items(), [&](const Item& item) { return played.IsOf(item); });
}

void PlayControl::ChangePlaying(double pauseSeconds, Cause cause, bool keepsWaitInside) {
    const eZState before = list_.owner.ListState();
    // An entry `pause` that the operator steps over: his pause goes on, and no further.
    if (pauseSeconds >= 0 && before == eZS_Paused && list_.next.RunsCommand()) return;
    // By a handler of the command whose turn it is: the list goes on behind that anyhow.
    if (pauseSeconds < 0 && before == eZS_Running && list_.next.IsLeaving(list_.items.Current())) return;
    const Item awaited = pauseSeconds < 0 ? TakeAwaited() : Item();
    if (before == eZS_Paused && StandsOnAwaited(awaited) && GoBeforeAwaited(awaited) == PLAYLIST_S_WAITS) {
        list_.owner.Output().PauseOn_I(0);
        return list_.FireEvent("pause", FormatFixed(0, 3));
    }
    const Item held = WithoutCommand(list_.items.Current());
    // The operator steps through the item that the list waits for.
    if (pauseSeconds == 0 && before == eZS_Paused && held && !held->IsInterrupted()) EndWaitFor(held);
    const bool hasNothing = held && (held->IsCommand() || list_.items.IndexOf(held) < 0);    // it has left the list
    if (pauseSeconds < 0 && (before == eZS_Paused || hasNothing)) {
        // The output stays paused meanwhile, or the last picture of an item would go out, and end it, once more.
        list_.owner.SetListState(eZS_Running);
        MoveOnAfterPause(awaited, true);
        MarkBegun(awaited);
        if (list_.owner.ListState() != eZS_Running) return;    // what plays now has paused or stopped the list again
    }
    if (const Item playing = list_.GetPlayingItem(); pauseSeconds < 0 && playing)
        EndItsPause(playing, cause == Cause::StartTime, keepsWaitInside);
    SetRunState(pauseSeconds);
    const eZState now = list_.owner.ListState();
    if (now == before || (now == eZS_Paused && IsStarting())) return;    // the start tells it when it is on air
    list_.FireEvent(now == eZS_Paused ? "pause" : "start", FormatFixed(pauseSeconds, 3));
}

void PlayControl::SetRunState(double pauseSeconds) {
    const bool pauses = pauseSeconds >= 0;
    if (!pauses) Change(&Standing::Run);
    // Only a client who pauses a list that pauses already steps to another picture. At an end that would be the last
    // one, and end once more: a list that waits there waits on.
    const Standing now = Now();
    const bool steps = list_.owner.ListState() == eZS_Paused && !(now.place == Place::Behind && now.SuspendedFor());
    if (pauses && !steps)
        list_.owner.Output().PauseOn_I(pauseSeconds);
    else
        list_.owner.Output().SetRunState_I(pauseSeconds, pauses ? eRS_Paused : eRS_Running);
    list_.owner.SetListState(pauses ? eZS_Paused : eZS_Running);
    list_.history.Note(History::Played);
    list_.titles.FollowPause();    // at once: theirs may be over before the next review
}

double PlayControl::PauseLeft() const {
    return list_.owner.ListState() == eZS_Paused ? list_.owner.Output().GetPauseRemaining() : -1;
}

History::Moment PlayControl::EndStarts() {
    const History::Moment stop = list_.history.Note(History::Stopped);
    list_.standBy.EndWaits();
    return stop;
}

void PlayControl::Stop(double seconds, bool inTurn) {
    list_.history.Note(History::Left);
    Change(&Standing::Stop);
    // In its turn: a client may be sending the list on.
    const History::Moment stop = inTurn ? list_.history.Note(History::Stopped) : EndStarts();
    ApiHold api(list_.locks, "FilePlayStop");
    if (!api) return list_.Later({}, [this, seconds] { Stop(seconds); });
    SuspendWait();    // one that the step before this has begun
    // Behind the end it would start the list anew.
    if (!list_.history.HasPlayed() && !FindAwaited()) seconds = 0;
    const bool hasPlayed = list_.IsPlaying() && !Now().isShortStop;
    const double pause = inTurn || list_.next.RunsCommand() ? PauseLeft() : -1;
    // The list around this one would take a stop for the end, and here is no background to show.
    if (seconds > 0 && list_.IsPlaying() && list_.owner.Output().GetInternalReceiver() > 0) {
        StandOnFirstPicture();
        Change([](Standing& now) { now.isShortStop = true; });
        Pause(pause == 0 ? 0 : seconds + std::max(pause, 0.0));
        return TellStop(seconds, hasPlayed);
    }
    list_.history.Note(History::Ordered);
    if (const Item left = list_.IsPlaying() ? WithoutCommand(list_.items.Current()) : Item()) left->EndNews();
    Change([&, wasOnAir = list_.IsPlaying(),
            onAir = Stretch(inTurn ? Item() : WithoutCommand(list_.items.Current()))](Standing& now) {
        if (wasOnAir) now.left.onAir = onAir;
        now.left.pause = pause;
    });
    list_.owner.Output().TimedStopSet_I(seconds);
    if (StandsAtEnd())
        StopInPause();
    else if (list_.IsPlaying())
        StopOnAir();
    else if (list_.owner.ListState() == eZS_Stopped)
        StayStopped();
    TellStop(seconds, hasPlayed);
    if (seconds <= 0) return;
    list_.conductor.Watch();
    WatchTimedStop(seconds, stop);
}

// Its handler may stop the list once more.
void PlayControl::TellStop(double seconds, bool hasPlayed) {
    if (hasPlayed || !HeardEvent::IsHere(list_.owner.Identity(), "stop", seconds))
        list_.FireEvent("stop", FormatFixed(seconds, 3));
}

void PlayControl::StopOnAir() {
    const Item current = list_.items.Current();
    const bool hasOnlyWaited = HasAwaited(current) && !Now().awaited.isSought,
               hasNews = current && current->IsInterrupted();
    PlaylistStop();
    // The picture that stood until its time comes again.
    if (hasOnlyWaited && hasNews)
        current->BeginNewsAgain();
    else if (hasOnlyWaited && !list_.switcher.SendBehindFade(current, -1))
        current->ItemFilePosSet(-1);
}

// Counts by the clock while no frames of a background do.
void PlayControl::WatchTimedStop(double seconds, History::Moment stop) {
    const double before = list_.owner.Output().TimedStopGet_I();
    const auto delay = std::chrono::milliseconds(std::lround(std::min(seconds, kLongestTimer) * 1000));
    list_.Later(delay, [this, before, stop] {
        const double left = list_.owner.Output().TimedStopGet_I();
        const bool isOver = list_.history.Has(History::Stopped, stop) || list_.owner.ListState() != eZS_Stopped;
        if (isOver || left <= 0) return;
        if (list_.items.Background() && left < before) return WatchTimedStop(left + kLongestFrame, stop);
        if (list_.owner.Output().TimedStopEnd_I()) GoOnAfterStop();
    });
}

void PlayControl::GoOnAfterStop() {
    const auto isOvertaken = [this, begin = History::Now()] { return list_.history.Has(History::Stopped, begin); };
    if (list_.standBy.IsBeingMoved()) {    // the stop lasts until then, and that call may end it
        return list_.Later(kStepAgain, [this, isOvertaken] {
            if (!isOvertaken() && list_.owner.Output().HasTimedStop_I()) GoOnAfterStop();
        });
    }
    const auto goOnLater = [this, isOvertaken] {
        list_.Later({}, [this, isOvertaken] {
            if (!isOvertaken()) GoOnAfterStop();
        });
    };
    const Item first = FindFirst();
    // The background plays on meanwhile.
    if (IsDeliveringThread() && (list_.outlook.MustOpen(first) || IsHeldUp())) return goOnLater();
    list_.standBy.OpenForList(first);
    ApiHold api(list_.locks, "GoOnAfterStop");
    if (!api) return goOnLater();
    if (isOvertaken() || list_.owner.ListState() != eZS_Stopped) return;    // a client wants something else by now
    list_.next.GoOnBehindFade(false);
    ReviewBehindStop();
    const Item early = FindEarly(), awaited = early ? early : Now().WaitsFor();
    if (awaited && ShowsOther(list_.next.FindWait(awaited).Now())) return WaitOn(awaited);
    list_.owner.Output().FireOwnEvent("start", "stop-done");
    SetPlayState_I(early ? 0 : Now().left.pause, Cause::StopOver);
    if (FindEarly()) WaitOn(early);
}

// An edit may have put another item into the place of what the list had come to, or given that a start time.
void PlayControl::ReviewBehindStop() {
    if (!list_.history.HasPlayed() || FindAwaited() || WaitsBehindCurrent()) return;
    const Item before = list_.items.Current(), first = list_.position.FindFirst();
    if (!first || first->IsCommand() || Now().left.onAir.IsOf(first)) return;
    if (HasBegun(first) || !list_.next.IsEarly(first)) return;
    if (first != before) {
        list_.items.SetCurrent(first);
        list_.starter.InitCur(first);
        list_.next.SettleNext(before);
    }
    list_.next.PassOverEarly();
    if (first != list_.items.Current()) return;
    AwaitStart(first);
    SuspendWait();
}

// ---- At the end of an item ----

bool PlayControl::HasEnded() const { return !list_.IsPlaying() && Now().place >= Place::Behind; }

void PlayControl::ForgetPendingNext() {
    if (list_.IsPlaying()) Change(&Standing::GoOn);
}

void PlayControl::StandOn(const Item& item) {
    Change([shown = Standing::Shown{Stretch(item), list_.owner.Output().Pictures()}](Standing& now) {
        now.shown = shown;
    });
}

void PlayControl::LeaveCommand(const Item& entry) {
    const Item held = WithoutCommand(entry);
    if (entry != list_.items.Current() || held == entry || list_.items.IndexOf(held) < 0) return;
    const Item itsBreak = held->GetActiveItem();    // may have shown that picture
    list_.next.ReturnFromCommand();
    held->SetActive(itsBreak);
    if (list_.IsPlaying()) GoTo(Place::Behind);
}

void PlayControl::LeaveCommandBehind(int32_t index) {
    const Item command = list_.items.Current();
    const bool isBehindItem = index > list_.items.IndexOf(WithoutCommand(command));
    if (isBehindItem == (index < list_.items.IndexOf(command))) LeaveCommand(command);    // in either direction
}

bool PlayControl::HasPictureAtEnd() const { return Now().shown.pictures != list_.owner.Output().Pictures(); }

void PlayControl::PauseAtEnd(double pauseSeconds, bool isSilent) {
    StandOn(list_.items.Current());
    Change([&, playing = list_.GetPlayingItem()](Standing& now) {
        now.cover = {.item = isSilent ? playing : Item(), .isSilent = isSilent};
        now.place = Place::Behind;    // before the pause, which a handler may lift at once
    });
    Pause(pauseSeconds);
}

void PlayControl::PauseBefore(const Item& item, bool isSilent) {
    StandOn(list_.items.Current());
    Change([&](Standing& now) { now.cover = {.item = item, .isHidden = true, .isSilent = isSilent}; });
    Pause(0);
}

// Until a client sends the list there, as by a step.
bool PlayControl::StandsBefore(IUnknown* source) const {
    const Standing now = Now();
    return now.cover.isHidden && !now.awaited.isSought && IsSameItem(now.cover.item->Identity(), source);
}

void PlayControl::Pause(double seconds) {
    list_.history.Note(History::Ordered);
    if (list_.owner.ListState() == eZS_Paused)
        list_.owner.Output().PauseOn_I(seconds);
    else
        ChangePlaying(seconds);
}

void PlayControl::PauseAtStart(double seconds) {
    StandOnFirstPicture();
    const bool pauses = list_.owner.ListState() == eZS_Paused;
    if (pauses && list_.owner.Output().GetPauseRemaining() == 0) return;
    if (IsStarting() && !pauses)
        SetRunState(seconds);
    else
        Pause(seconds);
}

void PlayControl::StandOnFirstPicture() { list_.owner.Output().Transition().TransitionRelease(); }

void PlayControl::StopAtEnd() {
    const Item left = list_.items.Current();
    Change([played = Stretch(left)](Standing& now) { now.StandBehind(played); });
    if (left) left->MarkLeft();
    if (list_.IsPlaying()) LeaveAir();
}

// The next start goes on as one in the pause would: with what follows, unless the item has got more by then.
void PlayControl::StopInPause() {
    const Item current = list_.items.Current(), held = WithoutCommand(current);
    const Stretch ended = Now().shown.played;
    const bool isOver = (ended.IsOf(current) || ended.IsOf(held)) && !GetsMoreAtEnd(list_, ended, held);
    if (held != current && list_.items.IndexOf(held) >= 0) list_.next.ReturnFromCommand();    // which has had its turn
    if (isOver) return StopAtEnd();
    Change([](Standing& now) { now.shown.played = {}; });
    PlaylistStop();
}

Item PlayControl::FindAwaitedFilm() const { return list_.outlook.BehindCommands(FindAwaited()); }

void PlayControl::AwaitStart(const Item& item) {
    Change([&](Standing& now) { now.Await(item); });
    if (!item) return;
    list_.conductor.Watch();
    if (list_.next.FindWait(item).left <= 0) EndVainWait();    // since somebody has looked
}

Item PlayControl::TakeAwaited() {
    Item awaited;
    Change([&](Standing& now) { awaited = now.EndWait(); });
    return awaited;
}

bool PlayControl::IsInTurn(const Item& item) const {
    const Standing now = Now();
    return now.HasAwaited(item) && !now.awaited.isSought && !now.IsBehind(item);
}

Standing PlayControl::Leave(const Item& goal) {
    Standing before;
    Change([&, there = Stretch(goal)](Standing& now) { before = now.Send(goal, there); });
    return before;
}

Item PlayControl::FindEarly() const {
    const Item item = Now().SuspendedFor();
    const bool isInTurn = item && item == list_.items.Current() && !WaitsBehindCurrent();
    return isInTurn && list_.next.IsEarly(item) ? item : Item();
}

void PlayControl::WaitOn(const Item& item) {
    AwaitStart(item);
    EndVainWait();    // it may be skipped by now
}

void PlayControl::MarkBegun(const Item& item) {
    if (!item || item != list_.items.Current() || Awaits(item)) return;
    item->StartTime().UseUp(list_.scheduler.StartMoment(item.Get()));
    const NestedList nested(item);
    if (const Item first = nested ? nested->items.Current() : Item(); first && nested->next.IsEarly(first))
        nested->play.MarkBegun(first);
}

bool PlayControl::TakeBegun(const Item& item) {
    const bool hasBegun = HasBegun(item);
    item->StartTime().Come();
    return hasBegun;
}

bool PlayControl::HasBegun(const Item& item) const {
    const std::optional<History::Moment> begun = item->StartTime().UsedUp(list_.scheduler.StartMoment(item.Get()));
    return begun && !IsLeftSince(*begun);
}

// A nested list closes behind its turn, so what happens to the lists around it counts there too.
bool PlayControl::IsLeftSince(History::Moment moment) const {
    const NestedList outer = NestedList::Around(list_);
    return list_.history.Has(History::Left, moment) || (outer && outer->play.IsLeftSince(moment));
}

bool PlayControl::HasStayedSince(const Item& item) const { return !IsLeftSince(item->StartTime().CameAt()); }

bool PlayControl::IsToCome(const Item& awaited) const {
    return list_.items.IndexOf(awaited) >= 0 && list_.items.IsToPlay(awaited) && !awaited->IsEmptyPlaylistItem();
}

bool PlayControl::IsVainWait(const Item& awaited) const {
    if (!awaited) return false;
    ListHold hold(list_.locks, LockMode::Read, "IsVainWait");
    if (!hold || !IsToCome(awaited)) return true;
    if (awaited->IsCommand() && list_.scheduler.IsDue(awaited.Get())) return false;    // the clock goes on with it
    const Wait wait = list_.next.FindWait(awaited);
    return wait.left <= 0 || (wait.Now() == WaitRule::Skip && list_.next.FindUnscheduled(awaited));
}

// The same with a nested list and those in it held: in the middle of a step they may seem to begin with nothing. Empty:
// one of them can't be held now.
std::optional<bool> PlayControl::IsVainBetweenSteps(const Item& awaited, const Item& inside) const {
    if (!inside || !inside->IsPlaylistItem()) return IsVainWait(awaited);
    const NestedList nested(inside);
    ApiHold api(nested->locks, "IsVainBetweenSteps");
    return api ? IsVainBetweenSteps(awaited, nested.Source()) : std::nullopt;
}

void PlayControl::EndVainWait() {
    if (Waits()) list_.Later({}, [this] { ReviewWait(); });    // at once: it opens what follows while this step ends
}

void PlayControl::WaitOnward() {
    if (!Waits()) AwaitStart(list_.items.Current());
    EndVainWait();
}

void PlayControl::ReviewWait() {
    bool isOver = false;    // for good: what makes the wait vain again calls this again, and nothing is open yet
    list_.standBy.WaitForNext([&] { return isOver |= !IsVainWait(Now().WaitsFor()); });
    if (isOver) return;
    ApiHold api(list_.locks, "ReviewWait");
    const Item awaited = Now().WaitsFor();    // once: a start takes it away before its step
    const std::optional<bool> isVain = api ? IsVainBetweenSteps(awaited, awaited) : std::nullopt;
    if (!isVain) return list_.Later(kStepAgain, [this] { EndVainWait(); });
    if (!*isVain) return;
    if (!IsToCome(awaited) && awaited == list_.items.Current()) {
        // Its first picture stands, as if it were its last, or the background covers that.
        Change([played = Stretch(awaited)](Standing& now) { now.StandBehind(played); });
    } else if (awaited->IsPlaylistItem()) {
        list_.next.ReenterAwaited(awaited);
    }
    if (awaited == list_.items.Current()) list_.next.PassOverEarly();
    SetPlayState_I(-1);
}

void PlayControl::HoldLastPicture(IUnknown* source, bool waits) {
    const Stretch shown(list_.GetPlayingItem());
    list_.Later({}, [this, source = ComPtr<IUnknown>(source), waits, shown] {
        const std::function<bool()> isOver = [&] { return shown.IsOver(); };    // the pause holds what came since
        const KeptFrameScope kept(isOver);
        PlaylistOutput& output = list_.owner.Output();
        for (uint64_t steps = output.StepsTaken(); output.HoldLastPicture(source.Get(), waits);) {
            const uint64_t taken = output.StepsTaken();
            if (std::exchange(steps, taken) == taken || isOver() || !StandsAtEnd()) return;
            // A step has led to its end once more, as with a film.
            list_.conductor.Tell(Conductor::Fact::End, source.Get(),
                                 [this, source, shown] { return list_.next.TakeEnd(source.Get(), false, shown); });
            if (isOver() || !StandsAtEnd()) return;
        }
        if (list_.owner.ListState() == eZS_Paused) SetPlayState_I(-1);    // nothing has been shown yet
    });
}

HRESULT PlayControl::PlayPendingNext() {
    ApiHold api(list_.locks, "PlayPendingNext");
    if (!api || list_.owner.ListState() != eZS_Paused) return Z_E_INDEX;
    SuspendWait();
    if (const Item early = FindEarly()) {
        list_.owner.Output().PauseOn_I(0);
        WaitOn(early);
        list_.FireEvent("pause", FormatFixed(0, 3));
        return S_OK;
    }
    const Item awaited = TakeAwaited();
    list_.owner.SetListState(eZS_Running);    // or the next pause would be no news
    return MoveOnAfterPause(awaited);
}

HRESULT PlayControl::GoOnWithCommand(const Item& command) {
    ForgetEnd();
    AwaitStart(nullptr);
    if (!list_.IsPlaying() && command == list_.items.Current()) {    // the start executes it
        list_.scheduler.LeaveRun(command.Get());
        return SetPlayState_I(-1);
    }
    const bool wasPaused = list_.owner.ListState() == eZS_Paused;
    if (wasPaused) list_.owner.SetListState(eZS_Running);    // or an entry `pause` would take the wait for a client's
    const History::Moment begin = History::Now();
    const HRESULT hr = list_.next.GoOnWithCommand(command);
    if (hr == PLAYLIST_E_END) {
        ListEnded();
        return S_OK;
    }
    if (FAILED(hr) || list_.history.Has(History::Ordered, begin)) return hr;    // it has paused or stopped the list
    if (!wasPaused) return SetPlayState_I(-1);
    SetRunState(-1);
    list_.FireEvent("start", FormatFixed(-1, 3));
    return S_OK;
}

HRESULT PlayControl::EndWait() {
    ForgetEnd();
    const HRESULT hr = list_.next.MoveOn(true);
    if (hr != PLAYLIST_E_END) return hr;
    ListEnded();
    return S_OK;
}

void PlayControl::ReturnTo(const Standing& before) {
    Change([&](Standing& now) { now.TakeBack(before); });
    if (Waits()) list_.conductor.Watch();
}

bool PlayControl::StandsAtEnd() const {
    const Item current = list_.items.Current();
    return list_.owner.ListState() == eZS_Paused && current && (current->IsCommand() || Now().place == Place::Behind);
}

bool PlayControl::IsHeldUp() const {
    return QueryFor<IZContainer_I>(list_.owner.Identity())->IsClocked_I() && !list_.locks.AreFreeInTime();
}

// The thread that asks sends the pictures of the pause, so another one waits.
bool PlayControl::IsNextOpening() {
    if (!StandsAtEnd() || !QueryFor<IZContainer_I>(list_.owner.Identity())->IsClocked_I()) return false;
    if (list_.standBy.IsBeingMovedAtEnd()) return true;
    if (!nextOpening_ || list_.history.Has(History::Ordered, nextOpening_->begin)) {    // it is another pause
        if (!list_.outlook.MustOpenNext()) return false;
        nextOpening_ = std::make_shared<NextOpening>();
        list_.Later({}, [this, opening = nextOpening_] {
            list_.standBy.WaitForNext(
                [&] { return list_.history.Has(History::Ordered, opening->begin) || !StandsAtEnd(); });
            opening->isOver = true;
        });
    }
    return !nextOpening_->isOver;
}

bool PlayControl::IsSilentBehind(IUnknown* source) const {
    const Standing now = Now();
    return now.isShortStop || (now.cover.isSilent && now.cover.item && IsSameItem(now.cover.item->Identity(), source));
}

bool PlayControl::WillGoOn() const {
    return list_.owner.ListState() == eZS_Stopped && (Waits() || list_.owner.Output().TimedStopGet_I() > 0);
}

// `isStarted`: by a client, and not since its time is over.
HRESULT PlayControl::MoveOnAfterPause(const Item& awaited, bool isStarted) {
    const Standing before = Now();
    const bool isPending = before.place == Place::Behind;
    ForgetEnd();
    const Item current = list_.items.Current();
    if (!current || !(isPending || current->IsCommand())) return S_OK;
    const Item held = WithoutCommand(current);
    const bool isEntry = list_.items.IndexOf(held) >= 0;
    const Item playing = ActiveForm(held);
    const bool hasNews = playing != held && playing->IsInterrupted();    // which came for a break there
    auto goesOn = [&] { return held == current ? list_.breaks.GoesOnBehindPause(held) : held->GoesOnBehindItsEnd(); };
    if (isEntry && (hasNews || (before.shown.played.IsOf(held) && before.shown.played.IsOver()) || goesOn())) {
        if (held != current) list_.next.ReturnFromCommand();
        return S_OK;
    }
    const HRESULT hr = list_.next.MoveOn(false, awaited, isStarted);
    if (hr == PLAYLIST_E_END) ListEnded();
    return hr;
}

void PlayControl::ListEnded() {
    const bool rewinds = ReadOption(list_.owner.Tree(), list_options::kRewindAtEnd, "object");
    Change([&](Standing& now) { now.End(rewinds); });
    list_.owner.Output().SetRunState_I(0, eRS_Running);    // after a pause the background would stand still
    list_.owner.Output().TimedStopSet_I(0);                // of a command behind the last item
    list_.history.Note(History::Ended);
    PassEndUp();
    auto fireEnd = [this] { list_.FireEvent("EOL"); };
    if (list_.failures.HasPendingFailureEvents())
        list_.locks.WhenFree([this, fireEnd] {    // behind them: clients stop listening at the end
            list_.failures.WaitForFailureEvents();
            fireEnd();
        });
    else
        fireEnd();
    if (WillRewind()) RewindSoon();
}

// Not before this end has reached the outer list: the rewind's seek would recall the delivery that carries it, and that
// list would wait for ever. So the timer starts behind PassEndUp, and that of an earlier end does nothing. What the
// list begins with is opened before the step, which would hold up all clients' calls as long as its disk doesn't
// answer.
void PlayControl::RewindSoon() {
    auto rewind = [this, end = History::Now()] {
        auto isOver = [&] {
            return list_.history.Has(History::Ended, end) || !WillRewind() || list_.owner.ListState() != eZS_Stopped;
        };
        // Its last film may be needed for a fade, or get another one behind it.
        const bool isNeeded = NestedList::IsOnAir(list_) || (!list_.next.Repeats() && NestedList::MayGoOn(list_));
        if (!isOver() && isNeeded) return RewindSoon();
        if (const Item first = isOver() ? Item() : FindFirst()) list_.standBy.OpenAgain(first, isOver);
        ApiHold api(list_.locks, "RewindSoon");
        if (api && !isOver()) RewindAfterEnd();
    };
    list_.locks.WhenFree([this, rewind] { list_.Later(kRewindDelay, rewind); });
}

void PlayControl::PassEndUp() {
    list_.locks.WhenFree([this] {
        if (!list_.IsPlaying()) list_.owner.Output().PassEndUp();
    });
}

// Also for a start that comes before the timer: from where the list has ended, it would end again at once.
void PlayControl::RewindAfterEnd() {
    if (!WillRewind()) return;
    const Item first = list_.position.FindBeginning();
    const bool isClosed =
        first && list_.outlook.ReadinessOf(first) >= Readiness::Closed && first->Phase() != ePP_Running;
    if (!isClosed) {
        GoToBeginning();
        return;
    }
    // This step would hold up the background's frames until it is open, so the next start opens it.
    list_.items.SetLoopCount(0);
    list_.next.StandOnClosed(first);
    first->Record()->opening.Restart();
    if (first->Record()->opening.Get().isUnderWay) return;    // that start sends it to its beginning, too
    if (const NestedList nested(first); nested) {
        ApiHold api(nested->locks, "RewindAfterEnd");
        if (api) nested->play.RewindAfterEnd();
    } else {
        first->Record()->cue.MarkMoved();
        first->CueToStart(list_.Rate(), list_.items.TimeBeforeOut(first));
    }
    GoTo(Place::Rewound);
}

HRESULT PlayControl::GoToBeginning(ListPosition::Reason reason) {
    const HRESULT hr = list_.position.GoToBeginning(reason);
    if (SUCCEEDED(hr) && !list_.IsPlaying()) GoTo(Place::Rewound);
    return hr;
}

bool PlayControl::StandsAtBeginning() const {
    const bool isForward = list_.owner.PlaybackRate() > 0;
    const Place place = Now().place;
    return !list_.IsPlaying() && ((place == Place::Begins && isForward) || place == Place::Rewound);
}

void PlayControl::MarkBeginning() {
    Change(&Standing::Fill);
    list_.history.Note(History::Filled);
}

void PlayControl::ReviewBeginning() {
    if (!StandsAtBeginning()) return;
    ApiHold api(list_.locks, "ReviewBeginning");
    const Item before = list_.items.Current(), first = api ? list_.position.FindBeginning() : Item();
    if (!first || first == before || !StandsAtBeginning()) return;
    list_.items.SetCurrent(first);
    list_.starter.InitCur(first);
    list_.next.SettleNext(before);
}

void PlayControl::RewindOtherWay() {
    const Item current = list_.items.Current();
    if (const bool isInFilm = current && !current->IsCommand(); !list_.IsPlaying())
        Change([&](Standing& now) {
            if (isInFilm) now.GoOn();                                       // it goes back into that film
            if (now.place == Place::Rewound) now.place = Place::Rewinds;    // its beginning is the other one now
        });
    if (WillRewind()) RewindSoon();
    // At its time it begins where it does in this direction. On air its news wait in front of it, see TurnNews.
    const Item awaited = FindAwaited();
    if (awaited && !(awaited == current && awaited->InterruptedAt())) EndWaitFor(awaited);
    if (current && !list_.IsPlaying() && list_.history.IsHalted()) GoBackBeforeHalt(current);
}

void PlayControl::GoBackFromEnd() {
    if (list_.IsPlaying() || !HasEnded() || !NestedList::IsOnAir(list_)) return;
    const Item last = list_.items.Current();
    const bool hadBreak = last && (last->IsInBreak() || last->Breaks().IsOver());
    if (!last || last->IsCommand() || hadBreak) {    // that came behind the last film
        if (SUCCEEDED(GoToBeginning())) list_.Later({}, [this] { SetPlayState_I(-1); });
        return;
    }
    ForgetEnd();
    list_.history.Note(History::Played);
    list_.owner.SetListState(eZS_Running);
    if (NestedList::IsPaused(list_))    // on the last picture, which stands on
        last->ReturnTo(ToSeconds(last->Position()) + (last->IsPlaylistItem() ? kInPicture : 0));
    last->ItemFilePlayStart();
    list_.switcher.Reconnect(last);
}

bool PlayControl::GoOnBehindEnd() {
    ApiHold api(list_.locks, "GoOnBehindEnd");
    if (!api) return false;
    if (list_.next.Repeats()) return RepeatBehindEnd();
    if (!HasMoreBehindEnd()) return false;
    MarkEnded();    // and not back to its start
    return SUCCEEDED(SetPlayState_I(-1)) && list_.IsPlaying();
}

void PlayControl::Lose(const Item& entry, const Item& before, bool isLast) {
    const bool isEnd = isLast && !ReadOption(list_.owner.Tree(), list_options::kRewindAtEnd, "object");
    const bool isCurrent = entry == list_.items.Current();
    Change([&](Standing& now) { now.Lose(entry, before, isCurrent, isEnd); });
}

Item PlayControl::EndedBehind() const {
    const Standing now = Now();
    const bool isPassed = now.place >= Place::Behind && list_.items.IndexOf(now.passed) >= 0;
    return isPassed ? now.passed : list_.items.Current();
}

bool PlayControl::HasMoreBehindEnd() const {
    const Place place = Now().place;
    const bool hasEnded = list_.owner.ListState() == eZS_Stopped && (place == Place::Ended || place == Place::Rewinds);
    if (!hasEnded || list_.owner.PlaybackRate() < 0 || list_.next.Repeats()) return false;
    ListHold hold(list_.locks, LockMode::Read, "HasMoreBehindEnd");
    const Item last = hold ? WithoutCommand(EndedBehind()) : Item();
    return last && list_.next.HasFilmBehind(last, true);
}

bool PlayControl::StandsOn(IUnknown* object) const {
    const Item current = WithoutCommand(list_.items.Current());
    return (list_.IsPlaying() || Now().place == Place::Behind) && current && IsSameItem(current->Identity(), object);
}

bool PlayControl::RepeatBehindEnd() {
    if (list_.IsPlaying()) return list_.WaitsForItsTurn();    // a start of the outer list in a break has begun the pass
    const Place place = Now().place;                          // it rewinds while a break is on air
    const bool hasEnded = place == Place::Ended || place == Place::Rewinds || place == Place::Rewound;
    if (list_.owner.ListState() != eZS_Stopped || !hasEnded) return false;
    if (place == Place::Ended) GoTo(Place::Rewinds);
    return SUCCEEDED(SetPlayState_I(-1)) && list_.IsPlaying();
}

// An entry has stopped the list between two items, where it stands on the second: the first one comes again.
void PlayControl::GoBackBeforeHalt(const Item& current) {
    const int64_t played = current->PlayPosition();
    const bool wasForward = list_.owner.PlaybackRate() < 0;
    if ((wasForward ? played : current->GetItemPlayDuration() - played) > kOnePicture)
        return;    // it was sent elsewhere
    Item before = list_.items.FindNextPlayable(current, false);
    while (before && before->IsCommand()) before = list_.items.FindNextPlayable(before, false);
    if (!before) return;
    list_.items.SetCurrent(before);
    list_.starter.InitCur(before);
    list_.closer.Postpone(current);
}

void PlayControl::ReviewFirst(bool waitsForTurn) {
    const Item missed = Missed();
    if (!missed) return;
    if (!waitsForTurn) return ForgetMissed();
    if (list_.outlook.ReadinessOf(missed) != Readiness::Ready) return;
    ApiHold api(list_.locks, "ReviewFirst");
    if (api && list_.IsPlaying()) ReturnToMissed();
}

// It has been opened before this step, if it can be.
void PlayControl::ReturnToMissed() {
    const Standing::Missed missed = Now().missed;
    if (!missed.item) return;
    ForgetMissed();
    if (list_.items.IndexOf(missed.item) < 0) return;
    if (list_.outlook.ReadinessOf(missed.item) == Readiness::Ready)
        list_.position.PlaylistPosSet_I(missed.item->Identity(), missed.seconds);
    else
        list_.starter.PassOver(missed.item);
}

// ---- On air and off ----

HRESULT PlayControl::PlaylistStart(double pauseSeconds, Cause cause) {
    const Item chosen = list_.items.Current();
    list_.position.GoToFirst();
    SetRunState(pauseSeconds);
    if (!list_.items.Current()) return PLAYLIST_E_NO_CURRENT;
    StartedItem started;
    if (const HRESULT hr = StartFirst(cause, &started); hr != S_OK) return hr;
    if (chosen && chosen != started.Get())
        list_.next.SettleNext(chosen);
    else
        list_.next.ReviewNext();    // start times may have come since
    if (list_.IsPlaying()) list_.breaks.Resume();
    list_.breaks.Prepare();
    const Item first = list_.items.Current();    // a break may have moved the list
    if (!first || !list_.IsPlaying()) return S_FALSE;
    if (HRESULT hr = PutFirstOnAir(first, cause); FAILED(hr) || !list_.IsPlaying()) return hr;
    list_.PrepareRepeat();
    return S_OK;
}

HRESULT PlayControl::StartFirst(Cause cause, StartedItem* started) {
    NextItem::Start start;
    const HRESULT hr = list_.next.StartHere(cause == Cause::StopOver, &start);
    *started = std::move(start.item);
    if (SUCCEEDED(hr)) return *started ? S_OK : S_FALSE;
    if (hr == PLAYLIST_E_NOT_IN_LIST) return hr;
    if (start.missing.empty() || HasOthersThatPlay(start.missing)) return PLAYLIST_E_END;
    const auto lacksMemory = [](const Item& item) { return item->Record()->opening.Get().result == E_OUTOFMEMORY; };
    return std::ranges::any_of(start.missing, lacksMemory) ? E_OUTOFMEMORY : E_FAIL;
}

// Then a list in which nothing plays from here on has ended, and the next start begins it anew.
bool PlayControl::HasOthersThatPlay(const std::vector<Item>& missing) const {
    return std::ranges::any_of(list_.items.Items(), [&](const Item& other) {
        if (std::ranges::find(missing, other) != missing.end() || other->IsSkipped()) return false;
        const Readiness readiness = list_.outlook.ReadinessOf(other);
        return readiness == Readiness::Ready || readiness == Readiness::Closed;
    });
}

HRESULT PlayControl::PutFirstOnAir(const Item& item, Cause cause) {
    if (!list_.items.Background()) list_.owner.Output().RestartClock_I();
    const bool hasPaused = Now().left.pausedOn == Stretch(item);
    Change([](Standing& now) { now.left.pausedOn = {}; });
    const HRESULT hr = list_.switcher.SwitchWithTransition(list_.items.Background(), item, SwitchMode::Onward);
    if (hr != S_OK) return hr;
    TakeEndOffAir();
    if (cause != Cause::StartTime && !hasPaused && item->PlayPosition() == 0) HaltAtFirst(item);
    if (list_.owner.ListState() == eZS_Paused) StandOnFirstPicture();
    list_.FireEvent("start");
    starting_ = Starting::No;
    // By that, by a command before it, or by the client who has started the list.
    if (list_.owner.ListState() == eZS_Paused)
        list_.FireEvent("pause", FormatFixed(list_.owner.Output().GetPauseRemaining(), 3));
    return S_OK;
}

// A nested list pauses in place of a stop for a time, as in Stop.
void PlayControl::HaltAtFirst(const Item& item) {
    const Halts halts(nullptr, item, list_.owner.Tree());
    const double stopped = list_.owner.Output().GetInternalReceiver() > 0 ? halts.stop.seconds : 0;
    if (!halts.pauseIn && stopped == 0) return;
    if (stopped > 0) Change([](Standing& now) { now.isShortStop = true; });
    PauseAtStart(halts.pauseIn.endless ? 0 : halts.pauseIn.seconds + stopped);
}

// A nested list that was stopped on its last picture, or in the pause there, has ended before it could tell that.
void PlayControl::TakeEndOffAir() {
    const Item playing = list_.GetPlayingItem();
    if (!playing || !playing->IsPlaylistItem() || playing->Phase() == ePP_Running) return;
    list_.conductor.TellOnly(Conductor::Fact::End, playing->InnerObject().Get(),
                             [this, playing, played = Stretch(playing)] {
                                 return list_.next.TakeEnd(playing->InnerObject().Get(), false, played);
                             });
}

HRESULT PlayControl::PlaylistStop(const Item& removed) {
    ForgetPendingNext();
    return LeaveAir(removed);
}

HRESULT PlayControl::LeaveAir(const Item& removed) {
    HRESULT failure = S_OK;
    const Item background = StartBackground(&failure), current = removed ? removed : list_.items.Current();
    if (list_.owner.ListState() == eZS_Paused && current && !current->IsCommand() &&
        list_.owner.Output().HasPictureOf(current->InnerObject().Get()))
        Change([paused = Stretch(current)](Standing& now) { now.left.pausedOn = paused; });
    RewindBackground(background);
    if (list_.owner.ListState() != eZS_Closed) list_.owner.SetListState(eZS_Stopped);

    const Item leaving = ActiveForm(current);
    const bool staysInBreak = !removed && current && current->IsInBreak();    // the next start goes on in it
    const HRESULT hr = list_.switcher.SwitchWithTransition(staysInBreak ? leaving : current, background,
                                                           removed ? SwitchMode::Onward : SwitchMode::Stop);
    if (hr == S_FALSE) return S_OK;    // a handler has started the list again
    // A pause was for what has left: the background would stand still, and the next pause be a step.
    list_.owner.Output().SetRunState_I(0, eRS_Running);
    if (!background) {
        if (leaving) PassEndUp();
        list_.owner.Output().SignalStop_I();
    }
    return FAILED(failure) ? failure : hr;
}

// Nothing leaves the air. The background is connected again if another client has closed it.
void PlayControl::StayStopped() {
    const Item background = StartBackground(nullptr);
    RewindBackground(background);
    if (background && !list_.switcher.IsOnAir(background)) list_.switcher.Reconnect(background);
}

void PlayControl::RewindBackground(const Item& background) {
    if (background && ReadOption(list_.owner.Tree(), list_options::kBackgroundRewind))
        background->ItemFilePosSet(ToSeconds(background->Range().in));
}

Item PlayControl::StartBackground(HRESULT* result) {
    if (list_.IsPlaying() && list_.items.Background()) list_.background.PutInPlace();
    const Item background = list_.items.Background();
    // A stream that is just being called again comes when it is open: this step doesn't wait for it.
    const bool isCalled = background && Outlook::IsRemote(background) && background->Record()->opening.Get().isUnderWay;
    const HRESULT hr = background && !isCalled ? background->ItemFilePlayStart() : S_OK;
    if (result) *result = hr;
    return SUCCEEDED(hr) ? background : nullptr;
}

}    // namespace nolvaret
