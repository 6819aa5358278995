// Learns how the time of a live source's sound runs against our clock, so that its pictures can be put on that time.
#pragma once
#include <cstddef>
#include <cstdint>
#include <deque>

#include "platform/system/Lock.h"

namespace nolvaret {

// Any thread may call. Times in 100 ns.
class MediaTimeEstimator {
public:
    explicit MediaTimeEstimator(size_t limit) : limit_(limit) {}    // the most points and slopes kept

    // The number of points held; -1, and nothing changes, for a point before the newest one.
    int AddPoint(int64_t clock, int64_t media);
    // The media time at that reading of the clock; the reading itself while there are no points.
    int64_t Predict(int64_t clock) const;
    void Clear();

private:
    struct Point {
        int64_t clock, media;
    };

    const size_t limit_;
    mutable Lock lock_;
    std::deque<Point> points_ GUARDED_BY(lock_);
    std::deque<double> slopes_ GUARDED_BY(lock_);
    double slopeSum_ GUARDED_BY(lock_) = 0;
};

}    // namespace nolvaret
