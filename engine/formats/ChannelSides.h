// On which side each channel of a film is heard where there are only two.
#pragma once
#include <cstdint>

#include "foundation/FrameInterfaces.h"

namespace nolvaret {

// A bit for each channel, and both for one in the middle. The first two channels are the left and the right one. None:
// not known.
struct ChannelSides {
    uint32_t left = 0, right = 0;

    bool AreOf(int channels) const {
        return channels > 2 && channels < 32 && (left | right) == (uint32_t{1} << channels) - 1;
    }
};

// Of mono streams. None for three or six: those have a centre.
ChannelSides SidesOfPairs(int channels);

// As frames carry them.
ChannelSides ReadSides(IZFrame* frame);
void WriteSides(const ChannelSides& sides, IZFrame* frame);

}    // namespace nolvaret
