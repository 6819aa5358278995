// Interleaved PCM of any width into planes and back.
//
// A plane's pointer may be null: that channel is left out, so its interleaved samples keep every bit. `output` and
// `target` formats that are null mean the first format. Interleaved samples need no alignment.
#pragma once
#include <nolvaret/Records.h>

#include <cstddef>
#include <cstdint>

namespace nolvaret {

// Fills one plane for each channel of `source`, in the form that planes of `target` have.
void Deinterleave(const Z_AUD_PROPS& source, const void* interleaved, size_t samples, void* const* planes,
                  const Z_AUD_PROPS* target = nullptr);

// Writes the output format's channels from planes of the format `held`.
void Interleave(const Z_AUD_PROPS& held, const void* const* planes, size_t samples, void* interleaved,
                const Z_AUD_PROPS* output = nullptr);

// The same, but channel c begins at c * max(samples * output width, stride) bytes. Here 0.5 becomes 16384 in 16 bits,
// in interleaved output 16383 (see FullScale).
void InterleaveToPlanes(const Z_AUD_PROPS& held, const void* const* planes, size_t samples, void* area,
                        const Z_AUD_PROPS* output = nullptr, size_t stride = 0);

// The bare transpositions: plane c, sample i is value i * channels + c.
void Deinterleave32(const void* interleaved, size_t channels, size_t samples, void* const* planes);
void Interleave32(const void* const* planes, size_t channels, size_t samples, void* interleaved);
void Deinterleave16(const void* interleaved, size_t channels, size_t samples, void* const* planes);
void Interleave16(const void* const* planes, size_t channels, size_t samples, void* interleaved);

}    // namespace nolvaret
