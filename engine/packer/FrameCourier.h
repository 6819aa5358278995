// For a packer whose senders ignore its answers, as the pins of a filter graph do.
#pragma once
#include "packer/PackerInterfaces.h"

namespace nolvaret {

class FrameOutlet;

// Stands between intake and outlet: it gets the finished frames and the end of the master channel, on that channel's
// thread, hands them to the outlet in its own time, and acts on the receiver's answers. `self` is the packer's object.
class FrameCourier {
public:
    virtual ~FrameCourier() = default;

    virtual HRESULT PutFrame(FrameOutlet& outlet, IUnknown* self, IZFFrame_I* frame) = 0;
    virtual HRESULT PutEnd(FrameOutlet& outlet, IUnknown* self) = 0;
    // Of the master channel or of all, before the receiver is flushed. `begin` aborts a waiting PutFrame or PutEnd.
    virtual void OnFlush(bool begin) = 0;
};

}    // namespace nolvaret
