/*
 * Answers requests for named data, objects and texts out of one store of attachments. The index
 * calls walk through what is kept, while the calls by name may also give values that are worked
 * out. For objects, an empty or null name means the store as a whole: getting hands out a
 * snapshot, setting merges another object's attachments or removes all. Before an object is
 * attached or merged, a search makes sure that no ring of references arises.
 */
#include "family/frames/IZFSideDataImpl.h"

#include <nolvaret/BStr.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include "platform/com/Object.h"

namespace nolvaret {
namespace {

// All attachments of an object at one moment, to be handed to another.
class Snapshot final : public ComObject<Snapshot, IZFSideDataImpl> {
public:
    using Exposes = Interfaces<IZFSideData, IZFSideDataImpl>;
    // The store here starts empty, so everything is missing and comes over. Entries that the
    // source gets later don't show up.
    explicit Snapshot(const Attachments& from) { attachments_.TakeMissing(from); }
};

std::u16string_view Name(const char16_t* name) { return name ? name : u""; }

void Clear(BSTR* text) {
    if (text) *text = nullptr;
}

// The string is the caller's to free. A null pointer means that the caller doesn't want it.
void GiveOut(std::u16string_view text, BSTR* out) {
    if (out) *out = BStr(text).Detach();
}

// A size below 0 stands for a missing entry. The lookups above this rely on it: they don't pass on
// the store's own result, and size and value are written in either case.
HRESULT GiveOut(const Attachments::Data& data, int32_t* size, int64_t* value) {
    if (size) *size = data.size;
    if (value) *value = data.value;
    return data.size < 0 ? Z_E_NOT_FOUND : S_OK;
}

}    // namespace

// Asked before the store, so a kept entry of the same name is hidden from ZFDataGet. The index
// calls don't list it.
bool IZFSideDataImpl::DataWorkOut(std::u16string_view name, int64_t* value) {
    if (name != u"_process_pid_") return false;
    *value = getpid();
    return true;
}

HRESULT IZFSideDataImpl::ZFDataGetByIndex(int32_t index, BSTR* name, int32_t* size, int64_t* value) {
    Clear(name);
    return ComCall([&] {
        std::u16string found;
        Attachments::Data data;
        if (SUCCEEDED(attachments_.DataGetAt(index, &found, &data))) GiveOut(found, name);
        return GiveOut(data, size, value);
    });
}

HRESULT IZFSideDataImpl::ZFDataGet(const char16_t* name, int32_t* size, int64_t* value) {
    return ComCall([&] {
        Attachments::Data data;
        // Size 0 marks the value as the data itself, not an address.
        if (DataWorkOut(Name(name), &data.value))
            data.size = 0;
        else
            attachments_.DataGet(Name(name), &data);
        return GiveOut(data, size, value);
    });
}

HRESULT IZFSideDataImpl::ZFDataSet(const char16_t* name, int32_t size, int64_t value) {
    return ComCall([&] { return attachments_.DataSet(Name(name), {size, value}); });
}

// The outputs are cleared first, so that a failed call leaves nulls and no stale pointers.
HRESULT IZFSideDataImpl::ZFObjGetByIndex(int32_t index, BSTR* name, IUnknown** object, int32_t) {
    Clear(name);
    if (object) *object = nullptr;
    return ComCall([&] {
        std::u16string found;
        ComPtr<IUnknown> attached;
        if (HRESULT hr = attachments_.ObjectGetAt(index, &found, &attached); FAILED(hr)) return hr;
        GiveOut(found, name);
        if (object) *object = attached.Detach();
        return S_OK;
    });
}

HRESULT IZFSideDataImpl::ZFObjGet(const char16_t* name, IUnknown** object, int32_t) {
    if (!object) return E_POINTER;
    *object = nullptr;
    return ComCall([&] {
        if (!Name(name).empty()) {
            ComPtr<IUnknown> attached;
            HRESULT hr = attachments_.ObjectGet(name, &attached);
            *object = attached.Detach();
            return hr;
        }
        const Attachments::Counts counts = attachments_.Count();
        // An object without attachments answers that there is nothing, not with an empty snapshot.
        if (counts.data + counts.objects + counts.texts == 0) return Z_E_NOT_FOUND;
        *object = static_cast<IZFSideData*>(MakeObject<Snapshot>(attachments_).Detach());
        return S_OK;
    });
}

// Whether this is the object, or is attached to it, also through others. Attached here, it would keep itself alive.
bool IZFSideDataImpl::IsHeldBy(IUnknown* object) const {
    // The list grows while it is walked, so it is read by index, and each holder is copied out
    // because push_back may move the elements. If A holds B and B holds C, attaching A to C
    // searches A, B, C and finds C itself.
    std::vector<ComPtr<IZFSideDataImpl>> holders{QueryFor<IZFSideDataImpl>(object)};
    for (size_t i = 0; i < holders.size(); ++i) {
        const ComPtr<IZFSideDataImpl> holder = holders[i];
        // Objects that don't answer IZFSideDataImpl end up as a null entry; nothing is searched
        // behind them.
        if (!holder) continue;
        if (holder == this) return true;
        ComPtr<IUnknown> attached;
        for (int at = 0; SUCCEEDED(holder->attachments_.ObjectGetAt(at, nullptr, &attached)); ++at) {
            const auto next = QueryFor<IZFSideDataImpl>(attached.Get());
            // Each holder is entered once, so the search ends even if several objects share an
            // attachment.
            if (std::ranges::find(holders, next) == holders.end()) holders.push_back(next);
        }
    }
    return false;
}

HRESULT IZFSideDataImpl::ZFObjSet(const char16_t* name, IUnknown* object) {
    return ComCall([&] {
        if (!Name(name).empty()) return IsHeldBy(object) ? E_INVALIDARG : attachments_.ObjectSet(name, object);
        if (!object) {
            // An empty name with no object empties the store.
            attachments_.RemoveAll();
            return S_OK;
        }
        auto from = QueryFor<IZFSideDataImpl>(object);
        if (!from) return E_NOINTERFACE;
        // Merging an object into itself is let through, though the search would find it at once.
        // Another one that holds this object is refused: its attachments could bring this object
        // into its own store.
        if (from != this && IsHeldBy(object)) return E_INVALIDARG;
        attachments_.TakeMissing(from->Attached());
        return S_OK;
    });
}

HRESULT IZFSideDataImpl::ZFStrGetByIndex(int32_t index, BSTR* name, BSTR* text) {
    Clear(name);
    Clear(text);
    return ComCall([&] {
        std::u16string foundName, foundText;
        if (HRESULT hr = attachments_.TextGetAt(index, &foundName, &foundText); FAILED(hr)) return hr;
        GiveOut(foundName, name);
        GiveOut(foundText, text);
        return S_OK;
    });
}

HRESULT IZFSideDataImpl::ZFStrGet(const char16_t* name, BSTR* text) {
    // Here the text is required, unlike in ZFStrGetByIndex, where either output may be null.
    if (!text) return E_POINTER;
    *text = nullptr;
    return ComCall([&] {
        std::u16string found;
        HRESULT hr = attachments_.TextGet(Name(name), &found);
        if (SUCCEEDED(hr)) GiveOut(found, text);
        return hr;
    });
}

HRESULT IZFSideDataImpl::ZFStrSet(const char16_t* name, const char16_t* text) {
    return ComCall([&] { return attachments_.TextSet(Name(name), text); });
}

}    // namespace nolvaret
