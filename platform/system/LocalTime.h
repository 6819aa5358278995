// Wall time as the calendar on the wall reads it.
#pragma once
#include <chrono>

namespace nolvaret {

struct LocalTime {
    int year = 1970, month = 1, day = 1;    // from 1
    int weekday = 0;                        // from Sunday, 0
    int hour = 0, minute = 0, second = 0, millisecond = 0;
};

LocalTime ToLocalTime(std::chrono::system_clock::time_point time);

// `weekday` is not read. A field beyond its range carries on, so day 32 is in the next month. Of an hour that comes
// twice when the clocks change, the system takes one.
std::chrono::system_clock::time_point FromLocalTime(const LocalTime& time);

}    // namespace nolvaret
