// How the list around a file object leaves it: it fades out, stays in the middle, or is over.
#pragma once
#include <cstdint>
#include <optional>
#include <utility>

#include "platform/system/Lock.h"

namespace nolvaret {

struct Departure {
    enum Fade {
        None,
        InRange,        // its receiver has left it, and mixes what comes until it disconnects,
        BehindRange,    // also behind the range
    };
    uint64_t number = 0;    // of those so far. News that still opened came for the turn before
    Fade fade = None;
    std::optional<uint64_t> target{};    // that has faded out last, see PlayedTarget: it may be sent back
    double place = -1;          // where that began in a nested list, in seconds; below 0: it hasn't, or is back
    bool isDetached = false;    // another object plays its item from now on, and it only fades out
    bool isOver = false;        // its next turn begins at its start, and news that it gets come before that
};

// The last one. Any thread may ask.
class LastDeparture {
public:
    Departure Get() const {
        Hold hold(lock_);
        return last_;
    }
    uint64_t Number() const { return Get().number; }

    // ---- The list goes on without it ----
    void Leaves() {
        Hold hold(lock_);
        ++last_.number;
    }
    void SetOver(bool isOver) {
        Hold hold(lock_);
        last_.isOver = isOver;
    }
    void Detaches() {
        Hold hold(lock_);
        last_.isDetached = true;
    }
    // Does that unless the list has gone on since, which waits for it. False: it has.
    template <class Body>
    bool Before(uint64_t number, Body body) {
        Hold hold(lock_);
        if (last_.number != number) return false;
        body();
        return true;
    }

    // ---- It fades out ----
    void FadesOut(uint64_t target, Departure::Fade fade) {
        Hold hold(lock_);
        last_.target = target;
        last_.fade = fade;
    }
    void FadesFrom(uint64_t target, double place) {    // with a nested list
        Hold hold(lock_);
        last_.target = target;
        last_.place = place;
    }
    double TakePlace() {
        Hold hold(lock_);
        return std::exchange(last_.place, -1);
    }
    void IsReplaced(uint64_t target, uint64_t by) {    // by the same film with other options, or in another file
        Hold hold(lock_);
        if (last_.target == target) last_.target = by;
    }
    void EndsFade() {
        Hold hold(lock_);
        last_.fade = Departure::None;
    }

    // ---- It is back ----
    void Connects() {
        Hold hold(lock_);
        last_.fade = Departure::None;
        last_.isOver = false;
    }
    void Closes() {    // the client that has kept it may start it again
        Hold hold(lock_);
        last_.isDetached = false;
    }

private:
    mutable Lock lock_;
    Departure last_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
