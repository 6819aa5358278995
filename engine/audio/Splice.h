// Begins and ends a sound, or leaves out or repeats a part of it, without a click.
#pragma once
#include "audio/ZAudioBuffer2.h"

namespace nolvaret {

// The buffer would be heard from one sample on, and will be heard from another: what begins there is faded in from what
// would have been.
void SpliceSound(ZAudioBuffer2& buffer, int32_t from, int32_t to);

// What lies between is removed.
void DropSound(ZAudioBuffer2& buffer, int32_t from, int32_t to);

// The same without a click.
void CutSound(ZAudioBuffer2& buffer, int32_t from, int32_t to);

// So much silence comes before the sound.
void DelaySound(ZAudioBuffer2& buffer, int32_t samples);

// The sound behind that place gets so many samples longer, and still ends as it did: more sound can follow. False: it
// is too short for that.
bool StretchSound(ZAudioBuffer2& buffer, int32_t from, int32_t samples);

// The sound behind that place gets so many samples longer at its end, where no more follows: its last period is
// repeated. False: it is too short for that.
bool ExtendSound(ZAudioBuffer2& buffer, int32_t from, int32_t samples);

// The sound begins at that place: its first milliseconds are faded in.
void FadeInSound(ZAudioBuffer2& buffer, int32_t from);

// What has left a buffer last, for a sound that may end at any time.
class SoundEnd {
public:
    static int32_t FadeSamples(const Z_AUD_PROPS& format);    // a few milliseconds

    void Note(ZAudioBuffer2& buffer, int32_t samples);    // before they are removed from its front
    // The sound ends at that place, and silence follows. Its end is faded out; if the buffer holds less before that
    // place, the sound goes on a little as it was.
    void FadeOut(ZAudioBuffer2& buffer, int32_t end);

private:
    ZAudioBuffer2 last_;
};

}    // namespace nolvaret
