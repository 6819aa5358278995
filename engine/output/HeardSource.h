// What is heard of a source, and how that meets the silence beside a picture that stands.
#pragma once
#include <nolvaret/Records.h>

#include <cstdint>
#include <vector>

namespace nolvaret {

struct FrameSound {
    std::vector<uint8_t> samples{};
    Z_AUD_PROPS format{};
};

// Another source begins with a new value.
struct HeardSource {
    enum Kind {
        None,    // a picture only
        Film,
        FilmEnd,    // with the film's own last sample
        Feed,
        StandsIn,    // silence until the source goes on
        Muted,       // silence in a pause
    };
    enum Step { GoesOn, FadesOut, FadesIn };

    Kind now = None;
    Kind last = None;         // that was heard: a film that hasn't ended, or a feed
    bool isSilent = false;    // it has faded out since
    FrameSound sound{};       // the last one

    bool Stands() const { return now == StandsIn || now == Muted; }    // in silence
    // What the next frame begins with. Only a pause fades a film out, and behind a feed a film keeps its sound as it
    // is.
    Step Take(Kind next) {
        const Kind before = last;
        const bool wasSilent = isSilent;
        now = next;
        isSilent = Stands() && last != None && (wasSilent || last == Feed || next == Muted);
        if (!Stands() && next != None) last = next == FilmEnd ? None : next;
        if (isSilent == wasSilent) return GoesOn;
        if (isSilent) return FadesOut;
        return before == Feed && next != Feed ? GoesOn : FadesIn;
    }
};

}    // namespace nolvaret
