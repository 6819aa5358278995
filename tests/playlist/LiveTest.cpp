// Items that play a live source. None is built in: a client brings its own object.
#include <thread>

#include "packer/IZPackerImpl.h"
#include "tests/playlist/ListTools.h"

using namespace nolvaret;

namespace {

// Sends frames with times of its own from its start to its close, with a receiver or without.
class Camera final : public ComObject<Camera, IZObject, IZDevice, IZPackerImpl> {
public:
    using Exposes = Interfaces<IZObject, IZDevice, IZPacker_I, IZObject_I>;
    Camera() {
        InitPacker();
        PackerNonBlockingSet_I(true);
    }
    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return tree_; }
    // True from when ObjectStart has made the thread until ObjectClose has joined it. Send has no
    // end of its own, so the thread doesn't end unless it is asked to.
    bool IsOpen() const { return thread_.joinable(); }
    std::atomic<bool> isSilent{false};
    // A start of an open camera isn't counted, but a close is counted also when there was nothing
    // to close. So compare closes before and after an act, and don't expect a fixed number.
    std::atomic<int> starts{0}, closes{0};

    HRESULT ObjectNameSet(const char16_t*) override { return E_NOTIMPL; }
    HRESULT ObjectNameGet(BSTR* name) override { return *name = BStr("camera").Detach(), S_OK; }
    // Answers S_FALSE when the camera is open already, and leaves the running thread alone. After
    // a close it can be started again, since the join has left thread_ empty.
    HRESULT ObjectStart(IUnknown*) override {
        if (IsOpen()) return S_FALSE;
        PackerOpen_I(nullptr);
        thread_ = std::jthread([this](std::stop_token stop) { Send(stop); });
        ++starts;
        return S_OK;
    }
    // The stop is only looked at between two frames, so the join waits for the frame under way,
    // its delivery included. Don't call it from inside a delivery: the camera's thread can't join
    // itself. On a camera that was never started, the request has no effect and the join is left
    // out.
    HRESULT ObjectClose() override {
        ++closes;
        thread_.request_stop();
        PackerClose_I();
        if (IsOpen()) thread_.join();
        return S_OK;
    }
    HRESULT ObjectStateGet(eZState* state) override { return *state = IsOpen() ? eZS_Running : eZS_Closed, S_OK; }
    HRESULT ObjectCallbackSet(IZCallback*, int64_t) override { return E_NOTIMPL; }
    HRESULT ObjectCallbackSetFunc(PFOnEvent, PFOnFrame, int64_t) override { return E_NOTIMPL; }
    HRESULT ObjectCommandExecute(const char16_t*, const char16_t*, IUnknown*, BSTR*) override { return E_NOTIMPL; }
    HRESULT ObjectVirtualSourceCreate(int32_t, const char16_t*, const char16_t*) override { return E_NOTIMPL; }
    HRESULT ObjectFrameGet(IZFrame**, const char16_t*) override { return E_NOTIMPL; }
    HRESULT ObjectGetInternal(const char16_t*, IUnknown**) override { return E_NOTIMPL; }

