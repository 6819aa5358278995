#include "graph/GuidNames.h"

#include <algorithm>
#include <array>
#include <bit>

#include "foundation/PixelFormatText.h"
#include "foundation/TextTools.h"
#include "platform/com/Registration.h"
#include "platform/filters/GraphInterfaces.h"

namespace nolvaret {

namespace {

struct NamedGuid {
    GUID id;
    std::string_view name;
};

constexpr GUID Code(const char (&text)[5]) {
    return SubtypeFromCode(static_cast<uint32_t>(text[0] | text[1] << 8 | text[2] << 16 | text[3] << 24));
}

constexpr std::array<uint8_t, sizeof(GUID)> BytesOf(const NamedGuid& entry) {
    return std::bit_cast<std::array<uint8_t, sizeof(GUID)>>(entry.id);
}
constexpr bool Precedes(const NamedGuid& a, const NamedGuid& b) { return BytesOf(a) < BytesOf(b); }

constexpr auto kNames = [] {
    auto names = std::to_array<NamedGuid>({
        {GUID_NULL, "GUID_NULL"},
        {CLSID_FilterGraph, "Filter Graph"},
        {CLSID_AsyncReader, "Async Reader"},
        {CLSID_ACMWrapper, "ACM wrapper"},
        {CLSID_VideoRenderer, "Video Renderer"},
        {CLSID_AudioRenderer, "Audio Render"},
        {CLSID_WMAsfReader, "Asf Reader"},
        {CLSID_LegacyAmFilterCategory, "DirectShow Filters category"},
        {CLSID_AudioInputDeviceCategory, "Audio Input Device Category"},
        {CLSID_VideoInputDeviceCategory, "Video Input Device Category"},
        {IID_IAMFilterMiscFlags, "IAMFilterMiscFlags"},
        {IID_IAMStreamConfig, "IAMStreamConfig"},
        {IID_IBaseFilter, "IBaseFilter"},
        {IID_IBasicAudio, "IBasicAudio"},
        {IID_IBasicVideo, "IBasicVideo"},
        {IID_IConnectionPointContainer, "IConnectionPointContainer"},
        {IID_IDispatch, "IDispatch"},
        {IID_IEnumFilters, "IEnumFilters"},
        {IID_IEnumMediaTypes, "IEnumMediaTypes"},
        {IID_IEnumPins, "IEnumPins"},
        {IID_IFileSourceFilter, "IFileSourceFilter"},
        {IID_IFilterGraph, "IFilterGraph"},
        {IID_IGraphBuilder, "IGraphBuilder"},
        {IID_IKsPropertySet, "IKsPropertySet"},
        {IID_IMediaControl, "IMediaControl"},
        {IID_IMediaEventEx, "IMediaEventEx"},
        {IID_IMediaFilter, "IMediaFilter"},
        {IID_IMediaSample, "IMediaSample"},
        {IID_IMediaSample2, "IMediaSample2"},
        {IID_IMediaSeeking, "IMediaSeeking"},
        {IID_IMemAllocator, "IMemAllocator"},
        {IID_IMemInputPin, "IMemInputPin"},
        {IID_IPin, "IPin"},
        {IID_IQualityControl, "IQualityControl"},
        {IID_IReferenceClock, "IReferenceClock"},
        {MEDIATYPE_Video, "MEDIATYPE_Video"},
        {MEDIATYPE_Audio, "MEDIATYPE_Audio"},
        {MEDIATYPE_Stream, "MEDIATYPE_Stream"},
        {MEDIATYPE_Interleaved, "MEDIATYPE_Interleaved"},
        {MEDIATYPE_Midi, "MEDIATYPE_Midi"},
        {MEDIATYPE_ScriptCommand, "MEDIATYPE_ScriptCommand"},
        {MEDIATYPE_Text, "MEDIATYPE_Text"},
        {MEDIASUBTYPE_PCM, "MEDIASUBTYPE_PCM"},
        {Guid("E436EB7B-524F-11CE-9F53-0020AF0BA770"), "MEDIASUBTYPE_RGB565"},
        {Guid("E436EB7C-524F-11CE-9F53-0020AF0BA770"), "MEDIASUBTYPE_RGB555"},
        {Guid("E436EB7D-524F-11CE-9F53-0020AF0BA770"), "MEDIASUBTYPE_RGB24"},
        {Guid("E436EB7E-524F-11CE-9F53-0020AF0BA770"), "MEDIASUBTYPE_RGB32"},
        {Guid("773C9AC0-3274-11D0-B724-00AA006C1A01"), "MEDIASUBTYPE_ARGB32"},
        {Code("YUY2"), "MEDIASUBTYPE_YUY2"},
        {Code("YVYU"), "MEDIASUBTYPE_YVYU"},
        {Code("UYVY"), "MEDIASUBTYPE_UYVY"},
        {Code("YV12"), "MEDIASUBTYPE_YV12"},
        {Code("I420"), "MEDIASUBTYPE_I420"},
        {Code("IYU2"), "MEDIASUBTYPE_IYU2"},
        {Code("H264"), "MEDIASUBTYPE_H264"},
        {FORMAT_VideoInfo, "FORMAT_VideoInfo"},
        {FORMAT_VideoInfo2, "FORMAT_VideoInfo2"},
        {FORMAT_WaveFormatEx, "FORMAT_WaveFormatEx"},
        {FORMAT_MPEGVideo, "FORMAT_MPEGVideo"},
        {FORMAT_MPEG2Video, "FORMAT_MPEG2Video"},
        {FORMAT_None, "FORMAT_None"},
        {TIME_FORMAT_MEDIA_TIME, "TIME_FORMAT_MEDIA_TIME"},
        {AMPROPSETID_Pin, "AMPROPSETID_Pin"},
        {PIN_CATEGORY_CAPTURE, "PIN_CATEGORY_CAPTURE"},
    });
    std::sort(names.begin(), names.end(), Precedes);
    return names;
}();

constexpr uint32_t kMp3Tag = 0x55;

}    // namespace

std::string_view GuidToName(const GUID& id) {
    const auto found = std::lower_bound(kNames.begin(), kNames.end(), NamedGuid{id, {}}, Precedes);
    return found != kNames.end() && found->id == id ? found->name : std::string_view();
}

std::string GuidToText(const GUID& id) {
    if (const std::string_view name = GuidToName(id); !name.empty()) return std::string(name);
    if (id != SubtypeFromCode(id.Data1)) return ToText(id);
    if (id.Data1 < 0xFFFF) return FormatText("TAG_0x%X%s", id.Data1, id.Data1 == kMp3Tag ? "(MP3)" : "");
    const std::string code = FourCCToText(id.Data1);
    return code.empty() ? ToText(id) : "FCC_" + code;
}

}    // namespace nolvaret
