/*
 * Checks what OutputOverlays does to a frame on its way out: level bars, waveform and timecode
 * drawn by property, then the plug-ins of a list, called one after another. The fixture ties a
 * property tree, a plug-in list and the overlays together; a test sets properties or adds plug-ins
 * made from lambdas, and Pass sends the current frame through. Results are judged by the identity
 * of the frame that comes out, by the edges of what changed on a grey picture, and by a string
 * that records the order of calls.
 */
#include <gtest/gtest.h>
#include <nolvaret/ClientObjects.h>

#include <algorithm>
#include <array>
#include <functional>
#include <vector>

#include "family/frames/FrameFactory.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameRuntime.h"
#include "platform/com/ClassTable.h"
#include "proptree/XmlReader.h"
#include "transitions/OutputOverlays.h"
#include "video/FrameContent.h"

namespace nolvaret {
namespace {

// Runs during static initialization, before any test; the comma turns the call into a value for
// the constant.
const bool kFramesRegistered = (RegisterClasses({{CLSID_ZFFactory, &CreateFrameFactory}}), true);

ComPtr<IZFFrame_I> MakePicture() {
    Z_AV_PROPS props{};
    props.vidProps = {eZVF_Custom, eZFCC_UYVY, 320, 200, 0, eZI_Progressive, 4, 3, 25.0, eZST_Default, eZ3D_None};
    ComPtr<IZFFrame_I> frame;
    FactoryCreateFrameFromMem(props, nullptr, 0, nullptr, frame.Put());
    return frame;
}

constexpr Z_RECT kWholePicture{0, 0, 1920, 1080};
constexpr uint8_t kGrey = 128;

// Silent, but measured at -20 dB in each channel.
ComPtr<IZFFrame_I> MakeSoundingPicture(int channels, int bits) {
    Z_AV_PROPS props{};
    props.vidProps = MakeVideoProps(eZVF_HD1080_25p, eZFCC_UYVY);
    // At least one channel is declared even for 0, while the count of measured channels below
    // stays 0. That gives a frame with sound but without levels.
    props.audProps = {std::max(channels, 1), 48000, bits, 0};
    ComPtr<IZFFrame_I> frame;
    // 1920 samples at 48 kHz last 40 ms, exactly one picture at 25 per second.
    FactoryCreateFrameFromMem(props, std::vector<uint8_t>(2 * 1920 * 1080, kGrey).data(), 1920, nullptr, frame.Put());
    props.ancData.audOutput.nValidChannels = channels;
    // The levels are written directly, so the bars can be tested apart from the silent sound.
    std::fill_n(props.ancData.audOutput.arrRMS, channels, -20.0F);
    frame->FrameAVPropsSet(&props);
    return frame;
}

// Assumes rows of 1920 pixels in UYVY, so it doesn't fit the small pictures of MakePicture.
int Luma(IZFFrame_I* frame, int x, int y) {
    uint8_t* video = nullptr;
    frame->FrameVideoGetBytes(nullptr, &video);
    return video[2 * (1920 * y + x) + 1];
}

// Left, top, right and bottom of what isn't grey any more in that part; all 0 when there is nothing.
using Edges = std::array<int, 4>;
Edges Changed(IZFFrame_I* frame, const Z_RECT& part) {
    uint8_t* video = nullptr;
    frame->FrameVideoGetBytes(nullptr, &video);
    // Starts inside out, so the first changed pixel sets all four edges. Right and bottom are
    // exclusive: a single pixel at 5, 7 gives {5, 7, 6, 8}. Only luma is compared.
    Edges edges{1920, 1080, 0, 0};
    for (int y = part.nTop; y < part.nBottom; ++y)
        for (int x = part.nLeft; x < part.nRight; ++x)
            if (video[2 * (1920 * y + x) + 1] != kGrey)
                edges = {std::min(edges[0], x), std::min(edges[1], y), std::max(edges[2], x + 1), y + 1};
    return edges[3] > 0 ? edges : Edges();
}

using OnFrame = std::function<HRESULT(IUnknown* frame, IUnknown** newFrame)>;

// Wraps a lambda as a plug-in. The lambda sees newFrame as it came: null means that the plug-in is
// asked to work in place.
class TestPlugin final : public ClientObject<IZPlugin> {
public:
    explicit TestPlugin(OnFrame onFrame) : onFrame_(std::move(onFrame)) {}
    HRESULT QueryInterface(const GUID& id, void** object) override {
        // Answers a request for IZFProcess with the same object as for IZPlugin.
        return ClientObject::QueryInterface(id == IID_IZFProcess ? IID_IZPlugin : id, object);
    }
    HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown* frame, IUnknown** newFrame) override {
        return onFrame_(frame, newFrame);
    }
    HRESULT OnMediaEnd(int64_t, IUnknown*, uint32_t) override { return S_OK; }
    HRESULT OnMediaFlush(int64_t, IUnknown*, uint32_t) override { return S_OK; }

private:
    OnFrame onFrame_;
};

class Overlays : public testing::Test {
protected:
    ComPtr<IUnknown> Add(OnFrame onFrame) {
        // Attach takes over the reference that the new object starts with, so the list and the
        // returned pointer account for the rest. Tests keep the result only if they want to remove
        // the plug-in.
        auto plugin = ComPtr<IUnknown>::Attach(new TestPlugin(std::move(onFrame)));
        plugins.Add(plugin.Get(), 0, nullptr);
        return plugin;
    }
    HRESULT Pass() { return overlays.ApplyOverlaysAndPlugins(nullptr, frame.Get(), result.Put()); }

