#include "playlist/BreakPlayer.h"

#include <nolvaret/Text.h>

#include <algorithm>
#include <cstdlib>

#include "foundation/ValueText.h"
#include "packer/IZPackerImpl.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;
using Search = BreakList::Search;

namespace {

constexpr int64_t kSoon = 5 * kSecond;    // of play: longer than a picture stands for a break that opens
constexpr size_t kMostAhead = 4;          // breaks that are open because they come soon

bool SharesObject(const Item& a, const Item& b) { return a && b && IsSameItem(a->Identity(), b->Identity()); }

// A nested list sends its end of stream once. That is lost when a break behind its last frame has disconnected it. What
// a client has closed or filled anew under the break goes on.
bool HasEndedOffAir(const Item& item) {
    const NestedList nested(item);
    return nested && nested->owner.ListState() == eZS_Stopped && !nested->play.HasNeverPlayed();
}

}    // namespace

bool BreakPlayer::IsForward() const { return list_.owner.PlaybackRate() > 0; }

// ---- From the delivering thread ----

bool BreakPlayer::UpdateBreakState(IUnknown* source, const Z_TIME& time) {
    BreakList::Progress progress;
    const Item owner = WithOwner(source, [&](const Item& item) {
        const bool isLast = (time.eFFlags & eZFF_Last) && !item->IsPlaylistItem();
        progress = item->Breaks().UpdateBreakState(time, IsForward(), isLast);
    });
    if (progress.hasJumped) Prepare();
    return progress.isDue && FindDue(owner);
}

void BreakPlayer::StandOn(IUnknown* source, const Z_TIME& time) {
    bool hasJumped = false;
    WithOwner(source, [&](const Item& item) { hasJumped = item->Breaks().StandOn(time, IsForward()); });
    if (hasJumped) Prepare();
}

// Of a frame that is on air, unless it is one of a break.
Item BreakPlayer::WithOwner(IUnknown* source, const std::function<void(const Item&)>& act) {
    // A step holds the frames before it moves a cursor: a frame from before a seek never moves it back.
    auto isStale = [&] { return list_.locks.HoldsFrames() || IsDeliveryRecalled() || list_.HasLeft(source); };
    ListHold hold(list_.locks, LockMode::Read, "UpdateBreakState", isStale);
    const Item owner = list_.items.Current();
    if (!hold || isStale() || owner->GetActiveItem()) return nullptr;
    const FilmState film = owner->Film();
    if (film.isInterrupted) return nullptr;
    owner->FollowShift(film.shift);
    act(owner);
    return owner;
}

// Behind the item's end it would come too late.
bool BreakPlayer::IsOnItsWay(const Item& owner, const BreakList::Entry& entry) const {
    const std::chrono::milliseconds late(std::abs(owner->Position() - entry.key) / kMillisecond);
    return !entry.isCommand && !owner->Breaks().IsOver() &&
           list_.starter.IsOnItsWay(entry.item, ItemOpening::Clock::now() - late);
}

std::optional<BreakList::Entry> BreakPlayer::FindAwaited(const Item& owner) const {
    for (const BreakList::Entry& awaited : owner->Breaks().Awaited())
        if (!IsOnItsWay(owner, awaited)) return awaited;
    return std::nullopt;
}

std::optional<BreakList::Entry> BreakPlayer::FindDue(const Item& owner) const {
    if (const std::optional<BreakList::Entry> awaited = FindAwaited(owner)) return awaited;
    BreakList& breaks = owner->Breaks();
    std::optional<BreakList::Entry> due = breaks.FindDueBreak(IsForward());
    for (; due && IsOnItsWay(owner, *due); due = breaks.FindDueBreak(IsForward())) breaks.Await(*due, IsForward());
    return due;
}

bool BreakPlayer::IsDueBefore(const Item& owner, const Z_TIME& next) const {
    owner->FollowShift(owner->Film().shift);
    const bool runs = list_.owner.ListState() == eZS_Running;    // a step in a pause shows the item's next picture
    return owner->Breaks().IsDueBefore(next, IsForward()) || (runs && FindAwaited(owner));
}

