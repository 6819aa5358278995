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
        const std::optional<Answer> answer = OfferFrame(stretch, outlet, self, last.Get());
        if (answer == Answer::RangeEnded || answer == Answer::InTransition) return S_OK;    // or "EOF" would come twice
    }
    return Offer(stretch, [&] { return outlet.PutEOS(self, self, 0, false); }) ? S_OK : E_ABORT;
}

DeliveryGate::Answer DeliveryGate::Understand(HRESULT hr) {
    switch (hr) {
        case OUTPUT_E_HANDLED:
            return Answer::RangeEnded;
        case PLAYLIST_S_IN_TRANSITION:
            return Answer::InTransition;
        case PACKER_E_NOT_NOW:
        case PACKER_E_NOT_CURRENT:
        case PACKER_E_NO_RECEIVER:
        case PACKER_E_STOPPED:
        case E_ABORT:
            return Answer::NotTaken;
        default:
            return SUCCEEDED(hr) ? Answer::Taken : Answer::Lost;
    }
}

std::optional<DeliveryGate::Answer> DeliveryGate::Offer(uint64_t stretch, const std::function<HRESULT()>& put) {
    Hold hold(lock_);
    for (;;) {
        while (!IsOver(stretch) && !MayDeliver()) wake_.wait(hold);
        if (IsOver(stretch)) return std::nullopt;
        const uint64_t events = events_;    // one that comes during the put counts
        hold.unlock();
        const Answer answer = Understand(put());
        hold.lock();
        if (answer == Answer::RangeEnded || answer == Answer::NotTaken) restsSince_ = events;
        if (answer != Answer::NotTaken) return answer;
    }
}

std::optional<DeliveryGate::Answer> DeliveryGate::OfferFrame(uint64_t stretch, FrameOutlet& outlet, IUnknown* self,
                                                             IZFFrame_I* frame) {
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    const std::optional<Answer> answer = Offer(stretch, [&] { return outlet.PutFrame(self, self, frame); });
    if (answer != Answer::Lost) return answer;
    // A plug-in that fails at once would make the file race through.
    const auto until = std::chrono::steady_clock::now() + ToDuration(time.rtEndTime - time.rtStartTime);
    Hold hold(lock_);
    while (!IsOver(stretch) && wake_.wait_until(hold, until) != std::cv_status::timeout) {
    }
    return answer;
}

// ---- Steering ----

void DeliveryGate::OnFlush(bool begin) {
    ComPtr<IZFFrame_I> dropped;
    Hold hold(lock_);
    flushing_ = begin;
    if (!begin) return;
    ++stretch_;
    std::swap(dropped, held_);
    wake_.notify_all();
}

uint64_t DeliveryGate::Flushes() {
    Hold hold(lock_);
    return stretch_;
}

bool DeliveryGate::Play(bool play) {
    Hold hold(lock_);
    if (play) ++events_;
    wake_.notify_all();
    return std::exchange(playing_, play) != play;
}

void DeliveryGate::SetConnected(bool connected) {
    Hold hold(lock_);
    connected_ = connected;
    if (connected) ++events_;
    wake_.notify_all();
}

void DeliveryGate::SetSeeking(bool seeking) {
    Hold hold(lock_);
    seeking_ = seeking;
    if (seeking) ++events_;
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
