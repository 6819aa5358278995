/*
 * Turns interleaved PCM into one row per channel and back, changing the sample width where the
 * formats differ. The upper part is compiled once for each Highway target and holds the bare
 * transpositions of 16- or 32-bit patterns; the lower part is compiled once and reaches them by
 * dynamic dispatch. Deinterleave converts a block and then splits it, Interleave joins and then
 * converts, so the transpositions meet just the two widths that planes have. Blocks lie on the
 * stack, and nothing is kept between calls.
 */
#include "audio/SampleLayout.h"

#include <algorithm>
#include <cstring>

#include "audio/SampleRows.h"

#undef HWY_TARGET_INCLUDE
// foreach_target.h includes this file again for each further target, so the path must name this
// very file.
#define HWY_TARGET_INCLUDE "audio/SampleLayout.cpp"
#include <hwy/foreach_target.h>
// After foreach_target.h
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace nolvaret::HWY_NAMESPACE {
namespace {
namespace hn = hwy::HWY_NAMESPACE;

// The plain loops. Interleaved samples may lie anywhere, hence the copies.
template <class Sample>
void SplitOne(const Sample* in, size_t channels, size_t samples, Sample* HWY_RESTRICT plane) {
    for (size_t i = 0; i < samples; ++i) std::memcpy(plane + i, in + i * channels, sizeof(Sample));
}
template <class Sample>
void JoinOne(const Sample* plane, size_t channels, size_t samples, Sample* out) {
    for (size_t i = 0; i < samples; ++i) std::memcpy(out + i * channels, plane + i, sizeof(Sample));
}

// Several channels at once. These return how many samples they did.
#if HWY_TARGET != HWY_SCALAR

template <class Sample>
size_t SplitPair(const Sample* in, size_t samples, Sample* const* planes) {
    const hn::ScalableTag<Sample> d;
    size_t i = 0;
    // Stops when no whole vector is left. With 16 lanes, 100 samples give i = 96 and leave 4 to
    // SplitOne.
    for (; i + hn::Lanes(d) <= samples; i += hn::Lanes(d)) {
        hn::Vec<decltype(d)> left, right;
        hn::LoadInterleaved2(d, in + 2 * i, left, right);
        hn::StoreU(left, d, planes[0] + i);
        hn::StoreU(right, d, planes[1] + i);
    }
    return i;
}

template <class Sample>
size_t JoinPair(const Sample* const* planes, size_t samples, Sample* out) {
    const hn::ScalableTag<Sample> d;
    size_t i = 0;
    for (; i + hn::Lanes(d) <= samples; i += hn::Lanes(d))
        hn::StoreInterleaved2(hn::LoadU(d, planes[0] + i), hn::LoadU(d, planes[1] + i), d, out + 2 * i);
    return i;
}

// Four samples of four channels, from rows into columns or back.
struct Square {
    // Exactly four 32-bit lanes on any target, so that four rows make a square.
    hn::Vec<hn::Full128<uint32_t>> row[4];

    // A transposition is its own inverse, so SplitFour and JoinFour share it. With rows p, q, r, s
    // the 32-bit step gives p0 q0 p1 q1 and r0 s0 r1 s1; the 64-bit step joins their lower halves
    // to p0 q0 r0 s0, the new row 0, and their upper halves to row 1.
    HWY_INLINE void Turn() {
        const hn::Full128<uint32_t> d;
        const hn::Full128<uint64_t> pairs;
        const auto a = hn::BitCast(pairs, hn::InterleaveLower(d, row[0], row[1]));
        const auto b = hn::BitCast(pairs, hn::InterleaveLower(d, row[2], row[3]));
        const auto c = hn::BitCast(pairs, hn::InterleaveUpper(d, row[0], row[1]));
        const auto e = hn::BitCast(pairs, hn::InterleaveUpper(d, row[2], row[3]));
        row[0] = hn::BitCast(d, hn::InterleaveLower(pairs, a, b));
        row[1] = hn::BitCast(d, hn::InterleaveUpper(pairs, a, b));
        row[2] = hn::BitCast(d, hn::InterleaveLower(pairs, c, e));
        row[3] = hn::BitCast(d, hn::InterleaveUpper(pairs, c, e));
    }
};

size_t SplitFour(const uint32_t* in, size_t channels, size_t samples, uint32_t* const* planes) {
    const hn::Full128<uint32_t> d;
    size_t i = 0;
    for (; i + 4 <= samples; i += 4) {
        Square square;
        // `in` already points at the group's first channel. Four values from there stay inside the
        // frame, as GroupSize asks for first + 4 <= channels.
        for (size_t k = 0; k < 4; ++k) square.row[k] = hn::LoadU(d, in + (i + k) * channels);
        square.Turn();
        for (size_t k = 0; k < 4; ++k) hn::StoreU(square.row[k], d, planes[k] + i);
    }
    return i;
}

size_t JoinFour(const uint32_t* const* planes, size_t channels, size_t samples, uint32_t* out) {
    const hn::Full128<uint32_t> d;
    size_t i = 0;
    for (; i + 4 <= samples; i += 4) {
        Square square;
        for (size_t k = 0; k < 4; ++k) square.row[k] = hn::LoadU(d, planes[k] + i);
        square.Turn();
        for (size_t k = 0; k < 4; ++k) hn::StoreU(square.row[k], d, out + (i + k) * channels);
    }
    return i;
}

#endif

// How many channels from here on go together: all of them have planes then.
template <class Sample>
size_t GroupSize([[maybe_unused]] Sample* const* planes, [[maybe_unused]] size_t channels,
                 [[maybe_unused]] size_t first) {
#if HWY_TARGET != HWY_SCALAR
    // Pairs need frames of exactly two values. Fours need 32-bit samples but suit wider frames
    // too: 6 channels go as 4, 1 and 1.
    const bool isPair = channels == 2 && first == 0, isFour = sizeof(Sample) == 4 && first + 4 <= channels;
    const size_t group = isPair ? 2 : isFour ? 4 : 1;
    // One null plane dissolves the group, and the caller tries again one channel on. With 8
    // channels of 32 bits and channel 2 null, groups begin at 0, 1, 2, 3 and 7, and the one at 3
    // takes four.
    if (std::find(planes + first, planes + first + group, nullptr) == planes + first + group) return group;
#endif
    return 1;
}

// Vectors do the first `done` samples of a group and the plain loop does the rest. On the scalar
// target `done` stays 0.
template <class Sample>
void Split(const Sample* in, size_t channels, size_t samples, Sample* const* planes) {
    for (size_t c = 0, group; c < channels; c += group) {
        group = GroupSize(planes, channels, c);
        size_t done = 0;
#if HWY_TARGET != HWY_SCALAR
        if (group == 2) done = SplitPair(in, samples, planes);
        // SplitFour takes uint32_t pointers, so the call must not even be compiled for 16-bit
        // samples.
        if constexpr (sizeof(Sample) == 4)
            if (group == 4) done = SplitFour(in + c, channels, samples, planes + c);
#endif
        for (size_t k = c; k < c + group; ++k)
            if (planes[k]) SplitOne(in + done * channels + k, channels, samples - done, planes[k] + done);
    }
}

// The mirror of Split. A channel without a plane is skipped, which leaves its places in `out` as
// they were.
template <class Sample>
void Join(const Sample* const* planes, size_t channels, size_t samples, Sample* out) {
    for (size_t c = 0, group; c < channels; c += group) {
        group = GroupSize(planes, channels, c);
        size_t done = 0;
#if HWY_TARGET != HWY_SCALAR
        if (group == 2) done = JoinPair(planes, samples, out);
        if constexpr (sizeof(Sample) == 4)
            if (group == 4) done = JoinFour(planes + c, channels, samples, out + c);
#endif
        for (size_t k = c; k < c + group; ++k)
            if (planes[k]) JoinOne(planes[k] + done, channels, samples - done, out + done * channels + k);
    }
}

// Plain functions, since HWY_EXPORT takes a name and not a template instance. Unsigned types carry
// the bits, so floats pass unchanged.
void Split16(const uint16_t* in, size_t channels, size_t samples, uint16_t* const* planes) {
    Split(in, channels, samples, planes);
}
void Split32(const uint32_t* in, size_t channels, size_t samples, uint32_t* const* planes) {
    Split(in, channels, samples, planes);
}
void Join16(const uint16_t* const* planes, size_t channels, size_t samples, uint16_t* out) {
    Join(planes, channels, samples, out);
}
void Join32(const uint32_t* const* planes, size_t channels, size_t samples, uint32_t* out) {
    Join(planes, channels, samples, out);
}

}    // namespace
}    // namespace nolvaret::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nolvaret {
namespace {

HWY_EXPORT(Split16);
HWY_EXPORT(Split32);
HWY_EXPORT(Join16);
HWY_EXPORT(Join32);

constexpr size_t kBlockBytes = 8 * 1024;    // stays in the nearest cache
// The size of PlanesAt::pointers; ChannelCount clamps to it so that the array cannot overflow.
constexpr size_t kMaxChannels = 128;

size_t ChannelCount(const Z_AUD_PROPS& format) { return size_t(std::clamp(format.nChannels, 0, int(kMaxChannels))); }

// Calls body(first, count) for stretches of samples that fit a block with all their channels.
template <class Body>
void InBlocks(size_t samples, size_t channels, Body body) {
    // Reckons with 4 bytes, the widest sample, so a block holds any type: 1024 samples in stereo,
    // 16 at 128 channels. The inner max keeps 0 channels from dividing by zero.
    const size_t most = std::max<size_t>(kBlockBytes / (4 * std::max<size_t>(channels, 1)), 1);
    for (size_t first = 0; first < samples; first += most) body(first, std::min(most, samples - first));
}

// The planes from a sample on.
struct PlanesAt {
    // The offset is in bytes. Null must stay null, or the missing channel would no longer be
    // recognised further down.
    PlanesAt(const void* const* planes, size_t channels, size_t offset) {
        for (size_t c = 0; c < channels; ++c)
            pointers[c] = planes[c] ? static_cast<uint8_t*>(const_cast<void*>(planes[c])) + offset : nullptr;
    }
    void* pointers[kMaxChannels];
};

void Split(SampleType type, const void* interleaved, size_t channels, size_t samples, void* const* planes) {
    if (type == SampleType::Int16)
        Deinterleave16(interleaved, channels, samples, planes);
    else
        Deinterleave32(interleaved, channels, samples, planes);
}

// One channel into its places; the others are not touched.
void Place(const uint8_t* packed, size_t width, size_t samples, uint8_t* out, size_t step) {
    for (size_t i = 0; i < samples; ++i, packed += width, out += step) std::memcpy(out, packed, width);
}

}    // namespace

