// What the converter needs of the object whose frames it converts.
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
    virtual double PlaybackRate() = 0;    // negative: backwards
    // From now on nothing goes out, and every wait ends. CActiveAVConverter::Wake tells of a change.
    virtual bool IsStopping() = 0;
    // Runs clients' code, which may close the object, and release it. Call it with no lock held, and on a thread of
    // your own with a reference to Identity().
    virtual HRESULT OutputFrame(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) = 0;

protected:
    ~ConverterOwner() = default;
};

}    // namespace nolvaret
