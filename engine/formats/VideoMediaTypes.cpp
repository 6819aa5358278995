// New video types, and one description of a video turned into another.
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "formats/MediaTypes.h"
#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

// The header of a picture whose format has no row: as large as 24 bits per pixel.
HRESULT UnknownBitmapInfo(eZFCC code, int32_t width, int32_t height, BITMAPINFOHEADER* info) {
    // IYU2 also has 24 bits per pixel, so its header serves as the pattern and only the code and
    // image size are replaced. The product is formed in 64 bits: 1920 x 1080 gives 6,220,800
    // bytes.
    if (HRESULT hr = BitmapInfoFromFourCC(kFccIYU2, width, height, info); FAILED(hr)) return hr;
    info->biCompression = code;
    info->biSizeImage = static_cast<uint32_t>(int64_t{width} * std::abs(height) * 3);
    return S_OK;
}

// Takes either video header, as both have a bmiHeader. The block is made before the reset, so that
// running out of memory leaves the type as it was.
template <class Header>
HRESULT FillType(AM_MEDIA_TYPE* type, const GUID& subtype, const GUID& format, const Header& header) {
    uint8_t* block = CopyFormatBlock(sizeof header, &header);
    if (!block) return E_OUTOFMEMORY;
    ResetMediaType(type, MEDIATYPE_Video, subtype);
    type->formattype = format;
    type->cbFormat = sizeof header;
    type->pbFormat = block;
    type->lSampleSize = header.bmiHeader.biSizeImage;
    return S_OK;
}

// The field names agree in both headers, so either may be on either side. The source's rectangles
// replace those that CreateVideoMediaType derived from the stride.
template <class From, class To>
void CopyTimeAndRects(const From& from, To* to) {
    to->AvgTimePerFrame = from.AvgTimePerFrame;
    to->rcSource = from.rcSource;
    to->rcTarget = from.rcTarget;
}

HRESULT BuildInfo2(AM_MEDIA_TYPE* type, const AM_MEDIA_TYPE& source, const VideoImageInfo& image,
                   const VideoTypeChange& change) {
    const VIDEOINFOHEADER* info = GetVideoInfoHeader(&source);
    const VIDEOINFOHEADER2* info2 = GetVideoInfoHeader2(&source);
    if (!info && !info2) return E_UNEXPECTED;
    HRESULT hr =
        CreateVideoMediaType(type, image.code, FORMAT_VideoInfo2, image.width, image.height, image.stride, false);
    if (FAILED(hr)) return hr;

    auto* header = reinterpret_cast<VIDEOINFOHEADER2*>(type->pbFormat);
    if (info2) {
        CopyTimeAndRects(*info2, header);
        header->dwInterlaceFlags = info2->dwInterlaceFlags;
        header->dwPictAspectRatioX = info2->dwPictAspectRatioX;
        header->dwPictAspectRatioY = info2->dwPictAspectRatioY;
    } else {
        // A VIDEOINFOHEADER has no aspect ratio, so square pixels are assumed: 1920 x 1080 has the
        // divisor 120 and gives 16:9. The height is widened before abs, as INT32_MIN has no
        // positive int32_t.
        int64_t lines = std::abs(static_cast<int64_t>(image.height)), divisor = Gcd64(image.width, lines);
        CopyTimeAndRects(*info, header);
        header->dwPictAspectRatioX = static_cast<uint32_t>(image.width / divisor);
        header->dwPictAspectRatioY = static_cast<uint32_t>(lines / divisor);
    }
    // -1 keeps the flags from above; 0 is a value of its own and means progressive.
    if (change.interlaceFlags != -1) header->dwInterlaceFlags = static_cast<uint32_t>(change.interlaceFlags);
    if (change.aspectX != 0 && change.aspectY != 0) {
        header->dwPictAspectRatioX = static_cast<uint32_t>(change.aspectX);
        header->dwPictAspectRatioY = static_cast<uint32_t>(change.aspectY);
    }
    return S_OK;
}

// A VIDEOINFOHEADER is a VIDEOINFOHEADER2 without the fields between the frame duration and the bitmap header.
HRESULT ShortenInfo2(AM_MEDIA_TYPE* type, const AM_MEDIA_TYPE& source) {
    // The offsets are 72 and 48, so a block of 112 bytes becomes one of 88. The source's block
    // must reach its bitmap header, or the unsigned differences wrap around.
    constexpr uint32_t kFrom = offsetof(VIDEOINFOHEADER2, bmiHeader), kTo = offsetof(VIDEOINFOHEADER, bmiHeader);
    CAMMediaType shortened(source.majortype, source.subtype, FORMAT_VideoInfo, source.cbFormat - (kFrom - kTo),
                           nullptr);
    if (!shortened.pbFormat) return E_OUTOFMEMORY;
    // Whatever follows the bitmap header moves along. The 48 bytes before it are left to
    // BuildInfo, which writes all of them.
    std::memcpy(shortened.pbFormat + kTo, source.pbFormat + kFrom, source.cbFormat - kFrom);
    return MediaTypeAssign(type, &shortened);
}

