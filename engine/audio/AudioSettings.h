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

// A place is one of a track's output channels: gains and mutes stay with the places when channels are reordered.
struct TrackLevels {
    std::array<double, kMaxAudioChannels> gainsDb{};
    std::array<bool, kMaxAudioChannels> mutes{};
};

// Runs body(place) for those that a client means by a channel: one below 0 stands for all.
template <class Body>
void ForPlaces(int32_t channel, Body body) {
    for (int32_t place = 0; place < kMaxAudioChannels; ++place)
        if (channel < 0 || channel == place) body(size_t(place));
}

// A track's number names it for clients; its position in the list is its turn in the output.
struct TrackSettings : TrackLevels {
    int32_t number = -1;
    std::string description;
    eZAudioTrackMode mode = eZAT_Enabled;
    int32_t addToTrack = -1;    // a place among all known tracks, in the modes that add it to another one
    double addGainDb = 0;

    bool isVirtual = false;              // added by a client, where the others follow the split of the input
    int32_t sourceTrack = -1;            // of a virtual track; negative: the whole input
    std::vector<int> virtualChannels;    // counted from the source's first; empty: all of them

    std::vector<int> inputs;       // the frame's channels that it takes
    int32_t outputChannels = 0;    // below 1: as many as it takes
    std::vector<int> order;        // in which its channels leave; those that it lacks for now keep their turn

    bool IsAdded() const { return mode == eZAT_Enabled_AddTo || mode == eZAT_Disabled_AddTo; }
};

struct AudioSettings {
    Z_AUD_PROPS input{};
    int32_t channelsPerTrack = 0;         // -1: each has its own; 0: not said
    uint32_t ownSplit = 0;                // a client's, in place of the input's; 0: none
    TrackLevels forAll;                   // what a client has set for all tracks, and so for those that come later
    std::vector<TrackSettings> tracks;    // by position
};

void AudioSettingsToNode(const XMLParse::XMLNodePtr& node, const AudioSettings& settings);
// Counts are within their limits afterwards. An output order comes as it was written.
AudioSettings AudioSettingsFromNode(const XMLParse::XMLNodePtr& node);

}    // namespace nolvaret
