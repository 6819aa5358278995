/*
 * Registers a reader with the source, then pulls frames for it on a thread until the taker
 * declines one or the thread is told to stop.
 */
#include "family/preview/FramePuller.h"

#include <nolvaret/ComPtr.h>

namespace nolvaret {
namespace {

constexpr uint32_t kRetryMs = 5;    // a flushed or ended source answers at once

}    // namespace

FramePuller::~FramePuller() {
    RemoveReader();    // which ends the thread's wait
    thread_.Stop();
}

HRESULT FramePuller::Start() {
    if (HRESULT hr = source_->SourceFrameGetEx(&reader_, 0, nullptr, eFGT_Normal); FAILED(hr)) return hr;
    return thread_.Start("preview pull", this, &FramePuller::Run);
}

void FramePuller::Run(ThreadControl& thread) {
    // The source gets a pointer to this copy, so reader_ stays unchanged for RemoveReader on
    // another thread.
    int64_t reader = reader_;
    while (thread.Runs()) {
        ComPtr<IZFrame> frame;
        const HRESULT hr = source_->SourceFrameGetEx(&reader, kSecond, frame.Put(), eFGT_Normal);
        if (ComPtr<IZFFrame_I> taken = frame.As<IZFFrame_I>()) {
            if (!take_(taken.Get())) break;
        } else if (hr != Z_E_TIMEOUT) {
            // A timeout needs no pause, as that call has already waited.
            thread.Wait(kRetryMs);
        }
    }
    RemoveReader();
}

void FramePuller::RemoveReader() {
    int64_t reader = reader_;
    if (reader) source_->SourceFrameGetEx(&reader, 0, nullptr, eFGT_Remove);
}

}    // namespace nolvaret
