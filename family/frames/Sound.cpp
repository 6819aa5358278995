/*
 * Splits interleaved sound into one plane for each channel, works on the planes and joins them
 * again; only the remapping of channels moves raw bytes in place of planes. The functions share no
 * state: the caller owns the blocks, and scratch planes live in a Buffer for the length of one
 * call. A null plane leaves its channel alone on the way back, and both the conversion and the
 * ramp rely on this.
 */
#include "family/frames/Sound.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "audio/LevelMeters.h"
#include "audio/SampleLayout.h"
#include "family/frames/Buffer.h"

namespace nolvaret {
namespace {

constexpr float kSilenceDb = -100;    // what meters show for silence

// Minus 20 dB gives 0.1, and 0 dB gives exactly 1, which RampAndMeasure compares against.
double Amplitude(double decibels) { return std::pow(10, decibels / 20); }

Levels MeasurePlane(const Z_AUD_PROPS& format, const void* plane, size_t samples) {
    return format.nBitsPerSample == 16 ? MeasureLevels(static_cast<const int16_t*>(plane), samples)
                                       : MeasureLevels(static_cast<const float*>(plane), samples);
}

// Of 16-bit samples too in the full precision of the gain.
template <class Sample>
void Ramp(Sample* samples, size_t count, double gain, double step) {
    for (size_t i = 0; i < count; ++i) {
        // Taken from the index, not summed up, so that rounding errors don't grow. The last sample
        // lies one step short of the end gain, where a following block can begin.
        const double value = samples[i] * (gain + step * double(i));
        // Clamped before the cast, or loud samples would wrap: 30000 at a gain of 2 becomes 32767.
        samples[i] =
            std::is_integral_v<Sample> ? Sample(std::lround(std::clamp(value, -32768.0, 32767.0))) : Sample(value);
    }
}

void RampPlane(const Z_AUD_PROPS& format, void* plane, size_t samples, double gain, double step) {
    if (format.nBitsPerSample == 16)
        Ramp(static_cast<int16_t*>(plane), samples, gain, step);
    else
        Ramp(static_cast<float*>(plane), samples, gain, step);
}

void Store(const Levels& levels, int channel, Z_AUDIO_LOUDNESS* record) {
    record->arrRMS[channel] = std::max(levels.rms, kSilenceDb);
    record->arrVUMeter[channel] = std::max(levels.vu, kSilenceDb);
    record->arrVUPeaks[channel] = std::max(levels.vuPeak, kSilenceDb);
}

}    // namespace

size_t PlaneBytes(const Z_AUD_PROPS& format, size_t samples) { return samples * (format.nBitsPerSample == 16 ? 2 : 4); }

void ReadPlanes(const Z_AUD_PROPS& format, const void* sound, size_t samples, const Planes& planes) {
    Deinterleave(format, sound, samples, planes.data());
}

void WritePlanes(const Z_AUD_PROPS& format, void* sound, size_t samples, const Planes& planes) {
    Interleave(format, planes.data(), samples, sound);
}

void RemapChannels(const Z_AUD_PROPS& format, const void* sound, size_t samples, const std::vector<int>& map,
                   void* remapped) {
    const auto width = size_t(AudioBytesPerSample(format.nBitsPerSample));
    // From one sample of a channel to its next: 16-bit stereo into six channels reads every 4
    // bytes and writes every 12.
    const size_t oldStep = width * size_t(format.nChannels), newStep = width * map.size();
    // Silences the channels skipped below. It runs before the input is read, so the two blocks
    // must not overlap.
    std::memset(remapped, 0, newStep * samples);
    for (size_t c = 0; c < map.size(); ++c) {
        if (map[c] < 0 || map[c] >= format.nChannels) continue;
        auto* in = static_cast<const uint8_t*>(sound) + width * size_t(map[c]);
        auto* out = static_cast<uint8_t*>(remapped) + width * c;
        for (size_t i = 0; i < samples; ++i) std::memcpy(out + i * newStep, in + i * oldStep, width);
    }
}

void ConvertChannels(const Z_AUD_PROPS& format, const void* sound, size_t samples, const Z_AUD_PROPS& target,
                     void* converted) {
    // The planes already have the target's sample width; Deinterleave converts while it splits.
    const size_t planeBytes = PlaneBytes(target, samples);
    const int common = std::min(format.nChannels, target.nChannels);
    ComPtr<Buffer> memory = Buffer::Make(int64_t(planeBytes) * common, 0);
    Planes planes{};
    for (int c = 0; c < common; ++c) planes[size_t(c)] = memory->Data() + planeBytes * size_t(c);
    Deinterleave(format, sound, samples, planes.data(), &target);
    // Channels beyond the common ones have null planes, which Interleave doesn't write. From
    // stereo to six channels, these zeros are the silence of the last four.
    std::memset(converted, 0, size_t(AudioPropsSamplesToBytes(&target, int64_t(samples))));
    Interleave(target, planes.data(), samples, converted);
}

void RampAndMeasure(const Z_AUD_PROPS& format, void* sound, size_t samples, uint32_t channels, double startDb,
                    double endDb, Z_ANC_DATA* levels) {
    // From 0 to -20 dB over 900 samples the step is (0.1 - 1) / 900 = -0.001. An empty block
    // mustn't divide by zero.
    const double start = Amplitude(startDb), step = samples ? (Amplitude(endDb) - start) / double(samples) : 0;
    const bool changes = start != 1 || step != 0;
    const bool isOriginal = levels->audOriginal.nValidChannels == 0;

    const size_t planeBytes = PlaneBytes(format, samples);
    ComPtr<Buffer> memory = Buffer::Make(int64_t(planeBytes) * format.nChannels, 0);
    Planes planes{}, changed{};
    for (int c = 0; c < format.nChannels; ++c) planes[size_t(c)] = memory->Data() + planeBytes * size_t(c);
    ReadPlanes(format, sound, samples, planes);

    for (int c = 0; c < format.nChannels; ++c) {
        void* plane = planes[size_t(c)];
        const bool ramp = changes && (channels >> c & 1);
        Levels measured{};
        // A plane that isn't ramped is measured once for both records. One that is ramped needs
        // this first measurement only while the original record is empty.
        if (isOriginal || !ramp) measured = MeasurePlane(format, plane, samples);
        if (isOriginal) Store(measured, c, &levels->audOriginal);
        if (ramp) {
            RampPlane(format, plane, samples, start, step);
            changed[size_t(c)] = plane;
            measured = MeasurePlane(format, plane, samples);
        }
        Store(measured, c, &levels->audOutput);
    }
    // Only ramped channels have a plane in `changed`, so the others keep their exact bits.
    if (changes) WritePlanes(format, sound, samples, changed);
    if (isOriginal) levels->audOriginal.nValidChannels = format.nChannels;
    levels->audOutput.nValidChannels = format.nChannels;
}

}    // namespace nolvaret
