/*
 * Reads DirectShow media types, checks them and turns them into picture geometry, frame durations
 * and the engine's video and audio records; it also fills bitmap and wave headers from those
 * values. For video, BlockAs checks kind and size of a format block, ReadHeader finds the
 * rectangle and bitmap header in it, and ImageOf derives the geometry. The conversion to
 * Z_VID_PROPS builds on these steps, then adds rate, fields and aspect. No state is kept between
 * calls.
 */
#include "formats/MediaTypes.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <limits>

#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "formats/VideoFormats.h"
#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

// Major types beyond the named ones, by what makes them complete.
constexpr GUID kNeedFormat[] = {MEDIATYPE_Video, MEDIATYPE_Audio, MEDIATYPE_Interleaved,
                                Guid("E06D8020-DB46-11CF-B4D1-00805F6CBBEA")};
constexpr GUID kNeedSubtype[] = {Guid("ED0B916A-044D-11D1-AA78-00C04FC31D60"),
                                 Guid("670AEA80-3A82-11D0-B79B-00AA003767A7"),
                                 Guid("F72A76E1-EB0A-11D0-ACE4-0000C0CC16BA")};
constexpr GUID kNeedNoSubtype[] = {MEDIATYPE_Text, MEDIATYPE_Midi, MEDIATYPE_ScriptCommand,
                                   Guid("0482DEE3-7817-11CF-8A03-00AA006ECB65"),
                                   Guid("0482DEE1-7817-11CF-8A03-00AA006ECB65")};

// Compressed sound and floats.
constexpr GUID kRefusedSound[] = {SubtypeFromCode(0x92), SubtypeFromCode(0x240), SubtypeFromCode(0x241),
                                  MEDIASUBTYPE_IEEE_FLOAT};

template <size_t N>
bool IsOneOf(const GUID (&ids)[N], const GUID& id) {
    return std::find(ids, std::end(ids), id) != std::end(ids);
}

bool HasBlock(const AM_MEDIA_TYPE& type) { return type.pbFormat && type.cbFormat != 0; }

bool IsVideoWithBlock(const AM_MEDIA_TYPE& type) { return type.majortype == MEDIATYPE_Video && HasBlock(type); }

template <class Header>
const Header* BlockAs(const AM_MEDIA_TYPE* type, const GUID& format) {
    // The block may be longer than the header, since palettes or sequence data can follow, but
    // never shorter. The returned pointer leads into the caller's media type and lives no longer
    // than its block.
    if (!type || type->formattype != format || !type->pbFormat || type->cbFormat < sizeof(Header)) return nullptr;
    return reinterpret_cast<const Header*>(type->pbFormat);
}

// What both video headers have, wherever it stands.
struct VideoHeader {
    RECT target;
    // Points into the format block, whereas the rectangle is a copy.
    const BITMAPINFOHEADER* bitmap;
};

// The format type selects one of four layouts; the MPEG ones carry an ordinary video header as
// their member hdr. On false, `header` is left unwritten.
bool ReadHeader(const AM_MEDIA_TYPE* type, VideoHeader* header) {
    if (auto* info = GetVideoInfoHeader(type))
        *header = {info->rcTarget, &info->bmiHeader};
    else if (auto* info2 = GetVideoInfoHeader2(type))
        *header = {info2->rcTarget, &info2->bmiHeader};
    else if (auto* mpeg = BlockAs<MPEG1VIDEOINFO>(type, FORMAT_MPEGVideo))
        *header = {mpeg->hdr.rcTarget, &mpeg->hdr.bmiHeader};
    else if (auto* mpeg2 = BlockAs<MPEG2VIDEOINFO>(type, FORMAT_MPEG2Video))
        *header = {mpeg2->hdr.rcTarget, &mpeg2->hdr.bmiHeader};
    else
        return false;
    return true;
}