void BreakPlayer::StartDueBreaks(IUnknown* source) {
    ApiHold api(list_.locks, "StartDueBreaks");
    if (api && !list_.HasLeft(source)) PlayDueBreaks(list_.items.Current(), Occasion::Frame);
}

bool BreakPlayer::StartBreaksAtEnd(IUnknown* source, const Stretch& played) {
    const Item owner = list_.items.Current();
    if (!owner || owner->GetActiveItem() || !owner->Breaks().HasBreakAtEnd(IsForward())) return false;
    ApiHold api(list_.locks, "StartBreaksAtEnd");
    if (!api || list_.HasLeft(source) || played.IsOver()) return true;
    owner->Breaks().MarkOver(IsForward());
    return PlayDueBreaks(owner, Occasion::Frame);
}

// ---- Into a break and out of it ----

// True: a break plays now, or a command or handler has moved the list.
bool BreakPlayer::PlayDueBreaks(const Item& owner, Occasion occasion) {
    for (;;) {
        const Arrival arrival = RunDue(owner, occasion);
        if (arrival.hasMoved) return true;
        if (!arrival.first) return false;
        if (BreakToFile(owner, arrival.first.Get(), SwitchMode::Onward)) return true;
    }
}

bool BreakPlayer::EndsWithWhatPlays(const Item& owner) {
    return !owner->IsInBreak() || owner->Breaks().IsOver() || HasEndedOffAir(owner);
}

bool BreakPlayer::EndBreak() {
    const Item owner = list_.items.Current();
    BreakList& breaks = owner->Breaks();
    breaks.ChainOn(IsForward());
    if (HasEndedOffAir(owner)) breaks.MarkOver(IsForward());
    if (PlayDueBreaks(owner, Occasion::Chain)) return true;
    if (breaks.IsOver() && !GoesOnBehindLastBreak(owner)) return false;
    if (owner->GetActiveItem()) BreakToFile(owner, nullptr, SwitchMode::Return);
    return true;
}

// With news that came meanwhile, with the film that is queued, or with its next pass.
bool BreakPlayer::GoesOnBehindLastBreak(const Item& owner) {
    if (owner->IsInterrupted()) return true;
    const bool isOther = owner->HasWaitingTarget();
    if (!owner->GoesOnBehindItsEnd(true)) return false;
    if (isOther && owner->IsPlaylistItem()) return true;    // behind what it has shown
    if (isOther) RemoveWithFilm(owner);
    owner->FilmBegins(true);
    return true;
}

bool BreakPlayer::GoesOnBehindPause(const Item& owner) {
    if (owner->IsInBreak()) return EndBreak();
    return (GetsMoreAtEnd(owner) && PlayDueBreaks(owner, Occasion::Frame)) || owner->GoesOnBehindItsEnd();
}

bool BreakPlayer::GetsMoreAtEnd(const Item& owner) const {
    if (!owner->Breaks().HasBreakAtEnd(IsForward())) return false;
    owner->Breaks().MarkOver(IsForward());
    return true;
}

void BreakPlayer::RemoveWithFilm(const Item& owner) {
    AfterStep([owner, removed = owner->Breaks().RemoveAll(true)] { owner->FinishRemoval(S_OK, removed); });
}

// From the item, or the break that plays in it, to another break; without one back to the item.
bool BreakPlayer::BreakToFile(const Item& owner, const Item& next, SwitchMode mode) {
    const Item left = owner->GetActiveItem();
    if (left) left->MarkLeft();
    list_.locks.HoldFrames();
    if (left && !next && owner->IsInterrupted()) owner->StandBehindBreak(IsForward());
    {
        ListHold hold(list_.locks, LockMode::Write, "BreakToFile");
        if (!owner->SetActive(next)) {    // removed just now
            owner->SetActive(left);
            return false;
        }
    }
    list_.play.ForgetPendingNext();    // a step has led out of the pause behind the item
    Prepare();
    if (!list_.IsPlaying() || SUCCEEDED(list_.switcher.SwitchWithTransition(left, owner, mode))) return true;
    if (!next) return false;
    Fire(owner, next, "error-start");
    BreakToFile(owner, nullptr, SwitchMode::Position);
    return false;
}

