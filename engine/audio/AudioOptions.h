// The options of an object's sound, in its node "object".
#pragma once
#include <cstdint>
#include <string>

#include "proptree/Option.h"

namespace nolvaret::audio_options {

inline constexpr Option<std::string> kChannels{"audio_channels", ""};    // those that go out, and in which order
inline constexpr Option<std::string> kGain{"audio_gain", ""};
inline constexpr Option<bool> kLoudness{"audio.r128_enable", true, false};

// How the sound is split into tracks at first. 0: as in the input.
inline constexpr Option<int32_t> kDefaultTracks{"default_tracks", 1, 0};    // a file object declares 0
inline constexpr Option<int32_t> kDefaultChannels{"default_channels", 0};
inline constexpr Option<int32_t> kChannelsPerTrack{"channels_per_track", 0};    // above 0: for all tracks, for good

}    // namespace nolvaret::audio_options
