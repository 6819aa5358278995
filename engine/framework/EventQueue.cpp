#include "framework/EventQueue.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "platform/system/ComCall.h"
#include "platform/system/Thread.h"

namespace nolvaret {
namespace {

constexpr size_t kMaxRecords = 1024;
constexpr int64_t kMaxBytes = 512 << 20;
constexpr std::chrono::milliseconds kMaxWait{1000};

}    // namespace

HRESULT EventQueue::Put(Record record, bool wait) {
    auto put = std::make_shared<Record>(std::move(record));
    std::vector<RecordPtr> dropped;    // ends after the lock: frames and objects go with it
    Hold hold(lock_);
    if (closed_) return S_FALSE;
    if (!thread_) StartThread();
    records_.push_back(put);
    bytes_ += put->bytes;
    DropOldest(dropped);
    queued_.notify_all();

    const bool onOwnThread = thread_ && thread_->id == std::this_thread::get_id();
    if (!wait || noWait_ || onOwnThread) return S_OK;
    const auto until = std::chrono::steady_clock::now() + kMaxWait;
    const uint32_t releases = releases_;
    while (!put->settled && releases == releases_)
        if (settled_.wait_until(hold, until) == std::cv_status::timeout) break;
    return S_OK;
}

void EventQueue::DropOldest(std::vector<RecordPtr>& dropped) {
    while (records_.size() > kMaxRecords) dropped.push_back(TakeAt(0));
    for (size_t place = 0; bytes_ > kMaxBytes && place + 1 < records_.size();) {
        if (records_[place]->bytes > 0) {
            dropped.push_back(TakeAt(place));
        } else {
            ++place;
        }
    }
    for (auto& record : dropped) record->settled = true;
    if (!dropped.empty()) settled_.notify_all();
}

EventQueue::RecordPtr EventQueue::TakeAt(size_t place) {
    RecordPtr record = std::move(records_[place]);
    records_.erase(records_.begin() + static_cast<ptrdiff_t>(place));
    bytes_ -= record->bytes;
    return record;
}

// ---- The thread ----

// Not a WorkerThread: a client may close the object and start it again from inside a call of the old thread.
void EventQueue::StartThread() {
    auto thread = std::make_shared<Thread>();
    HRESULT hr = ComCall([&] {
        std::thread started([self = shared_from_this(), thread] { self->Run(thread); });
        thread->id = started.get_id();
        started.detach();
        return S_OK;
    });
    if (SUCCEEDED(hr)) thread_ = std::move(thread);    // else the record waits for the next one's thread
}

void EventQueue::Run(const std::shared_ptr<Thread>& thread) {
    NameThread("events");
    while (RecordPtr record = Take(*thread)) {
        ComCall([&] { return Deliver(*record, *thread), S_OK; });
        Settle(*record);
    }    // the record's end may be that of the object
}

EventQueue::RecordPtr EventQueue::Take(Thread& thread) {
    Hold hold(lock_);
    while (thread.runs && records_.empty()) queued_.wait(hold);
    if (thread.runs) return TakeAt(0);
    thread.ended = true;
    settled_.notify_all();
    return nullptr;
}

void EventQueue::Deliver(Record& record, const Thread& thread) {
    if (record.owner) {
        record.item.object = ComPtr<IUnknown>::Attach(record.owner->LinkedObject_I());
        if (!record.item.object) return;
    }
    auto goesOn = [&] {
        Hold hold(lock_);
        return !thread.leftAlone;
    };
    if (record.forCallbacks) audience_->CallCallbacks(record.item, goesOn);
    audience_->CallSinks(record.item, goesOn);
}

void EventQueue::Settle(Record& record) {
    Hold hold(lock_);
    record.settled = true;
    settled_.notify_all();
}

// ---- Life ----

void EventQueue::Open() {
    Hold hold(lock_);
    closed_ = noWait_ = false;
}

void EventQueue::EndWaits() {
    Hold hold(lock_);
    noWait_ = true;
    ++releases_;
    settled_.notify_all();
}

void EventQueue::Close() {
    Hold hold(lock_);
    CloseQueue();
}

void EventQueue::CloseQueue() {
    closed_ = true;
    ++releases_;
    settled_.notify_all();
}

void EventQueue::Stop() {
    Hold hold(lock_);
    CloseQueue();
    std::shared_ptr<Thread> thread = std::exchange(thread_, nullptr);
    if (!thread) return;
    thread->runs = false;
    queued_.notify_all();
    if (thread->id == std::this_thread::get_id()) return;
    const auto until = std::chrono::steady_clock::now() + kMaxWait;
    while (!thread->ended && !thread->leftAlone)
        thread->leftAlone = settled_.wait_until(hold, until) == std::cv_status::timeout;
}

void EventQueue::Clear() {
    std::deque<RecordPtr> gone;    // ends after the lock
    Hold hold(lock_);
    gone.swap(records_);
    bytes_ = 0;
}

}    // namespace nolvaret
