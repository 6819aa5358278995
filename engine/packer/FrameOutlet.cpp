/*
 * Delivers frames, ends of stream and flushes from the current source to the connected receiver,
 * and blocks, refuses or aborts senders when that is not possible. A delivery puts a Delivery on
 * the stack, picks its target under lock_, and calls the receiver with the lock free. If the
 * receiver answers PACKER_E_NOT_NOW, the delivery may start over with a new target. Flushes, a
 * close and a new receiver or source wake the waiting senders, who then test everything again.
 * Close has to come before WaitIdle, which waits for the deliveries of other threads.
 */
#include "packer/FrameOutlet.h"

#include <algorithm>
#include <chrono>

#include "foundation/FrameFlags.h"
#include "packer/FrameDelivery.h"

namespace nolvaret {
namespace {

// Time alone can turn a delivery into one that a client keeps, so WaitIdle looks again at this
// interval instead of relying on wake_.
constexpr std::chrono::milliseconds kLookForClients{20};

}    // namespace

bool FrameOutlet::IsThreadDelivering(IUnknown* self) {
    const Delivery* const delivery = Delivery::innermost;
    return delivery && (!self || delivery->Passes(self));
}

// The returned test holds the outlet and its present count, so it can still be asked after the
// delivery has returned. If the count is 4 now, a flush makes it 5 at its begin and 6 at its end,
// and the test stays true when the flush is over. Outside a delivery it stays false.
std::function<bool()> FrameOutlet::WatchThreadsFlush() {
    const Delivery* const delivery = Delivery::innermost;
    if (!delivery) return [] { return false; };
    return [outlet = delivery->Outlet().shared_from_this(), flushes = delivery->Outlet().Flushes()] {
        return outlet->Flushes() != flushes;
    };
}

// The search runs outward from the innermost delivery, so a recall at an outer packer also reaches
// code deep inside nested deliveries.
bool FrameOutlet::IsThreadRecalled() {
    if (isKeptFrameFlushed && (*isKeptFrameFlushed)()) return true;
    const Delivery* delivery = Delivery::innermost;
    while (delivery && !delivery->IsRecalled()) delivery = delivery->outer;
    return delivery != nullptr;
}

bool FrameOutlet::IsThreadAwaited() {
    const Delivery* delivery = Delivery::innermost;
    while (delivery && !delivery->IsAwaited()) delivery = delivery->outer;
    return delivery != nullptr;
}

bool FrameOutlet::IsThreadClosedOn(const std::vector<IUnknown*>& closing) {
    const Delivery* delivery = Delivery::innermost;
    while (delivery && !delivery->IsClosedOn(closing)) delivery = delivery->outer;
    return delivery != nullptr;
}

void FrameOutlet::Open() {
    Hold hold(lock_);
    stopped_ = false;
    flushing_ = false;
}

void FrameOutlet::Close() {
    // The references move into locals that outlive the Hold, because releasing one can run foreign
    // code that calls back in.
    ReceiverLink receiver, wanted;
    ComPtr<IUnknown> source, owner;
    {
        Hold hold(lock_);
        stopped_ = true;
        RecallOtherThreads();
        // A SetReceiver that is still flushing its receiver finds this count changed and does not
        // connect it to the closed packer.
        ++receiverChanges_;
        std::swap(receiver, receiver_);
        std::swap(wanted, wanted_);
        std::swap(source, source_);
        std::swap(owner, owner_);
        sourceAborted_ = false;
        newlyConnected_ = false;
        wake_.notify_all();
    }
    if (ComPtr<IZReceiver_I> old = receiver.Get()) old->ReceiverPutEOS_I(nullptr, nullptr, 0);
}

void FrameOutlet::WaitIdle() {
    Closer self(this);
    Hold hold(lock_);
    ++closers_;
    for (;;) {
        std::vector<const Delivery*> awaited = deliveries_;
        // Deliveries that a client keeps are left out, else a client that holds on to a frame
        // could block the close for as long as it likes.
        std::erase_if(awaited, [](const Delivery* delivery) { return ClientCall::IsKept(delivery->thread); });
        if (self.IsAwaitedByAll(awaited)) break;
        wake_.wait_for(hold, kLookForClients);
    }
    --closers_;
}

// A delivery still counts during the short wait after PACKER_E_NOT_NOW, because `to` is cleared
// only when the next attempt begins. The calling thread is left out, so a receiver that asks from
// inside a delivery does not find itself.
bool FrameOutlet::IsWithReceiver() {
    Hold hold(lock_);
    return std::any_of(deliveries_.begin(), deliveries_.end(), [](const Delivery* delivery) {
        return delivery->to && delivery->thread != std::this_thread::get_id();
    });
}

bool FrameOutlet::IsAwaitingReceiver() {
    Hold hold(lock_);
    return !receiver_ && std::any_of(deliveries_.begin(), deliveries_.end(), [](const Delivery* delivery) {
        return !delivery->to && delivery->thread != std::this_thread::get_id();
    });
}

HRESULT FrameOutlet::SetReceiver(IUnknown* receiver, bool endOldOne) {
    ReceiverLink next(receiver), previous, wanted = next;
    uint64_t change;
    {
        Hold hold(lock_);
        // An object that yields no link is not treated like null: it gets past this test even when
        // nothing is wanted, and the old receiver is disconnected.
        if (next == wanted_ && (next || !receiver)) return S_FALSE;
        std::swap(wanted, wanted_);
        std::swap(previous, receiver_);
        if (previous) RecallOtherThreads();
        // If this call makes the count 5 and another one makes it 6 during the flush below, the
        // test after the flush fails and the later call's receiver stays.
        change = ++receiverChanges_;
    }
    // With the lock free: both may wait for a thread that wants this packer.
    if (ComPtr<IZReceiver_I> old = endOldOne ? previous.Get() : nullptr) old->ReceiverPutEOS_I(nullptr, nullptr, 0);
    if (!next) return S_OK;
    // receiver_ is empty during this flush, so blocking senders wait and the new receiver gets
    // none of their frames before its flush is over.
    if (ComPtr<IZReceiver_I> coming = next.Get()) coming->ReceiverPutFlush_I(nullptr, nullptr, 0);

    Hold hold(lock_);
    if (change != receiverChanges_) return S_OK;    // a later call or a close has overtaken us
    std::swap(receiver_, next);
    newlyConnected_ = true;
    stopped_ = false;
    wake_.notify_all();
    return S_OK;
}

// The calling thread's own deliveries stay valid: a receiver that disconnects inside one has taken that frame, or
// passes an end of stream on after it.
void FrameOutlet::RecallOtherThreads() {
    ++recalls_;
    for (Delivery* own = Delivery::innermost; own; own = own->outer) own->ClearRecall(*this);
}

ComPtr<IZReceiver_I> FrameOutlet::Receiver() {
    Hold hold(lock_);
    return receiver_.Get();
}

bool FrameOutlet::Stopped() {
    Hold hold(lock_);
    return stopped_;
}

// Owner and name are replaced even when the source stays the same. The old references leave
// through locals declared before the Hold, and so are released after the lock is free.
void FrameOutlet::SetSource(IUnknown* owner, IUnknown* source, const char16_t* name) {
    ComPtr<IUnknown> nextOwner(owner), nextSource = QueryFor<IUnknown>(source);
    auto nextName = name ? std::make_shared<const std::u16string>(name) : nullptr;
    Hold hold(lock_);
    std::swap(owner_, nextOwner);
    std::swap(name_, nextName);
    if (nextSource == source_ && !sourceAborted_) return;
    std::swap(source_, nextSource);
    sourceAborted_ = false;
    wake_.notify_all();
}

void FrameOutlet::RenameSource(std::u16string_view name) {
    Hold hold(lock_);
    // A new string is made because deliveries in progress still point into the old one.
    if (name_ && *name_ != name) name_ = std::make_shared<const std::u16string>(name);
}

bool FrameOutlet::IsSource(IUnknown* object) {
    ComPtr<IUnknown> identity = QueryFor<IUnknown>(object);
    Hold hold(lock_);
    return MayDeliver(identity.Get());
}

// Only the current source can be aborted. Afterwards MayDeliver refuses every caller but null, and
// one that waits for a receiver wakes up with PACKER_E_NOT_CURRENT, until SetSource or Close
// clears the mark.
bool FrameOutlet::AbortSource(IUnknown* source) {
    ComPtr<IUnknown> identity = QueryFor<IUnknown>(source), aborted;
    Hold hold(lock_);
    if (!identity || identity != source_) return false;
    std::swap(aborted, source_);
    sourceAborted_ = true;
    wake_.notify_all();
    return true;
}

ComPtr<IUnknown> FrameOutlet::Owner() {
    Hold hold(lock_);
    return owner_;
}

std::u16string FrameOutlet::SourceName() {
    Hold hold(lock_);
    return name_ ? *name_ : std::u16string();
}

void FrameOutlet::SetNonBlocking(bool nonBlocking) {
    Hold hold(lock_);
    nonBlocking_ = nonBlocking;
}

void FrameOutlet::BeginFlush() {
    Hold hold(lock_);
    flushing_ = true;
    ++waitsEnded_;
    ++inputsEnded_;
    ++recalls_;
    wake_.notify_all();
}

// The counts move on again so that work begun during the flush is stale too: what started at 5
// finds 6. recalls_ stays, since BeginFlush has already recalled the frames downstream.
void FrameOutlet::EndFlush() {
    Hold hold(lock_);
    flushing_ = false;
    ++waitsEnded_;
    ++inputsEnded_;
    wake_.notify_all();
}

void FrameOutlet::AbortWaits() {
    Hold hold(lock_);
    ++waitsEnded_;
    wake_.notify_all();
}

uint64_t FrameOutlet::Flushes() {
    Hold hold(lock_);
    return inputsEnded_;
}

bool FrameOutlet::IsFlushed(uint64_t flushesThen) {
    Hold hold(lock_);
    return flushing_ || stopped_ || flushesThen != inputsEnded_;
}

// By a flush or a close that came while a client had the frame. Who made it waits for this thread.
bool FrameOutlet::IsSourceRecalled() const {
    const Delivery* delivery = Delivery::innermost;
    while (delivery && (delivery->IsOf(this) || !delivery->IsRecalled())) delivery = delivery->outer;
    return delivery != nullptr;
}

// A null caller passes at all times. With no source set, others pass too, unless the last source
// was aborted.
bool FrameOutlet::MayDeliver(IUnknown* caller) const {
    if (!caller) return true;
    return source_ ? source_ == caller : !sourceAborted_;
}

HRESULT FrameOutlet::Wait(bool noWait, IUnknown* caller, IUnknown* self, Target* target, bool* newlyConnected) {
    ComPtr<IUnknown> identity = QueryFor<IUnknown>(caller);
    Hold hold(lock_);
    // The count is taken now, so a flush that is already over does not matter here. PutFrame and
    // PutEOS pass the one in their Delivery instead, and so notice a flush that came between two
    // attempts.
    return Wait(hold, noWait, identity.Get(), self, waitsEnded_, target, newlyConnected);
}

// noWait skips the tests for source, flush and stop, and gives S_FALSE when there is no receiver.
HRESULT FrameOutlet::Wait(Hold& hold, bool noWait, IUnknown* caller, IUnknown* self, uint64_t flushes, Target* target,
                          bool* newlyConnected) {
    for (;;) {
        if (!noWait) {    // all again after every wake-up: the source may have changed along with the receiver
            if (!MayDeliver(caller)) return PACKER_E_NOT_CURRENT;
            if (flushing_ || flushes != waitsEnded_) return E_ABORT;
            if (stopped_) return PACKER_E_STOPPED;
        }
        target->receiver = receiver_.Borrow();
        if (target->receiver) break;
        if (noWait) return S_FALSE;
        // Whoever recalled the frame further up waits for this thread, so it has to go back
        // instead of sleeping until a receiver comes.
        if (IsSourceRecalled()) return E_ABORT;
        wake_.wait(hold);
    }
    target->owner = owner_ ? owner_ : ComPtr<IUnknown>(self);
    target->name = name_;
    if (newlyConnected) *newlyConnected = std::exchange(newlyConnected_, false);
    return S_OK;
}

// Sleeps for a millisecond at most, as a receiver that was busy does not report when it is ready.
// A frame needs its receiver to be still there, so a close ends it with PACKER_E_NO_RECEIVER; an
// end of stream gets PACKER_E_STOPPED unless a flush came too.
HRESULT FrameOutlet::WaitBeforeRetry(uint64_t flushes, bool needsReceiver) {
    Hold hold(lock_);
    wake_.wait_for(hold, std::chrono::milliseconds(1));
    if (needsReceiver && !receiver_) return PACKER_E_NO_RECEIVER;
    if (flushing_ || flushes != waitsEnded_) return E_ABORT;
    return stopped_ ? PACKER_E_STOPPED : S_OK;
}

HRESULT FrameOutlet::PutFrame(IUnknown* source, IUnknown* self, IZFFrame_I* frame) {
    Delivery delivery(*this, self);
    // The last references may be dropped here, and with them the packer's object: after that only this block is
    // touched.
    ComPtr<IUnknown> keep(self), caller = QueryFor<IUnknown>(source);
    Z_TIME time{};
    if (HRESULT hr = frame->FrameTimeGet(&time); FAILED(hr)) return hr;
    const bool runsOn = RunsOn(*frame, time.eFFlags);
    for (;;) {
        Target target;
        bool newlyConnected;
        HRESULT hr;
        {
            Hold hold(lock_);
            bool noWait = nonBlocking_ || runsOn;
            delivery.to = nullptr;
            hr = Wait(hold, noWait, caller.Get(), self, delivery.flushes, &target, nullptr);
            if (hr != S_OK) return hr;
            if (!noWait && IsThreadRecalled()) return E_ABORT;    // a frame from before the flush must not follow it
            // Taken only after the recall test: a frame that is given up must not use up the mark,
            // or the next one would reach the new receiver without a break.
            newlyConnected = std::exchange(newlyConnected_, false);
            delivery.to = target.receiver.Identity();
        }
        // The break is written into the frame itself, so it is still there when a retry finds the
        // mark already taken.
        if (newlyConnected) {
            time.eFFlags = WithBreak(time.eFFlags);
            frame->FrameTimeSet(&time);
        }
        hr = target.receiver->ReceiverPutFrame_I(target.Name(), target.owner.Get(), frame);
        if (hr != PACKER_E_NOT_NOW) return hr;
        if (IsSourceRecalled()) return E_ABORT;
        target = {};
        if (hr = WaitBeforeRetry(delivery.flushes, true); hr != S_OK) return hr;
    }
}

HRESULT FrameOutlet::PutEOS(IUnknown* source, IUnknown* self, uint32_t flags, EndWaits waits) {
    // An end without a source never waits for a receiver. UntilTaken does not either, but repeats
    // while the receiver answers PACKER_E_NOT_NOW; Never returns that answer at once.
    const bool noWait = waits != EndWaits::ForReceiver || !source;
    Delivery delivery(*this, self);
    ComPtr<IUnknown> keep(self), caller = QueryFor<IUnknown>(source);
    for (bool isAgain = false;; isAgain = true) {
        Target target;
        HRESULT hr;
        {
            Hold hold(lock_);
            delivery.to = nullptr;
            hr = Wait(hold, noWait || nonBlocking_, caller.Get(), self, delivery.flushes, &target, nullptr);
            if (isAgain) delivery.ClearRecall(*this);    // a receiver that was reconnected still needs this end
            delivery.to = target.receiver.Identity();
        }
        if (hr != S_OK) return source ? hr : PACKER_E_NO_RECEIVER;
        if (isAgain && IsThreadRecalled()) return E_ABORT;
        hr = target.receiver->ReceiverPutEOS_I(source ? target.Name() : nullptr, target.owner.Get(), flags);
        if (hr != PACKER_E_NOT_NOW || !source || waits == EndWaits::Never) return hr;
        target = {};
        // A lost receiver is no reason to give up here: the next round waits for another one, or
        // returns if it may not wait.
        if (hr = WaitBeforeRetry(delivery.flushes, false); hr != S_OK) return hr;
    }
}

HRESULT FrameOutlet::PutFlush(IUnknown* self, uint32_t flags) {
    Delivery delivery(*this, self);
    ComPtr<IUnknown> keep(self);
    Target target;
    {
        Hold hold(lock_);
        // The count of 0 is not looked at, because noWait skips that test. Having no receiver is a
        // success, as there is nothing to flush.
        if (Wait(hold, true, nullptr, self, 0, &target, nullptr) != S_OK) return S_OK;
        delivery.to = target.receiver.Identity();
    }
    target.receiver->ReceiverPutFlush_I(nullptr, target.owner.Get(), flags);
    return S_OK;
}

}    // namespace nolvaret
