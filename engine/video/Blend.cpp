/*
 * Rows of one picture are mixed into another in fixed-point steps of 1/128. Highway compiles the
 * row loops once for each processor target, and the code under HWY_ONCE a single time.
 * BlendVideoFrames compares the layouts, turns the weight into a share and picks one loop from the
 * table; BlendPlane then hands bands of rows to ParallelFor. The vector loops leave the end of a
 * row to the plain ones, so both must round alike.
 */
#include "video/Blend.h"

#include <algorithm>
#include <cstring>

#include "foundation/RefTime.h"
#include "platform/system/ParallelFor.h"

#undef HWY_TARGET_INCLUDE
// By this path foreach_target.h includes the same source again for each target, so it has to
// follow the file when that moves.
#define HWY_TARGET_INCLUDE "video/Blend.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

// What stands between here and HWY_AFTER_NAMESPACE is compiled with the instructions of the
// current target. The plain loops are included inside, so each target has its own copy.
HWY_BEFORE_NAMESPACE();
namespace nolvaret::HWY_NAMESPACE::blend {

#include "video/BlendPlain-inl.h"

#if HWY_TARGET == HWY_SCALAR

// HWY_SCALAR vectors have a single lane, so bytes can't be viewed there as words of 16 or 32 bits.
BlendLoops Best() { return {Mix, MixWords<0>, MixWords<2>}; }

#else
namespace hn = hwy::HWY_NAMESPACE;

constexpr hn::ScalableTag<uint8_t> d8;
constexpr hn::ScalableTag<uint16_t> d16;
constexpr hn::ScalableTag<uint32_t> d32;

// The even and the odd bytes of a vector, each in 16 bits: that needs no shuffle.
void FastMix(const uint8_t* source, int share, uint8_t* target, int bytes) {
    const int lanes = static_cast<int>(hn::Lanes(d8));
    // 64 is half of 128: added before the shift by 7, it rounds to the nearest value.
    const auto low = hn::Set(d16, 0xFF), half = hn::Set(d16, 64);
    const auto ofSource = hn::Set(d16, static_cast<uint16_t>(share)),
               ofTarget = hn::Set(d16, static_cast<uint16_t>(128 - share));
    // The sum is at most 255 * 128 + 64 = 32704, which fits in 16 bits. Source 200 over target 100
    // with share 32: 6400 + 9600 + 64 = 16064, shifted to 125. Lambdas don't inherit the target's
    // attributes, hence HWY_ATTR.
    const auto mix = [&](auto a, auto b) HWY_ATTR {
        return hn::ShiftRight<7>(hn::Add(hn::Add(hn::Mul(a, ofSource), hn::Mul(b, ofTarget)), half));
    };
    int i = 0;
    for (; i + lanes <= bytes; i += lanes) {
        const auto from = hn::BitCast(d16, hn::LoadU(d8, source + i)), to = hn::BitCast(d16, hn::LoadU(d8, target + i));
        const auto even = mix(hn::And(from, low), hn::And(to, low));
        const auto odd = mix(hn::ShiftRight<8>(from), hn::ShiftRight<8>(to));
        // No result exceeds 255, so the odd bytes move up without touching the even ones and no
        // mask is needed.
        hn::StoreU(hn::BitCast(d8, hn::Or(even, hn::ShiftLeft<8>(odd))), d8, target + i);
    }
    // The rest is shorter than a vector. Mix uses the same formula, so no seam shows.
    Mix(source + i, share, target + i, bytes - i);
}

template <int shift>
void FastMixWords(const uint8_t* source, int share, uint8_t* target, int bytes) {
    const int lanes = static_cast<int>(hn::Lanes(d32));
    // Samples of 10 bits reach 1023 * 128 + 64 = 131008, too much for 16 bits, so each is computed
    // in a lane of 32.
    const auto sample = hn::Set(d32, 1023), half = hn::Set(d32, 64);
    const auto above = hn::Set(d32, static_cast<uint32_t>(share)),
               below = hn::Set(d32, static_cast<uint32_t>(128 - share));
    int i = 0;
    // Lanes are words here and `i` counts bytes, hence the factor 4.
    for (; i + 4 * lanes <= bytes; i += 4 * lanes) {
        const auto from = hn::BitCast(d32, hn::LoadU(d8, source + i)), to = hn::BitCast(d32, hn::LoadU(d8, target + i));
        const auto mix = [&](auto a, auto b) HWY_ATTR {
            const auto sum = hn::Add(hn::Mul(hn::And(a, sample), above), hn::Mul(hn::And(b, sample), below));
            return hn::ShiftRight<7>(hn::Add(sum, half));
        };
        // The neighbours that come down with a sample are cut off by the mask inside `mix`.
        const auto first = mix(hn::ShiftRight<shift>(from), hn::ShiftRight<shift>(to));
        const auto second = mix(hn::ShiftRight<shift + 10>(from), hn::ShiftRight<shift + 10>(to));
        const auto third = mix(hn::ShiftRight<shift + 20>(from), hn::ShiftRight<shift + 20>(to));
        const auto samples = hn::Or(hn::Or(hn::ShiftLeft<shift>(first), hn::ShiftLeft<shift + 10>(second)),
                                    hn::ShiftLeft<shift + 20>(third));
        // The two bits outside the samples: the highest for shift 0, the lowest for shift 2.
        const auto rest = hn::And(to, hn::Set(d32, ~(0x3FFFFFFFu << shift)));
        hn::StoreU(hn::BitCast(d8, hn::Or(samples, rest)), d8, target + i);
    }
    MixWords<shift>(source + i, share, target + i, bytes - i);
}

// The order is that of the fields in BlendLoops: bytes, then samples from bit 0, then samples from
// bit 2.
BlendLoops Best() { return {FastMix, FastMixWords<0>, FastMixWords<2>}; }

#endif

}    // namespace nolvaret::HWY_NAMESPACE::blend

