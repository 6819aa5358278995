// Knowing an object without keeping it alive: items know their list this way, and the table of running objects its
// entries.
#pragma once
#include <nolvaret/ComPtr.h>

#include <memory>
#include <mutex>

namespace nolvaret {

template <class T>
class WeakPtr;

// A member of the object that others may know. It cuts the links in its FinalRelease, or when it leaves them.
template <class T>
class WeakAnchor {
public:
    explicit WeakAnchor(T* object) : link_(std::make_shared<Link>()) { link_->object = object; }
    ~WeakAnchor() { Cut(); }
    WeakAnchor(const WeakAnchor&) = delete;
    WeakAnchor& operator=(const WeakAnchor&) = delete;

    void Cut() {
        std::lock_guard hold(link_->lock);
        link_->object = nullptr;
    }

private:
    friend class WeakPtr<T>;
    struct Link {
        std::mutex lock;
        T* object = nullptr;
    };
    std::shared_ptr<Link> link_;
};

// A link that doesn't own. T is a class made with ComObject.
template <class T>
class WeakPtr {
public:
    WeakPtr() = default;
    WeakPtr(const WeakAnchor<T>& anchor) : link_(anchor.link_) {}

    // The object with a reference for the time of a call; empty once it has gone.
    ComPtr<T> Lock() const {
        if (!link_) return nullptr;
        std::lock_guard hold(link_->lock);
        if (!link_->object || !link_->object->AddRefIfAlive()) return nullptr;
        return ComPtr<T>::Attach(link_->object);
    }

private:
    std::shared_ptr<typename WeakAnchor<T>::Link> link_;
};

}    // namespace nolvaret
