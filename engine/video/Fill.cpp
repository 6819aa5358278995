/*
 * One colour is laid over a whole picture, opaque or blended. FillImage turns the opacity into
 * 128ths and lets MakeColourRow build a single row in the picture's format, which is then copied
 * or blended into each row of each plane. That row starts as UYVY for YUV pictures and as BGRA for
 * others, and a RowPath converts it where the picture's bytes differ. It is complete before the
 * picture is touched, so a missing conversion leaves the picture unchanged.
 */
#include <algorithm>
#include <cmath>
#include <cstring>

#include "video/Blend.h"
#include "video/Convert.h"
#include "video/PixelPaths.h"
#include "video/Scratch.h"

namespace nolvaret {
namespace {

// Of red, green and blue in Y, U and V.
using Weights = double[3][3];
// The rows are Y, U and V. Those of U and V add up to 0, so greys get 128 in both; that of Y adds
// up to 0.8588, which takes white to 235.
constexpr Weights k601{{0.257, 0.504, 0.0978}, {-0.148, -0.291, 0.439}, {0.439, -0.368, -0.071}};
constexpr Weights k709{{0.1826, 0.6142, 0.0620}, {-0.1006, -0.3386, 0.4392}, {0.4392, -0.3989, -0.0403}};

// U, Y, V, Y of two pixels.
uint32_t ColourToUyvyPair(uint32_t colour, const YuvMatrix& matrix) {
    const double r = colour & 0xFF, g = colour >> 8 & 0xFF, b = colour >> 16 & 0xFF;
    // Rounds, then keeps the sample in the range of video levels, from 16 up.
    auto sample = [](double value, double highest) {
        return static_cast<uint32_t>(std::clamp(std::round(value), 16.0, highest));
    };
    // Any matrix but 709 is treated as 601.
    const Weights& w = matrix == kMatrix709 ? k709 : k601;
    // Pure red in 601 gives Y 82, U 90 and V 240.
    const uint32_t y = sample(w[0][0] * r + w[0][1] * g + w[0][2] * b + 16, 235);
    const uint32_t u = sample(w[1][0] * r + w[1][1] * g + w[1][2] * b + 128, 240);
    const uint32_t v = sample(w[2][0] * r + w[2][1] * g + w[2][2] * b + 128, 240);
    return u | y << 8 | v << 16 | y << 24;
}

// Swaps red and blue, while green and alpha stay: 0xFF0000FF becomes 0xFFFF0000.
uint32_t ColourToBgra(uint32_t colour) { return (colour & 0xFF00FF00) | (colour & 0xFF) << 16 | (colour >> 16 & 0xFF); }

// Lays one row of the colour into each plane's buffer.
bool MakeColourRow(const ImageView& image, uint32_t colour, const RowPointers& row, uint8_t* buffer) {
    if (image.format == eZFCC_RGB8) {
        std::memset(row.planes[0], static_cast<int>(colour >> 16 & 0xFF), image.width);    // as the blue of the others
        return true;
    }
    const bool isYuv = FamilyOf(image.format) == PixelFamily::Yuv;
    const uint32_t pixels = isYuv ? ColourToUyvyPair(colour, image.matrix) : ColourToBgra(colour);
    const eZFCC hub = isYuv ? eZFCC_UYVY : eZFCC_ARGB32;
    const RowPath path = RowPath::Between({hub, image.matrix}, KindOf(image));
    // If the picture has the starting format's bytes, the row is built where it is needed and the
    // path isn't run.
    uint8_t* hubRow = SameBytes(hub, image.format) ? row.planes[0] : buffer;
    // Four bytes hold two pixels in UYVY. Rounding up covers the last pixel of an odd width: 5
    // pixels take 3 pairs.
    const int count = isYuv ? (image.width + 1) / 2 : image.width;
    for (int i = 0; i < count; ++i) std::memcpy(hubRow + 4 * i, &pixels, 4);
    if (hubRow == row.planes[0]) return true;
    if (path) path.Run({{hubRow}}, row, image.width);
    return static_cast<bool>(path);
}

void Blend(eZFCC format, const uint8_t* colour, int opacity, uint8_t* out, int bytes) {
    static const BlendLoops loops = ChooseBlendLoops();
    // Samples of 10 bits cross the borders of bytes, so the loop below can't blend them.
    if (format == eZFCC_v210) return loops.mixV210(colour, opacity, out, bytes);
    if (format == eZFCC_r210) return loops.mixR210(colour, opacity, out, bytes);
    for (int i = 0; i < bytes; ++i) {
        // The picture's part is rounded, the colour's is cut off. So this can be one less than
        // BlendLoops::mix: colour 1 at half opacity over 0 gives 0 here, but 1 there.
        const int sum = ((out[i] * (128 - opacity) + 64) >> 7) + (colour[i] * opacity >> 7);
        out[i] = static_cast<uint8_t>(std::min(sum, 255));
    }
}

}    // namespace

HRESULT FillImage(const ImageView& image, uint32_t colour, double opacity) {
    if (!image) return E_INVALIDARG;
    // Cut off, not rounded: 0.999 gives 127, and only full opacity reaches 128 and the plain copy.
    // Below 1/128 nothing is drawn.
    const int share = static_cast<int>(std::clamp(opacity, 0.0, 1.0) * 128);
    if (share < 1) return S_FALSE;

    // Four bytes a pixel and at least 128 spare, as a multiple of 64: a width of 1920 gives 7808.
    const size_t rowBytes = (4 * size_t(image.width) + 64 + 127) / 64 * 64;
    // Three rows for the planes and a fourth for the colour before its conversion.
    uint8_t* buffer = ThreadScratch(4 * rowBytes);
    const RowPointers row{{buffer, buffer + rowBytes, buffer + 2 * rowBytes}};
    if (!MakeColourRow(image, colour, row, buffer + 3 * rowBytes)) return VIDEO_E_NO_CONVERSION;

    for (int i = 0; i < 3; ++i) {
        const ImagePlane& plane = image.planes[i];
        for (int y = 0; y < plane.height; ++y) {
            uint8_t* out = plane.data + plane.pitch * y;
            if (share == 128)
                std::memcpy(out, row.planes[i], plane.rowBytes);
            else
                Blend(image.format, row.planes[i], share, out, plane.rowBytes);
        }
    }
    return S_OK;
}

}    // namespace nolvaret
