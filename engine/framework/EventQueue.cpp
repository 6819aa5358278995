/*
 * Senders append records under lock_, and one deliverer at a time, the event thread or the thread
 * with the events window, takes the oldest, calls the listeners without the lock and then marks it
 * settled, which wakes its sender. The turn is busy_: Take sets it and Deliver gives it back, so
 * records go out one after the other. WakeDeliverer chooses who is next, the window before the
 * thread. A deliverer that hangs loses its turn in LeaveBusy, which puts a copy of its record back
 * in front. Open has to come first, as Put refuses records while the queue is closed.
 */
#include "framework/EventQueue.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "foundation/CallAside.h"
#include "framework/HeardEvent.h"
#include "platform/system/ComCall.h"
#include "platform/system/Thread.h"
#include "platform/system/ThreadMessages.h"

namespace nolvaret {
namespace {

constexpr size_t kMaxRecords = 1024;
// 536,870,912 still fits the int in which the shift is done; from 2048 << 20 on it would not.
constexpr int64_t kMaxBytes = 512 << 20;

}    // namespace

HRESULT EventQueue::Put(Record record, bool wait) {
    auto put = std::make_shared<Record>(std::move(record));
    // The record owns its watch, so a strong pointer back to the record would keep both for ever.
    if (wait)
        put->watch = std::make_shared<const LockWatch>([queue = weak_from_this(), record = std::weak_ptr(put)] {
            if (const auto self = queue.lock()) self->EndWaitFor(record.lock());
        });
    std::vector<RecordPtr> dropped;    // ends after the lock: frames and objects go with it
    Hold hold(lock_);
    if (closed_) return S_FALSE;
    records_.push_back(put);
    bytes_ += put->bytes;
    DropOldest(dropped);
    WakeDeliverer();

    auto isHere = [](const DelivererPtr& deliverer) {
        return deliverer && deliverer->thread == std::this_thread::get_id();
    };
    // A thread that puts an event from inside its own delivery would wait for itself.
    if (!wait || noWait_ || isHere(busy_) || isHere(thread_)) return S_OK;
    if (const DelivererPtr window = window_; isHere(window)) {
        // Only this object's records: the sender may hold locks that the sinks of others don't expect.
        const size_t waiting = records_.size();
        // ProcessEventQueue takes the lock for itself. The count includes the new record, which
        // stands last, so the older ones go out before it.
        hold.unlock();
        ProcessEventQueue(window, waiting);
        return S_OK;
    }
    const auto until = std::chrono::steady_clock::now() + kHandlersReturn;
    // A count rather than noWait_ alone: if Open follows EndWaits before this thread wakes,
    // noWait_ is false again, but the count has changed.
    const uint32_t releases = releases_;
    while (!put->settled && releases == releases_)
        if (settled_.wait_until(hold, until) == std::cv_status::timeout) break;
    return S_OK;
}

void EventQueue::EndWaitFor(const RecordPtr& record) {
    Hold hold(lock_);
    if (record) record->settled = true;
    settled_.notify_all();
}

void EventQueue::DropOldest(std::vector<RecordPtr>& dropped) {
    while (records_.size() > kMaxRecords) dropped.push_back(TakeAt(0));
    // Records without bytes are passed over, and the newest one stays even if it alone is above
    // the limit. With 0, 300, 0 and 300 MB, index 1 goes and 300 MB are left. After a drop the
    // index stands still, as the next record has moved to it.
    for (size_t index = 0; bytes_ > kMaxBytes && index + 1 < records_.size();) {
        if (records_[index]->bytes > 0) {
            dropped.push_back(TakeAt(index));
        } else {
            ++index;
        }
    }
    for (auto& record : dropped) record->settled = true;
    if (!dropped.empty()) settled_.notify_all();
}

EventQueue::RecordPtr EventQueue::TakeAt(size_t index) {
    RecordPtr record = std::move(records_[index]);
    records_.erase(records_.begin() + static_cast<ptrdiff_t>(index));
    bytes_ -= record->bytes;
    return record;
}

// ---- Delivery ----

void EventQueue::WakeDeliverer() {
    if (records_.empty() || PostToWindow()) return;
    if (!thread_) StartThread();
    queued_.notify_all();
}

EventQueue::RecordPtr EventQueue::Take(const DelivererPtr& deliverer) {
    // With a window the event thread gets nothing here, even if it still runs.
    if (deliverer != (window_ ? window_ : thread_) || busy_ || records_.empty()) return nullptr;
    busy_ = deliverer;
    return deliverer->inHand = TakeAt(0);
}

void EventQueue::Deliver(Record& record, const DelivererPtr& deliverer) {
    ComCall([&] {
        const LockWatch::Work scope(record.watch);
        CallAudience(record, *deliverer);
        return S_OK;
    });
    Hold hold(lock_);
    record.settled = true;
    // After LeaveBusy the turn may already be another deliverer's, and one that returns late
    // mustn't end that.
    if (busy_ == deliverer) busy_.reset();
    deliverer->inHand.reset();
    deliverer->isLate = false;
    settled_.notify_all();
    WakeDeliverer();    // it may be the other one's turn by now
}

void EventQueue::CallAudience(Record& record, const Deliverer& deliverer) {
    // The object is held only from here on. If it's gone already, the record ends untold.
    // LeaveBusy may copy the record meanwhile, hence the lock for the change.
    if (record.owner) {
        ComPtr<IUnknown> alive = ComPtr<IUnknown>::Attach(record.owner->LinkedObject_I());
        if (!alive) return;
        Hold hold(lock_);
        record.item.object = std::move(alive);
    }
    // HeardEvent keeps only views of these two texts, so they must be declared before it and
    // outlive it.
    const std::string event = record.item.event.Utf8(), param = record.item.param.Utf8();    // empty for a frame
    const HeardEvent heard(record.item.object.Get(), event, param);
    auto hasTurn = [&](const void* listener) {
        Hold hold(lock_);
        // Noted before the call, not after: if the listener hangs, the copy that LeaveBusy makes
        // already names it, and the next deliverer passes it over.
        return !deliverer.isAbandoned && record.told.insert(listener).second;
    };
    if (record.forCallbacks) audience_->CallCallbacks(record.item, hasTurn);
    audience_->CallSinks(record.item, hasTurn);
}

// ---- The event thread ----

// Not a WorkerThread: a client may close the object and start it again from inside a call of the old thread.
void EventQueue::StartThread() {
    // The caller holds lock_, so the new thread can't compare itself with thread_ in WaitForRecord
    // before that is set below.
    auto thread = std::make_shared<Deliverer>();
    HRESULT hr = ComCall([&] {
        std::thread started([self = shared_from_this(), thread] { self->EventThreadProc(thread); });
        thread->thread = started.get_id();
        started.detach();
        return S_OK;
    });
    if (SUCCEEDED(hr)) thread_ = std::move(thread);    // else the record waits for the next one's thread
}

void EventQueue::EventThreadProc(const DelivererPtr& thread) {
    BeginThread("events");
    while (RecordPtr record = WaitForRecord(thread)) Deliver(*record, thread);    // a record's end may be the object's
}

EventQueue::RecordPtr EventQueue::WaitForRecord(const DelivererPtr& thread) {
    Hold hold(lock_);
    // Once LeaveBusy or a later thread has changed thread_, this one ends without touching the
    // queue.
    while (thread == thread_) {
        if (RecordPtr record = Take(thread)) return record;
        // Asked only after Take gave nothing, so events that can be delivered go out before the
        // thread ends. Stop may be waiting for thread_ to become null.
        if (closed_) {
            thread_.reset();
            settled_.notify_all();
        } else {
            queued_.wait(hold);
        }
    }
    return nullptr;
}

void EventQueue::GoOnWithout(const EventAudience::Threads& threads) {
    Hold hold(lock_);
    if (!thread_ || busy_ != thread_ || std::ranges::find(threads, thread_->thread) == threads.end()) return;
    LeaveBusy();
    WakeDeliverer();
}

// Another deliverer takes its place, also for the other listeners of what it has in hand.
void EventQueue::LeaveBusy() {
    // The copy takes `told` along, so nobody is called twice. TakeAt had subtracted the bytes, so
    // they are added again.
    const auto rest = std::make_shared<Record>(*busy_->inHand);    // that thread still reads its own
    if (rest->owner) rest->item.object.Reset();
    records_.insert(records_.begin(), rest);
    bytes_ += rest->bytes;
    busy_->isAbandoned = true;
    if (busy_ == thread_) thread_.reset();
    busy_.reset();
}

// ---- The events window ----

void EventQueue::CreateEventsWindow() {
    std::shared_ptr<ThreadMessages> messages = ThreadMessages::OfThisThread();
    Hold hold(lock_);
    if (!messages || (window_ && !window_->messages->IsClosed())) return;
    window_ = std::make_shared<Deliverer>();
    window_->thread = std::this_thread::get_id();
    window_->messages = std::move(messages);
    WakeDeliverer();
}

void EventQueue::ShareEventsWindowOf(const EventQueue& other) {
    // The other queue's lock is free again before ours is taken. Two queues that share with each
    // other at once thus can't block each other.
    DelivererPtr window = other.NewWindow();
    Hold hold(lock_);
    window_ = std::move(window);
}

EventQueue::DelivererPtr EventQueue::NewWindow() const {
    auto made = std::make_shared<Deliverer>();
    Hold hold(lock_);
    if (!window_) return nullptr;
    made->thread = window_->thread;
    made->messages = window_->messages;
    return made;
}

void EventQueue::DestroyEventsWindow() {
    Hold hold(lock_);
    window_.reset();
    // What the window hadn't delivered goes to the event thread. A message still on its way finds
    // another window_ and does nothing.
    WakeDeliverer();
}

// False without a window, and when its thread takes no more messages: the window is gone then.
bool EventQueue::PostToWindow() {
    if (!window_) return false;
    auto message = [queue = weak_from_this(), window = std::weak_ptr(window_)](bool isClosing) {
        if (const auto self = queue.lock()) self->OnMessage(window.lock(), isClosing);
    };
    // One message is enough for many records, since OnMessage counts what waits when it arrives.
    if (!window_->isPosted) window_->isPosted = window_->messages->Post(std::move(message));
    if (!window_->isPosted) window_.reset();
    return window_ != nullptr;
}

void EventQueue::OnMessage(const DelivererPtr& window, bool isClosing) {
    size_t waiting = 0;
    {
        Hold hold(lock_);
        if (!window || window != window_) return;
        // Cleared before the delivery, so that a record put meanwhile posts a new message.
        window->isPosted = false;
        if (isClosing) return WakeDeliverer();
        waiting = records_.size();
    }
    ProcessEventQueue(window, waiting);
}

// Not those that come meanwhile, or a slow sink would keep the thread from its other work for ever.
void EventQueue::ProcessEventQueue(const DelivererPtr& window, size_t most) {
    const auto self = shared_from_this();    // a sink may release the object
    for (; most > 0; --most) {
        RecordPtr record;
        {
            Hold hold(lock_);
            record = Take(window);
        }
        // Also when a handler dispatches messages inside a call: busy_ is set then, and Deliver
        // wakes the deliverer for the rest.
        if (!record) return;
        Deliver(*record, window);
    }
}

// ---- Life ----

void EventQueue::Open() {
    DelivererPtr window = NewWindow();
    Hold hold(lock_);
    // The hung call keeps the old Deliverer, and the window's thread goes on with a new one. This
    // must precede LeaveBusy, which clears busy_.
    if (busy_ && busy_->isLate) {
        if (busy_ == window_) window_ = std::move(window);
        LeaveBusy();
    }
    closed_ = noWait_ = false;
    WakeDeliverer();
}

void EventQueue::EndWaits() {
    Hold hold(lock_);
    noWait_ = true;
    ++releases_;
    settled_.notify_all();
}

void EventQueue::Close() {
    std::vector<RecordPtr> dropped;    // ends after the lock
    Hold hold(lock_);
    CloseQueue(dropped);
}

void EventQueue::CloseQueue(std::vector<RecordPtr>& dropped) {
    closed_ = true;
    // The frames taken below aren't marked as settled; it is this count that lets their senders
    // go.
    ++releases_;
    // From the back, since TakeAt moves only the records behind the index, which were looked at
    // already.
    for (size_t index = records_.size(); index-- > 0;)
        if (records_[index]->item.kind == EventItem::Frame) dropped.push_back(TakeAt(index));
    settled_.notify_all();
    queued_.notify_all();
}

void EventQueue::Stop() {
    std::vector<RecordPtr> dropped;    // ends after the lock
    Hold hold(lock_);
    CloseQueue(dropped);
    auto isHere = [](const DelivererPtr& deliverer) {
        return deliverer && deliverer->thread == std::this_thread::get_id();
    };
    const bool isForAll = !window_ && !StepScope::IsHere();    // handlers may need the locks of a step
    // Only compared, never read: the record may have ended by then.
    const Record* call = busy_ ? busy_->inHand.get() : nullptr;
    const auto until = std::chrono::steady_clock::now() + kHandlersReturn;
    bool waits = !isHere(thread_) && !isHere(busy_) && !(busy_ && busy_->isLate);
    while (waits && (isForAll ? thread_ || busy_ : busy_ && busy_->inHand.get() == call))
        waits = settled_.wait_until(hold, until) != std::cv_status::timeout;
    // Without a wait, or after a timeout, the call is still under way. Deliver clears the mark if
    // it returns before the next Open.
    if (busy_ && !waits) busy_->isLate = true;
}

void EventQueue::Clear() {
    std::vector<RecordPtr> gone;    // ends after the lock
    Hold hold(lock_);
    gone.swap(records_);
    bytes_ = 0;
    if (busy_ && busy_->thread != std::this_thread::get_id()) busy_->isAbandoned = true;
}

}    // namespace nolvaret