    // The tree and the list stand before the overlays that are built from them. Tests change both
    // afterwards and expect the next Pass to follow.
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
        // Every odd byte of UYVY is luma; the even ones would add colour values to the maximum.
        for (int32_t i = 1; i < size; i += 2) best = std::max<int>(best, video[i]);
        return best;
    };
    EXPECT_LT(brightest(), 20);
    tree.Set("object::overlay_timecode", true);
    Pass();
    EXPECT_GT(brightest(), 150);
    // With only the timecode the frame itself is drawn on; no clone is made.
    EXPECT_EQ(result.Get(), frame.Get());
}

TEST_F(Overlays, DrawOnOneCloneThatPluginsChangeInPlace) {
    frame = MakeSoundingPicture(1, 16);
    for (const char* name : {"object::overlay_rms", "object::overlay_waveform", "object::overlay_timecode"})
        tree.Set(name, true);
    // Fails if it is asked for a new frame, so this also shows that the clone made for the bars is
    // offered for work in place.
    Add([&](IUnknown*, IUnknown** newFrame) { return newFrame ? E_FAIL : S_OK; });
    EXPECT_EQ(Pass(), S_OK);
    EXPECT_EQ(Changed(frame.Get(), kWholePicture), Edges());
    // The bar ends at row 86 and the waveform starts at column 1248, so the first place can only
    // be changed by the timecode. The second holds the end of the bar at column 960, the third the
    // waveform.
    for (const Z_RECT& place : {Z_RECT{0, 86, 900, 100}, Z_RECT{900, 0, 1000, 100}, Z_RECT{1200, 100, 1920, 400}})
        EXPECT_NE(Changed(result.Get(), place), Edges()) << place.nLeft;
}

TEST_F(Overlays, LevelBarsInTenBits) {
    ComPtr<IZFFrame_I> seen;
    // Drawn in v210 and converted to UYVY only for measuring, since Changed reads 8-bit luma.
    CloneFrame(MakeSoundingPicture(1, 16).Get(), frame.Put(), eZFC_Full, eZFCC_v210);
    tree.Set("object::overlay_rms", true);
    Pass();
    CloneFrame(result.Get(), seen.Put(), eZFC_Full, eZFCC_UYVY);
    EXPECT_EQ(Changed(seen.Get(), kWholePicture), (Edges{96, 54, 960, 86}));
}

TEST_F(Overlays, ALevelBarForEachChannel) {
    // The scale begins at column 96 and is 1728 wide. -20 dB on the default range of 40 dB fills
    // half, up to 96 + 864 = 960; with db_start=80 it fills 60 / 80, up to 1392. With 8 channels
    // the bars are 32 high and 64 apart, so the second starts at 172 and the eighth at 108 + 7 *
    // 64 = 556. The parts looked at begin where the bar before ends.
    const struct {
        const char* options;
        int channels;
        Z_RECT looked;
        Edges bar;
    } cases[] = {
        {"", 1, kWholePicture, {96, 108, 960, 140}},
        {"", 8, {0, 140, 1920, 236}, {96, 172, 960, 204}},
        {"", 8, {0, 524, 1920, 1080}, {96, 556, 960, 588}},
        {"", 32, {0, 0, 1920, 140}, {96, 108, 960, 124}},    // thinner, so that all fit
        {"overlay_rms.db_start=0", 1, kWholePicture, {96, 108, 98, 140}},
        {"overlay_rms.db_start=80 overlay_rms.pos=-0.5 overlay_rms.height=0.1", 1, kWholePicture, {96, 540, 1392, 648}},
        {"overlay_rms.pos=1e300 overlay_rms.height=-1e300", 1, kWholePicture, {}},
        {"", 0, kWholePicture, {}},
    };
    for (const auto& c : cases) {
        const XMLParse::XMLNodePtr options = tree.GetPropsNode("object");
        // Options of the case before would otherwise stay. Where a case names overlay_rms.pos
        // again, the later value counts.
        options->RemoveAttributes();
        XMLParse::ParseAttributes(options, std::string("overlay_rms=true overlay_rms.pos=0.1 ") + c.options);
        frame = MakeSoundingPicture(c.channels, 16);
        Pass();
        EXPECT_EQ(Changed(result.Get(), c.looked), c.bar) << c.options << c.channels;
    }
}

