/*
 * Makes a frame large enough for a picture, gives it record and time and returns the address of
 * its pixels; a format that comes to 0 bytes is refused before anything is created.
 */
#include "video/FrameContent.h"

#include "foundation/FrameRuntime.h"
#include "video/Geometry.h"

namespace nolvaret {

HRESULT MakePictureFrame(const Z_TIME& time, const Z_AV_PROPS& props, ComPtr<IZFFrame_I>* frame, uint8_t** video) {
    const uint32_t bytes = GetVideoFrameBytes(&props.vidProps);
    if (bytes == 0) return E_INVALIDARG;
    if (HRESULT hr = CreatePlainFrame(static_cast<int32_t>(bytes), frame->Put()); FAILED(hr)) return hr;
    if (HRESULT hr = (*frame)->FrameAVPropsSet(&props); FAILED(hr)) return hr;
    if (HRESULT hr = (*frame)->FrameTimeSet(&time); FAILED(hr)) return hr;
    return (*frame)->FrameVideoGetBytes(nullptr, video);
}

}    // namespace nolvaret
