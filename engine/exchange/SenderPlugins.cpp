/*
 * Keeps plug-ins in the order they were added and passes frames and ends through them. PutFrame
 * and PutEnd fetch one entry at a time through Get, whose copy holds a reference, so a plug-in
 * lives through its call even if it is removed meanwhile.
 */
#include "exchange/SenderPlugins.h"

#include <algorithm>

namespace nolvaret {

std::vector<SenderPlugins::Entry>::iterator SenderPlugins::Find(IZPlugin* plugin) {
    return std::find_if(plugins_.begin(), plugins_.end(), [&](const Entry& entry) { return entry.plugin == plugin; });
}

HRESULT SenderPlugins::Add(IUnknown* object, int64_t userData) {
    ComPtr<IZPlugin> plugin = QueryFor<IZPlugin>(object);
    if (!plugin) return E_NOINTERFACE;
    Hold hold(lock_);
    if (auto found = Find(plugin.Get()); found != plugins_.end())
        found->userData = userData;
    else
        plugins_.push_back({plugin, userData});
    return S_OK;
}

HRESULT SenderPlugins::Remove(IUnknown* object) {
    ComPtr<IZPlugin> plugin = QueryFor<IZPlugin>(object);
    if (!plugin) return E_NOINTERFACE;
    Hold hold(lock_);
    auto found = Find(plugin.Get());
    if (found == plugins_.end()) return Z_E_NO_ENTRY;
    plugins_.erase(found);    // not the last reference: `plugin` holds one
    return S_OK;
}

void SenderPlugins::Clear() {
    // Declared before the hold and so destroyed after it: the plug-ins are released with the lock
    // already free.
    std::vector<Entry> plugins;
    Hold hold(lock_);
    std::swap(plugins, plugins_);
}

SenderPlugins::Entry SenderPlugins::Get(size_t index) {
    Hold hold(lock_);
    // The empty entry marks the end of the list for PutFrame and PutEnd.
    return index < plugins_.size() ? plugins_[index] : Entry{};
}

HRESULT SenderPlugins::PutFrame(IUnknown* owner, ComPtr<IZFFrame_I>* frame) {
    // The size isn't fixed beforehand: a plug-in that is added at the end during the pass still
    // gets this frame.
    for (size_t index = 0;; ++index) {
        Entry entry = Get(index);
        if (!entry.plugin) return S_OK;
        ComPtr<IUnknown> changed;
        HRESULT hr = entry.plugin->OnMediaReceive(entry.userData, owner, frame->Get(), changed.Put());
        if (hr != S_OK) return hr;
        // A plug-in that gives nothing back leaves the frame as it is for the next one.
        if (!changed) continue;
        // If this fails, `*frame` still holds what the earlier plug-ins made of it.
        ComPtr<IZFFrame_I> next = changed.As<IZFFrame_I>();
        if (!next) return E_NOINTERFACE;
        *frame = next;
    }
}

HRESULT SenderPlugins::PutEnd(IUnknown* source, uint32_t flags) {
    for (size_t index = 0;; ++index) {
        Entry entry = Get(index);
        if (!entry.plugin) return S_OK;
        if (HRESULT hr = entry.plugin->OnMediaEnd(entry.userData, source, flags); hr != S_OK) return hr;
    }
}

}    // namespace nolvaret
