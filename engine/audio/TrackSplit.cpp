/*
 * Converts between a split mask, the channel counts of tracks and their text form, with the counts
 * as the step between mask and text.
 */
#include "audio/TrackSplit.h"

#include <algorithm>

#include "formats/AudioProps.h"
#include "foundation/TextLists.h"

namespace nolvaret {

// With bit 1 set and 6 channels, the first track ends at 2 and the rest closes at 6, which gives 2
// and 4. No channels give an empty list.
std::vector<int> SplitBitsToCounts(uint32_t bits, int channels) {
    channels = std::min(channels, kMaxAudioChannels);
    std::vector<int> counts;
    for (int first = 0, end = 1; end <= channels; ++end) {
        if (end < channels && !(bits & SplitBitAfter(end))) continue;
        counts.push_back(end - first);
        first = end;
    }
    return counts;
}

// Counts of 2, 6 and 4 end at channels 2, 8 and 12 and so set bits 1, 7 and 11.
uint32_t CountsToSplitBits(std::span<const int> counts) {
    uint32_t bits = 0;
    int channels = 0;
    for (int count : counts) {
        if (count < 1) continue;
        if (count > kMaxAudioChannels - channels) break;
        channels += count;
        bits |= SplitBitAfter(channels);
    }
    return bits;
}

uint32_t ParseTrackSplit(std::string_view text) { return CountsToSplitBits(ParseIntList(text)); }

std::string SplitBitsToText(uint32_t bits, int channels) { return FormatIntList(SplitBitsToCounts(bits, channels)); }

}    // namespace nolvaret
