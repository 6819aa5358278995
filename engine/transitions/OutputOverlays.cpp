#include "transitions/OutputOverlays.h"

#include <nolvaret/BStr.h>

#include "foundation/FrameAttachments.h"
#include "foundation/FrameRuntime.h"
#include "foundation/Timecode.h"
#include "proptree/OptionAccess.h"
#include "transitions/OverlayOptions.h"
#include "transitions/SoundOverlays.h"
#include "video/FrameContent.h"

namespace nolvaret {
namespace {

// In the top left corner, one line high.
void PrintTimecode(IZFFrame_I* frame) {
    ComPtr<IZFFrame> canvas = QueryFor<IZFFrame>(frame);
    if (!canvas) return;
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    if (!IsValidTimecode(time.tcFrame)) {    // the film has none: its time
        Z_AV_PROPS props{};
        frame->FrameAVPropsGet(&props);
        time.tcFrame = TimeToTimecodeAtRate(time.rtStartTime, props.vidProps.dblRate, false);
    }
    constexpr ZF_RECT kCorner{1, 1, 0, 0, eZFRT_Fixed20};
    canvas->ZFPrint(BStr(FormatTimecode(time.tcFrame, true)), 1.0, &kCorner, eZFTF_TopLeft, u"bg-color=black(100)");
}

ComPtr<IZFFrame_I> LocalFrame(IUnknown* object) {
    ComPtr<IZFFrame> local;
    MakeFrameLocal(object, local.Put());
    return QueryFor<IZFFrame_I>(local.Get());
}

// The engine steers by a frame's time, flags and rate, so one that a plug-in gives has those of the frame it replaces,
// and its sound if it has none. The plug-in may keep its frame and give it again: it isn't changed.
ComPtr<IZFFrame_I> TakePlaceOf(IZFFrame_I* replaced, ComPtr<IZFFrame_I> given) {
    FrameContent old, made;
    replaced->FrameAllGet_I(&old.time, &old.props, &old.audioBytes, &old.audio, nullptr, nullptr);
    given->FrameAllGet_I(&made.time, &made.props, &made.audioBytes, nullptr, nullptr, nullptr);
    const bool lacksSound = made.audioBytes == 0 && old.audioBytes > 0;
    if (!lacksSound && made.time.rtStartTime == old.time.rtStartTime && made.time.rtEndTime == old.time.rtEndTime &&
        made.time.eFFlags == old.time.eFFlags && made.props.vidProps.dblRate == old.props.vidProps.dblRate)
        return given;    // a changed copy

    ComPtr<IZFFrame_I> own;
    if (FAILED(CloneFrame(given.Get(), own.Put(), eZFC_Reference))) return ComPtr<IZFFrame_I>(replaced);
    if (lacksSound) {
        made.props.audProps = old.props.audProps;
        made.props.ancData = old.props.ancData;
        own->FrameAudioSet_I(old.audioBytes, old.audio);
    }
    made.props.vidProps.dblRate = old.props.vidProps.dblRate;
    own->FrameAVPropsSet(&made.props);
    own->FrameTimeSet(&old.time);
    CopyAttachments(replaced, own.Get());
    return own;
}

}    // namespace

// One frame on its way past the plug-ins.
struct OutputOverlays::Pass {
    IUnknown* sender;
    IZFFrame_I* original;
    bool workInPlace;
    ComPtr<IZFFrame_I> current;

    // Nothing of what a plug-in does stays if it fails.
    HRESULT Lend(IZPlugin* plugin, int64_t userData, IUnknown** answer) {
        current->FrameLend_I();
        const HRESULT hr = ComCall([&] { return plugin->OnMediaReceive(userData, sender, current.Get(), answer); });
        current->FrameTakeBack_I(SUCCEEDED(hr));
        return hr;
    }

    HRESULT Call(IZPlugin* plugin, int64_t userData) {
        // A frame that an overlay or a plug-in has made isn't shared, so the next plug-in may draw on it.
        const bool inPlace = workInPlace && current.Get() != original;
        ComPtr<IUnknown> answer;
        HRESULT hr = Lend(plugin, userData, inPlace ? nullptr : answer.Put());
        if (FAILED(hr) && inPlace) hr = Lend(plugin, userData, answer.Put());
        if (FAILED(hr)) return hr;
        if (answer)
            if (ComPtr<IZFFrame_I> next = LocalFrame(answer.Get()))
                current = TakePlaceOf(current.Get(), std::move(next));
        return hr;
    }
};

OutputOverlays::OutputOverlays(PropertyTree& tree, PluginList& plugins) : tree_(tree), plugins_(plugins) {
    workInPlace_.Bind(tree, WithoutDeclaring(overlay_options::kPluginsWorkInPlace), "object");
    timecode_.Bind(tree, WithoutDeclaring(overlay_options::kTimecode), "object");
    levelBars_.Bind(tree, WithoutDeclaring(overlay_options::kLevelBars), "object");
    waveform_.Bind(tree, WithoutDeclaring(overlay_options::kWaveform), "object");
}

// Bars and waveform are drawn on one clone. The timecode alone needs none: printing unshares the picture.
ComPtr<IZFFrame_I> OutputOverlays::DrawOverlays(IZFFrame_I* frame) {
    const bool levelBars = levelBars_.Get(), waveform = waveform_.Get();
    ComPtr<IZFFrame_I> clone;
    if (levelBars || waveform) CloneFrame(frame, clone.Put(), eZFC_Full);    // without one they are left out
    auto draw = [&](auto overlay) {
        FrameContent content;
        if (clone && SUCCEEDED(content.Read(clone.Get()))) overlay(content, tree_.FindPropsNode("object"));
    };
    const ComPtr<IZFFrame_I> shown = clone ? clone : ComPtr<IZFFrame_I>(frame);
    if (levelBars) draw(DrawRmsOverlay);
    if (timecode_.Get()) PrintTimecode(shown.Get());
    if (waveform) draw(DrawWaveformOverlay);
    return shown;
}

HRESULT OutputOverlays::ApplyOverlaysAndPlugins(IUnknown* sender, IZFFrame_I* frame, IZFFrame_I** result) {
    if (!frame || !result) return E_POINTER;
    duration_.ReadLapTime();
    Pass pass{sender, frame, workInPlace_.Get(), DrawOverlays(frame)};
    plugins_.CallProcessors([&pass](IZPlugin* plugin, int64_t userData) { return pass.Call(plugin, userData); });
    *result = pass.current.Detach();
    duration_.TimeStatsAddInterval();
    ShowStatistics();
    return plugins_.Count() > 0 ? S_OK : S_FALSE;
}

void OutputOverlays::ShowStatistics() {
    XMLParse::XMLNodePtr stat = tree_.GetStatisticsNode("stat");
    SetNodeAttribute(stat, "plugins.perf", FormatTimingStats(duration_, true));
    SetNodeAttribute(stat, "plugins.count", plugins_.Count());
}

}    // namespace nolvaret
