/*
 * Keeps a compressed packet and its stream's codec data in memory of its own. The records it gives
 * out point into that memory, which is never resized, so they hold only as long as the packet
 * lives.
 */
#include "family/frames/Packet.h"

#include <cstring>

namespace nolvaret {

constexpr size_t kPadding = 64;    // zeros behind the data: decoders read on

// Size 0 still gives 64 bytes, and the address isn't read.
Packet::Bytes Packet::Copy(int64_t address, int32_t size) {
    Bytes bytes(size_t(size) + kPadding);
    if (size > 0) std::memcpy(bytes.data(), reinterpret_cast<const void*>(address), size_t(size));
    return bytes;
}

Packet::Packet(const Z_STREAM_INFO& stream, const Z_PACKET_INFO& packet)
    : codecData_(Copy(stream.lpCodecData, stream.cbCodecData)),
      data_(Copy(packet.lpPacketData, packet.cbPacketData)),
      codecName_(stream.bsCodecNameOrTag),
      stream_(stream),
      packet_(packet) {
    // The copied record still has the caller's address. Empty data gets 0, not the address of the
    // padding.
    stream_.lpCodecData = stream.cbCodecData ? reinterpret_cast<int64_t>(codecData_.data()) : 0;
    packet_.lpPacketData = packet.cbPacketData ? reinterpret_cast<int64_t>(data_.data()) : 0;
}

HRESULT Packet::PacketInfoGet(Z_PACKET_INFO* info) {
    if (!info) return E_POINTER;
    *info = packet_;
    return S_OK;
}

HRESULT Packet::PacketTimeGet(Z_TIME* time) {
    if (!time) return E_POINTER;
    *time = {};
    time->rtStartTime = packet_.rtPresentationTime;
    time->rtEndTime = packet_.rtPresentationTime + packet_.rtDuration;
    time->tcFrame.eTCFlags = eZTCF_Invalid;
    return S_OK;
}

HRESULT Packet::PacketStreamInfoGet(Z_STREAM_INFO* info) {
    if (!info) return E_POINTER;
    *info = stream_;
    // The name in the kept record is still the constructor caller's string, so each answer
    // replaces it.
    info->bsCodecNameOrTag = BStr(codecName_).Detach();    // the caller's
    return S_OK;
}

}    // namespace nolvaret
