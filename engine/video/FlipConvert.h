// The way of a frame into a requested format.
#pragma once
#include "video/FrameContent.h"
#include "video/FrameGeometry.h"

namespace nolvaret {

// Crops, turns and mirrors as the options say, and fits the picture into the target. A second frame becomes the other
// field of the first; without a target only one of the same format. Field 0 or 1: only what is shown first or second;
// else the whole picture. Without a target the format stays. The result has the source's time and loudness, and its
// sound only when the picture didn't have to be scaled. Any thread may call; the source frames are not changed.
HRESULT FlipConvert(IZFFrame_I* source, IZFFrame_I* second, const Z_VID_PROPS* target, int field,
                    const PictureOptions& options, IZFFrame_I** result);

// A picture that was fitted ahead of its turn, since one of 24 megapixels takes longer than a frame lasts. While this
// lives, FlipConvert finds the result. Any thread may call.
class PreparedPicture {
public:
    PreparedPicture(IZFFrame_I* source, const Z_VID_PROPS& target);    // takes its time
    ~PreparedPicture();
    PreparedPicture(const PreparedPicture&) = delete;
    PreparedPicture& operator=(const PreparedPicture&) = delete;

    bool Suits(const FrameContent& source, int64_t id, const Z_VID_PROPS& target, int quality) const;
    const ComPtr<IZFFrame_I>& Result() const { return fitted_; }

private:
    int64_t id_ = 0;
    Z_VID_PROPS source_{}, target_{};
    ComPtr<IZFFrame_I> fitted_;
};

}    // namespace nolvaret
