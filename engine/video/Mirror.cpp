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
    PairChromaFirst Turned() const { return {(word & 0x00FF00FF) | (word >> 16 & 0xFF00) | (word & 0xFF00) << 16}; }
};
struct PairLumaFirst {    // YUY2, YVYU
    uint32_t word;
    PairLumaFirst Turned() const { return {(word & 0xFF00FF00) | (word >> 16 & 0xFF) | (word & 0xFF) << 16}; }
};

template <class Group>
HRESULT MirrorRows(const ImagePlane& plane) {
    const int count = plane.rowBytes / static_cast<int>(sizeof(Group));
    constexpr int kRows = 64;
    return ParallelFor((plane.height + kRows - 1) / kRows, [&](int part) {
        Group* copy = reinterpret_cast<Group*>(ThreadScratch(plane.rowBytes));
        for (int y = part * kRows; y < std::min(plane.height, (part + 1) * kRows); ++y) {
            uint8_t* row = plane.data + plane.pitch * y;
            std::memcpy(static_cast<void*>(copy), row, count * sizeof(Group));
            for (int i = 0; i < count; ++i) {
                const Group turned = copy[count - 1 - i].Turned();
                std::memcpy(row + i * sizeof(Group), &turned, sizeof(Group));
            }
        }
        return S_OK;
    });
}

HRESULT MirrorLeftRight(const ImageView& image) {
    const ImagePlane& plane = image.planes[0];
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
        default:
            return E_NOTIMPL;
    }
}

void TurnUpsideDown(const ImageView& image) {
    const ImagePlane& plane = image.planes[0];
    auto row = [&](int y) { return plane.data + plane.pitch * y; };
    for (int y = 0; y < plane.height / 2; ++y)
        std::swap_ranges(row(y), row(y) + plane.rowBytes, row(plane.height - 1 - y));
    // The rows of the first field now lie where the second one is shown.
    if (image.fieldOrder != 0) MoveByOneRow(image, false);
}

}    // namespace

HRESULT MirrorImage(const ImageView& image, Mirror how) {
    if (!image) return E_INVALIDARG;
    if (image.planes[1].data) return E_NOTIMPL;
    if (how != Mirror::UpsideDown)
        if (HRESULT hr = MirrorLeftRight(image); FAILED(hr)) return hr;
    if (how != Mirror::LeftRight) TurnUpsideDown(image);
    return S_OK;
}

}    // namespace nolvaret
