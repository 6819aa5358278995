// Dates and times of day. Year, month and day 0 mean a time of day. A file time counts 100 ns since 1601.
#pragma once
#include <nolvaret/Records.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace nolvaret {

// "10:20:30.5", "20:30", "45" (minutes), "1h30m", "5s". A date before it, or alone, is "2024-05-17", "17/05/2024" or
// "17.05.2024".
Z_DATETIME ParseTimeValueText(std::string_view text, bool timeOnly = false);
std::string FormatTimeValueText(const Z_DATETIME& time, bool timeOnly = false);    // "2024-05-17 10:20:30.250"

// Start times in playlists: "2024/05/7 10:20:30.250", "2024-05-07T10:20:30", "07.05.2024 10:20", "10:20:30:12" with
// frames, which don't count. Slashes are read in this order here, and the digits behind the point are milliseconds as
// they stand. Behind the time, "Z" or "+02:00" says which clock is meant. Empty: it is no time. isSecond: that clock
// tells whether the second one is meant of an hour that comes twice here.
std::optional<Z_DATETIME> ParseDateTimeText(std::string_view text, std::optional<bool>* isSecond = nullptr);
// Whether a client's record is one: the 31st of June isn't. Hours go on to 47, for broadcast days that end in the
// night.
bool IsDateTime(const Z_DATETIME& time);
std::string FormatSystemTime(const Z_DATETIME& time);

Z_DATETIME FileTimeToDateTime(int64_t fileTime);
int64_t GetLocalFileTime();    // now, on the local wall clock

inline constexpr int64_t kDay = 864'000'000'000;

// The moment that a record means as seen from `now`: a time of day is the next one, and a part of the date that is 0
// is today's. Fields out of range carry over.
int64_t ScheduleTimeToFileTime(const Z_DATETIME& time, int64_t now);
// The same, but a time of day stays one: it counts from midnight.
int64_t DateTimeToFileTime(const Z_DATETIME& time, int64_t now = GetLocalFileTime());
bool IsTimeOfDay(const Z_DATETIME& time);
int64_t WithDate(int64_t time);    // a time of day becomes the one nearest to now

// Summer time may begin or end between two moments. What the clock shows so long after it has shown `time`; a time of
// day is the one nearest to now. isSecond: of an hour that comes twice the second one is meant.
int64_t ClockTimeAfter(int64_t time, int64_t elapsed, bool isSecond = false);
// The clock has just shown that time, and will show it a second time.
bool ComesAgain(int64_t time);
// What it would have shown at `time` if it had been as far ahead of UTC as it is now.
int64_t OnPresentClock(int64_t time, bool isSecond = false);
std::string FormatZone(int64_t time, bool isSecond);    // "+01:00": how far it is ahead then

}    // namespace nolvaret
