/*
 * Measures the level of a plane of samples, applies gains to it and adds planes together. The
 * loops in the first half are built for several instruction sets by Highway, and the public
 * functions in the HWY_ONCE half pick one at run time. A measurement starts with empty Sums, to
 * which Measure adds the first four samples, because the fast loops read four samples back. The
 * fast loop then adds to the same Sums, and ToLevels turns them into decibels.
 */
#include "audio/LevelMeters.h"

#include <algorithm>
#include <cmath>

#undef HWY_TARGET_INCLUDE
// foreach_target.h includes this file again by this path, which must therefore change along with
// the file's name. The guard around Sums keeps the shared part from being defined once more in
// each pass.
#define HWY_TARGET_INCLUDE "audio/LevelMeters.cpp"
#include <hwy/foreach_target.h>
// After foreach_target.h
#include <hwy/highway.h>

#ifndef NOLVARET_LEVEL_SUMS
#define NOLVARET_LEVEL_SUMS
namespace nolvaret {
namespace {

constexpr size_t kTaps = 5;    // the smoothing filter is the mean of a sample and the four before it

// What the meters count of a block.
struct Sums {
    double power = 0, smoothPower = 0;    // of squares
    double smoothPeak = 0;
};

}    // namespace
}    // namespace nolvaret
#endif

