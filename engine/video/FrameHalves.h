// Two frames in place of one, each for half of its time.
#pragma once
#include <nolvaret/ComPtr.h>

#include "video/FrameContent.h"

namespace nolvaret {

// Each gets half of the input's sound.
HRESULT ShareSound(const FrameContent& input, IZFFrame_I* first, IZFFrame_I* second);

// Both show the frame's picture, at twice its rate. Neither changes the frame.
HRESULT HalveFrame(IZFFrame_I* frame, ComPtr<IZFFrame_I>* first, ComPtr<IZFFrame_I>* second);

}    // namespace nolvaret
