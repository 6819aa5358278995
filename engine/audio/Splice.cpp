#include "audio/Splice.h"

#include <algorithm>
#include <vector>

namespace nolvaret {
namespace {

constexpr int32_t kFadesPerSecond = 200;    // 5 ms: too long for a click, too short for an echo

template <class Sample>
void SplicePlane(Sample* plane, int32_t from, int32_t to, int32_t fade) {
    const std::vector<Sample> unbroken(plane + from, plane + from + fade);
    for (int32_t i = 0; i < fade; ++i) {
        const float share = static_cast<float>(i) / static_cast<float>(fade);
        plane[to + i] = static_cast<Sample>(unbroken[i] + (plane[to + i] - unbroken[i]) * share);
    }
}

// Near the end it changes over to the same sound `samples` later.
template <class Sample>
void StretchPlane(Sample* plane, int32_t end, int32_t samples, int32_t fade) {
    const int32_t begin = end - fade;
    const std::vector<Sample> later(plane + begin - samples, plane + end);
    for (int32_t i = 0; i < fade; ++i) {
        const float share = static_cast<float>(i) / static_cast<float>(fade);
        plane[begin + i] = static_cast<Sample>(plane[begin + i] + (later[i] - plane[begin + i]) * share);
    }
    std::copy(later.begin() + fade, later.end(), plane + end);
}

template <class Work>
void ForEachPlane(ZAudioBuffer2& buffer, Work work) {
    for (int channel = 0; channel < buffer.Format().nChannels; ++channel) {
        uint8_t* plane = buffer.GetChannelPtrAt(channel, 0);
        if (buffer.SampleBytes() == sizeof(int16_t))
            work(reinterpret_cast<int16_t*>(plane));
        else
            work(reinterpret_cast<float*>(plane));
    }
}

}    // namespace

void SpliceSound(ZAudioBuffer2& buffer, int32_t from, int32_t to) {
    const int32_t fade =
        std::min(buffer.Format().nSamplesPerSec / kFadesPerSecond, buffer.GetLengthSamples() - std::max(from, to));
    if (from == to || fade <= 0) return;
    ForEachPlane(buffer, [=](auto* plane) { SplicePlane(plane, from, to, fade); });
}

void CutSound(ZAudioBuffer2& buffer, int32_t from, int32_t to) {
    if (to <= from) return;
    SpliceSound(buffer, from, to);
    ForEachPlane(buffer, [=](auto* plane) { std::copy_backward(plane, plane + from, plane + to); });
    buffer.Remove(to - from);
}

bool StretchSound(ZAudioBuffer2& buffer, int32_t from, int32_t samples) {
    const int32_t end = buffer.GetLengthSamples(),
                  fade = std::min(buffer.Format().nSamplesPerSec / kFadesPerSecond, end - from - samples);
    if (samples <= 0 || fade <= 0) return false;
    buffer.Channels().SetLength(static_cast<size_t>(end + samples) * buffer.SampleBytes(), -1, false);
    ForEachPlane(buffer, [=](auto* plane) { StretchPlane(plane, end, samples, fade); });
    return true;
}

}    // namespace nolvaret