HRESULT BreakPlayer::PlayByClock(const Item& item) {
    const Item owner = list_.items.Current();
    const std::optional<BreakList::Entry> entry =
        owner && list_.IsPlaying() ? owner->Breaks().MakeDue(item) : std::nullopt;
    if (!entry) return Z_E_INDEX;
    const bool waits = NestedList::IsPaused(list_) || NestedList::Rests(list_) || owner->IsInterrupted();
    if (waits || (owner->IsInBreak() && !entry->isCommand)) {    // it follows, as others of the same time do
        Prepare();
        return S_OK;
    }
    if (!owner->IsInBreak()) {
        PlayDueBreaks(owner, Occasion::Frame);
        return S_OK;
    }
    owner->Breaks().Pass(*entry, IsForward());
    const auto hasMoved = WatchMoves();
    Announce(owner, *entry, Occasion::Frame);
    if (!hasMoved()) Execute(owner, *entry, Occasion::Frame);
    return S_OK;
}

std::function<bool()> BreakPlayer::WatchMoves() const {
    auto isClosed = [this] { return list_.owner.ListState() <= eZS_Closed; };
    return [this, isClosed, begin = History::Now(), current = list_.items.Current(), wasClosed = isClosed()] {
        return list_.history.Has(History::Moved, begin) || current != list_.items.Current() ||
               (isClosed() && !wasClosed);
    };
}

// Executes the commands that are due, up to the first break that can be started.
BreakPlayer::Arrival BreakPlayer::RunDue(const Item& owner, Occasion occasion) {
    BreakList& breaks = owner->Breaks();
    const auto hasMoved = WatchMoves();
    const bool isStart = occasion == Occasion::ListStart || occasion == Occasion::ItemStart;
    const bool isInterrupted = isStart && owner->IsInterrupted();    // that comes first
    // What a stop leaves of a chain waits for the next start, unless the item is over.
    while (!isInterrupted && (list_.IsPlaying() || breaks.IsOver())) {
        const std::optional<BreakList::Entry> due = FindDue(owner);
        if (!due) break;
        // News that came in the break before it wait in the item, and come first.
        if (due->isCommand && occasion == Occasion::Chain && owner->IsInterrupted()) break;
        // A command acts on the item, not on the break before it.
        if (due->isCommand && occasion == Occasion::Chain && owner->GetActiveItem() && !breaks.IsOver()) {
            BreakToFile(owner, nullptr, SwitchMode::Onward);
            if (hasMoved()) return {.hasMoved = true};
            continue;
        }
        breaks.Pass(*due, IsForward());
        // A fade out of this list only shows it: the command comes when the list goes on, if it does.
        if (due->isCommand && NestedList::FadesOut(list_)) continue;
        // No picture of it would play.
        if (!due->isCommand && !due->hasClockTime && IsForward() &&
            list_.items.IsBehindOut(owner->ListOffset() + due->playPosition))
            continue;
        if (!due->isCommand) list_.locks.HoldFrames();    // the handler may send news, which come behind the break
        Announce(owner, *due, occasion);
        if (hasMoved()) return {.hasMoved = true};
        if (due->isCommand)
            Execute(owner, *due, occasion);
        else if (StartedItem started = Start(owner, due->item, 0); started && !hasMoved())
            return {.first = std::move(started)};
        if (hasMoved()) return {.hasMoved = true};
    }
    Prepare();
    return {};
}

