// What a transition needs of the two items.
#pragma once
#include <nolvaret/ComPtr.h>

namespace nolvaret {

class PropertyTree;

class TransitionItem {
public:
    virtual PropertyTree& Tree() = 0;
    virtual ComPtr<IUnknown> InnerObject() = 0;
    // Gives up the object that plays, which loses its in and out points; the item gets a new one with the same
    // settings. S_FALSE: the object stays with the item, since it is live, shared or a client's own. After a failure it
    // stays as well.
    virtual HRESULT DetachItemObject() = 0;
    // For an object that stays: until it is disconnected it plays on behind its out point. False: it can't.
    virtual bool PlayOnBehindEnd() = 0;

protected:
    ~TransitionItem() = default;
};

}    // namespace nolvaret
