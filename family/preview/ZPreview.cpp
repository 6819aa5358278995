#include "family/preview/ZPreview.h"

#include <nolvaret/BStr.h>

namespace nolvaret {

HRESULT ZPreview::ObjectNameSet(const char16_t* name) {
    return ComCall([&] {
        std::lock_guard hold(nameLock_);
        name_ = name ? name : u"";
        return S_OK;
    });
}

HRESULT ZPreview::ObjectNameGet(BSTR* name) {
    if (!name) return E_POINTER;
    std::lock_guard hold(nameLock_);
    *name = BStr(std::u16string_view(name_)).Detach();
    return S_OK;
}

HRESULT ZPreview::ObjectStateGet(eZState* state) {
    if (!state) return E_POINTER;
    *state = eZS_Closed;
    return S_OK;
}

}    // namespace nolvaret
