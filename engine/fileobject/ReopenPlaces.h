// Where a film goes on after its decoder has died, so that a place which kills it each time is left behind.
#pragma once
#include <cmath>
#include <limits>
#include <optional>

namespace nolvaret {

// Times are media times in seconds; `direction` is 1 or -1.
class ReopenPlaces {
public:
    // At the position itself, unless that lies within a second after the place of the last reopening: then 1 s further,
    // then 2, 4 and 8 s. After that nothing.
    std::optional<double> After(double position, double direction) {
        const double played = (position - last_) * direction;
        jumps_ = played >= -kLongestFrame && played <= kNear ? jumps_ + 1 : 0;
        if (jumps_ > kMostJumps) {
            *this = {};
            return std::nullopt;
        }
        last_ = position + (jumps_ > 0 ? direction * (1 << (jumps_ - 1)) : 0);
        return last_;
    }

    // A film that plays elsewhere has got over that place: a later pass comes there as for the first time.
    void Plays(double position) {
        if (std::abs(position - last_) > kNear) *this = {};
    }

    // For a decoder that died while the first frames of its place lay ready, as those of the next item do for hours.
    // That says nothing against the place, unless it happens again and again.
    std::optional<double> AfterWaiting(double position, double direction) {
        return ++waits_ <= kMostWaits ? position : After(position, direction);
    }

private:
    static constexpr double kNear = 1.0;
    static constexpr double kLongestFrame = 0.5;    // the frame shown at a place begins before it
    static constexpr int kMostJumps = 4, kMostWaits = 8;

    double last_ = std::numeric_limits<double>::infinity();    // near no place
    int jumps_ = 0, waits_ = 0;
};

}    // namespace nolvaret
