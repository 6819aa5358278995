/*
 * Carries frames from any thread to a receiver that may block, by way of a short queue and one
 * delivery thread. Put and PutEnd change the queue under its lock and then wake the thread, which
 * delivers all waiting frames before an end. The thread shares ownership of the queue, so it can
 * outlive the LiveDelivery object.
 */
#include "family/live/LiveDelivery.h"

#include <nolvaret/ComPtr.h>

#include <deque>
#include <utility>

#include "foundation/FrameFlags.h"

namespace nolvaret {
namespace {

constexpr size_t kRoom = 2;
constexpr uint32_t kRetryEndMs = 40, kStopTimeoutMs = 1000;

}    // namespace

class LiveDelivery::Queue {
public:
    void Put(IZFFrame_I* frame) {
        Hold hold(lock_);
        hasEnd_ = false;
        frames_.emplace_back(frame);
        if (frames_.size() <= kRoom) return;
        frames_.pop_front();
        Z_TIME time{};
        // The break goes on the frame right after the gap: with A and B waiting, C pushes out A
        // and marks B.
        frames_.front()->FrameTimeGet(&time);
        time.eFFlags = WithBreak(time.eFFlags);
        frames_.front()->FrameTimeSet(&time);
    }
    ComPtr<IZFFrame_I> Take() {
        Hold hold(lock_);
        if (frames_.empty()) return nullptr;
        ComPtr<IZFFrame_I> frame = std::move(frames_.front());
        frames_.pop_front();
        return frame;
    }
    void PutEnd() {
        Hold hold(lock_);
        hasEnd_ = true;
    }
    bool TakeEnd() {
        Hold hold(lock_);
        // The flag is cleared only when no frame is left, so an end behind waiting frames isn't
        // lost.
        return frames_.empty() && std::exchange(hasEnd_, false);
    }

private:
    Lock lock_;
    std::deque<ComPtr<IZFFrame_I>> frames_ GUARDED_BY(lock_);
    bool hasEnd_ GUARDED_BY(lock_) = false;
};

LiveDelivery::LiveDelivery() : queue_(std::make_shared<Queue>()) {}

// The thread may sit in a client's call.
LiveDelivery::~LiveDelivery() { thread_.Stop(kStopTimeoutMs); }

HRESULT LiveDelivery::Start(Receiver receiver) {
    // Captures the queue and the receiver but not `this`, which may be gone while a receiver call
    // still runs.
    return thread_.Start("live deliver", [queue = queue_, receiver = std::move(receiver)](ThreadControl& thread) {
        bool owesEnd = false;
        while (thread.Runs()) {
            if (const ComPtr<IZFFrame_I> frame = queue->Take()) {
                owesEnd = false;
                receiver.putFrame(frame.Get());
                continue;
            }
            // TakeEnd has used up the flag, so owesEnd remembers an end that was refused. It is
            // tried again after 40 ms, or sooner on a signal, unless a frame comes first.
            if (queue->TakeEnd() || owesEnd) owesEnd = !receiver.putEnd();
            thread.Wait(owesEnd ? kRetryEndMs : kForever);
        }
    });
}

void LiveDelivery::Put(IZFFrame_I* frame) {
    queue_->Put(frame);
    thread_.Signal();
}

void LiveDelivery::PutEnd() {
    queue_->PutEnd();
    thread_.Signal();
}

}    // namespace nolvaret
