// The clock on the wall, for what starts at a time of day. It jumps when somebody sets it, so nothing is timed by it.
#pragma once
#include <chrono>

namespace nolvaret {

using WallTime = std::chrono::sys_time<std::chrono::nanoseconds>;

// The only place that reads this clock.
WallTime WallNow();
// For tests: what it shows from now on; null: the clock of the system again.
void SetWallClock(WallTime (*read)());

// Now, in the time zone of this process, which also jumps when summer time begins or ends.
std::chrono::local_time<std::chrono::nanoseconds> LocalNow();
std::chrono::seconds AheadOfUtc(std::chrono::sys_seconds moment);    // that zone, then

}    // namespace nolvaret
