// A large value that most objects don't need most of the time.
#pragma once
#include <memory>

namespace nolvaret {

// Takes no memory before the first change, and reads as T{} until then.
template <class T>
class OnDemand {
public:
    const T& operator*() const {
        static const T kNone{};
        return value_ ? *value_ : kNone;
    }
    const T* operator->() const { return &**this; }
    T& Edit() {
        if (!value_) value_ = std::make_unique<T>();
        return *value_;
    }
    void Clear() { value_.reset(); }    // gives the memory back

private:
    std::unique_ptr<T> value_;
};

}    // namespace nolvaret
