// Decodes one stream while a graph runs: packets in, samples out through a pin.
#pragma once
#include <atomic>
#include <memory>

#include "family/filters/PacketSample.h"
#include "family/filters/StreamTypes.h"
#include "foundation/AutoObj.h"
#include "platform/filters/BasePin.h"

namespace nolvaret {

// The answer of a pin that is being flushed or stopped, or wants no more. That is no end of the stream; any other
// failure is.
constexpr bool IsCutShort(HRESULT hr) { return hr == S_FALSE || hr == VFW_E_WRONG_STATE; }

// For the stream's thread, apart from Stop. It serves one run: a thread that a stop has left inside a client's call
// comes back to a decoder that no other thread uses.
class StreamDecoder : protected PacketSource {
public:
    // Opens the codec, and for sound agrees on the allocator with the pin's peer.
    static HRESULT Create(const StreamDescription& stream, OutputPin& output, std::shared_ptr<StreamDecoder>* decoder);
    virtual ~StreamDecoder() = default;

    // The next packet is the first after a seek.
    void NewSegment() { isAtStart_ = true; }
    // Both return when all that they gave has gone downstream, with the answer from there.
    HRESULT Put(const StreamPacket& packet);
    HRESULT Drain();
    // Any thread. Nothing more goes out.
    void Stop();

protected:
    StreamDecoder(const StreamDescription& stream, OutputPin& output) : stream_(stream), output_(output) {}

    virtual HRESULT Open() = 0;
    virtual void Restart(const StreamPosition& position) = 0;
    // Decodes and sends until the source has nothing more. `reached`: see StreamPacket.
    virtual HRESULT SendAll(int64_t reached) = 0;

    // A sample with room for that many bytes, unless the peer wants smaller ones.
    HRESULT GetSample(int32_t size, ComPtr<IMediaSample>* sample);
    HRESULT Reserve(int32_t size);
    HRESULT Send(IMediaSample& sample, int32_t length, int64_t start, int64_t end);    // media times
    void MoveSegment(int64_t start);

    const StreamDescription& Stream() const { return stream_; }
    const StreamPosition& Position() const { return position_; }

private:
    std::shared_ptr<const MediaInfo> Info() const override { return stream_.info; }
    ReadStatus Read(int streamIndex, MediaPacket* packet, int64_t until) override;
    bool IsInterrupted() const override { return false; }    // one packet is soon done

    const StreamDescription stream_;
    OutputPin& output_;
    CAutoObj<IMemAllocator> allocator_;
    int32_t reserved_ = 0;    // bytes in a sample
    std::atomic<bool> isStopped_{false};

    StreamPosition position_;
    MediaPacket next_;
    int64_t reached_ = kNoTime;
    bool isAtStart_ = true, hasEnded_ = false;
};

}    // namespace nolvaret