void BreakPlayer::Announce(const Item& owner, const BreakList::Entry& due, Occasion occasion) {
    const int64_t place = due.hasClockTime ? owner->Position() : due.key;
    if (occasion == Occasion::Frame) Fire(owner, due.item, FormatDouble(ToSeconds(place), 3));
    if (occasion == Occasion::ListStart) Fire(due.item, due.item, FormatFixed(ToSeconds(owner->PlayPosition()), 3));
}

void BreakPlayer::Execute(const Item& owner, const BreakList::Entry& command, Occasion occasion) {
    const int64_t place = owner->ListOffset() + command.playPosition + list_.items.LoopTime();
    const History::Moment begin = History::Now();
    const HRESULT hr = occasion == Occasion::ItemStart ? list_.next.ExecuteCommand(command.item, place)
                       : command.hasClockTime          ? list_.next.Run(command.item)
                                                       : list_.next.Run(command.item, place);
    if (FAILED(hr) && hr != PLAYLIST_E_MOVED) Fire(owner, command.item, "error-execute");
    if (list_.next.FollowBehindLast(begin)) list_.history.Note(History::Moved);
}

StartedItem BreakPlayer::Start(const Item& owner, const Item& item, double position) {
    const int64_t duration = item->GetItemPlayDuration();
    StartedItem started = list_.starter.StartBreak(item, position);
    if (!started) {
        list_.lengths.CountAsMissing(item);
        Fire(owner, item, "error-start");
    }
    if (item->GetItemPlayDuration() != duration) owner->BreakChanged();    // known only now that it is open
    return started;
}

void BreakPlayer::Fire(const Item& owner, const Item& item, std::string_view param) {
    list_.owner.FireListEvent(owner->FilmPath(), item->IsCommand() ? "break-command" : "break-start", param,
                              item->Identity());
}

// ---- Positions and starts ----

BreakList::PlayPoint BreakPlayer::FindPlayPoint(const Item& item, double seconds) const {
    return item->Breaks().MapPlayPosToBreak(seconds < 0 ? -1 : ToRefTime(seconds), IsForward());
}

void BreakPlayer::MoveTo(const Item& item, const BreakList::PlayPoint& point) {
    list_.history.Note(History::Moved);
    list_.locks.HoldFrames();
    {
        ListHold hold(list_.locks, LockMode::Write, "BreakPlayer");
        item->Breaks().MoveTo(point, IsForward());
    }
    Prepare();
}

BreakPlayer::Arrival BreakPlayer::Arrive(const Item& item, const BreakList::PlayPoint& point) {
    // The break that is left starts from its beginning the next time, also when a stop has left it in the middle.
    if (const Item left = list_.GetPlayingItem(); left && left != item && left != list_.items.Current())
        left->Record()->cue.MarkMoved();
    if (list_.owner.ListState() == eZS_Running) list_.scheduledStarts.TakeStart(item);
    if (!list_.items.LiesAhead(item)) list_.history.Note(History::Began);
    MoveTo(item, point);
    if (!point.item) {
        const ItemStarter::Entry entry(list_.starter, item);    // the commands there act on it
        return RunDue(item, Occasion::ItemStart);
    }
    const auto hasMoved = WatchMoves();
    Arrival arrival{.first = Start(item, point.item, ToSeconds(point.inBreak))};
    if (hasMoved()) return {.hasMoved = true};
    return arrival;
}

void BreakPlayer::Resume() {
    const Item owner = list_.items.Current();
    if (const Item stopped = owner->GetActiveItem()) {
        if (SUCCEEDED(list_.starter.GoOn(stopped))) return;
        owner->SetActive(nullptr);
        Fire(owner, stopped, "error-start");
    }
    if (owner->PlayPosition() == 0) list_.scheduledStarts.TakeStart(owner);
    const Arrival arrival = RunDue(owner, Occasion::ListStart);
    if (arrival.first) owner->SetActive(arrival.first.Get());
}

// ---- What comes next ----

