// The picture of an output frame, made from one or two frames that came in.
#pragma once
#include "output/FramePlanner.h"
#include "video/FrameGeometry.h"

namespace nolvaret {

struct PictureJob {
    FramePlanner::Picture kind;
    ComPtr<IZFFrame_I> frame;
    ComPtr<IZFFrame_I> second;        // only for Picture::Joined: gives the second field
    int ofFirst = 0, ofSecond = 0;    // then, of interlaced ones: which of their fields are shown
};

struct OutputPicture {
    ComPtr<IZFFrame_I> frame;    // with the source's ancillary data; read-only, since it may be the source itself
    Z_VID_PROPS format{};        // the format that the output frame declares
};

// `scale`: the client asked for this format, so a cropped picture is scaled to it; else it keeps its new size. Pixels
// are converted only where they have to.
HRESULT MakeOutputPicture(const PictureJob& job, const Z_VID_PROPS& output, bool scale, const PictureOptions& options,
                          OutputPicture* picture);

// For a picture that stands: one of its fields, eZI_DeinterlaceF1 or F2. With both, what moves would go back and forth.
// It has to get its own format again. A picture without fields is the frame itself.
ComPtr<IZFFrame_I> MakeStill(const ComPtr<IZFFrame_I>& frame, const Z_VID_PROPS& format, eZInterlace field);

}    // namespace nolvaret
