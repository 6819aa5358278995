/*
 * Carries one track's sound through a frame as separate planes. TrackSamplesCopy() takes the
 * wanted channels out of the interleaved frame and sets format_ and samples_, which the later
 * steps go by: changing the count or order of channels, adding another buffer, and applying gains
 * between two measurements. While samples_ is 0 those steps do nothing. Mixing and metering share
 * scratch_, so its content lasts only until the next use.
 */
#include "audio/TrackAudioBuffer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "audio/ChannelMaps.h"
#include "audio/LevelMeters.h"
#include "audio/SampleLayout.h"
#include "audio/SampleRows.h"
#include "formats/AudioProps.h"
#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

// Below 1.0 the gain counts in steps of the integer, as `highest` says.
template <class Sample>
void Scale(const void* source, std::vector<uint8_t>& scratch, size_t samples, double gain, double highest) {
    // At 16 bits a gain of 0.5 becomes 16384 / 32768, so 1000 gives 500. A gain of 1 or more isn't
    // rounded, and the clamp below catches what overflows: 20000 at a gain of 2 gives 32767.
    if (gain < 1) gain = std::round(gain * highest) / (highest + 1);
    auto* in = static_cast<const Sample*>(source);
    auto* out = reinterpret_cast<Sample*>(scratch.data());
    for (size_t i = 0; i < samples; ++i) out[i] = Sample(std::clamp(std::round(in[i] * gain), -highest - 1, highest));
}

// True also for an empty list, and for the first few of more channels, such as 0, 1 out of six.
bool IsInOrder(std::span<const int> channels) {
    for (size_t place = 0; place < channels.size(); ++place)
        if (channels[place] != int(place)) return false;
    return true;
}

void Store(const Levels& levels, size_t channel, Z_AUDIO_TRACK_LOUDNESS& record) {
    record.arrRMS[channel] = levels.rms;
    record.arrVUMeter[channel] = levels.vu;
    record.arrVUPeaks[channel] = levels.vuPeak;
}

}    // namespace

// Samples of four bytes are moved whole, be they integers or floats; other sizes go through the
// general layout code.
void DeinterleaveSamples(int32_t bits, size_t channels, const void* interleaved, size_t samples, void* const* planes) {
    if (AudioBytesPerSample(bits) == 4)
        Deinterleave32(interleaved, channels, samples, planes);
    else
        Deinterleave({int32_t(channels), 0, bits, 0}, interleaved, samples, planes);
}

void InterleaveSamples(int32_t bits, size_t channels, const void* const* planes, size_t samples, void* interleaved) {
    if (AudioBytesPerSample(bits) == 4)
        Interleave32(planes, channels, samples, interleaved);
    else
        Interleave({int32_t(channels), 0, bits, 0}, planes, samples, interleaved);
}

void TrackAudioBuffer::Reset() {
    format_ = {};
    samples_ = 0;
    planes_.Clear();
    spare_.Clear();
    scratch_ = {};
}

// Null also while there are no samples, although planes_ may still have channels from an earlier
// frame.
uint8_t* TrackAudioBuffer::GetChannelPtr(int channel) {
    return channel >= 0 && channel < planes_.GetChannels() && samples_ > 0 ? planes_.GetChannelPtr(channel) : nullptr;
}

