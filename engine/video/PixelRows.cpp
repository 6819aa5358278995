/*
 * Implements row functions with vector instructions through Highway and picks the set that suits
 * the processor at run time. The part up to HWY_AFTER_NAMESPACE is compiled once per target, in a
 * namespace of its own, and yields a table from BestFunctions; the rest is compiled once and hands
 * out the chosen table through FastRows. Kernels have a Step for a fixed number of pixels, which
 * Run repeats along the row and finishes through a buffer. The change of matrix and the functions
 * for words have loops of their own and leave the end of a row to the plain versions.
 */
#include "video/PixelRows.h"

#include <algorithm>
#include <cstring>

#undef HWY_TARGET_INCLUDE
// foreach_target.h includes this very file again for each target, so this has to remain its own
// path.
#define HWY_TARGET_INCLUDE "video/PixelRows.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace nolvaret::HWY_NAMESPACE {

#include "video/PixelRowsPlain-inl.h"

#if HWY_TARGET == HWY_SCALAR

RowFunctions BestFunctions() { return PlainFunctions(); }

#else
namespace hn = hwy::HWY_NAMESPACE;

constexpr hn::ScalableTag<uint8_t> d8;
constexpr hn::ScalableTag<uint16_t> d16;
constexpr hn::ScalableTag<int16_t> i16;
constexpr hn::ScalableTag<uint32_t> d32;
constexpr hn::Half<decltype(d8)> h8;
// 16, 32 or 64 bytes with SSE, AVX2 or AVX-512. Kernels advance by this number, so a real vector
// has to be exactly as long.
constexpr int kLanes = static_cast<int>(hn::MaxLanes(d8));
constexpr int kBlocks = kLanes / 16;    // of 128 bits

// How many bytes a group of pixels takes in one plane.
struct Group {
    // Incomplete groups count in full: 5 pixels of UYVY take (5 + 1) / 2 * 4 = 12 bytes, and 7
    // pixels of v210 take 32.
    int pixels, bytes;
    constexpr int Bytes(int width) const { return (width + pixels - 1) / pixels * bytes; }
};
constexpr Group k422{2, 4}, kV210{6, 16}, kBgra{1, 4}, kBgr24{1, 3}, kEach{1, 1}, kHalf{2, 1}, kHalfPairs{2, 2};

// One step of a kernel handles kPixels. It may touch what kMore pixels take beyond them, which hold nothing of value
// yet. A rest shorter than that goes through a buffer, so a row is never read or written beyond its end.
template <class Kernel>
void Run(const RowPointers& from, const RowPointers& to, int width) {
    constexpr int inputs = std::size(Kernel::kIn), outputs = std::size(Kernel::kOut);
    RowPointers in, out;
    // x is a multiple of kPixels, which is made of whole groups in every kernel, so the rounding
    // up in Bytes never shifts a pointer.
    auto seek = [&](int x) HWY_ATTR {
        for (int p = 0; p < inputs; ++p) in.planes[p] = from.planes[p] + Kernel::kIn[p].Bytes(x);
        for (int p = 0; p < outputs; ++p) out.planes[p] = to.planes[p] + Kernel::kOut[p].Bytes(x);
    };
    int x = 0;
    for (; x + Kernel::kPixels + Kernel::kMore <= width; x += Kernel::kPixels) {
        seek(x);
        Kernel::Step(in, out);
    }
    // This can run twice when kMore ends the first loop early: v210 in vectors of 32 bytes has
    // kPixels 12 and kMore 4, so a width of 15 is done as 12 and 3.
    for (; x < width; x += Kernel::kPixels) {
        const int rest = std::min(Kernel::kPixels, width - x);
        // Zeros stand for pixels that the row doesn't have. BGRA needs up to 4 * kLanes bytes and
        // one repeated pixel, which fits.
        alignas(64) uint8_t buffer[inputs + outputs][6 * kLanes] = {};
        RowPointers bufferIn, bufferOut;
        seek(x);
        for (int p = 0; p < inputs; ++p) {
            const Group group = Kernel::kIn[p];
            bufferIn.planes[p] = buffer[p];
            std::memcpy(buffer[p], in.planes[p], group.Bytes(rest));
            // The other half of a last pair of which only one pixel exists.
            if (group.pixels == 1)
                std::memcpy(buffer[p] + group.Bytes(rest), in.planes[p] + group.Bytes(rest - 1), group.bytes);
        }
        for (int p = 0; p < outputs; ++p) bufferOut.planes[p] = buffer[inputs + p];
        Kernel::Step(bufferIn, bufferOut);
        // Only the groups of the rest are copied, so whatever the step wrote beyond them stays in
        // the buffer.
        for (int p = 0; p < outputs; ++p) std::memcpy(out.planes[p], buffer[inputs + p], Kernel::kOut[p].Bytes(rest));
    }
}

