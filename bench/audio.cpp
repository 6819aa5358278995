// Sound: one frame at 25 frames per second, or a second where a stream is needed. libswresample does the same beside
// it.
#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdint>
#include <vector>

extern "C" {
#include <libavutil/opt.h>
#include <libswresample/swresample.h>
}

#include "audio/LevelMeters.h"
#include "audio/Resampler.h"
#include "audio/SampleLayout.h"
#include "audio/ZAudioBuffer2.h"
#include "audio/ZEbur128.h"

namespace nolvaret {
namespace {

// Times the sound code on generated samples: conversion between interleaved sound and planes,
// resampling, level measurement, gain, loudness and the sample queue. Each benchmark prepares its
// buffers before the loop, so that allocation and noise don't count. Resampling and the step from
// 16 bits to float have a libswresample peer with input of the same size. The number here is one
// frame's samples per channel, 48000 / 25 = 1920; the level and gain tests take it as their whole
// number of values.
constexpr size_t kFrame = 1920;

// A linear congruential generator with a fixed seed, so each run works on the same samples. The 32
// bits are read as signed and divided by 2^32, which keeps values between -0.5 and 0.5: 0x80000000
// becomes -0.5.
std::vector<float> Noise(size_t count) {
    std::vector<float> noise(count);
    uint32_t random = 1;
    for (float& value : noise) value = float(int32_t(random = random * 1664525 + 1013904223)) / 4294967296.0f;
    return noise;
}

// Channels' planes in one block.
struct Planes {
    // Each plane has 16 spare floats behind it, so the planes of a frame start 1936 floats apart.
    explicit Planes(size_t channels, size_t samples = kFrame) : memory(Noise(channels * (samples + 16))) {
        for (size_t c = 0; c < channels; ++c) pointers.push_back(&memory[c * (samples + 16)]);
    }
    std::vector<float> memory;
    // These point into this object's own memory; a copy of the object would still point at the
    // original's.
    std::vector<void*> pointers;
};

// Makes twelve runs, each width with each number of channels. A width of -32 means float samples,
// as in SixteenToFloat.
void Formats(benchmark::internal::Benchmark* bench) {
    for (int bits : {16, 24, 32, -32})
        for (int channels : {2, 6, 16}) bench->Args({bits, channels});
}

void DeinterleaveFrame(benchmark::State& state) {
    const Z_AUD_PROPS format{int32_t(state.range(1)), 48000, int32_t(state.range(0)), 0};
    // Four bytes for each sample whatever the width, so 16 and 24 bits need just the front part of
    // the buffer.
    const std::vector<float> sound = Noise(kFrame * size_t(format.nChannels));
    Planes planes(size_t(format.nChannels));
    for (auto _ : state) Deinterleave(format, sound.data(), kFrame, planes.pointers.data());
    state.SetItemsProcessed(state.iterations() * int64_t(sound.size()));
}
BENCHMARK(DeinterleaveFrame)->Apply(Formats);

void InterleaveFrame(benchmark::State& state) {
    const Z_AUD_PROPS format{int32_t(state.range(1)), 48000, int32_t(state.range(0)), 0};
    std::vector<float> sound = Noise(kFrame * size_t(format.nChannels));
    Planes planes(size_t(format.nChannels));
    for (auto _ : state) Interleave(format, planes.pointers.data(), kFrame, sound.data());
    state.SetItemsProcessed(state.iterations() * int64_t(sound.size()));
}
BENCHMARK(InterleaveFrame)->Apply(Formats);

// The options have to be set between allocation and swr_init, which builds the filter from them.
// With 0 taps the library's defaults stay. The caller owns the context and frees it with swr_free.
SwrContext* MakeSwr(AVSampleFormat from, AVSampleFormat to, int fromRate, int toRate, int taps) {
    SwrContext* swr = nullptr;
    AVChannelLayout stereo = AV_CHANNEL_LAYOUT_STEREO;
    swr_alloc_set_opts2(&swr, &stereo, to, toRate, &stereo, from, fromRate, 0, nullptr);
    if (taps > 0) {
        av_opt_set_int(swr, "filter_size", taps, 0);
        av_opt_set(swr, "filter_type", "kaiser", 0);
        av_opt_set_double(swr, "kaiser_beta", 9, 0);
        av_opt_set_double(swr, "cutoff", 0.95, 0);
    }
    swr_init(swr);
    return swr;
}

// Stereo floats, 44.1 to 48 kHz, a frame at a time. The argument: taps of libswresample's filter, 0 for its own 32.
void SwrResample(benchmark::State& state) {
    SwrContext* swr = MakeSwr(AV_SAMPLE_FMT_FLTP, AV_SAMPLE_FMT_FLTP, 44100, 48000, int(state.range(0)));
    // 1764 samples are 40 ms at 44.1 kHz and become 1764 * 48000 / 44100 = 1920; the room for 2000
    // covers calls that give a few more.
    Planes in(2, 1764), out(2, 2000);
    for (auto _ : state)
        benchmark::DoNotOptimize(
            swr_convert(swr, reinterpret_cast<uint8_t**>(out.pointers.data()), 2000,
                        const_cast<const uint8_t**>(reinterpret_cast<uint8_t**>(in.pointers.data())), 1764));
    swr_free(&swr);
}
BENCHMARK(SwrResample)->Arg(0)->Arg(64);

void Resample(benchmark::State& state) {
    Resampler resampler;
    resampler.Configure(int32_t(state.range(0)), 48000, SampleType::Float);
    Planes in(2, 1764), out(2, 2100);
    for (auto _ : state) benchmark::DoNotOptimize(resampler.Process(in.pointers.data(), 1764, out.pointers.data(), 2));
}
// 44100 to 48000 reduces to 147:160, while 44099 has no factor in common with 48000, so the second
// run has a ratio that can't be reduced.
BENCHMARK(Resample)->Arg(44100)->Arg(44099);

void SwrSixteenToFloat(benchmark::State& state) {
    SwrContext* swr = MakeSwr(AV_SAMPLE_FMT_S16, AV_SAMPLE_FMT_FLTP, 48000, 48000, 0);
    // 1920 floats take 7680 bytes, just what 1920 stereo samples of 16 bits need.
    const std::vector<float> in = Noise(kFrame);
    Planes out(2);
    // Interleaved sound has a single plane, so the address of this one pointer serves as the array
    // of planes.
    const auto* source = reinterpret_cast<const uint8_t*>(in.data());
    for (auto _ : state)
        benchmark::DoNotOptimize(
            swr_convert(swr, reinterpret_cast<uint8_t**>(out.pointers.data()), int(kFrame), &source, int(kFrame)));
    swr_free(&swr);
}
BENCHMARK(SwrSixteenToFloat);

void SixteenToFloat(benchmark::State& state) {
    const Z_AUD_PROPS from{2, 48000, 16, 0}, to{2, 48000, -32, 0};
    const std::vector<float> in = Noise(kFrame);
    Planes out(2);
    for (auto _ : state) Deinterleave(from, in.data(), kFrame, out.pointers.data(), &to);
}
BENCHMARK(SixteenToFloat);

template <class Sample>
void Measure(benchmark::State& state) {
    std::vector<Sample> samples(kFrame);
    for (size_t i = 0; i < kFrame; ++i) samples[i] = Sample(10000 * std::sin(double(i) / 10));
    for (auto _ : state) benchmark::DoNotOptimize(MeasureLevels(samples.data(), kFrame));
}
BENCHMARK(Measure<int16_t>);
BENCHMARK(Measure<float>);

template <class Sample>
void Fade(benchmark::State& state) {
    std::vector<Sample> samples(kFrame, Sample(1000));
    for (auto _ : state) {
        // Set anew in each pass, so that a gain changed by the call can't carry over into the
        // next.
        double gain = 1;
        ApplyGain(samples.data(), kFrame, gain, -1e-9);
    }
}
BENCHMARK(Fade<int16_t>);
BENCHMARK(Fade<float>);

void Loudness(benchmark::State& state) {
    const auto channels = size_t(state.range(0));
    const std::vector<float> sound = Noise(kFrame * channels);
    ZEbur128 meter;
    for (auto _ : state) meter.Process(sound.data(), channels, kFrame);
}
BENCHMARK(Loudness)->Arg(2)->Arg(8);

// Through the queue, as the output step does it.
void Queue(benchmark::State& state) {
    ZAudioBuffer2 buffer;
    const Z_AUD_PROPS format{2, 48000, 16, 0};
    std::vector<int16_t> sound(kFrame * 2, 1000);
    for (auto _ : state) {
        // The size is in bytes: 3840 values of two bytes are 7680.
        buffer.PutInterleaved(&format, sound.data(), int64_t(sound.size() * 2), false, true);
        buffer.ReadSamples(nullptr, sound.data(), kFrame);
        // As many samples leave as came in, so that the queue doesn't grow from pass to pass.
        buffer.Remove(kFrame);
    }
}
BENCHMARK(Queue);

}    // namespace
}    // namespace nolvaret
