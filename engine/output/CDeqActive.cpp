#include "output/CDeqActive.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <string>

#include "packer/IZPackerImpl.h"
#include "packer/ReceiverAnswer.h"
#include "platform/com/Weak.h"
#include "proptree/Option.h"

namespace nolvaret {
namespace {

constexpr Undeclared<int32_t> kCurrent{"buffer.current"};
constexpr Undeclared<int32_t> kMaximum{"buffer.max"};
constexpr Undeclared<int32_t> kMinimum{"buffer.min"};
constexpr Undeclared<int32_t> kOverflow{"buffer.overflow"};

constexpr std::chrono::milliseconds kRecallCheck{5};

struct Item {
    std::optional<std::u16string> channel;
    ComPtr<IUnknown> source;
    ComPtr<IZFFrame_I> frame;    // null: the end of the stream
    uint32_t flags = 0;
    std::function<bool()> isFlushed{};    // by its source, which clears the buffer a moment later

    const char16_t* Channel() const { return channel ? channel->c_str() : nullptr; }
};

}    // namespace

// Shared with the thread, which may still be in a client's callback when the owner has gone.
class CDeqActive::State {
public:
    State(IUnknown* owner, PropertyTree& tree, FrameTarget onFrame, EndTarget onEnd)
        : owner_(QueryFor<IZLink_I>(owner)), onFrame_(std::move(onFrame)), onEnd_(std::move(onEnd)) {
        current_.Bind(tree, kCurrent, "stat");
        maximumStatistic_.Bind(tree, kMaximum, "stat");
        minimumStatistic_.Bind(tree, kMinimum, "stat");
        overflow_.Bind(tree, kOverflow, "stat");
    }

    void SetMaximum(int32_t frames) {
        Hold hold(lock_);
        if (!maximum_) {
            current_.Set(-1);
            overflow_.Set(0);
            minimumStatistic_.Set(0);
        }
        maximum_ = std::max(frames, 0);
        maximumStatistic_.Set(frames);
        room_.notify_all();
    }

    HRESULT Push(Item item) {
        Hold hold(lock_);
        if (restingSource_ && restingSource_ == item.source) return OUTPUT_E_HANDLED;
        if (item.frame && IsFull()) {
            while (IsFull() && !stopped_ && !IsDeliveryRecalled()) room_.wait_for(hold, kRecallCheck);
            if (IsFull() || stopped_) overflow_.Set(overflow_.Get() + 1);
        }
        // Recalled: its source closes, has left, or has been sent elsewhere.
        if (stopped_ || IsDeliveryRecalled()) return E_ABORT;
        items_.push_back(std::make_shared<const Item>(std::move(item)));
        WriteCount();
        return S_OK;
    }

    std::optional<int64_t> Clear(bool stop) {
        Items cleared;
        {
            Hold hold(lock_);
            cleared = DropItems();
            stopped_ |= stop;
        }
        if (cleared.empty() || !cleared.front()->frame) return std::nullopt;
        Z_TIME time{};
        cleared.front()->frame->FrameTimeGet(&time);
        return time.rtStartTime;
    }

    void Start() {
        Hold hold(lock_);
        stopped_ = false;
    }

    int32_t GetCount(int32_t* maximum) const {
        Hold hold(lock_);
        if (maximum) *maximum = maximum_.value_or(0);
        return static_cast<int32_t>(items_.size());
    }

    void Run(ThreadControl& thread) {
        while (thread.Wait())
            while (thread.Runs() && DeliverNext(thread)) {
            }
    }

private:
    using Items = std::deque<std::shared_ptr<const Item>>;

    bool IsFull() const REQUIRES(lock_) { return maximum_ > 0 && static_cast<int32_t>(items_.size()) >= maximum_; }
    void WriteCount() REQUIRES(lock_) { current_.Set(static_cast<int32_t>(items_.size())); }

    // With what was in it, to be released without the lock.
    Items DropItems() REQUIRES(lock_) {
        restingSource_.Reset();
        Items dropped;
        dropped.swap(items_);
        WriteCount();
        room_.notify_all();
        return dropped;
    }

    // It stays in the queue until it is taken, so that a clear finds it.
    bool DeliverNext(ThreadControl& thread) {
        std::shared_ptr<const Item> item;
        {
            Hold hold(lock_);
            if (items_.empty()) return false;
            item = items_.front();
        }
        Z_TIME time{};
        if (item->frame) item->frame->FrameTimeGet(&time);
        const HRESULT hr = item->isFlushed() ? E_ABORT : Deliver(*item);
        const ReceiverAnswer answer = UnderstandAnswer(hr, !item->frame || (time.eFFlags & eZFF_Last));
        if (answer == ReceiverAnswer::NotTaken) {
            thread.Sleep(kMillisecond);
            return true;
        }
        Items behind;
        Hold hold(lock_);
        if (items_.empty() || items_.front() != item)
            return true;    // a flush came meanwhile, or another source goes on
        if (answer == ReceiverAnswer::HandledEnd) {
            behind = DropItems();
            restingSource_ = item->source;    // it hears of it with its next frame
        } else {
            items_.pop_front();
            WriteCount();
            room_.notify_all();
        }
        return true;
    }

    HRESULT Deliver(const Item& item) {
        const Borrowed alive(owner_.Get());
        if (!alive) return S_FALSE;
        const KeptFrameScope kept(item.isFlushed);
        return item.frame ? onFrame_(item.Channel(), item.source.Get(), item.frame.Get())
                          : onEnd_(item.Channel(), item.source.Get(), item.flags);
    }

    const ComPtr<IZLink_I> owner_;
    const FrameTarget onFrame_;
    const EndTarget onEnd_;

    mutable Lock lock_;
    std::condition_variable_any room_;
    Items items_ GUARDED_BY(lock_);
    std::optional<int32_t> maximum_ GUARDED_BY(lock_);
    bool stopped_ GUARDED_BY(lock_) = false;
    ComPtr<IUnknown> restingSource_ GUARDED_BY(lock_);    // has come to its end, until a clear
    Bound<int32_t> current_, maximumStatistic_, minimumStatistic_, overflow_;
};

CDeqActive::CDeqActive(IUnknown* owner, PropertyTree& tree, FrameTarget onFrame, EndTarget onEnd)
    : state_(std::make_shared<State>(owner, tree, std::move(onFrame), std::move(onEnd))) {}

CDeqActive::~CDeqActive() { Clear(true); }

void CDeqActive::SetMaximum(int32_t frames) { state_->SetMaximum(frames); }

HRESULT CDeqActive::Push(const char16_t* channel, IUnknown* source, IZFFrame_I* frame, uint32_t flags) {
    if (thread_.GetState() == WorkerThread::State::None) {
        state_->Start();
        // Without the thread the buffer would fill, and the reader would wait for ever.
        if (FAILED(thread_.Start("frame buffer", [state = state_](ThreadControl& thread) { state->Run(thread); })))
            return E_ABORT;
    }
    Item item{{}, ComPtr<IUnknown>(source), ComPtr<IZFFrame_I>(frame), flags, WatchForFlush()};
    if (channel) item.channel = channel;
    const HRESULT hr = state_->Push(std::move(item));
    if (hr == S_OK) thread_.Signal();
    return hr;
}

std::optional<int64_t> CDeqActive::Clear(bool stopThread, uint32_t waitMs) {
    const std::optional<int64_t> first = state_->Clear(stopThread);
    if (stopThread) thread_.Stop(waitMs);
    return first;
}

int32_t CDeqActive::GetCount(int32_t* maximum) const { return state_->GetCount(maximum); }

}    // namespace nolvaret