struct FastPlanesToUyvy {
    static constexpr Group kIn[] = {kEach, kHalf, kHalf}, kOut[] = {k422};
    static constexpr int kPixels = kLanes, kMore = 0;
    static HWY_INLINE void Step(const RowPointers& in, const RowPointers& out) {
        const auto u = hn::PromoteTo(d16, hn::LoadU(h8, in.planes[1]));
        const auto v = hn::PromoteTo(d16, hn::LoadU(h8, in.planes[2]));
        // U is the low byte of each 16-bit lane and V the high one, so memory holds U V U V;
        // interleaved with luma this becomes U Y V Y.
        const auto chroma = hn::BitCast(d8, hn::Or(u, hn::ShiftLeft<8>(v)));
        hn::StoreInterleaved2(chroma, hn::LoadU(d8, in.planes[0]), d8, out.planes[0]);
    }
};

struct FastUyvyToPlanes {
    static constexpr Group kIn[] = {k422}, kOut[] = {kEach, kHalf, kHalf};
    static constexpr int kPixels = kLanes, kMore = 0;
    static HWY_INLINE void Step(const RowPointers& in, const RowPointers& out) {
        const auto left = hn::LoadU(d8, in.planes[0]), right = hn::LoadU(d8, in.planes[0] + kLanes);
        // Luma sits at the odd bytes of UYVY and chroma at the even ones, so two vectors shrink to
        // one of each.
        hn::StoreU(hn::ConcatOdd(d8, right, left), d8, out.planes[0]);
        const auto chroma = hn::BitCast(d16, hn::ConcatEven(d8, right, left));
        const auto u = hn::BitCast(i16, hn::And(chroma, hn::Set(d16, 0xFF)));
        const auto v = hn::BitCast(i16, hn::ShiftRight<8>(chroma));
        hn::StoreU(hn::DemoteTo(h8, u), h8, out.planes[1]);
        hn::StoreU(hn::DemoteTo(h8, v), h8, out.planes[2]);
    }
};

struct FastNv12ToUyvy {
    static constexpr Group kIn[] = {kEach, kHalfPairs}, kOut[] = {k422};
    static constexpr int kPixels = kLanes, kMore = 0;
    static HWY_INLINE void Step(const RowPointers& in, const RowPointers& out) {
        // NV12 already has Cb and Cr side by side, so its second plane can be interleaved with
        // luma as it is.
        hn::StoreInterleaved2(hn::LoadU(d8, in.planes[1]), hn::LoadU(d8, in.planes[0]), d8, out.planes[0]);
    }
};

struct FastUyvyToNv12 {
    static constexpr Group kIn[] = {k422}, kOut[] = {kEach, kHalfPairs};
    static constexpr int kPixels = kLanes, kMore = 0;
    static HWY_INLINE void Step(const RowPointers& in, const RowPointers& out) {
        const auto left = hn::LoadU(d8, in.planes[0]), right = hn::LoadU(d8, in.planes[0] + kLanes);
        hn::StoreU(hn::ConcatOdd(d8, right, left), d8, out.planes[0]);
        hn::StoreU(hn::ConcatEven(d8, right, left), d8, out.planes[1]);
    }
};

struct FastSplitPairs {
    // A pair counts as one pixel here, so the width is the number of pairs.
    static constexpr Group kIn[] = {{1, 2}}, kOut[] = {kEach, kEach};
    static constexpr int kPixels = kLanes, kMore = 0;
    static HWY_INLINE void Step(const RowPointers& in, const RowPointers& out) {
        // The NV12 kernel writes the odd bytes to its first plane; with the outputs swapped, the
        // first byte of each pair lands in planes[0].
        FastUyvyToNv12::Step(in, {{out.planes[1], out.planes[0]}});
    }
};

