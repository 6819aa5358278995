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

std::chrono::local_time<std::chrono::nanoseconds> LocalNow() {
    const WallTime now = WallNow();
    const std::time_t seconds = std::chrono::floor<std::chrono::seconds>(now).time_since_epoch().count();
    std::tm local{};
    localtime_r(&seconds, &local);
    return std::chrono::local_time<std::chrono::nanoseconds>(now.time_since_epoch() +
                                                             std::chrono::seconds(local.tm_gmtoff));
}

}    // namespace nolvaret