// Compiled once for each kind of processor.
HWY_BEFORE_NAMESPACE();
namespace nolvaret::HWY_NAMESPACE {
namespace {
namespace hn = hwy::HWY_NAMESPACE;

// From the fifth sample on. The compiler finds the vectors by itself.
void MeasureIntegers(const int16_t* HWY_RESTRICT x, size_t count, Sums* sums) {
    // One square is at most 2^30, which fits 32 bits, but two of the largest already don't. 64
    // bits have room for billions of them.
    int64_t power = 0, smoothPower = 0;
    int32_t peak = 0;
    for (size_t i = kTaps - 1; i < count; ++i) {
        const int32_t sample = x[i], sum = x[i] + x[i - 1] + x[i - 2] + x[i - 3] + x[i - 4];
        // A fifth of a whole number never ends in .5, so the rounding has no ties: a sum of 7
        // gives 1.4 and becomes 1, a sum of 8 gives 1.6 and becomes 2.
        const auto mean = int32_t(std::nearbyint(float(sum) * 0.2f));
        power += sample * sample;
        smoothPower += mean * mean;
        peak = std::max(peak, std::abs(mean));
    }
    sums->power += double(power);
    sums->smoothPower += double(smoothPower);
    sums->smoothPeak = std::max(sums->smoothPeak, double(peak));
}

// Returns how far it came. Floats add up over short stretches only, so that long blocks lose nothing.
size_t MeasureFloats(const float* HWY_RESTRICT x, size_t count, Sums* sums) {
    const hn::ScalableTag<float> d;
    const size_t lanes = hn::Lanes(d), stretch = 64 * lanes;
    const auto fifth = hn::Set(d, 0.2f);
    size_t i = kTaps - 1;
    // Stops where a whole vector no longer fits. The caller finishes the rest from the returned
    // index, which is 4 if not even one vector fitted.
    while (i + lanes <= count) {
        auto power = hn::Zero(d), smoothPower = hn::Zero(d), peak = hn::Zero(d);
        // With 8 lanes a stretch is 512 samples. Its float sums then go into the doubles of Sums
        // and start again at zero, before they grow so large that small squares vanish in them.
        for (const size_t end = std::min(count, i + stretch); i + lanes <= end; i += lanes) {
            const auto sample = hn::LoadU(d, x + i);
            auto mean = hn::Add(hn::Add(hn::LoadU(d, x + i - 4), hn::LoadU(d, x + i - 3)),
                                hn::Add(hn::LoadU(d, x + i - 2), hn::LoadU(d, x + i - 1)));
            mean = hn::Mul(hn::Add(mean, sample), fifth);
            power = hn::MulAdd(sample, sample, power);
            smoothPower = hn::MulAdd(mean, mean, smoothPower);
            peak = hn::Max(peak, hn::Abs(mean));
        }
        sums->power += double(hn::GetLane(hn::SumOfLanes(d, power)));
        sums->smoothPower += double(hn::GetLane(hn::SumOfLanes(d, smoothPower)));
        sums->smoothPeak = std::max(sums->smoothPeak, double(hn::GetLane(hn::MaxOfLanes(d, peak))));
    }
    return i;
}

void Ramp16(int16_t* HWY_RESTRICT samples, size_t count, float factor, float step, float unit) {
    for (size_t i = 0; i < count; ++i) {
        // Computed from the index instead of added up, so that no rounding error grows along the
        // block and no sample depends on the one before.
        const float exact = factor + step * float(int32_t(i));
        // The factor is a whole number of units within the 16-bit range. With a unit of 1/256,
        // factor 128 turns sample 1000 into 500.
        const float whole = std::nearbyint(std::min(std::max(exact, -32768.0f), 32767.0f));
        const float value = std::nearbyint(float(samples[i]) * whole * unit);
        // The clamp has to precede the conversion, as a float outside the integer's range would
        // make that undefined.
        samples[i] = int16_t(int32_t(std::min(std::max(value, -32768.0f), 32767.0f)));
    }
}

void RampFloat(float* HWY_RESTRICT samples, size_t count, double gain, double step) {
    for (size_t i = 0; i < count; ++i) samples[i] *= float(gain + step * double(int32_t(i)));
}

void Add16(const int16_t* HWY_RESTRICT source, int16_t* HWY_RESTRICT destination, size_t count) {
    for (size_t i = 0; i < count; ++i)
        destination[i] = int16_t(std::min(std::max(destination[i] + source[i], -32768), 32767));
}

void Add32(const int32_t* HWY_RESTRICT source, int32_t* HWY_RESTRICT destination, size_t count) {
    for (size_t i = 0; i < count; ++i) {
        // Added as unsigned numbers, because signed overflow would be undefined and the check
        // below needs the wrapped sum.
        const auto sum = int32_t(uint32_t(destination[i]) + uint32_t(source[i]));
        // A sum whose sign differs from that of both went too far.
        const bool wrapped = ((destination[i] ^ sum) & (source[i] ^ sum)) < 0;
        // INT32_MAX plus 1 wraps to a negative sum, so the true one was too high and becomes
        // INT32_MAX.
        destination[i] = wrapped ? (sum < 0 ? INT32_MAX : INT32_MIN) : sum;
    }
}

void AddFloat(const float* HWY_RESTRICT source, float* HWY_RESTRICT destination, size_t count) {
    for (size_t i = 0; i < count; ++i) destination[i] += source[i];
}

}    // namespace
}    // namespace nolvaret::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nolvaret {
namespace {

// Each export is a table of one function's builds, from which HWY_DYNAMIC_DISPATCH calls the one
// for the processor at hand.
HWY_EXPORT(MeasureIntegers);
HWY_EXPORT(MeasureFloats);
HWY_EXPORT(Ramp16);
HWY_EXPORT(RampFloat);
HWY_EXPORT(Add16);
HWY_EXPORT(Add32);
HWY_EXPORT(AddFloat);

// Silence, and what is as good as that.
constexpr float kLowest = -100;

float Decibels(double ratio) { return ratio > 0 ? std::max(float(10 * std::log10(ratio)), kLowest) : kLowest; }

Levels ToLevels(const Sums& sums, size_t count, double fullScale, double peakScale) {
    // The mean square of a sine is half its squared amplitude, and the 2 makes up for that. A
    // constant block at full scale therefore reads about +3 dB. The max avoids a division by zero,
    // so that an empty block comes out at the lowest level.
    const double scale = 2 / (double(std::max<size_t>(count, 1)) * fullScale * fullScale);
    return {Decibels(sums.power * scale), Decibels(sums.smoothPower * scale), Decibels(sums.smoothPeak / peakScale)};
}
Levels ToLevels16(const Sums& sums, size_t count) { return ToLevels(sums, count, 32767, 32767); }
Levels ToLevelsFloat(const Sums& sums, size_t count) { return ToLevels(sums, count, 1, 2); }

// The plain loop: samples from `first` on.
template <class Sample>
void Measure(const Sample* samples, size_t first, size_t count, Sums* sums) {
    for (size_t i = first; i < count; ++i) {
        double sum = 0;
        // Samples before the block count as zero, since the sum is divided by five in any case: a
        // first sample of 100 has a mean of 20.
        for (size_t tap = 0; tap < kTaps && tap <= i; ++tap) sum += samples[i - tap];
        const double mean = std::is_same_v<Sample, float> ? sum / kTaps : std::nearbyint(sum / kTaps);
        sums->power += double(samples[i]) * samples[i];
        sums->smoothPower += mean * mean;
        sums->smoothPeak = std::max(sums->smoothPeak, std::abs(mean));
    }
}

}    // namespace

