// Where a list stands, as one plain value.
#pragma once
#include <cstdint>
#include <utility>

#include "playlist/Stretch.h"

namespace nolvaret {

// What the list can't work out from its entries, its options and the clock: how it has come to its current entry, and
// what it has been asked for there. PlayControl holds it under a lock; ListState tells whether the list runs, pauses or
// has stopped at that place. What mostly happens to a list stands below, and has a table of tests.
struct Standing {
    using Item = ComPtr<CCoZItem>;

    enum class Place {
        Inside,     // in its current entry: a client or the list itself has come there
        Begins,     // at its beginning, since it has got its first item
        Rewound,    // the same after its end
        Behind,     // its current entry has shown its last picture: what follows comes next
        Ended,      // the same behind the last one: a start comes to that end again
        Rewinds,    // the same, and it is about to go back to its beginning
    } place = Place::Inside;

    // The item that the list stands behind, or has stood behind in this turn on air.
    struct Shown {
        Stretch played{};
        uint64_t pictures = 0;    // of the output, then
    } shown;
    // The entry behind which the list has ended or waits, unless that is the current one: a command has led past it, or
    // the one behind it has left the list since.
    Item passed{};

    // The item for whose start time the list pauses or has stopped.
    struct Awaited {
        Item item{};
        bool isSuspended = false;    // a pause or a stop has come since: the list doesn't go on by itself
        bool isSought = false;       // a client has sent the list there
        bool liesBefore = false;     // the list's current entry: the next pass begins with it
    } awaited;

    // Until the list runs again, or something else comes on air.
    struct Cover {
        Item item{};
        bool isHidden = false;    // the last picture of the item before stands in place of its first one
        bool isSilent = false;    // its picture stands where the background would show if there was one
    } cover;
    bool isShortStop = false;    // the list is nested, and pauses in place of a timed stop

    // Where a client has sent the stopped list. Another item stands in until this one can be opened.
    struct Missed {
        Item item{};
        double seconds = 0;    // of its play time, as for PlaylistPosSet_I
    } missed;

    // What the next start finds behind a stop.
    struct Left {
        Stretch onAir{};    // plays whatever its start time: it was on air, or a client has sent the list there since
        Stretch pausedOn{};    // the list paused on its picture
        double pause = -1;     // follows a timed stop, as for SetPlayState_I
    } left;

    // ---- Questions ----

    bool IsBehind(const Item& item) const { return shown.played.IsOf(item) && !shown.played.IsOver(); }
    Item WaitsFor() const { return awaited.isSuspended ? Item() : awaited.item; }    // and goes on by itself then
    Item SuspendedFor() const { return awaited.isSuspended ? awaited.item : Item(); }
    bool HasAwaited(const Item& item) const { return item && awaited.item == item; }

    // ---- What happens to the list ----

    void Fill() { place = Place::Begins; }    // with its first item
    // A client or the clock has it run, pause or stop.
    void Order() { awaited.isSuspended = true; }
    // ... and it runs.
    void Run() {
        if (cover.isHidden) {    // that picture goes now
            shown = {};
            passed = nullptr;
        }
        cover = {};
        isShortStop = false;
    }
    void Stop() {
        Order();
        cover = {};
    }

    // The item has shown its last picture. The list stands there, which may show another picture by then.
    void StandBehind(const Stretch& played) {
        shown.played = played;
        place = Place::Behind;
    }
    void GoOn() {    // a step has led out of that place
        if (place == Place::Behind) place = Place::Inside;
    }
    void End(bool rewinds) {
        awaited.item = nullptr;
        awaited.isSuspended = awaited.isSought = false;
        place = rewinds ? Place::Rewinds : Place::Ended;
    }
    // This entry leaves the list, and that one lay before it. isEnd: it was current, and nothing follows.
    void Lose(const Item& entry, const Item& before, bool isCurrent, bool isEnd) {
        if (place == Place::Begins || place == Place::Rewound) return;
        if (isEnd) place = Place::Ended;
        if (isCurrent || isEnd || passed == entry) passed = before;
    }

    // It pauses or stops until that item's start time. None: it doesn't any more.
    void Await(const Item& item) {
        if (!HasAwaited(item)) awaited.isSought = false;
        awaited.item = item;
        awaited.isSuspended = false;
    }
    Item EndWait() { return std::exchange(awaited.item, nullptr); }

    // A client sends it to this item, or starts it with one: then the goal is empty. Returns what was before.
    Standing Send(const Item& goal, const Stretch& there) {
        Standing before = *this;
        place = Place::Inside;
        missed = {};
        left.onAir = there;
        awaited.isSought = HasAwaited(goal);
        if (!awaited.isSought) Await(nullptr);
        return before;
    }
    // That has failed. A command or a handler on the way may have brought the list to another end, or to wait for
    // another time.
    void TakeBack(const Standing& before) {
        if (place == Place::Inside) place = before.place;
        if (!awaited.item) {
            Await(before.awaited.item);
            awaited.isSuspended = before.awaited.isSuspended;
        }
        if (!missed.item) missed = before.missed;
        left.onAir = before.left.onAir;
    }
    // This comes on air. What was hidden is seen when the list comes back to it.
    void Enter(const Item& item) {
        if (cover.item != item) cover = {};
    }
};

}    // namespace nolvaret
