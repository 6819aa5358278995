#pragma once
#include <nolvaret/Interfaces.h>

Z_INTERFACE(IZAudio_I, "7F366160-473F-4AD5-A5C2-428FE0C8E03E")

struct IZAudio_I : IUnknown {
    // A track to the object that owns it.
    virtual HRESULT TrackModeSet_I(IZAudioTrack* track, eZAudioTrackMode mode, int32_t addToTrack, double addGain) = 0;
    virtual HRESULT TrackChannelsSet_I(IZAudioTrack* track, int32_t outputChannels) = 0;
    virtual HRESULT TrackOrderSet_I(IZAudioTrack* track, int32_t order) = 0;
    virtual HRESULT TrackOrderGet_I(IZAudioTrack* track, int32_t* order) = 0;

    // The commands "gain", "mute" and "audio-track". They come ahead of the film that brings a track, so they also hold
    // for tracks that come later. A track number below 0 means all of them.
    virtual HRESULT TracksGainSet_I(int32_t track, int32_t channel, double gain, double ramp) = 0;
    virtual HRESULT TracksMuteSet_I(int32_t track, int32_t channel, int32_t mute, double ramp) = 0;
    virtual HRESULT NumberedModeSet_I(int32_t track, eZAudioTrackMode mode, int32_t addToTrack, double addGain) = 0;
};