HRESULT TrackAudioBuffer::TrackSamplesCopy(const Z_AUD_PROPS& format, const void* interleaved, int64_t bytes,
                                           std::span<const int> channels, const ChannelSides& sides) {
    // Emptied first, and samples_ is set last: a refused frame or a failed allocation leaves a
    // buffer that counts as empty, not the previous sound.
    format_ = {};
    samples_ = 0;
    if (!interleaved || bytes <= 0 || !AudioPropsIsValid(&format) || channels.empty()) return E_INVALIDARG;
    return ComCall([&] {
        format_ = format;
        format_.nChannels = std::min(int32_t(channels.size()), kMaxAudioChannels);
        // The sides belong to the frame's channels in their own order, so they hold only if all of
        // them are taken in that order.
        sides_ = format_.nChannels == format.nChannels && IsInOrder(channels) ? sides : ChannelSides();
        const auto samples = size_t(AudioPropsBytesToSamples(&format, bytes));
        planes_.Allocate(samples * SampleBytes(), format_.nChannels, false);

        // Each frame channel goes straight to the first place that wants it, and is copied to the others.
        void* targets[kMaxAudioChannels] = {};
        auto wanted = [&](int place) { return channels[size_t(place)]; };
        auto exists = [&](int place) { return wanted(place) >= 0 && wanted(place) < format.nChannels; };
        // Backwards, so that the first place wins: for channels {2, 0, 2}, frame channel 2 goes to
        // plane 0 and channel 0 to plane 1, and plane 2 is copied from plane 0 below. Channel 1
        // keeps a null target and is left out.
        for (int place = format_.nChannels - 1; place >= 0; --place)
            if (exists(place)) targets[wanted(place)] = planes_.GetChannelPtr(place);
        DeinterleaveSamples(format.nBitsPerSample, size_t(format.nChannels), interleaved, samples, targets);
        for (int place = 0; place < format_.nChannels; ++place) {
            uint8_t* plane = planes_.GetChannelPtr(place);
            if (!exists(place))
                std::memset(plane, 0, planes_.GetLength());
            else if (targets[wanted(place)] != plane)
                std::memcpy(plane, targets[wanted(place)], planes_.GetLength());
        }
        samples_ = int32_t(samples);
        return S_OK;
    });
}

void TrackAudioBuffer::AddPlane(const void* source, void* destination, size_t samples) const {
    if (format_.nBitsPerSample == 16)
        AddPlane16s(static_cast<const int16_t*>(source), static_cast<int16_t*>(destination), samples);
    else if (format_.nBitsPerSample == 32)
        AddPlane32s(static_cast<const int32_t*>(source), static_cast<int32_t*>(destination), samples);
    else
        AddPlane32f(static_cast<const float*>(source), static_cast<float*>(destination), samples);
}

void TrackAudioBuffer::SetChannelCount(int count, bool mix) {
    const int before = planes_.GetChannels();
    if (count < 1 || count == before || samples_ == 0) return;
    if (mix)
        FoldChannels(
            before, count,
            [&](int from, int to) { AddPlane(GetChannelPtr(from), GetChannelPtr(to), size_t(samples_)); }, sides_);
    // Only now, since folding reads the surplus planes. From 1 channel to 6, plane 0 is copied to
    // plane 1 and the other four are silent.
    planes_.SetChannels(count);
    if (before == 1) std::memcpy(GetChannelPtr(1), GetChannelPtr(0), planes_.GetLength());
    format_.nChannels = planes_.GetChannels();
}

// All planes go to spare_ first, since an order such as {1, 0} would otherwise overwrite plane 0
// before plane 1 gets it. Places behind a shorter order keep their sound. The entries must be
// channels that the buffer has.
void TrackAudioBuffer::ReorderChannels(std::span<const int> order) {
    if (IsInOrder(order) || samples_ == 0) return;
    sides_ = {};
    planes_.CopyConvert(spare_);
    for (int place = 0; place < std::min(int(order.size()), planes_.GetChannels()); ++place)
        std::memcpy(GetChannelPtr(place), spare_.GetChannelPtr(order[size_t(place)]), planes_.GetLength());
}

// The result lies in scratch_ until the next call, and `plane` itself isn't changed.
const void* TrackAudioBuffer::Scaled(const void* plane, double gain, size_t samples) {
    scratch_.resize(samples * SampleBytes());
    if (format_.nBitsPerSample == 16) {
        Scale<int16_t>(plane, scratch_, samples, gain, INT16_MAX);
    } else if (format_.nBitsPerSample == 32) {
        Scale<int32_t>(plane, scratch_, samples, gain, INT32_MAX);
    } else {
        std::memcpy(scratch_.data(), plane, scratch_.size());
        ApplyGain(reinterpret_cast<float*>(scratch_.data()), samples, gain);
    }
    return scratch_.data();
}

