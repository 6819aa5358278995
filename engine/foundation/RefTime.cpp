/*
 * Converts, reduces and prints engine times, with the special values and the ends of the range
 * handled apart.
 */
#include "foundation/RefTime.h"

#include <numeric>

#include "foundation/TextTools.h"

namespace nolvaret {

int64_t TimeBaseToRefTime(int64_t time, int32_t numerator, int32_t denominator) {
    if (time == kNoTime || numerator == 0 || denominator == 0) return time;
    // Three units of 1/25 s: 3 * 10'000'000 * 1 / 25 = 1'200'000, which is 120 ms.
    return RoundToInt64(static_cast<double>(time) * kSecond * numerator / denominator);
}

int64_t Gcd64(int64_t a, int64_t b) {
    auto magnitude = [](int64_t value) {
        // Negated as unsigned, since the lowest number has no positive counterpart in int64_t.
        return value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
    };
    uint64_t divisor = std::gcd(magnitude(a), magnitude(b));
    if (divisor > static_cast<uint64_t>(kEndOfTime)) divisor /= 2;    // both were the lowest number
    return divisor ? static_cast<int64_t>(divisor) : 1;
}

std::string FormatRefTime(int64_t time) {
    // Must come before llabs, which can't represent the magnitude of kNoTime. 15'000'001 gives 1,
    // 500 and a rest of 1: "1.500'0001".
    if (time == kNoTime) return "-";
    if (time == kEndOfTime) return "*";
    long long units = std::llabs(time);
    std::string text = FormatText("%s%lld.%03lld", time < 0 ? "-" : "", units / kSecond, units / kMillisecond % 1000);
    if (units % kMillisecond) text += FormatText("'%04lld", units % kMillisecond);
    return text;
}

}    // namespace nolvaret
