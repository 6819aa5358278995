// The options of overlays and plug-ins, in the node "object" of a file object or a playlist.
#pragma once
#include <string>

#include "proptree/Option.h"

namespace nolvaret::overlay_options {

inline constexpr Option<bool> kPluginsWorkInPlace{"plugins.optimization", true};
inline constexpr Option<bool> kTimecode{"overlay_timecode", false};

// Positions and sizes are fractions of the picture. A negative position counts from the bottom.
inline constexpr Option<bool> kLevelBars{"overlay_rms", false};
inline constexpr Option<double> kBarsTop{"overlay_rms.pos", 0.1, 0.05};
inline constexpr Option<std::string> kBarColourName{"overlay_rms.color", "green"};
inline constexpr Undeclared<Color> kBarColour{kBarColourName.path, Color{0xFF00A000}};    // the same, as it is read
inline constexpr Undeclared<double> kBarThickness{"overlay_rms.height", 0.03};
inline constexpr Undeclared<double> kBarsSpan{"overlay_rms.db_start", 40.0};    // dB

inline constexpr Option<bool> kWaveform{"overlay_waveform", false};
inline constexpr Option<double> kBoxTop{"overlay_waveform.pos", 0.3, 0.1};             // a file object declares its own
inline constexpr Option<std::string> kWaveformColour{"overlay_waveform.color", ""};    // kept for clients
inline constexpr Undeclared<double> kBoxWidth{"overlay_waveform.width", 0.3};
inline constexpr Undeclared<double> kBoxHeight{"overlay_waveform.height", 0.2};

}    // namespace nolvaret::overlay_options