struct FastMergePairs {
    static constexpr Group kIn[] = {kEach, kEach}, kOut[] = {{1, 2}};
    static constexpr int kPixels = kLanes, kMore = 0;
    static HWY_INLINE void Step(const RowPointers& in, const RowPointers& out) {
        // Swapped inputs put planes[0] at the even bytes, which undoes FastSplitPairs.
        FastNv12ToUyvy::Step({{in.planes[1], in.planes[0]}}, out);
    }
};

// Each block of 128 bits takes six pixels: 12 bytes of UYVY. Wide vectors hold several blocks, whose 12 bytes have to
// be moved apart or together.
constexpr int kV210Pixels = 6 * kBlocks, kV210More = 2 * kBlocks;
// Entries are words of 32 bits. Each block gets the three words of its six pixels; the fourth is a
// repeat that kThreeToFour doesn't read.
alignas(64) constexpr int32_t kApart[16] = {0, 1, 2, 2, 3, 4, 5, 5, 6, 7, 8, 8, 9, 10, 11, 11};
// The reverse: three of every four words move to the front. What lands behind them falls into the
// pixels of kMore, which are written later.
alignas(64) constexpr int32_t kTogether[16] = {0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, 15, 15, 15, 15};
// An index of 128 gives a zero byte, so three samples at a time get a 32-bit word with an empty
// top byte.
alignas(16) constexpr uint8_t kThreeToFour[16] = {0, 1, 2, 128, 3, 4, 5, 128, 6, 7, 8, 128, 9, 10, 11, 128};
alignas(16) constexpr uint8_t kFourToThree[16] = {0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, 128, 128, 128, 128};

template <class V>
HWY_INLINE V MoveWords(V words, const int32_t* order) {
    if constexpr (kBlocks == 1) return words;
    return hn::TableLookupLanes(words, hn::SetTableIndices(d32, order));
}

struct FastUyvyToV210 {
    static constexpr Group kIn[] = {k422}, kOut[] = {kV210};
    // A load takes 16 bytes per block, but six pixels of UYVY have only 12. The other 4 bytes are
    // the two pixels per block in kMore.
    static constexpr int kPixels = kV210Pixels, kMore = kV210More;
    static HWY_INLINE void Step(const RowPointers& in, const RowPointers& out) {
        const auto apart = MoveWords(hn::BitCast(d32, hn::LoadU(d8, in.planes[0])), kApart);
        const auto x = hn::TableLookupBytesOr0(apart, hn::BitCast(d32, hn::LoadDup128(d8, kThreeToFour)));
        // Each sample is multiplied by four and moved to bit 0, 10 or 20. The middle one shifts by
        // 4, from bits 8 to 15 up to bits 12 to 19, so 128 is read there as 512.
        const auto low = hn::ShiftLeft<2>(hn::And(x, hn::Set(d32, 0xFF)));
        const auto middle = hn::ShiftLeft<4>(hn::And(x, hn::Set(d32, 0xFF00)));
        const auto high = hn::ShiftLeft<6>(hn::And(x, hn::Set(d32, 0xFF0000)));
        hn::StoreU(hn::BitCast(d8, hn::Or(hn::Or(low, middle), high)), d8, out.planes[0]);
    }
};

struct FastV210ToUyvy {
    static constexpr Group kIn[] = {kV210}, kOut[] = {k422};
    static constexpr int kPixels = kV210Pixels, kMore = kV210More;
    static HWY_INLINE void Step(const RowPointers& in, const RowPointers& out) {
        const auto x = hn::BitCast(d32, hn::LoadU(d8, in.planes[0]));
        // The lower two of 10 bits are dropped without rounding: 512 to 515 all become 128.
        const auto low = hn::And(hn::ShiftRight<2>(x), hn::Set(d32, 0xFF));
        const auto middle = hn::And(hn::ShiftRight<4>(x), hn::Set(d32, 0xFF00));
        const auto high = hn::And(hn::ShiftRight<6>(x), hn::Set(d32, 0xFF0000));
        const auto bytes = hn::TableLookupBytesOr0(hn::Or(hn::Or(low, middle), high),
                                                   hn::BitCast(d32, hn::LoadDup128(d8, kFourToThree)));
        hn::StoreU(hn::BitCast(d8, MoveWords(bytes, kTogether)), d8, out.planes[0]);
    }
};

