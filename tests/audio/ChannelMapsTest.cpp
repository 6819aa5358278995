/*
 * Checks how channels are dealt out when source and target differ in number: folded together,
 * spread in blocks, or mapped by a text. FoldChannels only names pairs and leaves the adding to
 * its callback, whereas SpreadChannels and CopyChannelsLocked move the samples themselves.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "audio/ChannelMaps.h"

namespace nolvaret {
namespace {

TEST(ChannelMaps, FoldsSurplusChannels) {
    const struct {
        int from, to;
        std::vector<int> want;    // of channels that hold 1, 2, 4, 8 and so on
    } cases[] = {
        {6, 2, {1 + 4 + 8 + 16, 2 + 4 + 8 + 32}},
        {8, 6, {1 + 64, 2 + 128, 4, 8, 16 + 64, 32 + 128}},
        {8, 7, {1, 2 + 128, 4, 8, 16, 32 + 128, 64}},
        {9, 5, {1 + 64 + 256, 2 + 32 + 128 + 256, 4, 8, 16}},
        {4, 3, {1 + 8, 2 + 8, 4}},
        {11, 8, {1 + 512, 2 + 1024, 4, 8, 16 + 256 + 512, 32 + 256 + 1024, 64, 128}},
        {5, 1, {31}},
        {2, 6, {1, 2, 0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        std::vector<int> sums(size_t(std::max(c.from, c.to)));
        // One bit for a channel, so a sum shows which channels went into it: 9 in the case from 4
        // to 3 is 1 + 8, the first and the fourth.
        for (int i = 0; i < c.from; ++i) sums[size_t(i)] = 1 << i;
        FoldChannels(c.from, c.to, [&](int from, int to) { sums[size_t(to)] += sums[size_t(from)]; });
        sums.resize(size_t(c.to));
        EXPECT_EQ(sums, c.want) << c.from << " to " << c.to;
    }
}

TEST(ChannelMaps, SpreadsBlocks) {
    auto spread = [](std::vector<int16_t> blocks, size_t m) {
        const size_t n = blocks.size();
        // Source and target are the same memory, which must hold the larger count; a -1 in the
        // result would be a block left unwritten.
        blocks.resize(std::max(n, m), -1);
        SpreadChannels(blocks.data(), n, blocks.data(), m, 2);
        blocks.resize(m);
        return blocks;
    };
    EXPECT_EQ(spread({1, 2}, 6), (std::vector<int16_t>{1, 0, 0, 2, 0, 0}));
    EXPECT_EQ(spread({1, 2, 3}, 4), (std::vector<int16_t>{1, 2, 3, 0}));
    // Two groups of three go into two groups of two, so the third block of a group is dropped.
    EXPECT_EQ(spread({1, 2, 3, 4, 5, 6}, 4), (std::vector<int16_t>{1, 2, 4, 5}));
}

TEST(ChannelMaps, MapsByText) {
    EXPECT_EQ(ParseChannelMap(4, "3, 3, 0"), (std::vector<int>{3, 3, 0}));
    EXPECT_EQ(ParseChannelMap(4, ""), (std::vector<int>{0, 1, 2, 3}));
    EXPECT_TRUE(ParseChannelMap(0, "1").empty());

    ZChannelsBuffer source, copy;
    source.Allocate(2, 3, false);
    for (int c = 0; c < 3; ++c) *source.Plane<int16_t>(c) = int16_t(c + 1);
    // The first text names sources, the second their targets: 2 goes to 1, and 0 to 0. Source 9
    // doesn't exist and adds nothing, yet the copy gets 10 channels.
    CopyChannelsLocked(source, copy, "2, 9, 0", "1, 0, 0");
    ASSERT_EQ(copy.GetChannels(), 10);
    EXPECT_EQ(*copy.Plane<int16_t>(0), 1);
    EXPECT_EQ(*copy.Plane<int16_t>(1), 3);
    EXPECT_EQ(*copy.Plane<int16_t>(9), 0);
}

}    // namespace
}    // namespace nolvaret
