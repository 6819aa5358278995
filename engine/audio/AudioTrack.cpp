/*
 * Keeps one track's channels, its gain ramps and its work on each frame. order remembers the turn
 * of all channels, places_ only those that exist now. gainsDb and mutes hold what is wanted,
 * gains_ the factors on their way there, and StartRamp leads from one to the other. Each frame
 * notes the gains before it moves them, so that RewindRamps can bring them back if the frame comes
 * again.
 */
#include "audio/AudioTrack.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace nolvaret {

// What IsGain refuses counts as 0 dB and so leaves the sound as it is.
double LimitDecibels(double db) { return IsGain(db) ? std::clamp(db, -1000.0, 200.0) : 0; }

// 20 dB give a factor of 10, -20 dB give 0.1.
double DecibelsToGain(double db) { return std::pow(10, LimitDecibels(db) / 20); }

AudioTrack::AudioTrack(TrackSettings settings) : TrackSettings(std::move(settings)) {
    // Settings from a document may hold any order; this cleans it and fills places_.
    SetOutputChannels(outputChannels);
    for (size_t place = 0; place < gainsDb.size(); ++place) {
        gainsDb[place] = LimitDecibels(gainsDb[place]);
        // No time, so a new track starts at its gain and doesn't fade in.
        StartRamp(place, 0);
    }
}

std::shared_ptr<AudioTrack> AudioTrack::Copy() const {
    auto copy = std::make_shared<AudioTrack>(TrackSettings(*this));
    // The constructor has jumped to the end of all ramps; this brings back those that are still
    // running.
    copy->ComeBackTo(*this);
    return copy;
}

void AudioTrack::ComeBackTo(const AudioTrack& copy) {
    TrackSettings::operator=(copy);
    firstOutput = copy.firstOutput;
    places_ = copy.places_;
    sampleRate_ = copy.sampleRate_;
    gains_.Edit() = *copy.gains_;
    // The noted gains belong to the state before the return; until the next frame there is nothing
    // to rewind to.
    gainsBefore_.reset();
}

// ---- Channels ----

void AudioTrack::SetInputChannels(int first, int count, std::span<const int> offsets) {
    inputs.clear();
    // Added in 64 bits, since a large offset could overflow an int.
    for (int offset : offsets) inputs.push_back(int(std::min<int64_t>(int64_t(first) + offset, INT32_MAX)));
    for (int i = 0; offsets.empty() && i < count; ++i) inputs.push_back(first + i);
    // Without a count of its own the track has as many outputs as inputs, so the places must be
    // worked out again.
    if (outputChannels < 1) SetOutputChannels(0);
}

void AudioTrack::SetOutputChannels(int32_t count) {
    // An order of 3, 1, 0 with a count of 2 stays as it is, and places_ becomes 1, 0. With a count
    // of 4 the order becomes 3, 1, 0, 2, and channel 3 is first again.
    outputChannels = count;
    const int wanted = count >= 1 ? count : GetInputChannelCount();
    std::vector<int> kept;
    auto keep = [&](int channel) {
        const bool isChannel = channel >= 0 && channel < std::max(wanted, kMaxAudioChannels);
        if (isChannel && std::ranges::find(kept, channel) == kept.end()) kept.push_back(channel);
    };
    for (int channel : order) keep(channel);
    for (int channel = 0; channel < wanted; ++channel) keep(channel);
    order = std::move(kept);
    places_.clear();
    std::ranges::copy_if(order, std::back_inserter(places_), [=](int channel) { return channel < wanted; });
}

int32_t AudioTrack::GetFirstInputChannel() const {
    return inputs.empty() ? -1 : std::min(std::ranges::min(inputs), kMaxAudioChannels);
}

int32_t AudioTrack::GetOutputChannels() const { return inputs.empty() ? 0 : int32_t(places_.size()); }

HRESULT AudioTrack::SetChannelPlace(int32_t channel, int32_t place) {
    if (channel < 0 || place < 0 || size_t(place) >= places_.size()) return E_INVALIDARG;
    // A channel that isn't there is refused before anything has changed. Once it is out, place
    // still fits, at most at the end.
    if (std::erase(places_, channel) == 0) return Z_E_INDEX;
    places_.insert(places_.begin() + place, channel);
    // Writes the new sequence into order, skipping channels that don't exist now. With two outputs
    // and an order of 3, 1, 0, moving channel 0 to place 0 gives 3, 0, 1.
    auto next = places_.begin();
    for (int& other : order)
        if (size_t(other) < places_.size()) other = *next++;    // the others keep their turn
    return S_OK;
}

HRESULT AudioTrack::GetChannelPlace(int32_t channel, int32_t* place) const {
    const auto found = std::ranges::find(places_, channel);
    if (found == places_.end()) return Z_E_INDEX;
    *place = int32_t(found - places_.begin());
    return S_OK;
}

// ---- Gains ----

