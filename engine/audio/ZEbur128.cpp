/*
 * Samples pass through two filters, and their energy is summed over hops of a tenth of a second.
 * When a hop is full, CloseHop takes the mean over the last 4 and the last 30 hops, and adds both
 * values to histograms that give the integrated loudness and the range. Filter state and open hop
 * outlast a call, so a stream may come in pieces of any size. Another rate or number of channels
 * restarts the windows, but peaks and histograms go on.
 */
#include "audio/ZEbur128.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace nolvaret {
namespace {

constexpr double kAbsoluteGate = -70;
// Keeps the logarithm finite: as a mean energy it gives about -120.7, far below the gate.
constexpr double kSilence = 1e-12;
constexpr double kSettled = 1e-15;    // of the filters' state: -300 dB

double ToLoudness(double energy) { return energy > 0 ? -0.691 + 10 * std::log10(energy) : -INFINITY; }
// Bins are 0.01 wide: -23 falls into 4700. Whatever is louder than +10 counts in the last one, and
// minus infinity in the first.
size_t ToBin(double loudness) { return size_t(std::clamp((loudness - kAbsoluteGate) * 100, 0.0, 8000.0)); }
double BinLoudness(size_t bin) { return kAbsoluteGate + double(bin) / 100; }

// Energy of each bin, the same for all meters.
const std::vector<double>& BinEnergies() {
    // Never destroyed, so meters that are still at work while the program ends can read it.
    static const auto& energies = *new std::vector<double>([] {
        std::vector<double> table(8001);
        for (size_t bin = 0; bin < table.size(); ++bin) table[bin] = std::pow(10, (BinLoudness(bin) + 0.691) / 10);
        return table;
    }());
    return energies;
}

}    // namespace

// Both are the bilinear transform of one analogue filter. So a delay of one sample becomes a filter of the first order.
ZEbur128::Filter ZEbur128::Filter::At(int32_t rate) const {
    const double ratio = rate / 48000.0, less = 1 - ratio, more = 1 + ratio;
    // Puts (less + more·d) / (more + less·d) in place of the delay d and multiplies out. The
    // squared denominator is common to `a` and `b` and cancels. At 48 kHz `less` is 0 and `more`
    // is 2, so after the division by `a[0]` the coefficients come out unchanged.
    const auto move = [&](double p0, double p1, double p2) {
        const double sides = less * less + more * more, product = less * more;
        return std::array{p0 * more * more + p1 * product + p2 * less * less, 2 * (p0 + p2) * product + p1 * sides,
                          p0 * less * less + p1 * product + p2 * more * more};
    };
    const auto b = move(b0, b1, b2), a = move(1, a1, a2);
    return {b[0] / a[0], b[1] / a[0], b[2] / a[0], a[1] / a[0], a[2] / a[0]};
}

HRESULT ZEbur128::Process(const float* samples, size_t channels, size_t count, int32_t rate) {
    // A rate below 10 would make a hop of 0 samples, and the loop below would never end. Refused
    // input changes nothing.
    if (!samples || channels == 0 || channels > kMaxChannels || count == 0 || rate < 10) return E_INVALIDARG;
    const bool isOtherRate = std::exchange(rate_, rate) != rate;
    if (isOtherRate) {
        shelf_ = kShelf.At(rate);
        highPass_ = kHighPass.At(rate);
        hop_ = size_t(rate) / 10;
    }
    if (std::exchange(channels_, channels) != channels || isOtherRate) {    // both windows begin anew
        // The old hops may stay in the array, because WindowEnergy reads only as many as
        // `hopsDone_` vouches for.
        hopsDone_ = hopCount_ = 0;
        hopEnergy_ = 0;
    }
    UpdatePeaks(samples, channels, count);
    while (count > 0) {
        // Input is split at the hop's end: with 4096 of 4800 samples done, a call with 1024 adds
        // 704, closes the hop and begins the next with 320.
        const size_t part = std::min(count, hop_ - hopCount_);
        hopEnergy_ += FilterEnergy(samples, channels, part);
        hopCount_ += part;
        if (hopCount_ == hop_) CloseHop();
        samples += part * channels;
        count -= part;
    }
    return S_OK;
}

void ZEbur128::UpdatePeaks(const float* samples, size_t channels, size_t count) {
    for (size_t i = 0; i < count; ++i, samples += channels)
        for (size_t c = 0; c < channels; ++c) peaks_[c] = std::max(peaks_[c], std::abs(samples[c]));
    // Goes over all 32 entries, so channels that never had sound read minus infinity, not 0.
    for (size_t c = 0; c < kMaxChannels; ++c)
        results_.peaks[c] = peaks_[c] > 0 ? 20 * std::log10(peaks_[c]) : -INFINITY;
}

