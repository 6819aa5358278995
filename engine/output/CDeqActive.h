// Frames between a reader and its file object, with a thread that takes them out.
#pragma once
#include <functional>
#include <memory>

#include "foundation/FrameInterfaces.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

// Any thread may call. The reader waits while the buffer is full; frames are held by reference, never copied.
class CDeqActive {
public:
    // Where a frame, or an end of stream behind all frames, goes to. OUTPUT_E_OFF_AIR: it comes again.
    using FrameTarget = std::function<HRESULT(const char16_t* channel, IUnknown* source, IZFFrame_I* frame)>;
    using EndTarget = std::function<HRESULT(const char16_t* channel, IUnknown* source, uint32_t flags)>;

    // `owner` is kept alive during each call.
    CDeqActive(FrameTarget onFrame, EndTarget onEnd);
    ~CDeqActive();

    void SetProps(IUnknown* owner, PropertyTree& tree);    // whose statistics are written
    void SetLimits(int32_t a, int32_t b, bool dropOldest);

    // Frames waiting now; -1: full; -2: being stopped.
    int32_t Push(const char16_t* channel, IUnknown* source, IZFFrame_I* frame);
    int32_t PushEnd(const char16_t* channel, IUnknown* source, uint32_t flags);
    // Whether there were frames. With stopThread it waits that long for the thread, which may sit in a client's call.
    bool Clear(bool stopThread, uint32_t waitMs);
    int32_t GetCount(int32_t* maximum = nullptr) const;

private:
    class State;
    std::shared_ptr<State> state_;
};

}    // namespace nolvaret
