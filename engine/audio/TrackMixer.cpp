#include "audio/TrackMixer.h"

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

// In place, so a target that is in the output already leaves with the sum.
void AddToTarget(AudioTrack& track, const Tracks& tracks, bool silent) {
    if (size_t(track.addToTrack) >= tracks.size()) return;
    AudioTrack& target = *tracks[size_t(track.addToTrack)];
    target.MixFrom(track, DecibelsToGain(track.addGainDb));
    if (track.mode == eZAT_Enabled_AddTo) target.MeasureTrackOutput(silent);
}

}    // namespace

TrackMix MixTracks(const TrackList& tracks, const Z_AUD_PROPS& format, const void* interleaved, int64_t bytes,
                   bool silent) {
    const Tracks& all = tracks.All();
    for (const auto& track : all) track->ProcessTrackInput(format, interleaved, bytes, silent);

    TrackMix mix{{0, format.nSamplesPerSec, format.nBitsPerSample, 0}, {}};
    const bool hasExclusive = tracks.HasExclusive();
    for (const auto& track : all) {
        if (hasExclusive && !track->IsExclusive()) continue;
        if (hasExclusive || track->mode == eZAT_Enabled || track->mode == eZAT_Enabled_AddTo) Append(*track, &mix);
        if (track->mode == eZAT_Mix_Exclusive) MixOthersInto(*track, all, silent);
        if (track->IsAdded()) AddToTarget(*track, all, silent);
    }
    return mix;
}

}    // namespace nolvaret
