// Start, pause and stop of the list as a whole.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <utility>

#include "platform/system/Lock.h"
#include "playlist/History.h"
#include "playlist/ItemStarter.h"
#include "playlist/ListPosition.h"
#include "playlist/Standing.h"

namespace nolvaret {

class PlaylistParts;

// Inside a step, unless said otherwise.
class PlayControl {
public:
    explicit PlayControl(PlaylistParts& list) : list_(list) {}

    // ---- Steps of their own, also inside another one ----

    // Below 0 the list runs, else it pauses: so many seconds, or with 0 until it is started.
    enum class Cause {
        Client,
        StartTime,    // of the item that the list stands on: no halt there counts
        StopOver,     // a timed one: start times count
    };
    HRESULT SetPlayState_I(double pauseSeconds, Cause cause = Cause::Client);
    HRESULT Start();    // a client wants it
    // Of a nested list: a client starts the one around it, which ends a pause in both. atTime: that has begun with this
    // one at its start time, and ends no timed pause. keepsWait: no client starts that one to play on, so what waits
    // here for a start time waits on.
    void GoOnWithOuter(bool atTime, bool keepsWait);
    // In a step that puts this list on air: only into a pause, or since a timed stop is over.
    bool KeepsWaitInside() const { return starting_ == Starting::KeepsWaits; }
    // The background comes on air, with a time only for so long. Its frames count that time, or without it the clock. A
    // nested list pauses for that time, in silence. On its way to an item (`inTurn`) or by a command: a pause that has
    // begun there follows.
    void Stop(double seconds, bool inTurn = false);
    void GoOnAfterStop();    // its time is over
    // A stop or a close comes: starts that still wait for an opening are over.
    History::Moment EndStarts();
    // A timed pause is over: moves the list on if it stood at the end of an item, or on a command. PLAYLIST_E_END: the
    // list is over, and "EOL" has been fired.
    HRESULT PlayPendingNext();
    // The start time of a command has come that the list waits for.
    HRESULT GoOnWithCommand(const ItemList::Item& command);
    // That of an item has come, but neither it nor one behind it can play.
    HRESULT EndWait();

    // ---- Any thread ----

    bool StandsAtEnd() const;            // the list pauses there
    bool HasPictureAtEnd() const;        // the item has come with its last one again, which the pause holds
    bool IsNextOpening();                // it does, its time is over, and what follows isn't open yet
    bool IsHeldUp() const;               // pictures would wait for a step under way, as for a slow handler in it
    bool WillGoOn() const;               // it has stopped until the start time of an item, or for a given time
    ItemList::Item FindFirst() const;    // a start of the stopped list begins with it
    // A client who called at that moment sends the list elsewhere. What has ended since then may have paused or stopped
    // it: that wasn't meant for where he sends it, so it plays there.
    HRESULT SendSince(History::Moment call, const std::function<HRESULT()>& send);
    // What a client means by the one on air, item or break. A nested list counts as soon as it begins. Of a list that
    // has stopped, or stands behind an item until a start time, it is what comes on air then.
    ItemList::Item FindOnAir() const;
    // Its last picture stands where the background would show if there was one, or time for it.
    bool IsSilentBehind(IUnknown* source) const;

    // ---- Parts of steps ----