void Deinterleave(const Z_AUD_PROPS& source, const void* interleaved, size_t samples, void* const* planes,
                  const Z_AUD_PROPS* target) {
    const size_t channels = ChannelCount(source);
    const SampleType from = InterleavedType(source), to = PlaneType(target ? *target : source);
    if (from == to) return Split(to, interleaved, channels, samples, planes);
    // Matches the rule in Interleave, so values come back: through float planes a 16-bit 0 becomes
    // 1/65535 and then 0 again, through 16-bit planes a float 0.5 becomes 16384 and then 0.5
    // again.
    const FullScale scale = to == SampleType::Float ? FullScale::Symmetric : FullScale::PowerOfTwo;
    InBlocks(samples, channels, [&](size_t first, size_t count) {
        alignas(64) uint8_t block[kBlockBytes];
        // The input advances in the width of `from`, which may be 3 bytes, the planes in that of
        // `to`.
        const auto* in = static_cast<const uint8_t*>(interleaved) + first * channels * SampleBytes(from);
        ConvertRow(from, in, to, block, count * channels, scale);
        Split(to, block, channels, count, PlanesAt(planes, channels, first * SampleBytes(to)).pointers);
    });
}

void Interleave(const Z_AUD_PROPS& held, const void* const* planes, size_t samples, void* interleaved,
                const Z_AUD_PROPS* output) {
    const Z_AUD_PROPS& format = output ? *output : held;
    const size_t channels = ChannelCount(format);
    const SampleType from = PlaneType(held), to = InterleavedType(format);
    const FullScale scale = from == SampleType::Float ? FullScale::Symmetric : FullScale::PowerOfTwo;
    const size_t width = SampleBytes(to);
    const bool complete = std::find(planes, planes + channels, nullptr) == planes + channels;
    InBlocks(samples, channels, [&](size_t first, size_t count) {
        alignas(64) uint8_t block[kBlockBytes];
        auto* out = static_cast<uint8_t*>(interleaved) + first * channels * width;
        const PlanesAt at(planes, channels, first * SampleBytes(from));
        if (complete) {
            // With equal types the join writes straight to the output, and no second pass follows.
            void* joined = from == to ? out : block;
            if (from == SampleType::Int16)
                Interleave16(at.pointers, channels, count, joined);
            else
                Interleave32(at.pointers, channels, count, joined);
            if (from != to) ConvertRow(from, block, to, out, count * channels, scale);
            return;
        }
        // With a plane missing, converting whole frames would overwrite that channel's samples. So
        // each present plane becomes a packed row first, and Place then sets its values between
        // the others.
        for (size_t c = 0; c < channels; ++c) {
            if (!planes[c]) continue;
            ConvertRow(from, at.pointers[c], to, block, count, scale);
            Place(block, width, count, out + c * width, channels * width);
        }
    });
}

