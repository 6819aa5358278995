/*
 * Blends a premultiplied ARGB32 layer into a picture of another or the same format, and makes such
 * layers from pictures, one colour or text. BlendImage widens the covered area to whole pixel
 * groups, Place copies the layer into a transparent picture of that area, and BlendEqual converts
 * this to the target's format and mixes sample by sample with the alpha of the ARGB32 original.
 * Interlaced 4:2:0 takes that last step once for each field. DrawText first gathers the coverage
 * of all strokes and then lays the ink over the layer once, so crossing strokes don't darken
 * half-transparent text.
 */
#include "family/frames/Draw.h"

#include <nolvaret/Text.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "family/frames/Font.h"
#include "family/frames/Picture.h"
#include "video/Convert.h"

namespace nolvaret {
namespace {

// ---- Blending ----

// Every sample of a target becomes  new + (old - black) * (1 - alpha),  `new` being the premultiplied layer in the
// target's format. So each format only needs to say whose alpha a sample has and what its black is.
struct Samples {
    enum Order { Rgb, ChromaFirst, LumaFirst } order;
    int perPixel;
    int shift;    // of the first of three 10-bit samples in a 32-bit word; -1: samples are bytes
};

// Null for a format that isn't packed. YVYU can share the entry of YUY2 because both chroma
// samples have the same black and the same alpha.
const Samples* PackedSamples(eZFCC format) {
    static constexpr Samples k4{Samples::Rgb, 4, -1}, k3{Samples::Rgb, 3, -1}, kR210{Samples::Rgb, 3, 2},
        kUyvy{Samples::ChromaFirst, 2, -1}, kYuy2{Samples::LumaFirst, 2, -1}, kV210{Samples::ChromaFirst, 2, 0};
    switch (format) {
        case eZFCC_ARGB32:
            return &k4;
        case eZFCC_RGB24:
            return &k3;
        case eZFCC_r210:
            return &kR210;
        case eZFCC_UYVY:
        case eZFCC_HDYC:
            return &kUyvy;
        case eZFCC_YUY2:
        case eZFCC_YVYU:
            return &kYuy2;
        case eZFCC_v210:
            return &kV210;
        default:
            return nullptr;
    }
}

bool Is420(eZFCC format) { return format == eZFCC_I420 || format == eZFCC_YV12 || format == eZFCC_NV12; }

using Row = std::vector<uint8_t>;
constexpr uint8_t kBlackLuma = 16, kBlackChroma = 128;

// The alpha of one row of the layer.
void ReadAlpha(const ImageView& layer, int y, Row* alpha) {
    alpha->resize(size_t(layer.width));
    const uint8_t* row = layer.planes[0].data + y * layer.planes[0].pitch;
    for (int x = 0; x < layer.width; ++x) (*alpha)[size_t(x)] = row[4 * x + 3];
}

// Alpha of a chroma sample that two pixels share. The last pixel of an odd width has no neighbour
// and counts alone.
uint8_t Mean(const Row& alpha, size_t x) {
    return x + 1 < alpha.size() ? uint8_t((alpha[x] + alpha[x + 1] + 1) / 2) : alpha[x];
}

// Of every sample in a packed row: its alpha and its black.
void SpreadPacked(const Samples& samples, const Row& alpha, Row* spread, Row* black) {
    const auto count = alpha.size() * size_t(samples.perPixel);
    spread->resize(count);
    black->resize(count);
    for (size_t i = 0; i < count; ++i) {
        const size_t x = i / size_t(samples.perPixel);
        // In UYVY the even samples are chroma, in YUY2 the odd ones. Sample 2 of a UYVY row falls
        // on pixel 1, but as chroma it takes the mean of pixels 0 and 1.
        const bool isChroma = samples.order != Samples::Rgb && (i % 2 == 0) == (samples.order == Samples::ChromaFirst);
        (*spread)[i] = isChroma ? Mean(alpha, x & ~size_t(1)) : alpha[x];
        (*black)[i] = samples.order == Samples::Rgb ? 0 : isChroma ? kBlackChroma : kBlackLuma;
    }
}

// Works around black so that the black in a converted layer isn't counted twice. A luma of 235
// under alpha 128 with black 16 keeps (219 * 127 + 127) / 255 = 109, and a fresh 16 makes that
// 125.
int BlendSample(int old, int fresh, int alpha, int black, int highest) {
    if (alpha == 0) return old;    // exactly, whatever a conversion makes of black
    // Chroma lies on both sides of black, so this can be negative. Division cuts towards zero,
    // hence the rounding term takes the same sign.
    const int kept = (old - black) * (255 - alpha);
    return std::clamp(fresh + (kept + (kept < 0 ? -127 : 127)) / 255, 0, highest);
}

void BlendBytes(uint8_t* target, const uint8_t* fresh, const Row& alpha, const Row& black) {
    for (size_t i = 0; i < alpha.size(); ++i)
        target[i] = uint8_t(BlendSample(target[i], fresh[i], alpha[i], black[i], 255));
}

void BlendWords(uint8_t* target, const uint8_t* fresh, const Row& alpha, const Row& black, int firstShift) {
    for (size_t i = 0; i < alpha.size(); i += 3) {
        uint32_t old, add, word;
        std::memcpy(&old, target + i / 3 * 4, 4);
        std::memcpy(&add, fresh + i / 3 * 4, 4);
        word = old;
        // The last word may be filled only in part; its other bits keep their old value, as do
        // those outside the three samples.
        for (size_t j = 0; j < 3 && i + j < alpha.size(); ++j) {
            const int shift = firstShift + int(j) * 10;
            // Black is given in 8 bits; times 4 it becomes 64 or 512 on the 10-bit scale.
            const int value =
                BlendSample(old >> shift & 1023, add >> shift & 1023, alpha[i + j], black[i + j] * 4, 1023);
            word = (word & ~(uint32_t(1023) << shift)) | uint32_t(value) << shift;
        }
        std::memcpy(target + i / 3 * 4, &word, 4);
    }
}

void BlendPacked(const ImageView& target, const ImageView& fresh, const ImageView& layer, const Samples& samples) {
    Row alpha, spread, black;
    for (int y = 0; y < target.height; ++y) {
        ReadAlpha(layer, y, &alpha);
        SpreadPacked(samples, alpha, &spread, &black);
        uint8_t* to = target.planes[0].data + y * target.planes[0].pitch;
        const uint8_t* from = fresh.planes[0].data + y * fresh.planes[0].pitch;
        if (samples.shift < 0)
            BlendBytes(to, from, spread, black);
        else
            BlendWords(to, from, spread, black, samples.shift);
    }
}

// Luma takes the alpha of its own pixel, chroma the mean of the two by two pixels that it covers.
void BlendPlanar(const ImageView& target, const ImageView& fresh, const ImageView& layer) {
    Row alpha, below, spread;
    for (int p = 0; p < 3; ++p) {
        const ImagePlane& plane = target.planes[p];
        if (!plane.data) continue;
        const Row black(size_t(plane.rowBytes), p == 0 ? kBlackLuma : kBlackChroma);
        for (int y = 0; y < plane.height; ++y) {
            ReadAlpha(layer, p == 0 ? y : 2 * y, &alpha);
            if (p > 0) {
                ReadAlpha(layer, std::min(2 * y + 1, layer.height - 1), &below);
                spread.resize(size_t(plane.rowBytes));
                const size_t samples = target.format == eZFCC_NV12 ? 2 : 1;    // that share a place
                for (size_t i = 0; i < spread.size(); ++i) {
                    // In NV12 bytes 2 and 3 both give x = 2, in I420 byte 1 does. The limit keeps
                    // x inside the row where rowBytes goes past the layer's last pixel.
                    const size_t x = std::min(i / samples * 2, alpha.size() - 1);
                    spread[i] = uint8_t((Mean(alpha, x) + Mean(below, x) + 1) / 2);
                }
            }
            BlendBytes(plane.data + y * plane.pitch, fresh.planes[p].data + y * fresh.planes[p].pitch,
                       p == 0 ? alpha : spread, black);
        }
    }
}

// Both of one size, whose edges lie between pixel groups.
HRESULT BlendEqual(ImageView target, ImageView layer) {
    // A single field comes in as a picture of its own, so rows are converted as progressive here
    // in any case.
    target.fieldOrder = layer.fieldOrder = 0;
    target.field = layer.field = -1;
    const Samples* packed = PackedSamples(target.format);
    // The layer already has the target's format, so it serves as fresh samples and as alpha at
    // once.
    if (target.format == eZFCC_ARGB32) {
        BlendPacked(target, layer, layer, *packed);
        return S_OK;
    }
    Z_VID_PROPS format{};
    format.fccType = target.format;
    format.nWidth = target.width;
    format.nHeight = target.height;
    format.eInterlace = eZI_Progressive;
    Picture fresh;
    if (HRESULT hr = MakePicture(format, &fresh); FAILED(hr)) return hr;
    ImageView samples = fresh.View();
    samples.matrix = target.matrix;    // not by the size of a small layer
    if (HRESULT hr = ConvertImage(layer, samples); FAILED(hr)) return hr;
    if (packed)
        BlendPacked(target, samples, layer, *packed);
    else
        BlendPlanar(target, samples, layer);
    return S_OK;
}

// A transparent picture of the part that the layer covers, moved out to whole pixel groups of every format, with the
// layer in its place.
HRESULT Place(const ImageView& layer, int x, int y, const Z_RECT& part, Picture* placed) {
    if (HRESULT hr = MakeArgbPicture(part.nRight - part.nLeft, part.nBottom - part.nTop, placed); FAILED(hr)) return hr;
    // Zero in all four bytes is transparent, and BlendSample leaves the target exactly as it was
    // there.
    std::memset(placed->pixels, 0, size_t(placed->size));
    const ImagePlane to = placed->View().planes[0], &from = layer.planes[0];
    const int left = std::max(x, part.nLeft), right = std::min(x + layer.width, part.nRight);
    // The test of left and right guards the size of the copy. A layer at x = 101 on a picture 100
    // wide gives a part from 96 to 100, but left 101 and right 100.
    for (int row = std::max(y, part.nTop); row < std::min(y + layer.height, part.nBottom) && left < right; ++row)
        std::memcpy(to.data + (row - part.nTop) * to.pitch + (left - part.nLeft) * 4,
                    from.data + (row - y) * from.pitch + (left - x) * 4, size_t(right - left) * 4);
    return S_OK;
}

// ---- Text ----

struct Coverage {
    int width, height;
    std::vector<uint8_t> pixels;
};

double Distance(FontPoint point, FontPoint a, FontPoint b) {
    // length is the square of the length. along is the place of the nearest point, 0 at a and 1 at
    // b; where both ends are one point it stays 0, which draws a dot.
    const double dx = b.x - a.x, dy = b.y - a.y, length = dx * dx + dy * dy;
    const double along = length > 0 ? std::clamp(((point.x - a.x) * dx + (point.y - a.y) * dy) / length, 0.0, 1.0) : 0;
    const double x = point.x - a.x - along * dx, y = point.y - a.y - along * dy;
    return std::sqrt(x * x + y * y);    // hypot guards against overflows that can't happen here, at ten times the cost
}

// A line with round ends. All in square units of the picture's rows; a pixel is `aspect` wide.
void DrawLine(FontPoint a, FontPoint b, double radius, double aspect, Coverage* coverage) {
    // Half a unit beyond the radius gives a soft edge one row wide: with radius 2, coverage is
    // full up to distance 1.5, half at 2 and gone at 2.5.
    const double reach = radius + 0.5;
    const int left = std::max(0, int(std::floor((std::min(a.x, b.x) - reach) / aspect)));
    const int right = std::min(coverage->width - 1, int(std::ceil((std::max(a.x, b.x) + reach) / aspect)));
    const int top = std::max(0, int(std::floor(std::min(a.y, b.y) - reach)));
    const int bottom = std::min(coverage->height - 1, int(std::ceil(std::max(a.y, b.y) + reach)));
    for (int y = top; y <= bottom; ++y)
        for (int x = left; x <= right; ++x) {
            const double covered = reach - Distance({(x + 0.5) * aspect, y + 0.5}, a, b);
            uint8_t& pixel = coverage->pixels[size_t(y) * size_t(coverage->width) + size_t(x)];
            // The larger value wins instead of a sum, so that lines which meet or cross show no
            // darker joint.
            pixel = std::max(pixel, uint8_t(std::clamp(covered, 0.0, 1.0) * 255));
        }
}

std::vector<std::u16string> Lines(const std::string& text) {
    std::vector<std::u16string> lines(1);
    for (char16_t character : ToUtf16(text)) {
        if (character == '\n')
            lines.emplace_back();
        else if (character != '\r')
            lines.back() += character;
    }
    return lines;
}

// 0xAABBGGRR as B, G, R, A in memory.
uint32_t Premultiplied(uint32_t colour, int opacity) {
    // Opacity scales the alpha first, and the colours are then multiplied by the result.
    // 0x80FF0000 at opacity 255 has alpha 128 and blue 128, in memory 128, 0, 0, 128.
    const uint32_t alpha = (colour >> 24) * uint32_t(opacity) / 255;
    auto part = [&](int shift) { return ((colour >> shift & 255) * alpha + 127) / 255; };
    return part(16) | part(8) << 8 | part(0) << 16 | alpha << 24;
}

}    // namespace

HRESULT BlendImage(const ImageView& target, const ImageView& layer, int x, int y) {
    ImageView picture = target;
    if (picture.format == eZFCC_RGB32) picture.format = eZFCC_ARGB32;    // its alpha is 255 and stays so
    if (!PackedSamples(picture.format) && !Is420(picture.format)) return VIDEO_E_NO_CONVERSION;

    // Twelve columns hold two v210 groups of six pixels and suit formats whose chroma spans two;
    // four rows give each field two rows and so one row of 4:2:0 chroma. A layer 10 wide at x = 20
    // gets a part from 12 to 36.
    auto down = [](int at, int group) { return std::max(at, 0) / group * group; };
    auto up = [](int at, int group) { return (std::max(at, 0) + group - 1) / group * group; };
    const Z_RECT part{down(x, 12), down(y, 4), std::min(up(x + layer.width, 12), picture.width),
                      std::min(up(y + layer.height, 4), picture.height)};
    if (part.nLeft >= part.nRight || part.nTop >= part.nBottom) return S_FALSE;
    const ImageView region = RegionView(picture, part);
    Picture placed;
    if (HRESULT hr = Place(layer, x, y, part, &placed); FAILED(hr)) return hr;
    if (region.fieldOrder == 0 || !Is420(region.format)) return BlendEqual(region, placed.View());
    // A row of chroma belongs to one field.
    HRESULT hr = BlendEqual(FieldView(region, 0), FieldView(placed.View(), 0));
    return FAILED(hr) ? hr : BlendEqual(FieldView(region, 1), FieldView(placed.View(), 1));
}

void WriteLayer(const ImageView& overlay, const ImageView& mask, double opacity, const ImageView& layer) {
    // In 1/256, so that full opacity is 256 and gives each byte back exactly: (255 * 256 + 128) >>
    // 8 = 255. Opacity must lie between 0 and 1, or the bytes would overflow.
    const int whole = int(std::lround(opacity * 256));
    for (int y = 0; y < layer.height; ++y) {
        // The overlay must be at least as large as the layer, since its size isn't tested.
        const uint8_t* from = overlay.planes[0].data + y * overlay.planes[0].pitch;
        const uint8_t* white = mask && y < mask.height ? mask.planes[0].data + y * mask.planes[0].pitch : nullptr;
        uint8_t* to = layer.planes[0].data + y * layer.planes[0].pitch;
        for (int x = 0; x < layer.width; ++x, from += 4, to += 4) {
            int part = whole;
            if (mask) {
                const uint8_t* m = white && x < mask.width ? white + 4 * x : nullptr;
                // The weights for blue, green and red add up to 256, so white gives 255 and leaves
                // the whole opacity.
                const int brightness = m ? (m[0] * 29 + m[1] * 150 + m[2] * 77) >> 8 : 0;
                part = (whole * brightness + 127) / 255;
            }
            // Alpha is scaled with the colours, which keeps the pixel premultiplied.
            for (int i = 0; i < 4; ++i) to[i] = uint8_t((from[i] * part + 128) >> 8);
        }
    }
}

void FillLayer(const ImageView& layer, uint32_t colour) {
    const uint32_t pixel = Premultiplied(colour, 255);
    for (int y = 0; y < layer.height; ++y)
        for (int x = 0; x < layer.width; ++x)
            std::memcpy(layer.planes[0].data + y * layer.planes[0].pitch + x * 4, &pixel, 4);
}

TextExtent MeasureText(const std::string& text, const TextStyle& style) {
    size_t longest = 0;
    const auto lines = Lines(text);
    for (const auto& line : lines) longest = std::max(longest, line.size());
    if (longest == 0 || longest * lines.size() > 10000) return {0, 0};
    // With a line height of 26 a unit is one row: three characters are then 3 * 14 + 4 = 46 units
    // wide, the 4 being the margin at which DrawText begins.
    const double unit = style.lineHeight / kLineUnits;
    return {int(std::ceil((double(longest) * kAdvanceUnits + 4) * unit / style.pixelAspect)),
            int(std::ceil(style.lineHeight * double(lines.size())))};
}

void DrawText(const ImageView& layer, const std::string& text, const TextStyle& style) {
    Coverage coverage{layer.width, layer.height, std::vector<uint8_t>(size_t(layer.width) * size_t(layer.height))};
    const double unit = style.lineHeight / kLineUnits;
    // The margin leaves room for accents, which reach above y = 0, and for the pen's own radius.
    FontPoint pen{4 * unit, 4 * unit};
    for (const std::u16string& line : Lines(text)) {
        for (char16_t character : line) {
            for (const FontStroke& stroke : CharacterStrokes(character)) {
                auto at = [&](size_t i) { return FontPoint{pen.x + stroke[i].x * unit, pen.y + stroke[i].y * unit}; };
                for (size_t i = 0; i + 1 < stroke.size(); ++i)
                    DrawLine(at(i), at(i + 1), kPenUnits / 2 * unit, style.pixelAspect, &coverage);
            }
            pen.x += kAdvanceUnits * unit;
        }
        pen = {4 * unit, pen.y + style.lineHeight};
    }

    for (int y = 0; y < layer.height; ++y)
        for (int x = 0; x < layer.width; ++x) {
            const int covered = coverage.pixels[size_t(y) * size_t(layer.width) + size_t(x)];
            if (covered == 0) continue;
            uint8_t* pixel = layer.planes[0].data + y * layer.planes[0].pitch + x * 4;
            const uint32_t ink = Premultiplied(style.colour, covered);
            for (int i = 0; i < 4; ++i)
                pixel[i] = uint8_t((ink >> 8 * i & 255) + (pixel[i] * (255 - (ink >> 24)) + 127) / 255);
        }
}

}    // namespace nolvaret
