// Opens items before they go on air, and closes those that the list needs no more.
#pragma once
#include <atomic>
#include <chrono>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

#include "playlist/ItemList.h"
#include "playlist/Outlook.h"

namespace nolvaret {

class PlaylistParts;

// An item that runs off air. It isn't closed as unneeded while this is held: until it is the current or next item.
class StartedItem {
public:
    StartedItem() = default;
    explicit StartedItem(const ItemList::Item& item);    // empty when a thread that closes it waits for this one
    StartedItem(StartedItem&& other) noexcept : item_(std::move(other.item_)), record_(std::move(other.record_)) {}
    StartedItem& operator=(StartedItem&& other) noexcept {
        std::swap(item_, other.item_);
        std::swap(record_, other.record_);
        return *this;
    }
    ~StartedItem() {
        if (item_) record_->use.End();
    }

    const ItemList::Item& Get() const { return item_; }
    explicit operator bool() const { return static_cast<bool>(item_); }

private:
    ItemList::Item item_;
    std::shared_ptr<ObjectRecord> record_;
};

// What lies between an item and its first picture. From Closed on it is to be opened first.
enum class Readiness {
    Nothing,    // a command, or a nested list without entries
    Ready,      // it only has to be started
    Closed,     // a film, a still or a nested list: it opens at its turn, however long that takes
    Failed,     // the same, but it couldn't be opened ahead of its turn, and is passed over there
    Missing,    // a network or another object sends it, and it is closed, is being opened or has lost its signal
};
inline bool IsClosed(Readiness readiness) { return readiness == Readiness::Closed || readiness == Readiness::Failed; }
// As far as is known: what is missing now may come back until then.
inline bool HasTurn(Readiness readiness) { return readiness != Readiness::Nothing && readiness != Readiness::Failed; }

// Inside a step or outside, with the list lock free: opening may take seconds.
class ItemStarter {
public:
    explicit ItemStarter(PlaylistParts& list) : list_(list) {}

    enum class From {
        Start,       // of play: in reverse the end
        Position,    // seconds of play time
        WhereItIs,
    };
    enum class When {
        Now,
        BehindStop,    // the list comes to it now and stops there: a nested one begins only at the next start
        Ahead,         // of its turn
    };
    // Starts the item, or else the next one that can be started. Empty when none can, up to the end of the list unless
    // that loops. "openfailed" is fired for each item that is passed over because it can't be opened. An object that is
    // on air is left as it is, for the switch.
    StartedItem StartItem_I(ItemList::Item item, From from, double position = 0, When when = When::Now);
    // The same for this item alone. A command is left to the caller, as if it was started.
    StartedItem StartOne(const ItemList::Item& item, From from, double position = 0, When when = When::Now);
    // For what is current, when nothing else from there round the list can be started.
    StartedItem StartAgain(const ItemList::Item& current);
    bool IsThere(const ItemList::Item& item);    // for a step to it; else it is passed over, with that event
    void PassOver(
        const ItemList::Item& item);    // a start of the list can't begin with it: tells that, unless it is known
    void CountAsMissing(const ItemList::Item& item, bool isMissing = true);    // or a break
    void ReportOpenFailure(const ItemList::Item& item, HRESULT why, std::string companion = {});
    // The companion files that it plays without. `isAnew`: also those that it may have lacked before.
    void ReportLack(const ItemList::Item& item, bool isAnew = false);
    bool HasPendingFailureEvents() const { return pendingFailureEvents_ > 0; }    // they fire when the locks are free
    void WaitForFailureEvents() const;                                            // with the locks free
    // The same for a break, which nothing stands in for. `position`: seconds; 0: its start.
    StartedItem StartBreak(const ItemList::Item& item, double position, When when);
    // What a stop has taken off air plays on. A nested list that has ended there stays so: see
    // PlayControl::TakeEndOffAir.
    HRESULT GoOn(const ItemList::Item& item);
    // What begins in this step: a nested list whose handlers hear of it, or a film whose first commands run, before the
    // switch makes it current.
    ItemList::Item Entering() const { return entering_.Get(); }
    class Entry;
    // For the switch: another list may have taken what was started here, or has waited under a break.
    void KeepStarted(const ItemList::Item& item);
    // For the switch: the item's object has just left the air. `position`: seconds; 0 and below: its start.
    void Restart(const ItemList::Item& item, double position);

