/*
 * Changes the loudness of one plane of samples in place, in 16-bit, 32-bit or float format. The
 * compressor works sample by sample: it measures the level over a short window and moves an
 * envelope towards the gain that its curve asks for. The amplifier works block by block: it finds
 * the peak, derives one target gain and ramps to it within the block. Both carry state from one
 * Process call to the next, so blocks must come in order, and an object must stay with one stream
 * of samples.
 */
#include "audio/AudioEffects.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <type_traits>

namespace nolvaret {
namespace {

constexpr double kWindowMs = 2;
constexpr int64_t kDropMs = 5;

// The integer that 1.0 stands for.
template <class Sample>
constexpr double kFullScale = std::is_same_v<Sample, float>     ? 1
                              : std::is_same_v<Sample, int16_t> ? 32768
                                                                : 2147483648;

// For amplitudes, not power: 0 dB is 1, -20 dB is 0.1.
double FromDb(double db) { return std::pow(10, db / 20); }

// How far to go with each sample so that 90 % of the way take that long.
double Coefficient(double seconds, int32_t rate) { return 1 - std::exp(-std::numbers::ln10 / (seconds * rate)); }

// Calls run with the plane in the type that its format has.
template <class Run>
void WithSamples(const Z_AUD_PROPS& format, void* plane, Run run) {
    if (format.nBitsPerSample == 16)
        run(static_cast<int16_t*>(plane));
    else if (format.nBitsPerSample == 32)
        run(static_cast<int32_t*>(plane));
    else
        run(static_cast<float*>(plane));
}

}    // namespace

// Threshold and gain are taken as they come; the other values fall back to the previous ones if
// out of range. The negated comparisons also reject NaN. An attack of 0 is allowed: its
// coefficient becomes 1, so the envelope arrives with a single sample.
void CCompressor::Set(const Settings& settings) {
    const Settings before = settings_;
    settings_ = settings;
    if (!(settings.attackSeconds >= 0)) settings_.attackSeconds = before.attackSeconds;
    if (!(settings.ratio > 0)) settings_.ratio = before.ratio;
    if (!(settings.decaySeconds > 0)) settings_.decaySeconds = before.decaySeconds;
}

void CCompressor::Process(const Z_AUD_PROPS& format, void* plane, size_t samples) {
    const int32_t rate = format.nSamplesPerSec;
    // 96 samples at 48,000 a second. At least one, since Gain divides by the size and indexes the
    // window.
    const auto window = size_t(std::max(1.0, std::floor(rate * kWindowMs / 1000 + 0.5)));
    // Happens at the first call and when a new rate changes the window. Squares, place and sum
    // must be reset together, for the sum has to match what the window holds.
    if (squares_.size() != window) {
        squares_.assign(window, 0);
        place_ = 0;
        sum_ = 0;
    }
    // A ratio of 4 gives the exponent 0.75. With a threshold of 0.1 and a level of 0.4 the gain is
    // 0.25 to the power of 0.75, about 0.35: 12 dB above the threshold become 3 dB.
    const Curve curve{FromDb(settings_.thresholdDb), 1 - 1 / settings_.ratio,
                      Coefficient(settings_.attackSeconds, rate), Coefficient(settings_.decaySeconds, rate),
                      FromDb(settings_.gainDb)};
    WithSamples(format, plane, [&](auto* typed) { Run(typed, samples, curve); });
}

double CCompressor::Gain(double sample, const Curve& curve) {
    // Swaps the oldest square for the new one, so the cost doesn't depend on the window's length.
    // Twice the mean square under the root gives a sine's peak rather than its effective value.
    sum_ += sample * sample - squares_[place_];
    squares_[place_] = sample * sample;
    if (++place_ == squares_.size()) place_ = 0;
    // The running sum may end a hair below zero.
    const double level = std::sqrt(2 * std::max(sum_, 0.0) / double(squares_.size()));
    if (level <= curve.threshold)
        envelope_ += curve.decay * (1 - envelope_);
    else
        envelope_ += curve.attack * (std::pow(curve.threshold / level, curve.exponent) - envelope_);
    return curve.makeUp * envelope_;
}

template <class Sample>
void CCompressor::Run(Sample* plane, size_t samples, const Curve& curve) {
    constexpr double kScale = kFullScale<Sample>;
    for (size_t i = 0; i < samples; ++i) {
        const double x = plane[i] / kScale, y = std::clamp(x * Gain(x, curve), -1.0, 1.0);
        if constexpr (std::is_same_v<Sample, float>)
            plane[i] = float(y);
        else
            plane[i] = Sample(std::clamp(std::floor(y * kScale + 0.5), -kScale, kScale - 1));
    }
}

void CDynamicAmplify::Set(const Settings& settings) {
    if (settings.attack > 0) settings_.attack = settings.attack;
    if (settings.releaseMs > 0) settings_.releaseMs = settings.releaseMs;
    if (settings.maxAmplification > 0) settings_.maxAmplification = settings.maxAmplification;
}

void CDynamicAmplify::Process(const Z_AUD_PROPS& format, void* plane, size_t samples) {
    // An empty block would have a peak of 0 and so pass for silence.
    if (samples == 0) return;
    WithSamples(format, plane, [&](auto* typed) { Run(typed, samples, format.nSamplesPerSec); });
}

template <class Sample>
void CDynamicAmplify::Run(Sample* plane, size_t samples, int32_t rate) {
    double peak = 0;
    for (size_t i = 0; i < samples; ++i) peak = std::max(peak, std::abs(double(plane[i])));
    constexpr bool kIsFloat = std::is_same_v<Sample, float>;
    // Brings a float peak to the 16-bit scale used for the target: 0.5 becomes 16384, and 32768 /
    // 16384 allows a gain of 2. For silence the lower bound of 1 avoids a division by zero, and
    // the maximum amplification applies.
    if (kIsFloat) peak = std::floor(peak * 32767 + 0.5);
    const auto most = float(settings_.maxAmplification / 1000);
    const auto target = std::min(float((kIsFloat ? 32768 : kFullScale<Sample>) / std::max(peak, 1.0)), most);

    const float before = gain_;
    size_t from = 0, to = samples;    // where the gain changes
    if (gain_ > target) {
        held_ = 0;
        gain_ = target;
        // It is down when the first sample comes that would clip.
        auto clips = [=](Sample x) { return std::abs(double(x)) * before > kFullScale<Sample>; };
        to = size_t(std::find_if(plane, plane + samples, clips) - plane);
        // The ramp lasts at most 5 ms, 240 samples at 48,000 a second, and ends where clipping
        // would begin. If that is sample 100 it starts at 0; if it is sample 0 the new gain holds
        // from the start. If nothing would clip, the ramp takes the end of the block.
        from = to - std::min(to, size_t(rate * kDropMs / 1000));
    } else if (held_ > int64_t(rate) * settings_.releaseMs / 1000) {
        // Reached when the gain has not had to fall for longer than the release time. It rises by
        // attack / 1000 a second: with 500 and a block of 10 ms by 0.005, but not past the target.
        gain_ = std::min(gain_ + float(double(samples) * settings_.attack / 1000 / rate), target);
    } else {
        held_ += int64_t(samples);
    }
    // Positive when the gain falls, negative when it rises and 0 while it is held. The lower bound
    // of 1 is for an empty ramp.
    const float step = (before - gain_) / float(std::max<size_t>(to - from, 1));
    for (size_t i = 0; i < samples; ++i) {
        // The old gain applies up to "from", a straight line from there to "to", and the new gain
        // after it.
        const float y = float(plane[i]) * (i < to ? before - float(i - std::min(i, from)) * step : gain_);
        if constexpr (kIsFloat)
            plane[i] = y;
        else
            plane[i] = Sample(std::clamp(double(y), -kFullScale<Sample>, kFullScale<Sample> - 1));
    }
}

}    // namespace nolvaret
