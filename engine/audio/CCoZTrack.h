// A track as clients have it (takes objects).
#pragma once
#include <memory>
#include <vector>

#include "audio/TrackList.h"
#include "platform/com/Object.h"
#include "platform/system/Lock.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

// What an object and the handles of its tracks share, so that either may go first. Clients set gains from inside
// callbacks, under the locks of frames and lists: so this lock is a leaf, with only this folder and a frame called
// under it.
struct SharedTracks {
    Lock lock;
    TrackList list GUARDED_BY(lock);

    // A film that a transition has taken from its item plays on with a copy. What a client sets for the item's sound
    // counts for that too. Its lock comes after this one.
    std::vector<std::weak_ptr<SharedTracks>> fading GUARDED_BY(lock);
    PropertyTree* fadingOptions GUARDED_BY(lock) = nullptr;    // in such a copy: the film's, until it closes

    // Of a list: what fades out of it has its own copy, since it may have other tracks than what fades in.
    struct Leaving {
        const void* source;
        TrackList list;
    };
    std::vector<Leaving> leaving GUARDED_BY(lock);

    template <class Body>    // body(TrackList&, PropertyTree*)
    void ForFading(Body body) REQUIRES(lock) {
        for (Leaving& each : leaving) body(each.list, nullptr);
        for (const std::weak_ptr<SharedTracks>& each : fading) {
            const std::shared_ptr<SharedTracks> copy = each.lock();
            if (!copy) continue;
            Hold hold(copy->lock);
            if (copy->fadingOptions) body(copy->list, copy->fadingOptions);
        }
    }
};

// Any thread may call. While the input lacks the track, gains, mutes and the order of its channels are set for its
// return; once the object has dropped it or is gone they have no effect on any sound. All else answers E_NOINTERFACE.
class CCoZTrack final : public ComObject<CCoZTrack, IZAudioTrack> {
public:
    using Exposes = Interfaces<IZAudioTrack>;

    CCoZTrack(std::shared_ptr<SharedTracks> shared, TrackList::Track track)
        : shared_(std::move(shared)), track_(std::move(track)) {}

    HRESULT TrackLoudnessGet(Z_AUDIO_TRACK_LOUDNESS* input, Z_AUDIO_TRACK_LOUDNESS* output) override;
    HRESULT TrackModeSet(eZAudioTrackMode mode, int32_t addToTrack, double addGain) override;
    HRESULT TrackModeGet(eZAudioTrackMode* mode, int32_t* addToTrack, double* addGain) override;
    HRESULT TrackIsVirtual(int32_t* isVirtual, int32_t* sourceTrack, BSTR* channels) override;
    HRESULT TrackChannelsGet(int32_t* inputChannels, int32_t* firstOutputChannel, int32_t* outputChannels) override;
    HRESULT TrackChannelsSet(int32_t outputChannels) override;
    HRESULT TrackOrderSet(int32_t order) override;
    HRESULT TrackOrderGet(int32_t* order) override;
    HRESULT TrackChannelOrderSet(int32_t input, int32_t channel, int32_t order) override;
    HRESULT TrackChannelOrderGet(int32_t input, int32_t channel, int32_t* order) override;
    HRESULT TrackGainSet(int32_t channel, double gain, double ramp) override;
    HRESULT TrackGainGet(int32_t channel, double* gain) override;
    HRESULT TrackMuteSet(int32_t channel, int32_t mute, double ramp) override;
    HRESULT TrackMuteGet(int32_t channel, int32_t* mute) override;

private:
    template <class Body>
    HRESULT WithOwner(Body body);
    template <class Body>
    HRESULT SetHeard(Body body);
    template <class Body>
    HRESULT SetWithOwner(Body body);

    ModuleLock module_;
    const std::shared_ptr<SharedTracks> shared_;
    const TrackList::Track track_;    // used under the shared lock
};

// Runs body(TrackList&) under the lock, as the body of an interface method.
template <class Body>
HRESULT WithTracks(SharedTracks& shared, Body body) {
    return ComCall([&] {
        Hold hold(shared.lock);
        return body(shared.list);
    });
}

}    // namespace nolvaret
