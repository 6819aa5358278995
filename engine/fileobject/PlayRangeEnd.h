// Where a range begins and ends for a reader: a picture plays if it begins within the range.
#pragma once
#include <algorithm>
#include <cmath>
#include <limits>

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

// As a position for a reader: where its film ends, which it knows better.
inline constexpr double kFromEnd = -0.001;

// The part of a film that plays, in seconds.
struct FilmRange {
    double in = 0;
    double out = 0;         // not behind `in`: none is given, and the film plays to its end
    double duration = 0;    // of the whole film; 0: its end isn't known yet

    // As clients give it: a negative out point counts back from the end.
    static FilmRange Of(double in, double out, double duration) {
        return {in, out < 0 && duration > 0 ? std::max(duration + out, in + kMargin) : out, duration};
    }

    bool HasOut() const { return out > in; }
    double End() const { return HasOut() ? out : duration; }
    double Latest() const { return HasOut() ? out : std::numeric_limits<double>::max(); }
    double Beginning(double rate) const { return rate < 0 ? End() : in; }
    // Beyond its end in this direction, or where it would begin in the other one.
    bool IsBehind(double place, double rate) const { return rate < 0 ? place < in : place > Latest(); }
    // Of so many pictures a second, the place of the first one, and of the one there or the nearest.
    double First(double pictures) const { return FirstPlace(in, Latest(), pictures); }
    double Nearest(double place, double pictures) const {
        return std::max(std::min(place, LastPlace(in, Latest())), First(pictures));
    }
    double Last(double rate) const { return rate < 0 ? in : LastPlace(in, End()); }
};

}    // namespace nolvaret
