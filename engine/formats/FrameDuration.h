// Frame rates as durations in 100 ns. What lies close to a standard rate counts as that rate, so that durations
// measured or rounded elsewhere don't drift.
#pragma once
#include <cstdint>

namespace nolvaret {

// Moves the duration to that of a standard rate when it is close to one. Returns it unrounded.
double SnapFrameDuration(int64_t* duration, bool* snapped = nullptr);

// The fallback is a duration, for a rate that isn't positive.
double FrameDurationFromRate(double fps, double fallback);    // exact
int64_t FpsToFrameDuration(double fps, int64_t fallback);     // rounded

}    // namespace nolvaret
