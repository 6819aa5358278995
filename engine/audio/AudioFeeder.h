// What each output frame takes from the queue of sound, so that sound runs on whatever the pictures do.
#pragma once
#include <nolvaret/Records.h>

#include <cstdint>

#include "audio/ZAudioBuffer2.h"
#include "audio/ZAudioCalc.h"

namespace nolvaret {

// The part of one frame.
struct AudioShare {
    int64_t bytes = 0;         // of the frame's block, which starts as silence
    int64_t offset = 0;        // where the sound begins in it
    int32_t samples = 0;       // of sound
    bool notEnough = false;    // the rest stays silent, and is not made up for later
};

// One for each stream of frames. The queue's owner holds its lock from Plan to Take.
class AudioFeeder {
public:
    // A shortage of less than 32 samples makes a shorter frame, and the next one longer, except at a break. A break
    // drops the sound before the queue's first mark; other frames take nothing from behind it.
    AudioShare Plan(ZAudioBuffer2& buffer, const Z_TIME& time);

    // Moves the sound into the frame's block.
    static void Take(ZAudioBuffer2& buffer, const AudioShare& share, uint8_t* block);

    void Reset() { clock_.Reset(); }

private:
    ZAudioCalc clock_;
};

}    // namespace nolvaret
