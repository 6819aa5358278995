// Makes a filter graph, which only pushes, behave as the file object expects of a reader.
#pragma once
#include <nolvaret/ComPtr.h>

#include <condition_variable>
#include <functional>
#include <optional>

#include "packer/FrameCourier.h"
#include "packer/ReceiverAnswer.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Keeps the streaming thread waiting with its frame while the reader is stopped, has no receiver or seeks, and after
// the receiver has refused the frame or ended the range: until the next start, seek or receiver. Any thread may steer
// it, also from inside a delivery.
class DeliveryGate final : public FrameCourier {
public:
    // marksLast: each frame is held back until the next one or the end has come, so that the last one has eZFF_Last.
    explicit DeliveryGate(bool marksLast) : marksLast_(marksLast) {}

    HRESULT PutFrame(FrameOutlet& outlet, IUnknown* self, IZFFrame_I* frame) override;
    HRESULT PutEnd(FrameOutlet& outlet, IUnknown* self) override;
    void OnFlush(bool begin) override;

    bool Play(bool play);    // false: it was in that state already
    void SetConnected(bool connected);
    void SetSeeking(bool seeking);
    void Close();    // for good
    bool IsClosed();

    uint64_t Flushes();    // begun so far

private:
    using Answer = ReceiverAnswer;

    // Calls `put` when it is its turn, and again while it is not taken. Nothing after a flush or the close.
    std::optional<Answer> Offer(uint64_t stretch, bool isLast, const std::function<HRESULT()>& put);
    std::optional<Answer> OfferFrame(uint64_t stretch, FrameOutlet& outlet, IUnknown* self, IZFFrame_I* frame);
    bool IsOver(uint64_t stretch) const REQUIRES(lock_) { return closed_ || flushing_ || stretch != stretch_; }
    bool MayDeliver() const REQUIRES(lock_) { return playing_ && connected_ && !seeking_ && !rest_.Lasts(); }

    const bool marksLast_;
    Lock lock_;
    std::condition_variable_any wake_;    // whatever is below has changed
    bool playing_ GUARDED_BY(lock_) = false, connected_ GUARDED_BY(lock_) = false, seeking_ GUARDED_BY(lock_) = false;
    bool flushing_ GUARDED_BY(lock_) = false, closed_ GUARDED_BY(lock_) = false;
    uint64_t stretch_ GUARDED_BY(lock_) = 0;    // raised by each flush
    Rest rest_ GUARDED_BY(lock_);
    ComPtr<IZFFrame_I> held_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
