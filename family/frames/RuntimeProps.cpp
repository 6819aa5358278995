/*
 * Keeps names and texts in one sorted map; the methods that touch it hold the same lock. Names are
 * stored as UTF-8, texts as UTF-16, and callers get strings of their own. The list is flat, so a
 * count or an index works only at the root, meaning a null or empty node. The calls for
 * descriptions and options empty what outputs they have and answer S_FALSE.
 */
#include "family/frames/RuntimeProps.h"

#include <nolvaret/BStr.h>

#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

// Null pointers are skipped, so a caller may pass null for what it doesn't want.
template <class... Texts>
void Clear(Texts... texts) {
    ((texts ? void(*texts = nullptr) : void()), ...);
}

bool IsRoot(const char16_t* node) { return !node || !*node; }

}    // namespace

HRESULT RuntimeProps::PropsSet(const char16_t* name, const char16_t* value) {
    if (IsRoot(name)) return E_INVALIDARG;
    return ComCall([&] {
        Hold hold(lock_);
        // A null value is stored as an empty text and doesn't remove the name, which PropsGet
        // still finds.
        texts_[ToUtf8(name)] = value ? value : u"";
        return S_OK;
    });
}

HRESULT RuntimeProps::PropsGet(const char16_t* name, BSTR* value) {
    if (!value) return E_POINTER;
    *value = nullptr;
    return ComCall([&] {
        Hold hold(lock_);
        auto found = texts_.find(ToUtf8(name));
        if (found == texts_.end()) return S_FALSE;
        *value = BStr(found->second).Detach();
        return S_OK;
    });
}

HRESULT RuntimeProps::PropsGetCount(const char16_t* node, int32_t* count) {
    if (!count) return E_POINTER;
    Hold hold(lock_);
    *count = IsRoot(node) ? int32_t(texts_.size()) : 0;
    return S_OK;
}

HRESULT RuntimeProps::PropsGetByIndex(const char16_t* node, int32_t index, BSTR* name, BSTR* value, int32_t* isNode) {
    Clear(name, value);
    if (isNode) *isNode = 0;
    return ComCall([&] {
        Hold hold(lock_);
        if (!IsRoot(node) || index < 0 || size_t(index) >= texts_.size()) return Z_E_INDEX;
        // The index counts in the map's order, so a name set or removed between two calls can
        // shift those behind it.
        auto found = std::next(texts_.begin(), index);
        if (name) *name = BStr(std::string_view(found->first)).Detach();
        if (value) *value = BStr(found->second).Detach();
        return S_OK;
    });
}

HRESULT RuntimeProps::PropsRemove(const char16_t* name) {
    return ComCall([&] {
        Hold hold(lock_);
        return texts_.erase(ToUtf8(name)) ? S_OK : S_FALSE;
    });
}

HRESULT RuntimeProps::PropsInfoGet(const char16_t*, eZInfoType, BSTR* info) {
    Clear(info);
    return S_FALSE;
}

HRESULT RuntimeProps::PropsOptionGetCount(const char16_t*, int32_t* count) {
    if (count) *count = 0;
    return S_FALSE;
}

HRESULT RuntimeProps::PropsOptionGetByIndex(const char16_t*, int32_t, BSTR* value, BSTR* help) {
    Clear(value, help);
    return S_FALSE;
}

HRESULT RuntimeProps::PropsOptionSetByIndex(const char16_t*, int32_t) { return S_FALSE; }

HRESULT RuntimeProps::PropsOptionGet(const char16_t*, int32_t* index, BSTR* value, BSTR* help) {
    Clear(value, help);
    if (index) *index = -1;
    return S_FALSE;
}

}    // namespace nolvaret
