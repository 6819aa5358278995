/*
 * Plays generated clips through a preview, of a playlist or of an object standing alone, against a
 * test X display and fake sound devices. Picture tests read rows of pixels back from the display
 * and compare the red part with bars worked out from the clip's 4:3 shape; sound tests compare the
 * samples a device received. The two flags of PreviewEnable ask for sound and for picture, in that
 * order. Results arrive while the list runs, so tests poll for them with WaitUntil, which has no
 * time limit: an expected state that is never reached shows as a hang, not as a failed check.
 */
#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>

#include "family/preview/XWindow.h"
#include "fileobject/CCoZFile.h"
#include "foundation/FrameFlags.h"
#include "tests/playlist/KeptFrames.h"
#include "tests/preview/TestDisplay.h"
#include "tests/sound_devices/FakeSoundDevices.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;
using testing::Each;
using Clock = std::chrono::steady_clock;

// Neither the X server nor the preview tells when it has acted.
void WaitUntil(const std::function<bool()>& holds) {
    while (!holds()) std::this_thread::sleep_for(5ms);
}

// Linux keeps a directory for each thread of the process under /proc/self/task, with the thread's
// name in comm. The kernel cuts names to 15 characters, so a longer one would never match here.
bool RunsThread(const std::string& name) {
    return std::ranges::any_of(std::filesystem::directory_iterator("/proc/self/task"), [&](const auto& thread) {
        std::string found;
        std::getline(std::ifstream(thread.path() / "comm"), found);
        return found == name;
    });
}

// The box fills the whole picture, so the edges of the red area are the edges of the picture. At
// 320x240 it is 4:3, from which the tests derive the widths they expect.
std::string RedFilm() {
    return MakeClip({.name = "red.mp4", .frames = 50, .width = 320, .height = 240, .more = "-vf drawbox=c=red:t=fill"});
}

// The red pixels of a row, as their first and their number, when all others are black.
using Stretch = std::pair<int, int>;
// Returns {0, 0} if anything outside the first red run is not pure black, such as a second run or
// a blended edge. An all-black row of 600 gives {600, 0}, so it can't pass for a picture either.
Stretch RedStretch(const std::vector<uint32_t>& row) {
    // The mask keeps the top three bits of each colour, which leaves room for losses in video
    // coding: 0xFD0102 still counts as red, 0xC00000 doesn't.
    auto isRed = [](uint32_t pixel) { return (pixel & 0xE0E0E0) == 0xE00000; };
    const auto first = std::find_if(row.begin(), row.end(), isRed), end = std::find_if_not(first, row.end(), isRed);
    if (std::count(row.begin(), row.end(), 0u) != std::ssize(row) - (end - first)) return {};
    return {first - row.begin(), end - first};
}

struct Preview : testing::Test {
    Preview() {
        // Keeps the tests off the display of the desktop they run on; the test without a display
        // depends on this.
        unsetenv("DISPLAY");
        list.Set("rate_control", "3");
    }
    void PlayRedFilm() {
        list.Set("loop", "true");
        list.Add(RedFilm());
        ASSERT_EQ(list.Start(), S_OK);
    }
    // Counts from the frames recorded so far, so it shows that frames still come after whatever
    // the test has just done.
    void ExpectMoreFrames() { list.record.WaitForFrames(list.record.Frames().size() + 5); }
    // Where a film is late the list repeats a picture, in silence: neither counts.
    std::vector<KeptFrame> PlayFilms() {
        std::vector<KeptFrame> frames = list.PlayToEnd();
        std::erase_if(frames, [](const KeptFrame& frame) { return IsPauseRepeat(frame.time.eFFlags); });
        return frames;
    }
    // Removes every zero, so silence around or between the clips doesn't matter. It suits only
    // clips whose own samples are never zero.
    std::vector<int16_t> Heard(const char* device) {
        std::vector<int16_t> samples = devices.Played(device);
        std::erase(samples, 0);
        return samples;
    }
    HRESULT IsEnabled() { return preview->PreviewIsEnabled(nullptr, nullptr, nullptr); }

    // Members are destroyed in reverse order: the preview and the list let go before the display
    // and the devices they use.
    FakeSoundDevices devices;
    std::optional<TestDisplay> display;
    KeepingList list;
    ComPtr<IZPreview> preview = list.playlist.As<IZPreview>();
};

// ---- Picture ----

struct PreviewOverX : Preview, testing::WithParamInterface<bool> {};
// Runs each PreviewOverX test twice, with false and with true handed to TestDisplay.
INSTANTIATE_TEST_SUITE_P(SharedMemoryOrNot, PreviewOverX, testing::Bool());

