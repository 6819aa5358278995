/*
 * Plays the sound of frames as pairs of 16-bit samples on one device. Play applies the volumes,
 * fits the samples to the card's current rate and writes them, or writes silence for a frame
 * without sound. useLock_ is held for the whole of a use, which may block, and deviceLock_ only
 * while the pointer is read or changed. Close and Drop can thus interrupt a blocked write first
 * and take useLock_ afterwards. Where both are held, useLock_ is taken first.
 */
#include "family/preview/PreviewSound.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "audio/SampleLayout.h"
#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "foundation/FrameFlags.h"
#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;

constexpr double kSilenceDb = -100, kLoudestDb = 100;

float GainOf(double decibels) {
    // 0 dB gives 1 and 20 dB gives 10. At kSilenceDb and below the result is exactly 0.
    return decibels <= kSilenceDb ? 0 : static_cast<float>(std::pow(10, std::min(decibels, kLoudestDb) / 20));
}

int64_t DurationOf(const FrameContent& frame) {
    const int64_t span = frame.time.rtEndTime - frame.time.rtStartTime;
    // The limits keep odd times from asking for a negative or huge amount of silence. In Play, 40
    // ms at 48000 Hz make 1920 pairs.
    return std::clamp<int64_t>(FpsToFrameDuration(frame.props.vidProps.dblRate, span), 0, kSecond);
}

}    // namespace

HRESULT PreviewSound::Open(std::string_view device, std::chrono::milliseconds buffer) {
    Close();    // first: a card may allow one user only
    std::unique_ptr<SoundPlayback> opened;
    if (HRESULT hr = SoundPlayback::Open(device, buffer, opened); FAILED(hr)) return hr;
    Replace(std::move(opened));
    return S_OK;
}

void PreviewSound::Close() {
    // Taken out first, so that no new use finds it. The interrupt then ends a running one, and
    // useLock_ is free only once that use has dropped its reference. Ours is then the last, and
    // the device is gone when we return.
    const std::shared_ptr<SoundPlayback> device = Replace(nullptr);
    if (!device) return;
    device->Interrupt();
    Hold lastUse(useLock_);
}

std::shared_ptr<SoundPlayback> PreviewSound::Device() {
    Hold hold(deviceLock_);
    return device_;
}

std::shared_ptr<SoundPlayback> PreviewSound::Replace(std::shared_ptr<SoundPlayback> device) {
    Hold hold(deviceLock_);
    isOn_ = device != nullptr;
    // The old device goes to the caller, so it isn't destroyed under deviceLock_.
    return std::exchange(device_, std::move(device));
}

std::chrono::nanoseconds PreviewSound::Delay() {
    Hold use(useLock_);
    const std::shared_ptr<SoundPlayback> device = Device();
    return device ? device->Delay() : 0ns;
}

bool PreviewSound::Play(const FrameContent& frame, bool mayWait) {
    Hold use(useLock_);
    const std::shared_ptr<SoundPlayback> device = Device();
    if (!device) return false;

    const Z_AUD_PROPS& format = frame.props.audProps;
    const int64_t samples = frame.audio ? AudioPropsBytesToSamples(&format, frame.audioBytes) : 0;
    if (samples > 0) {
        // Another rate drops what the card still plays, and the list would gain that much time.
        if (device->Delay() <= 0ns) rate_ = format.nSamplesPerSec;
        TakeSamples(frame, samples);
        FitRate(format.nSamplesPerSec);
    } else if (device->Delay() > 0ns) {
        // Keeps the card as full as it is. If it ran dry, the next sound would fill it in a rush, and the list would
        // gain that much time.
        pairs_.assign(kChannels * (DurationOf(frame) * rate_ / kSecond), 0);
        mayWait = false;
    } else {
        return false;
    }
    const HRESULT hr =
        device->Write(pairs_, rate_, mayWait ? SoundPlayback::WhenFull::Wait : SoundPlayback::WhenFull::Drop);
    if (hr == SOUND_E_NOT_READY) Replace(nullptr);    // Open waits for this use before it puts in another
    // True only for real sound written with leave to wait. Silence gives false, as mayWait was
    // cleared for it.
    return mayWait && hr == S_OK;
}

void PreviewSound::TakeSamples(const FrameContent& frame, size_t samples) {
    pairs_.assign(kChannels * samples, 0);
    if (IsPauseRepeat(frame.time.eFFlags)) return;    // it repeats the sound of the held frame

    const Z_AUD_PROPS& format = frame.props.audProps;
    Z_AUD_PROPS in16Bits = format;
    in16Bits.nBitsPerSample = 16;
    planes_.resize(kChannels * samples);
    void* planes[kMaxAudioChannels] = {planes_.data(), planes_.data() + samples};
    Deinterleave(format, frame.audio, samples, planes, &in16Bits);
    for (int channel = 0; channel < kChannels; ++channel) {
        // Mono has one plane, so min(1, 0) sends it to both sides.
        const auto* plane = static_cast<const int16_t*>(planes[std::min(channel, format.nChannels - 1)]);
        const float gain = GainOf(volumes_[channel]);
        // Limited after the gain: 20000 at +6 dB would be about 39905 and becomes 32767 instead of
        // wrapping round.
        for (size_t i = 0; i < samples; ++i)
            pairs_[kChannels * i + channel] =
                static_cast<int16_t>(std::lrint(std::clamp(plane[i] * gain, -32768.F, 32767.F)));
    }
}

void PreviewSound::FitRate(int rate) {
    const Z_AUD_PROPS from{kChannels, rate, 16, 0}, to{kChannels, rate_, 16, 0};
    fitted_.SetFormat(&to);
    fitted_.PutInterleaved(&from, pairs_.data(), std::ssize(pairs_) * int64_t{sizeof(int16_t)}, false, false);
    // pairs_ is input and output, so it takes its new length only after the samples were put in.
    // From 44100 to 48000 Hz, 1024 pairs become about 1115.
    pairs_.resize(kChannels * fitted_.GetLengthSamples());
    fitted_.ReadSamples(nullptr, pairs_.data());
    fitted_.Remove(-1);
}

void PreviewSound::PlayOut() {
    Hold use(useLock_);
    if (const std::shared_ptr<SoundPlayback> device = Device()) device->PlayOut();
}

void PreviewSound::Drop() {
    {
        Hold hold(deviceLock_);
        // Without useLock_, which a blocked write would be holding.
        if (device_) device_->Interrupt();
    }
    Hold use(useLock_);
    if (const std::shared_ptr<SoundPlayback> device = Device()) device->Flush();    // another one may be open by now
}

}    // namespace nolvaret
