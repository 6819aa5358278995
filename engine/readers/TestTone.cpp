#include "readers/TestTone.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

// The most negative value is left out, so that both halves of the wave are equal.
int16_t Quantize(double value) {
    return static_cast<int16_t>(std::max<int64_t>(RoundToInt64(INT32_MAX * value) >> 16, -INT16_MAX));
}

}    // namespace

HRESULT GenerateTone(std::vector<int16_t>& samples, const Z_AUD_PROPS& format, int32_t frequency, double level,
                     int32_t* phase) {
    const int32_t rate = format.nSamplesPerSec;
    if (format.nBitsPerSample != 16 || format.nChannels < 1 || frequency < 1 || frequency >= rate / 2.0)
        return E_INVALIDARG;
    if (!(std::abs(level) <= 1.0)) return E_INVALIDARG;
    const double step = 2 * std::numbers::pi * frequency / rate;
    int32_t n = *phase % rate;
    for (size_t at = 0; at + format.nChannels <= samples.size(); at += format.nChannels) {
        std::fill_n(samples.begin() + static_cast<ptrdiff_t>(at), format.nChannels,
                    Quantize(level * std::sin(step * n)));
        n = n + 1 == rate ? 0 : n + 1;
    }
    *phase = n;
    return S_OK;
}

}    // namespace nolvaret
