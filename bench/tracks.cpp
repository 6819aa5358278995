// What tracks, meters and loudness cost for one frame of 40 ms: 400 us would be 1 % of it.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <random>

#include "audio/FrameLoudness.h"
#include "audio/SampleRows.h"
#include "tests/audio/SoundTools.h"

namespace {
int64_t allocations = 0;
}

// Replaces the global operator for the whole program. The standard array form calls this one by
// default, so arrays are counted too.
[[gnu::noinline]] void* operator new(size_t size) {
    ++allocations;
    if (void* memory = std::malloc(size)) return memory;
    throw std::bad_alloc();
}
// Both forms have to be replaced along with new, because the memory comes from malloc.
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

namespace nolvaret {
namespace {

ComPtr<IZFFrame_I> NoiseFrame(const Z_AUD_PROPS& format) {
    // A fixed seed gives the same noise in each run. A quarter of the 16-bit range, -8192 to 8191,
    // leaves room below full scale.
    std::mt19937 random(1);
    std::vector<int16_t> noise(size_t(kFrameSamples * format.nChannels));
    for (int16_t& sample : noise) sample = int16_t(random()) / 4;
    // Four bytes a sample are enough for the widest format here; narrower ones leave the rest
    // unused.
    std::vector<uint8_t> sound(noise.size() * 4);
    ConvertRow(SampleType::Int16, noise.data(), InterleavedType(format), sound.data(), noise.size(),
               FullScale::PowerOfTwo);
    return FrameOfSound(format, sound.data());
}

void Step(benchmark::State& state) {
    const Z_AUD_PROPS format{int32_t(state.range(0)), 48000, int32_t(state.range(1)), 0};
    const ComPtr<IZFFrame_I> frame = NoiseFrame(format);
    const ComPtr<TrackOwner> owner = MakeObject<TrackOwner>();
    owner->SetInputProps(format);
    if (state.range(2)) owner->Track(0)->TrackGainSet(-1, -20, 1e6);
    ZEbur128 meter;
    auto step = [&] { MeasureFrameLoudness(meter, owner->Play(frame).As<IZFFrame>().Get()); };
    // Steps before the count starts, so that what is allocated once at the beginning is not
    // charged to the measured frames.
    for (int i = 0; i < 100; ++i) step();

    const int64_t before = allocations;
    for (auto _ : state) step();
    const auto made = double(allocations - before);    // before the counter makes its own
    // A total for the run, not a number per frame: 0 means that no step came through the operator
    // new above.
    state.counters["allocations"] = made;
}
BENCHMARK(Step)
    ->ArgsProduct({{16}, {16, 24, 32, -32}, {0, 1}})
    ->Args({2, 16, 0})
    ->ArgNames({"channels", "bits", "fade"});

}    // namespace
}    // namespace nolvaret
