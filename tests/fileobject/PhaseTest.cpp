// Whether a file object knows if frames can still come, and gives them again once a client has asked for more.
#include <gmock/gmock.h>

#include "tests/fileobject/FileTools.h"

using namespace nolvaret;

namespace {

const std::string& TwentyFrames() {
    static const std::string path = MakeClip({.name = "phase.mp4", .frames = 20});
    return path;
}

}    // namespace

TEST(FilePhase, FollowsStartEndAndClose) {
    TestFile player;
    EXPECT_EQ(player.Phase(), ePP_Closed);
    ASSERT_EQ(player.Load(TwentyFrames()), S_OK);
    ASSERT_EQ(player.object->ObjectStart(nullptr), S_OK);
    EXPECT_EQ(player.Phase(), ePP_Stopped);
    std::atomic<ePlayPhase> atEnd{ePP_Failed};
    player.owner->onEnd = [&] {
        atEnd = player.Phase();
        return S_OK;
    };
    ASSERT_EQ(player.Play(), S_OK);
    EXPECT_EQ(player.Phase(), ePP_Running);
    player.record.WaitForEvent("EOF stop");
    EXPECT_EQ(atEnd, ePP_Ended);    // told when it was so already
    EXPECT_EQ(player.Phase(), ePP_Ended);
    player.file->FilePlayStop(0);
    EXPECT_EQ(player.Phase(), ePP_Stopped);
    player.object->ObjectClose();
    EXPECT_EQ(player.Phase(), ePP_Closed);
    player.Load("/missing.mp4");
    EXPECT_TRUE(FAILED(player.Play()));
    EXPECT_EQ(player.Phase(), ePP_Failed);
}

TEST(FilePhase, AnEndIsOverOnceThereIsMoreToShow) {
    const struct {
        const char* what;
        std::function<void(TestFile&)> ask;
    } cases[] = {
        {"a seek", [](TestFile& player) { player.file->FilePosSet(0.2, 0); }},
        {"a seek to the last frame", [](TestFile& player) { player.file->FilePosSet(0.37, 0); }},
        {"a turn", [](TestFile& player) { player.file->FileRateSet(-1); }},
        {"another target", [](TestFile& player) { player.Load(TwentyFrames(), "in=0.4"); }},
        {"a later out point", [](TestFile& player) { player.file->FileInOutSet(0, 0.7); }},
    };
    for (const auto& [what, ask] : cases) {
        SCOPED_TRACE(what);
        TestFile player;
        player.Load(TwentyFrames(), "out=0.4");
        ASSERT_EQ(player.Play(), S_OK);
        player.record.WaitForEvent("EOF stop");
        uint64_t before = 0, after = 0;
        ASSERT_EQ(player.Phase(&before), ePP_Ended);
        player.record.Forget();
        ask(player);
        player.Phase(&after);
        EXPECT_GT(after, before);
        player.record.WaitForEvent("EOF stop");
        EXPECT_GE(player.record.Frames().size(), 1U);
        EXPECT_EQ(player.Phase(), ePP_Ended);
    }
}
