// Plays one picture as a stream of frames, with a test tone on request.
#pragma once
#include <nolvaret/ComPtr.h>

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "audio/ZAudioCalc.h"
#include "foundation/SimpleThread.h"
#include "packer/IZPackerImpl.h"
#include "platform/system/Lock.h"
#include "proptree/Option.h"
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
    // One frame on its way out.
    struct Step {
        ComPtr<IZFFrame_I> picture, frame;
        Z_AV_PROPS format{};
        Z_TIME time{};
        double length = 0, next = 0;    // 100 ns; where the one after it begins
        bool isLast = false;
        uint64_t wakeUps = 0, seeks = 0, breaks = 0, looks = 0;    // so many had come before
        ZAudioCalc samples;
        int32_t tonePhase = 0;
    };
    enum class Next { Frame, FrameLater, SameFrame, End, Rest };
    struct Look;

    HRESULT Read(const Order& order, uint64_t opening, ComPtr<IZFFrame_I>* read);
    void FrameThread(ThreadControl& thread);
    bool EndFlush(ThreadControl& thread);
    bool TakeStep(ThreadControl& thread, Step* step);
    HRESULT MakeFrame(Step* step);
    Next TellEnd();
    Next Answered(const Step& step, const Look& look, HRESULT hr);
    Next GoOnAt(double position) REQUIRES(lock_);
    bool HasTurned(uint32_t flags) REQUIRES(lock_) { return bool(flags & eZFF_Reverse) != (rate_ < 0); }
    template <class Change>
    void StartStretch(Change change);
    void Flush(bool begin);

    IZPackerImpl& packer_;
    Bound<int32_t> tone_;    // Hz; 0: silence
    Bound<double> toneLevel_, in_, out_;

    Lock lock_;
    Order order_ GUARDED_BY(lock_);
    ComPtr<IZFFrame_I> read_ GUARDED_BY(lock_);       // the file's picture, for another format
    ComPtr<IZFFrame_I> picture_ GUARDED_BY(lock_);    // null: closed
    std::unique_ptr<PreparedPicture> prepared_ GUARDED_BY(lock_);
    Z_AV_PROPS format_ GUARDED_BY(lock_){};
    double rate_ GUARDED_BY(lock_) = 1.0;
    double position_ GUARDED_BY(lock_) = 0;      // of the next frame, in 100 ns
    uint64_t openings_ GUARDED_BY(lock_) = 0;    // and closings
    uint64_t wakeUps_ GUARDED_BY(lock_) = 0;     // starts, positions and receivers: each ends a rest
    std::optional<uint64_t> restsSince_ GUARDED_BY(lock_);
    uint64_t seeks_ GUARDED_BY(lock_) = 0;
    uint64_t looks_ GUARDED_BY(lock_) = 0;                                         // changes of the format
    int changing_ GUARDED_BY(lock_) = 0;                                           // calls in StartStretch
    bool endsFlush_ GUARDED_BY(lock_) = false;                                     // the frame thread is to end one
    uint64_t breaks_ GUARDED_BY(lock_) = 1, shownBreaks_ GUARDED_BY(lock_) = 0;    // one more: the next frame is one

    // The frame thread's
    ZAudioCalc samples_;
    std::vector<uint8_t> toneSound_;
    int32_t tonePhase_ = 0;
    int32_t sent_ = 0;

    CSimpleThread<CImageSrc> thread_;
};

}    // namespace nolvaret
