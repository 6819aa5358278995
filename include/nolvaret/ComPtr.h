// A counted reference to a COM object.
#pragma once
#include <concepts>
#include <cstddef>
#include <utility>

#include <nolvaret/Com.h>

namespace nolvaret {

template <class T>
class ComPtr {
public:
    ComPtr() = default;
    ComPtr(std::nullptr_t) {}
    ComPtr(T* object) : object_(object) {    // adds a reference
        if (object_) object_->AddRef();
    }
    ComPtr(const ComPtr& other) : ComPtr(other.object_) {}
    ComPtr(ComPtr&& other) noexcept : object_(other.Detach()) {}
    template <class U>
        requires std::convertible_to<U*, T*>
    ComPtr(const ComPtr<U>& other) : ComPtr(static_cast<T*>(other.Get())) {}
    ~ComPtr() { Reset(); }

    ComPtr& operator=(ComPtr other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    // Takes over a reference that the caller holds.
    static ComPtr Attach(T* object) {
        ComPtr owner;
        owner.object_ = object;
        return owner;
    }
    // Gives the reference to the caller.
    [[nodiscard]] T* Detach() { return std::exchange(object_, nullptr); }

    void Reset() {
        if (T* object = Detach()) object->Release();
    }

    // For a call that gives out a reference: file.As<IZObject>()->ObjectFrameGet(frame.Put())
    T** Put() {
        Reset();
        return &object_;
    }
    void** PutVoid() { return reinterpret_cast<void**>(Put()); }

    T* Get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }

    // The object's other interface; empty when it doesn't answer it.
    template <class U>
    ComPtr<U> As() const {
        ComPtr<U> other;
        if (object_) object_->QueryInterface(IdOf<U>(), other.PutVoid());
        return other;
    }

    friend bool operator==(const ComPtr& a, const ComPtr& b) { return a.object_ == b.object_; }
    friend bool operator==(const ComPtr& a, const T* b) { return a.object_ == b; }

private:
    T* object_ = nullptr;
};

// A new object of a class that is born with one reference, as those made with the bases of this kit.
template <class Object, class... Arguments>
ComPtr<Object> MakeObject(Arguments&&... arguments) {
    return ComPtr<Object>::Attach(new Object(std::forward<Arguments>(arguments)...));
}

// The interface T of any object; empty when there is no object or it doesn't answer.
template <class T>
ComPtr<T> QueryFor(IUnknown* object) {
    ComPtr<T> other;
    if (object) object->QueryInterface(IdOf<T>(), other.PutVoid());
    return other;
}

}    // namespace nolvaret
