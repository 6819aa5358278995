// The sound of converted frames. It leaves them when they come in, and joins those that go out, which are others.
#pragma once
#include "audio/AudioFeeder.h"
#include "foundation/FrameInterfaces.h"
#include "foundation/RefTime.h"
#include "platform/system/Lock.h"
#include "proptree/Node.h"
#include "video/FrameContent.h"

namespace nolvaret {

// One thread puts sound in, another may take it out. `statistics` may be empty. Formats are those that the object
// wants; one that describes no sound leaves frames silent.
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
    // Gives a frame what belongs to its time, and the format.
    HRESULT Take(const Z_TIME& time, IZFFrame_I* frame, Z_AV_PROPS* props, const Statistics& statistics);

    // ---- There is only sound ----

    // Adds the sound, and moves the time back to the first sample that waits. Returns how many bytes a frame gets.
    int64_t PutSoundOnly(const FrameContent& input, const Z_AV_PROPS& output, Z_TIME* time);
    bool HasBlock(int64_t bytes);
    // Moves so much into the frame, and the time to its end. False when too little is left.
    bool TakeBlock(int64_t bytes, IZFFrame_I* frame, Z_TIME* time, const Statistics& statistics);

    // ---- Pictures pass as they are ----

    // Gives the frame its sound in the wanted format, in whose record the meters stay only when the sound does.
    void Convert(const FrameContent& input, IZFFrame_I* frame, Z_AV_PROPS* output, const Statistics& statistics);

private:
    void SetFormat(const Z_AUD_PROPS& wanted) REQUIRES(lock_);
    void LimitDelay(const Z_AV_PROPS& input, const Z_AV_PROPS& output, double speed, const Statistics& statistics)
        REQUIRES(lock_);
    void LeadIn(const Z_AV_PROPS& input, const Z_AV_PROPS& output, const Statistics& statistics) REQUIRES(lock_);
    void ShowLength(const Statistics& statistics) REQUIRES(lock_);

    Lock lock_;
    ZAudioBuffer2 buffer_ GUARDED_BY(lock_);    // in the wanted format
    AudioFeeder feeder_ GUARDED_BY(lock_);
    ZAudioCalc unpaired_ GUARDED_BY(lock_);       // counts for frames whose pictures aren't converted
    bool afterGap_ GUARDED_BY(lock_) = true;      // the last converted frame had no sound
    bool splices_ GUARDED_BY(lock_) = false;      // the next input
    bool isSpliced_ GUARDED_BY(lock_) = false;    // the next output that begins a stretch
    // Where the last input and the last block end, when there is only sound
    int64_t inputEnd_ GUARDED_BY(lock_) = 0, blockEnd_ GUARDED_BY(lock_) = kNoTime;
};

}    // namespace nolvaret
