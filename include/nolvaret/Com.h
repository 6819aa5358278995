// The COM basis: identifiers, the platform's own interfaces, and what the module exports.
#pragma once
#include <cstddef>
#include <cstdint>

#include <nolvaret/Results.h>

using BSTR = char16_t*;    // its length in bytes stands in the 4 bytes before it

// The fields fill 4 + 2 + 2 + 8 = 16 bytes without padding, and the comparison covers all of them.
struct GUID {
    uint32_t Data1;
    uint16_t Data2, Data3;
    uint8_t Data4[8];
    friend constexpr bool operator==(const GUID&, const GUID&) = default;
};

// Reads the 36 characters of an id, without braces, while compiling; the 37th is the closing zero.
// A literal of another length doesn't compile, but the digits themselves aren't checked.
consteval GUID Guid(const char (&text)[37]) {
    auto hex = [&](int at, int digits) {
        uint64_t value = 0;
        // Letters lie above '9', and | 32 makes them small: 'C' becomes 'c', which gives 12, so
        // "C0" is 12 * 16 + 0 = 192.
        for (; digits > 0; --digits, ++at)
            value = value * 16 + uint64_t(text[at] <= '9' ? text[at] - '0' : (text[at] | 32) - 'a' + 10);
        return value;
    };
    // The groups begin at 0, 9, 14, 19 and 24, with dashes between them.
    GUID id{uint32_t(hex(0, 8)), uint16_t(hex(9, 4)), uint16_t(hex(14, 4)), {}};
    // The first two bytes stand at 19 and 21. From the third on, one more is added for the dash at
    // 23: i = 2 reads at 24, i = 7 at 34.
    for (int i = 0; i < 8; ++i) id.Data4[i] = uint8_t(hex(i < 2 ? 19 + 2 * i : 20 + 2 * i, 2));
    return id;
}

