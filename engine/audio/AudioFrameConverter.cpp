/*
 * Turns interleaved blocks into another format by way of channel planes: split, fold, resample,
 * interleave. AudioConvertFrame serves the fixed target and keeps the result in its own block; it
 * goes through ConvertAudio twice, first for the room and then for the sound. The resampler's
 * state runs on between blocks until Configure meets other formats or another scale.
 */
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

// 1601.2 becomes 1601, then 1604.
size_t RoundUpToFour(double samples) { return (size_t(std::llround(samples)) + 3) & ~size_t(3); }

}    // namespace

const void* AudioFrameConverter::AudioConvertFrame(const Z_AUD_PROPS* source, const void* data, size_t* bytes,
                                                   bool copy, double speed, bool resample) {
    if (!AudioPropsIsValid(source) || !AudioPropsIsValid(&target_) || !data || !bytes) return nullptr;
    // Equal formats still need a conversion when the speed isn't 1.
    const bool isSame = AudioPropsMatch(source, &target_) && speed == 1;
    if (isSame && !copy) return data;
    const HRESULT hr = ComCall([&] {
        if (!isSame) return ConvertToBlock(*source, data, bytes, speed, resample);
        // The block only grows, so blocks of similar size don't allocate again.
        block_.resize(std::max(block_.size(), *bytes));
        std::memcpy(block_.data(), data, *bytes);
        return S_OK;
    });
    return FAILED(hr) ? nullptr : block_.data();
}

HRESULT AudioFrameConverter::ConvertToBlock(const Z_AUD_PROPS& source, const void* data, size_t* bytes, double speed,
                                            bool resample) {
    // Speed 2 makes the sound half as long: with resample scale is 0.5 and stretch 1, without it
    // scale is 1 and stretch 0.5. A speed of 0 or less counts as 1.
    const double longer = speed > 0 ? 1 / speed : 1, scale = resample ? longer : 1, stretch = resample ? 1 : longer;
    size_t produced = 0;
    // Without output this only asks for the room and leaves the resampler's stream alone.
    if (HRESULT hr = ConvertAudio(&source, &target_, data, *bytes, nullptr, &produced, scale); FAILED(hr)) return hr;
    const auto frame = size_t(AudioBlockAlign(&target_));
    // The full conversion has to fit before it is shortened, so the factor is never below 1; the
    // extra frame covers rounding.
    const double room = double(produced) * std::max(stretch, 1.0) + double(frame);
    // A tiny speed can make the room huge or infinite, which must be caught before the cast to
    // size_t.
    if (!(room <= INT32_MAX)) return E_OUTOFMEMORY;
    block_.resize(std::max(block_.size(), size_t(room)));
    if (HRESULT hr = ConvertAudio(&source, &target_, data, *bytes, block_.data(), &produced, scale); FAILED(hr))
        return hr;
    if (stretch != 1) {
        // In whole frames: 1600 at a stretch of 0.5 become 800.
        const size_t n = produced / frame, m = size_t(std::llround(double(n) * stretch));
        SpreadChannels(block_.data(), n, block_.data(), m, frame);
        produced = m * frame;
    }
    *bytes = produced;
    return S_OK;
}