// The lanes hold one pixel each, in order.
alignas(16) constexpr uint8_t kFirstChroma[16] = {0, 128, 0, 128, 4, 128, 4, 128, 8, 128, 8, 128, 12, 128, 12, 128};
// V lies two bytes behind U, and both pixels of a pair read the same one: lanes 0 and 1 take byte
// 2, lanes 2 and 3 take byte 6.
alignas(16) constexpr uint8_t kSecondChroma[16] = {2, 128, 2, 128, 6, 128, 6, 128, 10, 128, 10, 128, 14, 128, 14, 128};

template <const ColourMatrix& m>
struct FastUyvyToBgra {
    static constexpr Group kIn[] = {k422}, kOut[] = {kBgra};
    static constexpr int kPixels = kLanes / 2, kMore = 0;
    static HWY_INLINE void Step(const RowPointers& in, const RowPointers& out) {
        const auto raw = hn::LoadU(d8, in.planes[0]);
        const auto luma = hn::BitCast(i16, hn::ShiftRight<8>(hn::BitCast(d16, raw)));
        const auto y = hn::Sub(luma, hn::Set(i16, 16));
        const auto u = Chroma(raw, kFirstChroma), v = Chroma(raw, kSecondChroma);
        // y is at most 255 - 16 = 239, and 239 * 128 = 30592 still fits a signed lane. MulHigh
        // leaves what the gain of luma has above one, in 1/256 like the chroma terms.
        const auto base = hn::Add(hn::MulHigh(hn::ShiftLeft<7>(y), hn::Set(i16, kLumaMore)), hn::Set(i16, kRounding));

        // Whole multiples of u and v are added outside the fraction, because a factor of 2 would
        // be 512 there and 512 * 127 overflows 16 bits. With U and V at 128 all three colours get
        // the same sum, so grey stays grey.
        const auto b = Colour(hn::Add(y, hn::Add(u, u)), hn::Add(base, Times(u, m.bu)));
        const auto g = Colour(hn::Sub(y, v), hn::Add(base, hn::Add(Times(u, m.gu), Times(v, m.gv))));
        const auto r = Colour(hn::Add(y, hn::Add(v, v)), hn::Add(base, Times(v, m.rv)));
        // Lanes of B and G alternate with lanes of R and alpha, and alpha is set to 255.
        hn::StoreInterleaved2(hn::Or(b, hn::ShiftLeft<8>(g)), hn::Or(r, hn::Set(d16, 0xFF00)), d16,
                              reinterpret_cast<uint16_t*>(out.planes[0]));
    }

private:
    template <class V>
    static HWY_INLINE auto Chroma(V raw, const uint8_t* which) {
        const auto chroma = hn::BitCast(i16, hn::TableLookupBytesOr0(raw, hn::LoadDup128(d8, which)));
        return hn::Sub(chroma, hn::Set(i16, 128));
    }
    template <class V>
    static HWY_INLINE V Times(V x, int factor) {
        return hn::Mul(x, hn::Set(i16, static_cast<int16_t>(factor)));
    }
    template <class V>
    static HWY_INLINE auto Colour(V whole, V fraction) {
        // Without the clamp a sum above 255 or below 0 would spill into the byte of the
        // neighbouring colour when two are packed into a lane.
        const auto sum = hn::Add(whole, hn::ShiftRight<8>(fraction));
        return hn::BitCast(d16, hn::Min(hn::Max(sum, hn::Zero(i16)), hn::Set(i16, 255)));
    }
};

