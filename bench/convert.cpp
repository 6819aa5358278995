// What a player's frames cost on their way through the converter: the time of a frame, and how many cores it keeps busy
// while nobody holds frames back. At 50 frames per second a frame has 20 ms.
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include "family/frames/FrameFactory.h"
#include "formats/FormatSlots.h"
#include "foundation/FrameRuntime.h"
#include "output/CActiveAVConverter.h"
#include "platform/com/ClassTable.h"
#include "platform/com/Object.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {
namespace {

// Sends frames through the output converter as a playing object would, and reports elapsed and
// processor time for each. A small owner object lends the converter its property tree and format
// slots. The benchmark stores the wanted format there, makes four source pictures, then converts
// clones of them with rising times. This constant exists for its side effect: the comma expression
// registers the frame factory during static initialisation.
const bool kFramesMade = (RegisterClasses({{CLSID_ZFFactory, &CreateFrameFactory}}), true);

class Player final : public ComObject<Player, IUnknown, ConverterOwner> {
public:
    using Exposes = Interfaces<IUnknown>;

    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return tree; }
    FormatSlots& Formats() override { return formats; }
    double ConversionRate() override { return 1; }
    bool IsStopping() override { return false; }
    // Converted frames are dropped at once, so no receiver holds the converter back.
    HRESULT OutputFrame(const char16_t*, IUnknown*, IZFFrame_I*) override { return S_OK; }

    PropertyTree tree;
    FormatSlots formats;
    // Declared last, so that it is built after the tree and the formats it reaches through its
    // owner, and destroyed before them.
    CActiveAVConverter converter{*this, CActiveAVConverter::Player::Playlist};

private:
    void FinalRelease() override { converter.StopOutputThread(); }
};

// User and system time of the whole process, so the work of the converter's own threads is
// included.
double CpuSeconds() {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    const auto seconds = [](const timeval& time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

void Convert(benchmark::State& state, eZVideoFormat from, eZVideoFormat to, eZFCC pixels) {
    auto player = MakeObject<Player>();
    Z_VID_PROPS wanted{};
    wanted.eVideoFormat = to;
    wanted.fccType = pixels;
    FormatSlots::Stored<Z_VID_PROPS> stored;
    player->formats.SetVideo(eZFT_Convert, &wanted, &stored);

    Z_AV_PROPS props{};
    props.vidProps.eVideoFormat = from;
    // Just the format's enum value is set so far. A temporary slot set turns it into full
    // properties, among them dblRate, which the lines below divide by.
    props.vidProps = [&] {
        FormatSlots source;
        source.SetVideo(eZFT_Convert, &props.vidProps, &stored);
        return source.GetVideo(eZFT_Convert);
    }();
    props.audProps = {2, 48000, 16, 0};
    // A second has 1e7 units, so a frame lasts 400000 at 25 frames per second and 200000 at 50.
    const double length = 1e7 / props.vidProps.dblRate;
    ComPtr<IZFFrame_I> pictures[4];    // decoded before
    for (auto& picture : pictures)
        FactoryCreateFrameFromMem(props, nullptr, int(48000 / props.vidProps.dblRate), nullptr, picture.Put());

    const double before = CpuSeconds();
    int64_t number = 0;
    for (auto _ : state) {
        ComPtr<IZFFrame_I> frame;
        CloneFrame(pictures[number % 4].Get(), frame.Put(), eZFC_Reference);
        // Both ends come from the frame's number instead of a running sum, so rounding errors
        // don't add up and each frame ends exactly where the next begins.
        const Z_TIME time{int64_t(double(number) * length), int64_t(double(number + 1) * length), {}, number == 0};
        frame->FrameTimeSet(&time);
        player->converter.ConvertAndOutputFrame(nullptr, nullptr, frame.Get());
        ++number;
    }
    // Divided by the elapsed time of a frame, this gives the busy cores: 30 ms of processor time
    // within 10 ms are three.
    state.counters["cpu_ms"] = (CpuSeconds() - before) * 1000 / double(state.iterations());
}
// Real time, because the default would measure the calling thread's processor time and miss the
// converter's threads.
#define CONVERT(name, ...) BENCHMARK_CAPTURE(Convert, name, __VA_ARGS__)->UseRealTime()->Unit(benchmark::kMillisecond)
CONVERT(1080p25_as_it_is, eZVF_HD1080_25p, eZVF_HD1080_25p, eZFCC_HDYC);
CONVERT(1080p25_to_1080p50, eZVF_HD1080_25p, eZVF_HD1080_50p, eZFCC_HDYC);
CONVERT(1080p50_to_1080p25, eZVF_HD1080_50p, eZVF_HD1080_25p, eZFCC_HDYC);
CONVERT(1080p50_to_1080i25, eZVF_HD1080_50p, eZVF_HD1080_50i, eZFCC_HDYC);
CONVERT(1080i25_to_1080p50, eZVF_HD1080_50i, eZVF_HD1080_50p, eZFCC_HDYC);
CONVERT(1080p50_to_ARGB32, eZVF_HD1080_50p, eZVF_HD1080_50p, eZFCC_ARGB32);
CONVERT(720p50_to_1080p50, eZVF_HD720_50p, eZVF_HD1080_50p, eZFCC_HDYC);
CONVERT(1080p50_to_720p50, eZVF_HD1080_50p, eZVF_HD720_50p, eZFCC_HDYC);
CONVERT(1080p50_to_PAL, eZVF_HD1080_50p, eZVF_PAL_16x9, eZFCC_UYVY);
CONVERT(2160p50_to_1080p50, eZVF_4K_UHD_50p, eZVF_HD1080_50p, eZFCC_HDYC);

}    // namespace
}    // namespace nolvaret
