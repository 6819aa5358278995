/*
 * Turns the entries of preference lists into filter objects. Fill reads two filter categories into
 * a map from friendly names to display names; ParseFilterSpec then makes a filter from a class id,
 * a display name or, through that map, a friendly name. Collecting the names creates no filter, so
 * a broken one does no harm until it is asked for.
 */
#include "graph/FilterCatalogue.h"

#include "platform/com/Registration.h"
#include "platform/com/Variant.h"
#include "platform/filters/BaseFilter.h"
#include "platform/filters/DeviceList.h"
#include "platform/filters/Enumerator.h"

namespace nolvaret {

namespace {

// Its filters win over others of their names.
constexpr GUID kPreferredCategory = Guid("1D0D0809-3513-244F-4B3D-2A0A1D131B17");

// One broken filter must not keep the next entry of its list from being tried.
template <class Body>
HRESULT Guarded(Body body) {
    try {
        return body();
    } catch (...) {
        return E_UNEXPECTED;
    }
}

}    // namespace

HRESULT GetFriendlyName(IMoniker* entry, std::string* name) {
    ComPtr<IPropertyBag> values;
    if (HRESULT hr = entry->BindToStorage(IID_IPropertyBag, values.PutVoid()); FAILED(hr)) return hr;
    Variant value;
    // Asks the property bag for the value as a string.
    value.vt = VT_BSTR;
    if (HRESULT hr = values->Read(u"FriendlyName", &value, nullptr); FAILED(hr)) return hr;
    *name = ToUtf8(value.bstrVal);
    return S_OK;
}

HRESULT GetAllFilters(const GUID& category, std::vector<FilterNames>* filters) {
    filters->clear();
    ComPtr<ICreateDevEnum> devices;
    HRESULT hr = CoCreateInstance(CLSID_SystemDeviceEnum, nullptr, 0, IID_ICreateDevEnum, devices.PutVoid());
    if (FAILED(hr)) return hr;
    ComPtr<IEnumMoniker> enumerator;
    // S_FALSE stands for an empty category and comes without an enumerator, so it must not get as
    // far as ReadAll.
    if (hr = devices->CreateClassEnumerator(category, enumerator.Put()); hr != S_OK) return FAILED(hr) ? hr : S_OK;
    std::vector<ComPtr<IMoniker>> entries;
    if (hr = ReadAll(*enumerator, entries); FAILED(hr)) return hr;
    for (const ComPtr<IMoniker>& entry : entries) {
        std::string friendly;
        char16_t* display = nullptr;
        // The display name is asked for last, so that a string allocated for it goes on to
        // TakeTaskText.
        if (GetFriendlyName(entry.Get(), &friendly) == S_OK && entry->GetDisplayName(&display) == S_OK)
            filters->push_back({friendly, TakeTaskText(display)});
    }
    return S_OK;
}

HRESULT GetFilter(std::string_view displayName, ComPtr<IBaseFilter>* filter) {
    ComPtr<IMoniker> entry;
    if (HRESULT hr = MonikerFromDisplayName(displayName, &entry); FAILED(hr)) return hr;
    return Guarded([&] { return entry->BindToObject(IID_IBaseFilter, filter->PutVoid()); });
}

HRESULT FilterCatalogue::Add(const GUID& category) {
    std::vector<FilterNames> filters;
    const HRESULT hr = GetAllFilters(category, &filters);
    // emplace keeps the first entry of a name, whatever its case, so the category that Fill adds
    // first wins.
    for (const FilterNames& names : filters) displayNames_.emplace(names.friendly, names.display);
    return hr;
}

HRESULT FilterCatalogue::Fill() {
    Add(kPreferredCategory);    // optional
    return Add(CLSID_LegacyAmFilterCategory);
}

HRESULT FilterCatalogue::ParseFilterSpec(std::string_view entry, ComPtr<IBaseFilter>* filter, std::string* name) const {
    HRESULT hr = Z_E_NO_ENTRY;
    if (const std::optional<GUID> classId = ClassIdFromText(entry))
        hr = Guarded([&] { return CoCreateInstance(*classId, nullptr, 0, IID_IBaseFilter, filter->PutVoid()); });
    else if (entry.starts_with('@'))
        hr = GetFilter(entry, filter);
    // The role stays in front here: "splitter" with the entry "@x" becomes "splitter - @x". A
    // friendly name replaces the role instead.
    if (SUCCEEDED(hr)) {
        name->append(" - ").append(entry);
        return S_OK;
    }
    // An entry that failed as a class id or a display name is still looked up as a friendly name.
    // When that finds nothing, Z_E_NO_ENTRY replaces the earlier error.
    const auto listed = displayNames_.find(entry);
    if (listed == displayNames_.end()) return Z_E_NO_ENTRY;
    if (hr = GetFilter(listed->second, filter); FAILED(hr)) return hr;
    *name = entry;
    return S_OK;
}

}    // namespace nolvaret
