/*
 * Converts packed rows between four sample types. ConvertRow copies rows of equal type and hands
 * the others to ConvertRowFast, built for the processor at hand, which looks up a function by
 * source and destination type. Each function runs one of the Convert overloads over the row. Rows
 * of 3-byte samples take a detour through blocks of Wide24: Widen24 comes before the conversion,
 * Narrow24 after it.
 */
#include "audio/SampleRows.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <type_traits>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "audio/SampleRows.cpp"
#include <hwy/foreach_target.h>
// After foreach_target.h
#include <hwy/highway.h>

// Compiled once for each kind of processor. The compiler turns these plain loops into good vector code by itself, but
// for samples of 3 bytes: those pass through 32 bits, in blocks that stay in the cache.
HWY_BEFORE_NAMESPACE();
namespace nolvaret::HWY_NAMESPACE {
namespace {
namespace hn = hwy::HWY_NAMESPACE;

constexpr float kHighest16 = 32767, kHighest24 = 8388607;

// To the nearest, ties to even, saturated. NaN becomes the lowest value.
template <class Float>
inline int32_t Round(Float value, Float highest) {
    // Clamps before the cast, as int32_t cannot hold every float. NaN fails the comparison and so
    // takes the lower bound.
    value = value > -highest - 1 ? value : -highest - 1;
    return int32_t(std::nearbyint(value < highest ? value : highest));
}

// 24 bits lie in the upper bits of 32 on both sides.
struct Wide24 {
    // A type of its own, so that the overloads of Convert can tell it from int32_t.
    int32_t bits;
};

// Symmetric: -32768 gives -65535 / 65535 = -1, and 32767 gives 1.
inline void Convert(int16_t from, float& to, FullScale scale) {
    to = scale == FullScale::Symmetric ? float(2 * from + 1) / 65535 : float(from) * (1.0f / 32768);
}
// The shift brings back the signed 24-bit value. Twice that plus one is at most 16777215, which a
// float still holds exactly.
inline void Convert(Wide24 from, float& to, FullScale scale) {
    to = scale == FullScale::Symmetric ? float(2 * (from.bits >> 8) + 1) / 16777215
                                       : float(from.bits) * (1.0f / 2147483648);
}
inline void Convert(int32_t from, float& to, FullScale) { to = float(from) * (1.0f / 2147483648); }

// 1.0 gives 32767.5 - 0.5 = 32767 by the symmetric rule; by powers of two it gives 32768, which
// Round cuts to 32767.
inline void Convert(float from, int16_t& to, FullScale scale) {
    to = int16_t(Round(scale == FullScale::Symmetric ? from * 32767.5f - 0.5f : from * 32768, kHighest16));
}
// The shift is done unsigned, so that negative values are well defined: -1 becomes 0xFFFFFF00.
inline void Convert(float from, Wide24& to, FullScale scale) {
    // In a double, since a float has no bits left for the half step.
    to.bits = int32_t(uint32_t(scale == FullScale::Symmetric ? Round(from * 8388607.5 - 0.5, double(kHighest24))
                                                             : Round(from * 8388608, kHighest24))
                      << 8);
}
inline void Convert(float from, int32_t& to, FullScale) {
    // 1.0 would be 2^31, one more than int32_t holds, hence the separate case. NaN fails both
    // tests and becomes the lowest value.
    to = from >= 1 ? INT32_MAX : int32_t(std::nearbyint((from > -1 ? from : -1) * 2147483648));
}

inline void Convert(int32_t from, int16_t& to, FullScale) {
    // Adding the lowest bit of the upper half settles ties toward even: 0x00018000 gives 0x8001
    // and goes up to 2, 0x00028000 gives 0x8000 and stays 2. From 0x7FFF8000 on the result would
    // be 32768, hence the min.
    const int32_t half = (from & 0xFFFF) + (from >> 16 & 1);
    to = int16_t(std::min((from >> 16) + (half > 0x8000 ? 1 : 0), 32767));
}
inline void Convert(Wide24 from, int16_t& to, FullScale scale) { Convert(from.bits, to, scale); }
inline void Convert(int16_t from, int32_t& to, FullScale) { to = from * 65536; }
inline void Convert(int16_t from, Wide24& to, FullScale) { to.bits = from * 65536; }
inline void Convert(int32_t from, Wide24& to, FullScale) { to.bits = from; }
inline void Convert(Wide24 from, int32_t& to, FullScale) { to = from.bits; }

// kScale is a template argument, so the rule is chosen once per row and not for each sample.
// memcpy allows rows at any address.
template <class From, class To, FullScale kScale>
void Loop(const uint8_t* HWY_RESTRICT source, uint8_t* HWY_RESTRICT destination, size_t count) {
    for (size_t i = 0; i < count; ++i) {
        From from;
        To to;
        std::memcpy(&from, source + i * sizeof(From), sizeof(From));
        Convert(from, to, kScale);
        std::memcpy(destination + i * sizeof(To), &to, sizeof(To));
    }
}

template <class From, class To>
void Row(const void* source, void* destination, size_t count, FullScale scale) {
    auto* in = static_cast<const uint8_t*>(source);
    auto* out = static_cast<uint8_t*>(destination);
    if (scale == FullScale::Symmetric)
        Loop<From, To, FullScale::Symmetric>(in, out, count);
    else
        Loop<From, To, FullScale::PowerOfTwo>(in, out, count);
}

// Four samples at a time; the vector reads and writes four bytes more than they have.
void Widen24(const uint8_t* from, Wide24* to, size_t count) {
    size_t i = 0;
#if HWY_TARGET != HWY_SCALAR
    const hn::Full128<uint8_t> d;
    alignas(16) static constexpr uint8_t kSpread[] = {0x80, 0, 1, 2, 0x80, 3, 4, 5, 0x80, 6, 7, 8, 0x80, 9, 10, 11};
    const auto spread = hn::Load(d, kSpread);
    // Six samples are 18 bytes, enough for the 16 that the load reads; five would be 15.
    for (; i + 6 <= count; i += 4)
        hn::StoreU(hn::TableLookupBytesOr0(hn::LoadU(d, from + i * 3), spread), d, reinterpret_cast<uint8_t*>(to + i));
#endif
    // The first byte is the lowest: 0x56, 0x34, 0x12 become 0x12345600.
    for (; i < count; ++i)
        to[i].bits =
            int32_t(uint32_t(from[i * 3]) << 8 | uint32_t(from[i * 3 + 1]) << 16 | uint32_t(from[i * 3 + 2]) << 24);
}

void Narrow24(const Wide24* from, uint8_t* to, size_t count) {
    size_t i = 0;
#if HWY_TARGET != HWY_SCALAR
    const hn::Full128<uint8_t> d;
    alignas(16) static constexpr uint8_t kPack[] = {1, 2, 3, 5, 6, 7, 9, 10, 11, 13, 14, 15, 0x80, 0x80, 0x80, 0x80};
    const auto pack = hn::Load(d, kPack);
    // Of the 16 bytes stored 12 count. The next step or the loop below overwrites the other four,
    // which still lie inside the row.
    for (; i + 6 <= count; i += 4)
        hn::StoreU(hn::TableLookupBytesOr0(hn::LoadU(d, reinterpret_cast<const uint8_t*>(from + i)), pack), d,
                   to + i * 3);
#endif
    for (; i < count; ++i) std::memcpy(to + i * 3, reinterpret_cast<const uint8_t*>(from + i) + 1, 3);
}

constexpr size_t kBlock = 1024;

template <class To>
void From24(const void* source, void* destination, size_t count, FullScale scale) {
    auto* in = static_cast<const uint8_t*>(source);
    auto* out = static_cast<uint8_t*>(destination);
    Wide24 wide[kBlock];
    // The last block takes what remains: 2500 samples go as 1024, 1024 and 452.
    for (size_t i = 0; i < count; i += kBlock) {
        const size_t n = std::min(count - i, kBlock);
        Widen24(in + i * 3, wide, n);
        Row<Wide24, To>(wide, out + i * sizeof(To), n, scale);
    }
}

template <class From>
void To24(const void* source, void* destination, size_t count, FullScale scale) {
    auto* in = static_cast<const uint8_t*>(source);
    auto* out = static_cast<uint8_t*>(destination);
    Wide24 wide[kBlock];
    for (size_t i = 0; i < count; i += kBlock) {
        const size_t n = std::min(count - i, kBlock);
        Row<From, Wide24>(in + i * sizeof(From), wide, n, scale);
        Narrow24(wide, out + i * 3, n);
    }
}

using RowFn = void (*)(const void*, void*, size_t, FullScale);

// By the order of SampleType. Rows of one type are copied before it comes to this.
constexpr RowFn kRows[4][4] = {
    {nullptr, To24<int16_t>, Row<int16_t, int32_t>, Row<int16_t, float>},
    {From24<int16_t>, nullptr, From24<int32_t>, From24<float>},
    {Row<int32_t, int16_t>, To24<int32_t>, nullptr, Row<int32_t, float>},
    {Row<float, int16_t>, To24<float>, Row<float, int32_t>, nullptr},
};

void ConvertRowFast(SampleType from, const void* source, SampleType to, void* destination, size_t count,
                    FullScale scale) {
    // Row by source, column by destination. Equal types would meet a null entry, so ConvertRow
    // must keep them away.
    kRows[size_t(from)][size_t(to)](source, destination, count, scale);
}

}    // namespace
}    // namespace nolvaret::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nolvaret {

SampleType InterleavedType(const Z_AUD_PROPS& format) {
    // A negative width means float.
    if (format.nBitsPerSample < 0) return SampleType::Float;
    return format.nBitsPerSample <= 16   ? SampleType::Int16
           : format.nBitsPerSample <= 24 ? SampleType::Int24
                                         : SampleType::Int32;
}

SampleType PlaneType(const Z_AUD_PROPS& format) {
    return format.nBitsPerSample == 16 ? SampleType::Int16 : SampleType::Float;
}

HWY_EXPORT(ConvertRowFast);

void ConvertRow(SampleType from, const void* source, SampleType to, void* destination, size_t count, FullScale scale) {
    // Comes first, so that an empty row may have null pointers, which memcpy must not get.
    if (count == 0) return;
    if (from == to)
        std::memcpy(destination, source, count * SampleBytes(from));
    else
        HWY_DYNAMIC_DISPATCH(ConvertRowFast)(from, source, to, destination, count, scale);
}

}    // namespace nolvaret
#endif
