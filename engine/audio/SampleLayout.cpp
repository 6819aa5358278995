#include "audio/SampleLayout.h"

#include <algorithm>
#include <cstring>

#include "audio/SampleRows.h"

namespace nolvaret {
namespace {

template <class Sample>
void Split(const void* interleaved, size_t channels, size_t samples, void* const* planes, size_t first) {
    auto* in = static_cast<const uint8_t*>(interleaved);
    for (size_t c = 0; c < channels; ++c) {
        if (!planes[c]) continue;
        auto* plane = static_cast<uint8_t*>(planes[c]) + first * sizeof(Sample);
        for (size_t i = 0; i < samples; ++i)
            std::memcpy(plane + i * sizeof(Sample), in + (i * channels + c) * sizeof(Sample), sizeof(Sample));
    }
}

template <class Sample>
void Join(const void* const* planes, size_t first, size_t channels, size_t samples, void* interleaved) {
    auto* out = static_cast<uint8_t*>(interleaved);
    for (size_t c = 0; c < channels; ++c) {
        if (!planes[c]) continue;
        auto* plane = static_cast<const uint8_t*>(planes[c]) + first * sizeof(Sample);
        for (size_t i = 0; i < samples; ++i)
            std::memcpy(out + (i * channels + c) * sizeof(Sample), plane + i * sizeof(Sample), sizeof(Sample));
    }
}

}    // namespace

void Deinterleave(const Z_AUD_PROPS& source, const void* interleaved, size_t samples, void* const* planes,
                  const Z_AUD_PROPS* target) {
    const size_t channels = size_t(std::max(source.nChannels, 0));
    const SampleType from = InterleavedType(source), to = PlaneType(target ? *target : source);
    const FullScale scale = to == SampleType::Float ? FullScale::Symmetric : FullScale::PowerOfTwo;
    auto* in = static_cast<const uint8_t*>(interleaved);
    for (size_t c = 0; c < channels; ++c) {
        if (!planes[c]) continue;
        auto* plane = static_cast<uint8_t*>(planes[c]);
        for (size_t i = 0; i < samples; ++i)
            ConvertRow(from, in + (i * channels + c) * SampleBytes(from), to, plane + i * SampleBytes(to), 1, scale);
    }
}

void Interleave(const Z_AUD_PROPS& held, const void* const* planes, size_t samples, void* interleaved,
                const Z_AUD_PROPS* output) {
    const Z_AUD_PROPS& format = output ? *output : held;
    const size_t channels = size_t(std::max(format.nChannels, 0));
    const SampleType from = PlaneType(held), to = InterleavedType(format);
    const FullScale scale = from == SampleType::Float ? FullScale::Symmetric : FullScale::PowerOfTwo;
    auto* out = static_cast<uint8_t*>(interleaved);
    for (size_t c = 0; c < channels; ++c) {
        if (!planes[c]) continue;
        auto* plane = static_cast<const uint8_t*>(planes[c]);
        for (size_t i = 0; i < samples; ++i)
            ConvertRow(from, plane + i * SampleBytes(from), to, out + (i * channels + c) * SampleBytes(to), 1, scale);
    }
}

void InterleaveToPlanes(const Z_AUD_PROPS& held, const void* const* planes, size_t samples, void* area,
                        const Z_AUD_PROPS* output, size_t stride) {
    const Z_AUD_PROPS& format = output ? *output : held;
    const SampleType from = PlaneType(held), to = InterleavedType(format);
    const size_t step = std::max(samples * SampleBytes(to), stride);
    for (size_t c = 0; c < size_t(std::max(format.nChannels, 0)); ++c)
        if (planes[c])
            ConvertRow(from, planes[c], to, static_cast<uint8_t*>(area) + c * step, samples, FullScale::PowerOfTwo);
}

void Deinterleave32(const void* interleaved, size_t channels, size_t samples, void* const* planes) {
    Split<uint32_t>(interleaved, channels, samples, planes, 0);
}

void Interleave32(const void* const* planes, size_t channels, size_t samples, void* interleaved) {
    Join<uint32_t>(planes, 0, channels, samples, interleaved);
}

void Deinterleave16(const void* interleaved, size_t channels, size_t samples, void* const* planes) {
    Split<uint16_t>(interleaved, channels, samples, planes, 0);
}

void Interleave16(const void* const* planes, size_t channels, size_t samples, void* interleaved) {
    Join<uint16_t>(planes, 0, channels, samples, interleaved);
}

}    // namespace nolvaret
