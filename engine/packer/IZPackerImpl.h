// The frame intake that every player object and every reader carries. Frames come in through IZReceiver_I, from one
// source channel or several, and go on to the one object that plays them. Nothing is queued: a frame runs on its
// sender's thread down to the last receiver, and that blocking call is the back-pressure.
#pragma once
#include <nolvaret/ComPtr.h>

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "packer/PackerInterfaces.h"

namespace nolvaret {

class ClientCall;
class FrameCourier;
class FrameIntake;
class FrameOutlet;
class PropertyTree;

// Any thread may call. No call waits for a delivery that it is made from, so a client may close, stop or release the
// object inside its own callback.
//
// Players put their own steps in place of the three Receiver calls and end in the Deliver functions below. Readers put
// their opening and closing around PackerOpen_I and PackerClose_I. All of them close the packer before they are
// destroyed.
class IZPackerImpl : public IZPacker_I, public IZReceiver_I {
public:
    // ---- IZReceiver_I: from the senders, on their threads ----
    HRESULT ReceiverPutFrame_I(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) override;
    HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown* sender, uint32_t flags) override;
    HRESULT ReceiverPutFlush_I(const char16_t* channel, IUnknown* sender, uint32_t flags) override;

    // ---- IZPacker_I ----
    HRESULT PackerOpen_I(IUnknown* receiver) override;
    HRESULT PackerClose_I() override;
    // The receiver is not kept alive, because it usually owns this packer. One that has gone counts as none.
    HRESULT PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) override;
    HRESULT PackerFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) override;
    HRESULT PackerReceiverGet_I(eZState* state, IUnknown** receiver) override;
    HRESULT PackerCurrentSourceSet_I(int32_t flag, IUnknown* owner, IUnknown* source, const char16_t* name) override;
    HRESULT PackerFormatSet_I(const char16_t* channel, IUnknown* unused, const Z_AV_PROPS* props) override;
    bool PackerIsBusy_I() override;

    // ---- For the object's own steps ----

    // Waits until a receiver is connected and `caller` may deliver. The out-pointers may be null.
    // S_OK; S_FALSE: no receiver and noWait; PACKER_E_NOT_CURRENT; PACKER_E_STOPPED; E_ABORT: a flush.
    HRESULT PackerReceiverWait_I(bool noWait, IUnknown* caller, IZReceiver_I** receiver, IUnknown** owner,
                                 bool* newlyConnected);
    // Hand on to the receiver. They wait for one, and offer again every millisecond what it can't take now.
    HRESULT PackerDeliverFrame_I(IUnknown* source, IZFFrame_I* frame);
    HRESULT PackerDeliverEOS_I(IUnknown* source, uint32_t flags, bool noWait = false);
    // The object's own end, for a caller that mustn't wait: its receiver may pause, or play something else. So what
    // that can't take now is offered on the pool, as long as it `isOver` and nothing is flushed.
    void PackerOfferEOS_I(std::function<bool()> isOver);

    // True also when there is no current source, or no object.
    bool PackerIsCurrentSource_I(IUnknown* object);
    // Refuses this source from now on and wakes its waiting delivery. False when it is not the current one.
    bool PackerSourceAbort_I(IUnknown* source);
    // Ends every delivery that waits for a receiver, or to be offered again, with E_ABORT. The receiver isn't told.
    void PackerDeliveriesAbort_I();
    // The beginning of a flush, which has to follow: recalls the frames that are being delivered, however far
    // downstream they are (IsDeliveryRecalled). The receiver isn't called, so this never blocks.
    void PackerFramesRecall_I();
    // The object that stands for this packer downstream: the owner given with the current source. Null: the object
    // itself.
    ComPtr<IUnknown> PackerOwnerGet_I();
    // The name given with the current source.
    std::u16string PackerSourceNameGet_I();
    // It shows something else from now on.
    void PackerSourceRename_I(const char16_t* name);
    // A delivery of another thread waits for a receiver.
    bool PackerWaitsForReceiver_I();
    // Deliveries don't wait for a receiver while this is set.
    void PackerNonBlockingSet_I(bool nonBlocking);
    // What the intake has finished goes out through this one, until the packer is closed.
    void PackerCourierSet_I(std::shared_ptr<FrameCourier> courier);

