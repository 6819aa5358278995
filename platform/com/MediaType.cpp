/*
 * Copies, resets and frees media types along with the format block and the pUnk reference that
 * they own. CopyMediaType fills an unused record, MediaTypeAssign finishes such a copy before it
 * frees the target's old contents, and CAMMediaType ties both to an object's lifetime. Blocks made
 * here come from CoTaskMemAlloc, which is malloc, so they must be freed with CoTaskMemFree.
 */
#include "platform/com/MediaType.h"

#include <cstdlib>
#include <cstring>

namespace nolvaret {
namespace {

// A copy of the block that a type says it has.
HRESULT CopyBlockOf(const AM_MEDIA_TYPE& type, uint8_t** block) {
    *block = nullptr;
    // A pointer without a size, or a size without a pointer, is refused rather than read.
    if ((type.pbFormat != nullptr) != (type.cbFormat != 0)) return E_UNEXPECTED;
    if (!type.pbFormat) return S_OK;
    *block = CopyFormatBlock(type.cbFormat, type.pbFormat);
    return *block ? S_OK : E_OUTOFMEMORY;
}

constexpr AM_MEDIA_TYPE EmptyType(const GUID& major, const GUID& subtype) {
    AM_MEDIA_TYPE type{};
    type.majortype = major;
    type.subtype = subtype;
    type.bFixedSizeSamples = 1;
    type.lSampleSize = 1;
    return type;
}

}    // namespace

void* CoTaskMemAlloc(size_t size) { return std::malloc(size); }
void CoTaskMemFree(void* block) { std::free(block); }

uint8_t* CopyFormatBlock(uint32_t size, const void* source) {
    if (size == 0) return nullptr;
    auto* block = static_cast<uint8_t*>(CoTaskMemAlloc(size));
    if (!block) return nullptr;
    if (source)
        std::memcpy(block, source, size);
    else
        std::memset(block, 0, size);
    return block;
}

void ResetMediaType(AM_MEDIA_TYPE* type, const GUID& major, const GUID& subtype) {
    if (!type) return;
    AM_MEDIA_TYPE fresh = EmptyType(major, subtype);    // the ids may be the type's own
    FreeMediaType(type);
    *type = fresh;
}

HRESULT CopyMediaType(AM_MEDIA_TYPE* target, const AM_MEDIA_TYPE* source) {
    if (!target || !source) return E_INVALIDARG;
    uint8_t* block;
    // The block is copied before the target is written, so a failure leaves the target untouched.
    if (HRESULT hr = CopyBlockOf(*source, &block); FAILED(hr)) return hr;
    *target = *source;
    // The record now holds the source's pointer; keeping it would have both types free one block.
    target->pbFormat = block;
    if (target->pUnk) target->pUnk->AddRef();
    return S_OK;
}

HRESULT MediaTypeAssign(AM_MEDIA_TYPE* target, const AM_MEDIA_TYPE* source) {
    if (!target) return E_INVALIDARG;
    if (!source) {
        ResetMediaType(target);
        return S_OK;
    }
    if (target == source) return S_OK;
    // Needs no initial values, as CopyMediaType writes the record without reading it. It has no
    // destructor either, so the assignment below hands over what it owns.
    AM_MEDIA_TYPE copy;
    if (HRESULT hr = CopyMediaType(&copy, source); FAILED(hr)) return hr;
    FreeMediaType(target);
    *target = copy;
    return S_OK;
}

void FreeMediaType(AM_MEDIA_TYPE* type) {
    if (!type) return;
    CoTaskMemFree(type->pbFormat);
    type->pbFormat = nullptr;
    type->cbFormat = 0;
    // Cleared before Release, so code that runs during the release finds the type already empty.
    IUnknown* object = type->pUnk;
    type->pUnk = nullptr;
    if (object) object->Release();
}

AM_MEDIA_TYPE* CreateMediaType(const AM_MEDIA_TYPE* source) {
    if (!source) return nullptr;
    auto* type = static_cast<AM_MEDIA_TYPE*>(CoTaskMemAlloc(sizeof(AM_MEDIA_TYPE)));
    if (type && SUCCEEDED(CopyMediaType(type, source))) return type;
    // Here the allocation or the copy failed; a failed copy owns nothing, so only the record
    // itself goes back.
    CoTaskMemFree(type);
    return nullptr;
}

void DeleteMediaType(AM_MEDIA_TYPE* type) {
    FreeMediaType(type);
    CoTaskMemFree(type);
}

CAMMediaType::CAMMediaType(const GUID& major, const GUID& subtype) : AM_MEDIA_TYPE(EmptyType(major, subtype)) {}

CAMMediaType::CAMMediaType(const GUID& major, const GUID& subtype, const GUID& format, uint32_t size, const void* block)
    : CAMMediaType(major, subtype) {
    pbFormat = CopyFormatBlock(size, block);
    if (pbFormat) cbFormat = size;
    // The format id is set with a block, or when none was asked for. A size of 18 without memory
    // leaves pbFormat null, cbFormat 0 and formattype GUID_NULL.
    if (pbFormat || (size == 0 && !block)) formattype = format;
}

// The record must be empty before Set, which frees what it finds there.
CAMMediaType::CAMMediaType(const AM_MEDIA_TYPE* source) : CAMMediaType() { Set(source); }

HRESULT CAMMediaType::Set(const AM_MEDIA_TYPE* source) {
    HRESULT hr = MediaTypeAssign(this, source);
    // MediaTypeAssign keeps the old contents when it fails. They are dropped here, since operator=
    // ignores the result and would otherwise pass the old type off as the new one.
    if (FAILED(hr)) ResetMediaType(this);
    return hr;
}

}    // namespace nolvaret
