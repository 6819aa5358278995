// Plays one picture as a stream of frames, with a test tone on request.
#pragma once
#include <string>

#include "audio/ZAudioCalc.h"
#include "foundation/SimpleThread.h"
#include "packer/PackerInterfaces.h"
#include "platform/system/Lock.h"
#include "proptree/Option.h"

namespace nolvaret {

// A member of the reader whose packer takes the frames. The packer's answer is the pace: the thread runs on until its
// next frame waits there.
//
// Any thread may call, also the one that delivers.
class CImageSrc {
public:
    struct Order {
        std::string target;
        Z_AV_PROPS wanted{};    // what the reader's object would like; zero: as the target has it
        eZScaleType scale = eZST_Default;
        double duration = 0;    // seconds
    };

    // Both belong to the reader. `options` is where the tone and the out point stand, below "file".
    CImageSrc(IZReceiver_I& packer, PropertyTree& options);
    ~CImageSrc();    // close first

    // Makes the picture and begins to send it. S_FALSE: it is open already. A failure leaves it closed.
    HRESULT Open(const Order& order, double position = 0);
    // Ends the thread, unless it is the caller.
    void Close();
    // Another wish of the reader's object: opens again when it differs from the last one.
    void ApplyOutputFormat(const Z_AV_PROPS& wanted);

    void SetPlaybackRate_I(double rate);    // negative: backwards
    void SetPosition(double seconds);       // negative: goes on from where it is
    void Resume();                          // after the end, or a receiver that had enough

    // The picture as it is shown then, for a grab. E_UNEXPECTED while closed.
    HRESULT FrameGet_I(double position, IZFrame** frame);

    Z_AV_PROPS Format();
    double Duration();    // seconds

private:
    struct Step;    // one frame on its way

    HRESULT OpenLocked(const Order& order, double position) REQUIRES(control_);
    void CloseLocked() REQUIRES(control_);
    void FrameThread(ThreadControl& thread);
    bool NextStep(Step* step);
    void AddTone(Step& step);
    bool Accepted(const Step& step);
    void MarkBreak() REQUIRES(lock_);

    IZReceiver_I& packer_;
    Bound<int32_t> tone_;    // Hz; 0: silence
    Bound<double> toneLevel_, in_, out_;

    Lock control_;    // opening and closing, which take a while > lock_
    Lock lock_;
    Order order_ GUARDED_BY(lock_);
    ComPtr<IZFFrame_I> picture_ GUARDED_BY(lock_);    // null: closed
    Z_AV_PROPS format_ GUARDED_BY(lock_){};
    double rate_ GUARDED_BY(lock_) = 1.0;
    double position_ GUARDED_BY(lock_) = 0;    // of the next frame, in 100 ns and unrounded
    bool isBreak_ GUARDED_BY(lock_) = true;    // so the next frame starts a new stretch
    bool atEnd_ GUARDED_BY(lock_) = false;
    uint64_t moves_ GUARDED_BY(lock_) = 0;    // raised by whatever overtakes the frame on its way

    int32_t tonePhase_ = 0;    // the frame thread's own, as is the next
    ZAudioCalc samples_;
    CSimpleThread<CImageSrc> thread_;
};

}    // namespace nolvaret
