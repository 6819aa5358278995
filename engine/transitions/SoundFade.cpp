#include "transitions/SoundFade.h"

#include <algorithm>

#include "audio/MixAudioBuffers.h"
#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "foundation/FrameFlags.h"
#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

constexpr int64_t kMargin = 16 * kSecond / 48000;    // frames of one rate differ by a sample or two
constexpr int64_t kMaxAudioGap = 10 * kMillisecond;
constexpr int64_t kUsualDuration = 333667;
constexpr int32_t kNoSound = 4;    // bytes; as many or fewer are none

bool HasSound(const FrameContent& frame) {
    return frame.audio && frame.audioBytes > kNoSound && AudioPropsIsValid(&frame.props.audProps);
}

// A paused source repeats its sound with its picture.
void Append(ZAudioBuffer2& buffer, const FrameContent& frame, bool muted) {
    const bool isPaused = IsPauseRepeat(frame.time.eFFlags);
    buffer.PutInterleaved(&frame.props.audProps, muted || isPaused ? nullptr : frame.audio, frame.audioBytes, false,
                          true);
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

void SoundFade::UseFormatOf(const FrameContent& incoming) {
    if (HasSound(incoming)) outgoingAudio_.SetFormat(&incoming.props.audProps);
}

void SoundFade::PutOutgoing(const FrameContent& frame, bool muted) {
    if (HasSound(frame))
        Append(outgoingAudio_, frame, muted);
    else
        silentAhead_ += PlayedDuration(frame);
}

int64_t SoundFade::OutgoingAhead() const { return outgoingAudio_.GetDuration() + silentAhead_; }

bool SoundFade::OutgoingLasts(int64_t duration) const { return OutgoingAhead() + kMargin >= duration; }

int64_t SoundFade::NeededFor(const FrameContent& incoming) const {
    return incomingAudio_.GetDuration() + PlayedDuration(incoming);
}

void SoundFade::PutIncoming(const FrameContent& frame, bool outgoingEnded) {
    const Z_AUD_PROPS outgoingFormat = outgoingAudio_.Format();
    if (HasSound(frame)) {
        incomingAudio_.SetFormat(&frame.props.audProps);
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
