// The frame path that file objects and playlists share: from their own step through pause, conversion, overlays and
// plug-ins to the client's callbacks, the output channels and, for an item, its playlist. Start here.
#pragma once
#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <thread>

#include "audio/IZAudioImpl.h"
#include "exchange/IZSenderImpl.h"
#include "formats/IZFormatImpl.h"
#include "foundation/DeliveryLock.h"
#include "framework/IZPluginsImpl.h"
#include "output/CActiveAVConverter.h"
#include "output/PauseState.h"
#include "packer/IZPackerImpl.h"

namespace nolvaret {

class ZCSAnalyzer;
class ZExtAudioImpl;

// Frames come on one thread at a time, from the object's reader or item. That delivering thread may stay in a
// callback, a receiver or a pause indefinitely, so no other thread may wait for it while holding a lock that it needs.
//
// Delivery: frame lock > output lock. Only threads that deliver take them, and they give up when the object stops.
class IZProxyImpl2 : public IZPackerImpl,
                     public IZSenderImpl,
                     public IZFormatImpl,
                     public IZPluginsImpl,
                     public IZAudioImpl,
                     public IZShowing_I,
                     public ConverterOwner {
public:
    HRESULT PackerOpen_I(IUnknown* receiver) override;
    // Also ends every wait in the frame path.
    HRESULT PackerClose_I() override;

    HRESULT WaitShown_I() override;    // in an item it waits for the playlist too
    double ShownRate_I() override;

    // Ends every wait in the frame path and returns at once. For an object whose last client reference has gone.
    void EndDeliveries_I();

    void OnDisconnected();    // a source has left: wakes the waits of its frame in flight
    // Pass ends of stream and flushes of the current source on. An end without a channel is only a disconnection.
    HRESULT OnReceiverEOS(const char16_t* channel, IUnknown* source, uint32_t flags);
    HRESULT OnReceiverFlush(const char16_t* channel, IUnknown* source, uint32_t flags);

    // The last stage of every frame. Frames of two threads go out one after the other.
    HRESULT OutputFrame(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) final;

    // Runs, pauses (0 seconds: without end) or steps, and holds frames back after a flush; see PauseState.
    void SetRunState_I(double seconds, eRunState wanted) {
        pause_.Set(seconds, wanted);
        converter_.Wake();
    }
    void PauseOn_I(double seconds) {    // without a step
        pause_.PauseOn(seconds);
        converter_.Wake();
    }
    void ForgetSteps_I() { pause_.ForgetSteps(); }    // see PauseState
    // Before the rate changes its sign: the position to which the steps lead that haven't been shown yet, if any. It
    // takes the present position and the duration of a picture, negative backwards. All in seconds.
    std::optional<double> TurnSteps_I(double position, double picture);
    // Where that can't tell it: until those steps have been shown. With every lock free, and for a second at most,
    // since a client may keep their frames.
    void AwaitSteps_I();
    eRunState GetRunState_I() const { return pause_.Get(); }
    uint64_t StepsTaken() const { return pause_.StepsTaken(); }
    double GetPauseRemaining() const { return pause_.GetRemaining(); }    // seconds
    bool PauseAwaitsPicture() const { return pause_.AwaitsPicture(); }

    // The converter's pacing thread. False when none ran.
    bool IsConverting() { return converter_.IsRunning(); }
    bool StopOutputThread() { return converter_.StopOutputThread(); }
    void EndStretch() { converter_.EndStretch(); }    // nothing is on air any more
    void FinishBeforeMix() { converter_.FinishBeforeMix(); }
    int64_t MadeUpSound() { return converter_.MadeUpSound(); }
    bool StandsInSilence() { return converter_.StandsInSilence(); }

    // The option "internal_receiver". Above 0 the object is an item: its packer hands the frames to the playlist.
    void SetInternalReceiver(int32_t mode) { internalReceiver_ = mode; }
    int32_t GetInternalReceiver() const { return internalReceiver_; }

    // At every start: the statistics begin anew, in the node that "object::statistics.extended" names, if any.
    void StatsReset();

    ZExtAudioImpl& ExternalAudio() { return *externalAudio_; }    // the captured sound that joins each frame
    void OpenChecksums();
    void CloseChecksums(bool keepList);    // see ZCSAnalyzer

    void FireOwnEvent(std::string_view event, std::string_view param);    // under the object's name

    FormatSlots& Formats() final { return IZFormatImpl::Formats(); }
    bool IsStopping() final { return openSince_.load() == OpeningTime(); }
    bool IsPausing() final { return pause_.IsPaused(); }
    bool FeedsList() final { return internalReceiver_ > 0; }

protected:
    explicit IZProxyImpl2(CActiveAVConverter::Player player);
    ~IZProxyImpl2();

    // From the object's constructor: binds the options of packer and sound.
    void InitProxy();

    // ---- The object ----

    IUnknown* Identity() override = 0;
    PropertyTree& Tree() override = 0;
    virtual HRESULT FireEvent(std::string_view channel, std::string_view event, std::string_view param,
                              IUnknown* object, bool sync) = 0;
    // Keeps the frame as the last one and gives it to the client's callbacks. `data`: asynchronous callbacks get
    // picture and sound too, not only the properties.
    virtual void FireFrame(std::string_view channel, IZFFrame_I* frame, bool sync, bool data) = 0;
    virtual void SetLastFrame_I(IUnknown* frame) = 0;
    virtual std::string ObjectName() = 0;
    // As ObjectStateGet reports it. These three take no lock.
    virtual eZState GetState() = 0;
    virtual void SetState(eZState state) = 0;
    virtual double PlaybackRate() = 0;    // negative: backwards

    // The step of the object for one frame; it ends in PassOn.
    virtual HRESULT ProcessFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) = 0;
    // A list puts its own time and timecode on each frame. PACKER_E_NOT_NOW: the frame is dropped.
    virtual HRESULT ApplyPlaylistTimecode(IUnknown* /*source*/, Z_TIME* /*time*/, IZFFrame_I* /*frame*/) {
        return S_OK;
    }
    virtual bool IsMutedInPause(IUnknown* /*source*/) { return false; }
    // In the object's own time; none for a frame that isn't of it.
    virtual std::optional<int64_t> PlaceOf(IUnknown* /*source*/, int64_t frameTime) { return frameTime; }
    virtual void OnHeld(IZFFrame_I* /*frame*/) {}    // a pause stands on that one, though a later one may have come
    // The preview may have had the frame already, before a delay.
    virtual Serve ServedChannels() { return Serve::All; }
    virtual void OnRepeated(IUnknown* /*source*/) {}    // whose picture a pause has shown again
    // A timed pause that is over can't end yet, as while what follows isn't open: its picture stands until then.
    virtual bool IsPauseNeeded_I() { return false; }
    // A timed pause is over: ends in FinishPause, with the state in which the object goes on.
    virtual void ResumeAfterPause_I() { FinishPause(eZS_Running); }

