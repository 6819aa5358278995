/*
 * Drives a file object with numbered frames and checks what comes out: the frames, the events and
 * the answers to the reader. The fixture opens the file and makes it the reader's receiver, so
 * reader->Put runs through the file and ends in a Record of which the test keeps a copy. Tests
 * that need a second object make it the file's receiver, and the moment of that link decides
 * whether frames wait, are refused or go on. With conversion or a buffer, frames leave on another
 * thread, so those tests wait for latches, futures or the record.
 */
#include <gtest/gtest.h>

#include <latch>

#include "tests/output/TestPlayers.h"

namespace nolvaret {
namespace {

using Frame = Record::Frame;
using Texts = std::vector<std::string>;

class File : public testing::Test {
protected:
    void SetUp() override {
        file->Open();
        reader->PackerReceiverSet_I(file->Identity(), 0);
    }
    // The file feeds another object from now on.
    ComPtr<TestFile> MakeOwner() {
        ComPtr<TestFile> owner = MakeObject<TestFile>();
        owner->Open();
        // This alone links nothing. Until a test calls PackerReceiverSet_I with the owner, the
        // file has nobody to deliver to, and the tests use that gap to see what becomes of frames
        // in the meantime.
        file->SetInternalReceiver(1);
        return owner;
    }

    ComPtr<TestFile> file = MakeObject<TestFile>();
    ComPtr<TestReader> reader = MakeObject<TestReader>();
    // Has to stand behind file, since members are initialised in the order of their declaration.
    // The copy still sees what the file records later, and it can be read after the file was
    // closed.
    Record record = file->record;
};

TEST_F(File, EndsWhereItsOutPointSays) {
    // Frame n starts at n * kFrame, so frame 0 is Inside, frame 1 is Last and frame 2 is Beyond. A
    // last frame is still shown before the end is told; one beyond it is not shown.
    file->outPoint = [](Z_TIME* time) {
        return time->rtStartTime < kFrame    ? TestFile::OutPoint::Inside
               : time->rtStartTime == kFrame ? TestFile::OutPoint::Last
                                             : TestFile::OutPoint::Beyond;
    };
    // endOfFile is what the file answers at its end, want is what the reader gets. S_OK turns into
    // OUTPUT_E_HANDLED once the end was reached, while a failure such as E_ABORT comes through
    // unchanged.
    struct {
        int frame;
        HRESULT endOfFile, want;
        size_t shown;
        Texts events;
    } const cases[] = {
        {0, S_OK, S_OK, 1, {}},
        {1, S_OK, OUTPUT_E_HANDLED, 1, {"end -1"}},    // shown, then another reader goes on
        {2, S_OK, OUTPUT_E_HANDLED, 0, {"end -1"}},
        {2, E_ABORT, E_ABORT, 0, {"end -1"}},
    };
    for (auto& c : cases) {
        file->endOfFile = c.endOfFile;
        EXPECT_EQ(reader->Put(StreamFrame(c.frame)), c.want) << c.frame;
        EXPECT_EQ(record.Frames().size(), c.shown) << c.frame;
        EXPECT_EQ(record.Events(), c.events) << c.frame;
        record.Clear();
    }
    // endOfFile is still E_ABORT from the last case, so the result of Put is of no interest here.
    // The loop changes the number in the event from -1 to 1, and eZFF_Last adds the word "last".
    file->tree.Set("loop", true);
    reader->Put(StreamFrame(2, eZFF_Last));
    EXPECT_EQ(record.Events().back(), "end 1 last");
}

TEST_F(File, TellsTheEndOfAStreamFromAHold) {
    reader->Put(StreamFrame(0));
    // An end that names the clip is told as an event and leaves the file running. One without a
    // name is a hold: it moves the file to eRS_WaitBreak, unless no_breaks is set, when it gives
    // S_FALSE and changes no state.
    EXPECT_EQ(file->ReceiverPutEOS_I(u"clip", reader->Identity(), 0), S_OK);
    EXPECT_EQ(record.Events(), Texts{"end -1 last"});
    EXPECT_EQ(file->GetRunState_I(), eRS_Running);

    file->tree.Set("file::no_breaks", true);
    EXPECT_EQ(file->ReceiverPutEOS_I(nullptr, reader->Identity(), 0), S_FALSE);
    EXPECT_EQ(file->GetRunState_I(), eRS_Running);
    file->tree.Set("file::no_breaks", false);
    file->ReceiverPutEOS_I(nullptr, reader->Identity(), 0);
    EXPECT_EQ(file->GetRunState_I(), eRS_WaitBreak);

    ComPtr<TestReader> other = MakeObject<TestReader>();
    // Now the other reader is the current source, so an end from the first one comes at the wrong
    // time and is turned away.
    file->PackerCurrentSourceSet_I(0, nullptr, other->Identity(), nullptr);
    EXPECT_EQ(file->ReceiverPutEOS_I(u"clip", reader->Identity(), 0), PACKER_E_NOT_NOW);
}

TEST_F(File, AFrameThatComesAgainGetsItsGainOnce) {
    // -6.0206 dB is a factor of 0.5. The samples of frame n are n + 1, so frame 99 goes from 100
    // to 50; a gain applied twice would give 25.
    file->tree.Set("object::audio_gain", "-6.0206");
    for (bool hasTracks : {true, false}) {
        file->tree.Set("object::izaudio.enabled", hasTracks);
        // Made anew for both settings, because the same frame is offered twice within a pass and
        // may already carry the gain from the first offer.
        const ComPtr<IZFFrame_I> frame = StreamFrame(99);
        for (int offer = 0; offer < 2; ++offer) {
            ASSERT_EQ(reader->Put(frame), S_OK);
            EXPECT_EQ(record.Frames().back().sample, 50) << hasTracks << offer;
        }
    }
}

TEST_F(File, PutsItsTimesOnOneLine) {
    file->tree.Set("file::no_breaks", true);
    std::vector<int64_t> inFilm;    // where its out point and its position lie
    // The out point has to be asked with times of the film, not with those that go out, or it
    // would be met at the wrong picture after a jump. The exact comparison below also shows that
    // it is asked once per frame.
    file->outPoint = [&](Z_TIME* time) {
        inFilm.push_back(time->rtStartTime / kFrame);
        return TestFile::OutPoint::Inside;
    };
    // The film jumps back from 101 to 7, and then to 0 with a break. On the way out both jumps
    // vanish: every start equals the end before it.
    for (int number : {100, 101, 7, 8}) ASSERT_EQ(reader->Put(StreamFrame(number)), S_OK);
    ASSERT_EQ(reader->Put(StreamFrame(0, eZFF_Break)), S_OK);
    std::vector<Frame> frames = record.Frames();
    for (size_t i = 1; i < frames.size(); ++i) EXPECT_EQ(frames[i].start, frames[i - 1].end) << i;
    EXPECT_EQ(inFilm, (std::vector<int64_t>{100, 101, 7, 8, 0}));
}

TEST_F(File, ShowsAnotherPictureInsteadOfItsOwn) {
    ComPtr<IZFFrame> stub = StreamFrame(40).As<IZFFrame>();
    file->SetImageStub(stub);
    ComPtr<IZFFrame_I> frame = StreamFrame(2);
    frame.As<IZFSideData>()->ZFStrSet(u"SCTE-104", u"cue");
    double rate = 0;
    std::string text;
    file->onFrame = [&](IZFFrame_I* shown) {
        Z_AV_PROPS props{};
        shown->FrameAVPropsGet(&props);
        rate = props.vidProps.dblRate;
    };
    // The picture comes from the stub, with brightness 40, but time, sound and rate stay those of
    // frame 2: start 2 * kFrame, sample 3, and 1920 samples of 4 bytes, which are 40 ms at 48 kHz.
    ASSERT_EQ(reader->Put(frame), S_OK);
    Frame seen = record.Frames().back();
    EXPECT_EQ(seen.brightness, 40);
    EXPECT_EQ(seen.start, 2 * kFrame);
    EXPECT_EQ(seen.sample, 3);
    EXPECT_EQ(seen.audioBytes, 1920 * 4);
    EXPECT_EQ(rate, 25);

    // With the second argument neither picture is seen: the stub would give 40 and the frame
    // itself 2. Without a stub, frame 3 shows its own brightness again.
    file->SetImageStub(stub, true);
    reader->Put(StreamFrame(2));
    EXPECT_EQ(record.Frames().back().brightness, 0);

    file->SetImageStub(nullptr);
    reader->Put(StreamFrame(3));
    EXPECT_EQ(record.Frames().back().brightness, 3);
}

TEST_F(File, AStreamWithoutRateTakesThatOfItsSound) {
    file->SetImageStub(StreamFrame(40).As<IZFFrame>());
    // 960 samples at 48 kHz last 20 ms, which makes 50 frames a second. Without sound there is
    // nothing to derive a rate from, and 25 is expected.
    struct {
        int32_t audioBytes;
        double want;
    } const cases[] = {{960 * 4, 50}, {0, 25}};
    for (auto& c : cases) {
        ComPtr<IZFFrame_I> frame = StreamFrame(0);
        Z_AV_PROPS props{};
        frame->FrameAVPropsGet(&props);
        props.vidProps.dblRate = 0;
        frame->FrameAVPropsSet(&props);
        frame->FrameAudioSet_I(c.audioBytes, nullptr);
        double rate = 0;
        // Refers to locals of this pass, so it has to be set again before the next Put.
        file->onFrame = [&](IZFFrame_I* shown) {
            shown->FrameAVPropsGet(&props);
            rate = props.vidProps.dblRate;
        };
        reader->Put(frame);
        EXPECT_EQ(rate, c.want) << c.audioBytes;
    }
}

TEST_F(File, WaitsForTheObjectThatPlaysIt) {
    ComPtr<TestFile> owner = MakeOwner();
    file->PackerCurrentSourceSet_I(0, file->Identity(), reader->Identity(), u"clip");
    // Play works in the background, since frame 0 cannot get through until the owner is linked on
    // the next line. Both frames then arrive, though neither was in time for the link.
    std::future<HRESULT> played = reader->Play({StreamFrame(0), StreamFrame(1)});
    file->PackerReceiverSet_I(owner->Identity(), 0);
    EXPECT_EQ(played.get(), S_OK);
    std::vector<Frame> frames = owner->record.Frames();
    ASSERT_EQ(frames.size(), 2);
    EXPECT_EQ(frames[0].flags, eZFF_Break);    // the first of this connection

    // Taking the receiver away makes the next frame wait again. The abort has to come before the
    // close, which waits for that frame, and the reader then learns of a failure instead of
    // hanging.
    file->PackerReceiverSet_I(nullptr, 1);
    played = reader->Play({StreamFrame(2)});
    file->PackerSourceAbort_I(reader->Identity());
    reader->PackerClose_I();    // returns when the waiting frame has given up
    EXPECT_TRUE(FAILED(played.get()));
}

TEST_F(File, ANetworkStreamRunsOnAndBeginsWhereItIsTaken) {
    ComPtr<TestFile> owner = MakeOwner();
    // Unlike a clip, a network stream does not wait for its owner: the frame is refused at once
    // and lost. When the owner is there, frame 101 becomes time 0 for it, not 101 * kFrame.
    EXPECT_EQ(reader->Put(StreamFrame(100, eZFF_Net)), EXCHANGE_S_OFF_AIR);
    file->PackerReceiverSet_I(owner->Identity(), 0);
    EXPECT_EQ(reader->Put(StreamFrame(101, eZFF_Net)), S_OK);
    EXPECT_EQ(owner->record.Frames().back().start, 0);
}

// Else it would run through at full speed for as long as it was on air.
TEST_F(File, ANetworkStreamRunsOnInTimeBehindAShortTurn) {
    ComPtr<TestFile> owner = MakeOwner();
    EXPECT_EQ(reader->Put(StreamFrame(100, eZFF_Net)), EXCHANGE_S_OFF_AIR);
    file->PackerReceiverSet_I(owner->Identity(), 0);
    EXPECT_EQ(reader->Put(StreamFrame(101, eZFF_Net)), S_OK);
    // Leaves the stream ten frame lengths behind after a single frame. If that debt were carried
    // over, the next five would count as late and pass at once; they have to take more than four
    // frame lengths instead.
    std::this_thread::sleep_for(ToDuration(10 * kFrame));
    file->PackerReceiverSet_I(nullptr, 1);
    const auto begin = std::chrono::steady_clock::now();
    for (int number = 102; number < 107; ++number) reader->Put(StreamFrame(number, eZFF_Net));
    EXPECT_GT(std::chrono::steady_clock::now() - begin, ToDuration(4 * kFrame));
}

TEST_F(File, OpensItselfAgainInTimeForTheNextPass) {
    // The file asks for its next pass when it loops or rewinds fast and has none yet. With two
    // frames put, one "next" means that the second frame did not ask again.
    struct {
        bool loop, fastRewind, hasNext, locked;
        Texts want;
    } const cases[] = {
        {false, false, false, false, {}},      {true, false, true, false, {}},
        {true, false, false, false, {"next"}}, {false, true, true, false, {}},
        {false, true, false, false, {"next"}}, {true, false, false, true, {"next", "next"}},    // asks again
    };
    for (auto& c : cases) {
        file->tree.Set("loop", c.loop);
        file->SetFastRewind(c.fastRewind);
        file->hasNext = c.hasNext;
        // A locked target defeats the first request. The lock is gone before the second frame,
        // which therefore repeats it, and "next" is recorded twice.
        file->targetLocked = c.locked;
        reader->Put(StreamFrame(0));
        file->targetLocked = false;
        reader->Put(StreamFrame(1));
        EXPECT_EQ(record.Events(), c.want) << c.loop << c.fastRewind << c.hasNext << c.locked;
        record.Clear();
    }
}

TEST_F(File, TellsCues) {
    ComPtr<IZFFrame_I> frame = StreamFrame(0);
    frame.As<IZFSideData>()->ZFStrSet(u"SCTE-35", u"splice");
    reader->Put(frame);
    reader->Put(StreamFrame(1));
    EXPECT_EQ(record.Events(), Texts{"player:SCTE-35 splice"});

    // Also when the picture gives no output frame of its own.
    Z_VID_PROPS half{};
    // At half the rate, four pictures make about two output frames, so some cues sit on pictures
    // that are dropped. Each is told all the same: one from before, as the record was not cleared,
    // and four new ones make five.
    half.dblRate = 12.5;
    file->FormatVideoSet(eZFT_Convert, &half);
    for (int i = 2; i < 6; ++i) {
        frame = StreamFrame(i);
        frame.As<IZFSideData>()->ZFStrSet(u"SCTE-35", u"splice");
        reader->Put(frame);
    }
    EXPECT_EQ(record.Events(), Texts(5, "player:SCTE-35 splice"));
}

// Whether frames are converted, and so go out on a thread of the object.
class EndingFile : public File, public testing::WithParamInterface<bool> {
protected:
    void SetUp() override {
        File::SetUp();
        Z_VID_PROPS twice{};
        twice.dblRate = 50;
        // Twice the rate forces a conversion. Without it the frames go straight through on the
        // thread that plays them, so both tests below cover either way.
        if (GetParam()) file->FormatVideoSet(eZFT_Convert, &twice);
    }
    std::vector<ComPtr<IZFFrame_I>> frames{StreamFrame(0), StreamFrame(1), StreamFrame(2)};
    std::latch ended{1};
};
INSTANTIATE_TEST_SUITE_P(Converting, EndingFile, testing::Bool());

TEST_P(EndingFile, MayBeReleasedInsideItsOwnCall) {
    // The file loses the fixture's reference while it is running this very callback. It has to
    // stay alive until the call is over and still reach onEnd, or the wait below would not return.
    file->onFrame = [&](IZFFrame_I*) { file = nullptr; };    // then only deliveries hold it
    file->onEnd = [&] { ended.count_down(); };
    std::future<HRESULT> played = reader->Play(frames);
    ended.wait();
    reader->PackerClose_I();
    played.wait();
}

TEST_P(EndingFile, MayCloseInsideItsOwnCall) {
    file->onFrame = [&](IZFFrame_I*) {
        // Closes the file from within its delivery. A latch of one may be counted down just once,
        // so the frames behind this one must not get here.
        file->Close();
        ended.count_down();
    };
    std::future<HRESULT> played = reader->Play(frames);
    ended.wait();
    reader->PackerClose_I();
    played.wait();
    // The latch tells that the callback was reached, not that the frame has been recorded.
    record.WaitForFrames(1);
    EXPECT_EQ(record.Frames().size(), 1);
}

// ---- Buffered ----

class BufferedFile : public File {
protected:
    void SetUp() override {
        File::SetUp();
        file->tree.Set("object::experimental.buffers", 3);
    }
    // -5 is no possible count, so a missing value is not mistaken for an empty buffer or for no
    // overflow.
    int Stat(const char* name) { return file->tree.Get(std::string("stat::buffer.") + name, -5); }
};

TEST_F(BufferedFile, HoldsTheReaderBackAndKeepsTheOrder) {
    std::promise<void> go;
    std::latch first{1};
    // The shared future keeps the callback copyable. The first frame stays in here while three
    // more fill the buffer, so the reader is held back with the fifth of its eight.
    file->onFrame = [&, wait = go.get_future().share()](IZFFrame_I*) {
        first.count_down();
        wait.wait();
        // Later frames pass freely. This replaces the callback while it runs, so it has to be the
        // last statement and nothing captured may be used behind it.
        file->onFrame = nullptr;
    };
    std::vector<ComPtr<IZFFrame_I>> frames;
    for (int i = 0; i < 8; ++i) frames.push_back(StreamFrame(i));
    std::future<HRESULT> played = reader->Play(std::move(frames));
    first.wait();
    while (Stat("current") < 3) std::this_thread::yield();
    EXPECT_EQ(Stat("max"), 3);
    go.set_value();
    EXPECT_EQ(played.get(), S_OK);
    // The end goes through the same buffer. Once its event is there, the eight frames in front of
    // it must be out too, so no further wait is needed.
    file->ReceiverPutEOS_I(u"clip", reader->Identity(), 0);
    while (record.Events().empty()) std::this_thread::yield();
    ASSERT_EQ(record.Frames().size(), 8);    // the end came behind all of them
    for (int i = 0; i < 8; ++i) EXPECT_EQ(record.Frames()[i].brightness, i);
    EXPECT_EQ(Stat("overflow"), 0);    // a wait for room loses nothing
}

TEST_F(BufferedFile, ABreakDropsWhatWaits) {
    ComPtr<TestReader> other = MakeObject<TestReader>();
    // Frames from the first reader are refused while the other one is current, so 1 and 2 stay in
    // the buffer. The break from the current source clears them away and is the first to be shown.
    file->PackerCurrentSourceSet_I(0, nullptr, other->Identity(), nullptr);
    file->ReceiverPutFrame_I(nullptr, reader->Identity(), StreamFrame(1).Get());    // refused again and again
    file->ReceiverPutFrame_I(nullptr, reader->Identity(), StreamFrame(2).Get());
    file->ReceiverPutFrame_I(nullptr, other->Identity(), StreamFrame(5, eZFF_Break).Get());
    record.WaitForFrames(1);
    EXPECT_EQ(record.Frames().front().brightness, 5);
}

// The source recalls what it has sent at once, and clears the buffer on its own thread a moment later.
TEST_F(BufferedFile, SendsNothingFromBeforeASeek) {
    ComPtr<TestFile> owner = MakeOwner();
    file->PackerCurrentSourceSet_I(0, file->Identity(), reader->Identity(), u"clip");
    // The buffer accepts both at once, although nobody plays the file yet.
    for (int number : {0, 1}) EXPECT_EQ(reader->Put(StreamFrame(number)), S_OK);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));    // the first one waits for its turn
    // The recall has to come before the owner is linked. From then on the way out is free, and
    // frames 0 and 1 would reach the owner ahead of 5.
    reader->PackerFramesRecall_I();
    file->PackerReceiverSet_I(owner->Identity(), 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));    // both would be out by then
    // The flush begins with 1 and ends with 0; frame 5 follows when it is over.
    for (uint32_t begins : {1, 0}) reader->ReceiverPutFlush_I(nullptr, reader->Identity(), begins);
    EXPECT_EQ(reader->Put(StreamFrame(5, eZFF_Break)), S_OK);
    owner->record.WaitForFrames(1);
    EXPECT_EQ(owner->record.Frames().front().brightness, 5);
}

TEST_F(BufferedFile, MayBeReleasedInsideItsOwnCall) {
    std::latch ended{1};
    file->onFrame = [&](IZFFrame_I*) { file = nullptr; };
    file->onEnd = [&] { ended.count_down(); };
    // Here the callback runs on the buffer's thread, and Put does not wait for it. The latch is a
    // local that onEnd refers to, so the test must not return before it.
    reader->Put(StreamFrame(0));
    ended.wait();
}

}    // namespace
}    // namespace nolvaret
