// Which channel goes where: fold-down rules, and maps given as text.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "audio/ZChannelsBuffer.h"
#include "formats/ChannelSides.h"

namespace nolvaret {

// How tracks and converters fold `count` channels into `target`: calls add(from, to) for each sum, in order. Into two,
// each goes where `sides` says. Without that the queue of sound has rules of its own (ZChannelsBuffer::MixDown); both
// agree on three and six into two and on anything into one.
template <class Add>
void FoldChannels(int count, int target, Add add, const ChannelSides& sides = {}) {
    if (target == 1) {
        for (int c = 1; c < count; ++c) add(c, 0);
        return;
    }
    if (target == 2 && sides.AreOf(count)) {
        for (int c = 2; c < count; ++c) {
            if (sides.left >> c & 1) add(c, 0);
            if (sides.right >> c & 1) add(c, 1);
        }
        return;
    }
    auto gone = [&](int channel) { return count > channel && target <= channel; };
    if (gone(2)) add(2, 0), add(2, 1);
    if (gone(3)) add(3, 0), add(3, 1);
    if (gone(4)) add(4, 0);
    if (gone(5)) add(5, 1);
    const bool surround = target >= 6;    // further channels also reach the surrounds, as long as those exist
    if (gone(6)) {
        add(6, 0);
        if (surround) add(6, 4);
    }
    if (gone(7)) {
        add(7, 1);
        if (surround) add(7, 5);
    }
    if (gone(8)) add(8, surround ? 4 : 0), add(8, surround ? 5 : 1);
    if (gone(9)) {
        add(9, 0);
        if (surround) add(9, 4);
    }
    if (gone(10)) {
        add(10, 1);
        if (surround) add(10, 5);
    }
}

// Spreads n blocks over m places: widened, the places between are zero; narrowed, blocks are left out. Widening may run
// in place.
void SpreadChannels(const void* source, size_t n, void* destination, size_t m, size_t blockBytes);

// Channel indices as in "0, 0, 3"; all channels in order for a text without any. Nothing for a count below 1.
std::vector<int> ParseChannelMap(int count, std::string_view text);

// The planes that a map names, null for channels that aren't there; at most 128.
std::vector<uint8_t*> ChannelMapView(ZChannelsBuffer& buffer, std::string_view map, size_t offset = 0);

// Copies mapped channels; whatever else the destination held is lost. At most `maximum` bytes, if it isn't 0.
void CopyChannelsLocked(ZChannelsBuffer& source, ZChannelsBuffer& destination, std::string_view sourceMap,
                        std::string_view destinationMap, size_t maximum = 0);

}    // namespace nolvaret
