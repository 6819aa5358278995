// What the list does when an item has ended, and how it gets to another one.
#pragma once
#include <atomic>
#include <optional>
#include <vector>

#include "playlist/History.h"
#include "playlist/ItemStarter.h"
#include "playlist/Stretch.h"

namespace nolvaret {

class PlaylistParts;

struct Halt;
struct ListRules;
enum class WaitRule;

inline constexpr HRESULT PLAYLIST_S_WAITS = 0x40269;    // never reaches a client

// Inside a step, unless said otherwise.
class NextItem {
public:
    explicit NextItem(PlaylistParts& list) : list_(list) {}

    // The source has ended, or with it the list. Announces that, and takes the step that follows. `played`: what the
    // item had played when that was seen.
    HRESULT TakeEnd(IUnknown* source, bool endList, const Stretch& played);
    // That step, also a part of another one.
    // Z_E_INDEX: the source isn't current any more. S_FALSE: the list pauses on it, and the same end comes again.
    // PLAYLIST_E_END: the list is stopped.
    HRESULT PlaylistNext(IUnknown* source, bool endList);
    // Where the next start of the stopped list begins, once that `starts` or the fade at the stop is over: with what
    // follows if the film has faded out past its end. Its breaks up to there come first, with the start. False: the
    // film goes on where it was left.
    bool GoOnBehindFade(bool starts);
    bool HasBreaksForStart(IUnknown* ended) const;    // of what has ended in that fade
    // The same when the pause at the end of the current item is over, in which the list may have awaited another one.
    HRESULT MoveOn(bool endList, const ItemList::Item& awaited = {});
    // The same behind the last item, if a break's command has just led there. False: it hasn't.
    bool FollowBehindLast();
    // The list has stopped behind the current item until another one's start time. Goes there, or on without that one.
    // PLAYLIST_S_WAITS: it is too early. PLAYLIST_S_STAY: but it is to pause now. PLAYLIST_E_END: nothing follows.
    HRESULT GoOnBehindWait(const ItemList::Item& awaited);
    // The list stands on the first picture of this nested list until its time. If that has lost its entries since, it
    // begins with those that it has now. Also outside a step.
    HRESULT ReenterAwaited(const ItemList::Item& item);
    // How long the list has still to wait for this item, 100 ns: for its time, or for what a nested list begins with.
    int64_t UntilStart(const ItemList::Item& item) const;
    bool IsEarly(const ItemList::Item& item) const;                  // the list would wait for its time now
    bool StopsBefore(const ItemList::Item& awaited) const;           // and stop until then
    bool IsHiddenUntilStart(const ItemList::Item& awaited) const;    // by that rule, also in the last second
    bool MayPassOver(const ItemList::Item& awaited) const;           // by its rule, since something else can play now
    // The list is about to go on air in its turn: from an item whose rule is "skip" to what plays in its place.
    void PassOverEarly();
    // From a command to the item that it stands for, which goes on.
    void ReturnFromCommand();
    // A client starts the list: it may have edited it, and commands that it comes to again run again.
    void LetTurnsLapse() { keepsTaken_ = false; }
    // Before the list came to stand on the item that it waits for. With either lock of the list.
    bool HasHadTurn(const ItemList::Item& command) const;
    // The start time of a command has come that the list waits for.
    HRESULT GoOnWithCommand(const ItemList::Item& command);

    struct Where {
        // Of its play time; below 0: where it begins. None: the same, but the current item goes on from where it is,
        // unless it is in turn once more.
        std::optional<double> seconds{};
        bool inTurn = false;     // the list has come to it by playing
        bool starts = false;     // the list is about to: commands are executed although it is stopped
        bool mayStop = false;    // in front of it, as PauseOrStopAt says

        double Start() const { return seconds.value_or(-1); }
        Where AtStart() const { return {.inTurn = inTurn, .starts = starts, .mayStop = mayStop}; }
    };
    void StandOnClosed(const ItemList::Item& item);    // the list has stopped, and opens it only when it starts
    // Makes this the current item, or the next one that can be started (see ItemStarter::StartItem_I), and puts it on
    // air if the list plays. Commands on the way are executed. S_FALSE: one of them keeps the list where it is.
    HRESULT NextItemCore(ItemList::Item target, Where where);
    // The same for the item whose turn it is, unless it has a start time: then its rule decides, see WaitRule.
    // PLAYLIST_S_WAITS: the list has paused or stopped where it was.
    HRESULT ScheduleWaitStart(ItemList::Item target, Where where);
    // Chooses the item that follows the current one, has it prepared, and closes those that are no longer needed.
    void SettleNext(const ItemList::Item& previous);
    // Looks whether that choice still holds: an edit, an option, a start time, a pause or a film that can be opened by
    // now may have changed it. A step of its own, if so.
    void ReviewNext();
    // Which entry plays behind this one, for all who ask what comes: behind a command that moves the list the one to
    // which it leads. One that will be passed over until its start time isn't meant. Empty: the list ends. With either
    // lock of the list.
    ItemList::Item FindFollowing(const ItemList::Item& item) const;
    // The film that plays next, also behind commands, or behind the list's end what its next start begins with: that is
    // kept ready, and named to clients. A command only if there is nothing else.
    ItemList::Item FindCued(const ItemList::Item& item) const;
    // When what is on air ends, something else plays: the list doesn't end there, nor wait for a client or a start
    // time.
    bool PlaysOn() const;
    bool Repeats() const;                                    // as one item of the list around it
    bool HasFilmBehind(const ItemList::Item& item) const;    // before the list's end or its out point
    bool HasMoreBehind(ItemList::Item item) const;           // there, and one that can play now
    bool CanPlayNow(const ItemList::Item& item) const;
    // The list starts on this command, which is current. Returns what follows it, or where it has moved the list.
    // Empty: nothing follows, or not before its start time. `isInTurn`: the list goes on by itself, and waits for that
    // time.
    ItemList::Item ExecuteFirst(const ItemList::Item& command, bool isInTurn);
    void RemoveRun(const ItemList::Item& command, bool hasRun);    // from a dynamic list, unless its time is to come
    // Announces and executes a command that is reached on the way to an item, unless a handler has moved the list by
    // then. `place`: where it lies in the list, which stands there until it is moved.
    HRESULT ExecuteCommand(const ItemList::Item& command, int64_t place);
    // A command has its turn behind this item, and the list goes on from there whether the item is removed or not.
    bool IsLeaving(const ItemList::Item& item) const;
    HRESULT Run(const ItemList::Item& command, std::optional<int64_t> place = {});    // without an event
    bool RunsCommand() const;                                                         // on the calling thread
    std::optional<int64_t> CommandPlace() const;                                      // of that command
    // While the list goes on from this item, which has ended: the film that comes next, for news that the item is
    // given. Empty: none follows before its start time. No value: the list isn't about to leave it. Any thread.
    std::optional<ItemList::Item> FindComingBehind(const ItemList::Item& item) const;
    void GoBehindLast() { goesBehindLast_ = true; }      // the command that is executing leads over the list's end
    bool IsMissing(const ItemList::Item& item) const;    // it couldn't be opened ahead of its turn

private:
    struct Begin;
    struct Wait;
    class Passage;
    struct Turn {
        StartedItem item{};
        BreakList::PlayPoint point{};    // where it begins
    };