// The visible part; without a target rectangle, the whole bitmap. False when the rectangle is wider than the bitmap.
bool ImageOf(const AM_MEDIA_TYPE& type, const VideoHeader& header, VideoImageInfo* image) {
    // In 64 bits, because the difference of two 32-bit edges can overflow.
    int64_t width = int64_t{header.target.right} - header.target.left;
    int32_t stride = header.bitmap->biWidth;
    bool fits = width >= 0 && width <= stride;
    image->code = static_cast<eZFCC>(type.subtype.Data1);
    // A target from 0 to 720 in a bitmap 768 wide gives width 720 and stride 768. When the
    // rectangle doesn't fit, the image is still filled with the whole bitmap, which
    // GetVideoImageInfo relies on.
    image->width = width == 0 || !fits ? stride : static_cast<int32_t>(width);
    // Comes from the bitmap, not from the rectangle, and keeps its sign, which tells the row order
    // of RGB.
    image->height = header.bitmap->biHeight;
    image->stride = stride;
    return fits;
}

struct Aspect {
    int64_t x, y;
};

// 1920 and 1080 share the divisor 120 and become 16:9.
Aspect Reduced(int64_t x, int64_t y) {
    int64_t divisor = Gcd64(x, y);
    return {x / divisor, y / divisor};
}

// The record holds 16-bit terms; a larger one stops at 32767 instead of wrapping to a negative
// number.
void SetAspect(Z_VID_PROPS* props, Aspect aspect) {
    constexpr int64_t kMax = std::numeric_limits<int16_t>::max();
    props->nAspectX = static_cast<int16_t>(std::min(aspect.x, kMax));
    props->nAspectY = static_cast<int16_t>(std::min(aspect.y, kMax));
}

void ReadInfo2(const VIDEOINFOHEADER2& header, Z_VID_PROPS* props) {
    // Without the interlaced flag the picture is progressive, whatever the field order bit says.
    props->eInterlace = !(header.dwInterlaceFlags & AMINTERLACE_IsInterlaced) ? eZI_Progressive
                        : header.dwInterlaceFlags & AMINTERLACE_Field1First   ? eZI_Field1First
                                                                              : eZI_Field2First;
    Aspect aspect = Reduced(header.dwPictAspectRatioX, header.dwPictAspectRatioY);
    bool isLarge = props->nWidth > 720 || props->nHeight > 576;
    // A 1920x1080 picture marked 4:3 is therefore treated as unmarked and gets 16:9 from its size,
    // while 720x576 keeps its 4:3.
    bool notSet = isLarge && aspect.x == 4 && aspect.y == 3;    // 4:3 is what many filters write into any header
    if (notSet || (aspect.x == props->nWidth && aspect.y == LineCount(props->nHeight)))
        aspect = Reduced(props->nWidth, LineCount(props->nHeight));
    SetAspect(props, aspect);
}

// Other headers know neither fields nor aspect: standard definition has the usual ones.
void GuessFieldsAndAspect(int64_t frameDuration, Z_VID_PROPS* props) {
    props->eInterlace = eZI_Progressive;
    SetAspect(props, Reduced(props->nWidth, LineCount(props->nHeight)));
    // Larger pictures stay progressive with square pixels. The two durations below choose a field
    // order only for standard definition.
    if (!IsSDVideo(props)) return;
    if (frameDuration >= 333001 && frameDuration <= 333999) props->eInterlace = eZI_Field2First;
    // The exact comparison works because the caller has snapped the duration: 399960 arrives here
    // as 400000.
    if (frameDuration == 400000) props->eInterlace = eZI_Field1First;
    SetAspect(props, {4, 3});
}

}    // namespace

GUID SubtypeFromPixelFormat(eZFCC code) {
    if (code == eZFCC_ARGB32) return Guid("773C9AC0-3274-11D0-B724-00AA006C1A01");
    // Most codes become the first field of the common FourCC subtype. The RGB subtypes of
    // DirectShow share another tail and also differ in the first field, so ImageOf can read the
    // code back from Data1.
    if (!IsRGBFourCC(code) || code == eZFCC_r210) return SubtypeFromCode(code);
    GUID subtype = Guid("00000000-524F-11CE-9F53-0020AF0BA770");
    subtype.Data1 = code;
    return subtype;
}

