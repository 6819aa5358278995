// The plug-ins that see a sender's frames before its channels do.
#pragma once
#include <nolvaret/ComPtr.h>

#include <vector>

#include "foundation/FrameInterfaces.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Plug-ins run with no lock held and may add and remove plug-ins themselves.
class SenderPlugins {
public:
    HRESULT Add(IUnknown* plugin, int64_t userData);    // one that is there gets the new user data
    HRESULT Remove(IUnknown* plugin);
    void Clear();

    // Each in its order; the next ones get the frame that one gave back. Anything but S_OK ends it.
    HRESULT PutFrame(IUnknown* owner, ComPtr<IZFFrame_I>* frame);
    HRESULT PutEnd(IUnknown* source, uint32_t flags);

private:
    struct Entry {
        ComPtr<IZPlugin> plugin;
        int64_t userData = 0;
    };
    Entry Get(size_t index);
    std::vector<Entry>::iterator Find(IZPlugin* plugin) REQUIRES(lock_);

    Lock lock_;
    std::vector<Entry> plugins_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
