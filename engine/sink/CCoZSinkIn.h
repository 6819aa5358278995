// An input of the sink: the one for pictures, or one of those for sound.
#pragma once
#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "platform/filters/BasePin.h"
#include "sink/SampleFrames.h"
#include "sink/SampleTiming.h"
#include "sink/SinkPinFormat.h"

namespace nolvaret {

class CCoZSink;

// Samples come on the streaming thread of the pin upstream, which goes on into the sink's receiver and may stay there.
class CCoZSinkIn final : public PinObject<CCoZSinkIn, InputPin, IQualityControl> {
public:
    using Exposes = Interfaces<IPin, IMemInputPin, IQualityControl>;

    CCoZSinkIn(CCoZSink& sink, int audioNumber);    // "Audio 1" and so on; 0: "Video"

    HRESULT Notify(IBaseFilter*, int64_t) override { return E_NOTIMPL; }
    HRESULT SetSink(IQualityControl*) override { return S_OK; }    // the sink never reports on quality

    const char16_t* Channel() const { return channel_.c_str(); }    // its name, for the receiver
    SinkPinFormat Format() const;                                   // all 0 while the pin is free
    uint64_t Flushes() const { return flushes_; }                   // how many have begun
    void Restart() { isRestarted_ = true; }                         // the sink starts: delayed sound is dropped

private:
    bool Accepts(const AM_MEDIA_TYPE& type) override;
    HRESULT OnConnected() override;
    void OnDisconnecting() override;
    HRESULT OnTypeChanged(const AM_MEDIA_TYPE& type) override;
    ComPtr<IMemAllocator> CreateAllocator() override;
    HRESULT OnAllocator(IMemAllocator* allocator) override;
    HRESULT OnNewSegment(const Segment&) override;
    HRESULT OnBeginFlush() override;
    HRESULT OnEndFlush() override;
    HRESULT OnEndOfStream() override;
    HRESULT OnSample(IMediaSample* sample) override;

    std::optional<SinkPinFormat> ReadType(const AM_MEDIA_TYPE& type) const;
    SampleTimes ReadTimes(IMediaSample& sample, const SinkPinFormat& format) const;

    // A sample on its way to the receiver
    struct Incoming {
        SinkPinFormat format;
        SampleData bytes;
        ComPtr<IZFFrame_I> holder;    // of the bytes, when the sample is a FrameSample
        SampleTimes times;
        Z_TIME time{};
        ComPtr<IZFFrame_I> frame;
        bool isPacked = false;    // the sink's packer has taken it
    };
    HRESULT TakePicture(Incoming& in) REQUIRES(receiveLock_);
    HRESULT TakeSound(Incoming& in) REQUIRES(receiveLock_);
    HRESULT HandOver(const Incoming& in, uint64_t flushes);

    CCoZSink& sink_;
    const bool isVideo_;
    const std::u16string channel_;
    SinkPinFormat format_ GUARDED_BY(pinLock_);
    std::atomic<SegmentFlag> segmentFlag_{SegmentFlag::New};
    std::atomic<uint64_t> flushes_{0};
    std::atomic<bool> isRestarted_{false};

    // One sample at a time. Held while the receiver is called, so no stop, flush or disconnection takes it.
    Lock receiveLock_;    // > every other lock of the sink
    AudioDelayLine delay_ GUARDED_BY(receiveLock_);
    std::vector<int16_t> widened_ GUARDED_BY(receiveLock_);    // the sample at hand, when it has 8 bits
    int64_t sampleCount_ GUARDED_BY(receiveLock_) = 0;
};

}    // namespace nolvaret
