#include "audio/AudioFeeder.h"

#include <algorithm>

#include "formats/AudioProps.h"
#include "foundation/FrameFlags.h"

namespace nolvaret {
namespace {

constexpr int64_t kMaxGap = 100000;    // 10 ms
constexpr int32_t kShortage = 32;      // samples

}    // namespace

AudioShare AudioFeeder::Plan(ZAudioBuffer2& buffer, const Z_TIME& time) {
    const Z_AUD_PROPS& format = buffer.Format();
    if (!AudioPropsIsValid(&format)) {
        clock_.Reset();
        return {};
    }
    // A duplicate has the break bit too, and must not drop sound; a pause frame may.
    const bool isBreak = LeavesTimeline(time.eFFlags);
    const int32_t mark = buffer.GetFirstMark();
    int32_t available = buffer.GetLengthSamples();
    if (mark >= 0 && isBreak)
        available -= buffer.Remove(mark);
    else if (mark >= 0)
        available = std::min(available, mark);
    if (StartsStretch(time.eFFlags)) clock_.Reset();

    AudioShare share;
    int32_t need = 0;
    share.bytes = clock_.BytesForFrame(&format, time, &need, kMaxGap);
    share.samples = std::min(need, available);
    const int32_t missing = need - share.samples;
    if (missing >= kShortage || (missing > 0 && isBreak)) {
        share.notEnough = missing >= kShortage;
        // The next frame goes on where this one's sound ends, unless a break comes in between.
        if (mark < 0 || isBreak) share.offset = AudioPropsSamplesToBytes(&format, missing);
    } else if (missing > 0) {
        clock_.AddToCarry(missing * 1e7 / format.nSamplesPerSec);
        share.bytes = AudioPropsSamplesToBytes(&format, share.samples);
    }
    return share;
}

void AudioFeeder::Take(ZAudioBuffer2& buffer, const AudioShare& share, uint8_t* block) {
    if (share.samples == 0 || !block) return;
    buffer.ReadSamples(nullptr, block + share.offset, share.samples);
    buffer.Remove(share.samples);
}

}    // namespace nolvaret
