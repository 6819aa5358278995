// Large values and parts that most objects don't need most of the time.
#pragma once
#include <atomic>
#include <memory>
#include <utility>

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

// A part that its object makes when it first needs it. Threads that do so at once may make two, and keep one.
template <class T>
class LazyPart {
public:
    LazyPart() = default;
    ~LazyPart() { delete Made(); }
    LazyPart(const LazyPart&) = delete;
    LazyPart& operator=(const LazyPart&) = delete;

    T* Made() const { return made_.load(); }    // null before that
    template <class... Args>
    T& Get(Args&&... args) {
        if (T* made = Made()) return *made;
        auto fresh = std::make_unique<T>(std::forward<Args>(args)...);
        T* made = nullptr;
        if (made_.compare_exchange_strong(made, fresh.get())) made = fresh.release();
        return *made;    // another thread may have been faster
    }

private:
    std::atomic<T*> made_{nullptr};
};

}    // namespace nolvaret
