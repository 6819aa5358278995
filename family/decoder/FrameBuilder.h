// Puts frames together: a picture, its sound, and what else came with them.
#pragma once
#include <nolvaret/ComPtr.h>

#include <vector>

#include "family/decoder/Captions.h"
#include "family/decoder/InterlaceDetector.h"
#include "family/decoder/PictureConverter.h"
#include "family/decoder/SourceTimecode.h"
#include "family/decoder/SpanReader.h"
#include "foundation/FrameInterfaces.h"

namespace nolvaret {

// On the decoding thread.
class FrameBuilder {
public:
    explicit FrameBuilder(eZFCC wanted) : wanted_(wanted) {}

    // `sound` belongs to the span and has that format; `flags` are eZFrameFlags.
    HRESULT Build(const Span& span, const Z_AUD_PROPS& format, const std::vector<uint8_t>& sound, uint32_t flags,
                  ComPtr<IZFFrame_I>* frame);
    // After a jump: captions that waited belong elsewhere.
    void Restart() { captions.Reset(); }

    // The two steps of a picture, for a caller with memory of its own. Each span is described once, in order.
    Z_VID_PROPS Describe(const Span& span);
    HRESULT Convert(const Span& span, const ImageView& target);

    Captions captions;
    SourceTimecode timecode;
    bool takesMpegTimecode = false;
    bool hasOwnCaptions = true;    // else they come from elsewhere

private:
    HRESULT MakePicture(const Span& span, Z_AV_PROPS* props, ComPtr<IZFFrame_I>* frame);

    const eZFCC wanted_;
    PictureConverter converter_;
    InterlaceDetector interlace_;

    // A picture that is shown again is converted once more, and from then on only referred to.
    std::weak_ptr<AVFrame> last_;
    ComPtr<IZFFrame_I> repeated_;
    Z_VID_PROPS repeatedFormat_{};
};

}    // namespace nolvaret
