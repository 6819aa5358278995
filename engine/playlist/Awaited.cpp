#include "playlist/Awaited.h"

#include <algorithm>

namespace nolvaret {
namespace {

using std::chrono::seconds;
using Clock = Awaited::Clock;

constexpr Clock::time_point kForEver = Clock::time_point::max();
constexpr seconds kLastBreak{8};    // a film as a break that can't come later any more
constexpr seconds kAtStart{3};      // a feed at least, a break that comes first there at most, or a first picture
constexpr seconds kOnceMore{1};     // at any other time, what has failed before

}    // namespace

Clock::time_point Awaited::HopedUntil(Wanted wanted, Clock::time_point turn) const {
    if (isFilling) return std::max(turn, tries.ended) + kAtStart;
    const Clock::time_point until = isRemote ? SenderHopedUntil(wanted, turn) : FilmHopedUntil(wanted, turn);
    return wanted == Wanted::AsFirstBreak ? std::min(until, turn + kAtStart) : until;
}

// It has all the time that it takes, or it would be lost. One that failed ahead of its turn has had that.
Clock::time_point Awaited::FilmHopedUntil(Wanted wanted, Clock::time_point turn) const {
    switch (wanted) {
        case Wanted::ByClient:
        case Wanted::AtStart:
            return hadFailed ? std::min(turn, tries.began) + kOnceMore : kForEver;
        case Wanted::AtTurn:
            return hadFailed ? std::min(turn, tries.began) + usual : kForEver;
        case Wanted::AsBreak:
            return tries.EndedInVain() ? turn : tries.since + silence;
        case Wanted::AsFirstBreak:
        case Wanted::AsLastBreak:
            return tries.EndedInVain() ? turn : tries.since + kLastBreak;
    }
    return turn;
}

// It may never come. Until a call has failed it may be silent for as long as on air, since it may only just have been
// put into the list; so may one that has hung up just now.
Clock::time_point Awaited::SenderHopedUntil(Wanted wanted, Clock::time_point turn) const {
    if (wanted == Wanted::ByClient || begins) return kForEver;
    if (wanted == Wanted::AsBreak) return turn;
    Clock::time_point until = wanted == Wanted::AtStart ? turn + kAtStart : turn;
    if (tries.wasThere && tries.result != Z_E_END_OF_MEDIA) until = std::max(until, tries.since + silence);
    // The try under way may be one for another target, which counts no longer.
    const Clock::time_point began = tries.began == Clock::time_point() ? turn : tries.began;
    const bool hadNoPort = tries.isUnderWay && tries.result == Z_E_BUSY;    // this is its first call
    if (!tries.EndedInVain() || hadNoPort) until = std::max(until, began + silence);
    if (!tries.HasTimedOut() && turn - began < kCallAnswered)
        until = std::max(until, std::max(turn, tries.since) + kOnceMore);
    return until;
}

}    // namespace nolvaret
