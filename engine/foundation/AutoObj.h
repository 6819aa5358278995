// Counted objects without interfaces of their own, and references that several threads read and replace.
#pragma once
#include <pthread.h>

#include <mutex>
#include <shared_mutex>
#include <utility>

#include "platform/com/Object.h"

namespace nolvaret {

// Base of internal objects that travel as IUnknown. Made with MakeObject, as all counted objects are.
class AutoObjBase : public ComObject<AutoObjBase, IUnknown> {
public:
    using Exposes = Interfaces<IUnknown>;
    virtual ~AutoObjBase() = default;
};

// A std::shared_mutex in which readers can't keep a writer out by coming all the time.
class WriterFirstLock {
public:
    void lock() { pthread_rwlock_wrlock(&lock_); }
    void unlock() { pthread_rwlock_unlock(&lock_); }
    void lock_shared() { pthread_rwlock_rdlock(&lock_); }
    void unlock_shared() { pthread_rwlock_unlock(&lock_); }

private:
    pthread_rwlock_t lock_ = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
};

// A reference that any thread may read or replace. The old object is released after the lock, so its destructor may use
// the holder again.
template <class T>
class CAutoObj {
public:
    CAutoObj() = default;
    CAutoObj(ComPtr<T> object) : held_(std::move(object)) {}
    CAutoObj(const CAutoObj& other) : held_(other.Get()) {}
    CAutoObj& operator=(const CAutoObj& other) {
        Set(other.Get());
        return *this;
    }
    CAutoObj& operator=(ComPtr<T> object) {
        Set(std::move(object));
        return *this;
    }

    ComPtr<T> Get() const {
        std::shared_lock hold(lock_);
        return held_;
    }
    void Set(ComPtr<T> object) { Exchange(std::move(object)); }
    void Release() { Exchange(nullptr); }
    bool ReleaseIf(const ComPtr<T>& object) {    // false: it holds another one
        std::lock_guard hold(lock_);
        return held_ == object && std::exchange(held_, nullptr);
    }
    ComPtr<T> Detach() { return Exchange(nullptr); }

    // Puts in another object and returns the old one.
    ComPtr<T> Exchange(ComPtr<T> object) {
        std::lock_guard hold(lock_);
        std::swap(held_, object);
        return object;
    }

    // Holds the source's interface T; nothing when the source has none.
    void AssignQI(IUnknown* source) { Set(QueryFor<T>(source)); }

private:
    mutable WriterFirstLock lock_;
    ComPtr<T> held_;
};

}    // namespace nolvaret
