/*
 * Mixes one sound buffer onto another, each with its own linear gain. MixAudioBuffers settles
 * format, length and gains, and PlanesToMix brings the source to the destination's sample width,
 * in a copy wherever samples will change. The maps then pick the planes that meet, and MixPlanes
 * scales both sides before it adds them. The destination's width decides whether this happens in
 * 16-bit integers or in floats.
 */
#include "audio/MixAudioBuffers.h"

#include <algorithm>

#include "audio/ChannelMaps.h"
#include "audio/LevelMeters.h"

namespace nolvaret {
namespace {

// Gain 0.5 comes to 511.98, which is rounded to 512 and halves exactly. Gain 32 comes to 32767,
// the highest factor that the ramp lets through.
constexpr double kOne = 32767.0 / 32;    // the factor for 1.0, in 1/1024
constexpr int kBits = 10;

void Scale(int16_t* samples, size_t count, MixGain gain) {
    if (gain.gain != 1 || gain.step != 0) ApplyFixedGain(samples, count, gain.gain, gain.step, kOne, kBits);
}
// ApplyGain moves the gain on, but only in this call's own copy, so every plane of a buffer starts
// at the same gain.
void Scale(float* samples, size_t count, MixGain gain) { ApplyGain(samples, count, gain.gain, gain.step); }

void Add(const int16_t* source, int16_t* destination, size_t count) { AddPlane16s(source, destination, count); }
void Add(const float* source, float* destination, size_t count) { AddPlane32f(source, destination, count); }

template <class Sample>
void ScaleEach(const std::vector<uint8_t*>& planes, size_t count, MixGain gain) {
    for (auto plane = planes.begin(); plane != planes.end(); ++plane)
        if (*plane && std::find(planes.begin(), plane, *plane) == plane)    // a map may name a channel twice
            Scale(reinterpret_cast<Sample*>(*plane), count, gain);
}

// The source planes are ours to change.
template <class Sample>
void MixPlanes(std::vector<uint8_t*> source, std::vector<uint8_t*> destination, size_t count, MixGain sourceGain,
               MixGain destinationGain) {
    // Channels without a counterpart are left out of everything, the destination's gain included.
    const size_t channels = std::min(source.size(), destination.size());
    source.resize(channels);
    destination.resize(channels);
    ScaleEach<Sample>(source, count, sourceGain);
    // Has to come before the adding, or the destination's gain would act on the source as well.
    ScaleEach<Sample>(destination, count, destinationGain);
    for (size_t c = 0; c < channels; ++c)
        if (source[c] && destination[c])
            Add(reinterpret_cast<Sample*>(source[c]), reinterpret_cast<Sample*>(destination[c]), count);
}

// The source's planes in that width. What is going to be scaled is a copy.
ZChannelsBuffer& PlanesToMix(ZAudioBuffer2& source, size_t width, MixGain gain, ZChannelsBuffer& copy) {
    // The original is handed out only for equal widths and a gain that changes nothing, which is
    // what lets MixPlanes scale in place without touching the caller's source.
    if (width < source.SampleBytes())
        source.Channels().CopyConvert32fTo16(copy);
    else if (width > source.SampleBytes())
        source.Channels().CopyConvert16To32f(copy);
    else if (gain.gain != 1 || gain.step != 0)
        source.Channels().CopyConvert(copy);
    else
        return source.Channels();
    return copy;
}

}    // namespace

int32_t MixAudioBuffers(ZAudioBuffer2& destination, ZAudioBuffer2* source, int32_t maximum, MixGain sourceGain,
                        MixGain destinationGain, std::string_view sourceMap, std::string_view destinationMap) {
    if (!source) return E_INVALIDARG;
    if (destination.IsDisabled()) return 0;
    auto limited = [=](int32_t samples) { return maximum > 0 ? std::min(samples, maximum) : samples; };
    if (!destination.IsReady()) {
        const int32_t count = limited(source->GetLengthSamples());
        if (HRESULT hr = destination.Prepare(&source->Format(), count); FAILED(hr)) return hr;
    }
    if (source->Format().nSamplesPerSec != destination.Format().nSamplesPerSec) return -1;
    // Taken anew, as a destination that was ready before may be shorter than the source.
    const int32_t count = limited(std::min(source->GetLengthSamples(), destination.GetLengthSamples()));
    if (count == 0) return count;
    // Must precede the next line, which clears the source's step: a source step of 0.001 has to
    // give -0.001 here even if the source starts at gain 0.
    if (destinationGain.step <= -1) destinationGain.step = -sourceGain.step;
    if (sourceGain.gain <= 0) sourceGain = {0, 0};

    // Lives until the end of the function, because the plane pointers may lead into it.
    ZChannelsBuffer copy;
    const size_t width = destination.SampleBytes();
    ZChannelsBuffer& planes = PlanesToMix(*source, width, sourceGain, copy);
    const std::vector<uint8_t*> from = ChannelMapView(planes, sourceMap);
    const std::vector<uint8_t*> to = ChannelMapView(destination.Channels(), destinationMap);
    if (width == 2)
        MixPlanes<int16_t>(from, to, size_t(count), sourceGain, destinationGain);
    else
        MixPlanes<float>(from, to, size_t(count), sourceGain, destinationGain);
    return count;
}

}    // namespace nolvaret
