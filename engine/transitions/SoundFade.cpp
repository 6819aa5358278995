#include "transitions/SoundFade.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "audio/MixAudioBuffers.h"
#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "foundation/FrameFlags.h"
#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

constexpr int64_t kMargin = 16 * kSecond / 48000;    // frames of one rate differ by a sample or two
constexpr int64_t kHeldBack = kMillisecond;          // by a change of the sample rate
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

MixGain GainRamp(double first, double last, int32_t samples) { return {first, (last - first) / (samples + 1)}; }

}    // namespace

int64_t PlayedDuration(const FrameContent& frame) {
    if (HasSound(frame)) return AudioPropsBytesToTime(&frame.props.audProps, frame.audioBytes);
    const int64_t duration = frame.time.rtEndTime - frame.time.rtStartTime;
    return duration > 0 ? duration : FpsToFrameDuration(frame.props.vidProps.dblRate, kUsualDuration);
}

void SoundFade::UseFormatOf(const FrameContent& incoming, const Output& output) {
    output_ = output;
    if (!HasSound(incoming)) return;
    const Z_AUD_PROPS format = FormatFor(incoming.props.audProps);
    outgoingAudio_.SetFormat(&format);
}

Z_AUD_PROPS SoundFade::FormatFor(const Z_AUD_PROPS& side) const {
    const Z_AUD_PROPS& other = outgoingAudio_.Format();
    Z_AUD_PROPS format = side;
    if (other.nChannels > side.nChannels) {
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
    const int32_t held = buffer.GetLengthSamples();
    buffer.PutInterleaved(&frame.props.audProps, muted || isPaused ? nullptr : frame.audio, frame.audioBytes, false,
                          true);
    if (frame.props.audProps.nChannels != 1 || !PutsMonoOnBothSides(buffer.Format())) return;
    const size_t added = size_t(buffer.GetLengthSamples() - held) * buffer.SampleBytes();
    if (added > 0) std::memcpy(buffer.GetChannelPtrAt(1, held), buffer.GetChannelPtrAt(0, held), added);
}

void SoundFade::PutOutgoing(const FrameContent& frame, bool muted) {
    if (!HasSound(frame)) {
        silentAhead_ += PlayedDuration(frame);
        return;
    }
    Z_AUD_PROPS format = outgoingAudio_.Format();
    if (format.nChannels > 0 && format.nChannels < frame.props.audProps.nChannels) {
        format.nChannels = frame.props.audProps.nChannels;
        format.nTrackSplitBits = frame.props.audProps.nTrackSplitBits;
        outgoingAudio_.SetFormat(&format);
    }
    const bool begins = !std::exchange(hasOutgoing_, true) && !muted;
    const int32_t lead = begins ? LeadIn(frame) : 0;
    Append(outgoingAudio_, frame, muted);
    outgoingAudio_.Remove(lead);
}

// A change of the sample rate begins as if nothing but silence had been before. So the sound is led up to by its own
// beginning, played backwards. Returns how many samples that gives.
int32_t SoundFade::LeadIn(const FrameContent& frame) {
    constexpr int64_t kSamples = 147;    // at 44.1 kHz these are 160 at 48
    const Z_AUD_PROPS &from = frame.props.audProps, &to = outgoingAudio_.Format();
    const int64_t samples = std::min(kSamples, AudioPropsBytesToSamples(&from, frame.audioBytes));
    if (!AudioPropsIsValid(&to) || from.nSamplesPerSec == to.nSamplesPerSec || samples < kSamples) return 0;
    const auto block = size_t(AudioBlockAlign(&from));
    std::vector<uint8_t> backwards(size_t(samples) * block);
    for (size_t i = 0; i < size_t(samples); ++i)
        std::memcpy(&backwards[(size_t(samples) - 1 - i) * block], frame.audio + i * block, block);
    outgoingAudio_.PutInterleaved(&from, backwards.data(), int64_t(backwards.size()), false, true);
    return static_cast<int32_t>((samples * to.nSamplesPerSec + from.nSamplesPerSec / 2) / from.nSamplesPerSec);
}

int64_t SoundFade::OutgoingAhead() const { return outgoingAudio_.GetDuration() + silentAhead_; }

size_t SoundFade::OutgoingFramesAhead(int64_t duration) const {
    return duration > 0 ? static_cast<size_t>((OutgoingAhead() + kHeldBack) / duration) : 0;
}

bool SoundFade::OutgoingLasts(int64_t duration) const { return OutgoingAhead() + kMargin >= duration; }

int64_t SoundFade::NeededFor(const FrameContent& incoming) const {
    return incomingAudio_.GetDuration() + PlayedDuration(incoming);
}

void SoundFade::PutIncoming(const FrameContent& frame, bool outgoingEnded) {
    const Z_AUD_PROPS outgoingFormat = outgoingAudio_.Format();
    if (HasSound(frame)) {
        const Z_AUD_PROPS format = FormatFor(frame.props.audProps);
        incomingAudio_.SetFormat(&format);
        incomingAudio_.SetFloatWidth(frame.props.audProps.nBitsPerSample);
        Append(incomingAudio_, frame, false);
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
    silentAhead_ = std::max<int64_t>(silentAhead_ - PlayedDuration(content), 0);
    PutIncoming(content, outgoingEnded);
    const int32_t incoming = incomingAudio_.GetLengthSamples();
    if (incoming == 0) return;

    outgoingAudio_.SetFormat(&incomingAudio_.Format());
    const int32_t outgoing = outgoingAudio_.GetLengthSamples();
    if (outgoing == 0 || (outgoingEnded && outgoing < incoming)) AppendSilence(outgoingAudio_, incoming - outgoing);

    const int32_t samples = std::min(incoming, outgoingAudio_.GetLengthSamples());
    const MixGain fadeOut = GainRamp(1 - positions.fadeOut.atStart, 1 - positions.fadeOut.atEnd, samples);
    const MixGain fadeIn = GainRamp(positions.fadeIn.atStart, positions.fadeIn.atEnd, samples);
    const int32_t mixed = MixAudioBuffers(incomingAudio_, &outgoingAudio_, 0, fadeOut, fadeIn);
    if (mixed <= 0) return;
    outgoingAudio_.Remove(mixed);
    MoveIntoFrame(frame, mixed);
}

void SoundFade::Finish(IZFFrame_I* frame, const FrameContent& content) {
    if (incomingAudio_.GetLengthSamples() == 0 || !HasSound(content)) return;
    PutIncoming(content, false);
    MoveIntoFrame(frame, incomingAudio_.GetLengthSamples());
}

void SoundFade::MoveIntoFrame(IZFFrame_I* frame, int32_t samples) {
    Z_AV_PROPS props{};
    frame->FrameAVPropsGet(&props);
    if (!AudioPropsMatch(&props.audProps, &incomingAudio_.Format())) {
        props.audProps = incomingAudio_.Format();
        frame->FrameAVPropsSet(&props);
    }
    uint8_t* audio = nullptr;
    frame->FrameAudioSet_I(static_cast<int32_t>(AudioPropsSamplesToBytes(&props.audProps, samples)), nullptr);
    frame->FrameAudioGetBytes(nullptr, &audio);
    if (audio) incomingAudio_.ReadSamples(&props.audProps, audio, samples);
    incomingAudio_.Remove(samples);
}

}    // namespace nolvaret
