// One step of each transition beside a copy of its picture, 1920 x 1080 UYVY. One thread:
//   taskset -c 0 build/bench/bench_transitions
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "formats/VideoFormats.h"
#include "transitions/DXTransitionState.h"
#include "video/Blend.h"
#include "video/Geometry.h"

namespace nolvaret {
namespace {

// Two pictures of one format with the same value, 140, in every byte. The cost of a step is thus
// measured without any influence of picture content.
struct Pictures {
    explicit Pictures(eZFCC pixels = eZFCC_UYVY) : format(MakeVideoProps(eZVF_HD1080_50p, pixels)) {}
    ImageView View(const std::vector<uint8_t>& bytes) const { return MakeImageView(format, bytes.data()); }

    // Has to stay the first member, because the initialiser of the buffers takes their size from
    // it.
    const Z_VID_PROPS format;
    std::vector<uint8_t> outgoing = std::vector<uint8_t>(GetVideoFrameBytes(&format), 140), incoming = outgoing;
};

void Copy(benchmark::State& state) {
    Pictures p;
    for (auto _ : state) {
        std::memcpy(p.incoming.data(), p.outgoing.data(), p.outgoing.size());
        // Makes the compiler treat the copied bytes as read, so that it can't drop the copy.
        benchmark::ClobberMemory();
    }
}

void Blend(benchmark::State& state) {
    Pictures p;
    for (auto _ : state) BlendVideoFrames(p.View(p.incoming), p.View(p.outgoing), 0.4);
}

// With both conversions to ARGB32 and the one back, at positions all along its way.
void WipeStep(benchmark::State& state, const char* type, eZFCC pixels) {
    Pictures p(pixels);
    DXTransitionState wipe;
    // Goes through 19 positions in turn, 0.05 to 0.95, and then begins again. The ends 0 and 1 are
    // left out, as there a wipe shows just one of the pictures.
    int step = 0;
    for (auto _ : state)
        if (FAILED(wipe.DXTransitionExecute(p.View(p.outgoing), p.View(p.incoming), (step++ % 19 + 1) / 20.0, type)))
            state.SkipWithError("no such wipe");
}

// Runs during static initialisation, which is how the benchmarks are known before main looks for
// them. Real time is used because CPU time would miss work done on other threads.
const bool kRegistered = [] {
    benchmark::RegisterBenchmark("copy", Copy)->UseRealTime();
    benchmark::RegisterBenchmark("blend", Blend)->UseRealTime();
    for (const char* type : {"barn", "blinds", "inset", "gradientwipe", "gradientwipe(wipeStyle=1)", "radialwipe",
                             "slide", "spiral", "zigzag", "stretch", "stretch(stretchStyle=push)", "pixelate",
                             "randombars", "randombars(orientation=vertical)", "strips"})
        benchmark::RegisterBenchmark(type, WipeStep, type, eZFCC_UYVY)->UseRealTime();
    benchmark::RegisterBenchmark("barn, v210", WipeStep, "barn", eZFCC_v210)->UseRealTime();
    return true;
}();

}    // namespace
}    // namespace nolvaret
