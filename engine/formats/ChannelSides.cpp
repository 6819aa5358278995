/*
 * Assigns the channels of paired mono streams to left and right, and carries that assignment on
 * frames as a tagged block of bytes.
 */
#include "formats/ChannelSides.h"

#include <cstring>

#include "foundation/DataTag.h"

namespace nolvaret {

constexpr uint32_t kTag = DataTag("SIDE");

ChannelSides SidesOfPairs(int channels) {
    if (channels < 4 || channels == 6 || channels > 31) return {};
    // Even channels go left, odd ones right: 8 channels give 0x55 and 0xAA. The limit of 31 keeps
    // the shift defined.
    const uint32_t all = (uint32_t{1} << channels) - 1;
    return {all & 0x55555555, all & 0xAAAAAAAA};
}

ChannelSides ReadSides(IZFrame* frame) {
    ChannelSides sides;
    int32_t size = 0;
    const uint8_t* data = nullptr;
    if (SUCCEEDED(frame->FrameDataGet(kTag, &size, &data)) && size == sizeof sides) std::memcpy(&sides, data, size);
    return sides;
}

void WriteSides(const ChannelSides& sides, IZFrame* frame) {
    const bool isTold = sides.left || sides.right;
    frame->FrameDataSet(kTag, isTold ? sizeof sides : 0, &sides);
}

}    // namespace nolvaret
