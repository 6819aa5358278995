// What file objects and playlists share of the way of a frame: from their own step over pause, conversion, overlays and
// plug-ins to the client, the channels and the object that plays them. Start here.
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <string_view>

#include "exchange/IZSenderImpl.h"
#include "formats/IZFormatImpl.h"
#include "framework/IZPluginsImpl.h"
#include "output/CActiveAVConverter.h"
#include "output/DeliveryLock.h"
#include "output/RunState.h"
#include "packer/IZPackerImpl.h"
#include "proptree/Option.h"

namespace nolvaret {

class OutputStatsState;

// Frames come on one thread at a time, from the object's reader or item. That thread may sit in a client's call, a
// receiver or a pause for as long as it likes, so nobody waits for it with a lock that it could need.
//
// Delivery: frame lock > output lock. Only a thread that delivers takes them, and gives up when the object stops.
class IZProxyImpl2 : public IZPackerImpl,
                     public IZSenderImpl,
                     public IZFormatImpl,
                     public IZPluginsImpl,
                     public ConverterOwner {
public:
    // The hand-off behind the object's own step, which ends in IZProxyImpl2::ReceiverPutFrame_I.
    HRESULT ReceiverPutFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) override;

    HRESULT PackerOpen_I(IUnknown* receiver) override;
    // Also ends what waits in a pause or in the converter.
    HRESULT PackerClose_I() override;

    // Ends of stream and flushes on their way out; only those of the current source pass.
    HRESULT OnReceiverEOS(const char16_t* channel, IUnknown* source, uint32_t flags);
    HRESULT OnReceiverFlush(const char16_t* channel, IUnknown* source, uint32_t flags);

    // The last stage of every frame.
    HRESULT OutputFrame(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) override;

    // wanted: eRS_Running lifts a pause; eRS_Paused pauses, for that many seconds (0: until it is lifted), or shows the
    // next picture when it is paused; eRS_WaitBreak holds frames back until a Break frame. Never waits.
    void SetRunState_I(double seconds, eRunState wanted);
    eRunState GetRunState_I() const { return runState_; }
    double GetPauseRemaining() const;    // seconds; 0: no end, or no pause

    bool StopOutputThread() { return converter_.StopOutputThread(); }
    CActiveAVConverter& Converter() { return converter_; }

    // The option "internal_receiver". Above 0 the frames go to the object that plays this one, through the packer.
    void SetInternalReceiver(int32_t mode) { internalReceiver_ = mode; }
    int32_t GetInternalReceiver() const { return internalReceiver_; }

    // At every start, and when a client asks: the node "stat", or that which "statistics.extended" names.
    void StatsReset();

    FormatSlots& Formats() final { return IZFormatImpl::Formats(); }
    bool IsStopping() final { return stopping_; }

protected:
    explicit IZProxyImpl2(CActiveAVConverter::Player player);
    ~IZProxyImpl2();

    void InitProxy();    // from the object's constructor: binds the options, those of packer, sender and converter too

    // ---- The object ----

    IUnknown* Identity() override = 0;
    PropertyTree& Tree() override = 0;
    virtual HRESULT FireEvent(std::string_view channel, std::string_view event, std::string_view param,
                              IUnknown* object, bool sync) = 0;
    // Keeps the frame as the last one and gives it to whoever listens. `data`: with picture and sound, also when they
    // get it later.
    virtual void FireFrame(std::string_view channel, IZFFrame_I* frame, bool sync, bool data) = 0;
    virtual void SetLastFrame_I(IUnknown* frame) = 0;
    virtual std::string ObjectName() = 0;
    virtual eZState GetState() = 0;    // as ObjectStateGet reports it; no lock
    virtual void SetState(eZState state) = 0;
    double PlaybackRate() override = 0;    // no lock

    // A list puts its own time and timecode on each frame. OUTPUT_E_OFF_AIR: the frame is dropped.
    virtual HRESULT ApplyPlaylistTimecode(IUnknown* /*source*/, Z_TIME* /*time*/, IZFFrame_I* /*frame*/) {
        return S_OK;
    }
    // A timed pause is over. The state in which the object goes on.
    virtual eZState ResumeAfterPause_I() { return eZS_Running; }

    // ---- For the object's steps ----

    // Whether the frame's source may still deliver.
    bool IsOnAir(IUnknown* source) { return !stopping_ && PackerIsCurrentSource_I(source); }
    // Fires under the object's name.
    void FireOwnEvent(std::string_view event, std::string_view param);
    bool SyncEvents() const { return onEventSync_.Get(); }

    DeliveryLock frameLock_;    // the object's step, for one frame at a time

private:
    HRESULT RouteOutputFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame);
    HRESULT PauseFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame);
    void OutputFormat(Z_AV_PROPS* format) final;

    std::atomic<bool> stopping_{true};
    std::atomic<int32_t> internalReceiver_{0};
    std::atomic<eRunState> runState_{eRS_Running};
    std::atomic<int64_t> pauseTime_{0};    // what is left of a timed pause, in 100 ns

    DeliveryLock outputLock_;
    CActiveAVConverter converter_;
    std::unique_ptr<OutputStatsState> stats_;

    Bound<bool> onEventSync_;
};

}    // namespace nolvaret
