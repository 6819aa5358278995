// The receiving side: a reader that plays the frames of other running objects, pushed by them or pulled from them.
#pragma once
#include <nolvaret/Interfaces.h>

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "exchange/CPullImpl.h"
#include "exchange/FrameTimeline.h"
#include "exchange/SenderList.h"
#include "exchange/ZRateTimer.h"
#include "packer/IZPackerImpl.h"
#include "proptree/Option.h"

namespace nolvaret {

class CInputChannel;

// The reader has a packer too, whose three Receiver calls it overrides with the InputPut functions here: so what
// senders push passes the checks of its channel, and from PutFrame_I on goes into the packer's own intake.
//
// Any thread may call. Senders and the packer are called with no lock held.
class IZReceiverImpl : public IZReceiver, private CPullImpl::Owner {
public:
    // ---- IZReceiver ----
    HRESULT ReceiverChannelAdd(IUnknown* sender, BSTR* channel, const char16_t* params) override;
    HRESULT ReceiverChannelAddByName(const char16_t* sender, BSTR* channel, const char16_t* params) override;
    HRESULT ReceiverChannelRemove(const char16_t* channel) override;
    HRESULT ReceiverChannelGetCount(int32_t* count) override;
    HRESULT ReceiverChannelGetByIndex(int32_t index, BSTR* channel, BSTR* sender, BSTR* previousSender,
                                      BSTR* params) override;
    HRESULT ReceiverPutFrame(const char16_t* channel, IZFrame* frame) override;
    HRESULT ReceiverPutFlush(const char16_t* channel) override;
    HRESULT ReceiverPutEOS(const char16_t* channel, int32_t removeChannel) override;

    // ---- IZReceiver_I, for the reader's overrides ----
    HRESULT InputPutFrame_I(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame);
    HRESULT InputPutEOS_I(const char16_t* channel, IUnknown* sender, uint32_t flags);
    HRESULT InputPutFlush_I(const char16_t* channel, IUnknown* sender, uint32_t flags);

    // ---- For the reader itself ----

    // A copy of the frame, with its time on the reader's own timeline, into the packer.
    HRESULT PutFrame_I(IZFFrame_I* frame) override;
    void TimelineReset_I(int64_t start = 0);    // at each opening; the next frame begins there
    // Ends a pull connection in any case. With an empty channel E_NOTIMPL.
    HRESULT ReceiverChannelRemove_I(const char16_t* channel, bool sendEnd);
    std::shared_ptr<void> PullDetach_I() { return pull_.Detach(); }
    // Leaves all senders. They keep a connected reader alive, so its file object must close it.
    void ReceiverClose_I();
    SenderList Senders() { return {Tree(), Identity()}; }

protected:
    IZReceiverImpl();
    ~IZReceiverImpl();

    void InitReceiver();    // from the object's constructor: binds its options

    virtual IUnknown* Identity() = 0;
    virtual PropertyTree& Tree() = 0;
    virtual IZPackerImpl& Packer() = 0;          // the reader's own
    virtual std::u16string InputTarget() = 0;    // the reader's file name, by which the packer knows its frames

    // CPullImpl::Owner, also for a reader whose sender pushes
    HRESULT PutEnd_I() override;
    bool TakesEnd_I() override;
    bool HasComeBack_I(IZFrame& frame) override;
    std::chrono::milliseconds MaxSilence_I() override { return std::chrono::milliseconds(maxSilence_.Get()); }
    int32_t ReaderFlags_I() override { return kFollowsPace | (leadsSender_ ? eFGT_Sync : eFGT_Normal); }
    // Of a sender that we pull from: it goes as fast as it is read. So it waits for us, and we have a pace of our own.
    std::atomic<bool> leadsSender_{false};

private:
    using Channel = std::shared_ptr<CInputChannel>;

    HRESULT PutEndOfStream();
    void BeginStretch();
    Channel Find(std::u16string_view id);
    HRESULT FindFor(const char16_t* channel, IUnknown* sender, Channel* found);
    bool IsConnected(IUnknown* sender);
    HRESULT AddChannel(IZSender_I* sender, std::u16string_view id, const char16_t* params, Channel* added);

    Bound<bool> pullMode_, liveFlag_, multipleSenders_;
    Bound<int32_t> audioTrack_, videoTrack_, maxSilence_;
    Bound<double> duration_;    // seconds

    Lock lock_;
    std::vector<Channel> channels_ GUARDED_BY(lock_);
    Lock timeLock_;    // frames of several channels get their times one after another
    RebaseState line_ GUARDED_BY(timeLock_);
    double frameRate_ GUARDED_BY(timeLock_) = 0;    // of the last frame that was taken
    // The last frame was a repeat in a pause of the sender, or was dropped: the next one's time follows the line's end.
    bool followsGap_ GUARDED_BY(timeLock_) = false;
    std::atomic<bool> lastWasTaken_{false};    // by the file object
    ZRateTimer offAirPace_;                    // the pulling thread's, for a sender that goes as fast as it is read
    CPullImpl pull_;
};

}    // namespace nolvaret
