// Where the tracks of interleaved sound end. As a mask (Z_AUD_PROPS::nTrackSplitBits), bit c marks channel c as the
// last of a track; as text, "2, 6, 4" gives the channels of each track.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace nolvaret {

// The last channel always ends a track. Channels beyond 32 belong to none.
std::vector<int> SplitBitsToCounts(uint32_t bits, int channels);
// Skips counts below 1, and stops at the first one that would pass channel 32.
uint32_t CountsToSplitBits(std::span<const int> counts);

uint32_t ParseTrackSplit(std::string_view text);
std::string SplitBitsToText(uint32_t bits, int channels);

// The bit that ends a track after so many channels; none for a number outside 1 to 32.
constexpr uint32_t SplitBitAfter(int channels) { return channels >= 1 && channels <= 32 ? 1u << (channels - 1) : 0; }

// What is left of the tracks in the first so many channels.
constexpr uint32_t SplitBitsWithin(uint32_t bits, int channels) {
    const uint32_t last = SplitBitAfter(channels), inside = last | (last - 1);
    return bits & ~inside ? (bits & inside) | last : bits;
}

}    // namespace nolvaret
