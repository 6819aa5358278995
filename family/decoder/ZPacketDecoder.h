// Decodes single MJPEG packets into frames, for a sink whose source sends them compressed.
#pragma once
#include <nolvaret/Frames.h>

#include "family/decoder/FrameBuilder.h"
#include "framework/IZPropsImpl.h"
#include "platform/com/Object.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Any thread may call; it decodes on the caller's. Options are kept without effect: pictures are always in video range.
class ZPacketDecoder final : public ComObject<ZPacketDecoder, IZPacketDecoder, IZPropsImpl> {
public:
    using Exposes = Interfaces<IZPacketDecoder, IZFProps, IZProps>;

    // A frame with the packet's times. Broken data: S_FALSE and no frame; another codec: E_INVALIDARG.
    HRESULT PacketDecode(IZFPacket* packet, int32_t maxWait, int32_t reserved, IZFFrame** frame,
                         const char16_t* hints) override;
    HRESULT DecoderClose() override;

private:
    HRESULT Decode(const Z_PACKET_INFO& packet, PicturePtr* picture) REQUIRES(lock_);

    Lock lock_;
    CodecPtr codec_ GUARDED_BY(lock_);
    FrameBuilder builder_ GUARDED_BY(lock_){eZFCC_Default};
};

}    // namespace nolvaret
