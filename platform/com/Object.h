// Counted COM objects: one interface list for each class, from which QueryInterface is made.
//
//   class Clock final : public ComObject<Clock, IZProps, IZObject> {
//   public:
//       using Exposes = Interfaces<IZProps, IZObject>;
//       ...
//   };
//   ComPtr<Clock> clock = MakeObject<Clock>(arguments);
#pragma once
#include <nolvaret/ComPtr.h>

#include <atomic>
#include <mutex>
#include <utility>

#include "platform/system/ComCall.h"

// Leads to an object without keeping it alive. Every object made with ComObject answers this interface with a link of
// its own, also when it is known only as an IUnknown.
Z_INTERFACE(IZLink_I, "45BF678A-B949-4CEE-8399-A237FFBEA7E5")
struct IZLink_I : IUnknown {
    virtual IUnknown* LinkedObject_I() = 0;    // with a reference; null once the last one has gone
    // The same for the time of a call into the object, see Borrowed.
    virtual IUnknown* BorrowObject_I() = 0;
    virtual void ReturnObject_I() = 0;
};

namespace nolvaret {

// The interfaces that a class answers, in the order of the search. The first one also answers IID_IUnknown, so it is
// the object's identity.
template <class First, class... More>
struct Interfaces {
    template <class Object>
    static IUnknown* Identity(Object* object) {
        return static_cast<First*>(object);
    }
    template <class Object>
    static void* Find(Object* object, const GUID& id) {
        if (id == IID_IUnknown) return static_cast<First*>(object);
        void* found = nullptr;
        auto matches = [&]<class Interface>(Interface* (*)()) {
            if (id != IdOf<Interface>()) return false;
            found = static_cast<Interface*>(object);
            return true;
        };
        (void)(matches(static_cast<First* (*)()>(nullptr)) || ... || matches(static_cast<More* (*)()>(nullptr)));
        return found;
    }
};

// A member of every object that keeps the module in use: playlists, files, items. DllCanUnloadNow asks for the count.
class ModuleLock {
public:
    ModuleLock() { Add(); }
    ~ModuleLock() { Remove(); }
    ModuleLock(const ModuleLock&) : ModuleLock() {}
    ModuleLock& operator=(const ModuleLock&) = default;

    static void Add() { count_.fetch_add(1, std::memory_order_relaxed); }
    static void Remove() { count_.fetch_sub(1, std::memory_order_release); }
    static int Count() { return count_.load(std::memory_order_acquire); }

private:
    inline static std::atomic<int> count_{0};
};

// Reference count, QueryInterface and aggregation for the class `Derived`, which is made of `Bases`: interfaces, or
// classes that implement one. Born with one reference, that of its maker.
template <class Derived, class... Bases>
class ComObject : public Bases... {
public:
    ComObject() = default;
    ComObject(const ComObject&) = delete;
    ComObject& operator=(const ComObject&) = delete;

    HRESULT QueryInterface(const GUID& id, void** object) override {
        return outer_ ? outer_->QueryInterface(id, object) : QueryInner(id, object);
    }
    uint32_t AddRef() override { return outer_ ? outer_->AddRef() : AddRefInner(); }
    uint32_t Release() override { return outer_ ? outer_->Release() : ReleaseInner(); }

    // For those who know the object without owning it: adds a reference unless the last one has gone.
    bool AddRefIfAlive() {
        uint64_t count = references_.load(std::memory_order_relaxed);
        while (OwnersIn(count) < kDying) {
            if (!references_.compare_exchange_weak(count, count + 1, std::memory_order_acquire)) continue;
            if (outer_) {    // its own references are the outer object's: what we give out must be one of those
                outer_->AddRef();
                ReleaseInner();
            }
            return true;
        }
        return false;
    }

    // For those who call the object without owning it: it stays until Return, and its owners can still tell when they
    // have all gone.
    bool Borrow() {
        if (outer_) return AddRefIfAlive();
        uint64_t count = references_.load(std::memory_order_relaxed);
        while (OwnersIn(count) < kDying)
            if (references_.compare_exchange_weak(count, count + kLoan, std::memory_order_acquire)) return true;
        return false;
    }
    void Return() {
        if (outer_)
            outer_->Release();
        else
            Drop(kLoan);
    }

    // The object's identity: what QueryInterface gives for IID_IUnknown.
    IUnknown* Identity() { return outer_ ? outer_ : Derived::Exposes::Identity(static_cast<Derived*>(this)); }

    // Makes the object a part of `outer`, which then answers for it. Returns the object's own IUnknown, through which
    // `outer` holds it; call it before the object is handed out.
    IUnknown* Aggregate(IUnknown* outer) {
        outer_ = outer;
        return &inner_;
    }

protected:
    ~ComObject() {
        if (Link* link = link_.load(std::memory_order_acquire)) {
            link->Cut();
            link->Release();
        }
    }

