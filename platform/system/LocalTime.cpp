#include "platform/system/LocalTime.h"

#include <ctime>

namespace nolvaret {

using namespace std::chrono;

LocalTime ToLocalTime(system_clock::time_point time) {
    auto whole = floor<seconds>(time);
    std::time_t count = system_clock::to_time_t(whole);
    std::tm local{};
    localtime_r(&count, &local);
    return {local.tm_year + 1900, local.tm_mon + 1,
            local.tm_mday,        local.tm_wday,
            local.tm_hour,        local.tm_min,
            local.tm_sec,         static_cast<int>(duration_cast<milliseconds>(time - whole).count())};
}

system_clock::time_point FromLocalTime(const LocalTime& time) {
    std::tm local{};
    local.tm_year = time.year - 1900;
    local.tm_mon = time.month - 1;
    local.tm_mday = time.day;
    local.tm_hour = time.hour;
    local.tm_min = time.minute;
    local.tm_sec = time.second;
    local.tm_isdst = -1;
    return system_clock::from_time_t(std::mktime(&local)) + milliseconds(time.millisecond);
}

}    // namespace nolvaret
