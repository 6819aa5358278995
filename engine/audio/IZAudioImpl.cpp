/*
 * Sends each frame's sound through the object's tracks and effects, and brings clients' settings
 * to those tracks. The tracks lie in a shared block that can move to another object, so access
 * goes through WithOwnTracks, which locks the block and checks that it is still ours. Most
 * settings also reach the copies in films that fade out. Ahead of a mix, KeepHeardTracks runs the
 * tracks on a frame and marks it; Audio_Process finds the mark and then lets the tracks follow the
 * finished sound, where it would mix otherwise.
 */
#include "audio/IZAudioImpl.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <cstring>
#include <numeric>

#include "audio/AudioOptions.h"
#include "audio/AudioProcessors.h"
#include "audio/CCoZTrack.h"
#include "audio/LoudnessSummary.h"
#include "audio/TrackMixer.h"
#include "audio/TrackSplit.h"
#include "formats/ChannelSides.h"
#include "foundation/DataTag.h"
#include "foundation/FrameRuntime.h"
#include "foundation/TextLists.h"
#include "proptree/OptionAccess.h"

namespace nolvaret {
namespace {

constexpr int32_t kTooFewBytes = 4;    // a frame with no more than these has no sound
constexpr uint32_t kHeardTag = DataTag("HEAR");

// An object whose tracks the frame's sound has been through, ahead of a mix, and what they took.
struct Heard {
    // Only compared with `this`, not followed.
    const void* object;
    // The format from before the tracks, which can't be told from the frame any more once they
    // have folded its channels.
    Z_AUD_PROPS input;
};

std::vector<Heard> ReadHeard(IZFFrame_I* frame) {
    int32_t size = 0;
    const uint8_t* data = nullptr;
    if (FAILED(frame->FrameDataGet(kHeardTag, &size, &data)) || !data || size <= 0) return {};
    // Whole records only; a remainder is dropped. The bytes are copied, as the frame's data
    // needn't be aligned for a Heard.
    std::vector<Heard> heard(size_t(size) / sizeof(Heard));
    std::memcpy(heard.data(), data, heard.size() * sizeof(Heard));
    return heard;
}

void WriteHeard(const std::vector<Heard>& heard, IZFFrame_I* frame) {
    frame->FrameDataSet(kHeardTag, int32_t(heard.size() * sizeof(Heard)), heard.data());
}

// With a reference, and the same one each time.
IZAudioTrack* HandleOf(const std::shared_ptr<SharedTracks>& shared, const TrackList::Track& track) {
    // Made at the first request and then kept in the track. Callers hold the lock of the tracks,
    // or two threads could each make one.
    if (!track->handle) track->handle = MakeObject<CCoZTrack>(shared, track);
    return ComPtr<IZAudioTrack>(track->handle).Detach();
}

HRESULT WriteSound(IZFFrame* frame, const TrackMix& mix, int32_t samples) {
    uint8_t* sound = nullptr;
    if (HRESULT hr = frame->ZFAudioAlloc(&mix.format, samples); FAILED(hr)) return hr;
    if (HRESULT hr = frame->ZFAudioGetBytes(nullptr, &sound); FAILED(hr) || !sound) return hr;
    InterleaveSamples(mix.format.nBitsPerSample, size_t(mix.format.nChannels), mix.planes.data(), size_t(samples),
                      sound);
    return S_OK;
}

// Levels are those of the new sound; the loudness of the programme stays what the source has measured.
HRESULT WriteLevels(IZFFrame* frame, const LoudnessSummary& loudness) {
    Z_AV_PROPS props{};
    // A gain of 0 dB leaves the sound as it is; the call is there for the levels of the new
    // samples. It comes before the props are read, so that these already hold them when the
    // loudness is filled in.
    if (HRESULT hr = frame->ZFAudioGain(nullptr, 0, 0); FAILED(hr)) return hr;
    if (HRESULT hr = frame->ZFAVPropsGet(&props, nullptr); FAILED(hr)) return hr;
    const int32_t channels = props.audProps.nChannels;
    LoudnessSummarySet(loudness, channels, props.ancData.audOriginal);
    LoudnessSummarySet(loudness, channels, props.ancData.audOutput);
    props.ancData.audOutput.nValidChannels = channels;
    return frame->ZFAVPropsSet(&props, nullptr);
}

// The planes are those of the buffer.
TrackMix FollowMixed(const TrackList& tracks, const Z_AUD_PROPS& format, const void* interleaved, int64_t bytes,
                     bool silent, TrackAudioBuffer* buffer) {
    for (const TrackList::Track& track : tracks.All()) track->FollowMixed(format, interleaved, bytes, silent);
    // Channels 0, 1, 2 and so on in their own places: this sound has been through the tracks, and
    // none may pick or reorder channels again.
    std::vector<int> all(size_t(format.nChannels));
    std::iota(all.begin(), all.end(), 0);
    buffer->TrackSamplesCopy(format, interleaved, bytes, all);
    TrackMix mix{format, {}};
    for (int32_t c = 0; c < format.nChannels; ++c) mix.planes[size_t(c)] = buffer->GetChannelPtr(c);
    return mix;
}

}    // namespace

void CopyHeardMark(IZFFrame_I* from, IZFFrame_I* to) {
    if (from != to) WriteHeard(ReadHeard(from), to);
}

IZAudioImpl::IZAudioImpl() : tracks_(std::make_shared<SharedTracks>()) {}

IZAudioImpl::~IZAudioImpl() {
    LeaveItem();
    // Whoever still shares these tracks finds an empty list from now on.
    WithOwnTracks([](TrackList& list) {
        list.Clear();
        return S_OK;
    });
}

std::shared_ptr<SharedTracks> IZAudioImpl::Tracks() const {
    Hold hold(tracksLock_);
    return tracks_;
}

void IZAudioImpl::SetTracks(std::shared_ptr<SharedTracks> tracks) {
    Hold hold(tracksLock_);
    // The old tracks end up in the parameter, which outlives the hold. If this was their last
    // reference, they are destroyed without tracksLock_ held.
    tracks_.swap(tracks);
}

// Runs body(TrackList&) under the lock of the tracks. Another object may just have taken over those that we asked for.
template <class Body>
HRESULT IZAudioImpl::WithOwnTracks(Body body) {
    for (;;) {
        const std::shared_ptr<SharedTracks> tracks = Tracks();
        bool isOurs = false;
        const HRESULT hr = WithTracks(*tracks, [&](TrackList& list) {
            // Between reading the pointer and getting the lock, TakeTracksOf may have moved these
            // tracks to a new object and given us a copy. Then body doesn't run and the loop
            // starts again with the copy. If the pointer is the same, it stays so while body runs,
            // because it is replaced only under this lock.
            isOurs = tracks == Tracks();
            return isOurs ? body(list) : S_FALSE;
        });
        if (isOurs) return hr;
    }
}

// Runs body(TrackList&) first for the copies in films that still fade out. The result is that of our own tracks.
template <class Body>
HRESULT IZAudioImpl::WithAllHeard(Body body) {
    return WithOwnTracks([&](TrackList& list) NO_THREAD_SAFETY_ANALYSIS {    // it holds the lock of these tracks
        // body runs once for each copy and once more for our own list, so it must not move
        // anything out of its captures. What it returns for a copy is dropped.
        Tracks()->ForFading([&](TrackList& copy, PropertyTree*) { body(copy); });
        return body(list);
    });
}

// The same for one track: body(TrackList&, number), which is -1 for a handle that is none of ours.
template <class Body>
HRESULT IZAudioImpl::WithTrackHeard(const IZAudioTrack* handle, Body body) {
    return WithOwnTracks([&](TrackList& list) NO_THREAD_SAFETY_ANALYSIS {
        // Clients' handles belong to our list and mean nothing in a copy, so the track is found
        // there by its number. That is looked up before any body runs, since a removal changes the
        // list.
        const int32_t number = list.NumberOf(handle);
        Tracks()->ForFading([&](TrackList& copy, PropertyTree*) { body(copy, number); });
        return body(list, number);
    });
}

void IZAudioImpl::TakeTracksOf(IZAudioImpl& other) {
    const auto copy = std::make_shared<SharedTracks>();
    std::shared_ptr<SharedTracks> taken;
    // The new object gets the original tracks, because clients' handles point to them; the old one
    // goes on with the copy. All of this happens under the originals' lock: a call to the old
    // object that waits for it meanwhile sees the changed pointer afterwards and turns to the
    // copy.
    other.WithOwnTracks([&](TrackList& list) NO_THREAD_SAFETY_ANALYSIS {    // it holds the lock of those taken
        taken = other.Tracks();
        // Copies whose film is gone are dropped here, so the list doesn't grow with each change of
        // film.
        std::erase_if(taken->fading, [](const auto& copied) { return copied.expired(); });
        taken->fading.push_back(copy);
        Hold hold(copy->lock);
        copy->list.CopyFrom(list);
        // Lets PassSoundOption reach the options of the film that fades out, until LeaveItem cuts
        // this link.
        copy->fadingOptions = other.tree_;
        other.SetTracks(copy);
        return S_OK;
    });
    // Only now, with the other object's lock released, is the lock of our own old tracks taken;
    // the two are not held together.
    WithOwnTracks([&](TrackList& list) {
        list.Clear();
        if (taken) SetTracks(taken);
        return S_OK;
    });
}

void IZAudioImpl::PassSoundOption(std::string_view path, std::string_view value) {
    const std::shared_ptr<SharedTracks> tracks = Tracks();
    Hold hold(tracks->lock);
    tracks->ForFading([&](TrackList&, PropertyTree* options) {
        // Null once that film has been closed.
        if (options) options->Set(path, value);
    });
}

// A film that has faded out is closed, and another client may play it from now on.
void IZAudioImpl::LeaveItem() {
    const std::shared_ptr<SharedTracks> tracks = Tracks();
    Hold hold(tracks->lock);
    // The pointer leads to our own option tree. If it stayed, the object that took over our tracks
    // would go on writing its client's options into a film that is closed.
    tracks->fadingOptions = nullptr;
}

// ---- IZAudio ----

HRESULT IZAudioImpl::AudioSplitStringGet(BSTR* split, int32_t* channels) {
    return WithOwnTracks([&](TrackList& list) {
        const Z_AUD_PROPS& input = list.Input();
        if (channels) *channels = input.nChannels;
        if (split) *split = BStr(SplitBitsToText(uint32_t(input.nTrackSplitBits), input.nChannels)).Detach();
        return S_OK;
    });
}

HRESULT IZAudioImpl::AudioSplitStringSet(const char16_t* split) {
    return ComCall([&] { return AudioSplitBitsSet(ParseTrackSplit(ToUtf8(split))); });
}

HRESULT IZAudioImpl::AudioSplitBitsSet(uint32_t bits) {
    return WithAllHeard([=](TrackList& list) {
        list.SetSplit(bits);
        return S_OK;
    });
}

HRESULT IZAudioImpl::AudioTracksSetCount(int32_t tracks) {
    return WithAllHeard([=](TrackList& list) { return list.SetLeastCount(tracks); });
}

HRESULT IZAudioImpl::AudioTracksGetCount(int32_t* tracks) {
    if (!tracks) return E_POINTER;
    return WithOwnTracks([&](TrackList& list) {
        *tracks = int32_t(list.All().size());
        return S_OK;
    });
}

HRESULT IZAudioImpl::AudioTrackGetByIndex(int32_t number, BSTR* description, IZAudioTrack** track) {
    // Cleared first, so that a failed call leaves no stale pointer with the client.
    if (description) *description = nullptr;
    if (track) *track = nullptr;
    return WithOwnTracks([&](TrackList& list) {
        const TrackList::Track found = list.FindNumber(number);
        // ApplyDefaultTracks counts upwards until it gets this error.
        if (!found) return Z_E_INDEX;
        if (description) *description = BStr(found->description).Detach();
        if (!track) return E_POINTER;
        *track = HandleOf(Tracks(), found);
        return S_OK;
    });
}

HRESULT IZAudioImpl::AudioChannelsPerTrackSet(int32_t channels) {
    return WithAllHeard([=](TrackList& list) { return list.SetChannelsPerTrack(channels); });
}

HRESULT IZAudioImpl::AudioChannelsPerTrackGet(int32_t* channels) {
    return WithOwnTracks([&](TrackList& list) {
        if (channels) *channels = list.ChannelsPerTrack();
        return S_OK;
    });
}

HRESULT IZAudioImpl::AudioTrackAdd(int32_t sourceTrack, const char16_t* channels, const char16_t* description,
                                   IZAudioTrack** track) {
    if (track) *track = nullptr;
    return WithOwnTracks([&](TrackList& list) NO_THREAD_SAFETY_ANALYSIS {    // as in WithAllHeard
        TrackList::Track added;                                              // the last one is ours
        const auto add = [&](TrackList& tracks) {
            return tracks.Add(sourceTrack, ParseIntList(ToUtf8(channels)), ToUtf8(description), &added);
        };
        Tracks()->ForFading([&](TrackList& copy, PropertyTree*) { add(copy); });
        const HRESULT hr = add(list);
        if (SUCCEEDED(hr) && track) *track = HandleOf(Tracks(), added);
        return hr;
    });
}

HRESULT IZAudioImpl::AudioTrackRemove(IZAudioTrack* track) {
    return WithTrackHeard(track, [](TrackList& list, int32_t number) { return list.Remove(number); });
}

// ---- IZAudio_I ----

HRESULT IZAudioImpl::TrackModeSet_I(IZAudioTrack* track, eZAudioTrackMode mode, int32_t addToTrack, double addGain) {
    return WithOwnTracks([&](TrackList& list) { return list.TrackModeSet_I(track, mode, addToTrack, addGain); });
}

HRESULT IZAudioImpl::TrackChannelsSet_I(IZAudioTrack* track, int32_t outputChannels) {
    return WithTrackHeard(track,
                          [=](TrackList& list, int32_t number) { return list.SetChannels(number, outputChannels); });
}

HRESULT IZAudioImpl::TrackOrderSet_I(IZAudioTrack* track, int32_t order) {
    return WithTrackHeard(track, [=](TrackList& list, int32_t number) { return list.SetOrder(number, order); });
}

HRESULT IZAudioImpl::TrackOrderGet_I(IZAudioTrack* track, int32_t* order) {
    return WithOwnTracks([&](TrackList& list) { return list.TrackOrderGet_I(track, order); });
}

HRESULT IZAudioImpl::TracksGainSet_I(int32_t track, int32_t channel, double gain, double ramp) {
    // Refused before anything is set, so neither our tracks nor a copy has half of the change.
    if (channel >= kMaxAudioChannels) return Z_E_INDEX;
    return WithAllHeard([=](TrackList& list) {
        list.SetGains(track, channel, gain, ramp);
        return S_OK;
    });
}

HRESULT IZAudioImpl::TracksMuteSet_I(int32_t track, int32_t channel, int32_t mute, double ramp) {
    if (channel >= kMaxAudioChannels) return Z_E_INDEX;
    return WithAllHeard([=](TrackList& list) {
        list.SetMutes(track, channel, mute != 0, ramp);
        return S_OK;
    });
}

HRESULT IZAudioImpl::NumberedModeSet_I(int32_t track, eZAudioTrackMode mode, int32_t addToTrack, double addGain) {
    return WithAllHeard([&](TrackList& list) {
        for (const TrackList::Track& named : list.Expect(track)) list.SetMode(*named, mode, addToTrack, addGain);
        return S_OK;
    });
}

// ---- For the object ----

void IZAudioImpl::InitAudio(PropertyTree& tree) {
    AudioProcessors::DeclareOptions(tree);
    // Audio_Process follows this pointer without a check, so this must have run before the first
    // frame.
    tree_ = &tree;
}

// A stored value that is refused leaves the object as it would be without it.
void IZAudioImpl::ApplyDefaultTracks(PropertyTree& tree) {
    using namespace audio_options;
    const XMLParse::XMLNodePtr options = tree.FindPropsNode("object");
    // The count comes first, as the loop below reaches only tracks that exist by then.
    AudioTracksSetCount(ReadOption(options, kDefaultTracks));
    // A forced layout wins: with "channels_per_track" at 2 and "default_channels" at 6, the 6
    // isn't even read. Without a forced one, the tracks stay as they are split and each just gets
    // its number of output channels. Values below 1 count as not set.
    if (const int32_t forced = ReadOption(options, kChannelsPerTrack); forced >= 1) {
        AudioChannelsPerTrackSet(forced);
    } else if (const int32_t channels = ReadOption(options, kDefaultChannels); channels >= 1) {
        ComPtr<IZAudioTrack> track;
        for (int32_t number = 0; SUCCEEDED(AudioTrackGetByIndex(number, nullptr, track.Put())); ++number)
            track->TrackChannelsSet(channels);
    }
}

HRESULT IZAudioImpl::SetInputProps(const Z_AUD_PROPS& input) {
    return WithOwnTracks([&](TrackList& list) { return list.SetInputProps(input); });
}

void IZAudioImpl::ResetAudioState() {
    LeaveItem();
    WithOwnTracks([](TrackList& list) {
        for (const TrackList::Track& track : list.All()) track->ResetProcessing();
        return S_OK;
    });
}

std::shared_ptr<const KeptTracks> IZAudioImpl::KeepTracks() {
    std::shared_ptr<const KeptTracks> kept;
    WithOwnTracks([&](TrackList& list) {
        kept = list.Keep();
        return S_OK;
    });
    return kept;
}

void IZAudioImpl::RestoreTracks(const KeptTracks& kept) {
    WithOwnTracks([&](TrackList& list) {
        list.Restore(kept);
        return S_OK;
    });
}

void IZAudioImpl::SaveAudioSettings(const XMLParse::XMLNodePtr& document, const KeptTracks& kept) {
    AudioSettingsToNode(GetNode(document, "audio", true), kept.copy.Save());
}

void IZAudioImpl::SaveAudioSettings(const XMLParse::XMLNodePtr& document) {
    AudioSettings settings;
    WithOwnTracks([&](TrackList& list) {
        // Only the copy of the settings is made under the lock; the document is written after it,
        // so that frames needn't wait for that.
        settings = list.Save();
        return S_OK;
    });
    AudioSettingsToNode(GetNode(document, "audio", true), settings);
}

void IZAudioImpl::LoadAudioSettings(const XMLParse::XMLNodePtr& document) {
    const XMLParse::XMLNodePtr node = GetNode(document, "audio");
    if (!node) return;
    AudioSettings settings = AudioSettingsFromNode(node);
    WithOwnTracks([&](TrackList& list) {
        // Moving is fine here although WithOwnTracks may loop: body runs only in its last pass.
        list.Load(std::move(settings));
        return S_OK;
    });
}

// ---- A frame ----

HRESULT IZAudioImpl::Audio_Process(ComPtr<IZFFrame_I>* frame, bool silent) {
    Z_TIME time{};
    Z_AV_PROPS props{};
    int32_t bytes = 0;
    uint8_t* sound = nullptr;
    if (HRESULT hr = (*frame)->FrameAllGet_I(&time, &props, &bytes, &sound, nullptr, nullptr); FAILED(hr)) return hr;
    const Z_AUD_PROPS& format = props.audProps;

    std::vector<Heard> heard = ReadHeard(frame->Get());
    // If the mark names us, our tracks have already shaped this sound. The frame's format is then
    // that of the mix, while the tracks must keep the one they took: for a file with 6 channels
    // mixed in 2, `format` says 2 and the mark says 6. With the 2, the track layout would change
    // for the length of the mix.
    const auto own = std::ranges::find(heard, this, &Heard::object);
    const bool isHeard = own != heard.end();
    const Z_AUD_PROPS input = isHeard ? own->input : format;
    // Our entry is used up by this pass; those of other objects stay for them. `input` and
    // `isHeard` were copied before, as the erase ends the use of `own`.
    if (isHeard) heard.erase(own);

    ComPtr<IZFFrame> clone;
    HRESULT hr = WithOwnTracks([&](TrackList& list) NO_THREAD_SAFETY_ANALYSIS {    // it holds the lock of these tracks
        list.SetInputProps(input);
        // Cleared after the input is set: a layout that changed up to here is part of this frame,
        // and only a later change makes HasNewGains true.
        list.hasNewLayout = false;
        // A frame without our mark didn't come through KeepHeardTracks for a mix, so the track
        // lists that it kept for fading sources can go.
        if (!isHeard) Tracks()->leaving.clear();
        if (bytes <= kTooFewBytes || !sound || !AudioPropsIsValid(&format)) return S_FALSE;
        // The clone shares everything but the sound with the frame that came. WriteSound gives it
        // samples of its own, while `sound` still points into the old frame, which stays
        // unchanged.
        if (HRESULT made = CloneFrame(frame->Get(), clone.Put(), eZFC_Reference & ~eZFC_Audio); FAILED(made))
            return made;
        const auto samples = int32_t(AudioPropsBytesToSamples(&format, bytes));
        const ChannelSides sides = format.nChannels > 2 ? ReadSides(clone.As<IZFrame>().Get()) : ChannelSides();
        // Must live until WriteSound is done, because the planes from FollowMixed lie in it.
        TrackAudioBuffer buffer;
        const TrackMix mix = isHeard ? FollowMixed(list, format, sound, bytes, silent, &buffer)
                                     : MixTracks(list, format, sound, bytes, sides, silent);
        // A heard frame gets the mark back without our entry. Otherwise the old sides are cleared
        // once the tracks have rearranged more than two channels, since they describe channels of
        // the input.
        if (isHeard)
            WriteHeard(heard, clone.As<IZFFrame_I>().Get());
        else if (format.nChannels > 2 && !list.KeepsChannels())
            WriteSides({}, clone.As<IZFrame>().Get());
        // The effects work on the separate planes, so they come before WriteSound interleaves
        // them.
        processors_.Get(*tree_).AudioProcessorsRun(mix.format, mix.planes.data(), size_t(samples));
        return WriteSound(clone.Get(), mix, samples);
    });
    // S_FALSE for a frame without usable sound passes both checks, and the frame itself goes on.
    // The loudness is read with the channel count of the frame that came, not with that of the
    // mix.
    if (hr == S_OK) hr = WriteLevels(clone.Get(), LoudnessSummaryGet(props.ancData.audOriginal, format.nChannels));
    if (hr == S_OK) *frame = clone.As<IZFFrame_I>();
    return hr;
}

void IZAudioImpl::KeepHeardTracks(const void* leaving, ComPtr<IZFFrame_I>* frame) {
    Z_AV_PROPS props{};
    int32_t bytes = 0;
    uint8_t* sound = nullptr;
    if (!*frame || FAILED((*frame)->FrameAllGet_I(nullptr, &props, &bytes, &sound, nullptr, nullptr))) return;
    std::vector<Heard> heard = ReadHeard(frame->Get());
    // Already marked: a second run would put the tracks' gains on the sound twice.
    if (std::ranges::find(heard, this, &Heard::object) != heard.end()) return;
    const Z_AUD_PROPS& format = props.audProps;
    heard.push_back({this, format});

    WithOwnTracks([&](TrackList& list) NO_THREAD_SAFETY_ANALYSIS {    // as above
        // If all channels are treated alike, the result is the same before and after the sum: -6
        // dB on each source equals -6 dB on the mix. The frame stays unmarked, and Audio_Process
        // does the work on the mix.
        if (list.TreatsChannelsAlike()) return S_FALSE;
        const bool hasSound = bytes > kTooFewBytes && sound && AudioPropsIsValid(&format);
        ComPtr<IZFFrame> clone;
        // This clone keeps the sound, as a frame without any usable one is marked too.
        if (HRESULT hr = CloneFrame(frame->Get(), clone.Put(), eZFC_Reference); FAILED(hr)) return hr;
        if (hasSound) {
            TrackList once;
            std::vector<SharedTracks::Leaving>& all = Tracks()->leaving;
            // A source that fades out has a track list of its own, which stays from frame to frame
            // so that its ramps go on. Without a source, `once` is copied anew for each frame: our
            // real tracks must not advance here, because Audio_Process moves them on for the same
            // frame. Null is not entered in `leaving`, so it is not found and `once` is always
            // filled.
            auto found = std::ranges::find(all, leaving, &SharedTracks::Leaving::source);
            const bool isNew = found == all.end();
            // The insert may move the entries, so `found` is taken from its result.
            if (leaving && isNew) found = all.insert(found, {leaving, {}});
            TrackList& own = leaving ? found->list : once;
            if (isNew) own.CopyFrom(list);
            own.SetInputProps(format, leaving != nullptr);
            const ChannelSides sides = format.nChannels > 2 ? ReadSides(clone.As<IZFrame>().Get()) : ChannelSides();
            const TrackMix mix = MixTracks(own, format, sound, bytes, sides, false);
            if (format.nChannels > 2 && !own.KeepsChannels()) WriteSides({}, clone.As<IZFrame>().Get());
            const auto samples = int32_t(AudioPropsBytesToSamples(&format, bytes));
            // On failure *frame is still the one that came, without a mark, and Audio_Process will
            // treat it like any other.
            if (HRESULT hr = WriteSound(clone.Get(), mix, samples); FAILED(hr)) return hr;
        }
        *frame = clone.As<IZFFrame_I>();
        // Only the clone is marked, so whoever else holds the frame that came sees no change.
        WriteHeard(heard, frame->Get());
        return S_OK;
    });
}

void IZAudioImpl::Audio_Rewind() {
    WithOwnTracks([this](TrackList& list) {
        for (const TrackList::Track& track : list.All()) track->RewindRamps();
        // Effects that no frame has needed yet have nothing to take back and aren't made for this.
        if (AudioProcessors* processors = processors_.Made()) processors->Rewind();
        return S_OK;
    });
}

void IZAudioImpl::EndShortRamps() {
    WithOwnTracks([](TrackList& list) {
        for (const TrackList::Track& track : list.All()) track->EndShortRamps();
        return S_OK;
    });
}

bool IZAudioImpl::TreatsChannelsAlike() {
    // WithOwnTracks hands back only an HRESULT, so S_OK stands for yes and S_FALSE for no.
    return WithOwnTracks([](TrackList& list) { return list.TreatsChannelsAlike() ? S_OK : S_FALSE; }) == S_OK;
}

bool IZAudioImpl::HasNewGains() {
    return WithOwnTracks([](TrackList& list) {
               return list.hasNewLayout || std::ranges::any_of(list.All(), &AudioTrack::HasNewGains) ? S_OK : S_FALSE;
           }) == S_OK;
}

}    // namespace nolvaret
