// The media types that the sink's pins can take, and what a pin keeps of its own.
#pragma once
#include <nolvaret/Records.h>

#include <optional>

#include "platform/com/MediaType.h"

namespace nolvaret {

struct SinkPinFormat {
    // Uncompressed pictures in a packed pixel format of the engine's, or MJPEG; empty for any other type.
    static std::optional<SinkPinFormat> FromVideoType(const AM_MEDIA_TYPE& type);
    // Integer PCM that frames can carry; empty for any other type.
    static std::optional<SinkPinFormat> FromAudioType(const AM_MEDIA_TYPE& type);

    Z_AV_PROPS Props() const;
    int32_t InputBlockAlign() const;    // bytes for all channels of one moment, as they come; 0 for pictures

    Z_VID_PROPS video{};    // the row size is that of the samples
    Z_AUD_PROPS audio{};
    bool isMjpeg = false;
    bool isEightBit = false;    // the samples are; `audio` tells the 16 bits that they get in frames
};

// Whether two four-character codes differ only in the case of their letters.
constexpr bool IsSameFourCC(uint32_t a, uint32_t b) { return (a | 0x20202020) == (b | 0x20202020); }

}    // namespace nolvaret