template <const ColourMatrix& m>
struct FastBgraToUyvy {
    static constexpr Group kIn[] = {kBgra}, kOut[] = {k422};
    static constexpr int kPixels = kLanes / 2, kMore = 0;
    static HWY_INLINE void Step(const RowPointers& in, const RowPointers& out) {
        hn::Vec<decltype(d16)> bg, ra;
        // In lanes of 16 bits B and G share one and R and alpha the other. Alpha is masked off
        // below and has no effect.
        hn::LoadInterleaved2(d16, reinterpret_cast<const uint16_t*>(in.planes[0]), bg, ra);
        const auto low = hn::Set(d16, 0xFF);
        const auto b = hn::And(bg, low), g = hn::ShiftRight<8>(bg), r = hn::And(ra, low);

        // Luma stays in the upper byte of its lane, where UYVY has it; the mask 0xFF00 below cuts
        // off the fraction.
        const auto y =
            hn::Add(hn::MulHigh(Sum(b, g, r, m.yb, m.yg, m.yr), hn::Set(d16, kLumaShare)), hn::Set(d16, kLumaBias));
        // U belongs into the even lanes, V into the odd ones; both add up their two pixels.
        const auto u = Sum(b, g, r, m.ub, m.ug, m.ur), v = Sum(b, g, r, m.vb, m.vg, m.vr);
        // For pixels 0 and 1 the first operand holds u0 and v1, the second after its swap u1 and
        // v0, so the lanes become u0 + u1 and v0 + v1. The sum of two pixels is shifted by 8 only,
        // so the halving lies in the factors.
        auto chroma = hn::Add(hn::OddEven(v, u), hn::Reverse2(d16, hn::OddEven(u, v)));
        chroma = hn::ShiftRight<8>(hn::Add(chroma, hn::Set(d16, kChromaBias)));
        hn::StoreU(hn::BitCast(d8, hn::Or(chroma, hn::And(y, hn::Set(d16, 0xFF00)))), d8, out.planes[0]);
    }

private:
    // Modulo 2^16, which the bias of chroma puts right.
    template <class V>
    static HWY_INLINE V Sum(V b, V g, V r, int fb, int fg, int fr) {
        // A negative factor wraps, -3 to 65533, and the low 16 bits of products and sums are the
        // same either way.
        auto factor = [](int f) HWY_ATTR { return hn::Set(d16, static_cast<uint16_t>(f)); };
        return hn::Add(hn::Add(hn::Mul(b, factor(fb)), hn::Mul(g, factor(fg))), hn::Mul(r, factor(fr)));
    }
};

struct FastBgr24ToBgra {
    static constexpr Group kIn[] = {kBgr24}, kOut[] = {kBgra};
    static constexpr int kPixels = kLanes, kMore = 0;
    static HWY_INLINE void Step(const RowPointers& in, const RowPointers& out) {
        hn::Vec<decltype(d8)> b, g, r;
        hn::LoadInterleaved3(d8, in.planes[0], b, g, r);
        hn::StoreInterleaved4(b, g, r, hn::Set(d8, 255), d8, out.planes[0]);
    }
};

struct FastBgraToBgr24 {
    static constexpr Group kIn[] = {kBgra}, kOut[] = {kBgr24};
    static constexpr int kPixels = kLanes, kMore = 0;
    static HWY_INLINE void Step(const RowPointers& in, const RowPointers& out) {
        hn::Vec<decltype(d8)> b, g, r, a;
        hn::LoadInterleaved4(d8, in.planes[0], b, g, r, a);
        hn::StoreInterleaved3(b, g, r, d8, out.planes[0]);
    }
};

struct FastBgraToPlanes {
    // Alpha is written like the colours, so the caller has to provide a fourth plane.
    static constexpr Group kIn[] = {kBgra}, kOut[] = {kEach, kEach, kEach, kEach};
    static constexpr int kPixels = kLanes, kMore = 0;
    static HWY_INLINE void Step(const RowPointers& in, const RowPointers& out) {
        hn::Vec<decltype(d8)> b, g, r, a;
        hn::LoadInterleaved4(d8, in.planes[0], b, g, r, a);
        hn::StoreU(b, d8, out.planes[0]);
        hn::StoreU(g, d8, out.planes[1]);
        hn::StoreU(r, d8, out.planes[2]);
        hn::StoreU(a, d8, out.planes[3]);
    }
};

struct FastPlanesToBgra {
    // The fourth plane becomes alpha and is read like the others, so it can't be null.
    static constexpr Group kIn[] = {kEach, kEach, kEach, kEach}, kOut[] = {kBgra};
    static constexpr int kPixels = kLanes, kMore = 0;
    static HWY_INLINE void Step(const RowPointers& in, const RowPointers& out) {
        hn::StoreInterleaved4(hn::LoadU(d8, in.planes[0]), hn::LoadU(d8, in.planes[1]), hn::LoadU(d8, in.planes[2]),
                              hn::LoadU(d8, in.planes[3]), d8, out.planes[0]);
    }
};

