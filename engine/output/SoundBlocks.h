// Cuts sound that has no pictures into frames.
#pragma once
#include "audio/ZAudioBuffer2.h"
#include "audio/ZAudioCalc.h"
#include "foundation/FrameInterfaces.h"
#include "foundation/RefTime.h"
#include "video/FrameContent.h"

namespace nolvaret {

// For one thread at a time.
class SoundBlocks {
public:
    // speed: of playback; the sound gets shorter or longer by it.
    void Put(const FrameContent& input, const Z_AUD_PROPS& output, double frameRate, double speed);
    // Moves one frame's sound out, and sets its start and end. False: there is too little.
    bool Take(IZFFrame_I* frame, Z_TIME* time);
    bool HasFrame() const { return frameBytes_ > 0 && buffer_.GetBytesFor(nullptr, 0) >= frameBytes_; }
    void Fill();    // no more sound follows: silence fills the last frame
    double Milliseconds() const { return buffer_.GetDurationExact() / kMillisecond; }

private:
    ZAudioBuffer2 buffer_;    // in the output's format
    ZAudioCalc clock_;
    int64_t frameBytes_ = 0;
    int64_t mediaEnd_ = 0, inputEnd_ = 0;    // where the last input ends in the media, and in output time
    int64_t next_ = kNoTime;                 // where the next frame begins
};

}    // namespace nolvaret
