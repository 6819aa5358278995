// The converter's sound queue. Input frames put their sound in, and each output frame takes as much as it lasts.
#pragma once
#include "audio/AudioFeeder.h"
#include "foundation/FrameInterfaces.h"
#include "foundation/RefTime.h"
#include "output/HeardSource.h"
#include "platform/system/Lock.h"
#include "proptree/Node.h"
#include "video/FrameContent.h"

namespace nolvaret {

// How an input's sound follows what was heard before.
struct SoundSeam {
    bool splices = false;       // its frame begins a stretch of pictures, but the sound goes on, as in a transition
    bool bringsRest = false;    // also with the end of the last sound, which a change of the sample rate holds back
    int32_t heard = 0;          // it begins with so many samples of the output that were heard; see kHeardSound
};

// One thread puts sound in, another may take it out. `statistics` may be empty. `output` is the object's output
// format; if it describes no sound, frames leave without.
class ConverterSound {
public:
    using Statistics = XMLParse::XMLNodePtr;

    void Reset();    // a new stretch begins: empties the queue
    // What the last input lacks for its output frame doesn't come before the transition's: it is made up.
    void EndBeforeMix();
    // The next frame is another source's. Without that a live Break passes for one inside the stream.
    void BeginNext();

    // ---- Pictures are converted ----

    // speed: of playback; the sound gets shorter or longer by it. end: where the input ends on the timeline of the
    // output frames, in 100 ns.
    void Put(const FrameContent& input, const Z_AV_PROPS& output, double speed, int64_t end,
             const Statistics& statistics, const SoundSeam& seam = {});
    // Whether that takes away what the frame before still needs: the input has no sound, or begins a stretch, and a
    // frame that did so too can't tell whose sound is its own.
    bool DropsRest(const FrameContent& input, const SoundSeam& seam);
    // Gives the frame the sound of its time, and writes the sound's format into `props`, whose frame rate counts.
    HRESULT Take(const Z_TIME& time, IZFFrame_I* frame, Z_AV_PROPS* props, const Statistics& statistics);
    // The same for the last picture, which goes out again for lack of a new one: silence, since all sound that has come
    // is that of the next ones.
    HRESULT Stand(const Z_TIME& time, IZFFrame_I* frame, Z_AV_PROPS* props, const Statistics& statistics);

    // ---- Pictures pass as they are ----

    // Converts the frame's sound to the output format. Clears the meters in `output` if it is removed or is silence.
    // isSteady: the output has a frame rate of its own, and each frame gets exactly its sound.
    void Convert(const FrameContent& input, const SoundSeam& seam, bool isSteady, IZFFrame_I* frame, Z_AV_PROPS* output,
                 const Statistics& statistics);

    // ---- Sound without pictures ----

    // The samples of the next frame, which lasts that long in 100 ns; Count when it goes out.
    int32_t NextSamples(const Z_AUD_PROPS& format, double duration);
    void CountSamples(const Z_AUD_PROPS& format, double duration);

    // ---- Each frame before it goes out ----

    // A muted pause and a feed that has run dry leave their last picture standing in silence: what is heard fades out
    // there, and in again behind it. standsIn: see kStandsInTag; also what Stand has made.
    void JoinSilence(uint32_t flags, bool isFeed, bool standsIn, const Z_AUD_PROPS& format, IZFFrame_I* frame);

    // An output frame of that time is left out: so is what has come of its sound.
    void LeaveOut(const Z_TIME& time);
    // The last frame with sound hasn't gone out.
    void PutBack();
    // The last frame was longer than what the item had for it, as at its end: for so long, in 100 ns, its sound is made
    // up. Negative: it was shorter, and so much of the item's sound is still to be heard. In the item's time, whatever
    // its speed.
    int64_t MadeUp();
    // The last picture stands, and nothing is heard.
    bool StandsInSilence();

private:
    // The sound of a live source goes on over its own Breaks.
    bool GoesOnLive(uint32_t flags) const REQUIRES(lock_) { return (flags & eZFF_Live) && wasLive_; }
    void Begin(const SoundSeam& seam) REQUIRES(lock_);
    void PutSound(const FrameContent& input, const SoundSeam& seam, const Z_AV_PROPS& output, double speed, int64_t end,
                  const Statistics& statistics) REQUIRES(lock_);
    void Align(int64_t start) REQUIRES(lock_);
    HRESULT TakeSound(const Z_TIME& time, double duration, IZFFrame_I* frame, Z_AV_PROPS* props,
                      const Statistics& statistics) REQUIRES(lock_);
    int32_t FindLead(const Z_AUD_PROPS& source, double inputRate, double outputRate) const REQUIRES(lock_);
    int64_t FindUnheard(int32_t left) const REQUIRES(lock_);
    void SetFormat(const Z_AUD_PROPS& wanted) REQUIRES(lock_);
    void LimitDelay(const Z_AV_PROPS& input, const Z_AV_PROPS& output, double speed, const Statistics& statistics)
        REQUIRES(lock_);
    void PlayAhead(const AudioShare& share, uint8_t* block) REQUIRES(lock_);
    void PutFiller() REQUIRES(lock_);
    void WriteLengthStatistic(const Statistics& statistics) REQUIRES(lock_);

    Lock lock_;
    ZAudioBuffer2 buffer_ GUARDED_BY(lock_);    // in the wanted format
    AudioFeeder feeder_ GUARDED_BY(lock_);    // counts from the first frame to the last, whatever becomes of the buffer
    ZAudioCalc passThroughClock_ GUARDED_BY(lock_);    // sample counts of frames that pass
    struct Input {
        enum Place { Follows, Moved, BehindSilence };
        int32_t sourceRate = 0;    // in samples a second of the output
        double frameRate = 0;      // of the output
        double speed = 1;          // of playback
        int64_t end = 0;           // on the timeline of the output frames
        int32_t lead = 0;          // see AudioFeeder
        bool isLast = false;       // no other one may follow
        Place place = Follows;     // of its sound: see Align
    };
    Input last_ GUARDED_BY(lock_);    // that had sound
    struct Join {
        bool goesOn = false;       // the sound behind the buffer's mark follows that before it
        bool isSpliced = false;    // as in a transition
        int32_t ahead = 0;         // samples behind the mark that have been heard all the same
    };
    Join join_ GUARDED_BY(lock_);               // where the last stretch began
    bool wasLive_ GUARDED_BY(lock_) = false;    // the last input, from the same source
    int64_t madeUp_ GUARDED_BY(lock_) = 0;      // see MadeUp
    FrameSound ending_ GUARDED_BY(lock_);       // the last frame's, if its end was made up
    HeardSource heard_ GUARDED_BY(lock_);       // up to the last frame
    HeardSource before_ GUARDED_BY(lock_);      // without that
};

}    // namespace nolvaret
