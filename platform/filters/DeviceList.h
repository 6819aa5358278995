// The filters of this process by name. Any thread may call.
#pragma once
#include <nolvaret/ComPtr.h>

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "platform/filters/GraphInterfaces.h"

namespace nolvaret {

// What the manager may use a filter for when it builds by itself.
enum class FilterRole { Other, Splitter, Decoder, Renderer };

struct FilterEntry {
    std::string friendlyName;
    GUID classId;    // of the class table
    FilterRole role;
    GUID category = CLSID_LegacyAmFilterCategory;
};

// Adds to the list. A class may have several names; an entry replaces an older one of its category and name.
void RegisterFilters(std::initializer_list<FilterEntry> entries);

// The classes with that role, in the order of the list, each once.
std::vector<GUID> FilterClasses(FilterRole role);

// The class CLSID_SystemDeviceEnum.
HRESULT CreateDeviceEnumerator(IUnknown* outer, const GUID& id, void** object);

// "@device:sw:{category}\name"
std::string DeviceDisplayName(const GUID& category, std::string_view name);

// The entry with that display name, in any case: of the list, else a virtual device of the user's settings. E_FAIL for
// a text that is no display name, Z_E_NO_ENTRY when there is no such entry.
HRESULT MonikerFromDisplayName(std::string_view displayName, ComPtr<IMoniker>* moniker);

// The settings key below which each virtual device of a category has its own, with the values "CLSID" and
// "FriendlyName".
std::string VirtualDevicesKey(const GUID& category);

}    // namespace nolvaret
