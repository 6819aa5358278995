/*
 * Keeps audio tracks in step with the input's split and decides where their channels lie in the
 * output. known_ also holds tracks that the input lacks at the moment; tracks_ is the part that is
 * there, picked by SelectTracks() in the same order. A new input or split goes through
 * UpdateTracks(), which makes missing tracks, wires them to input channels, numbers the virtual
 * ones and lays out the output. Clients count positions in tracks_, while addToTrack is an index
 * into known_, so Translate() converts between them.
 */
#include "audio/TrackList.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "audio/TrackSplit.h"

namespace nolvaret {
namespace {

// `counts`: the channels of each input track. A virtual one takes them from another, or from the whole input.
void Wire(AudioTrack& track, const std::vector<int>& counts) {
    // With counts of {2, 6, 2}, source 1 gets 6 channels from channel 2 on, and source -1 all 10
    // from channel 0. A source behind the end gets none.
    const int32_t source = track.isVirtual ? track.sourceTrack : track.number;
    if (source >= std::ssize(counts)) return track.SetInputChannels(0, 0);
    const auto from = counts.begin() + std::max(source, 0), to = source < 0 ? counts.end() : from + 1;
    track.SetInputChannels(std::accumulate(counts.begin(), from, 0), std::accumulate(from, to, 0),
                           track.virtualChannels);
}

// Where in `to` the track stands that has that place in `from`; -1 if it has gone. A free place stays as it is.
int32_t Translate(int32_t place, const std::vector<TrackList::Track>& from, const std::vector<TrackList::Track>& to) {
    // The cast makes a negative place a huge one, so -1 stays -1. From {A, B, C} to {C, A}, place
    // 2 becomes 0, 1 becomes -1, and 5 stays 5.
    if (size_t(place) >= from.size()) return place;
    const auto found = std::ranges::find(to, from[size_t(place)]);
    return found == to.end() ? -1 : int32_t(found - to.begin());
}

}    // namespace

TrackList::Track TrackList::FindNumber(int32_t number) const {
    const auto found = std::ranges::find_if(tracks_, [=](const Track& track) { return track->number == number; });
    return found == tracks_.end() ? nullptr : *found;
}

// A null handle is refused, since it would match a track that has no handle.
int32_t TrackList::PositionOf(const IZAudioTrack* handle) const {
    const auto found = std::ranges::find_if(tracks_, [=](const Track& track) { return track->handle.Get() == handle; });
    return !handle || found == tracks_.end() ? -1 : int32_t(found - tracks_.begin());
}

int32_t TrackList::NumberOf(const IZAudioTrack* handle) const {
    const int32_t position = PositionOf(handle);
    return position < 0 ? -1 : tracks_[size_t(position)]->number;
}

// An exclusive track without input channels doesn't count, or it would silence the others with
// nothing to play itself.
bool TrackList::HasExclusive() const {
    return std::ranges::any_of(
        tracks_, [](const Track& track) { return track->IsExclusive() && track->GetInputChannelCount() > 0; });
}

// The pointer doesn't own the track, so it must not outlive the track's stay in the list.
AudioTrack* TrackList::TargetOf(const AudioTrack& track) const {
    if (!track.IsAdded() || size_t(track.addToTrack) >= known_.size()) return nullptr;
    const Track& target = known_[size_t(track.addToTrack)];
    return IsThere(target) ? target.get() : nullptr;
}

// Tracks go or move. Those that are added to another one stay with it.
template <class Change>
void TrackList::ChangeKnown(Change change) {
    // An index has to follow each move: if C is added to B in {A, B, C} and A goes, C's addToTrack
    // changes from 1 to 0; if B goes, it becomes -1. Laying out the output is left to the caller.
    const std::vector<Track> before = known_;
    change();
    for (const Track& track : known_) track->addToTrack = Translate(track->addToTrack, before, known_);
    SelectTracks();
}

template <class Test>
void TrackList::DropIf(Test goes) {
    // All are marked before any is erased, so the test still sees the whole list. KeptTracks may
    // hold a dropped track on, and Restore() goes by isAttached.
    for (const Track& track : known_) {
        if (!goes(*track)) continue;
        track->isAttached = false;
        track->handle = nullptr;
    }
    ChangeKnown([this] { std::erase_if(known_, [](const Track& track) { return !track->isAttached; }); });
}

void TrackList::SelectTracks() {
    tracks_.clear();
    std::ranges::copy_if(known_, std::back_inserter(tracks_), [this](const Track& track) { return IsThere(track); });
}

// As clients count them. Those that the input lacks follow the others.
std::vector<TrackList::Track> TrackList::ByPosition() const {
    std::vector<Track> all = known_;
    std::stable_partition(all.begin(), all.end(), [this](const Track& track) { return IsThere(track); });
    return all;
}

// ---- The input and its split ----

HRESULT TrackList::SetInputProps(const Z_AUD_PROPS& input, bool goesOn) {
    // With a split set by the client, that of the input doesn't matter. The new properties are
    // stored even when S_FALSE comes back.
    const bool isSame =
        input.nChannels == input_.nChannels && (splitOverride_ || input.nTrackSplitBits == input_.nTrackSplitBits);
    input_ = input;
    if (isSame) return S_FALSE;
    UpdateTracks(goesOn);
    return S_OK;
}

void TrackList::SetSplit(uint32_t bits) {
    splitOverride_ = bits;
    UpdateAsked();
}

HRESULT TrackList::SetLeastCount(int32_t tracks) {
    if (tracks > kMaxAudioTracks) return E_INVALIDARG;
    leastCount_ = std::max(tracks, 0);
    UpdateAsked();
    return S_OK;
}

HRESULT TrackList::SetChannelsPerTrack(int32_t channels) {
    const auto heard = std::ranges::count_if(
        tracks_, [](const Track& track) { return !track->IsDisabled() && track->GetInputChannelCount() > 0; });
    // In 64 bits, so that a huge number is refused and can't overflow. 0 keeps the present
    // setting; a negative number ends it, since only 1 or more counts as fixed.
    if (std::max<int64_t>(heard, 1) * channels > kMaxAudioChannels) return AUDIO_E_TOO_MANY_TRACKS;
    if (channels != 0) channelsPerTrack_ = channels;
    for (const Track& track : known_) track->SetOutputChannels(channelsPerTrack_);
    LayoutOutputChannels();
    return S_OK;
}

// What the client takes away is gone. What the input lacks comes back as it was, or muted sound would be heard.
void TrackList::UpdateAsked() {
    // From 4 input tracks to 2, tracks 2 and 3 are dropped. Known ones from 4 on weren't there
    // before either, and stay.
    const int32_t before = inputTracks_;
    UpdateTracks();
    DropIf([&](const AudioTrack& track) {
        return !track.isVirtual && track.number >= inputTracks_ && track.number < before;
    });
}

std::vector<int> TrackList::CountChannels() const {
    return SplitBitsToCounts(splitOverride_ ? splitOverride_ : uint32_t(input_.nTrackSplitBits), input_.nChannels);
}

TrackSettings TrackList::NewTrack() const {
    TrackSettings settings;
    // Copies only the levels, so a track that comes later starts with what was set for all.
    static_cast<TrackLevels&>(settings) = forAll_;
    settings.outputChannels = channelsPerTrack_;
    return settings;
}

void TrackList::MakeInputTracks(int32_t count) {
    // With 0 and 1 present, 3 known and a count of 5, only 2 and 4 are made; 3 keeps its settings.
    int32_t highest = -1;
    for (const Track& track : tracks_)
        if (!track->isVirtual && track->number < count) highest = std::max(highest, track->number);
    for (int32_t number = highest + 1; number < count; ++number) {
        auto isIt = [=](const Track& track) { return !track->isVirtual && track->number == number; };
        if (std::ranges::any_of(known_, isIt)) continue;
        TrackSettings settings = NewTrack();
        settings.number = number;
        settings.description = "Track " + std::to_string(number);
        known_.push_back(std::make_shared<AudioTrack>(std::move(settings)));
    }
}

void TrackList::UpdateTracks(bool goesOn) {
    const std::vector<int> counts = CountChannels();
    // A least count of 4 with two tracks in the split gives tracks 2 and 3 as well, which Wire()
    // leaves without channels.
    const int32_t wanted = std::max(leastCount_, int32_t(counts.size()));
    MakeInputTracks(wanted);
    const int32_t before = std::exchange(inputTracks_, wanted);
    SelectTracks();
    for (const Track& track : tracks_) {
        Wire(*track, counts);
        if (!goesOn && !track->isVirtual && track->number >= before) track->EndRamps();
    }
    NumberVirtualTracks();
    LayoutOutputChannels();
}

// They move along when the number of input tracks changes.
void TrackList::NumberVirtualTracks() {
    // All move by the same distance, so gaps remain: virtual tracks 3 and 5 become 6 and 8 behind
    // six input tracks. The sum is done in 64 bits because it could overflow.
    int32_t lowest = INT32_MAX;
    for (const Track& track : tracks_)
        if (track->isVirtual) lowest = std::min(lowest, track->number);
    for (const Track& track : tracks_)
        if (track->isVirtual)
            track->number = int32_t(std::min<int64_t>(int64_t(track->number) - lowest + inputTracks_, INT32_MAX));
}

bool TrackList::KeepsChannels() const {
    return std::ranges::all_of(known_, [](const Track& track) {
        return track->mode == eZAT_Enabled && !track->isVirtual && track->outputChannels < 1 &&
               std::ranges::is_sorted(track->order);
    });
}

bool TrackList::TreatsChannelsAlike() const {
    // Each gain and mute is compared with the first place of the first track. Without tracks,
    // known_.front() isn't reached and the answer is true.
    return KeepsChannels() && std::ranges::all_of(known_, [&](const Track& track) {
               const AudioTrack& first = *known_.front();
               return std::ranges::count(track->gainsDb, first.gainsDb[0]) == std::ssize(track->gainsDb) &&
                      std::ranges::count(track->mutes, first.mutes[0]) == std::ssize(track->mutes) &&
                      track->HasSameGains(first);
           });
}

// What finds no room is left out until there is some.
void TrackList::LayoutOutputChannels() {
    // Channels are handed out in the order of tracks_: a stereo track, a disabled one and another
    // stereo one start at 0, -1 and 2. One that doesn't fit is passed over, and a smaller one
    // behind it may still get in.
    hasNewLayout = true;
    const bool hasExclusive = HasExclusive();
    outputChannels_ = 0;
    for (const Track& track : tracks_) {
        const int32_t channels = track->GetOutputChannels();
        const bool isWanted = hasExclusive ? track->IsExclusive() : !track->IsDisabled();
        const bool isHeard = isWanted && outputChannels_ + channels <= kMaxAudioChannels;
        track->firstOutput = isHeard ? outputChannels_ : -1;
        if (isHeard) outputChannels_ += channels;
    }
}

// ---- Single tracks ----

HRESULT TrackList::Add(int32_t source, std::vector<int> channels, std::string description, Track* added) {
    // A negative source means the whole input. A virtual track can't be a source, so Wire() has no
    // chain to follow.
    if (source >= 0) {
        const Track from = FindNumber(source);
        if (!from) return Z_E_INDEX;
        if (from->isVirtual) return E_INVALIDARG;
    }
    if (!channels.empty() && outputChannels_ + std::ssize(channels) > kMaxAudioChannels) return AUDIO_E_NO_ROOM;

    TrackSettings settings = NewTrack();
    settings.number = 0;
    while (FindNumber(settings.number)) ++settings.number;
    settings.description = std::move(description);
    // Disabled, so that it isn't heard until a mode is set.
    settings.mode = eZAT_Disabled;
    settings.isVirtual = true;
    settings.sourceTrack = source;
    settings.virtualChannels = std::move(channels);
    const Track track = std::make_shared<AudioTrack>(std::move(settings));
    Wire(*track, CountChannels());
    known_.push_back(track);
    SelectTracks();
    LayoutOutputChannels();
    *added = track;
    return S_OK;
}

HRESULT TrackList::Remove(int32_t number) {
    // This pointer keeps the track alive while DropIf() compares addresses. Other virtual tracks
    // keep their numbers until the next UpdateTracks().
    const Track removed = FindNumber(number);
    if (!removed) return Z_E_NO_ENTRY;
    if (!removed->isVirtual) return AUDIO_E_NOT_VIRTUAL;
    DropIf([&](const AudioTrack& track) { return &track == removed.get(); });
    LayoutOutputChannels();
    return S_OK;
}

HRESULT TrackList::TrackModeSet_I(const IZAudioTrack* handle, eZAudioTrackMode mode, int32_t addToTrack,
                                  double addGainDb) {
    const int32_t position = PositionOf(handle);
    if (position < 0) return AUDIO_E_NO_ROOM;
    SetMode(*tracks_[size_t(position)], mode, addToTrack, addGainDb);
    return S_OK;
}

// Lets settings come before the input does: a track that isn't there yet is put into known_, but
// not into tracks_. A negative number means all known tracks.
std::vector<TrackList::Track> TrackList::Expect(int32_t number) {
    if (number < 0) return known_;
    if (const Track there = FindNumber(number)) return {there};
    if (number >= kMaxAudioTracks) return {};
    MakeInputTracks(number + 1);    // with those before it, or the output's order would change
    std::vector<Track> expected;
    std::ranges::copy_if(known_, std::back_inserter(expected),
                         [=](const Track& track) { return !track->isVirtual && track->number == number; });
    return expected;
}

void TrackList::SetMode(AudioTrack& track, eZAudioTrackMode mode, int32_t addToTrack, double addGainDb) {
    track.mode = mode;
    // Only one track may be exclusive; another one goes back to enabled, even if the input lacks
    // it.
    for (const Track& other : known_)
        if (track.IsExclusive() && other->IsExclusive() && other.get() != &track) other->mode = eZAT_Enabled;
    if (track.IsAdded()) {
        // The client counts as ByPosition() does, and the index into known_ is stored.
        // GetAddToTrack() goes the other way.
        track.addToTrack = Translate(addToTrack, ByPosition(), known_);
        track.addGainDb = addGainDb;
    }
    LayoutOutputChannels();
}

int32_t TrackList::GetAddToTrack(const AudioTrack& track) const {
    return Translate(track.addToTrack, known_, ByPosition());
}

HRESULT TrackList::SetChannels(int32_t number, int32_t outputChannels) {
    if (channelsPerTrack_ >= 1) return AUDIO_E_CHANNELS_FIXED;
    const Track found = FindNumber(number);
    if (!found) return Z_E_NO_ENTRY;
    AudioTrack& track = *found;
    const int32_t channels = outputChannels >= 1 ? outputChannels : track.GetInputChannelCount();
    // The first test also keeps a huge count out of the sum, which could overflow.
    if (channels > kMaxAudioChannels || outputChannels_ + channels - track.GetOutputChannels() > kMaxAudioChannels)
        return AUDIO_E_NO_ROOM;
    // The given value, not `channels`: below 1 the track goes on following its input.
    track.SetOutputChannels(outputChannels);
    LayoutOutputChannels();
    return S_OK;
}

// The track lands in front of the one that has that position now, so never behind the last.
HRESULT TrackList::SetOrder(int32_t number, int32_t order) {
    const auto found = std::ranges::find(tracks_, FindNumber(number));
    if (found == tracks_.end()) return Z_E_NO_ENTRY;
    const auto position = int32_t(found - tracks_.begin());
    order = std::clamp(order, 0, int32_t(tracks_.size()) - 1);
    // In {A, B, C, D}, A with order 2 gives {B, A, C, D}, and D with order 1 gives {A, D, B, C}.
    // With an order one above its position, a track already stands where it should.
    if (order == position || order == position + 1) return S_FALSE;
    ChangeKnown([&] {
        // known_ may have absent tracks in between, so both places are looked up there. tracks_
        // still has the old order here; ChangeKnown() renews it afterwards.
        const auto from = std::ranges::find(known_, tracks_[size_t(position)]);
        const auto before = std::ranges::find(known_, tracks_[size_t(order)]);
        if (order < position)
            std::rotate(before, from, from + 1);
        else
            std::rotate(from, from + 1, before);
    });
    LayoutOutputChannels();
    return S_OK;
}

HRESULT TrackList::TrackOrderGet_I(const IZAudioTrack* handle, int32_t* order) const {
    if (!order) return E_POINTER;
    const int32_t position = PositionOf(handle);
    if (position < 0) return Z_E_NO_ENTRY;
    *order = position;
    return S_OK;
}

// ---- All at once ----

void TrackList::SetGains(int32_t number, int32_t channel, double db, double seconds) {
    const std::vector<Track> tracks = Expect(number);
    ForPlaces(channel, [&](size_t place) {
        // Remembered for later tracks too, which get it from NewTrack().
        if (number < 0) forAll_.gainsDb[place] = LimitDecibels(db);
        for (const Track& track : tracks) track->SetGain(place, db, seconds);
    });
}

void TrackList::SetMutes(int32_t number, int32_t channel, bool mute, double seconds) {
    const std::vector<Track> tracks = Expect(number);
    ForPlaces(channel, [&](size_t place) {
        if (number < 0) forAll_.mutes[place] = mute;
        for (const Track& track : tracks) track->SetMute(place, mute, seconds);
    });
}

void TrackList::CopyFrom(const TrackList& other) {
    // Marks the present tracks as detached, which the assignment wouldn't do. `other` must
    // therefore be a different list.
    Clear();
    std::vector<Track> copies;
    for (const Track& track : other.known_) copies.push_back(track->Copy());
    *this = other;
    // The assignment brought the other list's own tracks along. The copies stand in the same
    // order, so addToTrack still fits.
    known_ = std::move(copies);
    SelectTracks();
}

std::shared_ptr<const KeptTracks> TrackList::Keep() const {
    // All three parts go by the same index: the copy has the settings, the others the very tracks
    // and handles, so that Restore() can bring back the same objects.
    const auto kept = std::make_shared<KeptTracks>();
    kept->copy.CopyFrom(*this);
    kept->originals = known_;
    for (const Track& track : known_) kept->handles.push_back(track->handle);
    return kept;
}

void TrackList::Restore(const KeptTracks& kept) {
    DropIf([&](const AudioTrack& track) {
        return std::ranges::find(kept.originals, &track, &Track::get) == kept.originals.end();
    });
    std::vector<Track> tracks;
    for (size_t i = 0; i < kept.originals.size(); ++i) {
        const Track &track = kept.originals[i], &copy = kept.copy.known_[i];
        // Attached, but not in this list: the track is now in another one, so a fresh copy takes
        // its place here and `kept` can be restored again.
        const bool isOfAnother = track->isAttached && std::ranges::find(known_, track) == known_.end();
        tracks.push_back(isOfAnother ? copy->Copy() : track);
        if (isOfAnother) continue;
        track->ComeBackTo(*copy);
        track->isAttached = true;
        if (!track->handle) track->handle = kept.handles[i];
    }
    *this = kept.copy;
    // The assignment also brought the tracks of the kept copy; the restored ones replace them.
    known_ = std::move(tracks);
    SelectTracks();
}

AudioSettings TrackList::Save() const {
    AudioSettings settings{input_, channelsPerTrack_, splitOverride_, forAll_, {}};
    for (const Track& track : known_) {
        settings.tracks.push_back(*track);
        if (channelsPerTrack_ >= 1) settings.tracks.back().outputChannels = 0;    // it has none of its own
    }
    return settings;
}

void TrackList::Load(AudioSettings settings) {
    Clear();
    input_ = settings.input;
    // A saved 0 leaves the present value alone, here and for the split.
    if (settings.channelsPerTrack != 0) channelsPerTrack_ = settings.channelsPerTrack;
    if (settings.ownSplit != 0) splitOverride_ = settings.ownSplit;
    forAll_ = settings.forAll;
    for (TrackSettings& track : settings.tracks) {
        if (channelsPerTrack_ >= 1) track.outputChannels = channelsPerTrack_;
        known_.push_back(std::make_shared<AudioTrack>(std::move(track)));
    }
    // MakeInputTracks() looks here for the highest number: with 0 to 2 loaded and four tracks in
    // the input, it makes only 3.
    tracks_ = known_;
    UpdateTracks();
}

void TrackList::Clear() {
    // Only the tracks go; the input, the split and the levels for all stay.
    DropIf([](const AudioTrack&) { return true; });
}

}    // namespace nolvaret
