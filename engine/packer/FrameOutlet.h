// The way out of a packer: which source may send, which receiver takes it, and the waits between the two.
#pragma once
#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "packer/ReceiverLink.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Any thread may call. Receivers and sources are never called or released with the lock held. Each caller holds a
// shared_ptr to this block, so a receiver may release the packer's object inside a delivery.
class FrameOutlet : public std::enable_shared_from_this<FrameOutlet> {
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
    // Refuses all deliveries from now on, sends the receiver an end of stream, and releases it and the source.
    void Close();
    // After Close: returns when all deliveries of other threads have left their receivers, apart from those that a
    // client keeps for more than a second.
    void WaitIdle();
    bool IsWithReceiver();        // another thread is in a receiver with a delivery
    bool IsAwaitingReceiver();    // another thread has one, and there is no receiver
    // S_FALSE: it is the receiver already.
    HRESULT SetReceiver(IUnknown* receiver, bool endOldOne);
    ComPtr<IZReceiver_I> Receiver();
    bool Stopped();

    // No owner: the packer's own object.
    void SetSource(IUnknown* owner, IUnknown* source, const char16_t* name);
    void RenameSource(std::u16string_view name);    // unless it has none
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
    enum class EndWaits { ForReceiver, UntilTaken, Never };    // the first one also until it is taken
    HRESULT PutEOS(IUnknown* source, IUnknown* self, uint32_t flags, EndWaits waits = EndWaits::ForReceiver);
    HRESULT PutFlush(IUnknown* self, uint32_t flags);

    // See IsDeliveringThread.
    static bool IsThreadDelivering(IUnknown* self);
    static bool IsThreadRecalled();                                                          // see IsDeliveryRecalled
    static std::function<bool()> WatchThreadsFlush();                                        // see WatchForFlush
    inline static thread_local const std::function<bool()>* isKeptFrameFlushed = nullptr;    // see KeptFrameScope
    // See IsDeliveryClosedOn; `closing`: the identities of what is being closed.
    static bool IsThreadClosedOn(const std::vector<IUnknown*>& closing);
    static bool IsThreadAwaited();    // see IsDeliveryAwaited

private:
    friend class ClientCall;
    class Delivery;
    class Closer;

    HRESULT Wait(Hold& hold, bool noWait, IUnknown* caller, IUnknown* self, uint64_t flushes, Target* target,
                 bool* newlyConnected) REQUIRES(lock_);
    bool IsSourceRecalled() const;    // what the calling thread brings here was recalled further up
    bool MayDeliver(IUnknown* caller) const REQUIRES(lock_);
    void RecallOtherThreads() REQUIRES(lock_);
    // After PACKER_E_NOT_NOW: S_OK to try again, else the reason to give up.
    HRESULT WaitBeforeRetry(uint64_t flushes, bool needsReceiver);

    Lock lock_;
    std::condition_variable_any wake_;    // any of the members below has changed
    bool stopped_ GUARDED_BY(lock_) = true;
    bool flushing_ GUARDED_BY(lock_) = false;
    // What is under way remembers one of these counts, and is stale once that has changed:
    //
    //                                          BeginFlush  EndFlush  AbortWaits  disconnection
    //   waits for a receiver or a retry            x          x          x
    //   frames that the intake still works on      x          x
    //   frames downstream                          x                                 x
    uint64_t waitsEnded_ GUARDED_BY(lock_) = 0;
    uint64_t inputsEnded_ GUARDED_BY(lock_) = 0;
    std::atomic<uint64_t> recalls_{0};    // read without the lock, by deliveries that are downstream
    bool nonBlocking_ GUARDED_BY(lock_) = false;

    ReceiverLink receiver_ GUARDED_BY(lock_);           // connected
    ReceiverLink wanted_ GUARDED_BY(lock_);             // given last; it is connected once its flush is over
    uint64_t receiverChanges_ GUARDED_BY(lock_) = 0;    // counts SetReceiver and Close: the latest one wins
    bool newlyConnected_ GUARDED_BY(lock_) = false;

    ComPtr<IUnknown> source_ GUARDED_BY(lock_);       // the identity of the only sender we take; null: all
    bool sourceAborted_ GUARDED_BY(lock_) = false;    // every sender is refused
    ComPtr<IUnknown> owner_ GUARDED_BY(lock_);
    std::shared_ptr<const std::u16string> name_ GUARDED_BY(lock_) = std::make_shared<std::u16string>(u"ZPacker");

    std::vector<const Delivery*> deliveries_ GUARDED_BY(lock_);    // in progress
    int closers_ GUARDED_BY(lock_) = 0;                            // threads in WaitIdle
};

}    // namespace nolvaret
