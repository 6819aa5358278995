#include "playlist/StandBy.h"

#include <algorithm>
#include <future>
#include <memory>
#include <set>

#include "fileobject/FileCreation.h"
#include "packer/IZPackerImpl.h"
#include "platform/link/Shortage.h"
#include "platform/system/ComCall.h"
#include "platform/system/DiskState.h"
#include "platform/system/WorkPool.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

namespace {

constexpr std::chrono::milliseconds kNextBehind{200};    // between those that open behind one that takes longer
constexpr std::chrono::milliseconds kLookAgain{50};
constexpr std::chrono::milliseconds kShortWait{40};     // for which the pictures on their way last
constexpr std::chrono::seconds kOpensBehind{1};         // the item behind one that takes so long
constexpr std::chrono::seconds kLongestDecoding{10};    // from a key frame to a picture
constexpr int kMostTries = 4;                           // in one wait

using From = ItemStarter::From;

}    // namespace

// Somebody waits for the item: it stays open, even if it was opened for a request that is over, and so it does for the
// step behind that wait. `isDue`: it gets its port, too (see FeedPorts).
class StandBy::Turn {
public:
    Turn(StandBy& standBy, const Item& item, bool isDue = true)
        : standBy_(standBy), item_(item), record_(item->Record()) {
        ++record_->startsSoon;
        if (isDue) standBy_.due_ = item;
    }
    ~Turn() {
        standBy_.due_.ReleaseIf(item_);    // else another one has come since
        --record_->startsSoon;
        standBy_.list_.closer.KeepOpen(item_);
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

private:
    StandBy& standBy_;
    const Item item_;
    const std::shared_ptr<ObjectRecord> record_;
};

// Somebody waits until an item can go on air: the list at its turn, or a client who has sent it there. While one takes
// long to open, the one behind it opens too, and then the next: a disk that doesn't answer costs its time once, and not
// for each film that lies there.
class StandBy::Wait {
public:
    using Clock = ItemOpening::Clock;

    // `isOver`: nobody wants it any more. `first`: of the items that are tried one after the other.
    Wait(StandBy& standBy, Wanted wanted, std::function<bool()> isOver, Item first = nullptr)
        : wanted(wanted),
          standBy_(standBy),
          list_(standBy.list_),
          isOver_(std::move(isOver)),
          behind_(std::move(first)),
          gone_(list_) {}
    ~Wait() {
        for (const Item& item : opened_) list_.closer.KeepOpen(item);
    }
    Wait(const Wait&) = delete;
    Wait& operator=(const Wait&) = delete;

    // Opens it, and once more if it may be back since the last try. True: it is there. Else it is passed over.
    bool For(const Item& item, From from = From::Start, double position = 0);
    Item ForFirst(Item item);    // the same, up to the first one that is there
    bool ForBreaks(const std::vector<BreakList::Entry>& due);
    void ForPictures(const Item& item);    // of the transition to it
    void ForFirstPicture(const Item& item, From from, double position);
    // From this item on nothing can play. True: something may by now.
    bool ForAny(const Item& first);

    Wanted wanted;
    bool stands = true;    // the last picture; else what is on air plays on

private:
    bool IsPassed(const Item& item);
    bool IsDue(const Item& item, Clock::time_point turn) const;
    bool IsVain(const Item& item) const;
    bool LacksDisk(const Item& item) const;
    bool HasOther(const Item& item) const;
    void Open(const Item& item, From from, double position);
    void OpenBehind();
    void While(const std::function<bool()>& goOn, bool isRemote = false);

