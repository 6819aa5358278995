/*
 * Builds the filter rows for a ratio of sample rates and runs them over one or two channels. The
 * constructor computes a windowed sinc for each phase, that is for each place of an output sample
 * between two input samples. RunFilter then takes the row for the current phase, multiplies it
 * with 64 input samples and moves the position on by from / to. It stops when the held input ends,
 * and the position it leaves lets the next call continue there. RunFilterPlain does the same
 * without vectors and in doubles.
 */
#include "audio/PolyphaseFilter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "audio/PolyphaseFilter.cpp"
#include <hwy/foreach_target.h>
// After foreach_target.h
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace nolvaret::HWY_NAMESPACE {
namespace {
namespace hn = hwy::HWY_NAMESPACE;

constexpr size_t kTaps = PolyphaseFilter::kTaps;

// Both choices are made when compiling, so the inner loop has no branches for the second channel
// or for the interpolation.
template <bool kTwo, bool kBetween>
size_t Run(const PolyphaseFilter& filter, FilterPosition& position, size_t held, const float* HWY_RESTRICT a,
           const float* HWY_RESTRICT b, float* HWY_RESTRICT outA, float* HWY_RESTRICT outB) {
    // Vectors have a power of two of lanes, here 16 at most, so they divide the 64 taps without a
    // rest.
    const hn::CappedTag<float, 16> d;
    // The advance is split into whole samples and a remainder. From 160 to 147 it is 1 sample and
    // 13/147, and the twelfth output lifts the phase to 156, which becomes 9 and one more sample.
    const size_t step = filter.from / filter.to;
    const uint32_t phaseStep = filter.from % filter.to;
    const double toRow = double(filter.phases) / filter.to;
    size_t start = position.start, count = 0;
    uint32_t phase = position.phase;
    for (; start + kTaps <= held; ++count) {
        // With 640 positions on 512 rows, phase 101 lies at 80.8: row 80 plus 0.8 of the way to
        // row 81.
        const double place = kBetween ? phase * toRow : phase;
        const float* HWY_RESTRICT row = filter.rows.data() + size_t(place) * kTaps;
        const auto between = hn::Set(d, kBetween ? float(place - std::floor(place)) : 0.0f);
        auto sumA = hn::Zero(d), sumB = hn::Zero(d);
        for (size_t i = 0; i < kTaps; i += hn::Lanes(d)) {
            auto weight = hn::LoadU(d, row + i);
            if constexpr (kBetween)
                weight = hn::MulAdd(between, hn::Sub(hn::LoadU(d, row + kTaps + i), weight), weight);
            sumA = hn::MulAdd(weight, hn::LoadU(d, a + start + i), sumA);
            if constexpr (kTwo) sumB = hn::MulAdd(weight, hn::LoadU(d, b + start + i), sumB);
        }
        outA[count] = hn::GetLane(hn::SumOfLanes(d, sumA));
        if constexpr (kTwo) outB[count] = hn::GetLane(hn::SumOfLanes(d, sumB));
        start += step;
        phase += phaseStep;
        // One subtraction is enough, as phase and phaseStep are both below filter.to.
        if (phase >= filter.to) {
            phase -= filter.to;
            ++start;
        }
    }
    position = {start, phase};
    return count;
}

size_t RunFilterFast(const PolyphaseFilter& filter, FilterPosition& position, size_t held, const float* a,
                     const float* b, float* outA, float* outB) {
    if (filter.IsInterpolated())
        return b ? Run<true, true>(filter, position, held, a, b, outA, outB)
                 : Run<false, true>(filter, position, held, a, b, outA, outB);
    return b ? Run<true, false>(filter, position, held, a, b, outA, outB)
             : Run<false, false>(filter, position, held, a, b, outA, outB);
}

}    // namespace
}    // namespace nolvaret::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nolvaret {
namespace {

constexpr double kHalf = PolyphaseFilter::kTaps / 2;
constexpr double kRollOff = 0.95;
constexpr double kKaiser = 9.0;
constexpr double kLevel = 0.98;

double Bessel0(double x) {
    double sum = 1, term = 1;
    // Sums the power series until a term no longer matters against the sum. For x = 0 the first
    // term is already 0 and the result 1.
    for (int k = 1; term > sum * 1e-12; ++k) sum += term *= x * x / (4.0 * k * k);
    return sum;
}

// Up to a factor, which goes when the rows are levelled.
double Window(double x) {
    const double place = x / kHalf;
    // The cut at the edge also keeps the square root from a negative argument.
    return std::abs(place) >= 1 ? 0 : Bessel0(kKaiser * std::sqrt(1 - place * place));
}

}    // namespace

