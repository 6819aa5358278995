#include "family/frames/Checksum.h"

#include <cstring>

extern "C" {
#include <libavutil/crc.h>
}

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "family/frames/Checksum.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace nolvaret::HWY_NAMESPACE {

// Folds whole blocks of 64 bytes into `folded`, which then has the same remainder as all of them behind it. Returns
// how many bytes that were: none where the processor can't multiply without carry.
#if HWY_TARGET == HWY_SCALAR || HWY_TARGET == HWY_EMU128 || HWY_TARGET == HWY_SSSE3
size_t Fold(uint64_t*, const uint8_t*, size_t) { return 0; }
#else
size_t Fold(uint64_t* folded, const uint8_t* bytes, size_t count) {
    namespace hn = hwy::HWY_NAMESPACE;
    constexpr hn::FixedTag<uint64_t, 2> words;
    constexpr hn::FixedTag<uint8_t, 16> octets;
    alignas(16) constexpr uint64_t kShifts[] = {0x154442BD4, 0x1C6E41596};    // x^544 and x^480, modulo the polynomial
    const auto shifts = hn::Load(words, kShifts);
    auto step = [&](auto sum, const uint8_t* next) HWY_ATTR {
        const auto moved = hn::Xor(hn::CLMulLower(sum, shifts), hn::CLMulUpper(sum, shifts));
        return hn::Xor(moved, hn::BitCast(words, hn::LoadU(octets, next)));
    };
    hn::Vec<decltype(words)> sums[4];
    for (int i = 0; i < 4; ++i) sums[i] = hn::LoadU(words, folded + 2 * i);
    size_t done = 0;
    for (; done + 64 <= count; done += 64)
        for (int i = 0; i < 4; ++i) sums[i] = step(sums[i], bytes + done + 16 * i);
    for (int i = 0; i < 4; ++i) hn::StoreU(sums[i], words, folded + 2 * i);
    return done;
}
#endif

}    // namespace nolvaret::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nolvaret {

HWY_EXPORT(Fold);

uint32_t Checksum(uint32_t sum, const void* data, size_t count) {
    const AVCRC* table = av_crc_get_table(AV_CRC_32_IEEE_LE);
    const auto* bytes = static_cast<const uint8_t*>(data);
    uint64_t folded[8];
    if (count < 2 * sizeof folded) return ~av_crc(table, ~sum, bytes, count);
    std::memcpy(folded, bytes, sizeof folded);
    folded[0] ^= ~sum;
    const size_t done =
        sizeof folded + HWY_DYNAMIC_DISPATCH(Fold)(folded, bytes + sizeof folded, count - sizeof folded);
    const uint32_t rest = av_crc(table, 0, reinterpret_cast<const uint8_t*>(folded), sizeof folded);
    return ~av_crc(table, rest, bytes + done, count - done);
}

}    // namespace nolvaret
#endif
