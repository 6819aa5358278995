// How fast an object can play.
#pragma once
#include <cmath>

namespace nolvaret {

// In either direction. False for what is no number.
inline bool IsPlaybackRate(double rate) { return std::abs(rate) <= 100; }

}    // namespace nolvaret
