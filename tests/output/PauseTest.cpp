/*
 * Checks a paused output, first by calling PauseState alone and then through a TestFile that a
 * TestReader feeds. Play hands back a future while its frame may be held by the pause, so a test
 * waits on the record for the picture it expects, changes the run state, and asks the future for
 * its result once something has ended the hold. A pause set with 0 seconds has no end of its own,
 * so asking earlier would block. Callbacks that refer to a test's locals are taken off the file
 * before those locals go.
 */
#include <gtest/gtest.h>
#include <nolvaret/BStr.h>

#include <algorithm>
#include <latch>

#include "foundation/DataTag.h"
#include "tests/output/TestPlayers.h"

namespace nolvaret {
namespace {

using Frame = Record::Frame;

// Compares with the whole of eZFF_Pause, so a frame that had just a part of those bits wouldn't
// count as a repeat.
bool IsRepeat(const Frame& frame) { return (frame.flags & eZFF_Pause) == eZFF_Pause; }

TEST(PauseState, KnowsWhatFollowsWhat) {
    // The columns of after follow the order of this array, so the two must be changed together. A
    // flush outlives the pause: Running after PausedWaitBreak gives WaitBreak, since a Break is
    // still awaited. The last case asks for the value 2 and expects the state to stay as it was.
    const eRunState all[] = {eRS_Running, eRS_Paused, eRS_Step, eRS_PausedWaitBreak, eRS_WaitBreak};
    struct {
        eRunState wanted;
        eRunState after[5];
    } const cases[] = {
        {eRS_Running, {eRS_Running, eRS_Running, eRS_Running, eRS_WaitBreak, eRS_WaitBreak}},
        {eRS_Paused, {eRS_Paused, eRS_Step, eRS_Step, eRS_PausedWaitBreak, eRS_PausedWaitBreak}},
        {eRS_WaitBreak, {eRS_WaitBreak, eRS_PausedWaitBreak, eRS_PausedWaitBreak, eRS_PausedWaitBreak, eRS_WaitBreak}},
        {eRunState(2), {eRS_Running, eRS_Paused, eRS_Step, eRS_PausedWaitBreak, eRS_WaitBreak}},
    };
    for (auto& c : cases) {
        for (int before = 0; before < 5; ++before) {
            PauseState state;
            // The starting state is reached through Set itself: Step takes two calls with Paused,
            // PausedWaitBreak takes Paused and then WaitBreak. The comparison with >= below relies
            // on the order of the enum's values, which the ASSERT then confirms.
            if (all[before] != eRS_Running && all[before] != eRS_WaitBreak) state.Set(0, eRS_Paused);
            if (all[before] == eRS_Step) state.Set(0, eRS_Paused);
            if (all[before] >= eRS_PausedWaitBreak) state.Set(0, eRS_WaitBreak);
            ASSERT_EQ(state.Get(), all[before]);
            state.Set(0, c.wanted);
            EXPECT_EQ(state.Get(), c.after[before]) << c.wanted << " after " << before;
        }
    }
}

// CountDown answers true when the time is used up, and Finish then ends the pause unless it was
// renewed in between. Of 0.05 s, a frame of 0.04 s leaves 0.01 s, and the next frame uses that up.
TEST(PauseState, WhoeverPausesWhileOnePauseEndsIsPaused) {
    PauseState state;
    state.Set(0.05, eRS_Paused);
    EXPECT_FALSE(state.CountDown(kFrame));
    EXPECT_DOUBLE_EQ(state.GetRemaining(), 0.01);
    EXPECT_TRUE(state.CountDown(kFrame));
    state.Set(2, eRS_Paused);
    EXPECT_FALSE(state.Finish());
    EXPECT_DOUBLE_EQ(state.GetRemaining(), 2);
    state.Set(0, eRS_Running);

    state.Set(0.01, eRS_Paused);
    EXPECT_TRUE(state.CountDown(kFrame));
    // Renews the time without asking for a step, whereas one more Set with Paused would count as a
    // step too.
    state.PauseOn(3);
    EXPECT_FALSE(state.Finish());
    EXPECT_EQ(state.Get(), eRS_Paused);    // no other picture
    EXPECT_DOUBLE_EQ(state.GetRemaining(), 3);

    state.Set(0, eRS_Running);
    state.Set(0.01, eRS_Paused);
    EXPECT_TRUE(state.CountDown(kFrame));
    state.Set(0, eRS_WaitBreak);    // a flush doesn't make a pause endless
    EXPECT_TRUE(state.Finish());
    EXPECT_EQ(state.Get(), eRS_WaitBreak);
}

TEST(PauseState, CountsStepsAlsoBehindAFlush) {
    PauseState state;
    // Takes steps until TakeStep answers with another state, and so tells how many can be taken
    // right now.
    auto taken = [&] {
        int steps = 0;
        uint64_t turns = 0;
        while (state.TakeStep(&turns) == eRS_Step) ++steps;
        return steps;
    };
    for (int i = 0; i < 4; ++i) state.Set(0, eRS_Paused);    // the first one begins the pause
    EXPECT_EQ(taken(), 3);
    // One step is asked for before the flush and one behind it. Neither can be taken while a Break
    // is awaited, and both are still there when it has come.
    state.Set(0, eRS_Paused);
    state.Set(0, eRS_WaitBreak);
    state.Set(0, eRS_Paused);
    EXPECT_EQ(taken(), 0);
    state.BreakFrameCame();
    EXPECT_EQ(taken(), 2);
    state.Set(0, eRS_Paused);
    state.ForgetSteps();
    EXPECT_EQ(taken(), 0);
}

TEST(PauseState, StepsLeadOnFromThePictureThatStands) {
    PauseState state;
    // The first call begins the pause and the other two are steps, so Turn tells of two steps that
    // count from picture 7.
    for (int i = 0; i < 3; ++i) state.Set(0, eRS_Paused);
    state.StandAt(7);
    const PauseState::Ahead ahead = state.Turn();
    EXPECT_EQ(ahead.steps, 2);
    EXPECT_EQ(ahead.from, 7);
    // After a flush or the end of the pause no picture stands any more. A StandAt that comes late
    // mustn't bring it back, or steps would be counted from a picture that is gone.
    for (eRunState gone : {eRS_WaitBreak, eRS_Running}) {
        state.Set(0, gone);
        state.StandAt(7);    // by a thread that hasn't seen that yet
        EXPECT_FALSE(state.Turn().from);
    }
}

// Its flush comes later.
TEST(PauseState, WhatIsAskedForBehindASeekIsNothingForThePictureBeforeIt) {
    PauseState state;
    uint64_t turns = 0;
    state.Set(0, eRS_Paused);
    state.Set(0, eRS_Paused);
    {
        const std::function<bool()> isFlushed = [] { return true; };
        // While this scope lives, StandAt leaves no mark and TakeStep answers Paused without using
        // up the step. The closing brace ends it, and the same step can be taken behind it.
        const KeptFrameScope before(isFlushed);
        state.StandAt(7);
        EXPECT_EQ(state.TakeStep(&turns), eRS_Paused);
    }
    EXPECT_EQ(state.TakeStep(&turns), eRS_Step);
    EXPECT_FALSE(state.Turn().from);
}

// Connects a reader to an opened file whose state is set to paused. The run state is a separate
// thing, which the tests set themselves.
class Pause : public testing::Test {
protected:
    void SetUp() override {
        file->Open();
        file->state = eZS_Paused;
        reader->PackerReceiverSet_I(file->Identity(), 0);
    }
    void Resume() { file->SetRunState_I(0, eRS_Running); }

