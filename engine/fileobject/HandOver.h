// Where the reader that plays ends and another one goes on, so that no picture comes twice or is left out.
#pragma once
#include <atomic>
#include <optional>

namespace nolvaret {

// Times in seconds, in the film. The thread that changes the readers sets the place, the delivering one holds back the
// frame that it finds there.
class HandOver {
public:
    void Begin(double place) { place_ = place; }
    void End() { place_ = held_ = kNone; }
    // Whether the frame belongs to the reader that takes over.
    bool HoldsBack(double start, double stop, bool backwards) {
        const double place = place_;
        if (place < 0 || (backwards ? start > place : stop <= place)) return false;
        held_ = (start + stop) / 2;
        return true;
    }
    // The middle of that frame, once it has come.
    std::optional<double> Held() const {
        const double held = held_;
        return held < 0 || place_ < 0 ? std::nullopt : std::optional(held);
    }

private:
    static constexpr double kNone = -1;
    std::atomic<double> place_{kNone}, held_{kNone};
};

}    // namespace nolvaret
