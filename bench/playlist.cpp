// What a long list costs: an add and a switch with 30 and with 3,000 items, of which every tenth has a start time and a
// break. And how late a scheduled item or command is.
#include <benchmark/benchmark.h>
#include <nolvaret/BStr.h>
#include <nolvaret/ClientObjects.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <semaphore>
#include <thread>
#include <vector>

#include "family/frames/FrameFactory.h"
#include "foundation/DateTime.h"
#include "platform/com/ClassTable.h"
#include "playlist/CCoZPlaylist.h"

namespace nolvaret {
namespace {

const bool kFramesMade = (RegisterClasses({{CLSID_ZFFactory, &CreateFrameFactory}}), true);

constexpr char16_t kColour[] = u"red", kClip[] = u"out=20";

class Day {
public:
    explicit Day(int64_t items, bool isDynamic = false) : isDynamic_(isDynamic) {
        Set(u"object::schedule_waitstart", u"play");
        for (int64_t i = 0; i < items; ++i) Append();
        list.As<IZFile>()->FilePlayStart();
    }
    ~Day() { list.As<IZObject>()->ObjectClose(); }

    void Set(const char16_t* name, const char16_t* value) { list.As<IZProps>()->PropsSet(name, value); }

    // All but the first start time follow from the items before, which makes an add dearest. In a dynamic list each is
    // specified: the others would be turned off when the first one has left.
    void Append() {
        ComPtr<IZItem> item;
        list->PlaylistAdd(nullptr, kColour, kClip, nullptr, item.Put());
        if (added_++ % 10 != 0) return;
        const Z_DATETIME tomorrow = FileTimeToDateTime(GetLocalFileTime() + kDay);
        item->ItemStartTimeSet(&tomorrow, added_ == 1 || isDynamic_ ? eZST_Specified : eZST_Auto);
        item.As<IZBreaks>()->BreaksAdd(10, nullptr, u"blue", u"out=5", nullptr);
    }

    const ComPtr<IZPlaylist> list = MakeObject<CCoZPlaylist>();

private:
    const bool isDynamic_;
    int64_t added_ = 0;
};

// The median of what it has timed: on a busy machine the mean tells little.
class Stopwatch {
public:
    explicit Stopwatch(benchmark::State& state) : state_(state) {}
    ~Stopwatch() {
        std::sort(times_.begin(), times_.end());
        state_.counters["median_us"] = times_[times_.size() / 2] * 1e6;
    }
    void Time(const std::function<void()>& work) {
        const auto start = std::chrono::steady_clock::now();
        work();
        times_.push_back(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
        state_.SetIterationTime(times_.back());
    }

private:
    benchmark::State& state_;
    std::vector<double> times_;
};

void Add(benchmark::State& state, int32_t place) {
    Day day(state.range(0));
    Stopwatch watch(state);
    for (auto _ : state) {
        int32_t index = place;
        watch.Time([&] { day.list->PlaylistAdd(nullptr, kColour, kClip, &index, nullptr); });
        day.list->PlaylistRemoveByIndex(index, 0);
    }
}

// To an item that is prepared, as at the end of the one before. In a dynamic list that one leaves.
void Switch(benchmark::State& state, bool isDynamic) {
    Day day(state.range(0), isDynamic);
    Stopwatch watch(state);
    if (isDynamic) day.Set(u"dynamic", u"true");
    for (auto _ : state) {
        int32_t next = 0;
        day.list->PlaylistPosGet(nullptr, &next, nullptr, nullptr);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        watch.Time([&] { day.list->PlaylistPosSet(next, 0, 0); });
        if (isDynamic) day.Append();
    }
}

void Sizes(benchmark::internal::Benchmark* run) {
    run->Arg(30)->Arg(3000)->UseManualTime()->Iterations(200)->Unit(benchmark::kMicrosecond);
}
BENCHMARK_CAPTURE(Add, AtTheEnd, -1)->Apply(Sizes);
BENCHMARK_CAPTURE(Add, NearTheTop, 5)->Apply(Sizes);
BENCHMARK_CAPTURE(Switch, Plain, false)->Apply(Sizes);
BENCHMARK_CAPTURE(Switch, Dynamic, true)->Apply(Sizes);

// Notes when a command runs, and when the first frame of an item leaves.
class Arrival final : public ClientObject<IZCallback> {
public:
    HRESULT OnEvent(int64_t, const char16_t*, const char16_t* event, const char16_t*, IUnknown*) override {
        return ToUtf8(event) == "mark" ? Arrive() : S_OK;
    }
    HRESULT OnFrame(int64_t, const char16_t*, IUnknown* frame) override {
        Z_TIME time{};
        QueryFor<IZFrame>(frame)->FrameTimeGet(&time);
        return time.rtStartTime >= watchedFrom && isWatching.exchange(false) ? Arrive() : S_OK;
    }
    int64_t Wait() {
        came_.acquire();
        return time_;
    }

    std::atomic<bool> isWatching{false};
    std::atomic<int64_t> watchedFrom{0};    // list time

private:
    HRESULT Arrive() {
        time_ = GetLocalFileTime();
        came_.release();
        return S_OK;
    }
    std::atomic<int64_t> time_{0};
    std::binary_semaphore came_{0};
};

// The time is how late it came; "earliest_ms" must not be negative.
void Lateness(benchmark::State& state, bool isItem) {
    const auto arrival = ComPtr<Arrival>::Attach(new Arrival);
    Day day(30);
    day.Set(u"object::on_event.sync", u"true");
    day.Set(u"object::on_frame.sync", u"true");
    day.list.As<IZObject>()->ObjectCallbackSet(arrival.Get(), 0);
    double earliest = 1, latest = 0;
    for (int32_t index = 2; auto _ : state) {
        const Z_DATETIME due = FileTimeToDateTime(GetLocalFileTime() + 1207 * kMillisecond);
        if (isItem) {
            ComPtr<IZItem> item;
            double offset = 0;
            day.list->PlaylistGetByIndex(index += 2, &offset, nullptr, item.Put());
            arrival->watchedFrom = ToRefTime(offset);
            arrival->isWatching = true;
            item->ItemStartTimeSet(&due, eZST_Specified);
        } else {
            day.list.As<IZScheduler>()->SchedulerCommandAdd(&due, u"mark", nullptr, nullptr, nullptr);
        }
        const double late = ToSeconds(arrival->Wait() - DateTimeToFileTime(due));
        state.SetIterationTime(late);
        earliest = std::min(earliest, late);
        latest = std::max(latest, late);
    }
    state.counters["earliest_ms"] = earliest * 1000;
    state.counters["latest_ms"] = latest * 1000;
}
BENCHMARK_CAPTURE(Lateness, Command, false)->UseManualTime()->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Lateness, Item, true)->UseManualTime()->Iterations(10)->Unit(benchmark::kMillisecond);

}    // namespace
}    // namespace nolvaret
