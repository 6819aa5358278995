/*
 * Keeps texts by key in one map under one lock: SaveSettings puts a text in, replacing the one
 * before, and LoadSettings gives out a copy.
 */
#include "family/frames/RuntimeConfig.h"

#include <nolvaret/BStr.h>

#include "foundation/TextTools.h"
#include "platform/system/ComCall.h"

namespace nolvaret {

HRESULT RuntimeConfig::LoadSettings(const char16_t* key, BSTR* list) {
    if (!list) return E_POINTER;
    *list = nullptr;
    return ComCall([&] {
        Hold hold(lock_);
        // Folds the key just as SaveSettings does; a difference would hide saved lists.
        const auto found = lists_.find(FoldCase(ToUtf8(key)));
        if (found == lists_.end()) return S_FALSE;
        *list = BStr(found->second).Detach();
        return S_OK;
    });
}

HRESULT RuntimeConfig::SaveSettings(const char16_t* key, const char16_t* list) {
    if (!key || !*key) return E_INVALIDARG;
    return ComCall([&] {
        Hold hold(lock_);
        lists_[FoldCase(ToUtf8(key))] = ToUtf8(list);
        return S_OK;
    });
}

}    // namespace nolvaret
