#include "video/PlaneLoops.h"

#include <cstring>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "video/PlaneLoops.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace nolvaret::HWY_NAMESPACE {

#include "video/PlaneLoopsPlain-inl.h"

#if HWY_TARGET == HWY_SCALAR

PlaneLoops BestPlanes() { return {Blend, Transpose}; }

#else
namespace hn = hwy::HWY_NAMESPACE;

constexpr hn::ScalableTag<uint16_t> d16;
constexpr hn::ScalableTag<int16_t> i16;
constexpr hn::Rebind<uint8_t, decltype(d16)> d8;    // as many samples as there are 16-bit lanes
constexpr int kLanes = static_cast<int>(hn::MaxLanes(d16));

struct InWords {
    static HWY_INLINE auto Start(int) { return hn::Set(i16, 32); }
    template <class V>
    static HWY_INLINE V Add(V sum, const uint8_t* in, int16_t weight) {
        const auto sample = hn::BitCast(i16, hn::ShiftLeft<7>(hn::PromoteTo(d16, hn::LoadU(d8, in))));
        return hn::Add(sum, hn::MulFixedPoint15(sample, hn::Set(i16, weight)));
    }
    template <class V>
    static HWY_INLINE void Store(V sum, uint8_t* out) {
        hn::StoreU(hn::DemoteTo(d8, hn::ShiftRight<6>(sum)), d8, out);
    }
};

struct InBytes {
    static HWY_INLINE auto Start(int taps) { return hn::Set(d16, taps > 3 ? 255 : 0); }
    template <class V>
    static HWY_INLINE V Add(V sum, const uint8_t* in, int16_t weight) {
        const auto sample = hn::PromoteTo(d16, hn::LoadU(d8, in));
        return hn::Add(sum, hn::Mul(sample, hn::Set(d16, static_cast<uint16_t>(weight))));
    }
    template <class V>
    static HWY_INLINE void Store(V sum, uint8_t* out) {
        hn::StoreU(hn::DemoteTo(d8, hn::BitCast(i16, hn::ShiftRight<8>(sum))), d8, out);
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
    auto a = Weights::Start(taps), b = a, c = a, d = a;
    for (int t = 0; t < taps; ++t, in += pitch) {
        a = Weights::Add(a, in, weights[t]);
        b = Weights::Add(b, in + kLanes, weights[t]);
        c = Weights::Add(c, in + 2 * kLanes, weights[t]);
        d = Weights::Add(d, in + 3 * kLanes, weights[t]);
    }
    Weights::Store(a, out);
    Weights::Store(b, out + kLanes);
    Weights::Store(c, out + 2 * kLanes);
    Weights::Store(d, out + 3 * kLanes);
}

template <class Weights>
void BlendRows(const FilterTable& filter, int begin, int end, PlaneIn in, PlaneOut out, int bytes) {
    const int taps = filter.taps;
    for (int row = begin; row < end; ++row, out.data += out.pitch) {
        const uint8_t* first = in.data + in.pitch * filter.first[row];
        const int16_t* weights = &filter.weights[size_t(row) * taps];
        int x = 0;
        for (; x + 4 * kLanes <= bytes; x += 4 * kLanes)
            BlendFourAt<Weights>(first + x, in.pitch, weights, taps, out.data + x);
        for (; x + kLanes <= bytes; x += kLanes) BlendAt<Weights>(first + x, in.pitch, weights, taps, out.data + x);
        // The last vector does some samples again.
        if (x < bytes) BlendAt<Weights>(first + bytes - kLanes, in.pitch, weights, taps, out.data + bytes - kLanes);
    }
}

void FastBlend(const FilterTable& filter, int begin, int end, PlaneIn in, PlaneOut out, int bytes) {
    if (filter.taps == 1 || filter.taps > kMostRoundedShares || bytes < kLanes)
        Blend(filter, begin, end, in, out, bytes);
    else if (filter.inBytes)
        BlendRows<InBytes>(filter, begin, end, in, out, bytes);
    else
        BlendRows<InWords>(filter, begin, end, in, out, bytes);
}

constexpr hn::FixedTag<uint8_t, 16> b8;
using Block = hn::Vec<decltype(b8)>;

// Pairs row i with row i + 8. Done four times, this makes columns of 16 rows.
HWY_INLINE void Interleave(const Block (&in)[16], Block (&out)[16]) {
    for (int i = 0; i < 8; ++i) {
        out[2 * i] = hn::InterleaveLower(b8, in[i], in[i + 8]);
        out[2 * i + 1] = hn::InterleaveUpper(b8, in[i], in[i + 8]);
    }
}

void FastTranspose(PlaneIn in, PlaneOut out, int width, int height) {
    for (int y = 0; y < height; y += 16)
        for (int x = 0; x < width; x += 16) {
            Block a[16], b[16];
            for (int i = 0; i < 16; ++i) a[i] = hn::LoadU(b8, in.data + (y + i) * in.pitch + x);
            Interleave(a, b);
            Interleave(b, a);
            Interleave(a, b);
            Interleave(b, a);
            for (int i = 0; i < 16; ++i) hn::StoreU(a[i], b8, out.data + (x + i) * out.pitch + y);
        }
}

PlaneLoops BestPlanes() { return {FastBlend, FastTranspose}; }

#endif

}    // namespace nolvaret::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nolvaret {

HWY_EXPORT(BestPlanes);

PlaneLoops ChoosePlanes() { return HWY_DYNAMIC_DISPATCH(BestPlanes)(); }

const PlaneLoops& FastPlanes() {
    static const PlaneLoops loops = ChoosePlanes();
    return loops;
}

namespace {
#include "video/PlaneLoopsPlain-inl.h"
}    // namespace

const PlaneLoops& PlainPlanes() {
    static const PlaneLoops loops{Blend, Transpose};
    return loops;
}

}    // namespace nolvaret
#endif
