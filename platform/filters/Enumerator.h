// The one enumerator for pins, media types, filters and entries of the device list.
#pragma once
#include <algorithm>
#include <functional>
#include <vector>

#include "platform/com/Object.h"
#include "platform/filters/FilterInterfaces.h"
#include "platform/system/Lock.h"

namespace nolvaret {

inline void FreeItem(IUnknown* object) { object->Release(); }
inline void FreeItem(AM_MEDIA_TYPE* type) { DeleteMediaType(type); }

// Walks a list that may change meanwhile: it asks for each item when its turn has come. Any thread may call.
template <class Interface>
class CComDSEnum final : public ComObject<CComDSEnum<Interface>, Interface> {
public:
    using Exposes = Interfaces<Interface>;
    using Item = typename Interface::Item;
    // Gives an item that the caller then owns; S_FALSE past the end. It keeps the list alive, and runs under the
    // enumerator's lock.
    using Accessor = std::function<HRESULT(uint32_t index, Item** item)>;

    static HRESULT Create(Interface** result, Accessor getAt, uint32_t position = 0) {
        if (!result) return E_POINTER;
        *result = new (std::nothrow) CComDSEnum(std::move(getAt), position);
        return *result ? S_OK : E_OUTOFMEMORY;
    }

    // Over a list of objects that doesn't change.
    static HRESULT Create(Interface** result, std::vector<ComPtr<Item>> objects) {
        return Create(result, Accessor([objects = std::move(objects)](uint32_t index, Item** item) {
                          if (index >= objects.size()) return S_FALSE;
                          *item = ComPtr<Item>(objects[index]).Detach();
                          return S_OK;
                      }));
    }

    HRESULT Next(uint32_t count, Item** items, uint32_t* fetched) override {
        if (!items) return E_POINTER;
        if (!fetched && count > 1) return E_INVALIDARG;
        if (fetched) *fetched = 0;
        Hold hold(lock_);
        uint32_t got = 0;
        HRESULT hr = outOfSync_ ? VFW_E_ENUM_OUT_OF_SYNC : S_OK;
        while (hr == S_OK && got < count) {
            hr = GetAt(position_ + got, &items[got]);
            if (hr == S_OK) ++got;
        }
        if (FAILED(hr)) {
            while (got > 0) FreeItem(std::exchange(items[--got], nullptr));
            return hr;
        }
        position_ += got;
        if (fetched) *fetched = got;
        return got == count ? S_OK : S_FALSE;
    }

    HRESULT Skip(uint32_t count) override {
        Hold hold(lock_);
        const HRESULT hr = Probe(position_ + std::max(count, 1u) - 1);
        if (SUCCEEDED(hr)) position_ += count;
        return hr;
    }

    HRESULT Reset() override {
        Hold hold(lock_);
        position_ = 0;
        outOfSync_ = false;
        return S_OK;
    }

    HRESULT Clone(Interface** copy) override {
        Hold hold(lock_);
        const uint32_t position = position_;
        if (HRESULT hr = Probe(position); FAILED(hr)) return hr;
        return ComCall([&] { return Create(copy, getAt_, position); });
    }

private:
    CComDSEnum(Accessor getAt, uint32_t position) : getAt_(std::move(getAt)), position_(position) {}

    HRESULT GetAt(uint32_t index, Item** item) REQUIRES(lock_) {
        const HRESULT hr = ComCall([&] { return getAt_(index, item); });
        if (hr == VFW_E_ENUM_OUT_OF_SYNC) outOfSync_ = true;
        return hr;
    }

    HRESULT Probe(uint32_t index) REQUIRES(lock_) {
        if (outOfSync_) return VFW_E_ENUM_OUT_OF_SYNC;
        Item* item = nullptr;
        const HRESULT hr = GetAt(index, &item);
        if (hr == S_OK) FreeItem(item);
        return hr;
    }

    const Accessor getAt_;
    Lock lock_;
    uint32_t position_ GUARDED_BY(lock_);
    bool outOfSync_ GUARDED_BY(lock_) = false;    // until Reset
};

// Everything that an enumerator lists, as ComPtr or CAMMediaType. A list that changes under the walk is walked again,
// 16 times at most. `all` is empty after a failure.
template <class Interface, class Owner>
HRESULT ReadAll(Interface& enumerator, std::vector<Owner>& all) {
    constexpr int kMaxWalks = 16;
    HRESULT hr = VFW_E_ENUM_OUT_OF_SYNC;
    for (int walk = 0; walk < kMaxWalks && hr == VFW_E_ENUM_OUT_OF_SYNC; ++walk) {
        all.clear();
        hr = enumerator.Reset();
        while (hr == S_OK) {
            typename Interface::Item* item = nullptr;
            hr = ComCall([&] { return enumerator.Next(1, &item, nullptr); });
            if (hr == S_OK && !item) hr = E_FAIL;
            if (hr != S_OK) break;
            all.emplace_back(item);
            FreeItem(item);
        }
    }
    if (hr == S_FALSE) return S_OK;
    all.clear();
    return FAILED(hr) ? hr : E_FAIL;
}

}    // namespace nolvaret
