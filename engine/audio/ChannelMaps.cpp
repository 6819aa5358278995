/*
 * Rearranges channels, either spreading blocks within memory or copying planes between buffers by
 * maps in text form. For a copy, ParseChannelMap turns each text into numbers, ChannelMapView
 * turns these into plane pointers, and the two lists are paired by index.
 */
#include "audio/ChannelMaps.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "foundation/TextLists.h"

namespace nolvaret {

void SpreadChannels(const void* source, size_t n, void* destination, size_t m, size_t blockBytes) {
    auto* from = static_cast<const uint8_t*>(source);
    auto* to = static_cast<uint8_t*>(destination);
    if (n > m) {
        // From 6 to 2 this takes blocks 0 and 3. A source never lies before its destination, so
        // going upwards works in place.
        for (size_t j = 0; j < m; ++j) std::memmove(to + j * blockBytes, from + j * n / m * blockBytes, blockBytes);
        return;
    }
    size_t end = m;    // from here on everything is in its place
    // Downwards, since destinations lie at or after their sources. From 2 to 6, block 1 goes to 3
    // and 4 and 5 are cleared; then block 0 stays and 1 and 2 are cleared.
    for (size_t i = n; i-- > 0;) {
        const size_t j = i * m / n;
        std::memmove(to + j * blockBytes, from + i * blockBytes, blockBytes);
        std::memset(to + (j + 1) * blockBytes, 0, (end - j - 1) * blockBytes);
        end = j;
    }
}

std::vector<int> ParseChannelMap(int count, std::string_view text) {
    if (count < 1) return {};
    std::vector<int> map = ParseIntList(text);
    if (map.empty()) {
        map.resize(size_t(count));
        std::iota(map.begin(), map.end(), 0);
    }
    return map;
}

std::vector<uint8_t*> ChannelMapView(ZChannelsBuffer& buffer, std::string_view map, size_t offset) {
    std::vector<uint8_t*> planes;
    for (int channel : ParseChannelMap(buffer.GetChannels(), map)) {
        if (planes.size() == ZChannelsBuffer::kMaxChannels) break;
        const bool exists = channel >= 0 && channel < buffer.GetChannels();
        // The null keeps the later entries at their index, on which the pairing relies.
        planes.push_back(exists ? buffer.GetChannelPtr(channel, offset) : nullptr);
    }
    return planes;
}

void CopyChannelsLocked(ZChannelsBuffer& source, ZChannelsBuffer& destination, std::string_view sourceMap,
                        std::string_view destinationMap, size_t maximum) {
    const std::vector<int> from = ParseChannelMap(source.GetChannels(), sourceMap);
    if (from.empty()) return;
    const size_t length = maximum > 0 ? std::min(source.GetLength(), maximum) : source.GetLength();
    // Sized by the highest source number, not by how many are named: a map of 0 and 5 gives 6
    // channels.
    const int highest = std::min(*std::max_element(from.begin(), from.end()), ZChannelsBuffer::kMaxChannels - 1);
    destination.Allocate(length, highest + 1, true);
    const std::vector<uint8_t*> in = ChannelMapView(source, sourceMap);
    // Taken after Allocate, because an empty map stands for the channels that the destination has
    // by then.
    const std::vector<uint8_t*> out = ChannelMapView(destination, destinationMap);
    for (size_t i = 0; i < std::min(in.size(), out.size()); ++i)
        if (in[i] && out[i]) std::memcpy(out[i], in[i], length);
}

}    // namespace nolvaret
