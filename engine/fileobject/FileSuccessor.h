// How a playlist item gets another file object when a transition or another list has the one that it plays.
#pragma once
#include <nolvaret/Interfaces.h>

Z_INTERFACE(IZFileSuccessor_I, "6C1E9B52-37D4-4A86-B0F3-8E52A7D4C19B")

struct IZFileSuccessor_I : IUnknown {
    // A closed file object for an item, with this one's target, range, options and tracks. The two share their
    // callbacks and event sinks from now on. Plug-ins stay behind, and leave when that one closes.
    virtual HRESULT CopyCreate_I(IZObject** copy) = 0;
    // The same, and what is queued goes over, with the handles that clients have of the tracks. What is set for the
    // successor's sound counts for this one too, until it closes. So long others find this one by the name that both
    // have.
    virtual HRESULT SuccessorCreate_I(IZObject** successor) = 0;
};
