// How a playlist item gets a new file object when a transition takes the one that plays.
#pragma once
#include <nolvaret/Interfaces.h>

Z_INTERFACE(IZFileSuccessor_I, "6C1E9B52-37D4-4A86-B0F3-8E52A7D4C19B")

struct IZFileSuccessor_I : IUnknown {
    // A closed file object for an item, with this one's target, range and options. The two share their callbacks and
    // event sinks from now on, and the tracks go over with the handles that clients have of them. Plug-ins stay behind,
    // as they leave at every close.
    virtual HRESULT SuccessorCreate_I(IZObject** successor) = 0;
};
