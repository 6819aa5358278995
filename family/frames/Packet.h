// One compressed packet with what a decoder has to know of its stream.
#pragma once
#include <nolvaret/BStr.h>
#include <nolvaret/Frames.h>

#include <vector>

#include "family/frames/Pool.h"
#include "platform/com/Object.h"

namespace nolvaret {

class Packet final : public ComObject<Packet, IZFPacket> {
public:
    using Exposes = Interfaces<IZFPacket>;

    // Copies what the records point to. Sizes are those of real memory.
    Packet(const Z_STREAM_INFO& stream, const Z_PACKET_INFO& packet);
    ~Packet() = default;

    HRESULT PacketInfoGet(Z_PACKET_INFO* info) override;
    HRESULT PacketTimeGet(Z_TIME* time) override;
    HRESULT PacketStreamInfoGet(Z_STREAM_INFO* info) override;

private:
    using Bytes = std::vector<uint8_t, PoolAllocator<uint8_t>>;
    static Bytes Copy(int64_t address, int32_t size);

    const Bytes codecData_, data_;
    const BStr codecName_;
    Z_STREAM_INFO stream_;
    Z_PACKET_INFO packet_;
    ModuleLock module_;
};

}    // namespace nolvaret
