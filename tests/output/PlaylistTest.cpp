/*
 * Checks a playlist as its items feed it: switches between them, repeats while nothing comes,
 * timed stops and pauses, and the ends of items and of the list. TestReader objects stand for
 * items and send frames into a TestPlaylist, whose record tells what went out and which events
 * were told. A switch names the item on air first and connects it last, and the playlist's lock
 * keeps frames waiting meanwhile. Where frames go out on a thread of the list, the tests wait for
 * the record or for the list before they compare.
 */
#include <gtest/gtest.h>
#include <nolvaret/ClientObjects.h>

#include <latch>
#include <span>

#include "family/frames/Picture.h"
#include "foundation/FrameAttachments.h"
#include "output/TimedStop.h"
#include "packer/Passage.h"
#include "tests/output/TestPlayers.h"

namespace nolvaret {
namespace {

using Texts = std::vector<std::string>;

// Without a time set, Count answers false. 2 s are 50 frames of 0.04 s, so the 50th gets true, and
// the stop is over then: the next frame gets false again.
TEST(TimedStop, CountsTheTimeOfFrames) {
    TimedStop stop;
    auto frame = [](int number, uint32_t flags = 0) {
        return Z_TIME{number * kFrame, (number + 1) * kFrame, {}, flags};
    };
    EXPECT_FALSE(stop.Count(frame(0), 1));
    stop.Set(2);
    int frames = 0;
    while (!stop.Count(frame(frames < 20 ? frames : 1000 + frames, frames == 20 ? eZFF_Break : 0U), 1)) ++frames;
    EXPECT_EQ(frames + 1, 50);    // the background's loop in between costs nothing
    EXPECT_FALSE(stop.Count(frame(0), 1));
}

class Playlist : public testing::Test {
protected:
    // The first frame behind a switch goes out with a Break. Frame 0 takes that on itself and is
    // cleared from the record, so the tests begin in the middle of an item.
    void SetUp() override {
        list->Open();
        GoOnAir(item);
        item->Put(StreamFrame(0));
        record.Clear();
    }
    // The receiver is connected last, so that no frame of the item comes in before the list knows
    // it as its source.
    void GoOnAir(const ComPtr<TestReader>& next) {
        list->onAir.Set(ComPtr<IUnknown>(next->Identity()));
        list->PackerCurrentSourceSet_I(0, nullptr, next->Identity(), u"clip");
        next->PackerReceiverSet_I(list->Identity(), 0);
    }