    ComPtr<TestFile> file = MakeObject<TestFile>();
    ComPtr<TestReader> reader = MakeObject<TestReader>();
    // A copy, yet it tells of frames that are shown later, so copies share what they hold. It is
    // initialised from file and has to be declared behind it.
    Record record = file->record;
};

TEST_F(Pause, CaptionsAndCuesComeOnce) {
    for (eZInterlace fields : {eZI_Progressive, eZI_Field1First}) {
        record.Clear();
        int captions = 0, cues = 0;
        file->onFrame = [&](IZFFrame_I* frame) {
            captions += SUCCEEDED(frame->FrameDataGet(DataTag("C608"), nullptr, nullptr));
            BStr cue;
            cues += SUCCEEDED(QueryFor<IZFSideData>(frame)->ZFStrGet(u"SCTE-35", cue.Put()));
        };
        const ComPtr<IZFFrame_I> held = StreamFrame(0, eZFF_Break, fields);
        held->FrameDataSet(DataTag("C608"), 4, "abcd");
        held.As<IZFSideData>()->ZFStrSet(u"SCTE-35", u"splice");
        // 0.2 s are five frames of 0.04 s. The same picture goes out at least that often, but its
        // captions and its cue may be found on one of these frames only, or a client would act on
        // them again and again.
        file->SetRunState_I(0.2, eRS_Paused);
        EXPECT_TRUE(SUCCEEDED(reader->Play({held}).get()));
        EXPECT_GE(record.Frames().size(), 5u);
        EXPECT_EQ(captions, 1);
        EXPECT_EQ(cues, 1);
        EXPECT_EQ(record.Events(), (std::vector<std::string>{"player:SCTE-35 splice", "ZPacker:start pause-done"}));
    }
    file->onFrame = nullptr;
}

// Its cue was told as it went to the converter, and hasn't gone out yet.
TEST_F(Pause, APictureThatIsTakenBackKeepsItsCue) {
    // The frames come at 25 a second, so half that rate brings the converter into play. A picture
    // can then wait there while the latch blocks the callback.
    Z_VID_PROPS half{};
    half.dblRate = 12.5;
    file->FormatVideoSet(eZFT_Convert, &half);
    std::latch letGo(1);
    std::atomic<int> cues{0};
    file->onFrame = [&](IZFFrame_I* frame) {
        letGo.wait();
        BStr cue;
        cues += SUCCEEDED(QueryFor<IZFSideData>(frame)->ZFStrGet(u"SCTE-35", cue.Put()));
    };
    const ComPtr<IZFFrame_I> held = StreamFrame(2);
    held.As<IZFSideData>()->ZFStrSet(u"SCTE-35", u"splice");
    reader->Put(StreamFrame(0, eZFF_Break));
    reader->Put(StreamFrame(1));
    reader->Put(held);
    std::future<HRESULT> next = reader->Play({StreamFrame(3)});
    // It waits for the callback, until the pause finds it there. On a busy machine either may come too late: then
    // nothing is taken back, and the same holds.
    next.wait_for(std::chrono::milliseconds(50));
    file->SetRunState_I(0.2, eRS_Paused);
    next.wait_for(std::chrono::milliseconds(50));
    letGo.count_down();
    EXPECT_TRUE(SUCCEEDED(next.get()));
    // Pictures may still be on their way when Play is done, so the cues are counted after the last
    // one is out.
    file->WaitShown_I();
    EXPECT_EQ(cues, 1);
    EXPECT_EQ(std::ranges::count(record.Events(), "player:SCTE-35 splice"), 1);
    file->onFrame = nullptr;
}

TEST_F(Pause, EachRepeatHasTheSoundOfOneFrameWhateverTheHeldOneHas) {
    // Too little and too much: a frame of 0.04 s at 48000 Hz has 1920 samples of 4 bytes. 100
    // samples must be filled up and 3000 cut, or sound and picture would run apart during a pause.
    for (int32_t samples : {100, 3000}) {
        record.Clear();
        const ComPtr<IZFFrame_I> held = StreamFrame(0, eZFF_Break);
        held->FrameAudioSet_I(samples * 4, nullptr);
        file->SetRunState_I(0.2, eRS_Paused);
        ASSERT_EQ(reader->Play({held}).get(), S_OK);
        const std::vector<Frame> frames = record.Frames();
        EXPECT_GE(std::count_if(frames.begin(), frames.end(), IsRepeat), 3) << samples;
        for (const Frame& frame : frames)
            if (IsRepeat(frame)) {
                EXPECT_EQ(frame.audioBytes, 1920 * 4) << samples;
            }
    }
}

TEST_F(Pause, EndsByItselfAfterItsTime) {
    // The time runs down by 0.04 s a frame, from 0.1 to 0.06 to 0.02, and the third frame uses up
    // the rest.
    file->SetRunState_I(0.1, eRS_Paused);
    ASSERT_EQ(reader->Play({StreamFrame(0), StreamFrame(1)}).get(), S_OK);

    std::vector<Frame> frames = record.Frames();
    ASSERT_EQ(frames.size(), 5);    // three repeats, then both as they came
    for (int i = 0; i < 3; ++i) {
        // The first showing may lack the repeat flags. The times stay those of the held frame and
        // don't move on from repeat to repeat.
        EXPECT_TRUE(IsRepeat(frames[i]) || i == 0) << i;
        EXPECT_EQ(frames[i].start, 0);
        EXPECT_EQ(frames[i].end, kFrame);
        EXPECT_EQ(frames[i].audioBytes, 1920 * 4);
        EXPECT_EQ(frames[i].sample, 1);
    }
    EXPECT_FALSE(IsRepeat(frames[3]));
    EXPECT_EQ(frames[3].brightness, 0);
    EXPECT_EQ(frames[4].brightness, 1);
    EXPECT_EQ(record.Events(), std::vector<std::string>{"ZPacker:start pause-done"});
    EXPECT_EQ(file->state, eZS_Running);
    EXPECT_EQ(file->GetRunState_I(), eRS_Running);
}

TEST_F(Pause, LastsAsLongWhateverFrameRateTheOutputGets) {
    const struct {
        double before, after;
    } cases[] = {{50, 25}, {25, 50}};
    for (const auto& c : cases) {
        auto setRate = [player = file.Get()](double rate) {    // it may outlive this test
            const Z_VID_PROPS wanted{eZVF_Custom, eZFCC_UYVY, 64, 32, 0, eZI_Progressive, 4, 3, rate, {}, {}};
            player->FormatVideoSet(eZFT_Convert, &wanted);
        };
        setRate(c.before);
        record.Clear();
        // Changes the rate while the pause is running, from its first frame on. It captures
        // copies, since it stays on the file when the loop's locals are gone.
        file->onFrame = [setRate, after = c.after](IZFFrame_I*) { setRate(after); };
        file->SetRunState_I(0.4, eRS_Paused);
        ASSERT_EQ(reader->Play({StreamFrame(0)}).get(), S_OK);
        int64_t length = 0;
        for (const Frame& frame : record.Frames())
            if (IsRepeat(frame)) length += frame.end - frame.start;
        // The time counts and not the number of frames: 0.4 s are 20 frames at 50 a second but 10
        // at 25. Frames without the repeat flags are missing from the sum, hence the two frames of
        // tolerance.
        EXPECT_NEAR(static_cast<double>(length), 0.4 * kSecond, 2 * kFrame) << c.before;
    }
}

TEST_F(Pause, WhatAClientDrawsStaysInOneRepeatUnlessTheyShareThePicture) {
    file->onFrame = [](IZFFrame_I* frame) {
        uint8_t* pixels = nullptr;
        frame->FrameAllGet_I(nullptr, nullptr, nullptr, nullptr, nullptr, &pixels);
        ++pixels[1];
    };
    for (bool byReference : {false, true}) {
        file->tree.Set("object::pause.use_reference", byReference);
        file->SetRunState_I(0.1, eRS_Paused);
        record.Clear();
        reader->Put(StreamFrame(0));
        // The third and last repeat within 0.1 s. If they share the picture, three callbacks have
        // added one to the same byte, which makes 3. Otherwise the repeat starts from the
        // untouched 0 and gets to 1.
        EXPECT_EQ(record.Frames().at(2).brightness, byReference ? 3 : 1);
    }
}

TEST_F(Pause, StepsToTheNextPicture) {
    file->SetRunState_I(0, eRS_Paused);
    std::future<HRESULT> played = reader->Play({StreamFrame(0), StreamFrame(1), StreamFrame(2)});
    // Makes sure that picture 0 stands before the next Set, which is a step because the pause has
    // begun already.
    record.WaitFor([](const Frame& frame) { return IsRepeat(frame) && frame.brightness == 0; });
    file->SetRunState_I(0, eRS_Paused);
    record.WaitFor([](const Frame& frame) { return IsRepeat(frame) && frame.brightness == 1; });
    Resume();
    EXPECT_EQ(played.get(), S_OK);
    EXPECT_EQ(record.Frames().back().brightness, 2);
    // Resume ended this pause, not its time, so no pause-done is told.
    EXPECT_TRUE(record.Events().empty());
}

TEST_F(Pause, StandsOnOneFieldAndStepsToTheOther) {
    file->SetRunState_I(0, eRS_Paused);
    std::future<HRESULT> played =
        reader->Play({StreamFrame(0, 0, eZI_Field1First), StreamFrame(1, 0, eZI_Field1First)});
    // Fields are told apart by their start: the second one of frame 0 begins half a frame later,
    // at 0.02 s, and the first one of frame 1 at 0.04 s.
    auto field = [](int frame, int half) {
        return [=](const Frame& seen) { return seen.start == frame * kFrame + half * kFrame / 2; };
    };
    record.WaitFor(field(0, 0));
    file->SetRunState_I(0, eRS_Paused);
    record.WaitFor(field(0, 1));
    file->SetRunState_I(0, eRS_Paused);
    record.WaitFor(field(1, 0));
    Resume();
    EXPECT_EQ(played.get(), S_FALSE);    // it was shown already
    // A field that stands alone still lasts a whole frame, though the second one starts in the
    // middle of it.
    for (const Frame& frame : record.Frames()) EXPECT_EQ(frame.end - frame.start, kFrame);
}

// At high speed a picture lasts until the next key frame. That says nothing about its fields.
TEST_F(Pause, TheSecondFieldBelongsToThePictureHoweverLongThatStands) {
    file->SetRunState_I(0, eRS_Paused);
    const ComPtr<IZFFrame_I> key = StreamFrame(0, 0, eZI_Field1First);
    // Ten frames are 0.4 s. Half of that would put the second field at 0.2 s, but it is awaited at
    // 0.02 s.
    const Z_TIME time{0, 10 * kFrame, {}, 0};
    key->FrameTimeSet(&time);
    std::future<HRESULT> played = reader->Play({key});
    record.WaitFor([](const Frame&) { return true; });
    file->SetRunState_I(0, eRS_Paused);
    record.WaitFor([](const Frame& seen) { return seen.start == kFrame / 2; });
    Resume();
    played.get();
}

TEST_F(Pause, PicturesWithoutSoundKeepTheirLength) {
    ComPtr<IZFFrame_I> silent = StreamFrame(3);
    silent->FrameAudioSet_I(0, nullptr);
    // The sound's format goes too, so the length of a repeat can't be derived from samples.
    Z_AV_PROPS props{};
    silent->FrameAVPropsGet(&props);
    props.audProps = {};
    silent->FrameAVPropsSet(&props);
    // Shorter than a frame: the first repeat uses it up, and Put returns without a Resume.
    file->SetRunState_I(0.01, eRS_Paused);
    ASSERT_EQ(reader->Put(silent), S_OK);
    EXPECT_EQ(record.Frames().front().end - record.Frames().front().start, kFrame);
}

TEST_F(Pause, AFlushHoldsFramesBackUntilABreak) {
    file->SetRunState_I(0, eRS_Paused);
    std::future<HRESULT> played = reader->Play({StreamFrame(0)});
    record.WaitFor(IsRepeat);
    // Ends the hold of this frame but not the pause, as the frame with the Break stands still
    // again below.
    file->ReceiverPutFlush_I(nullptr, reader->Identity(), 1);
    EXPECT_EQ(played.get(), OUTPUT_E_HANDLED);

    record.Clear();
    EXPECT_EQ(reader->Put(StreamFrame(5)), S_FALSE);
    EXPECT_TRUE(record.Frames().empty());
    played = reader->Play({StreamFrame(7, eZFF_Break)});
    record.WaitFor([](const Frame& frame) { return IsRepeat(frame) && frame.brightness == 7; });
    EXPECT_EQ(record.Frames().front().flags, eZFF_Break);    // not marked as a repeat
    Resume();
    EXPECT_EQ(played.get(), S_OK);
}

// As news interrupt a film: its picture was on its way, and is the first one behind them.
TEST_F(Pause, APictureThatADisconnectionHoldsBackIsKept) {
    file->SetRunState_I(0, eRS_Running);
    EXPECT_EQ(reader->Put(StreamFrame(0)), S_OK);
    file->outPoint = [&](Z_TIME*) {
        // Another thread disconnects the reader and is waited for, so this is over before the
        // frame goes on. The error then tells the reader that its frame wasn't shown, where S_OK
        // would lose the picture.
        std::async(std::launch::async, [&] { reader->PackerReceiverSet_I(nullptr, 0); }).get();
        return TestFile::OutPoint::Inside;
    };
    EXPECT_EQ(reader->Put(StreamFrame(1)), PACKER_E_NO_RECEIVER);
    EXPECT_EQ(record.Frames().size(), 1U);
}

TEST_F(Pause, EndsWhenAnotherSourceBegins) {
    file->PackerCurrentSourceSet_I(0, file->Identity(), reader->Identity(), u"a");
    file->SetRunState_I(0, eRS_Paused);
    std::future<HRESULT> played = reader->Play({StreamFrame(0)});
    record.WaitFor(IsRepeat);
    ComPtr<TestReader> next = MakeObject<TestReader>();
    file->PackerCurrentSourceSet_I(0, file->Identity(), next->Identity(), u"b");
    next->PackerReceiverSet_I(file->Identity(), 0);
    EXPECT_EQ(played.get(), S_FALSE);    // was shown, and isn't shown once more behind the change

    std::future<HRESULT> other = next->Play({StreamFrame(9)});
    // Both the old source's result and the new source's picture come before Resume, so it is the
    // change of source that lets the old picture go.
    record.WaitFor([](const Frame& frame) { return frame.brightness == 9; });
    Resume();
    EXPECT_EQ(other.get(), S_OK);
}

TEST_F(Pause, EndsWhenTheObjectCloses) {
    file->SetRunState_I(0, eRS_Paused);
    std::future<HRESULT> played = reader->Play({StreamFrame(0), StreamFrame(1)});
    record.WaitFor(IsRepeat);
    // No Resume follows, so Close alone has to release the held frame. Otherwise get would block
    // for good.
    file->Close();
    EXPECT_EQ(played.get(), PACKER_E_STOPPED);
}

}    // namespace
}    // namespace nolvaret