    HRESULT DeviceGetCount(int32_t, const char16_t*, int32_t*) override { return E_NOTIMPL; }
    HRESULT DeviceGetByIndex(int32_t, const char16_t*, int32_t, BSTR*, BSTR*) override { return E_NOTIMPL; }
    HRESULT DeviceSet(const char16_t*, const char16_t*, const char16_t*) override { return E_NOTIMPL; }
    HRESULT DeviceGet(const char16_t*, BSTR*, BSTR*, int32_t*) override { return E_NOTIMPL; }
    HRESULT DeviceShowProps(const char16_t*, const char16_t*, int64_t) override { return E_NOTIMPL; }

private:
    // Makes a frame of 1/25 s about once a millisecond, so its times run up to forty times faster
    // than the clock. The camera is no brake for a list that plays faster than real time.
    void Send(std::stop_token stop) {
        constexpr int64_t kFrame = kSecond / 25;
        Z_AV_PROPS props{};
        props.vidProps = {eZVF_Custom, eZFCC_UYVY, 64, 32, 0, eZI_Progressive, 4, 3, 25.0, eZST_Default, eZ3D_None};
        // The times begin at 500 s, far from the in points used here (0 and 10), so a list that
        // passed them on unchanged would fail the tests that compare start times.
        for (int64_t start = 500 * kSecond; !stop.stop_requested(); start += kFrame) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            // The loop still adds kFrame to start here, so silence leaves a gap in the times: ten
            // silent turns make one of 0.4 s.
            if (isSilent) continue;
            ComPtr<IZFFrame_I> frame;
            FactoryCreateFrameFromMem(props, nullptr, 0, nullptr, frame.Put());
            // The live flag is how the tests of nested lists below tell a camera's picture from a
            // film's.
            const Z_TIME time{start, start + kFrame, {}, eZFF_Live};
            frame->FrameTimeSet(&time);
            PackerDeliverFrame_I(Identity(), frame.Get());
        }
    }

    PropertyTree tree_;
    // Declared last and so destroyed first: its destructor asks Send to stop and joins it while
    // tree_ is still there.
    std::jthread thread_;
};

}    // namespace

// Five pictures of the clip and ten of the camera (10 to 10.4 s at 25 a second) make a pass of 15,
// so places 0 to 4 are the clip's and 5 to 14 the camera's, whose frames have no number and are
// recorded with -1. An item among others is refused a rate of its own.
TEST(PlaylistLive, PlaysFromItsInPointToItsOutPoint) {
    TestList list;
    list.Set("object::background", "");    // whose frames may come first
    const std::string clip = MakeClip({.frames = 50});
    list.Add(clip, "out=0.2");
    auto camera = MakeObject<Camera>();
    ComPtr<IZItem> item;
    ASSERT_EQ(list.playlist->PlaylistAdd(camera->Identity(), nullptr, nullptr, nullptr, item.Put()), S_OK);
    EXPECT_EQ(item->FileInOutSet(10, 10.4), S_OK);
    EXPECT_EQ(item->FileRateSet(2), PLAYLIST_E_NOT_ALONE);
    eZItemType type = eZPIT_File;
    item->ItemTypeGet(&type);
    EXPECT_EQ(type, eZPIT_Live);

    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOF", 4);    // twice round the list
    const auto frames = list.record.Frames();
    ASSERT_GE(frames.size(), 30u);
    for (int i = 0; i < 30; ++i) {
        const int place = i % 15;
        EXPECT_EQ(frames[i].number, place < 5 ? place : -1) << i;
        EXPECT_NEAR(frames[i].start, place * 0.04 + (place < 5 ? 0 : 10), 1e-6) << i;
        EXPECT_EQ(frames[i].flags & eZFF_Break, place == 0 || place == 5) << i;
    }
    list.Close();
    EXPECT_FALSE(camera->IsOpen());
}

// One pass has 13 frames: six of the studio up to and including 0.2, three of the other camera
// from 10, and the remaining four of the studio from 0.24. So a break comes behind the picture
// that starts at its time. The break's end fires an EOF as well as the item's, hence four for two
// passes.
TEST(PlaylistLive, HasBreaksAndIsOne) {
    TestList list;
    list.Set("object::background", "");
    const auto studio = MakeObject<Camera>(), outside = MakeObject<Camera>();
    ComPtr<IZItem> item, report;
    ASSERT_EQ(list.playlist->PlaylistAdd(studio->Identity(), nullptr, nullptr, nullptr, item.Put()), S_OK);
    item->FileInOutSet(0, 0.4);
    ASSERT_EQ(item.As<IZBreaks>()->BreaksAdd(0.2, outside->Identity(), nullptr, nullptr, report.Put()), S_OK);
    report->FileInOutSet(10, 10.12);

    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOF", 4);    // twice round the list
    const auto frames = list.record.Frames();
    const double starts[] = {0, 0.04, 0.08, 0.12, 0.16, 0.2, 10, 10.04, 10.08, 0.24, 0.28, 0.32, 0.36};
    ASSERT_GE(frames.size(), 26u);
    for (int i = 0; i < 26; ++i) EXPECT_NEAR(frames[i].start, starts[i % 13], 1e-6) << i;
    list.Close();
    EXPECT_FALSE(outside->IsOpen());
}

