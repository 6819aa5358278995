// The timecode that the material itself carries, counted on from frame to frame.
#pragma once
#include <string>

#include "family/decoder/FFmpeg.h"
#include "foundation/Timecode.h"

namespace nolvaret {

class SourceTimecode {
public:
    // What the file says about the picture at that time, as "10:00:00:00"; empty: nothing. It numbers `counted`
    // pictures a second; 0: each one.
    void Set(const std::string& text, int64_t time, double rate, double counted = 0);
    // The file says nothing: pictures may. Only the first one that does counts. `mpegHeaders`: those of MPEG count too.
    void TakeFrom(const AVFrame& picture, int64_t time, double rate, bool mpegHeaders);

    Z_TIMECODE At(int64_t time, double rate) const;
    std::string Start() const { return start_; }
    int64_t StartTime(double rate) const;    // 100 ns after midnight; 0 without a timecode

private:
    std::string start_;
    int64_t firstFrame_ = 0;
    bool isDropFrame_ = false;
};

}    // namespace nolvaret
