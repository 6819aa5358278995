/*
 * Tests how a player object runs frames through plug-in filters and passes preview calls on to
 * another object. Stub COM objects stand in for the filter and the preview: one hands out a set
 * number of frames, the other records what it was given. The filter test calls the player once
 * before registering the stub classes, since that first result depends on no class being found.
 * The preview test likewise calls once with no preview attached, then attaches one to the same
 * player.
 */
#include <gmock/gmock.h>
#include <nolvaret/BStr.h>

#include "framework/IZPluginsImpl.h"
#include "framework/IZPreviewRedir.h"
#include "platform/com/ClassTable.h"
#include "tests/foundation/EmptyProps.h"
#include "tests/packer/TestFrame.h"

namespace nolvaret {
namespace {

class Player final : public ComObject<Player, IZPluginsImpl, IZPreviewRedir> {
public:
    using Exposes = Interfaces<IZPlugins, IZPreview>;
    // The qualified call matters: a plain Identity() would dispatch back to this override and
    // recurse without end.
    IUnknown* Identity() override { return ComObject::Identity(); }
    // Null until a test sets it; the preview calls then answer E_NOINTERFACE.
    ComPtr<IUnknown> preview;

private:
    ComPtr<IUnknown> PreviewObject() override { return preview; }
};

// Gives out as many frames for each as its setting says.
class Filter final : public ComObject<Filter, IZPlugin, EmptyProps> {
public:
    using Exposes = Interfaces<IZPlugin, IZProps>;
    // Counts constructions across both filter class IDs, so a test can tell a reused filter from a
    // new one.
    inline static int made = 0;
    Filter() { ++made; }

    HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown* frame, IUnknown** result) override {
        // A real frame reloads the count, while a null one asks for more from the same input. With
        // setting 2, the frame call and one null call each give a frame, and the next null call
        // gives none.
        left_ = frame ? setting_ : left_;
        if (left_-- <= 0) return E_FAIL;
        auto output = MakeObject<TestFrame>();
        output->props.vidProps.nWidth = 100;
        *result = output.Detach();
        return E_FAIL;    // only the frame counts
    }
    HRESULT OnMediaEnd(int64_t, IUnknown*, uint32_t) override { return S_OK; }
    HRESULT OnMediaFlush(int64_t, IUnknown*, uint32_t) override { return S_OK; }

