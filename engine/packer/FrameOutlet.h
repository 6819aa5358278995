// The way out of a packer: which source may send, which receiver takes it, and the waits between the two.
#pragma once
#include <atomic>
#include <condition_variable>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "packer/ReceiverLink.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Any thread may call. Receivers and sources are never called or released with the lock held. Everybody inside a call
// shares the ownership of this block, so a delivery may end the packer's object.
class FrameOutlet {
public:
    // What a delivery goes to, for the time of the call.
    struct Target {
        ReceiverLink::Loan receiver;
        ComPtr<IUnknown> owner;                        // stands for the packer
        std::shared_ptr<const std::u16string> name;    // of the current source; null when it has none

        const char16_t* Name() const { return name ? name->c_str() : nullptr; }
    };

    // ---- Control ----
    void Open();
    // Refuses everything from now on, tells the receiver the end and lets go of it and of the source.
    void Close();
    // After Close: returns when all deliveries of other threads have left their receivers.
    void WaitIdle();
    // S_FALSE: it is the receiver already.
    HRESULT SetReceiver(IUnknown* receiver, bool endOldOne);
    ComPtr<IZReceiver_I> Receiver();
    bool Stopped();

    // No owner: the packer's own object.
    void SetSource(IUnknown* owner, IUnknown* source, const char16_t* name);
    bool IsSource(IUnknown* object);
    bool AbortSource(IUnknown* source);
    ComPtr<IUnknown> Owner();
    std::u16string SourceName();
    void SetNonBlocking(bool nonBlocking);

    // Every delivery and wait that is under way ends with E_ABORT; those that follow do too until EndFlush.
    void BeginFlush();
    // Ends those under way as well.
    void EndFlush();
    // Ends those under way alone, and leaves a flush as it is.
    void AbortWaits();
    uint64_t Flushes();                      // begun and ended ones so far
    bool IsFlushed(uint64_t flushesThen);    // since then, or still, or closed

    // ---- Deliveries; `self` is the packer's own object ----
    // newlyConnected, unless null, takes the mark of a receiver to which nothing was delivered yet.
    HRESULT Wait(bool noWait, IUnknown* caller, IUnknown* self, Target* target, bool* newlyConnected);
    HRESULT PutFrame(IUnknown* source, IUnknown* self, IZFFrame_I* frame);
    HRESULT PutEOS(IUnknown* source, IUnknown* self, uint32_t flags, bool noWait);
    HRESULT PutFlush(IUnknown* self, uint32_t flags);

    // See IsDeliveringThread.
    static bool DeliversHere(IUnknown* self);
    static bool RecalledHere();    // see IsDeliveryRecalled

private:
    class Delivery;
    class Closer;

    HRESULT Wait(Hold& hold, bool noWait, IUnknown* caller, IUnknown* self, uint64_t flushes, Target* target,
                 bool* newlyConnected) REQUIRES(lock_);
    bool MayDeliver(IUnknown* caller) const REQUIRES(lock_);
    void RecallOthers() REQUIRES(lock_);
    // The pause before the same call is made again: S_OK, or why it isn't.
    HRESULT Pause(uint64_t flushes, bool needsReceiver);

    Lock lock_;
    std::condition_variable_any wake_;    // whatever is below has changed
    bool stopped_ GUARDED_BY(lock_) = true;
    bool flushing_ GUARDED_BY(lock_) = false;
    std::atomic<uint64_t> recalls_{0};          // read by deliveries that have passed on
    uint64_t flushes_ GUARDED_BY(lock_) = 0;    // raised by each begin and end: a wait that sees it change gives up
    uint64_t sourceFlushes_ GUARDED_BY(lock_) = 0;    // the same without AbortWaits, which must cost no picture
    bool nonBlocking_ GUARDED_BY(lock_) = false;

    ReceiverLink receiver_ GUARDED_BY(lock_);    // connected
    ReceiverLink wanted_ GUARDED_BY(lock_);      // given last; it is connected once its flush is over
    uint64_t receiverCalls_ GUARDED_BY(lock_) = 0;
    bool newlyConnected_ GUARDED_BY(lock_) = false;

    ComPtr<IUnknown> source_ GUARDED_BY(lock_);       // the identity of the only sender we take; null: all
    bool sourceAborted_ GUARDED_BY(lock_) = false;    // takes nobody
    ComPtr<IUnknown> owner_ GUARDED_BY(lock_);
    std::shared_ptr<const std::u16string> name_ GUARDED_BY(lock_) = std::make_shared<std::u16string>(u"ZPacker");

    std::vector<std::thread::id> calls_ GUARDED_BY(lock_);    // deliveries in progress
    int closers_ GUARDED_BY(lock_) = 0;                       // threads that wait for their end
};

}    // namespace nolvaret
