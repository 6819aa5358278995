// An object's undelivered events and frames. The event thread delivers them, or, through the events window, a client's
// thread that dispatches its messages.
#pragma once
#include <condition_variable>
#include <memory>
#include <set>
#include <thread>
#include <vector>

#include "framework/EventAudience.h"

namespace nolvaret {

class LockWatch;
class ThreadMessages;

// Any thread may call. The thread holds the queue too: when a client doesn't return from a call, the owner goes on
// without it, and it ends whenever the client lets it.
class EventQueue : public std::enable_shared_from_this<EventQueue> {
public:
    explicit EventQueue(std::shared_ptr<EventAudience> audience) : audience_(std::move(audience)) {}

    struct Record {
        EventItem item;
        // Leads to the object that has this queue, in place of item.object: an undelivered record would keep it
        // alive for good.
        ComPtr<IZLink_I> owner{};
        bool forCallbacks = true;                    // false: they had it already
        int64_t bytes = 0;                           // of picture and sound
        bool settled = false;                        // delivered or dropped, or its sender needn't wait for that
        std::shared_ptr<const LockWatch> watch{};    // of a sender that waits
        std::set<const void*> told{};                // those who have had their turn
    };
    // Beyond 1024 records, or 512 MB of frames, the oldest ones are dropped. With `wait` the call lasts until the
    // record was delivered, or its handler needs a lock that the caller holds; 1000 ms at most. S_FALSE while the queue
    // is closed, as it is at first.
    HRESULT Put(Record record, bool wait);

    // The calling thread delivers from now on, if it has a message queue and no other thread has the window.
    void CreateEventsWindow();
    void ShareEventsWindowOf(const EventQueue& other);    // if it has one
    void DestroyEventsWindow();                           // the event thread takes over

    // These threads don't return from a listener that has left. If the event thread is one of them, another takes its
    // place, for the other listeners.
    void GoOnWithout(const EventAudience::Threads& threads);

    void Open();
    void EndWaits();    // until the next Open no sender waits
    // Drops the frames that wait. The events among them are still delivered; then the thread ends.
    void Close();
    // Closes, and waits 1000 ms at most for the event thread: in a step, and where there is a window, only for the call
    // that it is in; and not at all for the calling thread.
    void Stop();
    void Clear();    // the owner goes: no further handler is called, but by the calling thread

private:
    using RecordPtr = std::shared_ptr<Record>;
    // The event thread, or the events window.
    struct Deliverer {
        std::thread::id thread;
        std::shared_ptr<ThreadMessages> messages;    // of a window
        bool isPosted = false;                       // a message to it is on its way
        RecordPtr inHand{};                          // while it calls listeners
        bool isLate = false;         // a close went on without its present call: the next Open leaves it behind
        bool isAbandoned = false;    // it hangs, and the owner may have gone: it calls no further handler
    };
    using DelivererPtr = std::shared_ptr<Deliverer>;

    void EndWaitFor(const RecordPtr& record);
    DelivererPtr NewWindow() const;    // on the same thread, and not in a call; null without one
    void WakeDeliverer() REQUIRES(lock_);
    bool PostToWindow() REQUIRES(lock_);
    void OnMessage(const DelivererPtr& window, bool isClosing);
    void ProcessEventQueue(const DelivererPtr& window, size_t most);
    void StartThread() REQUIRES(lock_);
    void EventThreadProc(const DelivererPtr& thread);
    RecordPtr WaitForRecord(const DelivererPtr& thread);
    RecordPtr Take(const DelivererPtr& deliverer) REQUIRES(lock_);
    void Deliver(Record& record, const DelivererPtr& deliverer);
    void CallAudience(Record& record, const Deliverer& deliverer);
    void LeaveBusy() REQUIRES(lock_);
    void CloseQueue(std::vector<RecordPtr>& dropped) REQUIRES(lock_);
    void DropOldest(std::vector<RecordPtr>& dropped) REQUIRES(lock_);
    RecordPtr TakeAt(size_t index) REQUIRES(lock_);

    const std::shared_ptr<EventAudience> audience_;
    ModuleLock module_;    // the thread runs our code
    mutable Lock lock_;
    std::condition_variable_any queued_;     // wakes the thread
    std::condition_variable_any settled_;    // wakes senders, and Stop
    std::vector<RecordPtr> records_ GUARDED_BY(lock_);
    int64_t bytes_ GUARDED_BY(lock_) = 0;
    bool closed_ GUARDED_BY(lock_) = true;
    bool noWait_ GUARDED_BY(lock_) = false;
    uint32_t releases_ GUARDED_BY(lock_) = 0;                             // how often all waiting senders were let go
    DelivererPtr thread_ GUARDED_BY(lock_), window_ GUARDED_BY(lock_);    // the window comes first
    DelivererPtr busy_ GUARDED_BY(lock_);    // has taken a record: the next one waits for its end
};

}    // namespace nolvaret
