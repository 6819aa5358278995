// IPersistStream: the document of IZPersist as a text in a stream.
#pragma once
#include "framework/IZPersistImpl.h"
#include "platform/com/ClassInfo.h"
#include "platform/com/Stream.h"

namespace nolvaret {

// Lists, items and file objects have it, but their QueryInterface doesn't hand it out.
class IPersistStreamImpl : public IZPersistImpl, public IPersistStream {
public:
    HRESULT GetClassID(GUID* classId) override;
    HRESULT IsDirty() override { return S_FALSE; }    // changes aren't tracked
    HRESULT Load(IStream* stream) override;
    HRESULT Save(IStream* stream, int32_t clearDirty) override;
    HRESULT GetSizeMax(uint64_t* bytes) override;

protected:
    virtual CoClass GetCoClass() = 0;
};

}    // namespace nolvaret
