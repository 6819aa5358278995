/*
 * Cross-fades the sound of two streams whose pieces differ in length. Outgoing sound is buffered
 * ahead; Mix adds an incoming frame to a second buffer, brings both to one format, mixes as many
 * samples as both have and moves them into the frame, while the rest waits for the next call.
 * Frames without sound are counted as time, so that the outgoing side's lead stays right. Each mix
 * keeps what it took and what it found, so MixAnew and PutBackOutgoing can start from there.
 * Finish hands over what is still carried afterwards.
 */
#include "transitions/SoundFade.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>
#include <utility>
#include <vector>

#include "audio/MixAudioBuffers.h"
#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

constexpr int64_t kMargin = 16 * kSecond / 48000;    // frames of one rate differ by a sample or two
constexpr int32_t kSamplesHeldBack = 32;             // of its input, by a change of the sample rate
constexpr int64_t kMaxAudioGap = 10 * kMillisecond;
constexpr int64_t kUsualDuration = 333667;
constexpr int32_t kNoSound = 4;    // bytes; as many or fewer are none

bool HasSound(const FrameContent& frame) {
    return frame.audio && frame.audioBytes > kNoSound && AudioPropsIsValid(&frame.props.audProps);
}

void AppendSilence(ZAudioBuffer2& buffer, int64_t samples) {
    const Z_AUD_PROPS format = buffer.Format();
    buffer.PutInterleaved(&format, nullptr, AudioPropsSamplesToBytes(&format, samples), false, true);
}

// The first samples; negative: all.
void CopySound(ZAudioBuffer2& from, int32_t samples, ZAudioBuffer2& to) {
    // Emptied first, so that a copy of no samples leaves nothing of an earlier mix behind.
    to.Reset(true);
    const Z_AUD_PROPS& format = from.Format();
    if (samples < 0) samples = from.GetLengthSamples();
    if (samples > 0)
        to.PutPlanar(&format, from.Channels().FillChannelPointers(), samples * from.SampleBytes(), true, false);
}

// The divisor is one more than the count, so 0 samples are no division by zero. From 1 to 0 over 3
// samples, the step is -0.25.
MixGain GainRamp(double first, double last, int32_t samples) { return {first, (last - first) / (samples + 1)}; }

}    // namespace

int64_t PlayedDuration(const FrameContent& frame) {
    if (HasSound(frame)) return AudioPropsBytesToTime(&frame.props.audProps, frame.audioBytes);
    const int64_t duration = frame.time.rtEndTime - frame.time.rtStartTime;
    // Times that are equal or reversed give no duration, so the frame rate has to.
    return duration > 0 ? duration : FpsToFrameDuration(frame.props.vidProps.dblRate, kUsualDuration);
}

void SoundFade::UseFormatOf(const FrameContent& incoming, const Output& output) {
    // Stored even for a frame without sound, and before FormatFor, which reads it.
    output_ = output;
    if (!HasSound(incoming)) return;
    const Z_AUD_PROPS format = FormatFor(incoming.props.audProps);
    outgoingAudio_.SetFormat(&format);
}

Z_AUD_PROPS SoundFade::Folded(Z_AUD_PROPS side) const {
    if (output_.mostChannels < 1 || side.nChannels <= output_.mostChannels) return side;
    side.nChannels = output_.mostChannels;
    // The bits described the tracks of the wider layout.
    side.nTrackSplitBits = 0;
    return side;
}

// Example: incoming stereo at 44100 Hz, outgoing sound of 6 channels and an output at 48000 Hz
// without a channel limit give 6 channels at 48000 Hz, split into tracks as on the outgoing side.
// The rest stays as in `side`.
Z_AUD_PROPS SoundFade::FormatFor(const Z_AUD_PROPS& side) const {
    const Z_AUD_PROPS other = Folded(outgoingAudio_.Format());
    Z_AUD_PROPS format = Folded(side);
    if (output_.sampleRate > 0) format.nSamplesPerSec = output_.sampleRate;
    if (other.nChannels > format.nChannels) {
        format.nChannels = other.nChannels;
        format.nTrackSplitBits = other.nTrackSplitBits;
    }
    return format;
}

// Tracks of two channels or more do so with a mono film, but can't with one that is a part of a stereo mix. A film that
// goes out as it is is heard on both sides, too; conversion to an output of more channels leaves it on the left.
bool SoundFade::PutsMonoOnBothSides(const Z_AUD_PROPS& mix) const {
    if (mix.nChannels < 2) return false;
    if (output_.channelsPerTrack < 1) return output_.channels < 1;
    const bool isFirstTrackMono = mix.nTrackSplitBits & 1;
    return output_.channelsPerTrack > 1 && !isFirstTrackMono;
}

