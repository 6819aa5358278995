/*
 * Turns the samples that arrive at a pin into frames and delivers them. OnSample reads bytes and
 * times, lets the shared timing place them, has TakePicture or TakeSound build the frame, and
 * HandOver passes it on and then blocks while the sink is paused. The receive lock is held all
 * that way, so the flush handlers here don't take it; they end the wait through the flush count.
 * The format is set on connection and on a type change, and a sample works on a copy. A segment
 * mark travels with the sample's times and is given back when the receiver declines the frame.
 */
#include "sink/CCoZSinkIn.h"

#include <nolvaret/Text.h>

#include <algorithm>

#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "platform/filters/FrameSample.h"
#include "platform/filters/MemoryAllocator.h"
#include "sink/CCoZSink.h"

namespace nolvaret {
namespace {

constexpr int64_t kFarthestTime = int64_t{1} << 60;    // sums of times must not overflow
constexpr int32_t kLiveBufferMs = 20;                  // of sound from a source that can't seek

int64_t Limited(int64_t time) { return std::clamp(time, -kFarthestTime, kFarthestTime); }

// A picture that tells no length is as long as its buffer.
SampleData BytesOf(IMediaSample& sample, bool isPicture) {
    uint8_t* data = nullptr;
    if (FAILED(sample.GetPointer(&data)) || !data) return {};
    const int32_t size = std::max(sample.GetSize(), 0), length = sample.GetActualDataLength();
    return {data, static_cast<size_t>(isPicture && length == 0 ? size : std::clamp(length, 0, size))};
}

// For a type that tells no believable rate.
double RateFromDuration(int64_t duration) {
    // Times are in 100 ns, so the fallback is about 29.97 frames a second. A picture without
    // usable times lasts 1 unit, see ReadTimes, and ends up here.
    if (duration < kMillisecond || duration > 10 * kSecond) duration = 333'667;
    return kSecond / SnapFrameDuration(&duration);
}

}    // namespace

CCoZSinkIn::CCoZSinkIn(CCoZSink& sink, int audioNumber)
    : PinObject(sink, audioNumber == 0 ? "Video" : "Audio " + std::to_string(audioNumber)),
      sink_(sink),
      isVideo_(audioNumber == 0),
      channel_(ToUtf16(Name())) {}

// ---- Connection ----

SinkPinFormat CCoZSinkIn::Format() const {
    Hold hold(pinLock_);
    return format_;
}

std::optional<SinkPinFormat> CCoZSinkIn::ReadType(const AM_MEDIA_TYPE& type) const {
    return isVideo_ ? SinkPinFormat::FromVideoType(type) : SinkPinFormat::FromAudioType(type);
}

bool CCoZSinkIn::Accepts(const AM_MEDIA_TYPE& type) {
    const std::optional<SinkPinFormat> format = ReadType(type);
    if (!format) return false;
    if (!isVideo_) return sink_.AgreesWithOtherSound(*this, *format);
    const auto wanted = static_cast<uint32_t>(sink_.options_.inputFourCC.Get());
    if (wanted != 0 && !IsSameFourCC(wanted, type.subtype.Data1)) return false;
    // An MJPEG type is refused already at this point when it can't be decoded, so the source may
    // offer another.
    return !format->isMjpeg || (sink_.options_.acceptMjpg.Get() && sink_.mjpeg_.IsAvailable());
}

HRESULT CCoZSinkIn::OnTypeChanged(const AM_MEDIA_TYPE& type) {
    const std::optional<SinkPinFormat> format = ReadType(type);
    if (!format) return VFW_E_TYPE_NOT_ACCEPTED;
    Hold hold(pinLock_);
    format_ = *format;
    return S_OK;
}

HRESULT CCoZSinkIn::OnConnected() {
    if (HRESULT hr = OnTypeChanged(ConnectionType()); FAILED(hr)) return hr;
    if (!isVideo_) sink_.AddSparePin();
    return S_OK;
}

void CCoZSinkIn::OnDisconnecting() {
    // The sink's lock comes before the pins' own, so this call stays ahead of the hold.
    if (!isVideo_) sink_.RemoveSparePin();
    Hold hold(pinLock_);
    format_ = {};
}

ComPtr<IMemAllocator> CCoZSinkIn::CreateAllocator() { return CreateMemoryAllocator(); }

// Live sound comes in many small buffers, since each one is delay.
HRESULT CCoZSinkIn::OnAllocator(IMemAllocator* allocator) {
    ALLOCATOR_PROPERTIES properties{};
    allocator->GetProperties(&properties);    // without any, setting them fails below
    if (!isVideo_) {
        int32_t milliseconds = sink_.options_.audioMaxDurationMs.Get();
        const ComPtr<IMediaSeeking> seeking = Peer().As<IMediaSeeking>();
        // Sound that can't be sought counts as live unless the options set a length.
        if (milliseconds == 0 && (!seeking || seeking->IsFormatSupported(&TIME_FORMAT_MEDIA_TIME) != S_OK))
            milliseconds = kLiveBufferMs;
        const SinkPinFormat format = Format();
        const int64_t most =
            AudioTimeToSamplesExact(milliseconds * kMillisecond, &format.audio, true) * format.InputBlockAlign();
        const bool isTooLarge = properties.cbBuffer > std::max<int64_t>(most, 10'240);
        // At 48 kHz, 16 bits and stereo, 20 ms are 960 samples or 3840 bytes. An offer of
        // 192000-byte buffers is cut to that and asks for at least 32 of them; four of 8000 bytes
        // stay, being under 10240. Seekable sound with no length set has most at 0 and is left
        // alone.
        if (most <= 0 || (!isTooLarge && properties.cBuffers >= 4)) return S_OK;
        properties.cbBuffer = static_cast<int32_t>(std::min<int64_t>(most, properties.cbBuffer));
        properties.cBuffers = std::max(properties.cBuffers, milliseconds <= 50 ? 32 : 8);
    }
    ALLOCATOR_PROPERTIES actual;
    const HRESULT hr = allocator->SetProperties(&properties, &actual);
    return FAILED(hr) ? hr : S_OK;
}

// ---- Segments, flushes and the end ----

HRESULT CCoZSinkIn::OnNewSegment(const Segment&) {
    segmentFlag_ = SegmentFlag::New;
    return S_OK;
}

HRESULT CCoZSinkIn::OnBeginFlush() {
    // The count rises before the wake-up, or the waiting pin would find it unchanged and sleep on.
    ++flushes_;
    sink_.WakePausedPins();
    if (const CCoZSink::Outlet outlet = sink_.GetOutlet())
        outlet.receiver->ReceiverPutFlush_I(Channel(), outlet.sender.Get(), 1);
    return S_OK;
}

HRESULT CCoZSinkIn::OnEndFlush() {
    if (const CCoZSink::Outlet outlet = sink_.GetOutlet())
        outlet.receiver->ReceiverPutFlush_I(Channel(), outlet.sender.Get(), 0);
    return S_OK;
}

HRESULT CCoZSinkIn::OnEndOfStream() {
    const CCoZSink::Outlet outlet = sink_.GetOutlet();
    // Completion is reported only when the receiver answers S_OK, so without a receiver this call
    // reports none.
    if (outlet && outlet.receiver->ReceiverPutEOS_I(Channel(), outlet.sender.Get(), 0) == S_OK) sink_.NotifyComplete();
    return S_OK;
}

// ---- Samples ----

SampleTimes CCoZSinkIn::ReadTimes(IMediaSample& sample, const SinkPinFormat& format) const {
    SampleTimes times;
    sample.GetTime(&times.start, &times.stop);    // none: 0
    times.start = Limited(times.start);
    times.stop = Limited(times.stop);
    if (times.stop <= times.start) {
        // For sound the length follows from the bytes: 3840 at 4 bytes a block and 48 kHz are 960
        // samples, or 200,000 units. Pictures get 1.
        const int64_t samples = isVideo_ ? 0 : sample.GetActualDataLength() / std::max(format.InputBlockAlign(), 1);
        times.stop = times.start + std::max<int64_t>(1, AudioSamplesToTimeExact(samples, &format.audio, false));
    }
    times.segmentStart = Limited(CurrentSegment().start);
    times.flag = segmentFlag_;
    times.now = sink_.StreamTime();
    return times;
}

HRESULT CCoZSinkIn::OnSample(IMediaSample* sample) {
    Hold hold(receiveLock_);
    // Read before anything else, so that a flush during this sample ends its wait in HandOver.
    const uint64_t flushes = flushes_;
    Incoming in;
    in.format = Format();
    in.bytes = BytesOf(*sample, isVideo_);
    if ((!isVideo_ && in.bytes.empty()) || IsFlushing()) return S_FALSE;
    if (const auto framed = QueryFor<IZFrameSample_I>(sample)) in.holder = QueryFor<IZFFrame_I>(framed->Frame_I());
    in.times = ReadTimes(*sample, in.format);
    const std::optional<Z_TIME> time = sink_.timing_.FrameTime(in.times);
    if (!time) return S_OK;
    in.time = *time;
    if (HRESULT hr = isVideo_ ? TakePicture(in) : TakeSound(in); hr != S_OK) return hr;
    return in.frame || in.isPacked ? HandOver(in, flushes) : S_OK;
}

HRESULT CCoZSinkIn::TakePicture(Incoming& in) {
    if (!sink_.timing_.CorrectVideo(in.times, sink_.HasSound(), &in.time)) return S_FALSE;
    Z_VID_PROPS& format = in.format.video;
    // The rate goes into this sample's copy only; the stored format keeps its own.
    if (format.dblRate <= 0 || format.dblRate > 1000) format.dblRate = RateFromDuration(in.times.stop - in.times.start);
    if (in.format.isMjpeg) {
        in.frame = sink_.mjpeg_.Decode(format, in.bytes, in.time);
    } else {
        if (HRESULT hr = MakePictureFrame(format, in.bytes, in.holder.Get(), &in.frame); FAILED(hr)) return hr;
        in.frame->FrameTimeSet(&in.time);
    }
    in.isPacked = in.frame && sink_.CorrectsFrameRate();
    if (in.isPacked) sink_.packer_.PutVideo(in.frame.Get());    // what it refuses is one lost picture
    return S_OK;
}

HRESULT CCoZSinkIn::TakeSound(Incoming& in) {
    if (sink_.options_.audioDisabled.Get()) return S_FALSE;
    // The bytes now lie in widened_, which the receive lock keeps from being overwritten by the
    // next sample.
    if (in.format.isEightBit) in.bytes = WidenTo16Bits(in.bytes, &widened_);
    const Z_AUD_PROPS& format = in.format.audio;
    const int64_t samples = AudioPropsBytesToSamples(&format, std::ssize(in.bytes));
    if (samples == 0) return S_OK;
    in.isPacked = sink_.CorrectsFrameRate();
    if (in.isPacked) {
        // The packer has one buffer, in which two tracks would be heard in turns.
        const auto size = static_cast<int32_t>(AudioPropsSamplesToBytes(&format, samples));
        // Other tracks are dropped here but still go through HandOver, so a pause holds them too.
        if (sink_.FirstSoundPin() == this) sink_.packer_.PutAudio(format, in.bytes.data(), size);
        return S_OK;
    }
    sink_.timing_.CorrectAudio(in.times, format, samples, sink_.HasVideo(), &sampleCount_, &in.time);
    // The exchange reads and clears in one step, so a restart marked meanwhile isn't lost.
    if (isRestarted_.exchange(false)) delay_.Clear();
    if (HRESULT hr = delay_.MakeSoundFrame(format, in.bytes, sink_.options_.audioDelay.Get(), &in.frame); FAILED(hr))
        return hr;
    return in.frame->FrameTimeSet(&in.time);
}

// The mark of a new segment is used up only by a frame that is taken, and a newer mark stays.
HRESULT CCoZSinkIn::HandOver(const Incoming& in, uint64_t flushes) {
    const auto replaceFlag = [&](SegmentFlag from, SegmentFlag to) { segmentFlag_.compare_exchange_strong(from, to); };
    // Cleared before the call, so that a segment that begins during it leaves its mark standing.
    replaceFlag(in.times.flag, SegmentFlag::None);
    // Packed frames already went to the packer, so no receiver is called.
    const CCoZSink::Outlet outlet = in.isPacked ? CCoZSink::Outlet{} : sink_.GetOutlet();
    if (outlet &&
        outlet.receiver->ReceiverPutFrame_I(Channel(), outlet.sender.Get(), in.frame.Get()) == PACKER_E_NOT_NOW) {
        // Put back for the next frame, unless a new segment has set its own.
        replaceFlag(SegmentFlag::None, in.times.flag);
        return PACKER_E_NOT_NOW;
    }
    // Only an empty mark becomes Resumed, so a New set during the pause wins.
    if (sink_.WaitWhilePaused(*this, flushes)) replaceFlag(SegmentFlag::None, SegmentFlag::Resumed);
    return S_OK;
}

}    // namespace nolvaret
