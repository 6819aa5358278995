// Pictures in blocks of exactly their size, so that a sanitizer sees every step beyond them.
#pragma once
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "formats/PixelFormats.h"
#include "video/Convert.h"
#include "video/Geometry.h"

namespace nolvaret {

inline Z_VID_PROPS Props(eZFCC format, int32_t width, int32_t height, eZInterlace interlace = eZI_Progressive,
                         int16_t aspectX = 0, int16_t aspectY = 0) {
    Z_VID_PROPS props{};
    props.fccType = format;
    props.nWidth = width;
    props.nHeight = height;
    props.eInterlace = interlace;
    props.nAspectX = aspectX;
    props.nAspectY = aspectY;
    props.dblRate = 25;
    return props;
}

struct Colour {
    int r, g, b;
};

class TestPicture {
public:
    explicit TestPicture(const Z_VID_PROPS& format, uint8_t content = 0xA5)
        : props(format), bytes(GetVideoFrameBytes(&format), content) {}
    TestPicture(eZFCC format, int32_t width, int32_t height, eZInterlace interlace = eZI_Progressive)
        : TestPicture(Props(format, width, height, interlace)) {}

    ImageView View() const { return MakeImageView(props, bytes.data()); }

    // Any pixel's colour, by way of a picture that is easy to read.
    std::vector<Colour> Colours() const {
        TestPicture rgb(eZFCC_RGB24, props.nWidth, -std::abs(props.nHeight), props.eInterlace);
        if (ConvertImage(View(), rgb.View()) != S_OK) return {};
        std::vector<Colour> colours;
        const ImageView view = rgb.View();
        for (int y = 0; y < view.height; ++y)
            for (int x = 0; x < view.width; ++x) {
                const uint8_t* pixel = view.planes[0].data + view.planes[0].pitch * y + 3 * x;
                colours.push_back({pixel[2], pixel[1], pixel[0]});
            }
        return colours;
    }
    Colour At(int x, int y) const { return Colours()[size_t(y) * props.nWidth + x]; }

    // The brightness that a packed 4:2:2 picture in UYVY order has there.
    uint8_t& Luma(int x, int y) { return bytes[size_t(y) * View().planes[0].pitch + 2 * x + 1]; }

    Z_VID_PROPS props;
    std::vector<uint8_t> bytes;
};

// Colours that change smoothly, differently across and down; field 1 can be given another brightness.
inline TestPicture SmoothPicture(eZFCC format, int32_t width, int32_t height, eZInterlace interlace = eZI_Progressive) {
    TestPicture rgb(eZFCC_ARGB32, width, -std::abs(height), interlace), made(format, width, height, interlace);
    const ImageView view = rgb.View();
    for (int y = 0; y < view.height; ++y)
        for (int x = 0; x < width; ++x) {
            uint8_t* pixel = view.planes[0].data + view.planes[0].pitch * y + 4 * x;
            pixel[0] = static_cast<uint8_t>(40 + 150 * x / width);
            pixel[1] = static_cast<uint8_t>(200 - 120 * y / view.height);
            pixel[2] = static_cast<uint8_t>(30 + 90 * y / view.height + 90 * x / width);
            pixel[3] = 255;
        }
    if (ConvertImage(view, made.View()) != S_OK) std::abort();
    return made;
}

// The luma of a v210 picture, or the green of an r210 one.
struct TenBits {
    uint8_t* word;
    int shift;
    TenBits(const TestPicture& picture, int x, int y) {
        const ImagePlane plane = picture.View().planes[0];
        const bool isYuv = picture.props.fccType == eZFCC_v210;
        const int sample = 2 * x + 1;    // Cb, Y, Cr, Y: three in each word
        word = plane.data + plane.pitch * y + 4 * (isYuv ? sample / 3 : x);
        shift = isYuv ? sample % 3 * 10 : 12;
    }
    int Get() const {
        uint32_t value;
        std::memcpy(&value, word, 4);
        return static_cast<int>(value >> shift & 1023);
    }
};

// A grey ramp of one step for each pixel, which has no four neighbours alike.
inline TestPicture Ramp(eZFCC format, int width, int height, eZInterlace interlace, int first) {
    TestPicture ramp(Props(format, width, height, interlace, 16, 9));
    FillImage(ramp.View(), 0xFF808080);
    for (int y = 0; y < std::abs(height); ++y)
        for (int x = 0; x < width; ++x) {
            const TenBits at(ramp, x, y);
            uint32_t value;
            std::memcpy(&value, at.word, 4);
            const auto grey = static_cast<uint32_t>(first + x);
            value = format == eZFCC_v210 ? (value & ~(1023u << at.shift)) | grey << at.shift
                                         : grey << 2 | grey << 12 | grey << 22;
            std::memcpy(at.word, &value, 4);
        }
    return ramp;
}

inline std::string Name(eZFCC format) {
    return IsRGBFourCC(format) && format != eZFCC_r210 ? std::to_string(GetFourCCBitCount(format)) + "-bit RGB"
                                                       : std::string(reinterpret_cast<const char*>(&format), 4);
}

// The largest, of any colour anywhere.
inline int Difference(const std::vector<Colour>& a, const std::vector<Colour>& b) {
    if (a.empty() || a.size() != b.size()) return 999;
    int largest = 0;
    for (size_t i = 0; i < a.size(); ++i)
        largest = std::max({largest, std::abs(a[i].r - b[i].r), std::abs(a[i].g - b[i].g), std::abs(a[i].b - b[i].b)});
    return largest;
}

// Red, green, blue and white, from the top left.
inline void PaintQuarters(const ImageView& image) {
    const int w = image.width, h = image.height;
    FillImage(RegionView(image, {0, 0, w / 2, h / 2}), 0xFF0000FF);
    FillImage(RegionView(image, {w / 2, 0, w, h / 2}), 0xFF00FF00);
    FillImage(RegionView(image, {0, h / 2, w / 2, h}), 0xFFFF0000);
    FillImage(RegionView(image, {w / 2, h / 2, w, h}), 0xFFFFFFFF);
}

// Which of the four colours stands in the middle of each quarter, read from the top left.
inline std::string Quarters(const TestPicture& picture) {
    const int w = picture.props.nWidth, h = std::abs(picture.props.nHeight);
    const std::vector<Colour> colours = picture.Colours();
    std::string seen;
    for (int y : {h / 4, 3 * h / 4})
        for (int x : {w / 4, 3 * w / 4}) {
            const Colour c = colours[size_t(y) * w + x];
            seen += c.r > 128 ? c.g > 128 ? 'W' : 'R' : c.g > 128 ? 'G' : 'B';
        }
    return seen;
}

inline constexpr eZFCC kAllFormats[] = {eZFCC_UYVY, eZFCC_HDYC, eZFCC_YUY2,  eZFCC_YVYU,  eZFCC_v210, eZFCC_I420,
                                        eZFCC_YV12, eZFCC_NV12, eZFCC_RGB24, eZFCC_RGB32, eZFCC_r210, eZFCC_ARGB32};

}    // namespace nolvaret
