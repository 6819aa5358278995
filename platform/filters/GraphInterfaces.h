// What the builder of a graph calls: the manager, and the device list with its entries.
#pragma once
#include "platform/filters/FilterInterfaces.h"

namespace nolvaret {
class Event;
}

// clang-format off
Z_INTERFACE(IGraphBuilder,  "56A868A9-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IMediaControl,  "56A868B1-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IMediaEventEx,  "56A868C0-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(ICreateDevEnum, "29840822-5B84-11D0-BD3B-00A0C911CE86")
Z_INTERFACE(IMoniker,       "0000000F-0000-0000-C000-000000000046")
Z_INTERFACE(IEnumMoniker,   "00000102-0000-0000-C000-000000000046")
Z_INTERFACE(IPropertyBag,   "55272A00-42CB-11CE-8135-00AA004BB851")
Z_INTERFACE(IErrorLog,      "3127CA40-446E-11CE-8135-00AA004BB851")

inline constexpr GUID CLSID_FilterGraph         = Guid("E436EBB3-524F-11CE-9F53-0020AF0BA770");
inline constexpr GUID CLSID_FilterGraphNoThread = Guid("E436EBB8-524F-11CE-9F53-0020AF0BA770");    // the same
inline constexpr GUID CLSID_SystemDeviceEnum    = Guid("62BE5D10-60EB-11D0-BD3B-00A0C911CE86");
inline constexpr GUID CLSID_AsyncReader         = Guid("E436EBB5-524F-11CE-9F53-0020AF0BA770");    // the file source
inline constexpr GUID CLSID_VideoRenderer       = Guid("70E102B0-5556-11CE-97C0-00AA0055595A");
inline constexpr GUID CLSID_AudioRenderer       = Guid("E30629D1-27E5-11CE-875D-00608CB78066");
inline constexpr GUID CLSID_WMAsfReader         = Guid("187463A0-5BB7-11D3-ACBE-0080C75E246E");    // the splitter too
inline constexpr GUID CLSID_ACMWrapper          = Guid("6A08CF80-0E18-11CF-A24D-0020AFD79767");

// Categories of the device list.
inline constexpr GUID CLSID_LegacyAmFilterCategory   = Guid("083863F1-70DE-11D0-BD40-00A0C911CE86");    // all filters
inline constexpr GUID CLSID_AudioInputDeviceCategory = Guid("33D9A762-90C8-11D0-BD43-00A0C911CE86");
inline constexpr GUID CLSID_VideoInputDeviceCategory = Guid("860BB310-5D01-11D0-BD3B-00A0C911CE86");
// clang-format on

// A call that fails leaves the graph as it was.
struct IGraphBuilder : IFilterGraph {
    virtual HRESULT Connect(IPin* output, IPin* input) = 0;    // directly, else through one decoder
    virtual HRESULT Render(IPin* output) = 0;                  // Connect to a new renderer
    virtual HRESULT RenderFile(const char16_t* path) = 0;      // a splitter, and Render for each of its pins
};

struct IMediaControl : IUnknown {
    virtual HRESULT Run() = 0;
    virtual HRESULT Pause() = 0;
    virtual HRESULT Stop() = 0;
    virtual HRESULT GetState(uint32_t timeoutMs, FILTER_STATE* state) = 0;
};

struct IMediaEventEx : IUnknown {
    virtual HRESULT GetEventHandle(nolvaret::Event** event) = 0;    // set while events wait; lives as long as the graph
    virtual HRESULT GetEvent(int32_t* code, intptr_t* first, intptr_t* second,
                             uint32_t timeoutMs) = 0;    // E_ABORT: none
    virtual HRESULT FreeEventParams(int32_t code, intptr_t first, intptr_t second) = 0;
};

// An entry of the device list.
struct IMoniker : IUnknown {
    virtual HRESULT GetDisplayName(char16_t** name) = 0;                 // for CoTaskMemFree
    virtual HRESULT BindToObject(const GUID& id, void** filter) = 0;     // a new filter
    virtual HRESULT BindToStorage(const GUID& id, void** values) = 0;    // an IPropertyBag with "FriendlyName"
};
struct IEnumMoniker : IEnumOf<IEnumMoniker, IMoniker> {};

struct ICreateDevEnum : IUnknown {
    // S_FALSE and no enumerator for an empty category.
    virtual HRESULT CreateClassEnumerator(const GUID& category, IEnumMoniker** entries) = 0;
};

struct IErrorLog : IUnknown {
    virtual HRESULT AddError(const char16_t* name, EXCEPINFO* error) = 0;
};

struct IPropertyBag : IUnknown {
    virtual HRESULT Read(const char16_t* name, VARIANT* value, IErrorLog* log) = 0;    // as value->vt, unless empty
    virtual HRESULT Write(const char16_t* name, const VARIANT* value) = 0;
};
