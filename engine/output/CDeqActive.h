// The queue of "experimental.buffers" between a reader and its file object, with the thread that empties it.
#pragma once
#include <functional>
#include <memory>
#include <optional>

#include "foundation/FrameInterfaces.h"
#include "foundation/SimpleThread.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

// Any thread may call. The reader waits while the buffer is full; frames are held by reference, never copied.
class CDeqActive {
public:
    // Called on that thread. What isn't taken is offered again; see ReceiverAnswer.
    using FrameTarget = std::function<HRESULT(const char16_t* channel, IUnknown* source, IZFFrame_I* frame)>;
    using EndTarget = std::function<HRESULT(const char16_t* channel, IUnknown* source, uint32_t flags)>;

    // A member of `owner`, which is kept alive while it is called. The statistics are in its tree.
    CDeqActive(IUnknown* owner, PropertyTree& tree, FrameTarget onFrame, EndTarget onEnd);
    ~CDeqActive();

    void SetMaximum(int32_t frames);    // 0 or less: none

    // A null frame is the end of the stream, which needs no room. Else waits for some. OUTPUT_E_HANDLED: the source has
    // come to its end with an earlier frame. E_ABORT: it isn't taken.
    HRESULT Push(const char16_t* channel, IUnknown* source, IZFFrame_I* frame, uint32_t flags = 0);

    // Gives the time of the first frame that was in it, which may just be delivered. With stopThread it waits `waitMs`
    // at most for the thread, which may be in a callback.
    std::optional<int64_t> Clear(bool stopThread, uint32_t waitMs = 3000);
    int32_t GetCount(int32_t* maximum = nullptr) const;

private:
    class State;
    const std::shared_ptr<State> state_;    // co-owned by the thread
    CSimpleThread<CDeqActive> thread_;
};

}    // namespace nolvaret
