// A frame with another picture.
#pragma once
#include <nolvaret/ComPtr.h>

#include "foundation/FrameInterfaces.h"

namespace nolvaret {

// A new frame that shares the pixels of `picture` and has its video format, and has time, sound, loudness and
// attachments of `frame`. Neither of the two is changed.
HRESULT ReplacePicture(IZFFrame_I* frame, IZFFrame_I* picture, ComPtr<IZFFrame_I>* result);

}    // namespace nolvaret
