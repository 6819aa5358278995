// The filter under Resampler, and the loop that runs it.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

namespace nolvaret {

// A low-pass of 64 input samples for every position that an output sample can have between two input samples. Rates
// that meet in very many positions share 512 of them, and the filter is interpolated.
struct PolyphaseFilter {
    static constexpr size_t kTaps = 64;
    static constexpr uint32_t kMostPhases = 512;

    // Rates without a common factor.
    PolyphaseFilter(uint32_t from, uint32_t to);
    bool IsInterpolated() const { return phases != to; }

    uint32_t from, to, phases;
    std::vector<float> rows;    // phases + 1 rows of kTaps
};

// Where the next output sample lies.
struct FilterPosition {
    size_t start = 0;      // first input sample under the filter
    uint32_t phase = 0;    // in 1 / to of an input sample
};

// Filters as long as all taps lie within the `held` input samples, one or two channels at once (b and outB may be
// null). Moves the position and returns the number of output samples.
size_t RunFilter(const PolyphaseFilter& filter, FilterPosition& position, size_t held, const float* a, const float* b,
                 float* outA, float* outB);
size_t RunFilterPlain(const PolyphaseFilter& filter, FilterPosition& position, size_t held, const float* a,
                      const float* b, float* outA, float* outB);

}    // namespace nolvaret
