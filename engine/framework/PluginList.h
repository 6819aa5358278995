// Plug-ins in their order, and calls into them.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Interfaces.h>

#include <functional>
#include <memory>
#include <vector>

#include "platform/system/Lock.h"

namespace nolvaret {

// Any thread may call. No lock is held while a plug-in runs: it may use the list, also to leave it.
class PluginList {
public:
    using Call = std::function<HRESULT(IZPlugin* plugin, int64_t userData)>;

    int32_t Count() const;
    // E_INVALIDARG for an index out of range.
    HRESULT GetByIndex(int32_t index, IUnknown** plugin, int64_t* userData) const;

    // Tells the plug-in its place and `host`. S_FALSE: it is there already. E_NOINTERFACE: it is none.
    HRESULT Add(IUnknown* plugin, int64_t userData, IUnknown* host);
    // Null removes all. A plug-in that has left gets no more calls, apart from those that say so. Calls that other
    // threads make into it are waited for, 1000 ms at most, unless this is itself called by a plug-in.
    HRESULT Remove(IUnknown* plugin);
    HRESULT Reorder(IUnknown* plugin, int32_t change);

    enum class Order { FirstToLast, LastToFirst };
    enum class OnFailure {
        GoOn,    // the last result is returned
        Stop,    // the failure is returned
    };
    // Calls each plug-in that answers the interface. Whoever leaves during the walk isn't called any more; one whose
    // process has gone leaves by itself. S_FALSE: there was none to call.
    HRESULT Walk(const GUID& interface, Order order, OnFailure onFailure, const Call& call);

private:
    struct Entry;
    using Entries = std::vector<std::shared_ptr<Entry>>;

    std::shared_ptr<const Entries> Get() const;

    mutable Lock lock_;
    std::shared_ptr<const Entries> entries_ GUARDED_BY(lock_) = std::make_shared<Entries>();    // replaced, not changed
};

}    // namespace nolvaret
