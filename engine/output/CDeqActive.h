// The queue of "experimental.buffers" between a reader and its file object, with the thread that empties it.
#pragma once
#include <functional>
#include <memory>

#include "foundation/FrameInterfaces.h"
#include "foundation/SimpleThread.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

// Any thread may call. The reader waits while the buffer is full; frames are held by reference, never copied.
class CDeqActive {
public:
    // Called on that thread. After OUTPUT_E_OFF_AIR the same frame is offered again.
    using FrameTarget = std::function<HRESULT(const char16_t* channel, IUnknown* source, IZFFrame_I* frame)>;
    using EndTarget = std::function<HRESULT(const char16_t* channel, IUnknown* source, uint32_t flags)>;

    // From the constructor of `owner`, which is kept alive while it is called. The statistics are in its tree.
    void Init(IUnknown* owner, PropertyTree& tree, FrameTarget onFrame, EndTarget onEnd);
    ~CDeqActive();

    void SetLimits(int32_t a, int32_t b, bool dropOldest);    // frames; the larger is the maximum, 0: none

    // Waits for room, unless the oldest frame may be dropped. Returns the new count; -2: the thread does not run.
    int32_t Push(const char16_t* channel, IUnknown* source, IZFFrame_I* frame);
    // The end of the stream comes behind all its frames. It needs no room.
    int32_t PushEnd(const char16_t* channel, IUnknown* source, uint32_t flags);

    // True if it held items. With stopThread it waits `waitMs` at most for the thread, which may be in a callback.
    bool Clear(bool stopThread, uint32_t waitMs = 3000);
    int32_t GetCount(int32_t* maximum = nullptr) const;

private:
    int32_t Push(const char16_t* channel, IUnknown* source, IZFFrame_I* frame, uint32_t flags);

    class State;
    std::shared_ptr<State> state_;    // co-owned by the thread
    CSimpleThread<CDeqActive> thread_;
};

}    // namespace nolvaret