    HRESULT PropsSet(const char16_t*, const char16_t* value) override {
        // stoi throws on text that does not start with a number, so tests must pass numeric
        // settings.
        setting_ = std::stoi(ToUtf8(value));
        return S_OK;
    }

private:
    int setting_ = 0, left_ = 0;
};

TEST(Filters, GiveOneFrameOrTwoForEach) {
    auto player = MakeObject<Player>();
    auto frame = MakeObject<TestFrame>();
    frame->props.vidProps.dblRate = 25;
    ComPtr<IZFFrame_I> first, second;
    EXPECT_EQ(player->VideoFilterApply("1", frame.Get(), first.Put(), second.Put()), S_FALSE);    // no such class

    RegisterClasses({{CLSID_ZVideoFilter, CreateObject<Filter>}, {CLSID_ZAudioFilter, CreateObject<Filter>}});
    EXPECT_EQ(player->AudioFilterApply("", frame.Get(), first.Put()), S_FALSE);
    // An empty setting must not even create the filter.
    EXPECT_EQ(Filter::made, 0);
    EXPECT_EQ(player->AudioFilterApply("1", frame.Get(), first.Put()), S_OK);
    EXPECT_EQ(player->AudioFilterApply("0", frame.Get(), first.Put()), S_FALSE);
    // Going from "1" to "0" reuses the one filter and only changes its setting.
    EXPECT_EQ(Filter::made, 1);

    struct Half {
        int64_t start, stop;
        uint32_t flags;
        double rate;
        bool operator==(const Half&) const = default;
    };
    auto half = [](const ComPtr<IZFFrame_I>& frame) {
        // A missing frame reads as all zeros, which is what {} means in the table below.
        if (!frame) return Half{};
        Z_TIME time;
        Z_AV_PROPS props;
        frame->FrameTimeGet(&time);
        frame->FrameAVPropsGet(&props);
        // Only the stub filter sets this width, so it shows that the output is not the input frame
        // passed through.
        EXPECT_EQ(props.vidProps.nWidth, 100);
        return Half{time.rtStartTime, time.rtEndTime, time.eFFlags, props.vidProps.dblRate};
    };
    // Two outputs split the input's time at its midpoint and double its rate, 25 to 50; bit 0x1 of
    // the flags stays on the first only. In the last row the midpoint is (-3 + 0) / 2, which
    // truncates to -1; start plus half the length would give -2.
    struct {
        const char* setting;
        int64_t start, stop;
        HRESULT want;
        Half first, second;
    } cases[] = {
        {"0", 0, 400000, S_FALSE, {}, {}},
        {"1", 0, 400000, S_OK, {0, 400000, 0x101, 25}, {}},
        {"2", 0, 400000, S_OK, {0, 200000, 0x101, 50}, {200000, 400000, 0x100, 50}},
        {"2", -3, 0, S_OK, {-3, -1, 0x101, 50}, {-1, 0, 0x100, 50}},
    };
    for (auto& c : cases) {
        frame->time = {c.start, c.stop, {}, eZFF_Live | eZFF_Break};
        EXPECT_EQ(player->VideoFilterApply(c.setting, frame.Get(), first.Put(), second.Put()), c.want);
        EXPECT_EQ(half(first), c.first) << c.setting;
        EXPECT_EQ(half(second), c.second) << c.setting;
    }
}

// ---- Preview ----

class Preview final : public ComObject<Preview, IZPreview> {
public:
    using Exposes = Interfaces<IZPreview>;
    // The comma stores the argument, then returns the code; a result other than S_OK lets the test
    // see that it comes back unchanged.
    HRESULT PreviewEnable(const char16_t*, int32_t audio, int32_t) override { return seen = audio, Z_E_BUSY; }
    HRESULT PreviewWindowSet(const char16_t*, int64_t window) override { return seen = window, S_OK; }
    HRESULT PreviewFullScreen(const char16_t*, int32_t, int32_t) override { return E_NOTIMPL; }
    HRESULT PreviewIsFullScreen(const char16_t*, int32_t*, int32_t*) override { return E_NOTIMPL; }
    HRESULT PreviewAudioVolumeSet(const char16_t*, int32_t, double) override { return E_NOTIMPL; }
    HRESULT PreviewAudioVolumeGet(const char16_t*, int32_t, double* volume) override { return *volume = -6, S_OK; }
    HRESULT PreviewSetCursor(const char16_t*, eZCursorType) override { return E_NOTIMPL; }
    HRESULT PreviewIsEnabled(const char16_t*, int32_t*, int32_t*) override { return E_NOTIMPL; }
    HRESULT PreviewWindowSetVB6(const char16_t*, int32_t) override { return E_NOTIMPL; }
    int64_t seen = 0;
};

TEST(PreviewCalls, GoToWhoeverShowsThePicture) {
    auto player = MakeObject<Player>();
    double volume = 1;
    EXPECT_EQ(player->PreviewAudioVolumeGet(nullptr, 0, &volume), E_NOINTERFACE);
    // A failed call must leave the caller's value alone.
    EXPECT_EQ(volume, 1);
    auto preview = MakeObject<Preview>();
    player->preview = preview;
    EXPECT_EQ(player->PreviewAudioVolumeGet(nullptr, 0, &volume), S_OK);
    EXPECT_EQ(volume, -6);
    EXPECT_EQ(player->PreviewEnable(nullptr, 5, 0), Z_E_BUSY);
    EXPECT_EQ(preview->seen, 5);
    // The stub's own VB6 method returns E_NOTIMPL, so S_OK here means the player called
    // PreviewWindowSet instead, with the negative 32-bit handle sign-extended to 64 bits.
    EXPECT_EQ(player->PreviewWindowSetVB6(nullptr, -2), S_OK);
    EXPECT_EQ(preview->seen, -2);
}

}    // namespace
}    // namespace nolvaret