// The sum of the squared K-weighted samples. Channels run side by side, since each sample needs the one before.
double ZEbur128::FilterEnergy(const float* samples, size_t channels, size_t count) {
    std::array<double, kMaxChannels> energy{};
    auto& [s1, s2, h1, h2] = state_;
    const Filter shelf = shelf_, highPass = highPass_;
    for (size_t i = 0; i < count; ++i, samples += channels)
        for (size_t c = 0; c < channels; ++c) {
            const double x = samples[c];
            const double y = shelf.b0 * x + s1[c];
            // Each state value is what the next sample will need. `s1` must be set before `s2`, as
            // it uses the old `s2`; the same holds for `h1` and `h2`.
            s1[c] = shelf.b1 * x - shelf.a1 * y + s2[c];
            s2[c] = shelf.b2 * x - shelf.a2 * y;
            const double z = highPass.b0 * y + h1[c];
            h1[c] = highPass.b1 * y - highPass.a1 * z + h2[c];
            h2[c] = highPass.b2 * y - highPass.a2 * z;
            energy[c] += z * z;
        }
    double sum = 0;
    for (size_t c = 0; c < channels; ++c) sum += energy[c];
    // In digital silence the state would decay into denormal numbers and stay there, which is slow on many processors.
    for (auto& stage : state_)
        for (size_t c = 0; c < channels; ++c)
            if (std::abs(stage[c]) < kSettled) stage[c] = 0;
    return sum;
}

double ZEbur128::WindowEnergy(size_t hops) const {
    // A window that isn't full yet counts as silence and stays out of the histograms. This also
    // keeps the subtraction below from wrapping.
    if (hopsDone_ < hops) return kSilence;
    double sum = kSilence;
    // Walks back through the ring: after 31 hops, a window of 4 reads the slots 0, 29, 28 and 27.
    for (size_t i = 1; i <= hops; ++i) sum += hops_[(hopsDone_ - i) % kShortTermHops];
    return sum / double(hops * hop_);
}

void ZEbur128::CloseHop() {
    hops_[hopsDone_++ % kShortTermHops] = hopEnergy_;
    hopEnergy_ = 0;
    hopCount_ = 0;
    const double momentary = WindowEnergy(kMomentaryHops), shortTerm = WindowEnergy(kShortTermHops);
    results_.momentary = float(ToLoudness(momentary));
    results_.shortTerm = float(ToLoudness(shortTerm));
    // Runs at each hop, so successive blocks of 4 hops share three of them.
    if (ToLoudness(momentary) >= kAbsoluteGate) ComputeIntegrated(ToLoudness(momentary), momentary);
    if (ToLoudness(shortTerm) >= kAbsoluteGate) ComputeRange(ToLoudness(shortTerm), shortTerm);
}

size_t ZEbur128::Histogram::Add(double loudness, double energy, double gateOffset) {
    ++counts[ToBin(loudness)];
    energy_ += energy;
    ++blocks_;
    // The gate follows the mean energy of all blocks so far: a mean of -23 with an offset of -10
    // gives -33, bin 3700.
    return ToBin(ToLoudness(energy_ / blocks_) + gateOffset);
}

void ZEbur128::ComputeIntegrated(double loudness, double energy) {
    const std::vector<double>& energies = BinEnergies();
    double sum = 0;
    uint64_t blocks = 0;
    // Each new block can move the gate either way, so the sum is built anew from the counts.
    // Blocks enter it with the energy of their bin, not their exact one.
    for (size_t bin = momentary_.Add(loudness, energy, -10); bin < Histogram::kBins; ++bin) {
        blocks += momentary_.counts[bin];
        sum += momentary_.counts[bin] * energies[bin];
    }
    if (blocks > 0) results_.integrated = float(ToLoudness(sum / double(blocks)));
}

// From the 10th to the 95th percentile of the blocks above the gate.
void ZEbur128::ComputeRange(double loudness, double energy) {
    const size_t gate = shortTerm_.Add(loudness, energy, -20);
    const std::vector<uint32_t>& counts = shortTerm_.counts;
    uint64_t total = 0;
    for (size_t bin = gate; bin < Histogram::kBins; ++bin) total += counts[bin];
    if (total == 0) return;

    // Rounded ranks: of 100 blocks the 10th and the 95th.
    const auto low = uint64_t(double(total) * 0.10 + 0.5), high = uint64_t(double(total) * 0.95 + 0.5);
    uint64_t below = 0;
    for (size_t bin = gate; bin < Histogram::kBins; ++bin)
        if ((below += counts[bin]) >= low) {
            rangeLow_ = BinLoudness(bin);
            break;
        }
    // Counts down from the top, using up `total`: of 100 blocks in separate bins, five leave 95,
    // and the sixth leaves 94 and ends the search at the 95th block.
    for (size_t bin = Histogram::kBins; bin-- > gate;)
        if ((total -= counts[bin]) < high) {
            rangeHigh_ = BinLoudness(bin);
            break;
        }
    results_.range = float(rangeHigh_ - rangeLow_);
}

}    // namespace nolvaret
