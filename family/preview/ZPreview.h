// Shows a player's frames on a screen. For now it only keeps its options: it answers no IZPacker_I, so no player sends
// it frames.
#pragma once
#include <mutex>
#include <string>

#include "framework/IZPropsImpl.h"
#include "platform/com/Object.h"

namespace nolvaret {

class ZPreview final : public ComObject<ZPreview, IZPropsImpl, IZObject> {
public:
    using Exposes = Interfaces<IZObject, IZProps>;

    HRESULT ObjectNameSet(const char16_t* name) override;
    HRESULT ObjectNameGet(BSTR* name) override;
    HRESULT ObjectStart(IUnknown*) override { return E_NOTIMPL; }
    HRESULT ObjectClose() override { return S_OK; }
    HRESULT ObjectStateGet(eZState* state) override;
    HRESULT ObjectCallbackSet(IZCallback*, int64_t) override { return E_NOTIMPL; }
    HRESULT ObjectCallbackSetFunc(PFOnEvent, PFOnFrame, int64_t) override { return E_NOTIMPL; }
    HRESULT ObjectCommandExecute(const char16_t*, const char16_t*, IUnknown*, BSTR*) override { return E_NOTIMPL; }
    HRESULT ObjectVirtualSourceCreate(int32_t, const char16_t*, const char16_t*) override { return E_NOTIMPL; }
    HRESULT ObjectFrameGet(IZFrame**, const char16_t*) override { return E_NOTIMPL; }
    HRESULT ObjectGetInternal(const char16_t*, IUnknown**) override { return E_NOTIMPL; }

private:
    std::mutex nameLock_;
    std::u16string name_;
};

}    // namespace nolvaret