// It may take a second to open, and the list turns back at once.
TEST(PlaylistLive, StaysOpenWhenTheListTurnsRoundJustBefore) {
    TestList list;
    const std::string clip = MakeClip({.frames = 50});
    list.Add(clip);
    auto camera = MakeObject<Camera>();
    ASSERT_EQ(list.playlist->PlaylistAdd(camera->Identity(), nullptr, nullptr), S_OK);
    list.Add(clip);
    ASSERT_EQ(list.Start(), S_OK);
    while (camera->starts == 0) std::this_thread::yield();
    list.record.WaitForFrames(10);
    // Taken once the camera has been opened ahead of its turn. The two changes of direction below
    // must not add to it.
    const int closes = camera->closes;
    EXPECT_EQ(list.file->FileRateSet(-1), S_OK);
    EXPECT_EQ(list.file->FileRateSet(1), S_OK);
    EXPECT_EQ(camera->closes, closes);
}

TEST(PlaylistLive, AClientsOwnSourceRunsOn) {
    TestList list;
    auto camera = MakeObject<Camera>();
    ASSERT_EQ(list.playlist->PlaylistAdd(camera->Identity(), nullptr, u"external_object=true"), S_OK);
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(10);
    list.Close();
    EXPECT_TRUE(camera->IsOpen());
    // With external_object=true the list has left the camera open, so its thread is ended here.
    camera->ObjectClose();
}

// The camera is black, and stays with its item while it fades out.
TEST(PlaylistLive, FadesInAndOut) {
    std::vector<int> lumas;
    TestList list;
    list.Set("object::background", "");
    list.Add("white", "duration=2 out=0.4");
    auto camera = MakeObject<Camera>();
    ComPtr<IZItem> item;
    ASSERT_EQ(list.playlist->PlaylistAdd(camera->Identity(), nullptr, nullptr, nullptr, item.Put()), S_OK);
    item->FileInOutSet(0, 0.4);
    item.As<IZProps>()->PropsSet(u"", u"transition_in::time=0.16 transition_out::time=0.16");
    const Z_VID_PROPS format{eZVF_Custom, eZFCC_UYVY, 64, 32, 0, eZI_Progressive, 4, 3, 25.0, eZST_IgnoreAR, eZ3D_None};
    list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
    list.Watch([&](IZFrame* frame) {
        uint8_t* video = nullptr;
        frame->FrameVideoGetBytes(nullptr, &video);
        // Byte 1 of UYVY is the first pixel's luma. Only changes are kept, so it doesn't matter
        // how many frames stand at one level.
        if (lumas.empty() || lumas.back() != video[1]) lumas.push_back(video[1]);
    });
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOF", 4);
    list.Close();
    ASSERT_GE(lumas.size(), 13u);
    lumas.resize(13);
    // A fade of 0.16 s takes four steps at 25 a second. From 235 to 16 each is 54.75: 180.25,
    // 125.5, 70.75 and 16, rounded here. Down, up and down again make 1 + 4 + 4 + 4 = 13 values.
    EXPECT_THAT(lumas, testing::ElementsAre(235, 180, 126, 71, 16, 71, 126, 180, 235, 180, 126, 71, 16));
}