const VIDEOINFOHEADER* GetVideoInfoHeader(const AM_MEDIA_TYPE* type) {
    return BlockAs<VIDEOINFOHEADER>(type, FORMAT_VideoInfo);
}

const VIDEOINFOHEADER2* GetVideoInfoHeader2(const AM_MEDIA_TYPE* type) {
    return BlockAs<VIDEOINFOHEADER2>(type, FORMAT_VideoInfo2);
}

bool GetWaveFormatEx(const AM_MEDIA_TYPE* type, WAVEFORMATEXTENSIBLE* format) {
    // The older wave header ends before cbSize, at 16 bytes, and is accepted too.
    constexpr uint32_t kOldSize = offsetof(WAVEFORMATEX, cbSize);
    *format = {};
    if (!type || type->formattype != FORMAT_WaveFormatEx || !type->pbFormat || type->cbFormat < kOldSize) return false;
    bool isExtensible = type->cbFormat >= sizeof *format;
    // A block too short for the extensible form gives only its first 16 bytes. With a block of 18,
    // cbSize stays zero, so AudioPropsFromWaveFormat won't look for an extension that wasn't
    // copied.
    std::memcpy(format, type->pbFormat, isExtensible ? sizeof *format : kOldSize);
    return true;
}

bool IsMediaTypeValid(const AM_MEDIA_TYPE* type) {
    if (!type || type->majortype == GUID_NULL) return false;
    bool hasSubtype = type->subtype != GUID_NULL;
    if (IsOneOf(kNeedFormat, type->majortype))
        return hasSubtype && type->formattype != GUID_NULL && type->formattype != FORMAT_None && HasBlock(*type);
    if (IsOneOf(kNeedSubtype, type->majortype)) return hasSubtype;
    // The listed major types must come without a subtype. Types in none of the three lists pass as
    // they are.
    return !IsOneOf(kNeedNoSubtype, type->majortype) || !hasSubtype;
}

HRESULT CheckVideoInfoMediaType(const AM_MEDIA_TYPE* type) {
    if (!type) return E_POINTER;
    if (type->majortype != MEDIATYPE_Video) return VFW_E_INVALIDMEDIATYPE;
    if (type->subtype == GUID_NULL) return VFW_E_INVALIDSUBTYPE;
    // Only the two plain video headers count here; CheckVideoMediaType also takes the MPEG ones.
    return GetVideoInfoHeader(type) || GetVideoInfoHeader2(type) ? S_OK : VFW_E_INVALIDMEDIATYPE;
}

HRESULT CheckVideoMediaType(const AM_MEDIA_TYPE* type, bool requireInfo2) {
    if (!type) return E_POINTER;
    if (!IsVideoWithBlock(*type)) return VFW_E_INVALIDMEDIATYPE;
    if (type->subtype == GUID_NULL) return VFW_E_INVALIDSUBTYPE;
    VideoHeader header;
    // The MPEG-2 header contains a VIDEOINFOHEADER2, so it meets requireInfo2 as well.
    bool isInfo2 = type->formattype == FORMAT_VideoInfo2 || type->formattype == FORMAT_MPEG2Video;
    return ReadHeader(type, &header) && (isInfo2 || !requireInfo2) ? S_OK : VFW_E_INVALIDMEDIATYPE;
}

