#include "audio/LevelMeters.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace nolvaret {
namespace {

// What the meters count of a block: sums of squares, and the highest smoothed value.
struct Sums {
    double power = 0, smoothPower = 0;
    double smoothPeak = 0;
};

constexpr int kTaps = 5;    // the smoothing filter is the mean of this and the four samples before it

float Decibels(double ratio) { return float(10 * std::log10(ratio)); }

Levels ToLevels(const Sums& sums, size_t count, double fullScale, double peakScale) {
    if (count == 0)
        return {-std::numeric_limits<float>::infinity(), -std::numeric_limits<float>::infinity(),
                -std::numeric_limits<float>::infinity()};
    const double scale = 2 / (double(count) * fullScale * fullScale);
    return {Decibels(sums.power * scale), Decibels(sums.smoothPower * scale), Decibels(sums.smoothPeak / peakScale)};
}

template <class Sample, class Smooth>
Sums Measure(const Sample* samples, size_t count, Smooth smooth) {
    Sums sums;
    for (size_t i = 0; i < count; ++i) {
        double sum = 0;
        for (size_t tap = 0; tap < kTaps && tap <= i; ++tap) sum += samples[i - tap];
        const double mean = smooth(sum / kTaps);
        sums.power += double(samples[i]) * samples[i];
        sums.smoothPower += mean * mean;
        sums.smoothPeak = std::max(sums.smoothPeak, std::abs(mean));
    }
    return sums;
}

int16_t Saturate16(double value) { return int16_t(std::clamp(value, -32768.0, 32767.0)); }

}    // namespace

Levels MeasureLevelsPlain(const int16_t* samples, size_t count) {
    return ToLevels(Measure(samples, count, [](double mean) { return std::nearbyint(mean); }), count, 32767, 32767);
}

Levels MeasureLevelsPlain(const float* samples, size_t count) {
    return ToLevels(Measure(samples, count, [](double mean) { return mean; }), count, 1, 2);
}

Levels MeasureLevels(const int16_t* samples, size_t count) { return MeasureLevelsPlain(samples, count); }
Levels MeasureLevels(const float* samples, size_t count) { return MeasureLevelsPlain(samples, count); }

void ApplyFixedGain(int16_t* samples, size_t count, double gain, double step, double one, int bits) {
    const double unit = std::ldexp(1, -bits);
    for (size_t i = 0; i < count; ++i) {
        const double factor = Saturate16(std::round((gain + step * double(i)) * one));
        samples[i] = Saturate16(std::nearbyint(samples[i] * factor * unit));
    }
}

void ApplyGain(int16_t* samples, size_t count, double& gain, double step) {
    if (gain == 1 && step == 0) return;
    ApplyFixedGain(samples, count, gain, step, 256, 8);
    gain += step * double(count);
}

void ApplyGain(float* samples, size_t count, double& gain, double step) {
    if (gain == 1 && step == 0) return;
    for (size_t i = 0; i < count; ++i) samples[i] *= float(gain + step * double(i));
    gain += step * double(count);
}

bool LandOnTarget(double gain, double& step, double target, size_t count) {
    const double end = gain + step * double(count);
    if (step >= 0 ? end < target : end > target) return false;
    if (count > 0) step = (target - gain) / double(count);
    return true;
}

void AddPlane16s(const int16_t* source, int16_t* destination, size_t count) {
    for (size_t i = 0; i < count; ++i) destination[i] = int16_t(std::clamp(destination[i] + source[i], -32768, 32767));
}

void AddPlane32s(const int32_t* source, int32_t* destination, size_t count) {
    for (size_t i = 0; i < count; ++i)
        destination[i] = int32_t(std::clamp<int64_t>(int64_t(destination[i]) + source[i], INT32_MIN, INT32_MAX));
}

void AddPlane32f(const float* source, float* destination, size_t count) {
    for (size_t i = 0; i < count; ++i) destination[i] += source[i];
}

}    // namespace nolvaret
