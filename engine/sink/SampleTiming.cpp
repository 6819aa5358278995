/*
 * Moves sample times from their segment onto the stream's time line, then corrects them where the
 * options ask for it. CorrectAudio counts samples and teaches the estimator where the sound
 * stands; CorrectVideo asks the estimator for that place and lays pictures end to end up to it.
 * While the estimator has no points it returns the reading itself, so pictures then follow the
 * graph's time.
 */
#include "sink/SampleTiming.h"

#include <algorithm>

#include "formats/AudioProps.h"
#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

constexpr int64_t kPreroll = 40 * kMillisecond;             // what ends earlier before the segment is dropped
constexpr int64_t kFirstPictureLead = 15 * kMillisecond;    // a live picture after a break starts that much earlier

}    // namespace

bool SampleTiming::IsVideoTimeCorrectionOn() const {
    return options_.liveInput.Get() && !options_.correctFps.Get() && options_.videoCorrectTime.Get();
}

std::optional<Z_TIME> SampleTiming::FrameTime(const SampleTimes& sample) const {
    const int64_t start = sample.segmentStart + sample.start, stop = sample.segmentStart + sample.stop;
    // In a segment that starts at 1 s, a stop of -30 ms is kept and becomes 970 ms; -50 ms is too
    // early.
    if (sample.stop < -kPreroll || (start < 0 && stop < 0)) return std::nullopt;
    Z_TIME time{};
    time.rtStartTime = std::max<int64_t>(start, 0);
    time.rtEndTime = std::max(stop, time.rtStartTime + 1);
    time.tcFrame.eTCFlags = eZTCF_Invalid;
    if (sample.flag != SegmentFlag::None) time.eFFlags |= eZFF_Break;
    if (options_.liveInput.Get()) time.eFFlags |= eZFF_Live;
    return time;
}

bool SampleTiming::CorrectVideo(const SampleTimes& sample, bool hasSound, Z_TIME* time) {
    if (options_.videoIgnoreTime.Get()) {
        time->rtStartTime = time->rtEndTime = 0;
        return true;
    }
    if (!IsVideoTimeCorrectionOn()) return true;

    const int64_t sound = estimator_.Predict(sample.now);
    if (sound <= 0 && hasSound && !options_.audioDisabled.Get()) return false;
    // Just behind the sound, so that the packer doesn't wait for it.
    const int64_t behind = std::min(kMillisecond, options_.audioMaxDurationMs.Get() * kMillisecond);
    const int64_t now = sound > 0 ? sound - behind : sample.now;
    // If the last picture ended at 400 ms and the sound stands at 441, this one gets 400 to 440
    // and the next starts there. After a break, a 40 ms picture with the sound at 1000 gets 945 to
    // 1000.
    if (sample.flag == SegmentFlag::None) {
        time->rtStartTime = lastVideoEnd_;
        time->rtEndTime = std::max(now, lastVideoEnd_ + 1);
    } else {
        time->rtStartTime = sound - (sample.stop - sample.start) - kFirstPictureLead;
        time->rtEndTime = sound;
    }
    lastVideoEnd_ = time->rtEndTime;
    return true;
}

void SampleTiming::CorrectAudio(const SampleTimes& sample, const Z_AUD_PROPS& format, int64_t samples, bool hasVideo,
                                int64_t* count, Z_TIME* time) {
    if (options_.audioCorrectTime.Get()) {
        // A new segment sets the count from its start time. After that the count sets the start:
        // at 48000 Hz, a count of 48000 begins at 1 s, whatever the sample says.
        if (sample.flag == SegmentFlag::New)
            *count = AudioTimeToSamplesExact(time->rtStartTime, &format, false);
        else
            time->rtStartTime = AudioSamplesToTimeExact(*count, &format, false);
        time->rtEndTime = time->rtStartTime + AudioSamplesToTimeExact(samples, &format, false);
    }
    *count += samples;
    if (hasVideo && IsVideoTimeCorrectionOn()) estimator_.AddPoint(sample.now, time->rtEndTime);
}

}    // namespace nolvaret
