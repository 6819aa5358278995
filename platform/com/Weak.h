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

// The object of a link for the time of a call into it. That doesn't count as owning it: a call without end learns
// through OwnersGone that no owner is left to end it.
class Borrowed {
public:
    Borrowed() = default;
    explicit Borrowed(IZLink_I* link) : link_(link && link->BorrowObject_I() ? link : nullptr) {}
    Borrowed(Borrowed&& other) noexcept { std::swap(link_, other.link_); }
    Borrowed& operator=(Borrowed&& other) noexcept {
        Borrowed old(std::move(other));
        std::swap(link_, old.link_);
        return *this;
    }
    ~Borrowed() {
        if (link_) link_->ReturnObject_I();
    }
    explicit operator bool() const { return static_cast<bool>(link_); }    // false: the last owner has gone before

private:
    ComPtr<IZLink_I> link_;
};

}    // namespace nolvaret
