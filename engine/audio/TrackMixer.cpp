#include "audio/TrackMixer.h"

#include <algorithm>
#include <functional>
#include <iterator>

#include "audio/TrackSplit.h"

namespace nolvaret {
namespace {

using Tracks = std::vector<TrackList::Track>;

void Append(AudioTrack& track, TrackMix* mix) {
    Z_AUD_PROPS& format = mix->format;
    for (int place = 0; place < track.GetOutputChannels() && format.nChannels < kMaxAudioChannels; ++place)
        if (void* plane = track.GetChannelBuffer(place)) mix->planes[size_t(format.nChannels++)] = plane;
    format.nTrackSplitBits |= int32_t(SplitBitAfter(format.nChannels));
}

void MixOthersInto(AudioTrack& track, const Tracks& tracks, bool silent) {
    for (const auto& other : tracks)
        if (other.get() != &track && !other->IsDisabled()) track.MixFrom(*other, 1);
    track.MeasureTrackOutput(silent);
}

// How many other tracks the sound of this one is added to, one through the other. In a ring that never ends.
size_t ChainLength(const TrackList& tracks, const AudioTrack* track) {
    size_t length = 0;
    while (length < kMaxAudioTracks && (track = tracks.TargetOf(*track))) ++length;
    return length;
}

// In place, so a target in the output leaves with the sum. The longest chains begin, so that each arrives whole.
void MixAddedTracks(const TrackList& tracks, bool silent) {
    Tracks added;
    std::ranges::copy_if(tracks.All(), std::back_inserter(added), [](const auto& track) { return track->IsAdded(); });
    std::ranges::stable_sort(added, std::greater(),
                             [&](const auto& track) { return ChainLength(tracks, track.get()); });
    for (const auto& track : added) {
        AudioTrack* const target = tracks.TargetOf(*track);
        if (!target) continue;
        target->MixFrom(*track, DecibelsToGain(track->addGainDb));
        target->MeasureTrackOutput(silent);
    }
}

}    // namespace

TrackMix MixTracks(const TrackList& tracks, const Z_AUD_PROPS& format, const void* interleaved, int64_t bytes,
                   const ChannelSides& sides, bool silent) {
    const Tracks& all = tracks.All();
    for (const auto& track : all) track->ProcessTrackInput(format, interleaved, bytes, sides, silent);

    TrackMix mix{{0, format.nSamplesPerSec, format.nBitsPerSample, 0}, {}};
    for (const auto& track : all) {
        if (track->firstOutput >= 0) Append(*track, &mix);
        if (track->mode == eZAT_Mix_Exclusive) MixOthersInto(*track, all, silent);
    }
    if (!tracks.HasExclusive()) MixAddedTracks(tracks, silent);
    return mix;
}

}    // namespace nolvaret
