#include "family/frames/Picture.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <numeric>

#include "family/frames/Checksum.h"
#include "family/frames/Pool.h"
#include "formats/FormatCompare.h"
#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"
#include "platform/system/WorkPool.h"
#include "video/Convert.h"
#include "video/Geometry.h"
#include "video/PixelPaths.h"

namespace nolvaret {
namespace {

// The identity of a part of a picture: the same for every equal part, so that a still that is cropped for each frame
// anew remains one picture. Plain identities count from 1 and never reach bit 62.
int64_t PartId(int64_t whole, std::initializer_list<int64_t> part) {
    uint64_t id = uint64_t(whole);
    for (int64_t number : part) {
        id = (id ^ uint64_t(number)) * 0x9E3779B97F4A7C15;
        id ^= id >> 29;
    }
    return int64_t((id >> 2) | uint64_t(1) << 62);
}

bool IsYuv422(eZFCC format) { return format == eZFCC_UYVY || format == eZFCC_HDYC; }

// Whether pixels of the one format are right ones of the other too: RGB32 always has alpha 255.
bool IsSameInMemory(eZFCC pixels, eZFCC format) {
    return pixels == format || (IsYuv422(pixels) && IsYuv422(format)) ||
           (pixels == eZFCC_RGB32 && format == eZFCC_ARGB32);
}

// Bytes from the first to the last one that the picture shows.
int64_t ShownBytes(const ImageView& image, const uint8_t* pixels) {
    int64_t end = 0;
    for (const ImagePlane& plane : image.planes) {
        if (!plane.data) continue;
        const uint8_t* lowest = plane.data + std::max<ptrdiff_t>(0, plane.pitch * (plane.height - 1));
        end = std::max<int64_t>(end, lowest + plane.rowBytes - pixels);
    }
    return end;
}

bool HasCompactRows(const Z_VID_PROPS& format) {
    return format.nRowBytes == GetFourCCRowBytes(format.fccType, format.nWidth);
}

// Takes the format, which has its row bytes, if the memory holds such a picture.
HRESULT SetFormat(Picture* picture, const Z_VID_PROPS& format) {
    const ImageView image = MakeImageView(format, picture->pixels);
    if (!image || image.planes[0].rowBytes > std::abs(image.planes[0].pitch)) return E_INVALIDARG;
    const int64_t room = picture->memory->Data() + picture->memory->Size() - picture->pixels;
    const int64_t shown = ShownBytes(image, picture->pixels);
    if (shown > room) return E_INVALIDARG;
    // Of compact rows the last one counts whole: that is what clients compute.
    picture->size = int32_t(HasCompactRows(format) ? std::min<int64_t>(GetVideoFrameBytes(&format), room) : shown);
    picture->format = format;
    return S_OK;
}

// A record that names a standard format alone means that format's size.
Z_VID_PROPS WithSize(const Z_VID_PROPS& format) {
    if (format.nWidth != 0 && format.nHeight != 0 && format.fccType != eZFCC_Default) return format;
    const Z_VID_PROPS standard = MakeVideoProps(format.eVideoFormat, format.fccType);
    return MergeVideoProps(&format, &standard);
}

int WithSign(int height, int sign) { return sign < 0 ? -std::abs(height) : std::abs(height); }

struct Aspect {
    int64_t x, y;
};

Aspect DisplayAspect(const Z_VID_PROPS& format) {
    if (format.nAspectX > 0 && format.nAspectY > 0) return {format.nAspectX, format.nAspectY};
    return {format.nWidth, std::abs(format.nHeight)};
}

void SetAspect(Aspect aspect, Z_VID_PROPS* format) {
    const int64_t common = std::gcd(aspect.x, aspect.y);
    const int64_t fit = std::max(aspect.x, aspect.y) / common / INT16_MAX + 1;
    format->nAspectX = int16_t(aspect.x / common / fit);
    format->nAspectY = int16_t(aspect.y / common / fit);
}

// The rows of a field: even (0) or odd (1).
int FieldRows(const ImageView& image, int field) { return image.fieldOrder < 0 ? 1 - field : field; }

// Under the other format's name where that means the same bytes, so that a conversion leaves them alone.
ImageView ViewAs(const Picture& picture, eZFCC format) {
    ImageView view = picture.View();
    if (IsSameInMemory(view.format, format)) view.format = format;
    return view;
}

// A copy of what a view shows, in memory of its own. The format is one of the view's size.
HRESULT CopyView(const ImageView& view, const Z_VID_PROPS& format, Picture* picture) {
    Picture copy;
    if (HRESULT hr = MakePicture(format, &copy); FAILED(hr)) return hr;
    const ImageView target = copy.View();
    // A row may lack the second half of its last pixel pair.
    if (view.width < target.width) FillImage(target, kOpaqueBlack);
    if (HRESULT hr = ConvertImage(view, target); FAILED(hr)) return hr;
    *picture = std::move(copy);
    return S_OK;
}

// What rows of this format mean when they follow each other without a gap.
YuvMatrix MatrixOfCompact(Z_VID_PROPS format, const void* pixels) {
    format.nRowBytes = 0;
    return MakeImageView(format, pixels).matrix;
}

// A copy whose rows lie further apart than they are long, as those of a part of a larger picture do.
HRESULT CopyPart(const ImageView& part, Z_VID_PROPS format, Picture* picture) {
    constexpr int kGap = 128;    // as v210 has its rows aligned
    format.nRowBytes = GetFourCCRowBytes(format.fccType, format.nWidth) + kGap;
    Picture copy = MakePicture(int64_t{format.nRowBytes} * part.height);
    if (HRESULT hr = SetFormat(&copy, format); FAILED(hr)) return hr;
    if (HRESULT hr = ConvertImage(part, copy.View()); FAILED(hr)) return hr;
    *picture = std::move(copy);
    return S_OK;
}

auto& PictureMemory() {
    static auto& make = *new std::function<ComPtr<Buffer>(int64_t, int64_t)>(Buffer::Make);
    return make;
}

}    // namespace

int64_t NewPictureId() {
    static std::atomic<int64_t> last{0};
    return ++last;
}

// Two spare rows and 64 bytes, whatever the rows will be: those of 32 KB and below, and of pictures with 32 rows.
int64_t SpareBytes(int64_t size) { return std::min(2 * size, std::max<int64_t>(64 << 10, size / 16)) + 64; }

void SetPictureMemory(std::function<ComPtr<Buffer>(int64_t, int64_t)> make) { PictureMemory() = std::move(make); }

Picture MakePicture(int64_t size) {
    Picture picture;
    picture.memory = PictureMemory()(size, SpareBytes(size));
    picture.pixels = picture.memory->Data();
    picture.size = int32_t(size);
    picture.id = NewPictureId();
    return picture;
}

void ExpectPictures(const Z_VID_PROPS& format) {
    const int64_t size = GetVideoFrameBytes(&format, true);
    if (size == 0 || !Buffer::Expect(size, SpareBytes(size))) return;
    QueueWork([format] {
        Picture pictures[kPoolExpects];
        for (Picture& picture : pictures)
            if (FAILED(MakePicture(format, &picture)) || FAILED(FillImage(picture.View(), kOpaqueBlack))) return;
        // The threads that scale have memory of their own.
        const ImageView whole = pictures[0].View();
        ScaleImage(RegionView(whole, {2, 2, whole.width, whole.height}), pictures[1].View());
    });
}

HRESULT MakePicture(const Z_VID_PROPS& format, Picture* picture) {
    Z_VID_PROPS compact = WithSize(format);
    compact.nRowBytes = GetFourCCRowBytes(compact.fccType, compact.nWidth);
    const int64_t size = GetVideoFrameBytes(&compact, true);
    if (compact.nRowBytes <= 0 || size == 0) return E_INVALIDARG;
    Picture made = MakePicture(size);
    HRESULT hr = SetFormat(&made, compact);
    if (SUCCEEDED(hr)) *picture = std::move(made);
    return hr;
}

HRESULT RelabelPicture(const Picture& source, const Z_VID_PROPS& format, Picture* picture) {
    Z_VID_PROPS next = format;
    const Z_VID_PROPS& now = source.format;
    if (source.HasFormat()) {
        if (next.nWidth == 0 || next.nHeight == 0) {
            next.nWidth = now.nWidth;
            next.nHeight = now.nHeight;
        }
        if (!IsSameInMemory(now.fccType, next.fccType)) next.fccType = now.fccType;
        next.nRowBytes = now.nRowBytes;
        next.nHeight = WithSign(next.nHeight, now.nHeight);
        // The chroma's place follows from the height.
        if (IsPlanarFourCC(now.fccType) && std::abs(next.nHeight) != std::abs(now.nHeight)) return E_INVALIDARG;
    } else {
        next = WithSize(next);
        next.nRowBytes = next.nRowBytes ? std::abs(next.nRowBytes) : GetFourCCRowBytes(next.fccType, next.nWidth);
        if (next.nWidth == 0 || next.nHeight == 0) {    // still no format; the record is about something else
            *picture = source;
            return S_OK;
        }
    }
    Picture labelled = source;
    if (HRESULT hr = SetFormat(&labelled, next); FAILED(hr)) return hr;
    if (source.HasFormat() && (next.nWidth != now.nWidth || next.nHeight != now.nHeight))
        labelled.id = PartId(source.id, {next.nWidth, next.nHeight});
    *picture = std::move(labelled);
    return S_OK;
}

Z_VID_PROPS FormatOfCopy(const Z_VID_PROPS& source, eZFCC format, bool bottomUp) {
    Z_VID_PROPS copy = source;
    if (format != eZFCC_Default) copy.fccType = format;
    if (copy.fccType == eZFCC_Default) return copy;    // a record without a picture
    const bool convert = !IsSameInMemory(source.fccType, copy.fccType);
    if (IsRGBFourCC(copy.fccType))
        copy.nHeight = WithSign(source.nHeight, bottomUp ? 1 : convert ? -1 : source.nHeight);
    else
        copy.nHeight = std::abs(source.nHeight);
    if (convert) copy.nRowBytes = GetFourCCRowBytes(copy.fccType, copy.nWidth);
    return copy;
}

HRESULT CopyPicture(const Picture& source, eZFCC format, bool bottomUp, bool own, Picture* picture) {
    if (!source.HasFormat()) {    // bytes that can only stay what they are
        if (format != eZFCC_Default) return E_INVALIDARG;
        Picture copy = own ? MakePicture(source.size) : source;
        if (own) std::memcpy(copy.pixels, source.pixels, size_t(source.size));
        *picture = std::move(copy);
        return S_OK;
    }
    const Z_VID_PROPS next = FormatOfCopy(source.format, format, bottomUp);
    if (own || next.nHeight != source.format.nHeight || !IsSameInMemory(source.format.fccType, next.fccType))
        return CopyView(ViewAs(source, next.fccType), next, picture);
    *picture = source;
    picture->format = next;
    return S_OK;
}

HRESULT CutPicture(const Picture& source, int field, const Z_RECT* part, Picture* picture) {
    const ImageView whole = source.View();
    ImageView view = part ? RegionView(whole, *part) : whole;
    if (view.height < (field < 0 ? 1 : 2)) return E_INVALIDARG;
    if (field < 0 && view.width == whole.width && view.height == whole.height) {
        *picture = source;
        return S_OK;
    }

    Z_VID_PROPS format = source.format;
    format.eVideoFormat = eZVF_Custom;
    format.eInterlace = whole.fieldOrder == 0  ? eZI_Progressive
                        : whole.fieldOrder > 0 ? eZI_Field1First
                                               : eZI_Field2First;
    const Aspect aspect = DisplayAspect(source.format);
    SetAspect({aspect.x * view.width * whole.height, aspect.y * view.height * whole.width}, &format);
    if (field >= 0) {
        view = FieldView(view, FieldRows(whole, field));
        format.eInterlace = eZI_Progressive;
    }
    format.nWidth = view.width;
    format.nHeight = WithSign(view.height, format.nHeight);

    Picture cut = source;
    const ImagePlane& rows = view.planes[0];
    if (IsPlanarFourCC(format.fccType)) {
        if (HRESULT hr = CopyView(view, format, &cut); FAILED(hr)) return hr;
    } else {
        cut.pixels = rows.data + std::min<ptrdiff_t>(0, rows.pitch * (rows.height - 1));
        format.nRowBytes = int32_t(std::abs(rows.pitch));
        // By its size a part of an HD picture may count as SD. It keeps its colours, also in a copy.
        if (IsYuv422(format.fccType) && whole.matrix != MatrixOfCompact(format, cut.pixels))
            format.fccType = eZFCC_HDYC;
        if (HRESULT hr = SetFormat(&cut, format); FAILED(hr)) return hr;
        if (FamilyOf(format.fccType) == PixelFamily::Yuv && cut.View().matrix != whole.matrix)
            if (HRESULT hr = CopyPart(view, format, &cut); FAILED(hr)) return hr;
    }
    cut.id = PartId(source.id, {rows.data - whole.planes[0].data, rows.pitch, view.width, view.height});
    *picture = std::move(cut);
    return S_OK;
}

HRESULT MakeArgbPicture(int32_t width, int32_t height, Picture* picture) {
    return MakePicture(ArgbFormat(width, height), picture);
}

HRESULT DeinterlacePicture(const Picture& source, int field, Picture* picture) {
    const ImageView whole = source.View();
    if (whole.fieldOrder == 0) return S_FALSE;
    Z_VID_PROPS progressive = source.format;
    progressive.eVideoFormat = eZVF_Custom;
    progressive.eInterlace = eZI_Progressive;
    Picture made;
    if (HRESULT hr = MakePicture(progressive, &made); FAILED(hr)) return hr;
    if (HRESULT hr = ScaleImage(FieldView(whole, FieldRows(whole, field)), made.View()); FAILED(hr)) return hr;
    made.format.eVideoFormat = source.format.eVideoFormat;
    made.format.eInterlace = source.format.eInterlace;
    *picture = std::move(made);
    return S_OK;
}

HRESULT ConvertPicture(const Picture& source, const Z_VID_PROPS& target, Picture* picture) {
    if (!source.HasFormat()) return E_INVALIDARG;
    const Z_VID_PROPS& now = source.format;
    const Z_VID_PROPS wanted = WithSize(target);
    Z_VID_PROPS next = MergeVideoProps(&wanted, &now);
    if (target.nWidth > 0) next.nWidth = target.nWidth;    // an odd one too
    if (!IsRGBFourCC(next.fccType)) next.nHeight = std::abs(next.nHeight);
    const bool sameShape =
        next.nWidth == now.nWidth && std::abs(next.nHeight) == std::abs(now.nHeight) &&
        GetFieldOrder(&next) == GetFieldOrder(&now) &&
        (next.eScaleType == eZST_IgnoreAR || std::abs(GetVideoAspectRatio(&next) - GetVideoAspectRatio(&now)) < 0.01);
    if (sameShape && next.nHeight == now.nHeight && IsSameInMemory(now.fccType, next.fccType)) {
        next.nRowBytes = now.nRowBytes;
        *picture = source;
        picture->format = next;
        return S_OK;
    }
    if (sameShape) return CopyView(ViewAs(source, next.fccType), next, picture);

    Picture made;
    if (HRESULT hr = MakePicture(next, &made); FAILED(hr)) return hr;
    Z_VID_PROPS from = now;
    if (target.eScaleType != eZST_Default) from.eScaleType = target.eScaleType;
    FitOptions options;
    options.isPart = source.pixels != source.memory->Data();
    HRESULT hr = FitPicture(from, source.pixels, made.format, made.pixels, options);
    if (FAILED(hr)) return hr;
    *picture = std::move(made);
    return S_OK;
}

uint32_t PictureChecksum(const Picture& picture) {
    uint32_t sum = 0;
    for (const ImagePlane& plane : picture.View().planes)
        for (int y = 0; plane.data && y < plane.height; ++y)
            sum = Checksum(sum, plane.data + y * plane.pitch, size_t(plane.rowBytes));
    return sum;
}

}    // namespace nolvaret
