// A sample whose bytes are the picture of a frame. The engine's sink passes that frame on instead of a copy; any other
// pin sees a plain sample.
#pragma once
#include "platform/com/Object.h"
#include "platform/filters/MediaSample.h"

Z_INTERFACE(IZFrameSample_I, "A3F1C6D0-52B7-4E19-8D4A-7C90E5B21F12")
struct IZFrameSample_I : IUnknown {
    virtual IUnknown* Frame_I() const = 0;    // lent
};

namespace nolvaret {

// It needs no allocator. Its sender delivers it once, and leaves the frame alone from then on.
class FrameSample final : public ComObject<FrameSample, CMediaSample, IZFrameSample_I> {
public:
    using Exposes = Interfaces<IMediaSample, IMediaSample2, IZFrameSample_I>;

    FrameSample(IUnknown* frame, uint8_t* pixels, int32_t size) : frame_(frame) { Reset(pixels, size); }
    IUnknown* Frame_I() const override { return frame_.Get(); }

private:
    const ComPtr<IUnknown> frame_;
};

}    // namespace nolvaret