void AudioTrack::SetGain(size_t place, double db, double seconds) {
    gainsDb[place] = LimitDecibels(db);
    // A muted place only remembers its gain; the ramp goes there when the mute ends.
    if (!mutes[place]) StartRamp(place, seconds);
}

bool AudioTrack::SetMute(size_t place, bool mute, double seconds) {
    // Tells the caller that nothing changed, and lets a running ramp go on with its own duration.
    if (mutes[place] == mute) return false;
    mutes[place] = mute;
    StartRamp(place, seconds);
    return true;
}

void AudioTrack::StartRamp(size_t place, double seconds) {
    const double target = mutes[place] ? 0 : DecibelsToGain(gainsDb[place]);
    // A rewind would otherwise bring back the ramp from before this change.
    gainsBefore_.reset();
    if (target == gains_->current[place] && target == gains_->target[place]) return;
    TrackGains& gains = gains_.Edit();
    if (!(seconds > 0)) gains.current[place] = target;
    // 0.1 s at 48000 Hz are 4800 steps. At least one step, so the division below holds for very
    // short times and a rate of 0.
    const double samples = seconds > 0 ? std::max(std::round(sampleRate_ * seconds), 1.0) : 1;
    gains.target[place] = target;
    gains.step[place] = (target - gains.current[place]) / samples;
}

void AudioTrack::EndRamps() {
    for (size_t place = 0; place < mutes.size(); ++place) StartRamp(place, 0);
}

void AudioTrack::EndShortRamps() {
    // The half sample absorbs rounding, so a ramp of just kShortRamp still counts. A longer ramp
    // is ended too once no more than that is left of it.
    const double samples = std::round(sampleRate_ * kShortRamp) + 0.5;
    for (size_t place = 0; place < mutes.size(); ++place)
        if (const double left = gains_->target[place] - gains_->current[place];
            left != 0 && std::abs(left) <= std::abs(gains_->step[place]) * samples)
            StartRamp(place, 0);
}

void AudioTrack::RewindRamps() {
    // The noted gains stay, so the same frame can be rewound again.
    if (gainsBefore_) gains_.Edit() = *gainsBefore_;
}

bool AudioTrack::HasSameGains(const AudioTrack& other) const {
    return std::ranges::count(gains_->current, other.gains_->current[0]) == std::ssize(gains_->current);
}

void AudioTrack::NoteGains() {
    if (!gainsBefore_) gainsBefore_ = std::make_unique<TrackGains>();    // once, and not for each frame
    *gainsBefore_ = *gains_;
}

// ---- A frame ----

void AudioTrack::ProcessTrackInput(const Z_AUD_PROPS& format, const void* interleaved, int64_t bytes,
                                   const ChannelSides& sides, bool silent) {
    // Before the gains move, as RewindRamps returns to this point.
    NoteGains();
    // Kept for ramps that start between frames, which need it to turn seconds into samples.
    sampleRate_ = format.nSamplesPerSec;
    const std::span<const int> taken = mode == eZAT_Disabled ? std::span<const int>() : inputs;
    if (FAILED(buffer_.TrackSamplesCopy(format, interleaved, bytes, taken, sides))) return;    // empty: it adds nothing
    // Before the reordering, because places_ names channels up to the output count.
    buffer_.SetChannelCount(outputChannels, true);
    buffer_.ReorderChannels(places_);
    buffer_.TrackMetersProcess(&gains_.Edit(), &levels_.Edit().input, &levels_.Edit().output, silent);
}

void AudioTrack::FollowMixed(const Z_AUD_PROPS& format, const void* interleaved, int64_t bytes, bool silent) {
    NoteGains();
    sampleRate_ = format.nSamplesPerSec;
    // -1 for each channel while the track has no place in the output; with firstOutput 4 and two
    // channels it becomes 4, 5.
    std::vector<int> left(size_t(GetOutputChannels()), -1);
    if (firstOutput >= 0) std::iota(left.begin(), left.end(), firstOutput);
    if (FAILED(buffer_.TrackSamplesCopy(format, interleaved, bytes, left))) return;
    // The levels are measured on the mixed sound without applying gains; the second call passes
    // only the gains, so that the ramps move on.
    buffer_.TrackMetersProcess(nullptr, &levels_.Edit().input, &levels_.Edit().output, silent);
    buffer_.TrackMetersProcess(&gains_.Edit(), nullptr, nullptr);
}

void AudioTrack::GetLoudness(Z_AUDIO_TRACK_LOUDNESS* input, Z_AUDIO_TRACK_LOUDNESS* output) const {
    auto give = [this](const Z_AUDIO_TRACK_LOUDNESS& levels, Z_AUDIO_TRACK_LOUDNESS* to) {
        if (!to) return;
        *to = levels;
        // Channels beyond the track's present places aren't reported.
        to->nValidChannels = std::min(levels.nValidChannels, int32_t(places_.size()));
    };
    give(levels_->input, input);
    give(levels_->output, output);
}

}    // namespace nolvaret
