// The picture of a transition: a cross-fade, a fade through a third picture, or a wipe.
#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "transitions/DXTransitionState.h"
#include "transitions/ThroughPicture.h"
#include "video/FrameContent.h"

namespace nolvaret {

// The format in which two pictures meet: the output's, or without one the incoming picture's. Rate and interlacing are
// the incoming picture's, so that the output makes of a mixed frame what it makes of those that follow it. The mix of a
// progressive picture has fields all the same when the outgoing side has them, or as many pictures, and the output
// shows them.
struct MixFormat {
    Z_VID_PROPS video{};
    bool isShapeOpen = false;    // no output format: the aspect glides from one picture's to the other's
    int scalingQuality = 0;      // as in PictureOptions, and the same as where a picture is shown alone
};
MixFormat TransitionGetMixFormat(const Z_VID_PROPS& incoming, const Z_VID_PROPS& outgoing, const Z_VID_PROPS& output);

// The frame itself when its picture has that format, or can't be given it; else a converted one. Any thread may call.
ComPtr<IZFFrame_I> FitToMixFormat(IZFFrame_I* frame, const MixFormat& format);

bool HasPicture(const FrameContent& frame);
bool HaveSameRate(const Z_VID_PROPS& a, const Z_VID_PROPS& b);
bool HasMultipleOfRate(const Z_VID_PROPS& faster, const Z_VID_PROPS& slower);    // also the same
bool HasTwiceTheRate(const Z_VID_PROPS& faster, const Z_VID_PROPS& slower);
// Whether each field or picture of the mix shows the field or picture that is nearest to it, as where the film is shown
// alone. Else it shows whole frames.
bool TakesFieldsByTime(const Z_VID_PROPS& outgoing, const Z_VID_PROPS& mix);

// The latest picture of the outgoing side.
struct OutgoingPicture {
    ComPtr<IZFFrame_I> frame;       // as it came, with its flags, aspect and mask
    ComPtr<IZFFrame_I> fitted{};    // the same, perhaps in the mix format already
    enum Source { Comes, Stalls, HasEnded } source = Comes;
    bool StandsStill() const { return source != Comes; }
    // Where the sides have different rates:
    bool isLate = false;                  // its second field is shown, in the mix's first one if that has fields
    ComPtr<IZFFrame_I> next = nullptr;    // gives the second field of a mix that has fields
    bool isNextLate = false;              // the same for that
};

// One thread at a time.
class PictureMix {
public:
    explicit PictureMix(std::string_view type);

    // A new frame with the mixed picture and mask, and all else of the incoming frame; neither frame is changed. Where
    // the type or the pixel format allows no mix, that is the incoming picture. S_FALSE, and no frame: one of the two
    // has no picture. `outgoing->fitted` is brought into the mix format, for the next call with the same picture.
    // Another type than before counts at once, or when the picture file that it names has been read.
    HRESULT TransitionMixFrames(IZFFrame_I* incoming, OutgoingPicture* outgoing, double position, std::string_view type,
                                const MixFormat& format, ComPtr<IZFFrame_I>* result);

private:
    HRESULT MixPictures(IZFFrame_I* incoming, IZFFrame_I* outgoing, double position, const MixFormat& format,
                        ComPtr<IZFFrame_I>* result);
    void ChangeType(std::string_view type, const MixFormat& format);
    void FitThroughPicture(const MixFormat& format);

    std::string type_;
    std::shared_ptr<ThroughPicture> through_;    // until the first mix, which takes what is there
    ComPtr<IZFFrame_I> throughFrame_, throughFrameMix_;
    DXTransitionState dxState_;
};

}    // namespace nolvaret
