/*
 * Drives a packer's intake through named channels and checks how it joins pictures and sound into
 * the frames a receiver gets. Put hands a frame to a channel of the player; the receiver's onFrame
 * copies times, formats and samples into `got`, and Take fetches and empties that list. A first
 * picture often goes out alone before there is a sound channel, so many tests discard or skip one
 * frame. Where a sender has to wait for sound, for the other eye or for room, it runs in
 * std::async, and a wait that nothing ends would hang the test.
 */
#include <gmock/gmock.h>

#include <future>
#include <latch>

#include "family/frames/FrameFactory.h"
#include "foundation/FrameRuntime.h"
#include "foundation/RefTime.h"
#include "packer/FrameCourier.h"
#include "packer/FrameOutlet.h"
#include "platform/com/ClassTable.h"
#include "tests/packer/TestObjects.h"

namespace nolvaret {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

const bool kFramesRegistered = (RegisterClasses({{CLSID_ZFFactory, &CreateFrameFactory}}), true);

constexpr int64_t kFrame = 40 * kMillisecond;
constexpr int kSamples = 1920;

Z_TIME At(int64_t start, int64_t end, uint32_t flags) {
    Z_TIME time{start, end, {}, flags};
    time.tcFrame.eTCFlags = eZTCF_Invalid;
    return time;
}

ComPtr<IZFFrame_I> Picture(int64_t number, uint32_t flags = 0, int width = 16) {
    Z_AV_PROPS props{};
    props.vidProps = {eZVF_Custom, eZFCC_UYVY, width, 8, 0, eZI_Progressive, 4, 3, 25.0, eZST_Default, eZ3D_None};
    ComPtr<IZFFrame_I> frame;
    FactoryCreateFrameFromMem(props, nullptr, 0, nullptr, frame.Put());
    Z_TIME time = At(number * kFrame, (number + 1) * kFrame, flags);
    frame->FrameTimeSet(&time);
    return frame;
}

// 16-bit sound in which every sample of a channel is `value`, the next channel's 1 more.
ComPtr<IZFFrame_I> Sound(int64_t number, int channels, int16_t value, uint32_t flags = 0, int frames = 1,
                         int32_t rate = 48000, int32_t bits = 16) {
    Z_AV_PROPS props{};
    props.audProps = {channels, rate, bits, 0};
    // A rate of 48000 gives 1920 samples a frame, 24000 gives 960.
    int samples = static_cast<int>(rate / 25 * frames);
    std::vector<int16_t> narrow;
    std::vector<float> wide;
    // Both buffers hold the same level in different forms: 16384 becomes 0.5 as float. The float
    // buffer has one value for all channels and does not count up by channel.
    for (int i = 0; i < samples * channels; ++i) {
        narrow.push_back(static_cast<int16_t>(value + i % channels));
        wide.push_back(static_cast<float>(value) / 32768);
    }
    ComPtr<IZFFrame_I> frame;
    FactoryCreateFrameFromMem(props, nullptr, samples, bits == 16 ? static_cast<void*>(narrow.data()) : wide.data(),
                              frame.Put());
    Z_TIME time = At(number * kFrame, (number + frames) * kFrame, flags);
    frame->FrameTimeSet(&time);
    return frame;
}

// Picture and sound in one.
ComPtr<IZFFrame_I> Whole() {
    auto frame = Picture(0);
    Z_AV_PROPS props;
    frame->FrameAVPropsGet(&props);
    // No samples are added: the properties alone announce the sound.
    props.audProps = {2, 48000, 16, 0};
    frame->FrameAVPropsSet(&props);
    return frame;
}

// With a courier a picture waits seconds for its sound instead of 100 ms, which a busy machine can take for a thread.
struct DirectCourier final : FrameCourier {
    // The outlet is called on the sender's own thread, so its answer goes straight back to the
    // sender.
    HRESULT PutFrame(FrameOutlet& outlet, IUnknown* self, IZFFrame_I* frame) override {
        return outlet.PutFrame(nullptr, self, frame);
    }
    HRESULT PutEnd(FrameOutlet& outlet, IUnknown* self) override { return outlet.PutEOS(self, self, 0); }
    void OnFlush(bool) override {}
};

struct IntakeTest : testing::Test {
    struct Got {
        Z_TIME time;
        Z_AV_PROPS props;
        std::vector<int16_t> sound;
        int32_t videoSize;
        // Looks at the times alone: 3 stands for 120 to 160 ms, whatever the frame holds.
        bool operator==(int64_t number) const {    // frame number of an unbroken stream
            return time.rtStartTime == number * kFrame && time.rtEndTime == (number + 1) * kFrame;
        }
    };

