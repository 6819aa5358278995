// Format and time of any object that may be a frame; all zero when it is none.
#pragma once
#include <nolvaret/Frames.h>

namespace nolvaret {

// The addresses are valid while the caller holds the frame.
Z_AV_PROPS FrameAVPropsGet(IUnknown* frame, int32_t* audioSamples = nullptr, uint8_t** video = nullptr,
                           uint8_t** audio = nullptr, bool* isFrame = nullptr);
Z_TIME FrameTimeGet(IUnknown* frame);

}    // namespace nolvaret
