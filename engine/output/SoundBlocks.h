// Cuts sound that has no pictures into frames.
#pragma once
#include <optional>
#include <utility>

#include "audio/ZAudioBuffer2.h"
#include "foundation/FrameInterfaces.h"
#include "foundation/RefTime.h"
#include "video/FrameContent.h"

namespace nolvaret {

// For one thread at a time.
class SoundBlocks {
public:
    // speed: of playback; the sound gets shorter or longer by it.
    void Put(const FrameContent& input, const Z_AUD_PROPS& output, double speed);
    void End() { buffer_.EndStream(); }    // no more sound follows
    bool Has(int32_t samples) const { return Waiting() >= samples; }
    // Moves the sound of a frame of this length out. time: of the last input; it gets the frame's start and end. In the
    // last one the sound goes on to the frame's end.
    bool Take(int32_t samples, double length, IZFFrame_I* frame, Z_TIME* time);
    double Milliseconds() const { return 1000.0 * Waiting() / buffer_.Format().nSamplesPerSec; }

private:
    int32_t Waiting() const { return buffer_.GetLengthSamples() - heard_; }
    void DropHeard() { buffer_.Remove(std::exchange(heard_, 0)); }

    ZAudioBuffer2 buffer_;                   // in the output's format
    int32_t heard_ = 0;                      // samples of the last frame at its front: the end may be made of them
    int64_t mediaEnd_ = 0, inputEnd_ = 0;    // where the last input ends in the media, and in output time
    std::optional<double> next_;             // where the next frame begins
};

}    // namespace nolvaret
