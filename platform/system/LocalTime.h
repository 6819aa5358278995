// The clock on the wall, for what starts at a time of day.
#pragma once
#include <chrono>

namespace nolvaret {

// Now, in the time zone of this process. It jumps when the clocks change, or when they are set.
std::chrono::local_time<std::chrono::nanoseconds> LocalNow();

}    // namespace nolvaret