    IntakeTest() {
        receiver->onFrame = [this](IUnknown*, IZFFrame_I* frame) {
            Got one{};
            int32_t size = 0;
            uint8_t* audio = nullptr;
            frame->FrameAllGet_I(&one.time, &one.props, &size, &audio, &one.videoSize, nullptr);
            auto* samples = reinterpret_cast<int16_t*>(audio);
            // Samples are kept as 16-bit units even when the sound is float, where each value
            // takes two of them. A frame without sound yields an empty vector.
            one.sound.assign(samples, samples + size / 2);
            std::lock_guard hold(lock);
            got.push_back(std::move(one));
            return S_OK;
        };
        player->PackerOpen_I(receiver.Get());
        // Drops the entries made while opening, so that tests see just their own.
        journal.Take();
    }
    HRESULT Put(const char16_t* channel, const ComPtr<IZFFrame_I>& frame) {
        return player->ReceiverPutFrame_I(channel, nullptr, frame.Get());
    }
    std::vector<Got> Take() {
        std::lock_guard hold(lock);
        return std::exchange(got, {});
    }

    // Members are destroyed in reverse order, so the fixture lets go of receiver and player before
    // the journal, the list and the lock that their callbacks use.
    std::mutex lock;
    std::vector<Got> got;
    Journal journal;
    ComPtr<TestPlayer> player = MakeObject<TestPlayer>();
    ComPtr<TestReceiver> receiver = MakeObject<TestReceiver>(journal);
};

TEST_F(IntakeTest, JoinsSoundOfTwoSourcesToPictures) {
    struct {
        int first, second;
        int32_t trackBits, bits;
    } cases[] = {{2, 1, 0x4, 16},  {2, 2, 0xA, 16},
                 {1, 1, 0x2, 16},  {2, 1, 0x4, -32},
                 {2, 2, 0xA, -32}, {20, 20, static_cast<int32_t>(0x80080000), 16}};    // the last 8 find no room
    for (auto& test : cases) {
        // The fixture has opened the packer already, so the first case opens it a second time;
        // later cases follow a close.
        player->PackerOpen_I(receiver.Get());
        Put(u"v", Picture(0, eZFF_Break));    // nobody has sound yet
        EXPECT_EQ(Put(u"a", Sound(0, test.first, 100, eZFF_Break, 4, 48000, test.bits)), S_OK);
        EXPECT_EQ(Put(u"b", Sound(0, test.second, 200, eZFF_Break, 4, 48000, test.bits)), S_OK);
        EXPECT_EQ(Put(u"v", Picture(0, eZFF_Break)), S_OK);
        EXPECT_EQ(Put(u"v", Picture(1)), S_OK);
        auto frames = Take();
        ASSERT_EQ(frames.size(), 3u);
        // 20 and 20 channels are cut to 32, so the second source keeps 12 of its 20.
        int channels = std::min(test.first + test.second, 32);
        for (int i : {1, 2}) {
            // frames[0] is the picture sent before there was sound, so frames 1 and 2 carry the
            // numbers 0 and 1.
            EXPECT_EQ(frames[i], i - 1);
            EXPECT_EQ(frames[i].props.audProps.nChannels, channels);
            EXPECT_EQ(frames[i].props.audProps.nTrackSplitBits, test.trackBits);
            EXPECT_EQ(frames[i].props.audProps.nBitsPerSample, test.bits);
            // Both sides count bits: three float channels make 11520 units of 16 bits, which
            // equals 1920 * 3 * 32.
            ASSERT_EQ(frames[i].sound.size() * 16, static_cast<size_t>(kSamples * channels * std::abs(test.bits)));
            if (test.bits != 16) continue;
            // Reads the second sample of each channel. With 2 and 1 channels the expected row is
            // 100, 101, 200.
            for (int c = 0; c < channels; ++c)
                EXPECT_EQ(frames[i].sound[channels + c], c < test.first ? 100 + c : 200 + c - test.first);
        }
        Z_AUD_PROPS format;
        player->PackerFormatGet_I(nullptr, &format);
        EXPECT_EQ(format.nChannels, channels);
        player->PackerClose_I();
    }
}

TEST_F(IntakeTest, ChannelsOfOtherRateAndWidthAreConverted) {
    Put(u"v", Picture(0, eZFF_Break));
    Put(u"a", Sound(0, 1, 16384, eZFF_Break, 8));
    Put(u"b", Sound(0, 1, 8192, eZFF_Break, 8, 24000, -32));
    // Eight frames of sound outlast these six pictures, so neither channel runs dry.
    for (int i = 0; i < 6; ++i) Put(u"v", Picture(i, i == 0));
    auto frames = Take();
    ASSERT_EQ(frames.size(), 7u);
    const Got& last = frames.back();
    // The joined sound takes the higher rate, which is a's, and the float format, which is b's.
    EXPECT_EQ(last.props.audProps.nSamplesPerSec, 48000);
    EXPECT_EQ(last.props.audProps.nBitsPerSample, -32);
    auto* samples = reinterpret_cast<const float*>(last.sound.data());
    // Two channels of floats, each value taking two 16-bit units. Samples of a stand at the even
    // places, those of b at the odd ones.
    ASSERT_EQ(last.sound.size(), 2u * 2 * kSamples);
    for (int i = 0; i < kSamples; ++i) {
        ASSERT_NEAR(samples[2 * i], 0.5, 0.001);
        ASSERT_NEAR(samples[2 * i + 1], 0.25, 0.01);    // the resampler keeps 2 % of room
    }
}

// The source's times jump 10 s forwards and back, without a break, and sound and pictures come in either order.
TEST_F(IntakeTest, TimesOfTheMasterHaveNoGaps) {
    Put(u"v", Picture(0, eZFF_Break));
    Put(u"a", Sound(0, 1, 1, eZFF_Break));
    Put(u"v", Picture(0, eZFF_Break));
    Take();
    player->PackerCourierSet_I(std::make_shared<DirectCourier>());
    // From 2 to 252 is 250 frames, or 10 s. Picture 252 comes third and goes out with the times of
    // number 3, while its sound still holds 252.
    int64_t sources[] = {1, 2, 252, 253, 3, 4, 300, 5, 6};
    for (int64_t number : sources) {
        // The picture's sender blocks until its sound is there, so it needs a thread of its own.
        // For 3 and 300 the short wait lets the picture come first; elsewhere the order is left to
        // chance.
        auto picture = std::async(std::launch::async, [&] { return Put(u"v", Picture(number)); });
        if (number == 3 || number == 300) picture.wait_for(std::chrono::milliseconds(5));
        Put(u"a", Sound(number, 1, static_cast<int16_t>(number)));
        EXPECT_EQ(picture.get(), S_OK) << number;
    }
    auto frames = Take();
    ASSERT_EQ(frames.size(), 9u);
    for (int i = 0; i < 9; ++i) {
        EXPECT_EQ(frames[i], i + 1);
        EXPECT_THAT(frames[i].sound, Each(sources[i])) << i;
    }

    // A break keeps its own times.
    Put(u"a", Sound(100, 1, 7, eZFF_Break));
    EXPECT_EQ(Put(u"v", Picture(7)), S_FALSE);    // the sound is in the next stretch already
    auto picture = Picture(100, eZFF_Break);
    EXPECT_EQ(Put(u"v", picture), S_OK);
    int32_t size = -1;
    picture->FrameAudioGetBytes(&size, nullptr);
    EXPECT_EQ(size, 0);    // the sender's own frame is as it was
    frames = Take();
    // A single frame shows that picture 7, answered with S_FALSE, was not sent on.
    ASSERT_EQ(frames.size(), 1u);
    EXPECT_EQ(frames[0], 100);
    EXPECT_THAT(frames[0].sound, Each(7));
}

TEST_F(IntakeTest, ChannelWithoutSoundIsSilent) {
    Put(u"v", Picture(0, eZFF_Break));
    Put(u"a", Sound(0, 1, 5, eZFF_Break, 6));
    Put(u"b", Sound(0, 1, 9, eZFF_Break, 1));
    Put(u"v", Picture(0, eZFF_Break));
    Put(u"v", Picture(1));    // b has nothing in time
    EXPECT_EQ(player->ReceiverPutEOS_I(u"b", nullptr, 0), S_FALSE);
    Put(u"v", Picture(2));    // and then has ended
    EXPECT_EQ(Put(u"b", Sound(3, 1, 9)), PACKER_E_ENDED);
    auto frames = Take();
    ASSERT_EQ(frames.size(), 4u);
    // Channel b keeps its place in the layout, filled with zeros, both while it is late and after
    // its end.
    for (int i : {2, 3})
        for (int s = 0; s < kSamples; ++s) {
            ASSERT_EQ(frames[i].sound[2 * s], 5);
            ASSERT_EQ(frames[i].sound[2 * s + 1], 0);
        }
    EXPECT_EQ(frames[1].sound[1], 9);
}

TEST_F(IntakeTest, FormatsChangeOnlyAtABreak) {
    Put(u"v", Picture(0, eZFF_Break));
    Put(u"a", Sound(0, 1, 5, eZFF_Break, 2));
    // The refused piece leaves the channel usable: two channels are accepted once they come with a
    // break, which starts a new stretch at 0.
    EXPECT_EQ(Put(u"a", Sound(2, 2, 5)), PACKER_E_FORMAT);
    EXPECT_EQ(Put(u"a", Sound(0, 2, 6, eZFF_Break)), S_OK);
    EXPECT_EQ(Put(u"v", Picture(0, eZFF_Break)), S_OK);
    auto frames = Take();
    EXPECT_EQ(frames.back().props.audProps.nChannels, 2);
    EXPECT_EQ(frames.back().sound.size(), 2u * kSamples);
}

TEST_F(IntakeTest, EndsAndFlushesOfChannels) {
    Put(u"v", Picture(0, eZFF_Break));
    Put(u"a", Sound(0, 1, 5, eZFF_Break, 2));
    journal.Take();
    // The end or flush of a sound channel, or the flush of an unknown one, is answered but not
    // passed on to the receiver.
    EXPECT_EQ(player->ReceiverPutEOS_I(u"a", nullptr, 0), S_FALSE);
    EXPECT_EQ(player->ReceiverPutFlush_I(u"a", nullptr, 1), S_OK);
    EXPECT_EQ(player->ReceiverPutFlush_I(u"unknown", nullptr, 1), S_OK);
    EXPECT_THAT(journal.Take(), IsEmpty());
    // The second end is answered with S_OK too but not passed on. After a flush an end goes
    // through again, hence two of them in the journal.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(player->ReceiverPutEOS_I(u"v", player->Identity(), 0), S_OK);
    player->ReceiverPutFlush_I(nullptr, nullptr, 1);
    player->ReceiverPutFlush_I(nullptr, nullptr, 0);
    player->ReceiverPutEOS_I(u"v", player->Identity(), 0);
    EXPECT_THAT(journal.Take(), ElementsAre("eos 0", "flush 1", "flush 0", "eos 0"));
}

// Rows of the first eye that have room for both pictures.
TEST_F(IntakeTest, PicturesOfTwoEyesSideBySide) {
    auto wide = [](int64_t number) {
        ComPtr<IZFFrame_I> frame;
        CreatePlainFrame(64 * 8, frame.Put());
        uint8_t* video;
        frame->FrameVideoGetBytes(nullptr, &video);
        std::fill_n(video, 64 * 8, uint8_t(1));
        Z_AV_PROPS props;
        Picture(0)->FrameAVPropsGet(&props);
        // A row has 64 bytes while 16 UYVY pixels fill 32, so the other eye's picture fits into
        // the second half. All bytes were set to 1 to show afterwards which half was written over.
        props.vidProps.nRowBytes = 64;
        frame->FrameAVPropsSet(&props);
        Z_TIME time = At(number * kFrame, (number + 1) * kFrame, number == 0);
        frame->FrameTimeSet(&time);
        return frame;
    };
    std::vector<uint8_t> joined;
    // The capture copies the old handler before the assignment replaces it, so frames still reach
    // `got`.
    receiver->onFrame = [&, next = receiver->onFrame](IUnknown* sender, IZFFrame_I* frame) {
        int32_t size;
        uint8_t* video;
        frame->FrameVideoGetBytes(&size, &video);
        joined.assign(video, video + size);
        return next(sender, frame);
    };
    Put(u"left", wide(0));
    Put(u"a", Sound(0, 1, 1, eZFF_Break, 10));
    auto right = [&](int64_t number, uint32_t flags) {
        // Each eye waits for the other, so this one is sent from a second thread. Its pictures are
        // 20 wide, unlike the 16 of the left eye, yet the joined one must be 32 wide.
        return std::async(std::launch::async, [=, this] { return Put(u"right", Picture(number, flags, 20)); });
    };
    Z_AV_PROPS props;
    Picture(0)->FrameAVPropsGet(&props);
    EXPECT_EQ(player->PackerFormatSet_I(u"right", nullptr, &props), S_OK);
    // Two channels bring pictures already, so a third is refused.
    EXPECT_EQ(Put(u"third", Picture(0)), E_UNEXPECTED);
    Take();
    auto second = right(0, eZFF_Break);
    EXPECT_EQ(Put(u"left", wide(0)), S_OK);
    EXPECT_EQ(second.get(), S_OK);
    auto frames = Take();
    ASSERT_EQ(frames.size(), 1u);
    EXPECT_EQ(frames[0].props.vidProps.nWidth, 32);
    EXPECT_EQ(frames[0].props.vidProps.e3DFormat, eZ3D_SideBySide);
    ASSERT_EQ(joined.size(), 64u * 8);
    for (size_t i = 0; i < joined.size(); ++i) ASSERT_EQ(joined[i] == 1, i % 64 < 32) << i;

    // When one stream ends, the other goes on alone.
    auto first = std::async(std::launch::async, [&] { return Put(u"left", wide(1)); });
    player->ReceiverPutEOS_I(u"right", nullptr, 0);
    EXPECT_EQ(first.get(), S_OK);
    EXPECT_EQ(Take()[0].props.vidProps.nWidth, 16);
    second = right(1, 0);
    player->ReceiverPutEOS_I(u"left", nullptr, 0);
    EXPECT_EQ(second.get(), S_FALSE);
    second = right(2, 0);
    player->ReceiverPutFlush_I(nullptr, nullptr, 1);
    EXPECT_EQ(second.get(), S_FALSE);
    EXPECT_EQ(right(3, 0).get(), S_FALSE);    // until a break
    second = right(4, eZFF_Break);
    player->PackerClose_I();
    // The picture may reach the packer before or after it closes, so the test accepts whatever is
    // not S_OK.
    EXPECT_NE(second.get(), S_OK);
}

TEST_F(IntakeTest, WholeFramesFreeTheSecondEye) {
    for (int round = 0; round < 20; ++round) {
        Put(u"left", Picture(0, eZFF_Break));
        Put(u"a", Sound(0, 1, 1, eZFF_Break, 10));
        auto right = std::async(std::launch::async, [&] { return Put(u"right", Picture(0, eZFF_Break)); });
        if (round % 2) right.wait_for(std::chrono::milliseconds(1));    // whether it waits already or is about to
        Put(u"whole", Whole());                                         // nothing is joined any more
        // The answer depends on the race and is not checked. What counts is that the call returns.
        right.get();
    }
}

// What ends the joining may come while a picture is on its way to the other eye's, which then never comes.
TEST_F(IntakeTest, NoEyeWaitsForWhatHasEnded) {
    auto whole = Whole();
    struct {
        std::function<void()> end;
        HRESULT left;
    } cases[] = {{[&] { player->ReceiverPutFlush_I(nullptr, nullptr, 1); }, S_FALSE},
                 {[&] { Put(u"whole", whole); }, S_OK},
                 {[&] { player->PackerClose_I(); }, PACKER_E_STOPPED}};
    for (auto& test : cases)
        for (bool isLeft : {true, false}) {
            player->PackerOpen_I(receiver.Get());
            Put(u"left", Picture(0, eZFF_Break));
            Put(u"a", Sound(0, 1, 1, eZFF_Break, 10));
            auto frame = MakeObject<TestFrame>();
            Picture(0, eZFF_Break)->FrameAllGet_I(&frame->time, &frame->props, nullptr, nullptr, nullptr, nullptr);
            frame->video.resize(16 * 2 * 8);
            // Ending from within the copy places it at the same point in each run instead of
            // leaving it to the timing of threads. The comma expression then yields a picture as
            // the copy.
            frame->onCopy = [&] { return test.end(), Picture(0); };
            // Announces the second eye before it has sent a picture, so that the left eye has
            // something to wait for.
            player->PackerFormatSet_I(u"right", nullptr, &frame->props);
            // The left eye's answer varies with what ended the joining; the right eye's is S_FALSE
            // in all three cases.
            EXPECT_EQ(player->ReceiverPutFrame_I(isLeft ? u"left" : u"right", nullptr, frame.Get()),
                      isLeft ? test.left : S_FALSE);
            // In the last case the packer is closed already, so closing has to bear repetition.
            player->PackerClose_I();
        }
}

// Sound that comes over a network drives the frames; each piece takes the last picture along.
TEST_F(IntakeTest, NetworkSoundMayLead) {
    player->tree.Set("network.audio_master", true);
    Put(u"v", Picture(0, eZFF_Break | eZFF_Net));
    Put(u"a", Sound(0, 1, 1, eZFF_Break | eZFF_Net));
    Take();
    // S_OK means that the picture was taken, not that a frame went out: it is held until the sound
    // of its time arrives.
    EXPECT_EQ(Put(u"v", Picture(1, eZFF_Net)), S_OK);
    EXPECT_THAT(Take(), IsEmpty());
    EXPECT_EQ(Put(u"a", Sound(1, 1, 2, eZFF_Net)), S_OK);
    auto frames = Take();
    ASSERT_EQ(frames.size(), 1u);
    EXPECT_EQ(frames[0], 1);
    EXPECT_GT(frames[0].videoSize, 0);
    EXPECT_THAT(frames[0].sound, Each(2));
}

// A full channel holds its sender back; each of these sets it free, whether it waits already or is about to.
TEST_F(IntakeTest, FullChannelWaits) {
    auto whole = Whole();
    std::function<void()> cases[] = {[&] { player->ReceiverPutFlush_I(u"a", nullptr, 1); },
                                     [&] { Put(u"whole", whole); },    // channels are needed no more
                                     [&] { player->PackerClose_I(); },
                                     [&] {
                                         // Pictures use up sound and so make room for the waiting
                                         // piece.
                                         for (int i = 0; i < 2; ++i) Put(u"v", Picture(i, i == 0));
                                     }};
    auto full = Sound(0, 1, 1, eZFF_Break, 75), more = Sound(75, 1, 1);    // 3 s and a frame
    for (int round = 0; round < 20; ++round)
        for (auto& free : cases) {
            player->PackerOpen_I(receiver.Get());
            Put(u"v", Picture(0, eZFF_Break));
            player->ReceiverPutFlush_I(u"a", nullptr, 0);
            // The 3 s must fit without waiting, since nothing would free the channel at this
            // point.
            EXPECT_EQ(Put(u"a", full), S_OK);
            std::latch started{1};
            auto put = std::async(std::launch::async, [&] {
                // Counted down just before Put, so `free` can meet the sender ahead of its wait or
                // inside it; the rounds give both orders a chance.
                started.count_down();
                return Put(u"a", more);
            });
            started.wait();
            free();
            // Returning is the check: a sender that missed its release would block here.
            put.get();
            player->PackerClose_I();
        }
}

}    // namespace
}    // namespace nolvaret