HRESULT CheckWaveFormat(const WAVEFORMATEX* format) {
    if (!format) return E_POINTER;
    bool isPcm = format->wFormatTag == WAVE_FORMAT_PCM || format->wFormatTag == WAVE_FORMAT_EXTENSIBLE;
    bool isSet = format->nChannels && format->nSamplesPerSec && format->nAvgBytesPerSec && format->nBlockAlign &&
                 format->wBitsPerSample;
    // Two channels of 16 bits need 4 bytes, and 48000 * 4 must equal 192000 bytes per second. A
    // larger block is allowed, as for 24-bit samples kept in 32. The 64-bit product can't wrap
    // into a false match.
    bool agrees = format->nChannels * format->wBitsPerSample / 8 <= format->nBlockAlign &&
                  uint64_t{format->nSamplesPerSec} * format->nBlockAlign == format->nAvgBytesPerSec;
    return isPcm && isSet && agrees ? S_OK : VFW_E_INVALIDMEDIATYPE;
}

HRESULT CheckAudioMediaType(const AM_MEDIA_TYPE* type, uint16_t formatTag) {
    if (!type) return E_POINTER;
    WAVEFORMATEXTENSIBLE format;
    if (type->majortype != MEDIATYPE_Audio || !GetWaveFormatEx(type, &format)) return VFW_E_INVALIDMEDIATYPE;
    if (type->subtype == GUID_NULL || IsOneOf(kRefusedSound, type->subtype)) return VFW_E_INVALIDSUBTYPE;
    // The block's arithmetic is checked for PCM only; other subtypes just have to match the
    // requested tag.
    if (type->subtype == MEDIASUBTYPE_PCM) {
        if (formatTag != WAVE_FORMAT_PCM && formatTag != WAVE_FORMAT_EXTENSIBLE && formatTag != kAnyWaveFormat)
            return VFW_E_INVALIDMEDIATYPE;
        if (HRESULT hr = CheckWaveFormat(&format.Format); FAILED(hr)) return hr;
    }
    // The tag must match exactly unless any is allowed: a PCM subtype with an extensible header
    // passes the checks above, yet is refused here when WAVE_FORMAT_PCM was requested.
    return formatTag == kAnyWaveFormat || format.Format.wFormatTag == formatTag ? S_OK : VFW_E_INVALIDSUBTYPE;
}

int GetPixelFormatEntry(const AM_MEDIA_TYPE* type, VideoImageInfo* info) {
    if (!info) return -1;
    *info = {};
    VideoHeader header;
    VideoImageInfo image;
    // The first check also catches a null type, so it must come before the type is dereferenced
    // for ImageOf.
    if (FAILED(CheckVideoInfoMediaType(type)) || !ReadHeader(type, &header) || !ImageOf(*type, header, &image))
        return -1;
    int row = CheckPixelFormatSize(image.code, image.width, image.height, image.stride);
    // The code is just the first field of the subtype. Rebuilding the whole GUID from it rejects a
    // foreign subtype that happens to begin with the same value.
    if (row < 0 || type->subtype != SubtypeFromPixelFormat(image.code)) return -1;
    // A negative height marks top-down rows for RGB only; for other formats the sign carries
    // nothing and is dropped.
    if (!PixelFormatAt(row).isRgb) image.height = std::abs(image.height);
    *info = image;
    return row;
}

HRESULT GetVideoTargetInfo(const AM_MEDIA_TYPE* type, VideoImageInfo* info) {
    if (info) *info = {};
    if (!info || !type) return E_POINTER;
    VideoHeader header;
    VideoImageInfo image;
    bool isInfo = type->formattype == FORMAT_VideoInfo || type->formattype == FORMAT_VideoInfo2;
    if (!IsVideoWithBlock(*type) || !isInfo) return FORMAT_E_VIDEO_TYPE;
    if (!ReadHeader(type, &header)) return -1;
    // Stricter than GetVideoImageInfo: a rectangle wider than the bitmap or an empty bitmap is
    // refused, and `info` stays zero.
    if (!ImageOf(*type, header, &image) || image.stride == 0 || image.height == 0) return FORMAT_E_VIDEO_TYPE;
    *info = image;
    return S_OK;
}

