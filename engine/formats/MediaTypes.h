// Media types of the filter graph as format records and back. Blocks may come from a file or a foreign filter: one that
// is shorter than its type promises is refused before it is read.
#pragma once
#include <nolvaret/Records.h>

#include "formats/PixelFormats.h"
#include "platform/com/MediaType.h"

namespace nolvaret {

inline constexpr HRESULT FORMAT_E_VIDEO_TYPE = HRESULT(0x80040248);    // a video type that we can't use

// The subtype of a pixel format, also for RGB.
GUID SubtypeFromPixelFormat(eZFCC code);

// The format block as that record; null when the type has another format or no block of that size.
const VIDEOINFOHEADER* GetVideoInfoHeader(const AM_MEDIA_TYPE* type);
const VIDEOINFOHEADER2* GetVideoInfoHeader2(const AM_MEDIA_TYPE* type);
// A copy, since old blocks end before cbSize. What a block doesn't hold is 0; false when it is no sound format.
bool GetWaveFormatEx(const AM_MEDIA_TYPE* type, WAVEFORMATEXTENSIBLE* format);

// ---- Tests: VFW_E_INVALIDMEDIATYPE or VFW_E_INVALIDSUBTYPE for what they refuse ----

bool IsMediaTypeValid(const AM_MEDIA_TYPE* type);    // complete enough for its major type
HRESULT CheckVideoInfoMediaType(const AM_MEDIA_TYPE* type);
HRESULT CheckVideoMediaType(const AM_MEDIA_TYPE* type, bool requireInfo2 = false);
HRESULT CheckWaveFormat(const WAVEFORMATEX* format);
inline constexpr uint16_t kAnyWaveFormat = 0xFFFF;
HRESULT CheckAudioMediaType(const AM_MEDIA_TYPE* type, uint16_t formatTag = kAnyWaveFormat);

// ---- Pictures ----

// The row of the type's pixel format (PixelFormats.h), or -1 when we don't know it or no such picture can exist.
int GetPixelFormatEntry(const AM_MEDIA_TYPE* type, VideoImageInfo* info);

HRESULT GetVideoTargetInfo(const AM_MEDIA_TYPE* type, VideoImageInfo* info);    // the visible part
HRESULT GetVideoImageInfo(const AM_MEDIA_TYPE* type, VideoImageInfo* info);     // also of compressed video
int64_t GetMediaTypeFrameDuration(const AM_MEDIA_TYPE* type);                   // 100 ns; 0: not given

HRESULT BitmapInfoFromFourCC(eZFCC code, int32_t width, int32_t height, BITMAPINFOHEADER* info);
// Whether we can read such a picture. Corrects the size of the image.
bool CheckBitmapInfoHeader(BITMAPINFOHEADER* info);

// ---- Formats ----

// Of a cleared record, the standard format, field order and aspect ratio come out too.
HRESULT VideoPropsFromMediaType(const AM_MEDIA_TYPE* type, Z_VID_PROPS* props);
HRESULT AudioPropsFromMediaType(const AM_MEDIA_TYPE* type, Z_AUD_PROPS* props);

Z_AUD_PROPS AudioPropsFromWaveFormat(const WAVEFORMATEX* format);    // behind it as many bytes as its cbSize says
// PCM, also for floats, and in whole bytes: a caller that must know keeps the Z_AUD_PROPS beside it.
WAVEFORMATEX AudioPropsToWaveFormat(const Z_AUD_PROPS* props);

// ---- New video types. `format` is FORMAT_VideoInfo or FORMAT_VideoInfo2 ----

// A stride of 0 is the width. `allowUnknown`: also pixel formats without a row.
HRESULT CreateVideoMediaType(AM_MEDIA_TYPE* type, eZFCC code, const GUID& format, int32_t width, int32_t height,
                             int32_t stride, bool allowUnknown);

// The same video in another description. Left out: the header that `source` doesn't have, its own pixel format,
// interlace flags and aspect ratio.
struct VideoTypeChange {
    const GUID* format = nullptr;
    eZFCC code = eZFCC_Default;
    int32_t interlaceFlags = -1;
    int32_t aspectX = 0, aspectY = 0;
};
HRESULT BuildVideoMediaType(AM_MEDIA_TYPE* type, const AM_MEDIA_TYPE* source, const VideoTypeChange& change = {});

}    // namespace nolvaret
