// What every frame pays for listeners and plug-ins, and how long a client waits for an event or a property.
#include <benchmark/benchmark.h>
#include <nolvaret/BStr.h>
#include <nolvaret/Frames.h>

#include <condition_variable>
#include <functional>
#include <mutex>

#include "framework/CProxyIZEvents_VB2.h"
#include "framework/IZPluginsImpl.h"
#include "framework/IZPropsImpl.h"

namespace nolvaret {
namespace {

// Times what a playing object does for those around it: firing a frame event with no callback set,
// calling its plug-ins, sending an event to a client and reading properties. One class plays that
// object, with property tree, plug-in list and event source; the other is both plug-in and client.
// In the event test the client counts events under a lock, and the benchmark thread sleeps until
// the count has reached the number fired.
class Player final : public ComObject<Player, IZPropsImpl, IZPluginsImpl> {
public:
    using Exposes = Interfaces<IZProps, IZPlugins>;
    Player() {
        // Sixty options under one node give the property tests something to search; PropertyRead
        // asks for option40.
        for (int i = 0; i < 60; ++i) Tree().Set("object::option" + std::to_string(i), i);
        events.ClearStop();
    }
    IUnknown* Identity() override { return ComObject::Identity(); }
    CProxyIZEvents_VB2 events{static_cast<IZProps*>(this)};

private:
    // Ends the event thread before the members it works with are destroyed.
    void FinalRelease() override { events.StopEventThread(); }
};

class Client final : public ComObject<Client, IZPlugin, IZFProcess, IZCallback> {
public:
    using Exposes = Interfaces<IZPlugin, IZFProcess, IZCallback>;
    HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown*, IUnknown**) override { return S_OK; }
    HRESULT OnMediaEnd(int64_t, IUnknown*, uint32_t) override { return S_OK; }
    HRESULT OnMediaFlush(int64_t, IUnknown*, uint32_t) override { return S_OK; }
    HRESULT OnEvent(int64_t, const char16_t*, const char16_t*, const char16_t*, IUnknown*) override {
        std::lock_guard hold(lock_);
        ++events_;
        // One notification is enough, since the benchmark thread is the only one that waits.
        changed_.notify_one();
        return S_OK;
    }
    HRESULT OnFrame(int64_t, const char16_t*, IUnknown*) override { return S_OK; }
    void WaitFor(int64_t events) {
        std::unique_lock hold(lock_);
        // The condition is checked before sleeping, so an event that arrived earlier isn't missed.
        changed_.wait(hold, [&] { return events_ >= events; });
    }

private:
    std::mutex lock_;
    std::condition_variable changed_;
    int64_t events_ = 0;
};

void FrameWithoutListeners(benchmark::State& state) {
    auto player = MakeObject<Player>();
    for (auto _ : state) player->events.FireFrame("channel", nullptr, false, true);
}
BENCHMARK(FrameWithoutListeners);

void FrameThroughPlugins(benchmark::State& state) {
    auto player = MakeObject<Player>();
    // The reference from MakeObject ends with this statement, so keeping the plug-in alive is up
    // to the list.
    for (int i = 0; i < state.range(0); ++i) player->PluginsAdd(static_cast<IZPlugin*>(MakeObject<Client>().Get()), i);
    for (auto _ : state)
        player->Plugins().CallProcessors([&](IZPlugin* plugin, int64_t userData) {
            return plugin->OnMediaReceive(userData, nullptr, nullptr, nullptr);
        });
}
BENCHMARK(FrameThroughPlugins)->Arg(0)->Arg(1)->Arg(8);

void EventToTheClientAndBack(benchmark::State& state) {
    auto player = MakeObject<Player>();
    auto client = MakeObject<Client>();
    player->events.CallbackSet(client.Get(), 0);
    int64_t count = 0;
    for (auto _ : state) {
        player->events.FireEvent("channel", "event", "param", nullptr, false);
        // Waiting here keeps one event under way at a time, so the result is the delay of a round
        // trip and not the throughput.
        client->WaitFor(++count);
    }
}
// Real time, because the waiting thread sleeps and uses little processor time.
BENCHMARK(EventToTheClientAndBack)->UseRealTime();

void PropertyRead(benchmark::State& state) {
    auto player = MakeObject<Player>();
    for (auto _ : state) {
        BStr value;
        player->PropsGet(u"object::option40", value.Put());
    }
}
BENCHMARK(PropertyRead);

void PropertyList(benchmark::State& state) {
    auto player = MakeObject<Player>();
    for (auto _ : state) {
        int32_t count = 0;
        player->PropsGetCount(u"object", &count);
        // One call for the count and one for each entry: sixty entries take 61 calls.
        for (int32_t i = 0; i < count; ++i) {
            BStr name, value;
            player->PropsGetByIndex(u"object", i, name.Put(), value.Put(), nullptr);
        }
    }
}
BENCHMARK(PropertyList);

}    // namespace
}    // namespace nolvaret
