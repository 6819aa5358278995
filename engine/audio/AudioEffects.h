// Effects on the level: a compressor, and an amplifier that follows the programme.
#pragma once
#include <nolvaret/Records.h>

#include <cstddef>
#include <cstdint>
#include <vector>

namespace nolvaret {

// Both change one plane of samples in place: 16- and 32-bit integers for those formats, floats for all others. Their
// state runs on from block to block, so each channel needs an effect of its own.

// Lowers what is louder than a threshold.
class CCompressor {
public:
    struct Settings {
        double attackSeconds = 0.05;    // for 90 % of the way down
        double decaySeconds = 0.5;      // for 90 % of the way back up
        double thresholdDb = -12;       // a full-scale sine is 0 dB
        double ratio = 2;
        double gainDb = 0;    // after that
    };

    // What makes no sense (a ratio or decay of 0 or less) leaves the value as it was.
    void Set(const Settings& settings);
    void Process(const Z_AUD_PROPS& format, void* plane, size_t samples);

private:
    struct Curve {
        double threshold, exponent, attack, decay, makeUp;
    };
    double Gain(double sample, const Curve& curve);
    template <class Sample>
    void Run(Sample* plane, size_t samples, const Curve& curve);

    Settings settings_;
    std::vector<double> squares_;    // the last 2 ms
    size_t place_ = 0;
    double sum_ = 0;
    double envelope_ = 1;
};

// Raises quiet sound, drops the gain at once when a block would clip, and lets it rise again after a while.
class CDynamicAmplify {
public:
    struct Settings {
        int32_t attack = 1000;               // thousandths of gain per second
        int32_t releaseMs = 3000;            // how long the gain stays after a drop
        int32_t maxAmplification = 10000;    // thousandths, of which whole ones count
    };

    void Set(const Settings& settings);    // values below 1 leave the old ones
    void Process(const Z_AUD_PROPS& format, void* plane, size_t samples);

private:
    template <class Sample>
    void Run(Sample* plane, size_t samples, int32_t rate);

    Settings settings_;
    float gain_ = 1;
    int64_t held_ = 0;    // samples since the last drop
};

}    // namespace nolvaret
