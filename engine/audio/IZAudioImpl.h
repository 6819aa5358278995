// The sound tracks of a file object or a playlist, and the step that sends each frame through them (takes frames and
// options).
#pragma once
#include <nolvaret/ComPtr.h>

#include <memory>
#include <string_view>

#include "audio/AudioInterfaces.h"
#include "foundation/FrameInterfaces.h"
#include "foundation/OnDemand.h"
#include "platform/system/Lock.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

class AudioProcessors;
struct KeptTracks;
struct SharedTracks;

// Any thread may call, with any lock held. A change counts from the next frame on.
class IZAudioImpl : public IZAudio, public IZAudio_I {
public:
    // ---- IZAudio ----
    HRESULT AudioSplitStringGet(BSTR* split, int32_t* channels) final;
    HRESULT AudioSplitStringSet(const char16_t* split) final;
    HRESULT AudioTracksSetCount(int32_t tracks) final;
    HRESULT AudioTracksGetCount(int32_t* tracks) final;
    HRESULT AudioTrackGetByIndex(int32_t number, BSTR* description, IZAudioTrack** track) final;
    HRESULT AudioChannelsPerTrackSet(int32_t channels) final;
    HRESULT AudioChannelsPerTrackGet(int32_t* channels) final;
    HRESULT AudioTrackAdd(int32_t sourceTrack, const char16_t* channels, const char16_t* description,
                          IZAudioTrack** track) final;
    HRESULT AudioTrackRemove(IZAudioTrack* track) final;
    HRESULT AudioSplitBitsSet(uint32_t bits);

    // ---- IZAudio_I ----
    HRESULT TrackModeSet_I(IZAudioTrack* track, eZAudioTrackMode mode, int32_t addToTrack, double addGain) final;
    HRESULT TrackChannelsSet_I(IZAudioTrack* track, int32_t outputChannels) final;
    HRESULT TrackOrderSet_I(IZAudioTrack* track, int32_t order) final;
    HRESULT TrackOrderGet_I(IZAudioTrack* track, int32_t* order) final;
    HRESULT TracksGainSet_I(int32_t track, int32_t channel, double gain, double ramp) final;
    HRESULT TracksMuteSet_I(int32_t track, int32_t channel, int32_t mute, double ramp) final;
    HRESULT NumberedModeSet_I(int32_t track, eZAudioTrackMode mode, int32_t addToTrack, double addGain) final;

    // ---- For the object ----

    void InitAudio(PropertyTree& tree);    // from its constructor: declares the effects' options
    // The tracks that "default_tracks", "channels_per_track" and "default_channels" ask for.
    void ApplyDefaultTracks(PropertyTree& tree);
    HRESULT SetInputProps(const Z_AUD_PROPS& input);    // known before the first frame. S_FALSE: the tracks stay
    void ResetAudioState();                             // at a close: frees the tracks' buffers

    // For a new object that follows another one: the tracks with all their settings, and the handles that clients have
    // of them. The other one plays on with a copy. Until that closes, what a client sets here counts there too.
    void TakeTracksOf(IZAudioImpl& other);
    void PassSoundOption(std::string_view path, std::string_view value);    // that a client has set, to the other one

    // For another target's sound in between. Clients keep their handles.
    std::shared_ptr<const KeptTracks> KeepTracks();
    void RestoreTracks(const KeptTracks& kept);

    // The child "audio" of a document. Without one, a load changes nothing.
    void SaveAudioSettings(const XMLParse::XMLNodePtr& document);
    static void SaveAudioSettings(const XMLParse::XMLNodePtr& document, const KeptTracks& kept);
    void LoadAudioSettings(const XMLParse::XMLNodePtr& document);

    // Replaces the frame by a clone with the tracks' output and its levels; the one that came stays as it is. S_FALSE:
    // it has no usable sound and goes on itself. `silent`: the object's sound is switched off.
    HRESULT Audio_Process(ComPtr<IZFFrame_I>* frame, bool silent);
    // The last frame was refused and comes again: ramps and effects go back, or they would leave a step.
    void Audio_Rewind();
    // For a mix with other films, which may have other tracks. Unless all channels are treated alike, the frame becomes
    // a clone with what is heard of it, and Audio_Process leaves the mix as it is. leaving: the source that fades out.
    void KeepHeardTracks(const void* leaving, ComPtr<IZFFrame_I>* frame);
    bool TreatsChannelsAlike();    // see TrackList
    bool HasNewGains();            // the last frame would sound different by now
    void EndShortRamps();          // no sound goes on that they would keep from clicking

protected:
    IZAudioImpl();
    ~IZAudioImpl();

private:
    template <class Body>
    HRESULT WithOwnTracks(Body body);
    template <class Body>
    HRESULT WithAllHeard(Body body);
    template <class Body>
    HRESULT WithTrackHeard(const IZAudioTrack* handle, Body body);
    std::shared_ptr<SharedTracks> Tracks() const;
    void SetTracks(std::shared_ptr<SharedTracks> tracks);
    void LeaveItem();

    mutable Lock tracksLock_;    // of the pointer, which changes under the lock of the tracks too
    std::shared_ptr<SharedTracks> tracks_ GUARDED_BY(tracksLock_);
    PropertyTree* tree_ = nullptr;
    LazyPart<AudioProcessors> processors_;    // run under the tracks' lock
};

// For a frame that gets the sound of another one: whose tracks that has been through, as KeepHeardTracks says.
void CopyHeardMark(IZFFrame_I* from, IZFFrame_I* to);

}    // namespace nolvaret