TEST_P(PreviewOverX, FillsAClientsWindowAndFollowsIt) {
    display.emplace(GetParam());
    const xcb_window_t window = display->MakeWindow(600, 300);
    ASSERT_EQ(preview->PreviewWindowSet(nullptr, window), S_OK);
    ASSERT_EQ(preview->PreviewEnable(nullptr, false, true), S_OK);
    EXPECT_EQ(preview->PreviewSetCursor(nullptr, eZCT_None), S_OK);
    PlayRedFilm();
    // A 4:3 picture 300 high is 400 wide, which leaves bars of (600 - 400) / 2 = 100. Row 299 is
    // the window's last, so the picture must reach the bottom.
    WaitUntil([&] { return RedStretch(display->Row(299, 600)) == Stretch{100, 400}; });

    // The film is paused before the window grows, so the new size has to show without playback
    // going on. At 450 high the picture is 600 wide between bars of 150.
    list.file->FilePlayPause();
    display->Resize(window, 900, 450);
    WaitUntil([&] { return RedStretch(display->Row(449, 900)) == Stretch{150, 600}; });
    list.Set("maintain_ar", "none");
    WaitUntil([&] { return RedStretch(display->Row(0, 900)) == Stretch{0, 900}; });
    EXPECT_EQ(preview->PreviewWindowSet(nullptr, 0x7777777), E_INVALIDARG);
    EXPECT_EQ(IsEnabled(), S_OK) << "the old window stays";

    list.Start();
    display->Destroy(window);
    WaitUntil([&] { return IsEnabled() == S_FALSE; });
    ExpectMoreFrames();
    // The destroyed window is still the chosen one, so turning the preview on fails until another
    // window is set.
    EXPECT_EQ(preview->PreviewEnable(nullptr, false, true), E_INVALIDARG);
    ASSERT_EQ(preview->PreviewWindowSet(nullptr, display->MakeWindow(600, 300)), S_OK);
    // Setting a good window is enough to bring the picture back, with no further successful
    // PreviewEnable. It spans all 600 pixels because maintain_ar is still "none".
    WaitUntil([&] { return RedStretch(display->Row(299, 600)) == Stretch{0, 600}; });
    EXPECT_EQ(preview->PreviewEnable(nullptr, false, false), S_OK);
    EXPECT_EQ(preview->PreviewWindowSet(nullptr, 0), S_OK);
    EXPECT_EQ(IsEnabled(), S_FALSE) << "the client has turned it off";
}

TEST_F(Preview, ShowsAFileObjectThatStandsAlone) {
    display.emplace();
    const auto file = MakeObject<CCoZFile>(std::nullopt);
    file->PropsSet(u"loop", u"true");
    ASSERT_EQ(file->PreviewEnable(nullptr, false, true), S_OK);
    ASSERT_EQ(file->FileNameSet(BStr(RedFilm()), nullptr), S_OK);
    ASSERT_TRUE(SUCCEEDED(file->FilePlayStart()));
    WaitUntil([&] {
        BStr shown;
        file->PropsGet(u"preview::stat::pictures.shown", shown.Put());
        // atoi gives 0 for text that is not a number, so polling simply goes on until a count
        // appears.
        return std::atoi(shown.Utf8().c_str()) >= 3;
    });
    file->ObjectClose();
}

TEST_F(Preview, DrawsTheLastPictureAgainWithoutNewFrames) {
    display.emplace();
    const xcb_window_t window = display->MakeWindow(400, 300);
    preview->PreviewWindowSetVB6(nullptr, static_cast<int32_t>(window));
    ASSERT_EQ(preview->PreviewEnable(nullptr, false, true), S_OK);
    PlayRedFilm();
    WaitUntil([&] { return RedStretch(display->Row(10, 400)) == Stretch{0, 400}; });
    // With the list closed no new frame can come, so the picture in the resized window has to be
    // the last one, drawn again.
    list.Close();
    display->Resize(window, 600, 300);
    WaitUntil([&] { return RedStretch(display->Row(10, 600)) == Stretch{100, 400}; });
}

TEST_F(Preview, PullsIntoAWindowOfItsOwnWhichGoesWithThePlaylist) {
    display.emplace();
    list.Set("preview.pull", "true");
    PlayRedFilm();
    ASSERT_EQ(preview->PreviewEnable(nullptr, false, true), S_OK);
    // In a window of 960x540 the 4:3 picture is 720 wide, between bars of 120.
    WaitUntil([&] { return RedStretch(display->Row(539, 960)) == Stretch{120, 720}; });
    int32_t channels = -1;
    list.playlist.As<IZSender_I>()->SenderChannelGetCount_I(&channels);
    EXPECT_EQ(channels, 0);

    // Any counted reference left over could keep the playlist alive, and its window with it, so
    // all the pointers held here are dropped.
    preview.Reset();
    list.playlist.Reset();
    list.object.Reset();
    list.file.Reset();
    list.props.Reset();
    WaitUntil([&] { return display->TopWindows().empty(); });
}

