#include "output/CDeqActive.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <string>

#include "platform/com/Weak.h"
#include "proptree/Option.h"

namespace nolvaret {
namespace {

constexpr Undeclared<int32_t> kCurrent{"buffer.current"};
constexpr Undeclared<int32_t> kMaximum{"buffer.max"};
constexpr Undeclared<int32_t> kMinimum{"buffer.min"};
constexpr Undeclared<int32_t> kOverflow{"buffer.overflow"};

constexpr int32_t kStopped = -2;    // the answer of Push

struct Item {
    std::optional<std::u16string> channel;
    ComPtr<IUnknown> source;
    ComPtr<IZFFrame_I> frame;    // null: the end of the stream
    uint32_t flags = 0;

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

    void SetLimits(int32_t a, int32_t b, bool dropOldest) {
        Hold hold(lock_);
        if (!hasLimits_) {
            current_.Set(-1);
            overflow_.Set(0);
        }
        hasLimits_ = true;
        minimum_ = std::min(a, b);
        maximum_ = std::max(a, b);
        dropOldest_ = dropOldest;
        minimumStatistic_.Set(a);
        maximumStatistic_.Set(b);
        room_.notify_all();
    }

    int32_t Push(Item item) {
        Item dropped;
        Hold hold(lock_);
        if (item.frame && IsFull()) {
            while (IsFull() && !dropOldest_ && !stopped_) room_.wait(hold);
            if (IsFull() || stopped_) overflow_.Set(overflow_.Get() + 1);
            if (IsFull() && dropOldest_) {
                dropped = std::move(items_.front());
                items_.pop_front();
            }
        }
        if (stopped_) return kStopped;
        items_.push_back(std::move(item));
        return WriteCount();
    }

    bool NeedsWake(int32_t count) const {
        Hold hold(lock_);
        return count >= minimum_;
    }

    bool Clear(bool stop) {
        std::deque<Item> cleared;
        Hold hold(lock_);
        cleared.swap(items_);
        ++clears_;
        stopped_ |= stop;
        WriteCount();
        room_.notify_all();
        return !cleared.empty();
    }

    void Start() {
        Hold hold(lock_);
        stopped_ = false;
    }

    int32_t GetCount(int32_t* maximum) const {
        Hold hold(lock_);
        if (maximum) *maximum = maximum_;
        return static_cast<int32_t>(items_.size());
    }

    void Run(ThreadControl& thread) {
        while (thread.Wait())
            while (thread.Runs() && DeliverNext(thread)) {
            }
    }

private:
    bool IsFull() const REQUIRES(lock_) { return maximum_ > 0 && static_cast<int32_t>(items_.size()) >= maximum_; }

    int32_t WriteCount() REQUIRES(lock_) {
        const auto count = static_cast<int32_t>(items_.size());
        current_.Set(count);
        return count;
    }

    bool DeliverNext(ThreadControl& thread) {
        Item item;
        uint64_t clears;
        {
            Hold hold(lock_);
            if (items_.empty()) return false;
            item = std::move(items_.front());
            items_.pop_front();
            clears = clears_;
            WriteCount();
            room_.notify_all();
        }
        if (Deliver(item) != OUTPUT_E_OFF_AIR || !item.frame) return true;
        thread.Sleep(kMillisecond);
        PutBack(std::move(item), clears);
        return true;
    }

    HRESULT Deliver(const Item& item) {
        const Borrowed alive(owner_.Get());
        if (!alive) return S_FALSE;
        return item.frame ? onFrame_(item.Channel(), item.source.Get(), item.frame.Get())
                          : onEnd_(item.Channel(), item.source.Get(), item.flags);
    }

    void PutBack(Item item, uint64_t clears) {
        Hold hold(lock_);
        if (clears != clears_) return;    // a flush came meanwhile: the frame is stale
        items_.push_front(std::move(item));
        WriteCount();
    }

    const ComPtr<IZLink_I> owner_;
    const FrameTarget onFrame_;
    const EndTarget onEnd_;

    mutable Lock lock_;
    std::condition_variable_any room_;
    std::deque<Item> items_ GUARDED_BY(lock_);
    int32_t minimum_ GUARDED_BY(lock_) = 0, maximum_ GUARDED_BY(lock_) = 0;
    bool dropOldest_ GUARDED_BY(lock_) = true;
    bool hasLimits_ GUARDED_BY(lock_) = false;
    bool stopped_ GUARDED_BY(lock_) = false;
    uint64_t clears_ GUARDED_BY(lock_) = 0;
    Bound<int32_t> current_, maximumStatistic_, minimumStatistic_, overflow_;
};

void CDeqActive::Init(IUnknown* owner, PropertyTree& tree, FrameTarget onFrame, EndTarget onEnd) {
    state_ = std::make_shared<State>(owner, tree, std::move(onFrame), std::move(onEnd));
}

CDeqActive::~CDeqActive() {
    if (state_) Clear(true);
}

void CDeqActive::SetLimits(int32_t a, int32_t b, bool dropOldest) { state_->SetLimits(a, b, dropOldest); }

int32_t CDeqActive::Push(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
    return Push(channel, source, frame, 0);
}

int32_t CDeqActive::PushEnd(const char16_t* channel, IUnknown* source, uint32_t flags) {
    return Push(channel, source, nullptr, flags);
}

int32_t CDeqActive::Push(const char16_t* channel, IUnknown* source, IZFFrame_I* frame, uint32_t flags) {
    if (thread_.GetState() == WorkerThread::State::None) {
        state_->Start();
        // Without the thread the buffer would fill, and the reader would wait for ever.
        if (FAILED(thread_.Start("frame buffer", [state = state_](ThreadControl& thread) { state->Run(thread); })))
            return kStopped;
    }
    Item item{{}, ComPtr<IUnknown>(source), ComPtr<IZFFrame_I>(frame), flags};
    if (channel) item.channel = channel;
    const int32_t count = state_->Push(std::move(item));
    if (state_->NeedsWake(count)) thread_.Signal();
    return count;
}

bool CDeqActive::Clear(bool stopThread, uint32_t waitMs) {
    const bool had = state_->Clear(stopThread);
    if (stopThread) thread_.Stop(waitMs);
    return had;
}

int32_t CDeqActive::GetCount(int32_t* maximum) const { return state_->GetCount(maximum); }

}    // namespace nolvaret
