// Frames cropped, mirrored and turned, and the join of two frames. Frames that come in are never changed.
#pragma once
#include <nolvaret/ComPtr.h>

#include "foundation/FrameInterfaces.h"
#include "video/PictureOptions.h"

namespace nolvaret {

// Each gives the frame itself where nothing is to be done, or where it can't be done.
ComPtr<IZFFrame_I> CropFrame(IZFFrame_I* frame, const std::string& crop);    // shares the picture's memory
ComPtr<IZFFrame_I> MirrorFrame(IZFFrame_I* frame, Mirror how);

// Only for a frame whose picture no other frame shares.
HRESULT MirrorFrameInPlace(IZFFrame_I* frame, Mirror how);

// Crops, mirrors, then turns. A format says which size a turned picture gets; without one the sides change places.
// E_NOINTERFACE when it is no frame.
HRESULT TransformFrameGeometry(IUnknown* frame, const Z_VID_PROPS* target, const PictureOptions& options,
                               IZFFrame_I** result);

// A quarter turn, in the same pixel format. E_NOTIMPL when that can't be turned.
HRESULT RotateFrame(QuarterTurn turn, IZFFrame_I* frame, const Z_VID_PROPS* target, bool withAudio,
                    IZFFrame_I** result);

// One frame of two, which become its fields as in WeaveImages. In the order of `target`, when given, else of the first
// frame.
HRESULT WeaveFrames(IZFFrame_I* first, IZFFrame_I* second, const Z_VID_PROPS* target, IZFFrame_I** result,
                    int ofFirst = 0, int ofSecond = 1);

enum class VideoRef { None = 0, FirstField = 1, SecondField = 2 };
// Whether the frame is a field that was cut out of a larger picture. `offset`: its distance from that in memory.
VideoRef FrameVideoRefState(IUnknown* frame, int32_t* offset = nullptr);

}    // namespace nolvaret
