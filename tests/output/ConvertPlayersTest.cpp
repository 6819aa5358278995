// The converter inside a playlist, in the mode that clients get.
#include <gtest/gtest.h>

#include <latch>

#include "tests/output/TestPlayers.h"

namespace nolvaret {
namespace {

class ConvertPlaylist : public testing::Test {
protected:
    // The format is set before the list opens. PAL means 25 frames a second, from which the counts
    // in these tests follow.
    void SetUp() override {
        Z_VID_PROPS video{};
        video.eVideoFormat = eZVF_PAL;
        FormatSlots::Stored<Z_VID_PROPS> stored;
        list->Formats().SetVideo(eZFT_Convert, &video, &stored);
        list->Open();
        GoOnAir(item);
    }
    // The receiver is set last, so that the item can't send frames before the list knows it as its
    // current source.
    void GoOnAir(const ComPtr<TestReader>& next) {
        list->onAir.Set(ComPtr<IUnknown>(next->Identity()));
        list->PackerCurrentSourceSet_I(0, nullptr, next->Identity(), u"clip");
        next->PackerReceiverSet_I(list->Identity(), 0);
    }

    ComPtr<TestPlaylist> list = MakeObject<TestPlaylist>();
    ComPtr<TestReader> item = MakeObject<TestReader>();
    // Needs the list, so it must be declared after it: members are initialised in the order of
    // their declaration.
    Record record = list->record;
};

TEST_F(ConvertPlaylist, ATimedPauseRepeatsOnePicture) {
    item->Put(StreamFrame(0));
    // Two seconds are 50 frames. Frame 0 shows picture 0, frames 1 to 50 show picture 1 with the
    // pause flag, frame 51 shows it once more without, and frame 52 goes on with picture 2: 53 in
    // all.
    list->SetRunState_I(2, eRS_Paused);
    EXPECT_EQ(item->Play({StreamFrame(1), StreamFrame(2)}).get(), S_OK);
    record.WaitForFrames(53);
    const auto frames = record.Frames();
    ASSERT_EQ(frames.size(), 53u);
    for (size_t i = 1; i <= 51; ++i) {
        EXPECT_EQ(frames[i].brightness, 1) << i;
        EXPECT_EQ(frames[i].audioBytes, 1920 * 4);
        EXPECT_EQ((frames[i].flags & eZFF_Pause) == eZFF_Pause, i <= 50) << i;
    }
    EXPECT_EQ(frames[52].brightness, 2);
    EXPECT_EQ(record.Events(), std::vector<std::string>{"clip:start pause-done"});
}

TEST_F(ConvertPlaylist, ANewItemBeginsWithABreakAndItsOwnSound) {
    for (int i = 0; i < 3; ++i) item->Put(StreamFrame(i));
    ComPtr<TestReader> next = MakeObject<TestReader>();
    // The old item loses its receiver before the new one goes on air, so that the two never feed
    // the list together.
    item->PackerReceiverSet_I(nullptr, 0);
    GoOnAir(next);
    for (int i = 0; i < 3; ++i) next->Put(StreamFrame(100 + i));
    record.WaitForFrames(6);
    const auto frames = record.Frames();
    for (int i = 0; i < 6; ++i) {
        EXPECT_EQ(frames[i].brightness, i < 3 ? i : 97 + i);
        // In these frames the sound is numbered one above the picture, so old sound under a new
        // picture would show. At i = 3 the picture is 100 and the sound 101.
        EXPECT_EQ(frames[i].sample, frames[i].brightness + 1);
        EXPECT_EQ(frames[i].flags & eZFF_Break, i % 3 == 0 ? 1u : 0u) << i;
    }
}

TEST_F(ConvertPlaylist, MayBeClosedFromInsideAFrame) {
    std::latch closed(1);
    std::atomic<bool> first{true};
    list->onFrame = [&](IZFFrame_I*) {
        // Close may be called once, in the first frame, and later frames return here.
        if (!first.exchange(false)) return;
        list->Close();
        closed.count_down();
    };
    auto playing = item->Play({StreamFrame(0), StreamFrame(1), StreamFrame(2)});
    closed.wait();
    // The result doesn't matter, but Play has to come to an end although its list was closed in
    // the middle of a frame.
    playing.wait();
}

}    // namespace
}    // namespace nolvaret