protected:
    IZPackerImpl();
    ~IZPackerImpl();

    // From the object's constructor. singleInput: every format is taken whole, channels are never joined.
    void InitPacker(bool singleInput = false);

    virtual IUnknown* Identity() = 0;
    virtual PropertyTree& Tree() = 0;

private:
    std::shared_ptr<FrameOutlet> outlet_;
    std::shared_ptr<FrameIntake> intake_;
};

// Whether the calling thread is inside a delivery (frame, end or flush) from or to this object; null: in any delivery.
// A close of that object waits for such a thread, so it would deadlock on a lock that the closing thread holds.
bool IsDeliveringThread(IUnknown* object = nullptr);
// Whether the calling thread delivers a recalled frame: its source has begun a flush since, or has been
// disconnected. A receiver that waits with such a frame gives up.
bool IsDeliveryRecalled();
// For a receiver that keeps frames and passes them on later, on a thread of its own. Inside a delivery: tells from then
// on whether its source has begun a flush since.
std::function<bool()> WatchForFlush();
// In its scope the calling thread delivers such a frame, which is recalled once that is true.
class KeptFrameScope {
public:
    explicit KeptFrameScope(const std::function<bool()>& isFlushed);
    ~KeptFrameScope();
    KeptFrameScope(const KeptFrameScope&) = delete;
    KeptFrameScope& operator=(const KeptFrameScope&) = delete;
};
// Whether other threads may be waiting for the calling thread's delivery to return: its source flushes, or is being
// closed. A disconnection alone waits for nothing.
bool IsDeliveryAwaited();
// Whether somebody closes an object on the way of the calling thread's delivery, and waits for that to return. He may
// hold any lock meanwhile, so this thread waits for none.
bool IsDeliveryClosedOn();

// In its scope the calling thread is in a client's code, a plug-in or a synchronous callback, with a frame of the
// object that has this identity. The client may be waiting there for a call that another thread makes.
class ClientCallScope {
public:
    explicit ClientCallScope(IUnknown* identity);
    ~ClientCallScope();
    ClientCallScope(const ClientCallScope&) = delete;
    ClientCallScope& operator=(const ClientCallScope&) = delete;

private:
    const std::unique_ptr<ClientCall> call_;
};
// What a close waits for: other threads that are in a client's code, a plug-in or a synchronous callback. None of these
// waits for the client's next call.

// At the beginning of a close, before it takes a lock that others need. A client that has a frame of the object gets a
// second; in a client's code only some frames, as the two may wait for each other. False: it keeps that for longer, and
// would hold up the close of a reader.
bool AwaitClients(IUnknown* object);
// At its end, with every lock free: a second since its beginning for the object's own callbacks, but not in a client's
// code.
void AwaitOwnClients(IUnknown* object, std::chrono::steady_clock::time_point begin = std::chrono::steady_clock::now());
// Before a list closes what it plays. True: a client has kept a frame of it, for a second in the object's own callbacks
// or for some frames in others, which may be waiting for this close. So only a thread that nobody waits for may do it.
bool IsKeptByClient(IUnknown* object);
// The same for what has left a list that goes on: only its own callbacks get some frames, and its frames must be back,
// which those of a live source without a receiver are not.
bool IsStillOut(IUnknown* object);
// Then, on a thread that nobody waits for: its frames, its end and the clients that have them get a second.
void AwaitReturn(IUnknown* object);

// In its scope the calling thread closes objects and counts as waiting for what they deliver, and for what is delivered
// to them. A packer that is being closed says so by itself; this is for closes that take other locks on the way.
class ClosingScope {
public:
    explicit ClosingScope(std::vector<ComPtr<IUnknown>> objects);    // null: nothing to close
    ~ClosingScope();
    ClosingScope(const ClosingScope&) = delete;
    ClosingScope& operator=(const ClosingScope&) = delete;

private:
    std::vector<ComPtr<IUnknown>> objects_;
};

}    // namespace nolvaret
