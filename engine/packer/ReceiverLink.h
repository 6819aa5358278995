// A weak reference to the object that plays our frames.
#pragma once
#include "packer/PackerInterfaces.h"
#include "platform/com/Weak.h"

namespace nolvaret {

// That object usually owns us, so we don't own it: we keep its link, and take a reference for the time of a call. An
// object that gives no link is held by reference.
class ReceiverLink {
public:
    ReceiverLink() = default;
    // Empty when the object takes no frames.
    explicit ReceiverLink(IUnknown* object) {
        ComPtr<IZReceiver_I> receiver = QueryFor<IZReceiver_I>(object);
        if (!receiver) return;
        receiver_ = receiver.Get();
        identity_ = QueryFor<IUnknown>(object).Get();
        link_ = QueryFor<IZLink_I>(object);
        key_ = link_ ? ComPtr<IUnknown>(link_) : QueryFor<IUnknown>(object);
    }

    explicit operator bool() const { return receiver_ != nullptr; }
    // Whether both lead to one object. A new object at the address of a dead one is not equal to it.
    friend bool operator==(const ReceiverLink& a, const ReceiverLink& b) { return a.key_ == b.key_; }

    // Empty when the object has gone.
    ComPtr<IZReceiver_I> Get() const {
        if (!link_) return receiver_;
        ComPtr<IUnknown> alive = ComPtr<IUnknown>::Attach(link_->LinkedObject_I());
        return alive ? ComPtr<IZReceiver_I>(receiver_) : ComPtr<IZReceiver_I>();
    }

    // The receiver for the time of one call, which may last as long as a pause does.
    class Loan {
    public:
        explicit operator bool() const { return receiver_ != nullptr; }
        IZReceiver_I* Get() const { return receiver_; }
        IZReceiver_I* operator->() const { return receiver_; }
        IUnknown* Identity() const { return identity_; }

    private:
        friend class ReceiverLink;
        Borrowed borrowed_;
        ComPtr<IZReceiver_I> held_;    // without a link
        IZReceiver_I* receiver_ = nullptr;
        IUnknown* identity_ = nullptr;
    };
    Loan Borrow() const {
        Loan loan;
        loan.borrowed_ = Borrowed(link_.Get());
        if (!link_) loan.held_ = receiver_;
        if (link_ && !loan.borrowed_) return {};
        loan.receiver_ = receiver_;
        loan.identity_ = identity_;
        return loan;
    }

private:
    ComPtr<IUnknown> key_;    // the link, or the object itself: keeps the address ours
    ComPtr<IZLink_I> link_;
    IZReceiver_I* receiver_ = nullptr;
    IUnknown* identity_ = nullptr;
};

}    // namespace nolvaret
