/*
 * Keeps the name as UTF-8 under its own lock. The getter makes a new BSTR for each call, which the
 * caller has to free.
 */
#include "framework/IZObjectPlain.h"

#include <nolvaret/BStr.h>

#include "platform/system/ComCall.h"

namespace nolvaret {

HRESULT IZObjectPlain::ObjectNameSet(const char16_t* name) {
    return ComCall([&] {
        Hold hold(nameLock_);
        name_ = ToUtf8(name);
        return S_OK;
    });
}

HRESULT IZObjectPlain::ObjectNameGet(BSTR* name) {
    if (!name) return E_POINTER;
    return ComCall([&] {
        Hold hold(nameLock_);
        *name = BStr(name_).Detach();
        return S_OK;
    });
}

}    // namespace nolvaret