TEST_F(Overlays, TheWaveformOfIntegerSoundInADarkenedBox) {
    tree.Set("object::overlay_waveform", true);
    for (int bits : {16, 32}) {
        frame = MakeSoundingPicture(2, bits);
        FrameContent content;
        content.Read(frame.Get());
        // Samples are little-endian, so this is the top byte of the first one: 16 bits give
        // -32768. The pointer leads into the frame's own memory, so Pass sees the change.
        content.audio[bits / 8 - 1] = 0x80;    // the first sample is the lowest value
        Pass();
        EXPECT_EQ(Changed(result.Get(), kWholePicture), (Edges{1248, 108, 1824, 324}));
        // The first sample drives the line to the edge of the box in its first column. The silence
        // after it stays on the middle row, (108 + 324) / 2 = 216, and the row below shows the
        // darkened grey, 0.7 * 128 + 0.3 * 16 = 94.4.
        EXPECT_EQ(Luma(result.Get(), 1248, 108), 255);
        EXPECT_EQ(Luma(result.Get(), 1823, 216), 255);
        EXPECT_NEAR(Luma(result.Get(), 1823, 217), 0.7 * kGrey + 0.3 * 16, 1.5);
    }
    for (int bits : {24, -32}) {
        frame = MakeSoundingPicture(2, bits);
        Pass();
        EXPECT_EQ(Changed(result.Get(), kWholePicture), Edges()) << bits;
    }
}

TEST_F(Overlays, TheLastPluginComesFirstAndTheNextMayWorkInPlace) {
    ComPtr<IZFFrame_I> other = MakePicture();
    // Added first and so called last. It refuses to work in place and is called again with a place
    // for a frame; leaving that empty keeps the frame that it was given.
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
    // Without the optimization the attempt in place is left out, so each plug-in is called once.
    tree.Set("object::plugins.optimization", false);
    Pass();
    EXPECT_EQ(calls, "b,a,");
}

// It needn't know what is in front of it.
TEST_F(Overlays, AClientsPluginAlwaysGetsAPlaceForItsFrame) {
    struct Giver final : Plugin {
        Giver() : Plugin(Frames) {}
        HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown*, IUnknown** newFrame) override {
            // Writes through newFrame without looking, so an attempt in place would crash here,
            // even when a clone with level bars is at hand.
            return *newFrame = ComPtr<IUnknown>(given).Detach(), S_OK;
        }
        const ComPtr<IZFFrame_I> given = MakePicture();
    };
    tree.Set("object::overlay_rms", true);
    // In the first round the overlays stand in front of the new plug-in, in the second another
    // Giver does too.
    for (int i = 0; i < 2; ++i) {
        const ComPtr<Giver> next = MakeObject<Giver>();
        EXPECT_EQ(plugins.Add(next.Get(), 0, nullptr), S_OK);
        EXPECT_EQ(plugins.Reorder(next.Get(), -1), S_OK);    // the last to get the frame
        Pass();
        EXPECT_EQ(result.Get(), next->given.Get());
    }
}

TEST_F(Overlays, AFailingPluginChangesNothingAndLeavesWhenItsProcessIsGone) {
    const ComPtr<IZFFrame_I> other = MakePicture(), failed = MakePicture();
    HRESULT answer = PACKER_E_NOT_NOW;
    Add([&](IUnknown* seen, IUnknown**) {
        return calls += seen == other.Get() ? "a," : "a with another frame,", S_OK;
    });
    Add([&](IUnknown*, IUnknown** newFrame) {
        // Gives a frame and yet fails: that frame must be dropped, and the plug-in after it must
        // see the one from before.
        if (newFrame) *newFrame = ComPtr<IUnknown>(failed).Detach();
        return calls += "b,", answer;
    });
    Add([&](IUnknown*, IUnknown** newFrame) { return *newFrame = ComPtr<IUnknown>(other).Detach(), S_OK; });
    tree.Set("object::plugins.optimization", false);    // one call for each
    // Only Z_E_PEER_GONE takes the plug-in off the list, after its call: each round begins with 3
    // and still records "b,a,", and 2 remain at the end.
    for (HRESULT each : {PACKER_E_NOT_NOW, E_FAIL, Z_E_PEER_GONE}) {
        EXPECT_EQ(plugins.Count(), 3);
        answer = each;
        EXPECT_EQ(Pass(), S_OK);
        EXPECT_EQ(result.Get(), other.Get());
    }
    EXPECT_EQ(plugins.Count(), 2);
    EXPECT_EQ(calls, "b,a,b,a,b,a,");
}

