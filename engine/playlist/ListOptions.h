// The options that the playlist's own code reads. output/OutputOptions.h has those that file objects have too.
#pragma once
#include <cstdint>
#include <string>

#include "proptree/OptionAccess.h"

namespace nolvaret::list_options {

// ---- At the root of a list ----

inline constexpr Option<bool> kLoop{"loop", true, false};
inline constexpr Option<bool> kDynamic{"dynamic", false};
inline constexpr Option<std::string> kOnNext{"playlist.on_next", ""};    // see Halts
inline constexpr Option<bool> kBackgroundRewind{"background_rewind", false};
inline constexpr Option<bool> kBackgroundTransition{"background_transition", true, false};
inline constexpr Option<bool> kSetPosTransition{"setpos_transition", false};
inline constexpr Undeclared<bool> kMixerItem{"mixer_item"};    // a seek starts the list

// Seconds; an out point of 0 is none. Also at the root of a live item, whose source has no such points.
inline constexpr Undeclared<double> kIn{"in"}, kOut{"out"};

// ---- In its node "object" ----

inline constexpr Option<std::string> kDefaultName{"default_name", "ZPlaylist"};
inline constexpr Option<std::string> kBackground{"background", "colorbars-ntsc", ""};
inline constexpr Option<bool> kCheckAtAdd{"file.check_at_add", true};
inline constexpr Option<bool> kRewindAtEnd{"playlist.eol_rewind", true, false};
// 0: an item is opened at its turn; 1: while the one before it plays; above that every item stays open.
inline constexpr Option<int32_t> kInitNext{"playlist.init_next", 1};
inline constexpr Undeclared<int32_t> kInitNextDelay{"playlist.init_next_delay"};    // ms; also read at the root
inline constexpr Option<bool> kInitNextOnReverse{"reverse.init_next", true};
inline constexpr Undeclared<bool> kFastRewind{"experimental.fast_rewind", true};
inline constexpr Option<bool> kOverrideTimecode{"playlist.override_timecode", false};
inline constexpr Option<std::string> kStartTimecode{"playlist.start_timecode", "00:00:00:00"};
inline constexpr Undeclared<bool> kCgFileTime{"CG.File-Time", true};
// See WaitRule. At the root of an item it overrides the list's.
inline constexpr Option<std::string> kWaitStart{"schedule_waitstart", "stop", ""};

}    // namespace nolvaret::list_options

// At the root of an item.
namespace nolvaret::item_options {

inline constexpr Undeclared<bool> kSkip{"skip"};
inline constexpr Undeclared<bool> kExternalObject{"external_object"};    // the client's own: the list never closes it
inline constexpr Undeclared<bool> kRelativeBreaks{"relative-breaks", true};
inline constexpr Undeclared<bool> kOwnPlugins{"plugins.internal"};
inline constexpr Undeclared<double> kLiveDuration{"duration", 3600};    // seconds

// See Halt.
inline constexpr Undeclared<std::string> kStopIn{"stop_in"}, kStopOut{"stop_out"};
inline constexpr Undeclared<std::string> kPauseIn{"pause_in"}, kPauseOut{"pause_out"};

}    // namespace nolvaret::item_options