    ComPtr<TestPlaylist> list = MakeObject<TestPlaylist>();
    ComPtr<TestReader> item = MakeObject<TestReader>();
    Record record = list->record;
};

TEST_F(Playlist, LeavesTheItemsFramesAsTheyAre) {
    // Shifts the item into the list's time: frame 3 starts at 0.12 s in the item and goes out at
    // 10.12 s. The item's own frame must still say 0.12 s afterwards.
    list->listOffset = 10 * kSecond;
    ComPtr<IZFFrame_I> frame = StreamFrame(3);
    ASSERT_EQ(item->Put(frame), S_OK);
    EXPECT_EQ(record.Frames().back().start, 10 * kSecond + 3 * kFrame);
    EXPECT_EQ(Record::Describe(frame.Get()).start, 3 * kFrame);
}

// Or the first mixes of a transition would be late.
TEST_F(Playlist, HasMemoryForMorePicturesReady) {
    // A picture of 64 by 32 pixels with 2 bytes each has 4096 bytes. Four times that is a size
    // which nobody has announced, so Expect answers true.
    const int64_t size = 2 * 64 * 32;
    EXPECT_FALSE(Buffer::Expect(size, SpareBytes(size)));    // expected already
    EXPECT_TRUE(Buffer::Expect(4 * size, SpareBytes(4 * size)));
}

TEST_F(Playlist, AFrameWaitsForTheListOnlyWhileItsItemIsOnAir) {
    // The test holds the lock that the frame needs. If the frame waited for the lock alone,
    // PackerClose_I below would never return, as it waits for the frame while the lock is released
    // much later.
    list->listLock.LockWrite();
    std::future<HRESULT> played = item->Play({StreamFrame(1)});
    ComPtr<TestReader> next = MakeObject<TestReader>();
    list->onAir.Set(ComPtr<IUnknown>(next->Identity()));    // as a switch does, under the lock
    item->PackerClose_I();                                  // returns when the frame has given up
    EXPECT_TRUE(FAILED(played.get()));

    // The next item's frame waits for the same lock but stays on air, so it goes out as soon as
    // the lock is free.
    GoOnAir(next);
    played = next->Play({StreamFrame(5)});
    list->listLock.UnlockWrite();
    EXPECT_EQ(played.get(), S_OK);
    ASSERT_EQ(record.Frames().size(), 1);
    EXPECT_EQ(record.Frames()[0].brightness, 5);
}

// At high speed a picture stands for a second of the film.
ComPtr<IZFFrame_I> KeyFrame() {
    // Length and sound agree: one second, and 48000 samples of 4 bytes for it.
    ComPtr<IZFFrame_I> frame = StreamFrame(1);
    const Z_TIME time{kFrame, kFrame + kSecond, {}, 0};
    frame->FrameTimeSet(&time);
    frame->FrameAudioSet_I(48000 * 4, nullptr);
    return frame;
}

TEST_F(Playlist, NothingWaitsForALongPictureThatIsRepeated) {
    ASSERT_EQ(item->Put(KeyFrame()), S_OK);
    record.Clear();
    // Repeats the item's last picture for as long as the condition holds, here until three frames
    // are out. With the length of the held frame each repeat would take a second, and the next
    // picture would wait for it.
    list->BridgeWhile(item->Identity(), [&] { return record.Frames().size() < 3; }, {});
    for (const Record::Frame& repeat : record.Frames()) {
        EXPECT_EQ(repeat.brightness, 1);
        EXPECT_EQ(repeat.end - repeat.start, kFrame);
        EXPECT_EQ(repeat.audioBytes, 1920 * 4);
    }
}

TEST_F(Playlist, AnInterlacedPictureThatIsRepeatedStandsOnItsLastField) {
    // Static, since the callback below captures nothing and EXPECT_EQ takes its arguments by
    // reference.
    static constexpr int kRow = 64 * 2, kSecondField = 200;
    const ComPtr<IZFFrame_I> frame = StreamFrame(1, 0, eZI_Field1First);
    uint8_t* pixels = nullptr;
    frame->FrameVideoGetBytes(nullptr, &pixels);
    // The odd rows are the second field here, as the first field comes first and has the even
    // ones.
    for (int y = 1; y < 32; y += 2) std::fill_n(pixels + y * kRow, kRow, kSecondField);
    ASSERT_EQ(item->Put(frame), S_OK);
    record.Clear();
    list->onFrame = [](IZFFrame_I* repeat) {
        uint8_t* shown = nullptr;
        repeat->FrameVideoGetBytes(nullptr, &shown);
        // One row of either field: the even row 16 must show the second field's value too, or the
        // standing picture would flicker between two moments.
        for (int y : {16, 17}) EXPECT_EQ(shown[y * kRow], kSecondField);
    };
    list->BridgeWhile(item->Identity(), [&] { return record.Frames().size() < 2; }, {});
}

// Finds the largest jump between neighbouring values, and 0 for fewer than two. The channels
// alternate in the data, so it tells of clicks only if both carry the same sound, as they do
// below.
int LargestStep(std::span<const int16_t> sound) {
    int largest = 0;
    for (size_t i = 1; i < sound.size(); ++i) largest = std::max(largest, std::abs(sound[i] - sound[i - 1]));
    return largest;
}

// Its last picture stands in silence until more comes. A film keeps its sound as it is, where its disk hangs and behind
// a feed, and so does what another item sends.
TEST_F(Playlist, OnlyAFeedThatRunsDryFadesOutAndInAgain) {
    constexpr uint32_t kBreak = eZFF_Break, kFlags = eZFF_Live | eZFF_Net;
    // The lowest bit isn't passed on to the frames, as kFlags masks it out. It tells a relay,
    // which is marked by kPushedTag instead of a flag, from a film, and another item from the same
    // stream.
    enum Kind : uint32_t { kFilm = 0, kRelay = 1, kCamera = eZFF_Live, kStream = eZFF_Net, kOther = eZFF_Net | 1 };
    const struct {
        Kind before, behind;
        bool fadesOut, fadesIn;
        int mode, sampleRate;    // of the output; 0: the frames pass as they are
    } cases[] = {{kStream, kStream, true, true, 0, 0},     {kCamera, kCamera, true, true, 0, 48000},
                 {kRelay, kRelay, true, true, 1, 48000},   {kStream, kStream, true, true, 1, 44100},
                 {kStream, kStream, true, true, 2, 44100}, {kRelay, kRelay, true, true, 2, 48000},
                 {kStream, kFilm, true, false, 0, 0},      {kStream, kFilm, true, false, 2, 48000},
                 {kStream, kOther, true, false, 0, 0},     {kStream, kOther, true, false, 2, 48000},
                 {kFilm, kStream, false, false, 1, 48000}, {kFilm, kFilm, false, false, 0, 0},
                 {kFilm, kFilm, false, false, 2, 48000}};
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        // Each case needs a new list, since the mode and the formats are set before Open. The
        // record must then be taken from the new list as well.
        list = MakeObject<TestPlaylist>();
        item = MakeObject<TestReader>();
        std::vector<int16_t> heard;
        list->onFrame = [&](IZFFrame_I* frame) {
            int32_t bytes = 0;
            uint8_t* sound = nullptr;
            frame->FrameAudioGetBytes(&bytes, &sound);
            const auto* first = reinterpret_cast<int16_t*>(sound);
            heard.insert(heard.end(), first, first + bytes / 2);
        };
        list->tree.Set("active_frc", test.mode);
        if (test.sampleRate) {
            const Z_AUD_PROPS audio{2, test.sampleRate, 16, 0};
            Z_VID_PROPS video{};
            video.nWidth = 32, video.nHeight = 16, video.dblRate = 25;
            list->FormatAudioSet(eZFT_Convert, &audio);
            list->FormatVideoSet(eZFT_Convert, &video);
        }
        list->Open();
        GoOnAir(item);
        record = list->record;
        const auto put = [&](Kind kind, int first) {
            for (int number = first; number < first + 3; ++number) {
                // A feed that comes back goes on without a Break. Frame 0 begins the item, and a
                // change of kind begins something new.
                const bool begins = number == 0 || (number == first && kind != test.before);
                const ComPtr<IZFFrame_I> frame = StreamFrame(number, (kind & kFlags) | (begins ? kBreak : 0));
                // A constant level of 8000: a hard cut to silence is a single step of 8000, while
                // a fade is made of steps below 200.
                const std::vector<int16_t> sound(1920 * 2, 8000);
                frame->FrameAudioSet_I(1920 * 4, reinterpret_cast<const uint8_t*>(sound.data()));
                SetMark(frame.Get(), kPushedTag, kind == kRelay);
                item->Put(frame);
            }
            // Without this, frames still on their way would be taken for repeats in the count that
            // follows.
            list->WaitShown_I();
        };
        put(test.before, 0);
        const size_t shown = record.Frames().size();
        // Below mode 2 the test has to ask for the repeats. In mode 2 the list sends them by
        // itself, and it is enough to wait for three more frames.
        if (test.mode < 2)
            list->BridgeWhile(item->Identity(), [&] { return record.Frames().size() < shown + 3; }, {});
        else
            record.WaitForFrames(shown + 3);
        if (test.behind == kOther) GoOnAir(item = MakeObject<TestReader>());
        put(test.behind, 3);
        list->Close();

        // A long run of zeros is the silence itself and not the tail of a fade. The first range
        // includes one zero and the second starts with one, so the steps into and out of the
        // silence are both measured.
        const auto silence = std::search_n(heard.begin(), heard.end(), 1000, 0);
        ASSERT_NE(silence, heard.end());
        const int out = LargestStep({heard.begin(), silence + 1}), in = LargestStep({silence, heard.end()});
        EXPECT_TRUE(test.fadesOut ? out < 200 : out == 8000) << out;
        EXPECT_TRUE(test.fadesIn ? in < 200 : in == 8000) << in;
    }
}

TEST_F(Playlist, APictureKeepsTheSpeedForWhichItWasRead) {
    // It isn't handed to Put: that it exists while the frame is sent is what counts. At 25 times
    // the speed, the picture's second takes 0.04 s, which is one frame.
    struct : Passage {
        double ReadAtHighSpeed() override { return 25; }
    } reader;
    ASSERT_EQ(item->Put(KeyFrame()), S_OK);    // the list is back at normal speed
    record.WaitForFrames(1);
    ASSERT_EQ(record.Frames().size(), 1);
    EXPECT_EQ(record.Frames()[0].end - record.Frames()[0].start, kFrame);
}

// Else the list would drop the whole next item while it waits for a Break.
TEST_F(Playlist, AFlushThatASwitchHasOvertakenDoesNothing) {
    // Runs an action in the middle of a flush. The action is taken out before it is called, so a
    // flush that the action itself causes doesn't run it again.
    struct SlowAtFlush final : Plugin {
        SlowAtFlush() : Plugin(Frames) {}
        HRESULT OnMediaFlush(int64_t, IUnknown*, uint32_t) override {
            if (const auto act = std::exchange(meanwhile, nullptr)) act();
            return S_OK;
        }
        std::function<void()> meanwhile;
    };
    const auto plugin = ComPtr<SlowAtFlush>::Attach(new SlowAtFlush);
    const ComPtr<TestReader> next = MakeObject<TestReader>();
    list->PluginsAdd(plugin.Get(), 0);
    std::future<HRESULT> played;
    plugin->meanwhile = [&] {
        GoOnAir(next);
        played = next->Play({StreamFrame(5)});
    };
    // The plugin's answer includes a whole switch, which may take long on a busy machine. The
    // limit is shared by all lists and is put back at once.
    const auto longest = PluginList::longestAnswer.exchange(std::chrono::seconds(120));
    item->ReceiverPutFlush_I(nullptr, nullptr, 0);
    PluginList::longestAnswer = longest;
    played.get();
    // This frame has no Break. If the late flush had taken effect, the list would wait for one and
    // drop it, and one frame would be recorded instead of two.
    next->Put(StreamFrame(6));
    EXPECT_EQ(record.Frames().size(), 2);
}

TEST_F(Playlist, ShowsNothingBehindItsEnd) {
    // The list ends at 0.08 s. Frame 1 lasts from 0.04 to 0.08 s and is shown, while frame 2
    // starts right at the end and isn't.
    list->out = 2 * kFrame;
    std::atomic<bool> hasEnded{false};
    list->onEndOfFile = [&] {
        hasEnded = true;
        hasEnded.notify_all();
    };
    const std::future<HRESULT> played = item->Play({StreamFrame(1), StreamFrame(2)});
    hasEnded.wait(false);
    item->PackerClose_I();    // till then the second frame is offered again: a fade may begin with it
    played.wait();
    EXPECT_EQ(record.Frames().size(), 1);
    EXPECT_EQ(record.Events().front(), "end of list");
}

TEST_F(Playlist, PlaysOnAfterATimedStop) {
    list->background = ComPtr<IUnknown>(item->Identity());
    // Two frames of 0.04 s: nothing is told after the first, and the second uses up the time.
    list->TimedStopSet_I(0.08);
    item->Put(StreamFrame(1));
    EXPECT_TRUE(record.Events().empty());
    item->Put(StreamFrame(2));
    EXPECT_EQ(record.Events(), Texts{"stop over"});
}

TEST_F(Playlist, GoesOnAfterATimedPauseUnlessTheListIsOver) {
    for (eZState after : {eZS_Running, eZS_Stopped}) {
        list->stateAfterPause = after;
        list->state = eZS_Paused;
        // One frame long, so Put returns without a Resume. The list's state comes from
        // stateAfterPause, also when that says stopped.
        list->SetRunState_I(0.04, eRS_Paused);
        item->Put(StreamFrame(1));
        EXPECT_EQ(record.Events(), (Texts{"clip:start pause-done", "pending next"}));
        EXPECT_EQ(list->state, after);
        record.Clear();
    }
}

TEST_F(Playlist, IsSilentOnlyInAPauseWhenAsked) {
    list->tree.Set("object::pause.mute_audio", true);
    list->SetRunState_I(0, eRS_WaitBreak);    // as after a start
    item->Put(StreamFrame(1, eZFF_Break));
    list->SetRunState_I(0, eRS_Paused);
    const std::future<HRESULT> played = item->Play({StreamFrame(1), StreamFrame(2)});
    // The frame from before the pause and two repeats, so the step is asked for while picture 1
    // stands.
    record.WaitForFrames(3);
    list->SetRunState_I(0, eRS_Paused);    // a step
    record.WaitFor([](const auto& frame) { return frame.brightness == 2; });
    list->SetRunState_I(0, eRS_Running);
    played.wait();
    const std::vector<Record::Frame> frames = record.Frames();
    for (size_t i = 0; i < frames.size(); ++i) {
        const bool isHeld = i > 0 && i + 1 < frames.size();    // the last one plays on
        // Picture 1 has samples of 2 and picture 2 of 3. The first frame ends at 2, the next one
        // falls from 2 to 0, the held ones stay at 0, and the last one rises from 0 to 3.
        EXPECT_EQ(frames[i].lastSample, isHeld ? 0 : frames[i].brightness + 1) << i;
        EXPECT_EQ(frames[i].sample, i > 0 ? frames[i - 1].lastSample : 2) << i;    // it fades: there is no click
        EXPECT_EQ(frames[i].audioBytes, 1920 * 4);
    }
}

TEST_F(Playlist, TellsTheEndOfAnItemFromAHold) {
    // With a name, the item has ended. Without one it is a hold, which tells no event: the list
    // goes on if the background sent it, and waits for a Break otherwise.
    list->ReceiverPutEOS_I(u"clip", item->Identity(), 0);
    EXPECT_EQ(record.Events(), Texts{"end of item"});

    list->background = ComPtr<IUnknown>(item->Identity());
    EXPECT_EQ(list->ReceiverPutEOS_I(nullptr, item->Identity(), 0), S_OK);
    EXPECT_EQ(list->GetRunState_I(), eRS_Running);
    list->background = nullptr;
    list->ReceiverPutEOS_I(nullptr, item->Identity(), 0);
    EXPECT_EQ(list->GetRunState_I(), eRS_WaitBreak);
    EXPECT_EQ(record.Events().size(), 1);
}

TEST_F(Playlist, AnItemEndsWhenItsLastFrameIsOut) {
    Z_VID_PROPS half{};
    half.dblRate = 12.5;
    list->FormatVideoSet(eZFT_Convert, &half);    // frames go out on a thread of the list
    // Makes it likely that the frame is still on its way when the end is reported, so an end that
    // didn't wait for it would find one frame too few.
    list->onFrame = [](IZFFrame_I*) { std::this_thread::sleep_for(std::chrono::milliseconds(2)); };    // a slow client
    size_t shown = 0;
    list->onEndOfFile = [&] { shown = record.Frames().size(); };
    for (size_t round = 1; round <= 5; ++round) {
        item->Put(StreamFrame(0, eZFF_Break));
        item->Put(StreamFrame(1));
        // Two frames of 0.04 s become one of 0.08 s, so each round adds one. The end is told
        // before this call returns, as shown is read right behind it.
        list->ReceiverPutEOS_I(u"clip", item->Identity(), 0);
        ASSERT_EQ(shown, round);
    }
}

TEST_F(Playlist, AHoldInANestedListIsntItsEnd) {
    ComPtr<TestPlaylist> outer = MakeObject<TestPlaylist>();
    outer->Open();
    list->SetInternalReceiver(1);
    list->PackerReceiverSet_I(outer->Identity(), 0);
    // The hold carries no name and stays within the inner list. If it were passed on, the outer
    // one would go to its next item too early.
    list->ReceiverPutEOS_I(nullptr, item->Identity(), 0);
    EXPECT_TRUE(outer->record.Events().empty());
    list->OnReceiverEOS(u"clip", item->Identity(), 0);
    EXPECT_EQ(outer->record.Events(), Texts{"end of item"});
}

// The whole road of an item in a list, with a switch while the next item waits prepared.
TEST_F(Playlist, PlaysTheNextItemWithoutAGap) {
    auto makeItem = [](const ComPtr<TestReader>& reader) {
        ComPtr<TestFile> file = MakeObject<TestFile>();
        file->Open();
        file->SetInternalReceiver(1);
        file->PackerCurrentSourceSet_I(0, file->Identity(), reader->Identity(), u"clip");
        reader->PackerReceiverSet_I(file->Identity(), 0);
        return file;
    };
    ComPtr<TestReader> readers[2] = {MakeObject<TestReader>(), MakeObject<TestReader>()};
    ComPtr<TestFile> files[2] = {makeItem(readers[0]), makeItem(readers[1])};
    auto switchTo = [&](TestFile* from, TestFile* to) {
        // Under the lock no frame can slip in between the old item's leaving and the new one's
        // arrival, which would show as a gap or a frame too many.
        LockGuard hold(list->listLock);
        if (from) from->PackerReceiverSet_I(nullptr, 1);
        list->onAir.Set(ComPtr<IUnknown>(to->Identity()));
        list->PackerCurrentSourceSet_I(0, nullptr, to->Identity(), u"clip");
        to->PackerReceiverSet_I(list->Identity(), 0);
    };
    auto frames = [](int first) {
        std::vector<ComPtr<IZFFrame_I>> frames;
        for (int i = 0; i < 50; ++i) frames.push_back(StreamFrame(first + i));
        return frames;
    };
    std::future<HRESULT> second = readers[1]->Play(frames(100));    // prepared: waits in its file
    switchTo(nullptr, files[0].Get());
    EXPECT_EQ(readers[0]->Play(frames(0)).get(), S_OK);
    switchTo(files[0].Get(), files[1].Get());
    EXPECT_EQ(second.get(), S_OK);

    std::vector<Record::Frame> seen = record.Frames();
    ASSERT_EQ(seen.size(), 100);
    for (int i = 0; i < 100; ++i) {
        // The first item has pictures 0 to 49 and the second 100 to 149, so the frame at 50 must
        // be picture 100. The frames are made without flags, and the Breaks at 0 and 50 come from
        // the switches.
        EXPECT_EQ(seen[i].brightness, i < 50 ? i : 50 + i);
        EXPECT_EQ(seen[i].flags, i % 50 == 0 ? eZFF_Break : 0U) << i;
    }
}

}    // namespace
}    // namespace nolvaret
