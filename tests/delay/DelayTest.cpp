#include <gmock/gmock.h>

#include "family/delay/ZDelay.h"
#include "fileobject/CCoZFile.h"
#include "framework/StoredOptions.h"
#include "platform/system/Settings.h"
#include "tests/fileobject/FileTools.h"
#include "video/FrameContent.h"

namespace nolvaret {
namespace {

using testing::ElementsAre;

const bool kDelayRegistered = (RegisterClasses({{CLSID_ZDelay, CreateObject<ZDelay>}}), true);

constexpr int64_t kFrame = kSecond / 25;

// Frames carry their number in picture and sound.
struct Delay : testing::Test {
    Delay() {
        delay.InitDefaults(tree, [](IZFFrame_I*) {});
        tree.Set("object::mdelay.time", 0.2);
        tree.Set("object::mdelay.enabled", true);
        delay.CreateDelayObject();
    }

    // What comes out for that frame: "picture/sound".
    std::string Pass(int number) {
        Z_AV_PROPS props{};
        props.vidProps = {eZVF_Custom, eZFCC_UYVY, 512, 256, 0, eZI_Progressive, 2, 1, 25.0, eZST_Default, eZ3D_None};
        props.audProps = {1, 48000, 16, 0};
        const std::vector<uint8_t> bytes(512 * 256 * 2, static_cast<uint8_t>(number));
        ComPtr<IZFFrame_I> frame;
        FactoryCreateFrameFromMem(props, bytes.data(), 1920, bytes.data(), frame.Put());
        const Z_TIME time{number * kFrame, (number + 1) * kFrame, {}, 0};
        frame->FrameTimeSet(&time);
        delay.ProcessFrame(nullptr, &frame);
        FrameContent content;
        content.Read(frame.Get());
        lastStart = content.time.rtStartTime;
        return std::to_string(content.video[0]) + "/" + std::to_string(content.audio[0]);
    }
    std::string Pass(int first, int last) {
        std::string all = Pass(first);
        while (first++ < last) all += " " + Pass(first);
        return all;
    }
    std::pair<HRESULT, std::string> Available() {
        BStr text;
        const HRESULT hr = delay.PropsGet("OBJECT::mdelay.available", text.Put()).value_or(E_FAIL);
        return {hr, text.Utf8()};
    }

    PropertyTree tree;
    CZDelayImpl delay;
    int64_t lastStart = 0;
};

TEST_F(Delay, StandsOnTheFirstPictureUntilItIsOldEnough) {
    EXPECT_EQ(Available(), std::pair(S_FALSE, std::string("0.00")));
    EXPECT_EQ(Pass(1, 10), "1/0 1/0 1/0 1/0 1/0 1/1 2/2 3/3 4/4 5/5");
    EXPECT_EQ(lastStart, 10 * kFrame);
    EXPECT_EQ(Available(), std::pair(S_OK, std::string("0.20")));

    EXPECT_EQ(delay.ApplyOptions("object::mdelay.time", "0.04"), S_OK);
    EXPECT_EQ(Pass(11, 12), "10/10 11/11");
    delay.Flush(nullptr, 0);
    EXPECT_EQ(Pass(50, 52), "50/0 50/50 51/51");
    tree.Set("object::mdelay.enabled", false);
    EXPECT_EQ(Pass(53), "53/53");
    EXPECT_EQ(Available().first, S_FALSE);
}

TEST_F(Delay, IsAFrameLaterWithItsWorker) {
    tree.Set("object::mdelay.async", true);
    EXPECT_EQ(Pass(1, 10), "1/1 1/0 1/0 1/0 1/0 1/0 1/1 2/2 3/3 4/4");
    delay.Flush(nullptr, 0);
    EXPECT_EQ(Pass(50, 51), "50/50 50/0");
    tree.Set("object::mdelay.async", false);
    EXPECT_EQ(Pass(52), "50/0");
}

TEST_F(Delay, IsShorterWhereTheMemoryIsTooSmall) {
    delay.ApplyOptions("object::mdelay.buffer_size_mem", "1");    // three frames
    EXPECT_EQ(Pass(1, 6), "1/0 1/0 1/0 1/1 2/2 3/3");
}

// ---- In a file object ----

// Is always enabled, and notes the numbers that it is sent.
class NotingPreview final : public ComObject<NotingPreview, IZPreviewRedir, IZReceiver_I> {
public:
    using Exposes = Interfaces<IZReceiver_I, IZPreview>;
    HRESULT PreviewIsEnabled(const char16_t*, int32_t*, int32_t*) override { return S_OK; }
    HRESULT ReceiverPutFrame_I(const char16_t*, IUnknown*, IZFFrame_I* frame) override {
        record.Add(Describe(frame));
        return EXCHANGE_S_NO_AUDIO;
    }
    HRESULT ReceiverPutEOS_I(const char16_t*, IUnknown*, uint32_t) override { return S_OK; }
    HRESULT ReceiverPutFlush_I(const char16_t*, IUnknown*, uint32_t) override { return S_OK; }