// A lane holds a pixel: its luma, and Cb in the even lanes, Cr in the odd ones.
void FastChangeMatrix(uint8_t* row, int width, const MatrixChange& change) {
    auto inTurns = [](int16_t even, int16_t odd)
                       HWY_ATTR { return hn::OddEven(hn::Set(i16, odd), hn::Set(i16, even)); };
    // An even lane has Cb as its own sample and Cr as the other, an odd lane the reverse, so the
    // factors of luma trade places between the two vectors.
    const auto lumaOfOwn = inTurns(change.y.ofCb, change.y.ofCr), lumaOfOther = inTurns(change.y.ofCr, change.y.ofCb);
    const auto chromaOfOwn = inTurns(change.cb.ofCb, change.cr.ofCr);
    const auto chromaOfOther = inTurns(change.cb.ofCr, change.cr.ofCb);
    int x = 0;
    for (; x + kLanes / 2 <= width; x += kLanes / 2) {
        const auto pixels = hn::BitCast(d16, hn::LoadU(d8, row + 2 * x));
        const auto luma = hn::BitCast(i16, hn::ShiftRight<8>(pixels));
        const auto chroma = hn::BitCast(i16, hn::And(pixels, hn::Set(d16, 0xFF)));
        const auto own = hn::Sub(chroma, hn::Set(i16, 128)), other = hn::Reverse2(i16, own);
        auto changed = [&](auto sample, auto ofOwn, auto ofOther) HWY_ATTR {
            // Factors are in 1/512, and 256 rounds to the nearest: products that add up to 1000
            // give 1256 >> 9 = 2. Grey has 0 in both samples, so nothing is added.
            const auto gain = hn::Add(hn::Add(hn::Mul(own, ofOwn), hn::Mul(other, ofOther)), hn::Set(i16, 256));
            const auto sum = hn::Add(sample, hn::ShiftRight<9>(gain));
            // Digital video reserves 0 and 255 for synchronisation, so samples are kept off both.
            return hn::BitCast(d16, hn::Min(hn::Max(sum, hn::Set(i16, 1)), hn::Set(i16, 254)));
        };
        const auto both = hn::Or(hn::ShiftLeft<8>(changed(luma, lumaOfOwn, lumaOfOther)),
                                 changed(chroma, chromaOfOwn, chromaOfOther));
        hn::StoreU(hn::BitCast(d8, both), d8, row + 2 * x);
    }
    // x is even here, so the rest begins with a whole pair.
    ChangeMatrix(row + 2 * x, width - x, change);
}

// One or two blocks of 128 bits, each with a group of six pixels.
constexpr hn::CappedTag<uint8_t, 32> g8;
constexpr hn::Repartition<uint16_t, decltype(g8)> g16;
constexpr hn::Repartition<uint32_t, decltype(g8)> g32;
constexpr hn::FixedTag<uint8_t, 16> block8;
constexpr hn::FixedTag<uint8_t, 8> half8;
// One group with vectors of 16 bytes, two with any longer ones, since g8 is capped at 32.
constexpr int kGroups = static_cast<int>(hn::MaxLanes(g8)) / 16;
using Groups = hn::Vec<decltype(g8)>;
using Block = hn::Vec<decltype(block8)>;

// Which word of a block goes where; -1: none.
struct WordOrder {
    alignas(16) uint8_t bytes[16];
    // Word 5 becomes bytes 10 and 11, and -1 becomes 128, which the lookup turns into zero. So two
    // reordered vectors can be joined with Or as long as they fill different places.
    constexpr WordOrder(int a, int b, int c, int d, int e, int f, int g, int h) : bytes() {
        const int words[8] = {a, b, c, d, e, f, g, h};
        for (int i = 0; i < 16; ++i) bytes[i] = static_cast<uint8_t>(words[i / 2] < 0 ? 128 : 2 * words[i / 2] + i % 2);
    }
};

template <class V>
HWY_INLINE Groups Reorder(V groups, const WordOrder& order) {
    return hn::TableLookupBytesOr0(hn::BitCast(g8, groups), hn::LoadDup128(g8, order.bytes));
}

template <class V>
HWY_INLINE auto JoinGroups(V first, V second) {
    if constexpr (kGroups == 2)
        return hn::Combine(g8, second, first);
    else
        return first;
}
// The lower block has to come first: a store may write past its group, and the next one then
// overwrites the surplus.
template <class V, class Use>    // use(block, index)
HWY_INLINE void ForGroups(V groups, Use use) {
    if constexpr (kGroups == 2) {
        use(hn::LowerHalf(block8, groups), 0);
        use(hn::UpperHalf(block8, groups), 1);
    } else {
        use(groups, 0);
    }
}

