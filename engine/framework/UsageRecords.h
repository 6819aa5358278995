// What the process tells about itself in its side data, where a host may read it: counts of objects, and the feature
// that was used last. Nothing of it is sent, shown or stored.
#pragma once
#include <nolvaret/Results.h>

#include <string>
#include <string_view>

namespace nolvaret {

// Where the names of this module's counters begin, such as "zfile.playlist". The first call fixes it.
const std::string& GetCounterPrefix(std::string_view base);

// As in ("addfile", ".mp4", "Feature"). Callers go on whatever it returns.
HRESULT ReportAnalyticsEvent(std::string_view action, std::string_view detail, std::string_view category);

}    // namespace nolvaret