Item BreakPlayer::GetCuedItem() const {
    const Item current = list_.items.Current();
    if (!current) return nullptr;
    const bool isInBreak = current->IsInBreak();
    const Item placed = current->Breaks().FindNextBreak(IsForward(), isInBreak ? Search::Chained : Search::Ahead);
    if (const Item timed = isInBreak && placed ? Item() : FindNextByClock(current, placed)) return timed;
    if (placed) return placed;
    const Item next = list_.items.Next();
    const bool isOver = EndsWithWhatPlays(current) || current->IsCutShort();
    return next && isOver && !current->HasWaitingTarget() ? next : current;
}

// Its time comes before what plays is over, or before that other break.
Item BreakPlayer::FindNextByClock(const Item& owner, const Item& placed) const {
    if (!list_.IsPlaying()) return nullptr;
    auto toGo = [this](const Item& item, int64_t place) {
        return IsForward() ? place - item->PlayPosition() : item->PlayPosition() - place;
    };
    const Item playing = ActiveForm(owner);
    const int64_t length = playing->GetItemPlayDuration();
    int64_t left = length > 0 ? toGo(playing, IsForward() ? length : 0) : kEndOfTime;    // a live source may go on
    Item next;
    int64_t time = kNoTime;    // of `next`: of those that have the same the first one plays first
    for (const BreakList::Entry& entry : owner->Breaks().Entries())
        if (entry.item == placed) left = toGo(owner, entry.playPosition);
    for (const BreakList::Entry& entry : owner->Breaks().Entries()) {
        if (!entry.hasClockTime || entry.isCommand || entry.clockTime == time) continue;
        const auto wait = static_cast<double>(list_.scheduler.UntilStart(entry.item.Get()));
        const auto until = static_cast<int64_t>(wait * std::abs(list_.owner.PlaybackRate()));
        if (until >= left || (until <= 0 && !entry.isAwaited)) continue;    // or its time has passed
        next = entry.item;
        time = entry.clockTime;
        left = until;
    }
    return next;
}

// With the list lock. The next break of the current item and that of the one behind it are open, however far away they
// are. So are others that come soon, also in later items: a short one leaves no time to open what follows. These open
// one after the other, so that the first one isn't held up.
BreakPlayer::OpenBreaks BreakPlayer::FindOpen() const {
    const Item current = WithoutCommand(list_.items.Current());
    if (!current || list_.owner.ListState() <= eZS_Closed) return {};
    OpenBreaks open{.playing = current->Breaks().GetPlayingBreak()};
    for (const BreakList::Entry& awaited : current->Breaks().Awaited()) open.coming.push_back(awaited.item);

    const bool forward = IsForward();
    const auto soon = static_cast<int64_t>(kSoon * std::max(std::abs(list_.owner.PlaybackRate()), 1.0));
    bool isOpening = false;
    auto add = [&](const Item& owner, int64_t begins, Search search, bool isNext) {
        for (const BreakList::Entry& entry : owner->Breaks().FindNextBreaks(forward, search)) {
            const int64_t before =
                forward ? entry.playPosition : owner->GetItemPlayDuration() - entry.playPosition - entry.Share();
            if (!isNext && (isOpening || begins + before >= soon || open.coming.size() >= kMostAhead)) break;
            if (std::ranges::find(open.coming, entry.item) == open.coming.end()) open.coming.push_back(entry.item);
            isNext = entry.item->Record()->opening.Get().IsLate(std::chrono::seconds(1));
            isOpening |= !isNext && list_.outlook.ReadinessOf(entry.item) == Readiness::Closed;
        }
    };
    // How much plays until an owner begins.
    int64_t begins = forward ? -current->PlayPosition() : current->PlayPosition() - current->GetItemPlayDuration();
    add(current, begins, Search::Ahead, true);
    begins += current->GetItemPlayDuration();
    const Item next = list_.items.Next();
    Item owner = next ? next : list_.next.FindFollowing(current);
    for (int32_t seen = 0; owner && seen < list_.items.Count(); ++seen) {
        add(owner, begins, Search::FromStart, seen == 0);
        const int64_t duration = owner->GetItemPlayDuration();
        begins += duration;
        const bool isKnown = duration > 0 || owner->IsCommand();
        owner = isKnown && begins < soon ? list_.next.FindFollowing(owner) : Item();
    }
    // An object that plays is prepared when it has ended.
    std::erase_if(open.coming,
                  [&](const Item& item) { return SharesObject(item, open.playing) || SharesObject(item, current); });
    return open;
}