    // The list pauses. One that does so already shows the same picture on.
    void Pause(double seconds);
    // On the last picture of an item. The list moves on when the pause is over.
    void PauseAtEnd(double pauseSeconds, bool isSilent = false);
    // The same at the start of an item, since the one whose last picture that is has left the list.
    void PauseBefore(const ItemList::Item& item, bool isSilent);
    bool StandsBefore(IUnknown* source) const;
    void Enter(const ItemList::Item& item) {    // this comes on air
        Change([&](Standing& now) { now.Enter(item); });
    }
    void EndSilence() {    // a client asks for another picture of the same item
        Change([](Standing& now) { now.cover.isSilent = false; });
    }
    // On the first picture of the item that has just come on air. The pause of a client who has stepped there holds,
    // and so does that of one who has started the list with it.
    void PauseAtStart(double seconds);
    // A command keeps the list on the last picture of this item. None: it begins another one.
    void StandOn(const ItemList::Item& item);
    // This entry is about to be moved or removed. The item whose last picture it holds pauses there without it.
    void LeaveCommand(const ItemList::Item& entry);
    // The same if the entry at this index has come between the two: it plays first.
    void LeaveCommandBehind(int32_t index);
    bool StandsAtBeginning() const;    // stopped, and nobody has chosen another place
    // Where nobody has chosen what plays first.
    HRESULT GoToBeginning(ListPosition::Reason reason = ListPosition::Reason::Rewind);
    // The entries have changed. A list that nobody has sent elsewhere begins with the first of them.
    void ReviewBeginning();
    void MarkBeginning();    // it has got its first item
    // The rate has turned round: a list that has rewound goes to the beginning that it has now.
    void RewindOtherWay();
    // The same for a nested list that has ended, while the one around it pauses there or waits for what follows: it
    // goes back into what it has ended with, as a film does.
    void GoBackFromEnd();
    // The item that has just come on air pauses there. In a transition the last picture of the item before would stand.
    void StandOnFirstPicture();
    // Behind its last picture, without an event, until the start time of what follows. A start goes on with that.
    void StopAtEnd();
    // For a pause behind a source that sends nothing more: on the pool, so that a client's next call needn't wait. A
    // step leads to its end again, as one that leaves the last picture of a film does.
    void HoldLastPicture(IUnknown* source, bool waits);
    void MarkEnded() { GoTo(Place::Ended); }                                // before the state tells so
    bool HasEnded() const;                                                  // or has stopped behind an item
    bool IsStarting() const { return starting_ != Starting::No; }           // the list runs, and nothing is on air yet
    bool HasNeverPlayed() const { return Now().place == Place::Begins; }    // since it has got its first item
    bool WillRewind() const { return Now().place == Place::Rewinds; }       // where it stands doesn't matter any more
    // The list has paused or stopped behind this item, which hasn't been seeked since.
    bool StandsBehind(const ItemList::Item& item) const { return Now().IsBehind(item); }
    // The same, whatever has interrupted the item since: in this turn on air.
    bool HasStoodBehind(const ItemList::Item& item) const { return Now().shown.played.IsOf(item); }
    // Only breaks that came there have played since.
    bool HasStayedBehind(const ItemList::Item& item) const { return Now().shown.played == Stretch(item); }
    void ForgetPendingNext();    // a step has led out of the pause behind an item
    // The list pauses or has stopped until the start time of this item.
    void AwaitStart(const ItemList::Item& item);
    // A client starts that item itself.
    void EndWaitFor(const ItemList::Item& item) {
        Change([&](Standing& now) { now.awaited.isSought |= now.HasAwaited(item); });
    }
    // The pass that follows begins with the item that the list awaits; else that is still to come in this one.
    void AwaitBefore(bool liesBefore) {
        Change([&](Standing& now) { now.awaited.liesBefore = liesBefore; });
    }
    bool Waits() const { return Now().WaitsFor() != nullptr; }
    bool Awaits(const ItemList::Item& item) const { return item && Now().WaitsFor() == item; }
    // The same, also when a pause, a stop or a position in the item has come since.
    bool HasAwaited(const ItemList::Item& item) const { return Now().HasAwaited(item); }
    // Its turn has come, and begins as it would have then, when the time has: no client has sent the list there.
    bool IsInTurn(const ItemList::Item& item) const;
    ItemList::Item FindAwaited() const { return Now().awaited.item; }    // also when a pause or a stop has come since
    ItemList::Item FindAwaitedFilm() const;    // what plays then: the item, or behind a command the next one
    // A client has started this item out of that wait, if it is current: its start time is used up, unless the list is
    // stopped, started anew or sent to another item before.
    void MarkBegun(const ItemList::Item& item);
    bool TakeBegun(const ItemList::Item& item);    // that time has come
    // Since then nobody has stopped this list or one around it, or sent it elsewhere.
    bool HasStayedSince(const ItemList::Item& item) const;
    // After a change of the list: goes on, on the pool, when that time or its item has been taken away.
    void EndVainWait();
    // The same when that change has moved the list: what it stands on now may have a start time of its own.
    void WaitOnward();
    // After a seek the end that was reached leaves nothing to do: no next item, no rewind, no repeat of that end.
    void ForgetEnd() { GoTo(Place::Inside); }
    // The same before a seek, which also ends the wait for the start time of another item. When it fails the list goes
    // back to what this returns.
    Standing Leave(const ItemList::Item& goal);
    void ReturnTo(const Standing& before);
    // The stopped list was sent to this place, and another item stands in, since this one can't be opened. It is tried
    // again at the next start, unless the list is given another position.
    void MarkMissed(const ItemList::Item& item, double seconds) {
        Change([&](Standing& now) { now.missed = {item, seconds}; });
    }
    void ForgetMissed() { MarkMissed(nullptr, 0); }
    ItemList::Item Missed() const { return Now().missed.item; }
    // The same in a nested list that plays already: until its turn it goes back to that item, once it can be opened.
    void ReviewFirst(bool waitsForTurn);
    // This nested list has ended, and goes on with what it has got there since, or behind the breaks of its item begins
    // anew with "loop". False: nothing follows.
    bool GoOnBehindEnd();
    // A film that can play now follows there. Any thread.
    bool HasMoreBehindEnd() const;
    // A command has led over the list's end, past this entry. Until an item comes on air again.
    void PassOverTo(const ItemList::Item& last) {
        Change([&](Standing& now) { now.passed = last; });
    }
    // An entry leaves the list, and that one lay before it. isLast: it was current, and nothing follows.
    void Lose(const ItemList::Item& entry, const ItemList::Item& before, bool isLast);
    // The entry behind which the list stands when it has ended, else the current one. Empty: it has none to begin with.
    ItemList::Item EndedBehind() const;
    // The list plays this item, or stands behind its end.
    bool StandsOn(IUnknown* object) const;
    // This nested list was on air at the last stop, and has come to its end since.
    bool HasEndedOffAir(const ItemList::Item& item) const;

