/*
 * Turns frame times into samples and bytes. A span begins at the last end, or at the frame's own
 * start after a restart, and BytesForDuration adds the carried fraction, which a restart keeps.
 */
#include "audio/ZAudioCalc.h"

#include <algorithm>
#include <cmath>

#include "formats/AudioProps.h"

namespace nolvaret {
namespace {

constexpr double kRounding = 1;    // a sample that ends so little behind the frame belongs to it: times are rounded
constexpr int64_t kShortestFrame = 10000;
constexpr int64_t kUsualFrame = 333667;    // stands in for a frame without a usable end

}    // namespace

int64_t ZAudioCalc::BytesForDuration(const Z_AUD_PROPS* format, double duration, int32_t* samples) {
    if (!format || format->nSamplesPerSec <= 0) return 0;
    const double elapsed = duration + carry_;
    const auto count = int64_t(std::floor((elapsed + kRounding) * format->nSamplesPerSec / 1e7));
    // The carry may fall slightly below 0: 333333 at 48000 Hz gives 1600 samples, not 1599, and
    // carries -0.33.
    carry_ = elapsed - double(count) * 1e7 / format->nSamplesPerSec;
    const auto whole = int32_t(std::clamp<int64_t>(count, 0, INT32_MAX));
    if (samples) *samples = whole;
    return AudioPropsSamplesToBytes(format, whole);
}

int64_t ZAudioCalc::BytesForFrame(const Z_AUD_PROPS* format, const Z_TIME& time, int32_t* samples, int64_t maxGap) {
    const int64_t start = time.rtStartTime;
    const bool restart =
        !lastEnd_ || (time.eFFlags & eZFF_Break) || start < *lastEnd_ || (maxGap >= 1 && start - *lastEnd_ > maxGap);
    // With a last end of 1000000, a start of 1100000 and `maxGap` 0, the gap of 100000 is counted
    // in; a `maxGap` of 50000 leaves it out.
    const int64_t from = restart ? start : *lastEnd_;
    const int64_t end = time.rtEndTime - start > kShortestFrame ? time.rtEndTime : start + kUsualFrame;
    lastEnd_ = restart ? end : std::max(end, *lastEnd_);
    return BytesForDuration(format, double(std::max<int64_t>(end - from, 0)), samples);
}

}    // namespace nolvaret