    // Prepare what the list holds as its current and next item. When that can't be started, the item that can takes its
    // slot.
    void InitCur(const ItemList::Item& item);          // inside a step
    void InitNext(const ItemList::Item& item);         // when the locks are free
    void InitNextLater(const ItemList::Item& item);    // on another thread

    // ---- Opening may take long, and what a network or another object sends may never come. No step waits for it ----

    // For a client that wants an item on air: opens it first, or else the next one that can be opened, with every lock
    // free. `playTime`: 100 ns; below 0: where it is. `inTurn`: its time has come instead. E_ABORT: another client
    // wants something else by now.
    HRESULT OpenTarget(const ItemList::Item& item, int64_t playTime, bool inTurn = false);
    // The same for a request that has its number already, outside a step.
    HRESULT OpenTarget(uint64_t request, ItemList::Item item, int64_t playTime, bool inTurn);
    // The same for what an edit or a timed stop leads to: it ends no other wait.
    void OpenForList(const ItemList::Item& item);
    // A document need not tell how long its films are. Opens the first such item from this index on that begins before
    // that time, or such breaks in it, and closes them again; the index goes on behind it. False: there is none.
    // `waits`: also for what another thread is opening.
    bool LearnLength(int32_t* index, int64_t before, bool waits);
    void LearnLengths(int32_t index = 0);    // of all, one after the other on the pool
    // Before the step behind what is on air, or with `isAtEnd` false to a break inside it: gives what that puts on air
    // its time to open. The last picture stands meanwhile.
    void WaitForTurn(const std::function<bool()>& isOver, bool isAtEnd);
    // The same for the item that follows the current one, and the break that it begins with. What comes from a network
    // has a second if another item can play instead.
    void WaitForNext(const std::function<bool()>& isOver);
    // For the list around this one, ahead of its turn: opens what this one begins with, or else the next entry that can
    // be opened. False: there is none.
    bool OpenFirst();
    bool HasOpenFirst() const;
    // Before the step that brings back what somebody else has closed on air. False: it can't be opened.
    bool OpenAgain(const ItemList::Item& item, const std::function<bool()>& isOver);
    // Around a client's call that moves the list, up to the end of its step. While it waits for what it has asked for,
    // what is on air may end: the step to what follows there would pause the list, or stop it, and the call come too
    // late.
    class Move;
    // Asked when the list would go on by itself: it leaves that to such a call for as long as a healthy disk needs, or
    // a sender may take.
    bool IsBeingMoved();
    bool IsBeingMovedAtEnd();    // and for as long as the call takes where nothing else would play
    void WaitForMove(const std::function<bool()>& isOver);    // with the last picture
    uint64_t EndWaits() { return ++requests_; }               // a client calls; gives the number of that request
    bool IsLatest(uint64_t request) const { return requests_ == request; }
    // The item, or what a command leads to. A command again: nothing else is in the list.
    ItemList::Item BehindCommands(ItemList::Item item) const;
    bool MustOpen(const ItemList::Item& item) const;    // or a step to it would, with the same for commands
    bool MustOpenNext() const;
    // It is a film, and comes before the first picture. atItsTime: the owner's start time has come, and so have its
    // breaks that have the same.
    bool MustOpenFirstBreak(const ItemList::Item& owner, bool atItsTime = false) const;
    // From time to time while the list plays, or will by itself: tries those again that follow and aren't there yet, or
    // not any more. A film may have been mended, or copied to its place.
    void OpenNextAgain();
    void FollowGrowth();    // of recordings that play while they are still written: what follows them begins later
    bool PreparesNext() const;                           // else an item is opened at its turn
    bool MayFollow(const ItemList::Item& item) const;    // it can play, and hasn't failed to open for its next turn
    ItemList::Item FindStandIn(const ItemList::Item& item) const;    // the item, or the first behind it that can play
    // The same for the background of a stopped list, which nothing follows. False: it isn't there yet.
    bool OpenBackgroundAgain(const ItemList::Item& background);
    // Off air it has lost its disk or its sender, and would show one last picture until that answers.
    bool IsLostOffAir(const ItemList::Item& background) const;
    static bool IsRemote(const ItemList::Item& item);    // it comes from a network or another object
    // A feed on air has given all its pictures, and its reader waits for the next one.
    static bool AwaitsPacket(const ItemList::Item& feed);
    // Its sender has said nothing for longer than it may on air.
    static bool IsSilentTooLong(const ItemList::Item& feed);
    Readiness ReadinessOf(const ItemList::Item& item) const;
    // What is due, as a break or by the clock, isn't there yet, and the list plays on until then: what a network or
    // another object sends up to its first picture, a film by the clock, and any other break that hangs. `late`: for
    // how long it has been due, 100 ns. `isDueNow`: the first call for this turn, which tries it again.
    bool IsOnItsWay(const ItemList::Item& item, int64_t late, bool isDueNow);

