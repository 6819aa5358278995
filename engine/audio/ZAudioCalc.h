// How much sound belongs to a frame. Few frames last a whole number of samples, so the fraction is carried on to the
// next one: over hours the sum is never more than one sample off.
#pragma once
#include <nolvaret/Records.h>

#include <cstdint>
#include <optional>

namespace nolvaret {

// One for each stream of frames, used by one thread at a time. Samples are counted per channel, bytes interleaved.
class ZAudioCalc {
public:
    // Sound of that duration (100 ns). 0 for a format without a sample rate, which leaves `samples` as it is.
    int64_t BytesForDuration(const Z_AUD_PROPS* format, double duration, int32_t* samples = nullptr);

    // Sound from the end of the last frame to the end of this one. The count starts anew, at the frame's own start,
    // after a break, a step back, or a gap of more than `maxGap` (0: any gap is filled).
    int64_t BytesForFrame(const Z_AUD_PROPS* format, const Z_TIME& time, int32_t* samples, int64_t maxGap);

    void Reset() { *this = {}; }

private:
    double carry_ = 0;    // time that passed but isn't in any sample yet
    std::optional<int64_t> lastEnd_;
};

}    // namespace nolvaret
