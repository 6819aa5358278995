/*
 * Plays ZLive from generated signals and fake sound devices, both alone and as an item of a
 * playlist. A device is chosen by name, on the object, through its item or from a loaded document;
 * pictures and sound then come in real time, and the tests read them back as recorded frames with
 * times, flags and samples. Other tests unplug devices, block the receiver or close the object in
 * the middle of a delivery. gtest builds the fixture anew for each test, so devices and list are
 * never shared between them.
 */
#include <atomic>
#include <chrono>
#include <set>
#include <thread>

#include "family/live/ZLive.h"
#include "tests/effects/MissingLibrary.h"
#include "tests/playlist/KeptFrames.h"
#include "tests/sound_devices/FakeSoundDevices.h"

extern "C" {
#include <libavdevice/version.h>
}

namespace nolvaret {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::SizeIs;

// The comma expression registers the class while globals are initialised, before a test can ask
// for it by its id.
const bool kLiveRegistered = (RegisterClasses({{CLSID_ZLive, CreateObject<ZLive>}}), true);

// realtime holds the pictures to the clock; without it they would come as fast as they can be
// made.
constexpr char kSmallSignal[] = "testsrc2=s=64x48:r=50,realtime";

eZState StateOf(IZObject* object) {
    // No test here expects Paused, so a call that fails and leaves it shows up as a mismatch.
    eZState state = eZS_Paused;
    object->ObjectStateGet(&state);
    return state;
}

std::vector<std::string> NamesOf(IZDevice* device, const char16_t* type) {
    int32_t count = 0;
    EXPECT_EQ(device->DeviceGetCount(!type, type, &count), S_OK);
    std::vector<std::string> names;
    // Without a type this lists the types themselves, with one the devices of that type. The
    // length of the list so far is the next index, and the first index refused ends the loop.
    for (BStr name; device->DeviceGetByIndex(!type, type, names.size(), name.Put(), nullptr) == S_OK;)
        names.push_back(name.Utf8());
    EXPECT_EQ(std::ssize(names), count);
    return names;
}

TEST(LiveWithoutItsLibrary, RefusesEveryDeviceAndStaysClosed) {
    const MissingLibrary missing("libavdevice", LIBAVDEVICE_VERSION_MAJOR);
    auto isRefused = [] {
        const auto live = MakeObject<ZLive>();
        return live->ObjectNameSet(u"Test Signal") == REGDB_E_CLASSNOTREG && StateOf(live.Get()) == eZS_Closed;
    };
    // EXPECT_EXIT runs the check in a process of its own, so whatever it loads or remembers ends
    // there; the answer comes back as the exit code.
    EXPECT_EXIT(std::exit(isRefused() ? 0 : 1), testing::ExitedWithCode(0), "");
}

struct Live : testing::Test {
    ComPtr<IZItem> Add(const ComPtr<ZLive>& live) {
        ComPtr<IZItem> item;
        EXPECT_EQ(list.playlist->PlaylistAdd(live->Identity(), nullptr, nullptr, nullptr, item.Put()), S_OK);
        return item;
    }
    // Naming the signal both chooses the device and starts it.
    static ComPtr<ZLive> Running(const char* signal = kSmallSignal) {
        auto live = MakeObject<ZLive>(signal);
        EXPECT_EQ(live->ObjectNameSet(u"Test Signal"), S_OK);
        return live;
    }

