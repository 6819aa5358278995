/*
 * Checks a buffer that keeps each channel of sound in a plane of its own while it grows, is
 * consumed from the front, mixed down, converted and appended to. Fill gives each channel its own
 * value, so sound that lands in the wrong one shows. Lengths and offsets are in bytes, whatever
 * the sample type.
 */
#include <gtest/gtest.h>

#include <vector>

#include "audio/ZChannelsBuffer.h"

namespace nolvaret {
namespace {

// Channel c holds c + 1 in every sample.
template <class Sample>
void Fill(ZChannelsBuffer& buffer, int channels, size_t samples) {
    buffer.Allocate(samples * sizeof(Sample), channels, false);
    for (int c = 0; c < channels; ++c) std::fill_n(buffer.Plane<Sample>(c), samples, Sample(c + 1));
}

TEST(ZChannelsBuffer, PrependsSilence) {
    for (int64_t silence : {200, 500, 100000}) {    // within what was consumed, beyond it, beyond the memory
        ZChannelsBuffer buffer;
        Fill<uint8_t>(buffer, 4, 1300);
        // These 300 bytes held sound, so giving them back as silence takes more than moving the
        // start back.
        buffer.Remove(300);
        ASSERT_EQ(buffer.GetLength(), 1000u);
        EXPECT_EQ(buffer.Remove(-silence), -silence);
        ASSERT_EQ(buffer.GetLength(), size_t(1000 + silence));
        for (int c = 0; c < 4; ++c) {
            EXPECT_EQ(buffer.GetChannelPtr(c)[silence - 1], 0);
            EXPECT_EQ(buffer.GetChannelPtr(c)[silence], c + 1);
            EXPECT_EQ(buffer.GetChannelPtr(c)[silence + 999], c + 1);
        }
    }
}

TEST(ZChannelsBuffer, KeepsSoundWhileItGrowsAndIsConsumed) {
    ZChannelsBuffer buffer;
    buffer.SetChannels(2);
    // Both counters run on across the rounds, and the second plane holds the complement, so a
    // lost, repeated or swapped sample shows at once.
    uint32_t written = 0, read = 0;
    for (int round = 0; round < 500; ++round) {
        const size_t count = size_t(round * 7 % 900), before = buffer.GetLength();
        buffer.SetLength(before + count * 4, -1, false);
        for (size_t i = 0; i < count; ++i, ++written)
            buffer.Plane<uint32_t>(0, before)[i] = written, buffer.Plane<uint32_t>(1, before)[i] = ~written;
        // A tenth, rounded up, stays behind each time, and has to survive the next growth.
        const size_t held = buffer.GetLength() / 4, take = held * 9 / 10;
        for (size_t i = 0; i < take; ++i, ++read) {
            ASSERT_EQ(buffer.Plane<uint32_t>(0)[i], read);
            ASSERT_EQ(buffer.Plane<uint32_t>(1)[i], ~read);
        }
        buffer.Remove(int64_t(take) * 4);
    }
}

TEST(ZChannelsBuffer, ChannelsThatAreNotThere) {
    ZChannelsBuffer buffer;
    Fill<uint8_t>(buffer, 2, 100);
    // A channel beyond the last one reads as silence for the whole length, while an offset beyond
    // the length gives null.
    EXPECT_EQ(std::vector<uint8_t>(buffer.GetChannelPtr(7), buffer.GetChannelPtr(7) + 100),
              std::vector<uint8_t>(100, 0));
    EXPECT_EQ(buffer.GetChannelPtr(0, 101), nullptr);
    // The number is cut to 128; added channels are silent and the old ones keep their sound.
    buffer.SetChannels(200);
    EXPECT_EQ(buffer.GetChannels(), 128);
    EXPECT_EQ(buffer.GetChannelPtr(127)[99], 0);
    EXPECT_EQ(buffer.GetChannelPtr(1)[99], 2);
}

TEST(ZChannelsBuffer, MixesDown) {
    // Channels are added without scaling: 6 to 2 gives 1 + 3 + 4 + 5 = 13 and 2 + 3 + 4 + 6 = 15,
    // and 8 to 6 gives 1 + 7 and 2 + 8. Asked for more channels, MixDown returns false but still
    // adds silent ones.
    const struct {
        int from, to;
        std::vector<float> want;
    } cases[] = {
        {6, 2, {13, 15}}, {6, 3, {1, 2, 7}},           {6, 4, {13, 15, 3, 4}}, {6, 1, {21}},
        {3, 2, {4, 5}},   {8, 6, {8, 10, 3, 4, 5, 6}}, {2, 4, {1, 2, 0, 0}},
    };
    for (const auto& c : cases) {
        ZChannelsBuffer floats, integers;
        Fill<float>(floats, c.from, 50);
        Fill<int16_t>(integers, c.from, 50);
        EXPECT_EQ(floats.MixDown(c.to, true), c.to < c.from);
        integers.MixDown(c.to, false);
        ASSERT_EQ(floats.GetChannels(), c.to);
        for (int i = 0; i < c.to; ++i) {
            EXPECT_EQ(floats.Plane<float>(i)[49], c.want[size_t(i)]) << c.from << " to " << c.to << ", channel " << i;
            EXPECT_EQ(integers.Plane<int16_t>(i)[49], c.want[size_t(i)]);
        }
    }
}

TEST(ZChannelsBuffer, CopiesAndAppends) {
    ZChannelsBuffer source, copy;
    Fill<int16_t>(source, 2, 10);
    // The last argument is the first channel written, so the two channels land in 2 and 3, with
    // silence before them.
    source.CopyConvert16To32f(copy, 0, 0, 2);
    ASSERT_EQ(copy.GetChannels(), 4);
    EXPECT_EQ(copy.Plane<float>(1)[9], 0);
    EXPECT_EQ(copy.Plane<float>(3)[9], 2.0f / 32768);
    copy.CopyConvert32fTo16(source, 2, 2);
    EXPECT_EQ(source.GetLength(), 20u);
    EXPECT_EQ(source.Plane<int16_t>(1)[9], 2);

    const int16_t plane[] = {5, 5};
    const void* planes[] = {plane};
    // One plane for two channels is refused unless the last argument allows it; then the other
    // channel gets silence.
    EXPECT_FALSE(source.AppendPlanar(1, planes, 4));
    EXPECT_TRUE(source.AppendPlanar(1, planes, 4, true));
    EXPECT_EQ(source.Plane<int16_t>(0)[11], 5);
    EXPECT_EQ(source.Plane<int16_t>(1)[11], 0);
}

}    // namespace
}    // namespace nolvaret
