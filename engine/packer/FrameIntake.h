// What comes into a packer: frames of its source channels, from which it makes the frames that go out.
#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "foundation/OnDemand.h"
#include "packer/CAMMultiInputFile.h"
#include "packer/FrameCourier.h"
#include "packer/FrameOutlet.h"
#include "packer/StereoPair.h"
#include "proptree/Option.h"

namespace nolvaret {

// A frame with picture and sound goes straight on. When they come on channels of their own, the first one with a
// picture is the master: its frames get the sound of all channels, on one timeline without gaps, and are the only
// ones that go on. Each call runs on its sender's thread.
class FrameIntake {
public:
    explicit FrameIntake(std::shared_ptr<FrameOutlet> outlet) : outlet_(std::move(outlet)) {}

    // singleInput: all formats are taken whole and nothing is joined.
    void Init(PropertyTree& options, bool singleInput);
    // Whether one channel of sound is joined to a channel of pictures.
    void SetJoinsSingle(bool joins);
    // Until the next Reset. Such a source is a file, whose pictures wait as long for their sound as a network's do.
    void SetCourier(std::shared_ptr<FrameCourier> courier);

    HRESULT PutFrame(std::u16string_view channel, IUnknown* sender, IUnknown* self, IZFFrame_I* frame);
    HRESULT PutEOS(std::u16string_view channel, IUnknown* sender, IUnknown* self, uint32_t flags);
    HRESULT PutFlush(std::u16string_view channel, IUnknown* self, uint32_t flags);

    Z_AV_PROPS Format();    // of the frames that go out; all zero until the first one
    // S_FALSE: the record was taken whole. E_UNEXPECTED: a third channel with pictures. PACKER_E_FORMAT: the channel
    // still holds sound of another format.
    HRESULT SetFormat(std::u16string_view channel, const Z_AV_PROPS& props);

    void Reset();    // at a close: drops channels and format, and aborts the waiting senders

private:
    struct Frame;
    enum class Role { Master, SecondEye, Sound };

    HRESULT UpdateFormat(std::u16string_view channel, const Z_AV_PROPS& props, bool isBreak) REQUIRES(lock_);
    bool IsJoining() REQUIRES(lock_);
    Role RoleOf(std::u16string_view channel);
    HRESULT WriteSound(std::u16string_view channel, const Frame& frame, int64_t time);
    static int64_t SoundDuration(const Frame& frame);
    bool Retime(Frame& frame, int64_t networkGap, int64_t* soundStart);
    HRESULT PutMaster(std::u16string_view channel, IUnknown* sender, IUnknown* self, Frame& frame);
    HRESULT PutNetworkSound(std::u16string_view channel, IUnknown* sender, IUnknown* self, Frame& frame);
    HRESULT JoinSound(Frame& frame, uint64_t flushes, bool fill);
    HRESULT Deliver(IUnknown* sender, IUnknown* self, Frame& frame);
    std::shared_ptr<FrameCourier> Courier();
    HRESULT SendFrame(IUnknown* sender, IUnknown* self, IZFFrame_I* frame);
    HRESULT SendEnd(IUnknown* sender, IUnknown* self, uint32_t flags);

    const std::shared_ptr<FrameOutlet> outlet_;
    Bound<bool> soundLeads_;    // sound drives the frames of network streams
    Bound<int32_t> maxNetworkGapMs_;

    Lock joinLock_;    // where sound leads, every channel of sound makes frames; > lock_
    CAMMultiInputFile channels_;
    StereoPair stereo_;

    Lock lock_;    // > the locks of channels
    OnDemand<Z_AV_PROPS> format_ GUARDED_BY(lock_);
    bool singleInput_ GUARDED_BY(lock_) = false;
    bool joinsSingle_ GUARDED_BY(lock_) = true;
    std::shared_ptr<FrameCourier> courier_ GUARDED_BY(lock_);
    std::u16string firstEye_ GUARDED_BY(lock_), secondEye_ GUARDED_BY(lock_), master_ GUARDED_BY(lock_);
    bool masterEnded_ GUARDED_BY(lock_) = false;          // and its end was passed on
    int64_t nextStart_ GUARDED_BY(lock_) = 0;             // where the last master frame stopped
    int64_t offset_ GUARDED_BY(lock_) = 0;                // from the source's times to ours
    int64_t shift_ GUARDED_BY(lock_) = 0;                 // what the last master frame was moved by
    ComPtr<IZFFrame_I> lastPicture_ GUARDED_BY(lock_);    // for sound that leads
};

}    // namespace nolvaret
