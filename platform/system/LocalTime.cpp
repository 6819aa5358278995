/*
 * Reads the wall clock through a replaceable function and gets local time by adding the time
 * zone's distance from UTC at that moment.
 */
#include "platform/system/LocalTime.h"

#include <atomic>
#include <ctime>

namespace nolvaret {
namespace {

WallTime ReadSystemClock() { return std::chrono::system_clock::now(); }

std::atomic<WallTime (*)()> clockInUse{ReadSystemClock};

}    // namespace

WallTime WallNow() { return clockInUse.load()(); }

void SetWallClock(WallTime (*read)()) { clockInUse = read ? read : ReadSystemClock; }

std::chrono::seconds AheadOfUtc(std::chrono::sys_seconds moment) {
    const std::time_t seconds = moment.time_since_epoch().count();
    std::tm local{};
    localtime_r(&seconds, &local);
    // Not tm_gmtoff, which lacks the leap seconds that some time zones count.
    const std::chrono::sys_days day = std::chrono::year(local.tm_year + 1900) / (local.tm_mon + 1) / local.tm_mday;
    // The local date and time are counted as if they were UTC, so what remains is the distance:
    // 12:00 UTC shown as 14:00 gives 7200 s, and a zone west of UTC gives a negative number.
    return day + std::chrono::hours(local.tm_hour) + std::chrono::minutes(local.tm_min) +
           std::chrono::seconds(local.tm_sec) - moment;
}

std::chrono::local_time<std::chrono::nanoseconds> LocalNow() {
    const WallTime now = WallNow();
    return std::chrono::local_time<std::chrono::nanoseconds>(now.time_since_epoch() +
                                                             AheadOfUtc(std::chrono::floor<std::chrono::seconds>(now)));
}

}    // namespace nolvaret
