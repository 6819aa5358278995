// Captured sound as further channels of a frame (takes frames).
#pragma once
#include <nolvaret/Frames.h>

#include <functional>
#include <span>

#include "audio/ZAudioCalc.h"
#include "audio/ZAudioInserter.h"

namespace nolvaret {

struct InsertOptions {
    // Of the device's channels in the frame, whose own make way. Those outside 0 to 31 are skipped; none: behind them.
    std::span<const int> positions;
    // From 1 on the frame waits for the device, at 0 for a quarter of its duration. Negative: it waits unless its
    // source has a clock of its own.
    int32_t master = -1;
    // False: the device's sound replaces the channels at `positions`, and the frame grows to 16 channels at most.
    bool insert = true;
};

// Changes the frame in place. The new channels are a track of their own, and silent after any failure of
// ZAudioInserter::Take; channels that were to be replaced then stay. A frame without sound gets as much as it lasts,
// counted by `clock`; E_INVALIDARG when that isn't known.
HRESULT InsertAudio(ZAudioInserter& inserter, IZFFrame* frame, const InsertOptions& options, ZAudioCalc& clock,
                    const std::function<bool()>& giveUp);

}    // namespace nolvaret
