// Which source samples make each target sample when a picture changes its size, in one direction.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "video/Convert.h"

namespace nolvaret {

// Each target sample is the weighted sum of `taps` source samples side by side, all of them inside the picture.
struct FilterTable {
    int taps = 1;
    std::vector<int32_t> first;      // for each target sample, rising
    std::vector<int16_t> weights;    // `taps` for each target sample
    bool inBytes = false;            // weights add up to 255, else to 16384
};

// Samples along one direction. `offset` is where the first one lies, in samples: 0.5 for a whole picture; the rows of a
// field lie above or below that. `extent` is the size of the picture in samples: of chroma, there may be half a sample
// more or less.
struct SampleRange {
    int32_t count;
    double offset = 0.5;
    double extent = count;
    friend bool operator==(const SampleRange&, const SampleRange&) = default;
};

using FilterPtr = std::shared_ptr<const FilterTable>;

// Aligns the centres of the pictures and repeats their edges. The latest tables are kept, since a stream asks for the
// same ones with every frame.
FilterPtr GetFilter(Resampling how, SampleRange source, SampleRange target);

// A softer filter for the lines of interlaced pictures, whose fields would flicker otherwise.
struct LineFilter {
    int32_t sourceLines, targetLines;    // of whole pictures
    int sourceField, targetField;        // as in ImageView: 0 has the even lines, -1 is a whole picture
    double softness;                     // 0: linear, below: the nearest line
    bool inBytes = true;                 // the weights
    friend bool operator==(const LineFilter&, const LineFilter&) = default;
};
FilterPtr GetLineFilter(const LineFilter& filter);

}    // namespace nolvaret
