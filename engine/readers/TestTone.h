// A sine for test pictures.
#pragma once
#include <nolvaret/Records.h>

#include <vector>

namespace nolvaret {

// Writes the same sine into every channel, from where `phase` left off. `level` is its peak, 1.0 full scale. Only
// 16-bit sound has a tone: E_INVALIDARG for any other, and for a frequency from half the sample rate on.
HRESULT GenerateTone(std::vector<int16_t>& samples, const Z_AUD_PROPS& format, int32_t frequency, double level,
                     int32_t* phase);

}    // namespace nolvaret
