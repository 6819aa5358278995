// The converter's sound queue. Input frames put their sound in, and each output frame takes as much as it lasts.
#pragma once
#include "audio/AudioFeeder.h"
#include "foundation/FrameInterfaces.h"
#include "foundation/RefTime.h"
#include "platform/system/Lock.h"
#include "proptree/Node.h"
#include "video/FrameContent.h"

namespace nolvaret {

// One thread puts sound in, another may take it out. `statistics` may be empty. `output` is the object's output
// format; if it describes no sound, frames leave without.
class ConverterSound {
public:
    using Statistics = XMLParse::XMLNodePtr;

    // A new stretch of converted frames begins.
    void Restart();
    void Reset();
    // The next frame begins a stretch of pictures, but its sound goes on from the last frame's, as in a transition.
    // Where the new stretch needs another lead, that is spliced in: no silence, no jump.
    void SpliceNext();

    // ---- Pictures are converted ----

    // speed: of playback; the sound gets shorter or longer by it.
    void Put(const FrameContent& input, const Z_AV_PROPS& output, double speed, const Statistics& statistics);
    // Gives the frame the sound of its time span, and writes the sound's format into `props`.
    HRESULT Take(const Z_TIME& time, IZFFrame_I* frame, Z_AV_PROPS* props, const Statistics& statistics);

    // ---- There is only sound ----

    // Adds the sound, and moves the time back to the first sample that waits. Returns how many bytes a frame gets.
    int64_t PutSoundOnly(const FrameContent& input, const Z_AV_PROPS& output, Z_TIME* time);
    bool HasBlock(int64_t bytes);
    // Moves `bytes` into the frame and sets the end of `time`. False when too little is left.
    bool TakeBlock(int64_t bytes, IZFFrame_I* frame, Z_TIME* time, const Statistics& statistics);

    // ---- Pictures pass as they are ----

    // Converts the frame's sound to the output format. Clears the meters in `output` if it is removed or is silence.
    void Convert(const FrameContent& input, IZFFrame_I* frame, Z_AV_PROPS* output, const Statistics& statistics);

private:
    void SetFormat(const Z_AUD_PROPS& wanted) REQUIRES(lock_);
    void LimitDelay(const Z_AV_PROPS& input, const Z_AV_PROPS& output, double speed, const Statistics& statistics)
        REQUIRES(lock_);
    void InsertLeadIn(const Z_AV_PROPS& input, const Z_AV_PROPS& output, const Statistics& statistics) REQUIRES(lock_);
    void WriteLengthStatistic(const Statistics& statistics) REQUIRES(lock_);

    Lock lock_;
    ZAudioBuffer2 buffer_ GUARDED_BY(lock_);    // in the wanted format
    AudioFeeder feeder_ GUARDED_BY(lock_);
    ZAudioCalc passThroughClock_ GUARDED_BY(lock_);    // sample counts of pass-through and sound-only frames
    bool afterGap_ GUARDED_BY(lock_) = true;           // the last converted frame had no sound
    bool splicesInput_ GUARDED_BY(lock_) = false;      // the next input is spliced in
    bool splicesOutput_ GUARDED_BY(lock_) = false;     // so is the next Break frame of the output
    // Where the last input and the last block end, when there is only sound
    int64_t inputEnd_ GUARDED_BY(lock_) = 0, blockEnd_ GUARDED_BY(lock_) = kNoTime;
};

}    // namespace nolvaret
