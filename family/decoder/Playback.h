// One opening of a file or stream: the threads that decode and deliver, and what steers them. A stretch is the run
// of frames between two seeks; delivery rests after a refused frame until the next start, seek or receiver.
#pragma once
#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <optional>

#include "family/decoder/FilmPlace.h"
#include "family/decoder/LiveFrames.h"
#include "foundation/SimpleThread.h"
#include "packer/ReceiverAnswer.h"

namespace nolvaret {

// The receiver of the frames. Called on the delivery thread, flushes also on others; no lock of ours is held.
class FrameOutput {
public:
    virtual ~FrameOutput() = default;
    virtual HRESULT PutFrame(IZFFrame_I* frame) = 0;    // blocks until it is taken or refused
    virtual HRESULT PutEnd() = 0;
    virtual void PutFlush(bool begin) = 0;    // the beginning ends a blocked PutFrame
    virtual void EndWaits() = 0;              // ends a put that only waits to be offered again
    virtual void Recall() = 0;                // refuses a frame that no reader has got yet; never waits
};

// Any thread may call, the delivery thread too from inside a put: no call waits for its own thread. The threads share
// the ownership, so an opening that hangs in the system is left behind.
class Playback : public std::enable_shared_from_this<Playback> {
public:
    using Deadline = std::chrono::steady_clock::time_point;

    // Without an output nothing is delivered, and frames are asked for with Grab. When the source breaks,
    // `awaitsSuccessor` holds back the end of stream.
    Playback(std::unique_ptr<MediaSource> source, std::shared_ptr<ReaderOptions> options,
             std::shared_ptr<FrameOutput> output, bool awaitsSuccessor);
    ~Playback() { WaitClosed(); }    // one thread may drop the last reference before the other has ended

    // Returns when the first frame is ready.
    HRESULT Open(Deadline deadline);
    // Nothing is delivered any more, all waits end.
    void Close();
    void WaitClosed();    // for the threads, but not for long and not for the caller's own

    bool Play(bool play);    // false: it was playing already
    void SetConnected(bool connected);
    void SetRate(double rate);
    void SetPosition(double seconds, double lead);
    void ChooseStreams();    // the options name other streams

    // The frame at a time, at the end the last one.
    HRESULT Grab(double seconds, Deadline deadline, IZFrame** frame);

    // ---- For the watch-dog, see IZHosted_I ----
    std::optional<double> PendingPosition();
    double NextPosition();
    bool IsAtEnd();
    void EndStream();

    // ---- What was opened ----
    Z_AV_PROPS Format();    // of the first frame
    MediaSource& Source() { return *source_; }
    int FramesWaiting();
    int64_t Starves();    // 100 ns: for how long a stream on air has had none, also before it came there

private:
    struct Position {
        double seconds, lead;
    };
    using Answer = ReceiverAnswer;
    struct Delivery {
        ReadyFrame frame;    // none: the end is to be told
        bool isRepeat = false;
        uint64_t moment = 0;     // of rest_, when it was taken
        uint64_t stretch = 0;    // of the film
        double highSpeed = 0;    // for which it was read; 0: every frame is
        bool isOvertaken = false;
    };

    HRESULT Start();
    void Decode();
    void Deliver();
    void ServePositions();
    bool ShowOvertaken(Hold& hold) REQUIRES(lock_);    // false: it isn't shown, since no pause is on

    bool TakeSteering(Steering* steering);    // false when it is over
    void DecodeNext(const Steering& steering);
    bool IsExhausted() REQUIRES(lock_) { return end_ != End::Ahead; }
    bool HasEnded() REQUIRES(lock_) { return end_ == End::Reached || end_ == End::Told; }
    size_t Room() REQUIRES(lock_);
    void ReadFrom(const SeekTarget& target) REQUIRES(lock_);
    void ReadFrom(const std::optional<SeekTarget>& target) REQUIRES(lock_) {
        if (target) ReadFrom(*target);
    }
    bool SkipTo(const SeekTarget& seek) REQUIRES(lock_);
    void MarkBreak() REQUIRES(lock_);
    void ReadAgain() REQUIRES(lock_);
    bool HasNext();
    bool AwaitsExactPicture() REQUIRES(lock_);

    bool CanDeliver() REQUIRES(lock_);
    bool RunsUnseen() REQUIRES(lock_);
    bool DropFrame() REQUIRES(lock_);
    bool TakeNext(Delivery* next);    // false when it is over
    bool IsStarving() REQUIRES(lock_);
    ReadyFrame TakeAtHighSpeed() REQUIRES(lock_);
    void EndPut() REQUIRES(lock_);
    void Answered(Delivery& delivery, HRESULT hr);
    void AnsweredEnd(const Delivery& delivery, HRESULT hr);

    const std::shared_ptr<ReaderOptions> options_;
    const std::shared_ptr<FrameOutput> output_;
    const std::unique_ptr<MediaSource> source_;
    const bool awaitsSuccessor_;

    Lock lock_;
    std::condition_variable_any wake_;    // whatever is below has changed
    bool closing_ GUARDED_BY(lock_) = false;
    std::optional<HRESULT> opened_ GUARDED_BY(lock_);
    Z_AV_PROPS format_ GUARDED_BY(lock_){};

    // Decoding
    std::optional<SeekTarget> seek_ GUARDED_BY(lock_);    // asked for, not yet begun
    bool chooseStreams_ GUARDED_BY(lock_) = false;
    std::deque<ReadyFrame> ready_ GUARDED_BY(lock_);
    // Of the source: it has no more frames. One that is broken may have a successor, and then tells no end.
    enum class End { Ahead, LeftToSuccessor, Reached, Told } end_ GUARDED_BY(lock_) = End::Ahead;
    ReadStatus lastRead_ GUARDED_BY(lock_) = ReadStatus::Ok;    // why it ended there
    Deadline suppliedAt_ GUARDED_BY(lock_){};      // the last frame came, but for what a lost stream leaves behind
    bool isBuffered_ GUARDED_BY(lock_) = false;    // enough was read ahead to begin
    bool startsStretch_ GUARDED_BY(lock_) = true;

    // Delivery
    bool playing_ GUARDED_BY(lock_) = false, hasReceiver_ GUARDED_BY(lock_) = false;
    bool hasBegun_ GUARDED_BY(lock_) = false;    // it has been playing, also without a receiver
    // The frame that is out, from TakeNext until the answer. A pause may hold it.
    enum class Put { None, Goes, Held } put_ GUARDED_BY(lock_) = Put::None;
    LiveFrames live_ GUARDED_BY(lock_);
    Rest rest_ GUARDED_BY(lock_);
    bool restsAtEnd_ GUARDED_BY(lock_) = false;

    // Rate and position
    FilmPlace place_ GUARDED_BY(lock_);
    std::optional<Position> position_ GUARDED_BY(lock_);    // the last one asked for
    std::optional<double> pending_ GUARDED_BY(lock_);       // the same, until a frame of it is taken
    bool positioning_ GUARDED_BY(lock_) = false;
    bool showsOvertaken_ GUARDED_BY(lock_) = false;    // the next frame, though a newer position waits

    CSimpleThread<Playback> decoding_, delivering_;
};

}    // namespace nolvaret
