// What the stages of the output ask about the time record of a frame.
#pragma once
#include <nolvaret/Records.h>

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "foundation/PlaybackRate.h"

namespace nolvaret::frame_times {

// One frame at 29.97 a second, in 100 ns: stands in where neither the rate nor the times give a duration.
inline constexpr int64_t kFallbackDuration = 333667;

constexpr int64_t DurationOrFallback(const Z_TIME& time) {
    constexpr int64_t kShortest = 10;    // an end this close to the start counts as missing
    const int64_t duration = time.rtEndTime - time.rtStartTime;
    return duration > kShortest ? duration : kFallbackDuration;
}

// A live source or a stream gives no more than it does: it can't be played faster, slower or backwards.
constexpr bool HasOwnPace(const Z_TIME& time) { return time.eFFlags & (eZFF_Live | eZFF_Net); }

// The format of sound that a buffer is to take faster or slower than it was.
inline Z_AUD_PROPS AtSpeed(Z_AUD_PROPS format, double speed) {
    // An item and its list may both be fast.
    format.nSamplesPerSec = static_cast<int32_t>(std::lround(format.nSamplesPerSec * std::min(speed, kFastest)));
    return format;
}

}    // namespace nolvaret::frame_times