// What follows shows the same picture, as of a still.
TEST_F(Overlays, APluginChangesOnlyItsFrame) {
    const ComPtr<IZFFrame_I> still = MakeSoundingPicture(0, 16);
    HRESULT answer = S_OK;
    Add([&](IUnknown* seen, IUnknown**) {
        const auto own = QueryFor<IZFFrame>(seen);
        uint8_t* video = nullptr;
        own->ZFVideoGetBytes(nullptr, &video);
        video[1] = 200;
        const Z_TIME time{7, 8, {}, 0};
        // Picture, time and side data are all changed, because after a failure each of them has to
        // be back as it was.
        own->ZFTimeSet(&time);
        own->ZFDataSet('D' | 'A' << 8 | 'T' << 16 | 'A' << 24, 0, 7);
        return answer;
    });
    for (const HRESULT each : {S_OK, E_FAIL}) {
        answer = each;
        // The clone refers to the still's data instead of copying it, so a write that isn't
        // separated first would show up in the still.
        CloneFrame(still.Get(), frame.Put(), eZFC_Reference);
        Pass();
        Z_TIME time{};
        result->FrameTimeGet(&time);
        const bool isChanged = each == S_OK;
        EXPECT_EQ(Luma(still.Get(), 0, 0), kGrey);
        EXPECT_EQ(Luma(result.Get(), 0, 0), isChanged ? 200 : kGrey);
        EXPECT_EQ(time.rtStartTime, isChanged ? 7 : 0);
        EXPECT_EQ(QueryFor<IZFFrame>(result.Get())->ZFDataGet('D' | 'A' << 8 | 'T' << 16 | 'A' << 24, nullptr, nullptr),
                  isChanged ? S_OK : Z_E_NOT_FOUND);
    }
}

// What only carries another picture still begins a stretch, ends a film and keeps the pace.
TEST_F(Overlays, AGivenFrameGoesTheWayOfTheOneItReplaces) {
    frame = MakeSoundingPicture(2, 16);
    const Z_TIME place{400'000, 800'000, {}, eZFF_Break};
    frame->FrameTimeSet(&place);
    Z_AV_PROPS props{};
    props.vidProps = {eZVF_Custom, eZFCC_UYVY, 320, 200, 0, eZI_Progressive, 4, 3, 50.0, eZST_Default, eZ3D_None};
    props.audProps = {1, 48000, 16, 0};
    // A slate without sound takes over that of the replaced frame: 1920 samples of two 16-bit
    // channels, 1920 * 4 bytes. With 960 samples it keeps its own, one channel and 960 * 2 bytes.
    // Time, flags and rate come from the replaced frame in both cases, the size from the slate.
    for (const int samples : {0, 960}) {
        ComPtr<IZFFrame_I> slate;
        FactoryCreateFrameFromMem(props, nullptr, samples, nullptr, slate.Put());
        const ComPtr<IUnknown> plugin =
            Add([&](IUnknown*, IUnknown** newFrame) { return *newFrame = ComPtr<IUnknown>(slate).Detach(), S_OK; });
        Pass();
        FrameContent shown, kept;
        shown.Read(result.Get());
        kept.Read(slate.Get());
        EXPECT_EQ(shown.time.rtStartTime, place.rtStartTime);
        EXPECT_EQ(shown.time.eFFlags, place.eFFlags);
        EXPECT_EQ(shown.props.vidProps.dblRate, 25);
        EXPECT_EQ(shown.props.vidProps.nWidth, 320);
        EXPECT_EQ(shown.audioBytes, samples ? samples * 2 : 1920 * 4);
        EXPECT_EQ(shown.props.audProps.nChannels, samples ? 1 : 2);
        EXPECT_EQ(kept.time.rtStartTime, 0) << "the plug-in may give it again";
        // Otherwise the first slate's plug-in would still be in the list in the second round.
        plugins.Remove(plugin.Get());
    }
}

TEST_F(Overlays, APluginMayLeaveInsideItsCall) {
    Add([&](IUnknown*, IUnknown**) { return calls += "a,", S_OK; });
    ComPtr<IUnknown> leaving;
    // The lambda refers to the variable, which is filled only after Add returns but before the
    // first Pass. That variable also holds a reference, so the plug-in lives on while its own call
    // removes it from the list.
    leaving = Add([&](IUnknown*, IUnknown**) { return calls += "b,", plugins.Remove(leaving.Get()); });
    Pass();
    Pass();
    // The removal in the first pass doesn't break the round: the next plug-in still gets its turn.
    EXPECT_EQ(calls, "b,a,a,");
    EXPECT_EQ(tree.Get("stat::plugins.count", 0), 1);
}

}    // namespace
}    // namespace nolvaret