// A group is Cb Y Cr | Y Cb Y | Cr Y Cb | Y Cr Y: the two lower samples of each word make up one block of words, the
// uppermost ones every other word of a second block.
void FastV210ToWords(const RowPointers& from, const RowPointers& to, int width) {
    // In lower, words 0 to 7 are Cb0 Y0 Y1 Cb1 Cr1 Y3 Y4 Cr2; in upper, words 0, 2, 4 and 6 are
    // Cr0 Y2 Cb2 Y5. The orders for chroma gather Cb in the lower half of a block and Cr in the
    // upper half.
    static constexpr WordOrder kLuma(1, 2, -1, 5, 6, -1, -1, -1), kUpperLuma(-1, -1, 2, -1, -1, 6, -1, -1),
        kChroma(0, 3, -1, -1, -1, 4, 7, -1), kUpperChroma(-1, -1, 4, -1, 0, -1, -1, -1);
    int x = 0;
    for (; x + 6 * kGroups + 2 <= width; x += 6 * kGroups) {    // writes two pixels too many, which come next
        const auto in = hn::BitCast(g32, hn::LoadU(g8, from.planes[0] + x / 6 * 16));
        // A word keeps kWordFraction empty bits below its sample, so each shift moves a sample
        // from its place in v210 straight to its place in the word.
        const auto sample = hn::Set(g32, 1023 << kWordFraction);
        const auto first = hn::And(hn::ShiftLeft<kWordFraction>(in), sample);
        const auto second = hn::And(hn::ShiftRight<10 - kWordFraction>(in), sample);
        const auto upper = hn::And(hn::ShiftRight<20 - kWordFraction>(in), sample);
        const auto lower = hn::Or(first, hn::ShiftLeft<16>(second));
        // Each store writes 8 words of which 6 count, and the next group starts 12 bytes on.
        ForGroups(hn::Or(Reorder(lower, kLuma), Reorder(upper, kUpperLuma)),
                  [&](Block luma, int i) HWY_ATTR { hn::StoreU(luma, block8, to.planes[0] + 2 * x + 12 * i); });
        ForGroups(hn::Or(Reorder(lower, kChroma), Reorder(upper, kUpperChroma)), [&](Block chroma, int i) HWY_ATTR {
            hn::StoreU(hn::LowerHalf(half8, chroma), half8, to.planes[1] + x + 6 * i);
            hn::StoreU(hn::UpperHalf(half8, chroma), half8, to.planes[2] + x + 6 * i);
        });
    }
    // x is a multiple of 6, so the plain version starts at a whole group. After any turn of the
    // loop at least two pixels are left, and writing them replaces the surplus of the last store.
    V210ToWords({{from.planes[0] + x / 6 * 16}}, {{to.planes[0] + 2 * x, to.planes[1] + x, to.planes[2] + x}},
                width - x);
}

