// What each output frame takes from the queue of sound: from the first frame to the last one exactly what it lasts,
// whatever the pictures do.
#pragma once
#include <nolvaret/Records.h>

#include <cstdint>

#include "audio/ZAudioBuffer2.h"
#include "audio/ZAudioCalc.h"

namespace nolvaret {

// The part of one frame, in samples but for `bytes`. First comes the lead, then the sound.
struct AudioShare {
    int64_t bytes = 0;         // of the frame's block, which starts as silence
    int32_t lead = 0;          // by so much the sound of a new stretch begins later
    int32_t tail = 0;          // of the lead: the sound before the break plays on
    int32_t dropped = 0;       // what is left of that sound
    int32_t samples = 0;       // of sound
    int32_t missing = 0;       // behind it
    bool notEnough = false;    // more than a matter of rounding is missing
};

// One for each output. The queue's owner holds its lock from Plan to Take.
class AudioFeeder {
public:
    // duration: of the frame, in 100 ns. Few frames last a whole number of samples; the fractions add up, also over
    // breaks. A break drops the sound before the queue's first mark; other frames take nothing from behind it.
    // lead: how much later than its picture the sound behind the break may begin, for a queue that never runs short.
    AudioShare Plan(ZAudioBuffer2& buffer, double duration, bool isBreak, int32_t lead);
    // Moves the sound into the frame's block. Until it begins its first sample stands; what is missing behind it is
    // filled with its end, played backwards: an item's last frame may last longer than its sound, and silence would be
    // heard as a click.
    static void Take(ZAudioBuffer2& buffer, const AudioShare& share, uint8_t* block);

    // The samples of the next frame, and the same for one whose sound doesn't come from the queue.
    int32_t Next(const Z_AUD_PROPS& format, double duration) const;
    int32_t Count(const Z_AUD_PROPS& format, double duration);
    void PutBack() { clock_ = before_; }    // the last frame that was counted hasn't gone out

private:
    ZAudioCalc clock_, before_;
};

}    // namespace nolvaret
