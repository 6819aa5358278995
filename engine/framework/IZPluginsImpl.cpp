/*
 * Hands the calls of the plugin interface on to plugins_, and runs frames through an audio and a
 * video filter that stand outside that list. LoadFilter makes a filter early, when its option gets
 * a setting; the two Apply methods fetch it with the setting for each frame. They return S_FALSE,
 * and no frame, when there is no filter or it made nothing.
 */
#include "framework/IZPluginsImpl.h"

#include <nolvaret/Text.h>

#include <utility>

#include "foundation/TextTools.h"
#include "platform/system/ComCall.h"

namespace nolvaret {

HRESULT IZPluginsImpl::PluginsGetCount(int32_t* count) {
    if (!count) return E_POINTER;
    *count = plugins_.Count();
    return S_OK;
}
HRESULT IZPluginsImpl::PluginsGetByIndex(int32_t index, IUnknown** plugin, int64_t* userData) {
    return plugins_.GetByIndex(index, plugin, userData);
}
HRESULT IZPluginsImpl::PluginsAdd(IUnknown* plugin, int64_t userData) {
    return ComCall([&] { return plugins_.Add(plugin, userData, Identity()); });
}
HRESULT IZPluginsImpl::PluginsRemove(IUnknown* plugin) {
    return ComCall([&] { return plugins_.Remove(plugin); });
}
HRESULT IZPluginsImpl::PluginsReorder(IUnknown* plugin, int32_t change) {
    return ComCall([&] { return plugins_.Reorder(plugin, change); });
}
HRESULT IZPluginsImpl::PluginsQueryInterface_I(const GUID& id, void** object) {
    return plugins_.FindInterface(id, object);
}
HRESULT IZPluginsImpl::PluginsCallInTurn_I(IUnknown* plugin, std::function<void()> work) {
    return ComCall([&] { return plugins_.CallInTurn(plugin, std::move(work)); });
}

HRESULT IZPluginsImpl::PluginsAddVB6(IUnknown* plugin, int32_t userData) { return PluginsAdd(plugin, userData); }
HRESULT IZPluginsImpl::PluginsGetByIndexVB6(int32_t index, IUnknown** plugin, int32_t* userData) {
    int64_t full = 0;
    HRESULT hr = PluginsGetByIndex(index, plugin, &full);
    // Only the low 32 bits are kept: 0x100000002 arrives as 2. What PluginsAddVB6 stored comes
    // back unchanged.
    if (SUCCEEDED(hr) && userData) *userData = static_cast<int32_t>(full);
    return hr;
}

HRESULT IZPluginsImpl::PluginsNotifyEvent(std::string_view channel, std::string_view event, std::string_view param,
                                          IUnknown* object) {
    return plugins_.NotifyEvent(channel, event, param, object);
}
HRESULT IZPluginsImpl::PluginsMediaEnd(IUnknown* sender, uint32_t flags) {
    return plugins_.CallEach(
        [&](IZPlugin* plugin, int64_t userData) { return plugin->OnMediaEnd(userData, sender, flags); });
}
HRESULT IZPluginsImpl::PluginsMediaFlush(IUnknown* sender, uint32_t flags) {
    // This work has its own reference to the sender and its own copy of the flags, so it doesn't
    // lean on the arguments of this call.
    return plugins_.CallEachAside([sender = ComPtr<IUnknown>(sender), flags](IZPlugin* plugin, int64_t userData) {
        return plugin->OnMediaFlush(userData, sender.Get(), flags);
    });
}

// ---- Filters ----

void IZPluginsImpl::LoadFilter(const char16_t* property, const char16_t* setting) {
    if (!setting || !*setting) return;
    ComCall([&] {    // a frame tries it again
        const std::string path = ToUtf8(property);
        if (EqualNoCase(path, "object::afilter")) audioFilter_.Load();
        if (EqualNoCase(path, "object::vfilter")) videoFilter_.Load();
        return S_OK;
    });
}

HRESULT IZPluginsImpl::AudioFilterApply(std::string_view setting, IZFFrame_I* frame, IZFFrame_I** result) {
    ComPtr<IZPlugin> filter = audioFilter_.Get(setting);
    ComPtr<IUnknown> made;
    // The filter's result is passed over; only whether it made a frame counts.
    if (filter) ComCall([&] { return filter->OnMediaReceive(0, nullptr, frame, made.Put()); });
    return made ? made->QueryInterface(IID_IZFFrame_I, reinterpret_cast<void**>(result)) : S_FALSE;
}

HRESULT IZPluginsImpl::VideoFilterApply(std::string_view setting, IZFFrame_I* frame, IZFFrame_I** first,
                                        IZFFrame_I** second) {
    ComPtr<IZPlugin> filter = videoFilter_.Get(setting);
    if (!filter) return S_FALSE;
    ComPtr<IUnknown> made, more;    // one frame in, one or two out
    ComCall([&] { return filter->OnMediaReceive(0, nullptr, frame, made.Put()); });
    // The first call brings the input, this one brings none and only collects a second frame. The
    // order matters.
    ComCall([&] { return filter->OnMediaReceive(0, nullptr, nullptr, more.Put()); });
    auto one = QueryFor<IZFFrame_I>(made.Get()), two = QueryFor<IZFFrame_I>(more.Get());
    if (!made) return S_FALSE;
    if (!one) return E_NOINTERFACE;

    // Time and rate are the input's, whatever the filter wrote there.
    Z_TIME time{};
    Z_AV_PROPS input{}, props{};
    frame->FrameTimeGet(&time);
    frame->FrameAVPropsGet(&input);
    one->FrameAVPropsGet(&props);
    // Two frames share the time of one, so 25 per second become 50. The other properties stay as
    // the filter set them.
    props.vidProps.dblRate = input.vidProps.dblRate * (two ? 2 : 1);
    one->FrameAVPropsSet(&props);
    if (two) {
        Z_TIME half = time;
        // A frame from 0 to 400000 gives 0 to 200000 and then 200000 to 400000. In reverse the
        // first one out has 200000 to 400000, and the second 0 to 200000.
        const int64_t middle = (time.rtStartTime + time.rtEndTime) / 2;
        const bool isReverse = time.eFFlags & eZFF_Reverse;    // begins with its end
        (isReverse ? time.rtStartTime : time.rtEndTime) = middle;
        (isReverse ? half.rtEndTime : half.rtStartTime) = middle;
        // A break stays with the first half alone, and the mark of the last frame with the second,
        // which was copied before that is cleared.
        half.eFFlags &= ~eZFF_Break;
        time.eFFlags &= ~eZFF_Last;    // or the file would end before its second half
        two->FrameTimeSet(&half);
        two->FrameAVPropsSet(&props);
        *second = two.Detach();
    }
    // Only now, as the split above may have changed the time. With a single frame `second` isn't
    // written.
    one->FrameTimeSet(&time);
    *first = one.Detach();
    return S_OK;
}

}    // namespace nolvaret
