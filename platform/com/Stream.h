// Bytes that are read and written in order, and objects that save themselves into them.
#pragma once
#include <nolvaret/BStr.h>
#include <nolvaret/ComPtr.h>

// clang-format off
Z_INTERFACE(IStream,        "0000000C-0000-0000-C000-000000000046")
Z_INTERFACE(IPersist,       "0000010C-0000-0000-C000-000000000046")
Z_INTERFACE(IPersistStream, "00000109-0000-0000-C000-000000000046")
// clang-format on

// Its first three methods: the engine needs no others. The counts and the new position may be null.
struct IStream : IUnknown {
    enum Origin : uint32_t { kStart, kCurrent, kEnd };
    virtual HRESULT Read(void* bytes, uint32_t count, uint32_t* read) = 0;    // fewer at the end
    virtual HRESULT Write(const void* bytes, uint32_t count, uint32_t* written) = 0;
    virtual HRESULT Seek(int64_t move, uint32_t origin, uint64_t* position) = 0;
};

struct IPersist : IUnknown {
    virtual HRESULT GetClassID(GUID* classId) = 0;
};

struct IPersistStream : IPersist {
    virtual HRESULT IsDirty() = 0;
    virtual HRESULT Load(IStream* stream) = 0;
    virtual HRESULT Save(IStream* stream, int32_t clearDirty) = 0;
    virtual HRESULT GetSizeMax(uint64_t* bytes) = 0;
};

namespace nolvaret {

// A text in a stream is the count of its bytes, 32 bits, then its units and a zero one; no text is the count 0. More
// than a gigabyte is E_ACCESSDENIED both ways, and nothing is written then.
HRESULT WriteBstrToStream(BSTR text, IStream* stream);
// E_FAIL for anything else. After a failure the stream stands where it stood.
HRESULT ReadBstrFromStream(BStr* text, IStream* stream);

}    // namespace nolvaret
