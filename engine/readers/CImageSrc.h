// Plays one picture as a stream of frames, with a test tone on request.
#pragma once
#include <nolvaret/ComPtr.h>

#include <memory>
#include <string>
#include <vector>

#include "audio/ZAudioCalc.h"
#include "foundation/SimpleThread.h"
#include "packer/IZPackerImpl.h"
#include "platform/system/Lock.h"
#include "proptree/Option.h"
#include "readers/StillPlace.h"
#include "video/FlipConvert.h"

namespace nolvaret {

// A member of the reader whose packer takes the frames; that blocking call is what slows it down. Any thread may call,
// also the one that delivers: no call waits for its own thread.
class CImageSrc {
public:
    struct Order {
        std::string target;
        Z_AV_PROPS wanted{};    // what the reader's object would like; zero: as the target has it
        eZScaleType scale = eZST_Default;
        double duration = 0;         // seconds
        int32_t openFileWait = 0;    // ms
    };

    // Both belong to the reader. The options below "file" say where the tone and the out point are.
    CImageSrc(IZPackerImpl& packer, PropertyTree& options);
    ~CImageSrc() = default;    // close first

    // Makes the picture. S_FALSE: it is open already. A failure leaves it closed. Z_E_TIMEOUT: its disk doesn't answer.
    HRESULT Open(const Order& order);
    // Returns when the thread has ended, unless it is the caller.
    void Close();
    // Makes the picture anew when the reader's object wants another format than before.
    void ApplyOutputFormat(const Z_AV_PROPS& wanted);

    void Resume();                        // after the end, or when the packer has another receiver
    void SetPlaybackRate(double rate);    // negative: backwards
    void SetPosition(double seconds);     // negative: where play in this direction begins
    void SetDuration(double seconds);

    // The picture as it is shown then, for a grab. E_UNEXPECTED while closed.
    HRESULT FrameGet_I(double position, IZFrame** frame);

    Z_AV_PROPS Format();
    double Duration();    // seconds

private:
    // The picture as it is wanted now.
    struct Image {
        ComPtr<IZFFrame_I> read;    // the file's own, for another format
        ComPtr<IZFFrame_I> picture;
        Z_AV_PROPS format{};
        std::unique_ptr<PreparedPicture> prepared;
    };
    // One frame on its way out.
    struct Step {
        std::shared_ptr<const Image> image;
        StillPlace::Frame place;
        Z_AV_PROPS format{};
        ComPtr<IZFFrame_I> frame;
        ZAudioCalc samples;
        int32_t tonePhase = 0;
    };
    using Next = StillPlace::Next;
    struct OnItsWay;

    HRESULT Read(const Order& order, uint64_t opening, ComPtr<IZFFrame_I>* read);
    static HRESULT MakeImage(const Order& order, Image* image);
    StillRange Range() REQUIRES(lock_);
    void FrameThread(ThreadControl& thread);
    bool EndFlush(ThreadControl& thread);
    bool TakeStep(ThreadControl& thread, Step* step);
    HRESULT MakeFrame(Step* step);
    Next TellEnd();
    Next Answered(const Step& step, const OnItsWay& way, HRESULT hr);
    void Flush(bool begin);

    IZPackerImpl& packer_;
    Bound<int32_t> tone_;    // Hz; 0: silence
    Bound<double> toneLevel_, in_, out_;

    Lock lock_;
    Order order_ GUARDED_BY(lock_);
    std::shared_ptr<const Image> image_ GUARDED_BY(lock_);    // null: closed
    uint64_t openings_ GUARDED_BY(lock_) = 0;                 // and closings
    StillPlace place_ GUARDED_BY(lock_);
    int seeks_ GUARDED_BY(lock_) = 0;             // calls that are just flushing
    bool endsFlush_ GUARDED_BY(lock_) = false;    // the frame thread is to end one

    // The frame thread's
    ZAudioCalc samples_;
    std::vector<uint8_t> toneSound_;
    int32_t tonePhase_ = 0;
    int32_t sent_ = 0;

    CSimpleThread<CImageSrc> thread_;
};

}    // namespace nolvaret
