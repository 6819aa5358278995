/*
 * Makes rows of a plane as weighted sums of several input rows, and turns planes so that rows
 * become columns, for samples of bytes and of 16-bit words. Highway compiles the code once for
 * each kind of processor, and each time BestPlanes names the loops for it. FastPlanes asks for the
 * choice once and keeps it, while PlainPlanes gives the plain loops. All vector blending runs
 * through BlendRows, whose parameter InWords, InBytes or OfWords decides how samples are loaded,
 * weighed and stored. Cases that do not suit the vectors go to the plain loops.
 */
#include "video/PlaneLoops.h"

#include <cstring>

#undef HWY_TARGET_INCLUDE
// foreach_target.h includes this path again for each further target, so it has to name this very
// source.
#define HWY_TARGET_INCLUDE "video/PlaneLoops.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

// Lets the functions up to HWY_AFTER_NAMESPACE use the instructions of the current target.
HWY_BEFORE_NAMESPACE();
namespace nolvaret::HWY_NAMESPACE {

#include "video/PlaneLoopsPlain-inl.h"

#if HWY_TARGET == HWY_SCALAR

// Without vectors the plain loops serve. The function still has to exist, as HWY_EXPORT expects
// one in each target.
AllPlaneLoops BestPlanes() { return {{Blend, Transpose}, {BlendWords, TransposeWords}}; }

#else
namespace hn = hwy::HWY_NAMESPACE;

constexpr hn::ScalableTag<uint16_t> d16;
constexpr hn::ScalableTag<int16_t> i16;
constexpr hn::Rebind<uint8_t, decltype(d16)> d8;    // as many samples as there are 16-bit lanes
// 8 with vectors of 128 bits, 16 with 256. Known to the compiler, so that kStep can be a constant.
constexpr int kLanes = static_cast<int>(hn::MaxLanes(d16));

// How samples are weighed. One vector takes kStep bytes of a row.
struct InWords {
    static constexpr int kStep = kLanes;
    // Half of the 64 that Store divides by.
    static HWY_INLINE auto Start(int) { return hn::Set(i16, 32); }
    template <class V>
    static HWY_INLINE V Add(V sum, const uint8_t* in, int16_t weight) {
        // Shifted by 7, a byte reaches at most 32640 and stays positive in a signed lane. The
        // product keeps 6 bits of fraction: 200 with weight 8192 gives 6400, and two of these give
        // 12800 + 32 >> 6 = 200.
        const auto sample = hn::BitCast(i16, hn::ShiftLeft<7>(hn::PromoteTo(d16, hn::LoadU(d8, in))));
        return hn::Add(sum, hn::MulFixedPoint15(sample, hn::Set(i16, weight)));
    }
    template <class V>
    static HWY_INLINE void Store(V sum, uint8_t* out) {
        // Weights below zero can push the sum under 0 or over 255; the demotion limits it to a
        // byte.
        hn::StoreU(hn::DemoteTo(d8, hn::ShiftRight<6>(sum)), d8, out);
    }
};

struct InBytes {
    static constexpr int kStep = kLanes;
    // Sums count in 256ths. With more than three taps the 255 makes the shift in Store round up,
    // otherwise it rounds down. Weights that add up to 256 give at most 255 * 256 + 255 = 65535,
    // which just fits.
    static HWY_INLINE auto Start(int taps) { return hn::Set(d16, taps > 3 ? 255 : 0); }
    template <class V>
    static HWY_INLINE V Add(V sum, const uint8_t* in, int16_t weight) {
        const auto sample = hn::PromoteTo(d16, hn::LoadU(d8, in));
        return hn::Add(sum, hn::Mul(sample, hn::Set(d16, static_cast<uint16_t>(weight))));
    }
    template <class V>
    static HWY_INLINE void Store(V sum, uint8_t* out) {
        // After the shift no lane is above 255, so reading them as signed changes nothing; it
        // selects the demotion from signed lanes.
        hn::StoreU(hn::DemoteTo(d8, hn::BitCast(i16, hn::ShiftRight<8>(sum))), d8, out);
    }
};

// Of planes of words.
struct OfWords {
    // Steps count bytes, and a word has two.
    static constexpr int kStep = 2 * kLanes;
    static HWY_INLINE auto Start(int) { return hn::Zero(i16); }
    template <class V>
    static HWY_INLINE V Add(V sum, const uint8_t* in, int16_t weight) {
        // Read as signed, so samples must not exceed 32767.
        const auto sample = hn::LoadU(i16, reinterpret_cast<const int16_t*>(in));
        return hn::Add(sum, hn::MulFixedPoint15(sample, hn::Set(i16, weight)));
    }
    template <class V>
    static HWY_INLINE void Store(V sum, uint8_t* out) {
        // A weight of 16384 leaves half of the sample in the sum, which gives room for overshoot.
        // Doubling restores it, 15040 to 30080, and stops at 32767; negative sums become 0.
        hn::StoreU(hn::Max(hn::SaturatedAdd(sum, sum), hn::Zero(i16)), i16, reinterpret_cast<int16_t*>(out));
    }
};

template <class Weights>
HWY_INLINE void BlendAt(const uint8_t* in, ptrdiff_t pitch, const int16_t* weights, int taps, uint8_t* out) {
    auto sum = Weights::Start(taps);
    for (int t = 0; t < taps; ++t) sum = Weights::Add(sum, in + t * pitch, weights[t]);
    Weights::Store(sum, out);
}

// Four vectors at once hide the time that each addition waits for the one before.
template <class Weights>
HWY_INLINE void BlendFourAt(const uint8_t* in, ptrdiff_t pitch, const int16_t* weights, int taps, uint8_t* out) {
    constexpr int kStep = Weights::kStep;
    auto a = Weights::Start(taps), b = a, c = a, d = a;
    for (int t = 0; t < taps; ++t, in += pitch) {
        a = Weights::Add(a, in, weights[t]);
        b = Weights::Add(b, in + kStep, weights[t]);
        c = Weights::Add(c, in + 2 * kStep, weights[t]);
        d = Weights::Add(d, in + 3 * kStep, weights[t]);
    }
    Weights::Store(a, out);
    Weights::Store(b, out + kStep);
    Weights::Store(c, out + 2 * kStep);
    Weights::Store(d, out + 3 * kStep);
}

template <class Weights>
void BlendRows(const FilterTable& filter, int begin, int end, PlaneIn in, PlaneOut out, int bytes) {
    constexpr int kStep = Weights::kStep;
    const int taps = filter.taps;
    // The output pointer starts at the row for begin, while filter.first counts from the top of
    // the input plane.
    for (int row = begin; row < end; ++row, out.data += out.pitch) {
        const uint8_t* first = in.data + in.pitch * filter.first[row];
        const int16_t* weights = &filter.weights[size_t(row) * taps];
        // bytes must be at least kStep: the last vector is moved back to end with the row and
        // would otherwise start before it.
        int x = 0;
        for (; x + 4 * kStep <= bytes; x += 4 * kStep)
            BlendFourAt<Weights>(first + x, in.pitch, weights, taps, out.data + x);
        for (; x + kStep <= bytes; x += kStep) BlendAt<Weights>(first + x, in.pitch, weights, taps, out.data + x);
        // The last vector does some samples again.
        if (x < bytes) BlendAt<Weights>(first + bytes - kStep, in.pitch, weights, taps, out.data + bytes - kStep);
    }
}

void FastBlend(const FilterTable& filter, int begin, int end, PlaneIn in, PlaneOut out, int bytes) {
    // Short rows cannot hold one vector. InWords rounds each product by itself, so its error grows
    // with the number of taps, and long filters go to the plain loop.
    if (filter.taps == 1 || filter.taps > kMostRoundedShares || bytes < kLanes)
        Blend(filter, begin, end, in, out, bytes);
    else if (filter.inBytes)
        BlendRows<InBytes>(filter, begin, end, in, out, bytes);
    else
        BlendRows<InWords>(filter, begin, end, in, out, bytes);
}

void FastBlendWords(const FilterTable& filter, int begin, int end, PlaneIn in, PlaneOut out, int samples) {
    // The same limits in samples; BlendRows gets bytes, hence the doubling below.
    if (filter.taps == 1 || filter.taps > kMostRoundedWords || samples < kLanes)
        BlendWords(filter, begin, end, in, out, samples);
    else
        BlendRows<OfWords>(filter, begin, end, in, out, 2 * samples);
}

// Fixed at 16 bytes, whatever the processor offers, since the transposition relies on blocks of 16
// by 16.
constexpr hn::FixedTag<uint8_t, 16> b8;
using Block = hn::Vec<decltype(b8)>;

// Pairs row i with row i + 8. Done four times, this makes columns of 16 rows.
HWY_INLINE void Interleave(const Block (&in)[16], Block (&out)[16]) {
    // Seen as row * 16 + column, each pass rotates the 8 bits of a place by one. The byte in row
    // 9, column 3 goes through 147, 39, 78 and 156 to 57, which is row 3, column 9.
    for (int i = 0; i < 8; ++i) {
        out[2 * i] = hn::InterleaveLower(b8, in[i], in[i + 8]);
        out[2 * i + 1] = hn::InterleaveUpper(b8, in[i], in[i + 8]);
    }
}

// Reads and writes whole blocks, so both planes need room up to the next multiple of 16 in width
// and height.
void FastTranspose(PlaneIn in, PlaneOut out, int width, int height) {
    for (int y = 0; y < height; y += 16)
        for (int x = 0; x < width; x += 16) {
            Block a[16], b[16];
            for (int i = 0; i < 16; ++i) a[i] = hn::LoadU(b8, in.data + (y + i) * in.pitch + x);
            Interleave(a, b);
            Interleave(b, a);
            Interleave(a, b);
            Interleave(b, a);
            // An even number of passes ends in a. Block rows and columns change places in the
            // output address as well.
            for (int i = 0; i < 16; ++i) hn::StoreU(a[i], b8, out.data + (x + i) * out.pitch + y);
        }
}

constexpr hn::FixedTag<uint16_t, 8> b16;
using WordBlock = hn::Vec<decltype(b16)>;

// The same with half as many: three times.
HWY_INLINE void InterleaveWords(const WordBlock (&in)[8], WordBlock (&out)[8]) {
    for (int i = 0; i < 4; ++i) {
        out[2 * i] = hn::InterleaveLower(b16, in[i], in[i + 4]);
        out[2 * i + 1] = hn::InterleaveUpper(b16, in[i], in[i + 4]);
    }
}

// Width and height count samples and the pitch counts bytes. Whole blocks of 8 by 8 are moved, so
// both sizes need room up to the next multiple of 8.
void FastTransposeWords(PlaneIn in, PlaneOut out, int width, int height) {
    for (int y = 0; y < height; y += 8)
        for (int x = 0; x < width; x += 8) {
            WordBlock a[8], b[8];
            for (int i = 0; i < 8; ++i) a[i] = hn::BitCast(b16, hn::LoadU(b8, in.data + (y + i) * in.pitch + 2 * x));
            InterleaveWords(a, b);
            InterleaveWords(b, a);
            InterleaveWords(a, b);
            // Three passes end in b, not in a as above.
            for (int i = 0; i < 8; ++i) hn::StoreU(hn::BitCast(b8, b[i]), b8, out.data + (x + i) * out.pitch + 2 * y);
        }
}

AllPlaneLoops BestPlanes() { return {{FastBlend, FastTranspose}, {FastBlendWords, FastTransposeWords}}; }

#endif

}    // namespace nolvaret::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nolvaret {

// Collects the BestPlanes of all targets in one table, which is why this part is compiled only
// once, in the last pass.
HWY_EXPORT(BestPlanes);

AllPlaneLoops ChoosePlanes() { return HWY_DYNAMIC_DISPATCH(BestPlanes)(); }

const AllPlaneLoops& FastPlanes() {
    // The first call makes the choice; the language has other threads wait until it is done.
    static const AllPlaneLoops loops = ChoosePlanes();
    return loops;
}

namespace {
#include "video/PlaneLoopsPlain-inl.h"
}    // namespace

const AllPlaneLoops& PlainPlanes() {
    // Uses the copy in the unnamed namespace, which lies outside the target region and needs no
    // special instructions.
    static const AllPlaneLoops loops{{Blend, Transpose}, {BlendWords, TransposeWords}};
    return loops;
}

}    // namespace nolvaret
#endif
