// Carries captions and other ancillary data through a change of the frame rate, which drops and repeats pictures.
#pragma once
#include <nolvaret/ComPtr.h>

#include <deque>

#include "foundation/DataTag.h"
#include "foundation/FrameInterfaces.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// One thread pushes; any may take.
class CaptionQueue {
public:
    // Keeps the frame's tags, without picture and sound. When the queue grows, frames without captions are
    // dropped first. Returns the queue's length; 0 for a frame without tags.
    int FrameQueuePush(IZFFrame_I* frame);

    // Gives the tags of the oldest one to a frame, unless that has one of the same name. False: the queue is empty.
    bool AttachQueuedFrame(IZFFrame_I* frame);

    void Clear();

private:
    // The bytes of a "C608" tag, first byte lowest: a pair for each field.
    struct Entry {
        ComPtr<IZFFrame_I> tags;
        uint32_t captions;
    };
    uint32_t CloseBrokenPacket(uint32_t captions);
    bool HasRoomFor(uint32_t captions) const REQUIRES(lock_);

    bool packetBroken_ = false;    // the pushing thread's: a part of the second field's data was left out

    Lock lock_;
    std::deque<Entry> waiting_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
