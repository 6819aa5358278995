/*
 * Carries the object's XML document through a stream as one string, made anew for each Save and
 * GetSizeMax.
 */
#include "framework/IPersistStreamImpl.h"

namespace nolvaret {

HRESULT IPersistStreamImpl::GetClassID(GUID* classId) {
    if (!classId) return E_POINTER;
    *classId = GetCoClass().id;
    return S_OK;
}

HRESULT IPersistStreamImpl::Load(IStream* stream) {
    if (!stream) return E_POINTER;
    BStr text;
    if (HRESULT hr = ReadBstrFromStream(&text, stream); FAILED(hr)) return hr;
    // An empty text ends as E_INVALIDARG there.
    return PersistLoad(nullptr, text, nullptr);
}

HRESULT IPersistStreamImpl::Save(IStream* stream, int32_t) {
    if (!stream) return E_POINTER;
    BStr text;
    // PersistSaveToString can fail and still fill the text; nothing is written to the stream then.
    if (HRESULT hr = PersistSaveToString(nullptr, text.Put(), nullptr); FAILED(hr)) return hr;
    return WriteBstrToStream(text.Get(), stream);
}

HRESULT IPersistStreamImpl::GetSizeMax(uint64_t* bytes) {
    if (!bytes) return E_POINTER;
    BStr text;
    if (HRESULT hr = PersistSaveToString(nullptr, text.Put(), nullptr); FAILED(hr)) return hr;
    *bytes = text.View().size() * sizeof(char16_t) + 16;
    return S_OK;
}

}    // namespace nolvaret
