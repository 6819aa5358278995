// The options of the output that file objects and playlists list in their tables. They stand in the node "object".
#pragma once
#include <cstdint>
#include <string>

#include "proptree/Option.h"

namespace nolvaret::output_options {

inline constexpr Option<bool> kAudioEnabled{"izaudio.enabled", true, false};        // tracks, gains and meters
inline constexpr Option<bool> kVariableRate{"audio.variable_rate", true, false};    // sound follows the playback rate
inline constexpr Option<int32_t> kActiveFrc{"active_frc", 1, 0};    // an OutputFeeder::Mode; moved to the root
inline constexpr Option<bool> kConvertInItem{"internal.convert_frame", false};

inline constexpr Option<bool> kFrameSync{"on_frame.sync", false};
inline constexpr Option<bool> kFrameData{"on_frame.data", false};
inline constexpr Option<bool> kEventSync{"on_event.sync", false};
inline constexpr Option<bool> kEventsWindow{"events.use_window", true, false};

inline constexpr Option<bool> kExternalAccess{"external_access", true, false};    // other programs may find the sender
inline constexpr Undeclared<int32_t> kInternalReceiver{"internal_receiver"};      // at the root; above 0 inside an item

inline constexpr Undeclared<bool> kChecksums{"cs.enabled"};           // each target or document sets the path
inline constexpr Undeclared<std::string> kChecksumPath{"cs.path"};    // see ZCSAnalyzer.h

// An interlaced picture in a pause. 0: both fields; 1: the first; 2: one field for each step.
inline constexpr Option<int32_t> kPauseFields{"pause.fields", 2};
// Repeats share the held picture. That saves a copy, but a client that writes into one changes them all.
inline constexpr Option<bool> kPauseByReference{"pause.use_reference", false};

// The node below the root that gets the statistics; empty: none are collected.
inline constexpr Option<std::string> kStatistics{kStatisticsPath, "stat"};

inline constexpr Option<bool> kLoop{"loop", false};                           // at the root; file objects only
inline constexpr Option<bool> kNoBreaks{"no_breaks", false};                  // in the node "file"; file objects only
inline constexpr Option<bool> kMuteInPause{"pause.mute_audio", false};        // playlists only
inline constexpr Option<int32_t> kInputBuffers{"experimental.buffers", 0};    // frames; file objects only

}    // namespace nolvaret::output_options
