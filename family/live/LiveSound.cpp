/*
 * Delivers just as much sound as lies between two picture times. TakeUntil lays out a silent
 * block, and the tone or the captured sound then overwrites it; captured_ keeps what is left for
 * later calls. The times passed in must not go back, since the length is the distance from
 * position_.
 */
#include "family/live/LiveSound.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

#include "formats/AudioProps.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;

constexpr int kToneHz = 1000;
constexpr double kToneAmplitude = 3277;
constexpr size_t kMostFramesKept = 3;

}    // namespace

// The device is read once for each picture, so its buffer has to outlast the slowest camera.
HRESULT LiveSound::Capture(std::string_view device) {
    if (HRESULT hr = SoundCapture::Open(device, {.buffer = 1s}, capture_); FAILED(hr)) return hr;
    format_ = capture_->Info().format;
    return AudioPropsIsValid(&format_) ? S_OK : AUDIO_E_FORMAT;
}

const std::vector<uint8_t>& LiveSound::TakeUntil(int64_t time) {
    // Converts the whole time, not the length of one picture, so rounding doesn't add up: at 48000
    // Hz and 30000/1001 pictures a second, blocks have 1601 or 1602 samples.
    const int64_t end = AudioPropsTimeToSamples(&format_, time);
    taken_.assign(AudioPropsSamplesToBytes(&format_, end - position_), 0);
    if (playsTone_) MakeTone();
    if (capture_) ReadDevice();
    TakeCaptured();
    position_ = end;
    return taken_;
}

void LiveSound::MakeTone() {
    // 48 samples at 48000 Hz. Counting on from position_ joins the wave to the last block without
    // a click.
    const int period = format_.nSamplesPerSec / kToneHz;
    int64_t position = position_;
    // Writes pairs of 16-bit samples, so it needs the format that format_ starts with.
    for (size_t offset = 0; offset < taken_.size(); offset += 2 * sizeof(int16_t)) {
        const double phase = 2 * std::numbers::pi * static_cast<double>(position++ % period) / period;
        const auto sample = static_cast<int16_t>(std::lround(kToneAmplitude * std::sin(phase)));
        const int16_t pair[] = {sample, sample};
        std::memcpy(&taken_[offset], pair, sizeof pair);
    }
}

void LiveSound::ReadDevice() {
    SoundPacket packet;
    // Doesn't wait: it empties what the device has ready and leaves.
    while (capture_->Read(packet, 0ms) == S_OK)
        captured_.insert(captured_.end(), packet.bytes.begin(), packet.bytes.end());
}

// Too little is kept whole: one gap then leaves a reserve, where many small ones would crackle.
void LiveSound::TakeCaptured() {
    const size_t wanted = taken_.size();
    if (captured_.size() < wanted) return;
    const bool isTooMuch = captured_.size() > kMostFramesKept * wanted;
    // With blocks of 7680 bytes, more than 23040 is too much: only the newest 15360 count, of
    // which one block is taken and one stays as a reserve.
    const auto first = isTooMuch ? captured_.end() - (kMostFramesKept - 1) * wanted : captured_.begin();
    std::copy_n(first, wanted, taken_.begin());
    captured_.erase(captured_.begin(), first + wanted);
}

}    // namespace nolvaret
