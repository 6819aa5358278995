// What the converter needs of its owner: the file object or playlist whose member it is.
#pragma once
#include "foundation/FrameInterfaces.h"

namespace nolvaret {

class FormatSlots;
class PropertyTree;

// Called on the thread that delivers the object's frames and on the converter's own.
class ConverterOwner {
public:
    virtual IUnknown* Identity() = 0;
    virtual PropertyTree& Tree() = 0;
    virtual FormatSlots& Formats() = 0;
    virtual double ConversionRate() = 0;    // at which its frames are to go out; negative: backwards
    // While true, no frame goes out and every wait ends. The owner calls CActiveAVConverter::Wake after a change.
    virtual bool IsStopping() = 0;
    virtual bool IsPausing() { return false; }    // a pause holds frames that haven't gone out; Wake too
    virtual bool FeedsList() { return false; }    // which takes each frame when it needs it
    // Runs client callbacks, which may close and release the object. So the caller holds no lock, and the pacing
    // thread holds a reference to Identity().
    virtual HRESULT OutputFrame(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) = 0;

protected:
    ~ConverterOwner() = default;
};

}    // namespace nolvaret