    // Called at the last Release with every member still there. Others may take and drop references meanwhile.
    virtual void FinalRelease() {}
    // Called when the last owner has gone while others are in calls that borrow the object: those are to come to an
    // end.
    virtual void OwnersGone() {}

private:
    // References count in the lower half, loans in the upper one. The last owner adds kOver behind FinalRelease.
    static constexpr uint32_t kDying = 0x40000000, kOver = 0x20000000;
    static constexpr uint64_t kLoan = uint64_t{1} << 32;
    static uint32_t OwnersIn(uint64_t count) { return static_cast<uint32_t>(count); }

    // What an outer object holds: the same object, answering for itself.
    struct Inner final : IUnknown {
        explicit Inner(ComObject* owner) : owner(owner) {}
        HRESULT QueryInterface(const GUID& id, void** object) override {
            if (!object) return E_POINTER;
            if (id != IID_IUnknown) return owner->QueryInner(id, object);
            AddRef();
            *object = static_cast<IUnknown*>(this);
            return S_OK;
        }
        uint32_t AddRef() override { return owner->AddRefInner(); }
        uint32_t Release() override { return owner->ReleaseInner(); }
        ComObject* owner;
    };

    struct Link final : IZLink_I {
        explicit Link(ComObject* owner) : owner(owner) {}
        HRESULT QueryInterface(const GUID& id, void** object) override {
            if (!object) return E_POINTER;
            *object = id == IID_IUnknown || id == IID_IZLink_I ? this : nullptr;
            if (!*object) return E_NOINTERFACE;
            AddRef();
            return S_OK;
        }
        uint32_t AddRef() override { return references.fetch_add(1, std::memory_order_relaxed) + 1; }
        uint32_t Release() override {
            uint32_t left = references.fetch_sub(1, std::memory_order_acq_rel) - 1;
            if (left == 0) delete this;
            return left;
        }
        IUnknown* LinkedObject_I() override {
            std::lock_guard hold(lock);
            return owner && owner->AddRefIfAlive() ? owner->Identity() : nullptr;
        }
        IUnknown* BorrowObject_I() override {
            std::lock_guard hold(lock);
            return owner && owner->Borrow() ? owner->Identity() : nullptr;
        }
        void ReturnObject_I() override { owner->Return(); }    // until then it is there
        void Cut() {
            std::lock_guard hold(lock);
            owner = nullptr;
        }
        std::atomic<uint32_t> references{1};
        std::mutex lock;
        ComObject* owner;
    };

    HRESULT QueryInner(const GUID& id, void** object) {
        if (!object) return E_POINTER;
        *object = Derived::Exposes::Find(static_cast<Derived*>(this), id);
        if (!*object) return id == IID_IZLink_I ? LinkGet(object) : E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    HRESULT LinkGet(void** object) {    // most objects never need one
        Link* link = link_.load(std::memory_order_acquire);
        if (!link) {
            Link* made = new (std::nothrow) Link(this);
            if (!made) return E_OUTOFMEMORY;
            if (link_.compare_exchange_strong(link, made, std::memory_order_acq_rel))
                link = made;
            else
                made->Release();
        }
        link->AddRef();
        *object = static_cast<IZLink_I*>(link);
        return S_OK;
    }
    uint32_t AddRefInner() { return OwnersIn(references_.fetch_add(1, std::memory_order_relaxed) + 1); }
    uint32_t ReleaseInner() {
        uint64_t count = references_.load(std::memory_order_relaxed);
        while (OwnersIn(count) == 1 && count != 1) {    // only loans are left: this reference becomes one for the call
            if (!references_.compare_exchange_weak(count, count - 1 + kLoan, std::memory_order_acq_rel)) continue;
            OwnersGone();
            return Drop(kLoan);
        }
        return Drop(1);
    }
    uint32_t Drop(uint64_t share) {
        // In one step to kDying: a thread of the object may take and drop a reference at this moment. Who still has one
        // behind FinalRelease deletes the object with it.
        uint64_t count = references_.load(std::memory_order_relaxed);
        while (!references_.compare_exchange_weak(count, count == share ? kDying : count - share,
                                                  std::memory_order_acq_rel)) {
        }
        if (count == share) {
            if (Forks::IsCopy()) return 0;
            FinalRelease();
            if (references_.fetch_add(kOver, std::memory_order_acq_rel) != kDying) return 0;
        } else if (count - share != kDying + kOver) {
            return OwnersIn(count - share);
        }
        references_.fetch_add(kOver, std::memory_order_relaxed);    // the destructor may take and drop some too
        delete static_cast<Derived*>(this);
        return 0;
    }

    std::atomic<uint64_t> references_{1};
    std::atomic<Link*> link_{nullptr};
    IUnknown* outer_ = nullptr;
    Inner inner_{this};
};

// Whether two pointers name one object, whatever interfaces they are.
inline bool IsSameObject(IUnknown* a, IUnknown* b) {
    return a == b || (a && b && QueryFor<IUnknown>(a) == QueryFor<IUnknown>(b));
}

}    // namespace nolvaret
