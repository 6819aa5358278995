// What a client can see of a list's output beside the pictures and sound of its films.
#include "tests/playlist/KeptFrames.h"

namespace nolvaret {
namespace {

// Only a frame that is converted keeps a record of levels.
TEST(ListOutput, ShowsNoLevelsWhileItsSoundIsSwitchedOff) {
    for (bool converts : {false, true}) {
        KeepingList list;
        const Z_AUD_PROPS off{-1, 48000, 16, 0};
        ASSERT_EQ(list.playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &off), S_OK);
        if (converts) list.Set("object::mirror", "horz");
        list.Add(MakeSteadyClip(10));
        const KeptFrame last = list.PlayToEnd().back();
        const Z_AUDIO_LOUDNESS& levels = last.props.ancData.audOutput;
        EXPECT_EQ(last.audioBytes, 0) << converts;
        EXPECT_EQ(levels.nValidChannels, converts ? 2 : 0);
        EXPECT_EQ(levels.arrRMS[1], converts ? -100 : 0);
    }
}

TEST(ListOutput, TellsWhatIsLeftOfATimedStop) {
    TestList list;
    list.playlist->PlaylistBackgroundSet(nullptr, u"black", nullptr, nullptr);
    list.Add("red");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
    list.file->FilePlayStop(1e6);
    list.record.WaitForFrames(list.record.Frames().size() + 10);
    eZState state = eZS_Closed;
    double remaining = 0;
    EXPECT_EQ(list.file->FileStateGet(&state, &remaining), S_OK);
    EXPECT_EQ(state, eZS_Stopped);
    EXPECT_THAT(remaining, testing::AllOf(testing::Gt(9e5), testing::Lt(1e6)));
}

}    // namespace
}    // namespace nolvaret