Levels MeasureLevelsPlain(const int16_t* samples, size_t count) {
    Sums sums;
    Measure(samples, 0, count, &sums);
    return ToLevels16(sums, count);
}

Levels MeasureLevelsPlain(const float* samples, size_t count) {
    Sums sums;
    Measure(samples, 0, count, &sums);
    return ToLevelsFloat(sums, count);
}

Levels MeasureLevels(const int16_t* samples, size_t count) {
    Sums sums;
    // The integer loop goes on to the very end by itself, so this start is all that it needs.
    // Blocks of up to four samples end here.
    Measure(samples, 0, std::min(count, kTaps - 1), &sums);
    HWY_DYNAMIC_DISPATCH(MeasureIntegers)(samples, count, &sums);
    return ToLevels16(sums, count);
}

Levels MeasureLevels(const float* samples, size_t count) {
    Sums sums;
    Measure(samples, 0, std::min(count, kTaps - 1), &sums);
    // The inner call runs first and returns where the vectors stopped; the plain loop takes over
    // from there.
    Measure(samples, HWY_DYNAMIC_DISPATCH(MeasureFloats)(samples, count, &sums), count, &sums);
    return ToLevelsFloat(sums, count);
}

void ApplyFixedGain(int16_t* samples, size_t count, double gain, double step, double one, int bits) {
    // A constant gain is rounded here with halves away from zero, while Ramp16 rounds halves to
    // even. With 256 units, 130.5 becomes 131 for a constant gain but 130 within a ramp.
    const double factor = step == 0 ? std::round(gain * one) : gain * one;
    HWY_DYNAMIC_DISPATCH(Ramp16)(samples, count, float(factor), float(step * one), float(std::ldexp(1, -bits)));
}

void ApplyGain(int16_t* samples, size_t count, double& gain, double step) {
    if (gain == 1 && step == 0) return;
    ApplyFixedGain(samples, count, gain, step, 256, 8);
    gain += step * double(count);
}

void ApplyGain(float* samples, size_t count, double& gain, double step) {
    if (gain == 1 && step == 0) return;
    HWY_DYNAMIC_DISPATCH(RampFloat)(samples, count, gain, step);
    gain += step * double(count);
}

bool LandOnTarget(double gain, double& step, double target, size_t count) {
    const double end = gain + step * double(count);
    // Gain 0 with step 0.01 would reach 2 after 200 samples, so for target 1 the step becomes
    // 0.005. With step 0.001 it only gets to 0.2, and nothing changes.
    if (step >= 0 ? end < target : end > target) return false;
    if (count > 0) step = (target - gain) / double(count);
    return true;
}

void AddPlane16s(const int16_t* source, int16_t* destination, size_t count) {
    HWY_DYNAMIC_DISPATCH(Add16)(source, destination, count);
}

void AddPlane32s(const int32_t* source, int32_t* destination, size_t count) {
    HWY_DYNAMIC_DISPATCH(Add32)(source, destination, count);
}

void AddPlane32f(const float* source, float* destination, size_t count) {
    HWY_DYNAMIC_DISPATCH(AddFloat)(source, destination, count);
}

}    // namespace nolvaret
#endif
