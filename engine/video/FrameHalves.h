// Several frames in place of one, each for a part of its time.
#pragma once
#include <nolvaret/ComPtr.h>

#include <deque>
#include <vector>

#include "video/FrameContent.h"

namespace nolvaret {

// Each gets half of the input's sound.
HRESULT ShareSound(const FrameContent& input, IZFFrame_I* first, IZFFrame_I* second);

// All say this rate and show the frame's picture; of an interlaced one, the field of their time. `ends`: of each part,
// from the frame's start; the last one is the frame's. The frame isn't changed.
HRESULT CutFrame(IZFFrame_I* frame, const std::vector<int64_t>& ends, double rate,
                 std::deque<ComPtr<IZFFrame_I>>* parts);

}    // namespace nolvaret
