/*
 * Runs SoundCapture and SoundPlayback against fake ALSA devices and checks result codes, order,
 * positions and pace. A test adds devices, opens one by name into the fixture's pointer, then
 * reads or writes with a time limit while switches hang, unplug or replug the card. File devices
 * have no clock, so with them the class under test must keep the time or admit that it doesn't;
 * cards run on the machine's clock. Time bounds are lower limits with a little slack, so a slow
 * machine doesn't fail them.
 */
#include <gmock/gmock.h>

#include <cstring>
#include <future>
#include <thread>

#include "platform/sound/SoundCapture.h"
#include "platform/sound/SoundPlayback.h"
#include "tests/sound_devices/FakeSoundDevices.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using enum SoundPlayback::WhenFull;

struct SoundDevices : testing::Test {
    // Writes silence in stereo: 40 ms at 48000 make 2 * 48000 * 40 / 1000 = 3840 samples, or 1920
    // pairs.
    HRESULT Write(int milliseconds, SoundPlayback::WhenFull whenFull, int rate = 48000) {
        return playback->Write(std::vector<int16_t>(2 * rate * milliseconds / 1000), rate, whenFull);
    }
    // The result of the first read that gives no packet.
    HRESULT ReadUntilFailure(std::chrono::milliseconds timeout) {
        // Starts as S_OK so that at least one read happens. Packets that were recorded before a
        // switch was thrown may still come, and are skipped.
        HRESULT hr = S_OK;
        while (hr == S_OK) hr = capture->Read(packet, timeout);
        return hr;
    }

    // Declared first and so destroyed last: the capture and the playback close before the folder
    // and the environment variable go.
    FakeSoundDevices devices;
    std::unique_ptr<SoundCapture> capture;
    std::unique_ptr<SoundPlayback> playback;
    SoundPacket packet;
};

