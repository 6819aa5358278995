/*
 * Keeps the process-wide table of filters and presents its entries as monikers. RegisterFilters
 * fills the table; the enumerator, FindEntry and FilterClasses read a copy made by Entries, so
 * they create objects and call other code without the table's lock. A moniker can be reached by
 * listing a category or from its display name, and the second way also finds virtual devices in
 * the user's settings, which the listing leaves out.
 */
#include "platform/filters/DeviceList.h"

#include <algorithm>

#include "platform/com/ClassTable.h"
#include "platform/com/Registration.h"
#include "platform/filters/BaseFilter.h"
#include "platform/filters/CCoPropertyBag.h"
#include "platform/filters/Enumerator.h"
#include "platform/system/Settings.h"

namespace nolvaret {

namespace {

constexpr std::string_view kDisplayPrefix = "@device:sw:";

struct Table {
    Lock lock;
    std::vector<FilterEntry> entries GUARDED_BY(lock);
};

Table& TheTable() {
    static Table& table = *new Table;    // threads may still ask while the process ends
    return table;
}

std::vector<FilterEntry> Entries() {
    Table& table = TheTable();
    Hold hold(table.lock);
    return table.entries;
}

// Holds its own copy of the entry, so a later RegisterFilters doesn't change it. The name comes
// separately because the display name repeats what the caller asked for, which for a virtual
// device is its key and may differ from the friendly name.
class Moniker final : public ComObject<Moniker, IMoniker> {
public:
    using Exposes = Interfaces<IMoniker>;

    Moniker(FilterEntry entry, std::string_view name)
        : entry_(std::move(entry)), displayName_(DeviceDisplayName(entry_.category, name)) {}

    HRESULT GetDisplayName(char16_t** name) override { return GiveTaskText(displayName_, name); }
    HRESULT BindToObject(const GUID& id, void** filter) override {
        return CoCreateInstance(entry_.classId, nullptr, 0, id, filter);
    }
    // Each call fills a new bag, so what a caller writes into it doesn't reach the entry or other
    // callers.
    HRESULT BindToStorage(const GUID& id, void** values) override {
        return ComCall([&] {
            const ComPtr<CCoPropertyBag> bag = MakeObject<CCoPropertyBag>();
            const Variant name{BStr(entry_.friendlyName)};
            if (HRESULT hr = bag->Write(u"FriendlyName", &name); FAILED(hr)) return hr;
            return bag->QueryInterface(id, values);
        });
    }

private:
    const FilterEntry entry_;
    const std::string displayName_;
};

class DeviceEnumerator final : public ComObject<DeviceEnumerator, ICreateDevEnum> {
public:
    using Exposes = Interfaces<ICreateDevEnum>;

    // A category without entries gives S_FALSE and a null enumerator, so callers must not take
    // SUCCEEDED as proof of an object.
    HRESULT CreateClassEnumerator(const GUID& category, IEnumMoniker** entries) override {
        if (!entries) return E_POINTER;
        *entries = nullptr;
        return ComCall([&] {
            std::vector<ComPtr<IMoniker>> monikers;
            for (const FilterEntry& entry : Entries())
                if (entry.category == category) monikers.push_back(MakeObject<Moniker>(entry, entry.friendlyName));
            return monikers.empty() ? S_FALSE : CComDSEnum<IEnumMoniker>::Create(entries, std::move(monikers));
        });
    }
};

// The table is searched first, so a registered filter hides a virtual device of the same name. A
// device without a readable "CLSID" counts as missing.
std::optional<FilterEntry> FindEntry(const GUID& category, std::string_view name) {
    for (const FilterEntry& entry : Entries())
        if (entry.category == category && EqualNoCase(entry.friendlyName, name)) return entry;
    const auto device = Settings::OfUser().Read(VirtualDevicesKey(category) + '\\' + std::string(name));
    const std::optional<GUID> classId = ClassIdFromText(SettingText(*device, "CLSID"));
    if (!classId) return std::nullopt;
    return FilterEntry{SettingText(*device, "FriendlyName"), *classId, FilterRole::Other, category};
}

}    // namespace

void RegisterFilters(std::initializer_list<FilterEntry> entries) {
    Table& table = TheTable();
    Hold hold(table.lock);
    for (const FilterEntry& entry : entries) {
        // The replacement goes to the end of the list, which also moves its class back in the
        // order that FilterClasses gives. One hold covers both steps, so no reader finds the name
        // missing in between.
        std::erase_if(table.entries, [&](const FilterEntry& old) {
            return old.category == entry.category && EqualNoCase(old.friendlyName, entry.friendlyName);
        });
        table.entries.push_back(entry);
    }
}

// Without the search in `classes`, a class registered under two names would be tried twice when a
// graph looks for a filter.
std::vector<GUID> FilterClasses(FilterRole role) {
    std::vector<GUID> classes;
    for (const FilterEntry& entry : Entries())
        if (entry.role == role && std::find(classes.begin(), classes.end(), entry.classId) == classes.end())
            classes.push_back(entry.classId);
    return classes;
}

HRESULT CreateDeviceEnumerator(IUnknown* outer, const GUID& id, void** object) {
    return CreateObject<DeviceEnumerator>(outer, id, object);
}

std::string DeviceDisplayName(const GUID& category, std::string_view name) {
    return std::string(kDisplayPrefix) + ToText(category) + '\\' + std::string(name);
}

HRESULT MonikerFromDisplayName(std::string_view displayName, ComPtr<IMoniker>* moniker) {
    // The first backslash ends the category, so the name may contain more of them: "Cam\1" stays
    // whole.
    const size_t slash = displayName.find('\\');
    if (slash == displayName.npos || !EqualNoCase(displayName.substr(0, kDisplayPrefix.size()), kDisplayPrefix))
        return E_FAIL;
    // The matched prefix has no backslash, so the slash lies behind its 11 characters and the
    // second substr can't start past the end.
    const std::optional<GUID> category = ClassIdFromText(displayName.substr(0, slash).substr(kDisplayPrefix.size()));
    if (!category) return E_FAIL;
    const std::string_view name = displayName.substr(slash + 1);
    const std::optional<FilterEntry> entry = FindEntry(*category, name);
    if (!entry) return Z_E_NO_ENTRY;
    *moniker = MakeObject<Moniker>(*entry, name);
    return S_OK;
}

std::string VirtualDevicesKey(const GUID& category) {
    return std::string(kClassesRoot) + "CLSID\\" + ToText(category) + "\\Instance";
}

}    // namespace nolvaret
