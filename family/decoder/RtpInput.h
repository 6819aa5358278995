// The transport stream in the packets of an RTP sender.
#pragma once
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "family/decoder/FFmpeg.h"

namespace nolvaret {

// Puts packets that have overtaken each other in order again. FFmpeg would also take those of a sender that has begun
// anew, and counts from a lower number, for packets that come too late.
class RtpOrder {
public:
    using Bytes = std::vector<uint8_t>;
    using Clock = std::chrono::steady_clock;

    void Put(uint32_t sender, uint16_t number, Bytes payload, Clock::time_point now);
    std::optional<Bytes> Take();    // the next one, unless an earlier one may still come
    std::optional<uint32_t> Sender() const { return sender_; }

private:
    struct Packet {
        Bytes payload;
        Clock::time_point cameAt;
    };
    std::map<int64_t, Packet> waiting_;    // by their places in the stream
    std::optional<uint32_t> sender_;
    uint16_t newestNumber_ = 0;
    int64_t newest_ = 0, next_ = 1;    // places
    Clock::time_point now_{};
};

class RtpInput {
public:
    // Waits for the first packet. Null with an `error` of 0: that has something else in it.
    static std::unique_ptr<RtpInput> Open(const std::string& url, const AVIOInterruptCB& cancelled,
                                          const AVDictionary* options, int* error);
    ~RtpInput();
    RtpInput(const RtpInput&) = delete;
    RtpInput& operator=(const RtpInput&) = delete;

    AVIOContext* Context() { return context_; }

private:
    explicit RtpInput(AVIOContext* connection);
    static int ReadBytes(void* self, uint8_t* buffer, int size);
    int AwaitPacket();
    int Take(std::span<const uint8_t> datagram);

    AVIOContext *connection_, *context_ = nullptr;
    RtpOrder order_;
    bool hasEnded_ = false;      // FFmpeg asks again
    RtpOrder::Bytes payload_;    // that is being read
    size_t read_ = 0;
};

}    // namespace nolvaret
