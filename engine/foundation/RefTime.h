// Engine time: a signed count of 100 ns.
#pragma once
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <limits>
#include <string>

namespace nolvaret {

inline constexpr int64_t kSecond = 10'000'000;
inline constexpr int64_t kMillisecond = 10'000;
inline constexpr int64_t kNoTime = std::numeric_limits<int64_t>::min();
inline constexpr int64_t kEndOfTime = std::numeric_limits<int64_t>::max();

// The nearest integer, halves away from zero; stops at the ends of the range, and no number gives 0.
inline int64_t RoundToInt64(double value) {
    constexpr double kLimit = 9223372036854775808.0;
    if (value >= kLimit) return std::numeric_limits<int64_t>::max();
    if (value < -kLimit) return std::numeric_limits<int64_t>::min();
    return std::isnan(value) ? 0 : static_cast<int64_t>(std::round(value));
}

// Clients may give any number. The farthest times are millennia away, and sums of a few still fit.
inline int64_t ToRefTime(double seconds) {
    constexpr int64_t kFarthest = int64_t{1} << 60;
    return std::clamp(RoundToInt64(seconds * kSecond), -kFarthest, kFarthest);
}
constexpr double ToSeconds(int64_t time) { return static_cast<double>(time) / kSecond; }

// For the waits of the standard library, which overflow on very long times.
constexpr std::chrono::nanoseconds ToDuration(int64_t time) {
    constexpr int64_t kYear = 365 * 24 * 3600 * kSecond;
    return std::chrono::nanoseconds((time < -kYear ? -kYear : time > kYear ? kYear : time) * 100);
}

// A time counted in units of numerator / denominator seconds; without a usable time base it is taken as it is.
int64_t TimeBaseToRefTime(int64_t time, int32_t numerator, int32_t denominator);

// The greatest common divisor, never below 1.
int64_t Gcd64(int64_t a, int64_t b);

// Seconds and milliseconds, then what is left: "1.500", "1.500'0001"; "-" is no time, "*" the end of time.
std::string FormatRefTime(int64_t time);

}    // namespace nolvaret