    // Declared before the list and so destroyed after it: the devices are still there while the
    // list shuts down.
    FakeSoundDevices devices;
    KeepingList list;
};

TEST_F(Live, TheTestSignalPlaysBetweenTwoFilms) {
    list.Add(MakeSteadyClip(5));
    const ComPtr<IZItem> item = list.Add("Test Signal", "live");
    ASSERT_TRUE(item);
    // One second at 25 frames a second, which makes 5 + 25 + 5 = 35 frames in all.
    item->FileInOutSet(0, 1);
    list.Add(MakeSteadyClip(5));
    eZItemType type = eZPIT_File;
    item->ItemTypeGet(&type);
    EXPECT_EQ(type, eZPIT_Live);
    EXPECT_EQ(item.As<IZDeckControl>()->DeckPlay(nullptr), E_NOINTERFACE);

    const std::vector<KeptFrame> frames = list.PlayToEnd();
    ASSERT_THAT(frames, SizeIs(35));
    std::set<int64_t> pictures;
    for (int i = 0; i < 35; ++i) {
        const bool isLive = i >= 5 && i < 30;
        EXPECT_EQ((frames[i].time.eFFlags & eZFF_Live) != 0, isLive) << i;
        if (!isLive) {
            // Each film counts from 0, so index 30, the first after the signal, is number 0 again.
            EXPECT_EQ(frames[i].Number(), i % 30);
            continue;
        }
        const std::vector<int16_t> samples = frames[i].Samples();
        // 48000 samples a second spread over 25 frames are 1920 for each of the two channels.
        ASSERT_THAT(samples, SizeIs(2 * 1920)) << i;
        EXPECT_EQ(*std::max_element(samples.begin(), samples.end()), 3277) << i;
        EXPECT_EQ(std::pair(frames[i].props.vidProps.nWidth, frames[i].props.vidProps.nHeight), std::pair(1280, 720));
        pictures.insert(SideDataGet(frames[i].frame.Get(), "__crc32_").value);
    }
    // As many checksums as live frames: no picture was shown twice.
    EXPECT_THAT(pictures, SizeIs(25));
}

// It has announced 50 pictures a second, and sends every second one, as a camera does in the dark.
TEST_F(Live, APictureLastsWithItsSoundHoweverFewCome) {
    // select passes only the even picture numbers, 25 of the 50 a second.
    const ComPtr<ZLive> live = Running("testsrc2=s=64x48:r=50,realtime,select='not(mod(n,2))'");
    Add(live)->FileInOutSet(0, 3);
    const auto begin = std::chrono::steady_clock::now();
    const std::vector<KeptFrame> frames = list.PlayToEnd();
    // If a picture lasted just the announced 1/50 s, each second would yield half a second of
    // material, and the three seconds would take six.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 5s);
    ASSERT_GE(frames.size(), 75u);
    for (size_t i = 0; i < frames.size(); ++i) {
        const std::vector<int16_t> samples = frames[i].Samples();
        // Silence put in to fill a gap would be a long run of zeros; a tone has only a few where
        // it crosses zero.
        EXPECT_LT(std::ranges::count(samples, 0), std::ssize(samples) / 10) << i;
    }
}

TEST_F(Live, AChoiceMadeOnTheItemIsSavedAndLoaded) {
    // Only the name of a device is accepted; this one would be a filter that opens a file.
    EXPECT_EQ(list.playlist->PlaylistAdd(nullptr, u"movie=/etc/passwd", u"live"), Z_E_NO_ENTRY);
    const ComPtr<IZItem> item = list.Add("", "live");
    ASSERT_TRUE(item);
    EXPECT_EQ(StateOf(item.As<IZObject>().Get()), eZS_Closed);
    ASSERT_EQ(item.As<IZDevice>()->DeviceSet(u"video", u"Test Signal", nullptr), S_OK);
    ComPtr<IZFrame> frame;
    // Starting with a timeout makes the loop ask at least once, then until there is a picture or
    // another error.
    HRESULT hr = Z_E_TIMEOUT;
    while (hr == Z_E_TIMEOUT) hr = item->FileFrameGet(0, 0, frame.Put());
    ASSERT_EQ(hr, S_OK);
    EXPECT_EQ(KeptFrame(frame.Get()).props.vidProps.fccType, eZFCC_ARGB32);

    BStr document;
    ASSERT_EQ(list.playlist.As<IZPersist>()->PersistSaveToString(nullptr, document.Put(), nullptr), S_OK);
    list.Close();
    KeepingList other;
    ASSERT_EQ(other.playlist.As<IZPersist>()->PersistLoad(nullptr, document, nullptr), S_OK);
    ASSERT_TRUE(SUCCEEDED(other.Start()));
    // A live frame from the second list shows that the choice came through the document, as
    // nothing is chosen there by hand.
    other.record.WaitUntil(
        [](const std::vector<Record::Entry>& all) { return !all.empty() && (all.back().flags & eZFF_Live); });
}

TEST_F(Live, ListsItsDevicesAndKeepsTheOldChoiceAfterAFailure) {
    devices.AddMicrophone("line", {0}, 1);
    devices.AddCard("gone");
    // An unplugged card stays listed below, but choosing it fails.
    devices.Unplug("gone");
    const auto live = MakeObject<ZLive>(kSmallSignal);
    EXPECT_THAT(NamesOf(live.Get(), nullptr), ElementsAre("video", "audio"));
    // Only the first name is compared, because the machine may have cameras of its own.
    EXPECT_EQ(NamesOf(live.Get(), u"video").at(0), "Test Signal");
    EXPECT_THAT(NamesOf(live.Get(), u"audio"), ElementsAre("line", "gone"));
    // Nothing has been chosen yet, so there is nothing to start.
    EXPECT_EQ(live->ObjectStart(nullptr), FILE_E_WRONG_STATE);

    ASSERT_EQ(live->DeviceSet(u"audio", u"line", nullptr), S_OK);
    ASSERT_EQ(live->DeviceSet(u"video", u"Test Signal", nullptr), S_OK);
    EXPECT_EQ(live->DeviceSet(u"video", u"/dev/null", nullptr), Z_E_NO_ENTRY);
    EXPECT_EQ(live->DeviceSet(u"audio", u"file:FILE='|true'", nullptr), Z_E_NO_ENTRY);
    EXPECT_EQ(live->DeviceSet(u"audio", u"gone", nullptr), SOUND_E_NOT_READY);
    EXPECT_EQ(live->DeviceSet(u"smell", u"line", nullptr), E_INVALIDARG);
    BStr name;
    int32_t index = -1;
    live->DeviceGet(u"audio", name.Put(), nullptr, &index);
    // Four refused choices later, the first one still stands.
    EXPECT_EQ(std::pair(name.Utf8(), index), std::pair(std::string("line"), 0));
    EXPECT_EQ(StateOf(live.Get()), eZS_Running);

    EXPECT_EQ(live->ObjectStart(nullptr), S_FALSE);
    live->ObjectClose();
    EXPECT_EQ(StateOf(live.Get()), eZS_Closed);
    // Closing gives up the device but not the choice, so it starts again without a new DeviceSet.
    EXPECT_EQ(live->ObjectStart(nullptr), S_OK);
}

TEST_F(Live, ADeviceThatIsMissingKeepsItsPlaceInADocument) {
    const auto live = MakeObject<ZLive>();
    // Loading succeeds although the device is missing; only the state tells of the error.
    ASSERT_EQ(live->PersistLoad(nullptr, u"<live><device video='/dev/video777' audio='mic'/></live>", nullptr), S_OK);
    EXPECT_EQ(StateOf(live.Get()), eZS_Error);
    BStr document;
    live->PersistSaveToString(nullptr, document.Put(), nullptr);
    // Each dot before a value stands for a quotation mark of either kind.
    EXPECT_THAT(document.Utf8(), testing::ContainsRegex("video=./dev/video777. audio=.mic"));
}

TEST_F(Live, TheSoundOfAnotherDeviceComesWhileItIsOnAir) {
    devices.AddMicrophone("line", {3000, -3000}, 60 * 48000);
    const ComPtr<ZLive> live = Running();
    Add(live);
    list.Start();
    list.record.WaitForFrames(2);
    ASSERT_EQ(live->DeviceSet(u"audio", u"line", nullptr), S_OK);
    std::vector<int16_t> want;
    // At 50 pictures a second a frame has 48000 / 50 = 960 samples for each channel.
    for (int i = 0; i < 960; ++i) want.insert(want.end(), {3000, -3000});
    for (size_t count = 3;; ++count) {
        list.record.WaitForFrames(count);
        if (list.Frames().at(count - 2).Samples() == want) break;
    }
    const std::vector<KeptFrame> frames = list.Frames();
    // The change of device must neither drop a frame nor shift the clock: frame 3 starts at 60 ms.
    for (size_t i = 0; i < frames.size(); ++i) EXPECT_EQ(frames[i].time.rtStartTime, int64_t(i) * kSecond / 50) << i;
}

TEST_F(Live, ASoundDeviceIsHeardAgainWhenItIsBack) {
    devices.AddCard("card");
    const ComPtr<ZLive> live = Running();
    ASSERT_EQ(live->DeviceSet(u"audio", u"card", nullptr), S_OK);
    Add(live);
    list.Start();
    size_t count = 0;
    // Goes through the frames one by one and looks at the last sample of each. The count carries
    // on between calls, so a later wait can't be met by a frame already seen.
    auto waitFor = [&](int16_t sample) {
        do list.record.WaitForFrames(++count);
        while (list.Frames().at(count - 1).Samples().back() != sample);
    };
    waitFor(1000);
    devices.Unplug("card");
    waitFor(0);
    devices.PlugIn("card");
    waitFor(1000);
}

TEST_F(Live, ABlockedReceiverLosesOldFramesAndGetsABreak) {
    const ComPtr<ZLive> live = Running();
    Record record;
    const auto owner = MakeObject<FrameOwner>(record);
    std::atomic<bool> isFirst{true};
    // Holds up the first delivery until the newest frame is at least 0.2 s, or ten pictures, ahead
    // of the blocked one. After that isFirst is false and later deliveries return at once.
    owner->onFrame = [&](const Record::Entry& blocked) {
        for (ComPtr<IZFrame> newest; isFirst; std::this_thread::sleep_for(5ms))
            if (live->ObjectFrameGet(newest.Put(), nullptr) == S_OK)
                isFirst = Describe(newest.Get()).start < blocked.start + 0.2;
        return S_OK;
    };
    live->PackerReceiverSet_I(owner.Get(), 0);
    record.WaitForFrames(2);
    live->ObjectClose();
    const std::vector<Record::Entry> frames = record.Frames();
    // Less than the 0.2 s above, as a few frames may still have been kept for the receiver.
    EXPECT_GT(frames[1].start - frames[0].start, 0.15);
    EXPECT_TRUE(frames[1].flags & eZFF_Break);
}

TEST_F(Live, MayBeClosedAndReleasedInItsOwnDelivery) {
    ComPtr<ZLive> live = Running();
    Record record;
    const auto owner = MakeObject<FrameOwner>(record);
    Event connected;
    owner->onFrame = [&](const Record::Entry&) {
        // The delivery resets the pointer that the test is still calling through, so it waits
        // until that call has returned.
        connected.Wait(kForever);
        live->ObjectClose();
        live.Reset();
        return S_OK;
    };
    // Taken while the object lives. The link doesn't keep it alive, and asking it below until it
    // gives null shows when the object is really gone.
    const ComPtr<IZLink_I> link = QueryFor<IZLink_I>(live->Identity());
    live->PackerReceiverSet_I(owner.Get(), 0);
    connected.Set();
    record.WaitForFrames(1);
    while (ComPtr<IUnknown>::Attach(link->LinkedObject_I())) std::this_thread::sleep_for(5ms);
    EXPECT_THAT(record.Frames(), SizeIs(1));
}

TEST_F(Live, TheListMovesOnWhenTheDeviceFails) {
    // The signal stops after half a second, which the object takes as a failure of its device.
    const ComPtr<ZLive> live = Running("testsrc2=s=64x48:r=50:d=0.5,realtime");
    Add(live);
    list.Add(MakeSteadyClip(5));
    const std::vector<KeptFrame> frames = list.PlayToEnd();
    EXPECT_EQ(StateOf(live.Get()), eZS_Error);
    ASSERT_GE(frames.size(), 5u);
    // The clip's five frames must be the last ones, beginning with its number 0.
    EXPECT_EQ(frames[frames.size() - 5].Number(), 0);
}

TEST_F(Live, APausedListCanBeClosed) {
    const ComPtr<ZLive> live = Running();
    Add(live);
    list.Set("rate_control", "3");
    list.Start();
    list.record.WaitForFrames(2);
    list.file->FilePlayPause();
    // Comparing with the whole mask asks for every bit in it, where a plain test would be content
    // with one.
    list.record.WaitUntil([](auto& all) { return (all.back().flags & eZFF_Pause) == eZFF_Pause; });
    list.Close();
    EXPECT_EQ(StateOf(live.Get()), eZS_Closed);
}

}    // namespace
}    // namespace nolvaret
