// Channels of a frame's sound, which lies interleaved in one block. Formats are valid ones, channels below their count.
#pragma once
#include <nolvaret/Records.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "formats/AudioProps.h"

namespace nolvaret {

inline constexpr uint32_t kAllChannels = ~uint32_t(0);

// Plane c is channel c; a null one is left out and keeps every bit. 16-bit integers for 16 bits, else floats.
using Planes = std::array<void*, kMaxAudioChannels>;
size_t PlaneBytes(const Z_AUD_PROPS& format, size_t samples);
void ReadPlanes(const Z_AUD_PROPS& format, const void* sound, size_t samples, const Planes& planes);
void WritePlanes(const Z_AUD_PROPS& format, void* sound, size_t samples, const Planes& planes);

// New channel i takes the old one that `map` names there; silence when there is none. Writes map.size() channels.
void RemapChannels(const Z_AUD_PROPS& format, const void* sound, size_t samples, const std::vector<int>& map,
                   void* remapped);

// Into another width and number of channels; new ones are silent.
void ConvertChannels(const Z_AUD_PROPS& format, const void* sound, size_t samples, const Z_AUD_PROPS& target,
                     void* converted);

// An even ramp in amplitude over the channels of a bit mask, then the levels of all. What the sound was before goes
// into the original record if that has no channels yet.
void RampAndMeasure(const Z_AUD_PROPS& format, void* sound, size_t samples, uint32_t channels, double startDb,
                    double endDb, Z_ANC_DATA* levels);

}    // namespace nolvaret
