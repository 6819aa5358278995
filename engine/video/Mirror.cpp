/*
 * Flips a picture inside its own memory, left to right, upside down or both. Left to right, each
 * row is copied aside and written back from its far end in groups that depend on the pixel format;
 * a group that shares chroma also swaps its two lumas. Upside down, whole rows change places,
 * plane by plane. Left to right comes first, as it is the step that can refuse a format, and then
 * the picture is still untouched.
 */
#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/system/ParallelFor.h"
#include "video/Convert.h"
#include "video/RowCopies.h"
#include "video/Scratch.h"

namespace nolvaret {
namespace {

// One group of pixels as it is read from the right.
template <int size>
struct Pixel {
    uint8_t bytes[size];
    Pixel Turned() const { return *this; }
};
struct PairChromaFirst {    // UYVY: both pixels keep their chroma
    uint32_t word;
    // Memory holds Cb Y0 Cr Y1, so on a little-endian machine the lumas are bytes 1 and 3 of the
    // word: 0x44332211 becomes 0x22334411.
    PairChromaFirst Turned() const { return {(word & 0x00FF00FF) | (word >> 16 & 0xFF00) | (word & 0xFF00) << 16}; }
};
struct PairLumaFirst {    // YUY2, YVYU
    uint32_t word;
    // Here the lumas are bytes 0 and 2: 0x44332211 becomes 0x44112233.
    PairLumaFirst Turned() const { return {(word & 0xFF00FF00) | (word >> 16 & 0xFF) | (word & 0xFF) << 16}; }
};

template <class Group>
HRESULT MirrorRows(const ImagePlane& plane) {
    // Counts whole groups only; bytes of an unfinished one at the end of a row stay as they are.
    const int count = plane.rowBytes / static_cast<int>(sizeof(Group));
    constexpr int kRows = 64;
    // Rows go out in bundles of 64, the last one shorter: 1080 rows make 17 parts, the last with
    // 56 rows.
    return ParallelFor((plane.height + kRows - 1) / kRows, [&](int part) {
        // Fetched inside the part, since parts may run on different threads. The copy is needed
        // because the row is overwritten from the left while it is read from the right.
        Group* copy = reinterpret_cast<Group*>(ThreadScratch(plane.rowBytes));
        for (int y = part * kRows; y < std::min(plane.height, (part + 1) * kRows); ++y) {
            uint8_t* row = plane.data + plane.pitch * y;
            std::memcpy(static_cast<void*>(copy), row, count * sizeof(Group));
            for (int i = 0; i < count; ++i) {
                const Group turned = copy[count - 1 - i].Turned();
                // Copied bytewise, as a row need not be aligned for the group.
                std::memcpy(row + i * sizeof(Group), &turned, sizeof(Group));
            }
        }
        return S_OK;
    });
}

// Ten bits of each sample in the order of UYVY, three in each word.
HRESULT MirrorRowsV210(const ImagePlane& plane, int width) {
    // The row can hold more samples than the picture: at 1280 columns its 3424 bytes carry 2568,
    // of which 640 pairs use 2560.
    const int pairs = (width + 1) / 2, samples = plane.rowBytes / 4 * 3;
    constexpr int kRows = 64;
    return ParallelFor((plane.height + kRows - 1) / kRows, [&](int part) {
        // Room for two arrays of 16-bit samples, the row as read and the row turned.
        auto* in = reinterpret_cast<uint16_t*>(ThreadScratch(4 * samples));
        uint16_t* out = in + samples;
        for (int y = part * kRows; y < std::min(plane.height, (part + 1) * kRows); ++y) {
            uint8_t* row = plane.data + plane.pitch * y;
            for (int i = 0; i < samples; i += 3) {
                uint32_t word;
                std::memcpy(&word, row + i / 3 * 4, 4);
                for (int s = 0; s < 3; ++s) in[i + s] = word >> 10 * s & 0x3FF;
            }
            // Fills `out` with the row first, so that samples behind the last pair keep their
            // values.
            std::copy_n(in, samples, out);
            for (int i = 0; i < pairs; ++i) {
                const uint16_t* pair = in + 4 * (pairs - 1 - i);
                // Cb and Cr stay in place and the two lumas swap, as in the 8-bit groups.
                const uint16_t turned[4] = {pair[0], pair[3], pair[2], pair[1]};
                std::copy_n(turned, 4, out + 4 * i);
            }
            for (int i = 0; i < samples; i += 3) {
                const uint32_t word = out[i] | out[i + 1] << 10 | out[i + 2] << 20;
                std::memcpy(row + i / 3 * 4, &word, 4);
            }
        }
        return S_OK;
    });
}

HRESULT MirrorPlanes(const ImageView& image) {
    if (HRESULT hr = MirrorRows<Pixel<1>>(image.planes[0]); FAILED(hr)) return hr;
    // Without a third plane Cb and Cr alternate in the second; moved as two bytes they keep their
    // order.
    if (!image.planes[2].data) return MirrorRows<Pixel<2>>(image.planes[1]);
    for (int i = 1; i < 3; ++i)
        if (HRESULT hr = MirrorRows<Pixel<1>>(image.planes[i]); FAILED(hr)) return hr;
    return S_OK;
}

HRESULT MirrorLeftRight(const ImageView& image) {
    const ImagePlane& plane = image.planes[0];
    // Must come before the choice by format, which knows no planar ones and would refuse them.
    if (image.planes[1].data) return MirrorPlanes(image);
    if (image.format == kFccRGB555 || image.format == kFccRGB565) return MirrorRows<Pixel<2>>(plane);
    switch (image.format) {
        case eZFCC_RGB8:
            return MirrorRows<Pixel<1>>(plane);
        case eZFCC_RGB24:
            return MirrorRows<Pixel<3>>(plane);
        case eZFCC_RGB32:
        case eZFCC_ARGB32:
        case eZFCC_r210:
            return MirrorRows<Pixel<4>>(plane);
        case eZFCC_UYVY:
        case eZFCC_HDYC:
            return MirrorRows<PairChromaFirst>(plane);
        case eZFCC_YUY2:
        case eZFCC_YVYU:
            return MirrorRows<PairLumaFirst>(plane);
        case eZFCC_v210:
            return MirrorRowsV210(plane, image.width);
        default:
            return E_NOTIMPL;
    }
}

// Unused planes have height 0 and are skipped, and the middle row of an odd height stays. With
// 1080 rows, row 0 goes to 1079, so even rows become odd ones; hence the extra step for interlaced
// pictures.
void TurnUpsideDown(const ImageView& image) {
    for (const ImagePlane& plane : image.planes) {
        auto row = [&](int y) { return plane.data + plane.pitch * y; };
        for (int y = 0; y < plane.height / 2; ++y)
            std::swap_ranges(row(y), row(y) + plane.rowBytes, row(plane.height - 1 - y));
    }
    // The rows of the first field now lie where the second one is shown.
    if (image.fieldOrder != 0) MoveByOneRow(image, false);
}

}    // namespace

HRESULT MirrorImage(const ImageView& image, Mirror how) {
    if (!image) return E_INVALIDARG;
    // Each test excludes just the other direction, so a value that is neither of the two does
    // both.
    if (how != Mirror::UpsideDown)
        if (HRESULT hr = MirrorLeftRight(image); FAILED(hr)) return hr;
    if (how != Mirror::LeftRight) TurnUpsideDown(image);
    return S_OK;
}

}    // namespace nolvaret