std::vector<Item> BreakPlayer::OpenBreaks::All() const {
    std::vector<Item> all = coming;
    if (playing) all.push_back(playing);
    return all;
}

void BreakPlayer::Prepare(bool hasTurned) {
    Item current;    // last references go with the locks free
    OpenBreaks before, now;
    std::vector<Item> scheduled;
    {
        ListHold entries(list_.locks, LockMode::Read, "Prepare");
        if (!entries) return;
        Hold hold(lock_);
        current = WithoutCommand(list_.items.Current());
        now = FindOpen();
        before = std::exchange(open_, now);
        if (hasTurned) scheduled = scheduled_;
    }
    auto isIn = [](const std::vector<Item>& items, const Item& item) {
        return std::ranges::find(items, item) != items.end();
    };
    for (const Item& item : now.coming) {
        if (!hasTurned && isIn(before.coming, item)) continue;
        if (hasTurned) item->Record()->cue.MarkMoved();
        AfterStep([this, item] { InitBreak(item); });
    }
    const std::vector<Item> needed = now.All();
    for (const Item& item : scheduled) {
        if (isIn(needed, item)) continue;
        item->Record()->cue.MarkMoved();
        if (item->Record()->startsSoon > 0)    // the schedule has opened it at its other end
            AfterStep([this, item] { list_.starter.PrepareBreak(item); });
    }
    for (const Item& item : before.All()) {
        if (isIn(needed, item)) continue;
        if (hasTurned)
            list_.closer.Postpone(item);
        else
            AfterStep([this, item] { list_.closer.Deactivate(item); });
    }
    ScheduleBreaks(list_.owner.ListState() > eZS_Closed ? current : nullptr);
}

void BreakPlayer::Review() {
    {
        OpenBreaks now;
        ListHold entries(list_.locks, LockMode::Read, "Review");
        if (!entries) return;
        now = FindOpen();
        Hold hold(lock_);
        if (now == open_) return;
    }
    Prepare();
}

void BreakPlayer::ScheduleBreaks(const Item& owner) {
    std::vector<Item> items, before;
    for (const BreakList::Entry& entry : owner ? owner->Breaks().Entries() : std::vector<BreakList::Entry>())
        if (entry.hasClockTime) items.push_back(entry.item);
    Hold hold(lock_);
    before = std::exchange(scheduled_, items);
    for (const Item& item : before)
        if (std::ranges::find(items, item) == items.end()) list_.scheduler.SchedulerRemoveEntry(item.Get());
    for (const Item& item : items) {
        const ItemStartTime::Value start = item->StartTime().Get();
        list_.scheduler.SchedulerAddEntry(
            item.Get(),
            {.kind = StartTime::Break, .time = start.time, .isCommand = item->IsCommand(), .isSecond = start.isSecond});
    }
}

// On the pool, and not before the switch has taken a break off air.
void BreakPlayer::AfterStep(std::function<void()> work) {
    list_.locks.WhenFree([this, work = std::move(work)] { list_.Later({}, work); });
}

bool BreakPlayer::IsPrepared(const Item& item) const {
    std::vector<Item> open;
    {
        Hold hold(lock_);
        open = open_.All();
    }
    return std::ranges::any_of(open, [&](const Item& other) { return SharesObject(item, other); });
}

// On the pool: the list may move on meanwhile. A failure is reported at the break's turn.
void BreakPlayer::InitBreak(const Item& item) {
    if (IsPrepared(item)) list_.starter.PrepareBreak(item);
    list_.closer.Deactivate(item);
    Review();
}

}    // namespace nolvaret
