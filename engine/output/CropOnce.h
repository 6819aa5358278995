// A transition mixes pictures of different sizes, so a list crops both of its sides, and not the mix.
#pragma once
#include <cstdlib>
#include <string>
#include <utility>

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

// What a picture has to fit so that it fits this output once it is turned.
inline void TurnFormat(Z_VID_PROPS* output) {
    output->eVideoFormat = eZVF_Custom;
    output->nWidth = std::abs(std::exchange(output->nHeight, output->nWidth));
    std::swap(output->nAspectX, output->nAspectY);
    output->nRowBytes = 0;
    if (output->eScaleType == eZST_Default) output->eScaleType = eZST_LetterBox;    // as for any picture that is turned
}

}    // namespace nolvaret