// If CreateVideoMediaType refuses the picture, a VIDEOINFOHEADER2 source can still be shortened,
// which keeps its subtype and bitmap header. For a VIDEOINFOHEADER source the error stands.
HRESULT BuildInfo(AM_MEDIA_TYPE* type, const AM_MEDIA_TYPE& source, const VideoImageInfo& image) {
    const VIDEOINFOHEADER* info = GetVideoInfoHeader(&source);
    const VIDEOINFOHEADER2* info2 = GetVideoInfoHeader2(&source);
    if (!info && !info2) return E_UNEXPECTED;
    HRESULT hr =
        CreateVideoMediaType(type, image.code, FORMAT_VideoInfo, image.width, image.height, image.stride, false);
    if (FAILED(hr) && info2) hr = ShortenInfo2(type, source);
    if (FAILED(hr)) return hr;
    if (!IsMediaTypeValid(type)) return E_INVALIDARG;

    auto* header = reinterpret_cast<VIDEOINFOHEADER*>(type->pbFormat);
    auto copy = [&](const auto& from) {
        CopyTimeAndRects(from, header);
        header->dwBitRate = from.dwBitRate;
        header->dwBitErrorRate = from.dwBitErrorRate;
    };
    info ? copy(*info) : copy(*info2);
    return S_OK;
}

}    // namespace

HRESULT CreateVideoMediaType(AM_MEDIA_TYPE* type, eZFCC code, const GUID& format, int32_t width, int32_t height,
                             int32_t stride, bool allowUnknown) {
    if (!type || (format != FORMAT_VideoInfo && format != FORMAT_VideoInfo2)) return E_INVALIDARG;
    if (!allowUnknown && CheckPixelFormatSize(code, width, height, stride) < 0) return E_INVALIDARG;
    if (stride == 0) stride = width;

    VIDEOINFOHEADER2 header{};
    if (FAILED(BitmapInfoFromFourCC(code, stride, height, &header.bmiHeader)))
        if (HRESULT hr = UnknownBitmapInfo(code, width, height, &header.bmiHeader); FAILED(hr)) return hr;
    // The bitmap was made as wide as the stride, counted in pixels, and the rectangles mark the
    // visible part: 1920 of 2048, say. If the two agree, they stay empty, which stands for the
    // whole picture.
    if (stride != width) header.rcSource = header.rcTarget = {0, 0, width, std::abs(height)};
    GUID subtype = SubtypeFromPixelFormat(code);
    if (format == FORMAT_VideoInfo2) {
        header.dwPictAspectRatioX = 4;
        header.dwPictAspectRatioY = 3;
        return FillType(type, subtype, format, header);
    }
    VIDEOINFOHEADER info{};
    info.rcSource = info.rcTarget = header.rcSource;
    info.bmiHeader = header.bmiHeader;
    return FillType(type, subtype, format, info);
}

HRESULT BuildVideoMediaType(AM_MEDIA_TYPE* type, const AM_MEDIA_TYPE* source, const VideoTypeChange& change) {
    if (!type || FAILED(CheckVideoMediaType(source))) return FORMAT_E_VIDEO_TYPE;
    CAMMediaType from(source);    // the two may be one
    VideoImageInfo image;
    GetVideoTargetInfo(&from, &image);    // what it can't read stays 0 and is refused below
    if (change.code != eZFCC_Default) {
        image.code = change.code;
        // Only for RGB does the sign of the height give the row order, so -1080 becomes 1080. The
        // max keeps the negation of INT32_MIN from overflowing.
        if (!IsRGBFourCC(image.code) && image.height < 0) image.height = -std::max(image.height, -INT32_MAX);
    }
    // Without a wanted format the header is switched: VIDEOINFOHEADER becomes VIDEOINFOHEADER2,
    // and the other way round.
    bool toInfo2 = change.format ? *change.format == FORMAT_VideoInfo2 : from.formattype == FORMAT_VideoInfo;
    return toInfo2 ? BuildInfo2(type, from, image, change) : BuildInfo(type, from, image);
}

}    // namespace nolvaret