void InterleaveToPlanes(const Z_AUD_PROPS& held, const void* const* planes, size_t samples, void* area,
                        const Z_AUD_PROPS* output, size_t stride) {
    const Z_AUD_PROPS& format = output ? *output : held;
    const SampleType from = PlaneType(held), to = InterleavedType(format);
    // 1000 samples of 16 bits take 2000 bytes: a stride of 0 gives steps of 2000, one of 4096
    // gives 4096. A channel without a plane keeps its span, unwritten.
    const size_t step = std::max(samples * SampleBytes(to), stride);
    for (size_t c = 0; c < ChannelCount(format); ++c)
        if (planes[c])
            ConvertRow(from, planes[c], to, static_cast<uint8_t*>(area) + c * step, samples, FullScale::PowerOfTwo);
}

void Deinterleave32(const void* interleaved, size_t channels, size_t samples, void* const* planes) {
    HWY_DYNAMIC_DISPATCH(Split32)
    (static_cast<const uint32_t*>(interleaved), channels, samples, reinterpret_cast<uint32_t* const*>(planes));
}

void Interleave32(const void* const* planes, size_t channels, size_t samples, void* interleaved) {
    HWY_DYNAMIC_DISPATCH(Join32)
    (reinterpret_cast<const uint32_t* const*>(planes), channels, samples, static_cast<uint32_t*>(interleaved));
}

void Deinterleave16(const void* interleaved, size_t channels, size_t samples, void* const* planes) {
    HWY_DYNAMIC_DISPATCH(Split16)
    (static_cast<const uint16_t*>(interleaved), channels, samples, reinterpret_cast<uint16_t* const*>(planes));
}

void Interleave16(const void* const* planes, size_t channels, size_t samples, void* interleaved) {
    HWY_DYNAMIC_DISPATCH(Join16)
    (reinterpret_cast<const uint16_t* const*>(planes), channels, samples, static_cast<uint16_t*>(interleaved));
}

}    // namespace nolvaret
#endif