// A paused source repeats its sound with its picture.
void SoundFade::Append(ZAudioBuffer2& buffer, const FrameContent& frame, bool muted) const {
    const bool isPaused = IsPauseRepeat(frame.time.eFFlags);
    // Taken before the put, so that only the new samples are copied to the second channel below;
    // those held may already differ between the channels.
    const int32_t held = buffer.GetLengthSamples();
    buffer.PutInterleaved(&frame.props.audProps, muted || isPaused ? nullptr : frame.audio, frame.audioBytes, false,
                          true, frame.sides);
    if (frame.props.audProps.nChannels != 1 || !PutsMonoOnBothSides(buffer.Format())) return;
    const size_t added = size_t(buffer.GetLengthSamples() - held) * buffer.SampleBytes();
    if (added > 0) std::memcpy(buffer.GetChannelPtrAt(1, held), buffer.GetChannelPtrAt(0, held), added);
}

// A stream of its own, from which only the last samples are missing.
void SoundFade::GoOnFrom(const FrameContent& last, int64_t unheard) {
    const Z_AUD_PROPS mix = outgoingAudio_.Format();
    const bool changesRate = mix.nSamplesPerSec != last.props.audProps.nSamplesPerSec;
    // Without a format the mix has no rate yet, and nothing can be brought. Where the rate
    // changes, `unheard` may be 0: what the conversion holds back counts as well.
    bringsRest_ = HasSound(last) && mix.nSamplesPerSec > 0 &&
                  (changesRate ? mix.nSamplesPerSec == output_.sampleRate : unheard > 0);
    if (!bringsRest_) return;
    outgoingAudio_.Remove(-1);
    outgoingAudio_.DropStream();
    TakeChannelsOf(last);
    Append(outgoingAudio_, last, false);
    // With 1600 samples in the buffer and 480 unheard, the first 1120 go. If the frame is shorter
    // than what is unheard, the result is negative, and the rest is given up.
    const int64_t heard = outgoingAudio_.GetLengthSamples() - AudioPropsTimeToSamples(&mix, unheard);
    bringsRest_ = heard >= 0;
    outgoingAudio_.Remove(bringsRest_ ? static_cast<int32_t>(heard) : -1);
}

void SoundFade::TakeChannelsOf(const FrameContent& outgoing) {
    Z_AUD_PROPS format = outgoingAudio_.Format();
    const Z_AUD_PROPS side = Folded(outgoing.props.audProps);
    // Only widens the buffer, so channels that are already held aren't lost to a narrower frame. A
    // buffer without a format stays as it is.
    if (format.nChannels <= 0 || format.nChannels >= side.nChannels) return;
    format.nChannels = side.nChannels;
    format.nTrackSplitBits = side.nTrackSplitBits;
    outgoingAudio_.SetFormat(&format);
}

void SoundFade::PutOutgoing(const FrameContent& frame, bool muted, Heard heard, int64_t heardBefore) {
    ahead_ = heard;
    outgoingFrame_ = PlayedDuration(frame);
    if (!HasSound(frame)) {
        // There are no samples to buffer, but the time counts, or the outgoing side would seem to
        // lag behind.
        silentAhead_ += PlayedDuration(frame);
        return;
    }
    TakeChannelsOf(frame);
    const int32_t held = outgoingAudio_.GetLengthSamples();
    Append(outgoingAudio_, frame, muted);
    // Counted from where the new sound begins: with 1000 samples held and 256 heard before, that
    // is 1000 to 1256.
    DropSound(outgoingAudio_, held, held + static_cast<int32_t>(heardBefore));
    // The sound was faded out when the side ended or stalled, so it must not return at full level
    // at once.
    if (std::exchange(hasEnded_, false)) FadeInSound(outgoingAudio_, held);
    if (skipped_ > 0) {
        const Z_AUD_PROPS own = outgoingAudio_.Format();
        const auto samples = static_cast<int32_t>(AudioPropsTimeToSamples(&own, skipped_));
        // Only what was really removed is subtracted. To skip 50 ms with frames of 40 ms takes all
        // of the first and 10 ms of the second.
        skipped_ -= AudioPropsSamplesToTime(&own, outgoingAudio_.Remove(samples));
    }
}

int64_t SoundFade::OutgoingAhead() const { return outgoingAudio_.GetDuration() + silentAhead_; }