    // ---- For the object's step ----

    // Runs the object's sound and picture filters, then ProcessFrame_I for what comes out of them.
    HRESULT FilterFrame(const char16_t* channel, IUnknown* source, IZFFrame_I* frame);
    // Tracks, gains and meters, on a clone; then the hand-off.
    HRESULT PutThroughTracks(const char16_t* channel, IUnknown* source, IZFFrame_I* frame);
    bool TreatsChannelsAlike();    // its tracks and options do
    // See IZAudioImpl; all, if the tracks are switched off.
    void KeepHeardTracks(const void* leaving, ComPtr<IZFFrame_I>* frame);
    // The hand-off behind the step: converts if need be, and puts out.
    HRESULT PassOn(const char16_t* channel, IUnknown* source, IZFFrame_I* frame);

    // Before the step reports an end: waits until all earlier frames are delivered. False: the delivery was recalled.
    bool WaitShown() {
        WaitShown_I();
        return !IsDeliveryRecalled();
    }
    // They hear of a flush before what comes behind it. False: the delivery was recalled.
    bool AwaitPlugins() {
        return Plugins().AwaitCallsAside([this] { return IsStopping() || IsDeliveryRecalled(); });
    }
    void TellPluginsOfEnd(IUnknown* source, uint32_t flags) {
        AwaitPlugins();
        const ClientCallScope client(Identity());    // a close doesn't wait for ever for one that keeps it
        PluginsMediaEnd(source, flags);
    }
    bool IsPauseOver() const { return pause_.IsOver(); }    // and a client has asked for nothing else since
    void FinishPause(eZState next) {                        // the same
        if (pause_.Finish()) SetState(next);
    }
    void EndWaitForBreak() { pause_.BreakFrameCame(); }
    std::thread::id passesPause_;         // under the frame lock: a pause neither holds nor drops what it puts out
    bool CountPause(int64_t duration);    // that it has shown one more picture. True: its time was over, and it ended
    bool HasReceiver() { return PackerReceiverGet_I(nullptr, nullptr) == S_OK; }

    // For one frame at a time. A step that waits for it gives up when `source` may not deliver any more.
    DeliveryLock frameLock_;
    bool MayDeliver(IUnknown* source) { return !IsStopping() && PackerIsCurrentSource_I(source); }
    // True inside the object's frame path, as in a callback: waiting for the delivery there would deadlock.
    bool DeliversHere() const { return frameLock_.HeldHere() || outputLock_.HeldHere(); }
    double RateOf(const Z_TIME& frame);    // at which it will be shown

private:
    using OpeningTime = std::chrono::steady_clock::time_point;
    struct Stages;
    Stages& GetStages();

    HRESULT RouteOutputFrame(const char16_t* channel, IUnknown* source, IZFFrame_I* frame);
    ComPtr<IZFFrame_I> PassPlugins(IUnknown* sender, IZFFrame_I* frame);    // and overlays
    HRESULT PutUnconverted(const char16_t* channel, IUnknown* source, IZFFrame_I* frame, const Z_AV_PROPS& output);
    HRESULT PauseAndConvert(const char16_t* channel, IUnknown* source, IZFFrame_I* frame);
    HRESULT PauseFrame(const char16_t* channel, IUnknown* source, IZFFrame_I* frame, CActiveAVConverter::OnAir onAir);
    HRESULT HoldFrame(const char16_t* channel, IUnknown* source, IZFFrame_I* frame);
    HRESULT ConvertInPause(const char16_t* channel, IUnknown* source, IZFFrame_I* frame);    // silent, if it is muted
    void FireCue(IZFFrame_I* frame);                              // "SCTE-35", if the frame carries one
    ComPtr<IZFFrame_I> InsertCapturedSound(IZFFrame_I* frame);    // the frame itself without a device
    void OutputFormat(Z_AV_PROPS* format) final;
    double ConversionRate() final;
    void OnFrameRead() final { converter_.MarkShown(); }

    std::atomic<OpeningTime> openSince_{};    // which no other opening has; none: it stops
    std::atomic<int32_t> internalReceiver_{0};
    Lock flushLock_;    // > those of the packer, the pause and the converter
    PauseState pause_;
    DeliveryLock outputLock_;
    CActiveAVConverter converter_;
    LazyPart<Stages> stages_;    // an item that doesn't play has none
    std::unique_ptr<ZExtAudioImpl> externalAudio_;
};

}    // namespace nolvaret
