// What a frame holds, read at once, and new frames for pictures.
#pragma once
#include <nolvaret/ComPtr.h>

#include "formats/ChannelSides.h"
#include "foundation/FrameInterfaces.h"

namespace nolvaret {

// The addresses are valid while the caller holds the frame.
struct FrameContent {
    Z_TIME time{};
    Z_AV_PROPS props{};
    int32_t audioBytes = 0, videoBytes = 0;
    uint8_t *audio = nullptr, *video = nullptr;
    ChannelSides sides;

    HRESULT Read(IZFFrame_I* frame) {
        const HRESULT hr = frame->FrameAllGet_I(&time, &props, &audioBytes, &audio, &videoBytes, &video);
        sides = props.audProps.nChannels > 2 ? ReadSides(frame) : ChannelSides();
        return hr;
    }
};

// A frame for a picture of this format, which the caller has to write whole.
HRESULT MakePictureFrame(const Z_TIME& time, const Z_AV_PROPS& props, ComPtr<IZFFrame_I>* frame, uint8_t** video);

}    // namespace nolvaret
