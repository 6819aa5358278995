// Frame-rate correction. The worker runs by the clock and may be late on a busy machine, so these tests hold it inside
// the receiver while they fill its queue, and ask only that times lie on the grid.
#include <chrono>
#include <cmath>
#include <latch>

#include "sink/SinkSound.h"
#include "tests/sink/SinkTools.h"

namespace nolvaret {
namespace {

using namespace testing;

class SinkPacker : public SinkTest {
protected:
    // Set before a test connects or runs anything.
    SinkPacker() { Set("video.correct-fps", "true"); }

    // Sends picture 0, then the others while the worker is busy with that. Gives the next frames' pictures, with "+"
    // for an added one.
    std::vector<std::string> Queue(int pictures, size_t count, const std::function<void()>& meanwhile = {}) {
        SourcePin& video = Connect(VideoType());
        // Holds the worker inside its first frame until the queue is filled. The flag lives in the
        // lambda itself, so later frames pass straight through.
        receiver->onFrame = [this, isFirst = true](const SinkFrame&) mutable {
            if (!std::exchange(isFirst, false)) return S_OK;
            inside_.count_down();
            queued_.wait();
            return S_OK;
        };
        control->Run();
        video.Send(Picture(0), 0, 400'000);
        // Picture 0 must have left the queue before the others are sent, or it would count among
        // them.
        inside_.wait();
        for (int i = 1; i <= pictures; ++i) video.Send(Picture(i), 0, 400'000);
        if (meanwhile) meanwhile();
        queued_.count_down();
        // Asks for one more than wanted, because the frame that held the worker comes first and is
        // left out.
        const std::vector<SinkFrame> frames = receiver->Frames("Video", count + 1);
        std::vector<std::string> seen;
        for (size_t i = 1; i <= count; ++i)
            seen.push_back(std::to_string(frames[i].pixels[0]) + (frames[i].time.eFFlags & eZFF_AddedFrame ? "+" : ""));
        control->Stop();
        return seen;
    }

private:
    // A latch can't be set again, so a test may call Queue only once.
    std::latch inside_{1}, queued_{1};
};

TEST_F(SinkPacker, FramesLeaveOnAGridWithTheirSoundAndAreRepeatedWithoutInput) {
    SourcePin &video = Connect(VideoType(eZFCC_UYVY, 16, 8, 333'667)), &audio = Connect(AudioType());
    SourcePin& secondTrack = Connect(AudioType());
    control->Run();
    EXPECT_THAT((std::vector{Get("packer.buffer_min"), Get("packer.buffer_max"), Get("stat::packer.audio_min"),
                             Get("stat::packer.audio_max")}),
                ElementsAre("10.0", "100.0", "20.0", "130.0"));
    // Sound goes first, so that it is waiting when the picture starts the grid: 100 ms on the
    // first track, 20 ms on the second.
    audio.Send(Sound(4800, 1), 0, kSecond / 10);
    secondTrack.Send(Sound(960, 2), 0, kSecond / 50);
    video.Send(Picture(), 1000, 5000);

    std::vector<SinkFrame> frames = receiver->Frames("Video", 4);
    for (size_t i = 0; i < 4; ++i) {
        // The exact period is 333'666.67 units. Adding up the rounded 333'667 would drift by a
        // unit every three frames.
        constexpr double kPeriod = kSecond * 1001 / 30000.0;
        const SinkFrame& frame = frames[i];
        // A late worker may leave out steps, so the index is worked out from the time instead of
        // taken from the loop.
        const double index = std::round(double(frame.time.rtStartTime - 1000) / kPeriod);
        EXPECT_EQ(frame.time.rtStartTime, 1000 + std::llround(index * kPeriod));
        EXPECT_EQ(frame.time.rtEndTime, 1000 + std::llround((index + 1) * kPeriod));
        EXPECT_EQ(frame.time.eFFlags & (eZFF_Break | eZFF_AddedFrame), i == 0 ? eZFF_Break : eZFF_AddedFrame);
        // A stereo sample has 4 bytes, and a period holds 1601.6 samples, so the counts alternate
        // between the two.
        EXPECT_THAT(frame.sound.size() / 4, AnyOf(1601u, 1602u));
        EXPECT_THAT(frame.sound, Each(i == 0 ? 1 : 0));    // the start left one frame of it, and 20 ms
        EXPECT_TRUE(frame.props.bLocked);
    }
    // The sound travels inside the picture frames and isn't delivered on its own.
    EXPECT_THAT(receiver->Frames("Audio 1"), IsEmpty());
    EXPECT_THAT(receiver->Notes(), IsEmpty());
    control->Stop();
    EXPECT_EQ(Get("stat::packer.dup_out"), "none");
}

// A busy machine only makes it later.
TEST_F(SinkPacker, TheSecondFrameWaitsAPeriodMoreSoThatTheQueueFills) {
    SourcePin& video = Connect(VideoType());
    control->Run();
    const auto start = std::chrono::steady_clock::now();
    video.Send(Picture(), 0, 400'000);
    receiver->Frames("Video", 2);
    // Two periods of 40 ms are 80 ms; one is given away for rounding. The clock starts before the
    // send, so delays only add to the time.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(79));
}

TEST_F(SinkPacker, AFullQueueDropsItsPicturesInsteadOfBlocking) {
    // Three pictures of 40 ms don't fit into 100 ms, so 1 and 2 are dropped and 3 is repeated once
    // the queue is empty. The count is read while the worker is still held.
    EXPECT_THAT(Queue(3, 2, [&] { EXPECT_EQ(Get("stat::packer.skip_in"), "2"); }), ElementsAre("3", "3+"));
    EXPECT_TRUE(receiver->Frames().at(1).time.eFFlags & eZFF_SkippedFrame);
}

struct Request {
    const char *name, *sync;
    std::vector<std::string> frames;
};
void PrintTo(const Request& request, std::ostream* out) { *out << request.name << " " << request.sync; }

class SinkPackerRequest : public SinkPacker, public WithParamInterface<Request> {};
// All start with 1, 2, 3 in the queue. Skipping drops 1, doubling adds a copy before it, and
// flushing keeps only 1, which is then repeated. With a sync of "2" the request isn't served.
INSTANTIATE_TEST_SUITE_P(All, SinkPackerRequest,
                         Values(Request{"packer.sync_skip_frame", "false", {"2", "3", "3+"}},
                                Request{"packer.sync_dup_frame", "true", {"1+", "1", "2"}},
                                Request{"packer.flush_frames", "false", {"1", "1+", "1+"}},
                                Request{"packer.sync_skip_frame", "2", {"1", "2", "3"}}));

TEST_P(SinkPackerRequest, IsServedOnce) {
    const Request& request = GetParam();
    // Makes room for all three pictures, 120 ms, so that only the request changes what comes out.
    Set("packer.buffer_max", "200");
    Set("packer.sync", request.sync);
    EXPECT_EQ(Queue(3, 3, [&] { Set(request.name, "1"); }), request.frames);
    // A served request disappears; one that wasn't served keeps its value.
    EXPECT_EQ(Get(request.name), request.sync == std::string("2") ? "1" : "none");
}

TEST_F(SinkPacker, ASlowSourceDoesntStartItAndAnotherRateStartsItAnew) {
    Set("packer.dup_frames", "false");
    // A period of 0 gives no rate, so it has to come from the times of the pictures.
    SourcePin& video = Connect(VideoType(eZFCC_UYVY, 16, 8, 0));
    control->Run();
    // 200 ms is too slow to start the grid, so the first frame out is picture 2 with its 40 ms.
    video.Send(Picture(1), 0, kSecond / 5);
    video.Send(Picture(2), 0, kSecond / 25);
    receiver->Frames("Video", 1);
    // Another length, 20 ms, and a jump of a minute: the grid begins again there. A late worker
    // may add steps, hence "at least" for the start.
    video.Send(Picture(3), 60 * kSecond, 60 * kSecond + kSecond / 50);
    const std::vector<SinkFrame> frames = receiver->Frames("Video", 2);
    EXPECT_EQ(frames[0].pixels[0], 2);
    EXPECT_GE(frames[1].time.rtStartTime, 60 * kSecond);
    EXPECT_EQ(frames[1].time.rtEndTime - frames[1].time.rtStartTime, kSecond / 50);
}

TEST_F(SinkPacker, TheReceiverMayStopTheGraphFromTheWorker) {
    SourcePin& video = Connect(VideoType());
    // Stop is called on the worker's own thread, so it must not wait for that thread to end. The
    // second round shows that the graph can run again afterwards.
    receiver->onFrame = [&](const SinkFrame&) { return control->Stop(); };
    for (size_t round = 1; round <= 2; ++round) {
        control->Run();
        video.Send(Picture(), 0, 400'000);
        EXPECT_EQ(receiver->Frames("Video", round).size(), round);
    }
}

TEST_F(SinkPacker, SoundOverflowsToTheMinimumAndWhatIsTooShortWaitsForTheNextFrame) {
    PropertyTree tree;
    SinkSound sound(tree);
    sound.SetLimits(20 * kMillisecond, 130 * kMillisecond);
    const auto put = [&](int ms, uint8_t value) {
        const Bytes bytes = Sound(ms * 48, value);
        sound.PutAudio({2, 48000, 16, 0}, bytes.data(), int32_t(bytes.size()));
    };
    const auto take = [&](int64_t number) {
        ComPtr<IZFFrame_I> frame;
        CreatePlainFrame(0, frame.Put());
        const Z_TIME time{number * 400'000, (number + 1) * 400'000, {}, 0};
        frame->FrameTimeSet(&time);
        sound.AttachAudio(false, *frame.As<IZFFrame>());
        return SinkFrame("", frame.Get()).sound;
    };
    // 140 ms exceed the limit of 130, so the oldest 120 go and the minimum of 20 stays. The next
    // 10 ms make it 30.
    put(140, 1);
    put(10, 2);
    EXPECT_EQ(tree.Get("stat::packer.audio_overflow_msec", 0.0), 120.0);
    // A frame of 40 ms can't be filled from 30, so it gets silence and the 30 ms are kept.
    EXPECT_EQ(take(0), Sound(1920, 0));
    EXPECT_EQ(tree.Get("stat::packer.audio_not_enough", 0), 1);
    put(10, 2);
    Bytes wanted = Sound(1920, 2);
    // With 10 ms more there are just 40: the 20 ms left of the first sound, 960 samples of 4
    // bytes, then 20 ms of the second.
    std::fill_n(wanted.begin(), 960 * 4, 1);
    EXPECT_EQ(take(1), wanted);
}

}    // namespace
}    // namespace nolvaret
