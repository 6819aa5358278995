// Where the reader that plays ends and another one goes on, so that no picture comes twice or is left out.
#pragma once
#include <cstdint>
#include <optional>

#include "platform/system/Lock.h"

namespace nolvaret {

// Times in seconds, in the film. The thread that changes the readers sets the place, the delivering one holds back the
// frame that it finds there.
class HandOver {
public:
    void Begin(double place, uint64_t stretch) {
        Hold hold(lock_);
        now_ = {.place = place, .stretch = stretch};
    }
    void End() {
        Hold hold(lock_);
        now_ = {};
    }
    // Whether the frame belongs to the reader that takes over.
    bool HoldsBack(double start, double stop, bool backwards) {
        Hold hold(lock_);
        if (!now_.place || (backwards ? start > *now_.place : stop <= *now_.place)) return false;
        now_.held = (start + stop) / 2;
        return true;
    }
    // The middle of that frame, once it has come, and as long as that stretch is shown.
    std::optional<double> Held(uint64_t stretch) const {
        Hold hold(lock_);
        return now_.stretch == stretch ? now_.held : std::nullopt;
    }

private:
    struct Place {
        std::optional<double> place{}, held{};
        uint64_t stretch = 0;
    };
    mutable Lock lock_;
    Place now_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
