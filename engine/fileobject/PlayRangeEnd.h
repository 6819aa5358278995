// Where a range ends for a reader.
#pragma once
#include <algorithm>

namespace nolvaret {

// The place of the last picture before an out point, in seconds: the one that begins there doesn't play.
inline double LastPlace(double in, double out) {
    constexpr double kBefore = 0.003;
    return std::max(out - kBefore, in);
}

}    // namespace nolvaret
