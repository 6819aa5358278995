// The way up from an item, a break or a nested list to what holds it.
#pragma once
#include "foundation/AutoObj.h"
#include "playlist/ContainerInterfaces.h"

namespace nolvaret {

// It doesn't own: what holds an item also holds this link. Any thread may call.
class ContainerLink {
public:
    // An object that holds no items counts as none.
    void Set(IUnknown* container) {
        link_.Set(QueryFor<IZContainer_I>(container) ? QueryFor<IZLink_I>(container) : nullptr);
    }
    bool IsNone() const { return !link_.Get(); }    // there has never been one
    // With a reference for the time of a call; empty once the container has gone.
    ComPtr<IZContainer_I> Get() const {
        ComPtr<IZLink_I> link = link_.Get();
        return link ? ComPtr<IUnknown>::Attach(link->LinkedObject_I()).As<IZContainer_I>() : nullptr;
    }

private:
    CAutoObj<IZLink_I> link_;
};

}    // namespace nolvaret
