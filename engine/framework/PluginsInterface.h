#pragma once
#include <nolvaret/Interfaces.h>

#include <functional>

Z_INTERFACE(IZPlugins_I, "5F366195-473F-4AD5-A5C2-428FE0C8E03E")    // not IID_IZPlugin

struct IZPlugins_I : IZPlugins {
    virtual HRESULT PluginsQueryInterface_I(const GUID& id, void** object) = 0;    // the first plug-in that answers
    virtual HRESULT PluginsCallInTurn_I(IUnknown* plugin, std::function<void()> work) = 0;    // see PluginList
};
