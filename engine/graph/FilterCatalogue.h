// The filters of the device list by their friendly names, as preference lists name them.
#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "platform/com/Object.h"
#include "platform/filters/GraphInterfaces.h"
#include "platform/system/NoCase.h"

namespace nolvaret {

struct FilterNames {
    std::string friendly, display;
};
// An empty category is an empty list. Entries whose names can't be read are left out.
HRESULT GetAllFilters(const GUID& category, std::vector<FilterNames>* filters);
HRESULT GetFriendlyName(IMoniker* entry, std::string* name);
HRESULT GetFilter(std::string_view displayName, ComPtr<IBaseFilter>* filter);

// Filled by one thread; then any may ask.
class FilterCatalogue {
public:
    HRESULT Fill();

    // A new filter for one entry of a preference list: a class id in braces, a display name or a friendly name, in any
    // case. `name` comes as the filter's role and leaves as its name in a graph. Z_E_NO_ENTRY: no such filter.
    HRESULT ParseFilterSpec(std::string_view entry, ComPtr<IBaseFilter>* filter, std::string* name) const;

private:
    HRESULT Add(const GUID& category);

    std::map<std::string, std::string, LessNoCase> displayNames_;
};

}    // namespace nolvaret
