// The place in every playlist item where the item before it plays on for a while.
#pragma once
#include <nolvaret/ComPtr.h>

#include "foundation/FrameInterfaces.h"

namespace nolvaret {

// Transitions don't run yet: the slot is idle and every switch is a plain cut.
class TransitionSlot {
public:
    // ---- Around a switch ----

    // On the slot of the item that is left: detaches its playing object, so that a transition can take it over.
    HRESULT TransitionEnsureSource() { return S_OK; }
    // On the same slot after the switch: closes what no transition took. S_FALSE: nothing there.
    HRESULT TransitionCloseSourceAsync() { return S_FALSE; }
    // On the slot of the item that begins. S_FALSE: neither item describes a transition.
    HRESULT TransitionBegin(IUnknown* /*outgoingItem*/, bool /*keepOutgoing*/, bool /*outgoingFirst*/) {
        return S_FALSE;
    }
    void TransitionRelease(bool /*releaseTransform*/) {}

    // ---- Per frame ----

    // A frame of the outgoing object is taken; TRANSITION_E_NOT_OUTGOING: it is the other side's.
    HRESULT TransitionMixVideo(IUnknown* /*source*/, IZFFrame_I* /*frame*/, const Z_AV_PROPS* /*output*/) {
        return TRANSITION_E_NONE;
    }
    // Mixes the outgoing side into this frame, which another one may replace.
    HRESULT TransitionMixAudio(IUnknown* /*source*/, IZFFrame_I* /*frame*/, const Z_AV_PROPS* /*output*/,
                               IZFFrame_I** /*result*/) {
        return TRANSITION_E_NONE;
    }
    // S_FALSE: the outgoing object has ended and its last picture stays.
    HRESULT TransitionPutLastFrame(IUnknown* /*endingSource*/, IUnknown* /*lastFrame*/) { return TRANSITION_E_NONE; }

    // ---- What runs ----

    // Whether a transition runs, from this object if one is given.
    bool TransitionHasItem(IUnknown* /*object*/ = nullptr) const { return false; }
    bool TransitionQuerySource(IUnknown** /*source*/) const { return false; }
    // Whether the detached object was that of this item; it is dropped then.
    bool TransitionGetSourceObject(IUnknown* /*item*/) { return false; }
};

}    // namespace nolvaret
