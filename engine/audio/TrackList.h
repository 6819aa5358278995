// The tracks of one object in the order of its output: which there are, and which output channels each one has.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "audio/AudioTrack.h"

namespace nolvaret {

struct KeptTracks;

// Input tracks follow the split of the input and are numbered from 0; virtual tracks are numbered after them. One that
// the input lacks for a while keeps its settings and its handle. Every change ends with a new layout. One thread at a
// time.
class TrackList {
public:
    using Track = std::shared_ptr<AudioTrack>;

    const std::vector<Track>& All() const { return tracks_; }
    Track FindNumber(int32_t number) const;
    int32_t PositionOf(const IZAudioTrack* handle) const;    // -1: none of ours
    int32_t NumberOf(const IZAudioTrack* handle) const;      // the same
    AudioTrack* TargetOf(const AudioTrack& track) const;     // that it is added to; null: none, or none for now
    bool KeepsChannels() const;                              // all go out in their places
    bool TreatsChannelsAlike() const;                        // and equally loud, also while that changes
    bool HasExclusive() const;                               // one with sound; without any the others are heard

    // ---- The input and its split ----

    const Z_AUD_PROPS& Input() const { return input_; }
    // S_FALSE: the tracks stay as they are. goesOn: those that come back were on air just now, and keep their ramps.
    HRESULT SetInputProps(const Z_AUD_PROPS& input, bool goesOn = false);
    void SetSplit(uint32_t bits);             // instead of the input's own; 0: that again
    HRESULT SetLeastCount(int32_t tracks);    // of input tracks, with or without channels

    int32_t ChannelsPerTrack() const { return channelsPerTrack_; }
    HRESULT SetChannelsPerTrack(int32_t channels);
    bool hasNewLayout = true;    // since the last frame

    // ---- Single tracks ----

    // A virtual track, which starts disabled.
    HRESULT Add(int32_t source, std::vector<int> channels, std::string description, Track* added);
    HRESULT Remove(int32_t number);

    // The one with this number, also ahead of the input that brings it; below 0: all that there have been.
    std::vector<Track> Expect(int32_t number);
    void SetMode(AudioTrack& track, eZAudioTrackMode mode, int32_t addToTrack, double addGainDb);
    HRESULT TrackModeSet_I(const IZAudioTrack* handle, eZAudioTrackMode mode, int32_t addToTrack, double addGainDb);
    int32_t GetAddToTrack(const AudioTrack& track) const;    // as TrackModeSet_I takes it
    HRESULT SetChannels(int32_t number, int32_t outputChannels);
    HRESULT SetOrder(int32_t number, int32_t order);
    HRESULT TrackOrderGet_I(const IZAudioTrack* handle, int32_t* order) const;

    // ---- All at once ----

    // Also of those that the input lacks for now or that come later. `number` below 0: of all tracks; `channel` below
    // 0: of all their channels.
    void SetGains(int32_t number, int32_t channel, double db, double seconds);
    void SetMutes(int32_t number, int32_t channel, bool mute, double seconds);

    void CopyFrom(const TrackList& other);    // handles stay there
    std::shared_ptr<const KeptTracks> Keep() const;
    void Restore(const KeptTracks& kept);    // the handles of then are again those of the same tracks
    AudioSettings Save() const;
    void Load(AudioSettings settings);
    void Clear();    // its owner must, at its end: a track and its handle hold each other

private:
    template <class Change>
    void ChangeKnown(Change change);
    template <class Test>
    void DropIf(Test goes);
    bool IsThere(const Track& track) const { return track->isVirtual || track->number < inputTracks_; }
    void SelectTracks();
    std::vector<Track> ByPosition() const;
    void UpdateAsked();
    TrackSettings NewTrack() const;
    void MakeInputTracks(int32_t count);    // those that are missing
    std::vector<int> CountChannels() const;
    void UpdateTracks(bool goesOn = false);
    void NumberVirtualTracks();
    void LayoutOutputChannels();

    std::vector<Track> known_;     // also those that the input lacks for now
    std::vector<Track> tracks_;    // the others
    int32_t inputTracks_ = 0;      // how many of them aren't virtual
    Z_AUD_PROPS input_{};
    uint32_t splitOverride_ = 0;
    int32_t leastCount_ = 0;
    int32_t channelsPerTrack_ = 0;    // below 1: each has its own
    int32_t outputChannels_ = 0;
    TrackLevels forAll_;    // as a new track begins
};

// The tracks as they were, with all their settings.
struct KeptTracks {
    TrackList copy;
    std::vector<TrackList::Track> originals;
    std::vector<ComPtr<IZAudioTrack>> handles;
};

}    // namespace nolvaret
