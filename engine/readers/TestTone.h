// A sine for test pictures.
#pragma once
#include <nolvaret/Records.h>

#include <cstdint>
#include <vector>

namespace nolvaret {

// Writes the same sine into every channel of a frame's sound, from where `phase` left off. `level` is its peak, 1.0
// full scale. E_INVALIDARG: for a frequency from half the sample rate on there is no tone.
HRESULT GenerateTone(std::vector<uint8_t>& sound, const Z_AUD_PROPS& format, int32_t frequency, double level,
                     int32_t* phase);

}    // namespace nolvaret