TEST_F(Preview, EachWindowHasItsListsNameAndAPlaceOfItsOwn) {
    display.emplace();
    KeepingList other;
    list.object->ObjectNameSet(u"News");
    other.object->ObjectNameSet(u"Sp\u00F6rts");
    ASSERT_EQ(preview->PreviewEnable(nullptr, false, true), S_OK);
    ASSERT_EQ(other.playlist.As<IZPreview>()->PreviewEnable(u"", false, true), S_OK);    // the same
    WaitUntil([&] { return display->TopWindows().size() == 2; });
    const std::vector<xcb_window_t> windows = display->TopWindows();
    EXPECT_EQ(display->TitleOf(windows[0]), "News");
    EXPECT_EQ(display->TitleOf(windows[1]), "Sp\u00F6rts");
    EXPECT_NE(display->CornerOf(windows[0]), display->CornerOf(windows[1]));
}

TEST_F(Preview, GoesFullScreenAndOffWithTheCloseButton) {
    display.emplace();
    ASSERT_EQ(preview->PreviewEnable(nullptr, false, true), S_OK);
    ASSERT_EQ(preview->PreviewFullScreen(nullptr, true, 1), S_OK);
    WaitUntil([&] { return display->TopWindows().size() == 1; });
    const xcb_window_t window = display->TopWindows()[0];
    EXPECT_EQ(display->WidthOf(window), TestDisplay::kWidth);
    EXPECT_TRUE(display->HasState(window, "_NET_WM_STATE_FULLSCREEN"));
    int32_t isFull = 0, monitor = 0;
    preview->PreviewIsFullScreen(nullptr, &isFull, &monitor);
    EXPECT_TRUE(isFull && monitor == 1);

    display->AskToClose(window);
    // The state and the window may change at different moments, so both are waited for.
    WaitUntil([&] { return IsEnabled() == S_FALSE && display->TopWindows().empty(); });
    EXPECT_EQ(preview->PreviewFullScreen(nullptr, false, 0), S_OK);
    EXPECT_EQ(IsEnabled(), S_FALSE) << "until the client turns it on again";
    EXPECT_EQ(preview->PreviewEnable(nullptr, false, true), S_OK);
}

TEST_F(Preview, FramesGoOnWhenTheServerIsLost) {
    display.emplace();
    ASSERT_EQ(preview->PreviewEnable(nullptr, false, true), S_OK);
    PlayRedFilm();
    ExpectMoreFrames();
    display->Kill();
    WaitUntil([&] { return IsEnabled() == S_FALSE; });
    ExpectMoreFrames();
}

TEST_F(Preview, AServerThatHangsHoldsUpNeitherFramesNorAClose) {
    display.emplace();
    ASSERT_EQ(preview->PreviewEnable(nullptr, false, true), S_OK);
    display->Hang();
    PlayRedFilm();
    // Pictures the hanging server can't take are dropped and counted, so the list never queues
    // behind it.
    WaitUntil([&] { return std::stoi(list.Get("preview::stat::pictures.dropped")) > 3; });
    EXPECT_EQ(preview->PreviewEnable(nullptr, false, false), S_OK);
    // The server still hangs, so a new attempt must come back with an error instead of blocking
    // the caller.
    EXPECT_EQ(preview->PreviewEnable(nullptr, false, true), PREVIEW_E_NO_DISPLAY);
    ExpectMoreFrames();

    // emplace destroys the hanging display before it builds the new one.
    display.emplace();
    EXPECT_EQ(preview->PreviewEnable(nullptr, false, true), S_OK) << "on another server";
}

// ...also while a user interface waits for it.
TEST_F(Preview, AListStartsAndClosesWhileAServerHangsThatThePreviewOpensOn) {
    display.emplace();
    display->Hang();
    std::atomic<bool> hasAnswered{false};
    // The jthread joins at the end of the test, before hasAnswered goes. The call inside must have
    // returned by then, or the test never ends.
    std::jthread userInterface([&] {
        EXPECT_EQ(preview->PreviewEnable(nullptr, false, true), PREVIEW_E_NO_DISPLAY);
        hasAnswered = true;
    });
    // Once the preview's thread exists, the enabling call is under way, so the start and close
    // below run during its wait.
    WaitUntil([] { return RunsThread("preview"); });
    PlayRedFilm();
    ExpectMoreFrames();
    list.Close();
    // Proves that the list started, played and closed while the other call was still waiting.
    EXPECT_FALSE(hasAnswered);
    display->Kill();    // which ends the wait
}

