/*
 * Lets the streaming thread deliver one frame at a time, and only while the steering calls allow
 * it. PutFrame and PutEnd note the number of the current stretch and go through Offer, which
 * sleeps on wake_ until delivery is allowed. The steering calls change the state under the same
 * lock and wake it to look again. A flush raises the number, so a delivery that began before it is
 * given up even if it wakes after the flush has ended.
 */
#include "readers/DeliveryGate.h"

#include <chrono>
#include <utility>

#include "foundation/RefTime.h"
#include "packer/FrameOutlet.h"

namespace nolvaret {

// ---- On the streaming thread ----

HRESULT DeliveryGate::PutFrame(FrameOutlet& outlet, IUnknown* self, IZFFrame_I* frame) {
    ComPtr<IZFFrame_I> due(frame);
    uint64_t stretch;
    {
        Hold hold(lock_);
        stretch = stretch_;
        if (IsOver(stretch)) return E_ABORT;
        // With frames A, B and C: A is kept and nothing goes out, B sends A, C sends B, and PutEnd
        // sends C with the flag.
        if (marksLast_) std::swap(due, held_);
    }
    return !due || OfferFrame(stretch, outlet, self, due.Get()) ? S_OK : E_ABORT;
}

HRESULT DeliveryGate::PutEnd(FrameOutlet& outlet, IUnknown* self) {
    ComPtr<IZFFrame_I> last;
    uint64_t stretch;
    {
        Hold hold(lock_);
        stretch = stretch_;
        std::swap(last, held_);
    }
    if (last) {
        Z_TIME time{};
        last->FrameTimeGet(&time);
        time.eFFlags |= eZFF_Last;
        last->FrameTimeSet(&time);
        if (OfferFrame(stretch, outlet, self, last.Get()) == Answer::HandledEnd) return S_OK;
    }
    return Offer(stretch, true, [&] { return outlet.PutEOS(self, self, 0); }) ? S_OK : E_ABORT;
}

std::optional<DeliveryGate::Answer> DeliveryGate::Offer(uint64_t stretch, bool isLast,
                                                        const std::function<HRESULT()>& put) {
    Hold hold(lock_);
    for (;;) {
        while (!IsOver(stretch) && !MayDeliver()) wake_.wait(hold);
        if (IsOver(stretch)) return std::nullopt;
        // Noted before unlocking, since a steering call may wake rest_ while put() runs; Begin
        // gets the moment from before that.
        const uint64_t moment = rest_.Moment();
        hold.unlock();
        const Answer answer = UnderstandAnswer(put(), isLast);
        hold.lock();
        if (answer == Answer::HandledEnd || answer == Answer::NotTaken) rest_.Begin(moment);
        if (answer != Answer::NotTaken) return answer;
    }
}

std::optional<DeliveryGate::Answer> DeliveryGate::OfferFrame(uint64_t stretch, FrameOutlet& outlet, IUnknown* self,
                                                             IZFFrame_I* frame) {
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    const std::optional<Answer> answer =
        Offer(stretch, time.eFFlags & eZFF_Last, [&] { return outlet.PutFrame(self, self, frame); });
    if (answer != Answer::Lost) return answer;
    // A lost frame still takes its time: one from 1.00 s to 1.04 s holds the thread for 40 ms. The
    // deadline is fixed, so wake-ups don't lengthen it.
    const auto until = std::chrono::steady_clock::now() + ToDuration(time.rtEndTime - time.rtStartTime);
    Hold hold(lock_);
    while (!IsOver(stretch) && wake_.wait_until(hold, until) != std::cv_status::timeout) {
    }
    return answer;
}

// ---- Steering ----

void DeliveryGate::OnFlush(bool begin) {
    // Declared before the lock, so the frame is released after unlocking.
    ComPtr<IZFFrame_I> dropped;
    Hold hold(lock_);
    flushing_ = begin;
    if (!begin) return;
    ++stretch_;
    std::swap(dropped, held_);
    wake_.notify_all();
}

bool DeliveryGate::IsClosed() {
    Hold hold(lock_);
    return closed_;
}

uint64_t DeliveryGate::Flushes() {
    Hold hold(lock_);
    return stretch_;
}

bool DeliveryGate::Play(bool play) {
    Hold hold(lock_);
    if (play) rest_.WakeUp();
    wake_.notify_all();
    return std::exchange(playing_, play) != play;
}

void DeliveryGate::SetConnected(bool connected) {
    Hold hold(lock_);
    connected_ = connected;
    if (connected) rest_.WakeUp();
    wake_.notify_all();
}

void DeliveryGate::SetSeeking(bool seeking) {
    Hold hold(lock_);
    seeking_ = seeking;
    // Only the beginning ends a rest; delivery then waits for seeking_ to be cleared.
    if (seeking) rest_.WakeUp();
    wake_.notify_all();
}

void DeliveryGate::Close() {
    ComPtr<IZFFrame_I> dropped;
    Hold hold(lock_);
    closed_ = true;
    std::swap(dropped, held_);
    wake_.notify_all();
}

}    // namespace nolvaret
