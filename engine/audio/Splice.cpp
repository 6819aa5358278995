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

}    // namespace

void SpliceSound(ZAudioBuffer2& buffer, int32_t from, int32_t to) {
    const Z_AUD_PROPS format = buffer.Format();
    const int32_t fade =
        std::min(format.nSamplesPerSec / kFadesPerSecond, buffer.GetLengthSamples() - std::max(from, to));
    if (from == to || fade <= 0) return;
    for (int channel = 0; channel < format.nChannels; ++channel) {
        uint8_t* plane = buffer.GetChannelPtrAt(channel, 0);
        if (buffer.SampleBytes() == sizeof(int16_t))
            SplicePlane(reinterpret_cast<int16_t*>(plane), from, to, fade);
        else
            SplicePlane(reinterpret_cast<float*>(plane), from, to, fade);
    }
}

}    // namespace nolvaret
