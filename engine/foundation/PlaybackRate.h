// How fast an object can play, and which way.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Interfaces.h>

#include <cmath>

namespace nolvaret {

inline constexpr double kFastest = 10'000;

// In either direction. False for what is no number.
inline bool IsPlaybackRate(double rate) { return std::abs(rate) <= kFastest; }

inline bool PlaysBackwards(IUnknown* object) {
    double rate = 1;
    if (const auto file = QueryFor<IZFile>(object)) file->FileRateGet(&rate);
    return rate < 0;
}

}    // namespace nolvaret