// Neither rate may be 0, since both are divisors.
PolyphaseFilter::PolyphaseFilter(uint32_t from, uint32_t to) : from(from), to(to), phases(std::min(to, kMostPhases)) {
    // The extra row stands for a whole sample further on. Interpolation from the last regular row
    // reads it, and without it would run past the end.
    rows.resize((phases + 1) * kTaps);
    // In radians per input sample. From 2 to 1 the limit is halved, so that nothing stays that the
    // lower rate can't carry; towards a higher rate it stays at 0.95 of the input's.
    const double cutoff = kRollOff * std::min(1.0, double(to) / from) * std::numbers::pi;
    double weights[kTaps];
    for (uint32_t phase = 0; phase <= phases; ++phase) {
        double sum = 0;
        for (size_t tap = 0; tap < kTaps; ++tap) {
            // Row 0 has its centre at tap 31, and later rows move it towards tap 32. Resampler
            // counts on these 31 samples in front.
            const double x = double(tap) - (kHalf - 1) - double(phase) / phases;
            weights[tap] = Window(x) * (x == 0 ? 1 : std::sin(cutoff * x) / (cutoff * x));
            sum += weights[tap];
        }
        // Each row adds up to kLevel, so a constant input comes out equally strong at every phase:
        // 1 becomes 0.98.
        for (size_t tap = 0; tap < kTaps; ++tap) rows[phase * kTaps + tap] = float(weights[tap] * kLevel / sum);
    }
}

HWY_EXPORT(RunFilterFast);

size_t RunFilter(const PolyphaseFilter& filter, FilterPosition& position, size_t held, const float* a, const float* b,
                 float* outA, float* outB) {
    return HWY_DYNAMIC_DISPATCH(RunFilterFast)(filter, position, held, a, b, outA, outB);
}

size_t RunFilterPlain(const PolyphaseFilter& filter, FilterPosition& position, size_t held, const float* a,
                      const float* b, float* outA, float* outB) {
    size_t count = 0;
    for (; position.start + PolyphaseFilter::kTaps <= held; ++count) {
        const double place = double(position.phase) * filter.phases / filter.to;
        const double between = place - std::floor(place);
        const float* row = &filter.rows[size_t(place) * PolyphaseFilter::kTaps];
        double sumA = 0, sumB = 0;
        for (size_t i = 0; i < PolyphaseFilter::kTaps; ++i) {
            // Interpolates in any case. If phases equals filter.to, `between` is 0 and the row
            // counts as it is.
            const double weight = row[i] + between * (row[i + PolyphaseFilter::kTaps] - row[i]);
            sumA += weight * a[position.start + i];
            if (b) sumB += weight * b[position.start + i];
        }
        outA[count] = float(sumA);
        if (b) outB[count] = float(sumB);
        // In 64 bits, so that the sum can't wrap. Phase 140 plus 160 is 300, which at 147 makes 2
        // samples and phase 6.
        const uint64_t phase = uint64_t(position.phase) + filter.from;
        position = {position.start + size_t(phase / filter.to), uint32_t(phase % filter.to)};
    }
    return count;
}

}    // namespace nolvaret
#endif
