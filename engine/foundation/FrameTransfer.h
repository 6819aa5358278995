// Frames on their way to another process: pictures lie in shared memory, everything else is copied into messages.
#pragma once
#include <atomic>
#include <memory>

#include "foundation/FrameInterfaces.h"

Z_INTERFACE(IZFTransfer_I, "7C1E52B6-30D4-4A8F-9B67-E2A45F0C81D3")

namespace nolvaret {

class Message;

// The sending end of one link. One thread at a time. It never waits for a picture to come back: it makes another.
class FrameExporter {
public:
    virtual ~FrameExporter() = default;

    // From now on this process makes all its pictures where the peer can see them. Without it each is copied once.
    virtual void HoldAllPictures() = 0;

    // The message has to be sent: the peer counts on it. Attached objects stay behind.
    virtual HRESULT PutFrame(IUnknown* frame, Message& message) = 0;
    virtual void TakeReturns(Message& message) = 0;
    // Memory of the pictures that the peer has and hasn't returned.
    virtual int64_t LentBytes() = 0;
    // Leaves the peer the pictures that it still has, for good.
    virtual void PutGiveUp(Message& message) = 0;
};

// The receiving end. One thread at a time; its frames are ordinary ones of this process, and outlive it. It believes
// nothing: after a failure the peer is not to be listened to any more.
class FrameImporter {
public:
    virtual ~FrameImporter() = default;

    // Before the first frame, where the peer counts the memory that several links hold together.
    virtual void CountIn(std::shared_ptr<std::atomic<int64_t>> borrowed) = 0;
    // The picture is copied, and returned, when this process holds much of the peer's memory already.
    virtual HRESULT TakeFrame(Message& message, IZFFrame_I** frame) = 0;
    // Two records that the peer has put as they are.
    virtual HRESULT TakeFormats(Message& message, Z_VID_PROPS* video, Z_AUD_PROPS* audio) = 0;
    // Tells which pictures have been released since the last call.
    virtual void PutReturns(Message& message) = 0;
    virtual HRESULT TakeGiveUp(Message& message) = 0;
};

// Null without a frame factory.
std::unique_ptr<FrameExporter> MakeFrameExporter();
std::unique_ptr<FrameImporter> MakeFrameImporter();

}    // namespace nolvaret

// Of the frame factory.
struct IZFTransfer_I : IUnknown {
    virtual std::unique_ptr<nolvaret::FrameExporter> ExporterCreate_I() = 0;
    virtual std::unique_ptr<nolvaret::FrameImporter> ImporterCreate_I() = 0;
};