    // Only one item at a time can have the port of a datagram feed. `object`, an item or what plays in one, needs that
    // of `target`: an item that comes later waits without it. So does what is on air, once the turn of this one has
    // come. True: it had it.
    bool TakePort(IUnknown* object, std::string_view target);
    bool AwaitsPort(const ItemList::Item& item) const;    // which what is on air has until then

    // What another list has on air stays there, and a copy plays here. False: there can be none, as of a live source.
    bool LeaveToOthers(const ItemList::Item& item) const;

    // Something else can play in place of an item that a network or another object sends, or whose disk gives nothing
    // more.
    bool HasSubstitute(const ItemList::Item& playing) const;
    bool HasOther(const ItemList::Item& playing) const;    // item, which can play when this one is left

    // From `next` on nothing can play, and yet the list isn't over: it loops, and what others send may come back.
    bool AwaitsSender(const ItemList::Item& next) const;

    // The item, or one that shares its object, plays, comes next or stands in. It takes no lock of the list.
    bool KeepsReady(const ItemList::Item& item) const;
    // The option "playlist.init_next" above 1 keeps every item open.
    bool KeepsItemsOpen();

    // When the locks are free: closes the item, unless its object is needed. hasLeft: it isn't in the list any more,
    // and isn't kept open for that.
    void PlaylistItemDeactivate(const ItemList::Item& item, bool hasLeft = false);
    void BreakItemDeactivate(const ItemList::Item& item, bool hasLeft = false);    // no option keeps a break open
    void DeactivateLater(const ItemList::Item& item);                              // on another thread
    // What the list no longer leads to since it has turned round. It stays open for some seconds: the list may turn
    // back at once, and a stream takes a second to open.
    void DeactivateBehindTurn(const ItemList::Item& item);
    // In any case, and at once. Waits for the threads that deliver its frames. full: for good; what a client holds up
    // is closed on another thread.
    void CloseItem(const ItemList::Item& item, bool full = false);
    void RestItem(const ItemList::Item& item, bool pluginsLeave);    // until its next turn

private:
    class GoneFilms;
    class Wait;
    class Due;

    bool IsNeeded(const ItemList::Item& item) const;
    bool IsAtRest() const;
    int32_t CountItems() const;
    bool PlaysElsewhere(const ItemList::Item& item) const;
    bool IsUsedByCurrent(const ItemList::Item& item, From from, When when) const;
    void PrepareNext(const ItemList::Item& item);
    void Deactivate(const ItemList::Item& item, bool hasLeft);
    bool IsHeldUp(const ItemList::Item& item);
    bool IsWaitingFeed(const ItemList::Item& item) const;
    void CloseUnneeded(const ItemList::Item& item, bool hasLeft, bool isLate = false);
    void TakeNewDuration(const ItemList::Item& item);
    HRESULT TryStart(const ItemList::Item& item, From from, double position, When when = When::Now);
    HRESULT StartObject(const ItemList::Item& item, From from, double position, bool isTurn);
    HRESULT StartList(const ItemList::Item& item, From from, bool isTurn, uint64_t changes);