// Frames of one rate, or of twice that, stay in step. All others must not be cut short.
bool SoundFade::OutgoingLasts(const FrameContent& incoming) const {
    const int64_t duration = PlayedDuration(incoming);
    const auto [shorter, longer] = std::minmax(outgoingFrame_, duration);
    const int64_t rest = shorter > 0 ? longer % shorter : 0;
    // The remainder may lie just above 0 or just below the shorter duration. 40 ms against 20 ms
    // leaves 0 and is in step; 40 ms against 33.4 ms leaves 6.6 ms, so the margin isn't granted.
    // Before any outgoing frame, `shorter` is 0, which the line above keeps out of the division.
    const bool inStep = std::min(rest, shorter - rest) <= kMargin;
    // What is carried over has to be matched too: a frame of 40 ms with 5 ms carried needs 45 ms
    // of the outgoing side.
    return OutgoingAhead() + (inStep ? kMargin : 0) >= incomingAudio_.GetDuration() + duration;
}

// Appends the frame's sound behind what was carried over. A frame without sound gets silence in
// the outgoing format, so that the other side has something to be faded into; if there is nothing
// to fade either, the buffer is emptied.
void SoundFade::PutIncoming(const FrameContent& frame, bool outgoingEnded) {
    const Z_AUD_PROPS outgoingFormat = outgoingAudio_.Format();
    if (HasSound(frame)) {
        const Z_AUD_PROPS format = FormatFor(frame.props.audProps);
        incomingAudio_.SetFormat(&format);
        incomingAudio_.SetFloatWidth(frame.props.audProps.nBitsPerSample);
        int32_t held = incomingAudio_.GetLengthSamples();
        const int32_t before = held;
        const Z_AUD_PROPS& own = frame.props.audProps;
        const bool changesRate = own.nSamplesPerSec != format.nSamplesPerSec, begins = incomingAudio_.Delay() == 0;
        if (changesRate && begins) {    // else the mix would be as much shorter
            samplesIn_ = kSamplesHeldBack;
            samplesOut_ = 0;
            incomingAudio_.PutInterleaved(&own, nullptr, AudioPropsSamplesToBytes(&own, kSamplesHeldBack), false, true);
        }
        Append(incomingAudio_, frame, false);
        if (changesRate) {
            // The silence put first comes out ahead of the frame's own sound, so a fade has to
            // start behind it.
            if (begins) held += incomingAudio_.Delay();
            samplesIn_ += AudioPropsBytesToSamples(&own, frame.audioBytes);
            // Counted from `before`, since `held` may have moved. samplesIn_ is in the frame's own
            // rate, samplesOut_ in that of the mix; PutHeardBefore compares the two.
            samplesOut_ += incomingAudio_.GetLengthSamples() - before;
            lastIncoming_.assign(frame.audio, frame.audio + frame.audioBytes);
            lastFormat_ = own;
        }
        // While the old sound is still heard, hasIncoming_ isn't touched, so the fade comes with
        // the first frame after that, and once. From volume 0 the ramp in Mix does it alone.
        if (!IsStillOutgoing() && !std::exchange(hasIncoming_, true) && incomingVolume_ > 0)
            FadeInSound(incomingAudio_, held);
        if (incomingState_ == Incoming::FadesOut) {
            incomingEnd_.FadeOut(incomingAudio_, held);
            incomingState_ = Incoming::Silent;
        }
    } else if ((outgoingAudio_.GetLengthSamples() > 0 || outgoingEnded) && AudioPropsIsValid(&outgoingFormat)) {
        int32_t samples = 0;
        audioCalc_.BytesForFrame(&outgoingFormat, frame.time, &samples, kMaxAudioGap);
        incomingAudio_.SetFormat(&outgoingFormat);
        AppendSilence(incomingAudio_, samples);
    } else {
        incomingAudio_.Reset(false);
    }
}