HRESULT AudioFrameConverter::ConvertAudio(const Z_AUD_PROPS* source, const Z_AUD_PROPS* destination, const void* data,
                                          size_t bytes, void* output, size_t* outputBytes, double scale,
                                          std::span<const int> map, bool mixDown) {
    // Negated as a whole, so that a NaN scale is refused too.
    if (!source || !destination || !outputBytes || !(scale >= 0.1 && scale <= 10)) return E_INVALIDARG;
    if (!AudioPropsIsValid(source) || !AudioPropsIsValid(destination)) return AUDIO_E_FORMAT;
    const size_t samples = bytes / size_t(AudioBlockAlign(source)), frame = size_t(AudioBlockAlign(destination));
    // For 100 samples from 44100 to 48000 Hz the ratio is about 1.088: 101 is rounded up to 104,
    // which gives 113, and so room for 116 samples.
    const double ratio = destination->nSamplesPerSec * scale / source->nSamplesPerSec;
    // A stream of short blocks may give two samples more than its share.
    const size_t most =
        RoundUpToFour(std::max(double(RoundUpToFour(double(samples + 1))) * ratio, double(samples) * ratio + 2));
    if (!output) {
        *outputBytes = most * frame;
        return S_OK;
    }
    // Measured against the largest result, not the actual one: a caller has to bring the full room
    // even if less is written.
    if (*outputBytes < most * frame) return E_OUTOFMEMORY;
    if (!data) return E_POINTER;
    return ComCall([&] {
        // Must come first, since planes_ and the resampler decide how ConvertPlanes reads the
        // data.
        Configure(*source, *destination, scale);
        const size_t done = std::min(ConvertPlanes(data, samples, mixDown), most);
        void* ordered[kMaxAudioChannels];
        // Channels behind the end of the map keep their own number, and entries out of range go to
        // the nearest channel: with two outputs, a 5 means channel 1.
        for (int c = 0; c < to_.nChannels; ++c)
            ordered[c] =
                converted_.GetChannelPtr(size_t(c) < map.size() ? std::clamp(map[size_t(c)], 0, to_.nChannels - 1) : c);
        Interleave(planes_, ordered, done, output, &to_);
        *outputBytes = done * frame;
        return S_OK;
    });
}

void AudioFrameConverter::Configure(const Z_AUD_PROPS& source, const Z_AUD_PROPS& destination, double scale) {
    // Returning early keeps the resampler's history, so that blocks join without a break. scale_
    // starts at 0, which ConvertAudio refuses, so the first call sets everything up.
    if (AudioPropsMatch(&source, &from_) && AudioPropsMatch(&destination, &to_) && scale == scale_) return;
    // Integer planes only if both ends have 16 bits, else floats.
    planes_.nBitsPerSample = source.nBitsPerSample == 16 && destination.nBitsPerSample == 16 ? 16 : -32;
    resampler_ = {};
    // The scale is hidden in the output rate: 48000 at a scale of 0.5 is resampled to 24000, half
    // as many samples.
    resampler_.Configure(source.nSamplesPerSec, int32_t(std::lround(destination.nSamplesPerSec * scale)),
                         PlaneType(planes_));
    from_ = source;
    to_ = destination;
    scale_ = scale;
}

// Fills converted_ and returns its samples.
size_t AudioFrameConverter::ConvertPlanes(const void* data, size_t samples, bool mixDown) {
    const size_t width = SampleBytes(PlaneType(planes_));
    const int channels = std::min(from_.nChannels, to_.nChannels);
    input_.Allocate(samples * width, from_.nChannels, false);
    Deinterleave(from_, data, samples, input_.FillChannelPointers(), &planes_);
    // Folding before resampling means that surplus channels needn't be resampled.
    if (mixDown) FoldInput(channels);

    converted_.Allocate(resampler_.OutputRoom(samples) * width, to_.nChannels, channels < to_.nChannels);
    const size_t done =
        resampler_.Process(input_.FillChannelPointers(), samples, converted_.FillChannelPointers(), size_t(channels));
    // Only channel 0 went through the resampler; the copy lets mono sound on the first two
    // channels.
    if (from_.nChannels == 1 && to_.nChannels > 1)
        std::memcpy(converted_.GetChannelPtr(1), converted_.GetChannelPtr(0), done * width);
    return done;
}

void AudioFrameConverter::FoldInput(int channels) {
    // The planes have the type that Configure chose, and the sums must be made in the same one.
    const bool isInteger = planes_.nBitsPerSample == 16;
    const size_t samples = input_.GetLength() / (isInteger ? 2 : 4);
    FoldChannels(input_.GetChannels(), channels, [&](int from, int to) {
        if (isInteger)
            AddPlane16s(input_.Plane<int16_t>(from), input_.Plane<int16_t>(to), samples);
        else
            AddPlane32f(input_.Plane<float>(from), input_.Plane<float>(to), samples);
    });
}

}    // namespace nolvaret
