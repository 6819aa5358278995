/*
 * Compares a duration with a window around each standard rate and, on a hit, replaces it by that
 * rate's rounded and exact values. Both conversions from fps go through SnapFrameDuration, so they
 * agree on what counts as standard.
 */
#include "formats/FrameDuration.h"

#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

struct StandardDuration {
    int64_t from, to;    // what counts as this rate
    int64_t rounded;
    double exact;
};

// The windows don't overlap, so at most one row matches and their order is free.
constexpr StandardDuration kDurations[] = {
    {166600, 166700, 166667, 1e7 / 60}, {166800, 166900, 166833, 1.001e7 / 60}, {199950, 200050, 200000, 1e7 / 50},
    {333300, 333400, 333333, 1e7 / 30}, {333600, 333700, 333667, 1.001e7 / 30}, {399950, 400050, 400000, 1e7 / 25},
    {416600, 416700, 416667, 1e7 / 24}, {417000, 417200, 417083, 1.001e7 / 24},
};

}    // namespace

double SnapFrameDuration(int64_t* duration, bool* snapped) {
    for (const StandardDuration& standard : kDurations) {
        // Both limits belong to the window: 333400 becomes 333333 and returns 333333.33.
        if (*duration < standard.from || *duration > standard.to) continue;
        *duration = standard.rounded;
        if (snapped) *snapped = true;
        return standard.exact;
    }
    if (snapped) *snapped = false;
    return static_cast<double>(*duration);
}

double FrameDurationFromRate(double fps, double fallback) {
    double duration = fps > 0 ? 1e7 / fps : fallback;
    // Rounded for the lookup only: 15 fps matches no row and keeps 666666.67.
    int64_t rounded = RoundToInt64(duration);
    bool snapped = false;
    double exact = SnapFrameDuration(&rounded, &snapped);
    return snapped ? exact : duration;
}

int64_t FpsToFrameDuration(double fps, int64_t fallback) {
    int64_t duration = fps > 0 ? RoundToInt64(1e7 / fps) : fallback;
    SnapFrameDuration(&duration);
    return duration;
}

}    // namespace nolvaret
