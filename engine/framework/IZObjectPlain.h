// IZObject for an object that has a name, but no listeners, commands or inner objects. Start, close and state are its
// own.
#pragma once
#include <nolvaret/Interfaces.h>

#include <string>

#include "platform/system/Lock.h"

namespace nolvaret {

class IZObjectPlain : public IZObject {
public:
    HRESULT ObjectNameSet(const char16_t* name) override;
    HRESULT ObjectNameGet(BSTR* name) override;

    HRESULT ObjectCallbackSet(IZCallback*, int64_t) override { return E_NOTIMPL; }
    HRESULT ObjectCallbackSetFunc(PFOnEvent, PFOnFrame, int64_t) override { return E_NOTIMPL; }
    HRESULT ObjectCommandExecute(const char16_t*, const char16_t*, IUnknown*, BSTR*) override { return E_NOTIMPL; }
    HRESULT ObjectVirtualSourceCreate(int32_t, const char16_t*, const char16_t*) override { return E_NOTIMPL; }
    HRESULT ObjectFrameGet(IZFrame**, const char16_t*) override { return E_NOTIMPL; }
    HRESULT ObjectGetInternal(const char16_t*, IUnknown**) override { return E_NOTIMPL; }

private:
    Lock nameLock_;
    std::string name_ GUARDED_BY(nameLock_);
};

}    // namespace nolvaret
