// Where a range ends for a reader.
#pragma once
#include <algorithm>

namespace nolvaret {

inline constexpr double kMargin = 0.003;    // seconds: a rounded time still falls into its frame

// The place of the last picture before an out point, in seconds: the one that begins there doesn't play.
inline double LastPlace(double in, double out) { return std::max(out - kMargin, in); }

}    // namespace nolvaret