TEST_F(SoundDevices, OnlyListedNamesReachAlsaAndItStaysQuiet) {
    devices.AddSpeaker("front");
    devices.AddCard("card");
    devices.Unplug("card");
    EXPECT_THAT(ListSoundDevices(SoundDirection::Playback), testing::ElementsAre("front", "card"));

    // For ALSA's file device a name that begins with a pipe sign is a command to run. Such a name
    // has to be turned down as unknown, like "null", which is configured but not listed.
    const std::string command = "file:FILE='|touch " + (devices.Folder() / "ran").string() + "'";
    const struct {
        std::string name;
        HRESULT want;
    } cases[] = {{"front", S_OK},
                 {"null", Z_E_NO_ENTRY},
                 {command, Z_E_NO_ENTRY},
                 {"card", SOUND_E_NOT_READY},
                 {"default", SOUND_E_NOT_READY},
                 {"", SOUND_E_NOT_READY}};
    // ALSA prints its errors to stderr by default, so the capture begins before the first open.
    testing::internal::CaptureStderr();
    for (const auto& c : cases) {
        EXPECT_EQ(SoundPlayback::Open(c.name, 120ms, playback), c.want) << c.name;
        EXPECT_EQ(SoundCapture::Open(c.name, {}, capture), c.want) << c.name;
    }
    EXPECT_EQ(SoundCapture::Open(kLoopbackSoundDevice, {}, capture), SOUND_E_NOT_READY);
    EXPECT_EQ(SoundPlayback::Open(kLoopbackSoundDevice, 120ms, playback), Z_E_NO_ENTRY);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST_F(SoundDevices, CaptureFromAFileComesInOrderAndNoFasterThanTheClock) {
    // 4800 pairs at 48 kHz are 100 ms, or ten packets of 480. Packets 0 to 9 end in -3000, the
    // right sample of the last pair; 10 and 11 are silence.
    devices.AddMicrophone("default", {3000, -3000}, 4800);
    ASSERT_EQ(SoundCapture::Open("", {}, capture), S_OK);
    EXPECT_EQ(capture->Info().buffer, 100ms);
    const Clock::time_point start = Clock::now();
    for (int i = 0; i < 12; ++i) {
        ASSERT_EQ(capture->Read(packet, 10s), S_OK);
        ASSERT_EQ(packet.bytes.size(), 480u * 4);
        EXPECT_EQ(packet.position, i * 480);
        int16_t last = 1;
        std::memcpy(&last, &packet.bytes[479 * 4 + 2], 2);
        EXPECT_EQ(last, i < 10 ? -3000 : 0) << i;
    }
    // Twelve packets of 10 ms make 120 ms, less 2 ms of slack.
    EXPECT_GE(Clock::now() - start, 118ms);
}

TEST_F(SoundDevices, CaptureTakesTheNearestFormatAndTimes) {
    devices.AddMicrophone("any", {0}, 1);
    devices.AddCard("card");
    const CaptureRequest request{.format = {6, 96000, 24, 0}, .buffer = 20ms, .period = 5ms};
    ASSERT_EQ(SoundCapture::Open("any", request, capture), S_OK);
    EXPECT_THAT(capture->Info().format, testing::FieldsAre(6, 96000, 24, 0));
    EXPECT_EQ(capture->Info().period, 5ms);
    EXPECT_EQ(capture->Info().buffer, 20ms);
    ASSERT_EQ(SoundCapture::Open("card", request, capture), S_OK);
    EXPECT_THAT(capture->Info().format, testing::FieldsAre(2, 48000, 16, 0));
    // The card's smallest period is 384 bytes: 96 pairs of 4 bytes, 2 ms at 48 kHz.
    EXPECT_EQ(capture->Info().minPeriod, 2ms);
}

TEST_F(SoundDevices, CaptureReportsAnOverrunAHangAndALostCard) {
    devices.AddCard("card");
    ASSERT_EQ(SoundCapture::Open("card", {}, capture), S_OK);
    ASSERT_EQ(capture->Read(packet, 10s), S_OK);
    std::this_thread::sleep_for(150ms);    // longer than the buffer
    ASSERT_EQ(capture->Read(packet, 10s), S_OK);
    EXPECT_TRUE(packet.discontinuity);
    // 4800 frames are 100 ms, so the position has to include what the overrun lost.
    EXPECT_GT(packet.position, 4800);

    devices.Hang("card");
    EXPECT_EQ(ReadUntilFailure(20ms), Z_E_TIMEOUT);
    devices.Unplug("card");
    EXPECT_EQ(ReadUntilFailure(10s), SOUND_E_NOT_READY);
}

TEST_F(SoundDevices, CaptureGoesOnWhenALostCardIsBack) {
    devices.AddCard("card");
    ASSERT_EQ(SoundCapture::Open("card", {}, capture), S_OK);
    ASSERT_EQ(capture->Read(packet, 10s), S_OK);
    devices.Unplug("card");
    EXPECT_EQ(ReadUntilFailure(10s), SOUND_E_NOT_READY);
    EXPECT_EQ(capture->Read(packet, 0ms), SOUND_E_NOT_READY);
    devices.PlugIn("card");
    ASSERT_EQ(capture->Read(packet, 10s), S_OK);
    EXPECT_TRUE(packet.discontinuity);
    EXPECT_GT(packet.position, 24000) << "what was lost counts";

    devices.Unplug("card");
    EXPECT_EQ(ReadUntilFailure(10s), SOUND_E_NOT_READY);
    capture->Stop();
    // Stop wins over the lost card: the answer is E_ABORT, and the hour isn't waited for.
    EXPECT_EQ(capture->Read(packet, 1h), E_ABORT);
}

TEST_F(SoundDevices, StopEndsARead) {
    devices.AddCard("card");
    // Hung before it is opened, the card gives no packet, so only Stop can end the read within the
    // hour.
    devices.Hang("card");
    ASSERT_EQ(SoundCapture::Open("card", {}, capture), S_OK);
    auto read = std::async(std::launch::async, [&] { return capture->Read(packet, 1h); });
    EXPECT_EQ(read.wait_for(30ms), std::future_status::timeout);
    capture->Stop();
    EXPECT_EQ(read.get(), E_ABORT);
}

TEST_F(SoundDevices, OnlyACardWithAClockSetsThePace) {
    devices.AddSpeaker("file");
    devices.AddCard("card");
    ASSERT_EQ(SoundPlayback::Open("file", 120ms, playback), S_OK);
    const std::vector<int16_t> pairs{1, 2, 3, 4};
    EXPECT_EQ(playback->Write(pairs, 48000, Wait), S_FALSE);

    ASSERT_EQ(SoundPlayback::Open("card", 1s, playback), S_OK);
    // Opening the card replaced the playback and thereby closed the file, so its content is
    // complete.
    EXPECT_EQ(devices.Played("file"), pairs);
    const Clock::time_point start = Clock::now();
    // 1200 ms into a buffer of 1 s must wait for about 200 ms of playing.
    EXPECT_EQ(Write(1200, Wait, 44100), S_OK);
    EXPECT_GE(Clock::now() - start, 190ms);
    EXPECT_EQ(Write(1200, Drop, 44100), S_FALSE);
    playback->Flush();
    EXPECT_EQ(playback->Delay(), 0ns);
    EXPECT_EQ(Write(40, Wait, 96000), S_FALSE) << "a rate that the card lacks";
    EXPECT_EQ(Write(40, Wait), S_OK);
    EXPECT_EQ(playback->Delay(), 40ms) << "it waits for a reserve";
    playback->PlayOut();
    while (playback->Delay() > 0ns) std::this_thread::sleep_for(5ms);
    // The card reports an underrun only once its clock has passed the last written frame, hence a
    // little longer than a delay of 0.
    std::this_thread::sleep_for(5ms);
    EXPECT_EQ(Write(40, Wait), S_OK) << "after running dry";
}

TEST_F(SoundDevices, AHungCardCostsOneWaitAndALostOneIsReported) {
    devices.AddCard("card");
    devices.Hang("card");
    ASSERT_EQ(SoundPlayback::Open("card", 40ms, playback), S_OK);
    // An interrupt that comes before the write still ends its wait. After Flush the next write
    // waits again, gives up and answers S_FALSE.
    playback->Interrupt();
    EXPECT_EQ(Write(80, Wait), E_ABORT);
    playback->Flush();
    EXPECT_EQ(Write(80, Wait), S_FALSE);
    playback->Interrupt();    // another wait would answer E_ABORT
    EXPECT_EQ(Write(80, Wait), S_FALSE);
    devices.Unplug("card");
    EXPECT_EQ(Write(80, Wait), SOUND_E_NOT_READY);
}

}    // namespace
}    // namespace nolvaret
