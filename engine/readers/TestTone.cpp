/*
 * Fills a buffer with a sine, computing one sample per block and copying it to the other channels.
 * The position goes in and out through phase, so consecutive buffers join without a jump.
 */
#include "readers/TestTone.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

#include "audio/SampleRows.h"
#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

// The most negative value is left out, so that both halves of the wave are equal.
void WriteSample(double value, SampleType type, uint8_t* sample) {
    const size_t bytes = SampleBytes(type);
    if (type == SampleType::Float) {
        const auto exact = static_cast<float>(value);
        std::memcpy(sample, &exact, bytes);
        return;
    }
    const int unused = 32 - 8 * static_cast<int>(bytes);
    // At 16 bits, 1.0 gives 2147483647 >> 16 = 32767, while -1.0 gives -32768 and is raised to
    // -32767.
    const auto code = static_cast<int32_t>(
        std::max<int64_t>(RoundToInt64(INT32_MAX * value) >> unused, -(int64_t{INT32_MAX} >> unused)));
    std::memcpy(sample, &code, bytes);
}

}    // namespace

HRESULT GenerateTone(std::vector<uint8_t>& sound, const Z_AUD_PROPS& format, int32_t frequency, double level,
                     int32_t* phase) {
    const int32_t rate = format.nSamplesPerSec;
    // This also turns away a rate of 0, before it can divide below.
    if (format.nChannels < 1 || frequency < 1 || frequency >= rate / 2.0) return E_INVALIDARG;
    // Written as a negation so that NaN fails too.
    if (!(std::abs(level) <= 1.0)) return E_INVALIDARG;
    const SampleType type = InterleavedType(format);
    const size_t width = SampleBytes(type), block = width * format.nChannels;
    const double step = 2 * std::numbers::pi * frequency / rate;
    // The frequency is whole, so a second holds whole periods and n can wrap at the rate.
    int32_t n = *phase % rate;
    for (size_t at = 0; at + block <= sound.size(); at += block) {
        uint8_t* const first = sound.data() + at;
        WriteSample(level * std::sin(step * n), type, first);
        for (size_t other = width; other < block; other += width) std::memcpy(first + other, first, width);
        n = n + 1 == rate ? 0 : n + 1;
    }
    *phase = n;
    return S_OK;
}

}    // namespace nolvaret
