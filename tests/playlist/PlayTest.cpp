#include "tests/playlist/ListTools.h"

using namespace nolvaret;
using testing::ElementsAre;

TEST(Playlist, ShowsItsBackgroundThenItsItems) {
    TestList list;
    EXPECT_EQ(list.file->FilePlayStart(), S_OK);
    list.record.WaitForFrames(3);
    EXPECT_EQ(list.State(), eZS_Stopped);
    list.Add("red", "out=1");
    EXPECT_EQ(list.file->FilePlayStart(), S_OK);
    EXPECT_EQ(list.State(), eZS_Running);
    list.record.WaitForFrames(30);
    list.Close();
}