void FastWordsToV210(const RowPointers& from, const RowPointers& to, int width) {
    // These undo the orders of FastV210ToWords: word 1 of lower takes luma 0, word 3 takes Cb1.
    // Cr0 is word 4 of the chroma, since chromaAt puts Cr into the upper half.
    static constexpr WordOrder kLuma(-1, 0, 1, -1, -1, 3, 4, -1), kUpperLuma(-1, -1, 2, -1, -1, -1, 5, -1),
        kChroma(0, -1, -1, 1, 5, -1, -1, 6), kUpperChroma(4, -1, -1, -1, 2, -1, -1, -1);
    const auto sample = [](Groups words) HWY_ATTR {
        // The addition saturates, so a word near 65535 stays at the top and doesn't wrap round to
        // a dark value.
        const auto rounded = hn::SaturatedAdd(hn::BitCast(g16, words), hn::Set(g16, kWordHalf));
        // Video of 10 bits reserves 0 to 3 and 1020 to 1023 for timing codes, so samples stay
        // within 4 to 1019.
        return hn::Min(hn::Max(hn::ShiftRight<kWordFraction>(rounded), hn::Set(g16, 4)), hn::Set(g16, 1019));
    };
    int x = 0;
    for (; x + 6 * kGroups + 2 <= width; x += 6 * kGroups) {
        const auto lumaAt = [&](int i) HWY_ATTR { return hn::LoadU(block8, from.planes[0] + 2 * x + 12 * i); };
        const auto chromaAt = [&](int i) HWY_ATTR {
            return hn::Combine(block8, hn::LoadU(half8, from.planes[2] + x + 6 * i),
                               hn::LoadU(half8, from.planes[1] + x + 6 * i));
        };
        // With one group both calls read the same place and JoinGroups ignores the second; with
        // two the second call reads group 1.
        const auto luma = sample(JoinGroups(lumaAt(0), lumaAt(kGroups - 1)));
        const auto chroma = sample(JoinGroups(chromaAt(0), chromaAt(kGroups - 1)));
        const auto lower = hn::BitCast(g32, hn::Or(Reorder(luma, kLuma), Reorder(chroma, kChroma)));
        const auto upper = hn::BitCast(g32, hn::Or(Reorder(luma, kUpperLuma), Reorder(chroma, kUpperChroma)));
        // lower has its two samples 16 bits apart and v210 wants them 10 apart. The third goes to
        // bit 20, and the top two bits stay zero.
        const auto first = hn::And(lower, hn::Set(g32, 1023)), second = hn::ShiftLeft<10>(hn::ShiftRight<16>(lower));
        hn::StoreU(hn::BitCast(g8, hn::Or(hn::Or(first, second), hn::ShiftLeft<20>(upper))), g8,
                   to.planes[0] + x / 6 * 16);
    }
    WordsToV210({{from.planes[0] + 2 * x, from.planes[1] + x, from.planes[2] + x}}, {{to.planes[0] + x / 6 * 16}},
                width - x);
}

RowFunctions BestFunctions() {
    // Starting from the plain table leaves a valid pointer in entries that aren't replaced below,
    // such as setOpaque.
    RowFunctions rows = PlainFunctions();
    rows.v210ToWords = FastV210ToWords;
    rows.wordsToV210 = FastWordsToV210;
    rows.planesToUyvy = Run<FastPlanesToUyvy>;
    rows.uyvyToPlanes = Run<FastUyvyToPlanes>;
    rows.nv12ToUyvy = Run<FastNv12ToUyvy>;
    rows.uyvyToNv12 = Run<FastUyvyToNv12>;
    rows.splitPairs = Run<FastSplitPairs>;
    rows.mergePairs = Run<FastMergePairs>;
    rows.v210ToUyvy = Run<FastV210ToUyvy>;
    rows.uyvyToV210 = Run<FastUyvyToV210>;
    rows.uyvyToBgra601 = Run<FastUyvyToBgra<kBt601> >;
    rows.bgraToUyvy601 = Run<FastBgraToUyvy<kBt601> >;
    rows.uyvyToBgra709 = Run<FastUyvyToBgra<kBt709> >;
    rows.bgraToUyvy709 = Run<FastBgraToUyvy<kBt709> >;
    rows.bgr24ToBgra = Run<FastBgr24ToBgra>;
    rows.bgraToBgr24 = Run<FastBgraToBgr24>;
    rows.bgraToPlanes = Run<FastBgraToPlanes>;
    rows.planesToBgra = Run<FastPlanesToBgra>;
    rows.changeMatrix = FastChangeMatrix;
    return rows;
}

#endif

}    // namespace nolvaret::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nolvaret {

// Collects the BestFunctions of the compiled targets in a table, from which the dispatch below
// calls the one for the best target that the processor supports.
HWY_EXPORT(BestFunctions);

RowFunctions ChooseRows() { return HWY_DYNAMIC_DISPATCH(BestFunctions)(); }

const RowFunctions& FastRows() {
    // The choice is made on the first call only; threads that arrive meanwhile wait for it.
    static const RowFunctions rows = ChooseRows();
    return rows;
}

namespace {
#include "video/PixelRowsPlain-inl.h"
}    // namespace

const RowFunctions& PlainRows() {
    // These plain functions are compiled outside the targets, with the instructions of the
    // ordinary build, while the copies in BestFunctions may use those of their target.
    static const RowFunctions rows = PlainFunctions();
    return rows;
}

}    // namespace nolvaret
#endif
