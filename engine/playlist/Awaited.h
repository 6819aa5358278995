// Until when somebody waits for what isn't there yet: a film that opens, or what a network or another object sends.
#pragma once
#include <chrono>

#include "playlist/ItemOpening.h"

namespace nolvaret {

inline constexpr std::chrono::seconds kCallAnswered{2};    // by its sender, who would have refused it by then

// What happens meanwhile, and without it.
enum class Wanted {
    ByClient,        // who has sent the list there: that plays on until then
    AtStart,         // the same, or by the clock; another item may begin in its place
    AtTurn,          // the list shows its last picture until then, and goes on without it
    AsBreak,         // its item goes on, and it may come later
    AsFirstBreak,    // what is on air plays on until then, and its item begins without it
    AsLastBreak,     // its item is over, and without it so is this turn
};

// What is known of it by now.
struct Awaited {
    using Clock = ItemOpening::Clock;

    bool isRemote = false;        // a network or another object sends it
    bool isFilling = false;       // that is open, and its first picture still on its way
    bool begins = false;          // it is just being answered
    bool hadFailed = false;       // ahead of this turn
    Clock::duration silence{};    // for which it may give nothing on air
    Clock::duration usual{};      // that a healthy disk needs
    ItemOpening::State tries{};

    // While something else can play. `turn`: since when it is wanted.
    Clock::time_point HopedUntil(Wanted wanted, Clock::time_point turn) const;

private:
    Clock::time_point FilmHopedUntil(Wanted wanted, Clock::time_point turn) const;
    Clock::time_point SenderHopedUntil(Wanted wanted, Clock::time_point turn) const;
};

}    // namespace nolvaret
