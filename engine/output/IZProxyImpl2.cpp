#include "output/IZProxyImpl2.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <cmath>

#include "audio/ZExtAudioImpl.h"
#include "formats/FormatCompare.h"
#include "formats/FrameProps.h"
#include "formats/VideoFormats.h"
#include "foundation/DataTag.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "output/CropOnce.h"
#include "output/FrameTimes.h"
#include "output/OutputOptions.h"
#include "output/ProxyStages.h"
#include "packer/Passage.h"
#include "packer/ReceiverAnswer.h"
#include "proptree/OptionAccess.h"
#include "video/FrameGeometry.h"

namespace nolvaret {
namespace {

using namespace output_options;

constexpr Undeclared<bool> kUsesConverter{"zfconverter", false};
constexpr Undeclared<bool> kOutputEnabled{"output.enabled", true};

// A client that has switched the sound off sees silent meters.
void SilenceMeters(Z_AV_PROPS* props) {
    const int channels = std::min(std::abs(props->audProps.nChannels), 32);
    Z_AUDIO_LOUDNESS& meters = props->ancData.audOutput;
    for (float* values : {meters.arrVUMeter, meters.arrVUPeaks, meters.arrRMS}) std::fill_n(values, channels, -100.0F);
}

void ApplyOverride(Z_VID_PROPS* props, const Z_VID_PROPS& wanted) {
    // "inverse" and "one field" say what to do with the order, which ResolveOutputFormat has done.
    const eZInterlace order = wanted.eInterlace;
    if (order == eZI_Field1First || order == eZI_Field2First || order == eZI_Progressive) props->eInterlace = order;
    if (wanted.nAspectX && wanted.nAspectY) {
        props->nAspectX = wanted.nAspectX;
        props->nAspectY = wanted.nAspectY;
    }
    if (wanted.eScaleType) props->eScaleType = wanted.eScaleType;
}

// All that comes behind a frame waits until its time is over. Clients may change that time, but a wrong end that would
// hold up the object for more than a second doesn't count.
void LimitLength(IZFFrame_I* frame, const Z_TIME& before) {
    const int64_t length = before.rtEndTime - before.rtStartTime;
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    if (time.rtEndTime - time.rtStartTime <= std::max(length, kSecond)) return;
    time.rtEndTime = time.rtStartTime + length;
    frame->FrameTimeSet(&time);
}

}    // namespace

IZProxyImpl2::Stages::Stages(PropertyTree& tree, PluginList& plugins)
    : picture(tree), loudness(tree), overlays(tree, plugins), statistics(tree), converter(tree), checksums(tree) {
    convertInItem.Bind(tree, kConvertInItem, "object");
    frameSync.Bind(tree, kFrameSync, "object");
    frameData.Bind(tree, kFrameData, "object");
    audioEnabled.Bind(tree, kAudioEnabled, "object");
    pauseFields.Bind(tree, kPauseFields, "object");
    pauseByReference.Bind(tree, kPauseByReference, "object");
    usesConverter.Bind(tree, kUsesConverter, "object");
    outputEnabled.Bind(tree, kOutputEnabled);
    audioFilter.Bind(tree, "afilter");
    videoFilter.Bind(tree, "vfilter");
}

IZProxyImpl2::IZProxyImpl2(CActiveAVConverter::Player player) : converter_(*this, player) {}

IZProxyImpl2::~IZProxyImpl2() = default;

void IZProxyImpl2::InitProxy() {
    InitPacker(true);    // targets and items follow one another: silent ones are no channels to be joined
    InitAudio(Tree());
    externalAudio_ = std::make_unique<ZExtAudioImpl>(Tree());
}

IZProxyImpl2::Stages& IZProxyImpl2::GetStages() { return stages_.Get(Tree(), Plugins()); }

HRESULT IZProxyImpl2::PackerOpen_I(IUnknown* receiver) {
    frameLock_.Renew();
    outputLock_.Renew();
    openSince_ = std::chrono::steady_clock::now();
    converter_.Wake();
    return IZPackerImpl::PackerOpen_I(receiver);
}

HRESULT IZProxyImpl2::PackerClose_I() {
    openSince_ = OpeningTime();
    converter_.Wake();
    if (Stages* stages = stages_.Made()) stages->converter.Release();
    return IZPackerImpl::PackerClose_I();
}

HRESULT IZProxyImpl2::WaitShown_I() {
    if (frameLock_.HeldHere()) {
        converter_.Finish();
    } else if (DeliveryLock::Guard hold(frameLock_, [] { return true; }); hold) {    // else another item delivers
        converter_.Finish();
    }
    converter_.WaitShown();
    ComPtr<IUnknown> receiver;
    PackerReceiverGet_I(nullptr, receiver.Put());
    if (auto showing = receiver.As<IZShowing_I>()) showing->WaitShown_I();
    return S_OK;
}

void IZProxyImpl2::EndDeliveries_I() {
    openSince_ = OpeningTime();
    PackerFramesRecall_I();    // also one that waits for its turn
    converter_.Wake();
    SenderStop_I();
}

void IZProxyImpl2::OutputFormat(Z_AV_PROPS* format) { Formats().ResolveOutputFormat(nullptr, format); }

double IZProxyImpl2::RateOf(const Z_TIME& frame) {
    return IsPauseRepeat(frame.eFFlags) || frame_times::HasOwnPace(frame) ? 1.0 : ConversionRate();
}

// The rate of an item contains that of its list, which the list applies itself.
double IZProxyImpl2::ConversionRate() {
    const double rate = PlaybackRate();
    if (internalReceiver_ <= 0) {
        // At high speed a frame lasts for up to a second of the film. One that is on its way when the rate changes
        // would stand that long.
        const double highSpeed = Passage::HighSpeed();
        return highSpeed != 0 ? highSpeed : rate;
    }
    ComPtr<IUnknown> receiver;
    if (PackerReceiverGet_I(nullptr, receiver.Put()) != S_OK) return rate;
    double outer = 0;
    const auto list = receiver.As<IZFile>();
    return list && SUCCEEDED(list->FileRateGet(&outer)) && outer != 0 ? std::abs(rate / outer) : rate;
}

// An item's own rate counts only where the item converts its frames itself. Until it is connected nobody knows the rate
// of its list.
double IZProxyImpl2::ShownRate_I() {
    if (internalReceiver_ <= 0 || GetStages().convertInItem.Get()) return std::abs(PlaybackRate());
    ComPtr<IUnknown> receiver;
    PackerReceiverGet_I(nullptr, receiver.Put());
    const auto list = receiver.As<IZShowing_I>();
    return list ? list->ShownRate_I() : 1;
}

void IZProxyImpl2::StatsReset() { GetStages().statistics.StatsReset(); }

void IZProxyImpl2::FireOwnEvent(std::string_view event, std::string_view param) {
    FireEvent(ObjectName(), event, param, Identity(), ReadOption(Tree(), kEventSync, "object"));
}

void IZProxyImpl2::FireCue(IZFFrame_I* frame) {
    if (SideDataGet(frame, kCueTold)) return;
    BStr cue;
    ComPtr<IZFSideData> texts = QueryFor<IZFSideData>(frame);
    if (texts) texts->ZFStrGet(u"SCTE-35", cue.Put());
    if (!cue.View().empty()) FireOwnEvent("SCTE-35", cue.Utf8());
}

// ---- Ends of stream and flushes ----

void IZProxyImpl2::OnDisconnected() {
    PackerDeliveriesAbort_I();    // a frame may wait for the object that plays us, and the source for that frame
    converter_.Wake();
    SenderWake_I();
}

HRESULT IZProxyImpl2::OnReceiverEOS(const char16_t* channel, IUnknown* source, uint32_t flags) {
    if (!PackerIsCurrentSource_I(source)) return PACKER_E_NOT_NOW;
    const bool isItem = internalReceiver_ > 0;
    HRESULT hr = S_OK;
    if (isItem && channel) hr = IZPackerImpl::ReceiverPutEOS_I(channel, source, flags);
    if (isItem && !channel) hr = PackerDeliverEOS_I(nullptr, flags);    // with a channel it would end the item
    if (converter_.IsRunning()) return hr;                              // the pacing thread goes on
    HRESULT sent = ChannelsPutEOS_I(source, flags);
    return isItem ? hr : sent;
}

HRESULT IZProxyImpl2::OnReceiverFlush(const char16_t* channel, IUnknown* source, uint32_t flags) {
    if (!PackerIsCurrentSource_I(source)) return PACKER_E_NOT_NOW;
    PluginsMediaFlush(source, flags);    // the object's step has acted on their result already
    const bool isItem = internalReceiver_ > 0;
    bool outputGoesOn;
    {
        // The next source flushes too as it connects, so this one is done before that one's Break, or not at all.
        Hold hold(flushLock_);
        if (!PackerIsCurrentSource_I(source)) return PACKER_E_NOT_NOW;
        outputGoesOn = converter_.Flush(flags) && !isItem;
        SetRunState_I(0, eRS_WaitBreak);
    }
    if (isItem) return IZPackerImpl::ReceiverPutFlush_I(channel, source, flags);
    return outputGoesOn ? ReadersFlush_I() : ChannelsPutFlush_I();
}

// ---- Frames ----

HRESULT IZProxyImpl2::FilterFrame(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
    struct Filters final : Passage {
        explicit Filters(Stages& stages) : stages(stages) {}
        bool HasNewLook() override { return stages.FiltersChanged(); }
        RestOfFrame GetRestOfFrame() override { return rest; }
        Stages& stages;
        RestOfFrame rest;
    };
    Stages& stages = GetStages();
    Filters passed(stages);
    ComPtr<IZFFrame_I> current, filtered, first, second;
    if (FAILED(MakeLocalFrameObject(frame, current.Put()))) return E_INVALIDARG;
    AudioFilterApply(stages.audioFilter.Get(), current.Get(), filtered.Put());
    if (filtered) current = std::move(filtered);
    const std::string pictureChain = stages.videoFilter.Get();
    ComPtr<IZFFrame_I> corrected;
    if (!pictureChain.empty() && SUCCEEDED(CloneFrame(current.Get(), corrected.Put(), eZFC_Reference))) {
        const Z_VID_PROPS correction = Formats().CorrectionFor(ToCorrect(current.Get(), Identity()));
        Z_AV_PROPS props{};
        corrected->FrameAVPropsGet(&props);
        ApplyVideoOverride(&props.vidProps, &correction);
        ApplyOverride(&props.vidProps, correction);
        corrected->FrameAVPropsSet(&props);
    }
    VideoFilterApply(pictureChain, corrected ? corrected.Get() : current.Get(), first.Put(), second.Put());
    for (const ComPtr<IZFFrame_I>& made : {first, second})
        if (made) MarkCorrected(made.Get(), Identity());
    if (!first) return ProcessFrame_I(channel, source, current.Get());
    if (!second) return ProcessFrame_I(channel, source, first.Get());
    const Z_TIME whole = FrameTimeGet(current.Get());
    auto process = [&](IZFFrame_I* half) {
        const Z_TIME time = FrameTimeGet(half);
        passed.rest = {time.rtStartTime - whole.rtStartTime, whole.rtEndTime - time.rtEndTime};
        return ProcessFrame_I(channel, source, half);
    };
    // News may begin between the two: then only the second one is still to come.
    int64_t picture = 0;
    current->FrameVideoIdGet_I(&picture);
    if (int64_t shown = picture; stages.firstShownOf.compare_exchange_strong(shown, -1)) {
        Z_TIME half = FrameTimeGet(second.Get());
        if (StartsStretch(whole.eFFlags)) half.eFFlags = WithBreak(half.eFFlags);
        second->FrameTimeSet(&half);
    } else if (HRESULT hr = process(first.Get()); FAILED(hr)) {
        return hr;
    }
    const HRESULT hr = process(second.Get());
    if (UnderstandAnswer(hr, false) == ReceiverAnswer::NotTaken) stages.firstShownOf = picture;
    return hr;
}

HRESULT IZProxyImpl2::PassOn(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
    if (!frame || (!GetStages().usesConverter.Get() && !HasAttachedObject(frame)))
        return RouteOutputFrame(channel, source, frame);

    Z_TIME time{};
    frame->FrameTimeGet(&time);
    const double rate = RateOf(time);
    struct Geometry final : Passage {
        explicit Geometry(BoundPictureOptions& options) : options(options) {}
        bool HasNewLook() override { return options.HaveChanged(); }
        BoundPictureOptions& options;
    } passed(GetStages().picture);
    // Cropped first and turned last, as the two sides of a transition are.
    const PictureOptions picture = passed.options.Get();
    ComPtr<IZFFrame_I> own(frame);
    Z_AV_PROPS target = Formats().GetSlot(eZFT_Convert);
    if (!HasAttachedObject(frame)) own = CropOnce(own, picture.crop, Identity());
    if (picture.rotate && Formats().HasOutputSize()) TurnFormat(&target.vidProps);
    OutsideConverter::Frames frames;
    if (GetStages().converter.SetupConverter(own.Get(), target, &frames, true, rate) != S_OK)
        frames = {own};    // nothing to do, or failed: our own conversion follows anyway
    for (const ComPtr<IZFFrame_I>& converted : frames)
        if (HRESULT hr = RouteOutputFrame(channel, source, converted.Get()); FAILED(hr)) return hr;
    return S_OK;
}

HRESULT IZProxyImpl2::RouteOutputFrame(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
    if (!frame) return E_UNEXPECTED;
    if (IsStopping()) return PACKER_E_STOPPED;
    const bool isItem = internalReceiver_ > 0;
    struct Sound final : Passage {
        explicit Sound(FrameLoudness& options) : options(options) {}
        bool HasNewLook() override { return options.HasNewOptions(); }
        FrameLoudness& options;
    } passed(GetStages().loudness);
    passed.options.UpdateR128Meter(frame, !isItem);

    Z_AV_PROPS input{}, output{};
    frame->FrameAVPropsGet(&input);
    const FormatSlots::Frame state = ToCorrect(frame, Identity());
    const Z_VID_PROPS correction = Formats().CorrectionFor(state);
    Z_VID_PROPS corrected = input.vidProps;
    ComPtr<IZFFrame_I> own;
    if (ApplyVideoOverride(&corrected, &correction) > 0) {
        // The next stages must not correct it again. And where it is offered again, another correction may hold.
        if (HRESULT hr = CloneFrame(frame, own.Put(), eZFC_Reference); FAILED(hr)) return hr;
        frame = own.Get();
        MarkCorrected(frame, Identity());
    }
    // Also where it converts them itself.
    if (isItem && correction.eInterlace == eZI_Progressive) input.vidProps.eInterlace = eZI_Progressive;
    Formats().ResolveOutputFormat(&input, &output, state);
    if (Formats().GetAudio(eZFT_Convert).nChannels < 0) SilenceMeters(&input);
    frame->FrameAVPropsSet(&input);

    // An item's frames stay unconverted: the playlist converts once, after it has mixed the transition.
    if (isItem && GetState() != eZS_Paused &&
        (!GetStages().convertInItem.Get() ||
         (VideoPropsEqual(&output.vidProps, &input.vidProps) && std::abs(ConversionRate() - 1) < 0.01))) {
        ApplyOverride(&input.vidProps, correction);
        frame->FrameAVPropsSet(&input);
        const HRESULT hr = PutUnconverted(channel, source, frame, output);
        if (SUCCEEDED(hr)) FireCue(frame);
        return hr;
    }
    return PauseAndConvert(channel, source, frame);
}

HRESULT IZProxyImpl2::PutUnconverted(const char16_t* channel, IUnknown* source, IZFFrame_I* frame,
                                     const Z_AV_PROPS& output) {
    struct Geometry final : Passage {
        explicit Geometry(IZProxyImpl2& object)
            : object(object),
              correction(Correction()),
              wanted(Wanted()),
              overlays(object.GetStages().overlays.Chosen()) {}
        bool HasNewLook() override {
            const Z_VID_PROPS now = Correction(), wantedNow = Wanted();
            return object.GetStages().picture.HaveChanged() || object.GetStages().overlays.Chosen() != overlays ||
                   now.eInterlace != correction.eInterlace || now.nAspectX != correction.nAspectX ||
                   now.nAspectY != correction.nAspectY || now.eScaleType != correction.eScaleType ||
                   now.e3DFormat != correction.e3DFormat || (isTurned && !VideoPropsEqual(&wantedNow, &wanted));
        }
        Z_VID_PROPS Correction() { return object.Formats().GetVideo(eZFT_Override); }
        Z_VID_PROPS Wanted() { return object.Formats().GetVideo(eZFT_Convert); }
        IZProxyImpl2& object;
        const Z_VID_PROPS correction, wanted;
        bool isTurned = false;    // to suit the format of the list
        const std::array<bool, 3> overlays;
    } passed(*this);
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    if (time.eFFlags & eZFF_Break) pause_.BreakFrameCame();

    Z_AV_PROPS props{};
    frame->FrameAVPropsGet(&props);
    if (props.vidProps.e3DFormat == eZ3D_None) props.vidProps.e3DFormat = output.vidProps.e3DFormat;
    frame->FrameAVPropsSet(&props);

    PictureOptions picture = GetStages().picture.Get();
    if (IsCropped(frame, Identity())) picture.crop.clear();
    passed.isTurned = picture.rotate.has_value();
    Z_VID_PROPS target = output.vidProps;
    target.eVideoFormat = eZVF_Custom;
    target.dblRate = props.vidProps.dblRate;    // which the playlist converts
    ComPtr<IZFFrame_I> transformed;
    TransformFrameGeometry(frame, Formats().HasOutputSize() ? &target : nullptr, picture, transformed.Put());
    if (transformed && transformed != frame) CopyAttachments(frame, transformed.Get());
    if (converter_.IsRunning()) {    // what it has goes out first
        converter_.Finish();
        converter_.WaitShown();
        StopOutputThread();
    }
    return OutputFrame(channel, source, transformed ? transformed.Get() : frame);
}

void IZProxyImpl2::OpenChecksums() { GetStages().checksums.Open(); }

void IZProxyImpl2::CloseChecksums(bool keepList) {
    if (Stages* stages = stages_.Made()) stages->checksums.Close(keepList);
}

// The client has fixed the format of all that leaves the object. A list sees to that for its items.
ComPtr<IZFFrame_I> IZProxyImpl2::PassPlugins(IUnknown* sender, IZFFrame_I* frame) {
    Stages& stages = GetStages();
    const bool isOutermost = internalReceiver_ <= 0, hasSound = isOutermost && Formats().HasOutputSound();
    Z_AV_PROPS wanted{}, own{};
    frame->FrameAVPropsGet(&wanted);
    if (hasSound) stages.pluginSound.Note(frame);
    ComPtr<IZFFrame_I> shown;
    stages.overlays.ApplyOverlaysAndPlugins(sender, frame, shown.Put());
    if (hasSound) shown = stages.pluginSound.Fit(std::move(shown));
    shown->FrameAVPropsGet(&own);
    if (!isOutermost || !Formats().HasOutputSize() ||
        VideoPropsEqual(&wanted.vidProps, &own.vidProps, kCompareSizeFormat))
        return shown;
    wanted.vidProps.nRowBytes = 0;
    wanted.audProps = {};
    ComPtr<IZFFrame> fitted;
    const auto given = shown.As<IZFFrame>();
    return given && SUCCEEDED(given->ZFConvert(fitted.Put(), &wanted)) ? fitted.As<IZFFrame_I>() : shown;
}

HRESULT IZProxyImpl2::OutputFrame(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) {
    if (!frame) return E_INVALIDARG;
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    DeliveryLock::Guard hold(outputLock_, [this] { return IsStopping() || IsDeliveryRecalled(); });
    if (!hold || !AwaitPlugins()) return IsStopping() ? PACKER_E_STOPPED : E_ABORT;
    if (ApplyPlaylistTimecode(sender, &time, frame) == PACKER_E_NOT_NOW) return PACKER_E_NOT_NOW;
    frame->FrameTimeSet(&time);
    Stages& stages = GetStages();
    if (stages.outputEnabled.Get())
        if (HRESULT hr = AwaitReceiver_I(frame, internalReceiver_); hr != S_OK) return hr;
    const ComPtr<IZFFrame_I> withCaptured = InsertCapturedSound(frame);
    frame = withCaptured.Get();
    stages.checksums.ChecksumStoreCheck(GetState() == eZS_Stopped ? nullptr : frame);

    ComPtr<IZFFrame_I> shown;
    {
        const ClientCallScope client(Identity());
        const OpeningTime opening = openSince_;
        if (IsStopping()) return PACKER_E_STOPPED;    // a close may have found no client's code to wait for
        shown = PassPlugins(sender, frame);
        const auto isOver = [&] { return openSince_.load() != opening; };
        if (isOver()) return PACKER_E_STOPPED;    // a plug-in has kept it beyond a close
        const std::string name = channel && *channel ? ToUtf8(channel) : ObjectName();
        FireFrame(name, shown.Get(), stages.frameSync.Get(), stages.frameData.Get());
        if (isOver()) return PACKER_E_STOPPED;
    }
    LimitLength(shown.Get(), time);
    stages.statistics.StatsCollect(shown.Get());
    if (IZFHelper_I* helper = GetRuntimeHelper(); helper && internalReceiver_ <= 0)
        helper->PicturesExpect_I(shown.Get());
    if (internalReceiver_ > 0)
        if (HRESULT hr = IZPackerImpl::ReceiverPutFrame_I(channel, sender, shown.Get());
            FAILED(hr) || hr == EXCHANGE_S_OFF_AIR)
            return hr;
    if (!stages.outputEnabled.Get()) {
        converter_.MarkShown();
        PaceFrame_I(shown.Get(), internalReceiver_);    // or a file would run through at full speed
        return S_FALSE;
    }
    const ComPtr<IUnknown> owner = PackerOwnerGet_I();
    return ChannelsPutFrame_I(owner ? owner.Get() : Identity(), shown.Get(), ServedChannels(), internalReceiver_);
}

}    // namespace nolvaret