    void FireEndOfFile(IUnknown* source);
    ItemList::Item ApplyWaitRule(const ItemList::Item& item, bool mayStay, bool goesOn = false);
    WaitRule RuleNow(const ItemList::Item& item) const;
    Wait FindWait(const ItemList::Item& item) const;
    Wait FindWaitInside() const;
    ItemList::Item FindUnscheduled(ItemList::Item item) const;
    bool WillBeSkipped(const ItemList::Item& item) const;
    ItemList::Item FindPrepared() const;
    // `prepared`: what has been open for this turn so far.
    void SettleNext(const ItemList::Item& previous, const ItemList::Item& prepared);
    void PrepareNext(const ItemList::Item& following, const ItemList::Item& previous, const ItemList::Item& prepared);

    HRESULT MoveOnFrom(const ItemList::Item& last, bool endList, const ItemList::Item& awaited = {});
    bool LiesBefore(const ItemList::Item& item, const ItemList::Item& other) const;
    bool IsMovedPast(const ItemList::Item& item, const ItemList::Item& awaited) const;
    bool IsLast(const ItemList::Item& item) const;
    bool IsOutBehind(const ItemList::Item& item) const;
    HRESULT EndList(const ListRules& rules);
    void PauseOrStopAt(const ListRules& rules, const ItemList::Item& left);
    Halt FindStop(const ListRules& rules, const ItemList::Item& left, const ItemList::Item& item) const;
    bool TakesOffAir(const Halt& stop) const;
    bool StopsBeforeTurn(const ItemList::Item& item, Where where) const;

    HRESULT GoTo(ItemList::Item target, Where where);
    bool IsCurrentAlready(const ItemList::Item& target) const;
    HRESULT GoOnWithCurrent(const ItemList::Item& target, Where where);
    HRESULT GoBehindRemoved(const std::vector<ItemList::Item>& entries, Where where);
    HRESULT SwitchTo(const ItemList::Item& item, Where where, const Begin& begin);
    HRESULT TakeTurns(ItemList::Item target, Where where, Turn* turn);
    bool StartTurn(const ItemList::Item& item, Where where, bool isAgain, Turn* turn);
    std::optional<HRESULT> TakeCommand(const ItemList::Item& command, Where where, bool isInTurn,
                                       ItemList::Item* after);
    ItemList::Item FindBehind(const ItemList::Item& command, const std::vector<ItemList::Item>& entries);
    bool TakeTurn(const ItemList::Item& command);
    void KeepTurns(const ItemList::Item& from, const ItemList::Item& to);
    bool MovesInVain();
    void RemovePlayed(const ItemList::Item& item);
    HRESULT MakeCurrent(const ItemList::Item& item, Where where, const Begin& begin);

    PlaylistParts& list_;
    std::atomic<bool> awaitsBefore_{false};    // an item that lies before the current one: the next pass begins with it
    struct Leaving {
        ItemList::Item item{};
        History::Moment since = 0;
    } leaving_;
    CAutoObj<CCoZItem> endedItem_, comingItem_;    // between which the list is
    ItemList::Item putInFront_;                    // by a handler, of what the list was about to play
    bool executing_ = false;                       // a command that is reached meanwhile is passed over
    int running_ = 0;                              // commands
    bool goesBehindLast_ = false;
    struct {
        std::optional<int64_t> time{};
        History::Moment since = 0;
    } place_;
    int vainMoves_ = 0;        // by commands, since the last picture
    uint64_t pictures_ = 0;    // at the last one of them
    // Commands that have had their turn since the list was last moved, by ObjectRecord::Number: it comes to them again
    // when it is started while it waits behind them for a start time, or when a handler puts an item in front of them.
    std::vector<int32_t> taken_;
    History::Moment takenAt_ = 0;            // the last of them
    std::atomic<bool> keepsTaken_{false};    // over the next item, too
    std::vector<int32_t> takenBefore_;       // `taken_` until the list came to its current item
};

}    // namespace nolvaret