    bool IsOpen(const ItemList::Item& item) const;
    bool WaitsOffAir(const ItemList::Item& item) const;
    bool CanPlay(const ItemList::Item& item) const;
    bool CanPlayFrom(const ItemList::Item& first) const;    // that one, or what follows it
    // request: the one that the item is opened for, or 0 when it is prepared. It is closed again if it isn't needed.
    void OpenOnPool(const ItemList::Item& item, uint64_t request = 0, From from = From::Start, double position = 0);
    HRESULT OpenNow(const ItemList::Item& item, uint64_t request, From from, double position);
    void OpenInside(uint64_t request, const ItemList::Item& item, int64_t playTime);
    void StampFilm(const ItemList::Item& item);
    static bool IsLost(const ItemList::Item& playing);
    static bool IsDiskLate(const ItemList::Item& item);        // a healthy one would have answered
    static bool IsOnSilentDisk(const ItemList::Item& item);    // and it has had the time that it has on air
    static bool IsUnread(const ItemList::Item& item);
    bool LacksDisk(const ItemList::Item& item) const;
    bool PassSilentDisk(const ItemList::Item& item);
    static void AskDisk(const ItemList::Item& item);
    void AskDisks(const ItemList::Item& first);
    bool IsStillDamaged(const ItemList::Item& item);
    void KeepOpenAWhile(const ItemList::Item& item);
    void RepeatWhile(const std::function<bool()>& goOn);
    void StandWhile(const std::function<bool()>& goOn, bool isRemote = false);
    std::vector<BreakList::Entry> FindFirstBreaks(const ItemList::Item& owner, bool atItsTime = false) const;
    bool WaitForFollowing(const std::function<bool()>& isOver);
    void WaitForTarget(const ItemList::Item& ended, const std::function<bool()>& isOver);
    static bool HasPort(const ItemList::Item& item, std::string_view target);
    bool LeavePort(const ItemList::Item& item, std::string_view target, bool alsoOnAir);
    ItemList::Item FindNext(const ItemList::Item& item, bool inTurn = true) const;
    std::vector<ItemList::Item> FindCandidates(const ItemList::Item& first) const;
    std::vector<ItemList::Item> FindComing() const;
    std::vector<ItemList::Item> FindSoon() const;
    bool ComesSoon(const ItemList::Item& item) const;
    static bool IsOpening(const ItemList::Item& item);    // it isn't open yet
    bool IsHung(const ItemList::Item& item) const;
    Awaited About(const ItemList::Item& item) const;
    bool MayStillCome(const ItemList::Item& item, Wanted wanted, ItemOpening::Clock::time_point turn) const;

    PlaylistParts& list_;
    std::atomic<int> pendingFailureEvents_{0};
    std::atomic<uint64_t> requests_{1};    // of clients
    std::atomic<int> moves_{0};
    static constexpr std::chrono::steady_clock::time_point kNotHeld{};
    std::atomic<std::chrono::steady_clock::time_point> heldSince_{kNotHeld};    // the list, by them
    CAutoObj<CCoZItem> reserve_;    // plays if the next item doesn't open in time
    CAutoObj<CCoZItem> entering_;
    CAutoObj<CCoZItem> due_;    // its turn has come, or a client calls for it, and it may still have to be opened
};

class ItemStarter::Entry {
public:
    Entry(ItemStarter& starter, const ItemList::Item& item)
        : entering_(starter.entering_), outer_(entering_.Exchange(item)) {}
    ~Entry() { entering_ = outer_; }
    Entry(const Entry&) = delete;
    Entry& operator=(const Entry&) = delete;

private:
    CAutoObj<CCoZItem>& entering_;
    const ItemList::Item outer_;
};

class ItemStarter::Due {
public:
    Due(ItemStarter& starter, const ItemList::Item& item, bool counts = true) : due_(starter.due_), item_(item) {
        if (counts) due_ = item;
    }
    ~Due() { due_.ReleaseIf(item_); }    // else another one has come since
    Due(const Due&) = delete;
    Due& operator=(const Due&) = delete;

private:
    CAutoObj<CCoZItem>& due_;
    const ItemList::Item item_;
};

class ItemStarter::Move {
public:
    explicit Move(ItemStarter& starter) : starter_(starter) {
        starter_.heldSince_ = kNotHeld;
        ++starter_.moves_;
    }
    ~Move() { --starter_.moves_; }
    Move(const Move&) = delete;
    Move& operator=(const Move&) = delete;

private:
    ItemStarter& starter_;
};

}    // namespace nolvaret
