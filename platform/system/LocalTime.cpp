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
    return std::chrono::seconds(local.tm_gmtoff);
}

std::chrono::local_time<std::chrono::nanoseconds> LocalNow() {
    const WallTime now = WallNow();
    return std::chrono::local_time<std::chrono::nanoseconds>(now.time_since_epoch() +
                                                             AheadOfUtc(std::chrono::floor<std::chrono::seconds>(now)));
}

}    // namespace nolvaret
