/*
 * Delays a stream by a queue: each frame that arrives goes in at the back, and an older one leaves
 * with the new one's time. OnMediaReceive does the cloning and measuring outside the lock, and
 * Exchange does all the queue work under it. While the front isn't old enough, it stays queued and
 * a copy of its picture goes out.
 */
#include "family/delay/ZDelay.h"

#include <algorithm>
#include <utility>

#include "foundation/FrameAttachments.h"
#include "foundation/FrameRuntime.h"
#include "foundation/RefTime.h"
#include "video/FrameContent.h"

namespace nolvaret {
namespace {

constexpr Option<double> kSeconds{"mdelay.time", 0.0};
constexpr Option<int32_t> kMegabytes{"mdelay.buffer_size_mem", 1024};

// The picture of `older`, with as much silence as the new frame has sound.
HRESULT MakeStandIn(IZFFrame_I* older, const FrameContent& newest, ComPtr<IZFFrame_I>* standIn) {
    // The older frame is still in the queue and will go out later with its own sound, so the
    // changes below are made to a clone.
    if (HRESULT hr = CloneFrame(older, standIn->Put(), eZFC_VideoRef | eZFC_Objects); FAILED(hr)) return hr;
    RemoveCaptionsAndCues(standIn->Get());
    Z_AV_PROPS props{};
    (*standIn)->FrameAVPropsGet(&props);
    // The picture keeps its own format, but the sound must have the new frame's, because its byte
    // count is used below.
    props.audProps = newest.props.audProps;
    props.ancData = {};
    if (HRESULT hr = (*standIn)->FrameAVPropsSet(&props); FAILED(hr)) return hr;
    return (*standIn)->FrameAudioSet_I(newest.audioBytes, nullptr);
}

}    // namespace

ZDelay::ZDelay() {
    seconds_.Bind(Tree(), kSeconds);
    megabytes_.Bind(Tree(), kMegabytes);
}

HRESULT ZDelay::DelayRangeGet(int64_t* first, int64_t* last) {
    if (!first || !last) return E_POINTER;
    Hold hold(lock_);
    *first = frames_.empty() ? 0 : frames_.front().start;
    *last = frames_.empty() ? 0 : frames_.back().end;
    return S_OK;
}

HRESULT ZDelay::DelayClose() {
    Hold hold(lock_);
    frames_.clear();
    bytes_ = 0;
    return S_OK;
}

HRESULT ZDelay::OnMediaReceive(int64_t, IUnknown*, IUnknown* frame, IUnknown** newFrame) {
    if (!frame || !newFrame) return E_POINTER;
    *newFrame = nullptr;
    return ComCall([&] {
        ComPtr<IZFFrame_I> copy;
        FrameContent newest;
        // The queue keeps this clone, so setting a time on it later doesn't touch the sender's
        // frame object.
        if (HRESULT hr = CloneFrame(frame, copy.Put(), eZFC_Reference); FAILED(hr)) return hr;
        if (HRESULT hr = newest.Read(copy.Get()); FAILED(hr)) return hr;
        const int64_t bytes = int64_t{newest.videoBytes} + newest.audioBytes + int64_t{sizeof(Z_AV_PROPS)};
        const Older older = Exchange({copy, newest.time.rtStartTime, newest.time.rtEndTime, bytes});

        ComPtr<IZFFrame_I> result = older.frame;
        if (!older.isDue)
            if (HRESULT hr = MakeStandIn(older.frame.Get(), newest, &result); FAILED(hr)) return hr;
        if (HRESULT hr = result->FrameTimeSet(&newest.time); FAILED(hr)) return hr;
        *newFrame = result.Detach();
        return S_OK;
    });
}

ZDelay::Older ZDelay::Exchange(Kept newest) {
    // A frame without a usable duration still moves the line on by 1, and a broken one by a second
    // at most.
    const int64_t duration = std::clamp<int64_t>(newest.end - newest.start, 1, kSecond);
    // Widened before the shift: 2048 MB in bytes no longer fits in 32 bits.
    const int64_t delay = ToRefTime(std::max(seconds_.Get(), 0.0)), room = int64_t{megabytes_.Get()} << 20;
    Hold hold(lock_);
    // The new frame's own start counts only when the queue is empty. After that each frame begins
    // where the last one ended.
    const int64_t now = frames_.empty() ? newest.start : frames_.back().end;
    frames_.push_back({std::move(newest.frame), now, now + duration, newest.bytes});
    bytes_ += newest.bytes;

    // Half a frame of tolerance picks the nearest whole frame: with 40 ms frames and a delay of 90
    // ms, an age of 80 is enough (80 + 20 >= 90). The loop drops the front only if the next frame
    // is due too, or if the rest alone exceeds the room.
    auto isDue = [&](const Kept& kept) { return now - kept.start + duration / 2 >= delay; };
    while (frames_.size() > 1 && (isDue(frames_[1]) || bytes_ - frames_[0].bytes > room)) DropOldest();
    // Too little room also makes the front due. With room for 100 and frames of 30, the fourth
    // brings 120: the front is given back, 90 stay, and the delay is three frames.
    Older older{frames_.front().frame, isDue(frames_.front()) || bytes_ > room};
    if (older.isDue) DropOldest();
    return older;
}

// The queue must not be empty.
void ZDelay::DropOldest() {
    bytes_ -= frames_.front().bytes;
    frames_.pop_front();
}

}    // namespace nolvaret
