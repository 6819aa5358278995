// Leaves out or repeats a part of a running sound without a click.
#pragma once
#include "audio/ZAudioBuffer2.h"

namespace nolvaret {

// The buffer would be heard from one sample on, and will be heard from another: what begins there is faded in from what
// would have been.
void SpliceSound(ZAudioBuffer2& buffer, int32_t from, int32_t to);

// The same for good: what lies between is removed.
void CutSound(ZAudioBuffer2& buffer, int32_t from, int32_t to);

// The sound behind that place gets so many samples longer, and still ends as it did: more sound can follow. False: it
// is too short for that.
bool StretchSound(ZAudioBuffer2& buffer, int32_t from, int32_t samples);

}    // namespace nolvaret