    StandBy& standBy_;
    PlaylistParts& list_;
    const std::function<bool()> isOver_;
    const Clock::time_point begin_ = Clock::now();
    Item behind_;    // the last one that was looked at
    Clock::time_point openBehindAt_ = begin_ + kOpensBehind;
    std::vector<Item> opened_;
    GoneFilms gone_;
    bool hasTimedOut_ = false;    // one before
};

bool StandBy::Wait::For(const Item& item, From from, double position) {
    const std::shared_ptr<ObjectRecord> record = item->Record();
    const Turn awaited(standBy_, item, !stands || !standBy_.Due());    // a client may be calling for another one
    const Readiness readiness = list_.outlook.ReadinessOf(item);
    if (readiness == Readiness::Nothing || list_.starter.PlaysElsewhere(item)) return true;
    if (IsClosed(readiness) && IsPassed(item)) return false;

    const bool isRemote = readiness == Readiness::Missing || Outlook::IsRemote(item),
               hadFailed = readiness == Readiness::Failed;
    Clock::time_point turn = isRemote || item->IsBreak() ? Clock::now() : begin_;    // one for several films that fail
    Wanted now = wanted;
    auto isHoped = [&] {
        // The list stands still by now, and waits for this call as for what follows by itself.
        const bool isHeld = !stands && standBy_.heldSince_.load() != kNotHeld;
        if (isRemote && now < Wanted::AtTurn && (isHeld || NestedList::IsAwaited(list_))) {
            now = Wanted::AtTurn;
            turn = Clock::now();
        }
        Awaited about = list_.outlook.About(item);
        about.hadFailed = hadFailed;
        const bool isInTime = Clock::now() < about.HopedUntil(now, turn);
        if (isInTime && isHeld && isRemote) standBy_.heldSince_ = Clock::now();
        return isInTime || (isRemote && !about.isFilling && !HasOther(item));
    };
    int tries = kMostTries;
    if (!stands) standBy_.heldSince_ = kNotHeld;    // the one before it couldn't be opened
    While(
        [&] {
            if (isOver_()) return false;
            if (tries > 0 && IsDue(item, turn)) --tries, Open(item, from, position);
            OpenBehind();
            return (Outlook::IsOpening(item) || Outlook::IsFilling(item)) && !IsVain(item) && isHoped();
        },
        isRemote);
    const bool hasWaited = !ListLocks::IsInAnyStep() && !isOver_();
    if (hasWaited && !item->IsBreak() && Outlook::IsOpening(item)) record->opening.GiveUp();
    hasTimedOut_ |= record->opening.Get().HasTimedOut();
    return list_.outlook.ReadinessOf(item) < Readiness::Closed;
}

Item StandBy::Wait::ForFirst(Item item) {
    for (int32_t left = list_.outlook.CountItems(); item && left > 0 && !isOver_();
         --left, item = list_.outlook.FindNext(item))
        if (!item->IsCommand() && For(item)) return item;
    return nullptr;
}

bool StandBy::Wait::ForBreaks(const std::vector<BreakList::Entry>& due) {
    return std::ranges::any_of(due, [this](const BreakList::Entry& entry) {
        return (For(entry.item) && list_.outlook.ReadinessOf(entry.item) == Readiness::Ready) || isOver_();
    });
}

void StandBy::Wait::ForPictures(const Item& item) {
    const Item leaving = list_.GetPlayingItem();
    item->ReadThroughPictures();    // it may have been open before it was the next item
    While(
        [&] { return !isOver_() && (item->AwaitsThroughPictures() || (leaving && leaving->AwaitsThroughPictures())); });
}

// Of a film whose first one lies behind its key frame.
void StandBy::Wait::ForFirstPicture(const Item& item, From from, double position) {
    if (ListLocks::IsInAnyStep() || !list_.starter.SendAhead(item, from, position)) return;
    const double place = ToSeconds(item->Range().in) + (from == From::Position ? position : 0);
    const auto latest = Clock::now() + kLongestDecoding;
    While([&] { return !isOver_() && Clock::now() < latest && item->WaitsAt(place) == S_FALSE; });
}

// The last picture stands while something may still come: what others send, and films that couldn't be opened while
// their disk gives nothing but errors, as that of a network whose server starts anew, or the machine is short of
// threads or memory. All are tried again and again.
bool StandBy::Wait::ForAny(const Item& first) {
    struct Disks {
        std::set<std::string> folders;
        std::atomic<bool> wereOut{false}, areAwaited{true};
    };
    const auto disks = std::make_shared<Disks>();
    Item film = first;
    for (int32_t left = list_.outlook.CountItems(); film && left > 0 && !list_.next.IsEarly(film); --left) {
        FilmDisks::AddFailedFolders(film, &disks->folders);
        film = list_.outlook.FindNext(film);
    }
    const std::vector<Item> coming = list_.outlook.FindCandidates(first);
    const bool awaitsSender = std::ranges::any_of(coming, Outlook::IsRemote);
    if (!awaitsSender && disks->folders.empty()) {
        if (coming.empty() || !IsMachineShort()) return false;
        disks->wereOut = true;    // also if that is over before the look begins
    }
    const std::future<void> look = StartWork([disks] {
        while (disks->areAwaited && (std::ranges::any_of(disks->folders, IsDiskOut) || IsMachineShort())) {
            disks->wereOut = true;
            std::this_thread::sleep_for(kLookAgain);
        }
    });
    Clock::time_point lookAt{};
    bool comes = true, canPlay = false;
    While(
        [&] {
            if (isOver_() || Clock::now() < lookAt) return comes && !isOver_();
            lookAt = Clock::now() + kLookAgain;
            const std::vector<Item> candidates = list_.outlook.FindCandidates(first);
            canPlay = !candidates.empty() && list_.outlook.CanPlay(candidates.back());
            comes = look.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
            for (const Item& item : candidates) {
                if (!Outlook::IsRemote(item)) continue;
                if (item->Record()->opening.Get().MayCallAgain()) list_.starter.OpenOnPool(item, standBy_.Request());
                comes |= Outlook::IsOpening(item) || list_.IsLoop();
            }
            return comes &= !canPlay && !NestedList::HasOther(list_);
        },
        awaitsSender);
    disks->areAwaited = false;
    return canPlay || (disks->wereOut && !isOver_() && !NestedList::HasOther(list_));
}

// It has just been found missing with others, is as damaged as before, or its disk gives nothing.
bool StandBy::Wait::IsPassed(const Item& item) {
    if (item->IsBreak()) return false;
    if (gone_.Pass(item)) return true;
    if (list_.outlook.ReadinessOf(item) == Readiness::Failed && list_.disks.IsStillDamaged(item)) return true;
    const bool isPatient = wanted < Wanted::AtTurn && !hasTimedOut_;
    return !isPatient && LacksDisk(item) && list_.disks.PassSilentDisk(item);
}

// Whether to open it now. What has failed before its turn has one more try there, unless that would take long.
bool StandBy::Wait::IsDue(const Item& item, Clock::time_point turn) const {
    const Readiness readiness = list_.outlook.ReadinessOf(item);
    const ItemOpening::State tries = item->Record()->opening.Get();
    if (readiness < Readiness::Closed || tries.isUnderWay) return false;
    if (readiness == Readiness::Closed || tries.result == E_ABORT || tries.HasMissed(turn)) return true;
    if (readiness == Readiness::Failed) return tries.HasHungBefore(turn);
    if (wanted < Wanted::AtTurn) return tries.began < turn;
    // A sender that has just hung up, perhaps twice, may take the next call, and so may one that wasn't there, or from
    // which the item on air has kept the port.
    const bool mayAnswer =
        !tries.EndedInVain() || tries.result == Z_E_BUSY || tries.WasThereWithin(Outlook::LongestSilence(item));
    return (!tries.WasTried() && !Outlook::LooksForSender(item)) ||
           (mayAnswer && tries.began < turn && Outlook::MayBeBack(item));
}

// Its disk gives nothing, or one before it has run out its time and this one hangs too: so does the disk of both.
bool StandBy::Wait::IsVain(const Item& item) const {
    const bool hangsToo = hasTimedOut_ && list_.outlook.IsHung(item) && !item->HasWaitingTarget();
    return wanted == Wanted::AtTurn && (hangsToo || LacksDisk(item));
}

// One that answers, and only gives no data, may have to wake up: it is left for another film, but not for the list's
// end.
bool StandBy::Wait::LacksDisk(const Item& item) const {
    return list_.disks.GivesNothing(item) && (FilmDisks::IsDiskLate(item) || HasOther(item));
}

// That can play in its place, here or in a list around this one.
bool StandBy::Wait::HasOther(const Item& item) const {
    return item->IsBreak() || list_.outlook.CanPlayFrom(list_.outlook.FindNext(item)) || NestedList::HasOther(list_);
}

void StandBy::Wait::Open(const Item& item, From from, double position) {
    ItemOpening& opening = item->Record()->opening;
    const History::Moment request = standBy_.Request();
    opening.Retry();
    // In a step of the list around this one: a thread that opens the item may need that list's locks.
    if (!ListLocks::IsInAnyStep())
        list_.starter.OpenOnPool(item, request, from, position);
    else if (opening.Begin())
        opening.End(ComCall([&] { return list_.starter.OpenNow(item, request, from, position); }));
}

void StandBy::Wait::OpenBehind() {
    const auto now = Clock::now();
    if (!behind_ || now < openBehindAt_) return;
    openBehindAt_ = now + kNextBehind;
    int32_t left = list_.outlook.CountItems();
    auto isPassed = [&] {
        return behind_->IsCommand() || list_.outlook.ReadinessOf(behind_) == Readiness::Failed ||
               FilmDisks::IsDiskLate(behind_);
    };
    do behind_ = list_.outlook.FindNext(behind_);
    while (behind_ && --left > 0 && isPassed());
    const bool opens =
        behind_ && list_.outlook.ReadinessOf(behind_) >= Readiness::Closed && !list_.switcher.FadesOut(behind_);
    if (!opens || std::ranges::find(opened_, behind_) != opened_.end()) {
        behind_ = nullptr;    // one that can play, or round the list
        return;
    }
    list_.starter.OpenOnPool(behind_, standBy_.Request());
    opened_.push_back(behind_);
}

void StandBy::Wait::While(const std::function<bool()>& goOn, bool isRemote) {
    if (ListLocks::IsInAnyStep())
        goOn();    // it has opened what it could by then
    else if (stands)
        standBy_.StandWhile(goOn, isRemote);
    else
        while (goOn()) SleepMillisecond();
}

History::Moment StandBy::EndWaits() { return list_.history.Note(History::Asked); }

History::Moment StandBy::Request() const { return list_.history.Last(History::Asked); }

HRESULT StandBy::OpenTarget(const Item& item, int64_t playTime, bool inTurn) {
    return list_.locks.IsInStep() ? S_OK : OpenTarget(EndWaits(), item, playTime, inTurn);
}

HRESULT StandBy::OpenTarget(History::Moment request, Item item, int64_t playTime, bool inTurn) {
    if (item && playTime >= 0) item->PrepareFilm([&] { return IsLatest(request); });
    if (!IsLatest(request)) return E_ABORT;
    const BreakList::PlayPoint point =
        item && playTime >= 0 ? list_.breaks.FindPlayPoint(item, ToSeconds(playTime)) : BreakList::PlayPoint();
    From from = playTime < 0 ? From::WhereItIs : point.inItem > 0 ? From::Position : From::Start;
    auto isOver = [&] { return !IsLatest(request) || (!item->IsCommand() && item->Times().index < 0); };
    bool isAsked = !inTurn && playTime >= 0;    // a client may want the first one before its time
    Wait wait(*this, isAsked ? Wanted::ByClient : Wanted::AtStart, isOver, item);
    wait.stands = false;
    if (item && item->IsCommand()) wait.wanted = Wanted::AtTurn;    // the list stands still for it
    for (int32_t left = list_.outlook.CountItems(); item && left > 0; --left, from = From::Start) {
        if (!item->IsCommand()) {
            // What a nested list begins with needn't be there for a place behind that: see OpenInside.
            const NestedList nested(item);
            const bool isRunning = nested && nested->owner.ListState() > eZS_Closed;
            const bool beginsElsewhere =
                isRunning && from == From::Position && list_.outlook.ReadinessOf(item) == Readiness::Closed;
            if (!list_.starter.LeaveToOthers(item) || beginsElsewhere) break;
            item->Record()->opening.Ask(!isAsked);
            // A feed that was opened to be added fills its buffer only once it is started. Another list sends at once.
            const bool isFeed = Outlook::IsRemote(item) && !item->PlaysOtherObject();
            if (isFeed && item->Phase() == ePP_Stopped && !ListLocks::IsInAnyStep()) list_.starter.PrepareOne(item);
            if (wait.For(item, from, ToSeconds(point.inItem))) break;
            if (isOver()) return E_ABORT;
            if (isAsked) wait.wanted = Wanted::AtStart;
        }
        item = list_.outlook.FindNext(item, !std::exchange(isAsked, false));
    }
    if (!item) return S_OK;
    const Turn opened(*this, item);    // until all that it begins with is open too, however long that takes
    if (from != From::WhereItIs) OpenInside(request, item, from == From::Position ? point.inItem : 0);
    if (from != From::WhereItIs && !point.item) wait.ForFirstPicture(item, from, ToSeconds(point.inItem));
    wait.ForPictures(item);
    const bool hasFirstBreaks =
        point.isStart || (playTime < 0 && item->Breaks().IsBreakFirst(list_.owner.PlaybackRate() > 0));
    wait.wanted = Wanted::AsFirstBreak;
    if (hasFirstBreaks && !ListLocks::IsInAnyStep()) wait.ForBreaks(list_.outlook.FindFirstBreaks(item, inTurn));
    wait.wanted = Wanted::ByClient;
    if (point.item) wait.For(point.item, From::Position, ToSeconds(point.inBreak));
    return IsLatest(request) ? S_OK : E_ABORT;    // the step looks what is open
}

void StandBy::OpenForList(const Item& item) {
    if (!list_.locks.IsInStep()) OpenTarget(Request(), item, -1, false);
}

// A nested list that is open may still have to open what it has at that time. In the step it couldn't wait for that.
void StandBy::OpenInside(History::Moment request, const Item& item, int64_t playTime) {
    const NestedList nested(item);
    if (!nested || ListLocks::IsInAnyStep()) return;
    const double position = ToSeconds(item->Range().in + playTime);
    // Gone when that is done, or nobody does it any more.
    const auto work = std::make_shared<const NestedList>(nested);
    list_.Later({}, [work, position] { (*work)->position.OpenTarget(nullptr, -1, position); });
    while (IsLatest(request) && work.use_count() > 1) SleepMillisecond();
}

bool StandBy::IsBeingMoved() {
    if (moves_ == 0) return false;
    const auto now = ItemOpening::Clock::now();
    ItemOpening::Clock::time_point since = kNotHeld;
    if (heldSince_.compare_exchange_strong(since, now)) return true;
    return now - since < usualOpening.load();
}

bool StandBy::IsBeingMovedAtEnd() { return IsBeingMoved() || (moves_ > 0 && !list_.next.PlaysOn()); }

void StandBy::WaitForTurn(const std::function<bool()>& isOver, bool isAtEnd) {
    const Item owner = list_.items.Current();
    if (!owner) return;
    const bool isLast = isAtEnd && BreakPlayer::EndsWithWhatPlays(owner);
    auto findDue = [&] {
        using Search = BreakList::Search;
        std::vector<BreakList::Entry> due = owner->Breaks().Awaited();
        std::ranges::copy(
            owner->Breaks().FindNextBreaks(list_.owner.PlaybackRate() > 0, isLast ? Search::Ahead : Search::Chained),
            std::back_inserter(due));
        return due;
    };
    std::vector<BreakList::Entry> due = findDue();
    Wait wait(*this, isLast ? Wanted::AsLastBreak : Wanted::AsBreak, isOver);
    if (!isLast) {
        const bool isOwnerNext = !wait.ForBreaks(due) && isAtEnd;
        wait.wanted = Wanted::AtTurn;
        if (isOwnerNext && Outlook::IsRemote(owner) && !wait.For(owner))
            wait.ForAny(owner);    // it has hung up under the break
        return;
    }
    while (!wait.ForBreaks(due)) {
        const size_t known = due.size();
        auto hasMore = [&] { return isOver() || (due = findDue()).size() > known; };    // one may be added meanwhile
        if (owner->HasWaitingTarget() && !owner->IsInterrupted())
            WaitForTarget(owner, hasMore);
        else
            WaitForNext(hasMore);
        if (due.size() <= known) break;
    }
}

// What is queued in an item that ends with its breaks.
void StandBy::WaitForTarget(const Item& ended, const std::function<bool()>& isOver) {
    const auto isWanted = std::make_shared<std::atomic<bool>>(true);
    const std::future<void> opening =
        StartWork([ended, isWanted] { ended->PrepareWaitingTarget([isWanted] { return isWanted->load(); }); });
    StandWhile([&] { return !isOver() && opening.wait_for(std::chrono::seconds(0)) != std::future_status::ready; });
    *isWanted = false;
}

void StandBy::WaitForNext(const std::function<bool()>& isOver) {
    // A target that is queued only now plays at once.
    auto isVain = [&, ended = list_.GetPlayingItem()] { return isOver() || (ended && ended->HasWaitingTarget()); };
    while (!WaitForFollowing(isVain)) {
    }
}

// False: a client has changed what follows meanwhile, or something can play by now.
bool StandBy::WaitForFollowing(const std::function<bool()>& isOver) {
    Item before = list_.items.Current(), next = list_.outlook.FindNext(before);
    const Item first = next;
    bool hasChanged = false;
    auto lookAt = ItemOpening::Clock::now() + kLookAgain;
    auto isVain = [&] {
        if (const auto now = ItemOpening::Clock::now(); now >= lookAt) {
            hasChanged |= list_.outlook.FindNext(before) != next;
            lookAt = now + kLookAgain;
        }
        return hasChanged || isOver();
    };
    Wait wait(*this, Wanted::AtTurn, isVain, next);
    for (int32_t left = list_.outlook.CountItems(); next && left > 0 && !isVain();
         --left, before = std::exchange(next, list_.outlook.FindNext(next))) {
        if (next->IsCommand() || !wait.For(next)) continue;
        wait.ForPictures(next);
        wait.wanted = Wanted::AsBreak;
        wait.ForBreaks(list_.outlook.FindFirstBreaks(next));
        return !hasChanged || isOver();
    }
    const bool canPlay = !isVain() && wait.ForAny(first);
    return (!hasChanged && !canPlay) || isOver();
}

void StandBy::WaitForMove(const std::function<bool()>& isOver) {
    auto goOn = [&] { return !isOver() && IsBeingMovedAtEnd(); };
    if (goOn()) StandWhile(goOn);
}

bool StandBy::OpenAgain(const Item& item, const std::function<bool()>& isOver) {
    item->Record()->opening.Ask(true);
    // A nested list has ended with what is missing, and begins with it again.
    const From from = list_.outlook.ReadinessOf(item) == Readiness::Missing ? From::Start : From::WhereItIs;
    return Wait(*this, Wanted::ByClient, isOver).For(item, from);
}

bool StandBy::OpenFirst() {
    list_.position.LearnLengthsToMarks();
    const History::Moment begin = History::Now();
    for (int32_t left = list_.outlook.CountItems(); left > 0; --left) {
        const Item first = list_.play.FindFirst();
        bool isElsewhere = false;    // by a client or a start time
        auto isOver = [&] {
            return list_.history.Has(History::Stopped, begin) || (isElsewhere = first != list_.play.FindFirst());
        };
        Wait wait(*this, Wanted::AtStart, isOver, first);
        wait.stands = false;
        wait.ForFirst(first);
        if (!isElsewhere) break;
    }
    return list_.outlook.HasOpenFirst();
}

// Repeats the last picture when those on their way are over.
void StandBy::StandWhile(const std::function<bool()>& goOn, bool isRemote) {
    const auto begin = ItemOpening::Clock::now();
    while (goOn() && ItemOpening::Clock::now() - begin < kShortWait) SleepMillisecond();
    if (isRemote || QueryFor<IZContainer_I>(list_.owner.Identity())->IsClocked_I()) RepeatWhile(goOn);
    while (goOn()) SleepMillisecond();
}

// The last picture, unless the list pauses at an end, which repeats it too.
void StandBy::RepeatWhile(const std::function<bool()>& goOn) {
    const Item playing = list_.GetPlayingItem();
    if (playing && list_.IsPlaying() && !list_.play.StandsAtEnd() && goOn())
        list_.owner.Output().RepeatWhile(playing->InnerObject().Get(), goOn);
    while (goOn()) SleepMillisecond();
}

}    // namespace nolvaret