HRESULT GetVideoImageInfo(const AM_MEDIA_TYPE* type, VideoImageInfo* info) {
    if (!info) return E_POINTER;
    *info = {};
    if (HRESULT hr = CheckVideoMediaType(type); FAILED(hr)) return hr;
    VideoHeader header;
    // Can't fail here, since CheckVideoMediaType has just read the same header. The result of
    // ImageOf is ignored on purpose: a rectangle that doesn't fit yields the whole bitmap.
    ReadHeader(type, &header);
    ImageOf(*type, header, info);
    return S_OK;
}

int64_t GetMediaTypeFrameDuration(const AM_MEDIA_TYPE* type) {
    constexpr GUID kWithDuration[] = {FORMAT_VideoInfo, FORMAT_VideoInfo2, FORMAT_MPEGVideo, FORMAT_MPEG2Video};
    // Both headers keep the duration at the same offset and the MPEG blocks begin with one of
    // them, so a single cast serves all four kinds. Zero means that no duration is known.
    static_assert(offsetof(VIDEOINFOHEADER, AvgTimePerFrame) == offsetof(VIDEOINFOHEADER2, AvgTimePerFrame));
    if (!type || !IsVideoWithBlock(*type) || type->cbFormat < sizeof(VIDEOINFOHEADER) ||
        !IsOneOf(kWithDuration, type->formattype))
        return 0;
    return reinterpret_cast<const VIDEOINFOHEADER*>(type->pbFormat)->AvgTimePerFrame;
}

HRESULT BitmapInfoFromFourCC(eZFCC code, int32_t width, int32_t height, BITMAPINFOHEADER* info) {
    if (!info) return E_POINTER;
    uint32_t size = 0;
    // Comes before the row lookup, whose result is used unchecked and so depends on this call
    // refusing codes without an entry. On failure `info` stays untouched.
    if (HRESULT hr = GetImageSizeBySubtype(code, width, height, &size); FAILED(hr)) return hr;
    const PixelFormatEntry& entry = PixelFormatAt(FindPixelFormatRow(code));
    *info = {};
    info->biSize = sizeof *info;
    info->biWidth = width;
    info->biHeight = height;
    info->biPlanes = 1;
    info->biBitCount = entry.bits;
    info->biCompression = entry.isRgb ? 0u : uint32_t{code};
    info->biSizeImage = size;
    return S_OK;
}

bool CheckBitmapInfoHeader(BITMAPINFOHEADER* info) {
    constexpr uint32_t kRgb = 0, kBitFields = 3;
    if (!info || info->biSize != sizeof *info || info->biPlanes != 1 || info->biClrUsed || info->biClrImportant)
        return false;
    auto code = static_cast<eZFCC>(info->biCompression);
    // Uncompressed headers carry no code of their own, so the bit count chooses one; a depth that
    // isn't listed becomes eZFCC_Default and goes on to the size check.
    if (code == kRgb || code == kBitFields)
        code = info->biBitCount == 32   ? eZFCC_RGB32
               : info->biBitCount == 24 ? eZFCC_RGB24
               : info->biBitCount == 16 ? kFccRGB565
                                        : eZFCC_Default;
    uint32_t size = 0;
    if (CheckPixelFormatSize(code, info->biWidth, info->biHeight, 0) < 0 ||
        FAILED(GetImageSizeBySubtype(code, info->biWidth, info->biHeight, &size)))
        return false;
    // The size in the header is replaced by the computed one, and only after the checks have
    // passed.
    info->biSizeImage = size;
    return true;
}