namespace nolvaret::HWY_NAMESPACE {
BlendLoops BestBlendLoops() { return blend::Best(); }
}    // namespace nolvaret::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nolvaret {
namespace {

#include "video/BlendPlain-inl.h"

// Rows of 3840 bytes go 68 at a time, which makes 16 parts of 1080 rows.
constexpr int kBytesAtOnce = 256 * 1024;

// One name for the formats whose bytes mean the same.
eZFCC LayoutOf(eZFCC format) {
    return format == eZFCC_HDYC    ? eZFCC_UYVY
           : format == eZFCC_RGB32 ? eZFCC_ARGB32
           : format == eZFCC_YV12  ? eZFCC_I420    // a view has its planes in one order
                                   : format;
}

bool HasByteSamples(eZFCC layout) {
    return layout == eZFCC_UYVY || layout == eZFCC_YUY2 || layout == eZFCC_YVYU || layout == eZFCC_RGB24 ||
           layout == eZFCC_ARGB32 || layout == eZFCC_I420 || layout == eZFCC_NV12;
}

BlendLoops::Row ChooseRow(const BlendLoops& loops, eZFCC source) {
    return source == eZFCC_v210 ? loops.mixV210 : source == eZFCC_r210 ? loops.mixR210 : loops.mix;
}

HRESULT BlendPlane(const ImagePlane& from, const ImagePlane& to, BlendLoops::Row blendRow, int share) {
    const int bytes = std::min(from.rowBytes, to.rowBytes), rows = std::min(from.height, to.height);
    // The inner max avoids a division by zero for empty rows, the outer one keeps at least one row
    // in a part.
    const int rowsAtOnce = std::max(1, kBytesAtOnce / std::max(bytes, 1));
    // Parts write separate rows, so they need no lock.
    return ParallelFor((rows + rowsAtOnce - 1) / rowsAtOnce, [&](int part) {
        for (int y = part * rowsAtOnce; y < std::min(rows, (part + 1) * rowsAtOnce); ++y)
            blendRow(from.data + from.pitch * y, share, to.data + to.pitch * y, bytes);
        return S_OK;
    });
}

}    // namespace

// Makes the table of BestBlendLoops for all compiled targets, from which the dispatch below takes
// one at run time.
HWY_EXPORT(BestBlendLoops);

BlendLoops ChooseBlendLoops() { return HWY_DYNAMIC_DISPATCH(BestBlendLoops)(); }

BlendLoops PlainBlendLoops() { return {Mix, MixWords<0>, MixWords<2>}; }

HRESULT BlendVideoFrames(const ImageView& target, const ImageView& source, double weight) {
    if (!target || !source) return E_INVALIDARG;
    // Layouts are compared rather than formats, so HDYC blends into UYVY and YV12 into I420.
    const eZFCC layout = LayoutOf(target.format);
    if (layout != LayoutOf(source.format)) return FORMAT_E_NOT_ACCEPTED;
    // A weight of 0.3 gives 38. The clamp also keeps 128 - share from going negative, which the
    // unsigned arithmetic of the loops relies on.
    const int share = static_cast<int>(std::clamp<int64_t>(RoundToInt64(weight * 128), 0, 128));
    const bool isTenBit = layout == eZFCC_v210 || layout == eZFCC_r210;
    if (share == 0 || !(HasByteSamples(layout) || isTenBit)) return S_OK;

    // Chosen at the first call; C++ lets other threads wait until that is done.
    static const BlendLoops loops = ChooseBlendLoops();
    const BlendLoops::Row blendRow = ChooseRow(loops, source.format);
    for (int i = 0; i < 3; ++i)
        if (target.planes[i].data)
            if (HRESULT hr = BlendPlane(source.planes[i], target.planes[i], blendRow, share); FAILED(hr)) return hr;
    return S_OK;
}

}    // namespace nolvaret
#endif
