// A player object's plug-ins: clients' objects that get its events, frames, ends and flushes.
#pragma once
#include <string_view>

#include "foundation/FrameInterfaces.h"
#include "framework/FilterObject.h"
#include "framework/PluginList.h"
#include "framework/PluginsInterface.h"

namespace nolvaret {

// Any thread may call. A client's close of the object calls PluginsRemove(nullptr).
class IZPluginsImpl : public IZPlugins_I {
public:
    HRESULT PluginsGetCount(int32_t* count) override;
    HRESULT PluginsGetByIndex(int32_t index, IUnknown** plugin, int64_t* userData) override;
    HRESULT PluginsAdd(IUnknown* plugin, int64_t userData) override;
    HRESULT PluginsRemove(IUnknown* plugin) override;
    HRESULT PluginsAddVB6(IUnknown* plugin, int32_t userData) override;
    HRESULT PluginsGetByIndexVB6(int32_t index, IUnknown** plugin, int32_t* userData) override;
    HRESULT PluginsReorder(IUnknown* plugin, int32_t change) override;
    HRESULT PluginsQueryInterface_I(const GUID& id, void** object) override;
    HRESULT PluginsCallInTurn_I(IUnknown* plugin, std::function<void()> work) override;

    // S_FALSE: no plug-in takes events; else the last one's result.
    HRESULT PluginsNotifyEvent(std::string_view channel, std::string_view event, std::string_view param,
                               IUnknown* object);
    // The first failure is returned, and the plug-ins behind that one aren't told.
    HRESULT PluginsMediaEnd(IUnknown* sender, uint32_t flags);
    HRESULT PluginsMediaFlush(IUnknown* sender, uint32_t flags);

    // The optional filter objects for sound and picture, with their options "afilter" and "vfilter". S_FALSE: the frame
    // goes on as it is. `second` gets the frame that shows the other half of the time, if the filter makes two of one.
    HRESULT AudioFilterApply(std::string_view setting, IZFFrame_I* frame, IZFFrame_I** result);
    HRESULT VideoFilterApply(std::string_view setting, IZFFrame_I* frame, IZFFrame_I** first, IZFFrame_I** second);

    // A client is about to set this property. What a filter needs is loaded on that client's thread, and not when
    // frames wait for it.
    void LoadFilter(const char16_t* property, const char16_t* setting);

    // For the pass that hands them each frame.
    PluginList& Plugins() { return plugins_; }

protected:
    virtual IUnknown* Identity() = 0;

private:
    PluginList plugins_;
    FilterObject audioFilter_{CLSID_ZAudioFilter, "afilter"};
    FilterObject videoFilter_{CLSID_ZVideoFilter, "vfilter"};
};

}    // namespace nolvaret
