// One track of an object: the channels that it takes, their order, gains and mutes, and its levels.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Interfaces.h>

#include <cmath>
#include <memory>
#include <span>

#include "audio/AudioSettings.h"
#include "audio/TrackAudioBuffer.h"
#include "foundation/OnDemand.h"

namespace nolvaret {

// Used under the lock of its object's tracks. What concerns other tracks too (mode, number of channels, position) is
// changed by TrackList.
class AudioTrack : public TrackSettings {
public:
    explicit AudioTrack(TrackSettings settings);

    std::shared_ptr<AudioTrack> Copy() const;    // without its handle
    void ComeBackTo(const AudioTrack& copy);     // it keeps its own

    bool IsExclusive() const { return mode == eZAT_Exclusive || mode == eZAT_Mix_Exclusive; }
    bool IsDisabled() const { return mode == eZAT_Disabled || mode == eZAT_Disabled_AddTo; }    // no output of its own

    // ---- Channels ----

    // From `first` on: those that `offsets` names, or without any `count` of them in order.
    void SetInputChannels(int first, int count, std::span<const int> offsets = {});
    void SetOutputChannels(int32_t count);    // below 1: as many as it takes
    int32_t GetInputChannelCount() const { return int32_t(inputs.size()); }
    int32_t GetFirstInputChannel() const;    // the lowest; -1 without any
    int32_t GetOutputChannels() const;       // 0 without input

    HRESULT SetChannelPlace(int32_t channel, int32_t place);
    HRESULT GetChannelPlace(int32_t channel, int32_t* place) const;

    // ---- Gains: of a place below 32, reached after so many seconds ----

    void SetGain(size_t place, double db, double seconds);
    bool SetMute(size_t place, bool mute, double seconds);    // false when it is so already

    // ---- A frame ----

    // Takes its channels, folds and orders them, applies the gains and measures. `silent`: the output shows no level.
    void ProcessTrackInput(const Z_AUD_PROPS& format, const void* interleaved, int64_t bytes, const ChannelSides& sides,
                           bool silent);
    // For sound that has been through the tracks: its gains move on, and the levels are those of what leaves.
    void FollowMixed(const Z_AUD_PROPS& format, const void* interleaved, int64_t bytes, bool silent);
    void MixFrom(AudioTrack& source, double gain) { buffer_.MixFrom(source.buffer_, gain); }
    void MeasureTrackOutput(bool silent) {
        buffer_.TrackMetersProcess(nullptr, nullptr, &levels_.Edit().output, silent);
    }
    void* GetChannelBuffer(int place) { return buffer_.GetChannelPtr(place); }    // null: none in this frame
    void EndRamps();
    void EndShortRamps();    // those that only avoid a click
    void RewindRamps();      // to where they were before the last frame, unless a client has set one since
    // The last frame would sound different by now: a ramp went on in it, or a client has set one since.
    bool HasNewGains() const { return !gainsBefore_ || gainsBefore_->current != gains_->current; }
    bool HasSameGains(const AudioTrack& other) const;    // now, in all places
    void ResetProcessing() { buffer_.Reset(); }

    void GetLoudness(Z_AUDIO_TRACK_LOUDNESS* input, Z_AUDIO_TRACK_LOUDNESS* output) const;

    int32_t firstOutput = -1;       // its first channel in the output; -1: not there
    bool isAttached = true;         // false once its object has dropped it
    ComPtr<IZAudioTrack> handle;    // what clients have of it; made on demand, and let go when it is dropped

private:
    void StartRamp(size_t place, double seconds);
    void NoteGains();

    std::vector<int> places_;       // for each place, the channel that leaves there now
    int32_t sampleRate_ = 48000;    // of the last frame
    OnDemand<TrackGains> gains_;
    std::unique_ptr<TrackGains> gainsBefore_;    // the last frame; none if a client has set one since
    TrackAudioBuffer buffer_;
    struct Levels {
        Z_AUDIO_TRACK_LOUDNESS input{}, output{};
    };
    OnDemand<Levels> levels_;
};

inline bool IsGain(double db) { return db < HUGE_VAL; }    // neither is what is no number

// Gains that no sample could hold are limited, since an infinity would stay in ramps and meters. Without one: 0.
double LimitDecibels(double db);
double DecibelsToGain(double db);    // the factor

}    // namespace nolvaret
