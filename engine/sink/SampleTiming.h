// How the times of a sample become those of its frame. All in 100 ns.
#pragma once
#include <nolvaret/Records.h>

#include <optional>

#include "sink/MediaTimeEstimator.h"
#include "sink/SinkOptions.h"

namespace nolvaret {

// What happened at a pin since its last frame.
enum class SegmentFlag { None, New, Resumed };

struct SampleTimes {
    int64_t start = 0, stop = 0;    // from the start of the segment
    int64_t segmentStart = 0;
    SegmentFlag flag = SegmentFlag::None;
    int64_t now = 0;    // the graph's stream time when the sample came
};

// One for each sink. The streaming threads of all pins call it, each pin one call at a time.
class SampleTiming {
public:
    explicit SampleTiming(const SinkOptions& options) : options_(options) {}
    void Restart() { estimator_.Clear(); }

    // Empty for a sample that lies before the segment or before time 0.
    std::optional<Z_TIME> FrameTime(const SampleTimes& sample) const;

    // Puts a live picture on the time of the sound. False: it is dropped, since that time isn't known yet.
    bool CorrectVideo(const SampleTimes& sample, bool hasSound, Z_TIME* time);
    // `count` is the pin's own count of samples per channel, which this moves on.
    void CorrectAudio(const SampleTimes& sample, const Z_AUD_PROPS& format, int64_t samples, bool hasVideo,
                      int64_t* count, Z_TIME* time);

private:
    bool IsVideoTimeCorrectionOn() const;

    const SinkOptions& options_;
    MediaTimeEstimator estimator_{100};
    int64_t lastVideoEnd_ = 0;    // the video pin's
};

}    // namespace nolvaret
