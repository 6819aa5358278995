// The deliveries of each thread, and the threads that wait for the end of those of others. Part of FrameOutlet.cpp.
//
// Why a close looks for cycles: a list plays two items, A and B. A's frame is in the list, whose handler closes B; B's
// frame is in the list too, and its handler closes A. Each close waits for the delivery that the other one stands in.
// So a Closer counts a delivery as over when its thread waits, perhaps through others, for this Closer itself.
#pragma once
#include <algorithm>
#include <chrono>
#include <utility>

#include "packer/FrameOutlet.h"

namespace nolvaret {

// One call into the receiver, which WaitIdle waits for. Packers are chained, so a thread has a stack of these.
class FrameOutlet::Delivery {
public:
    Delivery(FrameOutlet& outlet, IUnknown* self) : self(self), outer(innermost), outlet_(outlet) {
        Hold hold(outlet_.lock_);
        outlet_.deliveries_.push_back(this);
        flushes = outlet_.waitsEnded_;
        recalls_ = outlet_.recalls_;
        innermost = this;
    }
    ~Delivery() {
        innermost = outer;
        Hold hold(outlet_.lock_);
        std::erase(outlet_.deliveries_, this);
        if (outlet_.closers_ > 0) outlet_.wake_.notify_all();
    }
    Delivery(const Delivery&) = delete;
    Delivery& operator=(const Delivery&) = delete;

    uint64_t flushes;    // at the start

    inline static thread_local Delivery* innermost = nullptr;    // of this thread
    // Identities: other threads compare them under locks, where a reference might be the last one.
    IUnknown* const self;
    IUnknown* to = nullptr;    // the receiver, while it has the call; changed under the outlet's lock
    Delivery* const outer;
    const std::thread::id thread = std::this_thread::get_id();

    bool IsRecalled() const { return recalls_ != outlet_.recalls_; }
    bool IsAwaited() const {
        Hold hold(outlet_.lock_);
        return outlet_.stopped_ || outlet_.flushing_ || flushes != outlet_.waitsEnded_;
    }
    bool IsClosedOn(const std::vector<IUnknown*>& closing) const {
        for (const IUnknown* identity : closing)
            if (identity == self || identity == to) return true;
        Hold hold(outlet_.lock_);
        return outlet_.closers_ > 0;
    }
    FrameOutlet& Outlet() const { return outlet_; }
    void ClearRecall(const FrameOutlet& outlet) {
        if (&outlet == &outlet_) recalls_ = outlet.recalls_;
    }

    // Whether this delivery, or one that it came from, passes that object.
    bool Passes(const IUnknown* identity) const {
        return identity == self || identity == to || (outer && outer->Passes(identity));
    }
    // Whether this delivery, or one that it came from, is of that packer.
    bool IsFor(const FrameOutlet* outlet) const { return IsOf(outlet) || (outer && outer->IsFor(outlet)); }
    bool IsOf(const FrameOutlet* outlet) const { return &outlet_ == outlet; }
    void WakeClosers() const {
        Hold hold(outlet_.lock_);
        outlet_.wake_.notify_all();
    }

private:
    FrameOutlet& outlet_;
    uint64_t recalls_;
};

// A thread that closes a packer, perhaps from inside a delivery of others. Two handlers may each close the packer
// that delivers to the other. Waiting would deadlock then, so WaitIdle looks for such cycles and doesn't wait in one.
class FrameOutlet::Closer {
public:
    explicit Closer(const FrameOutlet* closes) : closes_(closes) {
        {
            Hold hold(all);
            next_ = std::exchange(first, this);
        }
        for (const Delivery* own = delivery_; own; own = own->outer) own->WakeClosers();    // this may complete a cycle
    }
    ~Closer() {
        Hold hold(all);
        Closer** link = &first;
        while (*link != this) link = &(*link)->next_;
        *link = next_;
    }
    Closer(const Closer&) = delete;
    Closer& operator=(const Closer&) = delete;

    // Whether the thread of each of these waits for this one, or closes the same packer.
    bool IsAwaitedByAll(const std::vector<const Delivery*>& deliveries) {
        Hold hold(all);
        for (Closer* other = first; other; other = other->next_) other->waitsForUs_ = other == this;
        while (MarkNext()) {
        }
        return std::all_of(deliveries.begin(), deliveries.end(), [this](const Delivery* delivery) REQUIRES(all) {
            const Closer* other = first;
            while (other && other->thread_ != delivery->thread) other = other->next_;
            return other && (other->waitsForUs_ || other->closes_ == closes_);
        });
    }

private:
    // Marks one more closer that waits for a marked one; false when there is none.
    static bool MarkNext() REQUIRES(all) {
        for (Closer* other = first; other; other = other->next_) {
            if (other->waitsForUs_) continue;
            for (const Closer* marked = first; marked; marked = marked->next_)
                if (marked->waitsForUs_ && marked->delivery_ && marked->delivery_->IsFor(other->closes_))
                    return other->waitsForUs_ = true;
        }
        return false;
    }

    inline static Lock all;    // guards the list of closers; the lock of any packer > all
    inline static Closer* first GUARDED_BY(all) = nullptr;

    const FrameOutlet* const closes_;
    const std::thread::id thread_ = std::this_thread::get_id();
    const Delivery* const delivery_ = Delivery::innermost;
    Closer* next_ GUARDED_BY(all) = nullptr;
    bool waitsForUs_ GUARDED_BY(all) = false;
};

// A thread that is in a client's code with the frame that it delivers.
class ClientCall {
public:
    explicit ClientCall(IUnknown* identity) : object_(identity) {
        Hold hold(all);
        next_ = std::exchange(first, this);
    }
    ~ClientCall() {
        Hold hold(all);
        ClientCall** link = &first;
        while (*link != this) link = &(*link)->next_;
        *link = next_;
    }
    ClientCall(const ClientCall&) = delete;
    ClientCall& operator=(const ClientCall&) = delete;

    static bool IsInOne() {    // the calling thread
        Hold hold(all);
        const ClientCall* call = first;
        while (call && call->thread_ != std::this_thread::get_id()) call = call->next_;
        return call != nullptr;
    }
    template <class Test>
    static bool AnyOther(Test test) {    // of another thread
        Hold hold(all);
        for (const ClientCall* call = first; call; call = call->next_)
            if (call->thread_ != std::this_thread::get_id() && test(*call)) return true;
        return false;
    }
    // Whether that thread is in a client's code for so long that a close goes on without it.
    static bool IsKept(std::thread::id thread) {
        Hold hold(all);
        const ClientCall* call = first;
        while (call && !(call->thread_ == thread && call->LastsLong())) call = call->next_;
        return call != nullptr;
    }
    bool LastsLong() const { return Clock::now() - begin_ > kLongest; }
    bool BeganBefore(std::chrono::steady_clock::time_point time) const { return begin_ < time; }
    bool IsOf(const IUnknown* identity) const { return identity == object_; }
    bool HasFrameOf(const IUnknown* identity) const { return delivery_ && delivery_->Passes(identity); }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::seconds kLongest{1};

    inline static Lock all;    // a leaf
    inline static ClientCall* first GUARDED_BY(all) = nullptr;

    const Clock::time_point begin_ = Clock::now();
    IUnknown* const object_;    // alive as long as the call, and so is all on the delivery's way
    const FrameOutlet::Delivery* const delivery_ = FrameOutlet::Delivery::innermost;
    const std::thread::id thread_ = std::this_thread::get_id();
    ClientCall* next_ GUARDED_BY(all) = nullptr;
};

}    // namespace nolvaret
