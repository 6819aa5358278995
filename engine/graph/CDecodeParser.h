// The table of file types: how each is recognised, which reader opens it, and which filters decode it there.
#pragma once
#include <string>
#include <string_view>

#include "foundation/RWSynchro.h"
#include "graph/FilterCatalogue.h"
#include "proptree/Node.h"

namespace nolvaret {

// One for the process. Any thread may call.
class CDecodeParser {
public:
    // Never destroyed: threads of the module may still look something up while the process ends.
    static CDecodeParser& Get();

    // Fills the table: the filters of the device list, the built-in types, then what the user stored below the object's
    // settings key. Every file object calls it; S_FALSE once all that is there. It stays empty after a failure.
    HRESULT InitDecoderDefaults(std::string_view settingsKey);

    // The type of a file or URL: its node in the table, named "MP4" or so. Empty for one that no type claims.
    XMLParse::XMLNodePtr ParseOpenTarget(std::string_view target) const;

    // The node "m-decode", whose children are the types.
    XMLParse::XMLNodePtr Root() const;

    // See FilterCatalogue.
    HRESULT ParseFilterSpec(std::string_view entry, ComPtr<IBaseFilter>* filter, std::string* name) const;

private:
    mutable CRWSynchroLiteRW lock_;
    FilterCatalogue filters_ GUARDED_BY(lock_);
    XMLParse::XMLNodePtr root_ GUARDED_BY(lock_);    // empty until the table is filled
    bool hasStoredTypes_ GUARDED_BY(lock_) = false;
};

}    // namespace nolvaret
