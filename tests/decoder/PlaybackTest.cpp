// Whole films through the reader: every picture once, at its time, with its sound.
#include <gtest/gtest.h>

#include <random>

#include "tests/decoder/Player.h"
#include "tests/media/Clips.h"

namespace nolvaret {
namespace {

TEST(Playback, EveryPictureOnceWithItsSound) {
    Player player(MakeClip({.rate = 30000, .rateDivisor = 1001}));
    ASSERT_EQ(player.opened, S_OK);
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 100);
    for (int i = 0; i < 100; ++i) {
        EXPECT_EQ(frames[i].number, i);
        EXPECT_NEAR(frames[i].start, i * 1001 * kSecond / 30000.0, 1);
        EXPECT_EQ(frames[i].end, i < 99 ? frames[i + 1].start : frames[i].end);
        EXPECT_EQ(frames[i].samples, i % 5 == 0 || i % 5 == 2 ? 1601 : 1602) << i;
        EXPECT_EQ(frames[i].IsBreak(), i == 0);
        EXPECT_EQ(!!(frames[i].flags & eZFF_Last), i == 99);
    }
    EXPECT_EQ(player.receiver->Ends(), 1);
}

}    // namespace
}    // namespace nolvaret
