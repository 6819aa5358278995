// The engine's queue of sound: takes any format, holds its own, gives any width and layout.
#pragma once
#include <nolvaret/Records.h>
#include <nolvaret/Results.h>

#include <optional>
#include <vector>

#include "audio/Resampler.h"
#include "audio/ZChannelsBuffer.h"

namespace nolvaret {

// What goes in is converted to the buffer's format, the sample rate too; what comes out may have another width or other
// channels, at the buffer's rate. Reading doesn't consume: Remove does. Counts are samples per channel.
//
// Without a format it takes that of the first sound it gets. A format with a negative number of channels disables it:
// every put then answers AUDIO_E_DISABLED. One thread at a time: its owner holds a lock of its own.
class ZAudioBuffer2 {
public:
    const Z_AUD_PROPS& Format() const { return format_; }
    bool IsReady() const;
    bool IsDisabled() const { return format_.nChannels < 0; }

    // Converts what is held; fields that are 0 stay. A new width between 20, 24, 32 and -32 bits is ignored while sound
    // is held, since planes are the same for all of them. Returns the samples held afterwards, or a failure below 0.
    int64_t SetFormat(const Z_AUD_PROPS* format);
    void SetFloatWidth(int32_t bits);    // sets such a width all the same, for reads in the buffer's format

    // Takes a format without converting. With too little sound, or planes of another number or width, the buffer then
    // holds exactly `samples` of silence.
    HRESULT Prepare(const Z_AUD_PROPS* format, int32_t samples);

    // Appends. Without data: silence. `adopt`: an empty buffer takes the source's format. `mixDown`: surplus channels
    // are folded into the others instead of dropped, see ZChannelsBuffer::MixDown.
    HRESULT PutInterleaved(const Z_AUD_PROPS* source, const void* data, int64_t bytes, bool adopt, bool mixDown,
                           const ChannelSides& sides = {});
    // The stream ends here: adds what a change of the sample rate still holds back. The next sound begins anew.
    void EndStream();
    void DropStream() { resampler_.Reset(); }                        // the same without that sound
    int32_t Delay() const { return int32_t(resampler_.Delay()); }    // samples that it holds back while the stream runs
    double Waiting() const { return resampler_.Waiting(); }          // the same exactly, as of now
    // The planes must have the buffer's width already (E_NOTIMPL).
    HRESULT PutPlanar(const Z_AUD_PROPS* source, const void* const* planes, size_t bytesPerPlane, bool adopt,
                      bool mixDown);

    // Writes `count` samples (negative: all); what isn't held is silence, unless nothing is held at all: then nothing
    // is written. Returns the samples that were there, -1 for a request with another rate. With a stride each channel
    // begins at a multiple of it, else they are interleaved. `channels` from `first` on are folded into the request's.
    int32_t ReadSamples(const Z_AUD_PROPS* request, void* output, int32_t count = -1, int first = 0, int channels = 0,
                        size_t stride = 0);
    // The same into a block of the buffer's own, which the next call overwrites.
    int32_t ReadToScratch(const Z_AUD_PROPS* request, void** data, int32_t count = -1, int first = 0, int channels = 0,
                          size_t stride = 0);
    int64_t GetBytesFor(const Z_AUD_PROPS* request, int32_t samples) const;    // interleaved; below 1: all held

    // From the front; negative: all. Returns what was removed.
    int32_t Remove(int32_t samples, int32_t* left = nullptr);

    void Reset(bool clearFormat);              // empty, memory kept
    void ResetAndRelease(bool clearFormat);    // and memory given back

    int32_t GetLengthSamples() const;
    int64_t GetDuration(int32_t samples = 0) const;    // 100 ns; below 1: of all held
    double GetDurationExact(int32_t samples = 0) const;

    // Marks are places where the sound after a break begins; they move with the sound.
    int32_t SetBreakMark(bool clear);    // at the end; `clear` forgets the others. Returns the first one
    int32_t GetFirstMark() const;        // -1: none
    bool PassFirstMark();                // drops it with the sound before it; false: no other follows, and all stays

    ZChannelsBuffer& Channels() { return channels_; }
    size_t SampleBytes() const;                                // in a plane
    uint8_t* GetChannelPtrAt(int channel, int32_t samples);    // silence for a channel that isn't there

private:
    SampleType Type() const { return PlaneType(format_); }
    HRESULT Accept(const Z_AUD_PROPS* source, bool adopt);
    void UseRate(int32_t sourceRate);
    void AppendIncoming(int32_t sourceRate, bool mixDown, const ChannelSides& sides = {});
    void ConvertWidth(const Z_AUD_PROPS& wanted);
    void ConvertRate(const Z_AUD_PROPS& wanted);

    Z_AUD_PROPS format_{};
    ZChannelsBuffer channels_;
    ZChannelsBuffer incoming_;    // sound on its way to another rate or fewer channels
    Resampler resampler_;
    std::vector<uint8_t> scratch_;
    std::vector<int32_t> marks_;
};

// The same with the time of its first sample.
class ZAudioBufferTime : public ZAudioBuffer2 {
public:
    std::optional<double> startTime;    // 100 ns

    int32_t Remove(int32_t samples, int32_t* left = nullptr);    // moves the time along
};

}    // namespace nolvaret
