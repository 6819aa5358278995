// What frames cost on their way: each picture shown passes through several reference clones.
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

extern "C" {
#include <libavutil/crc.h>
#include <libavutil/frame.h>
}

#include <nolvaret/ComPtr.h>

#include "family/frames/FrameFactory.h"
#include "foundation/FrameRuntime.h"

namespace nolvaret {
namespace {

// Times single operations on a frame: cloning by reference, by properties and in full, cutting,
// reading its records and addresses, its checksum, its sound levels and printed text. Each test
// makes its frame once and repeats the operation on it; clones are released within the pass, so
// that is timed too. The FFmpeg and memcpy peers do comparable work on a picture of the same size.
// With two bytes a pixel that size is 1920 * 2 * 1080 = 4147200.
constexpr int kPictureBytes = 1920 * 2 * 1080;

// 1080-line "UYVY" with 40 ms of sound and a tag.
ComPtr<IZFFrame_I> MakeFrame(int channels, int bits) {
    Z_AV_PROPS props{};
    props.vidProps.eVideoFormat = eZVF_HD1080_50i;
    props.vidProps.fccType = eZFCC_UYVY;
    props.audProps = {channels, 48000, bits, 0};
    ComPtr<IZFFrame> frame;
    QueryFor<IZFFactory>(FrameFactory())->ZFFrameCreateFromMem(&props, nullptr, 1920, nullptr, frame.Put(), nullptr);
    // The text goes in as an address cast to an integer, with 4 as its size, so the closing zero
    // isn't counted.
    frame->ZFDataSet(0x38303643, 4, reinterpret_cast<int64_t>("abcd"));
    return frame.As<IZFFrame_I>();
}

void ReferenceClone(benchmark::State& state) {
    auto frame = MakeFrame(int(state.range(0)), int(state.range(1)));
    for (auto _ : state) {
        ComPtr<IZFrame> clone;
        frame->FrameClone(clone.Put(), eZFC_Reference, eZFCC_Default);
    }
}
BENCHMARK(ReferenceClone)->Args({2, 16})->Args({16, -32})->ArgNames({"channels", "bits"});
// Each of the eight threads makes a frame of its own, so they meet only in what separate frames
// have in common, such as the memory allocator.
BENCHMARK(ReferenceClone)->Args({2, 16})->ArgNames({"channels", "bits"})->Threads(8);

// What a checksum store asks of each frame. The peer is FFmpeg's CRC-32 of the same bytes.
void FrameChecksum(benchmark::State& state) {
    auto frame = MakeFrame(2, 16);
    uint8_t* pixels = nullptr;
    frame->FrameVideoGetBytes(nullptr, &pixels);
    for (auto _ : state) {
        // Argument 1 runs the peer over the whole picture, 0 asks the frame itself for its
        // checksum.
        if (state.range(0))
            benchmark::DoNotOptimize(av_crc(av_crc_get_table(AV_CRC_32_IEEE_LE), 0, pixels, kPictureBytes));
        else
            benchmark::DoNotOptimize(SideDataGet(frame.Get(), "__crc32a_").value);
    }
}
BENCHMARK(FrameChecksum)->Arg(0)->Arg(1)->ArgName("peer")->Unit(benchmark::kMillisecond);

void PropertiesClone(benchmark::State& state) {
    auto frame = MakeFrame(2, 16);
    for (auto _ : state) {
        ComPtr<IZFrame> clone;
        frame->FrameClone(clone.Put(), eZFC_Props, eZFCC_Default);
    }
}
BENCHMARK(PropertiesClone);

// The peer: a new reference to picture and sound, without our 2 KB of records.
void PeerClone(benchmark::State& state) {
    AVFrame* frame = av_frame_alloc();
    frame->width = 1920;
    frame->height = 1080;
    frame->format = AV_PIX_FMT_UYVY422;
    // Size and format have to be set before, since the library works out the buffer from them; 0
    // leaves the alignment to it. The buffer is reference counted, without which av_frame_clone
    // would copy the pixels.
    av_frame_get_buffer(frame, 0);
    for (auto _ : state) {
        AVFrame* clone = av_frame_clone(frame);
        av_frame_free(&clone);
    }
    av_frame_free(&frame);
}
BENCHMARK(PeerClone);

void FieldCut(benchmark::State& state) {
    auto frame = MakeFrame(2, 16);
    for (auto _ : state) {
        ComPtr<IZFrame> cut;
        frame->FrameCut(cut.Put(), 1, nullptr);
    }
}
BENCHMARK(FieldCut);

void ReadRecord(benchmark::State& state) {
    auto frame = MakeFrame(2, 16);
    Z_AV_PROPS props;
    for (auto _ : state) {
        frame->FrameAVPropsGet(&props);
        // Makes the compiler treat the record as used.
        benchmark::DoNotOptimize(props);
    }
}
BENCHMARK(ReadRecord);

void ReadAddress(benchmark::State& state) {
    auto frame = MakeFrame(2, 16);
    int32_t size;
    uint8_t* pixels;
    for (auto _ : state) {
        frame->FrameVideoGetBytes(&size, &pixels);
        benchmark::DoNotOptimize(pixels);
    }
}
BENCHMARK(ReadAddress);

void FullClone(benchmark::State& state) {
    auto frame = MakeFrame(2, 16);
    for (auto _ : state) {
        ComPtr<IZFrame> clone;
        frame->FrameClone(clone.Put(), eZFC_Full, eZFCC_Default);
    }
    // Just the picture is counted: the sound's 1920 * 2 * 2 = 7680 bytes hardly matter beside it.
    state.SetBytesProcessed(state.iterations() * kPictureBytes);
}
// Measured by the clock, so that any share of the work done in other threads would count too.
BENCHMARK(FullClone)->UseRealTime();

// The peer: the same bytes into memory that is used again.
void PeerCopy(benchmark::State& state) {
    std::vector<uint8_t> from(kPictureBytes), to(kPictureBytes);
    for (auto _ : state) {
        std::memcpy(to.data(), from.data(), kPictureBytes);
        // A barrier at which the compiler has to treat memory as read and written by others.
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * kPictureBytes);
}
BENCHMARK(PeerCopy)->UseRealTime();

void Levels(benchmark::State& state) {
    auto frame = MakeFrame(int(state.range(0)), int(state.range(1))).As<IZFFrame>();
    for (auto _ : state) frame->ZFAudioGain(nullptr, 0, 0);
}
// From 1920 * 2 * 2 = 7680 bytes of sound to 1920 * 16 * 4 = 122880.
BENCHMARK(Levels)->Args({2, 16})->Args({16, -32})->ArgNames({"channels", "bits"});

void PrintTimecode(benchmark::State& state) {
    auto frame = MakeFrame(2, 16).As<IZFFrame>();
    const ZF_RECT place{1, 1, 0, 0, eZFRT_Fixed20};
    // Text, place and style stay the same, so this is the cost of a repeated print and not of a
    // changing one.
    for (auto _ : state) frame->ZFPrint(u"10:00:00:00.1", 1, &place, eZFTF_TopLeft, u"bg-color=black(100)");
}
BENCHMARK(PrintTimecode);

}    // namespace
}    // namespace nolvaret
