/*
 * Carries out what clients call on a track, nearly all of it under the lock that the handle shares
 * with its object. What concerns the list goes through WithOwner or SetWithOwner and answers
 * E_NOINTERFACE once the track has left it. Gains, mutes and channel places do without that check,
 * as they belong to the track itself. Every setter ends in SetHeard, which repeats the change in
 * the copies that still fade out and returns what the track itself answered.
 */
#include "audio/CCoZTrack.h"

#include <nolvaret/BStr.h>

#include <cmath>

#include "foundation/TextLists.h"

namespace nolvaret {
namespace {

// For the getters, which need one real place. The setters of gain and mute check the upper end
// alone, since a negative channel goes on to ForPlaces.
bool IsPlace(int32_t channel) { return channel >= 0 && channel < kMaxAudioChannels; }

}    // namespace

template <class Body>
HRESULT CCoZTrack::WithOwner(Body body) {
    // Position and body share one hold of the lock, so the track can't leave the list between the
    // check and the work.
    return WithTracks(*shared_,
                      [&](TrackList& list) { return list.PositionOf(this) >= 0 ? body(list) : E_NOINTERFACE; });
}

// Runs body(TrackList&, AudioTrack&) for the track, and for its copies in films that still fade out.
template <class Body>
HRESULT CCoZTrack::SetHeard(Body body) {
    // ForFading needs this lock and takes that of each copy inside it. Taking them the other way
    // round elsewhere could deadlock.
    Hold hold(shared_->lock);
    shared_->ForFading([&](TrackList& list, PropertyTree*) {
        // A copy has AudioTrack objects of its own, so the number is what links them. A copy
        // without that number is passed over, and what body answers for a copy is dropped.
        if (const TrackList::Track copy = list.FindNumber(track_->number)) body(list, *copy);
    });
    return body(shared_->list, *track_);
}

// Runs body(TrackList&, number) in the same way, unless the track has gone.
template <class Body>
HRESULT CCoZTrack::SetWithOwner(Body body) {
    return ComCall([&] {
        return SetHeard([&](TrackList& list, AudioTrack& track) {
            // The number alone isn't enough: the list may have none with it, or another track
            // under it. For a copy the test holds, as SetHeard has just found it by this number.
            return list.FindNumber(track.number).get() == &track ? body(list, track.number) : E_NOINTERFACE;
        });
    });
}

HRESULT CCoZTrack::TrackLoudnessGet(Z_AUDIO_TRACK_LOUDNESS* input, Z_AUDIO_TRACK_LOUDNESS* output) {
    return WithOwner([&](TrackList&) {
        track_->GetLoudness(input, output);
        return S_OK;
    });
}

HRESULT CCoZTrack::TrackModeSet(eZAudioTrackMode mode, int32_t addToTrack, double addGain) {
    // Plus infinity and NaN both fail the comparison in IsGain; minus infinity passes, as a gain
    // of nothing.
    if (!IsGain(addGain)) return E_INVALIDARG;
    return SetWithOwner([=](TrackList& list, int32_t number) {
        // The pointer can't be null here: SetWithOwner has found this number under the same lock.
        list.SetMode(*list.FindNumber(number), mode, addToTrack, addGain);
        return S_OK;
    });
}

HRESULT CCoZTrack::TrackModeGet(eZAudioTrackMode* mode, int32_t* addToTrack, double* addGain) {
    return WithOwner([&](TrackList& list) {
        if (mode) *mode = track_->mode;
        // Without an addition the caller's two values stay as they were, so only the mode tells
        // whether they mean anything.
        if (addToTrack && track_->IsAdded()) *addToTrack = list.GetAddToTrack(*track_);
        if (addGain && track_->IsAdded()) *addGain = track_->addGainDb;
        return S_OK;
    });
}

HRESULT CCoZTrack::TrackIsVirtual(int32_t* isVirtual, int32_t* sourceTrack, BSTR* channels) {
    // Hence neither lock nor owner check: this answers even after the object has dropped the
    // track. S_FALSE means not virtual, with the values written all the same.
    return ComCall([&] {    // these never change
        if (isVirtual) *isVirtual = track_->isVirtual;
        if (sourceTrack) *sourceTrack = track_->sourceTrack;
        if (channels) *channels = BStr(FormatIntList(track_->virtualChannels)).Detach();
        return track_->isVirtual ? S_OK : S_FALSE;
    });
}

HRESULT CCoZTrack::TrackChannelsGet(int32_t* inputChannels, int32_t* firstOutputChannel, int32_t* outputChannels) {
    return WithOwner([&](TrackList&) {
        if (inputChannels) *inputChannels = track_->GetInputChannelCount();
        if (firstOutputChannel) *firstOutputChannel = track_->firstOutput;
        if (outputChannels) *outputChannels = track_->GetOutputChannels();
        return S_OK;
    });
}

HRESULT CCoZTrack::TrackChannelsSet(int32_t outputChannels) {
    return SetWithOwner([=](TrackList& list, int32_t number) { return list.SetChannels(number, outputChannels); });
}

HRESULT CCoZTrack::TrackOrderSet(int32_t order) {
    return SetWithOwner([=](TrackList& list, int32_t number) { return list.SetOrder(number, order); });
}

HRESULT CCoZTrack::TrackOrderGet(int32_t* order) {
    return WithOwner([&](TrackList& list) { return list.TrackOrderGet_I(this, order); });
}

HRESULT CCoZTrack::TrackChannelOrderSet(int32_t input, int32_t channel, int32_t order) {
    if (input) return E_NOTIMPL;
    return SetHeard([&](TrackList&, AudioTrack& track) { return track.SetChannelPlace(channel, order); });
}

HRESULT CCoZTrack::TrackChannelOrderGet(int32_t input, int32_t channel, int32_t* order) {
    if (!order) return E_POINTER;
    if (channel < 0) return E_INVALIDARG;
    if (input) return E_NOTIMPL;
    Hold hold(shared_->lock);
    return track_->GetChannelPlace(channel, order);
}

HRESULT CCoZTrack::TrackGainSet(int32_t channel, double gain, double ramp) {
    if (channel >= kMaxAudioChannels) return Z_E_INDEX;
    if (!IsGain(gain) || std::isnan(ramp)) return E_INVALIDARG;
    return SetHeard([&](TrackList&, AudioTrack& track) {    // once for all channels: their ramps begin with one frame
        // A negative channel has passed the check above, so the range is left to ForPlaces.
        ForPlaces(channel, [&](size_t place) { track.SetGain(place, gain, ramp); });
        return S_OK;
    });
}

HRESULT CCoZTrack::TrackGainGet(int32_t channel, double* gain) {
    if (!gain) return E_POINTER;
    if (!IsPlace(channel)) return Z_E_INDEX;
    Hold hold(shared_->lock);
    *gain = track_->gainsDb[size_t(channel)];
    return S_OK;
}

HRESULT CCoZTrack::TrackMuteSet(int32_t channel, int32_t mute, double ramp) {
    if (channel >= kMaxAudioChannels) return Z_E_INDEX;
    if (std::isnan(ramp)) return E_INVALIDARG;
    return SetHeard([&](TrackList&, AudioTrack& track) {
        // A call for all channels answers S_OK even if nothing changed; one for a single channel
        // that is already so answers S_FALSE.
        bool hasChanged = channel < 0;
        // With |= SetMute runs for each place. A short-circuiting || would skip them all when
        // hasChanged starts as true.
        ForPlaces(channel, [&](size_t place) { hasChanged |= track.SetMute(place, mute != 0, ramp); });
        return hasChanged ? S_OK : S_FALSE;
    });
}

HRESULT CCoZTrack::TrackMuteGet(int32_t channel, int32_t* mute) {
    if (!mute) return E_POINTER;
    if (!IsPlace(channel)) return E_INVALIDARG;
    Hold hold(shared_->lock);
    *mute = track_->mutes[size_t(channel)];
    return S_OK;
}

}    // namespace nolvaret
