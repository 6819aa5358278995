// From the sound of a frame, through an object's tracks, to the channels that leave.
#pragma once
#include <array>

#include "audio/TrackList.h"

namespace nolvaret {

struct TrackMix {
    Z_AUD_PROPS format{};                             // no channels when no track is in the output
    std::array<void*, kMaxAudioChannels> planes{};    // in the tracks' buffers, until the list changes or mixes again
};

// Moves the ramps on by one frame. `silent`: nothing of it is heard, so the tracks' outputs show no level.
TrackMix MixTracks(const TrackList& tracks, const Z_AUD_PROPS& format, const void* interleaved, int64_t bytes,
                   const ChannelSides& sides, bool silent);

}    // namespace nolvaret
