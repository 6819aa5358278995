#include "audio/SampleRows.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace nolvaret {
namespace {

struct Int24 {
    uint8_t bytes[3];    // low byte first
};

int32_t Value(int16_t sample) { return sample; }
int32_t Value(int32_t sample) { return sample; }
int32_t Value(Int24 sample) {
    return int32_t(uint32_t(sample.bytes[0]) << 8 | uint32_t(sample.bytes[1]) << 16 |
                   uint32_t(sample.bytes[2]) << 24) >>
           8;
}

void Store(int32_t value, int16_t& sample) { sample = int16_t(value); }
void Store(int32_t value, int32_t& sample) { sample = value; }
void Store(int32_t value, Int24& sample) { sample = {{uint8_t(value), uint8_t(value >> 8), uint8_t(value >> 16)}}; }

template <class Sample>
constexpr int kBits = sizeof(Sample) * 8;
template <class Sample>
constexpr double kHighest = double((int64_t(1) << (kBits<Sample> - 1)) - 1);

template <class To>
int32_t Round(double value) {
    // A comparison with NaN is false: it becomes the lowest value, never an undefined conversion.
    if (!(value > -kHighest<To> - 1)) return int32_t(-kHighest<To> - 1);
    return value >= kHighest<To> ? int32_t(kHighest<To>) : int32_t(std::nearbyint(value));
}

template <class From, class To>
void Convert(const From& from, To& to, FullScale scale) {
    if constexpr (std::is_same_v<From, To>)
        to = from;
    else if constexpr (std::is_same_v<To, float>)
        to = sizeof(From) == 4 || scale == FullScale::PowerOfTwo
                 ? float(Value(from)) * float(1 / (kHighest<From> + 1))
                 : float(2 * int64_t(Value(from)) + 1) / float(2 * kHighest<From> + 1);
    else if constexpr (std::is_same_v<From, float>)
        Store(Round<To>(sizeof(To) == 4 || scale == FullScale::PowerOfTwo ? from * (kHighest<To> + 1)
                                                                          : from * (kHighest<To> + 0.5) - 0.5),
              to);
    else
        Store(Round<To>(std::ldexp(double(Value(from)), kBits<To> - kBits<From>)), to);
}

template <class From, class To>
void Row(const void* source, void* destination, size_t count, FullScale scale) {
    auto* in = static_cast<const uint8_t*>(source);
    auto* out = static_cast<uint8_t*>(destination);
    for (size_t i = 0; i < count; ++i) {
        From from;
        To to;
        std::memcpy(&from, in + i * sizeof(From), sizeof(From));
        Convert(from, to, scale);
        std::memcpy(out + i * sizeof(To), &to, sizeof(To));
    }
}

using RowFn = void (*)(const void*, void*, size_t, FullScale);
template <class From>
constexpr RowFn kRowsFrom[] = {Row<From, int16_t>, Row<From, Int24>, Row<From, int32_t>, Row<From, float>};
constexpr const RowFn* kRows[] = {kRowsFrom<int16_t>, kRowsFrom<Int24>, kRowsFrom<int32_t>, kRowsFrom<float>};

}    // namespace

SampleType InterleavedType(const Z_AUD_PROPS& format) {
    if (format.nBitsPerSample < 0) return SampleType::Float;
    return format.nBitsPerSample <= 16   ? SampleType::Int16
           : format.nBitsPerSample <= 24 ? SampleType::Int24
                                         : SampleType::Int32;
}

SampleType PlaneType(const Z_AUD_PROPS& format) {
    return format.nBitsPerSample == 16 ? SampleType::Int16 : SampleType::Float;
}

void ConvertRowPlain(SampleType from, const void* source, SampleType to, void* destination, size_t count,
                     FullScale scale) {
    kRows[size_t(from)][size_t(to)](source, destination, count, scale);
}

void ConvertRow(SampleType from, const void* source, SampleType to, void* destination, size_t count, FullScale scale) {
    if (from == to)
        std::memcpy(destination, source, count * SampleBytes(from));
    else
        ConvertRowPlain(from, source, to, destination, count, scale);
}

}    // namespace nolvaret