TEST_F(Preview, WithoutDisplayAndCardTheListPlaysAndNothingIsLoaded) {
    EXPECT_EQ(IsEnabled(), S_FALSE);
    EXPECT_EQ(preview->PreviewEnable(nullptr, false, true), PREVIEW_E_NO_DISPLAY);
    EXPECT_EQ(preview->PreviewEnable(nullptr, true, false), SOUND_E_NOT_READY);
    EXPECT_EQ(IsEnabled(), S_FALSE);
    list.Add(MakeSteadyClip(10));
    EXPECT_EQ(PlayFilms().size(), 10u);
    // The process's memory map names each library that is loaded, including those loaded at run
    // time.
    std::ifstream maps("/proc/self/maps");
    EXPECT_THAT(std::string(std::istreambuf_iterator<char>(maps), {}),
                testing::Not(testing::ContainsRegex("libav(filter|device)")));
}

// ---- Sound ----

TEST_F(Preview, ADeviceWithoutAClockGetsTheSoundAndLeavesThePaceToThePlayer) {
    devices.AddSpeaker("default");
    EXPECT_EQ(preview->PreviewEnable(nullptr, true, true), PREVIEW_E_NO_DISPLAY);
    ASSERT_EQ(IsEnabled(), S_OK) << "the half that works";
    // -6.02 dB halves the level, so the clip's 8000 reaches the device as 4000. Channel -1 sets
    // both channels.
    ASSERT_EQ(preview->PreviewAudioVolumeSet(nullptr, -1, -6.02), S_OK);
    list.Add(MakeSteadyClip(50));
    const Clock::time_point start = Clock::now();
    const std::vector<KeptFrame> frames = PlayFilms();
    // 50 frames of 40 ms last 2 s; the limit allows 100 ms less. The sound is 2 s * 48000 * 2
    // channels = 192000 samples.
    EXPECT_GE(Clock::now() - start, 1900ms);
    preview->PreviewEnable(nullptr, false, false);

    EXPECT_TRUE(Heard("default") == std::vector<int16_t>(2 * 96000, 4000)) << devices.Played("default").size();
    ASSERT_EQ(frames.size(), 50u);
    // The volume belongs to the preview alone: the list's own frames keep 8000.
    EXPECT_THAT(frames.back().Samples(), Each(8000));
}

TEST_F(Preview, PlaysTheFirstTwoChannelsOfAnyFormat) {
    devices.AddSpeaker("default");
    const auto object = MakeObject<ZPreview>();
    ASSERT_EQ(object->PreviewEnable(nullptr, true, false), S_OK);
    auto put = [&](Z_AUD_PROPS format, const void* sample, uint32_t flags = 0) {
        Z_AV_PROPS props{};
        props.audProps = format;
        ComPtr<IZFFrame_I> frame;
        ASSERT_EQ(FactoryCreateFrameFromMem(props, nullptr, 1, sample, frame.Put()), S_OK);
        const Z_TIME time{0, 1, {}, flags};
        frame->FrameTimeSet(&time);
        // A speaker has no clock to pace the sender, which this result tells; with a card the same
        // call gives S_OK.
        EXPECT_EQ(object->ReceiverPutFrame_I(nullptr, nullptr, frame.Get()), EXCHANGE_S_NO_AUDIO);
    };
    const int16_t four[] = {100, 200, 300, 400};
    const float loud[] = {2.0F, -0.25F};
    put({1, 48000, 16, 0}, four);
    put({4, 44100, 16, 0}, four);
    put({2, 48000, -32, 0}, loud);
    put({4, 48000, 16, 0}, four, eZFF_Pause);
    object->PreviewAudioVolumeSet(nullptr, 1, -100);
    put({4, 48000, 16, 0}, four);
    object->PreviewEnable(nullptr, false, false);
    // In pairs: mono goes to both sides; of four channels the first two are kept; float 2.0 is
    // clipped to 32767 and -0.25 becomes -8192; a paused frame is silent; and -100 dB on channel 1
    // turns 200 into 0.
    EXPECT_THAT(devices.Played("default"), testing::ElementsAre(100, 100, 100, 200, 32767, -8192, 0, 0, 100, 0));
    EXPECT_EQ(object->PreviewAudioVolumeSet(nullptr, 2, 0), E_INVALIDARG);
    double volume = 0;
    EXPECT_EQ(object->PreviewAudioVolumeGet(nullptr, 1, &volume), S_OK);
    EXPECT_EQ(volume, -100);
}

