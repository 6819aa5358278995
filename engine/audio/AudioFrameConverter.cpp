#include "audio/AudioFrameConverter.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "audio/ChannelMaps.h"
#include "audio/LevelMeters.h"
#include "audio/SampleLayout.h"
#include "formats/AudioProps.h"
#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

size_t RoundUpToFour(double samples) { return (size_t(std::llround(samples)) + 3) & ~size_t(3); }

}    // namespace

const void* AudioFrameConverter::AudioConvertFrame(const Z_AUD_PROPS* source, const void* data, size_t* bytes,
                                                   bool copy, double speed, bool resample) {
    if (!AudioPropsIsValid(source) || !AudioPropsIsValid(&target_) || !data || !bytes) return nullptr;
    const void* result = nullptr;
    ComCall([&] {
        if (AudioPropsMatch(source, &target_) && speed == 1) {
            if (copy) {
                block_.resize(std::max(block_.size(), *bytes));
                std::memcpy(block_.data(), data, *bytes);
            }
            result = copy ? block_.data() : data;
            return S_OK;
        }
        const double scale = resample && speed > 0 ? 1 / speed : 1;
        size_t produced = 0;
        if (HRESULT hr = ConvertAudio(source, &target_, data, *bytes, nullptr, &produced, scale); FAILED(hr)) return hr;
        const auto block = size_t(AudioBlockAlign(&target_));
        const double stretch = resample || speed <= 0 ? 1 : 1 / speed;
        const double room = double(produced) * std::max(stretch, 1.0) + double(block);
        if (!(room <= INT32_MAX)) return E_OUTOFMEMORY;
        block_.resize(std::max(block_.size(), size_t(room)));
        if (HRESULT hr = ConvertAudio(source, &target_, data, *bytes, block_.data(), &produced, scale); FAILED(hr))
            return hr;
        if (stretch != 1) {
            const size_t n = produced / block, m = size_t(std::llround(double(n) * stretch));
            SpreadChannels(block_.data(), n, block_.data(), m, block);
            produced = m * block;
        }
        *bytes = produced;
        result = block_.data();
        return S_OK;
    });
    return result;
}

HRESULT AudioFrameConverter::ConvertAudio(const Z_AUD_PROPS* source, const Z_AUD_PROPS* destination, const void* data,
                                          size_t bytes, void* output, size_t* outputBytes, double scale,
                                          std::span<const int> map, bool mixDown) {
    if (!source || !destination || !outputBytes || !(scale >= 0.1 && scale <= 10)) return E_INVALIDARG;
    if (!AudioPropsIsValid(source) || !AudioPropsIsValid(destination)) return AUDIO_E_FORMAT;
    const size_t samples = bytes / size_t(AudioBlockAlign(source)), block = size_t(AudioBlockAlign(destination));
    const double ratio = destination->nSamplesPerSec * scale / source->nSamplesPerSec;
    const size_t room = RoundUpToFour(double(RoundUpToFour(double(samples + 1))) * ratio) * block;
    if (!output) {
        *outputBytes = room;
        return S_OK;
    }
    if (*outputBytes < room) return E_OUTOFMEMORY;
    if (!data) return E_POINTER;

    return ComCall([&] {
        const bool isInteger = source->nBitsPerSample == 16 && destination->nBitsPerSample == 16;
        const SampleType type = isInteger ? SampleType::Int16 : SampleType::Float;
        const Z_AUD_PROPS planes{0, 0, isInteger ? 16 : -32, 0};
        if (!AudioPropsMatch(source, &from_) || !AudioPropsMatch(destination, &to_) || scale != scale_) {
            resampler_ = {};
            resampler_.Configure(source->nSamplesPerSec, int32_t(std::lround(destination->nSamplesPerSec * scale)),
                                 type);
            from_ = *source, to_ = *destination, scale_ = scale;
        }
        const int channels = std::min(source->nChannels, destination->nChannels);
        input_.Allocate(samples * SampleBytes(type), source->nChannels, false);
        Deinterleave(*source, data, samples, input_.FillChannelPointers(), &planes);
        if (mixDown) FoldInput(channels, type);

        converted_.Allocate(resampler_.OutputRoom(samples) * SampleBytes(type), destination->nChannels,
                            channels < destination->nChannels);
        size_t done = resampler_.Process(input_.FillChannelPointers(), samples, converted_.FillChannelPointers(),
                                         size_t(channels));
        done = std::min(done, *outputBytes / block);
        if (source->nChannels == 1 && destination->nChannels > 1)
            std::memcpy(converted_.GetChannelPtr(1), converted_.GetChannelPtr(0), done * SampleBytes(type));

        void* ordered[kMaxAudioChannels];
        for (int c = 0; c < destination->nChannels; ++c)
            ordered[c] = converted_.GetChannelPtr(
                size_t(c) < map.size() ? std::clamp(map[size_t(c)], 0, destination->nChannels - 1) : c);
        Interleave(planes, ordered, done, output, destination);
        *outputBytes = done * block;
        return S_OK;
    });
}

void AudioFrameConverter::FoldInput(int channels, SampleType type) {
    const size_t samples = input_.GetLength() / SampleBytes(type);
    FoldChannels(input_.GetChannels(), channels, [&](int from, int to) {
        if (type == SampleType::Int16)
            AddPlane16s(input_.Plane<int16_t>(from), input_.Plane<int16_t>(to), samples);
        else
            AddPlane32f(input_.Plane<float>(from), input_.Plane<float>(to), samples);
    });
}

}    // namespace nolvaret
