/*
 * These tests cover two byte stores: a block that is 64-byte aligned and grows on demand, and a
 * ring that gives up its oldest bytes when new ones need the room. Each test takes one object
 * through a chain of calls, so the later expectations rest on the bytes and sizes that the earlier
 * calls left behind.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <numeric>

#include "foundation/BlobHolder.h"
#include "foundation/RingBuffer.h"

namespace nolvaret {
namespace {

using testing::ElementsAre;

TEST(CBLOBHolder, GrowsButKeepsALargeEnoughBlock) {
    CBLOBHolder block;
    EXPECT_EQ(block.Resize(0), S_FALSE);
    EXPECT_EQ(block.Resize(100), S_OK);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block.Data()) % 64, 0u);
    block.Fill(7);
    // The count runs past the end: of the 1000 bytes from offset 98 only 98 and 99 exist, so the
    // fill has to stop there.
    block.Fill(9, 98, 1000);
    block.Fill(1, 100);
    // A smaller size keeps the block and its bytes, which is why offsets 10 and 99 can still be
    // read below.
    EXPECT_EQ(block.Resize(10), S_FALSE);
    EXPECT_EQ(block.Data()[10], 7);
    EXPECT_EQ(block.Data()[99], 9);
    CBLOBHolder other = std::move(block);
    EXPECT_EQ(block.Data(), nullptr);
    // A failed growth gives up the old block too, so the holder ends empty.
    EXPECT_EQ(other.Resize(size_t{3} << 30), E_OUTOFMEMORY);
    EXPECT_EQ(other.Data(), nullptr);
    EXPECT_EQ(other.Size(), 0u);
}

TEST(CRingBuffer, KeepsTheLastBytes) {
    CRingBuffer ring;
    EXPECT_FALSE(ring.Write("", 0));
    EXPECT_FALSE(ring.Allocate(0));
    ASSERT_TRUE(ring.Allocate(8));
    uint8_t bytes[10];
    std::iota(bytes, bytes + 10, 1);
    size_t lost;
    EXPECT_TRUE(ring.Write(bytes, 5, &lost));
    EXPECT_EQ(lost, 0u);
    // Five bytes held and five new ones make 10 for 8 places, so the oldest two, 1 and 2, are
    // lost.
    EXPECT_TRUE(ring.Write(bytes + 5, 5, &lost));
    EXPECT_EQ(lost, 2u);
    EXPECT_FALSE(ring.Write(bytes, 9));

    uint8_t read[8];
    EXPECT_EQ(ring.Read(read, 99), 8u);
    EXPECT_THAT(read, ElementsAre(3, 4, 5, 6, 7, 8, 9, 10));
    EXPECT_EQ(ring.GetLength(), 8u);
    EXPECT_EQ(ring.Skip(3), 3u);
    EXPECT_TRUE(ring.WriteSilence(2, true));
    // Skipping 3 of 8 left five bytes, and the silence made them seven. The last element of the
    // array keeps the 10 from the read before.
    EXPECT_EQ(ring.Read(read, 8), 7u);
    EXPECT_THAT(read, ElementsAre(6, 7, 8, 9, 10, 0x80, 0x80, 10));
    EXPECT_EQ(ring.Skip(8), 7u);
    EXPECT_EQ(ring.GetLength(), 0u);
}

TEST(CRingBuffer, TakesItsBytesToAnotherSize) {
    CRingBuffer ring;
    uint8_t bytes[] = {1, 2, 3, 4, 5, 6}, read[8] = {};
    ASSERT_TRUE(ring.Reserve(4));
    ring.Write(bytes, 4);
    ring.Write(bytes + 4, 2);    // wraps around
    EXPECT_TRUE(ring.Reserve(3));
    EXPECT_EQ(ring.GetCapacity(), 4u);
    EXPECT_FALSE(ring.Reserve(0));
    ASSERT_TRUE(ring.Reserve(8));
    EXPECT_EQ(ring.Read(read, 8), 4u);
    EXPECT_THAT(read, ElementsAre(3, 4, 5, 6, 0, 0, 0, 0));
    // The second argument allows shrinking: of 3, 4, 5, 6 the oldest three stay and the 6 is
    // dropped.
    ASSERT_TRUE(ring.Reserve(3, true));
    EXPECT_EQ(ring.GetCapacity(), 3u);
    EXPECT_EQ(ring.Read(read + 4, 8), 3u);
    EXPECT_THAT(read, ElementsAre(3, 4, 5, 6, 3, 4, 5, 0));
}

}    // namespace
}    // namespace nolvaret
