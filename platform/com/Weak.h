// Knowing an object without keeping it alive.
#pragma once
#include "platform/com/Object.h"

namespace nolvaret {

// A link that doesn't own. T is a class made with ComObject.
template <class T>
class WeakPtr {
public:
    explicit WeakPtr(T* object) : link_(QueryFor<IZLink_I>(object->Identity())), object_(object) {}

    // The object with a reference for the time of a call; empty once the last one has gone.
    ComPtr<T> Lock() const {
        ComPtr<IUnknown> alive = link_ ? ComPtr<IUnknown>::Attach(link_->LinkedObject_I()) : nullptr;
        return alive ? object_ : nullptr;
    }

private:
    ComPtr<IZLink_I> link_;
    T* object_;
};

}    // namespace nolvaret