HRESULT VideoPropsFromMediaType(const AM_MEDIA_TYPE* type, Z_VID_PROPS* props) {
    if (!type || !props) return E_INVALIDARG;
    VideoImageInfo image;
    // The strict reading comes first. A type it rejects, such as compressed video, still gets its
    // geometry from the looser one; if that fails too, the image is all zero.
    if (GetPixelFormatEntry(type, &image) < 0) GetVideoImageInfo(type, &image);
    props->fccType = image.code;
    props->nWidth = image.width;
    props->nHeight = image.height;
    // Counted over the stride, since a row in memory is as long as the bitmap even when less of it
    // is visible.
    props->nRowBytes = GetFourCCRowBytes(image.code, image.stride != 0 ? image.stride : image.width);
    if (props->nRowBytes == 0) props->nRowBytes = GetFourCCRowBytes(eZFCC_RGB32, image.width);

    int64_t duration = GetMediaTypeFrameDuration(type);
    double exact = SnapFrameDuration(&duration);
    // Uses the unrounded duration: 333667 gives 29.97003, where dividing by the rounded number
    // would give 29.97000.
    props->dblRate = exact > 0 ? 1e7 / exact : 0;
    if (auto* header = GetVideoInfoHeader2(type))
        ReadInfo2(*header, props);
    else if (type->formattype == FORMAT_VideoInfo2)
        return E_UNEXPECTED;
    else
        GuessFieldsAndAspect(duration, props);
    int64_t lines = LineCount(props->nHeight);
    // These two sizes store a wide picture in fewer columns; their pixel counts alone would give
    // 4:3. It stands after both branches because it overrides the header as well as the guess.
    if ((props->nWidth == 960 && lines == 720) || (props->nWidth == 1440 && lines == 1080)) SetAspect(props, {16, 9});
    NormalizeVideoProps(props);
    return S_OK;
}

HRESULT AudioPropsFromMediaType(const AM_MEDIA_TYPE* type, Z_AUD_PROPS* props) {
    WAVEFORMATEXTENSIBLE format;
    if (!props || !GetWaveFormatEx(type, &format)) return E_INVALIDARG;
    *props = AudioPropsFromWaveFormat(&format.Format);
    return S_OK;
}

Z_AUD_PROPS AudioPropsFromWaveFormat(const WAVEFORMATEX* format) {
    constexpr uint16_t kExtension = sizeof(WAVEFORMATEXTENSIBLE) - sizeof(WAVEFORMATEX);
    if (!format) return {};
    bool isFloat = format->wFormatTag == WAVE_FORMAT_IEEE_FLOAT;
    // With the extension present, its subformat decides about floats instead of the tag. The
    // caller's block must really be as long as cbSize says.
    if (format->cbSize >= kExtension) {
        GUID subtype;
        std::memcpy(&subtype, reinterpret_cast<const char*>(format) + offsetof(WAVEFORMATEXTENSIBLE, SubFormat),
                    sizeof subtype);
        isFloat = subtype == MEDIASUBTYPE_IEEE_FLOAT;
    }
    int32_t bits = format->wBitsPerSample;
    // Floats are marked by a negative bit count, so 32-bit floats become -32.
    return {format->nChannels, static_cast<int32_t>(format->nSamplesPerSec), isFloat ? -bits : bits, 0};
}

WAVEFORMATEX AudioPropsToWaveFormat(const Z_AUD_PROPS* props) {
    WAVEFORMATEX format{};
    // An invalid format gives an all-zero header, which CheckWaveFormat refuses.
    if (!AudioPropsIsValid(props)) return format;
    format.wFormatTag = WAVE_FORMAT_PCM;
    format.nChannels = static_cast<uint16_t>(props->nChannels);
    format.nSamplesPerSec = static_cast<uint32_t>(props->nSamplesPerSec);
    format.wBitsPerSample = static_cast<uint16_t>(AudioBytesPerSample(props->nBitsPerSample) * 8);
    format.nBlockAlign = static_cast<uint16_t>(AudioBlockAlign(props));
    // Needs nBlockAlign from the line before: 48000 * 4 gives 192000, the equality that
    // CheckWaveFormat demands.
    format.nAvgBytesPerSec = format.nSamplesPerSec * format.nBlockAlign;
    return format;
}

}    // namespace nolvaret
