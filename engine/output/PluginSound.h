// Sound that plug-ins change or bring, in an output whose sound the client has fixed.
#pragma once
#include <vector>

#include "audio/ZAudioBuffer2.h"
#include "video/FrameContent.h"

namespace nolvaret {

// One frame after the other: each is noted before the plug-ins get it, and what they make of it gets sound of the same
// format and length. What that leaves of a sound goes on in the next frame, until the object's own is heard again.
class PluginSound {
public:
    void Note(IZFFrame_I* frame);
    ComPtr<IZFFrame_I> Fit(ComPtr<IZFFrame_I> given);

private:
    bool IsNoted(const FrameContent& given) const;
    void Put(const FrameContent& given);
    HRESULT Take(IZFFrame_I* frame);

    Z_AUD_PROPS format_{};
    std::vector<uint8_t> noted_;
    int32_t samples_ = 0;    // of each channel
    ZAudioBuffer2 buffer_;
};

}    // namespace nolvaret
