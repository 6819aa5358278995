// How the two sides of a transition pace each other. tests/playlist has whole transitions.
#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "formats/FrameProps.h"
#include "foundation/FrameRuntime.h"
#include "foundation/RefTime.h"
#include "proptree/XmlReader.h"
#include "tests/video/TestPicture.h"
#include "transitions/RunningTransition.h"

namespace nolvaret {
namespace {

// The sound of one picture at 25 a second: 48000 samples a second * 0.04 s = 1920. The other
// lengths here are multiples of it.
constexpr int kSamples = 1920;

// Every byte of the picture has the one value, and every sample the other.
ComPtr<IZFFrame_I> Frame(int number, uint8_t luma, int16_t sample, bool hasSound = true, int samples = kSamples) {
    Z_AV_PROPS props{};
    props.vidProps = Props(eZFCC_UYVY, 64, 36, eZI_Progressive, 16, 9);
    // One channel of 16 bits, so a sample takes two bytes. Without sound the properties keep the
    // zeros of their initialisation and the sample count handed over is 0.
    if (hasSound) props.audProps = {1, 48000, 16, 0};
    const std::vector<int16_t> sound(samples, sample);
    ComPtr<IZFFrame_I> frame;
    FactoryCreateFrameFromMem(props, TestPicture(props.vidProps, luma).bytes.data(), hasSound ? samples : 0,
                              reinterpret_cast<const uint8_t*>(sound.data()), frame.Put());
    Z_TIME time{};
    // The number counts steps of 40 ms, whatever the length of the frame. Frames of 50 * kSamples
    // last 2 s, so those that follow each other are numbered 0, 50, 100.
    time.rtStartTime = number * 40 * kMillisecond;
    time.rtEndTime = time.rtStartTime + 40 * kMillisecond * samples / kSamples;
    frame->FrameTimeSet(&time);
    return frame;
}

// The time is so long that the few frames of a test stay at the very start of the transition. A
// mix of an old luma of 240 with a new one of 100 therefore still reads 240, and an old sample of
// 8000 stays within 8 of itself.
TransitionDescription ThatShowsTheOldSideAlone() {
    XMLParse::XMLNodePtr item = XMLParse::CreateNode("item");
    XMLParse::ParseAttributes(GetNode(item, "transition_in", true), "time=100000");
    return *TransitionDescription::TransitionChooseDescription({}, item, false);
}

TEST(RunningTransition, IntoASideWithoutSoundNoFrameLacksIt) {
    // The limit is shared by all transitions, so each test that changes it keeps the earlier value
    // and puts it back at its end. With zero, a mix doesn't wait for a side that puts nothing, as
    // here, where the old side exists only as lastFrame.
    const std::chrono::milliseconds patient = RunningTransition::longestStall.exchange({});
    for (const bool isMuted : {false, true}) {
        RunningTransition sides(ThatShowsTheOldSideAlone(), isMuted);
        ComPtr<IZFFrame_I> frame = Frame(0, 100, 0, false);
        EXPECT_EQ(sides.MixIncoming(&frame, {.isClocked = true, .lastFrame = Frame(0, 240, 8000)}), S_OK);
        int32_t bytes = 0;
        frame->FrameAudioGetBytes(&bytes, nullptr);
        EXPECT_EQ(bytes, kSamples * 2) << isMuted;
    }
    RunningTransition::longestStall = patient;
}

TEST(RunningTransition, ASideThatStallsStandsInSilenceUntilItGoesOn) {
    // Without patience a mix goes on at once with what it has, so the test can count stalled mixes
    // without depending on the clock.
    const std::chrono::milliseconds patient = RunningTransition::longestStall.exchange({});
    RunningTransition sides(ThatShowsTheOldSideAlone(), false);
    int number = 0;
    struct Mixed {
        int luma, sample;    // of the last sample
    };
    const auto next = [&] {
        // The new side's times go on by 40 ms with each call, also while the old side stands
        // still.
        ComPtr<IZFFrame_I> frame = Frame(number++, 100, 0);
        // The last frame is loud, but the stalled mixes below must be silent: its picture may be
        // repeated, its sound may not. Its luma of 240 also tells it from the frames that are put
        // later, with 200 and 180.
        EXPECT_EQ(sides.MixIncoming(&frame, {.isClocked = true, .lastFrame = Frame(0, 240, 8000)}), S_OK);
        uint8_t *video = nullptr, *audio = nullptr;
        frame->FrameVideoGetBytes(nullptr, &video);
        frame->FrameAudioGetBytes(nullptr, &audio);
        // The bytes of UYVY go U, Y, V, Y, so byte 1 is the first luma.
        return Mixed{video[1], reinterpret_cast<const int16_t*>(audio)[kSamples - 1]};
    };

    for (int i = 0; i < 3; ++i) {
        const Mixed mixed = next();
        EXPECT_EQ(mixed.luma, 240);
        EXPECT_EQ(mixed.sample, 0);
    }
    // Each round is one frame after a stall: it is seen and heard once, then its picture stays and
    // its sound is gone. The second round starts from the stall that the first one left.
    for (const int luma : {200, 180}) {
        // The lambda refers to luma of this round. That holds because the future of std::async
        // waits for its thread when it is destroyed, which is before luma goes.
        auto put = std::async(std::launch::async, [&] { return sides.PutOutgoing(Frame(0, luma, 8000).Get()); });
        // The other thread may need a while to start, and nothing waits for it, so some mixes may
        // still show the picture before: 240 in the first round, 200 in the second.
        Mixed mixed = next();
        while (mixed.luma != luma) mixed = next();
        EXPECT_NEAR(mixed.sample, 8000, 8);
        mixed = next();
        EXPECT_EQ(mixed.luma, luma);
        EXPECT_EQ(mixed.sample, 0);
        EXPECT_TRUE(put.get());
    }
    RunningTransition::longestStall = patient;
}

// As another list has: its next frame comes when the time of the last one is over, and is no stall before that.
TEST(RunningTransition, ASideWithAPaceOfItsOwnLosesNoSound) {
    const std::chrono::milliseconds patient = RunningTransition::longestStall.exchange({});
    constexpr int kLong = 50 * kSamples;    // 2 s
    RunningTransition sides(ThatShowsTheOldSideAlone(), false);
    const ComPtr<IZFFrame_I> onAir = Frame(0, 200, 8000, true, kLong);
    // This is a copy, so the flag reaches the frame only with FrameTimeSet.
    Z_TIME time = FrameTimeGet(onAir.Get());
    time.eFFlags |= eZFF_Live;
    onAir->FrameTimeSet(&time);
    // Each frame comes 100 ms late. That is more than the patience of zero, but far less than the
    // 2 s that the frame before it lasts, so both mixes have to wait for it and end loud.
    auto put = std::async(std::launch::async, [&] {
        for (const int number : {50, 100}) {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            sides.PutOutgoing(Frame(number, 200, 8000, true, kLong).Get());
        }
    });
    for (const int number : {0, 50}) {
        ComPtr<IZFFrame_I> frame = Frame(number, 100, 0, true, kLong);
        EXPECT_EQ(sides.MixIncoming(&frame, {.isClocked = true, .lastFrame = onAir}), S_OK);
        uint8_t* audio = nullptr;
        frame->FrameAudioGetBytes(nullptr, &audio);
        EXPECT_NEAR(reinterpret_cast<const int16_t*>(audio)[kLong - 1], 8000, 8) << number;
    }
    // End comes before get, so that the thread can't be left in a put that no further mix takes.
    sides.End();
    put.get();
    RunningTransition::longestStall = patient;
}

// As from 50 to 25 pictures a second. The second one comes later than the first one was waited for.
TEST(RunningTransition, AFrameWaitsForEachOfTheOldSideThatItLastsFor) {
    const std::chrono::milliseconds patient = RunningTransition::longestStall.exchange({});
    constexpr int kSecondLong = 25 * kSamples;
    RunningTransition sides(ThatShowsTheOldSideAlone(), false);
    const ComPtr<IZFFrame_I> onAir = Frame(0, 200, 8000, true, kSecondLong);
    Z_TIME time = FrameTimeGet(onAir.Get());
    time.eFFlags |= eZFF_Live;
    onAir->FrameTimeSet(&time);
    // The new frame lasts 4 s and needs both of these, of 2 s each. The second is put 1.2 s after
    // the first put returns: longer than the 1 s of onAir, but within the 2 s of the first. If the
    // wait were measured by onAir alone, the end of the new frame would be silent.
    auto put = std::async(std::launch::async, [&] {
        sides.PutOutgoing(Frame(25, 200, 8000, true, 2 * kSecondLong).Get());
        std::this_thread::sleep_for(std::chrono::milliseconds(1200));
        sides.PutOutgoing(Frame(75, 200, 8000, true, 2 * kSecondLong).Get());
    });
    ComPtr<IZFFrame_I> frame = Frame(0, 100, 0, true, 4 * kSecondLong);
    EXPECT_EQ(sides.MixIncoming(&frame, {.isClocked = true, .lastFrame = onAir}), S_OK);
    uint8_t* audio = nullptr;
    frame->FrameAudioGetBytes(nullptr, &audio);
    // The last of the 4 s can be loud only if the second old frame was waited for.
    EXPECT_NEAR(reinterpret_cast<const int16_t*>(audio)[4 * kSecondLong - 1], 8000, 8);
    sides.End();
    put.get();
    RunningTransition::longestStall = patient;
}

// So a break goes back with a cut to a film that fades in.
TEST(RunningTransition, ATimeForTheSoundAloneCutsThePicture) {
    // The item that ends gives a time for the sound only, the one that begins gives a time for the
    // picture. The first must win for both, so the new luma of 100 is expected at once, with
    // nothing of the old 200.
    const XMLParse::XMLNodePtr left = XMLParse::CreateNode("item"), film = XMLParse::CreateNode("item");
    XMLParse::ParseAttributes(GetNode(left, "transition_out", true), "audio_time=0.001");
    XMLParse::ParseAttributes(GetNode(film, "transition_in", true), "time=1");
    RunningTransition sides(*TransitionDescription::TransitionChooseDescription(left, film, true), false);
    auto put = std::async(std::launch::async, [&] { return sides.PutOutgoing(Frame(0, 200, 8000).Get()); });
    ComPtr<IZFFrame_I> frame = Frame(0, 100, 0);
    EXPECT_EQ(sides.MixIncoming(&frame, {}), S_OK);
    uint8_t* video = nullptr;
    frame->FrameVideoGetBytes(nullptr, &video);
    EXPECT_EQ(video[1], 100);
    frame = Frame(1, 100, 0);
    // S_FALSE says that nothing is left to mix: the short sound was over within the first frame,
    // and the film's time=1 didn't prolong the transition.
    EXPECT_EQ(sides.MixIncoming(&frame, {}), S_FALSE);
    sides.End();
    put.get();
}

// It was mixed with the old side's sound, but hasn't gone out when that object is started again.
TEST(RunningTransition, AFrameThatComesAgainIsWithoutTheSoundOfASideThatIsBack) {
    // With a minute of patience a mix waits for the other thread rather than going on without it,
    // so which old frame goes into which mix doesn't depend on timing.
    const std::chrono::milliseconds patient = RunningTransition::longestStall.exchange(std::chrono::minutes(1));
    for (const bool isBack : {false, true}) {
        RunningTransition sides(ThatShowsTheOldSideAlone(), false);
        // This is the only old frame put, so the second mix can be loud only if TakeBack makes the
        // same frame available again.
        auto put = std::async(std::launch::async, [&] { return sides.PutOutgoing(Frame(0, 200, 8000).Get()); });
        const auto mix = [&] {
            ComPtr<IZFFrame_I> frame = Frame(0, 100, 0);
            EXPECT_EQ(sides.MixIncoming(&frame, {}), S_OK);
            return frame;
        };
        const auto lastSample = [](const ComPtr<IZFFrame_I>& frame) {
            uint8_t* audio = nullptr;
            frame->FrameAudioGetBytes(nullptr, &audio);
            return reinterpret_cast<const int16_t*>(audio)[kSamples - 1];
        };
        const ComPtr<IZFFrame_I> refused = mix();
        EXPECT_NEAR(lastSample(refused), 8000, 8);
        // The sound is stopped between the two mixes of frame 0. The first one keeps its 8000, and
        // the repeated one must have 0.
        if (isBack) sides.StopOutgoingSound();
        sides.TakeBack(refused.Get());
        EXPECT_NEAR(lastSample(mix()), isBack ? 0 : 8000, 8);
        sides.End();
        EXPECT_TRUE(put.get());
    }
    RunningTransition::longestStall = patient;
}

// As when news interrupt the new film. Each old picture is brighter by 10, and louder.
TEST(RunningTransition, WhatReplacesAFrameThatWasNotShownGetsItsMix) {
    const std::chrono::milliseconds patient = RunningTransition::longestStall.exchange(std::chrono::minutes(1));
    for (const int last : {0, 2})
        for (const bool wasShown : {false, true}) {
            RunningTransition sides(ThatShowsTheOldSideAlone(), false);
            auto put = std::async(std::launch::async, [&] {
                // The put is the loop's condition, so the thread ends only when PutOutgoing
                // returns false. Hence End has to come before get below.
                for (int i = 0; sides.PutOutgoing(Frame(i, uint8_t(50 + 10 * i), int16_t(1000 * i)).Get());) ++i;
            });
            ComPtr<IZFFrame_I> frame;
            const auto expectMix = [&](int incoming, int outgoing) {
                frame = Frame(incoming, 100, 0);
                EXPECT_EQ(sides.MixIncoming(&frame, {}), S_OK);
                uint8_t *video = nullptr, *audio = nullptr;
                frame->FrameVideoGetBytes(nullptr, &video);
                frame->FrameAudioGetBytes(nullptr, &audio);
                EXPECT_NEAR(video[1], 50 + 10 * outgoing, 1);
                EXPECT_NEAR(reinterpret_cast<const int16_t*>(audio)[kSamples - 1], 1000 * outgoing, 8);
            };
            for (int i = 0; i <= last; ++i) expectMix(i, i);
            sides.TakeBack(frame.Get(), wasShown);
            // A mix that wasn't shown gives its old frame to the next one. With last = 2 the mixes
            // had lumas 50, 60 and 70; the next has 70 and sample 2000 again if the third wasn't
            // shown, else 80 and 3000. The new side's numbers jump to 100, which must not matter.
            for (int i = 0; i < 3; ++i) expectMix(100 + i, last + wasShown + i);
            sides.End();
            put.get();
        }
    RunningTransition::longestStall = patient;
}

// It fades out under a second transition that leads back to it. Its old sound may have ended some mixes ago.
TEST(RunningTransition, WhatComesBackIsHeardFromWhereItsOldSoundEnds) {
    const std::chrono::milliseconds patient = RunningTransition::longestStall.exchange(std::chrono::minutes(1));
    for (const int endedSince : {0, 1, 2, 3, 4}) {
        // These form a chain: what from mixes is the old side of over, and what over mixes is the
        // old side of back. The new side of back is the sound that from had as its old side.
        RunningTransition from(ThatShowsTheOldSideAlone(), false), over(ThatShowsTheOldSideAlone(), false),
            back(ThatShowsTheOldSideAlone(), false);
        const auto put = [](RunningTransition& sides, ComPtr<IZFFrame_I> frame, SoundFade::Heard heard) {
            // Frame and heard are captured by value, since the caller's heard is overwritten by
            // the next mix while this thread may still run.
            return std::async(std::launch::async, [=, &sides] { return sides.PutOutgoing(frame.Get(), heard); });
        };
        int number = 0;
        SoundFade::Heard heard;
        const auto mix = [&](RunningTransition& sides, int16_t sample) {
            ComPtr<IZFFrame_I> frame = Frame(number, 100, sample);
            EXPECT_EQ(sides.MixIncoming(&frame, {}, &heard), S_OK);
            return frame;
        };
        const auto mixNext = [&](bool hasEnded) {
            ++number;
            std::future<bool> old;
            // After the freeze nothing more is put to from, so its mixes go on without the old
            // sound. Otherwise the future waits at the end of mixNext until its put has returned.
            if (hasEnded)
                from.FreezeOutgoing(nullptr);
            else
                old = put(from, Frame(number, 200, 8000), {});
            const ComPtr<IZFFrame_I> mixed = mix(from, 0);
            return put(over, mixed, heard);
        };

        // Here from runs one frame ahead of over, so a frame mixed earlier is still on its way
        // when the sound comes back.
        std::future<bool> ahead = mixNext(false);
        for (int i = 4; i >= 0; --i) {
            mix(over, 0);
            EXPECT_TRUE(ahead.get());
            // The old sound is missing from the last endedSince of these five mixes: none for 0,
            // those with i = 1 and 0 for 2.
            ahead = mixNext(i < endedSince);
        }
        from.StopOutgoingSound();
        back.StartIncomingSoundAt(1, 2);
        for (int i = 0; i < 4; ++i) {
            const ComPtr<IZFFrame_I> mixed = mix(over, 0);
            EXPECT_TRUE(ahead.get());
            // This must precede mixNext, which writes the heard of from over that of over.
            const std::future<bool> old = put(back, mixed, heard);
            ahead = mixNext(true);
            uint8_t* audio = nullptr;
            const ComPtr<IZFFrame_I> heardNow = mix(back, 8000);
            heardNow->FrameAudioGetBytes(nullptr, &audio);
            // Full level from the first mix on: neither doubled by old sound still in the chain,
            // nor low because back has hardly begun.
            EXPECT_NEAR(reinterpret_cast<const int16_t*>(audio)[kSamples - 1], 8000, 8) << endedSince << ' ' << i;
        }
        // No mix takes the last put to over. End lets it go before the destructor of ahead waits
        // for its thread.
        over.End();
    }
    RunningTransition::longestStall = patient;
}

}    // namespace
}    // namespace nolvaret