void SoundFade::Mix(IZFFrame_I* frame, const FrameContent& content, const TransitionPositions& positions,
                    bool outgoingEnded) {
    mixedSilence_ = std::min(silentAhead_, PlayedDuration(content));
    silentAhead_ -= mixedSilence_;
    mixedOutgoing_.Reset(false);
    mixed_ = ahead_;
    // Has to precede PutIncoming: MixAnew and PutBackOutgoing put this back, and the frame's own
    // sound must not be in it.
    CopySound(incomingAudio_, -1, carriedIncoming_);
    PutIncoming(content, outgoingEnded);
    const int32_t incoming = incomingAudio_.GetLengthSamples();
    if (incoming == 0) return;

    outgoingAudio_.SetFormat(&incomingAudio_.Format());
    if (outgoingEnded && !std::exchange(hasEnded_, true)) {
        // Brings out what a change of the sample rate still holds, before the end is faded.
        // hasEnded_ keeps later mixes from doing so again until new sound is put.
        outgoingAudio_.EndStream();
        outgoingEnd_.FadeOut(outgoingAudio_, outgoingAudio_.GetLengthSamples());
    }
    const int32_t outgoing = outgoingAudio_.GetLengthSamples();
    if (outgoingEnded && outgoing < incoming) mixed_.silent = ~0u;
    // With 1600 incoming samples and 1000 outgoing ones, an ended side gets 600 of silence. One
    // that goes on gets none: 1000 are mixed, and 600 incoming samples wait for the next frame.
    if (outgoing == 0 || (outgoingEnded && outgoing < incoming)) AppendSilence(outgoingAudio_, incoming - outgoing);

    const int32_t samples = std::min(incoming, outgoingAudio_.GetLengthSamples());
    // Read before outgoingScale_ changes: the ramp starts at the last mix's scale and ends at the
    // new one, so the volume doesn't jump.
    const double firstOut = OutgoingVolumeAt(positions.fadeOut.atStart),
                 room = IsStillOutgoing() ? 1 : 1 - incomingVolume_;
    // An incoming volume of 0.4 leaves room for 0.6. Outgoing sound at 0.8 is then scaled by 0.75,
    // and both together stay at 1.
    outgoingScale_ = mixed_.volume > room ? room / mixed_.volume : 1;
    const MixGain fadeOut = GainRamp(firstOut, OutgoingVolumeAt(positions.fadeOut.atEnd), samples);
    const MixGain fadeIn = IsStillOutgoing() ? MixGain{0, 0}
                                             : GainRamp(IncomingVolumeAt(positions.fadeIn.atStart),
                                                        IncomingVolumeAt(positions.fadeIn.atEnd), samples);
    // Before the mix, which writes its result into this buffer: a later fade-out needs the
    // incoming side's sound alone.
    incomingEnd_.Note(incomingAudio_, samples);
    const int32_t mixed = MixAudioBuffers(incomingAudio_, &outgoingAudio_, 0, fadeOut, fadeIn);
    if (mixed <= 0) return;
    outgoingEnd_.Note(outgoingAudio_, mixed);
    CopySound(outgoingAudio_, mixed, mixedOutgoing_);
    outgoingAudio_.Remove(mixed);
    MoveIntoFrame(frame, mixed);
}

void SoundFade::MixAnew(IZFFrame_I* frame, const FrameContent& content, const TransitionPositions& positions) {
    std::swap(incomingAudio_, carriedIncoming_);
    std::swap(outgoingAudio_, mixedOutgoing_);
    // The samples just swapped in are as they were after the last mix took them, so they need
    // their own fade. It also sets hasEnded_, which keeps Mix from adding a second one.
    StopOutgoing();
    Mix(frame, content, positions, true);
}

void SoundFade::PutBackOutgoing() {
    std::swap(incomingAudio_, carriedIncoming_);
    silentAhead_ += std::exchange(mixedSilence_, 0);
    // The buffer may have been given more channels since the mix, and the planes below are copied
    // one to one.
    mixedOutgoing_.SetFormat(&outgoingAudio_.Format());
    const int32_t samples = mixedOutgoing_.GetLengthSamples();
    if (samples == 0) return;
    const size_t size = outgoingAudio_.SampleBytes(), held = outgoingAudio_.GetLengthSamples() * size;
    outgoingAudio_.Channels().SetLength(held + samples * size, -1, false);
    for (int channel = 0; channel < outgoingAudio_.Format().nChannels; ++channel) {
        uint8_t* plane = outgoingAudio_.GetChannelPtrAt(channel, 0);
        // What is held moves back first, to make room at the front. With 200 samples held and 1600
        // put back, it lands at 1600. The ranges overlap when more is held than put back, hence
        // memmove.
        std::memmove(plane + samples * size, plane, held);
        std::memcpy(plane, mixedOutgoing_.GetChannelPtrAt(channel, 0), samples * size);
    }
}

