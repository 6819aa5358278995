// The times of pictures whose sender tells none, as a camera that sends one JPEG after the other.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>

#include "foundation/RefTime.h"

namespace nolvaret {

// A network delays each picture by another while. So its time lies on the straight line through when the last ones
// came.
class ArrivalClock {
public:
    // For each picture when it came, 100 ns.
    int64_t Next(int64_t cameAt) {
        const double expected = time_ + step_, off = static_cast<double>(cameAt) - expected;
        if (count_ > 2 && std::abs(off) > kSecond / 2 + step_) {    // behind a silence the line goes on from here
            time_ = static_cast<double>(cameAt);
            return cameAt;
        }
        count_ = std::min(count_ + 1, kMost);
        const double all = count_ * (count_ + 1);
        time_ = expected + off * (4 * count_ - 2) / all;
        if (count_ > 1) step_ += off * 6 / all;
        return std::llround(time_);
    }

private:
    static constexpr int kMost = 32;

    int count_ = 0;
    double time_ = 0, step_ = 0;
};

}    // namespace nolvaret
