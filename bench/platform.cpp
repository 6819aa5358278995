// What everything else calls: ParallelFor, QueryInterface, the settings and the class table.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <map>
#include <thread>
#include <vector>

#include "platform/com/ClassTable.h"
#include "platform/system/ParallelFor.h"
#include "platform/system/Settings.h"

namespace nolvaret {
namespace {

// Times the base that other code rests on: sharing out work, asking an object for an interface,
// reading settings and looking up a class. The parallel loop runs with empty parts and with parts
// that spin for a given time, next to a peer that starts its threads afresh. The settings test
// first writes a temporary file and removes it after the loop.
void ParallelForNothing(benchmark::State& state) {
    // The comma expression uses the part's number and then gives S_OK as the part's result.
    for (auto _ : state) ParallelFor(8, [](int part) { return benchmark::DoNotOptimize(part), S_OK; });
}
BENCHMARK(ParallelForNothing);

// The peer: threads of one's own.
void ThreadsForNothing(benchmark::State& state) {
    for (auto _ : state) {
        std::vector<std::thread> threads;
        // Counting from 1 starts seven threads; part 0 is left to the calling thread, which has
        // nothing to do for it.
        for (int part = 1; part < 8; ++part) threads.emplace_back([part]() mutable { benchmark::DoNotOptimize(part); });
        // Needed before the vector goes: destroying a thread that is still joinable ends the
        // program.
        for (auto& thread : threads) thread.join();
    }
}
BENCHMARK(ThreadsForNothing)->UseRealTime();

// Parts of so many microseconds: what sharing costs and brings.
void ParallelForWork(benchmark::State& state) {
    const auto time = std::chrono::microseconds(state.range(1));
    for (auto _ : state)
        ParallelFor(static_cast<int>(state.range(0)), [&](int) {
            // Spins instead of sleeping, so that a part keeps its core busy as real work does. The
            // end is set when the part starts, so a late part still takes its full time.
            for (auto end = std::chrono::steady_clock::now() + time; std::chrono::steady_clock::now() < end;) {
            }
            return S_OK;
        });
}
// Number of parts, then microseconds: 40 parts of 100 are 4 ms of work, at best 0.5 ms on eight
// cores.
BENCHMARK(ParallelForWork)->Args({40, 1})->Args({40, 10})->Args({40, 100})->Args({8, 300})->UseRealTime();

struct Thing final : ComObject<Thing, IDispatch, IClassFactory, IConnectionPointContainer> {
    using Exposes = Interfaces<IDispatch, IClassFactory, IConnectionPointContainer>;
    HRESULT GetTypeInfoCount(uint32_t*) override { return E_NOTIMPL; }
    HRESULT GetTypeInfo(uint32_t, uint32_t, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT GetIDsOfNames(const GUID&, char16_t**, uint32_t, uint32_t, int32_t*) override { return E_NOTIMPL; }
    HRESULT Invoke(int32_t, const GUID&, uint32_t, uint16_t, DISPPARAMS*, VARIANT*, EXCEPINFO*, uint32_t*) override {
        return E_NOTIMPL;
    }
    HRESULT CreateInstance(IUnknown*, const GUID&, void**) override { return E_NOTIMPL; }
    HRESULT LockServer(int32_t) override { return E_NOTIMPL; }
    HRESULT EnumConnectionPoints(IEnumConnectionPoints**) override { return E_NOTIMPL; }
    HRESULT FindConnectionPoint(const GUID&, IConnectionPoint**) override { return E_NOTIMPL; }
};

void QueryTheLastInterface(benchmark::State& state) {
    ComPtr<Thing> thing = MakeObject<Thing>();
    // This interface stands last in Exposes, so a search in that order passes the others first.
    for (auto _ : state) benchmark::DoNotOptimize(thing.As<IConnectionPointContainer>());
}
BENCHMARK(QueryTheLastInterface);

void ReadSettings(benchmark::State& state) {
    // The process number in the name keeps two runs at the same time from sharing a file.
    const std::string path = std::filesystem::temp_directory_path() / ("nolvaret-bench-" + std::to_string(getpid()));
    Settings settings(path);
    SettingsKey values;
    for (uint32_t i = 0; i < 60; ++i) values.emplace("option" + std::to_string(i), i);
    settings.Write("Software\\Brimlecore\\Nolvaret\\ZFile", values);
    for (auto _ : state) benchmark::DoNotOptimize(settings.Read("Software\\Brimlecore\\Nolvaret\\ZFile"));
    std::filesystem::remove(path);
}
BENCHMARK(ReadSettings);

void AskForAMissingClass(benchmark::State& state) {
    // Stays set for the rest of the process, so benchmarks that run later see it too.
    setenv("NOLVARET_SETTINGS", "/nonexistent", 1);
    for (auto _ : state) benchmark::DoNotOptimize(CreateClass<IUnknown>(GUID{}));
}
BENCHMARK(AskForAMissingClass);

}    // namespace
}    // namespace nolvaret
