// What a stream of the filter graph holds: a type, and a block that describes its format. The records have the layout
// that filters of any origin expect; a block may be shorter than its type promises, so read it with the functions here.
#pragma once
#include <nolvaret/Com.h>

struct RECT {
    int32_t left, top, right, bottom;
};

struct BITMAPINFOHEADER {
    uint32_t biSize;
    int32_t biWidth, biHeight;
    uint16_t biPlanes, biBitCount;
    uint32_t biCompression, biSizeImage;
    int32_t biXPelsPerMeter, biYPelsPerMeter;
    uint32_t biClrUsed, biClrImportant;
};

struct VIDEOINFOHEADER {
    RECT rcSource, rcTarget;
    uint32_t dwBitRate, dwBitErrorRate;
    int64_t AvgTimePerFrame;    // 100 ns
    BITMAPINFOHEADER bmiHeader;
};

struct VIDEOINFOHEADER2 {
    RECT rcSource, rcTarget;
    uint32_t dwBitRate, dwBitErrorRate;
    int64_t AvgTimePerFrame;
    uint32_t dwInterlaceFlags, dwCopyProtectFlags;
    uint32_t dwPictAspectRatioX, dwPictAspectRatioY;
    uint32_t dwControlFlags, dwReserved2;
    BITMAPINFOHEADER bmiHeader;
};
inline constexpr uint32_t AMINTERLACE_IsInterlaced = 0x1, AMINTERLACE_Field1First = 0x4;

struct MPEG1VIDEOINFO {
    VIDEOINFOHEADER hdr;
    uint32_t dwStartTimeCode, cbSequenceHeader;
    uint8_t bSequenceHeader[1];
};

struct MPEG2VIDEOINFO {
    VIDEOINFOHEADER2 hdr;
    uint32_t dwStartTimeCode, cbSequenceHeader;
    uint32_t dwProfile, dwLevel, dwFlags;
    uint32_t dwSequenceHeader[1];
};

#pragma pack(push, 1)
struct WAVEFORMATEX {
    uint16_t wFormatTag, nChannels;
    uint32_t nSamplesPerSec, nAvgBytesPerSec;
    uint16_t nBlockAlign, wBitsPerSample;
    uint16_t cbSize;    // bytes that follow
};
struct WAVEFORMATEXTENSIBLE {
    WAVEFORMATEX Format;
    uint16_t wValidBitsPerSample;
    uint32_t dwChannelMask;
    GUID SubFormat;
};
#pragma pack(pop)
inline constexpr uint16_t WAVE_FORMAT_PCM = 1, WAVE_FORMAT_IEEE_FLOAT = 3, WAVE_FORMAT_EXTENSIBLE = 0xFFFE;

struct AM_MEDIA_TYPE {
    GUID majortype, subtype;
    int32_t bFixedSizeSamples, bTemporalCompression;
    uint32_t lSampleSize;
    GUID formattype;
    IUnknown* pUnk;
    uint32_t cbFormat;
    uint8_t* pbFormat;    // from CoTaskMemAlloc
};

static_assert(sizeof(BITMAPINFOHEADER) == 40 && sizeof(VIDEOINFOHEADER) == 88 && sizeof(VIDEOINFOHEADER2) == 112);
static_assert(sizeof(MPEG1VIDEOINFO) == 104 && sizeof(MPEG2VIDEOINFO) == 136);
static_assert(sizeof(WAVEFORMATEX) == 18 && sizeof(WAVEFORMATEXTENSIBLE) == 40 && sizeof(AM_MEDIA_TYPE) == 88);

inline constexpr GUID GUID_NULL{};
inline constexpr GUID MEDIATYPE_Video = Guid("73646976-0000-0010-8000-00AA00389B71");
inline constexpr GUID MEDIATYPE_Audio = Guid("73647561-0000-0010-8000-00AA00389B71");
inline constexpr GUID MEDIATYPE_Interleaved = Guid("73766169-0000-0010-8000-00AA00389B71");
inline constexpr GUID MEDIATYPE_Text = Guid("73747874-0000-0010-8000-00AA00389B71");
inline constexpr GUID MEDIATYPE_Midi = Guid("7364696D-0000-0010-8000-00AA00389B71");
inline constexpr GUID MEDIATYPE_ScriptCommand = Guid("73636D64-0000-0010-8000-00AA00389B71");

inline constexpr GUID FORMAT_None = Guid("0F6417D6-C318-11D0-A43F-00A0C9223196");
inline constexpr GUID FORMAT_VideoInfo = Guid("05589F80-C356-11CE-BF01-00AA0055595A");
inline constexpr GUID FORMAT_VideoInfo2 = Guid("F72A76A0-EB0A-11D0-ACE4-0000C0CC16BA");
inline constexpr GUID FORMAT_MPEGVideo = Guid("05589F82-C356-11CE-BF01-00AA0055595A");
inline constexpr GUID FORMAT_MPEG2Video = Guid("E06D80E3-DB46-11CF-B4D1-00805F6CBBEA");
inline constexpr GUID FORMAT_WaveFormatEx = Guid("05589F81-C356-11CE-BF01-00AA0055595A");

// The subtype of a FOURCC, or of a WAVEFORMATEX tag.
constexpr GUID SubtypeFromCode(uint32_t code) { return {code, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}}; }
inline constexpr GUID MEDIASUBTYPE_PCM = SubtypeFromCode(WAVE_FORMAT_PCM);
inline constexpr GUID MEDIASUBTYPE_IEEE_FLOAT = SubtypeFromCode(WAVE_FORMAT_IEEE_FLOAT);

namespace nolvaret {

// Memory that passes between filters: the receiver of a block frees it. Null when there is none.
void* CoTaskMemAlloc(size_t size);
void CoTaskMemFree(void* block);

// A new block with the bytes of `source`, or zeros. Null for size 0, or when there is no memory.
uint8_t* CopyFormatBlock(uint32_t size, const void* source);

// A media type owns its block and a reference on pUnk. A failed copy leaves the target as it was.
void ResetMediaType(AM_MEDIA_TYPE* type, const GUID& major = GUID_NULL, const GUID& subtype = GUID_NULL);
HRESULT CopyMediaType(AM_MEDIA_TYPE* target, const AM_MEDIA_TYPE* source);      // into memory that holds nothing yet
HRESULT MediaTypeAssign(AM_MEDIA_TYPE* target, const AM_MEDIA_TYPE* source);    // null: resets the target
void FreeMediaType(AM_MEDIA_TYPE* type);                                        // what it owns; the record stays
AM_MEDIA_TYPE* CreateMediaType(const AM_MEDIA_TYPE* source);                    // null when it fails
void DeleteMediaType(AM_MEDIA_TYPE* type);

// A media type that frees what it owns.
class CAMMediaType : public AM_MEDIA_TYPE {
public:
    explicit CAMMediaType(const GUID& major = GUID_NULL, const GUID& subtype = GUID_NULL);
    // With a copy of the block; without one when there is no memory.
    CAMMediaType(const GUID& major, const GUID& subtype, const GUID& format, uint32_t size, const void* block);
    explicit CAMMediaType(const AM_MEDIA_TYPE* source);
    CAMMediaType(const CAMMediaType& other) : CAMMediaType(&other) {}
    ~CAMMediaType() { FreeMediaType(this); }
    CAMMediaType& operator=(const CAMMediaType& other) {
        Set(&other);
        return *this;
    }

    // Empty after a failure.
    HRESULT Set(const AM_MEDIA_TYPE* source);
};

}    // namespace nolvaret