    // removed: what is on air has left the list, and fades out all the same.
    HRESULT PlaylistStop(const ItemList::Item& removed = {});
    // Fires "EOL" and passes the end to the outer list; then the list rewinds.
    void ListEnded();
    // Sends the outer list an end of stream when the locks are free, unless this one plays again by then.
    void PassEndUp();

    // The background, running; empty when there is none, or when it can't be started. That isn't an error to the list.
    ItemList::Item StartBackground(HRESULT* result);

    // Where the list stands. Any thread; several questions that belong together ask one copy.
    Standing Now() const {
        Hold hold(standingLock_);
        return standing_;
    }

private:
    using Place = Standing::Place;
    template <class Event>
    void Change(Event event) {
        Standing before;    // its last references go with the lock free
        Hold hold(standingLock_);
        before = standing_;
        std::invoke(event, standing_);
    }
    void GoTo(Place place) {
        Change([&](Standing& now) { now.place = place; });
    }

    // Empty: the feed that comes first has been lost since it was found open, and a step can't wait for it.
    std::optional<HRESULT> TryPlayState(double pauseSeconds, Cause cause, History::Moment begin, bool mayWait);
    std::optional<HRESULT> GoToStart(double pauseSeconds, const ItemList::Item& awaited);
    HRESULT StartStopped(double pauseSeconds, Cause cause, const ItemList::Item& awaited);
    void OpenFirst();
    ItemList::Item FindNextStart() const;
    void ChangePlaying(double pauseSeconds, Cause cause = Cause::Client, bool keepsWaitInside = false);
    void StopInPause();
    void TellStop(double seconds, bool hasPlayed);
    void StopOnAir();
    bool WaitsBehindCurrent() const;
    bool StandsOnAwaited(const ItemList::Item& awaited) const;
    bool StandsBehindRemoved() const;
    HRESULT GoBeforeAwaited(const ItemList::Item& awaited);
    ItemList::Item FindPutBefore(const ItemList::Item& awaited) const;
    HRESULT MoveOnAfterPause(const ItemList::Item& awaited, bool isStarted = false);
    void SetRunState(double pauseSeconds);
    double PauseLeft() const;
    void SuspendWait() { Change(&Standing::Order); }
    ItemList::Item TakeAwaited();    // the list goes on from there
    bool IsToCome(const ItemList::Item& awaited) const;
    bool HasBegun(const ItemList::Item& item) const;
    bool IsLeftSince(History::Moment moment) const;
    bool IsVainWait(const ItemList::Item& awaited) const;
    std::optional<bool> IsVainBetweenSteps(const ItemList::Item& awaited, const ItemList::Item& inside) const;
    // The item on which the list waits for its time when nobody starts it: a timed pause or stop there is over.
    ItemList::Item FindEarly() const;
    void ReviewBehindStop();
    void WaitOn(const ItemList::Item& item);
    void ReviewWait();
    void WatchTimedStop(double seconds, History::Moment stop);
    void RewindSoon();
    bool RepeatBehindEnd();
    void GoBackBeforeHalt(const ItemList::Item& current);
    void RewindAfterEnd();
    void ReturnToMissed();
    bool HasOthersThatPlay(const std::vector<ItemList::Item>& missing) const;
    HRESULT LeaveAir(const ItemList::Item& removed = {});
    void StayStopped();
    void RewindBackground(const ItemList::Item& background);
    // S_FALSE: a command at the start of the list, or a handler, has stopped it again.
    HRESULT PlaylistStart(double pauseSeconds, Cause cause);
    HRESULT StartFirst(Cause cause, StartedItem* started);
    HRESULT PutFirstOnAir(const ItemList::Item& item, Cause cause);
    void HaltAtFirst(const ItemList::Item& item);
    void TakeEndOffAir();

    PlaylistParts& list_;
    struct NextOpening {    // what follows a pause at an end
        const History::Moment begin = History::Now();
        std::atomic<bool> isOver{false};
    };
    std::shared_ptr<NextOpening> nextOpening_;          // of the thread that sends the pause
    enum class Starting { No, Plainly, KeepsWaits };    // KeepsWaitInside
    std::atomic<Starting> starting_{Starting::No};
    mutable Lock standingLock_;    // a leaf
    Standing standing_ GUARDED_BY(standingLock_);
};

}    // namespace nolvaret
