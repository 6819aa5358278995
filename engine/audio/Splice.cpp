#include "audio/Splice.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

namespace nolvaret {
namespace {

constexpr int32_t kFadesPerSecond = 200;    // 5 ms: too long for a click, too short for an echo

template <class Sample>
void SplicePlane(Sample* plane, int32_t skipped, int32_t gap, int32_t length, int32_t fade) {
    Sample *heard = plane + skipped, *sound = heard + gap;
    const std::vector<Sample> unbroken(plane, plane + fade);
    std::memmove(sound, heard, length * sizeof(Sample));
    // To and fro where the gap is longer than the sound.
    const int32_t last = length - 1;
    for (int32_t i = 0; i < gap; ++i) heard[i] = sound[last - std::abs((gap - i) % (2 * last) - last)];
    for (int32_t i = 0; i < fade; ++i) {
        const float share = static_cast<float>(i) / static_cast<float>(fade);
        heard[i] = static_cast<Sample>(unbroken[i] + (heard[i] - unbroken[i]) * share);
    }
}

}    // namespace

void SpliceSound(ZAudioBuffer2& buffer, int32_t skipped, int32_t gap) {
    const int32_t length = buffer.GetLengthSamples() - skipped;
    if (length < 2 || skipped + gap == 0) return;
    const Z_AUD_PROPS format = buffer.Format();
    buffer.Channels().SetLength(size_t(skipped + gap + length) * buffer.SampleBytes(), -1, false);
    const int32_t fade = std::min(format.nSamplesPerSec / kFadesPerSecond, length);
    for (int channel = 0; channel < format.nChannels; ++channel) {
        uint8_t* plane = buffer.GetChannelPtrAt(channel, 0);
        if (buffer.SampleBytes() == sizeof(int16_t))
            SplicePlane(reinterpret_cast<int16_t*>(plane), skipped, gap, length, fade);
        else
            SplicePlane(reinterpret_cast<float*>(plane), skipped, gap, length, fade);
    }
}

}    // namespace nolvaret
