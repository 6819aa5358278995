// What a reader has heard of the sender whose frames it plays, and what it may do when none come: another sender may
// have that name by now, and its player has to hear of the end.
#pragma once
#include <chrono>
#include <cstdint>
#include <utility>

namespace nolvaret {

inline constexpr std::chrono::milliseconds kLongPut{200};      // a frame that takes longer stands in a pause
inline constexpr std::chrono::milliseconds kLookEvery{500};    // for a successor

// A plain value.
class HeardSender {
public:
    using Time = std::chrono::steady_clock::time_point;

    void Begin(Time now) {    // a frame, or a connection
        heard_ = now;
        isEndTold_ = false;
        ++beginnings_;
    }
    // A frame that began then. wasOnAir: and not in a pause, or behind a frame that was.
    void Took(Time begun, Time now, bool wasOnAir) {
        heard_ = now;
        if (now - begun >= kLongPut) {
            held_ = now;
            MayLookAtEnd();
        } else if (wasOnAir && now - held_ >= kLookEvery) {
            mayLookAtEnd_ = false;
        }
    }
    void AwaitsTurn(Time now) {    // its player isn't on air, where the end counts again
        Begin(now);
        MayLookAtEnd();
    }
    std::chrono::nanoseconds Silence(Time now) const { return now - heard_; }

    // For a successor. On air what has just been played ends there. What ended earlier may have one by its turn, which
    // is looked for once before the end is told.
    bool MayLook(bool takesEnd, Time now) {
        const bool may = takesEnd && !isEndTold_ ? std::exchange(mayLookAtEnd_, false) : now - looked_ >= kLookEvery;
        if (may) looked_ = now;
        return may;
    }
    void MayLookAtEnd() { mayLookAtEnd_ = true; }

    bool IsEndTold() const { return isEndTold_; }
    uint64_t TellEnd() {
        isEndTold_ = true;
        return beginnings_;
    }
    void TellAgain(uint64_t end) {    // which wasn't taken; what has come since has an end of its own
        if (end == beginnings_) isEndTold_ = false;
    }

private:
    Time heard_{}, looked_{}, held_{};    // the last time; held: by a pause
    bool mayLookAtEnd_ = true, isEndTold_ = false;
    uint64_t beginnings_ = 0;
};

}    // namespace nolvaret
