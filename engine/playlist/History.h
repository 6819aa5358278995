// What has happened to a list, in one order.
#pragma once
#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <initializer_list>

namespace nolvaret {

// A step that tells clients what it does, or that has waited for a film, may go on with another list than it began
// with: they have moved, stopped or started it meanwhile. So it notes the moment first, and asks here.
//
// Any thread may call.
class History {
public:
    enum Event {
        Moved,       // an item begins, or a position in one
        Began,       // another pass: the list has gone back, or a client has sent it somewhere
        Switched,    // something else is about to come on air
        Started,     // by a client
        Ordered,     // to run, to pause or to stop: in the step that does it
        Stopped,     // or closed: before that step, so that a start which waits for a film gives up
        Halted,      // an entry has paused or stopped it
        LedOut,      // a command has led over its end
        Left,        // stopped, closed or sent elsewhere: what has begun ahead of its start time counts no more
        Asked,       // a client wants something else on air, or nothing
        Filled,      // it has got its first item
        Replaced,    // others have taken the place of all its entries
        Played,      // or paused
        Ended,
        kEvents
    };

    // All lists share the moments: what happens to the list around a nested one counts there too.
    using Moment = uint64_t;
    static Moment Now() { return ++now_; }    // no two are the same

    Moment Note(Event event) {
        const Moment moment = Now();
        Moment last = last_[event];    // another thread may have noted a later one
        while (last < moment && !last_[event].compare_exchange_weak(last, moment)) {
        }
        return moment;
    }
    bool Has(Event event, Moment since) const { return last_[event] > since; }
    Moment Last(Event event) const { return last_[event]; }

    bool HasPlayed() const { return IsLast(Played, {Filled, Ended}); }      // since it has got its first item, or ended
    bool HasEnded() const { return IsLast(Ended, {Filled, Played}); }       // and hasn't played since
    bool IsHalted() const { return IsLast(Halted, {Ordered, Stopped}); }    // and no client has started or stopped it

private:
    bool IsLast(Event event, std::initializer_list<Event> among) const {
        return std::ranges::all_of(among, [&](Event other) { return last_[event] > last_[other]; });
    }

    static inline std::atomic<Moment> now_{0};
    std::array<std::atomic<Moment>, kEvents> last_{};
};

}    // namespace nolvaret
