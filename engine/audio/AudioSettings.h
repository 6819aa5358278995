// What is saved of an object's tracks, and its form in documents: the node "audio" with a child for each track.
#pragma once
#include <nolvaret/Enums.h>
#include <nolvaret/Records.h>

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "formats/AudioProps.h"
#include "proptree/Node.h"

namespace nolvaret {

inline constexpr int kMaxAudioTracks = 256;
inline constexpr double kShortRamp = 0.1;    // seconds: only avoids a click

// By eZAudioTrackMode, in documents and commands.
inline constexpr std::string_view kTrackModeNames[] = {"disabled",      "enabled",     "enabled-exclusive",
                                                       "mix-exclusive", "enabled-add", "disabled-add"};

// A track's number names it for clients; its position in the list is its turn in the output. A place is one of the
// track's output channels: gains and mutes stay with the places when channels are reordered.
struct TrackSettings {
    int32_t number = -1;
    std::string description;
    eZAudioTrackMode mode = eZAT_Enabled;

    bool isVirtual = false;              // added by a client, where the others follow the split of the input
    int32_t sourceTrack = -1;            // of a virtual track; negative: the whole input
    std::vector<int> virtualChannels;    // counted from the source's first; empty: all of them

    std::vector<int> inputs;    // the frame's channels that it takes
    std::vector<int> order;     // for each place, the track's channel that leaves there
    std::array<double, kMaxAudioChannels> gainsDb{};
    std::array<bool, kMaxAudioChannels> mutes{};
};

struct AudioSettings {
    Z_AUD_PROPS input{};
    int32_t channelsPerTrack = 0;
    std::vector<TrackSettings> tracks;    // by position
};

void AudioSettingsToNode(const XMLParse::XMLNodePtr& node, const AudioSettings& settings);
// Counts are within their limits afterwards. An output order comes as it was written.
AudioSettings AudioSettingsFromNode(const XMLParse::XMLNodePtr& node);

}    // namespace nolvaret
