// What the list does when an item has ended, and how it gets to another one.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "playlist/History.h"
#include "playlist/ItemStarter.h"
#include "playlist/Stretch.h"
#include "playlist/WayAhead.h"

namespace nolvaret {

// These never reach a client.
inline constexpr HRESULT PLAYLIST_S_WAITS = 0x40269, PLAYLIST_S_OTHER_FIRST = 0x4026A;

// Inside a step, unless said otherwise.
class NextItem : public WayAhead {
public:
    explicit NextItem(PlaylistParts& list) : WayAhead(list) {}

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
    // `isStarted`: by a client, who ends that wait.
    HRESULT MoveOn(bool endList, const ItemList::Item& awaited = {}, bool isStarted = false);
    // The same behind the last item, if a break's command has led there since. False: it hasn't.
    bool FollowBehindLast(History::Moment since);
    // The list has stopped behind the current item until another one's start time. Goes there, or on without that one.
    // PLAYLIST_S_WAITS: it is too early. PLAYLIST_S_STAY: but it is to pause now. PLAYLIST_E_END: nothing follows.
    HRESULT GoOnBehindWait(const ItemList::Item& awaited);
    // The list stands on the first picture of this nested list until its time. If that has lost its entries since, it
    // begins with those that it has now. Also outside a step.
    HRESULT ReenterAwaited(const ItemList::Item& item);
    // The list is about to go on air in its turn: from an item whose rule is "skip" to what plays in its place.
    void PassOverEarly();
    // From a command to the item that it stands for, which goes on.
    void ReturnFromCommand();
    // The start time of a command has come that the list waits for.
    HRESULT GoOnWithCommand(const ItemList::Item& command);

    struct Where {
        // Of its play time; below 0: where it begins. None: the same, but the current item goes on from where it is,
        // unless it is in turn once more.
        std::optional<double> seconds{};
        bool inTurn = false;            // the list has come to it by playing
        bool starts = false;            // the list is about to: commands are executed although it is stopped
        bool begins = false;            // it does here, and nothing is on air yet
        bool mayStop = false;           // in front of it, as PauseOrStopBehind says
        ItemList::Item startedFor{};    // a client starts the list out of its wait for this item

        double Start() const { return seconds.value_or(-1); }
        Where AtStart() const { return {.inTurn = inTurn, .starts = starts, .mayStop = mayStop}; }
    };
    void StandOnClosed(const ItemList::Item& item);    // the list has stopped, and opens it only when it starts
    // Makes this the current item, or the next one that can be started, and puts it on air if the list plays. Commands
    // on the way are executed. S_FALSE: one of them keeps the list where it is.
    HRESULT NextItemCore(ItemList::Item target, Where where);
    // The same for the item whose turn it is, unless it has a start time: then its rule decides, see WaitRule.
    // PLAYLIST_S_WAITS: the list has paused or stopped where it was.
    HRESULT ScheduleWaitStart(ItemList::Item target, Where where);
    // Chooses the item that follows the current one, has it prepared, and closes those that are no longer needed.
    void SettleNext(const ItemList::Item& previous);
    // Looks whether that choice still holds: an edit, an option, a start time, a pause or a film that can be opened by
    // now may have changed it. A step of its own, if so.
    void ReviewNext();
    // The list starts where it stands, and goes on from there as in any step, up to an item that can be started: that
    // is current then, and not on air yet. `inTurn`: it goes on by itself, and waits for start times. S_FALSE: a
    // handler keeps it where it is.
    struct Start {
        StartedItem item{};
        std::vector<ItemList::Item> missing{};    // on the way there
    };
    HRESULT StartHere(bool inTurn, Start* start);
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

private:
    struct Begin;
    class Passage;
    class CommandScope;
    struct Turn {
        StartedItem item{};
        BreakList::PlayPoint point{};             // where it begins
        std::vector<ItemList::Item> missing{};    // before it
    };

    void FireEndOfFile(IUnknown* source);
    ItemList::Item ApplyWaitRule(const ItemList::Item& item, bool mayStay, const Where& where);
    // `prepared`: what has been open for this turn so far.
    void SettleNext(const ItemList::Item& previous, const ItemList::Item& prepared);

    HRESULT MoveOnFrom(const ItemList::Item& last, bool endList, const ItemList::Item& awaited = {},
                       bool isStarted = false);
    HRESULT EndList();
    void PauseOrStopBehind(const ItemList::Item& left);
    bool StopsBeforeTurn(const ItemList::Item& item, Where where) const;

    HRESULT GoTo(ItemList::Item target, Where where);
    bool IsCurrentAlready(const ItemList::Item& target) const;
    HRESULT GoOnWithCurrent(const ItemList::Item& target, Where where);
    HRESULT GoBehindRemoved(const std::vector<ItemList::Item>& entries, Where where);
    HRESULT SwitchTo(const ItemList::Item& item, Where where, const Begin& begin);
    HRESULT TakeTurns(ItemList::Item target, Where where, Turn* turn);
    bool StartTurn(const ItemList::Item& item, Where where, Turn* turn);
    void StandAt(const ItemList::Item& item);
    std::optional<HRESULT> TakeCommand(const ItemList::Item& command, Where where, bool isInTurn,
                                       ItemList::Item* after);
    ItemList::Item FindBehind(const ItemList::Item& command, const std::vector<ItemList::Item>& entries,
                              bool isBehindLast) const;
    bool TakeTurn(const ItemList::Item& command);
    bool MovesInVain() const;
    void RemovePlayed(const ItemList::Item& item);
    HRESULT MakeCurrent(const ItemList::Item& item, Where where, const Begin& begin);

    struct Command {
        ItemList::Item behind{};           // the entry from which the list goes on, whether that is removed or not
        std::optional<int64_t> place{};    // in the list, which stands there until it is moved
        bool runs = false;                 // else it is only announced
        History::Moment begin = History::Now();
    } command_;                                                  // that has its turn
    CAutoObj<CCoZItem> endedItem_, comingItem_;                  // between which the list is
    std::array<uint64_t, 2> movedAt_{UINT64_MAX, UINT64_MAX};    // pictures of the output at the last moves by commands
};

}    // namespace nolvaret
