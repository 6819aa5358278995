#include <gtest/gtest.h>
#include <nolvaret/ClientObjects.h>

#include <functional>

#include "family/frames/FrameFactory.h"
#include "foundation/FrameRuntime.h"
#include "platform/com/ClassTable.h"
#include "transitions/OutputOverlays.h"

namespace nolvaret {
namespace {

const bool kFramesRegistered = (RegisterClasses({{CLSID_ZFFactory, &CreateFrameFactory}}), true);

ComPtr<IZFFrame_I> MakePicture() {
    Z_AV_PROPS props{};
    props.vidProps = {eZVF_Custom, eZFCC_UYVY, 320, 200, 0, eZI_Progressive, 4, 3, 25.0, eZST_Default, eZ3D_None};
    ComPtr<IZFFrame_I> frame;
    FactoryCreateFrameFromMem(props, nullptr, 0, nullptr, frame.Put());
    return frame;
}

using OnFrame = std::function<HRESULT(IUnknown* frame, IUnknown** newFrame)>;

class TestPlugin final : public Plugin {
public:
    explicit TestPlugin(OnFrame onFrame) : Plugin(Frames), onFrame_(std::move(onFrame)) {}
    HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown* frame, IUnknown** newFrame) override {
        return onFrame_(frame, newFrame);
    }

private:
    OnFrame onFrame_;
};

class Overlays : public testing::Test {
protected:
    ComPtr<IUnknown> Add(OnFrame onFrame) {
        auto plugin = ComPtr<IUnknown>::Attach(new TestPlugin(std::move(onFrame)));
        plugins.Add(plugin.Get(), 0, nullptr);
        return plugin;
    }
    HRESULT Pass() { return overlays.ApplyOverlaysAndPlugins(nullptr, frame.Get(), result.Put()); }

    PropertyTree tree;
    PluginList plugins;
    OutputOverlays overlays{tree, plugins};
    ComPtr<IZFFrame_I> frame = MakePicture(), result;
    std::string calls;
};

TEST_F(Overlays, ChangeNothingByThemselves) {
    EXPECT_EQ(Pass(), S_FALSE);
    EXPECT_EQ(result.Get(), frame.Get());
}

TEST_F(Overlays, PrintTheTimecodeOnTheFrame) {
    auto brightest = [this] {
        int32_t size = 0;
        uint8_t* video = nullptr;
        frame->FrameVideoGetBytes(&size, &video);
        int best = 0;
        for (int32_t i = 1; i < size; i += 2) best = std::max<int>(best, video[i]);
        return best;
    };
    EXPECT_LT(brightest(), 20);
    tree.Set("object::overlay_timecode", true);
    Pass();
    EXPECT_GT(brightest(), 150);
    EXPECT_EQ(result.Get(), frame.Get());
}

TEST_F(Overlays, TheLastPluginComesFirstAndTheNextMayWorkInPlace) {
    ComPtr<IZFFrame_I> other = MakePicture();
    Add([&](IUnknown* seen, IUnknown** newFrame) {
        calls += seen == other.Get() && !newFrame ? "a in place," : "a,";
        return newFrame ? S_OK : E_NOTIMPL;    // then it is asked for a new frame
    });
    Add([&](IUnknown*, IUnknown** newFrame) {
        calls += "b,";
        *newFrame = ComPtr<IUnknown>(other).Detach();
        return S_OK;
    });
    EXPECT_EQ(Pass(), S_OK);
    EXPECT_EQ(calls, "b,a in place,a,");
    EXPECT_EQ(result.Get(), other.Get());
    EXPECT_EQ(tree.Get("stat::plugins.count", 0), 2);

    calls.clear();
    tree.Set("object::plugins.optimization", false);
    Pass();
    EXPECT_EQ(calls, "b,a,");
}

TEST_F(Overlays, AFailingPluginKeepsTheFrameBackUnlessItsProcessIsGone) {
    HRESULT answer = E_FAIL;
    Add([&](IUnknown*, IUnknown**) { return calls += "a,", S_OK; });
    Add([&](IUnknown*, IUnknown**) { return calls += "b,", answer; });
    EXPECT_EQ(Pass(), E_FAIL);
    EXPECT_FALSE(result);
    answer = Z_E_PEER_GONE;
    EXPECT_EQ(Pass(), S_OK);
    EXPECT_EQ(plugins.Count(), 1);
    EXPECT_EQ(calls, "b,b,a,");
}

TEST_F(Overlays, APluginMayLeaveInsideItsCall) {
    Add([&](IUnknown*, IUnknown**) { return calls += "a,", S_OK; });
    ComPtr<IUnknown> leaving;
    leaving = Add([&](IUnknown*, IUnknown**) { return calls += "b,", plugins.Remove(leaving.Get()); });
    Pass();
    Pass();
    EXPECT_EQ(calls, "b,a,a,");
    EXPECT_EQ(tree.Get("stat::plugins.count", 0), 1);
}

}    // namespace
}    // namespace nolvaret
