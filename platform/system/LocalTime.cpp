#include "platform/system/LocalTime.h"

#include <ctime>

namespace nolvaret {

std::chrono::local_time<std::chrono::nanoseconds> LocalNow() {
    auto now = std::chrono::system_clock::now();
    std::time_t seconds = std::chrono::system_clock::to_time_t(now);
    std::tm local{};
    localtime_r(&seconds, &local);
    return std::chrono::local_time<std::chrono::nanoseconds>(now.time_since_epoch() +
                                                             std::chrono::seconds(local.tm_gmtoff));
}

}    // namespace nolvaret
