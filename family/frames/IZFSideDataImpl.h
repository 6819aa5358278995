// IZFSideData over a store of attachments.
#pragma once
#include <nolvaret/Frames.h>

#include "family/frames/Attachments.h"

namespace nolvaret {
class IZFSideDataImpl;
}
// Leads from an object of ours to its store, so that many attachments go over at once.
template <>
consteval GUID IdOf<nolvaret::IZFSideDataImpl>() {
    return Guid("AC2703B2-ACF0-4A6E-81EF-DCE5BD0811CC");
}

namespace nolvaret {

class IZFSideDataImpl : public IZFSideData {
public:
    HRESULT ZFDataGetByIndex(int32_t index, BSTR* name, int32_t* size, int64_t* value) override;
    HRESULT ZFDataGet(const char16_t* name, int32_t* size, int64_t* value) override;
    HRESULT ZFDataSet(const char16_t* name, int32_t size, int64_t value) override;
    HRESULT ZFObjGetByIndex(int32_t index, BSTR* name, IUnknown** object, int32_t makeLocal) override;
    HRESULT ZFObjGet(const char16_t* name, IUnknown** object, int32_t makeLocal) override;
    HRESULT ZFObjSet(const char16_t* name, IUnknown* object) override;
    HRESULT ZFStrGetByIndex(int32_t index, BSTR* name, BSTR* text) override;
    HRESULT ZFStrGet(const char16_t* name, BSTR* text) override;
    HRESULT ZFStrSet(const char16_t* name, const char16_t* text) override;

    const Attachments& Attached() const { return attachments_; }

protected:
    ~IZFSideDataImpl() = default;

    // A value that isn't kept but worked out when it is asked for. False: there is none of this name.
    virtual bool DataWorkOut(std::u16string_view name, int64_t* value);

    Attachments attachments_;

private:
    bool IsHeldBy(IUnknown* object) const;
};

}    // namespace nolvaret