    Record record;

private:
    ComPtr<IUnknown> PreviewObject() override { return nullptr; }
};

std::vector<int> FirstNumbers(const Record& record, size_t count) {
    record.WaitForFrames(count);
    std::vector<int> numbers;
    for (const Record::Entry& frame : record.Frames()) numbers.push_back(frame.number);
    numbers.resize(count);
    return numbers;
}

TEST(DelayedFile, PutsOutOldFramesWhileItsPreviewShowsTheNewOnes) {
    const auto file = MakeObject<CCoZFile>(std::nullopt);
    for (const char16_t* option : {u"object::mdelay.enabled", u"object::mdelay.live_preview", u"object::on_frame.sync"})
        file->PropsSet(option, u"true");
    file->PropsSet(u"rate_control", u"0");
    EXPECT_EQ(file->PropsSet(u"object::mdelay.time", u"0.08"), S_OK);
    Record record;
    const auto listener = ComPtr<Listener>::Attach(new Listener(record));
    listener->takesFrames = true;
    file->ObjectCallbackSet(listener.Get(), 0);
    const auto preview = MakeObject<NotingPreview>();
    file->ChannelAdd_I(preview.Get(), u"_preview_", nullptr, nullptr);

    ASSERT_EQ(file->FileNameSet(BStr(MakeClip({.frames = 25})), nullptr), S_OK);
    ASSERT_TRUE(SUCCEEDED(file->FilePlayStart()));
    EXPECT_THAT(FirstNumbers(record, 6), ElementsAre(0, 0, 0, 1, 2, 3));
    EXPECT_THAT(FirstNumbers(preview->record, 6), ElementsAre(0, 1, 2, 3, 4, 5));
    file->ObjectClose();
}

TEST(StandAloneFile, HasTheTracksOfTheStoredOptionsWhichAnItemIgnores) {
    Settings::OfUser().Write(kFileKey, {{"default_tracks", 3u}, {"channels_per_track", 2u}});
    auto tracksOf = [](std::optional<int32_t> mode) {
        const auto file = MakeObject<CCoZFile>(mode);
        std::pair<int32_t, int32_t> tracks;
        file->AudioTracksGetCount(&tracks.first);
        file->AudioChannelsPerTrackGet(&tracks.second);
        return tracks;
    };
    EXPECT_EQ(tracksOf(std::nullopt), std::pair(3, 2));
    EXPECT_EQ(tracksOf(0), std::pair(0, 0));
    Settings::OfUser().Remove(kFileKey);
}

TEST(DelayedFile, AnItemHasNoEngine) {
    TestFile item;
    item.Set("object::mdelay.enabled", "true");
    item.Set("object::mdelay.time", "2");
    item.Load(MakeClip({.frames = 25}));
    item.Play();
    EXPECT_THAT(FirstNumbers(item.record, 3), ElementsAre(0, 1, 2));
    EXPECT_EQ(item.Get("object::mdelay.enabled"), "false");
    EXPECT_EQ(item.Get("object::mdelay.time"), "2");
    EXPECT_EQ(item.Get("object::mdelay.available"), "0.00");
}

}    // namespace
}    // namespace nolvaret