void SoundFade::NoteOutgoing(const FrameContent& last, bool muted) {
    if (!HasSound(last)) return;
    // An incoming side without sound goes on in silence of the same format.
    const Z_AUD_PROPS format = Folded(last.props.audProps);
    if (!AudioPropsIsValid(&outgoingAudio_.Format())) outgoingAudio_.SetFormat(&format);
    // Muted or repeated in a pause, the frame wasn't heard, so there is no sound to fade from.
    if (muted || IsPauseRepeat(last.time.eFFlags)) return;
    ZAudioBuffer2 heard;
    heard.SetFormat(&format);
    heard.PutInterleaved(&last.props.audProps, last.audio, last.audioBytes, false, true, last.sides);
    outgoingEnd_.Note(heard, heard.GetLengthSamples());
}

void SoundFade::StopOutgoing() {
    hasEnded_ = true;
    // With each bit set, the next mix no longer waits for the old sound of an object that is back,
    // and its new sound can begin.
    ahead_ = {0, ~0u};
    const int32_t held = outgoingAudio_.GetLengthSamples();
    // Capped by what is held, so that the position never lies behind the buffer's end.
    outgoingEnd_.FadeOut(outgoingAudio_, std::min(held, SoundEnd::FadeSamples(outgoingAudio_.Format())));
}

void SoundFade::EndIncoming() {
    // Only from Plays, so a repeated call doesn't fade a side that is already silent.
    if (incomingState_ == Incoming::Plays) incomingState_ = Incoming::FadesOut;
}

void SoundFade::Finish(IZFFrame_I* frame, const FrameContent& content) {
    if (!HasSound(content)) return;
    // Else that stream has ended: a nested list goes on with its next film.
    if (incomingAudio_.Delay() > 0 && AudioPropsMatch(&lastFormat_, &content.props.audProps))
        return PutHeardBefore(frame, content);
    if (incomingAudio_.GetLengthSamples() == 0 && incomingAudio_.Delay() == 0) return;
    PutIncoming(content, false);
    MoveIntoFrame(frame, incomingAudio_.GetLengthSamples());
}

// From here on the output changes the sample rate itself, or the next transition's mix. It begins as far back as the
// filter reaches, at a sample where both rates meet as they did in the mix, and leaves out what that had.
void SoundFade::PutHeardBefore(IZFFrame_I* frame, const FrameContent& content) {
    const Z_AUD_PROPS& own = content.props.audProps;
    const int32_t mixRate = incomingAudio_.Format().nSamplesPerSec, common = std::gcd(own.nSamplesPerSec, mixRate);
    const int64_t from = own.nSamplesPerSec / common, to = mixRate / common,
                  carried = incomingAudio_.GetLengthSamples();
    // Example: 44100 to 48000 Hz gives 147 to 160. With 1796 samples in, 1920 out and none
    // carried, `least` is 65 and `heard` 179, which leaves 1617, or 11 times 147, before it. Those
    // became 1760, so 160 of the samples out are to be skipped.
    const int64_t least = 2 * kSamplesHeldBack + carried * from / to + 1,
                  held = AudioPropsBytesToSamples(&own, static_cast<int64_t>(lastIncoming_.size())),
                  heard = std::min(least + std::max<int64_t>(samplesIn_ - least, 0) % from, held);
    const int64_t skipped = samplesOut_ - carried - (samplesIn_ - heard) * to / from;
    if (skipped <= 0) return;
    // Joined as raw bytes, which works only because Finish has compared both formats.
    std::vector<uint8_t> sound(lastIncoming_.end() - AudioPropsSamplesToBytes(&own, heard), lastIncoming_.end());
    sound.insert(sound.end(), content.audio, content.audio + content.audioBytes);
    frame->FrameAudioSet_I(static_cast<int32_t>(sound.size()), sound.data());
    SideDataSet(frame, kHeardSound, skipped);
}

void SoundFade::MoveIntoFrame(IZFFrame_I* frame, int32_t samples) {
    Z_AV_PROPS props{};
    frame->FrameAVPropsGet(&props);
    if (!AudioPropsMatch(&props.audProps, &incomingAudio_.Format())) {
        // The format goes in before the sound, so that the size below and whoever reads the frame
        // agree with the buffer.
        props.audProps = incomingAudio_.Format();
        frame->FrameAVPropsSet(&props);
    }
    uint8_t* audio = nullptr;
    // Without data this only sets the size; the buffer then writes straight into the frame's
    // memory.
    frame->FrameAudioSet_I(static_cast<int32_t>(AudioPropsSamplesToBytes(&props.audProps, samples)), nullptr);
    frame->FrameAudioGetBytes(nullptr, &audio);
    if (audio) incomingAudio_.ReadSamples(&props.audProps, audio, samples);
    incomingAudio_.Remove(samples);
}

}    // namespace nolvaret
