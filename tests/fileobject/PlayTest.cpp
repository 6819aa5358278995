#include <gmock/gmock.h>

#include "tests/fileobject/FileTools.h"

using namespace nolvaret;
using testing::ElementsAre;

TEST(FilePlay, PlaysAFileToItsEnd) {
    TestFile player;
    ASSERT_EQ(player.Load(MakeClip({.frames = 50})), S_OK);
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    auto frames = player.record.Frames();
    ASSERT_EQ(frames.size(), 50u);
    for (int i = 0; i < 50; ++i) EXPECT_EQ(frames[i].number, i);
    EXPECT_THAT(player.record.Events(), ElementsAre("start", "end", "EOF stop"));
}

TEST(FilePlay, PlaysColours) {
    TestFile player(TestFile::Client);
    ASSERT_EQ(player.Load("red", "out=1"), S_OK);
    ASSERT_EQ(player.Play(), S_OK);
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(player.record.Frames().size(), 30u);
}