// IdOf<IZFile>() is IID_IZFile: what ComPtr::As and interface lists look up. Also for a client's own interfaces.
template <class Interface>
consteval GUID IdOf() = delete;
// Use it at global scope, where IdOf is declared, and before the first IdOf of that interface.
// Without it the deleted template above stops the build.
#define Z_INTERFACE(Interface, id)                    \
    struct Interface;                                 \
    inline constexpr GUID IID_##Interface = Guid(id); \
    template <>                                       \
    consteval GUID IdOf<Interface>() { return IID_##Interface; }

// Each interface begins with these three slots. There is no virtual destructor, since that would
// take up slots too; an object ends through Release.
struct IUnknown {
    virtual HRESULT QueryInterface(const GUID& id, void** object) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;
};
struct IClassFactory : IUnknown {
    virtual HRESULT CreateInstance(IUnknown* outer, const GUID& id, void** object) = 0;
    virtual HRESULT LockServer(int32_t lock) = 0;
};

// Event sinks are called through IDispatch.
struct IDispatch;
struct ITypeInfo;
struct EXCEPINFO;
// The kind in vt says which member of the union below holds the value.
inline constexpr uint16_t VT_EMPTY = 0, VT_BSTR = 8, VT_DISPATCH = 9, VT_UNKNOWN = 13;
struct VARIANT {
    uint16_t vt, wReserved1, wReserved2, wReserved3;
    union {
        int32_t lVal;
        int64_t llVal;
        double dblVal;
        BSTR bstrVal;
        IUnknown* punkVal;
        IDispatch* pdispVal;
        // Two pointers make the union 16 bytes long, and so the whole 24, though no single value
        // needs more than 8.
        void* record[2];
    };
};
// With the four arguments of an event, the channel is rgvarg[3] and the object rgvarg[0].
struct DISPPARAMS {
    VARIANT* rgvarg;    // last argument first
    int32_t* rgdispidNamedArgs;
    uint32_t cArgs, cNamedArgs;
};
struct IDispatch : IUnknown {
    virtual HRESULT GetTypeInfoCount(uint32_t* count) = 0;
    virtual HRESULT GetTypeInfo(uint32_t index, uint32_t locale, ITypeInfo** info) = 0;
    virtual HRESULT GetIDsOfNames(const GUID& none, char16_t** names, uint32_t count, uint32_t locale, int32_t* ids) = 0;
    virtual HRESULT Invoke(int32_t dispId, const GUID& none, uint32_t locale, uint16_t flags, DISPPARAMS* arguments,
                           VARIANT* result, EXCEPINFO* exception, uint32_t* badArgument) = 0;
};

// Named ahead because the enumerator below hands out points before their interface is defined.
struct IConnectionPoint;
struct CONNECTDATA {
    IUnknown* pUnk;
    uint32_t dwCookie;
};
struct IEnumConnectionPoints : IUnknown {
    virtual HRESULT Next(uint32_t count, IConnectionPoint** points, uint32_t* fetched) = 0;
    virtual HRESULT Skip(uint32_t count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IEnumConnectionPoints** copy) = 0;
};
struct IEnumConnections : IUnknown {
    virtual HRESULT Next(uint32_t count, CONNECTDATA* connections, uint32_t* fetched) = 0;
    virtual HRESULT Skip(uint32_t count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IEnumConnections** copy) = 0;
};
struct IConnectionPointContainer : IUnknown {
    virtual HRESULT EnumConnectionPoints(IEnumConnectionPoints** points) = 0;
    virtual HRESULT FindConnectionPoint(const GUID& id, IConnectionPoint** point) = 0;
};
struct IConnectionPoint : IUnknown {
    virtual HRESULT GetConnectionInterface(GUID* id) = 0;
    virtual HRESULT GetConnectionPointContainer(IConnectionPointContainer** container) = 0;
    // The cookie is what Unadvise later needs to end this connection.
    virtual HRESULT Advise(IUnknown* sink, uint32_t* cookie) = 0;
    virtual HRESULT Unadvise(uint32_t cookie) = 0;
    virtual HRESULT EnumConnections(IEnumConnections** connections) = 0;
};

// Both sides of a call must agree on these sizes. They hold with pointers of 8 bytes, so a 32-bit
// build stops here.
static_assert(sizeof(GUID) == 16 && sizeof(VARIANT) == 24 && sizeof(DISPPARAMS) == 24);

// These are COM's own published ids and must stay as they are.
Z_INTERFACE(IUnknown,                  "00000000-0000-0000-C000-000000000046")
Z_INTERFACE(IClassFactory,             "00000001-0000-0000-C000-000000000046")
Z_INTERFACE(IDispatch,                 "00020400-0000-0000-C000-000000000046")
Z_INTERFACE(IConnectionPointContainer, "B196B284-BAB4-101A-B69C-00AA00341D07")
Z_INTERFACE(IConnectionPoint,          "B196B286-BAB4-101A-B69C-00AA00341D07")
Z_INTERFACE(IEnumConnectionPoints,     "B196B285-BAB4-101A-B69C-00AA00341D07")
Z_INTERFACE(IEnumConnections,          "B196B287-BAB4-101A-B69C-00AA00341D07")

#pragma GCC visibility push(default)
extern "C" {
// What ZPlaylist.so exports.
HRESULT DllGetClassObject(const GUID& classId, const GUID& id, void** object);
HRESULT DllCanUnloadNow();
HRESULT DllRegisterServer();
HRESULT DllUnregisterServer();

// The module also exports what a client and a plug-in need of the platform.
BSTR SysAllocString(const char16_t* text);
// The length counts characters, not bytes: 3 characters take 6 bytes. Zeros inside the text are
// kept, while SysAllocString stops at the first.
BSTR SysAllocStringLen(const char16_t* text, uint32_t length);    // without a text: zeros
// BStr::View also passes null and relies on getting 0 for it.
uint32_t SysStringLen(BSTR text);
// An empty BStr passes null here, so null must be accepted.
void SysFreeString(BSTR text);
HRESULT CoCreateInstance(const GUID& classId, IUnknown* outer, uint32_t context, const GUID& id,
                         void** object);    // context is not used
}
#pragma GCC visibility pop
