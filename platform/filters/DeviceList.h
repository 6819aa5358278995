// The filters of this process by name. Any thread may call.
#pragma once
#include <initializer_list>
#include <string>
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

}    // namespace nolvaret
