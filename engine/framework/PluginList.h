// Plug-ins in their order, and calls into them.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Interfaces.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "platform/system/Lock.h"

namespace nolvaret {

class PluginEntry;

// Any thread may call. No lock is held while a plug-in runs: it may use the list, leave it, or throw. Who has left
// isn't called any more, also by a walk that began before.
class PluginList {
public:
    int32_t Count() const { return static_cast<int32_t>(Get()->size()); }
    // E_INVALIDARG for an index out of range.
    HRESULT GetByIndex(int32_t index, IUnknown** plugin, int64_t* userData) const;
    // The first plug-in that answers.
    HRESULT FindInterface(const GUID& id, void** object) const;

    // Tells the plug-in its place and `host`. S_FALSE: it is there already. E_NOINTERFACE: it is none.
    HRESULT Add(IUnknown* plugin, int64_t userData, IUnknown* host);
    // Takes it out, or all of them for null, and tells it so. That waits for calls that other threads make into it, but
    // not when a plug-in calls this, nor for one that lasts 1000 ms: then the last such call tells it when it returns.
    // What it does then has as much time.
    HRESULT Remove(IUnknown* plugin);
    // Takes them all out, and tells them nothing: they are in the new list.
    std::shared_ptr<PluginList> TakeAll();
    std::shared_ptr<PluginList> Copy() const;    // they are in both
    // Moves it by that many places, up to either end.
    HRESULT Reorder(IUnknown* plugin, int32_t change);

    // A thread of the pool does `work`, which calls this plug-in and owns all that it touches, behind the earlier ones.
    // For a plug-in that answers at once it is done when this returns. One that hangs holds up its first caller for the
    // longest turn, and the next ones not at all; one that needs a lock of its caller holds up none.
    HRESULT CallInTurn(IUnknown* plugin, std::function<void()> work);
    inline static std::atomic<std::chrono::milliseconds> longestTurn{std::chrono::milliseconds(100)};    // but in tests

    // Tells those that take events. The last one's result, S_FALSE when there is none.
    HRESULT NotifyEvent(std::string_view channel, std::string_view event, std::string_view param, IUnknown* object);

    using Call = std::function<HRESULT(IZPlugin* plugin, int64_t userData)>;
    // Calls each in its order. The first failure ends that, and is returned as E_FAIL.
    HRESULT CallEach(const Call& call);
    // The same for a thread that may hold locks, which has this done, and gets the result of one that answers at once.
    // Of the calls that come before a plug-in has returned it gets the last one. `call` owns all that it touches.
    HRESULT CallEachAside(const Call& call);
    inline static std::atomic<std::chrono::milliseconds> longestAnswer{
        std::chrono::milliseconds(10)};    // but in tests
    // For a delivering thread: what is told aside comes before the next frame. It doesn't wait for a call that lasts
    // 1000 ms. False: `giveUp` was true.
    bool AwaitCallsAside(const std::function<bool()>& giveUp);
    // For a frame: calls those that want frames, the last one first. A failure holds up none of the others. One whose
    // process has ended leaves.
    void CallProcessors(const Call& call);

private:
    using Plugins = std::vector<std::shared_ptr<PluginEntry>>;

    std::shared_ptr<const Plugins> Get() const;
    // Changes a copy, which takes the list's place. The result of `change`.
    HRESULT Change(const std::function<HRESULT(Plugins&)>& change);

    mutable Lock lock_;
    std::shared_ptr<const Plugins> plugins_ GUARDED_BY(lock_) = std::make_shared<Plugins>();
};

}    // namespace nolvaret
