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
// alike. Blocks are fixed numbers of samples, right for 48 kHz. One thread at a time.
class ZEbur128 {
public:
    // Interleaved floats of at most 32 channels.
    HRESULT Process(const float* samples, size_t channels, size_t count);
    const LoudnessSummary& Results() const { return results_; }

private:
    static constexpr size_t kMaxChannels = 32;
    static constexpr size_t kHop = 4800;    // 100 ms: how often there are new values
    static constexpr size_t kMomentaryHops = 4, kShortTermHops = 30;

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
