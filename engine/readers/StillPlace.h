// Where a still picture stands: which frame of it comes next, and what follows from its receiver's answer.
#pragma once
#include <nolvaret/Records.h>

#include <cstdint>
#include <optional>

#include "packer/ReceiverAnswer.h"

namespace nolvaret {

// What bounds it, as the options say now.
struct StillRange {
    double in = 0, out = 0, duration = 0;       // seconds
    double frame = 0;                           // the length of one, 100 ns
    bool HasOut() const { return out > in; }    // then the receiver ends the play
    double End() const { return HasOut() ? out : duration; }
};

// A plain value. Times are in 100 ns.
class StillPlace {
public:
    struct Frame {
        Z_TIME time{};
        double length = 0, next = 0;    // where the one behind it begins
        bool isLast = false;
        uint64_t moment = 0;    // when it was made
    };

    // The next frame is a Break frame behind each of these three.
    void Open();
    void SetRate(double rate);                             // negative: backwards
    void GoTo(double seconds, const StillRange& range);    // negative: where play in this direction begins
    void WakeUp() { rest_.WakeUp(); }                      // a start, another receiver or another end

    bool Rests() const { return rest_.Lasts(); }
    // shownRate: at which its player shows it, if that differs from its own.
    Frame Take(const StillRange& range, std::optional<double> shownRate);
    bool HasTurned(const Frame& frame) const { return bool(frame.time.eFFlags & eZFF_Reverse) != (rate_ < 0); }

    enum class Next {
        Frame,
        FrameLater,    // when the time of this one is over
        SameFrame,     // after a moment
        End,           // is to be told
        Rest,
    };
    // A pause has shown the picture from so much earlier in place of this frame, unless that `wasShown` before.
    Next GoBack(const Frame& frame, int64_t distance, bool wasShown, const StillRange& range);
    // Nothing: the frame has gone out, see Show.
    std::optional<Next> TakeBack(const Frame& frame, ReceiverAnswer answer);
    Next Show(const Frame& frame, ReceiverAnswer answer, const StillRange& range);
    Next OfferEndAgain();

private:
    bool IsCurrent(const Frame& frame) const { return soughtAt_ <= frame.moment; }
    Next GoOnAt(double position, const StillRange& range);

    double rate_ = 1, position_ = 0;    // of the next frame
    Rest rest_;                         // its wake-ups tell the moments:
    uint64_t soughtAt_ = 0, breakAt_ = 0;
    uint64_t shownAt_ = 0;    // of the last frame that went out
};

}    // namespace nolvaret
