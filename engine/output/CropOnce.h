// A transition mixes pictures of different sizes, so a list crops both of its sides, and not the mix.
#pragma once
#include <string>

#include "output/Corrections.h"
#include "video/FrameGeometry.h"

namespace nolvaret {

inline constexpr uint32_t kCroppedTag = DataTag("CROP");

inline bool IsCropped(IZFFrame_I* frame, IUnknown* object) { return IsDoneBy(object, kCroppedTag, frame); }
inline void MarkCropped(IZFFrame_I* frame, IUnknown* object) { MarkDoneBy(object, kCroppedTag, frame); }

// The frame itself where nothing is left to crop.
inline ComPtr<IZFFrame_I> CropOnce(const ComPtr<IZFFrame_I>& frame, const std::string& crop, IUnknown* object) {
    if (!frame || crop.empty() || IsCropped(frame.Get(), object)) return frame;
    ComPtr<IZFFrame_I> cropped = CropFrame(frame.Get(), crop);
    if (cropped != frame) MarkCropped(cropped.Get(), object);
    return cropped;
}

}    // namespace nolvaret