TEST_F(Preview, ACardSetsThePaceAndItemsDontMakeTheListGainTime) {
    devices.AddCard("default");
    ASSERT_EQ(preview->PreviewEnable(nullptr, true, false), S_OK);
    for (int i = 0; i < 5; ++i) list.Add(MakeSteadyClip(5));
    std::string pace;
    list.OnFrame([&](size_t) {
        // Once "audio_out" has been seen it sticks, so a later change of pace, as at the end of
        // the list, can't hide it.
        if (pace != "audio_out") pace = list.Get("stat::rate_control");
    });
    const Clock::time_point start = Clock::now();
    EXPECT_EQ(PlayFilms().size(), 25u);
    // 25 frames of 40 ms make 1000 ms; from 840 ms up the test passes. Gaining time at each change
    // of item would fall below that.
    EXPECT_GE(Clock::now() - start, 1000ms - 120ms - 40ms);
    list.Close();
    EXPECT_EQ(pace, "audio_out");
}

TEST_F(Preview, ACardKeepsItsPaceThroughOtherSampleRates) {
    devices.AddCard("default");
    const auto object = MakeObject<ZPreview>();
    ASSERT_EQ(object->PreviewEnable(nullptr, true, false), S_OK);
    const Clock::time_point start = Clock::now();
    for (int i = 0; i < 25; ++i) {
        Z_AV_PROPS props{};
        // The rate changes every five frames: 0 to 4 at 48000, 5 to 9 at 44100, and so on. A frame
        // then has 1920 or 1764 samples per channel, 40 ms either way.
        props.audProps = {2, i / 5 % 2 ? 44100 : 48000, 16, 0};
        const int samples = props.audProps.nSamplesPerSec / 25;
        ComPtr<IZFFrame_I> frame;
        ASSERT_EQ(FactoryCreateFrameFromMem(props, nullptr, samples, nullptr, frame.Put()), S_OK);
        // The size is in bytes, two channels of two bytes per sample: 1764 * 4 = 7056. The
        // temporary vector lives until the call returns.
        frame->FrameAudioSet_I(samples * 4, std::vector<int16_t>(samples * 2, 1000).data());
        EXPECT_EQ(object->ReceiverPutFrame_I(nullptr, nullptr, frame.Get()), S_OK) << i;
    }
    EXPECT_GE(Clock::now() - start, 1000ms - 120ms - 40ms);
}

TEST_F(Preview, ThePlayerTakesThePaceBackFromACardThatHangsOrGoes) {
    devices.AddCard("default");
    ASSERT_EQ(preview->PreviewEnable(nullptr, true, false), S_OK);
    PlayRedFilm();
    // The card must have the pace first, or the wait for "clock" could end before the hang had any
    // effect.
    WaitUntil([&] { return list.Get("stat::rate_control") == "audio_out"; });
    devices.Hang("default");
    WaitUntil([&] { return list.Get("stat::rate_control") == "clock"; });
    devices.Unplug("default");
    WaitUntil([&] { return IsEnabled() == S_FALSE; });
    ExpectMoreFrames();
}

TEST_F(Preview, OnlyListedDevicesCanBeChosen) {
    devices.AddSpeaker("front");
    devices.AddSpeaker("rear");
    EXPECT_EQ(list.Get("audio_renderer.list"), "default|front|rear");
    list.Set("audio_renderer", "file:FILE='|true'");
    EXPECT_EQ(preview->PreviewEnable(nullptr, true, false), Z_E_NO_ENTRY);
    list.Set("", "audio_renderer=front");
    ASSERT_EQ(preview->PreviewEnable(nullptr, true, false), S_OK);
    // While the preview is on, the setter itself refuses an unlisted device, and the sound goes
    // off.
    EXPECT_EQ(list.playlist.As<IZProps>()->PropsSet(u"audio_renderer", u"side"), Z_E_NO_ENTRY);
    EXPECT_EQ(IsEnabled(), S_FALSE);
    // A listed name turns the sound on again without another PreviewEnable.
    list.Set("audio_renderer", "rear");
    list.Add(MakeSteadyClip(5));
    PlayFilms();
    preview->PreviewEnable(nullptr, false, false);
    EXPECT_EQ(devices.Played("front").size(), 0u);
    // Five frames of 1920 samples in two channels, 19200 in all, went to "rear" and none to
    // "front".
    EXPECT_EQ(Heard("rear").size(), 5u * 1920 * 2);
}

}    // namespace
}    // namespace nolvaret
