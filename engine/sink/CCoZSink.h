// The filter at the end of every graph: it turns samples into frames and hands them to one receiver, with the name of
// the pin as the channel.
#pragma once
#include <condition_variable>
#include <deque>
#include <string>
#include <utility>
#include <vector>

#include "framework/IZPropsImpl.h"
#include "packer/PackerInterfaces.h"
#include "sink/CCoZSinkIn.h"
#include "sink/SinkInterface.h"
#include "sink/SinkSeeking.h"
#include "sink/ZFPacker2.h"

Z_INTERFACE(IZSinkFormats_I, "6C1D7F52-3B0E-4A87-9D64-E2A95C07B813")
struct IZSinkFormats_I : IUnknown {
    // Of the connected pins, by name; sound only unless "audio.disabled".
    virtual std::vector<std::pair<std::string, Z_AV_PROPS>> SinkFormats_I() = 0;
};

namespace nolvaret {

// Any thread may call. The receiver is called with no lock held but the receive lock of a pin, so it may stop the sink,
// flush it or replace itself. In pause each pin delivers one frame and then blocks its streaming thread.
class CCoZSink final
    : public ComObject<CCoZSink, BaseFilter, IAMFilterMiscFlags, SinkSeeking, IZSinkDS, IZPropsImpl, IZSinkFormats_I> {
public:
    using Exposes = Interfaces<IBaseFilter, IPersist, IMediaFilter, IAMFilterMiscFlags, IMediaSeeking, IZSinkDS,
                               IZFProps, IZProps, IZSinkFormats_I>;

    CCoZSink();
    // Lays the user's stored settings over the defaults.
    void InitObject();

    uint32_t GetMiscFlags() override { return AM_FILTER_MISC_FLAGS_IS_RENDERER; }
    // Holds both. A receiver that is replaced gets a flush and an end. Without one, frames are dropped.
    HRESULT ReceiverSet(IUnknown* receiver, IUnknown* sender, int32_t allowProxy) override;
    std::vector<std::pair<std::string, Z_AV_PROPS>> SinkFormats_I() override;

private:
    friend class CCoZSinkIn;

    struct Outlet {
        ComPtr<IZReceiver_I> receiver;
        ComPtr<IUnknown> sender;
        explicit operator bool() const { return static_cast<bool>(receiver); }
    };

    void FinalRelease() override { packer_.Close(); }
    GUID ClassId() const override;
    IPin* PinAt(size_t index) override;
    HRESULT OnStateChanged(FILTER_STATE from, FILTER_STATE to) override;
    void OnLeftGraph() override { mjpeg_.Close(); }
    Upstream UpstreamPins() override;
    bool SeeksAudio() override { return options_.seekAudio.Get(); }

    void OnStart();
    void OnStop();
    void ResolveLiveInput();
    void SendFormats();
    void SinkPackerFrameCallback(IZFFrame* frame);

    // ---- For the pins ----
    Outlet GetOutlet();
    int64_t StreamTime() const;    // 0 without a clock
    bool CorrectsFrameRate() const { return options_.correctFps.Get() && HasVideo(); }
    bool HasVideo() const { return pins_.front().IsConnected(); }
    bool HasSound() const { return pins_[1].IsConnected(); }
    const CCoZSinkIn* FirstSoundPin() const;    // that is connected
    bool AgreesWithOtherSound(const CCoZSinkIn& pin, const SinkPinFormat& format) const;
    void AddSparePin();
    void RemoveSparePin();
    // Until the pause ends (true), or the pin has begun another flush than its number `flushes`. False without a pause.
    bool WaitWhilePaused(const CCoZSinkIn& pin, uint64_t flushes);
    void WakePausedPins();

    SinkOptions options_{Tree()};
    SampleTiming timing_{options_};
    MjpegDecoder mjpeg_;
    std::deque<CCoZSinkIn> pins_;    // "Video", then all that there can be for sound; never changes

    Lock lock_;    // > the pins' locks
    std::condition_variable_any unpaused_;
    size_t listed_ GUARDED_BY(lock_) = 2;    // of the pins: there is always a free one for more sound
    Outlet outlet_ GUARDED_BY(lock_);
    ZFPacker2 packer_;
};

}    // namespace nolvaret
