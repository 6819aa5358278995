// Where a range begins and ends for a reader: a picture plays if it begins within the range.
#pragma once
#include <algorithm>
#include <cmath>

namespace nolvaret {

inline constexpr double kMargin = 0.003;    // seconds: a rounded time still falls into its frame

// Where a range ends for its pictures. In a shorter one the margins at both ends would leave none.
inline double EndForPictures(double in, double out) { return std::max(out, in + 2 * kMargin); }

// The place of the last picture before an out point, in seconds: the one that begins there doesn't play.
inline double LastPlace(double in, double out) { return std::max(out - kMargin, in); }

// The place of the first picture from an in point on, at so many a second. The one in which that point lies plays only
// if the range ends there too.
inline double FirstPlace(double in, double out, double rate) {
    const double next = rate > 0 ? std::ceil((in - kMargin) * rate) / rate : 0;
    return next > in && (out <= in || next + kMargin < out) ? next : in;
}

}    // namespace nolvaret