// Only the common length is summed: with 1024 samples here and 960 there, the last 64 stay as they
// were. Sounds of different sample sizes aren't converted; nothing is added and 0 comes back.
int32_t TrackAudioBuffer::MixFrom(TrackAudioBuffer& source, double gain) {
    const int32_t samples = std::min(samples_, source.samples_);
    if (samples == 0 || source.format_.nBitsPerSample != format_.nBitsPerSample) return 0;
    const int channels = planes_.GetChannels(), sourceChannels = source.planes_.GetChannels();
    const bool needsCopy = gain != 1 || &source == this;    // a sum may not read what it writes
    auto add = [&](int from, int to) {
        const void* plane = source.GetChannelPtr(from);
        AddPlane(needsCopy ? Scaled(plane, gain, size_t(samples)) : plane, GetChannelPtr(to), size_t(samples));
    };
    for (int c = 0; c < std::min(channels, sourceChannels); ++c) add(c, c);
    FoldChannels(sourceChannels, channels, add, source.sides_);
    return samples;
}

// Each ramp starts at `current`, and what it has reached is stored for the next frame. That
// happens with `silent` too, which changes only the output record.
void TrackAudioBuffer::TrackMetersProcess(TrackGains* gains, Z_AUDIO_TRACK_LOUDNESS* input,
                                          Z_AUDIO_TRACK_LOUDNESS* output, bool silent) {
    if (samples_ == 0) return;
    const auto samples = size_t(samples_);
    for (size_t c = 0; c < size_t(format_.nChannels); ++c) {
        double gain = gains ? gains->current[c] : 1, step = gains ? gains->step[c] : 0;
        const bool lands = gains && LandOnTarget(gain, step, gains->target[c], samples);
        const ChannelLevels levels = TrackChannelMeters(int(c), gain, step);
        // A ramp that ends takes the target itself, not the sum of its steps: rounding could leave
        // that just beside 1, and MeasureAndApply() would go on multiplying.
        if (gains) gains->current[c] = lands ? gains->target[c] : gain;
        if (lands) gains->step[c] = 0;
        if (input) Store(levels.before, c, *input);
        if (output) Store(silent ? Levels{-100, -100, -100} : levels.after, c, *output);
    }
    // A fade of all places must be over when a later frame brings more channels.
    for (size_t c = size_t(format_.nChannels); gains && c < TrackGains::kPlaces; ++c) {
        const bool lands = LandOnTarget(gains->current[c], gains->step[c], gains->target[c], samples);
        // There is no sound to go through, so the frame is one addition: 1 with a step of -0.001
        // is at 0.52 after 480 samples.
        gains->current[c] = lands ? gains->target[c] : gains->current[c] + gains->step[c] * double(samples);
        if (lands) gains->step[c] = 0;
    }
    if (input) input->nValidChannels = format_.nChannels;
    if (output) output->nValidChannels = format_.nChannels;
}

template <class Sample>
TrackAudioBuffer::ChannelLevels TrackAudioBuffer::MeasureAndApply(Sample* plane, double& gain, double step) const {
    const auto samples = size_t(samples_);
    const Levels before = MeasureLevels(plane, samples);
    // Sound that isn't changed needs no second measurement and isn't written to.
    if (gain == 1 && step == 0) return {before, before};
    ApplyGain(plane, samples, gain, step);
    return {before, MeasureLevels(plane, samples)};
}

TrackAudioBuffer::ChannelLevels TrackAudioBuffer::TrackChannelMeters(int channel, double& gain, double step) {
    void* plane = GetChannelPtr(channel);
    if (format_.nBitsPerSample == 16) return MeasureAndApply(static_cast<int16_t*>(plane), gain, step);
    if (format_.nBitsPerSample != 32) return MeasureAndApply(static_cast<float*>(plane), gain, step);

    // 32-bit integers are measured and scaled as floats in scratch_. A float has only 24
    // significant bits, so the plane is written back only if a gain was at work.
    const auto samples = size_t(samples_);
    const bool changes = gain != 1 || step != 0;
    scratch_.resize(samples * sizeof(float));
    ConvertRow(SampleType::Int32, plane, SampleType::Float, scratch_.data(), samples, FullScale::PowerOfTwo);
    const ChannelLevels levels = MeasureAndApply(reinterpret_cast<float*>(scratch_.data()), gain, step);
    if (changes)
        ConvertRow(SampleType::Float, scratch_.data(), SampleType::Int32, plane, samples, FullScale::PowerOfTwo);
    return levels;
}

}    // namespace nolvaret
