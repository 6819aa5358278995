// Holds the picture of the next output frame, gives it its sound, and sends it: at once, or on a thread of its own that
// keeps the pace.
#pragma once
#include <chrono>
#include <condition_variable>
#include <memory>
#include <optional>
#include <string>
#include <thread>

#include "foundation/FrameRuntime.h"
#include "foundation/SimpleThread.h"
#include "output/CaptionQueue.h"
#include "output/ConverterOwner.h"
#include "output/ConverterPicture.h"
#include "output/ConverterSound.h"
#include "output/PacingTicks.h"
#include "platform/com/Weak.h"

namespace nolvaret {

// What an output frame says of the film that gives it.
struct FilmMarks {
    std::optional<Z_TIME> time{};                                // of the input, there; none: its own
    SideData nestedShift{};                                      // see kNestedShift
    bool isAtSpeed = false, standsIn = false, isNews = false;    // see kAtSpeedTag, kStandsInTag and kNewsTag
    void Attach(IZFFrame_I* frame) const;
};

// What it is made of.
struct AVConvertContext {
    OutputPicture picture;    // without a frame: the one before is shown again
    ComPtr<IUnknown> mask;
    CaptionQueue::Share captions;
    Z_TIME time{};
    Z_TIME inputTime{};     // of the input that gives it
    bool isFeed = false;    // see RunsOn
    FilmMarks marks;
    std::u16string channel;
    ComPtr<IUnknown> sender;
};

// Made with make_shared: the pacing thread holds it too, because it may sit in a client's call when the player has
// gone.
class OutputFeeder : public std::enable_shared_from_this<OutputFeeder> {
public:
    using Clock = std::chrono::steady_clock;
    using Deadline = std::optional<Clock::time_point>;    // none: wait as long as it takes

    // The option "active_frc".
    enum Mode : int32_t {
        Direct = 0,     // the delivering thread sends each frame itself
        OnInput = 1,    // the pacing thread sends each frame as it comes
        Steady = 2,     // and repeats the last one when none comes in time
    };

    // repeatsHaveSender: a frame that is repeated for lack of input still names its sender.
    OutputFeeder(ConverterOwner& owner, bool repeatsHaveSender)
        : owner_(&owner), repeatsHaveSender_(repeatsHaveSender) {}

    // ---- The thread that delivers the object's frames ----

    // Before each frame that is converted. True: a new stretch begins. The mode becomes Direct when there can be no
    // thread.
    bool ActiveFrcStart(Mode* mode);
    // Returns when the last frame has been taken, or waits for the rest of its time. E_ABORT: a flush, or nothing runs;
    // PACKER_E_STOPPED: the owner stops; Z_E_TIMEOUT. S_FALSE: a pause has begun, and that frame won't go out.
    HRESULT WaitTaken(const Deadline& until = {}, bool yieldsToPause = false);
    bool IsTaken();    // WaitTaken wouldn't wait
    // isComplete: all inputs of its time have come. Else it waits for Release. E_ABORT as above.
    HRESULT Put(AVConvertContext next, bool isComplete);
    // The frame that waits may go. Tells the time of the input that gave it. Empty: none waits.
    std::optional<Z_TIME> Release();
    bool HasIncomplete();     // one waits
    void DropIncomplete();    // the frame that still waits for Release
    void MarkLast();          // the frame that waits is the last of its media
    // Returns when the owner's callbacks and readers have the last frame, or it was dropped. Waits for a second at
    // most, since a callback may be waiting for the caller.
    void WaitShown();
    // In mode Direct: sends what was put.
    HRESULT SendNext() { return SendNext(nullptr, false, {}); }
    // Makes the next frame that goes out a Break frame, converted or not.
    void MarkBreak();
    bool TakeBreakMark();

    // ---- Any thread ----

    // Waits for the end of the pacing thread. If that is in the owner's OutputFrame, a callback may be waiting for the
    // caller: then waits for a second at most, and not at all once the owner is stopping. False: nothing ran.
    bool Stop();
    // Drops the pending frame, and sends nothing until the flush ends.
    void SetFlushing(bool flushing);
    bool IsFlushing();
    std::optional<Mode> RunningMode();
    void Wake();         // the owner's IsStopping() or IsPausing() has changed
    void MarkShown();    // from the owner's OutputFrame: callbacks and readers have the frame

    ConverterSound sound;

private:
    // From a start to its stop. The pacing thread holds it too, and ends when it isn't run_ any more.
    struct Run {
        explicit Run(Mode wanted) : wantsThread(wanted != Direct), mode(wanted) {}
        const bool wantsThread;
        Mode mode;
        enum { NoThread, Prepares, InOutputFrame, Ended } thread = NoThread;
        std::thread::id id;
        ComPtr<IZFFrame_I> still, stillOf;    // the thread's own: what a late picture is repeated as
        WorkerThread worker{typeid(OutputFeeder)};
    };

    HRESULT StartThread(const std::shared_ptr<Run>& run, const ComPtr<IZLink_I>& ownerLink) REQUIRES(lock_);
    void ActiveFrcThread(Run& run, IZLink_I& ownerLink);
    bool WaitForTick(const Run& run, PacingTicks& ticks, Deadline* due);
    void WaitUntilDue(const Run& run, const AVConvertContext& next, const Deadline& due);

    // run: null in mode Direct. S_FALSE: there was no new frame, and the last one went out again.
    HRESULT SendNext(Run* run, bool wasRepeat, const Deadline& due);
    bool TakeNext(AVConvertContext* next);
    void Drop() REQUIRES(lock_);    // what hasn't been sent
    HRESULT MakeFrame(const AVConvertContext& next, bool isNew, ComPtr<IZFFrame_I>* frame);
    HRESULT Send(Run* run, const AVConvertContext& next, IZFFrame_I* frame, bool isNew);
    bool BeginOutput(Run* run);
    bool EndOutput(Run* run);
    bool HasRoom() const REQUIRES(lock_) { return stage_ == Next::Sent || stage_ == Next::Lacks; }
    bool MaySend(const Run* run) const REQUIRES(lock_) {
        return (!run || run == run_.get()) && !flushing_ && !stopping_;
    }

    ConverterOwner* const owner_;    // on the pacing thread only with a reference
    const bool repeatsHaveSender_;

    Lock lock_;
    std::condition_variable_any wake_;              // something below has changed
    std::shared_ptr<Run> run_ GUARDED_BY(lock_);    // the lock guards the run's fields too
    bool stopping_ GUARDED_BY(lock_) = false;
    bool flushing_ GUARDED_BY(lock_) = false;
    bool breakMark_ GUARDED_BY(lock_) = false;
    AVConvertContext next_ GUARDED_BY(lock_);
    enum class Next {
        Sent,      // or dropped: there is room for another one
        Lacks,     // inputs of its time: waits for Release
        Ready,     // to be sent
        Begins,    // gets its sound, and that of another one must wait
    };
    Next stage_ GUARDED_BY(lock_) = Next::Sent;
    enum class Out { Shown, Awaited, Goes };    // Awaited: WaitShown waits for it
    Out out_ GUARDED_BY(lock_) = Out::Shown;    // the frame that was sent last
};

}    // namespace nolvaret
