/*
 * Makes the frame for a target that is a still picture: a picture file, colour bars or one plain
 * colour. IsImageFileName sorts targets by their text alone, and ReadPictureFile loads the files
 * among them. BuildImage then takes the loaded frame, or draws bars or a colour when there is
 * none. Drawn pictures come from DrawPicture; bars then go through Convert unless they stay
 * ARGB32, while a colour is drawn in its final format at once. No state is kept between calls.
 */
#include "readers/ImageTarget.h"

#include <nolvaret/Text.h>

#include <algorithm>
#include <numeric>

#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"
#include "foundation/ColorText.h"
#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "foundation/TextTools.h"
#include "platform/system/File.h"
#include "platform/system/WorkPool.h"
#include "video/Convert.h"

namespace nolvaret {
namespace {

// About 29.97. The divisor is a double, since whole numbers would give 29.
constexpr double kNtscRate = 30000 / 1001.0;

// What bars look like when no format is wanted. With one, `interlace` and `keepsPixels` have no
// effect, and FitInto sets the rate.
struct ColorBars {
    std::string_view name;
    int32_t width, height;
    double rate;
    eZInterlace interlace;
    int16_t aspectX, aspectY;
    uint8_t level;       // of their brightest parts
    bool keepsPixels;    // stays ARGB32 when no format is wanted
};
constexpr ColorBars kColorBars[] = {
    {"colorbars", 720, 576, kNtscRate, eZI_Progressive, 4, 3, 191, false},
    {"colorbars-75", 720, 576, kNtscRate, eZI_Progressive, 4, 3, 191, true},
    {"colorbars-100", 720, 576, kNtscRate, eZI_Progressive, 4, 3, 255, true},
    {"colorbars-ntsc", 720, 486, kNtscRate, eZI_Field2First, 4, 3, 191, false},
    {"colorbars-pal", 720, 576, 25.0, eZI_Field1First, 4, 3, 191, false},
    {"colorbars-hd", 1280, 720, 60000 / 1001.0, eZI_Progressive, 16, 9, 191, false},
    {"colorbars-hd1080", 1920, 1080, kNtscRate, eZI_Field1First, 16, 9, 191, false},
};

constexpr std::string_view kPictureExtensions[] = {".png", ".jpg", ".jpeg", ".bmp", ".tif", ".tiff", ".tga"};

// Compares whole names, so the order of the table doesn't matter. A target such as "colorbars-x"
// counts as drawn but is not found here; BuildImage then reads it as a colour, with 0 as the
// fallback.
const ColorBars* FindColorBars(std::string_view target) {
    for (const ColorBars& bars : kColorBars)
        if (EqualNoCase(bars.name, target)) return &bars;
    return nullptr;
}

// A text that is no colour gives back the fallback, and the two fallbacks differ. A real colour
// gives the same value twice, even if it equals one of them.
bool IsColour(std::string_view target) { return ParseColorText(target, 0) == ParseColorText(target, ~uint32_t(0)); }

// Takes the pixels as square: 720 x 576 has the divisor 144 and gives 5:4. The divisor is at least
// 1, since a size of 0 x 0 would otherwise divide by zero.
void SetAspectBySize(Z_VID_PROPS* format) {
    const int32_t height = std::abs(format->nHeight), divisor = std::max(1, std::gcd(format->nWidth, height));
    int32_t x = format->nWidth / divisor, y = height / divisor;
    // The fields have 16 bits. Halving rounds up, so that the smaller side never becomes 0:
    // 40000:1 turns into 20000:1.
    while (x > INT16_MAX || y > INT16_MAX) {
        x = (x + 1) / 2;
        y = (y + 1) / 2;
    }
    format->nAspectX = static_cast<int16_t>(x);
    format->nAspectY = static_cast<int16_t>(y);
}

HRESULT SetVideoFormat(IZFFrame_I* frame, const Z_VID_PROPS& format) {
    Z_AV_PROPS props{};
    props.vidProps = format;
    return frame->FrameAVPropsSet(&props);
}

// A new picture of one colour, 0xAABBGGRR, or of upright bars of such colours.
HRESULT DrawPicture(Z_VID_PROPS format, std::span<const uint32_t> colours, IZFFrame_I** frame) {
    format.nRowBytes = GetFourCCRowBytes(format.fccType, format.nWidth);
    const VideoImageInfo info{format.fccType, format.nWidth, format.nHeight, 0};
    const int32_t bytes = GetImageBytes(&info);
    // An empty size or a type without a known image size ends here, before a frame is made.
    if (bytes <= 0) return E_INVALIDARG;
    ComPtr<IZFFrame_I> made;
    if (HRESULT hr = CreatePlainFrame(bytes, made.Put()); FAILED(hr)) return hr;
    if (HRESULT hr = SetVideoFormat(made.Get(), format); FAILED(hr)) return hr;
    uint8_t* pixels = nullptr;
    if (HRESULT hr = made->FrameVideoGetBytes(nullptr, &pixels); FAILED(hr)) return hr;

    const ImageView picture = MakeImageView(format, pixels);
    const auto count = static_cast<int32_t>(colours.size());
    for (int32_t i = 0; i < count; ++i) {
        // A bar ends where the next one begins, so rounding leaves no gap: 1366 pixels in 8 bars
        // have edges at 0, 170, 341 and so on, and the last is at 1366.
        const Z_RECT bar{picture.width * i / count, 0, picture.width * (i + 1) / count, picture.height};
        const HRESULT hr = FillImage(count == 1 ? picture : RegionView(picture, bar), colours[static_cast<size_t>(i)]);
        if (FAILED(hr)) return hr;
    }
    *frame = made.Detach();
    return S_OK;
}

HRESULT Convert(IZFFrame_I* frame, const Z_VID_PROPS& format, IZFFrame_I** converted) {
    auto source = QueryFor<IZFFrame>(frame);
    if (!source) return E_NOINTERFACE;
    Z_AV_PROPS target{};
    target.vidProps = format;
    ComPtr<IZFFrame> made;
    if (HRESULT hr = source->ZFConvert(made.Put(), &target); FAILED(hr)) return hr;
    return made->QueryInterface(IID_IZFFrame_I, reinterpret_cast<void**>(converted));
}

// Bars alone arrive here with the default scaling, since BuildFromFile doesn't convert for it.
// They are stretched over the whole wanted size.
Z_VID_PROPS FitInto(const Z_VID_PROPS& wanted, eZScaleType scale) {
    Z_VID_PROPS format = wanted;
    format.eScaleType = scale == eZST_Default ? eZST_IgnoreAR : scale;
    if (format.dblRate <= 0) format.dblRate = kNtscRate;
    return format;
}

HRESULT BuildColorBars(const ColorBars& bars, const Z_VID_PROPS* wanted, eZScaleType scale, IZFFrame_I** frame) {
    Z_VID_PROPS format{};
    format.fccType = eZFCC_ARGB32;
    format.nWidth = bars.width;
    format.nHeight = -bars.height;
    format.eInterlace = wanted ? eZI_Progressive : bars.interlace;
    format.nAspectX = bars.aspectX;
    format.nAspectY = bars.aspectY;
    format.dblRate = bars.rate;

    // White, yellow, cyan, green, magenta, red, blue, black.
    const uint32_t r = bars.level, g = r << 8, b = r << 16, a = 0xFF000000;
    // Red is in the lowest byte: with level 191, which is 0xBF, yellow is 0xFF00BFBF.
    const uint32_t colours[] = {a | r | g | b, a | r | g, a | g | b, a | g, a | r | b, a | r, a | b, a};
    ComPtr<IZFFrame_I> drawn;
    if (HRESULT hr = DrawPicture(format, colours, drawn.Put()); FAILED(hr)) return hr;
    if (wanted) return Convert(drawn.Get(), FitInto(*wanted, scale), frame);
    if (bars.keepsPixels) {
        *frame = drawn.Detach();
        return S_OK;
    }
    // HDYC is UYVY with the colour matrix of HD video. Heights of 486 and 576 get UYVY, 720 and
    // 1080 get HDYC.
    format.fccType = bars.height > 625 ? eZFCC_HDYC : eZFCC_UYVY;
    format.nHeight = bars.height;
    return Convert(drawn.Get(), format, frame);
}

// Works on a clone, so that the new format doesn't get into the caller's frame. `rate` comes
// separately because it may be known when `wanted` is null.
HRESULT BuildFromFile(IZFFrame_I* read, const Z_VID_PROPS* wanted, double rate, eZScaleType scale, IZFFrame_I** frame) {
    ComPtr<IZFFrame_I> picture;
    if (HRESULT hr = CloneFrame(read, picture.Put(), eZFC_VideoRef); FAILED(hr)) return hr;
    Z_AV_PROPS props{};
    picture->FrameAVPropsGet(&props);
    Z_VID_PROPS& format = props.vidProps;
    format.eVideoFormat = eZVF_Custom;
    format.eInterlace = eZI_Progressive;
    format.dblRate = rate > 0 ? rate : kNtscRate;
    SetAspectBySize(&format);
    if (HRESULT hr = SetVideoFormat(picture.Get(), format); FAILED(hr)) return hr;
    // With the default scaling the picture keeps its own size and pixel type, whatever format is
    // wanted; it has taken over the rate above.
    if (wanted && scale != eZST_Default) return Convert(picture.Get(), FitInto(*wanted, scale), frame);
    *frame = picture.Detach();
    return S_OK;
}

HRESULT BuildColour(uint32_t colour, const Z_VID_PROPS* wanted, IZFFrame_I** frame) {
    Z_VID_PROPS format = wanted ? *wanted : MakeVideoProps(eZVF_NTSC, eZFCC_RGB32);
    if (format.fccType == eZFCC_Default) format.fccType = eZFCC_RGB32;
    if (format.dblRate <= 0) format.dblRate = kNtscRate;
    const uint32_t alpha = colour >> 24;
    // Transparency overrides even a wanted pixel type, which may have no room for alpha.
    if (alpha != 0xFF) {    // such pictures hold their colours multiplied by alpha
        format.fccType = eZFCC_ARGB32;
        // Adding 127 rounds to the nearest value: 255 at alpha 128 gives 32767 / 255 = 128, so
        // 0x800000FF becomes 0x80000080.
        auto part = [&](int shift) { return ((colour >> shift & 0xFF) * alpha + 127) / 255 << shift; };
        colour = (colour & 0xFF000000) | part(16) | part(8) | part(0);
    }
    const int32_t height = std::abs(format.nHeight);
    // The sign follows the pixel type and not the wanted format: 576 and -576 both become -576 for
    // RGB, and 576 for other types.
    format.nHeight = IsRGBFourCC(format.fccType) ? -height : height;
    if (format.nAspectX <= 0 || format.nAspectY <= 0) SetAspectBySize(&format);
    return DrawPicture(format, {&colour, 1}, frame);
}

}    // namespace

ImageKind IsImageFileName(std::string_view target) {
    const std::string_view extension = FindFileExtension(target);
    if (extension.empty()) {
        // Keeps a file without an extension from passing for bars because its folder is called
        // "colorbars".
        const bool hasFolder = target.find_first_of("/\\") != target.npos;
        const bool namesBars = !hasFolder && FindNoCase(target, "colorbars") != target.npos;
        return namesBars || (!target.empty() && IsColour(target)) ? ImageKind::Drawn : ImageKind::None;
    }
    // A name with an asterisk is no single picture, even if it ends in ".png".
    if (target.find('*') != std::string_view::npos) return ImageKind::None;
    for (std::string_view known : kPictureExtensions)
        if (EqualNoCase(known, extension)) return ImageKind::PictureFile;
    return ImageKind::None;
}

// A disk that doesn't answer within a second counts as false, so the target still passes for a
// picture. The lambda has its own copy of the path.
bool IsNoPictureFile(const std::string& target) {
    return IsImageFileName(target) == ImageKind::PictureFile &&
           LookWithin(std::chrono::seconds(1), [target] { return IsSpecialFile(target); }).value_or(false);
}

HRESULT ReadPictureFile(const std::string& path, IZFFrame_I** picture) {
    IZFFactory* factory = GetZFFactory();
    if (!factory) return CO_E_CLASS_CREATE_FAILED;
    ComPtr<IZFFrame> read;
    const HRESULT hr = factory->ZFFrameCreateFromFile(ToUtf16(path).c_str(), read.Put(), nullptr);
    if (FAILED(hr)) return hr == Z_E_NO_ENTRY ? FILE_E_BAD_IMAGE : hr;
    return read->QueryInterface(IID_IZFFrame_I, reinterpret_cast<void**>(picture));
}

HRESULT BuildImage(const std::string& target, IZFFrame_I* read, const Z_VID_PROPS* wanted, eZScaleType scale,
                   IZFFrame_I** frame) {
    *frame = nullptr;
    // Read before an incomplete format is dropped: one that has just a rate of 25 still gives a
    // picture file that rate. Bars and colours don't use it.
    const double rate = wanted ? wanted->dblRate : 0;
    Z_VID_PROPS complete{};
    if (IsVideoPropsDefined(wanted)) {
        // Normalized in a copy, as the caller's format is const. `complete` is declared outside
        // this block because `wanted` points to it until the end.
        complete = *wanted;
        NormalizeVideoProps(&complete);
        wanted = &complete;
    } else {
        wanted = nullptr;
    }
    // A loaded picture goes first, and the target's text is then not looked at.
    if (read) return BuildFromFile(read, wanted, rate, scale, frame);
    if (const ColorBars* bars = FindColorBars(target)) return BuildColorBars(*bars, wanted, scale, frame);
    return BuildColour(ParseColorText(target, 0), wanted, frame);
}

}    // namespace nolvaret
