/*
 * Receives the datagrams of an RTP sender and hands the transport stream in them to FFmpeg as
 * plain bytes. Opening connects and waits for the first packet; from then on FFmpeg pulls through
 * the callback of the context made here. The callback uses up one payload and then awaits the
 * next, for which datagrams are read and put in order until one can be taken. What opening
 * received is kept, so it is the first that FFmpeg reads. A goodbye from the current sender ends
 * the stream, once nothing more can be taken.
 */
#include "family/decoder/RtpInput.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <new>
#include <utility>

extern "C" {
#include <libavutil/intreadwrite.h>
}

namespace nolvaret {
namespace {

constexpr std::chrono::milliseconds kLongestDetour{100};
constexpr int kMostOvertaken = 500;
constexpr int kLargestDatagram = 65536;    // that FFmpeg gives
constexpr int kPayloadBuffer = 32 * 1024;
constexpr size_t kRtpHeadBytes = 12;
constexpr int kTransportStream = 33, kGoodbye = 203;    // what the packets carry

bool IsControl(std::span<const uint8_t> packet) { return packet[1] >= 192 && packet[1] <= 223; }

// Reports are sent together, and a goodbye is the last of them.
bool SaysGoodbye(std::span<const uint8_t> packets, std::optional<uint32_t> sender) {
    while (packets.size() >= 8) {
        if (packets[1] == kGoodbye && AV_RB32(&packets[4]) == sender) return true;
        // The length field counts words of 4 bytes, less one: 6 stands for 28 bytes. A length that
        // points past the datagram leaves nothing, which ends the loop.
        packets = packets.subspan(std::min(packets.size(), (AV_RB16(&packets[2]) + size_t{1}) * 4));
    }
    return false;
}

// Empty: the packet is damaged.
std::span<const uint8_t> PayloadOf(std::span<const uint8_t> packet) {
    const bool isExtended = packet[0] & 0x10, isPadded = packet[0] & 0x20;
    // Each contributing source adds 4 bytes: with two of them the head has 20, and an extension of
    // one word makes it 28.
    size_t head = kRtpHeadBytes + (packet[0] & 0xF) * 4;
    if (isExtended && head + 4 <= packet.size()) head += 4 + AV_RB16(&packet[head + 2]) * 4;
    // The last byte tells how much padding there is, itself included. Without the limit a count
    // above the packet's size would wrap around.
    const size_t end = packet.size() - std::min<size_t>(packet.size(), isPadded ? packet.back() : 0);
    return head < end ? packet.subspan(head, end - head) : std::span<const uint8_t>();
}

// FFmpeg doesn't tell why it can't receive RTP. A plain connection tells that another one has the port.
bool IsPortTaken(const std::string& url, const AVIOInterruptCB& cancelled) {
    AVIOContext* port = nullptr;
    const int error = avio_open2(&port, ("udp" + url.substr(3)).c_str(), AVIO_FLAG_READ, &cancelled, nullptr);
    avio_closep(&port);
    return error == AVERROR(EADDRINUSE);
}

}    // namespace

// ---- Their order ----

void RtpOrder::Put(uint32_t sender, uint16_t number, Bytes payload, Clock::time_point now) {
    now_ = now;
    // The cast carries over the wrap of 16 bits: number 2 after 65535 is 3 ahead, not 65533
    // behind.
    const int ahead = static_cast<int16_t>(number - newestNumber_);
    // Another sender, or a jump of 500 or more, is placed right behind the newest, so places keep
    // growing while numbers begin anew. So is the first packet: without a sender yet it gets place
    // 1, where `next_` begins.
    const bool goesOn = sender == sender_ && std::abs(ahead) < kMostOvertaken;
    const int64_t place = newest_ + (goesOn ? ahead : 1);
    if (place < next_) return;    // too late, or here already
    if (place > newest_) {
        newest_ = place;
        newestNumber_ = number;
    }
    sender_ = sender;
    waiting_.emplace(place, Packet{std::move(payload), now});
}

std::optional<RtpOrder::Bytes> RtpOrder::Take() {
    if (waiting_.empty()) return std::nullopt;
    const auto first = waiting_.begin();
    // The time is that of the latest Put, so it passes only as packets arrive. If 5 is missing and
    // 6 came at 0 ms, 6 is held until a packet comes at 100 ms or later; then 5 is given up, and
    // dropped should it still come.
    if (first->first != next_ && now_ - first->second.cameAt < kLongestDetour) return std::nullopt;
    next_ = first->first + 1;
    return std::move(waiting_.extract(first).mapped().payload);
}

// ---- The connection ----

std::unique_ptr<RtpInput> RtpInput::Open(const std::string& url, const AVIOInterruptCB& cancelled,
                                         const AVDictionary* options, int* error) {
    AVDictionary* taken = nullptr;    // FFmpeg takes away those that it knows
    av_dict_copy(&taken, options, 0);
    AVIOContext* connection = nullptr;
    *error = avio_open2(&connection, url.c_str(), AVIO_FLAG_READ, &cancelled, &taken);
    av_dict_free(&taken);
    if (*error == AVERROR(EIO) && IsPortTaken(url, cancelled)) *error = AVERROR(EADDRINUSE);
    if (*error < 0) return nullptr;
    std::unique_ptr<RtpInput> input(new RtpInput(connection));
    *error = input->AwaitPacket();
    // On success `error` is 1 rather than 0.
    return *error > 0 ? std::move(input) : nullptr;
}

RtpInput::RtpInput(AVIOContext* connection) : connection_(connection) {
    auto* buffer = static_cast<uint8_t*>(av_malloc(kPayloadBuffer));
    if (buffer) context_ = avio_alloc_context(buffer, kPayloadBuffer, 0, this, ReadBytes, nullptr, nullptr);
    if (context_) return;
    av_free(buffer);
    // No destructor runs after a constructor that throws, so the connection has to be closed here.
    avio_closep(&connection_);
    throw std::bad_alloc();
}

RtpInput::~RtpInput() {
    av_freep(&context_->buffer);    // FFmpeg may have replaced the one that we gave
    avio_context_free(&context_);
    avio_closep(&connection_);
}

int RtpInput::ReadBytes(void* self, uint8_t* buffer, int size) {
    auto& input = *static_cast<RtpInput*>(self);
    if (input.read_ == input.payload_.size())
        if (const int got = input.AwaitPacket(); got <= 0) return got == 0 ? AVERROR_INVALIDDATA : got;
    const size_t count = std::min<size_t>(size, input.payload_.size() - input.read_);
    std::copy_n(&input.payload_[input.read_], count, buffer);
    input.read_ += count;
    return static_cast<int>(count);
}

// Below 0: an error. 0: the sender sends something else than a transport stream.
int RtpInput::AwaitPacket() {
    std::array<uint8_t, kLargestDatagram> datagram;
    std::optional<RtpOrder::Bytes> next;
    while (!(next = order_.Take())) {
        if (hasEnded_) return AVERROR_EOF;
        const int got = avio_read_partial(connection_, datagram.data(), datagram.size());
        if (got <= 0) return got == 0 ? AVERROR_EOF : got;
        if (const int taken = Take({datagram.data(), size_t(got)}); taken <= 0) return taken;
    }
    payload_ = std::move(*next);
    read_ = 0;
    return 1;
}

int RtpInput::Take(std::span<const uint8_t> datagram) {
    if (datagram.size() < 8) return 1;
    if (IsControl(datagram)) {
        hasEnded_ = SaysGoodbye(datagram, order_.Sender());
        return 1;
    }
    if (datagram.size() < kRtpHeadBytes) return 1;
    if ((datagram[1] & 0x7F) != kTransportStream) return 0;
    const std::span<const uint8_t> payload = PayloadOf(datagram);
    // A packet without a usable payload isn't put in order, so its number stays a gap that those
    // behind it wait out.
    if (!payload.empty())
        order_.Put(AV_RB32(&datagram[8]), AV_RB16(&datagram[2]), {payload.begin(), payload.end()},
                   RtpOrder::Clock::now());
    return 1;
}

}    // namespace nolvaret
