// Loudness by ITU-R BS.1770 and EBU R 128.
#pragma once
#include <nolvaret/Results.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "audio/LoudnessSummary.h"

namespace nolvaret {

// Measures a stream for as long as it lives: integrated loudness, range and peaks cover all of it. Every channel counts
// alike. One thread at a time.
class ZEbur128 {
public:
    // Interleaved floats of at most 32 channels, `rate` of each in a second.
    HRESULT Process(const float* samples, size_t channels, size_t count, int32_t rate = 48000);
    const LoudnessSummary& Results() const { return results_; }

private:
    static constexpr size_t kMaxChannels = 32;
    static constexpr size_t kMomentaryHops = 4, kShortTermHops = 30;

    struct Filter {
        double b0, b1, b2, a1, a2;
        Filter At(int32_t rate) const;    // the same for another one than 48 kHz
    };
    // The two stages of the K-weighting, at 48 kHz.
    static constexpr Filter kShelf{1.53512485958697, -2.69169618940638, 1.19839281085285, -1.69065929318241,
                                   0.73248077421585};
    static constexpr Filter kHighPass{1.0, -2.0, 1.0, -1.99004745483398, 0.99007225036621};

    // Blocks above the absolute gate, sorted by loudness in steps of 0.01 LU, so that a long programme takes no more
    // memory than a short one.
    class Histogram {
    public:
        static constexpr size_t kBins = 8001;                             // from -70 to +10 LUFS
        size_t Add(double loudness, double energy, double gateOffset);    // returns the bin of the relative gate

        std::vector<uint32_t> counts = std::vector<uint32_t>(kBins);

    private:
        double energy_ = 0;
        uint32_t blocks_ = 0;
    };

    void UpdatePeaks(const float* samples, size_t channels, size_t count);
    double FilterEnergy(const float* samples, size_t channels, size_t count);
    void CloseHop();
    double WindowEnergy(size_t hops) const;
    void ComputeIntegrated(double loudness, double energy);
    void ComputeRange(double loudness, double energy);

    std::array<float, kMaxChannels> peaks_{};
    std::array<std::array<double, kMaxChannels>, 4> state_{};    // of both filter stages, for each channel
    Filter shelf_ = kShelf, highPass_ = kHighPass;
    int32_t rate_ = 48000;
    size_t hop_ = 4800;    // 100 ms: how often there are new values
    size_t channels_ = 0;
    size_t hopCount_ = 0;
    double hopEnergy_ = 0;
    std::array<double, kShortTermHops> hops_{};    // energies of the last hops
    size_t hopsDone_ = 0;
    Histogram momentary_, shortTerm_;
    double rangeLow_ = 0, rangeHigh_ = 0;
    LoudnessSummary results_;
};

}    // namespace nolvaret
