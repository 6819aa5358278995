// Has what comes next open in time, and waits for it if it isn't: for the list at its turn, and for a client.
#pragma once
#include <atomic>
#include <chrono>
#include <functional>

#include "playlist/History.h"
#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// Opening may take long, and what a network or another object sends may never come. No step waits for it: this does so
// before, with every lock free. What is waited for, and until when, stands in Awaited.h.
class StandBy {
public:
    explicit StandBy(PlaylistParts& list) : list_(list) {}

    // ---- For a client that wants an item on air ----

    // Opens it first, or else the next one that can be opened. `playTime`: 100 ns; below 0: where it is. `inTurn`: its
    // time has come instead. E_ABORT: another client wants something else by now.
    HRESULT OpenTarget(const ItemList::Item& item, int64_t playTime, bool inTurn = false);
    // The same for a request that has its number already, outside a step.
    HRESULT OpenTarget(History::Moment request, ItemList::Item item, int64_t playTime, bool inTurn);
    // The same for what an edit or a timed stop leads to: it ends no other wait.
    void OpenForList(const ItemList::Item& item);
    History::Moment EndWaits();         // a client calls; gives that request
    History::Moment Request() const;    // the last one
    bool IsLatest(History::Moment request) const { return Request() == request; }

    // Around a client's call that moves the list, up to the end of its step. While it waits for what it has asked for,
    // what is on air may end: the step to what follows there would pause the list, or stop it, and the call come too
    // late.
    class Move;
    // Asked when the list would go on by itself: it leaves that to such a call for as long as a healthy disk needs, or
    // a sender may take.
    bool IsBeingMoved();
    bool IsBeingMovedAtEnd();    // and for as long as the call takes where nothing else would play

    // ---- For the list, which shows its last picture meanwhile ----

    // Before the step behind what is on air, or with `isAtEnd` false to a break inside it: gives what that puts on air
    // its time to open.
    void WaitForTurn(const std::function<bool()>& isOver, bool isAtEnd);
    // The same for the item that follows the current one, and the break that it begins with.
    void WaitForNext(const std::function<bool()>& isOver);
    void WaitForMove(const std::function<bool()>& isOver);
    // Before the step that brings back what somebody else has closed on air. False: it can't be opened.
    bool OpenAgain(const ItemList::Item& item, const std::function<bool()>& isOver);
    void StandWhile(const std::function<bool()>& goOn, bool isRemote = false);

    // For the list around this one, ahead of its turn: opens what this one begins with, or else the next entry that can
    // be opened. False: there is none.
    bool OpenFirst();

    // The item whose turn has come, or for which a client calls, and which may still have to be opened.
    ItemList::Item Due() const { return due_.Get(); }

private:
    class Wait;
    class Turn;

    void OpenInside(History::Moment request, const ItemList::Item& item, int64_t playTime);
    bool WaitForFollowing(const std::function<bool()>& isOver);
    void WaitForTarget(const ItemList::Item& ended, const std::function<bool()>& isOver);
    void RepeatWhile(const std::function<bool()>& goOn);

    PlaylistParts& list_;
    std::atomic<int> moves_{0};
    static constexpr std::chrono::steady_clock::time_point kNotHeld{};
    std::atomic<std::chrono::steady_clock::time_point> heldSince_{kNotHeld};    // the list, by them
    CAutoObj<CCoZItem> due_;
};

class StandBy::Move {
public:
    explicit Move(StandBy& standBy) : standBy_(standBy) {
        standBy_.heldSince_ = kNotHeld;
        ++standBy_.moves_;
    }
    ~Move() { --standBy_.moves_; }
    Move(const Move&) = delete;
    Move& operator=(const Move&) = delete;

    const History::Moment begin = History::Now();

private:
    StandBy& standBy_;
};

}    // namespace nolvaret
