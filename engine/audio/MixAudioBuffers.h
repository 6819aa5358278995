// Cross-fades of sound.
#pragma once
#include <string_view>

#include "audio/ZAudioBuffer2.h"

namespace nolvaret {

// A linear gain for each side. The other side of a cross-fade changes by the opposite step, which is what a step of
// -1.0 or less stands for on the destination.
struct MixGain {
    double gain = 1, step = 0;    // at the first sample; change from sample to sample
};

// Adds `source` onto `destination`, each with its gain, and leaves the source as it is. Maps name the channels that
// meet, all in order for an empty one. Mixes what both hold, at most `maximum` samples if that is above 0, and returns
// their number; -1 for different sample rates. An empty destination without a format takes the source's. A source that
// starts at gain 0 adds nothing; the destination gets its gain all the same.
int32_t MixAudioBuffers(ZAudioBuffer2& destination, ZAudioBuffer2* source, int32_t maximum, MixGain sourceGain,
                        MixGain destinationGain, std::string_view sourceMap = {}, std::string_view destinationMap = {});

}    // namespace nolvaret
