// Hands live frames to the receiver on a thread of its own, since a paused playlist blocks the put and a device can't
// wait.
#pragma once
#include <functional>
#include <memory>

#include "foundation/FrameInterfaces.h"
#include "foundation/SimpleThread.h"

namespace nolvaret {

// Any thread may call, and none but the destructor waits. That may run on the delivery thread.
class LiveDelivery {
public:
    // Called on the delivery thread, perhaps still after the destructor: they own what they touch.
    struct Receiver {
        std::function<void(IZFFrame_I*)> putFrame;
        std::function<bool()> putEnd;    // false: there is no receiver yet, so it is tried again
    };

    LiveDelivery();
    ~LiveDelivery();

    HRESULT Start(Receiver receiver);

    // Two frames have room; then the oldest goes, and the next one delivered is a Break. A frame takes back an end
    // that wasn't delivered yet.
    void Put(IZFFrame_I* frame);
    void PutEnd();

private:
    class Queue;

    const std::shared_ptr<Queue> queue_;
    CSimpleThread<LiveDelivery> thread_;
};

}    // namespace nolvaret