// A list never starts a source, so one that it needs again stays open, also with the nested list that has it.
TEST(PlaylistLive, PlaysInEveryPassOfANestedList) {
    // The outer list has four items, so eight EOFs are two passes. The two items behind the nested
    // list keep it from being the next one again as soon as it has ended.
    TestList list;
    list.Set("object::background", "");
    list.Set("rate_control", "1");
    list.Add("red", "duration=0.2");
    const ComPtr<IZItem> nested = list.Add("", "playlist");
    ComPtr<IZItem> item;
    auto camera = MakeObject<Camera>();
    ASSERT_EQ(nested.As<IZPlaylist>()->PlaylistAdd(camera->Identity(), nullptr, nullptr, nullptr, item.Put()), S_OK);
    item->FileInOutSet(0, 0.4);
    // A frame that it has before its turn would stay here until then.
    ComPtr<IUnknown> inner;
    nested->ItemInnerGet(inner.Put());
    std::atomic<bool> isOver{false};
    inner.As<IZPlugins>()->PluginsAdd(
        ComPtr<IZPlugin>::Attach(new FrameWatcher([&](IZFrame*) {
            // Holds the nested list's frame until the outer list has become its receiver. isOver
            // lets go of it, or a frame made for a turn that doesn't come any more could hold up
            // the close.
            while (inner.As<IZPacker_I>()->PackerReceiverGet_I(nullptr, nullptr) != S_OK && !isOver)
                std::this_thread::yield();
        })).Get());
    list.Add("red", "duration=0.2");
    list.Add("red", "duration=0.2");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOF", 8);
    isOver = true;
    list.Close();
    EXPECT_FALSE(camera->IsOpen());
    const auto frames = list.record.Frames();
    EXPECT_EQ(std::ranges::count_if(frames, [](auto& frame) { return frame.flags & eZFF_Live; }), 20);    // 10 a pass
}

// Until its first picture the last one stands that the outer list has shown, and not that of its last pass.
TEST(PlaylistLive, ANestedListBeginsWithItsFirstPicture) {
    TestList list;
    list.Set("object::background", "");
    list.Set("rate_control", "1");
    list.Add(MakeClip({.frames = 50}), "out=0.2");
    const ComPtr<IZItem> nested = list.Add("", "playlist");
    ComPtr<IZItem> item;
    auto camera = MakeObject<Camera>();
    nested.As<IZPlaylist>()->PlaylistAdd(camera->Identity(), nullptr, nullptr, nullptr, item.Put());
    item->FileInOutSet(0, 0.4);
    // The second EOF ends the first pass, so the camera falls silent before the nested list's
    // second turn. The third ends the clip in the second pass, whose last picture is number 4.
    list.listener->onEvent = [&, ends = 0](const std::string& event) mutable {
        if (event == "EOF" && ++ends == 2) camera->isSilent = true;
    };
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOF", 3);
    const size_t second = list.record.Frames().size();
    list.record.WaitForFrames(second + 1);
    const auto first = list.record.Frames()[second];
    EXPECT_TRUE(first.number == 4 || (first.flags & eZFF_Live)) << first.number;
}

TEST(PlaylistLive, EndsAPauseBeforeItsFirstPicture) {
    TestList list;
    list.Set("object::background", "");
    list.Set("loop", "false");
    const ComPtr<IZItem> nested = list.Add("", "playlist");
    ComPtr<IZItem> item;
    nested.As<IZPlaylist>()->PlaylistAdd(MakeObject<Camera>()->Identity(), nullptr, nullptr, nullptr, item.Put());
    item->FileInOutSet(0, 0.4);
    item.As<IZProps>()->PropsSet(u"pause_out", u"0.2");
    // 0.4 s is the item's out point, so the list starts inside the pause, with no picture of the
    // camera yet. The pause of 0.2 s must give five frames by itself.
    ASSERT_EQ(list.playlist->PlaylistPosSet(0, 0.4, 0), S_OK);
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_GT(list.record.Frames().size(), 4u);
}
