// Changes the delay of a running sound without a click.
#pragma once
#include "audio/ZAudioBuffer2.h"

namespace nolvaret {

// The first `skipped` samples of the buffer will be removed unheard. Inserts `gap` samples behind them, which are the
// sound that follows played backwards, and fades what will be heard first in from what would have been.
void SpliceSound(ZAudioBuffer2& buffer, int32_t skipped, int32_t gap);

}    // namespace nolvaret
