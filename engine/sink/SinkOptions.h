// The options of the sink: what a new sink writes into its own tree, and what holds where a key is missing. A file's
// sink reads the tree of its reader, so there the second value counts.
#pragma once
#include <string>

#include "proptree/Option.h"

namespace nolvaret {

namespace sink_options {

// Kept for clients; the sink doesn't read them.
inline constexpr Option<std::string> kRateControl{"rate_control", "3"};
inline constexpr Option<std::string> kDefaultName{"default_name", "ZSink"};
inline constexpr Option<bool> kExternalAccess{"external_access", true};

// These two are written as "auto" and read as a number and a bool.
inline constexpr std::string_view kAuto = "auto";
inline constexpr Undeclared<int32_t> kAudioMaxDuration{"audio.max-duration", 0};    // ms
inline constexpr Undeclared<bool> kLiveInput{"live_input", false};

inline constexpr Option<bool> kAudioCorrectTime{"audio.correct-time", true, false};
inline constexpr Option<double> kAudioDelay{"audio.delay", 0.0};    // s
inline constexpr Option<bool> kAudioDisabled{"audio.disabled", false};
inline constexpr Option<bool> kVideoCorrectTime{"video.correct-time", true, false};
inline constexpr Option<bool> kVideoIgnoreTime{"video.ignore-time", false};
inline constexpr Undeclared<bool> kCorrectFps{"video.correct-fps", false};
inline constexpr Undeclared<bool> kSeekAudio{"seek-audio", true};
inline constexpr Undeclared<bool> kAcceptMjpg{"accept.mjpg", false};
inline constexpr Undeclared<FourCC> kInputFourCC{"input-fcc"};

}    // namespace sink_options

// Any thread may read them.
struct SinkOptions {
    explicit SinkOptions(PropertyTree& tree);

    Bound<int32_t> audioMaxDurationMs;
    Bound<double> audioDelay;
    Bound<bool> audioCorrectTime, audioDisabled, videoCorrectTime, videoIgnoreTime;
    Bound<bool> liveInput, correctFps, seekAudio, acceptMjpg;
    Bound<FourCC> inputFourCC;
};

}    // namespace nolvaret
