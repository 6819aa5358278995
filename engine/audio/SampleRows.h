// One row of samples from one width into another: the loops under everything that changes the width of sound.
#pragma once
#include <nolvaret/Records.h>

#include <cstddef>

namespace nolvaret {

// How a sample lies in memory. 20-bit sound lies in 24 bits.
enum class SampleType { Int16, Int24, Int32, Float };

SampleType InterleavedType(const Z_AUD_PROPS& format);    // in a frame, a file or a device's buffer
SampleType PlaneType(const Z_AUD_PROPS& format);          // in planes: Int16, or Float for everything but 16 bits
constexpr size_t SampleBytes(SampleType type) {
    return type == SampleType::Int16 ? 2 : type == SampleType::Int24 ? 3 : 4;
}

// Where floats and integers of 16 and 24 bits meet. Both rules stand because callers compare exact values.
enum class FullScale {
    Symmetric,     // the lowest and the highest integer are -1.0 and 1.0, so 0 is half a step above 0.0
    PowerOfTwo,    // 0 is 0.0, the lowest integer is -1.0, 1.0 is cut to the highest
};

// `count` samples, packed in both rows, which must not overlap. Rounds to nearest (ties to even) and saturates.
void ConvertRow(SampleType from, const void* source, SampleType to, void* destination, size_t count, FullScale scale);

}    // namespace nolvaret
