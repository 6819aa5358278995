// Live sources don't wait, and the output goes on without them.
#include <algorithm>
#include <chrono>
#include <functional>
#include <latch>
#include <thread>

#include "tests/output/ConvertTools.h"

namespace nolvaret::convert {
namespace {

using namespace std::chrono_literals;

constexpr uint32_t kLive = eZFF_Live;

// Also one that keeps an even pace while it is there, as another list does.
TEST(ConvertLive, OutputGoesOnWithoutALockedSource) {
    auto player = MakeObject<Player>();
    player->tree.Set("active_frc", 2);
    const ComPtr<IZFFrame_I> frame = Source(Video(25)).Next(kLive);
    Z_AV_PROPS props{};
    frame->FrameAVPropsGet(&props);
    // One frame is all that comes in, marked as locked, yet five have to go out. The others can
    // just repeat it, so each shows picture 0.
    props.bLocked = 1;
    frame->FrameAVPropsSet(&props);
    player->Put(frame.Get());
    for (const Sent& sent : player->WaitFor(5)) EXPECT_EQ(sent.Picture(), 0);
    player->Close();
}

TEST(ConvertLive, OutputGoesOnWithoutInput) {
    auto player = MakeObject<Player>();
    player->tree.Set("active_frc", 2);    // also when nothing changes
    auto sender = MakeObject<Player>();
    std::atomic<int> named{0};
    // The comma operator counts and then returns S_OK. Frames that the converter adds come without
    // a sender, so of the five just the first is counted, and the test expects 1.
    player->onFrame = [&](IUnknown* from, IZFFrame_I*) { return named += from != nullptr, S_OK; };
    Source source(Video(25));
    EXPECT_EQ(player->converter.ConvertAndOutputFrame(u"live", sender.Get(), source.Next(kLive).Get()), S_OK);
    const auto sent = player->WaitFor(5);
    EXPECT_EQ(sent[0].Flags() & (kLive | eZFF_Dup | eZFF_AddedFrame), kLive | eZFF_Break);
    for (size_t i = 1; i < 5; ++i) {
        EXPECT_EQ(sent[i].Picture(), 0);
        EXPECT_EQ(sent[i].Flags() & (eZFF_Dup | eZFF_AddedFrame), eZFF_Dup | uint32_t(eZFF_AddedFrame));
        // A repeat carries sound for its whole length: 48000 / 25 = 1920 samples.
        EXPECT_EQ(sent[i].Sound().size(), 1920u);
    }
    EXPECT_EQ(named, 1);
    player->Close();
}

// What moves would go back and forth in it. The next new frame may show the same picture, whole.
TEST(ConvertLive, AnInterlacedPictureStandsStillWhileItIsRepeated) {
    auto player = MakeObject<Player>();
    player->tree.Set("active_frc", 2);
    const ComPtr<IZFFrame_I> frame = Source(Video(25, eZI_Field1First)).Next(kLive);
    uint8_t* pixels = nullptr;
    frame->FrameVideoGetBytes(nullptr, &pixels);
    // Odd rows get 120 and the even ones keep what the source drew. Picture() leaves out a base of
    // 20, so the fields then read as 0 and 100.
    for (int row = 1; row < 32; row += 2) std::fill_n(pixels + row * 128, 128, uint8_t(120));    // the second field
    size_t count = 0;
    for (int pass = 0; pass < 2; ++pass) {
        // The same frame is put twice, the second time with the 40 ms that follow the first (times
        // are in units of 100 ns).
        Z_TIME time{pass * 400000, (pass + 1) * 400000, {}, kLive | (pass == 0 ? 1u * eZFF_Break : 0u)};
        frame->FrameTimeSet(&time);
        player->Put(frame.Get());
        const auto isRepeat = [](const Sent& sent) { return (sent.Flags() & eZFF_AddedFrame) != 0; };
        std::vector<Sent> sent;
        // WaitFor gives everything since the beginning, so the count runs on over both passes. The
        // first pass ends at a repeat. The second also needs both new frames, or it might look at
        // repeats of the first one alone.
        do sent = player->WaitFor(++count);
        while (!isRepeat(sent.back()) || (pass == 1 && std::ranges::count_if(sent, std::not_fn(isRepeat)) < 2));
        for (const Sent& shown : sent) {
            EXPECT_EQ(shown.Picture(1), 100);
            // A new frame shows both fields, 0 and 100. A repeat shows the second one in all rows.
            EXPECT_EQ(shown.Picture(0), isRepeat(shown) ? 100 : 0);
        }
    }
    player->Close();
}

TEST(ConvertLive, LosesFramesRatherThanTime) {
    auto player = MakeObject<Player>();
    player->Want(Video(25, eZI_Progressive, 128, 64));
    // The client hangs in its callback until the latch opens, so what is put piles up until the
    // converter has to drop something.
    std::latch release(1);
    player->onFrame = [&](IUnknown*, IZFFrame_I*) { return release.wait(), S_OK; };
    Source source(Video(25));
    int lost = 0;
    // Pictures count from 0, so afterwards the number of those put is also the number of the next
    // one.
    for (; player->Statistic("video.skipped") < 1; ++lost) player->Put(source.Next(kLive).Get());
    release.count_down();

    // The next one that gets through says that something is missing before it.
    for (;; ++lost) {
        // If the count of skipped frames hasn't grown, this picture got through, and the loop ends
        // before adding one: lost is then its number. After ten puts it starts at 10, and if
        // picture 10 is dropped too, it ends at 11.
        const auto skipped = player->Statistic("video.skipped");
        player->Put(source.Next(kLive).Get());
        if (player->Statistic("video.skipped") == skipped) break;
    }
    for (size_t i = 0;; ++i) {
        const Sent frame = player->WaitFor(i + 1)[i];
        // The mark has to come no later than the picture behind the gap, so no frame without it
        // may show that picture.
        if (frame.Flags() & eZFF_SkippedFrame) break;    // when it is late, with the picture before
        ASSERT_NE(frame.Picture(), lost);
    }
    player->Close();
}

// What the hold-up has cost doesn't go out all at once.
TEST(ConvertLive, AClientThatHeldTheOutputUpGetsItEvenlyAgain) {
    constexpr auto kFrame = 40ms;
    auto player = MakeObject<Player>();
    player->tree.Set("active_frc", 2);
    std::vector<std::chrono::steady_clock::time_point> times;
    player->onFrame = [&](IUnknown*, IZFFrame_I*) {
        // Holds up the first frame for 400 ms. The time is taken afterwards, so times[0] is when
        // the client was free again.
        if (times.empty()) std::this_thread::sleep_for(10 * kFrame);
        times.push_back(std::chrono::steady_clock::now());
        return S_OK;
    };
    player->Put(Source(Video(25)).Next(kLive).Get());
    player->WaitFor(6);
    player->Close();
    // One frame of slack is allowed: the second may follow at once, but the sixth comes at least
    // 160 ms after the first.
    for (int i = 1; i < 6; ++i) EXPECT_GE(times[i] - times[0], (i - 1) * kFrame) << i;
}

TEST(ConvertLive, ALostPictureTakesItsSoundWithIt) {
    for (int lost : {1, 2}) {
        SCOPED_TRACE(lost);
        auto player = MakeObject<Player>();
        player->tree.Set("active_frc", 2);
        std::latch release(1);
        player->onFrame = [&](IUnknown*, IZFFrame_I*) { return release.wait(), S_OK; };
        Source source(Video(25));
        while (player->Statistic("video.skipped") < lost) player->Put(source.Next(kLive).Get());
        release.count_down();
        for (int i = 0; i < 8; ++i) player->Put(source.Next(kLive).Get());
        const std::vector<Sent> all = player->WaitFor(6);
        player->Close();
        for (const Sent& sent : all) {
            if (sent.Flags() & eZFF_AddedFrame) break;    // under load the output may run dry
            // Start() * 48 / 10000 turns the time into samples, 400000 into 1920. If the sound of
            // a lost picture had stayed in the stream, what follows would sit too late and have
            // another value here.
            EXPECT_EQ(sent.Sound().at(1000), Source::ValueAt(sent.Start() * 48 / 10000 + 1000)) << sent.Picture();
        }
    }
}

// Times of live sources jump; those of their file object don't.
TEST(ConvertLive, FilesGetOneLineOfTimes) {
    auto player = MakeObject<Player>(CActiveAVConverter::Player::File);
    player->tree.Set("active_frc", 0);
    for (int i = 0; i < 4; ++i) {
        ComPtr<IZFFrame_I> frame = Source(Video(25)).Next();
        // Each frame starts 0.7 seconds after the one before and lasts 40 ms. The file has to get
        // them end to end, at 0, 400000, 800000 and so on.
        Z_TIME time{i * 7000000, i * 7000000 + 400000, {}, kLive};
        frame->FrameTimeSet(&time);
        player->Put(frame.Get());
        EXPECT_EQ(player->WaitFor(size_t(i) + 1)[i].Start(), i * 400000);
    }
}

TEST(ConvertLive, ABreakOfTheSourceOutlastsTheRetiming) {
    auto player = MakeObject<Player>(CActiveAVConverter::Player::File);
    player->tree.Set("active_frc", 0);
    Source source(Video(25));
    // The third frame has the break of the source, and the first output has one anyway, so they
    // are expected at 0 and 2.
    for (int i = 0; i < 4; ++i) player->Put(source.Next(i == 2 ? kLive | eZFF_Break : kLive).Get());
    const std::vector<Sent> sent = player->WaitFor(4);
    for (int i = 0; i < 4; ++i) EXPECT_EQ((sent[i].Flags() & eZFF_Break) != 0, i % 2 == 0) << i;
}

TEST(ConvertLive, AReceiverMayAskForAFrameAgainAndGetsItSilent) {
    auto player = MakeObject<Player>();
    player->tree.Set("active_frc", 0);
    player->Want(Video(25, eZI_Progressive, 128, 64));
    std::vector<std::pair<int, bool>> seen;    // picture, and whether it has sound
    player->onFrame = [&](IUnknown*, IZFFrame_I* frame) {
        const Sent sent(frame);
        seen.emplace_back(sent.Picture(), sent.Sound().at(1000) != 0);
        // The second call asks again, so picture 1 comes twice, and without sound the second time,
        // or it would be heard double.
        return seen.size() == 2 ? OUTPUT_S_AGAIN : S_OK;
    };
    Source source(Video(25));
    for (int i = 0; i < 5; ++i) player->Put(source.Next().Get());
    player->WaitFor(4);
    player->Close();
    // More than four frames may have gone out before Close.
    seen.resize(4);
    EXPECT_EQ(seen, (std::vector<std::pair<int, bool>>{{0, true}, {1, true}, {1, false}, {2, true}}));
}

}    // namespace
}    // namespace nolvaret::convert
