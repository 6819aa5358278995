// The reader of another object's frames: it plays "nr://studio 1" as if that were a file.
#pragma once
#include "exchange/HeardSender.h"
#include "exchange/IZReceiverImpl.h"
#include "exchange/Relay.h"
#include "framework/IZPropsImpl.h"
#include "readers/ReaderFile.h"

namespace nolvaret {

// Has options of its own, made of those of its file object and of its target each time it connects: another reader of
// that object may be on air. The object must close it: its sender keeps it alive. Only PackerClose_I waits for the
// thread that brings frames, unless that makes the call.
class CCoZFileSink_I final
    : public ComObject<CCoZFileSink_I, ReaderFile, IZPropsImpl, IZPackerImpl, IZReceiverImpl, IZRelay_I> {
public:
    using Exposes = Interfaces<IZFile, IZProps, IZPacker_I, IZObject_I, IZReceiver_I, IZReceiver, IZRelay_I>;

    // `ownerRoot`: the root of the file object's properties. `target`: the options of its target, or null for those of
    // the object's present one.
    CCoZFileSink_I(const XMLParse::XMLNodePtr& ownerRoot, const XMLParse::XMLNodePtr& target);

    // ---- IZFile ----
    HRESULT FileNameSet(const char16_t* path, const char16_t* params) override;
    HRESULT FilePosSet(double position, double preroll) override;    // where the next frame's time begins
    HRESULT FileInOutGet(double* in, double* out, double* duration) override;
    HRESULT FileFrameGet(double position, double preroll, IZFrame** frame) override;    // the last one, at any position

    // ---- IZPacker_I. Connected to the sender from the opening on; without a receiver only until the next one comes
    HRESULT PackerOpen_I(IUnknown* receiver) override;
    HRESULT PackerClose_I() override;
    HRESULT PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) override;
    HRESULT PackerFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) override;

    // ---- IZReceiver_I: from the sender ----
    HRESULT ReceiverPutFrame_I(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) override;
    HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown* sender, uint32_t flags) override;
    HRESULT ReceiverPutFlush_I(const char16_t* channel, IUnknown* sender, uint32_t flags) override {
        return InputPutFlush_I(channel, AsConnected(sender).Get(), flags);
    }

    int64_t SilenceGet_I() override;
    bool HasLostSender_I() override;

    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return IZPropsImpl::Tree(); }

private:
    void FinalRelease() override { PackerClose_I(); }
    IZPackerImpl& Packer() override { return *this; }
    HRESULT PutFrame_I(IZFFrame_I* frame) override;
    std::u16string InputTarget() override;

    ComPtr<IUnknown> Sender();
    ComPtr<IUnknown> AsConnected(IUnknown* sender);
    void SourceIsOver_I() override {
        Hold hold(lock_);
        state_ = SenderState::HasEnded;
    }
    bool IsOver() {
        Hold hold(lock_);
        return state_ != SenderState::Sends;
    }
    void Begin();
    bool HasHung_I() override;
    ComPtr<IZSource> FindSuccessor_I() override;
    HRESULT SetupPullModeSource(bool isOpening);    // then a program that hangs has as long as any URL
    HRESULT Connect(const ComPtr<IUnknown>& sender, uint64_t releases);
    void ListenLater(uint64_t releases);
    void ListenSoon();
    bool IsConnectedSince(uint64_t releases);
    void Listen();
    bool GoOnWithSuccessor();
    // What still has to end, when the result is dropped: a thread that may be inside a call, and the sender.
    std::shared_ptr<void> ReaderReleaseSource();

    const XMLParse::XMLNodePtr ownerRoot_, target_;
    Lock connecting_;    // one at a time > lock_
    Lock lock_;
    ComPtr<IUnknown> sender_ GUARDED_BY(lock_);    // while connected
    std::u16string channel_ GUARDED_BY(lock_);     // its channel to us; empty when we pull
    uint64_t releases_ GUARDED_BY(lock_) = 0;
    enum class SenderState {
        Sends,
        HasEnded,
        HasSuccessor,    // which hasn't sent or ended yet
    };
    SenderState state_ GUARDED_BY(lock_) = SenderState::Sends;
    HeardSender heard_ GUARDED_BY(lock_);
    int framesHere_ GUARDED_BY(lock_) = 0;    // that are being taken now
};

}    // namespace nolvaret
